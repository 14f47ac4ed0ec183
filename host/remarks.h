// What a run has lost, or what else people should hear of it, though no return code tells it. Any module says it where
// it happens, on the thread that works for the run:
//
//     TellLoss("DBLOOKUP failed", "Connection refused");     // data are missing, or are not what they were
//     TellRemark("old.log stays", "Permission denied");      // no data were lost
//
// "done, but DBLOOKUP failed 3 times: Connection refused": the same words are told once. Whoever runs a map shows them
// to people; a loss fails the run where its settings say so, before any target is replaced. Nobody hears what is told
// on a thread that works for no run.
//
//     Remarks remarks;
//     const RemarksOfThread listening(remarks);  // until it goes; carried on to threads that take over work
#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace weft {

/// `what` names the thing and what became of it, `why` the reason, which may be empty. Never with a secret.
void TellLoss(std::string_view what, std::string_view why = {});
void TellRemark(std::string_view what, std::string_view why = {});

/// Waits before the next attempt at what failed for a passing reason. False, and soon, when there is to be none:
/// `goesOn` is asked as well as the program and whoever hears the remarks. Without a reason it is a usual wait, of
/// which nobody needs to hear.
bool WaitToRetry(std::chrono::milliseconds time, std::string_view why, const std::function<bool()>& goesOn = {});
/// The same for a server that takes nobody more: over as soon as MakeRoom gives true.
bool WaitForRoom(std::chrono::milliseconds time, std::string_view why);

/// Ends a connection to the server that refused one more, where this process has one that lies idle. False when it has
/// none.
bool MakeRoom();
/// The same where other runs of this process work there: waits until one of them has done with its connection.
bool AwaitRoom(const std::string& why);

/// Who keeps such connections says how, for the calling thread.
class RoomOfThread {
  public:
    RoomOfThread(std::function<bool()> make, std::function<bool(const std::string& why)> await);
    ~RoomOfThread();
    RoomOfThread(const RoomOfThread&) = delete;
    RoomOfThread& operator=(const RoomOfThread&) = delete;

  private:
    friend bool MakeRoom();
    friend bool AwaitRoom(const std::string& why);
    const std::function<bool()> make_;
    const std::function<bool(const std::string& why)> await_;
    const RoomOfThread* const before_;
};

/// The run waits for somebody who has been silent for a while. People shall know for whom; the wait goes on.
void TellSilence(const std::string& who);
/// The run takes long for this reason. It is no remark, as nothing about its result is. False when nobody hears it.
bool TellDelay(const std::string& why);

/// A file of several that an adapter gives as one source.
struct SourcePart {
    std::string name;
    uint64_t size = 0;
};
/// So that people learn in which of them something is wrong.
void TellParts(std::vector<SourcePart> parts);
/// The source is a query that removes the rows it gives, or changes them.
void TellRowsTaken();

/// Times came in without their zone, as clocks with these offsets show them. Who stores some may ask for the last ones.
void TellClocks(const std::string& offsets);
std::string ToldClocks();

/// What was begun met the work of others, as in a deadlock, and nothing of it is left: a moment later it may succeed.
void TellConflict();
/// While it lives, part of what the run makes may be stored for good before its end: another attempt would store it
/// again.
class StoringPart {
  public:
    StoringPart();
    ~StoringPart();
    StoringPart(const StoringPart&) = delete;
    /// It is there, or nobody will ever know.
    void Keep() { isKept_ = true; }

  private:
    bool isFirst_ = false;  ///< no other one lives around it
    bool isKept_ = false;
};

/// Any thread may call.
class Remarks {
  public:
    /// `Value` is a loss within the data of an output card: nobody hears of it when that is not written after all.
    enum class Kind : uint8_t { Value, Loss, Remark };

    Remarks() = default;
    /// Before any thread tells something.
    Remarks(Remarks&& other) noexcept
        : conflicts(other.conflicts.load()),
          stored(other.stored.load()),
          lists_(std::move(other.lists_)),
          isEmpty_(other.isEmpty_.load()) {}

    void Add(Kind kind, std::string_view what, std::string_view why = {});
    /// As many as that, of which nothing else is known.
    void AddUnnamed(Kind kind, uint64_t count);
    /// Those of a part of the work; `origin` then stands in front of each, once for parts of the same name.
    void Add(const Remarks& others, std::string_view origin = {});
    void Clear();
    void Clear(Kind kind);

    /// How many there are, values and others.
    uint64_t Losses() const;
    /// Who runs the map hears of waits, and may end them. Without a time, somebody is silent.
    struct Waits {
        std::function<void(std::chrono::milliseconds time, std::string_view why)> begins;
        std::function<bool()> goOn;
        std::function<void()> end;  ///< the next attempt begins when this returns
        std::function<void()> storesPart;
    };
    Waits waits;
    std::vector<SourcePart> parts;  ///< of the source that was fetched last
    bool takesRows = false;         ///< the same source; see TellRowsTaken
    std::atomic<uint32_t> conflicts = 0;
    enum class Stored : uint8_t { Nothing, Perhaps, Part };
    std::atomic<Stored> stored = Stored::Nothing;  ///< before the run's end

    /// For people: losses first, and only the first different ones of each kind; then how many more there are.
    std::vector<std::string> Lines() const;

    void SetClocks(const std::string& offsets);
    std::string Clocks() const;

  private:
    struct Remark {
        std::string what, why;
        uint64_t count;
    };
    struct List {
        std::vector<Remark> first;
        uint64_t count = 0;  ///< of all, also of those that are not kept
    };
    static void AddTo(List& list, std::string_view what, std::string_view why, uint64_t count);
    List& Of(Kind kind) { return lists_[static_cast<size_t>(kind)]; }

    mutable std::mutex lock_;
    std::array<List, 3> lists_;  ///< by kind
    std::string clocks_;
    /// Nearly always, and small runs ask many times: that needs no lock. Changes under it.
    std::atomic<bool> isEmpty_ = true;
};

/// What the calling thread tells goes there while this lives; null: nobody hears it.
class RemarksOfThread {
  public:
    explicit RemarksOfThread(Remarks* remarks);
    explicit RemarksOfThread(Remarks& remarks) : RemarksOfThread(&remarks) {}
    ~RemarksOfThread();
    RemarksOfThread(const RemarksOfThread&) = delete;
    RemarksOfThread& operator=(const RemarksOfThread&) = delete;

    /// Where the calling thread's remarks go now.
    static Remarks* Current();

  private:
    Remarks* const before_;
};

}  // namespace weft
