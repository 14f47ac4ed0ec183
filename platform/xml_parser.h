// The XML parser library (Xerces-C) is started once for all libraries of a process, on whichever thread first needs it,
// and never ended: its own start is not safe on two threads.

#pragma once

#include "host/export.h"

extern "C" WEFT_EXPORT void StartXmlParser();
