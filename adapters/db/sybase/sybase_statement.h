#pragma once

#include "adapters/db/framework/kept_rows.h"
#include "adapters/db/sybase/sybase_connection.h"

namespace weft::db {

class SybaseStatement : public Statement {
  public:
    SybaseStatement(SybaseConnection& connection, std::shared_ptr<SybaseLine> line)
        : connection_(connection), line_(std::move(line)) {}
    ~SybaseStatement() override;

    int Prepare(const std::string& sql) override;
    int Run(std::span<const Column* const> columns, std::span<const Value* const> values, int64_t& rows) override;
    int Query(const std::string& sql, std::span<const std::string> binds) override;
    int Describe(std::vector<Column>& columns) override;
    int Fetch(Row& row) override;
    bool IsLong(size_t column) const override { return items_[column].IsLong(); }
    int ReadPiece(size_t column, std::string& piece, bool& isNull, bool& goesOn) override;
    int Call(const std::string& sql, std::span<const Column* const> parameters, Row& values) override;

    /// Fetches what is left, as another command wants the session.
    int KeepRest();

  private:
    int MakeProcedure(std::span<const Column* const> columns);
    int RunProcedure(std::span<const Column* const> columns, std::span<const Value* const> values, int64_t& rows);
    int RunText(std::span<const Column* const> columns, std::span<const Value* const> values, int64_t& rows);
    int ReadLong(size_t column, Value& value);

    SybaseConnection& connection_;
    std::shared_ptr<SybaseLine> line_;
    std::string sql_, procedure_;
    bool isPrepared_ = false;  ///< and was not run

    std::vector<SybaseItem> items_;
    bool hasRow_ = false;           ///< fetched, and its long values may still lie with the server
    size_t nextLong_ = 0;           ///< those in front of this column are read
    std::optional<Row> present_;    ///< the present row, when the session no longer has its long values
    std::optional<KeptRows> kept_;  ///< the rows behind it
    int keptCode_ = 0;              ///< how they ended
};

}  // namespace weft::db
