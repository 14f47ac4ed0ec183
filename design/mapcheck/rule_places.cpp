/*
 * Judges from the tree of an output's objects where a rule can still go and which objects form a
 * series. WhyNoRule looks below the object, then climbs towards the root and answers with the
 * first obstacle it meets. IsSeries weighs a component's maximum against the numbers used beside
 * the object, and SeriesAround puts that question to one ancestor after the other. The tree and
 * the compilation are only read.
 */
#include "design/mapcheck/rule_places.h"

#include <algorithm>

#include "design/compiler/model/type_names.h"
#include "design/mapcheck/findings.h"

namespace weft::mapcheck {

using compiler::Compilation;
using compiler::ObjectNode;

namespace {

bool HasRuleBelow(const ObjectNode& node) {
    return std::ranges::any_of(node.children,
                               [](const auto& child) { return child->rule != 0 || HasRuleBelow(*child); });
}

}  // namespace

// `component` counts from 1 within the parent's group: with firstComponent 40 and component 3,
// this reads components[42]. It must not be 0, which the callers here test first.
int32_t MaximumOf(const Compilation& c, const ObjectNode& object) {
    const size_t first = c.types[object.parent->type].record.group.firstComponent;
    return c.components[first + object.component - 1u].maximum;
}

std::u16string WhyNoRule(const Compilation& c, const ObjectNode& node) {
    const auto nameOf = [&c](const ObjectNode& object) -> const std::string& { return c.types[object.type].name; };
    if (node.rule != 0) return FormatTemplate(Text("TwoRules"), nameOf(node));
    if (HasRuleBelow(node)) return FormatTemplate(Text("RuleBelow"), nameOf(node));
    for (const ObjectNode* part = &node; part->parent; part = part->parent) {
        const ObjectNode& around = *part->parent;
        if (around.rule != 0) return FormatTemplate(Text("RuleAbove"), nameOf(around));
        if (part->component != 0) {
            const int32_t maximum = MaximumOf(c, *part);
            // Neither 0 nor kBehindAll is a number to compare, and a maximum of 0 sets no limit.
            // With a maximum of 3, number 4 is refused.
            const bool isNumbered = part->occurrence != 0 && part->occurrence != ObjectNode::kBehindAll;
            if (isNumbered && maximum != 0 && part->occurrence > maximum)
                return FormatTemplate(Text("IndexTooHigh"), nameOf(*part), maximum);
        }
        const bool isChoice = c.types[around.type].record.group.flags.Has(GroupFlag::Choice) && part->component != 0;
        for (const auto& other : around.children) {
            // HasRuleBelow leaves out the node it is given, so that node's own rule is tested
            // separately. Further objects of the same component are not in the way.
            if (isChoice && other->component != part->component && (other->rule != 0 || HasRuleBelow(*other)))
                return FormatTemplate(Text("OtherAlternative"), nameOf(around), nameOf(*other));
        }
    }
    return {};
}

bool IsSeries(const Compilation& c, const ObjectNode& object) {
    if (object.component == 0 || object.occurrence != 0) return false;
    const int32_t maximum = MaximumOf(c, object);
    if (maximum <= 1) return maximum == 0;
    // Those before the highest number have their places, with rules or without.
    int32_t highest = 0, behindAll = 0;
    for (const auto& other : object.parent->children) {
        if (other->component != object.component) continue;
        if (other->occurrence == ObjectNode::kBehindAll)
            behindAll = 1;
        else if (other->occurrence <= maximum)
            highest = std::max<int32_t>(highest, other->occurrence);
    }
    // With a maximum of 5, a highest number of 4 leaves one place, so there is no series. A
    // highest number of 3 leaves two, or one if an object behind all is there.
    return maximum - highest - behindAll != 1;
}

const ObjectNode* SeriesAround(const Compilation& c, const ObjectNode& node) {
    for (const ObjectNode* around = node.parent; around; around = around->parent) {
        const ObjectNode* series = around;
        while (series->parent && series->component == 0) series = series->parent;
        // A component 0 has no maximum to look up, so `series` has climbed to the nearest
        // component, which may lie above `around`.
        if (!c.types[around->type].Is(TypeClass::Partitioned) && series->parent && IsSeries(c, *series)) return series;
    }
    return nullptr;
}

}  // namespace weft::mapcheck
