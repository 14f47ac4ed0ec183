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

struct AdapterRow {
    uint16_t id;
    DataPlace place;
    std::string_view shortName;
    std::string_view longName;
    std::string_view logName;        ///< empty: the long name
    std::string_view optionLetters;  ///< of card options
    uint16_t sourceOnSuccess, targetOnSuccess, onFailure, scope;
    uint32_t abilities;
};

using enum AdapterAbility;
constexpr AdapterRow kAdapters[] = {
    {CARD_ADAPTER_FILE, DataPlace::File, "FILE", "File", "", "F", 1 | 2 | 4, 1 | 2 | 4 | 8, 1 | 2, 1 | 2 | 4,
     Bits({SourceWarnings, TargetWarnings, Retry})},
    {CARD_ADAPTER_DATABASE, DataPlace::Adapter, "DB", "Database", "DB", "D", 1 | 2 | 4, 1 | 2 | 4 | 8, 1 | 2, 1 | 2 | 4,
     Bits({SourceWarnings, TargetWarnings, Retry})},
    {CARD_ADAPTER_MEMORY, DataPlace::Memory, "", "", "Echo", "EP"},
    {CARD_ADAPTER_HANDLE, DataPlace::PartOfFile, "", "", "Handle", "H"},
    {CARD_ADAPTER_APPLICATION, DataPlace::Adapter, "", "", "App"},
    {CARD_ADAPTER_STREAM, DataPlace::Stream, "", "", "Stream"},
    {CARD_ADAPTER_STREAM_ADAPTER, DataPlace::Adapter},
};

const AdapterRow* Find(uint16_t id) {
    const auto* found = std::find_if(std::begin(kAdapters), std::end(kAdapters),
                                     [id](const AdapterRow& adapter) { return adapter.id == id; });
    return found == std::end(kAdapters) ? nullptr : found;
}

}  // namespace

uint16_t GetAdptFromString(std::string_view text) {
    const std::string_view word = text.substr(0, text.find_first_of(" \t\r\n"));
    if (word.empty()) return kAdapterFile;
    for (const AdapterRow& adapter : kAdapters) {
        if (EqualFolded(word, adapter.shortName) || EqualFolded(text, adapter.longName)) return adapter.id;
    }
    return kAdapterUnknown;
}

std::string_view GetAdptString(uint16_t id, AdapterText text) {
    const AdapterRow* adapter = Find(id);
    if (!adapter) return {};
    switch (text) {
        case AdapterText::ShortName:
            return adapter->shortName;
        case AdapterText::LongName:
            return adapter->longName;
        case AdapterText::LogName:
            return adapter->logName.empty() ? adapter->longName : adapter->logName;
    }
    return {};
}

uint16_t AdptGetFlags(uint16_t id, AdapterChoice choice) {
    const AdapterRow* adapter = Find(id);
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
    const AdapterRow* adapter = Find(id);
    return adapter && (adapter->abilities >> int(ability) & 1) != 0;
}

DataPlace PlaceOfData(uint16_t id) {
    if (const AdapterRow* adapter = Find(id)) return adapter->place;
    return id >= CARD_ADAPTER_FIRST_BY_NUMBER ? DataPlace::Adapter : DataPlace::Unknown;
}

std::optional<uint16_t> AdapterOfOption(char letter) {
    for (const AdapterRow& adapter : kAdapters)
        if (adapter.optionLetters.find(letter) != std::string_view::npos) return adapter.id;
    return std::nullopt;
}

}  // namespace weft
