// What the platform API calls in libraries that stand above it, found by name when it is needed.
//
// Each library is looked for by itself: a map whose cards are files needs no resource manager. A library that is
// missing, or one of its functions, throws QPI_LIBRARY_LOAD_FAILED; the next call looks again.
#pragma once

#include <cstdint>

#include "engine/engine.h"
#include "maprun/maprun.h"
#include "platform/objects.h"

namespace weft::platform {

struct RunLibrary {
    decltype(&::LoadMapSet) LoadMapSet;
    decltype(&::FreeMapSet) FreeMapSet;
    decltype(&::MapSetCardCharset) MapSetCardCharset;
    decltype(&::LoadMapInstance) LoadMapInstance;
    decltype(&::LoadMapInstanceEx) LoadMapInstanceEx;
    decltype(&::FreeMapInstance) FreeMapInstance;
    decltype(&::RunMapInstance) RunMapInstance;
    decltype(&::DebugMapInstance) DebugMapInstance;
    decltype(&::FreeEchoData) FreeEchoData;
    decltype(&::InitPAPI) InitPAPI;
    decltype(&::ExitPAPI) ExitPAPI;
    decltype(&::RefreshResourceNames) RefreshResourceNames;
};
const RunLibrary& TheRunLibrary();

struct ResourceManager {
    void* (*InitTable)(const char* settings, void* trace);
    void (*DestroyTable)(void* table);
    /// 0, or a result code and no adapter.
    int (*RMCreateAdapterObject)(QPIOBJ* card, int adapterId, QPIOBJ** adapter);
    /// QPI_ILLEGAL_CALL while the adapter is in use, and it lives on; with `force`, as the resource manager's own.
    int (*RMDestroyAdapterObject)(QPIOBJ* adapter, int force);
};
const ResourceManager& TheResourceManager();
/// Open from the first adapter that a client looks at until its last one ends, so that this works before any map runs.
void HoldResources();
void LetResourcesGo();

struct EngineLibrary {
    decltype(&::GetData) GetData;
    decltype(&::GetDebugPosition) GetDebugPosition;
};
const EngineLibrary& TheEngine();

}  // namespace weft::platform
