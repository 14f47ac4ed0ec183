/*
 * Explains a record without its terminator by the quotes inside it, and puts the finding into
 * words. The path starts at FindLastQuoted, which picks the item with which the record ends;
 * IsOpen and HasStrayQuote then tell a quote that was never closed in time from one that came too
 * early. LengthOfRest builds on the same two steps to measure what is left behind the record.
 * ClosedBefore and FindOpenedAbove go the other way, from a bare position back to where the text
 * may have begun. Data is peeked into the run's arena under a scope, so such views must not leave
 * their method.
 */
#include "engine/findings/quote_faults.h"

#include <algorithm>
#include <cctype>

namespace weft::engine {

// Walks back from the record through the objects before it; the first that ends exactly where the
// record does, closing quote included, is the answer.
std::optional<Invalid> QuoteFaults::FindLastQuoted(const Invalid& record) const {
    if (record.object.Fault() != ObjectFault::TerminatorMissing) return std::nullopt;
    for (ObjectRef ref = card_.objects.Before(record.ref); ref; ref = card_.objects.Before(ref)) {
        const Object part = card_.objects.Get(ref);
        // Parts of the record lie deeper and begin no earlier than it does. The first object that
        // breaks this is outside, so the search ends with nothing.
        if (part.level <= record.object.level || part.start < record.object.start) return std::nullopt;
        const InputType& type = run_.map.input->Type(part.type);
        if (!type.item || !type.initiator || !type.terminator) continue;
        const std::string_view closing = type.terminator->literal.ExactText();
        if (closing.empty() || closing.find('\n') != closing.npos) continue;
        // An item's end leaves out its closing quote, so that is added unless the quote is
        // missing. For a record that ends at 40, an item closed by one quote must end at 39, an
        // unclosed one at 40.
        const size_t quote = part.Fault() == ObjectFault::TerminatorMissing ? 0 : closing.size();
        if (part.End() + quote == record.object.End()) return Invalid{ref, part};
    }
    return std::nullopt;
}

bool QuoteFaults::IsOpen(const Object& item) const {
    // Bounds the search: a line feed behind the first 1048576 bytes of the item is not noticed.
    constexpr uint32_t kLongest = 1 << 20;
    const Arena::Scope scope(run_.arena);
    return card_.data.Peek(item.start, std::min(item.length, kLongest), run_.arena).find('\n') !=
           std::string_view::npos;
}

bool QuoteFaults::HasStrayQuote(const Object& item, const Object& record) const {
    if (item.Fault() == ObjectFault::TerminatorMissing) return false;
    const Arena::Scope scope(run_.arena);
    const std::string_view next = card_.data.Peek(static_cast<uint32_t>(record.End()), 1, run_.arena);
    // A letter, a digit or a byte from 0x80 up, as in characters beyond ASCII, counts as text that
    // goes on. The cast matters, since isalnum is undefined for negative values.
    return !next.empty() && (std::isalnum(static_cast<uint8_t>(next[0])) != 0 || static_cast<uint8_t>(next[0]) >= 0x80);
}

// The result counts from the record's end and is npos when no line feed lies within the peeked
// part. With "abc", a line feed, then de" x and another line feed behind the record, the first
// line feed is at 3 and the quote at 6, so the rest goes to 9 instead of 3, provided the quote
// does not open a text.
size_t QuoteFaults::LengthOfRest(const Invalid& record) const {
    constexpr uint32_t kFarthest = 4096;
    const Arena::Scope scope(run_.arena);
    const std::string_view behind = card_.data.Peek(static_cast<uint32_t>(record.object.End()), kFarthest, run_.arena);
    const size_t line = behind.find('\n');
    const std::optional<Invalid> item = FindLastQuoted(record);
    if (line == behind.npos || !item || !HasStrayQuote(item->object, record.object)) return line;
    const InputType& type = run_.map.input->Type(item->object.type);
    const std::string_view opening = type.initiator->literal.ExactText();
    const size_t quote = behind.find(type.terminator->literal.ExactText());
    // A quote before the line feed changes nothing. Past this check the quote is at 1 or more and
    // the item starts behind its opening quote by at least one, so neither subtraction below can
    // wrap.
    if (quote == behind.npos || quote < line || item->object.start <= opening.size()) return line;
    // Behind a delimiter, or where a line begins, it opens a text of another record.
    const size_t before = item->object.start - opening.size() - 1;
    const bool opens = behind[quote - 1] == '\n' ||
                       card_.data.Peek(static_cast<uint32_t>(before), 1, run_.arena) == behind.substr(quote - 1, 1);
    const size_t end = opens ? behind.npos : behind.find('\n', quote);
    return end == behind.npos ? line : end;
}

// Takes only types whose opening and closing quotes are the same. When several types fit, the last
// one visited wins.
const InputType* QuoteFaults::ClosedBefore(uint32_t at) const {
    const InputType* closed = nullptr;
    ById<TypeId, bool> known(run_.map.input->TypeCount());
    ForEachInside(run_.map.input->Type(card_.record.type), known, [&](const InputType& type) {
        if (!type.item || !type.initiator || !type.terminator) return;
        const std::string_view quote = type.terminator->literal.ExactText();
        // A quote longer than what lies before the position is skipped, or the subtraction below
        // would wrap.
        if (quote.empty() || quote.size() > at || type.initiator->literal.ExactText() != quote) return;
        const Arena::Scope scope(run_.arena);
        const auto length = static_cast<uint32_t>(quote.size());
        if (card_.data.Peek(at - length, length, run_.arena) == quote) closed = &type;
    });
    return closed;
}

// Looks back for the opening quote in windows that grow fourfold from 4096 to 16777216 bytes, so
// that a near quote costs little. The position must be right behind a closing quote, as
// ClosedBefore confirms.
std::optional<Object> QuoteFaults::FindOpenedAbove(uint32_t at) const {
    constexpr uint32_t kFirst = 4096, kFarthest = 1 << 24;
    const InputType* const type = ClosedBefore(at);
    if (!type) return std::nullopt;
    const std::string_view quote = type->terminator->literal.ExactText();
    if (quote.size() != 1) return std::nullopt;
    const std::string_view release = type->release ? type->release->literal.ExactText() : std::string_view();
    for (uint32_t size = kFirst; size <= kFarthest; size *= 4) {
        const Arena::Scope scope(run_.arena);
        // Cuts the window at the start of the data: for a position of 101 and a size of 4096 it
        // begins at 0 and ends at 100, just before the closing quote.
        const uint32_t from = at - 1 - std::min(at - 1, size);
        const std::string_view text = card_.data.Peek(from, at - 1 - from, run_.arena);
        size_t open = text.rfind(quote);
        // A quote behind the release character belongs to the text, so the search goes on to the
        // left of that character. With ? as release, "a?"b is found at 3, rejected, and found
        // again at 0. Without a release the comparison is with an empty text and fails.
        while (open != text.npos && open != 0 && text.substr(open - 1, 1) == release)
            open = open < 2 ? text.npos : text.rfind(quote, open - 2);
        // A quote at the very start of a window may have a release character before it, out of
        // view, so a larger window decides. At the start of the data nothing can precede it.
        if (open == text.npos || (open == 0 && from != 0)) continue;
        if (text.find('\n', open) == text.npos) return std::nullopt;
        const auto start = static_cast<uint32_t>(from + open + 1);
        // Both quotes stay outside: with the opening one at 10 and a position of 50, the text
        // starts at 11 and is 38 long.
        return Object{.type = type->number, .start = start, .length = at - 1 - start};
    }
    return std::nullopt;
}

std::string QuoteFaults::OpenQuote(const Object& item) const {
    constexpr uint32_t kMostShown = 1024;
    const ptrdiff_t lines = excerpts_.LinesIn(item.start, static_cast<uint32_t>(item.End()));
    const Arena::Scope scope(run_.arena);
    const std::string_view text = card_.data.Peek(item.start, std::min(item.length, kMostShown), run_.arena);
    // Without a line feed in the excerpt, find gives npos, and the minimum turns that into the
    // whole excerpt.
    const auto firstLine = static_cast<uint32_t>(std::min(text.find('\n'), text.size()));
    const InputType& type = run_.map.input->Type(item.type);
    const std::string sentence = "the " + std::string(type.initiator->literal.ExactText()) + " before " +
                                 excerpts_.Quoted(item.start, firstLine, item.type);
    if (item.Fault() == ObjectFault::TerminatorMissing) return sentence + " is never closed";
    return sentence + " is closed only " + (lines == 1 ? "in the next line" : std::to_string(lines) + " lines further");
}

std::string QuoteFaults::StrayQuote(const Object& item, const Object& record) const {
    constexpr uint32_t kEnough = 20;
    const Arena::Scope scope(run_.arena);
    const std::string_view next = card_.data.Peek(static_cast<uint32_t>(record.End()), kEnough, run_.arena);
    const std::string quote(run_.map.input->Type(item.type).terminator->literal.ExactText());
    return "a " + quote + " is missing or one too many: " + excerpts_.Quoted(item) + " ends with one, but " +
           excerpts_.Quoted(static_cast<uint32_t>(record.End()),
                            static_cast<uint32_t>(std::min(next.find('\n'), next.size())), record.type) +
           " follows";
}

}  // namespace weft::engine
