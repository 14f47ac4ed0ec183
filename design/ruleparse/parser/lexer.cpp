/*
 * Splits a rule's text into tokens on demand and notes their classes and positions in the log on
 * the way. Two strings share one index: classes_ decides what a character is, while the texts of
 * tokens are cut from text_. Next skips gaps, then tries a word, a literal and at last a symbol,
 * each of which moves at_ forward. The constructor clears the log, and the first Next that reaches
 * the end closes it.
 */
#include "design/ruleparse/parser/lexer.h"

namespace weft::ruleparse {
namespace {

constexpr std::u16string_view kBlanks = u" \t\v\f";
constexpr std::u16string_view kOperators = u"():!&*+,-/<=>@[]^{}|";

bool Contains(std::u16string_view set, char16_t c) {
    return c != 0 && set.find(c) != set.npos;
}

}  // namespace

Lexer::Lexer(std::u16string_view text, TokenLog& log) : text_(text), classes_(ClassesOf(text) + u' '), log_(log) {
    log_.Clear();
    const size_t first = classes_.find_first_not_of(u" \r\n");
    if (first != classes_.npos) firstCharacter_ = classes_[first];
}

/// Behind the comment that begins here, or the place itself.
size_t Lexer::CommentEnd(size_t at) const {
    if (ClassAt(at) != '/' || (ClassAt(at + 1) != '*' && ClassAt(at + 1) != '/')) return at;
    const std::u16string_view ending = ClassAt(at + 1) == '*' ? u"*/" : u"\n";
    const size_t end = classes_.find(ending, at + 2);
    return end == classes_.npos ? classes_.size() : end + ending.size();
}

/// Behind the blanks, line ends and comments that may stand between a function's name and its bracket.
size_t Lexer::GapEnd(size_t at) const {
    for (;;) {
        const size_t next = Contains(u" \t\r\n", ClassAt(at)) ? at + 1 : CommentEnd(at);
        if (next == at) return at;
        at = next;
    }
}

/// Behind the closing quote, or the place itself when the literal does not end in its line.
size_t Lexer::LiteralEnd(size_t start) const {
    size_t end = start;  // one of a pair closes the text when no other quote does
    for (size_t at = start + 1; at < classes_.size(); ++at) {
        if (classes_[at] == '\r' || classes_[at] == '\n') break;
        if (classes_[at] != '"') continue;
        if (ClassAt(at + 1) != '"') return at + 1;
        // Remembers the second quote of a pair as a possible end. In "a""b" the pair is passed and
        // the result is 6; in "a"" no other quote follows, so the result is 3 and the last quote
        // is read anew.
        end = ++at;
    }
    return end;
}

/// Notes comments and line ends one by one, so that editors can colour each line by itself.
void Lexer::NoteGap(size_t from, size_t to) {
    enum { Outside, Lines, Line } comment = Outside;
    for (size_t at = from; at < to; ++at) {
        const char16_t c = classes_[at];
        if (c == '\n') {
            if (at > from && classes_[at - 1] == '\r') Note(kClassLineEnd, at - 1);
            Note(kClassLineFeed, at);
            Note(kClassLineEnd, at);
            if (comment == Line) comment = Outside;
            // A comment over several lines is noted again at the start of its next line, unless
            // the gap ends there.
            if (comment == Lines && at + 1 < to) Note(kClassComment, at + 1);
        } else if (comment == Lines) {
            if (c == '*' && ClassAt(at + 1) == '/') {
                comment = Outside;
                ++at;
            }
        } else if (comment == Line) {
            continue;
        } else if (c == '/') {
            Note(kClassComment, at);
            comment = ClassAt(at + 1) == '*' ? Lines : Line;
            ++at;
        } else if (Contains(kBlanks, c) && (at == from || !Contains(kBlanks, classes_[at - 1]))) {
            Note(kClassBlanks, at);
        }
    }
}

/// Steps over one run of blanks, one line end or one comment.
bool Lexer::SkipGap() {
    const char16_t c = classes_[at_];
    if (c == '\r') {
        Note(kClassLineEnd, at_++);
        return true;
    }
    if (c == '\n') {
        Note(kClassLineFeed, at_);
        Note(kClassLineEnd, at_++);
        return true;
    }
    if (Contains(kBlanks, c)) {
        Note(kClassBlanks, at_);
        // Spaces form a run of their own here, apart from tabs, vertical tabs and form feeds.
        const std::u16string_view run = c == ' ' ? u" " : u"\t\v\f";
        at_ = std::min(classes_.find_first_not_of(run, at_), classes_.size());
        return true;
    }
    const size_t end = CommentEnd(at_);
    if (end == at_) return false;
    NoteGap(at_, end);
    at_ = end;
    return true;
}

Token Lexer::Next() {
    while (at_ < classes_.size()) {
        if (SkipGap()) continue;
        const Word word = ReadWord(classes_, at_);
        switch (word.kind) {
            case WordKind::Name:
                return TakeName(word.length);
            case WordKind::Integer:
                return Take(static_cast<int>(Opcode::Constant), kClassNumber, word.length);
            case WordKind::Float:
                return Take(static_cast<int>(Opcode::FloatConstant), kClassNumber, word.length);
            case WordKind::Hexadecimal:
                return Take(static_cast<int>(Opcode::Unknown), kClassUnknown, word.length);
            case WordKind::None:
                break;
        }
        const size_t literalEnd = classes_[at_] == '"' ? LiteralEnd(at_) : at_;
        return literalEnd == at_ ? TakeSymbol() : TakeLiteral(literalEnd);
    }
    const int32_t end = static_cast<int32_t>(text_.size()) + 1;
    // Next may be called again at the end and returns the same end token, but the log is closed
    // just once.
    if (!isClosed_) log_.Close(end);
    isClosed_ = true;
    return {0, end, {}};
}

void Lexer::Drain() {
    while (Next().number != 0) continue;
}

Token Lexer::Take(int number, int32_t tokenClass, size_t length) {
    Note(tokenClass, at_);
    // at_ counts from 0 and positions from 1. The text keeps the original characters, not their
    // classes.
    Token token{number, static_cast<int32_t>(at_) + 1, std::u16string(text_.substr(at_, length))};
    at_ += length;
    return token;
}

/// The gap in front of the bracket belongs to the name.
Token Lexer::TakeCall(int number, int32_t tokenClass, size_t length, size_t gapEnd) {
    Token token = Take(number, tokenClass, length);
    NoteGap(at_, gapEnd);
    at_ = gapEnd;
    return token;
}

/// A name is a function or a functional map when "(" comes next; alone only the reserved words are no names.
Token Lexer::TakeName(size_t length) {
    const size_t end = at_ + length;
    // For A->B followed by a bracket the token's text is A->B without the gap. With no bracket
    // behind it only A is taken, and "-" and ">" follow as tokens of their own.
    if (ClassAt(end) == '-' && ClassAt(end + 1) == '>') {
        const Word function = ReadWord(classes_, end + 2);
        const size_t behind = end + 2 + function.length;
        const size_t gapEnd = GapEnd(behind);
        if (function.kind == WordKind::Name && ClassAt(gapEnd) == '(')
            return TakeCall(static_cast<int>(Opcode::ExternalFunc), kClassExternalFunction, behind - at_, gapEnd);
    }

    const int keyword = FindKeyword(text_.substr(at_, length));
    const bool isLast = keyword == static_cast<int>(Opcode::Last);
    // In front of a bracket a keyword is a function, even a reserved one; Last and words that are
    // no keywords become map names.
    if (const size_t gapEnd = GapEnd(end); ClassAt(gapEnd) == '(') {
        const bool isFunction = keyword != 0 && !isLast;
        return TakeCall(isFunction ? keyword : static_cast<int>(Opcode::MapName),
                        isFunction ? kClassKeyword : kClassMapName, length, gapEnd);
    }
    if (keyword == static_cast<int>(Opcode::WhereTok)) {  // no class of its own
        at_ += length;
        // at_ has already moved on, so the start is worked out from the end.
        return {keyword, static_cast<int32_t>(end - length) + 1, {}};
    }
    if (IsReservedToken(keyword)) return Take(keyword, kClassKeyword, length);
    return Take(isLast ? keyword : static_cast<int>(Opcode::TypeName), kClassName, length);
}

Token Lexer::TakeLiteral(size_t end) {
    Token token = Take(static_cast<int>(Opcode::StringLiteral), kClassText, end - at_);
    std::u16string unquoted;
    for (size_t at = 1; at + 1 < token.text.size(); ++at) {
        unquoted += token.text[at];
        // Of each pair only the first quote is kept: "a""b" gives a"b. The class decides, since a
        // full-width quote is a different character in the text.
        if (classes_[token.position - 1 + at] == '"') ++at;
    }
    token.text = std::move(unquoted);
    return token;
}

Token Lexer::TakeSymbol() {
    struct Symbol {
        std::u16string_view text;
        Opcode token;
    };
    // Tried before the single operators, or <= would fall apart into "<" and "=".
    static constexpr Symbol kSymbols[] = {
        {u"<>", Opcode::Partition}, {u"<=", Opcode::LeOp}, {u">=", Opcode::GeOp}, {u"!=", Opcode::NeOp}};
    const std::u16string_view rest = std::u16string_view(classes_).substr(at_);
    for (const Symbol& symbol : kSymbols)
        if (rest.starts_with(symbol.text))
            return Take(static_cast<int>(symbol.token), kClassOperator, symbol.text.size());

    if (rest.starts_with(u":.")) {
        // Any number of dots may stand between the colons: in :..: the search stops at index 3,
        // and the token has 4 characters. Without the second colon only ":" is taken.
        const size_t end = rest.find_first_not_of(u'.', 1);
        if (end != rest.npos && rest[end] == ':')
            return Take(static_cast<int>(Opcode::AbrevStructureComponent), kClassOperator, end + 1);
    }
    if (rest[0] == '$') return Take(static_cast<int>(Opcode::DollarName), kClassName, 1);
    // The number comes from the class, so a full-width bracket gives the same token as its ASCII
    // form.
    if (Contains(kOperators, rest[0])) return Take(rest[0], kClassOperator, 1);
    return Take(static_cast<int>(Opcode::Unknown), kClassUnknown, 1);
}

}  // namespace weft::ruleparse
