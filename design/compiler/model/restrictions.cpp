// What the data of an item may be: values and ranges in Pool::Restrictions, character classes in their own section.

#include "formats/restrictions.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <set>

#include "design/compiler/model/target_texts.h"
#include "design/compiler/model/types.h"
#include "formats/character_pairs.h"
#include "formats/literals.h"

namespace weft::compiler {
namespace {

// ------------------------------------------------------------------------------------------------ values and ranges

uint16_t InternRestriction(Compilation& c, const TextTarget& target, const Restriction& restriction, bool isRange) {
    const std::vector<uint8_t> low = CodeLiteral(target, restriction.low);
    // Without ranges the low text is the whole value and high isn't read. A range becomes one
    // record with both ends and their exclusion flags, in the byte order of the platform.
    if (!isRange) return c.Intern(Pool::Restrictions, ByteView(low));
    const std::vector<uint8_t> high = CodeLiteral(target, restriction.high);
    const RestrictionRange range{restriction.excludesLow, restriction.excludesHigh, low, high};
    return c.Intern(Pool::Restrictions, ByteView(WriteRestrictionRange(range, c.platform.order)));
}

/// Longer values first, so that readers meet the longest one that fits before its beginnings.
void OrderByWidth(Compilation& c, std::vector<uint16_t>& ids) {
    const auto width = [&c](uint16_t id) { return LiteralWidth(c.In(Pool::Restrictions).Data(id)); };
    // Stable, so values of equal width keep the order of the type tree: widths 2, 5, 2 become 5,
    // 2, 2 with the two short ones as they stood.
    std::ranges::stable_sort(ids, std::greater<>(), width);
}

void CompileValues(Compilation& c, CompiledType& type, const std::vector<Restriction>& restrictions) {
    ItemFields& item = type.record.item;
    TextTarget target = c.Target(item.charset);
    target.widensBytes = true;
    const bool isRange = item.restrictionFlags.Has(RestrictionFlag::Ranges);
    std::vector<uint16_t> ids;
    for (const Restriction& restriction : restrictions) {
        if (const uint16_t id = InternRestriction(c, target, restriction, isRange)) ids.push_back(id);
    }
    if (!isRange) OrderByWidth(c, ids);
    // This counts the restrictions of the source, not the ids: a sole restriction is referred to
    // directly by its pool id, while two of which one got id 0 still make a list, with one entry.
    if (restrictions.size() == 1) {
        if (!ids.empty()) item.restriction = ids.front();
        return;
    }
    if (c.restrictionLists.size() == kMaxRecords) FailType(*type.tree, type.source);
    c.restrictionLists.push_back(std::move(ids));
    // Taken after push_back, so lists count from 1. The state set below tells a list number from a
    // pool id, so the two have to be set together.
    item.restriction = static_cast<uint16_t>(c.restrictionLists.size());
    type.record.state.Set(TypeState::RestrictionList);
}

// ------------------------------------------------------------------------------------------------ character classes

/// Bits of a character's byte: it may begin the item, and it may follow.
constexpr uint8_t kMayBegin = 1, kMayFollow = 2;

struct NamedClass {
    std::u16string_view name;
    std::u16string_view pattern;  ///< for the conversion library
    std::u16string_view ranges;   ///< pairs of first and last characters
};
// The columns differ in reach: ranges covers ASCII letters and digits for the byte table, while
// pattern names a Unicode category for the conversion library.
constexpr NamedClass kNamedClasses[] = {
    {u"LETTERUPPER", u"[:Lu:]", u"AZ"},
    {u"LETTERLOWER", u"[:Ll:]", u"az"},
    {u"LETTER", u"[:L:]", u"AZaz"},
    {u"DIGIT", u"[:N:]", u"09"},
};

/// What "<CR>" names; empty for a text that is no symbol. "<CR/>" is the same.
std::u16string_view SymbolName(std::u16string_view text) {
    // At least one character has to stand between the brackets, so "<" and "<>" are no symbols;
    // "</>" ends up empty and counts as none either.
    if (text.size() < 3 || text.front() != u'<' || text.back() != u'>') return {};
    text = text.substr(1, text.size() - 2);
    if (text.ends_with(u'/')) text.remove_suffix(1);
    return text;
}

/// Null for other symbols.
const NamedClass* FindClass(std::u16string_view symbol) {
    const auto* found =
        std::ranges::find_if(kNamedClasses, [&](const auto& row) { return EqualFolded(row.name, symbol); });
    return found == std::end(kNamedClasses) ? nullptr : found;
}

// Bits are added with |=, so a character that is low in one restriction and high in another ends
// up with 3: it may both begin and follow.
class CharacterTable {
  public:
    explicit CharacterTable(CharsetCode charset) : charset_(charset) {}

    void Mark(std::u16string_view text, uint8_t bit) {
        if (text.empty()) return;
        const std::u16string_view symbol = SymbolName(text);
        // Plain text counts with its first character alone: "AB" marks A.
        if (symbol.empty()) return MarkCharacter(text.front(), bit);
        if (const int byte = NumberedByte(symbol); byte >= 0) {
            // A numbered byte is itself the place in the table and skips the conversion to
            // charset_ that characters go through.
            bytes_[static_cast<size_t>(byte)] |= bit;
        } else if (const int control = ControlCharacter(symbol); control >= 0) {
            MarkCharacter(static_cast<char16_t>(control), bit);
        } else if (const NamedClass* named = FindClass(symbol)) {
            for (size_t i = 0; i < named->ranges.size(); i += 2) {
                for (char16_t c = named->ranges[i]; c <= named->ranges[i + 1]; ++c) MarkCharacter(c, bit);
            }
        }
    }
    const std::array<uint8_t, CharacterClass::kInclusionSize>& Bytes() const { return bytes_; }

  private:
    /// Readers look up bytes, or in sets where a character may have several its number in Unicode.
    void MarkCharacter(char16_t character, uint8_t bit) {
        const bool isByte = GetCharsetInfo(charset_).maxBytes == 1;
        const size_t place = isByte ? static_cast<uint8_t>(ToCharset(charset_, {&character, 1}).front()) : character;
        // A number past the end of the table marks nothing. For UTF-8 items CompileCharacters
        // switches to kConverterUtf8 beforehand, so such characters don't get here.
        if (place < bytes_.size()) bytes_[place] |= bit;
    }

    CharsetCode charset_;
    std::array<uint8_t, CharacterClass::kInclusionSize> bytes_{};
};

std::u16string EscapedCharacter(unsigned character) {
    constexpr std::u16string_view kDigits = u"0123456789abcdef";
    return std::u16string(u"\\u00") + kDigits[character >> 4 & 15] + kDigits[character & 15];
}

/// For character sets that the conversion library reads: a pattern of sets in its own language.
std::u16string CharacterPattern(std::u16string_view text) {
    constexpr std::u16string_view kMeaningful = u"[]\\+";
    const std::u16string_view symbol = SymbolName(text);
    if (const NamedClass* named = FindClass(symbol)) return std::u16string(named->pattern);
    if (const int control = ControlCharacter(symbol); control >= 0)
        return EscapedCharacter(static_cast<unsigned>(control));
    // Just a lone character gets escaped; longer or empty text goes into the pattern as it stands.
    const bool isPlain = text.size() != 1 || kMeaningful.find(text.front()) == kMeaningful.npos;
    return isPlain ? std::u16string(text) : EscapedCharacter(text.front());
}

/// Many characters as one set with ranges.
class CharacterSetPattern {
  public:
    void Add(const std::u16string& pattern) {
        // Escaped characters and classes are longer than one character and go to sets_, which
        // leaves out repeats. Single ones go to an ordered set, so that Text can find runs.
        if (pattern.size() == 1) {
            characters_.insert(pattern.front());
        } else if (sets_.find(pattern) == sets_.npos) {
            sets_ += pattern;
        }
    }
    std::u16string Text() const {
        std::u16string text = u"[" + sets_;
        // Runs of neighbours shrink to their ends: 0, 1, 2, 5 becomes 0-25. Two neighbours stand
        // without a dash, as ab is shorter than a-b.
        for (auto first = characters_.begin(); first != characters_.end();) {
            auto last = first;
            auto next = std::next(first);
            while (next != characters_.end() && *next == *last + 1) last = next++;
            AddCharacter(text, *first);
            if (*last > *first + 1) text += u'-';
            if (last != first) AddCharacter(text, *last);
            first = next;
        }
        return text + u"]";
    }

  private:
    static void AddCharacter(std::u16string& text, char16_t character) {
        constexpr std::u16string_view kMeaningful = u"-&^:{}$ ";
        const bool isPlain = kMeaningful.find(character) == kMeaningful.npos;
        text += isPlain ? std::u16string(1, character) : EscapedCharacter(character);
    }

    std::set<char16_t> characters_;
    std::u16string sets_;
};

std::u16string InclusionPattern(const std::vector<Restriction>& restrictions) {
    std::u16string pattern;
    CharacterSetPattern first, others;
    for (const Restriction& restriction : restrictions) {
        const std::u16string low = CharacterPattern(restriction.low), high = CharacterPattern(restriction.high);
        pattern += low + high + u'+';
        if (low.empty() && high.empty()) continue;
        // Where only one stands, it may do both.
        first.Add(low.empty() ? high : low);
        others.Add(high.empty() ? low : high);
    }
    // A pair of plain characters takes three units, as in "ab+", so 42 pairs (126 units) fit into
    // the 128 units that 256 bytes hold. From the 43rd on, the form with sets takes over.
    if (pattern.size() <= CharacterClass::kInclusionSize / sizeof(char16_t)) return pattern;
    const std::u16string beginning = first.Text(), rest = others.Text();
    // Equal sets are written once: [a-c] for both gives [a-c]+.
    return beginning + (rest == beginning ? u"" : rest) + u'+';
}

/// Longer than CharacterClass::kInclusionSize when there are too many characters.
std::vector<uint8_t> InclusionTable(CharsetCode charset, const std::vector<Restriction>& restrictions) {
    if (charset < kFirstConverterCharset) {
        CharacterTable table(charset);
        for (const Restriction& restriction : restrictions) {
            table.Mark(restriction.low, kMayBegin);
            table.Mark(restriction.high, kMayFollow);
        }
        return {table.Bytes().begin(), table.Bytes().end()};
    }
    std::vector<uint8_t> table;
    for (const char16_t unit : InclusionPattern(restrictions)) AppendLe(table, static_cast<uint16_t>(unit));
    // Short patterns are filled up with zeros, and max keeps a long one whole, so that
    // CompileCharacters sees the excess and fails the type.
    table.resize(std::max(table.size(), CharacterClass::kInclusionSize));
    return table;
}

bool HasFarCharacter(const Restriction& restriction) {
    const auto isFar = [](char16_t unit) { return unit >= CharacterClass::kInclusionSize; };
    return std::ranges::any_of(restriction.low, isFar) || std::ranges::any_of(restriction.high, isFar);
}

// The charset may change first, and the steps after it read it from the item, so that switch has
// to stay at the top. With Exclude the restrictions become pairs of substitutes, otherwise an
// inclusion table; either way the result is one record in c.characterClasses, whose number the
// item gets.
void CompileCharacters(Compilation& c, CompiledType& type, const std::vector<Restriction>& restrictions) {
    ItemFields& item = type.record.item;
    // The table of the engine's own UTF-8 ends with the first 256 characters.
    if (item.charset == kCharsetUtf8 && std::ranges::any_of(restrictions, HasFarCharacter))
        item.charset = kConverterUtf8;
    std::vector<uint8_t> record;
    if (item.restrictionFlags.Has(RestrictionFlag::Exclude)) {
        const TextTarget target = c.Target(item.charset);
        const auto text = [&target](std::u16string_view from) {
            const std::vector<uint8_t> bytes = FlatText(target, from);
            return std::string(bytes.begin(), bytes.end());
        };
        std::vector<CharacterSubstitute> substitutes;
        for (const Restriction& restriction : restrictions) {
            substitutes.push_back({text(restriction.low), text(restriction.high)});
        }
        const SubstitutionTable table(substitutes, CharacterWidth(item.charset), item.charset == kCharsetUtf16Be);
        if (std::max(table.firstPairs.size(), table.secondPairs.size()) > UINT16_MAX) {
            FailType(*type.tree, type.source);
        }
        AppendCharacterClass(record, table.View(), c.platform.order);
    } else {
        const std::vector<uint8_t> table = InclusionTable(item.charset, restrictions);
        if (table.size() > CharacterClass::kInclusionSize) FailType(*type.tree, type.source);
        AppendCharacterClass(record, {table, {}, {}}, c.platform.order);
    }

    // Equal classes share a record.
    const auto sizeAt = [&c](size_t at) {
        // A record begins with its own full length in the target's byte order, so it has to be
        // read in that order, not the host's.
        const uint8_t* size = &c.characterClasses[at];
        return c.IsBigEndian() ? LoadBe32(size) : LoadLe32(size);
    };
    uint16_t number = 0;
    // Record numbers come from walking: lengths 300 and 280 put the records at 0 and 300 as
    // numbers 1 and 2, and a new one goes to 580 as 3. A wrong length would throw off the records
    // behind it.
    for (size_t at = 0; at < c.characterClasses.size(); at += sizeAt(at)) {
        ++number;
        const ByteView other = ByteView(c.characterClasses).subspan(at, sizeAt(at));
        if (std::ranges::equal(other, record)) {
            item.restriction = number;
            return;
        }
    }
    if (number == kMaxRecords) FailType(*type.tree, type.source);
    c.characterClasses.insert(c.characterClasses.end(), record.begin(), record.end());
    item.restriction = c.characterClassCount = static_cast<uint16_t>(number + 1);
}

}  // namespace

// The flags are set first because CompileValues and CompileCharacters read them back from the
// item. An item without restrictions gets the flags too, but its restriction number stays
// untouched.
void CompileRestrictions(Compilation& c, CompiledType& type, const StructTypeInfo& info) {
    Flags<RestrictionFlag>& flags = type.record.item.restrictionFlags;
    flags.Set(RestrictionFlag::Ranges, info.byRestrictionType == kRestrictRanges);
    flags.Set(RestrictionFlag::Characters, info.byRestrictionType == kRestrictCharacters);
    flags.Set(RestrictionFlag::Exclude, info.bRuleExclude != 0);
    const std::vector<Restriction> restrictions = type.tree->Restrictions(type.source);
    if (restrictions.empty()) return;
    try {
        if (flags.Has(RestrictionFlag::Characters)) {
            CompileCharacters(c, type, restrictions);
        } else {
            CompileValues(c, type, restrictions);
        }
    } catch (const UnknownCharset&) {
        throw CompileError{kCompileBadTree, ToUtf16(type.tree->file)};
    }
}

}  // namespace weft::compiler
