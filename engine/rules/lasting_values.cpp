#include "engine/rules/lasting_values.h"

#include <utility>

#include "engine/rules/call.h"
#include "engine/rules/state.h"
#include "host/remarks.h"

namespace weft::engine {

uint64_t LossesSoFar() {
    const Remarks* const remarks = RemarksOfThread::Current();
    return remarks ? remarks->Losses() : 0;
}

bool LastingValues::Begin(const Card* ofCard, ObjectRef whole) {
    named.Clear();
    if (card == ofCard && whole_ == whole) return std::exchange(wasAsked_, true);
    card = ofCard;
    whole_ = whole;
    wasAsked_ = true;
    size_ = 0;
    values_.clear();
    return false;
}

bool NamedValues::Add(const Value& value) {
    const bool isText = value.kind == Value::Kind::Text || (value.kind == Value::Kind::Bytes && value.type != kNoType);
    if (!value.IsNone() && (!isText || value.isLeft || value.isGroup)) return false;
    Append(value.kind);
    if (value.IsNone()) return true;
    Append(value.type);
    Append(value.charset);
    Append(value.leaves);
    Append(value.bidi.shaping);
    Append(value.bidi.order);
    Append(value.text.size());
    text_ += value.text;
    return true;
}

const LastingValue* LastingValues::Find() {
    const auto found = values_.find(named.Text());
    if (found != values_.end()) return &found->second;
    told_ = LossesSoFar();
    return nullptr;
}

void LastingValues::Keep(const Value& value, bool holds) {
    constexpr size_t kMostBytes = 16 << 20;
    if (LossesSoFar() != told_) return;
    size_ += sizeof(LastingValue) + named.Text().size() + value.text.size();
    if (size_ > kMostBytes) {
        size_ = 0;
        values_.clear();
    }
    LastingValue& kept = values_[named.Text()];
    Value alone = value;
    if (value.card != card) {  // the object may be gone by then
        alone.card = nullptr;
        alone.object = {};
    }
    kept.value.Set(alone);
    kept.holds = holds;
}

Value MakeOnce(Call& call, Value (*make)(Call&)) {
    LastingValues* const lasting = call.Frame().state.FindLasting(call.Frame(), call.Node());
    if (!lasting) return make(call);
    if (const LastingValue* const known = lasting->Find()) return KeepValue(call.run, known->value);
    Value value = make(call);
    lasting->Keep(value);
    return value;
}

}  // namespace weft::engine
