// Builds and the questions of designers. What is found in single rules is told by tests/cases and tests/examples.

#include "design/mapcheck/mapcheck.h"
#include "formats/calls/card_info.h"
#include "host/notices.h"
#include "host/threads.h"
#include "tests/compiler/workshop.h"
#include "textcodec/bundle.h"

namespace weft::test {
namespace {

// Sets up type trees and map sources on disk, runs the analyzer on them and compares findings, end
// codes, error files and written outputs with exact expectations. The fixture lays down a small
// tree, a test adds its maps and further types, and Build saves both, calls the analyzer and
// gathers what a listener is told. Calls that take the source by its path read what was saved, so
// Save has to come after the last change and before the call. The later tests put questions to a
// saved source instead: which maps can run alone, what a rule names, and which called maps could
// be made. The analyzer callback and the question hook outlive a single call, so they are taken
// back after use.
struct Built {
    int32_t end = 0;
    std::vector<std::string> findings;  ///< number, map, object, name
    std::string report;                 ///< the build error file
};

class Analyzer : public testing::Test {
  protected:
    // Row is one A and one B. File is a series of Row, and its 0, 0 leaves room for the fifty
    // numbered rows that a test below writes rules for.
    Analyzer() {
        shop_.Item("A");
        shop_.Item("B");
        shop_.Group("Row", {{"A"}, {"B"}});
        shop_.Group("File", {{"Row", 0, 0}});
    }
    // Build registers the address of its local Built. Taken back here, the callback cannot write
    // to a dead object during the next test.
    ~Analyzer() { SetAnalyzerCallback(nullptr, nullptr); }

    // The tree is written beside the source, since the cards refer to it by file. A save that
    // fails is reported, but the test goes on, so look at its message before those that follow.
    void Save() const {
        EXPECT_TRUE(SaveTypeDB(shop_.tree, shop_.Path("trade.qtt").c_str(), 0, 0));
        EXPECT_TRUE(SaveMapFile(shop_.source, "", kSourceInPlace));
    }
    std::string Source() const { return shop_.Path("trade.qms"); }

    // Saves, builds one map and returns what this one build told, as a fresh Built takes the
    // findings. The compiled map goes to out.qmc whatever the map is called, while the error file
    // is named after the map.
    Built Build(const std::string& map, int32_t suppressWarnings = 0, int32_t closeWhenDone = 1,
                uint32_t platform = kLinux) const {
        Save();
        Built built;
        SetAnalyzerCallback(Listen, &built);
        built.end = MapAnalyzeA(nullptr, Source().c_str(), map.c_str(), closeWhenDone, suppressWarnings, platform,
                                "out.qmc", 0);
        // "none" tells an error file that is absent from one that is there and empty, which is
        // what a good build leaves when closeWhenDone is 1.
        built.report = ReadTextFile(shop_.Path(map + ".qme")).value_or("none");
        return built;
    }

    // The analyzer calls this both for progress and for findings; a null finding means progress
    // and is passed over. The data must be the Built given at registration. Returning 1 lets the
    // build go on, where 0 would cancel it.
    static int32_t Listen(const AnalyzerProgress* progress, void* data) {
        const AnalyzerFinding* finding = progress->finding;
        if (!finding) return 1;
        std::string line = finding->number;
        // Empty parts are skipped, so a finding about a map as a whole reads "M1004 Missing"
        // without spaces at its end. The parts are read without a test for null.
        for (const char* part : {finding->map, finding->object, finding->name}) {
            if (*part != '\0') line += std::string(" ") + part;
        }
        static_cast<Built*>(data)->findings.push_back(line);
        return 1;
    }

    Workshop shop_;
};

using Lines = std::vector<std::string>;

TEST_F(Analyzer, BuildsMapsAndReportsWhatIsWrong) {
    shop_.Map("Right", {{"From1", "A"}}, {{"Out", "A"}}, {{"Out", "=From1"}});
    // C is no part of Row, and there is no map Nowhere. Each of the two rules brings two findings,
    // which come in the order of the rules.
    shop_.Map("Wrong", {{"From1", "Row"}}, {{"Out", "Row"}}, {{"A:Out", "=C:From1"}, {"B:Out", "=Nowhere(A:From1)"}});
    Built built = Build("Right");
    EXPECT_EQ(built.end, kBuilt);
    EXPECT_EQ(built.report, "");
    EXPECT_TRUE(FileExists(shop_.Path("out.qmc")));
    // With closeWhenDone 0 the same good build leaves its summary in the error file instead of an
    // empty one.
    EXPECT_EQ(Build("Right", 0, 0).report, "Map build was successful.\r\nTotal errors: 0.");

    built = Build("Wrong");
    EXPECT_EQ(built.end, kBuildFailed);
    EXPECT_EQ(built.findings, Lines({"M105 Wrong A:Out C", "M115 Wrong A:Out C:From1", "M108 Wrong B:Out Nowhere",
                                     "M115 Wrong B:Out Nowhere"}));
    // Cutting at the second number leaves the first entry whole, with its tabs, line ends and the
    // blank line that closes it.
    EXPECT_EQ(built.report.substr(0, built.report.find("M115")),
              "M105\tERROR:\r\n\tMap: Wrong   Output: A:Out\r\n\tRule references unknown type: C:From1.\r\n\r\n");
    EXPECT_TRUE(built.report.ends_with("\r\n\r\n\r\nTotal errors: 4.   Total warnings: 0.")) << built.report;
    // Right.qme still held the summary of the build with closeWhenDone 0, so an empty report shows
    // that the file is begun anew.
    EXPECT_EQ(Build("Right").report, "") << "nothing of the build before";
    EXPECT_EQ(Build("Missing").findings, Lines({"M1004 Missing"}));
    EXPECT_EQ(Build("../Right").end, kBuildFailed);
}

// The list of findings is expanded with a MESSAGE that turns an entry into one check: its number,
// made a string, must lead to a text that starts with M. An entry added to the list without a text
// fails here under its name.
TEST(Findings, HaveATextEach) {
    TextSource texts("analyzeres");
#define MESSAGE(name, number) EXPECT_TRUE(texts.Get(#number).starts_with(u"M")) << #name;
#include "design/mapcheck/findings.def"
#undef MESSAGE
}

TEST_F(Analyzer, CommandsMustFitTheirRecords) {
    const uint16_t map = shop_.source.AddMap("Main");
    // The two lengths stand on either side of the limit: 2050 characters on From pass, and 2051 on
    // To give M109.
    TestCard from{.name = "From", .type = "A Trade", .file = std::string(2050, 'x')},
        to{.name = "To", .type = "A Trade"};
    to.file.assign(2051, 'y');
    CreateInputCard(shop_.source, map, from.Record());
    CreateOutputCard(shop_.source, map, to.Record());
    shop_.source.AddRule(map, "To", "=From");
    EXPECT_EQ(Build("Main").findings, Lines({"M109 Main To"}));
}

// Long allows 9 where Short allows 3, so copying one to the other draws M200 and the build still
// ends, with its own end code. Suppressing warnings removes the finding and also turns the end
// code into kBuilt.
TEST_F(Analyzer, WarningsDoNotStopABuild) {
    shop_.Item("Short", 0, 0, 3);
    shop_.Item("Long", 0, 0, 9);
    shop_.Map("Main", {{"From1", "Long"}}, {{"Out", "Short"}}, {{"Out", "=From1"}});
    Built built = Build("Main");
    EXPECT_EQ(built.end, kBuiltWithWarnings);
    EXPECT_EQ(built.findings, Lines({"M200 Main Out From1"}));
    built = Build("Main", 1);
    EXPECT_EQ(built.end, kBuilt);
    EXPECT_EQ(built.findings, Lines());
}

/// "Row" without a number stands for those that no rule numbers. Rules stand in any order.
TEST_F(Analyzer, TheLastOneOfASeriesMayHaveRulesForItsParts) {
    // Pair has exactly two rows, so rules for Row[1] leave Row[2] to the rules without a number.
    shop_.Group("Pair", {{"Row", 2, 2}});
    const std::vector<RuleOf> first = {{"A:Row:Out", "=From1"}, {"B:Row:Out", "=From1"}},
                              second = {{"A:Row[1]:Out", "=From1"}, {"B:Row[1]:Out", "=From1"}},
                              third = {{"Row[2]:Out", "=NONE"}};
    // The first list is taken by value because the second is appended to it. Each call needs a map
    // name of its own, as the maps gather in one source.
    const auto build = [this](const std::string& map, std::vector<RuleOf> rules, const std::vector<RuleOf>& more) {
        rules.insert(rules.end(), more.begin(), more.end());
        shop_.Map(map, {{"From1", "A"}}, {{"Out", "Pair"}}, rules);
        return Build(map).findings;
    };
    EXPECT_EQ(build("Whole", first, second), Lines());
    // Row[1] has rules for A and B, but the rows without a number have one for A alone, so B is
    // lacking there.
    EXPECT_EQ(build("Lacking", {first[0]}, second), Lines({"M104 Lacking B:Row:Out"}));
    // Nothing is numbered here, and both rules without a number are reported. They are accepted
    // only beside numbered ones that leave them a row.
    EXPECT_EQ(build("Open", first, {}), Lines({"M101 Open A:Row:Out", "M101 Open B:Row:Out"}));
    // Row[1] and Row[2] both have rules of their own. That uses up the two rows of Pair, and
    // A:Row:Out has none left to stand for.
    EXPECT_EQ(build("Full", {first[0]}, {second[0], second[1], third[0]}), Lines({"M101 Full A:Row:Out"}));
}

TEST_F(Analyzer, WarnsOfFilesThatAreMissingOrWrittenTwice) {
    std::string same = "Out1.txt", none, device = "/dev/null";
    // Gives a function that edits a card before it is created. The card receives a pointer into
    // the string, not a copy, so the strings are locals of the test and stay until the map is
    // made.
    const auto in = [](std::string& file, uint16_t onSuccess) {
        return [&file, onSuccess](SourceCard& card) {
            card.lpszFileName = file.data();
            card.wMapSuccessAction = onSuccess;
        };
    };
    shop_.Map("Main", {{"From1", "A", in(none, OnSuccess::Keep)}},
              {{"Out1", "A", in(same, OnSuccess::Keep)},
               {"Out2", "A", in(same, OnSuccess::Keep)},
               {"Out3", "A", in(same, OnSuccess::Append)},
               {"Out4", "A", in(device, OnSuccess::Keep)},
               {"Out5", "A", in(device, OnSuccess::Keep)}},
              {{"Out1", "=From1"}, {"Out2", "=From1"}, {"Out3", "=From1"}, {"Out4", "=From1"}, {"Out5", "=From1"}});
    const Built built = Build("Main");
    // Out1 and Out2 write the same file, and the warning falls on the later one. Out3 appends to
    // it and is not reported, nor are Out4 and Out5, which share the null device.
    EXPECT_EQ(built.findings, Lines({"M204 Main From1", "M203 Main Out2"}));
    EXPECT_EQ(built.end, kBuiltWithWarnings);
}

TEST_F(Analyzer, FollowsMapsOfOtherSources) {
    const auto addFar = [](const OpenSource& source, const char* name, const char* rule) {
        const uint16_t map = source.AddMap(name);
        TestCard from{.name = "From", .type = "A Trade"}, to{.name = "To", .type = "A Trade"};
        CreateInputCard(source, map, from.Record());
        CreateOutputCard(source, map, to.Record());
        source.AddRule(map, "To", rule);
    };
    // Both sources have a Helper: the one here is sound, the one in other.qms names the unknown
    // Form. The one finding under Far shows that a call is looked up in the source of the calling
    // map, for otherwise Far would have reached the sound Helper.
    shop_.Map("Main", {{"From1", "A"}}, {{"Out", "Row"}}, {{"A:Out", "=Far(From1)"}, {"B:Out", "=Helper(From1)"}});
    shop_.Map("Helper", {{"Given", "A"}}, {{"Made", "A"}}, {{"Made", "=Given"}});
    EXPECT_NE(InsertMap(shop_.source, "Far", "other.qms"), 0);
    EXPECT_NE(InsertMap(shop_.source, "Lost", "other.qms"), 0);
    {
        const OpenSource other = OpenSource::Create(shop_.Path("other.qms"));
        addFar(other, "Far", "=Helper(From)");
        addFar(other, "Helper", "=Form");
        EXPECT_NE(InsertMap(other, "Lost", "trade.qms"), 0);  // each says that the other one has it
        EXPECT_EQ(SaveMapFile(other, "", kSourceInPlace), 1);
    }
    EXPECT_EQ(Build("Main").findings, Lines({"M1005 Far Helper"}));
    // The two sources refer to one another for Lost and neither has it. The search must end, and
    // does so with the number that a map missing from its own source gets.
    EXPECT_EQ(Build("Lost").findings, Lines({"M1004 Lost"}));
}

TEST_F(Analyzer, CircularCallsAreTold) {
    shop_.Map("Main", {{"From1", "A"}}, {{"Out", "A"}}, {{"Out", "=First(From1)"}});
    shop_.Map("First", {{"From1", "A"}}, {{"Out", "A"}}, {{"Out", "=Second(From1)"}});
    shop_.Map("Second", {{"From1", "A"}}, {{"Out", "A"}}, {{"Out", "=First(From1)"}});
    // Main calls into the circle without being part of it. The finding falls on the call that
    // closes it, Second calling First, and is told once.
    EXPECT_EQ(Build("Main").findings, Lines({"M106 Second Out First"}));
}

TEST_F(Analyzer, RequestsAreBuiltOneAfterTheOther) {
    shop_.Map("Right", {{"From1", "A"}}, {{"Out", "A"}}, {{"Out", "=From1"}});
    shop_.Map("Wrong", {{"From1", "A"}}, {{"Out", "A"}}, {{"Out", "=It"}});
    Save();
    // Zeroed, so that the fields left unset below are zero and not chance values.
    BuildRequestA requests[3] = {};
    const char* const maps[] = {"Right", "Wrong", "Right"};
    for (int i = 0; i < 3; ++i) {
        requests[i].nPlatform = kLinux;
        CopyText(requests[i].pMapFile, sizeof requests[i].pMapFile, Source());
        CopyText(requests[i].pMapName, sizeof requests[i].pMapName, std::string_view(maps[i]));
    }
    // The first request carries the open source as well as the path; the other two have the path
    // alone. Both ways must work within one call.
    requests[0].hmsf = shop_.source;
    // The call returns 1 although the second map fails: the outcome of a map stands in wRet of its
    // request, and a failure does not keep the next from being built.
    EXPECT_EQ(MultiMapAnalyzeA(nullptr, requests, 3, 1, 0, nullptr, nullptr), 1);
    EXPECT_EQ(requests[0].wRet, kBuilt);
    EXPECT_EQ(requests[1].wRet, kBuildFailed);
    EXPECT_EQ(requests[2].wRet, kBuilt);
    EXPECT_TRUE(FileExists(shop_.Path("Right.qmc")));

    // Somebody does not want to build the first map over a type tree that was not analysed, but the others.
    int questions = 0, window = 0;
    // Answers no to the first question and yes from the second on, so just the first request is
    // cancelled.
    SetQuestionHook([&questions](std::string_view, std::string_view, bool) { return ++questions > 1; });
    // The second run expects the same results for the last two requests as the first run, so old
    // values left in place would hide a request that was not built.
    for (BuildRequestA& request : requests) request.wRet = 0;
    EXPECT_EQ(MultiMapAnalyzeA(&window, requests, 3, 1, 0, nullptr, nullptr), 1);
    // The hook holds a reference to a local counter and must be gone before that counter is.
    SetQuestionHook({});
    EXPECT_EQ(requests[0].wRet, kBuildCancelled);
    EXPECT_EQ(requests[1].wRet, kBuildFailed);
    EXPECT_EQ(requests[2].wRet, kBuilt);
}

TEST_F(Analyzer, ApplianceMapsKeepToWhatItOffers) {
    shop_.Group("Checked", {{"A", 1, 1, "$ = \"a\""}, {"B", 1, 1, "PRESENT(A)"}});
    const uint16_t map = shop_.Map("Main", {{"From1", "Checked"}}, {{"Out", "A"}}, {{"Out", "=GETFILENAME(From1)"}});
    SetMapRuntime(shop_.source, map, 2);
    // At this runtime setting the card is reported twice, for a type whose parts have rules, and
    // the map rule once, for a function that is not offered. The findings of the card come before
    // those of the rule.
    EXPECT_EQ(Build("Main").findings, Lines({"M131 Main From1", "M138 Main From1", "M130 Main Out GETFILENAME"}));
}

TEST_F(Analyzer, MapsBuiltForTheApplianceTellWhichRulesTheyLose) {
    shop_.Group("Checked", {{"A", 1, 1, "$ = \"a\""}, {"B", 1, 1, "$ > \"b\""}});
    shop_.Map("Main", {{"From1", "Checked"}}, {{"Out", "A"}}, {{"Out", "=A:From1"}});
    EXPECT_EQ(Build("Main").findings, Lines());
    constexpr uint32_t kAppliance = 26;
    // The map is the same as in the build before and keeps its runtime setting; the platform alone
    // changes. The loss of rules is a warning here, so the build still ends with a result.
    const Built built = Build("Main", 0, 1, kAppliance);
    EXPECT_EQ(built.end, kBuiltWithWarnings);
    EXPECT_EQ(built.findings, Lines({"M207 Main From1"}));
}

TEST_F(Analyzer, MapsThatTheApplianceCompilesAreExported) {
    // With this runtime setting a build writes a type script and an XML document instead of a
    // compiled map, which is why out.qmc must be absent below. The script and its tree are named
    // after map and tree together, Main_trade.
    SetMapRuntime(shop_.source, shop_.Map("Main", {{"From1", "A"}}, {{"Out", "A"}}, {{"Out", "=Far(From1)"}}), 1);
    shop_.Map("Far", {{"From1", "A"}}, {{"Out", "A"}}, {{"Out", "=From1"}});
    const Built built = Build("Main");
    EXPECT_EQ(built.end, kBuilt) << built.report;
    const std::string script = ReadTextFile(shop_.Path("Main_trade.qts")).value_or("none");
    EXPECT_NE(script.find("<NEWTREE>Main_trade.qtt,[<ROOT>Trade,"), script.npos) << "as the cards have it: " << script;
    EXPECT_NE(script.find("<ITEM>Trade,A"), script.npos) << script;
    EXPECT_EQ(script.find("<GROUP>"), script.npos) << "only what the cards use";
    const std::string document = ReadTextFile(shop_.Path("Main.xml")).value_or("none");
    // Far is not the map that was asked for, but Main calls it, so it has to be in the same
    // document.
    EXPECT_NE(document.find("<Map name=\"Far\""), document.npos) << document;
    EXPECT_FALSE(FileExists(shop_.Path("Main_trade.qts~")));
    EXPECT_FALSE(FileExists(shop_.Path("out.qmc")));

    // A folder under the name of the temporary script keeps it from being opened. The results of
    // the first build are still there, so the comparison below shows that a failed export leaves
    // the document untouched.
    std::filesystem::create_directory(shop_.Path("Main_trade.qts~"));  // no script can be written
    EXPECT_EQ(Build("Main").findings, Lines({"M132 Main"}));
    EXPECT_EQ(ReadTextFile(shop_.Path("Main.xml")), document) << "the one before stays";
}

TEST_F(Analyzer, CallersMayCancel) {
    shop_.Map("Main", {{"From1", "A"}}, {{"Out", "A"}}, {{"Out", "=From1"}});
    Save();
    SetAnalyzerCallback([](const AnalyzerProgress*, void*) -> int32_t { return 0; }, nullptr);
    EXPECT_EQ(MapAnalyzeA(nullptr, Source().c_str(), "Main", 1, 0, kLinux, "", 0), kBuildCancelled);
    // A cancelled build still leaves an error file, and M100 comes first in it.
    EXPECT_TRUE(ReadTextFile(shop_.Path("Main.qme")).value_or("").starts_with("M100\t"));

    shop_.Item("Short", 0, 0, 3);
    shop_.Map("Warned", {{"From1", "A"}}, {{"Out", "Short"}}, {{"Out", "=\"four\""}});
    Save();
    // Goes on for progress and stops at a finding. The text "four" has 4 characters where Short
    // takes 3, so the cancel comes with a warning that alone would not have stopped the build, and
    // no compiled map may be left.
    SetAnalyzerCallback([](const AnalyzerProgress* progress, void*) -> int32_t { return !progress->finding; }, nullptr);
    EXPECT_EQ(MapAnalyzeA(nullptr, Source().c_str(), "Warned", 1, 0, kLinux, "", 0), kBuildCancelled);
    EXPECT_FALSE(FileExists(shop_.Path("Warned.qmc")));
}

TEST_F(Analyzer, TellsItsProgressForEachRule) {
    constexpr int kRules = 50;
    std::vector<RuleOf> rules;
    for (int i = 1; i <= kRules; ++i) rules.push_back({"A:Row[" + std::to_string(i) + "]:Out", "=From1"});
    shop_.Map("Main", {{"From1", "A"}}, {{"Out", "File"}}, rules);
    Save();
    int calls = 0;
    // Counts the calls without a finding. The data is an int here and not a Built, so this must
    // not be mixed with Listen.
    const auto count = [](const AnalyzerProgress* progress, void* data) -> int32_t {
        if (!progress->finding) ++*static_cast<int*>(data);
        return 1;
    };
    SetAnalyzerCallback(count, &calls);
    MapAnalyzeA(nullptr, Source().c_str(), "Main", 1, 0, kLinux, "", 0);
    // A lower bound, as the analyzer may report other steps than the 50 rules.
    EXPECT_GE(calls, kRules);
}

TEST_F(Analyzer, LongRulesNeedLittleStack) {
    // 131072 bytes for 1000 additions come to about 131 bytes for each, so a reader that calls
    // itself once per addition would run out of stack.
    constexpr size_t kLittle = size_t{128} << 10;
    std::string rule = "=From1";
    for (int i = 0; i < 1000; ++i) rule += "+\"x\"";
    shop_.Map("Main", {{"From1", "A"}}, {{"Out", "A"}}, {{"Out", rule}});
    Built built;
    const auto build = [&] {
        built = Build("Main");
        return 0;
    };
    // The build runs on the small stack of this thread. Join must come before built is read, since
    // the thread writes it through a reference.
    Thread::Start(build, {.stackSize = kLittle}).Join();
    EXPECT_EQ(built.end, kBuilt);
}

TEST_F(Analyzer, LooksAtThousandsOfRules) {
    constexpr int kMaps = 50, kParts = 40;
    std::vector<Workshop::Part> parts;
    std::vector<RuleOf> rules;
    for (int i = 0; i < kParts; ++i) {
        const std::string name = "Part" + std::to_string(i);
        shop_.Item(name);
        parts.push_back({name});
        // Forty rules of this kind in each of fifty maps make 2000 rules, each with two calls
        // nested in an IF.
        rules.push_back(
            {name + ":Out", "=IF(PRESENT(" + name + ":From1), UPPERCASE(" + name + ":From1) + \"x\", \"none\")"});
    }
    shop_.Group("Wide", parts);
    shop_.Group("Wides", {{"Wide", 0, 0}});
    std::vector<RuleOf> calls;
    for (int i = 0; i < kMaps; ++i) {
        const std::string name = "Map" + std::to_string(i);
        shop_.Map(name, {{"From1", "Wide"}}, {{"Out", "Wide"}}, rules);
        calls.push_back({"Wide[" + std::to_string(i + 1) + "]:Out", "=" + name + "(From1)"});
    }
    shop_.Map("Main", {{"From1", "Wide"}}, {{"Out", "Wides"}}, calls);
    // The fifty calls number Wide from 1 to 50, and this rule stands for the rows after them. It
    // calls a map that does not exist, the one fault planted here, so both findings counted below
    // come from it.
    shop_.source.AddRule(GetMapNumber(shop_.source, "Main"), "Wide:Out", "=Nowhere(From1)");
    EXPECT_EQ(Build("Main").findings.size(), 2u);
}

// ------------------------------------------------------------------------------------------------------- questions

TEST_F(Analyzer, TellsWhichMapsCanRunAlone) {
    // Makes a map with one input and one output card and returns its number. The target kind is
    // set on the record before the card is created from it.
    const auto add = [this](const std::string& name, const std::string& from, const std::string& to, uint8_t target) {
        const uint16_t map = shop_.source.AddMap(name);
        TestCard in{.name = "From1", .type = "A Trade", .file = from},
            out{.name = "Out", .type = "A Trade", .file = to};
        CreateInputCard(shop_.source, map, in.Record());
        out.record.byIOType = target;
        CreateOutputCard(shop_.source, map, out.Record());
        return map;
    };
    DeleteMap(shop_.source, add("Gone", "a", "b", 0));
    add("Called", "", "", 0);
    add("Files", "a", "b", 0);
    add("Thrown", "a", "", 113);
    SetMapRuntime(shop_.source, add("Small", "a", "b", 0), 1);
    Save();
    const auto names = [this](uint32_t flags) {
        // Starts at a value that no answer has, so a call that finds nothing must set it to 0 or
        // the loop would read past the names.
        uint16_t count = 99;
        // The names come as one block of rows of 34 characters, which the caller gives back with a
        // single BlockFree.
        char(*const found)[34] = GetExecutableMapNamesA(Source().c_str(), &count, flags);
        std::string all;
        for (uint16_t i = 0; i < count; ++i) all += std::string(found[i]) + " ";
        BlockFree(found);
        return all;
    };
    // Called has no files, and Gone was deleted. Thrown has no output file either but counts
    // because of its target kind.
    EXPECT_EQ(names(0), "Files Thrown Small ");
    EXPECT_EQ(names(kNoApplianceMaps), "Files Thrown ");
    EXPECT_EQ(names(kOnlyApplianceMaps), "Small ");
    // The two flags exclude each other's maps, so together they leave nothing; neither wins.
    EXPECT_EQ(names(kOnlyApplianceMaps | kNoApplianceMaps), "");
}

TEST_F(Analyzer, TellsWhatARuleNames) {
    const char* const rule = "=Make(UPPERCASE(A:Row:From1), Lost:From1, A:Row:From1)";
    shop_.Map("Main", {{"From1", "File"}}, {{"Out", "File"}}, {{"Row:Out", rule}});
    Save();
    RuleProperties* const wide = GetRulePropertiesA(nullptr, Source().c_str(), "Main", "Row:Out", rule);
    RulePropertiesA* const found = ConvertRulePropertiesA(wide);
    ASSERT_NE(found, nullptr);
    std::string all;
    for (uint32_t i = 0; i < found->count; ++i) {
        const auto& entry = found->entries[i];
        all += std::to_string(entry.wRPtype) + " " + entry.lpszName + " " + std::to_string(entry.htype) + "\n";
    }
    const std::string a = std::to_string(shop_.tree.At("A"));
    // Entries follow the text of the rule from left to right, and an object named twice is told
    // twice. The first number tells maps (2), functions (3) and objects (1) apart; the last is the
    // type, 0 for maps, functions and objects that are not found.
    EXPECT_EQ(all, "2 Make 0\n3 UPPERCASE 0\n1 A:Row:From1 " + a + "\n1 Lost:From1 0\n1 A:Row:From1 " + a + "\n");
    // The sum is 3 only if each call returns 1, so freeing null counts as a success too.
    EXPECT_EQ(FreeRulePropertiesA(found) + FreeRuleProperties(wide) + FreeRuleProperties(nullptr), 3);

    CardRuleList list = {};
    EXPECT_EQ(GetCardRuleList(ToUtf16(Source()).c_str(), u"Main", 7, 0, &list, 0), 1);
    ASSERT_EQ(list.count, 1u);
    EXPECT_EQ(list.entries[0].tag, 7u);
    EXPECT_EQ(list.entries[0].type, shop_.tree.At("Row"));
    EXPECT_EQ(list.entries[0].left.count, 1u);
    // Three objects and not five entries: this list leaves out the names Make and UPPERCASE.
    ASSERT_EQ(list.entries[0].right.count, 3u);
    EXPECT_EQ(list.entries[0].right.items[0].pathLength, 2u);
    EXPECT_EQ(ToUtf8(list.entries[0].right.items[0].lpszCard), "From1");
    EXPECT_EQ(ToUtf8(list.entries[0].right.items[0].lpszTree), shop_.Path("trade.qtt"));
    // An object that is not in the type still comes with its card and the tree of that card, so a
    // caller can show where it was looked for.
    const RuleObjectItem& lost = list.entries[0].right.items[1];
    EXPECT_EQ(ToUtf8(lost.lpszCard) + " " + ToUtf8(lost.lpszObject), "From1 Lost:From1");
    EXPECT_EQ(ToUtf8(lost.lpszTree), shop_.Path("trade.qtt"));
    EXPECT_EQ(FreeCardRuleList(&list), 1);
    EXPECT_EQ(GetCardRuleList(ToUtf16(Source()).c_str(), u"Main", 7, 1, &list, 0), 0);
}

TEST_F(Analyzer, TellsWhatRulesNameBesideCardsThatAreBroken) {
    std::string gone = "gone.qtt";
    const auto lose = [&gone](SourceCard& card) { card.lpszTreeName = gone.data(); };
    // A card without tree and type, as one that was just begun. TextView is used below because
    // such texts may be null.
    const auto begin = [](SourceCard& card) { card.lpszTreeName = card.lpszTypeName = nullptr; };
    const char *const sound = "=Make(A:From1, A:Lost, $)", *const broken = "=UPPERCASE(A:From1)";
    shop_.Map("Main", {{"Lost", "Row", lose}, {"From1", "Row"}, {"Strange", "Nothing"}, {"Begun", "", begin}},
              {{"Out", "File"}, {"Gone", "Row", lose}}, {{"Lots:Out", sound}, {"Row:Out", sound}, {"A:Gone", broken}});
    Save();
    const auto tell = [this](const char* object, const char* rule) {
        RuleProperties* const found = GetRulePropertiesA(nullptr, Source().c_str(), "Main", object, rule);
        std::string all;
        for (uint32_t i = 0; found && i < found->count; ++i) {
            const auto& entry = found->entries[i];
            const std::string tree = ToUtf8(TextView(entry.lpszTree));
            // Cuts the folder off, as it differs from run to run. Without a slash rfind gives
            // npos, and npos + 1 is 0, so the whole name stays.
            all += ToUtf8(TextView(entry.lpszName)) + " " + std::to_string(entry.htype) + " " +
                   tree.substr(tree.rfind('/') + 1) + "\n";
        }
        FreeRuleProperties(found);
        return all;
    };
    const std::string a = "A:From1 " + std::to_string(shop_.tree.At("A")) + " trade.qtt\n",
                      row = "$ " + std::to_string(shop_.tree.At("Row")) + " trade.qtt\n";
    // A:Lost has no type, as its tree cannot be found, but the tree name is told all the same. The
    // $ takes the type of the object that the rule is for, here Row.
    EXPECT_EQ(tell("Row:Out", sound), "Make 0 \n" + a + "A:Lost 0 gone.qtt\n" + row);
    EXPECT_EQ(tell("A:Gone", broken), "UPPERCASE 0 \n" + a);

    CardRuleList list = {};
    EXPECT_EQ(GetCardRuleList(ToUtf16(Source()).c_str(), u"Main", 0, 0, &list, 0), 1);
    ASSERT_EQ(list.count, 1u) << "Lots is nothing of the card";
    // Row:Out is the second rule of the map and still has number 0, so the rule for Lots is not
    // counted.
    EXPECT_EQ(list.entries[0].rule, 0u);
    FreeCardRuleList(&list);

    std::string object = "Row:Out", text = sound;
    const RuleRequestA request = {object.data(), text.data()};
    FunctionalMaps* const maps = GetFunctionalMapsA(Source().c_str(), "Main", &request, 1);
    ASSERT_NE(maps, nullptr);
    // The output card and one input card for each of the three arguments, even for the one whose
    // tree is gone.
    EXPECT_EQ(maps->entries[0].wCards, 4);
    EXPECT_EQ(ToUtf8(maps->entries[0].cards[1].strTreeName), "trade.qtt");
    FreeFunctionalMaps(maps);
}

TEST_F(Analyzer, ProposesMapsThatAreCalledAndMissing) {
    shop_.Map("Main", {{"From1", "File"}}, {{"Out", "File"}}, {{"Row:Out", "=Make(Row:From1, \"x\", Lost:From1)"}});
    Save();
    std::string object = "Row:Out", rule = "=Make(Row:From1, \"x\", Lost:From1)";
    const RuleRequestA request = {object.data(), rule.data()};
    FunctionalMaps* const maps = GetFunctionalMapsA(Source().c_str(), "Main", &request, 1);
    ASSERT_NE(maps, nullptr);
    const auto tell = [](const FunctionalMaps* record) {
        std::string all;
        for (size_t i = 0; i < record->entries[0].wCards; ++i) {
            const auto& card = record->entries[0].cards[i];
            all += ToUtf8(card.strCardName) + " " + ToUtf8(card.strTypeName) + " " +
                   std::to_string(record->entries[0].pbyStat[i]) + "\n";
        }
        return all + std::to_string(record->entries[0].byMapStat);
    };
    EXPECT_EQ(ToUtf8(maps->entries[0].lpszMap), "Make");
    // Card 0 is the output and takes the type of Row:Out. The literal "x" gives a card without a
    // type and status 1, the unknown Lost:From1 one with status 2, and the final 1 is the status
    // of the whole map.
    EXPECT_EQ(tell(maps), "Out Row Trade 0\nIn1 Row Trade 0\nIn2  1\nIn3  2\n1");

    // The original is freed before the copy is changed and read, so the copy must own its texts.
    FunctionalMaps* const copy = CopyFunctionalMaps(maps);
    EXPECT_EQ(FreeFunctionalMaps(maps), 1);
    // Replaces one text of a card. The record frees its texts as blocks, so the old one is
    // released and the new one must be a block as well. It has room for the closing zero: "Out"
    // takes (3 + 1) * 2 = 8 bytes.
    const auto set = [copy](size_t card, char16_t* FunctionalCardOf<char16_t>::*text, std::u16string value) {
        BlockFree(copy->entries[0].cards[card].*text);
        copy->entries[0].cards[card].*text =
            static_cast<char16_t*>(Block::CopyOf(value.c_str(), (value.size() + 1) * sizeof(char16_t)).Release());
    };
    set(2, &FunctionalCardOf<char16_t>::strTypeName, u"B Trade");
    set(1, &FunctionalCardOf<char16_t>::strCardName, u"Out");
    EXPECT_EQ(EvaluateFunctionalMaps(copy), 1);
    // The states are worked out anew from the edited texts. In2 has a type now and goes from 1 to
    // 0, while the second Out goes from 0 to 1; the first Out keeps its 0.
    EXPECT_EQ(tell(copy), "Out Row Trade 0\nOut Row Trade 1\nIn2 B Trade 0\nIn3  2\n1");
    EXPECT_NE(ToUtf8(copy->entries[0].lpszStat[1]).find("'Out' is duplicated"), std::string::npos);
    FunctionalMapsA* const narrow = ConvertFunctionalMapsA(copy);
    EXPECT_STREQ(narrow->entries[0].cards[2].strTypeName, "B Trade");
    EXPECT_EQ(FreeFunctionalMapsA(narrow) + FreeFunctionalMaps(copy), 2);
    EXPECT_EQ(GetFunctionalMapsA(Source().c_str(), "Missing", &request, 1), nullptr);
    rule = "=Make(Row:From1)";  // the map has another
    // Assigning to the string may move its text, so a new request takes the pointer again.
    const RuleRequestA unknown = {object.data(), rule.data()};
    EXPECT_EQ(GetFunctionalMapsA(Source().c_str(), "Main", &unknown, 1), nullptr);
}

TEST_F(Analyzer, ProposesTypesOfWhatOtherMapsGive) {
    const std::string text = "=Make(NONE, Known(Row:From1), Lost(Row:From1))";
    shop_.Map("Main", {{"From1", "File"}}, {{"Out", "File"}}, {{"Row:Out", text.c_str()}});
    shop_.Map("Known", {{"From1", "Row"}}, {{"Out", "B"}}, {});
    Save();
    std::string object = "Row:Out", rule = text;
    const RuleRequestA request = {object.data(), rule.data()};
    FunctionalMaps* const maps = GetFunctionalMapsA(Source().c_str(), "Main", &request, 1);
    ASSERT_NE(maps, nullptr);
    const auto* const cards = maps->entries[0].cards;
    // Inputs start at 1, after the output card. NONE gives no type, a call to Known gives the type
    // of that map's output, and a call to the missing Lost gives Row Trade, the type of its
    // argument and of Row:Out.
    EXPECT_EQ(ToUtf8(cards[1].strTypeName), "");
    EXPECT_EQ(ToUtf8(cards[2].strTypeName), "B Trade");
    EXPECT_EQ(ToUtf8(cards[3].strTypeName), "Row Trade");
    FreeFunctionalMaps(maps);
}

}  // namespace
}  // namespace weft::test
