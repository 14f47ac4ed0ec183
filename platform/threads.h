/* Threads, locks, semaphores and values of one thread, for adapters and other clients in C.
 *
 * Functions of threads and critical sections answer 0 or a system's error number, those of semaphores result codes.
 * Inside the system's own libraries host/threads.h does the same with less.
 */
#pragma once

#include <setjmp.h>
#include <stddef.h>

#include "host/export.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- Semaphores --- */

typedef struct QPISEM QPISEM;

/* QPI_NO_MEMORY unless 0 <= initial <= maximum and maximum > 0. */
WEFT_EXPORT int qpiSemCreate(QPISEM** semaphore, int maximum, int initial);
/* Lets every waiter go on as if it had taken the semaphore, and returns when all have left. */
WEFT_EXPORT int qpiSemDestroy(QPISEM* semaphore);
/* 0 when taken, -1 when the time ran out; without limit for 0 seconds or less. */
WEFT_EXPORT int qpiSemAcquire(QPISEM* semaphore, int seconds);
WEFT_EXPORT int qpiSemRelease(QPISEM* semaphore);
WEFT_EXPORT int qpiSemWaitCount(QPISEM* semaphore, int* count);

/* --- Threads --- */

typedef struct QPITHREAD QPITHREAD;
typedef unsigned (*QPITHREADPROC)(void* argument);

typedef struct QPITHREADATTR {
    void* reserved;
    size_t stackSize; /* 0: the system's own */
} QPITHREADATTR;

enum { QPI_THREAD_SUSPENDED = 1, QPI_THREAD_DETACHED = 2 }; /* flags of qpiThreadCreate */
enum { QPI_THREAD_KEEP = 0x40 };                            /* flag of qpiThreadJoin: the handle stays valid */
enum { QPI_THREAD_ERROR = 31 };                             /* the answer to a handle that is not valid */

/* Attributes and thread may be null. A detached thread has no handle. */
WEFT_EXPORT int qpiThreadCreate(QPITHREADPROC entry, void* argument, int flags, const QPITHREADATTR* attributes,
                                QPITHREAD** thread);
/* 0 or -1; `before` (may be null) gets how many resumes were missing. */
WEFT_EXPORT int qpiThreadSuspend(QPITHREAD* thread, unsigned* before);
WEFT_EXPORT int qpiThreadResume(QPITHREAD* thread, unsigned* before);
/* Waits for the end; exitCode may be null. */
WEFT_EXPORT int qpiThreadJoin(QPITHREAD* thread, int flags, unsigned* exitCode);
WEFT_EXPORT int qpiThreadDetach(QPITHREAD* thread);
WEFT_EXPORT void qpiThreadExit(unsigned exitCode);
/* Tells threads apart; for a thread of qpiThreadCreate it is the handle. */
WEFT_EXPORT QPITHREAD* qpiThreadSelf(void);
WEFT_EXPORT unsigned qpiThreadId(void);
WEFT_EXPORT unsigned qpiProcessId(void);
WEFT_EXPORT void qpiSleep(unsigned milliseconds);

/* --- Critical sections: re-entrant locks in the caller's memory. 0, or -1 for null. --- */

typedef struct QPICRITSECT {
    void* words[8];
} QPICRITSECT;

WEFT_EXPORT int qpiCriticalSectionInitialize(QPICRITSECT* section);
WEFT_EXPORT int qpiCriticalSectionEnter(QPICRITSECT* section);
WEFT_EXPORT int qpiCriticalSectionLeave(QPICRITSECT* section);
WEFT_EXPORT int qpiCriticalSectionDestroy(QPICRITSECT* section);

/* --- One value a thread --- */

typedef struct QPITLS QPITLS;

/* `atThreadEnd` (may be null) gets the value of each ending thread that has one. Null when memory is short. */
WEFT_EXPORT QPITLS* qpiTlsCreate(void (*atThreadEnd)(void* value));
WEFT_EXPORT void qpiTlsDestroy(QPITLS* slot);
/* Non-zero when stored. */
WEFT_EXPORT int qpiTlsSetValue(QPITLS* slot, void* value);
WEFT_EXPORT void* qpiTlsGetValue(QPITLS* slot);

/* --- Once in a process --- */

/* Its memory may hold anything before the first call, except what a control left there that has run. */
typedef struct QPIONCE {
    void* mark;
} QPIONCE;

/* Other threads wait until the routine is done; the thread that runs it gets 0 at once. */
WEFT_EXPORT int qpiThreadOnce(QPIONCE* control, void (*routine)(void));

/* --- Exceptions in C ---
 *
 *     QPICEXFRAME frame;
 *     qpiCExTry(&frame);
 *     if (setjmp(frame.jump) == 0) { ...; longjmp(qpiCExThrow()->jump, code); }
 *     qpiCExCatch(&frame);
 */
typedef struct QPICEXFRAME {
    jmp_buf jump;
    struct QPICEXFRAME* previous;
} QPICEXFRAME;

WEFT_EXPORT int qpiCExTry(QPICEXFRAME* frame);
WEFT_EXPORT int qpiCExCatch(QPICEXFRAME* frame);
/* The innermost frame of this thread, null when there is none. */
WEFT_EXPORT QPICEXFRAME* qpiCExThrow(void);

#ifdef __cplusplus
}

#include <memory>
#include <optional>

#include "host/threads.h"
#include "platform/results.h"

/// One T a thread, made from a prototype when the thread first asks and destroyed when it ends.
template <class T>
class CQpiTls {
  public:
    explicit CQpiTls(T prototype = T()) : prototype_(std::move(prototype)) { _init(); }

    T& GetValue() {
        if (void* value = slot_->Get()) return *static_cast<T*>(value);
        return Store(prototype_, "CQpiTls::GetValue");
    }
    void SetValue(const T& value) { Store(value, "CQpiTls::SetValue"); }

  private:
    void _init() {
        try {
            slot_.emplace([](void* value) { std::default_delete<T>()(static_cast<T*>(value)); });
        } catch (const std::bad_alloc&) {
            throw CQpiException(QPI_THIRD_PARTY_FAILED, "CQpiTls::_init");
        }
    }
    T& Store(const T& value, const char* function) {
        try {
            auto copy = std::make_unique<T>(value);
            void* old = slot_->Get();
            slot_->Set(copy.get());
            std::default_delete<T>()(static_cast<T*>(old));
            return *copy.release();
        } catch (const std::bad_alloc&) {
            throw CQpiException(QPI_NO_MEMORY, function);
        }
    }

    T prototype_;
    std::optional<weft::TlsSlot> slot_;
};

#endif
