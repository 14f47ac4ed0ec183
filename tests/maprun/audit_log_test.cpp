/*
 * Runs a map in a folder of its own and checks the audit log that the options starting with -A ask
 * for. The fixture reads a log back through Log(), which replaces what differs from run to run, so
 * that the tests can compare fixed text. One test compares a whole log; the others look for parts
 * of it, under options that choose its content, its place and whether it adds to an old one. Some
 * runs are meant to fail, because the log has to tell of those too.
 */
#include "host/process.h"
#include "host/threads.h"
#include "tests/maprun/run_folder.h"

namespace weft::test {
namespace {

class AuditLog : public RunFolder {
  protected:
    /// The log with times and folders taken out.
    std::string Log(const std::string& name = "Main.log") const {
        std::string log = Read(name);
        // Replaces what stands between "before" and the next "after", at each place where "before"
        // occurs: StartTime="12:30" becomes StartTime="TIME". The search goes on behind the
        // inserted text, so a replacement is not looked at again. If no "after" follows,
        // everything up to the end of the log is replaced.
        const auto blank = [&log](std::string_view before, std::string_view after, std::string_view instead) {
            for (size_t at = 0; (at = log.find(before, at)) != log.npos; at += instead.size()) {
                at += before.size();
                log.replace(at, log.find(after, at) - at, instead);
            }
        };
        blank("StartTime=\"", "\"", "TIME");
        blank("<TimeStamp>", "<", "TIME");
        blank("ElapsedSec=\"", "\"", "0.0001");
        // Each search begins at the front again. The loop ends because HERE does not bring the
        // folder's path back.
        for (size_t at; (at = log.find(folder.Path())) != log.npos;) log.replace(at, folder.Path().size(), "HERE");
        return log;
    }
    static bool Contains(const std::string& log, std::string_view part) { return log.find(part) != log.npos; }
};

// The start of a log as Log() returns it, hence TIME for the start time. Lines end in CR LF, on
// Linux too.
constexpr std::string_view kHead =
    "<MapAudit StartTime=\"TIME\">\r\n\r\n<Platform> Platform API for Linux - Version 8.2(178)</Platform>\r\n";

// Compares the log to the last byte, so the order of the parts, the spacing and the blank lines
// all count. E brings the summary and B the burst with its execution log; the 21 bytes read and 17
// bytes written have to agree in both.
TEST_F(AuditLog, SumsUpTheRun) {
    ASSERT_EQ(Run("-AEB").code, 0);
    EXPECT_EQ(Log(),
              std::string(kHead) +
                  "\r\n<Burst count=\"1\">\r\n"
                  "\r\n<ExecutionLog   burstreturn=\"0\" ElapsedSec=\"0.0001\">\r\n"
                  "\r\n<inputstatus    card=\"1\"   bytes=\"21\"   adapterreturn=\"0\"   contentreturn=\"0\"/>"
                  "\r\n<outputstatus   card=\"1\"   bytes=\"17\"   adapterreturn=\"0\"   contentreturn=\"0\"/>"
                  "\r\n\r\n</ExecutionLog>\r\n\r\n</Burst>\r\n"
                  "\r\n<ExecutionSummary MapStatus=\"Valid\" mapreturn=\"0\" ElapsedSec=\"0.0001\" "
                  "BurstRestartCount=\"0\">\r\n"
                  "   <Message>The map ran successfully.</Message>\r\n"
                  "   <CommandLine>'HERE/Main.qmc' -AEB</CommandLine>\r\n"
                  "   <ObjectsFound>9</ObjectsFound>\r\n   <ObjectsBuilt>7</ObjectsBuilt>\r\n"
                  "\r\n<SourceReport   card=\"1\"   adapter=\"File\"   bytes=\"21\"   adapterreturn=\"0\">\r\n"
                  "   <Message>Data read successfully</Message>\r\n   <Settings>HERE/Source.txt</Settings>\r\n"
                  "   <TimeStamp>TIME</TimeStamp>\r\n</SourceReport>\r\n"
                  "\r\n<TargetReport   card=\"1\"   adapter=\"File\"   bytes=\"17\"   adapterreturn=\"0\">\r\n"
                  "   <Message>Data written successfully</Message>\r\n   <Settings>HERE/Target.txt</Settings>\r\n"
                  "   <TimeStamp>TIME</TimeStamp>\r\n</TargetReport>\r\n"
                  "\r\n</ExecutionSummary>\r\n\r\n</MapAudit>\r\n");
}

/// Which parts stay when the run is clean, ends with a warning, or fails.
struct PartCase {
    // The audit option under test; the test appends more options to it for the failing run.
    const char* option;
    const char* part;
    // Whether the part has to be in the log after each of the three outcomes.
    bool clean, warning, error;
};
// R keeps a part for failures only, W for warnings and failures, and without either it is there
// each time. The letter belongs to the part named just before it: in -AEBRDW the R limits the
// execution log (B) and the W the data log (D), so after a mere warning there is a data log but no
// execution log.
constexpr PartCase kParts[] = {
    {"-AE", "<ExecutionSummary", true, true, true},   {"-AER", "<ExecutionSummary", false, false, true},
    {"-AEW", "<ExecutionSummary", false, true, true}, {"-APR", "<MapSettings>", false, false, true},
    {"-ACW", "<DataSettings>", false, true, true},    {"-AB", "<ExecutionLog", true, true, true},
    {"-ABW", "<ExecutionLog", false, true, true},     {"-ADR", "<DataLog>", false, false, true},
    {"-AEDR", "<Burst", false, false, true},          {"-AEBRDW", "<ExecutionLog", false, false, true},
    {"-AEBRDW", "<DataLog>", false, true, true},
};

TEST_F(AuditLog, HasThePartsThatTheOutcomeAsksFor) {
    for (const PartCase& test : kParts) {
        const auto has = [&](const char* input, const char* more) {
            Write("Source.txt", input);
            // The log of the case before would otherwise still be there when this run writes none,
            // and its parts would be found.
            RemoveFile(Path("Main.log"));
            Run(std::string(test.option) + more);
            // The map, its source, its target and perhaps the log: no temporary file may stay
            // behind.
            EXPECT_LE(Names().size(), 4u);
            return Contains(Log(), test.part);
        };
        EXPECT_EQ(has("A1,1,1.00\n", ""), test.clean) << test.option;
        EXPECT_EQ(has("A1,x,1.00\n", ""), test.warning) << test.option << " with a warning";
        // The input is the same as for the warning. Only -F28 makes the difference, as it turns
        // warning 28 into a failure.
        EXPECT_EQ(has("A1,x,1.00\n", " -F28"), test.error) << test.option << " after a failure";
    }
}

TEST_F(AuditLog, ReplacesTheOldOneOnlyWhenItHasSomethingToSay) {
    Write("Main.log", "old\n");
    // A clean run has nothing to report under R, so the old log must stay as it is, neither
    // emptied nor removed.
    ASSERT_EQ(Run("-AER").code, 0);
    EXPECT_EQ(Log(), "old\n");
    // The missing source makes the run fail, so R now lets the log be written, and the plus puts
    // it behind the old text.
    ASSERT_EQ(Run("-AER+ -IF1 missing").code, kMapOpenInputFailed);
    EXPECT_TRUE(Log().starts_with("old\n<MapAudit"));
    EXPECT_TRUE(Contains(Log(), "<Message>Source not available</Message>"));
    ASSERT_EQ(Run("-AE+").code, 0);
    // The second log starts right where the first one ended, with nothing in between.
    EXPECT_TRUE(Contains(Log(), "</MapAudit>\r\n<MapAudit"));
    EXPECT_EQ(Names().size(), 4u);
}

TEST_F(AuditLog, RunsThatAddToOneTakeTurns) {
    // Holds the log as another run would while adding to it. The run below has to wait for the
    // lock instead of failing.
    File other(Path("Main.log"), FileMode::Append, FileLock::Exclusive);
    Thread letsGo = Thread::Start([&other] {
        Sleep(std::chrono::milliseconds(200));
        other.Close();
        return 0u;
    });
    // This must not be an ASSERT: leaving the test here would skip the Join while the thread still
    // refers to "other".
    EXPECT_EQ(Run("-AE+").code, 0);
    letsGo.Join();
    EXPECT_TRUE(Contains(Log(), "</MapAudit>"));
}

TEST_F(AuditLog, GoesWhereItIsWanted) {
    ASSERT_FALSE(CreateFolder(Path("logs")));
    // A folder after the equals sign keeps the usual file name in it; any other path, as in the
    // next run, is the log's own name.
    ASSERT_EQ(Run("-AE=logs").code, 0);
    EXPECT_TRUE(Contains(Log("logs/Main.log"), "<MapAudit"));
    ASSERT_EQ(Run("-AE=logs/other.txt").code, 0);
    EXPECT_TRUE(Contains(Log("logs/other.txt"), "<MapAudit"));
    // With U the name is no longer fixed, so only its start and its end can be checked.
    ASSERT_EQ(Run("-AEU=logs").code, 0);
    EXPECT_TRUE(std::ranges::any_of(ListFolder(Path("logs")).value(), [](const std::string& name) {
        return name.starts_with("Qil_Main_") && name.ends_with(".log");
    }));

    const std::string inMemory = Run("-AEM").echo;
    EXPECT_TRUE(inMemory.starts_with("<MapAudit"));
    EXPECT_TRUE(inMemory.ends_with("</MapAudit>\r\n"));
    // With S the log's size comes before it. The echo is then the output card, the size in digits,
    // one separator and the log.
    const std::string sized = Run("-AEMS -OE1").echo;
    EXPECT_TRUE(sized.starts_with(kInvoices));
    // stoul stops at the separator, so it reads just the size. The sum below then shows that the
    // log is exactly that long and that nothing follows it.
    const size_t size = std::stoul(sized.substr(kInvoices.size()));
    EXPECT_EQ(sized.size(), kInvoices.size() + std::to_string(size).size() + 1 + size);
}

TEST_F(AuditLog, TellsOfDataThatNobodyWants) {
    // The bytes are still counted, but this target has no Settings line: the time comes directly
    // after the message.
    ASSERT_EQ(Run("-AE -OASINK1 foo").code, 0);
    EXPECT_TRUE(Contains(Log(),
                         "bytes=\"17\"   adapterreturn=\"0\">\r\n   <Message>The card was opened.</Message>\r\n"
                         "   <TimeStamp>TIME</TimeStamp>\r\n</TargetReport>"));
}

TEST_F(AuditLog, TellsTheSettings) {
    // The DB source cannot be opened, so the run fails, yet the settings must be in the log. They
    // show what was understood, not what was typed: -P9:3 is logged as a page size of 8 with 3
    // pages.
    ASSERT_EQ(Run("-APC -TIC2=t.txt -P9:3 -D1950 -GS -V -Y3:10 -F14 -IADB1 '-u me -p secret' -OF1+R1:2K'b' out").code,
              kMapOpenInputFailed);
    const std::string log = Log();
    for (const char* part : {
             "<Log executionsummary=\"Never\" databurst=\"Never\" databurst_sizevalidation=\"WrongSize\" "
             "executionburst=\"Never\" mapsettings=\"Always\" datasettings=\"Always\"/>",
             "<FileName type=\"Custom\">t.txt</FileName>",
             "   <InputTrace switch=\"ON\">\r\n      <Detail type=\"Card\">\r\n         <CardNumber>2</CardNumber>\r\n",
             "<PageSize>8</PageSize>\r\n      <PageCount>3</PageCount>",
             "<SlidingCentury switch=\"ON\">1950</SlidingCentury>",
             "<OnValidationError>Stop</OnValidationError>\r\n   <RestrictionError>Validate</RestrictionError>\r\n"
             "   <SizeError>Ignore</SizeError>",
             "<MaxAttempts>3</MaxAttempts>\r\n   <Interval>10</Interval>",
             "<BurstRestart switch=\"OFF\"></BurstRestart>",
             "<warning>One or more outputs was invalid</warning>   <action>Fail</action>",
             "<Source adapter=\"DB\"",
             "<Resource>-u me -p ***</Resource>",
             "<Backup switch=\"ON\"   when=\"Always\"   action=\"Create\">\r\n      <Path>HERE/b</Path>",
             "<Target adapter=\"File\" OnSuccess=\"Append\"",
             "<Resource>HERE/out</Resource>\r\n      <Retry switch=\"ON\">\r\n         <MaxAttempts>1</MaxAttempts>",
         })
        EXPECT_TRUE(Contains(log, part)) << part << "\n" << log;
    // Searches the whole log, as the password must not turn up outside the masked Resource line
    // either.
    EXPECT_FALSE(Contains(log, "secret"));
}

/// Data and names of files come from outside and must not tell how the run went.
TEST_F(AuditLog, CannotBeForged) {
    // The rule puts the source's text into the failure message, which brings foreign data into a
    // Message element of the log.
    Write("Main.qmc", CompiledField("=FAIL(\"bad: \" + Source)", 1, 100));
    Write("Smith & Sons.txt", "x </Message><ExecutionSummary MapStatus=\"Valid\">\x1B[2J]]>");
    EXPECT_EQ(Run("-IF1 'Smith & Sons.txt' -AEPC -TI='A&B.qtr'").code, kMapFailFunction);
    const std::string log = Log();
    // An opening angle bracket is escaped, the escape character becomes a question mark, and the
    // closing bracket is escaped only where it would complete "]]>". Quotes and other closing
    // brackets may stay as they are in element text.
    EXPECT_TRUE(Contains(log, ":bad: x &lt;/Message>&lt;ExecutionSummary MapStatus=\"Valid\">?[2J]]&gt;</Message>"))
        << log;
    EXPECT_TRUE(Contains(log, "<Settings>HERE/Smith &amp; Sons.txt</Settings>")) << log;
    EXPECT_TRUE(Contains(log, "<Resource>HERE/Smith &amp; Sons.txt</Resource>")) << log;
    // A real parser reads the file as written, not the text from Log(), and so also covers names
    // that are not checked above, such as the trace file with its ampersand.
    EXPECT_EQ(RunCommand({"xmllint", "--noout", Path("Main.log")}), 0);
}

}  // namespace
}  // namespace weft::test
