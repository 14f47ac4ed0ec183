// Functions that cut up, search and change texts.

#include "tests/engine_functions/value_table.h"

namespace weft::test {
namespace {

// Pins text functions at their edges: positions outside the text, empty arguments, and characters
// that take several bytes in UTF-8. The rows with ä and € would fail if a function counted or cut
// by bytes. An empty result appears as "NONE", so these tables do not tell an empty text from no
// value at all.
TEST(Texts, Parts) {
    // Positions start at 1, and FIND answers 0 when there is no match. A start below 1 counts as
    // 1. MID gives nothing from position 0 but shortens a length that runs past the end.
    // COUNTSTRING lets matches overlap, so "aa" occurs twice in "aaa".
    Check({
        {R"(LEFT("abc", 2))", "ab"},
        {R"(LEFT("abc", 9))", "abc"},
        {R"(LEFT("abc", 0))", "NONE"},
        {R"(LEFT("abc", -1))", "NONE"},
        {R"(LEFT("", 2))", "NONE"},
        {R"(LEFT("käse€", 2))", "kä"},
        {R"(RIGHT("abc", 2))", "bc"},
        {R"(RIGHT("abc", 4))", "abc"},
        {R"(RIGHT("käse€", 2))", "e€"},
        {R"(MID("abcdef", 2, 3))", "bcd"},
        {R"(MID("abcdef", 5, 9))", "ef"},
        {R"(MID("abcdef", 7, 1))", "NONE"},
        {R"(MID("abcdef", 2, 0))", "NONE"},
        {R"(MID("abcdef", 0, 2))", "NONE"},
        {R"(MID("käse€", 2, 1))", "ä"},
        {R"(NUMBERTOTEXT(FIND("b", "abcb")))", "2"},
        {R"(NUMBERTOTEXT(FIND("b", "abcb", 3)))", "4"},
        {R"(NUMBERTOTEXT(FIND("b", "abcb", 0)))", "2"},
        {R"(NUMBERTOTEXT(FIND("b", "abcb", -7)))", "2"},
        {R"(NUMBERTOTEXT(FIND("b", "abcb", 9)))", "0"},
        {R"(NUMBERTOTEXT(FIND("abcbc", "abcb")))", "0"},
        {R"(NUMBERTOTEXT(FIND("se", "käse")))", "3"},
        {R"(NUMBERTOTEXT(FIND("€", "käse€")))", "5"},
        {R"(NUMBERTOTEXT(FIND("", "abc")))", "0"},
        {R"(NUMBERTOTEXT(COUNTSTRING("aaa", "aa")))", "2"},
        {R"(NUMBERTOTEXT(COUNTSTRING("a,b,c", ",")))", "2"},
        {R"(NUMBERTOTEXT(COUNTSTRING("äöä€ä", "ä")))", "3"},
        {R"(NUMBERTOTEXT(COUNTSTRING("abc", "x")))", "0"},
        {R"(NUMBERTOTEXT(COUNTSTRING("abc", "")))", "NONE"},
    });
}

TEST(Texts, Words) {
    // Two separators in a row enclose an empty word, but <WSP> takes a whole run of blanks as one
    // separator. Negative numbers count from the end. The large numbers prove that the index is
    // not cut to 16 bits: 65537 would turn into 1 and give "a". FILLLEFT puts 70000 commas before
    // "x", which makes it word 70001.
    Check({
        {R"(WORD("a,b,c", ",", 2))", "b"},
        {R"(WORD("a,b,,c", ",", 3))", "NONE"},
        {R"(WORD("a,b,,c", ",", 4))", "c"},
        {R"(WORD("a,b", ",", 3))", "NONE"},
        {R"(WORD("a,b", ",", 0))", "NONE"},
        {R"(WORD("a,b,c", ",", -1))", "c"},
        {R"(WORD("a,b,c", ",", -3))", "a"},
        {R"(WORD("a,b,c", ",", -4))", "NONE"},
        {R"(WORD(FILLLEFT("x", ",", 70001), ",", 70001))", "x"},
        {R"(WORD("abc", ",", 1))", "abc"},
        {R"(WORD("abc", ",", -1))", "abc"},
        {R"(WORD("a,b", ",", 65537))", "NONE"},
        {R"(WORD("a,b", "", 1))", "NONE"},
        {R"(WORD("a€b€ü", "€", 3))", "ü"},
        {R"(WORD("one  two <tab>", "<WSP>", 2))", "two"},
    });
}

TEST(Texts, Changes) {
    // The pad text is repeated once for each missing character, however long it is: "a" filled to
    // 3 lacks two, so "xy" is added twice and the result has five characters. TRIMLEFT removes
    // whole copies only, so "xyxyxab" loses "xy" twice and keeps the next x. SUBSTITUTE takes
    // further pairs of old and new text, and an empty old text changes nothing.
    Check({
        {R"(SUBSTITUTE("abcabc", "b", ""))", "acac"},
        {R"(SUBSTITUTE("abcabc", "", "x"))", "abcabc"},
        {R"(SUBSTITUTE("abcabc", "b", "xyz"))", "axyzcaxyzc"},
        {R"(SUBSTITUTE("abc", "abc", ""))", "NONE"},
        {R"(SUBSTITUTE("abc", "a", "1", "c", "3"))", "1b3"},
        {R"(SUBSTITUTE("it's", "'", "ü"))", "itüs"},
        {R"(SUBSTITUTE("itüs", "ü", "'"))", "it's"},
        {R"(SUBSTITUTE("5 EUR", "EUR", "€"))", "5 €"},
        {R"(SQUEEZE("a,,,b,,c", ","))", "a,b,c"},
        {R"(SQUEEZE("a,,,b", ""))", "a,,,b"},
        {R"(SQUEEZE("ababab-ab", "ab"))", "ab-ab"},
        {R"(SQUEEZE("ääöö", "ä"))", "äöö"},
        {R"(TRIMLEFT("   ab "))", "ab "},
        {R"(TRIMRIGHT(" ab   "))", " ab"},
        {R"(TRIMLEFT("   "))", "NONE"},
        {R"(TRIMRIGHT("xxabxx", "x"))", "xxab"},
        {R"(TRIMLEFT("xyxyxab", "xy"))", "xab"},
        {R"(TRIMRIGHT("ab€€", "€"))", "ab"},
        {R"(TRIMLEFT("0007", "0"))", "7"},
        {R"(TRIMLEFT("0000", "0"))", "NONE"},
        {R"(FILLLEFT("7", "0", 3))", "007"},
        {R"(FILLRIGHT("abcd", "*", 3))", "abcd"},
        {R"(FILLRIGHT("a", "xy", 3))", "axyxy"},
        {R"(FILLRIGHT("ä", "€", 3))", "ä€€"},
        {R"(FILLLEFT("a", "€", 3))", "€€a"},
        {R"(FILLLEFT("a", "", 3))", "a"},
        {R"(FILLLEFT("a", "0", -3))", "a"},
        {R"(FILLLEFT("", "0", 3))", "NONE"},
    });
}

TEST(Texts, Characters) {
    // PROPERCASE raises the first letter of a word between blanks and lowers the rest; an
    // apostrophe or hyphen starts no new word, but a leading digit is passed over, as in "1St".
    // UPPERCASE can lengthen a text, since ß becomes SS.
    Check({
        {R"(UPPERCASE("aBc 1"))", "ABC 1"},
        {R"(UPPERCASE("straße €"))", "STRASSE €"},
        {R"(LOWERCASE("ÄB€C"))", "äb€c"},
        {R"(UPPERCASE(""))", "NONE"},
        {R"(PROPERCASE("JOHN o'NEIL-SMITH 1st"))", "John O'neil-smith 1St"},
        {R"(PROPERCASE("ÄPFEL € ÖL"))", "Äpfel € Öl"},
        {R"(LEAVEALPHA("a1 b-2"))", "ab"},
        {R"(LEAVEALPHA("123"))", "NONE"},
        {R"(LEAVENUM("a1b2"))", "12"},
        {R"(LEAVEALPHANUM("a-1 b_2"))", "a1b2"},
        {R"(LEAVEPRINT("a b" + SYMBOL(7) + "c"))", "a bc"},
        {R"(LEAVEALPHA("ä€1ö"))", "äö"},
    });
}

TEST(Texts, OrderAndMarkup) {
    // Visual order reverses the Hebrew run and leaves the Latin one alone; with "true", the
    // bracket is mirrored as well. Setting logical order again must restore the text, as turning
    // shaping off must undo shaping.
    Check({
        {R"(SETLOGICALORDER("abc", "FALSE"))", "abc"},
        {"SETVISUALORDER(\"ab \u05D0\u05D1\", \"FALSE\")", "ab \u05D1\u05D0"},
        {"SETLOGICALORDER(SETVISUALORDER(\"ab \u05D0\u05D1\", \"FALSE\"), \"FALSE\")", "ab \u05D0\u05D1"},
        {"SETVISUALORDER(\"\u05D0(\u05D1\", \"true\")", "\u05D1)\u05D0"},
        {R"(SETORIENTATIONRTL("abc", "FALSE"))", "abc"},
        {"SETTEXTSHAPINGOFF(SETTEXTSHAPING(\"\u0628\u0628\"))", "\u0628\u0628"},
        {R"(SETTEXTSHAPING(""))", "NONE"},
        {R"(TEXT("abc"))", "abc"},
        {R"("für " + "€" + NUMBERTOTEXT(5))", "für €5"},
        {R"(CTEXT("käse", "UTF-8"))", "käse"},
    });
}

TEST(Texts, Encodings) {
    // Base64 lines hold 57 bytes as 76 characters, so the 58th byte starts a second line, and even
    // a short result ends with a line break. Decoding skips line breaks and drops an unfinished
    // last group, so "YWJjYQ" gives just "abc". Quoted text ends with a soft break, "=" and a line
    // end, and a blank before a line end is written as =20. When decoding, a soft break vanishes
    // together with the blanks after its "=".
    Check({
        {R"(STREAMTOHEXTEXT(HEXTEXTTOSTREAM("0a 1B")))", "0A1B"},
        {R"(STREAMTOHEXTEXT(HEXTEXTTOSTREAM("ABC")))", "NONE"},
        {R"(STREAMTOHEXTEXT(HEXTEXTTOSTREAM("G1")))", "NONE"},
        {R"(STREAMTOHEXTEXT("ab"))", "6162"},
        {R"(HEXTEXTTOSTREAM("C3A4"))", "ä"},
        {R"(TEXTTOBASE64("abc"))", "YWJj\r\n"},
        {R"(TEXTTOBASE64("a"))", "YQ==\r\n"},
        {R"(TEXTTOBASE64(FILLLEFT("a", "a", 57)))",
         "YWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFh\r\n"},
        {R"(TEXTTOBASE64(FILLLEFT("a", "a", 58)))",
         "YWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFhYWFh\r\nYQ==\r\n"},
        {R"(BASE64TOTEXT("YWJj"))", "abc"},
        {R"(BASE64TOTEXT("YW<CR><LF>Jj"))", "abc"},
        {R"(BASE64TOTEXT("YWJjYQ"))", "abc"},
        {R"(BASE64TOTEXT("w6Q="))", "ä"},
        {R"("ein " + BASE64TOTEXT("w6Q=") + ".")", "ein ä."},
        {R"(BASE64TOTEXT("w6Q=") + "€" + "ü")", "ä€ü"},
        {R"(STREAMTOHEXTEXT(PACK(8) + PACK(-9)))", "8C9D"},
        {R"(TEXTTOQUOTED("a=b"))", "a=3Db=\r\n"},
        {R"(TEXTTOQUOTED("a <CR><LF>b "))", "a=20\r\nb=20=\r\n"},
        {R"(TEXTTOQUOTED("ä"))", "=C3=A4=\r\n"},
        {R"(TEXTTOQUOTED(FILLLEFT("x", "ab ", 30)))",
         "ab ab ab ab ab ab ab ab ab ab ab ab ab ab ab ab ab ab ab ab ab ab ab =\r\nab ab ab ab ab ab x=\r\n"},
        {R"(QUOTEDTOTEXT("a=3Db"))", "a=b"},
        {R"(QUOTEDTOTEXT("a=G1"))", "NONE"},
        {R"(QUOTEDTOTEXT("a= <CR><LF>b"))", "ab"},
        {R"(QUOTEDTOTEXT(TEXTTOQUOTED("käse € " + SYMBOL(9))))", "käse € \t"},
    });
}

}  // namespace
}  // namespace weft::test
