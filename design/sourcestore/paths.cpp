/*
 * Turns the paths stored in map sources into full ones, first by aliases between percent signs,
 * else from the folder of the map source. The aliases are one table for the whole process:
 * InitResourceAliases loads it, ExitResourceAliases drops it, and in between ExpandAliases uses
 * it. The exported functions come for both character widths and share one implementation in UTF-8.
 */
#include "design/sourcestore/paths.h"

#include <memory>

#include "design/sourcestore/entry.h"
#include "design/sourcestore/open_sources.h"
#include "formats/resource_names.h"
#include "host/files.h"
#include "host/immortal.h"
#include "host/paths.h"

namespace weft::sourcestore {

namespace {

std::unique_ptr<ResourceNames>& Aliases() {
    static Immortal<std::unique_ptr<ResourceNames>> aliases;
    return *aliases;
}

bool StartsWithUp(std::string_view path) {
    return path.starts_with("..\\") || path.starts_with("../");
}

/// The folder above one that ends with a separator; a root has none.
std::string_view FolderAbove(std::string_view folder) {
    if (IsRootPath(folder)) return folder;
    // The closing separator is cut off first, so that "C:\maps\in\" splits into "C:\maps\" and
    // "in". The folder must not be empty, which FullPath checks.
    return SplitPath(folder.substr(0, folder.size() - 1)).folder;
}

}  // namespace

std::string ExpandAliases(std::string_view path) {
    std::optional<std::string> expanded;
    // Without a table, or when Resolve gives nothing, the path stays as it is.
    if (Aliases() && path.find('%') != path.npos) expanded = Aliases()->Resolve(path);
    return expanded ? std::move(*expanded) : std::string(path);
}

std::string FullPath(std::string_view sourcePath, std::string_view filePath) {
    if (filePath.find('%') != filePath.npos) {
        std::string expanded = ExpandAliases(filePath);
        const std::string beside = JoinPath(SplitPath(sourcePath).folder, filePath);
        // A percent sign may simply be part of a file name. If expanding changed nothing and such
        // a file lies beside the map source, that file is meant.
        return expanded == filePath && !IsAbsolutePath(filePath) && FileExists(Exactly(beside)) ? beside : expanded;
    }
    // A single "\" is no root here: what follows lies below the map source's folder.
    const bool isBelow = !IsAbsolutePath(filePath) || (filePath[0] == '\\' && !filePath.starts_with("\\\\"));
    if (!isBelow) return std::string(filePath);
    std::string_view folder = SplitPath(sourcePath).folder;
    // Each turn drops one "..\" of 3 characters: from "C:\maps\a", the path "..\in\b" gives
    // "C:\in\b". At a root the folder stays, and further steps up are swallowed.
    for (; StartsWithUp(filePath) && !folder.empty(); filePath.remove_prefix(3)) folder = FolderAbove(folder);
    return std::string(folder).append(filePath);
}

}  // namespace weft::sourcestore

using namespace weft;
using namespace weft::sourcestore;

namespace {

template <class Char>
int LoadAliases(const Char* path) {
    return Answer<int>([&] {
        const std::string file = Narrow(path);
        // A loaded table is not replaced; ExitResourceAliases has to come first. After a failed
        // load the table is still null, so another try is possible.
        if (file.empty() || Aliases()) throw Refused();
        Aliases() = ResourceNames::Load(file);
        return Aliases() != nullptr;
    });
}

template <class Char>
Char* FullPathBlock(const Char* sourcePath, const Char* filePath) {
    return Answer<Char*>([&] { return NewText(FromUtf8<Char>(FullPath(Narrow(sourcePath), Narrow(filePath)))); });
}

}  // namespace

extern "C" {

int InitResourceAliasesEx(const char16_t* path) {
    return LoadAliases(path);
}

int InitResourceAliases(const char* path) {
    return LoadAliases(path);
}

int ExitResourceAliases(void) {
    const bool wereLoaded = Aliases() != nullptr;
    Aliases().reset();
    return wereLoaded;
}

char16_t* GetFullPathEx(const char16_t* sourcePath, const char16_t* filePath) {
    return FullPathBlock(sourcePath, filePath);
}

char* GetFullPath(const char* sourcePath, const char* filePath) {
    return FullPathBlock(sourcePath, filePath);
}

int ResolveTreePaths(MapSourceHandle handle, uint16_t map, SourceCardEx* card) {
    return Answer<int>([&] {
        if (!card) throw Refused();
        const std::string& path = MapToRead(handle, map).source.path;
        if (!card->lpszTreeName) return 1;
        const std::u16string tree = ToUtf16(FullPath(path, Narrow(card->lpszTreeName)));
        // The name is resized in place, so it must be a block that BlockRealloc can handle. The
        // new text is complete before this, and the card keeps its old pointer if there is no
        // memory. Ten characters need 22 bytes with the closing zero.
        void* block = BlockRealloc(card->lpszTreeName, (tree.size() + 1) * sizeof(char16_t));
        if (!block) throw Refused();
        card->lpszTreeName = static_cast<char16_t*>(block);
        CopyText(card->lpszTreeName, tree.size() + 1, tree);
        return 1;
    });
}

int ResolveTreePathsX(MapSourceHandle handle, uint16_t map, SourceCard* card) {
    return Answer<int>([&] {
        // The work is done on a wide copy, and the caller's card is written only after the path
        // has been resolved.
        Owned<SourceCardEx> wide;
        CopyOldCardToExCard(card, &wide);
        if (!card || !ResolveTreePaths(handle, map, &wide)) throw Refused();
        return CopyExCardToOldCard(&wide, card);
    });
}

}  // extern "C"
