// The table that processes share, byte by byte, as tools for diagnosis read it.
//
// A header; then arrays of entries, resources and threads to be woken; then the names. Records name each other by their
// index, names by their offset within the heap; -1 is none.
#pragma once

#include <cstddef>
#include <cstdint>

namespace weft::tally {

constexpr int32_t kNone = -1;

/// How a record's array hangs together: those in use from first to last, the free ones by `next` alone.
struct Chain {
    int32_t first, last, free;
};

struct Header {
    uint32_t processes;  ///< that have the table open
    uint32_t keepers;    ///< of them, those that keep it for others
    uint32_t size;       ///< of the whole table
    Chain waiting, entries, resources, names;
    uint32_t entriesUsed, resourcesUsed, namesUsed;
    uint32_t entryCount, resourceCount, heapSize;
    uint32_t waitingUsed, waitingCount;
    uint32_t waitingMost, entriesMost, resourcesMost;  ///< ever in use at once
    uint32_t listStamp;                                ///< seconds since 1970 when the list of processes changed last
    uint32_t generation;                               ///< seconds since 1970 when the table was made or moved last
    char marker[16];
};
constexpr char kMarker[16] = "RESMGR_was_here";

enum class Use : uint8_t { Read = 1, Write = 2, Exclusive = 8, Pending = 32 };
/// A resource on which no entry runs.
constexpr uint16_t kFree = 16;
enum class Kind : uint8_t { Running = 1, Pending = 2 };

struct Entry {
    int32_t resource;
    int32_t next, previous;
    int32_t nextOfRun, previousOfRun;  ///< what one call entered, whatever else the instance has
    int32_t nextOfResource;
    uint32_t thread;  ///< in a run's first entry: who waits
    int32_t instance;
    uint32_t process;
    uint16_t adapter;
    uint16_t component;
    uint16_t card;  ///< counted from 1 on its side; 0: a further file
    uint8_t isInput;
    Use use;
    uint8_t tag;
    Kind kind;
    uint8_t waits;  ///< the run that it belongs to does
    uint8_t reserved;
};

struct Resource {
    int32_t name;
    int32_t next, previous;
    int32_t firstEntry;
    int32_t holder;  ///< the entry that began to run last
    uint16_t entries;
    uint16_t use;  ///< of the holder, or kFree
    uint16_t running;
    uint16_t reserved;
};

struct WaitingThread {
    int32_t next, previous;
    uint32_t process, thread;
};

/// In front of each name, which ends with a NUL; the next block begins on a border of 4 bytes.
struct NameBlock {
    int32_t resource;
    int32_t next, previous;
    uint32_t size;  ///< with this header
};

static_assert(sizeof(Header) == 128 && offsetof(Header, entriesUsed) == 60 && offsetof(Header, waitingUsed) == 84 &&
              offsetof(Header, listStamp) == 104 && offsetof(Header, marker) == 112);
static_assert(sizeof(Entry) == 48 && offsetof(Entry, adapter) == 36 && offsetof(Entry, isInput) == 42);
static_assert(sizeof(Resource) == 28 && sizeof(WaitingThread) == 16 && sizeof(NameBlock) == 16);

/// Where the arrays lie in a table of some size.
struct Places {
    explicit constexpr Places(uint32_t size)
        : entryCount(static_cast<uint32_t>(size * 0.25) / sizeof(Entry)),
          resourceCount(static_cast<uint32_t>(size * 0.12) / sizeof(Resource)),
          waitingCount(static_cast<uint32_t>(size * 0.005) / sizeof(WaitingThread)),
          resources(static_cast<uint32_t>(entries + entryCount * sizeof(Entry))),
          waiting(static_cast<uint32_t>(resources + resourceCount * sizeof(Resource))),
          names(static_cast<uint32_t>(waiting + waitingCount * sizeof(WaitingThread))),
          heapSize((size - names) / 4 * 4) {}

    uint32_t entryCount, resourceCount, waitingCount;
    uint32_t entries = sizeof(Header);
    uint32_t resources, waiting, names, heapSize;
};

}  // namespace weft::tally
