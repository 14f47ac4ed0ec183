// The adapter as the resource manager calls it, with real servers.

#include <gtest/gtest.h>

#include <memory>

#include "formats/calls/exit_param.h"
#include "host/blocks.h"
#include "host/export.h"
#include "host/texts.h"
#include "tests/adapters_ftp/ftp_server.h"

extern "C" {
WEFT_EXPORT int32_t GetFTP(EXITPARAM* call);
WEFT_EXPORT int32_t PutFTP(EXITPARAM* call);
WEFT_EXPORT int32_t ParseFTPCmd(EXITPARAM* call);
WEFT_EXPORT int32_t CompareFTPConn(EXITPARAM* call);
WEFT_EXPORT int32_t MakeFTPConn(EXITPARAM* call);
WEFT_EXPORT int32_t CheckFTPConn(EXITPARAM* call);
WEFT_EXPORT int32_t RMgr_Free(EXITPARAM* call);
}

namespace weft {
namespace {

using test::FtpServer;

class Ftp : public testing::Test {
  protected:
    Ftp() {
        call_.dwSize = EXITPARAM_SIZE;
        call_.lpszMapDirectory = map_.data();
        call_.wCommonTraceSwitch = 1;
        call_.uUnitSize = 1;
    }
    /// "code text: data"
    std::string Get(std::string command) {
        command += " -trace -v";
        call_.lpszCmdLine = command.data();
        GetFTP(&call_);
        return Outcome() + Data();
    }
    std::string Put(std::string command, std::string_view data) {
        command += " -trace -v";
        data_ = data;
        call_.lpszCmdLine = command.data();
        call_.lpDataToApp = data_.data();
        call_.dwToLen = uint32_t(data_.size());
        PutFTP(&call_);
        return Outcome();
    }
    std::string Outcome() const { return std::to_string(call_.nReturn) + " " + call_.szErrMsg; }
    std::string Data() {
        const Block data = Block::Adopt(std::exchange(call_.lpDataFromApp, nullptr));
        return data && call_.dwFromLen ? ": " + std::string(data.As<char>(), call_.dwFromLen) : "";
    }
    std::string Trace() { return ReadTextFile(folder_ / "ftpadapter.qtr").value_or("none"); }

    ScratchFolder folder_;
    std::string map_ = folder_ / "m.qmc", data_;
    EXITPARAM call_{};
};

TEST_F(Ftp, FilesComeAndGo) {
    FtpServer server = FtpServer::Open();
    ASSERT_TRUE(server);
    const auto Url = [&](const std::string& name) { return "-url ftp://" + server.Place(name); };
    server.Write("in/a.txt", "hello\n");
    EXPECT_EQ(Get(Url("in/a.txt") + " -keep s"), "0 OK: hello\n") << Trace();
    EXPECT_EQ(server.Content("in/a.txt"), "hello\n");
    EXPECT_EQ(Get(Url("in/a.txt")), "0 OK: hello\n");
    EXPECT_EQ(server.Content("in/a.txt"), "none");
    EXPECT_EQ(Get(Url("in/a.txt")), "-550 Failed to open file.");
    EXPECT_EQ(Put(Url("in/b.txt"), "data"), "0 OK") << Trace();
    EXPECT_EQ(server.Content("in/b.txt"), "data");
}

/// Maps that run as users run them, against the servers of this test.
TEST_F(Ftp, CardsAndRulesUseServers) {
    FtpServer server = FtpServer::Open();
    ASSERT_TRUE(server);
    std::string text = ReadTextFile(WEFT_CASE).value();
    const std::pair<std::string, std::string> places[] = {{"SERVER", server.Place("")}};
    for (const auto& [name, value] : places)
        for (size_t at = 0; (at = text.find(name, at)) != text.npos;) text.replace(at, name.size(), value);
    const std::string path = folder_ / "ftp.case";
    ASSERT_FALSE(WriteFileSafely(path, text));
    std::string output;
    ChildProcess maptest({WEFT_MAPTEST, path}, {.output = AppendTo(output), .joinsOutputs = true});
    EXPECT_EQ(maptest.Wait(), 0) << output;
}

}  // namespace
}  // namespace weft
