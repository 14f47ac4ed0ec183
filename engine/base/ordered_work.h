// Work in pieces: the caller's thread fills them and takes them back in their order, other threads do what is between.
//
//     DoInOrder<Block>(threads, [&](Block& block) { return Read(block); },      // false: there are no more
//                               [](Block& block) { Scan(block); },              // on any thread
//                               [&](Block& block) { return Keep(block); });     // false: the others do not count
//
// With one thread everything happens on the caller's. An exception of a step ends the work and reaches the caller.

#pragma once

#include <algorithm>
#include <condition_variable>
#include <cstddef>
#include <cstdlib>
#include <exception>
#include <memory>
#include <mutex>
#include <vector>

#include "host/remarks.h"
#include "host/threads.h"

namespace weft::engine {

/// How large a piece is: as usual, or what WEFT_SLICE says, for trials with few data.
inline size_t PieceSize(size_t usual) {
    static const char* const text = std::getenv("WEFT_SLICE");
    return text ? std::max<size_t>(std::strtoul(text, nullptr, 10), 1) : usual;
}

template <class Piece>
struct PieceInWork {
    Piece piece;
    bool isDone = false;
    std::exception_ptr failure;
};

template <class Piece, class Fill, class Work, class Take>
void DoAlone(const Fill& fill, const Work& work, const Take& take) {
    Piece piece;
    while (fill(piece)) {
        work(piece);
        if (!take(piece)) break;
    }
}

template <class Piece, class Fill, class Work, class Take>
void DoInOrder(size_t threads, const Fill& fill, const Work& work, const Take& take) {
    if (threads < 2) return DoAlone<Piece>(fill, work, take);
    using Slot = PieceInWork<Piece>;
    const size_t count = 3 * threads;  // enough for the others while the caller's thread helps with one
    std::vector<Slot> slots(count);
    std::mutex lock;
    std::condition_variable filled, done;
    size_t given = 0, begun = 0;  // pieces so far
    bool isOver = false;

    /// The next piece that nobody has begun. A failure waits for its turn: pieces before it may end the work.
    const auto doNext = [&](std::unique_lock<std::mutex>& guard) {
        Slot& slot = slots[begun++ % count];
        guard.unlock();
        try {
            work(slot.piece);
        } catch (...) {
            slot.failure = std::current_exception();
        }
        guard.lock();
        slot.isDone = true;
        done.notify_one();
    };
    Remarks* const remarks = RemarksOfThread::Current();
    const auto run = [&]() -> uint32_t {
        const RemarksOfThread listening(remarks);
        std::unique_lock guard(lock);
        for (;;) {
            filled.wait(guard, [&] { return isOver || begun < given; });
            if (begun == given) return 0;
            doNext(guard);
        }
    };
    std::vector<Thread> workers;
    workers.reserve(threads);

    std::exception_ptr failure;
    size_t taken = 0;
    try {
        for (bool hasMore = true;;) {
            while (hasMore && given - taken < count) {
                Slot& slot = slots[given % count];
                slot.isDone = false;
                hasMore = fill(slot.piece);
                if (!hasMore) break;
                {
                    const std::lock_guard guard(lock);
                    ++given;
                }
                filled.notify_one();
                // One for each of the first pieces: it finds something to do at once.
                if (workers.size() + 1 < threads)
                    if (Thread worker = Thread::Start(run)) workers.push_back(std::move(worker));
            }
            if (taken == given) break;
            Slot& slot = slots[taken % count];
            {
                std::unique_lock guard(lock);
                // Rather than wait, the caller's thread helps.
                while (!slot.isDone && begun < given) doNext(guard);
                done.wait(guard, [&] { return slot.isDone; });
            }
            ++taken;
            if (slot.failure) std::rethrow_exception(slot.failure);
            if (!take(slot.piece)) break;
        }
    } catch (...) {
        failure = std::current_exception();
    }
    {
        const std::lock_guard guard(lock);
        isOver = true;
        begun = given;
    }
    filled.notify_all();
    for (Thread& worker : workers) worker.Join();
    if (failure) std::rethrow_exception(failure);
}

}  // namespace weft::engine
