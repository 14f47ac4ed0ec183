#include "design/treestore/schemas/schema_files.h"

#include "design/treestore/entries/open_trees.h"
#include "design/treestore/schemas/registry.h"
#include "design/treestore/schemas/schema_types.h"
#include "design/treestore/tree/tree_file.h"
#include "host/files.h"
#include "host/notices.h"

namespace weft::treestore {

TypeTreeHandle treeInTheMaking = 0;

namespace {

/// The schema and all that it takes in. In the tree "&" parts them, and one within a name is doubled: as each name
/// begins with "/", that leaves no doubt.
std::vector<std::string> FilesOf(const Tree& tree) {
    std::vector<std::string> files;
    std::string_view list = tree.IsFromSchema() ? tree.Text(Pool::Texts, tree.types[0].description) : "";
    if (!list.empty()) files.emplace_back();
    for (; !list.empty(); list.remove_prefix(1)) {
        if (list.starts_with("&&"))
            list.remove_prefix(1);
        else if (list.front() == '&') {
            files.emplace_back();
            continue;
        }
        files.back() += list.front();
    }
    return files;
}

/// The asked schema comes first, as schemas of one name but other extensions share their cache.
bool IsOf(const Tree& tree, std::string_view schema) {
    const std::vector<std::string> files = FilesOf(tree);
    return !files.empty() && files.front() == schema;
}

/// Which trees schemas become: a new number has those that are kept made anew. The first one had none.
constexpr uint32_t kForm = 1, kFirstForm = 0;

/// The sum of when the files were written, in halves, and of the form; 0 when one of them cannot be had.
uint32_t StampOf(const Tree& tree, uint32_t form) {
    uint32_t sum = form;
    for (const std::string& file : FilesOf(tree)) {
        const std::optional<FileInfo> info = GetFileInfo(file);
        if (!info) return 0;
        const auto modified = static_cast<uint64_t>(info->modified);
        sum += static_cast<uint32_t>(modified) + static_cast<uint32_t>(modified >> 32);
    }
    return sum;
}

bool IsCurrent(const Tree& tree, std::string_view schema, uint32_t form = kForm) {
    return IsOf(tree, schema) && tree.schemaStamp != 0 && tree.schemaStamp == StampOf(tree, form);
}

/// Only what was made here may be replaced.
bool MayReplace(const std::string& cache) {
    if (!FileExists(cache)) return true;
    const std::optional<std::vector<uint8_t>> content = ReadBinaryFile(cache);
    const ReadTree read = content ? DecodeTree(*content) : ReadTree();
    return read.result == ReadResult::Ok && read.tree->IsFromSchema();
}

/// Null unless the cache holds this schema as it is now.
std::shared_ptr<Tree> ReadCache(const std::string& cache, std::string_view schema, uint32_t form = kForm) {
    const std::optional<std::vector<uint8_t>> content = FileExists(cache) ? ReadBinaryFile(cache) : std::nullopt;
    ReadTree read = content ? DecodeTree(*content) : ReadTree();
    if (read.result != ReadResult::Ok || !IsCurrent(*read.tree, schema, form)) return nullptr;
    read.tree->fileName = cache;
    return std::move(read.tree);
}

/// The next one who opens the schema finds the tree; without the file, Java is asked again.
void Save(TypeTreeHandle handle, const std::string& cache) {
    const bool mayReplace = MayReplace(cache);
    WithTree(handle, Access::Write, [&](Tree& tree) {
        CompleteLinks(tree);
        tree.analyzed = true;
        tree.schemaStamp = StampOf(tree, kForm);
        if (mayReplace) tree.fileName.clear();  // a tree that is the schema itself is not written over itself
        return 0;
    });
    if (!mayReplace || SaveTypeDB(handle, cache.c_str(), 0, 0)) return;
    // It is the schema all the same, and nobody has to save it.
    WithTree(handle, Access::Write, [&](Tree& tree) {
        tree.fileName = cache;
        return 0;
    });
}

/// Java is not asked about files that are no XML.
bool IsMarkup(const std::string& path) {
    constexpr size_t kLongestStart = 1024;
    constexpr std::string_view kBefore("\xEF\xBB\xBF\xFF\xFE \t\r\n\0", 10);  // byte-order marks, blanks, UTF-16
    File file(path, FileMode::Read);
    std::string start(kLongestStart, '\0');
    start.resize(file.Read(start.data(), start.size()));
    const size_t first = start.find_first_not_of(kBefore);
    return first != start.npos && start[first] == '<';
}

TypeTreeHandle BuildTree(const std::string& path) {
    const JavaEntry entry = EnterJava();
    libraryError = entry ? kTreeErrorSchema : kTreeErrorNoJava;
    if (!entry) return 0;
    treeInTheMaking = 0;
    try {
        JavaFrame java(entry.env, entry.findClass);
        const jint tree = java.Call<jint>(SchemaRegistry(java), "OpenTypeDB", "(Ljava/lang/String;I)I", path, jint{0});
        return static_cast<TypeTreeHandle>(tree);
    } catch (const JavaError& error) {
        // Its reader of documents is a package of its own.
        const bool isIncomplete = std::string_view(error.what()).starts_with("java.lang.NoClassDefFoundError");
        if (isIncomplete)
            libraryError = kTreeErrorNoJava;
        else
            Notify(path, error.what());
        if (treeInTheMaking != 0) CloseTypeDB(treeInTheMaking);
        return 0;
    }
}

}  // namespace

std::string CachePath(const std::string& schema) {
    const size_t dot = schema.rfind('.');
    return dot == schema.npos ? std::string() : schema.substr(0, dot) + ".qtx";
}

bool IsSchemaItself(const Tree& tree) {
    const std::vector<std::string> files = FilesOf(tree);
    return !files.empty() && tree.fileName == CachePath(files.front());
}

TypeTreeHandle OpenSchema(const std::string& path) {
    const std::string cache = CachePath(path);
    libraryError = kTreeErrorNotATree;
    if (cache.empty() || !IsMarkup(path)) return 0;
    if (std::shared_ptr<Tree> open = FindOpenTree(cache); open && IsCurrent(*open, path))
        return AddHandle(std::move(open), kTreeRead);
    if (std::shared_ptr<Tree> read = ReadCache(cache, path)) return AddHandle(std::move(read), kTreeRead);
    const TypeTreeHandle made = BuildTree(path);
    if (made == 0 && libraryError == kTreeErrorNoJava) {
        std::shared_ptr<Tree> older = ReadCache(cache, path, kFirstForm);
        return older ? AddHandle(std::move(older), kTreeRead) : 0;
    }
    if (made != 0 && !IsXmlTypeTree(made)) Save(made, cache);
    return made;
}

}  // namespace weft::treestore
