// Tells a built output card to a data handler (formats/calls/data_handler.h), in the order of the document.

#pragma once

#include <map>
#include <vector>

#include "engine/exits/services.h"
#include "engine/workspace/card.h"

namespace weft::engine {

class Run;

/// The card's objects were all recorded: its adapter tells parts.
class ObjectWalk final : public ObjectWalker {
  public:
    ObjectWalk(Run& run, Card& card) : run_(run), card_(card) {}

    bool Walk(DataHandler& handler) override;

  private:
    struct Part {
        ObjectRef ref;
        Object object;
    };

    /// How often each type was met in the element around.
    using Counts = std::map<TypeId, int32_t>;

    void Tell(const Part& part, Counts& counts, int32_t level);
    void TellParts(const Part& whole, Counts& counts, int32_t level);
    void TellValue(const Part& item, ItemInformationRecord& about);
    std::vector<Part> PartsOf(const Part& whole);

    Run& run_;
    Card& card_;
    DataHandler* handler_ = nullptr;
};

}  // namespace weft::engine
