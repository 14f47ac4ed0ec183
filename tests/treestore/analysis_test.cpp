// What the analysis finds in trees, and what it makes of names that denoted nothing before.

#include <gtest/gtest.h>

#include "design/treestore/treestore.h"
#include "host/blocks.h"
#include "tests/host/scratch_folder.h"
#include "tests/treestore/open_tree.h"

namespace weft {
namespace {

using test::OpenTree;

struct Findings {
    std::string messages;
    int result = 0;
};

/// The messages that the analysis gives its caller. The report lies beside the saved tree.
Findings Analyze(const OpenTree& tree, uint32_t flags = kAnalyzeCheck) {
    static const ScratchFolder folder;
    EXPECT_EQ(SaveTypeDB(tree, (folder / "tree.qtt").c_str(), 0, 0), 1);
    Findings findings;
    const auto watch = [](AnalyzeState* state) {
        auto& found = *static_cast<Findings*>(state->pCallbackData);
        if (state->lpszError) found.messages += ToUtf8(state->lpszError);
        return 1;
    };
    findings.result = ValidateTypeDB(tree, watch, flags, &findings);
    return findings;
}

TEST(TreeAnalysis, ComponentsMayBeNamedBeforeTheirTypes) {
    OpenTree tree = OpenTree::Create();
    tree.Add("", "Groups", kClassCategory);
    tree.Add("Groups", "Order", kClassGroup);
    EXPECT_TRUE(tree.AddPart("Groups:Order", u"Amount Fields", u"Amount Fields > 0"));
    EXPECT_TRUE(tree.AddPart("Groups:Order", u"Note Fields", u"PRESENT(Amount Fields)", 0, 1));
    tree.Add("", "Fields", kClassCategory);
    tree.Add("Fields", "Amount", kClassItem);
    tree.Add("Fields", "Note", kClassItem);
    EXPECT_EQ(DBAnalyzedOK(tree), 0);
    const Findings findings = Analyze(tree);
    EXPECT_EQ(findings.messages, "No errors or warnings were found.\n");
    EXPECT_EQ(findings.result, 1);
    EXPECT_EQ(DBAnalyzedOK(tree), 1);
    EXPECT_EQ(tree.PartAt(tree.At("Groups:Order"), 0).type, tree.At("Fields:Amount"));
    uint8_t* rule = nullptr;
    EXPECT_GT(GetParsedRule(tree, tree.At("Groups:Order"), 1, &rule), 0);
    BlockFree(rule);
}

}  // namespace
}  // namespace weft
