#include "platform/adapters.h"

#include "platform/base/entry.h"
#include "platform/cards.h"
#include "platform/maps/mapped_values.h"

using namespace weft;
using namespace weft::platform;

// ------------------------------------------------------------------------------------------------------------ Adapters

namespace {

constexpr MappedNumber<CARDINFO> kNumbers[] = {
    {QPI_ADAPT_ON_SUCCESS, [](CARDINFO& card) { return std::optional<int>(card.wMapSuccessAction); },
     [](CARDINFO& card, int value) {
         if (WordOfBit(kTargetActionWords, static_cast<unsigned>(value)).empty()) return false;
         card.wMapSuccessAction = static_cast<uint16_t>(value);
         const int others = card.byFlag & ~CARD_APPEND_TO_TARGET;
         card.byFlag = static_cast<uint8_t>(value == OnSuccess::Append ? others | CARD_APPEND_TO_TARGET : others);
         return true;
     }},
    Switch<&CARDINFO::bRollBackOnFailure, 1, 2>(QPI_ADAPT_ON_FAILURE),
    Switch<&CARDINFO::bIgnoreAdapterWarnings, 0, 32>(QPI_ADAPT_WARNINGS),
};

enum { kInputContext = 14, kListeningContext = 15, kOutputContext = 16 };

int ContextOf(const CARDINFO& record) {
    if (!(record.byFlag & CARD_INPUT)) return kOutputContext;
    return record.bSourceEvent ? kListeningContext : kInputContext;
}

}  // namespace

CQpiAdapter::CQpiAdapter(CQpiCard& card) : CQpiObject(QPI_KIND_ADAPTER) {
    NewPropertySet(QPI_ADAPT_TYPE, std::size(kQpiAdapterTypes), kQpiAdapterTypes);
    NewPropertyNameLookup(kQpiAdapterNames, std::size(kQpiAdapterNames));
    Bind(card.GetCardInfo());
    inputStream_.SetPart(true);
    outputStream_.SetPart(true);
    Property(QPI_ADAPT_EXTRA_DATA) = record_->lpCardData;
    Property(QPI_ADAPT_INPUT_STREAM) = &inputStream_;
    Property(QPI_ADAPT_OUTPUT_STREAM) = &outputStream_;
    Property(QPI_PARENT) = &card;
    Property(QPI_ADAPT_CONTEXT) = ContextOf(*record_);
}

void CQpiAdapter::Bind(CARDINFO& record) {
    record_ = &record;
    Property(QPI_ADAPT_TYPE).AttachExternalInteger(record.wIOType);
    Property(QPI_ADAPT_RETRY).AttachExternalInteger(record.bRetrySwitch);
    Property(QPI_ADAPT_RETRY_ATTEMPTS).AttachExternalInteger(record.wRetryAttempts);
    Property(QPI_ADAPT_RETRY_INTERVAL).AttachExternalInteger(record.wRetryInterval);
    Property(QPI_ADAPT_SCOPE).AttachExternalInteger(record.wScope);
    Property(QPI_ADAPT_FETCH_UNIT).AttachExternalInteger(record.dwFetchUnit);
    Property(QPI_ADAPT_COMMAND_LINE).AttachExternalText(record.szFileName, sizeof record.szFileName);
}

void CQpiAdapter::Detach() {
    own_ = std::make_unique<CARDINFO>(*record_);
    own_->lpCardData = nullptr;
    Bind(*own_);
    Property(QPI_PARENT) = static_cast<const CQpiBase*>(nullptr);
    Property(QPI_ADAPT_EXTRA_DATA) = static_cast<const void*>(nullptr);
}

int CQpiAdapter::IntegerMapper(int id, int write, int value) {
    if (const auto* number = Find(kNumbers, id))
        return number->Exchange(*record_, write, value, QPI_INVALID_PROPERTY, "CQpiAdapter::IntegerMapper");
    return CQpiObject::IntegerMapper(id, write, value);
}

CQpiCard* CQpiAdapter::GetCard() const {
    CQpiBase* card = Property(QPI_PARENT).GetObjectA();
    if (!card) Fail(QPI_NO_PARENT, "CQpiAdapter::GetCard");
    return static_cast<CQpiCard*>(card);
}

void CQpiAdapter::SetExtDataHandlerInstance(const void* context, const void* instance) {
    Property(QPI_ADAPT_HANDLER_CONTEXT) = context;
    Property(QPI_ADAPT_HANDLER) = instance;
}

CQpiConnection::CQpiConnection() : CQpiObject(QPI_KIND_CONNECTION) {
    NewPropertySet(QPI_CONNECTION_PRIVATE, std::size(kQpiConnectionTypes), kQpiConnectionTypes);
}

// -------------------------------------------------------- Adapters and connections whose operations are functions in C

namespace {

/// The answer of a plug-in's function; a missing function and an error throw.
template <class Entry, class... Arguments>
int Call(Entry entry, const char* function, Arguments... arguments) {
    if (!entry) Fail(QPI_ILLEGAL_CALL, function);
    const int result = entry(arguments...);
    if (result < 0) Fail(result, function);
    return result;
}

/// A flag that the function stores; its answer means nothing.
template <class Entry>
int CallForFlag(Entry entry, const char* function, QPIOBJ* object, QPIOBJ* other) {
    if (!entry) Fail(QPI_ILLEGAL_CALL, function);
    int flag = 0;
    entry(object, other, &flag);
    return flag;
}

QPIOBJ* HandleOf(const CQpiBase& object) {
    return const_cast<CQpiBase*>(&object);
}

class CQpiUserAdapter final : public CQpiAdapter {
  public:
    CQpiUserAdapter(CQpiCard& card, const QPI_ADAPTER_VTABLE& operations) : CQpiAdapter(card), table_(operations) {}

    void OnNotify(int code, int value, CQpiBase* object) override {
        Call(table_.OnNotify, "CQpiUserAdapter::OnNotify", this, code, value, object);
    }
    int CompareWatches(const CQpiAdapter& other) const override {
        return CallForFlag(table_.CompareWatches, "CQpiUserAdapter::CompareWatches", HandleOf(*this), HandleOf(other));
    }
    int CompareResources(const CQpiAdapter& other) const override {
        return CallForFlag(table_.CompareResources, "CQpiUserAdapter::CompareResources", HandleOf(*this),
                           HandleOf(other));
    }
    int Get(CQpiConnection& connection) override { return Call(table_.Get, "CQpiUserAdapter::Get", this, &connection); }
    void Put(CQpiConnection& connection) override { Call(table_.Put, "CQpiUserAdapter::Put", this, &connection); }
    void BeginTransaction(CQpiConnection& connection) override {
        Call(table_.BeginTransaction, "CQpiUserAdapter::BeginTransaction", this, &connection);
    }
    void EndTransaction(CQpiConnection& connection, int action) override {
        Call(table_.EndTransaction, "CQpiUserAdapter::EndTransaction", this, &connection, action);
    }
    int Listen(CQpiConnection& connection) override {
        return Call(table_.Listen, "CQpiUserAdapter::Listen", this, &connection);
    }
    void ValidateProperties() override { Call(table_.ValidateProperties, "CQpiUserAdapter::ValidateProperties", this); }
    int ValidateConnection(const CQpiConnection& connection) override {
        constexpr const char* kName = "CQpiUserAdapter::ValidateConnection";
        if (!table_.ValidateConnection) Fail(QPI_ILLEGAL_CALL, kName);
        const int result = table_.ValidateConnection(this, HandleOf(connection));
        if (result < 0 && result != QPI_CONNECTION_FAILED) Fail(result, kName);
        return result;
    }
    int CompareConnection(const CQpiConnection& connection) const override {
        int usable = 0;
        Call(table_.CompareConnection, "CQpiUserAdapter::CompareConnection", HandleOf(*this), HandleOf(connection),
             &usable);
        return usable;
    }

  private:
    const QPI_ADAPTER_VTABLE& table_;
};

class CQpiUserConnection final : public CQpiConnection {
  public:
    explicit CQpiUserConnection(const QPI_CONNECTION_VTABLE& operations) : table_(operations) {}
    void Connect(const CQpiAdapter& adapter) override {
        Call(table_.Connect, "CQpiUserConnection::Connect", this, HandleOf(adapter));
    }
    void Disconnect() override { Call(table_.Disconnect, "CQpiUserConnection::Disconnect", this); }

  private:
    const QPI_CONNECTION_VTABLE& table_;
};

// ---------------------------------------------------------------------------------------------------------------- In C

CQpiAdapter& AdapterOf(QPIOBJ* handle) {
    return Checked<CQpiAdapter>(handle, QPI_KIND_ADAPTER);
}
CQpiConnection& ConnectionOf(QPIOBJ* handle) {
    return Checked<CQpiConnection>(handle, QPI_KIND_CONNECTION);
}

template <class Body>
int WithAdapter(QPIOBJ* adapter, const char* function, Body&& body) {
    return Enter(function, [&] { return body(AdapterOf(adapter)); });
}

/// Runs the body with the adapter and the connection.
template <class Body>
int WithBoth(QPIOBJ* adapter, QPIOBJ* connection, const char* function, Body&& body) {
    return Enter(function, [&] {
        CQpiAdapter& first = AdapterOf(adapter);
        return body(first, ConnectionOf(connection));
    });
}

}  // namespace

int qpiAdapterCreate(QPIOBJ** adapter, QPIOBJ* card, const QPI_ADAPTER_VTABLE* operations) {
    return Create(adapter, __func__, [&] {
        CQpiCard& owner = Checked<CQpiCard>(card, QPI_KIND_CARD);
        return std::make_unique<CQpiUserAdapter>(owner, Require(operations));
    });
}

int qpiConnectionCreate(QPIOBJ** connection, const QPI_CONNECTION_VTABLE* operations) {
    return Create(connection, __func__, [&] { return std::make_unique<CQpiUserConnection>(Require(operations)); });
}

int qpiAdaptCompareWatches(QPIOBJ* adapter, QPIOBJ* other, int* same) {
    return WithAdapter(adapter, __func__, [&](CQpiAdapter& a) {
        const CQpiAdapter& second = AdapterOf(other);
        Require(same);
        *same = a.CompareWatches(second);
    });
}

int qpiAdaptCompareResources(QPIOBJ* adapter, QPIOBJ* other, int* same) {
    return WithAdapter(adapter, __func__, [&](CQpiAdapter& a) {
        const CQpiAdapter& second = AdapterOf(other);
        Require(same);
        *same = a.CompareResources(second);
    });
}

int qpiAdaptGet(QPIOBJ* adapter, QPIOBJ* connection) {
    return WithBoth(adapter, connection, __func__, [](CQpiAdapter& a, CQpiConnection& c) { return a.Get(c); });
}

int qpiAdaptPut(QPIOBJ* adapter, QPIOBJ* connection) {
    return WithBoth(adapter, connection, __func__, [](CQpiAdapter& a, CQpiConnection& c) { a.Put(c); });
}

int qpiAdaptBeginTransaction(QPIOBJ* adapter, QPIOBJ* connection) {
    return WithBoth(adapter, connection, __func__, [](CQpiAdapter& a, CQpiConnection& c) { a.BeginTransaction(c); });
}

int qpiAdaptEndTransaction(QPIOBJ* adapter, QPIOBJ* connection, int action) {
    return WithBoth(adapter, connection, __func__,
                    [&](CQpiAdapter& a, CQpiConnection& c) { a.EndTransaction(c, action); });
}

int qpiAdaptListen(QPIOBJ* adapter, QPIOBJ* connection) {
    return WithBoth(adapter, connection, __func__, [](CQpiAdapter& a, CQpiConnection& c) { return a.Listen(c); });
}

int qpiAdaptValidateProperties(QPIOBJ* adapter) {
    return WithAdapter(adapter, __func__, [](CQpiAdapter& a) { a.ValidateProperties(); });
}

int qpiAdaptValidateConnection(QPIOBJ* adapter, QPIOBJ* connection) {
    return WithBoth(adapter, connection, __func__,
                    [](CQpiAdapter& a, CQpiConnection& c) { return a.ValidateConnection(c); });
}

int qpiAdaptCompareConnection(QPIOBJ* adapter, QPIOBJ* connection, int* usable) {
    return WithBoth(adapter, connection, __func__, [&](CQpiAdapter& a, CQpiConnection& c) {
        Require(usable);
        *usable = a.CompareConnection(c);
    });
}

int qpiConnectionConnect(QPIOBJ* connection, QPIOBJ* adapter) {
    return Enter(__func__, [&] {
        CQpiConnection& first = ConnectionOf(connection);
        first.Connect(AdapterOf(adapter));
    });
}

int qpiConnectionDisconnect(QPIOBJ* connection) {
    return Enter(__func__, [&] { ConnectionOf(connection).Disconnect(); });
}

int qpiAdaptGetCardObject(QPIOBJ* adapter, QPIOBJ** card) {
    return WithAdapter(adapter, __func__, [&](CQpiAdapter& a) {
        Require(card);
        *card = a.GetCard();
    });
}

int qpiAdaptGetInputStreamObject(QPIOBJ* adapter, QPIOBJ** stream) {
    return WithAdapter(adapter, __func__, [&](CQpiAdapter& a) { Require(stream) = &a.GetInputStream(); });
}

int qpiAdaptGetOutputStreamObject(QPIOBJ* adapter, QPIOBJ** stream) {
    return WithAdapter(adapter, __func__, [&](CQpiAdapter& a) { Require(stream) = &a.GetOutputStream(); });
}

int qpiAdaptSetExternalDataHandler(QPIOBJ* adapter, void* handler) {
    return WithAdapter(adapter, __func__, [&](CQpiAdapter& a) {
        Require(handler);
        a.SetExtDataHandler(handler);
    });
}

int qpiAdaptGetExternalDataHandler(QPIOBJ* adapter, void** handler) {
    return WithAdapter(adapter, __func__,
                       [&](CQpiAdapter& a) { Require(handler) = const_cast<void*>(a.GetExtDataHandler()); });
}

int qpiAdaptCanSetInputDataObject(QPIOBJ* adapter, int* can) {
    return WithAdapter(adapter, __func__, [&](CQpiAdapter& a) { Require(can) = a.CanSetInputDataObject(); });
}

int qpiAdaptGetInputDataObject(QPIOBJ* adapter, void** object) {
    return WithAdapter(adapter, __func__, [&](CQpiAdapter& a) { Require(object) = a.GetInputDataObject(); });
}

int qpiAdaptSetInputDataObject(QPIOBJ* adapter, void* object) {
    return WithAdapter(adapter, __func__, [&](CQpiAdapter& a) {
        Require(object);
        a.SetInputDataObject(object);
    });
}

int qpiAdaptCanGetOutputDataObject(QPIOBJ* adapter, int* can) {
    return WithAdapter(adapter, __func__, [&](CQpiAdapter& a) { Require(can) = a.CanGetOutputDataObject(); });
}

int qpiAdaptGetOutputDataObject(QPIOBJ* adapter, void** object) {
    return WithAdapter(adapter, __func__, [&](CQpiAdapter& a) { Require(object) = a.GetOutputDataObject(); });
}

int qpiAdaptSetOutputDataObject(QPIOBJ* adapter, void* object) {
    return WithAdapter(adapter, __func__, [&](CQpiAdapter& a) {
        Require(object);
        a.SetOutputDataObject(object);
    });
}
