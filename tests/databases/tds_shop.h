// Maps and a small server that speaks the protocol of Sybase's and SQL Servers over an SQLite file, which Sql reaches,
// too.

#pragma once

#include "tests/databases/database_shop.h"
#include "tests/support/test_server.h"

namespace weft::test {

class TdsShop : public DatabaseShop {
  protected:
    CardOf Table(const std::string& name, const std::string& options = "") const {
        return DatabaseShop::Table(name, options + kUser + Path("trace.txt"));
    }
    CardOf Query(const std::string& name, const std::string& options = "") const {
        return DatabaseShop::Query(name, options + kUser + Path("trace.txt"));
    }
    /// What the server was asked.
    std::string Log() const { return Read("log.txt"); }

    TestServer server_{[this](uint16_t port) -> std::vector<std::string> {
        return {"/usr/bin/python3", WEFT_TDS_SERVER, std::to_string(port), Path("shop.db"), Path("log.txt")};
    }};

  private:
    static constexpr const char* kUser = " -USER dbo -TRACE+ ";
};

}  // namespace weft::test
