// The adapter as the resource manager calls it, with real servers.

#include <gtest/gtest.h>

#include <fstream>
#include <memory>
#include <thread>

#include "formats/calls/exit_param.h"
#include "formats/charsets.h"
#include "formats/sealed_values.h"
#include "host/blocks.h"
#include "host/export.h"
#include "host/notices.h"
#include "host/remarks.h"
#include "host/texts.h"
#include "host/threads.h"
#include "tests/adapters_ftp/ftp_server.h"
#include "tests/adapters_ftp/scripted_server.h"

extern "C" {
// Each entry point gets one record, with the options going in and the outcome coming back. The
// tests look at nReturn and szErrMsg in that record, not at the number the function returns.
WEFT_EXPORT int32_t GetFTP(EXITPARAM* call);
WEFT_EXPORT int32_t PutFTP(EXITPARAM* call);
WEFT_EXPORT int32_t ParseFTPCmd(EXITPARAM* call);
WEFT_EXPORT int32_t CompareFTPConn(EXITPARAM* call);
WEFT_EXPORT int32_t MakeFTPConn(EXITPARAM* call);
WEFT_EXPORT int32_t CheckFTPConn(EXITPARAM* call);
WEFT_EXPORT int32_t RMgr_Free(EXITPARAM* call);
WEFT_EXPORT int32_t ListFTPFolder(EXITPARAM* call);
}

namespace weft {
namespace {

using test::FtpServer;
using test::ScriptedServer;
using test::TestServer;

// One record serves all calls of a test, so what a test sets in call_, such as uUnitSize or
// bRollback, holds for later calls until it is set again.
class Ftp : public testing::Test {
  protected:
    Ftp() {
        call_.dwSize = EXITPARAM_SIZE;
        // Relative names in the options, such as "-ca right.pem", and the trace are found in the
        // folder of this path.
        call_.lpszMapDirectory = map_.data();
        call_.wCommonTraceSwitch = 1;
        // One file for each call. Tests that want all files that match set 0.
        call_.uUnitSize = 1;
    }
    /// "code text: data"
    std::string Get(std::string command) {
        // The command is a local copy, so lpszCmdLine is good only until this function returns.
        command += " -trace -v";
        call_.lpszCmdLine = command.data();
        GetFTP(&call_);
        return Outcome() + Data();
    }
    std::string Put(std::string command, std::string_view data) {
        command += " -trace -v";
        // Kept in the fixture, so lpDataToApp still points to something when the outcome of the
        // map is told in a later call.
        data_ = data;
        call_.lpszCmdLine = command.data();
        call_.lpDataToApp = data_.data();
        call_.dwToLen = static_cast<uint32_t>(data_.size());
        PutFTP(&call_);
        return Outcome();
    }
    std::string Outcome() const { return std::to_string(call_.nReturn) + " " + call_.szErrMsg; }
    std::string Data() {
        // Takes the block over and clears the pointer in the record, so the block has one owner
        // and the next call does not find old data.
        const Block data = Block::Adopt(std::exchange(call_.lpDataFromApp, nullptr));
        // The length comes from the record because data may hold zero bytes. Without data nothing
        // is added, not even the colon, hence the plain "0 OK" in many expectations.
        return data && call_.dwFromLen ? ": " + std::string(data.As<char>(), call_.dwFromLen) : "";
    }
    /// NAME.pem and NAME.key.
    void MakeCertificate(const std::string& name, const std::string& owner) {
        EXPECT_EQ(RunCommand({"openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", "/CN=" + name,
                              "-addext", "subjectAltName=" + owner, "-keyout", folder_ / (name + ".key"), "-out",
                              folder_ / (name + ".pem")}),
                  0);
    }
    std::string Trace() { return ReadTextFile(folder_ / "ftpadapter.qtr").value_or("none"); }

    // Has to stand before map_, whose initial value is made from it.
    ScratchFolder folder_;
    std::string map_ = folder_ / "m.qmc", data_;
    EXITPARAM call_{};
};

/// A run as the resource manager prepares it.
class PreparedRun {
  public:
    // The record points into command_, and the destructor hands it to RMgr_Free, so a PreparedRun
    // must not be copied.
    PreparedRun(std::string command, uint32_t unit) : command_(std::move(command)) {
        record.dwSize = EXITPARAM_SIZE;
        record.lpszCmdLine = command_.data();
        record.uUnitSize = unit;
        record.uRetryCount = 2;
        record.bSource = 1;
        ParseFTPCmd(&record);
        EXPECT_EQ(record.nReturn, 0) << record.szErrMsg;
    }
    ~PreparedRun() { RMgr_Free(&record); }
    // CompareFTPConn sees this run's record with the other run's lpAdaptParms in it, and 1 means
    // that the session fits. The own pointer is put back afterwards, so that each run frees what
    // is its own, and nReturn is cleared for the next call.
    bool MayUse(const PreparedRun& other) {
        void* const own = std::exchange(record.lpAdaptParms, other.record.lpAdaptParms);
        CompareFTPConn(&record);
        record.lpAdaptParms = own;
        return std::exchange(record.nReturn, 0) == 1;
    }
    // Gives all data if there are any, otherwise the first two characters of the message: "OK", or
    // "12" from a message that begins with 127.0.0.1.
    std::string Call(int32_t (*entry)(EXITPARAM*)) {
        entry(&record);
        const Block data = Block::Adopt(std::exchange(record.lpDataFromApp, nullptr));
        return std::to_string(record.nReturn) + " " +
               std::string(data ? data.As<char>() : record.szErrMsg, data ? record.dwFromLen : 2);
    }
    EXITPARAM record{};

  private:
    std::string command_;
};

TEST_F(Ftp, FilesComeAndGo) {
    FtpServer server = FtpServer::WithLogin();
    ASSERT_TRUE(server);
    const std::string url = " -url ftp://anna:geheim@" + server.Place("in");
    server.Write("in/a.txt", "one\ntwo and more\n\n");
    server.Write("in/b b.txt", "b");
    // With type=A5 each line becomes a record of five characters, cut or filled with blanks:
    // "one", "two and more" and the empty line give "one  ", "two a" and five blanks. A colon and
    // 21 put the character with that hexadecimal code, "!", behind each record.
    const std::pair<std::string, std::string> reads[] = {
        {url + "/a.txt", "0 OK: one\ntwo and more\n\n"},
        {url + "/a.txt -port", "0 OK: one\ntwo and more\n\n"},
        {"-user anna -pass geheim -url ftp://" + server.Place("in/a.txt"), "0 OK: one\ntwo and more\n\n"},
        {url + "/a.txt;type=A", "0 OK: one\r\ntwo and more\r\n\r\n"},
        {url + "/a.txt;type=A5!", "0 OK: one  two a     "},
        {url + "/a.txt;type=A5:21", "0 OK: one  !two a!     !"},
        {url + "/;type=D1", "0 OK: a.txt\r\nb b.txt\r\n"},
        {url + "/b b.txt", "-120 No option takes 'b.txt'. Values with blanks stand in quotes: \"a b\""},
        {url + "/a.txt -moev /done/", "-120 There is no option -moev, but -move"},
        {url + "/b%20b.txt", "0 OK: b"},
        {url + "/no%20ne", "-550 127.0.0.1/in/no ne: No such file or directory."},
        {url + "/none -ignore 226:550", "0 OK"},
        {url + "/a%0D%0ADELE%20a.txt", "-1 A command cannot hold the end of a line: RETR a??DELE a.txt"},
        {url + "/a.txt -ls x", "-107 Invalid_ls_option"},
        {url + "/a.txt -sproto TLSv9", "-102 Invalid_SSL_protocol."},
        {url + "/a.txt -str some", "-103 Invalid_SSL_algorithm_strength."},
        {url + "/a.txt -move", "-109 Move_option_value_is_missing"},
        {"-type I", "-101 No_URL_was_specified"},
    };
    // The option -keep s leaves the file on the server for the next row; without it a read deletes
    // the file, as the two lines below show.
    for (const auto& [command, outcome] : reads) EXPECT_EQ(Get(command + " -keep s"), outcome) << command << Trace();
    EXPECT_EQ(Get(url + "/a.txt"), "0 OK: one\ntwo and more\n\n");
    EXPECT_EQ(server.Content("in/a.txt"), "none");

    // Names that would stand for others, were they not encoded.
    server.Write("in/*.txt", "star");
    // Sent as it stands, this name could be taken for an option of a listing.
    server.Write("in/-l", "dash");
    EXPECT_EQ(Get(url + "/%2A.txt"), "0 OK: star");
    EXPECT_EQ(Get(url + "/-l"), "0 OK: dash");
    // If %2A had been used as a pattern, "b b.txt" would have been read and deleted as well.
    EXPECT_EQ(server.Content("in/b b.txt"), "b");

    const std::string text = "one\ntwo and more\n";
    // The rows build on each other: the file is written, replaced, and then appended to twice,
    // which makes three times the text, before type=A replaces it again. In the last row the
    // sealed name is taken literally, so neither its %20 nor its ;type=A has a meaning.
    const std::tuple<std::string, std::string, std::string> writes[] = {
        {url + "/c", "in/c", text},
        {url + "/c -port", "in/c", text},
        {url + "/c -append", "in/c", text + text},
        {url + "/c;type=I+", "in/c", text + text + text},
        {url + "/c;type=A", "in/c", text},
        {url + "/c;type=A5", "in/c", "one\ntwo a\n"},
        {url + "/c -stage up.tmp", "in/c", text},
        {url + "/c -stage", "in/c", text},
        {url + "/new/er/c -mkd", "in/new/er/c", text},
        {url + "/" + Sealed("50%20off #1*;type=A"), "in/50%20off #1*;type=A", text},
    };
    for (const auto& [command, name, content] : writes) {
        EXPECT_EQ(Put(command, text), "0 OK") << command << Trace();
        EXPECT_EQ(server.Content(name), content) << command << Trace();
    }
    // The data went to the staging name first, and that name is gone once the file has its final
    // one.
    EXPECT_EQ(server.Content("in/up.tmp"), "none");
    // A mark that tells the character set belongs to the beginning of a file.
    call_.wCharset = kConverterUtf16;
    // The literal is in two parts because "\xFEa" would be read as one longer hexadecimal number.
    // The length of 4 is given because the text holds a zero byte.
    const std::string marked(
        "\xFF\xFE"
        "a\0",
        4);
    for (const char* append : {"/wide;type=I+", "/wide;type=I+", "/wide;type=A+"})
        EXPECT_EQ(Put(url + append, marked), "0 OK") << Trace();
    // Three writes of four bytes leave eight: the mark and "a" from the first one, then "a" twice
    // more without the mark.
    EXPECT_EQ(server.Content("in/wide"), marked + std::string("a\0a\0", 4)) << Trace();
    // With the shorter size wCharset must not be looked at, although its value is still set. The
    // adapter then cannot know the mark for what it is and sends all four bytes.
    call_.dwSize = EXITPARAM_BASE_SIZE;  // the record ends in front of the character set
    EXPECT_EQ(Put(url + "/wide;type=I+", marked), "0 OK") << Trace();
    EXPECT_EQ(server.Content("in/wide"), marked + std::string("a\0a\0", 4) + marked) << Trace();
    call_.dwSize = EXITPARAM_SIZE;
    call_.wCharset = 0;
    // The folder "newer" does not exist, and it is not made without -mkd.
    EXPECT_EQ(Put(url + "/newer/c", text), "-550 127.0.0.1/in/newer/c: No such file or directory.");
    // The password is part of the address in these commands, but must not get into the trace.
    EXPECT_EQ(Trace().find("geheim"), std::string::npos) << Trace();
}

TEST_F(Ftp, SeveralFilesAreOneUnit) {
    FtpServer server = FtpServer::Open();
    ASSERT_TRUE(server);
    const std::string url = " -url ftp://" + server.Place("in/*.txt");
    const auto fill = [&] {
        for (const char* name : {"1", "2", "3", "4", "5"}) server.Write("in/" + std::string(name) + ".txt", name);
    };
    fill();
    // The card sets no limit here, so -qty 4 alone decides that the fifth file is left.
    call_.uUnitSize = 0;
    EXPECT_EQ(Get(url + " -keep s -qty 4"), "0 OK: 1234") << Trace();
    EXPECT_EQ(call_.dwRecords, 4u);
    // Lists of names have folders, too.
    std::filesystem::remove(server.Path("in/3.txt"));
    // A folder whose name fits the pattern must be passed over and must not count: of 1, 2, 4 and
    // 5 the unit of three takes the first three.
    std::filesystem::create_directory(server.Path("in/3.txt"));
    // bBurst goes in as 3, so that the 0 expected below can only come from the adapter.
    call_.uUnitSize = call_.bBurst = 3;
    EXPECT_EQ(Get(url), "0 OK: 124") << Trace();
    EXPECT_EQ(call_.dwRecords, 3u);
    EXPECT_EQ(call_.bBurst, 0);
    call_.uUnitSize = 0;
    // The folder has to go before fill can write a file of that name.
    std::filesystem::remove(server.Path("in/3.txt"));
    fill();
    // The target is relative to the folder of the files: from in/, ../done/ leads to done/ beside
    // it, which -mkd creates.
    EXPECT_EQ(Get(url + " -move ../done/ -mkd"), "0 OK: 12345") << Trace();
    EXPECT_EQ(server.Content("done/5.txt"), "5");
    EXPECT_EQ(Get(url), "0 OK") << Trace();
    // Without retries a pattern that fits nothing is a plain success. With a retry count it has a
    // message of its own, while a listing with type=D stays "0 OK".
    call_.uRetryCount = 1;
    EXPECT_NE(Get(url).find("/in/*.txt: The FTP server success status code was overr"), std::string::npos) << Trace();
    EXPECT_EQ(Get(url + ";type=D"), "0 OK") << Trace();
}

TEST_F(Ftp, ServersNeedNotKnowPatterns) {
    FtpServer server = FtpServer::WithLogin();
    ASSERT_TRUE(server);
    const std::string url = "-url ftp://anna:geheim@" + server.Place("in/");
    for (const char* name : {"a 1.csv", "b.CSV", "c.csv.old", ".d.csv", "e.csv"})
        server.Write("in/" + std::string(name), name);
    call_.uUnitSize = 0;
    // Each file holds its own name, so the data tell which were read. The match respects case,
    // covers the whole name and leaves out names that begin with a dot: b.CSV, c.csv.old and
    // .d.csv stay.
    EXPECT_EQ(Get(url + "*.csv"), "0 OK: a 1.csve.csv") << Trace();
    EXPECT_EQ(Get(url + "*.csv"), "0 OK") << Trace();
    // Braces are not a pattern here but part of a name, and there is no such name.
    EXPECT_EQ(Get(url + "{a,b}*"), "-550 127.0.0.1/in/{a,b}*: No such folder.");
    EXPECT_EQ(Get(url + "c.csv"), "-550 127.0.0.1/in/c.csv: No such folder.");
    EXPECT_EQ(Get(url + "c.csv.old"), "0 OK: c.csv.old") << Trace();
}

TEST_F(Ftp, WhatIsMissingIsTold) {
    FtpServer server = FtpServer::Open("deny_file={*closed*}\n");
    ASSERT_TRUE(server);
    const std::string url = "-url ftp://" + server.Place("in");
    for (const char* name : {"a", "b", "closed1", "closed2", "d/x", "e"}) server.Write("in/" + std::string(name), name);
    call_.uUnitSize = 0;
    // The files that can be read are delivered with the warning code 1, and the others are named.
    // The folder "d" fits the pattern too, but is not reported as missing.
    EXPECT_EQ(Get(url + "/*"), "1 Not read: closed1, closed2 (Permission denied.): abe") << Trace();
    // What was delivered is deleted, and what could not be read stays.
    EXPECT_EQ(server.Content("in/e") + server.Content("in/closed1"), "noneclosed1");
    // Now only the closed files are left. Without any data the warning becomes the server's error.
    EXPECT_EQ(Get(url + "/*"), "-550 Not read: closed1, closed2 (Permission denied.)");
    EXPECT_EQ(Get(url + "/* -ignore 550"), "0 OK");

    // The message has the path without host, port and leading slash, so everything up to the first
    // slash is cut off.
    const std::string path = server.Place("in/typo.csv");
    EXPECT_EQ(Get(url + "/typo.csv"), "1 " + path.substr(path.find('/') + 1) + " is not on the server.");
    EXPECT_EQ(Get(url + "/typo.csv -ignore 550"), "0 OK");
    // The brackets could be a pattern. When nothing fits, the name is reported as it was written.
    EXPECT_NE(Get(url + "/typo[1].csv").find("typo[1].csv is not on the server."), std::string::npos);
    std::filesystem::create_directory(server.Path("in/empty"));
    // An empty folder is not a missing file, so there is no warning.
    EXPECT_EQ(Get(url + "/empty"), "0 OK");

    // Names that do not fit into the message are counted.
    for (int i = 10; i < 40; ++i) server.Write("in/closed" + std::to_string(i), "x");
    server.Write("in/a", "a");
    // Thirty more files make 32 closed ones: five are named, and 27 are counted.
    EXPECT_EQ(Get(url + "/*"),
              "1 Not read: closed1, closed10, closed11, closed12, closed13 and 27 more (Permission denied.): a");
}

TEST_F(Ftp, FoldersAreListed) {
    // Two kinds of servers, whose listings have to give the same result.
    FtpServer plain = FtpServer::Open(), modern = FtpServer::WithLogin();
    ASSERT_TRUE(plain && modern);
    for (FtpServer* server : {&plain, &modern})
        for (const char* name : {"in/a b", "in/d/x", "in/e"}) server->Write(name, "x");
    const auto names = [&](std::string command) {
        call_.lpszCmdLine = command.data();
        ListFTPFolder(&call_);
        return Outcome() + Data();
    };
    // The slash at the end makes no difference. Folders get a slash in the result, so "d/" can be
    // told from the file "e".
    for (const std::string& url :
         {"ftp://" + plain.Place("in/"), "ftp://" + plain.Place("in"), "ftp://anna:geheim@" + modern.Place("in/")})
        EXPECT_EQ(names("-url " + url), "0 OK: a b\nd/\ne\n");
    EXPECT_EQ(names("-url ftp://" + plain.Place("none")),
              "-550 127.0.0.1" + plain.Path("none") + ": Failed to change directory.");
}

TEST_F(Ftp, AFileThatStaysOnTheServerIsTold) {
    // This line comes behind the YES for the same setting in FtpServer::Open and replaces it, so
    // files can be read but not deleted.
    FtpServer server = FtpServer::Open("anon_other_write_enable=NO\n");
    ASSERT_TRUE(server);
    server.Write("ro.txt", "text");
    const std::string url = "-url ftp://" + server.Place("ro.txt");
    // The data have been read and are delivered; that the file stays, and would be read again next
    // time, is a warning.
    EXPECT_EQ(Get(url), "1 Not deleted: ro.txt (Permission denied.): text") << Trace();
    EXPECT_EQ(Get(url + " -keep s"), "0 OK: text");
}

/// A map that fails on warnings would lose the data of those that are gone.
TEST_F(Ftp, NothingFailsOnceAFileIsDeleted) {
    FtpServer server = FtpServer::WithLogin();
    ASSERT_TRUE(server);
    // name + 3 skips "in/", so the file in/hold holds "hold".
    for (const char* name : {"in/1", "in/hold", "in/part", "in/z"}) server.Write(name, name + 3);
    call_.uUnitSize = 0;
    // The server refuses to delete "hold", but "1" is gone by then. Code 1 would make some maps
    // fail and lose the data of "1", so the outcome is 0, unlike for the single file in the test
    // before.
    EXPECT_EQ(Get("-url ftp://anna:geheim@" + server.Place("in/")), "0 OK: 1holdpartz") << Trace();
    for (const char* name : {"in/1", "in/hold", "in/part", "in/z"})
        EXPECT_EQ(FileExists(server.Path(name)), std::string_view(name) == "in/hold") << name;
}

TEST_F(Ftp, BrokenTransfersGoOn) {
    FtpServer server = FtpServer::WithLogin();
    ASSERT_TRUE(server);
    const std::string url = " -url ftp://anna:geheim@" + server.Place("");
    std::string much(3'000'000, 'x');
    // Every seventh byte differs from its neighbours: 'a' at 0, 'h' at 7, 'o' at 14. Data that go
    // on at a wrong place are thus seen, which they would not be in a text of equal bytes.
    for (size_t i = 0; i < much.size(); i += 7) much[i] = static_cast<char>('a' + i % 26);
    call_.uRetryCount = 2;
    for (const std::string name : {"break", "drop"}) {
        EXPECT_EQ(Put(url + name + "1", much), "0 OK") << Trace();
        // Compared within EXPECT_TRUE, so that a failure does not print three million characters.
        EXPECT_TRUE(server.Content(name + "1") == much);
        EXPECT_NE(Trace().find("Restart successful"), std::string::npos) << Trace();
        server.Write(name + "2", much);
        EXPECT_TRUE(Get(url + name + "2") == "0 OK: " + much) << Trace();
        EXPECT_NE(Trace().find("Restart successful"), std::string::npos) << Trace();
    }
    server.Write("refuse1", "yesterday's");
    // The file of yesterday has 11 bytes. If the second attempt went on behind them instead of
    // starting anew, the old beginning would stay in front of today's text.
    EXPECT_EQ(Put(url + "refuse1", "today's, and longer"), "0 OK") << Trace();
    EXPECT_EQ(server.Content("refuse1"), "today's, and longer");
    server.Write("swap", much);
    // The file is exchanged while it is read. What came of the first one must be dropped, because
    // going on in the second would join parts of both.
    EXPECT_TRUE(Get(url + "swap") == "0 OK: " + std::string(1'000'000, 'y')) << "no mixture of two files" << Trace();
    // A session that others may use is opened again, too.
    PreparedRun prepared(url.substr(1) + "drop3", 1);
    prepared.record.lpDataToApp = much.data();
    prepared.record.dwToLen = static_cast<uint32_t>(much.size());
    EXPECT_EQ(prepared.Call(MakeFTPConn), "0 OK");
    EXPECT_EQ(prepared.Call(PutFTP), "0 OK");
    EXPECT_TRUE(server.Content("drop3") == much);

    // With a count of 1 the first break is final, where 2 allowed another attempt.
    call_.uRetryCount = 1;
    server.Write("break3", much);
    EXPECT_EQ(Get(url + "break3"), "-426 127.0.0.1/break3: The transfer broke off.");
    EXPECT_EQ(Put(url + "break4", much + much + much), "-426 127.0.0.1/break4: The transfer broke off.") << Trace();
    // A file that was not read to its end must not be deleted.
    EXPECT_TRUE(server.Content("break3") == much);
    // The others come, as long as the session lives.
    for (const char* name : {"in/1", "in/break5", "in/drop5", "in/e"})
        server.Write(name, name[3] == '1' || name[3] == 'e' ? name : much);
    call_.uUnitSize = 0;
    // "break5" loses its transfer and the session goes on; "drop5" loses the session, so "e" is
    // not read either, although nothing is wrong with it. What came before is still delivered.
    EXPECT_EQ(Get(url + "in/"), "1 Not read: break5, drop5, e (The transfer broke off.): in/1") << Trace();
}

TEST_F(Ftp, FilesThatGrowAreReadWholeOrStay) {
    FtpServer server = FtpServer::WithLogin(), greenwich = FtpServer::Open();
    ASSERT_TRUE(server && greenwich);
    const std::string url = "-url ftp://anna:geheim@" + server.Place("in/");
    // The sender appends the digits 0, 1, 2 and so on, one every half second, while the file is
    // being read. The thread uses the parameters of this call by reference, so it has to be joined
    // before the return.
    const auto growDuring = [&](FtpServer& server, const std::string& command, int pieces) {
        server.Write("in/slow", "");
        std::thread sender([&] {
            for (int i = 0; i < pieces; ++i) {
                std::ofstream(server.Path("in/slow"), std::ios::app) << i;
                Sleep(std::chrono::milliseconds(500));
            }
        });
        // Gives the sender time for its first digit, so that the read finds a file that has just
        // been changed.
        Sleep(std::chrono::milliseconds(100));
        const std::string outcome = Get(command);
        sender.join();
        return outcome;
    };
    call_.uUnitSize = 0;
    EXPECT_EQ(growDuring(greenwich, "-url ftp://" + greenwich.Place("in/"), 3), "0 OK: 012") << Trace();
    EXPECT_EQ(growDuring(server, url, 3), "0 OK: 012") << Trace();
    EXPECT_EQ(server.Content("in/slow"), "none");
    server.Write("in/whole", "text");
    // Seven pieces take over three seconds, longer than the timeout of one. The file that still
    // grows is left alone and named, while "whole" is read and deleted.
    EXPECT_EQ(growDuring(server, url + " -timeout 1", 7), "1 Not read: slow (It is still being written.): text")
        << Trace();
    EXPECT_EQ(server.Content("in/slow") + server.Content("in/whole"), "0123456none");

    // Its sender has not begun, or has nothing to say.
    server.Write("in/late", "");
    EXPECT_EQ(Get(url), "0 OK: 0123456");
    // The first name stands for an empty file that is still there, the second for one that is
    // gone: in a folder, an empty file is left for its sender.
    EXPECT_EQ(server.Content("in/late") + server.Content("in/slow"), "none");
    // Asked for by its own name, the empty file is taken as it is and deleted.
    EXPECT_EQ(Get(url + "late"), "0 OK");
    EXPECT_EQ(server.Content("in/late"), "none");
    server.Write("in/slow", "0123456");

    // While the map runs.
    for (const std::string option : {"", " -move ../done"}) {
        server.Rest("in/slow");
        // The read now leaves the file in place until a second call tells how the map ended.
        call_.bRollback = 1;
        EXPECT_EQ(Get(url + option), "0 OK: 0123456");
        // "another" has seven characters, as many as "0123456", so the size does not give the
        // change away.
        std::ofstream(server.Path("in/slow")) << "another";
        // The second call for the same read: the map has succeeded, and the file would be deleted
        // or moved now. It is no longer the one that was read, so it stays, and a warning says so.
        GetFTP(&call_);
        const std::string what = option.empty() ? "deleted" : "moved";
        EXPECT_EQ(Outcome(), "1 Not " + what + ": slow (It has changed since it was read.)") << Trace();
        EXPECT_EQ(server.Content("in/slow"), "another");
        // Marks the next Get as a new read instead of the end of this one.
        call_.bCleanup = 0;
        server.Write("in/slow", "0123456");
    }
}

TEST_F(Ftp, WhatSeemsNewIsWaitedForOnce) {
    FtpServer server = FtpServer::Open();  // as if its clock were ahead
    ASSERT_TRUE(server);
    for (const char* name : {"in/1", "in/2", "in/3", "in/4", "in/5"}) {
        server.Write(name, name);
        // Two minutes ahead, all five files seem to have been written just now, although they are
        // at rest.
        std::filesystem::last_write_time(server.Path(name),
                                         std::filesystem::file_time_type::clock::now() + std::chrono::minutes(2));
    }
    call_.uUnitSize = 0;
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(Get("-url ftp://" + server.Place("in/")), "0 OK: in/1in/2in/3in/4in/5") << Trace();
    // The limit is for all five files together; a wait for each of them would add up.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(9));
}

TEST_F(Ftp, SilentServersAreNotWaitedForTooLong) {
    // Takes connections at the system's level, but nobody ever sends data on them.
    Listener data("127.0.0.1", 0);
    // PASV tells a port in two bytes: 40000 would be 156 and 64, since 156 * 256 + 64 = 40000. The
    // address is not the one where `data` listens, so the client reaches it only by using the host
    // it is already connected to.
    const std::string place =  // in its own network
        "227 (10,0,0,5," + std::to_string(data.Port() >> 8) + "," + std::to_string(data.Port() & 0xFF) + ")";
    const auto get = [&](const std::string& timeout) {
        ScriptedServer server({{"", "220"}, {"USER", "230 in"}, {"PASV", place}, {"RETR", "150 go"}});
        return Ftp::Get("-url ftp://u:p@127.0.0.1:" + server.PortText() + "/a -timeout " + timeout);
    };
    EXPECT_EQ(get("1"), "-1 Operation has timed out.") << Trace();
    // Silent before the login, in it, behind the data; or with ever more of the same.
    const std::string endless(17 << 20, 'x');
    // The replies are looked up by command, with "" for the greeting. An empty reply stands for
    // silence; in the third case the server agrees to encrypt and then never begins.
    const std::tuple<std::map<std::string, std::string>, const char*, const char*> cases[] = {
        {{{"", ""}, {"USER", ""}}, "ftp", "Operation has timed out."},
        {{{"", "220"}, {"USER", ""}}, "ftp", "Operation has timed out."},
        {{{"", "220"}, {"AUTH", "234"}}, "ftps", "The SSL handshake"},
        {{{"", endless}}, "ftp", "The server's reply does not end."},
    };
    for (const auto& [replies, scheme, why] : cases) {
        ScriptedServer server(replies);
        const auto begin = std::chrono::steady_clock::now();
        const std::string url = scheme + ("://u:p@127.0.0.1:" + server.PortText());
        // Position 3 is right behind "-1 ", so the message has to begin with the expected words.
        EXPECT_EQ(Ftp::Get("-url " + url + "/a -timeout 1").find(why), 3u) << Trace();
        EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(3)) << why;
    }
    // The program is to end.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    SetPumpHook([end] { return std::chrono::steady_clock::now() < end; });
    EXPECT_EQ(get("300"), "-1 The wait for the server was ended.") << Trace();
    // The hook would otherwise stay in force for the tests that follow.
    SetPumpHook(nullptr);
}

TEST_F(Ftp, EncryptedServersProveWhoTheyAre) {
    // "right" names the address under which the servers are reached; "other" names another host,
    // so it fails even where it is trusted.
    MakeCertificate("right", "IP:127.0.0.1");
    MakeCertificate("other", "DNS:example.com");
    const auto settings = [&](const std::string& name) {
        return "ssl_enable=YES\nallow_anon_ssl=YES\nforce_anon_logins_ssl=YES\nforce_anon_data_ssl=YES\n"
               "ssl_ciphers=HIGH\nrequire_ssl_reuse=YES\nrsa_cert_file=" +
               (folder_ / (name + ".pem")) + "\nrsa_private_key_file=" + (folder_ / (name + ".key")) + "\n";
    };
    FtpServer isExplicit = FtpServer::Open(settings("right")), isOther = FtpServer::Open(settings("other"));
    FtpServer isImplicit = FtpServer::Open(settings("right") + "implicit_ssl=YES\n");
    FtpServer isStrict = FtpServer::Open(settings("right") + "require_cert=YES\n");
    ASSERT_TRUE(isExplicit && isImplicit && isOther && isStrict);
    const std::string much(1'000'000, 'x');
    const std::tuple<FtpServer&, std::string, std::string> good[] = {
        {isExplicit, " -ca right.pem", "a"},
        {isExplicit, " -ca right.pem -sproto TLSv1 -str weak", "b"},
        {isImplicit, " -ca right.pem -implicit", "c"},
        {isImplicit, " -ca right.pem -gxs -str STRONG", "d"},
    };
    for (const auto& [server, options, name] : good) {
        const std::string command = "-url ftps://" + server.Place(name) + options;
        EXPECT_EQ(Put(command, much), "0 OK") << Trace();
        EXPECT_TRUE(server.Content(name) == much);
        // The file has just been written, and Get would wait for it to come to rest.
        server.Rest(name);
        EXPECT_TRUE(Get(command) == "0 OK: " + much) << Trace();
    }
    // Two things are checked: whether -ca vouches for the certificate, and whether it belongs to
    // this address. The third row passes the first check and fails the second.
    const std::tuple<FtpServer&, std::string, std::string> bad[] = {
        {isExplicit, "", "self-signed certificate"},
        {isExplicit, " -ca other.pem", "self-signed certificate"},
        {isOther, " -ca other.pem", "IP address mismatch"},
        {isImplicit, " -implicit", "self-signed certificate"},
    };
    for (const auto& [server, options, reason] : bad) {
        EXPECT_EQ(Put("-url ftps://" + server.Place("e") + options, "text"),
                  "-1 The certificate of '127.0.0.1' was refused: " + reason + ".");
        // The certificate has to be judged before the login, so a refused server never gets to see
        // the password.
        EXPECT_EQ(Trace().find("PASS"), std::string::npos) << Trace();
        EXPECT_EQ(server.Content("e"), "none");
    }
    // This server wants a certificate from the client as well, and the command has none.
    const std::string unknown = Get("-url ftps://" + isStrict.Place("a") + " -ca right.pem");
    EXPECT_NE(unknown.find("certificate required"), unknown.npos) << unknown;
    EXPECT_EQ(Get("-url ftps://" + isExplicit.Place("a") + " -sproto SSLv3"),
              "-99 SSL init failed. SSL 2 and SSL 3 are not supported any more.");
    EXPECT_EQ(Get("-url ftps://" + isExplicit.Place("a") + " -ca none.pem"),
              "-99 SSL init failed. none.pem is missing.");
}

TEST_F(Ftp, LongAddressesHaveTheirOwnCommands) {
    // The listener is only a probe: without the address ::1 there is nothing to test.
    if (!Listener("::1", 0)) GTEST_SKIP() << "this machine has no IPv6";
    // The server listens on IPv4 or on IPv6, so the listen=YES of FtpServer::Open has to be taken
    // back.
    FtpServer server = FtpServer::Open("listen=NO\nlisten_ipv6=YES\n");
    ASSERT_TRUE(server);
    std::string url = "-url ftp://" + server.Place("a");
    url.replace(url.find("127.0.0.1"), 9, "[::1]");
    EXPECT_EQ(Put(url, "text"), "0 OK") << Trace();
    EXPECT_NE(Trace().find("<EPSV"), std::string::npos);
    server.Rest("a");
    EXPECT_EQ(Get(url + " -port"), "0 OK: text") << Trace();
    // The 2 in EPRT stands for IPv6; the older PORT and PASV have room for four bytes of address
    // only.
    EXPECT_NE(Trace().find("<EPRT |2|::1|"), std::string::npos);
}

TEST_F(Ftp, TheOutcomeOfTheMapIsWaitedFor) {
    FtpServer server = FtpServer::Open();
    ASSERT_TRUE(server);
    const std::string url = "-url ftp://" + server.Place("a");
    // With bRollback set, the first call leaves bCleanup at 1 to say that it wants to be called
    // again. This second call brings the result of the map in nReturn, and bCleanup then goes back
    // to 0, so that the next Get or Put counts as a new one.
    const auto settle = [&](int32_t (*entry)(EXITPARAM*), int32_t mapReturn) {
        EXPECT_EQ(std::exchange(call_.bCleanup, 3), 1);
        call_.nReturn = mapReturn;
        entry(&call_);
        call_.bCleanup = 0;
        return Outcome();
    };
    call_.bRollback = 1;
    EXPECT_EQ(Put(url, "text"), "0 OK");
    EXPECT_EQ(settle(PutFTP, 8), "0 OK");
    // The map has failed with 8, so nothing may have reached the server.
    EXPECT_EQ(server.Content("a"), "none");
    EXPECT_EQ(Put(url, "text"), "0 OK");
    // Even before the outcome is known, the file must not be visible under its name.
    EXPECT_EQ(server.Content("a"), "none");
    // The second call has to send what it was given in the first: if it read the caller's memory
    // again, "yyyy" would arrive.
    data_.assign(data_.size(), 'y');  // the caller's data may go
    EXPECT_EQ(settle(PutFTP, 0), "0 OK");
    EXPECT_EQ(server.Content("a"), "text");

    server.Rest("a");
    EXPECT_EQ(Get(url), "0 OK: text");
    EXPECT_EQ(settle(GetFTP, 8), "0 OK");
    // After a failed map the source stays and can be read again.
    EXPECT_EQ(server.Content("a"), "text");
    EXPECT_EQ(Get(url), "0 OK: text");
    EXPECT_EQ(settle(GetFTP, 0), "0 OK") << Trace();
    EXPECT_EQ(server.Content("a"), "none");
}

TEST_F(Ftp, RunsShareASession) {
    FtpServer server = FtpServer::WithLogin();
    ASSERT_TRUE(server);
    for (const char* name : {"1", "2", "3"}) server.Write("in/" + std::string(name), name);
    const std::string url = "-url ftp://anna:geheim@" + server.Place("");
    PreparedRun opener(url + "in/1", 1), other(url + "in/2", 1);
    // The commands fit, but the opener has no session yet that could be shared.
    EXPECT_FALSE(other.MayUse(opener));
    EXPECT_EQ(opener.Call(MakeFTPConn), "0 OK");
    EXPECT_TRUE(other.MayUse(opener));
    // Each of these differs from the opener in one thing that makes a session unfit: the folder,
    // its case, the way through a proxy, the account, the strength, the user or the encryption.
    for (const std::string& command :
         {url + "2", url + "IN/2", url + "in/2 -SOCKS h", url + "in/2 -acct a", url + "in/2 -str STRONG",
          "-url ftp://bert:geheim@" + server.Place("in/2"), "-url ftps://anna:geheim@" + server.Place("in/2")}) {
        PreparedRun stranger(command, 1);
        EXPECT_FALSE(stranger.MayUse(opener)) << command;
    }
    // Using the opener's context is what puts both runs on one session.
    other.record.lpContext = opener.record.lpContext;
    EXPECT_EQ(other.Call(GetFTP), "0 2");
    EXPECT_EQ(opener.Call(GetFTP), "0 1");
    EXPECT_EQ(other.Call(CheckFTPConn), "0 OK");
    EXPECT_EQ(server.Content("in/2"), "none");
    // After a failure nobody knows in what state the session is.
    EXPECT_EQ(other.Call(GetFTP), "-550 12");
    EXPECT_FALSE(other.MayUse(opener));
    // Servers end sessions that are idle.
    server.Write("in/1", "new");
    server.Restart();
    // The opener gets a new session by itself, and its caller notices nothing.
    EXPECT_EQ(opener.Call(GetFTP), "0 new");
    // With bCleanup set, MakeFTPConn ends the session instead of opening one, and the check of the
    // other run then fails.
    opener.record.bCleanup = 1;
    MakeFTPConn(&opener.record);
    EXPECT_EQ(other.Call(CheckFTPConn), "-1 Co");
}

TEST_F(Ftp, FirewallsAreAskedInTheirWay) {
    // The firewall's login is fw and fp, the server's is anna and geheim. The methods differ in
    // how both logins and the address h:2121 are spread over the commands.
    const std::pair<const char*, const char*> cases[] = {
        {"SITE", "USER fw|PASS fp|SITE h:2121|USER anna|PASS geheim|"},
        {"user", "USER anna@h:2121|PASS geheim|"},
        {"USERLOGON", "USER fw|PASS fp|USER anna@h:2121|PASS geheim|"},
        {"OPEN", "OPEN h:2121|USER anna|PASS geheim|"},
        {"USERLOGONFW", "USER fw@h:2121|PASS fp|USER anna|PASS geheim|"},
        {"USERFW", "USER anna@h:2121 fw|PASS geheim|USER anna|PASS geheim|"},
        {"USERFWPASS", "USER anna@fw@h:2121|PASS geheim@fp|"},
    };
    for (const auto& [method, commands] : cases) {
        // SITE and OPEN get two replies: that of the firewall, and the greeting of the server
        // behind it, which has to be read before the next login.
        const std::string greeting = "220 ready", again = "200 ok\r\n220 ready";
        ScriptedServer firewall({{"", greeting},
                                 {"USER", "331 more"},
                                 {"PASS", "230 in"},
                                 {"SITE", again},
                                 {"OPEN", again},
                                 {"SYST", "215 UNIX"},
                                 {"CWD", "550 no"}});
        // The host h is never looked up, because the connection goes to the firewall. The refused
        // CWD ends each case as soon as the login is done.
        EXPECT_EQ(
            Get("-url ftp://anna:geheim@h:2121/a -firewall //fw:fp@127.0.0.1:" + firewall.PortText() + "/" + method),
            "-550 h/a: no");
        EXPECT_EQ(firewall.Commands(), std::string(commands) + "SYST|CWD /|REIN|QUIT") << Trace();
        // The password must be hidden in every method, also where it stands in one line with the
        // firewall's.
        EXPECT_EQ(Trace().find("geheim"), std::string::npos) << Trace();
    }
}

TEST_F(Ftp, StrangeServersAreUnderstood) {
    using Replies = std::map<std::string, std::string>;
    // One line of 70,000 characters still has to be read to its end.
    const std::string longLine(70'000, 'x');
    std::string endless;
    // These are 60,000 bytes, fewer than the long line has, but in 10,000 lines that each announce
    // another one.
    for (int i = 0; i < 10'000; ++i) endless += "220-\r\n";
    // A reply that begins with "220-" ends with the first line that begins with "220 ". Thus "100
    // users" and " 220 x", which has a blank in front, belong to the text of the second case.
    const std::tuple<Replies, std::string, std::string> cases[] = {
        // The greeting comes with the first command only.
        {{{"", ""}, {"USER", "220 late\r\n331 more"}, {"PASS", "230 in"}, {"CWD", "550 no"}},
         "-550 127.0.0.1/a: no",
         "USER u|PASS p|SYST|CWD /|REIN|QUIT"},
        {{{"", "220-Welcome\r\n100 users\r\n220-\r\n 220 x\r\n220 " + longLine},
          {"USER", "230-in\r\n\r\n230 in"},
          {"CWD", "550"}},
         "-550 127.0.0.1/a: 550",
         "USER u|SYST|CWD /|REIN|QUIT"},
        {{{"", "220"}, {"USER", "331"}, {"PASS", "332"}, {"ACCT", "530 who?"}},
         "-530 127.0.0.1/a: who?",
         "USER u|PASS p|ACCT a|REIN|QUIT"},
        {{{"", "220"}, {"USER", "230 in"}, {"SYST", "215 VMS V7"}, {"CWD", "250"}, {"TYPE", "550 no"}},
         "-550 127.0.0.1/[x.y]a: no",
         "USER u|SYST|CWD [x.y]|PWD|TYPE I|REIN|QUIT"},
        {{{"", "421 busy"}}, "-421 127.0.0.1/a: busy", "REIN|QUIT"},
        {{{"", endless + "220 at last"}}, "-1 The server's reply does not end.", ""},
        {{{"", "220"}, {"USER", "999 odd"}}, "-999 127.0.0.1/a: odd", "USER u|REIN|QUIT"},
    };
    for (const auto& [replies, outcome, commands] : cases) {
        ScriptedServer server(replies);
        // The expected commands show which case is about VMS, whose folders stand in brackets.
        const std::string path = commands.find('[') == std::string::npos ? "/a" : "/[x.y]a";
        EXPECT_EQ(Get("-url ftp://u:p@127.0.0.1:" + server.PortText() + path + " -acct a -timeout 1"), outcome)
            << Trace();
        EXPECT_EQ(server.Commands(), commands);
    }
    // Nobody listens where the data should come from. What was refused before that, and ignored, is another matter.
    ScriptedServer silent({{"", "220"}, {"USER", "230 in"}, {"SITE", "550 no"}, {"PASV", "227 (127,0,0,1,0,1)"}});
    // The refused SITE is ignored because of -ignore 550. That code must not be taken for the
    // reason of the later failure, which would then be ignored as well.
    EXPECT_EQ(Get("-url ftp://u:p@127.0.0.1:" + silent.PortText() + "/a -pasv -site x -ignore 550").substr(0, 3), "-1 ")
        << Trace();
    // One that cannot reach us is not waited for.
    ScriptedServer walled({{"", "220"}, {"USER", "230 in"}, {"RETR", "150 go\r\n425 No way to you"}});
    EXPECT_EQ(Get("-url ftp://u:p@127.0.0.1:" + walled.PortText() + "/a -port -timeout 0"),
              "-425 127.0.0.1/a: No way to you")
        << Trace();
    // Who answers before the encryption begins could be anybody.
    ScriptedServer server({{"", "220"}, {"AUTH", "234 go on\r\n230 in"}});
    EXPECT_EQ(Get("-url ftps://u:p@127.0.0.1:" + server.PortText() + "/a"),
              "-1 The server sent more than its reply before the encryption began.")
        << Trace();
    // The session ends here: neither user nor password was sent.
    EXPECT_EQ(server.Commands(), "AUTH TLS-P");
}

TEST_F(Ftp, MailIsSignedCheckedAndDecrypted) {
    FtpServer server = FtpServer::Open();
    ASSERT_TRUE(server);
    MakeCertificate("anna", "email:anna@x");
    MakeCertificate("bert", "email:bert@x");
    const std::string url = "-smime -url ftp://" + server.Place("a");
    // The text has both kinds of line ends and a zero byte, and has to come back unchanged. Its 15
    // bytes are counted because the constructor would otherwise stop at the zero.
    const std::string text = std::string("one\ntwo\r\n\0three", 15), anna = " -cert anna.pem -pkey anna.key";
    EXPECT_EQ(Put(url, text), "-1 Signing needs a certificate (-cert)");
    EXPECT_EQ(Put(url + anna, text), "0 OK") << Trace();
    server.Rest("a");
    EXPECT_EQ(Get(url + " -ca anna.pem -keep s"), "0 OK: " + text) << Trace();
    // A signature that is refused leaves the file on the server; it is read again further down.
    EXPECT_EQ(Get(url + " -ca bert.pem"),
              "-1 Not read: a (The signature was refused: Verify error: self-signed certificate)")
        << Trace();
    // What a rule joins may hold anything.
    for (const std::string name : {"-pkey x", "it's \"$(x)\" -kpass", "ü;%file%,(<a>)\n"}) {
        const std::string password = name + "\\";
        for (const char* ending : {".pem", ".key"})
            EXPECT_FALSE(CopyFile(folder_ / (std::string("anna") + ending), folder_ / (name + ending)));
        // Writes an encrypted key over the plain copy, so that -kpass is really needed.
        EXPECT_EQ(RunCommand({"openssl", "pkey", "-aes256", "-passout", "pass:" + password, "-in", folder_ / "anna.key",
                              "-out", folder_ / (name + ".key")}),
                  0);
        const std::string keys = " -cert " + Sealed(name) + ".pem -pkey " + Sealed(name) + ".key -kpass ";
        EXPECT_EQ(Put(url + keys + Sealed(password), text), "0 OK") << Trace();
        // Only the first 45 characters are compared; what follows gives the reason in the words of
        // the library.
        EXPECT_EQ(Put(url + keys + "no", text).substr(0, 45), "-1 The certificate or its key cannot be read:");
        EXPECT_EQ(Get(url + " -ca " + Sealed(name) + ".pem -keep s"), "0 OK: " + text) << Trace();
    }
    // Others sign data as they stand, or a text, whose line ends are then CR LF.
    server.Write("plain", "one\ntwo\n");
    // With -binary the signed data keep their line ends. Without it openssl signs them as a text
    // with CR LF, and this is what the reader gets.
    for (const auto& [option, read] : {std::pair{"-binary", "one\ntwo\n"}, {"-nosmimecap", "one\r\ntwo\r\n"}}) {
        EXPECT_EQ(RunCommand({"openssl", "cms", "-sign", option, "-in", server.Path("plain"), "-out",
                              server.Path("signed"), "-signer", folder_ / "anna.pem", "-inkey", folder_ / "anna.key"}),
                  0);
        EXPECT_EQ(Get("-smime -url ftp://" + server.Place("signed") + " -ca anna.pem -keep s"),
                  std::string("0 OK: ") + read);
    }
    // Others encrypt what they have signed.
    EXPECT_EQ(RunCommand({"openssl", "cms", "-encrypt", "-binary", "-in", server.Path("a"), "-out", server.Path("b"),
                          folder_ / "bert.pem"}),
              0);
    const std::string sent = "-smime -url ftp://" + server.Place("b") + " -keep s";
    EXPECT_EQ(Get(sent + " -ca anna.pem -cert bert.pem -pkey bert.key"), "0 OK: " + text) << Trace();
    // A third layer: signed, encrypted and signed again. All of them have to be taken off in one
    // read.
    EXPECT_EQ(RunCommand({"openssl", "cms", "-sign", "-binary", "-in", server.Path("b"), "-out", server.Path("outer"),
                          "-signer", folder_ / "anna.pem", "-inkey", folder_ / "anna.key"}),
              0);
    EXPECT_EQ(Get("-smime -url ftp://" + server.Place("outer") + " -ca anna.pem -cert bert.pem -pkey bert.key -keep s"),
              "0 OK: " + text);
    // Anna's key does not open what was encrypted for bert.
    EXPECT_EQ(Get(sent + " -ca anna.pem" + anna).substr(0, 43), "-1 Not read: b (The data were not decrypted")
        << Trace();
    EXPECT_EQ(RunCommand({"openssl", "cms", "-encrypt", "-aes-256-gcm", "-in", server.Path("a"), "-out",
                          server.Path("gcm"), folder_ / "bert.pem"}),
              0);
    EXPECT_EQ(Get("-smime -url ftp://" + server.Place("gcm") + " -cert bert.pem -pkey bert.key"),
              "-1 Not read: gcm (These S/MIME data are authEnvelopedData (AES-GCM), which is not read here)");
    server.Write("c", "plain");
    EXPECT_EQ(Get("-smime -url ftp://" + server.Place("c")).substr(0, 40), "-1 Not read: c (These are no S/MIME data");
}

/// Most certificates are signed by one that the partner has not got.
TEST_F(Ftp, RefusedMailsHoldUpNoOther) {
    FtpServer server = FtpServer::Open();
    ASSERT_TRUE(server);
    for (const char* name : {"root", "anna"}) MakeCertificate(name, "email:a@x");
    ASSERT_FALSE(WriteFileSafely(folder_ / "ca.txt", "basicConstraints=CA:TRUE"));
    // Within the script $0 is the name and $1 the issuer, as sh assigns the arguments behind the
    // script. The request goes through the file "r", which the next call overwrites, so an issuer
    // has to be made before those it signs.
    const auto sign = [&](const std::string& name, const std::string& issuer, const std::string& options) {
        const std::string request = "openssl req -new -newkey rsa:2048 -nodes -subj /CN=$0 -keyout $0.key -out r";
        const std::string answer = "openssl x509 -req -in r -CA $1.pem -CAkey $1.key -out $0.pem " + options;
        const std::string script = "cd " + folder_.Path() + " && " + request + " && " + answer;
        EXPECT_EQ(RunCommand({"sh", "-c", script, name, issuer}), 0);
    };
    // The issuer in the middle needs the mark CA:TRUE, or nothing that it signs would be accepted.
    sign("middle", "root", "-extfile ca.txt");
    sign("bert", "middle", {});
    // A validity of minus one day makes a certificate that has already expired.
    sign("old", "root", "-days -1");
    // The file holds bert's certificate and then that of its issuer. Both go into the mail, so a
    // reader who knows only "root" can follow the chain.
    ASSERT_FALSE(WriteFileSafely(folder_ / "bert.pem",
                                 *ReadTextFile(folder_ / "bert.pem") + *ReadTextFile(folder_ / "middle.pem")));

    const std::string url = "-smime -url ftp://";
    Remarks told;
    {
        // Listens until the end of this block, so the remarks of the reads further down are not
        // among them.
        const RemarksOfThread listening(told);
        for (const char* name : {"old", "bert", "anna"})
            EXPECT_EQ(
                Put(url + server.Place(std::string(name) + ".eml") + " -cert " + name + ".pem -pkey " + name + ".key",
                    name),
                "0 OK");
    }
    // Signing with an expired certificate works, but is remarked on; the other two give no remark.
    EXPECT_EQ(told.Lines(), std::vector<std::string>{"The certificate that signs has expired: others will refuse it"});
    for (const char* name : {"old.eml", "bert.eml", "anna.eml"}) server.Rest(name);
    call_.uUnitSize = 0;
    // "bert" is read although the mails beside it are refused. The message has one reason for both
    // names; read alone, "old" shows its own.
    EXPECT_EQ(Get(url + server.Place("*.eml") + " -ca root.pem"),
              "1 Not read: anna.eml, old.eml (The signature was refused: Verify error: self-signed certificate): bert")
        << Trace();
    EXPECT_EQ(Get(url + server.Place("old.eml") + " -ca root.pem"),
              "-1 Not read: old.eml (The signature was refused: Verify error: certificate has expired)");
    // The file of "bert" was deleted by the successful read. With anna's certificate her mail is
    // accepted now, and only "old" is left over.
    EXPECT_EQ(Get(url + server.Place("*.eml") + " -ca anna.pem").substr(0, 21), "1 Not read: old.eml (");
}

TEST_F(Ftp, GoesThroughSocksServers) {
    FtpServer server = FtpServer::Open();
    const TestServer socks([](uint16_t port) {
        return std::vector<std::string>{"microsocks", "-i", "127.0.0.1", "-p", std::to_string(port)};
    });
    ASSERT_TRUE(server && socks);
    // The address of the server stays in -url, while the connection is made by way of the local
    // SOCKS server.
    const std::string command = "-url ftp://" + server.Place("a") + " -SOCKS //127.0.0.1:" + socks.PortText();
    EXPECT_EQ(Put(command, "text"), "0 OK") << Trace();
    server.Rest("a");
    EXPECT_EQ(Get(command), "0 OK: text") << Trace();
}

// Ends with a line end, so that the next section of a case file can follow directly.
constexpr const char* kTextTree = R"(== tree t
<PI>UTF-8,ANALYZE
<NEWTREE>t.qtt,[<ROOT>T]
<ITEM>T,Text
<CharTextWestern>[<SIZE>0,9],,[<Western>ASCII]
)";

/// Of two sources, one is deleted before the other one turns out to stay.
TEST_F(Ftp, NothingFailsOnceAnotherCardsFileIsDeleted) {
    FtpServer server = FtpServer::WithLogin();
    ASSERT_TRUE(server);
    // The quote that opens here is closed behind "first" and "hold", which makes each option
    // string one value on the command line of the run.
    const std::string url = "'-url ftp://anna:geheim@" + server.Place(""), first = url + "first'", hold = url + "hold'";
    const std::string path = folder_ / "two.case";
    // The first two runs put "12" and "34" on the server, and the third reads both. The server
    // does not let "hold" go at once, but by then "first" may be deleted, so the run has to
    // succeed with 1234.
    ASSERT_FALSE(WriteFileSafely(path, "== about\nTwo sources.\n" + std::string(kTextTree) + R"(== map Main
input First t Text T
input Second t Text T
output Both t Text T
rule Both = First + Second
== run -IE1 1 -IE2 2 -OAFTP1 )" + first + "\n== run -IE1 3 -IE2 4 -OAFTP1 " +
                                           hold + "\n== run -F -IAFTP1BX " + first + " -IAFTP2BX " + hold +
                                           "\n== expect Both\n1234\n"));
    std::string output;
    ChildProcess maptest({WEFT_MAPTEST, path}, {.output = AppendTo(output), .joinsOutputs = true});
    EXPECT_EQ(maptest.Wait(), 0) << output;
}

/// Nobody else has the data of a file that is deleted already.
TEST_F(Ftp, ARunThatIsKilledWhileItDeletesIsCompleted) {
    FtpServer server = FtpServer::WithLogin();
    ASSERT_TRUE(server);
    server.Write("in/stuck", "text");
    const std::string path = folder_ / "killed.case", goal = folder_ / "goal";
    ASSERT_FALSE(WriteFileSafely(path, "== about\nA file that goes.\n" + std::string(kTextTree) +
                                           "== map Main\ninput Source t Text T\noutput Target t Text T\n"
                                           "rule Target = Source\n== run -IAFTP1BX '-url ftp://anna:geheim@" +
                                           server.Place("in/*") + " -qty s' -OF1+ " + goal + "\n"));
    // A session of its own makes the child the leader of a process group, which can be killed as a
    // whole.
    ChildProcess killed({WEFT_MAPTEST, path}, {.ownSession = true});
    // Waits, for at least ten seconds if need be, until the file is gone from the server. The run
    // itself is still busy with the deletion then.
    for (int i = 0; i < 10'000 && FileExists(server.Path("in/stuck")); ++i) Sleep(std::chrono::milliseconds(1));
    // The minus in front of the number means the whole group, and "--" keeps it from being read as
    // an option.
    EXPECT_EQ(RunCommand({"kill", "-9", "--", "-" + std::to_string(killed.Id())}), 0);
    killed.Wait();
    // The target is not in place yet, so at this moment the data are neither on the server nor
    // under their final name.
    EXPECT_FALSE(FileExists(goal));
    std::string output;
    // The same case once more: its start finds the journal of the killed run and completes it. Its
    // own exit status does not matter, as there is no file left to read.
    ChildProcess next({WEFT_MAPTEST, path}, {.output = AppendTo(output), .joinsOutputs = true});
    next.Wait();
    EXPECT_EQ(ReadTextFile(goal).value_or("none"), "text") << output;
}

/// Maps that run as users run them, against the servers of this test.
TEST_F(Ftp, CardsAndRulesUseServers) {
    FtpServer server = FtpServer::Open();
    ASSERT_TRUE(server);
    for (const char* number : {"1", "2", "3", "4", "5"}) {
        server.Write("burst" + std::string(number) + ".txt", std::string(number) + "\n");
        // There are five burst files, but only three unit files, those with numbers below 4.
        if (*number < '4') server.Write("unit" + std::string(number) + ".txt", std::string(number) + "\n");
    }
    server.Write("fail.txt", "fail\n");
    std::string text = ReadTextFile(WEFT_CASE).value();
    const std::string place = server.Place("");
    // Each "SERVER/" of the case, seven characters long, becomes the address of this server, whose
    // port is known only now. The address itself ends with a slash and does not contain the word,
    // so the search comes to an end.
    for (size_t at = 0; (at = text.find("SERVER/", at)) != text.npos;) text.replace(at, 7, place);
    const std::string path = folder_ / "ftp.case";
    ASSERT_FALSE(WriteFileSafely(path, text));
    std::string output;
    ChildProcess maptest({WEFT_MAPTEST, path}, {.output = AppendTo(output), .joinsOutputs = true});
    // The expectations stand in the case itself; maptest reports them by its exit status, and its
    // output is shown if one fails.
    EXPECT_EQ(maptest.Wait(), 0) << output;
}

}  // namespace
}  // namespace weft
