#include "platform/cards.h"

#include <algorithm>

#include "formats/adapters.h"
#include "host/texts.h"
#include "platform/adapters.h"
#include "platform/base/entry.h"
#include "platform/maps.h"
#include "platform/maps/mapped_values.h"
#include "platform/maps/outer_libraries.h"
#include "platform/maps/pause.h"
#include "platform/object_values.h"

using namespace weft;
using namespace weft::platform;

CQpiCard::CQpiCard()
    : CQpiObject(QPI_KIND_CARD),
      ownRecord_(std::make_unique<CARDINFO>()),
      ownMap_(std::make_unique<CQpiMap>(nullptr)),
      record_(ownRecord_.get()) {
    ownMap_->SetPart(true);
    Bind(*ownMap_);
}

CQpiCard::CQpiCard(CQpiMap& map, CARDINFO* record) : CQpiObject(QPI_KIND_CARD), record_(record) {
    if (!record) Fail(QPI_NULL_ARGUMENT, "CQpiCard::_Init");
    SetPart(true);
    Bind(map);
}

namespace {

/// Runs read and write these data themselves. The card's adapter is then part of the card and only holds its settings.
bool IsDirect(const CARDINFO& card) {
    constexpr uint16_t kDirect[] = {CARD_ADAPTER_FILE, CARD_ADAPTER_MEMORY, CARD_ADAPTER_HANDLE, CARD_ADAPTER_NUMBER,
                                    CARD_ADAPTER_STREAM};
    return std::ranges::find(kDirect, card.wIOType) != std::end(kDirect);
}

int CreateAdapter(CQpiCard& card, QPIOBJ** adapter) {
    static constexpr QPI_ADAPTER_VTABLE kNoOperations{.size = QPI_ADAPTER_VTABLE_LAYOUT};
    if (!IsDirect(card.GetCardInfo())) {
        if (ClientCount() > 0) HoldResources();
        return TheResourceManager().RMCreateAdapterObject(&card, card.GetAdapterType(), adapter);
    }
    const int result = qpiAdapterCreate(adapter, &card, &kNoOperations);
    if (result == QPI_SUCCESS) (*adapter)->SetPart(true);
    return result;
}

/// False while the adapter is in use; it then lives on.
bool DestroyAdapter(CQpiAdapter* adapter) {
    if (!adapter->IsPart()) return TheResourceManager().RMDestroyAdapterObject(adapter, 0) != QPI_ILLEGAL_CALL;
    std::unique_ptr<CQpiAdapter> owned(adapter);
    // Files may be watched for it.
    if (IntegerOf(adapter, QPI_ADAPT_CONTEXT) == kListeningCard)
        TheResourceManager().RMDestroyAdapterObject(adapter, 0);
    return true;
}

/// From now on the adapter belongs to the resource manager, which ends its work.
void LetGo(CQpiAdapter* adapter) {
    adapter->Detach();
    TheResourceManager().RMDestroyAdapterObject(adapter, 1);
}

}  // namespace

CQpiCard::~CQpiCard() {
    kept_.push_back(adapter_);
    for (CQpiAdapter* adapter : kept_)
        if (adapter && !DestroyAdapter(adapter)) LetGo(adapter);
}

// ---------------------------------------------------------------------------------------------------------- Properties

void CQpiCard::Bind(CQpiMap& map) {
    NewPropertySet(QPI_CARD_NAME, std::size(kQpiCardTypes), kQpiCardTypes);
    NewPropertyNameLookup(kQpiCardNames, std::size(kQpiCardNames));
    Property(QPI_PARENT) = &map;

    CARDINFO& record = *record_;
    Property(QPI_CARD_BACKUP).AttachExternalInteger(record.bBackupSwitch);
    Property(QPI_CARD_BACKUP_DIRECTORY).AttachExternalInteger(record.bMapDirectory);
    Property(QPI_CARD_MODE).AttachExternalInteger(record.bIntegralMode);
    Property(QPI_CARD_DOCUMENT_VERIFICATION).AttachExternalInteger(record.byDocVer);
    Property(QPI_CARD_IS_XDS_ENABLED).AttachExternalInteger(record.bXmlSchema);

    const auto bindText = [this](int id, auto& field) { Property(id).AttachExternalText(field, sizeof field); };
    bindText(QPI_CARD_NAME, record.szCardName);
    bindText(QPI_CARD_BACKUP_FILEPATH, record.szBackupFile);
    bindText(QPI_CARD_METADATA_LOCATION, record.szMetaDataLocation);
    bindText(QPI_CARD_ROOT_TYPE_NAME, record.szRootTypeName);
    bindText(QPI_CARD_XML_NAME_SPACE, record.szXmlNameSpace);
}

namespace {

constexpr MappedNumber<CARDINFO> kNumbers[] = {
    {QPI_CARD_DIRECTION, [](CARDINFO& card) { return std::optional(card.byFlag & CARD_INPUT); },
     [](CARDINFO& card, int value) {
         card.byFlag = static_cast<uint8_t>((card.byFlag & ~CARD_INPUT) | (value & CARD_INPUT));
         return true;
     }},
    Switch<&CARDINFO::bBackupAlways, 10, 11>(QPI_CARD_BACKUP_WHEN),
    Switch<&CARDINFO::bUniqueBackup, 2, 0>(QPI_CARD_BACKUP_FILE_NAME),
    Switch<&CARDINFO::bAppendBackup, 8, 1>(QPI_CARD_BACKUP_ACTION),
    Bit<&CARDINFO::byFlag, CARD_REUSE_WORK_FILE, 2>(QPI_CARD_REUSE_WORK_AREA),
};

}  // namespace

int CQpiCard::IntegerMapper(int id, int write, int value) {
    if (id == QPI_CARD_NUMBER) {
        // The record counts over all cards, input cards first. The number cannot be changed.
        const int inputs = GetMap()->GetInputCardCount();
        return record_->wCard > inputs ? record_->wCard - inputs : record_->wCard;
    }
    if (const auto* number = Find(kNumbers, id))
        return number->Exchange(*record_, write, value, QPI_INVALID_ARGUMENT, "CQpiCard::IntegerMapper");
    return CQpiObject::IntegerMapper(id, write, value);
}

void CQpiCard::TextMapper(int id, int write, CQpiString<char>& store, const char* text) {
    if (id != QPI_CARD_BACKUP_DIRECTORY_CUSTOM_VALUE && id != QPI_CARD_BACKUP_FILE_NAME_CUSTOM_VALUE)
        return CQpiObject::TextMapper(id, write, store, text);
    const PathPart part = id == QPI_CARD_BACKUP_DIRECTORY_CUSTOM_VALUE ? PathPart::Folder : PathPart::File;
    if (write) {
        SetPathPart(record_->szBackupFile, part, text, "CQpiCard::TextMapper");
    } else {
        store.Assign(GetPathPart(record_->szBackupFile, part));
    }
}

// ----------------------------------------------------------------------------------------------------- Map and adapter

CQpiMap* CQpiCard::GetMap() const {
    CQpiBase* map = Property(QPI_PARENT).GetObjectA();
    if (!map) Fail(QPI_NO_PARENT, "CQpiCard::GetMap");
    return static_cast<CQpiMap*>(map);
}

CQpiAdapter* CQpiCard::GetAdapter() {
    if (adapter_) return adapter_;
    QPIOBJ* adapter = nullptr;
    const int result = CreateAdapter(*this, &adapter);
    if (result != QPI_SUCCESS) Fail(result, "CQpiCard::_EnsureAdapterLoaded");
    adapter_ = static_cast<CQpiAdapter*>(adapter);
    return adapter_;
}

CQpiObject& CQpiCard::AdapterBelow() {
    return *GetAdapter();
}

void CQpiCard::_UnloadAdapter() {
    if (!adapter_) return;
    kept_.reserve(kept_.size() + 1);
    if (!DestroyAdapter(adapter_)) kept_.push_back(adapter_);
    adapter_ = nullptr;
}

void CQpiCard::_UpdateCardInfo(const CARDINFO& record) {
    *record_ = record;
    _UnloadAdapter();
}

void CQpiCard::OverrideAdapter(const char* adapter, int type) {
    const uint16_t wanted = adapter ? GetAdptFromString(adapter) : static_cast<uint16_t>(type);
    if (adapter && wanted == kAdapterUnknown) Fail(QPI_INVALID_ARGUMENT, "CQpiCard::OverrideAdapter");
    if (wanted == record_->wIOType) return;
    record_->wIOType = wanted;
    _UnloadAdapter();
}

// ---------------------------------------------------------------------------------------------------------------- In C

namespace {

template <class Body>
int WithCard(QPIOBJ* card, const char* function, Body&& body) {
    return WithObject<CQpiCard>(card, QPI_KIND_CARD, function, body);
}

}  // namespace

int qpiCardCreate(QPIOBJ** card) {
    return Create(card, __func__, [] { return std::make_unique<CQpiCard>(); });
}

int qpiCardGetAdapterObject(QPIOBJ* card, QPIOBJ** adapter) {
    return WithCard(card, __func__, [&](CQpiCard& c) {
        Require(adapter);
        *adapter = c.GetAdapter();
    });
}

int qpiCardGetMapObject(QPIOBJ* card, QPIOBJ** map) {
    return WithCard(card, __func__, [&](CQpiCard& c) {
        Require(map);
        *map = c.GetMap();
    });
}

int qpiCardGetAdapterType(QPIOBJ* card, int* type) {
    return WithCard(card, __func__, [&](CQpiCard& c) { Require(type) = c.GetAdapterType(); });
}

int qpiCardOverrideAdapter(QPIOBJ* card, const char* adapter, int type) {
    return WithCard(card, __func__, [&](CQpiCard& c) { c.OverrideAdapter(adapter, type); });
}

int qpiCardGetCardInfo(QPIOBJ* card, CARDINFO* record) {
    return WithCard(card, __func__, [&](CQpiCard& c) { Require(record) = c.GetCardInfo(); });
}
