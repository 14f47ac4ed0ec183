// Search in a file of any size, piece by piece. Letters from A to Z are folded; a "*" is a character like others.
#pragma once

#include "designer/kit/file_view/file_bytes.h"
#include "designer/kit/find_dialog.h"
#include "designer/model/base/long_work.h"

namespace weft::designer {

struct ByteSearch {
    QByteArray bytes;
    bool matchesCase = false;
    bool isWholeWord = false;  ///< no letter, digit or "_" beside it
    bool isOfOldRows = false;  ///< found only in rows that are no valid UTF-8

    static ByteSearch For(const FindRequest&);
    /// The same in rows that are shown as windows-1252. Null: For finds it there, too, or it cannot be there.
    static std::optional<ByteSearch> InOldRows(const FindRequest&);
    /// The first hit that begins at `from` or behind it.
    std::optional<quint64> Next(const FileBytes&, quint64 from, LongWork&) const;
    /// The last hit that ends at `from` or before it.
    std::optional<quint64> Previous(const FileBytes&, quint64 from, LongWork&) const;

  private:
    QByteArray Read(const FileBytes&, quint64 from, quint64 to) const;
    bool IsHit(const FileBytes&, quint64 place) const;
};

}  // namespace weft::designer
