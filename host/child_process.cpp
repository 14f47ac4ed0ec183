/*
 * Starts a program and trades data with it through pipes, while callbacks supply its input and
 * take its output. The constructor sets up the child's descriptors, signals and folder, spawns it
 * and opens a descriptor that tells of its end. After that, Run repeats Step, which polls the
 * pipes and that descriptor, until the child is collected or a limit is reached. Nothing moves
 * between calls, so a child that fills a pipe stands still until Wait, End or LetGo runs the loop.
 */
#include "host/child_process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <thread>
#include <utility>

#include "host/descriptor.h"
#include "host/environment_lock.h"
#include "host/paths.h"
#include "host/pipe_signal.h"

namespace weft {
namespace {

using Clock = std::chrono::steady_clock;

constexpr int kCommandsDescriptor = 3;
constexpr size_t kPiece = 64 * 1024;
constexpr char kNothing[] = "/dev/null";

std::atomic<bool> areApart = false;

std::error_code ErrorOf(int number) {
    return {number, std::system_category()};
}

/// What a new process gets for its files and signals.
class SpawnSettings {
  public:
    SpawnSettings() {
        posix_spawn_file_actions_init(&actions_);
        posix_spawnattr_init(&attributes_);
    }
    ~SpawnSettings() {
        posix_spawnattr_destroy(&attributes_);
        posix_spawn_file_actions_destroy(&actions_);
    }
    SpawnSettings(const SpawnSettings&) = delete;

    void Open(int target, int flags) { posix_spawn_file_actions_addopen(&actions_, target, kNothing, flags, 0); }
    // The copy stays open across exec, while the source, made with O_CLOEXEC, does not. The child
    // carries out these actions in the order they were added.
    void Use(int target, int source) { posix_spawn_file_actions_adddup2(&actions_, source, target); }
    void Enter(const std::string& folder) { posix_spawn_file_actions_addchdir_np(&actions_, folder.c_str()); }

    /// Nothing that this process holds back or ignores for itself holds for the child.
    void FreeSignals(bool ownSession) {
        sigset_t signals;
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&attributes_, &signals);
        sigaddset(&signals, SIGPIPE);
        sigaddset(&signals, SIGCHLD);
        posix_spawnattr_setsigdefault(&attributes_, &signals);
        const int session = ownSession ? POSIX_SPAWN_SETSID : 0;
        posix_spawnattr_setflags(&attributes_,
                                 static_cast<short>(POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | session));
    }

    /// An error number, or 0.
    int Start(pid_t* process, char* const* arguments) const {
        const std::lock_guard guard(EnvironmentLock());
        return posix_spawnp(process, arguments[0], &actions_, &attributes_, arguments, environ);
    }

  private:
    posix_spawn_file_actions_t actions_;
    posix_spawnattr_t attributes_;
};

/// Our end of a pipe: either the child reads from `source` or it writes to `sink`.
struct Channel {
    Descriptor end;
    ChildSource source;
    ChildSink sink;
    // What the pipe has not yet taken of the last piece. It is only a view, so the source must
    // keep that text until it is asked again.
    std::string_view unsent;

    /// Moves one piece; false when nothing could be moved now.
    bool Move(char* buffer) { return source ? Send() : Receive(buffer); }

    /// What waits to be read now, and no more: what the child started may write for ever.
    void ReadRest(char* buffer) {
        // With 100000 bytes waiting, this reads 65536 and then 34464. Waiting for the end of the
        // pipe could last as long as any descendant holds it open.
        int waiting = 0;
        if (!end.IsOpen() || ioctl(end.Number(), FIONREAD, &waiting) != 0) return;
        while (waiting > 0) {
            const ssize_t got = read(end.Number(), buffer, std::min(static_cast<size_t>(waiting), kPiece));
            if (got <= 0) return;
            if (sink) sink({buffer, static_cast<size_t>(got)});
            waiting -= static_cast<int>(got);
        }
    }

  private:
    bool Send() {
        // The source is asked only once the piece before is written out. An empty answer ends the
        // input, and closing the pipe tells the child so.
        if (unsent.empty()) unsent = source();
        if (unsent.empty()) {
            end.Close();
            return true;
        }
        const ssize_t sent = write(end.Number(), unsent.data(), unsent.size());
        if (sent >= 0) {
            unsent.remove_prefix(static_cast<size_t>(sent));
            return true;
        }
        if (errno == EAGAIN || errno == EINTR) return false;
        end.Close();  // the child wants no more
        return true;
    }

    bool Receive(char* buffer) {
        // Read even without a sink, or the child would block on a full pipe.
        const ssize_t got = read(end.Number(), buffer, kPiece);
        if (got > 0) {
            if (sink) sink({buffer, static_cast<size_t>(got)});
            return true;
        }
        if (got < 0 && (errno == EAGAIN || errno == EINTR)) return false;
        // End of file or a lasting error. Left open, the pipe would make poll return at once,
        // again and again.
        end.Close();
        return true;
    }
};

/// Pipes for the child, which may be wanted at any of its descriptors from 0 to 3.
class Pipe {
  public:
    static constexpr int kFirstFree = kCommandsDescriptor + 1;
    explicit Pipe(bool childReads) {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0) {
            error_ = errno;
            return;
        }
        child_ = AboveStreams(ends[childReads ? 0 : 1]);
        ours_ = AboveStreams(ends[childReads ? 1 : 0]);
        if (!child_.IsOpen() || !ours_.IsOpen()) error_ = EMFILE;
        // Only our end: a write that blocked here would keep Step from reading output that the
        // child may have to get rid of first.
        if (!error_) fcntl(ours_.Number(), F_SETFL, O_NONBLOCK);
    }
    int Error() const { return error_; }
    const Descriptor& Child() const { return child_; }
    Descriptor TakeOurs() { return std::move(ours_); }

  private:
    static Descriptor AboveStreams(int number) {
        // An end at 0 to 3, as when this process runs with its input closed, could be overwritten
        // by a dup2 onto that number. It is copied to 4 or above, and `low` closes the first one.
        if (number >= kFirstFree) return Descriptor(number);
        const Descriptor low(number);
        return Descriptor(fcntl(number, F_DUPFD_CLOEXEC, kFirstFree));
    }
    Descriptor child_, ours_;
    int error_ = 0;
};

int ExitStatus(int status) {
    // As shells tell it: a child ended by SIGKILL, number 9, gives 137.
    constexpr int kEndedBySignal = 128;
    return WIFSIGNALED(status) ? kEndedBySignal + WTERMSIG(status) : WEXITSTATUS(status);
}

}  // namespace

struct ChildProcess::State {
    pid_t process = 0;
    bool ownSession = false;
    Descriptor life;  ///< readable once the child has ended
    std::array<Channel, 4> channels;
    // Once this is set, the process number may belong to another process, so Signal sends nothing
    // more.
    bool isCollected = false;
    std::optional<int> status;
    std::error_code error;
    std::vector<char> buffer = std::vector<char>(kPiece);

    /// Waits for the first thing that can be done, at most so long, and does what can be done. False: nothing moved.
    bool Step(int milliseconds) {
        std::array<pollfd, 5> places;
        // The entry for `life` comes last and has no owner, which tells it from the channels.
        std::array<Channel*, 5> owners = {};
        nfds_t count = 0;
        for (Channel& channel : channels) {
            if (!channel.end.IsOpen()) continue;
            owners[count] = &channel;
            places[count++] = {channel.end.Number(), static_cast<short>(channel.source ? POLLOUT : POLLIN), 0};
        }
        if (!isCollected) places[count++] = {life.Number(), POLLIN, 0};
        if (poll(places.data(), count, milliseconds) <= 0) return false;
        bool moved = false;
        for (nfds_t i = 0; i < count; ++i)
            if (owners[i] && places[i].revents) moved |= owners[i]->Move(buffer.data());
        if (!isCollected && places[count - 1].revents) Collect();
        return moved;
    }

    /// The child has ended, or does so soon.
    void Collect() {
        int ended = 0;
        pid_t found;
        do found = waitpid(process, &ended, 0);
        while (found < 0 && errno == EINTR);
        isCollected = true;
        if (found == process) {
            status = ExitStatus(ended);
        } else {
            error = ErrorOf(errno);
        }
        // Nobody is left to be fed. The outputs stay open, for Run still reads what is in them.
        for (Channel& channel : channels)
            if (channel.source) channel.end.Close();
    }

    /// Until the child has ended and all that it wrote is read. False when a limit was reached before.
    bool Run(const ChildLimits& limits) {
        // Send may write to a pipe that the child has closed, and SIGPIPE would by default end
        // this process.
        const PipeSignalHeld held;
        const Clock::time_point start = Clock::now();
        Clock::time_point lastMove = start;
        while (!isCollected) {
            const Clock::time_point now = Clock::now();
            std::optional<Clock::time_point> end;
            if (limits.time) end = start + *limits.time;
            // The earlier limit counts. With 10 s in all and 2 s of silence, a last move after 5 s
            // sets the end at 7 s, one after 9 s at 10 s.
            if (limits.silence) end = std::min(end.value_or(Clock::time_point::max()), lastMove + *limits.silence);
            if (end && now >= *end) return false;
            if (Step(end ? MillisecondsUntil(*end, now) : -1)) lastMove = Clock::now();
        }
        for (Channel& channel : channels) channel.ReadRest(buffer.data());
        return true;
    }

    static int MillisecondsUntil(Clock::time_point end, Clock::time_point now) {
        // Rounding up matters: 0.4 ms cut to 0 would make Run spin until the limit. The cap keeps
        // the value within an int, and Run polls again for what is left.
        constexpr int64_t kLongest = 60'000;
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - now).count();
        return static_cast<int>(std::min<int64_t>(left, kLongest));
    }

    void Signal(int number) const {
        // A negative number means a whole process group. A child with its own session leads a
        // group of its own number, so its descendants there are reached too.
        if (!isCollected) kill(ownSession ? -process : process, number);
    }
};

ChildSource ChildText(std::string text) {
    // The text is shared, so that the view stays valid when the source is moved or copied. The
    // first call gives all of it, the second nothing, which ends the input.
    return [text = std::make_shared<const std::string>(std::move(text)), isGiven = false]() mutable {
        return std::exchange(isGiven, true) ? std::string_view() : std::string_view(*text);
    };
}

// Keeps a reference, so the text has to outlive the reading of output. End and LetGo drop the sink
// before they read on.
ChildSink AppendTo(std::string& text) {
    return [&text](std::string_view piece) { text += piece; };
}

ChildProcess::ChildProcess(const std::vector<std::string>& command, ChildOptions options) {
    std::vector<char*> arguments;
    const auto hasZero = [](const std::string& text) { return text.find('\0') != text.npos; };
    if (command.empty() || std::any_of(command.begin(), command.end(), hasZero)) {
        error_ = ErrorOf(EINVAL);
        return;
    }
    for (const std::string& argument : command) arguments.push_back(const_cast<char*>(argument.c_str()));
    arguments.push_back(nullptr);

    auto state = std::make_unique<State>();
    state->ownSession = options.ownSession || areApart;
    SpawnSettings settings;
    // Keeps the child's ends open until it is started and closes them on return. A write end left
    // open here would keep the output from ever reaching its end.
    std::vector<Pipe> pipes;
    const auto connect = [&](int target, ChildSource* source, ChildSink* sink) {
        Pipe& pipe = pipes.emplace_back(source != nullptr);
        if (pipe.Error() && !error_) error_ = ErrorOf(pipe.Error());
        settings.Use(target, pipe.Child().Number());
        Channel& channel = state->channels[static_cast<size_t>(target)];
        channel.end = pipe.TakeOurs();
        if (source) channel.source = std::move(*source);
        if (sink) channel.sink = std::move(*sink);
    };
    if (options.input) {
        connect(STDIN_FILENO, &options.input, nullptr);
    } else if (!options.sharesStreams || areApart) {
        settings.Open(STDIN_FILENO, O_RDONLY);
    }
    if (options.output) {
        connect(STDOUT_FILENO, nullptr, &options.output);
    } else if (!options.sharesStreams) {
        settings.Open(STDOUT_FILENO, O_WRONLY);
    }
    if (options.joinsOutputs) {
        // Has to follow the action for the output, since it copies whatever descriptor 1 is by
        // then. A sink for errors is not used in this case.
        settings.Use(STDERR_FILENO, STDOUT_FILENO);
    } else if (options.error) {
        connect(STDERR_FILENO, nullptr, &options.error);
    } else if (!options.sharesStreams) {
        settings.Open(STDERR_FILENO, O_WRONLY);
    }
    if (options.commands) connect(kCommandsDescriptor, &options.commands, nullptr);
    if (error_) return;
    if (!options.folder.empty()) settings.Enter(ResolvePath(options.folder));
    settings.FreeSignals(state->ownSession);

    if (const int failure = settings.Start(&state->process, arguments.data())) {
        error_ = ErrorOf(failure);
        return;
    }
    state->life = Descriptor(static_cast<int>(syscall(SYS_pidfd_open, state->process, 0)));
    if (!state->life.IsOpen() && errno == ESRCH) {
        error_ = ErrorOf(ECHILD);  // it has ended, and this process ignores how
        return;
    }
    if (!state->life.IsOpen()) {
        error_ = ErrorOf(errno);
        // Without that descriptor nothing would tell Step of the end, so the child is killed and
        // collected here, and no zombie stays.
        state->Signal(SIGKILL);
        state->Collect();
        return;
    }
    id_ = static_cast<uint32_t>(state->process);
    state_ = std::move(state);
}

ChildProcess::ChildProcess(ChildProcess&& other) noexcept = default;

ChildProcess::~ChildProcess() {
    End();
}

void KeepChildrenApart() {
    areApart = true;
}

std::optional<int> ChildProcess::Wait(ChildLimits limits) {
    if (!state_) return std::nullopt;
    // After a limit the child runs on, and Wait can be called again with limits that count from
    // then. Once it is collected, each call gives the same status.
    const bool hasEnded = state_->isCollected || state_->Run(limits);
    error_ = hasEnded ? state_->error : std::make_error_code(std::errc::timed_out);
    return hasEnded ? state_->status : std::nullopt;
}

void ChildProcess::End(std::chrono::milliseconds patience) {
    if (!state_ || state_->isCollected) return;
    // What the sinks write to may be gone by now. The output is still read, so that a full pipe
    // does not keep the child from ending.
    for (Channel& channel : state_->channels) channel.sink = nullptr;
    state_->Signal(SIGTERM);
    if (!state_->Run({.time = patience})) {
        state_->Signal(SIGKILL);
        state_->Run({});
    }
}

void ChildProcess::LetGo() {
    if (!state_ || state_->isCollected) return;
    for (Channel& channel : state_->channels) channel.sink = nullptr;
    // The thread owns the state from here and collects the child, so that no zombie stays. Sources
    // are then called on that thread, and Wait on this object returns nothing.
    std::thread([state = std::move(state_)] { state->Run({}); }).detach();
}

// Splits at blanks outside quotes: a "b c"d '' gives three words, namely a, b cd and an empty one.
// A backslash is an ordinary character, and a quote left open runs to the end.
std::vector<std::string> CommandWords(std::string_view text) {
    constexpr std::string_view kBlanks = " \t\r\n";
    std::vector<std::string> words;
    char quote = 0;
    bool isInWord = false;
    for (const char c : text) {
        if (!quote && kBlanks.find(c) != kBlanks.npos) {
            isInWord = false;
            continue;
        }
        if (!std::exchange(isInWord, true)) words.emplace_back();
        if (quote ? c == quote : c == '"' || c == '\'') {
            quote = quote ? static_cast<char>(0) : c;
        } else {
            words.back() += c;
        }
    }
    return words;
}

}  // namespace weft
