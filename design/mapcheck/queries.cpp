// What designers ask: which maps can run on their own, and what rules name.

#include <algorithm>
#include <new>

#include "design/compiler/model/type_names.h"
#include "design/mapcheck/kept_records.h"
#include "design/mapcheck/map_model.h"
#include "design/mapcheck/map_table.h"
#include "design/mapcheck/mapcheck.h"
#include "design/mapcheck/rule_types.h"
#include "design/ruleparse/ruleparse.h"
#include "formats/adapters.h"

namespace weft::mapcheck {
namespace {

using compiler::CompiledCard;
using compiler::PathPart;

// -------------------------------------------------------------------------------------------------- executable maps

constexpr size_t kNameSize = 34;
constexpr uint8_t kSink = 113;  // the adapter that throws its data away

// The flags exclude by kind: a map for which IsQRMMap holds is dropped under kNoApplianceMaps, one
// for which it does not under kOnlyApplianceMaps, so both flags together leave none. External maps
// are dropped as well. What remains passes only if each card has a file name or needs none.
bool CanRunAlone(MapSourceHandle source, uint16_t map, uint32_t flags) {
    const uint32_t excluded = IsQRMMap(source, map) ? kNoApplianceMaps : kOnlyApplianceMaps;
    if ((flags & excluded) != 0 || IsMapExternal(source, map)) return false;
    size_t cards = 0;
    for (const bool isInput : {true, false}) {
        // Cards are numbered from 1 and read until the getter fails. The break skips the
        // increment, so the failing call is not counted, and `cards` runs on over both passes: one
        // input and two outputs give 3.
        for (uint16_t i = 1;; ++i, ++cards) {
            compiler::Owned<SourceCardEx> card;
            if (!(isInput ? GetInputCardEx : GetOutputCardEx)(source, map, i, &card)) break;
            // A database card is exempt on either side, the sink only as an output: as an input
            // without a file name it still rules the map out.
            const bool needsNoPlace = card.byIOType == kAdapterDatabase || (!isInput && card.byIOType == kSink);
            if (TextView(card.lpszFileName).empty() && !needsNoPlace) return false;
        }
    }
    // A map without cards gets through the loop with nothing tested, so it is refused here.
    return cards != 0;
}

// The map table gives names, while CanRunAlone wants a number, so each name is looked up again
// through the open source. A source that does not open gives an empty list, the same answer as a
// source in which no map qualifies.
std::vector<std::u16string> ExecutableMaps(const std::u16string& path, uint32_t flags) {
    std::vector<std::u16string> maps;
    const compiler::OpenSource source(path);
    if (source.Handle() == 0) return maps;
    for (const std::string& name : MapTable::NamesIn({source.Handle(), path})) {
        const std::u16string wide = ToUtf16(name);
        if (CanRunAlone(source.Handle(), GetMapNumberEx(source.Handle(), wide.c_str()), flags)) maps.push_back(wide);
    }
    return maps;
}

// Puts all names into one block of rows of kNameSize characters, so the caller gets a single
// pointer. The size of a row must agree with the 34 that the exported declarations spell out.
template <class Char>
Char (*NamesBlock(const std::vector<std::u16string>& maps, uint16_t* count))[kNameSize] {
    // Set before the early return, so that a caller who gets null for an empty list also reads a
    // count of 0.
    if (count) *count = static_cast<uint16_t>(maps.size());
    if (maps.empty()) return nullptr;
    // There is one row more than there are names: two maps take 3 * 34 = 102 characters, which is
    // 204 bytes for char16_t and 102 for char.
    Block block((maps.size() + 1) * kNameSize * sizeof(Char));
    auto* const names = block.As<Char[kNameSize]>();
    for (size_t i = 0; i < maps.size(); ++i) {
        if constexpr (sizeof(Char) == 1) {
            // The limit counts bytes of UTF-8 here, so a name with characters outside ASCII uses
            // up its row sooner than in the wide list.
            CopyText(names[i], kNameSize, ToUtf8(maps[i]));
        } else {
            CopyText(names[i], kNameSize, maps[i]);
        }
    }
    return static_cast<Char(*)[kNameSize]>(block.Release());
}

// -------------------------------------------------------------------------------------------------- names in a rule

/// Calls `visit` with the path of every object that the rule names, and what it denotes.
template <class Visit>
void ForEachObject(MapModel& model, const compiler::RuleObject& rule, const RuleRecord& record,
                   std::optional<MapModel::Object>& partitioned, Visit visit) {
    // Normally the model resolves the path for the rule's object. If an earlier call has left an
    // object in `partitioned`, the path is read as subtypes below that object instead; the
    // exchange empties the slot, so this holds for one reference only.
    const std::vector<PathPart> path = compiler::ReadPath(record.data);
    if (!partitioned) return visit(path, model.Find(rule, path));
    // The second operand of PARTITION.
    MapModel::Object object = *std::exchange(partitioned, std::nullopt);
    // Each name leads one subtype deeper from the type reached so far. The steps grow along with
    // it, so the result keeps the card and the whole way from there.
    for (const PathPart& part : path) {
        object.type = compiler::FindSubtype(model.Types(), object.type, ToUtf8(part.name));
        object.steps.push_back(ObjectStep::To(object.type));
    }
    visit(path, object.type == kNoType ? std::nullopt : std::optional(object));
}

// Goes through the records once and adds an entry for each map, reference and function, so a name
// used twice is listed twice. The two locals carry PARTITION from record to record: the operator
// comes before its operands, so the first reference behind it is kept and the second is read
// within it.
std::vector<RulePropertyOf<char16_t>> PropertiesOf(MapModel& model, const compiler::RuleObject& rule, ByteView value) {
    std::vector<RulePropertyOf<char16_t>> found;
    std::optional<MapModel::Object> partitioned;
    bool isPartitioned = false;
    for (RuleReader in(value); const auto record = in.Next();) {
        FunctionSignature function;
        if (record->Is(Opcode::PartitionOp)) isPartitioned = true;
        if (record->Is(Opcode::MapName)) {
            found.push_back({KeepText(WideRuleText(record->data)), nullptr, 0, kRuleNamesMap});
        } else if (record->Is(Opcode::Type)) {
            ForEachObject(model, rule, *record, partitioned, [&](const auto& path, const auto& object) {
                // A reference that does not resolve may still begin with a known card. Its entry
                // then has a tree, but type 0.
                const std::optional<CardId> card = object ? object->card : model.CardOf(path);
                found.push_back({KeepText(ReferenceText(path)), card ? KeepText(model.TreeOf(*card).path) : nullptr,
                                 object ? model.Types().types[object->type].source : uint16_t{0}, kRuleNamesObject});
                // The exchange clears the mark, so only the first reference behind the operator
                // becomes the base for the next one.
                if (std::exchange(isPartitioned, false)) partitioned = object;
            });
        } else if (GetFTypeNA(record->code, &function)) {
            found.push_back({KeepText(std::u16string_view(function.name)), nullptr, 0, kRuleNamesFunction});
        }
    }
    return found;
}

// Null stands for several outcomes: an empty text, a map that is not whole, a text that is no
// valid rule, or a rule that names nothing.
RuleProperties* ReadProperties(const std::u16string& path, const std::u16string& map, const std::u16string& object,
                               const std::u16string& text) {
    if (text.empty()) return nullptr;
    MapModel model(path, map);
    if (!model.IsWhole()) return nullptr;
    const RuleText rule(text);
    if (!rule.IsValid()) return nullptr;
    // An unknown target object does not end the query. The rule is then read with a null node, and
    // the maps and functions in it are listed all the same.
    const auto target = model.FindTarget(object).value_or(compiler::RuleTarget{{}, nullptr});
    const auto found = PropertiesOf(model, {0, target.card, target.node}, rule.Value());
    if (found.empty()) return nullptr;
    Block record(sizeof(RuleProperties));
    *record.As<RuleProperties>() = {KeepAll(found), static_cast<uint32_t>(found.size())};
    // From here on the record, its entries and their texts belong to the caller, who gives them
    // back through FreeRuleProperties.
    return static_cast<RuleProperties*>(record.Release());
}

// The texts go first, then the array, then the record, because each is reached through the next. A
// null record skips the reads and still gives 1.
template <class Char>
int32_t FreeProperties(RulePropertiesOf<Char>* record) {
    for (uint32_t i = 0; record && i < record->count; ++i) {
        BlockFree(record->entries[i].lpszName);
        BlockFree(record->entries[i].lpszTree);
    }
    if (record) BlockFree(record->entries);
    BlockFree(record);
    return 1;
}

// ------------------------------------------------------------------------------------------------- rules of a card

/// Lists grow by half.
template <class List, class Entry>
void Append(List& list, Entry* List::*entries, const Entry& entry, uint32_t firstCapacity) {
    if (!(list.*entries) || list.count == list.capacity) {
        // The first block has room for `firstCapacity` entries, unless the list already states a
        // larger capacity. Later growth adds at least 1, since half of 1 is 0: from 1 the capacity
        // goes to 2, 3, 4, 6 and 9.
        const uint32_t capacity =
            list.*entries ? list.capacity + std::max(list.capacity / 2, 1u) : std::max(list.capacity, firstCapacity);
        void* const grown = list.*entries ? BlockRealloc(list.*entries, capacity * sizeof(Entry))
                                          : BlockAlloc(capacity * sizeof(Entry));
        // The list is changed only after this test, so on failure its pointer, count and capacity
        // are what they were.
        if (!grown) throw std::bad_alloc();
        list.*entries = static_cast<Entry*>(grown);
        list.capacity = capacity;
    }
    (list.*entries)[list.count++] = entry;
}

/// The type's number in another tree that has one of the same path; 0 when it has none.
uint16_t TypeIn(TypeTreeHandle target, const compiler::CompiledType& type) {
    constexpr uint16_t kPathSize = 16390;
    // Without another tree, the type keeps the number that it has in its own.
    if (target == 0) return type.source;
    std::u16string path(kPathSize, u'\0');
    // Numbers differ between trees, so the path serves as the common key. The size passed is one
    // less than the buffer, which keeps a zero at the end for c_str.
    if (!GetPathNameEx(type.tree->handle, type.source, path.data(), kPathSize - 1)) return 0;
    return GetTypeHandleEx(target, path.c_str());
}

// Walks the rule as PropertiesOf does, but takes references only and records the way to each
// object. `target` chooses the tree whose type numbers are written.
void AddObjects(MapModel& model, const compiler::RuleObject& rule, ByteView value, TypeTreeHandle target,
                RuleObjectList& list, uint32_t firstCapacity) {
    std::optional<MapModel::Object> partitioned;
    bool isPartitioned = false;
    for (RuleReader in(value); const auto record = in.Next();) {
        if (record->Is(Opcode::PartitionOp)) isPartitioned = true;
        if (!record->Is(Opcode::Type)) continue;
        ForEachObject(model, rule, *record, partitioned, [&](const auto& path, const auto& object) {
            if (std::exchange(isPartitioned, false)) partitioned = object;
            RuleObjectItem item = {};
            const std::optional<CardId> card = object ? object->card : model.CardOf(path);
            item.lpszCard = KeepText(card ? model.Types().cards[*card].name : u"");
            item.lpszTree = KeepText(card ? model.TreeOf(*card).path : u"");
            item.lpszObject = KeepText(ReferenceText(path));
            // A reference that does not resolve is listed with its text all the same; its type,
            // arrays and length keep the zeros from the initialisation.
            if (object) {
                std::vector<uint16_t> types, indexes;
                // Step 0 is the card, which has a field of its own, so the path begins at step 1:
                // three steps give two types, two indexes and a pathLength of 2.
                for (size_t i = 1; i < object->steps.size(); ++i) {
                    const ObjectStep& step = object->steps[i];
                    types.push_back(TypeIn(target, model.Types().types[step.Type()]));
                    // Pick::First is written as number 1; other steps pass on their occurrence as
                    // it stands. Both arrays must grow together, as one pathLength serves them
                    // both.
                    indexes.push_back(step.pick == Pick::First ? uint16_t{1} : step.occurrence);
                }
                item.hType = TypeIn(target, model.Types().types[object->type]);
                item.types = KeepAll(types);
                item.indexes = KeepAll(indexes);
                item.pathLength = static_cast<uint32_t>(types.size());
            }
            Append(list, &RuleObjectList::items, item, firstCapacity);
        });
    }
}

// Resetting the list at the end leaves no pointer to a freed block in it.
void FreeObjects(RuleObjectList& list) {
    for (uint32_t i = 0; i < list.count; ++i) {
        const RuleObjectItem& item = list.items[i];
        for (void* block :
             {static_cast<void*>(item.lpszCard), static_cast<void*>(item.lpszTree), static_cast<void*>(item.lpszObject),
              static_cast<void*>(item.types), static_cast<void*>(item.indexes)}) {
            BlockFree(block);
        }
    }
    BlockFree(list.items);
    list = {};
}

// Appends to a list that may hold entries from earlier calls. `card` counts from 0 among the map's
// outputs; `index` starts at 0 in each call and counts only the rules that are listed. After a
// false, entries added before the failure are still in the list.
bool ListRules(MapModel& model, uint32_t tag, uint32_t card, CardRuleList& list, TypeTreeHandle target) {
    constexpr uint32_t kLeftCapacity = 1, kRightCapacity = 8;
    compiler::Compilation& c = model.Types();
    if (!model.IsWhole() || card >= c.maps[0].record.outputCount) return false;
    const CardId number = c.maps[0].record.Outputs()[card];
    uint32_t index = 0;
    for (uint16_t i = 1;; ++i) {
        compiler::Owned<SourceRuleEx> rule;
        // Rules are numbered from 1, and running out of them is the regular end, hence true.
        if (!GetRuleEx(model.Source().handle, model.Number(), i, &rule)) return true;
        const std::u16string object(TextView(rule.lpszLValue)), text(TextView(rule.lpszRValue));
        // With "=" in front, the object on the left reads as a rule of its own, so AddObjects can
        // take both sides.
        const std::u16string left = u"=" + object;
        // The card is the last name in the object: Sku:Item:Out gives Out. Without a separator
        // find_last_of returns npos, and npos + 1 is 0, so the whole text is compared.
        if (object.substr(object.find_last_of(u":> ") + 1) != c.cards[number].name) continue;
        const auto found = model.FindTarget(object);
        if (!found) continue;
        const RuleText filled(left), value(text);
        // One rule that cannot be read fails the whole call, whereas rules of other cards and
        // objects that are not found are passed over.
        if (!filled.IsValid() || !value.IsValid()) return false;
        CardRuleEntry entry = {tag, card, index++, c.types[found->node->type].source, {}, {}};
        const compiler::RuleObject at = {0, number, found->node};
        AddObjects(model, at, filled.Value(), target, entry.left, kLeftCapacity);
        AddObjects(model, at, value.Value(), target, entry.right, kRightCapacity);
        Append(list, &CardRuleList::entries, entry, kRightCapacity);
    }
}

}  // namespace
}  // namespace weft::mapcheck

using namespace weft;
using namespace weft::mapcheck;

extern "C" {

char16_t (*GetExecutableMapNames(const char16_t* sourcePath, uint16_t* count, uint32_t flags))[34] {
    return Answer<char16_t[34]>(
        [&] { return NamesBlock<char16_t>(ExecutableMaps(std::u16string(TextView(sourcePath)), flags), count); });
}

// Does the same work as the wide function; the path is converted on the way in, and the names on
// the way out.
char (*GetExecutableMapNamesA(const char* sourcePath, uint16_t* count, uint32_t flags))[34] {
    return Answer<char[34]>(
        [&] { return NamesBlock<char>(ExecutableMaps(ToUtf16(TextView(sourcePath)), flags), count); });
}

// The first parameter has no name and plays no part in the answer.
RuleProperties* GetRuleProperties(void*, const char16_t* sourcePath, const char16_t* mapName, const char16_t* object,
                                  const char16_t* rule) {
    const auto text = [](const char16_t* from) { return std::u16string(TextView(from)); };
    return Answer<RuleProperties>(
        [&] { return ReadProperties(text(sourcePath), text(mapName), text(object), text(rule)); });
}

RuleProperties* GetRulePropertiesA(void*, const char* sourcePath, const char* mapName, const char* object,
                                   const char* rule) {
    const auto text = [](const char* from) { return ToUtf16(TextView(from)); };
    return Answer<RuleProperties>(
        [&] { return ReadProperties(text(sourcePath), text(mapName), text(object), text(rule)); });
}

// Builds a second record with texts of its own. The wide one is left as it is, so each has to be
// freed by its own function.
RulePropertiesA* ConvertRulePropertiesA(const RuleProperties* wide) {
    if (!wide) return nullptr;
    return Answer<RulePropertiesA>([&] {
        std::vector<RulePropertyOf<char>> entries;
        for (uint32_t i = 0; i < wide->count; ++i) {
            const RulePropertyOf<char16_t>& from = wide->entries[i];
            entries.push_back({KeepUtf8(from.lpszName), KeepUtf8(from.lpszTree), from.htype, from.wRPtype});
        }
        Block record(sizeof(RulePropertiesA));
        *record.As<RulePropertiesA>() = {KeepAll(entries), wide->count};
        return static_cast<RulePropertiesA*>(record.Release());
    });
}

int32_t FreeRuleProperties(RuleProperties* record) {
    return FreeProperties(record);
}
int32_t FreeRulePropertiesA(RulePropertiesA* record) {
    return FreeProperties(record);
}

// The list must be initialised before the first call, because Append reads its pointer, count and
// capacity. Calls for several cards can share one list, with `tag` and `card` telling their
// entries apart.
int32_t GetCardRuleList(const char16_t* sourcePath, const char16_t* mapName, uint32_t tag, uint32_t card,
                        CardRuleList* list, uint32_t targetTree) {
    if (!list) return 0;
    try {
        MapModel model{std::u16string(TextView(sourcePath)), std::u16string(TextView(mapName))};
        return ListRules(model, tag, card, *list, targetTree);
    } catch (const std::bad_alloc&) {
        // Entries that were added before memory ran out stay in the list, so it still needs
        // FreeCardRuleList.
        return 0;
    }
}

// Frees what the list holds, but not the list itself, which is the caller's. It is left empty, so
// a second call finds nothing to free and the list can be filled again.
int32_t FreeCardRuleList(CardRuleList* list) {
    for (uint32_t i = 0; list && i < list->count; ++i) {
        FreeObjects(list->entries[i].left);
        FreeObjects(list->entries[i].right);
    }
    if (!list) return 1;
    BlockFree(list->entries);
    *list = {};
    return 1;
}

}  // extern "C"
