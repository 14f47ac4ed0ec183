// Maps between text files and a database that speaks Oracle's SQL.

#pragma once

#include "tests/databases/database_shop.h"

namespace weft::test {

class OracleShop : public DatabaseShop {
  protected:
    OracleShop() {
        isPostgres_ = true;
        server_.Renew();
        Write("odbc.ini", server_.DataSource("ora"));
        EXPECT_EQ(server_.SqlFile(WEFT_SCHEMA), "");
    }

    /// Queries by their names, beside the tables, in the file shop.qdq.
    void Queries(const std::vector<std::pair<std::string, std::string>>& queries) {
        std::string text =
            "<QDQ><VERSION>008</VERSION><DATABASE name='shop'><TYPE>ORACLE</TYPE><PLATFORM>LINUX</PLATFORM>"
            "<EXECUTIONSOURCE>ora</EXECUTIONSOURCE>";
        for (const auto& [name, sql] : queries)
            text +=
                "<QUERY name='" + name + "'><SQLStmt>" + sql + "</SQLStmt><TRIGGER>" + trigger_ + "</TRIGGER></QUERY>";
        Write("shop.qdq", text + "</DATABASE></QDQ>");
    }

    /// To map.qmc.
    void Compile(const CardOf& source, const CardOf& target) {
        const std::optional<std::vector<uint8_t>> file = ReadBinaryFile(Make(source, target));
        ASSERT_TRUE(file);
        ASSERT_FALSE(WriteFileSafely(Path("map.qmc"), ByteView(*file)));
        const CompiledMap map(*file);
        cards_.clear();
        for (const CardRecord& card : map.Cards()) cards_.emplace_back(map.Text(Pool::Texts, card.resource));
    }

    PostgresServer& server_ = PostgresServer::Shared();
    std::string trigger_;             ///< of all queries
    std::vector<std::string> cards_;  ///< as system files name the sources and targets of the last map
};

}  // namespace weft::test
