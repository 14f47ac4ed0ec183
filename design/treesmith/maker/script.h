// A script as a row of statements. Each ends at the end of its line; a backslash before that continues it in the next.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace weft::treesmith {

class Script {
  public:
    /// In a text without any CR LF, each LF counts as one.
    explicit Script(std::string text);

    static constexpr size_t kMaxStatement = 24576;

    bool AtEnd() const { return at_ >= text_.size(); }
    /// With the line feed of the line before. A statement of kMaxStatement bytes is cut; the next one begins there.
    std::string_view Next();
    uint32_t Line() const { return line_; }  ///< from 1; where the last statement ends

  private:
    std::string text_;
    size_t at_ = 0;
    uint32_t line_ = 1;
};

}  // namespace weft::treesmith
