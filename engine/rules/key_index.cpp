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

/// The same number for all values that compare equal to a key of this kind. Null for NONE, and for what only a
/// comparison can tell.
std::optional<uint32_t> HashOf(Run& run, const Value& value, bool asNumber) {
    if (value.IsNone()) return std::nullopt;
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
    std::string_view text = TextOf(run, value, kCharsetUtf8);
    text = text.substr(0, text.find_last_not_of(' ') + 1);  // blanks at the end do not count
    return text.empty() ? std::nullopt : std::optional(HashOfText(text));
}

}  // namespace

std::optional<std::span<const ObjectRef>> KeyIndex::Find(RuleFrame& frame, const RuleNode& call) {
    const KeyedCondition* keyed = call.keyed;
    Run& run = frame.run;
    if (!keyed || !run.TakesIndexes()) return std::nullopt;
    const TypeForm& form = run.map.rules->FormOf(frame.StepOf(*keyed->key).type);
    if (!HasHashes(run, form)) return std::nullopt;
    const Place& whole = frame.At(frame.Step(keyed->step).parent);
    if (!whole.object || !frame.state.IsLasting(whole.card)) return std::nullopt;

    KeyIndex& index = frame.state.indexes[call.site];
    if (index.card_ != whole.card || index.whole_ != whole.object) {
        index.card_ = whole.card;
        index.whole_ = whole.object;
        index.searches_ = 0;
        index.isMade_ = index.isTooLarge_ = false;
    }
    if (index.isTooLarge_ || ++index.searches_ <= kSearchesBefore) return std::nullopt;

    frame.BeginAround(keyed->step, call.series);
    const bool asNumber = form.number != nullptr;
    std::optional<uint32_t> wanted;
    {
        const Arena::Scope scope(run.arena);
        wanted = HashOf(run, frame.Evaluate(*keyed->wanted), asNumber);
    }
    if (!wanted) return std::nullopt;
    if (!index.isMade_) index.Fill(frame, call);
    if (index.isTooLarge_) return std::nullopt;
    const size_t first = *wanted >> index.shift_;
    const Key* const keys = index.keys_.data();
    const std::span near(keys + index.starts_[first], keys + index.starts_[first + 1]);
    ObjectRef* const found = run.arena.TakeFor<ObjectRef>(near.size());
    size_t count = 0;
    for (const Key& key : near)
        if (key.hash == *wanted) found[count++] = key.object;
    return std::span(found, count);
}

void KeyIndex::Fill(RuleFrame& frame, const RuleNode& call) {
    const KeyedCondition& keyed = *call.keyed;
    const bool asNumber = frame.run.map.rules->FormOf(frame.StepOf(*keyed.key).type).number != nullptr;
    isMade_ = true;
    keys_.clear();
    PartSearch search(frame.At(frame.Step(keyed.step).parent), frame.Step(keyed.step));
    for (Place member = search.First(); member.object; member = search.Next(member)) {
        frame.state.CountStep();
        const Arena::Scope scope(frame.run.arena);
        frame.Stand(keyed.step, member, call.series);
        if (const auto hash = HashOf(frame.run, frame.Evaluate(*keyed.key), asNumber))
            keys_.push_back({*hash, member.object});
        if (keys_.size() > kMostKeys) {
            isTooLarge_ = true;
            keys_ = {};
            return;
        }
    }
    std::ranges::sort(keys_);
    constexpr int kHashBits = 32;
    const int bits = std::bit_width(keys_.size() | 1);
    shift_ = kHashBits - bits;
    starts_.assign((size_t{1} << bits) + 1, 0);
    for (const Key& key : keys_) ++starts_[(key.hash >> shift_) + 1];
    std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
}

}  // namespace weft::engine
