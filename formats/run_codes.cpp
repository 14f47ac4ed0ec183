/*
 * Answers questions about a return code from a table that formats/run_codes.def fills at compile
 * time and that Find searches by halving.
 */
#include "formats/run_codes.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

namespace weft {
namespace {

struct RunCodeInfo {
    uint16_t code;
    Severity severity;
    const char* key;
    bool isGiven;
};

constexpr RunCodeInfo kRunCodes[] = {
#define RUN_CODE(name, number, severity) {number, Severity::severity, "Map" #name, true},
#define OLD_RUN_CODE(name, number, severity) {number, Severity::severity, "Map" #name, false},
#include "formats/run_codes.def"
};
// Find's binary search could miss codes in a table out of order, so such a table does not compile.
static_assert(std::ranges::is_sorted(kRunCodes, {}, &RunCodeInfo::code));

const RunCodeInfo* Find(int code) {
    const auto* found = std::lower_bound(std::begin(kRunCodes), std::end(kRunCodes), code,
                                         [](const RunCodeInfo& info, int wanted) { return info.code < wanted; });
    return found != std::end(kRunCodes) && found->code == code ? found : nullptr;
}

}  // namespace

Severity RunCodeSeverity(int code) {
    const RunCodeInfo* info = code < 0 ? nullptr : Find(code);
    return info ? info->severity : Severity::Error;
}

// Only a strictly graver code replaces the present one. A warning turned negative counts as an
// error, so it displaces a plain warning.
int Graver(int current, int next) {
    return RunCodeSeverity(next) > RunCodeSeverity(current) ? next : current;
}

bool IsRunCodeGiven(int code) {
    const RunCodeInfo* info = Find(code);
    return info && info->isGiven;
}

const char* RunCodeKey(int code) {
    // Taken in 64 bits, as the smallest int has no positive counterpart in its own type.
    const RunCodeInfo* info = Find(static_cast<int>(std::abs(int64_t{code})));
    return info ? info->key : "MapUnknownError";
}

}  // namespace weft
