#include "adapters/db/triggers/trigger_text.h"

#include <algorithm>
#include <utility>

#include "host/texts.h"

namespace weft::db {
namespace {

constexpr std::string_view kBlanks = " \t\r\n";

std::string_view Trimmed(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
    return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

/// Up to one of `ends`, which in a name in quotes are nothing special.
std::string TakeNamePart(std::string_view& text, std::string_view ends) {
    std::string part;
    bool isQuoted = false;
    for (; !text.empty() && (isQuoted || ends.find(text[0]) == ends.npos); text.remove_prefix(1)) {
        if (text[0] == '"') {
            isQuoted = !isQuoted;
        } else {
            part += text[0];
        }
    }
    return part;
}

std::optional<WatchedTable> TakeTable(std::string_view& text) {
    text = Trimmed(text);
    WatchedTable table;
    constexpr std::string_view kEvents = "IUD", kKinds = "RT", kNameEnds = ".,+ \t\r\n";
    if (text.size() < 3 || kBlanks.find(text[2]) == kBlanks.npos) return std::nullopt;
    const char event = UpperAscii(text[0]), kind = UpperAscii(text[1]);
    if (kEvents.find(event) == kEvents.npos || kKinds.find(kind) == kKinds.npos) return std::nullopt;
    table.event = event;
    table.isRowBased = kind == 'R';
    text = Trimmed(text.substr(2));
    table.table = TakeNamePart(text, kNameEnds);
    while (text.starts_with('.')) {  // of "shop.dbo.orders" the first one is the database's name
        text.remove_prefix(1);
        table.schema = std::exchange(table.table, TakeNamePart(text, kNameEnds));
    }
    text = Trimmed(text);
    return table.table.empty() ? std::nullopt : std::optional(std::move(table));
}

}  // namespace

std::optional<TriggerText> ReadTriggerText(std::string_view text) {
    TriggerText out;
    while (true) {
        std::vector<WatchedTable>& group = out.groups.emplace_back();
        do {
            if (!group.empty()) text.remove_prefix(1);  // the "+"
            std::optional<WatchedTable> table = TakeTable(text);
            if (!table) return std::nullopt;
            group.push_back(std::move(*table));
        } while (text.starts_with('+'));
        if (!text.starts_with(',')) break;
        text.remove_prefix(1);
    }
    const std::pair<std::string_view, std::string TriggerText::*> conditions[] = {{"WHEN ", &TriggerText::rowCondition},
                                                                                  {"IF ", &TriggerText::query}};
    for (const auto& [word, condition] : conditions) {
        if (!EqualFolded(text.substr(0, word.size()), word)) continue;
        out.*condition = Trimmed(text.substr(word.size()));
        return (out.*condition).empty() ? std::nullopt : std::optional(std::move(out));
    }
    return text.empty() ? std::optional(std::move(out)) : std::nullopt;
}

}  // namespace weft::db
