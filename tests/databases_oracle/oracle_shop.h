// Maps between text files and a database that speaks Oracle's SQL.

#pragma once

#include "tests/databases/database_shop.h"

namespace weft::test {

class OracleShop : public DatabaseShop {
  protected:
    OracleShop() {
        PostgresServer::Shared().Renew();
        Use(Server::Postgres, "ORACLE");
        EXPECT_EQ(PostgresServer::Shared().SqlFile(WEFT_SCHEMA), "");
    }

    /// Queries by their names, in the query file.
    void Queries(const std::vector<std::pair<std::string, std::string>>& queries, const std::string& trigger = "") {
        std::string entries;
        for (const auto& [name, sql] : queries)
            entries +=
                "<QUERY name='" + name + "'><SQLStmt>" + sql + "</SQLStmt><TRIGGER>" + trigger + "</TRIGGER></QUERY>";
        Catalog(entries);
    }
};

}  // namespace weft::test
