// Texts and coded literals from one character set into another.
//
// Between the engine's own sets the conversion follows fixed tables; pairs without one leave the text as it is, as
// their common characters have the same bytes. Everything else goes through Unicode. Plain ASCII is copied, whatever
// the sets.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/values/charset.h"

namespace weft {

enum class Conversion : uint8_t {
    Done,       // `out` holds the text in the new set; it may be empty
    NotNeeded,  // the bytes serve as they are; `out` is untouched
    Failed,     // the set cannot be opened, or the text is damaged: the caller keeps its text
};

/// Codes are resolved by the state first. An ASCII text may have UTF-8 letters, which it has to itself and to Latin-1
/// as bytes, and to all others as letters. Characters that the new set lacks are dropped, or replaced when the map says
/// so.
Conversion ConvertText(const TextState& state, CharsetCode from, CharsetCode to, std::string_view text,
                       std::string& out);

/// The text in the new set, or as it is when that is not needed or fails.
std::string ConvertedText(const TextState& state, CharsetCode from, CharsetCode to, std::string_view text);

/// A coded literal with its texts in the new set; its other elements stay. Ends without the closing zero.
std::string ConvertLiteral(const TextState& state, CharsetCode from, CharsetCode to, std::string_view coded);

/// To and from Unicode; characters that cannot be read or written are dropped or replaced. False when the set cannot be
/// opened, and for texts above half a gigabyte.
bool DecodeText(const TextState& state, const Charset& set, std::string_view text, std::u16string& out);
bool EncodeText(const TextState& state, const Charset& set, std::u16string_view text, std::string& out);
/// ASCII text of the system's own in any set.
std::string EncodeAscii(const Charset& set, std::string_view ascii);

/// The set that a name means: the first of the engine's own names that begins with it, else a converter's name or
/// alias, or the name that type trees have. Case does not count. "native" and an empty name give the map's own set, an
/// unknown one null; never 0.
std::optional<CharsetCode> CharsetOfName(const TextState& state, std::string_view name);

}  // namespace weft
