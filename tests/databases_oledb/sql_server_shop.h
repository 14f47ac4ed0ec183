// An SQL Server, as FreeTDS reaches it.

#pragma once

#include "tests/databases/tds_shop.h"

namespace weft::test {

class SqlServerShop : public TdsShop {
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
};

}  // namespace weft::test
