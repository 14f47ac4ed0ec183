/*
 * Turns offsets of objects in a card's data into lines for people, with a file's name and a line
 * number, and keeps the first of them for a run. Places are offsets in the whole data: the burst's
 * start plus the object's offset in the burst. Add describes its objects through one LineCount,
 * which goes on from the last place it counted, so objects in rising order need no second pass.
 * FirstLines picks from the kept lines what Text and Lines give out.
 */
#include "maprun/noted_objects.h"

#include <algorithm>

#include "formats/adapters.h"
#include "host/paths.h"
#include "host/texts.h"
#include "maprun/open_file.h"
#include "maprun/outcome.h"

namespace weft::maprun {
namespace {

// Text shows so many lines, so Add keeps at least as many for inputs and for outputs, even when
// asked for fewer.
constexpr size_t kHandful = 5;

/// What ends the lines: a line feed, or a carriage return where there is none, as in HL7; 0 in data without lines.
/// Numbers of records hold bytes like line ends, and zeros; so does UTF-16, with a zero in nearly every letter, but
/// always on the same side of it.
char FindLineEnd(OpenFile& card) {
    constexpr size_t kLongestLine = 10'000, kLettersToAZero = 5, kZerosToAStrayOne = 10;
    std::string start(kLongestLine, '\0');
    start.resize(card.bytes->Read(0, start.data(), start.size()));
    size_t zeros[2] = {};
    for (size_t i = 0; i < start.size(); ++i) zeros[i % 2] += start[i] == '\0';
    const auto [fewer, more] = std::minmax(zeros[0], zeros[1]);
    // Plain letters in UTF-16 have a zero in every second byte: of 1,000 bytes, 500 zeros on one
    // side and 0 on the other, which passes. With 200 or fewer on the fuller side, or more than a
    // tenth as many on the other, the data count as having no lines.
    if (more != 0 && (more * kLettersToAZero <= start.size() || fewer * kZerosToAStrayOne > more)) return 0;
    if (start.find('\n') != start.npos) return '\n';
    return start.find('\r') != start.npos ? '\r' : '\0';
}

/// Counts lines up to one place after the other, without beginning anew.
class LineCount {
  public:
    explicit LineCount(OpenFile& card) : card_(card), lineEnd_(FindLineEnd(card)) {}
    /// " line 28", or " byte 4711" in data without lines; of the file that begins there.
    std::string PlaceOf(uint64_t offset, uint64_t start);
    bool HasNone() const { return lineEnd_ == 0; }
    uint64_t LineAt(uint64_t offset);

  private:
    void GoOn(LinePlace& place, uint64_t offset);

    OpenFile& card_;
    const char lineEnd_;
    LinePlace latest_, file_;
};

std::string LineCount::PlaceOf(uint64_t offset, uint64_t start) {
    if (HasNone()) return " byte " + std::to_string(offset - start + 1);
    if (start != file_.offset) file_ = {start, LineAt(start)};
    return " line " + std::to_string(card_.linesBefore + LineAt(offset) - file_.line + 1);
}

// Counts on from the nearer of two known places: the last one asked for, or the start of the
// burst, which the card keeps for later LineCounts. Either is set back to the start of the data
// when it lies too far on, since GoOn cannot count backwards.
uint64_t LineCount::LineAt(uint64_t offset) {
    LinePlace& burst = card_.lineOfBurst;
    if (burst.offset > card_.burstStart) burst = {};
    GoOn(burst, card_.burstStart);
    if (offset < latest_.offset) latest_ = {};
    if (latest_.offset < burst.offset && burst.offset <= offset) latest_ = burst;
    GoOn(latest_, offset);
    return latest_.line;
}

// `place.offset` must not lie beyond `offset`, or the unsigned difference wraps around. When the
// data end early, the place stays at their end with the line reached there.
void LineCount::GoOn(LinePlace& place, uint64_t offset) {
    constexpr size_t kBlock = 64 * 1024;
    std::vector<char> block(std::min<uint64_t>(kBlock, offset - place.offset));
    while (place.offset < offset) {
        const size_t wanted = std::min<uint64_t>(block.size(), offset - place.offset);
        const size_t got = card_.bytes->Read(place.offset, block.data(), wanted);
        if (got == 0) break;
        const auto end = block.begin() + static_cast<ptrdiff_t>(got);
        place.line += static_cast<uint64_t>(std::count(block.begin(), end, lineEnd_));
        place.offset += got;
    }
}

/// The address in an adapter's command, without what a server is asked there; empty without one.
std::string AddressIn(std::string_view command) {
    constexpr std::string_view kOption = "-url ";
    size_t start = FindFolded(command, kOption, 0);
    if (start == command.npos) return {};
    start = command.find_first_not_of(" \t'\"", start + kOption.size());
    if (start == command.npos) return {};
    return std::string(command.substr(start, command.find_first_of(" \t'\"?;#", start) - start));
}

/// What people look for: "orders.txt", "input card 1 (BATCH)" or "https://host/orders".
std::string ShortName(const OpenFile& file) {
    const std::string source = file.Name();
    if (!file.card || file.card->IsFile()) return std::string(SplitPath(std::string_view(source)).Name());
    const std::string card = CardName(file.card->input, file.card->number);
    const std::string_view adapter = GetAdptString(file.card->adapter, AdapterText::ShortName);
    if (source == card || adapter.empty()) return card;
    const std::string address = AddressIn(source);
    return address.empty() ? FormatTemplate("%s (%s)", card, adapter) : address;
}

struct FilePlace {
    std::string name, place;  ///< "orders.txt" and " line 28"
};

/// An adapter may have put several files together.
FilePlace FindPlace(const OpenFile& card, uint64_t place, LineCount& lines) {
    std::string name = ShortName(card);
    uint64_t start = 0;
    const std::vector<SourcePart> none, &parts = card.card ? card.card->parts : none;
    for (const SourcePart& part : parts) {
        // With parts of 100 and 50 bytes, place 120 is 20 bytes into the second. The last part
        // also takes whatever lies beyond the sum, and an empty part before it is passed over.
        if (place < start + part.size || &part == &parts.back()) {
            name = name.substr(0, name.rfind('/') + 1) + part.name;
            break;
        }
        start += part.size;
    }
    return {name, lines.PlaceOf(place, start)};
}

std::string Describe(OpenFile& card, const NotedObject& object, LineCount& lines) {
    // A text may end in a parenthesis that names no column; `min` then turns the failed search
    // into the text's length, where nothing is erased.
    std::string text = object.lpszText;
    // Without lines, the byte says the same as a column.
    if (lines.HasNone() && text.ends_with(')')) text.erase(std::min(text.rfind(" (column "), text.size()));
    const auto [name, place] = FindPlace(card, card.burstStart + object.dwOffset, lines);
    return name + place + ": " + text;
}

}  // namespace

std::string DescribeObject(OpenFile& card, const NotedObject& object) {
    LineCount lines(card);
    return Describe(card, object, lines);
}

uint64_t CountLines(OpenFile& card, uint32_t size) {
    LineCount lines(card);
    return lines.HasNone() ? 0 : lines.LineAt(card.burstStart + size) - 1;
}

std::string DescribeBurst(OpenFile& card) {
    LineCount lines(card);
    // An empty burst counts as one byte, or `size - 1` would wrap around. The last byte itself is
    // looked up, as the one behind it may be on the next line.
    const uint32_t size = std::max(card.card->burstBytes, 1u);
    const FilePlace first = FindPlace(card, card.burstStart, lines);
    const FilePlace last = FindPlace(card, card.burstStart + size - 1, lines);
    if (first.name != last.name) return first.name + first.place + " to " + last.name + last.place;
    const bool isOne = first.place == last.place;
    return first.name + first.place + (isOne ? "" : " to" + last.place.substr(last.place.rfind(' ')));
}

void NotedObjects::Add(OpenFile& card, std::span<const NotedObject> first, uint32_t count, size_t most) {
    uint64_t& all = card.card->input ? inputs_ : outputs_;
    size_t& kept = card.card->input ? keptInputs_ : keptOutputs_;
    all += count;
    LineCount lines(card);
    const size_t before = lines_.size();
    for (const NotedObject& object : first) {
        const uint64_t place = card.burstStart + object.dwOffset;
        // Told already in this burst; `count` included it, so it leaves the total again.
        if (places_.contains({card.card, place})) {
            --all;
        } else if (kept < std::max(most, kHandful)) {
            ++kept;
            lines_.push_back({card.card, place, Describe(card, object, lines)});
        }
    }
    // Entered only now, so that two objects of one call at the same place are both told.
    for (const Line& line : std::span(lines_).subspan(before)) places_.emplace(line.card, line.place);
}

std::vector<std::string> NotedObjects::FirstLines(size_t most, bool ofOutputs) const {
    std::vector<std::string> texts;
    const bool ofInputs = inputs_ != 0 && !ofOutputs;
    uint64_t more = ofInputs ? inputs_ : outputs_;
    for (const Line& line : lines_) {
        if (texts.size() == most) break;
        if (line.card->input && ofOutputs) continue;
        texts.push_back(line.text);
        // Lines of outputs may stand among those of inputs, but do not lower a count that is of
        // inputs alone.
        if (line.card->input == ofInputs) --more;
    }
    if (more != 0) texts.push_back("and " + std::to_string(more) + " more");
    return texts;
}

std::string NotedObjects::Text(bool ofOutputs) const {
    std::string text;
    for (const std::string& line : FirstLines(kHandful, ofOutputs && outputs_ != 0)) text += "\n  " + line;
    return text;
}

std::vector<std::string> NotedObjects::Lines() const {
    return FirstLines(lines_.size(), false);
}

std::string NotedObjects::TextOf(const RunCard& card) const {
    std::string text;
    // Searches the first five lines of all cards together, so a card whose lines come later gets
    // an empty text.
    for (const Line& line : std::span(lines_).first(std::min(kHandful, lines_.size())))
        if (line.card == &card) text += (text.empty() ? "" : "\n") + line.text;
    return text;
}

}  // namespace weft::maprun
