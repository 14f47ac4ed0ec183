// Files that arrive in watched folders, as the resource manager hears of them.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <filesystem>
#include <fstream>
#include <map>
#include <mutex>
#include <thread>

#include "adapters/file/fileadapter.h"
#include "formats/triggers.h"
#include "host/files.h"
#include "host/notices.h"
#include "tests/host/scratch_folder.h"

namespace weft {
namespace {

using namespace std::chrono_literals;

constexpr auto kPatience = 60s;

/// What the callback was told: "name wildcard watch/card".
class Arrivals {
  public:
    static Arrivals& The() {
        static Arrivals arrivals;
        return arrivals;
    }
    static void Take(EXITPARAM* batch) {
        const auto* events = static_cast<const TriggerEvent*>(batch->lpv);
        const std::lock_guard guard(The().lock_);
        for (uint32_t i = 0; i < batch->dwToLen; ++i) {
            const TriggerEvent& event = events[i];
            const std::string name = std::filesystem::path(event.lpszData).filename().string();
            The().told_.push_back(name + " [" + std::string(event.lpWildcard, event.dwWildcardLength) + "] " +
                                  std::to_string(event.wWatch) + "/" + std::to_string(event.wCard));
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
        EXPECT_TRUE(changed_.wait_for(guard, kPatience, [&] { return times_.contains(name); })) << name;
        std::vector<std::string> told = told_;
        std::ranges::sort(told);
        return told;
    }
    void UntilCount(size_t count) {
        std::unique_lock guard(lock_);
        EXPECT_TRUE(changed_.wait_for(guard, kPatience, [&] { return times_.size() >= count; })) << times_.size();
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
        Configure({.dwListenCount = 25, .dwSleepMilliseconds = 20, .dwSettleSeconds = 3});
    }
    ~FileArrivals() override { DestroyFileTriggers(nullptr); }

    static void Configure(FileAdapterExtras extras) {
        EXITPARAM call{.dwSize = EXITPARAM_SIZE, .lpv = &extras};
        SetFileAdapterExtras(&call);
    }
    struct Pattern {
        std::string name;
        uint16_t watch = 0, card = 0;
        uint32_t high = 10;
    };
    int32_t Watch(const std::vector<Pattern>& patterns) {
        std::vector<std::string> paths;
        std::vector<TriggerEntry> entries;
        for (const Pattern& pattern : patterns) paths.push_back(folder_ / pattern.name);
        for (size_t i = 0; i < patterns.size(); ++i)
            entries.push_back({paths[i].c_str(), patterns[i].watch, patterns[i].card, 0, patterns[i].high});
        EXITPARAM call{.dwSize = EXITPARAM_SIZE,
                       .dwToLen = static_cast<uint32_t>(entries.size()),
                       .lpv = reinterpret_cast<void*>(&Arrivals::Take),
                       .lpDataToApp = entries.data()};
        return InitFileTriggers(&call);
    }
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
    std::filesystem::last_write_time(folder_ / "empty.txt", std::filesystem::file_time_type::clock::now() + 1h);
    std::filesystem::create_directory(folder_ / "folder.txt");
    std::filesystem::create_symlink("/etc/hostname", folder_ / "link.txt");
    ASSERT_EQ(Watch({{"*.txt", 1, 0}, {"a?c*.TXT", 2, 3}}), 0);
    Arrivals::The().Until("early.txt");
    for (const char* name :
         {"abc-1.txt", "b.tmp", "b.txt.TMP", "c.tmp1", ".hidden.txt", "x\\y.txt", "x\ny.txt", "a.txt.txt"})
        Drop(name);
    Drop("last.txt");
    Arrivals::The().UntilCount(5);  // in any order
    const std::vector<std::string> expected = {"a.txt.txt [a.txt] 1/0", "abc-1.txt [abc-1] 1/0", "abc-1.txt [bc-1] 2/3",
                                               "early.txt [early] 1/0", "empty.txt [empty] 1/0", "last.txt [last] 1/0"};
    EXPECT_EQ(Arrivals::The().Until("last.txt"), expected);
}

TEST_F(FileArrivals, AFileThatStaysIsNamedOnce) {
    std::atomic<int> notices = 0;
    SetNoticeHook([&](std::string_view, std::string_view) { ++notices; });
    std::ofstream(folder_ / "x\\y.txt") << "x";
    std::filesystem::create_symlink("/etc/hostname", folder_ / "link.txt");
    ASSERT_EQ(Watch({{"*", 1, 0}}), 0);
    std::this_thread::sleep_for(200ms);  // for several passes
    DestroyFileTriggers(nullptr);
    SetNoticeHook({});
    EXPECT_EQ(notices, 2);
}

TEST_F(FileArrivals, NamesThatDifferInCaseDoNotShareTheirOutputs) {
    Drop("Monday.TXT");
    Drop("Monday.txt");
    ASSERT_EQ(Watch({{"*.txt", 1, 0}}), 0);
    Arrivals::The().UntilCount(2);
    EXPECT_EQ(Arrivals::The().Until("Monday.txt"),
              (std::vector<std::string>{"Monday.TXT [Monday] 1/0", "Monday.txt [Monday.txt] 1/0"}));
}

TEST_F(FileArrivals, AFolderMayBeWrittenInAnotherWay) {
    std::filesystem::create_directory(folder_ / "In");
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
                file << "first " << std::flush;
                if (i % kSlowly == 0) std::this_thread::sleep_for(5ms);
                file << "second";
            }
        });
    for (std::thread& writer : writers) writer.join();
    Arrivals::The().UntilCount(kThreads * kEach);
    Drop("last", "first second");
    Arrivals::The().Until("last");
    std::map<int, int> byTimes;
    std::map<uint64_t, int> bySizes;
    for (const auto& [name, times] : Arrivals::The().times_) ++byTimes[times];
    for (const auto& [name, size] : Arrivals::The().sizes_) ++bySizes[size];
    EXPECT_EQ(byTimes, (std::map<int, int>{{1, kThreads * kEach + 1}}));
    EXPECT_EQ(bySizes, (std::map<uint64_t, int>{{12, kThreads * kEach + 1}}));
}

TEST_F(FileArrivals, AFileIsToldAgainWhenItIsNew) {
    const auto rewrite = [&](std::chrono::seconds later) {
        const std::string path = folder_ / "a.txt";
        std::filesystem::last_write_time(path, std::filesystem::last_write_time(path) + later);
        File(path, FileMode::Read);
    };
    ASSERT_EQ(Watch({{"*", 0, 0}}), 0);
    Drop("a.txt");
    Arrivals::The().Until("a.txt");
    rewrite(2s);
    Drop("b");
    Arrivals::The().Until("b");
    EXPECT_EQ(Arrivals::The().times_["a.txt"], 1);

    Arrivals::The().Clear();
    rewrite(4s);
    Arrivals::The().Until("a.txt");

    // Another file of the name, though it is older.
    Arrivals::The().Clear();
    Drop("new.tmp");
    std::filesystem::last_write_time(folder_ / "new.tmp", std::filesystem::last_write_time(folder_ / "b") - 1h);
    std::filesystem::rename(folder_ / "new.tmp", folder_ / "a.txt");
    Arrivals::The().Until("a.txt");

    Arrivals::The().Clear();
    std::string path = folder_ / "a.txt";
    FileState read = GetFileState(path).value_or(FileState());
    ++read.modified;
    EXITPARAM call{.dwSize = EXITPARAM_SIZE, .lpszCmdLine = path.data(), .lpDataToApp = &read};
    EXPECT_EQ(FileDelete(&call), -1) << "it was written since";
    --read.modified;
    EXPECT_EQ(FileDelete(&call), 0);
    EXPECT_EQ(FileDelete(&call), -1);
    EXPECT_EQ(call.nReturn, ENOENT) << "why";
    Drop("a.txt");
    Arrivals::The().Until("a.txt");
}

TEST_F(FileArrivals, TheLastVersionOfAFileIsTold) {
    std::string path = folder_ / "a.txt";
    const auto first = std::filesystem::file_time_type::clock::now() - 1h;
    const auto noteRun = [&](uint16_t phase, int64_t modified = 0) {
        EXITPARAM call{.dwSize = EXITPARAM_SIZE,
                       .dwToLen = 7,
                       .lpszCmdLine = path.data(),
                       .lpDataToApp = &modified,
                       .wScope = phase};
        NoteFileRun(&call);
    };
    Drop("a.tmp");
    std::filesystem::last_write_time(folder_ / "a.tmp", first);
    std::filesystem::rename(folder_ / "a.tmp", path);
    ASSERT_EQ(Watch({{"*", 7, 0}}), 0);
    Arrivals::The().Until("a.txt");

    // Within the settle time of the version before, and at rest since then. Whether that is told before the next file.
    const auto isTold = [&](std::chrono::milliseconds later, const std::string& next, auto&& meanwhile) {
        Switch(PauseFileTriggers, 7);
        Drop("a.txt", next);
        std::filesystem::last_write_time(path, first + later);
        meanwhile();
        Drop(next);
        Arrivals::The().Clear();
        Switch(ContinueFileTriggers, 7);
        return Arrivals::The().Until(next).size() > 1;
    };
    // The watch may hear of the next file just as it goes on, and tell that one first.
    if (!isTold(500ms, "b", [] {})) Arrivals::The().Until("a.txt");
    EXPECT_FALSE(isTold(1000ms, "c", [&] {
        noteRun(FILE_RUN_BEGINS);
        noteRun(FILE_RUN_ENDS, GetFileInfo(path).value_or(FileInfo()).modified);
    })) << "a run has read it";
    EXPECT_FALSE(isTold(1500ms, "d", [&] { noteRun(FILE_RUN_BEGINS); })) << "a run may be about to read it";
    noteRun(FILE_RUN_ENDS);
    Arrivals::The().Until("a.txt");
}

TEST_F(FileArrivals, AFileThatARunHasOpenedIsToldOnce) {
    std::string path = folder_ / "a.txt";
    const auto note = [&](uint16_t phase) {
        FileState state = GetFileState(path).value_or(FileState());
        EXITPARAM call{
            .dwSize = EXITPARAM_SIZE, .dwToLen = 7, .lpszCmdLine = path.data(), .lpDataToApp = &state, .wScope = phase};
        return NoteFileRun(&call);
    };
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
    EXPECT_EQ(note(FILE_RUN_OPENS), 1) << "told for another run";

    note(FILE_RUN_BEGINS);
    Switch(PauseFileTriggers, 7);
    replace();
    EXPECT_EQ(note(FILE_RUN_OPENS), 0) << "not told yet";
    Arrivals::The().Clear();
    Drop("b");
    Switch(ContinueFileTriggers, 7);
    Arrivals::The().Until("b");
    EXPECT_EQ(Arrivals::The().times_["a.txt"], 0);
}

TEST_F(FileArrivals, PausingAWatchHoldsBackItsFilesOnly) {
    ASSERT_EQ(Watch({{"a*", 1, 0}, {"*", 2, 0}}), 0);
    EXPECT_EQ(Switch(PauseFileTriggers, 1), 0);
    EXPECT_EQ(Switch(PauseFileTriggers, 77), -12);
    Drop("a1");
    Drop("b1");
    Arrivals::The().Until("a1");
    EXPECT_EQ(Arrivals::The().Until("b1"), (std::vector<std::string>{"a1 [a1] 2/0", "b1 [b1] 2/0"}));
    Arrivals::The().Clear();
    EXPECT_EQ(Switch(ContinueFileTriggers, 1), 0);
    EXPECT_EQ(Arrivals::The().Until("a1"), std::vector<std::string>{"a1 [1] 1/0"});

    PauseFileTriggers(nullptr);
    Arrivals::The().Clear();
    Drop("a2");
    ContinueFileTriggers(nullptr);
    Arrivals::The().Until("a2");
}

TEST_F(FileArrivals, WatchesOfOneFolderMustNotHoldEachOtherBack) {
    EXPECT_EQ(Watch({{"*.txt", 1, 0, 5}, {"*.txt", 2, 0, 6}}), -10);
    EXPECT_EQ(Watch({{"a*b.txt", 1, 0, 5}, {"ab*", 2, 0, 6}}), -10);
    EXPECT_EQ(Watch({{"a*.txt", 1, 0, 5}, {"b*.txt", 2, 0, 6}, {"a?", 3, 0, 7}}), 0);
    EXPECT_EQ(Watch({{"x.txt", 4, 0, 5}, {"aa*", 5, 0, 7}}), -10);
}

}  // namespace
}  // namespace weft
