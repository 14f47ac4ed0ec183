/*
 * Checks which texts pass as names of types and components, which begin with a reserved word, and
 * how other texts are made into valid names. IsComponentName and the MakeTypeName calls change the
 * text in place, so the tests hand them buffers of their own.
 */
#include <gtest/gtest.h>

#include <string>

#include "design/ruleparse/ruleparse.h"
#include "formats/calls/exit_param.h"
#include "host/blocks.h"
#include "host/texts.h"

namespace weft {
namespace {

TEST(Names, TypesHaveOneNameOfAllowedCharacters) {
    // Keywords of functions and names that begin with a digit are allowed. What reads as a number
    // as a whole is not: "1E5x" passes, "0x1F" does not.
    for (const char* name : {"Customer", "ABS", "Order#1", "1st", "a.b", "1E5x", "\xC3\xA9t\xC3\xA9", "Last"})
        EXPECT_EQ(IsTypeNameEx(name), 1) << name;
    for (const char* name :
         {"", "$", "$x", "NONE", "Where", "Two words", "12", "1.5", "0x1F", ".", "a+b", "a ", "\xFF"})
        EXPECT_EQ(IsTypeNameEx(name), 0) << name;
    // The narrow and the wide call differ for null: 1 and 0.
    EXPECT_EQ(IsTypeNameEx(nullptr), 1);
    EXPECT_EQ(IsTypeName(nullptr), 0);
}

TEST(Names, ReservedWordsAreFound) {
    // The word must stand at the very start and end there, so "IN(" counts but "Nonex" and " none"
    // do not.
    for (const char* text : {"none", "Where", "IN(", "component x"}) EXPECT_EQ(IsReservedWordEx(text), 1) << text;
    for (const char* text : {"ABS", "Nonex", "", " none", "(none"}) EXPECT_EQ(IsReservedWordEx(text), 0) << text;
}

TEST(Names, ComponentsMayHaveARange) {
    // An upper limit of "s" comes out as 0, and a single number sets only the upper one: "(3)"
    // gives 0 and 3. Invalid texts give 1 and 1.
    const struct {
        const char16_t* text;
        int32_t valid, min, max;
        const char16_t *name, *normal;
    } cases[] = {
        {u"Field", 1, 1, 1, u"Field", u"Field"},
        {u"Field(1:s)", 1, 1, 0, u"Field", u"Field (1:s)"},
        {u"Field(2:5)", 1, 2, 5, u"Field", u"Field (2:5)"},
        {u"Field(3)", 1, 0, 3, u"Field", u"Field (3)"},
        {u"Field(S)", 1, 0, 0, u"Field", u"Field (S)"},
        {u"Item   Name ( 1 : s ) ", 1, 1, 0, u"Item Name", u"Item Name (1:s)"},
        {u"Any S", 1, 1, 1, u"Any S", u"Any S"},
        {u"Field(5:2)", 0, 1, 1, nullptr, nullptr},
        {u"Field(1:s) x", 0, 1, 1, nullptr, nullptr},
        {u"Field(1:", 0, 1, 1, nullptr, nullptr},
        {u"Field(99999999999:99999999999)", 1, INT32_MAX, INT32_MAX, u"Field", nullptr},
        {u"None", 0, 1, 1, nullptr, nullptr},
        {u"A:B", 0, 1, 1, nullptr, nullptr},
        {u"A(1.5)", 0, 1, 1, nullptr, nullptr},
        {u"", 0, 1, 1, nullptr, nullptr},
    };
    for (const auto& test : cases) {
        // The added zero leaves room for one more character, which the normal form may need:
        // "Field(3)" grows to "Field (3)".
        std::u16string text = std::u16string(test.text) + u'\0';
        // Starting at 7 shows that both are written even when the text is refused.
        int32_t min = 7, max = 7;
        EXPECT_EQ(IsComponentName(text.data(), &min, &max), test.valid) << ToUtf8(test.text);
        EXPECT_EQ(min, test.min) << ToUtf8(test.text);
        EXPECT_EQ(max, test.max) << ToUtf8(test.text);
        EXPECT_EQ(ToUtf8(text.c_str()), ToUtf8(test.valid ? test.name : test.text)) << "in place";
        if (!test.normal) continue;
        // Without places for the limits the range stays in the text, in its normal form. This
        // needs a new copy, as the first call cut the range off.
        text = std::u16string(test.text) + u'\0';
        EXPECT_EQ(IsComponentName(text.data(), nullptr, nullptr), 1);
        EXPECT_EQ(ToUtf8(text.c_str()), ToUtf8(test.normal));
    }
    EXPECT_EQ(IsComponentNameEx("Item(1:s)", nullptr, nullptr), 1);
}

TEST(Names, AreMadeValid) {
    std::u16string text = u"a-b c\u00E9 d\u00E9";
    // A replacement of 0 means "#".
    EXPECT_EQ(MakeTypeName(text.data(), 0), 1);
    EXPECT_EQ(text, u"a#b#c\u00E9#d\u00E9");
    text.assign(300, u'x');
    MakeTypeName(text.data(), u'_');
    // The string still has its 300 characters, so the length is taken up to the first zero: names
    // are cut to 256.
    EXPECT_EQ(TextView(text.c_str()).size(), 256u);
    std::string narrow = "a b\xC3\xA9";
    MakeTypeNameForDB(narrow.data(), '_');
    EXPECT_EQ(narrow, "a_b\xC3\xA9");
}

TEST(Names, AreMadeValidForExits) {
    std::string data = "_a b";
    for (int i = 0; i < 200; ++i) data += "\xE4\xB8\xAD";
    EXITPARAM call = {};
    call.lpDataToApp = data.data();
    call.dwToLen = 4;
    ValidTypeName(&call);
    EXPECT_EQ(call.nReturn, 0);
    // The length given was 4, yet the result holds the 600 bytes after it too, so the data is read
    // up to its zero. The leading underscore is dropped, which leaves 3 bytes of the first 4.
    EXPECT_EQ(call.dwFromLen, 3u + 600);
    EXPECT_EQ(std::string(static_cast<char*>(call.lpDataFromApp)), "a_b" + data.substr(4));
    BlockFree(call.lpDataFromApp);
}

}  // namespace
}  // namespace weft
