/*
 * Translates the type names that Oracle and PostgreSQL declare into a column's kind, width and
 * shown name, and into ODBC types. One table gives each name a family, and SetDeclaredType,
 * OdbcTypeOf and TypeText look it up through Find and then choose by that family. SetDeclaredType
 * reads the column's precision and scale, so they must be set before. MakeWidthsOfClient goes by
 * the typeName and kind that SetDeclaredType leaves, and so has to come after it.
 */
#include "adapters/db/oracle/oracle_types.h"

#include <algorithm>

#include "adapters/db/odbc/handles/calls.h"
#include "host/texts.h"

namespace weft::db {
namespace {

enum class Family : uint8_t { Number, Float, Text, Date, Timestamp, Long, Binary };

struct OracleType {
    std::string_view declared;  ///< in small letters
    Family family;
    std::string_view name;
    size_t width = 0;  ///< characters; 0: by the precision
};

// A DATE with its time, as YYYY-MM-DD HH:MI:SS, takes 19 characters.
constexpr size_t kDateWidth = 19, kZonedWidth = 64;

// Names of both databases lead to Oracle's words: "int4" is shown as NUMBER and "bytea" as BLOB.
constexpr OracleType kTypes[] = {
    {"number", Family::Number, "NUMBER"},
    {"numeric", Family::Number, "NUMBER"},
    {"int2", Family::Number, "NUMBER"},
    {"int4", Family::Number, "NUMBER"},
    {"int8", Family::Number, "NUMBER"},
    {"float", Family::Float, "FLOAT", 40},
    {"float4", Family::Float, "FLOAT", 40},
    {"float8", Family::Float, "FLOAT", 40},
    {"varchar2", Family::Text, "VARCHAR"},
    {"nvarchar2", Family::Text, "VARCHAR"},
    {"varchar", Family::Text, "VARCHAR"},
    {"char", Family::Text, "CHAR"},
    {"bpchar", Family::Text, "CHAR"},
    {"date", Family::Date, "DATE", kDateWidth},
    {"timestamp", Family::Timestamp, "TIMESTAMP"},
    {"timestamp without time zone", Family::Timestamp, "TIMESTAMP"},
    {"timestamptz", Family::Text, "TIMESTAMP WITH TIME ZONE", kZonedWidth},
    {"interval", Family::Text, "INTERVAL", kZonedWidth},
    {"interval year to month", Family::Text, "INTERVAL YEAR TO MONTH", kZonedWidth},
    {"interval day to second", Family::Text, "INTERVAL DAY TO SECOND", kZonedWidth},
    {"tid", Family::Text, "ROWID", 18},
    {"rowid", Family::Text, "ROWID", 18},
    {"long", Family::Long, "LONG"},
    {"text", Family::Long, "CLOB"},
    {"clob", Family::Long, "CLOB"},
    {"nclob", Family::Long, "CLOB"},
    {"blob", Family::Binary, "BLOB"},
    {"bytea", Family::Binary, "BLOB"},
    {"raw", Family::Binary, "RAW"},
    {"long raw", Family::Binary, "LONG RAW"},
};

const OracleType* Find(std::string_view declared) {
    const auto found =
        std::ranges::find_if(kTypes, [&](const OracleType& t) { return EqualFolded(t.declared, declared); });
    return found == std::end(kTypes) ? nullptr : found;
}

/// ODBC tells numbers without a precision as if they had this one.
bool HasPrecision(int precision, int scale) {
    constexpr int kUnlimited = 28, kUnlimitedScale = 6;
    // A column really declared as NUMBER(28,6) looks the same and counts as unlimited too, while
    // NUMBER(28,2) keeps its precision.
    return precision > 0 && !(precision == kUnlimited && scale == kUnlimitedScale);
}

void SetNumber(Column& column) {
    constexpr size_t kWidest = 40;
    if (!HasPrecision(column.precision, column.scale)) {
        column.kind = ValueKind::Decimal;
        column.precision = column.scale = 0;
        column.width = kWidest;
        return;
    }
    column.kind = column.scale == 0 ? ValueKind::Whole : ValueKind::Decimal;
    // Adds room for a sign and, with a scale, for the point: NUMBER(10) gets 11 and NUMBER(10,2)
    // gets 12. The larger of the two counts because a scale may exceed the precision: NUMBER(2,5)
    // gets 7.
    const int digits = column.scale == 0 ? column.precision + 1 : std::max(column.precision, column.scale) + 2;
    column.width = static_cast<size_t>(digits);
}

}  // namespace

bool SetDeclaredType(Column& column, std::string_view declared) {
    const OracleType* type = Find(declared);
    // An unknown name leaves the column untouched.
    if (!type) return false;
    column.typeName = TypeText(declared, column.precision, column.scale);
    column.hasZone = type->name == "TIMESTAMP WITH TIME ZONE";
    if (type->width != 0) column.width = type->width;
    switch (type->family) {
        case Family::Number:
            SetNumber(column);
            break;
        case Family::Float:
            column.kind = ValueKind::Float;
            break;
        case Family::Text:
            column.kind = type->name == "CHAR" ? ValueKind::FixedText : ValueKind::Text;
            if (type->width != 0) {  // passed as it is written
                column.type = SQL_VARCHAR;
                column.longest = column.precision = 0;
            }
            break;
        case Family::Date:
            column.kind = ValueKind::Timestamp;
            break;
        case Family::Timestamp: {
            constexpr size_t kPoint = 1;
            column.kind = ValueKind::Timestamp;
            // TIMESTAMP(6) gets 19 + 1 + 6 = 26; with scale 0 there is no point and it stays at
            // 19.
            column.width = kDateWidth + (column.scale > 0 ? kPoint + static_cast<size_t>(column.scale) : 0);
            break;
        }
        case Family::Long:
            column.kind = ValueKind::Text;
            column.longest = 0;
            break;
        case Family::Binary:
            column.kind = ValueKind::Binary;
            column.longest = 0;
            break;
    }
    return true;
}

void MakeWidthsOfClient(Column& column) {
    constexpr size_t kUnknownText = 4000;
    // Goes by the shown name, so columns declared as text or bytea are included, but LONG and RAW
    // are not.
    if (column.typeName == "CLOB" || column.typeName == "BLOB") column.width = column.longest = INT32_MAX;
    if (column.kind == ValueKind::Float) column.kind = ValueKind::Decimal;
    // Depends on the order of ValueKind: a kind inserted before FixedText would get this width as
    // well.
    if (column.kind <= ValueKind::FixedText && column.width == 0) column.width = kUnknownText;
}

int OdbcTypeOf(std::string_view declared) {
    // Looked up before the families, which would turn these whole numbers into SQL_NUMERIC and
    // float4 into SQL_DOUBLE. Unlike Find, the comparison minds capitals, so "INT4" ends up as
    // SQL_NUMERIC.
    constexpr std::pair<std::string_view, int> kExact[] = {
        {"int2", SQL_SMALLINT}, {"int4", SQL_INTEGER}, {"int8", SQL_BIGINT}, {"float4", SQL_REAL}};
    for (const auto& [name, type] : kExact) {
        if (name == declared) return type;
    }
    const OracleType* type = Find(declared);
    if (!type) return SQL_VARCHAR;
    switch (type->family) {
        case Family::Number:
            return SQL_NUMERIC;
        case Family::Float:
            return SQL_DOUBLE;
        case Family::Date:
        case Family::Timestamp:
            return SQL_TIMESTAMP;
        case Family::Binary:
            return SQL_VARBINARY;
        default:
            return SQL_VARCHAR;
    }
}

std::string TypeText(std::string_view declared, int precision, int scale) {
    const OracleType* type = Find(declared);
    if (!type) return UpperAscii(declared);
    const std::string name(type->name);
    // Types with a width in the table show no size: "rowid" gives ROWID, but "varchar2" with
    // precision 20 gives VARCHAR(20).
    const bool isSized = type->family == Family::Text && type->width == 0;
    if (type->family == Family::Number) {
        if (!HasPrecision(precision, scale)) return name;
        return name + "(" + std::to_string(precision) + (scale != 0 ? "," + std::to_string(scale) : "") + ")";
    }
    return isSized && precision > 0 ? name + "(" + std::to_string(precision) + ")" : name;
}

}  // namespace weft::db
