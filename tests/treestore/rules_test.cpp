// What the names in a component's rule denote.

#include <gtest/gtest.h>

#include "design/ruleparse/ruleparse.h"
#include "formats/rule_code.h"
#include "host/blocks.h"
#include "tests/treestore/open_tree.h"

namespace weft {
namespace {

using test::OpenTree;

/// Root(Batch[Order],Line[Kind Sku],Order[Head Line],Head,Kind(Big,Small),Sku)
OpenTree NestedTree() {
    OpenTree tree = OpenTree::Create("Root");
    // Kind has to exist before Big and Small can be added beneath it.
    for (const char* name : {"Head", "Kind", "Sku"}) tree.Add("", name, kClassItem);
    for (const char* name : {"Big", "Small"}) tree.Add("Kind", name, kClassItem);
    for (const char* name : {"Batch", "Order", "Line"}) tree.Add("", name, kClassGroup);
    StructTypeInfo info{};
    // The properties are read first and written back whole, so that only the partitioning changes.
    GetTypeInfo(tree, tree.At("Kind"), &info);
    info.bPartitioned = 1;
    SetTypeInfo(tree, tree.At("Kind"), &info);
    // The order of these calls is the order of the components. The batch's only component, the
    // order, gets index 0, which CodeOf relies on.
    for (const char16_t* name : {u"Kind", u"Sku"}) EXPECT_TRUE(tree.AddPart("Line", name));
    for (const char16_t* name : {u"Head", u"Line"}) EXPECT_TRUE(tree.AddPart("Order", name));
    EXPECT_TRUE(tree.AddPart("Batch", u"Order"));
    return tree;
}

/// The code of the rule on the batch's order, with names in place of numbers.
std::string CodeOf(const OpenTree& tree, const std::u16string& rule) {
    // The component takes a pointer to writable text, so the rule is copied into a string that
    // outlives the call.
    std::u16string text = rule;
    StructComponentEx component{};
    component.lpszRule = text.data();
    const uint16_t batch = tree.At("Batch");
    // Setting the rule must succeed and keep its text even when its names denote nothing; that
    // shows only in the size of the code below.
    EXPECT_EQ(SetComponentEx(tree, batch, 0, &component), 1);
    EXPECT_EQ(tree.PartAt(batch, 0).rule, ToUtf8(rule));
    uint8_t* code = nullptr;
    const uint16_t size = GetParsedRule(tree, batch, 0, &code);
    // The code belongs to the caller. Adopting it before the size is looked at covers the early
    // return as well, and the block must outlive the reader, which works on its bytes.
    const Block block = Block::Adopt(code);
    std::string names;
    if (size == 0) return names;
    const std::optional<RuleBody> body = OpenRule({code, size});
    RuleReader reader(body->code);
    // Records come with the operator ahead of its operands, so COUNT(Sku IN Order) = 3 begins with
    // EQ_OP. Constants appear by opcode only, without their value.
    while (auto record = reader.Next()) {
        if (!names.empty()) names += ' ';
        names += FindOpcode(record->code)->name;
        char name[100] = "";
        const bool isPath = record->Is(Opcode::TypeName);
        // Only TypeName records hold a path; for others the loop runs over an empty vector.
        for (const ObjectStep& step : isPath ? *ReadObjectSteps(record->data) : std::vector<ObjectStep>()) {
            // The code numbers types from 0 and the tree from 1, hence the + 1 here and below.
            names += std::string("/") + GetTypeName(tree, step.number + 1, name, 99);
            if (step.pick != Pick::Every) names += "[" + std::to_string(step.occurrence) + "]";
        }
        // These two kinds hold a single type number at the start of their data instead of a path.
        if (record->Is(Opcode::Type) || record->Is(Opcode::ComponentOp)) {
            names += std::string("/") + GetTypeName(tree, LoadLe16(record->data.data()) + 1, name, 99);
        }
    }
    return names;
}

TEST(TreeRules, NamesDenoteTypes) {
    const OpenTree tree = NestedTree();
    struct Case {
        const char16_t* rule;
        const char* code;
    };
    // A rule names types from the inside out, the code from the outside in. "." stands for the
    // levels between, so Sku:.:Order gains Line, while Sku:Order without it denotes nothing and
    // gives no code. IN keeps the pair as it is, and $ in a path becomes the component itself,
    // Order.
    for (const Case& c : {
             Case{u"PRESENT(Order)", "PRESENT TYPE_NAME/Order"},
             {u"PRESENT(Head:Order)", "PRESENT TYPE_NAME/Order/Head"},
             {u"PRESENT(Sku:Line[2]:$)", "PRESENT TYPE_NAME/Order/Line[2]/Sku"},
             {u"PRESENT(Sku:.:Order)", "PRESENT TYPE_NAME/Order/Line/Sku"},
             {u"PRESENT(Big:.:Order)", "PRESENT TYPE_NAME/Order/Line/Kind/Big"},
             {u"PRESENT(Big<>Kind:Line:Order)", "PRESENT TYPE_NAME/Order/Line/Kind/Big"},
             {u"COUNT(Sku IN Order) = 3", "EQ_OP COUNT TYPE_NAME/Order/Sku FLOAT_CONSTANT"},
             {u"INDEX($) = 3", "EQ_OP DOLLARNAME FLOAT_CONSTANT"},
             {u"PARTITION(Kind:Line:Order, Small)", "PARTITION_OP TYPE_NAME/Order/Line/Kind TYPE/Small"},
             {u"PRESENT(Sku IN COMPONENT)", "PRESENT COMPONENT_OP/Sku"},
             {u"PRESENT(Sku:Order)", ""},
             {u"PRESENT(Nothing)", ""},
         }) {
        EXPECT_EQ(CodeOf(tree, c.rule), c.code) << ToUtf8(c.rule);
    }
}

// Parses each rule without the tree, then tests its names against the tree and checks the result
// and the span of the name at fault.
TEST(TreeRules, TellsWhichNameIsWrong) {
    const OpenTree tree = NestedTree();
    struct Case {
        const char16_t* rule;
        uint16_t result, begin;
        int16_t end;
    };
    // The span counts characters from 0 and excludes its end: in "1 = Sku:.:Nothing" the unknown
    // name covers 10 to 17. An unknown name gives 4. The last rule gives 3, as Order exists but
    // not inside Order.
    for (const Case& c : {Case{u"Head:Order = 1", 0, 0, 0},
                          {u"1 = Sku:.:Nothing", 4, 10, 17},
                          {u"Nothing:Line:Order = 1", 4, 0, 7},
                          {u"COUNT(Nothing IN Order) > 1", 4, 6, 13},
                          {u"1 = Sku : Nothing in Order", 4, 10, 17},
                          {u"Order:.:Order = 1", 3, 0, 5}}) {
        ParsedRule* parsed = nullptr;
        // Parsing must succeed even with unknown names, as it is given no tree to look them up in.
        ASSERT_EQ(OldParseRule(c.rule, &parsed, kRuleStructure), 0) << ToUtf8(c.rule);
        // The record starts with nines, so the zeros expected for the correct rule must be written
        // by the test call.
        RuleTestRecordEx test{c.rule, reinterpret_cast<uint8_t*>(parsed), tree.At("Batch"), 0, 9, 9};
        EXPECT_EQ(TestRuleEx(tree, &test), c.result) << ToUtf8(c.rule);
        EXPECT_EQ(test.wErrorStart, c.begin) << ToUtf8(c.rule);
        EXPECT_EQ(test.wErrorEnd, c.end) << ToUtf8(c.rule);
        // The record only borrows the parsed rule, so it is freed here, after the last use.
        BlockFree(parsed);
    }
    // A record without parsed code gives 1, however plain its rule text.
    RuleTestRecordEx none{u"1 = 1", nullptr, 1, 0, 0, 0};
    EXPECT_EQ(TestRuleEx(tree, &none), 1);
}

}  // namespace
}  // namespace weft
