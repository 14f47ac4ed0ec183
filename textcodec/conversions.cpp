/*
 * Converts texts between encodings for callers that pass a source, its length and a target. Each
 * conversion first has Source check these arguments, then decodes or encodes, through an ICU
 * converter opened for that call or through the host's text functions, and last stores the result.
 * A missing converter or a failed step travels on as an empty optional, which the storing step
 * turns into 0 without touching the target. No converter is kept between calls, so no state passes
 * from one text to the next.
 */
#include <unicode/ucnv.h>
#include <unicode/ucnv_err.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "formats/charsets.h"
#include "host/system_codepage.h"
#include "host/texts.h"
#include "textcodec/textcodec.h"

using namespace weft;

namespace {

/// Conversions by way of UTF-16 take no longer texts than this.
constexpr size_t kLongestMiddleText = 32768;

// Ties a code page number to the name ICU knows it by. A number without a row gives no converter,
// and the conversion returns 0.
struct CodePage {
    int32_t number;
    const char* converter;
};
constexpr CodePage kCodePages[] = {
    {860, "cp860"},       {932, "windows-932"},   {936, "windows-936"},   {949, "windows-949"},
    {950, "windows-950"}, {1250, "windows-1250"}, {1252, "windows-1252"}, {65001, "UTF-8"},
};

struct CloseConverter {
    void operator()(UConverter* converter) const { ucnv_close(converter); }
};
using Converter = std::unique_ptr<UConverter, CloseConverter>;

// A null name must not reach ICU, which would open its default converter instead of failing. If
// ICU knows no such name the result is null as well.
Converter OpenConverter(const char* name) {
    UErrorCode error = U_ZERO_ERROR;
    return Converter(name && *name ? ucnv_open(name, &error) : nullptr);
}

Converter OpenCodePage(int32_t number) {
    for (const CodePage& page : kCodePages) {
        if (page.number == number) return OpenConverter(page.converter);
    }
    return nullptr;
}

Converter OpenCharset(int32_t charset) {
    const auto code = CharsetCode(charset);
    return IsConverterCharset(code) ? OpenConverter(ConverterName(code).c_str()) : nullptr;
}

/// Null when a sequence is invalid and `strict`, or without a converter.
std::optional<std::u16string> Decode(const Converter& converter, std::string_view bytes, bool strict) {
    if (!converter) return std::nullopt;
    UErrorCode error = U_ZERO_ERROR;
    // By default ICU puts a substitute in place of an invalid sequence and goes on; this callback
    // makes the conversion fail there instead.
    if (strict) ucnv_setToUCallBack(converter.get(), UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &error);
    // Two units for each byte, so 3 bytes get room for 6 units; the text is cut to its real length
    // afterwards.
    std::u16string text(bytes.size() * 2, u'\0');
    const int32_t length = ucnv_toUChars(converter.get(), text.data(), static_cast<int32_t>(text.size()), bytes.data(),
                                         static_cast<int32_t>(bytes.size()), &error);
    if (U_FAILURE(error)) return std::nullopt;
    text.resize(static_cast<size_t>(length));
    return text;
}

std::optional<std::string> Encode(const Converter& converter, std::u16string_view text) {
    if (!converter) return std::nullopt;
    UErrorCode error = U_ZERO_ERROR;
    // ICU gives the most bytes for one UTF-16 unit, and one more is for its terminator. With
    // UTF-8, at 3 bytes a unit, 10 units get 31 bytes.
    std::string bytes(text.size() * static_cast<size_t>(ucnv_getMaxCharSize(converter.get())) + 1, '\0');
    const int32_t length = ucnv_fromUChars(converter.get(), bytes.data(), static_cast<int32_t>(bytes.size()),
                                           text.data(), static_cast<int32_t>(text.size()), &error);
    if (U_FAILURE(error)) return std::nullopt;
    bytes.resize(static_cast<size_t>(length));
    return bytes;
}

/// The source as a text, when source, target and length are as they must be.
template <class Char, class Target>
std::optional<std::basic_string_view<Char>> Source(const Char* source, Target* target, int32_t length) {
    // The length alone bounds the source, so it needs no terminator, and zeros inside it are
    // converted like other characters.
    if (!source || !target || length <= 0) return std::nullopt;
    return std::basic_string_view<Char>(source, static_cast<size_t>(length));
}

/// Writes the whole text and a zero; the result counts the bytes before the first zero.
template <class Text, class Char>
int32_t StoreEnded(const std::optional<Text>& text, Char* target) {
    if (!text) return 0;
    std::copy(text->begin(), text->end(), target);
    target[text->size()] = 0;
    // Without a zero, find gives npos and the size is the smaller. For the five characters "ab",
    // zero, "cd" all five and a terminator are written, but the result is 2 for char and 4 for
    // char16_t.
    return static_cast<int32_t>(std::min(text->find(Char(0)), text->size()) * sizeof(Char));
}

// Unlike StoreEnded, this counts zeros within the text and adds none at the end.
int32_t StoreBytes(const std::optional<std::string>& bytes, char* target) {
    if (!bytes) return 0;
    std::copy(bytes->begin(), bytes->end(), target);
    return static_cast<int32_t>(bytes->size());
}

// Exactly 32768 units still pass. A text that failed to decode is refused too, so callers may
// dereference it after this check.
bool FitsTheMiddle(const std::optional<std::u16string>& text) {
    return text && text->size() <= kLongestMiddleText;
}

}  // namespace

int32_t textcodec_convertUtf8(const char* source, char16_t* target, int32_t length) {
    const auto text = Source(source, target, length);
    return text ? StoreEnded(Utf8ToUtf16(*text), target) : 0;
}

int32_t textcodec_convertUnicode(const char16_t* source, char* target, int32_t length) {
    const auto text = Source(source, target, length);
    return text ? StoreEnded(std::optional(ToUtf8(*text)), target) : 0;
}

int32_t textcodec_convertUnicodeEndianess(const char16_t* source, char* target, int32_t length) {
    const auto text = Source(source, target, length);
    if (!text) return 0;
    const auto bytes = Encode(OpenConverter("UTF-16BE"), *text);
    // StoreEnded would not do here: 'A' becomes 00 41, and counting up to the first zero would
    // give 0. So the terminator, a single byte, is set by hand and StoreBytes returns the full
    // count, 2 for 'A'.
    if (bytes) target[bytes->size()] = 0;
    return StoreBytes(bytes, target);
}

int32_t textcodec_convertKanji(const char* source, char16_t* target, int32_t length) {
    const auto text = Source(source, target, length);
    return text ? StoreEnded(Decode(OpenConverter("MS_KANJI"), *text, false), target) : 0;
}

int32_t textcodec_convertPlatformToUnicode(const char* source, char16_t* target, int32_t length) {
    const auto text = Source(source, target, length);
    return text ? StoreEnded(std::optional(SystemTextToUtf16(*text)), target) : 0;
}

int32_t textcodec_convertUnicodeToPlatform(const char16_t* source, char* target, int32_t length) {
    const auto text = Source(source, target, length);
    return text ? StoreEnded(std::optional(Utf16ToSystemText(*text)), target) : 0;
}

int32_t textcodec_convertUnicodeToCP(const char16_t* source, char* target, int32_t length, int32_t codePage) {
    const auto text = Source(source, target, length);
    return text ? StoreEnded(Encode(OpenCodePage(codePage), *text), target) : 0;
}

int32_t textcodec_convertCPToUnicode(const char* source, char16_t* target, int32_t length, int32_t codePage) {
    const auto text = Source(source, target, length);
    return text ? StoreEnded(Decode(OpenCodePage(codePage), *text, true), target) : 0;
}

int32_t textcodec_convertSJIS_ToUTF8(const char* source, char* target, int32_t length) {
    const auto bytes = Source(source, target, length);
    if (!bytes) return 0;
    // Not strict: invalid Shift-JIS sequences become substitutes, and only the length of the
    // decoded text can still make the call fail.
    const auto text = Decode(OpenConverter("SHIFT_JIS"), *bytes, false);
    return FitsTheMiddle(text) ? StoreBytes(ToUtf8(*text), target) : 0;
}

int32_t textcodec_convertPlatformToUTF8(const char* source, char* target, int32_t length) {
    const auto bytes = Source(source, target, length);
    if (!bytes) return 0;
    const std::optional text = SystemTextToUtf16(*bytes);
    return FitsTheMiddle(text) ? StoreBytes(ToUtf8(*text), target) : 0;
}

int32_t textcodec_convertUTF8ToPlatform(const char* source, char* target, int32_t length) {
    const auto bytes = Source(source, target, length);
    if (!bytes) return 0;
    const std::optional text = ToUtf16(*bytes);
    return FitsTheMiddle(text) ? StoreBytes(Utf16ToSystemText(*text), target) : 0;
}

int32_t textcodec_getCharLen(int32_t charset) {
    const Converter converter = OpenCharset(charset);
    if (!converter) return 0;
    // Only a fixed width is returned. Shift-JIS takes 1 or 2 bytes for a character, so its answer
    // is 0.
    const int32_t width = ucnv_getMinCharSize(converter.get());
    return width == ucnv_getMaxCharSize(converter.get()) ? width : 0;
}

int32_t textcodec_getMaxCharLen(int32_t charset) {
    const Converter converter = OpenCharset(charset);
    return converter ? ucnv_getMaxCharSize(converter.get()) : 0;
}
