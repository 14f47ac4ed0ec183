/*
 * Gives a value the forms that others ask for, and makes values from parts or from a card's
 * objects. NumberOf and DateOf read by the form that the loaded map keeps for the value's type.
 * TextOf writes: it lets WrittenOut spell out numbers and dates, then converts the letters, and
 * comparisons, messages and what leaves the map build on its result. WrittenOut, TextOf and
 * MakePlainText share the buffer RulesOf(run).converted, so each copies its result into the arena
 * before returning. ReadItem ties a value to its card and object, which NumberOf needs when other
 * items give the separators.
 */
#include "engine/rules/value_forms.h"

#include <algorithm>
#include <cstdio>

#include "engine/report/shown_text.h"
#include "engine/rules/places.h"
#include "engine/rules/plan.h"
#include "engine/rules/state.h"
#include "engine/values/plain_text.h"
#include "engine/values/text_compare.h"
#include "engine/values/text_convert.h"
#include "formats/patterns.h"
#include "host/remarks.h"
#include "host/texts.h"

namespace weft::engine {
namespace {

/// Separators of numbers that other items of the card give.
class CardSeparators final : public SeparatorItems {
  public:
    // The number must come from a card, since Value goes through that card's objects; NumberOf
    // makes one of these only after it has checked that.
    CardSeparators(Run& run, const engine::Value& number) : run_(run), number_(number) {}

    // Walks back from the last item of the type to the first one whose reference is not greater
    // than the number's. With such items at 3 and 9 and the number at 7, 9 is passed over and 3 is
    // read. Empty when there is none.
    std::string_view Value(TypeId type) override {
        CardObjects& objects = number_.card->objects;
        ObjectRef item = objects.Last(type);
        while (item > number_.object) item = objects.Previous(item);
        return item ? TextOf(run_, ReadObject(run_, *number_.card, item), kCharsetUtf8) : std::string_view();
    }

    // Gives the length of the separator that the text begins with, 0 for none. Where the type has
    // restrictions, the first literal in their order that matches decides.
    size_t Accept(TypeId type, std::string_view text) override {
        const CompiledMap& file = run_.map.file;
        const TypeRecord& record = file.Types()[type];
        const auto values = file.RestrictionsOf(record);
        const Charset& set = run_.texts.Set(record.item.charset);
        for (const uint16_t id : values) {
            const std::string_view literal = file.Text(Pool::Restrictions, id);
            if (const TextMatch match = MatchLiteral(run_.texts, set, text, literal)) return match.length;
        }
        // Without restrictions a single byte that is no digit will do: ",50" gives 1, "50" gives
        // 0. An empty text counts as a digit here, so it gives 0 and text[0] is not touched.
        const bool isDigit = text.empty() || (text[0] >= '0' && text[0] <= '9');
        return values.empty() && !isDigit ? 1 : 0;
    }

  private:
    Run& run_;
    const engine::Value& number_;
};

// Either separator may come from an item of its own; when neither does, NumberOf reads without
// looking into the card.
bool HasSeparatorItems(const NumberFormat& format) {
    return format.style.thousands.type != kNoType || format.style.decimal.type != kNoType;
}

std::optional<Number> ReadPlainNumber(Run& run, const Value& value) {
    const PlainText text(run.texts, run.texts.Set(value.charset), value.text);
    // Files and programs end what they say with a line end.
    const std::string_view said = text.View().substr(0, text.View().find_last_not_of(" \t\r\n") + 1);
    NumberScan scan = ScanPlainNumber(said);
    // For a text of blanks alone find_last_not_of gives npos, and npos + 1 wraps to 0: what is
    // left is empty, and no loss is told.
    if (!scan.valid && !said.empty()) {
        const std::string shown = ShownValue(run, value.type, value);
        TellLoss(shown + " is read as " + scan.value.ToText(), "it is no number to its end");
    }
    // The scan's number is moved out here, so the message above has to be made first.
    return Number(std::move(scan.value));
}

// Writes just the parts that the date has: "20240305", "143000" or both in a row. A date with
// neither gives an empty text.
std::string_view DateText(Run& run, const DateTime& date) {
    char text[32];
    int size = 0;
    if (date.HasAnyDate()) size = std::snprintf(text, sizeof text, "%04d%02d%02d", date.year, date.month, date.day);
    if (date.HasAnyTime())
        size += std::snprintf(text + size, sizeof text - size, "%02d%02d%02d", date.hour, date.minute, date.second);
    // The digits stand in a local buffer, so the view that is returned has to be of the arena's
    // copy.
    return run.arena.Keep({text, static_cast<size_t>(size)});
}

/// False when the value lacks a part.
bool AppendDateText(Run& run, const Value& value, std::string& text) {
    // The type's date item is used without a check for null. That holds because WrittenOut sends
    // dates with neither type nor pattern to DateText.
    if (value.text.empty()) return AppendDate(DateItemOf(run, value.type)->format, DateRulesOf(run), value.date, text);
    const auto presentation = ParseDatePattern(value.text);
    const Charset& set = run.texts.Set(kConverterUtf8);
    return !presentation ||
           AppendDate(DecodeDateFormat(run.texts, set, 0, *presentation), DateRulesOf(run), value.date, text);
}

/// A value that is no text as plain text.
std::string_view WrittenOut(Run& run, const Value& value) {
    // A date in a binary item is read first and then written like any other date. The second call
    // gets the kind DateTime, so it goes no deeper.
    if (value.kind == Value::Kind::Bytes && value.IsDate()) {
        const std::optional<DateTime> date = DateOf(run, value);
        if (!date) return {};
        Value read = MakeDate(run, *date);
        // Keeps the presentation of the item. Without the type the second call would write the
        // date through DateText.
        read.type = value.type;
        return WrittenOut(run, read);
    }
    const bool isDate = value.kind == Value::Kind::DateTime;
    if (isDate && value.type == kNoType && value.text.empty()) return DateText(run, *value.date);
    std::string& text = RulesOf(run).converted;
    text.clear();
    if (isDate) {
        // The text is used even when a part is lacking; the loss is only told.
        if (!AppendDateText(run, value, text)) TellFilled(text, "the date or time lacks a part of its pattern");
    } else if (const auto number = DecimalOf(run, value)) {
        // What gives no number leaves the buffer empty, and so the result.
        number->AppendText(text);
        if (number->IsOverflow()) TellFilled(text, "a number was divided by 0 or has too many digits");
    }
    // TextOf may clear this same buffer to convert the very text that is returned here, so it must
    // be a copy.
    return run.arena.Keep(text);
}

/// Most numbers are a few digits, perhaps with a point. Null for all others.
std::optional<Number> ReadPlainDigits(char point, std::string_view text) {
    // 18 digits stay below 10^18 and fit into 64 bits, so the sum below needs no check for
    // overflow. The point counts towards the length, too.
    constexpr size_t kWordDigits = 18;
    if (text.empty() || text.size() > kWordDigits) return std::nullopt;
    uint64_t word = 0;
    size_t pointAt = text.size();
    for (size_t i = 0; i < text.size(); ++i) {
        // Characters below '0' wrap around to huge unsigned numbers, so the one comparison with 9
        // sorts out both sides.
        const unsigned digit = static_cast<unsigned char>(text[i]) - '0';
        if (digit <= 9) {
            word = word * 10 + digit;
        } else if (text[i] == point && pointAt == text.size() && i != 0) {
            pointAt = i;
        } else {
            return std::nullopt;
        }
    }
    // The digits after the point: "12.50" has the word 1250, its point at 2 and a size of 5, which
    // makes a scale of 2.
    const size_t scale = pointAt == text.size() ? 0 : text.size() - pointAt - 1;
    Decimal number = Decimal::FromUnsigned(word, static_cast<int>(scale));
    if (scale != 0) number.Trim();
    return Number(std::move(number));
}

/// Whether a number or date is its type's text for no value.
bool StandsForNothing(Run& run, const Value& value, const TypeForm& form) {
    // What is no number type must have a date item, which is used below without a check. NumberOf
    // looks at the kind, so the value must have its kind already.
    if (form.number) return !NumberOf(run, value);
    const DateReading reading = ReadItemDate(run.texts, *form.date, DateRulesOf(run), value.text);
    return reading.kind == DateReading::Kind::None;
}

/// The type whose form the object's text has.
TypeId FormTypeOf(const Run& run, Card& card, ObjectRef ref, const Object& object) {
    // FoundType is asked only where the form varies from object to object; elsewhere the declared
    // type is enough.
    return run.map.rules->FormOf(object.type).varies ? FoundType(run, card, ref, object.type) : object.type;
}

}  // namespace

std::optional<Number> NumberOf(Run& run, const Value& value) {
    switch (value.kind) {
        case Value::Kind::Number:
            return value.number;
        case Value::Kind::Text:
        case Value::Kind::Bytes:
            break;
        default:
            return std::nullopt;
    }
    // The type's number format comes first. Only values without one are read by what they are: a
    // text plainly, bytes as packed or coded digits, other bytes as a binary integer.
    const TypeForm& form = run.map.rules->FormOf(value.type);
    if (const NumberFormat* format = form.number.get()) {
        // A shortcut for plain digits. Null from it does not mean that there is no number, just
        // that the item's whole format has to be applied.
        if (form.plainPoint != 0)
            if (std::optional<Number> number = ReadPlainDigits(form.plainPoint, value.text)) return number;
        if (!value.card || !HasSeparatorItems(*format)) return ReadItemNumber(run.texts, *format, value.text);
        CardSeparators separators(run, value);
        return ReadItemNumber(run.texts, *format, value.text, &separators);
    }
    if (value.kind == Value::Kind::Text) return ReadPlainNumber(run, value);
    if (value.digits != Value::Digits::None) {
        std::optional<Decimal> number =
            value.digits == Value::Digits::Packed ? ReadPacked(value.text) : ReadBinaryCoded(value.text);
        return number ? std::optional(Number(std::move(*number))) : std::nullopt;
    }
    // Up to eight bytes are taken as an integer with the lowest byte first: 01 02 gives 513.
    // Longer or empty bytes are no number.
    constexpr size_t kWidest = 8;
    if (value.text.empty() || value.text.size() > kWidest) return std::nullopt;
    return Number(ReadBinaryInteger(value.text, ByteOrder::Little, false));
}

std::optional<Decimal> DecimalOf(Run& run, const Value& value) {
    std::optional<Number> number = NumberOf(run, value);
    if (!number) return std::nullopt;
    // Callers get one form to compute and write with, whether the number was a float or a decimal.
    return number->form == Number::Form::Float ? Decimal::FromDouble(number->real) : std::move(number->decimal);
}

int64_t WholeOf(Run& run, const Value& value) {
    std::optional<Decimal> number = DecimalOf(run, value);
    // 0 stands for several cases here: a true zero, no number, an overflow, and what does not fit
    // into the result. Who has to tell them apart needs DecimalOf.
    if (!number || number->IsOverflow()) return 0;
    number->Truncate(0);
    return number->ToInteger().value_or(0);
}

std::optional<DateTime> DateOf(Run& run, const Value& value) {
    // A value of this kind must have its date set, as MakeDate does; it is read without a check.
    if (value.kind == Value::Kind::DateTime) return *value.date;
    const DateItem* item = value.type != kNoType && !value.IsNone() ? DateItemOf(run, value.type) : nullptr;
    if (!item) return std::nullopt;
    const DateReading reading = ReadItemDate(run.texts, *item, DateRulesOf(run), value.text);
    if (reading.kind != DateReading::Kind::Value) return std::nullopt;
    return reading.value;
}

CharsetCode CharsetOf(const Run& run, const Value& value) {
    // Bytes, numbers and dates have no set of their own. The native one named here is also the one
    // in which the shorter TextOf writes numbers and dates, so both answers belong together.
    return value.kind == Value::Kind::Text ? value.charset : run.texts.native;
}

std::string_view TextOf(Run& run, const Value& value) {
    switch (value.kind) {
        case Value::Kind::None:
            return {};
        case Value::Kind::Text:
            return value.text;
        case Value::Kind::Bytes:
            // Raw bytes are handed on untouched, while bytes of a number or date item are written
            // out as letters.
            if (value.IsRaw()) return value.text;
            [[fallthrough]];
        default:
            return TextOf(run, value, run.texts.native);
    }
}

std::string_view TextOf(Run& run, const Value& value, CharsetCode charset) {
    if (value.IsNone() || value.IsRaw()) return value.text;
    const bool isText = value.kind == Value::Kind::Text;
    const std::string_view text = isText ? value.text : WrittenOut(run, value);
    const CharsetCode from = isText ? value.charset : kCharsetUtf8;
    // The wanted code may be the native one, which is no real set, so it is resolved before the
    // comparison.
    if (from == run.texts.Resolve(charset)) return text;
    // ASCII letters have the same bytes in both sets then, so the text itself can be returned
    // without a copy.
    if (run.texts.Set(from).plainAscii && run.texts.Set(charset).plainAscii && IsAscii(text)) return text;
    std::string& converted = RulesOf(run).converted;
    converted.clear();
    // A text that cannot be converted completely comes back with its old bytes.
    if (ConvertText(run.texts, from, charset, text, converted) != Conversion::Done) return text;
    return run.arena.Keep(converted);
}

std::string_view TextInNamedSet(Run& run, Value value, CharsetCode charset) {
    const bool isLatin1 = run.texts.Resolve(charset) == kCharsetLatin1;
    // The value is a copy, so the new set holds for this call only. An ASCII item with the bytes
    // C3 A9 is read as UTF-8 and gives E9 in Latin-1.
    if (isLatin1 && CharsetOf(run, value) == kCharsetAscii && HoldsUtf8(run, value)) value.charset = kConverterUtf8;
    return TextOf(run, value, charset);
}

bool HoldsUtf8(Run& run, const Value& value) {
    const Charset& set = run.texts.Set(CharsetOf(run, value));
    // The sets are compared by address: the text holds other letters when SetOfLetters gives back
    // another set than the one it was handed.
    return IsWestern(set.code) && &SetOfLetters(set, TextOf(run, value)) != &set;
}

bool FitsCharset(Run& run, const Value& value, CharsetCode charset) {
    const std::string_view text = TextOf(run, value);
    const CharsetCode own = CharsetOf(run, value);
    if (value.IsRaw() || own == charset || (run.texts.Set(own).plainAscii && IsAscii(text))) return true;
    // Bytes that both sets have may be other characters in each.
    const auto meaning = [&](CharsetCode set, std::string_view bytes) {
        return ConvertedText(run.texts, set, kConverterUtf8, bytes);
    };
    // Writes the text in the wanted set, reads both back as UTF-8 and compares. A letter that was
    // replaced or lost on the way makes the two differ.
    return meaning(charset, TextOf(run, value, charset)) == meaning(own, text);
}

bool CanTakeIn(Run& run, CharsetCode charset, bool isPlain, const Value& more) {
    if (!FitsCharset(run, more, charset)) return false;
    // FitsCharset lets ASCII items pass into ASCII even when they hold bytes beyond it, as both
    // have the same set. A text that is plain so far must still refuse those.
    return charset != kCharsetAscii || !isPlain || IsAscii(TextOf(run, more, charset));
}

bool KeepsSet(const Value& value) {
    return value.isGroup || value.leaves == Value::Leaves::InItsSet;
}

bool LeavesAsBytes(const Value& value) {
    return value.IsRaw() || value.isGroup || value.leaves != Value::Leaves::AsText;
}

HandedText TextForMap(Run& run, const Value& value) {
    // An answer goes to other maps as letters with their set, though OutsideText treats it as
    // bytes. A whole group goes as bytes in either case.
    const bool isText = !LeavesAsBytes(value) || (value.leaves == Value::Leaves::AsAnswer && !value.isGroup);
    if (isText) return {TextOf(run, value), CharsetOf(run, value)};
    // The set stays the native one, which marks bytes. OutsideText gives a temporary string, so
    // the arena has to keep its contents.
    return {run.arena.Keep(OutsideText(run, value))};
}

std::string OutsideText(Run& run, const Value& value) {
    const std::string_view text = TextOf(run, value);
    const CharsetCode charset = CharsetOf(run, value);
    if (!LeavesAsBytes(value))
        return charset == kCharsetAscii || HoldsUtf8(run, value)
                   ? std::string(text)
                   : ConvertedText(run.texts, charset, kConverterUtf8, text);
    // Whoever reads it has to know the order of its bytes.
    const std::string_view mark =
        value.kind == Value::Kind::Text ? ByteOrderMark(run.texts.Set(charset)) : std::string_view();
    // The mark is added only when the text does not begin with it. An empty mark counts as
    // present, since each text starts with an empty one.
    return std::string(text.starts_with(mark) ? "" : mark).append(text);
}

std::string OutsideData(Run& run, const Value& value) {
    std::string data = OutsideText(run, value);
    return IsBehindMark(value) ? data.insert(0, kUtf8Mark) : data;
}

bool IsBehindMark(const Value& value) {
    // A value with an object must have its card as well, which is used here unchecked.
    const bool isWhole = value.isGroup && value.object && value.object == value.card->root;
    return value.isBehindMark || (isWhole && value.card->beginsWithMark && value.card->orderMark == kUtf8Mark);
}

// Chooses between the set of the first value and UTF-8, never that of the second, so the order of
// the arguments matters. FitsCharset has to convert and is asked last.
CharsetCode SetToCompareIn(Run& run, const Value& a, const Value& b) {
    const CharsetCode own = CharsetOf(run, a);
    if (own == CharsetOf(run, b)) return own;
    if (HoldsUtf8(run, a)) {
        if (HoldsUtf8(run, b)) return own;
        if (own == kCharsetAscii) return kCharsetUtf8;
    }
    return FitsCharset(run, b, own) ? own : kCharsetUtf8;
}

std::string ShownValue(Run& run, TypeId type, const Value& value) {
    constexpr size_t kLongestShown = 40;
    const std::string_view text = TextOf(run, value, kCharsetUtf8), shown = CutText(text, kLongestShown);
    const std::string name = type == kNoType ? "" : std::string(run.map.file.TypeName(type)) + " ";
    // Whether something was cut is told from the lengths before ReadableText, which may change
    // them.
    return name + "'" + ReadableText(shown) + (shown.size() < text.size() ? "...'" : "'");
}

void TellFilled(std::string_view text, std::string_view why) {
    TellLoss("A rule gives '" + std::string(text) + "'", why);
}

int CompareValues(Run& run, const Value& a, const Value& b) {
    if (a.IsNone() || b.IsNone()) {
        const auto isNothing = [](const Value& value) {
            // An empty text that a card counts as present equals NONE. Against other values the
            // difference gives the order: NONE and "x" make 0 - 1 = -1.
            return value.IsNone() || (value.kind == Value::Kind::Text && value.text.empty());
        };
        return int{!isNothing(a)} - int{!isNothing(b)};
    }
    if (a.IsNumeric() || b.IsNumeric()) {
        // A computed text is read plainly here, so "12" equals the number 12.
        const std::optional<Number> left = NumberOf(run, a), right = NumberOf(run, b);
        if (left && right) return CompareNumbers(*left, *right);
        return left ? 1 : -1;
    }
    if (a.IsDate() || b.IsDate()) {
        if (!a.IsDate() || !b.IsDate()) return 1;
        const std::optional<DateTime> left = DateOf(run, a), right = DateOf(run, b);
        // The parts that the left date has are handed to the comparison, so swapping the two can
        // change the result.
        if (left && right) return Compare(*left, *right, left->GivenParts());
        return int{left.has_value()} - int{right.has_value()};
    }
    const CharsetCode charset = SetToCompareIn(run, a, b);
    // Both texts are brought into one set first; bytes of different sets would say nothing about
    // the order of their letters.
    return CompareTexts(run.texts.Set(charset), TextOf(run, a, charset), TextOf(run, b, charset));
}

const NumberFormat* NumberFormatOf(const Run& run, TypeId type) {
    return run.map.rules->FormOf(type).number.get();
}
const DateItem* DateItemOf(const Run& run, TypeId type) {
    return run.map.rules->FormOf(type).date.get();
}
const DateRules& DateRulesOf(Run& run) {
    return RulesOf(run).dates;
}
DateTime TimeOfRun(Run& run) {
    return FromCalendar(RulesOf(run).now);
}

// Does not copy: the letters must already be in the arena or live as long as the value.
Value MakeText(std::string_view keptText, CharsetCode charset) {
    Value value;
    if (keptText.empty()) return value;
    value.kind = Value::Kind::Text;
    value.charset = charset;
    value.format.Set(ItemFormat::Text);
    value.text = keptText;
    return value;
}

Value MakePlainText(Run& run, std::string_view plain, CharsetCode charset) {
    // Resolved first, so that a native code that means ASCII is recognised below and the value
    // gets a real set.
    charset = run.texts.Resolve(charset);
    const Charset& set = run.texts.Set(charset);
    const bool isAscii = IsAscii(plain);
    if (isAscii && set.plainAscii) return MakeText(run.arena.Keep(plain), charset);
    // Has to come before the encoding, as ASCII has no place for these letters.
    if (!isAscii && charset == kCharsetAscii) return MakeText(run.arena.Keep(plain), kConverterUtf8);
    std::string& text = RulesOf(run).converted;
    text = plain;
    EncodePlain(run.texts, set, 0, text);
    return MakeText(run.arena.Keep(text), charset);
}

Value MakeForeignText(Run& run, std::string_view text) {
    const std::string_view kept = run.arena.Keep(text);
    // Asked first, because plain ASCII is valid UTF-8 as well and would otherwise lose the map's
    // own set.
    if (IsAscii(text)) return MakeText(kept, run.texts.native);
    if (IsUtf8(text)) return MakeText(kept, kConverterUtf8);
    return run.texts.native != kCharsetAscii ? MakeText(kept, run.texts.native) : MakeBytes(kept);
}

Value MakeBytes(std::string_view keptBytes) {
    Value value;
    if (keptBytes.empty()) return value;
    value.kind = Value::Kind::Bytes;
    // The value gets no format, which makes it raw: TextOf hands it on unchanged in whatever set
    // is asked for.
    value.text = keptBytes;
    return value;
}

Value MakeNumberText(Run& run, const Value& number) {
    std::string text(TextOf(run, number, kCharsetUtf8));
    const size_t first = text.starts_with('-') ? 1 : 0;
    // Drops the 0 before the point, behind a sign if there is one: "0.5" becomes ".5" and "-0.5"
    // becomes "-.5", while "0" and "10.5" stay.
    if (text.compare(first, 2, "0.") == 0) text.erase(first, 1);
    return MakePlainText(run, text, run.texts.native);
}

Value MakeNumber(Number number) {
    Value value;
    value.kind = Value::Kind::Number;
    value.format.Set(ItemFormat::Number);
    value.number = std::move(number);
    return value;
}

Value MakeWholeNumber(uint64_t number) {
    return MakeNumber(Decimal::FromUnsigned(number));
}

Value MakeDate(Run& run, const DateTime& date) {
    Value value;
    value.kind = Value::Kind::DateTime;
    value.format.Set(ItemFormat::DateTime);
    // The date is put into the arena, so the pointer is still good after this function has
    // returned.
    value.date = new (run.arena.TakeFor<DateTime>(1)) DateTime(date);
    return value;
}

Value KeepValue(Run& run, Value value) {
    // Copying a value copies only the view and the pointer. Both are made anew here, so that the
    // rule does not depend on the owner's memory.
    value.text = run.arena.Keep(value.text);
    if (value.date) value.date = MakeDate(run, *value.date).date;
    return value;
}

Value ReadItem(Run& run, TypeId type, std::string_view text, Card* card, ObjectRef object) {
    const TypeForm& form = run.map.rules->FormOf(type);
    Value value;
    value.card = card;
    value.object = object;
    value.type = type;
    value.text = text;
    // Card, object and type are set before this return, so a NONE still tells where it was read.
    if (text.empty() && !(card && card->emptyIsPresent)) return value;
    value.kind = form.kind;
    value.charset = form.charset;
    value.format = form.format;
    value.isGroup = form.isGroup;
    // Must come after the kind and the card are set: NumberOf gives null for the kind None, which
    // would turn each such number into NONE, and it may look for separators in the card.
    if (form.hasNoneText && StandsForNothing(run, value, form)) value.kind = Value::Kind::None;
    return value;
}

Value ReadObject(Run& run, Card& card, ObjectRef ref) {
    const Object object = card.objects.Get(ref);
    return ReadItem(run, FormTypeOf(run, card, ref, object), card.ValueOf(ref, object, run.arena), &card, ref);
}

Value FindObject(Run& run, Card& card, ObjectRef ref) {
    const Object object = card.objects.Get(ref);
    const TypeId type = FormTypeOf(run, card, ref, object);
    // Types with a text for no value are not left in the card, however large: whether they are
    // NONE shows only when the text is read.
    const bool isLeft =
        IsLarge(object.length) && IsLarge(card.SizeOf(ref, object)) && !run.map.rules->FormOf(type).hasNoneText;
    if (!isLeft) return ReadItem(run, type, card.ValueOf(ref, object, run.arena), &card, ref);
    // One letter keeps ReadItem from taking the object for an empty one and giving NONE. It is not
    // parsed, as types with a text for no value do not get here, and is removed right after.
    Value value = ReadItem(run, type, "?", &card, ref);
    value.text = {};
    value.isLeft = true;
    return value;
}

}  // namespace weft::engine
