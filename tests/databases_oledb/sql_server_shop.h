// An SQL Server: a small one that speaks the wire protocol over an SQLite file, which Sql reaches, too.

#pragma once

#include "tests/databases/database_shop.h"
#include "tests/support/test_server.h"

namespace weft::test {

class SqlServerShop : public DatabaseShop {
  protected:
    SqlServerShop() {
        platform_ = "WINDOWS";
        source_ = "server\\main";
        Use(Server::Sqlite, "MSSQLSVR7");
        EXPECT_TRUE(server_);
        Speak("7.1");
        SetVariable("LC_ALL", "C");  // as services have it
    }
    /// Another version of the protocol: Sybase's is 5.0.
    void Speak(const std::string& version) {
        Write("odbc.ini", "[server]\nDriver=FreeTDS\nServer=127.0.0.1\nPort=" + server_.PortText() +
                              "\nTDS_Version=" + version + "\n");
    }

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
