#include "xml/objects/matcher.h"

#include <algorithm>

namespace weft::xml {
namespace {

/// `allowed`: see XmlTypeInfo::schemaType.
bool MayBeIn(std::u16string_view allowed, std::u16string_view nameSpace) {
    if (allowed.empty()) return true;
    const std::u16string wanted = u' ' + std::u16string(nameSpace.empty() ? u"##local" : nameSpace) + u' ';
    const bool isListed = (u' ' + std::u16string(allowed) + u' ').find(wanted) != allowed.npos;
    return isListed != allowed.starts_with(u"## ");
}

bool IsAttribute(NameId name) {
    return name == kAnyAttribute || (name & kAttributeBit) != 0;
}

}  // namespace

const Match& Matcher::Find(const Wanted& wanted) {
    match_.parts.clear();
    if (FindNext(wanted)) return match_;
    if (!FindOpen(wanted) && rules_.comparesNameSpaces && wanted.nameSpace.empty())
        FindOpen({wanted.name, wanted.nameSpace, false});
    return match_;
}

/// Most elements are the part that was met last, or the one behind it.
bool Matcher::FindNext(const Wanted& wanted) {
    if (open_.empty() || IsAttribute(wanted.name)) return false;
    const OpenNode& around = open_.Top();
    const TypeNode& node = *around.node;
    if (node.order != PartOrder::Sequence) return false;
    const size_t first = around.current == OpenNode::kNone ? 0 : around.current;
    for (size_t i = first; i < std::min(first + 2, node.parts.size()); ++i) {
        const TypeNode* const part = node.parts[i].node;
        if (!part || part->IsLayer()) return false;
        if (!IsIt(*part, wanted)) continue;
        const auto number = static_cast<uint16_t>(i);
        if (!CanTake(node, &around, number, true)) return false;
        match_.from = open_.size() - 1;
        match_.parts.push_back(number);
        return true;
    }
    return false;
}

bool Matcher::FindOpen(const Wanted& wanted) {
    for (size_t i = open_.size(); i-- > 0;) {
        match_.from = i;
        searched_.clear();
        if (Search(*open_[i].node, &open_[i], wanted)) {
            std::ranges::reverse(match_.parts);
            return true;
        }
        if (open_[i].isOfTag) break;  // nothing outside the element can take its content
    }
    return false;
}

bool Matcher::Search(const TypeNode& node, const OpenNode* state, const Wanted& wanted) {
    const bool isOrdered = !IsAttribute(wanted.name);
    for (const TypeNode::Way& way : node.WaysTo(wanted.name)) {
        if (!CanTake(node, state, way.part, isOrdered)) continue;
        const TypeNode& part = *node.parts[way.part].node;
        bool isFound = IsIt(part, wanted);
        if (!isFound && part.IsLayer() && std::ranges::find(searched_, &part) == searched_.end()) {
            searched_.push_back(&part);
            isFound = Search(part, nullptr, wanted);
        }
        if (isFound) {
            match_.parts.push_back(way.part);
            return true;
        }
    }
    return false;
}

bool Matcher::MayHold(const TypeNode& node, const Wanted& wanted) {
    match_.parts.clear();
    searched_.clear();
    return Search(node, nullptr, wanted);
}

bool Matcher::CanTake(const TypeNode& node, const OpenNode* state, uint16_t part, bool isOrdered) const {
    const bool isNew = !state || state->current == OpenNode::kNone;
    const uint32_t maximum = node.parts[part].maximum;
    const auto hasRoom = [&](uint32_t count) { return maximum == 0 || count < maximum; };
    if (!isOrdered || node.order == PartOrder::Any)
        return !state || state->counts.empty() || hasRoom(state->counts[part]);
    if (node.order == PartOrder::Choice) return isNew || (part == state->current && hasRoom(state->count));
    if (!isNew && part < state->current) return false;
    if (!isNew && part == state->current) return hasRoom(state->count);
    if (!rules_.needsRequired) return true;
    const auto isMissing = [&](size_t i) {
        const TypePart& between = node.parts[i];
        const uint32_t count = !isNew && i == state->current ? state->count : 0;
        return between.node && count < between.minimum && !between.node->mayBeEmpty;
    };
    for (size_t i = isNew ? 0 : state->current; i < part; ++i)
        if (isMissing(i)) return false;
    return true;
}

bool Matcher::IsIt(const TypeNode& node, const Wanted& wanted) const {
    const auto isSameNameSpace = [&] {
        return !rules_.comparesNameSpaces || wanted.nameSpace == node.nameSpace ||
               (wanted.nameSpace.empty() && !wanted.isExact);
    };
    if (wanted.name & kTypeBit) return (node.name | kTypeBit) == wanted.name && isSameNameSpace();
    switch (node.role) {
        case Role::Text:
            return wanted.name == kTextName;
        case Role::Declaration:
            return wanted.name == kDeclarationName;
        case Role::DocumentType:
            return wanted.name == kDocumentTypeName;
        case Role::Element:
        case Role::Attribute:
            break;
        default:
            return false;
    }
    const bool isAttribute = node.role == Role::Attribute;
    if (node.name == kUnknownName)
        return wanted.name == (isAttribute ? kAnyAttribute : kAnyElement) && MayBeIn(node.nameSpace, wanted.nameSpace);
    if (wanted.name != (isAttribute ? node.name | kAttributeBit : node.name)) return false;
    return isSameNameSpace();
}

const TypeNode& Matcher::Holds(const Match& match) const {
    const TypeNode* node = open_[match.from].node;
    for (size_t i = 0; i + 1 < match.parts.size(); ++i) node = node->parts[match.parts[i]].node;
    return *node;
}

const TypeNode* Matcher::TextBefore(const Match& match) const {
    const TypeNode& around = Holds(match);
    const uint16_t part = match.parts.back();
    if (part == 0 || around.order != PartOrder::Sequence) return nullptr;
    const TypeNode* before = around.parts[part - 1].node;
    return before && before->role == Role::Text ? before : nullptr;
}

bool Matcher::MissesLayer(const OpenNode& open) {
    const TypeNode& node = *open.node;
    const auto needs = [&](size_t i) {
        const TypePart& part = node.parts[i];
        if (!part.node || part.minimum == 0) return false;
        return part.node->needsAttributes || (part.node->role == Role::Group && !part.node->mayBeEmpty);
    };
    const bool isNew = open.current == OpenNode::kNone;
    if (node.order == PartOrder::Choice) {
        for (size_t i = 0; i < node.parts.size(); ++i)
            if (!isNew || !needs(i)) return false;
        return !node.parts.empty();
    }
    const size_t next = isNew ? 0 : size_t{open.current} + 1;
    const auto isThere = [&](size_t i) {
        if (node.parts[i].node->role == Role::Attributes) return open.hasAttributes;
        return open.counts.empty() ? i < next : open.counts[i] != 0;
    };
    for (size_t i = 0; i < node.parts.size(); ++i)
        if (needs(i) && !isThere(i)) return true;
    return false;
}

OpenNode& OpenNodes::Push(const TypeNode& node, uint32_t begin) {
    if (size_ == nodes_.size()) nodes_.emplace_back();
    OpenNode& opened = nodes_[size_++];
    opened.node = &node;
    opened.part = 0;
    opened.isOfTag = opened.isRestart = opened.hasElements = opened.hasAttributes = false;
    opened.fault = 0;
    opened.note.clear();
    opened.begin = begin;
    opened.current = OpenNode::kNone;
    opened.count = 0;
    opened.counts.assign(node.order == PartOrder::Any ? node.parts.size() : 0, 0);
    return opened;
}

OpenNode& Matcher::Enter(uint16_t part, uint32_t begin) {
    OpenNode& around = open_.Top();
    const TypePart& entered = around.node->parts[part];
    if (!around.counts.empty()) ++around.counts[part];
    around.hasAttributes |= entered.node->role == Role::Attributes;
    // Attributes have no order, and none before or behind the elements.
    if (entered.node->role != Role::Attributes && entered.node->role != Role::Attribute) {
        around.count = part == around.current ? around.count + 1 : 1;
        around.current = part;
    }
    OpenNode& opened = open_.Push(*entered.node, begin);
    opened.part = part;
    opened.isRestart = entered.isRestart;
    return opened;
}

}  // namespace weft::xml
