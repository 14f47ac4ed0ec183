// The adapter for Ferrolite, over its ODBC driver.
#include "adapters/db/odbc/driver/odbc_connection.h"

namespace weft::db {
namespace {

constexpr OdbcBuild kBuild{
    .global = GlobalTransactions::None,
    .afterConnect = "SET LOCK MODE TO WAIT 30",
    .othersDriver = "ferrolite",
    .resultsAreRows = true,
};

}  // namespace

const char* const kDatabaseName = "Ferrolite";
const int kFreeingNothing = 0;

std::unique_ptr<Connection> NewConnection() {
    return std::make_unique<OdbcConnection>(kBuild);
}

int ListSources(std::vector<std::string>& names) {
    names = DataSources(kBuild.othersDriver);
    return 0;
}

}  // namespace weft::db

// Changes in this kind of database start no maps.
extern "C" {
int32_t DBS_BuildTrigger(DBTRIGGER*, int32_t) {
    return DB_NO_TRIGGERS;
}
int32_t DBS_WaitForTrigger(DBTRIGGER*) {
    return DB_NO_TRIGGERS;
}
}
