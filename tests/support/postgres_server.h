// A PostgreSQL server of the test program's own, in a folder of its own, without a port. It ends with the program.
//
//     PostgresServer& server = PostgresServer::Shared();
//     WriteFile("odbc.ini", server.DataSource("pg"));
//     server.Sql("create table t (id integer)");
//     EXPECT_EQ(server.Sql("select count(*) from t"), "0\n");

#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "host/child_process.h"
#include "host/process.h"

namespace weft::test {

class PostgresServer {
  public:
    /// Started by whoever asks first.
    static PostgresServer& Shared() {
        static PostgresServer server;
        return server;
    }

    /// Begins anew, with an empty database.
    void Renew() {
        database_ = "postgres";
        Sql("drop database if exists work with (force)");
        Sql("create database work");
        database_ = "work";
    }

    /// What psql prints, columns parted by "|"; what fails says why.
    std::string Sql(const std::string& text) const { return Psql({"-c", text}); }
    std::string SqlFile(const std::string& path) const { return Psql({"-f", path}); }
    /// The same in a session beside others, which goes on until it is done.
    ChildProcess Begin(const std::string& text) const { return ChildProcess(PsqlWith({"-c", text})); }

    /// A section of the file that the variable ODBCINI names. Large results are read as they are wanted.
    std::string DataSource(const std::string& name) const {
        return "[" + name + "]\nDriver=PostgreSQL Unicode\nServername=" + folder_ +
               "\nPort=5432\nDatabase=" + database_ + "\nUsername=postgres\nUseDeclareFetch=1\nFetch=1000\n";
    }

  private:
    PostgresServer() {
        const std::string programs = Programs();
        std::string output;
        Run(AsServer({"mktemp", "-d", "/tmp/weft_postgres_XXXXXX"}), folder_);
        folder_ = folder_.substr(0, folder_.find('\n'));
        const std::string data = folder_ + "/data";
        const int made = Run(AsServer({programs + "initdb", "-D", data, "-U", "postgres", "-A", "trust", "--no-sync",
                                       "--no-instructions", "-E", "UTF8", "--locale=C.UTF-8"}),
                             output);
        EXPECT_EQ(made, 0) << output;
        std::vector<std::string> command{programs + "postgres", "-D", data, "-k", folder_, "-F"};
        for (const char* setting :
             {"listen_addresses=", "port=5432", "log_min_messages=log", "log_checkpoints=off",
              "max_prepared_transactions=10"}) {  // its log goes into a pipe that nobody reads later
            command.insert(command.end(), {"-c", setting});
        }
        server_.emplace(AsServer(command), ChildOptions{.output = AppendTo(log_), .joinsOutputs = true});
        while (log_.find("ready to accept connections") == log_.npos) {
            constexpr std::chrono::milliseconds kLook(20);
            if (server_->Wait({.time = kLook}) || server_->Error() != std::errc::timed_out) break;
        }
        EXPECT_NE(log_.find("ready to accept connections"), log_.npos) << log_;
    }
    ~PostgresServer() {
        std::string output;
        RunCommand({"kill", "-QUIT", std::to_string(server_->Id())});  // no long farewell
        server_->Wait();
        Run(AsServer({"rm", "-rf", folder_}), output);
    }

    /// The newest version that is installed.
    static std::string Programs() {
        std::filesystem::path newest;
        std::error_code error;
        for (const auto& entry : std::filesystem::directory_iterator("/usr/lib/postgresql", error))
            newest = std::max(newest, entry.path());
        return newest.string() + "/bin/";
    }

    /// The server refuses to run as root, and ends when this program is killed.
    static std::vector<std::string> AsServer(const std::vector<std::string>& command) {
        std::vector<std::string> out{"setpriv", "--pdeathsig", "QUIT"};
        if (UserName() == "root")
            out.insert(out.end(), {"--reuid", "postgres", "--regid", "postgres", "--clear-groups"});
        out.insert(out.end(), command.begin(), command.end());
        return out;
    }

    static int Run(const std::vector<std::string>& command, std::string& output) {
        return ChildProcess(command, {.folder = "/", .output = AppendTo(output), .joinsOutputs = true})
            .Wait()
            .value_or(-1);
    }

    std::vector<std::string> PsqlWith(const std::vector<std::string>& arguments) const {
        std::vector<std::string> command{"psql", "-XqAt",    "-h", folder_,           "-p", "5432",
                                         "-U",   "postgres", "-v", "ON_ERROR_STOP=1", "-d", database_};
        command.insert(command.end(), arguments.begin(), arguments.end());
        return command;
    }
    std::string Psql(const std::vector<std::string>& arguments) const {
        std::string output;
        Run(PsqlWith(arguments), output);
        return output;
    }

    std::string folder_, log_, database_ = "postgres";
    std::optional<ChildProcess> server_;
};

}  // namespace weft::test
