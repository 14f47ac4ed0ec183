/*
 * Translates cards between the CARDINFO that runs use and the WatchedCard that system files hold,
 * and looks for two kinds of trouble in watches. WatchOfMap builds a definition from a map's cards
 * by way of WatchedCardOf. Apply goes the other way, over a CARDINFO that must still hold the
 * map's own card, because the database number and whatever a WatchedCard lacks come from there.
 * Both directions share kBackupFlags, so a new backup bit needs one row. FindOpenName and
 * WhyWatchesClash change nothing and return an empty text when there is nothing to report.
 */
#include "formats/watched_cards.h"

#include <algorithm>

#include "formats/adapters.h"
#include "formats/database_key.h"
#include "host/paths.h"
#include "host/texts.h"
#include "host/wildcards.h"

namespace weft {
namespace {

void SetFlag(CARDINFO& info, uint8_t flag, bool isSet) {
    info.byFlag = static_cast<uint8_t>(isSet ? info.byFlag | flag : info.byFlag & ~flag);
}

template <size_t size>
bool PutText(char (&field)[size], std::string_view text) {
    return CopyText(field, size, text) == text.size();
}

bool AsksDatabases(uint16_t adapter) {
    return AdptTestCondition(adapter, AdapterAbility::AsksDatabases);
}

// Append ends up as Keep here, so WatchedCardOf has to read it from the same action separately.
AfterSuccess AfterSuccessOf(uint16_t action) {
    if (action == OnSuccess::Delete) return AfterSuccess::Delete;
    return action == OnSuccess::WithContent ? AfterSuccess::DeleteIfEmpty : AfterSuccess::Keep;
}
// Appending and deleting share one action. A file that does both gets the delete action, and its
// appending survives in the flag that Apply sets; with any other adapter appending wins and
// afterSuccess is dropped.
uint16_t ActionOf(const WatchedCard& card) {
    // A file has a flag besides, and may be appended to only when there is something.
    if (card.appends && (!IsFileAdapter(card.adapter) || card.afterSuccess == AfterSuccess::Keep))
        return OnSuccess::Append;
    // The enumerators serve as bit positions: Keep 0 gives 1, Delete 1 gives 2, DeleteIfEmpty 2
    // gives 4. Renumbering AfterSuccess would change the action.
    return static_cast<uint16_t>(1u << static_cast<unsigned>(card.afterSuccess));
}

// Pairs a field of CARDINFO with its bit. Where isInverted is set they are opposites: a nonzero
// bMapDirectory means that kBackupOwnFolder is clear.
struct BackupFlag {
    int32_t CARDINFO::*field;
    uint16_t flag;
    bool isInverted = false;
};
constexpr BackupFlag kBackupFlags[] = {
    {&CARDINFO::bBackupSwitch, kBackupOn},      {&CARDINFO::bBackupAlways, kBackupAlways},
    {&CARDINFO::bAppendBackup, kBackupAppends}, {&CARDINFO::bMapDirectory, kBackupOwnFolder, true},
    {&CARDINFO::bUniqueBackup, kBackupUnique},
};

/// The number that the map's card has, and the file's text behind it.
std::string DatabaseText(std::string_view text, const CARDINFO& ofMap) {
    TakeDatabaseKey(text);  // older files have that of an earlier build
    std::string_view before = TextView(ofMap.szFileName);
    // The number is taken off a local view, so the text in ofMap keeps it. Without a number there,
    // the card's text goes out bare.
    const std::optional<DatabaseKey> key = AsksDatabases(ofMap.wIOType) ? TakeDatabaseKey(before) : std::nullopt;
    if (!key) return std::string(text);
    return text.empty() ? WriteDatabaseKey(*key) : WriteDatabaseKey(*key) + ' ' + std::string(text);
}

std::string MarksText(const WatchDefinition& watch) {
    return watch.pendingHigh == 0 && watch.pendingLow == 0
               ? "no \"pause at\""
               : FormatTemplate("\"pause at %d %d\"", watch.pendingHigh, watch.pendingLow);
}

}  // namespace

std::string NameOfWatch(std::string_view map) {
    constexpr size_t kLongest = 33;
    return std::string(CutText(SplitPath(map).base, kLongest));
}

WatchDefinition WatchOfMap(const std::string& path, std::span<const CARDINFO> cards, const EXEOPTS& options) {
    WatchDefinition watch{.map = path, .component = NameOfWatch(path), .options = options};
    watch.options.nWorkFileType = WORK_FILES_UNIQUE;
    watch.options.bDeleteWorkFiles = 1;
    // The order is kept, so inputs come first only if they do in `cards`.
    for (const CARDINFO& card : cards) watch.cards.push_back(WatchedCardOf(card));
    return watch;
}

WatchedCard WatchedCardOf(const CARDINFO& ofMap) {
    std::string_view text = TextView(ofMap.szFileName);
    if (AsksDatabases(ofMap.wIOType)) TakeDatabaseKey(text);
    // A retry count of 0 stands for a switch that is off, while the interval is kept even then.
    WatchedCard card{.isInput = (ofMap.byFlag & CARD_INPUT) != 0,
                     .adapter = ofMap.wIOType,
                     .text = std::string(text),
                     .triggers = ofMap.bSourceEvent != 0,
                     .reusesWorkFile = (ofMap.byFlag & CARD_REUSE_WORK_FILE) != 0,
                     .rollback = ofMap.bRollBackOnFailure != 0,
                     .afterSuccess = AfterSuccessOf(ofMap.wMapSuccessAction),
                     .retryCount = ofMap.bRetrySwitch ? ofMap.wRetryAttempts : 0u,
                     .retryInterval = ofMap.wRetryInterval,
                     .fetchUnit = ofMap.dwFetchUnit,
                     .inBursts = !ofMap.bIntegralMode,
                     .heedsWarnings = !ofMap.bIgnoreAdapterWarnings,
                     .scope = static_cast<int16_t>(ofMap.wScope),
                     .backup = std::string(TextView(ofMap.szBackupFile)),
                     .verification = ofMap.byDocVer,
                     .metaData = std::string(TextView(ofMap.szMetaDataLocation))};
    // Either sign is enough, since a file that is also deleted on success carries only the flag.
    // An input never appends, whatever its fields say.
    card.appends =
        !card.isInput && ((ofMap.byFlag & CARD_APPEND_TO_TARGET) || ofMap.wMapSuccessAction == OnSuccess::Append);
    for (const BackupFlag& each : kBackupFlags)
        if ((ofMap.*each.field != 0) != each.isInverted) card.backupFlags |= each.flag;
    return card;
}

bool Apply(const WatchedCard& card, CARDINFO& info) {
    // This must come before anything is written to info: DatabaseText reads the old adapter and
    // the old file name, which are both overwritten below.
    const std::string text = AsksDatabases(card.adapter) ? DatabaseText(card.text, info) : card.text;
    info.wIOType = card.adapter;
    // Only these two flags change; whether the card is an input stays as info has it.
    SetFlag(info, CARD_REUSE_WORK_FILE, card.reusesWorkFile);
    SetFlag(info, CARD_APPEND_TO_TARGET, card.appends && IsFileAdapter(card.adapter));
    info.bSourceEvent = card.triggers;
    info.wMapSuccessAction = ActionOf(card);
    info.bRollBackOnFailure = card.rollback;
    info.bRetrySwitch = card.retryCount != 0;
    // Limited before the cast, which would otherwise wrap: 70000 becomes 65535 and not 4464.
    info.wRetryAttempts = static_cast<uint16_t>(std::min(card.retryCount, uint32_t{UINT16_MAX}));
    info.wRetryInterval = static_cast<uint16_t>(std::min(card.retryInterval, uint32_t{UINT16_MAX}));
    info.bIntegralMode = !card.inBursts;
    info.dwFetchUnit = card.fetchUnit;
    info.bIgnoreAdapterWarnings = !card.heedsWarnings;
    info.wScope = static_cast<uint16_t>(card.scope);
    info.byDocVer = card.verification;
    for (const BackupFlag& each : kBackupFlags)
        info.*each.field = ((card.backupFlags & each.flag) != 0) != each.isInverted;
    bool fits = PutText(info.szFileName, text);
    // With &= the later texts are still copied after one that did not fit, so on false info is
    // nevertheless filled in completely.
    fits &= PutText(info.szBackupFile, card.backup);
    // Files of earlier versions have none.
    if (!card.metaData.empty()) fits &= PutText(info.szMetaDataLocation, card.metaData);
    return fits;
}

std::string FindOpenName(const WatchDefinition& watch) {
    // A file source yields a name only if its pattern has a wildcard; another adapter does unless
    // it is one that starts unnamed.
    const auto tellsName = [](const WatchedCard& card) {
        if (!card.triggers) return false;
        if (IsFileAdapter(card.adapter)) return card.text.find_first_of("*?") != card.text.npos;
        return !AdptTestCondition(card.adapter, AdapterAbility::StartsUnnamed);
    };
    // One such source settles it for the whole watch.
    if (std::ranges::any_of(watch.cards, tellsName)) return {};
    const auto isOpen = [](std::string_view name) { return name.find('*') != name.npos; };
    for (const WatchedCard& card : watch.cards) {
        // In commands of programs, and in what databases are asked, it has a meaning of its own.
        const bool isName =
            IsFileAdapter(card.adapter) || (AdptTestCondition(card.adapter, AdapterAbility::SharesTarget) &&
                                            !AdptTestCondition(card.adapter, AdapterAbility::RunsPrograms));
        if (!card.isInput && isName && isOpen(card.text)) return card.text;
        // Backups count for inputs as well as outputs, but only while switched on.
        if (card.backupFlags & kBackupOn && isOpen(card.backup)) return card.backup;
    }
    const std::string_view audit = TextView(watch.options.szAuditDir);
    return watch.options.bAuditOn && isOpen(audit) ? std::string(audit) : std::string();
}

std::string WhyWatchesClash(const WatchDefinition& a, const WatchDefinition& b) {
    // Equal marks pause a folder for both watches alike, so overlapping patterns do no harm then.
    if (a.pendingHigh == b.pendingHigh && a.pendingLow == b.pendingLow) return {};
    // A relative path counts from the folder of its own watch's map, so the same text in two
    // watches may mean different places.
    const auto pathOf = [](const WatchDefinition& watch, const WatchedCard& card) {
        return AbsolutePath(card.text, SplitPath(std::string_view(watch.map)).folder);
    };
    const auto areFiles = [](const WatchedCard& card) { return card.triggers && IsFileAdapter(card.adapter); };
    for (const WatchedCard& first : a.cards) {
        for (const WatchedCard& second : b.cards) {
            if (!areFiles(first) || !areFiles(second)) continue;
            const std::string here = pathOf(a, first), there = pathOf(b, second);
            const auto one = SplitPath(std::string_view(here)), other = SplitPath(std::string_view(there));
            if (ResolvePath(one.folder) != ResolvePath(other.folder) || !DoPatternsMeet(one.Name(), other.Name()))
                continue;
            // The first pair that meets is reported, and further ones are not looked for.
            return FormatTemplate("%s (%s) has %s, %s (%s) has %s: maps that may take the same file need the same",
                                  a.component, here, MarksText(a), b.component, there, MarksText(b));
        }
    }
    return {};
}

}  // namespace weft
