// Compiled maps, loaded once in a process and shared by the map objects that run them.
#pragma once

#include <memory>
#include <string>

#include "maprun/maprun.h"

namespace weft::platform {

/// A map in a file, or an image of one in memory.
struct MapSource {
    std::string key;             ///< the file's full path, or the name that callers gave the image
    const char* name = nullptr;  ///< of an image, for the run library
    const void* image = nullptr;
    uint32_t size = 0;
};

class MapSet {
  public:
    /// Throws QPI_MAP_LOAD_FAILED.
    explicit MapSet(const MapSource& source);
    MapSet(const MapSet&) = delete;
    ~MapSet();

    RunCallerRecord* Handle() const { return handle_; }
    const EXEOPTS& Options() const { return *options_; }
    const CARDINFO* Cards() const { return cards_; }
    uint16_t CardCount() const { return cardCount_; }

  private:
    RunCallerRecord* handle_ = nullptr;
    EXEOPTS* options_ = nullptr;
    CARDINFO* cards_ = nullptr;
    uint16_t cardCount_ = 0;
};

/// The map set of the key, loaded now when nobody uses it.
std::shared_ptr<MapSet> UseMapSet(const MapSource& source);
/// Null when the key is not known.
std::shared_ptr<MapSet> FindMapSet(const std::string& key);
/// Loads the map again, for those who ask from now on. False when the key is not known.
bool ReloadMapSet(const MapSource& source);

}  // namespace weft::platform
