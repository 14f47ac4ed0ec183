// Records that rules of maps and of components share, as compiled maps have them.

#pragma once

#include "design/compiler/model/compilation.h"
#include "formats/rule_code.h"

namespace weft::compiler {

/// The record of a text. Its character set is the target's own where that has all characters, else UTF-16LE.
void AddStringLiteral(const Compilation& compilation, RuleWriter& rule, std::u16string_view text);

/// The record of {"a", "b"} or {1, 2}, given as the parser writes it: members divided by commas, texts in quotes.
void AddLiteralSeries(const Compilation& compilation, RuleWriter& rule, std::u16string_view series);

/// The record of DBQUERY or DBLOOKUP. When the call names a query file and a database in it, the record carries what
/// there is to know about that. `operands` stands behind the call.
void AddDatabaseCall(Compilation& compilation, RuleWriter& rule, Opcode opcode, RuleReader operands);

}  // namespace weft::compiler
