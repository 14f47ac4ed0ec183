// The locales of items and values, and what each knows of order and dates.
//
// Collators are shared by all threads. Formatters belong to the thread that asks for them; they stay open for its next
// question and must not be kept or handed on.

#pragma once

#include <unicode/ucol.h>
#include <unicode/udat.h>

#include <string_view>

namespace weft {

inline constexpr int kLocaleCount = 10;  // 0 Western (the default), 1 Japanese, 2 French ...

/// The locale's name for ICU; an unknown index gives that of locale 0.
const char* LocaleName(int locale);

/// -1, 0 or 1 by the locale's dictionary order; without case and width when `ignoreCase`.
int Collate(int locale, std::u16string_view a, std::u16string_view b, bool ignoreCase);
int CollateUtf8(int locale, std::string_view a, std::string_view b, bool ignoreCase);

/// Medium date and medium time; null when ICU lacks the locale and the default one.
UDateFormat* DateFormatOf(int locale);

}  // namespace weft
