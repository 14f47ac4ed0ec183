// Short ways to what a database's adapter object says, beside those of platform/object_values.h.

#pragma once

#include <string>

#include "adapters/db/database_adapter.h"
#include "platform/maps.h"
#include "platform/object_values.h"

namespace weft::db {

inline DBSETTINGS* SettingsOf(QPIOBJ* adapter) {
    void* settings = nullptr;
    qpiPropertyGetPtr(adapter, QPI_ADAPT_PRIVATE, 0, &settings);
    return static_cast<DBSETTINGS*>(settings);
}

/// Tells the map's callers how far the work is. False: somebody wants it to stop.
inline bool ReportStatus(QPIOBJ* adapter, const std::string& text) {
    QPIOBJ* map = MapOf(adapter);
    int goesOn = 1;
    return !map || qpiMapReportStatus(map, text.c_str(), &goesOn) != 0 || goesOn != 0;
}

}  // namespace weft::db
