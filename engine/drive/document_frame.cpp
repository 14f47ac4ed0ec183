/*
 * Walks the tags of a document from the front, with the names of the open elements on a stack,
 * until that stack and the next start tag match the way to a record. The frame then takes the text
 * before that tag and end tags for what is open there. FindFrame returns null rather than go on
 * over markup that it does not follow. LastStart searches the data backwards for the record's
 * start tag as plain text, without regard to nesting.
 */
#include "engine/drive/document_frame.h"

#include <algorithm>
#include <vector>

namespace weft::engine {
namespace {

constexpr std::string_view kBehindName = " \t\r\n/>";

/// Behind the tag that the data begin with; npos when they end before.
size_t EndOfTag(std::string_view data) {
    // Holds the quote that an attribute value still waits for: in b="x>y" the '>' is passed over,
    // as it does not end the tag.
    char quote = '\0';
    for (size_t i = 0; i < data.size(); ++i) {
        if (quote == '\0' && data[i] == '>') return i + 1;
        if (quote != '\0' && data[i] == quote) {
            quote = '\0';
        } else if (quote == '\0' && (data[i] == '"' || data[i] == '\'')) {
            quote = data[i];
        }
    }
    return data.npos;
}

/// Without its prefix.
std::string_view LocalName(std::string_view name) {
    return name.substr(name.find(':') + 1);
}

}  // namespace

size_t DocumentFrame::LastStart(std::string_view data) const {
    size_t at = data.rfind(record);
    // The character behind the match tells whole names from longer ones: "<order" is not taken
    // from "<orderline", nor where the data end right behind it.
    while (at != data.npos && at != 0) {
        const size_t behind = at + record.size();
        if (behind < data.size() && kBehindName.find(data[behind]) != kBehindName.npos) return at;
        at = data.rfind(record, at - 1);
    }
    return 0;
}

std::optional<DocumentFrame> FindFrame(std::string_view data, std::span<const std::string> way) {
    if (way.empty()) return std::nullopt;
    std::vector<std::string_view> open;
    size_t at = data.find('<');
    while (at != data.npos) {
        const std::string_view rest = data.substr(at);
        if (rest.starts_with("<?") || rest.starts_with("<!--")) {
            at = data.find(rest[1] == '?' ? "?>" : "-->", at);
        } else if (rest.starts_with("<!")) {
            return std::nullopt;  // a document type, or text that may look like tags
        } else if (rest.starts_with("</")) {
            if (open.empty()) return std::nullopt;
            open.pop_back();
            ++at;
        } else {
            const std::string_view name = rest.substr(1, rest.find_first_of(kBehindName, 1) - 1);
            const bool isOnWay =
                LocalName(name) == way.back() && std::ranges::equal(open, way.first(way.size() - 1), {}, LocalName);
            if (isOnWay) {
                DocumentFrame frame{.before = std::string(data.substr(0, at)), .record = "<" + std::string(name)};
                // The innermost element is closed first, so the stack is read from its top.
                std::ranges::for_each(open.rbegin(), open.rend(),
                                      [&](std::string_view tag) { frame.behind.append("</").append(tag).append(">"); });
                // Schemas may ask for more than each record shows, such as keys.
                const bool namesSchema = frame.before.find("chemaLocation") != frame.before.npos;
                return namesSchema ? std::nullopt : std::optional(std::move(frame));
            }
            const size_t size = EndOfTag(rest);
            if (size == rest.npos) return std::nullopt;
            // An empty-element tag, with '/' just before its '>', has no end tag that would pop
            // its name later.
            if (rest[size - 2] != '/') open.push_back(name);
            at += size;
        }
        at = data.find('<', at);
    }
    return std::nullopt;
}

}  // namespace weft::engine
