// A large value on its way into PostgreSQL: its client holds each value that a statement is given several times, so the
// pieces of this one go into a temporary table first.

#pragma once

#include <memory>
#include <string>

#include "adapters/db/framework/driver.h"

namespace weft::db {

class ValueInPieces : public LargeValue {
  public:
    /// `number`: of its own in the session, which outlives this.
    ValueInPieces(Connection& connection, bool isBinary, int64_t number)
        : connection_(connection), isBinary_(isBinary), number_(number) {}
    ~ValueInPieces() override;

    int Add(std::string_view piece) override;
    /// What stands for the value in a statement.
    std::string Sql() const;

  private:
    Connection& connection_;
    const bool isBinary_;
    const int64_t number_;
    int place_ = 0;
    std::unique_ptr<Statement> insert_;
};

}  // namespace weft::db
