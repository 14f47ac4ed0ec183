// The adapter for SQL Server and whatever else people reach by a data link.
#include "adapters/db/oledb/provider_connection.h"

namespace weft::db {

const char* const kDatabaseName = "OLE DB / SQL7";
const int kFreeingNothing = 0;

std::unique_ptr<Connection> NewConnection() {
    return std::make_unique<ProviderConnection>();
}

}  // namespace weft::db
