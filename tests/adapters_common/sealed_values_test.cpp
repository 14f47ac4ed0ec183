#include "formats/sealed_values.h"

#include <gtest/gtest.h>

#include <random>

#include "formats/adapter_words.h"
#include "host/child_process.h"

namespace weft {
namespace {

/// Random commands as rules write them, with values that hold whatever may mean something to a reader of commands. What
/// is read must be the author's words with the values in their places.
class Commands {
  public:
    explicit Commands(uint32_t seed) : random_(seed) {}

    size_t UpTo(size_t most) { return random_() % (most + 1); }

    std::string Text(std::string_view letters, size_t most) {
        std::string text;
        for (size_t i = UpTo(most); i > 0; --i) text += letters[UpTo(letters.size() - 1)];
        return text;
    }
    /// Without `quote` twice, which stands for one within such quotes.
    std::string Value(char quote) {
        constexpr char kHostile[] = " \t\r\n\0\"'()\\<>%,-;@/*$`&|#=:xXaBE\x1A\xC3\xA4";
        std::string value = Text({kHostile, std::size(kHostile)}, 9);
        const std::string twice(2, quote);
        for (size_t at; quote && (at = value.find(twice)) != value.npos;) value.erase(at, 1);
        return value;
    }

    /// A word of the author's with values in it, as it is written and as it is meant.
    void AddWord(char quote, std::string& command, std::string& meant) {
        if (quote) command += quote;
        const std::string begin = "-" + Text("abc:/=", 4);
        command += begin;
        meant = begin;
        for (size_t i = 1 + UpTo(2); i > 0; --i) {
            const std::string value = Value(quote), own = Text(quote ? "ab c" : "abc", 3) + "x";
            AddSealed(command, value);
            command += own;
            meant += value + own;
        }
        if (quote) command += quote;
    }

  private:
    std::mt19937 random_;
};

std::vector<std::string> AllOpened(std::vector<std::string> words) {
    for (std::string& word : words) word = Opened(word);
    return words;
}

TEST(SealedValues, ArePartsOfTheirWords) {
    constexpr char kQuotes[] = {'\0', '"', '\''};
    for (uint32_t seed = 0; seed < 20'000; ++seed) {
        Commands random(seed);
        std::string command;
        std::vector<std::string> meant;
        for (size_t i = random.UpTo(3) + 1; i > 0; --i) {
            random.AddWord(kQuotes[random.UpTo(2)], command, meant.emplace_back());
            command += ' ';
        }
        ASSERT_EQ(AllOpened(AdapterWords(command)), meant) << seed;

        // A command within a command.
        std::string inner, innerMeant;
        random.AddWord('\0', inner, innerMeant);
        const std::vector<std::string> outer = AdapterWords("-cmd 'run " + inner + " \"a b\"' -x");
        ASSERT_EQ(outer.size(), 3u) << seed;
        if (innerMeant.find("''") != innerMeant.npos) continue;
        ASSERT_EQ(AllOpened(CommandWords(outer[1])), (std::vector<std::string>{"run", innerMeant, "a b"})) << seed;
    }
}

TEST(SealedValues, WhatStandsInQuotesMayHaveItsOwnDoubled) {
    std::string command = "-url '";
    AddSealed(command, "O''Brien\\'' -x");
    EXPECT_EQ(AllOpened(AdapterWords(command + "'")), (std::vector<std::string>{"-url", "O'Brien\\' -x"}));
}

}  // namespace
}  // namespace weft
