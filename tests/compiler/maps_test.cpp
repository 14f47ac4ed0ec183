// Whole maps: from a type tree and a map source to a file that loads.

#include "tests/compiler/workshop.h"

namespace weft::test {
namespace {

// Builds a small type tree and map source in a Workshop, compiles one map by name, and reads the
// resulting CompiledMap back as text and numbers. Types, maps, audits and options all go into the
// shop before the compile, and a map in a second source file has to be saved first. Compile hands
// over the finished map, while TryCompile also gives the status and the name of the object that
// stopped it. Output cards are compared through the program that fills them, input types through
// their own program, and rules through their list of operations.
TEST(CompiledMaps, OneTextGoesFromOneCardToAnother) {
    Workshop shop;
    shop.Item("Text", 0, 1, 20);
    shop.Map("Main", {{"Source", "Text"}}, {{"Target", "Text"}}, {{"Target", "=Source"}});
    const CompiledMap map = shop.Compile("Main");

    // Stops the test here if a card is missing, because the following lines index both cards
    // directly.
    ASSERT_EQ(map.Cards().size(), 2u);
    EXPECT_EQ(map.CardName(CardId{0}), "Source");
    EXPECT_EQ(map.Text(Pool::Texts, map.Cards()[0].resource), "Source.txt");
    EXPECT_EQ(map.TypeName(map.Cards()[1].type), "Text");
    EXPECT_EQ(map.Types()[map.Cards()[0].type].item.maxSize, 20);
    EXPECT_EQ(map.MapName(MapId{0}), "Main");
    EXPECT_EQ(ProgramText(map, map.Cards()[1].program), "Required, Rule Text");
    // In a TYPE_NAME the first number is the card, so a bare 0 is the whole of Source. Types below
    // the card would follow it, outermost first.
    EXPECT_EQ(FirstRuleText(map, 1), "TYPE_NAME 0");
}

/// Two items, and files of the given components whose records are rows of items.
void AddRows(Workshop& shop, std::string delimiter, uint8_t place, bool isExplicit) {
    shop.Item("A");
    shop.Item("B");
    // B occurs up to twice so that the program of Row contains a repetition as well as a required
    // part. An empty delimiter selects the implicit format, and then place and isExplicit have no
    // effect.
    shop.Group("Row", {{"A"}, {"B", 0, 2}}, delimiter.empty() ? kFormatImplicit : kFormatDelimited);
    if (!delimiter.empty()) shop.Delimit("Row", delimiter, place, isExplicit);
}

TEST(CompiledMaps, ProgramsTellHowOftenAndBetweenWhat) {
    struct Case {
        const char* what;
        // A max of 0 means any number, as in the second case.
        int32_t min, max;  // of rows in the file
        const char* delimiter;
        // Where the delimiter stands: 0 before each component, 1 between them, 2 after each.
        uint8_t place;
        bool isExplicit;
        const char* file;  // program of a card whose rows a rule fills
        const char* row;   // program of the type Row
    };
    // Minimum and maximum are split into a required and an optional stretch. Two to five rows give
    // RepeatStart 2 for the required ones and RepeatStart 3 for the other 5 - 2. A stretch of one
    // row has no RepeatStart, as the postfix case with one to two rows shows twice. The number
    // after Repeat depends on what is repeated: -4 for B alone, -7 once a delimiter goes with it.
    // A change in the size of an instruction therefore changes these texts.
    const Case cases[] = {
        {"one row", 1, 1, "", 1, true, "ComponentsStart File, Required, Group, Rule Row, ComponentsEnd File",
         "ComponentsStart Row, Required, CallType A, RepeatStart 2, Optional, CallType B, Repeat -4, ComponentsEnd "
         "Row"},
        {"any number, explicit infix", 0, 0, ",", 1, true,
         "ComponentsStart File, Optional, Optional, Group, Rule Row, RepeatWhilePresent -8, ComponentsEnd File",
         "ComponentsStart Row, Required, CallType A, RepeatStart 2, Optional, DelimiterBefore ,, CallType B, "
         "RepeatShared -7, SelfBounded, ComponentsEnd Row"},
        {"two to five, implicit infix", 2, 5, ",", 1, false,
         "ComponentsStart File, RepeatStart 2, Required, Group, Rule Row, RepeatShared -7, OptionalFollow, RepeatStart "
         "3, Optional, Optional, Group, Rule Row, Repeat -8, ComponentsEnd File",
         "ComponentsStart Row, ImplicitInfix, Required, DelimiterBefore ,, CallType A, RepeatStart 2, Optional, "
         "DelimiterOfOptional ,, CallType B, Repeat -7, ComponentsEnd Row"},
        {"postfix", 1, 2, ";", 2, true,
         "ComponentsStart File, Required, Group, Rule Row, OptionalFollow, Optional, Optional, Group, Rule Row, "
         "ComponentsEnd File",
         "ComponentsStart Row, Required, CallType A, ExplicitDelimiter ;, RepeatStart 2, Optional, CallType B, "
         "ExplicitDelimiter ;, RepeatShared -7, SelfBounded, ComponentsEnd Row"},
        {"prefix", 1, 1, "+", 0, false, "ComponentsStart File, Required, Group, Rule Row, ComponentsEnd File",
         "ComponentsStart Row, Required, DelimiterBefore +, CallType A, RepeatStart 2, Optional, DelimiterOfOptional "
         "+, CallType B, Repeat -7, ComponentsEnd Row"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        // A fresh shop for each case, since AddRows adds the same type names every time.
        Workshop shop;
        AddRows(shop, c.delimiter, c.place, c.isExplicit);
        shop.Group("File", {{"Row", c.min, c.max}});
        // Both cards have the type File, so one compile yields both expected texts: the output
        // card's program, where a rule fills the rows, and the program of the type Row itself.
        shop.Map("Main", {{"Source", "File"}}, {{"Target", "File"}}, {{"Row:Target", "=Row:Source"}});
        const CompiledMap map = shop.Compile("Main");
        EXPECT_EQ(ProgramText(map, map.Cards()[1].program), c.file);
        const TypeRecord& file = map.Types()[map.Cards()[0].type];
        // Row is the only component of File, so component 0 leads to it.
        EXPECT_EQ(ProgramText(map, map.TypeProgram(map.ComponentsOf(file)[0].type)), c.row);
    }
}

TEST(CompiledMaps, ObjectsWithoutRulesKeepTheirPlace) {
    Workshop shop;
    shop.Item("A");
    shop.Item("B");
    // A fixed group is filled up to its maxima. A may occur two to three times and B at most once,
    // yet the card gets three required A and one required B, although a rule exists only for A[2].
    shop.Group("Row", {{"A", 2, 3}, {"B", 0, 1}}, kFormatFixed);
    shop.Group("List", {{"A", 0, 3}, {"B", 0, 1}}, kFormatDelimited);
    shop.Delimit("List", ",");
    // The rules of Listed are given with B before A, but the program follows the order of the
    // components. A is set to NONE and still keeps its loop of three with a delimiter in each
    // pass, so that B stays in its position.
    shop.Map("Main", {{"Source", "A"}}, {{"Fixed", "Row"}, {"Listed", "List"}},
             {{"A[2]:Fixed", "=Source"}, {"B:Listed", "=Source"}, {"A:Listed", "=NONE"}});
    const CompiledMap map = shop.Compile("Main");
    EXPECT_EQ(
        ProgramText(map, map.Cards()[1].program),
        "ComponentsStart Row, Required, Rule A, Required, Rule A, Required, Rule A, Required, Rule B, ComponentsEnd "
        "Row");
    // Nothing stands where a rule for A would be called, while the delimiter before it remains.
    // For B the delimiter comes ahead of the second Optional, so it is not tied to B having a
    // value.
    EXPECT_EQ(ProgramText(map, map.Cards()[2].program),
              "ComponentsStart List, ExplicitInfix, RepeatStart 3, Optional, DelimiterBefore ,, Nothing, RepeatShared "
              "-5, Optional, DelimiterBefore ,, Optional, Rule B, SelfBounded, ComponentsEnd List");
}

TEST(CompiledMaps, PartitionsAreChosenAmongThoseWithRules) {
    Workshop shop;
    for (const char* item : {"A", "B"}) shop.Item(item);
    shop.Group("Record", {});
    // Header and Trailer hold the same item, so their content cannot tell them apart. The
    // initiators do that, and they appear in the programs as the part's name with a colon.
    shop.Partition("Record", {{"Header", {"A"}}, {"Line", {"B"}}, {"Trailer", {"A"}}});
    shop.Group("File", {{"Record"}});
    const std::vector<CardOf> source = {{"Source", "File"}}, target = {{"Target", "File"}};
    // Only Line has a rule, so no choice is needed and its initiator becomes a required one.
    shop.Map("One", source, target, {{"B:Line<>Record:Target", "=A:Header<>Record:Source"}});
    // Two parts can be built here. Line has a rule of its own, and Trailer comes in because a
    // whole Trailer is assigned to Record. Header has no rule and is left out of the choice.
    shop.Map("Two", source, target,
             {{"B:Line<>Record:Target", "=\"x\""}, {"Record:Target", "=Trailer<>Record:Source"}});
    shop.Map("All", source, target, {{"Record:Target", "=Record:Source"}});

    const CompiledMap one = shop.Compile("One");
    EXPECT_EQ(ProgramText(one, one.Cards()[1].program),
              "ComponentsStart File, Required, RequiredInitiator Line:, ComponentsStart Line, Required, Rule B, "
              "ComponentsEnd Line, ComponentsEnd File");
    // Card 0, then Record 3, Header 4 and A 7. Types are numbered level by level from File, which
    // is 2, so the three parts take 4 to 6 before their items follow.
    EXPECT_EQ(FirstRuleText(one, 1), "TYPE_NAME 0 3 4 7");

    const CompiledMap two = shop.Compile("Two");
    EXPECT_EQ(ProgramText(two, two.Cards()[1].program),
              "ComponentsStart File, ChoiceStart, Optional, Initiator Line:, ComponentsStart Line, Required, Rule B, "
              "ComponentsEnd Line, AlternativeEnd 18, Required, Group, Rule Trailer, AlternativeEnd 6, ChoiceEnd, "
              "ComponentsEnd File");

    // A whole Record copied to a Record needs no choice among parts in the card's program; one
    // rule covers them.
    const CompiledMap all = shop.Compile("All");
    EXPECT_EQ(ProgramText(all, all.Cards()[1].program),
              "ComponentsStart File, Required, Group, Rule Record, ComponentsEnd File");
    const TypeRecord& record = all.Types()[3];
    ASSERT_TRUE(record.classes.Has(TypeClass::Partitioned));
    // The parts form a chain from firstSubtype through nextSibling, which ends at kNoType. Each
    // part holds an item, so each must have a program beyond the trivial one.
    for (TypeId part = record.firstSubtype; part != kNoType; part = all.Types()[part].nextSibling) {
        EXPECT_TRUE(all.Types()[part].state.Has(TypeState::PartByInitiators));
        EXPECT_GT(all.TypeProgram(part), kTrivialTypeProgram) << all.TypeName(part);
    }
}

TEST(CompiledMaps, MapsMayCallEachOtherAndThemselves) {
    Workshop shop;
    shop.Item("A");
    // The circle takes two steps: both groups are made with A alone, and once both exist each is
    // added to the other.
    shop.Group("Tree", {{"A"}});
    shop.Group("Node", {{"A"}});
    // Groups in a circle: Node holds Tree.
    EXPECT_TRUE(shop.tree.AddPart("Node", u"Tree", u"", 0, 1));
    EXPECT_TRUE(shop.tree.AddPart("Tree", u"Node", u"", 0, 0));
    shop.Map("Main", {{"Source", "Tree"}}, {{"Target", "Tree"}},
             {{"A:Target", "=Deeper(Tree:Node:Source, A:Source)"}, {"Node:Target", "=Deeper(Node:Source)"}});
    shop.Map("Deeper", {{"From1", "Tree"}, {"From2", "A"}}, {{"To1", "Node"}},
             {{"Tree:To1", "=Back(IF(PRESENT(A:From1), A:From1, From2))"}});
    // Closes the circle of calls: Main calls Deeper, Deeper calls Back, and Back calls Deeper
    // again.
    shop.Map("Back", {{"Given", "A"}}, {{"Made", "Tree"}}, {{"A:Made", "=Deeper(NONE, GETANDSET(Given, \"x\"))"}});
    const CompiledMap map = shop.Compile("Main");

    // Deeper is called from three places, twice in Main and once in Back, but is compiled once.
    // Maps are numbered as they are reached, so Main is 0, Deeper 1 and Back 2.
    ASSERT_EQ(map.Maps().size(), 3u);
    EXPECT_EQ(map.MapName(MapId{2}), "Back");
    EXPECT_EQ(map.CardName(map.Maps()[1].firstOutput), "To1");
    // The path Tree:Node:Source reads card 0, Node 4, Tree 2. The inner Tree has the same id as
    // the card's own type, so the circle of groups ends in a reference back instead of new types.
    EXPECT_EQ(FirstRuleText(map, 1),
              "MAP_NAME 1, MAP_PARAMETER_LIST, MAP_PARAMETER, TYPE_NAME 0 4 2, MAP_PARAMETER, TYPE_NAME 0 3");
    EXPECT_TRUE(map.Types()[2].group.flags.Has(GroupFlag::Recursive));
    // What GETANDSET changes in the last map comes from the first one's card.
    EXPECT_EQ(map.Cards()[0].usesGetAndSet, 1);
    // GETANDSET names the card Given, but Given only receives what Deeper was passed, and that
    // comes from Source in Main. The mark therefore belongs to card 0, and Given stays without it.
    EXPECT_EQ(map.Cards()[map.Maps()[2].firstInput].usesGetAndSet, 0);
}

TEST(CompiledMaps, PartsWithoutATypeAreRefused) {
    Workshop shop;
    for (const char* name : {"A", "B", "C"}) shop.Item(name);
    shop.Group("Row", {{"A"}, {"B"}, {"C"}});
    shop.Map("Main", {{"Source", "Row"}}, {{"Target", "A"}}, {{"Target", "=C:Source"}});
    // Deleted only after Row and the map refer to it, which leaves a part of Row without a type.
    EXPECT_EQ(DeleteType(shop.tree, shop.tree.At("B")), 1);
    const Workshop::Result result = shop.TryCompile("Main");
    // The rule asks for C alone, yet the compile fails, because the whole of Row is compiled. The
    // error names the group that holds the lost part, followed by the name of the tree, in the
    // form that cards use for their types.
    EXPECT_EQ(result.status, kCompileBadType);
    EXPECT_EQ(result.object, "Row Trade");
}

TEST(CompiledMaps, MapsOfOneNameMustBeTheSame) {
    for (const bool callsOwnFirst : {true, false}) {
        Workshop shop;
        shop.Item("A");
        shop.Group("Row", {{"A", 0, 2}});
        // Index 0 calls Main's own Helper and index 1 calls Far. With callsOwnFirst true, A[1]
        // gets rules[0] and A[2] gets rules[1]; with false they swap. The clash must be found
        // whichever Helper is reached first.
        const char* const rules[] = {"=Helper(Source)", "=Far(Source)"};
        shop.Map("Main", {{"Source", "A"}}, {{"Target", "Row"}},
                 {{"A[1]:Target", rules[!callsOwnFirst]}, {"A[2]:Target", rules[callsOwnFirst]}});
        shop.Map("Helper", {{"Given", "A"}}, {{"Made", "A"}}, {{"Made", "=Given"}});
        EXPECT_NE(InsertMap(shop.source, "Far", "other.qms"), 0);
        const OpenSource other = OpenSource::Create(shop.Path("other.qms"));
        for (const char* name : {"Far", "Helper"}) {
            const uint16_t map = other.AddMap(name);
            TestCard from{.name = "From1", .type = "A Trade"}, to{.name = "To1", .type = "A Trade"};
            CreateInputCard(other, map, from.Record());
            CreateOutputCard(other, map, to.Record());
            // Far calls the Helper of its own file, which returns a constant, while the Helper
            // beside Main returns its input. Two different maps thus claim one name.
            other.AddRule(map, "To1", std::string(name) == "Far" ? "=Helper(From1)" : "=\"b\"");
        }
        // The compile knows this source only by its file name, so it has to be on disk before
        // TryCompile.
        EXPECT_EQ(SaveMapFile(other, "", kSourceInPlace), 1);
        const Workshop::Result result = shop.TryCompile("Main");
        // A clash of names is reported with this status, and the object is the name that both maps
        // share.
        EXPECT_EQ(result.status, kCompileMapTableFull);
        EXPECT_EQ(result.object, "Helper");
    }
}

TEST(CompiledMaps, ExternalMapsAreCompiledFromTheirOwnSource) {
    Workshop shop;
    shop.Item("A");
    shop.Map("Main", {{"Source", "A"}}, {{"Target", "A"}}, {{"Target", "=Far(Source)"}});
    EXPECT_NE(InsertMap(shop.source, "Far", "other.qms"), 0);
    {
        const OpenSource other = OpenSource::Create(shop.Path("other.qms"));
        for (const char* name : {"Far", "Farther"}) {
            const uint16_t map = other.AddMap(name);
            TestCard from{.name = "From1", .type = "A Trade"}, to{.name = "To1", .type = "A Trade"};
            CreateInputCard(other, map, from.Record());
            CreateOutputCard(other, map, to.Record());
            // Main's source never mentions Farther. Its name has to be looked up in the source of
            // Far, the map that calls it.
            other.AddRule(map, "To1", std::string(name) == "Far" ? "=Farther(From1)" : "=From1");
        }
        EXPECT_TRUE(SaveMapFile(other, "", kSourceInPlace));
    }
    const CompiledMap map = shop.Compile("Main");
    ASSERT_EQ(map.Maps().size(), 3u);
    EXPECT_EQ(map.MapName(MapId{2}), "Farther");

    // Each source says that the other one has it.
    EXPECT_NE(InsertMap(shop.source, "Nowhere", "other.qms"), 0);
    {
        const OpenSource other = OpenSource::Open(shop.Path("other.qms"), kSourceReadWrite);
        EXPECT_NE(InsertMap(other, "Nowhere", "trade.qms"), 0);
        EXPECT_TRUE(SaveMapFile(other, "", kSourceInPlace));
    }
    // Looking for Nowhere leads from one file to the other and back. The search has to end with an
    // error instead of going round.
    const Workshop::Result result = shop.TryCompile("Nowhere");
    EXPECT_EQ(result.status, kCompileNoMap);
    EXPECT_EQ(result.object, "Nowhere");
}

TEST(CompiledMaps, SettingsAndAuditsCome) {
    Workshop shop;
    shop.Item("A");
    shop.Item("B");
    shop.Group("Row", {{"A"}, {"B"}});
    shop.Group("File", {{"Row", 0, 0}, {"B"}});
    const uint16_t main = shop.Map("Main", {{"Source", "File"}}, {{"Target", "A"}}, {{"Target", "=A:Row:Source"}});
    // Four ways to name audited objects: a path with an index, a component by IN, a whole output
    // card, and ANY for each component of Row.
    for (const char* audit : {"A:Row[LAST]:Source", "B IN Source", "Target", "ANY:Row:Source"}) {
        shop.source.AddAudit(main, audit);
    }
    EXEOPTS options;
    // The options are read before they are changed, so that the fields not touched here go back as
    // they were.
    EXPECT_EQ(GetExecOptions(shop.source, main, &options), 1);
    options.bCenturySwitch = 1;
    CopyText(options.szAuditDir, sizeof options.szAuditDir, "logs/main.log");
    EXPECT_EQ(SetExecOptions(shop.source, main, &options), 1);

    const CompiledMap map = shop.Compile("Main");
    EXPECT_EQ(map.Options().bCenturySwitch, 1);
    EXPECT_STREQ(map.Options().szAuditDir, "logs/main.log");
    std::string audits;
    for (const AuditRecord& audit : map.Audits()) {
        const AuditPath path = map.PathOf(audit);
        audits += std::string(path.name) + " =";
        for (size_t i = 0; i < path.steps.size(); ++i) {
            // Step 0 of a path holds a card and the later ones hold types, so the two need
            // different lookups.
            const ObjectStep& step = path.steps[i];
            audits += " " + std::string(i == 0 ? map.CardName(step.Card()) : map.TypeName(step.Type()));
            if (step.pick == Pick::Last) audits += "!";
        }
        audits += "\n";
    }
    // Four audits become five records, since ANY:Row turns into one path for A and one for B, both
    // under the same name. The names lose their source card, but Target, which is nothing but a
    // card, keeps it.
    EXPECT_EQ(
        audits,
        "A:Row[LAST] = Source Row! A\nB = Source B\nTarget = Target\nANY:Row = Source Row A\nANY:Row = Source Row "
        "B\n");
    EXPECT_TRUE(map.Types()[map.Cards()[1].type].releaseFlags.Has(SyntaxFlag::Audited));
}

TEST(CompiledMaps, OnlyWhatRulesAskForIsRecorded) {
    Workshop shop;
    for (const char* item : {"A", "B", "C"}) shop.Item(item);
    shop.Group("Inner", {{"C"}});
    shop.Group("Row", {{"A"}, {"B"}, {"Inner"}});
    shop.Group("File", {{"Row", 0, 0}, {"Inner"}});
    const std::vector<CardOf> source = {{"Source", "File"}}, target = {{"Target", "A"}};
    shop.Map("Part", source, target, {{"Target", "=Each(Row:Source)"}});
    shop.Map("Each", {{"Given", "Row"}}, {{"Made", "A"}}, {{"Made", "=A:Given"}});
    shop.Map("Whole", source, target, {{"Target", "=Inner:Row:Source"}});
    const auto recorded = [&shop](const char* name) {
        const CompiledMap map = shop.Compile(name);
        std::string types;
        for (const TypeId type : map.Types().Ids()) {
            if (map.Types()[type].classes.Has(TypeClass::Recorded)) types += std::string(map.TypeName(type)) + ' ';
        }
        return types;
    };
    // Each asks its input only for A, so B, Inner and C stay unrecorded although Part passes it
    // the whole Row.
    EXPECT_EQ(recorded("Part"), "File Row A ");
    // Inner is used as a whole, so C inside it is recorded too. A is absent, because here it is
    // only the type of the output card.
    EXPECT_EQ(recorded("Whole"), "File Row Inner C ");
}

TEST(CompiledMaps, RulesAreListedForDebuggers) {
    Workshop shop;
    shop.Item("A");
    shop.Item("B");
    shop.Group("Row", {{"A", 0, 3}, {"B"}, {"A", 0, 1}});
    // An empty map ahead of Listed makes the map number in the listing 2, which could not be
    // mistaken for a default of 1.
    shop.Map("Before", {}, {}, {});
    shop.Map("Listed", {{"Source", "A"}}, {{"First", "A"}, {"Target", "Row"}},
             {{"B:Target", "=NONE"}, {"A:Target", "=Source"}, {"A[1]:Target", "=NONE"}, {"First", "=Source"}});
    EXPECT_EQ(shop.TryCompile("Listed", kLinux, 1).status, kCompiled);
    // Each line gives the map, the output card, the rule's position in the source, and a last
    // number that is 1 for First and for A, and 2 for B. So 2,2,1,2 is the first rule, the one for
    // B:Target. Lines follow cards and components, not the order of the rules, and the third rule,
    // A[1]:Target, has no line.
    EXPECT_EQ(ReadTextFile(shop.Path("Listed.qdg")).value_or("none"), "2,1,4,1\n2,2,2,1\n2,2,1,2\n");
}

TEST(CompiledMaps, TreesOfThousandsOfTypesTakeSeconds) {
    constexpr int kTypes = 5000;
    Workshop shop;
    shop.Item("Leaf");
    // Groups that hold the next ones, so that they also nest as deep as there are types.
    for (int i = 0; i < kTypes; ++i) {
        // Each group names the one before it, so they are added upwards from G0, which holds only
        // Leaf.
        std::vector<Workshop::Part> parts = {{"Leaf", 0, 5}};
        if (i > 0) parts.push_back({"G" + std::to_string(i - 1), 0, 1});
        shop.Group("G" + std::to_string(i), parts);
    }
    const std::string top = "G" + std::to_string(kTypes - 1);
    shop.Map("Main", {{"Source", top}}, {{"Target", top}}, {{"Target", "=Source"}});
    // Taken after the tree is built, so that the limit measures the compile and not the setup.
    const auto start = std::chrono::steady_clock::now();
    const CompiledMap map = shop.Compile("Main");
    // The 5000 groups and the single Leaf they share make 5001, and two more entries come ahead of
    // them, which is why the first type of a card has id 2 elsewhere.
    EXPECT_EQ(map.Types().size(), kTypes + 3u);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

}  // namespace
}  // namespace weft::test
