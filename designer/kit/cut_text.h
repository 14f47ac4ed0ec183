// Where a text that does not fit gets its "...".
#pragma once

#include <QRegularExpression>
#include <QString>

namespace weft::designer {

/// Paths and name spaces differ at their ends, also within a sentence; all else is read from its beginning.
inline Qt::TextElideMode CutOf(const QString& text) {
    static const QRegularExpression path(R"(\S[/\\]\S|\S:\S+:\S)");
    return text.contains(path) ? Qt::ElideMiddle : Qt::ElideRight;
}

}  // namespace weft::designer
