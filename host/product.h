// The product's own name and version, as titles, reports and logs show them. (Where it is installed: HomeFolder of
// host/process.h.)

#pragma once

namespace weft {

inline constexpr const char* kProductName = "Skyloom Weftmaker";
inline constexpr const char* kProductVersion = "1.0";

}  // namespace weft
