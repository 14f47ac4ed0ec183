/*
 * Carries out the get and put calls of an adapter, from the first movement of data to the commit
 * or rollback. MoveData receives each call and lets Transport move data or SettleTransfer end what
 * is open. The Transfer stays in the adapter's record between calls as long as its work is open.
 * Begin must succeed before Move, since it finds the source event and the connection; Move begins
 * a transaction when one is needed. Settle, Commit or Abandon then ends the work, and Release
 * gives the connection back, so it comes last.
 */
#include "resources/resourcehub/transfer.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "formats/adapters.h"
#include "host/remarks.h"
#include "platform/object_values.h"
#include "resources/resourcehub/failure_counts.h"
#include "resources/resourcehub/hub.h"

namespace weft::resources {
namespace {

constexpr const char *kModule = "rmgetput", *kGlobal = "rmgtx";
constexpr uint8_t kSettles = 1;  ///< the bit of flags that ask for no data
constexpr int64_t kUnlimited = std::numeric_limits<int>::max();

}  // namespace

Transfer::Transfer(Hub& hub, AdapterRecord& record, Direction direction)
    : hub_(hub),
      record_(record),
      adapter_(record.object),
      direction_(direction),
      group_(hub.connections->Of(*record.type)) {}

// Once a call reports a failed connection or an exception, isDead_ stays set whatever later calls
// return, and Release hands it to the group with the connection.
int32_t Transfer::Call(PluginCall call, const std::function<int32_t()>& body, int number) {
    const int32_t result = CallPlugin(hub_, call, {*record_.type, adapter_, connection_.get(), number}, body);
    isDead_ |= result == QPI_CONNECTION_FAILED || result == QPI_EXCEPTION;
    return result;
}

/// Most adapters do not listen to this.
void Transfer::Notify(int code) {
    // The result is dropped, but a failure can still mark the connection dead through Call.
    Call(
        PluginCall::OnNotify, [&] { return qpiObjectOnNotify(adapter_, code, 0, connection_->object); }, code);
}

// The event is taken first because it may bring the connection of its listener. On failure
// connection_ is still null, which EndTransaction and Release tolerate as long as no transaction
// is open.
int32_t Transfer::Begin() {
    int32_t result = ParseCommand(hub_, *record_.type, adapter_, direction_ == Direction::Get, listen_);
    if (result < 0) return result;
    if (listen_.event)
        if (result = TakeEvent(); result < 0) return result;

    if (event_ && event_->connection) {
        connection_ = event_->connection;
        // Keeps Release from giving the group a connection that this transfer did not acquire from
        // it.
        isListeners_ = true;
        return QPI_SUCCESS;
    }
    connection_ = group_.Acquire(group_.RequestOf(record_.type, adapter_));
    if (connection_) return QPI_SUCCESS;
    hub_.Trace({kModule, 3510}, "%s", direction_ == Direction::Get ? "GET" : "PUT");
    return QPI_CONNECTION_FAILED;
}

/// The adapter finds the messages that its listener got, in place of its own.
int32_t Transfer::TakeEvent() {
    event_ = hub_.events->Find(listen_.event);
    if (!event_) {
        qpiObjectSetError(adapter_, QPI_INVALID_ARGUMENT, "RMGetPutResource:  Invalid source event");
        return QPI_INVALID_ARGUMENT;
    }
    // The adapter's own collection is remembered here, so that GiveEventBack can put it back when
    // the transfer ends.
    qpiPropertyGetObject(adapter_, QPI_ADAPT_MESSAGES, 0, &ownMessages_);
    qpiMsgCollGotoFirst(event_->messages);
    return qpiPropertySetObject(adapter_, QPI_ADAPT_MESSAGES, 0, event_->messages);
}

/// What was rolled back may be asked for again.
void Transfer::GiveEventBack(Outcome outcome) {
    if (!event_) return;
    if (outcome == Outcome::RollBack) event_->Restore();
    // The adapter has its own messages again before a commit ends the event that lent it the
    // others.
    qpiPropertySetObject(adapter_, QPI_ADAPT_MESSAGES, 0, ownMessages_);
    if (outcome == Outcome::Commit) hub_.events->End(listen_.event);
    event_ = nullptr;
}

int32_t Transfer::BeginTransaction() {
    const bool isGlobal = IntegerOf(adapter_, QPI_ADAPT_GLOBAL_TX) != 0;
    if (isGlobal) hub_.Trace({kGlobal, 529}, "%p", MapOf(adapter_));
    const int32_t result =
        Call(PluginCall::BeginTrans, [&] { return qpiAdaptBeginTransaction(adapter_, connection_->object); });
    if (isGlobal) hub_.Trace({kGlobal, 530}, "%p rc=%d", MapOf(adapter_), result);
    // QPI_ILLEGAL_CALL does not stop the transfer: the work counts as open, and EndTransaction
    // turns the same answer into success. After any other failure nothing is open, so Abandon asks
    // the plug-in for no rollback.
    if (result < 0 && result != QPI_ILLEGAL_CALL) return result;
    SetOpen(true);
    Notify(direction_ == Direction::Get ? kGetBegins : kPutBegins);
    return QPI_SUCCESS;
}

// Gathers what has moved since the last settling: after bursts of 10 and 5 messages without one, a
// rollback takes 15 from the counts.
void Transfer::CountMoved(int messages) {
    group_.CountMoved(messages, false);
    unsettled_ += messages;
}

int32_t Transfer::EndTransaction(Outcome outcome, bool isLast) {
    const int messages = std::exchange(unsettled_, 0);
    if (outcome == Outcome::RollBack) group_.CountUndone(messages);
    // Events are dealt with before the check for a transaction, since a transfer may have an event
    // without one. At the end of a mere burst the event stays with the transfer for the next
    // burst.
    if (isLast) {
        GiveEventBack(outcome);
    } else if (event_) {
        event_->EndBurst(outcome == Outcome::RollBack);
    }
    if (!hasTransaction_) return QPI_SUCCESS;
    // Closed before the plug-in is asked, so the work no longer counts as open even when the
    // plug-in fails to end it.
    SetOpen(false);
    Notify(direction_ == Direction::Get ? kGetEnds : kPutEnds);
    constexpr int kCommits = 0, kRollsBack = 1;
    const int action = outcome == Outcome::Commit ? kCommits : kRollsBack;
    const bool isGlobal = IntegerOf(adapter_, QPI_ADAPT_GLOBAL_TX) != 0;
    if (isGlobal) hub_.Trace({kGlobal, 531}, "%p %d", MapOf(adapter_), action);
    const int32_t result = Call(
        PluginCall::EndTrans, [&] { return qpiAdaptEndTransaction(adapter_, connection_->object, action); }, action);
    if (isGlobal) hub_.Trace({kGlobal, 532}, "%p rc=%d", MapOf(adapter_), result);
    return result == QPI_ILLEGAL_CALL ? static_cast<int32_t>(QPI_SUCCESS) : result;
}

// Rolls back only when the map has an error code and the adapter is set to roll back on failure; a
// failed map with another setting still commits. Work shared with other calls is left alone here.
int32_t Transfer::Settle(bool isLast) {
    if (IsPartOfOthers()) return QPI_SUCCESS;
    const bool hasFailed = IntegerOf(MapOf(adapter_), QPI_ERROR_CODE) != 0;
    const bool isUndone = hasFailed && IntegerOf(adapter_, QPI_ADAPT_ON_FAILURE) == kRollBack;
    return EndTransaction(isUndone ? Outcome::RollBack : Outcome::Commit, isLast);
}

void Transfer::SetOpen(bool isOpen) {
    // Only a change is counted, so closing twice subtracts once. The connection is also needed
    // only then, which lets Release run after a Begin that found none.
    if (std::exchange(hasTransaction_, isOpen) != isOpen)
        group_.CountWork(*connection_, MapOf(adapter_), isOpen ? 1 : -1);
}

// Compares the open work of this map on the connection with this transfer's own share, 1 or 0.
// With its own transaction open, a count of 1 is its own and a count of 2 means somebody else's as
// well. The connection is tested first because Begin may have failed.
bool Transfer::IsPartOfOthers() const {
    return connection_ && IsRulesCall(*record_.type, adapter_) &&
           group_.OpenWork(*connection_, MapOf(adapter_)) > int{hasTransaction_};
}

void Transfer::Release() {
    // Must come before connection_ is emptied, because the count of open work is kept by
    // connection.
    SetOpen(false);
    const std::shared_ptr<Connection> connection = std::exchange(connection_, nullptr);
    if (connection && !isListeners_) group_.Release(connection, isDead_);
}

void Transfer::Abandon() {
    // The result of the rollback is dropped; Transport goes on returning the failure that led
    // here.
    EndTransaction(Outcome::RollBack);
    Release();
}

int32_t Transfer::Move(bool isBurst) {
    // A rule may ask thousands of times: each wakes the connection's thread once.
    const auto move = [&] { return MoveHere(isBurst); };
    return IsRulesCall(*record_.type, adapter_) ? RunInThreadOf(connection_.get(), move) : move();
}

int32_t Transfer::MoveHere(bool isBurst) {
    // Also true again after a burst was settled, since that closes the transaction but keeps the
    // transfer: the next burst begins a new one.
    if (record_.type->HasTransactions() && !hasTransaction_)
        if (const int32_t result = BeginTransaction(); result < 0) return result;
    int32_t result;
    if (direction_ == Direction::Put) {
        QPIOBJ* input = nullptr;
        // The plug-in reads from the beginning, wherever the stream's position was left.
        if (qpiAdaptGetInputStreamObject(adapter_, &input) == QPI_SUCCESS) qpiStreamSeek(input, 0, QPI_SEEK_START);
        result = Call(PluginCall::Put, [&] { return record_.type->Put(adapter_, connection_->object, isBurst); });
    } else {
        QPIOBJ* output = nullptr;
        if (qpiAdaptGetOutputStreamObject(adapter_, &output) == QPI_SUCCESS) qpiStreamSetSize(output, 0);
        // Adapters that do not get messages take GetRows even with an event; the others work
        // through the event's messages or listen for new ones.
        result = !record_.type->GetsMessages() ? GetRows(isBurst) : event_ ? GetEvent(isBurst) : Listen(isBurst);
        if (result == QPI_ALL_DATA) isAtEnd_ = true;
        if (output) qpiStreamSeek(output, 0, QPI_SEEK_START);
    }
    // Stays set after one good move; from then on Transport does not abandon the transfer when a
    // later move fails.
    hasMoved_ |= result >= 0;
    // An adapter of the old form tells only now whether it left something open.
    if (!record_.type->IsOpen(adapter_)) SetOpen(false);
    return result;
}

int32_t Transfer::Get(bool isBurst) {
    return Call(PluginCall::Get, [&] { return record_.type->Get(adapter_, connection_->object, isBurst); });
}

/// Of a database. An event only tells that there are some.
int32_t Transfer::GetRows(bool isBurst) {
    if (!event_) return Get(isBurst);
    int64_t count = 0;
    const int32_t result = GetMessages(isBurst, kUnlimited, count);
    // With an event, the end is a get that brought neither a counted message nor any data.
    isAtEnd_ = result >= 0 && count == 0;
    return result;
}

/// An adapter that gives data and does not count them has got one message.
int32_t Transfer::GetMessages(bool isBurst, int64_t wanted, int64_t& count) {
    QPIOBJ* output = nullptr;
    int before = 0, after = 0;
    qpiAdaptGetOutputStreamObject(adapter_, &output);
    qpiStreamGetSize(output, &before);
    SetInteger(adapter_, QPI_ADAPT_QUANTITY, wanted == kUnlimited ? 0 : static_cast<int>(wanted));
    // Reset before each get, so that the count of an earlier one is not taken for this one's.
    SetInteger(adapter_, QPI_ADAPT_NUM_MESSAGES, 0);
    Remarks* const remarks = RemarksOfThread::Current();
    std::vector<SourcePart> parts;
    // Earlier parts are set aside, so that an empty list after the get shows that the plug-in
    // named none itself.
    if (remarks) parts.swap(remarks->parts);
    const int32_t result = Get(isBurst);
    qpiStreamGetSize(output, &after);
    if (remarks) {
        // The growth of the output then stands for one part: from 100 to 350 bytes it is a part of
        // 250.
        if (remarks->parts.empty() && after > before)
            remarks->parts.push_back({{}, static_cast<uint64_t>(after - before)});
        // The earlier parts go back in front, which keeps the parts in the order of the data.
        remarks->parts.insert(remarks->parts.begin(), parts.begin(), parts.end());
    }
    count = std::max(IntegerOf(adapter_, QPI_ADAPT_NUM_MESSAGES), int{after > before});
    return result;
}

/// A fetch unit of them in a burst.
int64_t Transfer::MostMessages(bool isBurst) const {
    const int unit = isBurst ? IntegerOf(adapter_, QPI_ADAPT_FETCH_UNIT) : 0;
    return unit > 0 ? unit : kUnlimited;
}

/// Nothing new is listened for: what comes now belongs to the next event.
int32_t Transfer::GetEvent(bool isBurst) {
    // With 5 messages in the event and a fetch unit of 3, wanted is 3 in a burst; after a get of 2
    // the next one asks for 1.
    const int64_t wanted = std::min<int64_t>(event_->Count(), MostMessages(isBurst));
    int64_t total = 0;
    int32_t result = QPI_SUCCESS;
    while (result == QPI_SUCCESS && total < wanted && event_->Count() > 0) {
        int64_t count = 0;
        result = GetMessages(isBurst, wanted - total, count);
        const bool isCounted = IntegerOf(adapter_, QPI_ADAPT_NUM_MESSAGES) > 0;
        const bool isTaken = event_->TakeOut();
        hasTaken_ |= isTaken;
        total += count;
        // Some adapters fetch by themselves what the event only tells of.
        if (count == 0 || !(isCounted || isTaken)) break;
    }
    // Each get has overwritten the number, so the total is written at the end; MoveData reads it
    // for the counts.
    SetInteger(adapter_, QPI_ADAPT_NUM_MESSAGES, static_cast<int>(total));
    isAtEnd_ = result >= 0 && total == 0;
    const bool isLast = isAtEnd_ || !isBurst;
    // Messages left over are reported only at the last get, and only if some were taken out
    // before, in this burst or an earlier one. An adapter that fetches by itself and takes none
    // out gets no such warning.
    return result >= 0 && isLast && hasTaken_ && event_->Count() > 0 ? static_cast<int32_t>(RM_NOT_ALL_MESSAGES)
                                                                     : result;
}

bool Transfer::GoesOn() const {
    return !IsClosing() && MayWait(adapter_, "Retrieving %s data", record_.type->Name());
}

/// Sleeps, but not longer than the map goes on; false when it does not.
bool Transfer::Pause(std::chrono::milliseconds time) const {
    constexpr std::chrono::milliseconds kStep(100);
    while (time.count() > 0 && GoesOn()) {
        // Short steps let a closing or an ended map be noticed early: 250 ms are slept as 100, 100
        // and 50.
        Sleep(std::min(kStep, time));
        time -= kStep;
    }
    return GoesOn();
}

std::chrono::milliseconds Transfer::TimeLeft() {
    const auto now = std::chrono::steady_clock::now();
    // The first call fixes the end, and later bursts of the same transfer use up the same time
    // instead of starting it anew.
    if (!listenEnd_) listenEnd_ = now + std::chrono::seconds(listen_.seconds);
    return std::max(std::chrono::ceil<std::chrono::milliseconds>(*listenEnd_ - now), std::chrono::milliseconds(0));
}

/// Gets messages until there are enough of them, or the time is over. In bursts, a fetch unit of them at a time.
int32_t Transfer::Listen(bool isBurst) {
    const bool waits = listen_.seconds > 0;  // else the adapter itself does, as long as it likes
    const int64_t most = MostMessages(isBurst);
    int64_t total = 0;
    while (!isAtEnd_ && total < most) {
        // Rounded up: with 300 ms left the adapter is told to listen for 1 second, not 0.
        const int seconds = waits ? static_cast<int>(std::chrono::ceil<std::chrono::seconds>(TimeLeft()).count()) : 0;
        SetInteger(adapter_, QPI_ADAPT_LISTEN_TIME, waits ? seconds : listen_.seconds);
        int64_t count = 0;
        // kUnlimited must not be reduced by the total: GetMessages recognises it by its exact
        // value and passes it on as 0.
        const int64_t open = most == kUnlimited ? most : most - total;
        const int32_t result =
            GetMessages(isBurst, listen_.quantity > 0 ? std::min<int64_t>(open, listen_.quantity) : open, count);
        if (result < 0) return result;
        total += count;
        if (listen_.quantity > 0) {
            // Counts down across bursts: of 5 wanted, a get of 3 leaves 2. A quantity that was 0
            // from the start sets no end, hence the test around this.
            listen_.quantity = static_cast<int>(std::max<int64_t>(listen_.quantity - count, 0));
            isAtEnd_ = listen_.quantity == 0;
        }
        // An adapter that does the waiting itself and comes back with nothing is done; otherwise
        // an empty get only leads to a pause.
        isAtEnd_ |= result == QPI_ALL_DATA || (count == 0 && !waits);
        if (isAtEnd_) break;
        // After messages the next get follows at once; after an empty one the pause is cut to the
        // time left.
        const bool goesOn = waits && count == 0 ? Pause(std::min(hub_.settings.pollMinimum, TimeLeft())) : GoesOn();
        if (!goesOn) return QPI_MAP_RUN_FAILED;
        isAtEnd_ = waits && TimeLeft().count() == 0;
    }
    SetInteger(adapter_, QPI_ADAPT_NUM_MESSAGES, static_cast<int>(total));
    // A burst asked for after the end skips the loop and gets RM_NO_MESSAGES.
    return total > 0 ? static_cast<int32_t>(QPI_SUCCESS) : static_cast<int32_t>(RM_NO_MESSAGES);
}

// ---------------------------------------------------------------------------------- One call of the exported functions

std::string ErrorTextOf(QPIOBJ* adapter, int32_t result) {
    const int code = IntegerOf(adapter, QPI_ERROR_CODE);
    // When the adapter has set this very code itself, its own text goes first, as further down.
    if (result == RM_NO_MESSAGES && code != result) return "No messages were retrieved.";
    if (result == RM_NOT_ALL_MESSAGES && code != result) return "Messages were retrieved but not processed.";
    const std::string text = GetAdptMaskedCmd(TextOf(adapter, QPI_ERROR_MSG));
    // The adapter's text counts only if its code and the result are both negative or both not, so
    // a warning's text does not explain a failure.
    if (!text.empty() && (code < 0) == (result < 0)) return text;
    const std::string platformText = qpiErrorGetText(result);
    // A code without a text of its own is recognised by getting the text of the unknown error; its
    // number is then appended.
    const bool isUnknown = result != QPI_UNKNOWN_ERROR && platformText == qpiErrorGetText(QPI_UNKNOWN_ERROR);
    return isUnknown ? platformText + " " + std::to_string(result) : platformText;
}

namespace {

int32_t SettleTransfer(AdapterRecord& record, uint8_t& flags) {
    // flags is both question and answer, so it is read before it is cleared. Any settling other
    // than RM_CALL_END ends only a burst.
    const bool isLast = flags == RM_CALL_END;
    flags = 0;
    if (!record.transfer) return QPI_ILLEGAL_CALL;
    const int32_t result = record.transfer->Settle(isLast);
    if (result == QPI_CONNECTION_FAILED) flags = RM_CONNECTION_LOST;
    if (isLast) {
        record.transfer->Release();
        record.transfer = nullptr;
    } else {
        // The transfer and its connection are kept for the next burst, so a call with RM_CALL_END
        // must still follow.
        flags |= RM_TRANSACTION_OPEN;
    }
    return result;
}

/// Whether the work stays open until the caller settles it.
bool StaysOpen(const AdapterRecord& record, bool isBurst) {
    if (isBurst) return true;
    // Outside a burst, an open transaction waits for the caller only if the adapter rolls back on
    // failure, since Settle then needs the map's error code.
    return record.transfer->IsOpen() && record.type->Id() != CARD_ADAPTER_STREAM_ADAPTER &&
           IntegerOf(record.object, QPI_ADAPT_ON_FAILURE) == kRollBack;
}

int32_t Transport(Hub& hub, AdapterRecord& record, Direction direction, uint8_t& flags) {
    const bool isBurst = (flags & RM_CALL_BURST) != 0;
    flags = 0;
    int32_t result = QPI_SUCCESS;
    if (!record.transfer) {
        record.transfer = std::make_unique<Transfer>(hub, record, direction);
        // A failed Begin still leaves a transfer in the record; the branches below abandon and
        // remove it.
        result = record.transfer->Begin();
    }
    Transfer& transfer = *record.transfer;
    const bool hasMovedBefore = transfer.HasMoved();
    if (result >= 0) result = transfer.Move(isBurst);
    if (transfer.IsAtEnd()) flags |= RM_NO_MORE_DATA;
    if (transfer.HasLostConnection()) flags |= RM_CONNECTION_LOST;
    if (transfer.IsPartOfOthers()) {
        transfer.Release();  // a map may ask millions of them, and one that fails undoes nothing of what others did
    } else if (result < 0 && !hasMovedBefore) {
        transfer.Abandon();
    } else if (StaysOpen(record, isBurst)) {
        flags |= RM_TRANSACTION_OPEN;
        return result;
    } else {
        // A failed commit replaces the result, while a successful one does not hide an earlier
        // failure or warning.
        const int32_t settled = transfer.Commit();
        if (settled < 0) result = settled;
        transfer.Release();
    }
    // Destroys what the reference above names. Only work that stays open has returned before this
    // and keeps its transfer.
    record.transfer = nullptr;
    return result;
}

}  // namespace

namespace {

constexpr int32_t kMoveMessage = 1523;

/// "CBE": continues, in bursts, at its end; small letters where it is not so.
void TraceMove(Hub& hub, const AdapterRecord& record, char sign, uint8_t flags, int32_t result) {
    // Asked first, so that an unwanted line costs none of the property reads below.
    if (!hub.WantsTrace(kMoveMessage)) return;
    constexpr std::pair<int, const char*> kScopes[] = {{1, "map"}, {2, "burst"}, {4, "card"}};
    QPIOBJ *adapter = record.object, *map = MapOf(adapter), *card = CardOf(adapter);
    const int scope = IntegerOf(adapter, QPI_ADAPT_SCOPE);
    const auto* named = std::ranges::find(kScopes, scope, &std::pair<int, const char*>::first);
    hub.Trace({kModule, kMoveMessage},
              "%cRMGPR: %c%c%c adpt=%p(%s) card=%p(%d) map=%p(%d) scope=%s(%d) ret=%d rc=%d gp=%p", sign,
              flags & RM_TRANSACTION_OPEN ? 'C' : 'c', IntegerOf(card, QPI_CARD_MODE, 1) == 0 ? 'B' : 'b',
              flags & RM_NO_MORE_DATA ? 'E' : 'e', adapter, record.type->Name(), card, IntegerOf(card, QPI_CARD_NUMBER),
              map, IntegerOf(map, QPI_MAP_INSTANCE), named == std::end(kScopes) ? "unknown" : named->second, scope,
              IntegerOf(map, QPI_ERROR_CODE), result, record.transfer.get());
}

}  // namespace

int32_t MoveData(Hub& hub, AdapterRecord& record, Direction direction, uint8_t& flags) {
    QPIOBJ *adapter = record.object, *map = MapOf(adapter);
    const CurrentInstance current(IntegerOf(map, QPI_MAP_INSTANCE, kNoInstance));
    TraceMove(hub, record, '+', flags, 0);

    // Kept in a variable because both calls below clear flags and write their answer into it.
    const bool settles = (flags & kSettles) != 0;
    if (!record.transfer) {
        const std::string command = GetAdptMaskedCmd(TextOf(adapter, QPI_ADAPT_COMMAND_LINE));
        TheAdapterObjects().SetUse(adapter, std::make_shared<AdapterUse>(AdapterUse{
                                                IntegerOf(map, QPI_MAP_WATCH_NUMBER), IntegerOf(map, QPI_MAP_INSTANCE),
                                                direction == Direction::Put, record.type->Name(), command}));
    }
    // Clears the code and text of the previous call, so that what is read after the move belongs
    // to this one.
    qpiObjectSetError(adapter, QPI_SUCCESS, "");
    int32_t result = settles ? SettleTransfer(record, flags) : Transport(hub, record, direction, flags);
    // With a warning the work is done, and the adapter's object tells what is amiss.
    if (const int warning = IntegerOf(adapter, QPI_ERROR_CODE); result >= 0 && warning > 0) result = warning;
    if (!record.transfer) TheAdapterObjects().SetUse(adapter, nullptr);
    if (settles && result == QPI_ILLEGAL_CALL) hub.Trace({kModule, 4516}, "%p", adapter);

    if (!settles && record.type->Id() != CARD_ADAPTER_STREAM_ADAPTER) {
        const int messages = std::max(IntegerOf(adapter, QPI_ADAPT_NUM_MESSAGES), 1);
        // While the transfer is open it counts the messages itself, because a rollback may take
        // them back; otherwise they go straight to the group, as failed if the result is negative.
        if (record.transfer && result >= 0) {
            record.transfer->CountMoved(messages);
        } else {
            hub.connections->Of(*record.type).CountMoved(messages, result < 0);
        }
        if (result < 0) hub.failures->Count(hub, *record.type, result);
    }
    // Warnings set the last error too, not just negative results.
    if (result != QPI_SUCCESS) SetLastError(ErrorTextOf(adapter, result));
    TraceMove(hub, record, '-', flags, result);
    return result;
}

}  // namespace weft::resources
