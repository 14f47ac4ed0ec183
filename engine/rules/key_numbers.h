// A number for each key that searches look for (key_index.h): equal keys have the same one, whatever their bytes.

#pragma once

#include <cstdint>
#include <optional>

#include "engine/rules/plan.h"
#include "engine/rules/value.h"

namespace weft::engine {

class Run;

/// Whether equal values of the type can be told by a number for each.
bool HasKeyNumbers(const TextState& texts, const TypeForm& form);

/// The same number for all values that compare equal to a key which rules take for that: a number, a date or else a
/// text. Null for what only a comparison can tell.
std::optional<uint64_t> KeyNumberOf(Run& run, const Value& value, Flags<ItemFormat> key);

/// Whether keys of the type are equal to the value when they have its bytes.
bool IsEqualByBytes(Run& run, const Value& value, TypeId type);

}  // namespace weft::engine
