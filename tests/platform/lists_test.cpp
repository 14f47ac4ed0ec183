#include "platform/lists.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "platform/key_lists.h"

namespace {

void* Number(intptr_t number) {
    return reinterpret_cast<void*>(number);
}

std::vector<intptr_t> Content(QPILIST* list) {
    std::vector<intptr_t> numbers;
    for (QPIPOS at = qpiListHeadPos(list); at;) {
        void* data;
        EXPECT_EQ(qpiListGetNext(list, &at, &data), 0);
        numbers.push_back(reinterpret_cast<intptr_t>(data));
    }
    return numbers;
}

TEST(Lists, AreEditedThroughPositions) {
    QPILIST list, other;
    qpiListAddTail(&list, Number(2));
    QPIPOS two = qpiListHeadPos(&list);
    EXPECT_EQ(qpiListTailPos(&list), two);
    qpiListAddTail(&list, Number(4));
    qpiListAddHead(&list, Number(0));
    EXPECT_EQ(qpiListAddBefore(&list, two, Number(1)), 0);
    EXPECT_EQ(qpiListAddAfter(&list, two, Number(3)), 0);
    EXPECT_EQ(Content(&list), (std::vector<intptr_t>{0, 1, 2, 3, 4}));

    void* data = nullptr;
    EXPECT_EQ(qpiListGetAtPos(&other, two, &data), QPI_INVALID_ARGUMENT);
    EXPECT_EQ(qpiListAddBefore(&other, two, data), QPI_INVALID_ARGUMENT);
    EXPECT_EQ(qpiListAddBefore(&list, nullptr, data), QPI_NULL_ARGUMENT);
    QPIPOS at = two;
    EXPECT_EQ(qpiListGetNext(&list, &at, nullptr), QPI_NULL_ARGUMENT);
    EXPECT_EQ(at, two);

    EXPECT_EQ(qpiListDelNode(&list, &at, 1), 0);
    EXPECT_EQ(qpiListGetPrev(&list, &at, &data), 0);
    EXPECT_EQ(data, Number(1));
    at = qpiListHeadPos(&list);
    EXPECT_EQ(qpiListDelNode(&list, &at, 1), 0);
    EXPECT_EQ(at, nullptr);
    EXPECT_EQ(qpiListDelNode(&list, &at, 1), QPI_NULL_ARGUMENT);
    EXPECT_EQ(Content(&list), (std::vector<intptr_t>{1, 3, 4}));
    EXPECT_EQ(list.GetCount(), 3);
}

/// Depth of the tree, after checking what every red-black tree keeps.
int CheckedHeight(const weft::platform::KeyTree::Node* node, int& black) {
    if (!node) return black = 0;
    int left, right;
    int height = 1 + std::max(CheckedHeight(node->left, left), CheckedHeight(node->right, right));
    EXPECT_EQ(left, right);
    EXPECT_FALSE(node->isRed && ((node->left && node->left->isRed) || (node->right && node->right->isRed)));
    black = left + !node->isRed;
    return height;
}

TEST(KeyTrees, StayLowAndOrdered) {
    using weft::platform::KeyTree;
    struct Entry : KeyTree::Node {
        explicit Entry(int itsKey) : Node(nullptr), key(itsKey) {}
        int key;
    };
    KeyTree tree;
    std::vector<Entry*> entries;
    auto add = [&](int key) {
        KeyTree::Node *parent = nullptr, *next = tree.Root();
        bool isLeft = false;
        while (next) {
            parent = next;
            isLeft = key < static_cast<Entry*>(next)->key;
            next = isLeft ? next->left : next->right;
        }
        entries.push_back(static_cast<Entry*>(tree.Insert(std::make_unique<Entry>(key), parent, isLeft)));
    };
    for (int key = 0; key < 1000; ++key) add(key);
    int black;
    EXPECT_LE(CheckedHeight(tree.Root(), black), 20);

    std::mt19937 random(1);
    std::shuffle(entries.begin(), entries.end(), random);
    while (!entries.empty()) {
        tree.Remove(entries.back());
        entries.pop_back();
        if (entries.size() % 50) continue;
        CheckedHeight(tree.Root(), black);
        int last = -1;
        uint32_t count = 0;
        for (auto* node = tree.First(); node; node = KeyTree::Next(node), ++count)
            EXPECT_LT(std::exchange(last, static_cast<Entry*>(node)->key), static_cast<Entry*>(node)->key);
        EXPECT_EQ(count, entries.size());
        EXPECT_EQ(tree.Count(), entries.size());
    }
}

TEST(KeyLists, TellWhereAMissingKeyBelongs) {
    QPIINTKEYLIST list;
    QPIPOS at;
    int found;
    void* data;
    EXPECT_EQ(qpiIntKeyListLookup(&list, 5, &at, &found), 0);
    EXPECT_EQ(found, QPI_KEY_LIST_EMPTY);
    EXPECT_EQ(qpiIntKeyListGetAt(&list, at, &data), QPI_INVALID_ARGUMENT);
    for (int key : {10, 20, 30}) EXPECT_EQ(qpiIntKeyListAddEntry(&list, key, Number(key), &found), 0);
    const struct { int key, found, at; } kCases[] = {{15, 1, 10}, {5, -1, 10}, {25, -1, 30}, {99, 1, 30}, {20, 0, 20}};
    for (const auto& c : kCases) {
        EXPECT_EQ(qpiIntKeyListLookup(&list, c.key, &at, &found), 0);
        EXPECT_EQ(found, c.found) << c.key;
        EXPECT_EQ(qpiIntKeyListGetAt(&list, at, &data), 0);
        EXPECT_EQ(data, Number(c.at)) << c.key;
    }
    EXPECT_EQ(qpiIntKeyListAddEntry(&list, 20, Number(21), &found), 0);
    EXPECT_EQ(found, QPI_KEY_FOUND);
    EXPECT_EQ(qpiIntKeyListGetCount(&list), 3u);
    at = qpiIntKeyListLastPos(&list);
    EXPECT_EQ(qpiIntKeyListGetNext(&list, &at, &data), 0);
    EXPECT_EQ(qpiIntKeyListGetNext(&list, &at, &data), QPI_NULL_ARGUMENT);
    EXPECT_EQ(qpiIntKeyListDelAt(&list, &at), 0) << "nothing to remove";
    QPIINTKEYLIST other;
    EXPECT_EQ(qpiIntKeyListGetAt(&other, qpiIntKeyListFirstPos(&list), &data), QPI_INVALID_ARGUMENT);
}

TEST(KeyLists, OrderTextsByTheirBytes) {
    QPISTRKEYLIST list;
    int found;
    std::string keys = "abB";
    for (char& key : keys) qpiStrKeyListAddEntry(&list, std::string(1, key).c_str(), &key, &found);
    std::string order;
    for (QPIPOS at = qpiStrKeyListFirstPos(&list); at;) {
        void* data;
        EXPECT_EQ(qpiStrKeyListGetNext(&list, &at, &data), 0);
        order += *static_cast<char*>(data);
    }
    EXPECT_EQ(order, "Bab");
    EXPECT_EQ(qpiStrKeyListAddEntry(&list, nullptr, nullptr, &found), QPI_NULL_ARGUMENT);
}

}  // namespace
