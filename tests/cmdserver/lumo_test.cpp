// The program as a shell sees it.

#include "host/child_process.h"
#include "host/process.h"
#include "tests/maprun/run_folder.h"

namespace weft::test {
namespace {

class Lumo : public RunFolder {
  protected:
    struct Outcome {
        int status;
        std::string output;  ///< both streams
    };
    Outcome Start(std::vector<std::string> command) const {
        Outcome outcome{-1, {}};
        outcome.status = RunCommand(command, {.folder = folder.Path(), .output = &outcome.output}).value_or(-1);
        return outcome;
    }
    Outcome Lumos(std::vector<std::string> arguments) const {
        arguments.insert(arguments.begin(), WEFT_LUMO);
        return Start(arguments);
    }
    /// Enough to be busy for a while.
    void WriteManyOrders() const {
        std::string orders;
        for (int i = 0; i < 300'000; ++i) orders += "B" + std::to_string(i) + ",2,1.00\n";
        ASSERT_FALSE(WriteFileSafely(Path("many.txt"), orders));
    }
};

struct CallCase {
    std::vector<std::string> arguments;
    int status;
    const char* output;  ///< HERE stands for the folder
};

TEST_F(Lumo, EndsWithTheReturnCodeAndSaysWhatIsWrong) {
    Write("has blanks.txt", "A1,3,12.25\nA2,2,1.00\n");
    Write("bad.txt", "A1,x,1.00\n");
    Write("two bad.txt", "A1,x,1.00\nA2,1,1.00\nA3,y,1.00\n");
    std::string many;
    for (int line = 0; line < 9; ++line) many += "A1,2,ü\n";
    Write("many bad.txt", many);
    Write("more.txt", "Main -R0\n");
    Write("open.txt", "A1,123456,ü\nA2,1,1.00");
    Write("book.xlsx", "PK\x03\x04,x,1.00\nA1,x,1.00\n");
    const std::string sly = "'has blanks.txt' -OF1 'victim.txt'";  // the name of one file
    Write(sly, "A1,3,12.25\nA2,2,1.00\n");
    const CallCase calls[] = {
        {{"Main", "-R0"}, 0, ""},
        {{"Main", "-R0", "-IF1", sly}, 0, ""},
        {{"Main.qmc", "-R0", "-IF1", "has blanks.txt", "-OF1", "it's new.txt"}, 0, ""},
        {{"Main", "-R0", "-OASINK1", "-to 'nobody' -IF1 none.txt"}, 0, ""},  // all of it is the adapter's command
        {{"-R0", "@more.txt"}, 0, ""},
        {{"Main", "-R0", "-IE1S11UF1", "A1,3,12.25\n"}, 0, ""},
        {{"Main", "-IE1", "@A", "-R0"},
         28,
         "lumo: HERE/Main.qmc: An input card contains errors (28):\n"
         "  input card 1 byte 1: Order is not followed by its terminator: the data end there\n"},
        {{"Main", "-R0", "-IF1K'a=b.bak'"}, 0, ""},
        {{"Main", "-R0", "-OE1"},
         0,
         "lumo: HERE/Main.qmc: done, but output card 1: Its data are gone: nobody takes them from memory\n"},
        {{"Main", "-R0", "-OF1", "-odd name=x.txt"}, 0, ""},
        {{"Main", "-IF1", "bad.txt"},
         28,
         "lumo: HERE/Main.qmc: An input card contains errors (28):\n"
         "  bad.txt line 1: Order, Count 'x' is no number like 1234\n"},
        {{"Main", "-IE1", "data", "-OE1", "-IF1", "bad.txt", "-OF1", "."},  // the last option for a card counts
         28,
         "lumo: HERE/Main.qmc: An input card contains errors (28):\n"
         "  bad.txt line 1: Order, Count 'x' is no number like 1234\n"},
        {{"Main", "-IF1", "open.txt"},
         28,
         "lumo: HERE/Main.qmc: An input card contains errors (28):\n"
         "  open.txt line 1: Order, Count '123456' has more than 5 digits\n"
         "  open.txt line 1: Order, Amount 'ü' is no number like 1234.50\n"
         "  open.txt line 2: Order is not followed by its terminator: the data end there\n"
         "  Target.txt line 1: Invoice lacks Amount\n"},
        {{"Main", "-IF1", "many bad.txt"},  // the outputs' nine lines that lack the same do not count again
         28,
         "lumo: HERE/Main.qmc: An input card contains errors (28):\n"
         "  many bad.txt line 1: Order, Amount 'ü' is no number like 1234.50\n"
         "  many bad.txt line 2: Order, Amount 'ü' is no number like 1234.50\n"
         "  many bad.txt line 3: Order, Amount 'ü' is no number like 1234.50\n"
         "  many bad.txt line 4: Order, Amount 'ü' is no number like 1234.50\n"
         "  many bad.txt line 5: Order, Amount 'ü' is no number like 1234.50\n"
         "  and 4 more\n"},
        {{"Main", "-R0", "-F28", "-IF1", "bad.txt"},
         228,
         "lumo: HERE/Main.qmc: An input card contains errors (-28):\n"
         "  bad.txt line 1: Order, Count 'x' is no number like 1234\n"},
        {{"Main", "-R0", "-Z28", "-IF1", "many bad.txt"},
         0,
         "lumo: HERE/Main.qmc: done, but many bad.txt has 9 wrong records\n"},
        {{"Main", "-IF1", "book.xlsx"},
         28,
         "lumo: HERE/Main.qmc: An input card contains errors (28):\n"
         "  book.xlsx line 1: this is a spreadsheet's own file (.xlsx) or another ZIP file: save it as CSV\n"},
        {{"Main", "-R0", "-F28", "-U", "-IF1UF1", "bad.txt", "-OF1B"},  // which burst, and what was wrong in it
         14,
         "lumo: HERE/Main.qmc: One or more output cards are not valid (14): burst 1: An input card contains errors.\n"
         "  bad.txt line 1: Order, Count 'x' is no number like 1234\n"},
        {{"Main", "-R0", "-F", "-U", "-IF1UF1", "bad.txt", "-OF1B"},
         242,
         "lumo: HERE/Main.qmc: One or more output cards are not valid (-14): burst 1: An input card contains errors.\n"
         "  bad.txt line 1: Order, Count 'x' is no number like 1234\n"},
        {{"Main", "-R0", "-F28", "-U2", "-IF1UF1", "two bad.txt", "-OF1B", "given up.txt"},
         228,
         "lumo: HERE/Main.qmc: An input card contains errors (-28): burst 1: An input card contains errors.\n"
         "  two bad.txt line 1: Order, Count 'x' is no number like 1234\n"
         "  two bad.txt line 3: Order, Count 'y' is no number like 1234\n"},
        {{"Main", "-R0", "-IF1"}, 0, "lumo: HERE/Main.qmc: done, but input card 1: The option names no file\n"},
        {{"Main", "-IF1", "none.txt"},
         12,
         "lumo: HERE/Main.qmc: The source of an input card could not be opened (12): HERE/none.txt: No such file or "
         "directory\n"},
        {{"Main", "-R0", "-OF1", "none/new.txt"},
         9,
         "lumo: HERE/Main.qmc: The target of an output card could not be opened (9): HERE/none/new.txt: There is no "
         "folder HERE/none/\n"},
        {{"Main", "-R0", "Other"},
         3,
         "lumo: HERE/Other.qmc: The compiled map could not be opened (3): HERE/Other.qmc: No such file or directory\n"},
        {{"-R0", "-F", "-TI=none/x", "Main"},
         0,
         "lumo: HERE/Main.qmc: done, but -F -TI=none/x did nothing: Options stand behind their map\n"},
        {{"Main", "-1"}, 56, "lumo: The command line is wrong or names no map: 1 (56)\n"},
        {{"Main", "--version"},
         56,
         "lumo: The command line is wrong or names no map: --version must stand in front of the first map (56)\n"},
        {{"Main", "-prof=p.txt"},
         56,
         "lumo: The command line is wrong or names no map: -prof must stand in front of the first map (56)\n"},
        {{"Main", "-R0", "-IF1", "--help"},  // a file
         12,
         "lumo: HERE/Main.qmc: The source of an input card could not be opened (12): HERE/--help: No such file or "
         "directory\n"},
        {{"@none.txt"},
         56,
         "lumo: The command line is wrong or names no map: none.txt: No such file or directory (56)\n"},
        {{"@more.txt", "Main"},
         56,
         "lumo: The command line is wrong or names no map: @more.txt must be the last argument (56)\n"},
        {{"Main", "-R0", "-TI=none/x"}, 0, "lumo: HERE/Main.qmc: done, but HERE/none/x: No such file or directory\n"},
        {{"Main", "-R0", "-TI=Source.txt"}, 0, "lumo: HERE/Main.qmc: done, but HERE/Source.txt: File exists\n"},
        {{"Main", "-R0", "-AE=Source.txt"},
         53,
         "lumo: HERE/Main.qmc: The audit log could not be opened (53): HERE/Source.txt: File exists\n"},
        {{"Main", "-R0", "-OF2", "x"}, 0, "lumo: HERE/Main.qmc: done, but output card 2: The map has no such card\n"},
        {{"Main", "-R0", "-OF1", "a%20%C3%A4%TARGET%.txt"},
         0,
         "lumo: HERE/Main.qmc: done, but %TARGET%: no value is known for it, so it was used as it stands\n"},
        {{"-N=none.ini", "Main"}, 56, "lumo: The settings in HERE/none.ini cannot be read.\n"},
        {{"--version"}, 0, "Skyloom Weftmaker 8.2\n"},
        {{"Main", "-R0", "-IE1S9", "--version"},  // data
         28,
         "lumo: HERE/Main.qmc: An input card contains errors (28):\n"
         "  input card 1 byte 1: Order is not followed by its terminator: the data end there\n"},
        {{"Main", "-R0", "-IE1", "-12.5"},
         28,
         "lumo: HERE/Main.qmc: An input card contains errors (28):\n"
         "  input card 1 byte 1: Order is not followed by its terminator: the data end there\n"},
    };
    for (const CallCase& call : calls) {
        std::string output = call.output;
        for (size_t at; (at = output.find("HERE")) != output.npos;) output.replace(at, 4, folder.Path());
        const Outcome outcome = Lumos(call.arguments);
        EXPECT_EQ(outcome.status, call.status) << testing::PrintToString(call.arguments);
        EXPECT_EQ(outcome.output, output) << testing::PrintToString(call.arguments);
    }
    EXPECT_EQ(Read("it's new.txt"), kInvoices);
    EXPECT_FALSE(FileExists(Path("victim.txt")));
    EXPECT_FALSE(FileExists(Path("given up.txt")));
    EXPECT_EQ(Read("a=b.bak"), "A1,3,12.25\nA2,2,1.00\n");
    for (const std::vector<std::string>& arguments : {std::vector<std::string>(), {"-?"}, {"--help"}})
        EXPECT_TRUE(Lumos(arguments).output.starts_with("usage: lumo "));
    const std::string help = Lumos({"--help"}).output;
    for (const char option : std::string("ADFGIJOPRSTUVWYZ"))
        EXPECT_NE(help.find(std::string(" -") + option), help.npos) << option;
    EXPECT_EQ(Lumos({}).status, 56);
    EXPECT_TRUE(Lumos({"Main"}).output.starts_with(Path("Main.qmc") + ": done in "));
}

TEST_F(Lumo, NamesTheGroupsAroundWhatIsWrongHoweverLargeTheyAre) {
    Mill mill;
    mill.Text("Tag", 0, 4);
    mill.Row("Guest", {{"Tag"}});
    mill.Group("Party", {{"Guest", 0, 0}});
    mill.Group("Evening", {{"Party", 1, 1}});
    mill.Map("Main", {{"Source", "Evening"}}, {{"Target", "Party"}}, {{"Guest:Target", "=Guest:Party:Source"}});
    const Workshop::Result result = mill.TryCompile("Main");
    ASSERT_EQ(result.status, kCompiled) << result.object;
    Write("Guests.qmc", {result.file.begin(), result.file.end()});
    std::string guests = "Peter\n";
    for (int i = 0; i < 12'000; ++i) guests += "Ann\n";
    Write("Source.txt", guests);
    const Outcome outcome = Lumos({"Guests", "-R0"});
    EXPECT_NE(outcome.output.find("Source.txt line 1: Party, Guest, Tag 'Peter'"), std::string::npos) << outcome.output;
}

TEST_F(Lumo, NamesTextsThatAreNotWhole) {
    Mill mill;
    mill.Item("Name", kCharsetUtf8);
    mill.Item("Label", kCharsetLatin1);
    mill.Text("Tag", 0, 4);
    mill.Row("Person", {{"Name"}});
    mill.Row("Guest", {{"Label"}, {"Tag"}});
    mill.Group("People", {{"Person", 0, 0}});
    mill.Group("Guests", {{"Guest", 0, 0}});
    mill.Map("Main", {{"Source", "People"}}, {{"Target", "Guests"}}, {{"Guest:Target", "=Invite(Person:Source)"}});
    mill.Map("Invite", {{"From", "Person"}}, {{"To", "Guest"}}, {{"Label:To", "=Name:From"}, {"Tag:To", "=Name:From"}});
    const Workshop::Result result = mill.TryCompile("Main");
    ASSERT_EQ(result.status, kCompiled) << result.object;
    Write("People.qmc", {result.file.begin(), result.file.end()});
    Write("Source.txt", "Zoë\nŁuk\nPeter\nAnn\n");
    const std::string start = "lumo: " + Path("People.qmc") + ": done, but:\n";
    const std::string end = "\n  Target.txt line 3: Tag 'Peter' is cut to 4 bytes\n";
    const auto isTold = [&](const std::vector<std::string>& arguments, const std::string& loss) {
        const Outcome outcome = Lumos(arguments);
        EXPECT_EQ(outcome.status, 0);
        EXPECT_EQ(outcome.output, start + "  Target.txt line 2: Label 'Łuk' " + loss +
                                      " Ł, which LATIN1 lacks\n  Target.txt line 2: Tag 'Łuk' " + loss +
                                      " Ł, which LATIN1 lacks" + end);
    };
    isTold({"People", "-R0"}, "lost");
    EXPECT_EQ(Read("Target.txt"), "Zo\xEB,Zo\xEB\nuk,uk\nPeter,Pete\nAnn,Ann\n");
    isTold({"People", "-R0", "-S!"}, "has hex 1A in place of");
    const std::string substituted = "Zo\xEB,Zo\xEB\n\x1Auk,\x1Auk\nPeter,Pete\nAnn,Ann\n";
    EXPECT_EQ(Read("Target.txt"), substituted);

    // Whoever wants warnings to fail keeps the old target.
    for (const char* option : {"-F", "-F27"}) {
        const Outcome outcome = Lumos({"People", "-R0", option, "-OF1B", "-AE", "-TOS"});
        EXPECT_EQ(outcome.status, 256 - kMapOutContainsErrWarn) << option;
        EXPECT_TRUE(outcome.output.ends_with(end)) << outcome.output;
        EXPECT_EQ(Read("Target.txt"), substituted);
        const std::string loss = "Target.txt line 3: Tag 'Peter' is cut to 4 bytes";
        EXPECT_NE(Read("People.log").find("<Remark>" + loss + "</Remark>"), std::string::npos);
        EXPECT_NE(Read("People.qtr").find("Warning: " + loss + "\r\n"), std::string::npos);
    }
    EXPECT_EQ(Lumos({"People", "-R0", "-F14"}).status, 0);

    // What many records have in common is told once, and keeps no record from the short way.
    std::string many;
    for (int i = 0; i < 1000; ++i) many += "Peter\n";
    Write("Source.txt", many);
    EXPECT_TRUE(Lumos({"People", "-R0"}).output.ends_with("line 1: Tag 'Peter' is cut to 4 bytes\n  and 999 more\n"));
}

TEST_F(Lumo, TellsWhichRuleTakesLong) {
    Mill mill;
    mill.Item("Name", kCharsetUtf8);
    mill.Row("Person", {{"Name"}});
    mill.Group("People", {{"Person", 0, 0}});
    mill.Map("Main", {{"Source", "People"}}, {{"Target", "People"}},
             {{"Person:Target", "=Rank(Person:Source, Source)"}});
    mill.Map("Rank", {{"From", "Person"}, {"All", "People"}}, {{"To", "Person"}},
             {{"Name:To", "=NUMBERTOTEXT(COUNT(EXTRACT(Name:Person:All, Name:Person:All < Name:From)))"}});
    mill.Map("Pair", {{"Source", "People"}, {"Friends", "People"}}, {{"Paired", "People"}},
             {{"Person:Paired", "=IF(Name:Person:Source = Name:Person:Friends, Copy(Person:Source))"}});
    mill.Map("Copy", {{"From", "Person"}}, {{"To", "Person"}}, {{"Name:To", "=Name:From"}});
    for (const auto& [map, file] : {std::pair("Main", "Ranks.qmc"), std::pair("Pair", "Pairs.qmc")}) {
        const Workshop::Result result = mill.TryCompile(map);
        ASSERT_EQ(result.status, kCompiled) << result.object;
        Write(file, {result.file.begin(), result.file.end()});
    }
    std::string people;
    for (int i = 100; i < 500; ++i) people += "P" + std::to_string(i) + "\n";
    Write("Source.txt", people);
    Write("Friends.txt", people);
    EXPECT_EQ(Lumos({"Ranks", "-R0", "-F"}).output, "");
    for (const auto& [map, rule] : {
             std::pair("Ranks", "Name in map Rank goes through all of Person:All again for each Person"),
             std::pair("Pairs", "Person in map Pair goes through all of Person:Source again for each Person:Friends"),
         }) {
        const Outcome outcome = Start({"env", "WEFT_LONG_WALK=0", WEFT_LUMO, map, "-R0", "-F"});
        EXPECT_EQ(outcome.status, 0);  // nothing is wrong with the result
        EXPECT_EQ(outcome.output, Path(map) + ".qmc: the rule of " + rule +
                                      ": \"Large files\" in the guide shows forms that are quick\n");
    }
    EXPECT_TRUE(Read("Target.txt").ends_with("\n399\n"));
    EXPECT_EQ(Read("Paired.txt"), people);
}

TEST_F(Lumo, NamesCallsOfRulesThatFailed) {
    Mill mill;
    mill.Item("Text", kCharsetUtf8);
    mill.Row("Line", {{"Text"}});
    mill.Group("Lines", {{"Line", 0, 0}});
    mill.Map("Main", {{"Source", "Lines"}}, {{"Target", "Lines"}}, {{"Line:Target", "=Send(Line:Source)"}});
    mill.Map("Send", {{"From", "Line"}}, {{"To", "Line"}},
             {{"Text:To",
               "=IF(LEFT(Text:From, 1) = \"?\", VALID(PUT(\"FILE\", \"none/\" + Text:From, \"x\"), \"asked\"), "
               "IF(LEFT(Text:From, 1) = \"!\", RUN(\"./\" + Text:From + \"/Missing\", \"-IE1 x\"), "
               "\"sent\" + PUT(\"FILE\", \"none/x\", Text:From) + RUN(\"Missing\", \"-IE1 x -OE1\")))"}});
    const Workshop::Result result = mill.TryCompile("Main");
    ASSERT_EQ(result.status, kCompiled) << result.object;
    Write("Calls.qmc", {result.file.begin(), result.file.end()});

    Write("Source.txt", "?a\n");
    EXPECT_EQ(Lumos({"Calls", "-R0", "-IF1X"}).output, "");  // the rule asks, and has dealt with it
    EXPECT_FALSE(FileExists(Path("Source.txt")));

    Write("Source.txt", "!/../a\n");
    const Outcome refused = Lumos({"Calls", "-R0", "-IF1X"});
    EXPECT_EQ(refused.status, 0);
    EXPECT_NE(refused.output.find("RUN Missing failed: ./!/../a/Missing: a value in it leads out of its folder"),
              std::string::npos)
        << refused.output;
    EXPECT_EQ(Read("Source.txt"), "!/../a\n");  // nobody knows what the map would have done with it

    Write("Source.txt", "a\nb\n?c\n");
    const Outcome outcome = Lumos({"Calls", "-R0", "-IF1X", "-TO"});
    EXPECT_EQ(outcome.status, 0);
    EXPECT_EQ(outcome.output, "lumo: " + Path("Calls.qmc") +
                                  ": done, but:\n"
                                  "  PUT failed 2 times: none/x: There is no folder none/\n"
                                  "  RUN Missing failed 2 times: The compiled map could not be opened: " +
                                  Path("Missing.qmc") + "\n  " + Path("Source.txt") +
                                  " stays: not all that was sent has arrived\n");
    EXPECT_EQ(Read("Target.txt"), "sent3\nsent3\nasked\n");
    EXPECT_EQ(Read("Source.txt"), "a\nb\n?c\n");
    const std::string trace = Read("Calls.qtr");
    EXPECT_NE(trace.find("Exit call failed: none/x: There is no folder none/ (-99999)"), std::string::npos);
    Write("Target.txt", "old");
    EXPECT_EQ(Lumos({"Calls", "-R0", "-F", "-OF1B"}).status, 256 - kMapOutContainsErrWarn);
    EXPECT_EQ(Read("Target.txt"), "old");
}

TEST_F(Lumo, RemovesASourceOnlyWhenAllOfItIsSafe) {
    Mill mill;
    mill.Item("Line", kCharsetUtf8);
    mill.Control("Line", kControlTerminator, "<LF>");
    mill.Group("Lines", {{"Line", 0, 0}});
    const auto make = [&](const std::string& name, const std::string& rule) {
        mill.Map(name, {{"Source", "Lines"}}, {{"Target", "Lines"}}, {{"Line:Target", rule}});
        const Workshop::Result result = mill.TryCompile(name);
        ASSERT_EQ(result.status, kCompiled) << result.object;
        Write(name + ".qmc", {result.file.begin(), result.file.end()});
    };
    make("Copy", "=Line:Source");
    make("Call", "=RUN(\"Copy\", \"-IF1X Source.txt -OE1\")");
    make("Fail", "=RUN(\"Copy\", \"-IF1X Source.txt -OE1\") + FAIL(\"no\")");
    make("Give", "=RUN(\"Copy\", ECHOIN(1, Line:Source) + \" -OE1\")");  // a line without its end
    Write("one.txt", "1\n");
    const struct {
        std::vector<std::string> arguments;
        std::string source;
        int status;
        bool stays;
        std::string target;
    } cases[] = {
        {{"Copy", "-IF1X"}, "a\nb\n", 0, false, "a\nb\n"},
        {{"Copy", "-IF1X"}, "a\nb", 256 - kMapInputNoConsumed, true, "old\n"},
        {{"Copy", "-IF1UF1X"}, "a\nb", 256 - kMapInputNoConsumed, true, "old\n"},
        {{"Copy", "-IF1"}, "a\nb", kMapInputNoConsumed, true, "a\n"},
        {{"Copy", "-IF1X"}, "a\n \x1A", kMapInputNoConsumed, false, "a\n"},
        {{"Copy", "-IF1X", "-OE1"}, "a\n", 0, true, "old\n"},
        {{"Call", "-IF1", "one.txt"}, "a\n", 0, false, "a\n\n"},
        {{"Fail", "-IF1", "one.txt"}, "a\n", kMapFailFunction, true, "old\n"},
        {{"Give", "-IF1X"}, "a\n", 0, true, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.arguments[0] + " " + c.arguments[1] + " " + c.source);
        Write("Source.txt", c.source);
        Write("Target.txt", "old\n");
        std::vector<std::string> arguments = c.arguments;
        arguments.push_back("-R0");
        EXPECT_EQ(Lumos(arguments).status, c.status);
        EXPECT_EQ(FileExists(Path("Source.txt")), c.stays);
        EXPECT_EQ(Read("Target.txt"), c.target);
    }
}

TEST_F(Lumo, SaysWhereAQuoteWasOpenedAndWhatIsLeftUnread) {
    Mill mill;
    mill.Item("Id");
    mill.Item("Note", kCharsetUtf8);
    mill.Control("Note", kControlInitiator, "\"");
    mill.Control("Note", kControlTerminator, "\"");
    mill.Row("Order", {{"Id"}, {"Note"}});
    mill.Group("Orders", {{"Order", 0, 0}});
    mill.Item("Line", kCharsetUtf8);
    mill.Control("Line", kControlTerminator, "<LF>");
    mill.Group("Lines", {{"Line", 0, 0}});
    mill.Group("Ended", {{"Line", 1, 1}, {"Order", 1, 1}});
    for (const char* segment : {"LIN", "QTY"}) {
        mill.Item(segment, kCharsetUtf8);
        mill.Control(segment, kControlInitiator, std::string(segment) + "+");
        mill.Control(segment, kControlTerminator, "'");
    }
    mill.Group("Position", {{"LIN", 1, 1}, {"QTY", 1, 1}});
    mill.Group("Message", {{"Position", 0, 0}});
    const auto make = [&](const std::string& type, const std::string& rule) {
        mill.Map("Read" + type, {{"Source", type}}, {{"Target", "Lines"}}, {{"Line:Target", rule}});
        const Workshop::Result result = mill.TryCompile("Read" + type);
        ASSERT_EQ(result.status, kCompiled) << result.object;
        Write("Quotes.qmc", {result.file.begin(), result.file.end()});
    };
    const std::string start = "lumo: " + Path("Quotes.qmc") + ": ";
    make("Orders", "=Note:Order:Source");
    Write("Source.txt", "A,\"fine,\n\"\nB,\"open\nC,\"good\"\nD,\"good\"\n");
    EXPECT_EQ(Lumos({"Quotes", "-R0"}).output, start +
                                                   "An input card contains errors (28):\n  Source.txt line 3: Order, "
                                                   "the \" before 'open' is closed only in the next line\n"
                                                   "  Target.txt line 1: Line 'fine,<LF>' holds the delimiter <LF>\n");
    Write("Source.txt", "A,\"fine\"\nB,\"open\nC,good\n");
    EXPECT_EQ(Lumos({"Quotes", "-R0"}).output, start +
                                                   "An input card contains errors (28):\n  Source.txt line 2: Order, "
                                                   "the \" before 'open' is never closed\n");
    Write("Source.txt", "A,\"fine\"\nB,\"open,\"two\nlines\"\nC,\"good\"\nD,\"bad\"ly\"\nE,bad\n");
    EXPECT_EQ(
        Lumos({"Quotes", "-R0"}).output,
        start +
            "An input card contains errors (28):\n"
            "  Source.txt line 2: Order, a \" is missing or one too many: 'open,' ends with one, but 'two' follows\n"
            "  Source.txt line 5: Order, a \" is missing or one too many: 'bad' ends with one, but 'ly\"' follows\n"
            "  Source.txt line 6: Order, 'bad' is no Note\n");
    make("Lines", "=Line:Source");
    Write("Source.txt", "Zoë\nZo\xEB\nAnn\n");
    EXPECT_EQ(
        Lumos({"Quotes", "-R0"}).output,
        start +
            "The input is valid, but unknown data follow it (21):\n  Source.txt line 2: 'Zo<EB>' fits nowhere, as "
            "it is no UTF-8; it is not read, nor what follows\n");
    make("Ended", "=Line:Source");
    Write("Source.txt", "Ann\n");
    EXPECT_EQ(Lumos({"Quotes", "-R0"}).output,
              start +
                  "The data of one or more input cards are not valid (8):\n  Source.txt line 2: Order is missing: "
                  "the data end there\n");
    make("Message", "=LIN:Position:Source");
    Write("Source.txt", "LIN+1'QTY+5'LIN+2'FTX+new'QTY+7'");
    EXPECT_EQ(Lumos({"Quotes", "-R0"}).output,
              start +
                  "The input is valid, but unknown data follow it (21):\n  Source.txt byte 13: "
                  "'LIN+2'FTX+new'QTY+7'' fits nowhere, as QTY is missing before 'FTX+new'QTY+7''; it is not read, "
                  "nor what follows\n");
    Write("Source.txt", "LIN+1'QTY+5'\rLIN+2'\r");
    EXPECT_NE(Lumos({"Quotes", "-R0"}).output.find("Source.txt line 1: '"), std::string::npos);
    Write("Source.txt", std::string("LIN+1'QTY+5'\0\0\0\n\0\0\0\0\0\0\0\0", 24));
    EXPECT_NE(Lumos({"Quotes", "-R0"}).output.find("Source.txt byte 13: '"), std::string::npos);
}

TEST_F(Lumo, SaysWhatTheTypeTreeSaysOfABrokenRule) {
    Mill mill;
    mill.Number("Count", 5);
    mill.Row("Order", {{"Count", 1, 1, "ONERROR(Count > 5, \"zu klein für <uns>\")"}});
    mill.Group("Orders", {{"Order", 0, 0}});
    const uint16_t map = mill.Map("Main", {{"Source", "Orders"}}, {{"Target", "Orders"}}, {{"Target", "=Source"}});
    mill.source.AddAudit(map, "Count:Order:Source");
    const Workshop::Result result = mill.TryCompile("Main");
    ASSERT_EQ(result.status, kCompiled) << result.object;
    Write("Rule.qmc", {result.file.begin(), result.file.end()});
    Write("Source.txt", "7\n3\n");
    EXPECT_EQ(Lumos({"Rule", "-AED"}).output,
              "lumo: " + Path("Rule.qmc") +
                  ": An input card contains errors (28):\n  Source.txt line 2: Order, Count '3' breaks the rule that "
                  "the type tree has for it: zu klein für <uns>\n");
    EXPECT_NE(Read("Rule.log").find("<User>zu klein für &lt;uns&gt;</User>"), std::string::npos) << Read("Rule.log");
}

TEST_F(Lumo, NamesTheFileThatIsTooLarge) {
    ASSERT_EQ(Start({"truncate", "-s", "5G", "large.txt"}).status, 0);
    EXPECT_EQ(Lumos({"Main", "-IF1", "large.txt"}).output,
              "lumo: " + Path("Main.qmc") +
                  ": The source of an input card could not be opened (12): " + Path("large.txt") +
                  ": A card of more than 4 GB needs bursts, as -IF1UF1000 has them: see bursts.md\n");
}

TEST_F(Lumo, TellsThatNamesCountFromTheMapsFolder) {
    ASSERT_EQ(Start({"mkdir", "work"}).status, 0);
    Write("work/one.txt", "A\n");
    const Outcome outcome = Start({"sh", "-c", "cd work && \"$0\" ../Main -IF1 one.txt", WEFT_LUMO});
    EXPECT_EQ(outcome.status, 12);
    EXPECT_NE(outcome.output.find("map's folder: write " + Path("work/one.txt") + "\n"), std::string::npos)
        << outcome.output;
}

TEST_F(Lumo, ReadsWhatComesThroughAPipe) {
    WriteManyOrders();
    ASSERT_EQ(Lumos({"Main", "-IF1", "many.txt", "-R0"}).status, 0);
    const std::string whole = Read("Target.txt");
    for (const char* source : {"-IF1", "-IF1UF1000"}) {
        const Outcome outcome =
            Start({"bash", "-c", "cat many.txt | \"$@\"", "bash", WEFT_LUMO, "Main", "-R0", source, "/dev/stdin"});
        EXPECT_EQ(outcome.status, 0) << outcome.output;
        EXPECT_TRUE(Read("Target.txt") == whole) << source;
    }
}

TEST_F(Lumo, WritesThroughAPipeWhatItWritesToAFile) {
    Mill mill;
    mill.Text("Id", 1, 12);
    mill.Row("Row", {{"Id"}});
    mill.Group("Rows", {{"Row", 0, 0}});
    mill.Map("Main", {{"Source", "Rows", [](auto& card) { card.bIntegralMode = 1; }}}, {{"Target", "Rows"}},
             {{"Row:Target", "=Copy(Row:Source)"}});
    mill.Map("Copy", {{"One", "Row"}}, {{"Made", "Row"}}, {{"Id:Made", "=Id:One"}});
    const std::vector<uint8_t> map = mill.TryCompile("Main").file;
    Write("Main.qmc", {map.begin(), map.end()});

    // No row ends for so long that the card, which was cut in slices, is read again as a whole.
    std::string rows;
    for (int i = 0; i < 300'000; ++i) rows += "row " + std::to_string(i) + "\n";
    Write("Source.txt", rows + std::string(3'000'000, 'x'));
    const int status = Lumos({"Main", "-R0"}).status;
    const char* const pipe = "\"$@\" | cat >piped.txt; exit ${PIPESTATUS[0]}";
    const Outcome outcome = Start({"bash", "-c", pipe, "bash", WEFT_LUMO, "Main", "-OF1", "/dev/stdout", "-R0"});
    EXPECT_EQ(outcome.status, status) << outcome.output;
    EXPECT_TRUE(Read("Target.txt") == rows);
    EXPECT_TRUE(Read("piped.txt") == rows);
}

TEST_F(Lumo, LooksBackAtWhatAStreamGot) {
    Mill mill;
    mill.Text("Id", 1, 12);
    mill.Row("Row", {{"Id"}});
    mill.Group("Rows", {{"Row", 0, 0}});
    mill.Map("Main", {{"Source", "Rows"}}, {{"Target", "Rows"}},
             {{"Row:Target", "=Row:Source"}, {"Row[LAST]:Target", "=Row[1]:Target"}});
    const std::vector<uint8_t> map = mill.TryCompile("Main").file;
    Write("Main.qmc", {map.begin(), map.end()});
    std::string rows;
    for (int i = 0; i < 300'000; ++i) rows += "row " + std::to_string(i) + "\n";
    Write("Source.txt", rows);
    for (const char* command :
         {"\"$@\" -OF1 /dev/null", "\"$@\" -OF1 /dev/stdout | cat >new.txt; exit ${PIPESTATUS[0]}",
          "\"$@\" -OF1 /dev/fd/3 3>>new.txt"}) {
        Write("new.txt", "");
        const Outcome outcome = Start({"bash", "-c", command, "bash", WEFT_LUMO, "Main", "-R0"});
        EXPECT_EQ(outcome.status, 0) << command << outcome.output;
        EXPECT_TRUE(Read("new.txt") == (std::string(command).ends_with("null") ? "" : rows + "row 0\n")) << command;
    }

    // Others need no room for what it got.
    mill.Map("Plain", {{"Source", "Rows"}}, {{"Target", "Rows"}}, {{"Row:Target", "=Row:Source"}});
    const std::vector<uint8_t> plain = mill.TryCompile("Plain").file;
    Write("Plain.qmc", {plain.begin(), plain.end()});
    const char* const inLittleRoom = "trap '' XFSZ; ulimit -f 1000; \"$@\" -OF1 /dev/null";
    const Outcome outcome = Start({"bash", "-c", inLittleRoom, "bash", WEFT_LUMO, "Plain", "-R0"});
    EXPECT_EQ(outcome.status, 0) << outcome.output;
}

TEST_F(Lumo, LeavesWhatStandsInAFileThatTheShellAddsTo) {
    Write("log.txt", "before\n");
    Start({"bash", "-c", "\"$@\" >>log.txt", "bash", WEFT_LUMO, "Main", "-TI=/dev/stdout"});
    const std::string log = Read("log.txt");
    EXPECT_TRUE(log.starts_with("before\n") && log.find("Id Trade") != log.npos) << log;
}

TEST_F(Lumo, KeepsPasswordsOutOfTheListOfProcesses) {
    ASSERT_EQ(Start({"mkfifo", "pipe"}).status, 0);
    const std::string pipeName = Path("pipe"), sink = "-url http://me:secret@there/";
    ChildProcess lumo({WEFT_LUMO, Path("Main"), "-R0", "-IF1", pipeName, "-OASINK1", sink}, {.sharesStreams = true});
    const File pipe(pipeName, FileMode::Append);  // waits until it is read
    const std::string shown = ReadTextFile("/proc/" + std::to_string(lumo.Id()) + "/cmdline").value_or("");
    EXPECT_NE(shown.find("-url http://me:***@there/"), shown.npos) << shown;
}

/// The folder belongs to root, the file in it is everyone's.
TEST_F(Lumo, KeepsTheOldTargetInAFolderThatMayNotBeWritten) {
    if (UserName() != "root") GTEST_SKIP() << "needs root";
    Write("Target.txt", "old\n");
    Write("bad.txt", "A1,x,1.00\n");
    std::filesystem::permissions(Path("Target.txt"), std::filesystem::perms(0666));
    const auto run = [&](const std::string& options) {
        return Start({"setpriv", "--reuid=65534", "--regid=65534", "--clear-groups", "sh", "-c",
                      std::string(WEFT_LUMO) + " Main -R0 -WM " + options});
    };
    EXPECT_EQ(run("-F28 -OF1B -IF1 bad.txt").status, 228);
    EXPECT_EQ(Read("Target.txt"), "old\n");
    const Outcome outcome = run("-OF1B");
    EXPECT_EQ(outcome.status, 0) << outcome.output;
    EXPECT_EQ(Read("Target.txt"), kInvoices);
}

/// As partners upload them: their files, in a folder of ours. Who may write the folder may delete.
/// The results go where he sees nothing.
TEST_F(Lumo, DeletesSourcesOfOthers) {
    if (UserName() != "root") GTEST_SKIP() << "needs root";
    std::filesystem::permissions(folder.Path(), std::filesystem::perms(0777));
    ASSERT_FALSE(CreateFolder(Path("drop")));
    std::filesystem::permissions(Path("drop"), std::filesystem::perms(0733));
    for (const auto& [mode, stays] : {std::pair(0644, false), {0444, true}}) {
        Write("theirs.txt", "A1,3,12.25\n");
        std::filesystem::permissions(Path("theirs.txt"), std::filesystem::perms(mode));
        const Outcome outcome = Start({"setpriv", "--reuid=65534", "--regid=65534", "--clear-groups", WEFT_LUMO, "Main",
                                       "-R0", "-WM", "-IF1X", "theirs.txt", "-OF1", "drop/new.txt"});
        EXPECT_EQ(outcome.status, 0) << outcome.output;
        EXPECT_EQ(FileExists(Path("theirs.txt")), stays) << outcome.output;
        EXPECT_EQ(outcome.output.find("Permission denied") != std::string::npos, stays) << outcome.output;
        RemoveFile(Path("drop/new.txt"));
    }
}

TEST_F(Lumo, LeavesTheOldTargetWhenItIsKilled) {
    WriteManyOrders();
    ASSERT_EQ(Lumos({"Main", "-IF1", "many.txt", "-R0"}).status, 0);
    const std::string whole = Read("Target.txt");
    const std::string old(1'000'000, 'o');
    int killed = 0;
    for (const char* seconds : {"0.005", "0.02", "0.05", "0.1", "0.15", "0.2", "0.25", "0.3", "0.4", "0.5"}) {
        Write("Target.txt", old);
        const int status = Start({"timeout", "-s", "KILL", seconds, WEFT_LUMO, "Main", "-IF1", "many.txt"}).status;
        const std::string left = Read("Target.txt");
        EXPECT_TRUE(left == old || left == whole) << seconds << " " << status << " " << left.size();
        killed += status != 0;
    }
    EXPECT_GT(killed, 0);
}

TEST_F(Lumo, TellsThatAKilledRunHasSentBursts) {
    constexpr const char* kKillsWithTheSecondBurst = "cat >> got; test $(wc -l < got) = 1 || kill -9 $PPID";
    Write("two.txt", "A1,3,12.25\nA2,1,2.00\n");
    Write("send.sh", kKillsWithTheSecondBurst);
    EXPECT_NE(Lumos({"Main", "-IF1XUF1", "two.txt", "-OABATCH1PB", "-cmd \"sh send.sh\""}).status, 0);
    const std::string output = Lumos({"Main", "-IF1XUF1", "two.txt"}).output;
    EXPECT_NE(output.find("A run was killed while it sent"), output.npos) << output;
}

TEST_F(Lumo, LeavesNothingWhenItIsKilledWhileItWrites) {
    WriteManyOrders();
    Write("Target.txt", "old\n");
    const std::vector<std::string> before = Names();
    const std::vector<std::string> run = {
        "bash", "-c", "ulimit -f 10; exec \"$@\"", "bash", WEFT_LUMO, "Main", "-WM", "-IF1", "many.txt"};
    EXPECT_NE(Start(run).status, 0);
    EXPECT_EQ(Names(), before);
}

TEST_F(Lumo, KeepsDataFromCommandingTheTerminal) {
    Write("Main.qmc", CompiledField("=FAIL(Source)", 1, 100));
    Write("Source.txt",
          "a\x1B[2J\x07\xC2\x9B"
          "b\xC3\xA9\tc");
    const std::string output = Lumos({"Main"}).output;
    EXPECT_NE(output.find("a?[2J??b\xC3\xA9\tc"), output.npos) << output;
}

TEST_F(Lumo, StopsCleanlyWhenInterrupted) {
    WriteManyOrders();
    Write("Target.txt", "old\n");
    const std::vector<std::string> before = Names();
    constexpr const char* kInterruptOnceItWorks =
        "\"$@\" & until compgen -G Main.I* >/dev/null || ! kill -0 $!; do sleep 0.01; done; kill -INT $!; wait $!";
    const Outcome outcome = Start(
        {"bash", "-c", kInterruptOnceItWorks, "bash", WEFT_LUMO, "Main", "-IF1", "many.txt", "-W", "-P2:2", "Main"});
    EXPECT_EQ(outcome.status, 1);
    EXPECT_EQ(outcome.output, "lumo: " + Path("Main.qmc") + ": The run was cancelled (1)\n");
    EXPECT_EQ(Names(), before);
    EXPECT_EQ(Read("Target.txt"), "old\n");
}

TEST_F(Lumo, LosesNothingOnAFullDisk) {
    WriteManyOrders();
    Write("Target.txt", "old\n");
    const std::vector<std::string> before = Names();
    const Outcome outcome =
        Start({"bash", "-c", "ulimit -f 10; exec \"$@\"", "bash", WEFT_LUMO, "Main", "-WM", "-IF1", "many.txt"});
    EXPECT_EQ(outcome.status, kMapDiskWriteError);
    EXPECT_EQ(outcome.output, "lumo: " + Path("Main.qmc") +
                                  ": A file could not be written (16): " + Path("Target.txt") + ": File too large\n");
    EXPECT_EQ(Names(), before);
    EXPECT_EQ(Read("Target.txt"), "old\n");
}

#ifndef __SANITIZE_ADDRESS__  // wants to be the first library itself
/// A disk may say that it is full only when data are to reach it.
TEST_F(Lumo, ReplacesAllTargetsOrNone) {
    Mill mill;
    mill.Text("Id", 1, 12);
    mill.Row("Line", {{"Id"}});
    mill.Map("Main", {{"Source", "Line"}}, {{"First", "Line"}, {"Second", "Line"}},
             {{"Id:First", "=Id:Source"}, {"Id:Second", "=Id:Source"}});
    const Workshop::Result result = mill.TryCompile("Main");
    ASSERT_EQ(result.status, kCompiled) << result.object;
    Write("Two.qmc", {result.file.begin(), result.file.end()});
    Write("Source.txt", "new\n");
    for (const char* target : {"a.txt", "b.txt"}) Write(target, "old\n");
    const std::vector<std::string> before = Names();
    const Outcome outcome = Start({"env", "LD_PRELOAD=" WEFT_FLUSH_LOG, "FLUSH_FAILS=2", WEFT_LUMO, "Two", "-IF1",
                                   "Source.txt", "-OF1B", "a.txt", "-OF2B", "b.txt"});
    EXPECT_EQ(outcome.status, kMapOutputAdptFail);
    EXPECT_TRUE(outcome.output.ends_with(Path("b.txt") + ": No space left on device\n")) << outcome.output;
    EXPECT_EQ(Names(), before);
    for (const char* target : {"a.txt", "b.txt"}) EXPECT_EQ(Read(target), "old\n");
}
#endif

/// Where long names are not possible, a run's own files must not replace those of others.
TEST_F(Lumo, LeavesFilesWithShortNamesAlone) {
    Write("O0100001.tmp", "somebody's\n");
    EXPECT_EQ(Start({"env", "VRX_USE83SHADOWFILES=true", WEFT_LUMO, "Main", "-R0"}).status, 0);
    EXPECT_EQ(Read("O0100001.tmp"), "somebody's\n");
    EXPECT_EQ(Read("Target.txt"), kInvoices);
    EXPECT_EQ(Names().size(), 4u);
}

TEST_F(Lumo, FollowsItsSettings) {
    Write("vrx.ini", "[Execution]\nUseRunQuilMap=3\nResourceCfgFile=" + Path("names.txt") + "\n");
    Write("names.txt", "OUT=" + Path("named.txt") + "\n");
    Write("profile.txt",
          "FON=1\nTON=1\nFVAL=65535\nTVAL=65535\nFSON=1\nTSON=1\nDLM=0\nOUT=" + Path("profile.out") + "\n");
    const std::vector<std::string> arguments = {
        "-prof=" + Path("profile.txt"), "-N=" + Path("vrx.ini"), "Main", "-R0", "-J", "-AE", "-OF1", "%OUT%"};
    EXPECT_EQ(Lumos(arguments).output, "");
    EXPECT_EQ(Read("named.txt"), kInvoices);
    Write("wrong.ini", "[Connections Manager]\nShareConnectionThreads=4\n");
    const Outcome outcome = Lumos({"-N=" + Path("wrong.ini"), "Main", "-IABATCH1", "-cmd true"});
    EXPECT_NE(outcome.output.find("ShareConnectionThreads setting is invalid"), std::string::npos) << outcome.output;
    EXPECT_EQ(Read("Main.qmc.res"), "return = 0");
    EXPECT_NE(Read("Main.log").find("<TargetReport   card=\"1\"   adapter=\"File\"   bytes=\"17\""), std::string::npos);
    const std::string profile = Read("profile.out");
    EXPECT_EQ(profile.find("Map Profiler Results"), 0u);
    for (const char* line : {"\nMAP_NAME ", "\nTYPE_NAME "}) EXPECT_NE(profile.find(line), profile.npos) << profile;
}

}  // namespace
}  // namespace weft::test
