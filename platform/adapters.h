/* Adapters and connections: what an adapter plug-in offers, and the objects through which the system uses it.
 *
 * A plug-in is a library that exports one QPI_ADAPTER_CONFIG under the name <adapter>_config. It makes an adapter
 * object for each card and, where it needs them, connection objects that adapters share. examples/c/queue.c is a whole
 * one; its heart:
 *
 *     static QPI_ADAPTER_VTABLE operations = {.size = QPI_ADAPTER_VTABLE_LAYOUT, .Get = Get, .Put = Put};
 *     static int CreateAdapter(QPIOBJ** adapter, QPIOBJ* card) { return qpiAdapterCreate(adapter, card, &operations); }
 *
 *     cc -shared -fPIC -I/opt/weftmaker/include/weftmaker queue.c -o libqueueadapter.so \
 *         -L/opt/weftmaker/lib/weftmaker/bin -lplatformapi
 *
 * in C, or as classes derived from CQpiAdapter and CQpiConnection. Get fills the adapter's output stream, Put sends its
 * input stream (streams.h). Operations answer 0 or more for success, a negative code of results.h for failure.
 * One that has done its work, but not all of it, answers 0 or more and leaves a warning on the adapter object,
 * qpiObjectSetError(adapter, 1, "2 of 5 files were not read"): people are told, and the card fails where it says so.
 *
 * adapters.ini of the home folder (VRX_HOME, else where the system is installed) makes it known, under a number from
 * 150 to 254 that is nobody else's. Cards and rules use it by its name. The record of this one is queueadapter_config:
 *
 *     [160]
 *     Name=QUEUE
 *     Library=/opt/queue/libqueueadapter.so
 *
 * ValidateProperties reads the command, QPI_ADAPT_COMMAND_LINE. -qty and -lsn are not in it then, but later. A word
 * with a value of a rule that is more than letters and digits stands in double quotes, with those inside doubled.
 *
 * A source of messages has Listener = 1. Get writes at most QPI_ADAPT_QUANTITY of them (0: all) to the output stream
 * and sets QPI_ADAPT_NUM_MESSAGES to how many; it may wait for them up to QPI_ADAPT_LISTEN_TIME seconds, and is called
 * again while the card wants more. For maps that messages start, Listen fetches them. It returns when some have come,
 * when that time is over, or when OnNotify gets the code 6, and has appended all that it took to the adapter's
 * collection:
 *
 *     qpiPropertyGetObject(adapter, QPI_ADAPT_MESSAGES, 0, &messages);
 *     qpiMsgCollNewMsg(messages, data, size, "", 0, NULL, NULL);
 *
 * The map's run has an adapter of its own, whose Get finds them in that collection, and takes those from its position
 * on with qpiMsgCollGetNext (messages.h), before it asks anybody else. CombinedListen does the same as Listen for
 * several cards. tests/resourcehub/plugins has one with connections.
 */
#pragma once

#include "host/export.h"
#include "platform/objects.h"
#include "platform/streams.h"

/* The first word of a record tells its form, not its bytes. */
enum { QPI_ADAPTER_CONFIG_LAYOUT = 124, QPI_ADAPTER_VTABLE_LAYOUT = 48, QPI_CONNECTION_VTABLE_LAYOUT = 12 };

enum { QPI_NO_TRANSACTIONS = 26, QPI_TRANSACTIONS = 27 };

typedef struct QPI_ADAPTER_CONFIG {
    unsigned size; /* QPI_ADAPTER_CONFIG_LAYOUT */
    int (*InitializeLibrary)(void);
    int (*DestroyLibrary)(void);
    int (*CreateAdapterInstance)(QPIOBJ** adapter, QPIOBJ* card); /* null: an adapter of the older style */
    int (*DestroyAdapterInstance)(QPIOBJ* adapter);
    int (*CreateConnectionInstance)(QPIOBJ** connection); /* null: the adapter needs no connections */
    int (*DestroyConnectionInstance)(QPIOBJ* connection);
    /* Listens for all adapters of the collection at once. The resource manager replaces null by a function of its own,
     * so the record must be writable. */
    int (*CombinedListen)(QPIOBJ* adapters, QPIOBJ* connection);
    const char* CommandMask; /* template of the command line, for example "-url %"; may be null */
    int TransMode;           /* QPI_TRANSACTIONS or QPI_NO_TRANSACTIONS; 25 is another word for the first */
    int BurstType;           /* 28 or 29; nothing depends on it */
    int Listener;            /* 1: it can listen for events */
    int ListenerBlocks;
    int ListenerTrans; /* a transaction is begun before a listening connection is used */
    int Retries;
    /* What cards may choose when the adapter is their source. Scopes: 1 map, 2 burst, 4 card. The others as OnSuccess
     * and OnFailure of an adapter; bits of all that are allowed, then what holds without a choice. */
    int SourceManage;
    int SourceWarnings;
    int SourceScopes;
    int SourceOnSuccess;
    int SourceOnFailure;
    int DefSourceScope;
    int DefSourceOnSuccess;
    int DefSourceOnFailure;
    int TargetManage; /* the same for a target */
    int TargetWarnings;
    int TargetScopes;
    int TargetOnSuccess;
    int TargetOnFailure;
    int DefTargetScope;
    int DefTargetOnSuccess;
    int DefTargetOnFailure;
} QPI_ADAPTER_CONFIG;

/* The operations of an adapter. The record must outlive every adapter made with it. Calling a null entry gives
 * QPI_ILLEGAL_CALL. */
typedef struct QPI_ADAPTER_VTABLE {
    unsigned size; /* QPI_ADAPTER_VTABLE_LAYOUT */
    /* 1 when both watch the same source of events, or use the same resource. */
    int (*CompareWatches)(QPIOBJ* adapter, QPIOBJ* other, int* same);
    int (*CompareResources)(QPIOBJ* adapter, QPIOBJ* other, int* same);
    int (*Get)(QPIOBJ* adapter, QPIOBJ* connection);
    int (*Put)(QPIOBJ* adapter, QPIOBJ* connection);
    /* Comes for each card, and each call of a rule, that begins to use the connection: several times before the first
     * end when they share it. */
    int (*BeginTransaction)(QPIOBJ* adapter, QPIOBJ* connection);
    int (*EndTransaction)(QPIOBJ* adapter, QPIOBJ* connection, int action); /* 0 commits, 1 rolls back */
    int (*Listen)(QPIOBJ* adapter, QPIOBJ* connection);
    int (*ValidateProperties)(QPIOBJ* adapter);
    /* QPI_CONNECTION_FAILED tells of a dead connection and is no error. */
    int (*ValidateConnection)(QPIOBJ* adapter, QPIOBJ* connection);
    /* 1 when the adapter can use the connection, too; -1 when it only leads to the same server. With
     * QPI_CONNECTION_FAILED nobody can use it any more, and it is closed. */
    int (*CompareConnection)(QPIOBJ* adapter, QPIOBJ* connection, int* usable);
    int (*OnNotify)(QPIOBJ* adapter, int code, int value, QPIOBJ* object);
} QPI_ADAPTER_VTABLE;

typedef struct QPI_CONNECTION_VTABLE {
    unsigned size; /* QPI_CONNECTION_VTABLE_LAYOUT */
    int (*Connect)(QPIOBJ* connection, QPIOBJ* adapter);
    int (*Disconnect)(QPIOBJ* connection);
} QPI_CONNECTION_VTABLE;

#ifdef __cplusplus
extern "C" {
#endif

/* Both are destroyed with qpiObjectDestroy. */
WEFT_EXPORT int qpiAdapterCreate(QPIOBJ** adapter, QPIOBJ* card, const QPI_ADAPTER_VTABLE* operations);
WEFT_EXPORT int qpiConnectionCreate(QPIOBJ** connection, const QPI_CONNECTION_VTABLE* operations);

WEFT_EXPORT int qpiAdaptCompareWatches(QPIOBJ* adapter, QPIOBJ* other, int* same);
WEFT_EXPORT int qpiAdaptCompareResources(QPIOBJ* adapter, QPIOBJ* other, int* same);
WEFT_EXPORT int qpiAdaptGet(QPIOBJ* adapter, QPIOBJ* connection);
WEFT_EXPORT int qpiAdaptPut(QPIOBJ* adapter, QPIOBJ* connection);
WEFT_EXPORT int qpiAdaptBeginTransaction(QPIOBJ* adapter, QPIOBJ* connection);
WEFT_EXPORT int qpiAdaptEndTransaction(QPIOBJ* adapter, QPIOBJ* connection, int action);
WEFT_EXPORT int qpiAdaptListen(QPIOBJ* adapter, QPIOBJ* connection);
WEFT_EXPORT int qpiAdaptValidateProperties(QPIOBJ* adapter);
WEFT_EXPORT int qpiAdaptValidateConnection(QPIOBJ* adapter, QPIOBJ* connection);
WEFT_EXPORT int qpiAdaptCompareConnection(QPIOBJ* adapter, QPIOBJ* connection, int* usable);
WEFT_EXPORT int qpiConnectionConnect(QPIOBJ* connection, QPIOBJ* adapter);
WEFT_EXPORT int qpiConnectionDisconnect(QPIOBJ* connection);

/* QPI_NO_PARENT once the card is gone. */
WEFT_EXPORT int qpiAdaptGetCardObject(QPIOBJ* adapter, QPIOBJ** card);
WEFT_EXPORT int qpiAdaptGetInputStreamObject(QPIOBJ* adapter, QPIOBJ** stream);
WEFT_EXPORT int qpiAdaptGetOutputStreamObject(QPIOBJ* adapter, QPIOBJ** stream);
WEFT_EXPORT int qpiAdaptSetExternalDataHandler(QPIOBJ* adapter, void* handler);
WEFT_EXPORT int qpiAdaptGetExternalDataHandler(QPIOBJ* adapter, void** handler);
/* Objects that hold the data in place of the streams. */
WEFT_EXPORT int qpiAdaptCanSetInputDataObject(QPIOBJ* adapter, int* can);
WEFT_EXPORT int qpiAdaptGetInputDataObject(QPIOBJ* adapter, void** object);
WEFT_EXPORT int qpiAdaptSetInputDataObject(QPIOBJ* adapter, void* object);
WEFT_EXPORT int qpiAdaptCanGetOutputDataObject(QPIOBJ* adapter, int* can);
WEFT_EXPORT int qpiAdaptGetOutputDataObject(QPIOBJ* adapter, void** object);
WEFT_EXPORT int qpiAdaptSetOutputDataObject(QPIOBJ* adapter, void* object);

#ifdef __cplusplus
}

#include "formats/calls/card_info.h"

class CQpiCard;
class CQpiConnection;

/// The adapter of one card. Its settings are those of the card's record.
class WEFT_EXPORT CQpiAdapter : public CQpiObject {
  public:
    explicit CQpiAdapter(CQpiCard& card);

    int IntegerMapper(int id, int write, int value) override;

    virtual int CompareWatches(const CQpiAdapter& other) const = 0;
    virtual int CompareResources(const CQpiAdapter& other) const = 0;
    virtual int Get(CQpiConnection& connection) = 0;
    virtual void Put(CQpiConnection& connection) = 0;
    virtual void BeginTransaction(CQpiConnection& connection) = 0;
    virtual void EndTransaction(CQpiConnection& connection, int action) = 0;
    virtual int Listen(CQpiConnection& connection) = 0;
    virtual void ValidateProperties() = 0;
    virtual int ValidateConnection(const CQpiConnection& connection) = 0;
    virtual int CompareConnection(const CQpiConnection& connection) const = 0;

    CQpiCard* GetCard() const;
    /// The card goes, but the adapter is still in use: from now on its settings are its own.
    void Detach();

    CQpiStream& GetInputStream() { return inputStream_; }
    CQpiStream& GetOutputStream() { return outputStream_; }

    const void* GetExtDataHandler() const { return Property(QPI_ADAPT_HANDLER).GetPtr(); }
    void SetExtDataHandler(const void* handler) { Property(QPI_ADAPT_HANDLER) = handler; }
    const void* GetExtDataHandlerInstance() const { return GetExtDataHandler(); }
    void SetExtDataHandlerInstance(const void* context, const void* instance);

    int CanSetInputDataObject() const { return canSetInput_; }
    void* GetInputDataObject() const { return inputObject_; }
    void SetInputDataObject(void* object) { inputObject_ = object; }
    int CanGetOutputDataObject() const { return canGetOutput_; }
    void* GetOutputDataObject() const { return outputObject_; }
    void SetOutputDataObject(void* object) { outputObject_ = object; }

  protected:
    int canSetInput_ = 0, canGetOutput_ = 0;
    void *inputObject_ = nullptr, *outputObject_ = nullptr;

  private:
    void Bind(CARDINFO& record);

    CARDINFO* record_ = nullptr;
    std::unique_ptr<CARDINFO> own_;  ///< the record after Detach
    CQpiStream inputStream_, outputStream_;
};

/// A link to what an adapter reads or writes, kept between calls and shared by adapters.
class WEFT_EXPORT CQpiConnection : public CQpiObject {
  public:
    CQpiConnection();
    virtual void Connect(const CQpiAdapter& adapter) = 0;
    virtual void Disconnect() = 0;
};

#endif
