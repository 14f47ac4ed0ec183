/*
 * Follows external maps from source to source until it reaches the one that holds the map itself.
 * Find asks Open for each further source, and Open keeps one entry per resolved path, so the list
 * grows while Find runs.
 */
#include "design/mapcheck/map_table.h"

#include <algorithm>

namespace weft::mapcheck {

using compiler::MapSourceAt;

std::optional<MapPlace> MapTable::Find(const MapSourceAt& source, const std::u16string& name) {
    // The size is read anew on each round, as Open may add a source. Two listed sources that refer
    // to each other end the search after steps 0, 1 and 2.
    const MapSourceAt* at = &source;
    // Every step leads to another map source, or the way is a circle.
    for (size_t steps = 0; at && steps <= sources_.size(); ++steps) {
        const uint16_t number = GetMapNumberEx(at->handle, name.c_str());
        if (number == 0) return std::nullopt;
        if (!IsMapExternal(at->handle, number)) return MapPlace{at, number};
        at = Open(at->ReferencePath(number));
    }
    return std::nullopt;
}

std::vector<std::string> MapTable::NamesIn(const MapSourceAt& source) {
    std::vector<std::string> names;
    // Deleted maps leave their numbers unused.
    const size_t count = GetMapCount(source.handle);
    // Zero comes after 65535, which ends the loop if fewer names than counted turn up.
    for (uint16_t number = 1; names.size() < count && number != 0; ++number) {
        const std::string name = ToUtf8(compiler::TakeText(GetMapNameEx(source.handle, number)));
        if (!name.empty()) names.push_back(name);
    }
    return names;
}

const MapSourceAt* MapTable::Open(const std::u16string& path) {
    const std::string file = ResolvePath(path);
    const auto known = std::ranges::find_if(sources_, [&file](const auto& source) { return source->File() == file; });
    if (known != sources_.end()) return known->get();
    auto owner = std::make_unique<compiler::OpenSource>(path);
    if (owner->Handle() == 0) return nullptr;
    // Entries are allocated singly, so pointers handed out earlier stay valid when the vector
    // grows.
    sources_.push_back(std::make_unique<Opened>(MapSourceAt{owner->Handle(), path}));
    sources_.back()->owner = std::move(owner);
    return sources_.back().get();
}

}  // namespace weft::mapcheck
