#include "platform/maps/map_sets.h"

#include <map>
#include <mutex>

#include "host/immortal.h"
#include "platform/base/entry.h"
#include "platform/maps/outer_libraries.h"

namespace weft::platform {

MapSet::MapSet(const MapSource& source) {
    uint16_t error = 0;
    const bool isFile = !source.name && !source.image && !source.size;
    handle_ = TheRunLibrary().LoadMapSet(isFile ? source.key.c_str() : source.name, &options_, &cards_, &cardCount_,
                                         &error, source.image, source.size);
    if (!handle_ || error != 0) Fail(QPI_MAP_LOAD_FAILED, "CQpiMapSet::CQpiMapSet");
}

MapSet::~MapSet() {
    TheRunLibrary().FreeMapSet(handle_, options_, 0);
}

namespace {

/// What goes by a key is known as long as somebody has a map of it, be it an older one: it waits for him.
struct Versions {
    std::shared_ptr<MapSet> newest;
};

class MapSets {
  public:
    std::shared_ptr<MapSet> Use(const MapSource& source) {
        const std::lock_guard guard(lock_);
        if (std::shared_ptr<MapSet> set = FindLocked(source.key)) return set;
        std::erase_if(versions_, [](const auto& entry) { return entry.second.expired(); });
        const auto versions = std::make_shared<Versions>(Versions{std::make_shared<MapSet>(source)});
        versions_[source.key] = versions;
        return ShareOf(versions);
    }

    std::shared_ptr<MapSet> Find(const std::string& key) {
        const std::lock_guard guard(lock_);
        return FindLocked(key);
    }

    bool Reload(const MapSource& source) {
        auto set = std::make_shared<MapSet>(source);  // in the end the one before, which may go outside the lock
        const std::lock_guard guard(lock_);
        const auto found = versions_.find(source.key);
        const std::shared_ptr<Versions> versions = found == versions_.end() ? nullptr : found->second.lock();
        if (versions) versions->newest.swap(set);
        return versions != nullptr;
    }

  private:
    /// With it, its user also has what is known by its key.
    static std::shared_ptr<MapSet> ShareOf(std::shared_ptr<Versions> versions) {
        struct Share {
            std::shared_ptr<Versions> versions;
            std::shared_ptr<MapSet> set;
        };
        const auto share = std::make_shared<Share>(versions, versions->newest);
        return {share, share->set.get()};
    }

    std::shared_ptr<MapSet> FindLocked(const std::string& key) {
        const auto found = versions_.find(key);
        std::shared_ptr<Versions> versions = found == versions_.end() ? nullptr : found->second.lock();
        return versions ? ShareOf(std::move(versions)) : nullptr;
    }

    std::mutex lock_;
    std::map<std::string, std::weak_ptr<Versions>> versions_;
};

MapSets& TheMapSets() {
    static Immortal<MapSets> sets;
    return *sets;
}

}  // namespace

std::shared_ptr<MapSet> UseMapSet(const MapSource& source) {
    return TheMapSets().Use(source);
}

std::shared_ptr<MapSet> FindMapSet(const std::string& key) {
    return TheMapSets().Find(key);
}

bool ReloadMapSet(const MapSource& source) {
    return TheMapSets().Reload(source);
}

}  // namespace weft::platform
