// The adapter for every database with an ODBC driver.
#include "adapters/db/odbc/driver/odbc_connection.h"

namespace weft::db {

const char* const kDatabaseName = "ODBC";
const int kFreeingNothing = 0;

std::unique_ptr<Connection> NewConnection() {
    return std::make_unique<OdbcConnection>();
}

int ListSources(std::vector<std::string>& names) {
    names = DataSources();
    return 0;
}

}  // namespace weft::db
