// How a map runs: what the caller's MapLoadSettings say, copied, so that nothing depends on how long those live.

#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "formats/calls/exec_options.h"
#include "formats/calls/map_environment.h"

namespace weft::engine {

struct TraceSettings {
    std::string file;  ///< empty: no trace
    bool input = false;
    bool rules = false;
    bool summary = false;     ///< at least how each card ended
    uint16_t inputCard = 0;   ///< from 1; 0 all
    uint16_t outputCard = 0;  ///< likewise
    uint32_t firstObject = 0;
    uint32_t lastObject = 0;  ///< 0: to the end

    bool IsOn() const { return input || rules || summary; }
};

struct ProfileOptions {
    bool functions = false;
    bool types = false;
    bool functionSummary = false;
    bool typeSummary = false;
    uint16_t functionThreshold = kAll;  ///< in ticks of 10 microseconds
    uint16_t typeThreshold = kAll;
    bool commas = false;  ///< between the columns, else they are aligned
    std::string file;

    static constexpr uint16_t kAll = 0xFFFF;
};

struct RunSettings {
    // What the validator lets pass with a warning, and what it does not look at.
    bool restrictionErrorsWarn = false;
    bool sizeErrorsWarn = false;
    bool presentationErrorsWarn = false;
    bool skipRestrictions = false;
    uint16_t stopOnError = 0;  ///< 0 go on after an invalid input card; else stop when one from this number on fails

    uint16_t century = 0;  ///< year from which two-digit years count, 0 the current century
    bool padsFixedGroups = true;
    std::optional<bool> substituteCharacters;  ///< without: as the map says

    bool auditLogOpen = false;
    int32_t auditFile = ENV_NO_HANDLE;  ///< the caller's; it stands where the data of a burst belong
    bool auditTellsLengths = false;     ///< too long from too short, else both are a wrong size

    // The work space.
    bool keepsWorkFiles = false;   ///< whole, for later runs over the same input
    std::string workPrefix;        ///< work files begin with it; empty: everything stays in memory
    uint32_t pageSize = 0;         ///< 0: as the map needs
    uint16_t objectPages = 0;      ///< in memory at the same time; a few always are
    uint16_t mostObjectPages = 0;  ///< ... when a map looks for the same ones again and again
    uint32_t mostLoaded = 0;       ///< bytes of a card that may lie in memory as a whole for that
    uint16_t dataBlocks = 4;

    uint8_t threads = 0;       ///< that work on one large card; 0 as many as there are processors
    bool isPart = false;       ///< of a run whose card is cut in slices: nobody is told of it
    std::string handleInFile;  ///< of the HANDLEIN function
    TraceSettings trace;
    std::optional<ProfileOptions> profile;

    RunSettings() = default;
    explicit RunSettings(const MapLoadSettings& settings);

    bool InMemory() const { return workPrefix.empty(); }
};

}  // namespace weft::engine
