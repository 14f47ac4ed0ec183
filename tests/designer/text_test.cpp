// Names in rules, what two rules have each for itself, what is found in a text.
#include <gtest/gtest.h>

#include "designer/model/text/rule_differences.h"
#include "designer/model/text/rule_text.h"
#include "designer/model/text/text_pattern.h"

namespace weft::designer {
namespace {

TEST(RuleTexts, RenameWhatIsNamedAndNothingElse) {
    const struct {
        Mentioned what;
        const char *rule, *old, *now, *renamed;
    } kCases[] = {
        {Mentioned::Card, "=Order(Order)", "Order", "In", "=Order(In)"},
        {Mentioned::Map, "=Order(Order)", "Order", "MakeOrder", "=MakeOrder(Order)"},
        {Mentioned::Card, "=F(In1, \"In1\") + Id:In1[2] /* In1 \" */ + In1:X", "In1", "Src",
         "=F(Src, \"In1\") + Id:Src[2] /* In1 \" */ + In1:X"},
        {Mentioned::Card, "=In1X + In1", "In1", "Source", "=In1X + Source"},
        {Mentioned::Map, "=Old // called\n(A:B)", "Old", "New", "=New // called\n(A:B)"},
        {Mentioned::Map, "=My_Old(A:B) + \"Old(\"", "Old", "New", "=My_Old(A:B) + \"Old(\""},
    };
    for (const auto& [what, rule, old, now, renamed] : kCases)
        EXPECT_EQ(Renamed(rule, what, old, now).toStdString(), renamed) << rule;
}

TEST(RuleTexts, BracketsHavePartnersBehindAnErrorToo) {
    const QString rule = "=IF(ABS(1)=1 x ABS(2),3)";
    const RuleScan scan = RuleScan::Of(rule);
    EXPECT_FALSE(scan.reason.isEmpty());
    EXPECT_EQ(scan.Partner(3), rule.size() - 1);
    EXPECT_EQ(scan.Partner(int(rule.size()) - 1), 3);
    EXPECT_EQ(scan.Partner(1), -1);
}

std::string Marked(const QString& rule, const QList<Passage>& own) {
    QString marked = rule;
    for (auto at = own.rbegin(); at != own.rend(); ++at)
        marked.insert(at->start + at->length, '}').insert(at->start, '{');
    return marked.toStdString();
}

TEST(RuleDifferences, AreTheTokensThatTheOtherLacks) {
    const struct {
        const char *first, *second, *ownOfFirst, *ownOfSecond;
    } kCases[] = {
        {"=A:In1 + 1", "=A:In1 + 2 + B:In1", "=A:In1 + {1}", "=A:In1 + {2 + B:In1}"},
        {"=IF(A:C1=\"x\",1,2)", "=IF(B:C1=\"x\",1,2)", "=IF({A}:C1=\"x\",1,2)", "=IF({B}:C1=\"x\",1,2)"},
        {"=1", "=1", "=1", "=1"},
        {"", "=1", "", "{=1}"},
    };
    for (const auto& [first, second, ownOfFirst, ownOfSecond] : kCases) {
        const RuleDifferences own = CompareRules(first, second, Blanks::Count);
        EXPECT_EQ(Marked(first, own.first), ownOfFirst);
        EXPECT_EQ(Marked(second, own.second), ownOfSecond);
    }
    const RuleDifferences none = CompareRules("=A:B+1", "= A : B\r\n + 1", Blanks::Ignored);
    EXPECT_TRUE(none.first.isEmpty() && none.second.isEmpty());
    EXPECT_FALSE(CompareRules("=\"a b\"", "=\"ab\"", Blanks::Ignored).first.isEmpty());
}

TEST(TextPattern, FindsPartsWholeWordsAndTheRestOfAWord) {
    const struct {
        const char* find;
        TextPattern::Options options;
        const char *text, *replaced;  ///< by "#"
    } kCases[] = {
        {"in", {}, "In1 + main", "#1 + ma#"},
        {"in", {.matchesCase = true}, "In1 + main", "In1 + ma#"},
        {"In", {.isWholeWord = true}, "In1 + In:X", "In1 + #:X"},
        {"In*", {}, "In1 + main:X", "# + ma#:X"},
        {"*in", {}, "In1 + main:X", "#1 + #:X"},
        {"*", {}, "whatever it is", "#"},
        {"a*b", {}, "a*b", "a*b"},
        {"aa", {}, "aaaaa", "##a"},
    };
    for (const auto& [find, options, text, replaced] : kCases)
        EXPECT_EQ(TextPattern(find, options).Replace(text, "#").toStdString(), replaced) << find << " in " << text;
    const TextPattern pattern("a", {});
    EXPECT_EQ(pattern.Find("a-a-a", 1), (Passage{2, 1}));
    EXPECT_EQ(pattern.Find("a-a-a", 4, true), (Passage{2, 1}));
    EXPECT_EQ(pattern.Find("a-a-a", 5), std::nullopt);
}

}  // namespace
}  // namespace weft::designer
