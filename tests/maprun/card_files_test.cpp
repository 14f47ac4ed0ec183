// What a run does to the files of its cards, whatever happens.

#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <thread>

#include "host/export.h"
#include "host/texts.h"
#include "host/threads.h"
#include "tests/maprun/run_folder.h"

// Counts the flushes of this process. A test sets it to 0 just before a run and looks at it
// afterwards.
static std::atomic<int> flushes = 0;

/// Takes the C library's place, to see who waits for the disk.
extern "C" WEFT_EXPORT int fdatasync(int file) {
    ++flushes;
    // Asks the kernel directly, because a call to fdatasync would come back to this function. The
    // data are still flushed and the caller gets the true result.
    return static_cast<int>(syscall(SYS_fdatasync, file));
}

namespace weft::test {
namespace {

class CardFiles : public RunFolder {
  protected:
    using Files = std::vector<std::string>;
    // The x is no number, so the second record is wrong. The map still writes it, with an amount
    // of 0.00, as kAll shows.
    static constexpr const char* kBad = "A1,3,12.25\nA2,x,1.00\n";  // ends with code 28
    // Each output line has the quantity times the price: 3 * 12.25 = 36.75. kGood is the output
    // for the first record of kBad alone, kAll the output for both.
    const std::string kGood = "A1,36.75\n", kAll = "A1,36.75\nA2,0.00\n";
};

/// What stood in source and target before, and what stands there afterwards. Null: there is no such file.
struct SettlingCase {
    const char* options;
    bool isBad;  // the input has a wrong record, which fails the map
    const char* source;
    const char* target;
    // Null means that the run removed the source; any other value means that it still has its old
    // content.
    const char* newSource;
    // The word "new" in here stands for the map's output, so "old\nnew" is the old text with the
    // output behind it.
    const char* newTarget;
    bool isFlushed;  // the new target is on the disk before the run goes on
};
constexpr const char* kNew = "new";
// X drops a card's file and X0 does so only if it is empty: with output the target stays, with
// empty input it goes, but with a plus the old text keeps it. After a failure B restores the
// card's own file only, which is why -IF1XB keeps the source while the target is still replaced. A
// flush is due when old target text is replaced or added to, or when the input is not simply left
// in its source file.
constexpr SettlingCase kSettling[] = {
    {"", false, "", nullptr, "", kNew, false},
    {"", false, "", "old\n", "", kNew, true},
    {"-OF1+", false, "", "old\n", "", "old\nnew", true},
    {"-OF1+", false, "", nullptr, "", kNew, false},
    {"-OF1X", false, "", "old\n", "", nullptr, false},
    {"-OF1X0", false, "", "old\n", "", kNew, true},
    {"-OF1X0 -IE1 ''", false, "", "old\n", "", nullptr, false},
    {"-OF1X0+ -IE1 ''", false, "", "old\n", "", "old\n", false},
    {"-IE1 'A1,3,12.25\n'", false, "", nullptr, "", kNew, true},
    {"-IF1X", false, "", nullptr, nullptr, kNew, true},
    {"-IF1X0", false, "", nullptr, "", kNew, true},
    // A failed run
    {"-F28 -OF1B", true, "", "old\n", "", "old\n", false},
    {"-F28 -OF1B+", true, "", "old\n", "", "old\n", false},
    {"-F28 -OF1!B", true, "", "old\n", "", kNew, true},
    {"-F28 -IF1XB", true, "", "old\n", "", kNew, true},
    {"-F28 -IF1X!B", true, "", "old\n", nullptr, kNew, true},
};

TEST_F(CardFiles, AreSettledAsTheCardSays) {
    for (const SettlingCase& test : kSettling) {
        SCOPED_TRACE(test.options);
        const std::string source = test.isBad ? kBad : "A1,3,12.25\n";
        Write("Source.txt", source);
        RemoveFile(Path("Target.txt"));
        if (test.target) Write("Target.txt", test.target);
        // Comes after the files are set up, so that only flushes of the run itself are counted.
        flushes = 0;
        EXPECT_EQ(Run(test.options).code, test.isBad ? -28 : 0);
        EXPECT_EQ(flushes != 0, test.isFlushed);
        std::string wanted = test.newTarget ? test.newTarget : "(no file)";
        // Replaces the three letters of kNew by the real output. Expectations without that word,
        // such as "old\n", stay as they are.
        if (const size_t at = wanted.find(kNew); at != wanted.npos) wanted.replace(at, 3, test.isBad ? kAll : kGood);
        EXPECT_EQ(Read("Target.txt"), wanted);
        EXPECT_EQ(Read("Source.txt"), test.newSource ? source : "(no file)");
        // The map, the source and the target at most; anything more would be a temporary file left
        // behind.
        EXPECT_LE(Names().size(), 3u) << testing::PrintToString(Names());
    }
}

TEST_F(CardFiles, SurviveWhatCannotBeWritten) {
    Write("Target.txt", "old\n");
    Write("locked.txt", "locked\n");
    std::filesystem::permissions(Path("locked.txt"), std::filesystem::perms::owner_read);
    // Linux lets this device be opened but refuses each write with "no space left", so the run
    // fails while writing and not while opening.
    std::filesystem::create_symlink("/dev/full", Path("full"));
    // Taken after the setup and compared after all failures, to show that none of them added or
    // removed a file.
    const Files before = Names();
    struct Failure {
        const char* options;
        int code;
    };
    for (const Failure& failure : {Failure{"-OF1 locked.txt", kMapOpenOutputFailed},
                                   {"-OF1 missing/x.txt", kMapOpenOutputFailed},
                                   {"-OF1 ./", kMapOpenOutputFailed},
                                   {"-OF1 full", kMapDiskWriteError},
                                   {"-IF1 missing.txt", kMapOpenInputFailed},
                                   {"-IADB1 x", kMapOpenInputFailed},
                                   {"-AE=missing/log", kMapOpenAuditFail},
                                   {"-W=missing", kMapOpenWorkFailed}}) {
        const Result result = Run(failure.options);
        EXPECT_EQ(result.code, failure.code) << failure.options;
        // With no card to echo, the caller gets the return code as text.
        EXPECT_EQ(result.echo, std::to_string(failure.code));
        EXPECT_GT(result.message.size(), 20u);
    }
    EXPECT_EQ(Names(), before);
    EXPECT_EQ(Read("Target.txt"), "old\n");
    EXPECT_EQ(Read("locked.txt"), "locked\n");
    // A failed write must not have put a plain file in the link's place.
    EXPECT_TRUE(std::filesystem::is_symlink(Path("full")));
    EXPECT_EQ(RunLine(Path("missing/Main")).code, kMapOpenMapFailed);
    EXPECT_EQ(RunLine(Path("Missing")).code, kMapOpenMapFailed);
    // This file exists and can be opened but holds no map, hence a read error where the two lines
    // above expect an open error.
    EXPECT_EQ(RunLine(Path("Source.txt")).code, kMapReadMapFailed);
}

TEST_F(CardFiles, KeepTheirLinksAndPermissions) {
    Write("real.txt", "old\n");
    std::filesystem::permissions(Path("real.txt"), std::filesystem::perms(0640));
    std::filesystem::create_symlink("real.txt", Path("Target.txt"));
    ASSERT_EQ(Run().code, 0);
    EXPECT_TRUE(std::filesystem::is_symlink(Path("Target.txt")));
    EXPECT_EQ(Read("real.txt"), kInvoices);
    EXPECT_EQ(std::filesystem::status(Path("real.txt")).permissions(), std::filesystem::perms(0640));
}

/// Its source stayed, so that nobody notes what it was about to do.
TEST_F(CardFiles, GetRidOfWhatAKilledRunLeft) {
    // Stands for the output that the killed run had finished but not yet added to the target in
    // full.
    const std::string left = Path(".weft-Target.txt.new.tmp");
    for (const bool isAlive : {false, true}) {
        SCOPED_TRACE(isAlive);
        // The killed run had added only "le", the first two bytes of "left\n", to the old text.
        Write("Target.txt", "old\nle");
        WriteFileSafely(left, "left\n");
        const uint64_t number = GetFileInfo(Path("Target.txt"))->number;
        // The note is a link whose target is text, not a path: the target file's number, its
        // length before the adding began, and the file with the output. The 4 is the length of
        // "old\n", so the next run can cut off the "le" before it adds its own output. Creating
        // the link throws if one is there, so the second round also needs the first to have
        // removed it.
        std::filesystem::create_symlink(FormatTemplate("%d 4 %s", number, left), Path(".weft-Target.txt.adding.tmp"));
        // A shared lock marks the file as belonging to a run that still lives, and such a file
        // must not be removed.
        const File lock = isAlive ? File(left, FileMode::Read, FileLock::Shared) : File();
        EXPECT_EQ(Run("-OF1+").code, 0);
        EXPECT_EQ(Read("Target.txt"), "old\n" + kInvoices);
        EXPECT_EQ(Run().code, 0);
        EXPECT_EQ(Read("Target.txt"), kInvoices);
        EXPECT_EQ(FileExists(left), isAlive);
    }
}

TEST_F(CardFiles, MayBeChangedByRules) {
    // GETANDSET yields the old content and stores the new one: the target gets 07 while the source
    // becomes 08.
    Write("Main.qmc", CompiledField("=GETANDSET(Source, \"08\", 1)"));
    Write("Source.txt", "07");
    ASSERT_EQ(Run().code, 0);
    EXPECT_EQ(Read("Target.txt"), "07");
    EXPECT_EQ(Read("Source.txt"), "08");
    ASSERT_EQ(Run("-OF1 missing/x -IF1B").code, kMapOpenOutputFailed);
    // The run failed at its target, and neither the source's changed copy nor anything else may be
    // left over.
    EXPECT_EQ(Names().size(), 3u);

    // With a rollback a failed run has changed nothing.
    Write("Main.qmc", CompiledField("=GETANDSET(Source, \"09\", 1) + FAIL(\"no more\")"));
    const Result failed = Run("-IF1B -AE");
    EXPECT_EQ(failed.code, kMapFailFunction);
    EXPECT_EQ(Read("Source.txt"), "08");
    EXPECT_EQ(Read("Target.txt"), "07");
    EXPECT_NE(Read("Main.log").find("<Message>A rule ended the map with FAIL:no more</Message>"), std::string::npos);
    EXPECT_EQ(Names().size(), 4u);
}

// The input has to be read before the output takes its place, or the map would find its source
// emptied.
TEST_F(CardFiles, MayBeSourceAndTargetAtOnce) {
    EXPECT_EQ(Run("-OF1 Source.txt").code, 0);
    EXPECT_EQ(Read("Source.txt"), kInvoices);
}

TEST_F(CardFiles, HaveBackups) {
    Write("all.bak", "before\n");
    // A backup holds the new output, not the target's old text. The plus adds the source's data to
    // the older backup, while a backup without it is replaced, even by an empty one as in the next
    // run.
    ASSERT_EQ(Run("-OF1K'new.bak' -IF1K+'all.bak'").code, 0);
    EXPECT_EQ(Read("new.bak"), kInvoices);
    EXPECT_EQ(Read("all.bak"), "before\n" + Read("Source.txt"));
    ASSERT_EQ(Run("-OF1K'new.bak' -IE1 ''").code, 0);
    EXPECT_EQ(Read("new.bak"), "");
    // K1 makes a backup only after a failure, so this clean run must not create the file.
    ASSERT_EQ(Run("-OF1K1'error.bak'").code, 0);
    EXPECT_EQ(Read("error.bak"), "(no file)");
    Write("Source.txt", kBad);
    // B takes the output back from the target, but the backup still has to show what the failed
    // run had written.
    ASSERT_EQ(Run("-F28 -OF1BK1'error.bak'").code, -28);
    EXPECT_EQ(Read("error.bak"), kAll);

    const size_t files = Names().size();
    // Without -F28 the wrong record is only a warning, so the code is a positive 28. U gives the
    // backup a name of its own, which ends with the card it belongs to.
    ASSERT_EQ(Run("-IF1KU").code, 28);
    ASSERT_EQ(Names().size(), files + 1);
    EXPECT_EQ(std::ranges::count_if(Names(), [](const std::string& name) { return name.ends_with(".I1.bak"); }), 1);
}

TEST_F(CardFiles, AreOpenedAgainWhileTheyAreInUse) {
    File other(Path("Source.txt"), FileMode::ReadWrite, FileLock::Exclusive);
    // A plain run gives up in the end while the lock is held, but the last run below shows that it
    // keeps trying for longer than 300 ms.
    EXPECT_EQ(Run().code, kMapOpenInputFailed);
    EXPECT_EQ(Run("-IF1R2:0").code, kMapOpenInputFailed);
    std::thread closer([&other] {
        Sleep(std::chrono::milliseconds(300));
        other.Close();
    });
    // As an EXPECT it lets the test go on to join(); a std::thread destroyed before that would end
    // the program.
    EXPECT_EQ(Run().code, 0);
    closer.join();
}

TEST_F(CardFiles, GrowBurstByBurst) {
    // However the input is cut into bursts and wherever the work data lie, the pieces must add up
    // to the same output.
    for (const char* options : {"-IF1UF1", "-IF1UF1 -WM", "-IF1U", "-IF1UF1 -OF1+"}) {
        // The last options add to the target, so it has to be empty to end up with the output
        // alone.
        Write("Target.txt", "");
        EXPECT_EQ(Run(options).code, 0) << options;
        EXPECT_EQ(Read("Target.txt"), kInvoices) << options;
    }
}

TEST_F(CardFiles, AreLeftForLaterRunsWhenWanted) {
    ASSERT_EQ(Run("-IF1!U -W").code, 0);
    EXPECT_EQ(Names(), (Files{"Main.I01", "Main.qmc", "Source.txt", "Target.txt"}));
    // Only the owner may read the work file, since it tells of the source's data.
    EXPECT_EQ(std::filesystem::status(Path("Main.I01")).permissions(), std::filesystem::perms(0600));
    // Emptied so that the output found below must come from the run that reuses the work file.
    Write("Target.txt", "");
    ASSERT_EQ(Run("-IF1W!U -W").code, 0);
    EXPECT_EQ(Read("Target.txt"), kInvoices);
    Write("Source.txt", "A3,1,5.00\n");
    EXPECT_EQ(Run("-IF1W!U -W").code, kMapCantReuseWorkFile) << "it tells of other data";
    Write("Source.txt", "A1,3,12.25\nA2,2,1.00\n");
    // With -WD the work file that the earlier runs left goes as well, and the next attempt to
    // reuse it has to fail.
    ASSERT_EQ(Run("-IF1!U -WD").code, 0);
    EXPECT_EQ(Names(), (Files{"Main.qmc", "Source.txt", "Target.txt"}));
    EXPECT_EQ(Run("-IF1W!U -W").code, kMapCantReuseWorkFile);
}

/// Data that come with the command line and go back to the caller.
struct EchoCase {
    const char* options;
    const char* echo;
};
// Without an echoed card, or with X on it, the echo is the return code, and a failure gives the
// code instead of data. S states sizes: the 10 covers "A1,2,1.50" and its line end, so no quotes
// are needed, and the reply starts with 8 for "A1,3.00" and its line end. In the last case the
// outputs of two bursts are joined.
constexpr EchoCase kEchoes[] = {
    {"-IE1 'A1,2,1.50\n'", "0"},
    {"-IE1 'A1,2,1.50\n' -OE1", "A1,3.00\n"},
    {"-IE1S10 A1,2,1.50\n -OE1S", "8 A1,3.00\n"},
    {"-IE1 'A1,2,1.50\n' -OE1X", "0"},
    {"-IE1 'A1,x,1.50\n' -OE1 -F28", "-28"},
    {"-IE1 'A1,2,1.50\n' -OE1 -IF1UF1 -IE1UF1 'A1,2,1.50\nA2,1,1.00\n'", "A1,3.00\nA2,1.00\n"},
};

TEST_F(CardFiles, MayLieInMemory) {
    for (const EchoCase& test : kEchoes) {
        const Result result = Run(test.options);
        EXPECT_EQ(result.echo, test.echo) << test.options;
    }
}

}  // namespace
}  // namespace weft::test
