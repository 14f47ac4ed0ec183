/*
 * Takes number patterns into wide and narrow number attributes and back, and reads a pattern out
 * of attributes that give sign and separators only by number.
 */
#include "design/number_format.h"

#include <gtest/gtest.h>

#include "design/treestore/treestore.h"

using namespace weft;

TEST(NumberFormat, GoesIntoAttributesAndBack) {
    for (const char* text : {"", "{L-+1#[',']###'.'2##2}", "{T+'cr'-'dr'1#'.'###}", "{L-1####9V2}"}) {
        const auto pattern = ParseNumberPattern(text);
        ASSERT_TRUE(pattern) << text;

        StructNumberAttributesEx wide{};
        NumberFormatTexts<char16_t> wideTexts;
        wideTexts.Apply(*pattern, wide);
        // Both sides are written out by NumberPatternText, so the spelling of the input does not
        // matter.
        EXPECT_EQ(NumberPatternText(NumberPatternOf(wide)), NumberPatternText(*pattern));

        StructNumberAttributes narrow{};
        NumberFormatTexts<char> narrowTexts;
        narrowTexts.Apply(*pattern, narrow);
        EXPECT_EQ(NumberPatternText(NumberPatternOf(narrow)), NumberPatternText(*pattern));
    }
}

TEST(NumberFormat, KnowsSignsAndSeparatorsByNumber) {
    StructNumberAttributes number{};
    // Sign 1 puts the minus behind the number; separator 3 is the comma and 1 the point.
    number.bySign = 1;
    number.byNumSepFlags = number.byDecSepFlags = kSeparatorByKind;
    number.wNumSepItem = 3;
    number.wDecSepItem = 1;
    const NumberPattern pattern = NumberPatternOf(number);
    EXPECT_EQ(pattern.minus.trailing, "-");
    EXPECT_EQ(pattern.thousands.text, ",");
    EXPECT_EQ(pattern.decimal.text, ".");
    EXPECT_TRUE(pattern.decimal.required);
}
