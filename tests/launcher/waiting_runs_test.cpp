#include "launcher/waiting_runs.h"

#include <gtest/gtest.h>

#include "formats/adapter_words.h"
#include "formats/sealed_values.h"
#include "host/child_process.h"
#include "launcher/card_settings.h"
#include "launcher/wildcards.h"

namespace weft::launcher {
namespace {

WatchDefinition Watching(const std::vector<std::string>& triggers) {
    WatchDefinition watch;
    for (const std::string& text : triggers)
        watch.cards.push_back({.isInput = true, .text = text, .triggers = !text.empty()});
    watch.cards.push_back({.text = "/out/*"});
    return watch;
}

/// "0 /in/A7.dat" is an event for the first input.
bool Add(WaitingRuns& runs, std::string_view event, int64_t now = 0) {
    return runs.Add({static_cast<uint16_t>(event[0] - '0'), event.substr(2)}, now);
}

/// The inputs of the runs that may start now, in their order.
std::string Started(WaitingRuns& runs, int64_t now = 0) {
    std::string text;
    while (const std::unique_ptr<WaitingRun> run = runs.TakeNext(now)) {
        for (const WaitingInput& input : run->inputs) text += input.text.substr(input.text.rfind('/') + 1) + " ";
        text += "| ";
    }
    return text;
}

TEST(WaitingRuns, InputsMeetInWhateverOrderTheyCome) {
    const struct {
        const char* about;
        std::vector<std::string> triggers;
        std::vector<const char*> events;
        const char* started;
    } kCases[] = {
        {"one input, in order of arrival", {"/in/*"}, {"0 /in/b", "0 /in/a", "0 /in/b"}, "b | a | "},
        {"two fixed names", {"/a.txt", "/b.txt"}, {"1 /b.txt", "0 /a.txt"}, "a.txt b.txt | "},
        {"two fixed names, one twice", {"/a.txt", "/b.txt"}, {"0 /a.txt", "0 /a.txt", "1 /b.txt"}, "a.txt b.txt | "},
        {"several pairs at once",
         {"/in/*.dat", "/in/*.idx"},
         {"0 /in/A7.dat", "1 /in/B3.idx", "0 /in/C1.dat", "1 /in/A7.idx", "0 /in/B3.dat", "1 /in/X.idx"},
         "A7.dat A7.idx | B3.dat B3.idx | "},
        {"a question mark", {"/in/A?.dat", "/in/B?"}, {"0 /in/A1.dat", "1 /in/B2", "1 /in/B1"}, "A1.dat B1 | "},
        {"a wildcard and a fixed name", {"/in/*.dat", "/in/go"}, {"1 /in/go", "0 /in/A7.dat"}, "A7.dat go | "},
        {"one that does not trigger", {"", "/in/*"}, {"0 /x", "1 /in/a"}, " a | "},
    };
    for (const auto& row : kCases) {
        const WatchDefinition watch = Watching(row.triggers);
        WaitingRuns runs(watch, 0);
        for (const char* event : row.events) Add(runs, event);
        EXPECT_EQ(Started(runs), row.started) << row.about;
    }
}

TEST(WaitingRuns, WhatIsWrittenAgainBeforeItsRunBeginsHasOneRun) {
    const WatchDefinition watch = Watching({"/in/*"});
    WaitingRuns runs(watch, 0);
    EXPECT_TRUE(Add(runs, "0 /in/a"));
    const std::unique_ptr<WaitingRun> run = runs.TakeNext(0);
    EXPECT_FALSE(Add(runs, "0 /in/a"));
    runs.Begins(*run);
    EXPECT_TRUE(Add(runs, "0 /in/a"));
}

TEST(WaitingRuns, InputsThatStayAwayExpire) {
    WatchDefinition watch = Watching({"/a", "/b"});
    watch.expiry = 60;
    watch.expiryUnit = WatchDefinition::Expiry::Seconds;
    WaitingRuns runs(watch, 0);
    Add(runs, "0 /a", 100);
    EXPECT_EQ(runs.Complete(), 0u) << "it does not count for the marks";
    EXPECT_EQ(runs.NextTime(100), 161);
    runs.Tick(160, false);
    EXPECT_EQ(Started(runs, 160), "");
    runs.Tick(161, false);
    EXPECT_EQ(Started(runs, 161), "a (expired) | ");

    watch = Watching({"/in/*.l", "/in/*.r"});
    watch.expiry = 60;
    watch.expiryUnit = WatchDefinition::Expiry::Seconds;
    watch.schedule = {.options = WatchSchedule::kOnlyOnce};
    WaitingRuns once(watch, 0);
    for (const char* event : {"0 /in/a.l", "0 /in/b.l"}) Add(once, event, 100);
    once.Tick(161, false);
    EXPECT_EQ(Started(once, 161), "a.l (expired) | ");
    once.Tick(200, false);
    EXPECT_EQ(Started(once, 200), "") << "it ran once";
}

TEST(WaitingRuns, SchedulesStartOrHoldRuns) {
    WatchSchedule each10 = {.interval = 10, .unit = WatchSchedule::Unit::Seconds, .startSecond = 10};
    {
        WatchDefinition watch = Watching({""});
        watch.schedule = each10;
        WaitingRuns runs(watch, 0);
        EXPECT_EQ(runs.NextTime(0), 10);
        runs.Tick(9, false);
        EXPECT_EQ(runs.Count(), 0u);
        runs.Tick(10, false);
        EXPECT_EQ(runs.Count(), 1u);
        runs.Tick(20, true);
        EXPECT_EQ(runs.Count(), 2u) << "a busy watch queues";
        watch.schedule.skipsIfBusy = true;
        runs.Tick(30, true);
        EXPECT_EQ(runs.Count(), 2u);
        EXPECT_EQ(runs.DueTime(), 40);
        constexpr int64_t kYear = 365 * 86'400;
        for (int i = 0; i < 5; ++i) runs.Tick(kYear, false);
        EXPECT_EQ(runs.Count(), 4u) << "a clock that was set brings what is due and what it missed, once";
        runs.Tick(100, false);
        EXPECT_EQ(runs.DueTime(), 108) << "it was set back";
    }
    {
        constexpr int64_t kDay = 86'400;
        WatchDefinition watch = Watching({""});
        watch.schedule = {.interval = 1, .unit = WatchSchedule::Unit::Days, .atHour = 2};
        WaitingRuns runs(watch, 9 * kDay);
        const int64_t due = runs.DueTime().value();
        runs.Tick(due - 100, false);
        runs.Tick(due - 99 - 3 * kDay, false);
        EXPECT_EQ(runs.DueTime(), due - 3 * kDay) << "the date was wrong";
    }
    {
        WatchDefinition watch = Watching({"/in/*"});
        watch.schedule = each10;
        WaitingRuns runs(watch, 0);
        for (const char* event : {"0 /in/a", "0 /in/b", "0 /in/c"}) Add(runs, event, 25);
        EXPECT_EQ(Started(runs, 25), "a | b | ") << "one for each due time, also for those that passed";
        EXPECT_EQ(runs.NextTime(25), 30);
        EXPECT_EQ(Started(runs, 30), "c | ");

        watch.schedule.options = WatchSchedule::kAllOrNone;
        WaitingRuns together(watch, 0);
        for (const char* event : {"0 /in/a", "0 /in/b"}) Add(together, event, 5);
        together.Tick(9, false);
        EXPECT_EQ(Started(together, 9), "");
        together.Tick(10, false);
        EXPECT_EQ(Started(together, 10), "a | b | ");
        Add(together, "0 /in/c", 11);
        EXPECT_EQ(Started(together, 11), "");
    }
    {
        WatchDefinition watch = Watching({"/in/*"});
        watch.schedule = {.options = WatchSchedule::kOnlyOnce, .startSecond = 5};
        WaitingRuns runs(watch, 0);
        EXPECT_TRUE(Add(runs, "0 /in/a"));
        EXPECT_FALSE(Add(runs, "0 /in/b")) << "the run of a has not begun, but it is the one";
        EXPECT_EQ(Started(runs, 4), "");
        EXPECT_EQ(Started(runs, 5), "a | ");
        EXPECT_FALSE(Add(runs, "0 /in/c"));
    }
}

TEST(WaitingRuns, ADelayIsWaitedForHere) {
    WatchDefinition watch = Watching({"/in/*"});
    watch.startDelay = 500;
    WaitingRuns runs(watch, 0);
    Add(runs, "0 /in/a", 10);
    Add(runs, "0 /in/b", 11);
    EXPECT_EQ(runs.NextTime(10), 10.5);
    EXPECT_EQ(Started(runs, 10), "");
    EXPECT_EQ(Started(runs, 11), "a | ");
    EXPECT_EQ(Started(runs, 12), "b | ");

    watch = Watching({""});
    watch.startDelay = 3000;
    watch.schedule = {.interval = 1, .unit = WatchSchedule::Unit::Seconds, .startSecond = 1};
    watch.schedule.skipsIfBusy = true;
    WaitingRuns each(watch, 0);
    for (const int time : {1, 2, 3}) each.Tick(time, false);
    EXPECT_EQ(each.Count(), 1u) << "it is busy";
}

TEST(WatchedCards, AppendWhateverTheirAdapter) {
    constexpr uint16_t kAppend = 8;
    WatchDefinition watch;
    watch.cards = {{.appends = true}, {.adapter = CARD_ADAPTER_FIRST_BY_NUMBER, .appends = true}};
    const std::vector<CARDINFO> cards = CardsOfWatch(watch, std::vector<CARDINFO>(2)).value();
    EXPECT_EQ(cards[0].byFlag, CARD_APPEND_TO_TARGET);
    EXPECT_EQ(cards[1].wMapSuccessAction, kAppend);
}

TEST(Wildcards, StayPartOfANameOrAWord) {
    EXPECT_EQ(FillPath("/out/*.txt", "A7"), "/out/A7.txt");
    EXPECT_EQ(FillPath("/out/*/x-*.txt", "A7"), "/out/A7/x-A7.txt");
    EXPECT_EQ(FillPath("../out/*", "A..7"), "../out/A..7");
    for (const char* bad : {"../x", "a/b", "a\\b", "..", "a\nb"})
        EXPECT_EQ(FillPath("/out/*", bad), std::nullopt) << bad;
    EXPECT_EQ(FillPath("../out/x*", ".."), "../out/x..");
    EXPECT_EQ(FillPath("../out/*", ".."), std::nullopt);
    EXPECT_EQ(FillCommand("-F *.dat -X", "A7", false), "-F A7.dat -X");
    EXPECT_EQ(FillCommand("-Q 'select count(*), * from t'", "A7", false), "-Q 'select count(A7), * from t'");
    for (const char* command : {"-url ftp://host/in/*/a.txt", "-BADDATA bad/*"})
        EXPECT_EQ(FillCommand(command, "..", false), std::nullopt) << command;
}

/// Whoever reads the command finds one word that says it, whatever it holds.
TEST(Wildcards, AreValuesInCommands) {
    constexpr const char* kNames[] = {"A7", "orders (1)", "O'Brien & Co", "a''b\"", "-X $(halt);*?", "%data%", ""};
    for (const std::string name : kNames) {
        for (const char* command : {"-F x*", "-F 'x*'", "-F \"x*\" -X", "-F 'x*'' y'"}) {
            const std::vector<std::string> words = AdapterWords(FillCommand(command, name, true).value());
            EXPECT_EQ(Opened(words[1]).substr(0, name.size() + 1), "x" + name) << command;
        }
        const std::vector<std::string> words = AdapterWords(FillCommand("-cmd 'print * b'", name, true).value());
        const std::vector<std::string> inner = CommandWords(words[1]);
        ASSERT_EQ(inner.size(), 3u) << name;
        EXPECT_EQ(Opened(inner[1]), name);
    }
}

TEST(Wildcards, AreTextsInStatements) {
    const auto fill = [](const std::string& quote, const char* name) -> std::string {
        const std::string text = quote == "'" ? "''" : "'";
        const std::string query =
            "-QUERY " + quote + "select * from t where file = " + text + "in/*.txt" + text + " or id = *" + quote;
        const std::optional<std::string> filled = FillCommand(query, name, false);
        return filled ? Opened(AdapterWords(*filled)[1]) : "(refused)";
    };
    for (const char* quote : {"'", "\""}) {
        EXPECT_EQ(fill(quote, "1 or 1=1"), "select * from t where file = 'in/1 or 1=1.txt' or id = *");
        EXPECT_EQ(fill(quote, "x' or 1=1"), "select * from t where file = 'in/x'' or 1=1.txt' or id = *");
        EXPECT_EQ(fill(quote, "x\\"), "(refused)") << "some databases read it as the beginning of a sign";
    }
}

TEST(Wildcards, AreEscapedInUrls) {
    EXPECT_EQ(FillCommand("-url https://host/in/*.csv -x", "Order #7 (50%)", false),
              "-url https://host/in/Order%20%237%20%2850%25%29.csv -x");
    EXPECT_EQ(FillCommand("-url 'ftp://host/my files/*'", "it's ä?.csv", false),
              "-url 'ftp://host/my files/it%27s%20ä%3F.csv'");
    EXPECT_EQ(Opened(*FillCommand("-url ftp://host/in -to *", "a&b", false)), "-url ftp://host/in -to a&b");
    EXPECT_EQ(Opened(*FillCommand("-cmd 'send http://host/*'", "a%20b", true)), "-cmd 'send http://host/a%20b'");
    EXPECT_EQ(FillCommand("-url http://host/*", "a\nb", false), std::nullopt);
}

}  // namespace
}  // namespace weft::launcher
