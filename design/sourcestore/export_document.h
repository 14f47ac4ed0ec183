// The XML document of a map source. Its layout is fixed down to the last blank, as readers scan for just this text.

#pragma once

#include <string>
#include <string_view>

#include "formats/calls/exec_options.h"

namespace weft::sourcestore {

class Document {
  public:
    /// The parts, one behind the other, on a line of their own.
    template <class... Parts>
    void Line(size_t indent, const Parts&... parts) {
        text_.append(indent, ' ');
        (text_.append(parts), ...);
        text_ += kLineEnd;
    }
    void Add(std::string_view text) { text_ += text; }

    const std::string& Text() const { return text_; }

    static constexpr std::string_view kLineEnd = "\r\n";

  private:
    std::string text_;
};

std::string Escaped(std::string_view text);
std::string_view OnOff(bool on);

struct SplitName {
    std::string_view folder, name;
};
/// Behind the last "/", or the last "\" that is not the first character; without one, all is the folder.
SplitName SplitAtSeparator(std::string_view path);

void WriteSettings(Document& document, const EXEOPTS& options);

}  // namespace weft::sourcestore
