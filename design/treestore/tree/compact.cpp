/*
 * Closes the gaps that removed records leave in a tree's tables and shortens the tables. Records
 * from the end of a table move into free places nearer its front, which changes their numbers.
 * Each such pass yields a map from old numbers to new ones, and the links to that table are
 * rewritten from it before the next table is compacted. Record numbers that a caller took earlier
 * may therefore name other records afterwards.
 */
#include <numeric>

#include "design/treestore/tree/references.h"
#include "design/treestore/tree/tree_file.h"

namespace weft::treestore {

namespace {

// Also the threshold in CanShrink, so a table that was just compacted does not qualify again at
// once.
constexpr size_t kFreeRecordsKept = 16;

using NewNumbers = std::vector<uint16_t>;

/// Moves the last records into the first free places, chains what is free behind them and cuts the table.
template <class Record>
NewNumbers CompactTable(Table<Record>& table) {
    // With A, free, B, free, C the last record moves to place 1, giving A, C, B. The map then
    // sends 4 to 1 and leaves the other numbers alone.
    std::vector<Record>& records = table.records;
    NewNumbers newNumbers(records.size());
    std::iota(newNumbers.begin(), newNumbers.end(), uint16_t{0});
    size_t free = 0, last = records.size();
    while (true) {
        while (free < last && records[free].InUse()) ++free;
        while (last > free && !records[last - 1].InUse()) --last;
        if (free >= last) break;
        newNumbers[last - 1] = static_cast<uint16_t>(free);
        records[free] = std::move(records[last - 1]);
        // Moving may leave the old record looking in use, and the search from the end would then
        // find it again.
        records[last - 1] = {};
    }
    table.firstFree = 0;
    if (free == records.size()) return newNumbers;
    if (free + kFreeRecordsKept < records.size()) records.resize(free + kFreeRecordsKept);
    // Free links are 1-based, with 0 for none. Of 100 records with 30 in use 46 remain, firstFree
    // is 31 and the last record's link is 0.
    table.firstFree = static_cast<uint16_t>(free + 1);
    for (size_t i = free; i < records.size(); ++i) {
        records[i].nextFree = i + 1 < records.size() ? static_cast<uint16_t>(i + 2) : 0;
    }
    return newNumbers;
}

// A number beyond the old table names no record and passes through unchanged.
uint16_t NewNumber(const NewNumbers& newNumbers, uint16_t number) {
    return number < newNumbers.size() ? newNumbers[number] : number;
}

/// `link` is a member of the type record that holds a record number.
template <class Record>
void CompactProperties(Tree& tree, Table<Record>& table, uint16_t TypeRecord::*link, auto&& uses) {
    const NewNumbers newNumbers = CompactTable(table);
    for (TypeRecord& type : tree.types.records) {
        // Numbers and other items share one link member but have separate tables; without the test
        // a link would be translated by both maps.
        if (type.InUse() && uses(type)) type.*link = NewNumber(newNumbers, type.*link);
    }
}

void CompactTypes(Tree& tree) {
    const NewNumbers newNumbers = CompactTable(tree.types);
    auto renumber = [&](uint16_t& number) { number = NewNumber(newNumbers, number); };
    // Handles are 1-based: when record 4 moves to place 1, handle 5 becomes 2.
    auto renumberHandle = [&](uint16_t& handle) {
        if (handle != 0) handle = NewNumber(newNumbers, handle - 1) + 1;
    };
    for (TypeRecord& type : tree.types.records) {
        if (!type.InUse()) continue;
        for (uint16_t* link : {&type.parent, &type.previous, &type.next, &type.firstChild, &type.lastChild}) {
            renumber(*link);
        }
        renumberHandle(type.nextSameName);
    }
    // The name pool holds the head of each chain of types with the same name, so it must change
    // along with the links inside the chain.
    RecordPool& names = tree.Texts(Pool::TypeNames);
    for (uint16_t name : names.Ids()) {
        uint16_t first = names.Chain(name);
        renumberHandle(first);
        names.SetChain(name, first);
    }
    auto renumberOwners = [&](auto& records) {
        for (auto& record : records) {
            if (record.InUse()) renumber(record.owner);
        }
    };
    renumberOwners(tree.groups.records);
    renumberOwners(tree.syntaxes.records);
    renumberOwners(tree.items.records);
    renumberOwners(tree.numbers.records);
    renumberOwners(tree.xml.records);
    MapTypeReferences(tree, [&](uint16_t type) { return NewNumber(newNumbers, type); });
}

void CompactComponents(Tree& tree) {
    const NewNumbers newNumbers = CompactTable(tree.components);
    for (GroupRecord& group : tree.groups.records) {
        for (uint16_t& component : group.components) component = NewNumber(newNumbers, component);
    }
}

template <class Record>
bool CanShrink(const Table<Record>& table) {
    // Takes at least 17 free records: with 100 in the table, 83 used qualify and 84 do not.
    return table.firstFree != 0 && table.used + kFreeRecordsKept < table.Size();
}

}  // namespace

void CompactTables(Tree& tree) {
    auto always = [](const TypeRecord&) { return true; };
    CompactProperties(tree, tree.groups, &TypeRecord::groupRecord, always);
    CompactProperties(tree, tree.syntaxes, &TypeRecord::syntaxRecord, always);
    CompactProperties(tree, tree.numbers, &TypeRecord::itemRecord, [](auto& type) { return type.IsNumber(); });
    CompactProperties(tree, tree.items, &TypeRecord::itemRecord, [](auto& type) { return !type.IsNumber(); });
    CompactTypes(tree);
    CompactComponents(tree);
}

bool CanCompact(const Tree& tree) {
    return CanShrink(tree.types) || CanShrink(tree.components);
}

}  // namespace weft::treestore
