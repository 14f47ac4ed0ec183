#include "engine/rules/key_index.h"

#include <algorithm>
#include <array>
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
constexpr uint32_t kSearchesBefore = 1;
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
    if (form.varies) return false;
    if (form.number) return form.number->form != NumberFormat::Form::Float;
    if (form.date) return form.date->format.fixed.HasFullDate();
    return !form.isGroup && form.kind == Value::Kind::Text && IsExact(run.texts.Set(form.charset));
}

/// The same number for all values that compare equal to a key of this form. Null for what only a comparison can tell.
std::optional<uint32_t> HashOf(Run& run, const Value& value, const TypeForm& key) {
    const bool isNothing = value.IsNone() || (value.kind == Value::Kind::Text && value.text.empty());
    if (isNothing) return HashOfText({});
    if (key.number) {
        std::optional<Number> number = NumberOf(run, value);
        if (!number || number->form == Number::Form::Float || number->decimal.IsOverflow()) return std::nullopt;
        number->decimal.Trim();
        char digits[Decimal::kMaxDigits + 2];
        const int count = number->decimal.WriteDigits(digits);
        digits[count] = static_cast<char>(number->decimal.Scale());
        digits[count + 1] = static_cast<char>(number->decimal.IsNegative());
        return HashOfText({digits, static_cast<size_t>(count) + 2});
    }
    if (key.date) {
        const std::optional<DateTime> date = value.IsDate() ? DateOf(run, value) : std::nullopt;
        if (!date || !date->HasAnyDate()) return std::nullopt;
        constexpr uint32_t kMonths = 16, kDays = 32;  // the times of a day may differ
        const uint32_t day = (static_cast<uint32_t>(date->year) * kMonths + date->month) * kDays + date->day;
        return HashOfText({reinterpret_cast<const char*>(&day), sizeof day});
    }
    const bool isText = value.kind == Value::Kind::Text && !value.IsNumeric() && !value.IsDate();
    if (!isText || !IsExact(run.texts.Set(value.charset))) return std::nullopt;
    const std::string_view text = TextOf(run, value, kCharsetUtf8);
    return HashOfText(text.substr(0, text.find_last_not_of(' ') + 1));  // blanks at the end do not count
}

/// Whether keys of the type are equal to the value when they have its bytes.
bool IsEqualByBytes(Run& run, const Value& value, TypeId type) {
    const TypeForm& form = run.map.rules->FormOf(type);
    if (value.kind != Value::Kind::Text || form.hasNoneText || form.varies) return false;
    if (value.type == type) return true;
    if (form.date) return false;
    const auto isIn = [&](const auto& isPlain) { return std::ranges::all_of(value.text, isPlain); };
    if (!form.number)
        return value.charset == form.charset || isIn([](char c) { return static_cast<uint8_t>(c) < 0x80; });
    const char point = form.plainPoint;
    return value.type != kNoType && point != 0 && run.map.rules->FormOf(value.type).plainPoint == point &&
           isIn([point](char c) { return (c >= '0' && c <= '9') || c == point; });
}

/// Null when there are too many members.
std::shared_ptr<const KeyTable> TableOf(RuleFrame& frame, const RuleNode& call) {
    const KeyedCondition& keyed = *call.keyed;
    const TypeForm& form = frame.run.map.rules->FormOf(frame.StepOf(*keyed.key).type);
    std::vector<KeyTable::Key> keys;
    std::vector<ObjectRef> objects;
    const auto add = [&] {
        const Arena::Scope scope(frame.run.arena);
        const auto hash = HashOf(frame.run, frame.Evaluate(*keyed.key), form);
        if (!hash || keys.size() > kMostKeys) return;
        keys.push_back(KeyTable::Key{*hash} << KeyTable::kHashBits | keys.size());
        for (const uint16_t step : keyed.steps) objects.push_back(frame.At(step).object);
    };
    const uint16_t first = keyed.steps[0];
    const bool isDone = keyed.steps.size() == 1 && ForEachObject(frame, first, call.series, [&](const Place& place) {
                            frame.StandFor(*keyed.key, first, place);
                            add();
                        });
    if (!isDone && frame.BeginSeries(call.series)) {
        do add();
        while (frame.NextCombination(call.series));
    }
    if (keys.size() > kMostKeys) return nullptr;
    return std::make_shared<const KeyTable>(std::move(keys), objects, keyed.steps.size());
}

/// Members with one number stay in their order. Many keys are counted, digit by digit, which takes a third of the time.
void SortByHash(std::vector<KeyTable::Key>& keys) {
    constexpr size_t kFewKeys = 1000;
    if (keys.size() < kFewKeys) {
        std::ranges::sort(keys);
        return;
    }
    constexpr int kDigitBits = 11, kKeyBits = 64;
    constexpr size_t kDigits = 1 << kDigitBits;
    std::vector<KeyTable::Key> sorted(keys.size());
    for (int shift = KeyTable::kHashBits; shift < kKeyBits; shift += kDigitBits) {
        const auto digit = [shift](KeyTable::Key key) { return key >> shift & (kDigits - 1); };
        std::array<uint32_t, kDigits> places{};
        for (const KeyTable::Key key : keys) ++places[digit(key)];
        std::exclusive_scan(places.begin(), places.end(), places.begin(), 0u);
        for (const KeyTable::Key key : keys) sorted[places[digit(key)]++] = key;
        keys.swap(sorted);
    }
}

}  // namespace

// ----------------------------------------------------------------------------------------------------------- the table

KeyTable::KeyTable(std::vector<Key> keys, const std::vector<ObjectRef>& objects, size_t depth) : depth_(depth) {
    SortByHash(keys);
    hashes_.reserve(keys.size());
    objects_.reserve(objects.size());
    for (const Key key : keys) {
        hashes_.push_back(static_cast<uint32_t>(key >> kHashBits));
        const size_t member = static_cast<uint32_t>(key);
        for (size_t i = 0; i < depth; ++i) objects_.push_back(objects[member * depth + i]);
    }
    const int bits = std::bit_width(keys.size() | 1);
    shift_ = kHashBits - bits;
    starts_.assign((size_t{1} << bits) + 1, 0);
    for (const uint32_t hash : hashes_) ++starts_[(hash >> shift_) + 1];
    std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
}

std::span<const ObjectRef> KeyTable::Find(uint32_t hash) const {
    const size_t first = hash >> shift_;
    const std::span near(hashes_.data() + starts_[first], hashes_.data() + starts_[first + 1]);
    const auto found = std::ranges::equal_range(near, hash);
    const auto at = static_cast<size_t>(found.data() - hashes_.data());
    return {objects_.data() + at * depth_, found.size() * depth_};
}

// ---------------------------------------------------------------------------------------------------------- candidates

Candidates::Candidates(RuleFrame& frame, const RuleNode& call, std::shared_ptr<const KeyTable> table, uint32_t wanted,
                       std::string_view text)
    : frame_(&frame), call_(&call), table_(std::move(table)), left_(table_->Find(wanted)), text_(text) {}

bool Candidates::Next() {
    if (left_.empty()) return false;
    frame_->state.CountStep();
    const std::vector<uint16_t>& steps = call_->keyed->steps;
    const std::span<const ObjectRef> objects = left_.first(steps.size());
    left_ = left_.subspan(steps.size());
    FetchNext();
    size_t same = 0;
    while (!last_.empty() && same + 1 < steps.size() && objects[same] == last_[same]) ++same;
    last_ = objects;
    for (size_t i = same; i < steps.size(); ++i) {
        const Place place{frame_->At(frame_->Step(steps[i]).parent).card, objects[i]};
        isEqual_ = i + 1 == steps.size() && HasText(place);
        if (isEqual_) {
            frame_->StandFor(*call_->keyed->member, steps[i], place);
        } else {
            frame_->Stand(steps[i], place, call_->series);
        }
    }
    return true;
}

/// Members with the same key lie all over a card. Those that come soon are brought near while this one is looked at:
/// first what is known of them, then their data.
void Candidates::FetchNext() const {
    constexpr size_t kSoon = 3, kLater = 6;
    Card& card = *frame_->At(frame_->Step(call_->keyed->steps[0]).parent).card;
    if (!card.isShared || left_.size() <= kLater) return;
    card.objects.Prefetch(left_[kLater]);
    card.data.Prefetch(card.objects.Get(left_[kSoon]).start);
}

bool Candidates::Holds() {
    if (isEqual_) return true;
    const Arena::Scope scope(frame_->run.arena);
    return frame_->Holds(*call_->keyed->condition);
}

/// Whether the row has just the key that is wanted.
bool Candidates::HasText(const Place& place) {
    if (text_.empty() || !place.object) return false;
    const RowField& key = frame_->StepOf(*call_->keyed->key).field;
    const Object row = place.card->objects.Get(place.object);
    Flags<ObjectFlag> plain;
    plain.Set(ObjectFlag::Row);
    if (row.type != key.row || row.flags != plain) return false;
    return key.form.Find(place.card->data.Look(row.start, row.length, frame_->state.row), key.number) == text_;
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
    // A card that is still being read or built may lose objects again.
    if (!whole.object || !whole.card->root || !frame.state.IsLasting(whole.card)) return std::nullopt;

    KeyIndex& index = frame.state.indexes[call.site];
    if (index.card != whole.card || index.whole_ != whole.object) {
        index = {};
        index.card = whole.card;
        index.whole_ = whole.object;
    }
    // Other threads search a whole card at the same time, or have done so.
    const bool isShared = whole.card->isShared && whole.object == whole.card->root;
    const uint32_t searchesBefore = isShared ? 0 : kSearchesBefore;
    if (index.isTooLarge_ || ++index.searches_ <= searchesBefore) return std::nullopt;

    const Arena::Scope scope(run.arena);
    const Value value = frame.Evaluate(*keyed->wanted);
    const std::optional<uint32_t> wanted = HashOf(run, value, form);
    if (!wanted) return std::nullopt;
    if (!index.table_) index.MakeTable(frame, call);
    if (!index.table_) return std::nullopt;
    const bool isText =
        keyed->isAll && run.TakesFastWays() && IsEqualByBytes(run, value, frame.StepOf(*keyed->key).type);
    return Candidates(frame, call, index.table_, *wanted, isText ? value.text : std::string_view());
}

void KeyIndex::MakeTable(RuleFrame& frame, const RuleNode& call) {
    // Members with the same key lie all over the card.
    const bool isFixed = card->IsInput() && !card->source.inBursts && !card->record.usesGetAndSet;
    if (isFixed && !card->isShared) card->data.LoadWhole(frame.run.settings.mostLoaded);
    const auto make = [&] { return TableOf(frame, call); };
    if (card->isShared && frame.state.tables) {
        const auto shared = std::make_shared<const std::shared_ptr<const KeyTable>>(
            frame.state.tables->Take(call.site, card, whole_, make));
        table_ = {shared, shared->get()};  // counts who uses it on this thread only, as all threads would wait there
    }
    if (!table_) table_ = make();
    isTooLarge_ = !table_;
}

}  // namespace weft::engine
