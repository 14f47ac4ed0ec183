/*
 * Checks what the host library tells of the process and its surroundings: places, streams,
 * commands, libraries, settings, the clock and notices. Tests that depend on environment variables
 * change them through Variable, which restores the old values at the end of its scope. Hooks and
 * signal handlers are shared by the whole process, so the tests that set them also reset them
 * before they end.
 */
#include "host/process.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <thread>

#include "host/blocks.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/libraries.h"
#include "host/notices.h"
#include "host/settings.h"
#include "scratch_folder.h"

namespace weft {
namespace {

/// Sets a variable for one test.
class Variable {
  public:
    // The old value is read in the initializers, before the body sets the new one. A value of
    // std::nullopt stands for a variable that does not exist, both here and when it is restored.
    Variable(const std::string& name, const std::optional<std::string>& value) : name_(name), old_(GetVariable(name)) {
        SetVariable(name, value);
    }
    ~Variable() { SetVariable(name_, old_); }

  private:
    std::string name_;
    std::optional<std::string> old_;
};

// Its address lies in the test program itself, whereas that of BlockAlloc lies in the library.
void SomethingOfThisProgram() {}

TEST(Process, KnowsItsPlaces) {
    EXPECT_GT(ProcessStart(ProcessId()), ProcessStart(1));
    EXPECT_EQ(ProcessStart(0), std::nullopt);
    EXPECT_GT(OwnUsage().memory, 100'000u);
    EXPECT_GT(OwnUsage().processorTime, 0);
    std::string output;
    RunCommand({"sh", "-c", "uname -n; id -un"}, {.output = &output});
    EXPECT_EQ(output, ComputerName() + "\n" + UserName() + "\n");
    EXPECT_TRUE(FileExists(ProgramPath()));
    EXPECT_EQ(LibraryFolder(reinterpret_cast<const void*>(&SomethingOfThisProgram)), ProgramFolder());
    EXPECT_TRUE(FileExists(JoinPath(LibraryFolder(reinterpret_cast<const void*>(&BlockAlloc)), "libhost.so")));
    {
        // The block ends before VRX_HOME is set again below, so both variables have their old
        // values back by then.
        Variable none("VRX_HOME", std::nullopt);
        EXPECT_EQ(JoinPath(HomeFolder(), "bin"), LibraryFolder(reinterpret_cast<const void*>(&BlockAlloc)));
        Variable ofStudio("VRXHOME", "/opt/studio");
        EXPECT_EQ(HomeFolder(), "/opt/studio");
    }
    Variable home("VRX_HOME", "/opt/weft");
    EXPECT_EQ(FunctionLibraryFolder(), "/opt/weft/function_libs");
    EXPECT_EQ(GetVariable("WEFT_NO_SUCH_VARIABLE"), std::nullopt);
}

TEST(Process, AFileIsNeverTakenForAMissingStream) {
    const int input = dup(STDIN_FILENO);
    // A newly opened file gets the lowest free number, so without HoldMissingStreams the open
    // below would return 0 and the file would pass for the standard input. The duplicate keeps the
    // real input for the end of the test.
    close(STDIN_FILENO);
    HoldMissingStreams();
    char byte = 0;
    EXPECT_EQ(read(STDIN_FILENO, &byte, 1), -1) << "it is still missing";
    const int file = open("/dev/null", O_RDONLY);
    EXPECT_GT(file, STDERR_FILENO);
    close(file);
    dup2(input, STDIN_FILENO);
    close(input);
}

TEST(Process, RunsCommandsWithoutAShell) {
    ScratchFolder folder;
    std::string output;
    // A shell would expand $HOME and stop at the semicolon. Here printf gets both texts as they
    // are and repeats its format for each, hence the two bars.
    EXPECT_EQ(RunCommand({"printf", "%s|", "$HOME; exit 3", "a b"}, {.output = &output}), 0);
    EXPECT_EQ(output, "$HOME; exit 3|a b|");
    // The output holds only the folder: cat found no input to add, and the text of the command
    // before was replaced.
    EXPECT_EQ(RunCommand({"sh", "-c", "pwd; cat; exit 7"}, {.folder = folder.Path(), .output = &output}), 7);
    EXPECT_EQ(output, folder.Path() + "\n");
    // A command ended by a signal gives 128 plus its number, as shells report it, here 137.
    EXPECT_EQ(RunCommand({"sh", "-c", "kill -9 $$"}), 128 + 9);
    std::error_code error;
    EXPECT_EQ(RunCommand({"/no/such/program"}, {}, &error), std::nullopt);
    EXPECT_EQ(error, std::errc::no_such_file_or_directory);
    EXPECT_EQ(RunCommand({}), std::nullopt);
    // Arguments end at a zero byte, so this one would reach the system as "a"; it is refused
    // instead.
    EXPECT_EQ(RunCommand({std::string("a\0b", 3)}), std::nullopt);
}

TEST(Libraries, AreFoundUnderEachFormOfTheirName) {
    for (const char* name : {"host", "host.dll", "host.so", "libhost.so", "HOST.DLL", "../bin/host", "..\\bin\\host"}) {
        Library library((PathArg(name)));
        ASSERT_TRUE(library) << name << ": " << library.Error();
        // The same address as in this program shows that the library already loaded was found, not
        // a second copy.
        EXPECT_EQ(library.Find<void*(size_t)>("BlockAlloc"), &BlockAlloc);
        EXPECT_EQ(library.Find("NoSuchEntry"), nullptr);
        EXPECT_TRUE(library.Release());
    }
    EXPECT_TRUE(Library("libc.so.6", Binding::Lazy));

    ScratchFolder folder;
    // The link has capitals and the ending .so, while the name asked for has neither, so both
    // differences must be bridged at once.
    std::filesystem::create_symlink(JoinPath(LibraryFolder(reinterpret_cast<const void*>(&BlockAlloc)), "libhost.so"),
                                    folder / "MyFunctions.so");
    EXPECT_TRUE(Library(folder / "myfunctions.dll"));
    for (const char* name : {"", "no_such_library", "/", ".."}) {
        Library missing((PathArg(name)));
        EXPECT_FALSE(missing);
        EXPECT_NE(missing.Error(), "");
    }
}

TEST(IniFiles, AreReadAsPeopleWriteThem) {
    // The text mixes a byte order mark, both kinds of line ends, spaces around names, and a
    // section that comes twice in different case.
    IniFile file(
        "\xEF\xBB\xBF; comment\r\nlost=1\r\n[ Execution ]\r\n Path = C:\\maps ;where\r\nquoted=\" ;x \" "
        ";y\r\nn=12ms\r\n"
        "[other]\nn=-5\nlist=a;b\nnone=;x\n[EXECUTION]\nN=99\nlate=a=b");
    EXPECT_EQ(file.Get("execution", "PATH"), "C:\\maps");
    EXPECT_EQ(file.Get("execution", "quoted"), " ;x ");
    // A semicolon inside a value belongs to it; after a space, or at the start of the value as in
    // "none=;x", it begins a comment.
    EXPECT_EQ(file.Get("other", "list"), "a;b");
    EXPECT_EQ(file.Get("other", "none"), "");
    EXPECT_EQ(file.Get("execution", "late"), "a=b");
    // A line ahead of the first section belongs to none, not even to the one with the empty name.
    EXPECT_EQ(file.Get("", "lost"), std::nullopt);
    EXPECT_EQ(file.Get("other", "x", "otherwise"), "otherwise");
    // The number is read up to the first other character, so "12ms" gives 12, and the first n
    // counts although the section has N=99 further on.
    EXPECT_EQ(file.GetNumber("Execution", "n", 0), 12);
    EXPECT_EQ(file.GetNumber("other", "n", 0), -5);
    EXPECT_EQ(file.GetNumber("Execution", "path", 7), 7);
}

TEST(Settings, KeepAnyBytesAndWhatPeopleWroteBeside) {
    ScratchFolder folder;
    const std::string path = folder / "own/settings.ini";
    Variable place("VRX_SETTINGS", path);
    EXPECT_EQ(GetSetting("System", "x"), std::nullopt);

    const std::string kValues[] = {"", "plain", "C:\\a ;b=c", " \"x\" ", "100% %41", std::string("\0\r\n\xFF", 4), "é"};
    for (const std::string& value : kValues) {
        // The key is written with a backslash and read with slashes around it and in other case,
        // so both spellings must lead to the same entry. The values hold what an ini line could
        // not carry plainly: outer spaces, quotes, line ends, a zero byte and a byte that is not
        // UTF-8.
        ASSERT_FALSE(SetSetting("Adapters\\File", "a=[b] ", value));
        EXPECT_EQ(GetSetting("/adapters/file/", "A=[B] "), value);
    }
    WriteFileSafely(path, "; mine\n[Adapters/File]\nx = 1\n\n[Adapters/File/Deep]\ny=2\n");
    // A new name goes to the end of its section, ahead of the blank line. X then replaces the line
    // of x, and the unknown section is added at the end; the comment and the deeper section stay
    // as written.
    ASSERT_FALSE(SetSetting("adapters/file", "z", "3"));
    ASSERT_FALSE(SetSettings({{"adapters/file", "X", "4"}, {"Adapters/File/Other", "q", "5"}}));
    // A key has settings when a section has its name or lies below it. "Adapter" is only the
    // beginning of a name, and q is a value, not a key.
    for (const char* key : {"adapters", "adapters\\FILE", "Adapters/File/Other"}) EXPECT_TRUE(HasSettings(key)) << key;
    for (const char* key : {"Adapter", "Adapters/File/Other/q", "File"}) EXPECT_FALSE(HasSettings(key)) << key;
    EXPECT_EQ(ReadTextFile(path),
              "; mine\n[Adapters/File]\nX=4\nz=3\n\n[Adapters/File/Deep]\ny=2\n[Adapters/File/Other]\nq=5\n");
}

TEST(Settings, NoChangeIsLostWhenThreadsWrite) {
    ScratchFolder folder;
    Variable place("VRX_SETTINGS", folder / "settings.ini");
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([i] { EXPECT_FALSE(SetSetting("Key", std::to_string(i), "value")); });
    // This joins the threads, so all writes are done before the values are read.
    threads.clear();
    for (int i = 0; i < 8; ++i) EXPECT_EQ(GetSetting("Key", std::to_string(i)), "value");
}

TEST(Clock, KnowsTheLocalTime) {
    constexpr int64_t kSummer = 1'720'000'000'123 * kNanosecondsPerMillisecond;  // 2024-07-03 09:46:40.123 UTC
    // The rule is spelled out, so the test needs neither the zone of the computer nor its zone
    // files. Minutes count to the west, which makes the two hours of summer time -120.
    Variable zone("TZ", "CET-1CEST,M3.5.0,M10.5.0/3");
    const auto local = [](int64_t nanoseconds) {
        const CalendarTime time = LocalTime(nanoseconds);
        return FormatTemplate("%d-%02d-%02d %02d:%02d:%02d.%03d %d %d", time.year, time.month, time.day, time.hour,
                              time.minute, time.second, time.millisecond, time.minutesWest, time.daylight);
    };
    EXPECT_EQ(local(kSummer), "2024-07-03 11:46:40.123 -120 1");
    // One nanosecond before 1970 must be rounded down to .999 of the second before, not towards
    // zero.
    EXPECT_EQ(local(-1), "1970-01-01 00:59:59.999 -60 0");
    int64_t start = SteadyNanoseconds();
    EXPECT_LE(start, SteadyNanoseconds());
}

TEST(Notices, GoToTheHookAndNeverBlock) {
    std::string heard;
    SetNoticeHook([&](std::string_view caption, std::string_view text) { heard.append(caption).append(text); });
    Notify("a", "b");
    EXPECT_EQ(heard, "ab");
    EXPECT_TRUE(Ask("", "go on?", true));
    EXPECT_FALSE(Ask("", "go on?", false));
    // The hook refers to a local string, so it must be gone before the test ends. Without it,
    // notices go to the error stream, where "%s" must not be taken as a format.
    SetNoticeHook({});
    testing::internal::CaptureStderr();
    Notify("Maker", "100%s");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "Maker: 100%s\n");
}

TEST(Notices, LongWorkStopsAtTheHooksWordOrAnInterrupt) {
    SetPumpHook([] { return false; });
    EXPECT_FALSE(Pump());
    SetPumpHook({});
    EXPECT_TRUE(Pump());
    // A program started under nohup inherits this signal as ignored, so WatchInterrupts is given a
    // known start.
    std::signal(SIGHUP, SIG_DFL);
    WatchInterrupts();
    std::raise(SIGHUP);
    EXPECT_TRUE(Interrupted());
    EXPECT_FALSE(Pump());
    for (const int signal : {SIGHUP, SIGINT, SIGTERM}) std::signal(signal, SIG_DFL);
}

}  // namespace
}  // namespace weft
