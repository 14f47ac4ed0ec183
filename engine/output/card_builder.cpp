#include "engine/output/card_builder.h"

#include <algorithm>
#include <utility>

#include "engine/output/builder.h"
#include "engine/output/output_state.h"
#include "engine/rules/debugger.h"
#include "engine/rules/value_forms.h"

namespace weft::engine {

CardBuilder::CardBuilder(Run& run, OutputState& state, Card& card, bool recordsAll)
    : run_(run),
      state_(state),
      plan_(*run.map.output),
      card_(card),
      literals_(state.literals),
      recordsAll_(recordsAll) {}

bool CardBuilder::Build(const OutputPart& root, Scope& scope, size_t output) {
    scope_ = &scope;
    BindOutput(scope, output);
    open_.clear();
    originals_.clear();
    openEnds_.clear();
    Restore({});
    stands_ = 0;
    hasInvalid_ = false;
    isNewOutside_ = true;
    Course course;
    const bool isBuilt = BuildObject(root, nullptr, course, 1, true);
    if (isBuilt) card_.data.Append(std::string_view(held_).substr(0, firm_));
    Restore({});
    return isBuilt;
}

/// Rules may ask for what of the card is built already.
void CardBuilder::BindOutput(Scope& scope, size_t output) {
    CardBinding& binding = scope.outputs[output];
    binding.card = &card_;
    binding.open = &open_;
    binding.openIndex = open_.size();
}

// --------------------------------------------------------------------------------------------------------------- parts

namespace {

/// Passes over the combinations on which the rules stand.
void Skip(const OutputPart& part, Course& course) {
    course.isAhead = false;
    for (size_t i = 0; course.parts && i < part.parts.size(); ++i) Skip(part.parts[i], course.parts[i]);
}

}  // namespace

void CardBuilder::BuildParts(const OutputPart& whole, OpenGroup& group, Course* courses) {
    const bool isChoice = group.Input().order == InputGroup::Order::Choice;
    for (size_t i = 0; i < whole.parts.size(); ++i) {
        Course own;
        Course& course = courses ? courses[i] : own;
        if (!isChoice) {
            BuildPart(whole.parts[i], group, course);
        } else if (placed_ == group.placed) {
            BuildAlternative(whole.parts[i], group, course);
        } else {
            Skip(whole.parts[i], course);
        }
    }
}

/// One of a choice group's components; the first that its rules give something for is the group's only one.
void CardBuilder::BuildAlternative(const OutputPart& part, OpenGroup& group, Course& course) {
    if (!part.movesOn) course.Restart();
    FillPlace(group, {.type = part.type}, [&] { return BuildObject(part, &group, course, 1, true); });
}

void CardBuilder::BuildPart(const OutputPart& part, OpenGroup& group, Course& course) {
    const bool staysEmpty = part.keepsPlaces && (!part.isLast || group.sharesDelimiter);
    if (part.kind == OutputPart::Kind::Nothing && part.required == 0 && !staysEmpty) return;
    // A rule that knows only one value gives it to every occurrence of the group.
    if (!part.movesOn) course.Restart();
    const bool isOnce = part.OccursOnce();
    uint32_t occurrence = part.firstOccurrence != 0 ? part.firstOccurrence : group.nextOccurrence;
    const auto build = [&] { return BuildObject(part, &group, course, occurrence, isOnce); };

    Place place{.type = part.type, .component = part.component, .isRequired = true};
    for (uint32_t i = 0; i < part.required; ++i, ++occurrence) FillPlace(group, place, build);

    place.isRequired = false;
    place.staysEmpty = staysEmpty;
    place.sharedDelimiters = part.sharedDelimiters;
    for (uint32_t i = 0; i < part.optional; ++i, ++occurrence) {
        const bool isBuilt = FillPlace(group, place, build);
        if (!isBuilt && !place.staysEmpty) break;
        if (!isBuilt || part.kind != OutputPart::Kind::Rule) continue;
        const uint32_t more = BuildRun(part, group, course, part.optional - i - 1);
        i += more;
        occurrence += more;
    }
    group.nextOccurrence = occurrence;
}

/// `isOnce`: the object occurs once, so it takes the first combination of its rule whatever that gives.
bool CardBuilder::BuildObject(const OutputPart& part, const OpenGroup* around, Course& course, uint32_t occurrence,
                              bool isOnce) {
    switch (part.kind) {
        case OutputPart::Kind::Rule:
            return BuildByRule(part, around, course, occurrence, isOnce);
        case OutputPart::Kind::Group:
            if (isOnce) return BuildGroup(part, around, course.parts.get(), occurrence);
            return BuildRepeated(part, around, course, occurrence);
        case OutputPart::Kind::Choice: {
            if (!isOnce && !course.parts) course.parts = std::make_unique<Course[]>(part.parts.size());
            const HeldMark mark = Mark();
            for (size_t i = 0; i < part.parts.size(); ++i) {
                Course own;
                Course& next = course.parts ? course.parts[i] : own;
                if (BuildObject(part.parts[i], around, next, occurrence, isOnce)) return true;
                Restore(mark);
            }
            return false;
        }
        case OutputPart::Kind::Nothing:
            if (part.number != 0) DebuggedRule(run_, *scope_, card_, part.number, part.rule).Gives({});
            break;
    }
    return false;
}

bool CardBuilder::BuildGroup(const OutputPart& part, const OpenGroup* around, Course* courses, uint32_t occurrence) {
    OpenGroup group = Open(plan_.Type(part.type), around, occurrence);
    BuildParts(part, group, courses);
    return Close(group);
}

/// A group that occurs several times while rules fill its parts: each occurrence takes the next combinations.
bool CardBuilder::BuildRepeated(const OutputPart& part, const OpenGroup* around, Course& course, uint32_t occurrence) {
    const bool isFirst = !course.parts;
    if (isFirst) course.parts = std::make_unique<Course[]>(part.parts.size());
    const bool isRequired = occurrence < part.firstOccurrence + part.required;
    if (!part.movesOn) return (isFirst || isRequired) && BuildGroup(part, around, course.parts.get(), occurrence);
    const HeldMark mark = Mark();
    while (Advance(part, course)) {
        if (BuildGroup(part, around, course.parts.get(), occurrence)) return true;
        Restore(mark);
    }
    return false;
}

/// Moves the rules inside to their next combinations; false when there are none left.
bool CardBuilder::Advance(const OutputPart& whole, Course& course) {
    if (!course.parts) course.parts = std::make_unique<Course[]>(whole.parts.size());
    bool hasMore = false;
    for (size_t i = 0; i < whole.parts.size(); ++i) {
        const OutputPart& part = whole.parts[i];
        Course& next = course.parts[i];
        if (!part.movesOn) continue;
        if (part.kind != OutputPart::Kind::Rule) {
            hasMore |= Advance(part, next);
        } else if (!next.isAhead && !next.hasEnded) {
            if (!next.walk) next.walk.emplace(run_, part.rule, *scope_, part.type);
            next.isAhead = next.walk->Next();
            next.hasEnded = !next.isAhead;
        }
        hasMore |= next.isAhead;
    }
    return hasMore;
}

// --------------------------------------------------------------------------------------------------------------- rules

bool CardBuilder::BuildByRule(const OutputPart& part, const OpenGroup* around, Course& course, uint32_t occurrence,
                              bool isOnce) {
    if (!course.walk) course.walk.emplace(run_, part.rule, *scope_, part.type);
    RuleWalk& walk = *course.walk;
    while (!course.hasEnded) {
        if (!std::exchange(course.isAhead, false) && !walk.Next()) {
            course.hasEnded = true;
            break;
        }
        walk.SetOccurrence(occurrence);
        const size_t asides = state_.AsideCount();
        const bool isBuilt = BuildResult(part, around, walk);
        state_.ReleaseAsides(asides);
        walk.Rest();
        if (isBuilt) return true;
        Trace(TraceEvent::RuleGaveNone, part.type, Position());
        if (isOnce) break;
    }
    return false;
}

bool CardBuilder::BuildResult(const OutputPart& part, const OpenGroup* around, RuleWalk& walk) {
    DebuggedRule rule(run_, *scope_, card_, part.number, part.rule);
    const HeldMark mark = Mark();
    const uint32_t start = Position();
    RuleResult result = walk.Evaluate();
    while (result.call) {
        if (BuildCall(part.type, around, *result.call)) {
            rule.HasBuilt(card_, start);
            return true;
        }
        Restore(mark);
        result = walk.EvaluateOther();
    }
    rule.Gives(result.value);
    return !result.value.IsNone() && PlaceValue(part.type, around, result.value);
}

// --------------------------------------------------------------------------------------------------------------- calls

namespace {

uint16_t OutputCardOf(const Run& run, const Scope& called) {
    const MapRecord& map = run.map.file.Maps()[called.map];
    if (map.outputCount == 0) Abort(kMapInternalError);
    return map.firstOutput;
}

Value BuildAside(Run& run, Scope& called) {
    OutputState& state = *run.output;
    const uint16_t index = OutputCardOf(run, called);
    state.RecordParts(called);
    AsideCard& aside = state.TakeAside(index);
    const LiteralsInForce::State literals = state.literals.Save();
    state.literals.BeginScope();
    const bool isBuilt = aside.builder.Build(run.map.output->Card(index), called, 0);
    state.literals.Restore(literals);
    return isBuilt ? ReadObject(run, aside.card, aside.card.objects.Latest()) : Value();
}

}  // namespace

/// Runs a called map at this place of the card. Its object takes the place of the one of `type`.
bool CardBuilder::BuildCall(uint16_t type, const OpenGroup* around, Scope& called) {
    const uint16_t index = OutputCardOf(run_, called);
    const OutputPart& root = plan_.Card(index);
    const uint16_t builtType = run_.map.file.Cards()[index].type;
    if (plan_.Type(type).item && builtType != type) {
        const Value value = BuildAside(run_, called);
        return !value.IsNone() && PlaceValue(type, around, value);
    }
    if (const std::optional<bool> isBuilt = BuildRow(around, called)) return *isBuilt;
    state_.RecordParts(called);
    BindOutput(called, 0);
    Scope* const caller = std::exchange(scope_, &called);
    const uint16_t stands = stands_;
    if (stands == 0) stands_ = type;
    Course course;
    const bool isBuilt = BuildObject(root, around, course, 1, true);
    stands_ = isBuilt ? 0 : stands;
    scope_ = caller;
    return isBuilt;
}

// ------------------------------------------------------------------------------------------------------- whole cards

AsideCard& OutputState::TakeAside(uint16_t cardIndex) {
    const auto found =
        std::ranges::find_if(free_, [cardIndex](const auto& aside) { return aside->card.index == cardIndex; });
    if (found == free_.end()) return *asides_.emplace_back(std::make_unique<AsideCard>(run_, *this, cardIndex));
    std::swap(*found, free_.back());
    asides_.push_back(std::move(free_.back()));
    free_.pop_back();
    Card& card = asides_.back()->card;
    card.data.BeginBurst(0);
    card.objects.Clear();
    return *asides_.back();
}

void OutputState::ReleaseAsides(size_t count) {
    for (; asides_.size() > count; asides_.pop_back()) free_.push_back(std::move(asides_.back()));
}

RunCode BuildOutput(Run& run, Card& card) {
    if (run.map.input->Type(card.record.type).outside && !run.map.hook) {
        run.CallStatus("Exit not implemented");
        return kMapOutputInvalid;
    }
    if (!run.output) {
        run.output = std::make_shared<OutputState>(run);
        SetCalledMapBuilder(run, BuildAside);
    }
    OutputState& state = *run.output;
    state.literals.BeginCard();
    state.ReleaseAsides(0);  // of a card that was not finished
    CardBuilder builder(run, state, card, false);
    Scope scope = OwnScope(run);
    const size_t output = card.index - run.map.file.Maps()[0].firstOutput;
    const bool isBuilt = builder.Build(run.map.output->Card(card.index), scope, output);
    if (isBuilt) card.root = card.objects.Last(card.record.type);
    return builder.HasInvalid() ? kMapOutputInvalid : kMapCompleted;
}

}  // namespace weft::engine
