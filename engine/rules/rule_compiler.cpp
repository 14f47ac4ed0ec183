#include "engine/rules/rule_compiler.h"

#include <algorithm>
#include <span>

#include "engine/rules/conditions.h"
#include "engine/rules/key_numbers.h"
#include "engine/rules/row_sum.h"
#include "engine/rules/series_plan.h"
#include "engine/rules/step_owners.h"
#include "engine/values/literal_text.h"

namespace weft::engine {
namespace {

/// Expressions inside expressions; more is damage or malice.
constexpr int kMaxDepth = 2000;

enum class SeriesUse : uint8_t {
    Finds,    ///< one object
    Selects,  ///< gives members itself
    Folds,    ///< wants every value of the operand, also when a function that selects is only a part of it
};

/// Functions that go through the objects of some of their operands.
struct SeriesCall {
    Opcode code;
    uint8_t operands;  ///< a bit for each operand that lies in the series
    uint8_t source;    ///< the operand that names the series
    bool takesList;    ///< the source may be a function that selects: all its members are used
    SeriesUse use;
};

constexpr SeriesCall kSeriesCalls[] = {
    // clang-format off
    {Opcode::Count, 1, 0, true, SeriesUse::Folds},
    {Opcode::CountAbs, 1, 0, true, SeriesUse::Folds},
    {Opcode::Sum, 1, 0, true, SeriesUse::Folds},
    {Opcode::MaxOp, 1, 0, true, SeriesUse::Folds},
    {Opcode::MinOp, 1, 0, true, SeriesUse::Folds},
    {Opcode::SeriesToText, 1, 0, true, SeriesUse::Folds},
    {Opcode::CSeriesToText, 1, 0, true, SeriesUse::Folds},
    {Opcode::MemberOp, 2, 1, true, SeriesUse::Folds},
    {Opcode::All, 1, 0, false, SeriesUse::Folds},
    {Opcode::Or, 1, 0, false, SeriesUse::Folds},
    {Opcode::Choose, 1, 0, true, SeriesUse::Finds},
    {Opcode::SearchUp, 3, 1, false, SeriesUse::Finds},
    {Opcode::SearchDown, 3, 1, false, SeriesUse::Finds},
    {Opcode::Lookup, 3, 0, true, SeriesUse::Finds},
    {Opcode::Extract, 3, 0, true, SeriesUse::Selects},
    {Opcode::Unique, 1, 0, true, SeriesUse::Selects},
    {Opcode::RejectOp, 1, 0, true, SeriesUse::Selects},
    {Opcode::SortUp, 1, 0, true, SeriesUse::Selects},
    {Opcode::SortDown, 1, 0, true, SeriesUse::Selects},
    // clang-format on
};

static_assert(std::ranges::all_of(kOpcodes, [](const OpcodeInfo& info) {
    return (info.reach == Reach::Series) ==
           (std::ranges::find(kSeriesCalls, info.code, &SeriesCall::code) != std::end(kSeriesCalls));
}));

const SeriesCall* FindSeriesCall(Opcode code) {
    const auto found = std::ranges::find(kSeriesCalls, code, &SeriesCall::code);
    return found == std::end(kSeriesCalls) ? nullptr : found;
}

bool Selects(Opcode code) {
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
    return isJoint(operation) ? isJoint(first) : IsOperator(operation) && IsOperator(first);
}

/// Whether the condition is about its operand as a whole: it may hold because nothing was selected.
bool AsksIfAny(Opcode code) {
    return code == Opcode::Present || code == Opcode::Absent;
}

/// Whether the rule has an answer when the operand gives nothing. `isAnswered`: it has one for the function. Operators
/// take what is missing for 0 or an empty text, so nobody notices it there.
bool MayBeNone(Opcode code, int operand, bool isAnswered) {
    if (code == Opcode::Either) return operand == 0 || isAnswered;
    if (code == Opcode::If) return operand != 0 && isAnswered;
    return AsksIfAny(code) || (operand == 0 && isAnswered && !IsOperator(code));
}

bool AsksAboutErrors(Opcode code) {
    return code == Opcode::RejectOp || code == Opcode::ContainsErrors || code == Opcode::IsError;
}

uint16_t FirstWord(ByteView data) {
    return ReadLe16(data, 0).value_or(0);
}

size_t CountNodes(ByteView code) {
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
    rule_.series.resize(1);
    const ByteView records = body ? body->code : ByteView();
    rule_.nodes.reserve(CountNodes(records));
    RuleNode* root = TakeNodes(1);
    if (records.empty()) return std::move(rule_);

    isComponentRule_ = body->framed;
    RuleReader reader(records);
    if (isComponentRule_ && reader.Peek() && reader.Peek()->Is(Opcode::BindAbs)) {
        reader.Next();
        rule_.everyCombination = true;
    }
    waiting_.push_back({root, {.givesEach = !isComponentRule_}});
    while (!waiting_.empty()) {
        const Operand next = waiting_.back();
        waiting_.pop_back();
        Build(reader, *next.node, next.context);
    }
    DealOutSteps();
    OrderSteps();
    FillSeries(rule_, parts_, map_);
    FindFields();
    FindSums();
    FindKeys();
    FindLasting();
    return std::move(rule_);
}

/// Nodes never move: there is room for as many as the rule has.
RuleNode* RuleCompiler::TakeNodes(size_t count) {
    const size_t first = rule_.nodes.size();
    if (count > rule_.nodes.capacity() - first) throw MapLoadError(kMapReadMapFailed, "a damaged rule");
    rule_.nodes.resize(first + count);
    return rule_.nodes.data() + first;
}

void RuleCompiler::Build(RuleReader& reader, RuleNode& node, Context context) {
    for (bool isMark = context.isArgument; isMark && reader.Peek();) {
        isMark = reader.Peek()->Is(Opcode::MapParameterList);
        reader.Next();
    }
    if (context.depth > kMaxDepth) {
        node.kind = NodeKind::TooDeep;
        reader.SkipExpression();
        return;
    }
    node.place = static_cast<uint16_t>(reader.Position());
    const std::optional<RuleRecord> record = reader.Next();
    if (!record) return;
    node.code = static_cast<Opcode>(record->code);
    node.condition = FindCondition(node.code);
    context.isSource = context.isSource && Selects(node.code);
    if (context.first && AreInRow(node.code, context.first->code)) {
        node.next = context.first;
        --context.depth;
    }
    switch (node.code) {
        case Opcode::TypeName:
            return SetReference(node, ReadObjectSteps(record->data).value_or(std::vector<ObjectStep>()), context);
        case Opcode::ComponentOp: {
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
    node.operandCount = static_cast<uint16_t>(OperandCount(code));
    RuleNode* operands = TakeNodes(node.operandCount);
    node.operands = operands;

    const SeriesCall* call = FindSeriesCall(node.code);
    node.isList = context.isSource;
    node.series = context.series;
    if (call && !node.isList) {
        node.series = OpenSeries(context.series);
        parts_.series.push_back({context.branch, &operands[call->source], call->use == SeriesUse::Folds});
    }
    if (Selects(node.code) && !node.isList)
        parts_.selecting.push_back({&node, context.series, context.branch, context.givesEach, context.mayMiss});
    if (node.code == Opcode::Clone && context.givesEach)
        parts_.copying.push_back({&node, context.series, context.branch, context.mayMiss});

    for (int i = node.operandCount; i-- > 0;) {
        const bool inSeries = call && (call->operands >> i & 1);
        const bool isSource = call && call->source == i;
        const bool isFolded = inSeries && call->use == SeriesUse::Folds;
        const bool isCondition = IsCondition(code) || (node.code == Opcode::If && i == 0);
        const bool isAsked = isCondition && context.isAsked && !AsksIfAny(node.code);
        const bool mayBeLeftOut = i != 0 && (node.code == Opcode::If || node.code == Opcode::Either);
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
    node.literal = &literals_.emplace_back(RuleLiteral{MakeNumber(std::move(value)), {}, {}});
}

void RuleCompiler::SetText(RuleNode& node, CharsetCode charset, ByteView coded) {
    RuleLiteral& literal = literals_.emplace_back();
    const CharsetCode resolved = texts_.Resolve(charset);
    literal.coded = AsText(coded);
    literal.text = LiteralText(texts_, texts_.Set(resolved), literal.coded);
    literal.value = MakeText(literal.text, resolved);
    literal.isPlainText = true;
    for (LiteralReader elements(coded); const auto element = elements.Next();)
        literal.isPlainText = literal.isPlainText && element->code == LiteralCode::Text;
    literal.isAscii =
        texts_.Set(resolved).plainAscii && std::ranges::all_of(coded, [](uint8_t byte) { return byte < 0x80; });
    node.kind = NodeKind::Literal;
    node.literal = &literal;
}

void RuleCompiler::SetSeries(RuleNode& node, ByteView data) {
    const std::vector<SeriesMember> members = ReadLiteralSeries(data).value_or(std::vector<SeriesMember>());
    node.operandCount = static_cast<uint16_t>(members.size());
    RuleNode* operand = TakeNodes(members.size());
    node.operands = operand;
    for (const SeriesMember& member : members) {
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
    const size_t first = isComponentRule_ ? 0 : 1;
    uint16_t step = AddRoot(isComponentRule_ ? std::nullopt : std::optional(path[0].Card()));
    TypeId around = rule_.steps[step].type, beyond{};
    for (size_t i = first; i < path.size(); ++i) {
        ObjectStep next = path[i];
        const bool isFirstOfGroup = isComponentRule_ && i == 0;
        const bool isAnywhere = next.number == 0 && i + 1 < path.size();
        if (isAnywhere) next = path[++i];
        const Relation relation = isFirstOfGroup ? Relation::Component
                                  : isAnywhere   ? Relation::Anywhere
                                                 : RelationOf(next.Type(), around, beyond);
        // A component rule looks at what was read last, unless it asks for a whole series.
        const bool isCurrent = isFirstOfGroup && next.pick == Pick::Every && context.series == 0;
        const Pick pick = isCurrent && !rule_.everyCombination ? Pick::Last : next.pick;
        step = AddStep({step, next.Type(), relation, pick, next.occurrence});
        rule_.steps[step].repeats = MayRepeat(next.Type(), around, relation);
        beyond = std::exchange(around, next.Type());
    }
    AddReference(node, step, context);
}

void RuleCompiler::AddReference(RuleNode& node, uint16_t path, const Context& context) {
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
    if (whole.classes.Has(TypeClass::Partitioned))
        for (TypeId parent = types[type].parent; parent != kNoType; parent = types[parent].parent)
            if (parent == around) return Relation::Partition;
    if (beyond != kNoType && types[beyond].IsGroup() && types[beyond].group.commentType == type)
        return Relation::Comment;
    return Relation::Anywhere;
}

bool RuleCompiler::MayRepeat(TypeId type, TypeId around, Relation relation) const {
    if (relation == Relation::Partition) return false;
    const TypeRecord& whole = map_.file.Types()[around];
    if (relation != Relation::Component || !whole.IsGroup()) return true;
    const std::span<const ComponentRecord> components = map_.file.ComponentsOf(whole);
    const auto component = std::ranges::find(components, type, &ComponentRecord::type);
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
        if (!isInput && !map.Outputs().Has(*card)) continue;
        step.map = number;
        step.isInput = isInput;
        step.position = static_cast<uint16_t>((isInput ? map.Inputs() : map.Outputs()).PositionOf(*card));
    }
    return index;
}

uint16_t RuleCompiler::AddStep(const StepKey& key) {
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

uint16_t RuleCompiler::OpenSeries(uint16_t parent) {
    if (rule_.series.size() > UINT16_MAX) throw MapLoadError(kMapReadMapFailed, "a damaged rule");
    rule_.series.push_back({.parent = parent});
    return static_cast<uint16_t>(rule_.series.size() - 1);
}

uint32_t RuleCompiler::OpenBranch(RuleNode& node, const Context& context) {
    parts_.branches.push_back({context.branch, &node});
    return static_cast<uint32_t>(parts_.branches.size() - 1);
}

/// So far each path of the rule has its steps once. Now every owner gets its own.
void RuleCompiler::DealOutSteps() {
    StepOwners owners(rule_.steps, rule_.series, parts_);
    owners.Find();

    std::vector<RuleStep> dealt;
    std::map<std::pair<uint16_t, uint16_t>, uint16_t> made;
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
        for (uint16_t step = last; step != RuleStep::kNone; step = dealt[step].parent) dealt[step].seesInvalid = true;
    }
    for (const SelectingFunction& function : parts_.selecting) {
        if (!function.leads) continue;
        // What occurs once stays where it is for all others.
        const bool isLed = function.member != RuleStep::kNone;
        function.node->step = isLed ? make(make, function.path, function.series) : function.node->Source().step;
        function.node->selection = ++rule_.leadCount;
    }
    // What selects from the objects that others stand on goes with them, but for those of its own inside them.
    for (const SelectingFunction& function : parts_.selecting) {
        if (function.beside == RuleStep::kNone) continue;
        const bool isInside = function.lead && !HangsOn(rule_.steps, function.lead->member, function.member);
        for (const auto& [whose, step] : std::map(made)) {
            const auto [path, series] = whose;
            const bool isShared = series == function.node->series && HangsOn(rule_.steps, path, function.shared) &&
                                  owners.IsNamedIn(path, function.beside) &&
                                  !(isInside && HangsOn(rule_.steps, path, function.member));
            if (!isShared) continue;
            dealt[step].beside = make(make, path, function.beside);
            if (function.lead) dealt[step].lead = function.lead->node->selection - 1u;
        }
    }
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
    std::vector<uint16_t> waiting(below[count].rbegin(), below[count].rend());
    while (!waiting.empty()) {
        const uint16_t old = waiting.back();
        waiting.pop_back();
        newNumber[old] = static_cast<uint16_t>(ordered.size());
        ordered.push_back(rule_.steps[old]);
        if (ordered.back().parent != RuleStep::kNone) ordered.back().parent = newNumber[ordered.back().parent];
        waiting.insert(waiting.end(), below[old].rbegin(), below[old].rend());
    }
    for (RuleStep& step : ordered)
        if (step.beside != RuleStep::kNone) step.beside = newNumber[step.beside];
    rule_.steps = std::move(ordered);
    for (RuleNode& node : rule_.nodes)
        if (node.step != RuleStep::kNone) node.step = newNumber[node.step];
}

void RuleCompiler::FindFields() {
    if (!map_.input) return;
    for (RuleStep& step : rule_.steps)
        if (step.relation == Relation::Component)
            step.field = RowField::Find(map_.input->Type(rule_.steps[step.parent].type), step.type);
}

void RuleCompiler::FindSums() {
    for (RuleNode& node : rule_.nodes) {
        if (node.code != Opcode::Sum || node.operandCount != 1 || node.operands[0].isList) continue;
        if (std::optional<RowSum> sum = PlanRowSum(rule_, node, forms_))
            node.rowSum = rule_.rowSums.emplace_back(std::make_shared<const RowSum>(*std::move(sum))).get();
    }
}

// ------------------------------------------------------------------------------------------------------------- keys

/// Whether some part of the expression is like that.
template <class Predicate>
bool HasPart(const RuleNode& expression, const Predicate& isLikeThat) {
    std::vector<const RuleNode*> left = {&expression};
    while (!left.empty()) {
        const RuleNode& node = *left.back();
        left.pop_back();
        if (isLikeThat(node)) return true;
        for (size_t i = 0; i < node.operandCount; ++i) left.push_back(&node.operands[i]);
    }
    return false;
}

bool CallsMaps(const RuleNode& expression) {
    return HasPart(expression, [](const RuleNode& node) { return node.kind == NodeKind::MapCall; });
}

/// Whether the expression computes with the values that it names and with nothing else, so that it may be asked for
/// once more. One of them may be what another search finds, or the number of an object.
bool UsesValuesOnly(const RuleNode& expression) {
    return !HasPart(expression, [](const RuleNode& node) {
        const bool isCalculated = node.condition || node.kind == NodeKind::Function || node.kind == NodeKind::MapCall;
        const OpcodeInfo* info = FindOpcode(static_cast<uint16_t>(node.code));
        static constexpr Opcode kOthers[] = {Opcode::Lookup, Opcode::Index, Opcode::IndexAbs};
        const bool isOther = std::ranges::find(kOthers, node.code) != std::end(kOthers);
        const bool isValue = isOther || (info && info->reach == Reach::Values);
        return node.kind == NodeKind::TooDeep || (isCalculated && !isValue);
    });
}

/// Those that must hold for the whole condition to hold, in the order in which they are asked.
std::vector<const RuleNode*> PartsOf(const RuleNode& condition) {
    std::vector<const RuleNode*> parts, left = {&condition};
    while (!left.empty()) {
        const RuleNode* const part = left.back();
        left.pop_back();
        if (part->code == Opcode::BoolAndOp) {
            left.insert(left.end(), {&part->operands[1], &part->operands[0]});
        } else {
            parts.push_back(part);
        }
    }
    return parts;
}

/// Whether members of a series, which stand on that step, can be told by what the expression gives for each. Nothing is
/// searched for in it: all searches wait while one makes a table of the keys.
bool RuleCompiler::IsKey(const RuleNode& expression, uint16_t member) const {
    const auto isOfMember = [&](const RuleNode& node) { return HangsOn(rule_.steps, node.step, member); };
    const auto isOther = [&](const RuleNode& node) {
        return node.code == Opcode::Lookup || (node.kind == NodeKind::Reference && !isOfMember(node));
    };
    if (!HasPart(expression, isOfMember) || HasPart(expression, isOther)) return false;
    return expression.kind == NodeKind::Reference ? HasKeyNumbers(texts_, FormOf(expression))
                                                  : !expression.condition && UsesValuesOnly(expression);
}

/// Whether the expression gives the same for all members.
bool RuleCompiler::IsWanted(const RuleNode& expression, uint16_t member) const {
    // Wide letters of a literal also match narrow ones.
    const RuleLiteral* const text = expression.code == Opcode::StringLiteral ? expression.literal : nullptr;
    if (text && !(text->isPlainText && text->isAscii)) return false;
    const auto isOfMember = [&](const RuleNode& node) { return HangsOn(rule_.steps, node.step, member); };
    return !expression.condition && UsesValuesOnly(expression) && !HasPart(expression, isOfMember);
}

/// Whether both sides are fields that always have the same number when they are equal.
bool RuleCompiler::AreFields(const KeyComparison& comparison) const {
    if (!comparison.HasField() || comparison.wanted->kind != NodeKind::Reference) return false;
    const TypeForm &key = FormOf(*comparison.key), &wanted = FormOf(*comparison.wanted);
    return HasKeyNumbers(texts_, wanted) && !key.number == !wanted.number && !key.date == !wanted.date;
}

/// Finds the comparisons by which members are told. False without any.
bool RuleCompiler::FindKey(const RuleNode& condition, bool takesLiterals, KeyedCondition& keyed) const {
    const auto isLiteral = [](const KeyComparison& one) { return one.wanted->kind == NodeKind::Literal; };
    const auto isComputed = [](const RuleNode& node) { return !node.condition && node.operandCount != 0; };
    const std::vector<const RuleNode*> parts = PartsOf(condition);
    std::vector<KeyComparison> found;
    bool mayTell = false;  // something was computed before, and may have something to tell about every member
    const auto take = [&](const RuleNode& key, const RuleNode& wanted) {
        const KeyComparison one{&key, &wanted};
        if (!IsKey(key, keyed.steps[0]) || !IsWanted(wanted, keyed.steps[0])) return;
        if ((takesLiterals || !isLiteral(one)) && (one.HasField() || !mayTell)) found.push_back(one);
        if (AreFields(one) && !mayTell) keyed.others.push_back(one);
    };
    for (const RuleNode* const part : parts) {
        if (part->code == Opcode::EqOp) {
            take(part->operands[0], part->operands[1]);
            take(part->operands[1], part->operands[0]);
        }
        mayTell = mayTell || HasPart(*part, isComputed);
    }
    if (found.empty()) return false;
    // A key that changes mostly tells more than one that is always the same, and a field always has a number.
    static_cast<KeyComparison&>(keyed) = *std::ranges::min_element(
        found, {}, [&](const KeyComparison& one) { return std::pair(isLiteral(one), !one.HasField()); });
    std::erase_if(keyed.others, [&](const KeyComparison& other) { return other.key == keyed.key; });
    const auto field = std::ranges::find_if(found, &KeyComparison::HasField);
    if (!keyed.HasField() && field != found.end()) keyed.instead = *field;
    const auto isOfMember = [&](const RuleNode& node) { return HangsOn(rule_.steps, node.step, keyed.steps[0]); };
    for (const RuleNode* const part : parts) {
        if (HasPart(*part, [&](const RuleNode& node) { return &node == keyed.key; })) break;
        if (UsesValuesOnly(*part) && !HasPart(*part, isOfMember)) keyed.guards.push_back(part);
    }
    return true;
}

/// What a call asks of the members of its series.
KeyedCondition RuleCompiler::ConditionOf(const RuleNode& call) const {
    KeyedCondition keyed;
    const RuleNode& source = call.operands[0];
    if (call.code == Opcode::Unique && source.kind == NodeKind::Reference) {
        keyed.member = keyed.key = &source;
        return keyed;
    }
    if (call.code == Opcode::Lookup || call.code == Opcode::Extract) {
        if (call.operandCount != 2 || source.kind != NodeKind::Reference) return keyed;
        keyed.member = &source;
        keyed.condition = &call.operands[1];
        return keyed;
    }
    if (rule_.series[call.series].givesEach) return keyed;
    if (call.code == Opcode::MemberOp) {
        keyed.member = keyed.key = &call.operands[1];
        keyed.wanted = &source;
    }
    if (call.code == Opcode::Or) keyed.member = keyed.condition = &source;
    static constexpr Opcode kFolds[] = {Opcode::Count, Opcode::Sum, Opcode::MaxOp, Opcode::MinOp, Opcode::SeriesToText};
    const bool mayFold = std::ranges::find(kFolds, call.code) != std::end(kFolds) && source.kind == NodeKind::If;
    if (!mayFold) return keyed;
    const RuleNode& other = source.operands[2];
    const bool isZero = other.kind == NodeKind::Literal && other.literal->value.kind == Value::Kind::Number &&
                        other.literal->value.number.decimal.IsZero();
    if (other.kind != NodeKind::Nothing && !(isZero && call.code == Opcode::Sum)) return keyed;
    keyed.member = &source.operands[1];
    keyed.condition = &source.operands[0];
    return keyed;
}

/// Whether the key of a search is a field of the innermost members.
bool RuleCompiler::HasFieldAsKey(const KeyedCondition& search) const {
    if (!search.HasField()) return false;
    const RuleStep& key = rule_.steps[search.key->step];
    return key.parent == search.steps.back() && key.field.row != kNoType && key.pick == Pick::Every;
}

/// Whether what is wanted is one of the same rows, which lie in one object.
bool RuleCompiler::AreFieldsOfRows(const KeyedCondition& search) const {
    const RuleStep &row = rule_.steps[search.steps[0]], &key = rule_.steps[search.key->step],
                   &member = rule_.steps[search.member->step];
    return search.steps.size() == 1 && row.relation == Relation::Component && !row.seesInvalid &&
           member.parent == key.parent && member.field.row == key.field.row && member.pick == Pick::Every;
}

void RuleCompiler::FindKeys() {
    for (RuleNode& node : rule_.nodes) {
        if (node.operandCount == 0) continue;
        KeyedCondition keyed = ConditionOf(node);
        if (!keyed.member) continue;
        bool areNested = true;
        for (const RuleSeries::Member& member : rule_.series[node.series].members) {
            if (!rule_.steps[member.step].Ranges()) continue;
            areNested = areNested && rule_.steps[member.step].beside == RuleStep::kNone &&
                        (keyed.steps.empty() || HangsOn(rule_.steps, member.step, keyed.steps.back()));
            keyed.steps.push_back(member.step);
        }
        if (keyed.steps.empty() || !areNested) continue;
        if (node.code == Opcode::MemberOp) {
            if (!IsKey(*keyed.key, keyed.steps[0]) || !IsWanted(*keyed.wanted, keyed.steps[0])) continue;
        } else if (const RuleNode* const condition = keyed.condition) {
            const bool isSearch = node.code == Opcode::Lookup || node.code == Opcode::Extract;
            if (CallsMaps(*condition)) continue;                  // they may come by the same search
            if (!FindKey(*condition, isSearch, keyed)) continue;  // totals for a literal last
            keyed.isAll = isSearch && condition->code == Opcode::EqOp && HasFieldAsKey(keyed) &&
                          std::ranges::count(rule_.nodes, keyed.key->step, &RuleNode::step) == 1;
            keyed.isOfRows = keyed.isAll && AreFieldsOfRows(keyed);
        } else {
            keyed.isOfRows = IsKey(*keyed.key, keyed.steps[0]) && HasFieldAsKey(keyed) && AreFieldsOfRows(keyed);
        }
        node.keyed = &rule_.keyed.emplace_back(std::move(keyed));
    }
}

// ------------------------------------------------------------------------------------------------------ lasting values

/// No answer when the value has to do with more than the members of one series and the values of others.
std::optional<LastingCall> RuleCompiler::LastingOf(const RuleNode& call) const {
    const auto isInside = [&](uint16_t series) {
        while (series != 0 && series != call.series) series = rule_.series[series].parent;
        return series == call.series;
    };
    /// Whether it names the same item for all members.
    const auto isOutside = [&](const RuleNode& node) {
        uint16_t step = node.kind == NodeKind::Reference ? node.step : RuleStep::kNone;
        if (step == RuleStep::kNone) return false;
        while (rule_.steps[step].series == call.series && !rule_.steps[step].Ranges()) step = rule_.steps[step].parent;
        return !isInside(rule_.steps[step].series);
    };
    const auto isTied = [&](const RuleStep& step) {
        return step.beside != RuleStep::kNone && isInside(step.series) && !isInside(rule_.steps[step.beside].series);
    };
    if (std::ranges::any_of(rule_.steps, isTied)) return {};
    LastingCall lasting;
    const bool hasOther = HasPart(call, [&](const RuleNode& node) {
        const OpcodeInfo* info = FindOpcode(static_cast<uint16_t>(node.code));
        if (node.kind == NodeKind::MapCall || node.kind == NodeKind::TooDeep || !info || info->reach == Reach::Run)
            return true;
        for (const RuleNode& operand : std::span(node.operands, node.operandCount)) {
            if (!isOutside(operand)) continue;
            if (info->reach != Reach::Values || AsksIfAny(node.code) || FormOf(operand).isGroup) return true;
            lasting.named.push_back(&operand);
        }
        if (node.kind != NodeKind::Reference || isOutside(node)) return false;
        uint16_t step = node.step;
        while (step != RuleStep::kNone && isInside(rule_.steps[step].series)) step = rule_.steps[step].parent;
        const bool isOther = lasting.around != RuleStep::kNone && step != lasting.around;
        lasting.around = step;
        return isOther;
    });
    for (const RuleSeries::Member& member : rule_.series[call.series].members)
        if (lasting.member == RuleStep::kNone && rule_.steps[member.step].Ranges()) lasting.member = member.step;
    return hasOther || lasting.around == RuleStep::kNone ? std::nullopt : std::optional(std::move(lasting));
}

void RuleCompiler::FindLasting() {
    for (RuleNode& node : rule_.nodes) {
        const SeriesCall* const call = FindSeriesCall(node.code);
        if (!call || node.series == 0 || node.isList) continue;
        const bool isSearch = node.code == Opcode::Lookup && !node.keyed;  // by a key it takes no longer
        if (call->use != SeriesUse::Folds && !isSearch) continue;
        if (std::optional<LastingCall> lasting = LastingOf(node))
            node.lasting = &rule_.lasting.emplace_back(std::move(*lasting));
    }
}

}  // namespace weft::engine
