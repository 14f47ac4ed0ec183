// The file adapter's entries for the Launcher: it tells the adapter how to watch folders, hands it the files that it is
// to remove, and keeps a journal of each run there, from which a later start clears up what a crash has left.

#pragma once

#include <cstdint>
#include <string>
#include <system_error>
#include <vector>

#include "formats/calls/exit_param.h"
#include "formats/triggers.h"
#include "host/libraries.h"
#include "launcher/settings.h"
#include "maprun/maprun.h"

namespace weft::launcher {

class FileAdapter {
  public:
    /// Loads the adapter. `identifier` marks this process's part of its trace. False with the reason in Error().
    bool Open(const Settings& settings, const std::string& identifier);
    const std::string& Error() const { return error_; }

    /// Unless the name has another file by now, or that has changed. The adapter then knows that the next one is new.
    std::error_code Remove(const std::string& path, const FileState& read) const;
    /// A run of the watch reads a file that arrived. What is written meanwhile, and the run does not see, arrives once
    /// more; so does the file of a run that is void.
    void RunBegins(uint32_t watch, const std::string& path) const;
    /// True when another run was begun for the very file that this one has opened.
    bool RunOpens(uint32_t watch, const std::string& path, FileState file) const;
    void RunEnds(uint32_t watch, const std::string& path, bool isVoid) const;
    /// A run has put this file there.
    void IsPlaced(const std::string& path) const;
    bool KeepsJournal() const { return journal_ != nullptr; }

  private:
    friend class Journal;
    using Entry = int(EXITPARAM*);
    int NoteRun(uint16_t phase, uint32_t watch, std::string path, void* data) const;

    Library library_;
    Entry* remove_ = nullptr;
    Entry* noteRun_ = nullptr;
    Entry* journal_ = nullptr;
    std::string error_;
};

/// Of one run.
class Journal {
  public:
    Journal(const FileAdapter& adapter, int32_t instance) : adapter_(adapter), instance_(instance) {}
    Journal(const Journal&) = delete;
    ~Journal() { End(); }

    /// Before the run opens anything. `sources` are files that are deleted when it has succeeded; without one there is
    /// nothing to be kept. False when the journal cannot be written.
    bool Begin(const std::vector<std::string>& sources, const RunStart& run, const std::vector<uint16_t>& kinds);
    bool IsOpen() const { return isOpen_; }
    /// The run has opened this source.
    void Open(const std::string& source, const FileState& file);
    /// JOURNAL_BEING_PLACED before the new file of a card takes its place, JOURNAL_WRITTEN after.
    void Place(uint16_t card, int32_t status);
    /// Around the step in which databases and servers get data.
    void Send(uint16_t action);  ///< JOURNAL_SENDS and the like
    /// Not all new files are wanted: after a crash only those are placed that were begun, and the sources stay.
    void Reject();
    /// All files are where they belong, and the sources are gone.
    void End();

  private:
    /// `action` is one of JOURNAL_...
    int Tell(uint16_t action, uint16_t card = 0);

    const FileAdapter& adapter_;
    int32_t instance_;
    bool isOpen_ = false, isSending_ = false;
    std::vector<std::string> texts_;
    std::vector<JournalInput> inputs_;
    std::vector<JournalOutput> outputs_;
    std::vector<uint16_t> cards_;  ///< of the outputs
    JournalRecord record_{};
};

}  // namespace weft::launcher
