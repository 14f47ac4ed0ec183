// Data that become a part of an SQL statement, and not a value in it: whoever writes them can change what it does.

#pragma once

#include <functional>
#include <optional>

#include "formats/rule_code.h"

namespace weft::mapcheck {

/// The first reference to a text that "+" joins to the statement outside of ":bind(...)". `isText` tells it of the
/// reference that the reader is at. With `isCommand` the statement is that of -QUERY in an adapter's command.
std::optional<RuleRecord> FindJoinedText(RuleReader statement, bool isCommand,
                                         const std::function<bool(RuleReader)>& isText);

}  // namespace weft::mapcheck
