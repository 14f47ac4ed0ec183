#pragma once

#include <utility>
#include <vector>

#include "design/treestore/tree/tree.h"

namespace weft::treestore {

/// Texts for a record that is about to replace another one. When a later one is refused they go again, so that a
/// refused call leaves the tree as it was.
class NewTexts {
  public:
    explicit NewTexts(Tree& tree) : tree_(tree) {}
    NewTexts(const NewTexts&) = delete;
    ~NewTexts() {
        for (const auto& [pool, id] : added_) tree_.Texts(pool).Release(id);
    }

    uint16_t Add(Pool pool, std::string_view text) {
        added_.reserve(added_.size() + 1);
        const uint16_t id = tree_.AddText(pool, text);
        if (id != 0) added_.emplace_back(pool, id);
        return id;
    }
    /// The record refers to them now.
    void Keep() { added_.clear(); }

  private:
    Tree& tree_;
    std::vector<std::pair<Pool, uint16_t>> added_;
};

/// A text with the language and the character set that it is meant for, as pools keep it.
struct LocalText {
    uint8_t language = 0, charSet = 0;
    std::string_view text;

    static LocalText Read(std::string_view bytes) {
        if (bytes.size() < 2) return {};
        return {static_cast<uint8_t>(bytes[0]), static_cast<uint8_t>(bytes[1]), bytes.substr(2)};
    }
    std::string Pack() const {
        std::string bytes = {static_cast<char>(language), static_cast<char>(charSet)};
        return bytes.append(text);
    }
};

}  // namespace weft::treestore
