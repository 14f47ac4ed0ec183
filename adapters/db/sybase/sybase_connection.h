// The driver for Sybase servers.

#pragma once

#include <chrono>
#include <map>
#include <memory>

#include "adapters/db/framework/driver.h"
#include "adapters/db/framework/sql_names.h"
#include "adapters/db/sybase/sybase_client.h"
#include "adapters/db/sybase/sybase_types.h"

namespace weft::db {

class SybaseStatement;

/// The wire takes no second command while rows wait; so whoever reads them keeps the rest before the next command.
/// Open queries hold this, too.
struct SybaseLine {
    SybaseClient client;
    SybaseStatement* reader = nullptr;

    SybaseLine(const RunTrace& trace, StopListener& stops) : client(trace, stops) {}
    /// The client, free for a command of `next`.
    int Free(SybaseStatement* next = nullptr);
};

class SybaseConnection : public Connection {
  public:
    ~SybaseConnection() override;

    int Connect(QPIOBJ* adapter) override;
    bool IsAlive() override { return !hasLostTransaction_ && line_->client.IsAlive(); }
    bool Answers() override;
    int End(bool rollBack) override;
    std::unique_ptr<Statement> NewStatement() override;
    int DescribeTable(const std::string& quotedName, std::vector<Column>& columns) override;
    int DescribeProcedure(const std::string& name, std::vector<Column>& parameters) override;
    std::string CallText(const std::string& name, size_t, bool) override { return name; }
    std::string Marker(size_t place) const override { return "@p" + std::to_string(place); }
    std::string LoadedTable(const std::string& quotedName) const override;
    std::string SwitchCounters(const std::string& table, bool areGiven) const override {
        return SwitchIdentities(table, areGiven);
    }
    bool CommitsWhenFreed() const override { return true; }
    std::string Quote() const override { return "["; }
    void ShowAsDesigned(Column& column) const override { MakeWidthsOfClient(column); }
    int ListTables(const TableFilter& filter, std::vector<std::string>& names) override;
    int ListProcedures(const TableFilter& filter, std::vector<std::string>& names) override;
    int TablesOf(const std::string& sql, const std::string& owner, std::vector<std::string>& names) override;

    /// Those that the user can use; a failure when there is none.
    int ListDatabases(std::vector<std::string>& names);
    /// A statement of somebody's may have left the session in another database; the next one begins in ours again.
    void MayLeaveDatabase() { mayHaveLeft_ = true; }

    /// Keeps the server's words as the reason, and looks what became of the transaction. Answers `code`.
    int Report(int code);
    /// Reads a command to its end.
    SybaseReply Run(const std::string& sql);
    /// The name of a procedure that does this, made when it is not there yet. `kind`: "i" or "u" for its name.
    int ProcedureFor(const std::string& parameters, const std::string& sql, char kind, std::string& name);
    /// Whether what failed is to be tried again: its transaction must still be there.
    bool MayRetry(int attempt);

  private:
    enum class UserKind : uint8_t { Administrator, Owner, Guest, Other };

    void Choose(const std::string& database);
    void FindUserKind(const std::string& user);
    void TraceServer();
    int Begin();
    bool IsInTransaction();
    int OpenSecond();
    int List(const std::string& condition, const TableFilter& filter, std::vector<std::string>& names);
    int DescribeObject(const std::string& name, bool isProcedure, std::vector<Column>& columns);

    std::shared_ptr<SybaseLine> line_ = std::make_shared<SybaseLine>(trace, stops);
    SybaseLogin login_;
    std::string database_;
    bool mayHaveLeft_ = false;
    /// The server rolled it back by itself, as that of a deadlock's victim: rows from then on would stay one by one.
    bool hasLostTransaction_ = false;
    bool hasBegun_ = false;
    UserKind userKind_ = UserKind::Other;

    // Procedures that load rows are made over a session of their own, outside of the transaction.
    std::unique_ptr<SybaseClient> second_;
    std::string temporary_;                          ///< the database that holds them
    std::map<std::string, std::string> procedures_;  ///< their names by their texts
};

}  // namespace weft::db
