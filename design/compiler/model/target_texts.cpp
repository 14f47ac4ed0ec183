#include "design/compiler/model/target_texts.h"

#include <unicode/ucnv_cb.h>
#include <unicode/ucnv_err.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <memory>

#include "design/compiler/compiler.h"
#include "engine/values/text_convert.h"
#include "host/bytes.h"
#include "host/texts.h"
#include "textcodec/textcodec.h"

namespace weft::compiler {
namespace {

struct CloseConverter {
    void operator()(UConverter* converter) const { ucnv_close(converter); }
};
using Converter = std::unique_ptr<UConverter, CloseConverter>;

Converter Open(const char* name) {
    UErrorCode error = U_ZERO_ERROR;
    Converter converter(ucnv_open(name, &error));
    return U_SUCCESS(error) ? std::move(converter) : nullptr;
}

std::string Encode(UConverter* converter, std::u16string_view text) {
    std::string bytes(UCNV_GET_MAX_BYTES_FOR_STRING(text.size(), ucnv_getMaxCharSize(converter)), '\0');
    UErrorCode error = U_ZERO_ERROR;
    const int32_t length = ucnv_fromUChars(converter, bytes.data(), static_cast<int32_t>(bytes.size()), text.data(),
                                           static_cast<int32_t>(text.size()), &error);
    bytes.resize(U_SUCCESS(error) ? static_cast<size_t>(length) : 0);
    return bytes;
}

std::string EncodeWith(const std::string& name, UConverterFromUCallback callback, std::u16string_view text) {
    const Converter converter = Open(name.c_str());
    if (!converter) throw UnknownCharset();
    UErrorCode error = U_ZERO_ERROR;
    ucnv_setFromUCallBack(converter.get(), callback, nullptr, nullptr, nullptr, &error);
    return Encode(converter.get(), text);
}

bool IsAscii(std::u16string_view text) {
    return std::ranges::all_of(text, [](char16_t unit) { return unit < 0x80; });
}

/// Whether a callback has to do with the character at all.
bool Handles(const void* context, UConverterCallbackReason reason) {
    if (reason > UCNV_IRREGULAR) return false;
    return !context || (*static_cast<const char*>(context) == 'i' && reason == UCNV_UNASSIGNED);
}

void Put(UConverterFromUnicodeArgs* arguments, std::string_view bytes, UErrorCode* error) {
    ucnv_cbFromUWriteBytes(arguments, bytes.data(), static_cast<int32_t>(bytes.size()), 0, error);
}

}  // namespace

std::string ToCharset(CharsetCode charset, std::u16string_view text) {
    const bool isWestern = charset == kCharsetAscii || charset == kCharsetLatin1;
    if (isWestern && IsAscii(text)) return std::string(text.begin(), text.end());
    if (isWestern) return EncodeWith("latin1", lumo_cnvCallback, text);

    TextState state;
    state.substituteCharacters = true;
    std::string bytes;
    if (!EncodeText(state, GetCharset(charset), text, bytes)) throw UnknownCharset();
    return bytes;
}

bool HoldsText(CharsetCode charset, std::u16string_view text) {
    if (charset == kCharsetAscii || charset == kCharsetLatin1) {
        const char16_t end = charset == kCharsetAscii ? 0x80 : 0x100;
        return std::ranges::all_of(text, [end](char16_t unit) { return unit < end; });
    }
    const Converter converter = Open(ConverterName(charset).c_str());
    if (!converter) return false;
    UErrorCode error = U_ZERO_ERROR;
    ucnv_setFromUCallBack(converter.get(), UCNV_FROM_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &error);
    std::string bytes(UCNV_GET_MAX_BYTES_FOR_STRING(text.size(), ucnv_getMaxCharSize(converter.get())), '\0');
    ucnv_fromUChars(converter.get(), bytes.data(), static_cast<int32_t>(bytes.size()), text.data(),
                    static_cast<int32_t>(text.size()), &error);
    return U_SUCCESS(error);
}

std::string NameToCharset(CharsetCode charset, std::u16string_view text) {
    if (charset == kCharsetAscii) return EncodeWith("US-ASCII", UCNV_FROM_U_CALLBACK_SUBSTITUTE, text);
    if (charset == kCharsetEbcdic) return EncodeWith(ConverterName(charset), lumo_cnvEBCDICCallback, text);
    return ToCharset(charset, text);
}

unsigned CharacterWidth(CharsetCode charset) {
    if (charset == kCharsetUtf16Be || charset == kCharsetUtf16Le) return 2;
    if (charset < kFirstConverterCharset) return 1;
    return static_cast<unsigned>(std::max(textcodec_getCharLen(charset), 1));
}

}  // namespace weft::compiler

using namespace weft::compiler;

extern "C" {

void lumo_cnvCallback(const void* context, UConverterFromUnicodeArgs* arguments, const char16_t* units, int32_t length,
                      UChar32, UConverterCallbackReason reason, UErrorCode* error) {
    if (!Handles(context, reason) || length < 1) return;
    const Converter converter = Open("windows-1252");
    if (!converter) return;
    const std::string bytes = Encode(converter.get(), {units, 1});
    if (bytes.empty()) return;
    *error = U_ZERO_ERROR;
    Put(arguments, bytes, error);
}

void lumo_cnvEBCDICCallback(const void* context, UConverterFromUnicodeArgs* arguments, const char16_t* units,
                            int32_t length, UChar32 character, UConverterCallbackReason reason, UErrorCode* error) {
    constexpr char kEbcdicQuestionMark = 0x6F;
    if (!Handles(context, reason) || length < 1) return;
    (void)units;
    const size_t bytes = character < 0x80 ? 1 : character < 0x800 ? 2 : character < 0x10000 ? 3 : 4;
    *error = U_ZERO_ERROR;
    Put(arguments, std::string(bytes, kEbcdicQuestionMark), error);
}

}  // extern "C"
