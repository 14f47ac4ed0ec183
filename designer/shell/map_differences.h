// The comparison of two map sources for programs without windows.
#pragma once

#include "host/export.h"

extern "C" {

/// Writes what differs into a report and answers 1; 0 when nothing does. `report` null: beside the first source, ending
/// in ".qmd". Also 1 when a source cannot be read or the report not be written: a notice tells why (host/notices.h).
WEFT_EXPORT int CheckAndWriteMapDifferences(const char16_t* first, const char16_t* second, const char16_t* report);

}  // extern "C"
