// Writes rows into the data of a card.

#pragma once

#include <string>
#include <string_view>

#include "adapters/db/framework/row_format.h"
#include "platform/streams.h"

namespace weft::db {

class CardWriter {
  public:
    CardWriter(QPIOBJ* stream, const RowFormat& format) : stream_(stream), format_(format) {}

    void Write(const Value& value, const CardColumn& card, const Column& column);
    /// A long value in pieces: release characters go in front of what would end it, also across pieces.
    void WritePiece(std::string_view piece, const CardColumn& card, bool isLast);
    void EndValue();  ///< not behind the last one of a row
    void EndRow();
    /// The last row's end falls away; only right behind EndRow.
    void TakeBackEnd();
    int Finish();

  private:
    void Add(std::string_view bytes);
    void AddReleased(std::string_view text, CharsetCode charset);

    QPIOBJ* stream_;
    const RowFormat& format_;
    std::string buffer_, heldBack_;
    int result_ = 0;
};

}  // namespace weft::db
