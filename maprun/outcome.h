// How runs and cards end, and what people are told about it.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "formats/run_codes.h"

namespace weft::maprun {

/// Returns of cards and exits that the run library gives itself.
enum AdapterReturn : int32_t {
    kAdapterNotFound = -99999,
    kShadowNotCommitted = -99998,
    kFileNotAccessible = -99996,
};

/// The codes that a map's settings may turn into failures or ignore, in the order of their bits in dwFailFlags.
inline constexpr RunCode kWarningCodes[] = {kMapOutputInvalid,     kMapPageUseCtError,     kMapInputNoConsumed,
                                            kMapOutputInErrorWarn, kMapOutContainsErrWarn, kMapInContainsErrWarn,
                                            kMapUnknownInOutWarn,  kMapNeedMorePagesW};

/// A run's code in the light of the map's warning settings (dwFailFlags): a warning that fails the map becomes
/// negative, an ignored one 0.
struct Outcome {
    bool succeeded;
    int32_t code;
};
Outcome Classify(uint16_t code, uint32_t failFlags);
/// Of a run's code and the warnings that it hides (flags as in dwFailFlags) the one that counts most: an ignored one is
/// less than a warning, and that less than a failure.
uint16_t CodeThatCounts(uint16_t code, uint32_t warnings, uint32_t failFlags);
/// The flag in dwFailFlags that makes a failure of a warning; 0 for other codes.
uint32_t FailFlagOf(uint16_t warning);

/// "input card 1"
std::string CardName(bool input, uint16_t number);
/// A text of the library's bundle.
std::string Text(const char* key);
/// The text of a run code; `wrong` takes the place of its "%s".
std::string ReturnText(int32_t code, std::string_view wrong = {});
/// For a sentence that goes on.
std::string WithoutStop(std::string sentence);
/// The same with what MapRun::Reason says: "The map ran successfully, but PUT FTP failed: Connection refused".
std::string Explained(int32_t code, const std::string& reason);

}  // namespace weft::maprun
