/*
 * Gives number and date code a UTF-8 view of text in any set, and encodes its output back. The
 * constructor converts only where it must, and OriginalBytes maps a place in the view back to the
 * source.
 */
#include "engine/values/plain_text.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <string>

#include "engine/values/text_convert.h"
#include "host/texts.h"

namespace weft {
namespace {

std::u16string WithAsciiDigits(std::u16string text) {
    for (char16_t& unit : text) {
        // Replaces one unit by one unit, so the character count that OriginalBytes relies on stays
        // the same.
        const int32_t digit = unit < 0x80 ? -1 : u_charDigitValue(unit);
        if (digit >= 0) unit = static_cast<char16_t>(u'0' + digit);
    }
    return text;
}

}  // namespace

PlainText::PlainText(const TextState& state, const Charset& set, std::string_view bytes) : set_(set), bytes_(bytes) {
    if (set.plainAscii && IsAscii(bytes)) return;
    if (set.builtIn && set.form == CharForm::Utf8) return;
    std::u16string wide;
    if (!DecodeText(state, set, bytes, wide)) return;
    text_ = ToUtf8(WithAsciiDigits(std::move(wide)));
    converted_ = true;
}

size_t PlainText::OriginalBytes(size_t count) const {
    if (!converted_) return count;
    // Goes by characters, as byte lengths differ: "123" is six bytes in a two-byte set.
    size_t characters = CountCharacters(GetCharset(kCharsetUtf8), View().substr(0, count));
    return BytesOfFirst(set_, bytes_, characters);
}

void EncodePlain(const TextState& state, const Charset& set, size_t start, std::string& out) {
    const std::string_view plain = std::string_view(out).substr(start);
    if (set.form == CharForm::Utf8 || (set.plainAscii && IsAscii(plain))) return;
    std::string encoded;
    // Must run before the resize, since `plain` points into `out`. On failure the plain text is
    // removed and nothing replaces it.
    const bool known = EncodeText(state, set, ToUtf16(plain), encoded);
    out.resize(start);
    if (known) out += encoded;
}

}  // namespace weft
