#include "formats/query_blocks.h"

namespace weft {
namespace {

bool IsUsual(const NumberPattern& pattern) {
    const auto hasUsualSign = [](const NumberSign& sign, std::string_view usual) {
        return sign.trailing.empty() && (sign.leading.empty() || sign.leading == usual);
    };
    const bool hasUsualSigns = hasUsualSign(pattern.minus, "-") && hasUsualSign(pattern.plus, "+") &&
                               !pattern.plus.required && !pattern.zero.required;
    const bool hasUsualPoint =
        pattern.decimal.text.empty() || (pattern.decimal.text == "." && !pattern.decimal.required);
    return hasUsualSigns && hasUsualPoint && pattern.thousands.text.empty() && pattern.impliedPlaces == 0 &&
           pattern.minFracDigits == 0 && pattern.minIntDigits <= 1;
}

}  // namespace

std::string NumberInRows(const NumberPattern& pattern) {
    return IsUsual(pattern) ? std::string() : NumberPatternText(pattern);
}

std::string ListPatterns(std::span<const std::string> patterns) {
    std::string list;
    for (const std::string& pattern : patterns) list.append(pattern).append(1, '\0');
    return list.size() == patterns.size() ? std::string() : list;
}

}  // namespace weft
