/*
 * Answers questions about character-set codes from a fixed table, and matches its rows with the
 * converters that the installed ICU offers. The first call that needs a full name builds
 * FullNames, which scans ICU's list once and keeps the results for the life of the program.
 * Lookups by code index these arrays, and unknown codes fall back to row 0. Lookups by name go
 * through the rows in ascending order, so the lowest matching code wins, and they return
 * kCharsetNative when nothing fits.
 */
#include "formats/charsets.h"

#include <unicode/ucnv.h>

#include <array>
#include <map>

#include "host/texts.h"

namespace weft {
namespace {

constexpr CharsetInfo kCharsets[] = {
#define CHARSET(code, name, listName, converter, minBytes, maxBytes) \
    {code, name, listName, converter, minBytes, maxBytes},
#include "formats/charsets.def"
#undef CHARSET
};

/// Everybody knows the code pages 1250 to 1257 by such names, which the table has for one of them.
constexpr std::string_view kWindowsPages = "windows-125";

// GetCharsetInfo uses the code as an index, so a row out of place or left out must stop the build.
constexpr bool StandInOrder() {
    for (size_t i = 0; i < std::size(kCharsets); ++i) {
        if (kCharsets[i].code != i) return false;
    }
    return std::size(kCharsets) == kLastCharset + 1;
}
static_assert(StandInOrder());

// The names of the table with the conversion library's own prefix in place of "*".
struct FullNames {
    std::array<std::string, std::size(kCharsets)> names;
    std::array<std::string, std::size(kCharsets)> converters;

    FullNames() {
        std::string prefix;
        for (const CharsetInfo& info : kCharsets) {
            converters[info.code] = AvailableName(info.converter);
            // The "*" counts in the size of the table's name, hence the + 1. A starred name of 16
            // characters found as one of 18 gives a prefix of 18 - 16 + 1 = 3 characters.
            if (prefix.empty() && info.converter.starts_with('*') && !converters[info.code].empty())
                prefix = converters[info.code].substr(0, converters[info.code].size() - info.converter.size() + 1);
        }
        // Needs a loop of its own: the prefix may come from a later row than the first name that
        // wants it. If none was found, the "*" is just dropped.
        for (const CharsetInfo& info : kCharsets) {
            const bool cut = info.name.starts_with('*');
            names[info.code] = (cut ? prefix : "") + std::string(info.name.substr(cut ? 1 : 0));
        }
    }

    static std::string AvailableName(std::string_view name) {
        // A name without "*" is taken as it is, without asking whether the library has it.
        if (!name.starts_with('*')) return std::string(name);
        // Newer libraries have a few of them in a newer edition only: "-1388_P100-2024" for "-1388_P103-2001".
        const std::string_view exact = name.substr(1), set = exact.substr(0, exact.find('_') + 1);
        // The fallback while no exact name has turned up; of several editions the last one listed
        // stays. For a name without "_" the find gives npos, npos + 1 is 0, and the empty set
        // allows exact matches only.
        std::string newer;
        for (int32_t i = 0; i < ucnv_countAvailable(); ++i) {
            const std::string_view available = ucnv_getAvailableName(i);
            if (available.ends_with(exact)) return std::string(available);
            if (!set.empty() && available.find(set) != available.npos) newer = available;
        }
        return newer;
    }
};

const FullNames& Full() {
    static const FullNames full;
    return full;
}

bool HasName(const std::string& converter, const char* name) {
    // ucnv_compareNames ignores case and punctuation such as "-" and "_", so "utf8" equals
    // "UTF-8".
    if (ucnv_compareNames(converter.c_str(), name) == 0) return true;
    UErrorCode error = U_ZERO_ERROR;
    for (uint16_t i = ucnv_countAliases(converter.c_str(), &error); i-- > 0 && U_SUCCESS(error);) {
        const char* alias = ucnv_getAlias(converter.c_str(), i, &error);
        if (alias && ucnv_compareNames(alias, name) == 0) return true;
    }
    return false;
}

}  // namespace

const CharsetInfo& GetCharsetInfo(CharsetCode code) {
    return kCharsets[code <= kLastCharset ? code : 0];
}

std::string_view MarkOfFiles(CharsetCode code) {
    // The length is given because the literal would otherwise end at its first zero byte. UTF-16
    // uses the first two of these bytes.
    constexpr std::string_view kLowFirst("\xFF\xFE\0\0", 4);
    switch (code) {
        case kCharsetAscii:
        case kCharsetUtf8:
        case kConverterUtf8:
            return kUtf8Mark;
        case kConverterUtf16:
            return kLowFirst.substr(0, 2);
        case kConverterUtf32:
            return kLowFirst;
        default:
            return {};
    }
}

const std::string& CharsetName(CharsetCode code) {
    // Going through the row's own code keeps the index in range: 249, for example, becomes 0.
    return Full().names[GetCharsetInfo(code).code];
}

const std::string& ConverterName(CharsetCode code) {
    // A card has one mark of its byte order, its texts have none.
    static const std::string utf16 = "UTF-16LE", utf32 = "UTF-32LE";
    if (code == kConverterUtf16) return utf16;
    if (code == kConverterUtf32) return utf32;
    return Full().converters[GetCharsetInfo(code).code];
}

const std::string& FamiliarName(CharsetCode code) {
    // Built on the first call by way of FindConverter, which therefore must not call FamiliarName.
    // When two names lead to the same code, emplace keeps the lower page.
    static const std::map<CharsetCode, std::string> names = [] {
        std::map<CharsetCode, std::string> byCode;
        for (const char digit : std::string_view("01234567")) {
            const std::string name = std::string(kWindowsPages) + digit;
            byCode.emplace(FindConverter(name), name);
        }
        return byCode;
    }();
    const auto found = names.find(code);
    return found == names.end() ? CharsetName(code) : found->second;
}

CharsetCode FindCharset(std::string_view name) {
    // For a text of blanks alone find_last_not_of gives npos, and npos + 1 is 0, so the result is
    // empty.
    const auto trimmed = [](std::string_view text) { return text.substr(0, text.find_last_not_of(' ') + 1); };
    for (const CharsetInfo& info : kCharsets) {
        if (EqualFolded(trimmed(Full().names[info.code]), trimmed(name))) return info.code;
    }
    // Only names that begin like the familiar ones get to the looser comparison by alias; other
    // names must match a row of the table.
    return EqualFolded(name.substr(0, kWindowsPages.size()), kWindowsPages) ? FindConverter(trimmed(name))
                                                                            : kCharsetNative;
}

CharsetCode FindConverter(std::string_view name) {
    // The conversion library has since given these names to converters that the list lacks.
    constexpr struct {
        const char* name;
        CharsetCode code;
    } kMovedNames[] = {{"ISO-8859-7", 37}, {"ISO-8859-8", 38}, {"EUC-JP", 45}};
    const std::string wanted(name);
    if (wanted.empty()) return kCharsetNative;
    // Asked before the table, so that these names lead to their fixed codes whatever aliases the
    // installed library has.
    for (const auto& moved : kMovedNames) {
        if (ucnv_compareNames(moved.name, wanted.c_str()) == 0) return moved.code;
    }
    for (unsigned code = kFirstConverterCharset; code <= kLastCharset; ++code) {
        // Reads the stored names, not ConverterName: that gives "UTF-16LE" for code 13, which
        // would then be found before code 15.
        const std::string& converter = Full().converters[code];
        if (!converter.empty() && HasName(converter, wanted.c_str())) return static_cast<CharsetCode>(code);
    }
    return kCharsetNative;
}

}  // namespace weft
