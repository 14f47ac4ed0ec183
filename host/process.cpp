#include "host/process.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <thread>

#include "host/immortal.h"
#include "host/paths.h"

namespace weft {
namespace {

std::mutex& EnvironmentLock() {
    static Immortal<std::mutex> lock;
    return *lock;
}

std::string FolderOf(const std::string& file) {
    return std::filesystem::path(file).parent_path().string();
}

/// What a new process gets for its standard files.
class SpawnActions {
  public:
    SpawnActions() { posix_spawn_file_actions_init(&actions_); }
    ~SpawnActions() { posix_spawn_file_actions_destroy(&actions_); }
    SpawnActions(const SpawnActions&) = delete;

    void Open(int target, const char* path, int flags) {
        posix_spawn_file_actions_addopen(&actions_, target, path, flags, 0);
    }
    void Use(int target, int source) { posix_spawn_file_actions_adddup2(&actions_, source, target); }
    void Enter(const std::string& folder) { posix_spawn_file_actions_addchdir_np(&actions_, folder.c_str()); }
    const posix_spawn_file_actions_t* Get() const { return &actions_; }

  private:
    posix_spawn_file_actions_t actions_;
};

std::string ReadToEnd(int pipe) {
    std::string text;
    std::array<char, 4096> piece;
    for (;;) {
        ssize_t got = read(pipe, piece.data(), piece.size());
        if (got > 0) text.append(piece.data(), size_t(got));
        if (got == 0 || (got < 0 && errno != EINTR)) return text;
    }
}

int WaitFor(pid_t process) {
    constexpr int kEndedBySignal = 128;
    int status = 0;
    while (waitpid(process, &status, 0) < 0 && errno == EINTR) {
    }
    return WIFSIGNALED(status) ? kEndedBySignal + WTERMSIG(status) : WEXITSTATUS(status);
}

std::atomic<bool> interrupted = false;

}  // namespace

uint32_t ProcessId() {
    return uint32_t(getpid());
}

bool ProcessExists(uint32_t id) {
    auto process = pid_t(id);
    return process > 0 && (kill(process, 0) == 0 || errno == EPERM);
}

std::string ProgramPath() {
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error).string();
}

std::string ProgramFolder() {
    return FolderOf(ProgramPath());
}

std::string LibraryFolder(const void* inside) {
    Dl_info info;
    link_map* library = nullptr;
    bool found = dladdr1(inside, &info, reinterpret_cast<void**>(&library), RTLD_DL_LINKMAP) != 0;
    // The program itself has no name in the list of libraries.
    if (!found || !library || !library->l_name || !*library->l_name) return ProgramFolder();
    return FolderOf(AbsolutePath(std::string_view(library->l_name), CurrentFolder()));
}

std::string HomeFolder() {
    std::string home = GetVariable("VRX_HOME").value_or("");
    return home.empty() ? FolderOf(LibraryFolder(reinterpret_cast<const void*>(&HomeFolder))) : home;
}

std::string FunctionLibraryFolder() {
    return JoinPath(HomeFolder(), "function_libs");
}

std::string CurrentFolder() {
    std::error_code error;
    return std::filesystem::current_path(error).string();
}

std::optional<std::string> GetVariable(const std::string& name) {
    std::lock_guard guard(EnvironmentLock());
    const char* value = getenv(name.c_str());
    return value ? std::optional<std::string>(value) : std::nullopt;
}

void SetVariable(const std::string& name, const std::optional<std::string>& value) {
    std::lock_guard guard(EnvironmentLock());
    if (value) {
        setenv(name.c_str(), value->c_str(), 1);
    } else {
        unsetenv(name.c_str());
    }
}

bool IsTerminal(StandardStream stream) {
    return isatty(int(stream)) == 1;
}

std::optional<int> RunCommand(const std::vector<std::string>& command, const CommandOptions& options,
                              std::error_code* error) {
    auto fail = [&](int number) {
        if (error) *error = std::error_code(number, std::system_category());
        return std::nullopt;
    };
    std::vector<char*> arguments;
    for (const std::string& argument : command) {
        if (argument.find('\0') != argument.npos) return fail(EINVAL);
        arguments.push_back(const_cast<char*>(argument.c_str()));
    }
    if (arguments.empty()) return fail(EINVAL);
    arguments.push_back(nullptr);

    bool keepsOutput = options.output && options.wait;
    int ends[2] = {-1, -1};
    if (keepsOutput && pipe2(ends, O_CLOEXEC) != 0) return fail(errno);
    SpawnActions actions;
    actions.Open(STDIN_FILENO, "/dev/null", O_RDONLY);
    if (keepsOutput) {
        actions.Use(STDOUT_FILENO, ends[1]);
    } else {
        actions.Open(STDOUT_FILENO, "/dev/null", O_WRONLY);
    }
    actions.Use(STDERR_FILENO, STDOUT_FILENO);
    if (!options.folder.empty()) actions.Enter(ResolvePath(options.folder));

    pid_t process = 0;
    int failure = 0;
    {
        std::lock_guard guard(EnvironmentLock());
        failure = posix_spawnp(&process, arguments[0], actions.Get(), nullptr, arguments.data(), environ);
    }
    if (keepsOutput) {
        close(ends[1]);
        if (!failure) *options.output = ReadToEnd(ends[0]);
        close(ends[0]);
    }
    if (failure) return fail(failure);
    if (options.wait) return WaitFor(process);
    std::thread(WaitFor, process).detach();
    return 0;
}

void WatchInterrupts() {
    struct sigaction action = {};
    action.sa_handler = [](int) { interrupted = true; };
    // A second interrupt ends the program at once. The first one wakes it where it waits for a pipe.
    action.sa_flags = int(SA_RESETHAND);
    sigaction(SIGINT, &action, nullptr);
    sigaction(SIGTERM, &action, nullptr);
    // Not SIG_IGN, which the programs that we start would inherit.
    action.sa_handler = [](int) {};
    action.sa_flags = SA_RESTART;
    sigaction(SIGPIPE, &action, nullptr);
}

bool Interrupted() {
    return interrupted;
}

}  // namespace weft
