// buildmap SCRIPT MAPS MAP FOLDER
//
// Makes a compiled map from text: the type trees of a script (.qts), the maps of an XML document, and the name of the
// map that is to run. The result, FOLDER/MAP.qmc, is what lumo runs.

#include <algorithm>
#include <cstdio>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "design/mapcheck/mapcheck.h"
#include "design/mapintake/mapintake.h"
#include "design/sourcestore/sourcestore.h"
#include "design/treesmith/treesmith.h"
#include "examples/buildmap/reader_warnings.h"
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

/// What helps with some messages of the type-tree maker.
std::string HintsFor(const std::string& messages) {
    std::string hints;
    if (messages.starts_with("Invalid Type Tree Maker script!")) hints = "Its first line must be <PI>UTF-8,ANALYZE\n";
    bool hasDate = false, hasNumber = false;
    constexpr std::string_view kPattern = ": '{";
    for (size_t at = 0; (at = messages.find(kPattern, at)) != messages.npos; ++at) {
        const bool isNumber = messages.substr(at, messages.find('\n', at) - at).find('#') != messages.npos;
        (isNumber ? hasNumber : hasDate) = true;
    }
    if (hasDate) hints += "Dates and times are written as in {CCYY-MM-DD} and {HH24:MM:SS}.\n";
    if (hasNumber) hints += "Numbers are written as in {####}, {####V2} and {####'.'2##2}.\n";
    return hints;
}

/// `warnings`: what is to be said when the maps are known, too.
bool MakeTree(const std::string& script, const std::string& treePath, std::string& warnings) {
    char tree[4096] = {};
    CopyText(tree, sizeof tree, treePath);
    std::string messages;
    SetTreeMakerCallback(
        [](const TreeMakerProgress* progress, void* user) {
            if (progress->message) *static_cast<std::string*>(user) += progress->message;
        },
        &messages);
    uint16_t errorCount = 0, warningCount = 0;
    std::string quoted = script;
    for (size_t at = 0; (at = quoted.find('\'', at)) != quoted.npos; at += 2) quoted.insert(at, 1, '\'');
    ImportMts(("'" + quoted + "' -a").c_str(), &errorCount, &warningCount, tree);
    if (errorCount != 0) std::fputs((messages + HintsFor(messages)).c_str(), stderr);
    if (warningCount != 0) warnings = messages;
    return errorCount == 0;
}

std::string Decoded(std::string text) {
    for (const auto& [entity, character] :
         {std::pair{"&lt;", '<'}, {"&gt;", '>'}, {"&quot;", '"'}, {"&apos;", '\''}, {"&amp;", '&'}}) {
        for (size_t at = 0; (at = text.find(entity, at)) != text.npos; ++at)
            text.replace(at, std::string_view(entity).size(), 1, character);
    }
    return text;
}

/// The lines of a document's maps, cards and rules.
class Document {
  public:
    explicit Document(const std::string& path) : path_(path) {
        const std::string text = ReadTextFile(path).value_or("");
        std::string map, object;
        bool isInput = false, isDatabase = false;
        size_t line = 1, objectLine = 1;
        for (size_t open = text.find('<'); open != text.npos;) {
            const size_t close = std::min(text.find('>', open), text.size() - 1);
            const size_t next = text.find('<', close);
            const std::string tag = text.substr(open, close - open);
            const std::string content = Decoded(text.substr(close + 1, next - close - 1));
            const auto valueOf = [&tag](std::string_view attribute) {
                const size_t at = tag.find(attribute);
                if (at == tag.npos) return std::string();
                const size_t value = at + attribute.size();
                return Decoded(tag.substr(value, tag.find('"', value) - value));
            };
            if (tag.starts_with("<Map ")) lines_.emplace(Key(map = valueOf(" name=\""), "", ""), line);
            if (const std::string card = valueOf(" cardname=\""); !card.empty())
                lines_.emplace(Key(map, card, ""), line);
            if (tag.starts_with("<CodePageFallback ")) withFallback_.insert(map);
            if (tag == "<Input" || tag == "</Input") isInput = tag == "<Input";
            if (isInput && tag.starts_with("<Schema ")) read_.insert(valueOf(" type=\""));
            if (tag == "<objectset") lines_.emplace(Key(map, object = content, ""), objectLine = line);
            if (tag == "<objectrule") lines_.emplace(Key(map, object, content), objectLine);
            if (tag.starts_with("<DB_Source") || tag.starts_with("<DB_Target")) isDatabase = true;
            if (tag == "</DB_Source" || tag == "</DB_Target") isDatabase = false;
            if (FindFolded(content, "-PASSWORD ") != content.npos &&
                (isDatabase || FindFolded(content, "-DBTYPE ") != content.npos)) {
                passwords_.push_back(line);
            }
            line += static_cast<size_t>(std::count(&text[open], text.data() + std::min(next, text.size()), '\n'));
            open = next;
        }
    }

    const std::string& Path() const { return path_; }

    /// Where the map has this rule, else the object or the card of this name; else where the map itself begins.
    size_t LineOf(const std::string& map, const std::string& object, const std::string& rule) const {
        for (const std::string& key : {Key(map, object, rule), Key(map, object, ""), Key(map, "", "")}) {
            if (const auto found = lines_.find(key); found != lines_.end()) return found->second;
        }
        return 1;
    }

    /// Whether the map says what becomes of characters that an output's character set lacks.
    bool HasFallback(const std::string& map) const { return withFallback_.contains(map); }

    /// Lines of commands that tell a database's password.
    const std::vector<size_t>& Passwords() const { return passwords_; }

    /// The types of all input cards.
    const std::set<std::string>& ReadTypes() const { return read_; }

  private:
    static std::string Key(const std::string& map, const std::string& object, const std::string& rule) {
        return map + '\0' + object + '\0' + rule;
    }

    std::string path_;
    std::unordered_map<std::string, size_t> lines_;
    std::unordered_set<std::string> withFallback_;
    std::set<std::string> read_;
    std::vector<size_t> passwords_;
};

/// A finding as a person reads it: where it is, then why. What goes away with another one is left out.
int32_t PrintFinding(const AnalyzerProgress* progress, void* data) {
    const AnalyzerFinding* finding = progress->finding;
    if (!finding || finding->follows) return 1;
    const auto& document = *static_cast<const Document*>(data);
    std::string place = document.Path() + ", line " +
                        std::to_string(document.LineOf(finding->map, finding->object, finding->rule)) + ": " +
                        finding->map;
    if (*finding->object != '\0') place += std::string(", ") + finding->object;
    if (*finding->rule != '\0') place += std::string(" ") + finding->rule;
    std::fprintf(stderr, "%s%s\n    %s\n", finding->isError ? "" : "warning: ", place.c_str(), finding->reason);
    return 1;
}

/// Characters without a counterpart become substitutes: fields keep their width, and people see that something is
/// missing.
void SubstituteCharacters(MapSourceHandle source, const std::string& map) {
    const uint16_t number = GetMapNumber(source, map.c_str());
    EXEOPTS options{};
    if (number == 0 || GetExecOptions(source, number, &options) == 0) return;
    options.byCPSubstitute = 1;
    SetExecOptions(source, number, &options);
}

int Build(const std::string& script, const std::string& document, const std::string& map, const std::string& folder) {
    const std::string treePath = JoinPath(folder, std::string(SplitPath(script).base) + ".qtt");
    std::string warnings;
    if (!MakeTree(script, treePath, warnings)) return Fail(script + " has errors.");
    Document texts(document);
    if (!warnings.empty()) std::fputs(WithoutNeedlessWarnings(warnings, treePath, texts.ReadTypes()).c_str(), stderr);

    const MapSourceHandle source = ImportMap(document.c_str());
    if (source == 0) return Fail(document + ": " + GetLastImportError() + ".");
    if (!texts.HasFallback(map)) SubstituteCharacters(source, map);
    const std::string sourcePath = JoinPath(folder, map + ".qms");
    const bool saved = SaveMapFile(source, sourcePath.c_str(), kSourceInPlace) != 0;
    CloseMapFile(source);
    if (!saved) return Fail(sourcePath + " cannot be written.");

    SetAnalyzerCallback(PrintFinding, &texts);
    const std::string compiledPath = JoinPath(folder, map + ".qmc");
    const int32_t end =
        MapAnalyzeA(nullptr, sourcePath.c_str(), map.c_str(), 1, 0, kLinuxPlatform, compiledPath.c_str(), 0);
    if (end != kBuilt && end != kBuiltWithWarnings) return 1;
    for (const size_t line : texts.Passwords()) {
        std::fprintf(stderr,
                     "warning: %s, line %zu: the password stands readable in compiled maps\n"
                     "    A query file (.qdq) hides it; better still, the data source itself has it.\n",
                     document.c_str(), line);
    }
    std::printf("made %s\n", compiledPath.c_str());
    return 0;
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 5) return Fail(kUsage);
    const auto Path = [&](int i) { return AbsolutePath(arguments[i], CurrentFolder()); };
    const std::string map = arguments[3], folder = Path(4);
    const int status = Build(Path(1), Path(2), map, folder);
    // It may be running, and must not pass for the new one either.
    const std::string compiled = JoinPath(folder, map + ".qmc");
    if (status != 0 && FileExists(Exactly(compiled)))
        std::fprintf(stderr, "%s is still the old one.\n", compiled.c_str());
    return status;
}
