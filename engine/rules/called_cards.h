// Cards in memory for called maps whose output is a value and no part of the card being built. Each stays as long as
// somebody may read the value, and then serves another call.

#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <utility>
#include <vector>

#include "engine/workspace/card.h"
#include "host/stock.h"

namespace weft::engine {

/// With whatever builds it.
struct CalledCard {
    template <class... Arguments>
    explicit CalledCard(Arguments&&... arguments) : card(std::forward<Arguments>(arguments)...) {}
    virtual ~CalledCard() = default;
    CalledCard(const CalledCard&) = delete;
    CalledCard& operator=(const CalledCard&) = delete;

    Card card;
};

class CalledCards {
  public:
    /// An empty one for this card of the card table. `make` gives a new one when none is left. Whoever keeps a
    /// reference keeps it from serving others.
    template <class Make>
    std::shared_ptr<CalledCard> Take(CardId index, const Make& make) {
        const auto found = std::ranges::find_if(free_, [=](const auto& called) { return called->card.index == index; });
        if (found == free_.end()) return used_.emplace_back(make());
        std::swap(*found, free_.back());
        used_.push_back(std::move(free_.back()));
        free_.pop_back();
        Card& card = used_.back()->card;
        card.data.BeginBurst(0);
        card.objects.Clear();
        card.lacking.Clear();
        card.outsideFaults = {};
        card.root = {};
        return used_.back();
    }

    size_t Count() const { return used_.size(); }
    /// Those that were taken since there were `count`: nobody reads their values any more.
    void Release(size_t count) noexcept {
        for (; used_.size() > count; used_.pop_back())
            if (used_.back().use_count() == 1) PutBack(free_, std::move(used_.back()));
    }

    /// Releases at its end what was taken since its beginning.
    class Scope {
      public:
        explicit Scope(CalledCards& cards) : cards_(cards), count_(cards.Count()) {}
        ~Scope() {
            if (!IsEmpty()) cards_.Release(count_);
        }
        Scope(const Scope&) = delete;
        Scope& operator=(const Scope&) = delete;

        bool IsEmpty() const { return cards_.Count() == count_; }

      private:
        CalledCards& cards_;
        const size_t count_;
    };

  private:
    std::vector<std::shared_ptr<CalledCard>> used_, free_;
};

}  // namespace weft::engine
