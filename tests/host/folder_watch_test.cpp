/*
 * Tests how wildcards match names and how a folder watch reports files. A watch gives each added
 * folder a number, and Wait returns events that carry this number and a name. The test follows one
 * file through being written, closed, renamed and linked, and asks at each stage whether somebody
 * still writes it. Its steps build on each other, since each Wait takes the events that came
 * before it.
 */
#include "host/folder_watch.h"

#include <gtest/gtest.h>

#include <thread>

#include "host/files.h"
#include "host/wildcards.h"
#include "scratch_folder.h"

namespace weft {
namespace {

using namespace std::chrono_literals;

TEST(Wildcards, TakeWhatTheyMust) {
    const struct {
        const char *pattern, *name;
        // The part of the name from the first wildcard to the last: for "a*b?d" and "aXbYbZd" it
        // is "XbYbZ", with the fixed b between them. Empty means a match in which nothing was
        // taken, nullopt no match. A ? takes a whole character, so "?\xA9" does not fit the two
        // bytes of one letter. The long row of stars would take ages if all divisions were tried.
        std::optional<std::string_view> taken;
    } kCases[] = {
        {"order*.dat", "Order-17.DAT", "-17"},
        {"order*.dat", "order.dat", ""},
        {"order*.dat", "order17.txt", std::nullopt},
        {"*.txt", "a.txt.txt", "a.txt"},
        {"a*b?d", "aXbYbZd", "XbYbZ"},
        {"?.txt", "\xC3\xA9.txt", "\xC3\xA9"},
        {"\xC3\x96l*\xC3\xA4.txt", "O\xCC\x88L-1A\xCC\x88.TXT", "-1"},
        {"\xC3\x96l*\xC3\xA4.txt", "\xD6l-1\xE4.txt", "-1"},
        {"?\xA9", "\xC3\xA9", std::nullopt},
        {"exact", "EXACT", ""},
        {"exact", "exactly", std::nullopt},
        {"*", "", ""},
        {"?", "", std::nullopt},
        {"", "", ""},
        {"a**", "a", ""},
        {"*a*a*a*a*a*a*a*a*b", "aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa", std::nullopt},
    };
    for (const auto& c : kCases) EXPECT_EQ(MatchWildcards(c.pattern, c.name), c.taken) << c.pattern << " " << c.name;
}

TEST(FolderWatch, NamesFilesThatAreWhole) {
    const ScratchFolder scratch;
    FolderWatch watch;
    const std::optional<int> folder = watch.Add(scratch.Path());
    ASSERT_TRUE(folder);
    // Another spelling of the same folder must give the number it already has.
    EXPECT_EQ(watch.Add(scratch.Path() + "/."), folder);
    EXPECT_EQ(watch.Add(scratch / "missing"), std::nullopt);
    EXPECT_TRUE(watch.Wait(0ms).empty());

    File slow(scratch / "slow", FileMode::Create);
    slow.Write("half");
    EXPECT_EQ(IsBeingWritten(scratch / "slow"), true);
    // Takes the news of the file while it is still open, so that the list below starts with its
    // closing.
    EXPECT_FALSE(watch.Wait(60s).empty());
    EXPECT_TRUE(watch.HasWriter(*folder, "slow"));
    slow.Close();
    EXPECT_EQ(IsBeingWritten(scratch / "slow"), false);
    RenameFile(scratch / "slow", scratch / "done");
    std::vector<std::string> names;
    // Closing and renaming may be reported by one Wait or by several, so names are gathered until
    // the last expected one.
    while (names.empty() || names.back() != "done") {
        const std::vector<FolderEvent> events = watch.Wait(60s);
        ASSERT_FALSE(events.empty());
        for (const FolderEvent& event : events) names.push_back(event.name);
    }
    EXPECT_EQ(names, (std::vector<std::string>{"slow", "done"})) << "closed, moved";
    // A hard link brings a new name for a file that nobody writes, so no closing will follow to
    // announce it.
    std::filesystem::create_hard_link(scratch / "done", scratch / "linked");
    EXPECT_FALSE(watch.Wait(60s).empty());
    for (const char* name : {"slow", "done", "linked"}) EXPECT_FALSE(watch.HasWriter(*folder, name)) << name;
    EXPECT_EQ(IsBeingWritten(scratch.Path()), std::nullopt);

    // The thread may call Wake before Wait begins; the wake must be remembered, or the wait
    // without a limit would never end.
    std::jthread waker([&] { watch.Wake(); });
    EXPECT_TRUE(watch.Wait().empty());
    CreateFolder(scratch / "inner");
    EXPECT_TRUE(watch.Wait(60s).at(0).isFolder);
    const std::optional<int> inner = watch.Add(scratch / "inner");
    std::filesystem::remove(scratch / "inner");
    const std::vector<FolderEvent> events = watch.Wait(60s);
    // The watch on the outer folder could see the removal too, but just one event may come, under
    // the number of the folder that is gone.
    ASSERT_EQ(events.size(), 1u);
    EXPECT_TRUE(events[0].isGone && events[0].folder == inner);
}

}  // namespace
}  // namespace weft
