// Settles the runs whose journals a crash left behind.
//
// A run that had begun to put its outputs in place had succeeded: its outputs are completed, then the inputs that it
// consumed are removed, unless they have changed since. Of any other run the new data are dropped, and its inputs are
// found again; so it is with a run that rejected some of its outputs, but for those that it had begun to place. What
// cannot be completed is left to people: its journal and new data are kept, and not tried again.
#pragma once

#include <cstdint>
#include <string>

namespace weft::fileadapter {

/// Writes what it does into a log in the folder. 0, else the last failure: -4 a journal cannot be opened, -5 an output
/// could not be completed, -6 there is no log, -7 a journal could not be removed, -8 a file is no journal.
int32_t ReplayJournals(const std::string& folder);

}  // namespace weft::fileadapter
