/*
 * Settles beforehand which types count as records, so that the walk over the objects needs just a
 * lookup by type. The constructor marks from the root type downwards, and Mark does not descend
 * below a record, so repeated parts inside one add none on that path.
 */
#include "engine/findings/wrong_records.h"

#include <algorithm>

namespace weft::engine {
namespace {

/// Whether something inside is looked for again after wrong data.
bool HoldsRestart(const InputPlan& types, const InputType& whole) {
    ById<TypeId, bool> known(types.TypeCount());
    bool holds = false;
    ForEachInside(whole, known, [&](const InputType& type) {
        if (!type.group) return;
        holds |= std::ranges::any_of(type.group->components, [](const InputComponent& component) {
            return component.maximum != 1 && component.flags.Has(ComponentFlag::Restart);
        });
    });
    return holds;
}

}  // namespace

RecordWalk::RecordWalk(const InputPlan& types, TypeId root)
    : isRecord_(std::vector<bool>(types.TypeCount())), known_(std::vector<bool>(types.TypeCount())) {
    Mark(types, types.Type(root), false);
}

void RecordWalk::Mark(const InputPlan& types, const InputType& type, bool isRecord) {
    // Noting a type before descending ends the recursion where types contain themselves; the first
    // visit decides its mark.
    if (known_[type.number]) return;
    known_[type.number] = true;
    isRecord_[type.number] = isRecord;
    for (const InputType* const partition : type.partitions) Mark(types, *partition, isRecord);
    if (isRecord || !type.group) return;
    for (const InputComponent& component : type.group->components) {
        if (!component.type) continue;
        const bool repeats = component.maximum != 1;
        const bool isFoundAgain = component.flags.Has(ComponentFlag::Restart);
        // A repeated part that is not itself found again gives way to repeated ones inside that
        // are: these become the records instead.
        Mark(types, *component.type, repeats && (isFoundAgain || !HoldsRestart(types, *component.type)));
    }
}

}  // namespace weft::engine
