/*
 * Checks the lookup of texts in a bundle and the conversions between encodings through the
 * library's C functions. The bundle tests open the test texts, ask by key or by table and index,
 * and look at the status and capacity that come back. The conversion tests go through one
 * template, which calls functions of different types and turns each result into bytes, so that
 * wide and narrow targets are compared alike. Refused input shows as length 0.
 */
#include "textcodec/textcodec.h"

#include <gtest/gtest.h>

#include <string>

#include "textcodec/bundle.h"

using std::string;
using std::u16string;

namespace {

TextBundle* OpenTexts() {
    // Starts with a value that is not the expected one, so a call that leaves the status unset is
    // noticed. The callers must give the bundle to CloseTexts.
    int32_t status = -1;
    TextBundle* texts = textcodec_openResource("testtexts", "testtexts_dat", "", &status);
    EXPECT_EQ(status, TEXTCODEC_OK);
    return texts;
}

void CloseTexts(TextBundle* texts) {
    int32_t status = -1;
    EXPECT_EQ(textcodec_closeResource(texts, &status), 1);
}

TEST(Bundle, GivesTextsByKey) {
    const weft::TextSource texts("testtexts");
    ASSERT_TRUE(texts.IsOpen());
    EXPECT_EQ(texts.Get("1012"), u"Type \"%1\" is bad");
    EXPECT_EQ(texts.GetUtf8("Missing"), "");
    EXPECT_FALSE(weft::TextSource("nosuchtexts").IsOpen());
}

// A library that is missing and an entry that is missing within an existing library have different
// statuses.
TEST(Bundle, TellsWhyItCannotBeOpened) {
    int32_t status = -1;
    EXPECT_EQ(textcodec_openResource("nosuchtexts", "nosuchtexts_dat", "", &status), nullptr);
    EXPECT_EQ(status, TEXTCODEC_NO_LIBRARY);
    EXPECT_EQ(textcodec_openResource("testtexts", "other_dat", "", &status), nullptr);
    EXPECT_EQ(status, TEXTCODEC_NO_ENTRY);
}

TEST(Bundle, NeverWritesPastTheCapacity) {
    TextBundle* texts = OpenTexts();
    char16_t wide[] = u"untouched........";
    char narrow[] = "untouched........";
    int32_t status = -1;

    int32_t capacity = 16;  // the text without its end
    // The text has 16 characters and needs 17 with its end. The call gives back an empty text,
    // leaves the buffer alone and puts the size needed into capacity, so that the same call
    // succeeds the second time.
    EXPECT_EQ(textcodec_getString(texts, "1012", wide, &capacity, &status), u16string());
    EXPECT_EQ(status, TEXTCODEC_BUFFER_TOO_SMALL);
    EXPECT_EQ(capacity, 17);
    EXPECT_EQ(wide[0], u'u');
    EXPECT_EQ(textcodec_getString(texts, "1012", wide, &capacity, &status), u16string(u"Type \"%1\" is bad"));
    EXPECT_EQ(status, TEXTCODEC_OK);

    // Set back to 16, because the calls before raised it to 17.
    capacity = 16;
    EXPECT_EQ(textcodec_getCharString(texts, "1012", narrow, &capacity, &status), string());
    EXPECT_EQ(status, TEXTCODEC_BUFFER_TOO_SMALL);
    EXPECT_EQ(capacity, 17);
    EXPECT_EQ(textcodec_getCharString(texts, "1012", narrow, &capacity, &status), string("Type \"%1\" is bad"));
    CloseTexts(texts);
}

TEST(Bundle, ReadsTables) {
    TextBundle* texts = OpenTexts();
    char16_t text[20] = u"";
    int32_t capacity = 20, status = -1;
    EXPECT_EQ(textcodec_getKey(texts, "Colours", 1, text, &capacity, &status), u16string(u"grün"));
    // The table exists but has no key at this index; in the next call the table itself is missing,
    // which is told apart.
    textcodec_getKey(texts, "Colours", 2, text, &capacity, &status);
    EXPECT_EQ(status, TEXTCODEC_NO_KEY);
    textcodec_getKey(texts, "Shapes", 0, text, &capacity, &status);
    EXPECT_EQ(status, TEXTCODEC_NO_TABLE);
    CloseTexts(texts);
}

struct Conversion {
    int32_t length;
    string bytes;  // written to the target, before its terminator
};

// Takes the converters with and without a code page as last argument. Three target units for each
// source unit are enough for UTF-8 from UTF-16, where one unit makes 3 bytes at most and a
// surrogate pair 4.
template <class From, class To, class... More>
Conversion Convert(int32_t (*convert)(const From*, To*, int32_t, More...), const std::basic_string<From>& source,
                   More... more) {
    std::basic_string<To> target(source.size() * 3 + 1, To('#'));
    const int32_t length = convert(source.data(), target.data(), static_cast<int32_t>(source.size()), more...);
    // The converters return a length in bytes even for wide targets: "abc€" as UTF-16 gives 8, not
    // 4.
    return {length, string(reinterpret_cast<const char*>(target.data()), static_cast<size_t>(length))};
}

string Bytes(const u16string& text) {
    return {reinterpret_cast<const char*>(text.data()), text.size() * 2};
}

TEST(Conversions, BetweenTheEncodings) {
    const auto check = [](const Conversion& result, const string& expected) {
        EXPECT_EQ(result.length, static_cast<int32_t>(expected.size()));
        EXPECT_EQ(result.bytes, expected);
    };
    check(Convert(textcodec_convertUtf8, string("abc€")), Bytes(u"abc€"));
    // A byte that is not valid UTF-8 makes the whole text fail; the valid "a" before it is not
    // kept.
    check(Convert(textcodec_convertUtf8, string("a\x80")), "");
    check(Convert(textcodec_convertUnicode, u16string(u"Größe")), "Größe");
    // The length is given because the first byte is zero and would end the literal at once.
    check(Convert(textcodec_convertUnicodeEndianess, u16string(u"AB")), string("\0A\0B", 4));
    check(Convert(textcodec_convertKanji, string("\x8a\xbf")), Bytes(u"漢"));
    check(Convert(textcodec_convertSJIS_ToUTF8, string("\x8a\xbf\x8e\x9a")), "漢字");
    check(Convert(textcodec_convertPlatformToUnicode, string("\xe9t\xe9")), Bytes(u"été"));  // no UTF-8: Western
    check(Convert(textcodec_convertPlatformToUTF8, string("\xe9")), "é");
    check(Convert(textcodec_convertUnicodeToPlatform, u16string(u"é")), "é");
    check(Convert(textcodec_convertUTF8ToPlatform, string("é")), "é");
    // Each character is valid here; it is the length of 32769 that is refused.
    check(Convert(textcodec_convertSJIS_ToUTF8, string(32769, 'a')), "");
}

TEST(Conversions, ByCodePage) {
    const auto there = [](const u16string& text, int32_t codePage) {
        return Convert(textcodec_convertUnicodeToCP, text, codePage).bytes;
    };
    const auto back = [](const string& text, int32_t codePage) {
        return Convert(textcodec_convertCPToUnicode, text, codePage).bytes;
    };
    // The second byte, 0x41, is an "A" when it stands alone, so the pair must be treated as one
    // character.
    EXPECT_EQ(there(u"\uAC02", 949), "\x81\x41");
    EXPECT_EQ(there(u"€", 1252), "\x80");
    EXPECT_EQ(there(u"€", 950), "\xa3\xe1");
    // Even a plain letter gives nothing in a code page that is not supported.
    EXPECT_EQ(there(u"a", 1251), "");
    EXPECT_EQ(back("\x81\x41", 949), Bytes(u"\uAC02"));
    // 0x81 is the first half of a pair in this code page, and its second half is missing.
    EXPECT_EQ(back("\x81", 932), "");
    for (int32_t codePage : {860, 932, 936, 949, 950, 1250, 1252, 65001}) EXPECT_EQ(there(u"a", codePage), "a");
}

TEST(Conversions, RefuseBadArguments) {
    char narrow[4] = "";
    char16_t wide[4] = u"";
    // Length zero, no source, no target and a negative length all give 0.
    EXPECT_EQ(textcodec_convertUtf8("a", wide, 0), 0);
    EXPECT_EQ(textcodec_convertUtf8(nullptr, wide, 1), 0);
    EXPECT_EQ(textcodec_convertUnicode(u"a", nullptr, 1), 0);
    EXPECT_EQ(textcodec_convertUTF8ToPlatform("a", narrow, -1), 0);
}

TEST(Charsets, TellTheWidthOfACharacter) {
    EXPECT_EQ(textcodec_getCharLen(12), 0);  // UTF-8
    EXPECT_EQ(textcodec_getMaxCharLen(12), 3);
    EXPECT_EQ(textcodec_getCharLen(15), 2);  // UTF-16, low byte first
    // An unknown number gives 0 as well, so 0 alone does not say that the width varies.
    EXPECT_EQ(textcodec_getCharLen(255), 0);
}

}  // namespace
