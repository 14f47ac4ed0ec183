// Finds the objects of a card's type tree in its data. Private to this folder.
//
//     CardReader reader(run, card, state);
//     Found root = reader.Read(type, 0, {.known = true});
//
// Reading goes down the tree: a group asks for its components one after the other, and each answers whether an object
// of its type begins at the place. Whoever asked records what it accepts, so the parts of an object come before it.
// What is not accepted is undone whole: objects, their values, learned literals.

#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "engine/input/decisions.h"
#include "engine/input/flat_reader.h"
#include "engine/input/input_state.h"
#include "engine/input/item_reader.h"
#include "engine/input/quoted_rows.h"
#include "engine/input/record_runs.h"
#include "engine/input/texts_ahead.h"
#include "engine/run/run.h"
#include "engine/types/input_plan.h"
#include "engine/types/literals_in_force.h"
#include "engine/workspace/card.h"

namespace weft::engine {

/// What shows that data are an object of a type and of no other, whatever is wrong with them.
enum class Identity : uint8_t {
    Open,    ///< nothing
    Named,   ///< how it begins: with an initiator or a proven part
    Proven,  ///< whoever asked, an initiator or a part that identifies it
};

struct Found {
    const InputType* type = nullptr;  ///< for a partitioned type its partition; null: there is none here
    Fault fault = Fault::None;
    bool isWarning = false;  ///< the fault was let pass
    bool isClean = true;     ///< nothing inside is invalid either
    Identity identity = Identity::Open;
    bool hasSyntax = false;  ///< an initiator or terminator stood around it
    bool hasOwnValue = false;
    bool isRow = false;  ///< see engine/output/row_plan.h
    uint32_t start = 0;  ///< of the data, behind the initiator
    uint32_t length = 0;
    uint32_t end = 0;         ///< behind the terminator
    uint32_t valueStart = 0;  ///< of items: without padding
    uint32_t valueLength = 0;

    void Identify(Identity by) { identity = std::max(identity, by); }
    explicit operator bool() const { return type != nullptr; }
    bool IsInvalid() const { return fault != Fault::None && !isWarning; }
    bool HasNothing() const { return length == 0 && !hasSyntax; }
};

/// What whoever asks for an object knows about the place.
struct Context {
    const InputGroup* group = nullptr;     ///< that it is a component of
    const InputSyntax* release = nullptr;  ///< release character of that group
    bool known = false;                    ///< it exists, whatever its data are like
    bool byInitiator = false;              ///< it exists when its initiator is there
    /// Not null: a delimiter, a terminator or the end of the card comes behind it, and it never holds these.
    const StopSet* ends = nullptr;
    /// The record around it ends at a literal in force, and may do so before its full size: blanks were cut off.
    bool mayBeCut = false;
    bool isSized = false;  ///< it takes all data up to the limit
    bool isTrial = false;  ///< it may be another partition
    bool isWhole = false;  ///< in a trial: a record without all its fields is another partition, rather than cut

    bool InFixedGroup() const { return group && group->Is(InputGroup::Format::Fixed); }
};

inline constexpr const char* kRestarting = "Attempting RESTART";  ///< what status calls say meanwhile

/// A flag that has another value until the scope ends.
class Changed {
  public:
    Changed(bool& flag, bool value) : flag_(flag), before_(std::exchange(flag, value)) {}
    Changed(const Changed&) = delete;
    ~Changed() { flag_ = before_; }

  private:
    bool& flag_;
    const bool before_;
};

enum class Edge : uint8_t { Delimiter, Initiator, Terminator };

class CardReader {
  public:
    static constexpr int kDeepest = 255;  ///< levels have a byte in objects
    static constexpr uint32_t kNoLimit = UINT32_MAX;

    CardReader(Run& run, Card& card, InputState& state);

    /// Whether an object of the type begins at `at`, and what it is like.
    Found Read(const InputType& type, uint32_t at, const Context& context);

    /// Gives an accepted object its place among the others, if anybody can ask for it, and its partitioned types too.
    /// `always`: even when it is valid and empty.
    ObjectRef Record(const Found& found, bool always = false);

    /// Data in the place of the component that are no object of any kind.
    ObjectRef RecordForeign(const InputComponent& component, uint32_t at, uint32_t length);

    /// See RecordRuns.
    uint32_t ReadRun(const InputComponent& component, const InputSyntax* release, uint32_t& at, uint32_t most) {
        return takesFastWays_ ? runs_.Read(component, release, at, most) : 0;
    }
    /// See QuotedRows.
    uint32_t ReadQuotedRows(const InputComponent& component, const InputSyntax& lineEnd, uint32_t& at, uint32_t most) {
        return takesFastWays_ ? quoted_.Read(component, lineEnd, at, most) : 0;
    }
    /// Whether anybody can ask for objects of the type.
    bool IsWanted(const InputType& type) const {
        return type.isRecorded || (type.isRecordedForAudit && run.settings.auditLogOpen) || type.IsSyntaxItem();
    }

    /// What IsWanted and RowsOf answer hangs on the type and on this.
    int RecordingMode() const { return (passesRows_ ? 1 : 0) | (run.settings.auditLogOpen ? 2 : 0); }
    RowUse RowsOf(const InputType& type) const { return passesRows_ ? run.map.rows[type.number] : RowUse::None; }

    /// Rules that read a number later find an empty place where the missing group would have named its marks.
    void LackMarksOf(const InputComponent& missing, uint32_t at);
    /// For an object that turned out to be wrong just after it was recorded, as `first`.
    void MarkInvalid(ObjectRef first, Fault fault);

    // For values that come from somewhere else than the data.
    Fault FaultOf(const InputType& type, std::string_view value) { return check_.FaultOf(type, value); }
    void SetItemFault(Found& found, Fault fault);
    void SetOwnValue(Found& found, std::string_view value) {
        items_.SetOwnValue(value);
        found.hasOwnValue = true;
    }

    // Undoing.
    struct Mark {
        ObjectRef last;
        LiteralsInForce::State literals;
        uint32_t limit;
        bool hasInvalid;
        bool doubleByte;
    };
    Mark SetMark() const { return {card.objects.Latest(), literals.Save(), limit, hasInvalid, run.texts.doubleByte}; }
    void Undo(const Mark& mark) {
        if (card.objects.Latest() != mark.last) card.objects.DropAfter(mark.last);
        literals.Undo(mark.literals);
        limit = mark.limit;
        hasInvalid = mark.hasInvalid;
        run.texts.doubleByte = mark.doubleByte;
    }

    // The data. Views are valid until the next question.
    /// At least `wanted` bytes from `at` on, unless the data or the size that binds them end before.
    std::string_view Ahead(uint32_t at, size_t wanted) {
        const std::string_view data = card.data.Ahead(at, wanted);
        return data.substr(0, limit - at);
    }
    /// Whether there are so many bytes from `at` on.
    bool Reaches(uint32_t at, uint32_t size) {
        if (!IsLarge(size)) return Ahead(at, size).size() >= size;
        return limit - at >= size && at <= UINT32_MAX - size && !Ahead(at + size - 1, 1).empty();
    }
    bool AtEnd(uint32_t at) { return at >= limit || card.data.EndsAt(at); }
    /// Whether a literal in force begins here.
    bool IsStop(uint32_t at) {
        const StopSet& stops = literals.Stops();
        return !stops.Empty() && stops.LongestAt(run.texts, Ahead(at, stops.Reach())) != 0;
    }
    /// Length of the literal that stands at `at`; null when it does not.
    std::optional<uint32_t> Match(const InputSyntax& syntax, Edge edge, uint32_t at, const InputType& type);
    uint32_t SkipWhiteSpace(const InputGroup& group, const Charset& set, uint32_t at);
    /// Number of a size item that was just found.
    uint32_t SizeOf(const Found& found);

    // Traces. `place` is where in its group an object stands.
    struct Occurrence {
        uint16_t component = 0;
        uint16_t count = 0;
        uint32_t occurrence = 1;
    };
    bool IsTraced() const { return run.trace.Input(); }
    TraceFacts Facts(const InputType& type, uint32_t start, uint32_t length);
    void Trace(TraceEvent event, const InputType& type, uint32_t start, uint32_t length = 0) {
        if (IsTraced()) run.trace.Write(event, Facts(type, start, length));
    }

    Run& run;
    Card& card;
    LiteralsInForce& literals;
    uint32_t limit = kNoLimit;  ///< data end here at the latest: a size component said so
    int depth = 0;              ///< of the object being read; the root is on 1
    Occurrence place;
    bool hasInvalid = false;  ///< an invalid object was recorded
    bool isProbing = false;   ///< what is read now will be undone in any case
    bool isRestarting = false;
    bool isOutside = false;  ///< another parser hands over its objects

    /// What was decided about a type or component at a place, if it was read there before.
    std::optional<uint32_t> Decided(const void* about, uint32_t at) const {
        return decisions_.Find({about, &literals.Stops(), at, limit, Mode()});
    }
    void Decide(const void* about, uint32_t at, uint32_t taken) {
        decisions_.Remember({about, &literals.Stops(), at, limit, Mode()}, taken);
    }

  private:
    int Mode() const { return (isProbing ? 1 : 0) | (isRestarting ? 2 : 0); }

    Found ReadPartition(const InputType& type, uint32_t at, const Context& context);
    bool MayBegin(const InputType& type, uint32_t at);
    bool MayEnd(const InputSyntax& terminator, uint32_t at);

    static void SetFault(Found& found, Fault fault, bool isWarning);

    const bool takesFastWays_, passesRows_;
    Decisions decisions_;
    ItemCheck check_;
    ItemReader items_;
    FlatReader flats_;
    RecordRuns runs_;
    QuotedRows quoted_;
    TextsAhead ahead_;
};

/// A group's data from `found.start` on. Clears found.type when there is no such group.
void ReadGroup(CardReader& reader, const Context& context, Found& found);

}  // namespace weft::engine
