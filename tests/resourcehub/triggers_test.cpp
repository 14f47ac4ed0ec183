/*
 * Runs watches on queues and files and checks which events they announce, and that later runs can
 * fetch the messages behind those events. The fixture opens a table, registers a callback and
 * points a file-wide pointer at its own list of arrivals. The callback turns each event into one
 * line of text, which the test body takes with Next. Most tests then run a card whose command is
 * that of the watch with the announced "-event" number added, because the messages are found by
 * that command. Starting the watch, writing the line, taking the arrival and fetching have to come
 * in this order.
 */
#include <signal.h>

#include <utility>

#include "host/remarks.h"
#include "host/threads.h"
#include "tests/resourcehub/adapter_bench.h"
#include "tests/resourcehub/arrivals.h"

namespace weft::test {
namespace {

// The callbacks capture nothing, so they reach the list of the running test through this pointer.
// It points into the fixture and is good only while that fixture lives.
Arrivals* arrivals = nullptr;

/// As "watch.card wildcard data".
void Take(const EXITPARAM& batch) {
    // The batch carries an array of events, and dwToLen counts events here, not bytes.
    const auto* events = static_cast<const TriggerEvent*>(batch.lpv);
    for (uint32_t i = 0; i < batch.dwToLen; ++i) {
        const TriggerEvent& event = events[i];
        // The wildcard is taken by its length, not up to a zero. A null pointer becomes empty
        // text, so it has to come with length 0.
        const std::string wildcard(event.lpWildcard ? event.lpWildcard : "", event.dwWildcardLength);
        arrivals->Add(std::to_string(event.wWatch) + "." + std::to_string(event.wCard) + " " + wildcard + " " +
                      event.lpszData);
    }
}

class Triggers : public AdapterBench {
  protected:
    Triggers() {
        arrivals = &arrived;
        Open("PollWaitTimeMin=10\n");
        const RMCallbacks callbacks{.dwSize = sizeof(RMCallbacks), .onEvents = [](EXITPARAM* batch) { Take(*batch); }};
        RMSetCallbacks(table, &callbacks);
    }
    // The body of the destructor runs before the members go, so an event that comes while the
    // table closes still finds the list.
    ~Triggers() override { Close(); }

    // Gives the map rather than its card, since RMInitTriggers takes maps. The place of a map in
    // that call becomes the first number of its arrivals, unless the map has a watch number of its
    // own.
    QPIOBJ* MakeWatch(const std::string& command, uint16_t adapter = kQueueAdapter) {
        const std::vector<QPIOBJ*> cards =
            MakeMap({{.adapter = adapter, .isInput = true, .command = command, .listens = true}}, 0);
        return MapOf(cards.at(0));
    }
    // Appends, so lines that are already in the queue stay. Each line that ends in a newline is
    // one message.
    void Add(const std::string& queue, const std::string& lines) {
        File(folder / queue, FileMode::Append).Write(lines);
    }
    // Takes the place of a counter as an offset in bytes: offset 8 gives status[2]. With 31
    // counters of 4 bytes the offset must be below 124.
    uint32_t Counted(size_t at) {
        uint32_t status[31] = {};
        RMGetStats(table, status);
        return status[at / sizeof *status];
    }

    Arrivals arrived;
};

// Event numbers run on across both watches: the first gets 1 and 4, the second 2 and 3. A number
// therefore also tells in which order the events came.
TEST_F(Triggers, TellWhatArrives) {
    const std::string single = "-queue " + (folder / "a"), pairs = "-queue " + (folder / "b") + " -qty 2";
    QPIOBJ* maps[] = {MakeWatch(single), MakeWatch(pairs)};
    ASSERT_EQ(RMInitTriggers(2, maps), 0) << RMGetLastError();
    Add("a", "one\n");
    EXPECT_EQ(arrived.Next(), "0.0 wild " + single + " -event 1");
    // With "-qty 2" an event needs two messages. Event 2 takes "two" and "three", while "four"
    // waits until "five" makes the pair for event 3.
    Add("b", "two\nthree\nfour\n");
    EXPECT_EQ(arrived.Next(), "1.0 wild " + pairs + " -event 2");
    EXPECT_EQ(Counted(RM_STAT_ACTIVE_TRIGGERS), 2u);

    // The runs that follow find their messages by the commands, once unless they are repeated.
    const std::vector<QPIOBJ*> cards = MakeMap({{kQueueAdapter, true, pairs + " -event 2"}}, 5);
    // The first run uses up the event, so the second finds nothing. That round then asks for the
    // event to be repeated, and the third run gets the same two messages again.
    for (const bool isThere : {true, false, true}) {
        uint8_t flags = RM_CALL_DATA;
        EXPECT_EQ(Get(cards.at(0), flags) == QPI_SUCCESS, isThere) << RMGetLastError();
        EXPECT_EQ(Received(cards[0]), isThere ? "twothree" : "");
        if (!isThere) RMRepeatEvent((pairs + " -event 2").c_str());
    }

    // A paused watch holds back its news without stopping the other one. The message "later" is
    // announced only after the watch goes on, and so gets number 4 although it was written before
    // "five".
    EXPECT_EQ(RMPauseTrigger(maps[0]), 0);
    Add("a", "later\n");
    Add("b", "five\n");
    EXPECT_EQ(arrived.Next(), "1.0 wild " + pairs + " -event 3");
    EXPECT_EQ(arrived.Count(), 0u);
    // A forgotten event can no longer be found by its command, so the run that asks for it fails
    // instead of getting empty data.
    RMForgetEvent((pairs + " -event 3").c_str());
    uint8_t flags = RM_CALL_DATA;
    EXPECT_EQ(Get(MakeMap({{kQueueAdapter, true, pairs + " -event 3"}}, 5).at(0), flags), QPI_INVALID_ARGUMENT);
    EXPECT_EQ(RMContinueTrigger(maps[0]), 0);
    EXPECT_EQ(arrived.Next(), "0.0 wild " + single + " -event 4");

    EXPECT_EQ(RMFreeTriggers(), 0);
    EXPECT_EQ(Counted(RM_STAT_ACTIVE_TRIGGERS), 0u);
}

TEST_F(Triggers, ListenTogether) {
    const std::string a = "-with all -queue " + (folder / "a"), b = "-with all -queue " + (folder / "b");
    QPIOBJ* maps[] = {MakeWatch(a), MakeWatch(b)};
    ASSERT_EQ(RMInitTriggers(2, maps), 0) << RMGetLastError();
    Add("b", "one\n");
    EXPECT_EQ(arrived.Next(), "1.0 wild " + b + " -event 1");
    Add("a", "two\n");
    EXPECT_EQ(arrived.Next(), "0.0 wild " + a + " -event 2");
    EXPECT_EQ(RMFreeTriggers(), 0);
    int connections = 0;  // one before the second watch came, one for both
    const std::string calls = Calls();
    // Stepping one character past each match keeps find from giving the same place again.
    // "Disconnect" does not count, as its "connect" has a small c.
    for (size_t at = 0; (at = calls.find("Connect ", at)) != std::string::npos; ++at) ++connections;
    EXPECT_LE(connections, 2) << calls;
}

TEST_F(Triggers, LeaveTheirConnectionToTheRun) {
    const std::string command = "-same -queue " + (folder / "a");
    QPIOBJ* watch = MakeWatch(command);
    ASSERT_EQ(RMInitTriggers(1, &watch), 0) << RMGetLastError();
    // Watch and run take turns twice, so the connection has to go to the run and come back to the
    // watch.
    for (const char* event : {"1", "2"}) {
        Add("a", event + std::string("\n"));
        EXPECT_EQ(arrived.Next(), "0.0 wild " + command + " -event " + event);
        QPIOBJ* const adapter = MakeMap({{kQueueAdapter, true, command + " -event " + event}}, 5).at(0);
        uint8_t flags = RM_CALL_DATA;
        EXPECT_EQ(Get(adapter, flags), 0) << RMGetLastError();
        EXPECT_EQ(Received(adapter), event);
    }
    const std::string calls = Calls();
    // When the first and the last match are at the same place, there was no second connect.
    EXPECT_EQ(calls.find("Connect "), calls.rfind("Connect ")) << calls;
}

TEST_F(Triggers, GiveTheirMessagesInBursts) {
    const std::string command = "-queue " + (folder / "a") + " -qty 3";
    QPIOBJ* watch = MakeWatch(command);
    ASSERT_EQ(RMInitTriggers(1, &watch), 0) << RMGetLastError();
    Add("a", "1\n2\n3\n");
    EXPECT_EQ(arrived.Next(), "0.0 wild " + command + " -event 1");
    // The card takes one message per burst, by the fetch unit of 1 set below, and each burst is
    // ended with an outcome of its own.
    const Card card{
        .adapter = kQueueAdapter, .isInput = true, .command = command + " -event 1", .scope = 2, .inBursts = true};
    // The first run fails in its second burst.
    const std::vector<std::vector<int>> outcomes = {{0, 12, 12}, {0, 0, 0, 0}};
    // Run one gets 1, which succeeds, then 2, which ends with 12, and so gives "1.2.". Message 1
    // is done but 2 goes back, so run two gets 2, then 3, then an empty burst: "2.3..".
    const std::string expected[] = {"1.2.", "2.3.."};
    for (int run = 0; run < 2; ++run) {
        QPIOBJ* adapter = MakeMap({card}, run + 1).at(0);
        qpiPropertySetInteger(adapter, QPI_ADAPT_FETCH_UNIT, 0, 1);
        std::string data;
        for (size_t burst = 0; burst < outcomes[run].size(); ++burst) {
            // The last outcome belongs to the end of the whole run, so nothing is fetched for it.
            // Three outcomes mean two bursts.
            const bool isOver = burst + 1 == outcomes[run].size();
            uint8_t flags = RM_CALL_BURST;
            if (!isOver) {
                EXPECT_EQ(Get(adapter, flags), 0) << RMGetLastError();
                const std::string received = Received(adapter);
                // The flag must come with the empty burst, not already with the last message.
                EXPECT_EQ((flags & RM_NO_MORE_DATA) != 0, received.empty());
                data += received + ".";
            }
            // The outcome has to be set before the call that ends the burst or the run, as that
            // call acts on it.
            SetOutcome(adapter, outcomes[run][burst]);
            flags = isOver ? RM_CALL_END : RM_CALL_END_BURST;
            EXPECT_EQ(Get(adapter, flags), 0);
        }
        EXPECT_EQ(data, expected[run]);
    }
}

TEST_F(Triggers, GiveMessagesThatAreDecodedOneByOne) {
    const std::string command = "-single -queue " + (folder / "a") + " -qty 2";
    QPIOBJ* watch = MakeWatch(command);
    ASSERT_EQ(RMInitTriggers(1, &watch), 0) << RMGetLastError();
    Add("a", "1\n2\n");
    // Waits until the event is there, since the run below asks for it by number.
    arrived.Next();
    WriteFileSafely(folder / "plain", "decoded ");
    // The decoder reads a fixed file instead of the message, so its text appears once for each
    // time it runs. Two messages must give it twice.
    const std::string decoder = " -DECODE OLD (-read " + (folder / "plain") + ")";
    QPIOBJ* const adapter = MakeMap({{kQueueAdapter, true, command + " -event 1" + decoder}}, 5).at(0);
    Remarks remarks;
    const RemarksOfThread listening(remarks);
    uint8_t flags = RM_CALL_DATA;
    EXPECT_EQ(Get(adapter, flags), 0) << RMGetLastError();
    EXPECT_EQ(Received(adapter), "decoded decoded ");
}

TEST_F(Triggers, TellOfAllThatWasFetchedBeforeTheyEnd) {
    const std::string command = "-single -queue " + (folder / "a") + " -qty 3";
    QPIOBJ* watch = MakeWatch(command);
    ASSERT_EQ(RMInitTriggers(1, &watch), 0) << RMGetLastError();
    // Two messages are fewer than the three an event needs, so nothing is announced yet. The loop
    // below waits for the log to show that both were fetched, because a pause before that would
    // leave nothing to tell of.
    Add("a", "one\ntwo\n");
    while (Content("log").find("Fetched 2") == std::string::npos) Sleep(std::chrono::milliseconds(1));
    EXPECT_EQ(RMPauseTrigger(watch), 0);
    while (RMFinishTriggers() > 0) Sleep(std::chrono::milliseconds(1));
    EXPECT_EQ(arrived.Next(), "0.0 wild " + command + " -event 1");
    // The count covers messages that were fetched but not yet taken by a run. It falls to 0 once
    // the run below has them.
    EXPECT_EQ(RMCountMessages(), 2);
    QPIOBJ* const adapter = MakeMap({{kQueueAdapter, true, command + " -event 1"}}, 5).at(0);
    uint8_t flags = RM_CALL_DATA;
    EXPECT_EQ(Get(adapter, flags), 0) << RMGetLastError();
    EXPECT_EQ(Received(adapter), "onetwo") << "though it gives one at a time";
    EXPECT_EQ(RMCountMessages(), 0);
}

TEST_F(Triggers, EndWithTheirMap) {
    QPIOBJ* map = MakeWatch("-queue " + (folder / "a"));
    // The number set here takes the place of the index 0, so the arrival starts with "7.0".
    qpiPropertySetInteger(map, QPI_MAP_WATCH_NUMBER, 0, 7);
    ASSERT_EQ(RMInitTriggers(1, &map), 0);
    ASSERT_EQ(RMInitTriggers(1, &map), 0) << "it goes on";
    Add("a", "one\n");
    EXPECT_EQ(arrived.Next().substr(0, 3), "7.0");
    EndMaps();
    EXPECT_EQ(Counted(RM_STAT_ACTIVE_TRIGGERS), 0u);
    const std::string calls = Calls();
    // "Disconnect" and its newline are 11 characters, so this compares the end of the list of
    // calls. A list shorter than that would make substr throw.
    EXPECT_EQ(calls.substr(calls.size() - 11), "Disconnect\n") << "before its adapter went";
}

TEST_F(Triggers, MayWakeWhenTheirMapHasGone) {
    // Static, so that the callback can write to it without a capture.
    static pthread_t listener;
    const RMCallbacks callbacks{.dwSize = sizeof(RMCallbacks), .onEvents = [](EXITPARAM* batch) {
                                    listener = pthread_self();
                                    Take(*batch);
                                }};
    RMSetCallbacks(table, &callbacks);
    QPIOBJ* map = MakeWatch("-same -queue " + (folder / "a"));
    ASSERT_EQ(RMInitTriggers(1, &map), 0) << RMGetLastError();
    Add("a", "one\n");
    EXPECT_EQ(arrived.Next().substr(0, 3), "0.0");
    static constexpr std::chrono::milliseconds kMoment(20);
    Sleep(kMoment);  // now it leaves its connection to a run, which never comes
    // Its thread stands still until the map has gone.
    signal(SIGUSR1, [](int) { Sleep(5 * kMoment); });
    // The signal goes to the thread that delivered the event. Its handler sleeps for 5 moments,
    // 100 ms, while EndMaps goes ahead here; the 200 ms after that give the thread time to wake
    // without its map.
    pthread_kill(listener, SIGUSR1);
    EndMaps();
    Sleep(10 * kMoment);
    EXPECT_EQ(Counted(RM_STAT_ACTIVE_TRIGGERS), 0u);
}

TEST_F(Triggers, WatchFiles) {
    QPIOBJ* map = MakeWatch(folder / "in_*.txt", CARD_ADAPTER_FILE);
    ASSERT_EQ(RMInitTriggers(1, &map), 0) << RMGetLastError();
    WriteFileSafely(folder / "in_A7.txt", "data");
    // The second word is what the "*" in the pattern stood for, here "A7".
    EXPECT_EQ(arrived.Next(), "0.0 A7 " + (folder / "in_A7.txt"));
    EXPECT_EQ(RMPauseTriggers(), 0);
    EXPECT_EQ(RMContinueTriggers(), 0);
    // The exchange leaves the fixture without a table, so it no longer holds one that is gone. The
    // count of 0 below also shows that pausing and continuing did not announce the first file
    // again.
    DestroyTable(std::exchange(table, nullptr));
    WriteFileSafely(folder / "in_A8.txt", "data");
    EXPECT_EQ(arrived.Count(), 0u);
}

/// Runs that are called within an event open the table and close it, also while it ends.
TEST_F(Triggers, MayUseTheTableWhileItCloses) {
    // The callback opens and closes the table until InitTable refuses, which it does once the
    // table is ending. So "ends" cannot come before the test calls DestroyTable, and the callback
    // is sure to be busy during that call.
    const RMCallbacks callbacks{.dwSize = sizeof(RMCallbacks), .onEvents = [](EXITPARAM*) {
                                    arrivals->Add("begins");
                                    while (RMTable* again = InitTable(nullptr, nullptr)) DestroyTable(again);
                                    arrivals->Add("ends");
                                }};
    RMSetCallbacks(table, &callbacks);
    QPIOBJ* maps[] = {MakeWatch("-queue " + (folder / "a")), MakeWatch(folder / "in", CARD_ADAPTER_FILE)};
    for (QPIOBJ* map : maps) {
        ASSERT_EQ(RMInitTriggers(1, &map), 0) << RMGetLastError();
        Add(map == maps[0] ? "a" : "in", "one\n");
        EXPECT_EQ(arrived.Next(), "begins");
        DestroyTable(std::exchange(table, nullptr));
        EXPECT_EQ(arrived.Next(), "ends");
        Open("PollWaitTimeMin=10\n");  // waits for the end of the table before
        RMSetCallbacks(table, &callbacks);
    }
}

TEST_F(Triggers, RefuseWhatCannotListen) {
    // With "-qty s" an event would never have enough messages to be complete, so the watch is
    // refused at the start.
    QPIOBJ* endless = MakeWatch("-queue x -qty s");
    EXPECT_EQ(RMInitTriggers(1, &endless), QPI_INVALID_PROPERTY);
    QPIOBJ* deaf = MakeWatch("-read x", kObjectAdapter);
    EXPECT_EQ(RMInitTriggers(1, &deaf), QPI_ILLEGAL_CALL);
    EXPECT_STREQ(RMGetLastError(), "Input 1: Illegal function call");
    // No maps at all is no error, and the null array is then not read.
    EXPECT_EQ(RMInitTriggers(0, nullptr), 0);
}

}  // namespace
}  // namespace weft::test
