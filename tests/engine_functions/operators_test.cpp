// Operators, conditions, and functions that choose among values or change single bits.

#include "tests/engine_functions/value_table.h"

namespace weft::test {
namespace {

// Checks operators and choosing functions by their values, and conditions by the branch that IF
// takes. Both tests end in Check, so a condition must first be wrapped into a rule that writes
// text.
TEST(Operators, Values) {
    // Bits are counted from 1 at the high end of a byte, so bit 8 is the lowest: setting it in 4
    // gives 5. EITHER skips empty values and gives nothing when none is left.
    Check({
        {R"(NUMBERTOTEXT(1 + 2 * 3 - 8 / 4))", "5"},
        {R"(NUMBERTOTEXT(-ABS(3)))", "-3"},
        {R"(NUMBERTOTEXT(ABS(-2.50)))", "2.50"},
        {R"("für " + "€" + SYMBOL(33))", "für €!"},
        {R"("" + "a")", "a"},
        {R"("" + "")", "NONE"},
        {R"(EITHER("", "b", "c"))", "b"},
        {R"(EITHER("", ""))", "NONE"},
        {R"(EITHER("a", "b"))", "a"},
        {R"(NUMBERTOTEXT(SETON(4, 8)))", "5"},
        {R"(NUMBERTOTEXT(SETOFF(5, 8)))", "4"},
        {R"(REVERSEBYTE("abc"))", "cba"},
        {R"(NUMBERTOTEXT(MAX(TEXTTONUMBER("7"))))", "7"},
        {R"(SERIESTOTEXT("ab"))", "ab"},
        {"GETFILENAME()", "NONE"},
        {"LASTERRORCODE()", "0"},
        {"LASTERRORMSG()", "NONE"},
        {R"(STREAMTOHEXTEXT(ECHOIN(1, "ä") + ECHOIN(2, "€")))", "202D494531533220C3A4202D494532533320E282AC"},
    });
}

TEST(Operators, Conditions) {
    // Every entry must be true, so a false case is written with NOT. Texts compare by character,
    // hence "10" < "9", while numbers compare by value. WHEN with a false first condition takes
    // the third one, or holds if there is none.
    const std::vector<std::string> hold = {
        "TRUE",
        "NOT(FALSE)",
        "TRUE & NOT(FALSE) | FALSE",
        "TRUE ^ FALSE",
        R"("abc" = "abc")",
        R"("it's" != "itüs")",
        R"("abc" < "abd")",
        R"(UPPERCASE("é") = "É")",
        R"(TEXTTONUMBER("10") > TEXTTONUMBER("9.5"))",
        R"("10" < "9")",
        R"(TEXTTODATE("20240131") < TEXTTODATE("20240201"))",
        R"(LEFT("a", 0) = NONE)",
        R"(ISNUMBER("0123"))",
        R"(NOT(ISNUMBER("1.5")))",
        R"(ISALPHA("äb€") | ISALPHA("äb"))",
        R"(ISUPPER("AB") & ISLOWER("ab") & NOT(ISLOWER("aB")))",
        R"(MEMBER("b", {"a", "b"}))",
        R"(WHEN(FALSE, FALSE, TRUE))",
        R"(WHEN(FALSE, FALSE))",
        "TESTON(1, 8) & TESTOFF(1, 7)",
    };
    std::vector<RuleValue> table;
    // A false condition shows up as "no", which differs from the "NONE" of a rule that writes
    // nothing.
    for (const std::string& condition : hold) table.push_back({"IF(" + condition + R"(, "yes", "no"))", "yes"});
    Check(table);
}

}  // namespace
}  // namespace weft::test
