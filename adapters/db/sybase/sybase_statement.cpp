/*
 * Carries out loads, queries and procedure calls of one statement over the line that it shares
 * with its connection and other statements. A load runs through a stored procedure made for its
 * first row, or as a filled-in text when a column is a text or an image. A query becomes the
 * line's reader and fetches from the wire until another command needs it. Then KeepRest moves the
 * rows into kept_, from which Fetch and ReadPiece go on as if nothing had happened.
 */
#include "adapters/db/sybase/sybase_statement.h"

#include <algorithm>

#include "adapters/db/framework/date_values.h"
#include "adapters/db/framework/sql_names.h"
#include "adapters/db/sybase/sql_texts.h"
#include "adapters/db/sybase/sybase_types.h"
#include "host/texts.h"

namespace weft::db {
namespace {

constexpr int kFirstOfUsers = 100;

bool IsLongColumn(const Column* column) {
    const WireType type = WireTypeOf(*column);
    return type == WireType::Text || type == WireType::Image;
}

// Output is switched off here; Call turns it on for the parameters that pass something back.
SybaseParameter ParameterOf(const Column& column, const std::string& name, const Value& value) {
    SybaseParameter parameter{
        name, WireTypeOf(column), static_cast<int>(column.longest), column.precision, column.scale, false, value};
    if (IsDate(column.kind) && !value.isNull) parameter.value.text = ServerDate(value.text);
    return parameter;
}

}  // namespace

// Unless this statement is the reader, the rows on the wire belong to another, and a cancel would
// lose them.
SybaseStatement::~SybaseStatement() {
    if (line_->reader != this) return;
    line_->reader = nullptr;
    line_->client.Cancel();
}

// Nothing is sent yet. Clearing the procedure's name makes the next Run get one for the new text.
int SybaseStatement::Prepare(const std::string& sql) {
    sql_ = sql;
    procedure_.clear();
    isPrepared_ = true;
    return 0;
}

// ---- Loads

/// A procedure takes a row faster than a text would; but it has no parameters for texts and images of any length.
int SybaseStatement::Run(std::span<const Column* const> columns, std::span<const Value* const> values, int64_t& rows) {
    isPrepared_ = false;
    const bool isText = std::ranges::any_of(columns, IsLongColumn);
    // Made once and kept for later rows, so the columns must keep their types until the next
    // Prepare.
    if (!isText && procedure_.empty()) {
        if (const int code = MakeProcedure(columns)) return code;
    }
    for (int attempt = 0;; ++attempt) {
        const int code = isText ? RunText(columns, values, rows) : RunProcedure(columns, values, rows);
        // A value that does not fit would fail again in the same way, so it is not tried again.
        const bool isValues = code == DB_VALUE_TOO_LONG || code == DB_NOT_CONVERTED;
        if (code == 0 || isValues || !connection_.MayRetry(attempt)) return code;
    }
}

int SybaseStatement::MakeProcedure(std::span<const Column* const> columns) {
    std::string parameters;
    for (size_t i = 0; i < columns.size(); ++i) {
        // For an int and a varchar(20) this gives "@p0 int=NULL, @p1 varchar(20)=NULL".
        // RunProcedure passes the values under the same names.
        parameters += (i == 0 ? "" : ", ") + connection_.Marker(i) + " " + columns[i]->typeName + "=NULL";
    }
    return connection_.ProcedureFor(parameters, sql_, sql_.starts_with("INSERT") ? 'i' : 'u', procedure_);
}

int SybaseStatement::RunProcedure(std::span<const Column* const> columns, std::span<const Value* const> values,
                                  int64_t& rows) {
    std::vector<SybaseParameter> parameters;
    for (size_t i = 0; i < columns.size(); ++i) {
        parameters.push_back(ParameterOf(*columns[i], connection_.Marker(i), *values[i]));
    }
    if (const int code = line_->Free()) return code;
    const SybaseReply reply = line_->client.Call(procedure_, parameters);
    // A missing status becomes a negative number, which fails both tests below.
    constexpr int kNone = -999;
    const int status = reply.status.value_or(kNone);
    const bool isInsert = sql_.starts_with("INSERT");
    rows = status;
    // The status is the number of rows. An insert that put in none has failed, while an update
    // that found none has not and leaves rows at 0.
    if (reply.code == 0 && (isInsert ? status > 0 : status >= 0)) return 0;
    connection_.trace.Error(isInsert ? "Failure: insert proc generates a return status=%d"
                                     : "Failure: update proc generates a return status=%d",
                            status);
    return connection_.Report(reply.code != 0 ? reply.code : static_cast<int>(DB_EXECUTE_FAILED));
}

int SybaseStatement::RunText(std::span<const Column* const> columns, std::span<const Value* const> values,
                             int64_t& rows) {
    std::string text;
    // Nothing has reached the server yet, so there are no words of its to report.
    if (const int code = FillStatement(sql_, columns, values, text)) {
        connection_.trace.Error("Data conversion failure");
        return code;
    }
    // The count is asked for in the same command, because another one would reset it.
    const SybaseReply reply = connection_.Run(text + " select @@rowcount");
    if (reply.code != 0 || reply.rows.empty())
        return connection_.Report(reply.code != 0 ? reply.code : static_cast<int>(DB_EXECUTE_FAILED));
    rows = atoi(reply.rows[0][0].text.c_str());
    return 0;
}

// ---- Queries

int SybaseStatement::Query(const std::string& sql, std::span<const std::string> binds) {
    constexpr int kNoStatement = -1025;
    isPrepared_ = false;
    kept_.reset();
    present_.reset();
    hasRow_ = false;
    items_.clear();
    if (sql.empty()) return kNoStatement;
    // A loose search that also finds "use " in "from house where". A false hit costs no more than
    // one needless change to the same database.
    if (FindFolded(sql, "use ") != std::string_view::npos) connection_.MayLeaveDatabase();
    // This statement's own older rows were dropped above; those of another reader are kept first.
    if (const int code = line_->Free(this)) return code;
    if (const int code = line_->client.Query(binds.empty() ? sql : FillQuery(sql, binds))) {
        // Must come before Report, whose question about the transaction would otherwise make this
        // failed query keep its rows.
        line_->reader = nullptr;
        return connection_.Report(code);
    }
    items_ = line_->client.Items();
    // Without columns there are no rows to wait for, so the line is not held.
    if (items_.empty()) line_->reader = nullptr;
    return 0;
}

/// The server only tells the columns of what it runs; nothing of that stays.
int SybaseStatement::Describe(std::vector<Column>& columns) {
    // Query clears isPrepared_, so it is remembered here. A later Describe then uses the items
    // found now and does not run the text again.
    const bool isOnlyPrepared = isPrepared_;
    if (isOnlyPrepared) {
        // Going back to a savepoint undoes what the text changed without ending the connection's
        // transaction.
        if (connection_.Run("save transaction vrx_describe").code != 0) return connection_.Report(DB_DESCRIBE_FAILED);
        const int code = Query(sql_, {});
        // Letting go of the line before the cancel spares reading the whole result into memory for
        // the rollback.
        line_->reader = nullptr;
        line_->client.Cancel();
        const std::string why = connection_.lastError;
        connection_.Run("rollback transaction vrx_describe");
        connection_.lastError = why;
        if (code != 0) return code;
    }
    int expressions = 1000;
    connection_.trace.Line("The columns are of the following types:");
    for (const SybaseItem& item : items_) {
        Column column;
        column.name = ResultName(item.name, expressions);
        // For a type that users defined, or an expression without one, the wire's type and length
        // decide.
        const bool isKnown = item.userType > 0 && item.userType < kFirstOfUsers;
        SetSybaseType(column, isKnown ? item.userType : UserTypeOfWire(item.type, item.longest), item.longest,
                      item.precision, item.scale, "");
        column.isNullable = item.isNullable;
        column.isCounter = item.isIdentity;
        column.isOwn = item.isIdentity || item.isTimestamp;
        connection_.trace.Line("  Column %d (%s) is %s,%s%s.", columns.size() + 1, column.name, TypeDescription(column),
                               item.isNullable ? " NULLable" : " NOT NULL",
                               item.isIdentity ? " IDENTITY/non-updatable" : "");
        columns.push_back(std::move(column));
    }
    return 0;
}

int SybaseStatement::Fetch(Row& row) {
    present_.reset();
    nextLong_ = 0;
    hasRow_ = false;
    // Once rows are kept, the wire is no longer read here. present_ holds the row for ReadPiece,
    // and keptCode_ tells at the end whether the rows ran out or reading them failed.
    if (kept_) {
        present_.emplace(items_.size());
        if (!kept_->Take(*present_)) return keptCode_;
        row = *present_;
        return 0;
    }
    if (line_->reader != this) return DB_NO_MORE_ROWS;
    const int code = line_->client.Next(row);
    hasRow_ = code == 0;
    if (hasRow_) return 0;
    line_->reader = nullptr;
    return code == DB_NO_MORE_ROWS ? code : connection_.Report(code);
}

int SybaseStatement::ReadPiece(size_t column, std::string& piece, bool& isNull, bool& goesOn) {
    // A kept value comes whole, as a single piece.
    if (present_) {
        const Value& value = (*present_)[column];
        piece += value.text;
        isNull = value.isNull;
        goesOn = false;
        return 0;
    }
    const int code = line_->client.ReadPiece(column, piece, isNull, goesOn);
    // Moves on only when a column is finished. If 4000 of 10000 bytes were read when the line is
    // needed, KeepRest collects the other 6000, and the next call here returns just those.
    if (!goesOn) nextLong_ = column + 1;
    return code == 0 ? 0 : connection_.Report(code);
}

int SybaseStatement::ReadLong(size_t column, Value& value) {
    value = {{}, false};
    for (bool goesOn = true, isFirst = true; goesOn; isFirst = false) {
        bool isNull = false;
        if (const int code = line_->client.ReadPiece(column, value.text, isNull, goesOn)) return code;
        // Only the first piece decides whether the value is null.
        if (isFirst) value.isNull = isNull;
    }
    return 0;
}

int SybaseStatement::KeepRest() {
    Row row(items_.size());
    const auto readLongs = [&](size_t from) {
        for (size_t i = from; i < items_.size(); ++i) {
            if (!items_[i].IsLong()) continue;
            if (const int code = ReadLong(i, row[i])) return code;
        }
        return 0;
    };
    // The long values of the current row come before the next row on the wire, so what is left of
    // them is read first.
    keptCode_ = hasRow_ ? readLongs(nextLong_) : 0;
    // Its other places stay empty; Fetch has handed those values out already.
    if (hasRow_) present_ = row;
    kept_.emplace();
    while (keptCode_ == 0) {
        keptCode_ = line_->client.Next(row);
        if (keptCode_ == 0) keptCode_ = readLongs(0);
        if (keptCode_ == 0 && !kept_->Add(row)) keptCode_ = DB_NO_MEMORY;
    }
    // Needed when the loop stopped early, as rows may still be waiting and would block the next
    // command.
    line_->client.Cancel();
    return 0;  // whoever reads on learns how the rows ended
}

// ---- Procedures

int SybaseStatement::Call(const std::string& sql, std::span<const Column* const> parameters, Row& values) {
    std::vector<SybaseParameter> sent;
    // The return value is not sent. It shifts the rest by one, so sent[0] belongs to values[1].
    const bool wantsReturn = !parameters.empty() && parameters[0]->passing == Passing::Return;
    for (size_t i = wantsReturn ? 1 : 0; i < parameters.size(); ++i) {
        const Column& column = *parameters[i];
        Value value = values[i];
        if (IsDate(column.kind) && !value.isNull) {
            std::optional<std::string> date = DateValue(value.text, column.kind, ShortDates::Refused);
            // A bad date ends the call before anything is sent.
            if (!date) return connection_.RefuseValue(column, value.text, DB_BAD_DATE);
            value.text = std::move(*date);
        }
        sent.push_back(ParameterOf(column, column.name, value));
        sent.back().isOutput = column.passing != Passing::In;
    }
    if (const int code = line_->Free()) return code;
    const SybaseReply reply = line_->client.Call(sql, sent);
    const int status = reply.status.value_or(0);
    // A negative status is a failure only if there is no place to return it. With -6 the call
    // fails without a return parameter; with one it succeeds and values[0] is "-6".
    if (reply.code != 0 || (!wantsReturn && status < 0)) {
        connection_.trace.Error("Failure: user proc generates a return status=%d", status);
        return connection_.Report(reply.code != 0 ? reply.code : static_cast<int>(DB_EXECUTE_FAILED));
    }
    for (size_t i = 0; i < sent.size(); ++i) {
        if (sent[i].isOutput) values[i + (wantsReturn ? 1 : 0)] = std::move(sent[i].value);
    }
    if (wantsReturn) values[0] = {std::to_string(status), false};
    connection_.trace.Line("ExecuteProcCall succeeded");
    return 0;
}

}  // namespace weft::db
