// The files that one watch has been told of, so that each is told once, whatever names it gets. One that has two names
// at a time, as a hard link gives it, is two files.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <tuple>

#include "host/file_state.h"

namespace weft::fileadapter {

/// A file as it was found just now.
struct FoundFile {
    std::string folder, name;  ///< the folder with its last separator
    FileState state;

    std::string Path() const { return folder + name; }
    /// Nanoseconds since 1970, by the clock of the file system: unlike the time of writing, nobody can set it.
    int64_t Changed() const;
};

class KnownFiles {
  public:
    /// False for a file that was told and not written anew. What is written within the settle time is new once it has
    /// rested as long. While a run reads it, nothing is new.
    bool IsNew(const FoundFile& file, std::chrono::seconds settle);
    void Tell(const FoundFile& file);
    /// Somebody wrote it and closed it: it is new, whatever its time says.
    void NoteWritten(const FoundFile& file);
    /// True the first time that a known file is passed over.
    bool NoteMiss(const FoundFile& file);
    void Forget(const FoundFile& file);

    void BeginRun(const std::string& name);
    /// The run that began has opened this file, which may have come after the one that it was begun for. Such a file is
    /// not told any more; true when it was told already, for a run that would find nothing.
    bool NoteOpened(const FoundFile& file);
    /// `isVoid`: it stored nothing, as the file was being written.
    void EndRun(const std::string& name, bool isVoid);
    /// To be called from time to time.
    void ForgetIf(const std::function<bool(const std::string& name)>& isGone);

  private:
    /// Device, number, birth: of the file itself.
    using Id = std::tuple<uint64_t, uint64_t, int64_t>;
    static Id IdOf(const FileState& file) { return {file.device, file.number, file.created}; }

    struct Known {
        std::string name;
        FileState state{};    ///< when it was told or opened last
        int64_t changed = 0;  ///< likewise
        uint64_t told = 0;    ///< a number that grows
        bool isRead = false;  ///< by a run, since it was told
        bool isWritten = false;
        bool wasMissed = false;
        bool wasGone = false;  ///< when that was asked last
    };
    struct Reading {
        uint64_t begun = 0;      ///< as Known::told
        std::optional<Id> file;  ///< once it is open
    };

    static bool HasName(const FoundFile& file, const std::string& name);
    Known* Find(const FoundFile& file);
    bool IsInUse(const Id& id, const Known& known) const;

    std::multimap<Id, Known> files_;
    std::multimap<std::string, Reading> runs_;  ///< by the name that they were begun with
    uint64_t count_ = 0;
};

}  // namespace weft::fileadapter
