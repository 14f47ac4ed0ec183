#pragma once

#include <deque>
#include <optional>

#include "adapters/db/framework/kept_rows.h"
#include "adapters/db/odbc/driver/odbc_connection.h"

namespace weft::db {

/// A statement with the buffers of its values.
class QueryStatement : public Statement, RowReader {
  public:
    QueryStatement(OdbcConnection& connection, std::shared_ptr<OdbcSession> session)
        : connection_(connection), session_(std::move(session)), statement_(*session_) {}
    ~QueryStatement() override { session_->Leave(this); }

    void SetRowsAtOnce(size_t rows) override { rowsAtOnce_ = rows; }
    int Prepare(const std::string& sql) override;
    int Run(std::span<const Column* const> columns, std::span<const Value* const> values, int64_t& rows) override;
    /// Of several statements in one text, the first that gives rows counts; failures of all others, too.
    int Query(const std::string& sql, std::span<const std::string> binds) override;
    int Describe(std::vector<Column>& columns) override;
    int Fetch(Row& row) override;
    bool IsLong(size_t column) const override { return results_[column].isLong; }
    int ReadPiece(size_t column, std::string& piece, bool& isNull, bool& goesOn) override;
    uint64_t LongSize() const override { return left_; }
    int Call(const std::string& asked, std::span<const Column* const> parameters, Row& values) override;

  protected:
    /// What the driver knows beyond ODBC about a column of the result; its `typeName` is traced.
    virtual void Refine(size_t, Column&) {}
    /// A large value stays where it is until the statement has run.
    int Bind(size_t place, const Column* column, const Value& value);
    int Execute();
    /// While it lives, who stops the map also ends what the database does.
    StopListener::Wait Wait() {
        return {connection_.stops, &statement_,
                [](void* statement) { static_cast<OdbcStatement*>(statement)->Cancel(); }};
    }
    StopListener::Wait WaitForRows() {
        if (!connection_.KnowsServerProcess()) return Wait();
        return {connection_.stops, &connection_,
                [](void* connection) { static_cast<OdbcConnection*>(connection)->InterruptServer(); }};
    }

    OdbcConnection& connection_;
    std::shared_ptr<OdbcSession> session_;
    OdbcStatement statement_;

  private:
    /// What the client says of a column.
    struct ToldColumn {
        short type = 0, scale = 0;
        size_t precision = 0;
        bool isReadOnly = false, isDecimal = false;
    };
    /// A value on its way in. The database's client keeps its address.
    struct Parameter {
        std::vector<char> buffer;
        long length = 0;  ///< as ODBC has it: bytes, or that there is none
    };
    /// A column of the result, with a value for each row that comes at once.
    struct Result {
        static Result For(const ToldColumn& told, const Column& column, const Product& database);

        short type = 0;      ///< that of C
        size_t room = 0;     ///< bytes of one value
        size_t longest = 0;  ///< of dates, characters; 0: all
        bool isLong = false, isBound = false, isWhole = false, isDecimal = false;
        bool isReal = false, isDouble = false, isBit = false, isUuid = false, mayBeFar = false, isTime = false;
        std::vector<char> buffer;
        std::vector<long> lengths;
    };

    /// True with the result of the text's next statement.
    bool GoesOn(int& code);
    int FindRows();
    /// Behind the last row: DB_NO_MORE_ROWS, or how the statements behind the query failed.
    int AfterRows();
    int ColumnAt(uint16_t place, ToldColumn& told, Column& column);
    void TraceColumn(uint16_t place, const ToldColumn& told, const Column& column) const;
    void KeepRest() override;
    int FetchFromDatabase(Row& row);
    void BindResults();
    int NextRow();
    void FollowSizes();
    int Take(size_t column, Value& value);
    static void Tidy(const Result& result, std::string& text);
    int ReadAll(size_t column, Value& value);
    int PieceFromDatabase(size_t column, std::string& piece, bool& isNull, bool& goesOn);
    int RefuseNul();
    /// Whether the client may make something else of a value for that column, and tell nobody.
    bool IsChanged(const Column* column) const;
    int Fit(const Column* column, Value& value);
    std::string CallOfPostgres(const std::string& asked);
    int BindCall(std::span<const Column* const> parameters, const Row& values);
    int TakeResults(std::span<const Column* const> parameters, Row& values);
    int CallForRow(std::span<const Column* const> parameters, Row& values);

    std::string prepared_;
    std::deque<Parameter> parameters_;
    bool isKnown_ = false, givesRows_ = false;  ///< of the prepared statement, once it has run
    bool isOver_ = false;                       ///< no statement of the text gives rows
    bool isPlainCall_ = false;                  ///< the database knows no other way to run this procedure

    std::deque<Result> results_;
    bool areBound_ = false;
    size_t rowsAtOnce_ = 1, rowsHere_ = 0, row_ = 0;
    std::vector<uint16_t> states_;  ///< of the rows that came at once

    bool hasRow_ = false;
    uint64_t left_ = 0;             ///< of a value that is read by pieces: bytes from the last piece on; 0: not known
    size_t nextLong_ = 0;           ///< of the present row, the long values in front of this column are read
    std::optional<Row> present_;    ///< the present row with its long values, once the session is used by others
    std::optional<KeptRows> kept_;  ///< the rows behind it
    int keptCode_ = 0;              ///< how they ended

    uint64_t rowsRead_ = 0, bytesRead_ = 0, nextLook_ = 0;  ///< for what the client is told to take at once
};

}  // namespace weft::db
