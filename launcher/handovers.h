// Files that one map makes and another one takes away: none of them is replaced before a run of that map over it has
// ended.
//
// With a "*" in its name the next file gets a number, so nobody waits. With a fixed name the next run of the first map
// begins once the file is gone. One that stayed there, as the second map failed, is kept beside it under a number.

#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "host/file_state.h"
#include "launcher/watch.h"

namespace weft::launcher {

class Handovers {
  public:
    /// Before anything runs.
    void Find(const Watches& watches);

    /// False while a file of a fixed name has still to be taken, or is being made.
    bool AreFree(const Watch& watch) const;
    /// Chooses the names of the run's targets, which are its own as long as the run lives.
    void Claim(const Watch& watch, WaitingRun& run);
    /// A run of the map that takes this file has ended, and left it there.
    void Stays(const std::string& path);
    /// The run is about to put a new file there.
    void MakeRoom(const Watch& watch, size_t card, const std::string& path);

  private:
    struct Claims {
        std::mutex lock;
        std::set<std::string> paths;
    };
    bool IsFree(const std::string& path) const;

    std::map<const Watch*, std::vector<size_t>> cards_;  ///< of targets that others take
    const std::shared_ptr<Claims> claims_ = std::make_shared<Claims>();
    std::map<std::string, FileState> left_;  ///< of fixed names; under the lock of the claims
};

}  // namespace weft::launcher
