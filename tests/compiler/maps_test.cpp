// Whole maps: from a type tree and a map source to a file that loads.

#include "tests/compiler/workshop.h"

namespace weft::test {
namespace {

std::string RuleText(const CompiledMap& map, uint32_t rule) {
    return DumpRule(map.Entry(Pool::Rules, rule), RuleForm::Compiled);
}

TEST(CompiledMaps, OneTextGoesFromOneCardToAnother) {
    Workshop shop;
    shop.Item("Text", 0, 1, 20);
    shop.Map("Main", {{"From", "Text"}}, {{"To", "Text"}}, {{"To", "=From"}});
    const CompiledMap map = shop.Compile("Main");

    ASSERT_EQ(map.Cards().size(), 2u);
    EXPECT_EQ(map.CardName(0), "From");
    EXPECT_EQ(map.Text(Pool::Texts, map.Cards()[0].resource), "From.txt");
    EXPECT_EQ(map.TypeName(map.Cards()[1].type), "Text");
    EXPECT_EQ(map.Types()[map.Cards()[0].type].item.maxSize, 20);
    EXPECT_EQ(DumpItemProgram(map.ItemPrograms(), map.Cards()[1].program), "0 Required\n1 Rule type 2 rule 3\n6 End\n");
    EXPECT_EQ(RuleText(map, 3), "TYPE_NAME 0\n");
}

}  // namespace
}  // namespace weft::test
