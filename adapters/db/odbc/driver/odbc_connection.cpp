#include "adapters/db/odbc/driver/odbc_connection.h"

#include <algorithm>
#include <thread>

#include "adapters/db/framework/properties.h"
#include "adapters/db/odbc/driver/odbc_statement.h"
#include "adapters/db/odbc/driver/sql_types.h"
#include "adapters/db/odbc/handles/calls.h"

namespace weft::db {
namespace {

/// Whether another attempt may help: nobody answered, or not in time.
bool MayPass(const Diagnostics& why) {
    constexpr std::string_view kStates[] = {"08001", "08004", "08S01", "S1T00", "S1000"};
    return std::ranges::any_of(why.records, [&](const Diagnostics::Record& record) {
        const bool isRefused = record.text.find("authentication failed") != std::string::npos;
        return !isRefused && std::ranges::find(kStates, record.state) != std::end(kStates);
    });
}

}  // namespace

int OdbcConnection::Report(const Diagnostics& why, int code) {
    if (why.records.empty()) trace.Error("SQLError: %s: No extended error information found", why.call);
    for (const Diagnostics::Record& record : why.records) {
        trace.Error("Error in %s\r\nMessage: %s\r\nSQL State: %s", why.call, record.text, record.state);
        lastError = record.text;
    }
    if (session_ && !session_->IsAlive()) isLost_ = true;
    return code;
}

int OdbcConnection::Connect(QPIOBJ* adapter) {
    constexpr int kVersion = 2;
    const std::string source = TextOf(adapter, DB_SOURCE), user = TextOf(adapter, DB_USER);
    const std::string password = TextOf(adapter, DB_PASSWORD);
    const int attempts = std::max(IntegerOf(adapter, QPI_ADAPT_RETRY_ATTEMPTS), 0);
    const std::chrono::seconds interval(std::max(IntegerOf(adapter, QPI_ADAPT_RETRY_INTERVAL), 0));
    for (int left = attempts;; --left) {
        session_ = std::make_shared<OdbcSession>(kVersion);
        Diagnostics why;
        if (session_->Connect(source, user, password, why)) break;
        Report(why, DB_CONNECT_FAILED);
        if (left == 0 || !MayPass(why)) return DB_CONNECT_FAILED;
        std::this_thread::sleep_for(interval);
    }
    quote_ = session_->Info(SQL_IDENTIFIER_QUOTE_CHAR);
    product_ = session_->Info(SQL_DBMS_NAME);
    trace.Line("Connected to %s %s.", product_, session_->Info(SQL_DBMS_VER));
    return 0;
}

bool OdbcConnection::IsAlive() {
    return !isLost_ && session_->IsAlive();
}

int OdbcConnection::End(bool rollBack) {
    // A commit in a new session of the driver's would succeed, and nothing be there.
    if (isLost_) return rollBack ? 0 : DB_COMMIT_FAILED;
    Diagnostics why;
    const bool isDone = session_->End(rollBack, why);
    trace.Line(rollBack ? "Transaction rollback %s." : "Transaction commit %s.", isDone ? "succeeded" : "failed");
    return isDone ? 0 : Report(why, rollBack ? DB_ROLLBACK_FAILED : DB_COMMIT_FAILED);
}

std::unique_ptr<Statement> OdbcConnection::NewStatement() {
    return std::make_unique<QueryStatement>(*this, session_);
}

int OdbcConnection::DescribeTable(const std::string& quotedName, std::vector<Column>& columns) {
    QueryStatement statement(*this, session_);
    if (const int code = statement.Prepare("SELECT * FROM " + quotedName + " WHERE 0 = 1")) return code;
    return statement.Describe(columns);
}

std::string OdbcConnection::CallText(const std::string& name, size_t markers, bool returnsValue) {
    std::string text = returnsValue ? "{?=call " : "{call ";
    text += name;
    for (size_t i = 0; i < markers; ++i) text += i == 0 ? "(?" : ",?";
    return text + (markers > 0 ? ")}" : "}");
}

}  // namespace weft::db
