/*
 * Decides which runs may use a resource together, lets the others wait, and starts them when the
 * way is free. Enter adds one entry for each wanted resource, asks BlockerOf about them all, and
 * then either starts the whole run or leaves it waiting. Leave and LeaveAll take entries out
 * through Remove, which looks for waiting runs that can now start and hands their threads to the
 * caller. Changes are grouped by the journal: Keep makes them final, Undo takes back what came
 * since the last Keep.
 */
#include "resources/tally/runs.h"

#include <algorithm>

namespace weft::tally {
namespace {

/// What the journal can take back at once.
constexpr size_t kMostWanted = 2000;

// Only two reads go together. Pending entries would disturb as well, so callers must skip them
// first.
bool Disturb(Use a, Use b) {
    return a != Use::Read || b != Use::Read;
}

}  // namespace

template <class Visitor>
bool Runs::AnyOfRun(int32_t first, Visitor visit) const {
    for (int32_t entry = first; entry != kNone;) {
        // Read before the visit, since the visitor may free this very entry, as Leave does, and
        // its links are then overwritten.
        const int32_t next = table_.At(entry).nextOfRun;
        if (visit(entry)) return true;
        entry = next;
    }
    return false;
}

template <class Visitor>
bool Runs::AnyOfResource(int32_t resource, Visitor visit) const {
    for (int32_t entry = table_.ResourceAt(resource).firstEntry; entry != kNone;) {
        const int32_t next = table_.At(entry).nextOfResource;
        if (visit(entry)) return true;
        entry = next;
    }
    return false;
}

int32_t Runs::FirstOf(int32_t entry) const {
    while (table_.At(entry).previousOfRun != kNone) entry = table_.At(entry).previousOfRun;
    return entry;
}

bool Runs::IsInUse(int32_t entry, Kind kind, uint32_t process) const {
    if (entry < 0 || static_cast<uint32_t>(entry) >= table_.Layout().entryCount) return false;
    const Entry& found = table_.At(entry);
    if (found.kind != kind || found.process != process) return false;
    // A freed record keeps its kind and process, so a match of the fields proves nothing; only the
    // chain of used entries tells whether it is still taken.
    for (int32_t used = table_.Head().entries.first; used != kNone; used = table_.At(used).next)
        if (used == entry) return true;
    return false;
}

/// Runs that wait are passed by no later one, or who writes might wait for ever; but a run that already works does not
/// queue behind those who may wait for it.
int32_t Runs::BlockerOf(int32_t entry) const {
    const Entry& own = table_.At(entry);
    // With nothing running on the resource, entries that merely wait there hold up no one.
    if (table_.ResourceAt(own.resource).use == kFree) return kNone;
    // Suppose a reader runs, a writer waits, and a second reader comes. The first reader does not
    // disturb the second, but the writer stands before it and so blocks it. If the second reader's
    // run already has a running entry somewhere, the writer is passed over and the reader may
    // start.
    const bool queues = !HasRunning(IdOf(own));
    bool isBefore = true;
    int32_t blocker = kNone;
    AnyOfResource(own.resource, [&](int32_t index) {
        const Entry& other = table_.At(index);
        // The chain is in order of arrival, because Add appends, so all that follows this entry
        // came later.
        if (index == entry) isBefore = false;
        if (other.kind == Kind::Pending || IdOf(other) == IdOf(own) || !Disturb(own.use, other.use)) return false;
        if (other.waits && !(queues && isBefore)) return false;
        blocker = index;
        return true;
    });
    return blocker;
}

bool Runs::HasRunning(const RunId& id) const {
    for (int32_t entry = table_.Head().entries.first; entry != kNone; entry = table_.At(entry).next) {
        const Entry& found = table_.At(entry);
        // Pending entries do not count here, nor do those that still wait.
        if (found.kind == Kind::Running && !found.waits && IdOf(found) == id) return true;
    }
    return false;
}

/// Whether the run of `id`, or one that it waits for, waits for the first of `seen`.
bool Runs::IsWaitedFor(const RunId& id, std::vector<RunId>& seen) const {
    if (id == seen.front()) return true;
    // A run that was searched once is not searched again, which also ends the search when other
    // runs wait in a circle.
    if (std::find(seen.begin(), seen.end(), id) != seen.end()) return false;
    seen.push_back(id);
    for (int32_t entry = table_.Head().entries.first; entry != kNone; entry = table_.At(entry).next) {
        const Entry& found = table_.At(entry);
        if (found.kind != Kind::Running || !found.waits || !(IdOf(found) == id)) continue;
        // Say run 1 holds A and wants B, while run 2 holds B and waits for A. Enter finds run 2 as
        // the blocker on B and asks here about it; its waiting entry on A is blocked by run 1, the
        // first of `seen`, so the answer is true and run 1 is refused.
        const int32_t blocker = BlockerOf(entry);
        if (blocker != kNone && IsWaitedFor(IdOf(table_.At(blocker)), seen)) return true;
    }
    return false;
}

/// An entry that does not run yet; kNone when the table is full.
int32_t Runs::Add(const Run& run, const Wanted& wanted, int32_t resource, Kind kind) {
    if (resource == kNone) resource = table_.TakeResource(wanted.name);
    // When the entries are used up, a resource taken just above is still in the table, so the
    // caller must call Undo on kNone.
    const int32_t index = resource == kNone ? kNone : table_.TakeEntry();
    if (index == kNone) return kNone;
    // The record is overwritten as a whole, so the links that TakeEntry has just set in the chain
    // of used entries are carried over.
    Entry entry = {.resource = resource,
                   .next = table_.At(index).next,
                   .previous = table_.At(index).previous,
                   .nextOfRun = kNone,
                   .previousOfRun = kNone,
                   .nextOfResource = kNone,
                   .instance = run.id.instance,
                   .process = run.id.process,
                   .adapter = wanted.adapter,
                   .component = run.component,
                   .card = wanted.card,
                   .isInput = wanted.isInput,
                   .use = kind == Kind::Pending ? Use::Pending : wanted.use,
                   .tag = run.tag,
                   .kind = kind,
                   .waits = kind == Kind::Running};
    table_.SetWhole(table_.At(index), entry);
    // Appending at the end keeps the order of arrival, on which the queue in BlockerOf rests.
    int32_t last = kNone;
    AnyOfResource(resource, [&](int32_t other) {
        last = other;
        return false;
    });
    Resource& used = table_.ResourceAt(resource);
    table_.Set(last == kNone ? used.firstEntry : table_.At(last).nextOfResource, index);
    table_.Set(used.entries, used.entries + 1);
    return index;
}

Entered Runs::Enter(const Run& run, std::span<const Wanted> wanted) {
    if (wanted.size() > kMostWanted) return {};
    Entered entered;
    std::vector<int32_t> own, replaced;
    // Undo reaches back to the last Keep, so entries that this call has already added for earlier
    // resources go too.
    const auto giveUp = [&](EnterResult result) {
        journal_.Undo(table_.Data());
        return Entered{result, kNone};
    };
    for (const Wanted& one : wanted) {
        const int32_t resource = table_.FindResource(one.name, one.adapter == 0);
        // A number that is out of range, freed, or of another process is ignored, and the resource
        // is entered as if no pending entry had been named.
        const bool takesOver = IsInUse(one.pending, Kind::Pending, run.id.process);
        bool isCovered = false, isRefused = false;
        if (resource != kNone) {
            AnyOfResource(resource, [&](int32_t index) {
                const Entry& other = table_.At(index);
                if (other.kind == Kind::Pending || !(IdOf(other) == run.id)) return false;
                const bool isOwn = std::find(own.begin(), own.end(), index) != own.end();
                const bool isParents = other.use == Use::Exclusive && one.use == Use::Read;
                // This looks at entries of the same instance and process. A read is covered by an
                // earlier read, or by an Exclusive entry from an earlier call. Wanting Exclusive
                // where an earlier call holds Read is refused, since the run would wait for
                // itself. Within one call, Read and Exclusive on the same resource are neither
                // covered nor refused, and both are entered.
                isCovered |= !Disturb(other.use, one.use) || (isParents && !isOwn);
                isRefused |= Disturb(other.use, one.use) && !isOwn && !isParents;
                return false;
            });
        }
        if (isRefused) return giveUp(EnterResult::Refused);
        // Only noted here: the pending entries are removed after Keep, so a run that is refused or
        // finds the table full still has them.
        if (takesOver) replaced.push_back(one.pending);
        if (isCovered) {
            trace_(TallyEvent::RunIsCovered, run.id.instance, {run.id.instance});
            continue;
        }
        const int32_t index = Add(run, one, resource, Kind::Running);
        if (index == kNone) return giveUp(EnterResult::Full);
        if (!own.empty()) {
            table_.Set(table_.At(own.back()).nextOfRun, index);
            table_.Set(table_.At(index).previousOfRun, own.back());
        }
        own.push_back(index);
    }
    if (own.empty()) {
        entered.result = EnterResult::NothingTracked;
    } else {
        entered.first = own.front();
        // Shared by the checks of all entries, with this run in front as the one that must not be
        // reached.
        std::vector<RunId> seen = {run.id};
        bool waits = false;
        for (const int32_t index : own) {
            // All entries are asked about before one is started: a run starts with everything it
            // wants or waits with everything.
            const int32_t blocker = BlockerOf(index);
            if (blocker == kNone) continue;
            waits = true;
            trace_(TallyEvent::RunIsBlocked, run.id.instance,
                   {static_cast<int>(table_.At(index).use), table_.ResourceAt(table_.At(index).resource).entries,
                    static_cast<int>(table_.At(blocker).use)});
            if (IsWaitedFor(IdOf(table_.At(blocker)), seen)) return giveUp(EnterResult::Refused);
        }
        entered.result = waits ? EnterResult::Waits : EnterResult::Runs;
        // The thread stands in the first entry only, where Remove looks for it.
        if (waits) table_.Set(table_.At(own.front()).thread, run.thread);
        if (!waits) Start(own.front());
    }
    journal_.Keep();
    std::vector<Woken> nobody;
    for (const int32_t pending : replaced) Remove(pending, nobody);
    return entered;
}

std::optional<int32_t> Runs::EnterPending(const Run& run, const Wanted& wanted) {
    const int32_t index = Add(run, wanted, table_.FindResource(wanted.name, wanted.adapter == 0), Kind::Pending);
    // Add may have taken a new resource before it failed, so there can be something to undo.
    if (index == kNone) {
        journal_.Undo(table_.Data());
        return std::nullopt;
    }
    journal_.Keep();
    return index;
}

void Runs::Start(int32_t first) {
    AnyOfRun(first, [&](int32_t index) {
        Entry& entry = table_.At(index);
        Resource& resource = table_.ResourceAt(entry.resource);
        table_.Set(entry.waits, 0);
        table_.Set(resource.use, static_cast<uint16_t>(entry.use));
        // The latest entry to start becomes the holder, and `running` counts them all; Unlink must
        // undo both in step.
        table_.Set(resource.holder, index);
        table_.Set(resource.running, resource.running + 1);
        return false;
    });
    table_.Set(table_.At(first).thread, 0);
}

void Runs::Unlink(int32_t index) {
    const Entry& entry = table_.At(index);
    Resource& resource = table_.ResourceAt(entry.resource);
    if (resource.firstEntry == index) {
        table_.Set(resource.firstEntry, entry.nextOfResource);
    } else {
        AnyOfResource(entry.resource, [&](int32_t other) {
            // This chain has no links backwards, so the entry before must be searched for.
            if (table_.At(other).nextOfResource != index) return false;
            table_.Set(table_.At(other).nextOfResource, entry.nextOfResource);
            return true;
        });
    }
    table_.Set(resource.entries, resource.entries - 1);
    if (entry.previousOfRun != kNone) table_.Set(table_.At(entry.previousOfRun).nextOfRun, entry.nextOfRun);
    if (entry.nextOfRun != kNone) table_.Set(table_.At(entry.nextOfRun).previousOfRun, entry.previousOfRun);
    // When the first entry of a waiting run goes, the next becomes first and inherits the thread,
    // or nobody could be woken for that run.
    if (entry.waits && entry.nextOfRun != kNone && entry.previousOfRun == kNone)
        table_.Set(table_.At(entry.nextOfRun).thread, entry.thread);
    // Such entries were never counted as running, so use and holder stay as they are.
    if (entry.kind == Kind::Pending || entry.waits) return;
    table_.Set(resource.running, resource.running - 1);
    if (!resource.running) {
        table_.Set(resource.use, kFree);
        table_.Set(resource.holder, kNone);
    } else if (resource.holder == index) {
        // Others still run, so one of them takes over. If readers 1 and 2 started in that order, 2
        // is the holder; when it goes, `running` falls from 2 to 1 and 1 becomes the holder.
        AnyOfResource(entry.resource, [&](int32_t other) {
            const Entry& left = table_.At(other);
            if (left.kind == Kind::Pending || left.waits) return false;
            table_.Set(resource.holder, other);
            table_.Set(resource.use, static_cast<uint16_t>(left.use));
            return true;
        });
    }
}

void Runs::Remove(int32_t index, std::vector<Woken>& woken) {
    // Read now, since the entry is given back before the resource is needed again.
    const int32_t resource = table_.At(index).resource;
    Unlink(index);
    table_.FreeEntry(index);
    if (!table_.ResourceAt(resource).entries) {
        table_.FreeResource(resource);
        journal_.Keep();
        return;
    }
    journal_.Keep();
    // Those who wait are tried in order of arrival, and each that starts counts for the next. If a
    // writer leaves and two readers and a writer wait, the first reader finds the resource free,
    // the second goes beside it, and the writer stays blocked by the first reader.
    AnyOfResource(resource, [&](int32_t other) {
        if (!table_.At(other).waits) return false;
        const int32_t first = FirstOf(other);
        const auto isBlocked = [&](int32_t entry) {
            const int32_t blocker = BlockerOf(entry);
            if (blocker == kNone) return false;
            trace_(TallyEvent::RunStaysBlocked, table_.At(first).instance,
                   {table_.At(first).instance, table_.At(first).thread, static_cast<int>(table_.At(entry).use),
                    static_cast<int>(table_.At(blocker).use)});
            return true;
        };
        // The run may also wait for other resources, so all its entries must be free, not just the
        // one on this resource.
        if (AnyOfRun(first, isBlocked)) return false;
        trace_(TallyEvent::RunGoesOn, table_.At(first).instance, {table_.At(first).thread});
        // Must come before Start, which sets the thread to 0.
        woken.push_back({table_.At(first).process, table_.At(first).thread});
        Start(first);
        journal_.Keep();
        return false;
    });
}

void Runs::Leave(int32_t entry, std::vector<Woken>& woken) {
    AnyOfRun(FirstOf(entry), [&](int32_t index) {
        Remove(index, woken);
        return false;
    });
}

void Runs::LeaveAll(uint32_t process, std::vector<Woken>& woken) {
    for (int32_t entry = table_.Head().entries.first; entry != kNone;) {
        // Remove frees no entry but the given one, so the next one stays valid.
        const int32_t next = table_.At(entry).next;
        if (table_.At(entry).process == process) Remove(entry, woken);
        entry = next;
    }
}

}  // namespace weft::tally
