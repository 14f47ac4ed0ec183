#include "formats/adapters.h"

#include <deque>
#include <optional>
#include <string>

#include "host/files.h"
#include "host/immortal.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/settings.h"
#include "host/texts.h"

namespace weft {
namespace {

constexpr uint32_t Bits(std::initializer_list<AdapterAbility> abilities) {
    uint32_t bits = 0;
    for (AdapterAbility ability : abilities) bits |= 1u << static_cast<int>(ability);
    return bits;
}

/// What a card may choose, as bits of the values of AdapterChoice.
struct Choices {
    uint16_t scope, onSuccess, onFailure;
};

struct Adapter {
    uint16_t id;
    std::string_view shortName, longName;
    std::string_view library, javaAlias;
    Choices source, target;
    uint32_t abilities;
    DataPlace place = DataPlace::Adapter;
    std::string_view logName;        ///< empty: the long name
    std::string_view optionLetters;  ///< of card options
    std::string_view ownPlaces;
};

using enum AdapterAbility;
constexpr uint32_t kForAll = Bits({SourceWarnings, TargetWarnings, Retry, StartsRuns});
constexpr uint32_t kPlugin = Bits({TargetWarnings, Retry, UsesResourceManager, OpensValues});
constexpr uint32_t kManagedPlugin = kPlugin | Bits({SourceWarnings, SharesSource, SharesTarget, SendsAtEnd});
constexpr uint32_t kDatabase = kForAll | Bits({UsesResourceManager, AsksDatabases, StartsUnnamed, OpensValues});
constexpr Choices kAllOfSource{7, 7, 3}, kAllOfTarget{7, 15, 3};

constexpr uint16_t kFirstPlugin = CARD_ADAPTER_FIRST_BY_NUMBER;

// clang-format off
constexpr Adapter kAdapters[] = {
    {kAdapterFile, "FILE", "File", "fileadapter", {}, kAllOfSource, kAllOfTarget, kForAll, DataPlace::File, {}, "F"},
    {kAdapterDatabase, "DB", "Database", "dbadapter", {}, kAllOfSource, kAllOfTarget, kDatabase, DataPlace::Adapter,
     "DB", "D"},
    {100, "HTTP", "HTTP", "httpadapter", {}, {4, 1, 2}, {7, 7, 3}, kPlugin | Bits({SourceWarnings, SendsAtEnd, StartsRuns, StartsUnnamed})},
    {101, "FTP", "FTP", "ftpadapter", {}, {7, 3, 3}, {7, 5, 3}, kManagedPlugin | Bits({Replaces, PassesOver})},
    {102, "BATCH", "Batch File", "batchadapter", {}, {7, 1, 2}, {7, 5, 3}, kManagedPlugin | Bits({RunsPrograms}),
     DataPlace::Adapter, {}, {}, "%data%%file%"},
    {103, "PGP", "OpenPGP", "pgpadapter", {}, {4, 1, 2}, {4, 5, 2}, kPlugin | Bits({CodesData, Replaces})},
    {113, "SINK", "Sink", {}, {}, {1, 1, 2}, {1, 1, 2}, 0, DataPlace::Nowhere},
    {190, "XML", "XML Data", "schemaadapter", {}, {4, 1, 2}, {7, 7, 3},
     kPlugin | Bits({SourceWarnings, TellsParts})},
    // Cards of these have no adapter that a command could name.
    {CARD_ADAPTER_MEMORY, {}, {}, {}, {}, {}, {}, 0, DataPlace::Memory, "Echo", "EP"},
    {CARD_ADAPTER_HANDLE, {}, {}, {}, {}, {}, {}, 0, DataPlace::PartOfFile, "Handle", "H"},
    {CARD_ADAPTER_APPLICATION, {}, {}, {}, {}, {}, {}, 0, DataPlace::Application, "App"},
    {CARD_ADAPTER_STREAM, {}, {}, {}, {}, {}, {}, 0, DataPlace::Stream, "Stream"},
    {CARD_ADAPTER_STREAM_ADAPTER, {}, {}, {}, {}, {}, {}, Bits({UsesResourceManager})},
};
// clang-format on

/// Plug-ins of the user, read when an id or a name is not in the table above.
class UserAdapters {
  public:
    UserAdapters() {
        const std::optional<std::string> text = ReadTextFile(JoinPath(HomeFolder(), "adapters.ini"));
        if (!text) return;
        const IniFile file(*text);
        constexpr int kLastId = 255;  // cards of compiled maps have one byte for it
        for (int id = kFirstPlugin; id <= kLastId; ++id) {
            const std::string section = std::to_string(id);
            const auto keep = [&](std::string_view name) -> std::string_view {
                return texts_.emplace_back(file.Get(section, name, ""));
            };
            const std::string_view name = keep("Name");
            if (name.empty()) continue;
            std::string_view longName = keep("LongName");
            if (longName.empty()) longName = name;
            const bool tellsParts = file.GetNumber(section, "Documents", 0) != 0;
            adapters_.push_back(
                {static_cast<uint16_t>(id), name, longName, keep("Library"), keep("Java"), kAllOfSource, kAllOfTarget,
                 kForAll | Bits({UsesResourceManager, CodesData}) | (tellsParts ? Bits({TellsParts}) : 0)});
        }
    }
    const std::deque<Adapter>& All() const { return adapters_; }

  private:
    std::deque<std::string> texts_;
    std::deque<Adapter> adapters_;
};

template <class Matches>
const Adapter* FindAdapter(Matches matches) {
    for (const Adapter& adapter : kAdapters)
        if (matches(adapter)) return &adapter;
    static Immortal<UserAdapters> user;
    for (const Adapter& adapter : user->All())
        if (matches(adapter)) return &adapter;
    return nullptr;
}

const Adapter* Find(uint16_t id) {
    if (id < kFirstPlugin || id == kAdapterUnknown) {
        for (const Adapter& adapter : kAdapters)
            if (adapter.id == id) return &adapter;
        return nullptr;
    }
    return FindAdapter([id](const Adapter& adapter) { return adapter.id == id; });
}

}  // namespace

uint16_t GetAdptFromString(std::string_view text) {
    const std::string_view word = text.substr(0, text.find_first_of(" \t\r\n"));
    if (word.empty()) return kAdapterFile;
    const Adapter* adapter = FindAdapter([&](const Adapter& candidate) {
        return EqualFolded(word, candidate.shortName) || EqualFolded(text, candidate.longName);
    });
    return adapter ? adapter->id : kAdapterUnknown;
}

std::string_view GetAdptString(uint16_t id, AdapterText text) {
    const Adapter* adapter = Find(id);
    if (!adapter) return {};
    switch (text) {
        case AdapterText::LongName:
            return adapter->longName;
        case AdapterText::ShortName:
            return adapter->shortName;
        case AdapterText::Library:
            return adapter->library;
        case AdapterText::JavaAlias:
            return adapter->javaAlias;
        case AdapterText::OwnPlaces:
            return adapter->ownPlaces;
        case AdapterText::LogName:
            return adapter->logName.empty() ? adapter->longName : adapter->logName;
    }
    return {};
}

uint16_t AdptGetFlags(uint16_t id, AdapterChoice choice) {
    const Adapter* adapter = Find(id);
    if (!adapter) return 0;
    switch (choice) {
        case AdapterChoice::SourceOnSuccess:
            return adapter->source.onSuccess;
        case AdapterChoice::TargetOnSuccess:
            return adapter->target.onSuccess;
        case AdapterChoice::SourceScope:
            return adapter->source.scope;
        case AdapterChoice::TargetScope:
            return adapter->target.scope;
        case AdapterChoice::SourceOnFailure:
            return adapter->source.onFailure;
        case AdapterChoice::TargetOnFailure:
            return adapter->target.onFailure;
    }
    return 0;
}

bool AdptTestCondition(uint16_t id, AdapterAbility ability) {
    const Adapter* adapter = Find(id);
    return adapter && (adapter->abilities >> static_cast<int>(ability) & 1) != 0;
}

DataPlace PlaceOfData(uint16_t id) {
    if (const Adapter* adapter = Find(id)) return adapter->place;
    return id >= kFirstPlugin && id != kAdapterUnknown ? DataPlace::Adapter : DataPlace::Unknown;
}

std::optional<uint16_t> AdapterOfOption(char letter) {
    for (const Adapter& adapter : kAdapters)
        if (adapter.optionLetters.find(letter) != std::string_view::npos) return adapter.id;
    return std::nullopt;
}

std::string ShownSource(uint16_t adapter, std::string_view text) {
    return IsFileAdapter(adapter) ? std::string(text) : GetAdptMaskedCmd(text);
}

uint16_t AdapterConnectionGroup(uint16_t) {
    return 0;  // no adapter uses the connections of another yet
}

std::vector<uint16_t> GetAdptValues() {
    std::vector<uint16_t> ids;
    FindAdapter([&](const Adapter& adapter) {
        if (!adapter.shortName.empty()) ids.push_back(adapter.id);
        return false;
    });
    return ids;
}

std::string PluginRecordName(std::string_view library) {
    const std::string_view base = SplitPath(library).base;
    return std::string(base.starts_with("lib") ? base.substr(3) : base);
}

}  // namespace weft
