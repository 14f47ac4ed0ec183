#include "platform/libraries.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

#include "platform/bytes.h"

namespace {

TEST(Libraries, AreFoundByAnyFormOfTheirName) {
    for (const char* name : {"platformapi", "platformapi.dll", "PLATFORMAPI.DLL", "libplatformapi.so"}) {
        const char* names[] = {"qpiErrorGetText", "qpiNoSuchEntry"};
        void* entries[2] = {nullptr, &entries};
        void* library = qpiLoadLibrary(name, 0, 2, names, entries);
        ASSERT_NE(library, nullptr) << name;
        EXPECT_NE(entries[0], nullptr);
        EXPECT_EQ(entries[1], nullptr);
        EXPECT_EQ(qpiGetProcAddress(library, names[0]), entries[0]);
        EXPECT_NE(qpiFreeLibrary(library), 0);
    }
    EXPECT_EQ(qpiLoadLibrary("nosuchlibrary", QPI_LOAD_ABOVE, 0, nullptr, nullptr), nullptr);
}

TEST(Wildcards, TakeTheFirstPlaceOnly) {
    constexpr const char* kNoMatch = nullptr;
    const struct {
        const char *pattern, *name, *taken;
    } kCases[] = {
        {"a*c", "abcbc", kNoMatch},
        {"a*c", "abbc", "bb"},
        {"*.txt", "a.txt.txt", kNoMatch},
        {"*.txt", "a.txt", "a"},
        {"a?c", "abbc", kNoMatch},
        {"a?c", "abc", "b"},
        {"a?b", "abb", "b"},
        {"*", "all", "all"},
        {"", "all", "all"},
        {"a", "A", kNoMatch},
        {"?*", "abc", "abc"},
        {"*?", "abc", kNoMatch},
        {"a*", "a", ""},
        {"?", "", kNoMatch},
        {"in*_??.dat", "in2024_07.dat", "202407"},
    };
    for (const auto& c : kCases) {
        char taken[16] = "untouched";
        int size = sizeof taken;
        int code = qpiExtractWildcard(c.pattern, static_cast<int>(strlen(c.pattern)), c.name,
                                      static_cast<int>(strlen(c.name)), taken, &size);
        EXPECT_EQ(code, c.taken ? 0 : -1) << c.pattern << " " << c.name;
        EXPECT_EQ(c.taken ? std::string(taken, static_cast<size_t>(size)) : "", c.taken ? c.taken : "");
        EXPECT_EQ(qpiCompareWildcard(c.pattern, static_cast<int>(strlen(c.pattern)), c.name,
                                     static_cast<int>(strlen(c.name))),
                  code);
    }
    char narrow[2];
    int size = sizeof narrow;
    EXPECT_EQ(qpiExtractWildcard("a*", 2, "abcd", 4, narrow, &size), 0);
    EXPECT_EQ(std::string(narrow, static_cast<size_t>(size)), "bc");
}

TEST(Bytes, AreSearchedAndReplaced) {
    const char data[] = {'a', 'b', 0, 'c'};
    EXPECT_EQ(qpi_memspn(data, 4, "ab"), 3u);
    EXPECT_EQ(qpi_memspnx(data, 4, "ab"), 2u);
    EXPECT_EQ(qpi_memcspn(data, 4, "c"), 2u);
    EXPECT_EQ(qpi_memcspnx(data, 4, "c"), 3u);
    EXPECT_EQ(qpi_memnstr(data, "\0c", 4, 2), data + 2);
    EXPECT_EQ(qpi_memstr(data, "", 4), nullptr);
    EXPECT_EQ(qpi_memcount("aaaaa", "aa", 5, 2), 2u);

    char text[12] = "a-b-c";
    EXPECT_EQ(qpi_memsubst(text, 5, 8, "-", 1, "<->", 3), 1u) << "the second one has no room";
    EXPECT_EQ(std::string_view(text, 7), "a<->b-c");
    EXPECT_EQ(qpi_memsubst(text, 7, 8, "<->", 3, "", 0), 1u);
    EXPECT_EQ(std::string_view(text, 4), "ab-c");

    const struct {
        int mode;
        const char* trimmed;
    } kModes[] = {{0, "x"}, {1, " x"}, {-1, "x\t "}, {2, " x\t "}};
    for (const auto& c : kModes) {
        char padded[] = " x\t ";
        EXPECT_STREQ(qpi_strtrim(padded, nullptr, c.mode), c.trimmed);
    }
    char blank[] = "   ";
    EXPECT_STREQ(qpi_strtrim(blank, nullptr, 0), "");
    void* copy = qpi_memdup(data, 4);
    EXPECT_EQ(std::memcmp(copy, data, 4), 0);
    std::free(copy);
}

}  // namespace
