/*
 * Finds the user's locale once and derives from it the code page, the resource folder and the
 * bundle to open. The setting in vrx.ini goes before ICU's default locale. Libraries with
 * resources are then sought in the user's folder, the English one and by plain name.
 */
#include "textcodec/locale.h"

#include <unicode/uloc.h>

#include "host/libraries.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/settings.h"
#include "textcodec/textcodec.h"

namespace weft::textcodec {
namespace {

// The first row that fits counts.
constexpr Language kLanguages[] = {
    {"de", "de", 1252},      {"en", "en", 1252},
    {"es", "es", 1252},      {"fr", "fr", 1252},
    {"it", "it", 1252},      {"ja", "ja", 932},
    {"ko", "ko", 949},       {"pt", "pt_BR", 1252},
    {"zh_TW", "zh_TW", 950}, {"zh_Hant_TW", "zh_TW", 950},
    {"zh", "zh_CN", 936},    {"", "en", 1252},
};

std::string ReadUserLocale() {
    std::string locale;
    if (auto settings = IniFile::Load(JoinPath(HomeFolder(), "vrx.ini"))) {
        locale = settings->Get("Execution", "locale", "");
    }
    return locale.empty() ? uloc_getDefault() : locale;
}

}  // namespace

// The loop has no end check, so the last row must fit any locale. The order matters: zh_TW stops
// at its own row with 950, while zh_HK goes on to zh with 936.
const Language& LanguageOf(std::string_view locale) {
    const Language* language = kLanguages;
    while (!locale.starts_with(language->localePrefix)) ++language;
    return *language;
}

// en_GB and en_US both give "root"; de_AT stays as it is, as does a locale that ICU cannot take
// apart.
std::string BundleLocale(const std::string& locale) {
    char language[ULOC_LANG_CAPACITY] = "";
    UErrorCode status = U_ZERO_ERROR;
    uloc_getLanguage(locale.c_str(), language, sizeof language, &status);
    return U_SUCCESS(status) && std::string_view(language) == "en" ? "root" : locale;
}

const std::string& UserLocale() {
    // Later changes to vrx.ini have no effect in a running process. The string stays in place, so
    // textcodec_getUserLocale can hand out a pointer into it.
    static const std::string locale = ReadUserLocale();
    return locale;
}

}  // namespace weft::textcodec

using namespace weft;
using namespace weft::textcodec;

const char* textcodec_getUserLocale(const char*, int32_t* status) {
    if (status) *status = TEXTCODEC_OK;
    return UserLocale().c_str();
}

const char* textcodec_getDefaultLocale() {
    return uloc_getDefault();
}

int32_t textcodec_getCodePage() {
    return LanguageOf(UserLocale()).codePage;
}

void* textcodec_loadLibrary(const char* name, int32_t* status) {
    if (status) *status = TEXTCODEC_OK;
    if (name && *name) {
        const std::string resources = JoinPath(HomeFolder(), "res");
        const std::string userFolder = JoinPath(resources, LanguageOf(UserLocale()).folder);
        const std::string englishFolder = JoinPath(resources, "en");
        for (const std::string& path : {JoinPath(userFolder, name), JoinPath(englishFolder, name), std::string(name)}) {
            // Detach hands the library over to the caller, who gives it back through
            // textcodec_freeLibrary.
            if (Library library{path}) return library.Detach();
        }
    }
    if (status) *status = TEXTCODEC_NO_LIBRARY;
    return nullptr;
}

int32_t textcodec_freeLibrary(void* library, int32_t*) {
    if (library) Library::Adopt(library).Release();
    return 1;
}
