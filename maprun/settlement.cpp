#include "maprun/settlement.h"

#include <algorithm>
#include <set>
#include <span>

#include "formats/run_codes.h"
#include "host/append_file.h"
#include "host/files.h"
#include "host/folder_watch.h"
#include "host/links.h"
#include "host/lock_holders.h"
#include "host/read_files.h"
#include "host/remarks.h"
#include "maprun/host_calls.h"
#include "maprun/outcome.h"
#include "maprun/run_files.h"
#include "maprun/run_names.h"

namespace weft::maprun {
namespace {

/// Whether the data of all input cards are still where they were, and as they were, once the run is over. Those of a
/// called map may be its caller's.
bool LeavesSources(const RunCall& call, const MapRun& map) {
    const MapRun* const caller = call.parent ? call.parent->Map() : nullptr;
    const auto isLeft = [caller](const RunCard& card) {
        const DataPlace place = PlaceOfData(card.adapter);
        if (!card.input || place == DataPlace::Nowhere) return true;
        if (place == DataPlace::Memory || place == DataPlace::PartOfFile) return caller != nullptr;
        return place == DataPlace::File && card.source && card.shadow.empty() && card.success == OnSuccess::Keep;
    };
    return !map.adapterRun && std::ranges::all_of(map.cards, isLeft) &&
           (!caller || LeavesSources(*call.parent->Call(), *caller));
}

/// To wait for the disk can take as long as the run itself. It is done where a failure of power would otherwise cost
/// somebody more than a file that can be made again:
///  - the old content of a target, which may be gone before the new one is written, or is added to;
///  - the only copy of data that the run, or a map that it called, took from where they were;
///  - what a host such as the Launcher counts as done from now on.
Durable DurabilityOf(const RunCall& call, const std::string& target, bool appends, bool isOnlyCopy) {
    const std::optional<FileInfo> old = GetFileInfo(Exactly(target));
    return call.host || isOnlyCopy || (old && (old->size != 0 || appends)) ? Durable::Yes : Durable::No;
}

/// All new data reach the disk before the first file is put in place: a journal that says "being placed" is believed
/// after a failure of power, and a disk that turns out to be full costs no old target.
bool FlushNewData(const RunCall& call, MapRun& map, RunCard& card, bool isOnlyCopy) {
    if (DurabilityOf(call, card.text, card.appends, isOnlyCopy) == Durable::No) return true;
    File file(Exactly(card.shadow), FileMode::Read);
    if (file && file.Flush()) return true;
    map.NoteFullDisk(card, file.Error());
    map.NoteTrouble(card.text, file.Error().message());
    card.adapterReturn = kFileNotAccessible;
    card.message = file.Error().message();
    return false;
}

/// What is to be moved or copied needs a name.
bool NameNewData(const RunCall& call, MapRun& map, RunCard& card) {
    const std::string folder(SplitPath(std::string_view(card.text)).folder);
    for (uint32_t attempt = 0;; ++attempt) {
        std::string name = folder + ShadowName(call, map, card, attempt);
        const std::error_code error = card.held.GiveName(name);
        if (error == std::errc::file_exists) continue;
        if (error) {
            map.NoteTrouble(card.text, error.message());
        } else {
            card.shadow = std::move(name);
            card.held.Close();
        }
        return !error;
    }
}

/// Whether somebody has written a source anew, or put another file in its place, since the run opened it.
bool HasChanged(const RunCard& source) {
    const std::optional<FileState> now = GetFileState(source.text);
    return source.source && now && now != source.source;
}

/// A file that a rule wrote, itself or by the card of a map that it ran, may be the target of a card of the run or its
/// callers. A map that runs itself replaces its own target, as it does when it runs twice.
void TellOfData(const RunFiles* run, const std::string& path, const MapRun* writer = nullptr, uint16_t number = 0) {
    const std::optional<FileState> file = run ? GetFileState(path) : std::nullopt;
    if (!file || file->size == 0) return;
    for (; run; run = run->Call()->parent) {
        const bool isItself = writer && writer->path == run->Map()->path;
        for (RunCard& card : run->Map()->cards) {
            if (card.input || !card.IsFile() || (isItself && card.number == number)) continue;
            if (IsSameFile(Exactly(card.text), Exactly(path))) card.dataOfRules = file;
        }
    }
}

/// Whether they are still where the card's new data would take their place.
bool HidesDataOfRules(const RunCard& target) {
    const std::optional<FileState> now = target.dataOfRules ? GetFileState(target.text) : std::nullopt;
    return now && now->IsSameFile(*target.dataOfRules);
}

bool PutInPlacePatiently(const RunCall& call, MapRun& map, RunCard& card, bool isOnlyCopy) {
    TellPlacing(call, map, &card, false);
    const auto place = [&] {
        if (card.appends) return AppendFile(card.text, card.shadow, DurabilityOf(call, card.text, true, isOnlyCopy));
        const bool isOther = card.input && HasChanged(card);
        return isOther ? make_error_code(kHasChanged) : ReplaceFile(card.text, card.shadow, Durable::No);
    };
    for (int32_t attempt = 0;; ++attempt) {
        const std::error_code error = place();
        if (!error) {
            TellPlacing(call, map, &card, true);
            TellPlaced(call, card.text);
            card.shadow.clear();
            map.hasStored |= card.appends;  // all others are replaced
            if (card.input) card.source = GetFileState(card.text);
            TellOfData(call.parent, card.text, &map, card.number);
            return true;
        }
        const std::string why = card.text + ": " + error.message();
        if (attempt >= card.retry.attempts || !WaitToRetry(std::chrono::seconds(card.retry.interval), why)) {
            const bool isLocked = error == std::errc::operation_would_block && IsLockedByStrangers(card.text);
            const char* const holder = isLocked ? ": somebody who may only read it locks it" : "";
            map.NoteTrouble(card.text, error.message() + holder + "; the new data are in " + card.shadow);
            return false;
        }
    }
}

/// Whether both names mean one file, which need not be there yet.
bool IsOneTarget(const std::string& a, const std::string& b) {
    const auto first = SplitPath(std::string_view(a)), second = SplitPath(std::string_view(b));
    const std::string_view name = std::string_view(a).substr(first.folder.size());
    return IsSameFile(Exactly(a), Exactly(b)) ||
           (name == std::string_view(b).substr(second.folder.size()) && IsSameFile(first.folder, second.folder));
}

/// Two output cards with one target, where the second one would replace the data of the first.
struct Clash {
    RunCard* first = nullptr;
    RunCard* second = nullptr;
};
template <class IsPlaced>
Clash FindClash(MapRun& map, const IsPlaced& isPlaced) {
    const std::span<RunCard> targets = std::span(map.cards).subspan(map.inputCount);
    for (size_t i = 1; i < targets.size(); ++i) {
        if (targets[i].appends || !isPlaced(targets[i])) continue;
        for (RunCard& first : targets.first(i))
            if (isPlaced(first) && GetFileInfo(first.shadow)->size != 0 && IsOneTarget(first.text, targets[i].text))
                return {&first, &targets[i]};
    }
    return {};
}

bool IsTarget(const MapRun& map, const RunCard& source) {
    return std::ranges::any_of(map.cards, [&source](const RunCard& card) {
        return !card.input && card.IsFile() && IsSameFile(card.text, source.text);
    });
}

/// Whether the target that a card does not want has the data of another one, or of a rule.
bool HasOtherData(const MapRun& map, const RunCard& target) {
    return HidesDataOfRules(target) || std::ranges::any_of(map.cards, [&target](const RunCard& card) {
               return !card.input && &card != &target && card.IsFile() && card.isDone && card.bytes != 0 &&
                      card.success != OnSuccess::Delete && IsSameFile(card.text, target.text);
           });
}

/// Whether a card's new file counts. A target of its own scope stands for itself, unless it grows over several bursts.
bool IsAccepted(const RunCard& card, bool succeeded) {
    if (!card.isDone || card.adapterReturn < 0) return false;
    const bool standsAlone = card.scope == CardScope::Card && !card.input && !card.inBursts;
    return succeeded || !card.rollback || (standsAlone && card.code == kMapCompleted);
}

constexpr const char* kSentInVain = "not all that was sent has arrived";

using Folders = std::set<std::string>;

/// The one in which a file is really put.
void AddFolderOf(const std::string& file, Folders& folders) {
    std::error_code isPlanted;
    const std::string path = FollowLinks(ResolvePath(Exactly(file)), isPlanted);
    if (!isPlanted) folders.emplace(SplitPath(std::string_view(path)).folder);
}

/// Those in which the run put files.
Folders FoldersOf(const MapRun& map, bool input) {
    Folders folders;
    for (const RunCard& card : map.cards)
        if (card.input == input && card.IsFile() && card.isDone) AddFolderOf(card.text, folders);
    return folders;
}

/// Returns when the names of the files in them are on the disk, too. Folders that only take files, and show none, leave
/// that to the system.
std::error_code Flush(const Folders& folders) {
    for (const std::string& folder : folders) {
        const std::error_code error = FlushFolder(folder);
        if (error && error != std::errc::permission_denied) return error;
    }
    return {};
}

/// From the new data, wherever they are by now.
void WriteBackup(const RunCall& call, MapRun& map, RunCard& card) {
    if (card.code == kMapOpenOutputFailed) return;  // there are none
    const std::string& source = !card.shadow.empty() && !card.input ? card.shadow : card.text;
    const std::optional<FileInfo> info = GetFileInfo(source);
    if (!info || info->isDevice || IsSameFile(source, Exactly(card.backupFile))) return;
    // That a card had no data is worth a backup, too: else the one before would pass for it.
    if (info->size == 0 && (card.appendsBackup || !card.isDone)) return;
    const std::string_view folder = SplitPath(std::string_view(card.backupFile)).folder;
    const std::string copy = card.appendsBackup ? std::string(folder) + "K" + ShadowName(call, map, card, 0) : "";
    std::error_code error = CopyFile(source, copy.empty() ? card.backupFile : copy);
    if (!error && !copy.empty()) error = AppendFile(card.backupFile, copy);
    if (error && !copy.empty()) RemoveFile(copy);
    card.backupFailed = static_cast<bool>(error);
    card.isBackedUp = true;
    if (error) map.NoteTrouble(card.backupFile, error.message());
}

/// Whether there may be no other copy of what the run makes. That then holds for all later maps of its chain, too.
bool MakesOnlyCopy(const RunCall& call, const MapRun& map) {
    const bool takesSources = !LeavesSources(call, map);
    if (!call.chain) return takesSources;
    call.chain->tookSources |= takesSources;
    return call.chain->tookSources;
}

/// Which new files take their places, as the run went so far.
class Placement {
  public:
    Placement(const RunCall& call, const MapRun& map, uint16_t code)
        : call_(call),
          code_(code),
          succeeded_(Classify(code, map.options.dwFailFlags).succeeded),
          isUndone_(code == kMapUserAborted || std::ranges::any_of(map.cards, &RunCard::isUnread)) {}

    bool IsRejected(const RunCard& card) const {
        return card.isOpened && card.IsFile() && (isUndone_ || !IsAccepted(card, succeeded_));
    }
    bool IsPlaced(const RunCard& card) const {
        if (!card.isOpened || !card.IsFile() || card.shadow.empty() || IsRejected(card)) return false;
        const std::optional<FileInfo> shadow = GetFileInfo(card.shadow);
        return shadow && (card.input || card.success == OnSuccess::Keep ||
                          (card.success == OnSuccess::WithContent && shadow->size != 0));
    }
    /// Also for the cards that follow.
    void Fail(const RunCard& card) {
        if (succeeded_) code_ = card.input ? kMapInputAdptFail : kMapOutputAdptFail;
        succeeded_ = false;
        TellRejecting(call_);
    }
    uint16_t Code() const { return code_; }
    bool Succeeded() const { return succeeded_; }

  private:
    const RunCall& call_;
    uint16_t code_;
    bool succeeded_;
    const bool isUndone_;  ///< whatever the cards say of failures
};

}  // namespace

std::error_code WriteForRule(const RunFiles& run, const std::string& path, std::string_view data) {
    RunCall& call = *run.Call();
    if (!call.chain) call.chain = std::make_shared<RunChain>();
    const bool isOnlyCopy = MakesOnlyCopy(call, *run.Map());
    const std::error_code error = WriteFileSafely(path, data, DurabilityOf(call, path, false, isOnlyCopy));
    if (!error) TellOfData(&run, path);
    if (!error) TellPlaced(call, path);
    if (!error && isOnlyCopy) AddFolderOf(path, call.chain->folders);
    return error;
}

uint16_t SecureNewData(const RunCall& call, MapRun& map, uint16_t code) {
    Placement placement(call, map, code);
    const auto isPlaced = [&placement](const RunCard& card) { return placement.IsPlaced(card); };
    const auto refuse = [&](std::initializer_list<RunCard*> cards, const std::string& first) {
        const RunCard& last = **std::prev(cards.end());
        const std::string reason = first + " and " + CardName(false, last.number) + " both write it";
        map.NoteTrouble(last.text, reason);
        for (RunCard* const card : cards) {
            card->adapterReturn = kFileNotAccessible;
            card->message = reason;
        }
        placement.Fail(last);
    };
    for (Clash clash = FindClash(map, isPlaced); clash.first; clash = FindClash(map, isPlaced))
        refuse({clash.first, clash.second}, CardName(false, clash.first->number));
    for (RunCard& card : map.cards)
        if (!card.input && !card.appends && isPlaced(card) && HidesDataOfRules(card)) refuse({&card}, "a rule");
    const bool isOnlyCopy = MakesOnlyCopy(call, map);
    for (RunCard& card : map.cards) {
        if (isPlaced(card) && !FlushNewData(call, map, card, isOnlyCopy)) placement.Fail(card);
        const bool isNameless = !card.input && card.held;
        if (isNameless && (isPlaced(card) || card.backup != RunCard::Backup::None) && !NameNewData(call, map, card))
            placement.Fail(card);
    }
    return placement.Code();
}

uint16_t SettleCards(const RunCall& call, MapRun& map, uint16_t code) {
    Placement placement(call, map, code);
    const auto isRejected = [&](const RunCard& card) {
        return card.input ? card.success != OnSuccess::Keep && WhyItStays(map, card) : placement.IsRejected(card);
    };
    if (!placement.Succeeded() || map.hasLostSentData || std::ranges::any_of(map.cards, isRejected))
        TellRejecting(call);
    const bool isOnlyCopy = MakesOnlyCopy(call, map);
    const auto settle = [&](RunCard& card) {
        if (!card.isOpened || !card.IsFile()) return;
        const bool isAccepted = !placement.IsRejected(card);
        if (placement.IsPlaced(card) && !PutInPlacePatiently(call, map, card, isOnlyCopy)) {
            card.adapterReturn = kShadowNotCommitted;
            card.message = Text("AdptShadowRenameFail");
            placement.Fail(card);
        }
        if (!card.input && !isAccepted && card.adapterReturn == 0) card.adapterReturn = -1;
        const bool backsUp = card.backup == RunCard::Backup::Always ||
                             (card.backup == RunCard::Backup::OnError && placement.Code() != kMapCompleted);
        if (backsUp) WriteBackup(call, map, card);
        // What could not be put in place is not lost.
        if (!card.shadow.empty() && card.adapterReturn != kShadowNotCommitted) {
            RemoveExactly(card.shadow);
            card.shadow.clear();
        }
        card.held.Close();
        card.turn.reset();
    };
    const auto settleAll = [&](bool input) {
        const auto isNew = [&](const RunCard& card) {
            return card.input == input && placement.IsPlaced(card) && !(card.appends && FileExists(Exactly(card.text)));
        };
        const bool hasNew = std::ranges::any_of(map.cards, isNew);
        for (RunCard& card : map.cards)
            if (card.input == input) settle(card);
        Folders folders = hasNew && isOnlyCopy ? FoldersOf(map, input) : Folders();
        // One wait is enough for the targets of all called maps.
        if (!input && call.chain) folders.merge(call.chain->folders);
        if (!input && call.depth != 0 && call.chain) return call.chain->folders.swap(folders);
        if (const std::error_code error = Flush(folders)) map.NoteTrouble(map.folder, error.message());
    };
    // Sources that rules changed come first: a number that one of them counts may be lost, but is never given twice.
    settleAll(true);
    settleAll(false);
    return placement.Code();
}

/// A source that is written, or about to be, stays. Triggers take what is written later than this patience for new.
static void RemoveOnceClosed(const RunCall& call, MapRun& map, const ReadSource& source) {
    constexpr std::chrono::milliseconds kStep(1), kPatience(5000);
    for (auto waited = kStep; IsBeingWritten(Exactly(source.path)).value_or(false); waited += kStep) {
        if (waited > kPatience || !MayWait(call)) break;
        Sleep(kStep);
    }
    const std::error_code error = RemoveSource(call, source);
    if (!error || error == std::errc::no_such_file_or_directory) return;
    map.NoteTrouble(source.path, error == kHasChanged ? "It changed while the map ran, and stays" : error.message());
}

const char* WhyItStays(const MapRun& map, const RunCard& source) {
    if (map.hasLostSentData) return kSentInVain;
    if (map.restarts != 0) return "a burst of it failed";
    return source.hasInvalid ? "the map went on without what is not valid in it" : nullptr;
}

void RemoveSourcesOfChain(const RunCall& call, MapRun& map, const RunChain& chain) {
    for (const ReadSource& source : chain.sources) {
        if (map.hasLostSentData) {
            TellRemark(source.path + " stays", kSentInVain);
        } else {
            RemoveOnceClosed(call, map, source);
        }
    }
}

/// Whether data of a called map may still be lost after it: its caller has them in memory, or adapters wait for the
/// outermost map to succeed.
static bool MayFailLater(const RunCall& call, const MapRun& map) {
    const auto isInMemory = [](const RunCard& card) {
        return !card.input && PlaceOfData(card.adapter) == DataPlace::Memory;
    };
    return call.depth != 0 && call.chain &&
           (std::ranges::any_of(map.cards, isInMemory) ||
            std::ranges::any_of(call.chain->transactions,
                                [](const RunChain::Transaction& open) { return open.depth == 0; }));
}

void RemoveSettledFiles(const RunCall& call, MapRun& map, bool succeeded) {
    // A source may hold the only copy: it stays when a target did not get its data, when its backup failed, and when it
    // is a target itself.
    const bool hasLosses = !succeeded && std::ranges::any_of(map.cards, [](const RunCard& card) {
        return !card.input && (!card.isDone || card.adapterReturn < 0 || card.memory);
    });
    const bool isEarly = MayFailLater(call, map);
    bool isFlushed = false;
    for (const RunCard& card : map.cards) {
        if (!card.IsFile() || card.success == OnSuccess::Keep || !card.isDone) continue;
        if (card.backupFailed || card.isUnread) continue;
        if (card.input ? hasLosses || (!succeeded && card.rollback) || IsTarget(map, card)
                       : !succeeded || card.appends || HasOtherData(map, card))
            continue;
        const std::optional<FileInfo> file = GetFileInfo(Exactly(card.text));
        const bool isEmpty = file && (card.input ? file->size == 0 : card.bytes == 0);
        if (!file || file->isDevice || (card.success != OnSuccess::Delete && !isEmpty)) continue;
        if (!card.input) {
            if (const std::error_code error = RemoveFile(card.text)) map.NoteTrouble(card.text, error.message());
            continue;
        }
        if (!isEarly && !isFlushed) {
            // Before the only other copy of their data goes. First, as it may take a while.
            if (const std::error_code error = Flush(FoldersOf(map, false))) {
                map.NoteTrouble(card.text, error.message());
                continue;
            }
            isFlushed = true;
        }
        if (const char* const reason = WhyItStays(map, card)) {
            TellRemark(card.text + " stays", reason);
        } else if (card.source && isEarly) {
            call.chain->sources.push_back({card.text, *card.source});
        } else if (card.source) {
            RemoveOnceClosed(call, map, {card.text, *card.source});
        }
    }
}

}  // namespace weft::maprun
