// The adapter for Oracle databases.
#include "adapters/db/oracle/oracle_connection.h"

namespace weft::db {

const char* const kDatabaseName = "Oracle10g";
const int kFreeingNothing = -1043;

std::unique_ptr<Connection> NewConnection() {
    return std::make_unique<OracleConnection>();
}

int ListSources(std::vector<std::string>&) {
    return 0;
}

}  // namespace weft::db
