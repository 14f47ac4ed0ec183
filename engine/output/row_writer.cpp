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
    std::vector<char> block;               ///< of the card's data, with many rows
    bool hasAllFields = true;              ///< those of arguments that are items too
    uint32_t losses = 0;                   ///< texts of the row that are not whole
    Releases releases;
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
    if (map.isQuick && work.hasAllFields && WriteQuickly(work, count)) {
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
                if (!isItem) return false;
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
    if (object.type != argument.type || (isRow ? !object.flags.Has(ObjectFlag::Row) : object.flags != right))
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

size_t RoomFor(const RowMap& map, const std::vector<std::string_view>& fields) {
    size_t longest = 0;
    for (const std::string_view field : fields) longest = std::max(longest, field.size());
    return map.fixedRoom + map.writtenFields * longest;
}

struct WrittenRow {
    char* end = nullptr;  ///< null when something about the row is unusual
    uint32_t items = 0;
    uint32_t delimiters = 0;
};

/// The row when its items have values as they mostly do, or none where that leaves nothing but an empty place. Any
/// thread may use it.
WrittenRow WriteFields(const RowMap& map, const std::string_view* fields, char* out) {
    const auto add = [&out](const std::string& text) {
        if (text.size() == 1) {
            *out++ = text[0];
        } else {
            out = std::copy(text.begin(), text.end(), out);
        }
    };
    add(map.type->initiator.text);
    WrittenRow row;
    for (uint32_t i = 0; i < map.items.size(); ++i) {
        const RowItem& item = map.items[i];
        if (i != 0) add(map.type->delimiter.text);
        if (item.IsMissing(fields)) continue;
        out = item.program.Write(fields, out);
        if (!out) return {};
        row = {out, row.items + 1, i};
    }
    if (row.items == 0) return {};
    out = row.end;  // delimiters behind the last value go
    add(map.type->terminator.text);
    row.end = out;
    return row;
}

}  // namespace

uint32_t RowWriter::WriteMore(const RowMap& map, const StopSet* releases, RuleFrame& frame, uint32_t most) {
    const RuleNode& value = frame.CurrentRule().nodes[0];
    const bool isCall = value.kind == NodeKind::MapCall;
    const std::span<const RuleNode> operands(isCall ? value.operands : &value, isCall ? value.operandCount : 1);
    const uint16_t mover = frame.FastestStep();
    if (mover == RuleStep::kNone || text_.IsHolding()) return 0;
    Work& work = WorkFor(map, releases);
    if (!(map.isQuick || map.needsFieldsOnly) || operands.size() != work.sources.size()) return 0;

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
    uint32_t count = 0;
    for (uint32_t looks = 0; count < most; ++count, ++looks) {
        if (looks == kRowsBeforeBlocks && argument.IsRow()) {
            looks = 0;
            count += WriteBlocks(work, moving, place, whole, most - count);
            if (count == most) break;
        }
        ObjectRef next = place.object;
        const Object object = nextRow(next);
        if (object.type == 0) break;
        if (!ReadFields(*place.card, next, argument, copy, false, &work.fields[argument.firstField])) break;
        uint32_t items = 0;
        if (!work.map.isQuick || !WriteQuickly(work, items)) {
            items = 0;
            if (!work.map.needsFieldsOnly || !MakeRow(work, frame.Called(), items) || items == 0) break;
            text_.Append(work.text);
        }
        place.object = next;
        ++place.index;
        ++place.indexOfAll;
        run_.CountObjects(items + 1);
    }
    return count;
}

/// Counts the row's items.
bool RowWriter::WriteQuickly(Work& work, uint32_t& count) {
    if (text_.IsHolding()) return false;
    char* const begin = text_.Room(RoomFor(work.map, work.fields));
    const WrittenRow row = WriteFields(work.map, work.fields.data(), begin);
    if (!row.end) return false;
    const auto size = static_cast<size_t>(row.end - begin);
    const Releases& releases = work.releases;
    if (releases.stops &&
        releases.stops->Keys().Count({begin, size}) != releases.ofEnds + row.delimiters * releases.ofDelimiter)
        return false;
    text_.Use(size);
    count += row.items;
    return true;
}

/// Many rows of rows, a page of objects at a time with all of its data. Up to the first row that is not as it should
/// be.
uint32_t RowWriter::WriteBlocks(Work& work, size_t moving, Place& place, ObjectRef whole, uint32_t most) {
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
        if (work.block.size() < size + CardData::kBehind) work.block.resize(size + CardData::kBehind);
        if (place.card->data.Read(start, work.block.data(), size) != size) break;

        RowForm::Cutter cutter(argument.form, {work.block.data(), size});
        uint32_t done = 0, built = 0;
        for (const PageEntry& row : rows) {
            if (!isRight(row) || row.start < start || row.start - start + row.length > size) break;
            cutter.Cut(row.start - start, row.length, &work.fields[argument.firstField]);
            uint32_t items = 0;
            if (!work.map.isQuick || !WriteQuickly(work, items)) {
                if (!work.map.needsFieldsOnly || !MakeRow(work, {}, items) || items == 0) break;
                text_.Append(work.text);
            }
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
    work.frame.type = item.type->input->number;
    work.frame.BeginRow(*item.rule, called, {item.fields.data(), work.fields.data()});
    const Value value = work.frame.Evaluate(item.rule->nodes[0]);
    if (value.IsNone()) return true;
    const FieldWriter::Field field =
        fields_.Make(*item.type, fields_.FormOf(*item.type, work.map.type->isFixed), value);
    work.text += field.bytes;
    isThere = true;
    if (!field.IsWhole()) {
        if (!losses_.IsFull()) return false;  // the general way tells it
        ++work.losses;
    }
    return field.fault == ObjectFault::None && !work.releases.MayNeed(field.bytes);
}

}  // namespace weft::engine
