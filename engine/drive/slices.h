// A card in slices (engine/output/slice_plan.h): each slice of records is a run for itself, over memory. Several
// threads do them, and what they give is written in order.
//
// That a slice was cut at the right places shows when it is read: it is right to its last byte, or what is wrong in it
// was understood without what follows. Others are read again together with the next one. Only where that does not help
// for long, nothing that was made counts, and the run takes the card as a whole.

#pragma once

#include "engine/drive/run_driver.h"

namespace weft::engine {

/// Whether an input card of this run may be cut.
bool WantsSlices(const Run& run);

/// Opens the output card and builds it from the input cards, which are open. Null when that did not go well; then they
/// have to be read, and the output has to be built anew from its beginning.
std::optional<CardCodes> BuildInSlices(Run& run, const Stages& stages);

}  // namespace weft::engine
