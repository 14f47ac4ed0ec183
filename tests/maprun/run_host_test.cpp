// What a host hears of the runs that it watches over.

#include "maprun/run_host.h"

#include "host/files.h"
#include "host/threads.h"
#include "tests/maprun/run_folder.h"

namespace weft::test {
namespace {

// The callbacks capture nothing, so they fit plain function pointers and reach the test only
// through the user pointer, which is host.user. What they hear becomes lines of story, "what
// number", so that a test can compare the whole order of events as one text.
class HostedRuns : public RunFolder {
  public:
    // The base constructor has already written Main.qmc when the set is loaded here.
    HostedRuns()
        : set(LoadMapSet(Path("Main").append(".qmc").c_str(), &options, &cards, &cardCount, nullptr, nullptr, 0)) {
        host.user = this;
        host.nInstance = 17;
        host.begins = [](void* user, const RunStart* run) {
            HostedRuns& self = *static_cast<HostedRuns*>(user);
            EXPECT_EQ(run->nInstance, 17);
            EXPECT_EQ(run->nCards, 2);
            self.Tell("begins", run->nDepth);
            for (int32_t i = 0; i < run->nFiles; ++i) {
                const HostFile& file = run->lpFiles[i];
                // The host is told of a run before its new files exist, so a name in lpszNew must
                // still be free.
                EXPECT_FALSE(file.lpszNew && FileExists(file.lpszNew)) << file.lpszNew;
                // A "+" marks a file that is first written under a new name: "Target.txt+ 2" is
                // card 2, and "Source.txt 1" is only read.
                self.Tell(std::string(SplitPath(std::string_view(file.lpszPath)).Name()) + (file.lpszNew ? "+" : ""),
                          file.wCard);
            }
            return self.refusal;
        };
        host.ends = [](void* user, const RunEnd* run) {
            HostedRuns& self = *static_cast<HostedRuns*>(user);
            self.Tell(run->bSucceeded ? "succeeded" : "failed", run->nCode);
            for (int32_t i = 0; i < run->nCards; ++i) self.bytes.push_back(run->lpCards[i].dwBytes);
        };
        host.placing = [](void* user, int32_t, uint16_t card, int32_t state) {
            static_cast<HostedRuns*>(user)->Tell(state == 5 ? "places" : "placed", card);
        };
        host.rejects = [](void* user) { static_cast<HostedRuns*>(user)->Tell("rejects", 0); };
        host.opens = [](void* user, uint16_t card, const FileState* file) {
            static_cast<HostedRuns*>(user)->Tell("opens " + std::to_string(file->size), card);
        };
        // The host does the removing itself, which is why Source.txt is gone from the folder
        // afterwards.
        host.remove = [](void* user, const char* path, const FileState*) {
            static_cast<HostedRuns*>(user)->Tell("removes", 0);
            return RemoveFile(path).value();
        };
    }
    // Frees whatever set is current, so a test that loads another one must free the first itself.
    ~HostedRuns() override { FreeMapSet(set, options, 0); }

    void Tell(std::string_view what, int number) { story.append(what).append(" ") += std::to_string(number) + "\n"; }
    // Starts with an empty story, so that a second run in the same test is compared by its own
    // events alone.
    int Run() {
        story.clear();
        bytes.clear();
        return RunHostedMap(set, nullptr, &host, options, cards, cardCount, nullptr, 0);
    }

    std::filesystem::perms ModeOf(const std::string& name) const {
        return std::filesystem::status(Path(name)).permissions();
    }
    void CheckNewFiles() const {
        for (const std::string& name : Names())
            EXPECT_TRUE(!name.ends_with(".tmp") || ModeOf(name) == std::filesystem::perms(0600)) << name;
    }

    // Puts the log's text in place of the story while the log still has its temporary name;
    // without such a file the story stays as it was.
    void ReadNewLog() {
        for (const std::string& name : Names())
            if (name.ends_with(".log.tmp")) story = Read(name);
    }

    // These three must be declared before set: members are initialised in order of declaration,
    // and LoadMapSet fills them while set is initialised. Declared after it, their own
    // initialisers would wipe out what was loaded.
    EXEOPTS* options = nullptr;
    CARDINFO* cards = nullptr;
    uint16_t cardCount = 0;
    RunCallerRecord* set;
    RunHost host{};
    int32_t refusal = 0;
    std::string story;
    std::vector<uint32_t> bytes;
};

TEST_F(HostedRuns, AreToldFromTheirFilesToTheirEnd) {
    ASSERT_TRUE(set);
    options->bAuditOn = options->dwAuditLog = 1;
    cards[0].wMapSuccessAction = 2;  // delete
    EXPECT_EQ(Run(), 0);
    // Source.txt has 11 + 10 = 21 bytes, hence "opens 21 1". The target is placed before the log
    // (card 0), and the source is removed only after both, so its data is not lost while the
    // output is still on its way.
    EXPECT_EQ(story,
              "begins 0\nMain.log+ 0\nSource.txt 1\nTarget.txt+ 2\nopens 21 1\n"
              "places 2\nplaced 2\nplaces 0\nplaced 0\nremoves 0\nsucceeded 0\n");
    EXPECT_EQ(bytes, (std::vector<uint32_t>{21, static_cast<uint32_t>(kInvoices.size())}));
    EXPECT_EQ(Read("Target.txt"), kInvoices);
    EXPECT_EQ(Names(), (std::vector<std::string>{"Main.log", "Main.qmc", "Target.txt"}));

    // The first run removed the source, so this one fails before anything is opened. The log is
    // still placed, but the target is not, and the old invoices stay.
    EXPECT_EQ(Run(), kMapOpenInputFailed);
    EXPECT_EQ(story, "begins 0\nMain.log+ 0\nSource.txt 1\nTarget.txt+ 2\nrejects 0\nplaces 0\nplaced 0\nfailed 12\n");
    EXPECT_EQ(Read("Target.txt"), kInvoices);
}

TEST_F(HostedRuns, ShowNobodyWhatIsNotHis) {
    using std::filesystem::perms;
    Write("Target.txt", "old\n");
    std::filesystem::permissions(Path("Target.txt"), perms(0600));
    std::filesystem::permissions(Path("Source.txt"), perms(0640));
    // Looks at the modes while files are being placed, the moment at which the temporary ones can
    // still be seen.
    host.placing = [](void* user, int32_t, uint16_t, int32_t) { static_cast<HostedRuns*>(user)->CheckNewFiles(); };
    cards[0].bBackupSwitch = cards[0].bBackupAlways = cards[0].bMapDirectory = 1;
    CopyText(cards[0].szBackupFile, sizeof cards[0].szBackupFile, "copy.txt");
    EXPECT_EQ(Run(), 0);
    EXPECT_EQ(Read("Target.txt"), kInvoices);
    // The replaced file keeps the mode of the old Target.txt, while the backup takes that of the
    // source it copies.
    EXPECT_EQ(ModeOf("Target.txt"), perms(0600));
    EXPECT_EQ(ModeOf("copy.txt"), perms(0640));
}

TEST_F(HostedRuns, HaveALogShouldTheyDieWhileTheyPlaceFiles) {
    options->bAuditOn = options->dwAuditLog = 1;
    host.placing = [](void* user, int32_t, uint16_t card, int32_t) {
        // Card 0 is the log itself. When another card is placed, the log must already be complete
        // under its temporary name.
        if (card != 0) static_cast<HostedRuns*>(user)->ReadNewLog();
    };
    // Otherwise the final "succeeded 0" would be added behind the log's text in story.
    host.ends = nullptr;
    EXPECT_EQ(Run(), 0);
    EXPECT_TRUE(story.ends_with("</ExecutionSummary>\r\n\r\n</MapAudit>\r\n")) << story;
    const std::string log = Read("Main.log");
    // The first closing tag must also be the last 13 bytes, so the log holds exactly one audit.
    EXPECT_EQ(log.find("</MapAudit>"), log.size() - std::string_view("</MapAudit>\r\n").size()) << "the other is gone";
}

TEST_F(HostedRuns, LeaveNoTraceWhenRefused) {
    constexpr int32_t kRefusal = 73;
    refusal = kRefusal;
    options->bAuditOn = options->dwAuditLog = 1;
    EXPECT_EQ(Run(), kRefusal);
    // A refused run is still reported as ended, with the host's own code.
    EXPECT_TRUE(story.ends_with("failed 73\n")) << story;
    EXPECT_EQ(Names(), (std::vector<std::string>{"Main.qmc", "Source.txt"}));
}

/// A map whose rule runs the map that its source names.
std::string CompiledCaller() {
    Mill mill;
    mill.Text("Name", 1, 40);
    mill.Map("Caller", {{"Called", "Name"}}, {{"Answer", "Name"}}, {{"Answer", "=RUN(Called)"}});
    const Workshop::Result result = mill.TryCompile("Caller");
    EXPECT_EQ(result.status, kCompiled) << result.object;
    return {result.file.begin(), result.file.end()};
}

TEST_F(HostedRuns, CallThemselvesAsOftenAsTheirStackAllows) {
    Write("Caller.qmc", CompiledCaller());
    // The map names itself, so every run starts another. The outermost must still end with 0
    // instead of overrunning the stack.
    Write("Called.txt", "Caller");
    int32_t code = -1;
    constexpr size_t kStack = size_t{512} << 10;  // Java gives its first thread little more
    Thread::Start([&] { return code = RunLine("'" + Path("Caller") + "'").code; }, {.stackSize = kStack}).Join();
    EXPECT_EQ(code, 0);
}

TEST_F(HostedRuns, HearOfTheMapsThatRulesRun) {
    Write("Caller.qmc", CompiledCaller());
    // The destructor frees only the set loaded last.
    FreeMapSet(set, options, 0);
    set = LoadMapSet(Path("Caller.qmc").c_str(), &options, &cards, &cardCount, nullptr, nullptr, 0);
    host.exitFailed = [](void* user, int32_t kind, int32_t code, const char* name) {
        EXPECT_EQ(kind, HOST_EXIT_RUN);
        static_cast<HostedRuns*>(user)->Tell(std::string("cannot run ") + name, code);
    };
    Write("Called.txt", "Main");
    EXPECT_EQ(Run(), 0);
    // The inner run has depth 1 and tells its beginning and end, but its files are neither opened
    // nor placed through this host's story. "opens 4 1" is the length of "Main".
    EXPECT_EQ(story,
              "begins 0\nCalled.txt 1\nAnswer.txt+ 2\nopens 4 1\nbegins 1\nSource.txt 1\nTarget.txt+ 2\n"
              "succeeded 0\nplaces 2\nplaced 2\nsucceeded 0\n")
        << "outputs of the called map are none of the outer one's";
    EXPECT_EQ(Read("Target.txt"), kInvoices);

    Write("Called.txt", "Other");
    EXPECT_EQ(Run(), 0);
    // The outer run succeeds although its rule could not run the map, yet "rejects" is heard
    // before anything is placed.
    EXPECT_EQ(story,
              "begins 0\nCalled.txt 1\nAnswer.txt+ 2\nopens 5 1\ncannot run Other 3\nrejects 0\nplaces 2\nplaced 2\n"
              "succeeded 0\n")
        << "a journal must not remove sources whose data the other map was to get";
}

/// A name that came from outside is that name and no other.
TEST_F(HostedRuns, TakeFinalTextsAsTheyAre) {
    // The file is called Source.txt. Other spellings are found until the texts are declared final.
    CopyText(cards[0].szFileName, sizeof cards[0].szFileName, Path("SOURCE.txt"));
    EXPECT_EQ(Run(), 0);
    host.bTextsAreFinal = 1;
    EXPECT_EQ(Run(), kMapOpenInputFailed);
}

}  // namespace
}  // namespace weft::test
