/*
 * Answers whether data can be shared by two items, or by an item and the data behind an initiator,
 * judging only by restriction values. Of reads an item's restrictions into sets_ at the first
 * request, and both AreDisjoint overloads then work on these cached sets. True means that the
 * values keep the two apart. False means that they overlap or that nothing can be told, as with
 * missing values or different kinds of restriction.
 */
#include "design/treestore/analysis/restriction_sets.h"

#include <algorithm>
#include <charconv>

#include "design/treestore/tree/new_texts.h"
#include "host/texts.h"

namespace weft::treestore {

namespace {

/// As numbers when both are some, else as texts.
bool IsLess(std::string_view a, std::string_view b) {
    // The number must use up the whole text. So "9" is less than "10" as a number, while "9a"
    // against "10" is compared as text, where it is the greater one.
    const auto read = [](std::string_view text, double& number) {
        return std::from_chars(text.data(), text.data() + text.size(), number).ptr == text.data() + text.size();
    };
    double x = 0, y = 0;
    return read(a, x) && read(b, y) ? x < y : a < b;
}

// A range without a high end is the single value in low. Touching ranges are not apart: 1 to 5 and
// 5 to 9 share 5, but 1 to 5 and 6 to 9 are apart because 5 is less than 6.
bool AreApart(const RestrictionValue& a, const RestrictionValue& b) {
    const auto end = [](const RestrictionValue& value) { return value.high.empty() ? value.low : value.high; };
    return IsLess(end(a), b.low) || IsLess(end(b), a.low);
}

}  // namespace

const RestrictionSets::Values& RestrictionSets::Of(uint16_t item) {
    const auto [found, isNew] = sets_.try_emplace(item);
    Values& values = found->second;
    // An item that is known already, or has no restrictions, is answered from the map as it is.
    // The empty entry of an item without restrictions stays there, and its empty texts make
    // AreDisjoint answer false.
    const std::vector<Restriction>* restrictions = isNew ? tree_.RestrictionsOf(item) : nullptr;
    if (!restrictions) return values;
    const TypeRecord& record = tree_.types[item];
    values.areIncluded = record.restrictionMode.Has(RestrictionMode::Included);
    values.kind = record.item.bits & kRestrictionKindBits;
    for (const Restriction& restriction : *restrictions) {
        const RestrictionValue value = RestrictionValue::Read(tree_.Text(Pool::Restrictions, restriction.value));
        if (record.item.Has(ItemMark::Ranges)) values.ranges.push_back(value);
        // Values that differ only in case become one entry. Items with single values keep just the
        // low part, others the packed pair.
        values.texts.insert(LowerAscii(record.item.Has(ItemMark::Values) ? std::string(value.low) : value.Pack()));
    }
    return values;
}

bool RestrictionSets::ShareNoRange(const Values& a, const Values& b) {
    return std::all_of(a.ranges.begin(), a.ranges.end(), [&](const RestrictionValue& value) {
        return std::all_of(b.ranges.begin(), b.ranges.end(),
                           [&](const RestrictionValue& other) { return AreApart(value, other); });
    });
}

bool RestrictionSets::AreDisjoint(uint16_t a, uint16_t b) {
    // The second call may insert into sets_ while first is still in use. This works because a
    // std::map leaves references to its elements valid on insertion.
    const Values &first = Of(a), &second = Of(b);
    if (first.kind != second.kind || first.texts.empty() || second.texts.empty()) return false;
    // Two lists of excluded values both leave room for everything else, so they cannot prove
    // anything.
    if (!first.areIncluded && !second.areIncluded) return false;
    const bool bothIncluded = first.areIncluded && second.areIncluded;
    if (first.kind == static_cast<uint8_t>(ItemMark::Ranges)) return bothIncluded && ShareNoRange(first, second);

    const Values& included = first.areIncluded ? first : second;
    const Values& others = first.areIncluded ? second : first;
    // Two included lists are disjoint when no value is in both. With one excluded list, each
    // included value must be among the excluded ones: included {a, b} against excluded {a, b, c}
    // is disjoint, against excluded {a} it is not.
    return std::all_of(included.texts.begin(), included.texts.end(),
                       [&](const std::string& value) { return others.texts.contains(value) != bothIncluded; });
}

bool RestrictionSets::AreDisjoint(uint16_t item, const SyntaxObject& initiator) {
    if (initiator.flags.IsType()) return tree_.Type(initiator.value) && AreDisjoint(item, initiator.value);
    const Values& values = Of(item);
    const std::string begin = LowerAscii(LocalText::Read(tree_.Text(Pool::Syntax, initiator.value)).text);
    const bool areValues = values.areIncluded && values.kind == static_cast<uint8_t>(ItemMark::Values);
    if (!areValues || values.texts.empty() || initiator.flags.IsVariable() || begin.empty()) return false;
    return std::none_of(values.texts.begin(), values.texts.end(), [&](std::string_view value) {
        // Only the shorter length is compared, since either text may continue into the other. The
        // value "AB" and the initiator "ABC" agree in "ab", so they are not disjoint.
        const size_t shared = std::min(value.size(), begin.size());
        return value.substr(0, shared) == begin.substr(0, shared);
    });
}

}  // namespace weft::treestore
