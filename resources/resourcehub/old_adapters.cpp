/*
 * Lets plug-ins that export plain functions around one EXITPARAM record work as adapter and
 * connection classes. LoadOldAdapters looks up the functions and builds an OldAdapterType, which
 * creates OldAdapter and OldConnection objects that refer to its table of entries and so must not
 * outlive it. An adapter shares its Instance, the record with its buffers, with the connections it
 * opens. Calls prepare the record and run the entry; where Report follows, the answer goes into
 * the object and a negative one becomes an exception. A get or put that asks for cleanup is called
 * again from EndTransaction.
 */
#include "resources/resourcehub/old_adapters.h"

#include <algorithm>
#include <vector>

#include "host/blocks.h"
#include "host/call_messages.h"
#include "host/files.h"
#include "platform/object_values.h"
#include "resources/resourcehub/hub.h"
#include "resources/resourcehub/sent_data.h"

namespace weft::resources {
namespace {

/// A name in the plug-in's record, the name that holds when the record has none, and the place of the entry.
struct EntryName {
    // Pointers to members let one loop in LoadOldAdapters read the name and fill the entry for
    // each row.
    const char* ADAPTER_CONFIG50::*given;
    const char* usual;
    OldAdapterEntry OldAdapterEntries::*entry;
};
// An entry without a row here stays null, because the loader starts from an empty table. The order
// of the rows does not matter.
constexpr EntryName kEntries[] = {
    {&ADAPTER_CONFIG50::lpszInitialise, "RMgr_Init", &OldAdapterEntries::initialise},
    {&ADAPTER_CONFIG50::lpszDestroy, "RMgr_Destroy", &OldAdapterEntries::destroy},
    {&ADAPTER_CONFIG50::lpszGet, "RMgr_Get", &OldAdapterEntries::get},
    {&ADAPTER_CONFIG50::lpszPut, "RMgr_Put", &OldAdapterEntries::put},
    {&ADAPTER_CONFIG50::lpszPause, "RMgr_Pause", &OldAdapterEntries::pause},
    {&ADAPTER_CONFIG50::lpszContinue, "RMgr_Continue", &OldAdapterEntries::goOn},
    {&ADAPTER_CONFIG50::lpszParse, "RMgr_Parse", &OldAdapterEntries::parse},
    {&ADAPTER_CONFIG50::lpszQueryReuse, "RMgr_QueryReuse", &OldAdapterEntries::queryReuse},
    {&ADAPTER_CONFIG50::lpszConnect, "RMgr_Connect", &OldAdapterEntries::connect},
    {&ADAPTER_CONFIG50::lpszDisconnect, "RMgr_Disconnect", &OldAdapterEntries::disconnect},
    {&ADAPTER_CONFIG50::lpszCheck, "RMgr_NoOp", &OldAdapterEntries::check},
    {&ADAPTER_CONFIG50::lpszFree, "RMgr_Free", &OldAdapterEntries::free},
};

// Negative, so that Report throws when Move finds no get or put to call.
constexpr int kMissingEntry = -600;

/// The parameter record of one adapter object, with what its pointers lead to. A connection keeps the one that opened
/// it.
class Instance {
  public:
    explicit Instance(const OldAdapterEntries& entries) : entries_(entries) { record.dwSize = EXITPARAM_SIZE; }
    // A copy would free the received block and the plug-in's parameters twice.
    Instance(const Instance&) = delete;
    ~Instance() {
        BlockFree(record.lpDataFromApp);
        // The map may be gone by now, and the free entry below must not find a pointer to it.
        ForgetMap();
        // Called only if lpAdaptParms is set, that is, if the plug-in left something there to
        // release.
        if (record.lpAdaptParms && entries_.free) entries_.free(&record);
    }

    /// The record as the adapter finds it at the beginning of each call.
    void Prepare(QPIOBJ* adapter);
    /// For calls that may come when the map has gone.
    void ForgetMap() { record.lpMS = record.lpMapHandle = nullptr; }

    EXITPARAM record{};
    SentData sent;  ///< what lpDataToApp leads to, until the next data are sent

  private:
    const OldAdapterEntries& entries_;
    // Hold the text behind lpszCmdLine and lpszMapDirectory, so they must live as long as the
    // record.
    std::string command_, directory_;
};

/// For the record's lpfnMS: hands the text to the map, which lies in place of the status.
int32_t TellStatus(void*, const char* text, MAPSTATUS* map) {
    // Without a map the answer stays 1, and the plug-in goes on.
    int goesOn = 1;
    if (map) qpiMapReportStatus(reinterpret_cast<QPIOBJ*>(map), text, &goesOn);
    return goesOn;
}

void Instance::Prepare(QPIOBJ* adapter) {
    constexpr int kCommonFile = 3;
    QPIOBJ *card = CardOf(adapter), *map = MapOf(adapter);
    const int context = IntegerOf(adapter, QPI_ADAPT_CONTEXT);
    command_ = TextOf(adapter, QPI_ADAPT_COMMAND_LINE);
    // Set anew after each assignment, since the string may have moved its characters.
    record.lpszCmdLine = command_.data();
    record.bRollback = IntegerOf(adapter, QPI_ADAPT_ON_FAILURE) == kRollBack;
    record.uRetryCount =
        IntegerOf(adapter, QPI_ADAPT_RETRY) ? static_cast<uint32_t>(IntegerOf(adapter, QPI_ADAPT_RETRY_ATTEMPTS)) : 0;
    record.uRetryInterval = static_cast<uint32_t>(IntegerOf(adapter, QPI_ADAPT_RETRY_INTERVAL));
    record.wCleanupAction = static_cast<uint16_t>(IntegerOf(adapter, QPI_ADAPT_ON_SUCCESS));
    record.wScope = static_cast<uint16_t>(IntegerOf(adapter, QPI_ADAPT_SCOPE));
    record.uUnitSize = static_cast<uint32_t>(IntegerOf(adapter, QPI_ADAPT_FETCH_UNIT));
    record.bSource = context != kTargetCard && context != kPutOfRule;
    // Relies on the order of the context constants: those above kTargetCard belong to rules.
    record.bFromRule = context > kTargetCard;
    // The answers of the previous call are wiped, or they would pass for those of the next one.
    // TakeData, for instance, reads any file named in szFile.
    record.nReturn = 0;
    record.szErrMsg[0] = '\0';
    record.szFile[0] = '\0';
    if (!map) return;  // the card has gone; what was known of its map still holds
    directory_ = TextOf(map, QPI_MAP_MAP_NAME);
    record.lpszMapDirectory = directory_.data();
    // Cards count from 1 and the record from 0, so card 3 becomes 2. A card number of 0 would give
    // -1, which the next line raises to 0.
    const int number = record.bFromRule ? 0 : IntegerOf(card, QPI_CARD_NUMBER, 1) - 1;  // a rule has no card
    record.wCardNum = static_cast<uint16_t>(std::max(number, 0));
    record.dwMapInstance = static_cast<uintptr_t>(IntegerOf(map, QPI_MAP_INSTANCE));
    record.lpfnMS = reinterpret_cast<void*>(&TellStatus);
    record.lpMS = map;
    record.lpMapHandle = map;
    record.wCommonTraceSwitch = static_cast<uint16_t>(IntegerOf(map, QPI_MAP_COMMON_TRACE));
    // The trace action and file are filled in for this one setting; with others the fields keep
    // what they held.
    if (record.wCommonTraceSwitch != kCommonFile) return;
    record.wCommonTraceAction = static_cast<uint16_t>(IntegerOf(map, QPI_MAP_COMMON_TRACE_ACTION));
    CopyText(record.szCommonTraceFile, sizeof record.szCommonTraceFile, TextOf(map, QPI_MAP_COMMON_TRACE_FILE));
}

/// Keeps the adapter's answer in its object and gives it; below 0 it throws.
int Report(QPIOBJ* adapter, const EXITPARAM& record, const char* function) {
    std::string text = "Unknown Error";
    // The text follows the sign of nReturn, but a message from the plug-in replaces it.
    if (record.nReturn == 0) text = "Success";
    if (record.nReturn > 0) text = "Success with Warning(s)";
    if (record.szErrMsg[0]) text = WholeMessage(record.szErrMsg);
    // Comes before the throw, so that code and text can still be read from the adapter after the
    // exception.
    qpiObjectSetError(adapter, record.nReturn, text.c_str());
    if (record.nReturn < 0) throw CQpiException(record.nReturn, function);
    return record.nReturn;
}

// Shares the Instance that opened it, because disconnecting needs that record even after the
// adapter has gone or ValidateProperties has given it a new one.
class OldConnection final : public CQpiConnection {
  public:
    explicit OldConnection(const OldAdapterEntries& entries) : entries_(entries) {}
    ~OldConnection() override { Close(); }
    void Connect(const CQpiAdapter& adapter) override;
    void Disconnect() override { Close(); }

    // Null while the connection is closed.
    const std::shared_ptr<Instance>& Opener() const { return opener_; }
    void* Context() const { return context_; }

  private:
    void Close();

    const OldAdapterEntries& entries_;
    std::shared_ptr<Instance> opener_;
    void* context_ = nullptr;  ///< what the plug-in left in lpContext
};

class OldAdapter final : public CQpiAdapter {
  public:
    OldAdapter(CQpiCard& card, const OldAdapterEntries& entries)
        : CQpiAdapter(card), entries_(entries), instance_(std::make_shared<Instance>(entries)) {}

    int Get(CQpiConnection& connection) override;
    void Put(CQpiConnection& connection) override;
    void EndTransaction(CQpiConnection& connection, int action) override;
    void ValidateProperties() override;
    int ValidateConnection(const CQpiConnection& connection) override;
    int CompareConnection(const CQpiConnection& connection) const override;

    int CompareWatches(const CQpiAdapter&) const override { return 0; }
    int CompareResources(const CQpiAdapter&) const override { return 0; }
    void BeginTransaction(CQpiConnection&) override {}
    // Watching files does not come through here: Listeners calls the entries of the file adapter
    // directly.
    int Listen(CQpiConnection&) override { throw CQpiException(QPI_ILLEGAL_CALL, "OldAdapter::Listen"); }

    const std::shared_ptr<Instance>& GetInstance() const { return instance_; }
    bool IsOpen() const { return cleanup_ != nullptr; }
    // Has to be set before each Get or Put, as OldAdapterType does, because ValidateProperties
    // replaces the record and the flag with it.
    void SetBurst(bool isBurst) { instance_->record.bBurst = isBurst; }

  private:
    QPIOBJ* Handle() const { return const_cast<OldAdapter*>(this); }
    /// A data call; the answer is the adapter's.
    int Move(OldAdapterEntry entry, CQpiConnection& connection, const char* function);
    void TakeData();

    const OldAdapterEntries& entries_;
    std::shared_ptr<Instance> instance_;
    OldAdapterEntry cleanup_ = nullptr;  ///< to be called again when the outcome is known
};

// --------------------------------------------------------------------------------------------------------- Connections

void OldConnection::Connect(const CQpiAdapter& adapter) {
    const auto& opener = static_cast<const OldAdapter&>(adapter);
    QPIOBJ* handle = const_cast<OldAdapter*>(&opener);
    EXITPARAM& record = opener.GetInstance()->record;
    // A plug-in without this entry is not called, yet the connection still counts as open.
    if (entries_.connect) {
        opener.GetInstance()->Prepare(handle);
        // 0 asks the entry to open. Close may call the same entry with 1.
        record.bCleanup = 0;
        entries_.connect(&record);
        // Throws on failure, which leaves opener_ unset, so that Close has nothing to undo.
        Report(handle, record, "OldConnection::Connect");
    }
    opener_ = opener.GetInstance();
    context_ = record.lpContext;
}

// Runs from Disconnect and from the destructor, and does nothing the second time. The plug-in's
// answer is not looked at, as an exception from the destructor would end the process.
void OldConnection::Close() {
    if (!opener_) return;
    EXITPARAM& record = opener_->record;
    opener_->ForgetMap();
    // The record may have served another connection since, so this one's context is put back
    // first.
    record.lpContext = context_;
    record.nReturn = 0;
    if (entries_.disconnect) {
        entries_.disconnect(&record);
    } else if (entries_.connect) {
        record.bCleanup = 1;
        entries_.connect(&record);
        record.bCleanup = 0;
    }
    // May drop the last reference and so destroy the Instance; record must not be touched after
    // this.
    opener_ = nullptr;
}

// ------------------------------------------------------------------------------------------------------------ Adapters

int OldAdapter::Move(OldAdapterEntry entry, CQpiConnection& connection, const char* function) {
    // The shared path of Get and Put: prepares the record, lends it the input data, calls the
    // entry and reports. The answer is at least 0 on return, since Report throws for anything
    // less.
    EXITPARAM& record = instance_->record;
    instance_->Prepare(this);
    if (!entry) {
        record.nReturn = kMissingEntry;
        CopyText(record.szErrMsg, sizeof record.szErrMsg, "Required function not implemented (ERROR).");
        return Report(this, record, function);
    }
    // Kept in the Instance because the record goes on pointing to these data after the call.
    instance_->sent = SentData(GetInputStream());
    record.lpDataToApp = instance_->sent.Data();
    record.dwToLen = instance_->sent.Size();
    // A get tells there where its own data are.
    if (entry == entries_.put) CopyText(record.szFile, sizeof record.szFile, instance_->sent.FilePath());
    if (entry == entries_.put) record.wCharset = GetCard()->GetCardInfo().byCharset;
    // Frees the block of an earlier call and clears the pointer, so that what is found there
    // afterwards comes from this call.
    BlockFree(std::exchange(record.lpDataFromApp, nullptr));
    record.dwFromLen = record.dwRecords = 0;
    record.bCleanup = 0;
    record.lpContext = static_cast<OldConnection&>(connection).Context();
    entry(&record);
    // The plug-in sets bCleanup to be called again once the outcome is known. It is noted before
    // Report, which may throw, so that a failed call gets its cleanup too.
    if (record.bCleanup) cleanup_ = entry;
    return Report(this, record, function);
}

/// What the adapter read goes into the output stream.
void OldAdapter::TakeData() {
    EXITPARAM& record = instance_->record;
    CQpiStream& output = GetOutputStream();
    // If the adapter gave neither a block nor a file, the stream stays empty and the count is 0.
    output.SetSize(0);
    // The Block owns the data from here, and they are freed even if Write throws. The exchange
    // keeps the record from freeing them again.
    const Block data = Block::Adopt(std::exchange(record.lpDataFromApp, nullptr));
    int messages = 0;
    if (data && record.dwFromLen) {
        // Data without a record count are one message: 0 becomes 1, while 3 stays 3.
        messages = static_cast<int>(std::max(record.dwRecords, 1u));
        output.Write(data.Data(), record.dwFromLen);
    } else if (record.szFile[0]) {
        constexpr size_t kPiece = 1 << 16;
        File file(TextView(record.szFile, sizeof record.szFile), FileMode::Read);
        if (!file) throw CQpiException(QPI_FILE_OPEN_FAILED, "OldAdapter::Get");
        std::vector<char> piece(kPiece);
        // A size of 0 ends the loop at the end of the file and also on an error, hence the check
        // that follows.
        while (const size_t size = file.Read(piece.data(), piece.size()))
            output.Write(piece.data(), static_cast<uint32_t>(size));
        if (file.Error()) throw CQpiException(QPI_FILE_READ_FAILED, "OldAdapter::Get");
        messages = 1;
    }
    // Whoever reads the stream next begins at its first byte.
    output.Seek(0, QPI_SEEK_START);
    SetInteger(this, QPI_ADAPT_NUM_MESSAGES, messages);
}

int OldAdapter::Get(CQpiConnection& connection) {
    Move(entries_.get, connection, "OldAdapter::Get");
    TakeData();
    // In a burst there may be more to fetch, so plain success is given; otherwise QPI_ALL_DATA
    // tells the caller that this was everything.
    return instance_->record.bBurst ? QPI_SUCCESS : QPI_ALL_DATA;
}

void OldAdapter::Put(CQpiConnection& connection) {
    Move(entries_.put, connection, "OldAdapter::Put");
}

// Calls the noted entry once more with the outcome. Without such a request it does nothing.
void OldAdapter::EndTransaction(CQpiConnection& connection, int action) {
    constexpr int kCommitted = 1, kRolledBack = 3;
    // Cleared before the call, so that an exception from Report cannot cause a second cleanup.
    const OldAdapterEntry entry = std::exchange(cleanup_, nullptr);
    if (!entry) return;
    EXITPARAM& record = instance_->record;
    instance_->Prepare(this);
    record.lpContext = static_cast<OldConnection&>(connection).Context();
    // An action of 0 gives 1, committed; any other gives 3, rolled back.
    record.bCleanup = action ? kRolledBack : kCommitted;
    // Set after Prepare, which puts 0 there. A rollback passes on the map's error code but at
    // least 1, so a code of 0 or below arrives as 1.
    if (action) record.nReturn = std::max(IntegerOf(MapOf(this), QPI_ERROR_CODE), 1);
    entry(&record);
    record.bCleanup = 0;
    // Anything the plug-in returns from a cleanup is dropped, not written to the output.
    BlockFree(std::exchange(record.lpDataFromApp, nullptr));
    // Else a warning of the data would be gone when both are done in one call.
    if (record.nReturn != 0) Report(this, record, "OldAdapter::EndTransaction");
}

void OldAdapter::ValidateProperties() {
    // The instance of earlier work may have opened a connection that is still there.
    instance_ = std::make_shared<Instance>(entries_);
    if (!entries_.parse) return;
    instance_->Prepare(this);
    entries_.parse(&instance_->record);
    Report(this, instance_->record, "OldAdapter::ValidateProperties");
}

int OldAdapter::ValidateConnection(const CQpiConnection& connection) {
    // A connection that cannot be checked is treated as broken.
    if (!entries_.check) return QPI_CONNECTION_FAILED;
    EXITPARAM& record = instance_->record;
    instance_->Prepare(this);
    record.lpContext = static_cast<const OldConnection&>(connection).Context();
    entries_.check(&record);
    // Every negative answer becomes QPI_CONNECTION_FAILED. Report is left out, so the adapter's
    // error stays as it was and nothing is thrown.
    return record.nReturn < 0 ? static_cast<int>(QPI_CONNECTION_FAILED) : record.nReturn;
}

int OldAdapter::CompareConnection(const CQpiConnection& connection) const {
    const auto& other = static_cast<const OldConnection&>(connection);
    if (!entries_.queryReuse || !other.Opener()) return 0;
    // A null command line means that this record was not prepared yet.
    if (!instance_->record.lpszCmdLine) instance_->Prepare(Handle());
    EXITPARAM record = instance_->record;  // which may be in use: the adapter waits to be let in
    // The plug-in sees this adapter's command line beside the parameters it left when the other
    // connection was opened, and can judge whether they fit.
    record.lpAdaptParms = other.Opener()->record.lpAdaptParms;
    record.nReturn = 0;
    entries_.queryReuse(&record);
    // Only 1 and -1 are passed on; an answer such as 5 or -3 counts as 0.
    return record.nReturn == 1 || record.nReturn == -1 ? record.nReturn : 0;
}

// The cast is unchecked, so the handle must come from CreateAdapter of this type.
OldAdapter& AdapterOf(QPIOBJ* handle) {
    return static_cast<OldAdapter&>(*handle);
}

}  // namespace

// ------------------------------------------------------------------------------------------------------------ The type

OldAdapterType::~OldAdapterType() {
    if (isStarted_ && entries_.destroy) entries_.destroy(nullptr);
}

int OldAdapterType::Start() {
    isStarted_ = true;
    // A null record marks the start of the plug-in as a whole. Listeners::StartFiles calls the
    // same entry with a record when there are files to watch.
    if (entries_.initialise) entries_.initialise(nullptr);
    return QPI_SUCCESS;
}

int OldAdapterType::CreateAdapter(QPIOBJ*& adapter, QPIOBJ* card) {
    // The caller owns the object from here and gives it back through DestroyAdapter.
    adapter = std::make_unique<OldAdapter>(static_cast<CQpiCard&>(*card), entries_).release();
    return QPI_SUCCESS;
}

int OldAdapterType::DestroyAdapter(QPIOBJ* adapter) {
    return qpiObjectDestroy(adapter);
}

int OldAdapterType::CreateConnection(QPIOBJ*& connection) {
    connection = std::make_unique<OldConnection>(entries_).release();
    return QPI_SUCCESS;
}

int OldAdapterType::DestroyConnection(QPIOBJ* connection) {
    return qpiObjectDestroy(connection);
}

int OldAdapterType::Get(QPIOBJ* adapter, QPIOBJ* connection, bool isBurst) {
    AdapterOf(adapter).SetBurst(isBurst);
    return qpiAdaptGet(adapter, connection);
}

int OldAdapterType::Put(QPIOBJ* adapter, QPIOBJ* connection, bool isBurst) {
    AdapterOf(adapter).SetBurst(isBurst);
    const int result = qpiAdaptPut(adapter, connection);
    // OldAdapter::Put returns nothing, so a warning is fetched from the object, where Report left
    // it: a plug-in's answer of 2 comes out as 2.
    return result < 0 ? result : IntegerOf(adapter, QPI_ERROR_CODE);
}

bool OldAdapterType::IsOpen(QPIOBJ* adapter) const {
    // True while a get or put still awaits its cleanup in EndTransaction.
    return AdapterOf(adapter).IsOpen();
}

std::shared_ptr<OldAdapterType> LoadOldAdapters(uint16_t id, const std::string& name, const QPI_ADAPTER_CONFIG& config,
                                                const Library& library, const std::string& recordName) {
    // These two kinds are accepted without get and put.
    constexpr uint16_t kWithoutData[] = {CARD_ADAPTER_FILE, CARD_ADAPTER_APPLICATION};
    const auto* names = static_cast<const ADAPTER_CONFIG50*>(library.Find(recordName + "_config50"));
    // A record of another size may have its fields in other places, so its names cannot be read.
    if (names && names->size != ADAPTER_CONFIG50_LAYOUT) return nullptr;
    OldAdapterEntries entries{};
    for (const EntryName& row : kEntries) {
        // An empty name counts as none, and the usual one is looked up.
        const char* given = names ? names->*row.given : nullptr;
        entries.*row.entry = library.Find<int32_t(EXITPARAM*)>(given && *given ? given : row.usual);
    }
    // RMgr_Test, if exported, wins over the check entry found above, even over one that the
    // plug-in's record names.
    if (const auto test = library.Find<int32_t(EXITPARAM*)>("RMgr_Test")) entries.check = test;
    const bool movesData = entries.get && entries.put;
    const bool connects = entries.connect && entries.queryReuse;
    if (std::ranges::find(kWithoutData, id) == std::end(kWithoutData)) {
        // Other kinds need both get and put, and with parse also both connect and queryReuse. A
        // plug-in with get, put, parse and connect but no queryReuse is refused; without parse it
        // would be accepted.
        if (!movesData || (entries.parse && !connects)) return nullptr;
    }
    return std::make_shared<OldAdapterType>(id, name, config, entries);
}

}  // namespace weft::resources
