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
        return place == DataPlace::File && card.source && !card.source->isDevice && card.shadow.empty() &&
               card.success == OnSuccess::Keep;
    };
    return !map.adapterRun && std::ranges::all_of(map.cards, isLeft) &&
           (!caller || LeavesSources(*call.parent->Call(), *caller));
}

/// To wait for the disk can take as long as the run itself. It is done where a failure of power would otherwise cost
/// somebody more than a file that can be made again:
///  - the old content of a target, which may be gone before the new one is written, or is added to;
///  - the only copy of data that the run, or a map that it called, took from where they were;
///  - what a host such as the Launcher counts as done from now on.
Durable DurabilityOf(const RunCall& call, const RunCard& card, bool isOnlyCopy) {
    const std::optional<FileInfo> old = GetFileInfo(Exactly(card.text));
    return call.host || isOnlyCopy || (old && (old->size != 0 || card.appends)) ? Durable::Yes : Durable::No;
}

/// All new data reach the disk before the first file is put in place: a journal that says "being placed" is believed
/// after a failure of power, and a disk that turns out to be full costs no old target.
bool FlushNewData(const RunCall& call, MapRun& map, RunCard& card, bool isOnlyCopy) {
    if (DurabilityOf(call, card, isOnlyCopy) == Durable::No) return true;
    File file(Exactly(card.shadow), FileMode::Read);
    if (file && file.Flush()) return true;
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

bool PutInPlacePatiently(const RunCall& call, MapRun& map, RunCard& card, bool isOnlyCopy) {
    TellPlacing(call, map, &card, false);
    for (int32_t attempt = 0;; ++attempt) {
        const std::error_code error = card.appends
                                          ? AppendFile(card.text, card.shadow, DurabilityOf(call, card, isOnlyCopy))
                                          : ReplaceFile(card.text, card.shadow, Durable::No);
        if (!error) {
            TellPlacing(call, map, &card, true);
            card.shadow.clear();
            if (card.input) card.source = GetFileInfo(Exactly(card.text));
            return true;
        }
        if (attempt >= card.retry.attempts || !MayWait(call) || !WaitSeconds(&call, card.retry.interval)) {
            const char* const holder = IsLockedByStrangers(card.text) ? ": somebody who may only read it locks it" : "";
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

/// Whether the target that a card does not want has the data of another one.
bool HasOtherData(const MapRun& map, const RunCard& target) {
    return std::ranges::any_of(map.cards, [&target](const RunCard& card) {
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

using Folders = std::set<std::string>;

/// Those in which the run put files, links followed.
Folders FoldersOf(const MapRun& map, bool input) {
    Folders folders;
    for (const RunCard& card : map.cards) {
        if (card.input != input || !card.IsFile() || !card.isDone) continue;
        std::error_code isPlanted;
        const std::string path = FollowLinks(ResolvePath(Exactly(card.text)), isPlanted);
        if (!isPlanted) folders.emplace(SplitPath(std::string_view(path)).folder);
    }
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
    if (!info || info->isDevice || IsSameFile(source, card.backupFile)) return;
    // That a card had no data is worth a backup, too: else the one before would pass for it.
    if (info->size == 0 && (card.appendsBackup || !card.isDone)) return;
    const std::string_view folder = SplitPath(std::string_view(card.backupFile)).folder;
    const std::string copy = card.appendsBackup ? std::string(folder) + "K" + ShadowName(call, map, card, 0) : "";
    std::error_code error = CopyFile(source, copy.empty() ? card.backupFile : copy);
    if (!error && !copy.empty()) error = AppendFile(card.backupFile, copy);
    if (error && !copy.empty()) RemoveFile(copy);
    card.backupFailed = static_cast<bool>(error);
    if (error) map.NoteTrouble(card.backupFile, error.message());
}

bool IsOnlyCopy(const RunCall& call, const MapRun& map) {
    const bool isOnlyCopy = !LeavesSources(call, map);
    return call.chain ? call.chain->tookSources |= isOnlyCopy : isOnlyCopy;
}

/// Which new files take their places, as the run went so far.
class Placement {
  public:
    Placement(const RunCall& call, const MapRun& map, uint16_t code)
        : call_(call), code_(code), succeeded_(Classify(code, map.options.dwFailFlags).succeeded) {}

    bool IsRejected(const RunCard& card) const {
        return card.isOpened && card.IsFile() && (code_ == kMapUserAborted || !IsAccepted(card, succeeded_));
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
};

}  // namespace

uint16_t SecureNewData(const RunCall& call, MapRun& map, uint16_t code) {
    Placement placement(call, map, code);
    const auto isPlaced = [&placement](const RunCard& card) { return placement.IsPlaced(card); };
    for (Clash clash = FindClash(map, isPlaced); clash.first; clash = FindClash(map, isPlaced)) {
        const std::string reason =
            CardName(false, clash.first->number) + " and " + CardName(false, clash.second->number) + " both write it";
        map.NoteTrouble(clash.second->text, reason);
        for (RunCard* const card : {clash.first, clash.second}) {
            card->adapterReturn = kFileNotAccessible;
            card->message = reason;
        }
        placement.Fail(*clash.second);
    }
    const bool isOnlyCopy = IsOnlyCopy(call, map);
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
    if (!placement.Succeeded() || map.hasLostSentData ||
        std::ranges::any_of(map.cards, [&](const RunCard& card) { return !card.input && placement.IsRejected(card); }))
        TellRejecting(call);
    const bool isOnlyCopy = IsOnlyCopy(call, map);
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

bool HasChanged(const MapRun& map, const RunCard& source) {
    if (!source.input || !source.IsFile() || !source.source) return false;
    const FileInfo& before = *source.source;
    const std::optional<FileInfo> now = GetFileInfo(Exactly(source.text));
    const bool isSame = !now || (before.device == now->device && before.number == now->number &&
                                 before.size == now->size && before.modified == now->modified);
    return !isSame && !IsTarget(map, source);
}

/// Whoever has a source open may not have written yet, and what he writes after its removal would be gone. Triggers
/// take what is written later than this patience for new.
static bool WillChange(const RunCall& call, const MapRun& map, const RunCard& source) {
    constexpr std::chrono::milliseconds kStep(1), kPatience(5000);
    for (auto waited = kStep; IsBeingWritten(Exactly(source.text)).value_or(false); waited += kStep) {
        if (waited > kPatience || !MayWait(call)) return true;
        Sleep(kStep);
    }
    return HasChanged(map, source);
}

void RemoveSettledFiles(const RunCall& call, MapRun& map, bool succeeded) {
    // A source may hold the only copy: it stays when a target did not get its data, when its backup failed, and when it
    // is a target itself.
    const bool hasLosses = !succeeded && std::ranges::any_of(map.cards, [](const RunCard& card) {
        return !card.input && (!card.isDone || card.adapterReturn < 0 || card.memory);
    });
    // While adapters wait for the outermost map to succeed, sources may hold the only copy of what they were given.
    const bool isEarly = call.depth != 0 && call.chain &&
                         std::ranges::any_of(call.chain->transactions,
                                             [](const RunChain::Transaction& open) { return open.depth == 0; });
    bool isFlushed = false;
    for (const RunCard& card : map.cards) {
        if (!card.IsFile() || card.success == OnSuccess::Keep || !card.isDone) continue;
        if (card.backupFailed) continue;
        if (card.input ? hasLosses || (!succeeded && card.rollback) || IsTarget(map, card)
                       : !succeeded || card.appends || HasOtherData(map, card))
            continue;
        const std::optional<FileInfo> file = GetFileInfo(Exactly(card.text));
        const bool isEmpty = file && (card.input ? file->size == 0 : card.bytes == 0);
        if (!file || file->isDevice || (card.success != OnSuccess::Delete && !isEmpty)) continue;
        if (card.input && !isEarly && !isFlushed) {
            // Before the only other copy of their data goes. First, as it may take a while.
            if (const std::error_code error = Flush(FoldersOf(map, false))) {
                map.NoteTrouble(card.text, error.message());
                continue;
            }
            isFlushed = true;
        }
        if (card.input && (map.hasLostSentData || map.restarts != 0)) {
            TellRemark(card.text + " stays", WhyItStays(map));
            continue;
        }
        if (HasChanged(map, card) || (card.input && WillChange(call, map, card))) {
            map.NoteTrouble(card.text, "It changed while the map ran, and stays");
            continue;
        }
        if (card.input && isEarly) {
            call.chain->sources.push_back(card.text);
            continue;
        }
        if (const std::error_code error = card.input ? RemoveSource(call, card.text) : RemoveFile(card.text))
            map.NoteTrouble(card.text, error.message());
    }
}

}  // namespace weft::maprun
