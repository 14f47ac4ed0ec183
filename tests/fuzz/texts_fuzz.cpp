/*
 * Runs the text routines of the engine on damaged bytes in each character set and checks bounds
 * that hold for any input. Seed packs a set's code, a literal and card data into one input, and
 * UseTexts takes them apart in the same order. It then walks, searches, compares, splits and
 * converts the text. Lengths must stay within the text, and comparing must be symmetric; the
 * results of the conversions are dropped, so those calls only have to return.
 */
#include <gtest/gtest.h>

#include "engine/values/literal_text.h"
#include "engine/values/text_case.h"
#include "engine/values/text_compare.h"
#include "engine/values/text_convert.h"
#include "tests/fuzz/driver.h"

namespace weft {
namespace {

/// A character set, a literal with its length before it, and card data.
fuzz::Bytes Seed(uint8_t code, std::string_view literal, std::string_view data) {
    std::string bytes = {static_cast<char>(code), static_cast<char>(literal.size())};
    bytes.append(literal).append(data);
    return fuzz::Bytes(bytes.begin(), bytes.end());
}

void UseTexts(ByteView input) {
    ByteReader reader(input);
    const CharsetCode code = reader.U8();
    const ByteView literal = reader.Take(std::min<size_t>(reader.U8(), reader.Remaining()));
    const std::string_view coded = AsText(literal), text = AsText(reader.Take(reader.Remaining()));
    const Charset& set = GetCharset(code);
    // A code that a damaged first byte made unknown has no form to test with.
    if (set.form == CharForm::Unknown) return;

    TextState state;
    size_t characters = 0;
    bool doubleByte = false;
    for (size_t at = 0; at < text.size(); ++characters) {
        const size_t length = FirstCharacter(set, text.substr(at), doubleByte);
        // A length of 0 would keep this loop from ending. doubleByte carries over from one
        // character to the next, so the walk has to start at the beginning of the text.
        ASSERT_GT(length, 0u);
        at += length;
        ASSERT_LE(at, text.size());
    }
    ASSERT_LE(CountCharacters(set, text), text.size());

    for (const Case mode : {Case::Exact, Case::Ignore}) {
        const SyntaxLiteral syntax(set, coded, mode);
        ByteSet keys;
        syntax.AddKeys(keys);
        // The same state serves both cases, so each search starts from a reset flag and not from
        // where the last one ended.
        state.doubleByte = false;
        const size_t found = FindCharacter(set, text, 0, keys, state.doubleByte);
        // Has to hold before the next line, where substr throws for a start beyond the end. A
        // start equal to the size just gives an empty rest.
        ASSERT_LE(found, text.size());
        ASSERT_LE(syntax.Match(state, text.substr(found)).value_or(0), text.size() - found);
        ASSERT_LE(MatchLiteral(state, set, text, coded, mode).length, text.size());
        ASSERT_LE(MatchData(set, text, coded, mode).value_or(0), text.size());
        // Swapping the sides must turn the sign and keep the amount, so equal texts have to give
        // 0.
        ASSERT_EQ(CompareTexts(set, text, coded, mode), -CompareTexts(set, coded, text, mode));
    }
    size_t half = characters / 2;
    // Splits after half of the characters, not of the bytes, so that no character is cut: 7
    // characters split after the third.
    const size_t middle = BytesOfFirst(set, text, half);
    std::string joined(text.substr(0, middle));
    AppendText(set, joined, text.substr(middle));
    // Twice the size, because a text of spaces alone may be counted from both ends: four spaces
    // may give 4 + 4.
    ASSERT_LE(LeadingSpaces(set, text) + TrailingSpaces(set, text), 2 * text.size());
    // Converts both ways, as the set under test can be the source or the target.
    for (const CharsetCode other : {kCharsetLatin1, kConverterUtf8, kCharsetShiftJis, kCharsetCiiKanji}) {
        ConvertedText(state, code, other, text);
        ConvertedText(state, other, code, text);
        ConvertLiteral(state, code, other, coded);
    }
    KeepCharacters(state, set, text, kLetter);
    ChangeCase(state, set, text, CaseChange::Proper);
    LiteralText(state, set, coded);
}

TEST(Fuzz, TextsOfEveryCharacterSet) {
    std::vector<fuzz::Bytes> seeds;
    // Every code up to the last gets two seeds.
    for (unsigned code = 1; code <= kLastCharset; ++code) {
        const auto set = static_cast<CharsetCode>(code);
        seeds.push_back(Seed(set, "\1\2+A\3\1\1;", "abc +a  ;\x0E\x42\xC1\x0F\x82\xA0\x1B$B$\"\x1B(B"));
        seeds.push_back(
            Seed(set, std::string_view("\6\3\1\1<\0\3\1\1>\4\5", 11), "<abc>''\xC3\xA9\xE2\x82\xAC\x81\x30"));
    }
    fuzz::Run(seeds, UseTexts);
}

}  // namespace
}  // namespace weft
