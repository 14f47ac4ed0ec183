/*
 * Builds a map in memory from short descriptions of types and reads data by it. Each method that
 * adds a type appends a record to map_ and returns its index, which later calls take as a
 * component, partition or syntax item, so parts come before the types that use them. Run builds a
 * copy of the map, opens a run over files in memory and hands the card to a callback. Read
 * validates the card there, and Visit hands out a fresh reader instead. Trace is a Read with
 * tracing on that returns what Run left in trace_.
 */
#include "tests/engine_input/tree.h"

#include "engine/input/validator.h"
#include "formats/literals.h"
#include "formats/presentations.h"

namespace weft::engine::test {
namespace {

std::vector<uint8_t> Coded(std::string_view text) {
    std::vector<uint8_t> literal;
    AppendLiteralText(literal, AsBytes(text));
    return literal;
}

}  // namespace

uint16_t Tree::Literal(std::string_view text) {
    // 0 means that there is no literal, so an empty text leaves the pool alone.
    return text.empty() ? 0 : map_.Add(Pool::Literals, Coded(text));
}

TypeId Tree::AddType(std::string_view name, TypeRecord type, const Syntax& syntax) {
    type.name = map_.Add(Pool::TypeNames, name);
    type.classes.Set(TypeClass::Recorded);
    const auto set = [&](uint16_t& value, uint16_t& standIn, Flags<SyntaxFlag>& flags, std::string_view text,
                         TypeId item) {
        value = item != kNoType ? static_cast<uint16_t>(item) : Literal(text);
        if (item != kNoType) standIn = Literal(text);
        flags.Set(SyntaxFlag::Variable, item != kNoType);
        flags.Set(SyntaxFlag::LastFound, item != kNoType && !syntax.findsHere);
        flags.Set(SyntaxFlag::IgnoreCase, syntax.ignoresCase);
    };
    set(type.initiator, type.defaultInitiator, type.initiatorFlags, syntax.initiator, syntax.initiatorItem);
    set(type.terminator, type.defaultTerminator, type.terminatorFlags, syntax.terminator, syntax.terminatorItem);
    set(type.release, type.defaultRelease, type.releaseFlags, syntax.release, syntax.releaseItem);
    type.emptyValue = Literal(syntax.empty);
    map_.types.push_back(type);
    // The type number is the index of the record, so records must not be moved or removed once a
    // number has been handed out.
    return static_cast<TypeId>(map_.types.size() - 1);
}

TypeId Tree::AddItem(std::string_view name, ItemFormat format, const ItemIs& is, const Syntax& syntax,
                     const std::vector<uint8_t>& presentation, uint8_t fraction) {
    TypeRecord type;
    type.classes.Set(TypeClass::Item);
    type.classes.Set(TypeClass::Binary, is.binary);
    ItemFields& item = type.item;
    item.format.Set(format);
    item.charset = is.charset;
    item.minSize = is.min;
    item.maxSize = is.max;
    // Numbers take `fraction` and ignore minChars and maxChars; the other formats do the reverse.
    if (format == ItemFormat::Number) {
        item.maxFracDigits = fraction;
    } else {
        item.minChars = is.minChars;
        item.maxChars = is.maxChars;
    }
    // Without a pad text the item is not padded, and `padded` and the other pad settings are
    // ignored.
    if (!is.pad.empty()) {
        item.pad = map_.Add(Pool::Literals, WritePadText(AsBytes(is.pad)));
        item.paddedSize = is.padded;
        item.padFlags.Set(PadFlag::Padded);
        item.padFlags.Set(PadFlag::OnTheLeft, is.padLeft);
        item.padFlags.Set(PadFlag::InFixedGroup, is.padInFixedGroups);
    }
    if (!presentation.empty()) item.presentation = map_.Add(Pool::Presentations, presentation);
    item.restrictionFlags.Set(RestrictionFlag::Exclude, is.excludes);
    item.flags.Set(ItemFlag::IgnoreCase, is.ignoresCase);
    std::vector<uint16_t> ids;
    for (const std::string_view value : is.values) ids.push_back(map_.Add(Pool::Restrictions, Coded(value)));
    for (const auto& [low, high] : is.ranges) {
        // The flag is kept once for the item, not for each restriction, although values and ranges
        // go into the same list of ids.
        item.restrictionFlags.Set(RestrictionFlag::Ranges);
        const std::vector<uint8_t> from = Coded(low), to = Coded(high);
        ids.push_back(map_.Add(Pool::Restrictions, WriteRestrictionRange({.low = from, .high = to})));
    }
    // A single restriction is stored by its own id. Several, such as "ORDER", "RETURN" and
    // "OFFER", become a list, and the RestrictionList state says that the field holds the id of a
    // list.
    if (ids.size() == 1) item.restriction = ids[0];
    if (ids.size() > 1) {
        item.restriction = map_.AddRestrictionList(ids);
        type.state.Set(TypeState::RestrictionList);
    }
    return AddType(name, type, syntax);
}

TypeId Tree::Number(std::string_view name, const ItemIs& is, uint8_t fraction, const Syntax& syntax) {
    std::vector<uint8_t> presentation;
    AppendNumberElement(presentation, {NumberCode::LeadingMinus, AsBytes("-")});
    // The element for "." is left out when no fraction digits are allowed, which makes the item a
    // whole number.
    if (fraction != 0) AppendNumberElement(presentation, {NumberCode::Decimal, AsBytes(".")});
    AppendNumberElement(presentation, {});
    return AddItem(name, ItemFormat::Number, is, syntax, presentation, fraction);
}

TypeId Tree::Date(std::string_view name, const ItemIs& is) {
    std::vector<uint8_t> presentation;
    for (const DateCode code : {DateCode::Year4, DateCode::Month2, DateCode::Day2, DateCode::End})
        AppendDateElement(presentation, {code});
    return AddItem(name, ItemFormat::DateTime, is, {}, presentation);
}

TypeId Tree::AddGroup(std::string_view name, std::optional<TypeClass> format, const std::vector<Part>& parts,
                      const Syntax& syntax, const GroupIs& is) {
    TypeRecord type;
    type.classes.Set(TypeClass::Group);
    // Plain passes no format, so its type has no group class beyond Group.
    if (format) type.classes.Set(*format);
    type.state.Set(TypeState::HasComponents);
    // A group refers to one unbroken run of components. With 3 components in the map, a group of
    // two parts gets firstComponent 3 and componentCount 2, and its parts take the places 3 and 4.
    type.group.firstComponent = static_cast<uint16_t>(map_.components.size());
    type.group.componentCount = static_cast<uint16_t>(parts.size());
    type.group.commentType = is.comment;
    type.group.flags.Set(is.flag);
    for (const Part& part : parts) {
        ComponentRecord component;
        component.type = part.type;
        component.minimum = part.minimum;
        component.maximum = part.maximum;
        component.rule = part.rule;
        for (const ComponentFlag flag : part.flags) {
            component.flags.Set(flag);
            // The type repeats what a flag of its components says, so both have to be set
            // together.
            if (flag == ComponentFlag::Identifier) type.state.Set(TypeState::HasIdentifier);
        }
        map_.components.push_back(component);
    }
    return AddType(name, type, syntax);
}

TypeId Tree::Delimited(std::string_view name, std::string_view delimiter, std::vector<Part> parts, const Syntax& syntax,
                       const GroupIs& is) {
    const TypeId number = AddGroup(name, TypeClass::DelimitedGroup, parts, syntax, is);
    // AddGroup has already stored the record, so the delimiter goes into the stored one. The
    // reference holds as long as no type is added, and Literal adds to the literal pool.
    GroupFields& group = map_.types[number].group;
    group.place.Set(is.place);
    group.place.Set(DelimiterPlace::Explicit, is.isExplicit);
    group.delimiter = is.delimiterItem != kNoType ? static_cast<uint16_t>(is.delimiterItem) : Literal(delimiter);
    if (is.delimiterItem != kNoType) group.defaultDelimiter = Literal(delimiter);
    group.delimiterFlags.Set(SyntaxFlag::Variable, is.delimiterItem != kNoType);
    group.delimiterFlags.Set(SyntaxFlag::LastFound, is.delimiterItem != kNoType && !is.delimiterHere);
    return number;
}

TypeId Tree::Partitioned(std::string_view name, TypeState by, const std::vector<TypeId>& parts) {
    TypeRecord type;
    // The whole takes the classes of its first partition, item or group, and so needs at least one
    // partition.
    type.classes = map_.types[parts[0]].classes;
    type.classes.Set(TypeClass::Partitioned);
    type.firstSubtype = parts.front();
    type.lastSubtype = parts.back();
    // Adding a type can move the records, so references to the partitions are taken after this
    // call.
    const TypeId whole = AddType(name, type, {});
    for (size_t i = 0; i < parts.size(); ++i) {
        TypeRecord& part = map_.types[parts[i]];
        part.parent = whole;
        // Partitions are linked one to the next, so their numbers may have gaps: 4, 6, 7 gives 4
        // to 6, 6 to 7, and kNoType at 7.
        part.nextSibling = i + 1 < parts.size() ? parts[i + 1] : kNoType;
        // kByContent is a mark for this method and is never set as a state of a partition.
        if (by != kByContent) part.state.Set(by);
    }
    return whole;
}

uint16_t Tree::RuleDiffers(TypeId type, std::string_view text) {
    RuleWriter rule;
    // The operator comes before its two operands: first the object, then the text. Begin returns
    // the mark that End needs to close the rule.
    const size_t begun = rule.Begin(Opcode::StartOfRule);
    rule.Add(Opcode::NeOp);
    const ObjectStep step = ObjectStep::To(type);
    rule.AddObject({&step, 1});
    const std::vector<uint8_t> literal = Coded(text);
    rule.AddString({kCharsetAscii, literal});
    rule.End(begun);
    return map_.AddRule(std::move(rule));
}

// ------------------------------------------------------------------------------------------------------------- reading

namespace {

std::string Show(const LoadedMap& map, Card& card) {
    std::string shown;
    Arena values;
    std::vector<ObjectRef> refs;
    // The store is walked from the latest object back, so the references are collected first and
    // shown in reverse. Parts thus come before the group that contains them.
    for (ObjectRef ref = card.objects.Latest(); ref; ref = card.objects.Before(ref)) refs.push_back(ref);
    for (size_t i = refs.size(); i-- > 0;) {
        const Object object = card.objects.Get(refs[i]);
        if (!shown.empty()) shown += ", ";
        shown += std::to_string(object.level) + " " + std::string(map.file.TypeName(object.type)) + " " +
                 std::to_string(object.start) + "+" + std::to_string(object.length);
        // The low four bits of the flags hold the fault, which is how "!14" comes about.
        const int fault = object.flags.bits & 0x0F;
        if (object.flags.Has(ObjectFlag::Invalid)) shown += "!" + std::to_string(fault);
        if (object.flags.Has(ObjectFlag::Warning)) shown += "?" + std::to_string(fault);
        if (object.flags.Has(ObjectFlag::OwnValue))
            shown += "=" + std::string(card.objects.StoredValue(refs[i], values));
    }
    return shown;
}

}  // namespace

template <class Look>
void Tree::Run(TypeId root, std::string_view data, RunSettings settings, Look&& look) const {
    // The root and the card settings go into a copy, so one tree can be read many times with
    // different roots.
    weft::test::MapBuilder builder = map_;
    builder.cards[0].type = root;
    // A burst of 0 reads the card whole; another value becomes the record limit of the card below.
    builder.cards[0].settings.Set(CardSetting::Whole, burst == 0);
    weft::test::MemoryEnvironment files;
    files["in"] = data;
    LoadedMap map(CompiledMap(builder.Build()));
    map.input = PlanInput(map);
    map.rules = PlanRules(map);
    map.sources[0].resource = "in";
    map.hook = hook;
    map.callback = callback;
    {
        engine::Run run(map, files.Slots(), std::move(settings));
        Card& card = run.Open(CardId{0});
        card.recordLimit = burst;
        look(run, card);
    }
    // A run without a trace leaves the text of an earlier one in place.
    if (files.Has("trace")) trace_ = files["trace"];
}

Reading Tree::Read(TypeId root, std::string_view data, RunSettings settings) const {
    Reading reading;
    Run(root, data, std::move(settings), [&](engine::Run& run, Card& card) {
        run.trace.BeginCard(true, 1);
        // An abort becomes the code of the reading, and the trace is still closed and the objects
        // stored so far are shown. That happens inside the callback, because the card belongs to
        // the run.
        try {
            reading.code = ValidateInput(run, card);
        } catch (const RunAbort& abort) {
            reading.code = abort.code;
        }
        run.trace.EndCard();
        run.trace.Close(kMapCompleted, false);
        reading.objects = Show(run.map, card);
        reading.consumed = card.consumed;
    });
    return reading;
}

void Tree::Visit(TypeId root, std::string_view data,
                 const std::function<void(CardReader& reader, const InputType& type)>& look) const {
    Run(root, data, {}, [&](engine::Run& run, Card& card) {
        // State and reader live as long as the callback, so `look` must not keep them.
        InputState state(*run.map.input);
        CardReader reader(run, card, state);
        look(reader, run.map.input->Type(root));
    });
}

std::string Tree::Trace(TypeId root, std::string_view data) const {
    RunSettings settings;
    // Run looks for its trace under this same name.
    settings.trace.file = "trace";
    settings.trace.input = true;
    Read(root, data, settings);
    return trace_;
}

}  // namespace weft::engine::test
