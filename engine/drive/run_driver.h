// Runs a map once: reads its input cards, builds its output cards, and again as long as a card that is read in bursts
// has more data.

#pragma once

#include <optional>

#include "engine/run/run.h"

namespace weft::engine {

/// How the input card that was cut and the output card ended.
struct CardCodes {
    RunCode input = kMapCompleted, output = kMapCompleted;
};

/// What a run does with its cards; see engine/input/validator.h and engine/output/builder.h.
struct Stages {
    RunCode (*validateInput)(Run&, Card&);
    RunCode (*buildOutput)(Run&, Card&);
    // Both for whole cards on several threads; see engine/drive/slices.h.
    bool (*wantsSlices)(const Run&) = nullptr;
    std::optional<CardCodes> (*buildInSlices)(Run&, const Stages&) = nullptr;
};

/// The run's code. Whatever happens, all cards are closed afterwards and temporary files are gone.
RunCode Drive(Run& run, const Stages& stages);

}  // namespace weft::engine
