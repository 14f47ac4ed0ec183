#include "engine/rules/key_index.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <numeric>

#include "engine/rules/frame.h"
#include "engine/rules/places.h"
#include "engine/rules/state.h"
#include "engine/rules/value_forms.h"

namespace weft::engine {
namespace {

/// Making an index costs about as much as one search.
constexpr uint32_t kSearchesBefore = 2;
constexpr size_t kMostKeys = 1 << 24;

uint32_t HashOfText(std::string_view text) {
    const size_t hash = std::hash<std::string_view>()(text);
    return static_cast<uint32_t>(hash ^ hash >> 32);
}

/// Whether texts of the set are equal only when their characters are.
bool IsExact(const Charset& set) {
    return set.plainAscii && (set.form == CharForm::Byte || set.form == CharForm::Utf8);
}

/// Whether equal values of the type can be told by a number for each.
bool HasHashes(Run& run, const TypeForm& form) {
    if (form.number) return form.number->form != NumberFormat::Form::Float;
    return !form.date && !form.isGroup && form.kind == Value::Kind::Text && IsExact(run.texts.Set(form.charset));
}

/// The same number for all values that compare equal to a key of this kind. Null for what only a comparison can tell.
std::optional<uint32_t> HashOf(Run& run, const Value& value, bool asNumber) {
    const bool isNothing = value.IsNone() || (value.kind == Value::Kind::Text && value.text.empty());
    if (isNothing) return HashOfText({});
    if (asNumber) {
        std::optional<Number> number = NumberOf(run, value);
        if (!number || number->form == Number::Form::Float || number->decimal.IsOverflow()) return std::nullopt;
        number->decimal.Trim();
        char digits[Decimal::kMaxDigits + 2];
        const int count = number->decimal.WriteDigits(digits);
        digits[count] = static_cast<char>(number->decimal.Scale());
        digits[count + 1] = static_cast<char>(number->decimal.IsNegative());
        return HashOfText({digits, static_cast<size_t>(count) + 2});
    }
    const bool isText = value.kind == Value::Kind::Text && !value.IsNumeric() && !value.IsDate();
    if (!isText || !IsExact(run.texts.Set(value.charset))) return std::nullopt;
    const std::string_view text = TextOf(run, value, kCharsetUtf8);
    return HashOfText(text.substr(0, text.find_last_not_of(' ') + 1));  // blanks at the end do not count
}

}  // namespace

// ----------------------------------------------------------------------------------------------------------- the table

KeyTable::KeyTable(std::vector<Key> keys, std::vector<ObjectRef> objects, size_t depth)
    : keys_(std::move(keys)), objects_(std::move(objects)), depth_(depth) {
    constexpr int kHashBits = 32;
    std::ranges::sort(keys_);
    const int bits = std::bit_width(keys_.size() | 1);
    shift_ = kHashBits - bits;
    starts_.assign((size_t{1} << bits) + 1, 0);
    for (const Key& key : keys_) ++starts_[(key.hash >> shift_) + 1];
    std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
}

std::span<const KeyTable::Key> KeyTable::Find(uint32_t hash) const {
    const size_t first = hash >> shift_;
    const std::span near(keys_.data() + starts_[first], keys_.data() + starts_[first + 1]);
    const auto found = std::ranges::equal_range(near, hash, {}, &Key::hash);
    return {found.begin(), found.end()};
}

// ---------------------------------------------------------------------------------------------------------- candidates

Candidates::Candidates(RuleFrame& frame, const RuleNode& call, std::shared_ptr<const KeyTable> table, uint32_t wanted)
    : frame_(&frame), call_(&call), table_(std::move(table)), left_(table_->Find(wanted)) {}

bool Candidates::Next() {
    if (left_.empty()) return false;
    frame_->state.CountStep();
    const std::vector<uint16_t>& steps = call_->keyed->steps;
    const std::span<const ObjectRef> objects = table_->ObjectsOf(left_.front());
    left_ = left_.subspan(1);
    size_t same = 0;
    while (!last_.empty() && same + 1 < steps.size() && objects[same] == last_[same]) ++same;
    for (size_t i = same; i < steps.size(); ++i)
        frame_->Stand(steps[i], {frame_->At(frame_->Step(steps[i]).parent).card, objects[i]}, call_->series);
    last_ = objects;
    return true;
}

// ----------------------------------------------------------------------------------------------------------- the index

std::optional<Candidates> KeyIndex::Find(RuleFrame& frame, const RuleNode& call) {
    const KeyedCondition* keyed = call.keyed;
    Run& run = frame.run;
    if (!keyed || !run.TakesIndexes()) return std::nullopt;
    const TypeForm& form = run.map.rules->FormOf(frame.StepOf(*keyed->key).type);
    if (!HasHashes(run, form)) return std::nullopt;
    frame.BeginAround(keyed->steps[0], call.series);
    const Place& whole = frame.At(frame.Step(keyed->steps[0]).parent);
    if (!whole.object || !frame.state.IsLasting(whole.card)) return std::nullopt;

    KeyIndex& index = frame.state.indexes[call.site];
    if (index.card_ != whole.card || index.whole_ != whole.object) {
        index = {};
        index.card_ = whole.card;
        index.whole_ = whole.object;
    }
    if (index.isTooLarge_ || ++index.searches_ <= kSearchesBefore) return std::nullopt;

    std::optional<uint32_t> wanted;
    {
        const Arena::Scope scope(run.arena);
        wanted = HashOf(run, frame.Evaluate(*keyed->wanted), form.number != nullptr);
    }
    if (!wanted) return std::nullopt;
    if (!index.table_) index.Make(frame, call);
    if (!index.table_) return std::nullopt;
    return Candidates(frame, call, index.table_, *wanted);
}

void KeyIndex::Make(RuleFrame& frame, const RuleNode& call) {
    const KeyedCondition& keyed = *call.keyed;
    const bool asNumber = frame.run.map.rules->FormOf(frame.StepOf(*keyed.key).type).number != nullptr;
    std::vector<KeyTable::Key> keys;
    std::vector<ObjectRef> objects;
    if (frame.BeginSeries(call.series)) {
        do {
            const Arena::Scope scope(frame.run.arena);
            const auto hash = HashOf(frame.run, frame.Evaluate(*keyed.key), asNumber);
            if (!hash) continue;
            keys.push_back({*hash, static_cast<uint32_t>(keys.size())});
            for (const uint16_t step : keyed.steps) objects.push_back(frame.At(step).object);
            isTooLarge_ = keys.size() > kMostKeys;
        } while (!isTooLarge_ && frame.NextCombination(call.series));
    }
    if (!isTooLarge_)
        table_ = std::make_shared<const KeyTable>(std::move(keys), std::move(objects), keyed.steps.size());
}

}  // namespace weft::engine
