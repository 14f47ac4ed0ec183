// Makes one rule of a compiled map ready (plan.h): records become nodes, paths become steps, and every step finds the
// series that moves it (step_owners.h).

#pragma once

#include <deque>
#include <map>
#include <optional>
#include <vector>

#include "engine/rules/plan.h"
#include "engine/rules/rule_parts.h"

namespace weft::engine {

class RuleCompiler {
  public:
    RuleCompiler(const LoadedMap& map, const TextState& texts, const FunctionTable& functions,
                 const ById<TypeId, TypeForm>& forms, std::deque<RuleLiteral>& literals, uint32_t& sites)
        : map_(map), texts_(texts), functions_(functions), forms_(forms), literals_(literals), sites_(sites) {}

    /// An id in Pool::Rules.
    Rule Compile(uint32_t id);

  private:
    /// Where an expression stands in its rule.
    struct Context {
        uint16_t series = 0;
        uint32_t branch = 0;      ///< RuleBranch
        bool isMember = false;    ///< NamedPath
        bool isSource = false;    ///< a function goes through all that this one selects, if it selects
        bool givesEach = false;   ///< what this selects is handed out one by one (RuleSeries)
        bool mayMiss = false;     ///< EITHER has something else when there is none
        bool mayBeNone = false;   ///< see RuleNode
        bool isAsked = false;     ///< a condition that ALL or OR ask of every member
        bool isArgument = false;  ///< of a map or an external function
        bool asksPresence = false;
        bool aboutErrors = false;
        int depth = 0;
        const RuleNode* first = nullptr;  ///< the operation whose first operand it is
    };
    struct Operand {
        RuleNode* node;
        Context context;
    };
    /// A step with all that tells it from others.
    struct StepKey {
        uint16_t parent = RuleStep::kNone;
        TypeId type{};
        Relation relation{};
        Pick pick = Pick::Every;
        uint16_t occurrence = 0;
        std::optional<CardId> card;  // of Relation::Card
        auto operator<=>(const StepKey&) const = default;
    };

    void Build(RuleReader& reader, RuleNode& node, Context context);
    void AddArguments(RuleReader arguments, RuleNode& node, const Context& context);
    void AddFunction(RuleNode& node, const Context& context);
    RuleNode* TakeNodes(size_t count);

    void SetNumber(RuleNode& node, Decimal value);
    void SetText(RuleNode& node, CharsetCode charset, ByteView coded);
    void SetSeries(RuleNode& node, ByteView data);

    void SetReference(RuleNode& node, const std::vector<ObjectStep>& path, const Context& context);
    void AddReference(RuleNode& node, uint16_t path, const Context& context);
    uint16_t AddStep(const StepKey& key);
    uint16_t AddRoot(std::optional<CardId> card);
    Relation RelationOf(TypeId type, TypeId around, TypeId beyond) const;
    bool MayRepeat(TypeId type, TypeId around, Relation relation) const;

    uint32_t OpenBranch(RuleNode& node, const Context& context);
    void DealOutSteps();
    void OrderSteps();
    void FindSums();

    const LoadedMap& map_;
    const TextState& texts_;
    const FunctionTable& functions_;
    const ById<TypeId, TypeForm>& forms_;
    std::deque<RuleLiteral>& literals_;
    uint32_t& sites_;

    Rule rule_;
    bool isComponentRule_ = false;
    std::vector<Operand> waiting_;  // for their part of the code: the next one last
    std::map<StepKey, uint16_t> known_;
    RuleParts parts_;
};

}  // namespace weft::engine
