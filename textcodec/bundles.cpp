/*
 * Serves texts from ICU resource bundles that lie as data in shared libraries. Opening a bundle
 * loads the library, registers its data with ICU under the package name and picks the locale; the
 * resulting handle goes into the later calls until it is closed. Those look up a text, then copy
 * it to the caller's buffer, and both steps report through one Report, which starts at OK and is
 * overwritten on failure.
 */
#include <unicode/udata.h>
#include <unicode/ures.h>

#include <algorithm>
#include <optional>
#include <string>

#include "host/libraries.h"
#include "host/texts.h"
#include "textcodec/locale.h"
#include "textcodec/textcodec.h"

using namespace weft;

namespace {

/// Where a function reports to; callers may not want to know.
class Report {
  public:
    explicit Report(int32_t* status) : status_(status) { Set(TEXTCODEC_OK); }
    void Set(int32_t value) {
        if (status_) *status_ = value;
    }

  private:
    int32_t* status_;
};

// A TextBundle is just the outward name of ICU's own bundle; this undoes the cast made when it was
// opened.
UResourceBundle* Icu(TextBundle* bundle) {
    return reinterpret_cast<UResourceBundle*>(bundle);
}

/// The text, ended with a zero, when there is room for it; else the needed capacity is written back.
template <class Char>
bool Store(std::basic_string_view<Char> text, Char* buffer, int32_t* capacity, Report& report) {
    // Counts the terminator: a text of 5 units needs a capacity of 6. With a capacity of 5,
    // nothing is copied and 6 is written back, so a caller can enlarge the buffer and ask again.
    const int64_t needed = static_cast<int64_t>(text.size()) + 1;
    if (!buffer || !capacity || *capacity < needed) {
        if (capacity) *capacity = static_cast<int32_t>(std::min<int64_t>(needed, INT32_MAX));
        report.Set(TEXTCODEC_BUFFER_TOO_SMALL);
        return false;
    }
    std::copy(text.begin(), text.end(), buffer);
    buffer[text.size()] = 0;
    return true;
}

// The view points into memory that belongs to the bundle, so it must not outlive it. A null bundle
// or key ends as TEXTCODEC_NO_KEY, like a key that is absent.
std::optional<std::u16string_view> Find(TextBundle* bundle, const char* key, Report& report) {
    UErrorCode error = U_ZERO_ERROR;
    int32_t length = 0;
    const char16_t* text = bundle && key ? ures_getStringByKey(Icu(bundle), key, &length, &error) : nullptr;
    if (text && U_SUCCESS(error)) return std::u16string_view(text, static_cast<size_t>(length));
    report.Set(TEXTCODEC_NO_KEY);
    return std::nullopt;
}

}  // namespace

TextBundle* textcodec_openResource(const char* package, const char* entry, const char*, int32_t* status) {
    Report report(status);
    Library library(std::string_view(package ? package : ""));
    if (!library) {
        report.Set(TEXTCODEC_NO_LIBRARY);
        return nullptr;
    }
    const void* data = entry ? library.Find(entry) : nullptr;
    if (!data) {
        report.Set(TEXTCODEC_NO_ENTRY);
        return nullptr;
    }
    library.Detach();  // the conversion library reads the data from now on

    UErrorCode error = U_ZERO_ERROR;
    udata_setAppData(package, data, &error);
    // Warnings do not count as failures, so opening the same package a second time goes on.
    if (U_FAILURE(error)) {
        report.Set(TEXTCODEC_BAD_DATA);
        return nullptr;
    }
    error = U_ZERO_ERROR;  // data that were given before leave a warning, which looks like one of the locale
    UResourceBundle* bundle = ures_open(package, textcodec::BundleLocale(textcodec::UserLocale()).c_str(), &error);
    if (error == U_USING_DEFAULT_WARNING) {
        // Nothing for the user's language: English, not the language of the process.
        ures_close(bundle);
        error = U_ZERO_ERROR;
        bundle = ures_open(package, "root", &error);
    }
    if (U_FAILURE(error)) {
        ures_close(bundle);
        report.Set(TEXTCODEC_NO_BUNDLE);
        return nullptr;
    }
    return reinterpret_cast<TextBundle*>(bundle);
}

int32_t textcodec_closeResource(TextBundle* bundle, int32_t* status) {
    Report report(status);
    // ICU ignores a null bundle here, so none is checked for.
    ures_close(Icu(bundle));
    return 1;
}

const char16_t* textcodec_getString(TextBundle* bundle, const char* key, char16_t* buffer, int32_t* capacity,
                                    int32_t* status) {
    Report report(status);
    const auto text = Find(bundle, key, report);
    return text && Store(*text, buffer, capacity, report) ? buffer : u"";
}

const char16_t* textcodec_getKey(TextBundle* bundle, const char* table, int32_t index, char16_t* buffer,
                                 int32_t* capacity, int32_t* status) {
    Report report(status);
    UErrorCode error = U_ZERO_ERROR;
    // Without a bundle to fill in, ICU makes a new one, which has to be closed on each way out.
    UResourceBundle* texts = bundle && table ? ures_getByKey(Icu(bundle), table, nullptr, &error) : nullptr;
    if (!texts || U_FAILURE(error)) {
        ures_close(texts);
        report.Set(TEXTCODEC_NO_TABLE);
        return u"";
    }
    int32_t length = 0;
    const char16_t* text = ures_getStringByIndex(texts, index, &length, &error);
    bool stored = false;
    if (text && U_SUCCESS(error)) {
        // Copies the text before its table is closed below. An index outside the table takes the
        // other branch.
        stored = Store(std::u16string_view(text, static_cast<size_t>(length)), buffer, capacity, report);
    } else {
        report.Set(TEXTCODEC_NO_KEY);
    }
    ures_close(texts);
    return stored ? buffer : u"";
}

char* textcodec_getCharString(TextBundle* bundle, const char* key, char* buffer, int32_t* capacity, int32_t* status) {
    Report report(status);
    // Neither a missing key nor a lack of room writes to the buffer, so it is emptied beforehand.
    if (buffer && capacity && *capacity > 0) *buffer = 0;
    if (const auto text = Find(bundle, key, report)) {
        // The temporary UTF-8 string lives until the call ends. The capacity counts its bytes: one
        // 'ä' needs 3 with the terminator.
        Store<char>(ToUtf8(*text), buffer, capacity, report);
    }
    return buffer;
}
