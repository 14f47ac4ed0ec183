// What rule editors learn about a text.

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "design/ruleparse/ruleparse.h"
#include "host/blocks.h"

namespace weft {
namespace {

// Parsing leaves a list of tokens and line ends behind, and GetTokenCount, GetTokenInfo,
// GetAllTokens and GetMatchingParen read it, so each test scans first and asks afterwards. The
// parsed rule is freed at once because the list does not depend on it.
void Scan(const char16_t* rule) {
    ParsedRule* parsed = nullptr;
    ParseMapRule(rule, &parsed);
    BlockFree(parsed);
}

/// Every entry as class@position, the line ends too.
std::string Entries(const char16_t* rule) {
    Scan(rule);
    std::string text;
    for (int32_t i = 0; i < GetTokenCount(); ++i) {
        int32_t tokenClass, position;
        GetTokenInfo(i, &tokenClass, &position, nullptr);
        text += (i ? " " : "") + std::to_string(tokenClass) + "@" + std::to_string(position);
    }
    return text;
}

// Positions count characters from 1. Before a round bracket a name has class 3, or 5 in the case
// of ABS, even with a comment between. Digits that run into letters, as in 12ab, are a name (4).
// The end of the text adds a 513 unless a comment reaches it.
TEST(RuleTokens, HaveClassesAndPositions) {
    const struct {
        const char16_t* rule;
        const char* entries;
    } cases[] = {
        {u"= A + 1", "1@1 513@2 4@3 513@4 1@5 513@6 2@7 513@8"},
        {u"=ABS (M(x))", "1@1 5@2 513@5 1@6 3@7 1@8 4@9 1@10 1@11 513@12"},
        {u"=ABS/*a*/(LAST(", "1@1 5@2 7@5 1@10 3@11 1@15 513@16"},
        {u"=l->f\n(\"a\"\"\")", "1@1 8@2 512@6 514@6 1@7 6@8 1@13 513@14"},
        {u"=1.5+.5+5.+1E5+1E5x+12ab", "1@1 2@2 1@5 2@6 1@8 2@9 1@11 2@12 1@15 4@16 1@20 4@21 513@25"},
        {u"=1..2", "1@1 2@2 2@4 513@6"},
        {u"=.+\"", "1@1 0@2 1@3 0@4 513@5"},
        {u"=a:..:b<>c<=d", "1@1 4@2 1@3 4@7 1@8 4@10 1@11 4@13 513@14"},
        {u"/*a\r\nb*/\r\n\t// c", "7@1 514@4 512@5 514@5 7@6 514@9 512@10 514@10 513@11 7@12"},
        {u"/* open", "7@1"},
        {u"=\u00E9t\u00E9\uFF08\uFF11\uFF09\u3000\u4E2D", "1@1 3@2 1@5 2@6 1@7 513@8 4@9 513@10"},
        {u"", "513@1"},
    };
    for (const auto& test : cases) EXPECT_EQ(Entries(test.rule), test.entries);
}

TEST(RuleTokens, FillTheCallersRecords) {
    Scan(u"= A + 1");
    TokenRecord records[8] = {{8}};
    // Two places less the eight entries of this text, its end included, make -6. With room enough
    // the end is not counted, hence 7.
    EXPECT_EQ(GetAllTokens(records, 2), -6);
    ASSERT_EQ(GetAllTokens(records, 8), 7);
    EXPECT_EQ(records[3].tokenClass, 1) << "blanks";
    EXPECT_EQ(records[6].position, 7);
    EXPECT_EQ(records[6].length, 1);
    EXPECT_EQ(records[6].isBeforeError, 1);

    Scan(u"= A 1 )");
    ASSERT_EQ(GetAllTokens(records, 8), 7) << "also behind the error";
    // The error is the 1 at position 5, so the blank at index 3 is the last record before it.
    EXPECT_EQ(records[3].isBeforeError, 1);
    EXPECT_EQ(records[4].isBeforeError, 0);

    int32_t tokenClass = 5, length = 5;
    // The eight entries have indexes 0 to 7, so index 8 sets both outputs to 0.
    GetTokenInfo(8, &tokenClass, nullptr, &length);
    EXPECT_EQ(tokenClass + length, 0);
    TokenRecord wrong[8] = {};
    EXPECT_EQ(GetAllTokens(wrong, 8), 0);
}

TEST(RuleTokens, FillRecordsByLine) {
    Scan(u"= A +\r\nBC /*\r\n*/");
    const int32_t needed = 8 * (GetLineCount() + GetTokenCount());
    std::vector<uint8_t> buffer(static_cast<size_t>(needed), 0);
    buffer[0] = 8;
    // One byte too few is answered with -1.
    EXPECT_EQ(GetAllTokenLines(buffer.data(), needed - 1), -1);
    ASSERT_EQ(GetAllTokenLines(buffer.data(), needed), 3);

    std::string lines;
    for (size_t i = 0; i < 3; ++i) {
        LineRecord line;
        std::memcpy(&line, &buffer[i * sizeof line], sizeof line);
        for (size_t k = 0; k < line.tokenCount; ++k) {
            TokenRecord token;
            // The line records come first, and firstToken is an offset in bytes from the start of
            // the buffer.
            std::memcpy(&token, &buffer[line.firstToken + k * sizeof token], sizeof token);
            lines += std::to_string(token.tokenClass) + "@" + std::to_string(token.position) + " ";
        }
        lines += "/ ";
    }
    // Positions start at 1 again in each line, and a comment over two lines gives a token in both.
    EXPECT_EQ(lines, "1@1 1@2 4@3 1@4 1@5 / 4@1 1@3 7@4 / 7@1 / ");
}

TEST(RuleTokens, BracketsHavePartners) {
    Scan(u"= F(A, (B))");
    // Arguments and results are positions in the text, not token indexes: the bracket behind F is
    // at 4, and its partner at 11.
    EXPECT_EQ(GetMatchingParen(4), 11);
    EXPECT_EQ(GetMatchingParen(10), 8);
    EXPECT_EQ(GetMatchingParen(3), 0);
    Scan(u"= ABS(1 2) + MAX(A[1])");
    EXPECT_EQ(GetMatchingParen(17), 22) << "also behind an error";
    EXPECT_EQ(GetMatchingParen(19), 21);
}

}  // namespace
}  // namespace weft
