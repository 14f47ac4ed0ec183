/*
 * Lays what a watch defines over the cards of its map, and makes from such cards the set for a
 * single run, with texts, backup names and audit directory filled in from what arrived. A text
 * that does not fit its field, or cannot be filled in, makes the result null or not ready instead
 * of being cut.
 */
#include "launcher/card_settings.h"

#include "formats/adapters.h"
#include "formats/watched_cards.h"
#include "host/system_codepage.h"
#include "host/texts.h"
#include "launcher/wildcards.h"

namespace weft::launcher {
namespace {

/// False when it does not fit, as half a name is another one.
template <size_t size>
bool PutText(char (&field)[size], std::string_view text) {
    return CopyText(field, size, text) == text.size();
}

}  // namespace

std::optional<std::vector<CARDINFO>> CardsOfWatch(const WatchDefinition& watch, std::span<const CARDINFO> ofMap) {
    std::vector<CARDINFO> cards(ofMap.begin(), ofMap.end());
    for (size_t i = 0; i < cards.size(); ++i) {
        if (!Apply(watch.cards[i], cards[i])) return std::nullopt;
        // Comes after Apply, so that the flag is off whatever the watch has changed in the card.
        if (watch.options.nWorkFileType == WORK_IN_MEMORY)
            cards[i].byFlag &= static_cast<uint8_t>(~CARD_REUSE_WORK_FILE);
    }
    return cards;
}

std::optional<std::string> TextOfCard(const WatchDefinition& watch, size_t card, const WaitingRun& run) {
    const WatchedCard& definition = watch.cards[card];
    // A target of this run goes before the text that arrived, and that before the definition,
    // which without a wildcard is returned unfilled.
    if (const auto target = run.targets.find(card); target != run.targets.end()) return target->second;
    if (card < run.inputs.size() && !run.inputs[card].text.empty()) return run.inputs[card].text;
    if (!run.wildcard) return definition.text;
    if (IsFileAdapter(definition.adapter)) return FillPath(definition.text, *run.wildcard);
    return FillCommand(definition.text, *run.wildcard,
                       AdptTestCondition(definition.adapter, AdapterAbility::RunsPrograms));
}

RunSettings::RunSettings(const WatchDefinition& watch, const std::vector<CARDINFO>& cards, const WaitingRun& run)
    : cards_(cards), options_(watch.options) {
    for (size_t i = 0; i < cards_.size(); ++i) {
        const std::optional<std::string> text = TextOfCard(watch, i, run);
        // A failure does not end the loop, but isReady_ stays false from then on; the && keeps a
        // missing text from being read.
        isReady_ &= text && PutText(cards_[i].szFileName, *text);
        if (!run.wildcard) continue;
        const std::optional<std::string> backup = FillPath(watch.cards[i].backup, *run.wildcard);
        isReady_ &= backup && PutText(cards_[i].szBackupFile, *backup);
    }
    if (!run.wildcard || !options_.bAuditOn || TextView(options_.szAuditDir).find('*') == std::string_view::npos)
        return;
    // The field holds the system's code page and FillPath is given UTF-8, so the length is checked
    // after the way back.
    const std::string audit = ToUtf8(SystemTextToUtf16(TextView(options_.szAuditDir)));
    const std::optional<std::string> filled = FillPath(audit, *run.wildcard);
    isReady_ &= filled && PutText(options_.szAuditDir, Utf16ToSystemText(ToUtf16(*filled)));
}

}  // namespace weft::launcher
