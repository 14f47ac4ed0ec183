/*
 * Checks that a file that was read is removed only if it is still as it was read, and that files
 * set aside under temporary names get their own names back. The first test runs one helper with a
 * different event between reading and removing; the second prepares leftovers of several processes
 * and gives back those that are found.
 */
#include "host/read_files.h"

#include <gtest/gtest.h>

#include <fstream>

#include "host/process.h"
#include "scratch_folder.h"

namespace weft {
namespace {

TEST(ReadFiles, OnlyWhatWasReadIsRemoved) {
    const ScratchFolder folder;
    const std::string path = folder / "f\xFCr.txt";  // as an archive from Windows leaves it
    const auto remove = [&](auto&& meanwhile) {
        std::ofstream(path) << "one";
        // The file is closed again at the end of this statement, so a handle that RemoveRead meets
        // comes from the event in between.
        const FileState read = File(path, FileMode::Read).State().value();
        meanwhile();
        const std::error_code error = RemoveRead(path, read);
        EXPECT_EQ(ListFolder(folder.Path())->size(), error == kHasChanged ? 1u : 0u);
        return error;
    };
    EXPECT_FALSE(remove([] {}));
    EXPECT_EQ(remove([&] { RemoveFile(path); }), std::errc::no_such_file_or_directory);
    EXPECT_EQ(remove([&] { WriteFileSafely(path, "two"); }), kHasChanged);
    EXPECT_EQ(remove([&] { File(path, FileMode::Append).Write("more"); }), kHasChanged);
    File writer;
    EXPECT_EQ(remove([&] { writer = File(path, FileMode::Append); }), kHasChanged) << "somebody may be about to write";
    EXPECT_EQ(remove([&] { writer = File(path, FileMode::Read, FileLock::Exclusive); }), kHasChanged) << "by its lock";
    EXPECT_EQ(ReadTextFile(path), "one");
}

TEST(ReadFiles, WhatAKilledProcessWasRemovingGetsItsNameBack) {
    const ScratchFolder folder;
    // The parent stands for a process that still runs.
    const std::string own = std::to_string(ProcessId()), other = std::to_string(getppid());
    for (const std::string& name : {own + "-1-a.txt", own + "-2-a.txt", other + "-1-b.txt", own + "-x"})
        WriteFileSafely(folder / ".weft-read-" + name + ".tmp", name);
    for (const LeftRead& file : FindLeftRead(folder.Path())) EXPECT_FALSE(GiveBack(file));
    EXPECT_EQ(ReadTextFile(folder / "a.txt"), own + "-1-a.txt");
    EXPECT_EQ(ReadTextFile(folder / "a-1.txt"), own + "-2-a.txt");
    // The four are a.txt, a-1.txt, the parent's file, and the one ending in "-x", whose name lacks
    // the second number and is left as it is.
    EXPECT_EQ(ListFolder(folder.Path())->size(), 4u) << "one belongs to a process that runs";
}

}  // namespace
}  // namespace weft
