// The driver for databases that ODBC reaches.

#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <optional>

#include "adapters/db/framework/driver.h"
#include "adapters/db/odbc/driver/build.h"
#include "adapters/db/odbc/driver/product.h"
#include "adapters/db/odbc/handles/global_transaction.h"

namespace weft::db {

class OdbcConnection : public Connection {
  public:
    explicit OdbcConnection(const OdbcBuild& build = {}) : build_(build) {}
    ~OdbcConnection() override {
        const StopListener::Wait wait(stops, nullptr, nullptr, loginTime_);
        session_ = nullptr;
    }

    int Connect(QPIOBJ* adapter) override;
    bool IsAlive() override;
    bool Answers() override;
    int End(bool rollBack) override;
    std::unique_ptr<Statement> NewStatement() override;
    int DescribeTable(const std::string& quotedName, std::vector<Column>& columns) override;
    int DescribeProcedure(const std::string& name, std::vector<Column>& parameters) override;
    std::string CallText(const std::string& name, size_t markers, bool returnsValue) override;
    std::string WithZones(const std::string& sql, std::span<const Column> have) const override;
    std::string WithVisibleRows(const std::string& sql) const override;
    std::string Clocks() override;
    std::string GivesCounters() const override;
    std::string SwitchCounters(const std::string& table, bool areGiven) const override;
    int Savepoint(int number, DatabaseSavepoint action) override;
    std::string PassCounter(const std::string& table, const std::string& column, int64_t largest) override;
    bool TakesRowLists() const override;
    bool KeepsPartsOfLists() const override { return database_->keepsPartsOfLists; }
    bool AlwaysDescribesResult() const override { return build_.resultsAreRows; }
    bool CompletesDates() const override { return true; }
    bool HasDurations() const override { return database_->takesTimesAsTexts; }
    bool NeedsItems() const override { return true; }
    std::string Quote() const override { return quote_; }
    bool NeedsQuotes(std::string_view name) const override;
    bool CountsOnlyChanges() const override { return database_->countsOnlyChanges; }
    int ListTables(const TableFilter& filter, std::vector<std::string>& names) override;
    int ListProcedures(const TableFilter& filter, std::vector<std::string>& names) override;
    int TablesOf(const std::string& sql, const std::string& owner, std::vector<std::string>& names) override;

    /// Writes the database's words to the trace, and keeps them as the reason of the failure. Answers `code`.
    virtual int Report(const Diagnostics& why, int code);
    const OdbcSession& Session() const { return *session_; }
    const OdbcBuild& Build() const { return build_; }
    /// Whether functions answer with a row, not through "?=".
    bool ResultsAreRows() const { return build_.resultsAreRows || database_->resultsAreRows; }
    const Product& Database() const { return *database_; }
    /// Of texts that are not Unicode; 0: nobody knows.
    int CodePage();
    /// Where procedures are not called as functions are.
    bool IsProcedure(const std::string& name);
    /// PostgreSQL's client does not hear that it is to stop while it fetches more rows. Who knows the process that
    /// serves this session can tell the server from another thread, in a session beside it.
    void FindServerProcess();
    bool KnowsServerProcess() const { return !serverProcess_.empty(); }
    void InterruptServer() const;
    /// How often, and after which pause, what ran out of time is tried again.
    int Attempts() const { return attempts_; }
    std::chrono::seconds Interval() const { return interval_; }
    /// Before each statement of a map.
    void BeginWork() {
        hasWork_ = true;
        lastWork_ = std::chrono::steady_clock::now();
    }

  private:
    enum class Outcome : uint8_t { Unknown, Stored, Undone };

    int Enter(QPIOBJ* adapter, Diagnostics& why);
    std::string PresentTransaction();
    Outcome OutcomeOf(const std::string& transaction);
    static std::string FirstValueIn(OdbcSession& session, const std::string& sql);
    bool IsSince(int version) const;
    void ReadWholeNames(const std::string& quotedTable, std::vector<Column>& columns);
    bool HasProcedure(const std::string& procedure);
    bool HasRolledBack(const Diagnostics& why);
    bool IsConflict(const Diagnostics& why) const;
    int DescribeProcedure(const std::string& asked, const std::string& schema, const std::string& procedure,
                          std::vector<Column>& parameters);
    int ExplainTables(const std::string& sql, const std::string& owner, std::vector<std::string>& names);
    template <class Ask>
    int List(const TableFilter& filter, const char* call, const std::string& separator, Ask&& ask,
             std::vector<std::string>& names);

    std::string serverProcess_;
    /// Marks of the server since its last crash; empty: it does not tell what became of a commit. Null: not asked yet.
    std::optional<std::string> lifetime_;
    std::chrono::steady_clock::time_point lastWork_;

  protected:
    /// Of the tables and procedures that the user names without a schema; empty: those of all count as his.
    virtual std::vector<std::string> OwnSchemas() { return {}; }
    /// The one that names without a schema lead to; empty where the database does not tell.
    std::string CurrentSchema();
    /// What a question gives first; empty when it fails.
    std::string FirstValue(const std::string& sql);
    /// Makes the session part of the map's global transaction.
    int JoinGlobal(const std::shared_ptr<GlobalTransaction>& transaction);
    bool IsInGlobal() const { return !global_.expired(); }
    /// The name of the data source that the adapter's properties tell.
    virtual std::string SourceOf(QPIOBJ* adapter) const;
    /// After each failure: what it leaves of the session, and whether the same may succeed soon.
    void NoticeFailure(const Diagnostics& why);

    std::shared_ptr<OdbcSession> session_;  ///< open queries hold it, too
    std::string quote_;
    const Product* database_ = &ProductNamed({});  ///< known once it is connected
    const OdbcBuild build_;
    int attempts_ = 0;
    std::chrono::seconds loginTime_{};  ///< after which a server that says nothing counts as gone; 0: never
    std::optional<int> codePage_;
    std::optional<std::string> clocks_;
    std::map<std::string, bool> procedures_;  ///< whether the name is one
    std::chrono::seconds interval_{};
    std::weak_ptr<GlobalTransaction> global_;  ///< whoever began it ends it
    bool hasWork_ = false;                     ///< in the present transaction
    bool isLost_ = false;                      ///< the database ended the session: what was not committed is gone
    bool isDoubtful_ = false;  ///< its commit was under way when the session ended: nobody knows the outcome
};

}  // namespace weft::db
