/* Doubly linked lists, walked and edited through positions.
 *
 *     for (QPIPOS at = qpiListHeadPos(list); at;) {
 *         void* data;
 *         qpiListGetNext(list, &at, &data);
 *     }
 *
 * A position belongs to one element and stays valid until that element is removed; null is before the first and
 * behind the last one. Lists do not lock themselves: threads that share one put Lock and Unlock around what belongs
 * together.
 */
#pragma once

#include "host/export.h"

typedef struct _QPIPOS* QPIPOS;

#ifdef __cplusplus
template <class T>
class CQpiList;
typedef CQpiList<void*> QPILIST;
extern "C" {
#else
typedef struct QPILIST QPILIST;
#endif

/* What is stored stays the caller's. Positions: QPI_NULL_ARGUMENT for null, QPI_INVALID_ARGUMENT for another list's. */
WEFT_EXPORT int qpiListCreate(QPILIST** list);
WEFT_EXPORT int qpiListCreateEx(QPILIST** list, int locked);
WEFT_EXPORT void qpiListDestroy(QPILIST* list);
WEFT_EXPORT int qpiListAddHead(QPILIST* list, void* data);
WEFT_EXPORT int qpiListAddTail(QPILIST* list, void* data);
WEFT_EXPORT int qpiListAddBefore(QPILIST* list, QPIPOS position, void* data);
WEFT_EXPORT int qpiListAddAfter(QPILIST* list, QPIPOS position, void* data);
WEFT_EXPORT QPIPOS qpiListHeadPos(QPILIST* list);
WEFT_EXPORT QPIPOS qpiListTailPos(QPILIST* list);
WEFT_EXPORT int qpiListGetAtPos(QPILIST* list, QPIPOS position, void** data);
/* These give the element, then move the position. */
WEFT_EXPORT int qpiListGetNext(QPILIST* list, QPIPOS* position, void** data);
WEFT_EXPORT int qpiListGetPrev(QPILIST* list, QPIPOS* position, void** data);
/* The position moves to the neighbour: the one before when `backwards`, else the next. */
WEFT_EXPORT int qpiListDelNode(QPILIST* list, QPIPOS* position, int backwards);
WEFT_EXPORT void qpiListEmpty(QPILIST* list);
WEFT_EXPORT void qpiListLock(QPILIST* list);
WEFT_EXPORT void qpiListUnlock(QPILIST* list);

#ifdef __cplusplus
}

#include <cstdint>
#include <list>
#include <memory>
#include <new>

#include "host/threads.h"
#include "platform/results.h"

namespace weft::platform {

/// What `make` gives. Lists tell their callers that memory is short with the member's name.
template <class Make>
auto Made(const char* function, Make make) {
    try {
        return make();
    } catch (const std::bad_alloc&) {
        throw CQpiException(QPI_NO_MEMORY, function);
    }
}

/// For the callers of a list that was created with a lock; its other members do not take it.
class ListLock {
  public:
    ListLock(int locked, const char* function) {
        if (locked) lock_ = Made(function, [] { return std::make_unique<CriticalSection>(); });
    }
    void Lock() {
        if (lock_) lock_->lock();
    }
    void Unlock() {
        if (lock_) lock_->unlock();
    }

  private:
    std::unique_ptr<CriticalSection> lock_;
};

}  // namespace weft::platform

/// Elements are made in place by their default constructor, and pointers are null; they need not be copyable.
template <class T>
class CQpiList : public weft::platform::ListLock {
  public:
    explicit CQpiList(int locked = 0) : ListLock(locked, "CQpiList<>::CQpiList") {}
    CQpiList(const CQpiList&) = delete;

    QPIPOS HeadPos() const { return ToPosition(nodes_.begin()); }
    QPIPOS TailPos() const { return nodes_.empty() ? nullptr : ToPosition(std::prev(nodes_.end())); }
    int32_t GetCount() const { return static_cast<int32_t>(nodes_.size()); }

    T& NewHead() { return New(nodes_.begin(), "CQpiList<>::NewHead"); }
    T& NewTail() { return New(nodes_.end(), "CQpiList<>::NewTail"); }
    T& NewBefore(QPIPOS position) { return New(Check(position, "CQpiList<>::NewBefore"), "CQpiListNode<>::NewBefore"); }
    T& NewAfter(QPIPOS position) {
        return New(std::next(Check(position, "CQpiList<>::NewAfter")), "CQpiListNode<>::NewAfter");
    }

    T& GetAtPos(QPIPOS position) { return Check(position, "CQpiList<>::GetAtPos")->data; }
    const T& GetAtPos(QPIPOS position) const { return Check(position, "CQpiList<>::GetAtPos")->data; }
    T& GetNext(QPIPOS& position) { return Take(position, Next, "CQpiList<>::GetNext"); }
    const T& GetNext(QPIPOS& position) const { return Take(position, Next, "CQpiList<>::GetNext"); }
    T& GetPrev(QPIPOS& position) { return Take(position, Previous, "CQpiList<>::GetPrev"); }
    void MoveNext(QPIPOS& position) const { Take(position, Next, "CQpiList<>::MoveNext"); }
    void MovePrev(QPIPOS& position) const { Take(position, Previous, "CQpiList<>::MovePrev"); }

    void DelNode(QPIPOS& position, int backwards = 0) {
        Iterator node = Check(position, "CQpiList<>::DelNode");
        position = Neighbour(node, backwards ? Previous : Next);
        nodes_.erase(node);
    }
    void Empty() { nodes_.clear(); }

  private:
    struct Node;
    using Iterator = typename std::list<Node>::iterator;
    struct Node {
        explicit Node(const CQpiList* list) : owner(list) {}
        T data{};
        const CQpiList* owner;
        Iterator self;
    };
    enum Direction { Next, Previous };

    T& New(Iterator before, const char* function) {
        Iterator node = weft::platform::Made(function, [&] { return nodes_.emplace(before, this); });
        node->self = node;
        return node->data;
    }
    Iterator Check(QPIPOS position, const char* function) const {
        if (!position) throw CQpiException(QPI_NULL_ARGUMENT, function);
        Node* node = reinterpret_cast<Node*>(position);
        if (node->owner != this) throw CQpiException(QPI_INVALID_ARGUMENT, function);
        return node->self;
    }
    QPIPOS ToPosition(Iterator node) const { return node == nodes_.end() ? nullptr : reinterpret_cast<QPIPOS>(&*node); }
    QPIPOS Neighbour(Iterator node, Direction direction) const {
        if (direction == Next) return ToPosition(std::next(node));
        return node == nodes_.begin() ? nullptr : ToPosition(std::prev(node));
    }
    T& Take(QPIPOS& position, Direction direction, const char* function) const {
        Iterator node = Check(position, function);
        position = Neighbour(node, direction);
        return node->data;
    }

    mutable std::list<Node> nodes_;
};

#endif
