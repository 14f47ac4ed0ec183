// The user's locale, and what follows from it.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace weft::textcodec {

/// Where a language's resources lie, and the code page that goes with it.
struct Language {
    std::string_view localePrefix;
    std::string_view folder;
    int32_t codePage;
};
const Language& LanguageOf(std::string_view locale);

/// The locale whose bundle is opened: English texts are the root of every bundle.
std::string BundleLocale(const std::string& locale);

/// From the settings of the installation, else the process's; read once.
const std::string& UserLocale();

}  // namespace weft::textcodec
