#include "launcher/sessions.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include "host/bytes.h"
#include "host/sockets.h"
#include "host/threads.h"
#include "launcher/status_server.h"
#include "launcher/trace.h"
#include "tests/launcher/status_fixture.h"
#include "tests/support/client_socket.h"

namespace weft::launcher {
namespace {

using test::StatusFixture;
using test::Words;

class Sessions : public StatusFixture, public testing::Test {
  protected:
    /// The answers, with the client's bytes coming one by one.
    template <class Session, class... Client>
    std::string Answers(const std::string& bytes, Client... client) {
        Session session(sources, client...);
        std::string out;
        for (const char c : bytes) EXPECT_TRUE(session.Take({&c, 1}, out));
        return out;
    }
};

TEST_F(Sessions, StatusAnswersRequestsHoweverTheyArrive) {
    statistics.Watches(watches.size());
    RunRecord run;
    run.watch = watches[0].get();
    run.instance = 7;
    run.started = 1000;
    run.cards.resize(2);
    run.cards[0].byFlag = CARD_INPUT;
    run.code = 12;
    run.ends = {{0, 0, -5}, {}};
    statistics.RunBegins(run);
    const std::string status = Answers<StatusSession>(Words({8, 0}));
    ASSERT_EQ(status.size(), 124u);
    const auto wordOf = [](const std::string& bytes, size_t at) { return LoadBe32(bytes.data() + at); };
    EXPECT_EQ(wordOf(status, 0), 124u);
    EXPECT_EQ(wordOf(status, 16), 1u) << "begun";
    EXPECT_EQ(wordOf(status, 20), 1u) << "running";
    EXPECT_EQ(wordOf(status, 48), 1u) << "watches";

    const std::string running = Answers<StatusSession>(Words({8, 3}));
    EXPECT_EQ(running.size(), 16u + 320 + 2 * 276);
    statistics.RunEnds(run);
    const std::string failures = Answers<StatusSession>(Words({8, 2}));
    ASSERT_EQ(failures.size(), 16u + 20);
    EXPECT_EQ(failures.substr(16), Words({0, 7, 1000, 12u << 16 | 1, static_cast<uint32_t>(-5)}));
    EXPECT_EQ(Answers<StatusSession>(Words({8, 3})).size(), 16u);

    const std::string watch = Answers<StatusSession>(Words({8, 1}));
    ASSERT_EQ(watch.size(), 16u + 616 + 2 * 276);
    EXPECT_EQ(watch.find("secret"), watch.npos) << "passwords stay here";
    EXPECT_EQ(watch[16 + 616], '\1') << "its first card triggers";

    settings.growsWithWatches = true;
    settings.mostRunsOfWatch = 4;
    EXPECT_EQ(wordOf(Answers<StatusSession>(Words({8, 13})), 16), 5u) << "for the watch, and one more";

    // A wrong length is dropped word by word; requests too short for their fields are not answered.
    EXPECT_EQ(Answers<StatusSession>(Words({520, 8, 13})).size(), 32u);
    EXPECT_EQ(Answers<StatusSession>(Words({4, 12, 109, 1, 8, 16})), "");
}

TEST_F(Sessions, ThresholdsTellWhatTheirModeWants) {
    const struct {
        uint32_t mode, low, high;
        std::vector<uint32_t> values;
        std::vector<uint32_t> told;
    } kCases[] = {
        {2, 0, 10, {9, 10, 11, 9}, {10, 9}},
        {1, 0, 10, {10, 9, 10}, {10, 10}},
        {3, 3, 10, {5, 10, 4, 3, 4}, {10, 3}},
        {4, 3, 10, {3, 4, 12, 5}, {3, 4, 12, 5}},
        {0, 3, 10, {3, 12}, {}},
        {4, 3, 4, {3, 4}, {3, 4, 4}},
    };
    for (const auto& row : kCases) {
        StatusSession session(sources);
        std::string out;
        session.Take(Words({24, 109, 1, row.mode, row.low, row.high}), out);
        EXPECT_EQ(out, Words({18, 0xFFFFFFFF, 109, 0}) + "OK");
        out.clear();
        for (const uint32_t value : row.values) session.CountIs(StatusObserver::WaitingRuns, value, out);
        std::string expected;
        for (const uint32_t value : row.told) expected += Words({16, 110, 1, value});
        EXPECT_EQ(out, expected) << "mode " << row.mode;
    }
}

TEST_F(Sessions, WrongControlMessagesDoNothing) {
    statistics.StateIs(State::Running);
    const std::string record = AdapterTraceRecord(0, {AdapterTrace::File, 1, "  /trace  "});
    const std::string stop = Words({1});
    const struct {
        const char* about;
        std::string sent, answer;
    } kCases[] = {
        {"state", Words({4}), Words({4})},
        {"unknown", Words({42, 4}), Words({4})},
        {"levels, wrong length: its rest is no command", Words({7, 24, 1, 1, 1, 1}) + Words({4}), Words({0, 4})},
        {"levels, no length", Words({7, 0, 4}), Words({0, 4})},
        {"traces, too few records", Words({5, 16, 2, 1}), Words({0})},
        {"traces", Words({5, 12 + 268, 1}) + record, Words({5})},
        {"what was set", Words({6}),
         Words({6, 12 + 268, 1}) + AdapterTraceRecord(0, {AdapterTrace::File, 1, "/trace"})},
        {"levels", Words({7, 20, 0x00010002, 0x00030000, 0}), Words({7})},
        {"levels that hold", Words({8}), Words({8, 20, 0x00010002, 0x00030000, 0})},
    };
    for (const auto& row : kCases) EXPECT_EQ(Answers<ControlSession>(row.sent, Peer::OwnUser), row.answer) << row.about;
    EXPECT_TRUE(asked.empty());
    EXPECT_EQ(Answers<ControlSession>(Words({2, 3, 1}), Peer::OwnUser), Words({2, 3, 1}));
    EXPECT_EQ(asked, (std::vector{Request::Pause, Request::Continue, Request::Stop}));
    TheTrace().SetLevels({});

    ControlSession session(sources, Peer::OwnUser);
    std::string out;
    EXPECT_FALSE(session.Take(Words({5, 0x7FFFFFFF}), out)) << "nobody sends that much";
}

TEST_F(Sessions, OthersAskButDoNotCommand) {
    const std::string record = AdapterTraceRecord(0, {AdapterTrace::File, 1, "/etc/rules.d/run"});
    const std::string traces = Words({5, 12 + 268, 1}) + record;
    for (const std::string& command : {Words({1}), Words({2}), Words({3}), traces, Words({7, 20, 1, 1, 1})}) {
        ControlSession session(sources, Peer::OtherUser);
        std::string out;
        EXPECT_TRUE(session.Take(Words({6}), out));
        EXPECT_EQ(out.size(), 12u + 268);
        EXPECT_FALSE(session.Take(command, out)) << LoadBe32(command.data());
    }
    EXPECT_TRUE(asked.empty());
    EXPECT_EQ(watches[0]->adapterTrace.file, "");

    settings.traceFile = "/logs/trace.log";
    EXPECT_EQ(Answers<ControlSession>(traces, Peer::OtherMachine), Words({5}));
    EXPECT_EQ(watches[0]->adapterTrace.file, "/logs/run.trc");
}

TEST_F(Sessions, WebPagesCommandNothing) {
    for (const char* method : {"GET", "POST", "OPTIONS"}) {
        ControlSession control(sources, Peer::OwnUser);
        StatusSession status(sources);
        std::string out;
        const std::string request = std::string(method) + " / HTTP/1.1\r\n\r\n..";
        EXPECT_TRUE(control.Take(request.substr(0, 3), out));
        EXPECT_FALSE(control.Take(request.substr(3) + Words({1, 1, 1}), out)) << method;
        EXPECT_FALSE(status.Take(request + Words({8, 0}), out)) << method;
        EXPECT_EQ(out, "");
    }
    EXPECT_TRUE(asked.empty());
}

TEST_F(Sessions, WhoReadsTooSlowlyButReadsIsKept) {
    constexpr std::chrono::seconds kPatience{60};
    std::optional<StatusServer> server;
    for (StartErrors errors; !server || !server->Listen(errors); errors.clear()) {
        settings.ports.status = Listener("localhost", 0).Port();
        server.emplace(sources);
    }
    server->Start();
    Socket client = test::ConnectTo(settings.ports.status, "localhost");
    constexpr int kSmall = 64 * 1024;  // what the system keeps for it
    setsockopt(client.Handle(), SOL_SOCKET, SO_RCVBUF, &kSmall, sizeof kSmall);
    ASSERT_TRUE(client.Write(Words({8, 0}), kPatience));
    std::string answer(124, '\0');
    ASSERT_TRUE(test::ReadExactly(client, answer.data(), answer.size(), kPatience));

    // More than the system takes for the connection, and less than would have it closed.
    constexpr int kBehind = 12, kNews = 60;
    const std::string news(1024 * 1024, 'n');
    std::string read(news.size(), '\0');
    for (int i = 0; i < kNews + kBehind; ++i) {
        if (i < kNews) server->Forward(news);
        if (i >= kBehind) {
            ASSERT_TRUE(test::ReadExactly(client, read.data(), read.size(), kPatience)) << i;
            Sleep(std::chrono::milliseconds(5));  // till the next piece is on its way
        }
    }
}

TEST_F(Sessions, PortsThatCannotBeHadAreTold) {
    settings.networkName = "203.0.113.9";  // of no machine
    StartErrors errors;
    testing::internal::CaptureStderr();
    EXPECT_TRUE(StatusServer(sources).Listen(errors));
    const std::string told = testing::internal::GetCapturedStderr();
    EXPECT_TRUE(told.starts_with("launcherapp: Nobody can connect to the control port 2224: ")) << told;
}

TEST_F(Sessions, TheLastCountThatIsToldHolds) {
    struct Listening : StatusObserver {
        void CountIs(uint32_t, uint32_t value) override {
            hasJumped |= value != last + 1 && value + 1 != last;
            last = value;
        }
        void StateIs(State) override {}
        void RunBegins(const RunRecord&) override {}
        void RunEnds(const RunRecord&) override {}
        void RunFailed(const FailureRecord&) override {}
        void Forward(std::string_view) override {}
        uint32_t last = 0;
        bool hasJumped = false;
    } observer;
    statistics.Observe(&observer);
    const auto comeAndGo = [this] {
        for (int i = 0; i < 200'000; ++i) {
            statistics.RunsWait(1);
            statistics.RunsWait(-1);
        }
        return 0u;
    };
    Thread other = Thread::Start(comeAndGo);
    comeAndGo();
    other.Join();
    EXPECT_FALSE(observer.hasJumped);
}

TEST_F(Sessions, MonitorTellsOfRunsAndWatches) {
    const std::string start = Answers<MonitorSession>("2xxx1xxx");
    EXPECT_EQ(start, std::string("\3\0", 2) + Words({5, 22, 9}) + std::string("1\a/maps/a.qmc\aMakeA\a2\0", 22));

    RunRecord run;
    run.watch = watches[0].get();
    run.instance = 7;
    run.endTick = 99;
    run.code = 12;
    run.cards.resize(60);
    run.cards[0].wIOType = CARD_ADAPTER_FIRST_BY_NUMBER;
    CopyText(run.cards[0].szFileName, sizeof run.cards[0].szFileName, "-URL http://me:secret@there");
    run.ends.resize(60, {5, 1000, 0});
    EXPECT_EQ(RunBeginsMessage(run).size(), 10u + 288);
    const std::string end = RunEndsMessage(run);
    ASSERT_EQ(end.size(), 10u + 50 * CARDINFO_WIRE_SIZE);
    EXPECT_EQ(end.find("secret"), end.npos);
    EXPECT_EQ(end.substr(10 + 2089, 23), Words({1000, 5, 7, 99, 12}) + std::string(3, '\0'));

    run.cards.clear();
    run.ends.clear();
    const std::string nothing = RunEndsMessage(run);
    ASSERT_EQ(nothing.size(), 10u + CARDINFO_WIRE_SIZE);
    EXPECT_EQ(nothing.substr(0, 12), std::string("\2\0", 2) + Words({1, CARDINFO_WIRE_SIZE}) + "\xFF\xFF");
    EXPECT_EQ(nothing.substr(10 + 2089, 20), Words({0, 0, 7, 99, 12})) << "it tells which run";
}

}  // namespace
}  // namespace weft::launcher
