// Texts that went into an output card without the characters that its character set lacks. Private to this folder.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/run/run.h"
#include "engine/workspace/card.h"

namespace weft::engine {

class Losses {
  public:
    /// `offset`: in the card; `text`: the whole one, in UTF-8.
    void Add(const Run& run, uint32_t offset, uint16_t type, std::string_view text);
    /// Names the first ones to the caller of the run, and forgets all.
    void Tell(Run& run, Card& card);

  private:
    struct Loss {
        uint32_t offset;
        std::string text;
    };
    std::vector<Loss> first_;
    uint32_t count_ = 0;
};

}  // namespace weft::engine
