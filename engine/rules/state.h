// What the rules of a run keep from one evaluation to the next.

#pragma once

#include <chrono>
#include <cstdint>
#include <iterator>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/rules/bare_rows.h"
#include "engine/rules/called_cards.h"
#include "engine/rules/frame.h"
#include "engine/rules/key_index.h"
#include "engine/rules/lasting_values.h"
#include "engine/rules/long_walks.h"
#include "engine/rules/row_sum.h"
#include "engine/rules/rules.h"
#include "engine/run/run.h"
#include "engine/values/date_text.h"
#include "engine/workspace/card.h"
#include "engine/workspace/outer_declarations.h"
#include "host/clock.h"
#include "host/stock.h"

namespace weft::engine {

/// A call that asks about a card. A map that is called with one card and then with another one has one for each.
inline uint64_t CallAbout(const Card* card, uint32_t site) {
    constexpr int kCardBits = 16;
    return uint64_t{site} << kCardBits | static_cast<uint16_t>(card->index);
}

/// Members of a series that SEARCHUP or SEARCHDOWN has gone through: those that have a key.
struct SearchedSeries {
    Card* card = nullptr;
    ObjectRef whole;  ///< they lie in this object
    std::vector<Place> members;
};

/// What CHOOSE or INDEX has counted: the next count begins at the nearest place before the one that is wanted.
class CountedPlaces {
  public:
    struct Counted {
        uint64_t at = 0;  ///< the number that CHOOSE has counted to, or the object that INDEX was asked about
        Place place;      ///< without a card there is none
    };

    Counted Before(uint64_t wanted) const {
        const auto behind = marks_.upper_bound(wanted);
        Counted found;
        if (behind != marks_.begin()) found = {std::prev(behind)->first, std::prev(behind)->second};
        return last_.place.card && last_.at <= wanted && last_.at >= found.at ? last_ : found;
    }
    void Add(uint64_t at, const Place& place) {
        constexpr uint64_t kBetween = 256;
        last_ = {at, place};
        if (!place.card->root || (at >= lastMark_ && at < lastMark_ + kBetween)) return;
        const auto behind = marks_.upper_bound(at);
        lastMark_ = behind == marks_.begin() ? 0 : std::prev(behind)->first;
        if (at < lastMark_ + kBetween) return;
        marks_.emplace_hint(behind, at, place);
        lastMark_ = at;
    }

    const Card* card = nullptr;
    ObjectRef first;  ///< where CHOOSE begins

  private:
    Counted last_;
    uint64_t lastMark_ = 0;
    std::map<uint64_t, Place> marks_;  // in a card that is complete
};

/// What a call made of the objects in a group that is being built, up to the last one: next time there are a few more.
struct GrownSeries {
    // The group.
    const Card* card = nullptr;
    ObjectRef before;
    uint32_t openIndex = 0;

    Place last;  ///< what follows is without it: it may still change
    uint64_t count = 0;
    WordSum sum;
    KeptValue extreme;

    bool IsOf(const Place& group) const {
        return card == group.card && openIndex == group.openIndex && before == (*group.open)[openIndex].before;
    }
};

/// The same of the objects that EXTRACT selects by a key, for each key.
struct GrownSelections {
    GrownSeries group;
    std::unordered_map<std::string, GrownSeries> byKey;
};

class RuleState {
  public:
    explicit RuleState(Run& run);
    /// For another thread of the same run: it has the same time.
    RuleState(Run& run, const RuleState& like);

    /// Takes a frame out of the stock for the length of one rule.
    class Lease {
      public:
        explicit Lease(RuleState& state) : state_(state), frame_(state.TakeFrame()) {}
        ~Lease() { state_.GiveBack(std::move(frame_)); }
        Lease(const Lease&) = delete;
        Lease& operator=(const Lease&) = delete;

        RuleFrame* operator->() const { return frame_.get(); }
        RuleFrame& operator*() const { return *frame_; }

      private:
        RuleState& state_;
        std::unique_ptr<RuleFrame> frame_;
    };

    std::unique_ptr<RuleFrame> TakeFrame();
    void GiveBack(std::unique_ptr<RuleFrame> frame) noexcept { PutBack(stock_, std::move(frame)); }

    /// Long walks over series ask the caller now and then whether to go on.
    void CountStep() {
        if (--stepsUntilCall_ == 0) AskCaller();
    }
    /// The same for members that a rule goes through; people are told when there are very many.
    void CountMember(const RuleFrame& frame, uint16_t series) {
        if (--stepsUntilCall_ != 0) return;
        AskCaller();
        if (--callsUntilLook_ == 0) LookAt(frame, series);
    }
    /// Whether the card's objects stay what they are until the burst ends. Those of a map that was built aside do not.
    bool IsLasting(const Card* card) const {
        return card && run.cards.Has(card->index) && run.cards[card->index].get() == card;
    }
    /// Null for a call whose value may be another one each time.
    LastingValues* FindLasting(RuleFrame& frame, const RuleNode& call);
    /// Adds what a call of which values last names besides its series. False when nobody can tell it from others.
    bool AddNamed(RuleFrame& frame, const RuleNode& call, NamedValues& values) const;
    /// What the call has counted in the card.
    CountedPlaces& CountedBy(const Call& call, const Card* card, ObjectRef first);
    /// Cards have other data now, but for those that stay: what was found by their values may be wrong.
    void ForgetSearches() {
        const auto isOver = [this](const auto& search) { return !Stays(search.second.card); };
        std::erase_if(searches, isOver);
        std::erase_if(indexes, isOver);
        std::erase_if(lasting_, isOver);
        std::erase_if(counted_, isOver);
        std::erase_if(walked_, isOver);
        bareRows.Forget([this](const Card* card) { return !Stays(card); });
        grown.clear();
        grownSelections.clear();
        grownKeys.clear();
        outer_.clear();
    }

    /// Of a document that is whole and lasts.
    const OuterDeclarations& OuterOf(Card& card) {
        const uint32_t size = card.IsInput() ? card.data.Size() : card.data.Written();
        return outer_.try_emplace(&card, card.data, size).first->second;
    }

    Run& run;
    const RulePlan& plan;
    uint32_t depth = 0;  ///< functions being evaluated, one inside the other

    CalledMapBuilder builder = nullptr;
    CalledCards calledCards;
    BareRows bareRows{run};
    const CalendarTime now;  ///< one time for the whole run
    DateRules dates;

    std::string buffer;
    std::string row;  ///< whose fields are looked for
    std::string converted;

    // The last external call that failed, and how many did.
    int32_t errorCode = 0;
    std::string errorText;
    uint64_t failures = 0;
    uint32_t expected = 0;      ///< rules that ask whether one did, one inside the other
    uint64_t handleInUsed = 0;  ///< bytes of the HANDLEIN file that the next external call may want
    bool asksForMap = false;    ///< what is evaluated becomes the options of a RUN

    std::unordered_map<uint64_t, SearchedSeries> searches;  ///< by CallAbout and step
    std::unordered_map<uint64_t, KeyIndex> indexes;         ///< by CallAbout; so the next
    std::unordered_map<uint64_t, GrownSeries> grown;
    std::unordered_map<uint64_t, GrownSelections> grownSelections;
    std::unordered_map<uint64_t, GrownKeys> grownKeys;
    std::shared_ptr<SharedSearches> shared;  ///< in cards that several threads look at; null without any

    /// Texts that ONERROR gave to invalid objects, in UTF-8. An object may be gone since, and another one in its place.
    struct ErrorText {
        uint32_t start;
        std::string text;
    };
    std::map<std::pair<const Card*, ObjectRef>, ErrorText> errorTexts;

  private:
    static constexpr uint32_t kStepsBetweenCalls = 64;

    static constexpr uint32_t kCallsBetweenLooks = 1024;

    void AskCaller();
    void LookAt(const RuleFrame& frame, uint16_t series);

    /// The object whose members a rule went through when it was looked at, and for how long it did so again and again.
    struct WalkedObject {
        const Card* card = nullptr;
        ObjectRef object;
        std::chrono::nanoseconds time{0};
    };

    /// Whether a card is the same in each burst. Slices are read one after the other into one card.
    bool Stays(const Card* card) const { return card && (card->isShared || (card->IsFixed() && !run.settings.isPart)); }

    std::unordered_map<uint64_t, LastingValues> lasting_;  // by CallAbout; so the next
    std::unordered_map<uint64_t, CountedPlaces> counted_;
    std::unordered_map<uint64_t, WalkedObject> walked_;  // by rule and series
    const std::shared_ptr<LongWalks> walks_;             // of all threads
    std::unordered_map<const Card*, OuterDeclarations> outer_;
    std::vector<std::unique_ptr<RuleFrame>> stock_;
    uint32_t stepsUntilCall_ = kStepsBetweenCalls;
    uint32_t callsUntilLook_ = kCallsBetweenLooks;
    std::chrono::steady_clock::time_point lastLook_;
};

/// While something is evaluated for one member of a series: its texts, and the cards of the maps that it calls.
class MemberScope {
  public:
    explicit MemberScope(RuleState& state) : texts_(state.run.arena), cards_(state.calledCards) {}

    /// For a value that somebody may keep: its object goes with the card.
    void Detach(Value& value) const {
        if (cards_.IsEmpty()) return;
        value.card = nullptr;
        value.object = {};
    }

  private:
    const Arena::Scope texts_;
    const CalledCards::Scope cards_;
};

/// Made at the first call.
inline RuleState& RulesOf(Run& run) {
    if (!run.rules) run.rules = std::make_shared<RuleState>(run);
    return *run.rules;
}

}  // namespace weft::engine
