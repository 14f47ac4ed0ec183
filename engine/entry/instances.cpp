// Running maps.

#include "engine/entry/instances.h"

#include "engine/drive/run_driver.h"
#include "engine/drive/slices.h"
#include "engine/entry/guard.h"
#include "engine/exits/exit_call.h"
#include "engine/input/validator.h"
#include "engine/map/card_info.h"
#include "engine/output/builder.h"
#include "engine/rules/debugger.h"
#include "host/blocks.h"

namespace weft::engine {
namespace {

/// The profiler of the outermost profiled run on this thread: maps that its rules run are profiled with it.
thread_local Profiler* threadProfiler = nullptr;

/// What the caller gave for one run.
struct RunRequest {
    std::span<const CARDINFO> cards;
    const char* workPrefix;
    int32_t auditFile;
    MapEnvironment& environment;
    FailTextRecord* failText;
    const MapLoadSettings* settings;
};

/// Those of the run where it has some, else those of the load.
RunSettings SettingsOf(const RunRequest& request, const LoadedMap& map) {
    RunSettings settings = request.settings ? RunSettings(*request.settings) : map.settings;
    if (settings.trace.file.empty()) settings.trace.file = map.settings.trace.file;
    settings.workPrefix = request.workPrefix ? request.workPrefix : map.settings.workPrefix;
    settings.auditFile = request.auditFile;
    settings.auditLogOpen = request.auditFile >= 0;
    return settings;
}

class InUse {
  public:
    explicit InUse(Instance& instance) : instance_(instance), taken_(!instance.inUse.exchange(true)) {}
    ~InUse() {
        if (taken_) instance_.inUse = false;
    }
    InUse(const InUse&) = delete;
    InUse& operator=(const InUse&) = delete;
    bool Taken() const { return taken_; }

  private:
    Instance& instance_;
    const bool taken_;
};

/// Puts a value in its place for the length of a scope.
template <class T>
class Put {
  public:
    Put(T& place, T value) : place_(place), before_(std::exchange(place, value)) {}
    ~Put() { place_ = before_; }
    Put(const Put&) = delete;
    Put& operator=(const Put&) = delete;

  private:
    T& place_;
    T before_;
};

constexpr Stages kStages{ValidateInput, BuildOutput, WantsSlices, BuildInSlices};

RunCode DriveProfiled(Instance& instance, Run& run) {
    if (!threadProfiler && !run.settings.profile) return Drive(run, kStages);
    if (!threadProfiler && !instance.profiler) {
        instance.profiler = std::make_unique<Profiler>(*run.settings.profile, run.settings.workPrefix);
    }
    const Put<Profiler*> profiler(threadProfiler, threadProfiler ? threadProfiler : instance.profiler.get());
    const Profiler::RunScope scope(*threadProfiler, run.environment, run.map);
    run.profiler = threadProfiler;
    return Drive(run, kStages);
}

uint16_t RunOnce(Instance& instance, const RunRequest& request) {
    const InUse inUse(instance);
    if (!inUse.Taken()) return kMapMihInUse;
    if (!instance.services) instance.services = std::make_shared<Services>(instance.handle);
    instance.environment = &request.environment;
    instance.services->Table()->dwMap = reinterpret_cast<uintptr_t>(instance.map->handle);
    request.environment.serviceTable = instance.services->Table();

    const LoadedMap& map = instance.map->map;
    Run run(map, request.environment, SettingsOf(request, map), {instance.handle, instance.services});
    if (!run.pages.Layout().IsPossible()) return kMapPageSizeTooSmall;
    if (!ApplyOverrides(map.file, request.cards, run.sources)) return kMapBadCardNo;

    std::optional<Debugger> debugger;
    if (Debugger::IsWanted(request.environment)) {
        const CallerLock lock(&request.environment);
        run.debugger = &debugger.emplace(run, map.breakpoints);
    }

    run.kept = std::move(instance.kept);
    if (run.kept.plan != map.input) run.kept = {.plan = map.input};

    const Put<Run*> current(instance.run, &run);
    const RunCode code = DriveProfiled(instance, run);
    instance.kept = std::move(run.kept);
    if (code == kMapFailFunction && request.failText) {
        const std::string& text = run.FailText();
        request.failText->lpszText = static_cast<char*>(Block::CopyOf(text.c_str(), text.size() + 1).Release());
        request.failText->dwLength = static_cast<uint32_t>(text.size());
    }
    return code;
}

/// 1 when the debugger of the instance's run has an answer.
template <class Question>
int32_t AskDebugger(InstanceContext* handle, Question* question, bool (Debugger::*ask)(Question&)) {
    return Guarded(
        [&]() -> int32_t {
            const std::shared_ptr<Instance> instance = Instances().Find(handle);
            Debugger* debugger = instance && instance->run ? instance->run->debugger : nullptr;
            return question && debugger && (debugger->*ask)(*question);
        },
        [](RunCode) { return 0; });
}

void TellEnd(Instance& instance, MapEnvironment* environment) {
    if (instance.services) {
        instance.map->calledXmlExits = instance.map->calledXmlExits || instance.services->CalledXmlExits();
        instance.map->calledSchemaExits = instance.map->calledSchemaExits || instance.services->CalledSchemaExits();
        instance.services->NotifyExits(instance.map->map.hook, environment ? environment->user : nullptr);
    }
    if (!instance.profiler || !environment) return;
    const LoadedMap& map = instance.map->map;
    MAPSTATUS status{};
    instance.profiler->WriteReport(Environment(*environment), map.path, [&](const char* text) {
        return !map.callback || map.callback(environment->user, text, &status) != 0;
    });
    instance.profiler.reset();
}

}  // namespace

void EndInstance(Instance& instance, MapEnvironment* environment) {
    instance.isFreed = true;
    {
        const InUse last(instance);
        if (!last.Taken() || std::exchange(instance.hasEnded, true)) return;
        TellEnd(instance, environment);
    }
    OpenMap& open = *instance.map;
    --open.instances;
    EndMap(open, environment);
}

void EndMap(OpenMap& open, MapEnvironment* environment) {
    if (!open.isUnloaded || open.instances != 0 || open.hasEnded.exchange(true) || !open.map.hook) return;
    void* const user = environment ? environment->user : nullptr;
    const auto map = reinterpret_cast<uintptr_t>(open.handle);
    if (open.calledXmlExits) NotifyXmlExit(open.map.hook, user, XML_EXIT_TERMINATE_MAP, nullptr, map);
    if (open.calledSchemaExits) NotifyXmlExit(open.map.hook, user, XML_EXIT_SCHEMA_TERMINATE_MAP, nullptr, map);
}

}  // namespace weft::engine

using namespace weft;
using namespace weft::engine;

extern "C" {

InstanceContext* GetInstance(MapContext* handle, MapEnvironment* environment) {
    return Guarded(
        [&]() -> InstanceContext* {
            const CallerLock lock(environment);
            const std::shared_ptr<OpenMap> map = Maps().Find(handle);
            if (!map) return nullptr;
            auto instance = std::make_shared<Instance>();
            instance->map = map;
            instance->environment = environment;
            ++map->instances;
            return Instances().Add(std::move(instance));
        },
        [](RunCode) -> InstanceContext* { return nullptr; });
}

uint16_t RunInstance(InstanceContext* handle, const CARDINFO* cards, int32_t cardCount, const char* workPrefix,
                     int32_t auditFile, MapEnvironment* environment, FailTextRecord* failText,
                     const MapLoadSettings* settings) {
    return CodeOf([&]() -> uint16_t {
        const std::shared_ptr<Instance> instance = Instances().Find(handle);
        if (!instance) return kMapBadMih;
        if (!environment) environment = instance->environment;
        if (!environment) return kMapNoOptions;
        const size_t count = cards && cardCount > 0 ? static_cast<size_t>(cardCount) : 0;
        const uint16_t code =
            RunOnce(*instance, {{cards, count}, workPrefix, auditFile, *environment, failText, settings});
        if (instance->isFreed) EndInstance(*instance, environment);
        return code;
    });
}

int32_t FreeInstance(InstanceContext* handle, MapEnvironment* environment) {
    return Guarded(
        [&]() -> int32_t {
            std::shared_ptr<Instance> instance;
            {
                const CallerLock lock(environment);
                instance = Instances().Remove(handle);
            }
            if (!instance) return 0;
            EndInstance(*instance, environment ? environment : instance->environment);
            return 1;
        },
        [](RunCode) { return 1; });
}

uint16_t RunQuilMap(MapContext* map, const CARDINFO* cards, int32_t cardCount, const char* workPrefix,
                    int32_t auditFile, MapEnvironment* environment, FailTextRecord* failText,
                    const MapLoadSettings* settings) {
    InstanceContext* instance = GetInstance(map, environment);
    if (!instance) return kMapBadMmh;
    const uint16_t code =
        RunInstance(instance, cards, cardCount, workPrefix, auditFile, environment, failText, settings);
    FreeInstance(instance, environment);
    return code;
}

uint16_t PerformMapping(const char* path, MessageCallback status, const MapLoadSettings* settings,
                        MapEnvironment* environment, ExitHook hook, FailTextRecord* failText) {
    if (!settings) return kMapNoOptions;
    MapLoadSettings load = *settings;
    load.nCards = 0;  // they are for the run
    uint16_t code = kMapCompleted;
    MapContext* map = LoadQuilMap(path, status, &load, environment, hook, &code);
    if (!map) return code;
    code = RunQuilMap(map, settings->lpCardInfo, settings->nCards, nullptr, settings->hAudit, environment, failText,
                      settings);
    UnLoadQuilMap(map, environment);
    return code;
}

int32_t GetData(InstanceContext* handle, ObjectData* request) {
    if (request) request->data = nullptr;
    return AskDebugger(handle, request, &Debugger::Show);
}

int32_t GetDebugPosition(InstanceContext* handle, DebugPosition* position) {
    return AskDebugger(handle, position, &Debugger::Locate);
}

int32_t GetQuilmaprTimingValues(uintptr_t) {
    return 0;
}

void setQRMTimeFunction(void*) {}

}  // extern "C"
