/*
 * Checks whether the value of a parsed rule fits what the rule's target takes, and reports what
 * does not through `rule_.report`. The records are read in prefix order, an operator or function
 * before its operands. `Check` describes the wanted kind and `CheckOperand` consumes one whole
 * expression, handing operators, functions and map calls to methods that come back to it for
 * nested operands. `Infer` walks the same records on a copy of the reader and only answers what
 * kind they give. A reader passed by reference is the shared position, so whoever takes one has to
 * leave it behind its expression even after a finding; a reader passed by value is a bookmark. Map
 * calls met on the way collect in `calls_`.
 */
#include "design/mapcheck/rule_types.h"

#include <algorithm>
#include <array>

#include "design/compiler/model/type_names.h"
#include "design/mapcheck/appliance.h"
#include "design/mapcheck/joined_statements.h"
#include "design/mapcheck/names_that_fit.h"
#include "design/ruleparse/ruleparse.h"
#include "formats/patterns.h"
#include "host/blocks.h"
#include "host/libraries.h"
#include "host/process.h"

namespace weft::mapcheck {
namespace {

using compiler::Compilation;
using compiler::PathPart;
using compiler::SourceTree;

// The range test counts every opcode numbered from `EqOp` to `GtOp` as a comparison, so it depends
// on the order of the enumeration. The two tests below cut their ranges from the same order.
bool IsComparison(uint16_t code) {
    return code >= static_cast<uint16_t>(Opcode::EqOp) && code <= static_cast<uint16_t>(Opcode::GtOp);
}
// The range starts just behind the comparisons; `BoolXorOp` is numbered apart from the others and
// needs its own test.
bool IsLogical(uint16_t code) {
    return (code > static_cast<uint16_t>(Opcode::GtOp) && code <= static_cast<uint16_t>(Opcode::BoolNotOp)) ||
           code == static_cast<uint16_t>(Opcode::BoolXorOp);
}
bool IsCalculation(uint16_t code) {
    return code >= static_cast<uint16_t>(Opcode::NegateOp) && code <= static_cast<uint16_t>(Opcode::DivOp);
}
bool IsOperator(uint16_t code) {
    return IsComparison(code) || IsLogical(code) || IsCalculation(code);
}
bool IsConstant(const RuleRecord& record) {
    return record.Is(Opcode::Constant) || record.Is(Opcode::FloatConstant);
}
// A text can be compared or joined with "+", but not subtracted, multiplied or negated. `Judge`
// asks this for texts that are no character objects.
bool TakesTexts(uint16_t code) {
    return IsComparison(code) || code == static_cast<uint16_t>(Opcode::AddOp);
}

// Negation and subtraction share the sign "-". A code that is no operator gives an empty text.
std::u16string OperatorText(uint16_t code) {
    constexpr struct {
        Opcode code;
        const char16_t* text;
    } kOperators[] = {
        {Opcode::EqOp, u"="},      {Opcode::NeOp, u"!="},    {Opcode::LeOp, u"<="},     {Opcode::GeOp, u">="},
        {Opcode::LtOp, u"<"},      {Opcode::GtOp, u">"},     {Opcode::BoolOrOp, u"|"},  {Opcode::BoolAndOp, u"&"},
        {Opcode::BoolNotOp, u"!"}, {Opcode::NegateOp, u"-"}, {Opcode::AddOp, u"+"},     {Opcode::SubOp, u"-"},
        {Opcode::MultOp, u"*"},    {Opcode::DivOp, u"/"},    {Opcode::BoolXorOp, u"^"},
    };
    for (const auto& row : kOperators) {
        if (static_cast<uint16_t>(row.code) == code) return row.text;
    }
    return {};
}

struct Signature {
    std::u16string name;
    int32_t result = 0;
    std::vector<int32_t> parameters;
};

/// Null for what is no function, and for a function of a library that is not there.
std::optional<Signature> SignatureOf(const RuleRecord& record) {
    FunctionSignature* found = nullptr;
    if (record.Is(Opcode::ExternalFunc)) {
        GetExtFType(record.code, &found, WideRuleText(record.data).c_str());
    } else {
        GetFType(record.code, &found);
    }
    // The block takes over the memory behind `found` before the first return, so each way out
    // releases it. Name and kinds therefore have to be copied into the signature while the block
    // lives.
    const Block block = Block::Adopt(found);
    if (!found) return std::nullopt;
    Signature signature{found->name, found->returnKind, {}};
    // Further arguments take what the fourth one does.
    for (int32_t i = 0; i < found->parameterCount; ++i) {
        // The index stops at the last slot of the array: for a function of six parameters, the
        // fifth and sixth read the slot of the fourth instead of running past the end.
        signature.parameters.push_back(
            found->parameterKinds[std::min<int32_t>(i, FunctionSignature::kMaxParameters - 1)]);
    }
    return signature;
}

/// Functions that give back one of their arguments: an operator takes whatever that is.
bool GivesAnArgument(const RuleRecord& record) {
    const OpcodeInfo* info = FindOpcode(record.code);
    return info && (info->result == ValueKind::SameAsArgument || info->result == ValueKind::Branch);
}

/// Sizes of an item as its attributes begin: the smallest, the largest; 0 for no limit.
struct ItemSizes {
    uint16_t minimum = 0, maximum = 0;
};
ItemSizes SizesOf(const Compilation& c, const ObjectDescriptor& item) {
    const compiler::CompiledType& type = c.types[item.type];
    // Each kind of item has its own structure and its own call, but all of them name their limits
    // `wMin` and `wMax`, so one generic lambda serves them. A failed read gives zeros, which
    // `CheckSize` takes as no limit. Dates fall to the default and have none either.
    const auto read = [&](auto record, auto get) {
        return get(type.tree->handle, type.source, &record) ? ItemSizes{record.wMin, record.wMax} : ItemSizes();
    };
    switch (item.itemKind) {
        case kItemNumber:
            return read(StructNumberAttributesEx{}, &GetNumberAttributesEx);
        case kItemText:
            return read(StructTextAttributesEx{}, &GetTextAttributesEx);
        case kItemSyntax:
            return read(StructSyntaxAttributesEx{}, &GetSyntaxAttributesEx);
        default:
            return {};
    }
}

/// The letters of the date's pattern.
std::string DatePartsOf(const Compilation& c, TypeId date) {
    const compiler::CompiledType& type = c.types[date];
    // The buffer belongs to this function and the call writes the pattern into it. `nDTLen`
    // carries the capacity in and is then read as the length that was written, so the buffer has
    // to outlive the line that makes the pattern text.
    std::array<uint8_t, kTreeTextBuffer> format{};
    StructDateTimeAttributesEx attributes{};
    attributes.byDTDString = format.data();
    attributes.nDTLen = static_cast<int16_t>(format.size());
    if (!GetDateTimeAttributesEx(type.tree->handle, type.source, &attributes)) return {};
    std::string pattern = DatePatternText(ByteView(format.data(), static_cast<size_t>(attributes.nDTLen)));
    // Digits, separators and small letters go, so that callers can compare the parts alone:
    // "CCYY-MM-DD" becomes "CCYYMMDD", and "HH24:MI" becomes "HHMI".
    std::erase_if(pattern, [](char c) { return c < 'A' || c > 'Z'; });
    return pattern;
}

/// Whole numbers whose texts have the order of their values, as the keys of a host: all are of one length.
bool HasOneLength(const ItemFields& number, bool isInFixedGroup) {
    // Digits compare from the left, so as texts "10" comes before "9", while "09" and "10" keep
    // their order. Equal length comes either from padding on the left, counted only within a fixed
    // group, or from a smallest and largest number of digits that are equal and not zero. Places
    // after the point rule it out.
    const bool isFilled =
        isInFixedGroup && number.padFlags.Has(PadFlag::Padded) && number.padFlags.Has(PadFlag::OnTheLeft);
    const bool isFixed = number.minDigits != 0 && number.minDigits == number.maxDigits;
    return number.maxFracDigits == 0 && (isFilled || isFixed);
}

/// Why a library tells nothing of its function. Rules name one of a single folder, never a path.
std::u16string WhyNotTold(std::u16string_view function) {
    // Without "->" the search gives `npos` and the whole text is taken as the library. The test
    // for a folder stands before the load, so a name with a path is never opened. A library that
    // does load must have kept silent about the function; otherwise its own load error is the
    // reason.
    const std::string library = ToUtf8(function.substr(0, function.find(u"->")));
    if (!SplitPath(std::string_view(library)).folder.empty()) return Text("LibraryPath");
    const Library loaded(JoinPath(FunctionLibraryFolder(), library));
    return loaded ? Text("LibrarySilent") : ToUtf16(loaded.Error());
}

}  // namespace

std::u16string ReferenceText(const std::vector<PathPart>& path) {
    std::u16string text;
    // The last entry of the path is written first, and the relation of each entry joins it to the
    // one before it in the vector. Entries File, Record, Field with plain relations give
    // "Field:Record:File". The loop stops at entry 0 before a separator is added, so its relation
    // is not written.
    for (size_t i = path.size(); i-- > 0;) {
        text += path[i].name;
        if (i == 0) break;
        const Opcode relation = path[i].relation;
        text += relation == Opcode::Partition                 ? u"<>"
                : relation == Opcode::AbrevStructureComponent ? u":.:"
                : relation == Opcode::InOp                    ? u" IN "
                : relation == Opcode::Comment                 ? u" @ "
                                                              : u":";
    }
    return text;
}

void RuleTypes::Check(bool hasObject) {
    RuleReader in(rule_.text.Value());
    // A rule without an object has nothing to fit, so it is checked against "any": its inner
    // operands are still examined, but its result is not.
    const ObjectDescriptor expected =
        hasObject ? DescribeType(c_, rule_.target.node->type) : DescribeParameter(static_cast<int32_t>(ValueKind::Any));
    if (in.AtEnd()) return;
    // A misfit is reported here, as only this level knows that the value goes to the rule's
    // object. The size is looked at only after the kind has fitted, so one value does not get both
    // findings.
    if (!CheckOperand(in, expected)) {
        ReportMisfit(expected);
    } else if (in.AtEnd() && expected.IsItem()) {
        CheckSize(expected);
    }
}

// Consumes one expression and answers whether its result fits. False means that the result itself
// has not been reported yet: the caller does that, knowing whether it is the rule's value or an
// argument. Faults deeper inside are reported on the way. At the end of the records there is
// nothing to object to.
bool RuleTypes::CheckOperand(RuleReader& in, const ObjectDescriptor& expected) {
    const std::optional<RuleRecord> record = in.Next();
    if (!record) return true;
    const bool takesAll = expected.TakesAnything();
    const bool isCondition = expected.kind == OperandClass::Condition;
    if (IsComparison(record->code) || IsLogical(record->code)) {
        // The operands are walked before the answer is given, so that the reader moves on and
        // their own findings come out even where a condition is not wanted.
        CheckOperator(in, record->code);
        return takesAll || isCondition;
    }
    if (IsCalculation(record->code)) {
        // This has to come before `CheckOperator`: it gets a copy of the reader that still stands
        // at the first operand.
        if (record->Is(Opcode::SubOp)) CheckDifference(in);
        const Operands operands = CheckOperator(in, record->code);
        const uint8_t wanted = expected.Kind();
        // Unsound operands count as fitting, which keeps one mistake from giving a second finding
        // at the level above.
        if (takesAll || !operands.isSound) return true;  // what is wrong was told
        if (record->Is(Opcode::NegateOp) && isCondition) return true;
        if (!expected.IsItem()) return false;
        // Any calculation but a sum gives a number. A sum has the kind of its operands, so two
        // joined texts fit a text item and not a number; a sum of unknown kind fits either. No sum
        // fits a date.
        if (!record->Is(Opcode::AddOp)) return wanted == kItemNumber;
        return wanted != kItemDateTime && (operands.kind == ObjectDescriptor::kNoKind || operands.kind == wanted);
    }
    switch (static_cast<Opcode>(record->code)) {
        case Opcode::StringLiteral:
            // A literal cannot say which partition it means, so a partitioned item refuses it even
            // when it is a text.
            return takesAll || (expected.IsItem() && expected.Kind() == kItemText && !expected.isPartitioned);
        case Opcode::LiteralSeries:
            return !expected.IsGroup();
        case Opcode::Constant:
        case Opcode::FloatConstant: {
            const std::u16string text = WideRuleText(record->data);
            // As a condition only the constants 0 and 1 pass. A 2 goes on to the last line, which
            // wants a number item, and is refused there.
            if (takesAll || expected.isLenient || (isCondition && (text == u"0" || text == u"1"))) return true;
            return expected.IsItem() && expected.Kind() == kItemNumber;
        }
        case Opcode::None:
            return true;
        case Opcode::MapName: {
            const std::optional<ObjectDescriptor> output = MapOutput(*record);
            // The place is kept as an index, not a reference: reading the arguments can push
            // nested calls onto `calls_` and move its storage. Pushing first also keeps the outer
            // call ahead of the inner ones, so F(G(x)) is listed as F, then G.
            const size_t call = calls_.size();
            calls_.push_back({WideRuleText(record->data), PassageOf(*record), {}});
            std::vector<MapCall::Argument> arguments = ReadArguments(in);
            calls_[call].arguments = std::move(arguments);
            // When the map's output is unknown, the call fits only where anything does.
            if (takesAll || !output) return takesAll;
            // What a map gives is turned into the kind that is wanted.
            const bool isTurned = output->IsItem() && expected.IsItem() && output->itemFormat == expected.itemFormat;
            // Turning needs two items of the same format; then a number written in characters may
            // go to a text item. Partitioned items, groups and differing formats are left to the
            // stricter `Fits`.
            return (isTurned && !expected.isPartitioned) || Fits(c_, *output, expected);
        }
        case Opcode::Type: {
            // A reference that cannot be resolved counts as a misfit unless anything is taken.
            const std::optional<ObjectDescriptor> object = Resolve(*record);
            return takesAll || (object && Fits(c_, *object, expected));
        }
        default:
            return CheckFunction(in, *record, expected);
    }
}

bool RuleTypes::CheckFunction(RuleReader& in, const RuleRecord& record, const ObjectDescriptor& expected) {
    const std::optional<Signature> signature = SignatureOf(record);
    if (record.Is(Opcode::ExternalFunc)) {
        // The arguments are read for the findings within them and to move the reader on; they are
        // not compared with the parameters that the library declares.
        ReadArguments(in);
        // An appliance takes no external function, whatever the library says. After the report the
        // call counts as fitting, so its result is not reported as well.
        if (rule_.runtime != kNoAppliance || !signature) {
            ReportNoFunction(record);
            return true;
        }
        return Fits(c_, DescribeResult(signature->result), expected);
    }
    // A function that is not offered is reported once, and its arguments are checked all the same.
    if (!IsOffered(rule_.runtime, record.code)) ReportNoFunction(record);
    std::vector<RuleReader> arguments;
    for (unsigned i = 0; i < OperandCount(record.code); ++i) {
        // Copies the reader at the start of each argument. `in` moves on below, while these
        // bookmarks let `Infer`, `CheckUse` and `ResultOf` read the arguments again.
        arguments.push_back(in);
        // The second operand of PARTITION is a partition of the first one's type.
        if (record.Is(Opcode::PartitionOp) && i == 1) {
            in.SkipExpression();
            continue;
        }
        const bool isKnown = signature && i < signature->parameters.size();
        // A function without a signature, or an operand beyond its parameters, is checked against
        // "any", so only its inside can give findings.
        const ObjectDescriptor wanted =
            DescribeParameter(isKnown ? signature->parameters[i] : static_cast<int32_t>(ValueKind::Any));
        if (!CheckOperand(in, wanted)) {
            const ObjectDescriptor given = Infer(arguments[i]);
            std::u16string reason =
                FormatTemplate(Text("WrongArgument"), i + 1, signature->name, Tell(c_, wanted), Tell(c_, given));
            reason += Remedy(arguments[i].Peek().value_or(RuleRecord()), given, wanted);
            // The branches of an IF are operands 1 and 2, and they are compared once the second
            // one has passed by itself. IF(c, "a", 5) gives a text and a number and is reported at
            // the 5.
            ReportArgument(signature->name, i, arguments[i], std::move(reason));
        } else if (record.Is(Opcode::If) && i == 2 && !AreAlike(Infer(arguments[1]), Infer(arguments[2]))) {
            ReportArgument(
                signature->name, i, arguments[i],
                FormatTemplate(Text("WrongBranch"), Tell(c_, Infer(arguments[1])), Tell(c_, Infer(arguments[2]))));
        }
    }
    // Runs after the loop because it needs the bookmarks of all arguments.
    CheckUse(record, arguments);
    if (!signature || expected.TakesAnything()) return true;
    return Fits(c_, ResultOf(signature->result, arguments), expected);
}

// Looks for calls whose kinds fit but that do not do what they seem to. Each test that applies
// returns, so a call gets at most one finding from here and the order decides which. `first` is an
// empty record when there are no arguments, which matches none of the functions asked for.
void RuleTypes::CheckUse(const RuleRecord& function, const std::vector<RuleReader>& arguments) {
    constexpr Opcode kWithDatePattern[] = {Opcode::FromDateTime, Opcode::ToDateTime, Opcode::CurrentDateTime};
    constexpr Opcode kWithNumberPattern[] = {Opcode::FromNumber, Opcode::ToNumber};
    constexpr Opcode kOfObjects[] = {Opcode::Unique, Opcode::SortUp, Opcode::SortDown, Opcode::Choose};
    constexpr Opcode kGiveObjects[] = {Opcode::Type,   Opcode::Extract,  Opcode::Unique,
                                       Opcode::SortUp, Opcode::SortDown, Opcode::RejectOp};
    const auto isOneOf = [&function](const auto& codes) {
        return std::ranges::any_of(codes, [&function](Opcode code) { return function.Is(code); });
    };
    const std::u16string name = OperandText(function);
    if (function.Is(Opcode::SizeNextComponent)) return Warn(Message::GivesNothing, function, Text("NoNextSize"), name);
    const RuleRecord first = arguments.empty() ? RuleRecord() : arguments.front().Peek().value_or(RuleRecord());
    const auto isFirstOneOf = [&first](const auto& codes) {
        return std::ranges::any_of(codes, [&first](Opcode code) { return first.Is(code); });
    };
    // Only the two functions together are of interest, so the bookmark handed on stands at the
    // inner call, not at its operand.
    if (function.Is(Opcode::Not) && first.Is(Opcode::ContainsErrors)) return CheckPieces(arguments.front());
    // These functions need objects to work on: a reference, or another function that gives
    // objects. As sorting and selecting are among the givers, such calls may be nested in each
    // other.
    if (isOneOf(kOfObjects) && !isFirstOneOf(kGiveObjects))
        return Warn(Message::GivesNothing, function, FormatTemplate(Text("NeedsObjects"), name), name);
    if (function.Is(Opcode::GetAndSet) && !first.Is(Opcode::Type))
        return Warn(Message::GivesNothing, function, Text("GetAndSetOfFound"), name);
    if (function.Is(Opcode::Index) && !first.Is(Opcode::Type))
        return Warn(Message::AlwaysFirst, function, Text("IndexOfSelected"), name);

    if (function.Is(Opcode::MemberOp) && arguments.back().Peek()->Is(Opcode::LiteralSeries))
        return CheckMember(first, Infer(arguments.front()));
    if (function.Is(Opcode::SortUp) || function.Is(Opcode::SortDown))
        return CheckOrder(function, Infer(arguments.front()));

    constexpr Opcode kAskDatabases[] = {Opcode::DbLookupOp, Opcode::DbQueryOp, Opcode::GetOp, Opcode::PutOp};
    if (isOneOf(kAskDatabases)) return CheckStatement(function, arguments);

    const bool isOfDate = isOneOf(kWithDatePattern);
    if (!isOfDate && !isOneOf(kWithNumberPattern)) return;
    // The pattern is read from the last argument, and only a literal can be judged here; one that
    // is calculated or comes from an object passes without a finding, as does an empty one.
    const std::optional<RuleRecord> pattern = arguments.back().Peek();
    if (!pattern || !pattern->Is(Opcode::StringLiteral)) return;
    const std::string text = ToUtf8(WideRuleText(pattern->data));
    if (text.empty() || (isOfDate ? ParseDatePattern(text).has_value() : ParseNumberPattern(text).has_value())) return;
    const std::u16string shown = OperandText(*pattern);
    Warn(Message::BadPattern, *pattern, FormatTemplate(Text(isOfDate ? "DatePattern" : "NumberPattern"), shown, name),
         name, shown);
}

// Called when the list is made of literals. They are texts, so looking for a date among them is
// what gets reported; other kinds pass.
void RuleTypes::CheckMember(const RuleRecord& wanted, const ObjectDescriptor& type) {
    if (!type.IsItem() || type.Kind() != kItemDateTime) return;
    const std::u16string text = OperandText(wanted);
    Warn(Message::NoDateThere, wanted, FormatTemplate(Text("NoDateInList"), text), text);
}

// The reader is a copy, so it may be moved from the first operand to the second without disturbing
// the caller. `Infer` takes a copy of its own and leaves it in place, which is why
// `SkipExpression` is needed between the two.
void RuleTypes::CheckDifference(RuleReader operands) {
    const RuleRecord first = operands.Peek().value_or(RuleRecord());
    const ObjectDescriptor from = Infer(operands);
    operands.SkipExpression();
    const ObjectDescriptor to = Infer(operands);
    // A date of unknown type is taken for a day; one of a known type needs a year in its pattern,
    // so a time such as "HHMI" does not count.
    const auto isDay = [this](const ObjectDescriptor& date) {
        if (!date.IsItem() || date.Kind() != kItemDateTime) return false;
        return date.type == kNoType || DatePartsOf(c_, date.type).find('Y') != std::string::npos;
    };
    // If neither date has a type, both are only assumed to be days, and nothing is reported. One
    // known day beside an unknown one is enough.
    if (!isDay(from) || !isDay(to) || (from.type == kNoType && to.type == kNoType)) return;
    const std::u16string text = OperandText(first);
    Warn(Message::NoDateThere, first, Text("DaysBetween"), text);
}

void RuleTypes::CheckOrder(const RuleRecord& function, const ObjectDescriptor& sorted) {
    if (!sorted.IsGroup() || sorted.type == kNoType) return;
    constexpr int kDeepest = 16;  // a group may begin with one of its own kind
    TypeId first = sorted.type;
    bool isInFixedGroup = false;
    // Goes down through first components to the item that a group's text begins with, as that
    // decides the order. If the limit is reached, `first` is still a group and the item test below
    // ends the check. An empty or partitioned group has no one beginning, so it ends the check
    // too.
    for (int depth = 0; depth < kDeepest && c_.types[first].Is(TypeClass::Group); ++depth) {
        const GroupFields& group = c_.types[first].record.group;
        if (group.componentCount == 0 || c_.types[first].Is(TypeClass::Partitioned)) return;
        // Overwritten at each level, so it tells in the end about the group that directly holds
        // the item, the one whose padding matters.
        isInFixedGroup = c_.types[first].Is(TypeClass::FixedGroup);
        first = c_.components[group.firstComponent].type;
        if (first == kNoType) return;
    }
    const ObjectDescriptor item = DescribeType(c_, first);
    if (!item.IsItem() || item.Kind() == kItemText) return;
    // Their texts have the order of their days.
    if (item.Kind() == kItemDateTime && DatePartsOf(c_, first).starts_with("CCYYMMDD")) return;
    if (item.Kind() == kItemNumber && HasOneLength(c_.types[first].record.item, isInFixedGroup)) return;
    const std::u16string name = OperandText(function);
    Warn(Message::SortedAsTexts, function,
         FormatTemplate(Text("SortedAsTexts"), name, c_.types[sorted.type].name, Tell(c_, item), c_.types[first].name,
                        Text(item.Kind() == kItemNumber ? "TextsOfNumbers" : "TextsOfDates")),
         name);
}

// Turns the two result kinds that point to an argument into that argument's type: the first
// argument, or for a branch the second, as the first result of an IF. If that argument is missing,
// the plain description of the kind is used.
ObjectDescriptor RuleTypes::ResultOf(int32_t valueKind, const std::vector<RuleReader>& arguments) const {
    const bool isFirst = valueKind == static_cast<int32_t>(ValueKind::SameAsArgument);
    const bool isSecond = valueKind == static_cast<int32_t>(ValueKind::Branch);
    if (isFirst && !arguments.empty()) return Infer(arguments[0]);
    if (isSecond && arguments.size() > 1) return Infer(arguments[1]);
    return DescribeResult(valueKind);
}

/// Both results of an IF have to be of one kind.
bool RuleTypes::AreAlike(const ObjectDescriptor& a, const ObjectDescriptor& b) const {
    const auto isOpen = [](const ObjectDescriptor& type) {
        return type.kind == OperandClass::Unknown || type.kind == OperandClass::Nothing;
    };
    // Unknown types and NONE go with everything, so only two known results can disagree.
    if (isOpen(a) || isOpen(b)) return true;
    if (a.kind != b.kind) return false;
    if (a.IsItem()) return a.Kind() == b.Kind();
    if (a.type == kNoType || b.type == kNoType || a.type == b.type) return true;
    // Groups of different types are still alike when they are partitions of the same partitioned
    // type. An unknown type has passed by this point, so both indices are valid.
    const TypeId parent = c_.types[a.type].record.parent;
    return parent == c_.types[b.type].record.parent && c_.types[parent].Is(TypeClass::Partitioned);
}

void RuleTypes::CheckPieces(RuleReader call) {
    // Steps over the record of the inner call; the reader then stands at its operand, which
    // `Infer` reads from a copy and `Next` takes below for the text.
    const RuleRecord function = call.Next().value_or(RuleRecord());
    const TypeId type = Infer(call).type;
    // The type counts when at least one component of it has the restart flag, wherever in the
    // types that component stands. The name ISERROR anywhere in the rule's text silences the
    // finding.
    const bool isSteppedOver = std::ranges::any_of(c_.components, [type](const ComponentRecord& component) {
        return component.type == type && component.flags.Has(ComponentFlag::Restart);
    });
    if (!isSteppedOver || type == kNoType || rule_.rule.find(u"ISERROR") != rule_.rule.npos) return;
    const std::u16string text = OperandText(call.Next().value_or(RuleRecord()));
    Warn(Message::TakesPieces, function, FormatTemplate(Text("TakesPieces"), text), text);
}

void RuleTypes::CheckStatement(const RuleRecord& function, const std::vector<RuleReader>& arguments) {
    // GET and PUT reach a database only when their first argument is the literal "DB", in capitals
    // or not. The quotes are part of the comparison because `OperandText` writes them around
    // literals, so an object called DB does not match. The statement is the second argument of
    // these two and the first of the others.
    const bool isCommand = function.Is(Opcode::GetOp) || function.Is(Opcode::PutOp);
    if (arguments.size() < 2 || (isCommand && !EqualFolded(OperandText(*arguments[0].Peek()), u"\"DB\""))) return;
    // What is not known to be an item counts as text, so an unresolved reference is not passed
    // over.
    const auto isText = [this](RuleReader reference) {
        const ObjectDescriptor object = Infer(reference);
        return !object.IsItem() || object.Kind() == kItemText;
    };
    const std::optional<RuleRecord> joined = FindJoinedText(arguments[isCommand ? 1 : 0], isCommand, isText);
    if (!joined) return;
    const std::u16string text = OperandText(*joined);
    Warn(Message::JoinsStatement, *joined, FormatTemplate(Text("JoinsStatement"), text), text);
}

RuleTypes::Operands RuleTypes::CheckOperator(RuleReader& in, uint16_t code) {
    Operands operands;
    // Looks at two records without moving `in`. A reference is a single record, so when the first
    // is one, the next record begins the second operand, and equal data means the same object on
    // both sides.
    RuleReader ahead = in;
    const RuleRecord first = ahead.Next().value_or(RuleRecord()), second = ahead.Next().value_or(RuleRecord());
    if (IsComparison(code) && first.Is(Opcode::Type) && second.Is(Opcode::Type) &&
        std::ranges::equal(first.data, second.data)) {
        const std::u16string text = OperandText(first);
        Warn(Message::ComparedWithItself, second, FormatTemplate(Text("ComparedWithItself"), text, text), text);
    }
    // `operands` goes through all the calls: the first operand sets the kind and the later ones
    // are measured against it.
    for (unsigned i = 0; i < OperandCount(code); ++i) CheckOperatorOperand(in, code, operands);
    return operands;
}

void RuleTypes::CheckOperatorOperand(RuleReader& in, uint16_t code, Operands& before) {
    const RuleReader start = in;
    const std::optional<RuleRecord> record = in.Next();
    if (!record) return;
    ObjectDescriptor type;
    Verdict verdict = Verdict::Fits;
    if (IsOperator(record->code)) {
        const Operands inner = CheckOperator(in, record->code);
        // An unsound inner operator makes the outer one unsound too, which carries the silence up
        // to `CheckOperand`.
        before.isSound &= inner.isSound;
        // The kind of a comparison is that of what it compares, not of its result, so it is not
        // passed on.
        if (!IsComparison(record->code) && inner.kind != ObjectDescriptor::kNoKind)
            type = ItemOf(static_cast<ItemKind>(inner.kind));
    } else {
        in = start;
        // The record was only looked at; the reader is set back so that `CheckOperand` reads the
        // whole expression, with its own findings, and moves past it.
        CheckOperand(in, DescribeParameter(static_cast<int32_t>(ValueKind::Any)));
        if (!GivesAnArgument(*record)) type = Infer(start);
        verdict = Judge(*record, type, code);
        // The order matters: `Judge` sees the map's output, but afterwards the type is cleared so
        // that the map neither sets the kind of the operator nor counts as mixed.
        if (record->Is(Opcode::MapName)) type = {};
    }
    const uint8_t kind = type.IsItem() ? type.Kind() : ObjectDescriptor::kNoKind;
    // The first operand that fits and has a known kind sets the measure. In 5 + "a" the number
    // sets it and the text is mixed; an operand of unknown kind neither sets it nor clashes with
    // it.
    if (before.kind == ObjectDescriptor::kNoKind && verdict == Verdict::Fits) before.kind = kind;
    const bool isMixed = kind != ObjectDescriptor::kNoKind && kind != before.kind;
    if (verdict == Verdict::Fits && isMixed) verdict = Verdict::Mixed;
    if (verdict == Verdict::Fits) return;
    // From here on the operator's result is not judged. The reason for a wrong kind infers the
    // type anew from `start`, because `type` is already empty for a map.
    before.isSound = false;
    const std::u16string text = OperandText(*record);
    rule_.report({.message = Message::BadOperand,
                  .text = FormatTemplate(Text(Message::BadOperand), rule_.map, rule_.object, text),
                  .name = text,
                  .passage = PassageOf(*record),
                  .reason = verdict == Verdict::Mixed
                                ? WhyMixed(*record, type, code, ItemOf(static_cast<ItemKind>(before.kind)))
                                : WhyWrong(*record, Infer(start), code, verdict)});
}

RuleTypes::Verdict RuleTypes::Judge(const RuleRecord& operand, const ObjectDescriptor& type, uint16_t code) {
    const auto when = [](bool fits) { return fits ? Verdict::Fits : Verdict::WrongKind; };
    const bool isEquality = code == static_cast<uint16_t>(Opcode::EqOp);
    // Groups can only be tested for being equal or unequal.
    if (type.IsGroup()) return when(isEquality || code == static_cast<uint16_t>(Opcode::NeOp));
    if (type.kind == OperandClass::Condition) return when(isEquality || IsLogical(code));
    if (!type.IsItem()) return Verdict::Fits;
    // A result is a value without a type that is no literal or constant, such as what a function
    // gives. It is not held to the rule for binary objects.
    const bool isResult = !IsConstant(operand) && !operand.Is(Opcode::StringLiteral) && type.type == kNoType;
    // Depends on `kItemDateTime` standing behind the kinds that may be binary in a calculation. A
    // binary date in a comparison gets its own verdict, so that the reason can say more.
    if (type.itemFormat == 1 && !isResult && type.itemKind >= kItemDateTime)
        return type.Kind() == kItemDateTime && IsComparison(code) ? Verdict::BinaryDate : Verdict::WrongKind;
    // A text object in characters passes with any operator, while a literal does not: "a" * 2 is
    // of the wrong kind already here. Whether the kinds of two operands agree is for the caller to
    // find.
    const bool isCharacterObject = type.type != kNoType && type.itemFormat == 0;
    return when(type.Kind() != kItemText || isCharacterObject || TakesTexts(code));
}

std::u16string RuleTypes::WhyWrong(const RuleRecord& operand, const ObjectDescriptor& type, uint16_t code,
                                   Verdict verdict) const {
    const std::u16string text = OperandText(operand);
    std::u16string reason = FormatTemplate(Text("WrongOperand"), text, Tell(c_, type), OperatorText(code));
    if (verdict == Verdict::BinaryDate) reason += u' ' + FormatTemplate(Text("BinaryDate"), text);
    // A group needs an item inside it named, and a text is asked for just to get the way there;
    // the way does not depend on which kind of item is wanted.
    if (type.IsGroup() && !operand.Is(Opcode::MapName)) reason += Remedy(operand, type, ItemOf(kItemText));
    return reason;
}

std::u16string RuleTypes::WhyMixed(const RuleRecord& operand, const ObjectDescriptor& type, uint16_t code,
                                   const ObjectDescriptor& first) const {
    const std::u16string reason =
        FormatTemplate(Text("MixedOperands"), OperandText(operand), Tell(c_, type), Tell(c_, first));
    const bool isSum = code == static_cast<uint16_t>(Opcode::AddOp);
    // Adding a number to a date gets a hint of its own, as turning either operand into the other
    // kind would not give a later day.
    if (isSum && first.Kind() == kItemDateTime && type.Kind() == kItemNumber) return reason + u' ' + Text("AddsDays");
    // When a literal is joined to something else, the other operand is what should change: for a
    // number + " kg", the advice is to make the number a text. An empty record stands for that
    // operand, so the remedy shows "..." in its place.
    const bool joinsText = isSum && operand.Is(Opcode::StringLiteral);
    return reason + (joinsText ? Remedy({}, first, type) : Remedy(operand, type, first));
}

std::vector<MapCall::Argument> RuleTypes::ReadArguments(RuleReader& call) {
    std::vector<MapCall::Argument> arguments;
    // Each list record announces one more parameter and each parameter takes one away. The records
    // list, parameter, list, parameter, parameter make `pending` go 2, 1, 2, 1, 0, and three
    // arguments are read. Any other record ends the loop before it is consumed, so a call without
    // arguments leaves the reader in place.
    for (size_t pending = 1; pending > 0;) {
        const std::optional<RuleRecord> record = call.Peek();
        const bool isList = record && record->Is(Opcode::MapParameterList);
        if (!isList && !(record && record->Is(Opcode::MapParameter))) break;
        call.Next();
        if (isList) {
            ++pending;
            continue;
        }
        const RuleRecord first = call.Peek().value_or(RuleRecord());
        const bool isUnknown = first.Is(Opcode::Type) && !Resolve(first);
        // Type and text are taken while the reader still stands at the argument; `CheckOperand`
        // then moves it past.
        arguments.push_back({Infer(call), OperandText(first), PassageOf(first), isUnknown});
        CheckOperand(call, DescribeParameter(static_cast<int32_t>(ValueKind::Any)));
        --pending;
    }
    return arguments;
}

// Works on its own copy and reports nothing, so it can be asked repeatedly about the same
// expression. An empty descriptor means that the type is unknown.
ObjectDescriptor RuleTypes::Infer(RuleReader in) const {
    const std::optional<RuleRecord> record = in.Next();
    if (!record) return {};
    if (IsComparison(record->code) || IsLogical(record->code))
        return DescribeResult(static_cast<int32_t>(ValueKind::Condition));
    if (IsCalculation(record->code)) {
        for (unsigned i = 0; i < OperandCount(record->code); ++i) {
            const RuleRecord first = in.Peek().value_or(RuleRecord());
            const ObjectDescriptor operand = Infer(in);
            // Maps and functions that give back an argument do not decide the kind of a
            // calculation; the search goes on with the next operand. F(x) + 1 is therefore a
            // number because of the 1, whatever F gives.
            const bool isOpen = first.Is(Opcode::MapName) || GivesAnArgument(first);
            if (operand.IsItem() && !isOpen) return ItemOf(static_cast<ItemKind>(operand.Kind()));
            in.SkipExpression();
        }
        return {};
    }
    switch (static_cast<Opcode>(record->code)) {
        case Opcode::StringLiteral:
            return ItemOf(kItemText);
        case Opcode::Constant:
        case Opcode::FloatConstant:
            return ItemOf(kItemNumber);
        case Opcode::None:
            return DescribeResult(static_cast<int32_t>(ValueKind::Object));
        case Opcode::MapName:
            return MapOutput(*record).value_or(ObjectDescriptor());
        case Opcode::Type:
            return Resolve(*record).value_or(ObjectDescriptor());
        default:
            break;
    }
    const std::optional<Signature> signature = SignatureOf(*record);
    if (!signature) return {};
    std::vector<RuleReader> arguments;
    for (unsigned i = 0; i < OperandCount(record->code); ++i) {
        // Only the starts of the arguments are kept; `ResultOf` infers the one it needs.
        arguments.push_back(in);
        in.SkipExpression();
    }
    return ResultOf(signature->result, arguments);
}

std::optional<ObjectDescriptor> RuleTypes::Resolve(const RuleRecord& reference) const {
    // A reference that does not resolve is an ordinary case here: the compiler's exception becomes
    // an empty result, and the callers treat it as unknown or as a misfit.
    try {
        const auto steps = compiler::ResolveReference(c_, rule_.target, compiler::ReadPath(reference.data));
        return DescribeType(c_, TypeReached(c_, steps));
    } catch (const compiler::CompileError&) {
        return std::nullopt;
    }
}

std::optional<ObjectDescriptor> RuleTypes::MapOutput(const RuleRecord& call) const {
    const std::optional<TypeId> type = rule_.outputOf(WideRuleText(call.data));
    return type ? std::optional(DescribeType(c_, *type)) : std::nullopt;
}

// The text serves as the name in findings, as the word that `PassageOf` looks for, and for
// comparison in `CheckStatement`, so the quotes around literals must stay. `CheckSize` takes them
// off again by count.
std::u16string RuleTypes::OperandText(const RuleRecord& record) const {
    if (record.Is(Opcode::StringLiteral)) return u'"' + WideRuleText(record.data) + u'"';
    if (record.Is(Opcode::Type)) return ReferenceText(compiler::ReadPath(record.data));
    if (IsOperator(record.code)) return OperatorText(record.code);
    if (IsConstant(record) || record.Is(Opcode::MapName) || record.Is(Opcode::ExternalFunc))
        return WideRuleText(record.data);
    const OpcodeInfo* info = FindOpcode(record.code);
    return info ? ToUtf16(info->Keyword()) : std::u16string();
}

Passage RuleTypes::PassageOf(const RuleRecord& record) const {
    if (!record.Is(Opcode::Type)) return rule_.text.Find(OperandText(record));
    const std::vector<compiler::PathPart> path = compiler::ReadPath(record.data);
    if (path.empty()) return {};
    // An index in brackets is cut off, so "Item[2]" is looked for as "Item". As `ReferenceText`
    // writes the path backwards, the last entry comes first in the rule and the one before it
    // follows, which tells apart two references that begin with the same name.
    const auto name = [&path](size_t i) { return path[i].name.substr(0, path[i].name.find(u'[')); };
    return rule_.text.Find(name(path.size() - 1), path.size() > 1 ? name(path.size() - 2) : u"");
}

// --------------------------------------------------------------------------------------------------------- findings

template <class... Values>
void RuleTypes::Warn(Message message, const RuleRecord& about, std::u16string reason, const Values&... values) {
    // `values` fill the places of the message behind the map and the object, so their order has to
    // match its template.
    rule_.report({.message = message,
                  .text = FormatTemplate(Text(message), rule_.map, rule_.object, values...),
                  .name = OperandText(about),
                  .passage = PassageOf(about),
                  .reason = std::move(reason)});
}

void RuleTypes::ReportNoFunction(const RuleRecord& function) {
    const std::u16string name = OperandText(function);
    const bool isExternal = function.Is(Opcode::ExternalFunc);
    // Three cases meet here: an external function on an appliance has its own message, a built-in
    // one that the appliance lacks counts as no such function, and without an appliance the reason
    // comes from trying the library.
    const bool isRefused = isExternal && rule_.runtime != kNoAppliance;
    const Message message = isRefused ? Message::ExternalFunction : Message::NoSuchFunction;
    rule_.report({.message = message,
                  .text = FormatTemplate(Text(message), rule_.map, rule_.object, name),
                  .name = name,
                  .passage = PassageOf(function),
                  .reason = rule_.runtime != kNoAppliance
                                ? FormatTemplate(Text("ApplianceFunction"), name)
                                : FormatTemplate(Text("NoLibraryFunction"), name, WhyNotTold(name))});
}

void RuleTypes::ReportArgument(const std::u16string& function, unsigned index, const RuleReader& argument,
                               std::u16string reason) {
    const RuleRecord first = argument.Peek().value_or(RuleRecord());
    rule_.report(
        {.message = Message::BadFunctionArgument,
         .text = FormatTemplate(Text(Message::BadFunctionArgument), rule_.map, rule_.object, index + 1, function),
         .name = OperandText(first),
         .passage = PassageOf(first),
         .reason = std::move(reason)});
}

/// What makes a value of the wanted kind, with a blank in front; empty when nothing does.
std::u16string RuleTypes::Remedy(const RuleRecord& operand, const ObjectDescriptor& given,
                                 const ObjectDescriptor& wanted) const {
    constexpr struct {
        uint8_t given, wanted;
        const char* text;
    } kConversions[] = {{kItemNumber, kItemText, "NumberAsText"},
                        {kItemDateTime, kItemText, "DateAsText"},
                        {kItemText, kItemNumber, "TextAsNumber"},
                        {kItemText, kItemDateTime, "TextAsDate"}};
    // A group is not converted; the remedy is the way to an item within it. For a reference the
    // way is put in front, so "Amount:" and "Line:Order" give "Amount:Line:Order". Any other
    // operand has no path to extend, so the type's name stands in for it.
    if (given.IsGroup() && given.type != kNoType && wanted.IsItem()) {
        const std::string way = WayToValue(c_, given.type, ValueUse::Read);
        if (way.empty()) return {};
        if (operand.Is(Opcode::Type))
            return u' ' + FormatTemplate(Text("WriteWay"), way + ToUtf8(OperandText(operand)));
        const std::string& name = c_.types[given.type].name;
        return u' ' + FormatTemplate(Text("WriteWayWithin"), way + name, name);
    }
    if (!given.IsItem() || !wanted.IsItem()) return {};
    const uint8_t from = given.Kind(), to = wanted.Kind();
    const bool isLiteral = operand.Is(Opcode::StringLiteral);
    // A literal or reference is short enough to repeat in the advice; calls and calculations are
    // shown as "...".
    const std::u16string text = isLiteral || operand.Is(Opcode::Type) ? OperandText(operand) : u"...";
    // A constant needs no function to become a text. This stands before the table, which would
    // otherwise suggest the conversion for numbers.
    if (IsConstant(operand) && to == kItemText)
        return u' ' + FormatTemplate(Text("QuotesMakeTexts"), OperandText(operand));
    if (isLiteral && to == kItemNumber) return {};
    const auto* known = std::ranges::find_if(kConversions, [from, to](const auto& conversion) {
        return conversion.given == from && conversion.wanted == to;
    });
    return known == std::end(kConversions) ? u"" : u' ' + FormatTemplate(Text(known->text), text);
}

void RuleTypes::ReportMisfit(const ObjectDescriptor& expected) {
    // Starts anew from the rule's value, as the reader that found the misfit has already moved
    // past it.
    const RuleReader value(rule_.text.Value());
    const ObjectDescriptor actual = Infer(value);
    const Message message = !expected.IsItem()       ? Message::OutputType
                            : expected.isPartitioned ? Message::NoPartition
                                                     : Message::OutputItem;
    const RuleRecord first = value.Peek().value_or(RuleRecord());
    std::u16string wanted = Tell(c_, expected), given = Tell(c_, actual);
    const bool areGroups = expected.IsGroup() && actual.IsGroup() && expected.type != kNoType && actual.type != kNoType;
    // Two different types can read the same when told. Then the reason would say that a thing is
    // not itself, so both are told again: by full name within one tree, or by name and file when
    // the trees differ.
    const bool isNamedAlike = areGroups && wanted == given;
    const char* wayOut = "NeedsMapBetween";
    if (isNamedAlike) {
        const auto isOfSchema = [&](const ObjectDescriptor& object) {
            return EqualFolded(SplitPath(c_.types[object.type].tree->file).extension, ".xsd");
        };
        const bool isOneTree = c_.types[expected.type].tree == c_.types[actual.type].tree;
        if (!isOneTree && isOfSchema(expected) && isOfSchema(actual)) wayOut = "NeedsMapOrSchema";
        const auto tellWhole = [this, isOneTree](TypeId type) {
            const compiler::CompiledType& named = c_.types[type];
            return isOneTree ? FormatTemplate(Text("Group"), FullNameOf(*named.tree, named.source))
                             : FormatTemplate(Text("GroupOfTree"), named.name, SplitPath(named.tree->file).Name());
        };
        wanted = tellWhole(expected.type);
        given = tellWhole(actual.type);
    }
    const bool isCopied = areGroups && first.Is(Opcode::Type);
    const bool isIntoGroup = expected.IsGroup() && expected.type != kNoType;
    // The ways to a value are sought only where they can be used: into a group of known type, and
    // out of a group that the rule names directly.
    const std::string to = isIntoGroup ? WayToValue(c_, expected.type, ValueUse::Written) : "";
    const std::string from = isCopied ? WayToValue(c_, actual.type, ValueUse::Read) : "";
    std::u16string reason = FormatTemplate(Text("WrongValue"), rule_.object, wanted, given);
    if (message == Message::NoPartition) {
        const std::vector<std::string> partitions = PartsOf(c_, expected.type);
        // Binds to the first partition or to the type's name without copying, so `partitions` has
        // to live until the reason is formatted.
        const std::string& example = partitions.empty() ? c_.types[expected.type].name : partitions.front();
        reason = FormatTemplate(Text("NeedsPartition"), rule_.object, List(partitions, ""), example);
    } else if (!to.empty() && !from.empty()) {
        reason += u' ' + FormatTemplate(Text("ValueGoesOver"), to, rule_.object, from, OperandText(first));
    } else if (expected.IsGroup() && actual.IsGroup() && actual.type != kNoType && !first.Is(Opcode::MapName)) {
        reason += u' ';
        reason += isNamedAlike
                      ? Text(wayOut)
                      : FormatTemplate(Text("NeedsMap"), c_.types[expected.type].name, c_.types[actual.type].name);
    } else if (isIntoGroup && actual.IsItem()) {
        const std::vector<std::string> parts = PartsOf(c_, expected.type);
        // Without a way to one value, the first part of the group serves as the example, with the
        // colon that a way would have brought along.
        if (!parts.empty())
            reason += u' ' + FormatTemplate(Text("NeedsPart"), to.empty() ? parts.front() + ":" : to, rule_.object);
    } else {
        reason += Remedy(first, actual, expected);
    }
    rule_.report({.message = message,
                  .text = FormatTemplate(Text(message), rule_.map, rule_.object, rule_.rule),
                  .name = OperandText(first),
                  .passage = PassageOf(first),
                  .reason = std::move(reason)});
}

/// Only a rule of one operand tells how long its value can be.
void RuleTypes::CheckSize(const ObjectDescriptor& output) {
    const RuleRecord source = RuleReader(rule_.text.Value()).Peek().value_or(RuleRecord());
    const std::u16string text = OperandText(source);
    std::u16string_view written = rule_.rule;
    // Skips the equals sign and blanks before the value. If there is nothing else, the search
    // gives `npos`, and the minimum turns that into the whole length, as removing more than the
    // text holds is not allowed.
    written.remove_prefix(std::min(written.find_first_not_of(u"= \t\r\n"), written.size()));
    // Assigning an object to itself does not end the check; the size is still compared below.
    if (source.Is(Opcode::Type) && written == rule_.object) {
        rule_.report({.message = Message::AssignsItself,
                      .text = FormatTemplate(Text(Message::AssignsItself), rule_.map, rule_.object),
                      .name = text,
                      .passage = PassageOf(source),
                      .reason = FormatTemplate(Text("Itself"), rule_.object)});
    }
    const unsigned limit = SizesOf(c_, output).maximum;
    if (limit == 0) return;
    unsigned length = 0;
    if (source.Is(Opcode::StringLiteral)) {
        // The two quotes that `OperandText` adds are not part of the value: "abc" is five
        // characters long here and counts as three.
        length = static_cast<unsigned>(text.size()) - 2;
    } else if (IsConstant(source) && output.itemFormat == 0) {
        // Only digits count, not the sign or the point: -12.50 has a length of 4.
        length = static_cast<unsigned>(std::ranges::count_if(text, [](char16_t c) { return c >= '0' && c <= '9'; }));
    } else if (source.Is(Opcode::Type) || source.Is(Opcode::MapName)) {
        const ObjectDescriptor object = Infer(RuleReader(rule_.text.Value()));
        // Sizes can be compared only between items of the same format and kind. In all other
        // cases, and when the source has no limit itself, `length` stays 0, which stands for
        // unknown and is not reported. A source of up to 30 for an object of up to 20 is.
        if (object.IsItem() && object.itemFormat == output.itemFormat && object.Kind() == output.Kind())
            length = SizesOf(c_, object).maximum;
    }
    if (length <= limit) return;
    rule_.report({.message = Message::MayBeTooLong,
                  .text = FormatTemplate(Text(Message::MayBeTooLong), rule_.map, rule_.object),
                  .name = text,
                  .passage = PassageOf(source),
                  .reason = FormatTemplate(Text("TooLong"), text, length, rule_.object, limit)});
}

}  // namespace weft::mapcheck
