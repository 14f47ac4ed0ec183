/*
 * Writes the objects of an output card with their syntax, and stands in for those that are
 * missing. OutputText holds syntax back until data follow, FieldWriter forms the bytes of an item,
 * and this code joins the two and records what was written. Begin comes first; then Open and Close
 * enclose each group, with BeginPlace and EndPlace around each component and one of the Place
 * methods or LeavePlace between them. Every object that is written ends in Record, which places it
 * by the groups still open. Types marked as outside get their syntax from an exit instead of the
 * map.
 */
#include "engine/output/object_writer.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <utility>

#include "engine/rules/debugger.h"
#include "engine/rules/value_forms.h"
#include "engine/types/item_rules.h"
#include "engine/values/literal_text.h"
#include "formats/calls/exit_param.h"
#include "formats/query_blocks.h"
#include "host/immortal.h"

namespace weft::engine {
namespace {

// A type that was met before answers with its own release alone, which is absent at that point.
// This ends the recursion for types that contain themselves.
bool HasRelease(const InputType& type, std::set<const InputType*>& seen) {
    if (type.release || !type.group || !seen.insert(&type).second) return type.release.has_value();
    return std::ranges::any_of(type.group->components, [&](const InputComponent& component) {
        return component.type && HasRelease(*component.type, seen);
    });
}

const InputSyntax* UnseenRelease(const Run& run, const Card& card) {
    std::set<const InputType*> seen;
    // The tree of types is searched only for cards of the database adapter, and one release
    // anywhere in it is enough to do without the unseen one.
    if (card.source.adapter != CARD_ADAPTER_DATABASE || HasRelease(run.map.input->Type(card.record.type), seen))
        return nullptr;
    // Made on first use and shared by all later writers.
    static Immortal<InputSyntax> release{[] {
        InputSyntax made;
        made.literal = SyntaxLiteral(GetCharset(kCharsetAscii), CodeLiteral({&kUnseenRelease, 1}));
        return made;
    }()};
    return &*release;
}

}  // namespace

// Whether an unseen release is needed is settled here once, from the card's type; the methods
// below only test the pointer.
ObjectWriter::ObjectWriter(Run& run, Card& card, LiteralsInForce& literals, Losses& losses, OutputText& text,
                           FieldWriter& fields, Recording recording)
    : run_(run),
      plan_(*run.map.output),
      card_(card),
      literals_(literals),
      text_(text),
      fields_(fields),
      losses_(losses),
      outside_(run, card),
      recording_(recording),
      unseenRelease_(UnseenRelease(run, card)) {}

// Needed before each build. Items given earlier would otherwise still count in GivesValue, and a
// wanted type left over would name the wrong object.
void ObjectWriter::Begin() {
    open_.clear();
    givenItems_.clear();
    outside_.Begin();
    wantedType_ = kNoType;
    hasInvalid_ = false;
}

// -------------------------------------------------------------------------------------------------------------- groups

/// Whether its own text is written, from which readers then learn the item's value. What the card's data say of that
/// goes before.
bool ObjectWriter::GivesValue(const OutputSyntax& syntax) const {
    return syntax.givesValue && !syntax.text.empty() &&
           std::ranges::find(givenItems_, syntax.item) == givenItems_.end();
}

// Syntax that an item decides uses the item's current value, and the map's own text while there is
// none. If the default is "*" and the data gave "+", later groups are written with "+".
std::string_view ObjectWriter::CurrentText(const OutputSyntax& syntax) const {
    if (syntax.item == kNoType || GivesValue(syntax)) return syntax.text;
    const std::string_view value = text_.ValueOf(syntax.item);
    return value.empty() ? std::string_view(syntax.text) : value;
}

// Compares the texts in force now, so groups whose delimiters come from different items share them
// only while the values agree.
bool ObjectWriter::SharesDelimiter(const OutputType& type, const OpenGroup* around) const {
    return type.isExplicit && around && around->type.isExplicit && !type.terminator.IsGiven() &&
           CurrentText(type.delimiter) == CurrentText(around->type.delimiter);
}

// AskOutside has already taken back what the exit wanted gone, so the new start is held behind
// what remains.
void ObjectWriter::HoldStart(const OutputType& type, bool isFirm) {
    if (!type.input->outside) return text_.Hold(TextOf(type.initiator), isFirm);
    AskOutside(type, XML_EXIT_GROUP_START);
    text_.Hold(outside_.Start(), isFirm);
}

// Held rather than written even though it is firm, so that an outside object that follows can
// still take it back.
void ObjectWriter::HoldEnd(const OutputType& type) {
    if (!type.input->outside) return text_.Hold(TextOf(type.terminator), true);
    AskOutside(type, XML_EXIT_GROUP_END);
    text_.Hold(outside_.End(), true);
}

// What the exit wants taken back is taken back even when it fails; the failure marks the output as
// invalid.
bool ObjectWriter::AskOutside(const OutputType& type, uint16_t exit, std::string_view value) {
    const bool isWritten = outside_.Ask(type, exit, value);
    if (!isWritten) hasInvalid_ = true;
    text_.TakeBack(outside_.TakenBack());
    return isWritten;
}

// Puts the literals that end data inside the group in force, each with the release that can escape
// it. The caller has to save the state first, as nothing here undoes it.
void ObjectWriter::AddLiterals(const OutputType& type, const OpenGroup* around) {
    const InputType& input = *type.input;
    const InputSyntax* release = input.release ? &*input.release : unseenRelease_;
    if (input.terminator) {
        // A group with both an initiator and a terminator encloses its data, so it gets a scope of
        // its own.
        if (input.initiator) literals_.BeginScope();
        const InputType* outer = around ? around->type.input : nullptr;
        // Only the terminator looks to the group around for a release; the delimiter below never
        // does.
        const InputSyntax* inherited = outer && outer->release ? &*outer->release : nullptr;
        literals_.Add(*input.terminator, release ? release : inherited);
    }
    // On a page, the delimiter counts only if there is a release to escape it with.
    if (input.group->delimiter && (!type.isPage || release)) literals_.Add(*input.group->delimiter, release);
}

// Puts the group's literals in force just long enough to learn its stops. The pointer is returned
// after the state was restored, so the set must outlive that state.
const StopSet* ObjectWriter::EndsInside(const OutputType& type, const OpenGroup* around) {
    const LiteralsInForce::State outside = literals_.Save();
    AddLiterals(type, around);
    const StopSet* const stops = &literals_.Stops();
    literals_.Restore(outside);
    return stops->Empty() ? nullptr : stops;
}

OpenGroup ObjectWriter::Open(const OutputType& type, const OpenGroup* around, uint32_t occurrence) {
    if (open_.size() >= kDeepestOutput) Abort(kMapInternalError, "Too many groups of the output lie in each other");
    // The address of a parameter shows how far the stack has grown, since nested groups mean
    // nested calls.
    run_.CheckStack(&around);
    // Taken first, so that this group uses up the wanted type and not an object inside it.
    const TypeId known = KnownAs(type);
    HoldStart(type, false);
    // Made after the start is held, so the group's own start offset lies behind its initiator.
    OpenGroup group{type, around, SharesDelimiter(type, around), text_.Placed(), text_.Position()};
    group.literals = literals_.Save();
    AddLiterals(type, around);
    // Close pops this entry before it records the group, so both reckon the same level: 3 for a
    // group inside two others.
    open_.push_back(
        {known, static_cast<uint8_t>(open_.size() + 1), card_.objects.Latest(), occurrence, plan_.Type(known).input});
    Trace(TraceEvent::Building, known, group.start);
    return group;
}

bool ObjectWriter::Close(OpenGroup& group) {
    const OpenObject object = open_.back();
    open_.pop_back();
    literals_.Restore(group.literals);
    const bool isOutside = group.type.input->outside;
    // Nothing was placed since Open. An outside group still tells its exit of the end, with a flag
    // in place of text, so that the exit is not left with an open group.
    if (text_.Placed() == group.placed) {
        if (isOutside && !outside_.Ask(group.type, XML_EXIT_GROUP_END, {}, true)) hasInvalid_ = true;
        return false;
    }

    text_.RecordPlaces();
    // Decides what becomes of delimiters behind the last data. They may stay held only if the
    // group around uses the same delimiter and could go on.
    if (!isOutside) text_.Settle(group.sharesDelimiter);
    if (open_.empty() && recording_ != Recording::Possible) group.start = 0;  // a card's own object has all of its data
    // Outside syntax is still held here, so the end is a position that includes held text;
    // otherwise it is the count of bytes written. Both are read before the group's end is added.
    const uint32_t end = isOutside ? text_.Position() : card_.data.Written();
    if (isOutside) {
        HoldEnd(group.type);
    } else if (group.type.terminator.IsGiven()) {
        text_.Append(TextOf(group.type.terminator));
    }
    // The group is written all the same, but noted on the card as lacking and recorded as invalid.
    if (group.isIncomplete) {
        Trace(TraceEvent::InputNotAvailable, object.type, group.start, 0, group.missing);
        card_.lacking.Add(group.start, object.type, group.missing);
    }
    const ObjectRef recorded = Record(object.type, group.start, end - group.start,
                                      group.isIncomplete ? ObjectFault::TooFewComponents : ObjectFault::None);
    // If data follow in the group around, the delimiters still held belong to this object too, so
    // its length has to be able to grow.
    if (recorded && group.sharesDelimiter) text_.LeaveOpen(recorded);
    return true;
}

void ObjectWriter::BeginPlace(OpenGroup& group, bool isRequired) {
    constexpr size_t kMostHeld = size_t{1} << 30;
    // Long runs of absent components pile up held text without writing anything, so its memory is
    // bounded here. One more delimiter may still go over the limit.
    if (text_.HeldMemory() > kMostHeld) Abort(kMapNoMemory);
    const OutputType& type = group.type;
    // Firm delimiters are those of required components in explicit groups, where position tells a
    // reader which component is meant. The others vanish if nothing follows them.
    if (type.delimited == OutputType::Delimited::Before ||
        (type.delimited == OutputType::Delimited::Between && group.hasPlace))
        text_.Hold(TextOf(type.delimiter), isRequired && type.isExplicit);
}

/// There is no object for the place. False when there is no place, either.
bool ObjectWriter::LeavePlace(OpenGroup& group, const ComponentPlace& place, const OutputText::Mark& before,
                              const OutputText::Mark& behind) {
    // An optional component whose place need not be kept leaves no trace: going back to `before`
    // removes its delimiter as well.
    if (!place.isRequired && !place.staysEmpty) {
        outside_.Copy({}, false);
        text_.Restore(before);
        // Components are numbered from 1, so number 3 is at index 2. Zero names none, and the test
        // keeps the subtraction from wrapping round.
        if (place.component != 0)
            for (const TypeId mark : literals_.LackMarksOf(group.Input().components[place.component - 1u]))
                Record(mark, text_.Position(), 0);
        return false;
    }
    // Keeps what was held up to `behind`, and drops what a failed attempt to build the object held
    // after it.
    text_.Restore(behind);
    if (group.Input().tracksPlaces && place.type != kNoType && IsRecorded(*plan_.Type(place.type).input))
        text_.HoldPlace(place.type, static_cast<uint8_t>(open_.size() + 1), before, behind);
    if (place.isRequired) {
        // The first component that fails names the gap; later ones do not overwrite it.
        if (!HoldNothing(place.type, &group) && !group.isIncomplete) {
            group.isIncomplete = true;
            group.missing = place.component;
        }
        return true;
    }
    // An optional place that stays empty also keeps the delimiters that go with it, but loosely,
    // so they disappear at the end of a group that does not share them.
    for (uint32_t i = 0; i < place.sharedDelimiters; ++i) text_.Hold(TextOf(group.type.delimiter), false);
    return true;
}

// Behind a built object the delimiter is written at once. Behind an absent one it is only held, as
// it is needed only if something follows or the component is required.
void ObjectWriter::EndPlace(OpenGroup& group, bool isRequired, bool isBuilt) {
    group.hasPlace = true;
    const OutputType& type = group.type;
    if (type.delimited != OutputType::Delimited::Behind) return;
    if (isBuilt)
        text_.Append(TextOf(type.delimiter));
    else
        text_.Hold(TextOf(type.delimiter), isRequired && type.isExplicit);
}

// ------------------------------------------------------------------------------------------------- objects with data

bool ObjectWriter::PlaceItem(const OutputType& type, const OpenGroup* around, const Value& value) {
    // The bytes are made first, then escaped and checked for delimiters, and only then placed,
    // since the room reserved depends on the final size.
    FieldWriter::Field field = fields_.Make(type, around && around->type.isFixed, value);
    if (field.hasNull) Trace(TraceEvent::ContainsNull, type.input->number, text_.Position());
    const bool isOutside = type.input->outside;
    const InputType* const group = around ? around->type.input : nullptr;
    std::string_view written = field.bytes;
    // Binary items and those of an exit are never searched for delimiters. Without releases, the
    // search is also spared when the value brings its own syntax or cannot hold an end.
    if (!isOutside && !type.item->input->binary &&
        (HasReleases() || (!value.hasSyntax && type.item->MayHoldEnd(written)))) {
        const StopSet& stops = fields_.StopsOf(*type.input, group);
        if (HasReleases()) written = fields_.Release(*type.input, stops, field.bytes);
        if (!value.hasSyntax) field.end = fields_.EndWithin(type, group, stops, written, true);
    }
    if (!field.IsWhole()) losses_.Add(run_, text_.Position(), *type.input, value, field);
    if (isOutside) return PlaceOutsideItem(type, field);
    const TypeId known = KnownAs(type);

    const std::string_view initiator = TextOf(type.initiator), terminator = TextOf(type.terminator);
    // All three pieces are reserved at once, so that they lie next to each other behind any held
    // text.
    char* place = text_.Reserve(initiator.size() + written.size() + terminator.size());
    for (const std::string_view piece : {initiator, written, terminator}) {
        // Skipped because an empty view may have a null pointer, which memcpy must not get even
        // for 0 bytes.
        if (piece.empty()) continue;
        std::memcpy(place, piece.data(), piece.size());
        place += piece.size();
    }
    if (type.input->IsSyntaxItem()) {
        // Later syntax and escapes depend on this value, so it is learned in its form without
        // releases. The list of given items keeps each number once.
        literals_.Learn(type.input->number, field.bytes);
        if (std::ranges::find(givenItems_, type.input->number) == givenItems_.end())
            givenItems_.push_back(type.input->number);
    }
    // Reserving has already moved the count past the terminator: with 50 bytes written and a
    // terminator of 1, the value ends at 49.
    const auto end = static_cast<uint32_t>(card_.data.Written() - terminator.size());
    const auto withoutPads = [&](std::string_view text) {
        return type.item->input->pad.text.empty() ? text : WithoutPads(*type.item->input, text);
    };
    const std::string_view bare = withoutPads(written);
    // Compares addresses, not contents: if nothing was escaped, `written` is still the very view
    // of field.bytes.
    const bool isReleased = written.data() != field.bytes.data();
    // Rules that read the object get the text as it was given, not with its escapes.
    const std::string_view given = isReleased && field.plain.empty() ? field.bytes : field.plain;
    // The object leaves out pads at both ends. If "  AB " ends at 49, 3 bytes lie from the A to
    // the end, so it starts at 46 with length 2. This needs WithoutPads to return a view into the
    // text it gets.
    Record(known, end - static_cast<uint32_t>(written.data() + written.size() - bare.data()),
           static_cast<uint32_t>(bare.size()), field.fault, withoutPads(given));
    return true;
}

// Copies a large value piece by piece instead of reading it into memory. It gives way to PlaceItem
// when an object or trace would need text that differs from the bytes written, when escaping would
// have to cut a set that cannot be cut, or when the value does not pass the item's rules.
bool ObjectWriter::PlaceLargeItem(const OutputType& type, const OpenGroup* around, const Value& value) {
    const bool isReleased = HasReleases() && !type.item->input->binary;
    const InputType* const group = around ? around->type.input : nullptr;
    const bool isOther = isReleased || !type.item->input->pad.text.empty();  // than what an object for it tells
    if ((isOther && (IsRecorded(*type.input) || run_.trace.Output())) || (isReleased && !CanBeCut(*type.input->set)) ||
        !fields_.Passes(type, fields_.FormOf(type, around && around->type.isFixed), value))
        return PlaceItem(type, around, ReadObject(run_, *value.card, value.object));

    const TypeId known = KnownAs(type);
    text_.Append(TextOf(type.initiator));
    const uint32_t start = card_.data.Written();
    const Object original = value.card->objects.Get(value.object);
    const uint32_t size = value.card->SizeOf(value.object, original);
    const StopSet& stops = fields_.StopsOf(*type.input, group);
    std::string copy;
    bool isSought = !type.item->input->binary;  // what ends the data before they are over
    // A value of no bytes skips the loop, but still gets its initiator, terminator and object.
    for (uint32_t at = 0; at < size;) {
        const std::string_view piece = value.card->Piece(value.object, original, at, largeValues.pieceSize, copy);
        FieldWriter::Released part{piece, piece.size()};
        const bool isLast = at + piece.size() == size;
        if (isReleased) part = fields_.ReleasePiece(*type.input, stops, piece, isLast);
        if (isSought) {
            const std::string_view end = fields_.EndWithin(type, group, stops, part.text, isLast);
            isSought = end.empty();
            // Told only once for a value. The sentence shows the piece in which the end was found,
            // not the whole value.
            if (!isSought) losses_.Add(run_, start, *type.input, MakeText(piece, type.input->set->code), {.end = end});
        }
        text_.Append(part.text);
        // Escaping may leave the end of a piece for the next round: if 998 of 1000 bytes are
        // taken, the next piece starts at 998. So `taken` must never be 0 here.
        at += static_cast<uint32_t>(part.taken);
    }
    const uint32_t end = card_.data.Written();
    text_.Append(TextOf(type.terminator));
    Record(known, start, end - start);
    return true;
}

/// What comes behind the object is held back, so that the next object may still replace its end.
bool ObjectWriter::PlaceOutsideItem(const OutputType& type, const FieldWriter::Field& field) {
    const TypeId known = KnownAs(type);
    // If the count differs after the exit was asked, the newest fault came from this item, and its
    // place is filled in once the item has one.
    const uint32_t faults = card_.outsideFaults.count;
    const bool isWritten = AskOutside(type, XML_EXIT_ITEM_DATA, field.bytes);
    text_.Hold(outside_.Start(), false);
    // When the exit gives an escaped form, that is written, while the object keeps the plain bytes
    // as its value.
    const bool isEscaped = !outside_.Escaped().empty();
    const std::string_view written = isEscaped ? outside_.Escaped() : field.bytes;
    text_.Append(written);
    const auto length = static_cast<uint32_t>(written.size());
    const uint32_t start = card_.data.Written() - length;
    if (card_.outsideFaults.count != faults) card_.outsideFaults.PlaceLast(start);
    Record(known, start, length, isWritten ? field.fault : ObjectFault::WrongPresentation,
           isEscaped ? field.bytes : std::string_view());
    text_.Hold(outside_.End(), true);
    return true;
}

// Writes ready-made text for a whole group, without going into its components. For an empty text
// it returns before KnownAs, so the wanted type stays for the next object.
bool ObjectWriter::PlaceGroupText(const OutputType& type, std::string_view text) {
    if (text.empty()) return false;
    const TypeId known = KnownAs(type);
    text_.Hold(TextOf(type.initiator), false);
    std::string copy;
    // The unseen release is doubled wherever it occurs in the text, so that readers do not take it
    // for an escape: 10 bytes with one of them become 11.
    if (unseenRelease_ && text.find(kUnseenRelease) != text.npos) {
        for (const char c : text) copy.append(c == kUnseenRelease ? 2 : 1, c);
        text = copy;
    }
    text_.Append(text);
    const uint32_t end = card_.data.Written();
    if (type.terminator.IsGiven()) text_.Append(TextOf(type.terminator));
    const auto length = static_cast<uint32_t>(text.size());
    Record(known, end - length, length);
    return true;
}

// Writes a group that has only its syntax. Unlike in Open, the start is taken before the initiator
// is held, so the object covers the syntax as well.
bool ObjectWriter::PlaceEmptyGroup(const OutputType& type, const OpenGroup* around) {
    const OutputText::Mark mark = text_.SetMark();
    const uint32_t start = text_.Position();
    if (!HoldEmptyGroup(type, around)) {
        text_.Restore(mark);
        return false;
    }
    const TypeId known = KnownAs(type);
    // Adds no bytes of its own, but makes the held syntax count as written before the object is
    // recorded.
    text_.Append({});
    Record(known, start, text_.Position() - start);
    return true;
}

// A named empty value stands without a terminator, and with an initiator only if the item says so.
// Otherwise the form for an absent value stands between both.
bool ObjectWriter::PlaceWithoutValue(const OutputType& type, const OpenGroup* around) {
    if (type.input->outside) return PlaceOutsideItem(type, {});
    const OutputItem& item = *type.item;
    const TypeId known = KnownAs(type);
    const bool isNamed = !item.emptyValue.empty();
    if (!isNamed || item.emptyHasInitiator) text_.Append(TextOf(type.initiator));
    text_.Append(isNamed ? item.emptyValue : fields_.FormOf(type, around && around->type.isFixed).absent);
    const uint32_t end = card_.data.Written();
    if (!isNamed) text_.Append(TextOf(type.terminator));
    // The length is 0 and the start lies behind the text, so what stands for the missing value is
    // not read as the value.
    Record(known, end, 0);
    return true;
}

// ----------------------------------------------------------------------------------------------------- missing objects

/// What stands for a required object that there is not. False when its type needs more than that.
bool ObjectWriter::HoldNothing(TypeId number, const OpenGroup* around) {
    // Without a type there is nothing to hold, and nothing is lacking.
    if (number == kNoType) return true;
    const OutputType& type = plan_.Type(number);
    if (!type.item) return HoldEmptyGroup(type, around);
    const OutputItem& item = *type.item;
    if (type.input->outside) {
        AskOutside(type, XML_EXIT_ITEM_DATA);
        text_.Hold(outside_.Start(), true);
        text_.Hold(outside_.End(), true);
        // The exit has to give some text, and must not report that it lacks the value.
        return !outside_.Start().empty() && !outside_.LacksValue();
    }
    if (!item.emptyValue.empty()) {
        if (item.emptyHasInitiator) text_.Hold(TextOf(type.initiator), true);
        text_.Hold(item.emptyValue, true);
        return true;
    }
    const std::string& text = fields_.FormOf(type, around && around->type.isFixed).absent;
    if (text.empty()) {
        // The group is invalid then, but what follows in it stands at its place.
        if (around && around->type.isFixed) text_.Hold(item.blank, true);
        return !type.input->needsContent;
    }
    text_.Hold(TextOf(type.initiator), true);
    text_.Hold(text, true);
    text_.Hold(TextOf(type.terminator), true);
    return true;
}

/// The syntax that shows that a required group is there, and what holds the places of its required components.
bool ObjectWriter::HoldEmptyGroup(const OutputType& type, const OpenGroup* around) {
    // A type that is already being built around this one would call for itself without end, so the
    // search stops there. Types are compared by address.
    for (const OpenGroup* outer = around; outer; outer = outer->around)
        if (&outer->type == &type) return type.input->outside && !type.input->needsContent;
    const InputGroup& input = *type.input->group;
    // Neither partitions nor a choice say which components to stand in for, so nothing is held.
    if (!type.input->partitions.empty() || input.order == InputGroup::Order::Choice) return !type.input->needsContent;

    HoldStart(type, true);
    OpenGroup group{type, around, SharesDelimiter(type, around)};
    bool isComplete = true;
    for (const InputComponent& component : input.components) {
        if (!component.type) continue;
        // A fixed group has to fill all its room: with a minimum of 1 and a maximum of 3, three
        // places are held instead of one.
        const uint32_t required = type.isFixed ? std::max(component.minimum, component.maximum) : component.minimum;
        for (uint32_t i = 0; i < required; ++i) {
            BeginPlace(group, true);
            // The call comes first in the &&, so that later components still get their places
            // after one has failed.
            isComplete = HoldNothing(component.type->number, &group) && isComplete;
            EndPlace(group, true, false);
        }
        const bool isLast = &component == &input.components.back();
        // Behind the last component, empty places matter only if the group around goes on with the
        // same delimiter.
        if (!input.isExplicit || (isLast && !group.sharesDelimiter)) continue;
        const ComponentPlace place{.staysEmpty = true, .sharedDelimiters = component.sharedDelimiters};
        // The function that would build the object always says no, so each further place is merely
        // left empty.
        for (uint32_t i = required; i < component.maximum; ++i) FillPlace(group, place, [] { return false; });
    }
    if (!group.sharesDelimiter) text_.DropLoose();
    HoldEnd(type);
    return isComplete;
}

// ------------------------------------------------------------------------------------------------------------- objects

TypeId ObjectWriter::KnownAs(const OutputType& type) {
    // Reading the wanted type also clears it, so it names one object only. An object whose own
    // type is already of the wanted one keeps its more exact type.
    const TypeId wanted = std::exchange(wantedType_, kNoType);
    const TypeId own = type.input->number;
    return wanted == kNoType || IsOfType(own, wanted) ? own : wanted;
}

// The last case is for runs where recording may yet be needed: it takes in the types marked for it
// and the card's own object, which is met when no group is open.
bool ObjectWriter::IsRecorded(const InputType& type) const {
    return plan_.IsRecorded(type.number) || (type.isRecordedForAudit && run_.settings.auditLogOpen) ||
           recording_ == Recording::All || (recording_ == Recording::Possible && (type.isRecorded || open_.empty()));
}

/// Also as the partitioned types of which it is a partition.
ObjectRef ObjectWriter::Record(TypeId number, uint32_t start, uint32_t length, ObjectFault fault,
                               std::string_view ownValue) {
    // Goes from the type to those it is a partition of, and adds one object for each that is
    // recorded, all with the same start and length. A fault overrides the choice, so invalid
    // objects are always there to be found.
    const bool isInvalid = fault != ObjectFault::None;
    hasInvalid_ |= isInvalid;
    ObjectRef ref;
    for (const InputType* type = plan_.Type(number).input; type; type = type->whole) {
        run_.CountObject();
        if (run_.trace.Output()) {
            const TraceEvent built = type->item ? TraceEvent::BuiltWithValue : TraceEvent::Built;
            Trace(isInvalid ? TraceEvent::BuiltInvalid : built, type->number, start, length);
        }
        if (!isInvalid && !IsRecorded(*type)) continue;
        Object object{type->number, static_cast<uint8_t>(open_.size() + 1), {}, start, length};
        if (isInvalid) object.SetFault(fault, ObjectFlag::Invalid);
        // Overwritten on each round, so the caller gets the widest type that was recorded, or an
        // empty reference if none was.
        ref = card_.objects.Add(object);
        if (!ownValue.empty()) card_.objects.StoreValue(ref, ownValue);
    }
    if (run_.debugger) run_.debugger->TellPlaced();
    return ref;
}

void ObjectWriter::Trace(TraceEvent event, TypeId type, uint32_t start, uint32_t length, uint16_t component) {
    if (!run_.trace.Output()) return;
    run_.trace.Write(event, {
                                .card = &card_,
                                .offset = start,
                                .length = length,
                                .component = component,
                                .map = map_,
                                .type = type,
                            });
}

}  // namespace weft::engine
