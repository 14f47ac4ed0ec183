// One run of a map, and everything that belongs to it. The stages get it by reference and keep their own state in it:
//
//     ValidateInput(run, card)     engine/input     card data become objects
//     run.rules                    engine/rules     expressions over objects become values
//     BuildOutput(run, card)       engine/output    item programs place values in the card
//     run.trace                    engine/report    what happened, as text
//
// The run driver (run_driver.h) calls them card by card and burst by burst.

#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "engine/map/loaded_map.h"
#include "engine/run/abort.h"
#include "engine/run/arena.h"
#include "engine/values/charset.h"
#include "formats/map_status.h"
#include "formats/run_codes.h"

namespace weft::engine {

struct Card;
class Environment;
class Rules;
class Trace;

/// From the settings of the load or of the run.
struct RunSettings {
    bool restrictionErrorsWarn = false;
    bool sizeErrorsWarn = false;
    bool presentationErrorsWarn = false;
    bool skipRestrictions = false;
    uint16_t century = 0;  ///< year from which two-digit years count, 0 the current century
    bool padsFixedGroups = true;
    bool auditLogOpen = false;
};

class Run {
  public:
    const LoadedMap& map;
    RunSettings settings;
    MAPSTATUS status{};
    TextState texts;
    Arena arena;

    Environment& environment;
    Trace& trace;
    Rules& rules;

    /// By card index. Cards of called maps have none: their objects lie in the cards of map 0.
    std::vector<std::unique_ptr<Card>> cards;

    /// The first warning or error that does not end the run at once; the driver merges it into the result.
    void Note(RunCode code);
    /// Called for every object found or built: asks the caller now and then whether to go on, and aborts if not.
    void CountObject(std::string_view text = {});

    /// Raises an abort that a callback from outside had to hold back. Call it when foreign code has returned.
    void Rethrow();
};

}  // namespace weft::engine
