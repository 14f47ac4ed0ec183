/*
 * Turns the invalid objects recorded for a card into sentences with positions and hands them to
 * the caller's invalidObjects callback. TellInvalidObjects leads: FindInvalid collects the
 * recorded faults and leaves out those that merely follow from others, then each one left becomes
 * a sentence about an open quote, a stray quote or, through Describe, the object itself. Wrong
 * values kept in cards of their own and data that were left unread come after these. Card text is
 * peeked into the run's arena within a scope in each function, so what leaves a function is a
 * string, a number or an object, not a view of that text.
 */
#include "engine/drive/invalid_objects.h"

#include <algorithm>
#include <cctype>
#include <deque>
#include <string>
#include <utility>
#include <vector>

#include "engine/report/shown_text.h"
#include "engine/rules/plan.h"
#include "engine/rules/rules.h"
#include "engine/rules/value_forms.h"
#include "engine/types/input_plan.h"
#include "formats/patterns.h"
#include "host/texts.h"

namespace weft::engine {
namespace {

struct Invalid {
    // The place of the object in card.objects, from which its neighbours are reached: parts lie
    // before their whole, and wholes after their parts.
    ObjectRef ref;
    Object object;
};

bool WasRead(const Card& card) {
    return card.IsInput() || card.isReadAgain;
}

/// A group that is wrong because of its parts says nothing that these don't say better.
bool IsConsequence(const CardObjects& objects, const Invalid& whole, const Invalid& part) {
    const ObjectFault fault = whole.object.Fault();
    // The last part is recorded just before the whole. When it is missing, its place is behind a delimiter.
    const bool isLast = objects.Before(whole.ref) == part.ref;
    // Ends are not compared for the last part. A group at 0 to 10 that lacks its last part may
    // have that part recorded at 11 with length 0: it ends behind the group and still explains it.
    // Faults of the group other than the two below, such as TooLong, stand for themselves and are
    // kept.
    const bool isWithin = whole.object.level < part.object.level && whole.object.start <= part.object.start &&
                          (isLast || part.object.End() <= whole.object.End());
    return isWithin && (fault == ObjectFault::TooFewComponents || fault == ObjectFault::BadComponent);
}

/// The item in quotes, or the like, with which a record ends that has no terminator there.
std::optional<Invalid> FindLastQuoted(Run& run, Card& card, const Invalid& record) {
    if (record.object.Fault() != ObjectFault::TerminatorMissing) return std::nullopt;
    // Goes back through the parts of the record and gives up at the first object that is not
    // deeper than the record or starts before it, since that one belongs to something else.
    for (ObjectRef ref = card.objects.Before(record.ref); ref; ref = card.objects.Before(ref)) {
        const Object part = card.objects.Get(ref);
        if (part.level <= record.object.level || part.start < record.object.start) return std::nullopt;
        const InputType& type = run.map.input->Type(part.type);
        if (!type.item || !type.initiator || !type.terminator) continue;
        const std::string_view closing = type.terminator->literal.ExactText();
        if (closing.empty() || closing.find('\n') != closing.npos) continue;
        // An item ends before its closing quote, so the quote has to be added unless it is
        // missing. In a,"bc"x the item starts at 3 and ends at 5; with the quote that makes 6,
        // where a record ends that finds x in place of its terminator.
        const size_t quote = part.Fault() == ObjectFault::TerminatorMissing ? 0 : closing.size();
        if (part.End() + quote == record.object.End()) return Invalid{ref, part};
    }
    return std::nullopt;
}

/// Whether such an item goes on over the ends of lines: to a quote that most likely opens another item, or to the end
/// of the data.
bool IsOpen(Run& run, Card& card, const Object& item) {
    // At most the first mebibyte of the item is looked at; a line end further on does not count.
    constexpr uint32_t kLongest = 1 << 20;
    const Arena::Scope scope(run.arena);
    return card.data.Peek(item.start, std::min(item.length, kLongest), run.arena).find('\n') != std::string_view::npos;
}

/// Whether its text goes on behind the quote: that one opens the next item, or belongs to the text.
bool HasStrayQuote(Run& run, Card& card, const Object& item, const Object& record) {
    if (item.Fault() == ObjectFault::TerminatorMissing) return false;
    const Arena::Scope scope(run.arena);
    const std::string_view next = card.data.Peek(static_cast<uint32_t>(record.End()), 1, run.arena);
    // A letter, a digit or a byte of a non-ASCII character right behind the record counts as more
    // text; a blank or a delimiter does not. The cast is needed because isalnum is undefined for
    // negative values, which a plain char may have.
    return !next.empty() && (std::isalnum(static_cast<uint8_t>(next[0])) != 0 || static_cast<uint8_t>(next[0]) >= 0x80);
}

/// How far what is left of a record goes: to the end of the line, or of that where a text ends that a stray quote
/// opened.
size_t LengthOfRest(Run& run, Card& card, const Invalid& record) {
    constexpr uint32_t kFarthest = 4096;
    const Arena::Scope scope(run.arena);
    const std::string_view behind = card.data.Peek(static_cast<uint32_t>(record.object.End()), kFarthest, run.arena);
    const size_t line = behind.find('\n');
    const std::optional<Invalid> item = FindLastQuoted(run, card, record);
    // Without a line end in the peeked bytes this returns npos, which DropRests takes as "drop
    // nothing".
    if (line == behind.npos || !item || !HasStrayQuote(run, card, item->object, record.object)) return line;
    const InputType& type = run.map.input->Type(item->object.type);
    const std::string_view opening = type.initiator->literal.ExactText();
    const size_t quote = behind.find(type.terminator->literal.ExactText());
    // The closing text has no line end in it, so a quote that is not before the line end lies
    // behind it, and quote - 1 below is a valid index. The test of the item's start keeps the
    // subtraction for `before` from wrapping below zero.
    if (quote == behind.npos || quote < line || item->object.start <= opening.size()) return line;
    // Behind a delimiter, or where a line begins, it opens a text of another record.
    const size_t before = item->object.start - opening.size() - 1;
    // Compares what stands before this quote with what stands before the item's opening one. In
    // 1;"a"b, then c" on the next line, the rest begins at b: its line ends at 1, and the quote at
    // 3 follows c, not a ';'. So it closes a text, and the rest reaches to the line end behind it.
    // Had ';' stood before that quote, the rest would end at 1.
    const bool opens = behind[quote - 1] == '\n' ||
                       card.data.Peek(static_cast<uint32_t>(before), 1, run.arena) == behind.substr(quote - 1, 1);
    const size_t end = opens ? behind.npos : behind.find('\n', quote);
    return end == behind.npos ? line : end;
}

/// What stands between the end of a record and the line's end, where the record should have ended, is wrong only
/// because of that.
size_t DropRests(Run& run, Card& card, std::deque<Invalid>& first) {
    // The deque is packed in place: kept does not overtake i, so no entry is overwritten before it
    // is read. The entries have to be sorted by start, because what belongs to a rest is looked
    // for directly behind its record.
    size_t kept = 0;
    for (size_t i = 0; i < first.size();) {
        const Invalid record = first[i++];
        first[kept++] = record;
        const Object& whole = record.object;
        if (i == first.size() || whole.Fault() != ObjectFault::TerminatorMissing) continue;
        // A record that reaches the end of the data has a rest of 0. Then what starts exactly at
        // that end is dropped, along with items that lack their terminator and end there too.
        const size_t rest = whole.End() >= card.data.Size() ? 0 : LengthOfRest(run, card, record);
        if (rest == std::string_view::npos) continue;
        // The end of the rest is included: with a record that ends at 20 and a rest of 8, objects
        // that start from 20 to 28 go. A faulty part that starts before 20 stays, unless it is an
        // unterminated item that ends at 20, since that says the same as the record.
        const auto isRest = [&](const Object& object) {
            const bool isOpenItem = object.Fault() == ObjectFault::TerminatorMissing && object.End() == whole.End();
            return isOpenItem || (object.start >= whole.End() && object.start <= whole.End() + rest);
        };
        while (i < first.size() && isRest(first[i].object)) ++i;
    }
    const size_t dropped = first.size() - kept;
    first.resize(kept);
    return dropped;
}

/// The first ones of the card, and how many there are.
size_t FindInvalid(Run& run, Card& card, std::deque<Invalid>& first) {
    constexpr size_t kEnough = 10'000;  // to count without what is wrong only because of others
    // More are kept than will be told, since DropRests may remove many of them. With 5 to tell
    // 10,000 are looked at, with 3,000 it is 12,000.
    const size_t mostShown = MostInvalidTold(run.environment.Slots()), mostLooked = std::max(4 * mostShown, kEnough);
    size_t count = 0;
    // They are met from the last to the first: wholes before parts.
    for (ObjectRef ref = card.objects.Latest(); ref; ref = card.objects.Before(ref)) {
        const Object object = card.objects.Get(ref);
        if (!object.IsInvalid()) continue;
        const bool isAgain = !first.empty() && first.front().object.start == object.start &&
                             first.front().object.length == object.length &&
                             first.front().object.level == object.level;  // as a partition of the other
        // An object is compared just with the invalid one met before it, which is at the front.
        // For a record, its group and a bad item in that, the group replaces the record and the
        // item replaces the group, so one entry is left and the count is 1. A second bad item of
        // the group is added beside the first.
        if (!first.empty() && (isAgain || IsConsequence(card.objects, first.front(), {ref, object}))) {
            first.pop_front();
            --count;
        }
        first.push_front({ref, object});
        // Adding in front and dropping at the back keeps the entries recorded earliest. Those
        // dropped here stay in the count, so it may be higher than the number of entries.
        if (first.size() > mostLooked) first.pop_back();
        ++count;
    }
    // DropRests relies on this order. Objects with the same start stay in the order in which they
    // were recorded.
    std::ranges::stable_sort(first, {}, [](const Invalid& invalid) { return invalid.object.start; });
    count -= DropRests(run, card, first);
    if (first.size() > mostShown) first.resize(mostShown);
    return count;
}

/// The names of the outermost objects around one, from below the card to above the level: they stand at the end of all.
std::string OuterPathTo(Run& run, Card& card, const Object& part, uint8_t level) {
    std::string path;
    uint8_t next = 2;
    // Goes back from the latest object while each one encloses the part, and stops at the first
    // that does not. Objects above the level sought next are skipped, such as the card's own at
    // level 1, so names are added from the outside in and one per level at most.
    for (ObjectRef ref = card.objects.Latest(); ref && next < level; ref = card.objects.Before(ref)) {
        const Object around = card.objects.Get(ref);
        const bool isAround = around.start <= part.start && around.End() >= part.End();
        if (around.level >= level || !isAround || run.map.input->Type(around.type).item) break;
        if (around.level < next) continue;
        path += std::string(run.map.file.TypeName(around.type)) + ", ";
        next = around.level + 1;
    }
    return path;
}

/// The names of the objects around it, from below the card on.
std::string PathTo(Run& run, Card& card, const Invalid& part) {
    constexpr int kFarthest = 10'000;
    std::string path;
    uint8_t level = part.object.level;
    ObjectRef ref = part.ref;
    // Wholes are recorded behind their parts, so this goes forward and puts each name found in
    // front of those inside it. It stops at level 2, at the card's own object or after 10,000
    // steps. OuterPathTo then fills in the levels still open above the last one found, and adds
    // nothing when that is level 2. The path ends with ", " or is empty, so a name can follow
    // directly.
    for (int i = 0; i < kFarthest && level > 2 && ref != card.objects.Latest(); ++i) {
        ref = card.objects.After(ref);
        const Object around = card.objects.Get(ref);
        const bool isAround = around.start <= part.object.start && around.End() >= part.object.start;
        if (around.level >= level || !isAround || run.map.input->Type(around.type).item) continue;
        if (around.level == 1) break;
        path.insert(0, std::string(run.map.file.TypeName(around.type)) + ", ");
        level = around.level;  // not all of them are recorded
    }
    return OuterPathTo(run, card, part.object, level) + path;
}

std::string Quoted(Run& run, std::string_view data, TypeId type) {
    constexpr size_t kLongest = 40;
    Value value;
    value.kind = Value::Kind::Text;
    // Texts of up to 40 bytes are shown whole; from longer ones the cut text is followed by dots.
    // The callers that peek for this ask for up to 44 bytes, so a text of 1,000 still arrives here
    // as longer than 40.
    value.text = CutText(data, kLongest);
    value.charset = run.map.rules->FormOf(type).charset;
    // A number, for example, is ASCII, but what stands in its place may be any text of the file.
    const Charset& set = run.texts.Set(value.charset);
    // Bytes that are valid UTF-8 are taken as they are when the type's charset is a bytewise one
    // that contains ASCII. Others are converted from that charset.
    const bool isUtf8 = set.form == CharForm::Byte && set.plainAscii && IsUtf8(value.text);
    return "'" + ReadableText(isUtf8 ? value.text : TextOf(run, value, kCharsetUtf8)) +
           (data.size() > kLongest ? "...'" : "'");
}

std::string Quoted(Run& run, Card& card, uint32_t start, uint32_t length, TypeId type) {
    constexpr uint32_t kEnough = 44;  // to see that more follow
    const Arena::Scope scope(run.arena);
    return Quoted(run, card.data.Peek(start, std::min(length, kEnough), run.arena), type);
}

std::string Quoted(Run& run, Card& card, const Object& object) {
    return Quoted(run, card, object.start, object.length, object.type);
}

/// Whether a text in the type's place has to be UTF-8.
bool IsInUtf8(const InputType& type) {
    // With partitions, one that needs UTF-8 is enough. A group without partitions gives false
    // here, which is why IsDamaged looks through a group of a single part at that part.
    if (type.item && type.partitions.empty()) return type.item->inUtf8;
    return std::ranges::any_of(type.partitions, [](const InputType* part) { return IsInUtf8(*part); });
}

bool IsDamaged(Run& run, Card& card, const InputType& type, const Object& object) {
    constexpr uint32_t kFarthest = 64 * 1024;
    // A text that may be empty is the only part of a group.
    const bool isAround = type.group && type.group->components.size() == 1 && type.group->components[0].type;
    if (!IsInUtf8(isAround ? *type.group->components[0].type : type)) return false;
    const Arena::Scope scope(run.arena);
    // Four bytes more than the limit are peeked, as many as the longest UTF-8 character has, so
    // that the character at the limit is there as a whole when CutText shortens the text. Damage
    // behind the first 64 KiB does not show.
    return !IsUtf8(CutText(card.data.Peek(object.start, std::min(object.length, kFarthest + 4), run.arena), kFarthest));
}

// The texts begin with a verb, as they are put behind a name or a quoted value.
std::string Reason(ObjectFault fault) {
    switch (fault) {
        case ObjectFault::Restricted:
            return "is not among the values that are allowed";
        case ObjectFault::WrongPresentation:
            return "has characters that its form does not have";
        case ObjectFault::WrongSize:
            return "has the wrong size";
        case ObjectFault::TooShort:
            return "is too short";
        case ObjectFault::TooLong:
            return "is too long";
        case ObjectFault::TerminatorMissing:
            return "is not followed by its terminator";
        case ObjectFault::BadComponent:
            return "has a part that is wrong";
        case ObjectFault::WrongType:
            return "fits none of the forms that it may have";
        case ObjectFault::RuleFailed:
            return "breaks the rule that the type tree has for it";
        case ObjectFault::TooManyOccurrences:
            return "is one too many";
        default:
            return "is wrong";
    }
}

/// "'id,nam' is not among the values that are allowed, such as 'id,name'". Long ones are shown from where they differ.
std::string NotAllowed(Run& run, Card& card, const InputType& type, const Object& object) {
    constexpr uint32_t kFarthest = 64 * 1024;
    constexpr size_t kSeen = 30, kBefore = 10;
    const InputRestriction& restriction = type.item->restriction;
    const Arena::Scope scope(run.arena);
    const std::string_view text = card.data.Peek(object.start, std::min(object.length, kFarthest), run.arena);
    std::string value;
    // A nearest value is given just for a list of allowed values. For a list of excluded ones it
    // would name what is forbidden, so the sentence then ends without an example.
    if (restriction.values && !restriction.excludes) value = restriction.values->Nearest(text);
    auto from = static_cast<size_t>(std::ranges::mismatch(text, value).in1 - text.begin());
    // When the first difference is at 50, both texts are shown from 40 on; up to 30 they are shown
    // from the start. Other charsets are shown from the start too, as stepping back by bytes could
    // split a character. `from` does not pass the first difference, so it is a valid start in both
    // texts.
    from = from > kSeen && run.texts.Set(run.map.rules->FormOf(type.number).charset).plainAscii ? from - kBefore : 0;
    while (from != 0 && static_cast<uint8_t>(text[from]) >= 0x80) --from;
    const std::string before = from == 0 ? "" : "...";
    const std::string told = before + Quoted(run, text.substr(from), type.number) + ' ' + Reason(object.Fault());
    return value.empty() ? told : told + ", such as " + before + Quoted(run, value.substr(from), type.number);
}

/// A number as the form has it: with decimals when it has any, and as short as it has to be.
std::string ExampleOf(const NumberFormat& format) {
    constexpr std::pair<uint64_t, int> kExamples[] = {{12345, 1}, {125, 1}, {15, 1}, {1234, 0}, {12, 0}, {1, 0}};
    // Numbers with a decimal are tried first, when the form has any: 1234.5, 12.5, 1.5, and then
    // 1234, 12 and 1. The first that AppendNumber fits into the form is taken. When none does, the
    // empty result makes the caller speak of "its form" instead.
    const bool hasDecimals = format.style.decimal.given || format.style.impliedPlaces != 0;
    for (const auto& [digits, scale] : kExamples) {
        if (scale != 0 && !hasDecimals) continue;
        std::string text;
        const Decimal value = Decimal::FromUnsigned(digits, scale);
        if (AppendNumber(format.style, format.digits, value, text) == NumberFit::Fits) return text;
    }
    return {};
}

/// "is no date CCYY-MM-DD", "is no number like 1234.5"; nothing when that is not what is wrong.
std::string NotOfItsForm(Run& run, const Object& object) {
    const bool isWrongSize = object.Fault() == ObjectFault::WrongSize;
    if (object.Fault() != ObjectFault::WrongPresentation && !isWrongSize) return {};
    if (const DateItem* date = DateItemOf(run, object.type)) {
        std::string form = DatePatternText(
            run.map.file.Entry(Pool::Presentations, run.map.file.Types()[object.type].item.presentation));
        std::erase_if(form, [](char c) { return c == '{' || c == '}'; });
        return (date->format.hasDate ? "is no date " : "is no time ") + (form.empty() ? "of its form" : form);
    }
    const NumberFormat* number = NumberFormatOf(run, object.type);
    // A wrong size is explained here for dates and times alone; a number of the wrong size is left
    // to Reason. Numbers that are not text get no example, as their bytes would not look like one.
    if (!number || isWrongSize) return {};
    const bool isText = number->form == NumberFormat::Form::Text;
    const std::string example = isText ? ExampleOf(*number) : std::string();
    return example.empty() ? "is no number of its form" : "is no number like " + example;
}

/// "has more than 8 digits", or nothing when that is not what is wrong with a number.
std::string TooManyDigits(Run& run, Card& card, const Object& object) {
    constexpr uint32_t kLongest = 300;
    const NumberFormat* format = NumberFormatOf(run, object.type);
    if (object.Fault() != ObjectFault::WrongPresentation || object.length > kLongest) return {};
    if (!format || format->form != NumberFormat::Form::Text || format->digits.maxAll == 0) return {};
    const Arena::Scope scope(run.arena);
    const std::string_view text = card.data.Peek(object.start, object.length, run.arena);
    // Any other character is a better explanation than the count. With at most 8 digits, 123456789
    // has one too many, while 12345678x is left to NotOfItsForm. Leading zeros count as digits.
    if (text.find_first_not_of("0123456789+-.,") != text.npos) return {};
    const auto digits = std::ranges::count_if(text, [](char c) { return c >= '0' && c <= '9'; });
    return digits > format->digits.maxAll ? "has more than " + std::to_string(format->digits.maxAll) + " digits" : "";
}

/// "Sat 07 Jan 89": its weekday is right in 1989 only. Nothing when that is not what is wrong with a date.
std::string WrongCentury(Run& run, Card& card, const Object& object) {
    constexpr uint32_t kLongest = 300;
    const DateItem* item = DateItemOf(run, object.type);
    DateRules rules = DateRulesOf(run);
    if (!item || rules.slidingCentury || object.length > kLongest) return {};
    // The text is read once more by changed rules, in a copy that leaves those of the run alone:
    // two-digit years slide around pivot 50 from century 19. If all of the text is a date then,
    // the century was what did not fit. Rules that slide already give no such hint.
    rules.slidingCentury = true;
    rules.baseCentury = 19;
    rules.pivot = 50;
    const Arena::Scope scope(run.arena);
    const std::string_view text = card.data.Peek(object.start, object.length, run.arena);
    const bool isDate = ReadItemDate(run.texts, *item, rules, text).Complete(text.size());
    return isDate ? "is no date of this century: -D1950 takes it for one of the last" : "";
}

/// "Date", or "a part" when it is not known.
std::string LackingPart(const Run& run, const Card& card, const InputType& type, const Object& object) {
    const uint16_t number = card.lacking.Find(object.start, object.type);
    // Components are numbered from 1 here, and 0 means that none was noted. A number beyond the
    // group's components is treated the same way.
    if (number == 0 || !type.group || number > type.group->components.size()) return "a part";
    const InputType* const part = type.group->components[number - 1].type;
    return part ? std::string(run.map.file.TypeName(part->number)) : "a part";
}

ptrdiff_t LinesIn(Run& run, Card& card, uint32_t start, uint32_t end) {
    constexpr uint32_t kBlock = 64 * 1024;
    ptrdiff_t lines = 0;
    for (; start < end; start += std::min(end - start, kBlock)) {
        // The scope is inside the loop, so one block at a time is held in the arena, however long
        // the range is.
        const Arena::Scope scope(run.arena);
        lines += std::ranges::count(card.data.Peek(start, std::min(end - start, kBlock), run.arena), '\n');
    }
    return lines;
}

std::string OpenQuote(Run& run, Card& card, const Object& item) {
    constexpr uint32_t kMostShown = 1024;
    const ptrdiff_t lines = LinesIn(run, card, item.start, static_cast<uint32_t>(item.End()));
    const Arena::Scope scope(run.arena);
    const std::string_view text = card.data.Peek(item.start, std::min(item.length, kMostShown), run.arena);
    // What is shown ends with the first line, which is where the quote that opens the text can be
    // found.
    const auto firstLine = static_cast<uint32_t>(std::min(text.find('\n'), text.size()));
    const InputType& type = run.map.input->Type(item.type);
    const std::string sentence = "the " + std::string(type.initiator->literal.ExactText()) + " before " +
                                 Quoted(run, card, item.start, firstLine, item.type);
    if (item.Fault() == ObjectFault::TerminatorMissing) return sentence + " is never closed";
    // The lines are the line ends within the text: one means the next line, three give "3 lines
    // further". Both ways to this function have found a line end in the item before, so a closed
    // one has at least one.
    return sentence + " is closed only " + (lines == 1 ? "in the next line" : std::to_string(lines) + " lines further");
}

/// Whether no data follow. A part of a card is looked at, so that it knows that more might have.
bool EndsAt(Run& run, Card& card, uint32_t at) {
    const Arena::Scope scope(run.arena);
    return at >= card.data.Size() && card.data.Peek(at, 1, run.arena).empty();
}

/// What stands where the terminator should.
std::string InPlaceOfTerminator(Run& run, Card& card, const Object& object) {
    constexpr uint32_t kEnough = 20;
    const auto end = static_cast<uint32_t>(object.End());
    // Continues the sentence "is not followed by its terminator", either with the end of the data
    // or with up to 20 bytes of what stands there.
    if (EndsAt(run, card, end)) return ": the data end there";
    return " but by " + Quoted(run, card, end, kEnough, object.type);
}

std::string StrayQuote(Run& run, Card& card, const Object& item, const Object& record) {
    constexpr uint32_t kEnough = 20;
    const Arena::Scope scope(run.arena);
    const std::string_view next = card.data.Peek(static_cast<uint32_t>(record.End()), kEnough, run.arena);
    const std::string quote(run.map.input->Type(item.type).terminator->literal.ExactText());
    return "a " + quote + " is missing or one too many: " + Quoted(run, card, item) + " ends with one, but " +
           Quoted(run, card, static_cast<uint32_t>(record.End()),
                  static_cast<uint32_t>(std::min(next.find('\n'), next.size())), record.type) +
           " follows";
}

std::string BeforeWhat(Run& run, Card& card, uint32_t at) {
    constexpr uint32_t kEnough = 20;
    return EndsAt(run, card, at) ? "where the data end" : "before " + Quoted(run, card, at, kEnough, card.record.type);
}

std::string TooMuch(Run& run, Card& card, const Misfit& misfit) {
    // What follows is bounded by the limit as well as by the data. With a told length of 100, a
    // start of 20, a limit of 90 and 80 bytes of data, 60 follow.
    return std::string(run.map.file.TypeName(misfit.type)) + " tells " + std::to_string(misfit.length) +
           " bytes, but " + std::to_string(std::min(card.data.Size(), misfit.limit) - misfit.start) + " follow";
}

/// The type of a text in quotes whose end stands just before. What ends a segment is no quote.
const InputType* ClosedBefore(Run& run, Card& card, uint32_t at) {
    const InputType* closed = nullptr;
    ById<TypeId, bool> known(run.map.input->TypeCount());
    ForEachInside(run.map.input->Type(card.record.type), known, [&](const InputType& type) {
        if (!type.item || !type.initiator || !type.terminator) return;
        const std::string_view quote = type.terminator->literal.ExactText();
        // Opening and closing text have to be the same, which tells quotes from the ends of
        // segments. Comparing the size with `at` keeps the peek below from starting before the
        // data. When several types share the quote, the last one visited is returned.
        if (quote.empty() || quote.size() > at || type.initiator->literal.ExactText() != quote) return;
        const Arena::Scope scope(run.arena);
        const auto length = static_cast<uint32_t>(quote.size());
        if (card.data.Peek(at - length, length, run.arena) == quote) closed = &type;
    });
    return closed;
}

/// "Day '2024-13-01' is no date CCYY-MM-DD".
std::string WrongPart(Run& run, Card& card, const Misfit& misfit) {
    // The misfit was not recorded as an object, so one is made up from its place and fault. That
    // lets the functions that explain recorded objects explain this one.
    Object part{.type = misfit.type, .start = misfit.start, .length = misfit.length};
    part.SetFault(misfit.fault, ObjectFlag::Invalid);
    const InputType& type = run.map.input->Type(part.type);
    const std::string text = std::string(run.map.file.TypeName(part.type)) + ' ';
    if (misfit.fault == ObjectFault::Restricted) return text + NotAllowed(run, card, type, part);
    std::string why = TooManyDigits(run, card, part);
    if (why.empty()) why = NotOfItsForm(run, part);
    if (why.empty()) why = Reason(misfit.fault);
    if (misfit.fault == ObjectFault::TerminatorMissing) why += InPlaceOfTerminator(run, card, part);
    return text + (type.item ? Quoted(run, card, part) + ' ' : "") + why;
}

/// ", as Day '2024-13-01' is no date CCYY-MM-DD": why the data are no object; nothing when that is not known.
std::string WhyNone(Run& run, Card& card, const Misfit& misfit, const Object& data) {
    const std::string name(misfit.type == kNoType ? "" : run.map.file.TypeName(misfit.type));
    const bool isInside = misfit.type != kNoType && misfit.start >= data.start && misfit.start <= data.End();
    // A part missing at the very start of the data would merely repeat that they are not the
    // object. Further in, it shows how far they did fit.
    if (misfit.kind == Misfit::Kind::Missing && misfit.start > data.start)
        return ", as " + name + " is missing " + BeforeWhat(run, card, misfit.start);
    if (misfit.kind == Misfit::Kind::TooMuch) return ", as " + TooMuch(run, card, misfit);
    if (misfit.kind == Misfit::Kind::RuledOut && misfit.start == data.start)
        return ", as its rule says that there is no " + name;
    if (misfit.kind == Misfit::Kind::Wrong && isInside) return ", as " + WrongPart(run, card, misfit);
    const Arena::Scope scope(run.arena);
    const std::string_view first = card.data.Peek(data.start, 1, run.arena);
    // A quote before a line end is the normal end of a last text and explains nothing. Before
    // other data it suggests that a text ended too early.
    const InputType* const closed = first == "\r" || first == "\n" ? nullptr : ClosedBefore(run, card, data.start);
    return closed ? ", as the " + std::string(closed->terminator->literal.ExactText()) + " before it ends a text" : "";
}

/// `reason`: what the writer of the form has to say; null without.
std::string Describe(Run& run, Card& card, const Invalid& invalid, const char* reason) {
    const Object& object = invalid.object;
    const InputType& type = run.map.input->Type(object.type);
    std::string text = PathTo(run, card, invalid);
    const std::string name(run.map.file.TypeName(object.type));
    // SkippedData has two meanings: with length 0 the object is missing at that place, otherwise
    // these bytes stand where it was expected.
    if (object.Fault() == ObjectFault::SkippedData && object.length == 0) {
        const bool isAtEnd = WasRead(card) && EndsAt(run, card, object.start);
        const Misfit& misfit = card.misfit;
        // A length that tells more than there is explains the missing object better than its
        // absence does.
        if (misfit.kind == Misfit::Kind::TooMuch && misfit.type == object.type && misfit.start >= object.start)
            return text + TooMuch(run, card, misfit);
        if (isAtEnd) return text + name + " is missing: the data end there";
        return text + name + " is missing" + (WasRead(card) ? ' ' + BeforeWhat(run, card, object.start) : "");
    }
    if (object.Fault() == ObjectFault::SkippedData) {
        text += Quoted(run, card, object) + " is no " + name;
        if (IsDamaged(run, card, type, object)) return text + ", as it is no UTF-8";
        return text + WhyNone(run, card, card.misfits.Find(object.start), object);
    }
    text += name + " ";
    // Has to come before the value is quoted below, because NotAllowed quotes it itself and may
    // start further into it.
    if (object.Fault() == ObjectFault::Restricted && type.item) return text + NotAllowed(run, card, type, object);
    if (type.item) text += Quoted(run, card, object) + " ";
    if (object.Fault() == ObjectFault::TooFewComponents) return text + "lacks " + LackingPart(run, card, type, object);
    if (object.Fault() == ObjectFault::WrongPresentation) {
        // The order goes from the surest reason to the vaguest: what the writer of the form said,
        // damaged UTF-8, the century, and then what digits and form show. Reason is the last
        // resort.
        if (reason) return text + reason;
        if (IsDamaged(run, card, type, object)) return text + "is no UTF-8";
        if (const std::string wrong = WrongCentury(run, card, object); !wrong.empty()) return text + wrong;
        if (!WasRead(card) && type.item && type.item->kind == InputItem::Kind::Number)
            return text + "lacks a part of its value: its form has no room for a minus or for more digits";
    }
    std::string why = TooManyDigits(run, card, object);
    if (why.empty()) why = NotOfItsForm(run, object);
    text += why.empty() ? Reason(object.Fault()) : why;
    // The message of a failed rule ends the sentence, so nothing about the terminator is added
    // behind it.
    if (const std::string_view error = ErrorTextOf(run, card, invalid.ref); !error.empty())
        return text + ": " + ReadableText(error);
    return object.Fault() == ObjectFault::TerminatorMissing ? text + InPlaceOfTerminator(run, card, object) : text;
}

/// Blanks behind a document mean nothing.
uint32_t BeginOfRest(Run& run, Card& card) {
    constexpr uint32_t kFarthest = 4096;
    // For other types blanks are data like any others, so the rest begins right where reading
    // stopped. If the peeked bytes are all blanks, it begins there too.
    if (!run.map.input->Type(card.record.type).outside) return card.consumed;
    const Arena::Scope scope(run.arena);
    const size_t blanks = card.data.Peek(card.consumed, kFarthest, run.arena).find_first_not_of(" \t\r\n");
    return card.consumed + (blanks == std::string_view::npos ? 0 : static_cast<uint32_t>(blanks));
}

/// Such a text when it began in an earlier line. Most likely the quote there is the stray one, and not that at its end.
std::optional<Object> FindOpenedAbove(Run& run, Card& card, uint32_t at) {
    constexpr uint32_t kFirst = 4096, kFarthest = 1 << 24;
    const InputType* const type = ClosedBefore(run, card, at);
    if (!type) return std::nullopt;
    const std::string_view quote = type->terminator->literal.ExactText();
    if (quote.size() != 1) return std::nullopt;
    const std::string_view release = type->release ? type->release->literal.ExactText() : std::string_view();
    // The window before the closing quote grows from 4 KiB by four times each, up to 16 MiB, so
    // that a quote nearby costs little.
    for (uint32_t size = kFirst; size <= kFarthest; size *= 4) {
        const Arena::Scope scope(run.arena);
        const uint32_t from = at - 1 - std::min(at - 1, size);
        const std::string_view text = card.data.Peek(from, at - 1 - from, run.arena);
        size_t open = text.rfind(quote);
        // A quote behind the release character is part of the text. The search goes on before
        // both, which also passes over doubled quotes in pairs when the quote releases itself.
        // Below 2 nothing is left to search, and open - 2 would wrap.
        while (open != text.npos && open != 0 && text.substr(open - 1, 1) == release)
            open = open < 2 ? text.npos : text.rfind(quote, open - 2);
        // A quote at the first byte of the window may have a release character before it that is
        // out of view, so a larger window decides.
        if (open == text.npos || (open == 0 && from != 0)) continue;
        // A text opened and closed in one line is no sign of a stray quote.
        if (text.find('\n', open) == text.npos) return std::nullopt;
        const auto start = static_cast<uint32_t>(from + open + 1);
        // With a quote at 0, a, a line end, b and a quote at 4, `at` is 5: the text starts at 1
        // and has 5 - 1 - 1 = 3 bytes, without its quotes.
        return Object{.type = type->number, .start = start, .length = at - 1 - start};
    }
    return std::nullopt;
}

/// Nothing behind the card's own object is read.
std::string LeftOver(Run& run, Card& card, uint32_t at) {
    constexpr uint32_t kEnough = 200;
    const InputType& root = run.map.input->Type(card.record.type);
    const Arena::Scope scope(run.arena);
    const std::string_view data = card.data.Peek(at, kEnough, run.arena);
    const size_t end = std::min(data.find('\n'), data.size());
    const bool isOnlyEnd = data.substr(0, end).find_first_not_of('\r') == data.npos;
    // When nothing but the line end is left of the line, it is included, so that there is
    // something to show: of "\r\nabc" the first 2 bytes are taken.
    const Object line{.start = at, .length = static_cast<uint32_t>(isOnlyEnd ? std::min(end + 1, data.size()) : end)};
    // It is not known which component the data were meant for, so one that has to be UTF-8 is
    // enough for this reason.
    const bool isDamaged = root.group && std::ranges::any_of(root.group->components, [&](const InputComponent& part) {
                               return part.type && IsDamaged(run, card, *part.type, line);
                           });
    const std::string reason = isDamaged ? ", as it is no UTF-8" : WhyNone(run, card, card.misfit, line);
    return Quoted(run, card, line.start, line.length, root.number) + " fits nowhere" + reason +
           "; it is not read, nor what follows";
}

}  // namespace

size_t MostInvalidTold(const MapEnvironment& slots) {
    constexpr size_t kHandful = 5;
    // 0 stands for the default of 5.
    return slots.mostInvalidObjects == 0 ? kHandful : slots.mostInvalidObjects;
}

void TellInvalidObjects(Run& run, Card& card) {
    MapEnvironment& slots = run.environment.Slots();
    if (!slots.invalidObjects) return;
    // Both are taken off the card, so a later call does not tell them again. Without a callback
    // the function has returned before, and they stay.
    const OutsideFaults faults = std::exchange(card.outsideFaults, {});
    const WrongValues values = std::exchange(card.wrongValues, {});
    // Faults outside the objects are told alone, with no look at the recorded objects. The
    // pointers in `shown` lead into `faults`, which has to outlive the call.
    if (WasRead(card) && faults.count != 0) {
        std::vector<NotedObject> shown;
        for (const OutsideFaults::Fault& fault : faults.first) shown.push_back({fault.position, fault.text.c_str()});
        slots.invalidObjects(slots.user, card.data.File().Handle(), shown.data(), static_cast<uint32_t>(shown.size()),
                             faults.count);
        return;
    }
    std::deque<Invalid> first;
    size_t count = FindInvalid(run, card, first);
    std::vector<std::string> texts;
    std::vector<uint32_t> places;
    const auto tellOpenedAbove = [&](uint32_t at) {
        const std::optional<Object> item = WasRead(card) ? FindOpenedAbove(run, card, at) : std::nullopt;
        if (!item) return;
        places.push_back(item->start);
        texts.push_back(OpenQuote(run, card, *item));
        // The quote is not among the recorded objects, so it has to be counted here.
        ++count;
    };
    for (const Invalid& invalid : first) {
        // The text opened above starts before the skipped data, so it is told first.
        if (invalid.object.Fault() == ObjectFault::SkippedData) tellOpenedAbove(invalid.object.start);
        const std::optional<Invalid> item = FindLastQuoted(run, card, invalid);
        const bool isOpen = item && IsOpen(run, card, item->object);
        // An open quote or a stray one is the likelier cause of a record without its end, so it is
        // told in place of the record. An open text is also placed where it starts, as that may be
        // many lines higher.
        if (isOpen)
            texts.push_back(PathTo(run, card, *item) + OpenQuote(run, card, item->object));
        else if (item && HasStrayQuote(run, card, item->object, invalid.object))
            texts.push_back(PathTo(run, card, *item) + StrayQuote(run, card, item->object, invalid.object));
        else
            texts.push_back(Describe(run, card, invalid, faults.Find(invalid.object.start)));
        places.push_back(isOpen ? item->object.start : invalid.object.start);
    }
    // LackingPart looks up these entries, so they have to last until the card's own objects are
    // described.
    card.lacking.Clear();
    for (const WrongValues::WrongValue& value : values.first) {
        std::deque<Invalid> inside;
        // Each wrong value has a card of its own with its own positions. The first fault inside is
        // described from that card but placed where the value stands in this one. Values without a
        // recorded fault get no sentence, though values.count includes them.
        FindInvalid(run, *value.card, inside);
        if (inside.empty()) continue;
        texts.push_back(Describe(run, *value.card, inside.front(), nullptr));
        places.push_back(value.position);
    }
    count += values.count;
    // Unread data are no news for a written card, for a document that has faults already, or for a
    // burst source that has consumed something. Otherwise all of the data have to be consumed.
    const bool isAllRead = !WasRead(card) || (count != 0 && run.map.input->Type(card.record.type).outside) ||
                           (card.source.inBursts && card.consumed != 0) || card.consumed == card.data.Size();
    if (!isAllRead) {
        tellOpenedAbove(BeginOfRest(run, card));
        places.push_back(BeginOfRest(run, card));
        texts.push_back(LeftOver(run, card, places.back()));
        ++count;
        const Misfit& misfit = card.misfit;
        // A part found missing in a later line than the left-over data is told separately, as the
        // two places are far apart for the reader.
        const bool isFurther = misfit.kind == Misfit::Kind::Missing && misfit.start > places.back() &&
                               LinesIn(run, card, places.back(), misfit.start) != 0;
        if (isFurther) {
            places.push_back(misfit.start);
            texts.push_back(std::string(run.map.file.TypeName(misfit.type)) + " is missing " +
                            BeforeWhat(run, card, misfit.start));
            ++count;
        }
    }
    if (count == 0) return;
    std::vector<NotedObject> shown;
    // The pointers lead into `texts`, so this is done after the last sentence was added: a growing
    // vector would move its strings. `count` may be higher than the number of sentences handed
    // over.
    for (size_t i = 0; i < texts.size(); ++i) shown.push_back({places[i], texts[i].c_str()});
    slots.invalidObjects(slots.user, card.data.File().Handle(), shown.data(), static_cast<uint32_t>(shown.size()),
                         static_cast<uint32_t>(count));
}

}  // namespace weft::engine
