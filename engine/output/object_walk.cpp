/*
 * Replays the objects recorded for a built card as calls to a data handler. Walk tells the start
 * and end of the document and passes the root to Tell, which chooses the calls by the construct
 * its type stands for. Tell and TellParts call each other down the tree, while PartsOf finds the
 * parts of each object by going back through the records. Level and counts are handed down, so
 * that numbering follows the elements rather than the card's own nesting.
 */
#include "engine/output/object_walk.h"

#include <algorithm>
#include <string>

#include "engine/run/run.h"
#include "engine/types/input_plan.h"
#include "formats/xml_constructs.h"
#include "formats/xml_type_info.h"
#include "host/texts.h"

namespace weft::engine {
namespace {

/// What a type stands for in a document, whichever way it is described.
enum class Construct { Element, Attribute, Layer, Text, Declaration };

// The numbers of both enumerations share one field, so a switch over plain numbers covers both.
// Types that match no case are told apart by structure: groups become layers, items become text.
Construct ConstructOf(const TypeRecord& type) {
    constexpr auto kNumber = [](auto kind) { return static_cast<uint16_t>(kind); };
    switch (type.documentType) {
        case kNumber(XmlClass::NotXml):
        case kNumber(XmlClass::Element):
        case kNumber(SchemaKind::Element):
        case kNumber(SchemaKind::Floating):
        case kNumber(SchemaKind::Opaque):
            return Construct::Element;
        case kNumber(XmlClass::Attribute):
        case kNumber(SchemaKind::Attribute):
        case kNumber(SchemaKind::Encoding):
            return Construct::Attribute;
        case kNumber(XmlClass::Declaration):
        case kNumber(XmlClass::Prolog):
        case kNumber(SchemaKind::Declaration):
            return Construct::Declaration;
        default:
            return type.IsGroup() ? Construct::Layer : Construct::Text;
    }
}

struct TypeNames {
    std::string name, nameSpace;
};

// Types that are not of a schema take their name from the map's XML names, and fall back on the
// type name when there is none. For schema types the namespace is given only when the name is
// qualified.
TypeNames NamesOf(const CompiledMap& map, TypeId number) {
    const TypeRecord& type = map.Types()[number];
    if (!type.IsOfSchema()) {
        const std::string_view name =
            type.documentType == 0 ? std::string_view() : map.Text(Pool::XmlNames, type.xmlNames);
        return {std::string(name.empty() ? map.TypeName(number) : name),
                std::string(map.Text(Pool::XmlTexts, type.xmlText))};
    }
    // An entry that cannot be read counts as empty, which leads to the type name and no namespace.
    const XmlTypeInfo info = XmlTypeInfo::Read(map.Entry(Pool::XmlNames, type.xmlNames)).value_or(XmlTypeInfo());
    const bool isQualified = (info.flags & XmlTypeInfo::kQualified) != 0;
    return {info.schemaName.empty() ? std::string(map.TypeName(number)) : ToUtf8(info.schemaName),
            isQualified ? ToUtf8(info.nameSpace) : std::string()};
}

}  // namespace

bool ObjectWalk::Walk(DataHandler& handler) {
    handler_ = &handler;
    // The document itself is told with these few fields. A card without a root still gets its
    // start and end.
    ItemInformationRecord document{.isComplex = 1, .iteration = 1};
    if (handler.startDocument) handler.startDocument(&handler, &document);
    Counts counts;
    if (card_.root) Tell({card_.root, card_.objects.Get(card_.root)}, counts, 1);
    if (handler.endDocument) handler.endDocument(&handler, &document);
    return true;
}

/// Layers show nothing of themselves, so what is in them lies on the level of the element around.
void ObjectWalk::Tell(const Part& part, Counts& counts, int32_t level) {
    const CompiledMap& map = run_.map.file;
    const TypeRecord& type = map.Types()[part.object.type];
    const Construct construct = ConstructOf(type);
    // The same counts and level go on through a layer, so the third item of a type is number 3
    // even if two layers split them up.
    if (construct == Construct::Layer) return TellParts(part, counts, level);
    // `about` points into these strings, so they must live until the last call that gets it.
    const TypeNames names = NamesOf(map, part.object.type);
    ItemInformationRecord about{
        .isComplex = type.IsGroup(),
        .isAttribute = construct == Construct::Attribute,
        .dataType = ITEM_TEXT,
        .iteration = ++counts[part.object.type],
        .level = level,
        .codePage = type.IsGroup() || type.item.charset == kCharsetNative ? run_.texts.native : type.item.charset,
        .typeName = names.name.c_str(),
        .typeUri = names.nameSpace.empty() ? nullptr : names.nameSpace.c_str(),
        .kind = type.documentType,
        .object = part.ref.value,
    };
    // Starts empty for each element or declaration, so its parts are numbered from 1 again.
    Counts inside;
    if (construct == Construct::Text) return TellValue(part, about);
    if (construct == Construct::Declaration) {
        if (handler_->startProlog) handler_->startProlog(handler_, &about);
        // Parts of a declaration stay on its level, while those of an element below go one deeper.
        TellParts(part, inside, level);
        if (handler_->endProlog) handler_->endProlog(handler_, &about);
        return;
    }
    if (handler_->startElement) handler_->startElement(handler_, &about);
    if (type.IsGroup()) {
        TellParts(part, inside, level + 1);
    } else {
        TellValue(part, about);
    }
    if (handler_->endElement) handler_->endElement(handler_, &about);
}

void ObjectWalk::TellParts(const Part& whole, Counts& counts, int32_t level) {
    for (const Part& part : PartsOf(whole)) {
        // Such an object only marks where a component is absent, and has nothing to tell.
        if (part.object.IsOnlyPlace()) continue;
        Tell(part, counts, level);
    }
}

void ObjectWalk::TellValue(const Part& item, ItemInformationRecord& about) {
    if (!handler_->docCharacters) return;
    const Arena::Scope scope(run_.arena);
    // The value may lie in the arena, so the handler can count on it only during the call.
    const std::string_view value = card_.ValueOf(item.ref, item.object, run_.arena);
    if (value.empty()) return;
    handler_->docCharacters(handler_, &about, value.data(), static_cast<int32_t>(value.size()), 0);
}

/// In the order of the document. They were recorded before the object itself, each behind its own parts, and once more
/// for each type of which theirs is a partition.
std::vector<ObjectWalk::Part> ObjectWalk::PartsOf(const Part& whole) {
    const auto isSame = [&](const Object& object, const Object& wider) {
        return object.start == wider.start && object.length == wider.length && object.type != wider.type &&
               run_.map.input->Type(object.type).Is(wider.type);
    };
    std::vector<Part> parts;
    ObjectRef ref = card_.objects.Before(whole.ref);
    Object object;
    // Steps over records of the same object under narrower types, which otherwise, being on the
    // same level, would end the search below at once.
    while (ref && (object = card_.objects.Get(ref)).level == whole.object.level && isSame(object, whole.object))
        ref = card_.objects.Before(ref);
    for (; ref; ref = card_.objects.Before(ref)) {
        object = card_.objects.Get(ref);
        // With levels recorded as 2, 3, 2 and then the whole at 1, going back meets 2, 3 and 2:
        // both of level 2 are parts, and the 3 belongs to the later of them. A level of 1 or less
        // is outside the whole.
        if (object.level <= whole.object.level) break;
        if (object.level != whole.object.level + 1) continue;
        if (!parts.empty() && isSame(object, parts.back().object)) {
            // Going back, the wider type is met first. The narrower one replaces it, so each part
            // is told once, by its most exact type.
            parts.back() = {ref, object};
        } else {
            parts.push_back({ref, object});
        }
    }
    std::ranges::reverse(parts);
    return parts;
}

}  // namespace weft::engine
