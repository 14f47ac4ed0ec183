// Rules tried on cards whose content the test writes down:
//
//     Bench bench;
//     bench.In("Order{Id=A1 Line{Code=x Qty=3} Line{Code=y Qty=4}} Order{Id=A2}");
//     EXPECT_EQ(bench.All("Id:Order:Src"), "A1 A2");
//     EXPECT_EQ(bench.Value("SUM(Qty:Line:Order:Src)"), "7");
//
// An object is its type's name with "{parts}" or "=value"; the card's own object is left out. "!" in front makes it
// invalid, "-" leaves it out of the objects but not of the data. Items are separated by one comma in the data. A value
// ends before a blank or brace; _ stands for a blank, and %XX for a byte.

#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/rules/rules.h"
#include "tests/support/map_builder.h"
#include "tests/support/memory_environment.h"
#include "tests/support/rule_text.h"

namespace weft::engine::test {

class Bench {
  public:
    Bench();

    /// The content of the input cards "Src" (a File), "Other" (likewise), and of the output card "Out".
    void In(std::string_view objects) { inputs_[0] = objects; }
    void Other(std::string_view objects) { inputs_[1] = objects; }
    void Out(std::string_view objects) { inputs_[2] = objects; }

    /// The first combination's value as text; "NONE" without one.
    std::string Value(std::string_view rule);
    /// The values of all combinations, separated by blanks.
    std::string All(std::string_view rule);
    /// Whether the condition holds.
    bool Holds(std::string_view condition) { return Value("IF(" + std::string(condition) + ", \"yes\")") == "yes"; }
    /// A component rule of `component`, the last one of its kind that Src has in the last object of `group`.
    bool ComponentHolds(std::string_view group, std::string_view component, std::string_view rule);
    std::string errorText;  ///< what the last failed component rule said about its object

    /// How the rule's evaluation ends.
    weft::RunCode CodeOf(std::string_view rule);

    weft::test::MapBuilder map;
    weft::test::RuleNames names;
    weft::test::MemoryEnvironment files;
    RunSettings settings;
    ExitHook hook = nullptr;
    MessageCallback callback = nullptr;
    CalledMapBuilder builder = nullptr;

    /// A started run over the cards, with one rule.
    struct Trial {
        std::unique_ptr<LoadedMap> map;
        std::unique_ptr<Run> run;
        uint32_t rule = 0;
    };
    Trial Start(const std::vector<uint8_t>& rule, TypeId componentRuleOf = kNoType);

    TypeId Type(const std::string& name) const { return TypeId{names.types.at(name)}; }

  private:
    std::vector<std::string> Results(std::string_view rule, size_t most = SIZE_MAX);
    TypeId AddItem(const std::string& name, ItemFormat format, std::initializer_list<ItemFlag> flags = {});
    TypeId AddGroup(const std::string& name, const std::vector<std::pair<TypeId, int32_t>>& components);
    void AddCards();

    std::string inputs_[3];
};

struct Case {
    const char* rule;
    const char* values;
};
/// Compares All of each rule with what is expected.
void Check(Bench& bench, std::initializer_list<Case> cases);

/// What a result is as text: a call is shown as the map's arguments, "F(Order Text)".
std::string Show(Run& run, const RuleResult& result);

}  // namespace weft::engine::test
