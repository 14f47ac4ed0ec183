#pragma once

#include <deque>

#include "adapters/db/odbc/driver/odbc_connection.h"

namespace weft::db {

/// A statement with the buffers of its values.
class QueryStatement : public Statement {
  public:
    QueryStatement(OdbcConnection& connection, std::shared_ptr<OdbcSession> session)
        : connection_(connection), session_(std::move(session)), statement_(*session_) {}

    int Prepare(const std::string& sql) override;
    int Run(std::span<const Column* const> columns, std::span<const Value* const> values, int64_t& rows) override;
    int Query(const std::string& sql, std::span<const std::string> binds) override;
    int Describe(std::vector<Column>& columns) override;
    int Fetch(Row& row) override;
    bool IsLong(size_t column) const override { return results_[column].isLong; }
    int ReadPiece(size_t column, std::string& piece, bool& isNull, bool& goesOn) override;
    int Call(const std::string& sql, std::span<const Column* const> parameters, Row& values) override;

  protected:
    /// What the driver knows beyond ODBC about a column of the result; its `typeName` is traced.
    virtual void Refine(size_t, Column&) {}

    /// A value on its way in or out. The database client keeps its address.
    struct Cell {
        std::vector<char> buffer;
        long length = 0;  ///< as ODBC has it: bytes, or that there is none
        bool isLong = false, isBinary = false;
    };

    int Bind(size_t place, const Column* column, const Value& value);
    int Execute();
    int ReadAll(size_t column, Value& value);

    OdbcConnection& connection_;
    std::shared_ptr<OdbcSession> session_;
    OdbcStatement statement_;
    std::deque<Cell> parameters_, results_;
};

}  // namespace weft::db
