#include "design/treestore/analysis/restriction_sets.h"

#include <algorithm>
#include <charconv>
#include <set>
#include <string>

#include "design/treestore/new_texts.h"
#include "design/treestore/restriction_value.h"
#include "host/texts.h"

namespace weft::treestore {

namespace {

/// What an item's restriction values say about its data.
struct ValueSet {
    bool isIncluded = false;  ///< else these are the values that it must not have
    uint8_t kind = 0;
    std::vector<RestrictionValue> values;
};

ValueSet ReadValues(const Tree& tree, uint16_t item) {
    const TypeRecord& record = tree.types[item];
    ValueSet set{record.restrictionMode.Has(RestrictionMode::Included),
                 static_cast<uint8_t>(record.item.bits & kRestrictionKindBits)};
    const std::vector<Restriction>* restrictions = tree.RestrictionsOf(item);
    if (!restrictions) return set;
    for (const Restriction& restriction : *restrictions) {
        set.values.push_back(RestrictionValue::Read(tree.Text(Pool::Restrictions, restriction.value)));
    }
    return set;
}

std::set<std::string> TextsOf(const ValueSet& set) {
    std::set<std::string> texts;
    for (const RestrictionValue& value : set.values) texts.insert(LowerAscii(value.Pack()));
    return texts;
}

/// As numbers when both are some, else as texts.
bool IsLess(std::string_view a, std::string_view b) {
    const auto read = [](std::string_view text, double& number) {
        return std::from_chars(text.data(), text.data() + text.size(), number).ptr == text.data() + text.size();
    };
    double x = 0, y = 0;
    return read(a, x) && read(b, y) ? x < y : a < b;
}

bool AreApart(const RestrictionValue& a, const RestrictionValue& b) {
    const auto end = [](const RestrictionValue& value) { return value.high.empty() ? value.low : value.high; };
    return IsLess(end(a), b.low) || IsLess(end(b), a.low);
}

bool ShareNoRange(const ValueSet& a, const ValueSet& b) {
    return std::all_of(a.values.begin(), a.values.end(), [&](const RestrictionValue& value) {
        return std::all_of(b.values.begin(), b.values.end(),
                           [&](const RestrictionValue& other) { return AreApart(value, other); });
    });
}

}  // namespace

bool AreDisjoint(const Tree& tree, uint16_t a, uint16_t b) {
    const ValueSet first = ReadValues(tree, a), second = ReadValues(tree, b);
    if (first.kind != second.kind || first.values.empty() || second.values.empty()) return false;
    if (!first.isIncluded && !second.isIncluded) return false;
    const bool bothIncluded = first.isIncluded && second.isIncluded;
    if (first.kind == static_cast<uint8_t>(ItemMark::Ranges)) return bothIncluded && ShareNoRange(first, second);

    const std::set<std::string> included = TextsOf(first.isIncluded ? first : second);
    const std::set<std::string> others = TextsOf(first.isIncluded ? second : first);
    return std::all_of(included.begin(), included.end(),
                       [&](const std::string& value) { return others.contains(value) != bothIncluded; });
}

bool AreDisjoint(const Tree& tree, uint16_t item, const SyntaxObject& initiator) {
    if (initiator.flags.IsType()) return tree.Type(initiator.value) && AreDisjoint(tree, item, initiator.value);
    const ValueSet set = ReadValues(tree, item);
    const std::string_view begin = LocalText::Read(tree.Text(Pool::Syntax, initiator.value)).text;
    const bool areValues = set.isIncluded && set.kind == static_cast<uint8_t>(ItemMark::Values);
    if (!areValues || set.values.empty() || initiator.flags.IsVariable() || begin.empty()) return false;
    return std::none_of(set.values.begin(), set.values.end(), [&](const RestrictionValue& value) {
        const size_t shared = std::min(value.low.size(), begin.size());
        return EqualFolded(value.low.substr(0, shared), begin.substr(0, shared));
    });
}

}  // namespace weft::treestore
