#include "tests/maptest/options.h"

#include <charconv>
#include <cstring>
#include <type_traits>

namespace weft::maptest {
namespace {

struct OptionField {
    std::string_view name;
    bool (*set)(EXEOPTS& options, std::string_view value);
};

template <class Number>
bool SetField(Number& field, std::string_view value) {
    const char* end = value.data() + value.size();
    return !value.empty() && std::from_chars(value.data(), end, field).ptr == end;
}
template <size_t Size>
bool SetField(char (&field)[Size], std::string_view value) {
    if (value.size() >= Size) return false;
    std::memset(field, 0, Size);
    std::memcpy(field, value.data(), value.size());
    return true;
}

template <auto Member>
constexpr OptionField Field(std::string_view name) {
    return {name, [](EXEOPTS& options, std::string_view value) { return SetField(options.*Member, value); }};
}

constexpr OptionField kFields[] = {
#define OPTION_SWITCH(field, byte, bit, property) Field<&EXEOPTS::field>(#field),
#define OPTION_NUMBER(field, property) Field<&EXEOPTS::field>(#field),
#define OPTION_TEXT(field, property) Field<&EXEOPTS::field>(#field),
#include "formats/exec_options.def"
};

}  // namespace

bool SetOption(EXEOPTS& options, std::string_view name, std::string_view value) {
    for (const OptionField& field : kFields)
        if (field.name == name) return field.set(options, value);
    return false;
}

}  // namespace weft::maptest
