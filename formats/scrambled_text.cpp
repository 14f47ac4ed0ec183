#include "formats/scrambled_text.h"

namespace weft {
namespace {

constexpr unsigned kFirst = '!', kCount = '~' - '!' + 1;

/// Visible ASCII turns around by a number that depends on its place; all else stays.
std::string Turned(std::string_view text, bool forwards) {
    constexpr unsigned kStart = 41, kStep = 23;
    std::string out(text);
    unsigned turn = kStart;
    for (char& c : out) {
        const unsigned at = static_cast<unsigned char>(c) - kFirst;
        turn = (turn + kStep) % kCount;
        if (at < kCount) c = static_cast<char>(kFirst + (at + (forwards ? turn : kCount - turn)) % kCount);
    }
    return out;
}

}  // namespace

std::string ScramblePassword(std::string_view text) {
    return Turned(text, true);
}

std::string UnscramblePassword(std::string_view text) {
    return Turned(text, false);
}

}  // namespace weft
