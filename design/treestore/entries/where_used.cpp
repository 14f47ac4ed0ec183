// Which types use a type, and how.

#include <algorithm>

#include "design/treestore/tree/references.h"

using namespace weft::treestore;

namespace {

// Gathers the uses as bits, so one user can have several at once. Both `user` and `type` are
// record numbers, not handles.
uint8_t UsesOf(const Tree& tree, uint16_t user, uint16_t type) {
    uint8_t uses = 0;
    auto add = [&](bool isUse, TypeUsage usage) { uses |= isUse ? usage : 0; };
    const std::vector<uint16_t> components = tree.ComponentsOf(user);
    add(std::any_of(components.begin(), components.end(),
                    [&](uint16_t number) {
                        const ComponentRecord& component = tree.components[number];
                        // The field is compared only for components that are no text, as an equal
                        // number would mean nothing there.
                        return !component.IsText() && component.type == type;
                    }),
        kUsedAsComponent);
    if (const GroupRecord* group = tree.GroupOf(user)) {
        add(group->delimiter.RefersTo(type), kUsedAsDelimiter);
        // The comment field names a type only under this mark.
        add(tree.types[user].marks.Has(TypeMark::CommentIsType) && group->comment == type, kUsedAsComment);
    }
    if (const SyntaxRecord* syntax = tree.SyntaxOf(user)) {
        add(syntax->initiator.RefersTo(type), kUsedAsInitiator);
        add(syntax->terminator.RefersTo(type), kUsedAsTerminator);
        add(syntax->release.RefersTo(type), kUsedAsRelease);
    }
    if (const NumberRecord* number = tree.NumberOf(user)) {
        for (const Separator* separator : {&number->thousands, &number->decimal}) {
            // Record 0 is not reported as a separator, whatever SeparatorType gives.
            add(type != 0 && SeparatorType(tree, *separator) == type, kUsedAsSeparator);
        }
    }
    return uses;
}

}  // namespace

extern "C" {

// Finds one user per call and is called again with the same record for the next. When there are no
// more, the record is cleared and the result is 0.
int GetWhereUsed(TypeTreeHandle handle, uint16_t type, StructWhereUsed* record, uint8_t wanted) {
    if (!record) return 0;
    return WithTree(handle, Access::Read, [&](Tree& tree) {
        if (type == 0 || type > tree.types.Size()) return 0;
        // The handle of the last hit is one above its record number, so taken as an index it is
        // the next record: after handle 5, record 4, the search goes on at record 5. It has to be
        // read before the record is cleared. A handle beyond the table starts from the beginning.
        const size_t first = record->hType > tree.types.Size() ? 0 : record->hType;
        *record = {};
        for (size_t i = first; i < tree.types.Size(); ++i) {
            const uint16_t user = static_cast<uint16_t>(i);
            // Unused slots count as no use, and uses outside `wanted` do not stop the search.
            const uint8_t uses = tree.Type(i) ? UsesOf(tree, user, type - 1) & wanted : 0;
            if (uses == 0) continue;
            *record = {static_cast<uint16_t>(user + 1), uses};
            return 1;
        }
        return 0;
    });
}

uint16_t GetCommentHandle(TypeTreeHandle handle, uint16_t type) {
    if (IsXmlTypeTree(handle)) return __GetCommentHandle(handle, type);
    return WithType(handle, Access::Read, type, [](Tree& tree, uint16_t index) -> uint16_t {
        const GroupRecord* group = tree.GroupOf(index);
        const bool isType = group && tree.types[index].marks.Has(TypeMark::CommentIsType);
        // The comment type must still be there, else the group counts as having none.
        return isType && tree.Type(group->comment) ? group->comment + 1 : 0;
    });
}

}  // extern "C"
