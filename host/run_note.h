// What a run is about to put where, noted beside the sources that it has taken (source_file.h): when it is killed, the
// next one completes it, or drops what it made.
//
//     RunNote note(taken, {{"/out/day.txt", "/out/.day.txt.tmp", true}});   // the new data have no names yet
//     note.Tell(RunNote::State::Done);                                      // from here on they count
//     ... put them in place, remove the sources ...
#pragma once

#include <string>
#include <vector>

#include "host/files.h"

namespace weft {

class RunNote {
  public:
    struct Target {
        std::string path, newData;
        bool appends = false;
    };
    enum class State : char {
        Begun = 'b',    ///< nothing was stored
        Sending = 's',  ///< data are on their way to databases or servers: nobody knows
        Done = 'd',     ///< what is not in place yet belongs there
    };

    /// `taken`: where the sources lie now. Without any, or where it cannot be written, there is none. Of sources on
    /// servers no file is there: one beside a target stands for them (NameAside).
    RunNote(const std::vector<std::string>& taken, const std::vector<Target>& targets) { Add(taken, targets); }
    RunNote() = default;
    RunNote(const RunNote&) = delete;
    /// All is settled.
    ~RunNote() { Remove(); }

    /// More of both; what it names already may be among `taken`.
    void Add(const std::vector<std::string>& taken, const std::vector<Target>& targets);
    void Tell(State state);

  private:
    void Remove();

    File file_;
    std::vector<std::string> names_;  ///< one beside each source; the first one is the file
    bool hasFiles_ = false;           ///< as sources
};

/// Settles what killed runs have left in a folder of sources: they get their names back, or go once all that was made
/// of them is in place. Of some nobody knows whether the data have arrived where they were sent (doubtful_files.h).
/// The targets that only now got what was made of sources on servers.
std::vector<std::string> SettleLeftRuns(const std::string& folder);

}  // namespace weft
