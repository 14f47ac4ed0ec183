// What a rule gives as a command, as for GET, PUT and RUN: its own texts as they stand, and the values that it joins to
// them sealed (formats/sealed_values.h), so that each stays a part of its word.
#pragma once

#include <optional>
#include <string>

#include "engine/rules/call.h"

namespace weft::engine {

/// The argument in UTF-8; null for NONE. A value that is all of it is read as it stands.
std::optional<std::string> CommandArgument(Call& call, size_t index);

}  // namespace weft::engine
