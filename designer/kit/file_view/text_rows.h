// Rows of a text file of any size, found where they are looked at, without an index. They begin behind line ends; a
// line without an end is cut at multiples of 4,096 bytes.
#pragma once

#include "designer/kit/file_view/file_bytes.h"

namespace weft::designer {

/// Where the row begins that holds this byte. At the file's end: the empty row behind the last line end, if there is
/// one.
quint64 RowAt(const FileBytes&, quint64 place);
/// Where the next row begins; the file's end behind the last one.
quint64 NextRow(const FileBytes&, quint64 row);

/// A row as it is shown. A character that a cut would halve belongs to the row where it begins.
struct TextRow {
    TextRow(const FileBytes&, quint64 row);

    quint64 start = 0;
    QByteArray bytes;  ///< without the line end
    QString text;      ///< UTF-8, or windows-1252 when it is not valid

    int ColumnOf(quint64 place) const;
    quint64 PlaceOf(int column) const;

  private:
    bool isUtf8_ = true;
};

/// Bytes as text, row by row, so that one odd byte does not change the rest; without zero bytes.
QString TextOf(const QByteArray& bytes);

}  // namespace weft::designer
