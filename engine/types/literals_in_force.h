// The delimiters and terminators of everything that is being read, and the values that syntax items of the data have
// given so far. Both are put back when an attempt is given up.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/types/input_plan.h"
#include "engine/types/stops.h"

namespace weft::engine {

class LiteralsInForce {
  public:
    explicit LiteralsInForce(const InputPlan& plan) : plan_(plan), learned_(plan.TypeCount()) {}

    /// Forgets everything about the card before.
    void BeginCard();

    const InputPlan& Plan() const { return plan_; }
    const StopSet& Stops() const { return *stops_; }

    struct State {
        size_t count = 0;
        size_t scope = 0;
        size_t lessons = 0;
        const StopSet* stops = nullptr;
    };
    State Save() const { return {entries_.size(), scope_, lessons_.size(), stops_}; }
    /// What was added since is no longer in force; learned values stay.
    void Restore(const State& state) {
        entries_.resize(state.count);
        scope_ = state.scope;
        stops_ = state.lessons == lessons_.size() ? state.stops : Gather();
    }
    /// Forgets learned values too.
    void Undo(const State& state);

    /// From now on only what is added counts, until the state is restored.
    void BeginScope() {
        scope_ = entries_.size();
        stops_ = &none_;
    }
    /// `release` makes the literal data where it stands in front of it; null: nothing does.
    void Add(const InputSyntax& literal, const InputSyntax* release) {
        entries_.push_back({&literal, release});
        stops_ = Widen(stops_, entries_.back());
    }

    /// Whether any item ever had a value here. All of them are kept, so a long work should go on with a new object.
    bool HaveLearned() const { return !values_.empty(); }
    /// The item has this value from now on, and so have the literals that name it.
    void Learn(TypeId item, std::string_view value);
    /// The component is not there. When it is a group that may name marks, first of all, they are the usual ones again,
    /// whatever one before it had, as in a message without its UNA. Those that had others are given.
    std::vector<TypeId> LackMarksOf(const InputComponent& component);
    /// The last value of the item; empty when it has none yet.
    std::string_view ValueOf(TypeId item) const {
        return learned_[item] ? std::string_view(learned_[item]->text) : std::string_view();
    }
    /// What the data must have there; null while the item has no value and nothing stands in for it.
    const SyntaxLiteral* LiteralOf(const InputSyntax& syntax) const {
        if (syntax.item != kNoType && learned_[syntax.item]) {
            const Value& value = *learned_[syntax.item];
            return syntax.mode == Case::Ignore ? &value.ignoringCase : &value.exact;
        }
        return syntax.literal.Empty() ? nullptr : &syntax.literal;
    }

  private:
    struct Entry {
        const InputSyntax* literal;
        const InputSyntax* release;
    };
    struct Value {
        std::string text;
        SyntaxLiteral exact, ignoringCase;
    };
    struct Lesson {
        TypeId item;
        const Value* before;
    };

    const StopSet* Widen(const StopSet* stops, const Entry& entry) const;
    const StopSet* Gather() const;

    const InputPlan& plan_;
    const StopSet none_;
    const StopSet* stops_ = &none_;
    std::vector<Entry> entries_;
    size_t scope_ = 0;  // the first entry that counts

    ById<TypeId, const Value*> learned_;  // by the item's type
    std::vector<Lesson> lessons_;
    std::unordered_map<std::string, std::unique_ptr<const Value>> values_;  // by character set and text
};

}  // namespace weft::engine
