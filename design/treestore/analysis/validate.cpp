// Analysing a tree: which checks run, and what their outcome means for the tree.

#include "design/treestore/analysis/checks.h"
#include "design/treestore/analysis/repair.h"
#include "design/treestore/entries/open_trees.h"
#include "design/treestore/schemas/schema_files.h"

using namespace weft::treestore;

namespace {

enum Message : uint32_t {
    kRulesAreWrong = 1103,
    kTitleRulesAreWrong = 1400,
    kTitleRecordsAreWrong = 1401,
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

void RunChecks(Analysis& analysis) {
    CheckTypes(analysis);
    CheckComponentRules(analysis);
    CheckRelations(analysis);
    CheckPartitions(analysis);
    CheckDistinction(analysis);
}

/// False when the caller stopped it, or a check found what makes the rest meaningless.
bool Run(Analysis& analysis, bool repairs, bool checks) {
    try {
        if (repairs) RepairTree(analysis);
        if (analysis.Errors() != 0) {
            analysis.Announce(kTitleRecordsAreWrong);
        } else if (checks) {
            RunChecks(analysis);
        }
        return true;
    } catch (const Analysis::Stopped&) {
        return false;
    }
}

uint16_t TaskCount(bool repairs, bool checks) {
    if (repairs == checks) return kRepairTasks + kCheckTasks;
    return repairs ? kRepairTasks : kCheckTasks;
}

}  // namespace

extern "C" int ValidateTypeDB(TypeTreeHandle handle, AnalyzeCallback callback, uint32_t flags, void* callbackData) {
    const std::shared_ptr<Tree> kept = KeepTree(handle);
    return WithTree(handle, Access::Write, [&](Tree& tree) -> int {
        if (IsSchemaItself(tree)) return 1;  // types of schemas follow rules of their own
        const bool repairs = (flags & kAnalyzeRepair) != 0, checks = (flags & kAnalyzeCheck) != 0;
        Analysis analysis(tree, callback, callbackData, TaskCount(repairs, checks));
        const bool isDone = Run(analysis, repairs, checks);
        analysis.Finish(!isDone);
        const bool isClean = analysis.Errors() == 0;
        if (!isClean) {
            tree.analyzed = false;
        } else if (isDone && checks) {
            tree.analyzed = true;
        }
        if (checks || analysis.HasFindings()) tree.MarkChanged();
        return isClean;
    });
}
