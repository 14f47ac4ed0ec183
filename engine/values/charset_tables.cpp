// What each character set is like: the engine's own from tables, all others by asking their converter, once.

#include <unicode/uchar.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <numeric>

#include "engine/values/charset_ebcdic.h"
#include "engine/values/charset_reader.h"
#include "engine/values/converter.h"
#include "engine/values/lost_characters.h"

namespace weft {
namespace {

using Classes = std::array<uint8_t, 256>;

struct ClassRange {
    uint8_t first, last, classes;
};

// Lays the ranges over `classes` in order; a later range replaces the classes of its bytes and
// adds nothing to them. So a wide range goes first and its exceptions after it: '5' is first
// graphic by 0x21 to 0x7E, then kDigitCharacter by '0' to '9'. Bytes in no range keep what they
// had.
template <size_t count>
constexpr Classes MakeClasses(const ClassRange (&ranges)[count], Classes classes = {}) {
    // Both ends of a range count. The counter is wider than a byte, so that a range up to 0xFF
    // still ends the loop.
    for (const ClassRange& range : ranges)
        for (unsigned byte = range.first; byte <= range.last; ++byte) classes[byte] = range.classes;
    return classes;
}

constexpr uint8_t kUpperLetter = kLetter | kUpper | kGraphic | kWord;
constexpr uint8_t kLowerLetter = kLetter | kLower | kGraphic | kWord;
constexpr uint8_t kDigitCharacter = kDigit | kGraphic | kWord;
constexpr uint8_t kWordSign = kGraphic | kWord;

constexpr Classes kAsciiClasses = MakeClasses({{0x09, 0x0D, kWhite},
                                               {0x20, 0x20, kWhite | kGraphic},
                                               {0x21, 0x7E, kGraphic},
                                               {'-', '.', kWordSign},
                                               {'_', '_', kWordSign},
                                               {'0', '9', kDigitCharacter},
                                               {'A', 'Z', kUpperLetter},
                                               {'a', 'z', kLowerLetter}});

// 0xD7 and 0xF7, the signs for times and divided by, lie amid the letters and must follow them
// here. 0xDF and 0xFF get no case, as neither has a partner 0x20 away; with kUpper, FoldByClass
// would pair them wrongly.
constexpr Classes kLatin1Classes = MakeClasses({{0xA0, 0xAC, kGraphic},  // 0xAD only tells where a word may be parted
                                                {0xAE, 0xBF, kGraphic},
                                                {0xC0, 0xDE, kLetter | kUpper | kGraphic},
                                                {0xD7, 0xD7, kGraphic},
                                                {0xDF, 0xDF, kLetter | kGraphic},
                                                {0xE0, 0xFE, kLetter | kLower | kGraphic},
                                                {0xF7, 0xF7, kGraphic},
                                                {0xFF, 0xFF, kLetter | kGraphic}},
                                               kAsciiClasses);

// Letters come in three runs for each case, so one range from A to Z would take in other bytes.
// 0x4B, 0x60 and 0x6D are the full stop, hyphen and underscore, word signs as in ASCII; 0x4B and
// 0x6D must follow the wider ranges that hold them.
constexpr Classes kEbcdicClasses = MakeClasses({{0x05, 0x05, kWhite},
                                                {0x0B, 0x0D, kWhite},
                                                {0x15, 0x15, kWhite},
                                                {0x25, 0x25, kWhite},
                                                {0x40, 0x40, kWhite | kGraphic},
                                                {0x4A, 0x50, kGraphic},
                                                {0x4B, 0x4B, kWordSign},
                                                {0x5A, 0x5F, kGraphic},
                                                {0x60, 0x60, kWordSign},
                                                {0x61, 0x61, kGraphic},
                                                {0x6A, 0x6F, kGraphic},
                                                {0x6D, 0x6D, kWordSign},
                                                {0x79, 0x7F, kGraphic},
                                                {0x81, 0x89, kLowerLetter},
                                                {0x91, 0x99, kLowerLetter},
                                                {0xA1, 0xA1, kGraphic},
                                                {0xA2, 0xA9, kLowerLetter},
                                                {0xC0, 0xC0, kGraphic},
                                                {0xC1, 0xC9, kUpperLetter},
                                                {0xD0, 0xD0, kGraphic},
                                                {0xD1, 0xD9, kUpperLetter},
                                                {0xE0, 0xE0, kGraphic},
                                                {0xE2, 0xE9, kUpperLetter},
                                                {0xF0, 0xF9, kDigitCharacter}});

/// With the letters and signs beyond ASCII, which stand where conversions have them.
constexpr Classes kHostClasses = [] {
    // Below this, Latin-1 has ASCII and control characters, whose classes the EBCDIC table already
    // gives.
    constexpr unsigned kFirstSign = 0xA0;
    Classes classes = kEbcdicClasses;
    for (unsigned byte = 0; byte < 256; ++byte)
        if (const uint8_t latin1 = kHostToLatin1[byte]; latin1 >= kFirstSign) classes[byte] = kLatin1Classes[latin1];
    return classes;
}();

/// In ASCII and Latin-1 both cases lie 0x20 apart.
uint8_t LowerCase(const Charset& set, uint8_t upper) {
    constexpr uint8_t kToLower = 0x20;
    // EBCDIC takes the way through Latin-1: 'A' is 0xC1, in Latin-1 0x41, plus 0x20 gives 0x61,
    // and that is 0x81 in EBCDIC. The caller passes bytes of class kUpper only; these end at 0xDE
    // in Latin-1, so the sum stays within a byte.
    return set.ebcdic ? kLatin1ToHost[kHostToLatin1[upper] + kToLower] : static_cast<uint8_t>(upper + kToLower);
}

// Needs `classes` and `ebcdic` to be set. Both maps start with each byte standing for itself,
// which bytes without case keep; each byte of class kUpper then gets its lower case in `folded`,
// and the way back goes into `raised`.
void FoldByClass(Charset& set) {
    std::iota(set.folded.begin(), set.folded.end(), uint8_t{0});
    set.raised = set.folded;
    for (unsigned byte = 0; byte < 256; ++byte) {
        if (!(set.classes[byte] & kUpper)) continue;
        const auto upper = static_cast<uint8_t>(byte);
        set.folded[upper] = LowerCase(set, upper);
        set.raised[set.folded[upper]] = upper;
    }
}

/// A character of one byte as ICU reads it.
char16_t OneByte(const ConverterLoan& loan, unsigned byte) {
    const char text = static_cast<char>(byte);
    const std::u16string unit = loan.Decode({&text, 1});
    // No unit, as for the lead byte of a longer character, and two units both count as no
    // character.
    return unit.size() == 1 ? unit[0] : Charset::kNoCharacter;
}

/// Bytes that belong to the character that begins with `first`, when `second` comes next.
uint8_t LengthAfter(UConverter* converter, unsigned first, unsigned second) {
    constexpr uint8_t kLongest = 4;
    constexpr char kCommonTrail = static_cast<char>(0xA1);
    const char bytes[kLongest] = {static_cast<char>(first), static_cast<char>(second), kCommonTrail, kCommonTrail};
    // Offers the converter ever longer beginnings until it holds nothing back. A one-byte letter
    // is done at length 1; the lead byte of a pair is still pending at 1 and done at 2. Each try
    // resets the converter, or bytes of the last one would count again.
    for (uint8_t length = 1; length <= kLongest; ++length) {
        UErrorCode error = U_ZERO_ERROR;
        char16_t units[kLongest];
        char16_t* target = units;
        const char* source = bytes;
        ucnv_resetToUnicode(converter);
        // With flush false, an unfinished character stays pending instead of counting as cut off.
        ucnv_toUnicode(converter, &target, units + kLongest, &source, bytes + length, nullptr, false, &error);
        if (ucnv_toUCountPending(converter, &error) == 0) return length;
    }
    return 1;
}

void ReadLengths(Charset& set, const ConverterLoan& loan) {
    constexpr unsigned kCommonTrail = 0xA1;
    // When no character is shorter than two bytes, the least length goes to every byte and none
    // needs a trial.
    if (const int8_t least = ucnv_getMinCharSize(loan.Get()); least > 1) {
        set.lengths.fill(static_cast<uint8_t>(least));
        return;
    }
    for (unsigned byte = 0; byte < 256; ++byte) {
        set.lengths[byte] = LengthAfter(loan.Get(), byte, kCommonTrail);
        // Here the second byte decides. The table keeps 2, the length before 0xA1, and the flag
        // says that a digit there can make it 4.
        if (set.lengths[byte] == 2 && LengthAfter(loan.Get(), byte, '0') == 4) set.longerBeforeDigits = true;
    }
}

// `lengths` must be filled before: only bytes of length 1 are decoded, the others are marked
// kNoCharacter.
void ReadOneByteCharacters(Charset& set, const ConverterLoan& loan) {
    for (unsigned byte = 0; byte < 256; ++byte)
        set.unicode[byte] = set.lengths[byte] == 1 ? OneByte(loan, byte) : Charset::kNoCharacter;
    set.plainAscii = set.form == CharForm::Byte || set.form == CharForm::MultiByte;
    // Some sets exchange three control characters that nobody means; that does not count.
    constexpr std::string_view kExchanged = "\x1A\x1C\x7F";
    for (unsigned byte = 0; byte < 0x80; ++byte)
        set.plainAscii &= set.unicode[byte] == byte || kExchanged.find(static_cast<char>(byte)) != kExchanged.npos;
}

/// Half-width katakana, for example.
void ClassifyBeyondAscii(Charset& set) {
    // Bytes below 0x80 keep the classes of the table, and so do lead bytes, which have no
    // character of their own.
    for (unsigned byte = 0x80; byte < 256; ++byte)
        if (set.unicode[byte] != Charset::kNoCharacter) set.classes[byte] = UnicodeClasses(set.unicode[byte]);
}

/// Full-width forms and the plain characters that equal them.
struct FullWidth {
    char16_t wide;
    char ascii;
};
constexpr FullWidth kFullWidthSigns[] = {{u'\u3000', ' '}, {u'\uFF61', '.'}, {u'\uFF64', ','}};

// Fills `narrow` with pairs of a two-byte code and the one-byte character that equals it, sorted
// by code and with each code once. Needs `form` and `ebcdic` to be set.
void ReadFullWidth(Charset& set) {
    // The rows without escape sequences are those of the set with them.
    const ConverterLoan loan(set.code == kCharsetCiiKanji ? kCharsetJis : set.code);
    if (!loan) return;
    const auto add = [&](char16_t wide, char ascii) {
        std::string bytes = loan.Encode({&wide, 1});
        // Encoding starts in the set's first state, so a shift code can stand before the character
        // and another after it. Both are cut off to leave the character's two bytes.
        if (set.form == CharForm::Shifted || set.code == kCharsetCiiKanji) {
            // A shifted set passes itself: GetCharset would not find it yet, would begin to make
            // it again and never end.
            const Charset& shifted = set.form == CharForm::Shifted ? set : GetCharset(kCharsetJis);
            bytes.erase(0, ShiftCodesAt(shifted, bytes, 0, false).length);
            if (bytes.size() > 2) bytes.resize(2);
        }
        // Characters that the set lacks are dropped and leave nothing; they get no entry, nor do
        // those of one byte or of three.
        if (bytes.size() != 2) return;
        const auto code = static_cast<uint16_t>(static_cast<uint8_t>(bytes[0]) << 8 | static_cast<uint8_t>(bytes[1]));
        set.narrow.emplace_back(code, set.Byte(ascii));
    };
    for (char ascii = '!'; ascii <= '~'; ++ascii) add(static_cast<char16_t>(ascii + kFullWidthDistance), ascii);
    for (const FullWidth& sign : kFullWidthSigns) add(sign.wide, sign.ascii);
    // Two wide characters may share a code. Sorting puts such pairs side by side, and the one with
    // the lowest byte stays.
    std::ranges::sort(set.narrow);
    const auto same = std::ranges::unique(set.narrow, {}, &std::pair<uint16_t, uint8_t>::first);
    set.narrow.erase(same.begin(), same.end());
}

struct BuiltIn {
    CharForm form;
    bool ebcdic;
    const Classes& classes;
};
// The code of a set is its index here, so the rows must keep the order of the codes, and each code
// below kFirstConverterCharset needs one.
const BuiltIn kBuiltIn[] = {
    {CharForm::Byte, false, kAsciiClasses},       // native, where nobody says what that is
    {CharForm::Byte, false, kAsciiClasses},       // ascii
    {CharForm::Byte, true, kHostClasses},         // ebcdic
    {CharForm::Utf16Be, false, kAsciiClasses},    // unicode_be
    {CharForm::MultiByte, false, kAsciiClasses},  // euc
    {CharForm::MultiByte, false, kAsciiClasses},  // sjis
    {CharForm::Shifted, true, kEbcdicClasses},    // korvanekanji
    {CharForm::MultiByte, false, kAsciiClasses},  // ciikanji
    {CharForm::Shifted, false, kAsciiClasses},    // jis
    {CharForm::Utf16Le, false, kAsciiClasses},    // unicode_le
    {CharForm::Utf8, false, kAsciiClasses},       // utf-8
    {CharForm::Byte, false, kLatin1Classes},      // latin1
};

// The order counts: FoldByClass needs the classes, and the values that hold without a converter
// are set before one is asked, so that they remain if none opens.
void MakeBuiltIn(Charset& set) {
    const BuiltIn& known = kBuiltIn[set.code];
    set.builtIn = true;
    set.form = known.form;
    set.ebcdic = known.ebcdic;
    set.classes = known.classes;
    FoldByClass(set);
    if (set.ebcdic) {
        set.zero = 0xF0;
        set.space = 0x40;
        set.quote = 0x7F;
        set.apostrophe = 0x7D;
    }

    set.lengths.fill(1);
    set.plainAscii = set.form == CharForm::Utf8 || (set.form == CharForm::Byte && !set.ebcdic);
    for (unsigned byte = 0; byte < 256; ++byte) set.unicode[byte] = static_cast<char16_t>(byte);
    if (set.code == kCharsetCiiKanji) {
        // Everything printable takes two bytes; control characters and blanks stay alone.
        std::fill(set.lengths.begin() + 0x21, set.lengths.begin() + 0x7F, 2);
        std::fill(set.unicode.begin() + 0x21, set.unicode.begin() + 0x7F, Charset::kNoCharacter);
    } else if (set.ebcdic || set.form == CharForm::MultiByte) {
        if (const ConverterLoan loan(set.code); loan) {
            if (set.form == CharForm::MultiByte) ReadLengths(set, loan);
            ReadOneByteCharacters(set, loan);
            if (!set.ebcdic) ClassifyBeyondAscii(set);
        }
    }
    if (set.form == CharForm::MultiByte || set.form == CharForm::Shifted) ReadFullWidth(set);
}

CharForm FormOf(const UConverter* converter) {
    switch (ucnv_getType(converter)) {
        case UCNV_SBCS:
        case UCNV_LATIN_1:
        case UCNV_US_ASCII:
            return CharForm::Byte;
        case UCNV_DBCS:
        case UCNV_MBCS:
            return CharForm::MultiByte;
        case UCNV_UTF8:
            return CharForm::Utf8;
        case UCNV_UTF16_BigEndian:
            return CharForm::Utf16Be;
        case UCNV_UTF16_LittleEndian:
            return CharForm::Utf16Le;
        case UCNV_UTF32_BigEndian:
            return CharForm::Utf32Be;
        case UCNV_UTF32_LittleEndian:
            return CharForm::Utf32Le;
        case UCNV_EBCDIC_STATEFUL:
        case UCNV_HZ:
            return CharForm::Shifted;
        default:
            return CharForm::Converter;
    }
}

/// The byte of a character that numbers and syntax need, where the set has it as one byte.
uint8_t ByteOf(const Charset& set, char character) {
    // Gives the lowest byte that has the character; in an EBCDIC set '0' gives 0xF0. Where no
    // single byte has it, the ASCII value is returned.
    const auto found = std::ranges::find(set.unicode, static_cast<char16_t>(character));
    return static_cast<uint8_t>(found == set.unicode.end() ? character : found - set.unicode.begin());
}

/// Only their letters hang on those before them.
void ReadIndian(Charset& set, const ConverterLoan& loan) {
    constexpr uint8_t kScript = 0xEF, kExtension = 0xF0;
    set.lengths[kScript] = set.lengths[kExtension] = 2;
    ReadOneByteCharacters(set, loan);
    // ReadOneByteCharacters clears this for the form Converter, which ISCII has here.
    set.plainAscii = true;
}

void MakeFromConverter(Charset& set) {
    const ConverterLoan loan(set.code);
    // Without a converter the set keeps the values of a new Charset, apart from its code.
    if (!loan) return;
    set.form = FormOf(loan.Get());
    set.lengths.fill(1);
    switch (set.form) {
        case CharForm::MultiByte:
            ReadLengths(set, loan);
            [[fallthrough]];
        case CharForm::Byte:
        case CharForm::Shifted:
            ReadOneByteCharacters(set, loan);
            break;
        default:
            for (unsigned byte = 0; byte < 256; ++byte)
                set.unicode[byte] = byte < 0x80 ? static_cast<char16_t>(byte) : Charset::kNoCharacter;
            set.plainAscii = set.form == CharForm::Utf8;
    }
    // A tilde begins the shift codes of HZ, so alone it is no character to the converter, and both
    // values are set by hand. This must follow the reading above, which would overwrite the
    // character.
    if (set.code == kConverterHz) {
        set.lengths['~'] = 2;  // it stands there twice
        set.unicode['~'] = u'~';
    }
    // The switch above left the bytes from 0x80 on without characters; this reads them before the
    // searches below.
    if (ucnv_getType(loan.Get()) == UCNV_ISCII) ReadIndian(set, loan);
    // 0xC1 is 'A' in EBCDIC and not in the ASCII family.
    set.ebcdic = set.unicode[0xC1] == u'A';
    set.zero = ByteOf(set, '0');
    set.space = ByteOf(set, ' ');
    set.quote = ByteOf(set, '"');
    set.apostrophe = ByteOf(set, '\'');
    for (unsigned byte = 0; byte < 256; ++byte) {
        set.folded[byte] = static_cast<uint8_t>(byte);
        if (set.unicode[byte] == Charset::kNoCharacter) continue;
        set.classes[byte] = UnicodeClasses(set.unicode[byte]);
        // `folded` leads to the byte of the folded character if the set has one, else to the byte
        // itself. In Windows-1252 0x9F, Y with diaeresis, folds to 0xFF, which a fixed distance
        // would miss.
        const auto lower = static_cast<char16_t>(u_foldCase(set.unicode[byte], U_FOLD_CASE_DEFAULT));
        const auto found = std::ranges::find(set.unicode, lower);
        if (found != set.unicode.end()) set.folded[byte] = static_cast<uint8_t>(found - set.unicode.begin());
    }
}

uint8_t UnitOf(CharForm form) {
    switch (form) {
        case CharForm::Utf16Be:
        case CharForm::Utf16Le:
            return 2;
        case CharForm::Utf32Be:
        case CharForm::Utf32Le:
            return 4;
        default:
            return 1;
    }
}

std::unique_ptr<const Charset> MakeCharset(CharsetCode code) {
    // What the set lacks is asked, and lost to no text.
    const uint64_t lost = lostCharacters;
    auto set = std::make_unique<Charset>();
    set->code = code;
    if (code < kFirstConverterCharset)
        MakeBuiltIn(*set);
    else if (IsConverterCharset(code))
        MakeFromConverter(*set);
    set->unit = UnitOf(set->form);
    // Two units may make one character of UTF-16; the engine's own two sets know units only.
    const bool hasPairs = set->unit == 2 && !set->builtIn;
    // `width` is set where all characters take equally many bytes: 1 for byte sets, 2 for the
    // engine's own UTF-16 sets, 4 for UTF-32. Elsewhere it keeps its starting value.
    if (set->form == CharForm::Byte || (set->unit > 1 && !hasPairs)) set->width = set->unit;
    lostCharacters = lost;
    return set;
}

}  // namespace

uint8_t Charset::Byte(char ascii) const {
    const auto byte = static_cast<uint8_t>(ascii);
    return ebcdic && byte < 0x80 ? kAsciiToEbcdic[byte] : byte;
}

// Sets are made at first use, then read without a lock and never freed, so the reference may be
// kept. Nothing is locked while a set is being made, so ciikanji can ask for jis on its way.
const Charset& GetCharset(CharsetCode code) {
    static std::array<std::atomic<const Charset*>, 256> sets{};
    const Charset* set = sets[code].load(std::memory_order_acquire);
    if (set) return *set;
    std::unique_ptr<const Charset> made = MakeCharset(code);
    // Two threads may make the same set; the first one stays, for good.
    if (sets[code].compare_exchange_strong(set, made.get(), std::memory_order_acq_rel)) return *made.release();
    // The failed exchange has put the winner's pointer into `set`; the set made here goes with
    // `made`.
    return *set;
}

}  // namespace weft
