// The patterns that a schema's types ask of their values.
//
//     ValuePattern::TakeOver(type);                                  // once for each type of a schema
//     if (const XMLCh* pattern = BrokenPattern(type, value, stop)) ...
//
// The parser library tries one way through a pattern after the other, one call deeper for each character: a short value
// can keep it busy for ever, and a long one ends the process. Here all ways are followed at the same time, so that the
// work grows with the value's length and the pattern's, and no further. The library looks at everything else.
#pragma once

#include <bitset>
#include <cstdint>
#include <functional>
#include <string_view>
#include <unordered_map>
#include <vector>
#include <xercesc/util/regx/RangeToken.hpp>
#include <xercesc/util/regx/RegularExpression.hpp>
#include <xercesc/util/regx/TokenFactory.hpp>
#include <xercesc/validators/datatype/DatatypeValidator.hpp>

namespace weft::xml {

/// Ends a parse that must not go on. Called now and then by whatever may take long.
using StopIfAsked = std::function<void()>;

/// Lies in its type in place of the library's own, which frees it with the type.
class ValuePattern : public xercesc::RegularExpression {
  public:
    /// Once for each type: the library does not look at its pattern any more.
    static void TakeOver(xercesc::DatatypeValidator& type);
    /// Null for a type without one, or whose pattern was not taken over.
    static ValuePattern* Of(const xercesc::DatatypeValidator& type);

    bool Fits(std::u16string_view value, const StopIfAsked& stop);

  private:
    explicit ValuePattern(const XMLCh* pattern);

    /// A pattern is a net of steps, each of which takes a character or leads on to others.
    struct Step {
        enum class Kind : uint8_t { Character, Set, NoLineEnd, Fork, End } kind;
        uint32_t what = 0;  ///< the character, or the number of the set
        uint32_t next = 0, other = 0;
    };
    struct Set {
        xercesc::RangeToken* range;
        std::bitset<128> ascii;
    };

    uint32_t Add(const Step& step);
    uint32_t Add(const xercesc::Token& token, uint32_t next);
    uint32_t AddRepeated(const xercesc::Token& token, uint32_t next);
    uint32_t NumberOf(const xercesc::Token& set);
    bool Takes(const Step& step, uint32_t character) const;
    void Reach(uint32_t step);

    xercesc::TokenFactory tokens_;
    std::vector<Step> steps_;
    std::vector<Set> sets_;
    std::unordered_map<const xercesc::Token*, uint32_t> setNumbers_;
    uint32_t begin_ = 0;

    // Of the value that is being looked at.
    std::vector<uint32_t> reached_, now_;  ///< steps that may take the next character, and this one
    std::vector<uint32_t> forks_;
    std::vector<uint32_t> rounds_;  ///< by step: when it was reached last
    uint32_t round_ = 0;
};

/// The pattern that the value breaks: its type's, one of those that this restricts, or one of a part of the value. Null
/// when there is none. The value is right in all other ways.
const XMLCh* BrokenPattern(xercesc::DatatypeValidator& type, std::u16string_view value, const StopIfAsked& stop);

}  // namespace weft::xml
