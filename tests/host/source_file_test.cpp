/*
 * Checks the life of a source file: a run opens it, takes it under another name, and finally
 * removes it or gives it back. Between these steps the tests let others write, replace, rename or
 * take the file, on an ordinary disk and on a simulated cloud. Further tests build what killed
 * runs leave behind, namely taken files, new data and notes, and check how the next run settles
 * it. Most compare the whole folder with one string, so a stray file fails them too.
 */
#include "host/source_file.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/time.h>

#include <filesystem>
#include <fstream>

#include "host/doubtful_files.h"
#include "host/run_note.h"
#include "scratch_folder.h"
#include "tests/host/full_disk.h"
#include "tests/host/mounted_cloud.h"

namespace weft {
namespace {

// The lock is shared, so two sources in one test can have the same file open.
File Open(const std::string& path) {
    return File(path, FileMode::Read, FileLock::Shared);
}

class SourceFiles : public testing::Test {
  protected:
    /// What is left in the folder, as "name=text ...".
    std::string Files() const {
        // The names stand in the order ListFolder gives, which the expected texts rely on; a file
        // that cannot be read appears with an empty text.
        std::string files;
        const std::vector<std::string> names = ListFolder(folder.Path()).value();
        for (const std::string& name : names) files += name + "=" + ReadTextFile(folder / name).value_or("") + " ";
        return files;
    }
    void Clear() const {
        const std::vector<std::string> names = ListFolder(folder.Path()).value();
        for (const std::string& name : names) RemoveFile(folder / name);
    }
    const ScratchFolder folder;
    // The folder must be declared first, since this path is built from it.
    const std::string path = folder / "f\xFCr.txt";  // as an archive from Windows leaves it
};

TEST_F(SourceFiles, AreTakenOnlyWhenNobodyWritesOrHasThem) {
    // An errc of zero compares equal to an error code without an error.
    constexpr std::errc kNone{}, kGone = std::errc::no_such_file_or_directory;
    File writer;
    std::unique_ptr<SourceFile> other;
    const struct {
        const char* about;
        std::function<void()> meanwhile;
        std::errc result;
    } cases[] = {
        {"nothing happens", [] {}, kNone},
        {"a new time is no content", [&] { utimes(path.c_str(), nullptr); }, kNone},
        {"removed", [&] { RemoveFile(path); }, kGone},
        {"added to", [&] { File(path, FileMode::Append).Write("more"); }, kHasChanged},
        {"written over, with its old time",
         [&] {
             // With the old time put back, comparing modification times would show no change.
             const auto time = std::filesystem::last_write_time(path);
             File(path, FileMode::ReadWrite).Write("two");
             std::filesystem::last_write_time(path, time);
         },
         kHasChanged},
        {"written as memory",
         [&] {
             const File file(path, FileMode::ReadWrite);
             // Writing to mapped memory calls no write function, and inotify does not report it.
             // The msync below brings the change to the file and its time.
             void* const data = mmap(nullptr, 1, PROT_READ | PROT_WRITE, MAP_SHARED, file.Handle(), 0);
             *static_cast<char*>(data) = 'x';
             msync(data, 1, MS_SYNC);
             munmap(data, 1);
         },
         kHasChanged},
        {"about to be written", [&] { writer = File(path, FileMode::Append); }, kHasChanged},
        {"replaced: it was whole, and nobody else has it", [&] { WriteFileSafely(path, "two"); }, kNone},
        {"replaced, while another run reads it",
         [&] {
             // The other source opens the old file before it is replaced. That alone turns the
             // result from success, as in the case before, into a file that is gone.
             other = std::make_unique<SourceFile>(path, Open(path), SourceFile::Changes::ByEvents);
             WriteFileSafely(path, "two");
         },
         kGone},
        {"taken by another run",
         [&] {
             other = std::make_unique<SourceFile>(path, Open(path), SourceFile::Changes::ByEvents);
             EXPECT_FALSE(other->Take());
         },
         kGone},
        {"taken, and there is a new one",
         [&] {
             other = std::make_unique<SourceFile>(path, Open(path), SourceFile::Changes::ByEvents);
             EXPECT_FALSE(other->Take());
             // The old file is removed for good here, and the new one with its name must not be
             // mistaken for it.
             EXPECT_FALSE(other->Remove());
             WriteFileSafely(path, "two");
         },
         kGone},
        {"renamed", [&] { RenameFile(path, folder / "b.txt"); }, kGone},
    };
    for (const auto& c : cases) {
        Clear();
        std::ofstream(path) << "one";
        SourceFile source(path, Open(path), SourceFile::Changes::ByEvents);
        // The event falls between opening and taking, the span in which a change must be noticed.
        c.meanwhile();
        EXPECT_TRUE(source.Take() == c.result) << c.about;
        EXPECT_EQ(source.IsTaken(), c.result == kNone) << c.about;
        // Both are let go here, so the next case starts with nobody holding the file.
        other.reset();
        writer.Close();
    }
}

TEST_F(SourceFiles, GoOrGetTheirNameBack) {
    for (const bool goes : {false, true}) {
        std::ofstream(path) << "one";
        SourceFile source(path, Open(path), SourceFile::Changes::ByEvents);
        RenameFile(path, folder / "b.txt");
        // Without this function a renamed file counts as gone, as above. It is asked about the
        // name found and accepts the new one.
        EXPECT_FALSE(source.Take([&](const std::string& name) { return name == folder / "b.txt"; }));
        EXPECT_EQ(OwnPathOf(source.Path()), folder / "b.txt");
        EXPECT_EQ(FindLeftSources(folder.Path()).size(), 0u) << "somebody has it";
        if (goes) {
            EXPECT_FALSE(source.Remove());
            EXPECT_EQ(Files(), "");
        } else {
            // The name is in use again, so the source comes back as b-1.txt and the newer file
            // stays untouched.
            WriteFileSafely(folder / "b.txt", "next");
            EXPECT_FALSE(source.GiveBack());
            EXPECT_EQ(Files(), "b-1.txt=one b.txt=next ");
            for (const char* name : {"b.txt", "b-1.txt"}) RemoveFile(folder / name);
        }
    }
}

TEST_F(SourceFiles, GoOrGetTheirNameBackInMountedClouds) {
    const test::MountedCloud cloud;
    for (const bool isReplaced : {false, true}) {
        Clear();
        WriteFileSafely(folder / "a.txt", "one");
        // Changes are judged by time here, not by events as in the other tests.
        SourceFile source(folder / "a.txt", Open(folder / "a.txt"), SourceFile::Changes::ByTime);
        EXPECT_FALSE(source.Take());
        EXPECT_EQ(FindLeftSources(folder.Path()).size(), 0u) << "somebody has it";
        if (isReplaced) WriteFileSafely(folder / "a.txt", "next");
        EXPECT_FALSE(source.GiveBack());
        EXPECT_EQ(Files(), isReplaced ? "a-1.txt=one a.txt=next " : "a.txt=one ");
    }
    // The last round left the older file as a-1.txt and the newer as a.txt; removing the newer
    // must not touch the other.
    SourceFile source(folder / "a.txt", Open(folder / "a.txt"), SourceFile::Changes::ByTime);
    EXPECT_FALSE(source.Take());
    EXPECT_FALSE(source.Remove());
    EXPECT_EQ(Files(), "a-1.txt=one ");
}

/// As a killed run leaves them.
TEST_F(SourceFiles, AreSettledByWhoeverComesNext) {
    const struct {
        const char* about;
        std::optional<RunNote::State> state;
        const char* files;
    } cases[] = {
        {"there is no note", std::nullopt, "a.txt=one day=old day.new=new list=old list.new=new "},
        {"nothing was stored", RunNote::State::Begun, "a.txt=one day=old list=old "},
        {"nobody knows", RunNote::State::Sending, "a.txt=one day=old list=old "},
        {"all belongs there", RunNote::State::Done, "day=new list=oldnew "},
    };
    for (const auto& c : cases) {
        Clear();
        const std::string taken = folder / ".weft-read-1-1-a.txt.tmp";  // of a process that runs
        WriteFileSafely(taken, "one");
        for (const char* name : {"day", "list"}) {
            WriteFileSafely(folder / name, "old");
            WriteFileSafely(folder / name + ".new", "new");
        }
        if (c.state) {
            const std::string name = NoteOf(taken);
            {
                // The first target is to be replaced and the second, with true, appended to: when
                // all is done, day holds "new" and list "oldnew".
                RunNote note({taken}, {{folder / "day", folder / "day.new"}});
                note.Add({taken}, {{folder / "list", folder / "list.new", true}});
                note.Tell(*c.state);
                // The note goes when its RunNote ends, which a killed run never reaches. A second
                // link keeps the content, and renaming it afterwards restores the name.
                std::filesystem::create_hard_link(name, folder / "kept");
            }
            std::filesystem::rename(folder / "kept", name);
        }
        SettleLeftRuns(folder.Path());
        const std::string source = folder / "a.txt";
        // After Done the source no longer exists, so an empty state stands in for it.
        FileState state = GetFileState(source).value_or(FileState());
        EXPECT_EQ(IsInDoubt(source, state), c.state == RunNote::State::Sending) << c.about;
        // A doubt holds for the file as it was; the smallest step in time makes it another one.
        ++state.modified;
        EXPECT_FALSE(IsInDoubt(source, state)) << "it was touched";
        EXPECT_EQ(Files(), c.files) << c.about;
    }
}

/// A part of one would have the source removed, and its data put nowhere.
TEST_F(SourceFiles, HaveAWholeNoteOrNone) {
    const std::string taken = folder / ".weft-read-1-1-a.txt.tmp";
    const std::vector<RunNote::Target> targets = {{folder / "day", folder / "day.new"}};
    size_t size = 0;
    {
        const RunNote whole({taken}, targets);
        // The size of a whole note is measured without a limit, so that the next loop can leave
        // room for all but its last byte, and then for none.
        size = GetFileInfo(NoteOf(taken))->size;
    }
    for (const size_t room : {size - 1, size_t{0}}) {
        // The limit is declared ahead of the note and so outlasts it. Its signal is ignored, which
        // makes a write beyond it fail instead of ending the program.
        const test::FullDisk full(room);
        RunNote note({taken}, targets);
        note.Tell(RunNote::State::Done);
        EXPECT_FALSE(FileExists(NoteOf(taken))) << room;
    }
}

TEST_F(SourceFiles, AreInDoubtInMountedCloudsUntilTheyAreNewer) {
    const test::MountedCloud cloud;
    const std::string source = folder / "a.txt";
    WriteFileSafely(source, "one");
    FileState state = GetFileState(source).value_or(FileState());
    NoteDoubt(source, state);
    // A new number and a slightly older time do not end the doubt. Adding 2 afterwards makes the
    // file one step newer than noted, and that does.
    ++state.number;
    --state.modified;
    EXPECT_TRUE(IsInDoubt(source, state)) << "it was sent to the cloud, which was mounted anew";
    state.modified += 2;
    EXPECT_FALSE(IsInDoubt(source, state));
}

TEST_F(SourceFiles, AreInDoubtHoweverLongTheirNames) {
    // File names usually end at 255 bytes. With a beginning and an ending as in
    // ".weft-sent-a.tmp", 250 would become 265, so the doubt cannot simply be filed under the full
    // name.
    const std::string source = folder / std::string(250, 'n');
    ASSERT_FALSE(WriteFileSafely(source, "rows"));
    const FileState state = GetFileState(source).value();
    NoteDoubt(source, state);
    // The source is still in the list, so its doubt must survive. After its removal the same call
    // clears the doubt away, and the folder is empty.
    ForgetOldDoubts(folder / "", ListFolder(folder.Path()).value());
    EXPECT_TRUE(IsInDoubt(source, state));
    RemoveExactly(source);
    ForgetOldDoubts(folder / "", ListFolder(folder.Path()).value());
    EXPECT_EQ(ListFolder(folder.Path())->size(), 0);
}

TEST_F(SourceFiles, NobodyWaitsForAPipeInPlaceOfANote) {
    // Opening a pipe for reading normally waits for a writer. None comes here, so code that did so
    // would hang the test rather than fail it.
    for (const char* name : {".weft-run-1-1-a.tmp", ".weft-sent-a.tmp"})
        ASSERT_EQ(mkfifo((folder / name).c_str(), S_IRUSR | S_IWUSR), 0);
    SettleLeftRuns(folder.Path());
    EXPECT_FALSE(IsInDoubt(folder / "a", {}));
}

}  // namespace
}  // namespace weft
