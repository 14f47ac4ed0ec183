#include "java/sourcectl/sourcectl.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <filesystem>
#include <string>
#include <vector>

#include "host/files.h"
#include "host/notices.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/product.h"
#include "host/texts.h"

using namespace weft;

namespace {

std::atomic<bool> isReady = false;

void Tell(std::string_view text) {
    constexpr std::string_view kLineEnds = "\r\n";
    text.remove_prefix(std::min(text.find_first_not_of(kLineEnds), text.size()));
    text = text.substr(0, text.find_last_not_of(kLineEnds) + 1);
    if (!text.empty()) Notify("Source control", text);
}

bool Refuse(const std::string& file, std::string_view why) {
    Tell(file + ": " + std::string(why));
    return false;
}

// -------------------------------------------------------------------------------------------- Files and their archives

constexpr std::string_view kArchive = ",v";

/// Begins with "/", so that no tool takes it for an option. Empty for what cannot be controlled.
std::string FileOf(const char16_t* name, bool isNew = false) {
    const std::string text = ToUtf8(TextView(name));
    if (text.empty() || text.ends_with(kArchive)) return "";
    const PathArg path = AbsolutePath(text, CurrentFolder());
    return ResolvePath(isNew ? Exactly(path) : path);
}

/// Where the tools find it, or would make it.
std::string ArchiveOf(const std::string& file) {
    const auto parts = SplitPath(std::string_view(file));
    const std::string folder = JoinPath(parts.folder, "RCS");
    const std::string beside = file + std::string(kArchive);
    const std::string within = JoinPath(folder, parts.Name()) + std::string(kArchive);
    if (FileExists(Exactly(within))) return within;
    return FileExists(Exactly(beside)) || !FolderExists(Exactly(folder)) ? beside : within;
}

constexpr std::string_view kNotControlled = "it is not controlled";
bool IsControlled(const std::string& file) {
    return !file.empty() && FileExists(Exactly(ArchiveOf(file)));
}

// ----------------------------------------------------------------------------------------------------------- The tools

/// `output` null: what it has to say is a notice.
bool Run(std::vector<std::string> tool, const std::string& file, std::string* output = nullptr) {
    // Options of the user's own could mean other archives, and a user of another name other locks.
    std::vector<std::string> command = {"env", "-u", "RCSINIT", "LOGNAME=" + UserName()};
    command.insert(command.end(), tool.begin(), tool.end());
    command.insert(command.end(), {"-x" + std::string(kArchive), file});
    std::string text;
    const bool isDone = RunCommand(command, {.output = &text}) == 0;
    if (isDone && output)
        *output = std::move(text);
    else
        Tell(text);
    return isDone;
}

/// Whether somebody has checked it out; `user` empty: anybody.
bool IsLocked(const std::string& file, const std::string& user) {
    std::string archives;
    return IsControlled(file) && Run({"rlog", "-R", "-L", "-l" + user}, file, &archives) && !archives.empty();
}
bool IsMine(const std::string& file) {
    return IsLocked(file, UserName());
}

bool Add(const std::string& file) {
    const std::string archive = ArchiveOf(file);
    // With "b" all bytes stay as they are; else the tools fill in what looks like one of their keywords.
    if (!FileExists(file)) return Refuse(file, "there is no such file");
    if (!Run({"rcs", "-q", "-i", "-kb", std::string("-t-") + kProductName}, file)) return false;
    if (Run({"ci", "-q", "-u", "-mAdded"}, file)) return true;
    RemoveExactly(archive);
    return false;
}

/// To the first free name of "old.removed", "old.removed2", ...
bool PutAside(const std::string& archive) {
    for (int number = 1;; ++number) {
        const std::error_code error =
            RenameFileIfNew(archive, archive + ".removed" + (number > 1 ? std::to_string(number) : ""));
        if (!error) return true;
        if (error != std::errc::file_exists) return Refuse(archive, error.message());
    }
}

bool Undo(const std::string& file) {
    return IsMine(file) ? Run({"co", "-q", "-f", "-u"}, file) : Refuse(file, "you have not checked it out");
}

bool Remove(const std::string& file) {
    if (IsLocked(file, "")) return Refuse(file, "it is checked out");
    if (!PutAside(ArchiveOf(file))) return false;
    std::error_code ignored;
    std::filesystem::permissions(file, std::filesystem::perms::owner_write, std::filesystem::perm_options::add,
                                 ignored);
    return true;
}

bool Move(const std::string& file, const std::string& target) {
    const bool isMovedAlready = !FileExists(Exactly(file)) && FileExists(Exactly(target));
    if (file.empty() || target.empty()) return false;
    if (!IsControlled(file)) return Refuse(file, kNotControlled);
    if (IsControlled(target)) return Refuse(target, "the name cannot be used");
    std::error_code error;
    if (!isMovedAlready) error = RenameFileIfNew(file, target);
    if (error) return Refuse(target, error.message());
    error = RenameFileIfNew(ArchiveOf(file), ArchiveOf(target));
    if (error && !isMovedAlready) RenameFileIfNew(target, file);
    return !error || Refuse(target, error.message());
}

// ------------------------------------------------------------------------------------ Frames of the exported functions

template <class Body>
int32_t Answer(Body body) {
    try {
        return body();
    } catch (const std::exception& error) {
        Tell(error.what());
        return 0;
    }
}

template <class Action>
int32_t ForAll(const char16_t* const* files, int32_t count, Action action) {
    return Answer([&] {
        bool areDone = true;
        for (int32_t i = 0; i < count; ++i) {
            const std::string file = FileOf(files[i]);
            if (file.empty() || !action(file)) areDone = false;
        }
        return areDone;
    });
}

template <class Action>
int32_t ForAllControlled(const char16_t* const* files, int32_t count, Action action) {
    return ForAll(files, count, [&](const std::string& file) {
        return IsControlled(file) ? action(file) : Refuse(file, kNotControlled);
    });
}

int32_t Show(const char16_t* name, std::vector<std::string> tool) {
    return Answer([&] {
        const std::string file = FileOf(name);
        return IsControlled(file) && Run(std::move(tool), file);
    });
}

}  // namespace

extern "C" {

int32_t InitSourcectl(int32_t) {
    isReady = Answer([] { return RunCommand({"rcs", "--version"}) == 0; }) != 0;
    return isReady;
}
int32_t UnInitSourcectl() {
    isReady = false;
    return 1;
}
int32_t IsSourcectlInit() {
    return isReady;
}
int32_t IsProjectOpened() {
    return isReady;
}

int32_t GetLatestVersion(const char16_t* const* files, int32_t count) {
    return ForAllControlled(files, count, [](const std::string& file) { return Run({"co", "-q"}, file); });
}
int32_t CheckOut(const char16_t* const* files, int32_t count) {
    return ForAllControlled(files, count, [](const std::string& file) { return Run({"co", "-q", "-l"}, file); });
}
int32_t CheckIn(const char16_t* const* files, int32_t count) {
    return ForAllControlled(files, count, [](const std::string& file) {
        return Run({"ci", "-q", "-u", "-j", "-mChanged"}, file);
    });
}
int32_t UndoCheckOut(const char16_t* const* files, int32_t count) {
    return ForAllControlled(files, count, Undo);
}
int32_t RemoveFiles(const char16_t* const* files, int32_t count) {
    return ForAllControlled(files, count, Remove);
}
int32_t AddFiles(const char16_t* const* files, int32_t count) {
    return ForAll(files, count, Add);
}

int32_t ShowProperties(const char16_t* file) {
    return Show(file, {"rlog", "-h"});
}
int32_t ShowHistory(const char16_t* file) {
    return Show(file, {"rlog"});
}
int32_t Rename(const char16_t* file, const char16_t* newName) {
    return Answer([&] { return Move(FileOf(file), FileOf(newName, true)); });
}

int32_t IsFileCheckedOut(const char16_t* file) {
    return Answer([&] { return IsMine(FileOf(file)); });
}
int32_t IsFileControlled(const char16_t* file) {
    return Answer([&] { return IsControlled(FileOf(file)); });
}
int32_t GetFileCheckOutStatus(const char16_t* file) {
    return IsFileControlled(file) + IsFileCheckedOut(file);
}

// There are no projects, and no window.

int32_t IsStatusInvalid(const char16_t*) {
    return 0;
}
int32_t IsOperationsSupported() {
    return 0;
}
int32_t GetProjectVersion() {
    return 0;
}
int32_t SetProject(const char16_t*) {
    return 0;
}
int32_t CreateProject(const char16_t*) {
    return 0;
}
int32_t OpenSCCProject(const char16_t*) {
    return 0;
}
int32_t AddWorkFiles() {
    return 0;
}
int32_t ShowWorkFiles() {
    return 0;
}
const char16_t* ShowFileDialog(const char16_t*, const char16_t*, const char16_t*) {
    return nullptr;
}
}
