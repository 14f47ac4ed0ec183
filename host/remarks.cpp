/*
 * Carries what code anywhere in a run has to say to the Remarks object that listens on its thread,
 * and lets that listener follow and end waits. RemarksOfThread and RoomOfThread each set a pointer
 * of the calling thread and put the former one back when they go, so they must end in reverse
 * order on the thread where they began. Without a listener the Tell functions do nothing. A
 * Remarks object gathers equal words under its lock, counts what it does not keep, and turns the
 * result into lines.
 */
#include "host/remarks.h"

#include <algorithm>
#include <utility>

#include "host/clock.h"
#include "host/notices.h"
#include "host/threads.h"

namespace weft {
namespace {

constexpr size_t kMostKept = 5;  ///< different ones of a kind

thread_local constinit Remarks* current = nullptr;
thread_local constinit const RoomOfThread* room = nullptr;

void Tell(Remarks::Kind kind, std::string_view what, std::string_view why) {
    if (current) current->Add(kind, what, why);
}

}  // namespace

void TellLoss(std::string_view what, std::string_view why) {
    Tell(Remarks::Kind::Loss, what, why);
}
void TellRemark(std::string_view what, std::string_view why) {
    Tell(Remarks::Kind::Remark, what, why);
}

void TellParts(std::vector<SourcePart> parts) {
    // Replaces the parts of the source before. This goes without the lock, so nobody may read them
    // at the same time.
    if (current) current->parts = std::move(parts);
}

void TellRowsTaken() {
    if (current) current->takesRows = true;
}

void TellClocks(const std::string& offsets) {
    if (current) current->SetClocks(offsets);
}
std::string ToldClocks() {
    return current ? current->Clocks() : std::string();
}

void TellConflict() {
    if (current) ++current->conflicts;
}

// The outermost one moves the state from Nothing to Perhaps and reports it; those within find
// Perhaps and stay quiet. Once something is kept the state is Part, and later ones report nothing
// more.
StoringPart::StoringPart() {
    if (!current || current->stored != Remarks::Stored::Nothing) return;
    isFirst_ = true;
    current->stored = Remarks::Stored::Perhaps;
    if (current->waits.storesPart) current->waits.storesPart();
}
// A kept one sets Part even from within. The outermost then finds Part instead of Perhaps and
// leaves it, so what is stored is not forgotten.
StoringPart::~StoringPart() {
    if (!current) return;
    if (isKept_) {
        current->stored = Remarks::Stored::Part;
    } else if (isFirst_ && current->stored == Remarks::Stored::Perhaps) {
        current->stored = Remarks::Stored::Nothing;
    }
}

/// `isOver` ends the wait before its time.
static bool Wait(std::chrono::milliseconds time, std::string_view why, const std::function<bool()>& goesOn,
                 bool (*isOver)()) {
    constexpr std::chrono::milliseconds kStep(100);
    // Without a listener, `none` stands in with its empty functions, so the checks below need not
    // ask for `current` again.
    const Remarks::Waits none, &waits = current ? current->waits : none;
    const auto mayWait = [&] { return Pump() && (!waits.goOn || waits.goOn()) && (!goesOn || goesOn()); };
    if (waits.begins) waits.begins(time, why);
    // The steps are not cut to the time that is left: 250 ms take three sleeps of 100. `isOver` is
    // asked before each sleep, but not once the time is up.
    for (const int64_t end = SteadyNanoseconds() + time.count() * kNanosecondsPerMillisecond;
         SteadyNanoseconds() < end && !isOver();) {
        // Leaves without calling `waits.end`, since no next attempt begins.
        if (!mayWait()) return false;
        Sleep(std::min(kStep, time));
    }
    if (waits.end) waits.end();
    return mayWait();
}

bool WaitToRetry(std::chrono::milliseconds time, std::string_view why, const std::function<bool()>& goesOn) {
    return Wait(time, why, goesOn, [] { return false; });
}
bool WaitForRoom(std::chrono::milliseconds time, std::string_view why) {
    // True says only that another attempt may be made: it also comes when the time ran out and no
    // room was found.
    return Wait(time, why, {}, &MakeRoom);
}

void TellSilence(const std::string& who) {
    TellDelay(who + " does not answer");
}
bool TellDelay(const std::string& why) {
    if (!current || !current->waits.begins) return false;
    // No time is given, and no call of `waits.end` follows.
    current->waits.begins({}, why);
    return true;
}

bool MakeRoom() {
    return room && room->make_();
}
bool AwaitRoom(const std::string& why) {
    return room && room->await_(why);
}

// `before_` is declared last, so `room` points here only after both functions are in place.
RoomOfThread::RoomOfThread(std::function<bool()> make, std::function<bool(const std::string&)> await)
    : make_(std::move(make)), await_(std::move(await)), before_(std::exchange(room, this)) {}
RoomOfThread::~RoomOfThread() {
    room = before_;
}

void Remarks::SetClocks(const std::string& offsets) {
    const std::lock_guard guard(lock_);
    clocks_ = offsets;
}
std::string Remarks::Clocks() const {
    const std::lock_guard guard(lock_);
    return clocks_;
}

void Remarks::Add(Kind kind, std::string_view what, std::string_view why) {
    const std::lock_guard guard(lock_);
    isEmpty_ = false;
    AddTo(Of(kind), what, why, 1);
}

void Remarks::AddUnnamed(Kind kind, uint64_t count) {
    const std::lock_guard guard(lock_);
    isEmpty_ = false;
    Of(kind).count += count;
}

// Conflicts are added even when there are no remarks. Both locks are taken together, so that two
// objects adding each other cannot block; `others` must not be this object itself.
void Remarks::Add(const Remarks& others, std::string_view origin) {
    conflicts += others.conflicts;
    if (others.isEmpty_) return;
    const std::scoped_lock guard(lock_, others.lock_);
    isEmpty_ = false;
    for (size_t kind = 0; kind < lists_.size(); ++kind) {
        const List& from = others.lists_[kind];
        uint64_t kept = 0;
        for (const Remark& remark : from.first) {
            const bool isNamed = remark.what.find(origin) != remark.what.npos;
            AddTo(lists_[kind], std::string(isNamed ? "" : origin) + remark.what, remark.why, remark.count);
            kept += remark.count;
        }
        // AddTo has counted the kept ones already. Of 9 with 4 and 3 kept, only the other 2 are
        // added here.
        lists_[kind].count += from.count - kept;
    }
}

// The caller holds the lock. When the list is full, new words only raise the total, while words
// already kept go on being counted by name.
void Remarks::AddTo(List& list, std::string_view what, std::string_view why, uint64_t count) {
    list.count += count;
    const auto same =
        std::ranges::find_if(list.first, [&](const Remark& known) { return known.what == what && known.why == why; });
    if (same != list.first.end()) {
        same->count += count;
    } else if (list.first.size() < kMostKept) {
        list.first.push_back({std::string(what), std::string(why), count});
    }
}

void Remarks::Clear() {
    if (isEmpty_) return;
    const std::lock_guard guard(lock_);
    for (List& list : lists_) list = {};
    isEmpty_ = true;
}
// `isEmpty_` stays false, as other kinds may still hold something; at worst later calls take the
// lock for nothing.
void Remarks::Clear(Kind kind) {
    if (isEmpty_) return;
    const std::lock_guard guard(lock_);
    Of(kind) = {};
}

uint64_t Remarks::Losses() const {
    if (isEmpty_) return 0;
    const std::lock_guard guard(lock_);
    return lists_[static_cast<size_t>(Kind::Value)].count + lists_[static_cast<size_t>(Kind::Loss)].count;
}

std::vector<std::string> Remarks::Lines() const {
    if (isEmpty_) return {};
    const std::lock_guard guard(lock_);
    std::vector<std::string> lines;
    // Collects what no line names: a total of 7 with remarks of 4 and 2 leaves 1, shown as "and 1
    // more".
    uint64_t more = 0;
    for (const List& list : lists_) {
        more += list.count;
        for (const Remark& remark : list.first) {
            more -= remark.count;
            std::string line = remark.what;
            if (remark.count > 1) line += " " + std::to_string(remark.count) + " times";
            if (!remark.why.empty()) line += ": " + remark.why;
            lines.push_back(std::move(line));
        }
    }
    if (more != 0) lines.push_back("and " + std::to_string(more) + " more");
    return lines;
}

RemarksOfThread::RemarksOfThread(Remarks* remarks) : before_(std::exchange(current, remarks)) {}

RemarksOfThread::~RemarksOfThread() {
    current = before_;
}

// To let another thread tell the same listener, pass this pointer to a RemarksOfThread there; new
// threads start with null.
Remarks* RemarksOfThread::Current() {
    return current;
}

}  // namespace weft
