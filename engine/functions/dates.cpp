// Dates and times: now, as text and back, and moved by days, hours and minutes.

#include <algorithm>

#include "engine/functions/families.h"
#include "engine/functions/state.h"
#include "engine/rules/plan.h"
#include "engine/values/plain_text.h"
#include "host/remarks.h"

namespace weft::engine {
namespace {

void DropDate(DateTime& date) {
    // The bits say which parts of the value hold; the time bits stay as they were. The complement
    // is computed as int, hence the cast back.
    date.parts.bits &= static_cast<uint16_t>(~DateTime::kDate);
}

Value CurrentDate(Call& call) {
    DateTime now = TimeOfRun(call.run);
    // Setting the bits to the date alone disowns the time, though its fields keep their numbers.
    now.parts.bits = DateTime::kDate;
    return MakeDate(call.run, now);
}
Value CurrentTime(Call& call) {
    DateTime now = TimeOfRun(call.run);
    DropDate(now);
    return MakeDate(call.run, now);
}
/// CURRENTDATETIME(pattern): the pattern says how the value is written where nothing else does.
Value CurrentDateTime(Call& call) {
    Value now = MakeDate(call.run, TimeOfRun(call.run));
    if (!call.IsWritten(0)) return now;
    const std::optional<std::string_view> pattern = call.TextArgument(0, kConverterUtf8);
    if (!pattern || !FunctionsOf(call.run).DatePattern(call.run.texts, *pattern)) return {};
    // The pattern travels as the text of the value. DateText and FromDateTime later take a text
    // that is not empty as a sign that the value has its own presentation.
    now.text = call.run.arena.Keep(*pattern);
    return now;
}

// ---------------------------------------------------------------------------------------------------------- from text

/// Without a pattern the number of digits tells how a date or a time is written.
struct PlainForm {
    // Compared with the length of the whole text, so separators count as well: 2024-03-05 has 10
    // characters and fits none of the forms.
    size_t digits;
    std::string_view pattern;
};
constexpr std::string_view kFullPattern = "CCYYMMDDHH24MMSS";
// The same length can mean different things: six characters are YYMMDD here but HH24MMSS among the
// times.
constexpr PlainForm kPlainDates[] = {{6, "YYMMDD"}, {8, "CCYYMMDD"}, {14, kFullPattern}};
constexpr PlainForm kPlainTimes[] = {{4, "HH24MM"}, {6, "HH24MMSS"}};

Value ReadBy(Call& call, const DateFormat* format, std::string_view text) {
    if (!format) return {};
    const DateReading reading = ReadDate(*format, DateRulesOf(call.run), text);
    // A reading that is a value but not complete for the length of the text is refused, and so is
    // a null format above.
    const bool isValue = reading.kind == DateReading::Kind::Value && reading.Complete(text.size());
    return isValue ? MakeDate(call.run, reading.value) : Value();
}

template <size_t count>
Value ReadPlain(Call& call, const Value& value, const PlainForm (&forms)[count]) {
    // None and values that are dates already pass through unchanged; the length is not looked at
    // for them.
    if (value.IsNone() || value.IsDate()) return value;
    const PlainText text(call.run.texts, call.Set(value), call.Text(value));
    // The length alone picks the pattern: 8 characters lead to CCYYMMDD, while 7 match no entry
    // and give none.
    const auto form = std::ranges::find(forms, text.View().size(), &PlainForm::digits);
    if (form == std::end(forms)) return {};
    return ReadBy(call, FunctionsOf(call.run).DatePattern(call.run.texts, form->pattern), text.View());
}

Value TextToDate(Call& call) {
    return ReadPlain(call, call.Argument(0), kPlainDates);
}
Value TextToTime(Call& call) {
    return ReadPlain(call, call.Argument(0), kPlainTimes);
}

/// TODATETIME(text, pattern): nothing when the text is not written so.
Value ToDateTime(Call& call) {
    const Value value = call.Argument(0);
    // Without a pattern this does the same as TextToDate, and a text that fits no form is not
    // reported.
    if (value.IsNone() || !call.IsWritten(1)) return ReadPlain(call, value, kPlainDates);
    const DateFormat* pattern = FunctionsOf(call.run).DatePattern(call, 1);
    const PlainText text(call.run.texts, call.Set(value), call.Text(value));
    const Value date = ReadBy(call, pattern, text.View());
    // Fields of zeros or blanks have no date.
    const bool isMeant = pattern && text.View().find_first_of("123456789") != std::string_view::npos;
    // The loss is told only if the pattern could be used, the text holds a digit from 1 to 9 and
    // the node does not allow none. So 00000000 passes silently, while 20241399 is reported
    // against CCYYMMDD. The result is none in each case.
    if (date.IsNone() && isMeant && !call.Node().mayBeNone)
        TellLoss(ShownValue(call.run, value.type, value) + " gives no date",
                 "it does not fit the pattern of TODATETIME");
    return date;
}

// ------------------------------------------------------------------------------------------------------------ to text

/// The value in its own presentation.
Value DateText(Call& call, const Value& value, bool onlyTime = false) {
    // Such a value is written already, so its text is returned as it stands, in its own character
    // set.
    if (value.kind == Value::Kind::Text && value.IsDate()) return call.KeepText(value.text, value.charset);
    std::optional<DateTime> date = DateOf(call.run, value);
    if (!date) return {};
    // Drops the date just for a value without type or pattern. One with its own presentation is
    // written by that, date included.
    if (onlyTime && value.type == kNoType && value.text.empty()) DropDate(*date);
    Value written = MakeDate(call.run, *date);
    // The value made above knows nothing of the old presentation, so type and pattern are carried
    // over before it is written.
    written.type = value.type;
    // For a DateTime the text is its pattern; for other kinds it is content and must not be taken
    // for one.
    if (value.kind == Value::Kind::DateTime) written.text = value.text;
    return MakePlainText(call.run, TextOf(call.run, written, kCharsetUtf8), call.run.texts.native);
}

Value DateToText(Call& call) {
    return DateText(call, call.Argument(0));
}
Value TimeToText(Call& call) {
    return DateText(call, call.Argument(0), true);
}

/// FROMDATETIME(date, pattern)
Value FromDateTime(Call& call) {
    const Value value = call.Argument(0);
    const std::optional<DateTime> date = DateOf(call.run, value);
    if (!date) return {};
    const bool isWritten = call.IsWritten(1);
    // With no pattern given, the value's own presentation comes first. A value without one falls
    // through to the full pattern below.
    if (!isWritten && (value.type != kNoType || !value.text.empty())) return DateText(call, value);

    FunctionState& functions = FunctionsOf(call.run);
    // Types can be looked up only when there is one, so an untyped value gets language 0.
    const uint8_t language = value.type != kNoType ? call.run.map.file.Types()[value.type].item.language : uint8_t{0};
    // The default writes 5 March 2024, 14:07:09 as 20240305140709.
    const DateFormat* pattern = isWritten ? functions.DatePattern(call, 1, language)
                                          : functions.DatePattern(call.run.texts, kFullPattern, language);
    if (!pattern) return {};
    std::string& text = call.Buffer();
    // A lacking part does not stop the result: the text is still returned, and the caller of the
    // run is told about it.
    if (!AppendDate(*pattern, DateRulesOf(call.run), &*date, text))
        TellFilled(text, "the date or time lacks a part of the pattern of FROMDATETIME");
    return MakePlainText(call.run, text, CharsetOf(call.run, value));
}

// --------------------------------------------------------------------------------------------------------- arithmetic

/// ADDDAYS, ADDHOURS and ADDMINUTES: whole numbers only. The value keeps its presentation.
template <bool (*Add)(DateTime&, int64_t)>
Value Move(Call& call) {
    // One body serves the three functions, with the step itself as the template argument. Add
    // changes the local copy of the date, so the argument stays as it was.
    const Value value = call.Argument(0);
    std::optional<DateTime> date = DateOf(call.run, value);
    if (!date) return {};
    const std::optional<Decimal> number = call.NumberArgument(1);
    const std::optional<int64_t> steps = number ? number->ToInteger() : std::nullopt;
    // No number, one that does not convert to an integer, or a step that Add refuses all give none
    // rather than a date left unmoved.
    if (!steps || !Add(*date, *steps)) return {};
    Value moved = MakeDate(call.run, *date);
    // Type and pattern go along as in DateText, so the moved date is written the way the original
    // was.
    moved.type = value.type;
    if (value.kind == Value::Kind::DateTime) moved.text = value.text;
    return moved;
}

Value DateNumber(Call& call) {
    const std::optional<DateTime> date = DateOf(call.run, call.Argument(0));
    return date ? MakeWholeNumber(DateToNumber(*date)) : Value();
}

Value NumberDate(Call& call) {
    const int64_t days = call.WholeArgument(0).value_or(0);
    // Zero, negative and missing numbers give none. The test must come before the cast, which
    // would turn -1 into 18446744073709551615.
    const std::optional<DateTime> date = days > 0 ? NumberToDate(static_cast<uint64_t>(days)) : std::nullopt;
    return date ? MakeDate(call.run, *date) : Value();
}

constexpr FunctionEntry kFunctions[] = {
    {Opcode::CurrentDate, CurrentDate}, {Opcode::CurrentTime, CurrentTime}, {Opcode::CurrentDateTime, CurrentDateTime},
    {Opcode::TextToDate, TextToDate},   {Opcode::TextToTime, TextToTime},   {Opcode::ToDateTime, ToDateTime},
    {Opcode::DateToText, DateToText},   {Opcode::TimeToText, TimeToText},   {Opcode::FromDateTime, FromDateTime},
    {Opcode::AddDays, Move<AddDays>},   {Opcode::AddHours, Move<AddHours>}, {Opcode::AddMinutes, Move<AddMinutes>},
    {Opcode::DateToNumber, DateNumber}, {Opcode::NumberToDate, NumberDate},
};

}  // namespace

void AddDateFunctions(FunctionTable& table) {
    table.Add(kFunctions);
}

}  // namespace weft::engine
