// One call of the batch adapter: its options, and the command that they make.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "adapters/batch/command_line.h"
#include "adapters/common/collected_output.h"
#include "adapters/common/run_context.h"

namespace weft::batch {

/// How a call ends; the texts are those that logs and programs look for.
struct CallResult {
    int32_t code = 0;
    std::string text = "OK";
};

inline constexpr int32_t kStillExecuting = 7;

struct BatchRun : adapters::RunContext {
    explicit BatchRun(adapters::CallFacts facts);

    /// Reads all options, and makes the command of them.
    void Prepare();
    bool HasCommand() const { return !command.text.empty(); }
    bool SendsDataInCommand() const { return command.text.find(kDataPlace) != std::string::npos; }

    CommandText command;
    bool hasTransferFile = false;  ///< its name is RunContext::workFile
    std::string pattern;           ///< of several transfer files in its folder; empty for one
    std::string standardInput;     ///< of -stdin: its words, a line each, with the rule's values sealed
    bool hasStandardInput = false;
    uint32_t polls = 0;  ///< 0: the command has as long as it wants
    std::chrono::milliseconds pollInterval{0};

    std::string_view data;  ///< what a put sends; the caller's, or that of -echo
    std::string ownData;    ///< the same, when it has to wait
    adapters::CollectedOutput output;
    std::string errors;  ///< what the command wrote on its standard error, the beginning

  private:
    /// As they were given.
    struct Options {
        bool inCommand = false, hasPoll = false, hasTimeout = false, hasInterpreter = false, hasNoInterpreter = false;
        std::string transferFile, showMode, oldStyle, poll, timeout, attachedPoll, attachedTimeout;
    };
    std::vector<adapters::OptionEntry> OptionTable();
    void ReadTimes();
    void ReadInterpreter();
    void TraceShowMode();
    void ReadOldStyle();
    void CompleteCommand();

    Options given_;
};

}  // namespace weft::batch
