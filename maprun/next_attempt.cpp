/*
 * Keeps in `map.next.retry` how a failing run is to be tried again, taken from the options of its
 * cards. NoteLostConnection and NoteFullDisk raise it as troubles occur; NextAttempt gives it out
 * at the end. Where databases count, the choice goes through RetryOfDatabases.
 */
#include "maprun/next_attempt.h"

#include <algorithm>
#include <cerrno>

#include "formats/adapters.h"

namespace weft::maprun {
namespace {

/// Where only rules ask databases, the other cards say how long to wait.
CardOption::Retry RetryOfDatabases(const MapRun& map) {
    const auto asks = [](const RunCard& card) {
        return AdptTestCondition(card.adapter, AdapterAbility::AsksDatabases);
    };
    const bool hasOwn = std::ranges::any_of(map.cards, asks);
    // Starts from what is noted already, so that a later call never lowers the attempts: with 3
    // noted and cards of 2 and 5, that of 5 wins.
    CardOption::Retry most = map.next.retry;
    for (const RunCard& card : map.cards)
        if ((!hasOwn || asks(card)) && card.retry.attempts > most.attempts) most = card.retry;
    return most;
}

}  // namespace

void NoteLostConnection(MapRun& map, uint16_t adapter) {
    if (AdptTestCondition(adapter, AdapterAbility::AsksDatabases)) map.next.retry = RetryOfDatabases(map);
}

void NoteFullDisk(MapRun& map, const RunCard& card, std::error_code error) {
    const bool isFull =
        error == std::errc::no_space_on_device || error == std::error_code(EDQUOT, std::system_category());
    if (isFull && card.retry.attempts > map.next.retry.attempts) map.next.retry = card.retry;
}

CardOption::Retry RetryOfRules(const MapRun& map) {
    return map.next.hasMissedDatabase ? CardOption::Retry{} : RetryOfDatabases(map);
}

CardOption::Retry NextAttempt(const MapRun& map) {
    return map.remarks.conflicts != 0 ? RetryOfDatabases(map) : map.next.retry;
}

}  // namespace weft::maprun
