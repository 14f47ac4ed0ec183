#include "platform/key_lists.h"

#include "platform/base/entry.h"

namespace weft::platform {

// ------------------------------------------------------------------------------------------------------------ The tree
//
// A red node has no red child, and every way down from a node passes the same number of black ones. A missing node
// counts as black. Left and right are chosen by member pointers, so that each case stands here once.
//
// It is no std::map, as callers see which entry a look-up meets last, and that follows from where its nodes hang.

namespace {

using Link = KeyTree::Node* KeyTree::Node::*;
constexpr Link kLeft = &KeyTree::Node::left, kRight = &KeyTree::Node::right;

Link Other(Link side) {
    return side == kLeft ? kRight : kLeft;
}

bool IsRed(const KeyTree::Node* node) {
    return node && node->isRed;
}

KeyTree::Node* Outermost(KeyTree::Node* node, Link side) {
    while (node && node->*side) node = node->*side;
    return node;
}

/// The nearest node on this side in the order of the keys.
KeyTree::Node* Neighbour(KeyTree::Node* node, Link side) {
    if (node->*side) return Outermost(node->*side, Other(side));
    while (node->parent && node == node->parent->*side) node = node->parent;
    return node->parent;
}

}  // namespace

KeyTree::Node* KeyTree::First() const {
    return Outermost(root_, kLeft);
}
KeyTree::Node* KeyTree::Last() const {
    return Outermost(root_, kRight);
}
KeyTree::Node* KeyTree::Next(Node* node) {
    return Neighbour(node, kRight);
}
KeyTree::Node* KeyTree::Previous(Node* node) {
    return Neighbour(node, kLeft);
}

KeyTree::Node* KeyTree::Insert(std::unique_ptr<Node> made, Node* parent, bool isLeft) {
    Node* node = made.release();
    node->parent = parent;
    (parent ? parent->*(isLeft ? kLeft : kRight) : root_) = node;
    ++count_;
    MendInsertion(node);
    return node;
}

void KeyTree::MendInsertion(Node* node) {
    while (IsRed(node->parent)) {
        Node* parent = node->parent;
        Node* grandparent = parent->parent;  // there is one, as the root is black
        Link side = parent == grandparent->left ? kLeft : kRight;
        Node* uncle = grandparent->*Other(side);
        if (IsRed(uncle)) {
            parent->isRed = uncle->isRed = false;
            grandparent->isRed = true;
            node = grandparent;
            continue;
        }
        if (node == parent->*Other(side)) {
            Rotate(parent, side);
            std::swap(node, parent);
        }
        parent->isRed = false;
        grandparent->isRed = true;
        Rotate(grandparent, Other(side));
    }
    root_->isRed = false;
}

/// Puts another node (or none) where the node hangs.
void KeyTree::Replace(Node* node, Node* with) {
    Node* parent = node->parent;
    (!parent ? root_ : node == parent->left ? parent->left : parent->right) = with;
    if (with) with->parent = parent;
}

/// The node goes down on this side, its child of the other side takes its place.
void KeyTree::Rotate(Node* node, Link side) {
    Node* child = node->*Other(side);
    Node* inner = child->*side;
    node->*Other(side) = inner;
    if (inner) inner->parent = node;
    Replace(node, child);
    child->*side = node;
    node->parent = child;
}

void KeyTree::Remove(Node* node) {
    std::unique_ptr<Node> removed(node);
    bool removedRed = node->isRed;
    Node* orphan;        // moves up into the place that became free
    Node* orphanParent;  // known also when there is no orphan
    if (node->left && node->right) {
        // The next node takes this one's place: no entry changes its address.
        Node* next = Outermost(node->right, kLeft);
        removedRed = next->isRed;
        orphan = next->right;
        orphanParent = next->parent == node ? next : next->parent;
        if (next->parent != node) {
            Replace(next, orphan);
            next->right = node->right;
            next->right->parent = next;
        }
        Replace(node, next);
        next->left = node->left;
        next->left->parent = next;
        next->isRed = node->isRed;
    } else {
        orphan = node->left ? node->left : node->right;
        orphanParent = node->parent;
        Replace(node, orphan);
    }
    --count_;
    if (!removedRed) MendRemoval(orphan, orphanParent);
}

/// One black node is missing on every way through `node`.
void KeyTree::MendRemoval(Node* node, Node* parent) {
    while (parent && !IsRed(node)) {
        Link side = node == parent->left ? kLeft : kRight;
        Node* sibling = parent->*Other(side);
        if (IsRed(sibling)) {
            sibling->isRed = false;
            parent->isRed = true;
            Rotate(parent, side);
            sibling = parent->*Other(side);
        }
        if (!IsRed(sibling->left) && !IsRed(sibling->right)) {
            sibling->isRed = true;
            node = parent;
            parent = node->parent;
            continue;
        }
        if (!IsRed(sibling->*Other(side))) {
            (sibling->*side)->isRed = false;
            sibling->isRed = true;
            Rotate(sibling, Other(side));
            sibling = parent->*Other(side);
        }
        sibling->isRed = parent->isRed;
        parent->isRed = false;
        (sibling->*Other(side))->isRed = false;
        Rotate(parent, side);
        node = root_;
        break;
    }
    if (node) node->isRed = false;
}

void KeyTree::Clear() {
    // From leaf to leaf, as a walk by recursion would need a stack.
    while (Node* node = root_) {
        while (node->left || node->right) node = node->left ? node->left : node->right;
        while (node && !node->left && !node->right) {
            std::unique_ptr<Node> leaf(node);
            Replace(node, nullptr);
            node = leaf->parent;
        }
    }
    count_ = 0;
}

}  // namespace weft::platform

// --------------------------------------------------------------------------------------------------------- Tables in C

using namespace weft::platform;

namespace {

int CheckedKey(int key) {
    return key;
}
std::string CheckedKey(const char* key) {
    return &Require(key);
}

}  // namespace

#define QPI_KEY_LIST_FAMILY(Family, List, Key)                                                   \
    int Family##Create(List** list) {                                                            \
        return Create(list, __func__, [] { return std::make_unique<List>(); });                  \
    }                                                                                            \
    int Family##CreateEx(List** list, int locked) {                                              \
        return Create(list, __func__, [&] { return std::make_unique<List>(locked); });           \
    }                                                                                            \
    void Family##Destroy(List* list) {                                                           \
        std::unique_ptr<List> owned(list);                                                       \
    }                                                                                            \
    QPIPOS Family##FirstPos(List* list) {                                                        \
        return list->FirstPos();                                                                 \
    }                                                                                            \
    QPIPOS Family##LastPos(List* list) {                                                         \
        return list->LastPos();                                                                  \
    }                                                                                            \
    int Family##Lookup(List* list, Key key, QPIPOS* position, int* found) {                      \
        return Enter(__func__, [&] {                                                             \
            int& result = Require(found);                                                        \
            result = list->Lookup(CheckedKey(key), Require(position));                           \
        });                                                                                      \
    }                                                                                            \
    int Family##AddEntry(List* list, Key key, void* data, int* found) {                          \
        return Enter(__func__, [&] { list->NewEntry(CheckedKey(key), Require(found)) = data; }); \
    }                                                                                            \
    int Family##GetAt(List* list, QPIPOS position, void** data) {                                \
        return Enter(__func__, [&] { Require(data) = list->GetAt(position); });                  \
    }                                                                                            \
    int Family##GetNext(List* list, QPIPOS* position, void** data) {                             \
        return Enter(__func__, [&] {                                                             \
            void*& out = Require(data);                                                          \
            out = list->GetNext(Require(position));                                              \
        });                                                                                      \
    }                                                                                            \
    int Family##GetPrev(List* list, QPIPOS* position, void** data) {                             \
        return Enter(__func__, [&] {                                                             \
            void*& out = Require(data);                                                          \
            out = list->GetPrev(Require(position));                                              \
        });                                                                                      \
    }                                                                                            \
    unsigned Family##GetCount(List* list) {                                                      \
        return list->GetCount();                                                                 \
    }                                                                                            \
    int Family##DelAt(List* list, QPIPOS* position) {                                            \
        return Enter(__func__, [&] { list->DelAt(Require(position)); });                         \
    }                                                                                            \
    void Family##Empty(List* list) {                                                             \
        list->Empty();                                                                           \
    }                                                                                            \
    void Family##Lock(List* list) {                                                              \
        list->Lock();                                                                            \
    }                                                                                            \
    void Family##Unlock(List* list) {                                                            \
        list->Unlock();                                                                          \
    }

QPI_KEY_LIST_FAMILY(qpiIntKeyList, QPIINTKEYLIST, int)
QPI_KEY_LIST_FAMILY(qpiStrKeyList, QPISTRKEYLIST, const char*)
