/*
 * Checks what the rule parser tells about rules it refuses: the position it returns, the error
 * code and the message. Parse runs one rule and frees the outcome; GetParserSuggestion and
 * LastError take no rule and speak of the last parse, so they must be asked before the next one.
 * Further tests try the limits of text, code and nesting, null arguments, and buffers too small
 * for a message.
 */
#include <gtest/gtest.h>

#include <string>

#include "design/ruleparse/ruleparse.h"
#include "host/blocks.h"
#include "host/notices.h"
#include "host/texts.h"

namespace weft {
namespace {

// Gives 0 for a valid rule, otherwise the position of the error or one of the kRule numbers. On
// the way it checks that a parsed rule is handed out exactly when the result is 0.
int32_t Parse(const std::string& rule, int32_t kind) {
    ParsedRule* parsed = nullptr;
    const int32_t result = ParseRuleA(rule.c_str(), &parsed, kind);
    EXPECT_EQ(parsed == nullptr, result != 0) << rule;
    BlockFree(parsed);
    return result;
}

std::string LastError() {
    char text[256];
    GetLastParseErrorEx(text, sizeof text);
    return text;
}

// Positions count from 1, and something missing at the end stands one past the text: "= ABS(" has
// 6 characters, so its number is missing at 7. An empty message means that the text is not
// compared.
struct Case {
    int32_t kind;
    const char* rule;
    int32_t position;  ///< of the token that does not fit
    int32_t code;
    const char* message;
};

TEST(RuleErrors, TellWhatIsMissingWhere) {
    // The kind decides how a rule may begin. A map rule without "=" fails at 1 with code 9, while
    // a structure rule that has one fails at 1 with code 1.
    const Case cases[] = {
        {kRuleMap, "= ABS(", 7, 200, "number is missing."},
        {kRuleMap, "= LEFT(A, )", 11, 200, "length is missing."},
        {kRuleMap, "= MID(A, 1, )", 13, 200, ""},
        {kRuleMap, "= JEXIT(A, B, C, )", 18, 200, "parameter is missing."},
        {kRuleMap, "= Map(A, )", 10, 200, "parameter is missing."},
        {kRuleMap, "= EITHER(A, B, )", 16, 200, ""},
        {kRuleMap, "= SUBSTITUTE(A, )", 17, 200, ""},
        {kRuleMap, "= CURRENTDATETIME(}", 19, 201, ""},
        {kRuleMap, "= ABS(A B, 1)", 10, 2, "')' is missing."},
        {kRuleMap, "= LEFT(A)", 9, 3, "',' is missing."},
        {kRuleMap, "= EXTRACT(A)", 12, 4, "',' or WHERE is missing."},
        {kRuleMap, "= ROUND(A", 10, 5, "')' or ',' is missing."},
        {kRuleMap, "= DBLOOKUP(A, \"b\"", 18, 5, "')' or ',' is missing."},
        {kRuleMap, "= JEXIT(A, B, C}", 16, 2, "')' is missing."},
        {kRuleMap, "= GETFILENAME(1)", 15, 6, "')' or type-name is missing."},
        {kRuleMap, "= A[2:B", 6, 7, "']' is missing."},
        {kRuleMap, "= (A", 5, 2, "')' is missing."},
        {kRuleMap, "= 1 2", 5, 11, "end-of-rule is missing."},
        {kRuleMap, "= {\"a\", \"b\"}", 3, 1, "The rule is not valid."},
        {kRuleMap, "= \"x\" + \"y\" + 1", 15, 1, "The rule is not valid."},
        {kRuleMap, "= 0x1F", 3, 1, "The rule is not valid."},
        {kRuleMap, "= \"open", 3, 1, "The rule is not valid."},
        {kRuleMap, "= \"closed\"\"", 11, 11, "end-of-rule is missing."},
        {kRuleMap, "= EXTERNAL_FUNC(A)", 1, 1, "The rule is not valid."},
        {kRuleMap, "A", 1, 9, "'=' is missing."},
        {kRuleMap, " ", 1, 9, "'=' is missing."},
        {kRuleMap, "A = 1", 1, 9, "'=' is missing."},
        {kRuleStructure, "PRESENT(A}", 10, 2, "')' is missing."},
        {kRuleStructure, "MEMBER(A, {1, 2)", 16, 8, "'}' or ',' is missing."},
        {kRuleStructure, "MEMBER(A, {1, \"b\"})", 18, 1000, "Internal error: Mixed literals in series."},
        {kRuleStructure, "= A", 1, 1, "The rule is not valid."},
        {kRuleStructure, "= A +", 6, 1, "The rule is not valid."},
        {kRuleStructure, "A < B < C", 7, 1, "The rule is not valid."},
        {kRuleStructure, "Map(A) = 1", 1, 1, "The rule is not valid."},
        {kRuleStructure, "REJECT(A) = 1", 1, 1, "The rule is not valid."},
        // The first error counts.
        {kRuleMap, "= ABS(A 1) + LEFT(C)", 9, 2, "')' is missing."},
        {kRuleMap, "\xFF", 1, 1, "The rule is not valid."},
    };
    for (const Case& test : cases) {
        EXPECT_EQ(Parse(test.rule, test.kind), test.position) << test.rule;
        EXPECT_EQ(GetParserSuggestion().errorCode, test.code) << test.rule << ": " << LastError();
        EXPECT_TRUE(*test.message == 0 || LastError() == test.message) << test.rule << ": " << LastError();
    }
    // A valid rule also replaces the message, so no error of an earlier parse is left.
    EXPECT_EQ(Parse("= 1", kRuleMap), 0);
    EXPECT_EQ(LastError(), "The rule is valid.");
}

TEST(RuleErrors, ReachTheLimitsOfCode) {
    // The rule has 2 + 1 + 32763 + 1 = 32767 characters, which is still allowed for a text. It is
    // the code that grows too long, as the letters alone take 65526 bytes.
    EXPECT_EQ(Parse("= \"" + std::string(32763, 'x') + "\"", kRuleMap), kRuleTooLong) << "a literal of 65528 bytes";
    EXPECT_EQ(GetParserSuggestion().errorCode, 1000);
    std::string sum = "= A";
    // The text has only 3 + 10000 characters, so again the code meets the limit, not the text.
    for (int i = 0; i < 5000; ++i) sum += "+A";
    EXPECT_EQ(Parse(sum, kRuleMap), kRuleTooLong) << "code above 65535 bytes";
    // The parentheses start at position 3, so 4098 is the 4096th of them.
    EXPECT_EQ(Parse("= " + std::string(5000, '(') + "A", kRuleMap), 4098);
    EXPECT_EQ(LastError(), "Internal error: Parser stack overflow");

    // "= A" and 32764 spaces make 32767 characters, the longest text that is taken. One more space
    // is refused, though the rule means the same.
    const std::string longest = "= A" + std::string(32764, ' ');
    EXPECT_EQ(Parse(longest, kRuleMap), 0);
    EXPECT_EQ(Parse(longest + " ", kRuleMap), kRuleTooLong);
    EXPECT_EQ(LastError(), "The rule is not valid.");
    // This text has 32767 characters too, so the missing parenthesis would be at 32768. The
    // position stays at 32767 instead.
    EXPECT_EQ(Parse("= (" + std::string(32764, ' '), kRuleMap), 32767)
        << "never the number for texts that are too long";
}

TEST(RuleErrors, ArgumentsMustBeThere) {
    // The empty hook drops any notice that these calls give.
    SetNoticeHook([](std::string_view, std::string_view) {});
    ParsedRule* parsed = nullptr;
    EXPECT_EQ(ParseMapRule(nullptr, &parsed), kRuleNoText);
    EXPECT_EQ(ParseMapRule(u"= 1", nullptr), kRuleNoOutput);
    // With both arguments null the result is a number of its own, not that of either one.
    EXPECT_EQ(ParseMapRuleA(nullptr, nullptr), kRuleNoArguments);
}

TEST(RuleErrors, MessagesFitTheirBuffers) {
    Parse("= 1 2", kRuleMap);
    char16_t wide[8];
    EXPECT_EQ(GetLastParseError(wide, 8), 0);
    char narrow[8] = "xxxxxxx";
    // The result is the length of the whole message, 23, though only four characters and the zero
    // fit into 5 bytes. The buffer was filled with x, so the zero must come from the call.
    EXPECT_EQ(GetLastParseErrorEx(narrow, 5), 23);
    EXPECT_STREQ(narrow, "end-");
}

}  // namespace
}  // namespace weft
