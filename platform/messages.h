/* What listening adapters report: messages, in collections; and collections of adapters that listen together.
 *
 *     for (qpiMsgCollGotoFirst(messages); qpiMsgCollIsEnd(messages, &isEnd) == 0 && !isEnd;) {
 *         qpiMsgCollGetNext(messages, &data, &size, NULL, NULL, NULL, NULL);
 *         ...
 *     }
 *
 * A message holds copies of its data and its identifier, and a pointer of its maker's with a function that frees what
 * lies there when the message goes. A collection owns its messages, but not its adapters. Going on at the end gives
 * QPI_NULL_ARGUMENT. What is appended while the position is at the end is seen after the next GotoFirst.
 */
#pragma once

#include "host/export.h"
#include "platform/objects.h"

typedef void (*QPIMSGFREE)(const void* user);

#ifdef __cplusplus
extern "C" {
#endif

WEFT_EXPORT int qpiAdaptCollCreate(QPIOBJ** adapters);
WEFT_EXPORT int qpiAdaptCollDestroy(QPIOBJ* adapters);
WEFT_EXPORT int qpiAdaptCollAddAdapt(QPIOBJ* adapters, QPIOBJ* adapter);
WEFT_EXPORT int qpiAdaptCollEmpty(QPIOBJ* adapters);
WEFT_EXPORT int qpiAdaptCollGotoFirst(QPIOBJ* adapters);
WEFT_EXPORT int qpiAdaptCollGetNext(QPIOBJ* adapters, QPIOBJ** adapter);
WEFT_EXPORT int qpiAdaptCollIsEnd(QPIOBJ* adapters, int* isEnd);
WEFT_EXPORT int qpiAdaptCollGetCount(QPIOBJ* adapters, int* count);

WEFT_EXPORT int qpiMsgCreate(QPIOBJ** message);
WEFT_EXPORT int qpiMsgCreateEx(QPIOBJ** message, const void* data, int size, const char* identifier,
                               int identifierLength, const void* user, QPIMSGFREE freeUser);
WEFT_EXPORT int qpiMsgDestroy(QPIOBJ* message);
/* The old user pointer is forgotten, not freed. */
WEFT_EXPORT int qpiMsgSetData(QPIOBJ* message, const void* data, int size, const char* identifier, int identifierLength,
                              const void* user, QPIMSGFREE freeUser);
/* Each pointer but the first may be null. What is handed out stays the message's. */
WEFT_EXPORT int qpiMsgGetData(QPIOBJ* message, const void** data, unsigned* size, const char** identifier,
                              unsigned* identifierLength, const void** user, QPIMSGFREE* freeUser);

WEFT_EXPORT int qpiMsgCollCreate(QPIOBJ** messages);
WEFT_EXPORT int qpiMsgCollDestroy(QPIOBJ* messages);
/* The collection owns the message from now on. */
WEFT_EXPORT int qpiMsgCollNewMsgFromHandle(QPIOBJ* messages, QPIOBJ* message);
WEFT_EXPORT int qpiMsgCollNewMsg(QPIOBJ* messages, const void* data, int size, const char* identifier,
                                 int identifierLength, const void* user, QPIMSGFREE freeUser);
WEFT_EXPORT int qpiMsgCollGetNextHandle(QPIOBJ* messages, QPIOBJ** message);
WEFT_EXPORT int qpiMsgCollGetNext(QPIOBJ* messages, const void** data, unsigned* size, const char** identifier,
                                  unsigned* identifierLength, const void** user, QPIMSGFREE* freeUser);
/* Takes the message at the position out and gives it to the caller. The position moves to the one before when
 * `backward`, else to the next. */
WEFT_EXPORT int qpiMsgCollDelete(QPIOBJ* messages, int backward, QPIOBJ** message);
WEFT_EXPORT int qpiMsgCollEmpty(QPIOBJ* messages);
WEFT_EXPORT int qpiMsgCollGotoFirst(QPIOBJ* messages);
WEFT_EXPORT int qpiMsgCollIsEnd(QPIOBJ* messages, int* isEnd);
/* How many messages have passed since the last GotoFirst. */
WEFT_EXPORT int qpiMsgCollGetIndex(QPIOBJ* messages, int* index);
WEFT_EXPORT int qpiMsgCollGetCount(QPIOBJ* messages, int* count);

#ifdef __cplusplus
}

#include <memory>
#include <string>

#include "platform/lists.h"

class CQpiAdapter;

class WEFT_EXPORT CQpiAdaptColl : public CQpiBase {
  public:
    CQpiAdaptColl() : CQpiBase(QPI_KIND_ADAPTER_COLLECTION) {}

    void AddAdapt(CQpiAdapter& adapter) { adapters_.NewTail() = &adapter; }
    void Empty();
    void GotoFirst() { position_ = adapters_.HeadPos(); }
    CQpiAdapter* GetNext() { return adapters_.GetNext(position_); }
    int IsEnd() const { return !position_; }
    int GetCount() const { return adapters_.GetCount(); }

  private:
    CQpiList<CQpiAdapter*> adapters_;
    QPIPOS position_ = nullptr;
};

class WEFT_EXPORT CQpiMessage : public CQpiBase {
  public:
    CQpiMessage() : CQpiBase(QPI_KIND_MESSAGE) {}
    CQpiMessage(const void* data, unsigned size, const char* identifier, unsigned identifierLength, const void* user,
                QPIMSGFREE freeUser);
    ~CQpiMessage() override;

    void SetData(const void* data, unsigned size, const char* identifier, unsigned identifierLength, const void* user,
                 QPIMSGFREE freeUser);
    void GetData(const void** data, unsigned* size, const char** identifier, unsigned* identifierLength,
                 const void** user, QPIMSGFREE* freeUser) const;

  private:
    std::string data_, identifier_;
    const void* user_ = nullptr;
    QPIMSGFREE freeUser_ = nullptr;
};

class WEFT_EXPORT CQpiMessageColl : public CQpiBase {
  public:
    CQpiMessageColl() : CQpiBase(QPI_KIND_MESSAGE_COLLECTION) {}

    void NewMsg(std::unique_ptr<CQpiMessage> message);
    void NewMsg(const void* data, unsigned size, const char* identifier, unsigned identifierLength, const void* user,
                QPIMSGFREE freeUser) {
        NewMsg(std::make_unique<CQpiMessage>(data, size, identifier, identifierLength, user, freeUser));
    }
    void Empty();
    void GotoFirst();
    CQpiMessage* GetNext();
    void GetNext(const void** data, unsigned* size, const char** identifier, unsigned* identifierLength,
                 const void** user, QPIMSGFREE* freeUser) {
        GetNext()->GetData(data, size, identifier, identifierLength, user, freeUser);
    }
    std::unique_ptr<CQpiMessage> Delete(int backward);
    int IsEnd() const { return !position_; }
    int GetIndex() const { return index_; }
    int GetCount() const { return messages_.GetCount(); }

  private:
    CQpiList<std::unique_ptr<CQpiMessage>> messages_;
    QPIPOS position_ = nullptr;
    int index_ = 0;
};

#endif
