/*
 * Stores a long value piece by piece in a temporary PostgreSQL table, so that a statement can read
 * it back through a subquery. The first Add creates the table and prepares the insert, Sql gives
 * the expression that joins the pieces, and the destructor deletes them. Commit empties the table,
 * so adding and reading must share one transaction.
 */
#include "adapters/db/oracle/value_in_pieces.h"

#include "adapters/db/odbc/handles/calls.h"
#include "host/texts.h"

namespace weft::db {

int ValueInPieces::Add(std::string_view piece) {
    if (!insert_) {
        const int code = connection_.NewStatement()->Query(
            "CREATE TEMPORARY TABLE IF NOT EXISTS weft_pieces (value bigint, place integer, chars text, bytes bytea) "
            "ON "
            "COMMIT DELETE ROWS",
            {});
        if (code != 0) return code;
        insert_ = connection_.NewStatement();
        if (const int failed = insert_->Prepare(FormatTemplate(
                "INSERT INTO weft_pieces (value, place, %s) VALUES (%d,?,?)", isBinary_ ? "bytes" : "chars", number_)))
            return failed;
    }
    const Value value{std::string(piece), false};
    // Counts up with each piece, and Sql joins by it, so pieces must be added in their order.
    const Value place{std::to_string(++place_), false};
    Column number, data;
    number.type = SQL_INTEGER;
    data.kind = isBinary_ ? ValueKind::Binary : ValueKind::Text;
    data.type = isBinary_ ? SQL_LONGVARBINARY : SQL_LONGVARCHAR;
    const Column* columns[] = {&number, &data};
    const Value* values[] = {&place, &value};
    int64_t rows = 0;
    return insert_->Run(columns, values, rows);
}

std::string ValueInPieces::Sql() const {
    return FormatTemplate("(SELECT string_agg(%s ORDER BY place) FROM weft_pieces WHERE value = %d)",
                          isBinary_ ? "bytes, ''::bytea" : "chars, ''", number_);
}

ValueInPieces::~ValueInPieces() {
    if (!insert_) return;
    insert_.reset();
    connection_.NewStatement()->Query("DELETE FROM weft_pieces WHERE value = " + std::to_string(number_), {});
}

}  // namespace weft::db
