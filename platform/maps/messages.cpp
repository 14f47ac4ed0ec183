/*
 * Offers adapter collections, messages and message collections to C callers as QPIOBJ handles.
 * Each C function on an existing handle passes it, with the kind it must have and its own name, to
 * WithObject, and a lambda then works on the C++ object. A collection carries one current
 * position, so two walks at once disturb each other. Messages are held by unique_ptr: they enter a
 * collection through NewMsg and leave it through Delete, and a part mark tells which ones a
 * collection holds.
 */
#include "platform/messages.h"

#include "host/texts.h"
#include "platform/adapters.h"
#include "platform/base/entry.h"

using namespace weft;
using namespace weft::platform;

// --------------------------------------------------------------------------------------------- Collections of adapters

void CQpiAdaptColl::Empty() {
    adapters_.Empty();
    // The list's nodes are gone after Empty, so a position kept from an earlier walk would lead
    // nowhere.
    position_ = nullptr;
}

namespace {

template <class Body>
int WithAdapters(QPIOBJ* adapters, const char* function, Body&& body) {
    return WithObject<CQpiAdaptColl>(adapters, QPI_KIND_ADAPTER_COLLECTION, function, body);
}

template <class Body>
int WithMessage(QPIOBJ* message, const char* function, Body&& body) {
    return WithObject<CQpiMessage>(message, QPI_KIND_MESSAGE, function, body);
}

template <class Body>
int WithMessages(QPIOBJ* messages, const char* function, Body&& body) {
    return WithObject<CQpiMessageColl>(messages, QPI_KIND_MESSAGE_COLLECTION, function, body);
}

}  // namespace

int qpiAdaptCollCreate(QPIOBJ** adapters) {
    return Create(adapters, __func__, [] { return std::make_unique<CQpiAdaptColl>(); });
}

int qpiAdaptCollDestroy(QPIOBJ* adapters) {
    // TakeOver hands back the owning pointer; nobody keeps it here, so the collection ends with
    // this statement.
    return WithAdapters(adapters, __func__, [](CQpiAdaptColl& all) { TakeOver(all); });
}

int qpiAdaptCollAddAdapt(QPIOBJ* adapters, QPIOBJ* adapter) {
    return WithAdapters(adapters, __func__,
                        [&](CQpiAdaptColl& all) { all.AddAdapt(Checked<CQpiAdapter>(adapter, QPI_KIND_ADAPTER)); });
}

int qpiAdaptCollEmpty(QPIOBJ* adapters) {
    return WithAdapters(adapters, __func__, [](CQpiAdaptColl& all) { all.Empty(); });
}

int qpiAdaptCollGotoFirst(QPIOBJ* adapters) {
    return WithAdapters(adapters, __func__, [](CQpiAdaptColl& all) { all.GotoFirst(); });
}

int qpiAdaptCollGetNext(QPIOBJ* adapters, QPIOBJ** adapter) {
    return WithAdapters(adapters, __func__, [&](CQpiAdaptColl& all) {
        // This check is a statement of its own because the right side of an assignment is
        // evaluated first: inside the assignment, GetNext would move the position before a null
        // pointer was noticed.
        Require(adapter);
        *adapter = all.GetNext();
    });
}

int qpiAdaptCollIsEnd(QPIOBJ* adapters, int* isEnd) {
    return WithAdapters(adapters, __func__, [&](CQpiAdaptColl& all) { Require(isEnd) = all.IsEnd(); });
}

int qpiAdaptCollGetCount(QPIOBJ* adapters, int* count) {
    return WithAdapters(adapters, __func__, [&](CQpiAdaptColl& all) { Require(count) = all.GetCount(); });
}

// ------------------------------------------------------------------------------------------------------------ Messages

CQpiMessage::CQpiMessage(const void* data, unsigned size, const char* identifier, unsigned identifierLength,
                         const void* user, QPIMSGFREE freeUser)
    : CQpiMessage() {
    // Delegating to the default constructor makes the object complete before this call, so if
    // SetData throws, the destructor runs. It then does not see the caller's freeUser, which
    // SetData stores last.
    SetData(data, size, identifier, identifierLength, user, freeUser);
}

CQpiMessage::~CQpiMessage() {
    if (freeUser_) freeUser_(user_);
}

void CQpiMessage::SetData(const void* data, unsigned size, const char* identifier, unsigned identifierLength,
                          const void* user, QPIMSGFREE freeUser) {
    // The new bytes are copied before a member changes: data may point into data_ itself, as
    // GetData hands that out, and a failed copy must leave the message as it was. Once the
    // identifier is stored, only a move and plain assignments follow. Null data give an empty
    // message whatever size says.
    std::string newData(static_cast<const char*>(data), data ? size : 0);
    identifier_ = TextView(identifier, identifierLength);
    data_ = std::move(newData);
    user_ = user;
    freeUser_ = freeUser;
}

void CQpiMessage::GetData(const void** data, unsigned* size, const char** identifier, unsigned* identifierLength,
                          const void** user, QPIMSGFREE* freeUser) const {
    // Each result is optional, so a caller may pass null for what it does not want. The data and
    // identifier pointers lead into the message's own strings and hold only until the next SetData
    // or the end of the message.
    if (data) *data = data_.data();
    if (size) *size = static_cast<unsigned>(data_.size());
    if (identifier) *identifier = identifier_.c_str();
    if (identifierLength) *identifierLength = static_cast<unsigned>(identifier_.size());
    if (user) *user = user_;
    if (freeUser) *freeUser = freeUser_;
}

int qpiMsgCreate(QPIOBJ** message) {
    return Create(message, __func__, [] { return std::make_unique<CQpiMessage>(); });
}

int qpiMsgCreateEx(QPIOBJ** message, const void* data, int size, const char* identifier, int identifierLength,
                   const void* user, QPIMSGFREE freeUser) {
    return Create(message, __func__, [&] {
        return std::make_unique<CQpiMessage>(data, Count(size), identifier, Count(identifierLength), user, freeUser);
    });
}

int qpiMsgDestroy(QPIOBJ* message) {
    return WithMessage(message, __func__, [](CQpiMessage& m) { TakeOver(m); });
}

int qpiMsgSetData(QPIOBJ* message, const void* data, int size, const char* identifier, int identifierLength,
                  const void* user, QPIMSGFREE freeUser) {
    return WithMessage(message, __func__, [&](CQpiMessage& m) {
        m.SetData(data, Count(size), identifier, Count(identifierLength), user, freeUser);
    });
}

int qpiMsgGetData(QPIOBJ* message, const void** data, unsigned* size, const char** identifier,
                  unsigned* identifierLength, const void** user, QPIMSGFREE* freeUser) {
    return WithMessage(message, __func__,
                       [&](CQpiMessage& m) { m.GetData(data, size, identifier, identifierLength, user, freeUser); });
}

// --------------------------------------------------------------------------------------------- Collections of messages

void CQpiMessageColl::NewMsg(std::unique_ptr<CQpiMessage> message) {
    std::unique_ptr<CQpiMessage>& place = messages_.NewTail();
    place = std::move(message);
    place->SetPart(true);
}

void CQpiMessageColl::Empty() {
    messages_.Empty();
    GotoFirst();
}

void CQpiMessageColl::GotoFirst() {
    position_ = messages_.HeadPos();
    index_ = 0;
}

CQpiMessage* CQpiMessageColl::GetNext() {
    // The list moves position_ to the following node, and index_ rises with it. The collection
    // keeps the message; the caller gets a plain pointer that is good while the message exists.
    CQpiMessage* message = messages_.GetNext(position_).get();
    ++index_;
    return message;
}

std::unique_ptr<CQpiMessage> CQpiMessageColl::Delete(int backward) {
    // Moving the pointer out first saves the message, which would otherwise be destroyed with its
    // node. Without the part mark it is a message of its own again, owned by whoever takes the
    // result.
    std::unique_ptr<CQpiMessage> message = std::move(messages_.GetAtPos(position_));
    message->SetPart(false);
    messages_.DelNode(position_, backward);
    if (!backward) ++index_;
    return message;
}

int qpiMsgCollCreate(QPIOBJ** messages) {
    return Create(messages, __func__, [] { return std::make_unique<CQpiMessageColl>(); });
}

int qpiMsgCollDestroy(QPIOBJ* messages) {
    return WithMessages(messages, __func__, [](CQpiMessageColl& all) { TakeOver(all); });
}

int qpiMsgCollNewMsgFromHandle(QPIOBJ* messages, QPIOBJ* message) {
    return WithMessages(messages, __func__, [&](CQpiMessageColl& all) {
        // TakeOver turns the checked handle into an owning pointer. The object itself does not
        // move, so the caller's handle still names the same message, but the collection now
        // decides when it ends.
        all.NewMsg(TakeOver(Checked<CQpiMessage>(message, QPI_KIND_MESSAGE)));
    });
}

int qpiMsgCollNewMsg(QPIOBJ* messages, const void* data, int size, const char* identifier, int identifierLength,
                     const void* user, QPIMSGFREE freeUser) {
    return WithMessages(messages, __func__, [&](CQpiMessageColl& all) {
        all.NewMsg(data, Count(size), identifier, Count(identifierLength), user, freeUser);
    });
}

int qpiMsgCollGetNextHandle(QPIOBJ* messages, QPIOBJ** message) {
    return WithMessages(messages, __func__, [&](CQpiMessageColl& all) {
        Require(message);
        *message = all.GetNext();
    });
}

int qpiMsgCollGetNext(QPIOBJ* messages, const void** data, unsigned* size, const char** identifier,
                      unsigned* identifierLength, const void** user, QPIMSGFREE* freeUser) {
    return WithMessages(messages, __func__, [&](CQpiMessageColl& all) {
        all.GetNext(data, size, identifier, identifierLength, user, freeUser);
    });
}

int qpiMsgCollDelete(QPIOBJ* messages, int backward, QPIOBJ** message) {
    return WithMessages(messages, __func__, [&](CQpiMessageColl& all) {
        // A null result pointer must be caught before Delete runs: the message would already be
        // out of the collection, and release would leave it with no owner. On success the caller
        // has to destroy it or add it to a collection again.
        Require(message);
        *message = all.Delete(backward).release();
    });
}

int qpiMsgCollEmpty(QPIOBJ* messages) {
    return WithMessages(messages, __func__, [](CQpiMessageColl& all) { all.Empty(); });
}

int qpiMsgCollGotoFirst(QPIOBJ* messages) {
    return WithMessages(messages, __func__, [](CQpiMessageColl& all) { all.GotoFirst(); });
}

int qpiMsgCollIsEnd(QPIOBJ* messages, int* isEnd) {
    return WithMessages(messages, __func__, [&](CQpiMessageColl& all) { Require(isEnd) = all.IsEnd(); });
}

int qpiMsgCollGetIndex(QPIOBJ* messages, int* index) {
    return WithMessages(messages, __func__, [&](CQpiMessageColl& all) { Require(index) = all.GetIndex(); });
}

int qpiMsgCollGetCount(QPIOBJ* messages, int* count) {
    return WithMessages(messages, __func__, [&](CQpiMessageColl& all) { Require(count) = all.GetCount(); });
}
