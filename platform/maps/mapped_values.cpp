#include "platform/maps/mapped_values.h"

#include "host/texts.h"

namespace weft::platform {
namespace {

constexpr std::string_view kSeparators = "\\/";

std::string_view ViewOf(std::span<const char> path) {
    return TextView(path.data(), path.size());
}

/// Where the file part begins.
size_t FilePlace(std::string_view path) {
    return path.find_last_of(kSeparators) + 1;
}

}  // namespace

char SeparatorOf(std::string_view path) {
    const size_t separator = path.find_last_of(kSeparators);
    return separator == path.npos ? kSeparators[0] : path[separator];
}

std::string_view GetPathPart(std::span<const char> field, PathPart part) {
    const std::string_view path = ViewOf(field);
    const size_t file = FilePlace(path);
    if (part == PathPart::File) return path.substr(file);
    return path.substr(0, file ? file - 1 : 0);
}

void SetPathPart(std::span<char> field, PathPart part, std::string_view value, const char* function) {
    // Also keeps a root folder, which reads like none.
    if (GetPathPart(field, part) == value) return;
    const std::string path(ViewOf(field));
    std::string changed(value);
    if (part == PathPart::File) {
        changed.insert(0, path, 0, FilePlace(path));
    } else {
        const bool isJoined = value.empty() || FilePlace(value) == value.size();
        if (!isJoined) changed += SeparatorOf(FilePlace(value) ? value : path);
        changed += path.substr(FilePlace(path));
    }
    if (changed.size() >= field.size()) Fail(QPI_NOT_RESIZABLE, function);
    CopyText(field.data(), field.size(), changed);
}

}  // namespace weft::platform
