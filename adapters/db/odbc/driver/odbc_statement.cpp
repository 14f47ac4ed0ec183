#include "adapters/db/odbc/driver/odbc_statement.h"

#include <algorithm>
#include <cstring>

#include "adapters/db/odbc/driver/sql_types.h"
#include "adapters/db/odbc/handles/calls.h"
#include "host/texts.h"

namespace weft::db {
namespace {

static_assert(sizeof(SQLLEN) == sizeof(long));

/// Longer columns are read by pieces.
constexpr size_t kLongestBound = 8 * 1024, kPiece = 64 * 1024;

SQLSMALLINT CType(bool isBinary) {
    return isBinary ? SQL_C_BINARY : SQL_C_CHAR;
}

/// A name that no rule could use is replaced, as type trees made of such a query have it.
std::string ResultName(const char* name, int& expressions) {
    const auto isPart = [](char c) {
        return (UpperAscii(c) >= 'A' && UpperAscii(c) <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '$' ||
               c == '#' || uint8_t(c) >= 0x80;
    };
    const std::string_view view = name;
    const bool isName = !view.empty() && !(view[0] >= '0' && view[0] <= '9') && std::ranges::all_of(view, isPart);
    return isName ? std::string(view) : "Expr" + std::to_string(expressions++);
}

}  // namespace

int QueryStatement::Prepare(const std::string& sql) {
    if (!statement_.Handle()) return DB_NO_STATEMENT;
    return statement_.Prepare(sql) ? 0 : connection_.Report(statement_.Why("SQLPrepare"), DB_PREPARE_FAILED);
}

int QueryStatement::Bind(size_t place, const Column* column, const Value& value) {
    while (parameters_.size() <= place) parameters_.emplace_back();
    Cell& cell = parameters_[place];
    const bool isBinary = column && column->kind == ValueKind::Binary;
    // Only a value that does not fit moves the buffer, and is told to the client again.
    const bool isNew = cell.buffer.size() <= value.text.size();
    if (isNew) cell.buffer.resize(std::max<size_t>(64, value.text.size() * 2) + 1);
    std::memcpy(cell.buffer.data(), value.text.c_str(), value.text.size() + 1);
    cell.length = value.isNull ? SQL_NULL_DATA : long(value.text.size());
    if (!isNew) return 0;

    // Characters for everything that is no binary: databases turn them into their numbers and dates.
    const bool isText = !column || column->kind <= ValueKind::FixedText;
    const SQLSMALLINT type = isBinary ? SQL_VARBINARY : isText && !column ? SQL_VARCHAR : SQLSMALLINT(column->type);
    const SQLULEN precision = column && column->precision > 0 ? SQLULEN(column->precision) : cell.buffer.size();
    const SQLRETURN code = SQLBindParameter(statement_.Handle(), SQLUSMALLINT(place + 1), SQL_PARAM_INPUT,
                                            CType(isBinary), type, precision, SQLSMALLINT(column ? column->scale : 0),
                                            cell.buffer.data(), SQLLEN(cell.buffer.size()), &cell.length);
    constexpr int kBindFailed = -1055;
    return Succeeded(code) ? 0 : connection_.Report(statement_.Why("SQLBindParameter"), kBindFailed);
}

int QueryStatement::Execute() {
    const int code = statement_.Execute();
    return Succeeded(SQLRETURN(code)) || code == SQL_NO_DATA
               ? 0
               : connection_.Report(statement_.Why("SQLExecute"), DB_EXECUTE_FAILED);
}

int QueryStatement::Run(std::span<const Column* const> columns, std::span<const Value* const> values, int64_t& rows) {
    for (size_t i = 0; i < values.size(); ++i) {
        if (const int code = Bind(i, columns[i], *values[i])) return code;
    }
    const int code = Execute();
    SQLLEN count = -1;
    if (code == 0) SQLRowCount(statement_.Handle(), &count);
    rows = count;
    statement_.Close();
    return code;
}

int QueryStatement::Query(const std::string& sql, std::span<const std::string> binds) {
    if (const int code = Prepare(sql)) return code;
    for (size_t i = 0; i < binds.size(); ++i) {
        if (const int code = Bind(i, nullptr, {binds[i], false})) return code;
    }
    return Execute();
}

int QueryStatement::Describe(std::vector<Column>& columns) {
    SQLSMALLINT count = 0;
    if (!Succeeded(SQLNumResultCols(statement_.Handle(), &count))) {
        return connection_.Report(statement_.Why("SQLNumResultCols"), DB_DESCRIBE_FAILED);
    }
    connection_.trace.Line(count > 0 ? "The columns are of the following types:" : "No result columns were found.");
    int expressions = 1000;
    results_.clear();
    for (SQLUSMALLINT place = 1; place <= count; ++place) {
        SQLCHAR name[256] = {};
        SQLSMALLINT type = 0, scale = 0, nullable = 0;
        SQLULEN precision = 0;
        SQLLEN isOwn = 0, isUpdatable = SQL_ATTR_WRITE;
        if (!Succeeded(SQLDescribeCol(statement_.Handle(), place, name, sizeof name, nullptr, &type, &precision, &scale,
                                      &nullable))) {
            return connection_.Report(statement_.Why("SQLDescribeCol"), DB_DESCRIBE_FAILED);
        }
        SQLColAttributes(statement_.Handle(), place, SQL_COLUMN_AUTO_INCREMENT, nullptr, 0, nullptr, &isOwn);
        SQLColAttributes(statement_.Handle(), place, SQL_COLUMN_UPDATABLE, nullptr, 0, nullptr, &isUpdatable);
        Column column;
        column.name = ResultName(reinterpret_cast<char*>(name), expressions);
        SetType(column, type, int(std::min<SQLULEN>(precision, INT32_MAX)), scale);
        column.isNullable = nullable != SQL_NO_NULLS;
        Refine(place - size_t{1}, column);
        column.isOwn = isOwn != 0 || isUpdatable == SQL_ATTR_READONLY;
        connection_.trace.Line("   Column %d (%s) type is %s, precision is %d%s.", place, column.name,
                               column.typeName.empty() ? TypeName(type) : column.typeName, column.precision,
                               column.isOwn ? ", not loaded" : "");
        Cell& cell = results_.emplace_back();
        cell.isBinary = column.kind == ValueKind::Binary;
        cell.isLong = column.type == SQL_LONGVARCHAR || column.type == SQL_WLONGVARCHAR ||
                      column.type == SQL_LONGVARBINARY || precision > kLongestBound;
        columns.push_back(std::move(column));
    }
    return 0;
}

int QueryStatement::Fetch(Row& row) {
    const SQLRETURN code = SQLFetch(statement_.Handle());
    if (code == SQL_NO_DATA) return DB_NO_MORE_ROWS;
    if (!Succeeded(code)) return connection_.Report(statement_.Why("SQLFetch"), DB_FETCH_FAILED);
    row.resize(results_.size());
    for (size_t i = 0; i < results_.size(); ++i) {
        if (results_[i].isLong) continue;
        if (const int failed = ReadAll(i, row[i])) return failed;
    }
    return 0;
}

/// What a column says of its lengths need not be true: the value is read until it ends.
int QueryStatement::ReadAll(size_t column, Value& value) {
    value.text.clear();
    for (bool goesOn = true, isFirst = true; goesOn; isFirst = false) {
        bool isNull = false;
        if (const int code = ReadPiece(column, value.text, isNull, goesOn)) return code;
        if (isFirst) value.isNull = isNull;
    }
    return 0;
}

int QueryStatement::ReadPiece(size_t column, std::string& piece, bool& isNull, bool& goesOn) {
    Cell& cell = results_[column];
    if (cell.buffer.empty()) cell.buffer.resize(cell.isLong ? kPiece : 512);
    SQLLEN length = 0;
    const SQLRETURN code = SQLGetData(statement_.Handle(), SQLUSMALLINT(column + 1), CType(cell.isBinary),
                                      cell.buffer.data(), SQLLEN(cell.buffer.size()), &length);
    goesOn = false;
    isNull = length == SQL_NULL_DATA;
    if (code == SQL_NO_DATA || (Succeeded(code) && isNull)) return 0;
    if (!Succeeded(code)) return connection_.Report(statement_.Why("SQLGetData"), DB_LONG_VALUE_FAILED);
    const size_t room = cell.buffer.size() - (cell.isBinary ? 0 : 1);
    goesOn = length == SQL_NO_TOTAL || size_t(length) > room;
    piece.append(cell.buffer.data(), goesOn ? room : size_t(length));
    return 0;
}

int QueryStatement::Call(const std::string& sql, std::span<const Column* const> parameters, Row& values) {
    constexpr size_t kLeastRoom = 4000;  // databases are vague about how long a result may become
    if (const int code = Prepare(sql)) return code;
    parameters_.resize(values.size());
    for (size_t i = 0; i < values.size(); ++i) {
        Cell& cell = parameters_[i];
        const Column& column = *parameters[i];
        cell.buffer.assign(std::max({kLeastRoom, column.longest, values[i].text.size()}) + 1, '\0');
        std::memcpy(cell.buffer.data(), values[i].text.data(), values[i].text.size());
        cell.length = values[i].isNull ? SQL_NULL_DATA : long(values[i].text.size());
        constexpr SQLSMALLINT kDirections[] = {SQL_PARAM_INPUT, SQL_PARAM_OUTPUT, SQL_PARAM_INPUT_OUTPUT,
                                               SQL_PARAM_OUTPUT};
        const bool isBinary = column.kind == ValueKind::Binary;
        const SQLRETURN code =
            SQLBindParameter(statement_.Handle(), SQLUSMALLINT(i + 1), kDirections[size_t(column.passing)],
                             CType(isBinary), SQLSMALLINT(column.type), SQLULEN(std::max(column.precision, 1)),
                             SQLSMALLINT(column.scale), cell.buffer.data(), SQLLEN(cell.buffer.size()), &cell.length);
        if (!Succeeded(code)) return connection_.Report(statement_.Why("SQLBindParameter"), DB_EXECUTE_FAILED);
    }
    if (const int code = Execute()) return code;
    for (size_t i = 0; i < values.size(); ++i) {
        if (parameters[i]->passing == Passing::In) continue;
        const Cell& cell = parameters_[i];
        values[i].isNull = cell.length == SQL_NULL_DATA;
        values[i].text = values[i].isNull
                             ? ""
                             : std::string(cell.buffer.data(), std::min(size_t(cell.length), cell.buffer.size() - 1));
    }
    statement_.Close();
    return 0;
}

}  // namespace weft::db
