// Making, opening, saving and closing map sources.

#include "design/sourcestore/entry.h"
#include "design/sourcestore/open_sources.h"
#include "design/sourcestore/paths.h"
#include "design/sourcestore/source_file.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/process.h"

using namespace weft;
using namespace weft::sourcestore;

namespace {

// Bits beyond these are cut from the caller's access. Open compares the access with kSourceRead
// for equality, so a stray bit would make a plain read open the file for writing.
constexpr int kAccessBits = 0x07;

// The same spelling is enough; otherwise the files themselves are compared, which is tried only
// for a source that has one. A source without a file is thus found by its exact path alone.
std::shared_ptr<MapSource> FindOpen(const std::string& path) {
    for (const auto& [handle, open] : OpenSources()) {
        const MapSource& source = *open.source;
        if (source.path == path || (source.hasFile && IsSameFile(source.path, path))) return open.source;
    }
    return nullptr;
}

/// Together of all handles.
int AccessTo(const std::shared_ptr<MapSource>& source) {
    int access = 0;
    for (const auto& [handle, open] : OpenSources()) {
        if (open.source == source) access |= open.access;
    }
    return access;
}

/// A remark whose texts are gone is none.
void DropLostRemarks(MapSource& source) {
    for (MapRecord& map : source.tables.maps.records) {
        // Runs from the end to the front, so that removing a remark does not shift those still to
        // be looked at.
        for (size_t i = map.remarks.items.size(); i-- > 0;)
            if (!source.Texts(Pool::Remarks).Has(map.remarks.items[i])) source.RemoveAt(map.remarks, i);
    }
}

MapSourceHandle Open(const std::string& name, int access) {
    if (name.empty()) throw Refused();
    // Without the right to read, a handle would be of no use, not even to close it. The file is made all the same.
    const bool isUseless = (access & kSourceRead) == 0;
    const std::string path = AbsolutePath(ExpandAliases(name), CurrentFolder());
    // An open source is shared, not read again, so changes made through one handle show through
    // the others. Exclusive access on either side refuses the newcomer, and so does a second
    // writer; a reader may join a writer, and a writer a reader.
    if (std::shared_ptr<MapSource> open = FindOpen(path)) {
        const int others = AccessTo(open);
        const bool isExclusive = ((access | others) & kSourceExclusive) != 0;
        if (isUseless || isExclusive || (access & others & kSourceWrite) != 0) throw Refused();
        return OpenSources().Add({std::move(open), access, {}});
    }
    // An open for writing leaves an empty file where there was none.
    if (!File(path, access == kSourceRead ? FileMode::Read : FileMode::ReadWrite)) throw Refused();
    const std::optional<std::vector<uint8_t>> content = ReadBinaryFile(path);
    std::shared_ptr<MapSource> source = content ? DecodeSource(*content) : nullptr;
    if (!source || isUseless) throw Refused();
    DropLostRemarks(*source);
    source->path = path;
    source->hasFile = true;
    return OpenSources().Add({std::move(source), access, {}});
}

// Nothing is written to disk yet: the source starts as changed, and its path is kept as given
// until Save makes it absolute.
MapSourceHandle Create(const std::string& path) {
    if (path.empty()) throw Refused();
    auto source = std::make_shared<MapSource>();
    source->path = path;
    source->changed = true;
    return OpenSources().Add({std::move(source), kSourceReadWrite, {}});
}

/// Keeps a copy of the previous file when asked.
bool WriteSource(const std::string& path, uint16_t backup, const std::vector<uint8_t>& content) {
    // The new content is written in full before either commit puts it in place. Both commits
    // answer with a value that tests true on failure, hence the negations.
    FileReplacement replacement(path);
    replacement.Content().Write(ByteView(content));
    if (backup == kSourceInPlace) return !replacement.Commit();
    const std::string_view extension = backup == kSourceKeepBak ? ".bak" : backup == kSourceKeepOqm ? ".oqm" : "";
    return !replacement.CommitKeepingOld(WithExtension(path, extension));
}

template <class Char>
uint16_t Save(MapSourceHandle handle, const Char* newPath, uint16_t backup) {
    return Answer([&] {
        MapSource& source = SourceOf(handle);
        const std::string name = TextView(newPath).empty() ? source.path : Narrow(newPath);
        const std::string path = AbsolutePath(name, CurrentFolder());
        // Giving the source's own path outright asks for a handle with read and write access;
        // saving under another path does not.
        const bool isNamedAgain = !TextView(newPath).empty() && path == source.path;
        if (isNamedAgain && !FindMapFileState(handle, kSourceReadWrite)) throw Refused();

        const std::optional<std::vector<uint8_t>> content =
            EncodeSource(source, static_cast<uint32_t>(SecondsSince1970()));
        // The file that it was read from may be spelled otherwise than it was asked for.
        const std::string file = path == source.path ? ResolvePath(path) : path;
        if (!content || !WriteSource(file, backup, *content)) throw Refused();
        // What was saved is what counts from now on, down to the last id.
        const std::optional<std::vector<uint8_t>> saved = ReadBinaryFile(path);
        // The decoded file is moved into the object that the handles share, so they keep working
        // and see the saved state, but references to its records taken earlier are stale. If
        // decoding fails, the file is already replaced while the source in memory stays as it was.
        // path and hasFile are set after the assignment, as it overwrites the whole object.
        std::unique_ptr<MapSource> read = saved ? DecodeSource(*saved) : nullptr;
        if (!read) throw Refused();
        source = std::move(*read);
        source.path = path;
        source.hasFile = true;
        return 1;
    });
}

}  // namespace

extern "C" {

MapSourceHandle OpenMapFileEx(const char16_t* path, int access) {
    return Answer<MapSourceHandle>([&] { return Open(Narrow(path), access & kAccessBits); });
}

MapSourceHandle OpenMapFile(const char* path, int access) {
    return Answer<MapSourceHandle>([&] { return Open(Narrow(path), access & kAccessBits); });
}

MapSourceHandle CreateMapFileEx(const char16_t* path) {
    return Answer<MapSourceHandle>([&] { return Create(Narrow(path)); });
}

MapSourceHandle CreateMapFile(const char* path) {
    return Answer<MapSourceHandle>([&] { return Create(Narrow(path)); });
}

uint16_t SaveMapFileEx(MapSourceHandle handle, const char16_t* path, uint16_t backup) {
    return Save(handle, path, backup);
}

uint16_t SaveMapFile(MapSourceHandle handle, const char* path, uint16_t backup) {
    return Save(handle, path, backup);
}

uint16_t CloseMapFile(MapSourceHandle handle) {
    if (!FindMapFileState(handle)) return 0;
    CloseHandle(handle);
    return 1;
}

uint16_t WriteMapFileCopy(MapSourceHandle handle, const char16_t* path) {
    return Answer([&] {
        // Unlike Save, this leaves the source as it is: its path, its changed flag and its ids
        // stay, and the copy is not read back.
        const MapSource& source = SourceOf(handle);
        const auto content = EncodeSource(source, static_cast<uint32_t>(SecondsSince1970()));
        if (!content) throw Refused();
        // Others can read it only as far as the source itself.
        FileReplacement copy(Narrow(path), source.path);
        copy.Content().Write(ByteView(*content));
        return !copy.Commit();
    });
}

uint16_t TakeMapFileCopy(MapSourceHandle handle, const char16_t* path) {
    return Answer([&] {
        MapSource& source = SourceOf(handle);
        const std::optional<std::vector<uint8_t>> content = ReadBinaryFile(Narrow(path));
        std::unique_ptr<MapSource> read = content ? DecodeSource(*content) : nullptr;
        if (!read) throw Refused();
        // The content comes from the copy, the identity from the source: path and hasFile are
        // carried over before the move overwrites them. A copy that cannot be decoded leaves the
        // source untouched.
        read->path = source.path;
        read->hasFile = source.hasFile;
        read->changed = true;
        source = std::move(*read);
        return 1;
    });
}

uint16_t GetMSFChangedFlag(MapSourceHandle handle) {
    return Answer([&] { return SourceOf(handle).changed; });
}

uint16_t IsSameMapFile(MapSourceHandle one, MapSourceHandle other) {
    // Compares addresses, which works because Open gives handles to the same file one shared
    // MapSource.
    return Answer([&] { return &SourceOf(one) == &SourceOf(other); });
}

MapSourceHandle CreateDynamicMap(const char16_t* path, const char16_t* tree, const char16_t* type) {
    const MapSourceHandle source = CreateMapFileEx(path);
    const uint16_t map = CreateMapEx(source, path);
    const std::string treeName = Narrow(tree), typeName = Narrow(type);
    // name and file are taken by value because the card wants writable pointers; these copies live
    // until the create call has returned. The side is picked by the name: "Dyn_Input_1" contains
    // "Input" and becomes an input card, "Dyn_Output_1" an output card.
    const auto card = [&](std::string name, std::string file) {
        SourceCard card = {};
        card.lpszName = name.data();
        card.lpszTypeName = const_cast<char*>(typeName.c_str());
        card.lpszTreeName = const_cast<char*>(treeName.c_str());
        card.lpszFileName = file.data();
        return name.find("Input") != name.npos ? CreateInputCard(source, map, &card)
                                               : CreateOutputCard(source, map, &card);
    };
    // The output card and the rule are made only if the input card was, as the rule refers to it;
    // the handle is returned either way.
    if (card("Dyn_Input_1", "Input1.txt") != 0) {
        card("Dyn_Output_1", "Output1.txt");
        std::string object = "Dyn_Output_1", text = "=Dyn_Input_1";
        const SourceRule rule = {object.data(), text.data()};
        CreateRule(source, map, &rule);
    }
    return source;
}

}  // extern "C"
