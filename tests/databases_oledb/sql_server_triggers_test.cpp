// Changes in tables of an SQL Server start maps of the Launcher.

#include "tests/databases/map_launcher.h"
#include "tests/databases_oledb/sql_server_shop.h"

namespace weft::test {
namespace {

// Each test gets new tables and a Launcher of its own. Start writes the query file and sets the
// map waiting, Add puts rows in through another map, and Comes waits for what the Launcher then
// does in its own time.
class WatchedSqlServer : public SqlServerShop {
  protected:
    WatchedSqlServer() {
        Rows({"Id", "Name"});
        // In SQLite, whose SQL this is, an integer primary key left null takes the next number.
        // Rows such as "|first" therefore get their id on arrival: 1, then 2.
        Sql("create table orders (id integer primary key, name varchar(30));"
            "create table Trigger_Servers (ID integer primary key, Name varchar(80), Address varchar(80),"
            "    unique (Name, Address));"
            "create table Trigger_Registry (ID integer primary key autoincrement, TriggerName varchar(128),"
            "    ServerID int, WatchNum int, CardNum int, ActionType char(1), Reprocess char(1), ProcessDate datetime);"
            "create table Trigger_Events (ID int, ST_ROWID varchar(64));"
            "create table Trigger_Catalog (TableName varchar(128), EventType char(1), TriggerName varchar(128),"
            "    RowBased char(1), TableBased char(1), ServerID int, TableOwner varchar(128));"
            "create table done (number int, name varchar(30)); create table stock (id integer primary key, n int)");
    }

    /// Copies new rows into the table "done".
    void Start(const std::string& changes) {
        // Ids that are already in done are left out, so a run that starts once too often copies
        // nothing twice.
        Catalog(
            "<QUERY name='new'><SQLStmt>select * from orders where id not in (select number from done)</SQLStmt>"
            "<TRIGGER>" +
            changes +
            "</TRIGGER></QUERY>"
            "<QUERY name='sell 1'><SQLStmt>delete from stock where id = 1</SQLStmt></QUERY>"
            "<QUERY name='sell 2'><SQLStmt>delete from stock where id = 2</SQLStmt></QUERY>");
        // The server knows a Launcher by the map that waits.
        if (file_.empty()) file_ = Make(Query("new"), Table("done"));
        launcher_.Start(file_);
    }
    /// Through the server, whose triggers nobody else can run.
    void Add(const std::string& table, const std::string& rows) {
        Write("Given.txt", rows);
        EXPECT_EQ(Copy(File("Given"), Table(table)), "") << Read("trace.txt");
    }
    // The query goes along as a function, so that it can be asked again while the map is still
    // running.
    bool Comes(const std::string& query, const std::string& expected) {
        return MapLauncher::Comes(expected, [&] { return Sql(query); });
    }
    std::string Logs() { return Log() + launcher_.Logs() + Read("trace.txt"); }

    std::string file_;
    MapLauncher launcher_{Path("")};
};

TEST_F(WatchedSqlServer, NewRowsStartTheMap) {
    Start("IR main.dbo.orders");
    // A row in the registry shows that the map is listening. Rows added sooner would not prove
    // that a change woke it, so the test ends here without one.
    ASSERT_TRUE(Comes("select count(*) from Trigger_Registry", "1\n")) << Logs();
    Add("orders", "|first\n");
    EXPECT_TRUE(Comes("select * from done", "1|first\n")) << Logs();
    Add("orders", "|second\n|third\n");
    EXPECT_TRUE(Comes("select count(*) from done", "3\n")) << Logs();
    EXPECT_TRUE(Comes("select count(*) from Trigger_Registry", "1\n")) << "what the runs took is gone\n" << Logs();
    EXPECT_TRUE(Comes("select count(*) from Trigger_Events", "0\n")) << Logs();

    // The server ends all sessions; new ones listen again.
    server_.Restart();
    Add("orders", "|after\n");
    EXPECT_TRUE(Comes("select count(*) from done", "4\n")) << Logs();

    // What comes while nobody listens is found by the next start.
    launcher_.Kill();
    Add("orders", "|meanwhile\n");
    Start("IR main.dbo.orders");
    EXPECT_TRUE(Comes("select count(*) from done", "5\n")) << Logs();
    launcher_.Stop();
    // The last entry brings its own condition, since the text is simply put behind "from". An
    // orderly stop has to leave neither registrations nor triggers.
    for (const char* table : {"Trigger_Registry", "Trigger_Catalog", "sqlite_master where type = 'trigger'"})
        EXPECT_EQ(Sql("select count(*) from " + std::string(table)), "0\n") << Logs();
}

TEST_F(WatchedSqlServer, ChangesMayWaitForEachOtherAndForAQuery) {
    Sql("insert into stock values (1, 0), (2, 0)");
    // Three changes are watched, hence three rows in the registry. Nothing updates stock in this
    // test, so the map has to start through the pair before the comma.
    Start("IT orders + DR stock, UT stock IF select * from orders where id = 2");
    ASSERT_TRUE(Comes("select count(*) from Trigger_Registry", "3\n")) << Logs();
    Add("orders", "|first\n");
    EXPECT_EQ(Copy(Query("sell 1"), File("Got")), "");  // now the group is whole, but the query finds nothing
    const auto isAsked = [&] { return Log().find("EXECUTE select * from orders where id = 2") != std::string::npos; };
    // Once the trace shows the query, the first group has been tried with order 1 alone. A second
    // order added sooner could satisfy it too early.
    EXPECT_TRUE(MapLauncher::Comes("yes", [&] { return isAsked() ? "yes" : "no"; })) << Logs();
    Add("orders", "|second\n");
    EXPECT_EQ(Sql("select count(*) from done"), "0\n");
    // The second delete completes a group again, and now the query finds order 2. The run copies
    // both orders, as neither is in done yet.
    EXPECT_EQ(Copy(Query("sell 2"), File("Got")), "");
    EXPECT_TRUE(Comes("select count(*) from done", "2\n")) << Logs();
    launcher_.Stop();
}

}  // namespace
}  // namespace weft::test
