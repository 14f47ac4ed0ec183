// All that is set for a map, as the map source keeps it: how it runs, what it is built for, where it lives.
#pragma once

#include "designer/model/settings/exec_options.h"

namespace weft::designer {

struct MapRecord {
    CDGExecOptions options;
    MapRuntime runtime = MapRuntime::Engine;
    std::optional<QString> reference;  ///< the file as stored, only of a referenced map
    bool operator==(const MapRecord&) const = default;
};
QList<SettingRow> MapRecordRows(MapRecord&);
QList<SettingRow> MapRecordRows(const MapRecord&);

}  // namespace weft::designer
