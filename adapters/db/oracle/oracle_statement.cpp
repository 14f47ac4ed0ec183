/*
 * Translates values between the form that Oracle's client uses and the texts that the database
 * takes, around what the base statement does. On the way in, Run and Call pass them through
 * DatabaseForm; on the way out, Fetch and Call pass them through Finish. Prepare keeps the
 * original text for rows with large values, and Describe keeps the columns by which Fetch finishes
 * its rows, so Describe has to come before Fetch.
 */
#include "adapters/db/oracle/oracle_statement.h"

#include <algorithm>
#include <utility>

#include "adapters/db/odbc/handles/calls.h"
#include "adapters/db/oracle/composite_text.h"
#include "adapters/db/oracle/oracle_types.h"
#include "adapters/db/oracle/statement_text.h"
#include "adapters/db/oracle/value_in_pieces.h"

namespace weft::db {
namespace {

/// What the database gets in another form: objects as one text, dates without parts of seconds, which would round them,
/// times with the name of a zone alone.
bool HasOwnForm(const Column& column) {
    return IsGroup(column.kind) || IsOracleDate(column) || column.hasZone;
}

/// "2004-07-15 13:05:09 Europe/Berlin CEST" without the last word.
std::string_view WithoutSummerTime(std::string_view text) {
    // The last word goes only when a zone with a slash stands before it. In "2004-07-15 13:05:09
    // Europe/Berlin" the last space is at 19 and the slash at 26, so nothing is cut; with " CEST"
    // behind, the last space is at 33 and the word goes. Without a slash, find gives npos and the
    // text stays whole.
    const size_t last = text.rfind(' ');
    const bool hasZone = text.find('/') < last && last != text.npos;
    return hasZone ? text.substr(0, last) : text;
}

// Expects a column for which HasOwnForm holds, so what reaches the last line is a date:
// "2004-07-15 13:05:09.50" loses ".50", and a text without a point stays whole.
Value DatabaseForm(const Column& column, const Value& value) {
    if (value.isNull) return value;
    if (IsGroup(column.kind)) return {CompositeText(column, value), false};
    if (column.hasZone) return {std::string(WithoutSummerTime(value.text)), false};
    return {value.text.substr(0, value.text.find('.')), false};
}

}  // namespace

int OracleStatement::Prepare(const std::string& sql) {
    // Kept as it was written, because RunWithPieces looks for the original markers, which ToOdbc
    // replaces.
    text_ = sql;
    return QueryStatement::Prepare(ToOdbc(sql, oracle_.IsPostgres()));
}

/// What lies in pieces is put together by the statement, so this row has one of its own.
int OracleStatement::RunWithPieces(std::span<const Column* const> columns, std::span<const Value* const> values,
                                   int64_t& rows) {
    std::string text = text_;
    std::vector<const Column*> otherColumns;
    std::vector<const Value*> others;
    for (size_t i = 0; i < values.size(); ++i) {
        const std::string marker = MarkerText(i);
        const size_t at = text.find(marker);
        // Ordinary values keep their order and are bound to the markers that remain.
        if (!values[i]->large) {
            otherColumns.push_back(columns[i]);
            others.push_back(values[i]);
            continue;
        }
        if (at != text.npos)
            text.replace(at, marker.size(), static_cast<const ValueInPieces&>(*values[i]->large).Sql());
    }
    // The text differs from row to row, so a second statement runs it, and this one stays prepared
    // for the next row. No large value is left in the list, so its Run does not come back here.
    OracleStatement statement(oracle_, session_);
    if (const int code = statement.Prepare(text)) return code;
    return statement.Run(otherColumns, others, rows);
}

int OracleStatement::Run(std::span<const Column* const> columns, std::span<const Value* const> values, int64_t& rows) {
    if (std::ranges::any_of(values, [](const Value* value) { return value->large != nullptr; })) {
        return RunWithPieces(columns, values, rows);
    }
    // PostgreSQL's client knows bytes only where the type is its own, and no other name of it.
    const auto isBinary = [&](const Column& column) {
        return column.kind == ValueKind::Binary && oracle_.IsPostgres();
    };
    // The common case: nothing needs another form, so the caller's values are bound without
    // copying them.
    if (std::ranges::none_of(columns, [&](const Column* column) { return HasOwnForm(*column) || isBinary(*column); })) {
        return QueryStatement::Run(columns, values, rows);
    }
    // Static because `types` holds its address while the statement runs.
    static const Column kText{.type = SQL_VARCHAR};
    Row forms;
    std::vector<const Column*> types(columns.begin(), columns.end());
    for (size_t i = 0; i < values.size(); ++i) {
        const Column& column = *columns[i];
        // Works on copies, so the caller's values keep their form.
        forms.push_back(HasOwnForm(column) ? DatabaseForm(column, *values[i]) : *values[i]);
        if (!isBinary(column)) continue;
        types[i] = &kText;
        if (!forms[i].isNull) forms[i].text = BinaryText(forms[i].text);
    }
    // The addresses are taken only when `forms` is complete, since adding to it can move its
    // elements.
    std::vector<const Value*> places;
    for (const Value& form : forms) places.push_back(&form);
    return QueryStatement::Run(types, places, rows);
}

int OracleStatement::Describe(std::vector<Column>& columns) {
    const int code = QueryStatement::Describe(columns);
    described_ = columns;
    return code;
}

void OracleStatement::Refine(size_t place, Column& column) {
    const auto attribute = [&](SQLUSMALLINT what) {
        char text[256] = {};
        // ODBC counts columns from 1, `place` from 0. The return value is not needed: the buffer
        // starts as zeros, so an attribute that the driver does not set reads as empty.
        SQLColAttribute(statement_.Handle(), SQLUSMALLINT(place + 1), what, text, sizeof text, nullptr, nullptr);
        return std::string(text);
    };
    const std::string table = attribute(SQL_DESC_BASE_TABLE_NAME);
    // The result's own type name comes first. A column that comes straight from a table is then
    // refined by its declaration there; an expression has no base table and keeps the first
    // answer.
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
        // The text moves into the parts and is emptied, so the value is not held twice.
        value.parts = CompositeParts(column, std::exchange(value.text, {}));
    } else if (column.hasZone) {
        // Only a text with a time gets the zone of the session; one without a colon, such as
        // "infinity", is left alone.
        if (value.text.find(':') != value.text.npos) value.text += ' ' + oracle_.Zone();
    } else if (column.kind == ValueKind::Timestamp && value.text.size() < column.width && !value.text.ends_with("BC")) {
        constexpr size_t kDay = 10;  // of PostgreSQL's own dates
        // With a width of 26, "2004-07-15" grows to 19 characters, gets its point and is filled up
        // to "2004-07-15 00:00:00.000000". With a width of 19 the next line ends it before a point
        // is added.
        if (value.text.size() == kDay) value.text += " 00:00:00";
        if (value.text.size() == column.width) return;
        if (value.text.find('.') == value.text.npos) value.text += '.';
        value.text.resize(column.width, '0');  // all places of the seconds' parts
    }
}

int OracleStatement::Call(const std::string& sql, std::span<const Column* const> parameters, Row& values) {
    for (size_t i = 0; i < values.size(); ++i) {
        // What PL/SQL takes as a LONG.
        constexpr size_t kLongest = 32512;
        // Too long a text is no error: the warning goes to lastError and the trace, and the call
        // goes on with the shortened value.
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
    const int code = QueryStatement::Call(ToOdbc(sql, oracle_.IsPostgres()), parameters, values);
    // Done only after success; when the call fails, the values stay in the form they were sent in
    // or the base class left them in.
    for (size_t i = 0; i < values.size() && code == 0; ++i) Finish(*parameters[i], values[i]);
    return code;
}

}  // namespace weft::db
