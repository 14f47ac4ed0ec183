// The journal of one run: which files it takes, what it makes, and how far its outputs have come.
//
// It lies in the journal folder while the run goes on, locked by the process that runs it. What a crash leaves behind
// is settled at the next start (journal_replay.h).
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "formats/triggers.h"
#include "host/bytes.h"
#include "host/files.h"

namespace weft::fileadapter {

struct Journal {
    struct Input {
        std::string path;
        uint32_t size = 0, time = 0;  ///< bytes; seconds since 1970
        /// The file that was opened under this name, without its device, which gets other numbers.
        std::optional<FileState> opened;
    };
    struct Output {
        std::string path, newData;
        uint16_t status = JOURNAL_NOT_WRITTEN, kind = 0;
        size_t statusAt = 0;                 ///< where the status stands in the file
        std::optional<uint64_t> sizeBefore;  ///< of a target that was being appended to
    };
    std::vector<Input> inputs;
    std::vector<Output> outputs;
    /// To databases and servers; with the numbers that the file has.
    enum class Sending : uint8_t { Begun, Done, None };
    Sending sending = Sending::None;
    bool rejects = false;  ///< not all outputs are wanted: only those that were begun are placed, and the inputs stay

    static Journal Of(const JournalRecord& run);
    /// Null when the bytes are no whole journal.
    static std::optional<Journal> Read(ByteView bytes);
    /// Also fills in where the statuses stand.
    std::string Write();
};

/// Adds to the journal that data are about to be appended to an output of this size: of a crash meanwhile a part of
/// them is left.
bool NoteSizeBefore(File& journal, uint16_t output, uint64_t size);

/// Creates, updates and ends the journal of a run. 0, or -4 when it cannot be written.
int32_t KeepJournal(const std::string& folder, uintptr_t instance, uint16_t action, uint16_t card, JournalRecord& run);

}  // namespace weft::fileadapter
