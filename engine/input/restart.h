// Data that are no component of their group: whose fault they are, and where a component is right again. Private to
// this folder.
//
//     Restart restart(reader, type, index);
//     restart.Begin(cursor.At(), length);
//     index = restart.FindNext(cursor, fits);
//
// The data become one wrong object, up to where reading goes on. That is where a component is right again, but not at
// every byte:
//
// - Lines begin behind the end of another line. They are records that end with a terminator and have nothing at their
//   beginning by which one could tell them, so the rest of a wrong line can look like a right one. Only what programs
//   leave between lines may stand in front.
// - Records with an initiator, and those without an end of their own, begin anywhere.
//
// Data that begin as a component of the record before them are a wrong part of that record: else it would pass as right
// without them and all that follows.

#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "engine/input/card_reader.h"
#include "engine/input/group_cursor.h"
#include "engine/input/record_bounds.h"

namespace weft::engine {

class Restart {
  public:
    /// `first` is the index of the component that the group restarts with.
    Restart(CardReader& reader, const InputType& type, size_t first)
        : r_(reader), bounds_(reader), type_(type), group_(*type.group), first_(first) {}

    /// The component of the record before that the data begin as, if it could have that one there; else null.
    const InputComponent* PartOfRecordBefore(uint32_t at);

    /// Records the wrong data, of which `length` bytes are sure to be none of the next component.
    void Begin(uint32_t at, uint32_t length);
    /// Moves the cursor to the first place where `fits` says of a component that it is right, or where the group or the
    /// data end. Returns the component, and closes the wrong data.
    size_t FindNext(GroupCursor& cursor, const std::function<bool(size_t index)>& fits);

  private:
    const InputType& Record() const { return *group_.components[first_].type; }
    std::vector<ObjectRef> LatestForms();
    const InputComponent* EndNamedAt(const InputType& record, uint32_t at);
    void End(uint32_t at);

    CardReader& r_;
    RecordBounds bounds_;
    const InputType& type_;
    const InputGroup& group_;
    const size_t first_;

    uint32_t begin_ = 0;
    ObjectRef wrong_;
    std::vector<Object> around_;  ///< the record before, when the data are its part
};

}  // namespace weft::engine
