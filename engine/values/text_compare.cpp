/*
 * Answers how two texts are ordered and whether a text begins with given data or a coded literal.
 * RuleOf picks the way for each character set: comparing bytes, comparing characters with
 * full-width forms folded, or comparing code points and dictionary order through ICU. Coded
 * literals go through LiteralMatcher, which walks their elements and carries the open quote and
 * the shift state in the caller's TextState, putting both back when the match fails. SyntaxLiteral
 * decides once whether a plain byte comparison will do and uses the matcher otherwise. The key
 * functions mirror the matcher: a byte that can begin a match must be among the keys, or a search
 * by keys would pass over the literal.
 */
#include "engine/values/text_compare.h"

#include <unicode/uchar.h>
#include <unicode/utrans.h>

#include <algorithm>
#include <cstring>
#include <memory>

#include "engine/values/charset_reader.h"
#include "engine/values/collation.h"
#include "engine/values/literal_text.h"
#include "engine/values/text_convert.h"
#include "host/per_thread.h"

namespace weft {
namespace {

constexpr int Sign(int value) {
    return (value > 0) - (value < 0);
}
// Compares instead of subtracting, because an unsigned difference wraps: 1 - 2 would be a large
// positive number.
constexpr int Order(uint32_t a, uint32_t b) {
    return a < b ? -1 : a > b;
}

/// What decides whether two characters are equal.
enum class Rule : uint8_t {
    Bytes,    // the bytes
    Widths,   // the engine's double-byte sets: full-width characters equal plain ones
    Unicode,  // sets of a converter
};

// A built-in UTF-8 set is compared by its bytes, while a UTF-8 set that belongs to a converter
// follows Unicode; the form alone does not tell them apart.
Rule RuleOf(const Charset& set) {
    if (!set.builtIn) return Rule::Unicode;
    return set.form == CharForm::Byte || set.form == CharForm::Utf8 ? Rule::Bytes : Rule::Widths;
}

// ---------------------------------------------------------------------------------------------- Character by character

/// A character as a number by which it is compared. In the double-byte sets those of one byte, and full-width ones that
/// equal them, are below 0x100 when shifted down by kPlainShift; others are ordered by their bytes.
constexpr int kPlainShift = 16;
// Lies just above the largest shifted byte, 0xFF0000, so the test against it in IsPlain keeps
// large UTF-16 units out of the lookups in `folded`, which are made by byte.
constexpr uint32_t kWideUnit = 0x100u << kPlainShift;  // UTF-16 units above 0xFF come behind all others

constexpr bool IsPlain(uint32_t value) {
    return (value & 0xFFFF) == 0 && value < kWideUnit;
}

// Gives equal characters equal numbers and keeps the others in byte order. The byte 0x41 becomes
// 0x410000, and so does a two-byte character that Narrowed turns into 0x41. A two-byte character
// 0x8140 that has no narrow form becomes 0x814000, behind the single byte 0x81 at 0x810000.
uint32_t WidthsValue(const Charset& set, const CharacterReader& reader) {
    if (set.form == CharForm::Utf16Be || set.form == CharForm::Utf16Le) {
        const uint32_t unit = Narrowed(set, reader.CodePoint());
        return unit < 0x100 ? unit << kPlainShift : kWideUnit | unit;
    }
    const std::string_view bytes = reader.Bytes();
    const auto byte = [&](size_t at) {
        return at < bytes.size() ? static_cast<uint32_t>(static_cast<uint8_t>(bytes[at])) : 0;
    };
    if (bytes.size() == 2) {
        const uint32_t wide = byte(0) << 8 | byte(1);
        const uint32_t narrow = Narrowed(set, wide);
        // An unchanged value means that there is no narrow form, so both bytes stay significant.
        return narrow == wide ? wide << 8 : narrow << kPlainShift;
    }
    return byte(0) << 16 | byte(1) << 8 | byte(2);
}

class ComparedText {
  public:
    ComparedText(const Charset& set, std::string_view text, Case mode, bool doubleByte = false)
        : set_(set), mode_(mode), rule_(RuleOf(set)), reader_(set, text, doubleByte) {}

    bool AtEnd() const { return reader_.AtEnd(); }
    const CharacterReader& Reader() const { return reader_; }
    // Must not be called at the end. The value has the scale of Space() and Compare(): a code
    // point under Rule::Unicode, otherwise a shifted number from WidthsValue.
    uint32_t Next() {
        reader_.Next();
        return rule_ == Rule::Unicode ? reader_.CodePoint() : WidthsValue(set_, reader_);
    }
    // Stands in for the missing characters of a shorter text, so it needs the same scale as
    // Next(): a blank of 0x40 becomes 0x400000 in the double-byte sets.
    uint32_t Space() const { return rule_ == Rule::Unicode ? ' ' : static_cast<uint32_t>(set_.space) << kPlainShift; }

    // Ignoring case, Unicode sets order by the folded code, so 'a' comes before 'B'. The
    // double-byte sets use folding to find equality only; characters that still differ are ordered
    // by their unfolded numbers, which puts 'a' (0x61) behind 'B' (0x42) in an ASCII-based set.
    int Compare(uint32_t a, uint32_t b) const {
        if (a == b) return 0;
        if (mode_ == Case::Ignore) {
            if (rule_ == Rule::Unicode) return Order(Folded(a), Folded(b));
            if (IsPlain(a) && IsPlain(b) && set_.folded[a >> kPlainShift] == set_.folded[b >> kPlainShift]) return 0;
        }
        return Order(a, b);
    }

  private:
    static uint32_t Folded(uint32_t code) {
        return static_cast<uint32_t>(u_foldCase(static_cast<UChar32>(code), U_FOLD_CASE_DEFAULT));
    }

    const Charset& set_;
    Case mode_;
    Rule rule_;
    CharacterReader reader_;
};

/// Bytes that two texts have in common and that end between characters.
size_t EqualBeginning(const Charset& set, std::string_view a, std::string_view b) {
    const size_t common = std::min(a.size(), b.size());
    size_t at = 0;
    if (set.width != 0) {
        while (at < common && a[at] == b[at]) ++at;
        // Goes back to the start of the character that differs: with a width of 2 and 5 equal
        // bytes, 5 - 1 = 4.
        return at - at % set.width;
    }
    // In sets of mixed lengths the loop below stops at the first byte that does not stand for a
    // whole character, because the texts may differ in the bytes after it.
    if (set.form != CharForm::MultiByte) return 0;
    while (at < common && a[at] == b[at] && set.lengths[static_cast<uint8_t>(a[at])] == 1) ++at;
    return at;
}

// `doubleByte` is the shift state in which `text` begins; `data` begins unshifted. It is updated
// only on a match, so a caller can try again after a failure.
TextMatch MatchCharacters(const Charset& set, std::string_view text, std::string_view data, Case mode,
                          bool& doubleByte) {
    const size_t equal = EqualBeginning(set, text, data);
    ComparedText left(set, text.substr(equal), mode, doubleByte), right(set, data.substr(equal), mode);
    while (!right.AtEnd()) {
        const uint32_t wanted = right.Next();
        if (right.Reader().Bytes().empty()) break;  // only shift codes were left
        // The text ended inside the data, which counts as coming first.
        if (left.AtEnd()) return {-1};
        const int order = left.Compare(left.Next(), wanted);
        if (order != 0) return {order};
    }
    doubleByte = left.Reader().DoubleByte();
    // The reader began behind the equal bytes, so these are added to its position. The length is
    // that of `text`, which can differ from the length of `data` when full-width characters
    // matched plain ones.
    return {0, equal + left.Reader().Position()};
}

/// The bytes of two texts; the shorter one must be `data`.
TextMatch MatchBytes(const Charset& set, std::string_view text, std::string_view data, Case mode) {
    const size_t common = std::min(text.size(), data.size());
    if (mode == Case::Exact) {
        // An empty view may hold a null pointer, which memcmp must not get even for a length of 0.
        const int order = common == 0 ? 0 : std::memcmp(text.data(), data.data(), common);
        if (order != 0) return {Sign(order)};
    } else {
        for (size_t i = 0; i < common; ++i) {
            const auto a = static_cast<uint8_t>(text[i]), b = static_cast<uint8_t>(data[i]);
            // Folding decides only whether the bytes differ; their order is that of the bytes as
            // they stand.
            if (set.folded[a] != set.folded[b]) return {a < b ? -1 : 1};
        }
    }
    return common < data.size() ? TextMatch{-1} : TextMatch{0, common};
}

// ---------------------------------------------------------------------------------------------------- Dictionary order

bool HasWideCharacter(std::u16string_view text) {
    return std::ranges::any_of(text, [](char16_t unit) {
        if (unit < 0x1100) return false;  // the first wide character
        const int width = u_getIntPropertyValue(unit, UCHAR_EAST_ASIAN_WIDTH);
        return width == U_EA_FULLWIDTH || width == U_EA_WIDE;
    });
}

/// Makes wide letters narrow.
class Narrower {
  public:
    Narrower() {
        UErrorCode error = U_ZERO_ERROR;
        // On failure the pointer stays null, and WithPlainWidths then returns its text unchanged.
        rules_.reset(utrans_openU(u"Fullwidth-Halfwidth", -1, UTRANS_FORWARD, nullptr, 0, nullptr, &error));
    }
    const UTransliterator* Rules() const { return rules_.get(); }

  private:
    struct Close {
        void operator()(UTransliterator* transliterator) const { utrans_close(transliterator); }
    };
    std::unique_ptr<UTransliterator, Close> rules_;
};

// Uses one transliterator per thread, so opening it is paid for once and no lock is needed. When
// the conversion fails, the result is empty.
std::u16string WithPlainWidths(std::u16string text) {
    const UTransliterator* const narrower = PerThread<Narrower>::Get().Rules();
    if (!narrower) return text;
    auto length = static_cast<int32_t>(text.size());
    int32_t limit = length;
    // ICU works in place and cannot enlarge the buffer; `length` and `limit` still give the real
    // end of the text.
    text.resize(text.size() * 2);  // a letter with its sound mark becomes two
    UErrorCode error = U_ZERO_ERROR;
    utrans_transUChars(narrower, text.data(), &length, static_cast<int32_t>(text.size()), 0, &limit, &error);
    text.resize(U_SUCCESS(error) ? static_cast<size_t>(length) : 0);
    return text;
}

/// Control characters have no place in a dictionary, but as syntax they must be the same.
int CompareControls(std::u16string_view a, std::u16string_view b) {
    const auto next = [](std::u16string_view& text) -> int {
        while (!text.empty()) {
            const char16_t unit = text.front();
            text.remove_prefix(1);
            if (u_charType(unit) == U_CONTROL_CHAR) return unit;
        }
        return -1;
    };
    for (;;) {
        const int left = next(a), right = next(b);
        if (left != right) return left < right ? -1 : 1;
        if (left < 0) return 0;
    }
}

int CollateTexts(const Charset& set, std::string_view a, std::string_view b, Case mode, int locale,
                 bool foldWidths = false) {
    // An ASCII right side has no wide letters to fold, so a difference found on the UTF-8 bytes is
    // final. Equality still has to go on to the control characters below.
    if (set.form == CharForm::Utf8 && IsAscii(b)) {
        if (const int order = CollateUtf8(locale, a, b, mode == Case::Ignore)) return order;
    }
    std::u16string left, right;
    const TextState plain;
    // Texts that cannot be decoded still get a definite order, that of their bytes.
    if (!DecodeText(plain, set, a, left) || !DecodeText(plain, set, b, right)) return Sign(a.compare(b));
    const bool ignoreCase = mode == Case::Ignore;
    int order = Collate(locale, left, right, ignoreCase);
    // Only the right side, the literal, is narrowed, and only after the first comparison failed. A
    // full-width literal therefore matches plain letters, but a plain literal gains nothing here
    // for full-width text.
    if (order != 0 && foldWidths && HasWideCharacter(right)) {
        right = WithPlainWidths(std::move(right));
        order = Collate(locale, left, right, ignoreCase);
    }
    return order != 0 ? order : CompareControls(left, right);
}

// ------------------------------------------------------------------------------------------------------------ Literals

class LiteralMatcher {
  public:
    /// `ordered`: the caller wants to know which side comes first, not only whether they differ.
    LiteralMatcher(TextState& state, const Charset& set, Case mode, bool ordered)
        : state_(state), set_(set), mode_(mode), rule_(RuleOf(set)), ordered_(ordered) {}

    /// Leaves the state as it was unless the text matches.
    TextMatch Match(std::string_view text, LiteralReader elements) {
        const char32_t quote = state_.openQuote;
        const bool doubleByte = state_.doubleByte;
        const TextMatch match = MatchElements(text, elements);
        if (!match) {
            state_.openQuote = quote;
            state_.doubleByte = doubleByte;
        }
        return match;
    }

  private:
    TextMatch MatchElements(std::string_view text, LiteralReader elements) {
        size_t at = 0;
        while (const std::optional<LiteralElement> element = elements.Next()) {
            const std::string_view rest = text.substr(at);
            // An ignored part has to try its end at several places, and each try needs the
            // remaining elements to match too. So MatchIgnored takes over the rest of the literal
            // and this loop ends.
            if (element->code == LiteralCode::Ignored) {
                const TextMatch behind = MatchIgnored(rest, *element, elements);
                return behind ? TextMatch{0, at + behind.length} : behind;
            }
            const TextMatch match = MatchElement(rest, *element);
            if (!match) return match;
            at += match.length;
        }
        // The loop also ends where the reader cannot go on; such a literal does not match.
        return elements.Ok() ? TextMatch{0, at} : TextMatch{1};
    }

    TextMatch MatchElement(std::string_view text, const LiteralElement& element) {
        switch (element.code) {
            case LiteralCode::WhiteSpace: {
                if (text.empty()) return {-1};
                const size_t blanks = WhiteSpace(text);
                if (blanks != 0) return {0, blanks};
                return {set_.space < static_cast<uint8_t>(text[0]) ? -1 : 1};
            }
            case LiteralCode::OptionalWhiteSpace:
                return {0, WhiteSpace(text)};
            case LiteralCode::OpeningQuote:
            case LiteralCode::ClosingQuote:
                return MatchQuote(text, element.code == LiteralCode::OpeningQuote);
            default:
                return MatchText(text, AsText(element.text));
        }
    }

    TextMatch MatchText(std::string_view text, std::string_view data) {
        if (rule_ == Rule::Bytes) return MatchBytes(set_, text, data, mode_);
        // Where the meaning of bytes depends on shift codes before them, equal bytes do not prove
        // equal characters, so the shortcut is left out.
        const bool ownBytes = !NeedsTextBefore(set_);
        if (ownBytes && text.starts_with(data)) return {0, data.size()};
        if (rule_ == Rule::Widths) return MatchCharacters(set_, text, data, mode_, state_.doubleByte);

        // Takes as many characters from the text as the literal has, not as many bytes. In UTF-8 a
        // literal of three full-width letters has 9 bytes and can match 3 bytes of plain letters,
        // which is why the length returned is that of `part`.
        size_t count = CountCharacters(set_, data);
        const std::string_view part = text.substr(0, BytesOfFirst(set_, text, count));
        // Byte order is not dictionary order, so this shortcut is only for callers that ask
        // whether the text matches.
        if (!ordered_ && set_.plainAscii && IsAscii(data) && IsAscii(part)) return MatchBytes(set_, part, data, mode_);
        const int order = CollateTexts(set_, part, data, mode_, 0, true);
        return order == 0 ? TextMatch{0, part.size()} : TextMatch{order};
    }

    size_t WhiteSpace(std::string_view text) {
        // One white space element takes at most this many bytes, however long the run of blanks
        // is.
        constexpr size_t kMost = 512;
        text = text.substr(0, kMost);
        size_t blanks = 0;
        if (set_.form == CharForm::Byte || set_.plainAscii) {
            while (blanks < text.size() && set_.classes[static_cast<uint8_t>(text[blanks])] & kWhite) ++blanks;
            // Only a converter's set with a byte of 0x80 or above goes on to read characters. For
            // a blank, U+3000 and "x" in UTF-8, `blanks` is 1 and the reader adds 3, which gives
            // 4.
            if (set_.form == CharForm::Byte || set_.builtIn || blanks == text.size() ||
                static_cast<uint8_t>(text[blanks]) < 0x80)
                return blanks;
        }
        CharacterReader reader(set_, text.substr(blanks), state_.doubleByte);
        size_t more = 0;
        while (!reader.AtEnd()) {
            reader.Next();
            if (!(reader.Classes() & kWhite)) break;
            // Position and shift state move on only behind a blank, so the character that ends the
            // run is left to the next element.
            more = reader.Position();
            state_.doubleByte = reader.DoubleByte();
        }
        return blanks + more;
    }

    // An opening quote may be either kind and is remembered; a closing one must be the same, or
    // either kind when none is remembered. After an opening apostrophe, a closing '"' gives -1,
    // since 0x22 is below 0x27.
    TextMatch MatchQuote(std::string_view text, bool opening) {
        if (text.empty()) return {-1};
        CharacterReader reader(set_, text, state_.doubleByte);
        reader.Next();
        const char32_t found = reader.CodePoint();
        const bool any = opening || state_.openQuote == 0;
        if (any ? found != U'"' && found != U'\'' : found != state_.openQuote)
            return {Order(found, any ? U'"' : state_.openQuote) < 0 ? -1 : 1};
        if (opening) state_.openQuote = found;
        state_.doubleByte = reader.DoubleByte();
        return {0, reader.Position()};
    }

    /// Characters of a literal, and how many of them are no word characters.
    struct Measure {
        size_t all = 0, others = 0;
    };
    Measure MeasureLiteral(ByteView literal) const {
        Measure measure;
        for (LiteralReader elements(literal); const auto element = elements.Next();) {
            // An element without text, such as white space or a quote, counts as one character
            // that is no word character.
            if (element->text.empty()) ++measure.all, ++measure.others;
            for (CharacterReader reader(set_, AsText(element->text)); !reader.AtEnd();) {
                reader.Next();
                ++measure.all;
                if (!(reader.Classes() & kWord)) ++measure.others;
            }
        }
        return measure;
    }

    /// Something begins the ignored text, then words may follow, until its end and the rest of the literal match.
    TextMatch MatchIgnored(std::string_view text, const LiteralElement& element, const LiteralReader& rest) {
        constexpr int kMostIgnored = 128;
        const TextMatch begin = Match(text, LiteralReader(element.parts[0]));
        if (!begin) return begin;
        Measure end = MeasureLiteral(element.parts[2]);

        CharacterReader reader(set_, text.substr(begin.length), state_.doubleByte);
        for (int ignored = 0; ignored <= kMostIgnored; ++ignored) {
            if (static_cast<size_t>(ignored) >= end.all) {
                const size_t at = begin.length + reader.Position();
                // The reader keeps a shift state of its own, so the state must be set to this
                // place before each try, also because a failed try puts back the old one.
                state_.doubleByte = reader.DoubleByte();
                if (const TextMatch closing = Match(text.substr(at), LiteralReader(element.parts[2]))) {
                    const size_t behind = at + closing.length;
                    // `rest` is copied for each try and so starts at the same element again. When
                    // it does not match, the search goes on to a later end.
                    if (const TextMatch others = Match(text.substr(behind), rest)) return {0, behind + others.length};
                }
            }
            if (reader.AtEnd()) return {-1};
            reader.Next();
            // The number of characters passed that are no word characters may not exceed that of
            // the closing literal; the next one ends the search.
            if (!(reader.Classes() & kWord) && end.others-- == 0) return {1};
        }
        return {1};
    }

    TextState& state_;
    const Charset& set_;
    Case mode_;
    Rule rule_;
    bool ordered_;
};

// ---------------------------------------------------------------------------------------------------------------- Keys

void AddWhiteSpaceKeys(const Charset& set, ByteSet& keys) {
    for (unsigned byte = 0; byte < 256; ++byte)
        if (set.classes[byte] & kWhite) keys.Add(static_cast<uint8_t>(byte));
    if (set.form == CharForm::Byte || (set.builtIn && set.form == CharForm::Utf8)) return;
    constexpr std::u16string_view kWideBlanks =
        u"\u0085\u1680\u2000\u2001\u2002\u2003\u2004\u2005\u2006\u2008\u2009\u200A\u2028\u2029\u205F\u3000";
    for (const char16_t& blank : kWideBlanks) {
        std::string text;
        // A blank that the set cannot express cannot occur in its data and needs no key.
        if (!EncodeText({}, set, {&blank, 1}, text) || text.empty()) continue;
        // Encoded text may begin with a shift code; reading one character gives the bytes of the
        // character itself, from which the key is made.
        CharacterReader reader(set, text);
        reader.Next();
        keys.Add(KeyOf(set, reader.Bytes(), 0));
    }
}

/// Every character that equals the first one of the text.
void AddTextKeys(const Charset& set, std::string_view text, Case mode, ByteSet& keys) {
    CharacterReader reader(set, text);
    reader.Next();
    const uint8_t key = KeyOf(set, reader.Bytes(), 0);
    keys.Add(key);
    if (reader.IsOneByte() && mode == Case::Ignore) {
        for (unsigned byte = 0; byte < 256; ++byte)
            if (set.folded[byte] == set.folded[key]) keys.Add(static_cast<uint8_t>(byte));
    }
    const Rule rule = RuleOf(set);
    const char32_t code = reader.CodePoint();
    const bool ascii = code < 0x80;
    // Under Rule::Unicode only the literal is narrowed, so an ASCII character with exact case has
    // no equals. In the double-byte sets both sides are narrowed, and a plain character goes on to
    // get its full-width form.
    if (rule == Rule::Bytes || code >= 0x10000 || (rule == Rule::Unicode && ascii && mode == Case::Exact)) return;

    std::u16string equals(1, static_cast<char16_t>(code));
    if (code > ' ' && ascii) equals += static_cast<char16_t>(code + kFullWidthDistance);
    if (code == ' ') equals += u'\u3000';
    // A letter may become two when narrowed; only the first can begin the match.
    if (!ascii) equals += WithPlainWidths(equals).substr(0, 1);
    if (mode == Case::Ignore) {
        // The count is taken before the loop because the loop itself adds characters.
        for (size_t i = 0, count = equals.size(); i < count; ++i) {
            equals += static_cast<char16_t>(u_toupper(equals[i]));
            equals += static_cast<char16_t>(u_tolower(equals[i]));
        }
    }
    for (const char16_t& equal : equals) {
        std::string bytes;
        if (!EncodeText({}, set, {&equal, 1}, bytes) || bytes.empty()) continue;
        CharacterReader character(set, bytes);
        character.Next();
        keys.Add(KeyOf(set, character.Bytes(), 0));
    }
}

/// False when the literal can match where nothing of it stands.
bool AddLiteralKeys(const Charset& set, ByteView literal, Case mode, ByteSet& keys) {
    for (LiteralReader elements(literal); const auto element = elements.Next();) {
        switch (element->code) {
            case LiteralCode::OptionalWhiteSpace:
                AddWhiteSpaceKeys(set, keys);
                continue;
            case LiteralCode::WhiteSpace:
                AddWhiteSpaceKeys(set, keys);
                return true;
            case LiteralCode::OpeningQuote:
            case LiteralCode::ClosingQuote:
                // Either kind can match here, as the quote that will be open at that time is not
                // known.
                keys.Add(set.quote);
                keys.Add(set.apostrophe);
                return true;
            case LiteralCode::Ignored:
                if (AddLiteralKeys(set, element->parts[0], mode, keys)) return true;
                // When the beginning may be empty, the ignored part can start with whatever stands
                // there.
                keys.AddEveryByte();
                return true;
            default:
                if (element->text.empty()) continue;
                AddTextKeys(set, AsText(element->text), mode, keys);
                return true;
        }
    }
    return false;
}

/// The text of a literal that is nothing else, as most are.
std::optional<std::string_view> OnlyText(std::string_view coded) {
    constexpr size_t kHeader = 2;
    if (coded.size() < kHeader || coded[0] != static_cast<char>(LiteralCode::Text)) return std::nullopt;
    const size_t end = kHeader + static_cast<uint8_t>(coded[1]);
    const bool alone = end == coded.size() || (end < coded.size() && coded[end] == 0);
    return alone ? std::optional(coded.substr(kHeader, end - kHeader)) : std::nullopt;
}

}  // namespace

int CompareTexts(const Charset& set, std::string_view a, std::string_view b, Case mode, int locale) {
    const Rule rule = RuleOf(set);
    if (rule == Rule::Unicode && locale != 0) return CollateTexts(set, a, b, mode, locale);
    // UTF-8 bytes sort in the same order as their code points, so exact comparison needs no
    // decoding.
    const bool byteOrder = rule == Rule::Bytes || (set.form == CharForm::Utf8 && mode == Case::Exact);
    if (byteOrder) {
        const bool swapped = a.size() < b.size();
        // MatchBytes reports data longer than the text as a difference, so the longer text goes
        // first and the sign is turned back at the end.
        if (swapped) std::swap(a, b);
        int order = MatchBytes(set, a, b, mode).order;
        // The rest is compared with blanks. For "ab" against "ab" and a tab, the texts are
        // swapped, the tab (9) is below the blank (0x20) and gives -1, so the result is 1: the
        // shorter text comes behind.
        for (size_t i = b.size(); order == 0 && i < a.size(); ++i) order = Order(static_cast<uint8_t>(a[i]), set.space);
        return swapped ? -order : order;
    }
    const size_t equal = EqualBeginning(set, a, b);
    ComparedText left(set, a.substr(equal), mode), right(set, b.substr(equal), mode);
    while (!left.AtEnd() || !right.AtEnd()) {
        const uint32_t one = left.AtEnd() ? left.Space() : left.Next();
        const uint32_t other = right.AtEnd() ? right.Space() : right.Next();
        if (const int order = left.Compare(one, other)) return order;
    }
    return 0;
}

TextMatch MatchLiteral(TextState& state, const Charset& set, std::string_view text, std::string_view coded, Case mode) {
    // Comparing bytes needs no state, so a literal that is only text skips the matcher.
    if (RuleOf(set) == Rule::Bytes)
        if (const auto data = OnlyText(coded)) return MatchBytes(set, text, *data, mode);
    return LiteralMatcher(state, set, mode, true).Match(text, LiteralReader(AsBytes(coded)));
}

std::optional<size_t> MatchData(const Charset& set, std::string_view text, std::string_view data, Case mode) {
    const bool ownBytes = !NeedsTextBefore(set);
    if (ownBytes && text.starts_with(data)) return data.size();
    // With exact case, characters here are equal only when their bytes are, which has just been
    // ruled out. The double-byte sets go on, since a full-width character may still equal a plain
    // one.
    if (mode == Case::Exact && ownBytes && RuleOf(set) != Rule::Widths) return std::nullopt;
    bool doubleByte = false;
    const TextMatch match = RuleOf(set) == Rule::Bytes ? MatchBytes(set, text, data, mode)
                                                       : MatchCharacters(set, text, data, mode, doubleByte);
    return match ? std::optional(match.length) : std::nullopt;
}

// The literal and its text are copied, but the character set is kept by pointer and must outlive
// this object.
SyntaxLiteral::SyntaxLiteral(const Charset& set, std::string_view coded, Case mode)
    : set_(&set), coded_(coded), mode_(mode) {
    FindPlainText();
}

void SyntaxLiteral::FindPlainText() {
    for (LiteralReader elements(AsBytes(coded_)); const auto element = elements.Next();) {
        // Text collected so far may remain in `text_`, so it has a meaning only while `plain_` is
        // true.
        if (element->text.empty()) return;
        text_ += AsText(element->text);
    }
    if (text_.empty()) return;
    const bool letters = std::ranges::any_of(text_, [&](char byte) {
        return static_cast<uint8_t>(byte) >= 0x80 || set_->classes[static_cast<uint8_t>(byte)] & kLetter;
    });
    // Bytes from 0x80 count as letters because they may have another case. Ignoring case, ";" can
    // still be plain, while "go" cannot.
    if (mode_ == Case::Ignore && letters) return;
    switch (RuleOf(*set_)) {
        case Rule::Bytes:
            plain_ = true;
            break;
        // A full-width character in the data may equal a plain one of the literal, so comparing
        // bytes would miss matches.
        case Rule::Widths:
            break;
        case Rule::Unicode:
            plain_ = set_->plainAscii && IsAscii(text_);
            break;
    }
}

std::optional<size_t> SyntaxLiteral::MatchCoded(TextState& state, std::string_view text) const {
    if (!set_ || coded_.empty()) return std::nullopt;
    // The caller learns only whether it matches, so `ordered` is false and ASCII texts can be
    // compared without collation.
    const TextMatch match = LiteralMatcher(state, *set_, mode_, false).Match(text, LiteralReader(AsBytes(coded_)));
    return match ? std::optional(match.length) : std::nullopt;
}

void SyntaxLiteral::AddKeys(ByteSet& keys) const {
    if (!set_) return;
    // No first byte can be ruled out here, so each place in the data has to be tried.
    if (set_->form == CharForm::Converter && !set_->plainAscii)
        keys.AddEveryByte();
    else if (plain_)
        keys.Add(KeyOf(*set_, text_, 0));
    else
        AddLiteralKeys(*set_, AsBytes(coded_), mode_, keys);
}

// Runs the key search only for its result; the keys themselves are thrown away.
bool SyntaxLiteral::MayBeEmpty() const {
    ByteSet keys;
    return !plain_ && set_ && !AddLiteralKeys(*set_, AsBytes(coded_), mode_, keys);
}

}  // namespace weft
