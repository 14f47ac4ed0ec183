/*
 * Compares texts by the dictionary order of a locale through ICU, and hands out ICU's date
 * formatters. Collators are opened at first use and shared by all threads, one for each locale and
 * way of treating case, while formatters are kept per thread. In both cases an index out of range
 * or a locale that ICU cannot open leads to locale 0. When that fails too, comparing falls back to
 * the order of code units or bytes.
 */
#include "engine/values/collation.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>

#include "host/per_thread.h"

namespace weft {
namespace {

// The index is the locale's number, so the order is fixed; index 0 is the fallback.
constexpr const char* kLocales[kLocaleCount] = {"en_US@collation=standard",
                                                "ja_JP@calendar=japanese",
                                                "fr@collation=standard",
                                                "de@collation=phonebook",
                                                "it@collation=standard",
                                                "es@collation=traditional",
                                                "pt_BR",
                                                "ko@collation=standard",
                                                "zh_TW",
                                                "zh_CN"};

template <auto close>
struct Close {
    template <class Opened>
    void operator()(Opened* opened) const {
        close(opened);
    }
};
using OwnedCollator = std::unique_ptr<UCollator, Close<ucol_close>>;
using OwnedDateFormat = std::unique_ptr<UDateFormat, Close<udat_close>>;

OwnedCollator OpenCollator(int locale, bool ignoreCase) {
    UErrorCode error = U_ZERO_ERROR;
    OwnedCollator collator(ucol_open(LocaleName(locale), &error));
    if (U_FAILURE(error)) return nullptr;
    // Secondary strength leaves out case and width but still tells accents apart.
    if (ignoreCase) ucol_setStrength(collator.get(), UCOL_SECONDARY);
    return collator;
}

/// Comparing does not change a collator, so that one serves every thread; it stays open for good.
const UCollator* CollatorOf(int locale, bool ignoreCase) {
    static std::array<std::array<std::atomic<UCollator*>, 2>, kLocaleCount> collators{};
    if (locale < 0 || locale >= kLocaleCount) locale = 0;
    std::atomic<UCollator*>& place = collators[static_cast<size_t>(locale)][ignoreCase];
    if (UCollator* known = place.load(std::memory_order_acquire)) return known;
    OwnedCollator opened = OpenCollator(locale, ignoreCase);
    // A failure is not stored, so the next call tries again; null comes back only when locale 0
    // fails as well.
    if (!opened) return locale == 0 ? nullptr : CollatorOf(0, ignoreCase);
    UCollator* first = nullptr;
    if (place.compare_exchange_strong(first, opened.get(), std::memory_order_acq_rel)) return opened.release();
    // Another thread was first: `first` now holds its collator, and `opened` closes the one made
    // here.
    return first;
}

/// ICU counts in 32 bits; what lies behind that decides nothing.
int32_t Size(size_t size) {
    return static_cast<int32_t>(std::min<size_t>(size, INT32_MAX));
}

}  // namespace

const char* LocaleName(int locale) {
    return kLocales[locale < 0 || locale >= kLocaleCount ? 0 : locale];
}

int Collate(int locale, std::u16string_view a, std::u16string_view b, bool ignoreCase) {
    const UCollator* collator = CollatorOf(locale, ignoreCase);
    // Gives -1, 0 or 1 like ICU: where a is not less, a != b is 0 or 1.
    if (!collator) return a.compare(b) < 0 ? -1 : a != b;
    return ucol_strcoll(collator, a.data(), Size(a.size()), b.data(), Size(b.size()));
}

int CollateUtf8(int locale, std::string_view a, std::string_view b, bool ignoreCase) {
    const UCollator* collator = CollatorOf(locale, ignoreCase);
    if (!collator) return a.compare(b) < 0 ? -1 : a != b;
    UErrorCode error = U_ZERO_ERROR;
    return ucol_strcollUTF8(collator, a.data(), Size(a.size()), b.data(), Size(b.size()), &error);
}

UDateFormat* DateFormatOf(int locale) {
    if (locale < 0 || locale >= kLocaleCount) locale = 0;
    OwnedDateFormat& format = PerThread<std::array<OwnedDateFormat, kLocaleCount>>::Get()[static_cast<size_t>(locale)];
    UErrorCode error = U_ZERO_ERROR;
    if (!format) format.reset(udat_open(UDAT_MEDIUM, UDAT_MEDIUM, LocaleName(locale), nullptr, 0, nullptr, 0, &error));
    if (U_FAILURE(error)) format.reset();
    // A failed locale asks for locale 0; for locale 0 itself the null goes to the caller, which
    // ends the recursion.
    return format || locale == 0 ? format.get() : DateFormatOf(0);
}

}  // namespace weft
