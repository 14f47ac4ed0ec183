/*
 * Hands out and takes back the records of an open tree, follows the references between them, and
 * keeps its texts with a count of their uses. The property lookups check that the record a type
 * names is in use and names that type as its owner, so a wrong number in a file ends in null or an
 * empty list. Walks from type to type stop after as many steps as the table has records, which
 * ends them even on a cycle.
 */
#include "design/treestore/tree/tree.h"

#include <algorithm>

namespace weft::treestore {

namespace {

template <class Record>
constexpr Failure kFullTable = Failure::TableFull;
template <>
constexpr Failure kFullTable<ComponentRecord> = Failure::ComponentsFull;

/// A property record belongs to the type that it names as its owner; record 0 to the root alone.
template <class Record>
Record* OwnedBy(Table<Record>& table, uint16_t record, uint16_t type) {
    // Number 0 doubles as "none": type 7 with record 0 gets null, and so does the root with any
    // other record.
    if ((record == 0) != (type == 0)) return nullptr;
    Record* found = table.At(record);
    return found && found->owner == type ? found : nullptr;
}

}  // namespace

// ---- Tables

template <class Record>
uint16_t Table<Record>::Take() {
    // A damaged chain may lead to a record in use; what it would lead to behind that is given up.
    if (firstFree == 0 || firstFree > Size() || records[firstFree - 1].InUse()) Grow();
    // Grow may have moved the records, so pointers into the table from before the call to Take no
    // longer hold.
    const uint16_t index = firstFree - 1;
    firstFree = records[index].nextFree;
    records[index] = {};
    ++used;
    return index;
}

// Walks to the first link that is not below the record's number and puts the record in there: with
// the chain 2, 5, index 3 is number 4 and the chain becomes 2, 4, 5. The record must not be on the
// chain already, or it would link to itself.
template <class Record>
void Table<Record>::PutBack(uint16_t index) {
    const uint16_t number = index + 1;
    uint16_t* link = &firstFree;
    for (size_t steps = Size(); steps > 0 && *link != 0 && *link < number && *link <= Size(); --steps) {
        link = &records[*link - 1].nextFree;
    }
    records[index] = {};
    records[index].nextFree = *link;
    *link = number;
    // The count may come from a file, and below zero it would wrap to 65535.
    if (used > 0) --used;
}

template <class Record>
void Table<Record>::Grow() {
    const size_t size = Size();
    // A table grown from nothing in steps of 256 ends at 65280 records, as another step would need
    // 65536.
    if (size == kMaxSize || size == kMaxSize + 1 - kStep) throw TreeFailure{kFullTable<Record>};
    const size_t newSize = std::min(size + kStep, kMaxSize);
    // The new records are chained up to this number, and the last keeps link 0: in an empty table
    // 1 leads to 2 and so on to 256. From 65300 records the table grows to 65535, but the chain
    // ends at 65534.
    const size_t lastFree = std::min(size + kStep, kMaxSize - 1);
    records.resize(newSize);
    for (size_t i = size; i + 1 < lastFree; ++i) records[i].nextFree = static_cast<uint16_t>(i + 2);
    firstFree = static_cast<uint16_t>(size + 1);
}

// The member definitions are in this file, so a new kind of record needs a line here and its
// extern twin in the header.
template class Table<TypeRecord>;
template class Table<GroupRecord>;
template class Table<SyntaxRecord>;
template class Table<ItemRecord>;
template class Table<NumberRecord>;
template class Table<ComponentRecord>;

// Links hold record numbers as they are, and link 0 means the record right behind, so new records
// need no chaining: an empty table grows to 100, gives out 1 and has 2 next.
uint16_t XmlTable::Take() {
    if (nextRecord == 0) nextRecord = 1;
    const size_t size = records.size();
    if (nextRecord >= size || records[nextRecord].InUse()) {
        if (size + kStep > UINT16_MAX) throw TreeFailure{Failure::TableFull};
        nextRecord = static_cast<uint16_t>(std::max<size_t>(size, 1));
        records.resize(size + kStep);
    }
    const uint16_t index = nextRecord;
    const uint16_t link = records[index].nextFree;
    nextRecord = link ? link : static_cast<uint16_t>(index + 1);
    records[index] = {};
    ++used;
    return index;
}

void XmlTable::PutBack(uint16_t index) {
    records[index] = {};
    records[index].nextFree = nextRecord;
    nextRecord = index;
    if (used > 0) --used;
}

GroupRecord* Tables::GroupOf(uint16_t type) {
    return OwnedBy(groups, types[type].groupRecord, type);
}
SyntaxRecord* Tables::SyntaxOf(uint16_t type) {
    return OwnedBy(syntaxes, types[type].syntaxRecord, type);
}

// The field itemRecord counts in one of two tables, and IsNumber decides which; NumberOf is the
// other half.
ItemRecord* Tables::ItemOf(uint16_t type) {
    return types[type].IsNumber() ? nullptr : OwnedBy(items, types[type].itemRecord, type);
}

NumberRecord* Tables::NumberOf(uint16_t type) {
    return types[type].IsNumber() ? OwnedBy(numbers, types[type].itemRecord, type) : nullptr;
}

XmlRecord* Tables::XmlOf(uint16_t type) {
    XmlRecord* found = xml.At(types[type].xmlRecord);
    return found && found->owner == type ? found : nullptr;
}

std::vector<Restriction>* Tables::RestrictionsOf(uint16_t type) {
    if (ItemRecord* item = ItemOf(type)) return &item->restrictions;
    if (NumberRecord* number = NumberOf(type)) return &number->restrictions;
    return nullptr;
}

std::vector<uint16_t> Tables::ComponentsOf(uint16_t type) const {
    const GroupRecord* group = types[type].HasComponents() ? GroupOf(type) : nullptr;
    if (!group) return {};
    std::vector<uint16_t> found = group->components;
    // Numbers that lead nowhere drop out, so positions may differ from those in the group's own
    // list: 4, 9, 5 with 9 free gives 4, 5.
    std::erase_if(found, [&](uint16_t component) { return !components.At(component); });
    return found;
}

std::vector<uint16_t> Tables::ChildrenOf(uint16_t type) const {
    std::vector<uint16_t> children;
    for (uint16_t child = types[type].firstChild; child != 0 && Type(child) && children.size() < types.Size();
         child = types[child].next) {
        children.push_back(child);
    }
    return children;
}

uint16_t Tables::ParentOf(uint16_t type) const {
    const TypeRecord* record = Type(type);
    return record && Type(record->parent) ? record->parent : 0;
}

std::vector<uint16_t> Tables::ChainOf(uint16_t type) const {
    std::vector<uint16_t> chain;
    while (type != 0 && Type(type) && chain.size() < types.Size()) {
        chain.push_back(type);
        type = ParentOf(type);
    }
    return chain;
}

bool Tables::IsInside(uint16_t type, uint16_t ancestor) const {
    if (ancestor == 0) return true;
    for (size_t steps = types.Size(); steps > 0 && type != 0; --steps) {
        if (type == ancestor) return true;
        type = ParentOf(type);
    }
    return false;
}

// ---- Texts

PoolTraits TraitsOf(Pool pool) {
    constexpr uint8_t kSmallRecord = 2, kLargeRecord = 4;
    switch (pool) {
        case Pool::TypeNames:
            return {.recordShift = kSmallRecord, .chained = true};
        case Pool::Restrictions:
        case Pool::Syntax:
        case Pool::Rules:
            return {.recordShift = kSmallRecord, .keepsBlanks = true};
        case Pool::RestrictionDescriptions:
        case Pool::Texts:
            return {.recordShift = kLargeRecord};
        default:
            return {.recordShift = kLargeRecord, .keepsBlanks = true};
    }
}

Tree::Tree() {
    for (Pool pool : kPools) Texts(pool) = RecordPool(TraitsOf(pool));
}

uint16_t Tree::AddText(Pool pool, std::string_view text) {
    // A damaged file may have an entry for the empty text.
    const bool isEmpty = text.empty() || (!TraitsOf(pool).keepsBlanks && text.find_first_not_of(' ') == text.npos);
    if (isEmpty) return 0;
    const uint16_t id = Texts(pool).Intern(text);
    if (id != 0) return id;
    if (Texts(pool).IsFull()) throw TreeFailure{Failure::PoolFull};
    throw TreeRefusal{};
}

void Tree::SetText(Pool pool, uint16_t& id, std::string_view text) {
    // Adding comes first: if it throws, the id still holds its old text, and a text replaced by
    // itself does not lose its last use in between.
    const uint16_t added = AddText(pool, text);
    Texts(pool).Release(id);
    id = added;
}

std::string_view Tree::Name(uint16_t type) const {
    const TypeRecord* record = Type(type);
    return record ? Text(Pool::TypeNames, record->name) : std::string_view();
}

std::vector<uint16_t> Tree::TypesNamed(uint16_t name) const {
    std::vector<uint16_t> found;
    for (uint16_t number = Texts(Pool::TypeNames).Chain(name);
         number != 0 && Type(number - 1u) && found.size() < types.Size(); number = types[number - 1u].nextSameName) {
        found.push_back(number - 1);
    }
    return found;
}

}  // namespace weft::treestore
