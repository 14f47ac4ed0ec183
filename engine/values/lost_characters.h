// Characters that got lost when texts went into other character sets:
//
//     const auto [text, isLossy] = TellLosses([&] { return ConvertedText(state, from, to, given); });

#pragma once

#include <cstdint>
#include <utility>

namespace weft {

/// How many the conversions of this thread have dropped or replaced because the new set lacks them. They count, callers
/// ask TellLosses.
extern thread_local constinit uint64_t lostCharacters;

template <class Text>
struct Converted {
    Text text;
    bool isLossy;
};

/// What the conversions within `convert` give, and whether they lost something.
template <class Convert>
auto TellLosses(Convert&& convert) {
    const uint64_t before = lostCharacters;
    auto text = convert();
    return Converted<decltype(text)>{std::move(text), lostCharacters != before};
}

}  // namespace weft
