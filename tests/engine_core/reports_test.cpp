// What a run leaves beside its output: trace, audit data and profile.

#include <gtest/gtest.h>

#include "formats/run_codes.h"
#include "tests/engine_core/caller.h"

namespace weft::test {
namespace {

/// Without the lines that tell the time.
std::string WithoutTimes(const std::string& text) {
    // The loop runs while text is left, so an empty text gives an empty result and text.size() - 1
    // below cannot wrap.
    std::string kept;
    for (size_t at = 0; at < text.size();) {
        // A last line without a newline makes find return npos, and the minimum turns that into
        // the end of the text. For "ab\nc" the ends are 3 and then 4, so a kept line keeps its own
        // newline.
        const size_t end = std::min(text.find('\n', at), text.size() - 1) + 1;
        const std::string line = text.substr(at, end - at);
        // A line counts as a time when it has colons at indexes 2 and 5, as "12:34:56" has. The
        // length is tested first because line[5] needs six characters; shorter lines, such as the
        // empty ones between messages, are kept.
        if (line.size() < 6 || line[2] != ':' || line[5] != ':') kept += line;
        at = end;
    }
    return kept;
}

TEST(Trace, TellsWhatWasFoundAndHowCardsEnded) {
    Caller caller;
    // The first line has 27 bytes without its newline, which is the len in the trace. Its text is
    // cut after 16 characters, counting the carriage return that is shown as <CR> as one. The "~"
    // after the newline is the 1 byte of unknown data.
    caller["in"] = "AB\r\tand much more than fits\n~";
    caller["more"] = "";
    caller.settings.lpszTraceFile = "trace";
    caller.settings.bTraceFlags = TRACE_INPUT;
    EXPECT_EQ(caller.Run(), kMapInputNoConsumed);
    EXPECT_EQ(caller["trace"],
              "\r\n(Level 2: Offset 0, len 27, comp 1 of 1, #1, DI 00000002:)"
              "\r\nData at offset 0 ('AB<CR>\tand much mor...') was found to be of TYPE\r\n   X'0002' (Line Text).\r\n"
              "\r\n(Level 0: Offset 0, len 0, comp 0 of 0, #0, DI 00000000:)"
              "\r\n   INPUT 1 was valid but contained 1 byte of unknown data at the end.\r\n"
              "\r\n(Level 0: Offset 0, len 0, comp 0 of 0, #0, DI 00000000:)"
              "\r\n   INPUT 2 was valid.\r\n"
              "\r\n\r\n   End of Execution messages.\r\n");

    // The second run asks for messages about rules alone, so nothing about the inputs may appear.
    // The whole file is compared, which also shows that the trace of the first run was replaced.
    caller.settings.bTraceFlags = TRACE_RULES;
    caller["in"] = "#invalid\n";
    caller.Run();
    EXPECT_EQ(WithoutTimes(caller["trace"]),
              "\r\n(Offset 0: Map Number 0 (Small), DI 00000000:)"
              "\r\n   OUTPUT 1 contains invalid objects.\r\n"
              "\r\n   End of Mapping messages for OUTPUT CARD 1.\r\n"
              "\r\n\r\n   End of Execution messages.\r\n");
}

TEST(Trace, LeavesOutWhatNobodyAskedFor) {
    Caller caller;
    caller["in"] = "a\nb\nc\nd\n";
    caller["more"] = "e\n";
    caller.settings.lpszTraceFile = "trace";
    // Runs the map and returns the first character of each piece of data the trace quotes. Quoted
    // data starts with (' and the character two places on is the data's own, so "abcde" means that
    // five lines were traced in that order.
    const auto lines = [&](uint8_t flags) {
        caller.settings.bTraceFlags = flags;
        caller.Run();
        std::string types;
        for (size_t at = 0; (at = caller["trace"].find("('", at)) != std::string::npos; ++at)
            types += caller["trace"][at + 2];
        return types;
    };
    EXPECT_EQ(lines(TRACE_INPUT), "abcde");
    // A summary quotes no data but still gives the verdict on a card, which the next check looks
    // for.
    EXPECT_EQ(lines(TRACE_SUMMARY), "");
    EXPECT_NE(caller["trace"].find("INPUT 2 was valid."), std::string::npos);
    // Both ends of the range count: of the objects 1 to 4 in the first card, 2 and 3 remain.
    caller.settings.dwTraceFrom = 2;
    caller.settings.dwTraceTo = 3;
    EXPECT_EQ(lines(TRACE_INPUT), "bc");
    // The range from 2 to 3 is still set here, and yet the single line of the second card is
    // traced once that card is asked for.
    caller.settings.wTraceInputCard = 2;
    EXPECT_EQ(lines(TRACE_INPUT), "e");

    // "old" holds no quoted data, so an untouched file gives the empty string, and the check after
    // it proves that the content stayed.
    caller["trace"] = "old";
    caller.locked = "trace";
    EXPECT_EQ(lines(TRACE_INPUT), "") << "runs without a trace when the file cannot be opened";
    EXPECT_EQ(caller["trace"], "old");
}

TEST(Audit, ListsObjectsAndCountsOfEveryBurst) {
    Caller caller;
    MapBuilder map = LineMap();
    AuditLines(map, 0);
    caller.WriteMap(map);
    caller.OpenAudit();
    // The first object has 4 bytes: a, <, b and the byte 1. The last two of the special characters
    // come out as elements, <LT/> and <SOH/>. The line "?" is in error, which gives the warning as
    // the code of the run and E01 as the status, but it still counts in the total of 2.
    caller["in"] = "a<b\x01\n?\n";
    caller["more"] = "";
    EXPECT_EQ(caller.Run(), kMapInContainsErrWarn);
    const std::string data = "\r\n" + std::string(69, ' ');
    EXPECT_EQ(caller["audit"],
              "\r\n<DataLog>\r\n <input card=\"1\">"
              "\r\n <object index=\"1\"          level=\"2\"   size=\"4\"        status=\"V00\">Line Text" +
                  data + "<Text>a<LT/>b<SOH/></Text></object>" +
                  "\r\n <object index=\"2\"          level=\"2\"   size=\"1\"        status=\"E01\">Line Text" + data +
                  "<Text>?</Text></object>"
                  "\r\n <count  total=\"2\"          level=\"2\">Line Text</count>"
                  " </input>\r\n </DataLog>\r\n");

    // Both inputs are empty, so there are no lines for the target, and the small room has to be
    // used up by the audit data.
    caller.room = 3;
    caller["in"] = caller["more"] = "";
    EXPECT_EQ(caller.Run(), kMapDiskWriteError);
}

TEST(Profile, ReportsTheTimeOfCardsAndIsWrittenWhenTheInstanceGoes) {
    Caller caller;
    caller["in"] = "a\n";
    caller["more"] = "b\n";
    // The settings hold a pointer to this object, so it has to live until the run is over. The
    // braces set the fields not named below to zero.
    ProfileSettings profile{};
    profile.wFunctionsOn = profile.wFunctionSummary = 1;
    profile.wFunctionThreshold = 0xFFFF;
    profile.bDelimited = 1;
    profile.lpszFile = "report";
    caller.settings.lpProfile = &profile;
    // Replaces one text of the report and returns null for other keys. Headings such as
    // "Validation" then still have to appear in their usual wording, while "Building:" stands
    // where "Mapping" was asked for.
    caller.Slots().messageText = [](void*, const char* key, char* buffer, int32_t) {
        return key == std::string("Mapping") ? std::strcpy(buffer, "Building:") : nullptr;
    };
    EXPECT_EQ(caller.Run(), kMapCompleted);
    const std::string& report = caller["report"];
    EXPECT_EQ(report.find("MapProfilerResults\r\nSkyloom Weftmaker "), 0u);
    // The searched pieces stop at the comma before a time, because times differ from run to run.
    // The counts are fixed: two inputs are validated and one output is built.
    EXPECT_NE(report.find("ProfilingFor map\r\nTotalEntries: 2\r\nTotalMapSets: 1\r\n"), std::string::npos) << report;
    EXPECT_NE(report.find("Validation\r\nVALIDATE_CARD,0,2,"), std::string::npos) << report;
    EXPECT_NE(report.find("\r\nBuilding:\r\nBUILD_CARD,0,1,"), std::string::npos) << report;
    EXPECT_NE(report.find("FunctionSummary\r\nFunction,Iterations,Time\r\nVALIDATE_CARD,2,"), std::string::npos)
        << report;
}

}  // namespace
}  // namespace weft::test
