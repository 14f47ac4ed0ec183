// Maps that rules call and that are not there yet: the cards that the calls imply, and whether those that a person made
// of them still fit.

#include <algorithm>
#include <map>
#include <memory>
#include <new>

#include "design/mapcheck/kept_records.h"
#include "design/mapcheck/map_model.h"
#include "design/mapcheck/mapcheck.h"
#include "design/mapcheck/rule_types.h"
#include "design/ruleparse/ruleparse.h"

namespace weft::mapcheck {
namespace {

using compiler::TakeText;

// One card as the caller may have changed it, next to what was proposed. `name`, `type` and `tree`
// are overwritten from the caller's record at each evaluation, while the `wanted` fields keep the
// call's demands and serve as the measure.
struct ProposedCard {
    std::u16string name, type, tree;
    ObjectDescriptor wanted;  ///< what the call implies; unknown: any type does
    std::u16string wantedType, wantedTree;
    bool isInvalid = false;  ///< the argument itself is wrong
    ProposalState state = kProposalCorrect;
    std::u16string whatToCorrect;
};

struct Proposal {
    std::u16string map;
    std::vector<ProposedCard> cards;  ///< the output card first
    ProposalState state = kProposalCorrect;
};

/// What one call of GetFunctionalMaps found out.
struct Query {
    Query(const std::u16string& path, const std::u16string& map) : model(path, map) {}

    // Kept for as long as a record refers to the query, because later evaluations ask it for the
    // source's path and its maps.
    MapModel model;
    std::vector<std::u16string> trees;  ///< of the map's cards, each once
    std::vector<Proposal> proposals;    ///< as they were made
};

/// Each record that callers hold has a number of its own here.
std::map<uintptr_t, std::shared_ptr<Query>> queries;

// The number goes into the record's `context` in place of a pointer and must not be dereferenced.
// Counting starts at 1, so a null context finds no query.
uintptr_t Hold(std::shared_ptr<Query> query) {
    static uintptr_t last = 0;
    queries.emplace(++last, std::move(query));
    return last;
}

// Null for a context that was never given out or whose record has been freed. The shared pointer
// keeps the query alive for the caller even if its entry is erased meanwhile.
std::shared_ptr<Query> QueryOf(const void* context) {
    const auto found = queries.find(reinterpret_cast<uintptr_t>(context));
    return found == queries.end() ? nullptr : found->second;
}

// ---------------------------------------------------------------------------------------------------------- proposing

ProposedCard Propose(Query& query, std::u16string name, const ObjectDescriptor& wanted) {
    ProposedCard card;
    card.name = std::move(name);
    card.wanted = wanted;
    // With several trees the choice is left to the person, unless the wanted type settles it
    // below.
    if (query.trees.size() == 1) card.tree = query.trees.front();
    // Without a type of a tree, as for a function's result, just the tree may be filled in.
    // `wantedType` stays empty, which `Evaluate` takes as a sign that no particular group is asked
    // for.
    if (wanted.type == kNoType) return card;
    const compiler::Compilation& c = query.model.Types();
    const compiler::CompiledType& type = c.types[wanted.type];
    for (size_t i = 0; i < c.cards.size(); ++i) {
        // The tree goes by the name that a card of this map uses for it; with several such cards
        // the last one's name is kept.
        if (c.cards[i].tree == type.tree) card.tree = query.model.TreeOf(static_cast<CardId>(i)).name;
    }
    card.type = type.tree->FullName(type.source);
    card.wantedType = card.type;
    card.wantedTree = card.tree;
    return card;
}

/// False when the map has no such rule.
bool ProposeFor(Query& query, const RuleRequest& request, std::vector<Proposal>& proposals) {
    const std::u16string object(TextView(request.lpszLeft)), text(TextView(request.lpszRight));
    if (!query.model.HasRule(object, text)) return false;
    const auto target = query.model.FindTarget(object);
    if (!target) return false;
    const RuleText rule(text);
    // An empty or invalid rule proposes nothing, but it is there, so the other rules are still
    // looked at. False would end the whole request.
    if (text.empty() || !rule.IsValid()) return true;

    compiler::Compilation& c = query.model.Types();
    const std::u16string none;
    const std::function<void(Finding)> report = [](const Finding&) {};
    const std::function<std::optional<TypeId>(const std::u16string&)> outputOf = [&query](const std::u16string& map) {
        return query.model.OutputOf(map);
    };
    const CheckedRule checked = {c, {0, target->card, target->node}, none, object, text, rule, report, outputOf};
    RuleTypes types(checked);
    types.Check(false);
    for (const MapCall& call : types.Calls()) {
        const bool isThere = GetMapNumberEx(query.model.Source().handle, call.map.c_str()) != 0;
        // `proposals` spans all rules of the request, so the first call of a missing map settles
        // its cards and later calls add nothing.
        if (isThere || std::ranges::find(proposals, call.map, &Proposal::map) != proposals.end()) continue;
        // The reference holds until `proposals` grows again, so nothing within this turn may add a
        // proposal.
        Proposal& proposal = proposals.emplace_back();
        proposal.map = call.map;
        proposal.cards.push_back(Propose(query, Text("5060"), DescribeType(c, target->node->type)));
        for (const MapCall::Argument& argument : call.arguments) {
            // The output card is already in the list, so the inputs are numbered from 1.
            const std::u16string name = FormatTemplate(Text("5061"), proposal.cards.size());
            // In F(G(x)) with both maps missing, F's argument has no type and its text names G. As
            // G's output card is proposed with the target's type, F's card for it gets the same,
            // and the two fit together.
            const bool isMissingMap = std::ranges::any_of(types.Calls(), [&](const MapCall& other) {
                return argument.type.type == kNoType && argument.text == other.map;
            });
            const ObjectDescriptor wanted = isMissingMap ? DescribeType(c, target->node->type) : argument.type;
            proposal.cards.push_back(Propose(query, name, wanted));
            proposal.cards.back().isInvalid = argument.isUnknown;
        }
    }
    return true;
}

// --------------------------------------------------------------------------------------------------------- evaluating

std::u16string TellClass(const ObjectDescriptor& wanted) {
    const bool isBinary = wanted.itemFormat == 1;
    if (wanted.IsGroup()) return Text("5046");
    if (!wanted.IsItem()) return Text("5045");
    switch (wanted.Kind()) {
        case kItemNumber:
            return Text(isBinary ? "5052" : "5050");
        case kItemDateTime:
            return Text(isBinary ? "5043" : "5042");
        default:
            return Text(isBinary ? "5044" : "5047");
    }
}

/// The store has the words of a card's type from the root down.
std::u16string TreePath(std::u16string_view type) {
    std::u16string path;
    while (!type.empty()) {
        const size_t blank = std::min(type.find(u' '), type.size());
        if (blank != 0) path = std::u16string(type.substr(0, blank)) + (path.empty() ? u"" : u":") + path;
        type.remove_prefix(std::min(type.size(), blank + 1));
    }
    return path;
}

// A demand of kind Unknown or Nothing takes any type but a category. An item must agree in kind,
// not in format or name. A group must be the very type proposed, in the same tree, so a partition
// of it does not pass.
bool FitsType(const ProposedCard& card, TypeTreeHandle tree) {
    const uint16_t type = GetTypeHandleEx(tree, TreePath(card.type).c_str());
    StructTypeInfo info{};
    if (card.type.empty() || type == 0 || !GetTypeInfo(tree, type, &info)) return false;
    const bool isFree = card.wanted.kind == OperandClass::Unknown || card.wanted.kind == OperandClass::Nothing;
    if (isFree) return info.byClass != kClassCategory;
    if (card.wanted.IsItem()) {
        const uint8_t kind = info.byItemType == kItemSyntax ? uint8_t{kItemText} : info.byItemType;
        return info.byClass == kClassItem && kind == card.wanted.Kind();
    }
    return info.byClass == kClassGroup && card.type == card.wantedType && EqualFolded(card.tree, card.wantedTree);
}

// Judges the cards as they stand now and rewrites their states and texts, so it can run again
// after each change. The complaints about one card pile up in `wrong` and are told together. The
// first card that is not correct gives the proposal its state.
void Evaluate(const Query& query, Proposal& proposal) {
    const std::u16string& source = query.model.Source().path;
    for (size_t i = 0; i < proposal.cards.size(); ++i) {
        ProposedCard& card = proposal.cards[i];
        card.whatToCorrect.clear();
        // The mistake lies in the rule's argument, so nothing entered in the card could mend it
        // and the other tests are left out.
        if (card.isInvalid) {
            card.state = kProposalInvalidArgument;
            card.whatToCorrect = Text("5041");
            continue;
        }
        std::u16string wrong;
        const auto before = std::span(proposal.cards).first(i);
        // A double name is blamed on the later of the two cards. One that is no name at all is not
        // compared.
        if (!IsTypeName(card.name.c_str()) || card.name == u"$") {
            wrong += FormatTemplate(Text("5053"), card.name);
        } else if (std::ranges::any_of(before, [&card](const auto& other) { return other.name == card.name; })) {
            wrong += FormatTemplate(Text("5054"), card.name);
        }
        const bool isOfMap = std::ranges::any_of(
            query.trees, [&card](const std::u16string& tree) { return EqualFolded(tree, card.tree); });
        const std::u16string path = TakeText(GetFullPathEx(source.c_str(), card.tree.c_str()));
        // Only a tree that a card of the map already uses is opened; others are treated like one
        // that cannot be opened.
        const TypeTreeHandle tree = isOfMap ? OpenTypeDBEx(path.c_str(), kTreeRead) : TypeTreeHandle{0};
        const bool isGroup = card.wanted.IsGroup() && !card.wantedType.empty();
        if (tree == 0) {
            std::u16string trees;
            for (const std::u16string& known : isGroup ? std::vector{card.wantedTree} : query.trees)
                trees += u"\r\n  " + known;
            const bool isOne = isGroup || query.trees.size() == 1;
            wrong +=
                isOne ? FormatTemplate(Text("5055"), trees) : FormatTemplate(Text("5056"), query.trees.size(), trees);
        }
        if (tree == 0 || !FitsType(card, tree)) {
            wrong += isGroup ? FormatTemplate(Text("5057"), card.wantedType)
                             : FormatTemplate(Text("5058"), TellClass(card.wanted));
        }
        CloseTypeDB(tree);
        card.state = wrong.empty() ? kProposalCorrect : kProposalNeedsCorrection;
        if (!wrong.empty()) card.whatToCorrect = Text("5059") + wrong;
    }
    const auto first =
        std::ranges::find_if(proposal.cards, [](const ProposedCard& card) { return card.state != kProposalCorrect; });
    proposal.state = first == proposal.cards.end() ? kProposalCorrect : first->state;
}

// ------------------------------------------------------------------------------------------------------------ records

FunctionalMapOf<char16_t> Record(const Proposal& proposal) {
    // The three arrays run in step: entry n of each belongs to card n. `FreeRecord` relies on this
    // and on every text having a block of its own.
    std::vector<FunctionalCardOf<char16_t>> cards;
    std::vector<char16_t*> texts;
    std::vector<uint8_t> states;
    for (const ProposedCard& card : proposal.cards) {
        cards.push_back({KeepText(card.name), KeepText(card.type), KeepText(card.tree)});
        texts.push_back(KeepText(card.whatToCorrect));
        states.push_back(card.state);
    }
    return {
        KeepText(proposal.map), KeepAll(cards), KeepAll(texts), KeepAll(states), 0, static_cast<uint16_t>(cards.size()),
        proposal.state};
}

/// A copy whose texts are made by `keep`.
template <class To, class Keep>
FunctionalMapsOf<To>* CopyRecord(const FunctionalMaps& from, Keep keep) {
    std::vector<FunctionalMapOf<To>> entries;
    for (uint32_t i = 0; i < from.count; ++i) {
        const FunctionalMapOf<char16_t>& map = from.entries[i];
        std::vector<FunctionalCardOf<To>> cards;
        std::vector<To*> texts;
        for (size_t card = 0; card < map.wCards; ++card) {
            const FunctionalCardOf<char16_t>& old = map.cards[card];
            cards.push_back({keep(old.strCardName), keep(old.strTypeName), keep(old.strTreeName)});
            texts.push_back(keep(map.lpszStat[card]));
        }
        entries.push_back({keep(map.lpszMap), KeepAll(cards), KeepAll(texts),
                           KeepAll(std::vector<uint8_t>(map.pbyStat, map.pbyStat + map.wCards)), map.bexists,
                           map.wCards, map.byMapStat});
    }
    // The block and the kept entries come first and `Hold` after them, as braces are evaluated
    // left to right. If one of those throws, no number is left in `queries` without a record. The
    // copy gets its own number for the same query, so either record can be freed first.
    Block record(sizeof(FunctionalMapsOf<To>));
    *record.As<FunctionalMapsOf<To>>() = {KeepAll(entries), reinterpret_cast<void*>(Hold(QueryOf(from.context))),
                                          from.count};
    return static_cast<FunctionalMapsOf<To>*>(record.Release());
}

// Undoes `Record` and `CopyRecord`: texts first, since the pointers to them lie in the arrays
// freed next. The query itself goes when no other record shares it. Null counts as done.
template <class Char>
int32_t FreeRecord(FunctionalMapsOf<Char>* record) {
    if (!record) return 1;
    for (uint32_t i = 0; i < record->count; ++i) {
        const FunctionalMapOf<Char>& map = record->entries[i];
        for (size_t card = 0; card < map.wCards; ++card) {
            const FunctionalCardOf<Char>& texts = map.cards[card];
            for (Char* text : {texts.strCardName, texts.strTypeName, texts.strTreeName, map.lpszStat[card]})
                BlockFree(text);
        }
        BlockFree(map.lpszMap);
        BlockFree(map.cards);
        BlockFree(map.lpszStat);
        BlockFree(map.pbyStat);
    }
    queries.erase(reinterpret_cast<uintptr_t>(record->context));
    BlockFree(record->entries);
    BlockFree(record);
    return 1;
}

// Null stands for several outcomes: the model is not whole, a rule is not in the map, or no
// missing map is called.
FunctionalMaps* FindFunctionalMaps(const std::u16string& path, const std::u16string& map, const RuleRequest* rules,
                                   int32_t count) {
    auto query = std::make_shared<Query>(path, map);
    if (!query->model.IsWhole()) return nullptr;
    for (size_t i = 0; i < query->model.Types().cards.size(); ++i) {
        const std::u16string& tree = query->model.TreeOf(static_cast<CardId>(i)).name;
        // Spellings that differ in case alone count as one tree; `Propose` and `Evaluate` depend
        // on this when they ask whether there is just one.
        const bool isKnown = std::ranges::any_of(
            query->trees, [&tree](const std::u16string& known) { return EqualFolded(known, tree); });
        if (!isKnown) query->trees.push_back(tree);
    }
    for (int32_t i = 0; i < count; ++i) {
        if (!ProposeFor(*query, rules[i], query->proposals)) return nullptr;
    }
    if (query->proposals.empty()) return nullptr;
    std::vector<FunctionalMapOf<char16_t>> entries;
    for (Proposal& proposal : query->proposals) {
        Evaluate(*query, proposal);
        entries.push_back(Record(proposal));
    }
    Block record(sizeof(FunctionalMaps));
    *record.As<FunctionalMaps>() = {KeepAll(entries), reinterpret_cast<void*>(Hold(std::move(query))),
                                    static_cast<uint32_t>(entries.size())};
    return static_cast<FunctionalMaps*>(record.Release());
}

}  // namespace
}  // namespace weft::mapcheck

using namespace weft;
using namespace weft::mapcheck;

namespace {

/// Puts a new text in place of one that the record has.
void Replace(char16_t*& text, const std::u16string& with) {
    // Made before the old text is freed: if that throws, the record still holds a text it owns.
    char16_t* const made = KeepText(with);
    BlockFree(std::exchange(text, made));
}

}  // namespace

extern "C" {

FunctionalMaps* GetFunctionalMaps(const char16_t* sourcePath, const char16_t* mapName, const RuleRequest* rules,
                                  int32_t count) {
    return Answer<FunctionalMaps>([&] {
        return FindFunctionalMaps(std::u16string(TextView(sourcePath)), std::u16string(TextView(mapName)), rules,
                                  rules ? count : 0);
    });
}

FunctionalMaps* GetFunctionalMapsA(const char* sourcePath, const char* mapName, const RuleRequestA* rules,
                                   int32_t count) {
    return Answer<FunctionalMaps>([&] {
        std::vector<std::u16string> texts;
        for (int32_t i = 0; rules && i < count; ++i) {
            texts.push_back(ToUtf16(TextView(rules[i].lpszLeft)));
            texts.push_back(ToUtf16(TextView(rules[i].lpszRight)));
        }
        std::vector<RuleRequest> wide;
        // Pointers are taken only once `texts` has stopped growing, since growth may move the
        // strings. Rule n has its left side at 2n and its right side at 2n + 1.
        for (size_t i = 0; i < texts.size(); i += 2) wide.push_back({texts[i].data(), texts[i + 1].data()});
        return FindFunctionalMaps(ToUtf16(TextView(sourcePath)), ToUtf16(TextView(mapName)), wide.data(),
                                  static_cast<int32_t>(wide.size()));
    });
}

// Takes what the caller has written into the record's cards, judges it and writes states and texts
// back in place. Returns 0 without a record or a known context, or when memory runs out; entries
// done before that keep their new states.
int32_t EvaluateFunctionalMaps(FunctionalMaps* record) {
    const std::shared_ptr<Query> query = record ? QueryOf(record->context) : nullptr;
    if (!query) return 0;
    try {
        for (uint32_t i = 0; i < record->count && i < query->proposals.size(); ++i) {
            FunctionalMapOf<char16_t>& map = record->entries[i];
            // A copy, so the stored proposal stays as it was made and copies of the record do not
            // influence each other.
            Proposal proposal = query->proposals[i];
            // Should the caller have lowered `wCards`, the cards left out keep their proposed
            // values and still count in the map's state.
            const size_t count = std::min<size_t>(map.wCards, proposal.cards.size());
            for (size_t card = 0; card < count; ++card) {
                proposal.cards[card].name = TextView(map.cards[card].strCardName);
                proposal.cards[card].type = TextView(map.cards[card].strTypeName);
                proposal.cards[card].tree = TextView(map.cards[card].strTreeName);
            }
            Evaluate(*query, proposal);
            for (size_t card = 0; card < count; ++card) {
                Replace(map.lpszStat[card], proposal.cards[card].whatToCorrect);
                map.pbyStat[card] = proposal.cards[card].state;
            }
            map.byMapStat = proposal.state;
            // Asked for the name that the record has now, which the caller may have changed.
            map.bexists = GetMapNumberEx(query->model.Source().handle, map.lpszMap) != 0;
        }
        return 1;
    } catch (const std::bad_alloc&) {
        return 0;
    }
}

FunctionalMaps* CopyFunctionalMaps(const FunctionalMaps* record) {
    if (!record) return nullptr;
    return Answer<FunctionalMaps>([&] {
        return CopyRecord<char16_t>(*record,
                                    [](const char16_t* text) { return text ? KeepText(TextView(text)) : nullptr; });
    });
}

FunctionalMapsA* ConvertFunctionalMapsA(const FunctionalMaps* record) {
    if (!record) return nullptr;
    return Answer<FunctionalMapsA>([&] { return CopyRecord<char>(*record, KeepUtf8); });
}

int32_t FreeFunctionalMaps(FunctionalMaps* record) {
    return FreeRecord(record);
}
int32_t FreeFunctionalMapsA(FunctionalMapsA* record) {
    return FreeRecord(record);
}

}  // extern "C"
