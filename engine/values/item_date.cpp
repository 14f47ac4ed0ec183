#include "engine/values/item_date.h"

#include "engine/values/plain_text.h"

namespace weft {

DateItem DecodeDateItem(const TextState& state, const TypeRecord& type, ByteView presentation, ByteView pad,
                        bool padsInFixedGroups, ByteOrder order) {
    DateItem item;
    item.charset = state.Resolve(type.item.charset);
    const Charset& set = state.Set(item.charset);
    item.format = DecodeDateFormat(state, set, type.item.language, presentation);
    item.binary = type.classes.Has(TypeClass::Binary);
    item.isPlain = !item.binary && set.plainAscii;
    item.kind = type.item.Kind() == BinaryKind::BinaryCoded ? BinaryKind::BinaryCoded : BinaryKind::Packed;
    item.digits = type.item.maxSize;
    if (!item.binary) item.padding = DecodePadding(state, set, type.item, pad, padsInFixedGroups, order);
    return item;
}

DateReading ReadItemDate(const TextState& state, const DateItem& item, const DateRules& rules, std::string_view bytes) {
    if (item.isPlain)
        if (const std::optional<DateTime> value = item.format.fixed.Read(bytes))
            return {DateReading::Kind::Value, bytes.size(), *value};
    if (item.binary) {
        const std::optional<std::string> digits = UnpackDateDigits(bytes, item.kind, item.digits);
        if (!digits) return {};
        DateReading reading = ReadDate(item.format, rules, *digits);
        reading.used = reading.Complete(digits->size()) ? bytes.size() : 0;
        return reading;
    }
    const PlainText text(state, state.Set(item.charset), bytes);
    DateReading reading = ReadDate(item.format, rules, text.View());
    reading.used = text.OriginalBytes(reading.used);
    return reading;
}

bool AppendItemDate(const TextState& state, const DateItem& item, const DateRules& rules, const DateTime& value,
                    std::string& out) {
    if (item.isPlain && item.padding.text.empty() && item.format.fixed.Append(value, out)) return true;
    const size_t start = out.size();
    const bool complete = AppendDate(item.format, rules, &value, out);
    if (item.binary) {
        const std::string digits = out.substr(start);
        out.resize(start);
        return PackDateDigits(digits, item.kind, out) && complete;
    }
    PadField(item.padding, start, out);
    EncodePlain(state, state.Set(item.charset), start, out);
    return complete;
}

}  // namespace weft
