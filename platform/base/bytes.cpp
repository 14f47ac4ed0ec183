#include "platform/bytes.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string_view>

namespace {

std::string_view View(const void* data, size_t length) {
    return data ? std::string_view(static_cast<const char*>(data), length) : std::string_view();
}

size_t OrAll(size_t found, size_t length) {
    return std::min(found, length);
}

std::string_view Set(const char* set) {
    return set ? set : "";
}

std::string_view WithTerminator(const char* set) {
    return {Set(set).data(), Set(set).size() + 1};
}

}  // namespace

size_t qpi_memspn(const void* data, size_t length, const char* set) {
    return OrAll(View(data, length).find_first_not_of(WithTerminator(set)), length);
}

size_t qpi_memspnx(const void* data, size_t length, const char* set) {
    return OrAll(View(data, length).find_first_not_of(Set(set)), length);
}

size_t qpi_memcspn(const void* data, size_t length, const char* set) {
    return OrAll(View(data, length).find_first_of(WithTerminator(set)), length);
}

size_t qpi_memcspnx(const void* data, size_t length, const char* set) {
    return OrAll(View(data, length).find_first_of(Set(set)), length);
}

void* qpi_memdup(const void* data, size_t size) {
    if (!data && size) return nullptr;
    void* copy = std::malloc(std::max<size_t>(size, 1));
    if (copy && size) std::memcpy(copy, data, size);
    return copy;
}

void* qpi_memnstr(const void* buffer, const void* pattern, size_t length, size_t patternLength) {
    std::string_view text = View(buffer, length), wanted = View(pattern, patternLength);
    size_t found = wanted.empty() ? text.npos : text.find(wanted);
    return found == text.npos ? nullptr : const_cast<char*>(text.data() + found);
}

void* qpi_memstr(const void* buffer, const char* text, size_t length) {
    return text ? qpi_memnstr(buffer, text, length, std::strlen(text)) : nullptr;
}

size_t qpi_memcount(const void* buffer, const void* pattern, size_t length, size_t patternLength) {
    std::string_view text = View(buffer, length), wanted = View(pattern, patternLength);
    if (wanted.empty()) return 0;
    size_t count = 0;
    for (size_t at = 0; (at = text.find(wanted, at)) != text.npos; at += wanted.size()) ++count;
    return count;
}

size_t qpi_memsubst(void* buffer, size_t length, size_t capacity, const void* old, size_t oldLength, const void* with,
                    size_t withLength) {
    std::string_view wanted = View(old, oldLength);
    if (!buffer || wanted.empty()) return 0;
    char* data = static_cast<char*>(buffer);
    size_t count = 0;
    for (size_t at = 0; (at = View(data, length).find(wanted, at)) != std::string_view::npos; at += withLength) {
        size_t changed = length - oldLength + withLength;
        if (changed > capacity) break;
        std::memmove(data + at + withLength, data + at + oldLength, length - at - oldLength);
        if (withLength) std::memcpy(data + at, with, withLength);
        length = changed;
        ++count;
    }
    return count;
}

char* qpi_strtrim(char* text, const char* set, int mode) {
    if (!text) return nullptr;
    if (!set) set = " \t";
    std::string_view rest(text);
    if (mode <= 0) rest.remove_prefix(OrAll(rest.find_first_not_of(set), rest.size()));
    if (mode == 0 || mode == 1) rest = rest.substr(0, rest.find_last_not_of(set) + 1);
    size_t length = rest.size();
    std::memmove(text, rest.data(), length);
    text[length] = 0;
    return text;
}
