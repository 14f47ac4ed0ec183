// What cannot be compiled, and the object that is named then.

#include "tests/compiler/workshop.h"

namespace weft::test {
namespace {

// Provokes compile failures one at a time and checks the status together with the object named for
// it. The fixture holds a small tree with one usable group, Row, and one that cannot be compiled,
// List; the tests add maps, cards, rules or audits to it and mostly go through TryCompile. The
// last test calls the compiler's own functions instead, to reach the arguments, the output file
// and the handle. Several tests mend one fault before they make the next, so their steps depend on
// their order.
class CompileFailures : public testing::Test {
  protected:
    CompileFailures() {
        shop.Item("A");
        shop.Group("Row", {{"A", 0, 2}});
        shop.Group("List", {{"A"}}, kFormatDelimited);  // without a delimiter
    }
    const std::vector<CardOf> from = {{"Source", "Row"}}, to = {{"Target", "Row"}};
    Workshop shop;
};

TEST_F(CompileFailures, NameTheirObject) {
    const std::vector<CardOf>&ok = from, &out = to;
    struct Case {
        std::vector<CardOf> inputs, outputs;
        std::vector<RuleOf> rules;
        uint16_t status;
        std::string object;
    };
    // An unknown component gives kCompileNoObject on the left of a rule, but kCompileBadReference
    // on the right. The index 70000 is beyond both the two A that a Row may have and the 65535 of
    // a 16 bit number.
    const Case cases[] = {
        {{{"Source", "Lost"}}, out, {}, kCompileNoInputType, "Source"},
        {ok, {{"Target", "Lost"}}, {}, kCompileNoOutputType, "Target"},
        {{{"Source", "List"}}, out, {}, kCompileBadType, "List Trade"},
        {ok, out, {{"A:Target", "=Source +"}}, kCompileBadRule, "A:Target=Source +"},
        {ok, out, {{"A::Target", "=Source"}}, kCompileBadRule, "A::Target=Source"},
        {ok, out, {{"A:Nowhere", "=Source"}}, kCompileNoCard, "A:Nowhere=Source"},
        {ok, out, {{"A:Source", "=Source"}}, kCompileNoCard, "A:Source=Source"},
        {ok, out, {{"B:Target", "=Source"}}, kCompileNoObject, "B:Target=Source"},
        {ok, out, {{"A:Target", "=B:Source"}}, kCompileBadReference, "A:Target=B:Source"},
        {ok, out, {{"A:Target", "=A[70000]:Source"}}, kCompileBadReference, "A:Target=A[70000]:Source"},
        {ok, out, {{"A:Target", "=Lost(Source)"}}, kCompileNoMap, "Lost"},
        {ok,
         out,
         {{"A:Target", "=DBLOOKUP(\"select 1\", \"trade.mdq\", \"db\")"}},
         kCompileRuleQueryFile,
         "A:Target=DBLOOKUP(\"select 1\", \"trade.mdq\", \"db\")"},
    };
    int number = 0;
    for (const Case& c : cases) {
        SCOPED_TRACE(c.object);
        // All cases share one shop, so each gets a map name of its own; the broken maps before it
        // stay in the source and must not disturb it.
        const std::string map = "Map" + std::to_string(++number);
        shop.Map(map, c.inputs, c.outputs, c.rules);
        const Workshop::Result result = shop.TryCompile(map);
        EXPECT_EQ(result.status, c.status);
        EXPECT_EQ(result.object, c.object);
        EXPECT_TRUE(result.file.empty());
    }
}

TEST_F(CompileFailures, TreesAndDatabasesThatAreNotThere) {
    const uint16_t map = shop.Map("Main", from, to, {});
    shop.Map("Called", {{"Given", "Row"}}, {{"Made", "Row"}}, {});
    // One card serves the whole test: its fields are changed step by step and Record() is called
    // again for each use.
    TestCard card{.name = "Card", .type = "Row Trade", .tree = "lost.qtt"};
    EXPECT_EQ(CreateInputCard(shop.source, map, card.Record()), 2);
    EXPECT_EQ(shop.TryCompile("Main").status, kCompileNoInputTree);
    const uint16_t other = shop.Map("Other", from, to, {});
    EXPECT_EQ(CreateOutputCard(shop.source, other, card.Record()), 2);
    EXPECT_EQ(shop.TryCompile("Other").status, kCompileNoOutputTree);
    // The tree has to be found now, or the compile would stop at it again and never come to the
    // database.
    card.tree = "trade.qtt";
    card.record.byIOType = 5;
    EXPECT_EQ(SetInputCard(shop.source, map, 2, card.Record()), 1);
    const Workshop::Result result = shop.TryCompile("Main");
    EXPECT_EQ(result.status, kCompileInputDatabase);
    EXPECT_EQ(result.object, "Card (a query file, or what is wanted of it, is not named)");

    // Called maps use only trees that the first map has.
    EXPECT_EQ(DeleteInputCard(shop.source, map, 2), 1);
    // Main is whole again without its second card; this rule is what brings the map Called into
    // the compile.
    EXPECT_NE(shop.source.AddRule(map, "A:Target", "=Called(Source)"), 0);
    card.tree = "other.qtt";
    // Map 2 is Called, the second one made in this test, and card 1 its only input.
    EXPECT_EQ(SetInputCard(shop.source, 2, 1, card.Record()), 1);
    const Workshop::Result called = shop.TryCompile("Main");
    EXPECT_EQ(called.status, kCompileTreeNotOpen);
    EXPECT_EQ(called.object, "Card Card in map Called");
}

TEST_F(CompileFailures, ComponentRulesTellTheirType) {
    // Nothing in the tree is called Nobody. Main has no rules of its own, so the status can only
    // come from this component rule.
    shop.Group("Ruled", {{"A", 1, 1, "PRESENT(Nobody)"}});
    shop.Map("Main", {{"Source", "Ruled"}}, to, {});
    const Workshop::Result result = shop.TryCompile("Main");
    EXPECT_EQ(result.status, kCompileBadRule);
    EXPECT_EQ(result.object, "A PRESENT(Nobody) in Type Ruled of Ruled Trade");
}

TEST_F(CompileFailures, AuditsOfNothing) {
    const uint16_t map = shop.Map("Main", from, to, {});
    shop.source.AddAudit(map, "B:Source");
    const Workshop::Result result = shop.TryCompile("Main");
    // A compile cancelled by its caller has this status too; here the object tells that an audit
    // was the cause.
    EXPECT_EQ(result.status, kCompileCancelled);
    EXPECT_EQ(result.object, "Audit for type \"B:Source\" in Map Main");

    // The same check without a compile: the path is looked up from the given type, and A[2] is
    // just within the two that Row allows. A tree of 0 makes it false.
    EXPECT_TRUE(IsAuditValid(shop.tree, shop.tree.At("Row"), u"A[2]:Source"));
    EXPECT_TRUE(IsAuditValid(shop.tree, shop.tree.At("Row"), u"ANY:Source"));
    EXPECT_FALSE(IsAuditValid(shop.tree, shop.tree.At("Row"), u"B:Source"));
    EXPECT_FALSE(IsAuditValid(0, 1, u"A:Source"));
}

TEST_F(CompileFailures, CallerAndFiles) {
    shop.Map("Main", from, to, {{"A:Target", "=\"x\""}});
    ASSERT_EQ(shop.TryCompile("Main").status, kCompiled);
    const std::u16string source = ToUtf16(shop.Path("trade.qms"));
    // Room for five characters and the closing zero, so Somewhere is cut to Somew. The dash shows
    // whether a compile has written here at all: it is still there after the first two failures.
    char16_t object[6] = u"-";
    const auto compile = [&](const std::u16string& path, const char16_t* map, const char16_t* output, int32_t cancel) {
        return CompileMap(path.c_str(), map, output, &cancel, object, kLinux, 6, 0);
    };
    EXPECT_EQ(compile(source, u"Main", u"out.qmc", 1), kCompileCancelled);
    EXPECT_EQ(compile(ToUtf16(shop.Path("lost.qms")), u"Main", u"out.qmc", 0), kCompileNoMapSource);
    EXPECT_EQ(ToUtf8(object), "-");
    EXPECT_EQ(compile(source, u"Somewhere", u"out.qmc", 0), kCompileNoMap);
    EXPECT_EQ(ToUtf8(object), "Somew");
    EXPECT_EQ(compile(source, u"Main", u"nowhere/out.qmc", 0), kCompileNoOutputFile);
    // On Linux /dev/full can be opened but refuses each write for lack of space, which tells this
    // status from the one above, where the folder is missing and no file can be made.
    EXPECT_EQ(compile(source, u"Main", u"/dev/full", 0), kCompileWriteFailed);
    // With null for every pointer and no room for an object, the missing source is still reported
    // by status.
    EXPECT_EQ(CompileMap(nullptr, nullptr, nullptr, nullptr, nullptr, ~0u, 0, 1), kCompileNoMapSource);

    // A handle goes with the compile.
    const MapSourceHandle handle = OpenMapFile(shop.Path("trade.qms").c_str(), kSourceRead);
    const std::u16string output = ToUtf16(shop.Path("dynamic.qmc"));
    EXPECT_EQ(CompileDynamicMap(handle, u"Main", output.c_str(), kLinux, nullptr, nullptr, 0), kCompiled);
    // The handle was not closed here, yet it has no maps any more; a caller who needs the source
    // again has to open it anew.
    EXPECT_EQ(GetMapCount(handle), 0);
    EXPECT_TRUE(FileExists(output));
}

}  // namespace
}  // namespace weft::test
