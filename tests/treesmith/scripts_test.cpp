// Scripts and the trees that they make, by what the type-tree store writes of them.

#include <filesystem>

#include "tests/treesmith/run_script.h"

namespace weft::test {
namespace {

// Serves both as input and as the expected export, so the file must be spelled just as the store
// writes it, with the same order, defaults and tree name.
std::string Everything() {
    return ReadTextFile(WEFT_TESTS "/treesmith/everything.qts").value();
}

// Splits at line feeds and drops what follows the last one: "a\nb" gives just "a". A text that
// lacks its final line feed therefore compares as one line short.
std::vector<std::string> Lines(std::string_view text) {
    std::vector<std::string> lines;
    for (size_t end = 0; (end = text.find('\n')) != text.npos; text.remove_prefix(end + 1))
        lines.emplace_back(text.substr(0, end));
    return lines;
}

// Compares up to the shorter text and then the counts, so a failure shows the lines that differ
// and not two whole trees.
void ExpectSameLines(std::string_view text, std::string_view expectedText) {
    const std::vector<std::string> expected = Lines(expectedText), got = Lines(text);
    for (size_t i = 0; i < std::min(expected.size(), got.size()); ++i) EXPECT_EQ(got[i], expected[i]);
    EXPECT_EQ(got.size(), expected.size());
}

TEST(Scripts, AreWrittenBackTheSame) {
    MakerFolder folder;
    const MakerFolder::Outcome made = folder.Run(Everything());
    EXPECT_EQ(made.errors + made.warnings, 0) << made.messages;
    ExpectSameLines(folder.Export(), Everything());
}

TEST(Scripts, PutPartsBackIntoTheirTree) {
    MakerFolder folder;
    folder.Run(Everything());
    // Paths given to the store run from the root down with colons, while scripts name the
    // innermost type first: All:Records here is Records All there.
    const std::string part = folder.Export("All:Records");
    EXPECT_TRUE(part.starts_with("<PI>UTF-8,ANALYZE\n\n\n<OPENTREE>tree.qtt\n<CATEGORY>All,Records,"));
    // Export puts tree.qtt in place of the full path, so its own header wouldn't find the file
    // again. This header names the real one.
    const std::string open = "<PI>UTF-8\n<OPENTREE>" + folder / "tree.qtt" + "\n";
    // Takes away what lies below Records but not Records itself, which the next run relies on.
    EXPECT_EQ(folder.Run(open + "<PROPAGATE>Records All,DELETESUBTYPES\n").errors, 0);
    EXPECT_EQ(folder.Export().find("Records All"), std::string::npos);

    // Cuts off the header of the export, so that the types can follow another one.
    const std::string types = part.substr(part.find("<CATEGORY>"));
    EXPECT_EQ(folder.Run(open + types).numbers, "50@3") << "the category is still there";
    // Drops the first line of the old header and puts one with REPLACE in its place, which lets
    // the category be given again.
    const MakerFolder::Outcome made =
        folder.Run("<PI>UTF-8,ANALYZE,REPLACE\n" + open.substr(open.find('\n') + 1) + types);
    EXPECT_EQ(made.errors, 0) << made.messages;
    // Comparing the whole export also shows that the part came back at its old place among the
    // other types.
    ExpectSameLines(folder.Export(), Everything());
}

constexpr const char* kTree =
    "<PI>UTF-8\n<NEWTREE>x,[<ROOT>T,DEFAULT,DELETE,,,ASCENDING]\n<ITEM>T,A,,,,,NO,ASCENDING\n";

TEST(Scripts, TellWhatIsWrongWithThem) {
    for (const auto& [lines, numbers] : std::initializer_list<std::pair<std::string, const char*>>{
             {"<NOTHING>x", "2@4"},
             {"\n\n<ITEM>T,A,,,,,NO,ASCENDING\n<Value>x", "50@6"},
             {"<ITEM>T,,,,,,NO,ASCENDING", "46@4"},
             {"<ITEM>T,ANY,,,,,NO,ASCENDING", "46@4"},
             {"<ITEM>Missing T,B,,,,,NO,ASCENDING\n<Value>x\n<GROUP>T,B,,,,,SOMEHOW", "6@4 8@6"},
             {"<GROUP>T,B,,,,,NO", "2@4"},
             {"<GROUP>A T,B,,,,,ASCENDING", "7@4"},
             {"<CharTextWestern>[<SIZE>1,8", "10@4"},
             {"<CharTextWestern>[<SIZE>1,8,9],[<Sice>1,8]", "2@4 8@4"},
             {"<CharTextWestern>[<Western>ASCII],[<SIZE>1,8]", "63@4"},
             {"<CharTextWestern>[<SIZE>1,8] nonsense", "2@4"},
             {"<CharTextWestern>1,8", "2@4"},
             {"<CharTextWestern>[<SIZE>one,S]\n<GROUP>T,B\n<SequenceComponent>A,[<Range>-1,]", "2@4 2@6"},
             {"<Sequence>NO\n\n\n<GROUP>T,B", "16@4"},
             {"<CharDatetime>,{YYYY-MM-DD}", "2@4"},
             {"<CharTextWestern>,,[<Western>ASKII]", "2@4"},
             {"<CharDateTime>,{CC}", "2@4"},
             {"<CharNumber>[<CharInt>{##}]", "2@4"},
             {"<CharNumber>[<CharInt>]\n<CharNumber>[<CharInt>{}", "2@5 10@5"},
             {"<SequenceComponent>A", "17@4"},
             {"<GROUP>T,B\n<SequenceComponent>\n<SequenceComponent>A,[<Range>1,1],,,,A >", "2@5 40@6"},
             {"<GROUP>T,B\n<SequenceComponent>A,[<Range>1,1],,,,,A > 5\n<SequenceComponent>A,,,,,,,", "2@5"},
             {"<GROUP>T,B\n<UnorderedComponent>A,[<Range>0,S],,A < 5", "2@5"},
             {"<GROUP>T,B,,,,[<TypeSyntax>[<RELEASE>[<OneByteLiteral>two]]]", "21@4"},
             {"<PROPAGATE>T,COLOUR\n<PROPAGATE>T,INCLUDE", "8@4 49@4 49@5"},
             {"<PROPAGATE>T,RELEASE", "29@4"},
             {"<PI>UTF-8,FAST", "8@4 48@4"},
             {"<OPENTREE>/missing/x.qtt\n<ITEM>T,B", "11@4"},
             {"<Value>" + std::string(24600, 'x'), "1@4 2@4"},
             {"<Value>" + std::string(2048, 'x'), "66@4"},
             {"<Range>1,9\n<RangeRestrictions>\n<Range>1,9", "67@4"},
             {"<CharTextWestern>[<SIZE>1-8]\n<GROUP>T,B\n<SequenceComponent>A,[<Range>1..1]", "2@4 2@6"},
             {"<GROUP>T,B,,,,[<TypeSyntax>[<TERMINATOR>[<Literal>,\\n]]]", "69@4"},
             {"<GROUP>T,B,,,,[<TypeSyntax>[<TERMINATOR>[<Literal>,\\\\n<NL>]]]", ""},
             {"<Value>DE,Germany,<EU>\n<ASCTYPE_XML><a>\n<GROUP>T,B\n<Sequence>NO,<Implicit>]", "2@7"},
         }) {
        // A new folder for each row, so that no tree or log of the row before is there.
        MakerFolder folder;
        // The whole list is compared, so a complaint too many fails as well. The cut keeps the row
        // with 24600 characters readable.
        EXPECT_EQ(folder.Run(kTree + lines).numbers, numbers) << lines.substr(0, 200);
    }
}

TEST(Scripts, BeginWithATree) {
    for (const auto& [script, numbers] : std::initializer_list<std::pair<const char*, const char*>>{
             {"<PI>UTF-8\n<ITEM>T,A", "68@2"},
             {"<PI>UTF-8\n<NEWTREE>x,[<ROOT>My Tree]", "46@2"},
             {"<PI>UTF-8\n<NEWTREE>x,[<ROOT>]", "3@2"},
         }) {
        MakerFolder folder;
        EXPECT_EQ(folder.Run(script).numbers, numbers) << script;
    }
}

/// What the analysis says of an item's lines.
TEST(Scripts, ItemsMustHoldSomething) {
    // V2 makes the last two digits decimals without a written point, so a limit of 5000 means
    // 50.00 and draws a warning, while 5000.00 is clear. In the last row the point is part of the
    // format, and 5000 passes.
    const std::string number = "<CharNumber>[<CharInt>{####V2},,[<TotalDigits>1,9]]\n<RangeRestrictions>INCLUDE\n";
    for (const auto& [lines, said] : std::initializer_list<std::pair<std::string, const char*>>{
             {"<CharTextWestern>[<SIZE>6,1]", "The largest size of 'A T' is below its smallest."},
             {"<CharNumber>[<CharInt>{####},,[<TotalDigits>9,3]]", "The largest size of 'A T' is below its smallest."},
             {"<BinaryNumber>[<BinInt>4,NO,BIGENDIAN]", ""},
             {number + "<Range>0.01,5000",
              "The limit 5000 stands for 50.00, as the last digits are decimals: write 5000.00 if that is meant in "
              "'A T'."},
             {number + "<Range>0,5000.00", ""},
             {"<CharNumber>[<CharInt>{####'.'2##2},,[<TotalDigits>1,9]]\n<RangeRestrictions>INCLUDE\n<Range>1,5000",
              ""},
         }) {
        MakerFolder folder;
        // The options are put right behind the closing quote of the script's name, so the blank in
        // front of -a is needed. Without the analysis these lines would not be judged.
        const MakerFolder::Outcome made = folder.Run(kTree + lines + "\n", " -a");
        // An empty text stands for no complaint at all. The search below finds an empty text in
        // any message, so this line is the one that checks those rows.
        EXPECT_EQ(made.errors + made.warnings != 0, *said != '\0') << lines << "\n" << made.messages;
        EXPECT_NE(made.messages.find(said), made.messages.npos) << made.messages;
    }
}

/// What the analysis says of parts that come one after the other.
TEST(Scripts, PartsAreTold) {
    // The sizes and values decide the rows below: Code is one character, End can be nothing but a
    // line end, and Note is up to nine free characters. An optional End can't be mistaken for the
    // start of a record; an optional Note can.
    const std::string types =
        "<ITEM>T,Code\n<CharTextWestern>[<SIZE>1,1],,[<Western>ASCII]\n"
        "<ITEM>T,End\n<CharTextWestern>[<SIZE>1,2],,[<Western>ASCII]\n"
        "<ValueRestrictions>NO,INCLUDE\n<Value><LF>\n<Value><CR><LF>\n"
        "<ITEM>T,Note\n<CharTextWestern>[<SIZE>1,9],,[<Western>ASCII]\n";
    // The name may bring the rest of its line along, as record does with the syntax that it adds.
    const auto group = [](const std::string& name, const std::string& parts) {
        return "<GROUP>T," + name + "\n<Sequence>\n" + parts;
    };
    // A group told by the literal it begins with, ending in a part that may be missing.
    const auto record = [&](const std::string& name, const std::string& begin, const std::string& last) {
        const std::string syntax = ",,,,[<TypeSyntax>[<INITIATOR>[<Literal>[<Western>ASCII]," + begin + "]]]";
        return group(name + syntax, "<SequenceComponent>Code\n<SequenceComponent>" + last + ",[<Range>0,1]\n");
    };
    // A group without an initiator: what tells it from another is the rule on the value of its
    // Code.
    const auto coded = [&](const std::string& name, const std::string& code) {
        return group(name, "<SequenceComponent>Code,[<Range>1,1],ON,,,$ = \"" + code +
                               "\"\n<SequenceComponent>End,[<Range>0,1]\n");
    };
    const std::string twice = "<SequenceComponent>One\n<SequenceComponent>Two,[<Range>0,S]\n";
    // Note is there when Code is 6. A part A bound to Code 7 can't be there at the same time, but
    // an A without a condition could be taken for Note.
    const std::string byCode = "<SequenceComponent>Code\n<SequenceComponent>Note,[<Range>0,1],,,,Code = \"6\"\n";
    // True stands for an analysis without complaints. The first two rows differ in the last part
    // alone: after a record One, the text 6y starts a Two if End may follow, but with Note it
    // could be the rest of One as well. In the fourth row the rule lies one group deeper, inside
    // Inner, and must still be found.
    for (const auto& [lines, isTold] : std::initializer_list<std::pair<std::string, bool>>{
             {record("One", "5", "End") + record("Two", "6", "End") + group("All", twice), true},
             {record("One", "5", "Note") + record("Two", "6", "Note") + group("All", twice), false},
             {coded("One", "5") + coded("Two", "6") + group("All", twice), true},
             {coded("One", "5") + coded("Inner", "6") + group("Two", "<SequenceComponent>Inner\n") +
                  group("All", twice),
              true},
             {group("All", byCode + "<SequenceComponent>A,[<Range>0,1],,,,Code = \"7\"\n"), true},
             {group("All", byCode + "<SequenceComponent>A,[<Range>0,1]\n"), false},
         }) {
        MakerFolder folder;
        const MakerFolder::Outcome made = folder.Run(kTree + types + lines, " -a");
        // Errors and warnings count alike, so parts that can't be told apart may raise either.
        EXPECT_EQ(made.errors + made.warnings == 0, isTold) << lines << "\n" << made.messages;
    }
}

/// Separators that an item gives are found by its name in the other tree.
TEST(Scripts, MergedNumbersKeepTheirSeparators) {
    MakerFolder folder;
    folder.Run(Everything());
    // The new tree has the same root name as the source, so the paths of the merged items hold in
    // both.
    const TypeTreeHandle source = OpenTypeDB((folder / "tree.qtt").c_str(), kTreeRead), target = CreateTypeDB("All");
    for (const char* item : {"All:Items:Rate", "All:Items:Price"}) {
        const uint16_t type = GetTypeHandle(source, item);
        // Zero means that the path wasn't found, and merging it would test nothing.
        ASSERT_NE(type, 0) << item;
        EXPECT_EQ(MergeType(target, source, type, 0), 1);
    }
    EXPECT_EQ(SaveTypeDB(target, (folder / "merged.qtt").c_str(), 0, 0), 1);
    File file(folder / "merged.qts", FileMode::Create);
    // Type 1 is the root, so the whole merged tree is written, as Export does when it is given no
    // type.
    EXPECT_EQ(MakeMTS(file.Handle(), target, 1), 1);
    // Closed before the file is read back, so that what is written has reached it.
    EXPECT_TRUE(file.Close());
    CloseTypeDB(source);
    CloseTypeDB(target);
    const std::string merged = ReadTextFile(folder / "merged.qts").value();
    EXPECT_NE(merged.find("<FractionItem>"), merged.npos) << merged;
    EXPECT_NE(merged.find("<ThousandsItem>"), merged.npos) << merged;
}

TEST(Scripts, ChangeNothingForPathsThatLeadNowhere) {
    MakerFolder folder;
    EXPECT_EQ(folder.Run(kTree + std::string("<PROPAGATE>Al T,DELETESUBTYPES\n<ADDRESTRICTION>Al T\n<Value>x")).numbers,
              "6@4 6@5");
    const std::string tree = folder.Export();
    EXPECT_NE(tree.find("<ITEM>T,A,"), tree.npos);
    EXPECT_EQ(tree.find("<Value>"), tree.npos);
}

TEST(Scripts, MayHaveLongNamesAndDescriptions) {
    std::string name, about;
    // Each of these characters takes three bytes in UTF-8, so the name has 128 characters but 384
    // bytes. The description has 200 times 13, or 2600, characters.
    for (int i = 0; i < 128; ++i) name += "請";
    for (int i = 0; i < 200; ++i) about += "All about it.";
    MakerFolder folder;
    const std::string line = "<CATEGORY>T," + name + ",,," + about;
    // The item below the category shows that the long name also works as a parent in a path.
    const MakerFolder::Outcome made = folder.Run(kTree + line + "\n<ITEM>" + name + " T,B\n", " -a");
    EXPECT_EQ(made.errors + made.warnings, 0) << made.messages;
    // The export adds the sort order that the script left out.
    EXPECT_NE(folder.Export().find(line + ",,ASCENDING\n"), std::string::npos);
}

/// Lines for the tree above, and what an export then has.
TEST(Scripts, ChangeTypesThatAreThere) {
    // The export spells out defaults, so the expected parts are often longer than the lines. With
    // REPLACE, INHERIT keeps the old value x beside y, while without it y alone is left. In the
    // row with About, the text and the initiator pass from B down to D; the empty sign doesn't, as
    // it is handed on from C, which has none. A size of 99999 is brought down to 65535.
    for (const auto& [lines, expected] : std::initializer_list<std::pair<std::string, const char*>>{
             {"<Value>x\n<GROUP>T,B\n<ADDRESTRICTION>A T\n<Value>y,why", "<Value>x\n<Value>y,why\n<GROUP>"},
             {"<GROUP>T,B\n<GROUP>T,C\n<ADDCOMPONENT>B T\n<ChoiceComponent>A",
              "<GROUP>T,B,,,,,ASCENDING\n<Choice>\n<ChoiceComponent>A\n"},
             {"<Value>x\n<PI>UTF-8,REPLACE\n<ITEM>T,A,,INHERIT\n<Value>y", "<Value>x\n<Value>y\n"},
             {"<Value>x\n<PI>UTF-8,REPLACE\n<ITEM>T,A\n<Value>y", "<ValueRestrictions>NO,INCLUDE\n<Value>y\n"},
             {"<CATEGORY>T,B,,,About,[<TypeSyntax>[<INITIATOR>[<Literal>,!]],[<empty>,-]]\n<GROUP>B T,C\n<GROUP>C B "
              "T,D\n"
              "<PROPAGATE>B T,DESCRIPTION\n<PROPAGATE>B T,INITIATOR\n<PROPAGATE>C B T,empty",
              "<GROUP>C B T,D,,,About,[<TypeSyntax>[<INITIATOR>[<Literal>[<Western>NATIVE],!,NO]]],ASCENDING"},
             {"<GROUP>T,B\n<Sequence>YES\n<ChoiceComponent>A", "\n<Sequence>YES,[<Implicit>]\n<ChoiceComponent>A\n"},
             {"<GROUP>T,B\n<Sequence>YES,[<Implicit>[<Delimited>[<DelimiterLiteral>,/]]]\n<UnorderedComponent>A",
              "\n<Sequence>YES,[<Implicit>[<Delimited>[<DelimiterLiteral>[<Western>NATIVE],/],INFIX]]\n<UnorderedC"},
             {"<CATEGORY>T,B\n<CATEGORY>B T,C\n<Value>x\n<PROPAGATE>B T,PARTITION", "<Value>x\n"},
             {"<CATEGORY>T,T\n<GROUP>T T,B\n<GROUP>T,B", "<GROUP>T,B,"},  // not the B of the inner T
             {"<CharTextWestern>[<French>1,2],[<Size,3,4]", "[<SIZE>1,2],[<CHARSIZE>3,4]"},
             {"<CharText>[<Size>1,2],[<French>Latin1]", "<CharText>[<SIZE>1,2],[<CHARSIZE>0,S],[<French>LATIN1]"},
             {"<CharText>[<Size>0,+5],\\\n [<Size>1,99999],[<Spanish>Latin1]\n<GROUP>T,B,,,,,\\\n DESCENDING",
              "[<SIZE>0,5],[<CHARSIZE>1,65535],[<Spanish_Spain>LATIN1]\n<ValueRestrictions>NO,INCLUDE\n"
              "<GROUP>T,B,,,,,DESCENDING"},
             {"<ValueRestrictions>YES,EXCLUDE\n<Value>x\n<ITEM>A T,B,,INHERIT\n<CharText>",
              "<ITEM>A T,B,,,,,NO,ASCENDING\n<CharTextWestern>[<SIZE>0,S],[<CHARSIZE>0,S],[<Western>NATIVE]\n"
              "<ValueRestrictions>YES,EXCLUDE\n<Value>x\n"},
         }) {
        MakerFolder folder;
        const MakerFolder::Outcome made = folder.Run(kTree + lines);
        const std::string tree = folder.Export();
        // Only the resulting tree is checked; the messages are there to explain a failure.
        EXPECT_NE(tree.find(expected), tree.npos) << lines << "\n" << made.messages << tree;
    }
}

TEST(Scripts, MayHaveAnyLineEndsAndNoneAtTheEnd) {
    // Holds a comment, a tag in small letters behind blanks, a value that goes on after a
    // backslash at the line end, an escaped comma and an escaped backslash, and it stops without a
    // line end.
    const std::string lines = std::string(kTree) + "; a comment\n  <value>a\\,b\\\n c\\\\,about\n;\n<Value>d";
    std::string crLf;
    for (char c : lines) c == '\n' ? crLf += "\r\n" : crLf += c;
    std::string mixed = crLf;
    // Takes the CR from the first line end alone, so the script has both kinds.
    mixed.erase(mixed.find("\r\n"), 1);
    // The fourth script starts with the UTF-8 byte order mark, which must not be taken for text.
    for (const std::string& script : {lines, crLf, mixed, "\xEF\xBB\xBF" + lines, crLf + "\r\n"}) {
        MakerFolder folder;
        EXPECT_EQ(folder.Run(script).numbers, "");
        const std::string tree = folder.Export();
        // The line end inside the value is written as CR and LF, each behind a backslash,
        // whichever kind the script used. Export strips a CR that stands directly before an LF, so
        // this one stays.
        EXPECT_NE(tree.find("<Value>a\\,b\\\r\\\n c\\\\,about\n<Value>d\n"), tree.npos) << tree;
    }
}

// ------------------------------------------------------------------------------------------------- runs

TEST(MakerRuns, CountScriptsThatCannotBeRead) {
    MakerFolder folder;
    // A file that isn't there, no command at all, and an option without a script: each counts as
    // one error.
    for (const std::string& command : {folder / "missing", std::string(), std::string("-a")}) {
        EXPECT_EQ(MakerFolder::RunCommand(command, "").errors, 1) << command;
        // The log goes to the folder in VRX_HOME, which MakerFolder points at itself.
        EXPECT_FALSE(ReadTextFile(folder / "ttmaker.log").value().empty());
    }
    // An XML document is refused as a whole, so the log has one sentence without a number or a
    // line.
    EXPECT_EQ(folder.Run("<?xml version=\"1.0\"?><TypeTree/>").errors, 1);
    EXPECT_EQ(ReadTextFile(folder / "ttmaker.log"), "Invalid Type Tree Maker script!\n");
}

TEST(MakerRuns, FindTheirScript) {
    MakerFolder folder;
    // Holds both kinds of quotes. The file gets .qts but the commands leave it out, so the maker
    // has to add it.
    const std::string name = folder / "it's \"one\"";
    ASSERT_FALSE(WriteFileSafely(name + ".qts", std::string_view(kTree)));
    // Inside a quoted name the same quote is doubled and the other kind stands as it is. The
    // second command also has blanks around it, options run together and a capital letter.
    for (const std::string& command :
         {"'" + folder / "it''s \"one\"" + "'", " \"" + folder / "it's \"\"one\"\"" + "\" -b-A  "}) {
        const MakerFolder::Outcome made = MakerFolder::RunCommand(command, folder / "t.qtt");
        EXPECT_EQ(made.errors, 0) << made.messages;
        EXPECT_EQ(made.treePath, folder / "t.qtt");
        const TypeTreeHandle tree = OpenTypeDB(made.treePath.c_str(), kTreeRead);
        // The root T and its item A.
        EXPECT_EQ(GetTypeCount(tree), 2);
        // Only the second command asks for the analysis, and its end tells the two apart.
        EXPECT_EQ(DBAnalyzedOK(tree), command.ends_with("-A  "));
        CloseTypeDB(tree);
    }
}

TEST(MakerRuns, KeepTheFileThatWasThere) {
    MakerFolder folder;
    // With an empty treeName the tree goes where the script says, so the x of kTree is replaced by
    // a full path. Otherwise the file would land outside the scratch folder.
    const auto make = [&folder](const std::string& treeName, const std::string& lines) {
        std::string script = kTree + lines;
        script.replace(script.find("x,["), 1, folder / "tree.qtt");
        EXPECT_FALSE(WriteFileSafely(folder / "script.qts", script));
        return MakerFolder::RunCommand("'" + folder / "script.qts" + "' -a", treeName);
    };
    make("", "");
    const std::string first = ReadTextFile(folder / "tree.qtt").value();
    make("", "<ITEM>T,B\n");
    // Compared inside EXPECT_TRUE, so that a failure doesn't print two binary files.
    EXPECT_TRUE(ReadTextFile(folder / "tree.bak") == first);

    // A file of somebody's own may have that name when the caller chose the tree's.
    EXPECT_FALSE(WriteFileSafely(folder / "tree.bak", std::string_view("mine")));
    EXPECT_EQ(make(folder / "tree.qtt", "<ITEM>T,C\n").errors, 0);
    EXPECT_EQ(ReadTextFile(folder / "tree.bak"), "mine");
}

TEST(MakerRuns, SayWhyNothingIsSaved) {
    MakerFolder folder;
    EXPECT_FALSE(WriteFileSafely(folder / "tree.qtt", std::string_view("a letter, no type tree")));
    EXPECT_EQ(folder.Run(kTree, " -a").numbers, "64@4");
    EXPECT_EQ(ReadTextFile(folder / "tree.qtt"), "a letter, no type tree");
    // Has to go first, or the next run would stumble over this file and not over its second
    // NEWTREE.
    std::filesystem::remove(folder / "tree.qtt");
    EXPECT_EQ(folder.Run(std::string(kTree) + "<NEWTREE>y,[<ROOT>Y]\n<ITEM>Y,A\n").numbers, "65@4");

    ASSERT_FALSE(WriteFileSafely(folder / "s.qts", std::string_view(kTree)));
    const MakerFolder::Outcome made =
        MakerFolder::RunCommand("'" + folder / "s.qts" + "' -a", folder / "missing/tree.qtt");
    EXPECT_EQ(made.numbers, "39@4");
    // The message carries the system's own reason, as the number alone doesn't say what is wrong
    // with the path.
    EXPECT_NE(made.messages.find("No such file or directory"), made.messages.npos) << made.messages;
    EXPECT_FALSE(std::filesystem::exists("UNTITLED.dbe"));
}

TEST(MakerRuns, LogEachRunAnew) {
    MakerFolder folder;
    folder.Run(std::string(kTree) + "<WHAT>\n<WHAT>\n");
    // REPLACE lets T,A be given a second time, which would otherwise raise number 50.
    const MakerFolder::Outcome made = folder.Run(std::string(kTree) + "<WHAT>\n<PI>,REPLACE\n<ITEM>T,A\n");
    EXPECT_EQ(made.errors, 1);
    EXPECT_EQ(made.warnings, 1);
    // Equal to the messages of the second run alone, so nothing of the first is left in the log.
    EXPECT_EQ(ReadTextFile(folder / "ttmaker.log"), made.messages);
    EXPECT_NE(made.messages.find("'<WHAT'"), made.messages.npos) << made.messages;

    std::filesystem::remove(folder / "ttmaker.log");
    // A folder of that name keeps the log from being opened; errors must be counted all the same.
    std::filesystem::create_directory(folder / "ttmaker.log");
    EXPECT_EQ(folder.Run(std::string(kTree) + "<WHAT>\n").errors, 1) << "counted without a log";
    // T,A is already in kTree. The REPLACE of the run before must not carry over, so number 50
    // comes back.
    EXPECT_EQ(folder.Run(std::string(kTree) + "<ITEM>T,A\n").numbers, "50@4") << "REPLACE holds for one run";
}

TEST(MakerRuns, SaveWhatThereIsWhenCancelled) {
    MakerFolder folder;
    ASSERT_FALSE(WriteFileSafely(folder / "s.qts", std::string(kTree) + "<ITEM>T,B\n<ITEM>T,C\n"));
    SetTreeMakerCallback(
        [](const TreeMakerProgress* progress, void*) {
            if (progress->line == 4) CancelImportMts();
        },
        nullptr);
    uint16_t warnings = 0;
    char tree[300];
    CopyText(tree, sizeof tree, folder / "tree.qtt");
    // The name is given without quotes and the error count as null; the maker must take both.
    ImportMts((folder / "s.qts").c_str(), nullptr, &warnings, tree);
    SetTreeMakerCallback(nullptr, nullptr);
    // Cancelling counts as one warning, while the types made so far are saved.
    EXPECT_EQ(warnings, 1);
    const std::string made = folder.Export();
    EXPECT_NE(made.find("<ITEM>T,B"), made.npos);
    EXPECT_EQ(made.find("<ITEM>T,C"), made.npos);
}

TEST(MakerRuns, HandDownTheDocumentTypeWhenAsked) {
    MakerFolder folder;
    // Set for this run and removed right after it, as later tests in the same process would see it
    // too.
    SetVariable("VRX_PROPAGATE_METADATA", "1");
    folder.Run(
        "<PI>\n<NEWTREE>x,[<ROOT>XSD]\n"
        "<GROUP>XSD,Doc,,,,,,[<DocumentType>XML,[<Metadata>Schema],[<Location>doc.xsd]]\n"
        "<GROUP>XSD,Other,,,,,,[<DocumentType>XML,[<Metadata>DTD]]\n<GROUP>XSD,Plain\n");
    SetVariable("VRX_PROPAGATE_METADATA", std::nullopt);
    const std::string tree = folder.Export();
    const std::string document = "[<DocumentType>XML,[<Metadata>Schema],[<Location>doc.xsd]]";
    // Other gave a DTD of its own and must now have the schema and location of Doc. Plain gave no
    // document type and stays without one.
    EXPECT_NE(tree.find("Other,,,,,ASCENDING," + document), tree.npos) << tree;
    EXPECT_NE(tree.find("Plain,,,,,ASCENDING\n"), tree.npos) << tree;
}

}  // namespace
}  // namespace weft::test
