/*
 * Cuts a script into statements, one for each call of Next, which returns views into the text that
 * the object owns and moves a shared position and line count.
 */
#include "design/treesmith/maker/script.h"

#include <algorithm>

namespace weft::treesmith {

Script::Script(std::string text) : text_(std::move(text)) {
    text_.resize(std::min(text_.find('\0'), text_.size()));
    if (text_.find("\r\n") != text_.npos) return;
    std::string lines;
    for (char c : text_) c == '\n' ? lines += "\r\n" : lines += c;
    text_ = std::move(lines);
}

std::string_view Script::Next() {
    const size_t start = at_;
    bool isEscaped = false;
    for (; at_ < text_.size() && at_ - start < kMaxStatement; ++at_) {
        const char c = text_[at_];
        // A line feed after a carriage return belongs to a continued line, so it does not end the
        // statement.
        if (c == '\n' && !isEscaped && at_ != start && text_[at_ - 1] != '\r') {
            return std::string_view(text_).substr(start, at_ - start);
        }
        line_ += c == '\n';
        if (c == '\r' && !isEscaped && text_.compare(at_ + 1, 1, "\n") == 0) {
            return std::string_view(text_).substr(start, at_++ - start);
        }
        // Two backslashes cancel each other, so a line end after them still ends the statement.
        isEscaped = c == '\\' && !isEscaped;
    }
    return std::string_view(text_).substr(start, at_ - start);
}

}  // namespace weft::treesmith
