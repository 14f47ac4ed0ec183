// Where records begin and end in the data, as one can see it without reading them: nothing is recorded, learned or
// traced. Private to this folder.

#pragma once

#include <cstdint>
#include <optional>

#include "engine/input/card_reader.h"

namespace weft::engine {

class RecordBounds {
  public:
    explicit RecordBounds(CardReader& reader) : r_(reader) {}

    std::optional<uint32_t> LengthOf(const InputSyntax& syntax, Edge edge, uint32_t at, const InputType& type);
    /// The length of the type's terminator there, if it has one.
    std::optional<uint32_t> TerminatorAt(uint32_t at, const InputType& type);
    /// Whether data begin there by which one can tell the type: its initiator or that of its first part, or one of the
    /// values to which that is restricted.
    bool IsNamedAt(uint32_t at, const InputType& type);

    /// The type whose terminator ends each record of a type that nothing marks at its beginning: a line. Else null.
    static const InputType* LineOf(const InputType* type);
    /// Moves a place before `until` behind what programs leave between lines: line ends of other systems, form feeds,
    /// marks of a file's beginning and end.
    uint32_t PassBetweenLines(uint32_t& at, uint32_t until);
    /// A line is right or wrong as a whole: what follows a record in place of its terminator, or of the delimiter
    /// before the next one, is its own up to there.
    void TakeRestOfLine(Found& found, bool isBetweenDelimiters);

  private:
    /// Behind empty columns, blanks and a CR, as some programs end their lines: the row lacks nothing. 0: more is
    /// there.
    uint32_t EndOfNothing(uint32_t at, const InputType& type);

    CardReader& r_;
};

}  // namespace weft::engine
