// Characters that people write by name in delimiters, patterns and texts of rules: <LF> and its like, and <<0A>> for a
// byte.

#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace weft {

/// Names of symbols, without their brackets: of the characters 0 to 32 in their order, then of those that stand for
/// more than one text.
inline constexpr std::string_view kSymbolNames[] = {
    "NULL", "SOH", "STX", "ETX", "EOT", "ENQ", "ACK", "BELL", "BS",   "HT",       "LF",    "VT",    "FF",  "CR",
    "SO",   "SI",  "DLE", "DC1", "DC2", "DC3", "DC4", "NAK",  "SYNI", "ETB",      "CAN",   "EM",    "SUB", "ESC",
    "FS",   "GS",  "RS",  "US",  "SP",  "NL",  "KSP", "WSP",  "OWSP", "ANYQUOTE", "QUOTE", "IGNORE"};
/// Places of some of them.
enum SymbolPlace : size_t {
    kLineEndSymbol = 33,  ///< the first that is no character's
    kNarrowBlankSymbol,   ///< one byte, whatever the character set
    kWhiteSpaceSymbol,
    kIgnoredTextSymbol = 39,  ///< also <IGNORE/begin/written/end>
};

/// Takes such a name off the beginning of the text and tells what it stands for; null, and nothing taken, when there is
/// none. <NL> is the line end of the platform that the text is for.
std::optional<std::string> TakeNamedCharacter(std::string_view& text, std::string_view lineEnd);

}  // namespace weft
