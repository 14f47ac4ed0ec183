/* Semaphores, threads and lists in C that the library resourcehub offers to plug-ins. New code of the system uses
 * host/threads.h and the standard containers.
 *
 *     rm_list* list = create_atomlist(0);
 *     add_atomlist_tail(list, record);
 *     iterate_atomlist_head(list, PrintAndRemove, stdout);          // a callback that answers -1 removes its node
 *     destroy_atomlist(list);
 *
 * Results are 1 for success and 0 for failure unless said otherwise. A null record, list or node gives 0 or null.
 */
#pragma once

#include <stdint.h>

#include "host/export.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Semaphores. Their end lets every waiter through, as if it had acquired. */

typedef struct rm_semaphore rm_semaphore;

WEFT_EXPORT int32_t new_semaphore(rm_semaphore** semaphore, int32_t maximum, int32_t initial);
WEFT_EXPORT int32_t acquire_semaphore(rm_semaphore* semaphore);
WEFT_EXPORT int32_t acquire_semaphore_timeout(rm_semaphore* semaphore, int32_t seconds);
WEFT_EXPORT int32_t release_semaphore(rm_semaphore* semaphore); /* 0 at its maximum */
WEFT_EXPORT int32_t del_semaphore(rm_semaphore* semaphore);
WEFT_EXPORT int32_t get_semaphore_wait_count(rm_semaphore* semaphore);

/* ---- Threads and processes. */

typedef struct rm_thread rm_thread;

WEFT_EXPORT int32_t new_thread(rm_thread** thread, uint32_t (*start)(void*), void* argument);
WEFT_EXPORT int32_t kill_thread(rm_thread* thread); /* always 0: a thread ends by itself, or what it holds is lost */
WEFT_EXPORT int32_t del_thread(rm_thread* thread);  /* the thread runs on */
WEFT_EXPORT int32_t active_thread(rm_thread* thread);
WEFT_EXPORT int32_t get_thread_id(uint32_t* id);
WEFT_EXPORT int32_t active_thread_id(uint32_t id);
WEFT_EXPORT int32_t equal_thread_id(uint32_t a, uint32_t b);
WEFT_EXPORT int32_t get_process_id(uint32_t* id);
WEFT_EXPORT int32_t active_process_id(uint32_t id);
WEFT_EXPORT int32_t equal_process_id(uint32_t a, uint32_t b);
WEFT_EXPORT int32_t kill_process(void); /* always 0 */

/* One value a thread. */
WEFT_EXPORT int32_t new_TLS(int32_t* index);
WEFT_EXPORT int32_t del_TLS(int32_t index);
WEFT_EXPORT int32_t get_TLS_thread(int32_t index, void** value); /* 0 when it is null */
WEFT_EXPORT int32_t put_TLS_thread(int32_t index, void* value);

/* ---- Counters: the caller's own word. The first two give its new value. */

WEFT_EXPORT int32_t inc_atomic_ctr(int32_t* counter);
WEFT_EXPORT int32_t dec_atomic_ctr(int32_t* counter);
WEFT_EXPORT int32_t get_atomic_ctr(int32_t* counter);
WEFT_EXPORT int32_t* create_atomic_ctr(int32_t* word);
WEFT_EXPORT void destroy_atomic_ctr(int32_t* counter);

/* ---- Lists. */

typedef struct rm_list rm_list;
typedef struct rm_node rm_node;

enum {
    RM_LIST_CIRCULAR = 1,   /* behind the last node comes the first */
    RM_LIST_COPIES_DATA = 2 /* a node keeps a copy of the caller's data, not the pointer */
};
typedef struct rm_list_hooks {
    int32_t (*added)(rm_node* node, rm_list* list); /* another answer than 0 takes the node out again */
    void (*removed)(rm_node* node, rm_list* list);
} rm_list_hooks;
/* 0 go on, -1 remove this node and go on, -2 remove it and stop; any other answer stops the walk, which gives it back.
 */
typedef int32_t (*rm_list_callback)(void* data, void* user);
typedef int32_t (*rm_list_pass_callback)(void* data, void* user, int32_t pass);

WEFT_EXPORT rm_list* create_linklist(int32_t circular);
WEFT_EXPORT rm_list* create_linklist_ex(int32_t flags, int32_t unused, int32_t dataSize, const rm_list_hooks* hooks);
WEFT_EXPORT void destroy_linklist(rm_list* list);
WEFT_EXPORT rm_node* add_linklist_head(rm_list* list, void* data);
WEFT_EXPORT rm_node* add_linklist_tail(rm_list* list, void* data);
WEFT_EXPORT rm_node* add_linklist_before(rm_node* node, void* data);
WEFT_EXPORT rm_node* add_linklist_after(rm_node* node, void* data);
WEFT_EXPORT void remove_linklist(rm_node* node);
WEFT_EXPORT rm_node* get_linklist_head(rm_list* list);
WEFT_EXPORT rm_node* get_linklist_tail(rm_list* list);
WEFT_EXPORT rm_node* get_linklist_after(rm_node* node);
WEFT_EXPORT rm_node* get_linklist_before(rm_node* node);
WEFT_EXPORT void* get_linklist_data(rm_node* node);
WEFT_EXPORT rm_list* get_linklist(rm_node* node);
WEFT_EXPORT void set_linklist_userdata(rm_list* list, void* value);
WEFT_EXPORT void* get_linklist_userdata(rm_list* list);
WEFT_EXPORT void set_linklist_userint(rm_list* list, int32_t value);
WEFT_EXPORT int32_t get_linklist_userint(rm_list* list);
/* A node's id is multiplier x number of adds so far + bias: 1 and 0 when not set. */
WEFT_EXPORT void set_linklist_uniqueid_bias(rm_list* list, uint32_t multiplier, uint32_t bias);
WEFT_EXPORT uint32_t get_linklist_uniqueid(rm_node* node);
WEFT_EXPORT void set_linklist_uniqueid(rm_node* node, uint32_t id);
WEFT_EXPORT rm_node* find_linklist_uniqueid(rm_list* list, uint32_t id);
WEFT_EXPORT int32_t count_linklist_nodes(rm_list* list);
WEFT_EXPORT int32_t linklist_is_empty(rm_list* list); /* 1 for null */

/* Walks; a callback may remove any node. Without a start node 255. */
WEFT_EXPORT int32_t iterate_linklist_head(rm_list* list, rm_list_callback callback, void* user);
WEFT_EXPORT int32_t iterate_linklist_tail(rm_list* list, rm_list_callback callback, void* user);
WEFT_EXPORT int32_t iterate_linklist_after(rm_node* node, rm_list_callback callback, void* user, int32_t includesStart);
WEFT_EXPORT int32_t iterate_linklist_before(rm_node* node, rm_list_callback callback, void* user,
                                            int32_t includesStart);
/* The same so many times; what is to be removed is passed over from then on and goes in the end. */
WEFT_EXPORT int32_t iterate_linklist_head_mp(rm_list* list, rm_list_pass_callback callback, void* user, int32_t passes);
WEFT_EXPORT int32_t iterate_linklist_tail_mp(rm_list* list, rm_list_pass_callback callback, void* user, int32_t passes);
WEFT_EXPORT int32_t iterate_linklist_after_mp(rm_node* node, rm_list_pass_callback callback, void* user,
                                              int32_t includesStart, int32_t passes);
WEFT_EXPORT int32_t iterate_linklist_before_mp(rm_node* node, rm_list_pass_callback callback, void* user,
                                               int32_t includesStart, int32_t passes);

/* Lists with a lock around each of these operations. A callback must not call them for the same list. */
WEFT_EXPORT rm_list* create_atomlist(int32_t flags);
WEFT_EXPORT rm_list* create_atomlist_ex(int32_t flags, int32_t unused, int32_t dataSize, const rm_list_hooks* hooks);
WEFT_EXPORT rm_list* create_atomlist_ext(int32_t flags, int32_t unused, int32_t dataSize, const rm_list_hooks* hooks,
                                         rm_semaphore* lock); /* which the caller deletes */
WEFT_EXPORT void destroy_atomlist(rm_list* list);
WEFT_EXPORT int32_t atomlist_lock(rm_list* list);
WEFT_EXPORT int32_t atomlist_lock_timeout(rm_list* list, int32_t seconds);
WEFT_EXPORT int32_t atomlist_unlock(rm_list* list);
WEFT_EXPORT rm_node* add_atomlist_head(rm_list* list, void* data);
WEFT_EXPORT rm_node* add_atomlist_tail(rm_list* list, void* data);
WEFT_EXPORT rm_node* add_atomlist_before(rm_node* node, void* data);
WEFT_EXPORT rm_node* add_atomlist_after(rm_node* node, void* data);
WEFT_EXPORT void remove_atomlist(rm_node* node);
WEFT_EXPORT int32_t iterate_atomlist_head(rm_list* list, rm_list_callback callback, void* user);
WEFT_EXPORT int32_t iterate_atomlist_tail(rm_list* list, rm_list_callback callback, void* user);

#ifdef __cplusplus
}
#endif
