// The adapter for Sybase databases.
#include "adapters/db/framework/name_array.h"
#include "adapters/db/framework/session.h"
#include "adapters/db/sybase/sybase_connection.h"
#include "adapters/db/sybase/sybase_exports.h"
#include "host/files.h"
#include "host/process.h"
#include "host/texts.h"

namespace weft::db {

const char* const kDatabaseName = "Sybase Adaptive Server";
const int kFreeingNothing = 0;

std::unique_ptr<Connection> NewConnection() {
    return std::make_unique<SybaseConnection>();
}

/// The sections of the client's file of servers; one of them tells what holds for all.
int ListSources(std::vector<std::string>& names) {
    // The variable SYBASE names the folder in which INI/SQL.INI is looked for. Its absence and
    // that of the file have different codes.
    constexpr int kNoFolder = -1071, kNoFile = -1074;
    const std::optional<std::string> folder = GetVariable("SYBASE");
    if (!folder) return kNoFolder;
    const std::optional<std::string> text = ReadTextFile(*folder + "/INI/SQL.INI");
    if (!text) return kNoFile;
    for (size_t at = 0; at < text->size();) {
        // The last line may lack its line feed; end is then the size of the text, and the step
        // past it ends the loop.
        const size_t end = std::min(text->find('\n', at), text->size());
        const std::string_view line(text->data() + at, end - at);
        const size_t closing = line.find(']');
        // Only a bracket in the first column opens a section. Whatever follows the closing one is
        // ignored, so "[SYB1]" with a carriage return behind it still gives SYB1. "[]" gives
        // nothing.
        const std::string_view name = line.starts_with('[') && closing != line.npos ? line.substr(1, closing - 1) : "";
        if (!name.empty() && name != "global") names.emplace_back(name);
        at = end + 1;
    }
    return 0;
}

}  // namespace weft::db

// Both results are cleared before the query, so a caller sees null and 0 after a failure of it.
extern "C" int32_t DBS_BuildDatabaseList(DBCONN* handle, char*** names, int32_t* count) {
    using namespace weft::db;
    if (!handle || !handle->connection || !names || !count) return DB_NO_SETTINGS;
    *names = nullptr;
    *count = 0;
    std::vector<std::string> found;
    // The cast holds because NewConnection makes no other kind of connection.
    const int code = static_cast<SybaseConnection&>(*handle->connection).ListDatabases(found);
    return code != 0 ? code : HandOut(found, names, count);
}
