/*
 * Decides which number patterns must travel with a database card, joins the patterns of its
 * columns, and words the card's place for messages. NumberInRows answers with an empty text for a
 * usual pattern, and ListPatterns drops a list made up of empty texts.
 */
#include "formats/query_blocks.h"

#include <algorithm>

#include "host/texts.h"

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
    // One least integer digit is still usual; two, which would spell 7 as 07, are not. Upper
    // limits play no part.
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
    // Each text adds its zero, so equal sizes mean that all are empty. An empty text beside
    // "{DD/MM/YY}" gives 12 bytes for 2 columns and is kept.
    return list.size() == patterns.size() ? std::string() : list;
}

std::string PlaceInDatabase(std::string_view block, std::string_view options) {
    if (block.size() < sizeof(QueryBlock)) return {};
    const auto& head = *reinterpret_cast<const QueryBlock*>(block.data());
    const std::string_view texts = block.substr(sizeof head);
    const bool isQuery = *head.nTriggerAt != '\0';
    std::string place(TextView(head.szPath, sizeof head.szPath));
    if (!place.empty() && !isQuery) place.append(":").append(texts.substr(0, NumberIn(head.nText)));
    // substr throws for a start behind the end, but shortens a length that is too large.
    const size_t at = std::min(NumberIn(head.nExtraAt), texts.size());
    for (const std::string_view each : {texts.substr(at, NumberIn(head.nExtra)), options})
        if (!each.empty()) place.append(place.empty() ? "" : " ").append(each);
    return place;
}

}  // namespace weft
