/*
 * Keeps the table within one piece of memory: arrays of entries, resources and waiting threads,
 * and a heap for names. Records lie on a used or a free chain, and Take and Free move them between
 * the two. Names in use form a chain sorted by text, free blocks another sorted by place, and
 * TakeResource and FreeResource keep a name and its resource together. Links are indexes or heap
 * offsets, not addresses, so CopyTo can carry them into larger memory unchanged.
 */
#include "resources/tally/table.h"

#include <algorithm>

#include "host/texts.h"

namespace weft::tally {
namespace {

template <class T>
void ChainFree(char* data, uint32_t array, uint32_t from, uint32_t count, int32_t& free) {
    T* records = reinterpret_cast<T*>(data + array);
    for (uint32_t i = from; i < count; ++i) records[i].next = i + 1 < count ? static_cast<int32_t>(i + 1) : kNone;
    if (from >= count) return;
    // The new records go behind those already free. With 100 old and 150 new places, 100 to 149
    // are chained and the last free record, or the head if there is none, is set to 100.
    int32_t* end = &free;
    while (*end != kNone) end = &records[*end].next;
    *end = static_cast<int32_t>(from);
}

/// Names in the order of their letters, A to Z folded, then as they are.
bool IsBefore(std::string_view a, std::string_view b) {
    // Folded order must come first: FindResource searches the same chain by folded names alone,
    // and names that are equal when folded must lie side by side for that. The plain comparison
    // then puts "A" before "a".
    const int folded = CompareFolded(a, b);
    return folded < 0 || (folded == 0 && a < b);
}

uint32_t BlockSize(std::string_view name) {
    // Room for the closing zero, rounded up to a multiple of 4 so that the next block is aligned:
    // behind its header a name of 5 letters takes 8 bytes, one of 8 letters takes 12.
    return static_cast<uint32_t>(sizeof(NameBlock) + name.size() + 1 + 3) / 4 * 4;
}

}  // namespace

void Table::Format(void* memory, uint32_t size, uint32_t now) {
    auto* data = static_cast<char*>(memory);
    const Places places(size);
    Header& head = *reinterpret_cast<Header*>(data);
    constexpr Chain kEmpty = {kNone, kNone, kNone};
    // Must come before ChainFree, which follows each free chain to its end.
    head.waiting = head.entries = head.resources = head.names = kEmpty;
    head.size = size;
    head.entryCount = places.entryCount;
    head.resourceCount = places.resourceCount;
    head.waitingCount = places.waitingCount;
    head.heapSize = places.heapSize;
    head.listStamp = head.generation = now;
    ChainFree<Entry>(data, places.entries, 0, places.entryCount, head.entries.free);
    ChainFree<Resource>(data, places.resources, 0, places.resourceCount, head.resources.free);
    ChainFree<WaitingThread>(data, places.waiting, 0, places.waitingCount, head.waiting.free);
    // The heap starts as a single free block at offset 0 that spans all of it.
    head.names.free = 0;
    *reinterpret_cast<NameBlock*>(data + places.names) = {kNone, kNone, kNone, places.heapSize};
    std::memcpy(head.marker, kMarker, sizeof kMarker);
}

// The new memory must have room for at least the old counts. Each record keeps its index, so entry
// numbers that callers hold remain good.
void Table::CopyTo(void* memory, uint32_t size, uint32_t now) const {
    auto* data = static_cast<char*>(memory);
    const Places places(size);
    const Header& old = Head();
    Header& head = *reinterpret_cast<Header*>(data);
    // Takes over the chains and counters too; the sizes are corrected further down, after the new
    // records have been chained.
    head = old;
    std::memcpy(data + places.entries, data_ + places_.entries, old.entryCount * sizeof(Entry));
    std::memcpy(data + places.resources, data_ + places_.resources, old.resourceCount * sizeof(Resource));
    std::memcpy(data + places.waiting, data_ + places_.waiting, old.waitingCount * sizeof(WaitingThread));
    std::memcpy(data + places.names, data_ + places_.names, old.heapSize);
    ChainFree<Entry>(data, places.entries, old.entryCount, places.entryCount, head.entries.free);
    ChainFree<Resource>(data, places.resources, old.resourceCount, places.resourceCount, head.resources.free);
    ChainFree<WaitingThread>(data, places.waiting, old.waitingCount, places.waitingCount, head.waiting.free);
    head.size = size;
    head.entryCount = places.entryCount;
    head.resourceCount = places.resourceCount;
    head.waitingCount = places.waitingCount;
    head.heapSize = places.heapSize;
    head.generation = now;
    // The heap's new end becomes a block in use, which is then given back: so it joins a free one before it.
    const auto end = static_cast<int32_t>(old.heapSize);
    *reinterpret_cast<NameBlock*>(data + places.names + end) = {kNone, kNone, kNone, places.heapSize - old.heapSize};
    Table copy(memory, nullptr);
    // If the old heap had 4000 bytes with a free block of 100 at 3900, and the new one has 8000,
    // the added block of 4000 joins it to make one of 4100 at 3900.
    copy.FreeName(end);
}

template <class T>
int32_t Table::Take(uint32_t array, Chain& chain, uint32_t& used, uint32_t& most) {
    const int32_t index = chain.free;
    // Nothing has been changed yet, so there is nothing to take back in this chain.
    if (index == kNone) return kNone;
    T& record = Record<T>(array, index);
    // The free chain must move on before the record's link is reused for the used chain.
    Set(chain.free, record.next);
    Set(record.next, kNone);
    Set(record.previous, chain.last);
    if (chain.last == kNone) {
        Set(chain.first, index);
    } else {
        Set(Record<T>(array, chain.last).next, index);
    }
    Set(chain.last, index);
    Set(used, used + 1);
    // The highest number ever in use at once; Free does not lower it.
    if (used > most) Set(most, used);
    return index;
}

template <class T>
void Table::Free(uint32_t array, int32_t index, Chain& chain, uint32_t& used) {
    T& record = Record<T>(array, index);
    // Each of these is the link that points at the record, whether it lies in a neighbour or in
    // the chain itself, so first, last and single records need no cases of their own. Both are
    // found before the record's own links change.
    int32_t& fromBefore = record.previous == kNone ? chain.first : Record<T>(array, record.previous).next;
    int32_t& fromBehind = record.next == kNone ? chain.last : Record<T>(array, record.next).previous;
    Set(fromBefore, record.next);
    Set(fromBehind, record.previous);
    // Freed records go to the front and are the next to be taken. Their other fields stay as they
    // were.
    Set(record.next, chain.free);
    Set(chain.free, index);
    Set(used, used - 1);
}

int32_t Table::TakeEntry() {
    return Take<Entry>(places_.entries, Head().entries, Head().entriesUsed, Head().entriesMost);
}
void Table::FreeEntry(int32_t entry) {
    Free<Entry>(places_.entries, entry, Head().entries, Head().entriesUsed);
}
int32_t Table::TakeWaiting() {
    return Take<WaitingThread>(places_.waiting, Head().waiting, Head().waitingUsed, Head().waitingMost);
}
void Table::FreeWaiting(int32_t waiting) {
    Free<WaitingThread>(places_.waiting, waiting, Head().waiting, Head().waitingUsed);
}

int32_t Table::TakeResource(std::string_view name) {
    const int32_t block = TakeName(name);
    if (block == kNone) return kNone;
    const int32_t index =
        Take<Resource>(places_.resources, Head().resources, Head().resourcesUsed, Head().resourcesMost);
    if (index == kNone) {
        FreeName(block);
        return kNone;
    }
    Resource& resource = ResourceAt(index);
    Set(resource.name, block);
    Set(resource.firstEntry, kNone);
    Set(resource.holder, kNone);
    Set(resource.entries, 0);
    Set(resource.use, kFree);
    Set(resource.running, 0);
    // Name and resource point at each other: FindResource comes from the name, FreeResource from
    // the resource.
    Set(Block(block).resource, index);
    return index;
}

void Table::FreeResource(int32_t resource) {
    const int32_t block = ResourceAt(resource).name;
    NameBlock& name = Block(block);
    Header& head = Head();
    // The name must leave the sorted chain first, because FreeName uses the same link for the free
    // chain.
    if (name.previous == kNone) {
        Set(head.names.first, name.next);
    } else {
        Link(name.previous, &NameBlock::next, name.next);
    }
    if (name.next == kNone) {
        Set(head.names.last, name.previous);
    } else {
        Link(name.next, &NameBlock::previous, name.previous);
    }
    Set(head.namesUsed, head.namesUsed - 1);
    FreeName(block);
    Free<Resource>(places_.resources, resource, head.resources, head.resourcesUsed);
}

/// Thousands of files may wait, which come and go in the order of their names: the place is near one of the ends.
template <class IsBeforeIt>
int32_t Table::FirstNameNot(IsBeforeIt isBefore) const {
    int32_t front = Head().names.first, back = Head().names.last;
    while (front != kNone && isBefore(TextOf(front))) {
        // `isBefore` must hold for a front part of the chain and for nothing behind it. Whatever
        // lies behind `back` has already failed, so once `back` passes, its successor is the
        // answer. For the first name not before "d" among a, b, c, d, y, the pairs are a and y, b
        // and d, c and c; the last c passes, and d is returned.
        if (isBefore(TextOf(back))) return Block(back).next;
        front = Block(front).next;
        back = Block(back).previous;
    }
    return front;
}

int32_t Table::FindResource(std::string_view name, bool isFile) const {
    const int32_t block = FirstNameNot(
        [&](std::string_view here) { return isFile ? IsBefore(here, name) : CompareFolded(here, name) < 0; });
    if (block == kNone) return kNone;
    const std::string_view here = TextOf(block);
    // The search gives the first name that is not before the wanted one, which may be a different
    // name. Files must match letter for letter, others only when folded.
    return (isFile ? here == name : EqualFolded(here, name)) ? Block(block).resource : kNone;
}

/// The first free block that is large enough, in use at its place among the names.
int32_t Table::TakeName(std::string_view name) {
    Header& head = Head();
    const uint32_t size = BlockSize(name);
    int32_t before = kNone, place = head.names.free;
    while (place != kNone && Block(place).size < size) {
        before = place;
        place = Block(place).next;
    }
    if (place == kNone) return kNone;
    NameBlock& block = Block(place);
    // Read while the link still belongs to the free chain; further down it becomes that of the
    // sorted names.
    int32_t behind = block.next;
    // A rest that could hold no more than a header is not split off. It stays with the name, and
    // block.size still counts it, so it comes back when the name is freed.
    if (block.size - size > sizeof(NameBlock)) {
        const auto rest = static_cast<int32_t>(place + size);
        // Free room: nothing that it held is missed.
        Block(rest) = {kNone, behind, kNone, block.size - size};
        Set(block.size, size);
        behind = rest;
    }
    if (before == kNone) {
        // The rest, if there is one, takes the old block's place in the free chain, which so stays
        // in order of offsets.
        Set(head.names.free, behind);
    } else {
        Link(before, &NameBlock::next, behind);
    }
    char* text = reinterpret_cast<char*>(&block) + sizeof(NameBlock);
    std::memcpy(text, name.data(), name.size());
    text[name.size()] = 0;

    // The new block is not in the chain yet, so the search meets only other names.
    const int32_t next = FirstNameNot([&](std::string_view here) { return IsBefore(here, name); });
    const int32_t previous = next == kNone ? head.names.last : Block(next).previous;
    Set(block.next, next);
    Set(block.previous, previous);
    if (previous == kNone) {
        Set(head.names.first, place);
    } else {
        Link(previous, &NameBlock::next, place);
    }
    if (next == kNone) {
        Set(head.names.last, place);
    } else {
        Link(next, &NameBlock::previous, place);
    }
    Set(head.namesUsed, head.namesUsed + 1);
    return place;
}

/// Back among the free ones, which lie in their order and are never neighbours.
void Table::FreeName(int32_t place) {
    Header& head = Head();
    int32_t before = kNone, behind = head.names.free;
    // Offsets are compared, so the block ends up between its nearest free neighbours.
    while (behind != kNone && behind < place) {
        before = behind;
        behind = Block(behind).next;
    }
    NameBlock& block = Block(place);
    // Joining the block behind first lets all three become one. With free blocks of 40 at 0 and 20
    // at 100, giving back 60 at 40 makes 80 at 40, and then 120 at 0.
    if (behind != kNone && place + static_cast<int32_t>(block.size) == behind) {
        Set(block.size, block.size + Block(behind).size);
        behind = Block(behind).next;
    }
    if (before != kNone && before + static_cast<int32_t>(Block(before).size) == place) {
        Set(Block(before).size, Block(before).size + block.size);
        Link(before, &NameBlock::next, behind);
        return;
    }
    Set(block.next, behind);
    if (before == kNone) {
        Set(head.names.free, place);
    } else {
        Link(before, &NameBlock::next, place);
    }
}

}  // namespace weft::tally
