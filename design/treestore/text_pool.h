#pragma once

// The texts of a tree: each distinct one is kept once and counts its references.
//
// An id stays the same for as long as the text is referred to, whatever else is added; the file has ids of its own,
// which reading and saving translate. A text is any bytes: UTF-8, or the records described in records.h.

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace weft::treestore {

/// The numbers are those of the pools of the file.
enum class Pool : uint8_t {
    TypeNames = 1,
    Restrictions = 2,
    RestrictionDescriptions = 3,
    Syntax = 4,
    Texts = 5,  ///< descriptions, locations, comments, names of components
    Rules = 6,
    Xml1 = 10,
    Xml2 = 11,
    Xml3 = 12,
    Xml4 = 13,
};
inline constexpr Pool kPools[] = {Pool::TypeNames, Pool::Restrictions, Pool::RestrictionDescriptions,
                                  Pool::Syntax,    Pool::Texts,        Pool::Rules,
                                  Pool::Xml1,      Pool::Xml2,         Pool::Xml3,
                                  Pool::Xml4};

class TextPool {
  public:
    struct Entry {
        std::string text;
        uint16_t references = 0;  ///< stays at its greatest value once it is full
        uint16_t firstType = 0;   ///< of a type name: the type named last, 1-based
        bool inUse = false;
    };

    /// A reference that the file gives to a text that it does not hold. Reads as empty and is saved as none.
    static constexpr uint16_t kLost = 0xFFFF;
    static constexpr size_t kMaxEntries = 0xFC00;
    static constexpr size_t kMaxText = 0xFFF0;

    /// Adds a reference to the text, and the text when it is new. 0 for an empty text; throws TreeFailure when the pool
    /// is full or the text too long for it.
    uint16_t Add(std::string_view text);
    /// A further reference to a text that is there.
    void AddReference(uint16_t id);
    void Release(uint16_t id);

    uint16_t Find(std::string_view text) const;  ///< 0 when there is none; adds no reference
    /// Valid until the text's last reference goes.
    std::string_view Text(uint16_t id) const;
    Entry* At(uint16_t id);  ///< null when the id names no text
    const Entry* At(uint16_t id) const;
    size_t Count() const { return ids_.size(); }

    /// Every text in use, as fn(id, entry).
    template <class Fn>
    void ForEach(Fn&& fn) const {
        for (size_t i = 0; i < entries_.size(); ++i) {
            if (entries_[i].inUse) fn(static_cast<uint16_t>(i + 1), entries_[i]);
        }
    }

  private:
    std::deque<Entry> entries_;
    std::vector<uint16_t> free_;
    std::unordered_map<std::string, uint16_t> ids_;
};

}  // namespace weft::treestore
