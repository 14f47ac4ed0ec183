// Places objects in an output card, with the syntax around them: initiators, delimiters, terminators, and what stands
// where something is missing. Private to this folder.
//
//     OpenGroup order = writer.Open(type, nullptr);
//     const ComponentPlace place{.type = idType, .isRequired = true};
//     writer.FillPlace(order, place, [&] { return writer.PlaceItem(id, &order, value); });
//     if (!writer.Close(order)) ...   // nothing was placed in it

#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/output/field_writer.h"
#include "engine/output/losses.h"
#include "engine/output/output_plan.h"
#include "engine/output/output_text.h"
#include "engine/output/outside_texts.h"
#include "engine/rules/rules.h"
#include "engine/run/run.h"
#include "engine/types/literals_in_force.h"
#include "engine/workspace/card.h"

namespace weft::engine {

/// A group that is being built.
struct OpenGroup {
    const OutputType& type;
    const OpenGroup* around = nullptr;
    bool sharesDelimiter = false;  ///< with the group around: only the number of delimiters tells where it ends
    uint64_t placed = 0;           ///< OutputText::Placed when it began
    uint32_t start = 0;
    LiteralsInForce::State literals;
    bool hasPlace = false;        ///< a component, or a place for one, was written
    bool isIncomplete = false;    ///< a required component could not be built
    uint16_t missing = 0;         ///< its number
    uint32_t nextOccurrence = 1;  ///< of the part that was built last

    const InputGroup& Input() const { return *type.input->group; }
};

/// What is known about a component's place before its object is built.
struct ComponentPlace {
    TypeId type{};
    uint16_t component = 0;
    bool isRequired = false;
    bool staysEmpty = false;  ///< its delimiters stay when something follows
    uint32_t sharedDelimiters = 0;
};

/// Which objects of a card are recorded.
enum class Recording : uint8_t {
    Asked,     ///< those that some rule asks for
    Possible,  ///< whatever rules can ask for, also when no rule reads output cards
    All,
};

class ObjectWriter {
  public:
    ObjectWriter(Run& run, Card& card, LiteralsInForce& literals, Losses& losses, OutputText& text, FieldWriter& fields,
                 Recording recording);

    void Begin();
    /// Whether an object is not as its type wants it.
    bool HasInvalid() const { return hasInvalid_; }
    /// Those that are being built, the outermost first.
    const std::vector<OpenObject>& OpenObjects() const { return open_; }

    // Groups.
    OpenGroup Open(const OutputType& type, const OpenGroup* around, uint32_t occurrence = 1);
    /// False when no data were placed in it.
    bool Close(OpenGroup& group);
    bool SharesDelimiter(const OutputType& type, const OpenGroup* around) const;
    /// At which literals items in a group of the type end; null where nothing ends them.
    const StopSet* EndsInside(const OutputType& type, const OpenGroup* around);
    /// One occurrence of a component. False when there is none.
    template <class Build>
    bool FillPlace(OpenGroup& group, const ComponentPlace& place, Build&& build) {
        const OutputText::Mark before = text_.SetMark();
        BeginPlace(group, place.isRequired);
        const OutputText::Mark behind = text_.SetMark();
        const bool isBuilt = build();
        if (isBuilt || LeavePlace(group, place, before, behind)) EndPlace(group, place.isRequired, isBuilt);
        return isBuilt;
    }

    /// What is opened or placed next is a copy of the object.
    void Copy(const OutputType& type, Card& from, ObjectRef original) {
        if (type.input->outside)
            outside_.Copy(from.objects.NoteOf(original), from.objects.Get(original).type == type.input->number);
    }

    // Objects whose data are known.
    bool PlaceItem(const OutputType& type, const OpenGroup* around, const Value& value);
    /// The same for a value that was left in its card: it goes from there in pieces, if the item lets it.
    bool PlaceLargeItem(const OutputType& type, const OpenGroup* around, const Value& value);
    /// The data of a whole group, as a rule has put them together.
    bool PlaceGroupText(const OutputType& type, std::string_view text);
    /// A group without data, but with what has to be in it. False when its type wants more than that.
    bool PlaceEmptyGroup(const OutputType& type, const OpenGroup* around);
    /// An object that stands for its syntax alone: a blank line is a line.
    bool PlaceWithoutValue(const OutputType& type, const OpenGroup* around);

    /// A called map may build the object that begins next as a type of its own: this is the one that is wanted. 0 none.
    TypeId WantedType() const { return wantedType_; }
    void Want(TypeId type) { wantedType_ = type; }
    /// The same type, a partition of it, or one of the same name in another type tree.
    bool IsOfType(TypeId type, TypeId wanted) const { return engine::IsOfType(run_.map, type, wanted); }

    /// `map`: whose rules build now. For traces.
    void SetMap(MapId map) { map_ = map; }
    void Trace(TraceEvent event, TypeId type, uint32_t start = 0, uint32_t length = 0, uint16_t component = 0);

  private:
    bool HasReleases() const { return plan_.HasReleases() || unseenRelease_; }
    void AddLiterals(const OutputType& type, const OpenGroup* around);
    void BeginPlace(OpenGroup& group, bool isRequired);
    bool LeavePlace(OpenGroup& group, const ComponentPlace& place, const OutputText::Mark& before,
                    const OutputText::Mark& behind);
    void EndPlace(OpenGroup& group, bool isRequired, bool isBuilt);
    bool HoldNothing(TypeId type, const OpenGroup* around);
    bool HoldEmptyGroup(const OutputType& type, const OpenGroup* around);
    void HoldStart(const OutputType& type, bool isFirm);
    void HoldEnd(const OutputType& type);
    bool AskOutside(const OutputType& type, uint16_t exit, std::string_view value = {});
    bool PlaceOutsideItem(const OutputType& type, const FieldWriter::Field& field);

    bool GivesValue(const OutputSyntax& syntax) const;
    std::string_view CurrentText(const OutputSyntax& syntax) const;
    /// The same for syntax that is written or held next.
    std::string_view TextOf(const OutputSyntax& syntax) {
        if (syntax.item == kNoType) return syntax.text;
        if (GivesValue(syntax)) text_.GiveValue(syntax.item, syntax.text);
        return CurrentText(syntax);
    }
    TypeId KnownAs(const OutputType& type);
    bool IsRecorded(const InputType& type) const;
    /// A fault makes it invalid. None when nobody can ask for the object.
    ObjectRef Record(TypeId type, uint32_t start, uint32_t length, ObjectFault fault = ObjectFault::None,
                     std::string_view ownValue = {});

    Run& run_;
    const OutputPlan& plan_;
    Card& card_;
    LiteralsInForce& literals_;
    OutputText& text_;
    FieldWriter& fields_;
    Losses& losses_;
    OutsideTexts outside_;
    const Recording recording_;
    const InputSyntax* const unseenRelease_;  ///< of a card whose data nobody reads but a database; else null
    std::vector<OpenObject> open_;
    std::vector<TypeId> givenItems_;  ///< syntax items that have their values from the card's own data
    TypeId wantedType_{};
    MapId map_{};
    bool hasInvalid_ = false;
};

}  // namespace weft::engine
