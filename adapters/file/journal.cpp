#include "adapters/file/journal.h"

#include "host/files.h"
#include "host/own_files.h"
#include "host/paths.h"
#include "host/texts.h"

namespace weft::fileadapter {
namespace {

enum Action : uint16_t { kBegins = 1, kStatusChanged = 2, kEnds = 3, kRejects = 4 };

constexpr int32_t kCannotWrite = -4;
/// In place of an output's number, in an entry behind the outputs: some of them are not wanted.
constexpr uint16_t kRejecting = 0xFFFF;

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

std::string JournalPath(const std::string& folder, uintptr_t instance) {
    return JoinPath(folder, FormatTemplate("Q4F%d.txt", static_cast<uint64_t>(instance)));
}

bool Begin(const std::string& path, JournalRecord& run) {
    Journal journal = Journal::Of(run);
    const std::string bytes = journal.Write();
    File file = CreateOwnFile(path, FileLock::Exclusive);
    if (!file || !IsOwnFile(file) || !file.Write(bytes)) return false;
    for (size_t i = 0; i < run.wOutputs; ++i)
        run.lpOutputs[i].dwStatusAt = static_cast<uint32_t>(journal.outputs[i].statusAt);
    run.hFile = file.Detach();
    return true;
}

/// Only what comes before a change of somebody's file has to outlive a failure of power, and it takes along all that
/// was written before. Each flush costs milliseconds.
bool Update(File& file, uint16_t output, const JournalOutput& target) {
    uint8_t status[sizeof(uint16_t)];
    StoreLe16(status, target.wStatus);
    const bool isBegun = OutputStatus(target.wStatus) == OutputStatus::BeingPlaced;
    const bool isAppended = isBegun && (target.wKind & kAppendNew) != 0;
    if (isAppended && !NoteSizeBefore(file, output, GetFileInfo(target.lpszPath).value_or(FileInfo()).size))
        return false;
    return file.WriteAt(target.dwStatusAt, status, sizeof status) && (!isBegun || file.Flush());
}

}  // namespace

Journal Journal::Of(const JournalRecord& run) {
    Journal journal;
    for (size_t i = 0; i < run.wInputs; ++i) {
        const JournalInput& input = run.lpInputs[i];
        journal.inputs.push_back({std::string(TextView(input.lpszPath)), input.dwSize, input.dwTime});
    }
    for (size_t i = 0; i < run.wOutputs; ++i) {
        const JournalOutput& output = run.lpOutputs[i];
        journal.outputs.push_back({std::string(TextView(output.lpszPath)), std::string(TextView(output.lpszNew)),
                                   OutputStatus(output.wStatus), output.wKind});
    }
    return journal;
}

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
        AppendLe(bytes, static_cast<uint16_t>(output.status));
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
        journal.inputs.push_back({std::move(path), size, reader.Le32()});
    }
    for (uint16_t left = reader.Le16(); left > 0 && reader.Ok(); --left) {
        Output output{.path = TakeText(reader)};
        output.newData = TakeText(reader);
        output.statusAt = reader.Position();
        output.status = OutputStatus(reader.Le16());
        output.kind = reader.Le16();
        journal.outputs.push_back(std::move(output));
    }
    if (!reader.Ok()) return std::nullopt;
    // The last entry may have been cut off by the crash; its status was not written then.
    constexpr size_t kEntry = sizeof(uint16_t) + sizeof(uint64_t);
    while (reader.Remaining() >= kEntry) {
        const uint16_t output = reader.Le16();
        const uint64_t low = reader.Le32(), high = reader.Le32();
        if (output == kRejecting) journal.rejects = true;
        if (output < journal.outputs.size()) journal.outputs[output].sizeBefore = high << 32 | low;
    }
    return journal;
}

bool NoteSizeBefore(File& journal, uint16_t output, uint64_t size) {
    std::string entry;
    AppendLe(entry, output);
    AppendLe(entry, size);
    const std::optional<uint64_t> end = journal.Size();
    return end && journal.Seek(*end) && journal.Write(entry);
}

int32_t KeepJournal(const std::string& folder, uintptr_t instance, uint16_t action, uint16_t output,
                    JournalRecord& run) {
    if (action == kBegins) return Begin(JournalPath(folder, instance), run) ? 0 : kCannotWrite;
    if (action != kStatusChanged && action != kEnds && action != kRejects) return 0;
    if (run.hFile <= 0) return kCannotWrite;
    File file = File::Adopt(run.hFile);
    if (action == kEnds) {
        run.hFile = 0;
        RemoveExactly(JournalPath(folder, instance));
        return 0;
    }
    const bool isKept = action == kRejects ? NoteSizeBefore(file, kRejecting, 0)
                                           : output < run.wOutputs && Update(file, output, run.lpOutputs[output]);
    run.hFile = file.Detach();
    return isKept ? 0 : kCannotWrite;
}

}  // namespace weft::fileadapter
