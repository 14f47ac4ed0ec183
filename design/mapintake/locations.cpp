// Folders and names of audit logs, traces, work files and backups. The folder comes first; both together are one text.

#include "design/mapintake/importer.h"
#include "host/texts.h"

namespace weft::mapintake {

// Goes by location_, which the element around this one has set, as BeginAuditLocation and
// BeginWorkSpace do. The folder replaces the old path, so a name added before it would be lost.
void Importer::TakeDirectory(const Tag& tag) {
    const bool isCustom = tag.variant == "Custom";
    const std::string folder = reader_.Text(tag);
    switch (location_) {
        case Location::Audit:
            options_.bUseQMCforAudit = !isCustom;
            return SetPath(options_.szAuditDir, folder);
        case Location::Trace:
            options_.bUseQMCforTrace = !isCustom;
            return SetPath(options_.szTraceDir, folder);
        case Location::Work:
            options_.bUseQMCforWork = !isCustom;
            return SetPath(options_.szWorkDir, folder);
        case Location::Backup:
            cardNumbers_.bMapDirectory = isCustom;
            card_.backup = folder;
    }
}

void Importer::TakeFileName(const Tag& tag) {
    const bool isDefault = tag.variant == "Default", isUnique = tag.variant == "Unique";
    const bool appends = tag["action"] == "Append";
    const std::string name = reader_.Text(tag);
    // Adds to what the array holds: the folder "logs/" and the name "trade.log" give
    // "logs/trade.log". The sum is a string of its own before SetPath overwrites the array it was
    // read from.
    const auto append = [&name](std::span<char> path) {
        SetPath(path, std::string(TextView(path.data(), path.size())) + name);
    };
    switch (location_) {
        case Location::Audit:
            options_.bUniqueLog = isUnique;
            // A unique log keeps the bare folder as its path; the default and append flags stay as
            // they were.
            if (isUnique) return;
            options_.bDefaultAuditFileName = isDefault;
            options_.bAppendLog = appends;
            return append(options_.szAuditDir);
        case Location::Trace:
            options_.bDefaultTraceFileName = isDefault;
            return append(options_.szTraceDir);
        case Location::Work:
            // The name has been read by now, which moves the reader past it, but it is not kept.
            return;
        case Location::Backup:
            cardNumbers_.bUniqueBackup = isUnique;
            cardNumbers_.bAppendBackup = appends;
            card_.backup += name;
    }
}

}  // namespace weft::mapintake
