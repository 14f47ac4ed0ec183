/* Whoever takes the numbered trace lines of the resource manager, of the shared resource table and of map runs. */
#pragma once

#include <stdint.h>

/* `number` has four digits: level (0 trace, 1 debug, 2 info, 3 warning, 4 error, 5 fatal), component (1 Launcher,
 * 3 resource manager, 5 connections) and two for the message. `instance` is the map instance, -1 for none; `module` and
 * `line` name the source. 1 when a line was written. */
typedef int32_t (*TraceCallback)(int32_t number, const char* text, int32_t instance, const char* module, int32_t line);
