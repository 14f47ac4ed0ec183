// The adapter for SQL Server and whatever else people reach by a data link.
#include "adapters/db/framework/table_watch.h"
#include "adapters/db/oledb/provider_connection.h"

namespace weft::db {

const char* const kDatabaseName = "OLE DB / SQL7";

std::unique_ptr<Connection> NewConnection() {
    return std::make_unique<ProviderConnection>();
}

int ListSources(std::vector<std::string>& names) {
    names = DataSources();
    return 0;
}

}  // namespace weft::db

extern "C" {

int32_t DBS_BuildTrigger(DBTRIGGER* trigger, int32_t build) {
    return trigger ? weft::db::BuildTrigger(*trigger, build != 0) : 0;
}
int32_t DBS_WaitForTrigger(DBTRIGGER* trigger) {
    return weft::db::WaitForTrigger(*trigger);
}
void DBS_InterruptTrigger(DBTRIGGER* trigger) {
    weft::db::InterruptTrigger(*trigger);
}
}
