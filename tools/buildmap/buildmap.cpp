// buildmap [TYPES...] MAPS MAP FOLDER
//
// Makes a compiled map, FOLDER/MAP.qmc, which lumo runs: of texts, which are the type trees' scripts (.qts) and an XML
// document of maps, or of what designers store (.qtt, .qms). It also writes the texts of what is stored.

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "design/compiler/compiler.h"
#include "design/mapcheck/mapcheck.h"
#include "design/mapintake/mapintake.h"
#include "design/sourcestore/sourcestore.h"
#include "design/treestore/treestore.h"
#include "formats/adapters.h"
#include "host/files.h"
#include "host/notices.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/texts.h"
#include "maprun/maprun.h"
#include "tools/buildmap/map_document.h"
#include "tools/buildmap/reader_warnings.h"
#include "tools/buildmap/short_texts.h"
#include "tools/buildmap/stored_files.h"
#include "tools/buildmap/type_script.h"

namespace {

using namespace weft;

constexpr uint32_t kLinuxPlatform = 23, kLastPlatform = 26;

constexpr const char* kUsage = R"(usage: buildmap [-platform N] [TYPES...] MAPS MAP FOLDER
       buildmap [-platform N] -all [TYPES...] MAPS FOLDER
       buildmap -text STORED... FOLDER

Makes the compiled map FOLDER/MAP.qmc, which lumo runs.
  TYPES   the types of the data: scripts (.qts) or type trees (.qtt); none when all are XML schemas, or when the map
          source has its trees beside it
  MAPS    the maps with their cards and rules: a text (.xml) or a map source of the designer (.qms)
  MAP     the name of the map that is to run; the maps that its rules call come along

  -all           all maps that can run by themselves
  -platform N    for another machine: 0 Windows, where <NL> is a line end of two characters; 23 Linux; 5 and 7 hosts
                 with EBCDIC; 4, 6, 12, 20, 24 and 25 machines whose numbers begin with the highest byte; 26 the
                 integration appliance
  -text          writes map sources (.qms) and type trees (.qtt) as texts, of which buildmap makes them again; and the
                 types of a schema (.qtx), to read their names

examples/README.md says how the texts are written.)";

int Fail(const std::string& text) {
    std::fprintf(stderr, "%s\n", text.c_str());
    return 1;
}

/// Each card that has a schema asks for it, and would be told again what is wrong with it.
void TellOnce() {
    SetNoticeHook([told = std::make_shared<std::set<std::string>>()](std::string_view caption, std::string_view text) {
        if (told->insert(std::string(caption) + '\n' + std::string(text)).second) WriteNotice(caption, text);
    });
}

struct Order {
    std::vector<std::string> types;
    std::string maps;    ///< the document or map source
    std::string name;    ///< of the map; empty: all that can run
    std::string folder;  ///< where everything is made
    uint32_t platform = kLinuxPlatform;
};

/// The maps as people wrote them, to tell where something is wrong.
struct Source {
    std::string path;
    bool hasLines;  ///< a text, not a stored map source
    MapDocument document;
    std::set<std::string> told;  ///< maps that several others call are looked at with each of them
};

/// A finding as a person reads it: where it is, then why. What goes away with another one is left out.
int32_t PrintFinding(const AnalyzerProgress* progress, void* data) {
    const AnalyzerFinding* finding = progress->finding;
    if (!finding || finding->follows) return 1;
    auto& source = *static_cast<Source*>(data);
    std::string place = source.path;
    if (source.hasLines)
        place += ", line " + std::to_string(source.document.LineOf(finding->map, finding->object, finding->rule));
    place += std::string(": ") + finding->map;
    if (*finding->object != '\0') place += std::string(", ") + finding->object;
    if (*finding->rule != '\0') place += " " + GetMaskedRule(finding->rule);
    const std::string text =
        (finding->isError ? "" : "warning: ") + place + "\n    " + GetMaskedRule(finding->reason) + "\n";
    if (source.told.insert(text).second) std::fputs(text.c_str(), stderr);
    return 1;
}

/// The file that a script says it makes; the one that it makes has the script's own name.
std::string TreeNamedIn(std::string_view script) {
    constexpr std::string_view kStatement = "<NEWTREE>";
    const size_t at = script.find(kStatement);
    if (at == script.npos) return {};
    script.remove_prefix(at + kStatement.size());
    return std::string(SplitPath(script.substr(0, script.find_first_of(",\r\n"))).Name());
}

/// Puts the type trees into the folder.
bool PlaceTypes(const Order& order, const MapDocument& document) {
    for (const std::string& types : order.types) {
        const std::string tree = JoinPath(order.folder, std::string(SplitPath(types).base) + ".qtt");
        if (IsTypeTree(types)) {
            if (IsSameFile(types, tree)) continue;
            if (const std::error_code error = CopyFile(types, tree)) {
                Fail(types + " cannot be copied to " + tree + ": " + error.message());
                return false;
            }
            continue;
        }
        const std::string script = ReadTextFile(types).value_or(""), named = TreeNamedIn(script);
        if (!named.empty() && !EqualFolded(named, SplitPath(tree).Name()))
            std::fprintf(stderr, "%s makes %s, though its <NEWTREE> names %s.\n", types.c_str(),
                         std::string(SplitPath(tree).Name()).c_str(), named.c_str());
        const OldFile old(tree, types);
        std::string warnings;
        if (!MakeTree(types, tree, warnings)) {
            Fail(types + " has errors.");
            return false;
        }
        old.KeepWhatIsGone();
        if (!warnings.empty())
            std::fputs(WithoutNeedlessWarnings(warnings, tree, document.ReadTypes()).c_str(), stderr);
        std::fputs(VainRestarts(tree, document.ReadTypes()).c_str(), stderr);
    }
    return true;
}

/// The map source to compile: where it lies when it has its type trees there, else in the folder. Empty on failure.
std::string PlaceMaps(const Order& order, const MapDocument& document) {
    const bool isStored = IsMapSource(order.maps);
    if (isStored && order.types.empty()) return order.maps;
    const std::string base(isStored || order.name.empty() ? SplitPath(order.maps).base : std::string_view(order.name));
    const std::string path = JoinPath(order.folder, base + ".qms");
    if (isStored && IsSameFile(order.maps, path)) return path;

    const MapSourceHandle source =
        isStored ? OpenMapFile(order.maps.c_str(), kSourceRead) : MakeMaps(order.maps, document);
    if (source == 0) {
        Fail(order.maps + ": " + (isStored ? "this is no map source" : GetLastImportError()) + ".");
        return "";
    }
    if (!isStored) {
        for (std::string_view left = GetLastImportRemarks(); !left.empty(); left.remove_prefix(left.find('\n') + 1))
            std::fprintf(stderr, "warning: %s, %s.\n", order.maps.c_str(),
                         std::string(left.substr(0, left.find('\n'))).c_str());
    }
    const OldFile old(path, order.maps);
    const bool isSaved = SaveMapFile(source, path.c_str(), kSourceInPlace) != 0;
    CloseMapFile(source);
    if (!isSaved) {
        Fail(path + " cannot be written.");
        return "";
    }
    old.KeepWhatIsGone();
    return path;
}

/// Scripts are analysed each time, what a designer stores only when somebody asks for it.
void WarnOfTrees(const MapDocument& document, const std::string& source) {
    for (const std::string& name : document.TypeTrees()) {
        char* path = GetFullPath(source.c_str(), name.c_str());
        const TypeTreeHandle tree = IsTypeTree(name) ? OpenTypeDB(path, kTreeRead) : 0;
        if (tree != 0 && !DBAnalyzedOK(tree)) {
            std::fprintf(stderr,
                         "warning: %s was not analysed since it was changed, or has errors\n"
                         "    What maps make of its types cannot be relied on.\n",
                         path);
        }
        CloseTypeDB(tree);
        BlockFree(path);
    }
}

std::vector<std::string> MapsThatRun(const std::string& source) {
    uint16_t count = 0;
    auto* names = GetExecutableMapNames(ToUtf16(source).c_str(), &count, 0);  // the narrow ones hold fewer letters
    std::vector<std::string> maps;
    for (uint16_t i = 0; names && i < count; ++i) maps.push_back(ToUtf8(TextView(names[i], std::size(names[i]))));
    BlockFree(names);
    return maps;
}

/// Of compiled maps, as their machines know it.
std::string Extension(uint32_t platform) {
    if (platform == kLinuxPlatform) return ".qmc";
    char16_t extension[4] = {};
    GetPlatformInfo(extension, platform);
    return "." + ToUtf8(extension);
}

/// Maps of one kind of the appliance are not compiled: it takes them as texts, which lie beside their map source.
bool IsExported(const std::string& source, const std::string& map) {
    const MapSourceHandle handle = OpenMapFile(source.c_str(), kSourceRead);
    const bool isExported = GetMapRuntime(handle, GetMapNumber(handle, map.c_str())) == 1;
    CloseMapFile(handle);
    return isExported;
}

std::string CompiledPath(const Order& order, const std::string& map) {
    return JoinPath(order.folder, map + Extension(order.platform));
}

/// It may be running, and must not pass for the new one either. False.
bool TellOldOne(const Order& order, const std::string& map) {
    const std::string compiled = CompiledPath(order, map);
    if (!map.empty() && FileExists(Exactly(compiled))) Fail(compiled + " is still the old one.");
    return false;
}

bool Compile(const Order& order, const std::string& source, const std::string& map) {
    const std::string compiled = CompiledPath(order, map);
    const int32_t end = MapAnalyzeA(nullptr, source.c_str(), map.c_str(), 1, 0, order.platform, compiled.c_str(), 0);
    if (end != kBuilt && end != kBuiltWithWarnings) return TellOldOne(order, map);
    const std::string made = IsExported(source, map) ? std::string(SplitPath(source).folder) + map + ".xml" : compiled;
    std::printf("made %s\n", made.c_str());
    if (ToUtf16(map).size() > MAP_NAME_LETTERS)
        std::fprintf(stderr, "warning: lumo runs no map whose name has more than %d letters\n", MAP_NAME_LETTERS);
    return true;
}

/// Where git left both of two changes; 0: nowhere.
ptrdiff_t LineOfConflict(const std::string& file) {
    if (IsTypeTree(file) || IsMapSource(file)) return 0;
    const std::string text = '\n' + ReadTextFile(file).value_or("");
    const size_t at = text.find("\n<<<<<<< ");
    return at == text.npos ? 0 : std::count(text.begin(), text.begin() + static_cast<ptrdiff_t>(at) + 1, '\n');
}

/// False when a file is missing, or still waits for somebody to merge it.
bool AreWhole(const Order& order) {
    std::vector<std::string> files = order.types;
    files.push_back(order.maps);
    for (const std::string& file : files) {
        if (!FileExists(file)) {
            Fail("There is no file " + file + ".");
            return false;
        }
        if (const auto line = LineOfConflict(file); line != 0) {
            Fail(file + ", line " + std::to_string(line) +
                 ": two changes met here. Keep what is right of both, and delete the lines that git has put around "
                 "them.");
            return false;
        }
    }
    return true;
}

int Build(const Order& order) {
    if (!AreWhole(order)) return TellOldOne(order, order.name) ? 0 : 1;
    const bool isStored = IsMapSource(order.maps);
    Source texts{order.maps, !isStored,
                 MapDocument(isStored ? TextOf(order.maps) : ReadTextFile(order.maps).value_or(""))};
    const std::string source = PlaceTypes(order, texts.document) ? PlaceMaps(order, texts.document) : std::string();
    if (source.empty()) return TellOldOne(order, order.name) ? 0 : 1;
    WarnOfTrees(texts.document, source);
    const std::vector<std::string> maps = order.name.empty() ? MapsThatRun(source) : std::vector{order.name};
    if (maps.empty()) return Fail(order.maps + " has no map whose cards have files.");

    SetAnalyzerCallback(PrintFinding, &texts);
    bool isWhole = true;
    for (const std::string& map : maps) isWhole &= Compile(order, source, map);
    if (!isWhole) return 1;
    for (const size_t line : texts.document.Passwords()) {
        std::fprintf(stderr,
                     "warning: %s%s: the password stands readable in compiled maps\n"
                     "    A query file (.qdq) hides it; better still, the data source itself has it.\n",
                     order.maps.c_str(), texts.hasLines ? (", line " + std::to_string(line)).c_str() : "");
    }
    return 0;
}

int WriteTexts(const std::vector<std::string>& stored, const std::string& folder) {
    int status = 0;
    for (const std::string& file : stored) {
        if (!FileExists(file)) {
            status = Fail("There is no file " + file + ".");
            continue;
        }
        const bool isSchema = IsSchemaTree(file);
        std::string text = IsMapSource(file) || IsTypeTree(file) || isSchema ? TextOf(file) : "";
        if (text.empty()) {
            status = Fail(file + " is no map source (.qms) and no type tree (.qtt, .qtx) that can be read.");
            continue;
        }
        if (IsMapSource(file)) text = ShortMaps(text);
        if (IsTypeTree(file)) text = ShortTypes(text);
        // A script beside a schema may have the schema's name, but other types.
        const char* extension = IsMapSource(file) ? ".xml" : isSchema ? ".qtx.qts" : ".qts";
        const std::string path = JoinPath(folder, std::string(SplitPath(file).base) + extension);
        std::error_code error = KeepHandwriting(path, text, file);
        if (!error) error = WriteFileSafely(path, text);
        if (error) {
            status = Fail(path + " cannot be written: " + error.message());
            continue;
        }
        std::printf("made %s\n", path.c_str());
    }
    return status;
}

/// False when the word is no platform.
bool ReadPlatform(std::string_view word, uint32_t& platform) {
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), platform);
    return error == std::errc() && end == word.data() + word.size() && platform <= kLastPlatform;
}

}  // namespace

int main(int count, char** arguments) {
    std::vector<std::string> words(arguments + 1, arguments + count);
    Order order;
    bool isAll = false, isText = false;
    while (!words.empty() && words[0].starts_with('-')) {
        const std::string option = words[0];
        words.erase(words.begin());
        if (option == "--help") {
            std::puts(kUsage);
            return 0;
        }
        if (option == "-all") {
            isAll = true;
        } else if (option == "-text") {
            isText = true;
        } else if (option == "-platform" && !words.empty() && ReadPlatform(words[0], order.platform)) {
            words.erase(words.begin());
        } else {
            return Fail("The option " + option + " is unknown or incomplete; --help lists them.");
        }
    }
    const auto takeLast = [&words] {
        const std::string last = words.back();
        words.pop_back();
        return last;
    };
    if (words.size() < (isAll || isText ? 2 : 3)) return Fail(kUsage);
    order.folder = AbsolutePath(takeLast(), CurrentFolder());
    if (!FolderExists(order.folder)) return Fail("There is no folder " + order.folder + ".");
    if (!isAll && !isText) order.name = takeLast();
    for (std::string& file : words) file = AbsolutePath(file, CurrentFolder());
    if (isText) return WriteTexts(words, order.folder);
    order.maps = takeLast();
    order.types = std::move(words);
    TellOnce();
    return Build(order);
}
