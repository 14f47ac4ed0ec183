// The export of a map for a real-time integration service. The integration file is written by a module that is no part
// of this system.
#pragma once

#include "designer/model/base/outcome.h"
#include "designer/model/export/card_analysis.h"
#include "formats/calls/integration_export.h"

namespace weft::designer {

/// Whether the module is installed; loads nothing.
bool HasIntegrationExport();

struct IntegrationExport {
    QString file, compiledMap, remark;
    QString map;
    MapNumber number = MapNumber::None;
    QList<ExportedCard> cards;
};
/// The names that are proposed at first.
IntegrationExport IntegrationExportOf(const StoredSource&, MapNumber);
/// Refused when the module is missing or reports a failure.
Outcome WriteIntegrationFile(const IntegrationExport&);
/// To this entry of a module that is loaded.
Outcome HandOver(const IntegrationExport&, CreateNQMFileFunction*);

}  // namespace weft::designer
