// What can be wrong with a type by itself.

#include <algorithm>

#include "design/treestore/analysis/checks.h"
#include "design/treestore/analysis/syntax_text.h"
#include "design/treestore/tree/item_properties.h"
#include "design/treestore/tree/references.h"
#include "design/treestore/tree/restriction_value.h"

namespace weft::treestore {

namespace {

enum Message : uint32_t {
    kTypeTask = 1300,
    kEmptyGroup = 3001,
    kValueTooLong = 3184,
    kSizeUnknown = 3190,
    kNoSize = 3191,
    kNothingToSize = 3192,
    kRestrictsNoItem = 3202,
    kPartsOfNoGroup = 3203,
    kRuleInCategory = 3205,
    kRootIsNoCategory = 3207,
    kCategoryInOther = 3210,
    kGroupInItem = 3211,
    kItemInGroup = 3212,
    kPadTooShort = 3216,
    kPadWithoutSize = 3248,
    kMinimumBelowCharacters = 3502,
    kMaximumBelowCharacters = 3503,
    kMaximumBelowMinimum = 3504,
    kLimitOfDecimals = 3505,
};

/// Presentations of numbers.
constexpr uint16_t kZoned = 2, kBinaryCoded = 5;

// ---- Items

/// The size to which data is padded must hold the largest value; else, without a largest size, the smallest.
bool HoldsSizes(uint16_t padLength, uint16_t minimum, uint16_t maximum) {
    // A maximum of 0 means that there is none. A pad length of 5 holds sizes from 3 without a
    // maximum, but not sizes from 3 to 8.
    return padLength >= (maximum != 0 ? maximum : minimum);
}

template <class Record>
bool PadsToNothing(const Tree& tree, const Record& record) {
    // There is a pad character, but neither a length to fill nor the flag that pads to the
    // content.
    return record.pad != 0 && PadLength(tree, record) == 0 && !record.padFlags.Has(PadFlag::ToContent);
}

/// Limits are read as the data are. Where the last digits are decimals without a separator, so are those of a limit,
/// unless it has a point.
void CheckLimits(Analysis& analysis, uint16_t type, const NumberRecord& number) {
    const Tree& tree = analysis.tree;
    const size_t places = number.rightMinimum;
    const bool hasSeparator = number.decimal.value != 0 || number.decimal.flags.Has(SeparatorFlag::Predefined);
    // A separator would show where the decimals begin, and without fixed places there is nothing
    // to shift, so only ranges in numbers with implied decimals go on.
    if (!tree.types[type].item.Has(ItemMark::Ranges) || hasSeparator || places == 0) return;
    for (const Restriction& restriction : number.restrictions) {
        const auto range = RestrictionValue::Read(tree.Text(Pool::Restrictions, restriction.value));
        for (const std::string_view limit : {range.low, range.high}) {
            const bool isOfDigits = limit.find_first_not_of("0123456789") == limit.npos;
            // Limits with a sign or a point are left alone. Empty ones and those of zeros only are
            // skipped too, as zero is the same with or without decimals.
            if (!isOfDigits || limit.find_first_not_of('0') == limit.npos) continue;
            std::string shown(limit);
            // Zeros are put in front so that one digit remains before the point. With 2 places,
            // "5" becomes "005" and then "0.05", while "1234" becomes "12.34" without them.
            if (shown.size() <= places) shown.insert(0, places + 1 - shown.size(), '0');
            shown.insert(shown.size() - places, 1, '.');
            // Shows the limit as it is read and the way to write it if whole units were meant: for
            // "5" with 2 places these are "0.05" and "5.00".
            analysis.Warning(kLimitOfDecimals, type, limit, shown, std::string(limit) + "." + std::string(places, '0'));
        }
    }
}

void CheckNumber(Analysis& analysis, uint16_t type, const NumberRecord& number) {
    const bool isBinary = analysis.tree.types[type].format.Has(Format::Binary);
    const bool hasSizes = !isBinary || number.present == kBinaryCoded;  // others have their byte order there
    if (hasSizes && number.maximum != 0 && number.maximum < number.minimum) analysis.Error(kMaximumBelowMinimum, type);
    if (!isBinary && number.present <= kZoned) CheckLimits(analysis, type, number);
    const uint16_t length = PadLength(analysis.tree, number);
    if (length != 0 && !HoldsSizes(length, number.minimum, number.maximum)) {
        // With a maximum, data can be larger than the padded size, which is an error. When only
        // the minimum exceeds it, a note is enough.
        if (number.maximum != 0) {
            analysis.Error(kPadTooShort, type);
        } else {
            analysis.Note(kPadTooShort, type);
        }
    }
    if (PadsToNothing(analysis.tree, number)) analysis.Error(kPadWithoutSize, type);
}

bool IsPadLongEnough(const Tree& tree, const TypeRecord& type, const ItemRecord& item) {
    constexpr uint8_t kCharacters = 2;
    const uint16_t length = PadLength(tree, item);
    // Without a pad length there is nothing to compare. PadsToNothing looks at a pad character
    // without a length.
    if (length == 0) return true;
    if (type.item.Has(ItemMark::DateTime)) {
        // For dates and times, minimum holds the id of the format text and not a size, so the
        // length comes from that format.
        return length >= DateFormatLength(tree.Text(Pool::Syntax, item.minimum));
    }
    if (!type.item.Has(ItemMark::Text)) return true;
    // The pad length counts characters or bytes, and must be compared with the sizes in the same
    // unit.
    return item.padUsing == kCharacters ? HoldsSizes(length, item.minChars, item.maxChars)
                                        : HoldsSizes(length, item.minimum, item.maximum);
}

// The maximum must not be 0 here, else every value with a length would be too long. CheckItem
// calls this only with a maximum.
void CheckValueLengths(Analysis& analysis, uint16_t type, const ItemRecord& item) {
    const Tree& tree = analysis.tree;
    const bool areRanges = tree.types[type].item.Has(ItemMark::Ranges);
    const auto fits = [&](std::string_view text) {
        // The stored length decides first, and only a longer text is converted. With a maximum of
        // 1, "<CR>" has 4 bytes but stands for one character, and so it fits.
        return text.size() <= item.maximum || SyntaxLength(ToUtf16(text)) <= item.maximum;
    };
    for (size_t i = 0; i < item.restrictions.size(); ++i) {
        const auto value = RestrictionValue::Read(tree.Text(Pool::Restrictions, item.restrictions[i].value));
        // The high end matters only for ranges. The position in the message counts from 1.
        if (!fits(value.low) || (areRanges && !fits(value.high))) analysis.Error(kValueTooLong, type, i + 1);
    }
}

void CheckItem(Analysis& analysis, uint16_t type, const ItemRecord& item) {
    const Tree& tree = analysis.tree;
    const TypeRecord& record = tree.types[type];
    // These comparisons are left out for dates and times, whose minimum is a text id.
    if (!record.item.Has(ItemMark::DateTime)) {
        // A size of 0 means that none is set, so it is not below anything. A minimum of 3 bytes
        // with 5 characters is wrong, as each character takes at least one byte.
        const auto isBelow = [](uint16_t bytes, uint16_t characters) { return bytes != 0 && bytes < characters; };
        if (isBelow(item.minimum, item.minChars)) analysis.Error(kMinimumBelowCharacters, type);
        if (isBelow(item.maximum, item.maxChars)) analysis.Error(kMaximumBelowCharacters, type);
        if (isBelow(item.maximum, item.minimum)) analysis.Error(kMaximumBelowMinimum, type);
    }
    if (!IsPadLongEnough(tree, record, item)) analysis.Error(kPadTooShort, type);
    if (PadsToNothing(tree, item)) analysis.Error(kPadWithoutSize, type);
    const bool isMeasured = item.flags.Has(ItemFlag::TextCharacter) || item.flags.Has(ItemFlag::Syntax);
    if (isMeasured && !record.item.Has(ItemMark::DateTime) && item.maximum != 0) {
        CheckValueLengths(analysis, type, item);
    }
}

// ---- Types

/// False for a group without anything in it.
bool CheckClass(Analysis& analysis, uint16_t type) {
    const Tree& tree = analysis.tree;
    const TypeRecord& record = tree.types[type];
    // Classes may not mix below a parent: a category needs a category above it, an item an item
    // and a group a group.
    const TypeRecord& parent = tree.types[tree.ParentOf(type)];
    if (record.IsCategory()) {
        if (!parent.IsCategory()) analysis.Error(kCategoryInOther, type);
        return true;
    }
    if (record.IsItem()) {
        if (!parent.IsItem()) analysis.Error(kItemInGroup, type);
        return true;
    }
    // A partitioned group may do without components, since its partitions can supply the content.
    const bool isEmpty = tree.ComponentsOf(type).empty() && !record.IsPartitioned();
    if (isEmpty) analysis.Error(kEmptyGroup, type);
    if (!parent.IsGroup()) analysis.Error(kGroupInItem, type);
    return !isEmpty;
}

// Removes records that do not fit the class of the type. CheckTypes calls this before CheckSyntax
// and CheckSizing, so those do not look at parts that are about to go.
void DropWhatHasNoPlace(Analysis& analysis, uint16_t type) {
    Tree& tree = analysis.tree;
    const TypeRecord& record = tree.types[type];
    const std::vector<Restriction>* restrictions = tree.RestrictionsOf(type);
    if (!record.IsItem() && restrictions && !restrictions->empty()) {
        ClearRestrictions(tree, type);
        analysis.Warning(kRestrictsNoItem, type);
    }
    if (!record.IsGroup() && record.HasComponents()) {
        ClearComponents(tree, type);
        analysis.Warning(kPartsOfNoGroup, type);
    }
    // The values of a syntax item frame other data; its own has no frame.
    if (!record.IsGroup() && record.item.Has(ItemMark::Syntax)) FreeSyntaxRecord(tree, type);
}

}  // namespace

// Checks the component at this position, which must exist, both as the size of the next one and as
// data sized by the one before.
void CheckSizing(Analysis& analysis, uint16_t group, size_t position) {
    Tree& tree = analysis.tree;
    const std::vector<uint16_t> components = tree.ComponentsOf(group);
    ComponentRecord& component = tree.components[components[position]];
    // Texts and references without a type have nothing that could be a size or need one.
    if (component.IsText() || !tree.Type(component.type)) return;
    const bool isSize = component.flags.Has(ComponentFlag::Sized);
    // The mark is on the component that holds the size, so the one that it describes comes right
    // after it.
    const bool isSized = position > 0 && tree.components[components[position - 1]].flags.Has(ComponentFlag::Sized);

    constexpr uint8_t kWithoutSign = 4;
    const NumberRecord* number = tree.NumberOf(component.type);
    // Only a number of presentation 0 without a sign can tell a size.
    const bool canBeSize = number && number->present == 0 && number->sign == kWithoutSign;
    if (isSize && !canBeSize) analysis.Error(kNoSize, {group, component.type}, position + 1);
    if (isSize && position + 1 == components.size()) analysis.Error(kNothingToSize, {group, component.type});

    const ItemRecord* item = tree.ItemOf(component.type);
    const bool isBinaryText = item && tree.types[component.type].IsItem() && item->flags.Has(ItemFlag::TextBinary);
    // Binary text has no end that could be seen in the data, so its size must come from outside
    // unless it is constant. Sizes 4 to 4 need nothing, while 2 to 4 or an open maximum need a
    // size before them.
    const bool needsSize = isBinaryText && (item->maximum == 0 || item->maximum != item->minimum);
    if (needsSize && !isSized) analysis.Error(kSizeUnknown, {group, component.type}, position + 1);

    if (tree.types[group].IsCategory() && component.rule != 0) {
        tree.ClearText(Pool::Rules, component.rule);
        analysis.Warning(kRuleInCategory, {group, component.type});
    }
}

// Goes through the types and runs all checks on each, from its class and sizes to its syntax and
// components. Removing what has no place comes in between, after the checks of the records and
// before those that read the remaining parts.
void CheckTypes(Analysis& analysis) {
    Tree& tree = analysis.tree;
    analysis.BeginTask(kTypeTask, tree.types.used);
    if (!tree.types[0].IsCategory()) analysis.Error(kRootIsNoCategory, 0);
    bool hasEmptyGroups = false;
    analysis.ForEachType([&](uint16_t type) {
        // CheckClass stands on the right of |=, which evaluates it for each type, even after an
        // empty group was found. With || its messages for later types would be lost.
        hasEmptyGroups |= !CheckClass(analysis, type);
        if (const NumberRecord* number = tree.NumberOf(type)) CheckNumber(analysis, type, *number);
        if (const ItemRecord* item = tree.ItemOf(type)) CheckItem(analysis, type, *item);
        DropWhatHasNoPlace(analysis, type);
        CheckSyntax(analysis, type);
        // The list of components is asked for at each step, because the checks work on a tree that
        // they may change.
        for (size_t i = 0; i < tree.ComponentsOf(type).size(); ++i) CheckSizing(analysis, type, i);
    });
    // Stops the analysis only after the loop, so that the messages for the other types have been
    // given as well.
    if (hasEmptyGroups) throw Analysis::Stopped{};
}

}  // namespace weft::treestore
