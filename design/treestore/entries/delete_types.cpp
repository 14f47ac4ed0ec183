/*
 * Deletes a type, or frees its item or group record, each as one write through WithType, which
 * hands the lambda a record number that is one less than the caller's handle.
 */
#include "design/treestore/tree/properties.h"
#include "design/treestore/tree/removal.h"

using namespace weft::treestore;

extern "C" {

uint16_t DeleteType(TypeTreeHandle handle, uint16_t type) {
    return WithType(handle, Access::Write, type, [](Tree& tree, uint16_t index) -> uint16_t {
        // Record 0 is the root, which stays; the caller gets 0.
        if (index == 0) return 0;
        RemoveTypes(tree, index);
        return 1;
    });
}

uint16_t FreeItem(TypeTreeHandle handle, uint16_t type) {
    return WithType(handle, Access::Write, type,
                    [](Tree& tree, uint16_t index) -> uint16_t { return FreeItemRecord(tree, index); });
}

uint16_t FreeGroup(TypeTreeHandle handle, uint16_t type) {
    return WithType(handle, Access::Write, type,
                    [](Tree& tree, uint16_t index) -> uint16_t { return FreeGroupRecord(tree, index); });
}

}  // extern "C"
