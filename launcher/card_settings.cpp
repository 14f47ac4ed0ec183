#include "launcher/card_settings.h"

#include <algorithm>

#include "formats/adapters.h"
#include "host/system_codepage.h"
#include "host/texts.h"
#include "launcher/wildcards.h"

namespace weft::launcher {
namespace {

void SetFlag(CARDINFO& info, uint8_t flag, bool isSet) {
    info.byFlag = static_cast<uint8_t>(isSet ? info.byFlag | flag : info.byFlag & ~flag);
}

/// False when it does not fit, as half a name is another one.
template <size_t size>
bool PutText(char (&field)[size], std::string_view text) {
    return CopyText(field, size, text) == text.size();
}

uint16_t SuccessActionOf(const WatchedCard& card) {
    constexpr uint16_t kAppend = 8;  // files have a flag
    if (card.appends && card.adapter != CARD_ADAPTER_FILE) return kAppend;
    return static_cast<uint16_t>(1u << static_cast<unsigned>(card.afterSuccess));
}

void Apply(const WatchDefinition& watch, const WatchedCard& card, CARDINFO& info) {
    const bool worksInMemory = watch.options.nWorkFileType == WORK_IN_MEMORY;
    info.wIOType = card.adapter;
    PutText(info.szFileName, card.text);
    SetFlag(info, CARD_REUSE_WORK_FILE, card.reusesWorkFile && !worksInMemory);
    SetFlag(info, CARD_APPEND_TO_TARGET, card.appends && card.adapter == CARD_ADAPTER_FILE);
    info.bSourceEvent = card.triggers;
    info.wMapSuccessAction = SuccessActionOf(card);
    info.bRollBackOnFailure = card.rollback;
    info.bRetrySwitch = card.retryCount != 0;
    info.wRetryAttempts = static_cast<uint16_t>(std::min(card.retryCount, uint32_t{UINT16_MAX}));
    info.wRetryInterval = static_cast<uint16_t>(std::min(card.retryInterval, uint32_t{UINT16_MAX}));
    info.bIntegralMode = !card.inBursts;
    info.dwFetchUnit = card.fetchUnit;
    info.bIgnoreAdapterWarnings = !card.heedsWarnings;
    info.wScope = static_cast<uint16_t>(card.scope);
    info.byDocVer = card.verification;
    info.bBackupSwitch = (card.backupFlags & kBackupOn) != 0;
    info.bBackupAlways = (card.backupFlags & kBackupAlways) != 0;
    info.bAppendBackup = (card.backupFlags & kBackupAppends) != 0;
    info.bMapDirectory = (card.backupFlags & kBackupOwnFolder) == 0;
    info.bUniqueBackup = (card.backupFlags & kBackupUnique) != 0;
    PutText(info.szBackupFile, card.backup);
}

}  // namespace

std::vector<CARDINFO> CardsOfWatch(const WatchDefinition& watch, std::span<const CARDINFO> ofMap) {
    std::vector<CARDINFO> cards(ofMap.begin(), ofMap.end());
    for (size_t i = 0; i < cards.size(); ++i) Apply(watch, watch.cards[i], cards[i]);
    return cards;
}

std::optional<std::string> TextOfCard(const WatchDefinition& watch, size_t card, const WaitingRun& run) {
    const WatchedCard& definition = watch.cards[card];
    if (card < run.inputs.size() && !run.inputs[card].text.empty()) return run.inputs[card].text;
    if (!run.wildcard) return definition.text;
    if (definition.adapter == CARD_ADAPTER_FILE) return FillPath(definition.text, *run.wildcard);
    return FillCommand(definition.text, *run.wildcard,
                       AdptTestCondition(definition.adapter, AdapterAbility::RunsPrograms));
}

RunSettings::RunSettings(const WatchDefinition& watch, const std::vector<CARDINFO>& cards, const WaitingRun& run)
    : cards_(cards), options_(watch.options) {
    for (size_t i = 0; i < cards_.size(); ++i) {
        const std::optional<std::string> text = TextOfCard(watch, i, run);
        isReady_ &= text && PutText(cards_[i].szFileName, *text);
        if (!run.wildcard) continue;
        const std::optional<std::string> backup = FillPath(watch.cards[i].backup, *run.wildcard);
        isReady_ &= backup && PutText(cards_[i].szBackupFile, *backup);
    }
    if (!run.wildcard || !options_.bAuditOn || TextView(options_.szAuditDir).find('*') == std::string_view::npos)
        return;
    const std::string audit = ToUtf8(SystemTextToUtf16(TextView(options_.szAuditDir)));
    const std::optional<std::string> filled = FillPath(audit, *run.wildcard);
    isReady_ &= filled && PutText(options_.szAuditDir, Utf16ToSystemText(ToUtf16(*filled)));
}

}  // namespace weft::launcher
