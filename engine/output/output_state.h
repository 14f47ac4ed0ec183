// What building keeps from one card to the next. Private to this folder.

#pragma once

#include <memory>
#include <vector>

#include "engine/output/card_builder.h"
#include "engine/output/losses.h"

namespace weft::engine {

/// A card in memory, for a called map whose output is a value and no part of the card being built.
struct AsideCard {
    AsideCard(Run& run, OutputState& state, CardId index)
        : card(index, run.map.file.Cards()[index], run.pages, run.map.file.Types().size(), {}),
          builder(run, state, card, Recording::Possible) {}

    Card card;
    CardBuilder builder;
};

class OutputState {
  public:
    explicit OutputState(Run& run) : literals(ReadyLiterals(run)), run_(run) {}

    /// Of the whole run: values of syntax items hold in called maps too.
    LiteralsInForce& literals;
    /// Of the card that is being built, with all that called maps add.
    Losses losses;

    /// An object with all of its parts, in another card perhaps, which stays until ReleaseAsides. Who copies a group
    /// needs them, also those of a row (row_plan.h).
    void RecordParts(Card*& card, ObjectRef& object);

    /// Of a called map, in the card table.
    CardId OutputCardOf(const Scope& called) const;

    /// An empty one. It stays until ReleaseAsides.
    AsideCard& TakeAside(CardId cardIndex);
    size_t AsideCount() const { return asides_.size(); }
    /// Those that were taken since there were `count`: nobody reads their values any more.
    void ReleaseAsides(size_t count);

  private:
    static LiteralsInForce& ReadyLiterals(Run& run) {
        std::shared_ptr<LiteralsInForce>& literals = run.kept.output;
        if (!literals || literals->HaveLearned()) literals = std::make_shared<LiteralsInForce>(*run.map.input);
        return *literals;
    }

    Run& run_;
    std::vector<std::unique_ptr<AsideCard>> asides_, free_;
};

/// What the called map gives, as a value.
Value BuildAside(Run& run, Scope& called);

}  // namespace weft::engine
