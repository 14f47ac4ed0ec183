// Writes rows into the data of a card.

#pragma once

#include <array>
#include <string>
#include <string_view>

#include "adapters/db/framework/row_format.h"
#include "platform/streams.h"

namespace weft::db {

class CardWriter {
  public:
    CardWriter(QPIOBJ* stream, const RowFormat& format);

    /// 0, or why the card cannot have it: DB_VALUE_TOO_LONG, DB_NO_FIXED_GROUPS.
    int Write(const Value& value, const Field& field);
    /// A long value in pieces: release characters go in front of what would end it, also across pieces.
    void WritePiece(std::string_view piece, const Field& field, bool isLast);
    /// A binary value whose length is known, in pieces.
    void BeginBytes(uint64_t size) { Add(std::to_string(size) + format_.delimiter); }
    void WriteBytes(std::string_view piece) { Add(piece); }
    /// Whether a value held what parts rows or columns, and nothing could be put in front of it.
    bool HasBrokenValue() const { return hasBrokenValue_; }
    void EndValue();  ///< not behind the last one of a row
    void EndRow();
    /// The last row's end falls away; only right behind EndRow.
    void TakeBackEnd();
    int Finish();

  private:
    void Add(std::string_view bytes);
    size_t AddReleased(std::string_view text, size_t count, const Field& field, bool isInGroup = false);
    int WriteFixed(std::string_view bytes, const Value& value, const Field& field);
    void WriteGroup(const Value& value, const Field& field);

    QPIOBJ* stream_;
    const RowFormat& format_;
    std::array<bool, 256> needsLook_{};  ///< bytes that may need a release character
    std::string buffer_, cutCharacter_, heldBack_, text_;
    bool hasBrokenValue_ = false;
    int result_ = 0;
};

}  // namespace weft::db
