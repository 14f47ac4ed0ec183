#include "engine/rules/debugger.h"

#include <algorithm>
#include <string>
#include <utility>

#include "engine/engine.h"
#include "engine/rules/value_forms.h"
#include "formats/rule_code.h"

namespace weft::engine {
namespace {

constexpr int16_t kInsideRule = -1;  // an event that belongs to no breakpoint
constexpr uint16_t kRuleText = 0, kResult = 1;

class ResultViewer final : public ValueViewer {
  public:
    ResultViewer(Run& run, uint32_t rule, const Value& value) : run_(run), outer_(std::exchange(run.values, this)) {
        texts_[kRuleText] = DumpRule(run.map.file.Entry(Pool::Rules, rule), RuleForm::Compiled);
        texts_[kResult] = TextOf(run, value);
    }
    ~ResultViewer() override { run_.values = outer_; }

    bool Show(ObjectData& request) override {
        if (request.value > kResult) return false;
        const std::string& text = texts_[request.value];
        if (request.offset >= text.size()) return false;
        request.data = text.data() + request.offset;
        request.length = static_cast<uint32_t>(std::min<size_t>(request.length, text.size() - request.offset));
        return true;
    }

  private:
    Run& run_;
    ValueViewer* const outer_;
    std::string texts_[2];
};

}  // namespace

bool HasDebugger(Run& run) {
    const MapEnvironment& slots = run.environment.Slots();
    return slots.debugCall || slots.debugResult;
}

void TellDebuggerOfCall(Run& run) {
    const MapEnvironment& slots = run.environment.Slots();
    if (slots.debugCall) slots.debugCall(slots.user, kInsideRule, run.instance);
    run.Rethrow();
}

void TellDebuggerOfResult(Run& run, uint32_t rule, const Value& value) {
    const MapEnvironment& slots = run.environment.Slots();
    if (!slots.debugResult) return;
    const ResultViewer viewer(run, rule, value);
    slots.debugResult(slots.user, value.IsNone() ? 0 : kResult, kInsideRule, run.instance);
    run.Rethrow();
}

}  // namespace weft::engine
