// The adapter with real servers, through the resource manager.

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "formats/sealed_values.h"
#include "host/notices.h"
#include "host/remarks.h"
#include "platform/object_values.h"
#include "tests/adapters_http/scripted_server.h"
#include "tests/adapters_http/web_server.h"
#include "tests/resourcehub/adapter_bench.h"
#include "tests/resourcehub/arrivals.h"
#include "tests/support/client_socket.h"

namespace weft::test {
namespace {

constexpr uint16_t kHttp = 100;

std::string Replace(std::string text, std::string_view from, std::string_view to) {
    for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) text.replace(at, from.size(), to);
    return text;
}

class Http : public AdapterBench {
  protected:
    static void SetUpTestSuite() { web = std::make_unique<WebServer>(); }
    static void TearDownTestSuite() { web.reset(); }
    Http() { Open("PollWaitTimeMin=10\n"); }

    struct Outcome {
        int32_t result;
        std::string data;  ///< the answer, or else why there is none
        bool operator==(const Outcome&) const = default;
    };
    friend std::ostream& operator<<(std::ostream& out, const Outcome& outcome) {
        return out << outcome.result << " " << outcome.data;
    }

    /// As the GET function of a rule.
    Outcome Fetch(const std::string& command, const std::string& data = {}) {
        QPIOBJ* adapter = MakeMap({{.adapter = kHttp, .isInput = true, .command = command}}, 1)[0];
        SetText(MapOf(adapter), QPI_MAP_MAP_NAME, folder / "map");
        SetInteger(MapOf(adapter), QPI_MAP_COMMON_TRACE, 1);
        if (!data.empty()) Send(adapter, data);
        uint8_t flags = 0;
        const int32_t result = Get(adapter, flags);
        return {result, result < 0 ? RMGetLastError() : Received(adapter)};
    }

    static std::unique_ptr<WebServer> web;
};

std::unique_ptr<WebServer> Http::web;

TEST_F(Http, CardsAndRulesUseIt) {
    std::string text = ReadTextFile(WEFT_CASE).value();
    text = Replace(Replace(text, "@WEB@", web->Url("")), "@SECURE@", web->SecureUrl(""));
    text = Replace(text, "@CA@", web->Certificate());
    ASSERT_FALSE(WriteFileSafely(folder / "http.case", text));
    std::string output;
    EXPECT_EQ(RunCommand({WEFT_MAPTEST, folder / "http.case"}, {.output = &output}), 0) << output;
    const std::pair<const char*, std::string> files[] = {
        {"shout", "ONE\nTWO\n"}, {"secret", "ONE\nTWO\n"}, {"whole", "ONE\nTWO\n"}, {"last", "TWO\n"}, {"told", "it"}};
    for (const auto& [name, content] : files)
        EXPECT_EQ(ReadTextFile(web->File(name)).value_or("none"), content) << name;
}

TEST_F(Http, Answers) {
    const std::pair<std::string, Outcome> cases[] = {
        {"/nothing", {0, ""}},
        {"/back -method HEAD", {0, ""}},
        {"/unchanged", {-304, "304 Not Modified"}},
        {"/unchanged -ignore 304", {0, ""}},
        {"/bad", {-500, "500 Internal Server Error: it broke"}},
        {"/bad -i", {0, "it broke"}},
        {"/files/none -ignore 500:403", {-404, "404 Not Found"}},
        {"/sub/page", {0, "/sub/other?a=b"}},
        {"/far/", {-1, "Site not reached after 4 redirects !"}},
        {"/loop", {-1, "Redirection loop: /loop"}},
        {"/loop -redirect 0", {-302, "Redirection encountered, but redirects are disabled."}},
        {"/file", {-1, "Couldn't resolve redirection to file:///etc/passwd"}},
        {"/inner -hdr# 1", {0, "C: 3\r\n\r\nbody"}},
        {"/inner -hdr# 5", {0, "body"}},
    };
    for (const auto& [command, expected] : cases) EXPECT_EQ(Fetch("-url " + web->Url(command)), expected) << command;
}

/// What a server gets, with "|" for the end of a line and PORT for its own.
TEST_F(Http, Requests) {
    const std::string host = "Host: 127.0.0.1:PORT|", agent = "User-Agent: HTTP-Adapter/8.2(178)|",
                      type = "Content-Type: application/octet-stream|";
    struct {
        std::string command, data, expected;
    } const cases[] = {
        {"", "", "GET /seen HTTP/1.1|" + host + agent + type + "Content-Length: 0||"},
        {"-proto HTTP/1.0", "", "GET /seen HTTP/1.0|" + host + agent + type + "Content-Length: 0||"},
        {"-method PATCH -type text/xml -modified yesterday -from me@x -session s1", "<a/>",
         "PATCH /seen HTTP/1.1|" + host + "If-Modified-Since: yesterday|From: me@x|" + agent +
             "Content-Type: text/xml|Content-Length: 4|X-Session-Id: s1||<a/>"},
        {"-hdr -in", "Host: x|Empty:|Long: a| b|Content-Length: 3||abc",
         "GET /seen HTTP/1.1|Host: x|Empty:|Long: a b|Content-Length: 3||abc"},
        {"-hdr -in -+", "A: 1||abc", "GET /seen HTTP/1.1|" + host + agent + type + "Content-Length: 3|A: 1||abc"},
        {"-method POST -echo 'hello world'", "the card's",
         "POST /seen HTTP/1.1|" + host + agent + type + "Content-Length: 13||'hello world'"},
        {"-header -append -in -method POST -echo A: 1", "the card's",
         "POST /seen HTTP/1.1|" + host + agent + type + "Content-Length: 10|A: 1||the card's"},
        {"-inline", "?a=b c#+%2B|Evil: 1\xC3\xA4",
         "GET /seen?a=b%20c%23+%2B%0D%0AEvil:%201%C3%A4 HTTP/1.1|" + host + agent + type + "Content-Length: 0||"},
    };
    for (const auto& [command, data, expected] : cases) {
        const std::string options = "-url " + web->Url("/seen ") + command;
        Outcome outcome = Fetch(options, Replace(data, "|", "\r\n"));
        outcome.data = Replace(Replace(outcome.data, "\r\n", "|"), web->PortText(), "PORT");
        // The page has a line end between the request's head and its body.
        EXPECT_EQ(Replace(outcome.data, "||\n", "||"), expected) << command;
    }
}

TEST_F(Http, NothingIsSmuggledIn) {
    const std::string url = "-url " + web->Url("/seen");
    const Outcome refused{-104, "Invalid header data."};
    EXPECT_EQ(Fetch(url + " -from 'me\r\nEvil: 1'"), refused);
    EXPECT_EQ(Fetch(url + " -method 'GET /x'"), refused);
    EXPECT_EQ(Fetch(url + " -hdr -+ -in -echo A: " + Sealed("1\r\nEvil: 1")), refused);
    EXPECT_EQ(Fetch(url + " -hdr", "no header"), refused);
    EXPECT_EQ(Fetch(url + " -hdr", "no header\r\n\r\n"), refused);
    EXPECT_EQ(Fetch("-url http://127.0.0.1%0D%0AEvil:1/").result, QPI_CONNECTION_FAILED);
}

TEST_F(Http, Redirects) {
    const auto seen = [&](const std::string& page, const std::string& options) {
        const Outcome outcome = Fetch("-url " + web->Url(page) + " -method POST " + options, "data");
        EXPECT_EQ(outcome.result, 0) << outcome;
        const std::string& text = outcome.data;
        const bool hasSecrets = text.find("Authorization") != text.npos || text.find("X-Session-Id") != text.npos;
        return text.substr(0, text.find(' ')) + (text.ends_with("data") ? " data" : "") +
               (hasSecrets ? " secrets" : "");
    };
    const std::string session = "-session s1";
    EXPECT_EQ(seen("/for-good", session), "POST data secrets");
    EXPECT_EQ(seen("/again", session), "POST data secrets");
    EXPECT_EQ(seen("/elsewhere", session), "GET secrets");
    EXPECT_EQ(seen("/away", session), "GET") << "another server";
    EXPECT_EQ(Fetch("-method POST -url " + web->Url("/only/tls?a=ä") + " -ca " + web->Certificate(), "data").data,
              "POST\ndata")
        << "the same page, which has not taken them yet";
    EXPECT_EQ(Fetch("-inline -url " + web->Url("/sub/page"), "?c=d"), (Outcome{0, "/sub/other?a=b"}));
    EXPECT_EQ(Fetch("-hdr -+ -url " + web->Url("/away"), "Cookie: a=1\r\nB: 2\r\n\r\n").data.find("Cookie"),
              std::string::npos);
}

TEST_F(Http, BrokenServers) {
    using enum ScriptedReply::Then;
    const std::string ok = "HTTP/1.1 200 OK|Content-Length: 2||";
    struct {
        std::vector<ScriptedReply> replies;
        std::string options;
        Outcome expected;
    } const cases[] = {
        {{{ok + "o", Close}}, "", {-1, "The answer has ended too early."}},
        {{{"", Close}}, "", {-1, "Empty reply from server"}},
        {{{"HTTP/1.1 200 OK|Transfer-Encoding: chunked||3|abc|", Close}}, "", {-1, "The answer has ended too early."}},
        {{{ok + "o", Wait}}, "-timeout 1", {-1, "Operation has timed out."}},
        {{{"HTTP/1.1 100 Continue||HTTP/1.1 103 Early Hints|Link: x||" + ok + "ok"}}, "", {0, "ok"}},
        {{{"HTTP/1.1 101 Switching Protocols|Upgrade: x||", Close}},
         "",
         {-1, "101 response is unexpected at this time (ERROR)."}},
        {{{"HTTP/1.0 200 OK||all of it", Close}}, "-sl", {0, "HTTP/1.0 200 OK\r\n\r\nall of it"}},
        {{{"HTTP/1.1 200 OK|Transfer-Encoding: chunked||3;x=y|abc|0|Trailer: x||"}},
         "-hdr",
         {0, "Transfer-Encoding: chunked\r\n\r\nabc"}},
        {{{"HTTP/1.1 404|Content-Length: 0||"}}, "", {-404, "404"}},
        {{{"HTTP/1.1 401 No|Content-Length: 11||Wrong: YTpi"}}, "-user a -pass b", {-401, "401 No"}},  // a:b
        {{{"HTTP/1.1 200 OK|Content-Length: 2147483648||", Wait}}, "", {-1, "The answer has more than 2 GB."}},
        {{{"HTTP/1.1 200 OK|Content-Length: 2147483648||"}}, "-method HEAD", {0, ""}},
    };
    for (const auto& [replies, options, expected] : cases) {
        ScriptedServer server(replies);
        Outcome outcome = Fetch("-url " + server.Url() + " " + options);
        outcome.data.resize(std::min(outcome.data.size(), expected.data.size()));
        EXPECT_EQ(outcome, expected) << replies[0].text;
    }
}

TEST_F(Http, RefusalsNameNoKeys) {
    const std::pair<std::string, std::string> cases[] = {
        {"/?api_key=a%2Fbc", ""}, {"/?key=x&sid=a/bc", ""}, {" -hdr -in", "X-Api-Key:a/bc\r\n\r\n"}};
    for (const auto& [options, data] : cases) {
        ScriptedServer server({{"HTTP/1.1 403 No|Content-Length: 16||Wrong key: a/bc."}});
        EXPECT_EQ(Fetch("-url " + server.Url() + options, data), (Outcome{-403, "403 No"})) << options;
    }
}

TEST_F(Http, AConnectionServesManyRequests) {
    using enum ScriptedReply::Then;
    const std::string ok = "HTTP/1.1 200 OK|Content-Length: 2||ok";
    ScriptedServer server({{ok}, {ok, Close}, {ok}, {"HTTP/1.1 503 Busy|Content-Length: 4||busy"}, {ok}});
    std::vector<Card> cards;
    for (const char* page : {"/1", "/2", "/3", "/4"})
        cards.push_back({.adapter = kHttp, .isInput = true, .command = "-url " + server.Url() + page});
    for (QPIOBJ* adapter : MakeMap(cards, 1)) {
        SetInteger(adapter, QPI_ADAPT_RETRY, 1);
        SetInteger(adapter, QPI_ADAPT_RETRY_ATTEMPTS, 2);
        uint8_t flags = 0;
        EXPECT_EQ(Get(adapter, flags), 0) << RMGetLastError();
        EXPECT_EQ(Received(adapter), "ok");
    }
    EXPECT_EQ(server.Requests(), "+GET /1 HTTP/1.1;GET /2 HTTP/1.1;+GET /3 HTTP/1.1;GET /4 HTTP/1.1;+GET /4 HTTP/1.1;");
}

/// A server that ends a connection without an answer may have done its work. So that it has no reason to, what may be
/// sent only once gets a connection of its own.
TEST_F(Http, ARequestThatChangesSomethingIsSentOnce) {
    using enum ScriptedReply::Then;
    const std::string ok = "HTTP/1.1 200 OK|Content-Length: 2||ok";
    struct {
        std::string method, data;
        int attempts;
        std::string requests;
    } const cases[] = {
        {"POST", "data", 0, "+POST /a HTTP/1.1;+POST /b HTTP/1.1;"},
        {"POST", "", 0, "+POST /a HTTP/1.1;+POST /b HTTP/1.1;"},
        {"POST", "data", 2, "+POST /a HTTP/1.1;+POST /b HTTP/1.1;+POST /b HTTP/1.1;"},
        {"PUT", "data", 0, "+PUT /a HTTP/1.1;PUT /b HTTP/1.1;+PUT /b HTTP/1.1;"},
    };
    for (const auto& [method, data, attempts, requests] : cases) {
        ScriptedServer server({{ok}, {"", Close}, {ok}});
        std::vector<Card> cards;
        for (const char* page : {"/a", "/b"})
            cards.push_back(
                {.adapter = kHttp, .isInput = true, .command = "-method " + method + " -url " + server.Url() + page});
        int32_t result = 0;
        for (QPIOBJ* adapter : MakeMap(cards, 1)) {
            SetInteger(adapter, QPI_ADAPT_RETRY, attempts > 0);
            SetInteger(adapter, QPI_ADAPT_RETRY_ATTEMPTS, attempts);
            if (!data.empty()) Send(adapter, data);
            uint8_t flags = 0;
            result = Get(adapter, flags);
        }
        const bool isRepeated = std::ranges::count(requests, ';') == 3;
        EXPECT_EQ(result, isRepeated ? 0 : -1) << RMGetLastError();
        EXPECT_EQ(server.Requests(), requests);
        EndMaps();
    }
}

TEST_F(Http, HelpIsTheData) {
    EXPECT_NE(Fetch("-help").data.find("Uniform Resource Locator"), std::string::npos);
}

TEST_F(Http, AProgramThatIsToEndWaitsForNoServer) {
    ScriptedServer server({{"", ScriptedReply::Then::Wait}});
    // Not before the request is there: who is stopped while connecting has no connection.
    SetPumpHook([&] { return server.Requests().find(';') == std::string::npos; });
    EXPECT_EQ(Fetch("-url " + server.Url()), (Outcome{-1, "The wait for the server was ended."}));
    SetPumpHook(nullptr);
}

TEST_F(Http, DataWaitForTheMapsEnd) {
    const auto send = [&](const std::string& name, int outcome) {
        const std::string command = "-method PUT -url " + web->Url("/files/" + name);
        QPIOBJ* adapter = MakeMap({{.adapter = kHttp, .command = command}}, 1)[0];
        AdapterBench::Send(adapter, name);
        uint8_t flags = 0;
        EXPECT_EQ(Put(adapter, flags), 0) << RMGetLastError();
        EXPECT_EQ(flags, RM_TRANSACTION_OPEN);
        EXPECT_FALSE(FileExists(web->File(name)));
        SetOutcome(adapter, outcome);
        flags = RM_CALL_END;
        EXPECT_EQ(Put(adapter, flags), 0) << RMGetLastError();
        return ReadTextFile(web->File(name)).value_or("(none)");
    };
    EXPECT_EQ(send("kept", 0), "kept");
    EXPECT_EQ(send("dropped", 12), "(none)");
}

TEST_F(Http, ServersMayTireBeforeTheMapsEnd) {
    constexpr std::chrono::seconds kPatience(20);
    Listener listener("127.0.0.1", 0);
    const std::string command = "-url http://127.0.0.1:" + std::to_string(listener.Port());
    QPIOBJ* adapter = MakeMap({{.adapter = kHttp, .command = command}}, 1)[0];
    AdapterBench::Send(adapter, "data");
    uint8_t flags = 0;
    EXPECT_EQ(Put(adapter, flags), 0) << RMGetLastError();
    listener.Accept(kPatience).Close();
    Thread server = Thread::Start([&] {
        Socket client = listener.Accept(kPatience);
        std::string request;
        char byte;
        while (!request.ends_with("\r\n\r\ndata") && ReadExactly(client, &byte, 1, kPatience)) request += byte;
        client.Write("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n", kPatience);
        return 0u;
    });
    flags = RM_CALL_END;
    EXPECT_EQ(Put(adapter, flags), 0) << RMGetLastError();
    server.Join();
}

/// What nobody uses any more must not keep others out.
TEST_F(Http, AServerThatTakesOneClientServesAll) {
    static constexpr std::chrono::seconds kPatience(20);
    Listener listener("127.0.0.1", 0);
    bool hasLeft = false;
    Thread server = Thread::Start([&] {
        const auto answer = [](Socket& client, const std::string& text) {
            std::string request;
            char byte;
            while (!request.ends_with("\r\n\r\n") && ReadExactly(client, &byte, 1, kPatience)) request += byte;
            client.Write(Replace("HTTP/1.1 " + text, "|", "\r\n"), kPatience);
        };
        Socket first = listener.Accept(kPatience);
        answer(first, "200 OK|Content-Length: 1||1");
        Socket second = listener.Accept(kPatience);
        answer(second, "503 One is enough|Content-Length: 0||");
        char byte;
        hasLeft = first.Read(&byte, 1, kPatience) == 0;
        Socket third = listener.Accept(kPatience);
        answer(third, "200 OK|Content-Length: 1||2");
        return 0u;
    });
    const std::string url = "-url http://127.0.0.1:" + std::to_string(listener.Port());
    EXPECT_EQ(Fetch(url), (Outcome{0, "1"}));
    EndMaps();
    EXPECT_EQ(Fetch(url + " -ca " + web->Certificate()), (Outcome{0, "2"})) << "by another way, so a new connection";
    server.Join();
    EXPECT_TRUE(hasLeft);
}

class ListeningHttp : public Http {
  protected:
    ListeningHttp() {
        arrivals = &arrived;
        const RMCallbacks callbacks{.dwSize = sizeof(RMCallbacks), .onEvents = [](EXITPARAM* batch) {
                                        const auto* events = static_cast<const TriggerEvent*>(batch->lpv);
                                        for (uint32_t i = 0; i < batch->dwToLen; ++i) arrivals->Add(events[i].lpszData);
                                    }};
        RMSetCallbacks(table, &callbacks);
    }
    ~ListeningHttp() override { Close(); }
    static Arrivals* arrivals;
    Arrivals arrived;
};
Arrivals* ListeningHttp::arrivals = nullptr;

TEST_F(ListeningHttp, MapsStartWithWhatIsNew) {
    using enum ScriptedReply::Then;
    const ScriptedReply nothing{"HTTP/1.1 204 No Content||"};
    const auto page = [](const std::string& text) {
        return ScriptedReply{"HTTP/1.1 200 OK|X-Session-Id: s-" + text + "|Content-Length: 1||" + text};
    };
    ScriptedServer server({nothing, page("1"), nothing, page("2"), page("3"), {"", Wait}});
    const std::string command = "-url " + server.Url() + " -qty 2";
    QPIOBJ* map = MapOf(MakeMap({{.adapter = kHttp, .isInput = true, .command = command, .listens = true}}, 0)[0]);
    ASSERT_EQ(RMInitTriggers(1, &map), 0) << RMGetLastError();
    const std::string event = arrived.Next();
    EXPECT_EQ(event, command + " -event 1");
    QPIOBJ* adapter = MakeMap({{.adapter = kHttp, .isInput = true, .command = event}}, 1)[0];
    uint8_t flags = 0;
    EXPECT_EQ(Get(adapter, flags), 0) << RMGetLastError();
    EXPECT_EQ(Received(adapter), "12");
    EXPECT_TRUE(server.WaitFor(6));
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(RMFreeTriggers(), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(15)) << "a request that waits is ended";
}

TEST_F(Http, Cookies) {
    const std::string file = folder / "cookies";
    const auto hasSeen = [&](const std::string& page, const std::string& options) {
        const std::string seen = Fetch("-url " + web->Url(page) + " -cookies " + options + file).data;
        const size_t at = seen.find("Cookie: ");
        return at == seen.npos ? std::string("none") : seen.substr(at, seen.find("\r\n", at) - at);
    };
    const std::string two = "Cookie: a=1; Path=/\r\nCookie: b=2; HttpOnly\r\n";
    EXPECT_EQ(hasSeen("/sets", ""), "none");
    EXPECT_EQ(Content("cookies"), two);
    EXPECT_EQ(hasSeen("/seen", ""), "Cookie: a=1; b=2");
    EXPECT_EQ(Content("cookies"), two) << "the last answer set none";
    // One ends, one is new, and the answer that leads on sets another.
    EXPECT_EQ(hasSeen("/enter", ""), "Cookie: b=2; c=3; sid=77");
    EXPECT_EQ(Content("cookies"), "Cookie: b=2; HttpOnly\r\nCookie: c=3; Max-Age=60\r\nCookie: sid=77\r\n");
    EXPECT_EQ(hasSeen("/away", ""), "none") << "another server";
    WriteFileSafely(file, std::string_view("Cookie: version=3; Version=1\r\n"));
    EXPECT_EQ(hasSeen("/seen", ""), "Cookie: version=3");
    WriteFileSafely(file, std::string_view("Cookie: c=" + std::string(9000, 'x')));
    EXPECT_EQ(hasSeen("/seen", "-0 "), "none");
}

/// "anna:geheim", as servers get it, or none.
TEST_F(Http, Logins) {
    const std::string anna = "Basic YW5uYTpnZWhlaW0=", page = web->Url("/seen"), own = "Authorization: Bearer x";
    const auto at = [&](const std::string& login) { return Replace(page, "//", "//" + login + "@"); };
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"-url " + at("anna:geheim"), "", anna},
        {"-user anna -pass geheim -url " + page, "", anna},
        {"-pass geheim -url " + at("anna"), "", anna},
        {"-user bert -pass x -url " + at("anna:geheim"), "", anna},
        {"-user anna:geheim -url " + page, "", "Basic YW5uYTpnZWhlaW06"},  // a key that has no password
        {"-user anna -pass geheim -hdr -+ -in -url " + page, own, "Bearer x"},
        {"-header -append -in -url " + page + " -echo " + own, "", "Bearer x"},
        {"-user anna -pass geheim -url " + web->Url("/away"), "", "none"},
        {"-hdr -+ -in -url " + web->Url("/away"), "Private-Token: x\r\n" + own, "none"},
    };
    for (const auto& [command, headers, expected] : cases) {
        const std::string seen = Fetch(command, headers).data;
        constexpr std::string_view kLine = "Authorization: ";
        const size_t begin = seen.find(kLine);
        const std::string login =
            begin == seen.npos ? "none"
                               : seen.substr(begin + kLine.size(), seen.find("\r\n", begin) - begin - kLine.size());
        EXPECT_EQ(login, expected) << command;
        EXPECT_EQ(seen.find("Private-Token"), seen.npos);
    }
    // The scheme's own port is not told; a proxy tells what it got.
    const std::tuple<std::string, std::string, std::string> hosts[] = {
        {"https://nowhere/seen", web->SecureUrl(""), "nowhere"},
        {"https://nowhere:443/seen", web->SecureUrl(""), "nowhere"},
        {"http://nowhere:80/seen", web->Url(""), "nowhere"},
        {"http://nowhere:443/seen", web->Url(""), "nowhere:443"},
    };
    for (const auto& [url, proxy, host] : hosts) {
        const Outcome seen = Fetch("-url " + url + " -proxy " + proxy + " -ca " + web->Certificate());
        EXPECT_NE(seen.data.find("Host: " + host + "\r\n"), std::string::npos) << url << seen;
    }
}

TEST_F(Http, AnswersThatDoNotEnd) {
    std::string lines;
    while (lines.size() < 1'100'000) lines += "A: b|";
    const std::string chunk = "HTTP/1.1 200 OK|Transfer-Encoding: chunked||1|x|0|";
    using enum ScriptedReply::Then;
    const std::pair<ScriptedReply, const char*> cases[] = {
        {{chunk + lines, Wait}, "The header lines of the answer do not end."},
        {{"HTTP/1.1 200 OK|" + lines, Wait}, "The header lines of the answer do not end."},
        {{chunk + "A: b|", Wait}, "Operation has timed out."},
        {{"HTTP/1.1 200 OK|Content-Length: 9||1", Wait}, "Operation has timed out."},
        {{"HTTP/1.1 102 Processing||", Wait}, "Operation has timed out."},
    };
    for (const auto& [reply, why] : cases) {
        ScriptedServer server({reply});
        const auto begin = std::chrono::steady_clock::now();
        EXPECT_EQ(Fetch("-timeout 1 -url " + server.Url()), (Outcome{-1, why}));
        EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(4)) << why;
    }
}

TEST_F(Http, ServersMustProveWhoTheyAre) {
    const std::string page = "-url " + web->SecureUrl("/who"), trusting = page + " -ca " + web->Certificate();
    const std::string folderOfOne = folder / "authorities";
    std::filesystem::create_directory(folderOfOne);
    std::filesystem::copy(web->Certificate(), folderOfOne + "/one.pem");
    RunCommand({"openssl", "rehash", folderOfOne});
    const std::string anna = " -cert " + web->Certificate() + " -pkey " + web->Key();
    const std::string locked = folder / "locked.key";
    RunCommand({"openssl", "rsa", "-aes256", "-passout", "pass:right", "-in", web->Key(), "-out", locked});
    const std::string withLocked = trusting + " -cert " + web->Certificate() + " -pkey " + locked;
    const std::pair<std::string, Outcome> cases[] = {
        {withLocked + " -kpass right", {0, "CN=localhost"}},
        {withLocked + " -kpass wrong", {-99, "SSL init failed. locked.key does not open with this password."}},
        {withLocked, {-99, "SSL init failed. locked.key needs its password (-kpass)."}},
        {page, {-1, "SSL certificate problem: self-signed certificate"}},
        {trusting, {0, ""}},
        {page + " -ca " + folderOfOne, {0, ""}},
        {trusting + " -str strong -sproto tlsv1", {0, ""}},
        {trusting + anna, {0, "CN=localhost"}},
        {trusting + " -cert none", {-99, "SSL init failed. none is missing."}},
        {page + " -ca none", {-99, "SSL init failed. none is missing."}},
        {trusting + " -sproto SSLv3", {-99, "SSL init failed. SSL 2 and SSL 3 are not supported any more."}},
        {trusting + " -sproto TLSv9", {QPI_INVALID_ARGUMENT, "Invalid SSL protocol."}},
        {trusting + " -str none", {QPI_INVALID_ARGUMENT, "Invalid SSL algorithm strength."}},
    };
    for (const auto& [command, expected] : cases) EXPECT_EQ(Fetch(command), expected) << command;
    std::string otherName = trusting;
    otherName.replace(otherName.find("localhost"), 9, "127.0.0.1");
    EXPECT_EQ(Fetch(otherName).result, -1);
}

TEST_F(Http, ThroughOtherServers) {
    SetVariable("http_proxy", "http://127.0.0.1:1");
    const TestServer proxy([&](uint16_t port) {
        WriteFileSafely(folder / "tiny.conf",
                        "Listen 127.0.0.1\nBasicAuth anna geheim\nPort " + std::to_string(port) + "\n");
        return std::vector<std::string>{"tinyproxy", "-d", "-c", folder / "tiny.conf"};
    });
    const TestServer squid([&](uint16_t port) {
        // Its newer releases read nothing through TLS 1.3.
        WriteFileSafely(folder / "squid.conf",
                        "http_access allow all\npid_filename none\ncache_log /dev/null\n"
                        "access_log none\ntls_outgoing_options options=NORMAL:-VERS-TLS1.3\nhttp_port 127.0.0.1:" +
                            std::to_string(port) + "\n");
        // Its name keeps the memory that it shares apart from that of others on this machine.
        return std::vector<std::string>{"/usr/sbin/squid",    "-N", "-n", "weft" + std::to_string(port), "-f",
                                        folder / "squid.conf"};
    });
    const TestServer socks([](uint16_t port) {
        return std::vector<std::string>{"microsocks", "-i",   "127.0.0.1", "-p",    std::to_string(port),
                                        "-u",         "bert", "-P",        "geheim"};
    });
    ASSERT_TRUE(proxy && squid && socks);
    const std::string plain = "-url " + web->Url("/sub/other"),
                      secure = "-url " + web->SecureUrl("/sub/other") + " -ca " + web->Certificate();
    const std::string throughProxy = " -proxy http://anna:geheim@127.0.0.1:" + proxy.PortText(),
                      throughSocks = " -socks bert:geheim@127.0.0.1:" + socks.PortText();
    const Outcome page{0, "/sub/other"};
    for (const std::string& command :
         {plain + throughProxy,
          "-url localhost:" + web->SecurePortText() + "/sub/other -ca " + web->Certificate() + throughProxy +
              " -tunneling",
          secure + throughProxy + " -tunneling", plain + throughSocks, secure + throughSocks,
          secure + throughSocks + throughProxy + " -tunneling", plain + " -proxy 127.0.0.1:" + squid.PortText(),
          secure + " -proxy 127.0.0.1:" + squid.PortText()})
        EXPECT_EQ(Fetch(command + " -t+ " + (folder / "trace")), page) << command;
    // With TLS up to the proxy, which has to reach the server by itself.
    EXPECT_EQ(Fetch("-url https://nowhere:1/sub/other -ca " + web->Certificate() + " -proxy " + web->SecureUrl("")),
              page);
    Remarks remarks;
    const RemarksOfThread listening(remarks);
    const std::string login = secure + " -user anna -pass geheim -proxy 127.0.0.1:" + squid.PortText();
    EXPECT_EQ(Fetch(login + " -tunneling"), page);
    EXPECT_TRUE(remarks.Lines().empty());
    EXPECT_EQ(Fetch(login), page);
    EXPECT_EQ(remarks.Lines().size(), 1u) << "it went in clear";
    const std::string wrong = " -proxy anna:falsch@127.0.0.1:" + proxy.PortText();
    EXPECT_EQ(Fetch(plain + wrong).result, -401);
    EXPECT_EQ(Fetch(secure + wrong + " -tunneling").result, -401);
    EXPECT_EQ(Fetch(plain + " -socks bert:falsch@127.0.0.1:" + socks.PortText()).result, QPI_CONNECTION_FAILED);
    Fetch(plain + "?token=" + Sealed("x geheim") + " -hdr -+ -t+ " + (folder / "trace"), "X-Api-Key: geheim\r\n\r\n");
    const std::string trace = Content("trace");
    EXPECT_NE(trace.find("<Proxy-Authorization: ***"), trace.npos) << trace;
    for (const char* secret : {"geheim", "YW5uYTpnZWhlaW0="}) EXPECT_EQ(trace.find(secret), trace.npos) << trace;
}

/// Measures, and compares with the program curl: --gtest_also_run_disabled_tests --gtest_filter=*Gigabyte
TEST_F(Http, DISABLED_Gigabyte) {
    const auto time = [](const char* name, auto&& work) {
        const auto begin = std::chrono::steady_clock::now();
        work();
        const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - begin;
        std::cout << name << ": " << seconds.count() << " s, " << OwnUsage().memory / 1'000'000 << " MB in memory\n";
    };
    std::filesystem::resize_file((WriteFileSafely(web->File("big"), std::string_view("x")), web->File("big")),
                                 1'000'000'000);
    const std::string url = web->Url("/files/big"), copy = folder / "copy";
    qpiSetGlobalStreamSettings(1 << 20, "");
    QPIOBJ *got = nullptr, *sent = nullptr;
    for (int turn = 0; turn < 2; ++turn) {
        EndMaps();
        QPIOBJ* down = MakeMap({{.adapter = kHttp, .isInput = true, .command = "-url " + url}}, 1)[0];
        uint8_t flags = 0;
        time("curl down", [&] { RunCommand({"curl", "-s", "-o", copy, url}); });
        time("adapter down", [&] { EXPECT_EQ(Get(down, flags), 0) << RMGetLastError(); });
        qpiAdaptGetOutputStreamObject(down, &got);
    }
    QPIOBJ* up = MakeMap({{.adapter = kHttp, .command = "-method PUT -url " + url + "2", .onFailure = 2}}, 1)[0];
    qpiAdaptGetInputStreamObject(up, &sent);
    std::vector<char> piece(1 << 20);
    for (int count = 0; qpiStreamRead(got, piece.data(), static_cast<int>(piece.size()), &count) == 0 && count > 0;)
        qpiStreamWrite(sent, piece.data(), count);
    for (int turn = 0; turn < 2; ++turn) {
        uint8_t flags = 0;
        time("curl up", [&] { RunCommand({"curl", "-s", "-T", copy, url + "1"}); });
        time("adapter up", [&] { EXPECT_EQ(Put(up, flags), 0) << RMGetLastError(); });
    }
    EXPECT_EQ(std::filesystem::file_size(web->File("big2")), 1'000'000'000u);
}

}  // namespace
}  // namespace weft::test
