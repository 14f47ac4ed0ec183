#include "design/mapcheck/map_model.h"

namespace weft::mapcheck {
namespace {

/// Large enough for the types of any map that compiles.
compiler::PoolExponents LargePools() {
    constexpr uint8_t kExponent = 14;
    compiler::PoolExponents exponents;
    exponents.fill(kExponent);
    return exponents;
}

}  // namespace

MapModel::MapModel(const std::u16string& sourcePath, const std::u16string& map)
    : source_(sourcePath), at_{source_.Handle(), sourcePath}, c_(0, LargePools()) {
    if (at_.handle == 0) return;
    number_ = GetMapNumberEx(at_.handle, map.c_str());
    if (number_ == 0) return;
    c_.MapNumber(map, at_.File());
    for (const bool isInput : {true, false}) {
        for (uint16_t i = 1;; ++i) {
            compiler::Owned<SourceCardEx> card;
            if (!(isInput ? GetInputCardEx : GetOutputCardEx)(at_.handle, number_, i, &card)) break;
            if (!card.lpszName || !card.lpszTypeName || !card.lpszTreeName) return;
            treeNames_.emplace_back(card.lpszTreeName);
            ResolveTreePaths(at_.handle, number_, &card);
            try {
                compiler::AddCard(c_, 0, card, isInput);
            } catch (const compiler::CompileError&) {
                return;
            } catch (const compiler::PoolFull&) {
                return;
            }
        }
    }
    isWhole_ = true;
}

std::optional<MapModel::Object> MapModel::Find(const compiler::RuleObject& rule,
                                               const std::vector<compiler::PathPart>& path) {
    try {
        Object object;
        object.steps = compiler::ResolveReference(c_, rule, path);
        object.card = object.steps.front().number;
        object.type = object.steps.size() > 1 ? object.steps.back().number : c_.cards[object.card].record.type;
        return object;
    } catch (const compiler::CompileError&) {
        return std::nullopt;
    }
}

std::optional<compiler::RuleTarget> MapModel::FindTarget(const std::u16string& object) {
    try {
        return compiler::FindTarget(c_, 0, object);
    } catch (const compiler::CompileError&) {
        return std::nullopt;
    }
}

}  // namespace weft::mapcheck
