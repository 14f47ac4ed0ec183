// Values of objects that are not what the card's data hold at their places: without release characters, for example.
// They lie in the order of recording; what is too much for memory goes to a file.
//
//     values.Begin();
//     values.Append("it's ");       // as often as needed
//     values.Append("there");
//     values.Give(object);          // a later one than all that have a value

#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/arena.h"
#include "engine/base/environment.h"
#include "engine/workspace/large_values.h"

namespace weft::engine {

/// The number of an object that grows with each that is recorded (ObjectRef::value).
using ObjectNumber = uint32_t;

class StoredValues {
  public:
    /// `file` gives the file where there is room from `fileStart` on, null when everything has to stay in memory.
    StoredValues(std::function<EnvironmentFile*()> file, uint64_t fileStart)
        : openFile_(std::move(file)), fileStart_(fileStart) {}

    void Begin() {
        CutTo(entries_.empty() ? 0 : entries_.back().end);
        begin_ = End();
    }
    void Append(std::string_view part) {
        memory_.append(part);
        if (memory_.size() > largeValues.mostInMemory) Spill();
    }
    /// Of the value that was begun last.
    uint64_t Size() const { return End() - begin_; }
    std::string_view Piece(uint64_t offset, uint64_t length, std::string& copy) {
        return Read(begin_ + offset, std::min(length, Size() - std::min(offset, Size())), copy);
    }
    /// Several objects may have the same value.
    void Give(ObjectNumber object) { entries_.push_back({object, begin_, End()}); }
    void DropAfter(ObjectNumber last);

    bool AreInMemory() const { return inFile_ == 0; }

    // Values of objects; empty for those that have none here.
    uint64_t SizeOf(ObjectNumber object) const;
    std::string_view Keep(ObjectNumber object, Arena& arena);
    /// As much as there is, valid until the next call. `copy` may be used for it.
    std::string_view PieceOf(ObjectNumber object, uint64_t offset, uint64_t length, std::string& copy);
    template <class Visit>
    void ForEach(const Visit& visit) {
        std::string copy;
        for (const Entry& entry : entries_) visit(entry.object, Read(entry.begin, entry.end - entry.begin, copy));
    }

  private:
    static constexpr size_t kBlockSize = 64 * 1024;

    struct Entry {
        ObjectNumber object;
        uint64_t begin, end;
    };

    uint64_t End() const { return inFile_ + memory_.size(); }
    const Entry* Find(ObjectNumber object) const;
    void CutTo(uint64_t end);
    void Spill();
    std::string_view Read(uint64_t begin, uint64_t length, std::string& copy);

    std::function<EnvironmentFile*()> openFile_;
    uint64_t fileStart_;
    uint64_t inFile_ = 0;  ///< bytes before those in memory
    std::string memory_;
    std::vector<Entry> entries_;
    uint64_t begin_ = 0;
    std::string block_;  ///< read from the file last
    uint64_t blockStart_ = 0;
};

}  // namespace weft::engine
