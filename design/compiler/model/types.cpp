/*
 * Gives types of a source tree their numbers and records in the compiled map, and marks the
 * finished records in closing passes. CompileType makes a record at once, with those of the types
 * around it, and queues the contents; the outermost call works through the queue, while calls made
 * by that work just add to it. The table tree.compiled leads from a source handle to its number,
 * so circles of types end there. The closing passes follow components, partitions and comment
 * types, so they have to run when nothing is left to compile.
 */
#include "design/compiler/model/types.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace weft::compiler {
namespace {

constexpr uint16_t kStringXmlNames = kStringXmlFirst, kStringXmlText = kStringXmlFirst + 1;

/// How GetPartitionInfo tells partitions apart.
constexpr uint8_t kByRestrictions = 1, kByInitiators = 2;

/// By ItemKind.
constexpr ItemFormat kItemFormats[] = {ItemFormat::Number, ItemFormat::Text, ItemFormat::DateTime, ItemFormat::Syntax};

/// A category is an item and a group; in the file it has the fields of a group.
bool IsItem(const StructTypeInfo& info) {
    return info.byClass != kClassGroup;
}
bool IsGroup(const StructTypeInfo& info) {
    return info.byClass != kClassItem;
}

// Puts the child behind the subtypes that the parent has. The child's own nextSibling stays as it
// was, so a type that is linked a second time needs it cleared first, as CompilePartitions does.
// subtypeCount is left to CreateRecord.
void LinkAsLast(Compilation& c, TypeId parent, TypeId child) {
    TypeRecord& around = c.types[parent].record;
    TypeRecord& record = c.types[child].record;
    record.previousSibling = around.lastSubtype;
    if (around.lastSubtype != kNoType) {
        c.types[around.lastSubtype].record.nextSibling = child;
    } else {
        around.firstSubtype = child;
    }
    around.lastSubtype = child;
}

void SetName(Compilation& c, TypeId number, std::u16string_view name) {
    CompiledType& type = c.types[number];
    type.name = ToUtf8(name);
    type.record.name = c.Intern(Pool::TypeNames, type.name);
    // Types of one name form a chain with the newest in front. Links hold the number plus one: if
    // type 5 and then type 9 have the same name, the chain begins with 10 and type 9 leads on to
    // 6.
    type.record.nextOfName = c.In(Pool::TypeNames).Chain(type.record.name);
    c.In(Pool::TypeNames).SetChain(type.record.name, static_cast<uint16_t>(static_cast<size_t>(number) + 1));
}

// Copies the way of splitting from parent to partition, so the parent has to have its state
// already; CreateType sees to that by working from the root down. A kind other than the two
// constants sets neither flag.
void SetPartitionKind(CompiledType& type, const CompiledType& parent) {
    Flags<TypeState>& state = type.record.state;
    if (type.Is(TypeClass::Partitioned)) {
        const uint8_t kind = GetPartitionInfo(type.tree->handle, type.source);
        state.Set(TypeState::SplitByInitiators, kind == kByInitiators);
        state.Set(TypeState::SplitByRestrictions, kind == kByRestrictions);
    }
    if (parent.Is(TypeClass::Partitioned)) {
        state.Set(TypeState::PartByInitiators, parent.record.state.Has(TypeState::SplitByInitiators));
        state.Set(TypeState::PartByRestrictions, parent.record.state.Has(TypeState::SplitByRestrictions));
    }
}

/// The record with its place among the other types.
TypeId CreateRecord(Compilation& c, SourceTree& tree, uint16_t source, TypeId parent) {
    const std::optional<StructTypeInfo> info = tree.Info(source);
    if (!info || c.types.size() >= kMaxTypes) FailType(tree, source);

    const auto number = static_cast<TypeId>(c.types.size());
    CompiledType& type = c.types.emplace_back();
    type.tree = &tree;
    type.source = source;
    tree.compiled[source] = number;
    type.record.parent = parent;
    ++c.types[parent].record.subtypeCount;
    LinkAsLast(c, parent, number);

    Flags<TypeClass>& classes = type.record.classes;
    classes.Set(TypeClass::Item, IsItem(*info));
    classes.Set(TypeClass::Group, IsGroup(*info));
    classes.Set(TypeClass::Binary, IsItem(*info) && (info->wItemFormat & 1) != 0);
    classes.Set(TypeClass::FixedGroup, IsGroup(*info) && info->wGroupFormat == kFormatFixed);
    classes.Set(TypeClass::DelimitedGroup, IsGroup(*info) && info->wGroupFormat == kFormatDelimited);
    classes.Set(TypeClass::Partitioned, info->bPartitioned != 0);
    type.record.item.format.Set(kItemFormats[info->byItemType % std::size(kItemFormats)], IsItem(*info));
    SetPartitionKind(type, c.types[parent]);
    SetName(c, number, tree.Name(source));
    return number;
}

/// With those around it that are not there yet.
TypeId CreateType(Compilation& c, SourceTree& tree, uint16_t source) {
    // Climbs from the type to the first one that has a number, or past the root, then makes the
    // records on the way back down. With root 1 compiled, 4 below it and 9 below 4, a request for
    // 9 collects 9 and 4, then makes 4 and after it 9, as a parent's record must exist first.
    std::vector<uint16_t> missing;
    const uint16_t root = GetRootTypeHandle(tree.handle);
    uint16_t around = source;
    for (; around != 0 && tree.compiled[around] == kNoType;
         around = around == root ? 0 : GetParentType(tree.handle, around)) {
        missing.push_back(around);
        if (missing.size() > tree.compiled.size()) FailType(tree, source);
    }
    if (around == 0 && missing.back() != root) FailType(tree, source);
    TypeId number = around == 0 ? kNoType : tree.compiled[around];
    for (; !missing.empty(); missing.pop_back()) number = CreateRecord(c, tree, missing.back(), number);
    return number;
}

void CompileTypeStrings(Compilation& c, CompiledType& type, const StructTypeInfo& info) {
    const SourceTree& tree = *type.tree;
    TypeRecord& record = type.record;
    record.documentType = info.wDocumentType;
    record.metadata = info.wMetadata;
    record.typeString = c.Intern(Pool::Texts, ToUtf8(tree.TypeString(type.source, kStringLocation)));
    if (!info.bXmlType) return;

    if ((info.wDocumentType & kFirstSchemaDocument) != 0) {
        // The names of the first schema document come as bytes in the byte order of the
        // compilation, so they are fetched into a buffer and not as a string. A negative size is
        // stored as an empty entry.
        std::vector<uint8_t> names(UINT16_MAX);
        const int size = __GetTypeXmlString(tree.handle, type.source, kStringXmlNames, names.data(), UINT16_MAX,
                                            c.IsBigEndian() ? 1 : 0);
        record.xmlNames = c.Intern(Pool::XmlNames, ByteView(names.data(), static_cast<size_t>(std::max(size, 0))));
    } else {
        record.xmlNames = c.Intern(Pool::XmlNames, ToUtf8(tree.TypeString(type.source, kStringXmlNames)));
    }
    record.xmlText = c.Intern(Pool::XmlTexts, ToUtf8(tree.TypeString(type.source, kStringXmlText)));
    StructXmlAttributes attributes{};
    if (!GetXmlAttributes(tree.handle, type.source, &attributes)) return;
    record.xmlFlags = attributes.byMixed;
    record.xmlProperty1 = attributes.byElementForm;
    record.xmlProperty2 = attributes.byAttribForm;
}

/// All of them, in the order of the tree, whichever was compiled first.
void CompilePartitions(Compilation& c, TypeId number) {
    // The reference is used again after CompileType may have added records, so c.types must keep
    // its elements in place as it grows.
    CompiledType& type = c.types[number];
    std::vector<TypeId> partitions;
    for (const uint16_t source : type.tree->Subtypes(type.source)) {
        partitions.push_back(CompileType(c, *type.tree, source));
    }
    // CreateRecord linked the partitions in the order of requests, so the list is built anew. If C
    // was compiled before A and B, it ran C, A, B and now becomes A, B, C.
    type.record.firstSubtype = type.record.lastSubtype = kNoType;
    for (const TypeId partition : partitions) {
        // Without this C would still lead to A, and a walk along the siblings would not end.
        c.types[partition].record.nextSibling = kNoType;
        LinkAsLast(c, number, partition);
    }
}

/// All that the type consists of and refers to.
void CompleteType(Compilation& c, TypeId number) {
    CompiledType& type = c.types[number];
    const std::optional<StructTypeInfo> info = type.tree->Info(type.source);
    if (!info) FailType(*type.tree, type.source);
    CompileTypeStrings(c, type, *info);
    if (IsGroup(*info)) {
        CompileGroup(c, type, *info);
    } else {
        CompileItem(c, type, *info);
        CompileRestrictions(c, type, *info);
    }
    CompileSyntaxObjects(c, type);
    if (type.Is(TypeClass::Partitioned)) CompilePartitions(c, number);
}

}  // namespace

TypeId CompileType(Compilation& c, SourceTree& tree, uint16_t source) {
    if (source == 0 || source >= tree.compiled.size()) FailType(tree, source);
    const TypeId number = tree.compiled[source] != kNoType ? tree.compiled[source] : CreateType(c, tree, source);
    // Queued once, however often it is asked for. A record that CreateType made just because it
    // lies around another is not marked, so its contents wait for a request of its own.
    if (!std::exchange(c.types[number].isRequested, true)) c.requestedTypes.push_back(number);

    // Types refer to each other in circles and over thousands of steps, so the first request does the work for all that
    // follow from it.
    if (std::exchange(c.isCompletingTypes, true)) return number;
    // Also runs when FailType throws. If the flag stayed set, later calls would just queue types
    // and no call would complete them.
    struct Completion {
        Compilation& c;
        ~Completion() {
            c.isCompletingTypes = false;
            c.requestedTypes.clear();
        }
    } completion{c};
    // Take A with component B, which has A as a component: completing A queues B, completing B
    // finds A requested already, and the queue runs empty.
    for (; !c.requestedTypes.empty(); c.requestedTypes.pop_front()) CompleteType(c, c.requestedTypes.front());
    return number;
}

TypeId CompileUsedType(Compilation& c, SourceTree& tree, uint16_t source) {
    const TypeId number = CompileType(c, tree, source);
    // MarkRecordedTypes takes the first mark for the type alone and the second as the start of its
    // way to the types inside.
    c.types[number].isUsed = c.types[number].isUsedWhole = true;
    return number;
}

void FailType(const SourceTree& tree, uint16_t type, CompileStatus status, std::u16string_view message) {
    std::u16string object = tree.FullName(type);
    if (object.empty()) object = u"<unknown type>";
    if (!message.empty()) object = std::u16string(message) + u" in Type " + tree.Name(type) + u" of " + object;
    throw CompileError{status, object};
}

// ---------------------------------------------------------------------------------------------------------- closing

void MarkRecordedTypes(Compilation& c) {
    std::vector<TypeId> left;
    for (const TypeId type : c.types.Ids()) {
        // Set from isUsed for each type, so a mark from before is also taken away. The walk below
        // then adds what lies inside types used whole.
        c.types[type].record.classes.Set(TypeClass::Recorded, c.types[type].isUsed);
        if (c.types[type].isUsedWhole) left.push_back(type);
    }
    ById<TypeId, bool> isWhole(c.types.size());
    while (!left.empty()) {
        const TypeId number = left.back();
        left.pop_back();
        if (isWhole[number]) continue;
        isWhole[number] = true;
        CompiledType& type = c.types[number];
        type.record.classes.Set(TypeClass::Recorded);
        if (type.Is(TypeClass::Partitioned)) {
            for (TypeId part = type.record.firstSubtype; part != kNoType; part = c.types[part].record.nextSibling) {
                left.push_back(part);
            }
        }
        const GroupFields& group = type.record.group;
        for (size_t i = 0; i < group.componentCount; ++i) left.push_back(c.components[group.firstComponent + i].type);
        if (type.record.IsGroup() && group.commentType != kNoType) left.push_back(group.commentType);
    }
}

void MarkBinaryBeginnings(Compilation& c) {
    ById<TypeId, std::vector<TypeId>> beginWith(c.types.size());  // groups by the types that may stand first in them
    std::vector<TypeId> left;
    for (const TypeId type : c.types.Ids()) {
        if (!c.types[type].record.IsGroup() && c.types[type].Is(TypeClass::Binary)) left.push_back(type);
        const GroupFields& group = c.types[type].record.group;
        for (size_t at = 0; at < group.componentCount; ++at) {
            const ComponentRecord& component = c.components[group.firstComponent + at];
            beginWith[component.type].push_back(type);
            // A component that must occur ends the search, as nothing behind it can come first. Of
            // A with minimum 0, B with minimum 1 and C, the group is entered under A and B.
            if (component.minimum != 0) break;
        }
    }
    while (!left.empty()) {
        const TypeId type = left.back();
        left.pop_back();
        for (const TypeId group : beginWith[type]) {
            Flags<SyntaxFlag>& flags = c.types[group].record.group.delimiterFlags;
            if (flags.Has(SyntaxFlag::MayBeginBinary)) continue;
            flags.Set(SyntaxFlag::MayBeginBinary);
            left.push_back(group);
        }
    }
}

void MarkRecursiveTypes(Compilation& c) {
    // Types that lead to each other make a strongly connected part of the graph of components (Tarjan's algorithm,
    // without recursion, as types nest as deep as their tree likes).
    struct Visit {
        TypeId type;
        size_t component = 0;
    };
    ById<TypeId, uint32_t> order(c.types.size()), lowest(c.types.size());
    ById<TypeId, bool> isOpen(c.types.size());
    std::vector<TypeId> open;
    uint32_t count = 0;
    for (const TypeId start : c.types.Ids()) {
        if (start == kNoType || order[start] != 0) continue;
        std::vector<Visit> way = {{start}};
        while (!way.empty()) {
            const TypeId type = way.back().type;
            if (order[type] == 0) {
                order[type] = lowest[type] = ++count;
                open.push_back(type);
                isOpen[type] = true;
            }
            const GroupFields& group = c.types[type].record.group;
            if (way.back().component < group.componentCount) {
                const TypeId next = c.components[group.firstComponent + way.back().component++].type;
                if (order[next] == 0) {
                    way.push_back({next});
                } else if (isOpen[next]) {
                    // Types that are no longer open belong to a part already closed and do not
                    // lead back here, so they do not count.
                    lowest[type] = std::min(lowest[type], order[next]);
                }
                // A group that directly contains itself may be a part of one type, which the test
                // of isCircle does not see.
                if (next == type) c.types[type].record.group.flags.Set(GroupFlag::Recursive);
                continue;
            }
            way.pop_back();
            if (!way.empty()) lowest[way.back().type] = std::min(lowest[way.back().type], lowest[type]);
            if (lowest[type] != order[type]) continue;
            // With A containing B, and B containing A and C, C closes alone with lowest 3. B takes
            // 1 from A, so it stays open until A closes; then B is on top, and both are marked.
            const bool isCircle = open.back() != type;
            for (TypeId member{}; member != type;) {
                member = open.back();
                open.pop_back();
                isOpen[member] = false;
                if (isCircle) c.types[member].record.group.flags.Set(GroupFlag::Recursive);
            }
        }
    }
}

}  // namespace weft::compiler
