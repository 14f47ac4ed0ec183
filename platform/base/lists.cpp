#include "platform/lists.h"

#include "platform/base/entry.h"

using namespace weft::platform;

int qpiListCreate(QPILIST** list) {
    return Create(list, __func__, [] { return std::make_unique<QPILIST>(); });
}

int qpiListCreateEx(QPILIST** list, int locked) {
    return Create(list, __func__, [&] { return std::make_unique<QPILIST>(locked); });
}

void qpiListDestroy(QPILIST* list) {
    std::unique_ptr<QPILIST> owned(list);
}

int qpiListAddHead(QPILIST* list, void* data) {
    return Enter(__func__, [&] { list->NewHead() = data; });
}

int qpiListAddTail(QPILIST* list, void* data) {
    return Enter(__func__, [&] { list->NewTail() = data; });
}

int qpiListAddBefore(QPILIST* list, QPIPOS position, void* data) {
    return Enter(__func__, [&] { list->NewBefore(position) = data; });
}

int qpiListAddAfter(QPILIST* list, QPIPOS position, void* data) {
    return Enter(__func__, [&] { list->NewAfter(position) = data; });
}

QPIPOS qpiListHeadPos(QPILIST* list) {
    return list->HeadPos();
}

QPIPOS qpiListTailPos(QPILIST* list) {
    return list->TailPos();
}

int qpiListGetAtPos(QPILIST* list, QPIPOS position, void** data) {
    return Enter(__func__, [&] { Require(data) = list->GetAtPos(position); });
}

int qpiListGetNext(QPILIST* list, QPIPOS* position, void** data) {
    return Enter(__func__, [&] {
        void*& out = Require(data);
        out = list->GetNext(Require(position));
    });
}

int qpiListGetPrev(QPILIST* list, QPIPOS* position, void** data) {
    return Enter(__func__, [&] {
        void*& out = Require(data);
        out = list->GetPrev(Require(position));
    });
}

int qpiListDelNode(QPILIST* list, QPIPOS* position, int backwards) {
    return Enter(__func__, [&] { list->DelNode(Require(position), backwards); });
}

void qpiListEmpty(QPILIST* list) {
    list->Empty();
}

void qpiListLock(QPILIST* list) {
    list->Lock();
}

void qpiListUnlock(QPILIST* list) {
    list->Unlock();
}
