// The product's own name and version, as titles, reports and logs show them. (Where it is installed: HomeFolder of
// host/process.h.)

#pragma once

#include <cstddef>

#define WEFT_FULL_LABEL "8.2.0.4(178)"

/// Every program and library of the system carries this text, so that its version can be read from the file.
extern "C" const char kVersionLabel[];

namespace weft {

inline constexpr const char* kProductName = "Skyloom Weftmaker";
inline constexpr const char* kProductVersion = "8.2";
inline constexpr const char* kProductLabel = "8.2(178)";
inline constexpr const char* kProductFullLabel = WEFT_FULL_LABEL;
inline constexpr size_t kVersionLabelKey = 13;  ///< characters of the label before the version itself

}  // namespace weft
