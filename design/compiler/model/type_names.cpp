#include "design/compiler/model/type_names.h"

#include <algorithm>
#include <charconv>

#include "design/compiler/model/types.h"

namespace weft::compiler {
namespace {

/// From the type up to the types around it. With `skips`, types in front of the first match may have other names.
bool BearsNames(const Compilation& c, TypeId type, std::string_view names, bool skips) {
    while (!names.empty()) {
        const std::string_view name = names.substr(0, names.find(' '));
        while (skips && type != kNoType && c.types[type].name != name) type = c.types[type].record.parent;
        skips = false;
        if (type == kNoType || c.types[type].name != name) return false;
        type = c.types[type].record.parent;
        names.remove_prefix(std::min(names.size(), name.size() + 1));
    }
    return true;
}

}  // namespace

std::optional<IndexedName> SplitIndex(std::u16string_view text) {
    IndexedName result;
    const size_t open = text.find(u'[');
    result.name = ToUtf8(text.substr(0, open));
    result.name.erase(result.name.find_last_not_of(' ') + 1);
    if (open == text.npos) return result;

    std::string index = ToUtf8(text.substr(open + 1, text.find(u']', open) - open - 1));
    std::erase(index, ' ');
    if (EqualFolded(index, "LAST")) {
        result.step.pick = Pick::Last;
        return result;
    }
    uint16_t number = 0;
    const auto [end, error] = std::from_chars(index.data(), index.data() + index.size(), number);
    if (!index.empty() && (error != std::errc() || end != index.data() + index.size())) return std::nullopt;
    result.step.pick = number == 1 ? Pick::First : Pick::Numbered;
    result.step.occurrence = number == 1 ? uint16_t{0} : number;
    return result;
}

std::optional<size_t> FindComponent(const Compilation& c, TypeId group, std::string_view name) {
    const GroupFields& fields = c.types[group].record.group;
    const auto blanks = static_cast<size_t>(std::ranges::count(name, ' '));
    for (size_t i = 0; i < fields.componentCount; ++i) {
        const ComponentRecord& component = c.components[fields.firstComponent + i];
        if (component.type == kNoType || component.nameBlanks != blanks) continue;
        if (BearsNames(c, component.type, name, c.platformNumber == kAppliancePlatform)) return i;
    }
    return std::nullopt;
}

TypeId FindSubtype(const Compilation& c, TypeId type, std::string_view name) {
    TypeId subtype = c.types[type].record.firstSubtype;
    while (subtype != kNoType && c.types[subtype].name != name) subtype = c.types[subtype].record.nextSibling;
    return subtype;
}

TypeId FindComment(const Compilation& c, TypeId group, std::string_view name) {
    const TypeId comment = c.types[group].record.group.commentType;
    return comment != kNoType && BearsNames(c, comment, name, false) ? comment : kNoType;
}

std::string CardKey(uint16_t map, std::string_view name) {
    std::string key;
    AppendLe(key, map);
    return key.append(name);
}

std::optional<CardId> FindCard(const Compilation& c, uint16_t map, std::string_view name) {
    const uint16_t id = c.In(Pool::CardNames).Find(CardKey(map, name));
    return id == 0 ? std::nullopt : std::optional(CardId{c.In(Pool::CardNames).Chain(id)});
}

bool IsComponent(const Compilation& c, TypeId group, TypeId type) {
    const GroupFields& fields = c.types[group].record.group;
    const auto first = c.components.begin() + fields.firstComponent;
    return std::any_of(first, first + fields.componentCount,
                       [type](const auto& component) { return component.type == type; });
}

TypeId TypeReached(const Compilation& c, const std::vector<ObjectStep>& steps) {
    return steps.size() > 1 ? steps.back().Type() : c.cards[steps.front().Card()].record.type;
}

void AddStep(Compilation& c, std::vector<ObjectStep>& steps, TypeId around, SourceTree& tree, uint16_t source) {
    const TypeId type = CompileType(c, tree, source);
    c.types[type].isUsed = true;
    const TypeId parent = c.types[type].record.parent;
    if (!IsComponent(c, around, type) && parent != around && c.types[parent].Is(TypeClass::Partitioned)) {
        steps.push_back(ObjectStep::To(parent));
        c.types[parent].isUsed = true;
    }
    steps.push_back(ObjectStep::To(type));
}

}  // namespace weft::compiler
