// The example program that makes system files of a readable text.

#include <gtest/gtest.h>

#include "formats/system_file.h"
#include "host/process.h"
#include "tests/maprun/run_folder.h"

namespace weft::test {
namespace {

class BuildSystem : public RunFolder {
  protected:
    /// What it says; the file is system.qsl.
    std::string Build(const std::string& text) {
        // Each call overwrites the text of the one before. An empty result means that there was
        // neither a mistake nor a warning.
        Write("system.txt", text);
        std::string said;
        RunCommand({WEFT_BUILDSYSTEM, "system.txt", "system.qsl"}, {.folder = folder.Path(), .output = &said});
        return said;
    }
};

TEST_F(BuildSystem, EachLineHasItsSetting) {
    EXPECT_EQ(
        Build("# comment\nsystem Sales and more\nmap Main.qmc\non Source in/a b *.txt\n  delete empty\n"
              "  retry 5 every 10\noutput Target out/*\n  append\n  backup old/*\nevery 2 days at 02:30 unless busy\n"
              "skip Saturday hour 12\ntogether\nexpire 2 hours\nruns 4\nfail on warnings\naudit "
              "append log.txt\n"
              "map Main.qmc\nonce\nbegin after 00:05:10\npause at 100 20\n"),
        "");
    std::vector<WatchedSystem> systems;
    // Read back with the reader of the format, so the settings are checked through the file and
    // not through what the program prints.
    ASSERT_EQ(ReadSystemFile(ReadBinaryFile(Path("system.qsl")).value(), systems), SystemFileFault::None);
    ASSERT_EQ(systems.size(), 1u);
    EXPECT_EQ(systems[0].name, "Sales and more");
    ASSERT_EQ(systems[0].watches.size(), 2u);
    const WatchDefinition& watch = systems[0].watches[0];
    EXPECT_EQ(watch.map, Path("Main.qmc"));
    EXPECT_EQ(watch.component, "Main");
    const WatchedCard &input = watch.cards.at(0), &output = watch.cards.at(1);
    EXPECT_EQ(input.text, "in/a b *.txt");
    // A line with "on" makes its card a trigger; the output has none.
    EXPECT_TRUE(input.triggers && !output.triggers);
    EXPECT_EQ(input.afterSuccess, AfterSuccess::DeleteIfEmpty);
    // Two numbers in one comparison: 5 tries every 10 give 5 * 100 + 10 = 510. The time below
    // works the same way, 2 * 100 + 30 = 230 for 02:30.
    EXPECT_EQ(input.retryCount * 100 + input.retryInterval, 510u);
    EXPECT_TRUE(output.appends && !input.appends);
    EXPECT_EQ(output.backup, "old/*");
    const WatchSchedule& schedule = watch.schedule;
    EXPECT_TRUE(schedule.isOn && schedule.skipsIfBusy && schedule.AllOrNone() && !schedule.OnlyOnce());
    EXPECT_EQ(schedule.interval, 2);
    EXPECT_EQ(schedule.unit, WatchSchedule::Unit::Days);
    EXPECT_EQ(schedule.atHour * 100 + schedule.atMinute, 230);
    // One bit for a day, with Monday as bit 0: Saturday is bit 5, 0x20. The hours below count from
    // midnight, so hour 12 is bit 12, 0x1000.
    EXPECT_EQ(schedule.skipDays, 0x20u);
    EXPECT_EQ(schedule.skipHours, 0x1000u);
    EXPECT_EQ(watch.ExpirySeconds(), 7200u);
    // "pause at 100 20" belongs to the second map: 100 * 1000 + 20 = 100020. If the two limits
    // changed places, it would be 20100.
    EXPECT_EQ(systems[0].watches[1].pendingHigh * 1000 + systems[0].watches[1].pendingLow, 100'020u);
    EXPECT_EQ(watch.mostRuns, 4);
    EXPECT_EQ(watch.options.dwFailFlags, 0xFFu);
    EXPECT_TRUE(watch.options.bAuditOn && watch.options.bAppendLog);
    EXPECT_STREQ(watch.options.szAuditDir, "log.txt");
    EXPECT_TRUE(systems[0].watches[1].schedule.OnlyOnce());
    EXPECT_EQ(systems[0].watches[1].schedule.startMinute, 5);
}

TEST_F(BuildSystem, MistakesAreToldWithTheirLine) {
    // Each message follows the name of the text file and a colon. One about a single line begins
    // with the number of that line; one about a map as a whole has no number and begins with a
    // space instead.
    const struct {
        const char *text, *said;
    } kCases[] = {
        {"map Main.qmc\n", "1: a system comes first"},
        {"system S\nmap No.qmc\n", "2: there is no compiled map HERE/No.qmc"},
        {"system S\nmap Main.qmc\ninput Orders x\n", "3: the map has no input card Orders, but Source"},
        {"system S\nmap Main.qmc\nevery day\n", "3: a number is missing: how many minutes, hours or days"},
        {"system S\nmap Main.qmc\nevery 0 minutes\n", "3: 0 is not 1 to 65535: how many minutes, hours or days"},
        {"system S\nmap Main.qmc\nevery 1 day at 27:30\n", "3: 27 is not 0 to 23: the hour"},
        {"system S\nmap Main.qmc\nbegin after 27:80\n", "3: 80 is not 0 to 59: the minute"},
        {"system S\nmap Main.qmc\npriority 6\n", "3: 6 is not 1 to 5: the priority"},
        {"system S\nmap Main.qmc\nrun 4\n", "3: \"run\" is not known"},
        {"system S\nmap Main.qmc\noutput Target BATCH -cmd cat\n",
         "3: here is the place of a file; what an adapter does stands in the map: BATCH -cmd cat"},
        {"system S\nmap Main.qmc\npause at 100 20\nevery 1 day\n",
         "4: warning: with \"pause at\" only about 100 files run each time; the others wait for the times after it"},
        {"system S\nmap Main.qmc\non Source in/*\nmap Main.qmc\non Source in/a*\npause at 7 2\n",
         " Main (HERE/in/*) has no \"pause at\", Main (HERE/in/a*) has \"pause at 7 2\": "
         "maps that may take the same file need the same"},
        {"system S\nmap Main.qmc\nevery 1 day\noutput Target out/*.txt\n",
         " Main: nothing stands for the \"*\" in out/*.txt, as no file with a \"*\" starts the map"},
        {"system S\nmap Main.qmc\non Source in/*\nevery 1 day\n",
         " warning: Main takes one arrival each time, the others wait for the times after it; with a line \"together\" "
         "it "
         "takes all"},
        {"system S\nmap Main.qmc\non Source in.txt\nbackup on errors old/*\n",
         " Main: nothing stands for the \"*\" in old/*, as no file with a \"*\" starts the map"},
        {"system S\nmap Main.qmc\ninput Source in/*.txt\n",
         " warning: nothing starts Main: it needs a line \"on\" or \"every\""},
        {"system S\nmap Main.qmc\non Source in/\n", "3: warning: in/ is a folder; its files are in/*"},
        {"system S\nmap Main.qmc\non Source in/* delete\n",
         "3: warning: all of this is the file's name, the rest needs a line of its own: in/* delete"},
        {"system S\nmap Main.qmc\nruns 4 5\n", "3: too much behind \"runs\": 5"},
    };
    for (const auto& row : kCases) {
        std::string said = Build(row.text);
        // The path of the scratch folder is not known beforehand, so each occurrence becomes HERE.
        // The search may start over each time, as HERE does not contain that path.
        for (size_t at; (at = said.find(folder.Path())) != said.npos;) said.replace(at, folder.Path().size(), "HERE");
        // The whole output is compared, so a case also fails when a second complaint follows the
        // expected one.
        EXPECT_EQ(said, "HERE/system.txt:" + std::string(row.said) + "\n");
    }
}

}  // namespace
}  // namespace weft::test
