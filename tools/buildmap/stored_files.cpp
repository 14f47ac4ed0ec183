/*
 * Turns stored map sources and type trees into texts and map texts back into sources, and keeps
 * copies of work that would otherwise be overwritten. The exports go through a temporary file and
 * lose the folder in their stored path, so that texts can be compared wherever the files lie. An
 * OldFile has to be created before the stored file is made anew and asked afterwards, as it
 * compares the two states. KeepHandwriting does the same service for texts, but before they are
 * replaced.
 */
#include "tools/buildmap/stored_files.h"

#include <algorithm>
#include <cstdio>

#include "design/mapintake/mapintake.h"
#include "design/sourcestore/sourcestore.h"
#include "design/treestore/treestore.h"
#include "host/blocks.h"
#include "host/files.h"
#include "host/paths.h"
#include "host/texts.h"

using namespace weft;

namespace {

/// What `write` writes into a file, all in one text.
template <class Write>
std::string Written(Write&& write) {
    File file = File::CreateUnique(TemporaryFolder(), "buildmap");
    const std::string path = file.Path();
    // `write` gets the file by value and so owns it; only the path is left here, for reading the
    // text back and removing the file. When it returns 0, what was written may be incomplete and
    // is thrown away.
    const bool isWhole = write(std::move(file)) != 0;
    const std::string text = ReadTextFile(path).value_or("");
    RemoveFile(path);
    return isWhole ? text : "";
}

/// `mark` is what stands in front of the stored file's path, `end` behind it. People keep the file in other folders.
std::string WithoutFolder(std::string text, std::string_view mark, std::string_view end) {
    const size_t begin = text.find(mark) + mark.size();
    const std::string_view path = std::string_view(text).substr(begin, text.find(end, begin) - begin);
    return text.erase(begin, SplitPath(path).folder.size());
}

/// What stands in the text of a map source, whatever its name.
std::string_view MapsIn(std::string_view text) {
    text.remove_prefix(std::min(text.find("<QMS"), text.size()));
    // Begins at the end of the opening tag, because its attributes hold the path, which differs
    // between files with the same maps.
    return text.substr(std::min(text.find('>'), text.size()));
}

/// Whether a file of maps lies beside `textPath` that says what `text` does.
bool IsWrittenBeside(const std::string& textPath, std::string_view text) {
    constexpr size_t kHead = 4096;
    const std::string folder(SplitPath(std::string_view(textPath)).folder);
    for (const std::string& name : ListFolder(folder).value_or(std::vector<std::string>())) {
        const std::string path = JoinPath(folder, name);
        if (!EqualFolded(SplitPath(std::string_view(name)).extension, ".xml")) continue;
        std::string head(kHead, '\0');
        File file(Exactly(path), FileMode::Read);
        // Cuts the buffer to what was really read, or to nothing if the file did not open. Looking
        // at the first 4096 bytes spares importing XML files that are not maps.
        head.resize(file ? file.Read(head.data(), head.size()) : 0);
        if (head.find("<QMS") == head.npos) continue;
        const MapSourceHandle source = MakeMaps(path, MapDocument(ReadTextFile(Exactly(path)).value_or("")));
        const bool isSame = source != 0 && MapsIn(TextOf(source)) == MapsIn(text);
        // The source is closed before the result is used, so the early return leaves none open.
        if (source != 0) CloseMapFile(source);
        if (isSame) return true;
    }
    return false;
}

}  // namespace

bool IsMapSource(std::string_view path) {
    return EqualFolded(SplitPath(path).extension, ".qms");
}

bool IsTypeTree(std::string_view path) {
    return EqualFolded(SplitPath(path).extension, ".qtt");
}

bool IsSchemaTree(std::string_view path) {
    return EqualFolded(SplitPath(path).extension, ".qtx");
}

MapSourceHandle MakeMaps(const std::string& textPath, const MapDocument& document) {
    const MapSourceHandle source = ImportMap(textPath.c_str());
    // Maps are numbered from 1. When the import failed, the loop does not run and 0 is returned;
    // otherwise the caller owns the source and has to close it.
    for (uint16_t map = 1; source != 0 && map <= GetMapCount(source); ++map) {
        char* name = GetMapName(source, map);
        EXEOPTS options{};
        // The options are read first and written back with one field changed, so the map's other
        // options stay as they are. A map that has its own fallback is not touched.
        if (!document.HasFallback(name) && GetExecOptions(source, map, &options) != 0) {
            options.byCPSubstitute = 1;
            SetExecOptions(source, map, &options);
        }
        // The name belongs to this loop and is freed in each round, after HasFallback has used it.
        BlockFree(name);
    }
    return source;
}

std::string TextOf(MapSourceHandle source) {
    const std::string text = Written([&](File file) { return ExportMap(file.Detach(), source); });
    return text.empty() ? "" : WithoutFolder(text, "path=\"", "\"");
}

std::string TextOf(const std::string& storedPath) {
    if (IsMapSource(storedPath)) {
        const MapSourceHandle source = OpenMapFile(storedPath.c_str(), kSourceRead);
        if (source == 0) return "";
        const std::string text = TextOf(source);
        CloseMapFile(source);
        return text;
    }
    const TypeTreeHandle tree = OpenTypeDB(storedPath.c_str(), kTreeRead);
    if (tree == 0) return "";
    // Here the export only borrows the handle, and the file stays with the lambda's parameter; the
    // export of maps above is given the detached handle instead.
    const std::string text = Written([&](File file) { return MakeMTS(file.Handle(), tree, GetRootTypeHandle(tree)); });
    CloseTypeDB(tree);
    return text.empty() ? "" : WithoutFolder(text, "<NEWTREE>", ",[<ROOT>");
}

OldFile::OldFile(std::string storedPath, std::string textPath)
    : path_(std::move(storedPath)), textPath_(std::move(textPath)) {
    const auto stored = GetFileInfo(Exactly(path_)), text = GetFileInfo(textPath_);
    // Without a stored file everything stays empty, and KeepWhatIsGone then has nothing to do.
    if (!stored) return;
    isNewer_ = text && stored->modified > text->modified;
    text_ = TextOf(path_);
    // The bytes are kept for the copy, while `text_` serves for comparing: two stored files may
    // differ in bytes and still say the same.
    content_ = ReadTextFile(path_).value_or("");
}

void OldFile::KeepWhatIsGone() const {
    // An old file whose text could not be read is kept in any case, since nobody can tell whether
    // the new one equals it.
    if (content_.empty() || (!text_.empty() && TextOf(path_) == text_)) return;
    const std::string kept = path_ + ".bak";
    if (const std::error_code error = WriteFileSafely(kept, content_)) {
        std::fprintf(stderr, "warning: %s cannot be written: %s\n", kept.c_str(), error.message().c_str());
    } else if (isNewer_ && !(IsMapSource(path_) && IsWrittenBeside(textPath_, text_))) {
        std::fprintf(stderr, "warning: %s had changes that its text lacks: the old one is now %s\n", path_.c_str(),
                     kept.c_str());
    }
}

std::error_code KeepHandwriting(const std::string& path, const std::string& text, const std::string& storedPath) {
    const std::optional<std::string> old = ReadTextFile(Exactly(path));
    const auto written = GetFileInfo(Exactly(path)), stored = GetFileInfo(storedPath);
    const bool isOurs = old && old->find("\r\n") != old->npos;  // so all texts of stored files end their lines
    const bool isNewer = written && stored && written->modified > stored->modified;
    // Nothing is kept when there is no old text, when it stays the same, or when it has our line
    // ends and is no newer than the stored file. A text with plain "\n" is thus kept whatever its
    // age; equal times do not count as newer.
    if (!old || *old == text || (isOurs && !isNewer)) return {};
    const std::string kept = path + ".bak";
    // The error goes back to the caller, who must not overwrite the old text then, as no copy of
    // it exists.
    if (const std::error_code error = WriteFileSafely(kept, *old)) return error;
    std::fprintf(stderr, "warning: %s was written by hand: the old one is now %s\n", path.c_str(), kept.c_str());
    return {};
}
