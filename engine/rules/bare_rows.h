// Rows that came without their cells: where all rules of a map seem to want nothing but values of a row's fields, these
// are cut out of its data (engine/output/row_plan.h), and nobody records objects for them.
//
// Whoever looks for objects in a row all the same, as PartSearch does and whoever copies one, asks here first: then the
// cells are recorded beside the card, and stay as long as what was found in the card does. So what lies in a row is
// there for everybody; having guessed wrong only takes longer.

#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <unordered_map>

#include "engine/rules/selection.h"
#include "engine/run/run.h"
#include "engine/types/cell_objects.h"
#include "engine/workspace/card.h"

namespace weft::engine {

class BareRows {
  public:
    explicit BareRows(Run& run) : run_(run) {}

    static bool IsOne(const Run& run, const Object& object) {
        return object.flags.Has(ObjectFlag::Row) && run.map.rows[object.type] == RowUse::Only;
    }
    static bool IsOne(const Run& run, Card& card, ObjectRef object) { return IsOne(run, card.objects.Get(object)); }

    /// The same row, or cell of one, as an object with all that is in it.
    Place WithCells(const Place& bare);

    /// What was recorded beside a card has no meaning any more.
    template <class IsOver>
    void Forget(const IsOver& isOver) {
        std::erase_if(beside_, [&](const auto& beside) { return isOver(beside.first); });
        isEmpty_ = std::ranges::all_of(beside_, [](const auto& beside) { return beside.second->rows.empty(); });
    }

    /// While a map is called: what its rules want of a row is nobody's business afterwards, and there may be many
    /// calls.
    class Scope {
      public:
        explicit Scope(BareRows& rows) : rows_(rows), isOutermost_(rows.isEmpty_) {}
        ~Scope() {
            if (isOutermost_ && !rows_.isEmpty_) rows_.Clear();
        }
        Scope(const Scope&) = delete;
        Scope& operator=(const Scope&) = delete;

      private:
        BareRows& rows_;
        const bool isOutermost_;
    };

  private:
    /// Objects in the data of a card.
    struct Beside {
        Beside(Card& whole, PagePool& pages, size_t types) : card(whole, pages, types) {}

        Card card;
        std::unordered_map<uint32_t, ObjectRef> rows;  ///< by their own objects
    };

    void Clear();
    ObjectRef RowOf(Beside& beside, Card& card, ObjectRef bare);

    Run& run_;
    std::unordered_map<const Card*, std::unique_ptr<Beside>> beside_;
    bool isEmpty_ = true;                            // no row is in there
    std::unordered_map<TypeId, CellObjects> cells_;  // by the type of their rows
    std::string copy_;
};

}  // namespace weft::engine
