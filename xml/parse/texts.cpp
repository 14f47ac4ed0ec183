/*
 * Turns UTF-16 text into the bytes of a character set and back, by ICU converters except for
 * UTF-8, which is encoded without one. An Encoding opens its converter when it is built and tries
 * it on a few characters to learn how markup looks in it. The converter keeps state and an error
 * callback between calls, so conversions reset it first and encoding sets the callback it needs.
 * ItemEncodings opens the encoding of a code at its first use and keeps it.
 */
#include "xml/parse/texts.h"

#include <unicode/ucnv.h>
#include <unicode/ucnv_err.h>

#include <algorithm>

#include "host/texts.h"

using namespace std::string_view_literals;

namespace weft::xml {
namespace {

/// Halves of characters stay the errors they are.
void WriteReference(const void*, UConverterFromUnicodeArgs* args, const UChar* units, int32_t length, UChar32 character,
                    UConverterCallbackReason reason, UErrorCode* status) {
    // ICU comes here with the error already set, and the escape function clears it once the
    // reference is written. For a lone surrogate nothing is done, so the error stands and the
    // conversion fails.
    if (reason == UCNV_UNASSIGNED)
        UCNV_FROM_U_CALLBACK_ESCAPE(UCNV_ESCAPE_XML_DEC, args, units, length, character, reason, status);
}

}  // namespace

void Encoding::Close::operator()(UConverter* converter) const {
    ucnv_close(converter);
}

Encoding::Encoding(CharsetCode code)
    : Encoding(code == kCharsetAscii || code == kCharsetNative ? std::string("UTF-8") : ConverterName(code)) {}

Encoding::Encoding(const std::string& name) {
    if (name.empty()) return;
    if (EqualFolded(name, "UTF-8") || EqualFolded(name, "UTF8")) {
        isUtf8_ = holdsAscii_ = true;
        return;
    }
    UErrorCode status = U_ZERO_ERROR;
    converter_.reset(ucnv_open(name.c_str(), &status));
    if (U_FAILURE(status)) {
        converter_.reset();
        return;
    }
    if (ucnv_getType(converter_.get()) == UCNV_UTF8) {
        isUtf8_ = holdsAscii_ = true;
        return;
    }
    LookAtAscii();
}

Encoding::~Encoding() = default;
Encoding::Encoding(Encoding&&) noexcept = default;
Encoding& Encoding::operator=(Encoding&&) noexcept = default;

void Encoding::LookAtAscii() {
    constexpr std::u16string_view kMarkup = u"<>&\"'/=?! abzAZ09";
    std::string bytes;
    Encode(kMarkup, bytes);
    holdsAscii_ = bytes == ToUtf8(kMarkup);
    std::string one, two;
    Encode(u"<", one);
    Encode(u"<<", two);
    // Two characters less one give the size of a character without the mark, which is written just
    // once. UTF-16 with a mark takes 4 and 6 bytes: the unit is 2, and 4 > 2 shows the mark.
    // UTF-16LE takes 2 and 4: the unit is 2 as well, but there is no mark.
    unitSize_ = std::max<uint32_t>(1, static_cast<uint32_t>(two.size() - one.size()));
    beginsWithMark_ = one.size() > unitSize_;
}

bool Encoding::IsSameAs(const Encoding& other) const {
    if (isUtf8_ || other.isUtf8_) return isUtf8_ == other.isUtf8_;
    // ICU gives the aliases of a converter one name, so two spellings of the same set are equal.
    // Two unknown encodings are not.
    UErrorCode status = U_ZERO_ERROR;
    return converter_ && other.converter_ &&
           std::string_view(ucnv_getName(converter_.get(), &status)) == ucnv_getName(other.converter_.get(), &status);
}

void AppendUtf8(std::u16string_view text, std::string& out) {
    const size_t before = out.size();
    out.resize(before + text.size());
    char* to = out.data() + before;
    size_t i = 0;
    // ASCII is copied in place up to the first other character, where the string is cut and the
    // rest converted. For "a", a euro sign and "b", 3 bytes are reserved, 1 is kept and 4 are
    // appended.
    for (; i < text.size() && text[i] < 0x80; ++i) to[i] = static_cast<char>(text[i]);
    if (i == text.size()) return;
    out.resize(before + i);
    out += ToUtf8(text.substr(i));
}

bool Encoding::Encode(std::u16string_view text, std::string& out) {
    if (text.empty()) return true;
    if (isUtf8_) {
        AppendUtf8(text, out);
        return true;
    }
    if (!converter_) return false;
    // A substitute would pass for data.
    UErrorCode status = U_ZERO_ERROR;
    // Set anew each time, because EncodeValue leaves its own callback in the converter.
    ucnv_setFromUCallBack(converter_.get(), UCNV_FROM_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &status);
    return Convert(text, text.size(), out);
}

bool Encoding::EncodeValue(std::u16string_view text, std::string& out) {
    const size_t before = out.size();
    if (Encode(text, out)) return true;
    out.resize(before);
    if (!converter_) return false;
    UErrorCode status = U_ZERO_ERROR;
    ucnv_setFromUCallBack(converter_.get(), WriteReference, nullptr, nullptr, nullptr, &status);
    // A single unit needs at most 8 characters. A surrogate pair needs at most 10 and has room for
    // 16.
    constexpr size_t kLongestReference = std::string_view("&#65535;").size();  // two units: less than two
    return Convert(text, kLongestReference * text.size(), out);
}

/// `room`: in characters.
bool Encoding::Convert(std::u16string_view text, size_t room, std::string& out) {
    const size_t before = out.size();
    constexpr size_t kShifts = 10;  // room for what some sets write around the text
    out.resize(before + (room + kShifts) * static_cast<size_t>(ucnv_getMaxCharSize(converter_.get())));
    UErrorCode status = U_ZERO_ERROR;
    ucnv_reset(converter_.get());
    const char16_t* from = text.data();
    char* to = out.data() + before;
    // The flush makes half a character at the end of the text an error, and writes the closing
    // shift of sets that have one.
    ucnv_fromUnicode(converter_.get(), &to, out.data() + out.size(), &from, from + text.size(), nullptr, true, &status);
    out.resize(static_cast<size_t>(to - out.data()));
    return U_SUCCESS(status);
}

void Encoding::Decode(std::string_view bytes, std::u16string& out) {
    if (isUtf8_ || !converter_) {
        out += ToUtf16(bytes);
        return;
    }
    const size_t before = out.size();
    out.resize(before + 2 * bytes.size());
    UErrorCode status = U_ZERO_ERROR;
    ucnv_reset(converter_.get());
    const char* from = bytes.data();
    char16_t* to = out.data() + before;
    // The status is not looked at: bytes that mean nothing in the set come out as ICU's
    // substitutes.
    ucnv_toUnicode(converter_.get(), &to, out.data() + out.size(), &from, from + bytes.size(), nullptr, true, &status);
    out.resize(static_cast<size_t>(to - out.data()));
}

void Encoding::Decode(std::string_view bytes, std::u16string& out, std::vector<uint32_t>& offsets) {
    out.resize(2 * bytes.size() + 1);
    std::vector<int32_t> places(out.size());
    if (converter_) {
        UErrorCode status = U_ZERO_ERROR;
        ucnv_reset(converter_.get());
        const char* from = bytes.data();
        char16_t* to = out.data();
        ucnv_toUnicode(converter_.get(), &to, out.data() + out.size(), &from, from + bytes.size(), places.data(), true,
                       &status);
        out.resize(static_cast<size_t>(to - out.data()));
    }
    offsets.assign(places.begin(), places.begin() + static_cast<ptrdiff_t>(out.size()));
    // The end of the text as one more entry: two ASCII characters in UTF-16LE give 0, 2 and 4.
    offsets.push_back(static_cast<uint32_t>(bytes.size()));
}

Encoding& ItemEncodings::Open(CharsetCode set) {
    // A set that cannot be opened is kept too and not tried again. References given out earlier
    // stay valid when the vector grows, as it holds pointers.
    if (byCode_.size() <= set) byCode_.resize(size_t{set} + 1);
    byCode_[set] = std::make_unique<Encoding>(set);
    return *byCode_[set];
}

void AppendAscii(std::string_view text, std::u16string& out) {
    const size_t before = out.size();
    out.resize(before + text.size());
    char16_t* const target = out.data() + before;
    for (size_t i = 0; i < text.size(); ++i) target[i] = static_cast<unsigned char>(text[i]);
}

bool IsSameAscii(std::u16string_view text, std::string_view bytes) {
    if (text.size() != bytes.size()) return false;
    unsigned different = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        const auto byte = static_cast<unsigned char>(bytes[i]);
        // The high bit counts as a difference, so that U+00E9 does not equal the byte 0xE9.
        different |= (text[i] ^ byte) | (byte & 0x80);
    }
    return different == 0;
}

bool IsBlank(std::u16string_view text) {
    return text.find_first_not_of(u" \t\r\n") == text.npos;
}

size_t LengthOfUtf8(std::string_view bytes) {
    constexpr size_t kLongest = 4;
    size_t end = 0;
    for (size_t length = 1; length <= kLongest && end + length <= bytes.size(); ++length) {
        // Takes the shortest 1 to 4 bytes that are UTF-8 and starts again behind them. Of 61 C3 A9
        // FF, 61 and C3 A9 pass and FF ends it, which gives 3.
        if (!IsUtf8(bytes.substr(end, length))) continue;
        end += length;
        length = 0;
    }
    return end;
}

std::string_view WordAt(std::string_view bytes, size_t place) {
    constexpr std::string_view kEnds = "\0 \t\r\n<>&='\""sv;
    constexpr size_t kMost = 60;
    // Without an end before the place, npos + 1 is 0 and the word begins with the bytes. It
    // reaches at most 60 bytes to either side of the place.
    const size_t begin = std::max(bytes.substr(0, place).find_last_of(kEnds) + 1, place - std::min(place, kMost));
    return bytes.substr(begin, std::min(bytes.find_first_of(kEnds, place) - begin, place - begin + kMost));
}

}  // namespace weft::xml
