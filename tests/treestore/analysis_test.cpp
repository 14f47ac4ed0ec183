// What the analysis finds in trees, and what it makes of names that denoted nothing before.

#include <gtest/gtest.h>

#include <cstring>

#include "host/blocks.h"
#include "host/files.h"
#include "tests/host/scratch_folder.h"
#include "tests/treestore/edit_types.h"
#include "tests/treestore/findings.h"

namespace weft {
namespace {

using namespace test;

/// A group of a size and of binary data of that size.
void AddSizedGroup(OpenTree& tree, uint8_t sign) {
    tree.Add("Fields", "Size", kClassItem);
    StructNumberAttributes number{};
    number.wMin = number.wMax = 4;
    // The cases below pass 6, which the analysis reports as no integer without a sign, and 4,
    // which it accepts.
    number.bySign = sign;
    EXPECT_EQ(SetNumberAttributes(tree, tree.At("Fields:Size"), &number), 1);
    tree.Add("Fields", "Data", kClassItem);
    Change(tree, "Fields:Data", [](StructTypeInfo& info) { info.wItemFormat = 1; });
    MakeText(tree, "Fields:Data", 0, 0);
    tree.Add("Groups", "Sized", kClassGroup);
    char16_t size[] = u"Size Fields";
    // The component is built as a record because the flag that makes it tell the size of the next
    // one, bSized, has to be set on it before it is added.
    StructComponentEx component{1, 1, size};
    component.bSized = 1;
    EXPECT_EQ(AddComponentEx(tree, tree.At("Groups:Sized"), &component, 0), 1);
    EXPECT_TRUE(tree.AddPart("Groups:Sized", u"Data Fields"));
}

// The item goes directly below the root, so its name is also its path. With an empty list it is a
// syntax item without restriction values, which one case needs.
void MakeSyntaxItem(OpenTree& tree, const std::string& name, std::initializer_list<const char*> values) {
    tree.Add("", name, kClassItem);
    StructSyntaxAttributes syntax{};
    EXPECT_EQ(SetSyntaxAttributes(tree, tree.At(name), &syntax), 1);
    for (const char* value : values) AddValue(tree, name, value);
}

/// Trade(Fields(Amount,Note,OrderId),Groups(File[Order],Order[OrderId Amount Note])), orders as comma-separated lines.
OpenTree GoodTree() {
    OpenTree tree = OpenTree::Create();
    tree.Add("", "Fields", kClassCategory);
    tree.Add("", "Groups", kClassCategory);
    for (const char* name : {"OrderId", "Amount", "Note"}) tree.Add("Fields", name, kClassItem);
    for (const char* name : {"Order", "File"}) tree.Add("Groups", name, kClassGroup);
    Delimit(tree, "Groups:Order", ",");
    Frame(tree, "Groups:Order", kControlTerminator, "<NL>");
    EXPECT_TRUE(tree.AddPart("Groups:Order", u"OrderId Fields"));
    EXPECT_TRUE(tree.AddPart("Groups:Order", u"Amount Fields", u"Amount Fields > 0"));
    // Note may be missing or come up to five times, as its range is 0 to 5. The delimiter of the
    // group is what tells its repetitions apart; the case that takes the delimiter away gets
    // messages about just that.
    EXPECT_TRUE(tree.AddPart("Groups:Order", u"Note Fields", u"PRESENT(OrderId Fields)", 0, 5));
    // A maximum of 0 stands for no limit. File has no delimiter of its own, and its repeated
    // orders are told apart by the <NL> that ends an order.
    EXPECT_TRUE(tree.AddPart("Groups:File", u"Order", u"COUNT($) < 10", 0, 0));
    return tree;
}

// Each case spoils one thing in a fresh good tree, and the whole text of the messages is compared.
// A case therefore fails when a message is missing, when one is worded differently, and also when
// the same damage brings up a further message.
TEST(TreeAnalysis, TellsWhatIsWrong) {
    struct Case {
        const char* messages;  ///< without the summary
        void (*spoil)(OpenTree&);
    };
    const Case cases[] = {
        {"", [](OpenTree&) {}},

        // Classes
        {"Group 'Empty Groups Trade' has no components.\nThe analysis was stopped.\n",
         [](OpenTree& t) { t.Add("Groups", "Empty", kClassGroup); }},
        {"'File Groups Trade' is a group below an item.\n'Order Groups Trade' is a group below an item.\n",
         [](OpenTree& t) { Change(t, "Groups", [](StructTypeInfo& info) { info.byClass = kClassItem; }); }},

        // Items
        {"The largest size of 'Note Fields Trade' is less in bytes than in characters.\n",
         [](OpenTree& t) { MakeText(t, "Fields:Note", 0, 5, 0, 6); }},
        {"'Note Fields Trade' is padded to less than its size.\n",
         [](OpenTree& t) { MakeText(t, "Fields:Note", 0, 8, 0, 0, 5); }},
        {"'Note Fields Trade' is padded, but neither to a size nor to its least content.\n",
         [](OpenTree& t) { MakeText(t, "Fields:Note", 0, 8, 0, 0, 0); }},
        {"Restriction value 2 of 'Note Fields Trade' is longer than the item.\n",
         [](OpenTree& t) {
             MakeText(t, "Fields:Note", 0, 4);
             // The first value is spelled with ten characters but counts as four, since <CR> and
             // <LF> are one each, so it just fits the size of 4. The second one has five and is
             // the only one reported.
             for (const char* value : {"<CR><LF>ab", "abcde"}) AddValue(t, "Fields:Note", value);
         }},

        // Syntax objects
        {"The type that gives the initiator of 'Order Groups Trade' is not there, or is out of its reach.\n",
         [](OpenTree& t) { Frame(t, "Groups:Order", kControlInitiator, "Nothing", "x"); }},
        {"The type that gives the initiator of 'Order Groups Trade' is no syntax item.\n",
         [](OpenTree& t) { Frame(t, "Groups:Order", kControlInitiator, "Note Fields", "x"); }},
        {"The type that gives the delimiter of 'Order Groups Trade' has no restriction values.\n",
         [](OpenTree& t) {
             // With no values in the type there is nothing to look for in the data, and the
             // default "," given below does not make up for that.
             MakeSyntaxItem(t, "Comma", {});
             Delimit(t, "Groups:Order", "Comma", ",");
         }},
        {"The default value for the delimiter of 'Order Groups Trade' is not among the values of its type.\n",
         [](OpenTree& t) {
             MakeSyntaxItem(t, "Comma", {",", ";"});
             // The default is looked up among the values of the type, here "," and ";". A bar is
             // neither of them, so it is reported.
             Delimit(t, "Groups:Order", "Comma", "|");
         }},
        {"'Order Groups Trade' has no delimiter: it is not delimited any more.\n"
         "Component 'OrderId Fields' cannot be told from component 'Amount Fields' of 'Order Groups Trade'.\n"
         "Component 'Amount Fields' cannot be told from component 'Note Fields' of 'Order Groups Trade'.\n"
         "Component 3 of 'Order Groups Trade' may repeat, but where one ends and the next begins is not certain.\n",
         [](OpenTree& t) { Delimit(t, "Groups:Order", ""); }},
        {"The delimiter of 'Order Groups Trade' can be taken for a terminator.\n",
         [](OpenTree& t) {
             // A space is also white space, so after a component a reader could not say whether
             // <SP> leads to the next one or <WSP> ends the group.
             Delimit(t, "Groups:Order", "<SP>");
             Frame(t, "Groups:Order", kControlTerminator, "<WSP>");
         }},

        // Components
        {"Component 'Missing' of 'File Groups Trade' has a word that is no type's name.\n"
         "Components or their rules are in error: the analysis ends here.\nThe analysis was stopped.\n",
         [](OpenTree& t) { t.AddPart("Groups:File", u"Missing"); }},
        {"Component 'Order' of 'File Groups Trade' is there twice.\n"
         "Components or their rules are in error: the analysis ends here.\nThe analysis was stopped.\n",
         [](OpenTree& t) { t.AddPart("Groups:File", u"Order"); }},
        {"Component 2 of 'File Groups Trade' is a category.\n"
         "Components or their rules are in error: the analysis ends here.\nThe analysis was stopped.\n",
         [](OpenTree& t) { t.AddPart("Groups:File", u"Fields"); }},
        {"The rule of component 2 of 'File Groups Trade' names something that its data does not have.\n"
         "Components or their rules are in error: the analysis ends here.\nThe analysis was stopped.\n",
         [](OpenTree& t) { t.AddPart("Groups:File", u"Note Fields", u"PRESENT(Amount Fields)"); }},
        {"'OrderId Fields', which a component rule of 'Order Groups Trade' names, is no component of this group.\n"
         "Components or their rules are in error: the analysis ends here.\nThe analysis was stopped.\n",
         [](OpenTree& t) { DeleteComponent(t, t.At("Groups:Order"), 0); }},
        {"The range 3 to 2 of component 'Other Fields' of 'Order Groups Trade' is empty.\n",
         [](OpenTree& t) {
             t.Add("Fields", "Other", kClassItem);
             // An empty range is reported without ending the analysis, unlike the wrong names and
             // rules in the cases before it.
             t.AddPart("Groups:Order", u"Other Fields", u"", 3, 2);
         }},
        {"Component 'Comma' of 'Order Groups Trade' is also its terminator.\n",
         [](OpenTree& t) {
             MakeSyntaxItem(t, "Comma", {";"});
             t.AddPart("Groups:Order", u"Comma");
             // The group now ends with the same syntax item that it has as its last component, so
             // a ";" could be either of the two.
             Frame(t, "Groups:Order", kControlTerminator, "Comma", ";");
         }},

        {"",
         [](OpenTree& t) {  // the components of a subtype need not be among those of the type around it
             // A new subtype of a group starts with copies of the components of its parent, so the
             // parts added here come after those three. Their types are created last, as names are
             // looked up when the tree is analyzed.
             t.Add("Groups:Order", "Special", kClassGroup);
             t.AddPart("Groups:Order:Special", u"Discount Fields");
             t.AddPart("Groups:Order:Special", u"Reason Fields Trade");
             for (const char* name : {"Discount", "Reason"}) t.Add("Fields", name, kClassItem);
         }},
        {"Component 'Reason' of 'Special Order Groups Trade' is neither a type near this group nor below a component "
         "of the types around it.\n"
         "Components or their rules are in error: the analysis ends here.\nThe analysis was stopped.\n",
         [](OpenTree& t) {
             t.Add("Groups:Order", "Special", kClassGroup);
             // The bare name does not reach into Fields: Reason lies neither near Special nor
             // below a component of Order. Written as "Reason Fields", with the category in the
             // name, it would be found.
             t.AddPart("Groups:Order:Special", u"Reason");
             t.Add("Fields", "Reason", kClassItem);
         }},
        {"The name of component 1 of 'File Groups Trade' has the word ANY, which only categories and partitioned types "
         "may use.\n"
         "Components or their rules are in error: the analysis ends here.\nThe analysis was stopped.\n",
         [](OpenTree& t) {
             // The list is emptied first so that the part with ANY becomes component 1, the number
             // in the message, and the rule of the old part cannot add messages.
             DeleteComponentList(t, t.At("Groups:File"));
             t.AddPart("Groups:File", u"Note Fields ANY");
         }},

        // Sizes told by the data
        {"Component 1 of 'Sized Groups Trade' tells a size, but is no integer without a sign.\n",
         [](OpenTree& t) { AddSizedGroup(t, 6); }},
        {"", [](OpenTree& t) { AddSizedGroup(t, 4); }},

        // Partitions
        {"'Note Fields Trade' is partitioned, but has no subtypes.\n",
         [](OpenTree& t) { Partition(t, "Fields:Note"); }},
        {"Restriction value 1 of 'Short Note Fields Trade' is also one of another partition.\n",
         [](OpenTree& t) {
             Partition(t, "Fields:Note");
             for (const char* name : {"Long", "Short"}) {
                 t.Add("Fields:Note", name, kClassItem);
                 // Both partitions get the value "x", so data with "x" would fit either. One
                 // message is expected, for Short, not one for each side of the pair.
                 AddValue(t, std::string("Fields:Note:") + name, "x");
             }
         }},

        // Telling components apart
        {"Component 'Amount Fields' cannot be told from component 'Note Fields' of 'Either Groups Trade'.\n",
         [](OpenTree& t) {
             t.Add("Groups", "Either", kClassGroup);
             // A choice holds one of its components, so the data itself has to show which. Amount
             // and Note have no values, initiators or fixed sizes that could do so.
             Change(t, "Groups:Either", [](StructTypeInfo& info) { info.byGroupSubClass = kChoice; });
             for (const char16_t* name : {u"Amount Fields", u"Note Fields"}) t.AddPart("Groups:Either", name);
         }},
        {"Component 'Second Fields' cannot be told from component 'Note Fields' of 'Told Groups Trade'.\n",
         [](OpenTree& t) {  // the rule of the first one says whether it is there
             t.Add("Groups", "Told", kClassGroup);
             for (const char* name : {"First", "Second"}) t.Add("Fields", name, kClassItem);
             Delimit(t, "Groups:Told", ",", "", 1, false);
             t.AddPart("Groups:Told", u"Amount Fields");
             // First may be missing, but its rule looks at Amount, which has been read before it,
             // so a reader knows whether to expect it. Second may be missing without a rule, and
             // then Note stands in its place: that pair alone is reported.
             t.AddPart("Groups:Told", u"First Fields", u"Amount Fields > 5", 0, 1);
             t.AddPart("Groups:Told", u"Second Fields", u"", 0, 1);
             t.AddPart("Groups:Told", u"Note Fields");
         }},
        {"",
         [](OpenTree& t) {  // nor where a record ends, when the last part is there or not by its rule
             t.Add("Groups", "Record", kClassGroup);
             t.Add("Groups", "Records", kClassGroup);
             for (const char* name : {"First", "Last"}) {
                 t.Add("Fields", name, kClassItem);
                 MakeText(t, std::string("Fields:") + name, 3, 3);
             }
             t.AddPart("Groups:Record", u"First Fields");
             // A record is three characters long, or six when First is "yes". After "abc" it is
             // over, after "yes" three more belong to it, so even unlimited records without
             // delimiters can be told apart.
             t.AddPart("Groups:Record", u"Last Fields", u"First Fields = \"yes\"", 0, 1);
             t.AddPart("Groups:Records", u"Record", u"", 0, 0);
         }},
        {"Component 1 of 'Fixed Groups Trade' needs a maximum, as the group is fixed.\n"
         "Component 1 of 'Fixed Groups Trade' needs a fixed size, as the group is fixed.\n",
         [](OpenTree& t) {
             t.Add("Groups", "Fixed", kClassGroup);
             Change(t, "Groups:Fixed", [](StructTypeInfo& info) { info.wGroupFormat = kFormatFixed; });
             // A fixed group needs to know its length beforehand. The maximum of 0 leaves the
             // number of notes open and Note has no fixed size, so one component brings two
             // messages.
             t.AddPart("Groups:Fixed", u"Note Fields", u"", 0, 0);
         }},
        {"Component 4 of 'Order Groups Trade' needs a maximum, as others follow it: with implicit delimiters it needs "
         "none.\n",
         [](OpenTree& t) {
             for (const char* name : {"More", "Last"}) t.Add("Fields", name, kClassItem);
             // More becomes component 4 and has no limit. With Last behind it, a reader could not
             // say which of the delimited parts is the last More, so the message asks for a
             // maximum.
             t.AddPart("Groups:Order", u"More Fields", u"", 0, 0);
             t.AddPart("Groups:Order", u"Last Fields");
         }},
        {"The delimiter of component 1 can be taken for the terminator of 'File Groups Trade'.\n",
         [](OpenTree& t) { Frame(t, "Groups:File", kControlTerminator, ","); }},
    };
    for (const Case& c : cases) {
        OpenTree tree = GoodTree();
        c.spoil(tree);
        const std::string messages = c.messages;
        // The summary depends on whether there are messages: a case with an empty text expects the
        // clean summary, the others the one that tells of errors or warnings.
        const std::string end = messages.empty() ? kClean : "Errors or warnings were found.\n";
        EXPECT_EQ(Analyze(tree).messages, messages + end);
    }
}

TEST(TreeAnalysis, NamesAreCheckedAgainAfterARename) {
    OpenTree tree = OpenTree::Create();
    tree.Add("", "Note", kClassItem);
    EXPECT_EQ(Analyze(tree).messages, kClean);
    for (const char* name : {"None", "a+b"}) {
        // RenameType accepts both names, although a type may not bear them; it is the analysis
        // that refuses them. After each round the old name is back, so the last analysis also
        // shows that no earlier finding is kept.
        EXPECT_NE(RenameType(tree, tree.At("Note"), name), 0);
        EXPECT_NE(Analyze(tree).messages.find("is not valid"), std::string::npos) << name;
        EXPECT_NE(RenameType(tree, tree.At(name), "Note"), 0);
    }
    EXPECT_EQ(Analyze(tree).messages, kClean);
}

TEST(TreeAnalysis, ComponentsMayBeNamedBeforeTheirTypes) {
    OpenTree tree = OpenTree::Create();
    tree.Add("", "Groups", kClassCategory);
    tree.Add("Groups", "Order", kClassGroup);
    Delimit(tree, "Groups:Order", ",");
    // Fields does not exist yet, so this part and its rule are kept as text. The analysis below
    // connects them with the types that are added afterwards.
    EXPECT_TRUE(tree.AddPart("Groups:Order", u"Amount Fields", u"Amount Fields > 0"));
    EXPECT_TRUE(tree.AddPart("Groups:Order", u"Note Fields", u"PRESENT(Amount Fields)", 0, 1));
    EXPECT_TRUE(tree.AddPart("Groups", u"Note Fields ANY"));
    tree.Add("", "Fields", kClassCategory);
    tree.Add("Fields", "Amount", kClassItem);
    tree.Add("Fields", "Note", kClassItem);
    // Adding types does not connect or check anything by itself: the tree counts as analyzed after
    // a full run without errors, and not before.
    EXPECT_EQ(DBAnalyzedOK(tree), 0);
    const Findings findings = Analyze(tree);
    EXPECT_EQ(findings.messages, kClean);
    EXPECT_EQ(findings.result, 1);
    EXPECT_EQ(DBAnalyzedOK(tree), 1);
    EXPECT_EQ(tree.PartAt(tree.At("Groups:Order"), 0).type, tree.At("Fields:Amount"));
    EXPECT_EQ(tree.PartAt(tree.At("Groups"), 0).name, "Note Fields ANY");
    uint8_t* rule = nullptr;
    // A size above 0 means that the rule was understood, which needs the type that it names. The
    // code comes in a block that the caller has to free.
    EXPECT_GT(GetParsedRule(tree, tree.At("Groups:Order"), 1, &rule), 0);
    BlockFree(rule);
}

TEST(TreeAnalysis, SymbolsCountAsCharacters) {
    struct Case {
        const char* text;
        uint16_t length;
    };
    // A known symbol counts as one character in upper or lower case, and so does a byte in hex
    // digits. What is no symbol counts as it is written: <<0G>> has six, as G is no hex digit, and
    // "<WSP>|<IGNORE" makes 1 + 1 + 7 = 9, as its last bracket is not closed.
    for (const Case& c : {Case{"<CR><LF>", 2},
                          {"<<0D>><<0a>>", 2},
                          {"AB<NULL>", 2},
                          {"<XY>", 4},
                          {"<<0G>>", 6},
                          {"<WSP>|<IGNORE", 9},
                          {"<cr><LetterUpper><DIGIT/>", 3},
                          {"", 0}}) {
        EXPECT_EQ(GetSyntaxLength(c.text, 100), c.length) << c.text;
        std::u16string wide = ToUtf16(c.text);
        // The narrow call gets a limit larger than the texts, the wide one the exact number of
        // units. Both have to arrive at the same count.
        EXPECT_EQ(GetSyntaxLengthEx(wide.data(), static_cast<uint16_t>(wide.size())), c.length) << c.text;
    }
}

TEST(TreeAnalysis, ReportsLieBesideTreesThatWereNeverSaved) {
    const ScratchFolder folder;
    const OpenTree tree = OpenTree::Create((folder / "new.qtt").c_str());
    // Neither a listener nor data for it is needed. The report takes the path given at creation
    // with another ending, though no tree file was written there.
    ValidateTypeDB(tree, nullptr, kAnalyzeCheck, nullptr);
    EXPECT_TRUE(FileExists(folder / "new.dbe"));
}

TEST(TreeAnalysis, CallersWatchAndStopIt) {
    const OpenTree tree = GoodTree();
    EXPECT_EQ(Analyze(tree).result, 1);
    struct Watch {
        std::string tasks;
        int answersLeft = 100;
    };
    // Notes a task when it differs from the one noted last, so repeated calls within a task leave
    // one entry. The answer 1 lets the analysis go on; once answersLeft is used up the answer is
    // 0, which stops it.
    const auto watch = [](AnalyzeState* state) {
        auto& seen = *static_cast<Watch*>(state->pCallbackData);
        const std::string task = std::to_string(state->wCurTask);
        if (!seen.tasks.ends_with(task)) seen.tasks += " " + task;
        return seen.answersLeft-- > 0 ? 1 : 0;
    };
    Watch all, first{"", 0};
    EXPECT_EQ(ValidateTypeDB(tree, watch, kAnalyzeCheck, &all), 1);
    EXPECT_EQ(all.tasks, " 0 1 2 3 4 5 6");

    char path[300];
    GetTreeFileName(tree, path, 299);
    // The last four characters, a dot and three letters, make way for the ending of the report:
    // "x.qtt" becomes "x.dbe".
    const std::string report = std::string(path, strlen(path) - 4) + ".dbe";
    EXPECT_EQ(ReadTextFile(report), kClean);
    ClearSyntax(tree, tree.At("Fields:Note"), kControlInitiator);
    Change(tree, "Fields:Note", [](StructTypeInfo&) {});
    // This listener answers 0 at the first call. The result is 1 all the same, as nothing wrong
    // had been found by then, so callers have to ask DBAnalyzedOK whether the tree was analyzed to
    // the end.
    EXPECT_EQ(ValidateTypeDB(tree, watch, kAnalyzeCheck, &first), 1);
    EXPECT_EQ(DBAnalyzedOK(tree), 0);
    EXPECT_EQ(ReadTextFile(report), std::string("The analysis was stopped.\n") + kClean);
}

TEST(TreeAnalysis, SurvivesWhatItsListenerDoes) {
    const OpenTree tree = GoodTree();
    EXPECT_EQ(Analyze(tree).result, 1);
    struct Listener {
        TypeTreeHandle tree;
        int edits = 0;
    } listener{tree};
    const auto edit = [](AnalyzeState* state) {
        auto& self = *static_cast<Listener*>(state->pCallbackData);
        // Counts the additions that succeed. While the analysis runs, AddType has to refuse, so
        // the count stays at 0 however often the listener is called.
        self.edits += AddType(self.tree, 1, "Other", kClassItem) != 0;
        return 1;
    };
    const auto close = [](AnalyzeState* state) {
        // The "| 1" makes the answer 1 whatever closing returns, so the analysis goes on with a
        // tree whose handle was closed under it. It has to finish its run, and the handle is dead
        // afterwards.
        return CloseTypeDB(static_cast<Listener*>(state->pCallbackData)->tree) | 1;
    };
    EXPECT_EQ(ValidateTypeDB(tree, edit, kAnalyzeCheck, &listener), 1);
    EXPECT_EQ(listener.edits, 0);
    EXPECT_EQ(ValidateTypeDB(tree, close, kAnalyzeCheck, &listener), 1);
    EXPECT_EQ(GetTypeCount(tree), 0);
}

TEST(TreeAnalysis, LargeTreesTakeSeconds) {
    OpenTree tree = OpenTree::Create();
    tree.Add("", "Fields", kClassCategory);
    tree.Add("", "Groups", kClassCategory);
    for (int i = 0; i < 4000; ++i) tree.Add("Fields", "Field" + std::to_string(i), kClassItem);
    for (int i = 0; i < 1000; ++i) {
        const std::string group = "Groups:Group" + std::to_string(i);
        tree.Add("Groups", group.substr(7), kClassGroup);
        for (int part = 0; part < 20; ++part) {
            // Neighbouring groups share fields: Group0 has Field0 to Field19, Group1 has Field7 to
            // Field26. The remainder brings the numbers back to the start once they pass 3999.
            const std::u16string name = ToUtf16("Field" + std::to_string((i * 7 + part) % 4000) + " Fields");
            tree.AddPart(group, name, u"PRESENT($)", 0, 1);
        }
        // The groups form one chain in which Group999 holds Group998 and so on down to Group0.
        // Work that is done again for each level below a group grows quickly here.
        if (i > 0) tree.AddPart(group, ToUtf16("Group" + std::to_string(i - 1)));
    }
    Analyze(tree);  // the time limit of every test tells when it takes minutes
}

TEST(TreeAnalysis, ThousandsOfPartsAreTold) {
    OpenTree tree = OpenTree::Create();
    tree.Add("", "Text", kClassItem);
    tree.Add("", "File", kClassGroup);
    for (int i = 0; i < 1500; ++i) {
        const std::string name = "Record" + std::to_string(i);
        tree.Add("", name, kClassGroup);
        tree.AddPart(name, u"Text");
        // The name serves as the initiator, which is what tells the groups apart. Some begin
        // alike, such as Record1 and Record10, and the analysis still has to find the tree clean.
        Frame(tree, name, kControlInitiator, name.c_str());
        Frame(tree, name, kControlTerminator, "<NL>");
        // With a minimum of 0 and no maximum, each record may be followed by each later one. That
        // makes 1500 * 1499 / 2 = 1124250 pairs to tell apart.
        tree.AddPart("File", ToUtf16(name), u"", 0, 0);
    }
    EXPECT_EQ(Analyze(tree).messages, kClean);
}

}  // namespace
}  // namespace weft
