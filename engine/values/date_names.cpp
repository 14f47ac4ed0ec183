/*
 * Supplies the names of months, weekdays and halves of the day for a character set and a language.
 * Built-in sets with language 0 or 1 get English names, with Japanese additions for a run of them;
 * other requests get the names that ICU has for the locale. Each table starts from the English
 * names, so what its source does not give stays English. Tables are kept once made, shared by all
 * threads and returned by reference.
 */
#include "engine/values/date_names.h"

#include <unicode/udat.h>

#include <memory>
#include <mutex>

#include "engine/values/collation.h"
#include "formats/charsets.h"
#include "host/immortal.h"
#include "host/texts.h"

namespace weft {
namespace {

DateNames EnglishNames() {
    DateNames names;
    names.months = {"January", "February", "March",     "April",   "May",      "June",
                    "July",    "August",   "September", "October", "November", "December"};
    names.days = {"Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"};
    for (size_t i = 0; i < names.months.size(); ++i) names.shortMonths[i] = names.months[i].substr(0, 3);
    for (size_t i = 0; i < names.days.size(); ++i) names.shortDays[i] = names.days[i].substr(0, 3);
    names.halves = {"AM", "PM"};
    return names;
}

/// English words in a set that also has the Japanese ones; `language` 1 prefers the latter for days.
DateNames EasternNames(CharsetCode code, bool japanese) {
    DateNames names = EnglishNames();
    names.hasEras = true;
    names.missingHalf = "####";
    if (code == kCharsetUtf8) names.missingEra = "######";
    if (code == kCharsetKorvaneKanji) {
        // Months are two digits in this set, long and short names alike: 3 gives "03" and 12 gives
        // "12".
        for (int month = 1; month <= 12; ++month) {
            const std::string digits = {static_cast<char>('0' + month / 10), static_cast<char>('0' + month % 10)};
            names.months[month - 1] = names.shortMonths[month - 1] = digits;
        }
    }
    // Without `japanese` the loop does not run and the days stay English.
    for (size_t i = 0; japanese && i < names.days.size(); ++i) {
        names.days[i] = std::string(kJapaneseWeekdays[i]).append(kWeekdayWord);
        names.shortDays[i] = std::string(kWideOpen).append(kJapaneseWeekdays[i]).append(kWideClose);
    }
    return names;
}

template <size_t count>
void TakeSymbols(const UDateFormat* format, UDateFormatSymbolType type, int first, std::array<std::string, count>& to) {
    constexpr int kRoom = 64;
    for (size_t i = 0; i < count; ++i) {
        char16_t text[kRoom];
        UErrorCode error = U_ZERO_ERROR;
        const int32_t length = udat_getSymbols(format, type, first + static_cast<int>(i), text, kRoom, &error);
        // A name that is missing, empty or too long for the buffer leaves the English one in
        // place.
        if (U_SUCCESS(error) && length > 0 && length <= kRoom) to[i] = ToUtf8({text, static_cast<size_t>(length)});
    }
}

DateNames LocaleNames(int locale) {
    DateNames names = EnglishNames();
    names.hasEras = true;
    const UDateFormat* format = locale == 0 ? nullptr : DateFormatOf(locale);
    if (!format) return names;
    TakeSymbols(format, UDAT_MONTHS, 0, names.months);
    TakeSymbols(format, UDAT_SHORT_MONTHS, 0, names.shortMonths);
    // ICU numbers weekdays from 1, which is Sunday; its entry 0 is empty.
    TakeSymbols(format, UDAT_WEEKDAYS, 1, names.days);
    TakeSymbols(format, UDAT_SHORT_WEEKDAYS, 1, names.shortDays);
    TakeSymbols(format, UDAT_AM_PMS, 0, names.halves);
    return names;
}

/// Made at the first call for each key and kept.
template <size_t count>
class NameTable {
  public:
    template <class Make>
    const DateNames& Get(size_t key, Make make) {
        // Threads that ask for the same key wait until the first has made the names; other keys do
        // not wait.
        std::call_once(made_[key], [&] { names_[key] = std::make_unique<DateNames>(make()); });
        return *names_[key];
    }

  private:
    std::array<std::once_flag, count> made_;
    std::array<std::unique_ptr<DateNames>, count> names_;
};

}  // namespace

const DateNames& GetDateNames(const Charset& set, uint8_t language) {
    constexpr uint8_t kJapanese = 1;
    constexpr size_t kOwnSets = 12;
    if (!set.builtIn || language > kJapanese) {
        static Immortal<NameTable<kLocaleCount>> locales;
        const int locale = language < kLocaleCount ? language : 0;
        return locales->Get(locale, [&] { return LocaleNames(locale); });
    }
    static Immortal<DateNames> english{EnglishNames()};
    // Sets outside this run get English names even for language 1.
    if (set.code < kCharsetUtf16Be || set.code > kCharsetUtf8) return *english;
    static Immortal<NameTable<2 * kOwnSets>> eastern;
    const bool japanese = language == kJapanese;
    // Each set has two keys: code 10 gives 20 without Japanese days and 21 with them, within the
    // 24 places.
    return eastern->Get(2 * set.code + japanese, [&] { return EasternNames(set.code, japanese); });
}

}  // namespace weft
