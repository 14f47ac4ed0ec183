/*
 * Sends statements and procedure calls over the one command of a session and reads what comes
 * back. Run and Call read all results at once into a reply. Query stops at the first result with
 * rows and leaves it open for Next and ReadPiece; hasRows_ records that, and the next Send cancels
 * what was not read. ReadItems describes the columns of a result, Bind gives the short ones their
 * buffers, and long ones are fetched in pieces. The command takes nothing new until its results
 * are read or cancelled, which is why reading goes on after a failure.
 */
#include "adapters/db/sybase/sybase_client.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <utility>

#include "adapters/db/sybase/client_session.h"
#include "adapters/db/sybase/wire_values.h"

namespace weft::db {
namespace {

constexpr int kColumnNotBound = -1021, kCallNotBegun = -1076, kParameterRefused = -1077, kNotSent = -1078;

}  // namespace

// A deque grows at its end without moving its elements. In a vector, growing would leave the
// library with addresses of freed memory.
struct SybaseClient::Cells {
    std::deque<Cell> cells;  ///< the library keeps their addresses
};

SybaseClient::SybaseClient(const RunTrace& trace, StopListener& stops)
    : trace_(&trace), stops_(&stops), cells_(std::make_unique<Cells>()) {}
// Defined here because the unique pointer needs the whole type of Cells to delete it.
SybaseClient::~SybaseClient() = default;

// After a 0 the results are pending, and the caller must read them to their end or cancel them.
int SybaseClient::Send(int kind, const std::string& text, std::span<const SybaseParameter> parameters) {
    if (!IsAlive()) return DB_EXECUTE_FAILED;
    const StopListener::Wait wait(stops_);
    // Rows left from an earlier Query would block the command.
    Cancel();
    {
        // From here on Why tells of this statement and no longer of an earlier one. The lock is
        // needed as the callbacks write the same fields.
        const std::lock_guard guard(session_->lock);
        session_->worst.clear();
        session_->worstSeverity = session_->worstNumber = 0;
    }
    const CS_INT option = kind == CS_RPC_CMD ? CS_NO_RECOMPILE : CS_UNUSED;
    if (ct_command(session_->command, kind, const_cast<char*>(text.c_str()), CS_NULLTERM, option) != CS_SUCCEED) {
        trace_->Error(kind == CS_RPC_CMD ? "rpc initialization failed." : "ct_command execution failed");
        return kind == CS_RPC_CMD ? kCallNotBegun : static_cast<int>(DB_EXECUTE_FAILED);
    }
    for (const SybaseParameter& parameter : parameters) {
        if (const int code = AddParameter(parameter)) {
            ct_cancel(nullptr, session_->command, CS_CANCEL_ALL);  // forgets the call
            return code;
        }
    }
    const CS_RETCODE sent = ct_send(session_->command);
    if (sent == CS_SUCCEED) return 0;
    trace_->Error("ct_send() failure: Failed to execute statement rc=%d", sent);
    // Clears the command of the statement that did not get out, so that the next one can begin.
    ct_cancel(nullptr, session_->command, CS_CANCEL_ALL);
    return kind == CS_RPC_CMD ? kNotSent : static_cast<int>(DB_EXECUTE_FAILED);
}

// The wire value may end with this method, since ct_param copies it.
int SybaseClient::AddParameter(const SybaseParameter& parameter) {
    WireValue wire;
    if (const int code = ToWire(session_->context->Handle(), parameter, wire)) {
        trace_->Error("Data conversion failure");
        const std::lock_guard guard(session_->lock);
        // The conversion fails before the server sees anything, so the reason is written here for
        // Why.
        session_->worst = parameter.name + ": the value does not fit its type.";
        return code;
    }
    const CS_SMALLINT state = wire.isNull ? CS_NULLDATA : CS_GOODDATA;
    const CS_INT length = wire.isNull ? 0 : CS_INT(wire.bytes.size());
    if (ct_param(session_->command, &wire.format, wire.isNull ? nullptr : wire.bytes.data(), length, state) ==
        CS_SUCCEED)
        return 0;
    trace_->Error("rpc bind failure");
    return kParameterRefused;
}

// Does nothing unless a Query left rows open.
void SybaseClient::Cancel() {
    if (!std::exchange(hasRows_, false)) return;
    // The command is of no use after that.
    ct_cancel(nullptr, session_->command, CS_CANCEL_ALL);
    // The pointer is null until the new command is there. If none can be allocated, IsAlive says
    // no and Send refuses.
    ct_cmd_drop(std::exchange(session_->command, nullptr));
    ct_cmd_alloc(session_->connection, &session_->command);
}

// ---- Rows

void SybaseClient::ReadItems() {
    // The library numbers columns from 1. If anything fails the list is left empty, never half
    // filled, and Bind turns an empty list into DB_DESCRIBE_FAILED.
    CS_INT count = 0;
    items_.clear();
    if (ct_res_info(session_->command, CS_NUMDATA, &count, CS_UNUSED, nullptr) != CS_SUCCEED) return;
    for (CS_INT i = 1; i <= count; ++i) {
        CS_DATAFMT format{};
        if (ct_describe(session_->command, i, &format) != CS_SUCCEED) {
            trace_->Error("ct_describe() failure for column or parameter %d.", i);
            items_.clear();
            return;
        }
        SybaseItem item;
        // The name goes by its length, held within the size of the field.
        item.name.assign(format.name, static_cast<size_t>(std::clamp<CS_INT>(format.namelen, 0, sizeof format.name)));
        item.type = WireType(format.datatype);
        item.userType = format.usertype;
        item.longest = format.maxlength;
        item.precision = format.precision;
        item.scale = format.scale;
        item.isNullable = (format.status & CS_CANBENULL) != 0;
        item.isIdentity = (format.status & CS_IDENTITY) != 0;
        item.isTimestamp = (format.status & CS_TIMESTAMP) != 0;
        items_.push_back(std::move(item));
    }
}

/// Long values are read by pieces, wherever they stand.
int SybaseClient::Bind() {
    cells_->cells.clear();
    pieceOf_ = SIZE_MAX;
    for (size_t i = 0; i < items_.size(); ++i) {
        // Long columns get a cell too, though it stays unbound, so that one index serves items_
        // and cells.
        Cell& cell = cells_->cells.emplace_back(items_[i]);
        if (items_[i].IsLong()) continue;
        CS_DATAFMT format = cell.Format();
        if (ct_bind(session_->command, CS_INT(i + 1), &format, cell.bytes.data(), &cell.length, &cell.state) ==
            CS_SUCCEED)
            continue;
        trace_->Error("ct_bind() failure: when binding column or parameter %d", i + 1);
        return kColumnNotBound;
    }
    return items_.empty() ? static_cast<int>(DB_DESCRIBE_FAILED) : 0;
}

// The places of long values in the row are not touched; the caller gets those through ReadPiece
// before the next call, which moves on to another row.
int SybaseClient::Next(Row& row) {
    if (!hasRows_) return DB_NO_MORE_ROWS;
    CS_INT count = 0;
    const StopListener::Wait wait(stops_);
    const CS_RETCODE code = ct_fetch(session_->command, CS_UNUSED, CS_UNUSED, CS_UNUSED, &count);
    if (code == CS_END_DATA) {
        // Set before the remaining results are read: there are no rows left for Cancel to end.
        hasRows_ = false;
        SybaseReply rest;  // what follows the rows may be a failure
        Finish(rest, {});
        // A failure that the server reports behind the last row takes the place of the normal end.
        return rest.code != 0 ? rest.code : static_cast<int>(DB_NO_MORE_ROWS);
    }
    if (code != CS_SUCCEED) {
        trace_->Error("ct_fetch() failure: rc=%d", code);
        return DB_FETCH_FAILED;
    }
    // Otherwise the first piece of a column in this row would be taken as a continuation of the
    // same column in the row before.
    pieceOf_ = SIZE_MAX;
    row.resize(items_.size());
    for (size_t i = 0; i < items_.size(); ++i) {
        if (!items_[i].IsLong()) row[i] = cells_->cells[i].Take(session_->context->Handle(), items_[i]);
    }
    return 0;
}

// Appends one piece of at most 65536 bytes and is called again for the same item while goesOn is
// true. A value of 150000 bytes comes as 65536, 65536 and 18928.
int SybaseClient::ReadPiece(size_t item, std::string& piece, bool& isNull, bool& goesOn) {
    const StopListener::Wait wait(stops_);
    constexpr CS_INT kPiece = 65536;
    const auto place = CS_INT(item + 1);
    const std::string& name = items_[item].name;
    CS_INT length = 0;
    isNull = goesOn = false;
    // The first call for an item reads zero bytes, because the library can describe a long value
    // only after ct_get_data has touched it.
    if (std::exchange(pieceOf_, item) != item) {
        char nothing = 0;
        const CS_RETCODE code = ct_get_data(session_->command, place, &nothing, 0, &length);
        CS_IODESC about{};
        if (code == CS_FAIL || ct_data_info(session_->command, CS_GET, place, &about) != CS_SUCCEED) {
            trace_->Error("Failed to get TEXT/IMAGE column length : %s (rc2=0x%x=%d)", name, code, code);
            return DB_FETCH_FAILED;
        }
        piecesRead_ = 0;
        piecesWhole_ = static_cast<uint64_t>(std::max<CS_INT>(about.total_txtlen, 0));
        // A negative length marks null, 0 an empty value. Neither has a piece to read.
        isNull = about.total_txtlen < 0;
        if (isNull) trace_->Line("Null TEXT/IMAGE : %s (rc2=0x%x=%d)", name, code, code);
        if (piecesWhole_ == 0) return 0;
    }
    const size_t before = piece.size();
    piece.resize(before + kPiece);
    const CS_RETCODE code = ct_get_data(session_->command, place, piece.data() + before, kPiece, &length);
    // The room was made for a full piece; this cuts it back to what came.
    piece.resize(before + static_cast<size_t>(std::clamp<CS_INT>(length, 0, kPiece)));
    piecesRead_ += piece.size() - before;
    goesOn = code == CS_SUCCEED;
    const bool isEnd = code == CS_END_ITEM || code == CS_END_DATA;
    // CS_SUCCEED means that more follows. An end counts only if all the bytes announced have
    // arrived, so a value cut short is a failure and not a shorter value.
    if (goesOn || (isEnd && piecesRead_ >= piecesWhole_)) return 0;
    trace_->Error(items_[item].type == WireType::Image ? "Failed to fetch complete IMAGE data : %s"
                                                       : "Failed to fetch complete TEXT data : %s",
                  name);
    return DB_FETCH_FAILED;
}

// Reads a whole result into memory. Long values are not fetched here; their places stay as a new
// Row has them.
int SybaseClient::ReadRows(std::vector<Row>& rows) {
    ReadItems();
    const int bound = Bind();
    if (bound != 0) {
        // Drops this result alone, so that ct_results can go on to the next.
        ct_cancel(nullptr, session_->command, CS_CANCEL_CURRENT);
        return bound;
    }
    CS_INT count = 0;
    CS_RETCODE code;
    while ((code = ct_fetch(session_->command, CS_UNUSED, CS_UNUSED, CS_UNUSED, &count)) == CS_SUCCEED) {
        Row& row = rows.emplace_back(items_.size());
        for (size_t i = 0; i < items_.size(); ++i) {
            if (!items_[i].IsLong()) row[i] = cells_->cells[i].Take(session_->context->Handle(), items_[i]);
        }
    }
    return code == CS_END_DATA ? 0 : static_cast<int>(DB_FETCH_FAILED);
}

// ---- Results

/// Deals with one result. The server says "done" behind each failure, so only the first one counts.
int SybaseClient::Follow(int result, SybaseReply& reply, std::span<SybaseParameter> parameters) {
    std::vector<Row> rows;
    switch (result) {
        case CS_CMD_DONE:
        case CS_CMD_SUCCEED:
            return 0;
        case CS_CMD_FAIL:
            trace_->Line("ct_results() failure.");
            return DB_EXECUTE_FAILED;
        case CS_STATUS_RESULT:
            if (const int code = ReadRows(rows)) return code;
            // The return status of a procedure comes as a result with one row and one column.
            if (!rows.empty() && !rows[0].empty()) reply.status = atoi(rows[0][0].text.c_str());
            return 0;
        case CS_PARAM_RESULT: {
            if (const int code = ReadRows(rows)) return code;
            if (rows.empty()) return 0;
            // The server sends output parameters without those that are input only, in their
            // order. With input, output, output, the two values go to the second and third
            // parameter.
            size_t next = 0;
            for (SybaseParameter& parameter : parameters) {
                if (parameter.isOutput && next < rows[0].size()) parameter.value = std::move(rows[0][next++]);
            }
            trace_->Line("Fetched %d row of output parameters", rows.size());
            return 0;
        }
        case CS_ROW_RESULT: {
            const int code = ReadRows(rows);
            // The first result that has rows is kept. Later ones are read as well, but dropped.
            if (reply.rows.empty()) reply.rows = std::move(rows);
            return code;
        }
        case CS_MSG_RESULT:
            trace_->Line("ct_results(): Server returns a message.");
            return DB_EXECUTE_FAILED;
        default:
            return ReadRows(rows);  // formats and the like
    }
}

// Goes on after a failure until the library has no more results, and keeps the first code.
void SybaseClient::Finish(SybaseReply& reply, std::span<SybaseParameter> parameters) {
    CS_INT result = 0;
    CS_RETCODE code;
    while ((code = ct_results(session_->command, &result)) == CS_SUCCEED) {
        if (const int failed = Follow(result, reply, parameters); failed != 0 && reply.code == 0) reply.code = failed;
    }
    // Any other end means that the results broke off, which is a failure even if none was told
    // before.
    if (code != CS_END_RESULTS && reply.code == 0) reply.code = DB_EXECUTE_FAILED;
}

SybaseReply SybaseClient::Run(const std::string& sql) {
    const StopListener::Wait wait(stops_);
    SybaseReply reply;
    reply.code = Send(CS_LANG_CMD, sql);
    if (reply.code == 0) Finish(reply, {});
    return reply;
}

SybaseReply SybaseClient::Call(const std::string& procedure, std::span<SybaseParameter> parameters) {
    const StopListener::Wait wait(stops_);
    SybaseReply reply;
    reply.code = Send(CS_RPC_CMD, procedure, parameters);
    // The same parameters again: Send took the inputs from them, and now the outputs are written
    // back.
    if (reply.code == 0) Finish(reply, parameters);
    return reply;
}

// Returns 0 with rows open for Next, or 0 without any when the statement gives none; items_ is
// empty in the second case.
int SybaseClient::Query(const std::string& sql) {
    const StopListener::Wait wait(stops_);
    items_.clear();
    if (const int code = Send(CS_LANG_CMD, sql)) return code;
    SybaseReply reply;
    CS_INT result = 0;
    CS_RETCODE code;
    while ((code = ct_results(session_->command, &result)) == CS_SUCCEED) {
        // Rows behind a failure are not opened. They go to Follow, which reads them away.
        if (result == CS_ROW_RESULT && reply.code == 0) {
            ReadItems();
            // Set before Bind, because Cancel does nothing without it.
            hasRows_ = true;
            const int bound = Bind();
            if (bound != 0) Cancel();
            return bound;
        }
        // Cleared so that the test below sees only a status that this very result brought.
        reply.status.reset();
        int failed = Follow(result, reply, {});
        if (reply.status) {
            // What the server itself returns for a failure; procedures have the other numbers for themselves.
            constexpr int kLowestOfServer = -14;
            // A status of -6 is a failure; -100 or 3 are a procedure's own answers and do not stop
            // the query.
            const bool isFailure = *reply.status < 0 && *reply.status >= kLowestOfServer;
            trace_->Line(isFailure ? "Status result: Failed to execute procedure (rc=%d)"
                                   : "Status result: Procedure execution is continuing (rc=%d)",
                         *reply.status);
            if (isFailure) failed = DB_EXECUTE_FAILED;
        }
        if (failed != 0 && reply.code == 0) reply.code = failed;
    }
    if (code != CS_END_RESULTS && reply.code == 0) reply.code = DB_EXECUTE_FAILED;
    // Follow may have filled the list with the columns of a result that is already read.
    items_.clear();
    if (reply.code != 0) trace_->Error("Failed to execute statement.");
    return reply.code;
}

}  // namespace weft::db
