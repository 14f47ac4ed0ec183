// The plug-in behind database cards, DBQUERY and DBLOOKUP. It reads what is wanted, loads the library for that kind of
// database, and hands over.

#include <algorithm>
#include <chrono>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "adapters/common/run_context.h"
#include "adapters/db/framework/properties.h"
#include "adapters/db/framework/sql_tokens.h"
#include "adapters/db/front/card_settings.h"
#include "adapters/db/front/global_work.h"
#include "adapters/db/front/session_marks.h"
#include "adapters/db/front/table_changes.h"
#include "formats/database_key.h"
#include "formats/query_blocks.h"
#include "host/blocks.h"
#include "host/libraries.h"
#include "host/remarks.h"
#include "host/texts.h"
#include "platform/object_values.h"
#include "platform/platform.h"
#include "platform/trace.h"

using namespace weft;
using namespace weft::db;

namespace {

enum : int { kPrivateFirst = DB_USER, kPrivateCount = 30, kNoSuchType = -1049, kTargetContext = 16, kPutContext = 18 };
enum Context : int { kLookupContext = 19, kQueryContext = 20 };

/// The entries of one database library, loaded with the first card that needs it.
struct Database {
    explicit Database(const DatabaseLibrary& which) : library(which.name) {
        connect = library.Find<decltype(GetDatabaseConnection)>("GetDatabaseConnection");
        disconnect = library.Find<decltype(DBS_FreeConnection)>("DBS_FreeConnection");
        test = library.Find<decltype(DBS_TestConnection)>("DBS_TestConnection");
        end = library.Find<decltype(DBS_CloseTransaction)>("DBS_CloseTransaction");
        savepoint = library.Find<decltype(DBS_Savepoint)>("DBS_Savepoint");
        load = library.Find<decltype(LoadData)>("LoadData");
        loadProcedure = library.Find<decltype(LoadProcData)>("LoadProcData");
        query = library.Find<decltype(ExecuteSQL)>("ExecuteSQL");
    }
    bool IsWhole() const { return connect && disconnect && test && end && savepoint && load && loadProcedure && query; }

    Library library;
    decltype(&GetDatabaseConnection) connect;
    decltype(&DBS_FreeConnection) disconnect;
    decltype(&DBS_TestConnection) test;
    decltype(&DBS_CloseTransaction) end;
    decltype(&DBS_Savepoint) savepoint;
    decltype(&LoadData) load;
    decltype(&LoadProcData) loadProcedure;
    decltype(&ExecuteSQL) query;
};

[[noreturn]] void Fail(CQpiBase* object, int code, const std::string& text) {
    qpiObjectSetError(object, code, text.c_str());
    throw CQpiException(code, "dbadapter", nullptr, 0);
}

class DatabaseConnection : public CQpiConnection {
  public:
    ~DatabaseConnection() override { Disconnect(); }
    void Connect(const CQpiAdapter& adapter) override;
    void Disconnect() override {
        if (!handle) return;
        if (hasWork) database->end(nullptr, handle, 1, 0);  // some databases would commit it
        database->disconnect(std::exchange(handle, nullptr));
    }

    /// What one run has set is not to change what the next one does, and its locks are not to stop others.
    void OnNotify(int code, int, CQpiBase*) override {
        if (code == kRunEnds && (settingsOf || mayKeepMore || isLost || isSpent || global)) GiveUp();
    }
    /// Nobody can use the session any more.
    [[noreturn]] static void GiveUp() { throw CQpiException(QPI_CONNECTION_FAILED, "dbadapter", nullptr, 0); }

    /// As far as it is known here: a session may have ended while it committed.
    bool IsThere() const { return database->savepoint(handle, 0, DB_SAVEPOINT_SET) != DB_EXECUTE_FAILED; }

    /// Servers end sessions that were idle, or start anew: the next card or map is to get one that works.
    bool IsFit() {
        constexpr std::chrono::seconds kSurelyFit(1);
        const auto now = std::chrono::steady_clock::now();
        const bool isNeeded = isHeld || settingsOf;
        if (isSpent || (!isNeeded && (isLost || (now - lastUse >= kSurelyFit && database->test(handle) != 0))))
            return false;
        lastUse = now;
        return true;
    }

    std::shared_ptr<Database> database;
    std::shared_ptr<GlobalWork> global;  ///< that the session takes part in
    DBCONN* handle = nullptr;
    std::string identity;
    bool hasWork = false;  ///< is in the midst of a card's or rule's work
    bool isHeld = false;   ///< by changes, locks or rows that are still to come: no other session could go on with it
    bool commitsEarly = false;
    bool isLost = false;            ///< while it was in use
    bool isSpent = false;           ///< a transaction there has not ended as it was to: part of it may still be open
    bool mayKeepMore = false;       ///< than anybody knows, as locks
    std::optional<int> settingsOf;  ///< the run that may have left some there, or temporary tables
    struct MapWork {
        long id;             ///< of the map's object
        std::string branch;  ///< QPI_MAP_BRANCH
    };
    /// The maps with work there: one, and those that its rules run. All but the first began with a savepoint: a map
    /// that fails undoes what it did, and nothing that others did.
    std::vector<MapWork> maps;

    /// Whether the last of them has ended, and whoever can still undo its work undoes that of the one before, too.
    bool CanJoinLast(std::string_view next) const {
        if (maps.size() < 2 || next.starts_with(maps.back().branch)) return false;
        const std::string_view last = maps.back().branch;
        const auto differs = std::ranges::mismatch(last, next).in1;
        const std::string_view common(last.begin(), differs);
        return maps[maps.size() - 2].branch.starts_with(common.substr(0, common.rfind('/') + 1));
    }
    std::chrono::steady_clock::time_point lastUse = std::chrono::steady_clock::now();
};

class DatabaseAdapter : public CQpiAdapter {
  public:
    explicit DatabaseAdapter(CQpiCard& card) : CQpiAdapter(card) {
        int types[kPrivateCount];
        for (int i = 0; i < kPrivateCount; ++i) {
            const int id = kPrivateFirst + i;
            constexpr int kIntegers[] = {DB_TYPE,          DB_ROW_COUNT,  DB_COMMIT_AFTER, DB_AUDIT,
                                         DB_AUDIT_APPENDS, DB_LOGIN_TIME, DB_QUERY_TIME};
            const bool isInteger = std::ranges::find(kIntegers, id) != std::end(kIntegers);
            types[i] = isInteger ? QPI_INTEGER : QPI_TEXT;
        }
        qpiObjectNewPropColl(this, kPrivateFirst, kPrivateCount, types);
    }
    ~DatabaseAdapter() override {
        EndQuery();
        changes_.End();  // it writes into the trace to the last
        if (call_.hTrace) qpiTraceDestroy(call_.hTrace);
    }

    void ValidateProperties() override {
        const int context = IntegerOf(this, QPI_ADAPT_CONTEXT);
        const bool isTarget = context == kTargetContext || context == kPutContext;
        const std::string command = TextOf(this, QPI_ADAPT_COMMAND_LINE);
        std::string_view options = command;
        TakeDatabaseKey(options);  // stands there while the card waits for changes
        void* names = nullptr;
        qpiPropertyGetPtr(this, QPI_ADAPT_RESOURCE_NAMES, 0, &names);
        const std::string_view data = CardData(context == kLookupContext || context == kQueryContext);
        const CardSettings settings = ReadSettings(data, options, isTarget, static_cast<const ResourceNames*>(names));
        if (!settings.wrongWord.empty()) {
            Fail(this, QPI_INVALID_ARGUMENT,
                 "'" + settings.wrongWord + "' is no option of databases, or its value is missing.");
        }
        constexpr int kWholeMap = 1;
        const bool endsEarlier = IntegerOf(this, QPI_ADAPT_SCOPE) != kWholeMap ||
                                 (settings.flags & (DB_COMMIT_CARD | DB_COMMIT_STATEMENTS)) != 0;
        if (settings.isGlobal && endsEarlier) {
            Fail(this, QPI_INVALID_ARGUMENT,
                 "-GTX: the card's work has to last as long as the map, with the scope Map and without -CCARD and "
                 "-CSTMT.");
        }
        const DatabaseLibrary* library = LibraryFor(settings.type);
        if (!library) Fail(this, kNoSuchType, "Databases of the type '" + settings.type + "' are not supported.");
        if (!database_) database_ = std::make_shared<Database>(*library);
        if (!database_->IsWhole()) Fail(this, kNoSuchType, database_->library.Error());
        Keep(settings, library->number, context);
    }

    int Get(CQpiConnection& connection) override {
        call_.lpszChanges = changes_.Take();
        auto& own = static_cast<DatabaseConnection&>(connection);
        const std::string statement = TextOf(this, DB_STATEMENT);
        const SessionMarks marks = MarksOf(statement);
        own.isHeld |= call_.lpszChanges || marks != SessionMarks::None;
        if (marks == SessionMarks::Settings) own.settingsOf = RunNumber();
        own.mayKeepMore |= marks == SessionMarks::Unknown;
        std::optional<StoringPart> storing;
        if (marks != SessionMarks::None && CommitsEarly()) storing.emplace();
        const int code = database_->query(this, BeginWork(connection), nullptr);
        own.isHeld |= call_.lpOpenQuery != nullptr;
        if (TakesRows(statement)) TellRowsTaken();
        if (storing && code > 0) storing->Keep();  // it gave no rows, and is committed
        return CheckedIn(connection, code);
    }
    void Put(CQpiConnection& connection) override {
        const bool isProcedure = !TextOf(this, DB_PROCEDURE).empty();
        auto& own = static_cast<DatabaseConnection&>(connection);
        own.isHeld = true;
        if (isProcedure) own.settingsOf = RunNumber();
        const auto load = isProcedure ? database_->loadProcedure : database_->load;
        const int code = CheckedIn(connection, load(this, BeginWork(connection), nullptr));
        hasRefusedRows_ |= code == DB_ROWS_REJECTED;
    }

    /// The first statement begins it; a map that joins others marks where its own work begins.
    void BeginTransaction(CQpiConnection& connection) override {
        auto& own = static_cast<DatabaseConnection&>(connection);
        if (std::ranges::find(own.maps, MapId(), &DatabaseConnection::MapWork::id) != own.maps.end()) return;
        std::string branch = TextOf(MapOf(this), QPI_MAP_BRANCH);
        const auto change = [&](DatabaseSavepoint action) {
            Checked(WithLoss(own, database_->savepoint(own.handle, static_cast<int>(own.maps.size()), action)));
        };
        while (own.CanJoinLast(branch)) {  // thousands of savepoints would slow the database down
            own.maps.pop_back();
            change(DB_SAVEPOINT_FORGET);
        }
        if (!own.maps.empty()) change(DB_SAVEPOINT_SET);
        own.maps.push_back({MapId(), std::move(branch)});
    }
    void EndTransaction(CQpiConnection& connection, int action) override {
        if (action != 0) EndQuery();
        auto& own = static_cast<DatabaseConnection&>(connection);
        const bool wasHeld = own.isHeld;
        int code = action != 0 ? RollBack(connection) : Commit(connection);
        if (code < 0 && !wasHeld) {  // the session is gone, and nothing with it
            own.isLost = true;
            code = 0;
        }
        GlobalWork* global = own.global.get();
        if (code == 0 && global && isGlobal_) {
            code = global->End(action != 0 || WantsNothingKept());
            if (code != 0) qpiObjectSetError(this, code, global->Reason().c_str());
        }
        if (std::exchange(hasRefusedRows_, false) && action != 0 && (call_.dwFlags & DB_COMMIT_STATEMENTS) == 0)
            TellRemark("The other rows are not loaded either", "the map has failed");
        own.isSpent |= code < 0 || !own.IsThere();
        // A session that was gone before has stored nothing; one that goes meanwhile may have done it.
        if (code < 0 && own.isLost) code = QPI_CONNECTION_FAILED;
        // What was told as done is not there.
        if (code < 0 || action != 0)
            WriteAudit(this, audit_, hasAudited_, code < 0 ? AuditOutcome::Failed : AuditOutcome::RolledBack);
        Checked(code);
        changes_.Settled();
    }

    int ValidateConnection(const CQpiConnection& connection) override {
        const auto& own = static_cast<const DatabaseConnection&>(connection);
        return own.handle ? own.database->test(own.handle) : QPI_CONNECTION_FAILED;
    }
    int CompareConnection(const CQpiConnection& connection) const override {
        auto& own = static_cast<DatabaseConnection&>(const_cast<CQpiConnection&>(connection));
        if (!own.handle || own.identity != identity_) return false;
        const bool isInGlobal = own.global && own.global->IsOpen();
        if (isInGlobal || isGlobal_) return isInGlobal && isGlobal_ && own.global == GlobalWork::Of(MapOf(Self()));
        const bool hasOthers = std::ranges::any_of(own.maps, [this](const auto& map) { return map.id != MapId(); });
        const auto hasSavepoints = [&] { return own.database->savepoint(own.handle, 0, DB_SAVEPOINT_SET) == 0; };
        if (hasOthers && (own.commitsEarly || CommitsEarly() || !hasSavepoints())) return false;
        const bool hasSettings = own.maps.empty() && own.settingsOf && own.settingsOf != RunNumber();
        if (hasSettings || !own.IsFit()) DatabaseConnection::GiveUp();
        return 1;
    }
    int CompareWatches(const CQpiAdapter&) const override { return 0; }
    int CompareResources(const CQpiAdapter& other) const override {
        return static_cast<const DatabaseAdapter&>(other).identity_ == identity_;
    }
    int Listen(CQpiConnection&) override {
        const int code = changes_.Wait(database_->library, trigger_);
        if (code == DB_NO_TRIGGER) Fail(this, code, "'" + trigger_ + "' does not say which tables start the map.");
        if (code == DB_NO_TRIGGERS) Fail(this, code, "Databases of this type cannot start maps.");
        return Checked(code);
    }
    void OnNotify(int code, int, CQpiBase*) override {
        if (code == kListeningEnds) changes_.Interrupt();
    }

  private:
    friend class DatabaseConnection;

    std::string_view CardData(bool isRule) {
        void* data = nullptr;
        qpiPropertyGetPtr(this, QPI_ADAPT_EXTRA_DATA, 0, &data);
        if (data && BlockSize(data) != 0) return {static_cast<char*>(data), BlockSize(data)};
        if (!isRule) return {};
        // These bytes have no length here, but they are in the stream, too.
        CQpiStream& stream = GetInputStream();
        rule_.resize(stream.GetSize());
        stream.Seek(0, QPI_SEEK_START);
        rule_.resize(stream.Read(rule_.data(), static_cast<uint32_t>(rule_.size())));
        return rule_;
    }

    void Keep(const CardSettings& settings, int type, int context) {
        const bool isRule = context == kLookupContext || context == kQueryContext;
        const std::string ruleText = isRule ? TextOf(this, QPI_ADAPT_SQL_STMT) : std::string();
        const adapters::CallFacts facts = adapters::FactsOf(this);
        const auto besideMap = [&](const std::string& path) {
            return path.empty() ? path : AbsolutePath(std::string_view(path), facts.mapFolder);
        };
        const std::string badDataFile = besideMap(settings.badDataFile);
        const bool isShared = facts.commonTrace == adapters::CommonTrace::Shared;
        const std::string traceFile =
            isShared ? facts.commonTraceFile
                     : besideMap(settings.traceFile.empty() ? "dbadapter.qtr" : settings.traceFile);
        audit_ = settings.audit.value_or(AuditOptions());
        audit_.file = besideMap(audit_.file);
        const std::pair<int, const std::string*> texts[] = {
            {DB_USER, &settings.user},           {DB_PASSWORD, &settings.password},
            {DB_SOURCE, &settings.source},       {DB_SERVER, &settings.server},
            {DB_DATABASE, &settings.database},   {DB_TABLE, &settings.table},
            {DB_PROCEDURE, &settings.procedure}, {DB_STATEMENT, ruleText.empty() ? &settings.statement : &ruleText},
            {DB_BAD_DATA_FILE, &badDataFile},    {DB_TRACE_FILE, &traceFile},
            {DB_TRIGGER, &settings.trigger},     {DB_AUDIT_FILE, &audit_.file}};
        for (const auto& [property, text] : texts)
            qpiPropertySetText(this, property, 0, text->c_str(), static_cast<int>(text->size()));
        qpiPropertySetInteger(this, DB_TYPE, 0, type);
        qpiPropertySetInteger(this, DB_ROW_COUNT, 0, settings.rowsAtOnce);
        qpiPropertySetInteger(this, DB_COMMIT_AFTER, 0, settings.commitAfter);
        qpiPropertySetInteger(this, DB_LOGIN_TIME, 0, settings.loginTime);
        qpiPropertySetInteger(this, DB_QUERY_TIME, 0, settings.queryTime);
        qpiPropertySetInteger(this, DB_AUDIT, 0, settings.audit ? 1 + 2 * audit_.isOfRun : 0);
        qpiPropertySetInteger(this, DB_AUDIT_APPENDS, 0, audit_.appends);
        identity_ = std::to_string(type);
        for (const std::string* part :
             {&settings.source, &settings.server, &settings.database, &settings.user, &settings.password}) {
            identity_.append(1, '\0').append(*part);
        }

        void* data = nullptr;
        qpiPropertyGetPtr(this, QPI_ADAPT_EXTRA_DATA, 0, &data);
        call_.lpBlock = BlockSize(data) >= sizeof(QueryBlock) ? data : nullptr;
        call_.dwFlags = settings.flags | (context == kTargetContext ? DB_UNSEEN_RELEASE : 0);
        trigger_ = settings.trigger;
        isGlobal_ = settings.isGlobal;
        qpiPropertySetInteger(this, QPI_ADAPT_GLOBAL_TX, 0, isGlobal_);
        call_.dwTraceMode = isShared ? 1 : settings.traceMode;
        const bool appendsTrace = isShared || settings.appendsTrace;
        if (appendsTrace) call_.dwFlags |= DB_APPEND_TRACE;
        if (call_.dwTraceMode != 0 && !call_.hTrace) {
            call_.hTrace = qpiTraceCreateEx(traceFile.c_str(), appendsTrace, 0);
        }
        qpiPropertySetPtr(this, QPI_ADAPT_PRIVATE, 0, &call_);
    }

    QPIOBJ* Self() const { return const_cast<DatabaseAdapter*>(this); }
    /// Of work that ends in all databases alike, nothing stays when the map fails.
    bool WantsNothingKept() const { return IntegerOf(MapOf(Self()), QPI_ERROR_CODE) != 0; }

    void EndQuery() {
        if (void* query = std::exchange(call_.lpOpenQuery, nullptr)) call_.FreeOpenQuery(query);
    }

    static DBCONN* HandleOf(CQpiConnection& connection) { return static_cast<DatabaseConnection&>(connection).handle; }
    DBCONN* BeginWork(CQpiConnection& connection) const {
        auto& own = static_cast<DatabaseConnection&>(connection);
        own.hasWork = true;
        own.commitsEarly |= CommitsEarly();
        return own.handle;
    }

    bool CommitsEarly() const { return (call_.dwFlags & (DB_COMMIT_CARD | DB_COMMIT_STATEMENTS)) != 0; }
    long MapId() const { return MapOf(Self())->GetID(); }
    /// The same for a map and those that its rules run.
    int RunNumber() const { return IntegerOf(MapOf(Self()), QPI_MAP_INSTANCE); }

    int Commit(CQpiConnection& connection) {
        auto& own = static_cast<DatabaseConnection&>(connection);
        own.commitsEarly = false;
        own.maps.clear();
        const int code = database_->end(this, own.handle, 0, 0);
        // Other cards that have worked there fail as well.
        if (code == 0) own.hasWork = own.isHeld = call_.lpOpenQuery != nullptr;  // rows for later bursts
        return code;
    }
    int RollBack(CQpiConnection& connection) {
        auto& own = static_cast<DatabaseConnection&>(connection);
        const auto map = std::ranges::find(own.maps, MapId(), &DatabaseConnection::MapWork::id);
        const auto place = static_cast<int>(map - own.maps.begin());
        if (map == own.maps.end() && place > 0) return 0;  // undone with the map that had run it
        own.maps.erase(map, own.maps.end());
        if (place > 0) {
            const int code = database_->savepoint(own.handle, place, DB_SAVEPOINT_ROLL_BACK);
            return code != 0 ? code : database_->savepoint(own.handle, place, DB_SAVEPOINT_FORGET);
        }
        own.hasWork = own.isHeld = own.commitsEarly = false;
        return database_->end(this, own.handle, 1, 0);
    }

    /// A session that is gone is not to be used again.
    int WithLoss(CQpiConnection& connection, int code) const {
        bool& isLost = static_cast<DatabaseConnection&>(connection).isLost;
        isLost = isLost || (code < 0 && database_->test(HandleOf(connection)) != 0);
        return code < 0 && isLost ? static_cast<int>(QPI_CONNECTION_FAILED) : code;
    }
    int CheckedIn(CQpiConnection& connection, int code) {
        WriteAudit(this, audit_, hasAudited_, code < 0 ? AuditOutcome::Failed : AuditOutcome::Done);
        return Checked(WithLoss(connection, code));
    }
    /// The library has told the reason already.
    int Checked(int code) {
        if (code < 0) throw CQpiException(code, "dbadapter", nullptr, 0);
        return code;
    }

    std::shared_ptr<Database> database_;
    DBSETTINGS call_{};
    std::string identity_;  ///< equal for adapters that may share a session
    std::string rule_;
    std::string trigger_;
    bool hasRefusedRows_ = false;
    AuditOptions audit_;
    bool hasAudited_ = false;
    bool isGlobal_ = false;  ///< its work is done with that of other cards or not at all
    TableChanges changes_{this};
};

void DatabaseConnection::Connect(const CQpiAdapter& adapter) {
    auto& own = const_cast<DatabaseAdapter&>(static_cast<const DatabaseAdapter&>(adapter));
    database = own.database_;
    identity = own.identity_;
    if (own.isGlobal_) {
        global = GlobalWork::Of(MapOf(&own));
        if (!global)
            Fail(&own, DB_NO_GLOBAL_TRANSACTION, "-GTX: the library oledbadapter, which it needs, is missing.");
    }
    own.Checked(database->connect(nullptr, &own, &handle, nullptr, nullptr));
}

int CreateAdapter(QPIOBJ** adapter, QPIOBJ* card) {
    *adapter = new DatabaseAdapter(*static_cast<CQpiCard*>(card));
    return 0;
}
int CreateConnection(QPIOBJ** connection) {
    *connection = new DatabaseConnection();
    return 0;
}

}  // namespace

extern "C" WEFT_EXPORT QPI_ADAPTER_CONFIG dbadapter_config;
QPI_ADAPTER_CONFIG dbadapter_config = {
    .size = QPI_ADAPTER_CONFIG_LAYOUT,
    .InitializeLibrary = nullptr,
    .DestroyLibrary = nullptr,
    .CreateAdapterInstance = CreateAdapter,
    .DestroyAdapterInstance = qpiObjectDestroy,
    .CreateConnectionInstance = CreateConnection,
    .DestroyConnectionInstance = qpiObjectDestroy,
    .CombinedListen = nullptr,
    .CommandMask = nullptr,
    .TransMode = 27,
    .BurstType = 29,
    .Listener = 1,
    .Retries = 1,
};
