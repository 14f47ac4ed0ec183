#include "engine/output/output_state.h"

#include "engine/output/output_plan.h"
#include "engine/rules/value_forms.h"

namespace weft::engine {

CardId OutputState::OutputCardOf(const Scope& called) const {
    const MapRecord& map = run_.map.file.Maps()[called.map];
    if (map.outputCount == 0) Abort(kMapInternalError);
    return map.firstOutput;
}

std::shared_ptr<AsideCard> OutputState::TakeAside(CardId cardIndex) {
    return std::static_pointer_cast<AsideCard>(
        cards.Take(cardIndex, [&] { return std::make_shared<AsideCard>(run_, *this, cardIndex); }));
}

namespace {

/// `field` is as it stands in the data of `card`, `start` bytes from their beginning.
void RecordQuoted(Card& card, const InputType& type, std::string_view field, uint32_t start, char quote,
                  uint8_t level) {
    if (type.group) {
        RecordQuoted(card, *type.group->components[0].type, field, start, quote, level + 1);
        if (type.isRecorded) card.objects.Add({type.number, level, {}, start, static_cast<uint32_t>(field.size())});
        return;
    }
    const bool isQuoted = field[0] == quote;
    std::string value;
    if (isQuoted) {
        field = field.substr(1, field.size() - 2);
        ++start;
        for (size_t at = 0; at < field.size(); at += field[at] == quote ? 2 : 1) value += field[at];
    }
    const InputType* const partition = type.partitions.empty() ? nullptr : type.partitions[isQuoted ? 0 : 1];
    for (const InputType* each : {partition, &type}) {
        if (!each || !each->isRecorded) continue;
        const ObjectRef ref = card.objects.Add({each->number, level, {}, start, static_cast<uint32_t>(field.size())});
        if (isQuoted && value.size() != field.size()) card.objects.StoreValue(ref, value);
    }
}

}  // namespace

void OutputState::RecordPartsOf(Scope& called) {
    // Rules of all other maps have said what they look at; and INDEX counts where the row came from.
    if (!run_.map.output->Rows().Find(called.map)) return;
    for (CardBinding& input : called.inputs) {
        if (!input.card || !input.object || input.value || input.open) continue;
        const Object object = input.card->objects.Get(input.object);
        const bool isQuoted =
            object.flags.Has(ObjectFlag::Row) && RowForm::HasQuoted(run_.map.input->Type(object.type));
        if (isQuoted) RecordParts(input.card, input.object);
    }
}

/// A row that came without its items gets them, in a card of its own.
void OutputState::RecordParts(Card*& card, ObjectRef& object) {
    const Object row = card->objects.Get(object);
    if (!row.flags.Has(ObjectFlag::Row) || run_.map.rows[row.type] != RowUse::Only) return;

    const InputGroup& group = *run_.map.input->Type(row.type).group;
    std::string copy;
    const std::string_view data = card->data.Look(row.start, row.length, copy);
    std::vector<std::string_view> fields(RowForm(group).FieldCount());
    RowForm(group).Cut(data, fields.data(), fields.size());

    Card& aside = TakeAside(card->index)->card;
    aside.data.Append(data);
    for (size_t part = 0; part < fields.size(); ++part) {
        const InputType& type = *group.components[part].type;
        if (group.components[part].HasQuotes() && !fields[part].empty()) {
            RecordQuoted(aside, type, fields[part], static_cast<uint32_t>(fields[part].data() - data.data()),
                         group.quote, 2);
            continue;
        }
        const bool isOnlyPlace = fields[part].empty();
        if (!fields[part].data() || (isOnlyPlace && !group.tracksPlaces) || !type.isRecorded) continue;
        aside.objects.Add({.type = type.number,
                           .level = 2,
                           .flags = isOnlyPlace ? Object::kOnlyPlace : Flags<ObjectFlag>(),
                           .start = static_cast<uint32_t>(fields[part].data() - data.data()),
                           .length = static_cast<uint32_t>(fields[part].size())});
    }
    object = aside.objects.Add({.type = row.type, .level = 1, .length = row.length});
    card = &aside;
    aside.root = object;
}

Value BuildAside(Run& run, Scope& called) {
    OutputState& state = *run.output;
    state.RecordPartsOf(called);
    const CardId index = state.OutputCardOf(called);
    const std::shared_ptr<AsideCard> aside = state.TakeAside(index);
    const LiteralsInForce::State literals = state.literals.Save();
    state.literals.BeginScope();
    const bool isBuilt = aside->builder.Build(run.map.output->Card(index), called, 0);
    state.literals.Restore(literals);
    if (aside->builder.HasInvalid() && !state.isTrial)
        state.card->wrongValues.Add(state.card->data.Written(), std::shared_ptr<Card>(aside, &aside->card));
    return isBuilt ? ReadObject(run, aside->card, aside->card.objects.Latest()) : Value();
}

}  // namespace weft::engine
