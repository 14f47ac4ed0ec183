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

class MapSets {
  public:
    std::shared_ptr<MapSet> Use(const MapSource& source) {
        const std::lock_guard guard(lock_);
        if (std::shared_ptr<MapSet> set = FindLocked(source.key)) return set;
        std::erase_if(sets_, [](const auto& entry) { return !entry.second.IsAlive(); });
        auto set = std::make_shared<MapSet>(source);
        sets_[source.key] = {set, nullptr};
        return set;
    }

    std::shared_ptr<MapSet> Find(const std::string& key) {
        const std::lock_guard guard(lock_);
        return FindLocked(key);
    }

    bool Reload(const MapSource& source) {
        auto set = std::make_shared<MapSet>(source);
        const std::lock_guard guard(lock_);
        auto found = sets_.find(source.key);
        if (found == sets_.end() || !found->second.IsAlive()) return false;
        found->second = {set, set};
        return true;
    }

  private:
    struct Entry {
        std::weak_ptr<MapSet> set;
        std::shared_ptr<MapSet> unused;  ///< keeps a map that was loaded again until its first user comes
        bool IsAlive() const { return !set.expired(); }
    };

    std::shared_ptr<MapSet> FindLocked(const std::string& key) {
        auto found = sets_.find(key);
        if (found == sets_.end()) return nullptr;
        std::shared_ptr<MapSet> set = found->second.set.lock();
        found->second.unused = nullptr;
        return set;
    }

    std::mutex lock_;
    std::map<std::string, Entry> sets_;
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
