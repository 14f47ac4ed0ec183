// How a map run ends: its return codes, how grave each is, and the key of its message.
//
// They stand in formats/run_codes.def. A run keeps the gravest code that it meets, and of equally grave ones the first
// (`Graver`). Codes travel as plain numbers between modules, hence a plain enumeration. A negative code is a warning
// that the map's settings turned into a failure.

#pragma once

#include <cstdint>

namespace weft {

enum RunCode : uint16_t {
#define RUN_CODE(name, number, severity) kMap##name = number,
#include "formats/run_codes.def"
};

enum class Severity : uint8_t { None = 0, Warning = 4, Error = 8, Severe = 16 };

/// An unknown code is an error, and so is a warning that was turned into a failure.
Severity RunCodeSeverity(int code);

/// The code that a run keeps when it has `current` and meets `next`.
int Graver(int current, int next);

/// Whether runs end with the code. Others are kept as programs, settings and options may name them.
bool IsRunCodeGiven(int code);

/// The key of the code's message in the run library's texts; "MapUnknownError" for an unknown code. A negative code
/// has the message of its absolute value.
const char* RunCodeKey(int code);

}  // namespace weft
