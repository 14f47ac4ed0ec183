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
#include "host/writers_turn.h"
#include "maprun/adapters/open_work.h"
#include "maprun/host_calls.h"
#include "maprun/next_attempt.h"
#include "maprun/outcome.h"
#include "maprun/run_files.h"
#include "maprun/run_names.h"
#include "maprun/source_taking.h"
#include "maprun/target_folders.h"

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
    NoteFullDisk(map, card, file.Error());
    map.NoteTrouble(card.text, file.Error().message());
    card.adapterReturn = kFileNotAccessible;
    card.message = file.Error().message();
    return false;
}

/// What a killed run has left under the name that new data are to have: nobody holds its lock.
void ClearLeftData(const RunCard& card) {
    const std::optional<FileState> there = GetFileState(card.shadowName);
    const File left = there ? File(Exactly(card.shadowName), FileMode::Read, FileLock::Exclusive) : File();
    if (!left || left.State() != GetFileState(card.shadowName)) return;
    TidyAfterAppending(Exactly(card.text));
    RemoveExactly(card.shadowName);
}

/// What is to be moved or copied needs a name. The folder may have been made anew meanwhile, on another disk.
std::error_code NameNewData(const RunCall& call, const MapRun& map, RunCard& card) {
    const auto giveName = [&](const File& data) {
        card.named = File(data.Path(), FileMode::Read, FileLock::Shared);
        std::error_code error = data.GiveName(card.shadowName);
        if (error != std::errc::file_exists) return error;
        ClearLeftData(card);
        error = data.GiveName(card.shadowName);
        if (error != std::errc::file_exists) return error;
        card.shadowName.clear();  // another run is about to put its data there
        ChooseShadowName(call, map, card);
        return data.GiveName(card.shadowName);
    };
    std::error_code error = giveName(card.held);
    if (error == std::errc::cross_device_link) {
        const std::string_view folder = SplitPath(std::string_view(card.text)).folder;
        File copy = File::CreateNameless(folder, Exactly(card.text));
        if (!copy || !card.held.Seek(0)) return copy ? card.held.Error() : copy.Error();
        error = CopyContent(card.held, copy);
        if (!error && !copy.Flush()) error = copy.Error();
        if (!error) error = giveName(copy);
    }
    if (error) return error;
    card.shadow = card.shadowName;
    card.held.Close();  // who finds it in its place shall see no writer
    return {};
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
        if (!card.input && card.held)
            if (const std::error_code error = NameNewData(call, map, card)) return error;
        if (card.appends)
            return AppendFile(card.text, card.shadow, DurabilityOf(call, card.text, true, isOnlyCopy), card.recordEnd);
        const bool isOther = card.input && HasChanged(card);
        return isOther ? make_error_code(kHasChanged) : ReplaceFile(card.text, card.shadow, Durable::No);
    };
    for (int32_t attempt = 0;; ++attempt) {
        const std::error_code error = place();
        if (!error) {
            card.named.Close();
            TellPlacing(call, map, &card, true);
            TellPlaced(call, card.text);
            card.shadow.clear();
            map.sent.isStored |= card.appends;  // all others are replaced
            if (card.input) card.source = GetFileState(card.text);
            TellOfData(call.parent, card.text, &map, card.number);
            return true;
        }
        const std::string why = card.text + ": " + error.message();
        if (attempt >= card.retry.attempts || !WaitToRetry(std::chrono::seconds(card.retry.interval), why)) {
            const bool isLocked = error == std::errc::operation_would_block && IsLockedByStrangers(card.text);
            const char* const holder = isLocked ? ": somebody who may only read it locks it" : "";
            const std::string kept = !card.input && card.held ? "" : "; the new data are in " + card.shadow;
            map.NoteTrouble(card.text, error.message() + holder + kept);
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

bool HasNewData(const RunCard& card) {
    const std::optional<FileInfo> shadow = GetFileInfo(Exactly(card.shadow));
    return !shadow || shadow->size != 0;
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
            if (isPlaced(first) && HasNewData(first) && IsOneTarget(first.text, targets[i].text))
                return {&first, &targets[i]};
    }
    return {};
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

/// From the new data, wherever they are by now.
void WriteBackup(const RunCall& call, MapRun& map, RunCard& card) {
    if (card.code == kMapOpenOutputFailed) return;  // there are none
    const std::string& source = !card.shadow.empty() && !card.input ? card.shadow : card.Path();
    const std::optional<FileInfo> info = GetFileInfo(source);
    if (!info || info->isDevice || IsSameFile(source, Exactly(card.backupFile))) return;
    // That a card had no data is worth a backup, too: else the one before would pass for it.
    if (info->size == 0 && (card.appendsBackup || !card.isDone)) return;
    const std::string_view folder = SplitPath(std::string_view(card.backupFile)).folder;
    const std::string copy = card.appendsBackup ? std::string(folder) + "K" + ShadowName(call, map, card, 0) : "";
    std::error_code error = CopyFile(source, copy.empty() ? card.backupFile : copy);
    if (!error && !copy.empty()) error = AppendFile(card.backupFile, copy, Durable::Yes, card.recordEnd);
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

/// Whether files or messages on servers go with the run. Those of called maps do when the outermost one is over.
bool TakesFromServers(const RunCall& call, const MapRun& map) {
    const auto isOnServer = [](uint16_t adapter) { return !AdptTestCondition(adapter, AdapterAbility::AsksDatabases); };
    const auto isTaken = [&](const RunCard& card) {
        return card.input && PlaceOfData(card.adapter) == DataPlace::Adapter && card.success != OnSuccess::Keep &&
               isOnServer(card.adapter);
    };
    const auto isTakenByRule = [&](const RunChain::Transaction& open) {
        return open.work->IsSource() && isOnServer(open.work->Adapter());
    };
    return call.depth == 0 && (std::ranges::any_of(map.cards, isTaken) ||
                               (call.chain && std::ranges::any_of(call.chain->transactions, isTakenByRule)));
}

/// Completes what killed runs have made of sources that are gone from their servers. The first target that got some:
/// nobody has seen them yet, so they are not replaced at once.
RunCard* CompleteLeftRuns(MapRun& map) {
    const auto isTarget = [](const RunCard& card) { return !card.input && card.isOpened && card.IsFile(); };
    for (const RunCard& other : map.cards) {
        if (!isTarget(other)) continue;
        for (const std::string& path : SettleLeftRunsBefore(other.text))
            for (RunCard& card : map.cards)
                if (isTarget(card) && IsSameFile(Exactly(card.text), Exactly(path))) return &card;
    }
    return nullptr;
}

/// That of its host, in place of a note.
bool KeepsJournal(const RunCall& call) {
    return call.host && call.host->bKeepsJournal;
}

/// Which new files take their places, as the run went so far.
class Placement {
  public:
    Placement(const RunCall& call, const MapRun& map, uint16_t code)
        : call_(call),
          code_(code),
          succeeded_(Classify(code, map.options.dwFailFlags).succeeded),
          isUndone_(code == kMapUserAborted || map.StoresNothing() ||
                    std::ranges::any_of(map.cards, &RunCard::isUnread)) {}

    bool IsRejected(const RunCard& card) const {
        return card.isOpened && card.IsFile() && (isUndone_ || !IsAccepted(card, succeeded_));
    }
    bool IsPlaced(const RunCard& card) const {
        if (!card.isOpened || !card.IsFile() || card.shadow.empty() || IsRejected(card)) return false;
        // When the new data are gone, somebody has taken them: the run will fail.
        return card.input || card.success == OnSuccess::Keep ||
               (card.success == OnSuccess::WithContent && HasNewData(card));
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

void NoteStoredBursts(const RunCall& call, MapRun& map) {
    if (map.note || KeepsJournal(call)) return;
    const auto isStored = [](const RunCard& card) {
        return !card.input && PlaceOfData(card.adapter) == DataPlace::Adapter && card.scope != CardScope::Map;
    };
    const auto isStoredByRule = [](const RunChain::Transaction& open) {
        return !open.work->IsSource() && open.work->Scope() != CardScope::Map;
    };
    if (map.sent.isStored || std::ranges::any_of(map.cards, isStored) ||
        (call.chain && std::ranges::any_of(call.chain->transactions, isStoredByRule)))
        map.note = std::make_shared<RunNote>(TakenSources(call, map), std::vector<RunNote::Target>());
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
    const bool takesFromServers = TakesFromServers(call, map);
    if (RunCard* const completed = takesFromServers ? CompleteLeftRuns(map) : nullptr) {
        completed->adapterReturn = kFileNotAccessible;
        completed->message = "A run that was killed is completed in it now. Sources that it had not deleted come again";
        map.NoteTrouble(completed->text, completed->message);
        placement.Fail(*completed);
    }
    const bool isOnlyCopy = MakesOnlyCopy(call, map);
    const std::vector<std::string> taken = TakenSources(call, map);
    std::vector<RunNote::Target> targets;
    for (RunCard& card : map.cards) {
        if (isPlaced(card) && !FlushNewData(call, map, card, isOnlyCopy)) placement.Fail(card);
        if (!isPlaced(card)) continue;
        // Nobody notes what can be made again: the next run that puts some there finds what is left of it.
        if (taken.empty() && !isOnlyCopy && card.held) card.shadowName = NameForAdding(card.text, ".new.tmp");
        ChooseShadowName(call, map, card);
        targets.push_back({card.text, card.shadowName, card.appends});
    }
    const bool hasJournal = KeepsJournal(call);
    // Of a run without files to take its host keeps no journal.
    const bool isBesideTarget = taken.empty() && takesFromServers && !targets.empty();
    if (placement.Succeeded() && (!hasJournal || isBesideTarget)) {
        if (!map.note) map.note = std::make_shared<RunNote>();
        // That of bursts goes on: without it, they would be stored again.
        map.note->Add(isBesideTarget ? std::vector{NameAside(targets[0].path)} : taken, targets);
        map.note->Tell(map.sent.isStored ? RunNote::State::Sending : RunNote::State::Begun);
    }
    // Else the data get their name only for the moment in which they are put in place.
    const bool isNoted = hasJournal || map.adapterRun || !taken.empty();
    for (RunCard& card : map.cards) {
        const bool isWanted = (isPlaced(card) && isNoted) || card.backup != RunCard::Backup::None;
        if (card.input || !card.held || !isWanted) continue;
        ChooseShadowName(call, map, card);
        const std::error_code error = NameNewData(call, map, card);
        if (!error) continue;
        map.NoteTrouble(card.text, error.message());
        card.adapterReturn = kFileNotAccessible;
        card.message = error.message();
        placement.Fail(card);
    }
    return placement.Code();
}

uint16_t SettleCards(const RunCall& call, MapRun& map, uint16_t code) {
    Placement placement(call, map, code);
    const auto isRejected = [&](const RunCard& card) {
        return card.input ? card.success != OnSuccess::Keep && WhyItStays(map, card) : placement.IsRejected(card);
    };
    if (!placement.Succeeded() || map.sent.isLost || std::ranges::any_of(map.cards, isRejected)) TellRejecting(call);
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
        if (backsUp && !map.IsVoid()) WriteBackup(call, map, card);
        // What could not be put in place is not lost.
        if (!card.shadow.empty() && card.adapterReturn != kShadowNotCommitted) {
            RemoveExactly(card.shadow);
            card.shadow.clear();
        }
        card.held.Close();
        card.named.Close();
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
        const std::error_code error = Flush(folders);
        if (error) map.NoteTrouble(map.folder, error.message());
        map.hasFlushed = !input && isOnlyCopy && !error;
    };
    // Sources that rules changed come first: a number that one of them counts may be lost, but is never given twice.
    settleAll(true);
    settleAll(false);
    return placement.Code();
}

void RemoveUnwantedTargets(MapRun& map) {
    for (const RunCard& card : map.cards) {
        if (card.input || !card.IsFile() || card.success == OnSuccess::Keep || !card.isDone) continue;
        const std::optional<FileInfo> file = GetFileInfo(Exactly(card.text));
        const bool isUnwanted = file && !file->isDevice && (card.success == OnSuccess::Delete || card.bytes == 0);
        if (!isUnwanted || card.appends || card.backupFailed || HasOtherData(map, card)) continue;
        if (const std::error_code error = RemoveFile(card.text)) map.NoteTrouble(card.text, error.message());
    }
}

}  // namespace weft::maprun
