/*
 * Leads processes to one common table through a small text file, and keeps them from touching it
 * at the same time. The constructor takes a lock file, the destructor removes it, and Read and
 * Write belong in between, once IsLocked has told that the lock was got. Write replaces the whole
 * content, so a caller that changes the list must first read it under the same lock.
 */
#include "resources/tally/process_list.h"

#include <charconv>

#include "host/clock.h"
#include "host/own_files.h"
#include "host/process.h"
#include "host/settings.h"
#include "host/threads.h"

namespace weft::tally {
namespace {

// As many as Guard::processes has places; further pid lines are dropped.
constexpr size_t kMostProcesses = 500;

std::string ConfigurationIn(const std::string& folder) {
    return JoinPath(folder, "rmsemshm.cfg");
}

}  // namespace

std::string ProcessList::Folder() {
    const std::string folder = ProgramFolder();
    const std::optional<FileInfo> info = GetFileInfo(folder);
    return info && !info->isReadOnly ? folder : std::string(SplitPath(std::string_view(SettingsPath())).folder);
}

ProcessList::ProcessList(const std::string& folder) : folder_(folder) {
    constexpr int64_t kPatience = 10 * kNanosecondsPerSecond;
    constexpr std::chrono::milliseconds kStep(1);
    CreateFolder(folder);
    for (const int64_t start = SteadyNanoseconds(); SteadyNanoseconds() - start < kPatience; Sleep(kStep)) {
        lock_ = CreateOwnFile(JoinPath(folder, "rmsemshm.lck"), FileLock::Exclusive);
        // Only a lock that someone else holds is worth another try, each millisecond for ten
        // seconds; other errors end the wait at once and leave IsLocked false.
        if (lock_ || lock_.Error() != std::errc::resource_unavailable_try_again) return;
    }
}

ProcessList::~ProcessList() {
    if (lock_) RemoveFile(lock_.Path());
}

std::optional<ProcessFile> ProcessList::Read() const {
    const std::optional<std::string> text = ReadTextFile(ConfigurationIn(folder_));
    if (!text) return std::nullopt;
    ProcessFile file;
    for (std::string_view rest = *text; !rest.empty();) {
        const std::string_view line = rest.substr(0, rest.find('\n'));
        // The last line may lack its line end, and then there is one character less to skip.
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
        const size_t equals = line.find('=');
        int64_t number = 0;
        if (equals == line.npos) continue;
        std::from_chars(line.data() + equals + 1, line.data() + line.size(), number);
        const std::string_view name = line.substr(0, equals);
        if (name == "sem") file.guard = number;
        if (name == "shm") file.table = number;
        if (name == "pid" && file.processes.size() < kMostProcesses)
            file.processes.push_back(static_cast<uint32_t>(number));
    }
    // A number that is absent or unreadable stays 0, and the file then counts as not there.
    return file.guard && file.table ? std::optional(file) : std::nullopt;
}

bool ProcessList::Write(const ProcessFile& file) const {
    const std::string path = ConfigurationIn(folder_);
    if (file.processes.empty()) return !RemoveFile(path);
    std::string text = FormatTemplate("sem=%d\nshm=%d\n", file.guard, file.table);
    for (const uint32_t process : file.processes) text += FormatTemplate("pid=%d\n", process);
    const std::string next = JoinPath(folder_, "rmsemshm.tmp");
    // The text goes to a second file first, so that a failed write leaves the old list as it was.
    return File(next, FileMode::Create).Write(text) && !RenameFile(next, path);
}

}  // namespace weft::tally
