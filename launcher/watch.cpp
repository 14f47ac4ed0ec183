/*
 * Turns system files into watches that can run. LoadWatches makes one Watch of each definition it
 * reads and prepares them only when all files are read. Prepare goes in a fixed order: it
 * completes names and paths, checks that they fit their fields, then loads the map and sets its
 * cards against the definition. The questions about targets and folders compare completed paths,
 * so they come after Prepare. Later, runs get the map from Map, and FindsNewMap compares its file
 * with the state kept at loading.
 */
#include "launcher/watch.h"

#include <algorithm>
#include <span>

#include "formats/adapters.h"
#include "formats/database_key.h"
#include "formats/query_blocks.h"
#include "formats/run_codes.h"
#include "formats/watched_cards.h"
#include "host/blocks.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/system_codepage.h"
#include "host/texts.h"
#include "host/wildcards.h"
#include "launcher/card_settings.h"
#include "launcher/trace.h"

namespace weft::launcher {
namespace {

std::string Resolved(const ResourceNames* names, const std::string& text, std::string_view others = {}) {
    return names ? names->Resolve(text, others).value_or(text) : text;
}

std::string_view OwnPlacesOf(const WatchedCard& card) {
    return GetAdptString(card.adapter, AdapterText::OwnPlaces);
}

/// Files, databases and plug-ins can tell that something arrived.
bool CanTrigger(const WatchedCard& card) {
    // The size is tested before the ending, since for a text shorter than the ending the start
    // given to substr would wrap round. A file card such as in\a.tmp gives false.
    constexpr std::string_view kTemporary = ".tmp";
    const DataPlace place = PlaceOfData(card.adapter);
    // An unknown adapter may fail, but not be silent.
    if (place != DataPlace::File) return place == DataPlace::Adapter || place == DataPlace::Unknown;
    // Such files are half written, and never reported.
    return card.text.size() <= kTemporary.size() ||
           !EqualFolded(std::string_view(card.text).substr(card.text.size() - kTemporary.size()), kTemporary);
}

/// Path settings of the options are stored in the system code page.
bool ResolveSetting(char (&field)[EXEOPTS_TEXT_SIZE], const ResourceNames* names) {
    if (!names || !*field) return true;
    // The text goes to UTF-8 for the names and back to the code page, and a value may make it
    // longer. Only when CopyText reports the whole length is the field good.
    const std::string text = ToUtf8(SystemTextToUtf16(TextView(field)));
    const std::string stored = Utf16ToSystemText(ToUtf16(Resolved(names, text)));
    return CopyText(field, sizeof field, stored) == stored.size();
}

StartError::Kind KindOf(SystemFileFault fault) {
    return fault == SystemFileFault::NotASystemFile ? StartError::Kind::InvalidSystem
           : fault == SystemFileFault::WrongVersion ? StartError::Kind::WrongVersion
                                                    : StartError::Kind::UnreadableSystem;
}

std::vector<std::string> SystemFiles(const Settings& settings) {
    constexpr std::string_view kExtension = ".qsl";
    if (!settings.systemFiles.empty()) return settings.systemFiles;
    const std::string folder = JoinPath(settings.home, "systems");
    std::vector<std::string> files;
    for (const std::string& name : ListFolder(folder).value_or(std::vector<std::string>()))
        if (EqualFolded(SplitPath(std::string_view(name)).extension, kExtension))
            files.push_back(JoinPath(folder, name));
    return files;
}

}  // namespace

Watch::Watch(uint32_t index, std::string system, std::string systemFile, WatchDefinition definition)
    : index_(index),
      system_(std::move(system)),
      systemFile_(std::move(systemFile)),
      definition_(std::move(definition)) {}

bool Watch::HasTriggers() const {
    return std::ranges::any_of(definition_.cards, &WatchedCard::triggers);
}

std::string Watch::TargetThatTriggers() const {
    if (definition_.schedule.OnlyOnce()) return {};
    for (const WatchedCard& target : definition_.cards) {
        if (target.isInput || !IsFileAdapter(target.adapter) || target.text.empty()) continue;
        std::string example = target.text;
        std::ranges::replace(example, '*', 'x');
        const auto isWatched = [&example](const WatchedCard& card) {
            return card.triggers && IsFileAdapter(card.adapter) && MatchWildcards(card.text, example);
        };
        if (std::ranges::any_of(definition_.cards, isWatched)) return target.text;
    }
    return {};
}

std::string Watch::MissingFolder() const {
    for (const WatchedCard& card : definition_.cards) {
        const std::string folder(SplitPath(std::string_view(card.text)).folder);
        if (card.triggers && IsFileAdapter(card.adapter) && !FolderExists(folder)) return folder;
    }
    return {};
}

std::string Watch::NameWithoutValue() const {
    // Places that the adapter fills by itself are no unknown names in the card's text; for the
    // backup there is no such exception.
    for (const WatchedCard& card : definition_.cards)
        for (const auto& unknown : {UnknownNames(card.text, OwnPlacesOf(card)), UnknownNames(card.backup)})
            if (!unknown.empty()) return std::string(unknown[0]);
    return {};
}

// The order matters. Names are resolved first, as a value may bring the folder that makes the path
// complete, and CanTrigger comes last, as it looks at the ending of the final text. The flag can
// be cleared here, but never set.
void Watch::CompleteCard(WatchedCard& card, const ResourceNames* names) const {
    card.text = Resolved(names, card.text, OwnPlacesOf(card));
    card.backup = Resolved(names, card.backup);
    if (IsFileAdapter(card.adapter) && !card.text.empty()) card.text = AbsolutePath(card.text, folder_);
    card.triggers = card.triggers && CanTrigger(card);
}

void Watch::CompletePaths(const Settings& settings, const ResourceNames* names) {
    // A relative map is found from the home folder, relative cards from the folder of the map, so
    // folder_ must be set before the first CompleteCard.
    definition_.map = AbsolutePath(Resolved(names, definition_.map), settings.home);
    folder_ = SplitPath(std::string_view(definition_.map)).folder;
    Trace(LauncherEvent::HasWatch, index_, definition_.component, definition_.InputCount(),
          definition_.cards.size() - definition_.InputCount(), definition_.options.nWorkFileType,
          definition_.schedule.isOn, definition_.schedule.interval, definition_.schedule.unit,
          definition_.schedule.options, definition_.schedule.skipsIfBusy);
    uint16_t inputs = 0, outputs = 0;
    for (WatchedCard& card : definition_.cards) {
        // Inputs and outputs are numbered apart, each from 1: input, output, input are traced as
        // 1, 1 and 2.
        const uint16_t number = card.isInput ? ++inputs : ++outputs;
        CompleteCard(card, names);
        const std::string shown = ShownSource(card.adapter, card.text);
        if (card.isInput) {
            Trace(LauncherEvent::HasInput, index_, number, card.adapter, card.triggers, card.afterSuccess, shown);
        } else {
            Trace(LauncherEvent::HasOutput, index_, number, card.adapter, card.afterSuccess, shown);
        }
    }
}

/// The file does not know which number the card's database has in the map.
void Watch::FindDatabase(size_t index) {
    CARDINFO& card = cards_[index];
    // From here on the definition holds the text that CardsOfWatch gave the card. Without a key or
    // without information no entry is made, and ShownCard falls back to ShownSource.
    std::string_view text = definition_.cards[index].text = TextView(card.szFileName);
    const std::optional<DatabaseKey> key = TakeDatabaseKey(text);
    void* information = nullptr;
    if (!key || !GetDatabaseInfo(definition_.map.c_str(), WriteDatabaseKey(*key).c_str(), &information)) return;
    // databases_ owns the block and the card gets only a plain pointer to it, so the entry must
    // stay as long as cards_ is in use.
    databases_[index] = Block::Adopt(information);
    if (card.bSourceEvent) card.lpCardData = information;
}

std::string Watch::ShownCard(size_t card, std::string_view text) const {
    const auto database = databases_.find(card);
    if (database == databases_.end()) return ShownSource(definition_.cards[card].adapter, text);
    TakeDatabaseKey(text);
    const Block& block = database->second;
    return GetAdptMaskedCmd(PlaceInDatabase({block.As<char>(), block.Size()}, text));
}

bool Watch::Prepare(const Settings& settings, const ResourceNames* names, StartErrors& errors) {
    const auto fail = [&errors](StartError::Kind kind, const std::string& about) {
        errors.push_back({kind, about});
        return false;
    };
    CompletePaths(settings, names);
    EXEOPTS& options = definition_.options;
    for (auto* field : {&options.szAuditDir, &options.szTraceDir, &options.szWorkDir})
        if (!ResolveSetting(*field, names)) return fail(StartError::Kind::NoFolder, *field);
    for (const WatchedCard& card : definition_.cards) {
        // The records of a run would hold the half of it, which is another file.
        if (card.text.size() >= CARDINFO_FILE_NAME_SIZE) return fail(StartError::Kind::NoFolder, card.text);
        if (card.backup.size() >= CARDINFO_TEXT_SIZE) return fail(StartError::Kind::NoFolder, card.backup);
    }

    if (const std::string name = FindOpenName(definition_); !name.empty())
        return fail(StartError::Kind::OpenName, definition_.component + ", " + GetAdptMaskedCmd(name));

    EXEOPTS* ofMap = nullptr;
    CARDINFO* cards = nullptr;
    uint16_t count = 0, error = 0;
    LoadedMap map(LoadMapSet(definition_.map.c_str(), &ofMap, &cards, &count, &error, nullptr, 0));
    // The options in force are those of the definition. The block that came with the map is owned
    // here only to be released on every way out.
    const Block guard = Block::Adopt(ofMap);
    if (!map) {
        Trace(LauncherEvent::CannotReadMap, definition_.map, error);
        return fail(StartError::Kind::NoMap, definition_.map);
    }
    const std::span<const CARDINFO> all(cards, count);
    // Total and inputs must both agree: one input with two outputs and two inputs with one output
    // are three cards each, but do not fit together.
    const auto inputs = std::ranges::count_if(all, [](const CARDINFO& card) { return card.byFlag & CARD_INPUT; });
    if (count != definition_.cards.size() || inputs != definition_.InputCount())
        return fail(StartError::Kind::CardCount, definition_.map);
    std::optional<std::vector<CARDINFO>> ofRuns = CardsOfWatch(definition_, all);
    if (!ofRuns) return fail(StartError::Kind::NoFolder, definition_.map);
    cards_ = std::move(*ofRuns);
    for (size_t i = 0; i < cards_.size(); ++i)
        if (AdptTestCondition(cards_[i].wIOType, AdapterAbility::AsksDatabases)) FindDatabase(i);
    // A kept map needs the state of its file for FindsNewMap. When each run loads the map, both
    // members stay empty and this one is released on return.
    if (!settings.loadsMapEachTime) {
        map_ = std::move(map);
        mapFile_ = GetFileState(definition_.map);
    }
    adapterTrace.mode = settings.adapterTraceOff ? AdapterTrace::Off : AdapterTrace::Own;
    return true;
}

RunCallerRecord* Watch::Map(LoadedMap& ofThisRun, uint16_t& error) const {
    // A kept map is lent to all runs. Otherwise ofThisRun owns what is loaded, and the caller must
    // keep it as long as it uses the pointer.
    if (map_) return map_.get();
    EXEOPTS* options = nullptr;
    CARDINFO* cards = nullptr;
    uint16_t count = 0;
    ofThisRun.reset(LoadMapSet(definition_.map.c_str(), &options, &cards, &count, &error, nullptr, 0));
    BlockFree(options);
    // The map may have been built with other cards since Prepare, and cards_ would not fit it. A
    // failed load returns null here, with the error of LoadMapSet.
    if (!ofThisRun || count == cards_.size()) return ofThisRun.get();
    error = kMapCardOverrideBad;
    return nullptr;
}

bool Watch::FindsNewMap() {
    const std::optional<FileState> now = GetFileState(definition_.map);  // others need the lock meanwhile
    // The lock is not recursive, so the caller must not hold it.
    const std::lock_guard guard(lock);
    // A state that cannot be read is no news, and mapFile_ stays for the next call. After a change
    // it is emptied, so later calls return false.
    if (!mapFile_ || !now || *now == *mapFile_) return false;
    mapFile_.reset();
    return true;
}

Watches LoadWatches(const Settings& settings, const ResourceNames* names, StartErrors& errors) {
    Watches watches;
    for (const std::string& file : SystemFiles(settings)) {
        Trace(LauncherEvent::ReadsSystemFile, file);
        std::error_code error;
        const std::optional<std::vector<uint8_t>> bytes = ReadBinaryFile(file, &error);
        if (!bytes) {
            errors.push_back({StartError::Kind::MissingSystem, file + ": " + error.message()});
            continue;
        }
        std::vector<WatchedSystem> systems;
        if (const SystemFileFault fault = ReadSystemFile(*bytes, systems); fault != SystemFileFault::None)
            errors.push_back({KindOf(fault), file});
        // Watches read in spite of a fault are taken, too. The index is the size before the
        // insertion, so it equals the place in the list and runs on across files: after three
        // watches the next gets 3.
        for (WatchedSystem& system : systems)
            for (WatchDefinition& watch : system.watches)
                watches.push_back(std::make_unique<Watch>(static_cast<uint32_t>(watches.size()), system.name, file,
                                                          std::move(watch)));
    }
    // A watch that fails stays in the list, so indices and places still agree.
    for (const std::unique_ptr<Watch>& watch : watches) watch->Prepare(settings, names, errors);
    if (watches.empty() && errors.empty()) errors.push_back({StartError::Kind::NoSystems, settings.home});
    return watches;
}

}  // namespace weft::launcher
