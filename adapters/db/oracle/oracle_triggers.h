// Triggers through the tables and procedures that the database must have: trigger_objects.sql.

#pragma once

#include <optional>

#include "adapters/db/triggers/trigger_statements.h"

namespace weft::db {

class OracleTriggers : public TriggerStatements {
  public:
    /// `user`: of the connection, which outlives this.
    OracleTriggers(Connection& connection, std::string user) : TriggerStatements(connection), user_(std::move(user)) {}

    size_t LongestName() const override { return 28; }
    std::string User() const override { return user_; }
    std::string Schema() const override;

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

  private:
    /// A procedure whose parameter at `result` comes back as a number; null when it is NULL.
    int Call(const char* name, const Texts& values, std::optional<size_t> result, std::optional<int64_t>& number);

    const std::string user_;
};

}  // namespace weft::db
