/*
 * Converts stored texts to UTF-16 and back in the code page that the settings name. The first call
 * of SystemCodePage reads and checks the number and keeps it in an atomic that all threads share;
 * later calls take it from there. UTF-8 goes to the functions of host/texts.h, while other code
 * pages get an ICU converter of their own for each call, so no converter state is shared.
 */
#include "host/system_codepage.h"

#include <unicode/ucnv.h>

#include <atomic>
#include <charconv>
#include <memory>

#include "host/settings.h"
#include "host/texts.h"

namespace weft {
namespace {

using Converter = std::unique_ptr<UConverter, decltype(&ucnv_close)>;

/// Code pages for which ICU has only a near relative.
constexpr std::pair<uint32_t, uint32_t> kRelatives[] = {{708, 28596}, {709, 28596}, {710, 28596}, {1361, 51949}};

/// ICU knows most code pages as "windows-N", some only as "cpN" or "ibm-N". Null for those without single bytes.
Converter OpenConverter(uint32_t codePage) {
    for (auto [number, relative] : kRelatives)
        if (codePage == number) codePage = relative;
    for (const char* name : {"windows-%d", "cp%d", "ibm-%d"}) {
        UErrorCode error = U_ZERO_ERROR;
        Converter converter(ucnv_open(FormatTemplate(name, codePage).c_str(), &error), &ucnv_close);
        // A converter whose shortest character takes two bytes, like that of UTF-16, is closed
        // again and the next name is tried.
        if (U_SUCCESS(error) && ucnv_getMinCharSize(converter.get()) == 1) return converter;
    }
    return Converter(nullptr, &ucnv_close);
}

uint32_t ConfiguredCodePage() {
    std::string value = GetSetting("System", "CodePage").value_or("");
    uint32_t codePage = 0;
    auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), codePage);
    // The number must fill the whole value and have a converter: "932x" or an empty value gives
    // 65001. The conversions below rely on this check and use their converter without testing it
    // for null.
    bool usable = error == std::errc() && end == value.data() + value.size() && OpenConverter(codePage);
    return usable ? codePage : kCodePageUtf8;
}

constexpr uint32_t kNotReadYet = 0;
std::atomic<uint32_t> current = kNotReadYet;

}  // namespace

uint32_t SystemCodePage() {
    if (current != kNotReadYet) return current;
    // Reading the settings may ask for the code page of their own path.
    thread_local bool reading = false;
    // A nested call on the same thread gets UTF-8 for the moment, without storing it; otherwise it
    // would recurse without end.
    if (reading) return kCodePageUtf8;
    reading = true;
    uint32_t notReadYet = kNotReadYet;
    // When several threads read the setting at once, the first to store its number wins, and the
    // others return that one too.
    current.compare_exchange_strong(notReadYet, ConfiguredCodePage());
    reading = false;
    return current;
}

std::u16string SystemTextToUtf16(std::string_view text) {
    uint32_t codePage = SystemCodePage();
    if (codePage == kCodePageUtf8) return ToUtf16(text);
    Converter converter = OpenConverter(codePage);
    UErrorCode error = U_ZERO_ERROR;
    // No code page has more UTF-16 units than twice its bytes.
    std::u16string result(text.size() * 2, 0);
    int32_t length = ucnv_toUChars(converter.get(), result.data(), static_cast<int32_t>(result.size()), text.data(),
                                   static_cast<int32_t>(text.size()), &error);
    // A failed conversion gives an empty text, not the part that was done.
    result.resize(U_SUCCESS(error) ? length : 0);
    return result;
}

std::string Utf16ToSystemText(std::u16string_view text) {
    uint32_t codePage = SystemCodePage();
    if (codePage == kCodePageUtf8) return ToUtf8(text);
    Converter converter = OpenConverter(codePage);
    UErrorCode error = U_ZERO_ERROR;
    // ICU's macro counts ten units more than the text has: 3 units at up to 2 bytes each reserve
    // (3 + 10) * 2 = 26 bytes.
    std::string result(UCNV_GET_MAX_BYTES_FOR_STRING(text.size(), ucnv_getMaxCharSize(converter.get())), 0);
    int32_t length = ucnv_fromUChars(converter.get(), result.data(), static_cast<int32_t>(result.size()), text.data(),
                                     static_cast<int32_t>(text.size()), &error);
    result.resize(U_SUCCESS(error) ? length : 0);
    return result;
}

}  // namespace weft
