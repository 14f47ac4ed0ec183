#include "maprun/card_backup.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "formats/run_codes.h"
#include "host/append_file.h"

namespace weft::maprun {
namespace {

std::error_code Copy(CardFile& data, File& file) {
    constexpr uint64_t kPiece = 64 * 1024;
    const uint64_t size = data.Size();
    std::vector<char> piece(std::min(size, kPiece));
    for (uint64_t at = 0; at < size; at += piece.size()) {
        const size_t wanted = std::min<uint64_t>(piece.size(), size - at);
        if (data.Read(at, piece.data(), wanted) != wanted) return make_error_code(std::errc::io_error);
        if (!file.Write(piece.data(), wanted)) return file.Error();
    }
    return {};
}

/// Whether a source may be gone where it was, whatever becomes of the run.
bool GivesOnce(const MapRun& map, const RunCard& source) {
    if (AdptTestCondition(source.adapter, AdapterAbility::AsksDatabases)) return false;
    const uint16_t choices = AdptGetFlags(source.adapter, AdapterChoice::SourceOnFailure);
    return map.InfoOf(source).bSourceEvent || !source.rollback || !(choices & OnFailure::RollBack);
}

/// Whether a target loses what earlier bursts have made: its card may say that a failure changes nothing.
bool IsUndone(const MapRun& map, uint16_t code) {
    return code == kMapUserAborted || map.StoresNothing() || std::ranges::any_of(map.cards, [](const RunCard& card) {
               return card.input ? card.isUnread : card.rollback;
           });
}

/// A burst that went well, unless all that was made of it has arrived: a later one may still undo it.
void KeepUntilStored(MapRun& map, RunCard& source, CardFile& data) {
    const auto isStored = [](const RunCard& card) { return card.input || card.isSent; };
    const bool isWanted = source.backup == RunCard::Backup::OnError && GivesOnce(map, source);
    if (!isWanted || std::ranges::all_of(map.cards, isStored)) return;
    if (!source.unstored) source.unstored = NamelessFile();
    const std::error_code error = source.unstored ? Copy(data, source.unstored) : source.unstored.Error();
    source.backupFailed |= static_cast<bool>(error);
    if (error) map.NoteTrouble(source.backupFile, error.message());
}

std::error_code Add(CardFile& data, const std::string& path, std::string_view recordEnd) {
    File file(path, FileMode::Append);
    if (!file) return file.Error();
    const uint64_t before = file.Size().value_or(0);
    const std::string_view end = LackingEnd(file, recordEnd);
    std::error_code error = end.empty() || file.Write(end) ? Copy(data, file) : file.Error();
    if (error) file.Truncate(before);
    if (!file.Close() && !error) error = file.Error();
    return error;
}

std::error_code Replace(CardFile& data, const std::string& path) {
    FileReplacement replacement(path);
    if (!replacement.Content()) return replacement.Commit();
    const std::error_code error = Copy(data, replacement.Content());
    return error ? error : replacement.Commit();
}

}  // namespace

void BackUpData(MapRun& map, RunCard& card, CardFile& data, bool isWrong) {
    const bool isWanted =
        card.backup == RunCard::Backup::Always || (card.backup == RunCard::Backup::OnError && isWrong);
    if (!isWanted) return;
    const bool appends = card.appendsBackup || std::exchange(card.isBackedUp, true);
    const std::error_code error = appends ? Add(data, card.backupFile, card.recordEnd) : Replace(data, card.backupFile);
    card.backupFailed |= static_cast<bool>(error);
    if (error) map.NoteTrouble(card.backupFile, error.message());
}

void BackUpUnstored(MapRun& map, RunCard& card, CardFile& data, uint16_t code, bool isOver) {
    if (File earlier = std::exchange(card.unstored, {}); earlier && IsUndone(map, code) && earlier.Seek(0)) {
        DiskFile unstored(std::move(earlier));
        BackUpData(map, card, unstored, true);
    }
    while (isOver && card.backup != RunCard::Backup::None && data.FetchRest()) BackUpData(map, card, data, true);
}

uint16_t SettleWithBackup(MapRun& map, RunCard& card, CardFile& data, bool isNew, uint16_t code,
                          const std::function<uint16_t()>& settle) {
    // Without bursts, the data of a source are still there when the whole run fails.
    const bool isOnce = card.input && !map.hasBursts;
    const bool isDue = data.Size() != 0 && (isOnce ? !card.isBackedUp : isNew);
    const bool isWrong = code != 0 || map.hasWarned;
    // An adapter that commits may remove what it got; one that cannot send what it was given has failed.
    if (isDue && card.input) BackUpData(map, card, data, isWrong);
    if (isDue && card.input && map.hasBursts && !isWrong) KeepUntilStored(map, card, data);
    const uint16_t failure = settle();
    if (isDue && !card.input) BackUpData(map, card, data, isWrong || failure != 0);
    return failure;
}

}  // namespace weft::maprun
