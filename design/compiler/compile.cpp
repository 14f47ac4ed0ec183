// The entries of the library.

#include <new>

#include "design/compiler/compiler.h"
#include "design/compiler/map_file.h"
#include "design/compiler/map_pass.h"
#include "design/compiler/model/map_sources.h"
#include "host/files.h"
#include "host/paths.h"

using namespace weft;
using namespace weft::compiler;

namespace {

std::vector<uint8_t> Compile(MapSourceHandle source, std::u16string_view path, std::u16string_view map,
                             uint32_t platform, const MapPassOptions& options) {
    return WithPools([&](const PoolExponents& exponents) {
        // Each call of this body starts from nothing, with an empty rule list and a new
        // Compilation, so a further call with other exponents would carry nothing over.
        if (options.ruleList) options.ruleList->clear();
        Compilation compilation(platform, exponents);
        // Empty for CompileDynamicMap, which passes no path.
        compilation.folder = SplitPath(path).folder;
        CompileMaps(compilation, source, path, map, options);
        return WriteCompiledMap(compilation);
    });
}

/// What lies at the output path is the old map until the new one is whole: it may be running.
uint16_t CompileInto(MapSourceHandle source, std::u16string_view sourcePath, std::u16string_view map,
                     const std::u16string& output, uint32_t platform, const MapPassOptions& options, char16_t* object,
                     size_t objectSize) {
    // Errors turn into a status here, so that the entries below still reach the line that closes
    // the map source.
    try {
        // The whole map is compiled in memory before the output file is touched, so a map with an
        // error leaves the old one as it was.
        const std::vector<uint8_t> bytes = Compile(source, sourcePath, map, platform, options);
        FileReplacement file(output);
        if (!file.Content()) throw CompileError{kCompileNoOutputFile, output};
        file.Content().Write(ByteView(bytes));
        if (file.Commit()) throw CompileError{kCompileWriteFailed, output};
        return kCompiled;
    } catch (const CompileError& error) {
        // What has become too large for the file as a whole belongs to the map.
        const bool isWhole = error.object.empty() && error.status == kCompileBadType;
        const std::u16string_view name = isWhole ? map : error.object;
        // Without a name the caller's buffer is left as it was.
        if (object && !name.empty()) CopyText(object, objectSize, name);
        return error.status;
    } catch (const std::bad_alloc&) {
        return kCompileNoMemory;
    }
}

File OpenRuleList(std::u16string_view sourcePath, std::u16string_view map) {
    // The map's name becomes part of a path, so one that is no plain file name gets no list.
    if (!IsFileName(map)) return {};
    return File(JoinPath(SplitPath(sourcePath).folder, std::u16string(map) + u".qdg"), FileMode::Create);
}

}  // namespace

extern "C" {

uint16_t CompileMap(const char16_t* sourcePath, const char16_t* mapName, const char16_t* outputPath,
                    const volatile int32_t* cancel, char16_t* object, uint32_t platform, uint32_t objectSize,
                    int32_t diagnostics) {
    const std::u16string_view path = TextView(sourcePath), map = TextView(mapName);
    std::string rules;
    File ruleList = diagnostics ? OpenRuleList(path, map) : File();
    const MapSourceHandle source = sourcePath ? OpenMapFileEx(sourcePath, kSourceRead) : MapSourceHandle{0};
    if (source == 0) return kCompileNoMapSource;
    const std::u16string output = AbsolutePath(TextView(outputPath), SplitPath(path).folder);
    // Rules are gathered only if the list file could be opened. The list is written whatever the
    // status, so a failed compile leaves what it gathered so far.
    const uint16_t status =
        CompileInto(source, path, map, output, platform, {cancel, ruleList ? &rules : nullptr}, object, objectSize);
    CloseMapFile(source);
    if (ruleList) ruleList.Write(rules);
    return status;
}

uint16_t CompileDynamicMap(MapSourceHandle source, const char16_t* mapName, const char16_t* outputPath,
                           uint32_t platform, const volatile int32_t* cancel, char16_t* object, uint32_t objectSize) {
    // No path of the source is known here, so the output path is taken as it is and no rule list
    // is written.
    const std::u16string output(TextView(outputPath));
    const uint16_t status = CompileInto(source, {}, TextView(mapName), output, platform, {cancel}, object, objectSize);
    CloseMapFile(source);
    return status;
}

}  // extern "C"
