// Initiators, delimiters and terminators, and what stands where something is missing.

#include <algorithm>
#include <cstring>
#include <utility>

#include "engine/output/card_builder.h"
#include "engine/rules/debugger.h"
#include "formats/calls/exit_param.h"

namespace weft::engine {
namespace {

// Keeps the syntax of an output card back until it is clear whether data follow. Text in held_
// goes out ahead of the next data in Reserve, and firm_ says how much of its front stands even if
// no data come. Open holds a group's start, BeginPlace and EndPlace set the delimiters around each
// component, LeavePlace deals with one that was not built, and Close settles the held text and
// calls Record. Open and Close must pair, because open_ gives the level of the objects and the
// literals in force are restored on closing.
constexpr size_t kMostHeld = size_t{1} << 30;

}  // namespace

// --------------------------------------------------------------------------------------------------------------- bytes

char* CardBuilder::Reserve(size_t size) {
    // Each reservation counts, even one of no bytes. Close takes an unchanged count to mean that
    // the group stayed empty.
    ++placed_;
    // The places become objects first, because their offsets count from the data written so far,
    // which the reservation below moves on.
    if (!emptyPlaces_.empty()) RecordEmptyPlaces(SIZE_MAX);
    if (held_.empty()) return card_.data.Reserve(size);
    char* const place = card_.data.Reserve(held_.size() + size);
    std::memcpy(place, held_.data(), held_.size());
    const size_t held = held_.size();
    // These groups were closed while delimiters were still held. Now that data follow, the
    // delimiters count as theirs: a group of 12 bytes that closed with 2 held becomes 14 bytes
    // long.
    for (; !openEnds_.empty(); openEnds_.pop_back()) {
        Object group = card_.objects.Get(openEnds_.back().object);
        group.length += static_cast<uint32_t>(openEnds_.back().held);
        card_.objects.Change(openEnds_.back().object, group);
    }
    held_.clear();
    takenBack_.clear();
    firm_ = 0;
    return place + held;
}

/// Those that begin in so much held text, which is about to be written.
void CardBuilder::RecordEmptyPlaces(size_t heldText) {
    for (const EmptyPlace& empty : emptyPlaces_) {
        // The break relies on places lying in rising order. With a limit of 3, places that begin
        // at 0 and 2 are recorded, and one at 3 is dropped by the clear below.
        if (empty.begin >= heldText) break;
        // A place starts behind the held text before it: with 100 bytes written and an end of 2,
        // it starts at 102 with length 0.
        const auto start = static_cast<uint32_t>(card_.data.Written() + empty.end);
        card_.objects.Add({empty.type, empty.level, Object::kOnlyPlace, start, 0});
    }
    emptyPlaces_.clear();
}

// An empty text still goes through Reserve, so it drives out what is held. Only the memcpy is left
// out, as the pointer of an empty view may be null.
void CardBuilder::Append(std::string_view text) {
    char* const place = Reserve(text.size());
    if (!text.empty()) std::memcpy(place, text.data(), text.size());
}

// -------------------------------------------------------------------------------------------------------------- groups

bool CardBuilder::SharesDelimiter(const OutputType& type, const OpenGroup* around) const {
    // Such a group has no terminator to part its last delimiters from those of the group around,
    // so Close leaves the loose ones held for the latter.
    return type.isExplicit && around && around->type.isExplicit && !type.terminator.IsGiven() &&
           TextOf(type.delimiter) == TextOf(around->type.delimiter);
}

// What the exit takes back goes before its own start is held; the other way round, it would eat
// into that start.
void CardBuilder::HoldStart(const OutputType& type, bool isFirm) {
    if (!type.input->outside) return Hold(TextOf(type.initiator), isFirm);
    AskOutside(type, XML_EXIT_GROUP_START);
    TakeBack(outside_.takenBack);
    Hold(outside_.Start(), isFirm);
}

void CardBuilder::HoldEnd(const OutputType& type) {
    if (!type.input->outside) return Hold(TextOf(type.terminator), true);
    AskOutside(type, XML_EXIT_GROUP_END);
    TakeBack(outside_.takenBack);
    Hold(outside_.End(), true);
}

CardBuilder::OpenGroup CardBuilder::Open(const OutputType& type, const OpenGroup* around, uint32_t occurrence) {
    // Checked before anything is held or pushed. The level, open_.size() + 1, is also cast to a
    // single byte below.
    if (open_.size() >= kDeepestOutput) Abort(kMapInternalError);
    const uint16_t known = KnownAs(type);
    HoldStart(type, false);
    OpenGroup group{type, around, SharesDelimiter(type, around), placed_, Position()};
    if (plan_.HasReleases()) {
        const InputType& input = *type.input;
        const InputSyntax* release = input.release ? &*input.release : nullptr;
        group.literals = literals_.Save();
        // A terminator falls back on the release of the group around when this one has none; a
        // delimiter takes only the group's own.
        if (input.terminator) {
            if (input.initiator) literals_.BeginScope();
            const InputType* outer = around ? around->type.input : nullptr;
            const InputSyntax* inherited = outer && outer->release ? &*outer->release : nullptr;
            literals_.Add(*input.terminator, release ? release : inherited);
        }
        if (input.group->delimiter) literals_.Add(*input.group->delimiter, release);
    }
    open_.push_back(
        {known, static_cast<uint8_t>(open_.size() + 1), card_.objects.Latest(), occurrence, plan_.Type(known).input});
    Trace(TraceEvent::Building, known, group.start);
    return group;
}

bool CardBuilder::Close(OpenGroup& group) {
    const OpenObject object = open_.back();
    open_.pop_back();
    if (plan_.HasReleases()) literals_.Restore(group.literals);
    const bool isOutside = group.type.input->outside;
    // Nothing was reserved since Open, so there is no object. The held start is left as it is, for
    // the caller to drop by going back to a mark.
    if (placed_ == group.placed) {
        if (isOutside) AskOutside(group.type, XML_EXIT_GROUP_END, {}, true);
        return false;
    }

    // Only places within the firm text become objects, and that has to happen before the text is
    // written and erased below.
    RecordEmptyPlaces(firm_);
    if (!held_.empty() && !isOutside) {
        // Delimiters behind the last data: those of required components stand, others only when the group goes on in
        // the one around it.
        card_.data.Append(std::string_view(held_).substr(0, firm_));
        held_.erase(0, firm_);
        firm_ = 0;
        // What is left in held_ is loose now. Without a shared delimiter it goes, and with it the
        // entries in openEnds_ that were waiting for it.
        if (!group.sharesDelimiter) {
            held_.clear();
            openEnds_.clear();
        }
    }
    if (open_.empty() && recording_ != Recording::Possible) group.start = 0;  // a card's own object has all of its data
    // Taken before the terminator is written, which is thus no part of the object: data from 10 to
    // 25 give a length of 15.
    const uint32_t end = isOutside ? Position() : card_.data.Written();
    if (isOutside) {
        HoldEnd(group.type);
    } else if (group.type.terminator.IsGiven()) {
        Append(TextOf(group.type.terminator));
    }
    // fault_ is left for the next Record, which takes and clears it, so nothing else may be
    // recorded in between.
    if (group.isIncomplete) {
        Trace(TraceEvent::InputNotAvailable, object.type, group.start, 0, group.missing);
        fault_ = ObjectFault::TooFewComponents;
    }
    const ObjectRef recorded = Record(object.type, group.start, end - group.start);
    if (recorded && group.sharesDelimiter && !held_.empty()) openEnds_.push_back({recorded, held_.size()});
    return true;
}

void CardBuilder::BeginPlace(OpenGroup& group, bool isRequired) {
    if (held_.size() + emptyPlaces_.size() * sizeof(EmptyPlace) > kMostHeld) Abort(kMapNoMemory);
    // With Between, three places get two delimiters; with Before, they get three.
    const OutputType& type = group.type;
    if (type.delimited == OutputType::Delimited::Before ||
        (type.delimited == OutputType::Delimited::Between && group.hasPlace))
        Hold(TextOf(type.delimiter), isRequired && type.isExplicit);
}

/// There is no object for the place. False when there is no place, either.
bool CardBuilder::LeavePlace(OpenGroup& group, const Place& place, const HeldMark& before, const HeldMark& behind) {
    if (!place.isRequired && !place.staysEmpty) {
        Restore(before);
        return false;
    }
    Restore(behind);
    if (group.Input().tracksPlaces && place.type != 0 && IsRecorded(*plan_.Type(place.type).input))
        emptyPlaces_.push_back({place.type, static_cast<uint8_t>(open_.size() + 1), before.size, behind.size});
    if (place.isRequired) {
        // Only the first component that nothing can stand for is named as missing.
        if (!HoldNothing(place.type, &group) && !group.isIncomplete) {
            group.isIncomplete = true;
            group.missing = place.component;
        }
        return true;
    }
    for (uint32_t i = 0; i < place.sharedDelimiters; ++i) Hold(TextOf(group.type.delimiter), false);
    return true;
}

// hasPlace is set for absent components too, or Between would leave out the delimiter that counts
// them.
void CardBuilder::EndPlace(OpenGroup& group, bool isRequired, bool isBuilt) {
    group.hasPlace = true;
    const OutputType& type = group.type;
    if (type.delimited != OutputType::Delimited::Behind) return;
    isBuilt ? Append(TextOf(type.delimiter)) : Hold(TextOf(type.delimiter), isRequired && type.isExplicit);
}

// ----------------------------------------------------------------------------------------------------- missing objects

bool CardBuilder::HoldNothing(uint16_t number, const OpenGroup* around) {
    if (number == 0) return true;
    const OutputType& type = plan_.Type(number);
    if (!type.item) return HoldEmptyGroup(type, around);
    const OutputItem& item = *type.item;
    if (type.input->outside) {
        AskOutside(type, XML_EXIT_ITEM_DATA);
        TakeBack(outside_.takenBack);
        Hold(outside_.Start(), true);
        Hold(outside_.End(), true);
        return !outside_.Start().empty();
    }
    if (!item.emptyValue.empty()) {
        if (item.emptyHasInitiator) Hold(TextOf(type.initiator), true);
        Hold(item.emptyValue, true);
        return true;
    }
    // Without a text for the absent value, not even the initiator is held, and the place passes
    // only if the type can do without content.
    const std::string& text = FormOf(type, around && around->type.isFixed).absent;
    if (text.empty()) return !type.input->needsContent;
    Hold(TextOf(type.initiator), true);
    Hold(text, true);
    Hold(TextOf(type.terminator), true);
    return true;
}

/// The syntax that shows that a required group is there, and what holds the places of its required components.
bool CardBuilder::HoldEmptyGroup(const OutputType& type, const OpenGroup* around) {
    for (const OpenGroup* outer = around; outer; outer = outer->around)
        if (&outer->type == &type) return type.input->outside && !type.input->needsContent;
    const InputGroup& input = *type.input->group;
    if (!type.input->partitions.empty() || input.order == InputGroup::Order::Choice) return !type.input->needsContent;

    HoldStart(type, true);
    OpenGroup group{type, around, SharesDelimiter(type, around)};
    bool isComplete = true;
    for (const InputComponent& component : input.components) {
        if (!component.type) continue;
        const uint32_t required = type.isFixed ? std::max(component.minimum, component.maximum) : component.minimum;
        for (uint32_t i = 0; i < required; ++i) {
            BeginPlace(group, true);
            // HoldNothing stands on the left of the && so that it is called for every component,
            // even after one has failed.
            isComplete = HoldNothing(component.type->number, &group) && isComplete;
            EndPlace(group, true, false);
        }
        const bool isLast = &component == &input.components.back();
        if (!input.isExplicit || (isLast && !group.sharesDelimiter)) continue;
        const Place place{.staysEmpty = true, .sharedDelimiters = component.sharedDelimiters};
        for (uint32_t i = required; i < component.maximum; ++i) FillPlace(group, place, [] { return false; });
    }
    // Cuts the loose tail, as nothing around can make use of it. firm_ is at most the size of
    // held_, so resize never adds bytes.
    if (!group.sharesDelimiter) held_.resize(firm_);
    HoldEnd(type);
    return isComplete;
}

// ------------------------------------------------------------------------------------------------------------- objects

uint16_t CardBuilder::KnownAs(const OutputType& type) {
    // The exchange uses the wish up, so it counts for one object only. The object's own type wins
    // when it is already of the wanted type.
    const uint16_t stands = std::exchange(stands_, uint16_t{0});
    const uint16_t own = type.input->number;
    return stands == 0 || IsOfType(own, stands) ? own : stands;
}

bool CardBuilder::IsRecorded(const InputType& type) const {
    return plan_.IsRecorded(type.number) || (type.isRecordedForAudit && run_.settings.auditLogOpen) ||
           recording_ == Recording::All || (recording_ == Recording::Possible && (type.isRecorded || open_.empty()));
}

/// Also as the partitioned types of which it is a partition.
ObjectRef CardBuilder::Record(uint16_t number, uint32_t start, uint32_t length, std::string_view ownValue) {
    // Taking the fault here keeps it from clinging to the next object.
    const ObjectFault fault = std::exchange(fault_, ObjectFault::None);
    const bool isInvalid = fault != ObjectFault::None;
    hasInvalid_ |= isInvalid;
    ObjectRef ref;
    for (const InputType* type = plan_.Type(number).input; type; type = type->whole) {
        run_.CountObject();
        if (run_.trace.Output()) {
            const TraceEvent built = type->item ? TraceEvent::BuiltWithValue : TraceEvent::Built;
            Trace(isInvalid ? TraceEvent::BuiltInvalid : built, type->number, start, length);
        }
        // Invalid objects are recorded whatever the settings. The returned reference is that of
        // the last one added, and empty if none was.
        if (!isInvalid && !IsRecorded(*type)) continue;
        Object object{type->number, static_cast<uint8_t>(open_.size() + 1), {}, start, length};
        if (isInvalid) object.SetFault(fault, ObjectFlag::Invalid);
        ref = card_.objects.Add(object);
        if (!ownValue.empty()) card_.objects.StoreValue(ref, ownValue);
    }
    if (run_.debugger) run_.debugger->TellPlaced();
    return ref;
}

void CardBuilder::Trace(TraceEvent event, uint16_t type, uint32_t start, uint32_t length, uint16_t component) {
    if (!run_.trace.Output()) return;
    run_.trace.Write(event, {
                                .card = &card_,
                                .offset = start,
                                .length = length,
                                .component = component,
                                .map = scope_->map,
                                .type = type,
                            });
}

}  // namespace weft::engine
