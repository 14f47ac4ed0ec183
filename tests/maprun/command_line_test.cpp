/*
 * Checks how a line of map names and options becomes a RunCall, and how a run answers when the
 * line is wrong. Most cases go through Parse, which calls ParseCommandLine directly and compares
 * the refusal code, the offending text and the maps with their options. The later cases go through
 * RunLine and RunMap instead, since text taken from a file and the messages of a refusal show up
 * only in a run. Maps are named inside the test's own folder.
 */
#include "maprun/command_line.h"

#include "host/process.h"
#include "tests/maprun/run_folder.h"

namespace weft::maprun {
namespace {

using test::RunFolder;

class CommandLine : public RunFolder {
  protected:
    // The line is copied to a member first, so the parsed text stays alive after Parse returns,
    // until the next Parse of the same test replaces it.
    RunCall Parse(const std::string& line) {
        text_ = line;
        RunCall call;
        ParseCommandLine(text_, call, false);
        return call;
    }
    std::string text_;
};

/// An option of a map: what is refused, with which code and place; or how the library understood it.
struct OptionCase {
    // Written after the map's path and a blank, so it may hold several options or a card with its
    // file.
    const char* option;
    int code;
    // With code 0 this is what follows the path in commandText; with another code it is the
    // expected RunCall::wrong.
    const char* result;
};
// Accepted options come back in one spelling: -ASM as -AMS, -GTPSR as -GRSPT, -P9:3 as -P8:3. Some
// leave nothing in the text, such as -C and -U3. Data given to a card is left out, so "-IE1S6
// secret" becomes " -IE1S6", and the password of a query becomes ***. The number behind S must fit
// the data: secret has six letters, so S6 passes and S7 is refused with 66.
constexpr OptionCase kOptions[] = {
    // Audit log
    {"-AE", 0, " -AE"},
    {"-aedpcb", 0, " -AEDPCB"},
    {"-ADR2+=log.txt", 0, " -ADR2+=log.txt"},
    {"-AEWBR=/a/b/", 0, " -AEWBR=/a/b/"},
    {"-AE='my log'", 0, " -AE='my log'"},
    {"-AEUM", 0, " -AEUM"},
    {"-ASM", 0, " -AMS"},
    {"-A", 0, " -A"},
    {"-AS", 60, ""},
    {"-AEx", 60, ""},
    {"-AE2", 60, ""},
    {"-AUR", 56, "-A"},
    {"-AERR", 56, "-A"},
    // Trace
    {"-TIOS", 0, " -TIOS"},
    {"-TI5:9=t.txt", 0, " -TI5:9=t.txt"},
    {"-TI:20O", 0, " -TI0:20O"},
    {"-TIC2OC1", 0, " -TIC2OC1"},
    {"-T=t.txt", 0, " -T"},
    {"-TX", 63, ""},
    // Work space and paging
    {"-WDU=/tmp", 0, " -WDU=/tmp"},
    {"-WM", 0, " -WM"},
    {"-WX", 57, ""},
    {"-P0:4", 0, " -P64:4"},
    {"-P9:3", 0, " -P8:3"},
    {"-P2000:3", 0, " -P64:3"},
    {"-P8", 61, ""},
    {"-P8:0", 61, ""},
    {"-P:3", 61, ""},
    {"-P8:99999", 61, ""},
    // Century, validation, retries, characters
    {"-D1950", 0, " -D1950"},
    {"-D", 0, " -D0"},
    {"-D0", 0, " -D0"},
    {"-D999", 71, ""},
    {"-Dx", 71, ""},
    {"-GTPSR", 0, " -GRSPT"},
    {"-GRX", 64, ""},
    {"-V", 0, " -V"},
    {"-V7", 0, " -V7"},
    {"-Y3:10", 0, " -Y3:10"},
    {"-Y3", 62, ""},
    {"-Y3:10x", 62, ""},
    {"-S", 0, " -S"},
    {"-S!", 0, " -S!"},
    {"-U3", 0, ""},
    {"-U3x", 56, "-U"},
    // Warnings
    {"-F", 0, " -F"},
    {"-F14:21", 0, " -F14:21"},
    {"-F!34", 0, " -F!34"},
    {"-F13", 72, ""},
    {"-F14x", 72, ""},
    {"-Z14:99", 74, ""},
    {"-Z21", 0, " -Z21"},
    // The way runs are shown
    {"-B", 0, " -B"},
    {"-BI", 0, " -BI"},
    {"-BX", 58, ""},
    {"-C", 0, ""},
    {"-N", 0, " -N"},
    {"-R0T", 0, " -R0T"},
    {"-R5", 0, " -R5"},
    {"-R5T", 59, ""},
    {"-1", 56, "1"},
    {"-J", 56, "J"},
    {"-", 56, ""},
    {"; x", 56, ";"},
    // Cards
    {"-IF1 in.txt", 0, " -IF1 in.txt"},
    {"-IF1 'C:\\in\\a''b.txt'", 0, " -IF1 'C:\\in\\a''b.txt'"},
    {"-OF1+X0 out.txt", 0, " -OF1+X0 out.txt"},
    {"-IF1X!BR3:5WU -AE", 0, " -IF1X!BR3:5WU -AE"},
    {"-IF1EAPBAIF20K1+U", 0, " -IF1EAPBAIF20K1+U"},
    {"-IF1K'/b/x.bak' in", 0, " -IF1K'/b/x.bak' in"},
    {"-IE1S7 secret", 66, ""},
    {"-IE1S6 secret", 0, " -IE1S6"},
    {"-IE1 'a''b'", 0, " -IE1"},
    {"-IP1 123", 0, " -IP1"},
    {"-IP1 12x", 65, ""},
    {"-OE1S", 0, " -OE1S"},
    {"-OE1X", 0, " -OE1X"},
    {"-IADB1 'query -p secret'", 0, " -IADB1 'query -p ***'"},
    {"-IE1", 66, ""},
    {"-IE1 -AE", 66, ""},
    {"-IE1S x", 66, ""},
    {"-IE361 x", 65, "361"},
    {"-I0 x", 65, "-IF1 names a file, -IADB1 an adapter"},
    {"-IQ1", 65, "-IF1 names a file, -IADB1 an adapter"},
    {"-IF0", 65, "The card's number stands behind -IF, as in -IF1"},
    {"-IDB1 x", 65, "An adapter stands behind an A, as in -IADB1"},
    {"-IF1+", 65, "+ cannot stand behind -IF1"},
    {"-IF1EX", 65, "E cannot stand behind -IF1"},
    {"-IF1!S", 65, "S cannot stand behind -IF1!"},
    {"-IF1S5 x", 65, "S cannot stand behind -IF1"},
    {"-IF1 'open", 65, "IF1"},
    {"-IF9M'/x.xsd'", 65, "M cannot stand behind -IF9"},
    {"-IF1M'/x.xsd'", 0, " -IF1M'/x.xsd'"},
    {"-OF1W", 68, "W cannot stand behind -OF1"},
    {"-OF1F3", 68, "F cannot stand behind -OF1"},
    {"-OF2M'/x.xsd'", 68, "M cannot stand behind -OF2"},
    {"-IA'NoSuch'1", 67, "NoSuch"},
    {"-OANoSuch1", 69, "NoSuch"},
};

// A wrong row is reported by its option and the loop goes on, except that an accepted row without
// exactly one map ends the test, because maps[0] is read next.
TEST_F(CommandLine, HasOptionsForEveryMap) {
    const std::string path = Path("Main.qmc");
    for (const OptionCase& option : kOptions) {
        const RunCall call = Parse(path + " " + option.option);
        EXPECT_EQ(call.refused, option.code) << option.option;
        if (option.code == 0) {
            ASSERT_EQ(call.maps.size(), 1u) << option.option;
            EXPECT_EQ(call.maps[0].commandText, path + option.result);
        } else {
            // A refused line must leave no map behind, although the path before the option was
            // right.
            EXPECT_EQ(call.wrong, option.result) << option.option;
            EXPECT_TRUE(call.maps.empty());
        }
    }
}

TEST_F(CommandLine, GivesOptionsToTheMapBefore) {
    // The first -AE has no map before it and changes neither map. The -1 would be refused with 56
    // if the comment did not hide it, and -F!34 may follow the closing quote without a blank.
    const RunCall call = Parse("-AE\n" + Path("Main") + " -AE -TI\r\n;a comment -1\n\t'" + Path("Main") + "'-F!34");
    ASSERT_EQ(call.maps.size(), 2u);
    EXPECT_EQ(call.maps[0].options.dwAuditLog, 1u);
    EXPECT_TRUE(call.maps[0].options.bTraceIn);
    EXPECT_FALSE(call.maps[1].options.bAuditOn);
    // 0x7F is the eight warning flags without 0x80, the flag of warning 34.
    EXPECT_EQ(call.maps[1].options.dwFailFlags, 0x7Fu);
}

TEST_F(CommandLine, KeepsTheLastOfEqualOptions) {
    const RunCall call = Parse(Path("Main") + " -F18 -F14:21 -Z21 -AEM -AD -V7 -GS -IF1X a -IF1 b");
    ASSERT_EQ(call.maps.size(), 1u);
    const EXEOPTS& options = call.maps[0].options;
    // -F14:21 replaces -F18 and sets 0x01 for 14 and 0x04 for 21. -Z21 then moves the flag of 21
    // sixteen bits up, which gives 0x040001.
    EXPECT_EQ(options.dwFailFlags, 0x040001u);
    // -AD replaces the whole of -AEM, so both the E and the M are gone.
    EXPECT_EQ(options.dwAuditLog, 0u);
    EXPECT_EQ(options.bMemoryLog, 0);
    EXPECT_EQ(options.bStopOnFirstError, 1);
    EXPECT_EQ(call.maps[0].stopAtCard, 7);
    EXPECT_EQ(options.bOmitSize, 1);
    // Cards are the exception: both -IF1 entries are kept here, in spite of the equal number.
    EXPECT_EQ(call.maps[0].cardOptions.size(), 2u);
}

TEST_F(CommandLine, NamesMaps) {
    // 32 characters is the longest name allowed. The extension does not count, and neither do
    // UTF-8 bytes: the Japanese name has 14 characters in 42 bytes.
    const std::string name32(32, 'n');
    const std::pair<std::string, std::string> names[] = {
        {"x", "x.qmc"},
        {"x.y", "x.y"},
        {"d\\a.b", "d\\a.b"},
        {"orders.backup", "orders.backup.qmc"},
        {"d.old/ab", "d.old/ab.qmc"},
        {"'it''s here'", "it's here.qmc"},
        {name32, name32 + ".qmc"},
        {"注文書の一覧表と請求書の一覧", "注文書の一覧表と請求書の一覧.qmc"},
        {name32 + ".qmc", name32 + ".qmc"},
    };
    // .qmc is added unless the name has a short extension already: x.y stays, orders.backup does
    // not. A dot in the folder, as in d.old/ab, is no extension.
    for (const auto& [given, path] : names) {
        const RunCall call = Parse(given);
        ASSERT_EQ(call.maps.size(), 1u) << given;
        EXPECT_EQ(call.maps[0].path, CurrentFolder() + "/" + path);
    }
    EXPECT_EQ(Parse("/x.qmc").maps.at(0).path, "/x.qmc");
    // With 33 characters the name is refused, and only its first six letters are reported, without
    // the folder.
    for (const char* prefix : {"", "some/folder/"}) {
        const RunCall call = Parse(prefix + name32 + "n");
        EXPECT_EQ(call.refused, kMapInvalidMapName);
        EXPECT_EQ(call.wrong, "nnnnnn...");
    }
    // The map's name is a single letter here; it is the length of the folder that is refused.
    EXPECT_EQ(Parse("/" + std::string(5000, 'f') + "/x").refused, kMapInvalidMapName);
}

TEST_F(CommandLine, MayGoOnInAFile) {
    Write("more.txt", "-AE\n;comment\n'" + Path("Main.qmc") + "'\n -D1960");
    // The echo holds one code after the other, so 00 means two maps that both ended with 0.
    EXPECT_EQ(RunLine(Path("Main") + " @" + Path("more.txt")).echo, "00");
    EXPECT_EQ(RunLine("@" + Path("more.txt")).echo, "0");
    EXPECT_EQ(Read("Main.log"), "(no file)") << "options belong to the map before them in their text";
    // The file named by @ holds an @ itself, which is refused as recursion.
    Write("again.txt", Path("Main") + " @x");
    EXPECT_EQ(RunLine("@" + Path("again.txt")).code, kMapRecursiveCmdFile);
    EXPECT_EQ(RunLine(Path("Main") + " @" + Path("none")).code, kMapBadCmdLine);
}

TEST_F(CommandLine, IsRefusedWithItsCode) {
    const auto [code, message, echo] = RunLine("map -1");
    EXPECT_EQ(code, kMapBadCmdLine);
    EXPECT_EQ(message, "The command line is wrong or names no map: 1");
    EXPECT_EQ(echo, "56");
    EXPECT_EQ(RunLine("  \n").code, kMapBadCmdLine);
    EXPECT_EQ(RunLine("").code, kMapBadCmdLine);
    EXPECT_EQ(RunLine("-IF1 x").message, "The command line is wrong or names no map: -I must stand behind its map");

    // A zeroed EXITPARAM has dwSize 0 and is rejected, but RunMap fills in the size. The second
    // call with the same record therefore gets further and fails for want of a command line.
    EXITPARAM call{};
    EXPECT_EQ(RunMap(&call), 0u);
    EXPECT_EQ(call.nReturn, -1);
    EXPECT_STREQ(call.szErrMsg, "invalid exitparam");
    EXPECT_EQ(call.dwSize, uint32_t{EXITPARAM_SIZE});
    RunMap(&call);
    EXPECT_EQ(call.nReturn, kMapNoCmdLine);
    BlockFree(call.lpDataFromApp);
}

}  // namespace
}  // namespace weft::maprun
