#include "engine/output/row_writer.h"

#include <algorithm>
#include <cstring>

#include "engine/output/output_plan.h"
#include "engine/rules/page_walk.h"
#include "engine/rules/state.h"

namespace weft::engine {

namespace {

/// What ends items, and how much of it a row has between them.
struct RowEnds {
    explicit RowEnds(const RowMap& map, const StopSet* stopSet = nullptr) : stops(stopSet) {
        if (!stops) return;
        keys = stops->Keys();
        if (stops->EndLines()) keys.Add('\n');
        const OutputType& type = *map.type;
        ofEdges = keys.Count(type.initiator.text) + keys.Count(type.terminator.text);
        ofDelimiter = keys.Count(type.delimiter.text);
    }

    bool MayBeIn(std::string_view item) const { return stops && keys.Find(item) != item.size(); }

    const StopSet* stops;
    ByteSet keys;                         ///< at which one may begin
    size_t ofEdges = 0, ofDelimiter = 0;  ///< keys in a row's own syntax
};

}  // namespace

/// What is kept from one call of a map to the next.
struct RowWriter::Work {
    /// A row that the map is called with. Often it is the same one for many calls.
    struct Source {
        const Card* card = nullptr;
        ObjectRef object;
        std::string copy;
        size_t size = 0;
    };

    Work(Run& run, const RowMap& rowMap)
        : map(rowMap),
          frame(run, RulesOf(run)),
          searching(run, RulesOf(run)),
          sources(rowMap.arguments.size()),
          fields(rowMap.fieldCount),
          released(rowMap.arguments.size()),
          ends(rowMap) {}

    /// None of their fields is longer.
    size_t LongestSource() const {
        size_t longest = 0;
        for (const Source& source : sources) longest = std::max(longest, source.size);
        return longest;
    }
    /// That a row of the fields may take.
    size_t Room() const { return map.fixedRoom + behind.size() + map.writtenFields * longestField; }

    const RowMap& map;
    RuleFrame frame;
    RuleFrame searching;  ///< of rules that go through objects
    std::vector<Source> sources;
    std::vector<std::string_view> fields;  ///< of all sources
    std::vector<std::string> released;     ///< by argument: texts of fields in which two quotes stand for one
    size_t longestField = 0;               ///< at least its size
    std::string text;                      ///< of the row that is made
    std::vector<char> line;                ///< of one field
    char number[FieldProgram::kRoom];      ///< what a rule has calculated
    std::string block;                     ///< with data of the card that the rows come from
    bool hasAllFields = true;              ///< those of arguments that are items too
    uint32_t losses = 0;                   ///< texts of the row that are not whole
    RowEnds ends;
    std::string_view behind;  ///< the delimiter behind each row
    const Scope noCall;
};

RowWriter::Work& RowWriter::WorkFor(const RowMap& map, const StopSet* ends) {
    if (works_.empty()) works_.resize(run_.map.output->Rows().Count());
    std::shared_ptr<Work>& work = works_[map.number];
    if (!work) work = std::make_shared<Work>(run_, map);
    if (work->ends.stops != ends) work->ends = RowEnds(map, ends);
    return *work;
}

std::optional<bool> RowWriter::Write(const RowMap& map, const StopSet* ends, const Scope& called) {
    Work& work = WorkFor(map, ends);
    work.behind = {};
    uint32_t count = 0;
    if (!ReadRows(called, work)) {
        const auto cameAsRow = [](const CardBinding& input) {
            return input.card && input.object && input.card->objects.Get(input.object).flags.Has(ObjectFlag::Row);
        };
        const bool hasObjects = map.forObjects && std::ranges::none_of(called.inputs, cameAsRow);
        return hasObjects ? Write(*map.forObjects, ends, called) : std::nullopt;
    }
    if (WriteInPlace(work, &called, count)) {
        run_.CountObjects(count + 1);
        return true;
    }
    if (map.hasQuotes || !MakeRow(work, called, count)) return std::nullopt;
    if (count == 0) return false;
    text_.Append(work.text);
    run_.CountObjects(count + 1);
    return true;
}

/// False when an argument is not as it should be.
bool RowWriter::ReadRows(const Scope& called, Work& work) {
    work.hasAllFields = true;
    for (size_t i = 0; i < work.sources.size(); ++i) {
        const RowArgument& argument = work.map.arguments[i];
        const CardBinding& binding = called.inputs[i];
        if (binding.open || (binding.card && !binding.object)) return false;
        const bool isItem = argument.kind == RowArgument::Kind::Item;
        if (argument.kind == RowArgument::Kind::Other) continue;
        if (isItem && binding.value) {
            work.hasAllFields = false;
            continue;
        }
        if (binding.value) return false;
        if (!binding.card) {
            const size_t end = i + 1 < work.sources.size() ? work.map.arguments[i + 1].firstField : work.fields.size();
            std::fill(work.fields.begin() + argument.firstField, work.fields.begin() + static_cast<ptrdiff_t>(end),
                      std::string_view());
            work.sources[i].card = nullptr;
            work.sources[i].size = 0;
        } else if (!ReadSource(work, i, *binding.card, binding.object)) {
            if (!isItem || IsLarge(binding.card->objects.Get(binding.object).length)) return false;
            work.hasAllFields = false;
        }
    }
    work.longestField = work.LongestSource();
    return true;
}

/// The fields of an argument, from a copy of its data. Often it is the same one for many calls.
bool RowWriter::ReadSource(Work& work, size_t index, Card& card, ObjectRef ref) {
    Work::Source& source = work.sources[index];
    if (source.card == &card && source.object == ref) return true;
    source.card = nullptr;
    const Object object = card.objects.Get(ref);
    if (IsLarge(object.length)) return false;
    const std::string_view data = card.data.Look(object.start, object.length, source.copy);
    if (data.data() != source.copy.data()) source.copy.assign(data.data(), data.size() + CardData::kBehind);
    const RowArgument& argument = work.map.arguments[index];
    Flags<ObjectFlag> right;
    right.Set(ObjectFlag::Row, argument.IsRow());
    if (object.type != argument.type || object.flags != right) return false;
    std::string_view* const fields = &work.fields[argument.firstField];
    const std::string_view bytes(source.copy.data(), object.length);
    if (argument.IsRow()) {
        argument.form.Cut(bytes, fields, argument.fieldCount);
        if (!argument.values.empty()) FindValues(work, argument, bytes.size(), fields);
    } else if (!ReadParts(argument, card, ref, bytes, fields)) {
        return false;
    }
    // Cards of maps that were built aside are used again for others.
    source.card = RulesOf(run_).IsLasting(&card) ? &card : nullptr;
    source.object = ref;
    source.size = object.length;
    return true;
}

/// Adds what stands between the quotes of fields that have some. `size`: of the row.
void RowWriter::FindValues(Work& work, const RowArgument& argument, size_t size, std::string_view* fields) {
    std::string_view* const values = fields + argument.form.FieldCount();
    const char quote = argument.form.Quote();
    std::string& released = work.released[static_cast<size_t>(&argument - work.map.arguments.data())];
    released.clear();
    for (const uint16_t number : argument.values) {
        std::string_view text = argument.form.ValueIn(fields[number], number);
        if (text.size() != fields[number].size() && text.find(quote) != text.npos) {
            released.reserve(size + CardData::kBehind);  // those of other fields stay where they are
            const size_t start = released.size();
            AppendReleased(text, quote, released);
            text = std::string_view(released).substr(start);
        }
        values[number] = text;
    }
}

/// The same where the fields are objects. False when one is not as it should be.
bool RowWriter::ReadParts(const RowArgument& argument, Card& card, ObjectRef ref, std::string_view data,
                          std::string_view* fields) {
    if (card.emptyIsPresent) return false;
    if (argument.kind == RowArgument::Kind::Item) {
        *fields = data;
        return true;
    }
    const std::vector<InputComponent>& components = argument.group->components;
    std::fill_n(fields, components.size(), std::string_view());
    const std::span<const PageEntry> near = card.objects.UpTo(ref, components.size() + 1);
    const PageEntry& object = near.back();
    for (size_t i = near.size() - 1; i-- > 0;) {
        const PageEntry& part = near[i];
        if (part.start < object.start || part.level <= object.level) return true;
        if (part.level != object.level + 1 || part.flags != 0) return false;
        size_t component = 0;
        while (component < components.size() && components[component].type->number != part.type) ++component;
        if (component == components.size()) return false;
        fields[component] = data.substr(part.start - object.start, part.length);
    }
    // There may be more of them in the page before.
    return near.size() == components.size() + 1 || (ref.Page() == 0 && near.size() == ref.Index());
}

struct RowWriter::WrittenRow {
    char* end = nullptr;  ///< null when something about the row is unusual
    uint32_t items = 0;
    uint32_t delimiters = 0;
    size_t quoted = 0;  ///< bytes between quotes that would end items elsewhere
};

/// The row when its items have values as they mostly do, or none where that leaves nothing but an empty place. `called`
/// may be null. Rows without quotes have a loop of their own: most rows are such.
template <bool kHasQuotes>
RowWriter::WrittenRow RowWriter::WriteItems(Work& work, const Scope* called, char* out) {
    const RowMap& map = work.map;
    const std::string_view* const fields = work.fields.data();
    const auto add = [](const std::string& text, char* to) {
        if (text.size() != 1) return std::copy(text.begin(), text.end(), to);
        *to = text[0];
        return to + 1;
    };
    out = add(map.type->initiator.text, out);
    WrittenRow row;  // up to the last item that is there
    uint32_t delimiters = 0;
    bool hasData = false;
    for (const RowItem& item : map.items) {
        if (kHasQuotes && item.quotes != RowItem::Quotes::None) {
            char* const end = WriteQuoted(item, called, work, out);
            const bool hasText = end != out;
            if (!end || (!hasText && !item.staysWhenEmpty && !item.mayMiss)) return {};
            hasData |= hasText;
            if (hasText || item.staysWhenEmpty) {
                if (hasText && *out == map.quote && work.ends.stops)
                    row.quoted += work.ends.keys.Count({out, static_cast<size_t>(end - out)});
                row = {end, row.items + 1, delimiters, row.quoted};
                out = end;
            }
            out = add(map.type->delimiter.text, out);
            ++delimiters;
            continue;
        }
        char* end = item.program.Write(fields, out);
        if (!end && !item.IsMissing(fields)) {
            end = WriteValue(item, called, work, out);
            if (!end) return {};
        }
        if (end && end != out) {
            hasData = true;
            row = {end, row.items + 1, delimiters, row.quoted};
            out = end;
        }
        out = add(map.type->delimiter.text, out);
        ++delimiters;
    }
    if (kHasQuotes && row.end && !hasData) return {};  // nothing but places
    if (row.end) row.end = add(map.type->terminator.text, row.end);
    return row;
}

/// A text that may stand in quotes, or what is written in such. `out` itself when there is none, null when it is
/// unusual.
char* RowWriter::WriteQuoted(const RowItem& item, const Scope* called, Work& work, char* out) {
    const std::string_view* const fields = work.fields.data();
    if (item.quotes == RowItem::Quotes::Copied) {
        constexpr size_t kShort = 16;
        const std::string_view field = fields[item.copied];
        if (field.empty()) return out;
        // Nothing in quotes goes over with them in a group. Of an item it hangs on who copies.
        if (field.size() == 2 && field[0] == work.map.quote && item.type->item) return nullptr;
        std::memcpy(out, field.data(), kShort);
        if (field.size() > kShort) std::memcpy(out + kShort, field.data() + kShort, field.size() - kShort);
        return out + field.size();
    }
    char* const begin = out + 1;
    char* end = item.program.Write(fields, begin);
    if (!end) {
        if (item.IsMissing(fields)) return out;
        end = WriteValue(item, called, work, begin);
        if (!end || end == begin) return end ? out : nullptr;
    }
    const char quote = work.map.quote;
    *out = quote;
    // Two of them stand for one.
    if (std::memchr(begin, quote, static_cast<size_t>(end - begin))) {
        const auto quotes = std::count(begin, end, quote);
        char* to = end + quotes;
        for (const char* from = end; from != begin;) {
            *--to = *--from;
            if (*from == quote) *--to = quote;
        }
        end += quotes;
    }
    *end = quote;
    return end + 1;
}

/// What the item's rule finds in another card, behind `out`. Null when the rule has to be asked, as also for the first
/// row: then there is no table yet.
char* RowWriter::WriteFound(const RowItem& item, const Scope& called, const Work& work, char* out) {
    const RowLookup& lookup = item.lookup;
    const std::string_view wanted = work.fields[lookup.wanted];
    const CardBinding& rows = called.inputs[lookup.card];
    if (wanted.empty() || !rows.card) return nullptr;
    const Value key = ReadItem(run_, lookup.wantedType, wanted);
    const std::string_view found =
        KeyIndex::FindField(RulesOf(run_), *lookup.call, {rows.card, rows.object}, key, lookup.keyType);
    const bool fits = !found.empty() && found.size() <= work.longestField + item.Room() / 2;
    return fits ? lookup.program.Write(&found, out) : nullptr;
}

/// What the item's rule gives, behind `out`; that itself when it is missing and may be. Null when it is unusual.
char* RowWriter::WriteValue(const RowItem& item, const Scope* called, Work& work, char* out) {
    if (!called && !work.map.needsFieldsOnly) return nullptr;
    if (called && item.lookup.call)
        if (char* const end = WriteFound(item, *called, work, out)) return end;
    const Arena::Scope texts(run_.arena);
    bool isThere = false;
    std::string_view bytes;
    if (!Evaluate(item, called ? *called : work.noCall, work, isThere, bytes) ||
        bytes.size() > work.longestField + item.Room() / 2 || (isThere ? bytes.empty() : !item.mayMiss))
        return nullptr;
    return std::copy(bytes.begin(), bytes.end(), out);
}

/// The row of the fields, and of what the map is called with where its rules search. Counts its items.
bool RowWriter::WriteRow(Work& work, const Scope* called, uint32_t& count) {
    if (WriteInPlace(work, called, count)) return true;
    uint32_t items = 0;
    if (work.map.hasQuotes || !(called || work.map.needsFieldsOnly) ||
        !MakeRow(work, called ? *called : work.noCall, items) || items == 0)
        return false;
    text_.Append(work.text);
    if (!work.behind.empty()) text_.Append(work.behind);
    count += items;
    return true;
}

bool RowWriter::WriteInPlace(Work& work, const Scope* called, uint32_t& count) {
    if (!work.map.isInPlace || !work.hasAllFields || text_.IsHolding()) return false;
    work.losses = 0;
    char* const begin = text_.Room(work.Room());
    const WrittenRow row =
        work.map.hasQuotes ? WriteItems<true>(work, called, begin) : WriteItems<false>(work, called, begin);
    if (!row.end) return false;
    const auto size = static_cast<size_t>(row.end - begin);
    const RowEnds& ends = work.ends;
    if (ends.stops && ends.keys.Count({begin, size}) != ends.ofEdges + row.delimiters * ends.ofDelimiter + row.quoted)
        return false;
    work.behind.copy(row.end, work.behind.size());
    text_.Use(size + work.behind.size());
    losses_.Count(work.losses);
    count += row.items;
    return true;
}

/// The rows that the rule calls the map with, or the one that it copies.
std::span<const RuleNode> RowWriter::ArgumentsOf(const RuleFrame& frame) {
    const RuleNode& value = frame.CurrentRule().nodes[0];
    if (value.kind == NodeKind::MapCall) return {value.operands, value.operandCount};
    return {&value, 1};
}

/// What the rule's references stand on. False when something is not as it should be.
bool RowWriter::ReadOthers(Work& work, std::span<const RuleNode> operands, const RuleFrame& frame, size_t moving) {
    for (size_t i = 0; i < operands.size(); ++i) {
        if (i == moving) continue;
        const Place& place = frame.At(operands[i]);
        if (!place.object || !ReadSource(work, i, *place.card, place.object)) return false;
    }
    return true;
}

uint32_t RowWriter::WriteMore(const RowMap& map, const StopSet* ends, std::string_view behind, RuleFrame& frame,
                              uint32_t most, bool& isAhead) {
    WorkFor(map, ends).behind = behind;
    if (!map.hasPrograms && !map.needsFieldsOnly) return WriteMoreCalls(map, ends, frame, most, isAhead);
    const std::span<const RuleNode> operands = ArgumentsOf(frame);
    const auto isRead = [&](const RowArgument& argument) {
        return argument.kind != RowArgument::Kind::Other &&
               operands[&argument - map.arguments.data()].kind == NodeKind::Reference;
    };
    if (text_.IsHolding() || operands.size() != map.arguments.size() || !std::ranges::all_of(map.arguments, isRead))
        return 0;
    PageWalk walk(frame);
    if (!walk.IsUsable()) return 0;
    Work& work = WorkFor(map, ends);
    work.hasAllFields = true;

    // The fields of the fastest argument are read where they lie. All its objects are like the one that it stands on.
    const auto fastest = std::ranges::find(operands, walk.Fastest(), &RuleNode::step);
    // One that gets the same rows twice has to read both anew.
    if (std::ranges::count(operands, walk.Fastest(), &RuleNode::step) != 1) return 0;
    const auto moving = static_cast<size_t>(fastest - operands.begin());
    const RowArgument& argument = map.arguments[moving];
    if (map.forObjects && walk.Object().type == argument.type && walk.Object().flags == 0)
        return WriteMore(*map.forObjects, ends, behind, frame, most, isAhead);
    if (walk.Object().type != argument.type || (walk.Object().flags != 0) != argument.IsRow()) return 0;
    const Place& place = frame.At(*fastest);
    std::string_view block;
    uint32_t blockStart = 0;
    size_t longestOther = 0;

    uint32_t count = 0, objects = 0;
    for (uint32_t groups = UINT32_MAX; count < most && walk.Next(); ++count) {
        const PageEntry& row = walk.Object();
        isAhead = true;
        if (IsLarge(row.length)) break;
        if (groups != walk.GroupCount()) {
            work.sources[moving].card = nullptr;
            work.sources[moving].size = 0;
            if (!ReadOthers(work, operands, frame, moving)) break;
            longestOther = work.LongestSource();
            groups = walk.GroupCount();
            block = {};
        }
        if (uint64_t{row.start - blockStart} + row.length > block.size()) {
            block = place.card->data.LookFrom(row.start, row.length, work.block);
            blockStart = row.start;
        }
        const std::string_view data(block.data() + (row.start - blockStart), row.length);
        std::string_view* const fields = &work.fields[argument.firstField];
        if (argument.IsRow()) {
            argument.form.Cut(data, fields, argument.fieldCount);
            if (!argument.values.empty()) FindValues(work, argument, data.size(), fields);
        } else if (!ReadParts(argument, *place.card, place.object, data, fields)) {
            break;
        }
        work.longestField = std::max<size_t>(longestOther, row.length);
        if (!WriteRow(work, nullptr, objects)) break;
        isAhead = false;
    }
    run_.CountObjects(objects + count);
    return count;
}

/// The same where rules of the map search: they see with what it is called. Only one argument moves, the others are
/// whole cards.
uint32_t RowWriter::WriteMoreCalls(const RowMap& map, const StopSet* ends, RuleFrame& frame, uint32_t most,
                                   bool& isAhead) {
    const RuleNode& call = frame.CurrentRule().nodes[0];
    if (text_.IsHolding() || call.kind != NodeKind::MapCall || call.operandCount != map.arguments.size()) return 0;
    PageWalk walk(frame);
    if (!walk.IsUsable()) return 0;
    Scope called = frame.Called();
    size_t moving = map.arguments.size();
    for (size_t i = 0; i < map.arguments.size(); ++i) {
        const RuleNode& operand = call.operands[i];
        if (operand.kind != NodeKind::Reference || called.inputs[i].card != frame.At(operand).card) return 0;
        if (operand.step == walk.Fastest()) {
            if (moving != map.arguments.size()) return 0;
            moving = i;
        } else if (frame.StepOf(operand).relation != Relation::Card ||
                   map.arguments[i].kind != RowArgument::Kind::Other) {
            return 0;
        }
    }
    if (moving == map.arguments.size()) return 0;

    Work& work = WorkFor(map, ends);
    work.hasAllFields = true;
    const Place& place = frame.At(walk.Fastest());
    CardBinding& binding = called.inputs[moving];
    uint32_t count = 0, objects = 0;
    for (; count < most && walk.Next(); ++count) {
        isAhead = true;
        binding.object = place.object;
        binding.index = place.index;
        binding.indexOfAll = place.indexOfAll;
        const bool isRead = map.arguments[moving].kind == RowArgument::Kind::Other ||
                            ReadSource(work, moving, *place.card, place.object);
        work.longestField = work.LongestSource();
        if (!isRead || !WriteRow(work, &called, objects)) break;
        isAhead = false;
        walk.LookAgain();  // rules may have looked at so many other pages that this one is elsewhere now
    }
    run_.CountObjects(objects + count);
    return count;
}

/// Puts the row together in work.text. False when something about it is not as it should be.
bool RowWriter::MakeRow(Work& work, const Scope& called, uint32_t& count) {
    const OutputType& type = *work.map.type;
    const std::string& delimiter = type.delimiter.text;
    std::string& text = work.text;
    text = type.initiator.text;
    work.losses = 0;
    size_t end = 0;  // what stands, whether anything follows or not
    bool hasPlace = false;
    for (const RowItem& item : work.map.items) {
        const size_t before = text.size();
        const bool isFirm = item.isRequired && type.isExplicit;
        if (type.delimited == OutputType::Delimited::Before ||
            (type.delimited == OutputType::Delimited::Between && hasPlace)) {
            text += delimiter;
            if (isFirm) end = text.size();
        }
        bool isThere = false;
        if (!MakeField(item, called, work, isThere)) return false;
        if (isThere) {
            ++count;
            end = text.size();
        } else if (item.isRequired) {
            const std::string& absent = fields_.FormOf(*item.type, type.isFixed).absent;
            if (absent.empty() && item.type->input->needsContent) return false;
            text += absent;
            if (!absent.empty()) end = text.size();
        } else if (!item.staysEmpty) {
            text.resize(before);
            continue;
        }
        hasPlace = true;
        if (type.delimited != OutputType::Delimited::Behind) continue;
        text += delimiter;
        if (isThere || isFirm) end = text.size();
    }
    text.resize(end);
    text += type.terminator.text;
    losses_.Count(work.losses);
    return true;
}

/// Adds the item's data, if its rule gives any. False when they are wrong.
bool RowWriter::MakeField(const RowItem& item, const Scope& called, Work& work, bool& isThere) {
    if (!item.rule) return true;
    if (item.program.IsUsable() && work.hasAllFields) {
        const size_t room = work.Room();
        if (work.line.size() < room) work.line.resize(2 * room);
        if (const char* end = item.program.Write(work.fields.data(), work.line.data())) {
            const std::string_view bytes(work.line.data(), static_cast<size_t>(end - work.line.data()));
            work.text += bytes;
            isThere = true;
            return TakesEnds(*item.type->item->input, bytes, 0, work);
        }
    }
    const Arena::Scope texts(run_.arena);
    std::string_view bytes;
    const uint32_t losses = work.losses;
    if (!Evaluate(item, called, work, isThere, bytes)) return false;
    work.text += bytes;
    return TakesEnds(*item.type->item->input, bytes, work.losses - losses, work);
}

/// Whether the general way would write the item's data as they are, and tell nobody that an end is among them.
/// `losses`: what was counted for the item.
bool RowWriter::TakesEnds(const InputItem& item, std::string_view bytes, uint32_t losses, Work& work) {
    if (item.binary || !work.ends.MayBeIn(bytes)) return true;
    if (!work.ends.stops->KeysDecide() || !losses_.IsFull() || item.HasOneSize()) return false;
    work.losses += 1 - losses;
    return true;
}

/// The item's data as its rule gives them: valid as long as texts of rules are. False when they are wrong.
bool RowWriter::Evaluate(const RowItem& item, const Scope& called, Work& work, bool& isThere, std::string_view& bytes) {
    if (!item.rule) return true;
    RuleFrame& frame = item.searches ? work.searching : work.frame;
    frame.type = item.type->input->number;
    Value value;
    if (item.searches) {
        frame.Begin(*item.rule, &called, nullptr);
        frame.Next();
        value = frame.Result().value;
        if (value.isLeft) return false;
    } else {
        frame.BeginRow(*item.rule, called, {item.fields.data(), work.fields.data()});
        value = frame.Evaluate(item.rule->nodes[0]);
    }
    if (value.IsNone()) return true;
    if (item.number.IsUsable() && value.kind == Value::Kind::Number && value.number.form != Number::Form::Float) {
        const std::optional<uint64_t> digits = value.number.decimal.PlainDigits();
        const char* end = digits ? item.number.Write({*digits, value.number.decimal.Scale()}, work.number) : nullptr;
        if (end) {
            bytes = {work.number, static_cast<size_t>(end - work.number)};
            isThere = true;
            return true;
        }
    }
    const FieldWriter::Field field = fields_.Make(*item.type, work.map.type->isFixed, value);
    bytes = field.bytes;
    isThere = true;
    if (value.hasSyntax && work.ends.MayBeIn(bytes)) return false;  // the general way tells whose it is
    if (!field.IsWhole()) {
        if (!losses_.IsFull()) return false;  // the general way tells it
        ++work.losses;
    }
    return field.fault == ObjectFault::None;
}

}  // namespace weft::engine
