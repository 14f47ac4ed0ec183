/* Maps: loading compiled maps and running them.
 *
 *     qpiInitAPI(NULL);
 *     qpiMapLoadFile(&map, "/data/Orders.qmc");
 *     qpiPropertySetInteger(map, QPI_MAP_AUDIT_SWITCH, 0, 1);
 *     qpiMapRun(map);                                           0 even when the run failed; what the map has written
 *                                                               is to be read only when its code is 0:
 *     qpiPropertyGetInteger(map, QPI_ERROR_CODE, 0, &code);     its code, and in QPI_ERROR_MSG its text
 *     qpiMapGetInputCardObject(map, 1, &card);                  in QPI_ERROR_MSG of a card stands what is wrong with
 * it: qpiPropertyGetText(card, QPI_ERROR_MSG, 0, &text, NULL);  "orders.txt line 28: Order, Price is missing"
 *     qpiMapUnload(map);
 *     qpiTermAPI();
 *
 * A warning that fails the run (QPI_MAP_WARNINGS28) has its code as 65536 less the number: 65508 for 28.
 *
 * A compiled map is loaded once; all map objects of the same file share it. One thread at a time uses a map object, but
 * any thread may pause, continue and abort it. Settings are the properties of the map and its cards (property_ids.h).
 */
#pragma once

#include "formats/calls/card_info.h"
#include "formats/calls/debug_session.h"
#include "formats/calls/exec_options.h"
#include "formats/calls/map_environment.h"
#include "host/export.h"
#include "platform/objects.h"

/* Hears of a run: 64 it begins, 16 a burst begins, 1 and 2 an input card begins and is done, 4 and 8 an output card, 32
 * the burst is done, 128 the run is done. The mask of qpiMapRegisterStatusMethod is made of these numbers. `value1` is
 * the burst, from 1, `value2` the card, from 1 in each direction; at a burst's end it is how many cards there are. */
typedef void (*QPIMAPSTATUSPROC)(QPIOBJ* map, int event, int value1, int value2);
/* What a debugger hears of a run. */
enum {
    QPI_DEBUG_VALUE = 1,  /* a rule's object has its value */
    QPI_DEBUG_RULE = 2,   /* a rule is reached */
    QPI_DEBUG_RESULT = 3, /* an expression within a rule has its value */
    QPI_DEBUG_CALL = 4,   /* ... begins */
    QPI_DEBUG_BEGINS = 5  /* before the first rule; only `text` is given */
};
/* `item` is the breakpoint that stops there, from 0, else -1; `name` the map whose rule it is; `level` the number of
 * its output card; `value` and `rule` that of the rule. Values come as text, NONE as the text of its rule from `offset`
 * on; `length` is that of the whole, -1 when there is nothing to show. Otherwise `text` is the compiled code of the
 * rule from the expression on, for CQpiMap::GetStackPos; the two bytes in front of the whole rule are its length. */
typedef void (*QPIMAPDEBUGPROC)(QPIOBJ* map, int kind, int item, int level, int value, int offset, int length, int rule,
                                const char* name, const char* text);

#ifdef __cplusplus
extern "C" {
#endif

/* QPI_MAP_LOAD_FAILED for a file that is not there, may not be read or is no compiled map. */
WEFT_EXPORT int qpiMapLoadFile(QPIOBJ** map, const char* path);
/* `name` is what the image is known by among the loaded maps, `fileName` what messages call it (may be null). It works
 * in the current folder, or where an absolute `fileName` lies. */
WEFT_EXPORT int qpiMapLoadMemory(QPIOBJ** map, const char* name, const char* fileName, const void* image,
                                 unsigned length);
/* From records that the caller holds, which are copied; such an object stands for a run that somebody else drives. What
 * its adapters tell goes to `status`, as (null, text, statusRecord). */
WEFT_EXPORT int qpiMapCreateAllObjects(QPIOBJ** map, const char* name, const EXEOPTS* options, const CARDINFO* cards,
                                       unsigned short cardCount, MessageCallback status, MAPSTATUS* statusRecord);
/* Refused while the map runs. */
WEFT_EXPORT int qpiMapUnload(QPIOBJ* map);

/* The map is loaded again for map objects made from now on; others keep the old one until qpiMapRefresh. */
WEFT_EXPORT int qpiMapReloadFile(const char* path);
WEFT_EXPORT int qpiMapReloadMemory(const char* name, const char* fileName, const void* image, unsigned length);
/* The settings are then those of the compiled map. Refused while the map runs. */
WEFT_EXPORT int qpiMapRefresh(QPIOBJ* map);

WEFT_EXPORT int qpiMapRun(QPIOBJ* map);
WEFT_EXPORT int qpiMapPause(QPIOBJ* map);
WEFT_EXPORT int qpiMapContinue(QPIOBJ* map);
WEFT_EXPORT int qpiMapAbort(QPIOBJ* map);
/* To be called at the end of a thread that ran maps. */
WEFT_EXPORT int qpiMapThreadDone(void);

/* Cards count from 1 in each direction. The ...Number functions are the same as ...Count. */
WEFT_EXPORT int qpiMapGetInputCardObject(QPIOBJ* map, int number, QPIOBJ** card);
WEFT_EXPORT int qpiMapGetOutputCardObject(QPIOBJ* map, int number, QPIOBJ** card);
WEFT_EXPORT int qpiMapGetInputCardCount(QPIOBJ* map, int* count);
WEFT_EXPORT int qpiMapGetOutputCardCount(QPIOBJ* map, int* count);
WEFT_EXPORT int qpiMapGetInputCardNumber(QPIOBJ* map, int* count);
WEFT_EXPORT int qpiMapGetOutputCardNumber(QPIOBJ* map, int* count);
/* `charset` is a code of formats/charsets.h. */
WEFT_EXPORT int qpiMapSetCardCharset(QPIOBJ* map, int card, int charset);
/* Cards that the compiled map does not have, for adapter calls of rules. The record stays the caller's and must outlive
 * the card. `card` may be null. */
WEFT_EXPORT int qpiMapAttachCard(QPIOBJ* map, QPIOBJ** card, CARDINFO* record);
WEFT_EXPORT int qpiMapDetachCard(QPIOBJ* map, QPIOBJ* card);
WEFT_EXPORT int qpiMapDetachAllCards(QPIOBJ* map);

WEFT_EXPORT int qpiMapGetMapOptions(QPIOBJ* map, EXEOPTS* options);
WEFT_EXPORT int qpiUpdateMapOptions(QPIOBJ* map, const EXEOPTS* options);
/* As many records as the map has cards. */
WEFT_EXPORT int qpiMapUpdateCardInfos(QPIOBJ* map, const CARDINFO* cards);

/* The audit log of the last run, when the map keeps it in memory (QPI_MAP_AUDIT_LOCATION). */
WEFT_EXPORT int qpiMapGetAuditDataLen(QPIOBJ* map, unsigned* length);
WEFT_EXPORT int qpiMapGetAuditData(QPIOBJ* map, unsigned char** buffer);

/* --- For whoever drives the run --- */

WEFT_EXPORT int qpiMapRegisterStatusMethod(QPIOBJ* map, QPIMAPSTATUSPROC procedure, int mask);
/* Waits while the map is paused. QPI_MAP_RUN_FAILED when it is to stop. */
WEFT_EXPORT int qpiMapReportEvent(QPIOBJ* map, int event, int value1, int value2);
/* *goesOn (may be null) is what the caller of the run answered, 1 when nobody is asked. */
WEFT_EXPORT int qpiMapReportStatus(QPIOBJ* map, const char* text, int* goesOn);
/* Waits while the map is paused; 1 to go on, 0 to stop. */
WEFT_EXPORT int qpiMapStatusProcedure(QPIOBJ* map);
/* 1 once qpiMapAbort was called, until the next run. Never waits. */
WEFT_EXPORT int qpiMapIsAborted(QPIOBJ* map);

#ifdef __cplusplus
}

#include <atomic>
#include <deque>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/cards.h"

namespace weft {
class Event;
}

class WEFT_EXPORT CQpiMap : public CQpiObject {
  public:
    /// Null makes a map without cards that nothing can run, for a card that stands alone.
    explicit CQpiMap(const char* path);
    CQpiMap(const char* name, const char* fileName, const void* image, unsigned length);
    CQpiMap(const char* name, const EXEOPTS* options, const CARDINFO* cards, unsigned short cardCount,
            MessageCallback status, MAPSTATUS* statusRecord);
    ~CQpiMap() override;

    int IntegerMapper(int id, int write, int value) override;
    void TextMapper(int id, int write, CQpiString<char>& store, const char* text) override;
    int CountCards(bool isInput) override;
    CQpiObject& CardBelow(bool isInput, int number) override;

    void Run();
    void Debug();
    void Pause();
    void Continue();
    void Abort();
    void Refresh();
    static void Reload(const char* path);
    static void Reload(const char* name, const char* fileName, const void* image, unsigned length);

    int StatusProcedure();
    bool IsAborted() const { return isAborted_; }
    void ReportEventA(int event, int value1, int value2);
    int ReportStatus(const char* text);
    void RegisterStatusMethod(QPIMAPSTATUSPROC procedure, int mask);

    CQpiCard* GetInputCardObject(int number);
    CQpiCard* GetOutputCardObject(int number);
    int GetInputCardCount() const { return inputCount_; }
    int GetOutputCardCount() const { return static_cast<int>(decks_.back().cards.size()) - inputCount_; }
    void SetCardCharset(int card, int charset);
    CQpiCard* AttachCard(CARDINFO* record);
    void DetachCard(CQpiCard* card);
    void DetachAllCards();

    EXEOPTS* GetMapOptions() { return &options_; }
    void UpdateMapOptions(const EXEOPTS* options) { options_ = *options; }
    void UpdateCardInfos(const CARDINFO* cards);
    unsigned GetAuditDataLen() const;
    void GetAuditData(unsigned char* buffer) const;
    /// Null when the map cannot be paused.
    const std::shared_ptr<weft::Event>& GetEventHandle() const { return event_; }

    // Debugging. Breakpoints hold for the next debugged run.

    void RegisterDebugMethod(QPIMAPDEBUGPROC procedure) { debugger_ = procedure; }
    void InitDebugCallBacks();
    void DeleteDebugCallBacks();
    /// For runs that others start, between these two.
    DebugSession& Session();
    /// DEBUG_MODE_ABORT also aborts the run.
    void setDebugMode(int mode);
    /// Where the rule of an object stands is told by the compiler's list of rules ("<map>.qdg"). The first number means
    /// nothing; the others are the fields of a BreakpointRecord from nOutputCard on. What does not fit into the table
    /// is left out.
    void AddBreakPoint(const char* map, int unused, int outputCard, int item, int reserved, int rule, int countHits,
                       int hitCount, int hits);
    void RemoveAllBreakPoints();
    /// Where the text of a rule begins that is shown in pieces.
    void SetDebugOffSet(int offset) { debugOffset_ = offset; }
    int GetDebugOffSet() const { return debugOffset_; }
    int IsStackInitialized() const { return isStackInitialized_; }
    void SetInitializeStack(int isInitialized) { isStackInitialized_ = isInitialized; }
    /// The client's own block, which stays where it is.
    void SetStackInfo(int length, unsigned char* data) {
        stackLength_ = length;
        stack_ = data;
    }
    unsigned char* GetStack() const { return stack_; }
    int GetStackLen() const { return stackLength_; }
    /// The place, from 1, of a rule's entry among those where a run can stop.
    static int GetStackPos(const unsigned char* end, const unsigned char* start);
    /// The opcode of the entry, -1 when no run can stop there.
    static int ObjectIsBreakable(const unsigned char* entry);

  private:
    struct Loaded;
    struct Audit;
    /// Records of cards, and the objects that are bound to them.
    struct Deck {
        std::vector<CARDINFO> records;
        std::deque<CQpiCard> cards;
    };

    CQpiMap();
    void BindOptions();
    void UseSettings(const EXEOPTS& options, const CARDINFO* cards, size_t count);
    void Perform(DebugSession* session);
    CQpiCard* CardAt(int number, int first, int count, const char* function);

    template <class Tell>
    int TellDebugger(InstanceContext* instance, Tell tell);
    int TellValue(int kind, int item, uint16_t value, InstanceContext* instance);
    int TellRule(int item, int rule, InstanceContext* instance);
    int TellCall(int item, InstanceContext* instance);

    std::string name_;
    std::unique_ptr<Loaded> loaded_;  ///< outlives the cards, whose records point into it
    EXEOPTS options_{};
    std::list<Deck> decks_;  ///< the last one counts; callers may still hold cards that a refresh replaced
    int inputCount_ = 0;
    std::mutex attachedLock_;
    std::list<CQpiCard> attached_;
    std::unique_ptr<Audit> audit_;

    std::shared_ptr<weft::Event> event_;  ///< the map waits while it is reset
    std::atomic<bool> isAborted_ = false;
    std::atomic<int> runs_ = 0;  ///< under way; they use what a refresh replaces
    QPIMAPSTATUSPROC statusProcedure_ = nullptr;
    int statusMask_ = 0;
    MessageCallback statusText_ = nullptr;
    MAPSTATUS* statusRecord_ = nullptr;  ///< the caller's, handed to statusText_

    QPIMAPDEBUGPROC debugger_ = nullptr;
    std::unique_ptr<DebugSession> session_;
    int debugOffset_ = 0;
    int isStackInitialized_ = 0;
    unsigned char* stack_ = nullptr;
    int stackLength_ = 0;
};

/// Called with 1 before and 0 after every run; what it throws ends the run.
WEFT_EXPORT void QpiSetMapEventJavaCallback(void (*callback)(CQpiMap* map, int begins));
/// Called first when a map with a peer in Java goes.
WEFT_EXPORT void QpiSetJavaObjectPrepareDestroy(void (*callback)(CQpiBase* object));
/// What qpiMapThreadDone calls.
WEFT_EXPORT void QpiSetMapThreadDoneCallback(int (*callback)());

#endif
