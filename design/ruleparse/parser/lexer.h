// Cuts the text of a rule into tokens and notes them for the editors. The text must outlive the lexer.

#pragma once

#include <string>
#include <string_view>

#include "design/ruleparse/parser/characters.h"
#include "design/ruleparse/parser/token_log.h"
#include "formats/opcodes.h"

namespace weft::ruleparse {

struct Token {
    int number = 0;        ///< an Opcode or the code of a character; 0 is the end of the text
    int32_t position = 0;  ///< 1-based
    std::u16string text;   ///< of names, numbers and literals

    bool Is(Opcode opcode) const { return number == static_cast<int>(opcode); }
};

class Lexer {
  public:
    Lexer(std::u16string_view text, TokenLog& log);

    Token Next();
    /// Notes the tokens that are still there.
    void Drain();

    /// The first character that is no blank and no line end, by its class; 0 when there is none.
    char16_t FirstCharacter() const { return firstCharacter_; }

  private:
    char16_t ClassAt(size_t at) const { return at < classes_.size() ? classes_[at] : u'\0'; }
    size_t CommentEnd(size_t at) const;
    size_t GapEnd(size_t at) const;
    size_t LiteralEnd(size_t at) const;
    bool SkipGap();
    void NoteGap(size_t from, size_t to);
    void Note(int32_t tokenClass, size_t at) { log_.Add(tokenClass, static_cast<int32_t>(at) + 1); }

    Token Take(int number, int32_t tokenClass, size_t length);
    Token TakeCall(int number, int32_t tokenClass, size_t length, size_t gapEnd);
    Token TakeName(size_t length);
    Token TakeLiteral(size_t end);
    Token TakeSymbol();

    std::u16string_view text_;
    std::u16string classes_;  ///< with one blank behind the text, so that its last token ends as any other
    size_t at_ = 0;
    char16_t firstCharacter_ = 0;
    bool isClosed_ = false;
    TokenLog& log_;
};

}  // namespace weft::ruleparse
