#include "platform/libraries.h"

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>

#include "host/libraries.h"

using namespace weft;

// ----------------------------------------------------------------------------------------------------------- Libraries

void* qpiLoadLibrary(const char* name, int flags, int count, const char* const* names, void** entries) {
    if (!name) return nullptr;
    Binding binding = flags & QPI_LOAD_LAZY ? Binding::Lazy : Binding::Now;
    Library library(std::string_view(name), binding);
    if (!library && flags & QPI_LOAD_ABOVE) library = Library("../" + std::string(name), binding);
    if (!library) return nullptr;
    for (int i = 0; i < count && names && entries; ++i) entries[i] = library.Find(names[i]);
    return library.Detach();
}

void* qpiGetProcAddress(void* library, const char* name) {
    if (!library || !name) return nullptr;
    Library borrowed = Library::Adopt(library);
    void* entry = borrowed.Find(name);
    borrowed.Detach();
    return entry;
}

int qpiFreeLibrary(void* library) {
    return library && Library::Adopt(library).Release();
}

// ----------------------------------------------------------------------------------------------------------- Wildcards

namespace {

constexpr std::string_view kWildcards = "*?";

/// What the wildcards take from the name; null when it does not match.
std::optional<std::string> Match(std::string_view pattern, std::string_view name) {
    if (name.empty()) return std::nullopt;
    std::string taken;
    while (true) {
        std::string_view literal = pattern.substr(0, pattern.find_first_of(kWildcards));
        if (!name.starts_with(literal)) return std::nullopt;
        name.remove_prefix(literal.size());
        pattern.remove_prefix(literal.size());
        if (pattern.empty()) return name.empty() ? std::optional(taken) : std::nullopt;

        bool isOneByte = pattern.front() == '?';
        pattern.remove_prefix(1);
        std::string_view next = pattern.substr(0, pattern.find_first_of(kWildcards));
        size_t length = 1;
        if (!isOneByte && !next.empty()) length = name.find(next);
        if (!isOneByte && pattern.empty()) length = name.size();
        if (length > name.size()) return std::nullopt;
        taken += name.substr(0, length);
        name.remove_prefix(length);
    }
}

std::string_view View(const char* text, int length) {
    return text && length > 0 ? std::string_view(text, static_cast<size_t>(length)) : std::string_view();
}

}  // namespace

int qpiCompareWildcard(const char* pattern, int patternLength, const char* name, int nameLength) {
    return qpiExtractWildcard(pattern, patternLength, name, nameLength, nullptr, nullptr);
}

int qpiExtractWildcard(const char* pattern, int patternLength, const char* name, int nameLength, char* taken,
                       int* size) {
    constexpr int kNoMatch = -1;
    std::string_view wanted = View(pattern, patternLength);
    std::string_view given = View(name, nameLength);
    size_t room = taken && size && *size > 0 ? size_t(*size) : 0;
    if (room) taken[0] = 0;

    bool takesAll = wanted.empty() || wanted == "*";
    std::optional<std::string> found = takesAll ? std::string(given) : Match(wanted, given);
    if (!found) return kNoMatch;
    size_t written = found->copy(taken, room);
    if (written < room && !takesAll) taken[written] = 0;
    if (size) *size = static_cast<int>(written);
    return 0;
}
