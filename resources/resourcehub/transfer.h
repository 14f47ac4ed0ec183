// The data of one card on their way through its adapter: connection, transaction, and how much is still wanted.
//
// A transfer begins with the first Get or Put and lives until its work is settled: at once, or when the caller knows
// the outcome of the map.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "resources/resourcehub.h"
#include "resources/resourcehub/adapter_objects.h"
#include "resources/resourcehub/connections.h"
#include "resources/resourcehub/events.h"
#include "resources/resourcehub/listen_options.h"

namespace weft::resources {

enum class Direction { Get, Put };

/// RMGetResource and RMPutResource.
int32_t MoveResource(const RMTable* table, QPIOBJ* adapter, Direction direction, uint8_t* flags);
/// The same for one adapter, whatever others its command names.
int32_t MoveData(Hub& hub, AdapterRecord& record, Direction direction, uint8_t& flags);

/// What people hear of an adapter's result: its own text, else that of the platform.
std::string ErrorTextOf(QPIOBJ* adapter, int32_t result);

class Transfer {
  public:
    Transfer(Hub& hub, AdapterRecord& record, Direction direction);
    Transfer(const Transfer&) = delete;

    /// Reads the adapter's command and finds a connection.
    int32_t Begin();
    int32_t Move(bool isBurst);
    int32_t Commit() { return EndTransaction(Outcome::Commit); }
    /// Commits, or rolls back when the map failed and the card wants it.
    int32_t Settle(bool isLast);
    void Release();
    /// Rolls back, when there is something to, and releases.
    void Abandon();

    bool IsOpen() const { return hasTransaction_; }
    bool HasLostConnection() const { return isDead_ && connection_; }
    /// A rule's call to a database in which others of the run have work open: their end is the end of this, too.
    bool IsPartOfOthers() const;
    bool IsAtEnd() const { return isAtEnd_; }
    bool HasMoved() const { return hasMoved_; }
    /// They count as moved until they are rolled back.
    void CountMoved(int messages);

  private:
    enum class Outcome { Commit, RollBack };

    void SetOpen(bool isOpen);
    int32_t MoveHere(bool isBurst);
    int32_t Call(PluginCall call, const std::function<int32_t()>& body, int number = 0);
    void Notify(int code);
    int32_t BeginTransaction();
    int32_t EndTransaction(Outcome outcome, bool isLast = true);
    int32_t TakeEvent();
    void GiveEventBack(Outcome outcome);
    int32_t Get(bool isBurst);
    /// At most `wanted` messages; counts those that came.
    int32_t GetMessages(bool isBurst, int64_t wanted, int64_t& count);
    int32_t GetRows(bool isBurst);
    int32_t GetEvent(bool isBurst);
    int32_t Listen(bool isBurst);
    int64_t MostMessages(bool isBurst) const;
    std::chrono::milliseconds TimeLeft();
    bool GoesOn() const;
    bool Pause(std::chrono::milliseconds time) const;

    Hub& hub_;
    AdapterRecord& record_;
    QPIOBJ* const adapter_;
    const Direction direction_;
    ConnectionGroup& group_;
    std::shared_ptr<Connection> connection_;
    bool isListeners_ = false;  ///< the connection, which then is of no group
    bool hasTransaction_ = false;
    bool isAtEnd_ = false;
    bool hasMoved_ = false;
    bool isDead_ = false;  ///< nobody uses the connection again
    int unsettled_ = 0;    ///< messages that were moved and may be rolled back

    ListenOptions listen_;
    std::optional<std::chrono::steady_clock::time_point> listenEnd_;  ///< from the first Get on
    std::shared_ptr<Event> event_;                                    ///< what a listener has got for this card
    bool hasTaken_ = false;                                           ///< messages out of it
    QPIOBJ* ownMessages_ = nullptr;  ///< the adapter's collection, while that of the event is in its place
};

}  // namespace weft::resources
