/*
 * Turns the prefix code of one rule into a tree of nodes and a table of steps that references and
 * selecting functions point to. Compile takes operands off the stack waiting_, and Build reads
 * each one's records and pushes its operands in reverse, so that they come off in the order of the
 * code. Meanwhile known_ keeps each distinct path once, and parts_ collects references, functions,
 * branches and series. Once the tree stands, steps are dealt out to their series and renumbered,
 * and the plans are made from the result. One compiler serves for one rule: rule_ is moved out,
 * while known_ and parts_ keep their contents.
 */
#include "engine/rules/rule_compiler.h"

#include <algorithm>
#include <span>

#include "engine/rules/conditions.h"
#include "engine/rules/key_plan.h"
#include "engine/rules/lasting_plan.h"
#include "engine/rules/row_fields.h"
#include "engine/rules/row_sum.h"
#include "engine/rules/series_calls.h"
#include "engine/rules/series_plan.h"
#include "engine/rules/step_owners.h"
#include "engine/values/literal_text.h"

namespace weft::engine {
namespace {

/// Expressions inside expressions; more is damage or malice.
constexpr int kMaxDepth = 2000;

bool Selects(Opcode code) {
    // An opcode that is no series call at all gives false too, so callers need no check of their
    // own.
    const SeriesCall* call = FindSeriesCall(code);
    return call && call->use == SeriesUse::Selects;
}

bool IsCondition(uint16_t code) {
    const OpcodeInfo* info = FindOpcode(code);
    return info && info->family == OpcodeFamily::Condition;
}

bool IsOperator(Opcode code) {
    const OpcodeInfo* info = FindOpcode(static_cast<uint16_t>(code));
    return info && info->family == OpcodeFamily::Operator;
}

/// Whether `first` may be evaluated before the operation that it is the first operand of: a + b - c, x | y & z.
bool AreInRow(Opcode first, Opcode operation) {
    static constexpr Opcode kJoints[] = {Opcode::BoolOrOp, Opcode::BoolAndOp, Opcode::BoolXorOp};
    const auto isJoint = [](Opcode code) { return std::ranges::find(kJoints, code) != std::end(kJoints); };
    // The joints form a row only among themselves. In the code of a + b - c the minus comes first
    // and the plus is its first operand, so the plus gets the minus as its `next`.
    return isJoint(operation) ? isJoint(first) : IsOperator(operation) && IsOperator(first);
}

/// Whether the rule has an answer when the operand gives nothing. `isAnswered`: it has one for the function. Operators
/// take what is missing for 0 or an empty text, so nobody notices it there.
bool MayBeNone(Opcode code, int operand, bool isAnswered) {
    // The first operand of EITHER has the others to fall back on; those may give nothing only
    // where the EITHER itself may.
    if (code == Opcode::Either) return operand == 0 || isAnswered;
    // The condition of IF has to give something; its branches inherit what holds for the IF.
    if (code == Opcode::If) return operand != 0 && isAnswered;
    return AsksIfAny(code) || (operand == 0 && isAnswered && !IsOperator(code));
}

bool AsksAboutErrors(Opcode code) {
    return code == Opcode::RejectOp || code == Opcode::ContainsErrors || code == Opcode::IsError;
}

uint16_t FirstWord(ByteView data) {
    // Data shorter than two bytes reads as 0, so a damaged record still yields a node.
    return ReadLe16(data, 0).value_or(0);
}

size_t CountNodes(ByteView code) {
    // One more than the records, so that a rule without any has room for its root. Members of a
    // literal series have no records of their own and are added: three records, one of them a
    // series of four, give 1 + 3 + 4 = 8. The `continue` below still counts its record, as the
    // increment stands in the loop's head.
    size_t count = 1;
    for (RuleReader reader(code); const auto record = reader.Next(); ++count) {
        if (!record->Is(Opcode::LiteralSeries)) continue;
        if (const auto members = ReadLiteralSeries(record->data)) count += members->size();
    }
    return count;
}

/// As rules have it, "-1.50" or "15E-1".
Decimal NumberOf(std::string_view text) {
    NumberScan scan = ScanPlainNumber(text);
    scan.value.PadFraction(scan.fractionDigits);
    return std::move(scan.value);
}

}  // namespace

Rule RuleCompiler::Compile(uint32_t id) {
    const std::optional<RuleBody> body = OpenRule(map_.file.Entry(Pool::Rules, id));
    rule_.id = id;
    // Series 0 belongs to the rule itself: expressions outside every series function stand in it.
    // parts_.series starts with one entry for the same reason.
    rule_.series.resize(1);
    const ByteView records = body ? body->code : ByteView();
    rule_.nodes.reserve(CountNodes(records));
    // Taken before the check for records: a rule that is empty or cannot be opened still has a
    // root, left in its initial state.
    RuleNode* root = TakeNodes(1);
    if (records.empty()) return std::move(rule_);

    isComponentRule_ = body->framed;
    RuleReader reader(records);
    // The mark stands before the expression and has to be consumed here, or Build would take it
    // for the root. It makes SetReference leave Pick::Every as it is.
    if (isComponentRule_ && reader.Peek() && reader.Peek()->Is(Opcode::BindAbs)) {
        reader.Next();
        rule_.everyCombination = true;
    }
    waiting_.push_back({root, {.givesEach = !isComponentRule_}});
    while (!waiting_.empty()) {
        // A copy, because Build pushes onto waiting_ and may move its elements. The last one in is
        // built first, so an operand's whole subtree is read before the next operand, just as the
        // records lie.
        const Operand next = waiting_.back();
        waiting_.pop_back();
        Build(reader, *next.node, next.context);
    }
    // The order matters. Dealing out needs all names and functions of the finished tree, and
    // OrderSteps changes the step numbers that nodes hold, so whatever notes down step numbers has
    // to come after both.
    DealOutSteps();
    OrderSteps();
    FillSeries(rule_, parts_, map_);
    if (map_.input) PlanFields(rule_, *map_.input, forms_);
    FindSums();
    FindKeys(rule_, texts_, forms_);
    FindLasting(rule_, forms_);
    return std::move(rule_);
}

/// Nodes never move: there is room for as many as the rule has.
RuleNode* RuleCompiler::TakeNodes(size_t count) {
    const size_t first = rule_.nodes.size();
    // Growing beyond the reserved room would move the nodes and break the pointers in `operands`,
    // `next` and parts_. Damaged code can ask for more operands than it has records; that ends
    // here. Comparing with the room left also avoids an overflow of first + count.
    if (count > rule_.nodes.capacity() - first) throw MapLoadError(kMapReadMapFailed, "a damaged rule");
    rule_.nodes.resize(first + count);
    return rule_.nodes.data() + first;
}

void RuleCompiler::Build(RuleReader& reader, RuleNode& node, Context context) {
    // Skips the marks before an argument: any number of MapParameterList and then the one record
    // that ends them. AddArguments has already looked ahead over the same marks without moving
    // this reader.
    for (bool isMark = context.isArgument; isMark && reader.Peek();) {
        isMark = reader.Peek()->Is(Opcode::MapParameterList);
        reader.Next();
    }
    // The skipped expression has to be passed over as a whole, or the next operand would start
    // reading in the middle of it.
    if (context.depth > kMaxDepth) {
        node.kind = NodeKind::TooDeep;
        reader.SkipExpression();
        return;
    }
    node.place = static_cast<uint16_t>(reader.Position());
    const std::optional<RuleRecord> record = reader.Next();
    // The code ended too early; the node keeps its initial state.
    if (!record) return;
    node.code = static_cast<Opcode>(record->code);
    node.condition = FindCondition(node.code);
    // A function can go through the members of its operand only if that operand selects. For any
    // other opcode the flag is dropped here, and AddFunction relies on that for isList.
    context.isSource = context.isSource && Selects(node.code);
    // A row counts as one level: in a + b - c + d each operator is the first operand of the one
    // before it and goes back to that one's depth, so a long sum does not run into kMaxDepth.
    if (context.first && AreInRow(node.code, context.first->code)) {
        node.next = context.first;
        --context.depth;
    }
    switch (node.code) {
        case Opcode::TypeName:
            return SetReference(node, ReadObjectSteps(record->data).value_or(std::vector<ObjectStep>()), context);
        case Opcode::ComponentOp: {
            // Outside a series function the last such object is meant; inside one, the function
            // goes through all of them.
            const Pick pick = context.series == 0 ? Pick::Last : Pick::Every;
            const uint16_t group = AddRoot({});
            const uint16_t path = AddStep({group, TypeId{FirstWord(record->data)}, Relation::Anywhere, pick});
            rule_.steps[path].repeats = true;
            return AddReference(node, path, context);
        }
        case Opcode::StringLiteral:
            if (const auto literal = ReadStringLiteral(record->data))
                SetText(node, literal->charset, literal->segments);
            return;
        case Opcode::LiteralSeries:
            return SetSeries(node, record->data);
        case Opcode::FloatConstant:
            return SetNumber(node, NumberOf(NarrowRuleText(record->data)));
        case Opcode::Constant:
            return SetNumber(node, ReadBinaryInteger(AsText(record->data), ByteOrder::Little, true));
        case Opcode::MapName:
            node.kind = NodeKind::MapCall;
            node.number = FirstWord(record->data);
            return AddArguments(reader, node, context);
        case Opcode::ExternalFunc:
            node.literal = &literals_.emplace_back(RuleLiteral{{}, std::string(NarrowRuleText(record->data)), {}});
            node.kind = NodeKind::Function;
            node.function = functions_.Find(record->code);
            AddArguments(reader, node, context);
            // Without arguments, one expression still follows in the code. Left unread, it would
            // be taken for the next operand of the surrounding function.
            if (node.operandCount == 0) reader.SkipExpression();  // what stands for none
            return;
        default:
            node.number = FirstWord(record->data);
            return AddFunction(node, context);
    }
}

void RuleCompiler::AddFunction(RuleNode& node, const Context& context) {
    const auto code = static_cast<uint16_t>(node.code);
    node.function = functions_.Find(code);
    node.mayBeNone = context.mayBeNone;
    node.kind = node.code == Opcode::If       ? NodeKind::If
                : node.code == Opcode::Either ? NodeKind::Either
                : node.function               ? NodeKind::Function
                                              : NodeKind::Nothing;
    node.site = ++sites_;
    // Also for a function that the table does not know: its operands must be read so that the
    // records after them are matched to the right nodes.
    node.operandCount = static_cast<uint16_t>(OperandCount(code));
    RuleNode* operands = TakeNodes(node.operandCount);
    node.operands = operands;

    const SeriesCall* call = FindSeriesCall(node.code);
    node.isList = context.isSource;
    node.series = context.series;
    // A list that feeds another function gets no series of its own but shares the one of that
    // function. Otherwise a new series is opened, and parts_.series gets its entry in the same
    // step, so that one number serves for both.
    if (call && !node.isList) {
        node.series = OpenSeries(rule_.series, context.series);
        parts_.series.push_back({context.branch, &operands[call->source], call->use == SeriesUse::Folds});
    }
    // Noted with the series around the function, not the one just opened: its members are handed
    // out to the expression outside.
    if (Selects(node.code) && !node.isList)
        parts_.selecting.push_back({&node, context.series, context.branch, context.givesEach, context.mayMiss});
    if (node.code == Opcode::Clone && context.givesEach)
        parts_.copying.push_back({&node, context.series, context.branch, context.mayMiss});

    // Backwards, so that operand 0 lies on top of the stack and is built next.
    for (int i = node.operandCount; i-- > 0;) {
        // One bit for each operand: with `operands` = 0b011, operands 0 and 1 stand in the series
        // and operand 2 stays in the one around it.
        const bool inSeries = call && (call->operands >> i & 1);
        const bool isSource = call && call->source == i;
        const bool isFolded = inSeries && call->use == SeriesUse::Folds;
        const bool isCondition = IsCondition(code) || (node.code == Opcode::If && i == 0);
        const bool isAsked = isCondition && context.isAsked && !AsksIfAny(node.code);
        // The first operand of IF and EITHER is always evaluated; each later one gets a branch of
        // its own.
        const bool mayBeLeftOut = i != 0 && (node.code == Opcode::If || node.code == Opcode::Either);
        // Operands in the series start anew at branch 0, since branches count within their series.
        // A fold wants every value, so it sets givesEach and clears mayMiss whatever stands around
        // it. A condition passes givesEach on only when it is asked of every member. asksPresence
        // and aboutErrors hold for the direct operand alone and are not inherited.
        waiting_.push_back(
            {&operands[i],
             {.series = inSeries ? node.series : context.series,
              .branch = inSeries       ? 0
                        : mayBeLeftOut ? OpenBranch(operands[i], context)
                                       : context.branch,
              .isMember = isSource ? !context.isSource || context.isMember : !inSeries && context.isMember,
              .isSource = isSource && call->takesList,
              .givesEach = isFolded || (context.givesEach && !inSeries && (!isCondition || isAsked)),
              .mayMiss = !isFolded && (context.mayMiss || (node.code == Opcode::Either && i == 0)),
              .mayBeNone = !inSeries && MayBeNone(node.code, i, context.mayBeNone),
              .isAsked = isFolded ? !call->takesList : isAsked && !inSeries,
              .asksPresence = AsksIfAny(node.code),
              .aboutErrors = AsksAboutErrors(node.code),
              .depth = context.depth + 1,
              .first = i == 0 ? &node : nullptr}});
    }
}

/// Of a map or an external function: as many as there are. Marks stand before each of them.
void RuleCompiler::AddArguments(RuleReader arguments, RuleNode& node, const Context& context) {
    size_t count = 0;
    // `left` is the number of arguments still owed: a list mark replaces one by two, an argument
    // settles one. For list, a, list, b, c it runs 1, 2, 1, 2, 1, 0 and three are counted.
    // Anything unexpected ends the count with what was found so far. The reader is a copy, so the
    // caller's stays before the first mark.
    for (size_t left = 1; left != 0;) {
        const std::optional<RuleRecord> mark = arguments.Next();
        if (mark && mark->Is(Opcode::MapParameterList)) {
            ++left;
        } else if (mark && mark->Is(Opcode::MapParameter) && arguments.SkipExpression()) {
            ++count;
            --left;
        } else {
            break;
        }
    }
    node.site = ++sites_;
    node.operandCount = static_cast<uint16_t>(count);
    RuleNode* operands = TakeNodes(count);
    node.operands = operands;
    while (count-- > 0) {
        waiting_.push_back({&operands[count],
                            {.series = context.series,
                             .branch = context.branch,
                             .isMember = context.isMember,
                             .givesEach = context.givesEach,
                             .mayMiss = context.mayMiss,
                             .isArgument = true,
                             .depth = context.depth + 1}});
    }
}

// --------------------------------------------------------------------------------------------------------- literals

void RuleCompiler::SetNumber(RuleNode& node, Decimal value) {
    node.kind = NodeKind::Literal;
    // literals_ is a deque: adding at its end leaves the earlier literals in place, so nodes may
    // keep pointers to them.
    node.literal = &literals_.emplace_back(RuleLiteral{MakeNumber(std::move(value)), {}, {}});
}

void RuleCompiler::SetText(RuleNode& node, CharsetCode charset, ByteView coded) {
    RuleLiteral& literal = literals_.emplace_back();
    const CharsetCode resolved = texts_.Resolve(charset);
    literal.coded = AsText(coded);
    literal.text = LiteralText(texts_, texts_.Set(resolved), literal.coded);
    literal.value = MakeText(literal.text, resolved);
    literal.isPlainText = true;
    // One element of another kind is enough to make it false; an empty text stays plain.
    for (LiteralReader elements(coded); const auto element = elements.Next();)
        literal.isPlainText = literal.isPlainText && element->code == LiteralCode::Text;
    // Both are needed: bytes below 0x80 mean ASCII only in a character set that agrees with it
    // there.
    literal.isAscii =
        texts_.Set(resolved).plainAscii && std::ranges::all_of(coded, [](uint8_t byte) { return byte < 0x80; });
    node.kind = NodeKind::Literal;
    node.literal = &literal;
}

void RuleCompiler::SetSeries(RuleNode& node, ByteView data) {
    const std::vector<SeriesMember> members = ReadLiteralSeries(data).value_or(std::vector<SeriesMember>());
    node.operandCount = static_cast<uint16_t>(members.size());
    // CountNodes has reserved these. Unreadable data gives no members and a series without
    // operands.
    RuleNode* operand = TakeNodes(members.size());
    node.operands = operand;
    for (const SeriesMember& member : members) {
        // Set by hand, as no record gives the member its opcode.
        operand->code = member.isNumber ? Opcode::FloatConstant : Opcode::StringLiteral;
        if (member.isNumber) {
            SetNumber(*operand, NumberOf(AsText(member.text)));
        } else {
            SetText(*operand, member.charset, member.text);
        }
        ++operand;
    }
}

// ------------------------------------------------------------------------------------------------------------ steps

void RuleCompiler::SetReference(RuleNode& node, const std::vector<ObjectStep>& path, const Context& context) {
    if (path.empty()) return;
    // In a map rule path[0] is the card and becomes the root. In a component rule the root is the
    // group being read, and path[0] is already a step below it.
    const size_t first = isComponentRule_ ? 0 : 1;
    uint16_t step = AddRoot(isComponentRule_ ? std::nullopt : std::optional(path[0].Card()));
    TypeId around = rule_.steps[step].type, beyond{};
    for (size_t i = first; i < path.size(); ++i) {
        ObjectStep next = path[i];
        const bool isFirstOfGroup = isComponentRule_ && i == 0;
        // Number 0 is no object but a mark that the next one may lie at any depth. In card, Order,
        // 0, Item the mark is skipped and Item gets Relation::Anywhere. At the end of a path
        // nothing follows it, so there it is an ordinary step.
        const bool isAnywhere = next.number == 0 && i + 1 < path.size();
        if (isAnywhere) next = path[++i];
        const Relation relation = isFirstOfGroup ? Relation::Component
                                  : isAnywhere   ? Relation::Anywhere
                                                 : RelationOf(next.Type(), around, beyond);
        // A component rule looks at what was read last, unless it asks for a whole series.
        const bool isCurrent = isFirstOfGroup && next.pick == Pick::Every && context.series == 0;
        const Pick pick = isCurrent && !rule_.everyCombination ? Pick::Last : next.pick;
        step = AddStep({step, next.Type(), relation, pick, next.occurrence});
        // Setting it again for a known step changes nothing: parent, type and relation are part of
        // the key.
        rule_.steps[step].repeats = MayRepeat(next.Type(), around, relation);
        // Moves the window on by one: after A, B the next step sees B around it and A beyond.
        beyond = std::exchange(around, next.Type());
    }
    AddReference(node, step, context);
}

void RuleCompiler::AddReference(RuleNode& node, uint16_t path, const Context& context) {
    // For now a number in the tree of paths; DealOutSteps replaces it by the owner's step.
    node.step = path;
    node.kind = NodeKind::Reference;
    parts_.names.push_back({.node = &node,
                            .path = path,
                            .series = context.series,
                            .branch = context.branch,
                            .isMember = context.isMember,
                            .asksPresence = context.asksPresence,
                            .aboutErrors = context.aboutErrors});
}

Relation RuleCompiler::RelationOf(TypeId type, TypeId around, TypeId beyond) const {
    const ById<TypeId, TypeRecord>& types = map_.file.Types();
    const TypeRecord& whole = types[around];
    const auto isComponent = [type](const ComponentRecord& component) { return component.type == type; };
    if (whole.IsGroup()) {
        if (std::ranges::any_of(map_.file.ComponentsOf(whole), isComponent)) return Relation::Component;
        if (whole.group.commentType == type) return Relation::Component;
    }
    // A partition is a subtype at any distance, hence the walk up the parents.
    if (whole.classes.Has(TypeClass::Partitioned))
        for (TypeId parent = types[type].parent; parent != kNoType; parent = types[parent].parent)
            if (parent == around) return Relation::Partition;
    // Looks one step further out: the comment belongs to the group that contains the object before
    // it.
    if (beyond != kNoType && types[beyond].IsGroup() && types[beyond].group.commentType == type)
        return Relation::Comment;
    return Relation::Anywhere;
}

bool RuleCompiler::MayRepeat(TypeId type, TypeId around, Relation relation) const {
    // A partition is the same object under a narrower type.
    if (relation == Relation::Partition) return false;
    const TypeRecord& whole = map_.file.Types()[around];
    if (relation != Relation::Component || !whole.IsGroup()) return true;
    const std::span<const ComponentRecord> components = map_.file.ComponentsOf(whole);
    const auto component = std::ranges::find(components, type, &ComponentRecord::type);
    // A component repeats unless its maximum is 1. A type that is not in the list, such as the
    // group's comment type, counts as repeating.
    return component == components.end() || component->maximum != 1;
}

/// The card's step, or without a card the one of the group that is being read.
uint16_t RuleCompiler::AddRoot(std::optional<CardId> card) {
    const TypeId type = card ? map_.file.Cards()[*card].type : kNoType;
    const uint16_t index = AddStep({.type = type, .relation = Relation::Card, .card = card});
    if (!card) return index;
    RuleStep& step = rule_.steps[index];
    for (const MapId number : map_.file.Maps().Ids()) {
        const MapRecord& map = map_.file.Maps()[number];
        const bool isInput = map.Inputs().Has(*card);
        // A card that is both input and output of a map counts as input; the position is the one
        // in the list chosen here.
        if (!isInput && !map.Outputs().Has(*card)) continue;
        step.map = number;
        step.isInput = isInput;
        step.position = static_cast<uint16_t>((isInput ? map.Inputs() : map.Outputs()).PositionOf(*card));
    }
    return index;
}

uint16_t RuleCompiler::AddStep(const StepKey& key) {
    // The index is taken before the step is added, so it is the new step's place. The card is part
    // of the key, which keeps two cards of one type apart.
    const auto [found, isNew] = known_.try_emplace(key, static_cast<uint16_t>(rule_.steps.size()));
    if (isNew) {
        rule_.steps.push_back({.parent = key.parent,
                               .type = key.type,
                               .relation = key.relation,
                               .pick = key.pick,
                               .occurrence = key.occurrence});
    }
    return found->second;
}

uint32_t RuleCompiler::OpenBranch(RuleNode& node, const Context& context) {
    parts_.branches.push_back({context.branch, &node});
    // Number 0 is taken from the start by what is always there, so the first branch opened is 1.
    return static_cast<uint32_t>(parts_.branches.size() - 1);
}

/// So far each path of the rule has its steps once. Now every owner gets its own.
void RuleCompiler::DealOutSteps() {
    StepOwners owners(rule_.steps, rule_.series, parts_);
    owners.Find();

    std::vector<RuleStep> dealt;
    std::map<std::pair<uint16_t, uint16_t>, uint16_t> made;
    // Copies a path for the series that owns it, parents first. Results are kept by path and
    // owner, not by who asks, so two expressions share a step wherever owners.Of names the same
    // series, and part ways below it.
    const auto make = [&](auto& self, uint16_t path, uint16_t series) -> uint16_t {
        RuleStep step = rule_.steps[path];
        step.series = step.relation == Relation::Card ? uint16_t{0} : owners.Of(path, series);
        if (const auto found = made.find({path, step.series}); found != made.end()) return found->second;
        if (step.parent != RuleStep::kNone) step.parent = self(self, step.parent, step.series);
        dealt.push_back(step);
        return made[{path, step.series}] = static_cast<uint16_t>(dealt.size() - 1);
    };
    for (const NamedPath& name : parts_.names) {
        const uint16_t last = make(make, name.path, name.series);
        name.node->step = last;
        if (!name.aboutErrors) continue;
        // Up to the root, since an invalid object further up has to be seen as well.
        for (uint16_t step = last; step != RuleStep::kNone; step = dealt[step].parent) dealt[step].seesInvalid = true;
    }
    for (const SelectingFunction& function : parts_.selecting) {
        if (!function.leads) continue;
        // What occurs once stays where it is for all others.
        const bool isLed = function.member != RuleStep::kNone;
        // Source().step is final only because the references were dealt out above.
        function.node->step = isLed ? make(make, function.path, function.series) : function.node->Source().step;
        // Counts from 1, while `lead` below counts from 0. The next loop reads the numbers of
        // other functions, so all have to be given first.
        function.node->selection = ++rule_.leadCount;
    }
    // What selects from the objects that others stand on goes with them, but for those of its own inside them.
    for (const SelectingFunction& function : parts_.selecting) {
        if (function.beside == RuleStep::kNone) continue;
        const bool isInside = function.lead && !HangsOn(rule_.steps, function.lead->member, function.member);
        // Goes through a copy, because make adds to `made` and steps added on the way are not to
        // be visited.
        for (const auto& [whose, step] : std::map(made)) {
            const auto [path, series] = whose;
            const bool isShared = series == function.node->series && HangsOn(rule_.steps, path, function.shared) &&
                                  owners.IsNamedIn(path, function.beside) &&
                                  !(isInside && HangsOn(rule_.steps, path, function.member));
            if (!isShared) continue;
            // make may enlarge `dealt` and move its elements; the right side of an assignment is
            // evaluated first, so dealt[step] is looked up afterwards.
            dealt[step].beside = make(make, path, function.beside);
            if (function.lead) dealt[step].lead = function.lead->node->selection - 1u;
        }
    }
    // Replaced last: HangsOn and make still read the old tree by path number.
    rule_.steps = std::move(dealt);
}

/// Every step directly before those that hang on it, in the order in which the rule names them.
void RuleCompiler::OrderSteps() {
    const size_t count = rule_.steps.size();
    std::vector<std::vector<uint16_t>> below(count + 1);  // the last: roots
    for (size_t i = 0; i < count; ++i)
        below[std::min<size_t>(rule_.steps[i].parent, count)].push_back(static_cast<uint16_t>(i));

    std::vector<RuleStep> ordered;
    std::vector<uint16_t> newNumber(count);
    // Reversed, like the children below, so that the first one is on top. With 1 and 2 below 0,
    // and 3 below 1, the order becomes 0, 1, 3, 2.
    std::vector<uint16_t> waiting(below[count].rbegin(), below[count].rend());
    while (!waiting.empty()) {
        const uint16_t old = waiting.back();
        waiting.pop_back();
        newNumber[old] = static_cast<uint16_t>(ordered.size());
        ordered.push_back(rule_.steps[old]);
        // The parent already has its new number, as it was taken off the stack before its children
        // were put on.
        if (ordered.back().parent != RuleStep::kNone) ordered.back().parent = newNumber[ordered.back().parent];
        waiting.insert(waiting.end(), below[old].rbegin(), below[old].rend());
    }
    // Needs a pass of its own: a step beside may come later in the order and have no new number
    // until the loop has ended.
    for (RuleStep& step : ordered)
        if (step.beside != RuleStep::kNone) step.beside = newNumber[step.beside];
    rule_.steps = std::move(ordered);
    for (RuleNode& node : rule_.nodes)
        if (node.step != RuleStep::kNone) node.step = newNumber[node.step];
}

void RuleCompiler::FindSums() {
    for (RuleNode& node : rule_.nodes) {
        if (node.code != Opcode::Sum || node.operandCount != 1 || node.operands[0].isList) continue;
        // The node keeps a plain pointer; the rule owns the plan through a shared pointer, so the
        // plan stays in place when rowSums grows. Without a plan the pointer is left as it was.
        if (std::optional<RowSum> sum = PlanRowSum(rule_, node, forms_))
            node.rowSum = rule_.rowSums.emplace_back(std::make_shared<const RowSum>(*std::move(sum))).get();
    }
}

}  // namespace weft::engine
