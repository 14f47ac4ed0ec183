// What people are shown of a card's data when something in it is wrong.

#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "engine/run/run.h"
#include "engine/types/input_plan.h"
#include "engine/workspace/card.h"

namespace weft::engine {

class CardExcerpts {
  public:
    CardExcerpts(Run& run, Card& card) : run_(run), card_(card) {}

    /// Data of the type's character set.
    std::string InUtf8(std::string_view data, TypeId type) const;
    /// In quotes, readable, and cut when it is long.
    std::string Quoted(std::string_view data, TypeId type) const;
    std::string Quoted(uint32_t start, uint32_t length, TypeId type) const;
    std::string Quoted(const Object& object) const;
    /// Whether it should be UTF-8 and is not.
    bool IsDamaged(const InputType& type, const Object& object) const;
    /// Whether no data follow. A part of a card is looked at, so that it knows that more might have.
    bool EndsAt(uint32_t at) const;
    /// "before 'B2,...'", or "where the data end".
    std::string BeforeWhat(uint32_t at) const;
    /// How many lines end there.
    ptrdiff_t LinesIn(uint32_t start, uint32_t end) const;

  private:
    Run& run_;
    Card& card_;
};

/// Only of data that were read it is known what follows them.
inline bool WasRead(const Card& card) {
    return card.IsInput() || card.isReadAgain;
}

}  // namespace weft::engine
