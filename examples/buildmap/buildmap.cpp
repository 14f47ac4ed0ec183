// buildmap SCRIPT MAPS MAP FOLDER
//
// Makes a compiled map from text: the type trees of a script (.qts), the maps of an XML document, and the name of the
// map that is to run. The result, FOLDER/MAP.qmc, is what lumo runs.

#include <cstdio>
#include <string>

#include "design/compiler/compiler.h"
#include "design/mapintake/mapintake.h"
#include "design/ruleparse/ruleparse.h"
#include "design/treesmith/treesmith.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/texts.h"

namespace {

using namespace weft;

constexpr uint32_t kLinuxPlatform = 23;

int Fail(const std::string& text) {
    std::fprintf(stderr, "%s\n", text.c_str());
    return 1;
}

const char* Explain(uint16_t status) {
    constexpr struct {
        uint16_t status;
        const char* text;
    } kReasons[] = {
        {kCompileCancelled, "an object to be audited does not exist"},
        {kCompileNoMap, "there is no map or function of this name"},
        {kCompileTreeNotOpen, "a called map uses a type tree that no card of this map has"},
        {kCompileBadType, "a type cannot be compiled"},
        {kCompileNoInputTree, "the type tree of an input card was not found"},
        {kCompileNoOutputTree, "the type tree of an output card was not found"},
        {kCompileNoInputType, "the type of an input card is not in its type tree"},
        {kCompileNoOutputType, "the type of an output card is not in its type tree"},
        {kCompileBadRule, "a rule is not written correctly"},
        {kCompileNoCard, "a rule's object names no output card"},
        {kCompileNoObject, "a rule's object is not in its card"},
        {kCompileBadReference, "a rule refers to something that its cards do not have"},
        {kCompileNoOutputFile, "the compiled map cannot be created"},
        {kCompileWriteFailed, "the compiled map cannot be written"},
        {kCompileBadTree, "the type tree is damaged"},
    };
    for (const auto& reason : kReasons) {
        if (reason.status == status) return reason.text;
    }
    return "it does not compile";
}

bool MakeTree(const std::string& script, const std::string& folder) {
    char tree[4096] = {};
    CopyText(tree, sizeof tree, JoinPath(folder, std::string(SplitPath(script).base) + ".qtt"));
    SetTreeMakerCallback(
        [](const TreeMakerProgress* progress, void*) {
            if (progress->message) std::fputs(progress->message, stderr);
        },
        nullptr);
    uint16_t errors = 0, warnings = 0;
    ImportMts(("'" + script + "' -a").c_str(), &errors, &warnings, tree);
    return errors == 0;
}

int Build(const std::string& script, const std::string& document, const std::string& map, const std::string& folder) {
    if (!MakeTree(script, folder)) return Fail(script + " has errors.");

    const MapSourceHandle source = ImportMap(document.c_str());
    if (source == 0) return Fail(document + " is no description of maps.");
    const std::string sourcePath = JoinPath(folder, map + ".qms");
    const bool saved = SaveMapFile(source, sourcePath.c_str(), kSourceInPlace) != 0;
    CloseMapFile(source);
    if (!saved) return Fail(sourcePath + " cannot be written.");

    constexpr uint32_t kObjectSize = 2000;
    std::u16string object(kObjectSize, u'\0');
    const std::string compiledPath = JoinPath(folder, map + ".qmc");
    const uint16_t status = CompileMap(ToUtf16(sourcePath).c_str(), ToUtf16(map).c_str(), ToUtf16(compiledPath).c_str(),
                                       nullptr, object.data(), kLinuxPlatform, kObjectSize, 0);
    if (status == kCompiled) return 0;
    std::fprintf(stderr, "%s: %s (%u): %s\n", map.c_str(), Explain(status), status,
                 ToUtf8(TextView(object.c_str())).c_str());
    if (status != kCompileBadRule) return 1;
    char reason[512] = {};
    GetLastParseErrorEx(reason, sizeof reason);
    return Fail(reason);
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 5) return Fail("usage: buildmap SCRIPT MAPS MAP FOLDER");
    const auto Path = [&](int i) { return AbsolutePath(arguments[i], CurrentFolder()); };
    return Build(Path(1), Path(2), arguments[3], Path(4));
}
