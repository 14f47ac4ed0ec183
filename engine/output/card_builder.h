// Builds the object of one output card, from the outside in. Private to this folder.
//
// Syntax is held back until data follow it. So a part for which its rule gives nothing leaves no delimiter behind, and
// still the delimiters that tell where a component is missing stand there once something comes after them. Nothing that
// was written is ever taken back.

#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/output/output_plan.h"
#include "engine/rules/rules.h"
#include "engine/run/run.h"
#include "engine/types/literals_in_force.h"
#include "engine/workspace/card.h"

namespace weft::engine {

class OutputState;

/// How far a part has come. What occurs again goes on where it was.
struct Course {
    std::optional<RuleWalk> walk;
    bool isAhead = false;  ///< the walk stands on a combination that was not used yet
    bool hasEnded = false;
    std::unique_ptr<Course[]> parts;

    void Restart() {
        walk.reset();
        isAhead = hasEnded = false;
        parts.reset();
    }
};

class CardBuilder {
  public:
    /// `recordsAll`: whatever rules can ask for, also when no rule reads output cards.
    CardBuilder(Run& run, OutputState& state, Card& card, bool recordsAll);

    /// Builds the card's object as the program of its map says; the card is the map's output `output`, from 0. False
    /// when the rules give nothing: then nothing was written.
    bool Build(const OutputPart& root, Scope& scope, size_t output);

    /// Whether an object is not as its type wants it.
    bool HasInvalid() const { return hasInvalid_; }

  private:
    struct HeldMark {
        size_t size = 0, firm = 0, emptyPlaces = 0;
    };

    /// A group that is being built.
    struct OpenGroup {
        const OutputType& type;
        const OpenGroup* around = nullptr;
        bool sharesDelimiter = false;  ///< with the group around: only the number of delimiters tells where it ends
        uint64_t placed = 0;           ///< CardBuilder::placed_ when it began
        uint32_t start = 0;
        LiteralsInForce::State literals;
        bool hasPlace = false;        ///< a component, or a place for one, was written
        bool isIncomplete = false;    ///< a required component could not be built
        uint16_t missing = 0;         ///< its number
        uint32_t nextOccurrence = 1;  ///< of the part that was built last

        const InputGroup& Input() const { return *type.input->group; }
    };

    /// What is known about a place before its object is built.
    struct Place {
        uint16_t type = 0;
        uint16_t component = 0;
        bool isRequired = false;
        bool staysEmpty = false;  ///< its delimiters stay when something follows
        uint32_t sharedDelimiters = 0;
    };

    // Parts and their rules (card_builder.cpp).
    void BindOutput(Scope& scope, size_t output);
    void BuildParts(const OutputPart& whole, OpenGroup& group, Course* courses);
    void BuildPart(const OutputPart& part, OpenGroup& group, Course& course);
    void BuildAlternative(const OutputPart& part, OpenGroup& group, Course& course);
    bool BuildObject(const OutputPart& part, const OpenGroup* around, Course& course, uint32_t occurrence, bool isOnce);
    bool BuildGroup(const OutputPart& part, const OpenGroup* around, Course* courses, uint32_t occurrence);
    bool BuildRepeated(const OutputPart& part, const OpenGroup* around, Course& course, uint32_t occurrence);
    bool BuildByRule(const OutputPart& part, const OpenGroup* around, Course& course, uint32_t occurrence, bool isOnce);
    bool BuildResult(const OutputPart& part, const OpenGroup* around, RuleWalk& walk);
    bool BuildCall(uint16_t type, const OpenGroup* around, Scope& called);
    bool Advance(const OutputPart& whole, Course& course);

    // Called maps that make rows (rows.cpp).
    struct RowWork;
    /// What BuildCall does, the straight way. Null when the general one has to be taken.
    std::optional<bool> BuildRow(const OpenGroup* around, Scope& called);
    bool ReadRows(const Scope& called, RowWork& work);
    static bool ReadFields(Card& card, ObjectRef ref, const RowArgument& argument, std::string& copy, bool keeps,
                           std::string_view* fields);
    bool WriteQuickly(RowWork& work);
    /// More occurrences of what was built last by a map that makes rows, as long as nothing about them is unusual.
    uint32_t BuildBlocks(RowWork& work, size_t moving, engine::Place& place, ObjectRef whole, uint32_t most);
    uint32_t BuildRun(const OutputPart& part, const OpenGroup& group, Course& course, uint32_t most);
    bool WriteRow(RowWork& work, const Scope& called, uint32_t& count);
    bool WriteField(const RowItem& item, const Scope& called, RowWork& work, bool& isThere);

    // Groups with their syntax (group_syntax.cpp).
    OpenGroup Open(const OutputType& type, const OpenGroup* around, uint32_t occurrence = 1);
    /// False when no data were placed in it.
    bool Close(OpenGroup& group);
    bool SharesDelimiter(const OutputType& type, const OpenGroup* around) const;
    /// One occurrence of a component. False when there is none.
    template <class Build>
    bool FillPlace(OpenGroup& group, const Place& place, Build&& build) {
        const HeldMark before = Mark();
        BeginPlace(group, place.isRequired);
        const HeldMark behind = Mark();
        const bool isBuilt = build();
        if (isBuilt || LeavePlace(group, place, before, behind)) EndPlace(group, place.isRequired, isBuilt);
        return isBuilt;
    }
    void BeginPlace(OpenGroup& group, bool isRequired);
    bool LeavePlace(OpenGroup& group, const Place& place, const HeldMark& before, const HeldMark& behind);
    void EndPlace(OpenGroup& group, bool isRequired, bool isBuilt);
    /// What stands for a required object that there is not. False when its type needs more than that.
    bool HoldNothing(uint16_t type, const OpenGroup* around);
    bool HoldEmptyGroup(const OutputType& type, const OpenGroup* around);

    /// The text in front of an object, and the one behind it. Types of another writer ask its exit.
    void HoldStart(const OutputType& type, bool isFirm);
    void HoldEnd(const OutputType& type);

    // Texts that an exit writes around the objects of its types (outside_texts.cpp).
    struct OutsideTexts {
        std::string start, end, escaped;
        uint32_t startLength = 0, endLength = 0, escapedLength = 0, takenBack = 0;
        bool isRefused = false;  ///< the object cannot be written

        std::string_view Start() const { return std::string_view(start).substr(0, startLength); }
        std::string_view End() const { return std::string_view(end).substr(0, endLength); }
    };
    /// `exit` is an XML_EXIT_... of the first family; the texts are in outside_ until the next call. `isDropped`: the
    /// end of a group of which nothing stays.
    void AskOutside(const OutputType& type, uint16_t exit, std::string_view value = {}, bool isDropped = false);
    bool PlaceOutsideItem(const OutputType& type, std::string_view value);
    /// Until data follow, what was taken back returns with Restore.
    void TakeBack(size_t size) {
        if (size == 0) return;
        const size_t left = held_.size() - std::min(size, held_.size());
        takenBack_.push_back({left, held_.substr(left)});
        held_.resize(left);
        firm_ = std::min(firm_, held_.size());
    }

    // Values of rules as objects (copies.cpp).
    struct Original {
        ObjectRef object;
        uint16_t type;
        uint16_t partition;  ///< which one of a partitioned type it is; else 0
    };
    bool PlaceValue(uint16_t type, const OpenGroup* around, const Value& value);
    bool PlaceGroupText(const OutputType& type, const Value& value);
    bool CopyGroup(const OutputType& type, const OpenGroup* around, Card& from, ObjectRef original);
    bool CopyObject(uint16_t type, const OpenGroup* around, Card& from, const Original& original);
    static bool StandsEmpty(const Object& original);
    static bool HasSyntax(const OutputType& type);
    bool PlaceWithoutValue(const OutputType& type, const OpenGroup* around);
    void CopyParts(OpenGroup& group, Card& from, size_t next);
    void FindParts(Card& from, ObjectRef whole);
    void OrderParts(const InputGroup& group, size_t first);
    uint16_t PartitionOf(uint16_t type, Card& from, ObjectRef object) const;
    bool IsOfType(uint16_t type, uint16_t wanted) const;

    // Items (items.cpp).
    const OutputItem::Form& FormOf(const OutputType& item, bool inFixedGroup) const {
        return item.item->FormIn(inFixedGroup && run_.settings.padsFixedGroups);
    }
    bool PlaceItem(const OutputType& type, const OpenGroup* around, const Value& value);
    std::string_view MakeField(const OutputType& type, const OutputItem::Form& form, const Value& value);
    std::string_view MakeText(const OutputType& type, const OutputItem::Form& form, const Value& value);
    std::string_view FitText(const OutputType& type, const OutputItem::Form& form, std::string_view text);
    std::string_view Substitute(const OutputType& type, std::string_view text);
    std::string_view Release(const OutputType& type, const OpenGroup* around, std::string_view text);

    // Bytes (group_syntax.cpp).
    HeldMark Mark() const { return {held_.size(), firm_, emptyPlaces_.size()}; }
    /// Only while no data were placed since the mark.
    void Restore(const HeldMark& mark) {
        for (; !takenBack_.empty() && takenBack_.back().at < mark.size; takenBack_.pop_back()) {
            held_.resize(takenBack_.back().at);
            held_ += takenBack_.back().text;
        }
        held_.resize(mark.size);
        firm_ = mark.firm;
        emptyPlaces_.resize(mark.emptyPlaces);
    }
    /// `isFirm`: it stands as soon as there are data in the group, even if none follow.
    void Hold(std::string_view text, bool isFirm) {
        text.size() == 1 ? held_.push_back(text[0]) : void(held_ += text);
        if (isFirm) firm_ = held_.size();
    }
    /// Room for data, behind all that was held back.
    char* Reserve(size_t size);
    void Append(std::string_view text);
    std::string_view TextOf(const OutputSyntax& syntax) const {
        if (syntax.item == 0) return syntax.text;
        const std::string_view value = literals_.ValueOf(syntax.item);
        return value.empty() ? std::string_view(syntax.text) : value;
    }
    uint32_t Position() const { return static_cast<uint32_t>(card_.data.Written() + held_.size()); }

    // Objects.
    /// The type as which the object that begins now is known: a called map may build it as a type of its own.
    uint16_t KnownAs(const OutputType& type);
    bool IsRecorded(const InputType& type) const;
    /// Takes the fault that was found. None when nobody can ask for the object.
    ObjectRef Record(uint16_t type, uint32_t start, uint32_t length, std::string_view ownValue = {});
    void Trace(TraceEvent event, uint16_t type, uint32_t start = 0, uint32_t length = 0, uint16_t component = 0);

    Run& run_;
    OutputState& state_;
    const OutputPlan& plan_;
    Card& card_;
    LiteralsInForce& literals_;
    const bool recordsAll_;

    Scope* scope_ = nullptr;
    std::vector<OpenObject> open_;
    uint16_t stands_ = 0;  ///< see KnownAs

    /// Groups that have what was held back behind them in their data, if anything follows in the group around.
    struct OpenEnd {
        ObjectRef object;
        size_t held;
    };
    std::vector<OpenEnd> openEnds_;

    /// Places without data in groups that track them. They are objects too, once their delimiters stand.
    struct EmptyPlace {
        uint16_t type = 0;
        uint8_t level = 0;
        size_t begin = 0, end = 0;  ///< in held_: of the delimiter in front of it
    };
    std::vector<EmptyPlace> emptyPlaces_;
    void RecordEmptyPlaces(size_t heldText);

    std::string held_;
    size_t firm_ = 0;      ///< held text that must stand ends here
    uint64_t placed_ = 0;  ///< how often data were placed

    ObjectFault fault_ = ObjectFault::None;  ///< of the item that is being made
    bool hasInvalid_ = false;
    std::string field_, other_;  ///< of that item
    OutsideTexts outside_;
    bool isNewOutside_ = true;  ///< the exit was not asked about this card yet
    struct TakenBack {
        size_t at;
        std::string text;
    };
    std::vector<TakenBack> takenBack_;
    std::vector<std::shared_ptr<RowWork>> rowWork_;  ///< by map, for those that make rows
    std::vector<Original> originals_;                ///< parts of the groups that are being copied
};

}  // namespace weft::engine
