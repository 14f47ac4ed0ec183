/* Tables from unique keys to values, walked in the order of their keys: qpiIntKeyList... for signed numbers,
 * qpiStrKeyList... for texts, which are copied and compare byte by byte.
 *
 * Positions and locks are as in lists.h. What is stored stays the caller's.
 */
#pragma once

#include "host/export.h"
#include "platform/lists.h"

#ifdef __cplusplus
template <class K, class V>
class CQpiKeyList;
#include <string>
typedef CQpiKeyList<int, void*> QPIINTKEYLIST;
typedef CQpiKeyList<std::string, void*> QPISTRKEYLIST;
extern "C" {
#else
typedef struct QPIINTKEYLIST QPIINTKEYLIST;
typedef struct QPISTRKEYLIST QPISTRKEYLIST;
#endif

/* How a look-up ends. The position is the entry that was met last: the one found, or a neighbour. In an empty list it
 * is none that other functions take. */
enum { QPI_KEY_FOUND = 0, QPI_KEY_BEFORE = -1, QPI_KEY_AFTER = 1, QPI_KEY_LIST_EMPTY = -2 };

#define QPI_KEY_LIST_FAMILY(Family, List, Key)                                                 \
    WEFT_EXPORT int Family##Create(List** list);                                               \
    WEFT_EXPORT int Family##CreateEx(List** list, int locked);                                 \
    WEFT_EXPORT void Family##Destroy(List* list);                                              \
    WEFT_EXPORT QPIPOS Family##FirstPos(List* list);                                           \
    WEFT_EXPORT QPIPOS Family##LastPos(List* list);                                            \
    WEFT_EXPORT int Family##Lookup(List* list, Key key, QPIPOS* position, int* found);         \
    /* An existing key gets the new data; `found` tells as after a look-up. */                 \
    WEFT_EXPORT int Family##AddEntry(List* list, Key key, void* data, int* found);             \
    WEFT_EXPORT int Family##GetAt(List* list, QPIPOS position, void** data);                   \
    WEFT_EXPORT int Family##GetNext(List* list, QPIPOS* position, void** data);                \
    WEFT_EXPORT int Family##GetPrev(List* list, QPIPOS* position, void** data);                \
    WEFT_EXPORT unsigned Family##GetCount(List* list);                                         \
    /* The position keeps its value and must not be used again; a null one removes nothing. */ \
    WEFT_EXPORT int Family##DelAt(List* list, QPIPOS* position);                               \
    WEFT_EXPORT void Family##Empty(List* list);                                                \
    WEFT_EXPORT void Family##Lock(List* list);                                                 \
    WEFT_EXPORT void Family##Unlock(List* list);

QPI_KEY_LIST_FAMILY(qpiIntKeyList, QPIINTKEYLIST, int)
QPI_KEY_LIST_FAMILY(qpiStrKeyList, QPISTRKEYLIST, const char*)
#undef QPI_KEY_LIST_FAMILY

#ifdef __cplusplus
}

#include <cstdint>

namespace weft::platform {

/// A red-black tree of nodes that it owns, without keys: those who know them say where a new node belongs.
/// It is no std::map, as a look-up in vain tells callers the entry where it ended, which depends on the tree's form.
class WEFT_EXPORT KeyTree {
  public:
    struct Node {
        explicit Node(const void* list) : owner(list) {}
        virtual ~Node() = default;
        const void* owner;
        Node* parent = nullptr;
        Node* left = nullptr;
        Node* right = nullptr;
        bool isRed = true;
    };

    KeyTree() = default;
    KeyTree(const KeyTree&) = delete;
    KeyTree& operator=(const KeyTree&) = delete;
    ~KeyTree() { Clear(); }

    Node* Root() const { return root_; }
    uint32_t Count() const { return count_; }
    Node* First() const;
    Node* Last() const;
    static Node* Next(Node* node);
    static Node* Previous(Node* node);

    /// As the child of `parent` (null: as the root) on the side that is free there.
    Node* Insert(std::unique_ptr<Node> node, Node* parent, bool isLeft);
    /// Other nodes keep their addresses.
    void Remove(Node* node);
    void Clear();

  private:
    void Replace(Node* node, Node* with);
    void Rotate(Node* node, Node* Node::*side);
    void MendInsertion(Node* node);
    void MendRemoval(Node* node, Node* parent);

    Node* root_ = nullptr;
    uint32_t count_ = 0;
};

}  // namespace weft::platform

/// K is int or std::string; a value is made by its default constructor.
template <class K, class V>
class CQpiKeyList : public weft::platform::ListLock {
  public:
    explicit CQpiKeyList(int locked = 0) : ListLock(locked, "CQpiKeyList<>::CQpiKeyList") {}

    QPIPOS FirstPos() const { return ToPosition(tree_.First()); }
    QPIPOS LastPos() const { return ToPosition(tree_.Last()); }
    uint32_t GetCount() const { return tree_.Count(); }

    int Lookup(const K& key, QPIPOS& position) const {
        Tree::Node* met;
        int order = Find(key, met);
        position = ToPosition(met ? met : &nowhere_);
        return order;
    }
    /// The value of the key, new when `found` is not QPI_KEY_FOUND.
    V& NewEntry(const K& key, int& found) {
        Tree::Node* met;
        found = Find(key, met);
        if (found == QPI_KEY_FOUND) return static_cast<Node*>(met)->value;
        auto made = weft::platform::Made("CQpiKeyList<>::NewAt", [&] { return std::make_unique<Node>(this, key); });
        return static_cast<Node*>(tree_.Insert(std::move(made), met, found == QPI_KEY_BEFORE))->value;
    }

    V& GetAt(QPIPOS position) { return Check(position, "CQpiKeyList<>::GetAt")->value; }
    V& GetNext(QPIPOS& position) {
        Node* node = Check(position, "CQpiKeyList<>::GetNext");
        position = ToPosition(Tree::Next(node));
        return node->value;
    }
    V& GetPrev(QPIPOS& position) {
        Node* node = Check(position, "CQpiKeyList<>::GetPrev");
        position = ToPosition(Tree::Previous(node));
        return node->value;
    }
    void DelAt(QPIPOS position) {
        if (position) tree_.Remove(Check(position, "CQpiKeyList<>::DelAt"));
    }
    void Empty() { tree_.Clear(); }

  private:
    using Tree = weft::platform::KeyTree;
    struct Node : Tree::Node {
        Node(const void* list, const K& itsKey) : Tree::Node(list), key(itsKey) {}
        V value{};
        const K key;
    };

    static int Compare(const K& a, const K& b) {
        return a < b ? QPI_KEY_BEFORE : b < a ? QPI_KEY_AFTER : QPI_KEY_FOUND;
    }
    /// The entry of the key, or the last one met on the way to where it belongs.
    int Find(const K& key, Tree::Node*& met) const {
        int order = QPI_KEY_LIST_EMPTY;
        met = nullptr;
        for (Tree::Node* node = tree_.Root(); node && order; node = order < 0 ? node->left : node->right) {
            met = node;
            order = Compare(key, static_cast<Node*>(node)->key);
        }
        return order;
    }
    static QPIPOS ToPosition(Tree::Node* node) { return reinterpret_cast<QPIPOS>(node); }
    Node* Check(QPIPOS position, const char* function) const {
        if (!position) throw CQpiException(QPI_NULL_ARGUMENT, function);
        Tree::Node* node = reinterpret_cast<Tree::Node*>(position);
        if (node->owner != this) throw CQpiException(QPI_INVALID_ARGUMENT, function);
        return static_cast<Node*>(node);
    }

    Tree tree_;
    mutable Tree::Node nowhere_{nullptr};  ///< the position that a look-up in an empty list gives
};

#endif
