// Analysing a tree: which checks run, and what their outcome means for the tree.

#include "design/treestore/analysis/checks.h"

using namespace weft::treestore;

namespace {

enum Message : uint32_t {
    kRulesAreWrong = 1103,
    kTitleRulesAreWrong = 1400,
};
constexpr uint16_t kRepairTasks = 8, kCheckTasks = 6;

/// The later checks rely on components and rules that hold.
void CheckComponentRules(Analysis& analysis) {
    const int32_t errorsBefore = analysis.Errors();
    ResolveComponents(analysis);
    ResolveRules(analysis);
    if (analysis.Errors() == errorsBefore) return;
    analysis.Announce(kTitleRulesAreWrong);
    analysis.Note(kRulesAreWrong, {});
    throw Analysis::Stopped{};
}

/// False when the caller stopped them, or a check found what makes the rest meaningless.
bool RunChecks(Analysis& analysis) {
    try {
        CheckTypes(analysis);
        CheckComponentRules(analysis);
        CheckRelations(analysis);
        CheckPartitions(analysis);
        CheckDistinction(analysis);
        return true;
    } catch (const Analysis::Stopped&) {
        return false;
    }
}

}  // namespace

extern "C" int ValidateTypeDB(TypeTreeHandle handle, AnalyzeCallback callback, uint32_t flags, void* callbackData) {
    return WithTree(handle, Access::Write, [&](Tree& tree) -> int {
        if (tree.isAnalyzing) return 0;
        Analysis analysis(tree, callback, callbackData, kCheckTasks);
        const bool isDone = RunChecks(analysis);
        analysis.Finish(!isDone);
        const bool isClean = analysis.Errors() == 0;
        if (!isClean) {
            tree.analyzed = false;
        } else if (isDone && (flags & kAnalyzeCheck) != 0) {
            tree.analyzed = true;
        }
        return isClean;
    });
}
