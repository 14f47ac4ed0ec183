#include "maprun/target_folders.h"

#include "host/links.h"
#include "host/paths.h"

namespace weft::maprun {

void AddFolderOf(const std::string& file, Folders& folders) {
    std::error_code isPlanted;
    const std::string path = FollowLinks(ResolvePath(Exactly(file)), isPlanted);
    if (!isPlanted) folders.emplace(SplitPath(std::string_view(path)).folder);
}

Folders FoldersOf(const MapRun& map, bool input) {
    Folders folders;
    for (const RunCard& card : map.cards)
        if (card.input == input && card.IsFile() && card.isDone) AddFolderOf(card.text, folders);
    return folders;
}

std::error_code Flush(const Folders& folders) {
    for (const std::string& folder : folders) {
        const std::error_code error = FlushFolder(folder);
        if (error && error != std::errc::permission_denied) return error;
    }
    return {};
}

}  // namespace weft::maprun
