/*
 * Keeps the table of handles to open trees for the whole process. Several handles may share a
 * tree, each with access bits of its own, and the tree's access is the union of them, which
 * AddHandle widens and CloseHandle works out anew. FindTypeDBState leads from a handle to its tree
 * if access and state allow, and TDBGetLastError builds on it to turn a tree's failure or last
 * error into a code.
 */
#include "design/treestore/entries/open_trees.h"

#include "design/handle_table.h"
#include "design/treestore/tree/messages.h"
#include "host/files.h"
#include "host/immortal.h"
#include "host/texts.h"

namespace weft::treestore {

uint16_t libraryError = kTreeErrorNone;

namespace {

constexpr TypeTreeHandle kFirstOrdinaryHandle = 598;  ///< those below belong to trees that a schema backs
// The second bit lies outside the access mask, so it is a wish about failed trees and not a right
// that a handle can lack.
constexpr uint8_t kAccessBits = 0x07, kEvenFailedBit = 0x40;

struct OpenHandle {
    std::shared_ptr<Tree> tree;
    uint8_t access;
};

HandleTable<OpenHandle>& Handles() {
    static Immortal<HandleTable<OpenHandle>> handles;
    return *handles;
}

}  // namespace

TypeTreeHandle AddHandle(std::shared_ptr<Tree> tree, uint8_t access) {
    tree->access |= access & kAccessBits;
    return Handles().Add({std::move(tree), static_cast<uint8_t>(access & kAccessBits)});
}

bool CloseHandle(TypeTreeHandle handle) {
    OpenHandle* closed = Handles().Find(handle);
    if (!closed) return false;
    // Holds the tree past Remove, which may drop its last handle, as its access is still written
    // below.
    const std::shared_ptr<Tree> tree = std::move(closed->tree);
    Handles().Remove(handle);
    // Bits cannot simply be taken away, as another handle may share them: with handles of 1 and 3
    // on a tree, closing the second leaves 1.
    tree->access = 0;
    for (const auto& [other, open] : Handles()) {
        if (open.tree == tree) tree->access |= open.access;
    }
    return true;
}

std::shared_ptr<Tree> KeepTree(TypeTreeHandle handle) {
    const OpenHandle* open = Handles().Find(handle);
    return open ? open->tree : nullptr;
}

std::shared_ptr<Tree> FindOpenTree(std::string_view fileName) {
    for (const auto& [handle, open] : Handles()) {
        const Tree& tree = *open.tree;
        if (tree.fileName == fileName || (tree.hasFile && IsSameFile(tree.fileName, fileName))) return open.tree;
    }
    return nullptr;
}

Tree* FindTypeDBState(TypeTreeHandle handle, Access access) {
    const OpenHandle* open = Handles().Find(handle);
    const uint8_t wanted = static_cast<uint8_t>(access);
    // One bit in common is enough.
    if (!open || (open->access & wanted & kAccessBits) == 0) return nullptr;
    Tree* tree = open->tree.get();
    // A tree under analysis can still be read, but not through a request for writing.
    if (tree->isAnalyzing && (wanted & kTreeWrite) != 0) return nullptr;
    return tree->failure == Failure::None || (wanted & kEvenFailedBit) != 0 ? tree : nullptr;
}

}  // namespace weft::treestore

using namespace weft;
using namespace weft::treestore;

extern "C" {

int IsXmlTypeTree(TypeTreeHandle handle) {
    return handle != 0 && handle < kFirstOrdinaryHandle;
}

uint16_t TDBGetLastError(TypeTreeHandle handle) {
    if (handle == 0) return libraryError;
    if (IsXmlTypeTree(handle)) return __TDBGetLastError(handle);
    // Asks for failed trees too; otherwise a failure would be reported as a bad handle.
    const Tree* tree = FindTypeDBState(handle, Access::EvenFailed);
    if (!tree) return kTreeErrorBadHandle;
    switch (tree->failure) {
        case Failure::None:
            return tree->lastError;
        case Failure::Memory:
            return kTreeErrorMemory;
        case Failure::MergeMemory:
            return kTreeErrorMergeMemory;
        case Failure::ComponentsFull:
            return kTreeErrorComponentsFull;
        case Failure::TableFull:
            return kTreeErrorTableFull;
        default:
            return kTreeErrorOther;
    }
}

void TDBGetErrorMessageEx(uint32_t code, char16_t* buffer, uint32_t bytes) {
    // The size is in bytes, so 9 bytes make room for 4 characters. A buffer that holds no more
    // than one is left untouched.
    if (buffer && bytes > sizeof(char16_t)) CopyText(buffer, bytes / sizeof(char16_t), WideMessageText(code));
}

void TDBGetErrorMessage(uint32_t code, char* buffer, uint32_t bytes) {
    if (buffer && bytes > 0) CopyText(buffer, bytes, MessageText(code));
}

}  // extern "C"
