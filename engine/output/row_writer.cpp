#include "engine/output/row_writer.h"

#include <algorithm>

#include "engine/output/output_plan.h"
#include "engine/rules/frame.h"
#include "engine/rules/state.h"

namespace weft::engine {

namespace {

/// Where items have to be released, and how much of a row does this without any need.
struct Releases {
    explicit Releases(const RowMap& map, const StopSet* stopSet = nullptr) : stops(stopSet) {
        if (!stops) return;
        const OutputType& type = *map.type;
        ofEnds = stops->Keys().Count(type.initiator.text) + stops->Keys().Count(type.terminator.text);
        ofDelimiter = stops->Keys().Count(type.delimiter.text);
    }

    bool MayNeed(std::string_view item) const { return stops && stops->Keys().Find(item) != item.size(); }

    const StopSet* stops;
    size_t ofEnds = 0, ofDelimiter = 0;  ///< keys in a row's own syntax
};

}  // namespace

/// What is kept from one call of a map to the next.
struct RowWriter::Work {
    /// A row that the map is called with. Often it is the same one for many calls.
    struct Source {
        const Card* card = nullptr;
        ObjectRef object;
        std::string copy;
    };

    Work(Run& run, const RowMap& rowMap)
        : map(rowMap),
          frame(run, RulesOf(run)),
          sources(rowMap.arguments.size()),
          fields(rowMap.fieldCount),
          releases(rowMap) {}

    const RowMap& map;
    RuleFrame frame;
    std::vector<Source> sources;
    std::vector<std::string_view> fields;  ///< of all sources
    std::string text;                      ///< of the row that is made
    std::vector<char> line;                ///< of one field
    std::string block;                     ///< of the card's data, with many rows
    bool hasAllFields = true;              ///< those of arguments that are items too
    uint32_t losses = 0;                   ///< texts of the row that are not whole
    Releases releases;
    const Scope noCall;
};

RowWriter::Work& RowWriter::WorkFor(const RowMap& map, const StopSet* releases) {
    if (works_.empty()) works_.resize(run_.map.output->Rows().Count());
    std::shared_ptr<Work>& work = works_[map.number];
    if (!work) work = std::make_shared<Work>(run_, map);
    if (work->releases.stops != releases) work->releases = Releases(map, releases);
    return *work;
}

std::optional<bool> RowWriter::Write(const RowMap& map, const StopSet* releases, const Scope& called) {
    Work& work = WorkFor(map, releases);
    uint32_t count = 0;
    if (!ReadRows(called, work)) return std::nullopt;
    if (WriteInPlace(work, &called, count)) {
        run_.CountObjects(count + 1);
        return true;
    }
    if (!MakeRow(work, called, count)) return std::nullopt;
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
        if (argument.kind == RowArgument::Kind::Other || (isItem && binding.value)) {
            work.hasAllFields = false;
            continue;
        }
        Work::Source& source = work.sources[i];
        if (binding.value) return false;
        if (binding.card && binding.card == source.card && binding.object == source.object) continue;
        source.card = nullptr;
        if (binding.card) {
            if (!ReadFields(*binding.card, binding.object, argument, source.copy, true,
                            &work.fields[argument.firstField])) {
                if (!isItem || IsLarge(binding.card->objects.Get(binding.object).length)) return false;
                work.hasAllFields = false;
                continue;
            }
        } else {
            const size_t end = i + 1 < work.sources.size() ? work.map.arguments[i + 1].firstField : work.fields.size();
            std::fill(work.fields.begin() + argument.firstField, work.fields.begin() + static_cast<ptrdiff_t>(end),
                      std::string_view());
        }
        // Cards of maps that were built aside are used again for others.
        source.card = binding.card && RulesOf(run_).IsLasting(binding.card) ? binding.card : nullptr;
        source.object = binding.object;
    }
    return true;
}

/// `keeps`: the fields lie in `copy` then, else they may lie in the card's blocks until its next question.
bool RowWriter::ReadFields(Card& card, ObjectRef ref, const RowArgument& argument, std::string& copy, bool keeps,
                           std::string_view* fields) {
    const Object object = card.objects.Get(ref);
    const bool isRow = argument.IsRow();
    Flags<ObjectFlag> right;
    right.Set(ObjectFlag::Row, isRow);
    if (IsLarge(object.length) || object.type != argument.type ||
        (isRow ? !object.flags.Has(ObjectFlag::Row) : object.flags != right))
        return false;
    std::string_view data = card.data.Look(object.start, object.length, copy);
    if (keeps) {
        if (data.data() != copy.data()) copy.assign(data.data(), data.size() + CardData::kBehind);
        data = std::string_view(copy).substr(0, object.length);
    }
    if (isRow) {
        argument.form.Cut(data, fields);
        return true;
    }
    if (card.emptyIsPresent) return false;
    if (argument.kind == RowArgument::Kind::Item) {
        *fields = data;
        return true;
    }
    const std::vector<InputComponent>& components = argument.group->components;
    std::fill_n(fields, components.size(), std::string_view());
    const std::span<const PageEntry> near = card.objects.UpTo(ref, components.size() + 1);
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

namespace {

/// At least that of the longest field.
size_t SizeOfAny(const std::vector<std::string_view>& fields) {
    size_t bits = 0;
    for (const std::string_view field : fields) bits |= field.size();
    return bits;
}

size_t RoomFor(const RowMap& map, const std::vector<std::string_view>& fields) {
    return map.fixedRoom + map.writtenFields * SizeOfAny(fields);
}

}  // namespace

struct RowWriter::WrittenRow {
    char* end = nullptr;  ///< null when something about the row is unusual
    uint32_t items = 0;
    uint32_t delimiters = 0;
};

/// The row when its items have values as they mostly do, or none where that leaves nothing but an empty place. `called`
/// may be null. `most`: bytes that an item without a program may take.
RowWriter::WrittenRow RowWriter::WriteItems(Work& work, const Scope* called, size_t most, char* out) {
    const RowMap& map = work.map;
    const std::string_view* const fields = work.fields.data();
    const auto add = [&out](const std::string& text) {
        if (text.size() == 1) {
            *out++ = text[0];
        } else {
            out = std::copy(text.begin(), text.end(), out);
        }
    };
    add(map.type->initiator.text);
    uint32_t missing = 0, atEnd = 0;  // of those missing, how many nothing follows
    char* lastEnd = out;
    for (const RowItem& item : map.items) {
        char* const before = out;
        if (&item != &map.items.front()) add(map.type->delimiter.text);
        if (char* const end = item.program.Write(fields, out)) {
            out = end;
            atEnd = 0;
            continue;
        }
        if (!item.IsMissing(fields)) {
            if (!called && !map.needsFieldsOnly) return {};
            const Scope& scope = called ? *called : work.noCall;
            const Arena::Scope texts(run_.arena);
            bool isThere = false;
            std::string_view bytes;
            if (!Evaluate(item, scope, work, isThere, bytes) || bytes.size() > most) return {};
            if (isThere) {
                out = std::copy(bytes.begin(), bytes.end(), out);
                atEnd = 0;
                continue;
            }
            if (!item.mayMiss) return {};
        }
        if (atEnd == 0) lastEnd = before;
        ++missing;
        ++atEnd;
    }
    const auto count = static_cast<uint32_t>(map.items.size());
    if (missing == count) return {};
    if (atEnd != 0) out = lastEnd;
    add(map.type->terminator.text);
    return {out, count - missing, count - atEnd - 1};
}

/// The rows that the rule calls the map with, or the one that it copies.
std::span<const RuleNode> RowWriter::ArgumentsOf(const RuleFrame& frame) {
    const RuleNode& value = frame.CurrentRule().nodes[0];
    if (value.kind == NodeKind::MapCall) return {value.operands, value.operandCount};
    return {&value, 1};
}

bool RowWriter::WriteNext(const RowMap& map, const StopSet* releases, RuleFrame& frame) {
    const std::span<const RuleNode> operands = ArgumentsOf(frame);
    Work& work = WorkFor(map, releases);
    if (!(map.hasPrograms || map.needsFieldsOnly) || operands.size() != work.sources.size()) return false;
    for (size_t i = 0; i < work.sources.size(); ++i) {
        const RowArgument& argument = map.arguments[i];
        if (operands[i].kind != NodeKind::Reference || argument.kind == RowArgument::Kind::Other) return false;
        const Place& place = frame.At(operands[i]);
        Work::Source& source = work.sources[i];
        if (!place.object || !RulesOf(run_).IsLasting(place.card)) return false;
        if (place.card == source.card && place.object == source.object) continue;
        source.card = nullptr;
        if (place.card->objects.Get(place.object).length == 0 ||
            !ReadFields(*place.card, place.object, argument, source.copy, true, &work.fields[argument.firstField]))
            return false;
        source.card = place.card;
        source.object = place.object;
    }
    work.hasAllFields = true;
    uint32_t items = 0;
    if (!WriteRow(work, items)) return false;
    run_.CountObjects(items + 1);
    return true;
}

/// The row of the fields, whatever the map is called with.
bool RowWriter::WriteRow(Work& work, uint32_t& count) {
    if (WriteInPlace(work, nullptr, count)) return true;
    count = 0;
    if (!work.map.needsFieldsOnly || !MakeRow(work, {}, count) || count == 0) return false;
    text_.Append(work.text);
    return true;
}

uint32_t RowWriter::WriteMore(const RowMap& map, const StopSet* releases, RuleFrame& frame, uint32_t most) {
    const std::span<const RuleNode> operands = ArgumentsOf(frame);
    const uint16_t mover = frame.FastestStep();
    if (mover == RuleStep::kNone || text_.IsHolding()) return 0;
    Work& work = WorkFor(map, releases);
    if (!(map.hasPrograms || map.needsFieldsOnly) || operands.size() != work.sources.size()) return 0;

    // What does not move was read for the last row.
    size_t moving = SIZE_MAX;
    for (size_t i = 0; i < work.sources.size(); ++i) {
        const RuleNode& operand = operands[i];
        if (operand.kind != NodeKind::Reference || work.map.arguments[i].kind == RowArgument::Kind::Other) return 0;
        const Place& place = frame.At(operand);
        if (operand.step == mover && moving == SIZE_MAX) {
            moving = i;
        } else if (place.card != work.sources[i].card || place.object != work.sources[i].object || !place.object) {
            return 0;
        }
    }
    if (moving == SIZE_MAX || !work.hasAllFields) return 0;

    const RowArgument& argument = work.map.arguments[moving];
    const RuleStep& step = frame.Step(mover);
    Place& place = frame.Mover(mover);
    const ObjectRef whole = frame.At(step.parent).object;
    CardObjects& objects = place.card->objects;
    const uint8_t level = objects.Get(place.object).level;
    Flags<ObjectFlag> right;
    right.Set(ObjectFlag::Row, argument.IsRow());
    std::string& copy = work.sources[moving].copy;
    work.sources[moving].card = nullptr;
    // Moves to the next row; its type is 0 when there is none that is as it should be.
    const auto nextRow = [&](ObjectRef& object) {
        object = objects.NextInside(whole, object);
        if (!object) return Object();
        const Object row = objects.Get(object);
        const bool isRight = row.level == level && row.flags == right && row.type == argument.type && row.length != 0;
        return isRight ? row : Object();
    };
    constexpr uint32_t kRowsBeforeBlocks = 256;
    uint32_t count = argument.IsRow() ? WriteBlocks(work, moving, place, whole, most, kNear) : 0;
    for (uint32_t looks = 0; count < most; ++count, ++looks) {
        if (looks == kRowsBeforeBlocks && argument.IsRow()) {
            looks = 0;
            count += WriteBlocks(work, moving, place, whole, most - count, UINT32_MAX);
            if (count == most) break;
        }
        ObjectRef next = place.object;
        const Object object = nextRow(next);
        if (object.type == 0) break;
        if (!ReadFields(*place.card, next, argument, copy, false, &work.fields[argument.firstField])) break;
        uint32_t items = 0;
        if (!WriteRow(work, items)) break;
        run_.CountObjects(items + 1);
        place.object = next;
        ++place.index;
        ++place.indexOfAll;
    }
    return count;
}

/// Counts the row's items.
bool RowWriter::WriteInPlace(Work& work, const Scope* called, uint32_t& count) {
    if (!work.map.isInPlace || !work.hasAllFields || text_.IsHolding()) return false;
    work.losses = 0;
    const size_t any = SizeOfAny(work.fields);
    char* const begin = text_.Room(work.map.fixedRoom + work.map.writtenFields * any);
    const WrittenRow row = WriteItems(work, called, any + FieldProgram::kRoom / 2, begin);
    if (!row.end) return false;
    const auto size = static_cast<size_t>(row.end - begin);
    const Releases& releases = work.releases;
    if (releases.stops &&
        releases.stops->Keys().Count({begin, size}) != releases.ofEnds + row.delimiters * releases.ofDelimiter)
        return false;
    text_.Use(size);
    losses_.Count(work.losses);
    count += row.items;
    return true;
}

/// Many rows of rows, a page of objects at a time with all of its data, unless that is larger than `mostBytes`. Up to
/// the first row that is not as it should be.
uint32_t RowWriter::WriteBlocks(Work& work, size_t moving, Place& place, ObjectRef whole, uint32_t most,
                                uint32_t mostBytes) {
    const RowArgument& argument = work.map.arguments[moving];
    CardObjects& objects = place.card->objects;
    const uint8_t level = objects.Get(place.object).level;
    const auto isRight = [level, type = argument.type](const PageEntry& row) {
        return row.type == type && row.level == level && row.flags == static_cast<uint8_t>(ObjectFlag::Row) &&
               row.length != 0;
    };
    uint32_t count = 0;
    for (ObjectRef last = place.object; count < most;) {
        if (last.Page() != whole.Page() && objects.Behind(last, whole).empty())
            last = ObjectRef::At(last.Page() + 1, 0);
        const std::span<const PageEntry> rows = objects.Behind(last, whole);
        if (rows.empty() || !isRight(rows.front()) || !isRight(rows.back()) || rows.size() > most - count) break;
        const uint32_t start = rows.front().start;
        if (rows.back().start < start) break;
        const uint32_t size = rows.back().start + rows.back().length - start;
        if (size > mostBytes) break;
        CardData& bytes = place.card->data;
        const std::string_view data =
            size <= kNear ? bytes.Look(start, size, work.sources[moving].copy) : bytes.Stretch(start, size, work.block);
        if (data.empty()) break;

        RowForm::Cutter cutter(argument.form, data);
        uint32_t done = 0, built = 0;
        for (const PageEntry& row : rows) {
            if (!isRight(row) || row.start < start || row.start - start + row.length > size) break;
            cutter.Cut(row.start - start, row.length, &work.fields[argument.firstField]);
            uint32_t items = 0;
            if (!WriteRow(work, items)) break;
            built += items + 1;
            ++done;
        }
        run_.CountObjects(built);
        count += done;
        if (done != 0) place.object = {last.value + done};
        if (done != rows.size()) break;
        last = place.object;
    }
    place.index += count;
    place.indexOfAll += count;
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
        const size_t room = RoomFor(work.map, work.fields);
        if (work.line.size() < room) work.line.resize(2 * room);
        if (const char* end = item.program.Write(work.fields.data(), work.line.data())) {
            const std::string_view bytes(work.line.data(), static_cast<size_t>(end - work.line.data()));
            work.text += bytes;
            isThere = true;
            return !work.releases.MayNeed(bytes);
        }
    }
    const Arena::Scope texts(run_.arena);
    std::string_view bytes;
    if (!Evaluate(item, called, work, isThere, bytes)) return false;
    work.text += bytes;
    return !work.releases.MayNeed(bytes);
}

/// The item's data as its rule gives them: valid as long as texts of rules are. False when they are wrong.
bool RowWriter::Evaluate(const RowItem& item, const Scope& called, Work& work, bool& isThere, std::string_view& bytes) {
    if (!item.rule) return true;
    work.frame.type = item.type->input->number;
    work.frame.BeginRow(*item.rule, called, {item.fields.data(), work.fields.data()});
    const Value value = work.frame.Evaluate(item.rule->nodes[0]);
    if (value.IsNone()) return true;
    const FieldWriter::Field field =
        fields_.Make(*item.type, fields_.FormOf(*item.type, work.map.type->isFixed), value);
    bytes = field.bytes;
    isThere = true;
    if (!field.IsWhole()) {
        if (!losses_.IsFull()) return false;  // the general way tells it
        ++work.losses;
    }
    return field.fault == ObjectFault::None;
}

}  // namespace weft::engine
