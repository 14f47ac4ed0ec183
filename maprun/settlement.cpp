#include "maprun/settlement.h"

#include <algorithm>
#include <vector>

#include "formats/run_codes.h"
#include "host/clock.h"
#include "host/files.h"
#include "maprun/host_calls.h"
#include "maprun/outcome.h"

namespace weft::maprun {
namespace {

/// The error of whichever of the two failed.
std::error_code CopyContent(File& from, File& to) {
    constexpr size_t kPiece = 1024 * 1024;
    std::vector<char> buffer(kPiece);
    while (const size_t got = from.Read(buffer.data(), buffer.size()))
        if (!to.Write(buffer.data(), got)) return to.Error();
    return from.Error();
}

std::error_code PutInPlace(const RunCard& card) {
    if (card.appends && FileExists(card.text)) return AppendFile(card.text, card.shadow);
    return ReplaceFile(card.text, card.shadow);
}

bool PutInPlacePatiently(const RunCall& call, MapRun& map, RunCard& card) {
    TellPlacing(call, map, &card, false);
    for (int32_t attempt = 0;; ++attempt) {
        const std::error_code error = PutInPlace(card);
        if (!error) {
            TellPlacing(call, map, &card, true);
            card.shadow.clear();
            return true;
        }
        if (attempt >= card.retry.attempts || !MayWait(call)) {
            map.NoteTrouble(card.text, error.message() + "; the new data are in " + card.shadow);
            return false;
        }
        Sleep(std::chrono::seconds(card.retry.interval));
    }
}

/// Whether a card's new file counts. A target of its own scope stands for itself, unless it grows over several bursts.
bool IsAccepted(const RunCard& card, bool succeeded) {
    if (!card.isDone || card.adapterReturn < 0) return false;
    const bool standsAlone = card.scope == kScopeCard && !card.input && !card.inBursts;
    return succeeded || !card.rollback || (standsAlone && card.code == kMapCompleted);
}

/// From the new data, wherever they are by now.
void WriteBackup(MapRun& map, RunCard& card) {
    const std::string& source = !card.shadow.empty() && !card.input ? card.shadow : card.text;
    const std::optional<FileInfo> info = GetFileInfo(source);
    if (!info || info->isDevice || info->size == 0 || IsSameFile(source, card.backupFile)) return;
    std::error_code error;
    if (card.appendsBackup) {
        File from(source, FileMode::Read), to(card.backupFile, FileMode::Append);
        error = !from ? from.Error() : !to ? to.Error() : CopyContent(from, to);
    } else {
        error = CopyFile(source, card.backupFile);
    }
    card.backupFailed = static_cast<bool>(error);
    if (error) map.NoteTrouble(card.backupFile, error.message());
}

}  // namespace

std::error_code AppendFile(const PathArg& path, const PathArg& addition) {
    File from(addition, FileMode::Read), to(path, FileMode::ReadWrite, FileLock::Exclusive);
    if (!from) return from.Error();
    if (!to) return to.Error();
    const std::optional<uint64_t> size = to.Size();
    if (!size || !to.Seek(*size)) return to.Error();
    std::error_code error = CopyContent(from, to);
    if (error) to.Truncate(*size);
    if (!to.Close() && !error) error = to.Error();
    if (!error) RemoveExactly(addition);
    return error;
}

uint16_t SettleCards(const RunCall& call, MapRun& map, uint16_t code) {
    bool succeeded = Classify(code, map.options.dwFailFlags).succeeded;
    const auto Settle = [&](RunCard& card) {
        if (!card.isOpened || !card.IsFile()) return;
        const bool isAccepted = code != kMapUserAborted && IsAccepted(card, succeeded);
        const std::optional<FileInfo> shadow = card.shadow.empty() ? std::nullopt : GetFileInfo(card.shadow);
        const bool isWanted = card.success == SuccessAction::Keep ||
                              (card.success == SuccessAction::OnContent && shadow && shadow->size != 0);
        if (shadow && isAccepted && (card.input || isWanted) && !PutInPlacePatiently(call, map, card)) {
            card.adapterReturn = kShadowNotCommitted;
            card.message = Text("AdptShadowRenameFail");
            if (succeeded) code = card.input ? kMapInputAdptFail : kMapOutputAdptFail;
            succeeded = false;  // for the cards that follow, too
        }
        if (!card.input && !isAccepted && card.adapterReturn == 0) card.adapterReturn = -1;
        const bool backsUp = card.backup == RunCard::Backup::Always ||
                             (card.backup == RunCard::Backup::OnError && !(succeeded && code == kMapCompleted));
        if (backsUp) WriteBackup(map, card);
        // What could not be put in place is not lost.
        if (!card.shadow.empty() && card.adapterReturn != kShadowNotCommitted) {
            RemoveExactly(card.shadow);
            card.shadow.clear();
        }
    };
    for (RunCard& card : map.cards)
        if (!card.input) Settle(card);
    for (RunCard& card : map.cards)
        if (card.input) Settle(card);
    return code;
}

void RemoveSettledFiles(const RunCall& call, MapRun& map, bool succeeded) {
    // A source may hold the only copy: it stays when a target did not get its data, when its backup failed, and when it
    // is a target itself.
    const bool hasLosses = !succeeded && std::ranges::any_of(map.cards, [](const RunCard& card) {
        return !card.input && (!card.isDone || card.adapterReturn < 0 || card.memory);
    });
    const auto IsTarget = [&map](const RunCard& source) {
        return std::ranges::any_of(map.cards, [&source](const RunCard& card) {
            return !card.input && card.IsFile() && IsSameFile(card.text, source.text);
        });
    };
    for (const RunCard& card : map.cards) {
        if (!card.IsFile() || card.success == SuccessAction::Keep || !card.isDone) continue;
        if (card.backupFailed) continue;
        if (card.input ? hasLosses || (!succeeded && card.rollback) || IsTarget(card) : !succeeded || card.appends)
            continue;
        const std::optional<FileInfo> file = GetFileInfo(card.text);
        const bool isEmpty = file && (card.input ? file->size == 0 : card.bytes == 0);
        if (!file || file->isDevice || (card.success != SuccessAction::Remove && !isEmpty)) continue;
        const std::error_code error = card.input ? RemoveSource(call, card.text) : RemoveFile(card.text);
        if (error) map.NoteTrouble(card.text, error.message());
    }
}

}  // namespace weft::maprun
