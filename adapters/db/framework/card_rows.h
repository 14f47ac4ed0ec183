// Cuts the data of a card into rows, and these into values. Reads through a window, so cards may be larger than memory.

#pragma once

#include <string>
#include <string_view>

#include "adapters/db/framework/row_format.h"
#include "platform/streams.h"

namespace weft::db {

class CardRows {
  public:
    /// `columns`: those that the card has values for.
    CardRows(QPIOBJ* stream, const RowFormat& format, std::span<const Column* const> columns);

    /// False at the end. A row that is not right has a `fault`, a DatabaseResult, and ends where the next one begins.
    bool Next(Row& row, int& fault);
    /// The bytes of the last row, for a file of bad data.
    std::string_view Bytes() const { return std::string_view(window_).substr(start_, at_ - start_); }

  private:
    struct NeedsMore {};

    void Fill();
    bool Sees(std::string_view text);
    char Take();
    std::string Take(size_t count);
    int Read(Row& row);
    Value ReadValue(size_t column, bool& hasEnded);
    std::string ReadDelimited(CharsetCode charset);
    std::string ReadFixed(size_t width, const CardColumn& card, const Column& column);
    void PassRow();

    QPIOBJ* stream_;
    const RowFormat& format_;
    std::span<const Column* const> columns_;
    std::vector<CardColumn> cards_;
    std::string window_;
    size_t start_ = 0, at_ = 0;
    bool isAll_ = false;  ///< the window reaches to the end of the data
};

}  // namespace weft::db
