// What an outside parser keeps with objects of a card, to have it back when one of them is copied into a card that it
// writes: what an element says in its tag besides what the objects hold. Many objects have the same note.

#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "engine/workspace/stored_values.h"

namespace weft::engine {

class ObjectNotes {
  public:
    /// `object` is a later one than all that have a note.
    void Give(ObjectNumber object, const std::string& note) {
        entries_.push_back({object, &*texts_.insert(note).first});
    }
    /// Empty for an object without one. Valid as long as the object is.
    std::string_view Of(ObjectNumber object) const {
        const auto found = std::ranges::lower_bound(entries_, object, {}, &Entry::object);
        return found != entries_.end() && found->object == object ? std::string_view(*found->text) : std::string_view();
    }
    template <class Visit>
    void ForEach(const Visit& visit) const {
        for (const Entry& entry : entries_) visit(entry.object, *entry.text);
    }
    void DropAfter(ObjectNumber last) {
        while (!entries_.empty() && entries_.back().object > last) entries_.pop_back();
        if (entries_.empty()) texts_.clear();
    }

  private:
    struct Entry {
        ObjectNumber object;
        const std::string* text;
    };
    std::vector<Entry> entries_;
    std::unordered_set<std::string> texts_;
};

}  // namespace weft::engine
