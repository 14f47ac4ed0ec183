// What functions keep for a whole run: patterns and literals of rules, made ready at their first use.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>

#include "engine/rules/call.h"
#include "engine/values/date_text.h"
#include "engine/values/number_text.h"
#include "engine/values/text_compare.h"

namespace weft::engine {

/// A text that a rule looks for, in the character set of the data.
struct SoughtLiteral {
    SyntaxLiteral literal;
    ByteSet keys;  ///< of the characters that it can begin with
};

struct NumberLook {
    NumberStyle style;
    DigitLimits limits;
};

class FunctionState {
  public:
    /// The pattern that an argument gives, valid until the next one is asked for; null when it is none. `language` as
    /// in DecodeDateFormat.
    const DateFormat* DatePattern(Call& call, size_t index, uint8_t language = 0);
    const DateFormat* DatePattern(const TextState& texts, std::string_view pattern, uint8_t language = 0);
    const NumberLook* NumberPattern(Call& call, size_t index);

    const SoughtLiteral& Sought(Call& call, size_t index, const RuleLiteral& literal, CharsetCode charset);

  private:
    /// Patterns by their texts; null for texts that are none. Those of arguments that never change also by their call.
    template <class Pattern>
    struct PatternShelf {
        std::unordered_map<std::string, std::unique_ptr<const Pattern>> byText;
        std::unordered_map<uint64_t, const Pattern*> byCall;

        template <class Make>
        const Pattern* Find(std::string name, Make&& make);
        template <class Look>
        const Pattern* FindOf(Call& call, size_t index, uint8_t language, Look&& look);
    };

    PatternShelf<DateFormat> dates_;
    PatternShelf<NumberLook> numbers_;
    std::unordered_map<uint64_t, SoughtLiteral> sought_;
};

/// Made at the first call.
FunctionState& FunctionsOf(Run& run);

}  // namespace weft::engine
