// What rules have put into files and nobody has read since: another text in its place is a loss.

#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string_view>
#include <utility>

#include "host/files.h"

namespace weft::maprun {

class PutTexts {
  public:
    /// The file holds this text now.
    void Add(const FileInfo& file, std::string_view text) {
        constexpr size_t kMost = 100'000;
        if (!file.isDevice && texts_.size() < kMost)
            texts_[{file.device, file.number}] = {file.modified, text.size(), Hash()(text)};
    }
    /// Whether such a text gets lost when this one takes its place. It does not when it goes on with it.
    bool Holds(const FileInfo& file, std::string_view next) const {
        const auto found = texts_.find({file.device, file.number});
        if (found == texts_.end()) return false;
        const Text& text = found->second;
        const bool isAsItWas = file.modified == text.modified && file.size == text.size;
        return isAsItWas && (next.size() < text.size || Hash()(next.substr(0, text.size)) != text.hash);
    }
    void Forget(const FileInfo& file) { texts_.erase({file.device, file.number}); }
    void ForgetAll() { texts_.clear(); }

  private:
    using Hash = std::hash<std::string_view>;
    struct Text {
        int64_t modified;
        size_t size, hash;
    };
    std::map<std::pair<uint64_t, uint64_t>, Text> texts_;  // by the file's identity, whatever its name
};

}  // namespace weft::maprun
