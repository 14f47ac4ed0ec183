/*
 * Runs a single rule against cards filled from a short notation and gives the outcome as text. The
 * constructor lays out types, cards and maps once; for each rule Start copies that map, adds the
 * compiled rule, opens a Run and fills its cards through Content. Map rules then go through
 * Results, which steps a RuleWalk over the combinations and has Show write each result. Component
 * rules go through ComponentHolds, which first cuts the objects back to a group half read. What a
 * test changes on the Bench counts from the next Start on.
 */
#include "tests/engine_rules/bench.h"

#include <gtest/gtest.h>

#include "engine/rules/value_forms.h"
#include "engine/values/literal_text.h"
#include "formats/presentations.h"
#include "tests/support/hex.h"

namespace weft::engine::test {
namespace {

/// Records the objects of a card from their notation and gives the card's data.
class Content {
  public:
    Content(Card& card, const weft::test::RuleNames& names) : card_(card), names_(names) {}

    // Top-level parts get level 2, as level 1 is the card's own object. That one is added last and
    // spans all the data; without data it is not added.
    std::string Record(std::string_view text) {
        text_ = text;
        Parts(2);
        if (!data_.empty()) {
            const TypeId type = card_.record.type;
            card_.root = card_.objects.Add({type, 1, {}, 0, static_cast<uint32_t>(data_.size())});
        }
        return data_;
    }

  private:
    void Parts(uint8_t level) {
        while (at_ < text_.size() && text_[at_] != '}') {
            if (text_[at_] == ' ') {
                ++at_;
            } else {
                One(level);
            }
        }
    }

    // Adds an object after its parts, an order ComponentHolds relies on. `Order{Id=A1 Line{Code=x
    // Qty=3}}` gives the data A1,x,3 and the objects Id, Code, Qty, Line, Order, with Line at
    // start 3 and length 3. A name unknown to names.types throws.
    void One(uint8_t level) {
        const bool isInvalid = text_[at_] == '!', isHidden = text_[at_] == '-';
        if (isInvalid || isHidden) ++at_;
        const size_t end = text_.find_first_of("{=", at_);
        const std::string name(text_.substr(at_, end - at_));
        at_ = end + 1;
        uint32_t start;
        if (text_[end] == '{') {
            // The comma before a group is written only by the first value inside it, so the start
            // is counted one further if there is data already: after A1 a group starts at 3, not
            // 2.
            start = static_cast<uint32_t>(data_.size() + !data_.empty());
            Parts(level + 1);
            ++at_;
        } else {
            if (!data_.empty()) data_ += ',';
            start = static_cast<uint32_t>(data_.size());
            Value();
        }
        // The value is in the data by now, so only the object is left out. Parts of a hidden group
        // have already been added and stay.
        if (isHidden) return;
        Object object{TypeId{names_.types.at(name)}, level, {}, start, static_cast<uint32_t>(data_.size()) - start};
        object.flags.Set(ObjectFlag::Invalid, isInvalid);
        card_.objects.Add(object);
    }

    // A decoded byte is not looked at again, so %20, %7D and %5F put a blank, a brace and an
    // underscore into a value.
    void Value() {
        for (; at_ < text_.size() && text_[at_] != ' ' && text_[at_] != '}'; ++at_) {
            if (text_[at_] == '%') {
                data_ += static_cast<char>(weft::test::Hex(text_.substr(at_ + 1, 2))[0]);
                at_ += 2;
            } else {
                data_ += text_[at_] == '_' ? ' ' : text_[at_];
            }
        }
    }

    Card& card_;
    const weft::test::RuleNames& names_;
    std::string_view text_;
    size_t at_ = 0;
    std::string data_;
};

}  // namespace

// Type 1 comes from SmallMap; the others are appended and numbered as they come, so a part has to
// be added before the group that names it. AddCards comes last because it looks up File and Order.
Bench::Bench() : map(weft::test::SmallMap()) {
    names.types["Text"] = 1;
    const TypeId id = AddItem("Id", ItemFormat::Text), name = AddItem("Name", ItemFormat::Text);
    const TypeId day = AddItem("Day", ItemFormat::DateTime);
    const TypeId code = AddItem("Code", ItemFormat::Text), quantity = AddItem("Qty", ItemFormat::Number);
    const TypeId price = AddItem("Price", ItemFormat::Number);
    const TypeId line = AddGroup("Line", {{code, 1}, {quantity, 1}, {price, 1}});
    const TypeId count = AddItem("Total", ItemFormat::Number);
    const TypeId order = AddGroup("Order", {{id, 1}, {name, 1}, {day, 1}, {line, 0}, {count, 1}});
    const TypeId binary = AddItem("Binary", ItemFormat::Number, {ItemFlag::Signed, ItemFlag::BigEndian});
    map.types[binary].classes.Set(TypeClass::Binary);
    map.types[binary].item.maxSize = 2;

    // A box may hold boxes, a record is one of its kinds.
    const TypeId box = AddGroup("Box", {{id, 1}, {kNoType, 0}});
    // The number of the box is known only after AddGroup, so its second component was added with
    // kNoType and gets its type here.
    map.components[map.types[box].group.firstComponent + 1].type = box;
    const TypeId record = AddGroup("Record", {});
    map.types[record].classes.Set(TypeClass::Partitioned);
    // The first pass finds firstSubtype unset and fills it with KindA, the second fills
    // lastSubtype with KindB. The record is reached by index each time, since AddGroup appends to
    // map.types and may move its elements.
    for (const char* kind : {"KindA", "KindB"}) {
        const TypeId type = AddGroup(kind, {{code, 1}});
        map.types[type].parent = record;
        (map.types[record].firstSubtype == kNoType ? map.types[record].firstSubtype : map.types[record].lastSubtype) =
            type;
    }
    map.types[Type("KindA")].nextSibling = Type("KindB");
    map.types[Type("KindB")].previousSibling = Type("KindA");
    map.types[record].subtypeCount = 2;

    const TypeId remark = AddItem("Remark", ItemFormat::Text);
    const TypeId file = AddGroup("File", {{order, 0}, {box, 0}, {record, 0}, {id, 0}, {binary, 0}, {count, 0}});
    map.types[file].group.commentType = remark;
    const TypeId packed = AddItem("Packed", ItemFormat::Number);
    map.types[packed].classes.Set(TypeClass::Binary);
    map.types[packed].item.flags.bits = static_cast<uint8_t>(BinaryKind::Packed);
    map.types[packed].item.maxSize = 3;
    AddCards();
}

TypeId Bench::AddItem(const std::string& name, ItemFormat format, std::initializer_list<ItemFlag> flags) {
    const auto number = static_cast<TypeId>(map.types.size());
    TypeRecord& type = map.types.emplace_back();
    type.name = map.Add(Pool::TypeNames, name);
    type.classes.Set(TypeClass::Item);
    type.item.charset = kConverterUtf8;
    type.item.format.Set(format);
    for (const ItemFlag flag : flags) type.item.flags.Set(flag);
    std::vector<uint8_t> presentation;
    if (format == ItemFormat::Number) {
        AppendNumberElement(presentation, {NumberCode::LeadingMinus, AsBytes("-")});
        AppendNumberElement(presentation, {NumberCode::Decimal, AsBytes("."), false});
    } else if (format == ItemFormat::DateTime) {
        AppendDateElement(presentation, {DateCode::Year4});
        AppendDateElement(presentation, {DateCode::Month2});
        AppendDateElement(presentation, {DateCode::Day2});
    }
    if (!presentation.empty()) {
        presentation.push_back(0);
        type.item.presentation = map.Add(Pool::Presentations, presentation);
    }
    names.types[name] = static_cast<uint16_t>(number);
    return number;
}

// The parts of a group lie side by side in map.components, so firstComponent is the size before
// they are pushed.
TypeId Bench::AddGroup(const std::string& name, const std::vector<std::pair<TypeId, int32_t>>& components) {
    const auto number = static_cast<TypeId>(map.types.size());
    TypeRecord& type = map.types.emplace_back();
    type.name = map.Add(Pool::TypeNames, name);
    type.classes.Set(TypeClass::Group);
    type.state.Set(TypeState::HasComponents, !components.empty());
    type.group.syntaxCharset = kConverterUtf8;
    type.group.firstComponent = static_cast<uint16_t>(map.components.size());
    type.group.componentCount = static_cast<uint16_t>(components.size());
    for (const auto& [part, maximum] : components) map.components.push_back({part, 0, {}, 0, 0, maximum});
    names.types[name] = static_cast<uint16_t>(number);
    return number;
}

/// The map has the inputs In and Other and the output Out; F takes an order and a text, G a text.
void Bench::AddCards() {
    map.cards.clear();
    map.maps.clear();
    const auto add = [this](uint16_t number, const char* name, TypeId type, bool isInput) {
        CardRecord card;
        card.name = map.AddCardName(number, name);
        card.typeName = map.types[type].name;
        card.type = type;
        card.resource = map.Add(Pool::Texts, std::string("/data/") + name + ".txt");
        card.flags.Set(CardFlag::Input, isInput);
        names.cards[name] = static_cast<uint16_t>(map.cards.size());
        map.cards.push_back(card);
    };
    const TypeId file = Type("File"), text = Type("Text");
    add(0, "Src", file, true);
    add(0, "Other", file, true);
    add(0, "Out", file, false);
    add(1, "OrderIn", Type("Order"), true);
    add(1, "TextIn", text, true);
    add(1, "FOut", Type("Order"), false);
    add(2, "GIn", text, true);
    add(2, "GOut", text, false);
    const auto addMap = [this](const char* name, uint16_t inputs, uint16_t first) {
        names.maps[name] = static_cast<uint16_t>(map.maps.size());
        MapRecord record;
        record.name = map.Add(Pool::MapNames, name);
        record.inputCount = inputs;
        record.firstInput = CardId{first};
        record.outputCount = 1;
        // The output card comes right after the inputs, so the element one past the last input is
        // taken: F starts at 3 and has two inputs, which makes 5, FOut, its output. The calls of
        // add above must keep that order.
        record.firstOutput = record.Inputs()[inputs];
        record.compiled = 1;
        map.maps.push_back(record);
    };
    addMap("Main", 2, 0);
    addMap("F", 2, 3);
    addMap("G", 1, 6);
    map.header.ownCardCount = 3;
}

// Works on a copy of the map, so the rules of earlier trials do not pile up and changes made to
// `map` between two calls take effect. A component rule is hung on the first component of its
// group; a map rule goes into the item program instead, between Required and End.
Bench::Trial Bench::Start(const std::vector<uint8_t>& code, TypeId componentRuleOf) {
    weft::test::MapBuilder copy = map;
    Trial trial;
    trial.rule = copy.Add(Pool::Rules, ByteView(code));
    copy.itemPrograms.clear();
    if (componentRuleOf != kNoType) {
        copy.components[copy.types[componentRuleOf].group.firstComponent].rule = static_cast<uint16_t>(trial.rule);
    } else {
        AppendItemInstruction(copy.itemPrograms, {ItemCode::Required});
        AppendItemInstruction(copy.itemPrograms, {ItemCode::Rule, 1, static_cast<uint16_t>(trial.rule)});
    }
    AppendItemInstruction(copy.itemPrograms, {ItemCode::End});
    trial.map = std::make_unique<LoadedMap>(CompiledMap(copy.Build()));
    trial.map->MakePlans();
    trial.map->hook = hook;
    trial.map->callback = callback;
    for (uint16_t i = 0; i < 3; ++i) files["/data/" + std::string(i == 0 ? "Src" : i == 1 ? "Other" : "Out") + ".txt"];
    // The Run is built on *trial.map. Both are held by pointer, so their addresses stay the same
    // when the trial is returned, and run, declared after map, is destroyed first.
    trial.run = std::make_unique<Run>(*trial.map, files.Slots(), settings);
    // The objects come from the notation, not from reading a file: each card is opened, Content
    // adds to it, and the data then goes to the file of an input or into the card itself for Out.
    for (uint16_t i = 0; i < 3; ++i) {
        Card& card = trial.run->Open(CardId{i});
        const std::string data = Content(card, names).Record(inputs_[i]);
        if (i == 2) card.root = {};
        if (card.IsInput()) {
            files[card.source.resource] = data;
        } else if (!data.empty()) {
            card.data.Append(data);
        }
    }
    if (builder) SetCalledMapBuilder(*trial.run, builder);
    return trial;
}

// A call is written with bars between its arguments, as in F(A1,x,3|p). An argument bound to an
// object is read from its card here; one bound to neither object nor value shows as NONE.
std::string Show(Run& run, const RuleResult& result) {
    if (result.value.IsNone() && !result.call) return "NONE";
    if (!result.call) return std::string(TextOf(run, result.value, kCharsetUtf8));
    std::string shown = std::string(run.map.file.MapName(result.call->map)) + "(";
    for (const CardBinding& input : result.call->inputs) {
        if (shown.back() != '(') shown += "|";
        const Value value = input.object  ? ReadObject(run, *input.card, input.object)
                            : input.value ? *input.value
                                          : Value();
        shown += Show(run, {value, nullptr});
    }
    return shown + ")";
}

void Check(Bench& bench, std::initializer_list<Case> cases) {
    for (const Case& test : cases) EXPECT_EQ(bench.All(test.rule), test.values) << test.rule;
}

std::string Bench::Value(std::string_view rule) {
    return Results(rule, 1).at(0);
}

std::string Bench::All(std::string_view rule) {
    std::string all;
    for (const std::string& result : Results(rule)) all += (all.empty() ? "" : " ") + result;
    return all;
}

std::vector<std::string> Bench::Results(std::string_view rule, size_t most) {
    Trial trial = Start(CompileMapRule(names, rule));
    const Scope scope = OwnScope(*trial.run);
    RuleWalk walk(*trial.run, trial.rule, scope);
    std::vector<std::string> results;
    while (results.size() < most && walk.Next()) {
        walk.SetOccurrence(static_cast<uint32_t>(results.size() + 1));
        results.push_back(Show(*trial.run, walk.Evaluate()));
    }
    return results;
}

// Only a RunAbort becomes a code; any other exception goes on to the test.
weft::RunCode Bench::CodeOf(std::string_view rule) {
    try {
        All(rule);
    } catch (const RunAbort& abort) {
        return abort.code;
    }
    return kMapCompleted;
}

// Takes the card back to the moment when the parts of the group are there but the group is not
// finished. The name $ is bound to the component before the rule is compiled and stays bound until
// the next call.
bool Bench::ComponentHolds(std::string_view group, std::string_view component, std::string_view rule) {
    const TypeId groupType = Type(std::string(group)), type = Type(std::string(component));
    names.types["$"] = static_cast<uint16_t>(type);
    Trial trial = Start(CompileComponentRule(names, rule), groupType);
    Card& card = *trial.run->cards[0];
    // As when the group is being read: its own object is not there yet.
    const ObjectRef whole = card.objects.Last(groupType);
    const Object object = card.objects.Get(whole);
    // Goes back over deeper levels to what stood before the group: for the second of two Orders
    // the mark is the first Order, for a single Order at the start there is none.
    ObjectRef mark = card.objects.Before(whole);
    while (mark && card.objects.Get(mark).level > object.level) mark = card.objects.Before(mark);
    const ObjectRef last = card.objects.LastInside(whole, type);
    // Drops the group and what follows it, the card's own object included. The component was
    // looked up before, while there was a group to search, and stays because parts stand in front
    // of their group.
    card.objects.DropAfter(card.objects.Before(whole));
    // The occurrence is fixed at 3 however many the data has; tests of INDEX and COUNT on $ expect
    // this number.
    const bool holds = ComponentRuleHolds(*trial.run, static_cast<uint16_t>(trial.rule),
                                          {.card = &card,
                                           .group = groupType,
                                           .groupStart = object.start,
                                           .groupMark = mark,
                                           .component = type,
                                           .object = last,
                                           .occurrence = 3,
                                           .level = static_cast<uint8_t>(object.level + 1)});
    Object invalid = card.objects.Get(last);
    invalid.flags.Set(ObjectFlag::Invalid);
    if (!holds) card.objects.Change(last, invalid);
    errorText = ErrorTextOf(*trial.run, card, last);
    return holds;
}

}  // namespace weft::engine::test
