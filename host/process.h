// The running process, its surroundings, and other programs.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

namespace weft {

uint32_t ProcessId();
/// Tells a process from a later one that got the same id. Null when there is none.
std::optional<uint64_t> ProcessStart(uint32_t id);

struct ProcessUsage {
    uint64_t memory = 0;        ///< bytes of the machine's memory that it holds now
    int64_t processorTime = 0;  ///< nanoseconds since its start, of all threads together
};
ProcessUsage OwnUsage();
/// For programs that are soon over: memory comes in large steps and mostly stays until the end, as giving back what
/// several threads had costs all of them time.
void KeepFreedMemory();
/// For programs that run for long with many threads: each heap keeps what its threads once had.
void ShareHeaps();

std::string ComputerName();
/// Whoever runs this process; the number when there is no name.
std::string UserName();

/// The running program's file.
std::string ProgramPath();
std::string ProgramFolder();
/// Folder of the library (or program) that a function or object lies in: LibraryFolder(&SomeFunctionOfMine).
std::string LibraryFolder(const void* inside);

/// Where the system is installed: the variable VRX_HOME, else VRXHOME, which Java studios have, else the folder above
/// the one that holds these libraries.
std::string HomeFolder();
/// Libraries with functions for rules, one for all who check or run them.
std::string FunctionLibraryFolder();

std::string CurrentFolder();

/// Null when the variable does not exist; an empty one gives an empty text.
std::optional<std::string> GetVariable(const std::string& name);
/// All of them, as NAME=value.
std::vector<std::string> Variables();
/// Null removes it. Outside libraries read the environment without our lock: change it before they run.
void SetVariable(const std::string& name, const std::optional<std::string>& value);

enum class StandardStream { Input, Output, Error };
bool IsTerminal(StandardStream stream);
/// For the beginning of a program: a file that it opens would else become a stream that is missing, and get what is
/// meant for that.
void HoldMissingStreams();

struct CommandOptions {
    std::string folder;             ///< where it runs; empty: here
    bool wait = true;               ///< false: start it and go on
    std::string* output = nullptr;  ///< what it writes, standard output and error together; null drops it
};

/// Runs a program without window or input: its name, searched in PATH unless it holds "/", then its arguments as they
/// are; no shell reads them. Gives its exit status (128 + n when signal n ended it; 0 when not waited for), or null
/// with `error` when it cannot be started or its status is lost. More than that: host/child_process.h.
std::optional<int> RunCommand(const std::vector<std::string>& command, const CommandOptions& options = {},
                              std::error_code* error = nullptr);

/// From now on an interrupt from the keyboard, or a request to end, does not end the program but is remembered; it
/// only ends a wait for a file; the next one ends it, unless this is called again, which forgets the first. Writing to
/// a pipe that nobody reads any more is a failed write.
void WatchInterrupts();
bool Interrupted();

}  // namespace weft
