// The components of a group: which of them stand in the data, how often, and what is between them.
//
// Three questions decide how a group is read. Is there a delimiter, and where? Does the place tell which component
// stands there (fixed groups, and delimited ones whose missing components leave their delimiters), or the content? And
// does the group exist at all when something in it is wrong: an initiator, a delimiter or an identifying component
// proves that; without proof a fault means that the data are something else.

#include <algorithm>
#include <ranges>
#include <utility>

#include "engine/input/card_reader.h"
#include "engine/input/group_cursor.h"
#include "engine/rules/rules.h"

namespace weft::engine {
namespace {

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

class GroupReader {
  public:
    GroupReader(CardReader& reader, const Context& context, Found& found)
        : r_(reader),
          type_(*found.type),
          group_(*type_.group),
          context_(context),
          mark_(reader.SetMark()),
          start_(found.start),
          afterInitiator_(found.hasSyntax),
          place_(reader.place),
          cursor_(reader, type_, start_) {
        now_.exists = context.known;
        // The first delimiter proves a group whose delimiters do not stand between its components. That data are cut
        // by delimiters between them needs no proof, unless a component has to tell.
        const bool isInfix = cursor_.Delimits(DelimiterPlace::Infix);
        if (isInfix && !context.isTrial && !type_.hasIdentifier) now_.exists = true;
        isRoot_ = reader.depth == 1;
        const bool isAllOfRoot = reader.depth == 2 && context.group && context.group->components.size() == 1;
        isOutermost_ = isRoot_ || isAllOfRoot;
    }

    void Read(Found& found) {
        ++r_.depth;
        if (r_.depth > CardReader::kDeepest) Abort(kMapInternalError, "Too many groups of the data lie in each other");
        r_.run.CheckStack(this);
        if (group_.delimiter) r_.literals.Add(*group_.delimiter, type_.release ? &*type_.release : nullptr);
        switch (group_.order) {
            case InputGroup::Order::Sequence:
                ReadSequence();
                break;
            case InputGroup::Order::Choice:
                ReadChoice();
                break;
            case InputGroup::Order::Unordered:
                ReadUnordered();
                break;
        }
        SkipRestOfSize();
        --r_.depth;
        r_.place = place_;
        if (!isRoot_ && !afterInitiator_ && cursor_.End() == start_ && !EndsAt(start_)) now_.isAbandoned = true;
        if (now_.isAbandoned) {
            r_.Undo(mark_);
            found.type = nullptr;
            return;
        }
        r_.limit = mark_.limit;
        // A delimiter that nothing follows is not the group's.
        found.length = cursor_.End() - start_;
        found.fault = now_.fault;
        found.isClean = now_.isClean;
        found.Identify(now_.identity);
    }

  private:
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
    static constexpr uint32_t kGaveWay = 1;  // what is remembered about components

    // ------------------------------------------------------------------------------------------------------- sequence

    void ReadSequence() {
        const size_t count = group_.components.size();
        for (size_t i = 0; !now_.isAbandoned;) {
            if (i == count) {
                if (group_.comment && !EndsAt(cursor_.End()) && ReadComments()) continue;
                // The data go on, though the group cannot end here: what follows is no component.
                if (!MustGoOn()) return;
                i = Restart();
                continue;
            }
            const InputComponent& component = group_.components[i];
            if (component.flags.Has(ComponentFlag::Restart) && component.type) restart_ = i;
            const uint32_t before = std::exchange(resumeWith_, 0);
            i = ReadComponent(i, before);
        }
    }

    /// The component to go on with.
    size_t ReadComponent(size_t index, uint32_t occurrences) {
        const InputComponent& component = group_.components[index];
        const uint32_t most =
            isRoot_ && r_.card.source.inBursts && r_.card.recordLimit != 0 && group_.components.size() == 1
                ? r_.card.recordLimit
                : component.maximum;
        if ((cursor_.IsBegun() || context_.known) && !component.flags.Has(ComponentFlag::Identifier))
            occurrences += ReadRun(component, occurrences, most);
        while (most == 0 || occurrences < most) {
            const uint32_t before = cursor_.At();
            if (isOutermost_ && !r_.card.data.WasEndMet()) r_.card.settled = before;
            const Outcome outcome = ReadOccurrence(index, occurrences, Wanted::AnyFault);
            if (now_.isAbandoned) return index;
            if (outcome == Outcome::Missing) {
                const GoOn next = MissOccurrence(index, occurrences);
                if (next == GoOn::WithNextComponent) break;
                if (next == GoOn::WithRestart) {
                    if (index == restart_) restartCount_ = occurrences;
                    return Restart();
                }
                if (next == GoOn::WithNextPlace) ++occurrences;
                continue;
            }
            ++occurrences;
            // What moves nothing could go on for ever, unless there must be a delimiter before the next.
            const bool isStuck = cursor_.At() == before && !cursor_.IsDelimited();
            if (isStuck) occurrences = std::max(occurrences, component.minimum);
            if (isStuck || cursor_.EndSize()) break;
            if (outcome == Outcome::Found) occurrences += ReadRun(component, occurrences, most);
        }
        if (index == restart_) restartCount_ = occurrences;
        if (occurrences >= component.minimum) complete_ = std::max(complete_, index + 1);
        isFull_ = most != 0 && occurrences >= most;
        return index + 1;
    }

    /// After an occurrence that is not there.
    enum class GoOn : uint8_t {
        WithSamePlace,  // only comments stood there
        WithNextPlace,  // this one was there, and those behind it may have data
        WithNextComponent,
        WithRestart,
    };

    GoOn MissOccurrence(size_t index, uint32_t occurrences) {
        const InputComponent& component = group_.components[index];
        if (ReadComments()) return GoOn::WithSamePlace;
        if (TakeForeignPlace(component)) return GoOn::WithNextPlace;
        if (IsOptional(index, occurrences)) {
            if (r_.IsTraced()) {
                const bool isPlain = group_.Is(InputGroup::Format::Plain);
                TraceAt(isPlain ? TraceEvent::OptionalMissing : TraceEvent::OptionalWithoutContent, index,
                        occurrences + 1);
            }
            return GoOn::WithNextComponent;
        }
        if (MayBeEmpty(component)) return GoOn::WithNextComponent;
        if (index >= restart_ && restart_ != kNone && CanRestart()) return GoOn::WithRestart;
        const bool isPlace = EndOfPlace().has_value();
        if (isPlace && IsOwnDelimiter()) MeetDelimiter();
        MissRequired(index, occurrences);
        return isPlace && !now_.isAbandoned ? GoOn::WithNextPlace : GoOn::WithNextComponent;
    }

    /// A component that once had its minimum needs no more when a restart comes back to it.
    bool IsOptional(size_t index, uint32_t occurrences) const {
        return occurrences >= group_.components[index].minimum || index < complete_;
    }

    /// What comes is like what was just found, nearly always.
    uint32_t ReadRun(const InputComponent& component, uint32_t occurrences, uint32_t most) {
        const bool isQuoted = component.type && component.type->group && component.type->group->quotedCount != 0;
        if (isQuoted && !component.type->terminator) return ReadQuotedRows(component, occurrences, most);
        const bool isPlain = group_.Is(InputGroup::Format::Plain) && !group_.skipsWhiteSpace && component.rule == 0 &&
                             !component.flags.Has(ComponentFlag::Sized) && !cursor_.HasSize() && !cursor_.IsSized() &&
                             (most == 0 || occurrences < most) &&
                             (occurrences >= component.minimum || !component.flags.Has(ComponentFlag::Identifier));
        if (!isPlain) return 0;
        uint32_t at = cursor_.At();
        const InputSyntax* const release = type_.release ? &*type_.release : nullptr;
        const uint32_t left = most == 0 ? UINT32_MAX : most - occurrences;
        const uint32_t count = isQuoted ? r_.ReadQuotedRows(component, *component.type->terminator, at, left)
                                        : r_.ReadRun(component, release, at, left);
        if (count == 0) return 0;
        now_.hasContent = true;
        cursor_.TakePlace(at);
        return count;
    }

    uint32_t ReadQuotedRows(const InputComponent& component, uint32_t occurrences, uint32_t most) {
        const bool isPlain = cursor_.Delimits(DelimiterPlace::Infix) && cursor_.IsBegun() && !cursor_.HasDelimiter() &&
                             group_.order == InputGroup::Order::Sequence && !group_.skipsWhiteSpace &&
                             !group_.comment && component.rule == 0 && !cursor_.HasSize() && !cursor_.IsSized() &&
                             !component.flags.Has(ComponentFlag::Sized) &&
                             !component.flags.Has(ComponentFlag::Identifier) && (most == 0 || occurrences < most);
        if (!isPlain) return 0;
        uint32_t at = cursor_.At();
        const uint32_t count =
            r_.ReadQuotedRows(component, *group_.delimiter, at, most == 0 ? UINT32_MAX : most - occurrences);
        if (count == 0) return 0;
        MeetDelimiter();
        now_.hasContent = true;
        cursor_.TakePlace(at);
        return count;
    }

    /// Whether nothing is as good as the component here.
    bool MayBeEmpty(const InputComponent& component) {
        if (IsCutOff(component)) return true;
        return !context_.isTrial && now_.fault == Fault::None && (!component.type || !component.type->needsContent);
    }

    /// Whether the record ended before the component, which was nothing but blanks.
    bool IsCutOff(const InputComponent& component) {
        const InputItem* const item = component.type ? component.type->item.get() : nullptr;
        const bool mayBeBlank = group_.Is(InputGroup::Format::Fixed) && component.mayBeLast && item && !item->binary &&
                                !item->pad.text.empty();
        return mayBeBlank && now_.hasContent && !context_.isWhole &&
               (r_.AtEnd(cursor_.At()) || r_.IsStop(cursor_.At()));
    }

    void MissRequired(size_t index, uint32_t occurrences) {
        const InputComponent& component = group_.components[index];
        if (r_.IsTraced()) TraceAt(TraceEvent::TooFewOccurrences, index, occurrences + 1, component.minimum);
        now_.fault = Fault::TooFewComponents;
        now_.isClean = false;
        if (!now_.exists) {
            now_.isAbandoned = true;
            if (component.type && cursor_.At() > r_.card.misfit.start) {
                const Misfit missing = {cursor_.At(), 0, component.type->number, Misfit::Kind::Missing};
                r_.card.misfit = misshapen_.type == kNoType ? missing : misshapen_;
            }
            return;
        }
        RecordForeign(component, cursor_.At(), 0);
        if (group_.isExplicit) cursor_.TakePlace(EndOfPlace().value_or(cursor_.At()));
    }

    /// Whether a delimiter stands here that could be of no group around.
    bool IsOwnDelimiter() {
        const StopSet& around = *mark_.literals.stops;
        return cursor_.Delimits(DelimiterPlace::Postfix) && !context_.isTrial &&
               around.LongestAt(r_.run.texts, r_.Ahead(cursor_.At(), around.Reach())) == 0;
    }

    /// Where the next component's place ends that delimiters give it without data; null when they give it none.
    std::optional<uint32_t> EndOfPlace() {
        const uint32_t at = cursor_.At();
        if (!group_.isExplicit) return std::nullopt;
        if (!cursor_.Delimits(DelimiterPlace::Postfix))
            return cursor_.HasDelimiter() || !cursor_.IsBegun() ? std::optional(at) : std::nullopt;
        const std::optional<uint32_t> length = r_.AtEnd(at) ? std::nullopt : cursor_.DelimiterAt(at);
        return length ? std::optional(at + *length) : std::nullopt;
    }

    /// A place between delimiters belongs to its component. When that is not there, the data are no object of any kind.
    bool TakeForeignPlace(const InputComponent& component) {
        if (!group_.isExplicit || !cursor_.HasDelimiter() || !now_.exists || r_.AtEnd(cursor_.At())) return false;
        const uint32_t length = LengthOfPlace();
        if (length == 0) return false;
        RecordForeign(component, cursor_.At(), length);
        now_.isClean = false;
        cursor_.TakePlace(cursor_.At() + length);
        return true;
    }

    uint32_t LengthOfPlace() {
        uint32_t end = cursor_.At();
        while (!r_.AtEnd(end) && !r_.IsStop(end)) ++end;
        return end - cursor_.At();
    }

    ObjectRef RecordForeign(const InputComponent& component, uint32_t at, uint32_t length) {
        if (!component.type) return {};
        if (length != 0) r_.card.misfits.Add(at, r_.card.misfit);
        return r_.Record({.type = component.type,
                          .fault = Fault::SkippedData,
                          .isClean = false,
                          .start = at,
                          .length = length,
                          .end = at + length,
                          .valueStart = at,
                          .valueLength = length});
    }

    // --------------------------------------------------------------------------------------------------- an occurrence

    Outcome ReadOccurrence(size_t index, uint32_t occurrences, Wanted wanted) {
        const InputComponent& component = group_.components[index];
        if (!component.type) return Outcome::Missing;
        const InputType& type = *component.type;
        if (group_.skipsWhiteSpace) cursor_.MoveTo(r_.SkipWhiteSpace(group_, *type_.set, cursor_.At()));
        r_.place = {static_cast<uint16_t>(index + 1), static_cast<uint16_t>(group_.components.size()), occurrences + 1};
        if (!TakeDelimiter()) return Outcome::Missing;
        if (cursor_.HasSize() && !cursor_.BeginSize()) {
            if (!type.needsContent) return Outcome::Empty;
            now_.exists = now_.exists || !context_.isTrial;  // its size was there
            return Outcome::Missing;
        }

        const bool isOptional = IsOptional(index, occurrences);
        if (IsEmptyPlace(component)) return ReadEmptyPlace(component, isOptional);
        if (r_.Decided(&component, cursor_.At()) == kGaveWay) return Outcome::Missing;
        const bool isAskedFor = component.rule != 0 && isOptional && !group_.ByPlace() &&
                                TellsPresence(r_.run, component.rule, type.number);
        if (isAskedFor && !HoldsRule(component, occurrences, {})) {
            if (cursor_.At() > r_.card.misfit.start)
                r_.card.misfit = {cursor_.At(), 0, type.number, Misfit::Kind::RuledOut};
            return Outcome::Missing;
        }

        const CardReader::Mark mark = r_.SetMark();
        const Found found = r_.Read(type, cursor_.At(),
                                    {
                                        .group = &group_,
                                        .release = type_.release ? &*type_.release : nullptr,
                                        .byInitiator = component.flags.Has(ComponentFlag::ByInitiator),
                                        .ends = EndsOf(index, occurrences),
                                        .mayBeCut = MayBeCut(component),
                                        .isSized = cursor_.IsSized(),
                                    });
        if (!found) {
            r_.Undo(mark);
            const bool isEmpty = group_.isExplicit && !cursor_.IsSized() && r_.IsStop(cursor_.At());
            return isEmpty ? ReadEmptyPlace(component, isOptional) : Outcome::Missing;
        }
        return Accept(index, occurrences, wanted, mark, found, component.rule != 0 && !isAskedFor);
    }

    Outcome GiveUp(const CardReader::Mark& mark) {
        r_.Undo(mark);
        return Outcome::Missing;
    }

    Outcome Accept(size_t index, uint32_t occurrences, Wanted wanted, const CardReader::Mark& mark, Found found,
                   bool hasRule) {
        const InputComponent& component = group_.components[index];
        if (isOneTooMany_) {
            found.fault = Fault::TooManyOccurrences;
            found.isWarning = false;
        }
        const uint32_t shouldEnd = found.start + found.length;
        if (wanted == Wanted::AnyFault && !r_.isProbing && found.type->group) TakeRestOfLine(component, found);
        const ObjectRef object = r_.Record(found, group_.tracksPlaces || hasRule);
        const bool breaksRule = hasRule && !found.IsInvalid() && !HoldsRule(component, occurrences, object);
        if (breaksRule) {
            r_.Trace(TraceEvent::RuleFailed, *component.type, found.start, found.length);
            found.fault = Fault::RuleFailed;
            found.isWarning = found.isClean = false;
            if (object)
                r_.MarkInvalid(object, Fault::RuleFailed);
            else
                r_.Record(found);
        }
        if (!found.isClean) {
            wasUnclean_ = true;
            const bool isOptional = IsOptional(index, occurrences);
            const bool nameIsEnough = wanted == Wanted::RightOrNamed || (wanted == Wanted::Right && r_.isRestarting);
            const bool isCertain = found.identity >= (nameIsEnough ? Identity::Named : Identity::Proven);
            if (!isCertain && wanted != Wanted::AnyFault) return GiveUp(mark);
            if ((!isCertain || breaksRule) && isOptional && GivesWay(index, found)) {
                r_.Undo(mark);
                r_.Decide(&component, cursor_.At(), kGaveWay);
                return Outcome::Missing;
            }
            const Misfit wrong = WrongPart(component, found, shouldEnd);
            const bool tells = found.IsInvalid() && (component.type->item || found.fault == Fault::TerminatorMissing);
            if (tells && !r_.isProbing && wrong.start >= r_.card.misfit.start) r_.card.misfit = wrong;
            const bool isFixed = group_.Is(InputGroup::Format::Fixed);
            if (!now_.exists && (type_.hasIdentifier || context_.isTrial || (isFixed && IsWrongSize(found.fault)))) {
                now_.isAbandoned = true;
                return Outcome::Missing;
            }
            if (misshapen_.type == kNoType && component.type->item && found.fault == Fault::WrongPresentation)
                misshapen_ = wrong;
        }
        if (cursor_.Delimits(DelimiterPlace::Postfix)) {
            const std::optional<uint32_t> length = cursor_.DelimiterAt(found.end);
            if (!length) {
                r_.Trace(TraceEvent::DelimiterMissing, type_, found.end);
                return GiveUp(mark);
            }
            found.end += *length;
            MeetDelimiter();
        }
        if (component.flags.Has(ComponentFlag::Sized) && !ReadSize(component, found)) return GiveUp(mark);

        if (breaksRule && now_.fault == Fault::None) now_.fault = Fault::BadComponent;
        now_.isClean = now_.isClean && found.isClean;
        if (!cursor_.IsBegun() && found.identity != Identity::Open)
            now_.identity = std::max(now_.identity, Identity::Named);
        now_.hasContent = now_.hasContent || !found.HasNothing();
        cursor_.TakePlace(found.end);
        const bool isIdentified = component.flags.Has(ComponentFlag::Identifier) && !found.IsInvalid() &&
                                  occurrences + 1 >= component.minimum;
        if (isIdentified) Prove();
        return Outcome::Found;
    }

    /// A group is told by where it should have ended.
    static Misfit WrongPart(const InputComponent& component, const Found& found, uint32_t shouldEnd) {
        const uint32_t start = component.type->item ? found.start : shouldEnd;
        return {.start = start,
                .length = component.type->item ? found.length : 0,
                .type = component.type->number,
                .fault = found.fault};
    }

    /// A line is right or wrong as a whole: what follows a record in place of its terminator, or of the delimiter
    /// before the next one, is its own up to there.
    void TakeRestOfLine(const InputComponent& component, Found& found) {
        const InputType& type = *found.type;
        const uint32_t from = found.end;
        if (found.fault != Fault::TerminatorMissing) {
            const bool isBetween =
                component.flags.Has(ComponentFlag::Restart) && cursor_.Delimits(DelimiterPlace::Infix);
            if (!isBetween || type.terminator) return;
            if (const uint32_t end = EndOfNothing(from, type)) {
                found.end = end;
                return;
            }
            found.fault = Fault::TerminatorMissing;
            found.isWarning = found.isClean = false;
        }
        uint32_t at = from, terminator = 0;
        for (; !r_.AtEnd(at); ++at) {
            terminator = TerminatorAt(at, type).value_or(0);
            if (terminator != 0 || (!type.terminator && r_.IsStop(at))) break;
            const char next = r_.Ahead(at, 1).front();
            const bool isAnother = at != from && type.initiator && IsNamedAt(at, &type);
            if (next == '\n' || next == '\r' || isAnother || r_.IsStop(at)) return;
        }
        found.length = at - found.start;
        found.end = at + terminator;
        r_.card.misfits.Add(found.start, {.start = from, .type = type.number, .fault = found.fault});
    }

    /// Behind empty columns, blanks and a CR, as some programs end their lines: the row lacks nothing. 0: more is there.
    uint32_t EndOfNothing(uint32_t at, const InputType& type) {
        const InputGroup& row = *type.group;
        while (!r_.AtEnd(at) && !r_.IsStop(at)) {
            const char next = r_.Ahead(at, 1).front();
            const bool isBlank = next == ' ' || next == '\r';
            const auto length = row.delimiter ? LengthOf(*row.delimiter, Edge::Delimiter, at, type) : std::nullopt;
            if (!isBlank && length.value_or(0) == 0) return 0;
            at += std::max(length.value_or(0), 1u);
        }
        return at;
    }

    static bool IsWrongSize(Fault fault) {
        return fault == Fault::WrongSize || fault == Fault::TooShort || fault == Fault::TooLong ||
               fault == Fault::TooFewComponents;
    }

    bool HoldsRule(const InputComponent& component, uint32_t occurrences, ObjectRef object) {
        return ComponentRuleHolds(r_.run, component.rule,
                                  {.card = &r_.card,
                                   .group = type_.number,
                                   .groupStart = start_,
                                   .groupMark = mark_.last,
                                   .component = component.type->number,
                                   .object = object,
                                   .occurrence = occurrences + 1,
                                   .level = static_cast<uint8_t>(r_.depth)});
    }

    void Prove() {
        if (!now_.exists) r_.Trace(TraceEvent::KnownToExist, type_, start_);
        now_.exists = true;
        now_.identity = Identity::Proven;
    }
    /// Data may have delimiters between them in many types, but before or behind them in few.
    void MeetDelimiter() {
        if (type_.hasIdentifier) return;
        if (group_.place != DelimiterPlace::Infix) return Prove();
        now_.exists = true;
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

    // --------------------------------------------------------------------------------------------------------- places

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

    Outcome ReadEmptyPlace(const InputComponent& component, bool isOptional) {
        const InputType& type = *component.type;
        if (component.flags.Has(ComponentFlag::Identifier)) return Outcome::Missing;
        const bool atEnd = r_.AtEnd(cursor_.At());
        if (group_.isExplicit) {
            const std::optional<uint32_t> end = cursor_.EndOfEmpty(component);
            if (!end || (!isOptional && type.needsContent)) return Outcome::Missing;
            cursor_.MoveTo(*end);
        } else if (type.needsContent || atEnd || (isOptional && !cursor_.IsDelimited())) {
            return Outcome::Missing;
        }
        uint32_t next = cursor_.At();
        if (cursor_.Delimits(DelimiterPlace::Postfix)) {
            const std::optional<uint32_t> length = cursor_.DelimiterAt(cursor_.At());
            if (!length) return Outcome::Missing;
            next += *length;
        } else if (atEnd && !cursor_.HasDelimiter()) {
            return Outcome::Missing;
        }
        if (group_.tracksPlaces)
            r_.Record({.type = &type, .start = cursor_.At(), .end = cursor_.At(), .valueStart = cursor_.At()}, true);
        cursor_.TakePlace(next);
        return Outcome::Empty;
    }

    // ------------------------------------------------------------------------------------------------ size components

    /// The size that a component tells for what follows it. False when it cannot be right.
    bool ReadSize(const InputComponent& component, const Found& found) {
        if (!found.type->item || found.IsInvalid()) return true;
        uint32_t size = r_.SizeOf(found);
        if (component.flags.Has(ComponentFlag::IncludesSelf)) {
            const uint32_t own = found.end - cursor_.At();
            if (size < own) {
                r_.Trace(TraceEvent::SizeTooSmall, *component.type, found.start);
                return false;
            }
            size -= own;
        }
        if (!r_.Reaches(found.end, size)) {
            r_.Trace(TraceEvent::SizeTooLarge, *component.type, found.start);
            if (found.end > r_.card.misfit.start)
                r_.card.misfit = {found.end, size, component.type->number, Misfit::Kind::TooMuch, r_.limit};
            return false;
        }
        cursor_.SetSize(size);
        return true;
    }

    /// A size that the components did not use up holds data that are no component.
    void SkipRestOfSize() {
        if (now_.isAbandoned || !cursor_.IsSized() || cursor_.At() >= r_.limit || r_.AtEnd(cursor_.At())) return;
        if (!now_.exists && (type_.hasIdentifier || context_.isTrial)) {
            now_.isAbandoned = true;
            return;
        }
        const uint32_t end = r_.limit;
        RecordForeign(group_.components.back(), cursor_.At(), end - cursor_.At());
        now_.isClean = false;
        cursor_.TakePlace(end);
    }

    // -------------------------------------------------------------------------------------- what else could stand here

    /// An optional occurrence with a fault makes room for another component that is right at the same place, where the
    /// content tells them apart.
    bool GivesWay(size_t index, const Found& found) {
        if (group_.ByPlace()) return false;
        if (group_.Is(InputGroup::Format::Plain) && found.type->item && !found.type->initiator) return true;
        for (size_t i = index + 1; i < group_.components.size(); ++i) {
            if (Fits(i)) return true;
            if (group_.components[i].minimum != 0) break;
        }
        return EndsByNumber(index) || (group_.comment && Probe([this] { return ReadComment(); }));
    }

    /// Whether a rule counts the last components of the group, as INDEX($) <= Rows, and the group around goes on here.
    bool EndsByNumber(size_t index) {
        const InputComponent& component = group_.components[index];
        const bool isLast = group_.order == InputGroup::Order::Sequence && index + 1 == group_.components.size();
        if (!isLast || type_.terminator || cursor_.IsDelimited() || !context_.group || component.rule == 0)
            return false;
        if (!TellsPresence(r_.run, component.rule, component.type->number, true)) return false;
        const auto fits = [this](const InputComponent& next) {
            return next.type && Probe([&] {
                       const Found found = r_.Read(*next.type, cursor_.At(), {.group = context_.group});
                       return found && found.isClean;
                   });
        };
        return r_.isProbing || std::ranges::any_of(context_.group->components, fits);
    }

    /// Whether the component is right here. Changes nothing.
    bool Fits(size_t index) {
        return Probe([&] {
            const uint32_t before = cursor_.At();
            return ReadOccurrence(index, 0, Wanted::RightOrNamed) == Outcome::Found && cursor_.At() != before;
        });
    }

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

    bool ReadComments() {
        if (!group_.comment || !(now_.hasContent || afterInitiator_ || isRoot_)) return false;
        bool found = false;
        while (ReadComment()) found = true;
        return found;
    }

    bool ReadComment() {
        return Attempt([this] {
            if (!TakeDelimiter() || r_.AtEnd(cursor_.At())) return false;
            const Found found =
                r_.Read(*group_.comment, cursor_.At(),
                        {.group = &group_, .ends = cursor_.IsDelimited() ? mark_.literals.stops : nullptr});
            if (!found || !found.isClean || found.end == cursor_.At()) return false;
            const bool needsDelimiter = cursor_.Delimits(DelimiterPlace::Postfix);
            const std::optional<uint32_t> length = needsDelimiter ? cursor_.DelimiterAt(found.end) : 0;
            if (!length) return false;
            r_.Record(found);
            cursor_.TakePlace(found.end + *length);
            return true;
        });
    }

    // -------------------------------------------------------------------------------------------------------- restart

    /// Whether data follow that the group still has to account for.
    bool MustGoOn() {
        if (restart_ == kNone || !CanRestart() || r_.AtEnd(cursor_.End())) return false;
        if (type_.terminator) return !EndsAt(cursor_.End());
        if (isRoot_ && isFull_ && r_.card.source.inBursts) return PartOfRecordBefore(cursor_.At()) != nullptr;
        return isRoot_ && !isFull_;
    }
    /// Whether the group's terminator stands there.
    bool EndsAt(uint32_t at) { return TerminatorAt(at, type_).has_value(); }
    /// The length of the type's terminator there, if it has one.
    std::optional<uint32_t> TerminatorAt(uint32_t at, const InputType& type) {
        if (!type.terminator) return std::nullopt;
        return LengthOf(*type.terminator, Edge::Terminator, at, type);
    }
    std::optional<uint32_t> LengthOf(const InputSyntax& syntax, Edge edge, uint32_t at, const InputType& type) {
        const Trace::Silence silence(r_.run.trace);
        const CardReader::Mark mark = r_.SetMark();
        const auto length = r_.Match(syntax, edge, at, type);
        r_.Undo(mark);
        return length;
    }
    /// Whether the initiator stands there by which one can tell the type, or the first part of it.
    bool IsNamedAt(uint32_t at, const InputType* type) {
        while (type && !type->initiator) type = FirstPart(*type);
        return type && LengthOf(*type->initiator, Edge::Initiator, at, *type).has_value();
    }
    /// What an object of the type begins with.
    static const InputType* FirstPart(const InputType& type) {
        if (!type.partitions.empty()) return type.partitions.front();
        return type.group && !type.group->components.empty() ? type.group->components.front().type : nullptr;
    }

    bool CanRestart() { return !context_.isTrial && !r_.isProbing && !r_.AtEnd(cursor_.At()) && !EndsAt(cursor_.At()); }

    /// Data that are no component: they become one invalid object of the restart component's type, up to where a
    /// component is right again. Returns that component.
    size_t Restart() {
        const InputComponent& component = group_.components[restart_];
        const uint32_t begin = cursor_.At();
        r_.Trace(TraceEvent::RestartBegins, *component.type, begin);
        if (component.maximum > 1 && restartCount_ >= component.maximum)
            r_.card.misfit = {begin, component.maximum, component.type->number, Misfit::Kind::TooMany};
        // The delimiter behind an empty place belongs to what follows.
        const uint32_t length = IsPlaceWithoutData() ? 0 : 1;
        const InputComponent* const part = PartOfRecordBefore(begin);
        std::vector<Object> around;
        if (part) {
            const std::vector<ObjectRef> forms = LatestForms();
            for (const ObjectRef form : forms) around.push_back(r_.card.objects.Get(form));
            r_.card.objects.DropAfter(r_.card.objects.Before(forms.back()));
        }
        r_.depth += part ? 1 : 0;
        const ObjectRef foreign = RecordForeign(part ? *part : component, begin, length);
        r_.depth -= part ? 1 : 0;
        r_.run.CallStatus(kRestarting);
        cursor_.TakePlace(begin + length);
        const Misfit before = r_.card.misfit;
        const auto [next, end] = FindComponent(begin);
        r_.card.misfit = before;  // the search looked at the same data from wrong places, too

        Object object = r_.card.objects.Get(foreign);
        object.length = end - begin;
        r_.card.objects.Change(foreign, object);
        for (Object record : around | std::views::reverse) {
            record.length = end - record.start;
            r_.card.objects.Add(record);
        }
        r_.Trace(TraceEvent::RestartEnds, *component.type, cursor_.At());
        r_.run.CallStatus("RESTART complete");
        now_.hasContent = true;
        now_.isClean = false;
        resumeWith_ = next == restart_ ? restartCount_ : 0;
        return next;
    }

    /// The object that was recorded last, and the same as its partitions.
    std::vector<ObjectRef> LatestForms() {
        CardObjects& objects = r_.card.objects;
        std::vector<ObjectRef> forms;
        for (ObjectRef ref = objects.Latest(); ref; ref = objects.Before(ref)) {
            const Object form = objects.Get(ref), latest = objects.Get(objects.Latest());
            if (form.level != latest.level || form.start != latest.start) break;
            forms.push_back(ref);
        }
        return forms;
    }
    /// Data that fit nowhere, but begin as a part that the record before them could have had there, are its own. Null
    /// when they do not.
    const InputComponent* PartOfRecordBefore(uint32_t at) {
        const InputType& record = *group_.components[restart_].type;
        const std::vector<ObjectRef> forms = LatestForms();
        if (forms.empty()) return nullptr;
        const Object object = r_.card.objects.Get(forms.front());
        const bool isBefore = object.type == record.number && object.level == r_.depth && object.End() == at;
        if (!isBefore || object.IsInvalid() || IsNamedAt(at, &record)) return nullptr;
        return EndNamedAt(r_.literals.Plan().Type(r_.card.objects.Get(forms.back()).type), at);
    }
    /// The part that the data begin as, if the type may end with it.
    const InputComponent* EndNamedAt(const InputType& record, uint32_t at) {
        const InputGroup* const group = record.terminator ? nullptr : record.group.get();
        if (!group || group->isTagged || group->order != InputGroup::Order::Sequence) return nullptr;
        for (const InputComponent& part : group->components | std::views::reverse) {
            if (!part.type) return nullptr;
            if ((part.minimum == 0 || part.maximum != 1) && IsNamedAt(at, part.type)) return &part;
            if (part.minimum != 0) return EndNamedAt(*part.type, at);
        }
        return nullptr;
    }
    bool IsPlaceWithoutData() {
        const bool isPlace = cursor_.Delimits(DelimiterPlace::Infix) && (cursor_.HasDelimiter() || !cursor_.IsBegun());
        return isPlace && cursor_.DelimiterAt(cursor_.At()).has_value();
    }

    /// The type whose terminator ends each record of a type that nothing marks at its beginning: a line. Else null.
    static const InputType* LineOf(const InputType* type) {
        if (!type || type->initiator) return nullptr;
        if (type->terminator) return type;
        const InputType* line = nullptr;
        for (const InputType* partition : type->partitions) {
            line = LineOf(partition);
            if (!line) break;
        }
        return line;
    }

    /// Moves a place before `until` behind what programs leave between lines: line ends of other systems, form feeds,
    /// marks of a file's beginning and end.
    uint32_t PassBetweenLines(uint32_t& at, uint32_t until) {
        using namespace std::string_view_literals;
        constexpr std::string_view kBeginning = "\xEF\xBB\xBF";
        while (at < until) {
            const std::string_view data = r_.Ahead(at, kBeginning.size());
            const bool isBeginning = data.starts_with(kBeginning);
            if (!isBeginning && "\0\n\v\f\r\x1A"sv.find(data.front()) == std::string_view::npos) break;
            at += isBeginning ? kBeginning.size() : 1;
        }
        return at;
    }

    struct Resumption {
        size_t component;
        uint32_t end;  ///< of the data before it: a terminator of their own stands behind them, as with right ones
    };
    /// Moves to the first place where a component from the restart component on is right, or the group can end. The
    /// rest of a wrong line can look like a right one, so lines begin where others have ended.
    Resumption FindComponent(uint32_t begin) {
        const Changed restarting(r_.isRestarting, true);
        const InputType& record = *group_.components[restart_].type;
        const InputType* const line = LineOf(&record);
        uint32_t lineStart = line ? begin + TerminatorAt(begin, *line).value_or(0) : 0;
        bool isWithinLine = false;
        size_t next = restart_;
        uint32_t end = 0, behindEnd = 0;
        while (!r_.AtEnd(cursor_.At()) && !EndsAt(cursor_.At())) {
            const uint32_t at = cursor_.At();
            if (line && !isWithinLine && lineStart <= at) isWithinLine = PassBetweenLines(lineStart, at) < at;
            bool found = false;
            for (size_t i = restart_; i < group_.components.size() && !found; ++i) {
                found = !((isWithinLine || lineStart > at) && LineOf(group_.components[i].type)) && Fits(i);
                if (found) next = i;
                if (group_.components[i].minimum != 0 && i != restart_) break;
            }
            if (found) break;
            if (const auto lineEnd = line ? TerminatorAt(at, *line) : std::nullopt) {
                lineStart = at + *lineEnd;
                isWithinLine = false;
            }
            const auto length = TerminatorAt(at, record);
            if (length && at >= behindEnd) {
                end = at;
                behindEnd = at + *length;
            }
            cursor_.TakePlace(at + 1);
            r_.run.CountStep(kRestarting);
        }
        return {next, behindEnd == cursor_.At() ? end : cursor_.At()};
    }

    // ----------------------------------------------------------------------------------------- choice, and any order

    void ReadChoice() {
        const auto count = static_cast<uint32_t>(group_.components.size());
        size_t unclean = kNone;
        if (const auto decided = r_.Decided(&type_, start_)) {
            unclean = *decided;
        } else {
            for (uint32_t i = 0; i < count; ++i) {
                if (!TryAlternative(i, 0, unclean)) continue;
                if (i != 0) r_.Decide(&type_, start_, i);
                ReadComments();
                return;
            }
            r_.Decide(&type_, start_, static_cast<uint32_t>(std::min<size_t>(unclean, count)));
        }
        if (unclean < count && ReadOccurrence(unclean, 0, Wanted::AnyFault) == Outcome::Found) {
            ReadComments();
            return;
        }
        now_.isAbandoned = !isRoot_;
        now_.fault = Fault::TooFewComponents;
        now_.isClean = false;
    }

    bool TryAlternative(size_t index, uint32_t occurrences, size_t& unclean) {
        wasUnclean_ = false;
        const bool found = Attempt([&] {
            const uint32_t before = cursor_.At();
            return ReadOccurrence(index, occurrences, Wanted::Right) == Outcome::Found && cursor_.At() != before &&
                   !now_.isAbandoned;
        });
        if (!found && wasUnclean_ && unclean == kNone) unclean = index;
        return found;
    }

    void ReadUnordered() {
        const size_t count = group_.components.size();
        std::vector<uint32_t> found(count);
        while (!now_.isAbandoned) {
            const size_t next = ReadAny(found);
            if (next != kNone) {
                ++found[next];
            } else if (!ReadComments() && !ReadOneTooMany(found)) {
                break;
            }
        }
        // In any order, the parts that are here are no worse a proof for coming without the others.
        if (now_.hasContent && !type_.hasIdentifier) now_.exists = true;
        constexpr uint32_t kMostShown = 255;
        for (size_t i = 0; i < count; ++i) {
            const InputComponent& component = group_.components[i];
            if (found[i] >= component.minimum || MayBeEmpty(component)) continue;
            const uint32_t missing = std::min(component.minimum - found[i], kMostShown);
            for (uint32_t place = 0; place < missing && !now_.isAbandoned; ++place) MissRequired(i, found[i]);
        }
    }

    /// The component that was found here: one that is right, else one with a fault where something has to stand.
    size_t ReadAny(const std::vector<uint32_t>& found) {
        const uint32_t at = cursor_.At();
        size_t unclean = kNone;
        if (const auto decided = r_.Decided(&type_, at)) {
            unclean = *decided;
        } else {
            for (uint32_t i = 0; i < found.size(); ++i) {
                const uint32_t most = group_.components[i].maximum;
                if ((most != 0 && found[i] >= most) || !TryAlternative(i, found[i], unclean)) continue;
                if (i != 0) r_.Decide(&type_, at, i);
                return i;
            }
            if (unclean == kNone || !(cursor_.IsDelimited() || now_.exists || afterInitiator_)) return kNone;
            r_.Decide(&type_, at, static_cast<uint32_t>(unclean));
        }
        return ReadOccurrence(unclean, found[unclean], Wanted::AnyFault) == Outcome::Found && cursor_.At() != at
                   ? unclean
                   : kNone;
    }

    /// One more of a component that has its maximum, unless its data could be anything.
    bool ReadOneTooMany(const std::vector<uint32_t>& found) {
        for (size_t i = 0; i < group_.components.size(); ++i) {
            const InputComponent& component = group_.components[i];
            if (component.maximum == 0 || found[i] < component.maximum || !component.type) continue;
            if (component.type->FitsAnything()) continue;
            if (!Fits(i)) continue;
            {
                const Changed oneTooMany(isOneTooMany_, true);
                ReadOccurrence(i, found[i], Wanted::RightOrNamed);
            }
            if (now_.fault == Fault::None) now_.fault = Fault::BadComponent;
            now_.isClean = false;
            return true;
        }
        return false;
    }

    void TraceAt(TraceEvent event, size_t index, uint32_t occurrence, int64_t number = 0) {
        TraceFacts facts = r_.Facts(type_, cursor_.At(), 0);
        facts.component = static_cast<uint16_t>(index + 1);
        facts.occurrence = occurrence;
        facts.number = number;
        r_.run.trace.Write(event, facts);
    }

    CardReader& r_;
    const InputType& type_;
    const InputGroup& group_;
    const Context& context_;
    const CardReader::Mark mark_;
    const uint32_t start_;
    const bool afterInitiator_;
    const CardReader::Occurrence place_;
    bool isRoot_ = false;
    bool isOutermost_ = false;  // the root, or the only group in it

    GroupCursor cursor_;
    State now_;
    bool wasUnclean_ = false;    // an occurrence with a fault was met
    bool isOneTooMany_ = false;  // the next occurrence is right but for its number
    Misfit misshapen_;           // the first item that is not of its form

    size_t restart_ = kNone;     // the last restart component that was reached
    uint32_t restartCount_ = 0;  // its occurrences
    uint32_t resumeWith_ = 0;    // occurrences of the component that a restart goes on with
    size_t complete_ = 0;        // the components before this one had their minimum
    bool isFull_ = false;        // the component that was read last had its maximum
};

}  // namespace

void ReadGroup(CardReader& reader, const Context& context, Found& found) {
    GroupReader(reader, context, found).Read(found);
}

}  // namespace weft::engine
