// Lists of resources/primitives.h.

#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "resources/primitives.h"

// A node starts as a ring of one, linked to itself. A list is such a ring closed by its own `ends`
// node, so linking and unlinking need no case for null neighbours.
struct rm_node {
    rm_list* list = nullptr;
    rm_node *next = this, *previous = this;
    void* data = nullptr;
    uint32_t id = 0;
    // Set by IteratePasses for nodes to be removed once its passes are over.
    bool isMarked = false;
    // Owns the bytes that `data` points to in a list that copies; otherwise it is null and the
    // data stays the caller's.
    std::unique_ptr<char[]> copy;
};

namespace {

using Link = rm_node* rm_node::*;

/// A walk under way. Whoever removes a node moves the walks that stand before it.
struct Walk {
    // `next` is the node to visit next, null when none is left; `end` is the node at which a
    // circular walk has come round.
    rm_node *next, *end;
    Link direction;
    // The walk that was under way on the same list when this one began, from within a callback for
    // instance. Together they form a stack headed by the list's `walks`.
    Walk* outer;
    bool isBegun = false;  ///< else it stands at its end, which is also its beginning
};

}  // namespace

// Plain and locked lists share this type; they differ only in `lock`. The `ends` node is not
// counted and is not handed out by the lookups.
struct rm_list {
    rm_node ends;  ///< before the first node and behind the last one
    int32_t flags = 0;
    size_t dataSize = 0;
    rm_list_hooks hooks = {};
    void* userData = nullptr;
    int32_t userInt = 0;
    // The number of adds so far and the two factors from which Insert makes the next id.
    uint32_t adds = 0, multiplier = 1, bias = 0;
    int32_t count = 0;
    Walk* walks = nullptr;
    rm_semaphore* lock = nullptr;  ///< null for plain lists
    // True only for a lock made by create_atomlist_ex, which destroy_atomlist then deletes.
    bool ownsLock = false;
};

namespace {

// The answer of a walk that was given no node to start from, as distinct from 0 for one that ran
// through.
constexpr int32_t kNoStart = 255;
// Answers of a callback besides 0, which goes on. Other values stop the walk and become its
// result, as kRemoveAndStop does too.
constexpr int32_t kRemove = -1, kRemoveAndStop = -2;

// Links a new node in front of `before`; passing the `ends` node appends at the tail. Null when
// memory runs out or the hook refuses the node.
rm_node* Insert(rm_list* list, rm_node* before, void* data) {
    std::unique_ptr<rm_node> node(new (std::nothrow) rm_node);
    if (!node) return nullptr;
    node->list = list;
    node->data = data;
    // With a data size of 0 the pointer itself is kept, even if the flag is set.
    if (list->flags & RM_LIST_COPIES_DATA && list->dataSize) {
        node->copy.reset(new (std::nothrow) char[list->dataSize]());
        // Nothing is linked yet, so the unique_ptr can drop the node without touching the list.
        if (!node->copy) return nullptr;
        // Null data leaves the copy filled with zeros.
        if (data) std::memcpy(node->copy.get(), data, list->dataSize);
        node->data = node->copy.get();
    }
    node->id = list->multiplier * ++list->adds + list->bias;
    node->next = before;
    node->previous = before->previous;
    // The old predecessor must be linked before the next line overwrites the only way to it.
    before->previous->next = node.get();
    before->previous = node.get();
    ++list->count;
    rm_node* added = node.release();
    // The hook sees the node already linked and counted. If it answers other than 0, the node
    // leaves through remove_linklist, so the removal hook hears of it too.
    if (!list->hooks.added || list->hooks.added(added, list) == 0) return added;
    remove_linklist(added);
    return nullptr;
}

/// The neighbour, or null past the end of a list that has one.
rm_node* Neighbour(rm_node* node, Link direction) {
    rm_node* next = node->*direction;
    // Steps over the `ends` node: in a circular list a, b, c the node after c is a. A lone node
    // there is its own neighbour.
    if (next == &node->list->ends && node->list->flags & RM_LIST_CIRCULAR) next = next->*direction;
    return next == &node->list->ends ? nullptr : next;
}

/// Calls back for each node from this one on; `visit` answers as a callback does.
template <class Visit>
int32_t Iterate(rm_node* start, Link direction, bool includesStart, Visit visit) {
    if (!start) return kNoStart;
    // Kept because the callback may remove the start node, which deletes it.
    rm_list* list = start->list;
    // Without the start a circular walk still ends there.
    rm_node* first = includesStart ? start : Neighbour(start, direction);
    // A lone node in a circular list is its own neighbour; with the start left out, nothing
    // remains to visit.
    if (first == start && !includesStart) return 0;
    // The walk ends where it started. In a circular a, b, c from a it visits a, b, c, or just b, c
    // without the start. `isBegun` lets the first round pass although next and end are both a.
    Walk walk = {first, start, direction, list->walks};
    // Makes the walk known to remove_linklist, which corrects it when a node it stands before is
    // deleted.
    list->walks = &walk;
    int32_t result = 0;
    while (walk.next && (!walk.isBegun || walk.next != walk.end)) {
        walk.isBegun = true;
        // The walk moves on before the visit, since the node may no longer exist afterwards.
        rm_node* node = std::exchange(walk.next, Neighbour(walk.next, direction));
        const int32_t answer = visit(node);
        if (answer == kRemove || answer == kRemoveAndStop) remove_linklist(node);
        if (answer == 0 || answer == kRemove) continue;
        result = answer;
        break;
    }
    list->walks = walk.outer;
    return result;
}

// Offers the nodes to the callback once per pass, numbering passes from 0. Removals wait until the
// passes are over: a node marked in pass 0 is skipped in pass 1 but stays linked.
int32_t IteratePasses(rm_node* start, Link direction, bool includesStart, rm_list_pass_callback callback, void* user,
                      int32_t passes) {
    if (!start) return kNoStart;
    rm_list* list = start->list;
    int32_t result = 0;
    for (int32_t pass = 0; pass < passes && result == 0; ++pass) {
        Iterate(start, direction, includesStart, [&](rm_node* node) {
            const int32_t answer = node->isMarked ? 0 : callback(node->data, user, pass);
            node->isMarked |= answer == kRemove || answer == kRemoveAndStop;
            // A removal alone lets the passes go on, so it counts as 0; kRemoveAndStop stays as
            // the result and ends them.
            result = answer == kRemove ? 0 : answer;
            return int32_t{result != 0};  // nothing is removed yet
        });
    }
    // Sweeps the whole ring by its raw links, so it also ends in a circular list. The successor is
    // read first, because removal deletes the node.
    for (rm_node* node = list->ends.next; node != &list->ends;) {
        rm_node* next = node->next;
        if (node->isMarked) remove_linklist(node);
        node = next;
    }
    return result;
}

rm_list* Create(int32_t flags, int32_t dataSize, const rm_list_hooks* hooks) {
    auto* list = new (std::nothrow) rm_list;
    if (!list) return nullptr;
    list->ends.list = list;
    list->flags = flags;
    // A negative size counts as 0, which means that no data is copied.
    list->dataSize = dataSize > 0 ? static_cast<size_t>(dataSize) : 0;
    if (hooks) list->hooks = *hooks;
    return list;
}

// Holds the lock for the whole call, hooks and callbacks included. These must use the linklist
// functions on the same list: the lock made here has a count of one, and taking it again would
// wait forever. A null list is left to the call to handle.
template <class Call>
auto Locked(rm_list* list, Call call) {
    atomlist_lock(list);
    auto result = call();
    atomlist_unlock(list);
    return result;
}

}  // namespace

rm_list* create_linklist(int32_t circular) {
    return Create(circular ? RM_LIST_CIRCULAR : 0, 0, nullptr);
}
rm_list* create_linklist_ex(int32_t flags, int32_t, int32_t dataSize, const rm_list_hooks* hooks) {
    return Create(flags, dataSize, hooks);
}
// Nodes go one by one through remove_linklist, so the removal hook is called for them while the
// list still exists.
void destroy_linklist(rm_list* list) {
    if (!list) return;
    while (list->ends.next != &list->ends) remove_linklist(list->ends.next);
    delete list;
}

// In an empty list `ends.next` is the `ends` node itself, so the same call works there.
rm_node* add_linklist_head(rm_list* list, void* data) {
    return list ? Insert(list, list->ends.next, data) : nullptr;
}
rm_node* add_linklist_tail(rm_list* list, void* data) {
    return list ? Insert(list, &list->ends, data) : nullptr;
}
rm_node* add_linklist_before(rm_node* node, void* data) {
    return node ? Insert(node->list, node, data) : nullptr;
}
rm_node* add_linklist_after(rm_node* node, void* data) {
    return node ? Insert(node->list, node->next, data) : nullptr;
}

void remove_linklist(rm_node* node) {
    if (!node) return;
    rm_list* list = node->list;
    // Done while the node is still linked, since Neighbour follows its links.
    for (Walk* walk = list->walks; walk; walk = walk->outer) {
        rm_node* behind = Neighbour(node, walk->direction);
        // The last node of a circular list is its own neighbour, so no successor is left.
        if (behind == node) behind = nullptr;
        if (walk->next == node) walk->next = behind;
        if (walk->end != node) continue;
        walk->end = behind;
        // Example: in a circular a, b, c a walk visits a and has b next; a is removed, so b
        // becomes the end as well. Without this reset the walk would take itself for finished,
        // with b and c unvisited.
        if (walk->next == behind) walk->isBegun = false;
    }
    node->previous->next = node->next;
    node->next->previous = node->previous;
    --list->count;
    // The node is out of the ring and the count, but it and its copied data live until the delete
    // below, so the hook may still read them.
    if (list->hooks.removed) list->hooks.removed(node, list);
    delete node;
}

rm_node* get_linklist_head(rm_list* list) {
    return linklist_is_empty(list) ? nullptr : list->ends.next;
}
rm_node* get_linklist_tail(rm_list* list) {
    return linklist_is_empty(list) ? nullptr : list->ends.previous;
}
// In a circular list this does not give null at the tail but starts over with the head, so a loop
// over it needs its own stop.
rm_node* get_linklist_after(rm_node* node) {
    return node ? Neighbour(node, &rm_node::next) : nullptr;
}
rm_node* get_linklist_before(rm_node* node) {
    return node ? Neighbour(node, &rm_node::previous) : nullptr;
}
void* get_linklist_data(rm_node* node) {
    return node ? node->data : nullptr;
}
rm_list* get_linklist(rm_node* node) {
    return node ? node->list : nullptr;
}
void set_linklist_userdata(rm_list* list, void* value) {
    if (list) list->userData = value;
}
void* get_linklist_userdata(rm_list* list) {
    return list ? list->userData : nullptr;
}
void set_linklist_userint(rm_list* list, int32_t value) {
    if (list) list->userInt = value;
}
int32_t get_linklist_userint(rm_list* list) {
    return list ? list->userInt : 0;
}
// Touches only nodes added later, and the count of adds runs on: after two adds, multiplier 10 and
// bias 3 give the third node 10 * 3 + 3 = 33.
void set_linklist_uniqueid_bias(rm_list* list, uint32_t multiplier, uint32_t bias) {
    if (!list) return;
    list->multiplier = multiplier;
    list->bias = bias;
}
uint32_t get_linklist_uniqueid(rm_node* node) {
    return node ? node->id : 0;
}
void set_linklist_uniqueid(rm_node* node, uint32_t id) {
    if (node) node->id = id;
}
// Follows the raw links to the `ends` node, so it also stops in circular lists. Ids can be set
// freely; among equal ones the node nearest the head is found.
rm_node* find_linklist_uniqueid(rm_list* list, uint32_t id) {
    if (!list) return nullptr;
    for (rm_node* node = list->ends.next; node != &list->ends; node = node->next)
        if (node->id == id) return node;
    return nullptr;
}
int32_t count_linklist_nodes(rm_list* list) {
    return list ? list->count : 0;
}
int32_t linklist_is_empty(rm_list* list) {
    return !list || list->count == 0;
}

// An empty or null list answers 0 here, whereas a null node given to iterate_linklist_after
// answers 255.
int32_t iterate_linklist_head(rm_list* list, rm_list_callback callback, void* user) {
    return linklist_is_empty(list) ? 0 : iterate_linklist_after(get_linklist_head(list), callback, user, 1);
}
int32_t iterate_linklist_tail(rm_list* list, rm_list_callback callback, void* user) {
    return linklist_is_empty(list) ? 0 : iterate_linklist_before(get_linklist_tail(list), callback, user, 1);
}
int32_t iterate_linklist_after(rm_node* node, rm_list_callback callback, void* user, int32_t includesStart) {
    return Iterate(node, &rm_node::next, includesStart != 0, [&](rm_node* at) { return callback(at->data, user); });
}
int32_t iterate_linklist_before(rm_node* node, rm_list_callback callback, void* user, int32_t includesStart) {
    return Iterate(node, &rm_node::previous, includesStart != 0, [&](rm_node* at) { return callback(at->data, user); });
}
int32_t iterate_linklist_head_mp(rm_list* list, rm_list_pass_callback callback, void* user, int32_t passes) {
    return linklist_is_empty(list) ? 0 : iterate_linklist_after_mp(get_linklist_head(list), callback, user, 1, passes);
}
int32_t iterate_linklist_tail_mp(rm_list* list, rm_list_pass_callback callback, void* user, int32_t passes) {
    return linklist_is_empty(list) ? 0 : iterate_linklist_before_mp(get_linklist_tail(list), callback, user, 1, passes);
}
int32_t iterate_linklist_after_mp(rm_node* node, rm_list_pass_callback callback, void* user, int32_t includesStart,
                                  int32_t passes) {
    return IteratePasses(node, &rm_node::next, includesStart != 0, callback, user, passes);
}
int32_t iterate_linklist_before_mp(rm_node* node, rm_list_pass_callback callback, void* user, int32_t includesStart,
                                   int32_t passes) {
    return IteratePasses(node, &rm_node::previous, includesStart != 0, callback, user, passes);
}

// --------------------------------------------------------------------------------------------------------- With a lock

rm_list* create_atomlist(int32_t flags) {
    return create_atomlist_ex(flags, 0, 0, nullptr);
}
rm_list* create_atomlist_ex(int32_t flags, int32_t unused, int32_t dataSize, const rm_list_hooks* hooks) {
    rm_semaphore* lock = nullptr;
    // One holder at a time, and free at the start.
    if (!new_semaphore(&lock, 1, 1)) return nullptr;
    rm_list* list = create_atomlist_ext(flags, unused, dataSize, hooks, lock);
    if (list) list->ownsLock = true;
    // Without a list nobody else would own the semaphore.
    if (!list) del_semaphore(lock);
    return list;
}
// The lock stays the caller's and may serve several lists; it must outlive them. With a null lock
// the list behaves like a plain one.
rm_list* create_atomlist_ext(int32_t flags, int32_t, int32_t dataSize, const rm_list_hooks* hooks, rm_semaphore* lock) {
    rm_list* list = Create(flags, dataSize, hooks);
    if (list) list->lock = lock;
    return list;
}
void destroy_atomlist(rm_list* list) {
    // An owned lock goes before the nodes do. Removal hooks that run after this must not lock the
    // list, and no other thread may still use it.
    if (list && list->ownsLock) del_semaphore(list->lock);
    destroy_linklist(list);
}
// Succeeds at once for a list without a lock; 0 means a null list or that the lock was not
// obtained.
int32_t atomlist_lock(rm_list* list) {
    return list && (!list->lock || acquire_semaphore(list->lock));
}
// On 0 the caller does not hold the lock and must not unlock.
int32_t atomlist_lock_timeout(rm_list* list, int32_t seconds) {
    return list && (!list->lock || acquire_semaphore_timeout(list->lock, seconds));
}
int32_t atomlist_unlock(rm_list* list) {
    return list && (!list->lock || release_semaphore(list->lock));
}
rm_node* add_atomlist_head(rm_list* list, void* data) {
    return Locked(list, [&] { return add_linklist_head(list, data); });
}
rm_node* add_atomlist_tail(rm_list* list, void* data) {
    return Locked(list, [&] { return add_linklist_tail(list, data); });
}
// The list is read from the node before the lock is taken, so the caller must make sure that the
// node still exists.
rm_node* add_atomlist_before(rm_node* node, void* data) {
    return Locked(get_linklist(node), [&] { return add_linklist_before(node, data); });
}
rm_node* add_atomlist_after(rm_node* node, void* data) {
    return Locked(get_linklist(node), [&] { return add_linklist_after(node, data); });
}
void remove_atomlist(rm_node* node) {
    // Fetched first, as the node is gone by the time of the unlock.
    rm_list* list = get_linklist(node);
    atomlist_lock(list);
    remove_linklist(node);
    atomlist_unlock(list);
}
int32_t iterate_atomlist_head(rm_list* list, rm_list_callback callback, void* user) {
    return Locked(list, [&] { return iterate_linklist_head(list, callback, user); });
}
int32_t iterate_atomlist_tail(rm_list* list, rm_list_callback callback, void* user) {
    return Locked(list, [&] { return iterate_linklist_tail(list, callback, user); });
}
