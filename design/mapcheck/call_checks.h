// Checks how maps call one another: what they are given, what comes back, and that none of them runs itself.

#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "design/compiler/model/compilation.h"
#include "design/mapcheck/findings.h"
#include "design/mapcheck/rule_types.h"

namespace weft::mapcheck {

struct RuleCall : MapCall {
    uint16_t caller, called;
    uint32_t order;  ///< of its findings
    std::u16string object, rule;
};

class CallChecks {
  public:
    using Reporter = std::function<void(uint16_t caller, Finding finding)>;

    CallChecks(const compiler::Compilation& compilation, const std::vector<RuleCall>& calls, Reporter report)
        : c_(compilation), calls_(calls), report_(std::move(report)) {}

    void Run() const;

  private:
    void Check(const RuleCall& call) const;
    void CheckArgument(const RuleCall& call, size_t index) const;
    void FindCircle() const;
    const std::u16string& NameOf(uint16_t map) const { return c_.maps[map].name; }

    const compiler::Compilation& c_;
    const std::vector<RuleCall>& calls_;
    Reporter report_;
};

}  // namespace weft::mapcheck
