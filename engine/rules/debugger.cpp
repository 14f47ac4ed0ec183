/*
 * Tells the hooks of a debugger how a map runs, and answers what they ask back. The Begin, End and
 * Tell methods put what there is to see into a View and pass it to Tell, which makes it current
 * only while the hook runs. Show and Locate read that view from inside the hook and fail at other
 * times. The stack visits_ holds the rules under way, and lasts_ the expressions whose result is
 * not told yet.
 */
#include "engine/rules/debugger.h"

#include <algorithm>
#include <utility>

#include "engine/rules/value_forms.h"
#include "engine/values/text_convert.h"
#include "formats/rule_code.h"
#include "host/texts.h"

namespace weft::engine {
namespace {

// Becomes 0xFFFF where an unsigned index is passed, so it cannot be taken for one of the first
// breakpoints.
constexpr int16_t kNoBreakpoint = -1;
// What a hook may ask Show for. The text of the rule can be had in each view, the result only in
// some; View::Index gives the highest number allowed.
constexpr uint16_t kRuleText = 0, kResult = 1;

// A half that the date lacks is left out. Numbers are not padded, and the date keeps its blank
// even without a time: March 5, 2024 at 7:05 becomes "3/5/2024 7:5".
std::string ShownDate(const DateTime& date) {
    std::string text;
    if (date.HasAnyDate()) text = FormatTemplate("%d/%d/%d ", date.month, date.day, date.year);
    if (date.HasAnyTime()) text += FormatTemplate("%d:%d", date.hour, date.minute);
    return text;
}

}  // namespace

bool Debugger::IsWanted(const MapEnvironment& slots) {
    return slots.debugRule || slots.debugValue || slots.debugCall || slots.debugResult || slots.debugPlace;
}

// Takes the breakpoints as its own, since FindBreakpoint counts their hits in place.
Debugger::Debugger(Run& run, std::vector<BreakpointRecord> breakpoints)
    : run_(run), breakpoints_(std::move(breakpoints)) {}

// --------------------------------------------------------------------------------------------------------------- rules

void Debugger::BeginRule(const Scope& scope, const Card& card, TypeId type, int32_t number, uint32_t rule) {
    const uint16_t outputCard = scope.depth == 0 ? card.number : 1;  // called maps give their first one
    // The visit remembers how many expressions were open before it, so that TellRuleValue ends
    // only its own and not those of the rule that called this one.
    Visit& visit = visits_.emplace_back(Visit{scope.map, outputCard, type, number, rule, 0, lasts_.size()});
    // Looked up once for each visit and kept for the value's hook too; a second search would count
    // the hit twice.
    visit.event = FindBreakpoint(visit);
    const MapEnvironment& slots = run_.environment.Slots();
    Tell({.rule = rule}, slots.debugRule, visit.event, run_.instance, number);
    run_.CallStatus();  // the debugger may have stopped the run
}

uint16_t Debugger::FindBreakpoint(const Visit& visit) {
    for (size_t i = 0; i < breakpoints_.size(); ++i) {
        BreakpointRecord& breakpoint = breakpoints_[i];
        if (breakpoint.dwMapIndex != static_cast<uint32_t>(visit.map) || breakpoint.nOutputCard != visit.outputCard ||
            breakpoint.nRule != visit.number)
            continue;
        // Without a count each visit stops. With a count of 3 only the third does, as the fourth
        // makes 4. One that is not due yet lets the search go on to the next breakpoint.
        if (!breakpoint.wCountHits || ++breakpoint.wHits == breakpoint.wHitCount) return static_cast<uint16_t>(i);
    }
    return static_cast<uint16_t>(kNoBreakpoint);
}

void Debugger::TellValue(const Value& value) {
    TellRuleValue({.rule = visits_.back().rule, .value = &value});
}

void Debugger::TellBuilt(Card& card, uint32_t start) {
    TellRuleValue({.rule = visits_.back().rule, .built = &card, .start = start});
}

void Debugger::TellRuleValue(const View& view) {
    // Expressions left open by BeginLast have the rule's own result. They end here, innermost
    // first and before the rule's value is told.
    for (; lasts_.size() > visits_.back().firstLast; lasts_.pop_back()) TellResult(view);
    Tell(view, run_.environment.Slots().debugValue, view.Index(), visits_.back().event, run_.instance);
    run_.CallStatus();
}

// --------------------------------------------------------------------------------------------------------- expressions

void Debugger::BeginExpression(const Rule& rule, const RuleNode& node) {
    Tell({.rule = rule.id, .place = node.place}, run_.environment.Slots().debugCall, kNoBreakpoint, run_.instance);
}

void Debugger::EndExpression(const Rule& rule, const Value& value) {
    TellResult({.rule = rule.id, .value = &value});
}

void Debugger::TellResult(const View& view) {
    Tell(view, run_.environment.Slots().debugResult, view.Index(), kNoBreakpoint, run_.instance);
}

// For an expression that passes its result on as the rule's. It stays on the stack until
// TellRuleValue or EndInside ends it.
void Debugger::BeginLast(const Rule& rule, const RuleNode& node) {
    lasts_.push_back(&node);
    BeginExpression(rule, node);
}

// Ends with NONE what was begun inside `either`, which itself stays open. It has to be on the
// stack, since nothing else ends the loop.
void Debugger::EndInside(const Rule& rule, const RuleNode& either) {
    for (; lasts_.back() != &either; lasts_.pop_back()) EndExpression(rule, {});
}

void Debugger::TellPlaced() {
    // May come when no rule is under way; the view then names rule 0.
    Tell({.rule = visits_.empty() ? 0 : visits_.back().rule}, run_.environment.Slots().debugPlace, run_.instance);
}

// --------------------------------------------------------------------------------------------------------------- hooks

template <class Hook, class... Arguments>
void Debugger::Tell(const View& view, Hook hook, Arguments... arguments) {
    if (!hook) return;
    view_ = &view;
    hook(run_.environment.Slots().user, arguments...);
    // The view belongs to the caller and is gone soon after. Clearing the pointer before Rethrow
    // makes sure that an exception leaves none behind.
    view_ = nullptr;
    run_.Rethrow();
}

uint16_t Debugger::View::Index() const {
    return built || (value && !value->IsNone()) ? kResult : kRuleText;
}

/// A number with two digits a byte: its length is that of what is shown.
bool Debugger::IsPacked(const Value& value) const {
    const NumberFormat* const format = run_.map.rules->FormOf(value.type).number.get();
    return format && (format->form == NumberFormat::Form::Packed || format->form == NumberFormat::Form::BinaryCoded);
}

/// UTF-8, whatever set the text has in its card. What western texts hold beyond ASCII often is that already. The data
/// of a group are in the set of its first item.
std::string Debugger::Readable(std::string_view text, TypeId type, CharsetCode charset) const {
    // A group may be its own first item through others, so the descent needs an end.
    constexpr int kMostLevels = 64;
    const CompiledMap& file = run_.map.file;
    for (int level = 0; charset == kCharsetAscii && type != kNoType && level < kMostLevels; ++level) {
        if (!run_.map.rules->FormOf(type).isGroup) break;
        const auto& group = file.Types()[type].group;
        type = group.componentCount == 0 ? kNoType : file.Components()[group.firstComponent].type;
        if (type != kNoType) charset = run_.map.rules->FormOf(type).charset;
    }
    const bool isWestern = charset == kCharsetAscii || charset == kCharsetLatin1;
    // The bytes C3 A9 are valid UTF-8 and stay. A single E9 is not, so it is converted from
    // Latin-1 and becomes C3 A9.
    if (isWestern && IsUtf8(text)) return std::string(text);
    return ConvertedText(run_.texts, isWestern ? kCharsetLatin1 : charset, kConverterUtf8, text);
}

bool Debugger::Show(ObjectData& request) {
    // The length comes in as the room there is and goes out as what was given. It is cleared at
    // once, so that each refusal below leaves no data.
    const uint32_t wanted = std::exchange(request.length, 0);
    request.data = nullptr;
    if (!view_ || request.value > view_->Index()) return false;
    const auto show = [&](size_t size, auto&& part) {
        // The whole size is told even when the offset lies at or beyond the end, which gives no
        // data.
        request.size = static_cast<uint32_t>(size);
        if (request.offset >= size) return false;
        const std::string_view data = part(request.offset, std::min<size_t>(wanted, size - request.offset));
        request.data = data.data();
        request.length = static_cast<uint32_t>(data.size());
        return true;
    };
    const bool isResult = request.value == kResult;
    if (isResult && view_->built) {
        CardData& data = view_->built->data;
        const TypeForm& form = run_.map.rules->FormOf(visits_.back().type);
        // If less is written now than when the rule began, the size is 0; a plain subtraction
        // would wrap round to a huge number.
        const size_t size = data.Written() - std::min(view_->start, data.Written());
        return show(size, [&](size_t offset, size_t length) {
            constexpr size_t kMostBytesOfCharacter = 4;
            // Characters may shrink in UTF-8, so up to four bytes are read for each one wanted:
            // for 10, up to 40. The text is cut to what was wanted afterwards, as it may also have
            // grown.
            const size_t asked = std::min(length * kMostBytesOfCharacter, size - offset);
            std::string_view part =
                data.Get(static_cast<uint32_t>(view_->start + offset), static_cast<uint32_t>(asked), text_);
            // Readable returns a new string before text_ is overwritten, which matters because the
            // part may lie in text_. As a member it outlives this call, and the hook's pointer
            // with it.
            if (form.kind == Value::Kind::Text) part = text_ = Readable(part, visits_.back().type, form.charset);
            return part.substr(0, wanted);
        });
    }
    if (!isResult) {
        text_ = DumpRule(run_.map.file.Entry(Pool::Rules, view_->rule), RuleForm::Compiled);
    } else {
        // Not null here: without a built card, Index allows the result only if there is a value.
        const Value& value = *view_->value;
        const bool isBinaryDate = value.kind == Value::Kind::Bytes && value.IsDate();
        const auto date = isBinaryDate || value.kind == Value::Kind::DateTime ? DateOf(run_, value) : std::nullopt;
        if (date)
            text_ = ShownDate(*date);
        else if (const std::string_view text = TextOf(run_, value); value.IsRaw())
            text_ = text;
        else
            text_ = Readable(text, value.type, CharsetOf(run_, value));
    }
    const bool isShown = show(
        text_.size(), [&](size_t offset, size_t length) { return std::string_view(text_).substr(offset, length); });
    const bool isStored = isResult && (view_->value->kind == Value::Kind::Text ||
                                       (view_->value->kind == Value::Kind::Bytes && !view_->value->IsDate()));
    // Replaces the size of the shown text by that of the stored data, so it has to follow show. A
    // Latin-1 é is shown in two bytes but reported as 1.
    if (isStored && !IsPacked(*view_->value)) request.size = static_cast<uint32_t>(view_->value->text.size());
    return isShown;
}

bool Debugger::Locate(DebugPosition& position) {
    position = {};
    if (!view_) return false;
    const CompiledMap& file = run_.map.file;
    // The pointer stays null if the rule cannot be opened; the rest of the position is filled all
    // the same.
    if (const std::optional<RuleBody> body = OpenRule(file.Entry(Pool::Rules, view_->rule)))
        position.lpCode = body->code.data() + view_->place;
    if (!visits_.empty()) {
        position.nOutputCard = visits_.back().outputCard;
        position.nRule = visits_.back().number;
        CopyText(position.szType, sizeof position.szType, file.TypeName(visits_.back().type));
    }
    CopyText(position.szMapName, sizeof position.szMapName,
             file.MapName(visits_.empty() ? kOwnMap : visits_.back().map));
    return true;
}

}  // namespace weft::engine
