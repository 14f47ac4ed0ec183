// A group whose components stand one after the other, each as often as it may. Private to this folder.

#pragma once

#include <cstdint>

#include "engine/input/group_reader.h"

namespace weft::engine {

class SequenceReader final : public GroupReader {
  public:
    using GroupReader::GroupReader;

  private:
    void ReadComponents() override;

    /// The component to go on with.
    size_t ReadComponent(size_t index, uint32_t occurrences);

    /// After an occurrence that is not there.
    enum class GoOn : uint8_t {
        WithSamePlace,  // only comments stood there
        WithNextPlace,  // this one was there, and those behind it may have data
        WithNextComponent,
        WithRestart,
    };

    GoOn MissOccurrence(size_t index, uint32_t occurrences);
    /// What comes is like what was just found, nearly always.
    uint32_t ReadRun(const InputComponent& component, uint32_t occurrences, uint32_t most);
    uint32_t ReadQuotedRows(const InputComponent& component, uint32_t occurrences, uint32_t most);
    /// Whether a delimiter stands here that could be of no group around.
    bool IsOwnDelimiter();
    /// A place between delimiters belongs to its component. When that is not there, the data are no object of any kind.
    bool TakeForeignPlace(const InputComponent& component);
    uint32_t LengthOfPlace();

    /// Whether data follow that the group still has to account for.
    bool MustGoOn();
    bool CanRestart();
    /// Data that are no component are one wrong object, see Restart. Returns the component to go on with.
    size_t PassWrongData();
    bool IsPlaceWithoutData();

    size_t restart_ = kNone;     ///< the last restart component that was reached
    uint32_t restartCount_ = 0;  ///< its occurrences
    uint32_t resumeWith_ = 0;    ///< occurrences of the component that a restart goes on with
    bool isFull_ = false;        ///< the component that was read last had its maximum
};

}  // namespace weft::engine
