/*
 * Checks the file functions against the real file system, in a fresh scratch folder for each test.
 * Many of the functions return an error code, so EXPECT_FALSE around them means success. File
 * covers opening, locking and plain reading and writing, FileReplacement swaps in new content on
 * commit, and AppendFile moves one file's content to the end of another, with a note on disk that
 * lets a later call undo an addition that was cut short. The tests with several users need root
 * and skip themselves otherwise; they play the others in threads or child processes.
 */
#include "host/files.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <thread>

#include "host/append_file.h"
#include "host/clock.h"
#include "host/process.h"
#include "scratch_folder.h"

namespace weft {
namespace {

class Files : public testing::Test {
  protected:
    ScratchFolder folder;
    // Built from folder, so it has to be declared after it.
    const std::string path = folder / "data.txt";
};

TEST_F(Files, ModesOpenWhatTheySay) {
    struct Case {
        FileMode mode;
        bool opensMissing, opensExisting;
        std::string after;  // the existing "old" after "+" was written
    };
    const Case kCases[] = {{FileMode::Read, false, true, "old"},
                           {FileMode::ReadWrite, true, true, "+ld"},
                           {FileMode::Create, true, true, "+"},
                           {FileMode::CreateNew, true, false, "old"},
                           {FileMode::Append, true, true, "old+"}};
    for (const Case& c : kCases) {
        RemoveFile(path);
        EXPECT_EQ(File(path, c.mode).IsOpen(), c.opensMissing);
        // Puts "old" back whatever the first open did, so the second half starts from an existing
        // file in each case.
        ASSERT_FALSE(WriteFileSafely(path, "old"));
        File file(path, c.mode);
        EXPECT_EQ(file.IsOpen(), c.opensExisting);
        // Written even when the file is not open or only readable; the write then fails and "old"
        // stays. ReadWrite begins at the start without cutting, which gives "+ld".
        file.Write("+");
        file.Close();
        EXPECT_EQ(ReadTextFile(path), c.after);
    }
    EXPECT_EQ(File(path, FileMode::CreateNew).Error(), std::errc::file_exists);
    EXPECT_EQ(File(folder.Path(), FileMode::Read).Error(), std::errc::is_a_directory);
    // The name has 11 characters with a null after the ninth. Cut off there it would open
    // /dev/null, so names with a null inside must be refused.
    EXPECT_FALSE(File(std::string("/dev/null\0x", 11), FileMode::Read));
}

TEST_F(Files, ReadWriteSeekAndCut) {
    File file(path, FileMode::Create);
    // 5 GiB, more than 32 bits can count. Only the six bytes at the end are written, so the file
    // takes hardly any room on file systems with holes.
    constexpr uint64_t kFar = static_cast<uint64_t>(5) << 30;
    ASSERT_TRUE(file.Seek(kFar));
    ASSERT_TRUE(file.Write("abcdef"));
    EXPECT_EQ(file.Size(), kFar + 6);
    char text[10] = {};
    // Six bytes follow kFar, so from the fourth on only two are left: a short read is no error.
    // The zeroed buffer ends the string.
    EXPECT_EQ(file.ReadAt(kFar + 4, text, sizeof text), 2u);
    EXPECT_STREQ(text, "ef");
    ASSERT_TRUE(file.Truncate(3));
    // The three bytes left are part of the gap and read as zeros; the x goes between them.
    ASSERT_TRUE(file.WriteAt(1, "x", 1));
    ASSERT_TRUE(file.Seek(0));
    EXPECT_EQ(file.Read(text, sizeof text), 3u);
    EXPECT_EQ(std::string_view(text, 3), std::string_view("\0x\0", 3));
    EXPECT_FALSE(file.Error());
    EXPECT_TRUE(file.Close());
    EXPECT_FALSE(file.Write("late"));
    EXPECT_EQ(file.Error(), std::errc::bad_file_descriptor);
}

TEST_F(Files, ARefusedLockIsAFailedOpenThatHarmsNothing) {
    WriteFileSafely(path, "kept");
    {
        File reader(path, FileMode::Read, FileLock::Shared);
        EXPECT_TRUE(File(path, FileMode::Read, FileLock::Shared));
        // Create empties the file, which may happen only after the lock is held; otherwise a
        // refused open would already have destroyed "kept".
        EXPECT_FALSE(File(path, FileMode::Create, FileLock::Exclusive));
        EXPECT_EQ(ReadTextFile(path), "kept");
    }
    EXPECT_TRUE(File(path, FileMode::Create, FileLock::Exclusive));
    // A program that is being started has a copy of all open files for a moment.
    File first(path, FileMode::Create, FileLock::Exclusive);
    // The copy shares the open file and with it the lock. Close must therefore give up the lock
    // itself, since closing its own descriptor would leave it held through the copy.
    const int copy = dup(first.Handle());
    first.Close();
    EXPECT_TRUE(File(path, FileMode::Create, FileLock::Exclusive));
    close(copy);
}

TEST_F(Files, AFullDiskIsReported) {
    // The device opens like a file but fails each write with no space, so the error has to come
    // from Write and not from opening.
    File full("/dev/full", FileMode::ReadWrite);
    ASSERT_TRUE(full);
    EXPECT_FALSE(full.Write("x"));
    EXPECT_EQ(full.Error(), std::errc::no_space_on_device);
}

TEST_F(Files, APipeTellsItsWriterThatTheReaderLeft) {
    ASSERT_EQ(RunCommand({"mkfifo", path}), 0);
    WatchInterrupts();
    std::jthread reader([this] {
        char text[3];
        EXPECT_EQ(File(path, FileMode::Read).Read(text, sizeof text), sizeof text);
    });
    // Opening a named pipe waits for the other side, so the reader needs a thread of its own.
    File writer(path, FileMode::Append);
    EXPECT_TRUE(writer.Write("abc"));
    // After the join the reader's File is closed for certain. Writing then raises SIGPIPE, which
    // by default ends the process; here the writer must get an error instead.
    reader.join();
    EXPECT_FALSE(writer.Write("d"));
    EXPECT_EQ(writer.Error(), std::errc::broken_pipe);
}

TEST_F(Files, ReplacementsKeepTheOldFileUntilTheEnd) {
    WriteFileSafely(path, "old");
    std::filesystem::permissions(path, std::filesystem::perms(0640));
    std::filesystem::create_symlink(path, folder / "link");
    {
        // Goes out of scope without Commit: the old content must stay and the half-written file
        // must vanish, as the folder listing below confirms.
        FileReplacement dropped(path);
        dropped.Content().Write("half");
    }
    // Given by way of the link, yet the file behind it is replaced: the link stays a link, and the
    // new file takes over the permissions 0640.
    FileReplacement replacement(folder / "link");
    replacement.Content().Write("new");
    EXPECT_EQ(ReadTextFile(path), "old");
    EXPECT_FALSE(replacement.Commit());
    EXPECT_EQ(ReadTextFile(path), "new");
    EXPECT_TRUE(std::filesystem::is_symlink(folder / "link"));
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0640));
    EXPECT_EQ(ListFolder(folder.Path()), (std::vector<std::string>{"data.txt", "link"})) << "nothing is left beside";
    // The link's target is relative and does not exist yet, so it has to be resolved from the
    // link's folder.
    std::filesystem::create_symlink("made", folder / "early");
    EXPECT_FALSE(WriteFileSafely(folder / "early", "x"));
    EXPECT_EQ(ReadTextFile(folder / "made"), "x") << "a link may be there before its file";
    // Two rounds, because the second finds a kept file from the first: "newer" must take the place
    // of "new" under the name old.
    for (const char* content : {"newer", "newest"}) {
        FileReplacement keeping(folder / "link");
        keeping.Content().Write(content);
        EXPECT_FALSE(keeping.CommitKeepingOld(folder / "old"));
    }
    EXPECT_EQ(*ReadTextFile(path) + " " + *ReadTextFile(folder / "old"), "newest newer");
    EXPECT_TRUE(WriteFileSafely(folder / "missing/file", "x"));
    EXPECT_EQ(WriteFileSafely("/dev/full", "x"), std::errc::no_space_on_device);
    // Replacing or removing a device would harm the whole system, and root's rights would allow
    // it.
    EXPECT_TRUE(RemoveFile("/dev/full")) << "whoever asks";
}

TEST_F(Files, NamesAreFoundIgnoringCaseWhenNoneFitsExactly) {
    CreateFolder(folder / "Data/In");
    WriteFileSafely(folder / "Data/In/Orders.txt", "1");
    EXPECT_EQ(ReadTextFile(folder / "DATA\\in\\ORDERS.TXT"), "1");
    // The drive letter is dropped and backslashes part folders, so a Windows path leads to the
    // same file.
    EXPECT_EQ(ReadTextFile("C:" + folder.Path() + "\\data\\IN\\orders.txt"), "1");
    // The folders are found in their stored spelling, but a last name that matches nothing stays
    // as asked.
    EXPECT_EQ(ResolvePath(folder / "data/IN/New.txt"), folder / "Data/In/New.txt");
    EXPECT_FALSE(FileExists(Exactly(folder / "data/in/orders.txt")));
}

TEST_F(Files, NamesAreFoundInOtherSpellings) {
    // Three spellings of one name: the composed letter in UTF-8, the plain letter with a combining
    // mark, and a single Latin-1 byte, which is not valid UTF-8.
    constexpr const char *kComposed = "\xC3\x96l", *kMarked = "O\xCC\x88l", *kWestern = "\xD6l";
    CreateFolder(folder / "Büro");
    const struct {
        const char *stored, *asked;
        bool isFound;
    } kCases[] = {
        {kMarked, kComposed, true},  {kComposed, kMarked, true}, {kComposed, kWestern, true},
        {kWestern, kComposed, true}, {"ÖL", kMarked, true},      {"Maß", "Mass", false},
    };
    for (const auto& c : kCases) {
        const std::string stored = folder / "Büro/" + c.stored;
        std::ofstream(stored) << c.stored;
        // One stored file at a time, so a match can only be that file. "Mass" does not find "Maß":
        // letters are compared one for one, and ß is not spread into two.
        EXPECT_EQ(ResolvePath(folder / "BÜRO/" + c.asked) == stored, c.isFound) << c.asked;
        std::filesystem::remove(stored);
    }
    WriteFileSafely(folder / "Büro/öl", "");
    WriteFileSafely(folder / "Büro/" + kMarked, "");
    // Both files fit when case is ignored. The one with the mark differs only in how the letter is
    // put together, so it goes before the one that differs in case.
    EXPECT_EQ(ResolvePath(folder / "Büro/" + kComposed), folder / "Büro/" + kMarked) << "the most alike";
    EXPECT_FALSE(WriteFileSafely(folder / "Büro/" + kWestern, "new"));
    EXPECT_EQ(ReadTextFile(folder / "Büro/" + kComposed), "new") << "what is written has a name in UTF-8";
}

TEST_F(Files, WhatIsWrittenGetsExactlyItsName) {
    // The two differ in the case of both folder and file. The folder In must be found for "in",
    // but the file must be made under the name as given, beside the other.
    const std::string given = folder / "in/ORDERS.txt", other = folder / "In/Orders.txt";
    CreateFolder(folder / "In");
    // Each way creates the file from nothing; the loop sets up both sources again, as some ways
    // use up path.
    const std::function<void()> kWays[] = {
        [&] { WriteFileSafely(given, "new"); },
        [&] { File(given, FileMode::Create).Write("new"); },
        [&] { File(given, FileMode::CreateNew).Write("new"); },
        [&] { File(given, FileMode::Append).Write("new"); },
        [&] { CopyFile(path, given); },
        [&] { RenameFile(path, given); },
        [&] { RenameFileIfNew(path, given); },
        [&] { ReplaceFile(given, path); },
        [&] { AppendFile(given, path); },
    };
    for (const auto& way : kWays) {
        WriteFileSafely(other, "old");
        WriteFileSafely(path, "new");
        way();
        // The distance of the pointers is the index of the way, to tell which one failed.
        EXPECT_EQ(*ReadTextFile(other) + " " + *ReadTextFile(folder / "In/ORDERS.txt"), "old new") << &way - kWays;
        EXPECT_FALSE(RemoveFile(given));
        // A second removal must not fall back on Orders.txt, which would fit if case were ignored.
        EXPECT_EQ(RemoveFile(given), std::errc::no_such_file_or_directory) << "not the other one";
    }
}

TEST_F(Files, ManyAddToOneFile) {
    constexpr int kThreads = 8, kLines = 25;
    std::vector<std::jthread> threads;
    for (int i = 0; i < kThreads; ++i) {
        threads.emplace_back([&, i] {
            for (int line = 0; line < kLines; ++line) {
                // Each thread has an addition file of its own, so the threads meet only at the
                // target.
                const std::string addition = folder / ("new" + std::to_string(i));
                WriteFileSafely(addition, "line\n");
                EXPECT_FALSE(AppendFile(path, addition, Durable::No));
            }
        });
    }
    // Destroying the threads joins them, so the checks see the finished file.
    threads.clear();
    // 8 threads with 25 lines of 5 bytes make 1000; a lost or overwritten line would make it less.
    // The additions are gone, so one file is left.
    EXPECT_EQ(GetFileInfo(path)->size, kThreads * kLines * 5u);
    EXPECT_EQ(ListFolder(folder.Path())->size(), 1u);
}

TEST_F(Files, AKilledAdditionIsTakenOutAgain) {
    WriteFileSafely(path, "old\n");
    WriteFileSafely(folder / "killed", std::string(3'000'000, 'x'));
    const pid_t child = fork();
    if (child == 0) {
        // Writing more than this ends the process.
        std::signal(SIGXFSZ, SIG_DFL);
        // 500 * 4096 is 2,048,000, less than the 3,000,000 bytes to add, so the child is killed in
        // the middle of the addition.
        const rlimit limit{500 * 4096, RLIM_INFINITY};
        setrlimit(RLIMIT_FSIZE, &limit);
        AppendFile(path, folder / "killed");
        _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    ASSERT_TRUE(WIFSIGNALED(status));
    // More than the four bytes of "old\n" proves that a part of the addition got in; without it
    // there would be nothing to take out.
    EXPECT_GT(GetFileInfo(path)->size, 4u);
    // Some other program adds, too, and what it writes begins as the addition goes on.
    File(path, FileMode::Append).Write("xyz\n");
    WriteFileSafely(folder / "next", "next\n");
    EXPECT_FALSE(AppendFile(path, folder / "next"));
    // The cut must end exactly where the killed addition did. The x of "xyz" equals the byte that
    // would have come next, so going by content alone would take one byte too many.
    EXPECT_EQ(ReadTextFile(path), "old\nxyz\nnext\n");
    EXPECT_FALSE(AppendFile(path, folder / "killed"));
    // 3,000,000 bytes after the 4 + 4 + 5 = 13 already there: the addition that was killed still
    // has its file and can be added whole.
    EXPECT_EQ(GetFileInfo(path)->size, 3'000'013u);
    EXPECT_EQ(ListFolder(folder.Path())->size(), 1u) << "no note is left";
}

/// A failure of power brings note and finished file back, but takes nothing that was told as done.
TEST_F(Files, AWholeAdditionIsNotTakenOut) {
    WriteFileSafely(path, "old\n");
    // A note holds the number of the target file, its size before the addition, here the 4 bytes
    // of "old\n", and the path of what is added.
    const std::string note = std::to_string(GetFileInfo(path)->number) + " 4 " + folder / "done";
    WriteFileSafely(folder / "done", "done\n");
    EXPECT_FALSE(AppendFile(path, folder / "done"));
    File(path, FileMode::Append).Write("theirs\n");
    for (const char* next : {"next", "done"}) {
        WriteFileSafely(folder / "done", "done\n");
        // The note is kept as the target text of a symbolic link, so it comes into being together
        // with its content.
        std::filesystem::create_symlink(note, folder / ".weft-data.txt.adding.tmp");
        // In the second round the leftover itself is given again. It already stands in the target
        // at offset 4, so the call must succeed without adding it twice.
        if (next != std::string("done")) WriteFileSafely(folder / next, "next\n");
        EXPECT_FALSE(AppendFile(path, folder / next));
        EXPECT_EQ(ReadTextFile(path), "old\ndone\ntheirs\nnext\n") << next;
        EXPECT_EQ(ListFolder(folder.Path())->size(), 1u);
    }
}

constexpr uid_t kNobody = 65534, kOther = 65533;

/// The system lets a single thread become another user; only root may.
template <class Work>
void As(uid_t user, Work work) {
    // The call is made directly because the C library's setresuid would change all threads. With
    // the saved user changed too there is no way back, so the thread is used once and joined.
    std::thread([&] {
        syscall(SYS_setresuid, user, user, user);
        work();
    }).join();
}

/// A folder as /tmp: all may write, but nobody removes what belongs to others.
struct SharedFolder : ScratchFolder {
    // The leading 1 is the sticky bit, which keeps others from removing or renaming a file they do
    // not own.
    SharedFolder() { std::filesystem::permissions(Path(), std::filesystem::perms(01777)); }
};

TEST_F(Files, NotesOfOthersCutNothing) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    // Begins with the whole content of the target and goes on, so the target looks like an
    // addition from offset 0 that was cut short. If the note is believed, "old\n" is cut away.
    constexpr const char* kNoted = "old\nand more\n";
    // owner and mode belong to the target, author leaves the note, and adds is the user who calls
    // AppendFile. The content tells whether the note was followed: it starts with "old" when it
    // was not.
    const struct {
        const char* about;
        uid_t owner;
        mode_t mode;
        uid_t author, adds;
        const char* noted;  ///< is being added, by the note
        const char* content;
    } cases[] = {
        {"planted in front of root", 0, 0644, kNobody, 0, kNoted, "old\nnext\nnext\n"},
        {"planted, and it stays", kOther, 0644, kNobody, kOther, kNoted, "old\nnext\nnext\n"},
        {"the file's owner was killed", kNobody, 0666, kNobody, 0, kNoted, "next\nnext\n"},
        {"somebody else was who may write it", 0, 0666, kNobody, 0, kNoted, "next\nnext\n"},
        {"he was, and his note stays: nothing is added", kNobody, 0666, kNobody, kOther, kNoted, "old\n"},
        {"of a file that its author does not own", kNobody, 0666, kNobody, 0, nullptr, "old\nnext\nnext\n"},
    };
    for (const auto& c : cases) {
        const SharedFolder shared;
        const std::string target = shared / "day.txt";
        WriteFileSafely(target, "old\n");
        std::filesystem::permissions(target, std::filesystem::perms(c.mode));
        ASSERT_EQ(chown(target.c_str(), c.owner, c.owner), 0);
        As(c.author, [&] {
            // Without noted the note names a file that the author does not make; it is written
            // further down by the user running the test.
            const std::string noted = c.noted ? shared / "noted" : target + ".other";
            if (c.noted) WriteFileSafely(noted, c.noted);
            const std::string note = std::to_string(GetFileInfo(target)->number) + " 0 " + noted;
            ASSERT_EQ(symlink(note.c_str(), (shared / ".weft-day.txt.adding.tmp").c_str()), 0);
        });
        if (!c.noted) WriteFileSafely(target + ".other", kNoted);
        As(c.adds, [&] {
            // Twice, so that a note which could not be removed is met again by the second
            // addition.
            for (int i = 0; i < 2; ++i) {
                WriteFileSafely(shared / "next", "next\n");
                // Success is expected except where the content stays "old\n": there the note
                // counts, but its sticky folder keeps the adding user from clearing it away.
                EXPECT_EQ(!AppendFile(target, shared / "next"), c.content != std::string("old\n")) << c.about;
            }
        });
        EXPECT_EQ(ReadTextFile(target), c.content) << c.about;
    }
}

TEST_F(Files, WhoMayOnlyReadKeepsNobodyFromAdding) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    WriteFileSafely(path, "old\n");
    // Lets the reader, who becomes another user, get into the folder and open the file.
    std::filesystem::permissions(folder.Path(), std::filesystem::perms(0755));
    for (const FileLock lock : {FileLock::Shared, FileLock::Exclusive}) {
        int ready[2];
        ASSERT_EQ(pipe(ready), 0);
        const pid_t reader = fork();
        if (reader == 0) {
            (void)!setresuid(kNobody, kNobody, kNobody);
            // Holds the lock as a user who cannot write the file, even when it asks for an
            // exclusive one.
            const File file(path, FileMode::Read, lock);
            // The byte tells the parent that the lock is held; before that the addition would
            // prove nothing.
            if (!file || write(ready[1], "", 1) != 1) _exit(1);
            for (;;) pause();
        }
        // With its own writing end closed the parent reads an end instead of waiting forever if
        // the child exits early.
        close(ready[1]);
        char byte;
        EXPECT_EQ(read(ready[0], &byte, 1), 1);
        close(ready[0]);
        WriteFileSafely(folder / "next", "next\n");
        EXPECT_FALSE(AppendFile(path, folder / "next"));
        kill(reader, SIGKILL);
        waitpid(reader, nullptr, 0);
    }
    EXPECT_EQ(ReadTextFile(path), "old\nnext\nnext\n");
    EXPECT_EQ(ListFolder(folder.Path())->size(), 1u);
}

TEST_F(Files, LinksOfOthersLeadNowhereInSharedFolders) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    // Each way is given a link to write through and must fail. Where the error is checked it is
    // permission_denied, although root could write the file behind it.
    const std::function<void(const std::string&)> kWays[] = {
        [&](const std::string& link) { EXPECT_TRUE(WriteFileSafely(link, "new")); },
        [&](const std::string& link) { EXPECT_FALSE(File(link, FileMode::Create)); },
        [&](const std::string& link) { EXPECT_FALSE(File(link, FileMode::Append)); },
        [&](const std::string& link) { EXPECT_EQ(ReplaceFile(link, path), std::errc::permission_denied); },
        [&](const std::string& link) { EXPECT_EQ(AppendFile(link, path), std::errc::permission_denied); },
    };
    const SharedFolder shared;
    const std::string mine = folder / "mine.txt", planted = shared / "out.txt", own = shared / "own.txt";
    std::filesystem::create_symlink(mine, own);
    // A link of one's own that leads to the planted one, so the whole chain has to be looked at
    // and not just its first link.
    std::filesystem::create_symlink(planted, folder / "through");
    As(kNobody, [&] { std::filesystem::create_symlink(mine, planted); });
    // In the first round the file behind the links does not exist and must not come into being; in
    // the second it must keep its content.
    for (const bool exists : {false, true}) {
        for (const auto& way : kWays) {
            WriteFileSafely(path, "new");
            for (const std::string& link : {planted, folder / "through"}) way(link);
            EXPECT_EQ(ReadTextFile(mine), exists ? std::optional<std::string>("old") : std::nullopt) << &way - kWays;
        }
        // Creates mine.txt with "old" at the end of the first round, which sets up the second.
        EXPECT_FALSE(WriteFileSafely(own, "old")) << "one's own link is followed";
    }
    // Clears the sticky bit, and with it the protection of links.
    std::filesystem::permissions(shared.Path(), std::filesystem::perms(0777));
    EXPECT_FALSE(WriteFileSafely(planted, "newer")) << "where all may remove all, links are not protected";
    EXPECT_EQ(ReadTextFile(mine), "newer");
}

TEST_F(Files, AnotherUsersFileStaysHis) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    WriteFileSafely(path, "old");
    ASSERT_EQ(chown(path.c_str(), kNobody, kNobody), 0);
    std::filesystem::permissions(path, std::filesystem::perms(0600));
    WriteFileSafely(folder / "new", "new");
    // Root's new file would belong to root, so the owner has to be carried over.
    EXPECT_FALSE(ReplaceFile(path, folder / "new"));
    struct stat status;
    stat(path.c_str(), &status);
    EXPECT_EQ(status.st_uid, kNobody);

    // In a folder that may not be written the file itself gets the new content.
    const ScratchFolder open;
    std::filesystem::permissions(open.Path(), std::filesystem::perms(0777));
    As(kNobody, [&] {
        WriteFileSafely(open / "newer", "newer");
        // The file is his own, but a replacement needs a new file beside it, which the folder
        // refuses. ReplaceFile gets by, as the next line shows, and still removes its source.
        EXPECT_EQ(WriteFileSafely(path, "x"), std::errc::permission_denied);
        EXPECT_FALSE(ReplaceFile(path, open / "newer"));
    });
    EXPECT_EQ(ReadTextFile(path), "newer");
    EXPECT_FALSE(FileExists(open / "newer"));
}

TEST_F(Files, RenameCopyAndRemove) {
    const std::string other = folder / "other.txt";
    WriteFileSafely(path, "1");
    WriteFileSafely(other, "2");
    EXPECT_EQ(RenameFileIfNew(path, other), std::errc::file_exists);
    EXPECT_EQ(ReadTextFile(other), "2");
    EXPECT_FALSE(CopyFile(path, other));
    EXPECT_EQ(ReadTextFile(other), "1");
    // Copying a file onto itself must be an error, since opening the target for writing would
    // empty the source first.
    EXPECT_TRUE(CopyFile(path, path));
    // A search that ignores case would find the file itself as the target, which must not count as
    // taken.
    EXPECT_FALSE(RenameFile(path, folder / "DATA.txt")) << "only the case changes";
    EXPECT_FALSE(RenameFile(folder / "DATA.txt", other));
    EXPECT_EQ(ListFolder(folder.Path()), std::vector<std::string>{"other.txt"});
    EXPECT_FALSE(RenameFileIfNew(other, path));
    EXPECT_FALSE(RemoveFile(path));
    EXPECT_EQ(RemoveFile(path), std::errc::no_such_file_or_directory);
    EXPECT_TRUE(RenameFile(path, other));
}

TEST_F(Files, ReadOnlyFilesAreSafe) {
    WriteFileSafely(path, "kept");
    WriteFileSafely(folder / "other", "x");
    // The mode of a file does not keep it from being removed or renamed over, as that depends on
    // the folder, and root may write it anyway. So the functions themselves have to refuse.
    std::filesystem::permissions(path, std::filesystem::perms(0444));
    EXPECT_TRUE(GetFileInfo(path)->isReadOnly);
    EXPECT_FALSE(File(path, FileMode::Create));
    EXPECT_TRUE(RemoveFile(path));
    EXPECT_TRUE(RenameFile(folder / "other", path));
    EXPECT_TRUE(WriteFileSafely(path, "x"));
    EXPECT_EQ(ReadTextFile(path), "kept");
}

TEST_F(Files, InfoTellsSizeTimeAndIdentity) {
    // Two seconds of slack, because file times can be coarser than the clock and lie a little
    // before it.
    int64_t before = NanosecondsSince1970() - 2 * kNanosecondsPerSecond;
    WriteFileSafely(path, "12345");
    std::filesystem::create_hard_link(path, folder / "same");
    std::optional<FileInfo> info = GetFileInfo(path);
    ASSERT_TRUE(info);
    EXPECT_EQ(info->size, 5u);
    EXPECT_GT(info->modified, before);
    EXPECT_FALSE(info->isFolder || info->isReadOnly);
    // A hard link is another name for the same file, so equality must go by identity and not by
    // path.
    EXPECT_TRUE(IsSameFile(path, folder / "same"));
    EXPECT_FALSE(IsSameFile(path, folder.Path()));
    EXPECT_FALSE(FileExists(folder.Path()));
    EXPECT_TRUE(CanEnterFolder(folder.Path()));
    EXPECT_FALSE(CanEnterFolder(path));
    EXPECT_FALSE(GetFileInfo(folder / "missing"));
}

TEST_F(Files, UniqueFilesBelongToTheirMaker) {
    File first = File::CreateUnique(folder.Path(), "qpi", ".tmp"), second = File::CreateUnique(folder.Path(), "qpi");
    ASSERT_TRUE(first && second);
    EXPECT_NE(first.Path(), second.Path());
    EXPECT_TRUE(first.Path().ends_with(".tmp"));
    EXPECT_EQ(std::filesystem::status(first.Path()).permissions(), std::filesystem::perms(0600));
    // Detach gives the handle away and Adopt takes it over, so the writing goes on through another
    // object.
    File adopted = File::Adopt(first.Detach());
    EXPECT_TRUE(adopted.Write("x"));
    EXPECT_FALSE(File::CreateUnique(folder / "missing", "qpi"));
}

TEST_F(Files, FilesWithoutSizeAreReadToTheirEnd) {
    // Files in /proc report a size of zero, so a reader that went by the size would return
    // nothing.
    EXPECT_NE(ReadTextFile("/proc/self/status")->find("Pid:"), std::string::npos);
    std::error_code error;
    EXPECT_FALSE(ReadBinaryFile(folder / "missing", &error));
    EXPECT_EQ(error, std::errc::no_such_file_or_directory);
}

}  // namespace
}  // namespace weft
