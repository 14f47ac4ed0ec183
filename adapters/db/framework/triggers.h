// What a driver gives so that changes in tables can start maps. The database holds triggers that note changes for every
// open registration of theirs; whoever waits for a registration's event is woken by them.

#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace weft::db {

/// A trigger in the database: one event of one table.
struct TableTrigger {
    char event = 'I';  ///< I, U or D
    bool isRowBased = false;
    std::string schema, table;
    std::string rowCondition;
    std::string name;         ///< found in the catalog, or made for it
    std::string catalogUser;  ///< who set it up
    std::string key;          ///< the column by which messages name changed rows
    bool isReady = false;     ///< it was created, or found in the database
};

/// Who listens to a trigger: a card of a watch of a server.
struct Registration {
    std::string trigger;
    bool isRowBased = false;
    int64_t server = 0;
    uint16_t watch = 0, card = 0;
};

enum class NameUse : uint8_t { Free, OnThisTable, Elsewhere };

/// Of one connection. Operations answer 0 or a DatabaseResult, and leave the transaction open unless they say more.
class TriggerDriver {
  public:
    virtual ~TriggerDriver() = default;

    virtual size_t LongestName() const = 0;
    /// Whose tables are meant when no schema is named.
    virtual std::string User() const = 0;
    /// Of the tables that hold the registrations, when it was set up; with its separator.
    virtual std::string Schema() const = 0;

    // ---- Servers and their triggers. The server's number stays the same for the same name and address. Commits.
    virtual int BeginServer(const std::string& name, const std::string& address, int64_t& server) = 0;
    virtual int EndServer(int64_t server) = 0;

    /// Until the transaction ends, no other server changes the catalog.
    virtual int LockCatalog() = 0;
    /// Looks for the same event, table and condition, whichever server set it up; then the name is in `trigger`.
    virtual int FindInCatalog(TableTrigger& trigger, bool& isFound) = 0;
    virtual int FindName(const TableTrigger& trigger, NameUse& use) = 0;
    virtual int AddToCatalog(int64_t server, const TableTrigger& trigger) = 0;
    virtual int Create(const TableTrigger& trigger) = 0;
    /// Of this server; the last one takes the trigger away. Commits.
    virtual int Drop(int64_t server, const TableTrigger& trigger) = 0;

    // ---- Events. Each of these ends its transaction.
    /// A new event, in place of the earlier one unless that is 0.
    virtual int Register(const Registration& registration, int64_t earlier, int64_t& event) = 0;
    /// Returns when the event was signalled, or soon after `ends` is true.
    virtual int Wait(int64_t event, const std::atomic<bool>& ends) = 0;
    /// Ends a wait in another session.
    virtual int Signal(int64_t event) = 0;
    /// Closes what the same card registered earlier, for instance before a crash. `hasChanges`: nobody saw some.
    virtual int CloseEarlier(const Registration& registration, int64_t event, bool& hasChanges) = 0;
    /// Events of the same card whose changes are to be looked at once more.
    virtual int TakeRepeated(const Registration& registration, std::vector<int64_t>& events) = 0;
    /// Whether a query finds a row.
    virtual int Test(const std::string& query, bool& holds) = 0;
    /// Takes away open events with their changes.
    virtual int Forget(int64_t server, const std::vector<int64_t>& events) = 0;

    /// The end of a run that the message started: its events are done with, or, when the run was undone, offered once
    /// more. Before a commit, whose part it is; after a roll back, and then it commits.
    virtual int Settle(std::string_view message, bool isUndone) = 0;
};

}  // namespace weft::db
