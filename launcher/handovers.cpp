/*
 * Keeps the output of one map from being replaced before the map that takes it has had its turn.
 * Find notes which output cards match a file trigger of another watch, and the other methods deal
 * with those alone. AreFree tells whether fixed targets can be written, Claim picks and reserves
 * the names of a run, and MakeRoom moves an old file aside. cards_ is read without a lock, so Find
 * must be over before runs begin.
 */
#include "launcher/handovers.h"

#include <algorithm>

#include "formats/adapters.h"
#include "host/files.h"
#include "host/texts.h"
#include "host/wildcards.h"
#include "launcher/wildcards.h"

namespace weft::launcher {
namespace {

bool IsFixed(const WatchedCard& card) {
    return card.text.find('*') == std::string::npos;
}

/// Whether the watch runs whenever such a file comes, and deletes it. What runs once only may never do so.
bool Takes(const Watch& watch, const std::string& file) {
    const WatchDefinition& definition = watch.Definition();
    return !definition.schedule.OnlyOnce() && std::ranges::any_of(definition.cards, [&](const WatchedCard& card) {
        return card.triggers && IsFileAdapter(card.adapter) && card.afterSuccess == AfterSuccess::Delete &&
               MatchWildcards(card.text, file);
    });
}

}  // namespace

void Handovers::Find(const Watches& watches) {
    for (const std::unique_ptr<Watch>& maker : watches) {
        const std::vector<WatchedCard>& cards = maker->Definition().cards;
        for (size_t i = 0; i < cards.size(); ++i) {
            if (cards[i].isInput || cards[i].appends || !IsFileAdapter(cards[i].adapter)) continue;
            std::string example = cards[i].text;
            std::ranges::replace(example, '*', 'x');
            const auto takes = [&](const std::unique_ptr<Watch>& other) {
                return other != maker && Takes(*other, example);
            };
            if (!example.empty() && std::ranges::any_of(watches, takes)) cards_[maker.get()].push_back(i);
        }
    }
}

// The caller holds the lock of the claims. A file that is there does not block when it is the very
// one that Stays has noted; a newer one under the same name does.
bool Handovers::IsFree(const std::string& path) const {
    if (claims_->paths.contains(path)) return false;
    const std::optional<FileState> there = GetFileState(Exactly(path));
    const auto left = left_.find(path);
    return !there || (left != left_.end() && left->second.IsSameFile(*there));
}

bool Handovers::AreFree(const Watch& watch) const {
    const auto found = cards_.find(&watch);
    if (found == cards_.end()) return true;
    const std::lock_guard guard(claims_->lock);
    return std::ranges::all_of(found->second, [&](size_t card) {
        const WatchedCard& target = watch.Definition().cards[card];
        // Names with "*" hold no run back, since Claim can give them a number.
        return !IsFixed(target) || IsFree(target.text);
    });
}

void Handovers::Claim(const Watch& watch, WaitingRun& run) {
    const auto found = cards_.find(&watch);
    if (found == cards_.end() || run.claim) return;
    const std::vector<WatchedCard>& cards = watch.Definition().cards;
    const std::lock_guard guard(claims_->lock);
    std::map<size_t, std::string> targets;
    // One number for all of them: files belong together when "*" stands for the same in their names.
    const auto choose = [&](const std::string& number) {
        // Fills the targets anew for each number. A fixed name, or one that cannot be filled, does
        // not ask for another number.
        bool areFree = true;
        for (const size_t card : found->second) {
            const std::string wildcard = run.wildcard.value_or("") + number;
            const std::string path = FillPath(cards[card].text, wildcard).value_or("");
            targets[card] = path;
            areFree &= IsFixed(cards[card]) || path.empty() || IsFree(path);
        }
        return areFree;
    };
    // With the wildcard A and a target A.dat that is in use, all targets are tried with A-1, then
    // A-2. Without a wildcard the first choice stands, free or not.
    for (int i = 0; !choose(i == 0 ? "" : "-" + std::to_string(i)) && run.wildcard;) ++i;
    std::erase_if(targets, [](const auto& target) { return target.second.empty(); });
    std::vector<std::string> paths;
    // Names that another run has claimed before are left out, so that this run does not give them
    // back.
    for (const auto& [card, path] : targets)
        if (claims_->paths.insert(path).second) paths.push_back(path);
    run.targets = std::move(targets);
    // The pointer is null and serves for its deleter, which runs when the last copy goes. It
    // shares the claims, so their lock and set live long enough for it.
    run.claim = std::shared_ptr<void>(nullptr, [claims = claims_, paths = std::move(paths)](void*) {
        const std::lock_guard end(claims->lock);
        for (const std::string& path : paths) claims->paths.erase(path);
    });
}

void Handovers::Stays(const std::string& path) {
    const std::optional<FileState> file = GetFileState(Exactly(path));
    const bool isTarget = std::ranges::any_of(cards_, [&](const auto& maker) {
        return std::ranges::any_of(maker.second,
                                   [&](size_t card) { return maker.first->Definition().cards[card].text == path; });
    });
    const std::lock_guard guard(claims_->lock);
    if (file && isTarget) left_.insert_or_assign(path, *file);
}

void Handovers::MakeRoom(const Watch& watch, size_t card, const std::string& path) {
    const auto found = cards_.find(&watch);
    if (found == cards_.end() || std::ranges::find(found->second, card) == found->second.end()) return;
    const PathParts<std::string_view> parts = SplitPath(std::string_view(path));
    // Starts as file_exists so that the loop is entered. a.dat becomes a-1.dat, or a-2.dat when
    // that is taken; a different error ends the tries and leaves the file in place.
    std::error_code error = make_error_code(std::errc::file_exists);
    for (int i = 1; error == std::errc::file_exists && FileExists(Exactly(path)); ++i) {
        const std::string other(FormatTemplate("%s%s-%d%s", parts.folder, parts.base, i, parts.extension));
        error = RenameNativeIfFree(ResolvePath(Exactly(path)), ResolvePath(Exactly(other)));
    }
}

}  // namespace weft::launcher
