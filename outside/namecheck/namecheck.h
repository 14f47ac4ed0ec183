// Checks of type names, component names and reserved words: IsTypeName, IsReservedWord, IsComponentName and their forms
// for UTF-8. They are the rule parser's own, so that a name that passes also works in rules. Link ruleparse.
#pragma once

#include "design/ruleparse/ruleparse.h"
