/*
 * Checks the trace log by the file it leaves, the event tables against the texts, and the level
 * settings against their bit masks. Event numbers tie these together: the thousands digit is the
 * level, the hundreds digit the component, and the rest the message. Level n is switched by the
 * bit 1 shifted left n times, so 2511 needs bit 4 and 4507 needs bit 16.
 */
#include "resources/trace/trace_log.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <regex>

#include "tests/host/scratch_folder.h"
#include "textcodec/bundle.h"

namespace weft::test {
namespace {

TEST(TraceLog, WritesTheLevelsThatAreOn) {
    const ScratchFolder folder;
    TraceLog log;
    EXPECT_FALSE(log.Write(2511, "before it is open", 1, "a", 1));
    ASSERT_TRUE(log.Open(folder / "log", FileMode::Append));
    constexpr uint16_t kInfo = 4, kError = 16;
    // The third place is that of Connections. Switching a level writes a line of its own, here
    // 2501, which the expected file must hold too.
    log.SetLevels({0, 0, kInfo});
    // The line feed must come out as a question mark, so that one event stays on one line, and the
    // 5000 characters must not be cut.
    EXPECT_TRUE(log.Write(2511, std::string(5000, 'x') + "\nVRX", 7, "sesmgr", 80));
    EXPECT_FALSE(log.Write(4507, "a level that is off", 7, "sesmgr", 80));
    EXPECT_FALSE(log.Write(2599, "a number without a text", 7, "sesmgr", 80));
    EXPECT_FALSE(log.Write(99999, "no number", 7, "sesmgr", 80));
    log.SetLevels({0, 0, kError});
    log.Close();
    EXPECT_FALSE(log.Write(4507, "", 7, "sesmgr", 80));

    const std::string line = "VRXCM%s - \\w{3} \\w{3} \\d\\d \\d\\d:\\d\\d:\\d\\d \\d{4} - tid: *\\d+ inst: *%s\n";
    std::string expected;
    for (const auto& [id, rest] : {std::pair("2501I", "-1 - Connections: info lines are on. :  \\(trace:\\d+\\)"),
                                   {"2511I", "7 - Idle connections : x{5000}\\?VRX \\(sesmgr:80\\)"},
                                   {"2502I", "-1 - Connections: info lines are off. :  \\(trace:\\d+\\)"},
                                   {"4501E", "-1 - Connections: error lines are on. :  \\(trace:\\d+\\)"}})
        expected += FormatTemplate(line, id, rest);
    const std::string written = ReadTextFile(folder / "log").value();
    // The pattern has to match the whole file, so an event that was refused but written anyway
    // fails here.
    EXPECT_TRUE(std::regex_match(written, std::regex(expected))) << written;
}

/// Texts without an event: of lines that the run library writes.
constexpr std::string_view kOfRunLibrary = "114 115 3109 4125 4126 ";

TEST(TraceLog, HasATextForEachEvent) {
    struct Row {
        const char* name;
        int number;
    };
    constexpr Row kRows[] = {
#define TRACE_EVENT(name, number, values) {#name, number},
#include "launcher/trace_events.def"
#define TRACE_EVENT(name, number, values) {#name, number},
#include "resources/tally/trace_events.def"
    };
    const TextSource texts("lumores");
    constexpr int kLevels = 6, kAnnouncements = 2;
    // Numbers are padded to four digits: 114 is looked up as 0114. A number without a text gives
    // an empty string.
    const auto text = [&](int number) { return texts.GetUtf8(FormatTemplate("%04d", number)); };
    for (const Row& row : kRows) EXPECT_NE(text(row.number), "") << row.name;

    std::string unwritten;
    for (const TraceComponent component : {TraceComponent::Launcher, TraceComponent::Resources}) {
        for (int level = 0; level < kLevels; ++level) {
            // Messages 1 and 2 announce a level as on or off, like 2501 and 2502, so the search
            // starts at 3.
            for (int message = kAnnouncements + 1; message < 100; ++message) {
                const int number = level * 1000 + static_cast<int>(component) * 100 + message;
                const bool isWritten = std::ranges::find(kRows, number, &Row::number) != std::end(kRows);
                const std::string shown = std::to_string(number) + " ";
                // The blank at the end of shown keeps 312 from being found at the front of 3125.
                if (!isWritten && !text(number).empty() && kOfRunLibrary.find(shown) == kOfRunLibrary.npos)
                    unwritten += shown;
            }
        }
    }
    EXPECT_EQ(unwritten, "");
}

TEST(TraceLog, ReadsItsLevels) {
    const IniFile settings("[Launcher]\nLogTrace=1\nLogFatal=2\n[Connections Manager]\nLogInfo=0\nLogError=1\n");
    // LogFatal=2 switches its level on just as a 1 would: the bit comes from the level, not from
    // the value.
    EXPECT_EQ(ReadTraceLevels(settings, TraceComponent::Launcher), 1 | 32);
    EXPECT_EQ(ReadTraceLevels(settings, TraceComponent::Resources), 0);
    EXPECT_EQ(ReadTraceLevels(settings, TraceComponent::Connections), 16);
}

}  // namespace
}  // namespace weft::test
