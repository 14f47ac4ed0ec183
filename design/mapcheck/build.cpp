// Builds: an analysis, and when it finds no error, the compiler.

#include <new>

#include "design/compiler/compiler.h"
#include "design/mapcheck/map_analysis.h"
#include "design/mapcheck/mapcheck.h"
#include "host/files.h"
#include "host/notices.h"

namespace weft::mapcheck {
namespace {

using compiler::MapSourceAt;
using compiler::Owned;

// One callback with its data for the whole program: each Build tells its progress and findings
// through it, whichever entry point started the build.
struct Listener {
    AnalyzerCallback callback = nullptr;
    void* data = nullptr;
};
Listener listener;

// The entry points bring their arguments down to this, so Build need not know which was called.
// The source handle is borrowed: Build neither opens nor closes it.
struct BuildOrder {
    MapSourceAt source;
    std::u16string map;
    std::u16string output;  ///< empty: named after the map
    uint32_t platform = 0;
    bool listsRules = false, suppressesWarnings = false, sumsUp = false;
};

// The text's number is 7000 plus the status, so status 22 has text 7022.
std::u16string CompilerText(int status) {
    return Text(std::to_string(static_cast<uint16_t>(Message::Compiler) + status));
}

class Build {
  public:
    // `order_` is declared before `findings_` and so is set first. The flag must be read from the
    // member, as the parameter has been moved from by then.
    explicit Build(BuildOrder order) : order_(std::move(order)), findings_(order_.suppressesWarnings) {}

    // The analysis comes first, and an error in it ends the build before anything is compiled or
    // exported. The result is the BuildEnd that was handed to WriteReport.
    int32_t Run() {
        // Must precede the report path, which is made from the map's name. With a refused name
        // `reportPath_` stays empty and WriteReport writes no file.
        if (!compiler::IsFileName(order_.map)) return Fail(kCompileNoMap, order_.map);
        // The report lies beside the source: map Load of a source in folder maps gives
        // maps/Load.qme.
        reportPath_ =
            JoinPath(ToUtf8(SplitPath(std::u16string_view(order_.source.path)).folder), ToUtf8(order_.map) + ".qme");
        // What an earlier build found must not be taken for this one's.
        File(reportPath_, FileMode::Create);
        // Tested after the old report is emptied, so that this failure has a file to be written
        // to.
        if (order_.source.handle == 0) return Fail(kCompileNoMapSource, order_.source.path);
        try {
            Analyze();
            if (findings_.Errors() != 0) return WriteReport(kBuildFailed);
            // An export takes the place of the local compiler, which is then not called.
            if (export_) return SendOut();
            return Compile();
        } catch (const compiler::CompileError& error) {
            return Fail(error.status, error.object);  // the types do not fit a compiled map
        } catch (const Cancelled&) {
            // Added without Tell: the listener, whose answer may have been the cancel, is not
            // called again.
            findings_.Add({.message = Message::AbortedByUser,
                           .text = Text(Message::AbortedByUser),
                           .map = order_.map,
                           .reason = Text("Cancelled")});
            return WriteReport(kBuildCancelled);
        }
    }

  private:
    void Analyze() {
        compiler::WithPools([this](const compiler::PoolExponents& exponents) {
            // Each call of this function starts from nothing, so findings of an earlier call are
            // neither kept nor counted twice.
            findings_.Clear();
            MapTable maps(order_.source);
            // Without a finding, Tell returns true or throws Cancelled, so there is no result to
            // look at here.
            const ProgressHook progress = [this](const std::u16string& map) { Tell(map, nullptr); };
            MapAnalysis analysis(maps, findings_, progress, order_.platform, exponents);
            analysis.Run(order_.map);
            export_ = analysis.ToExport();
        });
        // Findings are told only now that the analysis is over, so the counts passed along with
        // each are already its final ones.
        for (const Finding& finding : findings_.All()) {
            if (!Tell(finding.map, &finding)) throw Cancelled{};
        }
    }

    int32_t Compile() {
        constexpr uint32_t kObjectSize = 5000;
        // Map Load without an output name gives Load.qmc.
        const std::u16string output = order_.output.empty() ? order_.map + u".qmc" : order_.output;
        // Zero-filled, so that an untouched buffer reads as an empty object. Fail needs that to
        // tell a cancel from an error.
        std::u16string object(kObjectSize, u'\0');
        const uint16_t status = CompileMap(order_.source.path.c_str(), order_.map.c_str(), output.c_str(), nullptr,
                                           object.data(), order_.platform, kObjectSize, order_.listsRules);
        // Fail may throw Cancelled here; Run catches it, since Compile is called inside its try
        // block.
        if (status != kCompiled) return Fail(status, TextView(object.c_str()));
        return WriteReport(findings_.Warnings() != 0 ? kBuiltWithWarnings : kBuilt);
    }

    /// The appliance compiles the map itself.
    int32_t SendOut() {
        const bool isWhole = Export(*export_, [this](Finding finding) {
            finding.map = order_.map;
            findings_.Add(std::move(finding));
            Tell(order_.map, &findings_.All().back());
        });
        // Run has already ruled out errors of the analysis, so the end rests on what Export
        // returned.
        return WriteReport(isWhole ? kBuilt : kBuildFailed);
    }

    // Takes a status of the compiler, also for what Run refuses by itself, so both kinds of
    // failure get their words from the same texts.
    int32_t Fail(int status, std::u16string_view object) {
        constexpr int kBadAudit = 22;  // a text, but no status of its own
        // A cancel status that comes with an object is an error and becomes 22. This must stand
        // before the next test, which throws for a cancel without an object.
        if (status == kCompileCancelled && !object.empty()) status = kBadAudit;
        if (status == kCompileCancelled) throw Cancelled{};
        std::u16string text = CompilerText(status);
        // What follows the first line break, less its leading tabs: "A\n\tB" gives "B". Without a
        // break, find gives npos, npos + 1 wraps to 0, and the whole text is the reason.
        std::u16string reason = text.substr(text.find(u'\n') + 1);
        reason.erase(0, reason.find_first_not_of(u'\t'));
        findings_.Add({.message = Message::Compiler,
                       .text = text + u"\r\n\t" + std::u16string(object),
                       .map = order_.map,
                       .reason = reason + u" " + std::u16string(object)});
        // A Compiler finding counts as an error, so Add keeps it even when warnings are
        // suppressed, and back() is the one just added. The answer does not matter, as the build
        // has failed anyway.
        Tell(order_.map, &findings_.All().back());
        return WriteReport(kBuildFailed);
    }

    // A failed build always gets the line with both counts, a built one only when `sumsUp` is set,
    // and a cancelled one none. `end` is handed back so that callers can return it at once.
    int32_t WriteReport(BuildEnd end) {
        std::string report = findings_.Report();
        if (end == kBuilt && order_.sumsUp) {
            report += ToUtf8(FormatTemplate(Text("6091"), findings_.Errors()));
        } else if (end == kBuildFailed || (end == kBuiltWithWarnings && order_.sumsUp)) {
            report += ToUtf8(FormatTemplate(Text("6090"), findings_.Errors(), findings_.Warnings()));
        }
        if (!reportPath_.empty()) File(reportPath_, FileMode::Create).Write(report);
        return end;
    }

    /// Without a finding it is the progress that is told. False when the listener cancels at a finding.
    bool Tell(const std::u16string& map, const Finding* finding) const {
        // Pump is asked even when there is no listener, so a build without one can still be
        // cancelled. At a finding it is not asked.
        if (!finding && !Pump()) throw Cancelled{};
        if (!listener.callback) return true;
        const std::string mapName = ToUtf8(map), step = ToUtf8(FormatTemplate(Text("6008"), map));
        // The record points into strings of this call, so a listener that wants to keep a text
        // must copy it before it returns.
        AnalyzerProgress progress = {mapName.c_str(), step.c_str(), findings_.Errors(), findings_.Warnings(), nullptr};
        if (!finding) {
            if (listener.callback(&progress, listener.data) == 0) throw Cancelled{};
            return true;
        }
        const std::string number = ToUtf8(finding->Number()), object = ToUtf8(finding->object),
                          rule = ToUtf8(finding->rule), name = ToUtf8(finding->name), reason = ToUtf8(finding->reason),
                          text = ToUtf8(finding->text);
        // Filled by position: the order here must stay that of the fields of AnalyzerFinding.
        const AnalyzerFinding record = {number.c_str(),
                                        finding->IsError(),
                                        finding->follows,
                                        mapName.c_str(),
                                        object.c_str(),
                                        rule.c_str(),
                                        static_cast<uint32_t>(finding->passage.at),
                                        static_cast<uint32_t>(finding->passage.length),
                                        name.c_str(),
                                        reason.c_str(),
                                        text.c_str()};
        progress.finding = &record;
        // Returned, not thrown, so that the caller decides: Analyze makes a cancel of it, while
        // Fail goes on to its report.
        return listener.callback(&progress, listener.data) != 0;
    }

    const BuildOrder order_;
    Findings findings_;
    std::string reportPath_;
    std::optional<ApplianceExport> export_;
};

/// False when the person does not want to build over type trees that have errors.
bool MayUseTrees(const BuildOrder& order) {
    const uint16_t map = GetMapNumberEx(order.source.handle, order.map.c_str());
    std::u16string trees;
    for (const bool isInput : {true, false}) {
        // Cards are numbered from 1, and the first number for which there is no card ends the
        // loop.
        for (uint16_t i = 1;; ++i) {
            Owned<SourceCardEx> card;
            if (!(isInput ? GetInputCardEx : GetOutputCardEx)(order.source.handle, map, i, &card)) break;
            ResolveTreePaths(order.source.handle, map, &card);
            const TypeTreeHandle tree = card.lpszTreeName ? OpenTypeDBEx(card.lpszTreeName, kTreeRead) : 0;
            // The indent and the line break are part of what is searched for below, so a.mtt is
            // not taken as listed because data.mtt is.
            const std::u16string line = u"    " + std::u16string(TextView(card.lpszTreeName)) + u"\n";
            // A tree that several cards use is listed once. One that cannot be opened is not asked
            // about here.
            if (tree != 0 && !DBAnalyzedOK(tree) && FindFolded(trees, line) == trees.npos) trees += line;
            CloseTypeDB(tree);
        }
    }
    return trees.empty() || Ask(ToUtf8(Text("6001")), ToUtf8(FormatTemplate(Text("6015"), trees)), false);
}

// Asks only when there is a window to ask in and a source to read cards from; a handle of 0 goes
// on to Build, which reports it. A refusal ends before Build exists, so the report of an earlier
// build stays as it was.
int32_t RunBuild(void* window, BuildOrder order) {
    if (window && order.source.handle != 0 && !MayUseTrees(order)) return kBuildCancelled;
    return Build(std::move(order)).Run();
}

// Catches running out of memory, tells the person, and gives `otherwise` as the result.
template <class Function>
int32_t Guarded(int32_t otherwise, Function&& function) {
    try {
        return function();
    } catch (const std::bad_alloc&) {
        Notify("", ToUtf8(Text("5000")));
        return otherwise;
    }
}

}  // namespace
}  // namespace weft::mapcheck

using namespace weft;
using namespace weft::mapcheck;

extern "C" {

// Replaces callback and data together; a null callback ends the telling. `data` is handed back
// unchanged with each call.
void SetAnalyzerCallback(AnalyzerCallback callback, void* data) {
    listener = {callback, data};
}

int32_t MapAnalyze(void* window, const char16_t* sourcePath, const char16_t* mapName, int32_t closeWhenDone,
                   int32_t suppressWarnings, uint32_t platform, const char16_t* compiledPath, int32_t debuggerMode) {
    return Guarded(kBuildFailed, [&] {
        const std::u16string path(TextView(sourcePath));
        // Must outlive RunBuild, which works with its handle.
        const compiler::OpenSource source(path);
        return RunBuild(window, {.source = {source.Handle(), path},
                                 .map = std::u16string(TextView(mapName)),
                                 .output = std::u16string(TextView(compiledPath)),
                                 .platform = platform,
                                 .listsRules = debuggerMode != 0,
                                 .suppressesWarnings = suppressWarnings != 0,
                                 .sumsUp = closeWhenDone == 0});
    });
}

int32_t MapAnalyzeA(void* window, const char* sourcePath, const char* mapName, int32_t closeWhenDone,
                    int32_t suppressWarnings, uint32_t platform, const char* compiledPath, int32_t debuggerMode) {
    const auto wide = [](const char* text) { return ToUtf16(TextView(text)); };
    return Guarded(kBuildFailed, [&] {
        // The converted strings are temporaries that live until this whole call has returned, so
        // their c_str() pointers hold throughout the build.
        return MapAnalyze(window, wide(sourcePath).c_str(), wide(mapName).c_str(), closeWhenDone, suppressWarnings,
                          platform, wide(compiledPath).c_str(), debuggerMode);
    });
}

int32_t MultiMapAnalyze(void* window, BuildRequest* requests, int32_t count, int32_t closeWhenDone,
                        int32_t suppressWarnings) {
    // Just the low 16 bits of `count` are used: 3 gives three builds, 65536 none. Null `requests`
    // gives none either.
    for (int32_t i = 0; requests && i < static_cast<uint16_t>(count); ++i) {
        BuildRequest& request = requests[i];
        // Each has its own end: one that is declined, cancelled or too large does not keep the others from being built.
        request.wRet = static_cast<int16_t>(Guarded(kBuildFailed, [&] {
            const std::u16string path(TextView(request.pMapFile, std::size(request.pMapFile)));
            // A request without a handle has its source opened for its own build and released
            // afterwards. A handle that the caller gave stays the caller's.
            const auto own = request.hmsf == 0 ? std::make_unique<compiler::OpenSource>(path) : nullptr;
            return RunBuild(window, {.source = {own ? own->Handle() : request.hmsf, path},
                                     .map = std::u16string(TextView(request.pMapName, std::size(request.pMapName))),
                                     .output = std::u16string(TextView(request.pCompMap, std::size(request.pCompMap))),
                                     .platform = request.nPlatform,
                                     .listsRules = request.bDebuggerMode != 0,
                                     .suppressesWarnings = suppressWarnings != 0,
                                     .sumsUp = closeWhenDone == 0});
        }));
    }
    // Says nothing about how the builds went; that is in the `wRet` of each request.
    return 1;
}

int32_t MultiMapAnalyzeA(void* window, BuildRequestA* requests, int32_t count, int32_t closeWhenDone,
                         int32_t suppressWarnings, void*, void*) {
    // The result is 0 when memory runs out while the requests are converted; a build that runs out
    // of it is caught further in and gets its own `wRet`.
    return Guarded(0, [&] {
        const size_t size = requests ? static_cast<uint16_t>(count) : 0;
        std::vector<BuildRequest> wide(size);
        for (size_t i = 0; i < size; ++i) {
            const BuildRequestA& from = requests[i];
            BuildRequest& to = wide[i];
            to.hmsf = from.hmsf;
            to.nPlatform = from.nPlatform;
            to.bDebuggerMode = from.bDebuggerMode;
            to.wRet = from.wRet;
            // Takes the fields by reference, so that they stay arrays and std::size can give their
            // room.
            const auto copy = [](auto& target, const auto& text) {
                CopyText(target, std::size(target), ToUtf16(TextView(text, std::size(text))));
            };
            copy(to.pMapFile, from.pMapFile);
            copy(to.pMapName, from.pMapName);
            // Without a source path the output name is left empty, and Compile then names the
            // output after the map.
            if (from.pMapFile[0] != '\0') copy(to.pCompMap, from.pCompMap);
        }
        const int32_t result =
            MultiMapAnalyze(window, wide.data(), static_cast<int32_t>(size), closeWhenDone, suppressWarnings);
        // The builds ran on copies, so their ends must be carried back; the other fields stay as
        // the caller set them.
        for (size_t i = 0; i < size; ++i) requests[i].wRet = wide[i].wRet;
        return result;
    });
}

}  // extern "C"
