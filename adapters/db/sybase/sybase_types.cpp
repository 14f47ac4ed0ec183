/*
 * Describes Sybase columns from a table keyed by the server's user type numbers. Base types and
 * wire types are first turned into such a number, and SetSybaseType then fills a Column from the
 * row that has it. The other functions look the row up again by the number kept in the column, to
 * choose how values are sent and what traces print. Nothing is kept between calls, and a number
 * without a row is treated as text.
 */
#include "adapters/db/sybase/sybase_types.h"

#include <algorithm>

#include "host/texts.h"

namespace weft::db {
namespace {

/// What stands behind a type's name.
enum class Behind : uint8_t { Nothing, Length, Pairs, Digits };

// One row per user type. Its name becomes the start of the column's typeName, and `behind` decides
// whether a length or digits follow in parentheses. The note goes to TypeDescription alone, so
// typeName stays fit for a declaration.
struct SybaseType {
    int userType;
    const char* name;
    Behind behind;
    ValueKind kind;
    WireType wire;
    size_t width;  ///< characters; 0: by the length or the digits
    const char* note = "";
};

// The order matters to UserTypeOfWire, which takes the first row with a wire type. VARCHAR has to
// stay in front of SYSNAME, INT in front of USMALLINT and BIGINT in front of UINT, or columns
// known by their wire type alone would get the narrower or odder name.
constexpr SybaseType kTypes[] = {
    {1, "CHAR", Behind::Length, ValueKind::FixedText, WireType::Char, 0},
    {2, "VARCHAR", Behind::Length, ValueKind::Text, WireType::VarChar, 0},
    {3, "BINARY", Behind::Length, ValueKind::Binary, WireType::Binary, 0},
    {4, "VARBINARY", Behind::Length, ValueKind::Binary, WireType::VarBinary, 0},
    {5, "TINYINT", Behind::Nothing, ValueKind::Whole, WireType::TinyInt, 3, " [Strg1,Rng(0to255)]"},
    {6, "SMALLINT", Behind::Nothing, ValueKind::Whole, WireType::SmallInt, 6, " [Strg2,Rng(-32768to32767)]"},
    {7, "INT", Behind::Nothing, ValueKind::Whole, WireType::Int, 11, " [Strg2,Rng(-2147483648to2147483647)]"},
    {8, "FLOAT", Behind::Nothing, ValueKind::Float, WireType::Float, 24,
     " [or DOUBLE PRECISION(Strg8,AccuracyTo17digits)]"},
    {10, "NUMERIC", Behind::Digits, ValueKind::Decimal, WireType::Numeric, 0},
    {11, "MONEY", Behind::Nothing, ValueKind::Decimal, WireType::Money, 17,
     " [Strg8,Rng(-922337203685477.5808to922337203685477.5807)]"},
    {12, "DATETIME", Behind::Nothing, ValueKind::Timestamp, WireType::DateTime, 23,
     " [Strg8,Rng(Jan1,1753toDec31,9999)]"},
    {16, "BIT", Behind::Nothing, ValueKind::Whole, WireType::Bit, 1, " [Either 0 or 1. Value>1 IsTakenToBe 1]"},
    {18, "SYSNAME", Behind::Length, ValueKind::Text, WireType::VarChar, 0},
    {19, "TEXT", Behind::Nothing, ValueKind::Text, WireType::Text, 0, " [MaxSizeUpTo2Gb]"},
    {20, "IMAGE", Behind::Nothing, ValueKind::Binary, WireType::Image, 0, " [MaxSizeUpTo2Gb]"},
    {21, "SMALLMONEY", Behind::Nothing, ValueKind::Decimal, WireType::SmallMoney, 17,
     " [Strg4,Rng(-214748.3648to214748.3647)]"},
    {22, "SMALLDATETIME", Behind::Nothing, ValueKind::Timestamp, WireType::SmallDateTime, 16,
     " [Strg4,Rng(Jan1,1900toJun6,2079)]"},
    {23, "REAL", Behind::Nothing, ValueKind::Float, WireType::Real, 24, " [Strg4,AccuracyTo6digits]"},
    {24, "NCHAR", Behind::Length, ValueKind::FixedText, WireType::Char, 0},
    {25, "NVARCHAR", Behind::Length, ValueKind::Text, WireType::VarChar, 0},
    {26, "DECIMAL", Behind::Digits, ValueKind::Decimal, WireType::Decimal, 0},
    {34, "UNICHAR", Behind::Pairs, ValueKind::FixedText, WireType::Char, 0},
    {35, "UNIVARCHAR", Behind::Pairs, ValueKind::Text, WireType::VarChar, 0},
    {37, "DATE", Behind::Nothing, ValueKind::Date, WireType::Date, 10},
    {43, "BIGINT", Behind::Nothing, ValueKind::Whole, WireType::BigInt, 20},
    {44, "USMALLINT", Behind::Nothing, ValueKind::Whole, WireType::Int, 5},
    {45, "UINT", Behind::Nothing, ValueKind::Whole, WireType::BigInt, 10},
    {46, "UBIGINT", Behind::Nothing, ValueKind::Whole, WireType::BigInt, 20},
    {80, "timestamp", Behind::Nothing, ValueKind::Binary, WireType::VarBinary, 0, ", non-updatable"},
};
// These repeat numbers of rows in kTypes and must change together with them.
constexpr int kVarChar = 2, kVarBinary = 4, kBit = 16, kText = 19, kImage = 20, kReal = 23, kTimestamp = 80;

// A null result means a type that is not in the table; each caller has its own fallback for it.
const SybaseType* Find(int userType) {
    const auto found = std::ranges::find(kTypes, userType, &SybaseType::userType);
    return found == std::end(kTypes) ? nullptr : found;
}

/// By length 1, 2, 4 and 8, of types that may be NULL.
struct BaseType {
    int base, one, two, four, eight;
};
// Most rows give one answer for every length. The nullable ones differ: base 38 is TINYINT,
// SMALLINT, INT or BIGINT by its length, and 109 with 4 bytes is REAL (23), otherwise FLOAT (8).
constexpr BaseType kBaseTypes[] = {
    {34, 20, 20, 20, 20},  {35, 19, 19, 19, 19},  {37, 4, 4, 4, 4},      {38, 5, 6, 7, 43},     {39, 2, 2, 2, 2},
    {45, 3, 3, 3, 3},      {47, 1, 1, 1, 1},      {48, 5, 5, 5, 5},      {49, 37, 37, 37, 37},  {50, 16, 16, 16, 16},
    {52, 6, 6, 6, 6},      {55, 26, 26, 26, 26},  {56, 7, 7, 7, 7},      {58, 22, 22, 22, 22},  {59, 23, 23, 23, 23},
    {60, 11, 11, 11, 11},  {61, 12, 12, 12, 12},  {62, 8, 8, 8, 8},      {63, 10, 10, 10, 10},  {106, 26, 26, 26, 26},
    {108, 10, 10, 10, 10}, {109, 8, 8, 23, 8},    {110, 11, 11, 21, 11}, {111, 12, 12, 22, 12}, {122, 21, 21, 21, 21},
    {123, 37, 37, 37, 37}, {191, 43, 43, 43, 43},
};

}  // namespace

int UserTypeOfBase(int baseType, int length) {
    const auto row = std::ranges::find(kBaseTypes, baseType, &BaseType::base);
    // A number without a row is passed on as it is, so SetSybaseType may still know it as a user
    // type or fall back to the server's name.
    if (row == std::end(kBaseTypes)) return baseType;
    // Any length other than 1, 2 and 4 takes the last column, so 110 with an unexpected length
    // still becomes MONEY (11).
    return length == 1 ? row->one : length == 2 ? row->two : length == 4 ? row->four : row->eight;
}

// Gives -1 when no row has the wire type; SetSybaseType then finds nothing and treats the column
// as text.
int UserTypeOfWire(WireType type, int length) {
    constexpr int kFloatBytes = 4;
    if (type == WireType::LongChar) return kVarChar;
    if (type == WireType::LongBinary) return kVarBinary;
    // REAL and FLOAT may arrive under the same wire type, and only the size tells them apart. This
    // must come before the search, which would answer 8 for both.
    if (type == WireType::Float && length == kFloatBytes) return kReal;
    const auto found = std::ranges::find(kTypes, type, &SybaseType::wire);
    return found == std::end(kTypes) ? -1 : found->userType;
}

// Writes all that follows from the type into the column. An unknown type becomes text at least 40
// wide, under the server's name in capitals, and its `longest` is left as it was.
void SetSybaseType(Column& column, int userType, int length, int precision, int scale, std::string_view serverName) {
    const SybaseType* known = Find(userType);
    const bool hasPairs = known && known->behind == Behind::Pairs;
    // Negative numbers are raised to 0 before the casts, as they would become huge sizes. UNICHAR
    // and UNIVARCHAR take two bytes for a character: 60 bytes make "UNIVARCHAR(30)".
    const size_t size = static_cast<size_t>(std::max(length, 0)) / (hasPairs ? 2 : 1),
                 digits = static_cast<size_t>(std::max(precision, 0));
    column.type = userType;
    column.precision = precision;
    column.scale = scale;
    column.isSingle = userType == kReal;
    column.kind = known ? known->kind : ValueKind::Text;
    constexpr size_t kWidthOfOthers = 40;
    column.width = !known ? std::max(size, kWidthOfOthers) : known->width != 0 ? known->width : size;
    column.typeName = known ? std::string(known->name) : UpperAscii(serverName);
    // Replaces the width chosen above, as a length from the server says nothing about how much a
    // TEXT or IMAGE value holds.
    if (userType == kText || userType == kImage) column.width = column.longest = INT32_MAX;
    if (userType == kTimestamp) column.isOwn = true;
    if (!known) return;
    if (known->behind == Behind::Length || hasPairs) {
        column.longest = size;
        column.typeName += "(" + std::to_string(size) + ")";
    } else if (known->behind == Behind::Digits) {
        // Room for the sign and, if there are places, the point: NUMERIC(10,2) is 12 wide and
        // NUMERIC(10,0) is 11. Without places the column also counts as a whole number.
        column.width = digits + (scale == 0 ? 1 : 2);
        if (scale == 0) column.kind = ValueKind::Whole;
        column.typeName += FormatTemplate(scale == 0 ? "(%d)" : "(%d,%d)", precision, scale);
    }
}

// Reads type, kind and isSingle, so SetSybaseType has to run first. A FLOAT goes from 24
// characters to 8 bytes, a REAL to 4, and a BIT becomes text of a fixed length.
void MakeWidthsOfClient(Column& column) {
    constexpr size_t kSingle = 4, kDouble = 8;
    if (column.type == kBit) column.kind = ValueKind::FixedText;
    if (column.kind == ValueKind::Float) column.width = column.isSingle ? kSingle : kDouble;
}

// Unknown types go as text too, which leaves their conversion to the server.
WireType WireTypeOf(const Column& column) {
    const SybaseType* known = Find(column.type);
    // The server reads dates better than the client.
    return !known || IsDate(known->kind) ? WireType::Char : known->wire;
}

std::string TypeDescription(const Column& column) {
    const SybaseType* known = Find(column.type);
    return column.typeName + (known ? known->note : "");
}

}  // namespace weft::db
