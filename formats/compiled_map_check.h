// The checks that make a loaded map safe to use without looking: every id, number and offset in it leads somewhere, and
// every chain ends.

#pragma once

#include <string>
#include <vector>

#include "formats/compiled_map_reader.h"

namespace weft {

class CompiledMapCheck {
  public:
    explicit CompiledMapCheck(const CompiledMap& map) : map_(map) {}

    /// What is wrong, for people; empty when nothing is.
    std::string Run();

  private:
    struct Fault {
        std::string what;
    };

    void CheckSettings();
    void CheckTypes();
    void CheckFamily();
    void CheckGroup(const TypeRecord& type);
    void CheckItem(const TypeRecord& type);
    void CheckRestrictions(const TypeRecord& type);
    void CheckPresentation(const ItemFields& item);
    void CheckComponents();
    void CheckCards();
    void CheckMaps();
    void CheckAudits();

    void CheckRule(uint32_t id);
    void CheckRuleRecord(const RuleRecord& record, bool ofMap);
    void CheckSteps(const std::vector<ObjectStep>& steps, bool fromCard);

    void CheckItemPrograms();
    void CheckOperand(ItemOperand operand, uint32_t value);

    /// Names what is looked at, for the message.
    void At(const char* kind, size_t number) {
        kind_ = kind;
        number_ = number;
    }
    void Require(bool right, const char* what) const {
        if (!right) Fail(what);
    }
    [[noreturn]] void Fail(const char* what) const;

    void RequireType(size_t type, const char* what) const { Require(type < map_.types_.size(), what); }
    void RequireType(TypeId type, const char* what) const { RequireType(static_cast<size_t>(type), what); }
    void RequireEntry(Pool pool, uint32_t id, const char* what) const {
        Require(id == 0 || map_.Entry(pool, id).data() != nullptr, what);
    }
    void RequireSyntax(Flags<SyntaxFlag> flags, uint16_t value, uint16_t standIn, const char* what) const;

    const CompiledMap& map_;
    const char* kind_ = "map";
    size_t number_ = 0;
    std::vector<bool> checkedRules_;
};

}  // namespace weft
