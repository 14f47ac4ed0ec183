// Making, opening, saving and closing trees.

#include "design/treestore/entries/open_trees.h"
#include "design/treestore/older/older_files.h"
#include "design/treestore/schemas/schema_files.h"
#include "design/treestore/tree/caller_texts.h"
#include "design/treestore/tree/new_tree.h"
#include "design/treestore/tree/tree_file.h"
#include "host/files.h"
#include "host/process.h"
#include "host/system_codepage.h"
#include "host/texts.h"

using namespace weft;
using namespace weft::treestore;

namespace {

// There is no tree yet whose lastError could hold the reason, so it goes to libraryError. The
// result is the 0 that the open and create entries give for failure.
TypeTreeHandle Refuse(uint16_t error) {
    libraryError = error;
    return 0;
}

// ---- Files

/// Every link of the hierarchy leads to a type, and none in a circle.
bool HierarchyHolds(const Tree& tree) {
    // In a sound hierarchy each type is reached once, so more visits than records prove a circle
    // or a type linked twice. With 3 records, the fourth visit ends the walk. The stack is
    // explicit, so a deep tree does not use up the call stack.
    size_t steps = 0;
    std::vector<uint16_t> left = {tree.types[0].firstChild};
    while (!left.empty()) {
        const uint16_t type = left.back();
        left.pop_back();
        // 0 ends a chain of siblings or children, since the root is neither.
        if (type == 0) continue;
        if (!tree.Type(type) || ++steps > tree.types.Size()) return false;
        left.push_back(tree.types[type].next);
        left.push_back(tree.types[type].firstChild);
    }
    return true;
}

/// An open for writing leaves an empty file where there was none.
bool Reach(const std::string& path, uint8_t access) {
    // Only plain kTreeRead opens for reading. Any other combination of bits asks for writing too,
    // so a file that cannot be written is refused at once and not at the first save.
    return File(path, access == kTreeRead ? FileMode::Read : FileMode::ReadWrite).IsOpen();
}

// Callers of SaveTypeDB pass these as plain numbers. WriteTree tests for 0 and 2 alone, so other
// values act like kBackup.
enum BackupMode : uint32_t { kNoBackup = 0, kBackup = 1, kOldBackup = 2 };

/// Keeps a copy of the previous file when asked.
uint16_t WriteTree(const std::string& path, uint32_t backup, bool keepsOldFile, const std::vector<uint8_t>& content) {
    FileReplacement replacement(path);
    if (!replacement.Content()) return kTreeErrorOpen;
    replacement.Content().Write(ByteView(content));
    // kOldBackup wins over the tree's own mark: with keepsOldFile set, mode 2 still gives .old,
    // while mode 1 gives .OQT instead of .bak.
    const std::string_view extension = backup == kOldBackup ? ".old" : keepsOldFile ? ".OQT" : ".bak";
    const std::error_code error =
        backup == kNoBackup ? replacement.Commit() : replacement.CommitKeepingOld(WithExtension(path, extension));
    return error ? kTreeErrorWrite : kTreeErrorNone;
}

/// The tree as the file will hold it. Only a copy is changed.
std::vector<uint8_t> ContentOf(const Tree& tree, bool compact) {
    // Compacting runs on a tree decoded from these bytes, which is then encoded again. If the copy
    // cannot be decoded, or the tree is not open for writing, the plain encoding is the result.
    std::vector<uint8_t> content = EncodeTree(tree);
    if (!compact || (tree.access & kTreeWrite) == 0) return content;
    const ReadTree copy = DecodeTree(content);
    if (copy.result != ReadResult::Ok) return content;
    copy.tree->access = tree.access;
    CompactTables(*copy.tree);
    return EncodeTree(*copy.tree);
}

// Writes the tree, reads the file back and puts what was read in place of the tree in memory. Some
// fields are changed first because the encoding has to contain them; their old values are kept and
// come back if writing or reading fails.
int Save(Tree& tree, const std::string& path, uint32_t backup, bool compact) {
    const bool keepsOldFile = backup != kNoBackup && tree.keepsOldFile;
    const bool wasAnalyzed = tree.analyzed;
    const uint8_t language = tree.language;
    // Cleared before the tree is encoded, as this save makes the backup. Without a backup the mark
    // is left alone.
    if (keepsOldFile) tree.keepsOldFile = false;
    if (SystemCodePage() == kCodePageJapanese) tree.language = 1;
    // DBAnalyzedOK answers 1 for such trees without looking at the field, and the file has to say
    // the same.
    if (tree.IsFromSchema()) tree.analyzed = true;

    // The file that it was read from may be spelled otherwise than it was asked for.
    const std::string file = path == tree.fileName ? ResolvePath(path) : path;
    tree.lastError = WriteTree(file, backup, keepsOldFile, ContentOf(tree, compact));
    // What was saved is what counts from now on, down to the last record number.
    const std::optional<std::vector<uint8_t>> saved =
        tree.lastError == kTreeErrorNone ? ReadBinaryFile(path) : std::nullopt;
    // A failed write and an unreadable file both end in a default ReadTree. This relies on its
    // result being something other than Ok.
    ReadTree read = saved ? DecodeTree(*saved) : ReadTree();
    if (read.result != ReadResult::Ok) {
        // The local is true only if the mark was cleared above, so this brings it back in that
        // case and otherwise leaves the tree's own value.
        tree.keepsOldFile |= keepsOldFile;
        tree.analyzed = wasAnalyzed;
        tree.language = language;
        return 0;
    }
    // Taken from the open tree before the assignment below overwrites it. The tree object itself
    // stays, so whatever refers to it sees the new content.
    read.tree->access = tree.access;
    read.tree->isAnalyzing = tree.isAnalyzing;
    read.tree->fileName = path;
    tree = std::move(*read.tree);
    return 1;
}

/// Null when the name is longer.
template <class Char>
Char* GiveFileName(TypeTreeHandle handle, Char* buffer, uint32_t capacity) {
    const std::optional<std::string> name =
        IsXmlTypeTree(handle) ? RegistryFileName(handle)
                              : WithTree(handle, Access::Read, [](Tree& tree) { return std::optional(tree.fileName); });
    if (!buffer || !name) return nullptr;
    const std::basic_string<Char> own = ToCaller<Char>(*name);
    // The capacity does not count the zero: a name of 10 characters fits a capacity of 10 and
    // needs a buffer of 11.
    if (own.size() > capacity) return nullptr;
    CopyText(buffer, capacity + size_t{1}, own);
    return buffer;
}

}  // namespace

extern "C" {

TypeTreeHandle CreateTypeDB(const char* rootName) {
    const std::string_view name = TextView(rootName);
    // Empty names and names of blanks alone both give npos here.
    if (name.find_first_not_of(' ') == name.npos) return Refuse(kTreeErrorArgument);
    try {
        return AddHandle(MakeTree(name), kTreeReadWrite);
    } catch (const std::bad_alloc&) {
        return Refuse(kTreeErrorMemory);
    } catch (const TreeRefusal&) {
        return Refuse(kTreeErrorArgument);
    }
}

// The temporary UTF-8 string lives until the call has returned, so its pointer is good throughout.
TypeTreeHandle CreateTypeDBEx(const char16_t* rootName) {
    return CreateTypeDB(ToUtf8(TextView(rootName)).c_str());
}

// Tries a foreign file first, then a tree that is already open under the same path, and the file
// itself last. The path is made absolute before that, so that FindOpenTree compares full paths.
TypeTreeHandle OpenTypeDB(const char* name, uint32_t access) {
    if (TextView(name).empty()) return Refuse(kTreeErrorArgument);
    constexpr uint8_t kAccessBits = 0x07;
    const uint8_t wanted = access & kAccessBits;
    const std::string path = AbsolutePath(TextView(name), CurrentFolder());
    try {
        if (IsForeignFile(path)) {
            const TypeTreeHandle schema = OpenSchema(path);
            if (schema != 0) libraryError = kTreeErrorNone;
            return schema;
        }
        if (std::shared_ptr<Tree> open = FindOpenTree(path)) {
            // A second opening shares the tree that is in memory. Exclusive access on either side
            // forbids it, and so do two writers; a reader may join a writer or another reader.
            const bool isExclusive = ((open->access | wanted) & kTreeExclusive) != 0;
            const bool bothWrite = (open->access & wanted & kTreeWrite) != 0;
            return isExclusive || bothWrite ? Refuse(kTreeErrorInUse) : AddHandle(std::move(open), wanted);
        }
        if (!Reach(path, wanted)) return Refuse(kTreeErrorOpen);
        const std::optional<std::vector<uint8_t>> content = ReadBinaryFile(path);
        ReadTree read = content ? DecodeTree(*content) : ReadTree();
        // The result of the older reader goes through the same checks below. A tree that is still
        // Older after it is refused for good.
        if (read.result == ReadResult::Older) read = ReadOlderTree(*content);
        if (read.result == ReadResult::NoTree) return Refuse(kTreeErrorNotATree);
        if (read.result == ReadResult::Older) return Refuse(kTreeErrorOlder);
        // Done before a handle exists, because code that follows the links would not come to an
        // end in a circle. Trees from schemas are exempt.
        if (!read.tree->IsFromSchema() && !HierarchyHolds(*read.tree)) return Refuse(kTreeErrorOther);
        read.tree->fileName = path;
        return AddHandle(std::move(read.tree), wanted);
    } catch (const std::bad_alloc&) {
        return Refuse(kTreeErrorMemory);
    }
}

TypeTreeHandle OpenTypeDBEx(const char16_t* path, uint32_t access) {
    return OpenTypeDB(ToUtf8(TextView(path)).c_str(), access);
}

int SaveTypeDB(TypeTreeHandle handle, const char* path, uint32_t backup, uint32_t compact) {
    if (handle == 0 || TextView(path).empty()) return 0;
    // Nothing is written over a foreign file, yet the caller is told that the save succeeded.
    if (IsForeignFile(path)) return 1;
    const std::string file = AbsolutePath(TextView(path), CurrentFolder());
    return WithTree(handle, Access::Write, [&](Tree& tree) {
        // A tree that is the schema itself counts as saved under its own name. Under another name
        // it is written out as a tree.
        const bool staysAsMade = IsSchemaItself(tree) && IsSameFile(tree.fileName, file);
        return staysAsMade ? 1 : Save(tree, file, backup, compact != 0);
    });
}

int SaveTypeDBEx(TypeTreeHandle handle, const char16_t* path, uint32_t backup, uint32_t compact) {
    return SaveTypeDB(handle, ToUtf8(TextView(path)).c_str(), backup, compact);
}

int CloseTypeDB(TypeTreeHandle handle) {
    if (IsXmlTypeTree(handle)) return __CloseTypeDB(handle);
    return CloseHandle(handle);
}

char16_t* GetTreeFileNameEx(TypeTreeHandle handle, char16_t* buffer, uint32_t capacity) {
    return GiveFileName(handle, buffer, capacity);
}
char* GetTreeFileName(TypeTreeHandle handle, char* buffer, uint32_t capacity) {
    return GiveFileName(handle, buffer, capacity);
}

int GetDBChangedFlag(TypeTreeHandle handle) {
    return WithTree(handle, Access::Read, [](Tree& tree) -> int {
        // A tree needs saving when it has no file, when it was edited or when its tables would
        // shrink. The schema itself is exempt, in line with SaveTypeDB, which leaves it as it is.
        return !IsSchemaItself(tree) && (!tree.hasFile || tree.changed || CanCompact(tree));
    });
}

// Tells that shrinking the tables would be worthwhile although nothing was edited and no analysis
// is running.
int JustCompress(TypeTreeHandle handle) {
    return WithTree(handle, Access::Read,
                    [](Tree& tree) -> int { return !tree.isAnalyzing && !tree.changed && CanCompact(tree); });
}

int DBAnalyzedOK(TypeTreeHandle handle) {
    if (IsXmlTypeTree(handle)) return 1;
    return WithTree(handle, Access::Read, [](Tree& tree) -> int { return tree.IsFromSchema() || tree.analyzed; });
}

void ToggleType(TypeTreeHandle handle, uint16_t type, int open) {
    WithTree(handle, Access::Write, [&](Tree& tree) {
        // Handle 1 is record 0, so the highest valid handle equals the size. Others are ignored
        // without an error. MarkEdited is not called here: folding a branch open or shut is not an
        // edit.
        if (type > 0 && type <= tree.types.Size()) tree.types[type - 1].format.Set(Format::Open, open != 0);
        return 0;
    });
}

}  // extern "C"
