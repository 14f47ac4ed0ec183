// Where the data of an item end, what of them is its value, and whether that is right.

#include <algorithm>
#include <memory>

#include "engine/input/card_reader.h"
#include "engine/values/charset_reader.h"
#include "engine/values/literal_text.h"
#include "engine/values/packed_numbers.h"
#include "engine/values/plain_text.h"
#include "engine/values/text_convert.h"
#include "formats/character_pairs.h"

namespace weft::engine {

// ----------------------------------------------------------------------------------------------------------- measuring

uint32_t CardReader::Remaining(uint32_t at) {
    const uint32_t size = std::min(limit, card.data.Size());
    return size > at ? size - at : 0;
}

/// Bytes that every value of the type takes; 0 when they differ.
uint32_t CardReader::FixedLength(const InputType& type, bool padded, uint32_t at) {
    const InputItem& item = *type.item;
    const auto ofCharacters = [&](size_t count) {
        const size_t wanted = count;
        const std::string_view data = Ahead(at, count * (type.set->width ? type.set->width : kLongestCharacter));
        const size_t length = BytesOfFirst(*type.set, data, count);
        return static_cast<uint32_t>(count == wanted ? length : length + 1);  // too few: more than there is
    };
    if (padded && item.pad.size != 0) return item.pad.countsCharacters ? ofCharacters(item.pad.size) : item.pad.size;
    if (item.HasFixedSize()) return item.maxBytes;
    return item.HasFixedCharacters() ? ofCharacters(item.maxChars) : 0;
}

uint32_t CardReader::Measure(const InputType& type, const Context& context, bool padded, uint32_t at) {
    const InputItem& item = *type.item;
    const auto fits = [&](uint32_t length) { return Ahead(at, length).size() >= length; };
    const uint32_t fixed = FixedLength(type, padded, at);
    if (item.binary && item.maxBytes != 0 && !(context.isSized && fixed == 0))
        return fits(item.maxBytes) ? item.maxBytes : Remaining(at);
    const bool isWhole = fixed != 0 && fits(fixed);
    const StopSet& stops = literals.Stops();
    if (isWhole && (!context.ends || stops.Empty())) return fixed;
    if (context.isSized) return isWhole && AtEnd(at + fixed) ? fixed : Remaining(at);
    if (item.restriction.Measures() && (item.kind == InputItem::Kind::Syntax || !context.ends)) {
        constexpr uint32_t kLongestValue = 1024;
        const size_t length = item.restriction.values->Longest(run.texts, Ahead(at, kLongestValue));
        if (length != 0) return static_cast<uint32_t>(length);
    }
    const uint32_t length = ScanTo(stops, type, at);
    if (context.ends) {
        const bool isShort = isWhole && length < fixed && value_.empty();
        return isShort && HoldsDelimiters(type, context, padded, at, fixed) ? fixed : length;
    }
    // Nothing else tells where the next component begins.
    if (item.maxChars != 0 && length > item.maxChars) {
        size_t count = item.maxChars;
        return static_cast<uint32_t>(BytesOfFirst(*type.set, Ahead(at, length).substr(0, length), count));
    }
    return item.maxBytes != 0 ? std::min(length, item.maxBytes) : length;
}

/// Data of a fixed size may hold the delimiter of their group: they are right with it, and one comes behind them too.
bool CardReader::HoldsDelimiters(const InputType& type, const Context& context, bool padded, uint32_t at,
                                 uint32_t size) {
    if (!AtEnd(at + size) && !IsStop(at + size)) return false;
    const bool isWithin = ScanTo(*context.ends, type, at) >= size;
    value_.clear();
    const std::string_view data = Ahead(at, size).substr(0, size);
    return isWithin && ContentFault(type, padded, padded ? WithoutPads(*type.item, data) : data) == Fault::None;
}

/// Length of the data up to the next of these literals. When release characters are among them, value_ gets the data
/// without them.
uint32_t CardReader::ScanTo(const StopSet& ends, const InputType& type, uint32_t at) {
    const StopSet* stops = &ends;
    if (stops->Empty()) return Remaining(at);
    if (type.release) {
        if (const SyntaxLiteral* release = literals.LiteralOf(*type.release)) stops = &stops->ReleasedBy(*release);
    }
    const bool byBytes = type.set->form == CharForm::Byte || type.set->form == CharForm::Utf8;
    if (!byBytes) return ScanCharacters(*stops, *type.set, at);
    // A search for valid data asks from byte to byte where the same data end.
    const bool isKnown =
        lastScan_.stops == stops && lastScan_.limit == limit && at >= lastScan_.from && at <= lastScan_.to;
    if (isKnown) return lastScan_.to - at;
    const uint32_t length = ScanBytes(*stops, at);
    if (value_.empty()) lastScan_ = {stops, limit, at, at + length};
    return length;
}

void CardReader::KeepReleased(uint32_t from, uint32_t to, std::string_view data) {
    const std::string escaped(data);  // moving the window back may take it away
    value_ += Ahead(from, to - from).substr(0, to - from);
    value_ += escaped;
}

uint32_t CardReader::ScanBytes(const StopSet& stops, uint32_t at) {
    uint32_t end = at;
    uint32_t kept = at;  // data before it are in value_, if there was a release character
    for (;;) {
        std::string_view data = Ahead(end, 1);
        if (data.empty()) break;
        const size_t found = stops.Keys().Find(data);
        end += static_cast<uint32_t>(found);
        if (found == data.size()) continue;
        if (stops.KeysDecide()) break;
        data = Ahead(end, stops.Reach());
        if (const StopSet::Released released = stops.ReleasedAt(run.texts, data); released.release != 0) {
            KeepReleased(kept, end, data.substr(released.release, released.data));
            end += static_cast<uint32_t>(released.release + released.data);
            kept = end;
        } else if (stops.LongestAt(run.texts, data) != 0) {
            break;
        } else {
            ++end;
        }
    }
    if (kept != at) KeepReleased(kept, end, {});
    return end - at;
}

/// For sets in which a byte of one character can look like another character: needs all data from the item's start on.
uint32_t CardReader::ScanCharacters(const StopSet& stops, const Charset& set, uint32_t at) {
    constexpr size_t kFirstLook = 1024;
    size_t wanted = kFirstLook;
    size_t end = 0, kept = 0;
    bool doubleByte = run.texts.doubleByte;
    for (;;) {
        std::string_view data = Ahead(at, wanted);
        const bool isAll = data.size() < wanted;
        bool doubleByteThere = doubleByte;
        const size_t found = FindCharacter(set, data, end, stops.Keys(), doubleByteThere);
        if (!isAll && found + stops.Reach() > data.size()) {
            wanted = 2 * data.size() + stops.Reach();
            continue;
        }
        end = found;
        doubleByte = doubleByteThere;
        if (found >= data.size()) break;
        data.remove_prefix(found);
        if (const StopSet::Released released = stops.ReleasedAt(run.texts, data); released.release != 0) {
            const auto place = static_cast<uint32_t>(at + end);
            KeepReleased(static_cast<uint32_t>(at + kept), place, data.substr(released.release, released.data));
            end += released.release + released.data;
            kept = end;
        } else if (stops.LongestAt(run.texts, data) != 0) {
            break;
        } else {
            end += std::max<size_t>(FirstCharacter(set, data, doubleByte), 1);
        }
    }
    run.texts.doubleByte = doubleByte;
    const auto length = static_cast<uint32_t>(end);
    if (kept != 0) KeepReleased(static_cast<uint32_t>(at + kept), at + length, {});
    return length;
}

// -------------------------------------------------------------------------------------------------------------- values

void CardReader::ReadItem(const Context& context, Found& found) {
    const InputType& type = *found.type;
    const InputItem& item = *type.item;
    const bool padded = !item.pad.text.empty() && (!item.pad.onlyInFixedGroups || context.InFixedGroup());
    value_.clear();
    const bool doubleByte = run.texts.doubleByte;
    found.length = found.valueLength = Measure(type, context, padded, found.start);
    found.valueStart = found.start;
    found.hasOwnValue = !value_.empty();
    size_t length = found.hasOwnValue ? value_.size() : found.length;  // that counts: no release characters, no pads
    if (type.set->form == CharForm::Shifted) KeepShifts(doubleByte, found);
    if (found.length == 0) {
        if (type.emptyRequired && type.emptyValue) {
            SetItemFault(found, Fault::WrongPresentation);
        } else if (found.hasSyntax && (item.minBytes != 0 || item.minChars != 0)) {
            SetItemFault(found, Fault::TooShort);
        }
        return;
    }
    const bool needsData = padded || item.HasPresentation() || item.restriction.Given() || item.maxChars != 0 ||
                           item.minChars != 0 || found.hasOwnValue;
    std::string_view value;
    if (needsData) {
        const std::string_view data =
            found.hasOwnValue ? std::string_view(value_) : Ahead(found.start, found.length).substr(0, found.length);
        value = padded ? WithoutPads(item, data) : data;
        length -= data.size() - value.size();
        if (found.hasOwnValue) {
            value_ = std::string(value);
            value = value_;
        } else {
            found.valueStart = found.start + static_cast<uint32_t>(value.data() - data.data());
            found.valueLength = static_cast<uint32_t>(value.size());
        }
        if (value.empty()) return;
    }
    const bool isUncounted = item.binary && item.kind == InputItem::Kind::Date;
    const Fault size = isUncounted ? Fault::None : SizeFaultOf(type, value, length);
    // A size that is let pass says nothing about the rest.
    const bool looksInside = needsData && (size == Fault::None || run.settings.sizeErrorsWarn);
    const Fault content = looksInside ? ContentFault(type, padded, value) : Fault::None;
    if (content == Fault::Restricted && type.partByRestrictions && context.isTrial) {
        found.type = nullptr;  // it is another partition
        return;
    }
    for (const Fault fault : {size, content})
        if (fault != Fault::None) SetItemFault(found, fault);
    if (found.fault != Fault::None) return;
    const CharacterClass* characters = item.restriction.characters;
    if (characters && characters->IsExclusion()) Substitute(*characters, *type.set, value, found);
}

/// An item that begins or ends between the shift codes of its card gets its own, so that its value can stand alone.
void CardReader::KeepShifts(bool doubleByte, Found& found) {
    const std::string data(Ahead(found.start, found.length).substr(0, found.length));
    CharacterReader reader(*found.type->set, data, doubleByte);
    while (!reader.AtEnd()) reader.Next();
    run.texts.doubleByte = reader.DoubleByte();
    if (data.empty() || !(doubleByte || reader.DoubleByte())) return;
    std::string value(doubleByte ? ShiftOut(*found.type->set) : std::string_view());
    value += found.hasOwnValue ? value_ : data;
    if (reader.DoubleByte()) value += ShiftIn(*found.type->set);
    SetOwnValue(found, value);
}

void CardReader::SetItemFault(Found& found, Fault fault) {
    struct FaultRow {
        Fault fault;
        TraceEvent error, warning;
        bool RunSettings::*isWarning;
    };
    constexpr FaultRow kFaults[] = {
        {Fault::Restricted, TraceEvent::Restricted, TraceEvent::RestrictedWarning, &RunSettings::restrictionErrorsWarn},
        {Fault::WrongPresentation, TraceEvent::WrongPresentation, TraceEvent::WrongPresentationWarning,
         &RunSettings::presentationErrorsWarn},
        {Fault::WrongSize, TraceEvent::WrongSize, TraceEvent::WrongSizeWarning, &RunSettings::sizeErrorsWarn},
        {Fault::TooShort, TraceEvent::TooShort, TraceEvent::TooShortWarning, &RunSettings::sizeErrorsWarn},
        {Fault::TooLong, TraceEvent::TooLong, TraceEvent::TooLongWarning, &RunSettings::sizeErrorsWarn},
    };
    const FaultRow& row = *std::ranges::find(kFaults, fault, &FaultRow::fault);
    SetFault(found, fault, run.settings.*row.isWarning);
    Trace(found.isWarning ? row.warning : row.error, *found.type, found.start, found.length);
}

Fault CardReader::FaultOf(const InputType& type, std::string_view value) {
    const Fault fault = SizeFaultOf(type, value, value.size());
    return fault != Fault::None ? fault : ContentFault(type, false, value);
}

/// `length` is that of the value. The value itself is only looked at where characters count.
Fault CardReader::SizeFaultOf(const InputType& type, std::string_view value, size_t length) {
    const InputItem& item = *type.item;
    const Fault fault = SizeFault(length, item.minBytes, item.maxBytes);
    if (fault != Fault::None || (item.minChars == 0 && item.maxChars == 0)) return fault;
    // A character has at least one byte and at most kLongestCharacter, so most texts need no counting.
    const bool isShort = item.minChars <= 1 && length <= item.maxChars;
    const bool isLong = item.maxChars != 0 && length > item.maxChars * kLongestCharacter;
    const size_t count = isShort ? length : isLong ? item.maxChars + 1 : CountCharacters(*type.set, value);
    return SizeFault(count, item.minChars, item.maxChars);
}

/// What is wrong with a value, whatever its size.
Fault CardReader::ContentFault(const InputType& type, bool padded, std::string_view value) {
    const InputItem& item = *type.item;
    // Values that are allowed are right as they stand; to be none of the others is not enough.
    const bool needsPresentation = !item.restriction.Given() || item.restriction.excludes;
    if (needsPresentation && !FitsPresentation(item, padded, value)) return Fault::WrongPresentation;
    if (!item.restriction.Given()) return Fault::None;
    if (run.settings.skipRestrictions && !type.partByRestrictions) return Fault::None;
    return FitsRestriction(item, *type.set, padded, value) ? Fault::None : Fault::Restricted;
}

// -------------------------------------------------------------------------------------------------------- presentation

bool CardReader::FitsPresentation(const InputItem& item, bool padded, std::string_view value) {
    if (item.numberShape.Fits(value)) return true;
    constexpr size_t kLongest = 4096;  // no number and no date is that long
    if (value.size() > kLongest && (item.kind == InputItem::Kind::Number || item.kind == InputItem::Kind::Date))
        return false;
    if (item.kind == InputItem::Kind::Date)
        return ReadItemDate(run.texts, item.date, dateRules_, value).Complete(value.size());
    if (item.kind != InputItem::Kind::Number) return !item.refusesNull || value.find('\0') == std::string_view::npos;
    const NumberFormat& number = item.number;
    switch (number.form) {
        case NumberFormat::Form::Integer:
        case NumberFormat::Form::Float:
            return true;
        case NumberFormat::Form::Packed:
            return ReadPacked(value).has_value();
        case NumberFormat::Form::BinaryCoded:
            return ReadBinaryCoded(value).has_value();
        default:
            break;
    }
    const PlainText text(run.texts, run.texts.Set(number.charset), value);
    if (!number.style.zeroText.empty() && text.View() == number.style.zeroText) return true;
    const std::string_view pad = padded ? std::string_view(number.padding.text) : std::string_view();
    const NumberScan scan =
        ScanNumber(number.style, text.View(), {pad, number.form == NumberFormat::Form::Zoned, this});
    return scan.valid && (scan.isNone || HasRightDigits(number.style, number.digits, scan, pad));
}

// -------------------------------------------------------------------------------------------------------- restrictions

bool CardReader::FitsRestriction(const InputItem& item, const Charset& set, bool padded, std::string_view value) {
    const InputRestriction& restriction = item.restriction;
    bool fits = false;
    if (restriction.values) {
        fits = restriction.values->Has(run.texts, value, padded ? std::string_view(item.pad.text) : std::string_view());
    } else if (restriction.characters) {
        return restriction.characters->IsExclusion() || FitsCharacters(run.texts, restriction, set, value);
    } else {
        fits = std::ranges::any_of(restriction.ranges,
                                   [&](const auto& range) { return IsInRange(item, set, range, value); });
    }
    return fits != restriction.excludes;
}

bool CardReader::IsInRange(const InputItem& item, const Charset& set, const InputRestriction::Range& range,
                           std::string_view value) {
    std::optional<Number> number;
    std::optional<DateTime> date;
    if (item.kind == InputItem::Kind::Number) {
        number = ReadItemNumber(run.texts, item.number, value, this);
        if (!number) return false;
    } else if (item.kind == InputItem::Kind::Date) {
        const DateReading reading = ReadItemDate(run.texts, item.date, dateRules_, value);
        if (reading.kind != DateReading::Kind::Value || reading.used != value.size()) return false;
        date = reading.value;
    }
    const auto compare = [&](const InputRestriction::End& end) {
        if (number && end.number) return CompareNumbers(*number, *end.number);
        if (date && end.date)
            return CompareDateTimes(*date, *end.date, item.date.format.hasDate, item.date.format.hasTime);
        return CompareTexts(set, value, end.text);
    };
    const auto isInside = [](int order, bool excluded) { return excluded ? order > 0 : order >= 0; };
    return (!range.low.given || isInside(compare(range.low), range.low.excluded)) &&
           (!range.high.given || isInside(-compare(range.high), range.high.excluded));
}

/// Characters that stand for others, as "&amp;" does.
void CardReader::Substitute(const CharacterClass& characters, const Charset& set, std::string_view data, Found& found) {
    std::string value;
    bool isChanged = false;
    bool doubleByte = false;
    for (size_t at = 0; at < data.size();) {
        if (characters.Word(KeyOf(set, data, at)) & kBeginsData) {
            if (const auto pair = FindCharacterPair(characters.firstPairs, AsBytes(data.substr(at)));
                pair && !pair->from.empty()) {
                value += AsText(pair->to);
                at += pair->from.size();
                isChanged = true;
                continue;
            }
        }
        const size_t length = std::max<size_t>(FirstCharacter(set, data.substr(at), doubleByte), 1);
        value += data.substr(at, length);
        at += length;
    }
    if (!isChanged) return;
    value_ = std::move(value);
    found.hasOwnValue = true;
}

uint32_t CardReader::SizeOf(const Found& found) {
    const std::string_view value = Ahead(found.valueStart, found.valueLength).substr(0, found.valueLength);
    const auto number = ReadItemNumber(run.texts, found.type->item->number, value, this);
    if (!number) return 0;
    const Decimal::Whole size = number->ToDecimal().RoundedMagnitude();
    return size.exact && size.magnitude < UINT32_MAX ? static_cast<uint32_t>(size.magnitude) : UINT32_MAX;
}

}  // namespace weft::engine
