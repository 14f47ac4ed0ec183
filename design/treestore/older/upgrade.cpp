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
#include "design/treestore/tree/properties.h"
#include "design/treestore/tree/references.h"
#include "design/treestore/tree/restriction_value.h"
#include "formats/charsets.h"
#include "formats/presentations.h"
#include "formats/xml_type_info.h"

namespace weft::treestore {

namespace {

template <class Visit>
void ForEachType(Tree& tree, Visit&& visit) {
    for (size_t i = 0; i < tree.types.Size(); ++i) {
        if (tree.Type(i)) visit(static_cast<uint16_t>(i), tree.types[i]);
    }
}
template <class Visit>
void ForEachItem(Tree& tree, Visit&& visit) {
    ForEachType(tree, [&](uint16_t type, TypeRecord& record) {
        if (ItemRecord* item = tree.ItemOf(type)) visit(record, *item);
    });
}

// ---- From one revision to the next

void KeepPlacesOfFixedGroups(Tree& tree) {
    ForEachType(tree, [&](uint16_t type, TypeRecord& record) {
        GroupRecord* group = record.format.Has(Format::Fixed) ? nullptr : tree.GroupOf(type);
        if (group && !group->marks.Has(GroupMark::PlaceHolder)) group->marks.Clear(GroupMark::TrackPlaces);
    });
}

void KeepOldFile(Tree& tree) {
    tree.keepsOldFile = true;
}

void MarkDates(Tree& tree) {
    ForEachItem(tree, [](const TypeRecord& type, ItemRecord& item) {
        if (type.item.Has(ItemMark::DateTime)) SetFormatFlags(type, item);
    });
}

/// Nothing is padded in a binary text.
void MarkBinaryTexts(Tree& tree) {
    ForEachItem(tree, [](const TypeRecord& type, ItemRecord& item) {
        if (!type.item.Has(ItemMark::Text) || !type.format.Has(Format::Binary)) return;
        item.pad = 0;
        item.padFlags = {};
        SetFormatFlags(type, item);
    });
}

void ClearPadFlag(Tree& tree, uint8_t flag) {
    const auto clear = [&](uint16_t pad, Flags<PadFlag>& flags) {
        if (pad != 0) flags.bits &= static_cast<uint8_t>(~flag);
    };
    ForEachType(tree, [&](uint16_t type, TypeRecord&) {
        if (ItemRecord* item = tree.ItemOf(type)) clear(item->pad, item->padFlags);
        if (NumberRecord* number = tree.NumberOf(type)) clear(number->pad, number->padFlags);
    });
}
void ClearSecondPadFlag(Tree& tree) {
    ClearPadFlag(tree, 0x02);
}
void ClearFourthPadFlag(Tree& tree) {
    ClearPadFlag(tree, 0x08);
}

/// What separates date and time is optional when its text is.
void MarkDateSeparators(Tree& tree) {
    constexpr char kSeparator = static_cast<char>(DateCode::Separator);
    ForEachItem(tree, [&](const TypeRecord& type, ItemRecord& item) {
        if (!type.item.Has(ItemMark::DateTime)) return;
        std::string format(tree.Text(Pool::Syntax, item.minimum));
        const size_t at = format.find(kSeparator);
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
    size_t charSetAt = SIZE_MAX;

    bool HasCharSet(std::string_view bytes) const { return charSetAt < bytes.size(); }
};
constexpr SyntaxForm kBinary{.isBinary = true}, kPlain{}, kLocal{false, 2, 1}, kPad{false, 4, 3},
    kWhiteSpace{false, 1, 0};

/// By the uses of the texts, as their bytes do not tell.
class SyntaxForms {
  public:
    explicit SyntaxForms(Tree& tree) : tree_(tree) {
        ForEachType(tree, [&](uint16_t type, TypeRecord& record) {
            if (const SyntaxRecord* syntax = tree.SyntaxOf(type)) {
                for (const SyntaxObject* object : {&syntax->release, &syntax->initiator, &syntax->terminator})
                    Note(*object);
                forms_[syntax->empty] = kLocal;
            }
            if (const GroupRecord* group = tree.GroupOf(type)) {
                Note(group->delimiter);
                if (group->marks.Has(GroupMark::WhiteSpace)) forms_[group->delimiter.value] = kWhiteSpace;
            }
            if (const ItemRecord* item = tree.ItemOf(type)) {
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

    SyntaxForm Of(uint16_t id) const {
        const auto found = forms_.find(id);
        return found == forms_.end() ? kPlain : found->second;
    }

  private:
    void Note(const SyntaxObject& object) {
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
        const size_t name = separator.IsItem()                         ? sizeof(uint16_t)
                            : separator.flags.Has(SeparatorFlag::Item) ? std::min(text.find('\0'), text.size()) + 1
                                                                       : 0;
        forms_[separator.value] = {false, name + 2, name + 1};
    }

    Tree& tree_;
    std::map<uint16_t, SyntaxForm> forms_;
};

void ConvertPool(Tree& tree, Pool pool, const std::function<std::string(uint16_t, std::string_view)>& convert) {
    const PoolIds ids = tree.Texts(pool).Convert(convert);
    VisitTexts(static_cast<Tables&>(tree), [&](Pool visited, uint16_t& id) {
        if (visited == pool) id = ids(id);
    });
}

// ---- Revision 49: all texts are UTF-8

using Converter = std::string (*)(std::string_view);

std::string ConvertRestriction(std::string_view bytes, Converter convert) {
    RestrictionValue value = RestrictionValue::Read(bytes);
    const std::string low = convert(value.low), high = convert(value.high);
    value.low = low;
    value.high = high;
    return value.Pack();
}

std::string ConvertSyntax(std::string_view bytes, const SyntaxForm& form, Converter convert) {
    if (form.isBinary) return std::string(bytes);
    const size_t head = std::min(form.headSize, bytes.size());
    return std::string(bytes.substr(0, head)) + convert(bytes.substr(head));
}

/// A rule holds the names of types in its code, so it is parsed again.
struct RuleToParse {
    uint16_t group;
    size_t position;
    std::string text;
};

std::vector<RuleToParse> TakeRules(Tree& tree, Converter convert) {
    std::vector<RuleToParse> rules;
    ForEachType(tree, [&](uint16_t type, TypeRecord&) {
        const std::vector<uint16_t> components = tree.ComponentsOf(type);
        for (size_t i = 0; i < components.size(); ++i) {
            if (const uint16_t rule = tree.components[components[i]].rule)
                rules.push_back({type, i, convert(RuleText(tree, rule))});
        }
    });
    for (ComponentRecord& component : tree.components.records) component.rule = 0;
    tree.Texts(Pool::Rules).Clear();
    return rules;
}

void ConvertTexts(Tree& tree) {
    const Converter convert = tree.language != 0 ? &JapaneseToUtf8 : &SystemToUtf8;
    const std::vector<RuleToParse> rules = TakeRules(tree, convert);
    const SyntaxForms forms(tree);
    for (Pool pool : kPools) {
        ConvertPool(tree, pool, [&](uint16_t id, std::string_view text) {
            if (pool == Pool::Restrictions) return ConvertRestriction(text, convert);
            if (pool == Pool::Syntax) return ConvertSyntax(text, forms.Of(id), convert);
            return pool == Pool::Xml1 && XmlTypeInfo::Read(AsBytes(text)) ? std::string(text) : convert(text);
        });
    }
    for (const RuleToParse& rule : rules) SetComponentRule(tree, rule.group, rule.position, rule.text);
}

void CheckNames(Tree& tree) {
    tree.wantsNameCheck = false;
    ForEachType(tree, [&](uint16_t type, TypeRecord&) {
        if (!IsTypeNameEx(std::string(tree.Name(type)).c_str())) tree.wantsNameCheck = true;
    });
}

// ---- Revision 52: the converters have other numbers

CharsetCode Renumbered(CharsetCode code) {
    struct Change {
        CharsetCode old, now;
    };
    constexpr Change kChanges[] = {{37, 0}, {70, 0}, {71, 0}, {66, 67}, {68, 65}, {93, 0}, {194, 220}};
    for (const Change& change : kChanges)
        if (code == change.old) return change.now;
    if (code < kChanges[0].old) return code;
    int number = code - (code < 72 ? 1 : 3);
    if (number > 90) --number;
    if (number > 118) ++number;
    if (number > 126) ++number;
    if (number > 191) --number;
    if (number == 215 || number == 216) return static_cast<CharsetCode>(number + 6);
    if (number > 221) return static_cast<CharsetCode>(number + 1);
    return static_cast<CharsetCode>(number > 216 ? number - 2 : number);
}

void RenumberCharSets(Tree& tree) {
    const bool isDone = std::exchange(tree.hasCurrentCharSets, false);
    if (isDone) return;
    for (NumberRecord& number : tree.numbers.records) number.charSet = Renumbered(number.charSet);
    for (ItemRecord& item : tree.items.records) item.charSet = Renumbered(item.charSet);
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
    const RecordPool& values = tree.Texts(Pool::Restrictions);
    return std::ranges::all_of(
        values.Ids(), [&](uint16_t id) { return RestrictionValue::Read(values.Text(id)).Pack() == values.Text(id); });
}

struct Step {
    uint8_t below;  ///< for files of a revision below this one
    void (*run)(Tree&);
};
constexpr Step kSteps[] = {
    {38, &KeepPlacesOfFixedGroups}, {40, &KeepOldFile},        {41, &MarkDates},
    {45, &MarkBinaryTexts},         {46, &ClearSecondPadFlag}, {47, &MarkDateSeparators},
    {48, &ClearFourthPadFlag},      {49, &ConvertTexts},       {46, &CheckNames},
    {50, &ForgetPadUnits},          {52, &RenumberCharSets},
};

}  // namespace

bool Upgrade(Tree& tree, FileAge age) {
    if (!KnowsRestrictions(tree)) return false;
    const TextUses uses(tree);  // texts come and go: they are counted anew in the end
    for (const Step& step : kSteps) {
        if (age.revision < step.below) step.run(tree);
    }
    tree.changed = true;
    return true;
}

}  // namespace weft::treestore
