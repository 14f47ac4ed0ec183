// Loaded maps that all runs of a process share, kept as long as there is room.

#include <algorithm>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "engine/engine.h"
#include "formats/run_codes.h"
#include "host/blocks.h"
#include "host/immortal.h"
#include "host/texts.h"
#include "maprun/exits/exit_hook.h"
#include "maprun/map_entries.h"
#include "maprun/run_files.h"
#include "maprun/runner.h"

namespace weft::maprun {
namespace {

// Keeps loaded maps in one table for the process, so that a path that was loaded once is handed
// out again without loading. Take finds or loads a map, counts its user and tells its index, with
// which GiveBack takes the user off again. Idle maps stay loaded until a full table needs their
// place or End unloads everything. Entries are replaced in place and never removed one by one, so
// an index stays right while its map is in use.
struct SharedMap {
    std::string path;
    MapContext* map = nullptr;
    EXEOPTS options{};
    std::vector<CARDINFO> cards;
    // A value of the table's counter uses_, not a time; the smallest is the oldest.
    uint64_t lastUse = 0;
    // Takes that were not given back yet. Above 0 the entry is not replaced.
    int32_t users = 0;
};

// The public methods take the lock, and the private ones run under it. As std::mutex cannot be
// locked twice by one thread, private ones must not call public ones.
class RunMapTable {
  public:
    // False when the table is already active; its maximum then stays as it was.
    bool Begin(int32_t maximum) {
        constexpr int32_t kUsual = 300, kLeast = 10, kMost = 10'000;
        const std::lock_guard guard(lock_);
        if (isActive_) return false;
        isActive_ = true;
        // 0 gives 300, 5 gives 10 and 20,000 gives 10,000; negative numbers give 10.
        maximum_ = static_cast<size_t>(std::clamp(maximum == 0 ? kUsual : maximum, kLeast, kMost));
        return true;
    }

    // Does not look at the users: whoever got a map must be done with it before.
    void End() {
        const std::lock_guard guard(lock_);
        for (SharedMap& entry : entries_) Unload(entry);
        entries_.clear();
        isActive_ = false;
    }

    // The map still belongs to the table; only the cards are the taker's own.
    struct Taken {
        MapContext* map;
        EXEOPTS options;
        Block cards;  ///< a copy
        uint16_t cardCount;
        int32_t index;
    };
    /// Null, with the run code, when the map cannot be loaded.
    std::optional<Taken> Take(const std::string& path, uint16_t& error) {
        // Held while a map loads, too, so two threads that want the same path do not load it
        // twice.
        const std::lock_guard guard(lock_);
        // Paths are compared as text: another spelling of the same file gets an entry of its own.
        auto found = std::ranges::find(entries_, path, &SharedMap::path);
        if (found == entries_.end()) {
            // Loaded on the side first, so that a map that fails to load drives no other out of
            // the table.
            SharedMap loaded;
            loaded.path = path;
            if (!Load(loaded, error)) return std::nullopt;
            found = PlaceForNew();
            *found = std::move(loaded);
        }
        // Made before the user is counted: if the copy throws, no user is left that nobody gives
        // back.
        Taken taken{found->map, found->options,
                    Block::CopyOf(found->cards.data(), found->cards.size() * sizeof(CARDINFO)),
                    static_cast<uint16_t>(found->cards.size()), static_cast<int32_t>(found - entries_.begin())};
        ++found->users;
        found->lastUse = ++uses_;
        return taken;
    }

    bool IsActive() {
        const std::lock_guard guard(lock_);
        return isActive_;
    }

    // An index outside the table, or of an entry without users, changes nothing.
    void GiveBack(int32_t index) {
        const std::lock_guard guard(lock_);
        if (index >= 0 && static_cast<size_t>(index) < entries_.size() && entries_[index].users > 0)
            --entries_[index].users;
    }

  private:
    static bool Load(SharedMap& entry, uint16_t& error) {
        RunFiles files;
        uint16_t count = 0;
        // The list of cards is the callee's allocation; the Block takes it over, and the entry
        // gets a copy.
        const Block cards =
            Block::Adopt(GetCardInfo(entry.path.c_str(), &count, &files.Slots(), &entry.options, &error));
        if (!cards) return false;
        entry.cards.assign(cards.As<CARDINFO>(), cards.As<CARDINFO>() + count);
        MapLoadSettings settings{};
        settings.hAudit = ENV_NO_HANDLE;
        entry.map = LoadQuilMap(entry.path.c_str(), TellStatus, &settings, &files.Slots(), CallExit, &error);
        return entry.map != nullptr;
    }
    static void Unload(SharedMap& entry) {
        RunFiles files;
        if (entry.map) UnLoadQuilMap(entry.map, &files.Slots());
        // Makes a second Unload of the same entry do nothing.
        entry.map = nullptr;
    }

    /// A new entry, or in a full table the idle one that was used longest ago. With all of them in use the table grows.
    std::vector<SharedMap>::iterator PlaceForNew() {
        auto oldest = entries_.end();
        // Below the maximum nothing is replaced. A table of 10 whose maps are all in use grows to
        // 11 and does not shrink again before End.
        if (entries_.size() >= maximum_) {
            for (auto entry = entries_.begin(); entry != entries_.end(); ++entry)
                if (entry->users == 0 && (oldest == entries_.end() || entry->lastUse < oldest->lastUse)) oldest = entry;
        }
        if (oldest == entries_.end()) return entries_.emplace(entries_.end());
        // The entry keeps its old path and cards until Take overwrites it, still under the same
        // lock.
        Unload(*oldest);
        return oldest;
    }

    std::mutex lock_;
    std::vector<SharedMap> entries_;
    size_t maximum_ = 0;
    uint64_t uses_ = 0;
    bool isActive_ = false;
};

RunMapTable& Table() {
    static Immortal<RunMapTable> table;
    return *table;
}

}  // namespace

bool HasRunMapTable() {
    return Table().IsActive();
}

}  // namespace weft::maprun

using namespace weft;
using namespace weft::maprun;

extern "C" {

// Returns 0 and leaves both pointers alone when the table is already active.
int32_t InitializeRunMapTable(int32_t maximum, GetRunMapHandleFunction* getHandle,
                              DecUsageRunMapTableFunction* giveBack) {
    if (!Table().Begin(maximum)) return 0;
    if (getHandle) *getHandle = GetRunMapHandle;
    if (giveBack) *giveBack = DecUsageRunMapTable;
    return 1;
}

// Each success needs one DecUsageRunMapTable with the index told here, or the map can never make
// room for another.
MapContext* GetRunMapHandle(const char* path, uint16_t* cardCount, EXEOPTS* options, CARDINFO** cards, int32_t* index,
                            uint16_t* error, void*) {
    // Stands for whatever throws below, as the handler sets no code. A failed load puts its own
    // code here, and success kMapCompleted.
    uint16_t code = kMapRunNoMemory;
    MapContext* map = nullptr;
    try {
        if (auto taken = Table().Take(std::string(TextView(path)), code)) {
            map = taken->map;
            code = kMapCompleted;
            if (options) *options = taken->options;
            if (cardCount) *cardCount = taken->cardCount;
            // The caller owns this copy. If he does not ask for it, it goes with `taken`.
            if (cards) *cards = static_cast<CARDINFO*>(taken->cards.Release());
            if (index) *index = taken->index;
        }
    } catch (const std::exception&) {
    }
    if (error) *error = code;
    return map;
}

void DecUsageRunMapTable(int32_t index) {
    Table().GiveBack(index);
}

int32_t DestroyRunMapTable(void) {
    Table().End();
    return 1;
}

}  // extern "C"
