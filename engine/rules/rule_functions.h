// The families of functions in engine/rules.

#pragma once

#include "engine/rules/functions.h"

namespace weft::engine {

void AddOperators(FunctionTable& table);
void AddSelections(FunctionTable& table);
void AddAggregates(FunctionTable& table);
void AddSearches(FunctionTable& table);
void AddObjectFunctions(FunctionTable& table);
void AddRunFunctions(FunctionTable& table);
void AddExternalCalls(FunctionTable& table);

}  // namespace weft::engine
