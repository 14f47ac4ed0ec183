// Threads that take one piece of work after the other, and end when there is none for a while.
//
//     RunThreads threads;
//     if (std::error_code error = threads.Do([run] { run->Run(); }, true)) ...  // no thread could be started

#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <system_error>
#include <vector>

#include "host/threads.h"

namespace weft::launcher {

class RunThreads {
  public:
    using Work = std::function<void()>;

    RunThreads() = default;
    RunThreads(const RunThreads&) = delete;
    /// Waits for all work.
    ~RunThreads();

    /// `isShared`: the thread may have done other work before, and may do more after it.
    std::error_code Do(Work work, bool isShared);

  private:
    uint32_t Loop(Work work, uint32_t number, bool isShared);
    Work Next();
    void JoinEnded();

    std::mutex lock_;
    std::condition_variable changed_;
    bool ends_ = false;
    std::deque<Work> waiting_;  ///< for threads that are idle
    size_t idle_ = 0;
    uint32_t count_ = 0;                  ///< of threads ever started
    std::map<uint32_t, Thread> threads_;  ///< by number
    std::vector<uint32_t> ended_;         ///< numbers of those that are done
};

}  // namespace weft::launcher
