// One line of a type-tree script: fields with commas between them. What stands at the end of a line and is left out
// leaves no commas behind.

#pragma once

#include <string>
#include <string_view>

namespace weft::treestore {

/// Commas, semicolons, backslashes, closing brackets and line ends with a backslash in front.
inline std::string Escape(std::string_view text, std::string_view special = ",;\\]\r\n") {
    std::string escaped;
    for (char c : text) {
        if (special.find(c) != special.npos) escaped += '\\';
        escaped += c;
    }
    return escaped;
}

class ScriptLine {
  public:
    /// The keyword stands before the first field.
    explicit ScriptLine(std::string keyword) : text_(std::move(keyword)) {}

    void Field(std::string_view text) {
        text_.append(owedCommas_, ',');
        text_ += text;
        owedCommas_ = 1;
    }
    void Skip() { ++owedCommas_; }
    /// Left out when it is empty.
    void Optional(std::string_view text) {
        if (text.empty()) {
            Skip();
        } else {
            Field(text);
        }
    }

    const std::string& Text() const { return text_; }
    std::string Closed() const { return text_ + "]"; }

  private:
    std::string text_;
    size_t owedCommas_ = 0;
};

}  // namespace weft::treestore
