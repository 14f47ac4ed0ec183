// The driver for Oracle databases, over ODBC: the host string is the name of a data source. Object types, and lists of
// what a name means, are known for PostgreSQL with its compatibility package; all else is plain ODBC.

#pragma once

#include <map>
#include <memory>

#include "adapters/db/framework/triggers.h"
#include "adapters/db/odbc/driver/odbc_connection.h"
#include "adapters/db/oracle/oracle_types.h"
#include "adapters/db/oracle/statement_text.h"
#include "adapters/db/oracle/subprograms.h"
#include "host/texts.h"

namespace weft::db {

class OracleConnection : public OdbcConnection {
  public:
    int Connect(QPIOBJ* adapter) override;
    bool IsAlive() override;
    int End(bool rollBack) override {
        declared_.clear();  // nobody can change a table while the transaction that reads it is open
        return OdbcConnection::End(rollBack);
    }
    std::unique_ptr<Statement> NewStatement() override;
    void ShowAsDesigned(Column& column) const override { MakeWidthsOfClient(column); }
    bool ShowsDate(const Column& column, uint32_t options) const override {
        return column.typeName == "TIMESTAMP" || OdbcConnection::ShowsDate(column, options);
    }
    int DescribeTable(const std::string& quotedName, std::vector<Column>& columns) override;
    int DescribeProcedure(const std::string& name, std::vector<Column>& parameters) override;
    int ListProcedures(const TableFilter& filter, std::vector<std::string>& names) override;
    int TablesOf(const std::string& sql, const std::string& owner, std::vector<std::string>& names) override;
    std::string Clocks() override { return {}; }  // its times have their zone
    std::string CallText(const std::string& name, size_t markers, bool returnsValue) override;
    std::string Marker(size_t place) const override { return MarkerText(place); }
    std::shared_ptr<LargeValue> NewLargeValue(const Column& column) override;
    bool CompletesDates() const override { return false; }
    TriggerDriver* Triggers() override;
    /// In the words of the database's own client, as whoever reads traces knows them.
    int Report(const Diagnostics& why, int code) override;

    bool IsPostgres() const { return isPostgres_; }
    /// Of the session: times with a zone are handed out in it.
    const std::string& Zone() const { return zone_; }
    /// Refines the column by what its type was declared as, with the members of objects and lists. `table` may be
    /// empty.
    void Refine(Column& column, const std::string& schema, const std::string& table, const std::string& name);

    /// All that have this name; `schema` may be empty.
    int FindSubprograms(const std::string& schema, const std::string& name, std::vector<Subprogram>& found);

    /// Makes it one of the type that the database calls so; what it consists of comes into its members.
    void SetType(Column& column, const std::string& declared);

  private:
    std::vector<std::string> OwnSchemas() override;

    struct DeclaredColumn {
        std::string name, type;
        int odbcType, precision, scale;
    };
    using DeclaredColumns = std::vector<DeclaredColumn>;

    /// Of a table or an object type.
    const DeclaredColumns& Declared(const std::string& schema, const std::string& table);
    int FindInPostgres(const std::string& schema, const std::string& name, std::vector<Subprogram>& found);

    std::unique_ptr<TriggerDriver> triggers_;
    bool isPostgres_ = false;
    int64_t valuesInPieces_ = 0;
    std::string zone_;
    std::map<std::string, DeclaredColumns> declared_;
    /// Of procedures that share their name with others: what tells PostgreSQL which one is meant, for each argument.
    std::map<std::string, std::vector<std::string>> casts_;
};

}  // namespace weft::db
