#include "adapters/db/framework/load.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <optional>
#include <utility>

#include "adapters/db/framework/card_rows.h"
#include "adapters/db/framework/date_values.h"
#include "adapters/db/framework/properties.h"
#include "adapters/db/framework/sql_names.h"
#include "host/files.h"
#include "host/process.h"
#include "host/remarks.h"

namespace weft::db {
namespace {

constexpr size_t kRowsTogether = 64, kValuesTogether = 512;  ///< databases limit the markers of a statement
constexpr size_t kBytesTogether = 1 << 20;

struct PendingRow {
    Row row;
    std::string bytes;  ///< as the card has it, for a file of bad data
    uint64_t number = 0;
};

size_t CountCharacters(std::string_view text) {
    const auto isCharacter = [](char c) { return (c & 0xC0) != 0x80; };
    return static_cast<size_t>(std::ranges::count_if(text, isCharacter));
}

/// What both kinds of loads share: the card, rows that are refused, commits on the way.
class Load {
  public:
    Load(QPIOBJ* adapter, Connection& connection)
        : adapter_(adapter),
          connection_(connection),
          trace_(connection.trace),
          settings_(*SettingsOf(adapter)),
          block_(static_cast<const QueryBlock*>(settings_.lpBlock)),
          format_(FormatOf(adapter)),
          shortDates_(connection.CompletesDates() ? ShortDates::Completed : ShortDates::Refused),
          commitAfter_(IntegerOf(adapter, DB_COMMIT_AFTER)) {
        qpiPropertyGetObject(adapter, QPI_ADAPT_INPUT_STREAM, 0, &stream_);
    }
    virtual ~Load() = default;

  protected:
    RowFormat FormatOf(QPIOBJ* adapter) const {
        if (!block_) return {};
        RowFormat format(*block_, DateRulesOf(adapter));
        if (format.release == '\0' && Has(DB_UNSEEN_RELEASE)) format.release = kUnseenRelease;
        return format;
    }
    bool Has(DatabaseFlag flag) const { return (settings_.dwFlags & flag) != 0; }
    std::string_view Surround() const {
        return block_ ? TextView(block_->szSurround, sizeof block_->szSurround) : std::string_view();
    }
    bool IsEmpty() const {
        int size = 0;
        qpiStreamSeek(stream_, 0, QPI_SEEK_START);
        const bool isEmpty = qpiStreamGetSize(stream_, &size) != 0 || size == 0;
        if (isEmpty) trace_.Line("No data was passed to the adapter.");
        return isEmpty;
    }

    int Match(std::span<const Column* const> columns) {
        using enum RowFormat::WithoutItem;
        return format_.Match(columns, connection_.NeedsItems() ? Refused : Text, &connection_, fields_);
    }

    /// One row into the database.
    virtual int Store(Row& row) = 0;
    /// Whether a row has to wait until all others are stored.
    virtual bool ComesLast(const Row&) const { return false; }
    /// Those that need not wait are stored.
    virtual int EndFirstTurn() { return 0; }
    /// All of these or none, in one step.
    virtual int StoreTogether(std::span<PendingRow>) { return DB_EXECUTE_FAILED; }
    /// How far the work is, for whoever watches the map.
    virtual std::string Progress() const = 0;
    virtual std::string WorkSinceCommit() const = 0;

    int StoreAll() {
        bool haveSomeToWait = false;
        int code = StoreTurn(false, haveSomeToWait);
        if (code == 0) code = EndFirstTurn();
        if (code != 0 || !haveSomeToWait) return code;
        qpiStreamSeek(stream_, 0, QPI_SEEK_START);
        return StoreTurn(true, haveSomeToWait);
    }

    int StoreTurn(bool isLast, bool& haveSomeToWait) {
        CardRows rows(stream_, format_, fields_, &connection_);
        std::vector<PendingRow> pending(rowsTogether_);
        size_t count = 0, bytes = 0;
        int fault = 0;
        for (uint64_t number = rowsBefore_ + 1; rows.Next(pending[count].row, fault); ++number) {
            settings_.qwRows = std::max(settings_.qwRows, number);
            PendingRow& next = pending[count];
            const bool comesLast = fault == 0 && ComesLast(next.row);
            haveSomeToWait |= comesLast;
            if (comesLast != isLast) continue;
            ++seen_;
            const bool isRead = fault == 0;
            for (size_t i = 0; i < fields_.size() && fault == 0; ++i) fault = Prepare(*fields_[i].column, next.row[i]);
            const bool isLarge =
                std::ranges::any_of(next.row, [](const Value& value) { return value.large != nullptr; });
            if (Has(DB_KEEP_BAD_DATA)) next.bytes = rows.Bytes();
            next.number = number;
            bytes += rows.Size();
            if (fault == 0) ++count;
            if (fault != 0 || count == pending.size() || isLarge || bytes > kBytesTogether) {
                bytes = 0;
                if (const int code = StoreSome({pending.data(), std::exchange(count, 0)})) return code;
            }
            if (fault != 0) {
                if (isRead) TraceValues(next.row);
                if (const int code = Refuse(fault, next, isRead || keepsUnreadable_)) return code;
            }
            if (connection_.stops.IsDue() && !connection_.stops.Tell(Progress())) return DB_CANCELLED;
        }
        if (const int code = StoreSome({pending.data(), count})) return code;
        return connection_.stops.Tell(Progress()) ? 0 : static_cast<int>(DB_CANCELLED);
    }

    /// Whether the last failure is that of a row, so that others may be stored. When all that came before is gone, they
    /// would stay alone.
    bool IsOfRow() const {
        return !connection_.stops.IsStopped() && !connection_.hadConflict && !connection_.hadNoRoom &&
               connection_.IsAlive();
    }

    /// Statements are what -CSTMT counts.
    int CountStatement() {
        if (!Has(DB_COMMIT_STATEMENTS) || ++statements_ != commitAfter_) return 0;
        statements_ = 0;
        trace_.Line("Reached -CSMT value of %d", commitAfter_);
        trace_.Line("Committing after %s", WorkSinceCommit());
        StoringPart storing;
        const int code = connection_.End(false);
        isOver_ |= code != 0;
        if (code != 0) return code;
        storing.Keep();
        committed_ = WorkSinceCommit();
        return 0;
    }

    int Finish(int code) {
        if (rejected_ > 0) trace_.Line("%d rows were rejected.", rejected_);
        qpiPropertySetInteger(adapter_, QPI_ADAPT_NUM_MESSAGES, 0, code < 0 ? 0 : static_cast<int>(seen_ - rejected_));
        trace_.Line("Database load complete.");
        ReportStatus(adapter_, "Database load complete.");  // whoever wants to stop now comes too late
        if (code < 0 && !committed_.empty()) connection_.lastError += "; committed before: " + committed_;
        if (code != 0 || rejected_ == 0) return code;
        connection_.lastError = FormatTemplate("%d of %d rows are in '%s'%s", rejected_, seen_,
                                               TextOf(adapter_, DB_BAD_DATA_FILE), firstReasons_);
        return DB_ROWS_REJECTED;
    }

    QPIOBJ* adapter_;
    Connection& connection_;
    const RunTrace& trace_;
    DBSETTINGS& settings_;
    const QueryBlock* block_;
    const RowFormat format_;
    QPIOBJ* stream_ = nullptr;
    std::vector<Field> fields_;
    const ShortDates shortDates_;
    bool padsFixedTexts_ = false;
    bool keepsUnreadable_ = true;  ///< rows that cannot be taken apart go into the file of bad data, too
    bool isOver_ = false;          ///< the failure is not that of one row
    size_t rowsTogether_ = 1;

  private:
    /// When one of many cannot be stored, each is tried alone.
    int StoreSome(std::span<PendingRow> rows) {
        if (rows.size() > 1 && rows.size() == rowsTogether_) {
            const int code = StoreTogether(rows);
            if (code == 0 || !IsOfRow()) return code;
            connection_.lastError.clear();
        }
        for (PendingRow& pending : rows) {
            const int fault = Store(pending.row);
            if (fault == 0) continue;
            TraceValues(pending.row);
            if (const int code = Refuse(fault, pending)) return code;
        }
        return 0;
    }

    /// 0 when the row is in the file of bad data, and the load goes on.
    int Refuse(int fault, const PendingRow& row, bool mayBeKept = true) {
        if (isOver_ || connection_.stops.IsStopped()) return fault;
        const bool isOfRow = IsOfRow();
        if (!mayBeKept || !Has(DB_KEEP_BAD_DATA) || !isOfRow) {
            connection_.lastError = Reason(row);
            if (mayBeKept && isOfRow)
                connection_.lastError += "; with -BADDATA FILE such rows go there, and the others are loaded";
            return fault;
        }
        const std::string reason = Reason(row);
        if (!KeepBadData(row.bytes)) return DB_BAD_DATA_NOT_WRITTEN;
        constexpr int kHandful = 3;
        if (rejected_ < kHandful) firstReasons_ += (rejected_ == 0 ? ": " : "; ") + reason;
        ++rejected_;
        connection_.lastError.clear();
        return 0;
    }

    /// "Row 3: UNIQUE constraint failed"
    std::string Reason(const PendingRow& row) const {
        return FormatTemplate(connection_.lastError.empty() ? "Row %d" : "Row %d: ", row.number) +
               connection_.lastError + (connection_.hadLongText ? LongTexts(row.row) : "");
    }

    /// Some databases do not say which they mean.
    std::string LongTexts(const Row& row) const {
        std::string told;
        for (size_t i = 0; i < fields_.size(); ++i) {
            const Column& column = *fields_[i].column;
            const size_t characters = CountCharacters(row[i].text);
            if (column.longest == 0 || characters <= column.longest ||
                connection_.lastError.find(column.name) != std::string::npos)
                continue;
            told +=
                FormatTemplate("; column %s takes %d characters, and got %d", column.name, column.longest, characters);
        }
        return told;
    }

    /// The database takes such a time by the clocks of its own session.
    void CompareClocks() {
        if (std::exchange(hasComparedClocks_, true)) return;
        const std::string told = ToldClocks(), own = told.empty() ? std::string() : connection_.Clocks();
        if (told.empty() || own.empty() || told == own) return;
        TellLoss("Times in " + connection_.stops.server + " may be hours away from those that were read",
                 "the sessions have other time zones, and the times had none");
    }

    int Prepare(const Column& column, Value& value) {
        for (size_t i = 0; i < value.parts.size(); ++i) {
            if (const int code = Prepare(column.Member(i), value.parts[i])) return code;
        }
        if (value.isNull) return 0;
        if (column.kind == ValueKind::FixedText && padsFixedTexts_) {
            const size_t characters = CountCharacters(value.text);
            if (characters < column.longest) value.text.append(column.longest - characters, ' ');
        }
        if (!IsDate(column.kind)) return 0;
        if (value.text.find_first_not_of(' ') == value.text.npos) {
            value = {};
            return 0;
        }
        if (column.kind == ValueKind::Time && connection_.HasDurations() && IsDuration(value.text)) return 0;
        const std::string zone = column.hasZone ? TakeZone(value.text) : std::string();
        if (column.hasZone && zone.empty()) CompareClocks();
        std::optional<std::string> date = DateValue(value.text, column.kind, shortDates_);
        if (!date) {
            if (shortDates_ == ShortDates::Refused)
                trace_.Error("Date format was invalid: expected \"YYYY-MM-DD [HH:[MI[:SS.FFF]]]\"");
            connection_.RefuseValue(column, value.text, DB_BAD_DATE);
            connection_.lastError.back() = ',';
            connection_.lastError += FormatTemplate(" as %s would be.", ExampleOf(column.kind));
            return DB_BAD_DATE;
        }
        value.text = *date + zone;
        return 0;
    }

    void TraceValues(const Row& row) const {
        constexpr size_t kShown = 256;
        if (!trace_.ShowsValues()) return;
        trace_.Line("The following values were refused:");
        for (size_t i = 0; i < fields_.size(); ++i) {
            const std::string& name = fields_[i].column->name;
            if (row[i].isNull) {
                trace_.Line("   Column %d %s : NULL", i + 1, name);
            } else if (IsGroup(fields_[i].column->kind)) {
                trace_.Line("   Column %d %s ", i + 1, fields_[i].column->typeName);
            } else if (row[i].text.empty()) {
                trace_.Line("   Column %d %s : 0 length data", i + 1, name);
            } else if (fields_[i].column->kind == ValueKind::Binary) {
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
        const bool isKept = badData_ && badData_.Write(bytes);
        if (!isKept) {
            trace_.Error("Failed to write data to the bad data file (rc = %d).", DB_BAD_DATA_NOT_WRITTEN);
            connection_.lastError = "The bad data file '" + TextOf(adapter_, DB_BAD_DATA_FILE) + "' cannot be written.";
        }
        return isKept;
    }

    File badData_;
    const uint64_t rowsBefore_ = settings_.qwRows;  ///< in earlier bursts
    uint64_t seen_ = 0;
    int rejected_ = 0;
    std::string firstReasons_;  ///< why rows were rejected
    int commitAfter_, statements_ = 0;
    std::string committed_;  ///< what -CSTMT has stored for good
    bool hasComparedClocks_ = false;
};

// ---- Tables

class TableLoad : public Load {
  public:
    using Load::Load;
    ~TableLoad() override {
        const std::string why = connection_.lastError;
        if (connection_.IsAlive()) SwitchCounters(false);
        connection_.lastError = why;
    }

    int Run() {
        const std::string name = TextOf(adapter_, DB_TABLE);
        table_ = connection_.LoadedTable(SqlName(name, Surround(), connection_.Quote()));
        trace_.Line("Starting database load to table %s...", name);
        if (Has(DB_DELETE_FIRST)) {
            trace_.Line("Deleting all rows from %s.", name);
            const auto statement = connection_.NewStatement();
            if (const int code = statement->Query("DELETE FROM " + table_, {})) return code;
            settings_.dwFlags &= ~static_cast<uint32_t>(DB_DELETE_FIRST);  // the card's next burst adds to these rows
        }
        if (IsEmpty()) return DB_NO_INPUT;
        if (const int code = connection_.DescribeTable(table_, described_)) return code;
        if (described_.empty()) {
            trace_.Error("No columns found for table %s: table name is likely to be invalid.", name);
            return DB_NO_COLUMNS;
        }
        if (const int code = MatchColumns(name)) return code;
        if (const int code = ReadKeys(name)) return code;
        // Updates and commits go by the single row.
        const bool mayDouble = Has(DB_KEEP_BAD_DATA) && connection_.KeepsPartsOfLists();
        if (connection_.TakesRowLists() && !mayDouble && !updates_ && !Has(DB_NO_INSERT) &&
            !Has(DB_COMMIT_STATEMENTS)) {
            rowsTogether_ = std::clamp<size_t>(kValuesTogether / fields_.size(), 1, kRowsTogether);
        }
        const int code = StoreAll();
        TellLostCounters();
        if (code < 0) trace_.Error("Failed after %d rows inserted.", inserted_);
        if (code == 0 && !Has(DB_NO_INSERT)) trace_.Line("%d rows inserted.", inserted_);
        if (code == 0 && updates_) trace_.Line("%d rows updated.", updated_);
        return Finish(code);
    }

  private:
    enum class Role : uint8_t { None, Set, Key };

    /// The card has all columns, or all but those that the database fills by itself.
    int MatchColumns(const std::string& table) {
        std::vector<const Column*> all, loaded;
        for (const Column& column : described_) {
            all.push_back(&column);
            if (!column.isOwn) loaded.push_back(&column);
        }
        const size_t items = format_.lastRepeats ? 0 : format_.columns.size();
        const bool hasGroups = std::ranges::any_of(described_, [](const Column& c) { return IsGroup(c.kind); });
        const bool lacksOwn = loaded.size() < all.size() && items != 0 && items == loaded.size();
        if (items > all.size() && !hasGroups) {
            trace_.Error("The type tree has %d columns, the table %s has %d.", items, table, all.size());
            connection_.lastError =
                FormatTemplate("The card has %d columns, the table %s has %d.", items, table, all.size());
            return DB_COLUMNS_CHANGED;
        }
        const int code = Match(lacksOwn ? loaded : all);
        if (code == DB_COLUMNS_CHANGED)
            connection_.lastError += HintAtView(table, "with the card's columns leaves the others");
        return code;
    }

    static std::string HintAtView(const std::string& table, const char* what) {
        return FormatTemplate(" A view of %s %s to the database.", table, what);
    }

    /// Keys are names of columns or their numbers: "2" and "W2" look the row up by the second one, "S3" says that only
    /// listed columns are changed.
    int ReadKeys(const std::string& table) {
        roles_.assign(fields_.size(), Role::None);
        size_t count = 0;
        bool areSetsListed = false;
        std::string_view keys;
        if (block_) keys = BytesBehind(*block_, block_->nKeysAt, NumberIn(block_->nKeys));
        padsFixedTexts_ = !keys.empty() && !GetVariable("YX_DB_PAD_CHAR").value_or("").starts_with('0');
        for (; Has(DB_UPDATE) && !keys.empty(); ++count) {
            std::string_view key = keys.substr(0, keys.find('\0'));
            keys.remove_prefix(std::min(keys.size(), key.size() + 1));
            key.remove_prefix(std::min(key.find_first_not_of(' '), key.size()));
            key = key.substr(0, key.find_last_not_of(' ') + 1);
            Role role = Role::Key;
            const std::optional<size_t> column = FindKey(key, role);
            if (!column) {
                connection_.lastError = FormatTemplate(
                    "The update keys (%s,%d) do not match the column count (%d) for table %s.  The update keys need to "
                    "be changed in the QDQ file to reflect the database table's definition.",
                    key, count + 1, fields_.size(), table);
                trace_.Error(connection_.lastError);
                return DB_KEYS_DO_NOT_FIT;
            }
            roles_[*column] = role;
            areSetsListed |= role == Role::Set;
        }
        updates_ = count > 0;
        trace_.Line(updates_ ? "Update mode is on."
                    : Has(DB_UPDATE)
                        ? "Update mode was set but no update keys were defined; update flag is being ignored."
                        : "Update mode is off.");
        if (Has(DB_UPDATE) && !updates_) {
            TellLoss("No row of " + table + " was changed" + (Has(DB_NO_INSERT) ? "" : ", all were added"),
                     "-UPDATE finds rows by the KEYS of the query file, and there are none");
        }
        for (size_t i = 0; i < roles_.size(); ++i) {
            const Column& column = *fields_[i].column;
            if (roles_[i] == Role::None && !column.isOwn && !areSetsListed) roles_[i] = Role::Set;
            if (roles_[i] == Role::Key && column.isCounter) countedKeys_.push_back(i);
            if (roles_[i] != Role::Key && column.isCounter) counters_.push_back({i});
            given_.push_back(!column.isOwn);
        }
        return 0;
    }

    std::optional<size_t> FindKey(std::string_view key, Role& role) const {
        for (size_t i = 0; i < fields_.size(); ++i) {
            const Column& column = *fields_[i].column;
            if (EqualFolded(column.name, key) || EqualFolded(column.ownName, key)) return i;
        }
        const bool hasLetter = !key.empty() && (key[0] < '0' || key[0] > '9');
        if (hasLetter) {
            if (UpperAscii(key[0]) != 'W') role = Role::Set;
            key.remove_prefix(1);
        }
        size_t number = 0;
        const auto [end, error] = std::from_chars(key.data(), key.data() + key.size(), number);
        const bool isNumber = error == std::errc() && end == key.data() + key.size();
        return isNumber && number >= 1 && number <= fields_.size() ? std::optional(number - 1) : std::nullopt;
    }

    int Store(Row& row) override {
        int64_t changed = 0, added = 0;
        if (const int code = updates_ ? Change(row, changed) : 0) return code;
        if (changed > 0 || Has(DB_NO_INSERT)) return 0;
        if (const int code = Insert(row, added)) {
            if (updates_ && IsThereByNow(row)) return 0;
            if (connection_.lastError.find("generated column") != std::string::npos)
                connection_.lastError += HintAtView(TextOf(adapter_, DB_TABLE), "without that column leaves it");
            trace_.Error("Failed to insert a row (rc = %d).", code);
            return code;
        }
        CountInserted(row);
        return CountStatement();
    }
    int Change(const Row& row, int64_t& changed) {
        if (const int code = Update(row, changed)) {
            trace_.Error("Failed to update a row (rc = %d).", code);
            return code;
        }
        updated_ += changed;
        return CountStatement();
    }
    /// Others may have added the row since it was looked for; else it is refused for the same reason as before.
    bool IsThereByNow(const Row& row) {
        if (isOver_ || !IsOfRow()) return false;
        const std::string why = std::exchange(connection_.lastError, {});
        int64_t changed = 0;
        const bool isChanged = Change(row, changed) == 0 && changed > 0;
        if (!isChanged && !connection_.hadConflict) connection_.lastError = why;
        return isChanged;
    }

    int StoreTogether(std::span<PendingRow> rows) override {
        if (!insertMany_.statement) {
            if (const int code = BeginInsert(insertMany_, given_, rows.size())) return code;
        }
        insertMany_.values.clear();
        for (const PendingRow& pending : rows) AddValues(insertMany_, pending.row);
        int64_t count = 0;
        const int code = insertMany_.statement->Run(insertMany_.columns, insertMany_.values, count);
        if (code != 0) return code;
        for (const PendingRow& pending : rows) CountInserted(pending.row);
        return 0;
    }

    std::string Progress() const override {
        return updated_ > 0 ? FormatTemplate("Updated %d rows.", updated_)
                            : FormatTemplate("Inserted %d rows.", inserted_);
    }
    std::string WorkSinceCommit() const override {
        return FormatTemplate("%d rows inserted and %d rows updated", inserted_, updated_);
    }

    struct LoadStatement {
        std::unique_ptr<Statement> statement;
        std::vector<size_t> places;  ///< of a row's values, in the order of the markers
        std::vector<const Column*> columns;
        std::vector<const Value*> values;
    };

    int Begin(LoadStatement& load, const std::string& sql, const char* told, size_t rows = 1) {
        trace_.Line(told, sql);
        load.statement = connection_.NewStatement();
        for (; rows > 0; --rows) {
            for (const size_t place : load.places) load.columns.push_back(fields_[place].column);
        }
        const int code = load.statement->Prepare(sql);
        isOver_ |= code != 0;
        return code;
    }
    /// The table cannot be changed in this way at all.
    int RefuseTable(int code, const char* why) {
        isOver_ = true;
        connection_.lastError = why;
        return code;
    }
    /// `given`: the columns that get their values here, and not from the database.
    int BeginInsert(LoadStatement& insert, const std::vector<bool>& given, size_t rows) {
        for (size_t i = 0; i < fields_.size(); ++i) {
            if (given[i] && fields_[i].column->madeBy.empty()) insert.places.push_back(i);
        }
        const std::string sql = InsertText(given, rows);
        if (sql.empty()) return RefuseTable(DB_PREPARE_FAILED, "The database makes the values of all its columns.");
        return Begin(insert, sql, "The insert statement to be executed is: %s", rows);
    }
    /// 0 is what maps give for nothing: rows that are all new would become one.
    static bool HasNumber(const Value& counter) { return counter.text.find_first_not_of('0') != std::string::npos; }
    void CountInserted(const Row& row) {
        ++inserted_;
        for (Counter& counter : counters_) {
            if (HasNumber(row[counter.field])) ++counter.lostValues;
        }
    }
    void TellLostCounters() const {
        for (const Counter& counter : counters_) {
            if (counter.lostValues == 0) continue;
            TellLoss(
                FormatTemplate("%s makes the values of column %s by itself, and %d given ones were left out",
                               TextOf(adapter_, DB_TABLE), fields_[counter.field].column->name, counter.lostValues),
                "with -UPDATE, KEYS of the query file are kept");
        }
    }
    /// What a new row gets in place of its key could be the key of a row that is still to come.
    bool ComesLast(const Row& row) const override {
        return std::ranges::any_of(countedKeys_, [&](size_t key) { return !HasNumber(row[key]); });
    }
    int EndFirstTurn() override {
        for (const auto& [key, largest] : givenKeys_) {
            const Column& column = *fields_[key].column;
            const std::string& name = column.ownName.empty() ? column.name : column.ownName;
            const std::string sql = connection_.PassCounter(table_, name, largest);
            if (sql.empty()) continue;
            if (const int code = connection_.NewStatement()->Query(sql, {})) return code;
        }
        return 0;
    }
    int Insert(const Row& row, int64_t& rows) {
        // A counter that rows are found by keeps its value: with another one no row would ever be found again.
        for (const size_t key : countedKeys_) {
            given_[key] = HasNumber(row[key]);
            if (given_[key]) givenKeys_[key] = std::max<int64_t>(givenKeys_[key], atoll(row[key].text.c_str()));
        }
        const auto isGiven = [&](size_t key) { return given_[key]; };
        if (const int code = SwitchCounters(std::ranges::any_of(countedKeys_, isGiven))) return code;
        LoadStatement& insert = inserts_[given_];
        if (!insert.statement) {
            if (const int code = BeginInsert(insert, given_, 1)) return code;
        }
        return Run(insert, row, rows);
    }
    int SwitchCounters(bool areGiven) {
        if (std::exchange(givesCounter_, areGiven) == areGiven) return 0;
        const std::string sql = connection_.SwitchCounters(table_, areGiven);
        return sql.empty() ? 0 : connection_.NewStatement()->Query(sql, {});
    }
    static void AddValues(LoadStatement& load, const Row& row) {
        for (const size_t place : load.places) load.values.push_back(&row[place]);
    }
    static int Run(LoadStatement& load, const Row& row, int64_t& rows) {
        load.values.clear();
        AddValues(load, row);
        return load.statement->Run(load.columns, load.values, rows);
    }

    std::string Quoted(size_t field) const {
        const Column& column = *fields_[field].column;
        const std::string& name = column.ownName.empty() ? column.name : column.ownName;
        const std::string quote = connection_.Quote();
        const bool needsQuote = Surround().empty() && connection_.NeedsQuotes(name);
        return SqlNamePart(name, needsQuote ? quote : Surround(), quote);
    }

    std::string InsertText(const std::vector<bool>& given, size_t rows) const {
        std::string names, lists;
        size_t markers = 0;
        for (size_t row = 0; row < rows; ++row) {
            std::string values;
            for (size_t i = 0; i < fields_.size(); ++i) {
                const Column& column = *fields_[i].column;
                if (!given[i]) continue;
                if (row == 0) names += (names.empty() ? "" : ",") + Quoted(i);
                values += values.empty() ? "(" : ",";
                values += column.madeBy.empty() ? connection_.Marker(markers++) : column.madeBy;
            }
            lists += (row == 0 ? "" : "),") + values;
        }
        if (names.empty()) return "";
        return "INSERT INTO " + table_ + " (" + names + ")" + (givesCounter_ ? connection_.GivesCounters() : "") +
               " VALUES " + lists + ")";
    }

    /// A key without a value needs a statement of its own, as nothing equals NULL.
    int Update(const Row& row, int64_t& changed) {
        nulls_.clear();
        for (size_t i = 0; i < row.size(); ++i) nulls_.push_back(roles_[i] == Role::Key && row[i].isNull);
        if (!lastNulls_.empty() && nulls_ != lastNulls_) {
            const int64_t rows = inserted_ + updated_;
            trace_.Line("(1572) Changed update statement after processing %d %s.", rows, rows == 1 ? "row" : "rows");
        }
        lastNulls_ = nulls_;
        LoadStatement& update = updateStatements_[nulls_];
        if (!update.statement) {
            const std::string sql = UpdateText(update.places);
            const bool hasKeys = std::ranges::find(roles_, Role::Key) != roles_.end();
            if (sql.empty()) {
                return RefuseTable(DB_NOTHING_TO_SET,
                                   hasKeys ? "All columns of the table are update keys, so there is none to change."
                                           : "None of the update keys says how to find a row.");
            }
            if (const int code = Begin(update, sql, "The update statement to be executed is: %s")) return code;
        }
        int code = Run(update, row, changed);
        if (code == 0 && changed == 0 && connection_.CountsOnlyChanges()) code = Find(row, changed);
        if (code == 0 && changed < 0) return DB_EXECUTE_FAILED;  // nobody could say whether the row is there
        return code;
    }

    /// Counts the rows with these keys, also those that came after the transaction began.
    int Find(const Row& row, int64_t& rows) {
        LoadStatement& search = searches_[nulls_];
        if (!search.statement) {
            const std::string sql =
                "SELECT 1 FROM " + table_ + " WHERE " + Assignments(Role::Key, search.places) + " FOR UPDATE";
            if (const int code = Begin(search, sql, "Unchanged rows are found by: %s")) return code;
        }
        return Run(search, row, rows);
    }

    std::string UpdateText(std::vector<size_t>& places) const {
        const std::string sets = Assignments(Role::Set, places), keys = Assignments(Role::Key, places);
        return sets.empty() || keys.empty() ? "" : "UPDATE " + table_ + " SET " + sets + " WHERE " + keys;
    }
    /// What an UPDATE says of the columns that have this role.
    std::string Assignments(Role role, std::vector<size_t>& places) const {
        std::string list;
        for (size_t i = 0; i < fields_.size(); ++i) {
            if (roles_[i] != role) continue;
            if (!list.empty()) list += role == Role::Set ? "," : " AND ";
            list += Quoted(i) + (nulls_[i] ? " IS NULL" : "=" + connection_.Marker(places.size()));
            if (!nulls_[i]) places.push_back(i);
        }
        return list;
    }

    std::string table_;
    std::vector<Column> described_;
    std::vector<Role> roles_;
    bool updates_ = false;
    std::vector<bool> given_;  ///< the columns whose values new rows get from the card
    std::vector<size_t> countedKeys_;
    std::map<size_t, int64_t> givenKeys_;  ///< the largest that new rows brought along
    struct Counter {
        size_t field;
        int64_t lostValues = 0;
    };
    std::vector<Counter> counters_;  ///< that are no keys
    bool givesCounter_ = false;
    std::map<std::vector<bool>, LoadStatement> inserts_;
    LoadStatement insertMany_;
    std::vector<bool> nulls_, lastNulls_;  ///< the keys without a value
    std::map<std::vector<bool>, LoadStatement> updateStatements_, searches_;
    int64_t inserted_ = 0, updated_ = 0;
};

// ---- Procedures

class ProcedureLoad : public Load {
  public:
    using Load::Load;

    int Run() {
        name_ = TextOf(adapter_, DB_PROCEDURE);
        trace_.Line("Starting database load calling stored procedure %s...", name_);
        if (IsEmpty()) return DB_NO_INPUT;
        if (const int code = connection_.DescribeProcedure(name_, described_)) return code;
        for (const Column& parameter : described_) {
            if (parameter.passing != Passing::Return) parameters_.push_back(&parameter);
        }
        if (parameters_.empty()) {
            trace_.Error("No parameters found for procedure %s: name is likely to be invalid.", name_);
            return DB_NO_PARAMETERS;
        }
        if (const int code = Match(parameters_)) return code;
        text_ = connection_.CallText(name_, parameters_.size(), false);
        trace_.Line("The procedure statement to be executed is: %s", text_);
        call_ = connection_.NewStatement();
        keepsUnreadable_ = false;
        const int code = StoreAll();
        trace_.Line("%d invocations of procedure.", calls_);
        return Finish(code);
    }

  private:
    int Store(Row& row) override {
        ++calls_;
        if (const int code = call_->Call(text_, parameters_, row)) {
            trace_.Error("Failed to execute the procedure (rc = %d).", code);
            return code;
        }
        return CountStatement();
    }
    std::string Progress() const override { return FormatTemplate("Invoked the procedure %d times.", calls_); }
    std::string WorkSinceCommit() const override { return FormatTemplate("%d procedure calls", calls_); }

    std::string name_, text_;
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
