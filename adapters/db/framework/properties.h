// Short ways to what an adapter object says. A property that is not there reads as 0 or empty.

#pragma once

#include <string>

#include "adapters/db/database_adapter.h"
#include "platform/adapters.h"
#include "platform/cards.h"
#include "platform/maps.h"

namespace weft::db {

inline int IntegerOf(QPIOBJ* object, int property) {
    int value = 0;
    qpiPropertyGetInteger(object, property, 0, &value);
    return value;
}

inline std::string TextOf(QPIOBJ* object, int property) {
    const char* text = nullptr;
    int length = 0;
    if (qpiPropertyGetText(object, property, 0, &text, &length) != 0 || !text) return {};
    return {text, static_cast<size_t>(length)};
}

inline DBSETTINGS* SettingsOf(QPIOBJ* adapter) {
    void* settings = nullptr;
    qpiPropertyGetPtr(adapter, QPI_ADAPT_PRIVATE, 0, &settings);
    return static_cast<DBSETTINGS*>(settings);
}

/// Null when the adapter has no card of a map.
inline QPIOBJ* MapOf(QPIOBJ* adapter) {
    QPIOBJ *card = nullptr, *map = nullptr;
    if (qpiAdaptGetCardObject(adapter, &card) != 0 || qpiCardGetMapObject(card, &map) != 0) return nullptr;
    return map;
}

/// Tells the map's callers how far the work is. False: somebody wants it to stop.
inline bool ReportStatus(QPIOBJ* adapter, const std::string& text) {
    QPIOBJ* map = MapOf(adapter);
    int goesOn = 1;
    return !map || qpiMapReportStatus(map, text.c_str(), &goesOn) != 0 || goesOn != 0;
}

}  // namespace weft::db
