#include "engine/drive/invalid_objects.h"

#include <algorithm>
#include <deque>
#include <string>
#include <vector>

#include "engine/report/shown_text.h"
#include "engine/rules/plan.h"
#include "engine/rules/value_forms.h"
#include "engine/types/input_plan.h"
#include "host/texts.h"

namespace weft::engine {
namespace {

constexpr size_t kMostShown = 5;

struct Invalid {
    ObjectRef ref;
    Object object;
};

/// A group that is wrong because of its parts says nothing that these don't say better.
bool IsConsequence(const Invalid& whole, const Object& part) {
    const ObjectFault fault = whole.object.Fault();
    const bool isWithin =
        whole.object.level < part.level && whole.object.start <= part.start && part.End() <= whole.object.End();
    return isWithin && (fault == ObjectFault::TooFewComponents || fault == ObjectFault::BadComponent);
}

/// The first ones of the card, and how many there are. They are met from the last to the first: wholes before parts.
size_t FindInvalid(Card& card, std::deque<Invalid>& first) {
    size_t count = 0;
    for (ObjectRef ref = card.objects.Latest(); ref; ref = card.objects.Before(ref)) {
        const Object object = card.objects.Get(ref);
        if (!object.IsInvalid()) continue;
        const bool isAgain = !first.empty() && first.front().object.start == object.start &&
                             first.front().object.length == object.length &&
                             first.front().object.level == object.level;  // as a partition of the other
        if (!first.empty() && (isAgain || IsConsequence(first.front(), object))) {
            first.pop_front();
            --count;
        }
        first.push_front({ref, object});
        if (first.size() > kMostShown) first.pop_back();
        ++count;
    }
    return count;
}

/// The names of the objects around it, from below the card on.
std::string PathTo(Run& run, Card& card, const Invalid& part) {
    constexpr int kFarthest = 10'000;
    std::string path;
    uint8_t level = part.object.level;
    ObjectRef ref = part.ref;
    for (int i = 0; i < kFarthest && level > 2 && ref != card.objects.Latest(); ++i) {
        ref = card.objects.After(ref);
        const Object around = card.objects.Get(ref);
        if (around.level != level - 1 || around.start > part.object.start || around.End() < part.object.start) continue;
        path.insert(0, std::string(run.map.file.TypeName(around.type)) + ", ");
        --level;
    }
    return path;
}

std::string Quoted(Run& run, Card& card, uint32_t start, uint32_t length, uint16_t type) {
    constexpr uint32_t kLongest = 40, kLongestCharacter = 4;
    const Arena::Scope scope(run.arena);
    Value value;
    value.kind = Value::Kind::Text;
    value.text = CutText(card.data.Peek(start, std::min(length, kLongest + kLongestCharacter), run.arena), kLongest);
    value.charset = run.map.rules->FormOf(type).charset;
    // A number, for example, is ASCII, but what stands in its place may be any text of the file.
    const Charset& set = run.texts.Set(value.charset);
    const bool isUtf8 = set.form == CharForm::Byte && set.plainAscii && IsUtf8(value.text);
    std::string text = "'";
    AppendShownData(text, isUtf8 ? value.text : TextOf(run, value, kCharsetUtf8), false);
    return text + (length > kLongest ? "...'" : "'");
}

std::string Quoted(Run& run, Card& card, const Object& object) {
    return Quoted(run, card, object.start, object.length, object.type);
}

std::string Reason(const InputType& type, ObjectFault fault) {
    switch (fault) {
        case ObjectFault::Restricted:
            return "is not among the values that are allowed";
        case ObjectFault::WrongPresentation:
            if (type.item && type.item->kind == InputItem::Kind::Number) return "is no number of its form";
            if (type.item && type.item->kind == InputItem::Kind::Date) return "is no date of its form";
            return "has characters that its form does not have";
        case ObjectFault::WrongSize:
            return "has the wrong size";
        case ObjectFault::TooShort:
            return "is too short";
        case ObjectFault::TooLong:
            return "is too long";
        case ObjectFault::TerminatorMissing:
            return "is not followed by its terminator";
        case ObjectFault::TooFewComponents:
            return "lacks a part";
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

/// "has more than 8 digits", or nothing when that is not what is wrong with a number.
std::string TooManyDigits(Run& run, Card& card, const Object& object) {
    constexpr uint32_t kLongest = 300;
    const NumberFormat* format = NumberFormatOf(run, object.type);
    if (object.Fault() != ObjectFault::WrongPresentation || object.length > kLongest) return {};
    if (!format || format->form != NumberFormat::Form::Text || format->digits.maxAll == 0) return {};
    const Arena::Scope scope(run.arena);
    const std::string_view text = card.data.Peek(object.start, object.length, run.arena);
    if (text.find_first_not_of("0123456789+-.,") != text.npos) return {};
    const auto digits = std::ranges::count_if(text, [](char c) { return c >= '0' && c <= '9'; });
    return digits > format->digits.maxAll ? "has more than " + std::to_string(format->digits.maxAll) + " digits" : "";
}

/// What stands where the terminator should.
std::string InPlaceOfTerminator(Run& run, Card& card, const Object& object) {
    constexpr uint32_t kEnough = 20;
    const uint32_t size = card.data.Size(), end = object.End();
    if (end >= size) return ": the data end there";
    return " but by " + Quoted(run, card, end, std::min(size - end, kEnough), object.type);
}

std::string Describe(Run& run, Card& card, const Invalid& invalid) {
    const Object& object = invalid.object;
    const InputType& type = run.map.input->Type(object.type);
    std::string text = PathTo(run, card, invalid);
    const std::string name(run.map.file.TypeName(object.type));
    if (object.Fault() == ObjectFault::SkippedData)
        return text + (object.length == 0 ? name + " is missing" : Quoted(run, card, object) + " is no " + name);
    text += name + " ";
    if (type.item) text += Quoted(run, card, object) + " ";
    const std::string tooLong = TooManyDigits(run, card, object);
    text += tooLong.empty() ? Reason(type, object.Fault()) : tooLong;
    return object.Fault() == ObjectFault::TerminatorMissing ? text + InPlaceOfTerminator(run, card, object) : text;
}

}  // namespace

void TellInvalidObjects(Run& run, Card& card) {
    MapEnvironment& slots = run.environment.Slots();
    if (!slots.invalidObjects) return;
    std::deque<Invalid> first;
    const size_t count = FindInvalid(card, first);
    if (count == 0) return;
    std::ranges::stable_sort(first, {}, [](const Invalid& invalid) { return invalid.object.start; });
    std::vector<std::string> texts;
    for (const Invalid& invalid : first) texts.push_back(Describe(run, card, invalid));
    std::vector<NotedObject> shown;
    for (size_t i = 0; i < first.size(); ++i) shown.push_back({first[i].object.start, texts[i].c_str()});
    slots.invalidObjects(slots.user, card.data.File().Handle(), shown.data(), static_cast<uint32_t>(shown.size()),
                         static_cast<uint32_t>(count));
}

}  // namespace weft::engine
