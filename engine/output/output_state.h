// What building keeps from one card to the next. Private to this folder.

#pragma once

#include <memory>

#include "engine/output/card_builder.h"
#include "engine/output/losses.h"
#include "engine/rules/state.h"

namespace weft::engine {

/// For a called map whose output is a value and no part of the card being built.
struct AsideCard : CalledCard {
    AsideCard(Run& run, OutputState& state, CardId index)
        : CalledCard(index, run.map.file.Cards()[index], run.pages, run.map.file.Types().size(),
                     CardObjects::OpenWorkFile()),
          builder(run, state, card, Recording::Possible) {}

    CardBuilder builder;
};

class OutputState {
  public:
    explicit OutputState(Run& run) : literals(ReadyLiterals(run)), cards(RulesOf(run).calledCards), run_(run) {}

    /// Of the whole run: values of syntax items hold in called maps too.
    LiteralsInForce& literals;
    /// Of the card that is being built, with all that called maps add.
    Losses losses;
    Card* card = nullptr;
    bool isTrial = false;  ///< see Trial
    CalledCards& cards;

    /// Of a called map, in the card table.
    CardId OutputCardOf(const Scope& called) const;

    std::shared_ptr<AsideCard> TakeAside(CardId cardIndex);

  private:
    static LiteralsInForce& ReadyLiterals(Run& run) {
        std::shared_ptr<LiteralsInForce>& literals = run.kept.output;
        if (!literals || literals->HaveLearned()) literals = std::make_shared<LiteralsInForce>(*run.map.input);
        return *literals;
    }

    Run& run_;
};

/// What the called map gives, as a value.
Value BuildAside(Run& run, Scope& called);

}  // namespace weft::engine
