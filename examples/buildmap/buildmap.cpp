// buildmap SCRIPT MAPS MAP FOLDER
//
// Makes a compiled map from text: the type trees of a script (.qts), the maps of an XML document, and the name of the
// map that is to run. The result, FOLDER/MAP.qmc, is what lumo runs.

#include <algorithm>
#include <cstdio>
#include <string>

#include "design/compiler/compiler.h"
#include "design/mapintake/mapintake.h"
#include "design/ruleparse/ruleparse.h"
#include "design/treesmith/treesmith.h"
#include "host/blocks.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/texts.h"

namespace {

using namespace weft;

constexpr uint32_t kLinuxPlatform = 23;

constexpr const char* kUsage = R"(usage: buildmap SCRIPT MAPS MAP FOLDER

Makes the compiled map FOLDER/MAP.qmc, which lumo runs, of two texts:
  SCRIPT  the types of the data (.qts)
  MAPS    the maps with their cards and rules (.xml)
  MAP     the name of the map that is to run; the maps that its rules call come along

examples/README.md says how both are written.)";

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
    std::string messages;
    SetTreeMakerCallback(
        [](const TreeMakerProgress* progress, void* user) {
            if (progress->message) *static_cast<std::string*>(user) += progress->message;
        },
        &messages);
    uint16_t errors = 0, warnings = 0;
    ImportMts(("'" + script + "' -a").c_str(), &errors, &warnings, tree);
    if (errors + warnings != 0) std::fputs(messages.c_str(), stderr);
    return errors == 0;
}

/// What the parser misses, and the rest of the rule from there on.
std::string WhyBadRule(std::string_view objectAndRule) {
    const std::u16string rule = ToUtf16(objectAndRule.substr(std::min(objectAndRule.find('='), objectAndRule.size())));
    ParsedRule* parsed = nullptr;
    const int32_t position = ParseMapRule(rule.c_str(), &parsed);
    BlockFree(parsed);
    char reason[512] = {};
    GetLastParseErrorEx(reason, sizeof reason);
    if (position < 1 || static_cast<size_t>(position) > rule.size()) return reason;
    return std::string(reason) + " It fails at: " + ToUtf8(std::u16string_view(rule).substr(position - size_t{1}));
}

int Build(const std::string& script, const std::string& document, const std::string& map, const std::string& folder) {
    if (!MakeTree(script, folder)) return Fail(script + " has errors.");

    const MapSourceHandle source = ImportMap(document.c_str());
    if (source == 0) return Fail(document + ": " + GetLastImportError() + ".");
    const std::string sourcePath = JoinPath(folder, map + ".qms");
    const bool saved = SaveMapFile(source, sourcePath.c_str(), kSourceInPlace) != 0;
    CloseMapFile(source);
    if (!saved) return Fail(sourcePath + " cannot be written.");

    constexpr uint32_t kObjectSize = 2000;
    std::u16string buffer(kObjectSize, u'\0');
    const std::string compiledPath = JoinPath(folder, map + ".qmc");
    const uint16_t status = CompileMap(ToUtf16(sourcePath).c_str(), ToUtf16(map).c_str(), ToUtf16(compiledPath).c_str(),
                                       nullptr, buffer.data(), kLinuxPlatform, kObjectSize, 0);
    if (status == kCompiled) return 0;
    const std::string object = ToUtf8(TextView(buffer.c_str()));
    std::string text = document + ": " + Explain(status) + " (" + std::to_string(status) + "): " + object;
    if (status == kCompileBadRule) text += "\n" + WhyBadRule(object);
    if (status == kCompileBadReference)
        text += "\nA reference names each level from the object to its card, as in Price:Order:OrdersIn.";
    return Fail(text);
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 5) return Fail(kUsage);
    const auto Path = [&](int i) { return AbsolutePath(arguments[i], CurrentFolder()); };
    return Build(Path(1), Path(2), arguments[3], Path(4));
}
