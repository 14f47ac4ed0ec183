// What the last run of a map has found wrong in its data, each with its place in the file, for as long as the source is
// open.
#pragma once

#include "designer/model/source/map_edit_doc.h"

namespace weft::designer {

struct RunFault {
    QString file;      ///< its name; of other data the card; empty: the line is about all of them
    quint64 line = 0;  ///< 0: the data have no lines
    QString text;
};

/// "orders.txt line 28: Order, Price is missing", one a line.
void KeepFaults(CMapEditDoc&, MapNumber, const QString& told);
QList<RunFault> FaultsOf(const CMapEditDoc&, MapNumber);

}  // namespace weft::designer
