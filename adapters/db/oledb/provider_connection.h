// The driver behind data links. OLE DB does not exist here, so ODBC does its work: a data link is the name of a data
// source, and so is an SQL Server, whose database is chosen apart. Types, failures and what traces say are those of OLE
// DB.

#pragma once

#include <map>

#include "adapters/db/odbc/driver/odbc_connection.h"
#include "adapters/db/oledb/provider_types.h"
#include "adapters/db/oledb/sql_server_triggers.h"
#include "host/texts.h"

namespace weft::db {

class ProviderConnection : public OdbcConnection {
  public:
    ProviderConnection() : OdbcConnection({.global = GlobalTransactions::Own}) {}

    int Connect(QPIOBJ* adapter) override;
    bool Answers() override;
    int End(bool rollBack) override;
    std::unique_ptr<Statement> NewStatement() override;
    int DescribeTable(const std::string& quotedName, std::vector<Column>& columns) override;
    int DescribeProcedure(const std::string& name, std::vector<Column>& parameters) override;
    int ListProcedures(const TableFilter& filter, std::vector<std::string>& names) override;
    int TablesOf(const std::string& sql, const std::string& owner, std::vector<std::string>& names) override;
    void ShowAsDesigned(Column& column) const override { MakeWidthsOfProvider(column); }
    int CharsetAsDesigned(const Column& column, uint32_t options) const override {
        return CharsetOfProvider(column, options);
    }
    bool CompletesDates() const override { return false; }
    bool NeedsItems() const override { return false; }
    std::string CallText(const std::string& name, size_t markers, bool returnsValue) override;
    int Report(const Diagnostics& why, int code) override;
    /// Of an SQL Server only.
    SqlServerTriggers* Triggers() override;

    bool IsSqlServer() const { return isSqlServer_; }

  private:
    std::string SourceOf(QPIOBJ* adapter) const override;
    std::vector<std::string> OwnSchemas() override;
    void BeginTransactions();
    bool IsRowIdentifier(const std::string& quotedTable, const std::string& column);

    bool isSqlServer_ = false, hasTransactions_ = false;
    std::string user_;
    std::unique_ptr<SqlServerTriggers> triggers_;
    /// Procedures that were named without a schema, with the one that has them.
    std::map<std::string, std::string, FoldedLess> schemas_;
};

}  // namespace weft::db
