/*
 * Runs the adapter's statement, a query or a procedure call, and writes its rows to the output
 * stream, spread over several adapter calls if the fetch unit is smaller than the result. RunQuery
 * takes an open query out of the settings or starts a new one, lets it write, and puts it back
 * only while rows remain. Starting executes the statement and matches its columns with the card's
 * items; writing keeps one row read ahead. A procedure call takes the same path, with at most one
 * row. The matched fields point into the column list, which must not change after that.
 */
#include "adapters/db/framework/query.h"

#include <algorithm>
#include <utility>

#include "adapters/db/framework/card_writer.h"
#include "adapters/db/framework/properties.h"
#include "host/remarks.h"

namespace weft::db {
namespace {

enum Context : int { kInputCard = 14, kEventCard = 15, kLookup = 19, kQuery = 20 };

/// Whitespace at both ends is of no use to any database.
std::string_view Trimmed(std::string_view text) {
    // A text of blanks alone ends up empty: min() turns the npos of the first search into the
    // whole length, and the npos of the last search plus one wraps to 0.
    constexpr std::string_view kBlanks = " \t\r\n";
    text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
    return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

/// A query whose rows go out in several calls.
class OpenQuery {
  public:
    // Only the two card contexts take a layout from the query block. Otherwise the format has no
    // columns, and Match makes up items in the locale's charset. The connection must outlive the
    // query, which may wait in the settings between calls.
    OpenQuery(QPIOBJ* adapter, Connection& connection) : connection_(connection) {
        const int context = IntegerOf(adapter, QPI_ADAPT_CONTEXT);
        isCard_ = context == kInputCard || context == kEventCard;
        isLookup_ = context == kLookup;
        isQuery_ = context == kQuery;
        const auto* block = static_cast<const QueryBlock*>(SettingsOf(adapter)->lpBlock);
        if (block && isCard_) format_ = RowFormat(*block, DateRulesOf(adapter));
    }

    int Start(QPIOBJ* adapter) {
        const std::string text = TextOf(adapter, DB_STATEMENT);
        const std::string_view sql = Trimmed(text);
        const RunTrace& trace = connection_.trace;
        trace.Line("Starting a database unload...");
        trace.Line("Query      : %s", sql);
        statement_ = connection_.NewStatement();
        statement_->SetRowsAtOnce(static_cast<size_t>(std::max(IntegerOf(adapter, DB_ROW_COUNT), isCard_ ? 1 : 0)));
        constexpr std::string_view kCall = "CALL";
        // The text must be longer than the word itself: a bare "CALL" goes to the database as an
        // ordinary statement.
        isCall_ = sql.size() > kCall.size() && EqualFolded(sql.substr(0, kCall.size()), kCall);
        if (!connection_.stops.Tell(isCall_ ? "Calling stored procedure..." : "Executing SQL statement..."))
            return DB_CANCELLED;
        if (isCall_) return StartCall(sql);

        const std::optional<BoundText> bound = TakeBinds(sql);
        if (!bound) return DB_BAD_CALL;
        // Some clients put more behind the text: a comment at its end must not take that in.
        std::string asked = connection_.WithVisibleRows(bound->sql) + "\n";
        std::vector<Column> zoned;
        if (std::ranges::any_of(format_.columns,
                                [](const CardColumn& c) { return c.spelling && c.spelling->HasZone(); }))
            zoned = AskForZones(asked);
        if (const int code = statement_->Query(asked, bound->values)) return code;
        trace.Line("Statement execution succeeded.");
        if (const int code = statement_->Describe(columns_)) return code;
        // The rewritten query gives its zoned times as texts. With the columns of the query as
        // first asked, they are still matched as dates; otherwise their spellings would not apply.
        if (zoned.size() == columns_.size()) columns_ = std::move(zoned);
        const int code = MatchColumns();
        const auto lacksZone = [](const Field& field) { return field.column->hasZone && !field.HasZone(); };
        if (code == 0 && std::ranges::any_of(fields_, lacksZone)) TellClocks(connection_.Clocks());
        return code;
    }

    /// DB_NO_MORE_ROWS with the last ones.
    int Write(QPIOBJ* adapter, int64_t most, int64_t& rows) {
        QPIOBJ* stream = nullptr;
        qpiPropertyGetObject(adapter, QPI_ADAPT_OUTPUT_STREAM, 0, &stream);
        CardWriter writer(stream, format_);
        int code = hasRow_ ? 0 : Fetch();  // one row ahead, to tell at once when there are no more
        // With five rows and a limit of two, the first call writes rows 1 and 2 and leaves row 3
        // in row_ with hasRow_ set. The second starts from there and holds row 5. The third writes
        // it, and DB_NO_MORE_ROWS goes back together with that row. A limit of 0 is none.
        for (rows = 0; code == 0 && (most == 0 || rows < most);) {
            if (const int failure = WriteRow(writer)) return failure;
            ++rows;
            if (connection_.stops.IsDue() && !connection_.stops.Tell(Progress(rows))) return DB_CANCELLED;
            code = Fetch();
        }
        // A lookup answers a value, not a record, so the end behind its last row is taken off
        // before the writer finishes.
        if (isLookup_ && rows > 0) writer.TakeBackEnd();
        const int written = writer.Finish();
        if (isLookup_ || isQuery_) TraceAnswer(stream);
        if (!connection_.stops.Tell(Progress(rows))) return DB_CANCELLED;
        return written != 0 ? written : code;
    }

  private:
    std::string Progress(int64_t rows) const {
        return FormatTemplate(isCall_ ? "Called %d time%s." : "Read %d row%s.", rows, rows == 1 ? "" : "s");
    }

    void TraceAnswer(QPIOBJ* stream) const {
        constexpr int kShown = 256;
        int size = 0, count = 0;
        if (!connection_.trace.ShowsValues() || qpiStreamGetSize(stream, &size) != 0) return;
        std::string text(kShown, '\0');
        qpiStreamSeek(stream, 0, QPI_SEEK_START);
        qpiStreamRead(stream, text.data(), kShown, &count);
        text.resize(static_cast<size_t>(std::max(count, 0)));
        connection_.trace.Line(
            "%s%s:\r\n%s",
            size > kShown ? "The first 256 characters returned from " : "The following data was returned from ",
            isLookup_ ? "DBLOOKUP" : "DBQUERY", text);
    }

    /// Clients drop the zones of times: where items want them, they are asked for as texts. Answers the columns that
    /// the query has without that; none when it stays as it is.
    std::vector<Column> AskForZones(std::string& sql) {
        std::vector<Column> columns;
        // A failure here is not reported: the text stays as it was, and Start runs it and answers
        // with the code of that. Match gets no connection for the same reason.
        if (statement_->Prepare(sql) != 0 || statement_->Describe(columns) != 0) return {};
        std::vector<const Column*> all;
        for (const Column& column : columns) all.push_back(&column);
        std::vector<Field> fields;
        if (format_.Match(all, RowFormat::WithoutItem::Text, nullptr, fields) != 0) return {};
        std::vector<Column> wanted = columns;
        bool areSome = false;
        // A flag stays set only if the column has a zone and its item wants it, so WithZones sees
        // just those columns marked. Match makes one field per column, which keeps the indexes in
        // step.
        for (size_t i = 0; i < wanted.size(); ++i) areSome |= wanted[i].hasZone &= fields[i].HasZone();
        const std::string zoned = areSome ? connection_.WithZones(sql, wanted) : std::string();
        if (zoned.empty()) return {};
        sql = zoned;
        return columns;
    }

    int StartCall(std::string_view sql) {
        CallPlan plan;
        if (const int code = PlanCall(connection_, sql, plan)) return code;
        std::vector<const Column*> places;
        Row values;
        for (const CallPlan::Parameter& parameter : plan.parameters) {
            places.push_back(&parameter.column);
            values.push_back(parameter.value);
        }
        connection_.trace.Line("The procedure statement to be executed is: %s", plan.sql);
        if (const int code = statement_->Call(plan.sql, places, values)) return code;
        // Only markers go back to the card: a plan of marker, literal, marker gives one row of two
        // columns.
        for (size_t i = 0; i < values.size(); ++i) {
            if (!plan.parameters[i].isMarker) continue;
            columns_.push_back(plan.parameters[i].column);
            row_.push_back(values[i]);
        }
        // The answers count as a row already fetched, so Write takes them without asking the
        // statement, and the next Fetch ends the query. Without markers there is no row at all.
        hasRow_ = !columns_.empty();
        return MatchColumns();
    }

    /// The type tree was made of this query once.
    int MatchColumns() {
        format_.isOneValue = isLookup_ && columns_.size() == 1;
        std::vector<const Column*> columns;
        for (const Column& column : columns_) columns.push_back(&column);
        return format_.Match(columns, RowFormat::WithoutItem::Text, &connection_, fields_);
    }

    int Fetch() {
        hasRow_ = false;
        if (isCall_ || columns_.empty()) return DB_NO_MORE_ROWS;
        const int code = statement_->Fetch(row_);
        hasRow_ = code == 0;
        return code;
    }

    int WriteRow(CardWriter& writer) {
        for (size_t i = 0; i < columns_.size(); ++i) {
            // Long values are not taken from row_ but read from the statement, so this must happen
            // before the next Fetch.
            const bool isLong = !isCall_ && statement_->IsLong(i);
            const int code = isLong ? WriteLong(writer, i) : writer.Write(row_[i], fields_[i]);
            if (code != 0) {
                if (connection_.lastError.empty())
                    connection_.lastError =
                        FormatTemplate("A value of column %s does not fit into the card.", columns_[i].name);
                connection_.trace.Error("%s (rc = %d)", connection_.lastError, code);
                return code == DB_VALUE_TOO_LONG ? static_cast<int>(DB_NO_RESULT) : code;
            }
            // The mark stays set for the whole query. In a result of one column, a first value
            // with a line end passes, but the second row is then refused even if its own value is
            // fine, as the first could no longer be told from two rows.
            hasBrokenValue_ |= writer.HasBrokenValue();
            // A single value is no row: it may be a document, which the card takes apart.
            if (hasBrokenValue_ && (columns_.size() > 1 || hasWritten_)) return RefuseBrokenValue(columns_[i].name);
            if (i + 1 < columns_.size()) writer.EndValue();
        }
        writer.EndRow();
        hasWritten_ = true;
        return 0;
    }

    int RefuseBrokenValue(const std::string& column) {
        connection_.lastError = FormatTemplate(
            "A value of column %s holds a line end or delimiter of the card's rows, which need a release character.",
            column);
        connection_.trace.Error(connection_.lastError);
        return DB_NO_RESULT;
    }

    int WriteLong(CardWriter& writer, size_t column) {
        // The length of a binary value stands in front of it, and a fixed column has its width: both need it whole,
        // unless the database tells its length at once.
        const Field& field = fields_[column];
        bool isWhole = field.card.IsRaw() || format_.isFixed;
        uint64_t left = 0;
        Value value;
        bool goesOn = true;
        for (bool isFirst = true; goesOn; isFirst = false) {
            std::string piece;
            bool isNull = false;
            if (const int code = statement_->ReadPiece(column, piece, isNull, goesOn)) return code;
            if (isFirst) value.isNull = isNull;
            // The length is asked for only if more pieces follow: a value that came in one piece
            // is whole anyway.
            if (isFirst && goesOn && !format_.isFixed && field.card.form == CardColumn::Form::Bytes && field.hasLength)
                left = statement_->LongSize();
            if (isFirst && left != 0) {
                writer.BeginBytes(left);
                isWhole = false;
            }
            if (isWhole) {
                value.text += piece;
            } else if (field.card.IsRaw()) {
                writer.WriteBytes(piece);
                // An announced length of 10000 with pieces of 4096, 4096 and 1808 leaves 0. Too
                // few bytes leave a rest, too many wrap around, and both end as
                // DB_LONG_VALUE_FAILED.
                left -= piece.size();
            } else {
                writer.WritePiece(piece, field, !goesOn);
            }
        }
        if (isWhole) return writer.Write(value, field);
        return left == 0 ? 0 : static_cast<int>(DB_LONG_VALUE_FAILED);  // it is not as long as it was said to be
    }

    Connection& connection_;
    RowFormat format_;
    bool isCard_ = false, isLookup_ = false, isQuery_ = false, isCall_ = false, hasRow_ = false;
    bool hasWritten_ = false, hasBrokenValue_ = false;
    std::unique_ptr<Statement> statement_;
    std::vector<Column> columns_;
    std::vector<Field> fields_;
    Row row_;
};

}  // namespace

int RunQuery(QPIOBJ* adapter, Connection& connection) {
    DBSETTINGS& settings = *SettingsOf(adapter);
    // Taken out of the settings first, so that each early return below closes the query and the
    // settings keep no dead pointer.
    auto query = std::unique_ptr<OpenQuery>(static_cast<OpenQuery*>(std::exchange(settings.lpOpenQuery, nullptr)));
    if (!query) {
        query = std::make_unique<OpenQuery>(adapter, connection);
        if (const int code = query->Start(adapter)) return code;
    }
    int64_t rows = 0;
    QPIOBJ *stream = nullptr, *card = nullptr;
    qpiPropertyGetObject(adapter, QPI_ADAPT_OUTPUT_STREAM, 0, &stream);
    int before = 0, after = 0;
    qpiStreamGetSize(stream, &before);
    const int code = query->Write(adapter, IntegerOf(adapter, QPI_ADAPT_FETCH_UNIT), rows);
    if (code < 0) return code;
    qpiPropertySetInteger(adapter, QPI_ADAPT_NUM_MESSAGES, 0, static_cast<int>(rows));
    if (qpiAdaptGetCardObject(adapter, &card) == 0)
        qpiPropertySetInteger(card, QPI_CARD_OBJECT_COUNT, 0, static_cast<int>(rows));
    qpiStreamGetSize(stream, &after);
    connection.trace.Line("Retrieved %d records (%d bytes).", rows, after - before);
    if (code == DB_NO_MORE_ROWS) return DB_ALL_DATA;
    if (card && IntegerOf(card, QPI_CARD_MODE) != 0) return 0;  // the next call begins anew
    // The settings own the query from here on. They know it only as void*, so they also get the
    // function that can delete it.
    settings.lpOpenQuery = query.release();
    settings.FreeOpenQuery = [](void* open) { delete static_cast<OpenQuery*>(open); };
    return 0;
}

}  // namespace weft::db
