/*
 * Extends the general query statement with its own preparing, running, describing, fetching and
 * calling for an Oracle connection, and holds the prepared text and a list of columns from one
 * call to the next.
 */
#pragma once

#include "adapters/db/odbc/driver/odbc_statement.h"
#include "adapters/db/oracle/oracle_connection.h"

namespace weft::db {

class OracleStatement : public QueryStatement {
  public:
    OracleStatement(OracleConnection& connection, std::shared_ptr<OdbcSession> session)
        : QueryStatement(connection, std::move(session)), oracle_(connection) {}

    int Prepare(const std::string& sql) override;
    int Run(std::span<const Column* const> columns, std::span<const Value* const> values, int64_t& rows) override;
    int Describe(std::vector<Column>& columns) override;
    int Fetch(Row& row) override;
    int Call(const std::string& sql, std::span<const Column* const> parameters, Row& values) override;

  private:
    void Refine(size_t place, Column& column) override;
    int RunWithPieces(std::span<const Column* const> columns, std::span<const Value* const> values, int64_t& rows);
    void Finish(const Column& column, Value& value) const;

    // The same connection that the base class is given, kept under its derived type; being a
    // reference, it has to outlive the statement.
    OracleConnection& oracle_;
    std::string text_;  ///< of the prepared statement, with its markers
    std::vector<Column> described_;
};

}  // namespace weft::db
