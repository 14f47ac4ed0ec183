/*
 * Checks how a value is quoted when it is put into a command that one or more shells will read.
 * The first test compares the text for given words or an unfinished command line. The second runs
 * real shells and compares what printf received with the original value.
 */
#include "host/shell_text.h"

#include <gtest/gtest.h>

#include "host/process.h"

namespace weft {
namespace {

TEST(ShellText, ValuesAreQuotedForEachShellThatReadsThem) {
    // The last word is the one the value continues. The value of ssh's host is not read by a
    // remote shell, but the words after it are, so they need quotes. Inside open double quotes
    // single quotes are plain characters; inside open single quotes each one must close, be quoted
    // and open again.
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
                 {{"flock", "lock", "-c", "cat "}, R"('a '"'"'b'"'"'')"},
                 {{"ssh", "host", "cat 'in/"}, R"(a '"'"'b'"'"')"},
                 {{"ssh", "host", "sh", "-c", "cat "}, R"('a '"'"'b'"'"'')"}};
    for (const auto& [words, given] : cases) EXPECT_EQ(ForShellsOf(words, "a 'b'"), given) << words.back();

    EXPECT_EQ(ForShellsWithin("cd in && ssh host cat ", "$x"), "'$x'");
    // The semicolon ends the ssh command, so cat runs here and no further shell reads the value.
    EXPECT_EQ(ForShellsWithin("ssh host true; cat ", "$x"), "$x");
    // The shell on the host reads inside double quotes and takes the backslash away; the single
    // quotes then protect $x from the shell it starts.
    EXPECT_EQ(ForShellsWithin("echo \"$(ssh host sh -c \\\"cat ", "$x"), R"('\$x')") << "for two shells";
}

/// The shell is asked what it has read.
TEST(ShellText, ValuesArriveWhateverTheyHold) {
    constexpr const char* kTexts[][2] = {{"printf %s ", ""},
                                         {"printf %s 'a ", "'"},
                                         {"printf %s \"a ", "\""},
                                         {"printf %s \"$(printf %s ", ")\""},
                                         {"printf %s \"`printf %s ", "`\""},
                                         {"printf %s \"`printf %s 'a ", "'`\""}};
    for (const auto& [begin, end] : kTexts) {
        for (const char* value :
             {"O'Brien", "`echo x`", "$(echo x) $HOME", "a\"b\\", "\\`echo x\\`", "; echo x #", "*"}) {
            // The end closes the quotes or substitutions that begin has opened.
            const std::string text = begin + ForShellsOf({"sh", "-c", begin}, value) + end;
            std::string read;
            EXPECT_EQ(RunCommand({"sh", "-c", text}, {.output = &read}), 0) << text;
            // Some beginnings print "a " ahead of the value; no value starts with it, so it can be
            // cut off.
            EXPECT_EQ(read.substr(read.starts_with("a ") ? 2 : 0), value) << text;
        }
    }
}

}  // namespace
}  // namespace weft
