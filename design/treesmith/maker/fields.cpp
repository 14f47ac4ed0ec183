/*
 * Cuts the text of a statement into fields and groups while one position moves from left to right.
 * Field does the cutting, and the readers for names, words and numbers build on it. Entering a
 * group raises the depth, which makes a closing bracket end a field; Leave must follow to lower it
 * and step past the bracket. Misplaced text is reported and skipped so that reading can go on, and
 * EndText or End checks what is left.
 */
#include "design/treesmith/maker/fields.h"

#include "host/texts.h"

namespace weft::treesmith {

namespace {

constexpr std::string_view kBlanks = " \t\r\n";  // with the line ends of continued lines
constexpr std::string_view kSpace = " \t\r\n\v\f";
constexpr std::string_view kContinuation = "\\\r\n";
constexpr size_t kShownSize = 40;  ///< of a text in a message

}  // namespace

std::string_view TrimLeft(std::string_view text) {
    // A text of blanks alone finds nothing, and the cap at size() turns that into an empty view
    // instead of an exception.
    return text.substr(std::min(text.find_first_not_of(kBlanks), text.size()));
}

std::string_view Trim(std::string_view text) {
    // If nothing is found, npos + 1 wraps to 0 and the result is empty.
    return TrimLeft(text.substr(0, text.find_last_not_of(kBlanks) + 1));
}

std::string Fields::Field(size_t limit, FieldEnd end) {
    constexpr std::string_view kLettersOfOthers = "nrt";
    std::string field;
    size_t braces = 0;
    escapedLetter_ = '\0';
    for (; place_.at < text_.size(); ++place_.at) {
        char c = text_[place_.at];
        // A backslash drops out and its follower loses its meaning: A\,B is the one field A,B. As
        // the last character of the text it stays.
        if (c == '\\' && place_.at + 1 < text_.size()) {
            c = text_[++place_.at];
            if (kLettersOfOthers.find(c) != kLettersOfOthers.npos) escapedLetter_ = c;
        } else if (braces == 0) {
            if (c == ',' || (c == '>' && end.atAngle)) {
                ++place_.at;
                break;
            }
            // Not stepped over, since Leave looks for it. Outside a group the bracket is plain
            // text.
            if (c == ']' && place_.depth != 0) break;
            // The position stays on the semicolon, so the fields asked for after it come back
            // empty.
            if (c == ';' && place_.at != 0 && text_[place_.at - 1] == '\n') break;  // a comment
            if (c == '{' && end.braces) ++braces;
        } else {
            // Inner braces are counted too, so in {a{1,2}b} only the last one makes commas
            // separate again.
            braces += c == '{';
            braces -= c == '}';
        }
        field += c;
    }
    // The position is already behind the whole field, so what is cut off is not taken for the next
    // one.
    const std::string_view kept = CutText(std::string_view(field), limit);
    if (kept.size() < field.size()) log_.Report(kTextCut, CutText(kept, kShownSize));
    field.resize(kept.size());
    log_.field = field;
    return field;
}

std::string Fields::Name(size_t limit) {
    return std::string(Trim(Text(limit)));
}

/// An unknown word is reported once, though several readers may try it as that of their group.
Word Fields::NextWord() {
    const size_t start = place_.at;
    const std::string field = Field(kWordSize, {.atAngle = true});
    const Word word = FindWord(TrimLeft(field));
    if (word == Word::Unknown && std::exchange(unknownAt_, start) != start)
        log_.Report(Trim(field) == "]" ? kStrayBracket : kUnknownWord);
    return word;
}

bool Fields::Take(char c) {
    if (Peek() != c) return false;
    ++place_.at;
    return true;
}

void Fields::SkipSpace() {
    while (place_.at < text_.size()) {
        // Only a backslash right before a line end is skipped; another one belongs to the field
        // that follows.
        const bool isContinued = text_.compare(place_.at, kContinuation.size(), kContinuation) == 0;
        if (!isContinued && kSpace.find(Peek()) == kSpace.npos) break;
        ++place_.at;
    }
}

void Fields::Leave() {
    if (place_.depth != 0) --place_.depth;
    SkipSpace();
    if (place_.at < text_.size() && Peek() != ']') {
        const size_t end = std::min(text_.find(']', place_.at), text_.size());
        log_.Report(kMisplaced, text_.substr(place_.at, end - place_.at));
        place_.at = end;
    }
    if (!Take(']')) return log_.Report(kNotClosed);
    SkipSpace();
    // The comma belongs to the group: behind [<Size>1,8],YES the next field is YES, not an empty
    // one.
    Take(',');
}

bool Fields::SeesNumberGroup() {
    SkipSpace();
    if (Peek() != '[') return false;
    const size_t field = text_.find_first_of(">,]", place_.at);
    // The digit must follow directly: [<Size>1,8] passes, [<Size>,8] does not. Apart from leading
    // space nothing is consumed.
    return field != text_.npos && text_.find_first_of("0123456789", field) == field + 1;
}

void Fields::EndText() {
    while (Take(',') || kSpace.find(Peek()) < kSpace.size()) SkipSpace();
    if (Peek() == '\0' || Peek() == ';') return;
    log_.Report(kMisplaced, Trim(text_.substr(place_.at)));
    // Moves to the end so that a later check does not report the same text again.
    place_.at = text_.size();
}

void Fields::End() {
    SkipSpace();
    if (Peek() == '[') return log_.Report(kGroupUnread);
    const std::string_view before = Trim(text_.substr(0, place_.at));
    // With groups done, only a comment may follow: [<Size>1,8]YES reports YES. The same holds if a
    // group was looked for and nothing was read.
    const bool endsGroups = before.ends_with(']') || (before.empty() && hasLooked_);
    const bool lacksBracket = hasLooked_ && Peek() == '<';
    const bool isStray = lacksBracket || (endsGroups && Peek() != '\0' && Peek() != ';');
    if (isStray) log_.Report(kMisplaced, Trim(text_.substr(place_.at)));
}

}  // namespace weft::treesmith
