// The loaded maps and run instances of the process, and the numbers by which callers hold them.
//
// A handle looks like a pointer but is a number that is not given again soon: an old one is simply unknown. Whoever has
// found something keeps it alive, so that a map can be unloaded while another thread still finishes a run of it.

#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "engine/engine.h"
#include "engine/run/run.h"
#include "host/cache_line.h"

namespace weft::engine {

struct OpenMap {
    explicit OpenMap(CompiledMap file) : map(std::move(file)) {}

    void SetNumber(uint32_t number) { map.number = number; }

    LoadedMap map;
    MapContext* handle = nullptr;
    std::atomic<size_t> instances = 0;  ///< that have not ended
    std::atomic<bool> isUnloaded = false;
    std::atomic<bool> hasEnded = false;
    std::atomic<bool> calledXmlExits = false;
    std::atomic<bool> calledSchemaExits = false;
};

/// Threads run one each, which shares no cache line with those of others.
struct alignas(kCacheLine) Instance {
    void SetNumber(uint32_t) {}

    std::shared_ptr<OpenMap> map;
    InstanceContext* handle = nullptr;
    MapEnvironment* environment = nullptr;  ///< of the last run
    std::shared_ptr<Services> services;     ///< from the first run on
    KeptStates kept;                        ///< of the last run
    std::unique_ptr<Profiler> profiler;     ///< of the outermost profiled run
    std::atomic<bool> inUse = false;
    std::atomic<bool> isFreed = false;
    bool hasEnded = false;  ///< only for whoever has it in use
    Run* run = nullptr;     ///< while one goes on; for callbacks on its thread
};

/// Calls the caller's lock, where there is one, for the length of a scope. The process's own lock comes after it and is
/// never held while the caller's code runs.
class CallerLock {
  public:
    explicit CallerLock(MapEnvironment* environment) : environment_(environment) {
        if (environment_ && environment_->lock) environment_->lock(environment_->user);
    }
    ~CallerLock() {
        if (environment_ && environment_->unlock) environment_->unlock(environment_->user);
    }
    CallerLock(const CallerLock&) = delete;
    CallerLock& operator=(const CallerLock&) = delete;

  private:
    MapEnvironment* environment_;
};

/// All functions may be called from any thread. Those that find nothing answer null. Handles lie in parts with locks of
/// their own: threads that run instances of their own do not wait for each other.
template <class Object, class Handle>
class HandleTable {
  public:
    Handle* Add(const std::shared_ptr<Object>& object) {
        for (;;) {
            const uint32_t number = ++last_;
            Part& part = PartOf(number);
            const std::lock_guard lock(part.mutex);
            if (number == 0 || part.objects.contains(number)) continue;
            object->handle = reinterpret_cast<Handle*>(uintptr_t{number});
            object->SetNumber(number);
            part.objects[number] = object;
            return object->handle;
        }
    }
    std::shared_ptr<Object> Find(const Handle* handle) {
        Part& part = PartOf(NumberOf(handle));
        const std::lock_guard lock(part.mutex);
        const auto found = part.objects.find(NumberOf(handle));
        return found == part.objects.end() ? nullptr : found->second;
    }
    std::shared_ptr<Object> Remove(const Handle* handle) {
        Part& part = PartOf(NumberOf(handle));
        const std::lock_guard lock(part.mutex);
        const auto found = part.objects.extract(NumberOf(handle));
        return found ? std::move(found.mapped()) : nullptr;
    }
    template <class Test>
    std::vector<std::shared_ptr<Object>> RemoveIf(Test&& test) {
        std::vector<std::shared_ptr<Object>> removed;
        for (Part& part : parts_) {
            const std::lock_guard lock(part.mutex);
            std::erase_if(part.objects, [&](const auto& entry) {
                if (!test(*entry.second)) return false;
                removed.push_back(entry.second);
                return true;
            });
        }
        return removed;
    }

    static uint32_t NumberOf(const Handle* handle) {
        const auto number = reinterpret_cast<uintptr_t>(handle);
        return number > UINT32_MAX ? 0 : static_cast<uint32_t>(number);
    }

  private:
    struct alignas(kCacheLine) Part {
        std::mutex mutex;
        std::unordered_map<uint32_t, std::shared_ptr<Object>> objects;
    };
    Part& PartOf(uint32_t number) { return parts_[number % parts_.size()]; }

    std::array<Part, 64> parts_;
    std::atomic<uint32_t> last_ = 0;
};

HandleTable<OpenMap, MapContext>& Maps();
HandleTable<Instance, InstanceContext>& Instances();

}  // namespace weft::engine
