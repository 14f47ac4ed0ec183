#include "maprun/noted_objects.h"

#include <algorithm>

#include "host/paths.h"
#include "maprun/open_file.h"

namespace weft::maprun {
namespace {

constexpr size_t kMostLines = 5;

/// "line 28", or "byte 4711" in data without lines.
std::string PlaceOf(OpenFile& card, uint64_t offset) {
    constexpr size_t kBlock = 64 * 1024;
    constexpr uint64_t kLongestLine = 10'000;
    std::vector<char> block(kBlock);
    uint64_t line = 1;
    for (uint64_t at = 0; at < offset;) {
        const size_t got = card.bytes->Read(at, block.data(), std::min<uint64_t>(kBlock, offset - at));
        if (got == 0) break;
        line += static_cast<uint64_t>(std::count(block.begin(), block.begin() + static_cast<ptrdiff_t>(got), '\n'));
        at += got;
    }
    const bool hasLines = line > 1 || offset < kLongestLine;
    return hasLines ? " line " + std::to_string(line) : " byte " + std::to_string(offset + 1);
}

}  // namespace

std::string DescribeObject(OpenFile& card, const NotedObject& object) {
    const std::string source = card.Name();
    const std::string name(SplitPath(std::string_view(source)).Name());
    return name + PlaceOf(card, card.burstStart + object.dwOffset) + ": " + object.lpszText;
}

void NotedObjects::Add(OpenFile& card, std::span<const NotedObject> first, uint32_t count) {
    (card.card->input ? inputs_ : outputs_) += count;
    for (const NotedObject& object : first) {
        if (lines_.size() == kMostLines) return;
        lines_.push_back({card.card, DescribeObject(card, object)});
    }
}

std::string NotedObjects::Text() const {
    std::string text;
    for (const Line& line : lines_) text += "\n  " + line.text;
    const bool ofInputs = inputs_ != 0;
    const auto shown = std::ranges::count_if(lines_, [&](const Line& line) { return line.card->input == ofInputs; });
    const uint64_t more = (ofInputs ? inputs_ : outputs_) - static_cast<uint64_t>(shown);
    if (more != 0) text += "\n  and " + std::to_string(more) + " more";
    return text;
}

std::string NotedObjects::TextOf(const RunCard& card) const {
    std::string text;
    for (const Line& line : lines_)
        if (line.card == &card) text += (text.empty() ? "" : "\n") + line.text;
    return text;
}

}  // namespace weft::maprun
