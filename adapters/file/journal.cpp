/*
 * Keeps one binary file for each run, from which a later start can tell how far the run had come.
 * Begin writes a head with the inputs and outputs; afterwards the status of an output is
 * overwritten in place, and everything else is added at the end in entries of ten bytes.
 * KeepJournal drives the writing: JOURNAL_BEGINS has to come first, as it leaves the open file's
 * handle in the JournalRecord for the later actions, and JOURNAL_ENDS removes the file.
 * Journal::Read has to follow every change to Write or to the entries.
 */
#include "adapters/file/journal.h"

#include "host/files.h"
#include "host/own_files.h"
#include "host/paths.h"
#include "host/texts.h"

namespace weft::fileadapter {
namespace {

constexpr int32_t kCannotWrite = -4;
/// In place of an output's number, in an entry behind the outputs.
enum OtherEntry : uint16_t {
    // Read tells these marks from the numbers of outputs by their value alone. Outputs count from
    // 0, so the two stay apart up to 65530 outputs (0xFFFA). Journals outlive the process, so a
    // changed value would misread those left by a crash.
    kRejecting = 0xFFFF,  ///< some outputs are not wanted
    kInput = 0xFFFE,      ///< this input was opened; the next three tell which file that was
    kNumber = 0xFFFD,
    kSize = 0xFFFC,
    kModified = 0xFFFB,
    kSending = 0xFFFA,  ///< data go to databases and servers: Journal::Sending
};

// Takes a text up to its zero byte, which is consumed. It also stops when the bytes run out; Read
// then sees that the reader has failed and drops the result.
std::string TakeText(ByteReader& reader) {
    std::string text;
    while (reader.Ok())
        if (const uint8_t c = reader.U8()) {
            text += static_cast<char>(c);
        } else {
            break;
        }
    return text;
}

// JOURNAL_ENDS builds the path again to remove the file, so folder and instance must be the same
// as at JOURNAL_BEGINS. Instance 42 gives Q4F42.txt.
std::string JournalPath(const std::string& folder, uintptr_t instance) {
    return JoinPath(folder, FormatTemplate("Q4F%d.txt", static_cast<uint64_t>(instance)));
}

bool Begin(const std::string& path, JournalRecord& run) {
    Journal journal = Journal::Of(run);
    const std::string bytes = journal.Write();
    File file = CreateOwnFile(path, FileLock::Exclusive);
    if (!file || !IsOwnFile(file)) return false;
    // Half a head would be of no use to a later start, so the file goes again.
    if (!file.Write(bytes)) {
        RemoveExactly(path);
        return false;
    }
    // Only Write knows these offsets, so this has to come after it. Update needs them to overwrite
    // a status without building the head again.
    for (size_t i = 0; i < run.wOutputs; ++i)
        run.lpOutputs[i].dwStatusAt = static_cast<uint32_t>(journal.outputs[i].statusAt);
    // The file stays open beyond this call, and the record now holds its handle.
    run.hFile = file.Detach();
    return true;
}

// Two bytes of kind and eight of value, ten in all; kEntry in Read must match.
void AppendEntry(std::string& bytes, uint16_t kind, uint64_t value) {
    AppendLe(bytes, kind);
    AppendLe(bytes, value);
}

// Seeks first, so that an entry lands at the end wherever the file's position was left.
bool WriteAtEnd(File& file, std::string_view bytes) {
    const std::optional<uint64_t> end = file.Size();
    return end && file.Seek(*end) && file.Write(bytes);
}

// The time has to come last: Read assigns the state to its input only on kModified. If a crash
// cuts the group short, the input counts as not opened, rather than opened with half a state.
bool NoteOpened(File& file, uint16_t input, const FileState& read) {
    std::string entries;
    AppendEntry(entries, kInput, input);
    AppendEntry(entries, kNumber, read.number);
    AppendEntry(entries, kSize, read.size);
    AppendEntry(entries, kModified, static_cast<uint64_t>(read.modified));
    return WriteAtEnd(file, entries);
}

/// Only what comes before a change of somebody's file has to outlive a failure of power, and it takes along all that
/// was written before. Each flush costs milliseconds.
bool Update(File& file, uint16_t output, const JournalOutput& target) {
    uint8_t status[sizeof(uint16_t)];
    StoreLe16(status, target.wStatus);
    const bool isBegun = target.wStatus == JOURNAL_BEING_PLACED;
    const bool isAppended = isBegun && (target.wKind & JOURNAL_APPEND) != 0;
    // The old size goes in before the status, so that a status of being placed is not written for
    // an appended output whose old size could not be noted.
    if (isAppended && !NoteSizeBefore(file, output, GetFileInfo(target.lpszPath).value_or(FileInfo()).size))
        return false;
    return file.WriteAt(target.dwStatusAt, status, sizeof status) && (!isBegun || file.Flush());
}

}  // namespace

// Keeps the order of the record, as later entries name inputs and outputs by their index.
Journal Journal::Of(const JournalRecord& run) {
    Journal journal;
    for (size_t i = 0; i < run.wInputs; ++i) {
        const JournalInput& input = run.lpInputs[i];
        journal.inputs.push_back({std::string(TextView(input.lpszPath)), input.dwSize, input.dwTime, std::nullopt});
    }
    for (size_t i = 0; i < run.wOutputs; ++i) {
        const JournalOutput& output = run.lpOutputs[i];
        journal.outputs.push_back({std::string(TextView(output.lpszPath)), std::string(TextView(output.lpszNew)),
                                   output.wStatus, output.wKind});
    }
    return journal;
}

// Also fills in statusAt of each output, and so is not const. With one input "a" and one output
// "b" with new data "c", the inputs take 2 + 2 + 4 + 4 = 12 bytes, the count of outputs 2 and the
// two texts 4, which puts the status at offset 18.
std::string Journal::Write() {
    std::string bytes;
    AppendLe(bytes, static_cast<uint16_t>(inputs.size()));
    for (const Input& input : inputs) {
        bytes.append(input.path).push_back('\0');
        AppendLe(bytes, input.size);
        AppendLe(bytes, input.time);
    }
    AppendLe(bytes, static_cast<uint16_t>(outputs.size()));
    for (Output& output : outputs) {
        bytes.append(output.path).push_back('\0');
        bytes.append(output.newData).push_back('\0');
        output.statusAt = bytes.size();
        AppendLe(bytes, output.status);
        AppendLe(bytes, output.kind);
    }
    return bytes;
}

std::optional<Journal> Journal::Read(ByteView bytes) {
    Journal journal;
    ByteReader reader(bytes);
    for (uint16_t left = reader.Le16(); left > 0 && reader.Ok(); --left) {
        std::string path = TakeText(reader);
        const uint32_t size = reader.Le32();
        journal.inputs.push_back({std::move(path), size, reader.Le32(), std::nullopt});
    }
    for (uint16_t left = reader.Le16(); left > 0 && reader.Ok(); --left) {
        Output output{.path = TakeText(reader)};
        output.newData = TakeText(reader);
        output.statusAt = reader.Position();
        output.status = reader.Le16();
        output.kind = reader.Le16();
        journal.outputs.push_back(std::move(output));
    }
    // A head that is cut short makes the whole journal unreadable, unlike an entry that is.
    if (!reader.Ok()) return std::nullopt;
    // The last entry may have been cut off by the crash; its status was not written then.
    constexpr size_t kEntry = sizeof(uint16_t) + sizeof(uint64_t);
    // These last from one entry to the next, since an opened input is spread over four of them.
    uint64_t input = 0;
    FileState opened{};
    // With 25 bytes left, two entries are read and the last 5 bytes are ignored.
    while (reader.Remaining() >= kEntry) {
        const uint16_t output = reader.Le16();
        // The low half comes first: 5 and then 1 give 4294967301.
        const uint64_t low = reader.Le32(), high = reader.Le32(), value = high << 32 | low;
        if (output == kRejecting) journal.rejects = true;
        // The last entry of this kind counts, so Done or None replaces an earlier Begun.
        if (output == kSending) journal.sending = static_cast<Journal::Sending>(value);
        if (output == kInput) input = value;
        if (output == kNumber) opened.number = value;
        if (output == kSize) opened.size = value;
        if (output == kModified && input < journal.inputs.size()) {
            opened.modified = static_cast<int64_t>(value);
            journal.inputs[input].opened = opened;
        }
        if (output < journal.outputs.size()) journal.outputs[output].sizeBefore = value;
    }
    return journal;
}

// KeepJournal also passes kRejecting and kSending as the output; the value is then no size.
bool NoteSizeBefore(File& journal, uint16_t output, uint64_t size) {
    std::string entry;
    AppendEntry(entry, output, size);
    return WriteAtEnd(journal, entry);
}

int32_t KeepJournal(const std::string& folder, uintptr_t instance, uint16_t action, uint16_t card, JournalRecord& run) {
    if (action == JOURNAL_BEGINS) return Begin(JournalPath(folder, instance), run) ? 0 : kCannotWrite;
    // Relies on the numeric order of the JOURNAL_ values; an action outside this range is ignored
    // and counts as kept.
    if (action < JOURNAL_PLACES || action > JOURNAL_SENDS_LATER) return 0;
    if (run.hFile <= 0) return kCannotWrite;
    File file = File::Adopt(run.hFile);
    if (action == JOURNAL_ENDS) {
        // Cleared so that a later action gets -4 instead of adopting a handle that is no longer
        // the run's.
        run.hFile = 0;
        RemoveExactly(JournalPath(folder, instance));
        return 0;
    }
    bool isKept = false;
    const auto noteSending = [&file](Journal::Sending sending) {
        return NoteSizeBefore(file, kSending, static_cast<uint64_t>(sending));
    };
    if (action == JOURNAL_REJECTS) isKept = NoteSizeBefore(file, kRejecting, 0);
    // Who has them can tell after a failure of power; the next start has to know that there is something to ask.
    if (action == JOURNAL_SENDS) isKept = noteSending(Journal::Sending::Begun) && file.Flush();
    if (action == JOURNAL_SENDS_LATER) isKept = noteSending(Journal::Sending::None);
    if (action == JOURNAL_HAS_SENT) isKept = noteSending(Journal::Sending::Done);
    // The card is the number of an input here and of an output for JOURNAL_PLACES; one out of
    // range gives -4.
    if (action == JOURNAL_OPENS) isKept = card < run.wInputs && NoteOpened(file, card, run.lpInputs[card].read);
    if (action == JOURNAL_PLACES) isKept = card < run.wOutputs && Update(file, card, run.lpOutputs[card]);
    // Given back after a failed write, too, so that the run can still note more and end its
    // journal.
    run.hFile = file.Detach();
    return isKept ? 0 : kCannotWrite;
}

}  // namespace weft::fileadapter
