// Maps that stay loaded: sets, instances, prepared maps and the table that runs share.

#include <algorithm>
#include <thread>

#include "host/process.h"
#include "maprun/map_object.h"
#include "maprun/run_files.h"
#include "tests/maprun/run_folder.h"

namespace weft::test {
namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
// Instrumented code is much slower, so a sanitizer build makes fewer runs.
constexpr int kRuns = 400;
#else
// Both values must be multiples of the eight threads, since the thread test expects exactly kRuns
// / kThreads right answers from each: 1250 here, 50 above.
constexpr int kRuns = 10'000;
#endif

// Holds one map set that is loaded from memory for each test, along with the options and cards
// that LoadMapSet hands out.
class MapSets : public RunFolder {
  protected:
    // The bytes come from memory, so the path only gives the set its name and folder.
    MapSets() {
        const std::string& map = OrdersMap();
        set = LoadMapSet(Path("Orders.qmc").c_str(), &options, &cards, &cardCount, &error, map.data(),
                         static_cast<uint32_t>(map.size()));
    }
    ~MapSets() override { FreeMapSet(set, options, 0); }

    /// Runs with data in memory; the output, or the code when there is none.
    std::string Invoice(MapInstanceRecord* instance, std::string order, void* map = nullptr) const {
        // The entries point to the caller's bytes through a plain pointer, which is why order is
        // taken by value. Both entries ask for card 1: the one of the inputs and the one of the
        // outputs.
        EchoEntry given{order.data(), static_cast<uint32_t>(order.size()), 1}, wanted{nullptr, 0, 1};
        const EchoData input{nullptr, &given, 1};
        EchoData output{nullptr, &wanted, 1};
        char message[100] = "";
        const uint16_t code =
            RunMapInstance(instance, map, options, cards, cardCount, &input, &output, message, sizeof message);
        // A null pointer, not a length of 0, means that there is no output; the text is then the
        // code, a blank and the message.
        const std::string result = wanted.lpData ? std::string(static_cast<char*>(wanted.lpData), wanted.dwLength)
                                                 : std::to_string(code) + " " + message;
        // Frees what the run allocated, so the result has to be copied before.
        FreeEchoData(&output);
        return result;
    }

    // Filled in by LoadMapSet and passed to the runs; tests change options and cards in place to
    // alter the next run.
    EXEOPTS* options = nullptr;
    CARDINFO* cards = nullptr;
    uint16_t cardCount = 0, error = 0;
    RunCallerRecord* set = nullptr;
};

TEST_F(MapSets, RunInMemoryOnManyThreads) {
    ASSERT_TRUE(set) << error;
    EXPECT_EQ(cardCount, 2);
    constexpr int kThreads = 8;
    std::vector<std::thread> threads;
    // One counter for each thread, so they need no lock. They are read only after every thread has
    // been joined.
    std::vector<int> right(kThreads);
    for (int number = 0; number < kThreads; ++number) {
        threads.emplace_back([&, number] {
            // The threads share the set, but an instance serves only the thread that loaded it.
            MapInstanceRecord* instance = LoadMapInstance(set);
            // Thread 3 makes runs 3, 11, 19 and so on, so no order number occurs twice and an
            // answer meant for another thread is noticed. R3 with 2 pieces at 4.50 must give
            // R3,9.00.
            for (int run = number; run < kRuns; run += kThreads) {
                const std::string id = "R" + std::to_string(run);
                right[static_cast<size_t>(number)] += Invoice(instance, id + ",2,4.50\n") == id + ",9.00\n";
            }
            FreeMapInstance(instance);
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(right, std::vector<int>(kThreads, kRuns / kThreads));
    // The set counts its instances, and the count must be back at 0 once the threads have freed
    // theirs.
    EXPECT_EQ(set->lpMapEntry->nInstances, 0);
    EXPECT_EQ(Names().size(), 2u);
}

TEST_F(MapSets, RunAlikeWhateverTheirInstanceDidBefore) {
    // This instance lives through all twelve runs and is compared with a fresh one each time.
    // Anything left over from a faulty order, an empty input or an audited run would make the two
    // answers differ.
    MapInstanceRecord* const used = LoadMapInstance(set);
    options->dwDataLog = AUDIT_ALWAYS;  // then other objects are recorded
    // Auditing is switched on and off again, so the step back is checked as well.
    for (const bool isAudited : {false, true, false}) {
        options->bAuditOn = isAudited;
        for (const char* const orders : {"A1,2,4.50\nA2,1,3.00\n", "A1,x,1.00\nA3,2,1.00\n", "", "A4,1,1.00\n"}) {
            MapInstanceRecord* const fresh = LoadMapInstance(set);
            EXPECT_EQ(Invoice(used, orders), Invoice(fresh, orders)) << isAudited;
            FreeMapInstance(fresh);
        }
    }
    FreeMapInstance(used);
}

TEST_F(MapSets, GiveBackTheLogAndWhatWentWrong) {
    // Card 0 among the outputs stands for the audit log, card 1 for the map's output. The input's
    // length of 10 includes the line break.
    EchoEntry given{const_cast<char*>("A1,x,1.00\n"), 10, 1}, wanted[] = {{nullptr, 0, 1}, {nullptr, 0, 0}};
    const EchoData input{nullptr, &given, 1};
    EchoData output{nullptr, wanted, 2};
    char message[200] = "";
    options->bAuditOn = 1;
    options->dwAuditLog = 1;
    // Makes the warning about the bad count a failure, so the code turns negative; as uint16_t it
    // is 65536 less the number.
    options->dwFailFlags = 0xFF;
    EXPECT_EQ(RunMapSet(set, options, cards, cardCount, &input, &output, message, sizeof message),
              static_cast<uint16_t>(-kMapInContainsErrWarn));
    EXPECT_TRUE(
        std::string_view(message).starts_with("An input card contains errors:\n"
                                              "  input card 1 line 1: Order, Count 'x' is no number"))
        << message;
    // The failed run gives no output, yet the log is still handed over.
    EXPECT_EQ(wanted[0].lpData, nullptr);
    EXPECT_TRUE(std::string(static_cast<char*>(wanted[1].lpData), wanted[1].dwLength).starts_with("<MapAudit"));
    FreeEchoData(&output);
    // Freeing also clears the pointers, so the same records can be used again below.
    EXPECT_EQ(wanted[1].lpData, nullptr);

    // Each pair has one wrong number: input 0, input 2 or output 2, as the map has one input and
    // one output, both numbered 1.
    for (const auto& [from, to] : {std::pair(0, 1), std::pair(2, 1), std::pair(1, 2)}) {
        given.wCard = static_cast<uint16_t>(from);
        wanted[0] = {nullptr, 0, static_cast<uint16_t>(to)};
        output.wCount = 1;
        EXPECT_EQ(RunMapSet(set, options, cards, cardCount, &input, &output, nullptr, 0), kMapBadCardNo);
        FreeEchoData(&output);
    }
    // A length without data is a failure to read the input, not an empty input.
    given = {nullptr, 10, 1};
    EXPECT_EQ(RunMapSet(set, options, cards, cardCount, &input, nullptr, nullptr, 0), kMapReadInputFailed);

    EXPECT_EQ(RunMapSet(nullptr, nullptr, nullptr, 0, nullptr, nullptr, nullptr, 0), 0xFFFF);
    EXPECT_EQ(FreeMapInstance(nullptr), 1);
    uint16_t code = 0;
    EXPECT_FALSE(LoadMapSet(Path("none.qmc").c_str(), nullptr, nullptr, nullptr, &code, nullptr, 0));
    EXPECT_EQ(code, kMapOpenMapFailed);
    // Bytes that are no map fail as unreadable, unlike a file that cannot be opened.
    EXPECT_FALSE(LoadMapSet("x", nullptr, nullptr, nullptr, &code, "damaged", 7));
    EXPECT_EQ(code, kMapReadMapFailed);
}

TEST_F(MapSets, RemoveWorkFilesThatOneOfTheirRunsKept) {
    MapInstanceRecord* instance = LoadMapInstance(set);
    cards[0].bIntegralMode = 1;
    // The instance stays the same while the setting changes. A work file that one run kept must be
    // gone after the next run that deletes its files, and two deleting runs in a row must do no
    // harm.
    for (const bool isDeleted : {true, false, true, true, false, true}) {
        options->bDeleteWorkFiles = isDeleted;
        EXPECT_EQ(Invoice(instance, "A1,1,1.00\n"), "A1,1.00\n");
        EXPECT_EQ(std::ranges::count(Names(), "Orders.I01"), isDeleted ? 0 : 1);
    }
    FreeMapInstance(instance);
}

TEST_F(MapSets, HaveNamesEvenInMemory) {
    const std::string& map = OrdersMap();
    const auto nameOf = [&map](const char* path) {
        RunCallerRecord* loaded =
            LoadMapSet(path, nullptr, nullptr, nullptr, nullptr, map.data(), static_cast<uint32_t>(map.size()));
        // The path belongs to the loaded set, so it is copied before the set is freed.
        const std::string name = loaded->lpMapEntry->szPath;
        FreeMapSet(loaded, nullptr, 0);
        return name;
    };
    // A name without .qmc is taken for no file name, and _in_memory_ stands in for it.
    EXPECT_EQ(nameOf("x"), CurrentFolder() + "/_in_memory_");
    // A relative folder is dropped and the current one takes its place, while an absolute path
    // stays as it is.
    for (const char* path : {"x.qmc", "maps/x.qmc"}) EXPECT_EQ(nameOf(path), CurrentFolder() + "/x.qmc");
    EXPECT_EQ(nameOf("/a/x.QMC"), "/a/x.QMC");
    // An absolute path without the extension counts as a folder.
    EXPECT_EQ(nameOf("/a"), "/a/_in_memory_");
}

TEST_F(MapSets, RunWhereNobodyMayWrite) {
    const std::string& map = OrdersMap();
    // On Linux no file can be created in /sys, so a run that tried to write beside its map would
    // fail.
    RunCallerRecord* there = LoadMapSet("/sys/Orders.qmc", nullptr, nullptr, nullptr, nullptr, map.data(),
                                        static_cast<uint32_t>(map.size()));
    MapInstanceRecord* instance = LoadMapInstance(there);
    // Invoice passes the options and cards of the fixture's own set; they fit because both sets
    // come from the same map.
    EXPECT_EQ(Invoice(instance, "A1,2,4.50\n"), "A1,9.00\n");
    FreeMapInstance(instance);
    FreeMapSet(there, nullptr, 0);
}

/// A stand-in for the platform API's map object.
struct WatchedMap {
    // Each event is written as its number with both values in brackets, so the text shows their
    // order as well.
    std::string events;
    int32_t number = 0;
    bool goesOn = true;
};

TEST_F(MapSets, TellTheirMapObject) {
    // The calls are shared by the whole process. They are put back at the end, or later tests
    // would call into this one's functions.
    const maprun::MapObjectCalls before = maprun::PlatformCalls();
    // The four functions report an event, ask whether to go on, read a number and store one.
    maprun::PlatformCalls() = {[](void* map, int32_t event, int32_t first, int32_t second) {
                                   static_cast<WatchedMap*>(map)->events += std::to_string(event) + "(" +
                                                                            std::to_string(first) + "," +
                                                                            std::to_string(second) + ") ";
                                   return 0;
                               },
                               [](void* map) { return int32_t{static_cast<WatchedMap*>(map)->goesOn}; },
                               [](void* map, int32_t, int32_t, int32_t* value) {
                                   *value = static_cast<WatchedMap*>(map)->number;
                                   return 0;
                               },
                               [](void* map, int32_t, int32_t, int32_t value) {
                                   static_cast<WatchedMap*>(map)->number = value;
                                   return 0;
                               }};
    MapInstanceRecord* instance = LoadMapInstance(set);
    WatchedMap map;
    EXPECT_EQ(Invoice(instance, "A1,1,1.00\n", &map), "A1,1.00\n");
    // The whole text is compared, so an event that is missing, repeated or out of order is
    // noticed.
    EXPECT_EQ(map.events, "64(0,0) 16(1,1) 1(1,1) 2(1,1) 4(1,1) 8(1,1) 32(1,2) 128(0,0) ");
    EXPECT_NE(map.number, 0);
    // From here on the map object answers that the run shall not go on, which ends it with code 1
    // and no output.
    map.goesOn = false;
    EXPECT_EQ(Invoice(instance, "A1,1,1.00\n", &map), "1 The run was cancelled.");
    FreeMapInstance(instance);
    maprun::PlatformCalls() = before;
}

TEST_F(MapSets, MayBePreparedForCommandLines) {
    RunCallerRecord* map = InitializeRunMapInstance(Path("Main.qmc").c_str());
    ASSERT_TRUE(map);
    // Line and call are locals of each invocation, so several threads may run it at once on the
    // one prepared map.
    const auto runPrepared = [&] {
        std::string line = Path("Main") + " -IE1 'A1,2,1.00\n' -OE1";
        EXITPARAM call{};
        call.dwSize = EXITPARAM_SIZE;
        call.lpDataToApp = line.data();
        // Ties the prepared map to the call and must come before RunMap. The same function with 0
        // unties it and clears lpv.
        EXPECT_EQ(RunMapUsesInstance(&call, map, 1), EXIT_CALLER_MAP_GIVEN);
        // RunMap returns the length of the answer: "A1,2.00" and a line break are 8 bytes.
        EXPECT_EQ(RunMap(&call), 8u) << call.szErrMsg;
        BlockFree(call.lpDataFromApp);
        EXPECT_EQ(RunMapUsesInstance(&call, map, 0), 0);
        EXPECT_EQ(call.lpv, nullptr);
    };
    // The file is needed once, by the first run, however many begin together.
    std::vector<std::thread> first;
    for (int i = 0; i < 4; ++i) first.emplace_back(runPrepared);
    for (std::thread& thread : first) thread.join();
    // With the file spoilt, the next run can succeed only from the map already in memory.
    Write("Main.qmc", "no longer a map");
    runPrepared();
    EXPECT_EQ(FreeRunMapInstance(map), 1);
    EXPECT_FALSE(InitializeRunMapInstance(Path("none.qmc").c_str()));

    // The pointer is not null on entry, and GetCardIOs must leave it as it is.
    CARDINFO* own = cards;
    EXPECT_EQ(GetCardIOs(Path("Main.qmc").c_str(), &own, nullptr, nullptr, nullptr), 0);
    EXPECT_EQ(own, cards);
}

TEST_F(MapSets, AreServedWithOtherSettingsAndADebugger) {
    RunCallerRecord* const map = InitializeRunMapInstance(Path("Main.qmc").c_str());
    ASSERT_TRUE(map);
    Write("Other.txt", "B7,2,1.50\n");
    // Changes the card in the prepared map only. Target.txt can show B7 only if the run uses this
    // map and not the file of the same name.
    CopyText(map->lpMapEntry->lpCardInfo[0].szFileName, CARDINFO_TEXT_SIZE, "Other.txt");
    // The session and the server get a pointer to this one record, because their callbacks are
    // plain functions that cannot capture anything.
    struct {
        int rules = 0;
        WindowSwitches switches{};
    } heard;
    DebugSession session{};
    session.onRule = [](void* user, int16_t, InstanceContext*, int32_t) {
        return ++static_cast<decltype(heard)*>(user)->rules;
    };
    session.user = &heard;
    const std::string line = "'" + Path("Main.qmc") + "' -BI -C";
    MapServer server{};
    server.lpszCommandLine = line.c_str();
    server.user = &heard;
    server.onSwitches = [](void* user, const WindowSwitches* switches) {
        static_cast<decltype(heard)*>(user)->switches = *switches;
    };
    server.lpDebug = &session;
    server.lpPrepared = map;
    // -BI and -C from the line must arrive at onSwitches, and the session must hear of three
    // rules.
    EXPECT_EQ(ServeMaps(&server), kMapCompleted);
    EXPECT_EQ(Read("Target.txt"), "B7,3.00\n");
    EXPECT_EQ(heard.rules, 3);
    EXPECT_TRUE(heard.switches.bClose && heard.switches.bOnlyOnSuccess && heard.switches.bConfirmClosing);
    FreeRunMapInstance(map);
}

TEST_F(MapSets, MayBeSharedByAllRuns) {
    // The table is asked for 5 places, yet ten maps fit before it has to grow.
    constexpr int kLeast = 10;
    GetRunMapHandleFunction get = nullptr;
    DecUsageRunMapTableFunction giveBack = nullptr;
    ASSERT_EQ(InitializeRunMapTable(5, &get, &giveBack), 1);
    // Only one table can exist at a time; a second request returns 0 and leaves the first in
    // place.
    EXPECT_EQ(InitializeRunMapTable(500, nullptr, nullptr), 0);
    // Gives back the map and its index in the table. The copy of the cards belongs to the caller
    // and is freed here, and each call marks the map as in use until giveBack.
    const auto take = [&](int number) {
        const std::string name = "Map" + std::to_string(number) + ".qmc";
        Write(name, OrdersMap());
        CARDINFO* copy = nullptr;
        int32_t index = -1;
        uint16_t count = 0, code = 0;
        const MapContext* map = get(Path(name).c_str(), &count, options, &copy, &index, &code, nullptr);
        EXPECT_TRUE(map && copy && count == 2) << code;
        BlockFree(copy);
        return std::pair(map, index);
    };
    for (int i = 0; i < kLeast; ++i) EXPECT_EQ(take(i).second, i);
    // The same path gives the same map and index again, not a second entry.
    EXPECT_EQ(take(3), take(3));
    EXPECT_EQ(take(kLeast).second, kLeast);  // all are in use, so it grows
    // giveBack takes an index, which equals the map's number for the first ten. Map 7 is freed
    // first but then taken and freed again, so 2 has been idle the longest and its place goes to
    // Map20, the place of 7 to Map21.
    giveBack(7);
    giveBack(2);
    take(7);
    giveBack(7);
    EXPECT_EQ(take(20).second, 2);  // used longest ago
    EXPECT_EQ(take(21).second, 7);
    uint16_t code = 0;
    EXPECT_FALSE(get(Path("none").c_str(), nullptr, nullptr, nullptr, nullptr, &code, nullptr));
    EXPECT_EQ(code, kMapOpenMapFailed);
    EXPECT_EQ(DestroyRunMapTable(), 1);
    // After the table is destroyed a new one can be made, even with a size of 0.
    EXPECT_EQ(InitializeRunMapTable(0, nullptr, nullptr), 1);
    DestroyRunMapTable();
}

/// A map that another one calls may read a part of the caller's files.
TEST_F(MapSets, ReadPartsOfTheCallersFiles) {
    // A part is written as handle, offset and length. 1.6.10 skips the six letters of header and
    // reads the ten bytes of the order line, without rest.
    Write("all.txt", "headerA1,2,1.50\nrest");
    maprun::RunFiles parent;
    const int32_t handle = parent.Open(Path("all.txt").c_str(), ENV_KIND_OTHER, ENV_OPEN_SHARED, false);
    // The called map finds the caller's open files through this record, which goes into lpv with
    // EXIT_CALLER_RUN.
    RunCallerRecord caller{};
    caller.lpParentRun = &parent;
    // The refused parts reach past the end, name an unknown handle or lack a length. The last
    // offset is the largest 64-bit number: adding 2 would wrap round to 1 and look like a place
    // inside the file.
    for (const auto& [part, code, echo] :
         {std::tuple("1.6.10", 0, "A1,3.00\n"), std::tuple("1.6.99", 12, "12"), std::tuple("2.0.1", 12, "12"),
          std::tuple("1.6", 12, "12"), std::tuple("1.18446744073709551615.2", 12, "12")}) {
        std::string line = Path("Main") + " -IH1 " + part + " -OE1";
        EXITPARAM call{};
        call.dwSize = EXITPARAM_SIZE;
        call.lpDataToApp = line.data();
        call.lpv = &caller;
        call.byCallerFlags = EXIT_CALLER_RUN;
        RunMap(&call);
        EXPECT_EQ(call.nReturn, code) << part;
        EXPECT_EQ(std::string(static_cast<char*>(call.lpDataFromApp), call.dwFromLen), echo) << part;
        BlockFree(call.lpDataFromApp);
    }
    // The parts above are written with handle 1, so they hold only if Open gave that number.
    EXPECT_EQ(handle, 1);
}

TEST_F(MapSets, TellDebuggers) {
    DebugSession session{};
    std::string events;
    session.user = &events;
    session.nMode = DEBUG_MODE_STARTED;
    // Static, so that the callbacks can use it without capturing it; with a capture they could not
    // become function pointers.
    static constexpr auto note = [](void* user, const char* what, int32_t event, int32_t value) {
        static_cast<std::string*>(user)->append(what) += std::to_string(event) + "," + std::to_string(value) + " ";
        return 1;
    };
    session.onRule = [](void* user, int16_t event, InstanceContext*, int32_t value) {
        return note(user, "rule", event, value);
    };
    session.onValue = [](void* user, int16_t event, uint16_t value, InstanceContext*) {
        return note(user, "value", event, value);
    };
    session.onResult = [](void* user, int16_t event, uint16_t value, InstanceContext*) {
        return note(user, "result", event, value);
    };
    session.onCall = [](void* user, int16_t event, InstanceContext*) { return note(user, "call", event, 0); };
    maprun::RunCall call;
    call.debug = &session;
    maprun::RunFiles files(&call, nullptr);
    const MapEnvironment& slots = files.Slots();
    // The slots are called by hand here, in place of the engine.
    slots.debugRule(slots.user, 5, nullptr, 8);
    slots.debugValue(slots.user, 8, 5, nullptr);
    slots.debugCall(slots.user, -1, nullptr);  // only for those who want every event
    // The slots look at the mode with every call, so the change counts at once for files that are
    // already open.
    session.nMode = DEBUG_MODE_EVERY_EVENT;
    slots.debugCall(slots.user, -1, nullptr);
    slots.debugResult(slots.user, 8, 5, nullptr);
    // The first debugCall is absent. debugValue takes the value before the event, so 8 and 5
    // appear as 5,8, while the result is announced with event -1 whatever was passed.
    EXPECT_EQ(events, "rule5,8 value5,8 call-1,0 result-1,8 ");

    std::string line = Path("Main");
    EXITPARAM run{};
    run.dwSize = EXITPARAM_SIZE;
    run.lpDataToApp = line.data();
    session.nBreakpoints = 2;
    DebugMap(&run, &session);
    EXPECT_EQ(run.nReturn, 0);
    BlockFree(run.lpDataFromApp);
    // Files without a debugged call leave the slot empty.
    EXPECT_EQ(maprun::RunFiles().Slots().debugRule, nullptr);
}

TEST_F(MapSets, FindFilesByResourceNames) {
    Write("names.txt", "ORDERS=" + Path("Source.txt") + "\n");
    EXPECT_EQ(RefreshResourceNames(Path("names.txt").c_str()), 1);
    EXPECT_EQ(InitPAPI(Path("names.txt").c_str()), 0);
    // This second InitPAPI is counted: the names must survive the first ExitPAPI below and go with
    // the second.
    EXPECT_EQ(InitPAPI(nullptr), 0);
    EXPECT_EQ(Run("-IF1 %ORDERS% -OE1").echo, kInvoices);
    char name[300] = "";
    // The name is found whatever its case, and the text behind it is kept.
    GetResourceAlias("%orders%!", name, nullptr);
    EXPECT_EQ(name, Path("Source.txt") + "!");
    // While the names are in use through InitPAPI a refresh returns 0; before that it returned 1.
    EXPECT_EQ(RefreshResourceNames(Path("names.txt").c_str()), 0);
    ExitPAPI();
    EXPECT_EQ(Run("-IF1 %ORDERS% -OE1").echo, kInvoices);
    ExitPAPI();
    EXPECT_EQ(Run("-IF1 %ORDERS% -OE1").code, kMapOpenInputFailed);
    EXPECT_EQ(InitPAPI(Path("none").c_str()), 1);
    ExitPAPI();
}

}  // namespace
}  // namespace weft::test
