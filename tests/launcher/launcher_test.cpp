// The program with its files, as whoever runs a system sees it.

#include "launcher/launcher.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "formats/system_file.h"
#include "host/bytes.h"
#include "host/child_process.h"
#include "host/process.h"
#include "host/sockets.h"
#include "host/threads.h"
#include "tests/launcher/status_fixture.h"
#include "tests/maprun/run_folder.h"
#include "tests/support/client_socket.h"

namespace weft::test {
namespace {

constexpr std::chrono::seconds kPatience{60};

std::string Compiled(Mill& mill) {
    const Workshop::Result result = mill.TryCompile("Main");
    EXPECT_EQ(result.status, kCompiled) << result.object;
    return {result.file.begin(), result.file.end()};
}

/// A map with two inputs of one line each, which it puts beside each other, and perhaps a third.
std::string CompiledPair(bool hasThird = false, const std::string& first = "=Id:Left") {
    // Both inputs have the type Line, and the output joins them with a comma: a1 on the left and
    // a2 on the right give a1,a2. No rule uses the third input, so a run only has to get it.
    Mill mill;
    for (const char* item : {"Id", "First", "Second"}) mill.Text(item, 1, 12);
    mill.Row("Line", {{"Id"}});
    mill.Row("Pair", {{"First"}, {"Second"}});
    std::vector<CardOf> inputs = {{"Left", "Line"}, {"Right", "Line"}};
    if (hasThird) inputs.push_back({"Third", "Line"});
    mill.Map("Main", inputs, {{"Target", "Pair"}}, {{"First:Target", first}, {"Second:Target", "=Id:Right"}});
    return Compiled(mill);
}

/// Orders in in/*.txt become invoices in out/*.inv.
class Launched : public RunFolder {
  protected:
    // The tests start from this watch and may change it until Start writes it to the system file.
    // The star of the output takes what the star of the input stood for, so in/a.txt becomes
    // out/a.inv. The source is deleted after a success, so an empty folder "in" tells that all is
    // done.
    Launched() {
        for (const char* name : {"in", "out", "journal"}) EXPECT_FALSE(CreateFolder(Path(name)));
        watch.map = Path("Main.qmc");
        watch.component = "Main";
        watch.options.nWorkFileType = WORK_FILES_UNIQUE;
        watch.options.bDeleteWorkFiles = watch.options.bUseQMCforWork = 1;
        watch.options.wPageSizeInK = 64;
        watch.options.wPageCount = 8;
        watch.cards = {{.isInput = true, .text = "in/*.txt", .triggers = true, .afterSuccess = AfterSuccess::Delete},
                       {.text = "out/*.inv"}};
    }
    ~Launched() override { launcher_.reset(); }

    // watch comes before the others, so it is watch 0 in the trace.
    void WriteSystem() const {
        WatchedSystem system{"Sales", others};
        system.watches.insert(system.watches.begin(), watch);
        ASSERT_FALSE(WriteFileSafely(Path("sales.qsl"), WriteSystemFile({&system, 1})));
    }
    // May be called again after Stop or Kill. It writes the system and the settings anew, so
    // changes made between two starts count.
    void Start() {
        WriteSystem();
        RemoveFile(Path("trace.log"));  // tells the ports of the Launcher before
        // settings comes last, so its first lines fall into [Launcher] unless they open a section
        // of their own: MaxThreads=1 is read there, while [FileAdapter] starts a new section.
        Write("l.ini", "[Launcher]\nTriggerTime=" + std::to_string(settleTime) +
                           "\nLogInfo=1\nLogWarning=1\nLogError=1\nDebugLog=" + Path("trace.log") +
                           "\nLauncherLog=" + logged + "=" + Path("summary.txt") + "\n" + settings);
        std::vector<std::string> command = environment;
        // What environment names comes before the program and must turn into it, as env does, or
        // sh with exec: Id() has to be the Launcher's own, since Kill, Interrupt and ReadersOfPipe
        // use it.
        command.insert(command.end(), {WEFT_LAUNCHER, "-N=" + Path("l.ini"), "-S0,0,0", Path("sales.qsl")});
        launcher_.emplace(command, ChildOptions{.sharesStreams = true});
        ASSERT_TRUE(*launcher_) << launcher_->Error().message();
    }
    /// With runs that last until the test has written their second input.
    void StartWithPipe(const WatchedCard& output, const std::string& rule = "=Id:Left") {
        // Replaces Main.qmc and the cards and starts at once, so settings, others and copies of
        // the old map have to be made before the call. A run that has its first file then hangs on
        // the pipe until the test feeds and closes it, which lets a test act while a run is under
        // way.
        Write("Main.qmc", CompiledPair(false, rule));
        ASSERT_EQ(RunCommand({"mkfifo", Path("pipe")}), 0);
        watch.cards = {{.isInput = true, .text = "in/*.l", .triggers = true, .afterSuccess = AfterSuccess::Delete},
                       {.isInput = true, .text = Path("pipe")},
                       output};
        Start();
    }
    /// Once a map reads it.
    int OpenPipe() const {
        int pipe = -1;
        // Opening a pipe for writing without blocking fails as long as nobody has it open for
        // reading, so success means that a run has reached this input. The caller closes the
        // descriptor; the reader gets its end of file only then.
        EXPECT_TRUE(Soon([&] { return (pipe = open(Path("pipe").c_str(), O_WRONLY | O_NONBLOCK)) >= 0; }));
        return pipe;
    }
    int64_t ReadersOfPipe() const {
        // Looks at the links in /proc for the open files of the Launcher. A descriptor may be
        // closed between the listing and the reading of its link, so an error only means that it
        // is not counted.
        const std::filesystem::directory_iterator open("/proc/" + std::to_string(launcher_->Id()) + "/fd");
        return std::ranges::count_if(open, [&](const auto& file) {
            std::error_code error;
            return std::filesystem::read_symlink(file.path(), error) == Path("pipe");
        });
    }
    // On the control port the word 1 asks for the end, 2 for a pause, 3 for going on and 4 for the
    // state; the first three are answered with themselves. The result is the exit code, or -1 if
    // the process has not ended in time.
    int Stop() {
        Socket control = Connect("control");
        EXPECT_EQ(Ask(control, Words({1}), 4), Words({1}));
        return launcher_->Wait({.time = kPatience}).value_or(-1);
    }

    Socket Pause() {
        Socket control = Connect("control");
        EXPECT_EQ(Ask(control, Words({2}), 4), Words({2}));
        // The answer to 2 does not yet mean that all runs are done, so the state is asked until it
        // is 3; 4 would mean that it still runs. The caller can send the 3 that ends the pause
        // over the same socket.
        EXPECT_TRUE(Soon([&] { return Ask(control, Words({4}), 4) == Words({3}); })) << "paused";
        return control;
    }

    /// Everybody in its group.
    int Interrupt() {
        EXPECT_EQ(RunCommand({"kill", "-INT", "--", "-" + std::to_string(launcher_->Id())}), 0);
        return launcher_->Wait({.time = kPatience}).value_or(-1);
    }

    // SIGKILL cannot be caught, so nothing is tidied up, as in a crash. The wait makes sure that
    // the process and its locks are gone before the next Start.
    void Kill() {
        EXPECT_EQ(RunCommand({"kill", "-9", std::to_string(launcher_->Id())}), 0);
        launcher_->Wait();
    }

    /// Names end in .tmp until they are whole.
    void Drop(const std::string& name, const std::string& content) const {
        ASSERT_FALSE(WriteFileSafely(Path(name), content));
    }
    template <class Condition>
    static bool Soon(Condition&& condition) {
        const auto end = std::chrono::steady_clock::now() + kPatience;
        while (!condition()) {
            if (std::chrono::steady_clock::now() > end) return false;
            Sleep(std::chrono::milliseconds(2));
        }
        return true;
    }
    bool Comes(const std::string& name) const {
        return Soon([&] { return FileExists(Path(name)); });
    }
    static size_t Count(const std::string& text, std::string_view word) {
        size_t count = 0;
        for (size_t at = 0; (at = text.find(word, at)) != text.npos; ++at) ++count;
        return count;
    }
    size_t Count(const std::string& folder) const { return ListFolder(Path(folder)).value().size(); }

    /// The port is told by the trace.
    Socket Connect(const std::string& name) const {
        uint16_t port = 0;
        EXPECT_TRUE(Soon([&] {
            const std::string trace = ReadTextFile(Path("trace.log")).value_or("");
            const size_t at = trace.find(": " + name + " ");
            // The line must be complete, or a port half written would be taken, 47 for 4711. The
            // number begins behind a colon, a blank, the name and another blank, hence size + 3
            // below.
            if (at == trace.npos || trace.find('\n', at) == trace.npos) return false;
            port = static_cast<uint16_t>(std::atoi(trace.c_str() + at + name.size() + 3));
            return port != 0;
        }));
        Socket socket = ConnectTo(port, "localhost");
        if (!socket) throw std::system_error(socket.Error());
        return socket;
    }
    // An empty request only reads on, which the callers use for the rest of an answer or for the
    // next message. Exactly size bytes are waited for, so a size that is too large holds the test
    // up for kPatience.
    static std::string Ask(Socket& socket, const std::string& request, size_t size) {
        EXPECT_TRUE(socket.Write(request, kPatience));
        std::string answer(size, '\0');
        EXPECT_TRUE(ReadExactly(socket, answer.data(), size, kPatience));
        return answer;
    }
    /// One of the figures of the status port, by its place. News may come before the answer, such as that it is
    /// running.
    static uint32_t Figure(Socket& status, size_t place) {
        // Each message begins with its whole length, that word included, highest byte first. A
        // length of 124 marks the answer; other messages are read and dropped. place counts from
        // the start of the message, whose first word is already read, so the figure at 16 stands
        // at byte 12 of the rest.
        constexpr uint32_t kAnswer = 124, kWord = 4;
        for (std::string head = Ask(status, Words({8, 0}), kWord);; head = Ask(status, "", kWord)) {
            const uint32_t length = LoadBe32(head.data());
            const std::string message = Ask(status, "", length - kWord);
            if (length == kAnswer) return LoadBe32(message.data() + place - kWord);
        }
    }

    static constexpr uint16_t kBatch = 102;

    WatchDefinition watch;
    std::vector<WatchDefinition> others;
    std::string settings;
    uint32_t settleTime = 0;               ///< seconds
    std::string logged = "CSEWH";          ///< sections of the summary log
    std::vector<std::string> environment;  ///< `env` and variables, or nothing

  private:
    std::optional<ChildProcess> launcher_;
};

TEST_F(Launched, AFileBecomesAnOutput) {
    Drop("in/early.txt", "A0,1,2.00\n");
    Start();
    ASSERT_TRUE(Comes("out/early.inv")) << Read("trace.log");
    EXPECT_EQ(RunCommand({WEFT_LAUNCHER, "-N=" + Path("l.ini"), "-S0,0,0", Path("sales.qsl")}), 1)
        << "a second one does not start, and leaves the logs of the first";
    Drop("in/a.txt", "A1,3,12.25\n");
    Drop("in/bad.txt", "A1,x,1.00\n");
    ASSERT_TRUE(Comes("out/a.inv"));
    EXPECT_EQ(Read("out/a.inv"), "A1,36.75\n");
    EXPECT_TRUE(Soon([&] { return Count("in") == 1; })) << "sources go once they are done";
    EXPECT_EQ(Read("in/bad.txt"), "A1,x,1.00\n") << "and stay when something of them is wrong";

    Socket status = Connect("status");
    // Three files were dropped, early, a and bad, and a run with a wrong record counts as well:
    // the summary below tells the same 3.
    EXPECT_TRUE(Soon([&] { return Figure(status, 16) == 3 && Figure(status, 20) == 0; }));
    EXPECT_EQ(Figure(status, 64), 4u) << "running";
    EXPECT_EQ(Stop(), 0);
    const std::string summary = Read("summary.txt");
    for (const char* text : {"Sales", "The Launcher is running", "MAP WARNING", "in/bad.txt",
                             "bad.txt line 1: Order, Count 'x' is no number", "Maps run:\t\t3"})
        EXPECT_NE(summary.find(text), summary.npos) << text << "\n" << summary;
}

TEST_F(Launched, WithoutALogStandardErrorTellsWhatFailed) {
    environment = {"sh", "-c", "exec \"$@\" 2>'" + Path("said") + "'", "sh"};
    Drop("in/bad.txt", "A1,x,1.00\n");
    const std::string fault = "bad.txt line 1: Order, Count 'x' is no number";
    // A write to /dev/full fails as on a full disk. In the first turn no section is logged, so no
    // lack is told; in the second the summary fails and says so. Either way the fault of the map
    // is told once.
    std::filesystem::create_symlink("/dev/full", Path("summary.txt"));
    for (const char* sections : {"", "CSEWH"}) {
        logged = sections;
        Start();
        EXPECT_TRUE(Soon([&] { return Read("said").find(fault) != std::string::npos; })) << Read("said");
        EXPECT_EQ(Stop(), 0);
        const std::string said = Read("said"), lack = "launcherapp: The summary log cannot be written: ";
        EXPECT_EQ(said.starts_with(lack), !logged.empty()) << said;
        EXPECT_EQ(Count(said, "launcherapp: " + Path("Main.qmc") + ": "), 1u) << said;
        Write("said", "");
    }
}

TEST_F(Launched, RecordsThatMayBeWrongAreCounted) {
    watch.options.dwFailFlags = 0x200000;  // ignored
    watch.options.bAuditOn = 1;
    watch.options.dwAuditLog = AUDIT_ALWAYS;
    CopyText(watch.options.szAuditDir, sizeof watch.options.szAuditDir, "why.log");
    // A2 has a wrong count, A3 a wrong count and a wrong price: records are counted, not fields,
    // so the summary tells 2 and not 3. The run still makes its output.
    Drop("in/a.txt", "A1,3,12.25\nA2,x,1.00\nA3,y,z\nA4,1,1.00\n");
    Start();
    EXPECT_TRUE(Comes("out/a.inv"));
    EXPECT_EQ(Stop(), 0);
    const std::string log = Read("summary.txt");
    EXPECT_NE(log.find("WRONG DATA\t" + Path("Main.qmc") + ": records that are wrong in " + Path("in/a.txt") +
                       ": 2; why: " + Path("why.log")),
              log.npos)
        << log;
}

TEST_F(Launched, ASourceThatHasToStayIsTold) {
    // A file stands where the backup needs a folder, so the copy cannot be made. The map itself
    // succeeds, yet its source must not be deleted.
    Write("blocked", "no folder");
    watch.cards[0].backupFlags = kBackupOn | kBackupAlways | kBackupOwnFolder;
    watch.cards[0].backup = Path("blocked/copy.txt");
    Drop("in/a.txt", "A1,3,12.25\n");
    Start();
    EXPECT_TRUE(Comes("out/a.inv"));
    EXPECT_EQ(Stop(), 0);
    EXPECT_EQ(Count("in"), 1u) << "it is the only copy";
    for (const char* text : {"MAP WARNING", "in/a.txt stays: the next start maps it again"})
        EXPECT_NE(Read("summary.txt").find(text), std::string::npos) << Read("summary.txt");
}

/// As two Launchers with one table of files do.
TEST_F(Launched, AFileThatAnotherRunHasRemovedIsNoFailure) {
    settings = "[Resource Manager]\nCentralMgmt=1\n";
    // Both watches take the same files and differ in their output. The one that comes second finds
    // the file gone: 9 outputs in all, not 18, and no error.
    others = {watch};
    others[0].cards[1].text = "out/*.other";
    for (int i = 0; i < 9; ++i) Drop("in/" + std::to_string(i) + ".txt", "A1,3,12.25\n");
    Start();
    EXPECT_TRUE(Soon([&] { return Count("in") == 0; }));
    EXPECT_EQ(Stop(), 0);
    EXPECT_EQ(Count("out"), 9u);
    EXPECT_EQ(Read("summary.txt").find("MAP ERROR"), std::string::npos) << Read("summary.txt");
}

TEST_F(Launched, AnInterruptFromTheKeyboardLeavesCommandsTheirTime) {
    environment = {"setsid"};  // the group that gets it
    // begun shows that the command is at work before the interrupt comes. done is filled only
    // after the sleep, so it is whole only if the command was left to finish.
    watch.cards[1] = {.adapter = kBatch, .text = "-cmd \"sh -c 'touch begun; sleep 0.3; cat > done'\""};
    Drop("in/a.txt", "A1,3,12.25\n");
    Start();
    ASSERT_TRUE(Comes("begun"));
    EXPECT_EQ(Interrupt(), 0);
    EXPECT_EQ(Read("done"), "A1,36.75\n");
}

/// Also where a shell reads the command.
TEST_F(Launched, ANameIsAValueInACommand) {
    watch.cards[1] = {.adapter = kBatch, .text = "-cmd \"sh -c 'cat > *.inv'\""};
    // Read by a shell, these would be split at blanks, open a quote or run touch. Each has to come
    // out as the plain name of a file, and no file "owned" may appear.
    const std::vector<std::string> names = {"orders (1)", "O'Brien & Co", "$(touch owned);\"x"};
    for (const std::string& name : names) Drop("in/" + name + ".txt", "A1,3,12.25\n");
    Start();
    EXPECT_TRUE(Soon([&] { return Count("in") == 0; }));
    EXPECT_EQ(Stop(), 0);
    for (const std::string& name : names) EXPECT_EQ(Read(name + ".inv"), "A1,36.75\n") << name;
    EXPECT_FALSE(FileExists(Path("owned")));
}

TEST_F(Launched, ANameThatArrivesStandsForNothingElse) {
    for (const char* name : {"kept", "evil"}) ASSERT_FALSE(CreateFolder(Path(name)));
    // KEPT stands in the texts of the watch and is replaced. ORDERS stands only in the name of the
    // file that arrives, where it must stay as it is: replaced, it would lead the output to the
    // folder evil.
    Write("names.txt", "KEPT=kept\nORDERS=../evil/a\n");
    settings = "ResourceCfgFile=" + Path("names.txt") + "\n";
    watch.cards[0].backup = "%KEPT%/*.txt";
    watch.cards[0].backupFlags = kBackupOn | kBackupAlways | kBackupOwnFolder;
    watch.options.bAuditOn = 1;
    watch.options.dwAuditLog = AUDIT_ALWAYS;
    CopyText(watch.options.szAuditDir, sizeof watch.options.szAuditDir, "%KEPT%/*.log");
    watch.options.dwFailFlags = 0xFF;  // on all warnings
    // No value is given for NOBODY: it stays in the name and is told once. It does not fail the
    // run either, since with the flags above a failed run would have kept its source.
    watch.cards[1].text = "out/*%NOBODY%.inv";
    Drop("in/%ORDERS%.txt", "A1,3,12.25\n");
    Start();
    EXPECT_TRUE(Soon([&] { return Count("in") == 0; }));
    EXPECT_EQ(Stop(), 0);
    EXPECT_EQ(ListFolder(Path("out")), std::vector<std::string>{"%ORDERS%%NOBODY%.inv"});
    EXPECT_EQ(Count(Read("summary.txt"), "no value is known for %NOBODY%"), 1u) << Read("summary.txt");
    EXPECT_EQ(ListFolder(Path("kept")), (std::vector<std::string>{"%ORDERS%.log", "%ORDERS%.txt"}));
    EXPECT_EQ(Count("evil"), 0u);
}

TEST_F(Launched, AWatchThatStartsItselfIsTold) {
    watch.cards[1].text = "in/*-done.txt";
    watch.schedule = {.isOn = true, .interval = 1, .unit = WatchSchedule::Unit::Days};
    Start();
    EXPECT_TRUE(Soon([&] { return Read("summary.txt").find("Main starts itself again") != std::string::npos; }));
    EXPECT_EQ(Stop(), 0);
}

TEST_F(Launched, SchedulesRunMaps) {
    watch.cards[0] = {.isInput = true, .text = "Source.txt"};
    watch.cards[1].text = "out/report";
    watch.schedule = {.isOn = true, .options = WatchSchedule::kOnlyOnce};
    Start();
    ASSERT_TRUE(Comes("out/report"));
    EXPECT_EQ(Stop(), 0);
    const std::string trace = Read("trace.log");
    for (const char* line : {"VRXLN2133I", "time to run is ", "interval is 1 at 0:0:0"})
        EXPECT_NE(trace.find(line), trace.npos) << line << trace;
    EXPECT_NE(Read("summary.txt").find("Maps run:\t\t1"), std::string::npos);
}

TEST_F(Launched, TheTraceTellsOfMapsThatRulesRun) {
    Write("Called.qmc", OrdersMap());
    Mill mill;
    mill.Text("Id", 1, 12);
    mill.Row("Line", {{"Id"}});
    // The rule runs a map that works, one that does not exist and one whose input is missing.
    // EITHER puts an empty text in place of a failure, so the outer map still writes its output.
    mill.Map("Main", {{"Source", "Line"}}, {{"Target", "Line"}},
             {{"Id:Target", R"(=EITHER(RUN("Called.qmc"), "") + EITHER(RUN("none.qmc"), "") + )"
                            R"(EITHER(RUN("Called.qmc", "-IF1 gone.txt"), ""))"}});
    Write("Main.qmc", Compiled(mill));
    Drop("in/a.txt", "x\n");
    Start();
    ASSERT_TRUE(Comes("out/a.inv"));
    EXPECT_EQ(Stop(), 0);
    const std::string trace = Read("trace.log");
    for (const char* line : {"VRXLN2151I", "VRXLN4125E", "VRXLN3109W"})
        EXPECT_NE(trace.find(line), trace.npos) << line << trace;
}

TEST_F(Launched, InputsThatBelongTogetherMeet) {
    Write("Main.qmc", CompiledPair());
    watch.cards = {{.isInput = true, .text = "in/*.l", .triggers = true, .afterSuccess = AfterSuccess::Delete},
                   {.isInput = true, .text = "in/*.r", .triggers = true, .afterSuccess = AfterSuccess::Delete},
                   {.text = "out/*"}};
    Start();
    // The halves meet by what the star stands for and not by the order of arrival: b.r comes
    // before b.l, and a.l long before a.r. c.l has no partner and must stay.
    const std::pair<const char*, const char*> kFiles[] = {
        {"in/a.l", "a1\n"}, {"in/b.r", "b2\n"}, {"in/c.l", "c1\n"}, {"in/b.l", "b1\n"}, {"in/a.r", "a2\n"}};
    for (const auto& [name, content] : kFiles) Drop(name, content);
    ASSERT_TRUE(Comes("out/a") && Comes("out/b"));
    EXPECT_EQ(Read("out/a"), "a1,a2\n");
    EXPECT_EQ(Read("out/b"), "b1,b2\n");
    EXPECT_TRUE(Soon([&] { return Count("in") == 1; }));
    EXPECT_EQ(Count("out"), 2u) << "c waits for its other half";
    EXPECT_EQ(Stop(), 0);
}

TEST_F(Launched, OneFileOfAPairIsSentAgain) {
    Write("Main.qmc", CompiledPair());
    watch.cards = {{.isInput = true, .text = "in/*.l", .triggers = true, .afterSuccess = AfterSuccess::Delete},
                   {.isInput = true, .text = "in/*.r", .triggers = true, .afterSuccess = AfterSuccess::Delete},
                   {.text = "out/*"}};
    Start();
    Drop("in/a.l", "old\n");
    Socket status = Connect("status");
    EXPECT_TRUE(Soon([&] { return Figure(status, 40) == 1; })) << "it waits for the other one";
    RemoveFile(Path("in/a.l"));
    // a.l has arrived but is gone again, so the run that a.r completes fails. Sending only a.l
    // again must then be enough, as a.r lies there unchanged.
    Drop("in/a.r", "right\n");
    EXPECT_TRUE(Soon([&] { return Read("summary.txt").find("MAP ERROR") != std::string::npos; }));
    Drop("in/a.l", "new\n");
    ASSERT_TRUE(Comes("out/a"));
    EXPECT_EQ(Read("out/a"), "new,right\n");
    EXPECT_EQ(Stop(), 0);
}

TEST_F(Launched, NoFileIsReplacedBeforeTheNextMapHasTakenIt) {
    for (const char* name : {"star", "fixed"}) ASSERT_FALSE(CreateFolder(Path(name)));
    Mill mill;
    mill.Text("Id", 1, 12);
    mill.Row("Line", {{"Id"}});
    mill.Map("Main", {{"Source", "Line"}}, {{"Target", "Line"}}, {{"Id:Target", "=Id:Source"}});
    Write("Line.qmc", Compiled(mill));
    const auto copy = [&](const std::string& from, const std::string& to, bool appends) {
        WatchDefinition next = watch;
        next.map = Path("Line.qmc");
        next.cards = {{.isInput = true, .text = from, .triggers = true, .afterSuccess = AfterSuccess::Delete},
                      {.text = to, .appends = appends}};
        return next;
    };
    // A chain of three maps: from in to star, from star to fixed, from fixed to the end of
    // out/all. All five files have one name, so each step writes to the same path again and again.
    watch = copy("in/*.l", "star/*.l", false);
    others = {copy("star/*.l", "fixed/one.l", false), copy("fixed/*.l", "out/all", true)};
    // The delay leaves time for the map before to write its next file while the last one is not
    // yet taken. A file replaced too soon would be missing from the five lines in out/all.
    others[0].startDelay = others[1].startDelay = 100;
    Start();
    constexpr int kFiles = 5;
    std::string expected;
    for (int i = 0; i < kFiles; ++i) {
        Drop("in/same.l", std::to_string(i) + "\n");
        EXPECT_TRUE(Soon([&] { return !FileExists(Path("in/same.l")); }));
        expected += std::to_string(i) + "\n";
    }
    EXPECT_TRUE(Soon([&] { return ReadTextFile(Path("out/all")).value_or("").size() == expected.size(); }));
    EXPECT_EQ(Stop(), 0);
    EXPECT_EQ(Read("out/all"), expected);
    EXPECT_NE(Read("summary.txt").find("Failed:\t\t\t0"), std::string::npos) << Read("summary.txt");
}

TEST_F(Launched, ARunWaitsForTheFolderOfItsTarget) {
    watch.cards[1] = {.text = "away/*.inv", .retryCount = 60, .retryInterval = 1};
    Drop("in/a.txt", "A1,3,12.25\n");
    Start();
    EXPECT_TRUE(Soon([&] { return Read("summary.txt").find("MAP WAITS") != std::string::npos; }));
    ASSERT_FALSE(CreateFolder(Path("away")));
    EXPECT_TRUE(Comes("away/a.inv"));
    EXPECT_EQ(Stop(), 0);
}

TEST_F(Launched, TheTimeOfARunBeginsWhenItHasItsFiles) {
    StartWithPipe({.text = "out/all", .appends = true});
    Socket monitor = Connect("monitor");
    // Type, a word, and the size of what follows; in the answer one word more.
    constexpr size_t kHead = 10;
    const std::string head = Ask(monitor, "1...", kHead);
    Ask(monitor, "", LoadBe32(head.data() + 6) + 4);
    // Both runs append to out/all, so the second gets it only when the first is done, and the
    // first lasts at least this long, as its pipe is fed after the sleep. A start told at the
    // arrival of the file would give a difference near 0.
    constexpr std::chrono::milliseconds kRun{50};
    for (const char* name : {"in/a.l", "in/b.l"}) Drop(name, "x\n");
    for (int i = 0; i < 2; ++i) {
        const int pipe = OpenPipe();
        Sleep(kRun);
        EXPECT_EQ(write(pipe, "y\n", 2), 2);
        close(pipe);
        ASSERT_TRUE(Soon([&] { return Count("in") == static_cast<size_t>(1 - i); }));
    }
    std::vector<uint32_t> starts;  // milliseconds
    while (starts.size() < 2) {
        const std::string next = Ask(monitor, "", kHead);
        const std::string data = Ask(monitor, "", LoadBe32(next.data() + 6));
        // Messages that begin with a 1 tell a start and have its time at byte 20 of their data;
        // the others are read to their end and dropped.
        if (next[0] == 1) starts.push_back(LoadBe32(data.data() + 20));
    }
    EXPECT_GE(starts[1] - starts[0], kRun.count()) << "one waits for the other, as both append to a file";
    EXPECT_EQ(Stop(), 0);
}

TEST_F(Launched, AFileThatChangesBeforeItsMapReadsItIsMappedOnce) {
    StartWithPipe({.text = "out/all", .appends = true});
    const auto feed = [&](auto&& meanwhile) {
        const int pipe = OpenPipe();
        meanwhile();
        EXPECT_EQ(write(pipe, "y\n", 2), 2);
        close(pipe);
    };
    Drop("in/a.l", "a\n");
    feed([&] {
        Drop("in/b.l", "old\n");
        Socket status = Connect("status");
        EXPECT_TRUE(Soon([&] { return Figure(status, 44) == 1; })) << "it waits, as both append to a file";
        // b.l changes while its run waits for out/all. That run has not read it yet, so it takes
        // the new content and no second run is due: out/all gets one line for b.
        Drop("in/b.l", "new\n");
        Sleep(std::chrono::milliseconds(50));  // until it is told
    });
    ASSERT_TRUE(Soon([&] { return !FileExists(Path("in/a.l")); }));
    feed([] {});
    EXPECT_TRUE(Soon([&] { return Count("in") == 0; }));
    Pause();  // waits for all runs
    EXPECT_EQ(Stop(), 0);
    EXPECT_EQ(Read("out/all"), "a,y\nnew,y\n");
    EXPECT_NE(Read("summary.txt").find("Failed:\t\t\t0"), std::string::npos) << Read("summary.txt");
}

TEST_F(Launched, WhoReplacesAFileByALinkShowsNothing) {
    StartWithPipe({.text = "out/all", .appends = true});
    Write("secret", "s\n");
    Drop("in/a.l", "a\n");
    const int pipe = OpenPipe();
    Drop("in/b.l", "b\n");
    Socket status = Connect("status");
    EXPECT_TRUE(Soon([&] { return Figure(status, 44) == 1; })) << "it waits";
    RemoveFile(Path("in/b.l"));
    // Since its arrival the name has come to mean another file. The run must refuse the link: read
    // through it, the text of secret would end in out/all.
    std::filesystem::create_symlink(Path("secret"), Path("in/b.l"));
    EXPECT_EQ(write(pipe, "y\n", 2), 2);
    close(pipe);
    ASSERT_TRUE(Soon([&] { return !FileExists(Path("in/a.l")); }));
    close(OpenPipe());  // the other input is opened all the same
    EXPECT_TRUE(Soon([&] { return Read("summary.txt").find("Permission denied") != std::string::npos; }));
    EXPECT_EQ(Stop(), 0);
    EXPECT_EQ(Read("out/all"), "a,y\n");
    EXPECT_EQ(Read("secret"), "s\n");
}

TEST_F(Launched, TheLastVersionOfASourceThatStaysIsMapped) {
    settleTime = 1;
    watch.cards[0].afterSuccess = AfterSuccess::Keep;
    Start();
    for (const char* price : {"1.00", "2.00"}) {
        // Written in place and not by a rename, so the name can show before the content does; the
        // settle time of 1 second lets the content follow. The source stays, so the second turn
        // depends on the change being noticed.
        File(Path("in/a.txt"), FileMode::Create).Write(std::string("A1,1,") + price + "\n");
        EXPECT_TRUE(Soon([&] { return ReadTextFile(Path("out/a.inv")) == std::string("A1,") + price + "\n"; }))
            << price;
    }
    EXPECT_EQ(Stop(), 0);
}

TEST_F(Launched, AFileThatChangesWhileItsMapRunsIsMappedAgain) {
    StartWithPipe({.text = "out/*"});
    for (const std::string name : {"early", "late"}) {
        Drop("in/" + name + ".l", "old\n");
        std::fstream writer;
        // The first run gets 1 as its second input and is void, as its file changes meanwhile; the
        // second gets 2. The output has to be new,2 when it first appears, so nothing of the void
        // run may be stored.
        for (const char* line : {"1\n", "2\n"}) {
            const int pipe = OpenPipe();
            // Opened without truncating: "new" is as long as "old" and replaces it in place. early
            // is written before the run gets its second input, late only afterwards; in both cases
            // the file is still open for writing when the run gets its 1.
            if (*line == '1') writer.open(Path("in/" + name + ".l"));
            if (name == "early" && writer.is_open()) writer << "new\n" << std::flush;
            EXPECT_EQ(write(pipe, line, 2), 2);
            close(pipe);
            if (*line == '2') break;
            Sleep(std::chrono::milliseconds(50));
            if (name == "late") writer << "new\n";
            writer.close();
        }
        ASSERT_TRUE(Comes("out/" + name));
        EXPECT_EQ(Read("out/" + name), "new,2\n");
        EXPECT_TRUE(Soon([&] { return Count("in") == 0; }));
    }
    EXPECT_EQ(Stop(), 0);
}

TEST_F(Launched, WhatAVoidRunHasSentIsTold) {
    StartWithPipe({.text = "out/*"}, R"(=EITHER(PUT("FILE", "sent", Id:Left), "") + Id:Left)");
    Drop("in/a.l", "old\n");
    int pipe = OpenPipe();
    // The temporary stream is closed at the end of this line, so the file has changed before the
    // run gets its second input. The run is void and is repeated, but what PUT has sent is not
    // taken back; the summary says so and counts no failure.
    std::ofstream(Path("in/a.l")) << "new\n";
    EXPECT_EQ(write(pipe, "1\n", 2), 2);
    close(pipe);
    EXPECT_TRUE(Soon([&] { return Read("summary.txt").find("but what rules have sent") != std::string::npos; }));
    pipe = OpenPipe();
    EXPECT_EQ(write(pipe, "2\n", 2), 2);
    close(pipe);
    EXPECT_TRUE(Comes("out/a"));
    EXPECT_EQ(Stop(), 0);
    EXPECT_EQ(Read("out/a"), "new,2\n");
    EXPECT_NE(Read("summary.txt").find("Failed:\t\t\t0"), std::string::npos) << Read("summary.txt");
}

TEST_F(Launched, ACrashLosesNothing) {
    settings = "[FileAdapter]\nJournaling=" + Path("journal") + "\n";
    constexpr int kFiles = 60;
    for (int i = 0; i < kFiles; ++i) Drop("in/f" + std::to_string(i) + ".txt", "A1,3,12.25\n");
    // Killed after at least 1, 20 and 40 outputs. At the end a work file left in out would make
    // the count more than 60, and a lost source would make it less.
    for (const size_t done : {1, 20, 40}) {
        Start();
        ASSERT_TRUE(Soon([&] { return Count("out") >= done; }));
        Kill();
    }
    Start();
    ASSERT_TRUE(Soon([&] { return Count("in") == 0; }));
    EXPECT_EQ(Stop(), 0);
    EXPECT_EQ(Count("out"), size_t{kFiles}) << "and nothing half written";
    for (int i = 0; i < kFiles; ++i) EXPECT_EQ(Read("out/f" + std::to_string(i) + ".inv"), "A1,36.75\n");
}

TEST_F(Launched, ACrashWithoutAJournalStoresNothingTwice) {
    constexpr size_t kFiles = 90;
    watch.cards[1] = {.text = "out/all", .appends = true};
    for (size_t i = 0; i < kFiles; ++i) Drop("in/f" + std::to_string(i) + ".txt", "A1,3,12.25\n");
    for (const size_t done : {1, 30, 60}) {
        Start();
        // out/all is read only once it is there. All runs add to this one file, so a run stored
        // twice after a kill would show as a line too many: exactly 90 are allowed.
        ASSERT_TRUE(Soon([&] { return Count("out") != 0 && Count(Read("out/all"), "A1,36.75\n") >= done; }));
        Kill();
    }
    Start();
    ASSERT_TRUE(Soon([&] { return Count("in") == 0; }));
    EXPECT_EQ(Stop(), 0);
    EXPECT_EQ(Count(Read("out/all"), "A1,36.75\n"), kFiles);
}

TEST_F(Launched, WhatWasBeingSentAtACrashIsNotSentAgain) {
    // The command takes the data and then hangs until go exists, so the kill comes when nobody can
    // tell whether the sending succeeded. Such data must not be sent a second time without being
    // asked for.
    watch.cards[1] = {.adapter = kBatch, .text = "-cmd \"sh -c 'cat >> sent; while [ ! -e go ]; do sleep 0.1; done'\""};
    for (const bool hasJournal : {false, true}) {
        settings = hasJournal ? "[FileAdapter]\nJournaling=" + Path("journal") + "\n" : "";
        Write("sent", "");
        Drop("in/a.txt", "A1,3,12.25\n");
        Start();
        EXPECT_TRUE(Soon([&] { return !Read("sent").empty(); }));
        Kill();
        Write("go", "");
        // Two more starts, as the note beside a.txt has to hold for more than one. Each maps only
        // b.txt, so 2 files stay in the folder.
        for (const std::string order : {"A2", "A3"}) {
            Start();
            Drop("in/b.txt", order + ",1,1.00\n");
            EXPECT_TRUE(
                Soon([&] { return Count(Read("sent"), order) != 0 && Count("in") == 2; }));  // a.txt and its note
            EXPECT_EQ(Stop(), 0);
        }
        EXPECT_EQ(Read("sent"), "A1,36.75\nA2,1.00\nA3,1.00\n");
        Start();
        // Touching the file is the sign that it may be sent again; then it goes, and its note with
        // it.
        RunCommand({"touch", Path("in/a.txt")});
        EXPECT_TRUE(Soon([&] { return Count("in") == 0; }));
        EXPECT_EQ(Stop(), 0);
        RemoveFile(Path("go"));
    }
}

TEST_F(Launched, WhatWaitedForItsServerAtACrashIsSentLater) {
    // Without go the command fails before it has read anything, so nothing was sent and the run
    // waits. After the kill, unlike in the test before, the file has to be sent, and only once.
    watch.cards[1] = {
        .adapter = kBatch, .text = "-cmd \"sh -c 'test -e go && cat >> sent'\"", .retryCount = 100, .retryInterval = 1};
    for (const bool hasJournal : {false, true}) {
        settings = hasJournal ? "[FileAdapter]\nJournaling=" + Path("journal") + "\n" : "";
        Write("sent", "");
        Write("summary.txt", "");
        Drop("in/a.txt", "A1,3,12.25\n");
        Start();
        EXPECT_TRUE(Soon([&] { return Count(Read("summary.txt"), "MAP WAITS") != 0; }));
        Kill();
        Write("go", "");
        Start();
        EXPECT_TRUE(Soon([&] { return Count("in") == 0; }));
        EXPECT_EQ(Stop(), 0);
        EXPECT_EQ(Read("sent"), "A1,36.75\n");
        RemoveFile(Path("go"));
    }
}

TEST_F(Launched, AJournalThatCannotBeWrittenIsTold) {
    settings = "[FileAdapter]\nJournaling=" + Path("journal") + "\n";
    Drop("in/a.txt", "A1,3,12.25\n");
    Start();
    ASSERT_TRUE(Comes("out/a.inv"));
    // Takes the folder away from the running Launcher. Two more files are mapped all the same, and
    // the lack is told once, not for each of them.
    std::filesystem::rename(Path("journal"), Path("gone"));
    for (const char* name : {"b", "c"}) Drop(std::string("in/") + name + ".txt", "A1,3,12.25\n");
    EXPECT_TRUE(Comes("out/b.inv") && Comes("out/c.inv"));
    EXPECT_EQ(Stop(), 0);
    EXPECT_EQ(Count(Read("summary.txt"), "The journal cannot be written"), 1u) << Read("summary.txt");
}

#ifndef __SANITIZE_ADDRESS__  // wants to be the first library itself
/// What the journal says is believed after a failure of power: then the disk has only what was flushed before.
TEST_F(Launched, NewDataReachTheDiskBeforeTheJournalCountsOnThem) {
    Mill mill;
    mill.Text("Id", 1, 12);
    mill.Row("Line", {{"Id"}});
    mill.Map("Main", {{"Source", "Line"}}, {{"First", "Line"}, {"Second", "Line"}},
             {{"Id:First", "=Id:Source"}, {"Id:Second", "=Id:Source"}});
    Write("Main.qmc", Compiled(mill));
    watch.cards = {{.isInput = true, .text = "in/*.txt", .triggers = true, .afterSuccess = AfterSuccess::Delete},
                   {.text = "out/*.one"},
                   {.text = "out/all", .appends = true}};
    settings = "[FileAdapter]\nJournaling=" + Path("journal") + "\n";
    environment = {"env", "LD_PRELOAD=" WEFT_FLUSH_LOG, "FLUSH_LOG=" + Path("flushes")};
    Write("out/all", "old\n");
    Drop("in/a.txt", "x\n");
    Start();
    ASSERT_TRUE(Soon([&] { return Count("in") == 0; }));
    EXPECT_EQ(Stop(), 0);
    EXPECT_EQ(Read("out/all"), "old\nx\n");

    std::string steps;
    std::istringstream flushes(Read("flushes"));
    // Each line begins with an action and a name. getline drops the rest of the line into what,
    // which the loop then reads anew.
    for (std::string what, name; flushes >> what >> name; std::getline(flushes, what)) {
        if (what == "flush" && name.starts_with("Q4F")) steps += "journal, ";
        if (what == "flush" && name.starts_with("#")) steps += "data, ";  // which has no name yet
        if (what == "flush" && name == "all") steps += "appended, ";
        if (what == "rename" && name.ends_with("O1.tmp")) steps += "placed, ";
    }
    // Both outputs are flushed before the journal is, and only then is the first renamed to its
    // place. The journal is flushed once more before the appended file. In another order the
    // journal could promise data that a failure of power has lost.
    EXPECT_EQ(steps, "data, data, journal, placed, journal, appended, ");
}
#endif

TEST_F(Launched, APauseHoldsWhatArrives) {
    Start();
    Socket control = Pause();
    Drop("in/later.txt", "A1,3,12.25\n");
    Sleep(std::chrono::milliseconds(200));
    EXPECT_EQ(Count("out"), 0u);
    EXPECT_EQ(Ask(control, Words({3}), 4), Words({3}));
    EXPECT_TRUE(Comes("out/later.inv"));
    EXPECT_EQ(Stop(), 0);
}

/// Whoever gave the messages gives them only once.
TEST_F(Launched, WhatWasFetchedIsMappedBeforeItEnds) {
    constexpr uint16_t kQueue = 152;
    environment = {"env", std::string("VRX_HOME=") + TEST_ADAPTERS, "ADAPTER_LOG=" + Path("calls")};
    watch.cards[0] = {
        .isInput = true, .adapter = kQueue, .text = "-lines -queue " + Path("queue") + " -qty 2", .triggers = true};
    watch.cards[1] = {.text = "out/all.inv", .appends = true};
    // With one run at a time, messages already fetched may still wait for their run when the stop
    // comes. They would not be given again, so all five have to be in the output before the exit.
    watch.mostRuns = 1;
    std::string orders, invoices;
    for (int i = 1; i <= 5; ++i) {
        orders += "A" + std::to_string(i) + ",1,1.00\n";
        invoices += "A" + std::to_string(i) + ",1.00\n";
    }
    Write("queue", orders);
    Start();
    EXPECT_TRUE(Soon([&] { return Read("calls").find("Fetched 5") != std::string::npos; }));
    EXPECT_EQ(Stop(), 0);
    EXPECT_EQ(Read("out/all.inv"), invoices) << Read("summary.txt");
}

/// Also the bursts before the wrong one, which were undone with the run, and those behind it.
TEST_F(Launched, WhatWasFetchedInBurstsAndNotStoredIsKept) {
    constexpr uint16_t kQueue = 152;
    environment = {"env", std::string("VRX_HOME=") + TEST_ADAPTERS, "ADAPTER_LOG=" + Path("calls")};
    watch.cards[0] = {.isInput = true,
                      .adapter = kQueue,
                      .text = "-lines -queue " + Path("queue") + " -qty 7",
                      .triggers = true,
                      .fetchUnit = 2,
                      .inBursts = true,
                      .backupFlags = kBackupOn | kBackupOwnFolder,
                      .backup = Path("kept.txt")};
    watch.cards[1] = {.text = "out/all.inv", .rollback = true};
    watch.options.dwFailFlags = 0xFF;  // on all warnings
    // In units of 2 the bursts are A1 A2, A3 A4, A5 A6 and A7. The wrong A4 fails the second;
    // rollback undoes the first as well, so out stays empty and kept.txt has to hold all 7 in
    // their order.
    const std::string orders = "A1,1,1.00\nA2,1,1.00\nA3,1,1.00\nA4,wrong,1.00\nA5,1,1.00\nA6,1,1.00\nA7,1,1.00\n";
    Write("queue", orders);
    Start();
    EXPECT_TRUE(Soon([&] { return Read("summary.txt").find("kept in") != std::string::npos; }));
    EXPECT_EQ(Stop(), 0);
    EXPECT_EQ(Read("kept.txt"), orders) << Read("summary.txt");
    EXPECT_EQ(Count("out"), 0u);
}

TEST_F(Launched, ADeafAdapterDoesNotKeepItForEver) {
    constexpr uint16_t kQueue = 152;
    environment = {"env", std::string("VRX_HOME=") + TEST_ADAPTERS, "ADAPTER_LOG=" + Path("calls")};
    watch.cards[0] = {.isInput = true, .adapter = kQueue, .text = "-deaf", .triggers = true};
    Start();
    EXPECT_TRUE(Soon([&] { return Read("calls").find("Deaf") != std::string::npos; }));
    Socket control = Connect("control");
    // This request is accepted, but the adapter does not react to it. Stop asks a second time, and
    // the Launcher then ends with 1 and not with 0.
    EXPECT_EQ(Ask(control, Words({1}), 4), Words({1}));
    EXPECT_EQ(Stop(), 1) << "asked again";
}

TEST_F(Launched, OtherUsersDoNotCommandIt) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    Start();
    Socket control = Connect("control");
    const std::string to = "/dev/tcp/127.0.0.1/" + std::to_string(control.Peer().port);
    // The four bytes are the word 1, the request to stop. One client waits until the Launcher
    // closes the connection, the other leaves at once; after each of them the state must still be
    // 4.
    for (const std::string wait : {"cat <&3", "true"}) {
        const std::string command = "exec 3<>" + to + "; printf '\\0\\0\\0\\1' >&3; " + wait;
        EXPECT_EQ(RunCommand({"setpriv", "--reuid=nobody", "--regid=nogroup", "--clear-groups", "bash", "-c", command}),
                  0);
        EXPECT_TRUE(Soon([&] { return Ask(control, Words({4}), 4) == Words({4}); })) << "it runs";
    }
    EXPECT_EQ(Stop(), 0);
}

TEST_F(Launched, OtherUsersDoNotKeepItsOwnAway) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    Start();
    const std::string to = "/dev/tcp/127.0.0.1/" + std::to_string(Connect("control").Peer().port);
    // {place} lets bash choose a new descriptor for each connection, so 100 stay open during the
    // sleep. With the one by which the port was learnt, the trace counts more than 100. Stop has
    // to get through beside them.
    const std::string command = "for i in {1..100}; do exec {place}<>" + to + "; done; sleep 60";
    ChildProcess strangers({"setpriv", "--reuid=nobody", "--regid=nogroup", "--clear-groups", "bash", "-c", command});
    EXPECT_TRUE(Soon([&] { return Count(Read("trace.log"), "control (") > 100; })) << "they are connected";
    EXPECT_EQ(Stop(), 0);
}

TEST_F(Launched, AMapThatDoesNotEndHoldsNobody) {
    ASSERT_EQ(RunCommand({"mkfifo", Path("pipe")}), 0);
    watch.cards[0] = {.isInput = true, .text = Path("pipe")};
    watch.cards[1].text = Path("out.inv");
    watch.schedule = {.isOn = true, .options = WatchSchedule::kOnlyOnce};
    WriteSystem();
    Write("l.ini", "[Launcher]\nDebugLog=" + Path("trace.log") + "\nLauncherLog=CSEWH=" + Path("summary.txt") + "\n");
    const auto runAndStop = [&] {
        launcher::Settings given({"-N=" + Path("l.ini"), "-S0,0,0", Path("sales.qsl")});
        given.timeToFinish = std::chrono::milliseconds(100);
        launcher::Launcher launcher(given);
        const Thread stopper = Thread::Start([&] {
            // Opening the pipe for writing blocks until the map opens it for reading, so the stop
            // comes while the map is under way. The writer stays open through the sleep and writes
            // nothing, so the map gets neither data nor an end of file.
            const std::ofstream writer(Path("pipe"));  // opens once the map reads
            launcher.Ask(launcher::Request::Stop);
            Sleep(kPatience);
            return 0;
        });
        launcher.Run();
    };
    EXPECT_EXIT(runAndStop(), testing::ExitedWithCode(1), "The map does not end: .*Main.qmc");
    EXPECT_NE(Read("summary.txt").find("The map does not end"), std::string::npos);
}

TEST_F(Launched, TriggersPauseWhileManyRunsWait) {
    watch.mostRuns = 1;
    // With 2 runs waiting the triggers pause, with 0 they go on. The files found in between must
    // not be forgotten: all 40 have an output in the end.
    watch.pendingHigh = 2;
    watch.pendingLow = 0;
    for (int i = 0; i < 40; ++i) Drop("in/f" + std::to_string(i) + ".txt", "A1,3,12.25\n");
    Start();
    EXPECT_TRUE(Soon([&] { return Count("in") == 0; }));
    EXPECT_EQ(Stop(), 0);
    EXPECT_EQ(Count("out"), 40u);
    const std::string trace = Read("trace.log");
    for (const char* line : {"HI-LO PAUSE for watch 0", "HI-LO CONTINUE for watch 0"})
        EXPECT_NE(trace.find(line), trace.npos) << line;
}

TEST_F(Launched, ManyFilesOfOneMapLeaveRoomForOthers) {
    settings = "MaxThreads=1\n";
    others = {watch};
    others[0].cards[0].text = "late/*.txt";
    ASSERT_FALSE(CreateFolder(Path("late")));
    for (int i = 0; i < 300; ++i) Drop("in/" + std::to_string(i) + ".txt", "A1,3,12.25\n");
    Drop("late/a.txt", "A1,3,12.25\n");
    Start();
    EXPECT_TRUE(Comes("out/a.inv"));
    // With one thread, a plain queue would map the 300 files before late/a.txt. That more than 100
    // of them are left shows that the other watch got its turn among them.
    EXPECT_GT(Count("in"), 100u);
    EXPECT_EQ(Stop(), 0);
}

TEST_F(Launched, ARunThatWaitsLeavesItsPlaceToOtherMaps) {
    settings = "MaxThreads=1\n";
    others = {watch};
    Write("Pair.qmc", CompiledPair());
    watch.map = Path("Pair.qmc");
    watch.cards = {{.isInput = true, .text = "in/*.l", .triggers = true, .afterSuccess = AfterSuccess::Delete},
                   {.isInput = true, .text = "right", .retryCount = 60, .retryInterval = 1},
                   {.text = "out/*.pair"}};
    Write("right", "b\n");
    // The exclusive lock makes the run wait for right and try again. With a single thread, a.inv
    // can come only if the waiting run has given up its place. The wait is told once, not at each
    // attempt.
    File right(Path("right"), FileMode::ReadWrite, FileLock::Exclusive);
    Drop("in/a.l", "a\n");
    Start();
    EXPECT_TRUE(Soon([&] { return Read("summary.txt").find("MAP WAITS") != std::string::npos; }));
    Drop("in/a.txt", "A1,3,12.25\n");
    EXPECT_TRUE(Comes("out/a.inv"));
    EXPECT_FALSE(FileExists(Path("out/a.pair")));
    right.Close();
    EXPECT_TRUE(Comes("out/a.pair"));
    EXPECT_EQ(Stop(), 0);
    const std::string log = Read("summary.txt");
    EXPECT_EQ(Count(log, "MAP WAITS"), 1u) << log;
    EXPECT_EQ(Count(log, "MAP HAS WAITED"), 1u) << log;
}

TEST_F(Launched, RunsThatWaitForEachOtherLeaveTheirPlacesToOtherMaps) {
    settings = "MaxThreads=2\n[Resource Manager]\nLogTrace=1\n";
    // Main.qmc and watch are copied here because StartWithPipe replaces the map and the cards.
    Write("Other.qmc", Read("Main.qmc"));
    others = {watch};
    others[0].map = Path("Other.qmc");
    for (const char* name : {"in/1.l", "in/2.l", "in/3.l"}) Drop(name, "a\n");
    StartWithPipe({.text = "out/all.pair"});
    // All three runs want out/all.pair: one hangs on the pipe, the others wait for it. With two
    // threads, Other.qmc gets its turn only if a waiting run leaves its place. Nobody feeds the
    // pipe, so the test ends with Kill.
    constexpr const char* kRunWaits = "0308T";
    ASSERT_TRUE(Soon([&] { return Read("trace.log").find(kRunWaits) != std::string::npos; }));
    Drop("in/a.txt", "A1,3,12.25\n");
    EXPECT_TRUE(Comes("out/a.inv"));
    Kill();
}

TEST_F(Launched, RunsThatHaveWaitedTakeTheirTurnsAgain) {
    settings = "MaxThreads=1\nWatchMaxThreads=3\n";
    Write("Main.qmc", CompiledPair(true));
    ASSERT_EQ(RunCommand({"mkfifo", Path("pipe")}), 0);
    watch.cards = {{.isInput = true, .text = "in/*.l", .triggers = true, .afterSuccess = AfterSuccess::Delete},
                   {.isInput = true, .text = "right", .retryCount = 60, .retryInterval = 1},
                   {.isInput = true, .text = Path("pipe")},
                   {.text = "out/*.pair"}};
    Write("right", "b\n");
    File right(Path("right"), FileMode::ReadWrite, FileLock::Exclusive);
    for (const char* name : {"in/1.l", "in/2.l", "in/3.l"}) Drop(name, "a\n");
    Start();
    ASSERT_TRUE(Soon([&] { return Count(Read("trace.log"), "2121I") == 3; })) << "begun";
    right.Close();
    const int pipe = OpenPipe();
    constexpr std::chrono::milliseconds kTimeOfAllAttempts(1500);
    // Leaves time for each waiting run to try again. The pipe is held open, which keeps the first
    // run to get through at its third input; a second reader would mean that two runs share the
    // one place.
    Sleep(kTimeOfAllAttempts);
    EXPECT_EQ(ReadersOfPipe(), 1);
    close(pipe);
    Kill();
}

TEST_F(Launched, RunsAddToOneLogSideBySideAndACrashLeavesIt) {
    settings = "[FileAdapter]\nJournaling=" + Path("journal") + "\n";
    watch.options.bAuditOn = watch.options.bAppendLog = 1;
    watch.options.dwAuditLog = AUDIT_ALWAYS;
    CopyText(watch.options.szAuditDir, sizeof watch.options.szAuditDir, "log.txt");
    Write("Other.qmc", Read("Main.qmc"));
    others = {watch};
    others[0].map = Path("Other.qmc");
    Drop("in/1.l", "a\n");
    StartWithPipe({.text = "out/*.pair"});
    close(OpenPipe());
    Drop("in/2.l", "a\n");
    // This run is still under way at the crash, while the map of a.txt has added its part to the
    // log and ended. Undoing the first must not cut away what the second wrote.
    const int pipe = OpenPipe();
    Drop("in/a.txt", "A1,3,12.25\n");
    EXPECT_TRUE(Soon([&] { return Read("log.txt").find("a.inv") != std::string::npos; }));
    Kill();
    close(pipe);
    Start();
    EXPECT_GE(OpenPipe(), 0);  // all that was left is settled by now
    EXPECT_NE(Read("log.txt").find("a.inv"), std::string::npos);
    Kill();
}

TEST_F(Launched, SlowClientsHoldNobodyUp) {
    Start();
    Socket silent = Connect("monitor");
    for (int i = 0; i < 300; ++i) Drop("in/f" + std::to_string(i) + ".txt", "A1,3,12.25\n");
    EXPECT_TRUE(Soon([&] { return Count("out") == 300; }));
    EXPECT_EQ(Stop(), 0);
}

TEST_F(Launched, ManyClientsLeaveFilesForMaps) {
    Start();
    constexpr int kMost = 100;
    std::vector<Socket> clients;
    // The loop includes kMost, so there are 101 clients. The last is closed, which its read shows
    // as 0 bytes, and the Launcher must still be able to open the files of a map.
    for (int i = 0; i <= kMost; ++i) clients.push_back(Connect("monitor"));
    char answer = 0;
    EXPECT_EQ(clients.back().Read(&answer, 1, kPatience), 0u) << "one too many";
    Drop("in/a.txt", "A1,3,12.25\n");
    EXPECT_TRUE(Comes("out/a.inv"));
    EXPECT_EQ(Stop(), 0);
}

TEST_F(Launched, WhatIsWrongIsToldAtTheStart) {
    // Each case has to end by itself with 1. The text compared is all that came on standard error,
    // so a further complaint fails the case too.
    const auto fails = [&](const std::vector<std::string>& arguments) {
        std::string said;
        std::vector<std::string> command = {WEFT_LAUNCHER};
        command.insert(command.end(), arguments.begin(), arguments.end());
        ChildProcess launcher(command, {.error = AppendTo(said)});
        EXPECT_EQ(launcher.Wait({.time = kPatience}), 1);
        return said;
    };
    Write("l.ini", "[Launcher]\nDebugLog=" + Path("trace.log") + "\n");
    Write("no.qsl", "something else");
    const std::string ini = "-N=" + Path("l.ini");
    EXPECT_EQ(fails({"-N=" + Path("none.ini")}),
              "launcherapp: The settings cannot be read (-N=FILE names others): " + Path("none.ini") + "\n");
    EXPECT_EQ(fails({ini, Path("no.qsl")}), "launcherapp: The system file is damaged: " + Path("no.qsl") + "\n");
    WriteSystem();
    const Listener other("localhost", 0);
    const std::string port = std::to_string(other.Port());
    EXPECT_EQ(
        fails({ini, "-S0,0," + port, Path("sales.qsl")}),
        "launcherapp: Another program, perhaps a Launcher, has the port (-S0,0,0 takes free ones): " + port + "\n");
    {
        const File taken(Path("sales.qsl"), FileMode::Read, FileLock::Exclusive);
        EXPECT_EQ(fails({ini, "-S0,0,0", Path("sales.qsl")}),
                  "launcherapp: Another Launcher uses it: " + Path("sales.qsl") + "\n");
    }
    EXPECT_EQ(fails({ini, "-S0,0,0", "-C=/no/names", Path("sales.qsl")}),
              "launcherapp: The names for paths and commands cannot be read: /no/names\n");
    EXPECT_EQ(fails({ini, "--syst=x"}), "launcherapp: There is no option --syst=x; --help lists them.\n");
    const std::string missing = ": No such file or directory\n";
    Write("wrong.ini", "[Connections Manager]\nShareConnectionThreads=4\n");
    // Three things are wrong at once, and one start tells them all: the summary log, the trace,
    // then the adapter.
    EXPECT_EQ(fails({"-N=" + Path("wrong.ini"), "-S0,0,0", "-D=" + Path("no/t"), "-Lcsewh=" + Path("no/s"),
                     Path("sales.qsl")}),
              "launcherapp: The summary log cannot be written: " + Path("no/s") + missing +
                  "launcherapp: The trace cannot be written: " + Path("no/t") + missing +
                  "launcherapp: The adapter does not start: resourcehub: **ERROR: ShareConnectionThreads setting is "
                  "invalid.\n");
    Write("journal.ini", "[FileAdapter]\nJournaling=/no/such\n");
    EXPECT_EQ(fails({"-N=" + Path("journal.ini"), "-S0,0,0", Path("sales.qsl")}),
              "launcherapp: The adapter does not start: The journal folder cannot be used: /no/such: No such file or "
              "directory\n");
    watch.cards[0].adapter = 107;
    WriteSystem();
    EXPECT_EQ(fails({ini, "-S0,0,0", Path("sales.qsl")}),
              "launcherapp: The adapter does not start: Input 1: there is no adapter 107\n");
    // Adapter 107 is still unknown, but the cards are compared with those of the map first, so
    // only that is told.
    watch.cards.pop_back();
    WriteSystem();
    EXPECT_EQ(fails({ini, Path("sales.qsl")}),
              "launcherapp: The map has other cards than the system file: " + Path("Main.qmc") + "\n");
}

}  // namespace
}  // namespace weft::test
