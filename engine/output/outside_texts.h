// The texts around objects that another writer than the engine puts into its form: an XML card, for example. The engine
// builds them as all others; an exit gives what stands in front of each one and behind it, and a copy of a value in
// which characters had to be escaped. Private to this folder.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/run/run.h"
#include "engine/types/output_types.h"
#include "engine/workspace/card.h"

namespace weft::engine {

class OutsideTexts {
  public:
    OutsideTexts(Run& run, Card& card) : run_(run), card_(card) {}

    void Begin() {
        isNewCard_ = true;
        note_ = {};
    }
    /// What is asked for next is a copy of an object with this note. `isOfType`: both have the same type.
    void Copy(std::string_view note, bool isOfType) {
        note_ = note;
        noteIsOfType_ = isOfType;
    }
    /// `exit` is an XML_EXIT_... of the first family. The texts hold until the next call. `isDropped`: the end of a
    /// group of which nothing stays. False when the object cannot be written.
    bool Ask(const OutputType& type, uint16_t exit, std::string_view value = {}, bool isDropped = false);

    std::string_view Start() const { return std::string_view(start_).substr(0, startLength_); }
    std::string_view End() const { return std::string_view(end_).substr(0, endLength_); }
    /// Empty when the value stands as it is.
    std::string_view Escaped() const { return std::string_view(escaped_).substr(0, escapedLength_); }
    /// So much of what was held back goes: attributes grow into the start tag before them.
    uint32_t TakenBack() const { return takenBack_; }
    /// The object that was asked for cannot be without a value.
    bool LacksValue() const { return lacksValue_; }

  private:
    Run& run_;
    Card& card_;
    bool lacksValue_ = false;
    bool isNewCard_ = true;  // the exit was not asked about it yet
    std::string_view note_;
    bool noteIsOfType_ = false;
    std::string start_, end_, escaped_;
    uint32_t startLength_ = 0, endLength_ = 0, escapedLength_ = 0, takenBack_ = 0;
};

}  // namespace weft::engine
