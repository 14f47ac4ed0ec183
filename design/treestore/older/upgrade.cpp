// What the records of a tree meant in earlier revisions, made what they mean today.

#include <algorithm>
#include <map>
#include <utility>

#include "design/old_texts.h"
#include "design/ruleparse/ruleparse.h"
#include "design/treestore/analysis/repair.h"
#include "design/treestore/older/older_files.h"
#include "design/treestore/tree/component_rules.h"
#include "design/treestore/tree/components.h"
#include "design/treestore/tree/file_header.h"
#include "design/treestore/tree/new_texts.h"
#include "design/treestore/tree/properties.h"
#include "design/treestore/tree/references.h"
#include "design/treestore/tree/restriction_value.h"
#include "design/treestore/tree/stored_rule.h"
#include "formats/charsets.h"
#include "formats/presentations.h"
#include "formats/xml_type_info.h"

namespace weft::treestore {

namespace {

// Passes over unused slots, so visitors can rely on a type being there. They get its record number
// and its record.
template <class Visit>
void ForEachType(Tree& tree, Visit&& visit) {
    for (size_t i = 0; i < tree.types.Size(); ++i) {
        if (tree.Type(i)) visit(static_cast<uint16_t>(i), tree.types[i]);
    }
}
// Types without an item record are passed over; steps that concern numbers have to ask for
// NumberOf themselves.
template <class Visit>
void ForEachItem(Tree& tree, Visit&& visit) {
    ForEachType(tree, [&](uint16_t type, TypeRecord& record) {
        if (ItemRecord* item = tree.ItemOf(type)) visit(record, *item);
    });
}

// ---- From one revision to the next

/// Padding once began with two more bytes.
void ShortenPads(Tree& tree) {
    constexpr size_t kGone = 2;
    ForEachItem(tree, [&](const TypeRecord& type, ItemRecord& item) {
        // A pad id equal to that of the minimum or maximum does not count as padding.
        const bool isPadded = item.pad != 0 && item.pad != item.minimum && item.pad != item.maximum;
        if (!type.item.Has(ItemMark::Text) || !isPadded) return;
        // A copy, because SetText changes the pool that the view points into.
        const std::string pad(tree.Text(Pool::Syntax, item.pad));
        // A pad of 6 bytes keeps its last 4. One shorter than two bytes becomes empty, as a start
        // beyond the end would throw.
        tree.SetText(Pool::Syntax, item.pad, std::string_view(pad).substr(std::min(kGone, pad.size())));
        item.padFlags.Set(PadFlag::ToContent);
    });
}

/// A number's texts told its language and its character set.
void NameCharSetsOfNumbers(Tree& tree) {
    // Takes the first text that is not empty: the pad behind its first two bytes, then the
    // separator for thousands, then the decimal one. A pad of just two bytes thus leaves the
    // choice to the separators.
    ForEachType(tree, [&](uint16_t type, TypeRecord&) {
        NumberRecord* number = tree.NumberOf(type);
        if (!number) return;
        std::string_view text = tree.Text(Pool::Syntax, number->pad);
        text.remove_prefix(std::min(text.size(), sizeof(uint16_t)));
        for (const Separator* separator : {&number->thousands, &number->decimal}) {
            // With the Item flag a name comes before the text, so its first bytes are not language
            // and character set.
            const bool isText = separator->IsText() && !separator->flags.Has(SeparatorFlag::Item);
            if (text.empty() && isText) text = tree.Text(Pool::Syntax, separator->value);
        }
        const LocalText local = LocalText::Read(text);
        number->language = local.language;
        number->charSet = local.charSet;
    });
}

/// Texts of items had their zero in the file.
void CutTexts(Tree& tree) {
    // The search for the zero begins behind the head, whose own bytes may be zero. With a head of
    // 2, the bytes 0, 0, 'A', 0 are cut at the fourth and keep three. A text without such a zero
    // is left alone.
    const auto cut = [&](uint16_t& id, size_t head) {
        const std::string text(tree.Text(Pool::Syntax, id));
        const size_t end = text.find('\0', std::min(head, text.size()));
        if (end != text.npos) tree.SetText(Pool::Syntax, id, std::string_view(text).substr(0, end));
    };
    const auto cutAll = [&](auto& record) {
        // Language and character set take two bytes, and a pad has two more before them.
        constexpr size_t kLocal = 2, kPad = 4;
        cut(record.zero, kLocal);
        cut(record.none, kLocal);
        cut(record.defaultValue, 0);
        cut(record.pad, kPad);
    };
    ForEachType(tree, [&](uint16_t type, TypeRecord&) {
        if (ItemRecord* item = tree.ItemOf(type)) cutAll(*item);
        if (NumberRecord* number = tree.NumberOf(type)) cutAll(*number);
    });
}

/// Groups without delimiters had no white space of their own, and nothing could be empty.
void ForgetWhiteSpace(Tree& tree) {
    for (GroupRecord& group : tree.groups.records) group.marks.Clear(GroupMark::WhiteSpace);
    for (SyntaxRecord& syntax : tree.syntaxes.records) syntax.empty = syntax.emptyFlags = 0;
}

void Repair(Tree& tree) {
    Analysis analysis(tree, nullptr, nullptr, 0);
    // Mends in silence, as nobody has asked for an analysis here. If it stops, the upgrade goes on
    // with what has been mended up to then.
    analysis.KeepNoReport();
    try {
        RepairTree(analysis);
    } catch (const Analysis::Stopped&) {
        // What cannot be mended is for the analysis that people start.
    }
}

/// At least one digit where a separator asks for some, and at least one part of a choice.
void CompleteDigits(Tree& tree) {
    // The 1 takes the type of the count, since std::max wants both sides alike.
    const auto atLeastOne = [](auto& count) { count = std::max(count, std::decay_t<decltype(count)>{1}); };
    for (NumberRecord& number : tree.numbers.records) {
        // Low asks for a digit to the left, High for one to the right. A minimum of 0 becomes 1,
        // and larger ones stay.
        if (number.decimal.flags.Has(SeparatorFlag::Low)) atLeastOne(number.leftMinimum);
        if (number.decimal.flags.Has(SeparatorFlag::High)) atLeastOne(number.rightMinimum);
    }
    ForEachType(tree, [&](uint16_t type, TypeRecord&) {
        const GroupRecord* group = tree.GroupOf(type);
        if (!group || !group->marks.Has(GroupMark::Choice)) return;
        for (const uint16_t component : tree.ComponentsOf(type)) {
            // A range such as 0 to 5 becomes exactly 1.
            tree.components[component].minimum = tree.components[component].maximum = 1;
        }
    });
}

// Has to come after CompleteDigits, which still reads both marks.
void ForgetMarksOfDecimals(Tree& tree) {
    for (NumberRecord& number : tree.numbers.records) {
        number.decimal.flags.Clear(SeparatorFlag::Low);
        number.decimal.flags.Clear(SeparatorFlag::High);
    }
}

// What a sign's number becomes depends on the presentation: 5 turns into 6 for zoned, 1 for packed
// and 4 for binary whole numbers. A 6 changes for packed numbers alone. Other pairs keep their
// number.
void RenameSigns(Tree& tree) {
    enum Present : uint16_t { kWhole = 0, kZoned = 2, kPacked = 4 };
    for (NumberRecord& number : tree.numbers.records) {
        uint8_t& sign = number.sign;
        if (number.present == kZoned && sign == 5) {
            sign = 6;
        } else if (number.present == kPacked && (sign == 5 || sign == 6)) {
            sign = 1;
        } else if (number.present == kWhole && number.flags.Has(NumberFlag::Binary) && sign == 5) {
            sign = 4;
        }
    }
}

// Place tracking stays for fixed groups, and for others that have the PlaceHolder mark.
void KeepPlacesOfFixedGroups(Tree& tree) {
    ForEachType(tree, [&](uint16_t type, TypeRecord& record) {
        GroupRecord* group = record.format.Has(Format::Fixed) ? nullptr : tree.GroupOf(type);
        if (group && !group->marks.Has(GroupMark::PlaceHolder)) group->marks.Clear(GroupMark::TrackPlaces);
    });
}

void KeepOldFile(Tree& tree) {
    tree.keepsOldFile = true;
}

// Has SetFormatFlags work out the flags of dates anew from the record; the texts stay as they are.
void MarkDates(Tree& tree) {
    ForEachItem(tree, [](const TypeRecord& type, ItemRecord& item) {
        if (type.item.Has(ItemMark::DateTime)) SetFormatFlags(type, item);
    });
}

/// Nothing is padded in a binary text.
void MarkBinaryTexts(Tree& tree) {
    ForEachItem(tree, [](const TypeRecord& type, ItemRecord& item) {
        if (!type.item.Has(ItemMark::Text) || !type.format.Has(Format::Binary)) return;
        // The pad goes first, so that the flags are worked out from the item as it will stay.
        item.pad = 0;
        item.padFlags = {};
        SetFormatFlags(type, item);
    });
}

// `flags` is a mask of bits to clear: 0x0B with mask 0x02 becomes 0x09. Records without a pad keep
// their flags.
void ClearPadFlags(Tree& tree, uint8_t flags) {
    const auto clear = [&](uint16_t pad, Flags<PadFlag>& own) {
        if (pad != 0) own.bits &= static_cast<uint8_t>(~flags);
    };
    ForEachType(tree, [&](uint16_t type, TypeRecord&) {
        if (ItemRecord* item = tree.ItemOf(type)) clear(item->pad, item->padFlags);
        if (NumberRecord* number = tree.NumberOf(type)) clear(number->pad, number->padFlags);
    });
}
// A step takes nothing but the tree, so the mask is bound here and in the next function. Upgrade
// itself clears 0x04, for one revision.
void ClearSecondPadFlag(Tree& tree) {
    ClearPadFlags(tree, 0x02);
}
void ClearFourthPadFlag(Tree& tree) {
    ClearPadFlags(tree, 0x08);
}

/// What separates date and time is optional when its text is.
void MarkDateSeparators(Tree& tree) {
    constexpr char kSeparator = static_cast<char>(DateCode::Separator);
    ForEachItem(tree, [&](const TypeRecord& type, ItemRecord& item) {
        if (!type.item.Has(ItemMark::DateTime)) return;
        // For dates the minimum field holds the format text, not a limit.
        std::string format(tree.Text(Pool::Syntax, item.minimum));
        const size_t at = format.find(kSeparator);
        // The byte behind the first separator tells whether what follows is optional. A format
        // without a separator, or with one at its very end, stays as it is.
        if (at == format.npos || at + 1 == format.size() || (format[at + 1] & kDateOptional) == 0) return;
        format[at] = static_cast<char>(kSeparator | kDateOptional);
        tree.SetText(Pool::Syntax, item.minimum, format);
    });
}

void ForgetPadUnits(Tree& tree) {
    for (NumberRecord& number : tree.numbers.records) number.padUsing = 0;
}

// ---- Syntax texts: most begin with their language and their character set

struct SyntaxForm {
    bool isBinary = false;  ///< not for people
    size_t headSize = 0;    ///< bytes before the text
    // The default lies beyond any text, so a form without a character set needs no flag of its
    // own.
    size_t charSetAt = SIZE_MAX;

    // Also false for a text too short to reach the byte, which keeps callers from reading past its
    // end.
    bool HasCharSet(std::string_view bytes) const { return charSetAt < bytes.size(); }
};
// The character set is the last byte of the head: byte 1 of 2, byte 3 of 4 for pads, and the only
// one for white space.
constexpr SyntaxForm kBinary{.isBinary = true}, kPlain{}, kLocal{false, 2, 1}, kPad{false, 4, 3},
    kWhiteSpace{false, 1, 0};

/// By the uses of the texts, as their bytes do not tell.
class SyntaxForms {
  public:
    // Records one form per text id. Where two uses share an id, the later note wins, so the order
    // within this visit matters. The ids are those of the present pool, and converting the pool
    // makes the forms stale.
    explicit SyntaxForms(Tree& tree) : tree_(tree) {
        ForEachType(tree, [&](uint16_t type, TypeRecord& record) {
            if (const SyntaxRecord* syntax = tree.SyntaxOf(type)) {
                for (const SyntaxObject* object : {&syntax->release, &syntax->initiator, &syntax->terminator})
                    Note(*object);
                forms_[syntax->empty] = kLocal;
            }
            if (const GroupRecord* group = tree.GroupOf(type)) {
                Note(group->delimiter);
                // Must follow the note for the delimiter, which it replaces for the same id.
                if (group->marks.Has(GroupMark::WhiteSpace)) forms_[group->delimiter.value] = kWhiteSpace;
            }
            if (const ItemRecord* item = tree.ItemOf(type)) {
                // A date's format consists of codes, which a conversion to UTF-8 would spoil.
                if (record.item.Has(ItemMark::DateTime)) forms_[item->minimum] = kBinary;
                Note(item->zero, item->none, item->defaultValue, item->pad);
            }
            if (const NumberRecord* number = tree.NumberOf(type)) {
                forms_[number->signTexts] = kBinary;
                Note(number->zero, number->none, number->defaultValue, number->pad);
                Note(number->thousands);
                Note(number->decimal);
            }
        });
    }

    // Texts whose use was not noted count as plain: they have no head, and no character set to
    // renumber.
    SyntaxForm Of(uint16_t id) const {
        const auto found = forms_.find(id);
        return found == forms_.end() ? kPlain : found->second;
    }

  private:
    void Note(const SyntaxObject& object) {
        // A value that is a name has no language or character set before it.
        if (object.flags.IsText()) forms_[object.value] = object.flags.IsName() ? kPlain : kLocal;
        forms_[object.output] = kLocal;
    }
    void Note(uint16_t zero, uint16_t none, uint16_t defaultValue, uint16_t pad) {
        forms_[zero] = forms_[none] = kLocal;
        forms_[defaultValue] = kPlain;
        forms_[pad] = kPad;
    }
    void Note(const Separator& separator) {
        if (!separator.IsText()) return;
        const std::string_view text = tree_.Text(Pool::Syntax, separator.value);
        // Something may stand before the language: two bytes for an item, or a name with its
        // closing zero. An item gives a head of 4 with the character set at 3. The name "AB" takes
        // 3 bytes and gives a head of 5 with the character set at 4. Without a closing zero the
        // head lies past the end, and no character set is read.
        const size_t name = separator.IsItem()                         ? sizeof(uint16_t)
                            : separator.flags.Has(SeparatorFlag::Item) ? std::min(text.find('\0'), text.size()) + 1
                                                                       : 0;
        forms_[separator.value] = {false, name + 2, name + 1};
    }

    Tree& tree_;
    std::map<uint16_t, SyntaxForm> forms_;
};

// Converting gives the texts new ids. The second pass puts these into the fields of the tables
// that refer to this pool; without it the records would name other texts or none.
void ConvertPool(Tree& tree, Pool pool, const std::function<std::string(uint16_t, std::string_view)>& convert) {
    const PoolIds ids = tree.Texts(pool).Convert(convert);
    VisitTexts(static_cast<Tables&>(tree), [&](Pool visited, uint16_t& id) {
        if (visited == pool) id = ids(id);
    });
}

// ---- Revision 49: all texts are UTF-8

using Converter = std::string (*)(std::string_view);

// Just the two limits are text for people. Whatever else the value holds goes back through Pack as
// it was read.
std::string ConvertRestriction(std::string_view bytes, Converter convert) {
    RestrictionValue value = RestrictionValue::Read(bytes);
    const std::string low = convert(value.low), high = convert(value.high);
    value.low = low;
    value.high = high;
    return value.Pack();
}

std::string ConvertSyntax(std::string_view bytes, const SyntaxForm& form, Converter convert) {
    if (form.isBinary) return std::string(bytes);
    // The head is numbers, not characters, and passes unconverted. A text shorter than its head is
    // all head.
    const size_t head = std::min(form.headSize, bytes.size());
    return std::string(bytes.substr(0, head)) + convert(bytes.substr(head));
}

/// Some revisions had rules in UTF-8 already.
std::string ConvertRule(std::string_view bytes, Converter convert) {
    StoredRule rule = StoredRule::Read(bytes);
    std::string text;
    // PieceAt moves `at` on, so the loop has no step of its own. The new text is collected apart,
    // as the pieces are still read from the old one.
    for (size_t at = 0; at < rule.text.size();) {
        const StoredRule::Piece piece = rule.PieceAt(at);
        if (piece.levels > 0) {
            // References name a type by number, so they are written anew and not converted.
            text += StoredRule::Reference(piece.type, piece.levels);
        } else {
            // Decided piece by piece: converting what is UTF-8 already would spoil it.
            text += IsUtf8(piece.plain) ? std::string(piece.plain) : convert(piece.plain);
        }
    }
    rule.text = std::move(text);
    return rule.Pack();
}

/// A rule holds the names of types in its code, so it is parsed again.
struct RuleToParse {
    uint16_t group;
    // The place among the group's components, not the number of the component record.
    size_t position;
    std::string text;
};

// Empties the rules out of the tree and returns their texts with the places they belong to. The
// texts are collected before the pool is cleared, and the components let go of their ids before
// those lose their meaning.
std::vector<RuleToParse> TakeRules(Tree& tree) {
    std::vector<RuleToParse> rules;
    ForEachType(tree, [&](uint16_t type, TypeRecord&) {
        const std::vector<uint16_t> components = tree.ComponentsOf(type);
        for (size_t i = 0; i < components.size(); ++i) {
            if (const uint16_t rule = tree.components[components[i]].rule)
                rules.push_back({type, i, RuleText(tree, rule)});
        }
    });
    for (ComponentRecord& component : tree.components.records) component.rule = 0;
    tree.Texts(Pool::Rules).Clear();
    return rules;
}

void ConvertTexts(Tree& tree) {
    // A tree with any language but 0 is taken as Japanese.
    const Converter convert = tree.language != 0 ? &JapaneseToUtf8 : &SystemToUtf8;
    // Built before any pool is converted, since the forms go by the old ids and read the old
    // bytes.
    const SyntaxForms forms(tree);
    for (Pool pool : kPools) {
        ConvertPool(tree, pool, [&](uint16_t id, std::string_view text) {
            if (pool == Pool::Rules) return ConvertRule(text, convert);
            if (pool == Pool::Restrictions) return ConvertRestriction(text, convert);
            if (pool == Pool::Syntax) return ConvertSyntax(text, forms.Of(id), convert);
            // XML information that can be read as such is binary and stays; anything else in this
            // pool is text.
            return pool == Pool::Xml1 && XmlTypeInfo::Read(AsBytes(text)) ? std::string(text) : convert(text);
        });
    }
    // Comes last, as parsing a rule looks at type names, which have to be UTF-8 by then. TakeRules
    // has returned before the first rule is set, so no old rule remains beside the new ones.
    for (const RuleToParse& rule : TakeRules(tree)) SetComponentRule(tree, rule.group, rule.position, rule.text);
}

void CheckNames(Tree& tree) {
    // The mark is worked out from scratch: one name that does not pass is enough to set it.
    tree.wantsNameCheck = false;
    ForEachType(tree, [&](uint16_t type, TypeRecord&) {
        if (!IsTypeNameEx(std::string(tree.Name(type)).c_str())) tree.wantsNameCheck = true;
    });
}

// ---- Revision 52: the converters have other numbers

/// Codes from `old` to the next row's went together, to `now` and on. Those of converters that are gone became 0.
struct CharsetMove {
    CharsetCode old, now;
};
// Must stay sorted by `old`. A converter that is gone needs a row of its own and another right
// behind it: 37 becomes 0, and the row for 38 keeps the codes after it from following.
constexpr CharsetMove kCharsetMoves[] = {
    {0, 0},  {37, 0},  {38, 37},   {66, 67},   {67, 66},   {68, 65},   {69, 68},   {70, 0},    {71, 0},   {72, 69},
    {93, 0}, {94, 90}, {123, 120}, {130, 128}, {194, 220}, {195, 192}, {218, 221}, {220, 215}, {225, 223}};

CharsetCode Renumbered(CharsetCode code) {
    // Takes the last row whose `old` is not above the code. For 40 that is {38, 37}, which gives
    // 37 + 2 = 39. The row for 0 makes sure that there is a row before `next`.
    const auto next = std::ranges::upper_bound(kCharsetMoves, code, {}, &CharsetMove::old);
    const CharsetMove& move = *std::prev(next);
    return static_cast<CharsetCode>(move.now + (code - move.old));
}

void RenumberCharSets(Tree& tree) {
    // Renumbering twice would undo or spoil codes: 66 becomes 67, and 67 becomes 66. The flag
    // guards against that and is used up here.
    const bool isDone = std::exchange(tree.hasCurrentCharSets, false);
    if (isDone) return;
    for (NumberRecord& number : tree.numbers.records) number.charSet = Renumbered(number.charSet);
    for (ItemRecord& item : tree.items.records) item.charSet = Renumbered(item.charSet);
    // Besides the fields of records, the heads of syntax texts hold such codes, and the forms tell
    // at which byte.
    const SyntaxForms forms(tree);
    ConvertPool(tree, Pool::Syntax, [&](uint16_t id, std::string_view text) {
        std::string renumbered(text);
        const SyntaxForm form = forms.Of(id);
        if (form.HasCharSet(text)) {
            char& charSet = renumbered[form.charSetAt];
            charSet = static_cast<char>(Renumbered(static_cast<CharsetCode>(charSet)));
        }
        return renumbered;
    });
}

/// Restriction values had other forms once, which nothing tells.
bool KnowsRestrictions(const Tree& tree) {
    // Reading and packing again must give the same bytes. One value that does not is taken as a
    // form that is not known, and the tree is refused.
    const RecordPool& values = tree.Texts(Pool::Restrictions);
    return std::ranges::all_of(
        values.Ids(), [&](uint16_t id) { return RestrictionValue::Read(values.Text(id)).Pack() == values.Text(id); });
}

// Either condition is enough. With `below` at 0 the version alone decides; with `upToVersion` at 0
// it is in effect the revision.
struct Step {
    uint8_t below;  ///< for files of a revision below this one
    void (*run)(Tree&);
    uint8_t upToVersion = 0;  ///< and for all of these versions
};
// Steps run in the order of the rows, which is not that of the numbers. CompleteDigits needs the
// marks that ForgetMarksOfDecimals clears, and CheckNames, though for files below 46, waits for
// ConvertTexts to make the names UTF-8.
constexpr Step kSteps[] = {
    {25, &ShortenPads},
    {27, &NameCharSetsOfNumbers},
    {29, &CutTexts},
    {30, &ForgetWhiteSpace, 2},
    {32, &Repair, 2},
    {0, &CompleteDigits, 1},
    {35, &ForgetMarksOfDecimals, 2},
    {37, &RenameSigns, 2},
    {38, &KeepPlacesOfFixedGroups},
    {40, &KeepOldFile},
    {41, &MarkDates},
    {45, &MarkBinaryTexts},
    {46, &ClearSecondPadFlag},
    {47, &MarkDateSeparators},
    {48, &ClearFourthPadFlag},
    {49, &ConvertTexts},
    {46, &CheckNames},
    {50, &ForgetPadUnits},
    {52, &RenumberCharSets},
};

/// Their items did not say that rules apply to them, and which restrictions they have.
void CompleteFirstItems(Tree& tree) {
    ForEachType(tree, [&](uint16_t type, TypeRecord& record) {
        // Types without restrictions are left out, so the marks do not claim any.
        if (!tree.RestrictionsOf(type)) return;
        record.restrictionMode.Set(RestrictionMode::Included);
        record.item.Set(ItemMark::Values);
    });
}

/// What the oldest of these revisions said of dates is told nowhere.
bool HasOldDates(const Tree& tree) {
    return std::ranges::any_of(tree.types.records, [](const TypeRecord& type) {
        // Unused slots may still hold the marks of a former type and must not have the file
        // refused.
        return type.InUse() && type.IsItem() && type.item.Has(ItemMark::DateTime);
    });
}

}  // namespace

bool Upgrade(Tree& tree, FileAge age) {
    constexpr uint8_t kWithOldDates = 22;
    constexpr int kAhead = 8;  // the last ones of version 2 are what version 3 called 38 and 39
    // Comes before the steps, as ConvertTexts reads and packs these values and would change those
    // it misreads.
    if (!KnowsRestrictions(tree)) return false;
    if (age.revision == kWithOldDates) {
        if (HasOldDates(tree)) return false;
        ClearPadFlags(tree, 0x04);
    }
    const TextUses uses(tree);  // texts come and go: they are counted anew in the end
    if (age.version != kVersion) CompleteFirstItems(tree);
    // These two revisions count as 38 and 39. Revision 30 thus skips what is for files below 38,
    // but gets the steps for those below 40. Steps chosen by version still run.
    const bool isAhead = age.version != kVersion && (age.revision == 30 || age.revision == 31);
    const int revision = age.revision + (isAhead ? kAhead : 0);
    for (const Step& step : kSteps) {
        if (revision < step.below || age.version <= step.upToVersion) step.run(tree);
    }
    tree.changed = true;
    return true;
}

}  // namespace weft::treestore
