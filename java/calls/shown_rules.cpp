#include "java/calls/shown_rules.h"

#include <map>
#include <mutex>

#include "host/bytes.h"
#include "host/immortal.h"

namespace weft {
namespace {

struct Rules {
    std::mutex lock;
    std::map<const void*, std::map<const unsigned char*, const unsigned char*>> ends;  ///< by where they begin
};
Rules& TheRules() {
    static Immortal<Rules> rules;
    return *rules;
}

}  // namespace

void ShownRules::Add(const void* run, const char* code) {
    if (!code) return;
    const auto* start = reinterpret_cast<const unsigned char*>(code);
    const std::lock_guard guard(TheRules().lock);
    TheRules().ends[run][start] = start + LoadLe16(start - sizeof(uint16_t));
}

void ShownRules::Forget(const void* run) {
    const std::lock_guard guard(TheRules().lock);
    TheRules().ends.erase(run);
}

bool ShownRules::Hold(const void* run, const unsigned char* start, const unsigned char* end) {
    const std::lock_guard guard(TheRules().lock);
    const auto rules = TheRules().ends.find(run);
    if (rules == TheRules().ends.end() || start > end) return false;
    auto rule = rules->second.upper_bound(start);
    return rule != rules->second.begin() && end <= (--rule)->second;
}

}  // namespace weft
