// What a crash leaves behind is settled at the next start.

#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>
#include <filesystem>

#include "adapters/file/fileadapter.h"
#include "formats/triggers.h"
#include "host/child_process.h"
#include "host/clock.h"
#include "host/doubtful_files.h"
#include "host/files.h"
#include "host/process.h"
#include "tests/host/scratch_folder.h"

namespace weft {
namespace {

// For tables with short lines.
constexpr uint16_t kBeingPlaced = JOURNAL_BEING_PLACED, kWritten = JOURNAL_WRITTEN;
constexpr uint16_t kDrop = JOURNAL_DROP, kDropEmpty = JOURNAL_DROP_EMPTY, kAppend = JOURNAL_APPEND,
                   kLog = JOURNAL_KEEP_PART;

// The record points into this function's own copy of the name, so the pointer is good only until
// SetJournalDir has returned.
void SetFolder(std::string folder) {
    EXITPARAM call{.dwSize = EXITPARAM_SIZE, .lpszMapDirectory = folder.data()};
    SetJournalDir(&call);
}

/// A run that takes "in" and makes "out0", "out1" ... in the folder, from new data in "new0" ...
class TakenRun {
  public:
    // All names are in paths_ before the first c_str() is taken: the records keep bare pointers,
    // and a later push_back could move the strings away from under them. For the same reason a
    // TakenRun must not be copied or moved, since record_ points to its own input_ and outputs_.
    TakenRun(const std::string& folder, uintptr_t number, size_t outputs, uint16_t kind) : number_(number) {
        std::string spelled = folder;  // as a map from elsewhere may have it
        // Outputs are told in another spelling than the one their files are written under. The
        // path has to contain "weft": otherwise rfind gives npos and replace throws.
        spelled.replace(spelled.rfind("weft"), 4, "Weft");
        // With two outputs the order is in, out0, new0, out1, new1. Output i therefore finds its
        // target at 2 * i + 1 and its new data at 2 * i + 2.
        paths_.push_back(folder + "/in");
        for (size_t i = 0; i < 2 * outputs; ++i)
            paths_.push_back(spelled + (i % 2 ? "/new" : "/out") + std::to_string(i / 2));
        // Some tests write no "in"; the run then tells a default FileInfo instead of failing here.
        const FileInfo input = GetFileInfo(paths_[0]).value_or(FileInfo());
        // The time is cut to whole seconds, so within one second a change shows by the size alone.
        // OpenInput adds the finer state.
        input_ = {paths_[0].c_str(), static_cast<uint32_t>(input.size),
                  static_cast<uint32_t>(input.modified / kNanosecondsPerSecond)};
        for (size_t i = 0; i < outputs; ++i)
            outputs_.push_back({paths_[2 * i + 1].c_str(), paths_[2 * i + 2].c_str(), 0, kind});
        record_ = {.wInputs = 1,
                   .wOutputs = static_cast<uint16_t>(outputs),
                   .lpInputs = &input_,
                   .lpOutputs = outputs_.data()};
    }
    int32_t Tell(uint16_t action, uint16_t output = 0, uint16_t status = 0) {
        // The status counts for JOURNAL_PLACES alone. With other actions the argument is dropped,
        // and the output keeps what was told last.
        if (action == JOURNAL_PLACES) outputs_[output].wStatus = status;
        EXITPARAM call{.dwSize = EXITPARAM_SIZE,
                       .dwMapInstance = number_,
                       .lpDataToApp = &record_,
                       .wCardNum = output,
                       .wScope = action};
        return JournalFileTrigger(&call);
    }
    /// Whatever has its name now.
    void OpenInput() {
        // value() throws without an input, so "in" has to be written before this.
        input_.read = GetFileState(paths_[0]).value();
        Tell(JOURNAL_OPENS);
    }
    /// As when the process dies.
    void Abandon() { File::Adopt(record_.hFile); }

  private:
    uintptr_t number_;
    std::vector<std::string> paths_;
    JournalInput input_;
    // Must not grow after the constructor, because record_.lpOutputs points to its first element.
    std::vector<JournalOutput> outputs_;
    JournalRecord record_{};
};

class Journals : public testing::Test {
  protected:
    Journals() { SetFolder(folder_.Path()); }
    // This body runs before folder_ is destroyed, so the triggers end while their folder is still
    // there.
    ~Journals() override {
        DestroyFileTriggers(nullptr);
        SetFolder("");
    }
    void Start() {
        EXITPARAM call{.dwSize = EXITPARAM_SIZE};
        EXPECT_EQ(InitFileTriggers(&call), 0);
    }
    // A failed write ends this helper only; the test that called it goes on.
    void Write(const std::string& name, std::string_view text) { ASSERT_FALSE(WriteFileSafely(folder_ / name, text)); }
    std::vector<std::string> Names() const { return ListFolder(folder_.Path()).value(); }
    /// "in=text out0=text ..." of all files but the logs.
    std::string Files() {
        // The expected strings depend on the order in which ListFolder gives the names. A blank
        // follows each entry, the last one too.
        std::string files;
        for (const std::string& name : Names())
            if (!name.ends_with(".log")) files += name + "=" + ReadTextFile(folder_ / name).value() + " ";
        return files;
    }
    ScratchFolder folder_;
};

// Once an output of an accepted run was told as being placed, the start finishes all outputs and
// removes the input; before that, it throws the new data away and the input stays. In a rejected
// run only the output that was being placed is finished, and the input stays.
TEST_F(Journals, WhatACrashLeftIsSettled) {
    struct Step {
        uint16_t output, status;
        const char* placed = nullptr;  ///< what the run had done with the output by then; its new data are gone
        const char* partly = nullptr;  ///< the same, but the new data are still there
    };
    // How far an append came is seen from the file itself: "oldn" is a beginning of "oldnew" and
    // ends as "oldnew", while "old!" is not, so all of "new" goes behind it.
    const struct {
        const char* about;
        size_t outputs;
        uint16_t kind;
        const char* newData;
        std::vector<Step> steps;
        const char* files;
        bool rejects = false;
    } cases[] = {
        {"nothing was put in place", 2, 0, "new", {}, "in=data out0=old out1=old "},
        {"while the first one was", 2, 0, "new", {{0, kBeingPlaced}}, "out0=new out1=new "},
        {"between the two", 2, 0, "new", {{0, kBeingPlaced}, {0, kWritten, "new"}}, "out0=new out1=new "},
        {"all are there", 1, 0, "new", {{0, kBeingPlaced}, {0, kWritten, "new"}}, "out0=new "},
        {"an empty one is not wanted", 1, kDropEmpty, "", {{0, kBeingPlaced}}, ""},
        {"a log that is not there yet", 1, kLog, "", {{0, kBeingPlaced}}, "out0=old "},
        {"no one is", 1, kDrop, "new", {{0, kBeingPlaced}}, ""},
        {"before data were appended", 1, kAppend, "new", {{0, kBeingPlaced}}, "out0=oldnew "},
        {"while they were", 1, kAppend, "new", {{0, kBeingPlaced, nullptr, "oldn"}}, "out0=oldnew "},
        {"when they all were", 1, kAppend, "new", {{0, kBeingPlaced, nullptr, "oldnew"}}, "out0=oldnew "},
        {"and someone else wrote, too", 1, kAppend, "new", {{0, kBeingPlaced, nullptr, "old!"}}, "out0=old!new "},
        {"nothing to append", 1, kAppend | kDropEmpty, "", {{0, kBeingPlaced}}, "out0=old "},
        {"a failed run places one", 2, 0, "new", {{1, kBeingPlaced}}, "in=data out0=old out1=new ", true},
        {"and drops another", 2, kDrop, "new", {{1, kBeingPlaced}}, "in=data out0=old ", true},
    };
    for (const auto& c : cases) {
        for (const std::string& name : Names()) std::filesystem::remove(folder_ / name);
        Write("in", "data");
        for (size_t i = 0; i < c.outputs; ++i) {
            Write("out" + std::to_string(i), "old");
            Write("new" + std::to_string(i), c.newData);
        }
        // Built after the files are written, because the constructor takes size and time of "in".
        TakenRun run(folder_.Path(), 7, c.outputs, c.kind);
        EXPECT_EQ(run.Tell(JOURNAL_BEGINS), 0);
        if (c.rejects) {
            EXPECT_EQ(run.Tell(JOURNAL_REJECTS), 0);
        }
        for (const Step& step : c.steps) {
            EXPECT_EQ(run.Tell(JOURNAL_PLACES, step.output, step.status), 0);
            const std::string number = std::to_string(step.output);
            if (step.partly) Write("out" + number, step.partly);
            if (!step.placed) continue;
            Write("out" + number, step.placed);
            std::filesystem::remove(folder_ / ("new" + number));
        }
        // Has to come before Start: a run that still holds its journal counts as one that goes on
        // and is left alone.
        run.Abandon();
        Start();
        EXPECT_EQ(Files(), c.files) << c.about;
        DestroyFileTriggers(nullptr);
    }
}

TEST_F(Journals, FewLogsAreKept) {
    Start();
    EXPECT_EQ(Names().size(), 0u) << "there was nothing to tell";
    DestroyFileTriggers(nullptr);
    for (int i = 10; i < 50; ++i) Write("10000000" + std::to_string(i) + ".log", "");
    Write("mine.log", "");
    Start();
    const std::vector<std::string> names = Names();
    // There were 41 files, 1000000010.log to 1000000049.log and mine.log. The highest number and
    // the name without a number are among the 21 that stay.
    EXPECT_EQ(names.size(), 21u);
    for (const char* name : {"1000000049.log", "mine.log"}) EXPECT_EQ(std::ranges::count(names, name), 1) << name;
}

TEST_F(Journals, AStartThatIsCutOffAppendsNothingTwice) {
    for (const char* name : {"out0", "out1"}) Write(name, "old");
    for (const char* name : {"new0", "new1"}) Write(name, "new");
    TakenRun run(folder_.Path(), 7, 2, kAppend);
    run.Tell(JOURNAL_BEGINS);
    run.Tell(JOURNAL_PLACES, 0, kBeingPlaced);
    run.Abandon();
    // Q4F7.txt is the journal of run 7. A hard link shares its data, so it also has what the first
    // start notes there, and it outlives the removal of the other name. A copy would show the
    // state before that start.
    std::filesystem::create_hard_link(folder_ / "Q4F7.txt", folder_ / "journal");
    Start();
    DestroyFileTriggers(nullptr);
    // As if it had not come to remove these.
    std::filesystem::rename(folder_ / "journal", folder_ / "Q4F7.txt");
    for (const char* name : {"new0", "new1"}) Write(name, "new");
    Start();
    // Without the notes of the first start, the second would append again and leave "oldnewnew".
    EXPECT_EQ(Files(), "out0=oldnew out1=oldnew ");
}

TEST_F(Journals, RunsThatGoOnAreLeftAlone) {
    Write("in", "data");
    Write("new0", "new");
    TakenRun run(folder_.Path(), 1, 1, 0);
    EXPECT_EQ(run.Tell(JOURNAL_BEGINS), 0);
    // The run was not abandoned, so its journal is still held by this process while the start
    // looks at it.
    Start();
    EXPECT_TRUE(FileExists(folder_ / "new0"));
    EXPECT_EQ(run.Tell(JOURNAL_ENDS), 0);
    EXPECT_EQ(Files(), "in=data new0=new ");
}

TEST_F(Journals, AChangedInputStaysAndABrokenJournalIsKept) {
    Write("in", "data");
    Write("new0", "new");
    TakenRun run(folder_.Path(), 1, 1, 0);
    run.Tell(JOURNAL_BEGINS);
    run.Tell(JOURNAL_PLACES, 0, kBeingPlaced);
    run.Abandon();
    // Ten bytes instead of four, so the change shows even when both writes fall into the same
    // second.
    Write("in", "other data");
    Write("Q4F2.txt", "\x05");
    Start();
    const std::string files = Files();
    // The journal that cannot be read gets a new name that begins with "Q4F2_" and keeps its
    // single byte. The other run is settled all the same: its output is placed, and only the
    // removal of its input is left out.
    EXPECT_TRUE(files.starts_with("Q4F2_")) << files;
    EXPECT_TRUE(files.ends_with("=\x05 in=other data out0=new ")) << files;
}

TEST_F(Journals, OnlyTheFileThatWasReadIsRemoved) {
    // `meanwhile` runs after the input was opened and before the process seems to die, which is
    // when someone else could exchange the file.
    const auto kill = [&](auto&& meanwhile) {
        Write("in", "one");
        TakenRun run(folder_.Path(), 1, 1, 0);
        run.Tell(JOURNAL_BEGINS);
        run.OpenInput();
        run.Tell(JOURNAL_PLACES, 0, kBeingPlaced);
        meanwhile();
        run.Abandon();
        Start();
        DestroyFileTriggers(nullptr);
        return Files();
    };
    // "two" is as long as "one" and gets the same time, so neither size nor time tells the files
    // apart; only the state that OpenInput took does.
    const auto replace = [&] {
        const auto time = std::filesystem::last_write_time(folder_ / "in");
        Write("next", "two");
        std::filesystem::last_write_time(folder_ / "next", time);
        std::filesystem::rename(folder_ / "next", folder_ / "in");
    };
    const std::string aside = folder_ / ".weft-read-" + std::to_string(ProcessId()) + "-1-in.tmp";
    EXPECT_EQ(kill([] {}), "");
    EXPECT_EQ(kill(replace), "in=two ");
    // The file that was read already has its name for removal, which is made of the process, the
    // run number 1 and the old name. The "in" that has come since is another file and must stay.
    EXPECT_EQ(kill([&] {
                  std::filesystem::rename(folder_ / "in", aside);
                  Write("in", "two");
              }),
              "in=two ")
        << "it was about to be removed";
}

TEST_F(Journals, AnInputIsInDoubtWhenItsDataWereBeingSent) {
    for (const bool hasSent : {false, true}) {
        Write("in", "data");
        TakenRun run(folder_.Path(), 1, 1, 0);
        run.Tell(JOURNAL_BEGINS);
        run.OpenInput();
        run.Tell(JOURNAL_SENDS);
        if (hasSent) run.Tell(JOURNAL_HAS_SENT);
        run.Abandon();
        Start();
        DestroyFileTriggers(nullptr);
        // Between JOURNAL_SENDS and JOURNAL_HAS_SENT nobody knows whether the data arrived, so the
        // input stays and is marked as doubtful. Once they are known to be sent, it is removed
        // like any input that was used up.
        EXPECT_EQ(FileExists(folder_ / "in"), !hasSent);
        EXPECT_EQ(IsInDoubt(folder_ / "in", GetFileState(folder_ / "in").value_or(FileState())), !hasSent);
    }
}

TEST_F(Journals, WhatCannotBePlacedIsNotTriedOverNewerData) {
    Write("new0", "old");
    std::filesystem::create_directory(folder_ / "out0");  // in the way
    TakenRun run(folder_.Path(), 1, 1, 0);
    run.Tell(JOURNAL_BEGINS);
    run.Tell(JOURNAL_PLACES, 0, kBeingPlaced);
    run.Abandon();
    Start();
    DestroyFileTriggers(nullptr);
    std::filesystem::remove(folder_ / "out0");
    Write("out0", "newer");
    // The first start could not place "old" and has given up for good. If it had kept the journal
    // for another try, this start would put the old data over "newer".
    Start();
    EXPECT_EQ(ReadTextFile(folder_ / "out0"), "newer");
    EXPECT_EQ(ReadTextFile(folder_ / "new0"), "old");
}

/// Started by the next test as a process of its own.
TEST(JournalOfAKilledProcess, DISABLED_Run) {
    // value() throws when the variable is missing, so this run works only as a child of the next
    // test.
    const std::string folder = GetVariable("WEFT_JOURNAL_TEST").value();
    SetFolder(folder);
    TakenRun run(folder, 3, 1, 0);
    run.Tell(JOURNAL_BEGINS);
    run.Tell(JOURNAL_PLACES, 0, kBeingPlaced);
    // SIGKILL cannot be caught: no destructor runs, and the journal is let go by the system alone.
    std::raise(SIGKILL);
}

TEST_F(Journals, AKilledProcessIsNoLongerInTheWay) {
    Write("in", "data");
    Write("new0", "new");
    // Set before the child is started, which inherits it.
    SetVariable("WEFT_JOURNAL_TEST", folder_.Path());
    ChildProcess child({ProgramPath(), "--gtest_also_run_disabled_tests", "--gtest_filter=JournalOfAKilled*"});
    // A death by signal is reported as 128 plus its number, here 128 + 9 = 137.
    EXPECT_EQ(child.Wait(), 128 + SIGKILL);
    Start();
    EXPECT_EQ(Files(), "out0=new ");
}

}  // namespace
}  // namespace weft
