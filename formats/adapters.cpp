#include "formats/adapters.h"

#include <algorithm>
#include <iterator>

#include "host/texts.h"

namespace weft {
namespace {

constexpr uint32_t Bits(std::initializer_list<AdapterAbility> abilities) {
    uint32_t bits = 0;
    for (AdapterAbility ability : abilities) bits |= 1u << int(ability);
    return bits;
}

struct Adapter {
    uint16_t id;
    std::string_view shortName;
    std::string_view longName;
    uint16_t sourceOnSuccess, targetOnSuccess, onFailure, scope;
    uint32_t abilities;
};

using enum AdapterAbility;
constexpr Adapter kAdapters[] = {
    {kAdapterFile, "FILE", "File", 1 | 2 | 4, 1 | 2 | 4 | 8, 1 | 2, 1 | 2 | 4,
     Bits({SourceWarnings, TargetWarnings, Retry})},
    {kAdapterDatabase, "DB", "Database", 1 | 2 | 4, 1 | 2 | 4 | 8, 1 | 2, 1 | 2 | 4,
     Bits({SourceWarnings, TargetWarnings, Retry})},
};

const Adapter* Find(uint16_t id) {
    const auto* found = std::find_if(std::begin(kAdapters), std::end(kAdapters),
                                     [id](const Adapter& adapter) { return adapter.id == id; });
    return found == std::end(kAdapters) ? nullptr : found;
}

}  // namespace

uint16_t GetAdptFromString(std::string_view text) {
    const std::string_view word = text.substr(0, text.find_first_of(" \t\r\n"));
    if (word.empty()) return kAdapterFile;
    for (const Adapter& adapter : kAdapters) {
        if (EqualFolded(word, adapter.shortName) || EqualFolded(text, adapter.longName)) return adapter.id;
    }
    return kAdapterUnknown;
}

std::string_view GetAdptString(uint16_t id, AdapterText text) {
    const Adapter* adapter = Find(id);
    if (!adapter) return {};
    if (text == AdapterText::ShortName) return adapter->shortName;
    return text == AdapterText::LongName ? adapter->longName : std::string_view();
}

uint16_t AdptGetFlags(uint16_t id, AdapterChoice choice) {
    const Adapter* adapter = Find(id);
    if (!adapter) return 0;
    switch (choice) {
        case AdapterChoice::SourceOnSuccess:
            return adapter->sourceOnSuccess;
        case AdapterChoice::TargetOnSuccess:
            return adapter->targetOnSuccess;
        case AdapterChoice::SourceScope:
        case AdapterChoice::TargetScope:
            return adapter->scope;
        case AdapterChoice::SourceOnFailure:
        case AdapterChoice::TargetOnFailure:
            return adapter->onFailure;
    }
    return 0;
}

bool AdptTestCondition(uint16_t id, AdapterAbility ability) {
    const Adapter* adapter = Find(id);
    return adapter && (adapter->abilities >> int(ability) & 1) != 0;
}

}  // namespace weft
