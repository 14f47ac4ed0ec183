// What an object is as a text, with and without its own syntax, how large it is and where it lies.

#include <string>

#include "engine/exits/exit_call.h"
#include "engine/functions/element_markup.h"
#include "engine/functions/families.h"
#include "engine/rules/frame.h"
#include "engine/rules/places.h"
#include "engine/rules/state.h"
#include "engine/types/input_plan.h"
#include "engine/types/output_types.h"
#include "engine/values/text_convert.h"

namespace weft::engine {
namespace {

/// The text in the set that an argument names. A group's items may have sets of their own, so its text is in the one
/// that the rule says; all other texts are converted.
Value InNamedSet(Call& call, const Value& text, bool isGroup, size_t nameIndex) {
    const std::optional<CharsetCode> charset = call.CharsetArgument(nameIndex);
    if (text.kind != Value::Kind::Text || !charset) return text;
    Value result = MakeText(isGroup ? text.text : TextInNamedSet(call.run, text, *charset), *charset);
    result.leaves = Value::Leaves::InItsSet;
    return result;
}

/// TEXT(object) and CTEXT(object, character set)
Value TextOfObject(Call& call) {
    const Value value = call.Argument(0);
    if (value.IsNone()) return value;
    Value text = MakeText(call.Text(value), CharsetOf(call.run, value));
    if (KeepsSet(value)) text.leaves = Value::Leaves::InItsSet;
    if (call.Code() == Opcode::CTextOp) text = InNamedSet(call, text, value.isGroup, 1);
    text.hasSyntax = value.isGroup;
    text.isBehindMark = call.Code() == Opcode::TextOp && IsBehindMark(value);
    return text;
}

// ------------------------------------------------------------------------------------------------------------ PACKAGE

/// What another parser writes around the objects that it reads.
struct OutsideSyntax {
    std::string start, end;
};
OutsideSyntax AskForSyntax(Run& run, Card& card, TypeId type) {
    if (!run.map.hook) Abort(kMapOpNotSupported);
    std::string start(XML_EXIT_BUFFER_SIZE, '\0'), end(XML_EXIT_BUFFER_SIZE, '\0');
    uint32_t startLength = 0, endLength = 0;
    ExitCall exit(run, EXIT_CALL_XML);
    ServiceTable& table = exit.About(card, ExitFor(run.map.file.Types()[type], XML_EXIT_SYNTAX));
    table.xml.wType = static_cast<uint16_t>(type);
    table.xml.bInput = card.IsInput();
    table.xml.lpStart = start.data();
    table.xml.lpEnd = end.data();
    table.xml.lpdwStartLength = &startLength;
    table.xml.lpdwEndLength = &endLength;
    exit.Send();
    start.resize(std::min<size_t>(startLength, start.size()));
    end.resize(std::min<size_t>(endLength, end.size()));
    return {start, end};
}

/// A fixed text, or the value that its item had last before the object.
std::string_view SyntaxText(Run& run, const OutputSyntax& syntax, const Value& value) {
    if (syntax.item == kNoType) return syntax.text;
    CardObjects& objects = value.card->objects;
    ObjectRef item = objects.Last(syntax.item);
    while (item > value.object) item = objects.Previous(item);
    return item ? ReadObject(run, *value.card, item).text : std::string_view(syntax.text);
}

/// A value as it stands between tags.
std::string Escaped(const Charset& set, std::string_view text) {
    constexpr std::string_view kMarks = "&<>\"'";
    constexpr std::string_view kReferences[] = {"&amp;", "&lt;", "&gt;", "&quot;", "&apos;"};
    if (!set.plainAscii || text.find_first_of(kMarks) == text.npos) return std::string(text);
    std::string lengths, escaped;
    CharacterLengths(set, text, lengths);
    for (const char length : lengths) {
        const std::string_view character = text.substr(0, static_cast<size_t>(length));
        const size_t mark = length == 1 ? kMarks.find(character[0]) : kMarks.npos;
        escaped += mark == kMarks.npos ? character : kReferences[mark];
        text.remove_prefix(character.size());
    }
    return escaped;
}

/// Of the element whose tag the text begins with.
std::string_view LocalNameOf(std::string_view tag) {
    const std::string_view name = tag.substr(0, tag.find_first_of(" \t\r\n/>", 2));
    return name.substr(name.find_last_of("</:") + 1);
}

/// An element or another part of a document as the document has it, else with tags of its own.
std::string WithTags(Run& run, const Value& value, TypeId found, std::string_view data, const Charset& set) {
    const OutsideSyntax outside = AskForSyntax(run, *value.card, found);
    const TypeRecord& type = run.map.file.Types()[found];
    // An element of any name has its tags.
    if (outside.start.empty() && outside.end.empty()) return std::string(data);
    const Object object = value.card->objects.Get(value.object);
    const bool isElsewhere = object.length == 0 && object.flags.Has(ObjectFlag::OwnValue);
    if (type.IsXmlElement() && !isElsewhere) {
        const bool beginsAtTag = value.isGroup && type.IsOfSchema() && value.card->IsInput();
        const auto end = static_cast<uint32_t>(object.End());
        RuleState& rules = RulesOf(run);
        const bool isWhole = value.card->root && rules.IsLasting(value.card);
        const OuterDeclarations* outer = isWhole ? &rules.OuterOf(*value.card) : nullptr;
        // Items of schemas are in UTF-8, whatever their documents are in.
        const bool isSetKnown = outer && type.IsOfSchema();
        const auto markup = FindMarkup(value.card->data, isSetKnown ? outer->DocumentSet() : kConverterUtf8,
                                       object.start, end, beginsAtTag, run.arena);
        // A value that reads otherwise in the card may do so because of another encoding.
        const bool isInSet =
            isSetKnown || value.isGroup || !object.flags.Has(ObjectFlag::OwnValue) || (markup && IsAscii(markup->text));
        if (markup && isInSet && LocalNameOf(markup->text) == LocalNameOf(outside.end))
            return outer ? outer->AddedTo(markup->text, markup->begin) : markup->text;
    }
    std::string whole = outside.start;
    AppendText(set, whole, value.isGroup ? std::string(data) : Escaped(set, data));
    AppendText(set, whole, outside.end);
    return whole;
}

/// Data that are no object have nothing of its syntax, but perhaps a terminator.
std::string AsItStands(Run& run, const Value& value, std::string_view data, std::string_view terminator) {
    const auto end = static_cast<uint32_t>(value.card->objects.Get(value.object).End());
    const bool isEnded = value.card->data.Peek(end, terminator.size(), run.arena) == terminator;
    return std::string(data).append(isEnded ? terminator : "");
}

/// The object's data between its initiator and its terminator.
std::string Packaged(Run& run, const Value& value, std::string_view data, const Charset& set) {
    const TypeId type = FoundType(run, *value.card, value.object, value.type);
    const OutputType& syntax = run.map.outputTypes->Type(type);
    const bool isOutside = syntax.input->outside;
    const bool isOwn = value.isGroup && value.card->IsInput() && value.object == value.card->root;
    const bool isElement = run.map.file.Types()[type].IsXmlElement();
    if (isOutside && isOwn && !isElement) return std::string(data);  // all that there is
    if (isOutside) return WithTags(run, value, type, data, set);
    const std::string_view terminator = SyntaxText(run, syntax.terminator, value);
    if (value.card->IsInput() && value.card->objects.Get(value.object).Fault() == ObjectFault::SkippedData)
        return AsItStands(run, value, data, terminator);
    std::string whole;
    // The data of an input card begin with the initiator of its own object.
    if (!isOwn) whole = SyntaxText(run, syntax.initiator, value);
    AppendText(set, whole, data);
    AppendText(set, whole, terminator);
    return whole;
}

/// PACKAGE(object) and CPACKAGE(object, character set)
Value Package(Call& call) {
    const Value value = call.Argument(0);
    if (value.IsNone()) return value;
    const bool isBytes = value.kind == Value::Kind::Bytes;
    std::string text(isBytes ? value.text : call.Text(value));
    if (value.object) text = Packaged(call.run, value, text, call.Set(value));
    Value result = isBytes ? call.KeepBytes(text) : call.KeepText(text, CharsetOf(call.run, value));
    result.leaves = Value::Leaves::InItsSet;
    result.isBehindMark = IsBehindMark(value);
    if (call.Code() == Opcode::CPackage) result = InNamedSet(call, result, value.isGroup, 1);
    result.hasSyntax = true;
    return result;
}

// -------------------------------------------------------------------------------------------------- size and position

/// The object that a reference stands for, without looking at its data; null when those have to be read.
std::optional<Object> ObjectOf(Call& call) {
    const RuleNode& argument = call.Node().operands[0];
    if (argument.kind != NodeKind::Reference) return std::nullopt;
    const Place& place = call.Frame().At(argument);
    if (!place.object || place.field != kNoType || call.run.map.rules->FormOf(call.TypeOfArgument(0)).hasNoneText)
        return std::nullopt;
    const Object object = place.card->objects.Get(place.object);
    const bool isPlain = !object.flags.Has(ObjectFlag::OwnValue) && object.length != 0;
    return isPlain ? std::optional(object) : std::nullopt;
}

Value SizeOf(Call& call) {
    if (const std::optional<Object> object = ObjectOf(call)) return MakeWholeNumber(object->length);
    const Value value = call.Argument(0);
    if (value.IsNone()) return value;
    return MakeWholeNumber(value.kind == Value::Kind::Bytes ? value.text.size() : call.Text(value).size());
}

/// CSIZE: in characters
Value CharactersOf(Call& call) {
    const Value value = call.Argument(0);
    return value.IsNone() ? value : MakeWholeNumber(CountCharacters(call.Set(value), call.Text(value)));
}

/// OFFSET: in bytes from the beginning of the object's card
Value OffsetOf(Call& call) {
    if (const std::optional<Object> object = ObjectOf(call)) return MakeWholeNumber(object->start);
    const Value value = call.Argument(0);
    if (value.IsNone()) return value;
    return MakeWholeNumber(value.object ? value.card->objects.Get(value.object).start : 0);
}

/// GETPARTITIONNAME(object)
Value PartitionName(Call& call) {
    Run& run = call.run;
    const ById<TypeId, TypeRecord>& types = run.map.file.Types();
    if (!types[call.TypeOfArgument(0)].classes.Has(TypeClass::Partitioned)) return {};
    const Value value = call.Argument(0);
    const ObjectRef partition = value.object ? PartitionOf(*value.card, value.object) : ObjectRef();
    if (!partition) return {};
    const TypeRecord& type = types[value.card->objects.Get(partition).type];
    return MakeForeignText(run, run.map.file.Text(Pool::TypeNames, type.name));
}

/// BINDABS(object)
Value Itself(Call& call) {
    return call.Argument(0);
}

constexpr FunctionEntry kFunctions[] = {
    {Opcode::TextOp, TextOfObject}, {Opcode::CTextOp, TextOfObject}, {Opcode::Package, Package},
    {Opcode::CPackage, Package},    {Opcode::SizeOp, SizeOf},        {Opcode::CSizeOp, CharactersOf},
    {Opcode::OffsetOp, OffsetOf},   {Opcode::BindAbs, Itself},       {Opcode::GetPartitionName, PartitionName},
};

}  // namespace

void AddObjectTexts(FunctionTable& table) {
    table.Add(kFunctions);
}

}  // namespace weft::engine
