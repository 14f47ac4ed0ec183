// Programs that are not Java, and Java in them: the system's classes (see classes/checks), and a run that is told to
// end.

#include <gtest/gtest.h>
#include <malloc.h>

#include <array>

#include "host/child_process.h"
#include "host/files.h"
#include "host/process.h"
#include "host/sockets.h"
#include "host/threads.h"
#include "java/calls/java_machine.h"
#include "tests/engine_whole/orders.h"
#include "tests/host/scratch_folder.h"
#include "tests/support/client_socket.h"
#include "tests/support/test_server.h"

namespace weft::test {
namespace {

TEST(JavaClasses, WorkInAProgramThatIsNotJava) {
    const ScratchFolder folder;
    // The result tells of an error, so false means that the file was written; CopyFile is asked in
    // the same way.
    ASSERT_FALSE(WriteFileSafely(folder / "Main.qmc", CompiledOrders()));
    const JavaEntry entry = EnterJava();
    ASSERT_TRUE(entry);
    JavaFrame java(entry.env, entry.findClass);
    EXPECT_EQ(java.CallStatic<std::string>(java.Class("checks/Checks"), "run", "(Ljava/lang/String;)Ljava/lang/String;",
                                           folder.Path()),
              "");
}

// Runs a Java program in a process of its own and returns what it printed. The exit status is
// dropped, so callers judge by the text. With -Xcheck:jni the machine reports misuse of JNI in the
// same output, which makes an exact comparison fail too. ODBCINI and the working folder derive
// from `argument`: a case with a database puts odbc.ini into the folder it passes, and an argument
// that is no folder leaves the working folder empty.
std::string RunJava(const std::string& program, const std::string& argument, const std::string& second = "",
                    const std::string& home = "") {
    std::string output;
    // Without a locale Java cannot name files with other letters than those of ASCII.
    RunCommand({"env", "LC_ALL=C.UTF-8", "VRX_HOME=" + home, "LD_PRELOAD=" WEFT_PRELOAD,
                "ODBCINI=" + argument + "/odbc.ini", WEFT_JAVA, "-Xcheck:jni", "-cp", WEFT_TEST_JAR ":" WEFT_JAR,
                "-Djava.library.path=" WEFT_LIBRARIES, program, argument, second},
               {.folder = FolderExists(argument) ? argument : "", .output = &output});
    return output;
}

TEST(JavaClasses, WorkInAJavaProgram) {
    const ScratchFolder folder;
    ASSERT_FALSE(WriteFileSafely(folder / "Main.qmc", CompiledOrders()));
    EXPECT_EQ(RunJava("checks.Checks", folder.Path()), "all is well\n");
}

TEST(JavaClasses, KeepTypeTrees) {
    const ScratchFolder folder;
    ASSERT_FALSE(CopyFile(WEFT_EVERY_STATEMENT, folder / "every.qts"));
    EXPECT_EQ(RunJava("studio.TreeChecks", folder.Path(), folder / "every.qts"), "all is well\n");
}

TEST(JavaClasses, KeepMapSources) {
    const ScratchFolder folder;
    EXPECT_EQ(RunJava("studio.SourceChecks", folder.Path(), "", WEFT_CASES_HOME), "all is well\n");
}

TEST(JavaClasses, ChangeCompiledMaps) {
    const ScratchFolder folder;
    ASSERT_FALSE(WriteFileSafely(folder / "Main.qmc", CompiledOrders()));
    EXPECT_EQ(RunJava("studio.CompiledMapChecks", folder.Path()), "all is well\n");
}

/// The example's database is one of SQLite; a card that names what the lists offer reads from there.
TEST(JavaClasses, OfferWhatCardsCanBeGiven) {
    const ScratchFolder folder;
    const std::string shop = WEFT_EXAMPLES "/shop/", database = folder / "shop.db";
    ASSERT_FALSE(CopyFile(shop + "shop.qdq", folder / "shop.qdq"));
    // RunJava points ODBCINI at this very name in the folder. The database it names does not exist
    // yet; the sqlite3 call below creates it from the script.
    ASSERT_FALSE(WriteFileSafely(folder / "odbc.ini", "[shop]\nDriver=SQLite3\nDatabase=" + database + "\n"));
    ASSERT_EQ(RunCommand({"sqlite3", database, ".read '" + shop + "shop.sql'"}), 0);
    ASSERT_EQ(RunCommand({WEFT_BUILDMAP, shop + "shop.qts", shop + "shop.xml", "MakeInvoices", folder.Path()}), 0);
    EXPECT_EQ(RunJava("studio.DialogChecks", folder.Path()), "all is well\n");
    std::string invoices;
    EXPECT_EQ(RunCommand({"sqlite3", database, "select count(*) from invoices"}, {.output = &invoices}), 0);
    EXPECT_EQ(invoices, "3\n");
}

TEST(JavaClasses, KeepOldRevisionsOfFiles) {
    const ScratchFolder folder;
    const std::string said = RunJava("studio.SourceControlChecks", folder.Path());
    EXPECT_TRUE(said.ends_with("all is well\n")) << said;
}

// Section names are paths with slashes. Two cases read the folder /opt/weft from this text and
// spell it out in their expected results, so a change here must be made there as well.
constexpr const char* kSettings =
    "[SOFTWARE/Korvane/Skyloom Weftmaker/8.2]\nVRXHOME=/opt/weft\n"
    "[Software/Korvane/Skyloom Weftmaker/8.2/Weftmaker SDK]\n"
    "[Software/Microsoft/NET Framework Setup/NDP/v1.1.4322]\nInstall=1\n";

TEST(JavaClasses, TellStudiosOfTheSystem) {
    const ScratchFolder folder;
    ASSERT_FALSE(WriteFileSafely(folder / "settings.ini", std::string_view(kSettings)));
    // The child inherits this process's environment, and so would later cases; the old value is
    // kept to be put back after the run.
    const std::optional<std::string> before = GetVariable("VRX_SETTINGS");
    SetVariable("VRX_SETTINGS", folder / "settings.ini");
    SetVariable("LD_LIBRARY_PATH", WEFT_STAND_INS);
    const std::string told = RunJava("studio.ApplicationChecks", folder.Path());
    SetVariable("LD_LIBRARY_PATH", std::nullopt);
    SetVariable("VRX_SETTINGS", before);
    EXPECT_EQ(told,
              "/opt/weft true /opt/weft\n"
              "1 0\n"
              "converts\naligns\nnull null\n"
              "The map ran successfully.\n"
              "One or more output cards are not valid.\n"
              "One or more output cards are not valid.\n"
              "The map ended with an unknown error.\n"
              "true true\n");
}

TEST(InstallFolder, GetsIntoTheEnvironmentOnce) {
    const ScratchFolder folder;
    ASSERT_FALSE(WriteFileSafely(folder / "settings.ini", std::string_view(kSettings)));
    // The folder goes in front of PATH only when there is a PATH and VRXHOME is not yet set:
    // "/bin" becomes "/opt/weft:/bin", while a VRXHOME of /x is kept and PATH stays as it was.
    // Without a setting to read, nothing is added.
    const struct {
        std::vector<std::string> variables;
        const char* prepared;
    } kCases[] = {
        {{"PATH=/bin"}, "/opt/weft\n/opt/weft:/bin\n"},
        {{"PATH="}, "/opt/weft\n/opt/weft\n"},  // an empty part would be the current folder
        {{}, ""},
        {{"PATH=/bin", "VRXHOME=/x"}, "/x\n/bin\n"},
        {{"PATH=/bin", "VRX_SETTINGS=/none"}, "/bin\n"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.prepared);
        // With -i nothing is inherited, so the table decides what differs between the cases. The
        // loader looks for libhomeprep.so, named without a folder, in LD_LIBRARY_PATH. The table's
        // variables are appended later, so a VRX_SETTINGS among them wins over this one.
        std::vector<std::string> command = {"env", "-i", "VRX_SETTINGS=" + (folder / "settings.ini"),
                                            "LD_LIBRARY_PATH=" WEFT_LIBRARIES,
                                            "LD_PRELOAD=" WEFT_PRELOAD " libhomeprep.so"};
        command.insert(command.end(), c.variables.begin(), c.variables.end());
        // The full path is needed because PATH may be missing or empty. printenv skips unset
        // variables and then reports failure, so the output is compared and not the status.
        command.insert(command.end(), {"/usr/bin/printenv", "VRXHOME", "PATH"});
        std::string output;
        RunCommand(command, {.output = &output});
        EXPECT_EQ(output, c.prepared);
    }
}

TEST(JavaClasses, BearOddValues) {
    const ScratchFolder folder;
    const std::string orders = WEFT_EXAMPLES "/orders/";
    ASSERT_EQ(RunCommand({WEFT_BUILDMAP, orders + "trade.qts", orders + "trade.xml", "MakeInvoices", folder.Path()}),
              0);
    const std::string said = RunJava("studio.OddValues", folder.Path());
    // Warnings of -Xcheck:jni can stand amid the other output, where a look at the last line alone
    // would miss them.
    EXPECT_TRUE(said.ends_with("all is well\n") && said.find("WARNING in native method") == said.npos) << said;
}

TEST(JavaClasses, GoTheWholeWayFromTextsToADebuggedRun) {
    const ScratchFolder folder;
    EXPECT_EQ(RunJava("studio.WholeWay", folder.Path(), WEFT_EXAMPLES "/orders"), "all is well\n");
}

TEST(JavaClasses, RunTheExample) {
    const ScratchFolder folder;
    const std::string examples = WEFT_EXAMPLES, orders = examples + "/orders/";
    ASSERT_EQ(RunCommand({WEFT_BUILDMAP, orders + "trade.qts", orders + "trade.xml", "MakeInvoices", folder.Path()}),
              0);
    EXPECT_EQ(RunJava(examples + "/java/Orders.java", folder / "MakeInvoices.qmc"),
              "card 1 is done\ncard 1 is done\nThe map ran successfully.\n"
              "A1,SMITH & SONS,2024-03-01,36.75,SINGLE\n"
              "card 1 is done\ncard 1 is done\nThe map ran successfully.\n"
              "A2,MILLER,2024-03-31,119.88,BULK\n");

    // A function in C, whose library names none of the system's.
    std::string maps = ReadTextFile(orders + "trade.xml").value();
    // The rule is found by its exact text; if the example words it otherwise, find returns npos
    // and replace throws. The new rule's quotes are escaped because it stands in XML.
    const std::string rule = "=UPPERCASE(Customer:OrderIn)";
    maps.replace(maps.find(rule), rule.size(), "=testfunctions->join(Customer:OrderIn, &quot;!&quot;)");
    ASSERT_FALSE(WriteFileSafely(folder / "trade.xml", maps));
    ASSERT_EQ(RunCommand({"env", "VRX_HOME=" WEFT_CASES_HOME, WEFT_BUILDMAP, orders + "trade.qts", folder / "trade.xml",
                          "MakeInvoices", folder.Path()}),
              0);
    const std::string output =
        RunJava(examples + "/java/Orders.java", folder / "MakeInvoices.qmc", "", WEFT_CASES_HOME);
    // Without UPPERCASE the name stays "miller", and the function in C appends the "!". Building
    // and running both get the home folder of the cases.
    EXPECT_NE(output.find("A2,miller!,2024-03-31,119.88,BULK\n"), output.npos) << output;
}

/// A browser shows the XML run log by the style sheet that it names.
TEST(JavaClasses, ShowTheRunLogOfAnXmlCard) {
    const ScratchFolder folder;
    const std::string schema = WEFT_EXAMPLES "/schema/";
    ASSERT_FALSE(CopyFile(schema + "order.xsd", folder / "order.xsd"));
    ASSERT_EQ(RunCommand({WEFT_BUILDMAP, schema + "list.qts", schema + "list.xml", "MakeList", folder.Path()}), 0);
    ASSERT_FALSE(WriteFileSafely(folder / "order.xml", "<order id='7'>\n<line pieces='x'/>\n</order>"));
    EXPECT_EQ(RunCommand({WEFT_LUMO, folder / "MakeList.qmc", "-TI", "-IF1", folder / "order.xml"}), 8);
    const std::string page = RunJava("checks.Page", folder / "MakeList_log.xml");
    for (const char* shown : {"1 of 1 XML cards have errors", "Orders", "Line 2, column 19", "'x'"})
        EXPECT_NE(page.find(shown), page.npos) << shown << page;
    EXPECT_LT(page.find("Line 2"), page.find("What was found"));

    // Only some records were left out.
    std::string log = ReadTextFile(folder / "MakeList_log.xml").value_or("");
    const size_t code = log.find("<ReturnCode>-1<");
    ASSERT_NE(code, log.npos);
    ASSERT_FALSE(WriteFileSafely(folder / "MakeList_log.xml", log.replace(code, 15, "<ReturnCode>2<")));
    EXPECT_NE(RunJava("checks.Page", folder / "MakeList_log.xml").find("1 of 1 XML cards have errors"), page.npos);
}

/// Its namespaces keep the parser busy with one tag for long.
TEST(JavaClasses, LetARunStopWithinAnElement) {
    constexpr int kNameSpaces = 100'000;
    const ScratchFolder folder;
    const std::string schema = WEFT_EXAMPLES "/schema/";
    ASSERT_FALSE(CopyFile(schema + "order.xsd", folder / "order.xsd"));
    ASSERT_EQ(RunCommand({WEFT_BUILDMAP, schema + "list.qts", schema + "list.xml", "MakeList", folder.Path()}), 0);
    std::string declared, used;
    for (int i = 0; i < kNameSpaces; ++i) {
        declared += " xmlns:n" + std::to_string(i) + "='u" + std::to_string(i) + "'";
        used += " n" + std::to_string(i) + ":a=''";
    }
    ASSERT_FALSE(WriteFileSafely(folder / "order.xml", "<order><line" + declared + used + "/></order>"));
    // The command timeout answers 124 when the run ended after TERM, and 137 if it had to be
    // killed 15 seconds later.
    std::string output;
    // It is killed when it does not end by itself. Without "--foreground" it would hear the signal twice, and the
    // second one ends it at once.
    EXPECT_EQ(RunCommand({"timeout", "--foreground", "-k", "15", "-s", "TERM", "2", WEFT_LUMO, folder / "MakeList.qmc",
                          "-IF1", folder / "order.xml"},
                         {.output = &output}),
              124);
    // Death by an unhandled TERM would give 124 as well; this text is what shows that the run
    // noticed the signal and ended by itself.
    EXPECT_NE(output.find("The run was cancelled (1)"), output.npos) << output;
}

/// Texts and objects that are left behind would fill the machine's 64 MB, or show in what the program has allocated.
TEST(JavaCalls, LeaveNothingBehind) {
    constexpr int kCalls = 1'000'000;
    constexpr size_t kNoise = 8 << 20;  // the machine's own, as it compiles what runs often
    const ScratchFolder folder;
    ASSERT_FALSE(WriteFileSafely(folder / "Main.qmc", CompiledOrders()));
    const JavaEntry entry = EnterJava();
    ASSERT_TRUE(entry);
    // Goes from C++ to Java in the loop, then lets Java do its own calls `count` times. Each pass
    // has a frame of its own, as the local references of an attached thread otherwise pile up
    // until it is detached. The text has 27 characters, 28 with the "!".
    const auto callBothWays = [&](int count) {
        for (int i = 0; i < count; ++i) {
            JavaFrame java(entry.env);
            const jstring text = java.ToJava(std::string_view("a text that takes some room"));
            ASSERT_EQ(java.Call<std::string>(text, "concat", "(Ljava/lang/String;)Ljava/lang/String;", "!").size(),
                      28u);
        }
        JavaFrame java(entry.env, entry.findClass);
        java.CallStatic(java.Class("checks/Checks"), "callOften", "(Ljava/lang/String;I)V", folder / "Main.qmc",
                        jint(count));
    };
    callBothWays(kCalls / 10);
    const size_t before = mallinfo2().uordblks;
    callBothWays(kCalls);
    // The allowed 8 MiB are about eight bytes for each of the million calls, so a single block
    // lost per call would already be seen.
    EXPECT_LT(mallinfo2().uordblks, before + kNoise);
}

/// Copies the lines of Source through a method that leaves the file "begun" where the program runs.
std::vector<uint8_t> MapThatCallsJava() {
    Mill mill;
    mill.Text("Id", 1, 12);
    mill.Row("Order", {{"Id"}});
    mill.Group("Orders", {{"Order", 0, 0}});
    mill.Map("Main", {{"Source", "Orders"}}, {{"Target", "Orders"}}, {{"Order:Target", "=Note(Order:Source)"}});
    // Main calls Note for each order, and Note hands the Id to the Java method together with the
    // name "begun", so that file appears once Java is at work in the run.
    mill.Map("Note", {{"From", "Order"}}, {{"To", "Order"}},
             {{"Id:To", "=JEXIT(\"shop.Prices\", \"pass\", \"begun\", Id:From)"}});
    return mill.TryCompile("Main").file;
}

TEST(JavaMachine, LetsARunStopCleanly) {
    const ScratchFolder folder;
    std::string orders;
    for (int i = 0; i < 1'000'000; ++i) orders += "A" + std::to_string(i) + "\n";
    ASSERT_FALSE(WriteFileSafely(folder / "Main.qmc", MapThatCallsJava()));
    ASSERT_FALSE(WriteFileSafely(folder / "Source", orders));
    ASSERT_FALSE(WriteFileSafely(folder / "Target", std::string_view("old\n")));

    // Starts the program in the background, waits until "begun" is there, sends TERM and passes on
    // the program's status. The signal 0 only asks whether the process still lives; without it a
    // run that fails early would leave the loop waiting forever. The word "bash" after the script
    // fills $0, so that $@ starts with the program.
    constexpr const char* kEndOnceItWorks =
        "\"$@\" & until [ -e begun ] || ! kill -0 $!; do sleep 0.01; done; kill -TERM $!; wait $!";
    std::string output;
    const std::optional<int> status = RunCommand({"env", "CLASSPATH=" WEFT_TEST_JAR, "bash", "-c", kEndOnceItWorks,
                                                  "bash", WEFT_LUMO, "Main", "-IF1", "Source", "-OF1", "Target"},
                                                 {.folder = folder.Path(), .output = &output});
    // Death by the signal itself would give 143, which is 128 + 15; 1 is the program's own answer.
    EXPECT_EQ(status, 1);
    EXPECT_NE(output.find("The run was cancelled (1)"), output.npos) << output;
    // A cancelled run must leave the old target in place and no temporary file behind; "begun"
    // comes from the Java method.
    EXPECT_EQ(ReadTextFile(folder / "Target"), "old\n");
    EXPECT_EQ(ListFolder(folder.Path()), (std::vector<std::string>{"Main.qmc", "Source", "Target", "begun"}));
}

/// The run stands still until a debugger lets it go on; this one says no more than that.
TEST(JavaMachine, WaitsForADebugger) {
    using namespace std::chrono_literals;
    const ScratchFolder folder;
    const uint16_t port = FreePort();
    ASSERT_FALSE(WriteFileSafely(folder / "Main.qmc", MapThatCallsJava()));
    ASSERT_FALSE(WriteFileSafely(folder / "Source", std::string_view("A1\n")));
    // The values come in mixed case and the jar numbers leave gaps, and both must be understood.
    // VRX_HOME below names this folder, which is how the program finds the file.
    ASSERT_FALSE(WriteFileSafely(
        folder / "vrx.ini",
        "[JVM Debug Options]\nswitch=on\nserver=YES\nsuspend=yes\nport=" + std::to_string(port) +
            "\n[External Jar Files]\njar3=" + WEFT_TEST_JAR "\njar128=" WEFT_JAR "\n[JNI Layer Trace]\nswitch=on\n"));
    ChildProcess run({"env", "VRX_HOME=" + folder.Path(), WEFT_LUMO, "Main", "-IF1", "Source", "-OF1", "Target"},
                     {.folder = folder.Path()});
    Socket debugger;
    // Connecting fails until the machine listens, so it is tried up to 1000 times, for at least 50
    // seconds.
    for (int attempt = 0; !debugger && attempt < 1000; ++attempt) {
        debugger = ConnectTo(port);
        if (!debugger) Sleep(50ms);
    }
    // In JDWP both sides send the greeting before any packet. A packet starts with its length,
    // here 11, the size of a header without data. The string_view needs that length spelled out,
    // since it would otherwise end at the first zero.
    constexpr std::string_view kGreeting = "JDWP-Handshake", kResume("\0\0\0\x0B\0\0\0\1\0\1\x09", 11);
    std::array<char, kGreeting.size()> greeting;
    ASSERT_TRUE(debugger.Write(kGreeting, 60s));
    ASSERT_TRUE(ReadExactly(debugger, greeting.data(), greeting.size(), 60s));
    // Eleven bytes are again the length of a header: what may follow in the event stays unread,
    // since its arrival is all that matters.
    std::array<char, kResume.size()> event;  // the machine has started and waits
    ASSERT_TRUE(ReadExactly(debugger, event.data(), event.size(), 60s));
    EXPECT_FALSE(FileExists(folder / "Target"));
    ASSERT_TRUE(debugger.Write(kResume, 60s));
    EXPECT_EQ(run.Wait({.time = 120s}), 0);
    EXPECT_EQ(ReadTextFile(folder / "Target"), "A1\n");
    const std::string trace = ReadTextFile(folder / "vrxjpi.log").value_or("");
    EXPECT_NE(trace.find("JVM symbols loaded successfully."), trace.npos) << trace;
}

}  // namespace
}  // namespace weft::test
