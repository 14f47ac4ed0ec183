/*
 * Lends out ICU converters and runs whole texts through them. A loan takes an open converter from
 * the thread's shelf for its code and its treatment of unconvertible characters, or opens one when
 * the shelf is empty, and its end puts the converter back. While encoding, a callback adds each
 * character that cannot be converted to the thread's `lostCharacters`, so a caller can compare the
 * count before and after.
 */
#include "engine/values/converter.h"

#include <unicode/ucnv_err.h>

#include <memory>
#include <vector>

#include "engine/values/lost_characters.h"
#include "host/per_thread.h"
#include "host/stock.h"

namespace weft {

thread_local constinit uint64_t lostCharacters = 0;

namespace {

/// `treat`: drops the character or puts the set's substitute in its place.
template <UConverterFromUCallback treat>
void LoseCharacter(const void* context, UConverterFromUnicodeArgs* arguments, const UChar* units, int32_t length,
                   UChar32 character, UConverterCallbackReason reason, UErrorCode* error) {
    // Later reasons are reset, close and clone, which concern the converter and no character.
    if (reason <= UCNV_IRREGULAR) ++lostCharacters;
    treat(context, arguments, units, length, character, reason, error);
}

struct CloseConverter {
    void operator()(UConverter* converter) const { ucnv_close(converter); }
};
using OpenConverter = std::unique_ptr<UConverter, CloseConverter>;

/// One shelf for each code and each way to treat what cannot be converted.
struct Stock {
    std::vector<std::vector<OpenConverter>> shelves{512};
};

/// Their tables have one dash and one wave for several of Unicode.
bool IsJapanese(CharsetCode code) {
    return (code >= kCharsetEuc && code <= kCharsetJis) ||
           (code >= kFirstJapaneseConverter && code <= kLastJapaneseConverter);
}

OpenConverter Open(CharsetCode code, bool substitute) {
    const std::string& name = ConverterName(code);
    if (name.empty()) return nullptr;
    UErrorCode error = U_ZERO_ERROR;
    OpenConverter converter(ucnv_open(name.c_str(), &error));
    if (U_FAILURE(error)) return nullptr;
    if (IsJapanese(code)) ucnv_setFallback(converter.get(), true);
    const auto lose =
        substitute ? LoseCharacter<UCNV_FROM_U_CALLBACK_SUBSTITUTE> : LoseCharacter<UCNV_FROM_U_CALLBACK_SKIP>;
    ucnv_setFromUCallBack(converter.get(), lose, nullptr, nullptr, nullptr, &error);
    // With `substitute`, decoding keeps ICU's own callback, which puts U+FFFD for what it cannot
    // read.
    if (!substitute) ucnv_setToUCallBack(converter.get(), UCNV_TO_U_CALLBACK_SKIP, nullptr, nullptr, nullptr, &error);
    return U_SUCCESS(error) ? std::move(converter) : nullptr;
}

/// Calls `convert(buffer, capacity, error)` until the result, whose length it returns, fits.
template <class Text, class Convert>
Text Filled(size_t guess, Convert convert) {
    Text out(guess, 0);
    for (;;) {
        UErrorCode error = U_ZERO_ERROR;
        const int32_t length = convert(out.data(), static_cast<int32_t>(out.size()), error);
        // ICU tells the full length when the buffer is too small, so the second round fits.
        if (error == U_BUFFER_OVERFLOW_ERROR && static_cast<size_t>(length) > out.size()) {
            out.resize(static_cast<size_t>(length));
            continue;
        }
        // A failure gives an empty text, not a part of one.
        out.resize(U_SUCCESS(error) ? static_cast<size_t>(length) : 0);
        return out;
    }
}

}  // namespace

// Code 5 has shelf 10, and shelf 11 with `substitute`; the 512 shelves thus serve codes up to 255.
ConverterLoan::ConverterLoan(CharsetCode code, bool substitute) : shelf_(code * 2u + (substitute ? 1 : 0)) {
    auto& shelf = PerThread<Stock>::Get().shelves[shelf_];
    if (shelf.empty()) {
        // Stays null when nothing opens; Decode and Encode need a loan that tests true.
        converter_ = Open(code, substitute).release();
    } else {
        converter_ = shelf.back().release();
        shelf.pop_back();
        // The last user may have stopped in the middle of a character or in a shifted state.
        ucnv_reset(converter_);
    }
}

ConverterLoan::~ConverterLoan() {
    if (converter_) PutBack(PerThread<Stock>::Get().shelves[shelf_], OpenConverter(converter_));
}

std::u16string ConverterLoan::Decode(std::string_view text) const {
    return Filled<std::u16string>(text.size() + 1, [&](char16_t* out, int32_t capacity, UErrorCode& error) {
        return ucnv_toUChars(converter_, out, capacity, text.data(), static_cast<int32_t>(text.size()), &error);
    });
}

std::string ConverterLoan::Encode(std::u16string_view text) const {
    return Filled<std::string>(text.size() * 2 + 8, [&](char* out, int32_t capacity, UErrorCode& error) {
        return ucnv_fromUChars(converter_, out, capacity, text.data(), static_cast<int32_t>(text.size()), &error);
    });
}

}  // namespace weft
