// The exported entries that count, walk and name types.

#include "design/treestore/schemas/kept_trees.h"
#include "design/treestore/tree/component_paths.h"
#include "host/texts.h"

using namespace weft;
using namespace weft::treestore;

namespace {

/// Record numbers in which 0 is none become handles.
uint16_t HandleOf(uint16_t record) {
    // Record 4 is handle 5. The root cannot be given this way, which suits links to siblings and
    // children, as it is neither.
    return record == 0 ? 0 : record + 1;
}

// Serves all three directions; the member pointer picks the link. A link to a record that holds no
// type gives 0, like no link at all.
uint16_t Linked(TypeTreeHandle handle, uint16_t type, uint16_t TypeRecord::*link) {
    return WithType(handle, Access::Read, type, [&](Tree& tree, uint16_t index) -> uint16_t {
        const uint16_t linked = tree.types[index].*link;
        return tree.Type(linked) ? HandleOf(linked) : 0;
    });
}

// Pairs the two ways to one kind of path, so that GivePath can serve both kinds of tree and both
// directions.
struct PathForm {
    std::string (*nameOf)(const Tree&, uint16_t);
    KeptName* keptName;  ///< of a tree that the registry keeps
};
constexpr PathForm kPath = {PathName, __GetPathNameEx}, kReversePath = {ReversePathName, __GetReversePathNameEx};

/// Copies what fits into `size` characters and a zero; null when the path was cut.
template <class Char>
Char* GivePath(TypeTreeHandle handle, uint16_t type, Char* buffer, uint16_t size, const PathForm& form) {
    if (!buffer) return nullptr;
    if (IsXmlTypeTree(handle)) return GiveKeptName(form.keptName, handle, type, buffer, size);
    return WithType(handle, Access::Read, type, [&](Tree& tree, uint16_t index) -> Char* {
        const std::string path = form.nameOf(tree, index);
        if constexpr (sizeof(Char) == 1) {
            // The size leaves out the zero, so the buffer must hold size + 1. CopyText tells how
            // much it copied, and less than the whole length means a cut: 12 characters into a
            // size of 10 fill the buffer and return null.
            return CopyText(buffer, size + size_t{1}, path) == path.size() ? buffer : nullptr;
        } else {
            // Converted before it is measured, as the length in UTF-16 can differ from that in
            // bytes.
            const std::u16string wide = ToUtf16(path);
            return CopyText(buffer, size + size_t{1}, wide) == wide.size() ? buffer : nullptr;
        }
    });
}

/// A name that does not fit gives two characters less than the size.
template <class Char>
Char* GiveName(Char* buffer, size_t size, std::basic_string_view<Char> name) {
    // With no size at all the buffer is not touched, not even for a zero.
    if (size == 0) return buffer;
    // With a size of 10, a name of 10 is copied whole and one of 11 is cut to at most 8. Below 2
    // the subtraction would wrap round, so the name becomes empty.
    if (name.size() > size) name = CutText(name, size < 2 ? 0 : size - 2);
    CopyText(buffer, size + 1, name);
    return buffer;
}

}  // namespace

extern "C" {

uint16_t GetTypeCount(TypeTreeHandle handle) {
    if (IsXmlTypeTree(handle)) return __GetTypeCount(handle);
    return WithTree(handle, Access::Read, [](Tree& tree) { return tree.types.used; });
}

// The highest handle that still has a type, found from the end of the table. Records below it may
// be empty, so it is a bound for walking handles and not a count. The search stops at record 0, so
// the least answer for an open tree is 1.
uint16_t GetMaxHType(TypeTreeHandle handle) {
    if (IsXmlTypeTree(handle)) return __GetMaxHType(handle);
    return WithTree(handle, Access::Read, [](Tree& tree) {
        size_t last = tree.types.Size() - 1;
        while (last > 0 && !tree.Type(last)) --last;
        return static_cast<uint16_t>(last + 1);
    });
}

uint16_t GetSubTypeCount(TypeTreeHandle handle, uint16_t type) {
    if (IsXmlTypeTree(handle)) return __GetSubTypeCount(handle, type);
    return WithType(handle, Access::Read, type,
                    [](Tree& tree, uint16_t index) { return static_cast<uint16_t>(tree.ChildrenOf(index).size()); });
}

uint16_t GetRootTypeHandle(TypeTreeHandle handle) {
    if (IsXmlTypeTree(handle)) return __GetRootTypeHandle(handle);
    // The root is record 0, so its handle is the same in each of these trees.
    return WithTree(handle, Access::Read, [](Tree&) -> uint16_t { return 1; });
}

uint16_t GetFirstSubType(TypeTreeHandle handle, uint16_t type) {
    if (IsXmlTypeTree(handle)) return __GetFirstSubType(handle, type);
    return Linked(handle, type, &TypeRecord::firstChild);
}
uint16_t GetNextSiblingType(TypeTreeHandle handle, uint16_t type) {
    if (IsXmlTypeTree(handle)) return __GetNextSiblingType(handle, type);
    return Linked(handle, type, &TypeRecord::next);
}
uint16_t GetPrevSiblingType(TypeTreeHandle handle, uint16_t type) {
    return Linked(handle, type, &TypeRecord::previous);
}

uint16_t GetParentType(TypeTreeHandle handle, uint16_t type) {
    if (IsXmlTypeTree(handle)) return __GetParentType(handle, type);
    // HandleOf would not do here: a parent that is record 0 is the root, with handle 1, and not a
    // missing one. Only the root itself answers 0.
    return WithType(handle, Access::Read, type,
                    [](Tree& tree, uint16_t index) -> uint16_t { return index == 0 ? 0 : tree.ParentOf(index) + 1; });
}

char16_t* GetTypeNameEx(TypeTreeHandle handle, uint16_t type, char16_t* buffer, uint16_t size) {
    if (IsXmlTypeTree(handle)) return __GetTypeNameEx(handle, type, buffer, size);
    if (!buffer) return nullptr;
    return WithType(handle, Access::Read, type, [&](Tree& tree, uint16_t index) {
        // The converted name is a temporary that lives until GiveName has returned, and nothing
        // keeps a view of it.
        return GiveName<char16_t>(buffer, size, ToUtf16(tree.Name(index)));
    });
}

char* GetTypeName(TypeTreeHandle handle, uint16_t type, char* buffer, uint16_t size) {
    if (IsXmlTypeTree(handle)) return GiveKeptName(__GetTypeNameEx, handle, type, buffer, size);
    if (!buffer) return nullptr;
    return WithType(handle, Access::Read, type,
                    [&](Tree& tree, uint16_t index) { return GiveName<char>(buffer, size, tree.Name(index)); });
}

char16_t* GetPathNameEx(TypeTreeHandle handle, uint16_t type, char16_t* buffer, uint16_t size) {
    return GivePath(handle, type, buffer, size, kPath);
}

char16_t* GetReversePathNameEx(TypeTreeHandle handle, uint16_t type, char16_t* buffer, uint16_t size) {
    return GivePath(handle, type, buffer, size, kReversePath);
}

char* GetPathName(TypeTreeHandle handle, uint16_t type, char* buffer, uint16_t size) {
    // Emptied first, so that a lookup that writes nothing leaves an empty path behind.
    if (buffer) *buffer = '\0';
    GivePath(handle, type, buffer, size, kPath);
    // The buffer comes back even when the path was cut, where the Ex form gives null.
    return buffer;
}

char* GetReversePathName(TypeTreeHandle handle, uint16_t type, char* buffer, uint16_t size) {
    // The result is dropped here as well, so a cut path cannot be told from a whole one.
    GivePath(handle, type, buffer, size, kReversePath);
    return buffer;
}

uint16_t GetTypeHandle(TypeTreeHandle handle, const char* path) {
    // The registry looks up UTF-16 paths only; the converted string lives until the call is over.
    if (IsXmlTypeTree(handle)) return __GetTypeHandleEx(handle, ToUtf16(TextView(path)).c_str());
    return WithTree(handle, Access::Read, [&](Tree& tree) -> uint16_t {
        std::optional<uint16_t> found = FindByPath(tree, TextView(path));
        // In a tree from a schema, a path may also lead through components instead of subtypes.
        // This is tried second, so a direct path wins.
        if (!found && tree.IsFromSchema()) found = FindThroughComponents(tree, TextView(path));
        return found ? *found + 1 : 0;
    });
}

uint16_t GetTypeHandleEx(TypeTreeHandle handle, const char16_t* path) {
    return GetTypeHandle(handle, ToUtf8(TextView(path)).c_str());
}

}  // extern "C"
