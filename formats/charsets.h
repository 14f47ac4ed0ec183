// Character-set codes, as type trees, compiled maps and rules store them in one byte.
//
// Codes 0 to 11 are the engine's own sets. A code from 12 to 237 names a converter by its place in a list that is
// frozen here, whatever list the installed conversion library offers today.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace weft {

using CharsetCode = uint8_t;

inline constexpr CharsetCode kCharsetNative = 0;  ///< whatever the map's target platform uses
inline constexpr CharsetCode kCharsetAscii = 1;
inline constexpr CharsetCode kCharsetEbcdic = 2;
inline constexpr CharsetCode kCharsetUtf16Be = 3;
inline constexpr CharsetCode kCharsetEuc = 4;
inline constexpr CharsetCode kCharsetShiftJis = 5;
inline constexpr CharsetCode kCharsetKorvaneKanji = 6;  ///< Japanese EBCDIC, double-byte runs between 0x0E and 0x0F
inline constexpr CharsetCode kCharsetCiiKanji = 7;      ///< rows of JIS X 0208 without escape sequences
inline constexpr CharsetCode kCharsetJis = 8;           ///< with escape sequences
inline constexpr CharsetCode kCharsetUtf16Le = 9;
inline constexpr CharsetCode kCharsetUtf8 = 10;
inline constexpr CharsetCode kCharsetLatin1 = 11;

inline constexpr CharsetCode kFirstConverterCharset = 12;
inline constexpr CharsetCode kConverterUtf8 = 12;
inline constexpr CharsetCode kConverterUtf16 = 13;  ///< a card begins with the mark of its byte order
inline constexpr CharsetCode kConverterUtf16Be = 14, kConverterUtf16Le = 15;
inline constexpr CharsetCode kConverterUtf32 = 16;  ///< likewise
inline constexpr CharsetCode kFirstJapaneseConverter = 42, kLastJapaneseConverter = 47;
inline constexpr CharsetCode kConverterHz = 137;  ///< Chinese, double-byte runs between "~{" and "~}"
inline constexpr CharsetCode kLastCharset = 237;
inline constexpr CharsetCode kCharsetMixed = 249;  ///< a mark, no set: the text is in the map's native set

struct CharsetInfo {
    CharsetCode code;
    /// As designers and type-tree scripts spell it. In these three a leading "*" stands for a prefix that the
    /// conversion library's own names have; CharsetName and ConverterName fill it in.
    std::string_view name;
    std::string_view listName;   ///< in the frozen list; of the engine's own sets the word that rules use
    std::string_view converter;  ///< what the conversion library opens; empty when it has nothing for this code
    uint8_t minBytes = 0;        ///< of one character, shift codes not counted; 0 where only the converter can tell
    uint8_t maxBytes = 0;
};

/// A code that is not in the table gets the row of code 0.
const CharsetInfo& GetCharsetInfo(CharsetCode code);

/// Before texts in UTF-8, where others than us have written them.
inline constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";
/// What a file in the set may begin with, and is none of its text: the order of its bytes, or that it is UTF-8. Empty
/// when nothing may.
std::string_view MarkOfFiles(CharsetCode code);

/// True where only a converter can read the text; false for the engine's own sets and "mixed".
constexpr bool IsConverterCharset(CharsetCode code) {
    return code >= kFirstConverterCharset && code != kCharsetMixed;
}

/// The name for people. A code that is not in the table gives the name of code 0.
const std::string& CharsetName(CharsetCode code);
/// The name by which people know it better, if there is one: "windows-1252".
const std::string& FamiliarName(CharsetCode code);
/// The set of exactly this name, or of such a familiar one, A to Z folded, blanks at the end aside; 0 when there is
/// none.
CharsetCode FindCharset(std::string_view name);

/// What ucnv_open takes; empty for code 0, for codes without a row and where the library has no such converter.
const std::string& ConverterName(CharsetCode code);
/// The first code from 12 up whose converter has this name or alias, compared as the conversion library does; 0 when
/// there is none.
CharsetCode FindConverter(std::string_view name);

}  // namespace weft
