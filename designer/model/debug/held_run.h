// Where a debugged run is held, and how long. The thread of the run tells what its rules do and waits in there; the
// window's thread lets it go on.
#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <vector>

#include "designer/model/debug/break_point_stack.h"
#include "designer/model/debug/debugged_rule.h"
#include "formats/calls/debug_session.h"

namespace weft::designer {

class HeldRun {
  public:
    struct Hearer {  ///< called on the run's thread
        std::function<void(const std::vector<BPStackEntry>& rules, bool isBreakpoint)> held;
        /// Once a map: a breakpoint that cannot hold, as its rule was changed since the build.
        std::function<void(const DebugStop&)> misfit;
    };
    explicit HeldRun(Hearer hearer) : hearer_(std::move(hearer)) {}

    // On the window's thread.

    void SetBreakpoints(const QList<DebugStop>&);
    /// The person may edit all the time: breakpoints then have the new names.
    void Follow(const SourceChanges&);
    void Release(DebugStep);  ///< when it is held
    void Stop();              ///< releases it, too
    bool IsStopped() const { return isStopped_; }
    /// Called once by Stop, which may not wait; empty: no longer.
    void WhenStopped(std::function<void()>);

    // On the thread of the run.

    /// A map begins. Rules that are not listed have no text in the source: the run is never held there.
    void Begin(const DebuggedRules&);
    void RuleBegins(BPStackEntry);
    /// For a peer that knows the breakpoints itself.
    void RuleBegins(BPStackEntry, bool isBreakpoint);
    void ExpressionBegins(int place);
    void ExpressionEnds(const ShownValue&);
    void RuleEnds(const ShownValue&);
    DebugStep Step();      ///< what the person wants now
    int CodeSize() const;  ///< of the innermost rule

  private:
    struct Rule {
        DebuggedRule rule;
        int hits = 0;
        std::optional<bool> fits;  ///< whether the compiled rule can be that of the text
    };
    Rule* Find(const BPStackEntry&);
    bool IsBreakpoint(const BPStackEntry&);
    void Consider(std::optional<DebugEvent>, bool isBreakpoint = false);

    const Hearer hearer_;
    std::atomic<bool> isStopped_ = false;

    std::mutex lock_;  ///< for these
    std::condition_variable released_;
    bool isHeld_ = false;
    DebugStep step_ = DebugStep::Go;
    QList<DebugStop> breakpoints_;
    QList<SourceChanges> changes_;  ///< since the run began
    std::function<void()> whenStopped_;

    // Of the run's thread alone.
    CBreakPointStack stack_;
    size_t depth_ = 0;                                     ///< of the stack when the run was held last
    std::map<std::tuple<QString, int, int>, Rule> rules_;  ///< the names of their objects under the lock
};

/// What the engine calls in a run of this process.
class DebugHooks {
  public:
    /// Values are shown up to this many bytes.
    DebugHooks(HeldRun&, int shownBytes);
    DebugHooks(const DebugHooks&) = delete;
    DebugHooks& operator=(const DebugHooks&) = delete;
    DebugSession* Session() { return &session_; }

  private:
    void RuleBegins(InstanceContext*);
    void ExpressionBegins(InstanceContext*);
    ShownValue Show(InstanceContext*, uint16_t value) const;

    HeldRun& run_;
    const uint32_t shownBytes_;
    std::vector<const uint8_t*> codes_;  ///< of the rules that are being evaluated
    DebugSession session_{};
};

}  // namespace weft::designer
