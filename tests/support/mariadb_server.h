// A MariaDB server of the test program's own, in a folder of its own, without a port. It ends with the program.
//
//     MariadbServer& server = MariadbServer::Shared();
//     server.Sql("create table t (id integer)");              in the database `shop`
//     EXPECT_EQ(server.Sql("select count(*) from t"), "0\n");

#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "host/child_process.h"

namespace weft::test {

class MariadbServer {
  public:
    /// Started by whoever asks first.
    static MariadbServer& Shared() {
        static MariadbServer server;
        return server;
    }

    /// Columns parted by tabs; what fails says why.
    std::string Sql(const std::string& text) const {
        std::string output;
        Run({"mariadb", "--no-defaults", "-N", "-u", "root", "-S", Socket(), "-e", text, "shop"}, output);
        return output;
    }
    std::string Socket() const { return folder_ + "/socket"; }

  private:
    MariadbServer() {
        std::string output;
        Run({"mktemp", "-d", "/tmp/weft_mariadb_XXXXXX"}, folder_);
        folder_ = folder_.substr(0, folder_.find('\n'));
        const std::string data = "--datadir=" + folder_ + "/data";
        const int made = Run(
            {"mariadb-install-db", "--no-defaults", data, "--auth-root-authentication-method=normal", "--skip-test-db"},
            output);
        EXPECT_EQ(made, 0) << output;
        server_.emplace(
            std::vector<std::string>{"setpriv", "--pdeathsig", "KILL", "mariadbd", "--no-defaults", data, "--user=root",
                                     "--socket=" + Socket(), "--skip-networking", "--innodb-flush-log-at-trx-commit=0"},
            ChildOptions{.output = AppendTo(log_), .joinsOutputs = true});
        constexpr std::chrono::milliseconds kLook(20);
        while (Run({"mariadb", "--no-defaults", "-u", "root", "-S", Socket(), "-e", "create database shop"}, output) !=
               0)
            if (server_->Wait({.time = kLook}) || server_->Error() != std::errc::timed_out) break;
        EXPECT_EQ(Sql("select 1"), "1\n") << log_;
    }
    ~MariadbServer() {
        std::string output;
        Run({"kill", "-KILL", std::to_string(server_->Id())}, output);
        server_->Wait();
        Run({"rm", "-rf", folder_}, output);
    }

    static int Run(const std::vector<std::string>& command, std::string& output) {
        return ChildProcess(command, {.folder = "/", .output = AppendTo(output), .joinsOutputs = true})
            .Wait()
            .value_or(-1);
    }

    std::string folder_, log_;
    std::optional<ChildProcess> server_;
};

}  // namespace weft::test
