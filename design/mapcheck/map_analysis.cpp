/*
 * Compiles the cards of a map and of the maps that its rules call, and turns what is wrong with
 * cards, rules, references and audits into findings. Run numbers the first map 0 and goes through
 * the list of maps, which grows while rules are read, since FindMap adds called maps to it.
 * CheckMap places each rule on an object of its output card and then checks its value, so the
 * object trees fill up rule by rule. What depends on the finished trees is held back until the
 * map's last rule, and calls between maps until the last map. The compiler state, the list of
 * known maps and the current order number are shared by these steps; the last one gives a finding
 * its place when Run sorts them.
 */
#include "design/mapcheck/map_analysis.h"

#include <algorithm>
#include <span>

#include "design/compiler/compiler.h"
#include "design/compiler/model/audits.h"
#include "design/compiler/model/cards.h"
#include "design/compiler/model/type_names.h"
#include "design/mapcheck/card_files.h"
#include "design/mapcheck/names_that_fit.h"
#include "design/mapcheck/rule_places.h"
#include "design/mapcheck/rule_series.h"
#include "design/mapcheck/several_values.h"
#include "design/ruleparse/ruleparse.h"
#include "formats/xml_type_info.h"
#include "host/threads.h"

namespace weft::mapcheck {
namespace {

using compiler::CompileError;
using compiler::ObjectNode;
using compiler::Owned;
using compiler::PathPart;

// Findings of one map stand in this order: cards, rules as the map has them, objects without a rule.
constexpr uint32_t kBeforeRules = 0, kBehindRules = UINT16_MAX;
// This limit holds for inputs and outputs apart: 360 of one kind pass, and the 361st brings a
// finding, though the cards behind it are opened like the others.
constexpr size_t kMostCards = 360;

/// ObjectNode::rule of an object that has one; its code is not wanted here.
constexpr uint16_t kHasRule = UINT16_MAX;

// Takes blanks and tabs from both ends but leaves line breaks. In a text of blanks alone the first
// search finds nothing, so the whole view is removed, and the second search's npos + 1 becomes 0,
// which gives an empty text.
std::u16string Trimmed(const char16_t* text) {
    constexpr std::u16string_view kSpace = u" \t";
    std::u16string_view view = TextView(text);
    view.remove_prefix(std::min(view.find_first_not_of(kSpace), view.size()));
    return std::u16string(view.substr(0, view.find_last_not_of(kSpace) + 1));
}

// The outermost name, which is that of the card: `Field:Group:Card` gives `Card`, and so does
// `Part<>Card`. Without a separator npos + 1 is 0 and the whole text is the name.
std::u16string_view LastName(std::u16string_view object) {
    return object.substr(object.find_last_of(u":> ") + 1);
}

/// Whether `a` stands in front of `b`, or one of them around the other.
bool StandsBefore(const ObjectNode& a, const ObjectNode& b) {
    // Parents are put in front, so that a way begins with the card's own object and two ways can
    // be compared from the top.
    const auto wayTo = [](const ObjectNode* node) {
        std::vector<const ObjectNode*> way;
        for (; node; node = node->parent) way.insert(way.begin(), node);
        return way;
    };
    // Both nodes must be in the tree of one card. Otherwise the ways would differ at index 0,
    // where there is no parent whose children could be searched below.
    const std::vector<const ObjectNode*> first = wayTo(&a), second = wayTo(&b);
    size_t i = 0;
    while (i < first.size() && i < second.size() && first[i] == second[i]) ++i;
    // One way is the beginning of the other, so the nodes are the same or one lies in the other.
    // CheckMap then reports nothing.
    if (i == first.size() || i == second.size()) return true;
    const auto& siblings = first[i]->parent->children;
    const auto placeOf = [&siblings](const ObjectNode* node) {
        return std::ranges::find(siblings, node, [](const auto& child) { return child.get(); });
    };
    // At the first difference both nodes have the same parent, and their places among its children
    // decide for whatever lies below them.
    return placeOf(first[i]) < placeOf(second[i]);
}

/// How far the steps of a reference lead from the card's object: those further in need not have a place.
const ObjectNode& DeepestOnWay(const ObjectNode& card, std::span<const ObjectStep> steps) {
    // Nodes are looked up and not added, so the answer depends on which rules were placed before
    // the call. CheckMap therefore asks after its last rule.
    const ObjectNode* deepest = &card;
    // The first step is the card itself, which `deepest` already stands for. There must be at
    // least that one step.
    for (const ObjectStep& step : steps.subspan(1)) {
        // Without an index the step's occurrence is 0, and the first child of the type will do.
        // Pick::First asks for occurrence 1 instead.
        const unsigned wanted = step.pick == Pick::First ? 1 : step.occurrence;
        const auto next = std::ranges::find_if(deepest->children, [&](const auto& child) {
            return child->type == step.Type() && (wanted == 0 || child->occurrence == wanted);
        });
        if (next == deepest->children.end()) break;
        deepest = next->get();
    }
    return *deepest;
}

/// What stands behind a name in the path of an object, and around it therefore.
std::u16string_view Around(std::u16string_view path, std::u16string_view name) {
    // Goes from part to part, with `:` or `<` as the end of one. In `A:B[2]:C` the name `B`
    // matches the part `B[2]` without its index, and `C` is returned. A name in the last part
    // gives an empty view, as does one that is not there.
    for (size_t at = 0; at < path.size();) {
        const size_t end = std::min(path.find_first_of(u":<", at), path.size());
        const size_t next = std::min(path.find_first_not_of(u":<> ", end), path.size());
        const std::u16string_view part = path.substr(at, end - at);
        if (part == name || part.substr(0, part.find(u'[')) == name) return path.substr(next);
        at = next;
    }
    return {};
}

/// Whoever knows paths of JSON begins names with the card. Empty when that is not what is wrong with the name.
template <class Resolve>
std::u16string WhyFromTheTop(std::u16string_view name, Resolve&& resolve) {
    // Only names made of plain parts between colons can be turned round; partitions, and names
    // with `@`, a dot or a blank, are left to the other explanations.
    if (name.find(u':') == name.npos || name.find_first_of(u"<@. ") != name.npos) return {};
    std::u16string turned;
    // Takes the parts from the end: `Card:Group:Field` becomes `Field`, then `Field:Group`, then
    // `Field:Group:Card`. The search that finds no further colon sets `end` to 0 and so ends the
    // loop.
    for (size_t end = name.npos; end != 0;) {
        const std::u16string_view left = name.substr(0, end);
        const size_t colon = left.rfind(u':');
        turned.append(turned.empty() ? u"" : u":").append(left.substr(colon + 1));
        end = colon == left.npos ? 0 : colon;
    }
    // The turned name is proposed only if it resolves. A CompileError means that the order of the
    // parts was not the trouble, or not the only one.
    try {
        resolve(turned);
    } catch (const CompileError&) {
        return {};
    }
    return FormatTemplate(Text("FromTheTop"), turned);
}

}  // namespace

MapAnalysis::MapAnalysis(MapTable& maps, Findings& findings, const ProgressHook& progress, uint32_t platform,
                         const compiler::PoolExponents& exponents)
    : table_(maps), findings_(findings), progress_(progress), c_(platform, exponents) {}

// Can be told of a map that is not in the table: that gives one finding with the names there are,
// and nothing else is checked.
void MapAnalysis::Run(const std::u16string& map) {
    const std::optional<MapPlace> place = table_.Find(table_.First(), map);
    if (!place) {
        // Texts for the compiler's errors are found under the number of Message::Compiler plus the
        // status.
        const std::u16string text = Text(std::to_string(static_cast<uint16_t>(Message::Compiler) + kCompileNoMap));
        findings_.Add(
            {.message = Message::Compiler,
             .text = text + u"\r\n\t" + map,
             .map = map,
             .reason = FormatTemplate(Text("NoSuchMap"), map, List(MapTable::NamesIn(table_.First()), ToUtf8(map)))});
        return;
    }
    // The first map gets number 0, on which NameOf(0) and the audits rely. `known_` and `c_.maps`
    // share their index, so an entry must be added to both before anything else asks for a number.
    c_.MapNumber(map, table_.First().File());
    known_.push_back({*place});
    c_.maps[0].source = place->source->File();
    if (IsQRMMap(place->source->handle, place->number)) runtime_ = GetMapRuntime(place->source->handle, place->number);

    // The size is read anew in each round, because CheckMap may append called maps. That way maps
    // called by called maps are reached too, each of them once, and iterators into the list would
    // not do.
    for (size_t i = 0; i < c_.maps.size(); ++i) CheckMap(static_cast<uint16_t>(i));
    // Calls wait until the last map has been gone through, for only then is `calls_` complete.
    // Each one carries the order number of its rule.
    CallChecks(c_, calls_, [this](uint16_t caller, Finding finding) { Report(caller, std::move(finding)); }).Run();
    CheckAudits();
    // CheckAudits has moved the order number behind the rules. Findings on card files belong in
    // front of them, so it is set back.
    order_ = kBeforeRules;
    CheckCardFiles(*place, map, filesOfRules_, [this](Finding finding) { Report(0, std::move(finding)); });
    // Findings that were held back were added late, so the order in which they were added is not
    // the one in which they should stand.
    findings_.Sort();
}

// Fills in only what the finding leaves open. One that was built earlier and held back brings its
// own order number, which must not be replaced by that of the rule reached since; 0 stands for a
// number not set.
void MapAnalysis::Report(uint16_t map, Finding finding) {
    if (finding.map.empty()) finding.map = NameOf(map);
    if (finding.order == 0) finding.order = order_;
    findings_.Add(std::move(finding));
}

// -------------------------------------------------------------------------------------------------- maps and cards

std::optional<uint16_t> MapAnalysis::FindMap(uint16_t caller, const std::u16string& name) {
    // This refers to the source itself and not to the entry in `known_`, so it stays good when a
    // new entry makes that list grow.
    const compiler::MapSourceAt& source = *known_[caller].place.source;
    const std::optional<MapPlace> place = table_.Find(source, name);
    if (!place) return std::nullopt;
    // The compiler tells maps apart by name and file. A number that equals the size of `known_`
    // has just been given out, so the entry for it is added here to keep both lists in step.
    const uint16_t map = c_.MapNumber(name, source.File());
    if (map == known_.size()) {
        known_.push_back({*place});
        c_.maps[map].source = place->source->File();
    } else if (known_[map].place != *place && clashes_.insert({caller, name}).second) {
        // The number already belongs to a map from another place. The set of clashes lets this be
        // told once for each caller and name, however many rules make the call.
        const std::u16string text =
            Text(std::to_string(static_cast<uint16_t>(Message::Compiler) + kCompileMapTableFull));
        Report(caller,
               {.message = Message::Compiler,
                .text = text + u"\r\n\t" + name,
                .name = name,
                .reason = FormatTemplate(Text("TwoMaps"), name, known_[map].place.source->path, place->source->path)});
    }
    // The caller goes on to read the number and the types of the map's cards, so they must be
    // there when the number is returned.
    OpenCards(map);
    return map;
}

// Opens the cards of a map once: the mark is set before the work begins, so CheckMap finds nothing
// left to do for a map that a call has already opened.
void MapAnalysis::OpenCards(uint16_t map) {
    if (std::exchange(known_[map].isOpened, true)) return;
    const MapPlace place = known_[map].place;
    const MapSourceHandle source = place.source->handle;
    // A call can lead here from the middle of another map's rule. Findings on these cards get the
    // number of their own map, and the caller's is kept to be put back at the end. The map stands
    // in the upper 16 bits and the rule in the lower: rule 5 of map 2 has 2 * 65536 + 5 = 131077.
    const uint32_t before = std::exchange(order_, uint32_t{map} << 16 | kBeforeRules);
    for (const bool isInput : {true, false}) {
        const uint16_t count = (isInput ? GetInputCardCount : GetOutputCardCount)(source, place.number);
        // With 65535 cards `i <= count` would hold for any `i`. The counter then wraps to 0, and
        // the second condition ends the loop.
        for (uint16_t i = 1; i <= count && i != 0; ++i) {
            Owned<SourceCardEx> card;
            const bool isRead = (isInput ? GetInputCardEx : GetOutputCardEx)(source, place.number, i, &card) != 0;
            // A card that can be read but lacks its name, type or tree is reported like one that
            // cannot be read. It is not compiled, and the next ones still are.
            if (!isRead || !card.lpszName || !card.lpszTypeName || !card.lpszTreeName) {
                Report(map, {.message = Message::CorruptedCard,
                             .text = FormatTemplate(Text(Message::CorruptedCard), NameOf(map), i),
                             .reason = FormatTemplate(Text("Corrupted"), TextView(card.lpszName), i)});
                continue;
            }
            ResolveTreePaths(source, place.number, &card);
            OpenCard(map, i, card, isInput);
        }
        if (count <= kMostCards) continue;
        const Message message = isInput ? Message::ManyInputs : Message::ManyOutputs;
        Report(map, {.message = message,
                     .text = FormatTemplate(Text(message), NameOf(map)),
                     .reason = FormatTemplate(Text("ManyCards"), count, kMostCards)});
    }
    // Without this the remaining findings of the calling rule would stand among the cards of the
    // called map.
    order_ = before;
}

// Adds one card to the compiler's state and turns a CompileError into a finding, so that the cards
// and rules behind it are still checked. The status decides whether the tree, the type or
// something inside the types is to blame.
void MapAnalysis::OpenCard(uint16_t map, uint16_t number, const SourceCardEx& card, bool isInput) {
    const std::u16string name(TextView(card.lpszName));
    const auto report = [&](Message message, std::u16string text, std::u16string reason) {
        Report(map, {.message = message, .text = std::move(text), .object = name, .reason = std::move(reason)});
    };
    try {
        compiler::CompiledCard& added = compiler::AddCard(c_, map, card, isInput);
        // Must come before the type is cleared further down, since the check uses the type as an
        // index.
        if (runtime_ != kNoAppliance || c_.platformNumber == compiler::kAppliancePlatform)
            CheckForAppliance(map, added, card);
        // Remembers input cards that are not read as a whole and fetch one unit at a time. The
        // checks on the number of values get this set later.
        if (isInput && !card.bIntegralMode && card.dwFetchUnit == 1)
            singles_.insert(static_cast<CardId>(c_.cards.size() - 1));
        if (DescribeType(c_, added.record.type).kind != OperandClass::Category) return;
        // A category cannot be the type of a card. With kNoType the card keeps its number, but
        // CheckMissingRules passes over it and asks for no rules.
        added.record.type = kNoType;
        report(Message::CardOfCategory, FormatTemplate(Text(Message::CardOfCategory), NameOf(map), name),
               FormatTemplate(Text("Category"), TextView(card.lpszTypeName)));
    } catch (const CompileError& error) {
        const Message noTree = isInput ? Message::InputTree : Message::OutputTree;
        switch (error.status) {
            case kCompileNoInputTree:
            case kCompileNoOutputTree:
                return report(noTree, FormatTemplate(Text(noTree), NameOf(map), number), WhyNoTree(card));
            // Opening the tree once more tells two cases apart: if it fails, the tree's own error
            // is the reason; if it succeeds, the tree is sound by itself and the trouble is that
            // the map does not have it.
            case kCompileTreeNotOpen: {
                if (std::u16string reason = WhyNoTree(card); !reason.empty())
                    return report(noTree, FormatTemplate(Text(noTree), NameOf(map), number), std::move(reason));
                return report(Message::TreeNotInMap, FormatTemplate(Text(Message::TreeNotInMap), NameOf(map), name),
                              FormatTemplate(Text("OtherTree"), TextView(card.lpszTreeName), NameOf(0)));
            }
            case kCompileNoInputType:
            case kCompileNoOutputType:
                // The card that failed is taken to be the last one in the list. This relies on
                // AddCard appending a card before it throws for a missing type.
                return report(Message::BadCard, FormatTemplate(Text(Message::BadCard), NameOf(map), name),
                              WhyNoType(static_cast<CardId>(c_.cards.size() - 1), card));
            default:
                // Errors inside the types leave the card in the list as well. Clearing its type
                // keeps CheckMissingRules from walking through it.
                c_.cards.back().record.type = kNoType;
                return report(Message::Compiler,
                              Text(std::to_string(static_cast<uint16_t>(Message::Compiler) + error.status)) +
                                  u"\r\n\t" + error.object,
                              FormatTemplate(Text("BadTypes"), error.object, TextView(card.lpszTreeName)));
        }
    }
}

// Checks one compiled card against what the appliance takes: its adapter, its kind of tree, and
// then the rules for components. A finding on the adapter does not end the check, while one on the
// tree does.
void MapAnalysis::CheckForAppliance(uint16_t map, const compiler::CompiledCard& card, const SourceCardEx& source) {
    const bool isInput = card.record.IsInput();
    const auto report = [&](Finding finding) {
        finding.object = card.name;
        Report(map, std::move(finding));
    };
    if (runtime_ != kNoAppliance && source.byIOType != 0) {
        const Message message = isInput ? Message::InputAdapter : Message::OutputAdapter;
        report({.message = message,
                .text = FormatTemplate(Text(message), NameOf(map), card.name),
                .reason = FormatTemplate(Text("ApplianceAdapter"), card.name)});
    }
    // Looks for the ending anywhere in the name of the tree, not just at its end.
    if (runtime_ != kNoAppliance && FindFolded(TextView(source.lpszTreeName), u".xsd") != std::u16string_view::npos) {
        const Message message = isInput ? Message::InputTree : Message::OutputTree;
        const auto first =
            static_cast<size_t>(isInput ? c_.maps[map].record.firstInput : c_.maps[map].record.firstOutput);
        // The card was appended last, so the distance from the first of its kind is its number:
        // with the first output at index 4 and 6 cards in all, this is output 2.
        return report({.message = message,
                       .text = FormatTemplate(Text(message), NameOf(map), c_.cards.size() - first),
                       .reason = FormatTemplate(Text("ApplianceTree"), TextView(source.lpszTreeName))});
    }
    // A type is known by the file of its tree and its number there. Several cards may share one;
    // it is then checked and listed for the first of them only.
    const UsedType used = {card.tree->file, c_.types[card.record.type].source};
    if (std::ranges::find(usedTypes_, used) != usedTypes_.end()) return;
    usedTypes_.push_back(used);
    CheckComponentRules(runtime_, *card.tree, used.type, isInput, NameOf(map), report);
}

// Has an answer only for a map with the exported runtime, and only after Run, which sets the
// runtime and fills the lists of types and maps. The first map stands at the head of the maps.
std::optional<ApplianceExport> MapAnalysis::ToExport() const {
    if (runtime_ != kExportedRuntime) return std::nullopt;
    ApplianceExport result = {NameOf(0), table_.First().path, usedTypes_, {}};
    for (size_t i = 0; i < known_.size(); ++i)
        result.maps.emplace_back(known_[i].place.source->path, NameOf(static_cast<uint16_t>(i)));
    return result;
}

/// Empty when the tree can be opened.
std::u16string MapAnalysis::WhyNoTree(const SourceCardEx& card) const {
    // The size is in bytes, as TDBGetErrorMessageEx is given it: 1024 bytes are a buffer of 512
    // characters.
    constexpr uint32_t kMessageBytes = 1024;
    const TypeTreeHandle tree = OpenTypeDBEx(card.lpszTreeName, kTreeRead);
    // The tree was opened only to see whether that works, so it is closed at once.
    if (tree != 0) {
        CloseTypeDB(tree);
        return {};
    }
    char16_t message[kMessageBytes / sizeof(char16_t)] = {};
    TDBGetErrorMessageEx(TDBGetLastError(0), message, kMessageBytes);
    return FormatTemplate(Text("NoTree"), TextView(card.lpszTreeName), TextView(message));
}

// Explains a type name that the tree does not have. It tries the name with its words turned round,
// then a name with words left out in the middle, then the closest one. If none of them gives a
// name, it lists what the tree has.
std::u16string MapAnalysis::WhyNoType(CardId card, const SourceCardEx& source) const {
    const std::string name = ToUtf8(TextView(source.lpszTypeName));
    const compiler::SourceTree* tree = c_.cards[card].tree;
    std::vector<std::string> types;
    // Types count from 1. The test for 0 ends the loop if the highest number is 65535 and the
    // counter wraps; without a tree the list stays empty.
    for (uint16_t type = 1; tree && type != 0 && type <= GetMaxHType(tree->handle); ++type) {
        if (std::string known = ToUtf8(tree->FullName(type)); !known.empty()) types.push_back(std::move(known));
    }
    std::string turned;  // people also write the words from the root on
    // Each word is put in front of those before it: `Root Group Field` becomes `Root`, `Group
    // Root` and then `Field Group Root`. The last word has no blank behind it, hence the limit on
    // what is removed.
    for (std::string_view left = name; !left.empty();) {
        const std::string_view word = left.substr(0, left.find(' '));
        turned = std::string(word) + (turned.empty() ? "" : " ") + turned;
        left.remove_prefix(std::min(left.size(), word.size() + 1));
    }
    // Or they leave out those between the first and the root.
    const std::string own = name.substr(0, name.find(' ') + 1);
    // For `Field Root` the beginning `Field ` also fits `Field Group Root`. Its blank keeps
    // `Fields Root` from fitting. A name of one word gives an empty beginning, which would fit any
    // type and is therefore ruled out.
    const auto inside =
        std::ranges::find_if(types, [&own](const std::string& type) { return !own.empty() && type.starts_with(own); });
    // A turned name counts only if it is exactly one of the types, so it goes before the two
    // guesses.
    const std::string meant = std::ranges::find(types, turned) != types.end() ? turned
                              : inside != types.end()                         ? *inside
                                                                              : Closest(types, name);
    if (!meant.empty())
        return FormatTemplate(Text("MeantType"), name, SplitPath(TextView(source.lpszTreeName)).Name(), meant);
    return FormatTemplate(Text("NoType"), name, SplitPath(TextView(source.lpszTreeName)).Name(), List(types, name));
}

// ------------------------------------------------------------------------------------------------------------ rules

void MapAnalysis::CheckMap(uint16_t map) {
    // Rules are placed and checked first, in the order of the map. Then come the findings that had
    // to wait for the complete object trees, and at last the objects that got no rule.
    progress_(NameOf(map));
    OpenCards(map);
    // These three lists belong to the objects and rules of a single map and must be empty before
    // its first rule.
    lostRules_.clear();
    ownReferences_.clear();
    partsOfSeries_.clear();
    const MapPlace place = known_[map].place;
    const uint16_t count = GetRuleCount(place.source->handle, place.number);
    for (uint16_t i = 1; i <= count && i != 0; ++i) {
        Owned<SourceRuleEx> rule;
        if (!GetRuleEx(place.source->handle, place.number, i, &rule)) continue;
        const std::u16string object = Trimmed(rule.lpszLValue), text = Trimmed(rule.lpszRValue);
        progress_(NameOf(map));
        // Rule 65535 would share its number with the findings behind the rules, so it is counted
        // as 65534.
        order_ = uint32_t{map} << 16 | std::min<uint32_t>(i, kBehindRules - 1);
        // A rule that lacks its object or its text after trimming is passed over. The object may
        // then turn up among those without a rule.
        if (!object.empty() && !text.empty()) CheckRule(map, object, text);
    }
    // Whether an object is still a series is known only now, since later rules may have numbered
    // its occurrences. If none of them did, the finding that PlaceRule kept is reported under the
    // number of its own rule.
    for (PartOfSeries& part : partsOfSeries_) {
        if (IsSeries(c_, *part.series)) Report(map, std::move(part.finding));
    }
    for (OwnReference& reference : ownReferences_) {
        // Now that the last rule has added its nodes, the position of what is read can be compared
        // with that of the object whose rule reads it.
        const ObjectNode& read = DeepestOnWay(*reference.card, reference.steps);
        if (!StandsBefore(read, *reference.reader)) Report(map, std::move(reference.finding));
    }
    order_ = uint32_t{map} << 16 | kBehindRules;
    // Must come last: it takes an object without a mark from PlaceRule for one that has no rule.
    CheckMissingRules(map);
}

// Gathers the findings of one rule before any is reported, because the reason of one can depend on
// the others. Even if the object cannot be placed, the value is checked against its card, so that
// one wrong name does not hide what else is wrong.
void MapAnalysis::CheckRule(uint16_t map, const std::u16string& object, const std::u16string& text) {
    const std::optional<CardId> card = FindCard(c_, map, ToUtf8(LastName(object)));
    if (!IsSound(card)) return;
    std::vector<Finding> found;
    const Reporter report = [&found](Finding finding) { found.push_back(std::move(finding)); };
    const std::optional<compiler::RuleTarget> target = PlaceRule(map, object, text);
    const RuleText rule(text);
    // Parts of what is left out may have rules, and so may other partitions than the one that a rule copies.
    const auto value = RuleReader(rule.Value()).Peek();
    const bool isNone = value && value->Is(Opcode::None);
    if (target && (isNone || c_.types[target->node->type].Is(TypeClass::Partitioned))) target->node->rule = c_.noneRule;
    if (!rule.IsValid()) {
        // Of a rule that cannot be parsed there is one finding here; its value, files and other
        // meanings are not looked at.
        report({.message = Message::Syntax,
                .text = FormatTemplate(Text(Message::Syntax), NameOf(map), object, rule.Fault().at, text),
                .passage = rule.Fault(),
                .reason = WhyNotValid(map, text, rule)});
    } else if (target || c_.maps[map].record.outputCount != 0) {
        // Without a target the card found by the object's last name stands in, and if there is
        // none either, the map's first output. The branch condition makes sure that there is an
        // output to take.
        const CardId ownCard = target ? target->card : card.value_or(c_.maps[map].record.firstOutput);
        const ObjectNode* const node = target ? target->node : &c_.cards[ownCard].objects;
        if (IsSound(ownCard)) CheckValue({map, ownCard, node}, target.has_value(), object, text, rule, report);
        // Only gathered here, with the place of the rule; Run compares them with the card files at
        // its end.
        for (FileOfRule& file : FilesOfRule(rule)) {
            file.place.map = NameOf(map);
            file.place.object = object;
            file.place.rule = text;
            file.place.order = order_;
            filesOfRules_.push_back(std::move(file));
        }
    }

    // What does not fit may be the function that stands in for a map.
    constexpr Message kMisfits[] = {Message::BadFunctionArgument, Message::OutputType, Message::OutputItem};
    // Asked only if something was found. The text then replaces the reason of the misfits listed
    // above, while other findings keep theirs.
    const std::u16string taken = found.empty() ? std::u16string() : WhyNotThatMap(map, rule);
    for (Finding& finding : found) {
        const bool isMisfit = std::ranges::find(kMisfits, finding.message) != std::end(kMisfits);
        if (isMisfit && !taken.empty()) finding.reason = taken;
    }
    // Comes after the reasons were replaced and before the findings are sorted, so warnings on
    // other meanings take part in what follows.
    if (rule.IsValid()) CheckMeanings(map, object, text, rule, report);

    const auto isCause = [](const Finding& finding) {
        return finding.message == Message::UnknownType || finding.message == Message::UnknownMap ||
               finding.message == Message::UnknownComment;
    };
    const bool isUnclear = std::ranges::any_of(found, isCause);
    // Names that are not known go to the front, and the order is otherwise kept. A finding that
    // only results from such a name is then reported behind it.
    std::ranges::stable_partition(found, isCause);
    std::vector<std::u16string> reasons;
    for (Finding& finding : found) {
        // A reason that an earlier finding of the rule already gave makes this one a follower. So
        // does an unknown name elsewhere in the rule: with UnknownType and OutputType found, only
        // the first stands for itself.
        const bool isTold = std::ranges::find(reasons, finding.reason) != reasons.end();
        reasons.push_back(finding.reason);
        finding.follows = isTold || (isUnclear && !isCause(finding));
        finding.object = object;
        finding.rule = text;
        Report(map, std::move(finding));
    }
}

// Finds the first word of the rule that names both a function and a map of the caller's source.
// The function wins when the rule is read, so the map was not called; an empty answer means that
// there is no such word.
std::u16string MapAnalysis::WhyNotThatMap(uint16_t map, const RuleText& rule) const {
    for (const std::u16string& word : rule.Words()) {
        const bool isFunction = NameType(word.c_str()) != static_cast<int32_t>(Opcode::TypeName);
        if (isFunction && MapTable::HasName(*known_[map].place.source, word))
            return FormatTemplate(Text("NameOfFunction"), word);
    }
    return {};
}

// Warns about valid rules that may do something else than they seem to. A word for a function that
// is also a map is reported only if that map could really be called as the text is written.
void MapAnalysis::CheckMeanings(uint16_t map, const std::u16string& object, const std::u16string& text,
                                const RuleText& rule, const Reporter& report) {
    const auto warn = [&](const std::u16string& name, std::u16string reason) {
        report({.message = Message::OtherMeaning,
                .text = FormatTemplate(Text(Message::OtherMeaning), NameOf(map), object, name),
                .name = name,
                .passage = rule.Find(name),
                .reason = std::move(reason)});
    };
    if (const std::u16string tag(TagOfCharacter(text)); !tag.empty())
        warn(u'<' + tag + u'>', FormatTemplate(Text("TagOfCharacter"), tag));
    // Names that the parsed rule does call as maps are not in doubt, so they are set aside.
    std::vector<std::u16string> called;
    for (RuleReader in(rule.Value()); const auto record = in.Next();)
        if (record->Is(Opcode::MapName)) called.push_back(WideRuleText(record->data));
    for (const std::u16string& word : rule.Words()) {
        const bool isFunction = NameType(word.c_str()) != static_cast<int32_t>(Opcode::TypeName);
        if (!isFunction || !MapTable::HasName(*known_[map].place.source, word)) continue;
        if (std::ranges::find(called, word) != called.end()) continue;
        // Maps that run by themselves may have any name: their cards have files.
        const std::optional<MapPlace> place = table_.Find(*known_[map].place.source, word);
        // Only a map with exactly one output could stand in a rule as a value.
        if (!place || GetOutputCardCount(place->source->handle, place->number) != 1) continue;
        Owned<SourceCardEx> card;
        // An output with a file of its own marks a map that runs by itself; its name may be that
        // of a function.
        const bool isCalled =
            GetOutputCardEx(place->source->handle, place->number, 1, &card) != 0 && TextView(card.lpszFileName).empty();
        const OpenCall call = CallOf(text, word);
        // The number of arguments must fit as well: a map with two inputs is suspected behind two
        // arguments, but not behind three. One such warning is enough for a rule, hence the
        // return.
        if (isCalled && !call.name.empty() &&
            call.arguments == GetInputCardCount(place->source->handle, place->number))
            return warn(word, FormatTemplate(Text("NameOfFunction"), word));
    }
}

// Looks for a known habit behind a rule that cannot be parsed, and the first that fits is the
// answer. The order matters: causes that can be read from whole words go before those that depend
// on the place of the fault, and the plain error is left for the end.
std::u16string MapAnalysis::WhyNotValid(uint16_t map, const std::u16string& text, const RuleText& rule) const {
    if (rule.IsTooLong()) return Text("LongRule");
    if (std::u16string taken = WhyNotThatMap(map, rule); !taken.empty()) return taken;
    for (const std::u16string& word : rule.Words()) {
        if (word.find(kNoBreakSpace) != word.npos) return Text("NoBreakSpace");
        // A reserved word that is also the name of a card is read as the word, so the card cannot
        // be meant by it.
        if (IsReservedWord(word.c_str()) && FindCard(c_, map, ToUtf8(word)))
            return FormatTemplate(Text("NameOfWord"), word);
    }
    const auto isDigit = [](char16_t c) { return c >= '0' && c <= '9'; };
    // The fault's place counts from 1 and may lie behind the end of the text. `rest` is then
    // empty, which the last line below tells apart.
    const size_t at = std::min(text.size(), rule.Fault().at - 1);
    const std::u16string_view rest = std::u16string_view(text).substr(at);
    // For `1,5` with the fault at 2, `at` is 1, `rest` is `,5`, and a digit stands on either side
    // of the comma.
    if (at > 0 && rest.size() > 1 && rest[0] == ',' && isDigit(rest[1]) && isDigit(text[at - 1]))
        return Text("DecimalPoint");
    const std::u16string_view word = rest.substr(0, rest.find_first_of(u") \t\r\n,"));
    // Behind a colon a name was expected, but the parser met a reserved word.
    if (at > 0 && text[at - 1] == ':' && IsReservedWord(std::u16string(word).c_str()))
        return WhyUnknownCard(c_, map, word, false);
    // Elements of a document may be named like words of rules.
    const std::u16string name(rest.substr(0, rest.find_first_of(u":<[")));
    const auto isItsName = [sign = ToUtf8(name) + "#"](const auto& type) { return type.name == sign; };
    // Something must follow the name, for only then is it a part of a path. It is compared with
    // the types after adding the `#`, so that `X:Card` looks for a type `X#`.
    if (name.size() < rest.size() && IsReservedWord(name.c_str()) && std::ranges::any_of(c_.types, isItsName))
        return FormatTemplate(Text("PartOfWord"), name);
    if (const std::u16string refusal = at == 0 ? WhyLibraryRefuses(text) : u""; !refusal.empty()) return refusal;
    if (const std::u16string habit = WhyNotWritten(text, at); !habit.empty()) return habit;
    const OpenCall call = CallAt(text, at);
    // AND around the fault is reason enough, while OR needs a comma right at it, as it stands
    // between conditions given like arguments.
    const bool joins = EqualFolded(call.name, u"AND") || (EqualFolded(call.name, u"OR") && rest.starts_with(u','));
    if (joins) return FormatTemplate(Text("JoinedConditions"), call.name);
    const compiler::MapSourceAt& source = *known_[map].place.source;
    // The name in front of the fault counts as a map's if it is neither a function nor something
    // from a library. It is reported if the source has no map of that name.
    const bool isMap = NameType(call.name.c_str()) == static_cast<int32_t>(Opcode::TypeName) && !call.IsOfLibrary();
    if (!call.name.empty() && isMap && !MapTable::HasName(source, call.name))
        return WhyUnknownMap(MapTable::NamesIn(source), ToUtf8(NameOf(map)), call.name);
    if (const std::u16string why = WhyNotCalled(text, at, call, rule.Error()); !why.empty()) return why;
    return FormatTemplate(Text(rest.empty() ? "FailsAtEnd" : "FailsAt"), rule.Error(), rest);
}

/// Without its object the value is still looked at.
void MapAnalysis::CheckValue(const compiler::RuleObject& target, bool hasObject, const std::u16string& object,
                             const std::u16string& text, const RuleText& rule, const Reporter& report) {
    const uint16_t map = target.map;
    // Answers with the type of the first output of a called map. FindMap has side effects that are
    // wanted: it puts the map on the list that Run works through, and opens its cards.
    const std::function<std::optional<TypeId>(const std::u16string&)> outputOf =
        [&](const std::u16string& name) -> std::optional<TypeId> {
        const std::optional<uint16_t> called = FindMap(map, name);
        if (!called || c_.maps[*called].record.outputCount == 0) return std::nullopt;
        return c_.cards[c_.maps[*called].record.firstOutput].record.type;
    };
    // This function needs a name of its own here, since `checked` keeps its address and must not
    // outlive it.
    const std::function<bool(const std::u16string&, const std::vector<size_t>&)> givesWithout =
        [&](const std::u16string& name, const std::vector<size_t>& missing) {
            const std::optional<uint16_t> called = FindMap(map, name);
            return called && GivesWithout(*called, missing);
        };
    const std::u16string mapName = NameOf(map);
    const CheckedRule checked = {c_, target, mapName, object, text, rule, report, outputOf, runtime_, &givesWithout};
    // A reference to a card that is not sound would make the types of the value meaningless, so
    // the remaining checks are left out.
    if (!CheckReferences(checked)) return;

    RuleTypes types(checked);
    // Each of the rule's functions and operators may lie in the one before it.
    constexpr size_t kStack = size_t{128} << 10, kStackOfByte = 1024;
    // The stack grows with the rule, since a longer one can be nested more deeply: for a value of
    // size 200 it is 131072 + 200 * 1024 = 335872 bytes.
    RunWithStack(kStack + kStackOfByte * rule.Value().size(), [&] {
        types.Check(hasObject);
        // Counting values needs the object that receives them. Without it `target` only points to
        // the root of a card that stands in.
        if (hasObject) CheckNumberOfValues(checked);
    });
    const compiler::MapSourceAt& source = *known_[map].place.source;
    for (const MapCall& call : types.Calls()) {
        if (const std::optional<uint16_t> called = FindMap(map, call.map)) {
            // The call is kept with the order number and the texts of this rule, since it is
            // checked after other rules and maps have moved the number on.
            calls_.push_back({call, map, *called, order_, object, text});
            continue;
        }
        // The reason is worked out once for each map and name and then used for further calls. A
        // name that the source lists but that could not be found gets a different one from a name
        // it does not have.
        std::u16string& reason = unknownMaps_[{map, call.map}];
        if (reason.empty())
            reason = MapTable::HasName(source, call.map)
                         ? FormatTemplate(Text("LostMap"), call.map)
                         : WhyUnknownMap(MapTable::NamesIn(source), ToUtf8(mapName), call.map);
        report({.message = Message::UnknownMap,
                .text = FormatTemplate(Text(Message::UnknownMap), mapName, object, call.map),
                .name = call.map,
                .passage = call.passage,
                .reason = reason});
    }
}

// Tells whether some rule of the map still gives a value if the inputs in `missing` are not there.
// One such rule is enough.
bool MapAnalysis::GivesWithout(uint16_t map, const std::vector<size_t>& missing) const {
    const IdRange<CardId> inputs = c_.maps[map].record.Inputs();
    std::vector<std::u16string> cards;
    // The numbers count from 0, and those beyond the inputs are dropped: of 1 and 5 in a map with
    // 3 inputs, only the second card is left.
    for (const size_t card : missing)
        if (card < c_.maps[map].record.inputCount) cards.push_back(c_.cards[inputs[card]].name);
    const MapPlace place = known_[map].place;
    // The rules are read from the source again, because Run may not have come to this map yet.
    for (uint16_t i = 1; i <= GetRuleCount(place.source->handle, place.number) && i != 0; ++i) {
        Owned<SourceRuleEx> rule;
        if (!GetRuleEx(place.source->handle, place.number, i, &rule)) continue;
        const std::u16string text = Trimmed(rule.lpszRValue);
        // The namespace is needed: the member of the same name would hide the function that does
        // the work.
        if (!text.empty() && mapcheck::GivesWithout(RuleText(text), cards)) return true;
    }
    return false;
}

// Finds the object that a rule is for and marks it as having one. If there is a reason against it,
// the finding is reported here and the answer is empty; the part that was not found is noted, so
// that CheckMissingRules can connect the two.
std::optional<compiler::RuleTarget> MapAnalysis::PlaceRule(uint16_t map, const std::u16string& object,
                                                           const std::u16string& text) {
    std::u16string reason;
    std::optional<compiler::RuleTarget> target;
    // Moves `reason` into the finding, so this must be called after the reason is complete, and
    // the variable set anew before it is read again.
    const auto finding = [&] {
        return Finding{.message = Message::Unresolved,
                       .text = FormatTemplate(Text(Message::Unresolved), NameOf(map)),
                       .object = object,
                       .rule = text,
                       .reason = std::move(reason),
                       .order = order_};
    };
    try {
        target = compiler::FindTarget(c_, map, object);
        // The name was found, but the object may still be one that takes no rule. Only if it does
        // is there a look at the series around it.
        reason = WhyNoRule(c_, *target->node);
        if (const ObjectNode* series = reason.empty() ? SeriesAround(c_, *target->node) : nullptr) {
            reason = FormatTemplate(Text("BelowSeries"), c_.types[series->type].name);
            // Rules that follow may number its objects, until a single one is left.
            if (MaximumOf(c_, *series) != 0) {
                // The finding waits for the end of the map. The reason is then emptied, so that
                // for now the rule counts as placed and its object gets its mark.
                partsOfSeries_.push_back({series, finding()});
                reason.clear();
            }
        }
        if (reason.empty()) target->node->rule = kHasRule;
    } catch (const CompileError& error) {
        // Without an unknown name there is nothing to compare, so the whole object is quoted. Its
        // first part is still noted as lost.
        if (error.status == kCompileBadRule || !error.unknown) {
            reason = FormatTemplate(Text("BadObject"), object);
            lostRules_.push_back({std::nullopt, ToUtf8(object.substr(0, object.find_first_of(u":<[")))});
        } else if (!error.unknown->within) {
            lostRules_.push_back({std::nullopt, ToUtf8(object.substr(0, object.find_first_of(u":<[")))});
            // If the turned name leads to an object, that object is marked too. The rule was
            // evidently meant for it, and a second finding that its rule is missing would only
            // repeat this one.
            reason = WhyFromTheTop(
                object, [&](const std::u16string& name) { compiler::FindTarget(c_, map, name).node->rule = kHasRule; });
            if (reason.empty()) reason = WhyUnknownCard(c_, map, error.unknown->name, true);
        } else {
            const TypeId within = *error.unknown->within;
            reason = WhyUnknownPart(c_, within, Around(object, error.unknown->name), error.unknown->name);
            // The type around the lost name is kept, so that later only objects within that type
            // are connected with it.
            lostRules_.push_back({within, ToUtf8(error.unknown->name)});
        }
    }
    if (reason.empty()) return target;
    // An empty target tells CheckRule to check the value without an object.
    target.reset();
    Report(map, finding());
    return target;
}

void MapAnalysis::CheckNumberOfValues(const CheckedRule& rule) {
    const ObjectNode* object = rule.target.node;
    while (object->parent && object->component == 0) object = object->parent;  // partitions are as many as their type
    const bool isSeries = IsSeries(c_, *object);
    // Series are checked whether or not there are several values. The finding below is only for an
    // object that takes one value while the rule gives it more.
    const std::optional<SeveralValues> several = FindSeveralValues(rule, singles_);
    CheckSeries(rule, singles_, isSeries, several.has_value());
    if (isSeries || !several) return;
    std::u16string reason = FormatTemplate(Text("OnlyTheFirst"), several->text, rule.object);
    if (!several->onlyOne.empty()) reason += u' ' + FormatTemplate(Text("OnlyTheFirstMeant"), several->onlyOne);
    // The path begins with the card, so its last part is the innermost name, the one to look for
    // in the text, without its index.
    const std::vector<PathPart> path = compiler::ReadPath(several->reference.data);
    rule.report({.message = Message::OnlyTheFirst,
                 .text = FormatTemplate(Text(Message::OnlyTheFirst), rule.map, rule.object, several->text),
                 .name = several->text,
                 .passage = rule.text.Find(path.back().name.substr(0, path.back().name.find(u'['))),
                 .reason = std::move(reason)});
}

// Follows the references of a rule in the order of its code and reports those that lead nowhere.
// False is returned only if one reads a card that is not sound; after a mere unknown name the
// search goes on.
bool MapAnalysis::CheckReferences(const CheckedRule& rule) {
    // Behind a partition operator the next reference is the partitioned object, and the one after
    // it names a partition in that object's type, not a card. This state remembers which of the
    // three is due.
    enum class Wanted : uint8_t { Object, Partitioned, Partition } wanted = Wanted::Object;
    TypeId partitioned{};
    const uint16_t map = rule.target.map;
    for (RuleReader in(rule.text.Value()); const auto record = in.Next();) {
        if (record->Is(Opcode::PartitionOp)) wanted = Wanted::Partitioned;
        if (!record->Is(Opcode::Type)) continue;
        const std::vector<PathPart> path = compiler::ReadPath(record->data);
        if (path.empty()) continue;
        try {
            if (wanted == Wanted::Partition) {
                // Set back before the names are followed, so that an error among them does not
                // make the handler skip the expression behind them.
                wanted = Wanted::Object;
                for (const PathPart& part : path) {
                    const TypeId around = partitioned;
                    partitioned = compiler::FindSubtype(c_, around, ToUtf8(part.name));
                    // Thrown to the handler below, which then explains an unknown partition in the
                    // same way as an unknown part.
                    if (partitioned == kNoType)
                        throw CompileError{kCompileBadReference, {}, compiler::UnknownName{part.name, around}};
                }
                continue;
            }
            if (!IsSound(FindCard(c_, map, ToUtf8(path.front().name)))) return false;
            const std::vector<ObjectStep> steps = compiler::ResolveReference(c_, rule.target, path);
            // The type that the object's steps end at is where the search for the partition
            // begins.
            if (wanted == Wanted::Partitioned) {
                wanted = Wanted::Partition;
                partitioned = TypeReached(c_, steps);
            }
            CheckOwnReference(rule, path, steps);
            CheckInside(rule, path);
        } catch (const CompileError& error) {
            // If the partitioned object itself is not known, the name of the partition cannot be
            // followed. Its expression is skipped, or it would be taken for a reference to a card.
            if (std::exchange(wanted, Wanted::Object) != Wanted::Object) in.SkipExpression();
            const compiler::UnknownName unknown = error.unknown.value_or(compiler::UnknownName{path.front().name});
            const bool isComment =
                std::ranges::any_of(path, [](const PathPart& part) { return part.relation == Opcode::Comment; });
            const Message message = isComment ? Message::UnknownComment : Message::UnknownType;
            const auto part = std::ranges::find(path, unknown.name, &PathPart::name);
            // The name in front of the unknown one helps to find the right passage if the text has
            // the name more than once. The first part has none before it.
            const std::u16string around = part == path.begin() || part == path.end() ? u"" : std::prev(part)->name;
            const auto plain = [](const std::u16string& name) { return name.substr(0, name.find(u'[')); };
            std::u16string reason;
            // The path is turned as parts and not as text, so the lambda needs no argument. The
            // turned text serves only for the message.
            if (!unknown.within)
                reason = WhyFromTheTop(ReferenceText(path), [&](const std::u16string&) {
                    compiler::ResolveReference(c_, rule.target, {path.rbegin(), path.rend()});
                });
            if (reason.empty())
                reason = unknown.within
                             ? WhyUnknownPart(c_, *unknown.within, ReferenceText({path.begin(), part}), unknown.name)
                             : WhyUnknownCard(c_, map, unknown.name, false);
            rule.report({.message = message,
                         .text = FormatTemplate(Text(message), rule.map, rule.object, ReferenceText(path)),
                         .name = plain(unknown.name),
                         .passage = rule.text.Find(plain(unknown.name), plain(around)),
                         .reason = std::move(reason)});
        }
    }
    return true;
}

/// IN finds the objects of one type, though several may have the name.
void MapAnalysis::CheckInside(const CheckedRule& rule, const std::vector<PathPart>& path) {
    // The first part is the card and has nothing around it, so the search for IN begins with the
    // second.
    for (size_t i = 1; i < path.size(); ++i) {
        if (path[i].relation != Opcode::InOp) continue;
        const std::vector<PathPart> outer(path.begin(), path.begin() + static_cast<ptrdiff_t>(i));
        // The parts in front of IN are resolved by themselves, and the type they reach is the one
        // that is searched for the name.
        const TypeId whole = TypeReached(c_, compiler::ResolveReference(c_, rule.target, outer));
        const compiler::SourceTree& tree = *c_.types[whole].tree;
        const std::u16string name = path[i].name.substr(0, path[i].name.find(u'['));
        const std::vector<uint16_t> types = tree.Inside(c_.types[whole].source, name);
        // With a single type the name is clear. With more, the first is told as the one that is
        // taken, and the others as those left out.
        if (types.size() < 2) continue;
        std::vector<std::string> names;
        for (const uint16_t type : types) names.push_back(FullNameOf(tree, type));
        const std::vector<std::string> others(names.begin() + 1, names.end());
        const std::u16string text = ReferenceText(path);
        rule.report(
            {.message = Message::SeveralInside,
             .text = FormatTemplate(Text(Message::SeveralInside), rule.map, rule.object, text),
             .name = text,
             .passage = rule.text.Find(name),
             .reason = FormatTemplate(Text("SeveralInside"), text, names.front(), List(others, ""), others.front())});
    }
}

/// Outputs are built card by card, and each from its first object to its last.
void MapAnalysis::CheckOwnReference(const CheckedRule& rule, const std::vector<PathPart>& path,
                                    const std::vector<ObjectStep>& steps) {
    // Inputs, and output cards before the one being built, are complete when a rule reads them.
    // What is left is a later card, which is reported at once, and the card itself, where the
    // position of the object decides.
    const CardId card = steps.front().Card();
    const bool isFree = std::ranges::any_of(
        path, [](const PathPart& part) { return part.name.starts_with(u'$') || part.relation == Opcode::InOp; });
    // Names that begin with `$`, and references with IN, are not judged by their position.
    if (isFree || c_.cards[card].record.IsInput() || card < rule.target.card) return;
    const std::u16string text = ReferenceText(path);
    Finding finding = {.message = Message::LaterInOutput,
                       .text = FormatTemplate(Text(Message::LaterInOutput), rule.map, rule.object, text),
                       .object = rule.object,
                       .rule = rule.rule,
                       .name = text,
                       .passage = rule.text.Find(path.back().name.substr(0, path.back().name.find(u'['))),
                       .reason = FormatTemplate(Text("BuiltLater"), text, rule.object),
                       .order = order_};
    // On the same card the position can still change as later rules add nodes. The finding is held
    // back with its own order number, and CheckMap decides.
    if (card > rule.target.card) return rule.report(std::move(finding));
    ownReferences_.push_back({rule.target.node, &c_.cards[card].objects, steps, std::move(finding)});
}

// Walks through the objects of the output cards and reports those that need a rule, or a rule
// below them, and have neither. The marks that PlaceRule left are what it goes by.
void MapAnalysis::CheckMissingRules(uint16_t map) {
    // An element of a schema has content unless a rule says that it is nil.
    constexpr std::string_view kNil = "xsi#nil";
    constexpr std::string_view kTypeName = "xsi#type";
    const MapRecord& record = c_.maps[map].record;
    for (const CardId number : record.Outputs()) {
        const compiler::CompiledCard& card = c_.cards[number];
        if (card.record.type == kNoType) continue;
        const auto mayBeMissing = [&](const ObjectNode& node) {
            // The card and partitions are not components of a group, so there is no minimum to
            // look up.
            if (!node.parent || node.component == 0) return false;
            const GroupFields& group = c_.types[node.parent->type].record.group;
            // Components count from 1 within their group: number 3 of a group whose first stands
            // at 10 is at index 12.
            return c_.components[group.firstComponent + node.component - 1u].minimum == 0;
        };
        const auto reasonOf = [&](const ObjectNode& node) {
            const std::string& name = c_.types[node.type].name;
            if (!mayBeMissing(node)) return FormatTemplate(Text("NoRuleOfNeeded"), name);
            if (name != kTypeName) return FormatTemplate(Text("NoRule"), name);
            const uint16_t names = c_.types[node.parent->type].record.xmlNames;
            const XmlTypeInfo info = XmlTypeInfo::Read(c_.In(Pool::XmlNames).Data(names)).value_or(XmlTypeInfo());
            return FormatTemplate(Text("NoRuleOfTypeName"), name, info.schemaName);
        };
        const auto report = [&](const ObjectNode& node) {
            std::u16string object;
            // Goes outwards from the object and so writes the name as a rule has it:
            // `Field[2]:Group:Card`, with `<>` instead of the colon behind a partition.
            for (const ObjectNode* at = &node; at->parent; at = at->parent) {
                object += ToUtf16(c_.types[at->type].name);
                if (at->occurrence != 0 && at->occurrence != ObjectNode::kBehindAll)
                    object += u'[' + ToUtf16(std::to_string(at->occurrence)) + u']';
                object += at->component == 0 ? u"<>" : u":";
            }
            object += card.name;
            const std::string& name = c_.types[node.type].name;
            // A rule whose object was not found may have been meant for this one. If the names
            // agree, or this is the closest name in the type where the search failed, the finding
            // is marked as a result of the other.
            const bool isLost = std::ranges::any_of(lostRules_, [&](const LostRule& lost) {
                if (!lost.within) return lost.name == name;
                return node.parent && *lost.within == node.parent->type &&
                       Closest(PartsOf(c_, *lost.within), lost.name) == name;
            });
            Report(map, {.message = Message::RuleRequired,
                         .text = FormatTemplate(Text(Message::RuleRequired), NameOf(map), object),
                         .object = object,
                         .reason = reasonOf(node),
                         .follows = isLost});
        };
        const TypeRecord& type = c_.types[card.record.type].record;
        // A group without components has nothing that could be built, so its card may do without a
        // rule.
        const bool hasParts =
            !type.IsGroup() || type.classes.Has(TypeClass::Partitioned) || type.group.componentCount != 0;
        if (hasParts && card.objects.rule == 0 && card.objects.children.empty()) report(card.objects);
        // The objects still to be visited are kept in a list instead of on the stack, so deep
        // trees do no harm.
        std::vector<const ObjectNode*> left = {&card.objects};
        while (!left.empty()) {
            const ObjectNode& around = *left.back();
            left.pop_back();
            // What is below a series is refused by itself.
            if (IsSeries(c_, around)) continue;
            // An object with a rule gets its content from it, so its parts are not asked for. They
            // are still visited, since they may have groups below them that rules fill in.
            if (around.rule != 0 || !around.HasComponents()) {
                for (const auto& part : around.children) left.push_back(part.get());
                continue;
            }
            const GroupFields& group = c_.types[around.type].record.group;
            // Pushed from the last to the first, because the list is taken from its end and the
            // objects should be visited in their order.
            for (size_t at = around.children.size(); at-- > 0;) left.push_back(around.children[at].get());
            // Of a choice one part is enough, so the ones without a rule are not missing.
            if (group.flags.Has(GroupFlag::Choice)) continue;
            for (const auto& part : around.children) {
                const bool isSeries = c_.components[group.firstComponent + part->component - 1u].maximum != 1;
                // One component can have several nodes, for its occurrences. A rule for one of
                // them, or for something below it, is enough for the others.
                const bool isBuilt = std::ranges::any_of(around.children, [&part](const auto& other) {
                    return other->component == part->component && (other->rule != 0 || !other->children.empty());
                });
                if (!isSeries && !isBuilt && c_.types[part->type].name != kNil) report(*part);
            }
        }
    }
}

// ------------------------------------------------------------------------------------------------------------ audits

void MapAnalysis::CheckAudits() {
    // Only the first map's audits are looked at, since called maps do not run by themselves here.
    // Settings that name no card, or that the card's tree does not accept for its type, are
    // reported.
    const MapPlace place = known_[0].place;
    // Places the findings behind the rules of map 0 and still in front of those of map 1, whose
    // numbers begin at 65536.
    order_ = kBehindRules;
    for (uint16_t i = 1; i <= GetAuditCount(place.source->handle, place.number) && i != 0; ++i) {
        Owned<SourceAuditEx> audit;
        if (!GetAuditEx(place.source->handle, place.number, i, &audit)) continue;
        const std::u16string setting(TextView(audit.lpszType));
        const std::optional<CardId> card = FindCard(c_, 0, ToUtf8(LastName(setting)));
        if (!IsSound(card)) continue;
        const compiler::CompiledCard* found = card ? &c_.cards[*card] : nullptr;
        const bool isValid =
            found && IsAuditValid(found->tree->handle, c_.types[found->record.type].source, setting.c_str()) != 0;
        if (isValid) continue;
        Report(0, {.message = Message::BadAudit,
                   .text = FormatTemplate(Text(Message::BadAudit), NameOf(0), setting),
                   .name = setting,
                   .reason = FormatTemplate(Text("Audit"), setting)});
    }
}

}  // namespace weft::mapcheck
