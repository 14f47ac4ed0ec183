/*
 * Drives cards through the table's get and put calls and checks results, flags, error texts and
 * the log the test adapters write. A typical test opens a table with certain settings, builds a
 * map, makes a data or burst call per card and then an end call that commits or rolls back by the
 * map's outcome. Connections outlive maps but not the table, so tests on reuse end maps and keep
 * the table. Reading the log with Calls also empties it, which some tests use to drop the calls of
 * an earlier phase.
 */
#include <atomic>
#include <regex>
#include <thread>
#include <utility>

#include "host/blocks.h"
#include "host/bytes.h"
#include "host/paths.h"
#include "tests/resourcehub/adapter_bench.h"

namespace weft::test {
namespace {

using GetAndPut = AdapterBench;

// Runs both adapters with a good outcome and a bad one. Code 12 must undo the write, because cards
// roll back on failure by default.
TEST_F(GetAndPut, MoveDataAndFollowTheOutcome) {
    Open();
    WriteFileSafely(folder / "in", "orders");
    for (const uint16_t adapter : {kObjectAdapter, kOldAdapter}) {
        for (const int outcome : {0, 12}) {
            // Names the combination in failure messages: 150 and 12 give 15012.
            SCOPED_TRACE(adapter * 100 + outcome);
            // Each combination has a file of its own, so a committed "invoices" can't be mistaken
            // for the result of a later rollback.
            const std::string target = "out" + std::to_string(adapter) + std::to_string(outcome);
            const std::vector<QPIOBJ*> cards = MakeMap(
                {{adapter, true, "-read " + (folder / "in")}, {adapter, false, "-write " + (folder / target)}}, 7);
            ASSERT_EQ(cards.size(), 2u);
            uint8_t flags = RM_CALL_DATA;
            EXPECT_EQ(Get(cards[0], flags), RM_ALL_DATA) << RMGetLastError();
            EXPECT_EQ(flags, RM_TRANSACTION_OPEN | RM_NO_MORE_DATA);
            EXPECT_EQ(Received(cards[0]), "orders");

            Send(cards[1], "invoices");
            flags = RM_CALL_DATA;
            EXPECT_EQ(Put(cards[1], flags), 0) << RMGetLastError();
            EXPECT_EQ(flags, RM_TRANSACTION_OPEN);
            EXPECT_EQ(Content(target), "(none)") << "before the outcome is known";

            // The outcome belongs to the map, so setting it by way of one card counts for both. It
            // must be set before the end calls, which act on it.
            SetOutcome(cards[1], outcome);
            for (QPIOBJ* card : cards) {
                flags = RM_CALL_END;
                // The end call has to go the same way as the data call did: Get for the input, Put
                // for the output.
                EXPECT_EQ(card == cards[0] ? Get(card, flags) : Put(card, flags), 0);
                EXPECT_EQ(flags, 0);
            }
            EXPECT_EQ(Content(target), outcome ? "(none)" : "invoices");
            // The first end call has closed the transaction, so a second one has nothing to
            // settle.
            flags = RM_CALL_END;
            EXPECT_EQ(Put(cards[1], flags), QPI_ILLEGAL_CALL) << "nothing is open any more";
        }
    }
}

TEST_F(GetAndPut, CallPluginsInOrder) {
    Open();
    WriteFileSafely(folder / "in", "1\n2\n");
    const auto run = [&](uint16_t adapter, int instance) {
        const std::vector<QPIOBJ*> cards = MakeMap({{.adapter = adapter,
                                                     .isInput = true,
                                                     .command = "-server A -read " + (folder / "in"),
                                                     .scope = 2,
                                                     .inBursts = true}},
                                                   instance);
        std::string data;
        // Two lines take three bursts: the flag for the end comes only with a third, empty one.
        // Hence data "1\n.2\n..", with a dot closing each burst.
        for (uint8_t flags = 0; !(flags & RM_NO_MORE_DATA);) {
            flags = RM_CALL_BURST;
            EXPECT_GE(Get(cards.at(0), flags), 0) << RMGetLastError();
            data += Received(cards[0]) + ".";
            // A variable of its own, since the call overwrites it and the loop still needs the
            // RM_NO_MORE_DATA in `flags`.
            uint8_t settle = RM_CALL_END_BURST;
            EXPECT_EQ(Get(cards[0], settle), 0);
            // Settling a burst leaves the card open, so the end call after the loop is still
            // needed.
            EXPECT_EQ(settle, RM_TRANSACTION_OPEN);
        }
        uint8_t flags = RM_CALL_END;
        EXPECT_EQ(Get(cards[0], flags), 0);
        EXPECT_EQ(data, "1\n.2\n..");
        // Ends the map but not the table, so the connection stays idle for the next run to find.
        EndMaps();
    };
    const std::string burst = "BeginTransaction\nGet -server A -read in\nEndTransaction commit\n";
    run(kObjectAdapter, 1);
    EXPECT_EQ(Calls(), "InitializeLibrary\nValidateProperties -server A -read in\nConnect A\n" + burst + burst + burst);
    // The library is loaded and the connection is there already, so the second run compares
    // instead of connecting.
    run(kObjectAdapter, 2);
    EXPECT_EQ(Calls(), "ValidateProperties -server A -read in\nCompareConnection 1\n" + burst + burst + burst);

    // The old adapter has no calls for transactions. It gets a second Get with cleanup 1 where the
    // other one gets EndTransaction.
    const std::string oldBurst =
        "Get -server A -read in burst 1 cleanup 0 outcome 0\n"
        "Get -server A -read in burst 1 cleanup 1 outcome 0\n";
    // In the last cleanup burst is 0, which tells the adapter that no more bursts follow.
    const std::string lastBurst =
        "Get -server A -read in burst 1 cleanup 0 outcome 0\n"
        "Get -server A -read in burst 0 cleanup 1 outcome 0\n";
    run(kOldAdapter, 3);
    EXPECT_EQ(Calls(), "Parse -server A -read in\nConnect A\n" + oldBurst + oldBurst + lastBurst);
    run(kOldAdapter, 4);
    EXPECT_EQ(Calls(), "Parse -server A -read in\nQueryReuse 1\n" + oldBurst + oldBurst + lastBurst + "Free\n");
    // Closes the idle connections, one of each adapter. The pointer is cleared so that the fixture
    // doesn't destroy the table again.
    DestroyTable(std::exchange(table, nullptr));
    EXPECT_EQ(Calls(), "Disconnect\nDisconnect A\nFree\nDestroyLibrary\n");
}

TEST_F(GetAndPut, AreNotCountedAsMovedOnceTheyAreRolledBack) {
    Open();
    // The same card serves both rounds, so the counters add up: 1 moved and 0 failed after the
    // first, 1 and 1 after the second.
    QPIOBJ* const card = MakeMap({{kObjectAdapter, false, "-write " + (folder / "out")}}, 7).at(0);
    for (const int outcome : {0, 12}) {
        Send(card, "data");
        SetOutcome(card, outcome);
        // The loop variable is a fresh copy each time, so what the call writes into it doesn't
        // spoil the next request.
        for (uint8_t flags : {RM_CALL_DATA, RM_CALL_END}) EXPECT_EQ(Put(card, flags), 0);
        int32_t length = 0;
        const Block block = Block::Adopt(RMGetDetails(table, RM_DETAILS_TYPES, 5, &length));
        // A header of 16 bytes and one record of 32, for the one adapter type used so far.
        ASSERT_EQ(length, 16 + 32);
        // The counters lie at 24 and 28 within the record, so at 40 and 44 in the block, highest
        // byte first.
        constexpr size_t kMoved = 16 + 24, kFailed = kMoved + 4;
        EXPECT_EQ(LoadBe32(block.As<char>() + kMoved), 1u);
        EXPECT_EQ(LoadBe32(block.As<char>() + kFailed), outcome == 0 ? 0u : 1u);
    }
}

TEST_F(GetAndPut, ReuseConnectionsToSeveralServers) {
    WriteFileSafely(folder / "in", "orders");
    const struct {
        const char* settings;
        int servers, connects, disconnects;
    } cases[] = {{"", 4, 4, 0}, {"SLim=4\nIdle=300\n", 6, 6, 0}, {"SLim=2\n", 3, 9, 8}};
    for (const auto& c : cases) {
        Open(c.settings);
        for (int i = 0; i < 3 * c.servers; ++i) {
            // With 4 servers, i = 5 gives 1 and so "B".
            const std::string server(1, static_cast<char>('A' + i % c.servers));
            QPIOBJ* card =
                MakeMap({{kObjectAdapter, true, "-server " + server + " -read " + (folder / "in")}}, i).at(0);
            for (uint8_t flags : {RM_CALL_DATA, RM_CALL_END}) EXPECT_GE(Get(card, flags), 0);
            EndMaps();
        }
        const std::string calls = Calls();
        // The wanted texts begin with a line break, so a call on the log's very first line would
        // not count. InitializeLibrary stands there.
        const auto countOf = [&calls](std::string_view wanted) {
            int count = 0;
            for (size_t at = 0; (at = calls.find(wanted, at)) != calls.npos; ++at) ++count;
            return count;
        };
        EXPECT_EQ(countOf("\nConnect "), c.connects) << c.settings;
        EXPECT_EQ(countOf("\nDisconnect"), c.disconnects) << c.settings;
        DestroyTable(std::exchange(table, nullptr));
        // Drops what destroying the table has logged, so the next case counts from zero.
        Calls();
    }
}

TEST_F(GetAndPut, AskOldAdaptersWhetherIdleConnectionsStillWork) {
    WriteFileSafely(folder / "in", "orders");
    // With this setting Test comes between QueryReuse and Get. CallPluginsInOrder, which leaves
    // Idle out, sees no such call.
    Open("Idle=65535\n");
    for (const int instance : {1, 2}) {
        QPIOBJ* const card = MakeMap({{kOldAdapter, true, "-server A -read " + (folder / "in")}}, instance).at(0);
        for (uint8_t flags : {RM_CALL_DATA, RM_CALL_END}) EXPECT_GE(Get(card, flags), 0);
        EndMaps();
    }
    EXPECT_NE(Calls().find("\nQueryReuse 1\nTest\nGet "), std::string::npos);
}

TEST_F(GetAndPut, AreTracedWithAllThatPluginsAreGiven) {
    // The variable is needed only while the table is opened: the Put below is traced although it
    // has been cleared by then.
    SetVariable("QUILRMGR_DEBUG", folder / "debug");
    Open("HSleep=3\nHLimOLD=1\n");
    SetVariable("QUILRMGR_DEBUG", "");
    QPIOBJ* const card = MakeMap({{kOldAdapter, false, "-fail -45"}}, 7).at(0);
    uint8_t flags = RM_CALL_DATA;
    EXPECT_EQ(Put(card, flags), -45);
    const std::string trace = Content("debug");
    // These are patterns: handles differ from run to run and are matched by \w+, and " +" stands
    // for one or more blanks between columns.
    for (const char* line :
         {R"(\+SAM: OnNotify \(o1=\w+ o2=\w+ n1=3 n2=151 conn=1 type=OLD ret=0\))", R"(OnNotify\(\w+,\w+,3,151\))",
          R"(Additional error info from object: -45, The old adapter fails as told\.)", "HSleep has no effect here",
          " OLD +4 +1 "})
        EXPECT_TRUE(std::regex_search(trace, std::regex(line))) << line << "\n" << trace;
}

TEST_F(GetAndPut, TellFailures) {
    Open();
    const struct {
        uint16_t adapter;
        std::string command;
        int result;
        std::string text;
    } cases[] = {
        {kObjectAdapter, "-fail -16", -16, "File read failed"},
        {kObjectAdapter, "-fail -77", -77, "Unknown error code -77"},
        {kOldAdapter, "-fail -45", -45, "The old adapter fails as told."},
        {kOldAdapter, "-fail 1", 1, "The old adapter fails as told."},  // a warning
        {kObjectAdapter, "-server none", QPI_CONNECTION_FAILED, "OpenConnection couldn't open the connection."},
        {kOldAdapter, "-read nowhere", -14, "There is no such file."},
        {kObjectAdapter, "-read x -DECODE OLD", RM_REFUSED, "RMParseChainingAdapterCommand fails:  Bad command line"},
        {kObjectAdapter, "-ENCODE OLD(-x)", RM_REFUSED, "RMEncodeDecodeResource:  Bad context for -encode"},
        {kObjectAdapter, "-ENCODE OLD(-x) -DECODE OLD(-y)", RM_REFUSED,
         "RMParseChainingAdapterCommand fails:  Bad command line"},
    };
    for (const auto& c : cases) {
        // A new map for each case, so a failed card has no influence on the next one.
        const std::vector<QPIOBJ*> cards = MakeMap({{c.adapter, true, c.command}}, 1);
        uint8_t flags = RM_CALL_DATA;
        // A positive result such as 1 is a warning, yet its text can be read from RMGetLastError
        // like that of a failure.
        EXPECT_EQ(Get(cards.at(0), flags), c.result) << c.command;
        EXPECT_EQ(RMGetLastError(), c.text);
        EXPECT_EQ(flags & RM_TRANSACTION_OPEN, 0) << "nothing is left to settle";
    }
    uint8_t flags = RM_CALL_DATA;
    // Without a table there is still an error text to read.
    EXPECT_EQ(RMGetResource(nullptr, nullptr, &flags), RM_REFUSED);
    EXPECT_STREQ(RMGetLastError(), "RMGetPutResource:  Invalid hPT handle");

    int32_t length = 0;
    void* block = RMGetDetails(table, RM_DETAILS_FAILURES, 5, &length);
    // A header of 16 bytes and five records of 20 make 116.
    EXPECT_EQ(length, 16 + 5 * 20) << "refused calls reach no adapter";
    RMFreeDetails(block);
    // For a kind of details it doesn't know the call returns null, so there is nothing to free.
    EXPECT_EQ(RMGetDetails(table, 7, 5, &length), nullptr);
}

TEST_F(GetAndPut, AreShownWhileTheyAreOpen) {
    Open();
    const std::vector<QPIOBJ*> cards = MakeMap({{kObjectAdapter, false, "-write /nowhere/x -password secret"}}, 77);
    // Copies the bytes into a string, because the block is released when the lambda returns.
    const auto look = [&] {
        int32_t length = 0;
        const Block block = Block::Adopt(RMGetDetails(table, RM_DETAILS_ADAPTERS, 5, &length));
        return std::string(block.As<char>(), static_cast<size_t>(length));
    };
    uint8_t flags = RM_CALL_DATA;
    Send(cards.at(0), "data");
    // Succeeds although the folder doesn't exist: the adapter writes only at commit, so the
    // failure shows up in the end call.
    EXPECT_EQ(Put(cards[0], flags), 0);
    const std::string open = look();
    ASSERT_EQ(open.size(), 16u + 300);
    // The map's instance stands at offset 4 of the record, the adapter's name at 25 and its
    // command at 36, with the password masked.
    EXPECT_EQ(LoadBe32(&open[16 + 4]), 77u);
    EXPECT_STREQ(&open[16 + 25], "OBJECT");
    EXPECT_STREQ(&open[16 + 36], "-write /nowhere/x -password ***");
    flags = RM_CALL_END;
    EXPECT_EQ(Put(cards[0], flags), QPI_FILE_WRITE_FAILED) << "there is no such folder";
    // Only the header is left: a card that failed to commit is no longer open either.
    EXPECT_EQ(look().size(), 16u);
}

TEST_F(GetAndPut, SurviveAPluginThatCrashes) {
    const auto crashOf = [this](const std::string& settings) {
        Open(settings);
        const std::vector<QPIOBJ*> cards = MakeMap({{kObjectAdapter, true, "-crash 8"}}, 1);
        uint8_t flags = RM_CALL_DATA;
        return Get(cards.at(0), flags);
    };
    // Unless the settings want the process to end.
    EXPECT_DEATH(crashOf("IgnoreGPFs=0\n"), "");
    // The death test ran in a process of its own, so this is the first table that this process
    // opens.
    EXPECT_EQ(crashOf(""), QPI_EXCEPTION);
    EXPECT_TRUE(std::string_view(RMGetLastError()).starts_with("OBJECT has crashed: see ")) << RMGetLastError();
    // Both crashes leave a report in the program's folder, the one in the child process included,
    // so two are expected.
    int reports = 0;
    const std::vector<std::string> names = ListFolder(ProgramFolder()).value_or(std::vector<std::string>());
    for (const std::string& name : names) {
        if (!name.starts_with("GPF")) continue;
        const std::string path = JoinPath(ProgramFolder(), name);
        reports += ReadTextFile(path)->find("Type:       OBJECT\nOperation:  Get\nCommand:    -crash 8\n") !=
                   std::string::npos;
        // Reports outlive the test, and one left behind would be counted by the next run.
        RemoveFile(path);
    }
    EXPECT_EQ(reports, 2);
}

TEST_F(GetAndPut, LeaveAConnectionThatFailedInALaterBurst) {
    Open();
    WriteFileSafely(folder / "in", "1\n2\n");
    const std::string command = "-server A -read " + (folder / "in");
    const Card card{.adapter = kObjectAdapter, .isInput = true, .command = command, .scope = 2, .inBursts = true};
    QPIOBJ* adapter = MakeMap({card}, 1).at(0);
    uint8_t flags = RM_CALL_BURST;
    EXPECT_EQ(Get(adapter, flags), 0);
    // Changes the command between two bursts, so the first one opens the connection properly and
    // the second one fails on it.
    qpiPropertySetText(adapter, QPI_ADAPT_COMMAND_LINE, 0, "-fail -13", 0);
    flags = RM_CALL_BURST;
    EXPECT_EQ(Get(adapter, flags), QPI_CONNECTION_FAILED);
    // The card is still open after the failed burst and can be ended normally.
    flags = RM_CALL_END;
    EXPECT_EQ(Get(adapter, flags), 0);

    Calls();
    flags = RM_CALL_BURST;
    // The original command again, in another run. It has to connect anew, since a connection that
    // has failed must not be handed on.
    EXPECT_EQ(Get(MakeMap({card}, 2).at(0), flags), 0);
    EXPECT_NE(Calls().find("Connect A"), std::string::npos);
}

TEST_F(GetAndPut, GoThroughASecondAdapter) {
    Open();
    WriteFileSafely(folder / "in", "coded");
    WriteFileSafely(folder / "plain", "decoded");
    // The first adapter reads "coded", and the second one's Get puts "decoded" in its place.
    const std::string decoder = " -DECODE OLD (-read " + (folder / "plain") + ")";
    // An option that stands alone is the adapter's own.
    const std::string command = "-read " + (folder / "in") + decoder + " -ENCODE";
    const std::vector<QPIOBJ*> cards = MakeMap({{kObjectAdapter, true, command}}, 1);
    uint8_t flags = RM_CALL_DATA;
    EXPECT_GE(Get(cards.at(0), flags), 0) << RMGetLastError();
    EXPECT_EQ(Received(cards[0]), "decoded");
    flags = RM_CALL_END;
    EXPECT_EQ(Get(cards[0], flags), 0);
    const std::string calls = Calls();
    // The part for the decoder is cut out of the first adapter's command, which leaves two blanks.
    // The decoder gets its own options with -DECODE added.
    EXPECT_NE(calls.find("Get -read in  -ENCODE\n"), std::string::npos) << calls;
    EXPECT_NE(calls.find("Get -read plain -DECODE burst 0"), std::string::npos) << calls;
}

TEST_F(GetAndPut, CodeRequestAndAnswerOfARule) {
    constexpr int kGetOfRule = 17;
    Open();
    WriteFileSafely(folder / "in", "answer");
    WriteFileSafely(folder / "coded", "coded");
    // Either option may name the coder; the bare one beside it uses the same.
    for (const char* options : {" -ENCODE -DECODE OLD (-read ", " -DECODE -ENCODE OLD (-read "}) {
        const std::string command = "-read " + (folder / "in") + options + (folder / "coded") + ")";
        QPIOBJ* const adapter = MakeMap({{kObjectAdapter, true, command}}, 1).at(0);
        // Makes the input card a get inside a rule, which has a request to encode as well as an
        // answer to decode. On a plain input card -ENCODE with an adapter is refused, as
        // TellFailures shows.
        qpiPropertySetInteger(adapter, QPI_ADAPT_CONTEXT, 0, kGetOfRule);
        Send(adapter, "request");
        uint8_t flags = RM_CALL_DATA;
        EXPECT_GE(Get(adapter, flags), 0) << RMGetLastError();
        EXPECT_EQ(Received(adapter), "coded");
        const std::string calls = Calls();
        const size_t encodes = calls.find("Get -read coded -ENCODE"), gets = calls.find("Get -read in\n"),
                     decodes = calls.find("Get -read coded -DECODE");
        // npos is the largest value, so checking the last position is enough: if an earlier call
        // were missing, the order would fail.
        EXPECT_TRUE(encodes < gets && gets < decodes && decodes != std::string::npos) << calls;
        flags = RM_CALL_END;
        Get(adapter, flags);
    }
}

TEST_F(GetAndPut, SendThroughASecondAdapter) {
    Open();
    WriteFileSafely(folder / "coded", "coded");
    // The coder's Get gives what it has made of the data.
    const std::string coder = " (-read " + (folder / "coded") + ")", target = "-write " + (folder / "out");
    // The coder is the second adapter in the first command, the card's own in the second, and the
    // transport itself in the third, where "nothing" is never read.
    for (const std::string& command :
         {target + " -ENCODE OLD" + coder, "-read " + (folder / "coded") + " -TRANSPORT OLD (" + target + ")",
          // The transport encodes by itself.
          "-read nothing -ENCODE -TRANSPORT OLD (-read " + (folder / "coded") + " " + target + ")"}) {
        SCOPED_TRACE(command);
        QPIOBJ* adapter = MakeMap({{kObjectAdapter, false, command}}, 1).at(0);
        Send(adapter, "plain");
        uint8_t flags = RM_CALL_DATA;
        EXPECT_EQ(Put(adapter, flags), 0) << RMGetLastError();
        flags = RM_CALL_END;
        EXPECT_EQ(Put(adapter, flags), 0) << RMGetLastError();
        EXPECT_EQ(Content("out"), "coded");
        // Else the next command could pass on the file of this one.
        RemoveFile(folder / "out");
    }
}

/// Connections with threads of their own, with one for all, without any; and idle ones that are closed.
TEST_F(GetAndPut, FollowTheSettingsOfConnections) {
    WriteFileSafely(folder / "in", "orders");
    // The text that starts with "[Adapter Manager]" opens a section of its own; the others go into
    // the one that Open has begun.
    for (const char* settings : {"ShareConnectionThreads=2\n", "ShareConnectionThreads=3\n",
                                 "[Adapter Manager]\nUseThreads=0\n", "Idle=1\n"}) {
        SCOPED_TRACE(settings);
        Open(settings);
        std::vector<QPIOBJ*> cards = MakeMap({{kObjectAdapter, true, "-server A -read " + (folder / "in")},
                                              {kOldAdapter, true, "-server B -read " + (folder / "in")}},
                                             1);
        for (const uint8_t asked : {RM_CALL_DATA, RM_CALL_END}) {
            for (QPIOBJ* card : cards) {
                uint8_t flags = asked;
                EXPECT_GE(Get(card, flags), 0) << RMGetLastError();
                // After the end call the stream is empty, so old data can't be taken for new.
                EXPECT_EQ(Received(card), asked == RM_CALL_DATA ? "orders" : "");
            }
        }
        EndMaps();
        const bool isClosed = std::string_view(settings) == "Idle=1\n";
        // Waits up to 300 times 100 ms, so 30 seconds, and only where a disconnect is expected.
        // Content is used because Calls would delete the log between looks.
        for (int i = 0; isClosed && i < 300 && Content("log").find("Disconnect") == std::string::npos; ++i)
            Sleep(std::chrono::milliseconds(100));
        EXPECT_EQ(Content("log").find("Disconnect") != std::string::npos, isClosed);
        DestroyTable(std::exchange(table, nullptr));
        Calls();
    }
}

TEST_F(GetAndPut, OnlyReceiveFromATransportInBursts) {
    Open();
    WriteFileSafely(folder / "in", "1\n2\n");
    WriteFileSafely(folder / "plain", "one\ntwo\n");
    // The data comes from the card's own adapter, which reads "plain". The transport reads "in",
    // which has as many lines, so both have two bursts to give.
    const std::string command = "-read " + (folder / "plain") + " -TRANSPORT OLD (-read " + (folder / "in") + ")";
    QPIOBJ* adapter =
        MakeMap({{.adapter = kObjectAdapter, .isInput = true, .command = command, .scope = 2, .inBursts = true}}, 1)
            .at(0);
    std::string data;
    for (int burst = 0; burst < 2; ++burst) {
        uint8_t flags = RM_CALL_BURST;
        EXPECT_GE(Get(adapter, flags), 0) << RMGetLastError();
        data += Received(adapter) + ".";
        flags = RM_CALL_END_BURST;
        EXPECT_EQ(Get(adapter, flags), 0);
    }
    EXPECT_EQ(data, "one\n.two\n.");
    const std::string calls = Calls();
    // Nothing is sent on an input card, so no adapter may be asked to encode.
    EXPECT_EQ(calls.find("-ENCODE"), std::string::npos) << calls;
}

/// Eight threads run maps of eight cards over four connections; each card needs one for itself until its map is done.
TEST_F(GetAndPut, ShareFewConnections) {
    constexpr int kThreads = 8, kCards = 8;
    // The limit holds for each adapter. A map has four cards of each, all open at once, so a
    // single map can use up every connection while the others wait.
    Open("HLim=4\nSLim=100\n");
    std::vector<std::thread> threads;
    std::atomic<int> done = 0;
    for (int thread = 0; thread < kThreads; ++thread) {
        // The number is captured by value, since the loop changes it while the thread runs.
        threads.emplace_back([&, thread] {
            std::vector<Card> wanted;
            // Files are numbered across threads: card 3 of thread 2 writes "19".
            for (int card = 0; card < kCards; ++card)
                wanted.push_back({card % 2 ? kObjectAdapter : kOldAdapter, false,
                                  "-server A -write " + (folder / std::to_string(thread * kCards + card))});
            // Each thread is a run of its own, so no map may share the open connections of
            // another.
            const std::vector<QPIOBJ*> cards = MakeMap(wanted, thread + 1);
            for (QPIOBJ* card : cards) {
                Send(card, "data");
                uint8_t flags = RM_CALL_DATA;
                if (Put(card, flags) == 0 && flags == RM_TRANSACTION_OPEN) ++done;
            }
            // Only after all data calls, so the map holds its connections together instead of one
            // after the other.
            for (QPIOBJ* card : cards) {
                uint8_t flags = RM_CALL_END;
                if (Put(card, flags) == 0) ++done;
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    // 64 data calls and 64 end calls, so 128.
    EXPECT_EQ(done, 2 * kThreads * kCards);
    for (int card = 0; card < kThreads * kCards; ++card) EXPECT_EQ(Content(std::to_string(card)), "data") << card;
    const std::string calls = Calls();
    size_t connects = 0;
    for (size_t at = 0; (at = calls.find("\nConnect A", at)) != std::string::npos; ++at) ++connects;
    EXPECT_LE(connects, 2 * 4u) << "four of each adapter";
}

/// Else one card of a database would not see what the other one has written, whenever an earlier run left a connection.
TEST_F(GetAndPut, ShareTheConnectionOfTheirRun) {
    Open();
    const Card card{.adapter = kObjectAdapter, .isInput = false, .command = "-server A"};
    const std::vector<QPIOBJ*> cards = MakeMap({card, card}, 1), others = MakeMap({card}, 2),
                               later = MakeMap({card}, 3);
    // The second map belongs to another run and can't share the first one's busy connection, so a
    // second is opened.
    for (QPIOBJ* put : {cards.at(0), others.at(0)}) {
        uint8_t flags = RM_CALL_DATA;
        EXPECT_EQ(Put(put, flags), 0);
    }
    uint8_t flags = RM_CALL_END;
    // Makes the second connection idle, while the first one stays busy with run 1.
    EXPECT_EQ(Put(others[0], flags), 0);
    Calls();
    // The second card of run 1 must join its run's busy connection. If it took the idle one,
    // `later` would have to connect, and the log would show it.
    for (QPIOBJ* put : {cards.at(1), later.at(0)}) {
        flags = RM_CALL_DATA;
        EXPECT_EQ(Put(put, flags), 0);
    }
    EXPECT_EQ(Calls().find("Connect A"), std::string::npos) << "the idle one was left to the other run";
}

/// A map whose own cards hold all connections would wait for itself.
TEST_F(GetAndPut, DoNotWaitForThemselves) {
    Open("HLim=1\n");
    const std::vector<QPIOBJ*> cards = MakeMap({{.adapter = kObjectAdapter, .isInput = false, .command = "-server A"},
                                                {.adapter = kObjectAdapter, .isInput = false, .command = "-server B"}},
                                               1);
    uint8_t flags = RM_CALL_DATA;
    EXPECT_EQ(Put(cards.at(0), flags), 0);
    flags = RM_CALL_DATA;
    // The only connection is held by the first card and leads to another server. Nobody else could
    // release it, so the call fails at once instead of waiting.
    EXPECT_EQ(Put(cards.at(1), flags), QPI_CONNECTION_FAILED);
}

/// Two maps hold a connection each and want another: one gives up, so that the other one can go on.
TEST_F(GetAndPut, DoNotWaitForEachOther) {
    Open("HLim=2\n");
    std::atomic<int> holding = 0, refused = 0;
    const auto run = [&](int instance) {
        // Four different servers, so no card can make do with a connection that is already open.
        const std::vector<QPIOBJ*> cards =
            MakeMap({{.adapter = kObjectAdapter, .isInput = false, .command = "-server A" + std::to_string(instance)},
                     {.adapter = kObjectAdapter, .isInput = false, .command = "-server B" + std::to_string(instance)}},
                    instance);
        uint8_t flags = RM_CALL_DATA;
        EXPECT_EQ(Put(cards.at(0), flags), 0);
        // Each thread waits here until both hold a connection. Otherwise one run could finish
        // before the other starts, and neither would be refused.
        for (++holding; holding < 2;) std::this_thread::yield();
        flags = RM_CALL_DATA;
        if (Put(cards.at(1), flags) == QPI_CONNECTION_FAILED) ++refused;
        // These calls release the connection of the run that gave up, which lets the other one's
        // second Put succeed.
        for (QPIOBJ* card : cards) {
            flags = RM_CALL_END;
            Put(card, flags);
        }
    };
    std::thread other([&] { run(1); });
    run(2);
    other.join();
    // Exactly one: none would mean that the limit was ignored, two that both gave up needlessly.
    EXPECT_EQ(refused, 1);
}

TEST_F(GetAndPut, RollBackWhatNobodySettles) {
    Open();
    const std::vector<QPIOBJ*> cards = MakeMap(
        {{kObjectAdapter, false, "-write " + (folder / "a")}, {kOldAdapter, false, "-write " + (folder / "b")}}, 1);
    for (QPIOBJ* card : cards) {
        Send(card, "data");
        uint8_t flags = RM_CALL_DATA;
        EXPECT_EQ(Put(card, flags), 0);
    }
    // No end call was made, so destroying the maps must roll back what their cards hold.
    EndMaps();
    EXPECT_EQ(Content("a") + Content("b"), "(none)(none)");

    const std::vector<QPIOBJ*> others = MakeMap({{kObjectAdapter, false, "-write " + (folder / "a")}}, 1);
    uint8_t flags = RM_CALL_DATA;
    EXPECT_EQ(Put(others.at(0), flags), 0);
    // The pointer is null from here on, so the Put below is refused.
    DestroyTable(std::exchange(table, nullptr));  // before the map
    EXPECT_EQ(Put(others[0], flags), RM_REFUSED);
    // The map outlives its table here, and ending it must neither fail nor commit.
    EndMaps();
    EXPECT_EQ(Content("a"), "(none)");
}

}  // namespace
}  // namespace weft::test
