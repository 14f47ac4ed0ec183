/*
 * Removes a file only if it is still the one that the caller has read. RemoveRead compares states,
 * tries for the lock of those who append, renames the file aside and compares again, as a change
 * may have come between the first look and the renaming. Then it deletes the file or has GiveBack
 * restore the name. The name aside holds the process id, by which FindLeftRead tells what a dead
 * process left from what a living one is working on.
 */
#include "host/read_files.h"

#include <signal.h>

#include <atomic>
#include <cerrno>
#include <charconv>

#include "host/folder_watch.h"
#include "host/process.h"
#include "host/texts.h"
#include "host/writers_turn.h"

namespace weft {
namespace {

constexpr std::string_view kFront = ".weft-read-", kEnding = ".tmp";

/// Names the process and the file: ".weft-read-4711-1-order.txt.tmp".
LeftRead Aside(const std::string& path) {
    static std::atomic<uint32_t> counter = 0;
    const PathParts<std::string_view> parts = SplitPath(std::string_view(path));
    std::string aside(parts.folder);
    // The id keeps processes apart and the counter keeps the threads and calls of one process
    // apart. The folder stays the same, so the renaming never crosses file systems.
    aside.append(kFront).append(FormatTemplate("%d-%d-", ProcessId(), ++counter));
    return {aside.append(parts.Name()).append(kEnding), std::string(parts.Name())};
}

// Signal 0 only asks. Any error but ESRCH, such as EPERM for another user's process, means that it
// exists. A name with our own id counts as left by an earlier process that had the same id, so the
// search must come before our own removals.
bool Runs(pid_t process) {
    return process != static_cast<pid_t>(ProcessId()) && (kill(process, 0) == 0 || errno != ESRCH);
}

/// The name of a file that one of those processes had; empty for other files.
std::string_view NameOfLeft(std::string_view name) {
    if (!name.starts_with(kFront) || !name.ends_with(kEnding)) return {};
    const char* const end = name.data() + name.size() - kEnding.size();
    pid_t process = 0;
    uint32_t count = 0;
    const auto first = std::from_chars(name.data() + kFront.size(), end, process);
    if (first.ec != std::errc() || first.ptr == end || *first.ptr != '-') return {};
    const auto second = std::from_chars(first.ptr + 1, end, count);
    if (second.ec != std::errc() || second.ptr == end || *second.ptr != '-' || Runs(process)) return {};
    // Only the first two numbers are cut off, so hyphens in the file's own name survive. The
    // result points into `name` and must not outlive it.
    return {second.ptr + 1, end};
}

}  // namespace

std::error_code RemoveRead(const PathArg& path, const FileState& read, const std::function<void()>& isLeaving) {
    const std::string native = ResolvePath(Exactly(path));
    const std::optional<FileState> now = GetFileState(native);
    if (!now) return make_error_code(std::errc::no_such_file_or_directory);
    if (*now != read) return make_error_code(kHasChanged);
    // Whoever adds to it has a lock, and would go on in a file without a name.
    std::error_code isTaken;
    uint64_t end = 0;
    const File lock = OpenBetweenAppends(Exactly(native), std::chrono::milliseconds(0), end, isTaken);
    if (isTaken == std::errc::operation_would_block) return make_error_code(kHasChanged);
    const LeftRead aside = Aside(native);
    // For process 4711 the new name is 22 characters longer, so one of 240 would exceed the usual
    // limit of 255.
    if (const std::error_code error = RenameNativeIfNew(native, aside.path)) {
        // On a full disk, or with a name of full length, there is no room for another one.
        const bool hasNoRoom = error == std::errc::no_space_on_device || error == std::errc::filename_too_long ||
                               error == std::error_code(EDQUOT, std::system_category());
        if (!hasNoRoom) return error;
        if (isLeaving) isLeaving();
        return RemoveFile(native);
    }
    std::error_code error;
    const bool isInWork = IsInWork(native) || IsBeingWritten(Exactly(aside.path)).value_or(false);
    // A file that is gone by now has no state, which also differs from `read`.
    if (isInWork || GetFileState(aside.path) != read) {
        error = make_error_code(kHasChanged);
    } else {
        if (isLeaving) isLeaving();
        error = RemoveFile(aside.path);
    }
    // The caller gets the reason for the failure; whether the name could be restored is not told.
    if (error) GiveBack(aside);
    return error;
}

std::vector<LeftRead> FindLeftRead(const std::string& folder) {
    std::vector<LeftRead> left;
    for (const std::string& name : ListFolder(folder).value_or(std::vector<std::string>()))
        if (const std::string_view own = NameOfLeft(name); !own.empty())
            left.push_back({JoinPath(ResolvePath(folder), name), std::string(own)});
    return left;
}

std::error_code GiveBack(const LeftRead& file) {
    const std::string folder(SplitPath(std::string_view(file.path)).folder);
    const PathParts<std::string_view> name = SplitPath(std::string_view(file.name));
    std::error_code error = RenameNativeIfNew(file.path, folder + file.name);
    // The renaming refuses a name that is taken, so order.txt becomes order-1.txt, then
    // order-2.txt. Any other error ends the loop and is returned.
    for (int32_t i = 1; error == std::errc::file_exists; ++i)
        error = RenameNativeIfNew(file.path, folder + FormatTemplate("%s-%d%s", name.base, i, name.extension));
    return error;
}

}  // namespace weft
