/*
 * Loads one map's cards into a compilation of its own and answers questions about its names by
 * running the compiler's lookups there. The constructor adds the input cards, then the output
 * cards; the lookups need them in place. Each stored card gets an entry in trees_ too, so one
 * CardId serves both lists. Lookups that end in a CompileError give an empty answer.
 */
#include "design/mapcheck/map_model.h"

#include "design/compiler/model/type_names.h"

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
    // Registered before any other map, because AddCard and the lookups below pass the number 0 for
    // it.
    c_.MapNumber(map, at_.File());
    // Cards are numbered from 1 on each side, and the first number without a card ends that side.
    for (const bool isInput : {true, false}) {
        for (uint16_t i = 1;; ++i) {
            compiler::Owned<SourceCardEx> card;
            if (!(isInput ? GetInputCardEx : GetOutputCardEx)(at_.handle, number_, i, &card)) break;
            if (!AddCard(0, number_, card, isInput)) return;
        }
    }
    isWhole_ = true;
}

bool MapModel::AddCard(uint16_t map, uint16_t number, compiler::Owned<SourceCardEx>& card, bool isInput) {
    if (!card.lpszName) return false;
    // The name is copied first, since the resolving call works on the same field, from which the
    // path is then read.
    TreeFile tree = {std::u16string(TextView(card.lpszTreeName)), {}};
    ResolveTreePaths(at_.handle, number, &card);
    tree.path = TextView(card.lpszTreeName);
    try {
        compiler::AddCard(c_, map, card, isInput);
    } catch (const compiler::CompileError&) {
        // With 3 trees and 3 cards the failed call stored nothing; with 4 cards the last one
        // stays, without a type, and still gets its tree below.
        if (c_.cards.size() == trees_.size()) return false;  // there is no room for it
        c_.cards.back().record.type = kNoType;
    } catch (const compiler::PoolFull&) {
        return false;
    }
    trees_.push_back(std::move(tree));
    return true;
}

bool MapModel::HasRule(const std::u16string& object, const std::u16string& text) const {
    for (uint16_t i = 1;; ++i) {
        compiler::Owned<SourceRuleEx> rule;
        if (!GetRuleEx(at_.handle, number_, i, &rule)) return false;
        if (TextView(rule.lpszLValue) == object && TextView(rule.lpszRValue) == text) return true;
    }
}

// Adds the other map's first output card to this compilation, so that its type can be compared
// with types here; hence it is not const.
std::optional<TypeId> MapModel::OutputOf(const std::u16string& map) {
    const uint16_t number = GetMapNumberEx(at_.handle, map.c_str());
    compiler::Owned<SourceCardEx> card;
    if (number == 0 || !GetOutputCardEx(at_.handle, number, 1, &card)) return std::nullopt;
    if (!AddCard(c_.MapNumber(map, at_.File()), number, card, false)) return std::nullopt;
    const TypeId type = c_.cards.back().record.type;
    return type == kNoType ? std::nullopt : std::optional(type);
}

std::optional<CardId> MapModel::CardOf(const std::vector<compiler::PathPart>& path) const {
    const auto card = path.empty() ? std::nullopt : compiler::SplitIndex(path.front().name);
    return card ? compiler::FindCard(c_, 0, card->name) : std::nullopt;
}

std::optional<MapModel::Object> MapModel::Find(const compiler::RuleObject& rule,
                                               const std::vector<compiler::PathPart>& path) {
    try {
        Object object;
        object.steps = compiler::ResolveReference(c_, rule, path);
        object.card = object.steps.front().Card();
        object.type = TypeReached(c_, object.steps);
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
