// What is told of one run: to the status, the monitor and the summary log.

#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

#include "maprun/maprun.h"

namespace weft::launcher {

class Watch;

struct RunRecord {
    const Watch* watch = nullptr;
    int32_t instance = 0;                 ///< number of the run in this process, from 1
    uint32_t numberInWatch = 0;           ///< likewise among the runs of its watch
    int64_t started = 0;                  ///< seconds since 1970
    uint32_t startTick = 0, endTick = 0;  ///< milliseconds of a clock that never goes back
    std::vector<CARDINFO> cards;          ///< empty when the run came to nothing before it had any
    std::string auditFile;                ///< empty: none

    // After the run.
    int64_t elapsed = 0;  ///< nanoseconds
    int32_t code = 0;     ///< below 0 a warning that failed the map
    bool succeeded = false;
    bool isVoid = false;           ///< a source was being written: nothing was stored, and the files arrive once more
    std::string message;           ///< the text of the code
    std::string trouble;           ///< the first file that failed, and why
    std::vector<RunEndCard> ends;  ///< of `cards`; empty when they were not reached
    std::vector<std::string> backups;  ///< that it has made
    std::vector<std::string> left;     ///< files for which it ran, and which will be mapped again
    uint32_t attempts = 0;             ///< that may follow this one
    std::chrono::seconds pause{};      ///< before the next one
    bool hadConflict = false;          ///< with the work of others: it may be repeated soon

    /// From 1; 0 when no card failed.
    uint16_t FailedCard() const {
        for (size_t i = 0; i < ends.size(); ++i)
            if (ends[i].nStatus < 0) return static_cast<uint16_t>(i + 1);
        return 0;
    }
};

}  // namespace weft::launcher
