/*
 * Holds the text, template, code page and path helpers to tables of inputs and expected results.
 * Conversions run from UTF-8 to UTF-16 and back, and broken bytes go through both the strict and
 * the forgiving reading. The code page is a setting of the whole process, so its case tries each
 * value in a child process and learns the outcome from the exit code.
 */
#include "host/texts.h"

#include <gtest/gtest.h>

#include "host/files.h"
#include "host/paths.h"
#include "host/system_codepage.h"
#include "scratch_folder.h"

namespace weft {
namespace {

using namespace std::string_literals;

TEST(Texts, Utf8AndUtf16BothWays) {
    // The suffix s keeps the zero within "a\0b"; made from a plain literal, the string would end
    // before it and test no more than "a".
    const std::pair<std::string, std::u16string> kPairs[] = {
        {"", u""}, {"a\0b"s, u"a\0b"s}, {"é€", u"é€"}, {"\U0001F600!", u"\U0001F600!"}, {"\uFFFF", u"\uFFFF"}};
    for (const auto& [narrow, wide] : kPairs) {
        EXPECT_EQ(Utf8ToUtf16(narrow), wide);
        EXPECT_EQ(ToUtf8(wide), narrow);
    }
}

TEST(Texts, BrokenTextsFailOrAreReadAsWestern) {
    // When the bytes are not UTF-8, ToUtf16 turns each byte into one character: ED A0 80 gives the
    // three characters í, U+00A0 and €. The byte 0x90 has no character in windows-1252 and comes
    // out as U+0090.
    const std::pair<std::string, std::u16string> kBroken[] = {
        {"caf\xE9", u"café"},                // windows-1252
        {"\x80\x9F", u"€Ÿ"},                 // continuations alone
        {"\xC0\xAF", u"À¯"},                 // overlong
        {"\xED\xA0\x80", u"í\u00A0€"},       // a surrogate
        {"\xF4\x90\x80\x80", u"ô\u0090€€"},  // above the last character
        {"x\xE2\x82", u"xâ‚"},               // cut off
    };
    for (const auto& [narrow, wide] : kBroken) {
        EXPECT_FALSE(IsUtf8(narrow));
        EXPECT_EQ(Utf8ToUtf16(narrow), std::nullopt);
        EXPECT_EQ(ToUtf16(narrow), wide);
    }
    // Four bytes are compared: one for "a" and three for U+FFFD. The last text is joined from two
    // literals because "\xD800b" would be read as one longer number.
    for (std::u16string lone : {u"a\xD800"s, u"a\xDC00"s, u"a\xD800" + u"b"s})
        EXPECT_EQ(ToUtf8(lone).substr(0, 4), "a\uFFFD");
}

TEST(Texts, CopiesEndBetweenCharacters) {
    char narrow[5] = "....";
    // The size counts the closing zero. "a€bc" has 1 + 3 + 1 + 1 bytes, of which four fit into a
    // size of 5; with a size of 4 only three are free, so the € is left out whole instead of being
    // cut.
    EXPECT_EQ(CopyText(narrow, 5, "a€bc"), 4u);
    EXPECT_STREQ(narrow, "a€");
    EXPECT_EQ(CopyText(narrow, 4, "a€"), 1u);
    EXPECT_STREQ(narrow, "a");
    EXPECT_EQ(CopyText(narrow, 0, "x"), 0u);
    EXPECT_STREQ(narrow, "a");
    char16_t wide[3];
    EXPECT_EQ(CopyText(wide, 3, u"a\U0001F600"), 1u);
    EXPECT_EQ(TextView(wide), u"a");
    EXPECT_EQ(TextLength(u"abc", 2), 2u);
    EXPECT_EQ(TextLength(static_cast<const char16_t*>(nullptr)), 0u);
}

TEST(Texts, OnlyAToZAreFolded) {
    EXPECT_TRUE(EqualFolded("Index", "iNDEX"));
    EXPECT_FALSE(EqualFolded(u"É", u"é"));
    EXPECT_LT(CompareFolded("abc", "ABD"), 0);
    EXPECT_LT(CompareFolded(u"ab", u"ABC"), 0);
    EXPECT_GT(CompareFolded("\xE9", "z"), 0) << "bytes have no sign";
    EXPECT_EQ(FindFolded(u"one TWO two", u"two", 5), 8u);
    EXPECT_EQ(FindFolded("one", "two"), std::string::npos);
    EXPECT_EQ(FindFolded("one", "", 3), 3u);
    EXPECT_EQ(UpperAscii("straße"), "STRAßE");
}

TEST(Templates, AreFilledLikeTheirPlacesSay) {
    const std::string evil = "%s%n%1";
    // %d and %u read a 32-bit value by the place and not by the argument's sign, while the 64-bit
    // 1 << 40 keeps its width. A precision counts bytes and cuts no character: "ab€" would need
    // five, so %.4s leaves "ab". Places without an argument become empty, and an unknown %y or a
    // last % stays as it is.
    const std::pair<std::string, std::string> kFilled[] = {
        {FormatTemplate("%s|%s", evil, u"wide"), "%s%n%1|wide"},
        {FormatTemplate("%d %u %X", -1, -1, -1), "-1 4294967295 FFFFFFFF"},
        {FormatTemplate("%d %s %d", static_cast<uint32_t>(-1), static_cast<uint32_t>(-1),
                        static_cast<int64_t>(1) << 40),
         "-1 4294967295 1099511627776"},
        {FormatTemplate("%s", INT64_MIN), "-9223372036854775808"},
        {FormatTemplate("%04X %02X %5d|%-5d|%05ld", 0xAB, 0xABC, -12, -12, -12), "00AB ABC   -12|-12  |-0012"},
        {FormatTemplate("0x%p", reinterpret_cast<void*>(0xBEEF)), "0x000000000000BEEF"},
        {FormatTemplate("%5s|%-4s|%.4s|%c", "ab", "ab", "ab€d", 'x'), "   ab|ab  |ab|x"},
        {FormatTemplate("%2 before %1, %3.", "a", "b"), "b before a, ."},
        {FormatTemplate("100%% %s%s %y %", "once"), "100% once %y %"},
        {FillInserts("%1st of %2", {21, "May"}), "21st of May"},
    };
    for (const auto& [result, expected] : kFilled) EXPECT_EQ(result, expected);
    EXPECT_EQ(FormatTemplate(u"%s=%s", "é", u"\xD800"), u"é=\xD800");
}

/// The setting is read once, so each one needs a process of its own.
TEST(SystemCodePage, NamesHowTextsAreStored) {
    // This style starts the test program anew for the child, so nothing read earlier in this
    // process is carried along.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    struct Case {
        std::string setting;
        uint32_t codePage;
        std::string stored;
    };
    const Case kCases[] = {{"932", kCodePageJapanese, "\x93\xFA\x96\x7B"},
                           {"65001", kCodePageUtf8, "日本"},
                           {"1200", kCodePageUtf8, "日本"},  // no single bytes
                           {"99999", kCodePageUtf8, "日本"},
                           {"x", kCodePageUtf8, "日本"}};
    for (const Case& c : kCases) {
        // The variable and the file must be there before the first call of SystemCodePage. Being a
        // lambda, it also has the folder destroyed before std::_Exit, which runs no destructors.
        const auto isRight = [&] {
            const ScratchFolder folder;
            SetVariable("VRX_SETTINGS", folder / "settings.ini");
            WriteFileSafely(folder / "settings.ini", "[System]\nCodePage=" + c.setting + "\n");
            return SystemCodePage() == c.codePage && SystemTextToUtf16(c.stored) == u"日本" &&
                   Utf16ToSystemText(u"日本") == c.stored;
        };
        EXPECT_EXIT(std::_Exit(isRight() ? 0 : 1), testing::ExitedWithCode(0), "") << c.setting;
    }
}

TEST(Paths, AreSplitWithoutLoss) {
    struct Case {
        std::string path, folder, base, extension;
    };
    const Case kCases[] = {{"C:\\maps\\a.b.qmc", "C:\\maps\\", "a.b", ".qmc"},
                           {"/x.y/name", "/x.y/", "name", ""},
                           {"C:name.txt", "C:", "name", ".txt"},
                           {"mixed/a\\..", "mixed/a\\", "..", ""},
                           {"", "", "", ""}};
    for (const Case& c : kCases) {
        auto parts = SplitPath(std::string_view(c.path));
        EXPECT_EQ(parts.folder, c.folder);
        EXPECT_EQ(parts.base, c.base);
        EXPECT_EQ(parts.extension, c.extension);
        EXPECT_EQ(std::string(parts.folder).append(parts.Name()), c.path);
    }
}

TEST(Paths, AreMadeAbsoluteAsTexts) {
    // Dots are resolved on the text alone, and the separators that remain are kept as written:
    // "..\b\./c" in "C:\maps\x" drops the x and gives "C:\maps\b/c". Above a root a ".." vanishes,
    // but "../../x" in "rel" keeps one of its two.
    const std::tuple<std::string, std::string, std::string> kCases[] = {
        {"a.txt", "/maps", "/maps/a.txt"},
        {"..\\b\\./c", "C:\\maps\\x", "C:\\maps\\b/c"},
        {"/a/../../b//c/", "/maps", "/b/c"},
        {"\\\\server\\share\\..\\x", "/", "\\\\server\\x"},
        {"C:\\data\\in.txt", "/maps", "C:\\data\\in.txt"},
        {"../../x", "rel", "../x"},
        {"..", "/maps", "/"}};
    for (const auto& [path, folder, expected] : kCases) EXPECT_EQ(AbsolutePath(path, folder), expected) << path;
    EXPECT_EQ(AbsolutePath(u"b", u"C:\\a"), u"C:\\a/b");
}

TEST(Paths, KnowRootsAndNativeForms) {
    for (const char* root : {"/", "\\", "C:", "c:\\", "\\\\server\\share", "\\\\server\\share\\"})
        EXPECT_TRUE(IsRootPath(root)) << root;
    for (const char* other : {"", "a", "/a", "C:a", "\\\\server", "\\\\server\\share\\x"})
        EXPECT_FALSE(IsRootPath(other)) << other;
    EXPECT_EQ(NativePath(u"C:\\Data\\é"), "/Data/é");
    EXPECT_EQ(NativePath("C:x"), "/x");
    EXPECT_FALSE(IsAbsolutePath("a:"s.substr(0, 1)));
    EXPECT_TRUE(IsAbsolutePath(u"a:"));
    EXPECT_FALSE(IsAbsolutePath("a:b.txt")) << "a file's own name";
}

}  // namespace
}  // namespace weft
