// Finds the maps that rules call, in whatever map source they stand, and keeps those sources open.

#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "design/compiler/model/map_sources.h"

namespace weft::mapcheck {

struct MapPlace {
    const compiler::MapSourceAt* source = nullptr;
    uint16_t number = 0;

    bool operator==(const MapPlace&) const = default;
};

class MapTable {
  public:
    explicit MapTable(compiler::MapSourceAt first) { sources_.push_back(std::make_unique<Opened>(std::move(first))); }

    const compiler::MapSourceAt& First() const { return *sources_.front(); }

    /// Whether the map source has a map of this name, of its own or an external one.
    static bool HasName(const compiler::MapSourceAt& source, const std::u16string& name) {
        return GetMapNumberEx(source.handle, name.c_str()) != 0;
    }
    static std::vector<std::string> NamesIn(const compiler::MapSourceAt& source);
    /// The map that the name means there. Null also when an external map leads nowhere.
    std::optional<MapPlace> Find(const compiler::MapSourceAt& source, const std::u16string& name);

  private:
    struct Opened : compiler::MapSourceAt {
        explicit Opened(compiler::MapSourceAt source) : MapSourceAt(std::move(source)) {}
        std::unique_ptr<compiler::OpenSource> owner;
    };
    /// Null when it cannot be opened.
    const compiler::MapSourceAt* Open(const std::u16string& path);

    std::vector<std::unique_ptr<Opened>> sources_;
};

}  // namespace weft::mapcheck
