#include "java/calls/shown_rules.h"

#include <map>
#include <mutex>

#include "host/bytes.h"
#include "host/immortal.h"

namespace weft {
namespace {

struct Rules {
    std::mutex lock;
    std::map<const void*, std::map<uintptr_t, std::string>> code;  ///< by where it began
};
Rules& TheRules() {
    static Immortal<Rules> rules;
    return *rules;
}

}  // namespace

void ShownRules::Add(const void* run, const char* code) {
    if (!code) return;
    const auto* length = reinterpret_cast<const unsigned char*>(code) - sizeof(uint16_t);
    const std::lock_guard guard(TheRules().lock);
    TheRules().code[run][reinterpret_cast<uintptr_t>(code)].assign(code, LoadLe16(length));
}

void ShownRules::Forget(const void* run) {
    const std::lock_guard guard(TheRules().lock);
    TheRules().code.erase(run);
}

std::optional<std::string> ShownRules::CodeAt(uintptr_t start, size_t length, const void* run) {
    const std::lock_guard guard(TheRules().lock);
    for (const auto& [shownBy, rules] : TheRules().code) {
        auto rule = rules.upper_bound(start);
        if ((run && run != shownBy) || rule == rules.begin()) continue;
        const auto& [begin, code] = *--rule;
        const size_t offset = start - begin;
        if (offset <= code.size() && length <= code.size() - offset) return code.substr(offset, length);
    }
    return std::nullopt;
}

}  // namespace weft
