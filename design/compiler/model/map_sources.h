// Map sources as the compiler walks through them.

#pragma once

#include <string>

#include "design/sourcestore/sourcestore.h"
#include "host/paths.h"
#include "host/texts.h"

namespace weft::compiler {

/// A text that the store handed out.
inline std::u16string TakeText(char16_t* text) {
    std::u16string result(TextView(text));
    BlockFree(text);
    return result;
}

/// A record of the store whose texts go with it.
template <class Record>
struct Owned : Record {
    Owned() : Record{} {}
    Owned(const Owned&) = delete;
    ~Owned() { FreeTexts(static_cast<Record&>(*this)); }
};

class OpenSource {
  public:
    explicit OpenSource(const std::u16string& path) : handle_(OpenMapFileEx(path.c_str(), kSourceRead)) {}
    ~OpenSource() {
        if (handle_ != 0) CloseMapFile(handle_);
    }
    OpenSource(const OpenSource&) = delete;
    MapSourceHandle Handle() const { return handle_; }

  private:
    MapSourceHandle handle_;
};

/// Files are named after maps: false for a name that could lead to another folder.
inline bool IsFileName(std::u16string_view map) {
    return !map.empty() && map.find_first_of(u"/\\:") == map.npos;
}

/// An open map source and where it lies; the path is empty when nobody knows it.
struct MapSourceAt {
    MapSourceHandle handle;
    std::u16string path;

    std::string File() const { return ResolvePath(path); }
    /// Of the map source where an external map lives.
    std::u16string ReferencePath(uint16_t map) const {
        const std::u16string reference = TakeText(GetReferenceFileEx(handle, map));
        return TakeText(GetFullPathEx(path.c_str(), reference.c_str()));
    }
};

}  // namespace weft::compiler
