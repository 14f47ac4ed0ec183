// Whether a real-time integration service can take a card, and its record as that service sees it.
#pragma once

#include <QStringList>

#include "designer/model/source/stored_source.h"

namespace weft::designer {

struct ExportedType {
    bool isGroup = false, isNumber = false;
    int most = 1;  ///< 0: no upper bound
    QString name, delimiter, note;
    QList<ExportedType> types;
};

struct ExportedCard {
    Side side = Side::Input;
    int number = 0;  ///< within its side, from 1
    QString name;
    ExportedType root;     ///< of a card that does not fit one type, with a note that says so
    QStringList problems;  ///< sentences; empty: it fits
};

/// `number` from 1.
ExportedCard AnalyzeCard(const StoredSource&, MapNumber, Side, int number);

}  // namespace weft::designer
