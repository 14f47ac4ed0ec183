// Whatever ends between a card's last row and the answer to its commit.

#include "tests/databases/counted_line.h"
#include "tests/databases/database_shop.h"
#include "tests/support/mariadb_server.h"

namespace weft::test {
namespace {

// Fixture that breaks the connection of one output card at a chosen message and then compares what
// the run says with what the tables hold. A map writes the same three rows to two databases, one
// of them reached through a CountedLine. Each server plays both parts in turn.
class LostLines : public DatabaseShop {
  protected:
    // A server as the tests need it: the beginning of its data source, still without a port, its
    // socket, a way to ask it past the line, and a statement that ends the sessions of others.
    struct Peer {
        std::string source, socket;
        std::function<std::string(const std::string&)> sql;
        std::string endSessions;
    };

    LostLines() {
        Use(Server::Postgres);
        Rows({"Id"});
        Write("Given.txt", "1\n2\n3\n");
        const std::string source = PostgresServer::Shared().DataSource("direct");
        // The data source tells the folder of the socket; the server's own name for it in there
        // ends with its port, 5432.
        const size_t begin = source.find("/tmp/"), end = source.find('\n', begin);
        postgres_ = {
            "[line]\nDriver=PostgreSQL Unicode\nServername=127.0.0.1\nDatabase=postgres\nUsername=postgres\n"
            "UseDeclareFetch=1\n",
            source.substr(begin, end - begin) + "/.s.PGSQL.5432",
            [](const std::string& text) { return PostgresServer::Shared().Sql(text); },
            "select pg_terminate_backend(pid, 5000) from pg_stat_activity where application_name <> 'psql' "
            "and backend_type = 'client backend'"};
        // A kill only asks a session to end, so the statement sleeps briefly to let them go.
        // Postgres is told to wait for each session instead, up to five seconds.
        mariadb_ = {"[line]\nDriver=MariaDB Unicode\nSERVER=127.0.0.1\nDATABASE=shop\nUSER=root\n",
                    MariadbServer::Shared().Socket(),
                    [](const std::string& text) { return MariadbServer::Shared().Sql(text); },
                    "begin not atomic for one in (select id from information_schema.processlist where id <> "
                    "connection_id() and user = 'root') do kill one.id; end for; do sleep(0.05); end"};
        // The servers are shared with other tests and outlive them, so both tables are made anew.
        // Each server gets both, since it is once behind the line and once beside it.
        for (const Peer* peer : {&postgres_, &mariadb_})
            peer->sql(
                "drop table if exists first, second; create table first (id integer); create table second (id "
                "integer)");
    }

    // Both outputs are table cards of the same map, so each needs a name of its own for the rules
    // to point at.
    static CardOf To(const std::string& name, const std::string& table, const std::string& options) {
        CardOf card = Table(table, options);
        card.name = name;
        return card;
    }

    /// `first` lies behind the line, `second` does not.
    void EndAtEachMessage(const Peer& peer, const Peer& other, const std::string& options) {
        // The last twelve messages of a run are tried, from `last` - 11 up to `last`.
        constexpr int kSinceLastRow = 11;
        CountedLine line(peer.socket);
        const std::string port = std::to_string(line.Port());
        // Three sources: "line" leads to the CountedLine by its port, while the other two go
        // straight to their servers.
        Write("odbc.ini", peer.source + "PORT=" + port + "\n" + PostgresServer::Shared().DataSource("postgres") +
                              "[mariadb]\nDriver=MariaDB Unicode\nSERVER=localhost\nSOCKET=" + mariadb_.socket +
                              "\nDATABASE=shop\nUSER=root\n");
        // Compares addresses, so callers must pass the fixture's own members and not copies.
        const bool isMariadb = &other == &mariadb_;
        const std::string name = "Both" + std::to_string(++maps_);
        shop_.Map(name, {File("Given")},
                  {To("First", "first", "-SOURCE line" + options),
                   To("Second", "second", (isMariadb ? "-SOURCE mariadb" : "-SOURCE postgres") + options)},
                  {{"Row:First", "=Row:Given"}, {"Row:Second", "=Row:Given"}});
        const Workshop::Result map = shop_.TryCompile(name);
        ASSERT_EQ(map.status, kCompiled) << map.object;
        ASSERT_FALSE(WriteFileSafely(Path(name + ".qmc"), ByteView(map.file)));
        const auto run = [&] { return Start({WEFT_LUMO, Path(name + ".qmc"), "-R0"}); };
        // Counts and empties at once, so the next run begins with empty tables. The number for
        // `first` always stands in front.
        const auto count = [&] {
            return peer.sql("select count(*) from first; delete from first") +
                   other.sql("select count(*) from second; delete from second");
        };
        // An undisturbed run tells how many messages there are. The numbers used below rest on
        // later runs sending as many.
        run();
        const int last = line.Count();
        ASSERT_EQ(count(), "3\n3\n");
        int doubtful = 0;
        // First the line itself breaks; then the server ends the sessions while the line stays.
        for (const bool endsLine : {true, false}) {
            for (int message = last - kSinceLastRow; message <= last; ++message) {
                line.At(message, [endsLine, &peer] {
                    if (!endsLine) peer.sql(peer.endSessions);
                    return !endsLine;
                });
                // The rows are counted before the answer is looked at, so the tables are emptied
                // even when the loop goes on early.
                const std::string told = run(), rows = count();
                if (told.find("not known") != told.npos) {
                    ++doubtful;
                    continue;
                }
                // Without -GTX each database commits for itself, and only the one behind the line
                // has to agree with the exit code. With it, both must have three rows or none.
                const bool isAll = options.empty() ? rows.starts_with("3\n") : rows == "3\n3\n";
                const bool isNone = options.empty() ? rows.starts_with("0\n") : rows == "0\n0\n";
                EXPECT_TRUE(code_ == 0 ? isAll : isNone)
                    << peer.source << options << ", message " << message << " of " << last << ": " << rows << told;
            }
        }
        constexpr int kOfCommit = 4;  // its message and the answer, each lost in two ways
        // Doubt is allowed only around the commit itself. Without this limit, a program that
        // always said "not known" would pass.
        EXPECT_LE(doubtful, kOfCommit) << peer.source << options;
    }

    Peer postgres_, mariadb_;
};

TEST_F(LostLines, LeaveAllRowsOrNone) {
    EndAtEachMessage(postgres_, mariadb_, "");
    EndAtEachMessage(mariadb_, postgres_, "");
}

TEST_F(LostLines, LeaveWhatIsDoneInSeveralDatabasesAsAWhole) {
    EndAtEachMessage(postgres_, mariadb_, " -GTX");
    EndAtEachMessage(mariadb_, postgres_, " -GTX");
    // A transaction that was prepared and never finished would keep its locks, even after its
    // session is gone.
    EXPECT_EQ(postgres_.sql("select count(*) from pg_prepared_xacts"), "0\n");
}

}  // namespace
}  // namespace weft::test
