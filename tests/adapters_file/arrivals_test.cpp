// Files that arrive in watched folders, as the resource manager hears of them.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <mutex>
#include <thread>

#include "adapters/file/fileadapter.h"
#include "formats/triggers.h"
#include "host/doubtful_files.h"
#include "host/files.h"
#include "host/notices.h"
#include "tests/host/scratch_folder.h"

namespace weft {
namespace {

using namespace std::chrono_literals;

// A wait ends as soon as its event comes, so only a failing test takes this long.
constexpr auto kPatience = 60s;

/// What the callback was told: "name wildcard watch/card".
class Arrivals {
  public:
    // The callback is a plain function with no object of its own, so all tests share this one and
    // each must begin with Clear.
    static Arrivals& The() {
        static Arrivals arrivals;
        return arrivals;
    }
    static void Take(EXITPARAM* batch) {
        const auto* events = static_cast<const TriggerEvent*>(batch->lpv);
        // Held for the whole batch, so that a waiting test sees all of its events or none.
        const std::lock_guard guard(The().lock_);
        for (uint32_t i = 0; i < batch->dwToLen; ++i) {
            const TriggerEvent& event = events[i];
            const std::string name = std::filesystem::path(event.lpszData).filename().string();
            // The wildcard's text is taken by its length, not up to a terminating zero. The line
            // for abc-1.txt under "a?c*.TXT" reads "abc-1.txt [bc-1] 2/3": the text from the first
            // wildcard to the end of the last.
            The().told_.push_back(name + " [" + std::string(event.lpWildcard, event.dwWildcardLength) + "] " +
                                  std::to_string(event.wWatch) + "/" + std::to_string(event.wCard));
            // Counts events, not files: a file told to two watches has 2 here. The size below is
            // the one at the moment of telling, which shows whether a file was told before it was
            // whole.
            ++The().times_[name];
            The().sizes_[name] = GetFileInfo(event.lpszData).value_or(FileInfo()).size;
        }
        The().changed_.notify_all();
    }
    void Clear() {
        const std::lock_guard guard(lock_);
        told_.clear();
        times_.clear();
        sizes_.clear();
    }
    /// Sorted, once a file of this name was told.
    std::vector<std::string> Until(const std::string& name) {
        std::unique_lock guard(lock_);
        // The lock is given up while waiting, or Take could never add the event. After a timeout
        // the test goes on with what was told so far.
        EXPECT_TRUE(changed_.wait_for(guard, kPatience, [&] { return times_.contains(name); })) << name;
        std::vector<std::string> told = told_;
        std::ranges::sort(told);
        return told;
    }
    void UntilCount(size_t count) {
        std::unique_lock guard(lock_);
        // Counts different names, however often each was told.
        EXPECT_TRUE(changed_.wait_for(guard, kPatience, [&] { return times_.size() >= count; })) << times_.size();
    }
    /// How often it was told.
    int Times(const std::string& name) {
        const std::lock_guard guard(lock_);
        // Asks before it reads, because times_[name] alone would add the name with 0 and a later
        // Until would take it for told.
        return times_.contains(name) ? times_[name] : 0;
    }
    std::map<std::string, int> times_;
    std::map<std::string, uint64_t> sizes_;

  private:
    std::mutex lock_;
    std::condition_variable changed_;
    std::vector<std::string> told_;
};

class FileArrivals : public testing::Test {
  protected:
    FileArrivals() {
        Arrivals::The().Clear();
        // Passes follow each other after 20 ms, to keep the tests quick. A test that needs other
        // settings calls Configure again before Watch.
        Configure({.dwListenCount = 25, .dwSleepMilliseconds = 20, .dwSettleSeconds = 3});
    }
    // Stops the watches while the scratch folder is still there, since members are destroyed after
    // this body has run.
    ~FileArrivals() override { DestroyFileTriggers(nullptr); }

    static void Configure(FileAdapterExtras extras) {
        EXITPARAM call{.dwSize = EXITPARAM_SIZE, .lpv = &extras};
        SetFileAdapterExtras(&call);
    }
    struct Pattern {
        std::string name;
        uint16_t watch = 0, card = 0;
        // Patterns that can fit the same file must agree in this number or InitFileTriggers
        // refuses them, so the default lets tests combine patterns freely.
        uint32_t high = 10;
        uint8_t isTaken = 0;
    };
    int32_t Watch(const std::vector<Pattern>& patterns) {
        // All paths are stored before an entry points into one. A vector that grows moves its
        // strings, and the text of a short string moves with it.
        std::vector<std::string> paths;
        std::vector<TriggerEntry> entries;
        for (const Pattern& pattern : patterns) paths.push_back(folder_ / pattern.name);
        for (size_t i = 0; i < patterns.size(); ++i)
            entries.push_back(
                {paths[i].c_str(), patterns[i].watch, patterns[i].card, 0, patterns[i].high, patterns[i].isTaken});
        EXITPARAM call{.dwSize = EXITPARAM_SIZE,
                       .dwToLen = static_cast<uint32_t>(entries.size()),
                       .lpv = reinterpret_cast<void*>(&Arrivals::Take),
                       .lpDataToApp = entries.data()};
        return InitFileTriggers(&call);
    }
    // For PauseFileTriggers and ContinueFileTriggers, which take the number of the watch in
    // dwToLen. Called with null instead, they act on all watches.
    static int32_t Switch(int32_t (*entry)(EXITPARAM*), uint32_t watch) {
        EXITPARAM call{.dwSize = EXITPARAM_SIZE, .dwToLen = watch};
        return entry(&call);
    }
    void Drop(const std::string& name, std::string_view text = "x") {
        File(folder_ / name, FileMode::Create).Write(text);
    }
    ScratchFolder folder_;
};

TEST_F(FileArrivals, EachFittingFileIsToldWithItsWildcard) {
    Drop("early.txt");
    Drop("empty.txt", "");
    // Neither a length of 0 nor a time in the future may keep a file from being told. The folder
    // and the link after it have fitting names but are no plain files, and are not told.
    std::filesystem::last_write_time(folder_ / "empty.txt", std::filesystem::file_time_type::clock::now() + 1h);
    std::filesystem::create_directory(folder_ / "folder.txt");
    std::filesystem::create_symlink("/etc/hostname", folder_ / "link.txt");
    ASSERT_EQ(Watch({{"*.txt", 1, 0}, {"a?c*.TXT", 2, 3}}), 0);
    Arrivals::The().Until("early.txt");
    for (const char* name :
         {"abc-1.txt", "b.tmp", "b.txt.TMP", "c.tmp1", ".hidden.txt", "x\\y.txt", "x\ny.txt", "a.txt.txt"})
        Drop(name);
    Drop("last.txt");
    // Five names make six lines, because abc-1.txt fits both patterns. The hidden file and the
    // names with a backslash or a line break fit *.txt too, yet they are not among them.
    Arrivals::The().UntilCount(5);  // in any order
    const std::vector<std::string> expected = {"a.txt.txt [a.txt] 1/0", "abc-1.txt [abc-1] 1/0", "abc-1.txt [bc-1] 2/3",
                                               "early.txt [early] 1/0", "empty.txt [empty] 1/0", "last.txt [last] 1/0"};
    EXPECT_EQ(Arrivals::The().Until("last.txt"), expected);
}

TEST_F(FileArrivals, AFileThatStaysIsNamedOnce) {
    // Atomic, because the hook may be called while this thread reads the number.
    std::atomic<int> notices = 0;
    SetNoticeHook([&](std::string_view, std::string_view) { ++notices; });
    std::ofstream(folder_ / "x\\y.txt") << "x";
    std::filesystem::create_symlink("/etc/hostname", folder_ / "link.txt");
    ASSERT_EQ(Watch({{"*", 1, 0}}), 0);
    while (notices < 2) std::this_thread::sleep_for(1ms);
    // At 20 ms between passes, a file named anew in each of them would bring the number well above
    // 2.
    std::this_thread::sleep_for(200ms);  // for several passes
    // The watch ends before the hook is taken away and notices goes out of scope, as the hook
    // refers to that variable.
    DestroyFileTriggers(nullptr);
    SetNoticeHook({});
    EXPECT_EQ(notices, 2);
}

TEST_F(FileArrivals, NamesThatDifferInCaseDoNotShareTheirOutputs) {
    Drop("Monday.TXT");
    Drop("Monday.txt");
    ASSERT_EQ(Watch({{"*.txt", 1, 0}}), 0);
    Arrivals::The().UntilCount(2);
    // Both names would give the wildcard Monday, and whatever is named after it would be the same
    // for both. So one of them gets its whole name as the wildcard.
    EXPECT_EQ(Arrivals::The().Until("Monday.txt"),
              (std::vector<std::string>{"Monday.TXT [Monday] 1/0", "Monday.txt [Monday.txt] 1/0"}));
}

TEST_F(FileArrivals, AFolderMayBeWrittenInAnotherWay) {
    std::filesystem::create_directory(folder_ / "In");
    // The pattern has a small letter and a backslash, while the folder is In and the host writes a
    // slash. Both differences must be bridged to find it.
    ASSERT_EQ(Watch({{"in\\*.dat", 1, 0}}), 0);
    Drop("In/a.dat");
    EXPECT_EQ(Arrivals::The().Until("a.dat"), std::vector<std::string>{"a.dat [a] 1/0"});
}

TEST_F(FileArrivals, ManyFilesAreToldOnceAndWhole) {
    constexpr int kThreads = 4, kEach = 2500, kSlowly = 50;
    ASSERT_EQ(Watch({{"*", 0, 0}}), 0);
    std::vector<std::thread> writers;
    for (int writer = 0; writer < kThreads; ++writer)
        writers.emplace_back([&, writer] {
            for (int i = 0; i < kEach; ++i) {
                std::ofstream file(folder_ / (std::to_string(writer) + "-" + std::to_string(i)));
                // The flush makes a file of 6 bytes visible before the other 6 follow. Every
                // fiftieth file stays like that for 5 ms, longer than the others, to tempt a
                // watcher that does not wait.
                file << "first " << std::flush;
                if (i % kSlowly == 0) std::this_thread::sleep_for(5ms);
                file << "second";
            }
        });
    for (std::thread& writer : writers) writer.join();
    Arrivals::The().UntilCount(kThreads * kEach);
    // As long as the other files, 12 bytes, so one size is expected for all. Dropped after the
    // others were told, it gives a second telling of one of them time to show.
    Drop("last", "first second");
    Arrivals::The().Until("last");
    // Counted by times and by size, so that a failure prints a few numbers and not 10,001 names.
    std::map<int, int> byTimes;
    std::map<uint64_t, int> bySizes;
    for (const auto& [name, times] : Arrivals::The().times_) ++byTimes[times];
    for (const auto& [name, size] : Arrivals::The().sizes_) ++bySizes[size];
    EXPECT_EQ(byTimes, (std::map<int, int>{{1, kThreads * kEach + 1}}));
    EXPECT_EQ(bySizes, (std::map<uint64_t, int>{{12, kThreads * kEach + 1}}));
}

TEST_F(FileArrivals, AFileIsToldAgainWhenItIsNew) {
    using std::filesystem::last_write_time;
    const auto now = [] { return std::filesystem::file_time_type::clock::now(); };
    const std::string path = folder_ / "a.txt";
    Configure({.dwListenCount = 25, .dwSleepMilliseconds = 20, .dwSettleSeconds = 1});
    ASSERT_EQ(Watch({{"*", 0, 0}}), 0);
    Drop("a.txt");
    Arrivals::The().Until("a.txt");
    // Longer than the settle time of 1 s, so each change below meets a file that has come to rest.
    std::this_thread::sleep_for(1200ms);
    const struct {
        const char* about;
        bool isNew;
        std::function<void()> change;
    } kChanges[] = {
        {"its sender's clock is ahead", false, [&] { last_write_time(path, now() + 1h); }},
        {"its sender keeps the time", false, [&] { last_write_time(path, now() - 1h); }},
        {"it was touched", true, [&] { last_write_time(path, now()); }},
        {"an older version was copied over it, as long as this one", true,
         [&] {
             // Opening empties the file and one letter is written again, so its length is the same
             // as before and its time is older. Neither of the two alone would show that it is
             // new.
             std::ofstream file(path);
             file << "y" << std::flush;
             last_write_time(path, now() - 2h);
         }},
        {"another file has its name", true,
         [&] {
             Drop("new.tmp");
             last_write_time(folder_ / "new.tmp", now() - 3h);
             // The name now belongs to another file, again of one letter and with an older time.
             std::filesystem::rename(folder_ / "new.tmp", path);
         }},
    };
    for (const auto& row : kChanges) {
        Arrivals::The().Clear();
        row.change();
        if (row.isNew) Arrivals::The().Until("a.txt");
        // Waits on even after the file was told, since a second telling would make the count 2 and
        // fail as well.
        std::this_thread::sleep_for(1200ms);
        EXPECT_EQ(Arrivals::The().Times("a.txt"), row.isNew) << row.about;
    }

    Arrivals::The().Clear();
    std::string text = path;
    // The state goes along with the path, so FileDelete knows which version of the file was read.
    FileState read = GetFileState(path).value_or(FileState());
    EXITPARAM call{.dwSize = EXITPARAM_SIZE, .lpszCmdLine = text.data(), .lpDataToApp = &read};
    EXPECT_EQ(FileDelete(&call), 0);
    EXPECT_EQ(FileDelete(&call), -1);
    EXPECT_EQ(call.nReturn, ENOENT) << "why";
    // The same name after a delete is a new arrival.
    Drop("a.txt");
    Arrivals::The().Until("a.txt");
}

/// Senders give a file its name and time when it is whole, ask for it, or begin it anew.
TEST_F(FileArrivals, AFileThatWillBeTakenLiesForTheSettleTime) {
    constexpr auto kSettle = 1s;
    Configure({.dwListenCount = 25, .dwSleepMilliseconds = 20, .dwSettleSeconds = kSettle.count(), .bWatchHidden = 1});
    // Only the first watch takes its files and has to wait for the settle time. The second leaves
    // them in place, so d.price is told to it at once.
    ASSERT_EQ(Watch({{"*", 0, 0, 10, 1}, {"*.price", 1, 0}}), 0);
    const auto begin = std::chrono::steady_clock::now();
    // The names of unfinished files and of locks are not told, although hidden files are watched
    // here. .e.price is hidden too but none of these, and it is told.
    for (const char* name : {".a.txt.Xy12Zw", "b.txt.part", "c.txt", "._c.txt", ".~lock.c.txt#"}) Drop(name);
    for (const char* name : {"d.price", ".e.price"}) Drop(name);
    std::filesystem::rename(folder_ / ".a.txt.Xy12Zw", folder_ / "a.txt");
    std::filesystem::rename(folder_ / "b.txt.part", folder_ / "b.txt");
    std::filesystem::last_write_time(folder_ / "c.txt", std::filesystem::file_time_type::clock::now() - 1h);
    EXPECT_EQ(Arrivals::The().Until("d.price"), std::vector<std::string>{"d.price [d] 1/0"}) << "one that stays";
    Drop("placed");
    std::string placed = folder_ / "placed";
    // A file that a run has placed is whole, so this note spares it the settle time.
    EXITPARAM call{.dwSize = EXITPARAM_SIZE, .lpszCmdLine = placed.data(), .wScope = FILE_IS_PLACED};
    NoteFileRun(&call);
    Arrivals::The().Until("placed");
    EXPECT_LT(std::chrono::steady_clock::now() - begin, kSettle) << "it came from a run";
    std::this_thread::sleep_for(kSettle / 2);
    // Halfway through its wait c.txt grows, and its settle time begins anew. It is therefore the
    // last of the six names.
    std::ofstream(folder_ / "c.txt", std::ios::app) << "more";
    Arrivals::The().UntilCount(6);
    EXPECT_GE(std::chrono::steady_clock::now() - begin, kSettle);
    // One more settle time, in which nothing may be told twice.
    std::this_thread::sleep_for(kSettle);
    const std::vector<std::string> expected = {".e.price [.e.price] 0/0", ".e.price [.e] 1/0",  "a.txt [a.txt] 0/0",
                                               "b.txt [b.txt] 0/0",       "c.txt [c.txt] 0/0",  "d.price [d.price] 0/0",
                                               "d.price [d] 1/0",         "placed [placed] 0/0"};
    EXPECT_EQ(Arrivals::The().Until("c.txt"), expected);
}

/// A sender with one name for all may be quicker than the settle time.
TEST_F(FileArrivals, FilesThatReplaceOneAnotherAreToldOnceInEachSettleTime) {
    Configure({.dwListenCount = 25, .dwSleepMilliseconds = 20, .dwSettleSeconds = 1});
    ASSERT_EQ(Watch({{"*.txt", 0, 0, 10, 1}}), 0);
    std::atomic<int> notices = 0;
    SetNoticeHook([&](std::string_view, std::string_view) { ++notices; });
    ScratchFolder sender;
    const auto end = std::chrono::steady_clock::now() + 3500ms;
    while (std::chrono::steady_clock::now() < end) {
        for (const char* name : {"new.txt", "of no map"}) {
            File(sender / name, FileMode::Create).Write("x");
            // Written elsewhere and moved in, each file is whole at once but also new every 100
            // ms. If each one began the wait anew, none would ever be told.
            std::filesystem::rename(sender / name, folder_ / name);
        }
        std::this_thread::sleep_for(100ms);
    }
    DestroyFileTriggers(nullptr);
    SetNoticeHook({});
    // "of no map" fits no pattern and is replaced dozens of times, yet it is named once.
    EXPECT_EQ(notices, 1);
    const int times = Arrivals::The().Times("new.txt");
    // In 3.5 s, with at least 1 s before each telling, there is time for three; a slow machine may
    // manage two.
    EXPECT_TRUE(times == 2 || times == 3) << times;
}

TEST_F(FileArrivals, TheLastVersionOfAFileIsTold) {
    Configure({.dwListenCount = 25, .dwSleepMilliseconds = 20, .dwSettleSeconds = 1});
    std::string path = folder_ / "a.txt";
    const auto note = [&](uint16_t phase) {
        // Read anew for each note, so that it describes the file as it is in that phase.
        FileState state = GetFileState(path).value_or(FileState());
        EXITPARAM call{
            .dwSize = EXITPARAM_SIZE, .dwToLen = 7, .lpszCmdLine = path.data(), .lpDataToApp = &state, .wScope = phase};
        NoteFileRun(&call);
    };
    const auto isTold = [&](auto&& change) {
        Arrivals::The().Clear();
        change();
        // Outlasts the settle time of 1 s, so a file not told by now is not going to be.
        std::this_thread::sleep_for(1500ms);
        return Arrivals::The().Times("a.txt") == 1;
    };
    ASSERT_EQ(Watch({{"*", 7, 0}}), 0);
    EXPECT_TRUE(isTold([&] { Drop("a.txt"); }));
    // The change comes after the run began but before it opened the file, so the run reads the new
    // text and there is nothing left to tell.
    EXPECT_FALSE(isTold([&] {
        note(FILE_RUN_BEGINS);
        Drop("a.txt", "before it is opened");
        note(FILE_RUN_OPENS);
        note(FILE_RUN_ENDS);
    })) << "the run has read it";
    note(FILE_RUN_BEGINS);
    note(FILE_RUN_OPENS);
    // This change comes after the opening, so the run may have missed it. It is held back while
    // the run lasts and told when the run ends.
    EXPECT_FALSE(isTold([&] { Drop("a.txt", "while it is read"); }));
    EXPECT_TRUE(isTold([&] { note(FILE_RUN_ENDS); }));
    note(FILE_RUN_BEGINS);
    note(FILE_RUN_OPENS);
    // The file has not changed, but a void run has not dealt with it, so it must be told again.
    EXPECT_TRUE(isTold([&] { note(FILE_RUN_IS_VOID); }));
}

TEST_F(FileArrivals, AFileThatARunHasOpenedIsToldOnce) {
    std::string path = folder_ / "a.txt";
    const auto note = [&](uint16_t phase) {
        FileState state = GetFileState(path).value_or(FileState());
        EXITPARAM call{
            .dwSize = EXITPARAM_SIZE, .dwToLen = 7, .lpszCmdLine = path.data(), .lpDataToApp = &state, .wScope = phase};
        return NoteFileRun(&call);
    };
    // The rename puts another file under the name, where writing would only change the one that is
    // there.
    const auto replace = [&] {
        Drop("next.tmp");
        std::filesystem::rename(folder_ / "next.tmp", path);
    };
    ASSERT_EQ(Watch({{"*", 7, 0}}), 0);
    Drop("a.txt");
    Arrivals::The().Until("a.txt");
    note(FILE_RUN_BEGINS);
    EXPECT_EQ(note(FILE_RUN_OPENS), 0) << "the one that it was begun for";
    Arrivals::The().Clear();
    replace();
    Arrivals::The().Until("a.txt");
    // 1 tells the run that the file now under this name belongs to another run, and it must leave
    // it alone.
    EXPECT_EQ(note(FILE_RUN_OPENS), 1) << "told for another run";

    note(FILE_RUN_BEGINS);
    Switch(PauseFileTriggers, 7);
    replace();
    // While the watch is paused the new file was not told, so this run may have it. Once it is
    // opened, it must not be told to another.
    EXPECT_EQ(note(FILE_RUN_OPENS), 0) << "not told yet";
    Arrivals::The().Clear();
    // When b has been told, a pass has seen the folder after the pause, so a.txt would have been
    // told as well.
    Drop("b");
    Switch(ContinueFileTriggers, 7);
    Arrivals::The().Until("b");
    EXPECT_EQ(Arrivals::The().Times("a.txt"), 0);
}

TEST_F(FileArrivals, AFileInDoubtStaysAtEachStartUntilItIsTouched) {
    Configure({.dwListenCount = 25, .dwSleepMilliseconds = 20, .dwSettleSeconds = 0});
    for (const char* name : {"a", "gone"}) {
        Drop(name);
        // The state goes into the note, so a later start can see whether the file is still the one
        // in doubt.
        NoteDoubt(folder_ / name, GetFileState(folder_ / name).value());
    }
    std::filesystem::remove(folder_ / "gone");
    std::atomic<int> notices = 0;
    SetNoticeHook([&](std::string_view, std::string_view) { ++notices; });
    for (const std::string last : {"b", "c"}) {
        // A new name for each start, so that Until waits for this start and is not satisfied by
        // the one before.
        Drop(last);
        ASSERT_EQ(Watch({{"*", 0, 0}}), 0);
        Arrivals::The().Until(last);
        std::this_thread::sleep_for(100ms);
        DestroyFileTriggers(nullptr);
    }
    SetNoticeHook({});
    // One notice for a at each start, none for the file that is gone.
    EXPECT_EQ(notices, 2) << "each start tells it";
    EXPECT_EQ(Arrivals::The().Times("a"), 0);
    // The new time no longer matches the noted state, so a is an ordinary file again.
    std::filesystem::last_write_time(folder_ / "a", std::filesystem::file_time_type::clock::now());
    ASSERT_EQ(Watch({{"*", 0, 0}}), 0);
    Arrivals::The().Until("a");
    EXPECT_EQ(ListFolder(folder_.Path()), (std::vector<std::string>{"a", "b", "c"})) << "no notes are left";
}

/// A tool that saves space makes links of files with one content. A sender may have two names for a moment.
TEST_F(FileArrivals, EachHardLinkIsAFileOfItsOwn) {
    Configure({.dwListenCount = 25, .dwSleepMilliseconds = 20, .dwSettleSeconds = 1});
    Drop("a");
    std::filesystem::create_hard_link(folder_ / "a", folder_ / "b");
    // The first watch tells files at once, the second takes them and waits for the settle time.
    ASSERT_EQ(Watch({{"*", 0, 0}, {"*", 1, 0, 10, 1}}), 0);
    const auto remove = [&](std::string path) {
        FileState read = GetFileState(path).value();
        EXITPARAM call{.dwSize = EXITPARAM_SIZE, .lpszCmdLine = path.data(), .lpDataToApp = &read};
        EXPECT_EQ(FileDelete(&call), 0);
    };
    Arrivals::The().UntilCount(2);
    std::this_thread::sleep_for(1200ms);
    // The content remains as b, whose count of links changes with this. That must not make b a new
    // file.
    remove(folder_ / "a");
    Drop("c");
    // For a moment one file has two names, and then only d is left. It must be told under d even
    // if it was already seen as c.
    std::filesystem::create_hard_link(folder_ / "c", folder_ / "d");
    std::filesystem::remove(folder_ / "c");
    std::this_thread::sleep_for(1500ms);
    std::vector<std::string> told = Arrivals::The().Until("d");
    std::erase(told, "c [c] 0/0");  // of whoever waits for nothing, when he looks in that moment
    EXPECT_EQ(told,
              (std::vector<std::string>{"a [a] 0/0", "a [a] 1/0", "b [b] 0/0", "b [b] 1/0", "d [d] 0/0", "d [d] 1/0"}));
}

TEST_F(FileArrivals, PausingAWatchHoldsBackItsFilesOnly) {
    ASSERT_EQ(Watch({{"a*", 1, 0}, {"*", 2, 0}}), 0);
    EXPECT_EQ(Switch(PauseFileTriggers, 1), 0);
    // No watch has the number 77, which gives an error of its own and pauses nothing.
    EXPECT_EQ(Switch(PauseFileTriggers, 77), -12);
    Drop("a1");
    Drop("b1");
    Arrivals::The().Until("a1");
    // a1 fits both patterns, and only the paused watch keeps silent about it.
    EXPECT_EQ(Arrivals::The().Until("b1"), (std::vector<std::string>{"a1 [a1] 2/0", "b1 [b1] 2/0"}));
    Arrivals::The().Clear();
    EXPECT_EQ(Switch(ContinueFileTriggers, 1), 0);
    // The file that was held back is told now, with what the * in "a*" stands for.
    EXPECT_EQ(Arrivals::The().Until("a1"), std::vector<std::string>{"a1 [1] 1/0"});

    // Null pauses all watches at once, and a2 comes in during that time without being lost.
    PauseFileTriggers(nullptr);
    Arrivals::The().Clear();
    Drop("a2");
    ContinueFileTriggers(nullptr);
    Arrivals::The().Until("a2");
}

TEST_F(FileArrivals, WatchesOfOneFolderMustNotHoldEachOtherBack) {
    EXPECT_EQ(Watch({{"*.txt", 1, 0, 5}, {"*.txt", 2, 0, 6}}), -10);
    // ab.txt fits both patterns, with the * in the first standing for nothing, and 5 differs from
    // 6.
    EXPECT_EQ(Watch({{"a*b.txt", 1, 0, 5}, {"ab*", 2, 0, 6}}), -10);
    // No name fits two of these: "a?" has two letters and "a*.txt" at least five. That this
    // succeeds also shows that the refused calls left no watch behind.
    EXPECT_EQ(Watch({{"a*.txt", 1, 0, 5}, {"b*.txt", 2, 0, 6}, {"a?", 3, 0, 7}}), 0);
    // These two do not meet each other. aa.txt also fits "a*.txt" from the call before, with 5
    // against 7, so new watches are held against those already there.
    EXPECT_EQ(Watch({{"x.txt", 4, 0, 5}, {"aa*", 5, 0, 7}}), -10);
}

}  // namespace
}  // namespace weft
