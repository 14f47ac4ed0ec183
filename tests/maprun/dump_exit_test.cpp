// A run that is recorded can be repeated where neither its map nor its data are.

#include "maprun/dump_exit.h"

#include "host/process.h"
#include "tests/maprun/run_folder.h"

namespace weft::test {
namespace {

// Runs maps while the dump exit records them or plays them back, with settings and dumps inside
// the test's folder.
class Dumps : public RunFolder {
  protected:
    // The variable names a settings file that does not exist until Choose writes it, so a test
    // calls Choose before it runs anything.
    Dumps() {
        EXPECT_FALSE(CreateFolder(Path("dump")));
        SetVariable("VRX_DUMP_EXIT_INI", Path("dump.ini"));
    }
    // Forget has to follow the write: ArePlayedBack changes from recording to playback within one
    // process and needs the second settings to count.
    void Choose(const std::string& settings) {
        Write("dump.ini", "DumpExitLocation=" + Path("dump") + "\r\n" + settings);
        maprun::DumpExit::Forget();
    }
    // Playback is refused to an ordinary Run, so a test that plays back has to go through
    // ServeMaps. The server record only points to the line, which lives until the call returns.
    int32_t Serve() const {
        const std::string line = "'" + Path("Main") + "'";
        MapServer server{};
        server.lpszCommandLine = line.c_str();
        return ServeMaps(&server);
    }
    std::vector<std::string> Kept() const { return ListFolder(Path("dump")).value(); }
    bool LogSays(const std::string& text) const { return Read("dump/DumpExit.log").find(text) != std::string::npos; }
};

TEST_F(Dumps, ArePlayedBack) {
    // Main is chosen by DumpMap1; the gap before DumpMap3 does no harm.
    Choose("CreateDumpFiles=1\r\nPlaybackDumpFiles=0\r\nDumpAll=0\r\nDumpMap1=Main\r\nDumpMap3=Other\r\n");
    EXPECT_EQ(Run().code, 0);
    EXPECT_EQ(Read("Target.txt"), kInvoices);
    const std::vector<std::string> kept = Kept();
    ASSERT_EQ(kept.size(), 4u);
    const std::string input = kept[1];  // DumpExit_Main_INPUT_7.0.0_FROM.txt for the seventh run of this process
    // The number counts the runs of this process, so it depends on the tests before and has to be
    // read from the name. stoi stops at the first dot: 7.0.0_FROM.txt gives 7.
    const int run = std::stoi(input.substr(std::string("DumpExit_Main_INPUT_").size()));
    EXPECT_EQ(kept,
              (std::vector<std::string>{"DumpExit.log", "DumpExit_Main_INPUT_" + std::to_string(run) + ".0.0_FROM.txt",
                                        "Main.qmc", "vrxDumpExit.ini"}));
    EXPECT_EQ(Read("dump/" + input), Read("Source.txt"));

    // With the data removed and the map overwritten, playback can succeed only with what was
    // recorded.
    for (const char* name : {"Source.txt", "Target.txt"}) EXPECT_FALSE(RemoveFile(Path(name)));
    Write("Main.qmc", "gone");
    Choose("CreateDumpFiles=0\nPlaybackDumpFiles=1\nDumpAll=1\nPlaybackMapInstance=" + std::to_string(run) +
           "\nPlaybackRunInstance=0\n");
    EXPECT_EQ(Serve(), 0);
    EXPECT_TRUE(LogSays("Using Dump Exit map: " + Path("dump/Main.qmc")));
    // The playback is itself a run and takes the next number: a recording numbered 7 is played
    // back as 8. Its output goes to the dump folder, and Target.txt is not written.
    EXPECT_EQ(Read("dump/Playback_Main_OUTPUT_" + std::to_string(run + 1) + ".0.0_TO.txt"), kInvoices);
    EXPECT_EQ(Read("Target.txt"), "(no file)");
}

TEST_F(Dumps, TellWhichMapARuleRan) {
    Mill mill;
    mill.Text("Name", 1, 40);
    mill.Map("Caller", {{"Called", "Name"}}, {{"Answer", "Name"}}, {{"Answer", "=RUN(Called, \"-OE1\")"}});
    const Workshop::Result caller = mill.TryCompile("Caller");
    ASSERT_EQ(caller.status, kCompiled) << caller.object;
    Write("Caller.qmc", {caller.file.begin(), caller.file.end()});
    // The file gives only Main, while the recorded command line below must hold the full path with
    // .qmc.
    Write("Called.txt", "Main");
    Choose("CreateDumpFiles=1\nPlaybackDumpFiles=0\nDumpAll=1\n");
    EXPECT_EQ(RunLine("'" + Path("Caller") + "'").code, 0);
    std::string sent;
    // The run number in the middle of the name varies, so only both ends are matched. If no file
    // fits, sent stays empty and the comparison fails.
    for (const std::string& name : Kept())
        if (name.starts_with("DumpExit_Caller_RUNMAP_") && name.ends_with("_TO.txt")) sent = Read("dump/" + name);
    EXPECT_EQ(sent, "'" + Path("Main.qmc") + "' -OE1");
    for (const char* text : {"Dump Exit using 'Dump all maps'.", "Created INI backup: ", "Created Dump Exit map: "})
        EXPECT_TRUE(LogSays(text)) << text;
}

// Wrong settings must not harm the run: it still ends with 0, the log gives the reason, and no
// other file appears. In the last case DumpMap2 without a DumpMap1 counts as no map at all.
TEST_F(Dumps, StayOffWithWrongSettings) {
    for (const auto& [settings, reason] :
         {std::pair{"CreateDumpFiles=1\nPlaybackDumpFiles=1\nDumpAll=1", "Both 'CreateDumpFiles'"},
          {"CreateDumpFiles=0\nPlaybackDumpFiles=1\nDumpAll=1", "Playback only allowed from Command Server."},
          {"CreateDumpFiles=1\nPlaybackDumpFiles=0\nDumpAll=0\nDumpMap2=Main", "no individual maps"}}) {
        Choose(settings);
        EXPECT_EQ(Run().code, 0);
        EXPECT_TRUE(LogSays(reason)) << reason;
        EXPECT_EQ(Kept(), std::vector<std::string>{"DumpExit.log"});
    }
}

}  // namespace
}  // namespace weft::test
