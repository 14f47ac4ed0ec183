#pragma once

#include "adapters/db/odbc/driver/odbc_statement.h"
#include "adapters/db/oledb/provider_connection.h"

namespace weft::db {

class ProviderStatement : public QueryStatement {
  public:
    ProviderStatement(ProviderConnection& connection, std::shared_ptr<OdbcSession> session)
        : QueryStatement(connection, std::move(session)), provider_(connection) {}

    int Run(std::span<const Column* const> columns, std::span<const Value* const> values, int64_t& rows) override;
    /// Of several statements in one text, the first that gives rows counts; failures of all others, too.
    int Query(const std::string& sql, std::span<const std::string> binds) override;
    int Describe(std::vector<Column>& columns) override;
    int Fetch(Row& row) override;

  private:
    void Refine(size_t place, Column& column) override;
    int AfterRows() override;
    /// True with a result of the next statement.
    bool GoesOn(int& code);

    ProviderConnection& provider_;
    std::vector<size_t> identifiers_;  ///< columns with GUIDs
    bool isOver_ = false;              ///< no statement of the text gave rows
};

}  // namespace weft::db
