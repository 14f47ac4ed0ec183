// Running a map of the integration appliance: its client in Java, which is no part of the system, sends it there.
#pragma once

#include "designer/model/base/outcome.h"
#include "designer/model/source/map_edit_doc.h"

namespace weft::designer {

struct ApplianceCall {
    QString request;  ///< the map and its cards, each with its file
    QString address, url;
    bool keepsRequest = false, keepsResponse = false;
    bool retries = false;
    int retryCount = 0, retryInterval = 0;  ///< 0 without retries
};

/// Refused: a file is missing, or its path cannot be told to the appliance.
Outcome PlanApplianceRun(const CMapEditDoc&, MapNumber, ApplianceCall*);
/// So that nobody takes the logs of the run before for those of the next one.
void RemoveApplianceLogs(const CMapEditDoc&, MapNumber);

/// Waits for the appliance, and says how the run has ended.
QString RunOnAppliance(const ApplianceCall&);

/// "59:59", then "01:00:00".
QString ElapsedText(qint64 seconds);

}  // namespace weft::designer
