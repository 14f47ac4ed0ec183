// Loading, running and steering maps through map objects.

#include "platform/maps.h"

#include <gtest/gtest.h>

#include <thread>

#include "formats/opcodes.h"
#include "formats/run_codes.h"
#include "host/files.h"
#include "host/settings.h"
#include "host/threads.h"
#include "platform/adapters.h"
#include "platform/api.h"
#include "platform/streams.h"
#include "tests/engine_whole/orders.h"
#include "tests/host/scratch_folder.h"

namespace weft::test {
namespace {

// The start value shows when a call reports success without storing a number. A failed call fails
// the test here, and the test goes on.
int Number(QPIOBJ* object, int id) {
    int value = -999;
    EXPECT_EQ(qpiPropertyGetInteger(object, id, 0, &value), 0);
    return value;
}

// Copies the text, so the result stays good when the object changes or goes. A null text comes
// back as an empty one.
std::string Text(QPIOBJ* object, int id) {
    const char* value = nullptr;
    EXPECT_EQ(qpiPropertyGetText(object, id, 0, &value, nullptr), 0);
    return value ? value : "";
}

/// A folder with Main.qmc, which turns the orders of Source into the invoices of Target.
class Maps : public testing::Test {
  protected:
    Maps() {
        // The files must exist before a test loads the map. The folder is already there, since
        // members are made before this body runs.
        Write("Main.qmc", Compiled());
        Write("Source.txt", "A1,3,12.25\n");
        EXPECT_EQ(qpiInitAPI(nullptr), 0);
    }
    ~Maps() override { EXPECT_EQ(qpiTermAPI(), 0); }

    static const std::string& Compiled() {
        // Compiled once and then shared by the tests, because each test gets a fixture of its own.
        static const std::string map = CompiledOrders();
        return map;
    }
    void Write(const std::string& name, const std::string& content) const {
        // WriteFileSafely gives something true on failure. An ASSERT can stand here because the
        // method returns nothing, but it leaves just this method, not the test.
        ASSERT_FALSE(WriteFileSafely(folder / name, content)) << name;
    }
    std::string Invoices() const { return ReadTextFile(folder / "Target.txt").value_or("(no file)"); }

    // The caller owns the map object and must unload it, before the fixture ends the API.
    QPIOBJ* Load(const std::string& name = "Main.qmc") const {
        QPIOBJ* map = nullptr;
        EXPECT_EQ(qpiMapLoadFile(&map, (folder / name).c_str()), 0);
        return map;
    }

    ScratchFolder folder;
};

TEST_F(Maps, RunWithTheirProperties) {
    QPIOBJ* map = Load();
    EXPECT_EQ(Text(map, QPI_MAP_MAP_NAME), folder / "Main.qmc");
    EXPECT_EQ(Number(map, QPI_MAP_DESTROY_OBJECT_POOL), 1);
    EXPECT_EQ(qpiMapRun(map), 0);
    EXPECT_EQ(Number(map, QPI_ERROR_CODE), 0);
    EXPECT_EQ(Text(map, QPI_ERROR_MSG), "The map ran successfully.");
    // 3 pieces at 12.25 make 36.75.
    EXPECT_EQ(Invoices(), "A1,36.75\n");
    EXPECT_NE(Number(map, QPI_MAP_INSTANCE), 0);
    // Starts at 99 to show that the call really stores the 0 of a run without audit.
    unsigned length = 99;
    EXPECT_EQ(qpiMapGetAuditDataLen(map, &length), 0);
    EXPECT_EQ(length, 0u);

    // A failed run is told by the map, not by the call.
    Write("Source.txt", "A1,x,12.25\n");
    // The switch, the summary and the location together make the run leave an audit that can be
    // fetched below.
    EXPECT_EQ(qpiPropertySetInteger(map, QPI_MAP_AUDIT_SWITCH, 0, 1), 0);
    EXPECT_EQ(qpiPropertySetInteger(map, QPI_MAP_AUDIT_SUMMARY_EXECUTION, 0, 1), 0);
    EXPECT_EQ(qpiPropertySetInteger(map, QPI_MAP_AUDIT_LOCATION, 0, 1), 0);
    EXPECT_EQ(qpiMapRun(map), 0);
    EXPECT_EQ(Number(map, QPI_ERROR_CODE), kMapInContainsErrWarn);
    QPIOBJ* card = nullptr;
    EXPECT_EQ(qpiMapGetInputCardObject(map, 1, &card), 0);
    EXPECT_EQ(Number(card, QPI_ERROR_CODE), kMapInContainsErrWarn);
    // The card tells the line and the field, while the map has just the code.
    EXPECT_EQ(Text(card, QPI_ERROR_MSG), "Source.txt line 1: Order, Count 'x' is no number like 1234");
    EXPECT_EQ(qpiMapGetAuditDataLen(map, &length), 0);
    // The caller provides the memory: the length is asked first, and the data then goes into a
    // buffer of that size.
    std::string audit(length, '?');
    auto* buffer = reinterpret_cast<unsigned char*>(audit.data());
    EXPECT_EQ(qpiMapGetAuditData(map, &buffer), 0);
    EXPECT_TRUE(audit.starts_with("<MapAudit")) << audit;
    Write("Source.txt", "A1,3,12.25\n");
    EXPECT_EQ(qpiMapRun(map), 0);
    // The card object from the failed run is still good, and a successful run must clear its
    // message.
    EXPECT_EQ(Text(card, QPI_ERROR_MSG), "");
    EXPECT_EQ(qpiMapUnload(map), 0);
}

TEST_F(Maps, LeaveNothingOfTheRunBeforeWhenTheyFail) {
    QPIOBJ *map = Load(), *card = nullptr, *adapter = nullptr, *invoices = nullptr;
    EXPECT_EQ(qpiMapGetOutputCardObject(map, 1, &card), 0);
    // With a stream as adapter the output stays in memory, where its size can be read after the
    // run.
    EXPECT_EQ(qpiCardOverrideAdapter(card, nullptr, CARD_ADAPTER_STREAM), 0);
    EXPECT_EQ(qpiCardGetAdapterObject(card, &adapter), 0);
    EXPECT_EQ(qpiAdaptGetInputStreamObject(adapter, &invoices), 0);
    // The first run writes the 9 bytes of "A1,36.75\n". Its source is then removed, so the second
    // run fails at the input, and the stream must hold 0 bytes and not the 9 from before.
    for (const auto& [code, size] : {std::pair(0, 9), std::pair<int, int>(kMapOpenInputFailed, 0)}) {
        int written = -1;
        EXPECT_EQ(qpiMapRun(map), 0);
        EXPECT_EQ(Number(map, QPI_ERROR_CODE), code);
        EXPECT_EQ(qpiStreamGetSize(invoices, &written), 0);
        EXPECT_EQ(written, size);
        RemoveFile(folder / "Source.txt");
    }
    EXPECT_EQ(qpiMapUnload(map), 0);
}

TEST_F(Maps, TellTheirClientToAdaptersOfMapsThatTheyCall) {
    // Outer runs Inner and takes its output as its own. Inner asks the adapter for the client,
    // which was set for Outer alone, so the name must travel from the calling map to the called
    // one.
    Mill mill;
    mill.Item("Text", kCharsetUtf8);
    for (const auto& [name, rule] :
         {std::pair("Outer", "=RUN(\"Inner\", \"-OE1\")"), std::pair("Inner", "=GET(\"ANSWER\", \"-client\")")}) {
        mill.Map(name, {}, {{"Target", "Text"}}, {{"Target", rule}});
        const Workshop::Result result = mill.TryCompile(name);
        ASSERT_EQ(result.status, kCompiled) << result.object;
        Write(name + std::string(".qmc"), {result.file.begin(), result.file.end()});
    }
    QPIOBJ* map = Load("Outer.qmc");
    EXPECT_EQ(qpiPropertySetText(map, QPI_MAP_RUN_TIME_APPLICATION, 0, "MyApp", 0), 0);
    EXPECT_EQ(qpiMapRun(map), 0);
    EXPECT_EQ(Text(map, QPI_ERROR_MSG), "The map ran successfully.");
    EXPECT_EQ(Invoices(), "MyApp");
    EXPECT_EQ(qpiMapUnload(map), 0);
}

/// All settings of a map, its cards and their adapters as one text; the path of a file card is its adapter's command.
TEST_F(Maps, HaveTheirSettingsInOneText) {
    QPIOBJ *map = Load(), *other = Load(), *card = nullptr, *adapter = nullptr;
    EXPECT_EQ(qpiMapGetOutputCardObject(map, 1, &card), 0);
    EXPECT_EQ(qpiCardGetAdapterObject(card, &adapter), 0);
    // Changes the output path through the adapter, to see below whether it reaches the other map
    // within the text.
    EXPECT_EQ(qpiPropertySetText(adapter, QPI_ADAPT_COMMAND_LINE, 0, "Other.txt", 0), 0);
    // The adapter belongs to its card, so a caller can't destroy it.
    EXPECT_EQ(qpiObjectDestroy(adapter), QPI_ILLEGAL_CALL);
    CQpiString<char> xml, again;
    static_cast<CQpiMap*>(map)->GetAllPropertiesXML(xml, 1);
    EXPECT_EQ(qpiPropertySetPropertiesXML(other, xml.GetPtr()), 0);
    static_cast<CQpiMap*>(other)->GetAllPropertiesXML(again, 1);
    // Reading the text and writing it again must give the same text, so no setting is lost or
    // changed on the way.
    EXPECT_EQ(again.GetView(), xml.GetView());
    EXPECT_EQ(qpiMapRun(other), 0);
    // The other map was loaded with Target.txt as output, so this file proves that the path came
    // with the text.
    EXPECT_EQ(ReadTextFile(folder / "Other.txt"), "A1,36.75\n");
    EXPECT_EQ(qpiMapUnload(other), 0);
    EXPECT_EQ(qpiMapUnload(map), 0);
}

TEST_F(Maps, AreReplacedWhileOthersStillRunTheOldOne) {
    // Reloading works for files that are loaded; nobody has loaded this one yet.
    EXPECT_EQ(qpiMapReloadFile((folder / "Main.qmc").c_str()), QPI_NO_SUCH_ITEM);
    QPIOBJ* old = Load();
    Write("Main.qmc", "no map");
    // The file is broken by now, so this load can succeed just by sharing the map already in
    // memory. The path is spelled with other case, a backslash and a detour through a folder, and
    // must still be known as the same.
    QPIOBJ* same = Load("./sub\\..\\MAIN.qmc");
    // A reload that fails must leave the loaded map in place.
    EXPECT_EQ(qpiMapReloadFile((folder / "Main.qmc").c_str()), QPI_MAP_LOAD_FAILED);
    EXPECT_EQ(qpiMapRefresh(old), 0) << "still the one that is loaded";
    EXPECT_EQ(qpiMapUnload(same), 0);

    Mill mill;
    mill.Text("Id", 1, 12);
    // The new map has no input card and writes a fixed text, which tells it from the old one
    // below.
    mill.Map("Main", {}, {{"Target", "Id"}}, {{"Target", "=\"new\""}});
    const std::vector<uint8_t> compiled = mill.TryCompile("Main").file;
    Write("Main.qmc", {compiled.begin(), compiled.end()});
    EXPECT_EQ(qpiMapReloadFile((folder / "Main.qmc").c_str()), 0);
    EXPECT_EQ(qpiMapUnload(Load()), 0) << "whoever has it only for a moment leaves it to the others";
    // Succeeds because the file still counts as loaded, although the object made a line before is
    // gone.
    EXPECT_EQ(qpiMapReloadFile((folder / "Main.qmc").c_str()), 0);
    QPIOBJ* fresh = Load();
    int count = 0;
    EXPECT_EQ(qpiMapGetInputCardCount(fresh, &count), 0);
    EXPECT_EQ(count, 0);
    // A reload alone doesn't touch the map objects that exist: this one runs the old map until it
    // is refreshed.
    EXPECT_EQ(qpiMapRun(old), 0);
    EXPECT_EQ(Invoices(), "A1,36.75\n");
    QPIOBJ* card = nullptr;
    EXPECT_EQ(qpiMapGetInputCardObject(old, 1, &card), 0);
    EXPECT_EQ(qpiMapRefresh(old), 0);
    EXPECT_EQ(qpiMapRun(old), 0);
    EXPECT_EQ(Invoices(), "new");
    EXPECT_EQ(Text(card, QPI_CARD_NAME), "Source") << "cards stay as long as their map";
    EXPECT_EQ(qpiMapUnload(fresh), 0);
    EXPECT_EQ(qpiMapUnload(old), 0);
    // The last object is gone, so the file is forgotten as at the start.
    EXPECT_EQ(qpiMapReloadFile((folder / "Main.qmc").c_str()), QPI_NO_SUCH_ITEM);
}

TEST_F(Maps, ComeFromMemoryToo) {
    QPIOBJ* map = nullptr;
    const std::string& image = Compiled();
    const std::string name = folder / "Image.qmc";
    // The empty name is refused before the image is looked at.
    EXPECT_EQ(qpiMapLoadMemory(&map, "", "x", image.data(), 1), QPI_INVALID_ARGUMENT);
    EXPECT_EQ(qpiMapLoadMemory(&map, "orders", "x", "no map", 6), QPI_MAP_LOAD_FAILED);
    // The name tells what the map is called. The path needs no file; its folder is where
    // Source.txt and Target.txt are found.
    ASSERT_EQ(qpiMapLoadMemory(&map, "orders", name.c_str(), image.data(), static_cast<unsigned>(image.size())), 0);
    EXPECT_EQ(Text(map, QPI_MAP_MAP_NAME), "orders");
    int goesOn = 0;
    EXPECT_EQ(qpiMapReportStatus(map, "working", &goesOn), 0);
    EXPECT_EQ(goesOn, 1);
    EXPECT_EQ(qpiMapRun(map), 0);
    EXPECT_EQ(Invoices(), "A1,36.75\n");
    EXPECT_EQ(qpiMapSetCardCharset(map, 1, 0), 0);
    EXPECT_EQ(qpiMapUnload(map), 0);
}

TEST_F(Maps, TellWhatHappens) {
    // Static, because the callback captures nothing and can reach it just this way.
    static std::string events;
    const auto note = [](QPIOBJ* map, int event, int value1, int value2) {
        events += std::to_string(event) + "(" + std::to_string(value1) + "," + std::to_string(value2) + ") ";
        // While the callback runs, the map must already tell the burst that the event speaks of.
        EXPECT_EQ(Number(map, QPI_MAP_BURST_NUMBER), value1);
    };
    QPIOBJ* map = Load();
    // The mask holds one bit for each event number. 32 lets one event through, 0 none, and 255 the
    // eight from 1 to 128, in the order in which a run with one burst tells them.
    for (const auto& [mask, expected] :
         {std::pair(32, "32(1,2) "), std::pair(0, ""),
          std::pair(255, "64(0,0) 16(1,1) 1(1,1) 2(1,1) 4(1,1) 8(1,1) 32(1,2) 128(0,0) ")}) {
        events.clear();
        EXPECT_EQ(qpiMapRegisterStatusMethod(map, note, mask), 0);
        EXPECT_EQ(qpiMapRun(map), 0);
        EXPECT_EQ(events, expected);
    }
    EXPECT_EQ(qpiMapUnload(map), 0);
}

TEST_F(Maps, StopWhenAbortedWhileAnAdapterWaits) {
    QPIOBJ *map = Load(), *card = nullptr, *adapter = nullptr;
    EXPECT_EQ(qpiMapGetInputCardObject(map, 1, &card), 0);
    EXPECT_EQ(qpiCardOverrideAdapter(card, "BATCH", 0), 0);
    ASSERT_EQ(qpiCardGetAdapterObject(card, &adapter), 0) << Text(card, QPI_ERROR_MSG);
    // The file begun shows that the command is running. With exec the shell becomes the sleep, so
    // ending the command's process ends the sleep too.
    const std::string command = "-cmd \"sh -c 'touch " + (folder / "begun") + "; exec sleep 300'\"";
    EXPECT_EQ(qpiPropertySetText(adapter, QPI_ADAPT_COMMAND_LINE, 0, command.c_str(), 0), 0);
    std::thread run([map] { EXPECT_EQ(qpiMapRun(map), 0); });
    while (!FileExists(folder / "begun")) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    // Comes after the command has begun, so the abort must reach a waiting adapter. If it didn't,
    // the join would last as long as the sleep.
    EXPECT_EQ(qpiMapAbort(map), 0);
    run.join();
    EXPECT_EQ(Number(map, QPI_ERROR_CODE), kMapUserAborted);
    EXPECT_EQ(qpiMapUnload(map), 0);
}

/// Until the next one is done, the map says that a burst has failed and the run goes on.
TEST_F(Maps, TellOfBurstsThatFailed) {
    static std::string restarts;
    Write("Source.txt", "A1,3,12.25\nA2,x,1.00\nA3,1,1.00\n");
    QPIOBJ *map = Load(), *card = nullptr, *adapter = nullptr;
    EXPECT_EQ(qpiMapGetInputCardObject(map, 1, &card), 0);
    EXPECT_EQ(qpiCardGetAdapterObject(card, &adapter), 0);
    // With this mode and a fetch unit of 1 each line of Source becomes a burst of its own. The
    // second has no number as its count.
    EXPECT_EQ(qpiPropertySetInteger(card, QPI_CARD_MODE, 0, 0), 0);
    EXPECT_EQ(qpiPropertySetInteger(adapter, QPI_ADAPT_FETCH_UNIT, 0, 1), 0);
    EXPECT_EQ(qpiPropertySetInteger(map, QPI_MAP_BURST_RESTART, 0, 1), 0);
    constexpr int kBurstBegins = 16, kFails = 32;
    EXPECT_EQ(qpiPropertySetInteger(map, QPI_MAP_WARNINGS28, 0, kFails), 0);
    const auto note = [](QPIOBJ* run, int, int, int) {
        restarts += std::to_string(Number(run, QPI_MAP_BURST_RESTART)) + " ";
    };
    EXPECT_EQ(qpiMapRegisterStatusMethod(map, note, kBurstBegins), 0);
    EXPECT_EQ(qpiMapRun(map), 0);
    // One entry for the beginning of each of the three bursts. The third one reads -1 because the
    // second has failed.
    EXPECT_EQ(restarts, "1 1 -1 ");
    // The third burst went well, so the property is back to the value that was set.
    EXPECT_EQ(Number(map, QPI_MAP_BURST_RESTART), 1);
    EXPECT_EQ(qpiMapUnload(map), 0);
}

TEST_F(Maps, WaitWhilePausedAndStopWhenAborted) {
    QPIOBJ *map = Load(), *other = nullptr;
    // Static for the sake of the callback. It is set at event 64, the first one of a run.
    static Event started;
    started.Reset();
    EXPECT_EQ(qpiMapRegisterStatusMethod(
                  map, [](QPIOBJ*, int, int, int) { started.Set(); }, 64),
              0);
    for (const bool isAborted : {false, true}) {
        std::atomic<bool> isDone = false;
        // Pausing before the run makes sure that it is held; a pause during so short a run could
        // come too late.
        EXPECT_EQ(qpiMapPause(map), 0);
        std::thread run([&] {
            EXPECT_EQ(qpiMapRun(map), 0);
            isDone = true;
        });
        started.Wait();
        started.Reset();
        // Gives a run that ignores the pause time to finish, so that the check behind it can catch
        // it.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        EXPECT_FALSE(isDone);
        // An abort must also wake a run that is paused, or the join would hang.
        EXPECT_EQ(isAborted ? qpiMapAbort(map) : qpiMapContinue(map), 0);
        run.join();
        EXPECT_EQ(Number(map, QPI_ERROR_CODE), isAborted ? kMapUserAborted : 0);
    }
    EXPECT_EQ(qpiMapStatusProcedure(map), 0);
    EXPECT_EQ(qpiMapReportEvent(map, 1, 1, 1), QPI_MAP_RUN_FAILED);
    EXPECT_EQ(qpiMapRun(map), 0);
    EXPECT_EQ(Number(map, QPI_ERROR_CODE), 0) << "the next run begins anew";

    // Maps that a running map starts are paused with it, and outlive it.
    static QPIOBJ* inner;
    static std::string path;
    path = folder / "Main.qmc";
    inner = nullptr;
    const auto startInner = [](QPIOBJ*, int, int, int) { EXPECT_EQ(qpiMapLoadFile(&inner, path.c_str()), 0); };
    EXPECT_EQ(qpiMapRegisterStatusMethod(map, startInner, 64), 0);
    EXPECT_EQ(qpiMapRun(map), 0);
    ASSERT_TRUE(inner);
    // A map loaded from within a callback takes part in the events of the running map. One loaded
    // outside a run gets its own, as checked for other.
    EXPECT_EQ(static_cast<CQpiMap*>(inner)->GetEventHandle(), static_cast<CQpiMap*>(map)->GetEventHandle());
    EXPECT_EQ(qpiMapUnload(map), 0);
    EXPECT_EQ(qpiMapRun(inner), 0);
    EXPECT_EQ(qpiMapLoadFile(&other, path.c_str()), 0);
    EXPECT_NE(static_cast<CQpiMap*>(inner)->GetEventHandle(), static_cast<CQpiMap*>(other)->GetEventHandle());
    EXPECT_EQ(qpiMapUnload(inner), 0);
    EXPECT_EQ(qpiMapUnload(other), 0);
}

/// Each thread has a map object of its own; all share the loaded map.
TEST_F(Maps, RunOnManyThreads) {
    constexpr int kThreads = 6, kRuns = 12;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
        threads.emplace_back([&, thread] {
            // Each thread has its own files and its own order number, so a result that comes from
            // another thread is noticed.
            const std::string name = std::to_string(thread) + ".txt", id = "T" + std::to_string(thread);
            Write("in" + name, id + ",2,1.50\n");
            for (int run = 0; run < kRuns; ++run) {
                QPIOBJ *map = Load(), *stream = nullptr;
                auto& object = static_cast<CQpiMap&>(*map);
                // Written straight into the card's record. The relative name is found in the
                // folder of the map.
                std::strcpy(object.GetInputCardObject(1)->GetCardInfo().szFileName, ("in" + name).c_str());
                std::strcpy(object.GetOutputCardObject(1)->GetCardInfo().szFileName, ("out" + name).c_str());
                // Their work files would have the same names.
                EXPECT_EQ(qpiPropertySetInteger(map, QPI_MAP_WORKSPACE_LOCATION, 0, 1), 0);
                CQpiString<char> xml;
                object.GetAllPropertiesXML(xml, 0);
                // Gives the map its own settings as text. The run behind it must still use this
                // thread's files.
                EXPECT_EQ(qpiPropertySetPropertiesXML(map, xml.GetPtr()), 0);
                EXPECT_EQ(qpiMapRun(map), 0);
                EXPECT_EQ(Number(map, QPI_ERROR_CODE), 0);
                EXPECT_EQ(ReadTextFile(folder / ("out" + name)), id + ",3.00\n");
                EXPECT_EQ(qpiMapUnload(map), 0);

                EXPECT_EQ(qpiStreamCreate(&stream, 10, nullptr, nullptr, 0), 0);
                // 20 writes of two letters, so streams are filled on several threads while maps
                // run on others.
                for (int i = 0; i < 20; ++i)
                    EXPECT_EQ(qpiStreamWrite(stream, id.data(), static_cast<int>(id.size())), 0);
                EXPECT_EQ(qpiStreamDestroy(stream), 0);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
}

/// Writes down what a debugger hears. It steps into the rule where the second breakpoint stops, and ends the run behind
/// it when it is to.
struct Steps {
    // Static, since Hear is registered as a plain function and has no object to write to.
    static inline std::string heard;
    static inline bool ends;

    // Turns each event into a line of heard. The item is the number of the breakpoint that stops
    // there, counted from 0 in the order of adding, or -1 when none does.
    static void Hear(QPIOBJ* map, int kind, int item, int level, int value, int, int length, int rule, const char* name,
                     const char* text) {
        auto& object = static_cast<CQpiMap&>(*map);
        const std::string place = std::string(name ? name : "") + "." + std::to_string(level);
        const std::string stop = item == -1 ? "" : " stop " + std::to_string(item);
        const auto opcode = [&] {
            // The code stands in the first two bytes, the low one first.
            return std::string(FindOpcode(static_cast<uint8_t>(text[0]) | static_cast<uint8_t>(text[1]) << 8)->name);
        };
        // Remembers where the current rule begins. The later calls bring just a place within it,
        // and the position is counted from the start.
        static const char* whole;
        switch (kind) {
            case QPI_DEBUG_BEGINS:
                heard += "begin";
                break;
            case QPI_DEBUG_RULE:
                EXPECT_EQ(value, rule);
                whole = text;
                heard += "rule " + place + "#" + std::to_string(rule) + stop;
                // From here the operations inside the rule are heard too, until the value of this
                // rule arrives.
                if (item == 1) object.setDebugMode(DEBUG_MODE_EVERY_EVENT);
                break;
            case QPI_DEBUG_CALL: {
                const auto* end = reinterpret_cast<const unsigned char*>(text);
                heard += "  " + opcode() + " at " +
                         std::to_string(CQpiMap::GetStackPos(end, reinterpret_cast<const unsigned char*>(whole)));
                break;
            }
            default:
                heard += (kind == QPI_DEBUG_VALUE ? "value " + place + stop : "  gives") + " " +
                         std::to_string(length) + ":" + text;
                if (item != 1) break;
                // Ends the stepping once the value of the second breakpoint is known, or aborts
                // the run there.
                object.setDebugMode(ends ? DEBUG_MODE_ABORT : DEBUG_MODE_STARTED);
        }
        // Some values end in a newline themselves, such as the rows of Main, and must not get an
        // empty line behind them.
        if (!heard.ends_with('\n')) heard += '\n';
    }
};

TEST_F(Maps, AreSteppedThroughByDebuggers) {
    Mill mill;
    mill.Text("Id", 1, 12);
    mill.Number("Count", 5);
    mill.Row("Order", {{"Id"}, {"Count"}});
    mill.Row("Invoice", {{"Id"}, {"Count", 0, 1}});
    mill.Group("Orders", {{"Order", 0, 0}});
    mill.Group("Invoices", {{"Invoice", 0, 0}});
    mill.Map("Main", {{"Source", "Orders"}}, {{"Target", "Invoices"}}, {{"Invoice:Target", "=Bill(Order:Source)"}});
    // The count is doubled when it is above 1. For the order with count 1 the condition fails, and
    // the value that is heard is the whole rule as a tree, 110 characters long.
    mill.Map("Bill", {{"Bought", "Order"}}, {{"Billed", "Invoice"}},
             {{"Id:Billed", "=Id:Bought"}, {"Count:Billed", "=IF(Count:Bought > 1, Count:Bought * 2)"}});
    const std::vector<uint8_t> compiled = mill.TryCompile("Main").file;
    Write("Main.qmc", {compiled.begin(), compiled.end()});
    Write("Source.txt", "A,1\nB,2\n");

    auto& map = static_cast<CQpiMap&>(*Load());
    map.RegisterDebugMethod(Steps::Hear);
    for (const bool ends : {false, true}) {
        Steps::heard.clear();
        Steps::ends = ends;
        // Added for each pass, since breakpoints are gone after a run. This one is number 0 and
        // stops at both orders.
        map.AddBreakPoint("Main", 0, 1, 0, 0, 1, 0, 0, 0);
        map.AddBreakPoint("Bill", 0, 1, 0, 0, 2, 1, 2, 0);  // when it is reached for the second time
        map.SetInitializeStack(0);
        map.Debug();
        // An aborted run ends at the value within Bill, so Main doesn't get to tell the invoice
        // with 2 * 2 = 4.
        const std::string lastValue = "value Main.1 stop 0 4:B,4\n";
        EXPECT_EQ(Steps::heard, R"(begin
rule Main.1#1 stop 0
rule Bill.1#1
value Bill.1 1:A
rule Bill.1#2
value Bill.1 110:IF
  GT_OP
    TYPE_NAME 2 5
    FLOAT_CONSTANT "1"
  MULT_OP
    TYPE_NAME 2 5
    FLOAT_CONSTANT "2"
  NONE
value Main.1 stop 0 2:A
rule Main.1#1 stop 0
rule Bill.1#1
value Bill.1 1:B
rule Bill.1#2 stop 1
  IF at 1
  TYPE_NAME at 2
  gives 1:2
  FLOAT_CONSTANT at 3
  gives 1:1
  MULT_OP at 3
  TYPE_NAME at 3
  gives 1:2
  FLOAT_CONSTANT at 4
  gives 1:2
  gives 1:4
  gives 1:4
value Bill.1 stop 1 1:4
)" + (ends ? "" : lastValue));
        EXPECT_EQ(Number(&map, QPI_ERROR_CODE), ends ? kMapUserAborted : 0);
    }

    // Breakpoints hold for one run, and a table that is full takes no more.
    for (const int count : {0, 2 * MAX_BREAKPOINTS}) {
        Steps::heard.clear();
        // The names are long on purpose: they must fit nowhere and match no map.
        for (int i = 0; i < count; ++i) map.AddBreakPoint(std::string(300, 'x').c_str(), 1, 2, 3, 4, 5, 6, 7, 8);
        map.Debug();
        EXPECT_EQ(Steps::heard.find("stop"), std::string::npos) << Steps::heard;
    }
    EXPECT_EQ(qpiMapUnload(&map), 0);
}

TEST(RuleCode, HasPlacesToStop) {
    // A code where one can stop comes back as itself, another one gives -1. The pairs check
    // neighbours, such as 296 and 297.
    for (const auto& [code, expected] :
         {std::pair(297, -1), {296, 296}, {453, 453}, {454, -1}, {259, -1}, {260, 260}}) {
        // Low byte first: 296 becomes 40 and 1.
        const unsigned char entry[] = {static_cast<uint8_t>(code), static_cast<uint8_t>(code >> 8), 0, 0};
        EXPECT_EQ(CQpiMap::ObjectIsBreakable(entry), expected);
    }
    // Three entries, with two bytes of code, two of length and then the data. The first has 2
    // bytes of data, so the second begins at 6 and the third at 10. The third claims 200 bytes,
    // more than there are, and the count must still stop at 3.
    const unsigned char code[] = {4, 1, 2, 0, 9, 9, 2, 1, 0, 0, 5, 1, 200, 0};
    EXPECT_EQ(CQpiMap::GetStackPos(code, code), 1);
    EXPECT_EQ(CQpiMap::GetStackPos(code + 6, code), 2);
    EXPECT_EQ(CQpiMap::GetStackPos(code + sizeof code, code), 3);
}

TEST_F(Maps, RefuseWhatIsWrong) {
    QPIOBJ *map = Load(), *card = nullptr, *none = nullptr;
    int number = 0;
    EXPECT_EQ(qpiMapLoadFile(&none, ""), QPI_INVALID_ARGUMENT);
    EXPECT_EQ(qpiMapLoadFile(&none, nullptr), QPI_NULL_ARGUMENT);
    EXPECT_EQ(qpiMapLoadFile(&none, (folder / "none.qmc").c_str()), QPI_MAP_LOAD_FAILED);
    EXPECT_EQ(qpiMapRun(nullptr), QPI_NULL_OBJECT);
    // Cards are counted from 1, and the map has one on each side, so 0 and 2 lie just outside.
    for (const int outside : {0, 2}) {
        EXPECT_EQ(qpiMapGetInputCardObject(map, outside, &card), QPI_NO_SUCH_ITEM);
        EXPECT_EQ(qpiMapGetOutputCardObject(map, outside, &card), QPI_NO_SUCH_ITEM);
    }
    EXPECT_EQ(qpiMapGetOutputCardObject(map, 1, &card), 0);
    EXPECT_EQ(qpiMapRun(card), QPI_INVALID_OBJECT);
    // A card that the map came with can't be detached, while the one attached below can.
    EXPECT_EQ(qpiMapDetachCard(map, card), QPI_NO_SUCH_ITEM);
    EXPECT_EQ(qpiMapAttachCard(map, nullptr, nullptr), QPI_NULL_ARGUMENT);
    CARDINFO record{.wCard = 5};
    EXPECT_EQ(qpiMapAttachCard(map, &card, &record), 0);
    // The number is one less than wCard, which is 5 here.
    EXPECT_EQ(Number(card, QPI_CARD_NUMBER), 4);
    EXPECT_EQ(qpiMapDetachCard(map, card), 0);
    EXPECT_EQ(qpiMapGetAuditDataLen(map, nullptr), QPI_NULL_ARGUMENT);
    EXPECT_EQ(qpiMapGetInputCardNumber(map, &number), 0);
    EXPECT_EQ(number, 1);
    EXPECT_EQ(qpiMapThreadDone(), 0);

    static int refusals;
    // A running map must refuse both ways of ending it. Two refusals at each of the two events, 64
    // and 128, make the 4 below.
    const auto end = [](QPIOBJ* running, int, int, int) {
        refusals += qpiMapUnload(running) == QPI_ILLEGAL_CALL;
        refusals += qpiObjectDestroy(running) == QPI_ILLEGAL_CALL;
    };
    EXPECT_EQ(qpiMapRegisterStatusMethod(map, end, 64 | 128), 0);
    EXPECT_EQ(qpiMapRun(map), 0);
    EXPECT_EQ(refusals, 4) << "a map that runs";
    EXPECT_EQ(qpiMapUnload(map), 0);
}

TEST(Api, KnowsWhereTheSystemIs) {
    char buffer[5000] = "";
    EXPECT_EQ(qpiSetVRXINI(""), QPI_NO_SUCH_ITEM);
    EXPECT_EQ(qpiGetVRXINI(buffer, sizeof buffer), QPI_NO_SUCH_ITEM);
    EXPECT_EQ(qpiSetVRXINI(std::string(4097, 'x').c_str()), QPI_DATA_CUT);
    // 4096 characters are the longest path that is taken. Reading it back needs one byte more for
    // the terminator, so a buffer of 4096 is too small and 4097 will do.
    EXPECT_EQ(qpiSetVRXINI(std::string(4096, 'x').c_str()), 0);
    EXPECT_EQ(qpiGetVRXINI(buffer, 4096), QPI_DATA_CUT);
    EXPECT_EQ(qpiGetVRXINI(buffer, 4097), 0);
    EXPECT_EQ(buffer, std::string(4096, 'x'));

    const ScratchFolder folder;
    // Sends the settings to a scratch file, so the test neither reads nor changes those of the
    // machine.
    SetVariable("VRX_SETTINGS", folder / "settings.ini");
    const std::string key = "SOFTWARE\\Korvane\\Skyloom Weftmaker\\8.2";
    EXPECT_EQ(qpiGetHomeDir(buffer, sizeof buffer), 0);
    EXPECT_EQ(buffer, HomeFolder() + "/") << "where it is installed";
    ASSERT_FALSE(SetSetting(key, "VRXHOME_INTL", "C:\\weft"));
    // "C:\weft\" has 8 characters with the added separator, so 9 bytes are needed with the
    // terminator.
    EXPECT_EQ(qpiGetHomeDir(buffer, 8), QPI_DATA_CUT);
    EXPECT_EQ(qpiGetHomeDir(buffer, 9), 0);
    EXPECT_STREQ(buffer, "C:\\weft\\");
    // Set last because it goes before VRXHOME_INTL and would hide it. The added separator follows
    // the style of the path, here a slash.
    ASSERT_FALSE(SetSetting(key, "VRXHOME", "/opt/weft"));
    EXPECT_EQ(qpiGetHomeDir(buffer, sizeof buffer), 0);
    EXPECT_STREQ(buffer, "/opt/weft/");
    EXPECT_EQ(qpiGetHomeDir(nullptr, 9), QPI_NULL_ARGUMENT);
    // Undone for the tests that run after this one in the same process.
    SetVariable("VRX_SETTINGS", std::nullopt);
}

}  // namespace
}  // namespace weft::test
