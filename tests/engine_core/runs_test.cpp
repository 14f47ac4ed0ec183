// Whole runs through the exported functions: codes, bursts, work files, threads.

#include <gtest/gtest.h>

#include <thread>

#include "formats/database_key.h"
#include "formats/run_codes.h"
#include "host/blocks.h"
#include "tests/engine_core/caller.h"

namespace weft::test {
namespace {

// One row of the table below: prepare changes a caller that is ready for a good run, and code is
// what the run must then return.
struct CodeCase {
    const char* what;
    RunCode code;
    std::function<void(Caller&)> prepare;
};

// GoogleTest finds this by the namespace of its argument and prints the name of a case instead of
// its bytes.
void PrintTo(const CodeCase& c, std::ostream* out) {
    *out << c.what;
}

// Changes one byte of the compiled map in place, so the map must be longer than the index given.
void BreakMap(Caller& caller, size_t at, char byte) {
    caller["map"][at] = byte;
}

// Hands the run one card override. The record is static because the settings keep a pointer to it
// after this returns. There is one record for all callers, so a new call replaces the override
// before it, and further fields have to be set after the call.
void Override(Caller& caller, uint16_t card, uint8_t flags) {
    static CARDINFO info;
    // Clears what an earlier call left, such as a file name, which would otherwise be used for the
    // wrong card.
    info = {};
    info.wCard = card;
    info.byFlag = flags;
    info.bIntegralMode = 1;
    caller.settings.lpCardInfo = &info;
    caller.settings.nCards = 1;
}

// Sets up an audit of the output, which has index 2 after the two inputs. The second input is
// emptied so that the lines given here alone decide the code.
void AuditOutput(Caller& caller, const char* input) {
    MapBuilder map = LineMap();
    AuditLines(map, 2);
    caller.WriteMap(map);
    caller.OpenAudit();
    caller["in"] = input;
    caller["more"].clear();
}

// Cards are numbered from 1 in an override: 1 and 2 are inputs and 3 is the output. That is why 0
// and 4 are refused, and also 2 when it lacks CARD_INPUT. Lines such as "#memory" and "#fault" are
// read without error and bring about their failure later, when the output is built.
const CodeCase kCodes[] = {
    {"completed", kMapCompleted, [](Caller&) {}},
    {"stopped by the caller", kMapUserAborted,
     [](Caller& c) { c.callback = [](void*, const char*, MAPSTATUS* s) { return int32_t{s->bInput != 0}; }; }},
    {"out of memory", kMapNoMemory, [](Caller& c) { c["in"] = "#memory\n"; }},
    {"no compiled map", kMapOpenMapFailed, [](Caller& c) { c.locked = "map"; }},
    {"a cut map", kMapReadMapFailed, [](Caller& c) { c["map"].resize(300); }},
    {"another format", kMapReadMapFailed, [](Caller& c) { BreakMap(c, 12, 3); }},
    {"another version", kMapWrongCompiler, [](Caller& c) { BreakMap(c, 13, 6); }},
    {"card 0", kMapBadCardNo, [](Caller& c) { Override(c, 0, CARD_INPUT); }},
    {"an output where inputs are", kMapBadCardNo, [](Caller& c) { Override(c, 2, 0); }},
    {"a card too many", kMapBadCardNo, [](Caller& c) { Override(c, 4, 0); }},
    {"invalid input", kMapInputInvalid, [](Caller& c) { c["in"] = "~\n"; }},
    {"target cannot be opened", kMapOpenOutputFailed, [](Caller& c) { c.locked = "out"; }},
    {"card cannot be closed", kMapOpenOutputFailed, [](Caller& c) { c.failClose = true; }},
    {"database cannot be closed", kMapDatabaseError,
     [](Caller& c) {
         // The key of the rows contains the number of the map, which is not known before loading.
         // Empty rows under the numbers 1 to 199 let the source be opened and read, so that
         // closing it is what fails.
         c.failClose = true;
         // Whatever number the loaded map gets.
         for (uint32_t map = 1; map < 200; ++map) c[WriteDatabaseKey({RowsOfCard(0), map}) + " in"] = "";
         Override(c, 1, CARD_INPUT);
         c.settings.lpCardInfo->wIOType = CARD_ADAPTER_DATABASE;
     }},
    {"a fault of the program", kMapInternalError, [](Caller& c) { c["in"] = "#fault\n"; }},
    {"trace cannot be written", kMapBuildOutputFailed,
     [](Caller& c) {
         // A trace that cannot be written has a code of its own, unlike a target that runs out of
         // room, which gives kMapDiskWriteError in the case "disk full".
         c.settings.lpszTraceFile = "trace";
         c.settings.bTraceFlags = TRACE_INPUT;
         c["in"] = std::string(3000, 'a') + "\n";
         c["in"].clear();
         c["more"].clear();
         // With both inputs empty there are no lines for the target, so the trace is what needs
         // the missing room.
         c.room = 0;
     }},
    {"no source", kMapOpenInputFailed, [](Caller& c) { c.locked = "more"; }},
    {"no slot that removes work files", kMapCompleted,
     [](Caller& c) {
         // The slot for removing files may be null: the run still has to complete although it uses
         // a prefix for work files.
         c.settings.lpszWorkPrefix = "work.";
         c.Slots().remove = nullptr;
     }},
    {"no folder for work files", kMapOpenWorkFailed,
     [](Caller& c) {
         // Work files are named by the prefix and an ending, so "work." leads to "work.FNL", the
         // name locked on the next line.
         c.settings.lpszWorkPrefix = "work.";
         c.locked = "work.FNL";
     }},
    {"invalid output", kMapOutputInvalid, [](Caller& c) { c["in"] = "#invalid\n"; }},
    {"disk full", kMapDiskWriteError, [](Caller& c) { c.room = 5; }},
    {"no settings for a trace", kMapNoOptions, [](Caller& c) { c.settings.bTraceFlags = TRACE_RULES; }},
    {"data left over", kMapInputNoConsumed, [](Caller& c) { c["in"] = "a\n~rest"; }},
    {"a source that wants its card read to the end", kMapInputNoConsumed,
     [](Caller& c) { c.cardAnswer = [](size_t call) { return call == 1 ? -1 : 1; }; }},
    {"a target that refuses the card", kMapOpenOutputFailed,
     [](Caller& c) { c.cardAnswer = [](size_t call) { return call == 3 ? -1 : 1; }; }},
    {"pages too small", kMapPageSizeTooSmall,
     [](Caller& c) {
         // The list of types grows to 200 entries by copies of the line type, which is more than
         // pages of 2048 bytes can serve. The map has to be written again, because the run reads
         // the stored bytes and not the builder.
         MapBuilder map = LineMap();
         map.types.resize(200, map.types[kLineType]);
         c.WriteMap(map);
         c.settings.dwPageSize = 2048;
     }},
    {"no work file to reuse", kMapCantReuseWorkFile,
     [](Caller& c) {
         // This caller has made no run yet, so there is no work file that the card could take up.
         Override(c, 1, CARD_INPUT | CARD_REUSE_WORK_FILE);
         c.settings.lpszWorkPrefix = "work.";
     }},
    {"unknown data in audited output", kMapUnknownInOutWarn, [](Caller& c) { AuditOutput(c, "a\n#unknown\n"); }},
    {"errors in audited output", kMapOutContainsErrWarn, [](Caller& c) { AuditOutput(c, "a\n#bad\n"); }},
    {"audited output in error", kMapOutputInErrorWarn, [](Caller& c) { AuditOutput(c, "#unknown\n"); }},
    {"invalid objects in input", kMapInContainsErrWarn, [](Caller& c) { c["in"] = "a\n?b\n"; }},
    {"the rules fail", kMapFailFunction, [](Caller& c) { c["in"] = "#fail it's over\n"; }},
    {"code of the burst's end", static_cast<RunCode>(53), [](Caller& c) { c.burstAnswer = 53; }},
    {"a burst that the caller gives up", kMapOutputInvalid,
     [](Caller& c) {
         // The same line gives kMapFailFunction in the case "the rules fail". Here the answer to
         // the end of the burst takes its place.
         c["in"] = "#fail it's over\n";
         c.burstAnswer = kMapOutputInvalid;
     }},
};

// The fixture has no state of its own; a caller is made in the test body, so no case sees the
// files or settings of another.
class RunCodes : public testing::TestWithParam<CodeCase> {};

TEST_P(RunCodes, AreReached) {
    Caller caller;
    // The good input is set before prepare runs, because many cases replace just one part of it.
    caller["in"] = "one\n";
    caller["more"] = "two\n";
    GetParam().prepare(caller);
    EXPECT_EQ(caller.Run(), GetParam().code);
}

// Makes a test of its own from each row, so a wrong code in one does not hide the others.
INSTANTIATE_TEST_SUITE_P(Engine, RunCodes, testing::ValuesIn(kCodes));

TEST(Handles, AreUnknownBeforeAndAfterTheirTime) {
    Caller caller;
    MapEnvironment* environment = &caller.Slots();
    // Runs an instance without a callback or settings of its own, so the code depends on the
    // handle alone.
    const auto run = [&](InstanceContext* instance) {
        return RunInstance(instance, nullptr, 0, nullptr, -1, environment, nullptr, nullptr);
    };
    // Starts at 1 so that the 0 checked below must have been written by the load.
    uint16_t error = 1;
    MapContext* map = LoadQuilMap("map", nullptr, &caller.settings, environment, nullptr, &error);
    ASSERT_TRUE(map);
    EXPECT_EQ(error, 0);
    InstanceContext* freed = GetInstance(map, environment);
    InstanceContext* left = GetInstance(map, environment);
    EXPECT_NE(freed, left);
    // The first call frees the instance and returns 1. The second finds nothing under the handle
    // and returns 0, so a handle that is gone must be answered and not followed.
    EXPECT_EQ(FreeInstance(freed, environment), 1);
    EXPECT_EQ(FreeInstance(freed, environment), 0);
    EXPECT_EQ(run(freed), kMapBadMih);
    EXPECT_EQ(run(nullptr), kMapBadMih);

    // Unloading a map also ends the instances made from it, here the one that was never freed.
    // From then on both kinds of handle are refused, each with its own code.
    EXPECT_EQ(UnLoadQuilMap(map, environment), 1);
    EXPECT_EQ(run(left), kMapBadMih) << "its map took it along";
    EXPECT_EQ(UnLoadQuilMap(map, environment), kMapBadMmh);
    EXPECT_EQ(GetInstance(map, environment), nullptr);
    EXPECT_EQ(RunQuilMap(map, nullptr, 0, nullptr, -1, environment, nullptr, nullptr), kMapBadMmh);
    EXPECT_EQ(SetBreakPoint(map, environment, nullptr, 0), kMapBadMmh);
    // None of the refused runs got as far as a card or a burst.
    EXPECT_TRUE(caller.told.empty());
    EXPECT_EQ(PerformMapping("map", nullptr, nullptr, environment, nullptr, nullptr), kMapNoOptions);
}

TEST(Runs, HandOverTheTextOfAFailure) {
    Caller caller;
    caller["in"] = "#fail it's over\n";
    caller["more"] = "";
    EXPECT_EQ(caller.Run(), kMapFailFunction);
    // The text is what follows "#fail ", without the end of the line. Its length of 9 does not
    // count the closing zero.
    EXPECT_STREQ(caller.failText.lpszText, "it's over");
    EXPECT_EQ(caller.failText.dwLength, 9u);
}

TEST(Runs, OfAnInstanceRunningAlreadyAreRefused) {
    // Both variables are static because the callback is a lambda without captures and can reach
    // nothing else of this test.
    static InstanceContext* instance;
    static uint16_t inner;
    Caller caller;
    caller["in"] = caller["more"] = "";
    caller.callback = [](void* user, const char*, MAPSTATUS*) {
        auto& slots = static_cast<MemoryEnvironment*>(user)->Slots();
        // Starts the instance again from inside its own run. The inner run must be refused with a
        // code and must not disturb the outer one, which still completes.
        inner = RunInstance(instance, nullptr, 0, nullptr, -1, &slots, nullptr, nullptr);
        // A 1 lets the outer run go on. An answer of 0 is what stops the run in the case "stopped
        // by the caller".
        return 1;
    };
    uint16_t error = 0;
    MapContext* map = LoadQuilMap("map", caller.callback, &caller.settings, &caller.Slots(), nullptr, &error);
    // The handle has to be stored before the run starts, because the callback reads it during the
    // run.
    instance = GetInstance(map, &caller.Slots());
    EXPECT_EQ(RunInstance(instance, nullptr, 0, nullptr, -1, &caller.Slots(), nullptr, nullptr), kMapCompleted);
    EXPECT_EQ(inner, kMapMihInUse);
    UnLoadQuilMap(map, &caller.Slots());
}

// -------------------------------------------------------------------------------------------------------------- bursts

/// The first input cards in bursts of so many lines.
void ReadInBursts(Caller& caller, uint32_t lines, size_t cards = 1) {
    // Starts from a new line map, so changes made to the caller's map before this call are lost.
    MapBuilder map = LineMap();
    for (size_t i = 0; i < cards; ++i) {
        // A card marked as whole would be read in one go, so the mark has to go for the unit below
        // to have an effect.
        map.cards[i].settings.Clear(CardSetting::Whole);
        map.cards[i].fetchUnit = lines;
    }
    caller.WriteMap(map);
}

TEST(Bursts, GoOnUntilTheSourceIsEmpty) {
    Caller caller;
    ReadInBursts(caller, 2);
    // Five lines in bursts of two give three bursts, the last with one line. The second input
    // stays whole, so its M is used again in each burst.
    caller["in"] = "a\nbb\nccc\ndddd\neeeee\n";
    caller["more"] = "M\n";
    EXPECT_EQ(caller.Run(), kMapCompleted);
    EXPECT_EQ(caller["out"], "a\nbb\nM\nccc\ndddd\nM\neeeee\nM\n");
    // The numbers are bytes. The first burst reads "a\nbb\n", which is 5, and the second input
    // with 2, and writes 7. Later bursts show 0 for the second input because it is not read again,
    // but its 2 bytes are still in the outputs of 11 and 8.
    const std::vector<std::string> told = {"card 5+ 0", "card 2 0", "card 7+ 0",  "burst 0",        // two lines
                                           "card 9+ 0", "card 0 0", "card 11+ 0", "burst 0",        // two more
                                           "card 6+ 0", "card 0 0", "card 8+ 0",  "burst 0 last"};  // the last one
    EXPECT_EQ(caller.told, told);
}

TEST(Bursts, GoThroughSourcesThatAreTooLargeForOne) {
    Caller caller;
    ReadInBursts(caller, 1, 2);
    caller["in"] = "a\nbb\n";
    caller["more"] = "M\nN\n";
    // Asked for the end, a source claims 5 GiB, more than 32 bits can hold, while its real data
    // has a few bytes. Other seeks go to the 32-bit slot, where the small offsets fit. The run
    // must go by what it reads, not by the claimed size.
    caller.Slots().seek64 = [](void* user, int32_t handle, int64_t offset, int32_t origin) -> int64_t {
        const MapEnvironment& slots = static_cast<MemoryEnvironment*>(user)->Slots();
        return origin == ENV_SEEK_END ? int64_t{5} << 30
                                      : slots.seek(user, handle, static_cast<uint32_t>(offset), origin);
    };
    EXPECT_EQ(caller.Run(), kMapCompleted);
    EXPECT_EQ(caller["out"], "a\nM\nbb\nN\n");
}

TEST(Bursts, EndWhereNothingCanBeRead) {
    Caller caller;
    ReadInBursts(caller, 1);
    // Three bursts of one line: "a" is good, "?b" is invalid but still written, and "~rest" cannot
    // be read as a line and ends the run. The output of the first two bursts stays.
    caller["in"] = "a\n?b\n~rest\n";
    caller["more"] = "";
    EXPECT_EQ(caller.Run(), kMapInputInvalid);
    EXPECT_EQ(caller["out"], "a\n?b\n");

    ReadInBursts(caller, 1);
    caller["in"] = "";
    // Old content shows that the target is really opened and emptied when there is nothing to
    // write.
    caller["out"] = "old";
    EXPECT_EQ(caller.Run(), kMapCompleted);
    EXPECT_EQ(caller["out"], "") << "outputs are built once even without input";
}

TEST(Bursts, TakeNewDataFromASourceThatGetsMore) {
    Caller caller;
    ReadInBursts(caller, 0);
    caller["in"] = "a\n";
    caller["more"] = "";
    // The lambda keeps its own flag and is therefore mutable. The first call adds a line to the
    // source and answers 0, and std::exchange clears the flag in the same step, so later calls
    // answer 1 and add nothing. The added line must reach the output.
    caller.cardAnswer = [&caller, first = true](size_t) mutable {
        if (first) caller["in"] += "b\n";
        return std::exchange(first, false) ? 0 : 1;
    };
    EXPECT_EQ(caller.Run(), kMapCompleted);
    EXPECT_EQ(caller["out"], "a\nb\n");
}

TEST(Cards, AreOpenedAsTheCallerOfTheRunWants) {
    Caller caller;
    caller["elsewhere"] = "x\n";
    caller["in"] = caller["more"] = "y\n";
    Override(caller, 2, CARD_INPUT);
    // The name is set after Override, which clears the record.
    std::strcpy(caller.settings.lpCardInfo->szFileName, "elsewhere");
    EXPECT_EQ(caller.Run(), kMapCompleted);
    EXPECT_EQ(caller["out"], "y\nx\n");
    // This replaces the override of card 2. The second input is read from "more" again, so
    // "target" gets y twice and no x.
    Override(caller, 3, 0);
    std::strcpy(caller.settings.lpCardInfo->szFileName, "target");
    EXPECT_EQ(caller.Run(), kMapCompleted);
    EXPECT_EQ(caller["target"], "y\ny\n") << "an override is for one run";
}

TEST(Cards, ThatAreInvalidEndTheRunAtOnceFromAWantedNumberOn) {
    // Pairs of the setting and the number of inputs read when the first one is invalid. With 0
    // both are read, with 1 the run ends after card 1, and with 2 card 1 is still below the limit,
    // so card 2 is read too.
    for (const auto& [stop, read] : {std::pair(0, 2), std::pair(1, 1), std::pair(2, 2)}) {
        Caller caller;
        caller["in"] = "~\n";
        caller["more"] = "b\n";
        caller.settings.wStopOnError = static_cast<int16_t>(stop);
        EXPECT_EQ(caller.Run(), kMapInputInvalid);
        // The one added is the end of the burst. There is no entry for the output, since it is not
        // built from invalid input.
        EXPECT_EQ(caller.told.size(), read + 1u) << "cards and the burst";
    }
}

TEST(Cards, AppendToTheirTarget) {
    Caller caller;
    MapBuilder map = LineMap();
    // Index 2 is the output. Without the flag the old content would be replaced, as the burst
    // tests show.
    map.cards[2].flags.Set(CardFlag::AppendToTarget);
    caller.WriteMap(map);
    caller["in"] = "a\n";
    caller["more"] = "b\n";
    caller["out"] = "before\n";
    EXPECT_EQ(caller.Run(), kMapCompleted);
    EXPECT_EQ(caller["out"], "before\na\nb\n");
}

// ---------------------------------------------------------------------------------------------------------- work space

TEST(WorkFiles, OfOneRunServeTheNext) {
    Caller caller;
    caller.settings.lpszWorkPrefix = "work.";
    caller["in"] = "a\nb\n?c\n";
    caller["more"] = "";
    // The run warns because of "?c". This result matters below, where the same data is taken from
    // the work file.
    EXPECT_EQ(caller.Run(), kMapInContainsErrWarn);
    EXPECT_FALSE(caller.Has("work.I01")) << "what fits into memory is not written";
    // Keeping work files makes the run write the input to one even though it fits into memory. The
    // setting stays on, so the file is still there for the runs that follow.
    caller.settings.bKeepWorkFiles = 1;
    EXPECT_EQ(caller.Run(), kMapInContainsErrWarn);
    EXPECT_TRUE(caller.Has("work.I01"));
    EXPECT_FALSE(caller.Has("work.FNL"));

    Override(caller, 1, CARD_INPUT | CARD_REUSE_WORK_FILE);
    caller.settings.lpszTraceFile = "trace";
    caller.settings.bTraceFlags = TRACE_SUMMARY;
    // Emptied so that the lines compared below can come from this run alone.
    caller["out"].clear();
    EXPECT_EQ(caller.Run(), kMapCompleted) << "nothing is checked again";
    EXPECT_EQ(caller["out"], "a\nb\n?c\n");
    EXPECT_NE(caller["trace"].find("Reusing an earlier work file for INPUT CARD 1."), std::string::npos);

    // The work file was written with another page size, so its pages do not fit this run and it
    // must be refused.
    caller.settings.dwPageSize = 4096;
    EXPECT_EQ(caller.Run(), kMapCantReuseWorkFile);
}

/// Lines made up as they are read; what is written must be the same. Cards can be larger than memory.
class EndlessCaller : public Caller {
  public:
    // The slots are copied before the body replaces them, so the new functions can still reach the
    // old ones. The base class is built first, which makes Slots() usable here.
    explicit EndlessCaller(size_t size) : size_(size), inner_(Slots()) {
        constexpr size_t kLine = 100;
        constexpr size_t kPeriod = 26 * kLine;
        for (size_t at = 0; at < 100 * kPeriod; ++at)
            lines_ += at % kLine == kLine - 1 ? '\n' : static_cast<char>('A' + (at / kLine + at % kLine) % 26);
        (*this)["in"] = (*this)["more"] = "";
        MapEnvironment& slots = Slots();
        slots.openForReading = [](void* user, const char* name, int32_t kind, int32_t option) {
            EndlessCaller& self = Self(user);
            const int32_t handle = self.inner_.openForReading(user, name, kind, option);
            // The file in memory is empty but gives a real handle, by which the other slots know
            // the input.
            if (name == std::string("in")) self.in_ = handle;
            return handle;
        };
        slots.openForWriting = [](void* user, const char* name, int32_t kind, int32_t option) {
            EndlessCaller& self = Self(user);
            const int32_t handle = self.inner_.openForWriting(user, name, kind, option);
            if (name == std::string("out")) self.out_ = handle;
            return handle;
        };
        slots.seek64 = [](void* user, int32_t handle, int64_t offset, int32_t origin) {
            EndlessCaller& self = Self(user);
            // Other files keep their real seek. For the input just a position is kept: a seek to
            // the end with offset 0 gives the size asked for, which is how a card of 300,000,000
            // bytes exists without being stored.
            if (handle != self.in_) return self.inner_.seek64(user, handle, offset, origin);
            self.position_ = static_cast<size_t>(offset) + (origin == ENV_SEEK_END ? self.size_ : 0);
            return static_cast<int64_t>(self.position_);
        };
        slots.read = [](void* user, int32_t handle, void* buffer, uint32_t size) {
            EndlessCaller& self = Self(user);
            if (handle == self.in_) return self.Read(static_cast<char*>(buffer), size);
            // out_ is 0 until the target is opened, so work files can be read up to then and fail
            // with -1 afterwards. The input is handled above and does not fail.
            return self.failReads && self.out_ ? -1 : self.inner_.read(user, handle, buffer, size);
        };
        slots.write = [](void* user, int32_t handle, const void* data, uint32_t size) {
            EndlessCaller& self = Self(user);
            if (handle != self.out_) return self.inner_.write(user, handle, data, size);
            // Output is compared piece by piece and then dropped, so it takes no memory. Returning
            // the full size tells the run that it was all written.
            self.Compare({static_cast<const char*>(data), size});
            return int64_t{size};
        };
    }

    // Counts the bytes of output and is also the place in the lines where the next comparison
    // starts.
    size_t written = 0;
    // Stays false after the first difference.
    bool same = true;
    bool failReads = false;  ///< of work files, once output is written

  private:
    static EndlessCaller& Self(void* user) {
        // The user pointer stands for the base class. The cast down holds because these slots are
        // set just on objects of this class.
        return static_cast<EndlessCaller&>(*static_cast<MemoryEnvironment*>(user));
    }
    /// Some of the lines from a place on.
    std::string_view At(size_t position, size_t size) const {
        // Can return less than was asked for where the stored lines end: from position 259,990 a
        // request for 100 bytes gets 10. Both users therefore loop until they have enough.
        return std::string_view(lines_).substr(position % lines_.size(), size);
    }
    int64_t Read(char* buffer, size_t size) {
        // The inner minimum keeps a position behind the end from wrapping the subtraction. At the
        // end the size becomes 0, and so does the result.
        size = std::min(size, size_ - std::min(size_, position_));
        for (size_t done = 0; done < size;) {
            const std::string_view piece = At(position_, size - done);
            piece.copy(buffer + done, piece.size());
            done += piece.size();
            position_ += piece.size();
        }
        return static_cast<int64_t>(size);
    }
    void Compare(std::string_view data) {
        while (!data.empty()) {
            const std::string_view piece = At(written, data.size());
            // The piece is never longer than the data, so starts_with compares all of it.
            same = same && data.starts_with(piece);
            data.remove_prefix(piece.size());
            // Counts on after a difference too, so the total stays right whatever the content is.
            written += piece.size();
        }
    }

    const size_t size_;
    // Has to be declared before anything that replaces slots can run; being const, it keeps the
    // original functions for the life of the object.
    const MapEnvironment inner_;
    std::string lines_;
    int32_t in_ = 0;
    int32_t out_ = 0;
    size_t position_ = 0;
};

TEST(WorkSpace, OfAnySizeGivesTheSameOutput) {
    // A multiple of 100, so the card ends with a complete line.
    constexpr size_t kSize = 300'000'000;
    // Far too few pages for the card in one case and many more in the other; the output must not
    // depend on it.
    for (const uint16_t pages : {4, 1000}) {
        EndlessCaller caller(kSize);
        caller.settings.lpszWorkPrefix = "work.";
        caller.settings.wPageCount = pages;
        ASSERT_EQ(caller.Run(), kMapCompleted);
        // The number is checked as well, because an output cut short would still be the same as
        // far as it goes.
        EXPECT_EQ(caller.written, kSize);
        EXPECT_TRUE(caller.same);
        EXPECT_TRUE(caller.Has("work.I01"));
    }
}

TEST(WorkSpace, ThatCannotBeReadBackEndsTheRun) {
    // Large enough that the run has to read its work files back while it builds the output.
    EndlessCaller caller(40'000'000);
    caller.settings.lpszWorkPrefix = "work.";
    caller.failReads = true;
    EXPECT_EQ(caller.Run(), kMapDiskReadError);
}

// ------------------------------------------------------------------------------------------------------------- threads

TEST(Threads, RunOneMapAtTheSameTime) {
    constexpr int kThreads = 8;
    constexpr int kRuns = 1000;
    // Its settings and slots were used to load the map, so it outlives all the threads.
    Caller owner;
    uint16_t error = 0;
    MapContext* map = LoadQuilMap("map", nullptr, &owner.settings, &owner.Slots(), nullptr, &error);
    ASSERT_TRUE(map);
    std::vector<std::thread> threads;
    std::array<int, kThreads> right{};
    for (int number = 0; number < kThreads; ++number) {
        // The number is copied because the loop goes on changing it. The array is shared, but a
        // thread writes to its own element alone, so no lock is needed.
        threads.emplace_back([map, number, &right] {
            // A caller for each thread keeps files and slots apart; the map is the one thing that
            // all runs share.
            Caller caller;
            // The lines differ in length and in number, so data that strays between threads makes
            // a comparison fail. The line "?y" makes the warning the expected code.
            caller["in"] = std::string(static_cast<size_t>(number) + 1, 'x') + "\n?y\n";
            caller["more"] = std::to_string(number) + "\n";
            InstanceContext* instance = GetInstance(map, &caller.Slots());
            for (int run = 0; run < kRuns; ++run) {
                // Without this the right output of an earlier run could pass for that of a failed
                // one.
                caller["out"].clear();
                const uint16_t code = RunInstance(instance, nullptr, 0, nullptr, -1, &caller.Slots(), nullptr, nullptr);
                // Adds 1 for a right run and 0 for another, so the sum reaches 1000 when none
                // failed. Checks are left to the main thread.
                right[static_cast<size_t>(number)] +=
                    code == kMapInContainsErrWarn && caller["out"] == caller["in"] + caller["more"];
            }
            FreeInstance(instance, &caller.Slots());
        });
    }
    // The threads must be done before their counts are read and before the map they use is
    // unloaded.
    for (std::thread& thread : threads) thread.join();
    for (const int count : right) EXPECT_EQ(count, kRuns);
    EXPECT_EQ(UnLoadQuilMap(map, &owner.Slots()), 1);
}

}  // namespace
}  // namespace weft::test
