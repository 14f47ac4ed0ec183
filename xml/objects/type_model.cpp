/*
 * Builds a graph of nodes for the types that can be reached from a root, and works out what a
 * reader asks of them. Node makes one node for a type and AddParts links it to its parts. Once the
 * graph is complete, FindWays lists the names that lead to each part, and FindEmptiness and
 * FindNeeds set flags on the nodes. Types may contain themselves, so these three repeat their
 * passes until nothing changes, which ends because names and flags are only ever added.
 */
#include "xml/objects/type_model.h"

#include <algorithm>
#include <set>

#include "host/texts.h"

namespace weft::xml {

// Needs ways sorted by name, so it gives right answers only after FindWays. The span points into
// the node's own list and is empty for a name that leads nowhere.
std::span<const TypeNode::Way> TypeNode::WaysTo(NameId name) const {
    const auto found = std::ranges::equal_range(ways, name, {}, &Way::name);
    return {found.begin(), found.end()};
}

// The call of Node for root_ already uses the map, the facts and the tables of nodes and names, so
// those members must be declared before root_.
TypeModel::TypeModel(const CompiledMap& map, uint16_t root, const FactsOf& factsOf)
    : map_(map), factsOf_(factsOf), root_(Node(root)) {
    // Goes by index because order_ grows during the loop, which could invalidate an iterator.
    for (size_t i = 0; i < order_.size(); ++i) AddParts(*order_[i]);  // which finds further ones
    FindWays();
    FindEmptiness();
    FindNeeds();
}

// Leaves the parts to the constructor's loop instead of following them here. A type that contains
// itself thus finds its finished node, and deep nesting does not deepen the call stack.
const TypeNode* TypeModel::Node(uint16_t type) {
    std::unique_ptr<TypeNode>& node = nodes_[type];
    if (node) return node.get();
    node = std::make_unique<TypeNode>();
    const TypeRecord& record = map_.Types()[type];
    const TypeFacts facts = factsOf_(map_, type);
    node->type = type;
    node->role = facts.role;
    node->order = facts.order;
    node->isGroup = record.IsGroup();
    node->isMixed = facts.isMixed;
    node->standsForParts = facts.standsForParts;
    node->isChosenByType = facts.isChosenByType;
    node->partsAreTypes = facts.partsAreTypes;
    node->trimsBlanks = facts.trimsBlanks;
    node->holdsNames = facts.holdsNames;
    node->charset = facts.charset;
    node->localName = ToUtf16(facts.name);
    node->nameSpace = ToUtf16(facts.nameSpace);
    if (!facts.name.empty()) node->name = Id(node->localName);
    order_.push_back(node.get());
    return node.get();
}

NameId TypeModel::Id(std::u16string_view local) {
    hasPrefixes_ = hasPrefixes_ || local.find(u':') != local.npos;
    const auto next = kFirstName + static_cast<NameId>(names_.size());
    // A name that is already there keeps its id and `next` goes unused. New ones count up from
    // kFirstName, so the third distinct name gets kFirstName + 2.
    return names_.try_emplace(std::u16string(local), next).first->second;
}

void TypeModel::AddParts(TypeNode& node) {
    const TypeRecord& record = map_.Types()[node.type];
    if (record.IsGroup() && record.state.Has(TypeState::HasComponents)) {
        // Negative counts become 0 before the cast, which would turn -1 into 4294967295. A part
        // without a node still takes up an index, as ways refer to parts by index.
        for (const ComponentRecord& component : map_.ComponentsOf(record)) {
            // Types that match nothing keep their place.
            node.parts.push_back({component.type == kNoType ? nullptr : Node(static_cast<uint16_t>(component.type)),
                                  static_cast<uint32_t>(std::max(component.minimum, 0)),
                                  static_cast<uint32_t>(std::max(component.maximum, 0)),
                                  component.flags.Has(ComponentFlag::Restart)});
        }
        return;
    }
    if (!record.classes.Has(TypeClass::Partitioned)) return;
    // A partitioned type becomes a choice of its subtypes, each exactly once. Only a named element
    // keeps its role; otherwise the node turns into a mere group, which the later passes look
    // through.
    node.order = PartOrder::Choice;
    if (node.role != Role::Element || node.name == kUnknownName) node.role = Role::Group;
    node.standsForParts = node.isPartitioned = true;
    for (TypeId type = record.firstSubtype; type != kNoType; type = map_.Types()[type].nextSibling)
        node.parts.push_back({Node(static_cast<uint16_t>(type)), 1, 1, false});
}

NameId TypeModel::OwnName(const TypeNode& node) const {
    switch (node.role) {
        case Role::Element:
            return node.name == kUnknownName ? kAnyElement : node.name;
        case Role::Attribute:
            // The bit keeps an attribute apart from an element with the same local name.
            return node.name == kUnknownName ? kAnyAttribute : node.name | kAttributeBit;
        case Role::Text:
            return kTextName;
        case Role::Declaration:
            return kDeclarationName;
        case Role::DocumentType:
            return kDocumentTypeName;
        default:
            return kUnknownName;
    }
}

void TypeModel::FindWays() {
    // The names inside each layer; layers may hold themselves, so this goes on until nothing is new.
    std::unordered_map<const TypeNode*, std::set<NameId>> inside;
    // Hands `take` the names by which `node` is reached from `around`. A type chosen by name is
    // reached only by that name with kTypeBit; otherwise it is the node's own name and, for a
    // layer, the names found inside it so far.
    const auto namesOf = [&](const TypeNode& around, const TypeNode& node, auto&& take) {
        if (around.partsAreTypes || node.isChosenByType) {
            if (node.name != kUnknownName) take(node.name | kTypeBit);
            return;
        }
        if (const NameId own = OwnName(node)) take(own);
        if (node.IsLayer())
            for (const NameId name : inside[&node]) take(name);
    };
    for (bool isNew = true; isNew;) {
        isNew = false;
        // Backwards, because parts are usually found after what holds them. If layer A holds layer
        // B, which holds element x, B learns x first and A gets it in the same pass.
        for (auto node = order_.rbegin(); node != order_.rend(); ++node) {
            if (!(*node)->IsLayer()) continue;
            // namesOf may add entries to `inside` while this reference is in use; an unordered_map
            // keeps references to its elements valid when it grows.
            std::set<NameId>& names = inside[*node];
            const size_t before = names.size();
            for (const TypePart& part : (*node)->parts) {
                if (part.node && part.node != *node)
                    namesOf(**node, *part.node, [&](NameId name) { names.insert(name); });
            }
            isNew = isNew || names.size() != before;
        }
    }
    for (TypeNode* node : order_) {
        for (size_t i = 0; i < node->parts.size(); ++i) {
            if (const TypeNode* part = node->parts[i].node)
                namesOf(*node, *part, [&](NameId name) { node->ways.push_back({name, static_cast<uint16_t>(i)}); });
        }
        std::ranges::sort(node->ways);
        const auto twice = std::ranges::unique(node->ways);
        node->ways.erase(twice.begin(), twice.end());
        const auto isOfAttribute = [](const TypeNode::Way& way) {
            return way.name == kAnyAttribute || (way.name & kAttributeBit);
        };
        node->takesAttributes = std::ranges::any_of(node->ways, isOfAttribute);
        // all_of is true for an empty list, so a node without ways has to be ruled out by
        // takesAttributes.
        node->takesNothingElse = node->takesAttributes && std::ranges::all_of(node->ways, isOfAttribute);
    }
    // Those of the type that an element chooses lie in its own tag.
    for (bool isNew = true; isNew;) {
        isNew = false;
        for (TypeNode* node : order_) {
            const bool takes = std::ranges::any_of(node->parts, [&](const TypePart& part) {
                return part.node && (node->partsAreTypes || part.node->isChosenByType) && part.node->takesAttributes;
            });
            isNew = isNew || (takes && !node->takesAttributes);
            node->takesAttributes |= takes;
        }
    }
}

void TypeModel::FindEmptiness() {
    const auto isOptional = [](const TypePart& part) {
        return !part.node || part.minimum == 0 || part.node->mayBeEmpty;
    };
    for (bool isNew = true; isNew;) {
        isNew = false;
        for (TypeNode* node : order_) {
            if (node->mayBeEmpty) continue;
            const bool isChoice = node->order == PartOrder::Choice;
            // Elements never count as empty, and roles other than element and group always do. A
            // sequence needs all its parts optional, a choice just one; so a group without parts
            // may be empty as a sequence but not as a choice.
            node->mayBeEmpty =
                node->role != Role::Element && node->role != Role::Group
                    ? true
                    : node->role == Role::Group && (isChoice ? std::ranges::any_of(node->parts, isOptional)
                                                             : std::ranges::all_of(node->parts, isOptional));
            isNew = isNew || node->mayBeEmpty;
        }
    }
}

/// A layer without required elements may still have required attributes.
void TypeModel::FindNeeds() {
    const auto needs = [](const TypePart& part) {
        return part.node && part.minimum != 0 && (part.node->needsAttributes || part.node->role == Role::Attribute);
    };
    for (bool isNew = true; isNew;) {
        isNew = false;
        for (TypeNode* node : order_) {
            if (node->needsAttributes || (node->role != Role::Attributes && node->role != Role::Group)) continue;
            const bool isChoice = node->order == PartOrder::Choice;
            // A choice between an attribute and an element does not need attributes, since the
            // element can be taken instead; a sequence of the two does if the attribute is
            // required. The test for parts keeps an empty choice from passing all_of.
            node->needsAttributes = isChoice ? !node->parts.empty() && std::ranges::all_of(node->parts, needs)
                                             : std::ranges::any_of(node->parts, needs);
            isNew = isNew || node->needsAttributes;
        }
    }
}

}  // namespace weft::xml
