#include "adapters/db/odbc/driver/sql_types.h"

#include <algorithm>

#include "adapters/db/odbc/handles/calls.h"

namespace weft::db {
namespace {

struct SqlType {
    int type;
    const char* name;
    ValueKind kind;
    size_t width = 0;  ///< characters; 0: by the precision
};

constexpr SqlType kTypes[] = {
    {SQL_CHAR, "CHAR", ValueKind::FixedText},
    {SQL_VARCHAR, "VARCHAR", ValueKind::Text},
    {SQL_LONGVARCHAR, "LONGVARCHAR", ValueKind::Text},
    {SQL_WCHAR, "UNICODE", ValueKind::FixedText},
    {SQL_WVARCHAR, "UNICODE_VARCHAR", ValueKind::Text},
    {SQL_WLONGVARCHAR, "UNICODE_LONGVARCHAR", ValueKind::Text},
    {SQL_BIT, "BIT", ValueKind::Whole, 1},
    {SQL_TINYINT, "TINYINT", ValueKind::Whole, 4},
    {SQL_SMALLINT, "SMALLINT", ValueKind::Whole, 6},
    {SQL_INTEGER, "INTEGER", ValueKind::Whole, 11},
    {SQL_BIGINT, "BIGINT", ValueKind::Whole, 20},
    {SQL_NUMERIC, "NUMERIC", ValueKind::Decimal},
    {SQL_DECIMAL, "DECIMAL", ValueKind::Decimal},
    {SQL_REAL, "REAL", ValueKind::Float, 24},
    {SQL_FLOAT, "FLOAT", ValueKind::Float, 24},
    {SQL_DOUBLE, "DOUBLE", ValueKind::Float, 24},
    {SQL_BINARY, "BINARY", ValueKind::Binary},
    {SQL_VARBINARY, "VARBINARY", ValueKind::Binary},
    {SQL_LONGVARBINARY, "LONGVARBINARY", ValueKind::Binary},
    {SQL_DATE, "DATE", ValueKind::Date, 10},
    {SQL_TIME, "TIME", ValueKind::Time, 8},
    {SQL_TIMESTAMP, "TIMESTAMP", ValueKind::Timestamp, 26},
    {SQL_TYPE_DATE, "DATE", ValueKind::Date, 10},
    {SQL_TYPE_TIME, "TIME", ValueKind::Time, 8},
    {SQL_TYPE_TIMESTAMP, "TIMESTAMP", ValueKind::Timestamp, 26},
};

const SqlType* Find(int type) {
    const auto found = std::ranges::find(kTypes, type, &SqlType::type);
    return found == std::end(kTypes) ? nullptr : found;
}

}  // namespace

void SetType(Column& column, int type, int precision, int scale) {
    const SqlType* row = Find(type);
    column.type = type;
    column.precision = precision;
    column.scale = scale;
    column.kind = row ? row->kind : ValueKind::Text;
    constexpr size_t kSignAndPoint = 2;
    column.width = row && row->width != 0
                       ? row->width
                       : size_t(std::max(precision, 0)) + (column.kind == ValueKind::Decimal ? kSignAndPoint : 0);
    if (column.kind <= ValueKind::FixedText || column.kind == ValueKind::Binary)
        column.longest = size_t(std::max(precision, 0));
}

const char* TypeName(int type) {
    const SqlType* row = Find(type);
    return row ? row->name : "<unknown>";
}

}  // namespace weft::db
