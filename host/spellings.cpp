/*
 * Brings a name into a form that can be compared, in two steps: Composed decodes it and lets ICU
 * normalize it to NFC, then Folded evens out the case of that result. IsPlainName spots pure
 * ASCII, which has nothing to compose. No state is kept between calls.
 */
#include "host/spellings.h"

#include <unicode/uchar.h>
#include <unicode/unorm2.h>
#include <unicode/utf16.h>

#include <algorithm>

#include "host/paths.h"
#include "host/texts.h"

namespace weft {

bool IsPlainName(std::string_view text) {
    return std::ranges::none_of(text, [](char c) { return static_cast<uint8_t>(c) >= 0x80; });
}

std::u16string Composed(std::string_view name) {
    const std::u16string text = ToUtf16(NameInUtf8(name));
    UErrorCode error = U_ZERO_ERROR;
    const UNormalizer2* const composer = unorm2_getNFCInstance(&error);
    std::u16string composed(text.size() * 3, 0);  // no text grows by more
    const int32_t length = unorm2_normalize(composer, text.data(), static_cast<int32_t>(text.size()), composed.data(),
                                            static_cast<int32_t>(composed.size()), &error);
    // A name that ICU cannot normalize is given as it was decoded, so the caller gets a text in
    // any case.
    if (U_FAILURE(error)) return text;
    composed.resize(length);
    return composed;
}

std::u16string Folded(std::u16string_view composed) {
    std::u16string folded;
    for (size_t at = 0; at < composed.size();) {
        UChar32 letter = 0;
        U16_NEXT(composed.data(), at, composed.size(), letter);
        // One character stays one, also beyond U+FFFF: D801 DC00 (U+10400) becomes D801 DC28
        // (U+10428).
        letter = u_foldCase(letter, U_FOLD_CASE_DEFAULT);
        if (U_IS_SUPPLEMENTARY(letter)) folded += U16_LEAD(letter);
        folded += U_IS_SUPPLEMENTARY(letter) ? U16_TRAIL(letter) : static_cast<char16_t>(letter);
    }
    return folded;
}

}  // namespace weft
