/*
 * Fills one function table with the eight families, each of which adds its own entries to it.
 */
#include "engine/functions/families.h"

namespace weft::engine {

void AddFunctions(FunctionTable& table) {
    AddTextParts(table);
    AddTextEdits(table);
    AddTextForms(table);
    AddEncodings(table);
    AddNumberFunctions(table);
    AddHostNumbers(table);
    AddDateFunctions(table);
    AddObjectTexts(table);
}

}  // namespace weft::engine
