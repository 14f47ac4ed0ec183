// Functions get whatever cards hold, in whatever character set a rule says it is.

#include "tests/engine_functions/value_table.h"
#include "tests/fuzz/driver.h"

namespace weft::test {
namespace {

/// A, B and N stand for two texts and a number of the card.
constexpr std::string_view kCalls[] = {
    "LEFT(A, N)",
    "RIGHT(A, N)",
    "MID(A, N, 3)",
    "NUMBERTOTEXT(FIND(B, A, N))",
    "NUMBERTOTEXT(COUNTSTRING(A, B))",
    "WORD(A, B, N)",
    "WORD(A, \"<WSP>\", N)",
    "SQUEEZE(A, B)",
    "SUBSTITUTE(A, B, \"€\")",
    "TRIMLEFT(A, B)",
    "TRIMRIGHT(A, B)",
    "TRIMRIGHT(TRIMLEFT(A))",
    "FILLLEFT(A, B, MOD(N, 50))",
    "UPPERCASE(A)",
    "PROPERCASE(A)",
    "LEAVEALPHANUM(A)",
    "LEAVEPRINT(A)",
    "A + B",
    "SETVISUALORDER(A, B)",
    "SETTEXTSHAPING(A)",
    "STREAMTOHEXTEXT(HEXTEXTTOSTREAM(A))",
    "TEXTTOBASE64(BASE64TOTEXT(A))",
    "QUOTEDTOTEXT(TEXTTOQUOTED(A))",
    "QUOTEDTOTEXT(A)",
    "NUMBERTOTEXT(UNPACK(A))",
    "NUMBERTOTEXT(UNZONE(A))",
    "BCDTOTEXT(A)",
    "STREAMTOHEXTEXT(TEXTTOBCD(A))",
    "NUMBERTOTEXT(BCDTOINT(A, N))",
    "CONVERT(A, B)",
    "ZONE(N, 1)",
    "STREAMTOHEXTEXT(PACK(N))",
    "NUMBERTOTEXT(SQRT(N))",
    "NUMBERTOTEXT(MOD(N, 7))",
    "NUMBERTOTEXT(ROUND(N, N))",
    "FROMNUMBER(N, B)",
    "NUMBERTOTEXT(TONUMBER(A, B))",
    "FROMBASETEN(N, 7)",
    "NUMBERTOTEXT(TOBASETEN(A, N))",
    "SYMBOL(N)",
    "DATETOTEXT(TEXTTODATE(A))",
    "DATETOTEXT(TODATETIME(A, B))",
    "FROMDATETIME(ADDDAYS(CURRENTDATE(), N), B)",
    "DATETOTEXT(NUMBERTODATE(N))",
};

// Turns a call of the list into a rule by putting card data in place of its letters. With the set
// "sjis", LEFT(A, N) becomes =LEFT(CTEXT(First:Source, "sjis"), TEXTTONUMBER(TEXT(Third:Source))).
std::string WithArguments(std::string_view call, const std::string& set) {
    std::string rule = "=";
    for (size_t i = 0; i < call.size(); ++i) {
        const auto isLetter = [&](size_t at) {
            // The range check lets the caller ask for the place after the last character. The cast
            // is needed because isalpha is undefined for negative values, which the bytes of "€"
            // can be as plain char.
            return at < call.size() && std::isalpha(static_cast<uint8_t>(call[at]));
        };
        // Letters inside a function name have a letter beside them and stay as they are, so the A
        // of MOD(A, or of a single argument is replaced but not the one in UPPERCASE. At index 0
        // there is no character before, and i - 1 would wrap.
        const bool isAlone = !isLetter(i + 1) && (i == 0 || !isLetter(i - 1));
        if (isAlone && (call[i] == 'A' || call[i] == 'B')) {
            rule += std::string("CTEXT(") + (call[i] == 'A' ? "First" : "Second") + ":Source, \"" + set + "\")";
        } else if (isAlone && call[i] == 'N') {
            // The number is read without the character set, so it is the same for all sets of a
            // card.
            rule += "TEXTTONUMBER(TEXT(Third:Source))";
        } else {
            rule += call[i];
        }
    }
    return rule;
}

TEST(AnyData, EndsWithSomeValue) {
    constexpr const char* kSets[] = {"native",       "utf-8",   "sjis",       "euc",
                                     "korvanekanji", "gb18030", "unicode_le", "ISO-2022-JP"};
    Mill mill;
    mill.Item("Data");
    for (const char* part : {"First", "Second", "Third"}) mill.Group(part, {{"Data", 0, 1}});
    // A card has three parts divided by "|", which become A, B and N of the calls.
    mill.Group("Parts", {{"First"}, {"Second"}, {"Third"}}, kFormatDelimited);
    mill.Delimit("Parts", "|");
    mill.Item("Value", kConverterUtf8);
    std::vector<Workshop::Part> items;
    std::vector<RuleOf> rules;
    // Gives one output item to each pair of set and call, 8 times 44, or 352 in all, so that a
    // single run tries them all on the same card.
    for (const char* set : kSets) {
        for (const std::string_view call : kCalls) {
            // The number comes from the size before the item is added, so names run from Value0 to
            // Value351 and match the order of the rules.
            const std::string name = "Value" + std::to_string(items.size());
            mill.Item(name, kConverterUtf8);
            items.push_back({name});
            rules.push_back({name + ":Target", WithArguments(call, set)});
        }
    }
    mill.Group("Values", items, kFormatDelimited);
    mill.Delimit("Values", "|");
    mill.Map("Main", {{"Source", "Parts"}}, {{"Target", "Values"}}, rules);

    // Made once, after the last change to the mill, and used for all the cards below.
    MapRunner runner(mill);
    // Starting points for the cards, chosen to get past the first checks of some functions:
    // "20240131|{CCYY}|99999999999" gives a date, a format and a very large number. In the first
    // card A is "a1 b2  c3", B is "b" and N is 3.
    const std::vector<std::string> cards = {"a1 b2  c3|b|3",
                                            "käse € \x1B$B$\"\x1B(B|ä|-2",
                                            "\x12\x3C|\xF1\x23|12.5",
                                            "20240131|{CCYY}|99999999999",
                                            "a\0b\0 \0|a\0|1",
                                            "1.234,5|#'.'###','##2|0",
                                            "\x0E\x42\x43\x0F|\x82\xA0\x83\x41|7",
                                            "YW=3D=|=| "};
    std::vector<fuzz::Bytes> seeds;
    for (const std::string& card : cards) seeds.emplace_back(card.begin(), card.end());
    fuzz::Run(seeds, [&](ByteView card) {
        const uint16_t code = runner.Run(std::string(AsText(card)));
        // The values themselves are not compared. Input that does not form a valid card may be
        // refused, but no other code is accepted, so a function that cannot use its arguments must
        // still let the run complete.
        EXPECT_TRUE(code == kMapCompleted || code == kMapInputInvalid) << code;
    });
}

}  // namespace
}  // namespace weft::test
