// maptest FILE-OR-FOLDER...   runs whole-map cases (*.case), prints what differs, and ends with 1 when any fails.
//
// The design-time libraries serve one thread a process, so cases run in worker processes side by side, each with a home
// folder of its own. A worker gets a file with the paths of its cases and tells on its standard output, line by line:
//
//     = PATH      this case begins
//     text        a difference, as it is to be shown
//     .           the case is over
//
// A case that ends its worker has failed, and the cases behind it get a new one.

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "host/files.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/texts.h"
#include "tests/maptest/run_case.h"

namespace weft::maptest {
namespace {

constexpr const char* kUsage = "usage: maptest FILE-OR-FOLDER...";
constexpr std::string_view kWorkerOption = "--worker";
constexpr size_t kCasesOfWorker = 40;

std::vector<std::string> SplitLines(std::string_view text) {
    std::vector<std::string> lines;
    while (!text.empty()) {
        const size_t end = std::min(text.find('\n'), text.size());
        lines.emplace_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return lines;
}

// ------------------------------------------------------------------------------------------------------------- worker

int Work(const std::string& list, const std::string& folder) {
    const std::string home = JoinPath(folder, "home");
    CreateFolder(home);
    // Libraries, adapters and Java classes that cases bring along.
    for (const std::string& name : ListFolder(WEFT_CASES_HOME).value_or(std::vector<std::string>{}))
        std::filesystem::create_symlink(JoinPath(WEFT_CASES_HOME, name), JoinPath(home, name));
    SetVariable("VRX_HOME", home);
    SetVariable("VRX_SETTINGS", JoinPath(home, "settings.ini"));
    int number = 0;
    for (const std::string& path : SplitLines(ReadTextFile(list).value_or(""))) {
        std::printf("= %s\n", path.c_str());
        std::fflush(stdout);
        const auto report = [](const std::string& text) {
            for (const std::string& line : SplitLines(text)) std::printf("  %s\n", line.c_str());
        };
        const std::string caseFolder = JoinPath(folder, "case" + std::to_string(++number));
        CreateFolder(caseFolder);
        try {
            const std::optional<std::string> text = ReadTextFile(path);
            if (!text) throw std::runtime_error("the file cannot be read");
            RunCase(ReadCase(*text), caseFolder, report);
        } catch (const std::exception& error) {
            report(error.what());
        }
        std::printf(".\n");
        std::fflush(stdout);
        std::filesystem::remove_all(caseFolder);
    }
    return 0;
}

// ------------------------------------------------------------------------------------------------------------ program

void FindCases(const std::string& path, std::vector<std::string>& cases) {
    if (!FolderExists(path)) return cases.push_back(path);
    for (const std::string& name : ListFolder(path).value_or(std::vector<std::string>{})) {
        const std::string inside = JoinPath(path, name);
        if (FolderExists(inside) || name.ends_with(".case")) FindCases(inside, cases);
    }
}

class Program {
  public:
    explicit Program(std::vector<std::string> cases) : cases_(std::move(cases)) {}

    /// The number of cases that failed.
    size_t Run() {
        const size_t workers = std::clamp<size_t>(std::thread::hardware_concurrency(), 1, cases_.size());
        batch_ = std::clamp<size_t>(cases_.size() / (2 * workers), 1, kCasesOfWorker);
        std::vector<std::jthread> threads;
        for (size_t i = 0; i < workers; ++i) threads.emplace_back([this] { Serve(); });
        threads.clear();
        return failed_;
    }

  private:
    void Serve() {
        for (size_t first; (first = next_.fetch_add(batch_)) < cases_.size();) {
            std::vector<std::string> batch(
                cases_.begin() + static_cast<std::ptrdiff_t>(first),
                cases_.begin() + static_cast<std::ptrdiff_t>(std::min(first + batch_, cases_.size())));
            while (!batch.empty())
                batch.erase(batch.begin(), batch.begin() + static_cast<std::ptrdiff_t>(RunBatch(batch)));
        }
    }

    /// How many cases are done with: all, or those up to one that ended the worker.
    size_t RunBatch(const std::vector<std::string>& batch) {
        File list = File::CreateUnique(TemporaryFolder(), "maptest");
        const std::string listPath = list.Path();
        const std::string folder = listPath + ".work";
        for (const std::string& path : batch) list.Write(path + "\n");
        list.Close();
        CreateFolder(folder);
        std::string output;
        const std::optional<int> status =
            RunCommand({ProgramPath(), std::string(kWorkerOption), listPath, folder}, {.output = &output});
        RemoveFile(listPath);
        std::filesystem::remove_all(folder);

        size_t done = 0;
        std::string path, differences;
        bool open = false;
        for (const std::string& line : SplitLines(output)) {
            if (line.starts_with("= ")) {
                path = line.substr(2);
                differences.clear();
                open = true;
            } else if (line == ".") {
                Tell(path, differences);
                open = false;
                ++done;
            } else {
                differences += line + "\n";
            }
        }
        if (open || done == 0) {
            Tell(open ? path : batch.front(),
                 differences + "  the run ended its process, status " + std::to_string(status.value_or(-1)) + "\n");
            ++done;
        }
        return done;
    }

    void Tell(const std::string& path, const std::string& differences) {
        if (differences.empty()) return;
        const std::lock_guard lock(telling_);
        ++failed_;
        std::printf("%s\n%s", path.c_str(), differences.c_str());
        std::fflush(stdout);
    }

    const std::vector<std::string> cases_;
    size_t batch_ = 1;
    std::atomic<size_t> next_ = 0;
    std::mutex telling_;
    size_t failed_ = 0;
};

int Main(const std::vector<std::string>& arguments) {
    if (arguments.size() == 3 && arguments[0] == kWorkerOption) return Work(arguments[1], arguments[2]);
    if (arguments == std::vector<std::string>{"--help"}) {
        std::puts(kUsage);
        return 0;
    }
    std::vector<std::string> cases;
    for (const std::string& argument : arguments) FindCases(AbsolutePath(argument, CurrentFolder()), cases);
    if (cases.empty()) {
        std::fprintf(stderr, "%s\n", arguments.empty() ? kUsage : "There are no cases.");
        return 2;
    }
    const size_t count = cases.size();
    const size_t failed = Program(std::move(cases)).Run();
    std::printf("%zu passed, %zu failed\n", count - failed, failed);
    return failed != 0;
}

}  // namespace
}  // namespace weft::maptest

int main(int count, char** arguments) {
    return weft::maptest::Main({arguments + 1, arguments + count});
}
