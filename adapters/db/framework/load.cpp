#include "adapters/db/framework/load.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <optional>

#include "adapters/db/framework/card_rows.h"
#include "adapters/db/framework/date_values.h"
#include "adapters/db/framework/properties.h"
#include "adapters/db/framework/sql_names.h"
#include "host/files.h"

namespace weft::db {
namespace {

constexpr uint64_t kRowsBetweenReports = 256;

/// What both kinds of loads share: the card, rows that are refused, commits on the way.
class Load {
  public:
    Load(QPIOBJ* adapter, Connection& connection)
        : adapter_(adapter),
          connection_(connection),
          trace_(connection.trace),
          settings_(*SettingsOf(adapter)),
          block_(static_cast<const QueryBlock*>(settings_.lpBlock)),
          format_(block_ ? RowFormat(*block_) : RowFormat()) {
        qpiPropertyGetObject(adapter, QPI_ADAPT_INPUT_STREAM, 0, &stream_);
    }
    virtual ~Load() = default;

  protected:
    bool Has(DatabaseFlag flag) const { return (settings_.dwFlags & flag) != 0; }
    std::string Quoted(std::string_view name) const {
        return SqlName(name, block_ ? TextView(block_->szSurround, sizeof block_->szSurround) : std::string_view(),
                       connection_.Quote());
    }
    std::string QuotedPart(std::string_view name) const {
        return SqlNamePart(name, block_ ? TextView(block_->szSurround, sizeof block_->szSurround) : std::string_view(),
                           connection_.Quote());
    }
    bool IsEmpty() const {
        int size = 0;
        qpiStreamSeek(stream_, 0, QPI_SEEK_START);
        return qpiStreamGetSize(stream_, &size) != 0 || size == 0;
    }

    /// One row into the database. The message names what was done, for whoever watches the map.
    virtual int Store(Row& row) = 0;
    virtual std::string Progress() const = 0;

    int StoreAll(std::span<const Column* const> columns) {
        CardRows rows(stream_, format_, columns);
        Row row;
        int sinceCommit = 0, fault = 0;
        uint64_t seen = 0;
        const int commitAfter = IntegerOf(adapter_, DB_COMMIT_AFTER);
        while (rows.Next(row, fault)) {
            for (size_t i = 0; i < columns.size() && fault == 0; ++i) fault = Prepare(*columns[i], row[i]);
            if (fault == 0) fault = Store(row);
            if (fault == DB_CANCELLED) return fault;
            if (fault != 0) {
                trace_.Error("A row was refused (rc = %d): %s", fault, connection_.lastError);
                if (trace_.ShowsValues()) TraceValues(columns, row);
                if (!connection_.IsAlive() || !Has(DB_KEEP_BAD_DATA)) return fault;
                if (!KeepBadData(rows.Bytes())) return DB_BAD_DATA_NOT_WRITTEN;
                ++rejected_;
                continue;
            }
            if (++seen % kRowsBetweenReports == 0 && !ReportStatus(adapter_, Progress())) return DB_CANCELLED;
            if (Has(DB_COMMIT_STATEMENTS) && ++sinceCommit == commitAfter) {
                trace_.Line("Committing after %d rows", commitAfter);
                if (const int code = connection_.End(false)) return code;
                sinceCommit = 0;
            }
        }
        if (rejected_ > 0) trace_.Line("%d rows were rejected.", rejected_);
        return rejected_ > 0 ? DB_ROWS_REJECTED : 0;
    }

    QPIOBJ* adapter_;
    Connection& connection_;
    const RunTrace& trace_;
    DBSETTINGS& settings_;
    const QueryBlock* block_;
    const RowFormat format_;
    QPIOBJ* stream_ = nullptr;

  private:
    static int Prepare(const Column& column, Value& value) {
        if (!IsDate(column.kind) || value.isNull) return 0;
        std::optional<std::string> date = DateValue(value.text, column.kind);
        if (!date) return DB_BAD_DATE;
        value.text = std::move(*date);
        return 0;
    }

    void TraceValues(std::span<const Column* const> columns, const Row& row) const {
        constexpr size_t kShown = 256;
        for (size_t i = 0; i < std::min(columns.size(), row.size()); ++i) {
            const std::string& name = columns[i]->name;
            if (row[i].isNull) {
                trace_.Line("   Column %d %s : NULL", i + 1, name);
            } else if (columns[i]->kind == ValueKind::Binary) {
                trace_.Line("   Column %d %s : binary data length %d", i + 1, name, row[i].text.size());
            } else {
                trace_.Line("   Column %d %s : %s", i + 1, name, CutText(row[i].text, kShown));
            }
        }
    }

    bool KeepBadData(std::string_view bytes) {
        if (!badData_) {
            const std::string path = TextOf(adapter_, DB_BAD_DATA_FILE);
            badData_ = File(path, Has(DB_APPEND_BAD_DATA) ? FileMode::Append : FileMode::Create);
            settings_.dwFlags |= DB_APPEND_BAD_DATA;  // the card's next burst goes on in it
        }
        return badData_ && badData_.Write(bytes);
    }

    File badData_;
    int rejected_ = 0;
};

// ---- Tables

class TableLoad : public Load {
  public:
    using Load::Load;

    int Run() {
        const std::string name = TextOf(adapter_, DB_TABLE);
        table_ = Quoted(name);
        trace_.Line("Starting database load to table %s...", name);
        if (Has(DB_DELETE_FIRST)) {
            trace_.Line("Deleting all rows from %s.", name);
            const auto statement = connection_.NewStatement();
            if (const int code = statement->Query("DELETE FROM " + table_, {})) return code;
            settings_.dwFlags &= ~uint32_t(DB_DELETE_FIRST);  // the card's next burst adds to these rows
        }
        if (IsEmpty()) {
            trace_.Line("No data was passed to the adapter.");
            return DB_NO_INPUT;
        }
        if (const int code = connection_.DescribeTable(table_, described_)) return code;
        for (const Column& column : described_) {
            if (!column.isOwn) columns_.push_back(&column);
        }
        if (columns_.empty()) {
            trace_.Error("No columns found for table %s: table name is likely to be invalid.", name);
            return DB_NO_COLUMNS;
        }
        if (!format_.columns.empty() && format_.columns.size() != columns_.size()) {
            trace_.Error("The table %s has %d columns that can be loaded, the type tree %d.", name, columns_.size(),
                         format_.columns.size());
            return DB_COLUMNS_CHANGED;
        }
        if (const int code = ReadKeys(name)) return code;
        const int code = StoreAll(columns_);
        trace_.Line("%d rows inserted, %d rows updated. Database load complete.", inserted_, updated_);
        return code;
    }

  private:
    enum class Role : uint8_t { None, Set, Key };

    /// Keys are names of columns or their numbers: "2" and "W2" look the row up by the second one, "S3" says that only
    /// listed columns are changed.
    int ReadKeys(const std::string& table) {
        roles_.assign(columns_.size(), Role::None);
        size_t count = 0;
        bool areSetsListed = false;
        if (Has(DB_UPDATE) && block_) {
            const char* data = reinterpret_cast<const char*>(block_ + 1) + atoi(block_->nKeysAt);
            std::string_view keys(data, size_t(std::max(atoi(block_->nKeys), 0)));
            for (; !keys.empty(); ++count) {
                const std::string_view key = keys.substr(0, keys.find('\0'));
                keys.remove_prefix(std::min(keys.size(), key.size() + 1));
                Role role = Role::Key;
                const std::optional<size_t> column = FindKey(key, role);
                if (!column) {
                    trace_.Error("The update key %s does not match the columns of table %s.", key, table);
                    return DB_KEYS_DO_NOT_FIT;
                }
                roles_[*column] = role;
                areSetsListed |= role == Role::Set;
            }
        }
        updates_ = count > 0;
        trace_.Line(updates_ ? "Update mode is on." : "Update mode is off.");
        if (areSetsListed) return 0;
        for (Role& role : roles_) role = role == Role::None ? Role::Set : role;
        return 0;
    }

    std::optional<size_t> FindKey(std::string_view key, Role& role) const {
        for (size_t i = 0; i < columns_.size(); ++i) {
            if (EqualFolded(columns_[i]->name, key)) return i;
        }
        const bool hasLetter = !key.empty() && (key[0] < '0' || key[0] > '9');
        if (hasLetter) {
            if (UpperAscii(key[0]) != 'W') role = Role::Set;
            key.remove_prefix(1);
        }
        size_t number = 0;
        const auto [end, error] = std::from_chars(key.data(), key.data() + key.size(), number);
        const bool isNumber = error == std::errc() && end == key.data() + key.size();
        return isNumber && number >= 1 && number <= columns_.size() ? std::optional(number - 1) : std::nullopt;
    }

    int Store(Row& row) override {
        if (updates_) {
            int64_t changed = 0;
            if (const int code = Update(row, changed)) return code;
            if (changed > 0) {
                updated_ += changed;
                return 0;
            }
        }
        if (Has(DB_NO_INSERT)) return 0;
        if (!insert_) {
            insert_ = connection_.NewStatement();
            const std::string sql = InsertText();
            trace_.Line("The insert statement to be executed is: %s", sql);
            if (const int code = insert_->Prepare(sql)) return code;
        }
        std::vector<const Value*> values;
        for (const Value& value : row) values.push_back(&value);
        int64_t rows = 0;
        const int code = insert_->Run(columns_, values, rows);
        if (code == 0) ++inserted_;
        return code;
    }

    std::string Progress() const override {
        return updated_ > 0 ? FormatTemplate("Updated %d rows.", updated_)
                            : FormatTemplate("Inserted %d rows.", inserted_);
    }

    std::string InsertText() const {
        std::string names, markers;
        for (const Column* column : columns_) {
            names += (names.empty() ? "" : ",") + QuotedPart(column->name);
            markers += markers.empty() ? "?" : ",?";
        }
        return "INSERT INTO " + table_ + " (" + names + ") VALUES (" + markers + ")";
    }

    /// A key without a value needs a statement of its own, as nothing equals NULL.
    struct UpdateStatement {
        std::unique_ptr<Statement> statement;
        std::vector<size_t> places;  ///< of the values, in the order of the markers
    };

    int Update(const Row& row, int64_t& changed) {
        std::vector<bool> nulls;
        for (size_t i = 0; i < row.size(); ++i) nulls.push_back(roles_[i] == Role::Key && row[i].isNull);
        UpdateStatement& update = updateStatements_[nulls];
        if (!update.statement) {
            const std::string sql = UpdateText(nulls, update.places);
            if (sql.empty()) return DB_NOTHING_TO_SET;
            trace_.Line("The update statement to be executed is: %s", sql);
            update.statement = connection_.NewStatement();
            if (const int code = update.statement->Prepare(sql)) return code;
        }
        std::vector<const Column*> columns;
        std::vector<const Value*> values;
        for (const size_t place : update.places) {
            columns.push_back(columns_[place]);
            values.push_back(&row[place]);
        }
        const int code = update.statement->Run(columns, values, changed);
        if (code == 0 && changed < 0) return DB_EXECUTE_FAILED;  // nobody could say whether the row is there
        return code;
    }

    std::string UpdateText(const std::vector<bool>& nulls, std::vector<size_t>& places) const {
        std::string sets, keys;
        std::vector<size_t> keyPlaces;
        for (size_t i = 0; i < columns_.size(); ++i) {
            const std::string name = QuotedPart(columns_[i]->name);
            if (roles_[i] == Role::Set) {
                sets += (sets.empty() ? "" : ",") + name + "=?";
                places.push_back(i);
            } else if (roles_[i] == Role::Key) {
                keys += (keys.empty() ? "" : " AND ") + name + (nulls[i] ? " IS NULL" : "=?");
                if (!nulls[i]) keyPlaces.push_back(i);
            }
        }
        places.insert(places.end(), keyPlaces.begin(), keyPlaces.end());
        return sets.empty() || keys.empty() ? "" : "UPDATE " + table_ + " SET " + sets + " WHERE " + keys;
    }

    std::string table_;
    std::vector<Column> described_;
    std::vector<const Column*> columns_;
    std::vector<Role> roles_;
    bool updates_ = false;
    std::unique_ptr<Statement> insert_;
    std::map<std::vector<bool>, UpdateStatement> updateStatements_;
    int64_t inserted_ = 0, updated_ = 0;
};

// ---- Procedures

class ProcedureLoad : public Load {
  public:
    using Load::Load;

    int Run() {
        name_ = TextOf(adapter_, DB_PROCEDURE);
        trace_.Line("Starting database load calling stored procedure %s...", name_);
        if (IsEmpty()) {
            trace_.Line("No data was passed to the adapter.");
            return DB_NO_INPUT;
        }
        if (const int code = connection_.DescribeProcedure(name_, described_)) return code;
        for (const Column& parameter : described_) {
            if (parameter.passing != Passing::Return) parameters_.push_back(&parameter);
        }
        if (parameters_.empty()) {
            trace_.Error("No parameters found for procedure %s: name is likely to be invalid.", name_);
            return DB_NO_PARAMETERS;
        }
        call_ = connection_.NewStatement();
        const int code = StoreAll(parameters_);
        trace_.Line("%d invocations of procedure. Database load complete.", calls_);
        return code;
    }

  private:
    int Store(Row& row) override {
        ++calls_;
        return call_->Call(connection_.CallText(name_, parameters_.size(), false), parameters_, row);
    }
    std::string Progress() const override { return FormatTemplate("Invoked the procedure %d times.", calls_); }

    std::string name_;
    std::vector<Column> described_;
    std::vector<const Column*> parameters_;
    std::unique_ptr<Statement> call_;
    int64_t calls_ = 0;
};

}  // namespace

int LoadTable(QPIOBJ* adapter, Connection& connection) {
    return TableLoad(adapter, connection).Run();
}

int LoadProcedure(QPIOBJ* adapter, Connection& connection) {
    return ProcedureLoad(adapter, connection).Run();
}

}  // namespace weft::db
