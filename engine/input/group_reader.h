// The components of a group: what stands at a place, and whether it is accepted there. Private to this folder.
//
// Three questions decide how a group is read. Is there a delimiter, and where? Does the place tell which component
// stands there (fixed groups, and delimited ones whose missing components leave their delimiters), or the content? And
// does the group exist at all when something in it is wrong: an initiator, a delimiter or an identifying component
// proves that; without proof a fault means that the data are something else.
//
// Which component is asked for next is for those who derive from it: SequenceReader and AlternativesReader.

#pragma once

#include <cstdint>
#include <optional>

#include "engine/input/card_reader.h"
#include "engine/input/group_cursor.h"
#include "engine/input/record_bounds.h"

namespace weft::engine {

class GroupReader {
  public:
    GroupReader(CardReader& reader, const Context& context, Found& found);
    GroupReader(const GroupReader&) = delete;
    virtual ~GroupReader() = default;

    /// The group's data from `found.start` on. Clears found.type when there is no such group.
    void Read(Found& found);

  protected:
    /// What is known of the group so far. It goes back with the cursor when an attempt is given up.
    struct State {
        bool hasContent = false;  // a component was found
        bool exists = false;      // the group is here, whatever comes
        Identity identity = Identity::Open;
        bool isAbandoned = false;  // there is no such group here
        bool isClean = true;
        Fault fault = Fault::None;
    };

    enum class Outcome : uint8_t {
        Found,
        Empty,    // a place without data
        Missing,  // not here
    };

    /// What an occurrence must be like that is not sure to exist; another component may fit.
    enum class Wanted : uint8_t {
        AnyFault,
        Right,
        RightOrNamed,  // how it begins is reason enough, whatever comes behind it
    };

    static constexpr size_t kNone = SIZE_MAX;

    virtual void ReadComponents() = 0;

    // Occurrences of the component with this index, in the place that the cursor has.
    Outcome ReadOccurrence(size_t index, uint32_t occurrences, Wanted wanted);
    /// Whether the component is right here. Changes nothing.
    bool Fits(size_t index);
    /// A component that once had its minimum needs no more when a restart comes back to it.
    bool IsOptional(size_t index, uint32_t occurrences) const {
        return occurrences >= group_.components[index].minimum || index < complete_;
    }

    /// Whether nothing is as good as the component here.
    bool MayBeEmpty(const InputComponent& component);
    void MissRequired(size_t index, uint32_t occurrences);
    /// Where the next component's place ends that delimiters give it without data; null when they give it none.
    std::optional<uint32_t> EndOfPlace();
    /// Data may have delimiters between them in many types, but before or behind them in few.
    void MeetDelimiter() {
        if (type_.hasIdentifier) return;
        if (group_.place != DelimiterPlace::Infix) return Prove();
        now_.exists = true;
    }
    bool ReadComments();

    /// Whether the group's terminator stands there.
    bool EndsAt(uint32_t at) { return bounds_.TerminatorAt(at, type_).has_value(); }

    /// What `read` does is undone when it answers false.
    template <class Read>
    bool Attempt(Read&& read) {
        const State before = now_;
        const GroupCursor::State place = cursor_.Now();
        const CardReader::Mark mark = r_.SetMark();
        if (read()) return true;
        r_.Undo(mark);
        now_ = before;
        cursor_.Return(place);
        return false;
    }

    void TraceAt(TraceEvent event, size_t index, uint32_t occurrence, int64_t number = 0);

    CardReader& r_;
    RecordBounds bounds_;
    const InputType& type_;
    const InputGroup& group_;
    const Context& context_;
    const CardReader::Mark mark_;
    const uint32_t start_;
    const bool afterInitiator_;
    bool isRoot_ = false;
    bool isOutermost_ = false;  ///< the root, or the only group in it

    GroupCursor cursor_;
    State now_;
    bool wasUnclean_ = false;    ///< an occurrence with a fault was met
    bool isOneTooMany_ = false;  ///< the next occurrence is right but for its number
    size_t complete_ = 0;        ///< the components before this one had their minimum

  private:
    Outcome GiveUp(const CardReader::Mark& mark);
    Outcome Accept(size_t index, uint32_t occurrences, Wanted wanted, const CardReader::Mark& mark, Found& found,
                   bool hasRule);
    bool HoldsRule(const InputComponent& component, uint32_t occurrences, ObjectRef object);
    void Prove() {
        if (!now_.exists) r_.Trace(TraceEvent::KnownToExist, type_, start_);
        now_.exists = true;
        now_.identity = Identity::Proven;
    }
    /// What ends the group ends its delimited parts too, and the last of others. A delimiter behind a part may be the
    /// last one there, so it always ends the part.
    const StopSet* EndsOf(size_t index, uint32_t occurrences) const {
        if (cursor_.IsDelimited())
            return group_.place == DelimiterPlace::Postfix ? &r_.literals.Stops() : mark_.literals.stops;
        const InputComponent& component = group_.components[index];
        const bool isLast = group_.order == InputGroup::Order::Choice ||
                            (group_.order == InputGroup::Order::Sequence && index + 1 == group_.components.size() &&
                             occurrences + 1 == component.maximum);
        return isLast ? context_.ends : nullptr;
    }
    /// Whether the end of the record may stand within the component: blanks were cut off behind it.
    bool MayBeCut(const InputComponent& component) const {
        return component.mayBeLast && !cursor_.IsDelimited() && r_.limit == CardReader::kNoLimit &&
               (context_.ends || context_.mayBeCut);
    }
    /// Whether the record ended before the component, which was nothing but blanks.
    bool IsCutOff(const InputComponent& component);

    /// False when there is no place for another occurrence.
    bool TakeDelimiter() {
        const GroupCursor::Delimiter delimiter = cursor_.TakeDelimiter();
        if (delimiter == GroupCursor::Delimiter::Taken) MeetDelimiter();
        return delimiter != GroupCursor::Delimiter::Missing;
    }
    bool IsEmptyPlace(const InputComponent& component) {
        if (r_.AtEnd(cursor_.At())) return true;
        const InputType& type = *component.type;
        if (type.initiator || type.emptyValue || type.IsSyntaxItem() || (type.item && type.item->binary) ||
            (type.group && type.group->mayBeginBinary) || cursor_.IsSized() || !cursor_.EndOfEmpty(component))
            return false;
        return r_.IsStop(cursor_.At());
    }
    Outcome ReadEmptyPlace(const InputComponent& component, bool isOptional);

    /// The size that a component tells for what follows it. False when it cannot be right.
    bool ReadSize(const InputComponent& component, const Found& found);
    /// A size that the components did not use up holds data that are no component.
    void SkipRestOfSize();

    /// An optional occurrence with a fault makes room for another component that is right at the same place, where the
    /// content tells them apart.
    bool GivesWay(size_t index, const Found& found);
    /// Whether a rule counts the last components of the group, as INDEX($) <= Rows, and the group around goes on here.
    bool EndsByNumber(size_t index);
    bool ReadComment();

    /// What `read` does is undone whatever it answers.
    template <class Read>
    bool Probe(Read&& read) {
        const Trace::Silence silence(r_.run.trace);
        const Changed probing(r_.isProbing, true), unclean(wasUnclean_, wasUnclean_);
        bool fits = false;
        Attempt([&] {
            fits = read() && !now_.isAbandoned;
            return false;
        });
        return fits;
    }

    const CardReader::Occurrence place_;
    Misfit misshapen_;  ///< the first item that is not of its form
};

}  // namespace weft::engine
