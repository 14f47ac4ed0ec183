// Values that are not whole in an output card: characters that its set lacks, an end or decimals that did not fit, or a
// delimiter at which readers take what follows for another value. Private to this folder.

#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/output/field_writer.h"
#include "engine/run/run.h"
#include "engine/workspace/card.h"

namespace weft::engine {

class Losses {
  public:
    /// `offset`: in the card.
    void Add(Run& run, uint32_t offset, const InputType& type, const Value& value, const FieldWriter::Field& field);
    /// Objects that a group has no room for.
    void AddLeftOut(const Run& run, uint32_t offset, TypeId group, TypeId part, uint32_t room);
    /// Whether all are there that anybody will see; the others need only be counted.
    bool IsFull() const { return first_.size() == kMostKept || count_ >= kMostLooked; }
    void Count(uint32_t more) { count_ += more; }
    /// Names the first different ones to the caller of the run, and forgets all.
    void Tell(Run& run, Card& card);

  private:
    void Add(uint32_t offset, std::string sentence);

    static constexpr size_t kMostKept = 5, kMostLooked = 100;
    struct Loss {
        uint32_t offset;
        std::string text;
    };
    std::vector<Loss> first_;
    uint32_t count_ = 0;
};

}  // namespace weft::engine
