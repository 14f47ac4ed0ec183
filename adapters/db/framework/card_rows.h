// Cuts the data of a card into rows, and these into values. Reads through a window, so cards may be larger than memory.

#pragma once

#include <array>
#include <string>
#include <string_view>

#include "adapters/db/framework/row_format.h"
#include "platform/streams.h"

namespace weft::db {

class CardRows {
  public:
    CardRows(QPIOBJ* stream, const RowFormat& format, std::span<const Field> fields);

    /// False at the end. A row that is not right has a `fault`, a DatabaseResult, and ends where the next one begins.
    bool Next(Row& row, int& fault);
    /// The bytes of the last row, for a file of bad data.
    std::string_view Bytes() const { return std::string_view(window_).substr(start_, at_ - start_); }

    /// The value "[a|b]" of a group outside of any card. Takes it from the text; false when it has no end.
    static bool TakeGroup(std::string_view& text, const RowFormat& format, const Column& group, Value& value);

  private:
    struct NeedsMore {};

    void Fill();
    bool Sees(std::string_view text);
    bool Passes(std::string_view text);
    void Take(size_t count, std::string& out);
    int Read(Row& row);
    /// 0 or why it cannot be; `hasEnded`: the row has no more values.
    int ReadValue(const Field& field, Value& value, bool isLast, bool& hasEnded);
    int ReadRaw(const Field& field, Value& value);
    int ReadGroup(const Field& field, Value& value);
    bool ReadDelimited(const CardColumn& card, std::string& out, bool isInGroup = false);
    void ReadFixed(const Field& field, std::string& out);
    size_t PlainBytes(size_t most) const;
    void PassRow();

    QPIOBJ* stream_;
    const RowFormat& format_;
    std::span<const Field> fields_;
    std::array<bool, 256> mayEnd_{};  ///< bytes that a separator or a released character begins with
    std::string window_;
    size_t start_ = 0, at_ = 0;
    bool isAll_ = false;  ///< the window reaches to the end of the data
};

}  // namespace weft::db
