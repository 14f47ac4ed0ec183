// Texts that may be rules: whatever people type must give code that can be read, or an error, and tokens.

#include <gtest/gtest.h>

#include <string_view>

#include "design/ruleparse/ruleparse.h"
#include "formats/rule_code.h"
#include "host/blocks.h"
#include "host/texts.h"
#include "tests/fuzz/driver.h"

namespace weft {
namespace {

// Walks the code that ParseRule made without running it: the block must open as a framed rule and
// hold one whole expression, or nothing.
void CheckCode(const ParsedRule* rule) {
    const auto body = OpenRule(RuleBytes(rule));
    ASSERT_TRUE(body && body->framed);
    RuleReader reader(body->code);
    ASSERT_TRUE(reader.AtEnd() || reader.SkipExpression());
    // Bytes left after the expression would mean that the code and its framing disagree.
    ASSERT_TRUE(reader.AtEnd());
}

// Takes no rule, because the token calls answer for the latest parse. It therefore has to follow
// that parse before another one starts.
void AskAboutTokens(size_t units) {
    // One record more than there are tokens, so that tokens[0] exists for the size below even when
    // the text gave none.
    std::vector<TokenRecord> tokens(static_cast<size_t>(GetTokenCount()) + 1);
    tokens[0].size = sizeof(TokenRecord);
    ASSERT_LE(GetAllTokens(tokens.data(), GetTokenCount()), GetTokenCount());
    std::vector<uint8_t> lines(sizeof(TokenRecord) * static_cast<size_t>(GetLineCount() + GetTokenCount()));
    lines[0] = sizeof(TokenRecord);
    // This call is given its room in bytes, where GetAllTokens above is given a number of records.
    ASSERT_EQ(GetAllTokenLines(lines.data(), static_cast<int32_t>(lines.size())), GetLineCount());
    // Tries at most eight positions, however long the text is: 100 units give steps of 13, so 1,
    // 14 and on to 92.
    for (size_t at = 1; at <= units; at += 1 + units / 8) GetMatchingParen(static_cast<int32_t>(at));
}

void ParseEverything(ByteView data) {
    const std::u16string text = ToUtf16(AsText(data));
    char16_t message[100];
    for (int32_t kind : {kRuleMap, kRuleStructure}) {
        ParsedRule* rule = nullptr;
        // The length picks the entry point, so both get tried and a failing input takes the same
        // way each time.
        const bool old = data.size() % 2 != 0;
        const int32_t result = old ? OldParseRule(text.c_str(), &rule, kind) : ParseRule(text.c_str(), &rule, kind);
        // A rule comes back exactly when the result is kRuleValid; any other result must leave the
        // pointer null.
        ASSERT_EQ(result == kRuleValid, rule != nullptr);
        ASSERT_GE(result, 0);
        GetLastParseError(message, static_cast<int32_t>(std::size(message)));
        if (rule && !old) CheckCode(rule);
        BlockFree(rule);
        // Asked after the rule was freed, so the tokens must not depend on its block.
        AskAboutTokens(text.size());
    }
    std::u16string name = text + u'\0';
    IsTypeName(name.c_str());
    int32_t min, max;
    // The two range results are optional: odd lengths ask for them, even lengths pass null.
    if (data.size() % 2) {
        IsComponentName(name.data(), &min, &max);
    } else {
        IsComponentName(name.data(), nullptr, nullptr);
    }
    MakeTypeName(name.data(), u'_');
}

TEST(Fuzz, Rules) {
    std::vector<fuzz::Bytes> seeds;
    for (std::string_view rule :
         {"= IF(Total:Order > 1.5 & PRESENT(Note:Order), \"a\"\"b\" + Name:.:Buyer, NONE)",
          "= Map(EXTRACT(Line IN Order, Kind:Line = \"x\"), SUBSTITUTE(A, \",\", \";\", \" \", \"\"), 2 * (3 - -4) / "
          "N)",
          "= lib->f(LOOKUP(A WHERE B[2] = $[LAST]), EITHER(A, B, C)) /* why\r\nnot */ + // end\n 1E5",
          "MEMBER(Code:A<>B, {\"a\", \"b\", NONE}) | WHEN(A @ B:C != NONE, x = 1, TRUE) ^ NOT(a <= b = c >= d)",
          "Field Name (1:s)", "= REFORMAT(A IN COMPONENT)"})
        seeds.emplace_back(rule.begin(), rule.end());
    fuzz::Run(seeds, ParseEverything);
}

}  // namespace
}  // namespace weft
