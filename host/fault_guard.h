// Foreign code that may crash: its fault ends the call, not the process.
//
//     if (std::optional<Fault> fault = RunGuarded([&] { result = plugin->Get(record); })) ...   // never use it again
//
// What the code held stays held, and its destructors do not run: after a fault use nothing of it any more. Not for code
// that handles such faults itself, such as a Java machine.
#pragma once

#include <functional>
#include <optional>
#include <string>

namespace weft {

struct Fault {
    int signal = 0;                 ///< SIGSEGV, SIGBUS, SIGFPE or SIGILL
    const void* address = nullptr;  ///< of the instruction
};

/// Runs the function on this thread. Null when there was no fault. Exceptions pass through.
std::optional<Fault> RunGuarded(const std::function<void()>& body);

/// Leaves it to whoever else handles such faults; mostly the process ends.
void PassOn(const Fault& fault);

/// A last word: while it lives, a fault of this thread that nobody guards first adds the heading, signal and address,
/// and the text to a file, and a last line to a log. Then it goes on as without this, which mostly ends the process.
/// Make the first one before a Java machine starts.
class FaultReport {
  public:
    FaultReport(std::string path, std::string heading, std::string text);
    ~FaultReport();
    FaultReport(const FaultReport&) = delete;

    const std::string path, heading;
    // These may be changed, by its thread alone.
    std::string text;
    std::string log, lastLine;  ///< no log: none

  private:
    const FaultReport* before_;
};

}  // namespace weft
