// The families of functions in engine/functions.

#pragma once

#include "engine/rules/functions.h"

namespace weft::engine {

// AddFunctions calls each of these once with the same table, so a new family needs a declaration
// here and a call there.
void AddTextParts(FunctionTable& table);
void AddTextEdits(FunctionTable& table);
void AddTextForms(FunctionTable& table);
void AddEncodings(FunctionTable& table);
void AddNumberFunctions(FunctionTable& table);
void AddHostNumbers(FunctionTable& table);
void AddDateFunctions(FunctionTable& table);
void AddObjectTexts(FunctionTable& table);

}  // namespace weft::engine
