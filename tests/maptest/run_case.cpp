#include "tests/maptest/run_case.h"

#include <algorithm>
#include <optional>

#include "design/compiler/compiler.h"
#include "design/mapcheck/mapcheck.h"
#include "design/sourcestore/sourcestore.h"
#include "design/treesmith/treesmith.h"
#include "host/files.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/texts.h"
#include "maprun/maprun.h"
#include "tests/maptest/options.h"

namespace weft::maptest {
namespace {

constexpr uint32_t kLinuxPlatform = 23;
constexpr size_t kShownBytes = 60;

/// Bytes as a case writes them.
std::string Escape(std::string_view bytes) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    std::string out;
    for (const char c : bytes) {
        const auto byte = static_cast<uint8_t>(c);
        if (c == '\n') {
            out += "\\n";
        } else if (c == '\r') {
            out += "\\r";
        } else if (c == '\t') {
            out += "\\t";
        } else if (c == '\\') {
            out += "\\\\";
        } else if (byte < ' ' || byte == 0x7F || (byte > 0x7F && !IsUtf8(bytes))) {
            out += {'\\', 'x', kDigits[byte >> 4], kDigits[byte & 15]};
        } else {
            out += c;
        }
    }
    return out;
}

/// Where two texts part, and what stands there.
std::string Difference(std::string_view wanted, std::string_view got) {
    size_t at = 0;
    while (at < wanted.size() && at < got.size() && wanted[at] == got[at]) ++at;
    const size_t lineStart = at == 0 ? 0 : wanted.rfind('\n', at - 1) + 1;
    const size_t from = std::max(lineStart, at > kShownBytes / 2 ? at - kShownBytes / 2 : 0);
    const auto show = [from](std::string_view text) {
        return text.size() <= from ? std::string("(ends here)") : Escape(text.substr(from, kShownBytes));
    };
    return "byte " + std::to_string(at) + " of " + std::to_string(got.size()) + " (expected " +
           std::to_string(wanted.size()) + ")\n  expected: " + show(wanted) + "\n  got:      " + show(got);
}

/// What the analyzer may refuse although it runs: parts without a rule, values of another kind that are turned into
/// what is wanted, functions of libraries that are not there; and all its warnings. Cases with `findings` list all that
/// it says of their maps.
constexpr std::string_view kRunAllTheSame[] = {"M104", "M120", "M130", "M2"};

class CaseRun {
  public:
    CaseRun(const Case& testCase, const std::string& folder, bool isTraced,
            const std::function<void(const std::string&)>& report)
        : case_(testCase), folder_(folder), isTraced_(isTraced), report_(report) {}

    void Run() {
        for (const TreeScript& tree : case_.trees) MakeTree(tree);
        if (!broken_ && !case_.maps.empty()) {
            MakeSource("case", case_.maps);
            for (const Step& step : case_.steps)
                if (!broken_) Do(step);
        }
        if (!broken_ && !isTraced_ && !case_.values.empty()) RunValues();
    }

  private:
    std::string InFolder(const std::string& name) const { return JoinPath(folder_, name); }
    void Report(int line, const std::string& text) { report_("line " + std::to_string(line) + ": " + text); }
    /// Nothing that follows can work.
    void Break(int line, const std::string& text) {
        Report(line, text);
        broken_ = true;
    }

    void MakeTree(const TreeScript& tree) {
        if (tree.isSchema) {
            WriteFileSafely(InFolder(tree.name + ".xsd"), tree.script);
            return;
        }
        const std::string script = InFolder(tree.name + ".qts");
        WriteFileSafely(script, tree.script);
        char treeFile[4096] = {};
        CopyText(treeFile, sizeof treeFile, InFolder(tree.name + ".qtt"));
        std::string messages;
        SetTreeMakerCallback(
            [](const TreeMakerProgress* progress, void* data) {
                if (progress->message) *static_cast<std::string*>(data) += progress->message;
            },
            &messages);
        uint16_t errors = 0, warnings = 0;
        ImportMts(("'" + script + "' -a").c_str(), &errors, &warnings, treeFile);
        SetTreeMakerCallback(nullptr, nullptr);
        if (errors != 0) Break(tree.line, "type tree " + tree.name + " has errors:\n" + messages);
    }

    bool IsCompiledAlone(const std::string& map) const {
        return std::ranges::any_of(
            case_.steps, [&map](const Step& step) { return step.kind == Step::Kind::Compile && step.text == map; });
    }

    /// All maps in one map source. Cards of maps that are run are files named after the card.
    void MakeSource(const std::string& name, const std::vector<MapText>& maps) {
        const MapSourceHandle source = CreateMapFile(InFolder(name + ".qms").c_str());
        for (const MapText& text : maps) {
            const uint16_t map = CreateMap(source, text.name.c_str());
            if (map == 0) return Break(text.line, "no map can have this name, or there is one already");
            const bool hasFiles = &text == &maps.front() || IsCompiledAlone(text.name);
            for (const CardLine& line : text.cards) AddCard(source, map, line, hasFiles, text.line);
            for (const RuleLine& line : text.rules) {
                SourceRule rule{};
                std::string object = line.object, value = line.rule;
                rule.lpszLValue = object.data();
                rule.lpszRValue = value.data();
                if (CreateRule(source, map, &rule) == 0)
                    Break(text.line, "the rule for " + line.object + " is refused");
            }
            if (!text.options.empty()) SetOptions(source, map, text);
        }
        if (SaveMapFile(source, "", kSourceInPlace) == 0) Break(maps.front().line, "the map source cannot be saved");
        CloseMapFile(source);
    }

    void AddCard(MapSourceHandle source, uint16_t map, const CardLine& line, bool hasFile, int at) {
        std::string name = line.name, tree = line.tree, type = line.type, nameSpaces = line.nameSpaces;
        if (!tree.ends_with(".xsd")) tree += ".qtt";
        SourceCard card{};
        card.lpszName = name.data();
        card.lpszTreeName = tree.data();
        card.lpszTypeName = type.data();
        if (!nameSpaces.empty()) card.lpszXmlNameSpacePairs = nameSpaces.data();
        card.bIntegralMode = 1;
        card.wMapSuccessAction = 1;
        card.wScope = 1;
        if (hasFile) card.lpszFileName = name.data();
        const uint16_t number = line.input ? CreateInputCard(source, map, &card) : CreateOutputCard(source, map, &card);
        if (number == 0) Break(at, "card " + line.name + " is refused");
    }

    void SetOptions(MapSourceHandle source, uint16_t map, const MapText& text) {
        EXEOPTS options{};
        GetExecOptions(source, map, &options);
        for (const OptionLine& line : text.options)
            if (!SetOption(options, line.name, line.value))
                Break(line.line, "there is no option " + line.name + " with the value " + line.value);
        if (SetExecOptions(source, map, &options) == 0) Break(text.line, "the options are refused");
    }

    struct Compiled {
        uint16_t status;
        std::string object;
    };
    Compiled Compile(const std::string& source, const std::string& map) const {
        constexpr uint32_t kObjectSize = 2000;
        std::u16string object(kObjectSize, u'\0');
        const uint16_t status =
            CompileMap(ToUtf16(InFolder(source + ".qms")).c_str(), ToUtf16(map).c_str(),
                       ToUtf16(InFolder(map + ".qmc")).c_str(), nullptr, object.data(), kLinuxPlatform, kObjectSize, 0);
        return {status, ToUtf8(TextView(object.c_str()))};
    }

    /// Number, map, object and what is wrong, of each finding.
    std::vector<std::string> Analyze(const std::string& source, const std::string& map) const {
        std::vector<std::string> lines;
        const auto listen = [](const AnalyzerProgress* progress, void* data) -> int32_t {
            const AnalyzerFinding* finding = progress->finding;
            if (!finding) return 1;
            std::string line = finding->number;
            for (const char* part : {finding->map, finding->object, finding->name}) {
                if (*part != '\0') line += std::string(" ") + part;
            }
            static_cast<std::vector<std::string>*>(data)->push_back(line);
            return 1;
        };
        SetAnalyzerCallback(listen, &lines);
        MapAnalyzeA(nullptr, InFolder(source + ".qms").c_str(), map.c_str(), 1, 0, kLinuxPlatform,
                    InFolder("analyzed.qmc").c_str(), 0);
        SetAnalyzerCallback(nullptr, nullptr);
        return lines;
    }

    /// A map that compiles has no finding but those above; one that does not compile has one.
    void CheckFindings(int line, const std::string& source, const std::string& map, bool compiles,
                       std::string_view alsoKnown = "none") {
        const std::vector<std::string> findings = Analyze(source, map);
        if (!compiles && findings.empty()) Report(line, "the analyzer finds nothing wrong");
        for (const std::string& finding : findings) {
            const bool isKnown = finding.starts_with(alsoKnown) ||
                                 std::ranges::any_of(kRunAllTheSame, [&finding](std::string_view number) {
                                     return finding.starts_with(number);
                                 });
            if (compiles && !isKnown) Report(line, "the analyzer refuses what compiles: " + finding);
        }
    }

    /// The code that the run library reports for one command line, with its message.
    struct Outcome {
        int code;
        std::string message;
    };
    Outcome RunMapFile(const std::string& map, const std::string& options) const {
        std::string command = "'" + InFolder(map + ".qmc") + "' " + options;
        EXITPARAM parameters{};
        parameters.dwSize = EXITPARAM_SIZE;
        parameters.lpDataToApp = command.data();
        parameters.dwToLen = static_cast<uint32_t>(command.size() + 1);
        RunMap(&parameters);
        BlockFree(parameters.lpDataFromApp);
        return {parameters.nReturn, parameters.szErrMsg};
    }

    void Do(const Step& step) {
        const std::string& mainMap = case_.maps.front().name;
        switch (step.kind) {
            case Step::Kind::Data:
                if (WriteFileSafely(InFolder(step.card), step.text)) Break(step.line, "the data cannot be written");
                break;
            case Step::Kind::Run: {
                const Compiled compiled = Compile("case", mainMap);
                if (compiled.status != kCompiled)
                    return Break(step.line,
                                 "the compiler says " + std::to_string(compiled.status) + ": " + compiled.object);
                if (!isTraced_ && !std::exchange(isAnalyzed_, true)) CheckFindings(step.line, "case", mainMap, true);
                const bool addsTrace = isTraced_ && step.text.find("-T") == step.text.npos;
                outcome_ = RunMapFile(mainMap, addsTrace ? step.text + " -TIO" : step.text);
                CheckResult(step);
                break;
            }
            case Step::Kind::Compile: {
                const Compiled compiled = Compile("case", step.text);
                if (compiled.status != kCompiled)
                    Break(step.line, "the compiler says " + std::to_string(compiled.status) + ": " + compiled.object);
                break;
            }
            case Step::Kind::CompileFails: {
                const Compiled compiled = Compile("case", mainMap);
                if (compiled.status != step.number)
                    Report(step.line, "the compiler says " + std::to_string(compiled.status) + ", not " +
                                          std::to_string(step.number) + ": " + compiled.object);
                CheckFindings(step.line, "case", mainMap, false);
                break;
            }
            case Step::Kind::Findings: {
                isAnalyzed_ = true;
                const std::vector<std::string> findings = Analyze("case", mainMap);
                for (const std::string& line : step.lines) {
                    if (std::ranges::find(findings, line) == findings.end()) Report(step.line, "not found: " + line);
                }
                for (const std::string& line : findings) {
                    if (std::ranges::find(step.lines, line) == step.lines.end()) Report(step.line, "found: " + line);
                }
                break;
            }
            case Step::Kind::Result:
                break;  // looked at with the run
            case Step::Kind::Expect:
                CheckFile(step);
                break;
            case Step::Kind::Document:
                CheckDocument(step);
                break;
            case Step::Kind::Trace:
                CheckLines(step, mainMap + ".qtr");
                break;
            case Step::Kind::Audit:
                CheckLines(step, mainMap + ".log");
                break;
            case Step::Kind::XmlLog:
                CheckLines(step, mainMap + "_log.xml");
                break;
        }
    }

    /// A run without a result section must give 0.
    void CheckResult(const Step& run) {
        int line = run.line, wanted = 0;
        for (const Step* next = &run + 1; next != case_.steps.data() + case_.steps.size(); ++next) {
            if (next->kind == Step::Kind::Run) break;
            if (next->kind != Step::Kind::Result) continue;
            line = next->line;
            wanted = next->number;
        }
        if (outcome_.code != wanted)
            Report(line, "the run gave " + std::to_string(outcome_.code) + ", not " + std::to_string(wanted) + " (" +
                             outcome_.message + ")");
    }

    void CheckFile(const Step& step) {
        const std::optional<std::string> got = ReadTextFile(InFolder(step.card));
        if (!got) return Report(step.line, step.card + " does not exist");
        if (*got != step.text) Report(step.line, step.card + " differs at " + Difference(step.text, *got));
    }

    /// Another parser is the judge.
    void CheckDocument(const Step& step) {
        std::vector<std::string> command = {"xmllint", "--noout", "--nonet"};
        if (!step.text.empty()) command.insert(command.end(), {"--schema", InFolder(step.text + ".xsd")});
        command.push_back(InFolder(step.card));
        const std::optional<int> status = RunCommand(command);
        if (!status) return Report(step.line, "xmllint cannot be started");
        if (*status != 0) Report(step.line, "xmllint refuses " + step.card);
    }

    void CheckLines(const Step& step, const std::string& file) {
        const std::optional<std::string> text = ReadTextFile(InFolder(file));
        if (!text) return Report(step.line, file + " does not exist");
        for (const std::string& line : step.lines)
            if (text->find(line) == text->npos) Report(step.line, file + " does not contain: " + line);
    }

    void RunValues() {
        constexpr const char* kScript =
            "<PI>UTF-8,ANALYZE\n"
            "<NEWTREE>values.qtt,[<ROOT>Values,DEFAULT,DELETE,,,ASCENDING]\n"
            "<ITEM>Values,Text,,,,,NO,ASCENDING\n"
            "<CharTextWestern>[<SIZE>0,S],[<CHARSIZE>0,32000],[<Western>UTF-8]\n";
        const std::string tree = "values_of_rules";
        MakeTree({tree, kScript, case_.values.front().line});
        if (broken_) return;
        for (size_t i = 0; i < case_.values.size() && !broken_; ++i) {
            const ValueLine& value = case_.values[i];
            const std::string name = "Value" + std::to_string(i + 1);
            MakeSource(name,
                       {{name, {{false, name, tree, "Text Values", {}}}, {{name, "=" + value.rule}}, {}, value.line}});
            const Compiled compiled = Compile(name, name);
            if (compiled.status != kCompiled) {
                Report(value.line,
                       value.rule + ": the compiler says " + std::to_string(compiled.status) + ": " + compiled.object);
                continue;
            }
            CheckFindings(value.line, name, name, true, "M113");  // functions take values of other kinds, too
            const Outcome outcome = RunMapFile(name, "");
            const std::string got = ReadTextFile(InFolder(name)).value_or("");
            if (outcome.code != 0) {
                Report(value.line,
                       value.rule + ": the run gave " + std::to_string(outcome.code) + " (" + outcome.message + ")");
            } else if (got != value.expected) {
                Report(value.line, value.rule +
                                       "\n  expected: " + (value.expected.empty() ? "NONE" : Escape(value.expected)) +
                                       "\n  got:      " + (got.empty() ? "NONE" : Escape(got)));
            }
        }
    }

    const Case& case_;
    const std::string folder_;
    const bool isTraced_;
    const std::function<void(const std::string&)>& report_;
    bool broken_ = false;
    bool isAnalyzed_ = false;
    Outcome outcome_{};
};

}  // namespace

void RunCase(const Case& testCase, const std::string& folder, const std::function<void(const std::string&)>& report) {
    const std::string plain = JoinPath(folder, "plain"), traced = JoinPath(folder, "traced");
    CreateFolder(plain);
    CaseRun(testCase, plain, false, report).Run();
    if (testCase.steps.empty()) return;
    // With a trace the engine leaves all its short ways, and has to give the same.
    CreateFolder(traced);
    CaseRun(testCase, traced, true, [&](const std::string& text) { report("with a trace, " + text); }).Run();
}

}  // namespace weft::maptest
