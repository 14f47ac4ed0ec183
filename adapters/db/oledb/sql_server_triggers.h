// Triggers of an SQL Server. Its owner must have set up what they need: the tables Trigger_Registry, Trigger_Events and
// Trigger_Catalog, the procedures qsp_..., and in the database "master" the extended ones xp_vrx..., which let one
// session wait for an event that another one signals. An event's name there is its number and the database's name.

#pragma once

#include <map>

#include "adapters/db/odbc/driver/odbc_connection.h"
#include "adapters/db/triggers/trigger_statements.h"

namespace weft::db {

class SqlServerTriggers : public TriggerStatements {
  public:
    /// The connection outlives this.
    explicit SqlServerTriggers(OdbcConnection& connection);

    size_t LongestName() const override { return 64; }
    /// The server itself finds tables without a schema.
    std::string User() const override { return {}; }
    std::string Schema() const override { return schema_.empty() ? schema_ : prefix_; }

    int BeginServer(const std::string& name, const std::string& address, int64_t& server) override;
    int EndServer(int64_t server) override;
    int LockCatalog() override;
    int FindInCatalog(TableTrigger& trigger, bool& isFound) override;
    int FindName(const TableTrigger& trigger, NameUse& use) override;
    int AddToCatalog(int64_t server, const TableTrigger& trigger) override;
    int Create(const TableTrigger& trigger) override;
    int Drop(int64_t server, const TableTrigger& trigger) override;

    int Register(const Registration& registration, int64_t earlier, int64_t& event) override;
    int Wait(int64_t event, const std::atomic<bool>& ends) override;
    int Signal(int64_t event) override;
    int CloseEarlier(const Registration& registration, int64_t event, bool& hasChanges) override;
    int TakeRepeated(const Registration& registration, std::vector<int64_t>& events) override;
    int Forget(int64_t server, const std::vector<int64_t>& events) override;
    int Settle(std::string_view message, bool isUndone) override;

    /// The column that names the rows of a table; empty when it has none.
    int FindKey(const std::string& schema, const std::string& table, std::string& key);

  private:
    std::string QualifierOfProcedures();
    /// A procedure whose first parameter is its result, when there is one.
    int Call(const std::string& name, const Texts& values, std::string* result);
    int RegisterForSignals(int64_t server);
    int CountChanges(int64_t event, int64_t& count);
    int WaitForSignal(int64_t event, bool& isSignalled);
    std::string EventName(int64_t event) const { return std::to_string(event) + database_; }

    OdbcConnection& odbc_;
    const std::string database_;
    std::string schema_, prefix_;      ///< of tables and procedures; the prefix with its separators
    std::map<int64_t, int64_t> seen_;  ///< changes that were told already, by event
};

}  // namespace weft::db
