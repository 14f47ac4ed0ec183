// Cuts the data of a card into rows, and these into values. Reads through a window, so cards may be larger than memory;
// so may values, when the database takes them in pieces.

#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "adapters/db/framework/row_format.h"
#include "platform/streams.h"

namespace weft::db {

class CardRows {
  public:
    /// `connection`: for large values; null: each is in memory.
    CardRows(QPIOBJ* stream, const RowFormat& format, std::span<const Field> fields, Connection* connection = nullptr);

    /// False at the end. A row that is not right has a `fault`, a DatabaseResult, and ends where the next one begins.
    bool Next(Row& row, int& fault);
    /// The bytes of the last row, for a file of bad data.
    std::string Bytes();
    size_t Size() const { return windowAt_ + at_ - rowAt_; }

    /// The value "[a|b]" of a group outside of any card. Takes it from the text; false when it has no end.
    static bool TakeGroup(std::string_view& text, const RowFormat& format, const Column& group, Value& value);

  private:
    struct NeedsMore {};

    void Fill();
    bool Sees(std::string_view text);
    bool Passes(std::string_view text);
    bool SeesLastLineEnd();
    void Take(size_t count, std::string& out);
    int Read(Row& row);
    int RefuseValue(const Field& field, std::string_view text) const;
    int Finish(Row& row);
    void PassPiece(std::string& text);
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

    Connection* connection_;
    Value* open_ = nullptr;  ///< the value that is read, when it may be large
    const Field* openField_ = nullptr;
    size_t resumeAt_ = 0;            ///< the field that `start_` lies in or before
    bool isInside_ = false;          ///< a part of that field's value is taken: it is with the database, or kept
    size_t kept_ = 0;                ///< bytes of that part
    std::optional<size_t> rawLeft_;  ///< bytes of that value that are still to come, when it has a length
    int largeFault_ = 0;
    uint64_t windowAt_ = 0, rowAt_ = 0;  ///< places in the stream
};

}  // namespace weft::db
