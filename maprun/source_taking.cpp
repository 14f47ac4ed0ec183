/*
 * Claims the input files that a run uses up, under other names, and deletes them in a later step.
 * TakeSources decides for each card through IsDoneWith and WhyItStays, and turns the run's code
 * into a failure when nothing may be stored after all. RemoveSources asks the same two questions
 * again before it deletes, since the answers can change in between. Sources of called maps whose
 * data may still be lost wait in the chain's list until the outermost run takes them;
 * RemoveSourcesOfChain deletes those.
 */
#include "maprun/source_taking.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <utility>

#include "formats/run_codes.h"
#include "host/clock.h"
#include "host/remarks.h"
#include "maprun/card_opening.h"
#include "maprun/host_calls.h"
#include "maprun/outcome.h"
#include "maprun/target_folders.h"

namespace weft::maprun {
namespace {

constexpr const char* kSentInVain = "not all that was sent has arrived";

bool IsTarget(const MapRun& map, const RunCard& source) {
    return std::ranges::any_of(map.cards, [&source](const RunCard& card) {
        return !card.input && card.IsFile() && IsSameFile(Exactly(card.text), Exactly(source.text));
    });
}

/// Whether data of a called map may still be lost after it: its caller has them in memory, or adapters wait for the
/// outermost map to succeed.
bool MayFailLater(const RunCall& call, const MapRun& map) {
    const auto isInMemory = [](const RunCard& card) {
        return !card.input && PlaceOfData(card.adapter) == DataPlace::Memory;
    };
    return call.depth != 0 && call.chain &&
           (std::ranges::any_of(map.cards, isInMemory) ||
            std::ranges::any_of(call.chain->transactions,
                                [](const RunChain::Transaction& open) { return open.depth == 0; }));
}

/// Whether the run is done with a source, as it went so far. It may hold the only copy: it stays when a target did not
/// get its data, when its backup failed, and when it is a target itself.
bool IsDoneWith(const MapRun& map, const RunCard& source, bool succeeded) {
    if (!source.followed || source.backupFailed || source.isUnread || map.StoresNothing()) return false;
    const bool isEmpty = source.followed->State().size == 0;
    // With WithContent a source of 12 bytes stays and one of 0 bytes may go; with Delete the size
    // does not matter.
    if (source.success != OnSuccess::Delete && !(source.success == OnSuccess::WithContent && isEmpty)) return false;
    const bool hasLosses = !succeeded && std::ranges::any_of(map.cards, [](const RunCard& card) {
        return !card.input && (!card.isDone || card.adapterReturn < 0 || card.memory);
    });
    if (hasLosses || (!succeeded && source.rollback)) return false;
    // Whether it is a target counts only until it is taken. Afterwards a new file may stand at its
    // old path, and that must not keep the taken one from being removed.
    return source.followed->IsTaken() || !IsTarget(map, source);
}

/// Whoever only opens it for a moment is waited for.
std::error_code TakeOnceClosed(const RunCall& call, SourceFile& source, const SourceFile::TakesName& takesName) {
    constexpr std::chrono::milliseconds kStep(1), kPatience(5000);
    std::error_code error = source.Take(takesName);
    // Only sleeps count towards the patience: after the first try there are at most 5000 more, 1
    // ms apart. A source that was really written is not tried again.
    for (auto waited = kStep; error == kHasChanged && !source.WasWritten() && waited <= kPatience; waited += kStep) {
        if (!MayWait(call)) break;
        Sleep(kStep);
        error = source.Take(takesName);
    }
    return error;
}

class Taking {
  public:
    Taking(RunCall& call, MapRun& map) : call_(call), map_(map) {
        // TakeSources also uses the chain without a test for null, so this object has to exist
        // before its loop.
        if (!call_.chain) call_.chain = std::make_shared<RunChain>();
    }

    void Take(SourceFile& source, const SourceFile::TakesName& takesName = {}) {
        const std::error_code error = TakeOnceClosed(call_, source, takesName);
        std::vector<FileState>& taken = call_.chain->taken;
        const auto isSame = [&source](const FileState& other) { return other.IsSameFile(source.State()); };
        if (!error) {
            // A later card or map of the chain may find the same file gone; this entry shows that
            // the chain took it itself, which is no loss.
            taken.push_back(source.State());
        } else if (error == kHasChanged) {
            Refuse(source);
        } else if (error != std::errc::no_such_file_or_directory) {
            map_.NoteTrouble(source.Path(), error.message());  // it stays
        } else if (std::ranges::none_of(taken, isSame)) {
            map_.NoteTrouble(source.Path(), "Somebody else has taken it. Nothing was stored" + Sent());
            // Written outranks Lost: it is not overwritten here, while Refuse replaces whatever
            // was there.
            if (map_.sources == Sources::Right) map_.sources = Sources::Lost;
        }
    }
    /// As somebody writes it.
    void Refuse(const SourceFile& source) {
        map_.NoteTrouble(source.Path(), "Somebody writes it. Nothing was stored" + Sent());
        map_.sources = Sources::Written;
    }

  private:
    std::string Sent() const { return map_.sent.isStored ? " but what rules have sent" : ""; }

    RunCall& call_;
    MapRun& map_;
};

void Remove(const RunCall& call, MapRun& map, SourceFile& source) {
    const std::string own = OwnPathOf(source.Path());
    if (const std::error_code error = RemoveSource(call, source)) map.NoteTrouble(own, error.message());
}

}  // namespace

// Null when nothing holds the source back; otherwise the first reason that applies.
const char* WhyItStays(const MapRun& map, const RunCard& source) {
    if (map.sent.isLost) return kSentInVain;
    if (map.bursts.restarts != 0) return "a burst of it failed";
    return source.hasInvalid ? "the map went on without what is not valid in it" : nullptr;
}

std::vector<std::string> SettleLeftRunsBefore(const std::string& source) {
    constexpr int64_t kPause = kNanosecondsPerSecond;
    static std::mutex lock;
    static std::map<std::string, int64_t> times;
    const std::string folder(SplitPath(std::string_view(source)).folder);
    {
        // Many files of a folder are no reason to look through all of them for each.
        const std::lock_guard guard(lock);
        // A folder searched at 10.0 s is skipped at 10.4 s if the source exists, and searched
        // again from 11.0 s on. A missing source always leads to a search, as a killed run may
        // have taken it.
        const int64_t now = SteadyNanoseconds(), lately = now - kPause;
        std::erase_if(times, [lately](const auto& looked) { return looked.second <= lately; });
        if (times.contains(folder) && FileExists(Exactly(source))) return {};
        // Noted before the search, which runs outside the lock: other threads neither wait for it
        // nor repeat it.
        times[folder] = now;
    }
    return SettleLeftRuns(folder);
}

uint16_t TakeSources(RunCall& call, MapRun& map, uint16_t code, bool isOver) {
    if (code == kMapUserAborted || map.StoresNothing()) return code;
    const bool succeeded = Classify(code, map.options.dwFailFlags).succeeded;
    const bool isEarly = MayFailLater(call, map);
    Taking taking(call, map);
    for (RunCard& card : map.cards) {
        if (!card.followed) continue;
        SourceFile& source = *card.followed;
        // While the run goes on, a card need not be done for its source to be taken.
        const bool goes = (card.isDone || !isOver) && IsDoneWith(map, card, succeeded) && !WhyItStays(map, card);
        if (goes && !isEarly) {
            taking.Take(source, NamesTakenBy(call, map, card));
        } else if (source.WasWritten() || (FailsForWriters(map) && source.HasWriter())) {
            taking.Refuse(source);
        }
        card.isWritten = map.IsVoid() && !source.IsTaken() && (source.WasWritten() || source.HasWriter());
        // Only after the questions about writers above, which could otherwise meet one that was
        // let in here.
        if (!source.IsTaken() && isOver) source.LetOthersWrite();
        // Asked anew, as an earlier card of this loop may have been refused.
        if (goes && isEarly && isOver && !map.StoresNothing()) call.chain->sources.push_back(card.followed);
    }
    if (call.depth == 0 && isOver && succeeded && !map.sent.isLost)
        for (const std::shared_ptr<SourceFile>& source : call.chain->sources) taking.Take(*source);
    // This was false on entry, so something above has changed it. Sources of the cards then go
    // back, and the run fails whatever its code was.
    if (!map.StoresNothing()) return code;
    for (const RunCard& card : map.cards) {
        if (!card.followed) continue;
        const std::string taken = card.followed->Path();
        if (card.followed->GiveBack()) map.NoteTrouble(card.text, "It is called " + taken + " now");
    }
    return kMapInputAdptFail;
}

std::vector<std::string> TakenSources(const RunCall& call, const MapRun& map) {
    std::vector<std::string> taken;
    // A path that differs from the file's own one is the mark of a taken source.
    const auto add = [&taken](const std::shared_ptr<SourceFile>& source) {
        if (source && OwnPathOf(source->Path()) != source->Path()) taken.push_back(source->Path());
    };
    for (const RunCard& card : map.cards) add(card.followed);
    if (call.depth == 0 && call.chain) std::ranges::for_each(call.chain->sources, add);
    return taken;
}

void RemoveSources(const RunCall& call, MapRun& map, bool succeeded) {
    for (const RunCard& card : map.cards) {
        // IsDoneWith also rules out cards without a followed source, which the lines below rely
        // on.
        if (!card.isDone || !IsDoneWith(map, card, succeeded)) continue;
        if (const char* const reason = WhyItStays(map, card)) {
            TellRemark(card.text + " stays", reason);
            continue;
        }
        if (!card.followed->IsTaken()) continue;
        // Before the only other copy of their data goes. First, as it may take a while.
        const std::error_code error = map.hasFlushed ? std::error_code() : Flush(FoldersOf(map, false));
        map.hasFlushed = !error;
        if (error) {
            map.NoteTrouble(card.text, error.message());
        } else {
            Remove(call, map, *card.followed);
        }
    }
}

void RemoveSourcesOfChain(const RunCall& call, MapRun& map, const RunChain& chain) {
    for (const std::shared_ptr<SourceFile>& source : chain.sources) {
        if (map.sent.isLost) {
            TellRemark(OwnPathOf(source->Path()) + " stays", kSentInVain);
        } else if (source->IsTaken()) {
            Remove(call, map, *source);
        }
    }
}

}  // namespace weft::maprun
