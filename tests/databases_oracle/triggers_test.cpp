// Rows that arrive in a table start maps of the Launcher.

#include "tests/databases/map_launcher.h"
#include "tests/databases_oracle/oracle_shop.h"

namespace weft::test {
namespace {

// Start writes the query file and sets the map waiting, the tests then change tables with plain
// SQL, and Comes waits until the result can be seen. The base class has already renewed the
// database when the triggers' script runs.
class Watched : public OracleShop {
  protected:
    Watched() {
        EXPECT_EQ(PostgresServer::Shared().SqlFile(WEFT_TRIGGERS), "");
        Rows({"Id", "Name"});
        Sql("create table orders (id number, name varchar2(30)); create table done (id number, name varchar2(30))");
    }

    /// Copies new rows into the table "done" whenever the changes come, which the query file or an option tells.
    void Start(const std::string& changes, const std::string& option = "") {
        Queries({{"new", "select * from orders where id not in (select id from done)"}}, changes);
        // The database knows a Launcher by the map that waits.
        if (file_.empty()) file_ = Make(Query("new", option + " -TRACE+ " + Path("db.log")), Table("done"));
        // A second Start uses the same map file, so an option counts only in the first call,
        // whereas the changes are written to the query file each time.
        launcher_.Start(file_);
    }
    bool Comes(const std::string& query, const std::string& expected) {
        return MapLauncher::Comes(expected, [&] { return Sql(query); });
    }
    // The registry comes first, as it shows which changes were being waited for when a test
    // failed.
    std::string Logs() { return Sql("select * from trigger_registry") + launcher_.Logs(); }

    std::string file_;  ///< the map
    MapLauncher launcher_{Path("")};
};

// A broken session must count as a reason to wait and try again, not as an error of the map. This
// is tried first with a map that watches nothing and then with one that a new row starts.
TEST_F(Watched, RunsWhoseSessionBreaksAreTriedAgain) {
    // A sequence does not go back when its transaction is undone, so it counts attempts across
    // broken sessions. The numbers 1, 2 and 3 end the session, and the fourth attempt gets
    // through.
    Sql("create sequence attempts; create function leave() returns trigger language plpgsql as 'begin "
        "if nextval(''attempts'') < 4 then perform pg_terminate_backend(pg_backend_pid()); end if; return new; end';"
        "create trigger soon before insert on done for each row execute function leave()");
    Sql("insert into orders values (1, 'first')");
    Queries({{"new", "select * from orders"}}, "");
    launcher_.Start(Make(Query("new"), Table("done")), false);
    EXPECT_TRUE(Comes("select * from done", "1|first\n")) << Logs();
    launcher_.Stop();
    EXPECT_NE(Read("summary.txt").find(":done\r\n"), std::string::npos) << "which table\n" << Read("summary.txt");
    EXPECT_NE(Logs().find("MAP WAITS"), std::string::npos) << Logs();
    EXPECT_EQ(Logs().find("MAP ERROR"), std::string::npos) << Logs();

    Start("IR public.orders");
    ASSERT_TRUE(Comes("select count(*) from trigger_registry", "1\n")) << Logs();
    // The next number is then 2, so two more attempts break before the third succeeds.
    Sql("select setval('attempts', 1)");
    Sql("insert into orders values (2, 'second')");
    EXPECT_TRUE(Comes("select count(*) from done", "2\n")) << Logs();
    launcher_.Stop();
    EXPECT_NE(Logs().find("MAP WAITS"), std::string::npos) << Logs();
    EXPECT_EQ(Logs().find("MAP ERROR"), std::string::npos) << Logs();
}

// Here it is a lookup for the second output that ends the session, not the insert into done. The
// first two attempts break and the third gets through.
TEST_F(Watched, RunsWhoseSessionWasGoneBeforeTheCommitAreTriedAgain) {
    Sql("create sequence attempts; create function leave() returns integer language plpgsql as 'begin "
        "if nextval(''attempts'') < 3 then perform pg_terminate_backend(pg_backend_pid()); end if; return 1; end'");
    Sql("insert into orders values (1, 'first')");
    Queries({{"new", "select * from orders"}}, "");
    shop_.Map("Tell", {{"One", "Row"}}, {{"Answer", "Row"}},
              {{"Id:Answer", R"~(=Id:One + DBLOOKUP("select leave()", "shop.qdq", "shop"))~"}});
    const CardOf source = Query("new"), done = Table("done"), told = File("Told");
    // Main gives the same source row to both targets: done takes it as it is, while told passes it
    // through Tell, whose lookup calls leave().
    shop_.Map("Main", {source}, {done, told},
              {{"Row:" + done.name, "=Row:" + source.name}, {"Row:" + told.name, "=Tell(Row:" + source.name + ")"}});
    const Workshop::Result result = shop_.TryCompile("Main");
    ASSERT_EQ(result.status, kCompiled) << result.object;
    // The result counts as true when writing fails, hence the negative check.
    ASSERT_FALSE(WriteFileSafely(Path("Main.qmc"), ByteView(result.file)));
    launcher_.Start(Path("Main.qmc"), false, {{.text = Path("told")}});
    // Just one row may stand there: the attempts that broke must not have left theirs behind.
    EXPECT_TRUE(Comes("select * from done", "1|first\n")) << Logs();
    launcher_.Stop();
    EXPECT_NE(Logs().find("MAP WAITS"), std::string::npos) << Logs();
    EXPECT_EQ(Logs().find("MAP ERROR"), std::string::npos) << Logs();
}

TEST_F(Watched, NewRowsStartTheMap) {
    Start("IR public.orders");
    // The insert has to wait until the map is registered, or the row might be found by the first
    // look at the table instead of by the trigger.
    ASSERT_TRUE(Comes("select count(*) from trigger_registry", "1\n")) << Logs();
    Sql("insert into orders values (1, 'first')");
    EXPECT_TRUE(Comes("select * from done", "1|first\n")) << Logs();
    Sql("insert into orders values (2, 'second'), (3, 'third')");
    EXPECT_TRUE(Comes("select count(*) from done", "3\n")) << Logs();
    EXPECT_TRUE(Comes("select count(*) from trigger_registry", "1\n")) << "what the runs took is gone\n" << Logs();

    // What comes while nobody listens is found by the next start.
    launcher_.Kill();
    Sql("insert into orders values (4, 'meanwhile')");
    Start("IR public.orders");
    EXPECT_TRUE(Comes("select count(*) from done", "4\n")) << Logs();

    // The server ends all sessions: those that wait, and those that are kept for the next run.
    Sql("select pg_terminate_backend(pid) from pg_stat_activity where datname = 'work' and pid <> pg_backend_pid()");
    Sql("insert into orders values (5, 'fifth')");
    EXPECT_TRUE(Comes("select count(*) from done", "5\n")) << Logs();
    // An event that is no longer registered must raise an error at once.
    EXPECT_NE(Sql("select qsp_wait_event(0)").find("the event 0 is gone"), std::string::npos)
        << "its listener would wait for ever";
    // After the break there is again exactly one registration: the new session has its own, and
    // that of the old one is gone.
    EXPECT_TRUE(Comes("select count(*) from trigger_registry", "1\n")) << Logs();

    launcher_.Stop();
    // An orderly stop, unlike the kill above, clears the registry and the catalog and removes the
    // trigger from orders.
    EXPECT_EQ(Sql("select count(*) from trigger_registry"), "0\n") << Logs();
    EXPECT_EQ(Sql("select count(*) from trigger_catalog"), "0\n");
    EXPECT_EQ(Sql("select tgname from pg_trigger where tgrelid = 'orders'::regclass"), "");
}

/// A run that began meanwhile would find the same rows once more.
TEST_F(Watched, ChangesDuringARunWaitForTheNextOne) {
    // The sleep makes a run take at least half a second once it finds a row, longer than the 200
    // milliseconds between the inserts below. Rows therefore arrive while a run is still at work.
    const std::string query =
        "select * from orders where id not in (select id from done) and pg_sleep(0.5) is not null";
    Queries({{"new", query}}, "IR public.orders");
    const std::string file = Make(Query("new"), Table("done"));
    // The same map is listed twice, once without a number of runs and once with 4. The checks
    // below show that without one, a single run at a time is the limit.
    Write("system.txt", "system Orders\nmap " + file + "\non Source\nmap " + file + "\nruns 4\non Source\n");
    // The class name is needed because the Start of this fixture hides that of the base class.
    EXPECT_EQ(OracleShop::Start({WEFT_BUILDSYSTEM, "system.txt", "system.qsl"}), "");
    std::vector<WatchedSystem> systems;
    ASSERT_EQ(ReadSystemFile(ReadBinaryFile(Path("system.qsl")).value(), systems), SystemFileFault::None);
    EXPECT_EQ(systems[0].watches.at(0).mostRuns, 1);
    EXPECT_EQ(systems[0].watches.at(1).mostRuns, 4);

    // The launcher is started directly, since the fixture's Start would replace the slow query in
    // the query file.
    launcher_.Start(file);
    ASSERT_TRUE(Comes("select count(*) from trigger_registry", "1\n")) << Logs();
    for (int id = 1; id <= 4; ++id) {
        Sql("insert into orders values (" + std::to_string(id) + ", 'order')");
        Sleep(std::chrono::milliseconds(200));
    }
    // Counting distinct ids only tells that every order has arrived. After the stop the plain
    // count must be 4 as well, as done has no key that would keep out a second copy.
    EXPECT_TRUE(Comes("select count(distinct id) from done", "4\n")) << Logs();
    launcher_.Stop();
    EXPECT_EQ(Sql("select count(*) from done"), "4\n") << Logs();
}

TEST_F(Watched, PeopleHearWhyNothingStarts) {
    // The name has no owner, so it is looked for under the user's own, which is why the message
    // says postgres.nobodys.
    Start("IR nobodys");
    const auto isTold = [&] {
        return Read("summary.txt").find("there is no table postgres.nobodys") != std::string::npos;
    };
    // Looks ten times a second for up to a minute and stops as soon as the message is there.
    for (int i = 0; i < 600 && !isTold(); ++i) Sleep(std::chrono::milliseconds(100));
    EXPECT_TRUE(isTold()) << Logs();
    launcher_.Stop();
}

TEST_F(Watched, ChangesMayWaitForEachOtherAndForAQuery) {
    Sql("create table stock (id number)");
    // The query file names no change to wait for; the three registrations that follow come from
    // the option of the card.
    Start("none", "-TRIG \"IT public.orders + DR public.stock, UT public.stock IF select * from orders where id = 2\"");
    ASSERT_TRUE(Comes("select count(*) from trigger_registry", "3\n")) << Logs();
    Sql("insert into stock values (1), (2)");
    Sql("insert into orders values (1, 'first')");
    Sql("delete from stock where id = 1");  // now the group is whole, but the query finds nothing
    // The insert and the delete have been seen and stay noted, although the query found nothing.
    // The third entry, for updates of stock, has seen none.
    EXPECT_TRUE(Comes("select count(*) from trigger_registry where seen > 0", "2\n")) << Logs();
    EXPECT_EQ(Sql("select count(*) from done"), "0\n");
    Sql("insert into orders values (2, 'second')");
    EXPECT_EQ(Sql("select count(*) from done"), "0\n");
    // Order 2 lets the query find a row, and with this delete the map runs. It copies both orders,
    // since the first was never taken.
    Sql("delete from stock where id = 2");
    EXPECT_TRUE(Comes("select count(*) from done", "2\n")) << Logs();
    launcher_.Stop();
}

TEST_F(Watched, WhatCannotBeginSaysWhy) {
    Sql("create table others (id number); create function nothing() returns trigger language plpgsql as 'begin return "
        "new; end'");
    // Takes 21 names, ordersIR and ordersIR1 to ordersIR20, with triggers on another table. The
    // quotes keep the capitals, which PostgreSQL would otherwise turn into small letters.
    for (int i = 0; i <= 20; ++i) {
        Sql("create trigger \"ordersIR" + (i == 0 ? "" : std::to_string(i)) +
            "\" after insert on others for each row execute function nothing()");
    }
    Start("IR public.orders");
    // The log is turned into "1" or "0" because Comes compares texts. The message has to name the
    // first trigger and count the other 20.
    EXPECT_TRUE(MapLauncher::Comes("1", [&] {
        return launcher_.Logs().find("A trigger could not be defined for a watch event: ordersIR and the other 20") !=
                       std::string::npos
                   ? "1"
                   : "0";
    })) << Logs();
}

}  // namespace
}  // namespace weft::test
