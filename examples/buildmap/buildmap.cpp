// buildmap SCRIPT MAPS MAP FOLDER
//
// Makes a compiled map from text: the type trees of a script (.qts), the maps of an XML document, and the name of the
// map that is to run. The result, FOLDER/MAP.qmc, is what lumo runs.

#include <algorithm>
#include <cstdio>
#include <string>

#include "design/mapcheck/mapcheck.h"
#include "design/mapintake/mapintake.h"
#include "design/treesmith/treesmith.h"
#include "host/files.h"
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
    std::string quoted = script;
    for (size_t at = 0; (at = quoted.find('\'', at)) != quoted.npos; at += 2) quoted.insert(at, 1, '\'');
    ImportMts(("'" + quoted + "' -a").c_str(), &errors, &warnings, tree);
    if (errors + warnings != 0) std::fputs(messages.c_str(), stderr);
    return errors == 0;
}

struct Document {
    std::string path, text;

    /// Where the map has the rule or the card of this name; else where the map itself begins. Of several rules for one
    /// object it is the one with this text.
    size_t LineOf(const std::string& map, std::string object, const std::string& rule) const {
        for (const auto& [character, entity] : {std::pair{'<', "&lt;"}, std::pair{'>', "&gt;"}}) {
            for (size_t at = 0; (at = object.find(character, at)) != object.npos;) object.replace(at, 1, entity);
        }
        const size_t found = text.find("<Map name=\"" + map + "\""), start = found == text.npos ? 0 : found;
        size_t at = text.find(">" + object + "<", start);
        const size_t end = text.find("</Map>", start);
        const std::string written = "<objectrule>" + rule + "<";
        for (size_t next = at; next < end && !rule.empty(); next = text.find(">" + object + "<", next + 1)) {
            const size_t ruleAt = text.find("<objectrule>", next);
            if (ruleAt == text.npos || text.compare(ruleAt, written.size(), written) != 0) continue;
            at = next;
            break;
        }
        if (at == text.npos) at = text.find("cardname=\"" + object + "\"", start);
        if (at == text.npos) at = start;
        return 1 + static_cast<size_t>(std::count(text.begin(), text.begin() + static_cast<ptrdiff_t>(at), '\n'));
    }
};

/// A finding as a person reads it: where it is, then why. What goes away with another one is left out.
int32_t PrintFinding(const AnalyzerProgress* progress, void* data) {
    const AnalyzerFinding* finding = progress->finding;
    if (!finding || finding->follows) return 1;
    const auto& document = *static_cast<const Document*>(data);
    std::string place = document.path + ", line " +
                        std::to_string(document.LineOf(finding->map, finding->object, finding->rule)) + ": " +
                        finding->map;
    if (*finding->object != '\0') place += std::string(", ") + finding->object;
    if (*finding->rule != '\0') place += std::string(" ") + finding->rule;
    std::fprintf(stderr, "%s%s\n    %s\n", finding->isError ? "" : "warning: ", place.c_str(), finding->reason);
    return 1;
}

int Build(const std::string& script, const std::string& document, const std::string& map, const std::string& folder) {
    if (!MakeTree(script, folder)) return Fail(script + " has errors.");

    const MapSourceHandle source = ImportMap(document.c_str());
    if (source == 0) return Fail(document + ": " + GetLastImportError() + ".");
    const std::string sourcePath = JoinPath(folder, map + ".qms");
    const bool saved = SaveMapFile(source, sourcePath.c_str(), kSourceInPlace) != 0;
    CloseMapFile(source);
    if (!saved) return Fail(sourcePath + " cannot be written.");

    Document texts = {document, ReadTextFile(document).value_or("")};
    SetAnalyzerCallback(PrintFinding, &texts);
    const std::string compiledPath = JoinPath(folder, map + ".qmc");
    const int32_t end =
        MapAnalyzeA(nullptr, sourcePath.c_str(), map.c_str(), 1, 0, kLinuxPlatform, compiledPath.c_str(), 0);
    if (end != kBuilt && end != kBuiltWithWarnings) return 1;
    std::printf("made %s\n", compiledPath.c_str());
    return 0;
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 5) return Fail(kUsage);
    const auto Path = [&](int i) { return AbsolutePath(arguments[i], CurrentFolder()); };
    const std::string map = arguments[3], folder = Path(4);
    const int status = Build(Path(1), Path(2), map, folder);
    if (status != 0) RemoveFile(JoinPath(folder, map + ".qmc"));  // an older one would pass for this one
    return status;
}
