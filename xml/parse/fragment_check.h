// Whether a piece of markup is whole, so that it changes nothing around it: what a rule gives for elements or
// attributes of any name is written as it is.
#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace weft::xml {

class FragmentCheck {
  public:
    enum class Kind { Content, Elements, Attributes };

    FragmentCheck();
    ~FragmentCheck();

    /// `markup` is UTF-8. Prefixes need no declaration in it. Content are texts and elements; between elements alone
    /// there are only blanks.
    bool IsWhole(std::string_view markup, Kind kind);

  private:
    class Parser;
    std::unique_ptr<Parser> parser_;
};

}  // namespace weft::xml
