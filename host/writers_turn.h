// Who writes a file next, and who reads it meanwhile.
//
// Whoever may read a file can lock it, for ever if he likes. So those who add to one, or change what it counts, take
// turns by a file beside it, which only those can open who may write the other one. They also take the lock of the file
// itself, by which all others know; after a moment they do without where only readers hold it. Where nothing can be put
// beside the file, its own lock has to do.
#pragma once

#include <chrono>
#include <string>
#include <string_view>
#include <system_error>

#include "host/files.h"

namespace weft {

class WritersTurn {
  public:
    /// Waits while others write the file, a native path.
    explicit WritersTurn(const std::string& target, std::chrono::seconds patience = std::chrono::seconds(60));
    WritersTurn(const WritersTurn&) = delete;
    ~WritersTurn();

    /// The file, for reading and writing; not open when `error` says why.
    File Open(std::error_code& error);

  private:
    void Take();

    const std::string target_, path_;
    const int64_t end_;  ///< of its patience, as SteadyNanoseconds
    File turn_;          ///< not open: there can be none
};

/// Whether somebody writes the file, a native path, without its lock. He says so by a byte in the file of his turn.
bool IsInWork(const std::string& target);
/// Of a file beside the target that tells others of additions: ".weft-day.txt.adding.tmp".
std::string NameForAdding(const std::string& target, std::string_view ending);

/// Of those who read a file. Anybody who may do so can lock it for a moment.
inline constexpr std::chrono::seconds kPatienceWithWriters(5);
/// For reading, while nobody adds to the file. What comes to lie behind `end` may be an addition in part.
File OpenBetweenAppends(const PathArg& path, std::chrono::milliseconds patience, uint64_t& end, std::error_code& error);

}  // namespace weft
