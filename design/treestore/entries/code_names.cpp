// Names of the languages and character sets that types have.

#include <algorithm>

#include "design/treestore/treestore.h"
#include "formats/charsets.h"
#include "host/texts.h"

using namespace weft;

namespace {

/// Scripts of type trees use these names too.
constexpr std::string_view kLanguages[] = {"Western",
                                           "Japanese",
                                           "French",
                                           "German",
                                           "Italian",
                                           "Spanish_Spain",
                                           "Portugese_Brazil",
                                           "Korean",
                                           "Chinese_Traditional",
                                           "Chinese_Simplified",
                                           "Other"};
constexpr uint8_t kNamedLanguages = 10;  ///< the last one cannot be asked for

// Codes past the end of the table fall back to the name of code 0, so 200 gives "Western" and the
// lookup stays inside the table.
std::string_view LanguageName(uint8_t code) {
    return kLanguages[code < std::size(kLanguages) ? code : 0];
}

template <class Char>
Char* GiveName(Char* buffer, const std::basic_string<Char>& name) {
    // The count takes in the closing zero. No size is passed in, so a caller's buffer must have
    // room for the whole name and one more character. A null buffer skips the copy and comes back
    // as null.
    if (buffer) std::copy_n(name.c_str(), name.size() + 1, buffer);
    return buffer;
}

}  // namespace

extern "C" {

/// The first language whose name begins so.
uint8_t GetbyLocale(const char* name) {
    const std::string_view wanted = TextView(name);
    for (uint8_t code = 0; code < kNamedLanguages; ++code) {
        // The language name is cut to the length of the wanted text, so "Chinese" gives 8, the
        // first of its two entries, and an empty text fits code 0 at once. A wanted text longer
        // than the name cannot match it.
        if (EqualFolded(LanguageName(code).substr(0, wanted.size()), wanted)) return code;
    }
    // No match gives 0, which is also the code of "Western"; asking for "Other" ends here too.
    return 0;
}

char* GetStringLocale(uint8_t code, char* buffer) {
    return GiveName(buffer, std::string(LanguageName(code)));
}
char16_t* GetStringLocaleW(uint8_t code, char16_t* buffer) {
    return GiveName(buffer, ToUtf16(LanguageName(code)));
}

uint8_t GetbyCharSet(const char* name) {
    return FindCharset(TextView(name));
}
char* GetStringCharSet(uint8_t code, char* buffer) {
    return GiveName(buffer, CharsetName(code));
}
char16_t* GetStringCharSetW(uint8_t code, char16_t* buffer) {
    return GiveName(buffer, ToUtf16(CharsetName(code)));
}

}  // extern "C"
