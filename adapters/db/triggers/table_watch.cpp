/*
 * Watches tables through triggers in the database and posts a message when a wanted combination of
 * them has changed. Begin reads the trigger text and makes or re-uses the triggers; the first Wait
 * registers an event for each table and starts a thread that listens for it on a session of its
 * own. The threads only set the state of their entry under lock_ and wake Wait, which collects
 * complete groups and posts their events. An error stops all listeners, and the next Wait
 * registers anew. The destructor ends the threads before it takes the triggers out of the
 * database.
 */
#include "adapters/db/triggers/table_watch.h"

#include <algorithm>
#include <utility>

#include "adapters/db/framework/properties.h"
#include "adapters/db/framework/status_texts.h"
#include "host/blocks.h"
#include "host/process.h"
#include "host/texts.h"
#include "platform/messages.h"

namespace weft::db {
namespace {

/// Tables without a schema are the user's own. The catalog has names as the database itself writes them.
std::string SchemaOf(const WatchedTable& table, const TriggerDriver& driver) {
    return table.schema.empty() ? driver.User() : table.schema;
}

// The end stays whole and the table's name gives way. For ORDERS, a statement trigger on 'D' with
// suffix "1" is "ORDERSDT1", and "ORDERDT1" if 8 characters are the most.
std::string TriggerName(const TableTrigger& trigger, const std::string& suffix, size_t longest) {
    const std::string end = std::string(1, trigger.event) + (trigger.isRowBased ? 'R' : 'T') + suffix;
    return std::string(CutText(std::string_view(trigger.table), longest - std::min(longest, end.size()))) + end;
}

/// What tells this server from others, also after it was started anew: the map that it runs.
std::string AddressOf(QPIOBJ* adapter) {
    // Goes from the adapter through its card to the map; if a step fails the address is empty.
    QPIOBJ *card = nullptr, *map = nullptr;
    if (qpiAdaptGetCardObject(adapter, &card) != 0 || qpiCardGetMapObject(card, &map) != 0 || !map) return {};
    return TextOf(map, QPI_MAP_MAP_NAME);
}

}  // namespace

// ---- Triggers in the database

int TableWatch::Fail(int code, const Connection& connection) const {
    // Hands the code back, so that callers can report and return in one statement.
    qpiObjectSetError(adapter_, code, FailureText(code, connection.lastError).c_str());
    return code;
}

// Null means that `code` is set and the failure already reported on the adapter, so callers just
// return the code. The trace is set first, so that it is there while connecting.
std::unique_ptr<Connection> TableWatch::NewSession(int& code) const {
    std::unique_ptr<Connection> connection = NewConnection();
    connection->trace = RunTrace(*SettingsOf(adapter_));
    code = connection->Connect(adapter_);
    if (code == 0) return connection;
    Fail(code, *connection);
    return nullptr;
}

// Leaves either all triggers in place or, after a failure in BuildTriggers, an attempt to remove
// them. The early returns come before any group exists, so the destructor has nothing to drop
// then.
int TableWatch::Begin(std::string_view text) {
    std::optional<TriggerText> wanted = ReadTriggerText(text);
    if (!wanted) return DB_NO_TRIGGER;
    text_ = std::move(*wanted);
    int code = 0;
    if (control_ = NewSession(code); !control_) return code;
    TriggerDriver* driver = control_->Triggers();
    if (!driver) return DB_NO_TRIGGERS;
    if (code = driver->BeginServer(ComputerName(), AddressOf(adapter_), server_); code != 0)
        return Fail(code, *control_);
    for (const std::vector<WatchedTable>& tables : text_.groups) {
        Group& group = groups_.emplace_back();
        // Entries keep pointers into triggers_, so its elements must not move while TriggerFor
        // adds more.
        for (const WatchedTable& table : tables) group.emplace_back().trigger = &TriggerFor(table);
    }
    if (code = BuildTriggers(); code == 0) return 0;
    // The cleanup uses the same session and may overwrite lastError, so the cause is kept aside
    // and put back for the report.
    const std::string why = control_->lastError;
    control_->End(true);
    control_->trace.Line("Removing all catalog entries. rc = %d.", code);
    DropTriggers();
    control_->lastError = why;
    return Fail(code, *control_);
}

TableTrigger& TableWatch::TriggerFor(const WatchedTable& table) {
    // Entries of several groups share one trigger if event, kind, table and schema agree. Schemas
    // are compared without regard to case, tables exactly.
    TableTrigger trigger{table.event, table.isRowBased, SchemaOf(table, *control_->Triggers()), table.table,
                         text_.rowCondition};
    const auto found = std::ranges::find_if(triggers_, [&](const TableTrigger& other) {
        return other.event == trigger.event && other.isRowBased == trigger.isRowBased && other.table == trigger.table &&
               EqualFolded(other.schema, trigger.schema);
    });
    return found == triggers_.end() ? triggers_.emplace_back(std::move(trigger)) : *found;
}

int TableWatch::BuildTriggers() {
    const RunTrace& trace = control_->trace;
    trace.Line("Proceeding to lock catalog table.");
    // The lock is taken before the catalog is searched, and End comes after the last trigger, so
    // that another server does not choose names from the same state. The first failure returns
    // without End and leaves that to Begin.
    if (const int code = control_->Triggers()->LockCatalog()) return code;
    for (TableTrigger& trigger : triggers_) {
        trace.Line("Initializing a trigger for table %s (S: %s, U: %s).", trigger.table, trigger.schema,
                   control_->Triggers()->User());
        if (const int code = BuildTrigger(trigger)) return code;
    }
    return control_->End(false);
}

// Finds a cataloged trigger or chooses a name for a new one, enters this server in the catalog in
// both cases, and creates the trigger only if it is not there. isReady is set once all of this has
// worked.
int TableWatch::BuildTrigger(TableTrigger& trigger) {
    TriggerDriver& driver = *control_->Triggers();
    const RunTrace& trace = control_->trace;
    const auto failed = [&](const char* step, int code) {
        trace.Error("FAILURE: %s rc = %d.", step, code);
        return code;
    };
    bool isFound = false;
    if (const int code = driver.FindInCatalog(trigger, isFound)) return failed("FindCatalogedTrigger", code);
    if (isFound) {
        // It may have been dropped behind our back.
        NameUse use = NameUse::Free;
        if (const int code = driver.FindName(trigger, use)) return failed("FindTableTrigger", code);
        // If the name is free, the trigger is gone although the catalog has it, and it is created
        // again below under its cataloged name.
        isFound = use != NameUse::Free;
    } else if (const int code = ChooseName(trigger)) {
        return failed("FindTableTrigger", code);
    }
    if (const int code = driver.AddToCatalog(server_, trigger)) return failed("InsertCatalogEntry", code);
    if (!isFound && driver.Create(trigger) != 0) return failed("ExecuteStmt2", DB_TRIGGER_NOT_MADE);
    trigger.isReady = true;
    trace.Line(isFound ? "Trigger, %s, will be re-used." : "Trigger, %s, has been created.", trigger.name);
    return 0;
}

// Tries the plain name and then the numbers 1 to 20, until one is free. On failure lastError is
// set for the report, but trigger.name holds the last attempt.
int TableWatch::ChooseName(TableTrigger& trigger) {
    constexpr int kAttempts = 21;
    // Shared by all watches of the process, whose threads may count at the same time.
    static std::atomic<int> conditions = 0;
    TriggerDriver& driver = *control_->Triggers();
    const std::string condition = trigger.rowCondition.empty() ? "" : "cc" + std::to_string(++conditions);
    trigger.catalogUser = driver.User();
    for (int i = 0; i < kAttempts; ++i) {
        // The underscore keeps the numbers apart: condition 3 gives "cc3" and then "cc3_1", which
        // cannot be taken for condition 31. Without a condition the number stands alone.
        const std::string number = i == 0 ? "" : (condition.empty() ? "" : "_") + std::to_string(i);
        trigger.name = TriggerName(trigger, condition + number, driver.LongestName());
        NameUse use = NameUse::Elsewhere;
        if (const int code = driver.FindName(trigger, use)) return code;
        if (use == NameUse::Free) return 0;
    }
    control_->lastError = FormatTemplate("%s and the other %d names for it belong to triggers of other tables.",
                                         TriggerName(trigger, condition, driver.LongestName()), kAttempts - 1);
    return DB_TRIGGER_NOT_MADE;
}

// Failures are traced and the loop goes on, so that one bad trigger does not keep the others in
// the database. Needs a live control_ and ends with both lists empty.
void TableWatch::DropTriggers() {
    TriggerDriver& driver = *control_->Triggers();
    for (const TableTrigger& trigger : triggers_) {
        if (driver.LockCatalog() != 0) control_->trace.Error("FAILURE: Could not lock the Trigger_Catalog table.");
        if (driver.Drop(server_, trigger) != 0)
            control_->trace.Error("FAILURE: DB problem encountered when deleting from the Trigger_Catalog table.");
    }
    triggers_.clear();
    groups_.clear();
    driver.EndServer(server_);
}

TableWatch::~TableWatch() {
    // Must come first, as the threads use the entries and their sessions.
    StopListeners();
    // Groups are empty if Begin failed, as it has already cleaned up or had not built anything.
    if (groups_.empty() || !control_) return;
    std::vector<int64_t> events;
    for (const Group& group : groups_) {
        for (const Entry& entry : group) {
            if (entry.event != 0) events.push_back(entry.event);
        }
    }
    if (!control_->IsAlive()) {
        int code = 0;
        // Without a session nothing can be removed, and the triggers and catalog entries stay in
        // the database.
        if (control_ = NewSession(code); !control_) return;
    }
    // The events were gathered above because DropTriggers empties the groups; they are given up
    // while the server is still registered.
    if (!events.empty()) control_->Triggers()->Forget(server_, events);
    DropTriggers();
}

// ---- Events

Registration TableWatch::RegistrationOf(const Entry& entry) const {
    return {entry.trigger->name, entry.trigger->isRowBased, server_, watch_, card_};
}

// Gives each entry its own session, since waiting for an event occupies it. After a failure
// isRegistered_ stays false, and Wait calls StopListeners to end what was already started.
int TableWatch::Register() {
    int code = 0;
    if (!control_ || !control_->IsAlive()) {
        if (control_ = NewSession(code); !control_) return code;
    }
    for (Group& group : groups_) {
        for (Entry& entry : group) {
            if (entry.connection = NewSession(code); !entry.connection) return code;
            TriggerDriver& driver = *entry.connection->Triggers();
            const Registration registration = RegistrationOf(entry);
            // The 0 says that no earlier event is replaced; Renew passes the present one instead.
            code = driver.Register(registration, 0, entry.event);
            if (code != 0) {
                control_->trace.Error("Failed to register event for the following trigger: %s (%s).",
                                      registration.trigger, entry.trigger->table);
                return Fail(DB_EVENT_NOT_REGISTERED, *entry.connection);
            }
            bool hasChanges = false;
            if (code = driver.CloseEarlier(registration, entry.event, hasChanges); code != 0)
                return Fail(code, *entry.connection);
            // Changes left from an earlier registration make the entry count as changed at once,
            // without a listener. Otherwise Listen sets it to Waiting.
            entry.state = State::Changed;
            if (!hasChanges) Listen(entry);
        }
    }
    isRegistered_ = true;
    return 0;
}

/// From now on changes belong to a new event, so that the run that is about to start gets all of the old one.
int TableWatch::Renew(Entry& entry) {
    constexpr int kAttempts = 5;
    for (int i = 0; i < kAttempts; ++i) {
        int64_t event = 0;
        if (entry.connection->Triggers()->Register(RegistrationOf(entry), entry.event, event) != 0) continue;
        // Replaced only after success, so a failed attempt is repeated with the same old event and
        // the error names it.
        entry.event = event;
        return 0;
    }
    control_->trace.Error("Failed to re-register event ID %d for the following trigger: %s.", entry.event,
                          entry.trigger->table);
    return DB_EVENT_NOT_REGISTERED;
}

void TableWatch::Listen(Entry& entry) {
    // The previous thread must have ended before its state is overwritten and its session is used
    // again.
    entry.thread.Join();
    entry.state = State::Waiting;
    // The thread keeps a reference to the entry, so groups_ must not change until StopListeners
    // has joined it.
    entry.thread = Thread::Start([this, &entry] {
        const int code = entry.connection->Triggers()->Wait(entry.event, ends_);
        // Locked only after the wait, so listeners do not hold up each other or Wait.
        const std::lock_guard guard(lock_);
        entry.fault = code;
        // A failure counts even while stopping. Stopped keeps a wake-up by StopListeners from
        // looking like a change.
        entry.state = code != 0 ? State::Failed : ends_ ? State::Stopped : State::Changed;
        changed_.notify_all();
        return 0u;
    });
}

void TableWatch::StopListeners() {
    // Set before any signal, so that a woken listener sees that it was not a change.
    ends_ = true;
    for (Group& group : groups_) {
        for (Entry& entry : group) {
            bool isWaiting;
            {
                const std::lock_guard guard(lock_);
                // The lock is given back before Join, as the listener needs it to store its state;
                // keeping it would block both for good.
                isWaiting = entry.state == State::Waiting;
            }
            // Sent through control_, since the entry's own session is busy waiting.
            if (isWaiting && control_) control_->Triggers()->Signal(entry.event);
            entry.thread.Join();
            entry.thread = {};
            entry.connection.reset();
            entry.state = State::Idle;
        }
    }
    // Reset once all threads are joined, or the listeners of the next registration would end as
    // Stopped.
    ends_ = false;
    isRegistered_ = false;
}

/// The first listener that failed, with the database's words for people; the lock is held.
int TableWatch::Fault() {
    for (const Group& group : groups_) {
        for (const Entry& entry : group) {
            if (entry.state != State::Failed) continue;
            return Fail(entry.fault, *entry.connection);
        }
    }
    return 0;
}

// Within a group all tables must have changed, while Wait is content with any one group. The
// caller holds lock_, as listeners write the states.
bool TableWatch::IsComplete(const Group& group) const {
    return std::ranges::all_of(group, [](const Entry& entry) { return entry.state == State::Changed; });
}

// Returns 0 once a message is posted, 1 if the time ran out or Interrupt was called, and otherwise
// an error code. The listeners go on after 0 and 1, so changes between two calls are not lost.
int TableWatch::Wait(std::chrono::milliseconds time) {
    constexpr int kNothingCame = 1;
    const auto end = std::chrono::steady_clock::now() + time;
    int code = isRegistered_ ? 0 : Register();
    std::unique_lock lock(lock_);
    while (code == 0) {
        if (code = Fault(); code != 0) break;
        // pending_ may hold events of a Collect that failed half way; they are sent with the next
        // successful one.
        if (!pending_.empty() ||
            std::ranges::any_of(groups_, [this](const Group& group) { return IsComplete(group); })) {
            // Collect takes lock_ itself, and a std::mutex must not be locked twice by one thread.
            lock.unlock();
            bool isPosted = false;
            code = Collect(isPosted);
            if (isPosted) return 0;
            lock.lock();
            continue;
        }
        // Asked only when there is nothing to collect, so changes go before an interruption. The
        // flag is used up here; one set before Wait began still ends it.
        if (std::exchange(isInterrupted_, false)) return kNothingCame;
        // Waits for a point in time, not a span, so wake-ups that complete no group do not prolong
        // the call.
        if (changed_.wait_until(lock, end) == std::cv_status::timeout) return kNothingCame;
    }
    lock.unlock();
    StopListeners();  // the next wait registers all anew, and finds what came meanwhile
    return code;
}

// Meant to be called while another thread is in Wait. The flag is set under the lock, so it cannot
// fall between Wait's check and its sleep.
void TableWatch::Interrupt() {
    const std::lock_guard guard(lock_);
    isInterrupted_ = true;
    changed_.notify_all();
}

// ---- Messages

int TableWatch::Collect(bool& isPosted) {
    for (Group& group : groups_) {
        {
            const std::lock_guard guard(lock_);
            // The lock is needed just for this check: the listeners of a complete group are done
            // and touch its entries no more.
            if (!IsComplete(group)) continue;
        }
        bool holds = true;
        if (!text_.query.empty()) {
            // If the query does not hold, nothing is added or renewed. The entries listen again
            // for the same events, so the changes stay with them.
            if (const int code = group.front().connection->Triggers()->Test(text_.query, holds)) return code;
        }
        for (Entry& entry : group) {
            if (holds) {
                // The present event is noted before Renew replaces its number. If a later step
                // fails, it stays in pending_ for the next attempt.
                Add(pending_, entry, entry.event);
                std::vector<int64_t> repeated;
                if (const int code = entry.connection->Triggers()->TakeRepeated(RegistrationOf(entry), repeated))
                    return code;
                for (const int64_t event : repeated) Add(pending_, entry, event);
                if (const int code = Renew(entry)) return code;
            }
            Listen(entry);
        }
    }
    isPosted = !pending_.empty();
    if (isPosted) Post(std::exchange(pending_, {}));
    return 0;
}

void TableWatch::Add(std::string& text, const Entry& entry, int64_t event) const {
    const TableTrigger& trigger = *entry.trigger;
    // A deleted row can no longer be found by a key, so deletions are treated like statement
    // triggers and get "@NONE@".
    const bool namesRows = trigger.isRowBased && trigger.event != 'D';
    const std::string key = !namesRows ? "@NONE@" : trigger.key.empty() ? "rowid" : trigger.key;
    const std::string line = FormatTemplate("-TRIGID .%s.%s.%s=%d ", trigger.schema, trigger.table, key, event);
    // Two groups can share a table, and the same event is named once. The blank at the end keeps
    // "=1 " from being found in "=12 ".
    if (text.find(line) == text.npos) text += line;
}

void TableWatch::Post(std::string text) const {
    if (const std::string schema = control_->Triggers()->Schema(); !schema.empty()) text += " -TRIGSCHEMA " + schema;
    control_->trace.Line("Changes: %s", text);
    QPIOBJ* messages = nullptr;
    qpiPropertyGetObject(adapter_, QPI_ADAPT_MESSAGES, 0, &messages);
    char* copy = static_cast<char*>(BlockAlloc(text.size() + 1));
    text.copy(copy, text.size());
    // The message outlives the local text, so it gets a block of its own and the function that
    // frees it.
    qpiMsgCollNewMsg(messages, kTriggerMessage, sizeof kTriggerMessage, nullptr, 0, copy,
                     [](const void* user) { BlockFree(const_cast<void*>(user)); });
}

// ---- For the exports of libraries with triggers

int BuildTrigger(DBTRIGGER& trigger, bool begins) {
    // An earlier watch goes first in either case, which drops its triggers. The pointer is cleared
    // before that, so it does not point to a dying watch.
    delete static_cast<TableWatch*>(std::exchange(trigger.lpWatch, nullptr));
    if (!begins) return 0;
    auto watch = std::make_unique<TableWatch>(trigger.hAdapter, trigger.wWatch, trigger.wCard);
    const int code = watch->Begin(trigger.lpszTrigger);
    // The caller's structure owns the watch only after success, until the next BuildTrigger on it.
    // After a failure lpWatch stays null and the watch is destroyed here.
    if (code == 0) trigger.lpWatch = watch.release();
    return code;
}

int WaitForTrigger(DBTRIGGER& trigger) {
    if (!trigger.lpWatch) return DB_NO_TRIGGER;
    return static_cast<TableWatch*>(trigger.lpWatch)->Wait(std::chrono::seconds(trigger.nSeconds));
}

void InterruptTrigger(DBTRIGGER& trigger) {
    // Does nothing without a watch, while WaitForTrigger reports DB_NO_TRIGGER then.
    if (trigger.lpWatch) static_cast<TableWatch*>(trigger.lpWatch)->Interrupt();
}

}  // namespace weft::db
