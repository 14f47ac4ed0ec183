// Functions about numbers, and numbers in other forms.

#include "tests/engine_functions/value_table.h"

namespace weft::test {
namespace {

// Pins number functions by the text of their results, with one table for calculation, one for
// division by zero, one for texts and one for packed, zoned and similar forms. Three outcomes must
// be kept apart: a number, nothing ("NONE"), and the row of "#" that stands for a value that is no
// number. TEXTTONUMBER("") is the usual way here to get a number without a value, and 1 / 0 the
// way to get the third kind.
TEST(Numbers, Arithmetic) {
    // A missing number counts as zero in sums and products, but ROUND and MOD pass it on as
    // nothing. ROUND takes halves away from zero (-0.5 gives -1) and fills up places (2 gives
    // 2.00), while INT cuts toward zero. MOD takes the remainder of the sizes and gives it the
    // sign of the divisor: 7 and -3 give -1, -7 and 3 give 1. That is neither what % does in C++
    // nor a floored remainder, which would be -2 and 2.
    Check({
        {R"(NUMBERTOTEXT(0.1 + 0.2))", ".3"},
        {R"(NUMBERTOTEXT(1.50))", "1.50"},
        {R"(NUMBERTOTEXT(1 / 3))", ".3333333333"},
        {R"(NUMBERTOTEXT(7 / 0))", "##########"},
        {R"(NUMBERTOTEXT(5 + 7 / TEXTTONUMBER("")))", "5"},
        {R"(NUMBERTOTEXT(3 * TEXTTONUMBER("")))", "0"},
        {R"(NUMBERTOTEXT(TEXTTONUMBER("") - 4))", "-4"},
        {R"(NUMBERTOTEXT(INT(-2.7)))", "-2"},
        {R"(NUMBERTOTEXT(INT(0.5)))", "0"},
        {R"(NUMBERTOTEXT(INT(12345678901234567890.5)))", "12345678901234567890"},
        {R"(NUMBERTOTEXT(INT(SQRT(10))))", "3"},
        {R"(NUMBERTOTEXT(ROUND(2.345, 2)))", "2.35"},
        {R"(NUMBERTOTEXT(ROUND(-0.5)))", "-1"},
        {R"(NUMBERTOTEXT(ROUND(9.96, 1)))", "10.0"},
        {R"(NUMBERTOTEXT(ROUND(2, 2)))", "2.00"},
        {R"(NUMBERTOTEXT(ROUND(TEXTTONUMBER(""), 2)))", "NONE"},
        {R"(NUMBERTOTEXT(TRUNCATE(2.349, 2)))", "2.34"},
        {R"(NUMBERTOTEXT(TRUNCATE(2.9)))", "2"},
        {R"(NUMBERTOTEXT(TRUNCATE(TEXTTONUMBER(""), 2)))", "0"},
        {R"(NUMBERTOTEXT(SQRT(10000000000)))", "100000.0"},
        {R"(NUMBERTOTEXT(SQRT(0.25)))", ".5"},
        {R"(NUMBERTOTEXT(SQRT(-1)))", "NONE"},
        {R"(NUMBERTOTEXT(MOD(7, 2)))", "1"},
        {R"(NUMBERTOTEXT(MOD(7, -3)))", "-1"},
        {R"(NUMBERTOTEXT(MOD(-7, 3)))", "1"},
        {R"(NUMBERTOTEXT(MOD(7.5, 2)))", "1.5"},
        {R"(NUMBERTOTEXT(MOD(99999999998, 99999999999)))", "99999999998"},
        {R"(NUMBERTOTEXT(MOD(7, 0)))", "NONE"},
        {R"(NUMBERTOTEXT(MOD(TEXTTONUMBER(""), 2)))", "NONE"},
        {R"(NUMBERTOTEXT(ABS(-3.5)))", "3.5"},
    });
}

TEST(Numbers, WhatIsNoNumberStaysSo) {
    // INT, ROUND, TRUNCATE and MOD hand the value on, in either argument of MOD. Functions that
    // need a real number give nothing instead, except that FROMNUMBER still writes marks and
    // FILLLEFT returns its text unchanged when the length is no number.
    Check({
        {R"(NUMBERTOTEXT(INT(1 / 0)))", "##########"},
        {R"(NUMBERTOTEXT(ROUND(1 / 0, 2)))", "##########"},
        {R"(NUMBERTOTEXT(TRUNCATE(1 / 0, 2)))", "##########"},
        {R"(NUMBERTOTEXT(SQRT(1 / 0)))", "NONE"},
        {R"(NUMBERTOTEXT(MOD(1 / 0, 2)))", "##########"},
        {R"(NUMBERTOTEXT(MOD(5, 1 / 0)))", "##########"},
        {R"(FROMNUMBER(1 / 0, "####3'.'##"))", "###"},
        {R"(FROMBASETEN(1 / 0, 2))", "NONE"},
        {R"(ZONE(1 / 0, 1))", "NONE"},
        {R"(STREAMTOHEXTEXT(PACK(1 / 0)))", "NONE"},
        {R"(LEFT("abc", 1 / 0))", "NONE"},
        {R"(FILLLEFT("abc", "x", 1 / 0))", "abc"},
        {R"(DATETOTEXT(ADDDAYS(TEXTTODATE("20240131"), 1 / 0)))", "NONE"},
    });
}

TEST(Numbers, Texts) {
    // Text without digits is 0, but empty text is nothing. In a format, the 3 of "3####" is the
    // least count of digits, so 5 becomes 005. Bases run from 2 to 36, and a digit outside the
    // base gives nothing: "ZZ" is 35 * 36 + 35 = 1295, but "12" fails in base 2. SYMBOL takes 0 to
    // 255.
    Check({
        {R"(NUMBERTOTEXT(TEXTTONUMBER("-12.50")))", "-12.5"},
        {R"(NUMBERTOTEXT(TEXTTONUMBER("0007")))", "7"},
        {R"(NUMBERTOTEXT(TEXTTONUMBER("abc")))", "0"},
        {R"(NUMBERTOTEXT(TEXTTONUMBER("")))", "NONE"},
        {R"(NUMBERTOTEXT(TEXTTONUMBER("１２")))", "12"},
        {R"(FROMNUMBER(1234567.891, "#','###'.'##2"))", "1,234,567.89"},
        {R"(FROMNUMBER(-5, "L-#'.'2##2"))", "NONE"},
        {R"(FROMNUMBER(-5, "L-3####"))", "-005"},
        {R"(FROMNUMBER(12.5))", "12.5"},
        {R"(FROMNUMBER(TEXTTONUMBER(""), "####"))", "NONE"},
        {R"(FROMNUMBER(5, "?"))", "NONE"},
        {R"(NUMBERTOTEXT(TONUMBER("1.234,50", "#'.'###','##2")))", "1234.5"},
        {R"(NUMBERTOTEXT(TONUMBER("1.234,50x", "#'.'###','##2")))", "NONE"},
        {R"(NUMBERTOTEXT(TONUMBER("12.5")))", "12.5"},
        {R"(NUMBERTOTEXT(TONUMBER("12.5", "?")))", "NONE"},
        {R"(FROMBASETEN(255, 16))", "FF"},
        {R"(FROMBASETEN(-5, 2))", "-101"},
        {R"(FROMBASETEN(0, 36))", "0"},
        {R"(FROMBASETEN(5, 37))", "NONE"},
        {R"(NUMBERTOTEXT(TOBASETEN("ff", 16)))", "255"},
        {R"(NUMBERTOTEXT(TOBASETEN("ZZ", 36)))", "1295"},
        {R"(NUMBERTOTEXT(TOBASETEN("12", 2)))", "NONE"},
        {R"(NUMBERTOTEXT(TOBASETEN("1", 1)))", "NONE"},
        {R"(SYMBOL(65))", "A"},
        {R"(SYMBOL(228))", "ä"},
        {R"(STREAMTOHEXTEXT(SYMBOL(0)))", "00"},
        {R"(SYMBOL(-1))", "NONE"},
        {R"(SYMBOL(TEXTTONUMBER("")))", "NONE"},
        {R"(SYMBOL(256))", "NONE"},
    });
}

TEST(Numbers, HostForms) {
    // PACK rounds to a whole number, so 12.5 becomes 13 and then 013C, whereas ZONE only drops the
    // point and writes 123. BCDTOINT puts the low byte first and BCDTOHEX the high one: 1234 is
    // 04D2, stored as D204 or 04D2. A width that is too small keeps the low bytes, so 300 in one
    // byte is 300 - 256 = 44. CONVERT uses each byte as an index from zero into the table: 02 and
    // 01 pick "c" and "b", and 03 lies past the end of "abc".
    Check({
        {R"(STREAMTOHEXTEXT(PACK(12.5)))", "013C"},
        {R"(STREAMTOHEXTEXT(PACK(-7)))", "7D"},
        {R"(STREAMTOHEXTEXT(PACK(TEXTTONUMBER(""))))", "0C"},
        {R"(STREAMTOHEXTEXT(PACK(12345)))", "12345C"},
        {R"(NUMBERTOTEXT(UNPACK(HEXTEXTTOSTREAM("123D"))))", "-123"},
        {R"(NUMBERTOTEXT(UNPACK(HEXTEXTTOSTREAM("000C"))))", "0"},
        {R"(NUMBERTOTEXT(UNPACK(HEXTEXTTOSTREAM("1A2C"))))", "NONE"},
        {R"(NUMBERTOTEXT(UNPACK(PACK(-42))))", "-42"},
        {R"(ZONE(-5, 0))", "N"},
        {R"(ZONE(5, 0))", "5"},
        {R"(ZONE(5, 1))", "E"},
        {R"(ZONE(0, 1))", "{"},
        {R"(ZONE(12.3, 0))", "123"},
        {R"(NUMBERTOTEXT(UNZONE("12}")))", "-120"},
        {R"(NUMBERTOTEXT(UNZONE("12a")))", "121"},
        {R"(NUMBERTOTEXT(UNZONE("1x2")))", "NONE"},
        {R"(BCDTOTEXT(HEXTEXTTOSTREAM("123F")))", "123"},
        {R"(BCDTOTEXT(HEXTEXTTOSTREAM("1C")))", "NONE"},
        {R"(STREAMTOHEXTEXT(TEXTTOBCD("123")))", "F123"},
        {R"(STREAMTOHEXTEXT(TEXTTOBCD("1x3")))", "NONE"},
        {R"(NUMBERTOTEXT(BCDTOINT(HEXTEXTTOSTREAM("1234"), 2) + 1))", "1235"},
        {R"(NUMBERTOTEXT(BCDTOINT(HEXTEXTTOSTREAM("F123"), 4)))", "123"},
        {R"(NUMBERTOTEXT(BCDTOINT(HEXTEXTTOSTREAM("0300"), 1)))", "44"},
        {R"(NUMBERTOTEXT(BCDTOINT(HEXTEXTTOSTREAM("1C34"), 2)))", "NONE"},
        {R"(STREAMTOHEXTEXT(BCDTOINT(HEXTEXTTOSTREAM("1234"), 2)))", "D204"},
        {R"(STREAMTOHEXTEXT(BCDTOHEX(HEXTEXTTOSTREAM("1234"), 2)))", "04D2"},
        {R"(STREAMTOHEXTEXT(CONVERT(HEXTEXTTOSTREAM("0201"), "abc")))", "6362"},
        {R"(STREAMTOHEXTEXT(CONVERT(HEXTEXTTOSTREAM("0203"), "abc")))", "NONE"},
        {R"(CONVERT("ab", ""))", "ab"},
    });
}

}  // namespace
}  // namespace weft::test
