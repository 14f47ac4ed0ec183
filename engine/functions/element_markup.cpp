/*
 * Recovers the source text of an XML element, tags included, from the object that stands for it.
 * FindMarkup fixes where the start tag begins, searching backwards if the object does not begin
 * there, converts the stretch up to the object's end to UTF-8 and checks its tag. It then adds the
 * end tag from the data behind, unless the element closes itself. Positions are bytes in the
 * document's own character set, whereas names and tags are compared in UTF-8.
 */
#include "engine/functions/element_markup.h"

#include <algorithm>

#include "engine/values/text_convert.h"

namespace weft::engine {
namespace {

constexpr uint32_t kStep = 1024;

/// No value of an attribute holds a "<", so the nearest one begins the tag.
std::optional<uint32_t> FindTagBefore(CardData& data, const Charset& set, uint32_t at) {
    const std::string mark = EncodeAscii(set, "<");
    std::string copy;
    while (at != 0) {
        const uint32_t size = std::min(at, kStep);
        at -= size;
        const std::string_view piece = data.Get(at, size, copy);
        size_t found = piece.rfind(mark);
        // Halves of two characters may look like one.
        while (found != piece.npos && found % set.unit != 0) found = piece.rfind(mark, found - 1);
        if (found != piece.npos) return at + static_cast<uint32_t>(found);
    }
    return std::nullopt;
}

/// Behind the ">" of the tag with which the text begins.
size_t EndOfTag(std::string_view text) {
    // Holds the quote that is open, or 0. In <a b="x>y"> the > at 7 is skipped as part of the
    // value, the one at 10 ends the tag, and the result is 11.
    char quote = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        if (quote != 0) {
            if (text[i] == quote) quote = 0;
        } else if (text[i] == '"' || text[i] == '\'') {
            quote = text[i];
        } else if (text[i] == '>') {
            return i + 1;
        }
    }
    return std::string_view::npos;
}

}  // namespace

std::optional<ElementMarkup> FindMarkup(CardData& data, CharsetCode set, uint32_t start, uint32_t end, bool beginsAtTag,
                                        Arena& arena) {
    const auto inUtf8 = [&](std::string_view text) { return ConvertedText({}, set, kConverterUtf8, text); };
    const Charset& characters = GetCharset(set);
    const std::optional<uint32_t> begin = beginsAtTag ? start : FindTagBefore(data, characters, start);
    if (!begin) return std::nullopt;
    std::string copy;
    std::string markup = inUtf8(data.Get(*begin, end - *begin, copy));
    const size_t tagEnd = EndOfTag(markup);
    if (!markup.starts_with('<') || tagEnd == markup.npos || markup.find('\0') < tagEnd) return std::nullopt;
    // An empty-element tag that fills the whole stretch has no end tag to look for.
    if (tagEnd == markup.size() && markup.ends_with("/>")) return ElementMarkup{*begin, markup};
    // The name stops at white space, a slash or the >: in <item id="1"> that is at 5, which leaves
    // the 4 characters of item.
    const std::string name = markup.substr(1, markup.find_first_of(" \t\r\n/>") - 1);
    // Leaves room for white space between the name and the > of the end tag; the unit turns
    // characters into bytes.
    const auto room = static_cast<uint32_t>(name.size()) + kStep;
    const std::string behind = inUtf8(data.Peek(end, room * characters.unit, arena));
    const size_t close = behind.find('>');
    if (!behind.starts_with("</" + name) || close == behind.npos) return std::nullopt;
    return ElementMarkup{*begin, markup.append(behind, 0, close + 1)};
}

}  // namespace weft::engine
