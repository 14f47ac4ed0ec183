#include "resources/primitives.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

namespace weft {
namespace {

/// Walks a list of numbers; the answers of the callback are those of the table, by number.
struct Visits {
    int32_t answers[6] = {};
    std::string seen;
    static int32_t See(void* data, void* user) {
        auto& visits = *static_cast<Visits*>(user);
        const int number = *static_cast<int*>(data);
        visits.seen += static_cast<char>('0' + number);
        return visits.answers[number];
    }
    static int32_t SeePass(void* data, void* user, int32_t pass) {
        static_cast<Visits*>(user)->seen += static_cast<char>('a' + pass);
        return See(data, user);
    }
};

rm_list* Numbers(int32_t flags) {
    rm_list* list = create_atomlist_ex(flags | RM_LIST_COPIES_DATA, 0, sizeof(int), nullptr);
    for (int number = 1; number <= 5; ++number) add_atomlist_tail(list, &number);
    return list;
}

TEST(RunTimeLists, WalksRemoveWhatTheCallbackNames) {
    for (const int32_t flags : {0, int32_t{RM_LIST_CIRCULAR}}) {
        rm_list* list = Numbers(flags);
        Visits some{.answers = {0, -1, 0, 0, -2, 0}};
        EXPECT_EQ(iterate_atomlist_head(list, Visits::See, &some), -2);
        EXPECT_EQ(some.seen, "1234");
        Visits rest{.answers = {0, -1, -1, -1, -1, -1}};
        EXPECT_EQ(iterate_atomlist_tail(list, Visits::See, &rest), 0);
        EXPECT_EQ(rest.seen, "532");
        EXPECT_TRUE(linklist_is_empty(list));
        destroy_atomlist(list);
    }
    EXPECT_EQ(iterate_linklist_after(nullptr, Visits::See, nullptr, 1), 255);
}

TEST(RunTimeLists, PassesSkipWhatIsToBeRemoved) {
    rm_list* list = Numbers(RM_LIST_CIRCULAR);
    Visits passes{.answers = {0, 0, -1, 0, 0, 0}};
    EXPECT_EQ(iterate_linklist_after_mp(find_linklist_uniqueid(list, 4), Visits::SeePass, &passes, 0, 2), 0);
    EXPECT_EQ(passes.seen, "a5a1a2a3b5b1b3");
    EXPECT_EQ(count_linklist_nodes(list), 4);
    EXPECT_EQ(get_linklist_after(get_linklist_tail(list)), get_linklist_head(list));
    destroy_atomlist(list);
}

TEST(RunTimeSemaphores, EndWithTheirWaiters) {
    rm_semaphore* semaphore = nullptr;
    ASSERT_EQ(new_semaphore(&semaphore, 1, 1), 1);
    EXPECT_EQ(release_semaphore(semaphore), 0) << "it is full";
    EXPECT_EQ(acquire_semaphore(semaphore), 1);
    EXPECT_EQ(acquire_semaphore_timeout(semaphore, 0), 0);
    std::jthread waiter([semaphore] { EXPECT_EQ(acquire_semaphore(semaphore), 1); });
    while (get_semaphore_wait_count(semaphore) == 0) std::this_thread::yield();
    EXPECT_EQ(del_semaphore(semaphore), 1);
}

TEST(RunTimeThreads, HaveValuesOfTheirOwn) {
    int32_t index = -1;
    ASSERT_EQ(new_TLS(&index), 1);
    EXPECT_EQ(put_TLS_thread(index, &index), 1);
    void* value = nullptr;
    EXPECT_EQ(get_TLS_thread(index, &value), 1);
    EXPECT_EQ(value, &index);
    std::jthread([&] { EXPECT_EQ(get_TLS_thread(index, &value), 0); }).join();
    EXPECT_EQ(del_TLS(index), 1);
    EXPECT_EQ(get_TLS_thread(index, &value), 0);

    rm_thread* thread = nullptr;
    int32_t counter = 0;
    const auto count = [](void* word) { return static_cast<uint32_t>(inc_atomic_ctr(static_cast<int32_t*>(word))); };
    ASSERT_EQ(new_thread(&thread, count, &counter), 1);
    while (active_thread(thread)) std::this_thread::yield();
    EXPECT_EQ(get_atomic_ctr(&counter), 1);
    del_thread(thread);
}

}  // namespace
}  // namespace weft
