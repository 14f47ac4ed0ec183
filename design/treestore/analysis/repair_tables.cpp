// Tables of records: free ones, owners, and the links of the hierarchy.

#include <algorithm>

#include "design/treestore/analysis/repair.h"
#include "design/treestore/tree/item_properties.h"
#include "design/treestore/tree/names.h"
#include "design/treestore/tree/properties.h"

namespace weft::treestore {

namespace {

// RepairHead adds 0 to 3 to kFirstFreeRecord and kRootRecord, so 2154 to 2156 and 2161 to 2163 are
// in use although they have no names.
enum Message : uint32_t {
    kWrongLink = 2101,
    kMissingComponent = 2133,
    kSharedComponent = 2134,
    kComponentNotListed = 2135,
    kUsedComponentListed = 2132,
    kUnreachableComponent = 2136,
    kUsedTypeListed = 2137,
    kTypeNotListed = 2138,
    kUnreachableType = 2139,
    kTypesOutOfOrder = 2141,
    kComponentsOutOfOrder = 2142,
    kLostComponents = 2146,
    kNoCategoryRecord = 2150,
    kNoGroupRecord = 2151,
    kNoItemRecord = 2152,
    kFirstFreeRecord = 2153,  ///< of groups; of syntax objects, numbers and items behind it
    kStrangeGroup = 2157,
    kStrangeNumber = 2158,
    kStrangeItem = 2159,
    kRootRecord = 2160,  ///< as with free records
    kStrangeSyntax = 2164,
    kWrongCount = 2165,
    kWrongPad = 2166,
};

// ---- Free records

template <class Record>
void ChainFreeRecords(Table<Record>& table) {
    // Builds the chain from the end so that it runs upwards, and counts the used records anew.
    // Links are indexes plus 1, with 0 as the end: if records 1 and 3 of five are free, record 3
    // gets 0, record 1 gets 4, and firstFree becomes 2. A record at index kMaxSize - 1 is left out
    // of the chain.
    table.firstFree = table.used = 0;
    for (size_t i = table.Size(); i-- > 0;) {
        if (table[i].InUse()) {
            ++table.used;
        } else if (i + 1 < Table<Record>::kMaxSize) {
            table[i].nextFree = table.firstFree;
            table.firstFree = static_cast<uint16_t>(i + 1);
        }
    }
}

struct FreeListMessages {
    uint32_t outOfOrder, listedInUse, notListed;
};

/// Chains the free records anew when some are missing in their chain, or are in use.
template <class Record>
void RepairFreeList(Analysis& analysis, Table<Record>& table, const FreeListMessages& say) {
    std::vector<bool> isListed(table.Size());
    bool isRight = true, isSorted = true;
    uint16_t last = 0;
    // The walk ends at 0, at a number past the table or at a record seen before, so a damaged
    // chain cannot run without end.
    for (uint16_t number = table.firstFree; number != 0 && number <= table.Size() && !isListed[number - 1];) {
        isListed[number - 1] = true;
        isSorted &= number > last;
        last = number;
        // The link of a record in use is not followed; the walk stops there with that record
        // marked as listed.
        number = table[number - 1].InUse() ? uint16_t{0} : table[number - 1].nextFree;
    }
    if (!isSorted) analysis.Warning(say.outOfOrder, {});
    // Covers the table except for a record at index kMaxSize - 1, which ChainFreeRecords leaves
    // out as well and which would otherwise be reported as not listed.
    for (size_t i = 0; i + 1 < std::min(table.Size() + 1, Table<Record>::kMaxSize); ++i) {
        // A record is right when it is either listed or in use. Both at once, or neither, is
        // damage.
        if (isListed[i] != table[i].InUse()) continue;
        isRight = false;
        analysis.Warning(isListed[i] ? say.listedInUse : say.notListed, {}, i);
    }
    if (!isRight || !isSorted) ChainFreeRecords(table);
}

// ---- Property records

/// Record 0 is the root's.
template <class Record>
void RepairHead(Analysis& analysis, Table<Record>& table, uint32_t kind, auto inUse) {
    // Comes before Take, which must not meet a chain that starts outside the table.
    if (table.firstFree > table.Size()) {
        ChainFreeRecords(table);
        analysis.Warning(kFirstFreeRecord + kind, {});
    }
    if (table.Size() == 0) table.Take();
    Record& root = table[0];
    if (root.InUse() && root.owner == 0) return;
    root.owner = 0;
    // The caller says how to mark a record, because numbers and items keep that mark in their
    // flags and the others in their use field.
    inUse(root);
    // Record 0 may have stood in the chain as free until now, so the chain is built again without
    // it.
    ChainFreeRecords(table);
    analysis.Warning(kRootRecord + kind, {});
}

template <class Record>
using RecordOfType = Record* (Tables::*)(uint16_t);

// Asks in both directions: the owner must exist, and its own lookup must lead back to this very
// record. A second record that claims the same owner fails the comparison of addresses.
template <class Record>
bool IsOfType(Tree& tree, const Record& record, RecordOfType<Record> recordOf) {
    return tree.Type(record.owner) && (tree.*recordOf)(record.owner) == &record;
}

/// Those of types: nothing keeps the texts of other records.
template <class Record>
void RepairPads(Analysis& analysis, Table<Record>& table, RecordOfType<Record> recordOf) {
    constexpr size_t kShortest = 4, kLongest = 10;  // length, language, character set and up to six bytes of text
    Tree& tree = analysis.tree;
    for (Record& record : table.records) {
        if (!record.InUse() || record.pad == 0 || !IsOfType(tree, record, recordOf)) continue;
        const size_t size = tree.Text(Pool::Syntax, record.pad).size();
        // Sizes 4 to 10 stay; 3 or 11 bytes are cleared together with their flags.
        if (size >= kShortest && size <= kLongest) continue;
        tree.ClearText(Pool::Syntax, record.pad);
        record.padFlags = {};
        analysis.Warning(kWrongPad, record.owner);
    }
}

/// A type without a record of its own takes after its parent.
class PropertyRepair {
  public:
    PropertyRepair(Analysis& analysis, uint16_t type)
        : analysis_(analysis), tree_(analysis.tree), type_(type), parent_(tree_.ParentOf(type)) {}

    // The walk comes to a type before those below it, so the parent has been mended by the time
    // its properties are copied.
    void Run() {
        const TypeRecord& record = tree_.types[type_];
        if (record.IsGroup() && !tree_.GroupOf(type_)) {
            // Must be read before the copy, since CopyGroup sets groupRecord to 0 in the same
            // record. Strange means that a record stands at that number but is not this type's;
            // otherwise there is none.
            const bool isStrange = tree_.groups.At(record.groupRecord) && record.groupRecord != 0;
            CopyGroup();
            Warn(isStrange ? kStrangeGroup : record.IsCategory() ? kNoCategoryRecord : kNoGroupRecord);
        }
        if (record.IsItem() && !tree_.ItemOf(type_) && !tree_.NumberOf(type_)) {
            const bool isNumber = record.IsNumber();
            const bool isStrange = record.itemRecord != 0 && (isNumber ? tree_.numbers.At(record.itemRecord) != nullptr
                                                                       : tree_.items.At(record.itemRecord) != nullptr);
            // A number and another item keep their records in different tables, so the test above
            // has looked in the one that fits before the copy replaces the link.
            CopyItem(tree_, type_, tree_, parent_);
            Warn(isStrange             ? (isNumber ? kStrangeNumber : kStrangeItem)
                 : record.IsCategory() ? kNoCategoryRecord
                                       : kNoItemRecord);
        }
        // Syntax of its own is optional and 0 means none, so a wrong link is simply cut and
        // nothing is copied from the parent.
        if (record.syntaxRecord != 0 && !tree_.SyntaxOf(type_)) {
            tree_.types[type_].syntaxRecord = 0;
            Warn(kStrangeSyntax);
        }
    }

  private:
    void CopyGroup() {
        Flags<Format>& format = tree_.types[type_].format;
        // The kind of group has to fit the data copied from the parent.
        for (Format bit : {Format::Fixed, Format::Delimited}) format.Set(bit, tree_.types[parent_].format.Has(bit));
        // Set to 0 ahead of the copy, so that the type no longer points at a record that may
        // belong to another.
        tree_.types[type_].groupRecord = 0;
        treestore::CopyGroup(tree_, type_, tree_, parent_);
        // A component belongs to one group. A list copied from the parent would share its
        // components, which RepairComponents treats as damage.
        ClearComponents(tree_, type_);
    }
    void Warn(uint32_t message) { analysis_.Warning(message, type_); }

    Analysis& analysis_;
    Tree& tree_;
    uint16_t type_, parent_;
};

/// Frees the records that belong to no type.
template <class Record>
void FreeStrays(Tree& tree, Table<Record>& table, RecordOfType<Record> recordOf) {
    // Starts at 1, since record 0 is the root's and RepairHead has seen to it.
    for (size_t i = 1; i < table.Size(); ++i) {
        Record& record = table[i];
        if (record.InUse() && !IsOfType(tree, record, recordOf)) record = {};
    }
    ChainFreeRecords(table);
}

// ---- Links between types

/// Goes along the subtypes and sets the links back. False when the way leads elsewhere: what is behind that link cannot
/// be found any more.
bool RepairChildren(Analysis& analysis, uint16_t parent) {
    Tree& tree = analysis.tree;
    TypeRecord& record = tree.types[parent];
    std::vector<uint16_t> children;
    std::vector<bool> visited(tree.types.Size());
    for (uint16_t child = record.firstChild; child != 0; child = tree.types[child].next) {
        // Three things end the way: no type at that number, a child that names another parent, and
        // a child met before, which would be a circle.
        if (!tree.Type(child) || tree.types[child].parent != parent || visited[child]) {
            analysis.Error(kWrongLink, parent, children.size() + 1);
            return false;
        }
        visited[child] = true;
        // The forward links are taken as the truth. With children 4, 7 and 9, the links back
        // become 0, 4 and 7 and lastChild becomes 9, without a message if they differed. A wrong
        // count is mended with a warning and is no failure.
        tree.types[child].previous = children.empty() ? uint16_t{0} : children.back();
        children.push_back(child);
    }
    record.lastChild = children.empty() ? uint16_t{0} : children.back();
    if (record.childCount == children.size()) return true;
    record.childCount = static_cast<uint16_t>(children.size());
    analysis.Warning(kWrongCount, parent);
    return true;
}

/// Its properties go with it, and what refers to it is mended later.
void FreeType(Tree& tree, uint16_t type) {
    // The properties are freed while the type still has the numbers that lead to them; PutBack has
    // to be last.
    FreeItemRecord(tree, type);
    FreeGroupRecord(tree, type);
    FreeSyntaxRecord(tree, type);
    FreeXmlRecord(tree, type);
    tree.types.PutBack(type);
}

}  // namespace

// The first records and the chains come first, the pads after them. The numbers 0 to 3 pick the
// message for each table and must follow the order in Message.
void RepairTables(Analysis& analysis) {
    Tree& tree = analysis.tree;
    const auto use = [](auto& record) { record.use.Set(RecordMark::InUse); };
    RepairHead(analysis, tree.groups, 0, use);
    RepairHead(analysis, tree.syntaxes, 1, use);
    RepairHead(analysis, tree.numbers, 2, [](NumberRecord& record) { record.flags.Set(NumberFlag::InUse); });
    RepairHead(analysis, tree.items, 3, [](ItemRecord& record) { record.flags.Set(ItemFlag::InUse); });
    RepairPads(analysis, tree.numbers, &Tables::NumberOf);
    RepairPads(analysis, tree.items, &Tables::ItemOf);
}

void RepairTypeLinks(Analysis& analysis) {
    bool areFound = true;
    for (size_t i = 0; i < analysis.tree.types.Size(); ++i) {
        // Goes by table index, because the walk of ForEachType depends on the very links being
        // mended. RepairChildren runs for all types even after a failure, so that the broken links
        // are reported together before the stop.
        if (analysis.tree.Type(i)) areFound &= RepairChildren(analysis, static_cast<uint16_t>(i));
    }
    if (!areFound) throw Analysis::Stopped{};
    analysis.ForEachType([&](uint16_t type) { PropertyRepair(analysis, type).Run(); });
    Tree& tree = analysis.tree;
    // Has to follow PropertyRepair, which tells a strange record from a missing one by what still
    // stands in the tables.
    FreeStrays(tree, tree.groups, &Tables::GroupOf);
    FreeStrays(tree, tree.syntaxes, &Tables::SyntaxOf);
    FreeStrays(tree, tree.items, &Tables::ItemOf);
    FreeStrays(tree, tree.numbers, &Tables::NumberOf);
}

void RepairUnusedTypes(Analysis& analysis) {
    Tree& tree = analysis.tree;
    // What the walk from the root does not reach but the table still holds is freed. The chain of
    // free records is checked after that, as freeing changes it.
    std::vector<bool> isReached(tree.types.Size());
    isReached[0] = true;
    analysis.ForEachType([&](uint16_t type) { isReached[type] = true; });
    for (size_t i = 0; i < tree.types.Size(); ++i) {
        if (isReached[i] || !tree.Type(i)) continue;
        FreeType(tree, static_cast<uint16_t>(i));
        analysis.Warning(kUnreachableType, {}, i);
    }
    RepairFreeList(analysis, tree.types, {kTypesOutOfOrder, kUsedTypeListed, kTypeNotListed});
}

// ---- Components

namespace {

/// A component whose record or type is lost keeps its place under the name of an unknown type.
void MakeUnknown(Tree& tree, ComponentRecord& component) {
    // With ByText set, the type field holds the id of a text and no longer a type number, so both
    // have to change together.
    component.type = tree.AddText(Pool::Texts, MessageText(kMessageUnknownType));
    component.flags.Clear(ComponentFlag::HasAny);
    component.flags.Set(ComponentFlag::ByText);
    component.flags.Set(ComponentFlag::InUse);
}

uint16_t AddUnknown(Tree& tree) {
    const uint16_t number = tree.components.Take();
    MakeUnknown(tree, tree.components[number]);
    return number;
}

uint16_t AddCopy(Tree& tree, uint16_t from) {
    // Taken before any reference into the table is made, since the table may grow here.
    const uint16_t number = tree.components.Take();
    ComponentRecord& copy = tree.components[number] = tree.components[from];
    // The copy adds its texts anew, so that both components count as users and one can go without
    // taking the text from the other.
    copy.rule = tree.AddText(Pool::Rules, tree.Text(Pool::Rules, copy.rule));
    if (copy.IsText()) copy.type = tree.AddText(Pool::Texts, tree.Text(Pool::Texts, copy.type));
    return number;
}

}  // namespace

void RepairComponents(Analysis& analysis) {
    Tree& tree = analysis.tree;
    // The list is emptied as it is read, so its types are dealt with once. Those that are gone,
    // have no components or have a list after all are passed over.
    for (uint16_t type : std::exchange(tree.lostLists, {})) {
        if (!tree.Type(type) || !tree.types[type].HasComponents() || !tree.ComponentsOf(type).empty()) continue;
        ClearComponents(tree, type);
        analysis.Warning(kLostComponents, type);
    }
    std::vector<bool> isTaken(tree.components.Size());
    const auto repair = [&](uint16_t type) {
        GroupRecord* group = tree.types[type].HasComponents() ? tree.GroupOf(type) : nullptr;
        if (!group) return;
        std::vector<uint16_t>& components = group->components;
        // The first group to name a component keeps it: if two groups list 12, the second gets a
        // copy under a new number. A missing one is replaced in its place and not removed, since
        // positions in the list are what components of subtypes refer to.
        for (size_t i = 0; i < components.size(); ++i) {
            const uint16_t number = components[i];
            if (!tree.components.At(number)) {
                components[i] = AddUnknown(tree);
                analysis.Error(kMissingComponent, type, i + 1);
            } else if (isTaken[number]) {
                components[i] = AddCopy(tree, number);
                analysis.Error(kSharedComponent, type, i + 1, number);
            }
            // AddUnknown and AddCopy can make the table longer, so the marks have to grow before
            // the new number is set.
            isTaken.resize(tree.components.Size());
            isTaken[components[i]] = true;
        }
    };
    repair(0);
    analysis.ForEachType(repair);
    // Needs the marks of the root and of all types reached; a component in use that none of them
    // took is freed.
    for (size_t i = 0; i < isTaken.size(); ++i) {
        if (isTaken[i] || !tree.components.At(i)) continue;
        FreeComponentRecord(tree, static_cast<uint16_t>(i));
        analysis.Warning(kUnreachableComponent, {}, i);
    }
}

void RepairUnusedComponents(Analysis& analysis) {
    constexpr uint32_t kUnknownComponent = 2131;
    Tree& tree = analysis.tree;
    for (size_t i = 0; i < tree.components.Size(); ++i) {
        ComponentRecord* component = tree.components.At(i);
        if (!component) continue;
        // The type field is looked up among texts or types according to the component's kind. When
        // the target is gone, the component stays in its list as an unknown type.
        const bool isKnown =
            component->IsText() ? tree.Texts(Pool::Texts).Has(component->type) : tree.Type(component->type) != nullptr;
        if (isKnown) continue;
        MakeUnknown(tree, *component);
        analysis.Warning(kUnknownComponent, {}, i);
    }
    // Comes last, since RepairComponents has both taken and freed records by now.
    RepairFreeList(analysis, tree.components, {kComponentsOutOfOrder, kUsedComponentListed, kComponentNotListed});
}

}  // namespace weft::treestore
