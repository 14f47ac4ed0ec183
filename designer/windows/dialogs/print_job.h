// Chosen parts of maps on paper: texts of all maps, then their logs, then the type trees of input cards.
#pragma once

#include "designer/kit/page_printer.h"
#include "designer/model/source/map_edit_doc.h"

namespace weft::designer {

struct PrintedParts {
    bool unresolvedRules = false, remarks = false, auditSettings = false;
    bool auditLog = false, buildResults = false, trace = false;
};

struct PrintJob {
    QList<MapNumber> maps;
    PrintedParts parts;
    QMap<MapNumber, QList<ShownResult>> cards;  ///< of outputs the rules, of inputs the type trees
};

/// False: stopped. A file that is missing is left out; one that cannot be read ends the files, and `problem` says so.
bool Print(PagePrinter&, const CMapEditDoc&, const PrintJob&, QString* problem);

}  // namespace weft::designer
