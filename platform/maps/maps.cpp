#include "platform/maps.h"

#include <algorithm>

#include "host/paths.h"
#include "host/process.h"
#include "host/threads.h"
#include "platform/adapters.h"
#include "platform/base/entry.h"
#include "platform/maps/map_sets.h"
#include "platform/maps/outer_libraries.h"
#include "platform/maps/pause.h"

using namespace weft;
using namespace weft::platform;

// ------------------------------------------------------------------------------------------------------------- Loading

/// A share of the loaded map, and an instance of it that runs for this object alone.
struct CQpiMap::Loaded {
    Loaded(std::shared_ptr<MapSet> mapSet, MapInstanceRecord* mapInstance)
        : set(std::move(mapSet)), instance(mapInstance) {}
    Loaded(const Loaded&) = delete;
    ~Loaded() { TheRunLibrary().FreeMapInstance(instance); }

    std::shared_ptr<MapSet> set;
    MapInstanceRecord* instance;
};

/// The audit log of the last run.
struct CQpiMap::Audit {
    Audit() = default;
    Audit(const Audit&) = delete;
    ~Audit() { Empty(); }
    void Empty() {
        if (data.lpData) TheRunLibrary().FreeEchoData(&data);
    }

    EchoEntry log{};
    EchoData data{nullptr, &log, 0};
};

namespace {

std::string FullPath(const char* path, const char* function) {
    constexpr size_t kLongestPath = 2047;
    const std::string_view given = TextView(path);
    if (given.empty()) Fail(QPI_INVALID_ARGUMENT, function);
    std::string full = ResolvePath(AbsolutePath(given, CurrentFolder()));
    if (full.size() > kLongestPath) Fail(QPI_MAP_LOAD_FAILED, function);
    return full;
}

MapSource SourceOf(const char* name, const char* fileName, const void* image, unsigned length, const char* function) {
    if (!name || !image) Fail(QPI_NULL_ARGUMENT, function);
    if (!*name) Fail(QPI_INVALID_ARGUMENT, function);
    return {name, fileName, image, length};
}

constexpr const char* kConstructor = "CQpiMap::CQpiMap";

std::atomic<void (*)(CQpiMap*, int)> javaMapEvent = nullptr;
std::atomic<void (*)(CQpiBase*)> javaPrepareDestroy = nullptr;
std::atomic<int (*)()> javaThreadDone = nullptr;

}  // namespace

CQpiMap::CQpiMap() : CQpiObject(QPI_KIND_MAP), decks_(1), audit_(std::make_unique<Audit>()), event_(EventForNewMap()) {
    BindOptions();
}

CQpiMap::CQpiMap(const char* path) : CQpiMap() {
    if (!path) return;
    name_ = FullPath(path, kConstructor);
    std::shared_ptr<MapSet> set = UseMapSet({name_});
    MapInstanceRecord* instance = TheRunLibrary().LoadMapInstance(set->Handle());
    if (!instance) Fail(QPI_THIRD_PARTY_FAILED, kConstructor);
    loaded_ = std::make_unique<Loaded>(std::move(set), instance);
    UseSettings(loaded_->set->Options(), loaded_->set->Cards(), loaded_->set->CardCount());
}

CQpiMap::CQpiMap(const char* name, const char* fileName, const void* image, unsigned length) : CQpiMap() {
    std::shared_ptr<MapSet> set = UseMapSet(SourceOf(name, fileName, image, length, kConstructor));
    name_ = name;
    MAPSTATUS* ignored = nullptr;
    MapInstanceRecord* instance = TheRunLibrary().LoadMapInstanceEx(set->Handle(), &statusText_, &ignored);
    if (!instance) Fail(QPI_MAP_LOAD_FAILED, kConstructor);
    loaded_ = std::make_unique<Loaded>(std::move(set), instance);
    UseSettings(loaded_->set->Options(), loaded_->set->Cards(), loaded_->set->CardCount());
}

CQpiMap::CQpiMap(const char* name, const EXEOPTS* options, const CARDINFO* cards, unsigned short cardCount,
                 MessageCallback status, MAPSTATUS* statusRecord)
    : CQpiMap() {
    if (!options || (cardCount && !cards)) Fail(QPI_NULL_ARGUMENT, kConstructor);
    name_ = TextView(name);
    statusText_ = status;
    statusRecord_ = statusRecord;
    UseSettings(*options, cards, cardCount);
}

CQpiMap::~CQpiMap() {
    const auto prepareDestroy = javaPrepareDestroy.load();
    if (prepareDestroy && HasJavaInstance()) prepareDestroy(this);
    // Adapters may look at their map while they end.
    DetachAllCards();
    for (Deck& deck : decks_) deck.cards.clear();
}

void CQpiMap::UseSettings(const EXEOPTS& options, const CARDINFO* cards, size_t count) {
    options_ = options;
    inputCount_ = static_cast<int>(
        std::find_if(cards, cards + count, [](const CARDINFO& c) { return !(c.byFlag & CARD_INPUT); }) - cards);
    if (decks_.back().cards.size() == count) {
        UpdateCardInfos(cards);
    } else {
        for (CQpiCard& card : decks_.back().cards) {
            card._UnloadAdapter();
            card.GetCardInfo().lpCardData = nullptr;
        }
        Deck& deck = decks_.emplace_back();
        deck.records.assign(cards, cards + count);
        for (CARDINFO& record : deck.records) deck.cards.emplace_back(*this, &record);
    }
    Property(QPI_MAP_MAP_NAME) = name_.c_str();
    Property(QPI_MAP_DESTROY_OBJECT_POOL) = 1;
}

void CQpiMap::Refresh() {
    constexpr const char* kName = "CQpiMap::Refresh";
    if (runs_ > 0) Fail(QPI_ILLEGAL_CALL, kName);
    std::shared_ptr<MapSet> set = FindMapSet(name_);
    if (!set) Fail(QPI_NO_SUCH_ITEM, kName);
    MapInstanceRecord* instance = TheRunLibrary().LoadMapInstance(set->Handle());
    if (!instance) Fail(QPI_MAP_LOAD_FAILED, kName);
    auto loaded = std::make_unique<Loaded>(std::move(set), instance);
    UseSettings(loaded->set->Options(), loaded->set->Cards(), loaded->set->CardCount());
    std::swap(loaded_, loaded);
    audit_->Empty();
}

void CQpiMap::Reload(const char* path) {
    constexpr const char* kName = "CQpiMap::Reload";
    if (!path) Fail(QPI_NULL_ARGUMENT, kName);
    if (!ReloadMapSet({FullPath(path, kName)})) Fail(QPI_NO_SUCH_ITEM, kName);
}

void CQpiMap::Reload(const char* name, const char* fileName, const void* image, unsigned length) {
    constexpr const char* kName = "CQpiMap::Reload";
    if (!ReloadMapSet(SourceOf(name, fileName, image, length, kName))) Fail(QPI_NO_SUCH_ITEM, kName);
}

// ------------------------------------------------------------------------------------------------------------- Running

void CQpiMap::Run() {
    Perform(nullptr);
}

void CQpiMap::Perform(DebugSession* session) {
    constexpr size_t kMessageSize = 4096;
    audit_->Empty();
    audit_->data.wCount = options_.bMemoryLog != 0;
    isAborted_ = false;
    Deck& deck = decks_.back();
    for (CQpiCard& card : deck.cards) {
        qpiObjectSetError(&card, QPI_SUCCESS, "");
        try {
            CQpiStream& written = card.GetAdapter()->GetInputStream();
            // A run that fails before its outputs are opened leaves nothing of the one before.
            if (!(card.GetCardInfo().byFlag & CARD_INPUT)) written.SetSize(0);
        } catch (const CQpiException&) {
            // The run fails at this card and tells why, if it comes to it.
        }
    }

    const auto mapEvent = javaMapEvent.load();
    if (mapEvent) mapEvent(this, 1);
    const RunLibrary& run = TheRunLibrary();
    MapInstanceRecord* instance = loaded_ ? loaded_->instance : nullptr;
    const auto count = static_cast<uint16_t>(deck.records.size());
    char message[kMessageSize] = "";
    ++runs_;
    if (loaded_) SetPart(true);  // whoever hears of the run cannot destroy its map
    const uint16_t code = session ? run.DebugMapInstance(instance, this, &options_, deck.records.data(), count, nullptr,
                                                         &audit_->data, message, kMessageSize, session)
                                  : run.RunMapInstance(instance, this, &options_, deck.records.data(), count, nullptr,
                                                       &audit_->data, message, kMessageSize);
    if (--runs_ == 0 && loaded_) SetPart(false);
    Property(QPI_ERROR_MSG) = message;
    Property(QPI_ERROR_CODE) = static_cast<int>(code);
    if (mapEvent) mapEvent(this, 0);
}

void CQpiMap::Pause() {
    if (event_) event_->Reset();
}

void CQpiMap::Continue() {
    if (event_) event_->Set();
}

void CQpiMap::Abort() {
    isAborted_ = true;
    Continue();
}

int CQpiMap::StatusProcedure() {
    if (event_) event_->Wait();
    return !isAborted_;
}

void CQpiMap::ReportEventA(int event, int value1, int value2) {
    Property(QPI_MAP_BURST_NUMBER) = value1;
    if (event & statusMask_ && statusProcedure_) statusProcedure_(this, event, value1, value2);
}

int CQpiMap::ReportStatus(const char* text) {
    return statusText_ ? statusText_(nullptr, text, statusRecord_) : 1;
}

void CQpiMap::RegisterStatusMethod(QPIMAPSTATUSPROC procedure, int mask) {
    statusProcedure_ = procedure;
    statusMask_ = mask;
}

unsigned CQpiMap::GetAuditDataLen() const {
    return audit_->log.lpData ? audit_->log.dwLength : 0;
}

void CQpiMap::GetAuditData(unsigned char* buffer) const {
    std::copy_n(static_cast<const unsigned char*>(audit_->log.lpData), GetAuditDataLen(), buffer);
}

// --------------------------------------------------------------------------------------------------------------- Cards

CQpiCard* CQpiMap::CardAt(int number, int first, int count, const char* function) {
    if (number < 1 || number > count) Fail(QPI_NO_SUCH_ITEM, function);
    return &decks_.back().cards[static_cast<size_t>(first + number - 1)];
}

CQpiCard* CQpiMap::GetInputCardObject(int number) {
    return CardAt(number, 0, GetInputCardCount(), "CQpiMap::GetInputCardObject");
}

CQpiCard* CQpiMap::GetOutputCardObject(int number) {
    return CardAt(number, inputCount_, GetOutputCardCount(), "CQpiMap::GetOutputCardObject");
}

int CQpiMap::CountCards(bool isInput) {
    return isInput ? GetInputCardCount() : GetOutputCardCount();
}

CQpiObject& CQpiMap::CardBelow(bool isInput, int number) {
    return *(isInput ? GetInputCardObject(number) : GetOutputCardObject(number));
}

void CQpiMap::UpdateCardInfos(const CARDINFO* cards) {
    for (CQpiCard& card : decks_.back().cards) card._UpdateCardInfo(*cards++);
}

void CQpiMap::SetCardCharset(int card, int charset) {
    if (!loaded_) Fail(QPI_NO_SUCH_ITEM, "CQpiMap::SetCardCharset");
    TheRunLibrary().MapSetCardCharset(loaded_->set->Handle(), static_cast<uint16_t>(card),
                                      static_cast<uint8_t>(charset));
}

CQpiCard* CQpiMap::AttachCard(CARDINFO* record) {
    const std::lock_guard guard(attachedLock_);
    return &attached_.emplace_back(*this, record);
}

void CQpiMap::DetachCard(CQpiCard* card) {
    std::list<CQpiCard> detached;  // ends outside the lock
    const std::lock_guard guard(attachedLock_);
    const auto found = std::ranges::find(attached_, card, [](CQpiCard& c) { return &c; });
    if (found == attached_.end()) Fail(QPI_NO_SUCH_ITEM, "CQpiMap::DetachCard");
    detached.splice(detached.end(), attached_, found);
}

void CQpiMap::DetachAllCards() {
    std::list<CQpiCard> detached;
    const std::lock_guard guard(attachedLock_);
    detached.swap(attached_);
}

// ---------------------------------------------------------------------------------------------------------------- In C

void QpiSetMapEventJavaCallback(void (*callback)(CQpiMap*, int)) {
    javaMapEvent = callback;
}
void QpiSetJavaObjectPrepareDestroy(void (*callback)(CQpiBase*)) {
    javaPrepareDestroy = callback;
}
void QpiSetMapThreadDoneCallback(int (*callback)()) {
    javaThreadDone = callback;
}

namespace {

template <class Body>
int WithMap(QPIOBJ* map, const char* function, Body&& body) {
    return WithObject<CQpiMap>(map, QPI_KIND_MAP, function, body);
}

}  // namespace

int qpiMapLoadFile(QPIOBJ** map, const char* path) {
    return Create(map, __func__, [&] {
        Require(path);
        return std::make_unique<CQpiMap>(path);
    });
}

int qpiMapLoadMemory(QPIOBJ** map, const char* name, const char* fileName, const void* image, unsigned length) {
    return Create(map, __func__, [&] { return std::make_unique<CQpiMap>(name, fileName, image, length); });
}

int qpiMapCreateAllObjects(QPIOBJ** map, const char* name, const EXEOPTS* options, const CARDINFO* cards,
                           unsigned short cardCount, MessageCallback status, MAPSTATUS* statusRecord) {
    return Create(map, __func__,
                  [&] { return std::make_unique<CQpiMap>(name, options, cards, cardCount, status, statusRecord); });
}

int qpiMapUnload(QPIOBJ* map) {
    return WithMap(map, __func__, [](CQpiMap& m) { TakeOver(m); });
}

int qpiMapReloadFile(const char* path) {
    return Enter(__func__, [&] { CQpiMap::Reload(path); });
}

int qpiMapReloadMemory(const char* name, const char* fileName, const void* image, unsigned length) {
    return Enter(__func__, [&] { CQpiMap::Reload(name, fileName, image, length); });
}

int qpiMapRefresh(QPIOBJ* map) {
    return WithMap(map, __func__, [](CQpiMap& m) { m.Refresh(); });
}

int qpiMapRun(QPIOBJ* map) {
    return WithMap(map, __func__, [](CQpiMap& m) {
        const RunsWith pause(m.GetEventHandle());
        m.Run();
    });
}

int qpiMapPause(QPIOBJ* map) {
    return WithMap(map, __func__, [](CQpiMap& m) { m.Pause(); });
}

int qpiMapContinue(QPIOBJ* map) {
    return WithMap(map, __func__, [](CQpiMap& m) { m.Continue(); });
}

int qpiMapAbort(QPIOBJ* map) {
    return WithMap(map, __func__, [](CQpiMap& m) { m.Abort(); });
}

int qpiMapThreadDone(void) {
    return Enter(__func__, [] {
        const auto callback = javaThreadDone.load();
        return callback ? callback() : QPI_SUCCESS;
    });
}

int qpiMapGetInputCardObject(QPIOBJ* map, int number, QPIOBJ** card) {
    return WithMap(map, __func__, [&](CQpiMap& m) {
        Require(card);
        *card = m.GetInputCardObject(number);
    });
}

int qpiMapGetOutputCardObject(QPIOBJ* map, int number, QPIOBJ** card) {
    return WithMap(map, __func__, [&](CQpiMap& m) {
        Require(card);
        *card = m.GetOutputCardObject(number);
    });
}

int qpiMapGetInputCardCount(QPIOBJ* map, int* count) {
    return WithMap(map, __func__, [&](CQpiMap& m) { Require(count) = m.GetInputCardCount(); });
}

int qpiMapGetOutputCardCount(QPIOBJ* map, int* count) {
    return WithMap(map, __func__, [&](CQpiMap& m) { Require(count) = m.GetOutputCardCount(); });
}

int qpiMapGetInputCardNumber(QPIOBJ* map, int* count) {
    return qpiMapGetInputCardCount(map, count);
}

int qpiMapGetOutputCardNumber(QPIOBJ* map, int* count) {
    return qpiMapGetOutputCardCount(map, count);
}

int qpiMapSetCardCharset(QPIOBJ* map, int card, int charset) {
    return WithMap(map, __func__, [&](CQpiMap& m) { m.SetCardCharset(card, charset); });
}

int qpiMapAttachCard(QPIOBJ* map, QPIOBJ** card, CARDINFO* record) {
    return WithMap(map, __func__, [&](CQpiMap& m) {
        CQpiCard* attached = m.AttachCard(record);
        if (card) *card = attached;
    });
}

int qpiMapDetachCard(QPIOBJ* map, QPIOBJ* card) {
    return WithMap(map, __func__, [&](CQpiMap& m) { m.DetachCard(&Checked<CQpiCard>(card, QPI_KIND_CARD)); });
}

int qpiMapDetachAllCards(QPIOBJ* map) {
    return WithMap(map, __func__, [](CQpiMap& m) { m.DetachAllCards(); });
}

int qpiMapGetMapOptions(QPIOBJ* map, EXEOPTS* options) {
    return WithMap(map, __func__, [&](CQpiMap& m) { Require(options) = *m.GetMapOptions(); });
}

int qpiUpdateMapOptions(QPIOBJ* map, const EXEOPTS* options) {
    return WithMap(map, __func__, [&](CQpiMap& m) { m.UpdateMapOptions(&Require(options)); });
}

int qpiMapUpdateCardInfos(QPIOBJ* map, const CARDINFO* cards) {
    return WithMap(map, __func__, [&](CQpiMap& m) { m.UpdateCardInfos(&Require(cards)); });
}

int qpiMapGetAuditDataLen(QPIOBJ* map, unsigned* length) {
    return WithMap(map, __func__, [&](CQpiMap& m) { Require(length) = m.GetAuditDataLen(); });
}

int qpiMapGetAuditData(QPIOBJ* map, unsigned char** buffer) {
    return WithMap(map, __func__, [&](CQpiMap& m) { m.GetAuditData(&Require(Require(buffer))); });
}

int qpiMapRegisterStatusMethod(QPIOBJ* map, QPIMAPSTATUSPROC procedure, int mask) {
    return WithMap(map, __func__, [&](CQpiMap& m) { m.RegisterStatusMethod(procedure, mask); });
}

int qpiMapReportEvent(QPIOBJ* map, int event, int value1, int value2) {
    return WithMap(map, __func__, [&](CQpiMap& m) {
        m.ReportEventA(event, value1, value2);
        return m.StatusProcedure() ? QPI_SUCCESS : QPI_MAP_RUN_FAILED;
    });
}

int qpiMapReportStatus(QPIOBJ* map, const char* text, int* goesOn) {
    return WithMap(map, __func__, [&](CQpiMap& m) {
        const int answer = m.ReportStatus(text);
        if (goesOn) *goesOn = answer;
    });
}

int qpiMapStatusProcedure(QPIOBJ* map) {
    return static_cast<CQpiMap*>(map)->StatusProcedure();
}
int qpiMapIsAborted(QPIOBJ* map) {
    return static_cast<CQpiMap*>(map)->IsAborted();
}
