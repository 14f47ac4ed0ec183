/*
 * Turns a name in a rule that denotes nothing into a text for people, telling what is wrong and,
 * where it can, what to write instead. The functions for parts, cards and maps try one explanation
 * after another and return the first that applies, so the order of the tests decides what a person
 * reads. They share a search that goes down a type breadth first and a ranking of names by
 * `LettersBetween`. The compilation is only read.
 */
#include "design/mapcheck/names_that_fit.h"

#include <algorithm>

#include "design/compiler/model/type_names.h"
#include "design/mapcheck/findings.h"
#include "formats/opcodes.h"
#include "host/similar_names.h"

namespace weft::mapcheck {
namespace {

using compiler::Compilation;

// Gives the direct parts: partitions by following the sibling links, or components in their order.
// A type used by two components comes twice, and an item without partitions gives an empty list.
std::vector<TypeId> PartTypes(const Compilation& c, TypeId type) {
    std::vector<TypeId> parts;
    const TypeRecord& record = c.types[type].record;
    if (c.types[type].Is(TypeClass::Partitioned)) {
        for (TypeId part = record.firstSubtype; part != kNoType; part = c.types[part].record.nextSibling)
            parts.push_back(part);
    } else if (record.IsGroup()) {
        for (size_t i = 0; i < record.group.componentCount; ++i) {
            const TypeId part = c.components[record.group.firstComponent + i].type;
            if (part != kNoType) parts.push_back(part);
        }
    }
    return parts;
}

std::string WithoutIndex(std::u16string_view name) {
    return ToUtf8(name.substr(0, name.find(u'[')));
}

/// For a function's name without its arguments in brackets; else empty.
std::u16string WhyNotAFunction(std::string_view name) {
    const std::string_view word = name.substr(0, name.find(' '));
    const auto* const function = std::ranges::find(kOpcodes, word, &OpcodeInfo::Keyword);
    // An opcode's keyword may be empty, which an empty word would match.
    if (word.empty() || function == std::end(kOpcodes)) return {};
    return FormatTemplate(Text("IsFunction"), word, function->operands == 0 ? "" : "...");
}

/// What other languages write for texts and for nothing.
std::u16string WhyNotAName(std::u16string_view name) {
    constexpr std::u16string_view kBefore = u"'\u2018\u201C\u201E\u00AB", kBehind = u"'\u2019\u201D\u201C\u00BB";
    const auto isOneOf = [](std::u16string_view marks, char16_t c) { return marks.find(c) != marks.npos; };
    // Two characters at least, so that a lone quote is not taken for both marks. Any opening mark
    // goes with any closing one; they need not be a pair.
    if (name.size() > 1 && isOneOf(kBefore, name.front()) && isOneOf(kBehind, name.back()))
        return FormatTemplate(Text("SingleQuotes"), name.substr(1, name.size() - 2));
    return EqualFolded(name, u"NULL") ? FormatTemplate(Text("NoNull"), name) : std::u16string();
}

}  // namespace

std::vector<std::string> PartsOf(const Compilation& c, TypeId type) {
    std::vector<std::string> names;
    for (const TypeId part : PartTypes(c, type)) names.push_back(c.types[part].name);
    return names;
}

// Goes breadth first, so the way found has the fewest steps. Each step puts its name in front:
// from Order, Line gives "Line:" and its part Price gives "Price:Line:", to which the caller adds
// what stands for Order.
std::string WayTo(const Compilation& c, TypeId type, std::string_view name) {
    constexpr size_t kMostTypes = 2000;
    struct Step {
        TypeId type;
        std::string way;
    };
    std::vector<Step> steps = {{type, ""}};
    ById<TypeId, bool> isKnown(c.types.size());
    for (size_t i = 0; i < steps.size() && i < kMostTypes; ++i) {
        // A copy, since `push_back` below may move the steps.
        const Step around = steps[i];
        const std::string_view relation = c.types[around.type].Is(TypeClass::Partitioned) ? "<>" : ":";
        for (const TypeId part : PartTypes(c, around.type)) {
            // A type that holds itself, directly or further down, would otherwise be queued again
            // and again.
            if (isKnown[part]) continue;
            isKnown[part] = true;
            const std::string way = c.types[part].name + std::string(relation) + around.way;
            if (c.types[part].name == name) return way;
            steps.push_back({part, way});
        }
    }
    return {};
}

// Follows a chain of single items down and writes it in reverse. A group whose one component is
// Text gives "Text:"; if Text is a partitioned item, a write goes on to its first partition and
// gives "Quoted<>Text:", while a read stops at Text. A plain item gives an empty way too, just
// like a failure.
std::string WayToValue(const Compilation& c, TypeId type, ValueUse use) {
    constexpr int kDeepest = 16;  // a group may hold one of its own kind
    std::string way;
    for (int depth = 0; depth < kDeepest; ++depth) {
        const TypeRecord& around = c.types[type].record;
        const bool isPartitioned = c.types[type].Is(TypeClass::Partitioned);
        if (!around.IsGroup() && (!isPartitioned || use == ValueUse::Read)) return way;
        // One component is not enough: it must also occur once at most, or the way would not say
        // which occurrence is meant.
        const bool holdsOne = !isPartitioned && around.group.componentCount == 1 &&
                              c.components[around.group.firstComponent].maximum == 1;
        const std::vector<TypeId> parts = PartTypes(c, type);
        if (parts.empty() || (!holdsOne && !(isPartitioned && use == ValueUse::Written))) return {};
        type = parts.front();
        way.insert(0, c.types[type].name + (isPartitioned ? "<>" : ":"));
    }
    return {};
}

// Of names equally near the first wins. An empty list gives `end`, which must be tested before
// `found` is read.
std::string Closest(const std::vector<std::string>& names, std::string_view name) {
    const auto found =
        std::ranges::min_element(names, {}, [name](const auto& other) { return LettersBetween(other, name); });
    return found != names.end() && IsLike(*found, name) ? *found : std::string();
}

// Up to 12 names come in their own order. From 13 on the six nearest to `name` are shown, nearest
// first, followed by " and others"; the stable sort keeps equally near ones in their order.
std::string List(const std::vector<std::string>& names, std::string_view name) {
    constexpr size_t kMostNames = 12;
    std::vector<std::string> shown = names;
    const bool isLong = names.size() > kMostNames;
    if (isLong) {
        std::ranges::stable_sort(shown, {}, [name](const std::string& other) { return LettersBetween(other, name); });
        shown.resize(kMostNames / 2);
    }
    std::string list;
    for (const std::string& next : shown) list += (list.empty() ? "" : ", ") + next;
    return isLong ? list + " and others" : list;
}

std::string FullNameOf(const compiler::SourceTree& tree, uint16_t type) {
    const std::string full = ToUtf8(tree.FullName(type));
    return full.substr(0, full.rfind(' '));
}

namespace {

/// The group's components of that name; their types have others around them.
std::vector<std::string> FullNamesOf(const Compilation& c, TypeId within, const std::string& name) {
    std::vector<std::string> names;
    const GroupFields& group = c.types[within].record.group;
    for (size_t i = 0; c.types[within].Is(TypeClass::Group) && i < group.componentCount; ++i) {
        const TypeId number = c.components[group.firstComponent + i].type;
        const compiler::CompiledType& type = c.types[number];
        if (number != kNoType && type.name == name) names.push_back(FullNameOf(*type.tree, type.source));
    }
    return names;
}

}  // namespace

std::u16string WhyUnknownPart(const Compilation& c, TypeId within, std::u16string_view outer,
                              std::u16string_view wide) {
    if (wide.find(kNoBreakSpace) != wide.npos) return Text("NoBreakSpace");
    const std::string name = WithoutIndex(wide);
    const std::string& around = c.types[within].name;
    const std::vector<std::string> parts = PartsOf(c, within);
    const bool isPartitioned = c.types[within].Is(TypeClass::Partitioned);
    const auto indexed = compiler::SplitIndex(wide);
    // An index that cannot be split and the occurrence number 0 both pick nothing. The index is
    // blamed only if the name without it is one of the parts.
    const bool isNoIndex = !indexed || (indexed->step.pick == Pick::Numbered && indexed->step.occurrence == 0);
    if (isNoIndex && std::ranges::find(parts, name) != parts.end()) return Text("WrongIndex");
    // Must come before the plain match below, which would hold for these names too and only say
    // that it is a component.
    if (const std::vector<std::string> several = FullNamesOf(c, within, name); !isPartitioned && several.size() > 1)
        return FormatTemplate(Text("SeveralParts"), around, List(several, ""));
    if (std::ranges::find(parts, name) != parts.end())
        return FormatTemplate(Text(isPartitioned ? "IsPartition" : "IsComponent"), name, around);
    // `WayTo` would find direct parts as well; those have returned above, so what it finds here
    // lies deeper. With "Price:Line:" and `outer` "Order" the text shows "Price:Line:Order".
    if (const std::string way = WayTo(c, within, name); !way.empty())
        return FormatTemplate(Text("IsDeeper"), name, around, way + ToUtf8(outer));
    if (std::u16string reason = WhyNotAFunction(name); !reason.empty()) return reason;
    if (parts.empty()) return FormatTemplate(Text("HasNoParts"), name, around);
    return FormatTemplate(Text(isPartitioned ? "NoSuchPartition" : "NoSuchPart"), name, around, List(parts, name));
}

std::u16string WhyUnknownCard(const Compilation& c, uint16_t map, std::u16string_view wide, bool wantsOutput) {
    if (wide.find(kNoBreakSpace) != wide.npos) return Text("NoBreakSpace");
    const std::string name = WithoutIndex(wide);
    // Without a dot `rfind` gives npos, and adding 1 wraps to 0, so `last` is the whole name.
    const std::string_view last = std::string_view(name).substr(name.rfind('.') + 1);  // where "." stands for ":"
    std::vector<std::string> cards;
    for (const compiler::CompiledCard& card : c.cards) {
        if (card.map != map || (wantsOutput && card.record.IsInput())) continue;
        cards.push_back(ToUtf8(card.name));
        std::string way = WayTo(c, card.record.type, last);
        if (last.size() != name.size() && last == cards.back()) {
            // The dotted name ends in the card itself: "Price.Line.Order" with a card Order gives
            // "Price:Line:", and the card's name follows below. This replaces what `WayTo` found.
            way = name.substr(0, name.size() - last.size());
            std::ranges::replace(way, '.', ':');
        }
        if (!way.empty())
            return FormatTemplate(Text(wantsOutput ? "NeedsOutputCard" : "NeedsCard"), name, way + cards.back());
    }
    if (!wantsOutput) {
        if (std::u16string reason = WhyNotAName(wide); !reason.empty()) return reason;
        if (std::u16string reason = WhyNotAFunction(name); !reason.empty()) return reason;
    }
    return FormatTemplate(Text(wantsOutput ? "NoOutputCard" : "NoCard"), name, c.maps[map].name, List(cards, name));
}

// The nearest name may be a map or a function. Maps stand first in `all`, so on a tie a map is
// offered.
std::u16string WhyUnknownMap(const std::vector<std::string>& maps, const std::string& caller,
                             std::u16string_view wide) {
    const std::string name = ToUtf8(wide);
    std::vector<std::string> all = maps;
    std::erase(all, caller);  // would call itself without end
    for (const OpcodeInfo& function : kOpcodes) {
        if (!function.Keyword().empty()) all.emplace_back(function.Keyword());
    }
    if (const std::string closest = Closest(all, name); !closest.empty())
        return FormatTemplate(Text("MeantMap"), name, closest);
    return FormatTemplate(Text("UnknownMap"), name, List(maps, name));
}

}  // namespace weft::mapcheck
