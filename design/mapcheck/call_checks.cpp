/*
 * Goes through the collected calls twice: first each is held against the record of the map it
 * calls, then all of them together are searched for a map that comes back to itself. Findings
 * leave through the reporter with the caller's number and the order of the call, which lets them
 * be sorted among others later. The compilation and the calls are held by reference and must
 * outlive the object. Nothing is changed in them, and a run reports at most one circle.
 */
#include "design/mapcheck/call_checks.h"

#include <algorithm>
#include <optional>

#include "design/mapcheck/names_that_fit.h"

namespace weft::mapcheck {

void CallChecks::Run() const {
    for (const RuleCall& call : calls_) Check(call);
    FindCircle();
}

// The checks do not exclude one another: a call can be told for its outputs, its number of
// arguments and several single arguments.
void CallChecks::Check(const RuleCall& call) const {
    const MapRecord& called = c_.maps[call.called].record;
    const auto report = [&](Message message, std::u16string text, std::u16string reason) {
        report_(call.caller, {.message = message,
                              .text = std::move(text),
                              .object = call.object,
                              .rule = call.rule,
                              .name = call.map,
                              .passage = call.passage,
                              .reason = std::move(reason),
                              .order = call.order});
    };
    // A map without any output is reported as well as one with several.
    if (called.outputCount != 1)
        report(Message::NotOneOutput,
               FormatTemplate(Text(Message::NotOneOutput), NameOf(call.caller), call.object, call.map),
               FormatTemplate(Text("Outputs"), call.map, called.outputCount));
    if (call.arguments.size() != called.inputCount) {
        std::vector<std::string> cards;
        for (const CardId card : called.Inputs()) cards.push_back(ToUtf8(c_.cards[card].name));
        report(Message::ArgumentCount,
               FormatTemplate(Text(Message::ArgumentCount), NameOf(call.caller), call.object, call.map,
                              call.arguments.size(), called.inputCount),
               FormatTemplate(Text("Arguments"), call.map, List(cards, ""), call.arguments.size()));
    }
    // Pairs up only what both sides have: three arguments for two inputs give two comparisons, and
    // the third is left to the count above.
    for (size_t i = 0; i < call.arguments.size() && i < called.inputCount; ++i) CheckArgument(call, i);
}

// `index` counts from 0 and must lie within both the arguments and the inputs; the texts count
// from 1.
void CallChecks::CheckArgument(const RuleCall& call, size_t index) const {
    const compiler::CompiledCard& card = c_.cards[c_.maps[call.called].record.Inputs()[index]];
    const MapCall::Argument& argument = call.arguments[index];
    const ObjectDescriptor &given = argument.type, wanted = DescribeType(c_, card.record.type);
    // A card without a type, or an argument whose type is not known or is nothing, gives no ground
    // for a comparison.
    if (card.record.type == kNoType || given.kind == OperandClass::Unknown || given.kind == OperandClass::Nothing)
        return;
    // With the same format Kind() decides; with different formats it is enough that `itemKind`
    // agrees.
    const bool isSameItem =
        given.itemFormat == wanted.itemFormat ? given.Kind() == wanted.Kind() : given.itemKind == wanted.itemKind;
    // A group whose type is not known passes for any group.
    const bool isSameGroup = given.type == kNoType || given.type == wanted.type;
    if (given.kind == wanted.kind && (given.IsItem() ? isSameItem : isSameGroup)) return;
    const Message message = wanted.IsGroup() ? Message::WrongGroup : Message::WrongItem;
    std::u16string reason =
        FormatTemplate(Text("CallArgument"), argument.text, Tell(c_, given), card.name, call.map, Tell(c_, wanted));
    // When a way leads from the given group to the wanted type, the reason also proposes the
    // argument with that way in front of it.
    const std::string way =
        given.IsGroup() && given.type != kNoType ? WayTo(c_, given.type, c_.types[wanted.type].name) : "";
    if (!way.empty()) reason += u' ' + FormatTemplate(Text("WriteWay"), way + ToUtf8(argument.text));
    report_(call.caller,
            {.message = message,
             .text = FormatTemplate(Text(message), NameOf(call.caller), call.object, index + 1, call.map, index + 1),
             .object = call.object,
             .rule = call.rule,
             .name = argument.text,
             .passage = argument.passage,
             .reason = std::move(reason),
             .order = call.order});
}

// First strikes out maps that cannot be in a circle, then looks from each one left for the
// shortest way back to itself.
void CallChecks::FindCircle() const {
    std::vector<std::vector<uint16_t>> callers(c_.maps.size()), calls(c_.maps.size());
    for (const RuleCall& call : calls_) {
        // A pair of caller and called is entered once, however many calls there are between them.
        // The counts below rely on it, as each pair is taken off once.
        if (std::ranges::find(callers[call.called], call.caller) != callers[call.called].end()) continue;
        callers[call.called].push_back(call.caller);
        calls[call.caller].push_back(call.called);
    }
    // Maps that nothing but other maps without a circle is called by cannot be in one.
    std::vector<size_t> open(c_.maps.size());
    std::vector<uint16_t> clear;
    for (size_t i = 0; i < open.size(); ++i) {
        open[i] = callers[i].size();
        if (open[i] == 0) clear.push_back(static_cast<uint16_t>(i));
    }
    // `clear` grows while it is read, hence the index. With A calling B, and B and C calling each
    // other, A is cleared, B falls from 2 to 1, and B and C remain.
    for (size_t i = 0; i < clear.size(); ++i) {
        for (const uint16_t called : calls[clear[i]]) {
            if (--open[called] == 0) clear.push_back(called);
        }
    }
    // What is left is in a circle or is called, perhaps through others, from one.
    for (size_t node = 0; node < open.size(); ++node) {
        if (open[node] == 0) continue;
        std::vector<std::optional<uint16_t>> cameFrom(open.size());  // on the shortest ways from the map
        std::vector<uint16_t> reached = {static_cast<uint16_t>(node)};
        for (size_t i = 0; i < reached.size(); ++i) {
            for (const uint16_t called : calls[reached[i]]) {
                if (cameFrom[called]) continue;
                cameFrom[called] = reached[i];
                reached.push_back(called);
            }
        }
        // Not reached again, so the map is only called from a circle and is not part of one.
        if (!cameFrom[node]) continue;
        // A caller that the map itself can reach closes a circle. One exists, since `cameFrom` of
        // the map was set by such a caller.
        const auto referrer = std::ranges::find_if(
            callers[node], [&](uint16_t caller) { return caller == node || cameFrom[caller].has_value(); });
        std::u16string way = NameOf(static_cast<uint16_t>(node));
        // Built from the end: for A > B > C > A it puts C, then B, before the last A, and the
        // first A is added below. A map that calls itself skips the loop and gives A > A.
        for (uint16_t at = *cameFrom[node]; at != node; at = *cameFrom[at]) way = NameOf(at) + u" > " + way;
        way = NameOf(static_cast<uint16_t>(node)) + u" > " + way;
        const auto call = std::ranges::find_if(
            calls_, [&](const RuleCall& next) { return next.called == node && next.caller == *referrer; });
        report_(call->caller, {.message = Message::Circular,
                               .text = FormatTemplate(Text(Message::Circular), NameOf(static_cast<uint16_t>(node)),
                                                      NameOf(*referrer)),
                               .object = call->object,
                               .rule = call->rule,
                               .name = call->map,
                               .passage = call->passage,
                               .reason = FormatTemplate(Text("Circle"), way, NameOf(static_cast<uint16_t>(node))),
                               .order = call->order});
        // Stops at the first circle, the one found from the lowest map number.
        return;
    }
}

}  // namespace weft::mapcheck
