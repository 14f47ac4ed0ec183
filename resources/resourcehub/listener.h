// One thread that listens through one connection, for one adapter or for several that watch the same.
//
// Adapters come and go between two listens. Whoever takes one away ends a running listen by OnNotify and waits until
// the connection is closed, as the adapter may have opened it.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "host/threads.h"
#include "resources/resourcehub/adapter_chain.h"
#include "resources/resourcehub/adapter_objects.h"
#include "resources/resourcehub/connections.h"
#include "resources/resourcehub/listen_options.h"

namespace weft::resources {

class DetailsBlock;

/// An input card of a watched map.
struct Watch {
    QPIOBJ* map = nullptr;
    uint16_t watch = 0, card = 0;  ///< as in TriggerEvent
    QPIOBJ* cardAdapter = nullptr;
    std::string command;                     ///< of the card, as its run is to get it
    std::unique_ptr<ChainedCard> transport;  ///< of a command that names one: its adapter listens
    std::shared_ptr<AdapterRecord> adapter;  ///< that listens
    ListenOptions options{};

    // Of its listener.
    int pauses = 0;
    bool isWorking = false;
    int64_t since = 0;                                                  ///< of its state, in seconds since 1970
    std::optional<std::chrono::steady_clock::time_point> firstMessage;  ///< of those that wait for more

    /// As RM_DETAILS_ACTIVE_TRIGGERS has it.
    void AddTo(DetailsBlock& block) const;
};

class Listener {
  public:
    Listener(Hub& hub, std::unique_ptr<Watch> first);
    Listener(const Listener&) = delete;
    ~Listener();

    /// Whether this thread is one that listens: it cannot wait for its own end.
    static bool IsCurrent();

    /// Takes the watch when its adapter can listen together with the others.
    bool Join(std::unique_ptr<Watch>& watch);
    /// Takes out all watches that `matches` accepts, and returns when none of them is used any more. False when no
    /// watch is left.
    bool Remove(const std::function<bool(const Watch&)>& matches);
    void Start();
    /// A map's watches rest until as many changes down followed as up.
    void Pause(QPIOBJ* map, int change);
    void PauseAll(bool isPaused);
    /// Listens no more and tells of all that was fetched, paused or not. True once that is done, until then to be
    /// called again; never waits.
    bool Finish();
    template <class Body>
    void ForEach(Body&& body) const {
        const std::lock_guard guard(lock_);
        for (const auto& watch : watches_) body(*watch);
    }

  private:
    using Lock = std::unique_lock<std::mutex>;
    using Watches = std::vector<std::unique_ptr<Watch>>;

    uint32_t Run();
    /// Ends a running listen and closes the connection; the thread rests until Resume.
    void Halt(Lock& lock);
    void Resume();
    bool IsPaused() const;
    /// Asked after every wait. Whoever halted the thread to take its watches away may have finished by then.
    bool MustStop() const { return halts_ > 0 || watches_.empty() || finishing_ || ends_; }
    void Rest(Lock& lock, std::chrono::milliseconds time);
    /// When the first watch has waited long enough for more messages.
    std::chrono::milliseconds UntilLate() const;
    void LeaveConnectionToRuns(Lock& lock);

    /// Counts what came.
    int32_t Listen(Lock& lock, int& messages);
    void Close(Lock& lock);
    /// Also tells whoever watches the process.
    void SetWorking(Lock& lock, int32_t result);
    /// False when there was nothing to tell.
    bool Deliver(Lock& lock);
    void Notify(int code);

    Hub& hub_;
    const std::shared_ptr<AdapterType> type_;
    mutable std::mutex lock_;
    std::condition_variable changed_;
    Watches watches_;
    std::shared_ptr<Connection> connection_;
    bool isInPlugin_ = false;  ///< the thread uses adapters or the connection
    int halts_ = 0;
    bool isPaused_ = false;
    std::optional<std::chrono::steady_clock::time_point> finishing_;  ///< since then
    bool isFinished_ = false;
    bool ends_ = false;
    Thread thread_;
};

}  // namespace weft::resources
