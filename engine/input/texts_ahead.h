// Where texts stand next in a card. Whoever searches asks at one place after the other; the data are gone through once.
// Private to this folder.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/workspace/card_data.h"

namespace weft::engine {

class TextsAhead {
  public:
    explicit TextsAhead(CardData& data) : data_(data) {}

    /// Whether the text stands anywhere from `at` on.
    bool HasFrom(std::string_view text, uint32_t at);

  private:
    static constexpr uint32_t kNowhere = UINT32_MAX;

    struct Known {
        std::string text;
        uint32_t from = 0, next = 0;  ///< from there on, the first one is there
    };

    uint32_t Find(std::string_view text, uint32_t at);

    CardData& data_;
    std::vector<Known> known_;
};

}  // namespace weft::engine
