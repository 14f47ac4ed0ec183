/*
 * Hands out the stored parsed form of a component's rule, and checks the object names in a parsed
 * rule against the tree. For a check, a resolver goes over the parsed form and reports its first
 * failure as a path with a span inside it. That path lacks the rule's blanks and holds single
 * signs for some words, so PlacesOf, with LengthOf for each sign, maps it back onto the rule text,
 * and TestRuleEx turns the span into text positions. The narrow entry converts its text and runs
 * the wide one.
 */
#include <algorithm>
#include <vector>

#include "design/ruleparse/ruleparse.h"
#include "design/treestore/tree/rule_names.h"
#include "design/treestore/tree/stored_rule.h"
#include "host/blocks.h"
#include "host/texts.h"

using namespace weft;
using namespace weft::treestore;

namespace {

/// How many characters of the rule stand for one of a path; 0: others.
size_t LengthOf(char16_t sign, std::u16string_view rule) {
    constexpr char16_t kIn = u'\x01', kPartition = u'>';
    if (rule.starts_with(sign)) return 1;
    // For other signs the word is empty, which matches with size 0, so the answer is still 0. A
    // '>' may stand in the rule as ">" (1) or "<>" (2).
    const std::u16string_view word = sign == kIn ? u"IN" : sign == kPartition ? u"<>" : u"";
    return EqualFolded(rule.substr(0, word.size()), word) ? word.size() : 0;
}

/// Where the characters of a path stand in the rule from `start` on, as the parser leaves out blanks; empty when the
/// path is not there.
std::vector<size_t> PlacesOf(std::u16string_view path, std::u16string_view rule, size_t start) {
    std::vector<size_t> places;
    for (size_t at = start; const char16_t sign : path) {
        // Blanks are skipped only after the first match, so the path must begin at `start` itself:
        // "A>B" in "x = A <> B" from 4 gives 4, 6, 9. The clamp keeps substr in range when nothing
        // but blanks follows.
        if (!places.empty()) at = std::min(rule.find_first_not_of(u" \t\r\n", at), rule.size());
        const size_t length = LengthOf(sign, rule.substr(at));
        if (length == 0) return {};
        places.push_back(at);
        at += length;
    }
    return places;
}

}  // namespace

extern "C" {

uint16_t GetParsedRule(TypeTreeHandle handle, uint16_t group, uint16_t position, uint8_t** output) {
    // Cleared before the lookups, so a failed one leaves null.
    if (output) *output = nullptr;
    return WithType(handle, Access::Read, group, [&](Tree& tree, uint16_t index) -> uint16_t {
        const std::vector<uint16_t> components = tree.ComponentsOf(index);
        if (!output || position >= components.size()) return 0;
        const uint16_t id = tree.components[components[position]].rule;
        const StoredRule rule = StoredRule::Read(tree.Text(Pool::Rules, id));
        if (!rule.IsComplete()) return 0;
        Block block = Block::CopyOf(rule.code.data(), rule.code.size());
        *output = static_cast<uint8_t*>(block.Release());
        return static_cast<uint16_t>(rule.code.size());
    });
}

uint16_t TestRuleEx(TypeTreeHandle handle, RuleTestRecordEx* test) {
    if (!test) return 0;
    return WithTree(handle, Access::Read, [&](Tree& tree) -> uint16_t {
        constexpr uint16_t kNoParsedRule = 1;
        test->wErrorStart = 0;
        test->wErrorEnd = 0;
        if (!test->lpbyParsedRule) return kNoParsedRule;
        if (test->hType == 0 || !tree.Type(test->hType - 1u)) return 0;
        RuleNameResolver resolver(tree, test->hType - 1, test->wComponent);
        resolver.Resolve(RuleBytes(reinterpret_cast<const ParsedRule*>(test->lpbyParsedRule)));
        const RuleNameResolver::Failure& failure = resolver.FirstFailure();
        if (resolver.Ok()) return 0;
        const std::u16string_view rule = TextView(test->lpszRule);
        std::vector<size_t> places;
        for (size_t start = 0; start < rule.size() && places.empty(); ++start)
            places = PlacesOf(failure.path, rule, start);
        // The span counts characters of the path, its end exclusive. Span 2 to 3 of "A:B" in "x =
        // A : B" (places 4, 6, 8) becomes 8 to 9. A path that was not found has no places, and
        // both positions stay 0.
        if (failure.begin < failure.end && failure.end <= places.size()) {
            test->wErrorStart = static_cast<uint16_t>(places[failure.begin]);
            test->wErrorEnd = static_cast<int16_t>(places[failure.end - 1] + 1);
        }
        return static_cast<uint16_t>(failure.error);
    });
}

/// Without the place of the faulty name.
uint16_t TestRule(TypeTreeHandle handle, RuleTestRecord* test) {
    if (!test) return 0;
    // Must outlive the call below, as `wide` only points to its characters.
    const std::u16string rule = ToUtf16(TextView(test->lpszRule));
    RuleTestRecordEx wide{rule.c_str(), test->lpbyParsedRule, test->hType, test->wComponent};
    return TestRuleEx(handle, &wide);
}

}  // extern "C"
