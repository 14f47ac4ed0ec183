// Maps between text files and a database that speaks Oracle's SQL.

#pragma once

#include <gtest/gtest.h>

#include "formats/calls/card_info.h"
#include "host/child_process.h"
#include "host/process.h"
#include "tests/compiler/workshop.h"
#include "tests/support/postgres_server.h"

namespace weft::test {

class OracleShop : public testing::Test {
  protected:
    OracleShop() {
        server_.Renew();
        Write("odbc.ini", server_.DataSource("ora"));
        SetVariable("ODBCINI", shop_.Path("odbc.ini"));
        SetVariable("VRX_HOME", shop_.Path(""));
        SetVariable("ASAN_OPTIONS", "alloc_dealloc_mismatch=0:detect_leaks=0");  // drivers keep memory until the end
        EXPECT_EQ(server_.SqlFile(WEFT_SCHEMA), "");
    }

    void Write(const std::string& name, const std::string& text) {
        ASSERT_FALSE(WriteFileSafely(shop_.Path(name), std::string_view(text)));
    }
    std::string Read(const std::string& name) { return ReadTextFile(shop_.Path(name)).value_or("<none>"); }
    std::string Sql(const std::string& text) { return server_.Sql(text); }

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

    /// Rows of text items, "|" between them and a line end behind.
    void Rows(const std::vector<std::string>& names) {
        std::vector<Workshop::Part> parts;
        for (const std::string& name : names) {
            shop_.Item(name, 0, 0, 0);
            parts.push_back({name, 0, 1});
        }
        Row(parts);
    }
    void Row(const std::vector<Workshop::Part>& parts) {
        shop_.Group("Row", parts, kFormatDelimited);
        shop_.Delimit("Row", "|");
        shop_.Control("Row", kControlTerminator, "<LF>");
        shop_.Control("Row", kControlRelease, "!");
        shop_.Group("Rows", {{"Row", 0, 0}});
    }

    CardOf Table(const std::string& name, const std::string& options = "") {
        return {"Target", "Rows", DatabaseCard("shop", name, options)};
    }
    CardOf Query(const std::string& name, const std::string& options = "") {
        return {"Source", "Rows", DatabaseCard(name, "shop", options)};
    }
    static CardOf File(const std::string& name) { return {name, "Rows"}; }

    /// Copies Row:Source into the target, and gives what the program said.
    std::string Copy(const CardOf& source, const CardOf& target) {
        Compile(source, target);
        std::string output;
        ChildProcess child({WEFT_LUMO, shop_.Path("map.qmc")},
                           {.folder = shop_.Path(""), .output = AppendTo(output), .joinsOutputs = true});
        code_ = child.Wait().value_or(-1);
        return output;
    }
    /// To map.qmc.
    void Compile(const CardOf& source, const CardOf& target) {
        static int count = 0;
        const std::string name = "Copy" + std::to_string(++count);
        shop_.Map(name, {source}, {target}, {{"Row:" + target.name, "=Row:" + source.name}});
        const Workshop::Result result = shop_.TryCompile(name);
        EXPECT_EQ(result.status, kCompiled) << result.object;
        EXPECT_FALSE(WriteFileSafely(shop_.Path("map.qmc"), ByteView(result.file)));
        const CompiledMap map(result.file);
        cards_.clear();
        for (const CardRecord& card : map.Cards()) cards_.emplace_back(map.Text(Pool::Texts, card.resource));
    }

    PostgresServer& server_ = PostgresServer::Shared();
    Workshop shop_;
    int code_ = 0;
    std::string trigger_;             ///< of all queries
    std::vector<std::string> cards_;  ///< as system files name the sources and targets of the last map

  private:
    /// `query`: for output cards the database, whose table is `table`; for input cards a query of the database `table`.
    static std::function<void(SourceCard&)> DatabaseCard(std::string query, std::string table, std::string options) {
        return [=](SourceCard& card) mutable {
            static std::vector<std::unique_ptr<std::string>> texts;
            const auto keep = [](const std::string& text) {
                return texts.emplace_back(std::make_unique<std::string>(text))->data();
            };
            constexpr uint16_t kMapScope = 1;
            card.byIOType = CARD_ADAPTER_DATABASE;
            card.lpszFileName = keep("shop.qdq");
            card.lpszDBQName = keep(query);
            card.lpszDBTable = keep(table);
            card.lpszDBCommand = keep(options);
            card.wScope = kMapScope;
            card.bRollbackOnFailure = 1;
        };
    }
};

}  // namespace weft::test
