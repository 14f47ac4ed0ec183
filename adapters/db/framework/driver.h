// What a driver gives: a session, and statements in it. Texts are UTF-8, numbers are decimal digits, dates are
// "2024-02-03 04:05:06.7"; binary values are their bytes. Operations answer 0 or a DatabaseResult.

#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "adapters/db/database_adapter.h"
#include "adapters/db/framework/run_trace.h"
#include "adapters/db/framework/stop_listener.h"

namespace weft::db {

/// A Group has members of their own types, a List any number of one type; cards write both as "[a|b|c]".
enum class ValueKind : uint8_t { Text, FixedText, Whole, Decimal, Float, Binary, Date, Time, Timestamp, Group, List };

inline bool IsDate(ValueKind kind) {
    return kind >= ValueKind::Date && kind <= ValueKind::Timestamp;
}
inline bool IsGroup(ValueKind kind) {
    return kind >= ValueKind::Group;
}

/// How a parameter of a procedure is passed.
enum class Passing : uint8_t { In, Out, InOut, Return };

/// A column of a table or a query, or a parameter of a procedure.
struct Column {
    std::string name;     ///< as type trees have it
    std::string ownName;  ///< in the database, where that differs
    ValueKind kind = ValueKind::Text;
    Passing passing = Passing::In;
    bool isNullable = true;
    bool isOwn = false;                      ///< the database fills it: it is not loaded
    bool isCounter = false;                  ///< one of these that takes a value all the same, if it gets one
    bool isSingle = false;                   ///< a Float of four bytes
    std::string madeBy;                      ///< SQL that new rows get in place of the card's value; mostly empty
    bool hasZone = false;                    ///< a zone may stand behind the time
    size_t width = 0;                        ///< characters of its values in rows of fixed columns
    size_t longest = 0;                      ///< what the database takes; 0: it does not tell
    int type = 0, precision = 0, scale = 0;  ///< as the driver knows it
    std::string typeName;                    ///< of a Group or List in the database
    std::vector<Column> members;             ///< of a Group; of a List its one element

    const Column& Member(size_t place) const { return members[kind == ValueKind::List ? 0 : place]; }
};

/// A value that lies with the database already, as it was too long for memory.
class LargeValue {
  public:
    virtual ~LargeValue() = default;
    virtual int Add(std::string_view piece) = 0;
};

struct Value {
    std::string text;
    bool isNull = true;
    std::vector<Value> parts = {};           ///< of a Group or List, whose text stays empty
    std::shared_ptr<LargeValue> large = {};  ///< in place of the text
};
using Row = std::vector<Value>;

/// Ended with the object.
class Statement {
  public:
    virtual ~Statement() = default;

    /// How many rows of a query may come from the database at once, before the query. 0: as it likes, since all of them
    /// will be in memory anyway.
    virtual void SetRowsAtOnce(size_t) {}

    virtual int Prepare(const std::string& sql) = 0;
    /// Executes with a value for each marker, in the order of the text. `rows`: how many it changed, -1: not known.
    virtual int Run(std::span<const Column* const> columns, std::span<const Value* const> values, int64_t& rows) = 0;

    /// A query, or any other statement.
    virtual int Query(const std::string& sql, std::span<const std::string> binds) = 0;
    /// The columns of the result, also of a statement that was only prepared; none when it gives no rows.
    virtual int Describe(std::vector<Column>& columns) = 0;
    /// 0 with the next row, or DB_NO_MORE_ROWS. A long value is not in the row: it is read by pieces.
    virtual int Fetch(Row& row) = 0;
    virtual bool IsLong(size_t column) const = 0;
    /// Appends the next piece; `isNull` only tells at the first. False in `goesOn` with the last one.
    virtual int ReadPiece(size_t column, std::string& piece, bool& isNull, bool& goesOn) = 0;
    /// After the first piece: the bytes of the whole value; 0: the database does not tell.
    virtual uint64_t LongSize() const { return 0; }

    /// A procedure with its parameters, whose values come back in the same places.
    virtual int Call(const std::string& sql, std::span<const Column* const> parameters, Row& values) = 0;
};

/// What designers hear of a procedure that takes and gives nothing.
inline constexpr const char* kNoParameters = "The stored procedure/function has no parameters";
/// Why cards with -GTX are refused.
inline constexpr const char* kNoPartInGlobal = "-GTX: databases of this type cannot take part.";

class TriggerDriver;

/// What a list of tables is to hold.
struct TableFilter {
    bool hasTables = true, hasViews = false, hasSynonyms = false;
    bool isEverybodys = false;  ///< of all schemas, with the schema in front of each name
    std::string schema;         ///< else of this one; empty: of the user
};

/// A session. Closing it rolls back.
class Connection {
  public:
    virtual ~Connection() = default;

    virtual int Connect(QPIOBJ* adapter) = 0;
    /// As far as it is known here.
    virtual bool IsAlive() = 0;
    /// Asks the database.
    virtual bool Answers() { return IsAlive(); }
    virtual int End(bool rollBack) = 0;
    /// As DBS_Savepoint.
    virtual int Savepoint(int, DatabaseSavepoint) { return DB_NO_SAVEPOINTS; }
    virtual std::unique_ptr<Statement> NewStatement() = 0;

    virtual int DescribeTable(const std::string& quotedName, std::vector<Column>& columns) = 0;
    /// `name`: schema.procedure, or the procedure alone. Of one that is not there, `lastError` says so.
    virtual int DescribeProcedure(const std::string& name, std::vector<Column>& parameters) = 0;
    /// The text that calls a procedure with so many markers.
    virtual std::string CallText(const std::string& name, size_t markers, bool returnsValue) = 0;
    /// Whether freeing the session commits what is open in it; else it is rolled back.
    virtual bool CommitsWhenFreed() const { return false; }
    /// For a long value on its way into a column; null: the database only takes it in one piece.
    virtual std::shared_ptr<LargeValue> NewLargeValue(const Column&) { return nullptr; }
    /// What stands for the value at a place, from 0, in the statements that load rows.
    virtual std::string Marker(size_t) const { return "?"; }
    /// How the statements that load rows name a table; some are run from another database.
    virtual std::string LoadedTable(const std::string& quotedName) const { return quotedName; }
    /// The same query with the zone behind the times of those columns that `have` one; empty where it cannot be asked.
    virtual std::string WithZones(const std::string& /*sql*/, std::span<const Column> /*have*/) const { return {}; }
    /// The same query in words by which its client notices that rows come.
    virtual std::string WithVisibleRows(const std::string& sql) const { return sql; }
    /// Offsets of the session's clocks, by which it understands times without a zone; empty where nobody knows.
    virtual std::string Clocks() { return {}; }
    /// What an INSERT says between its columns and its values when it gives counters their values.
    virtual std::string GivesCounters() const { return {}; }
    /// Run in the session before such statements, and before others again; empty: nothing is needed.
    virtual std::string SwitchCounters(const std::string&, bool) const { return {}; }
    /// Run after new rows brought values for a counter along, so that it goes on behind them; empty: it does by itself.
    virtual std::string PassCounter(const std::string& /*table*/, const std::string& /*column*/, int64_t /*largest*/) {
        return {};
    }
    /// Whether an INSERT takes "(1, 'a'), (2, 'b')": then many rows go to the database in one step.
    virtual bool TakesRowLists() const { return false; }
    /// Whether the rows before a refused one may stay, as a trigger can ask for: each would be there twice.
    virtual bool KeepsPartsOfLists() const { return false; }
    /// Designers see what functions return although they ask for other parameters.
    virtual bool AlwaysDescribesResult() const { return false; }
    /// Whether a date may lack its year, and such, as ODBC has it for texts; else it is refused.
    virtual bool CompletesDates() const { return false; }
    /// Whether a column of times also says how long something takes: "-838:59:59".
    virtual bool HasDurations() const { return false; }
    /// Whether a card must have an item for each column that it loads.
    virtual bool NeedsItems() const { return false; }
    /// What the database puts around names; empty when it knows none.
    virtual std::string Quote() const = 0;
    /// Whether the name of a column, as the database tells it, needs quotes: without them it looks for other letters,
    /// or may take it for a word of its own.
    virtual bool NeedsQuotes(std::string_view) const { return false; }
    /// Whether an UPDATE that finds a row with the same values already counts none.
    virtual bool CountsOnlyChanges() const { return false; }

    // For whoever designs maps.
    /// Gives a column the kind and the widths that designers know from this kind of database.
    virtual void ShowAsDesigned(Column&) const {}
    /// Whether they see a date or time as such, and not as a text.
    virtual bool ShowsDate(const Column&, uint32_t options) const { return (options & DB_DESCRIBE_DATES) != 0; }
    /// The character set that cards of designers are to have for it; 0: any. `options`: DatabaseDescribeOption.
    virtual int CharsetAsDesigned(const Column&, uint32_t) const { return 0; }
    virtual int ListTables(const TableFilter& filter, std::vector<std::string>& names) = 0;
    virtual int ListProcedures(const TableFilter& filter, std::vector<std::string>& names) = 0;
    /// The tables that a statement reads, without running it; those of `owner` without their schema.
    virtual int TablesOf(const std::string& sql, const std::string& owner, std::vector<std::string>& names) = 0;

    /// Null: changes in this kind of database start no maps.
    virtual TriggerDriver* Triggers() { return nullptr; }

    /// Says that the column cannot have such a value. Answers `code`.
    int RefuseValue(const Column& column, std::string_view text, int code);
    void TellMissingProcedure(const std::string& name);

    RunTrace trace;         ///< of the call under way
    std::string lastError;  ///< the database's own words
    /// The last failure was a deadlock, a lock that others kept for too long, or the end of the session before its
    /// commit: it refuses no single row, and the same may succeed once all is undone.
    bool hadConflict = false;
    bool hadNoRoom = false;    ///< the last failure: the database's disk or memory is full, whatever the row
    bool hadLongText = false;  ///< the last failure: a text does not fit into its column
    StopListener stops;
};

/// Each adapter library defines it for its kind of database.
std::unique_ptr<Connection> NewConnection();
/// For the first line of traces.
extern const char* const kDatabaseName;
/// What DBS_FreeConnection answers without a connection.
extern const int kFreeingNothing;
/// The data sources that are set up on this machine; none where the database has no such list.
int ListSources(std::vector<std::string>& names);

}  // namespace weft::db
