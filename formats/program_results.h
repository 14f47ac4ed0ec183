// What adapters that run programs answer, where others have to know.
#pragma once

#include <cstdint>

namespace weft {

/// The program has succeeded and written nothing: too little for a card, but no loss for a rule that called it.
inline constexpr int32_t kProgramWroteNothing = -2;

}  // namespace weft
