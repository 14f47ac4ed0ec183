// The functions of the rule language by their opcodes. Rules find their functions when the map is loaded.
//
// engine/rules has the operators, conditions, IF and its like, series, searches, external calls, and what asks about
// objects and the run: CHOOSE, CLONE, GETANDSET, REVERSEBYTE, SETON, SETOFF, ECHOIN, HANDLEIN, GETFILENAME and its
// sisters, LASTERRORCODE, LASTERRORMSG, DEFAULT, REFORMAT, ABS.
//
// engine/functions has everything that makes a text, a number or a date of its arguments. Each family gives its rows:
//
//     constexpr FunctionEntry kFunctions[] = {{Opcode::UpperCase, UpperCase}, ...};
//     void AddTextFunctions(FunctionTable& table) { table.Add(kFunctions); }

#pragma once

#include <array>
#include <span>

#include "engine/rules/call.h"

namespace weft::engine {

using Function = Value (*)(Call& call);

struct FunctionEntry {
    Opcode code;
    Function function;
};

class FunctionTable {
  public:
    void Add(std::span<const FunctionEntry> entries) {
        for (const FunctionEntry& entry : entries) Of(static_cast<uint16_t>(entry.code)) = entry.function;
    }
    /// Null for what is no function, or none that this system has.
    Function Find(uint16_t opcode) const { return FindOpcode(opcode) ? functions_[opcode - kFirstOpcode] : nullptr; }

  private:
    Function& Of(uint16_t opcode) { return functions_[opcode - kFirstOpcode]; }

    std::array<Function, kLastOpcode - kFirstOpcode + 1> functions_{};
};

/// Defined by engine/functions: adds all its families.
void AddFunctions(FunctionTable& table);
void AddRuleFunctions(FunctionTable& table);

}  // namespace weft::engine
