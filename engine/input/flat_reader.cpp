#include "engine/input/flat_reader.h"

#include <array>

#include "engine/input/card_reader.h"

namespace weft::engine {

FlatReader::FlatReader(CardReader& reader, ItemCheck& check, bool passesRows)
    : r_(reader), check_(check), passesRows_(passesRows) {}

RowUse FlatReader::RowsOf(const InputType& type) const {
    return passesRows_ ? r_.run.map.rows[type.number] : RowUse::None;
}

/// The fields that somebody wants, until the whole record is known to be right.
struct FlatReader::Fields {
    struct Field {
        const InputType* type;
        size_t start, length;
    };
    std::array<Field, kMostOfFlat> wanted;
    size_t count = 0;
    uint32_t found = 0;
    bool isIdentified = false;
};

bool FlatReader::Read(const Context& context, Found& found) {
    if (r_.limit != CardReader::kNoLimit || r_.isProbing) return false;
    if (found.type->group->isTagged) return ReadTagged(found);
    const bool isFixed = found.type->group->Is(InputGroup::Format::Fixed);
    return isFixed ? ReadFixed(context, found) : ReadDelimited(found);
}

/// The r_.literals at which the fields of a record end. Nearly always they are those of the record before.
const StopSet& FlatReader::StopsInside(const InputType& record, const SyntaxLiteral& delimiter) {
    const SyntaxLiteral* release = record.release ? r_.literals.LiteralOf(*record.release) : nullptr;
    const Stops wanted{&r_.literals.Stops(), &delimiter, release};
    if (!(stops_ == wanted)) {
        stops_ = wanted;
        stopsInside_ = &r_.literals.Stops().With({&delimiter, release});
    }
    return *stopsInside_;
}

bool FlatReader::ReadDelimited(Found& found) {
    const InputType& record = *found.type;
    const InputGroup& group = *record.group;
    const SyntaxLiteral* literal = r_.literals.LiteralOf(*group.delimiter);
    if (!literal || !literal->IsOneByte()) return false;
    const char delimiter = literal->OnlyByte();
    const StopSet& stops = StopsInside(record, *literal);
    if (!stops.AreAllOneByte()) return false;

    Fields fields;
    const std::string_view data = r_.card.data.Ahead(found.start, 1);
    const bool beginsWithDelimiter = group.place == DelimiterPlace::Prefix;
    if (beginsWithDelimiter && (data.empty() || data[0] != delimiter)) return false;
    size_t at = beginsWithDelimiter ? 1 : 0;
    ByteSet::Places ends(stops.Keys(), data, at);
    bool isOver = false;  // another literal than the delimiter was met
    for (const InputComponent& component : group.components) {
        const InputType& type = *component.type;
        if (isOver) {
            if (component.minimum != 0 && type.needsContent) return false;
            continue;
        }
        const size_t end = ends.Next();
        if (end == data.size() || stops.IsRelease(data[end])) return false;
        const bool identifies = component.flags.Has(ComponentFlag::Identifier);
        if (end == at) {
            const bool mayMiss = group.isExplicit && component.minimum == 0;
            if (identifies || (type.needsContent && !mayMiss)) return false;
        } else if (!check_.IsRight(type, false, data.substr(at, end - at))) {
            return false;
        }
        if (end != at || group.tracksPlaces) {
            fields.isIdentified |= identifies;
            ++fields.found;
            if (r_.IsWanted(type)) fields.wanted[fields.count++] = {&type, at, end - at};
        }
        found.length = static_cast<uint32_t>(end);
        isOver = data[end] != delimiter;
        at = end + 1;
    }
    if (found.length == 0) return false;
    fields.isIdentified |= beginsWithDelimiter && !record.hasIdentifier;
    return Record(fields, found);
}

bool FlatReader::ReadFixed(const Context& context, Found& found) {
    const InputGroup& group = *found.type->group;
    const StopSet& stops = r_.literals.Stops();
    const std::string_view data = r_.card.data.Ahead(found.start, group.width + 1);
    if (data.size() <= group.width || !stops.KeysDecide()) return false;

    Fields fields;
    size_t at = 0;
    for (const InputComponent& component : group.components) {
        const InputType& type = *component.type;
        const InputItem& item = *type.item;
        if (!item.binary && stops.Keys().Has(data[at])) return false;
        const std::string_view field = data.substr(at, item.width);
        const bool padded = !item.pad.text.empty();
        const std::string_view value = padded ? WithoutPads(item, field) : field;
        if (!value.empty() && !check_.IsRight(type, padded, value)) return false;
        if ((!value.empty() || group.tracksPlaces) && r_.IsWanted(type))
            fields.wanted[fields.count++] = {&type, static_cast<size_t>(value.data() - data.data()), value.size()};
        fields.isIdentified |= component.flags.Has(ComponentFlag::Identifier);
        ++fields.found;
        at += item.width;
    }
    // The end of the last field is told by what comes behind it.
    if (context.ends && !stops.Empty() && !stops.Keys().Has(data[at])) return false;
    found.length = group.width;
    return Record(fields, found);
}

bool FlatReader::ReadTagged(Found& found) {
    constexpr size_t kLook = 4096;  // longer records can wait
    const InputType& record = *found.type;
    const std::string_view data = r_.card.data.Ahead(found.start, kLook);
    Fields fields;
    size_t at = 0;
    for (const InputComponent& component : record.group->components) {
        const InputType& type = *component.type;
        const std::string_view initiator = type.initiator->literal.ExactText();
        const std::string_view terminator = type.terminator->literal.ExactText();
        if (!data.substr(at).starts_with(initiator)) {
            if (component.minimum != 0) return false;
            continue;
        }
        at += initiator.size();
        const size_t end = data.find(terminator, at);
        if (end == at || end == data.npos || !check_.IsRight(type, false, data.substr(at, end - at))) return false;
        fields.isIdentified |= component.flags.Has(ComponentFlag::Identifier);
        ++fields.found;
        if (r_.IsWanted(type)) fields.wanted[fields.count++] = {&type, at, end - at};
        at = end + terminator.size();
    }
    const bool isWhole = !record.terminator || data.substr(at).starts_with(record.terminator->literal.ExactText());
    if (fields.found == 0 || !isWhole) return false;
    found.length = static_cast<uint32_t>(at);
    found.Identify(Identity::Named);
    return Record(fields, found);
}

bool FlatReader::Record(const Fields& fields, Found& found) {
    r_.run.CountObjects(fields.found, r_.isRestarting ? kRestarting : nullptr);
    if (fields.isIdentified) found.Identify(Identity::Proven);
    found.isRow = r_.depth > 1 && RowsOf(*found.type) != RowUse::None;
    if (found.isRow && RowsOf(*found.type) == RowUse::Only) return true;
    for (size_t i = 0; i < fields.count; ++i) {
        const Fields::Field& field = fields.wanted[i];
        r_.card.objects.Add({.type = field.type->number,
                             .level = static_cast<uint8_t>(r_.depth + 1),
                             .start = static_cast<uint32_t>(found.start + field.start),
                             .length = static_cast<uint32_t>(field.length)});
    }
    return true;
}

// ---------------------------------------------------------------------------------------------------------------- runs

/// Null when its records are not of the plainest kind.
const RecordScan* FlatReader::ScanOf(const InputType& type, const InputSyntax* release) {
    const bool isPlain = type.group && type.group->isFlat && type.partitions.empty() && !type.whole && !type.hasExit &&
                         !type.emptyValue && !type.outside && type.terminator && RowsOf(type) == RowUse::Only &&
                         r_.IsWanted(type) && type.group->delimiter && type.group->place == DelimiterPlace::Infix;
    if (!isPlain) return nullptr;
    if (type.release) release = &*type.release;
    if (scan_.type == &type && scan_.stops == &r_.literals.Stops() && scan_.release == release)
        return scan_.scan.IsUsable() ? &scan_.scan : nullptr;
    scan_ = {&type, &r_.literals.Stops(), release, {}, {}};
    const SyntaxLiteral* delimiter = r_.literals.LiteralOf(*type.group->delimiter);
    const SyntaxLiteral* terminator = r_.literals.LiteralOf(*type.terminator);
    if (!delimiter || !terminator || !delimiter->IsOneByte() || !terminator->IsOneByte()) return nullptr;
    const char first = delimiter->OnlyByte(), second = terminator->OnlyByte();
    std::string_view initiator;
    if (type.initiator) {
        const SyntaxLiteral* literal = r_.literals.LiteralOf(*type.initiator);
        if (!literal || literal->ExactText().empty() || !type.initiator->choices.empty()) return nullptr;
        initiator = literal->ExactText();
    }
    const LiteralsInForce::State around = r_.literals.Save();
    if (type.initiator) r_.literals.BeginScope();
    r_.literals.Add(*type.terminator, release);
    const StopSet& stops = StopsInside(type, *delimiter);
    r_.literals.Restore(around);
    ByteSet ends;
    ends.Add(static_cast<uint8_t>(first));
    ends.Add(static_cast<uint8_t>(second));
    if (stops.HasReleases()) {
        const SyntaxLiteral* literal = release ? r_.literals.LiteralOf(*release) : nullptr;
        if (!literal || !literal->IsOneByte() || ends.Has(literal->OnlyByte())) return nullptr;
        scan_.releaseByte = literal->OnlyByte();
        ends.Add(static_cast<uint8_t>(literal->OnlyByte()));
    }
    if (first != second && stops.AreAllOneByte() && stops.Keys() == ends)
        scan_.scan = RecordScan(type, initiator, first, second);
    return scan_.scan.IsUsable() ? &scan_.scan : nullptr;
}

uint32_t FlatReader::ReadRun(const InputComponent& component, const InputSyntax* release, uint32_t& at, uint32_t most) {
    if (r_.limit != CardReader::kNoLimit || r_.isProbing || r_.isRestarting || !component.type) return 0;
    const RecordScan* scan = ScanOf(*component.type, release);
    if (!scan) return 0;
    constexpr size_t kLook = 32 * 1024;
    uint32_t count = 0;
    while (count < most) {
        std::string_view data = r_.card.data.Ahead(at, kLook);
        if (scan_.releaseByte) {  // the record that has one takes the long way
            data = data.substr(0, kLook);
            data = data.substr(0, data.find(*scan_.releaseByte));
        }
        scan->Read(data, most - count, records_);
        if (records_.records.empty()) break;
        Object like{.type = component.type->number, .level = static_cast<uint8_t>(r_.depth)};
        like.flags.Set(ObjectFlag::Row);
        r_.card.objects.AddRun(like, at, std::span<const RecordScan::Record>(records_.records));
        r_.run.CountObjects(records_.objects);
        count += static_cast<uint32_t>(records_.records.size());
        at += static_cast<uint32_t>(records_.end);
    }
    return count;
}

}  // namespace weft::engine
