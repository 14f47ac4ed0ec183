/* The function JEXIT of rules: calls com.korvane.skyloom.vrx.vrxpi.MDispatchFunction, which finds the method. */
#pragma once

#include "formats/calls/exit_param.h"
#include "host/export.h"

/* lpv: four texts, the last two of which may be null. The answer is a block in lpDataFromApp. */
extern "C" WEFT_EXPORT void JExit(EXITPARAM* parameters);
