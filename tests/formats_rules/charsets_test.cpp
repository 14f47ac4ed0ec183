#include "formats/charsets.h"

#include <gtest/gtest.h>
#include <unicode/ucnv.h>

#include <set>

namespace weft {
namespace {

TEST(Charsets, EveryConverterOpens) {
    const std::set<unsigned> without = {0, 119, 138};
    for (unsigned code = 0; code <= kLastCharset; ++code) {
        const std::string& name = ConverterName(static_cast<CharsetCode>(code));
        EXPECT_EQ(name.empty(), without.contains(code)) << code;
        if (name.empty()) continue;
        UErrorCode error = U_ZERO_ERROR;
        ucnv_close(ucnv_open(name.c_str(), &error));
        EXPECT_TRUE(U_SUCCESS(error)) << code << " " << name;
    }
}

TEST(Charsets, NamesLeadBackToTheirCodes) {
    for (unsigned code = 0; code <= kLastCharset; ++code) {
        const std::string& name = CharsetName(static_cast<CharsetCode>(code));
        EXPECT_EQ(name.find('*'), std::string::npos) << name;
        // Two rows have the same name; both mean the same characters.
        EXPECT_EQ(FindCharset(name), code == 28 ? kCharsetLatin1 : code) << name;
    }
    EXPECT_EQ(FindCharset("utf-16 big endian"), 14);
    EXPECT_EQ(FindCharset("UTF-16 Big"), kCharsetNative);
    EXPECT_EQ(CharsetName(238), CharsetName(0));
    const std::pair<std::string_view, CharsetCode> windows[] = {
        {"windows-1250", 91}, {"windows-1251", 92}, {"Windows-1252", 93}, {"windows-1253", 94},
        {"windows-1254", 95}, {"windows-1255", 96}, {"windows-1256", 97}, {"windows-1257", 98}};
    for (const auto& [name, code] : windows) EXPECT_EQ(FindCharset(name), code) << name;
    EXPECT_EQ(FamiliarName(93), "windows-1252");
    EXPECT_EQ(FamiliarName(kCharsetEuc), "EUC");
}

TEST(Charsets, ConvertersAreFoundByTheirAliases) {
    EXPECT_EQ(FindConverter("utf8"), kConverterUtf8);
    EXPECT_EQ(FindConverter("UTF_16LE"), kConverterUtf16Le);
    EXPECT_EQ(FindConverter("iso-8859-2"), 32);
    EXPECT_EQ(FindConverter("no such set"), 0);
    EXPECT_EQ(FindConverter(""), 0);
}

}  // namespace
}  // namespace weft
