// The adapter with real servers, through the resource manager.

#include <gtest/gtest.h>

#include <algorithm>

#include "tests/adapters_http/web_server.h"
#include "tests/resourcehub/adapter_bench.h"

namespace weft::test {
namespace {

constexpr uint16_t kHttp = 100;

class Http : public AdapterBench {
  protected:
    static void SetUpTestSuite() { web = std::make_unique<WebServer>(); }
    static void TearDownTestSuite() { web.reset(); }
    Http() { Open(); }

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
    for (size_t at; (at = text.find("@WEB@")) != std::string::npos;) text.replace(at, 5, web->Url(""));
    ASSERT_FALSE(WriteFileSafely(folder / "http.case", text));
    std::string output;
    EXPECT_EQ(RunCommand({WEFT_MAPTEST, folder / "http.case"}, {.output = &output}), 0) << output;
    EXPECT_EQ(ReadTextFile(web->File("shout")).value_or("none"), "ONE\nTWO\n");
}

TEST_F(Http, Answers) {
    const std::pair<std::string, Outcome> cases[] = {
        {"/nothing", {0, ""}},
        {"/unchanged", {-304, "304 Not Modified"}},
        {"/unchanged -ignore 304", {0, ""}},
        {"/bad", {-500, "500 Internal Server Error"}},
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

}  // namespace
}  // namespace weft::test
