/*
 * Keeps the set of literals that reading has to stop at in step with two things: the entries in
 * scope and the values last learned for syntax items. Adding an entry widens the set, while a
 * changed value has it gathered anew. Each change of a value is noted as a lesson, so that Undo
 * can take it back. A saved state holds sizes, not copies, so it can be put back only while the
 * lists still begin with what they held then.
 */
#include "engine/types/literals_in_force.h"

#include <algorithm>
#include <utility>

#include "engine/values/literal_text.h"

namespace weft::engine {

void LiteralsInForce::BeginCard() {
    entries_.clear();
    lessons_.clear();
    // values_ is kept, so a value seen on an earlier card is not built again.
    std::ranges::fill(learned_, nullptr);
    scope_ = 0;
    stops_ = &none_;
}

void LiteralsInForce::Undo(const State& state) {
    const bool learned = lessons_.size() != state.lessons;
    // Newest first: after A and then B were learned, this puts back A and then the null from
    // before A.
    for (; lessons_.size() > state.lessons; lessons_.pop_back())
        learned_[lessons_.back().item] = lessons_.back().before;
    entries_.resize(state.count);
    scope_ = state.scope;
    stops_ = learned ? Gather() : state.stops;
}

void LiteralsInForce::Learn(TypeId item, std::string_view value) {
    // The same value again makes no lesson and leaves the stops alone.
    if (learned_[item] && learned_[item]->text == value) return;
    const Charset& set = *plan_.Type(item).set;
    // The character set is part of the key because the same bytes make different literals in
    // different sets.
    std::string key(1, static_cast<char>(set.code));
    key += value;
    std::unique_ptr<const Value>& known = values_[key];
    if (!known) {
        const std::string coded = CodeLiteral(value);
        // Built once and not removed, so the pointers in learned_ and lessons_ stay good; the map
        // may rehash, but the values do not move.
        known = std::make_unique<const Value>(
            Value{std::string(value), SyntaxLiteral(set, coded), SyntaxLiteral(set, coded, Case::Ignore)});
    }
    lessons_.push_back({item, learned_[item]});
    learned_[item] = known.get();
    stops_ = Gather();
}

std::vector<TypeId> LiteralsInForce::LackMarksOf(const InputComponent& component) {
    std::vector<TypeId> others;
    const InputGroup* const group = component.type ? component.type->group.get() : nullptr;
    // Only an optional group that occurs at most once and begins with a syntax item counts.
    if (component.minimum != 0 || component.maximum != 1 || !group) return others;
    const auto isMark = [](const InputComponent& part) { return part.type && part.type->IsSyntaxItem(); };
    if (group->components.empty() || !isMark(group->components[0])) return others;
    for (const InputComponent& part : group->components) {
        if (!isMark(part) || !learned_[part.type->number]) continue;
        others.push_back(part.type->number);
        lessons_.push_back({part.type->number, std::exchange(learned_[part.type->number], nullptr)});
    }
    if (!others.empty()) stops_ = Gather();
    return others;
}

const StopSet* LiteralsInForce::Widen(const StopSet* stops, const Entry& entry) const {
    const SyntaxLiteral* release = entry.release ? LiteralOf(*entry.release) : nullptr;
    for (const SyntaxLiteral& choice : entry.literal->choices) stops = &stops->With({&choice, release});
    // Where there are choices, all of them stop the data, and a learned value is not looked at.
    if (!entry.literal->choices.empty()) return stops;
    const SyntaxLiteral* literal = LiteralOf(*entry.literal);
    return literal ? &stops->With({literal, release}) : stops;
}

const StopSet* LiteralsInForce::Gather() const {
    const StopSet* stops = &none_;
    for (size_t i = scope_; i < entries_.size(); ++i) stops = Widen(stops, entries_[i]);
    return stops;
}

}  // namespace weft::engine
