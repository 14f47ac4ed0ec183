// Comparing texts, and matching data against the literals of syntax and rules.
//
// Three questions, one result each:
//
//   CompareTexts     how are two texts ordered? Every byte is data.
//   MatchData        does the text begin with this data?
//   MatchLiteral     does it begin with this coded literal of the compiled map (formats/literals.h)?
//
// Both sides are in the character set of the call; ConvertText and ConvertLiteral (text_convert.h) bring them there.
// A SyntaxLiteral is a coded literal made ready for being looked for at many places:
//
//   SyntaxLiteral delimiter(set, coded, ignoreCase);
//   delimiter.AddKeys(keys);                                // once, when the literal comes into force
//   at = FindCharacter(set, data, at, keys, texts.doubleByte);
//   if (auto length = delimiter.Match(texts, data.substr(at))) ...

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/values/charset.h"

namespace weft {

enum class Case : uint8_t { Exact, Ignore };

/// What a text is compared with at its beginning.
struct TextMatch {
    int order = 0;      // 0: matches; below 0: the text comes first, or ends too early; above 0: it comes behind
    size_t length = 0;  // bytes of the text that matched

    explicit operator bool() const { return order == 0; }
};

/// -1, 0 or 1. The shorter text counts as followed by blanks. Locale 0 orders by character code; the other locales of
/// collation.h by their own rules, in sets that follow Unicode.
int CompareTexts(const Charset& set, std::string_view a, std::string_view b, Case mode = Case::Exact, int locale = 0);

/// White space, quotes and ignored parts of the literal match what they stand for. In sets that follow Unicode, texts
/// that differ are ordered as a dictionary has them, and full-width letters of the literal also match plain ones.
TextMatch MatchLiteral(TextState& state, const Charset& set, std::string_view text, std::string_view coded,
                       Case mode = Case::Exact);

/// Does the text begin with exactly this data, character by character? The bytes that matched.
std::optional<size_t> MatchData(const Charset& set, std::string_view text, std::string_view data,
                                Case mode = Case::Exact);

/// A coded literal that is looked for at many places. Copies what it needs.
class SyntaxLiteral {
  public:
    SyntaxLiteral() = default;
    /// `coded` is in the character set `set`, like the data that it will be compared with.
    SyntaxLiteral(const Charset& set, std::string_view coded, Case mode = Case::Exact);

    /// The bytes of `text` that matched at its beginning; none when the literal does not stand there. 0 is a match of
    /// a literal that may be empty.
    std::optional<size_t> Match(TextState& state, std::string_view text) const {
        if (plain_) {
            const bool mayMatch = text.size() >= text_.size() && (text_.empty() || text[0] == text_[0]);
            if (!mayMatch || text.compare(0, text_.size(), text_) != 0) return std::nullopt;
            return text_.size();
        }
        return MatchCoded(state, text);
    }

    /// Adds the key (charset.h) of every character that the literal can begin with.
    void AddKeys(ByteSet& keys) const;
    /// Whether the literal also matches where nothing of it stands, like optional white space alone.
    bool MayBeEmpty() const;
    /// Plain text of one byte: a match needs no more than its key.
    bool IsOneByte() const { return plain_ && text_.size() == 1; }
    char OnlyByte() const { return text_[0]; }  ///< of one that IsOneByte

    /// When comparing bytes is enough: those that it matches. Else empty.
    std::string_view ExactText() const { return plain_ ? std::string_view(text_) : std::string_view(); }

    const Charset& Set() const { return *set_; }
    const std::string& Coded() const { return coded_; }
    bool Empty() const { return coded_.empty(); }

  private:
    std::optional<size_t> MatchCoded(TextState& state, std::string_view text) const;
    void FindPlainText();

    const Charset* set_ = nullptr;
    std::string coded_;
    std::string text_;  // of a plain literal: its bytes without codes
    Case mode_ = Case::Exact;
    bool plain_ = false;  // comparing bytes is enough
};

}  // namespace weft
