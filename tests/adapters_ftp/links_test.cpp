// Connections and URLs, with real SOCKS servers in between.

#include <gtest/gtest.h>

#include <array>
#include <thread>

#include "adapters/links/dial.h"
#include "adapters/links/link.h"
#include "adapters/links/tls_context.h"
#include "adapters/links/url_parts.h"
#include "host/threads.h"
#include "tests/support/client_socket.h"
#include "tests/support/test_server.h"

namespace weft::links {
namespace {

using namespace std::chrono_literals;

TEST(Urls, AreTakenApart) {
    const std::pair<const char*, const char*> cases[] = {
        {"//anna:geheim@h.de:2121/in/a@b.txt", "anna|geheim|h.de|2121|/in/a@b.txt"},
        {"//anna@h/", "anna|-|h|-|/"},
        {"//an@na:a:b@c@h", "an@na|a:b@c|h|-|-"},
        {"//[::1]:99999/x", "-|-|::1|99999|/x"},
        {"//[::1]", "-|-|::1|-|-"},
        {"h:21/x", "-|-|h|21|/x"},
        {"///x", "-|-|-|-|/x"},
        {"//:@h", "||h|-|-"},
        {"", "-|-|-|-|-"},
    };
    for (const auto& [url, expected] : cases) {
        const UrlParts parts = SplitInternetUrl(url);
        std::string text;
        for (const auto& part : {parts.user, parts.password, parts.host, parts.port, parts.path})
            text.append(part.value_or("-")).append("|");
        text.pop_back();
        EXPECT_EQ(text, expected) << url;
    }
    EXPECT_EQ(SplitInternetUrl("//h?m=a@b", "/?#").host, "h");
    EXPECT_EQ(SplitScheme("ftp://h:1").scheme, "ftp");
    EXPECT_EQ(SplitScheme("h/x").rest, "h/x");
    EXPECT_EQ(DecodeUrl("a%20b%2Fc%4g%%41%4"), "a b/c%4g%A%4");
}

TEST(SocksServers, HaveASchemeForTheLibrary) {
    const std::pair<const char*, const char*> cases[] = {
        {"h:1080", "socks5h://h:1080"},
        {"//u:p@h", "socks5h://u:p@h"},
        {"socks://h", "socks5h://h"},
        {"socks4a://h", "socks4a://h"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(SocksProxy(text), expected);
}

class Dialing : public testing::Test {
  protected:
    /// What arrives at a listener after the connection was made.
    std::string Reach(std::string host, std::string socksServer = {}) {
        Socket client =
            Dial({.host = std::move(host), .port = port_, .socksServer = std::move(socksServer), .limit = 9s}, trace_,
                 &failure_);
        if (!client) return "";
        Socket server = listener_.Accept(9s);
        EXPECT_TRUE(client.Write("hello", 9s));
        std::array<char, 5> text{};
        EXPECT_TRUE(test::ReadExactly(server, text.data(), text.size(), 9s));
        return {text.data(), text.size()};
    }

    adapters::TraceLog trace_;
    std::string failure_;
    Listener listener_{"127.0.0.1", 0};  // "localhost" may be ::1 first, where nobody listens
    std::string port_ = std::to_string(listener_.Port());
};

TEST_F(Dialing, FindsTheAddressThatAnswers) {
    EXPECT_EQ(Reach("localhost"), "hello") << failure_;
    EXPECT_EQ(Reach("[127.0.0.1]"), "hello") << failure_;
    for (const char* host : {"", "127.0.0.1/x", "no such host", "a@127.0.0.1"}) {
        failure_.clear();
        EXPECT_EQ(Reach(host), "");
        EXPECT_NE(failure_, "") << host;
    }
    port_ = "65536";
    EXPECT_EQ(Reach("127.0.0.1"), "");
    EXPECT_EQ(failure_, "Couldn't locate port number.");
}

TEST_F(Dialing, GoesThroughSocksServers) {
    const test::TestServer socks([](uint16_t port) {
        return std::vector<std::string>{"microsocks", "-i", "127.0.0.1", "-p", std::to_string(port),
                                        "-u",         "u",  "-P",        "p"};
    });
    ASSERT_TRUE(socks);
    EXPECT_EQ(Reach("127.0.0.1", "//u:p@127.0.0.1:" + socks.PortText()), "hello") << failure_;
    EXPECT_EQ(Reach("127.0.0.1", "//u:wrong@127.0.0.1:" + socks.PortText()), "");
    EXPECT_EQ(failure_.find("wrong"), failure_.npos);
}

TEST_F(Dialing, EndsWhenItsTimeIsUp) {
    // A listener that takes nobody: the system connects as many as it queues, the SOCKS answer never comes.
    Socket client =
        Dial({.host = "h", .port = "1", .socksServer = "127.0.0.1:" + port_, .limit = 100ms}, trace_, &failure_);
    EXPECT_FALSE(client);
    EXPECT_NE(failure_, "");
}

/// Not that of a wait in between.
TEST_F(Dialing, SlowServersAreBlamedForTheRightReason) {
    std::thread server([this] {
        Socket client = listener_.Accept(9s);
        Sleep(400ms);
        client.Write("I speak no TLS.", 9s);
        std::array<char, 4096> rest;
        while (client.Read(rest.data(), rest.size(), 9s).value_or(0) > 0) {
        }
    });
    Link link(Dial({.host = "127.0.0.1", .port = port_, .limit = 9s}, trace_, &failure_));
    link.SetLimit(9s);
    EXPECT_FALSE(link.StartTls(TlsContext({}, trace_), "127.0.0.1", trace_, nullptr, &failure_));
    EXPECT_NE(failure_.find("wrong version number"), failure_.npos) << failure_;
    server.join();
}

}  // namespace
}  // namespace weft::links
