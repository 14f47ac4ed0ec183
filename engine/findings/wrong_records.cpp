#include "engine/findings/wrong_records.h"

namespace weft::engine {

RecordWalk::RecordWalk(const InputPlan& types, TypeId root)
    : isRecord_(std::vector<bool>(types.TypeCount())), known_(std::vector<bool>(types.TypeCount())) {
    Mark(types.Type(root), false);
}

void RecordWalk::Mark(const InputType& type, bool repeats) {
    if (known_[type.number]) return;
    known_[type.number] = true;
    isRecord_[type.number] = repeats;
    for (const InputType* const partition : type.partitions) Mark(*partition, repeats);
    if (repeats || !type.group) return;
    for (const InputComponent& component : type.group->components)
        if (component.type) Mark(*component.type, component.maximum != 1);
}

}  // namespace weft::engine
