/*
 * Finds the journals in a folder, takes each under an exclusive lock and completes, drops or sets
 * aside what its run left, telling the steps in a log. Process reads the journal and sorts out
 * those that cannot be settled by machine; SettleRun then deals with the outputs, and only when
 * none has failed does RemoveInputs delete what a wanted run had read. The journal itself goes
 * last, so a start that is cut off midway finds it again. Repeating the work does no harm to
 * finished outputs, as new data that are gone count as placed.
 */
#include "adapters/file/journal_replay.h"

#include <algorithm>
#include <system_error>

#include "adapters/file/journal.h"
#include "host/append_file.h"
#include "host/clock.h"
#include "host/doubtful_files.h"
#include "host/files.h"
#include "host/folder_watch.h"
#include "host/own_files.h"
#include "host/paths.h"
#include "host/source_file.h"
#include "host/texts.h"
#include "host/wildcards.h"

namespace weft::fileadapter {
namespace {

constexpr std::string_view kLineEnd = "\r\n", kKept = ".kept";

enum Result : int32_t {
    kSettled = 0,
    kCannotOpen = -4,
    kNotCompleted = -5,
    kNoLog = -6,
    kNotRemoved = -7,
    kNoJournal = -8,
};

class Log {
  public:
    explicit Log(const std::string& path) : file_(path, FileMode::Create) {}
    explicit operator bool() const { return file_.IsOpen(); }

    template <class... Values>
    void Line(std::string_view text, const Values&... values) {
        file_.Write(FormatTemplate(text, values...).append(kLineEnd));
    }

  private:
    File file_;
};

/// Appends the new data, less what is there already. This start may be cut off, too.
std::error_code CompleteAppending(File& journal, uint16_t number, const Journal::Output& output) {
    // A size before means that an earlier append had begun, so the part it left is settled first.
    // With 100 bytes noted and 40 to add, a target of 115 holds 15 of them already.
    if (output.sizeBefore)
        if (const std::error_code error = SettleAppending(output.path, *output.sizeBefore, output.newData))
            return error;
    if (!GetFileInfo(Exactly(output.newData))) return {};
    const uint64_t size = GetFileInfo(Exactly(output.path)).value_or(FileInfo()).size;
    // The size must be on disk before the first byte is appended, or a crash in AppendFile would
    // leave a part that the next start cannot tell from old content. A missing target counts as 0
    // bytes.
    if (!NoteSizeBefore(journal, number, size) || !journal.Flush()) return journal.Error();
    return AppendFile(output.path, output.newData);
}

// True also when there is nothing to place or the output is dropped; only a failed append or
// replacement gives false, which keeps the journal and, through SettleRun, the inputs.
bool CompleteOutput(File& journal, uint16_t number, const Journal::Output& output, Log& log) {
    const std::optional<FileInfo> newData = GetFileInfo(Exactly(output.newData));
    if (!newData) {
        const bool isTold = output.status == JOURNAL_WRITTEN;
        log.Line(isTold ? " output was written: %s" : " tmp file not found -- output was written: %s", output.path);
        return true;
    }
    // Asked before the drop flags, since here the target stays as it is, while an empty output
    // with JOURNAL_DROP_EMPTY that is not appended takes its target away.
    if ((output.kind & JOURNAL_KEEP_PART) && newData->size == 0) {
        log.Line(" log %s not written", output.path);
        RemoveExactly(output.newData);
        return true;
    }
    log.Line(" tmp file created -- renaming to output: %s", output.path);
    const bool isAppended = (output.kind & JOURNAL_APPEND) != 0;
    if ((output.kind & JOURNAL_DROP) || ((output.kind & JOURNAL_DROP_EMPTY) && newData->size == 0)) {
        if (!isAppended) RemoveExactly(output.path);
        RemoveExactly(output.newData);
        return true;
    }
    const std::error_code error =
        isAppended ? CompleteAppending(journal, number, output) : ReplaceFile(output.path, output.newData);
    if (error) log.Line("  rename failed with errno %d", error.value());
    return !error;
}

/// Whether the run has read this file. Mounted clouds number theirs anew at each start.
bool IsInput(const Journal::Input& input, const std::string& path, const FileState& file) {
    if (const std::optional<FileState>& read = input.opened)
        return read->size == file.size && read->modified == file.modified &&
               (read->number == file.number || IsOnOtherMachine(File(Exactly(path), FileMode::Read).Handle()));
    // Without the opened state the journal has just 32 bits of size and whole seconds, so the
    // file's values are cut down alike: 4294967306 bytes compare as 10.
    return static_cast<uint32_t>(file.size) == input.size &&
           static_cast<uint32_t>(file.modified / kNanosecondsPerSecond) == input.time;
}

void RemoveInputs(const Journal& journal, Log& log) {
    for (const Journal::Input& input : journal.inputs) {
        const PathParts<std::string_view> parts = SplitPath(std::string_view(input.path));
        // A crash may have come between setting an input aside and deleting it; what is left under
        // another name goes if it belongs to this input and is unchanged.
        for (const LeftSource& left : FindLeftSources(std::string(parts.folder))) {
            const std::optional<FileState> file = GetFileState(left.path);
            if (OwnPathOf(left.path) != input.path || !file || !IsInput(input, left.path, *file)) continue;
            log.Line(" input was being removed: %s", input.path);
            RemoveExactly(left.path);
        }
        const std::optional<FileState> file = GetFileState(input.path);
        if (!file) {
            log.Line(" input not found: %s", input.path);
            continue;
        }
        // An output may have been placed under the name of an input; what lies there now is the
        // result and must stay, even if size and time agree.
        const bool isRead =
            IsInput(input, input.path, *file) &&
            std::ranges::find(journal.outputs, input.path, &Journal::Output::path) == journal.outputs.end();
        log.Line(isRead ? " input found with same size and time stamp -- removing: %s."
                        : " input found with different size and time stamp -- NOT removing: %s.",
                 input.path);
        if (!isRead) continue;
        // Looked at once more through the open file, since another may have come under the name
        // after the check above; then it is left in place.
        SourceFile source(input.path, File(input.path, FileMode::Read), SourceFile::Changes::ByTime);
        if (source.State() == *file && !source.Take()) source.Remove();
    }
}

bool SettleRun(File& file, const Journal& journal, Log& log) {
    const auto isSettling = [](const Journal::Output& output) { return output.status >= JOURNAL_BEING_PLACED; };
    const bool hasSent = journal.sending == Journal::Sending::Done;
    // One output that had begun to be placed makes the whole run wanted: of three with the second
    // begun, all three are completed. With rejects only the second is, and the others are given
    // up.
    const bool isWanted = !journal.rejects && (hasSent || std::ranges::any_of(journal.outputs, isSettling));
    bool isComplete = true;
    for (uint16_t i = 0; i < journal.outputs.size(); ++i) {
        const Journal::Output& output = journal.outputs[i];
        if (isWanted || isSettling(output)) {
            // The call stands first, so that a failed output does not keep the later ones from
            // being completed.
            isComplete = CompleteOutput(file, i, output, log) && isComplete;
        } else if ((output.kind & JOURNAL_KEEP_PART) &&
                   GetFileInfo(Exactly(output.newData)).value_or(FileInfo()).size != 0) {
            log.Line(" log %s not written.  what there is of it: %s", output.path, output.newData);
        } else {
            log.Line(" output %s not written.  removing tmp file: %s", output.path, output.newData);
            RemoveExactly(output.newData);
        }
    }
    if (isWanted && isComplete) RemoveInputs(journal, log);
    return isComplete;
}

/// Out of the way of the next run that has its number, and of the next start: by then its new data may be older than
/// their target.
void KeepForLater(const std::string& path, Log& log) {
    const std::string other = WithExtension(path, FormatTemplate("_%d%s", SecondsSince1970(), kKept));
    if (!RenameFileIfNew(path, other)) log.Line(" kept as %s: what is still to be put in place is left to you", other);
}

/// Whether nobody knows what databases and servers have got.
bool IsDoubtful(const Journal& journal) {
    return journal.sending == Journal::Sending::Begun && !journal.rejects;
}

Result Process(const std::string& path, Log& log) {
    File file(path, FileMode::ReadWrite, FileLock::Exclusive);
    if (!file && file.Error() == std::errc::operation_would_block) {
        log.Line(" belongs to a run that goes on");
        return kSettled;
    }
    if (!file) {
        log.Line(" error opening file");
        return kCannotOpen;
    }
    // Whoever may write to this folder could have any file replaced or removed.
    if (!IsOwnFile(file)) {
        log.Line(" belongs to another user: left alone");
        return kSettled;
    }
    const std::string content = ReadWhole(file);
    // A file without bytes becomes an empty journal, which has nothing to settle and is removed
    // below; bytes that make no journal are kept aside instead.
    const std::optional<Journal> journal = content.empty() ? Journal() : Journal::Read(AsBytes(content));
    if (!journal) {
        log.Line(" unable to read journal file");
        KeepForLater(path, log);
        return kNoJournal;
    }
    if (journal->outputs.empty()) log.Line(" 0 byte journal file...");
    // Comes before SettleRun, so that nothing is placed or removed while it is open what has
    // arrived. The journal is kept for people, yet this counts as no failure.
    if (IsDoubtful(*journal)) {
        for (const Journal::Input& input : journal->inputs) {
            log.Line(" data were being sent, and nobody knows whether they have arrived: %s", input.path);
            if (input.opened) NoteDoubt(input.path, *input.opened);
        }
        KeepForLater(path, log);
        return kSettled;
    }
    if (!SettleRun(file, *journal, log)) {
        KeepForLater(path, log);
        return kNotCompleted;
    }
    const bool isRemoved = RemoveExactly(path);
    log.Line(isRemoved ? " removed journal file " : " error removing file ");
    return isRemoved ? kSettled : kNotRemoved;
}

/// A service that crashes at each start would fill the disk with them.
void RemoveOldLogs(const std::string& folder) {
    constexpr size_t kMostKept = 20;
    constexpr std::string_view kEnding = ".log", kDigits = "0123456789";
    std::vector<std::string> logs;
    for (const std::string& name : ListFolder(folder).value_or(std::vector<std::string>()))
        if (name.ends_with(kEnding) && name.find_first_not_of(kDigits) == name.size() - kEnding.size())
            logs.push_back(name);
    std::ranges::sort(logs);  // by time, which has as many digits for centuries
    // Adding instead of subtracting keeps the unsigned count from wrapping below 20 logs; of 23
    // the first three go.
    for (size_t i = 0; i + kMostKept < logs.size(); ++i) RemoveExactly(JoinPath(folder, logs[i]));
}

}  // namespace

int32_t ReplayJournals(const std::string& folder) {
    const std::string path = JoinPath(folder, FormatTemplate("%d.log", SecondsSince1970()));
    Log log(path);
    if (!log) return kNoLog;
    log.Line("%sInitializing FileAdapter on %s", kLineEnd, CalendarText(LocalNow()));
    log.Line("Searching for previous journal files");
    int32_t result = kSettled, count = 0;
    for (const std::string& name : ListFolder(folder).value_or(std::vector<std::string>())) {
        if (!MatchWildcards("Q4F*.txt", name)) continue;
        const std::string journal = JoinPath(folder, name);
        log.Line("%sProcessing %s:", kLineEnd, journal);
        // Settled journals leave the result as it is, so an earlier failure is not lost behind
        // them.
        if (const Result one = Process(journal, log)) result = one;
        ++count;
    }
    log.Line("%sProcessed %d journal files%s", kLineEnd, count, kLineEnd);
    if (count == 0) RemoveExactly(path);  // most starts have nothing to tell
    RemoveOldLogs(folder);
    return result;
}

}  // namespace weft::fileadapter
