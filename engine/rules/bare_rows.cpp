/*
 * Gives a row that was recorded without cells a full copy on a second card kept beside its own.
 * WithCells finds or creates that card, has RowOf copy the row and record its cells there, then
 * picks the wanted cell. beside.rows leads from a bare row to its copy, until Clear or Forget
 * drops it.
 */
#include "engine/rules/bare_rows.h"

#include "engine/rules/places.h"
#include "engine/types/input_plan.h"

namespace weft::engine {

/// The row with its cells. When its type has partitions, the one that it is comes before it, as in the card.
ObjectRef BareRows::RowOf(Beside& beside, Card& card, ObjectRef bare) {
    Object row = card.objects.Get(bare);
    // Without its flags the copy no longer passes IsOne, and the comparison below sees both rows
    // in the same form.
    row.flags = {};
    const ObjectRef known = beside.rows[bare.value];
    // An object may be gone since, and another one in its place.
    if (known && beside.card.objects.Get(known) == row) return known;
    const InputType& type = run_.map.input->Type(row.type);
    if (!type.partitions.empty()) {
        RowOf(beside, card, PartitionOf(card, bare));
        return beside.rows[bare.value] = beside.card.objects.Add(row);
    }
    const auto isWanted = [](const InputType& part) { return part.isRecorded; };
    CellObjects& cells = cells_.try_emplace(row.type, type, isWanted).first->second;
    cells.Record(card.data.Look(row.start, row.length, copy_), row.start, row.level, beside.card.objects);
    isEmpty_ = false;
    return beside.rows[bare.value] = beside.card.objects.Add(row);
}

Place BareRows::WithCells(const Place& bare) {
    std::unique_ptr<Beside>& beside = beside_[bare.card];
    if (!beside) beside = std::make_unique<Beside>(*bare.card, run_.pages, run_.map.file.Types().size());
    CardObjects& objects = beside->card.objects;
    Place place{.card = &beside->card,
                .object = RowOf(*beside, *bare.card, bare.object),
                .index = bare.index,
                .indexOfAll = bare.indexOfAll};
    if (bare.field == kNoType) return place;
    const ObjectRef row = place.object;
    // Several cells may have the field's type, so start and length decide; when none fits, the
    // object ends up null.
    for (place.object = objects.FirstInside(row, bare.field); place.object;
         place.object = objects.NextInside(row, place.object)) {
        const Object cell = objects.Get(place.object);
        if (cell.start == bare.start && cell.length == bare.length) break;
    }
    return place;
}

void BareRows::Clear() {
    for (auto& [card, beside] : beside_) {
        // Objects and the refs to them must go together, or RowOf would look up refs into an
        // emptied card.
        beside->card.objects.Clear();
        beside->rows.clear();
    }
    isEmpty_ = true;
}

}  // namespace weft::engine
