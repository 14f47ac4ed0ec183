#include "host/shell_text.h"

#include <gtest/gtest.h>

namespace weft {
namespace {

TEST(ShellText, ValuesAreQuotedForEachShellThatReadsThem) {
    const struct {
        std::vector<std::string> words;
        std::string_view given;
    } cases[] = {{{"cat", ""}, "a 'b'"},
                 {{"grep", "ssh", "host", ""}, "a 'b'"},
                 {{"ssh", ""}, "a 'b'"},
                 {{"ssh", "-p", "22", "-q", ""}, "a 'b'"},
                 {{"ssh", "-p", "22", "-q", "host", "cat", ""}, R"('a '"'"'b'"'"'')"},
                 {{"timeout", "5", "ssh", "host", "cat \"in/"}, "a 'b'"},
                 {{"su", "hub", "-c", "cat "}, R"('a '"'"'b'"'"'')"},
                 {{"ssh", "host", "cat 'in/"}, R"(a '"'"'b'"'"')"}};
    for (const auto& [words, given] : cases) EXPECT_EQ(ForShellsOf(words, "a 'b'"), given) << words.back();

    EXPECT_EQ(ForShellsWithin("cd in && ssh host cat ", "$x"), "'$x'");
    EXPECT_EQ(ForShellsWithin("ssh host true; cat ", "$x"), "$x");
    EXPECT_EQ(ForShellsWithin("echo \"$(ssh host sh -c \\\"cat ", "$x"), R"('\$x')") << "for two shells";
}

}  // namespace
}  // namespace weft
