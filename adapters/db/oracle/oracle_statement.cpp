#include "adapters/db/oracle/oracle_statement.h"

#include <algorithm>
#include <utility>

#include "adapters/db/odbc/handles/calls.h"
#include "adapters/db/oracle/composite_text.h"
#include "adapters/db/oracle/oracle_types.h"
#include "adapters/db/oracle/statement_text.h"

namespace weft::db {
namespace {

/// As the database is to get it: objects as one text, dates without parts of seconds, which would round them, times
/// with the name of a zone alone.
bool HasOwnForm(const Column& column) {
    return IsGroup(column.kind) || IsOracleDate(column) || HasZone(column);
}

/// "2004-07-15 13:05:09 Europe/Berlin CEST" without the last word.
std::string_view WithoutSummerTime(std::string_view text) {
    const size_t last = text.rfind(' ');
    const bool hasZone = text.find('/') < last && last != text.npos;
    return hasZone ? text.substr(0, last) : text;
}

Value DatabaseForm(const Column& column, const Value& value) {
    if (value.isNull) return value;
    if (IsGroup(column.kind)) return {CompositeText(column, value), false};
    if (HasZone(column)) return {std::string(WithoutSummerTime(value.text)), false};
    return {value.text.substr(0, value.text.find('.')), false};
}

}  // namespace

int OracleStatement::Prepare(const std::string& sql) {
    return QueryStatement::Prepare(ToOdbc(sql, oracle_.IsPostgres()));
}

int OracleStatement::Run(std::span<const Column* const> columns, std::span<const Value* const> values, int64_t& rows) {
    if (std::ranges::none_of(columns, [](const Column* column) { return HasOwnForm(*column); })) {
        return QueryStatement::Run(columns, values, rows);
    }
    Row forms;
    for (size_t i = 0; i < values.size(); ++i) {
        forms.push_back(HasOwnForm(*columns[i]) ? DatabaseForm(*columns[i], *values[i]) : *values[i]);
    }
    std::vector<const Value*> places;
    for (const Value& form : forms) places.push_back(&form);
    return QueryStatement::Run(columns, places, rows);
}

int OracleStatement::Describe(std::vector<Column>& columns) {
    const int code = QueryStatement::Describe(columns);
    described_ = columns;
    return code;
}

void OracleStatement::Refine(size_t place, Column& column) {
    const auto attribute = [&](SQLUSMALLINT what) {
        char text[256] = {};
        SQLColAttribute(statement_.Handle(), SQLUSMALLINT(place + 1), what, text, sizeof text, nullptr, nullptr);
        return std::string(text);
    };
    const std::string table = attribute(SQL_DESC_BASE_TABLE_NAME);
    SetDeclaredType(column, attribute(SQL_DESC_TYPE_NAME));
    if (!table.empty())
        oracle_.Refine(column, attribute(SQL_DESC_SCHEMA_NAME), table, attribute(SQL_DESC_BASE_COLUMN_NAME));
}

int OracleStatement::Fetch(Row& row) {
    const int code = QueryStatement::Fetch(row);
    if (code != 0) return code;
    for (size_t i = 0; i < described_.size(); ++i) Finish(described_[i], row[i]);
    return 0;
}

/// As Oracle's own client hands it out.
void OracleStatement::Finish(const Column& column, Value& value) const {
    if (value.isNull) return;
    if (IsGroup(column.kind)) {
        value.parts = CompositeParts(column, std::exchange(value.text, {}));
    } else if (HasZone(column)) {
        if (value.text.find(':') != value.text.npos) value.text += ' ' + oracle_.Zone();
    } else if (column.kind == ValueKind::Timestamp && value.text.size() < column.width) {
        if (value.text.find('.') == value.text.npos) value.text += '.';
        value.text.resize(column.width, '0');  // all places of the seconds' parts
    }
}

int OracleStatement::Call(const std::string& sql, std::span<const Column* const> parameters, Row& values) {
    for (size_t i = 0; i < values.size(); ++i) {
        // What PL/SQL takes as a LONG.
        constexpr size_t kLongest = 32512;
        if (parameters[i]->typeName == "LONG" && values[i].text.size() > kLongest) {
            oracle_.lastError = FormatTemplate(
                "WARNING: The LONG parameter, %s, will be truncated from %d to %d bytes.  This is a PL/SQL limitation "
                "that is enforced by the Oracle adapter.",
                parameters[i]->name, values[i].text.size(), kLongest);
            oracle_.trace.Error("%s", oracle_.lastError);
            values[i].text = CutText(std::string_view(values[i].text), kLongest);
        }
        if (HasOwnForm(*parameters[i])) values[i] = DatabaseForm(*parameters[i], values[i]);
    }
    constexpr std::string_view kBegin = "begin ", kEnd = "; end;";
    const std::string_view call = std::string_view(sql).substr(kBegin.size(), sql.size() - kBegin.size() - kEnd.size());
    const bool isProcedure = oracle_.IsProcedure(call.substr(0, call.find('(')));
    const int code = isProcedure ? CallProcedure("call " + std::string(call), parameters, values)
                                 : QueryStatement::Call(sql, parameters, values);
    for (size_t i = 0; i < values.size() && code == 0; ++i) Finish(*parameters[i], values[i]);
    return code;
}

/// PostgreSQL answers a CALL with one row of all parameters that come back.
int OracleStatement::CallProcedure(const std::string& call, std::span<const Column* const> parameters, Row& values) {
    if (const int code = Prepare(call)) return code;
    for (size_t i = 0; i < values.size(); ++i) {
        const bool isOut = parameters[i]->passing == Passing::Out;
        if (const int code = Bind(i, parameters[i], isOut ? Value() : values[i])) return code;
    }
    if (const int code = Execute()) return code;
    std::vector<Column> results;
    if (const int code = QueryStatement::Describe(results)) return code;
    Row row;
    if (!results.empty()) {
        if (const int code = QueryStatement::Fetch(row)) return code;
    }
    for (size_t i = 0, result = 0; i < values.size() && result < row.size(); ++i) {
        if (parameters[i]->passing != Passing::In) values[i] = std::move(row[result++]);
    }
    statement_.Close();
    return 0;
}

}  // namespace weft::db
