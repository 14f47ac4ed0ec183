#include "maprun/adapters/adapter_card.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "formats/adapters.h"
#include "formats/run_codes.h"
#include "host/remarks.h"
#include "host/texts.h"
#include "maprun/card_backup.h"
#include "maprun/host_calls.h"
#include "maprun/next_attempt.h"
#include "maprun/outcome.h"

namespace weft::maprun {

// ------------------------------------------------------------------------------------------------------------- stream

uint64_t StreamData::Size() {
    int size = 0;
    return api_.qpiStreamGetSize(stream_, &size) == QPI_SUCCESS ? static_cast<uint64_t>(size) : 0;
}

size_t StreamData::Read(uint64_t at, char* buffer, size_t size) {
    if (at >= Size()) return 0;
    int count = 0;
    const int wanted = static_cast<int>(std::min<size_t>(size, std::numeric_limits<int>::max()));
    const bool done = api_.qpiStreamSeek(stream_, static_cast<int>(at), QPI_SEEK_START) == QPI_SUCCESS &&
                      api_.qpiStreamRead(stream_, buffer, wanted, &count) >= 0;
    if (!done) error_ = make_error_code(std::errc::io_error);
    return done ? static_cast<size_t>(count) : 0;
}

bool StreamData::Write(uint64_t at, const char* data, size_t size) {
    constexpr uint64_t kMost = std::numeric_limits<int>::max();
    if (at + size > kMost) {
        error_ = make_error_code(std::errc::file_too_large);
    } else if (api_.qpiStreamSeek(stream_, static_cast<int>(at), QPI_SEEK_START) != QPI_SUCCESS ||
               api_.qpiStreamWrite(stream_, data, static_cast<int>(size)) != QPI_SUCCESS) {
        error_ = make_error_code(std::errc::io_error);
    }
    return !error_;
}

void StreamData::CutTo(uint64_t size) {
    api_.qpiStreamSetSize(stream_, static_cast<int>(size));
}

// --------------------------------------------------------------------------------------------------------------- card

/// Of the choices that an adapter offers for failures.
constexpr uint16_t kRollsBack = 1;

AdapterCard::AdapterCard(RunFiles& files, RunCard& card, const char* resource)
    : files_(files),
      card_(card),
      use_(std::make_shared<AdapterUse>(AdapterRunOf(files), card, resource)),
      data_(use_->Api(), use_->Data()),
      canRollBack_((AdptGetFlags(card.adapter, AdapterChoice::TargetOnFailure) & kRollsBack) != 0),
      sendsAtEnd_(!card.input && (card.bursts == RunCard::Bursts::Held ||
                                  AdptTestCondition(card.adapter, AdapterAbility::SendsAtEnd))),
      ignoresWarnings_(files.Map()->InfoOf(card).bIgnoreAdapterWarnings != 0) {
    card.database = use_->Origin();
    if (!card.input) data_.CutTo(0);
}

bool AdapterCard::Accept(int32_t result) {
    card_.adapterReturn = result;
    const char* done = card_.input ? "DataRetrievedSuccessfully" : "DataPutSuccessfully";
    card_.message = result == 0 ? Text(done) : use_->Message();
    if (result == 0) return true;
    if (result > 0 && ignoresWarnings_) {
        if (use_->HasWarned()) TellLoss(CardName(card_.input, card_.number), card_.message);
        return true;
    }
    files_.Map()->NoteTrouble(CardName(card_.input, card_.number), card_.message);
    return false;
}

bool AdapterCard::Transfer() {
    const RunCall& call = *files_.Call();
    const MapRun& map = *files_.Map();
    const char* what = card_.input ? "get" : "put";
    const int number = map.IndexOf(card_) + 1;
    TellPhase(call, map, card_.input ? HOST_AT_SOURCE : HOST_AT_TARGET, &card_,
              std::string(GetAdptString(card_.adapter, AdapterText::LongName)).c_str());
    TellTrace(call, kTraceAdapterBegins, FormatTemplate("%s: adpt=%d crd=%d", what, card_.adapter, number));
    EXITPARAM parameters{};
    if (AdptTestCondition(card_.adapter, AdapterAbility::TellsParts)) {
        parameters.dwSize = EXITPARAM_SIZE;
        parameters.lpInternal = files_.Slots().serviceTable;
        parameters.wCardNum = static_cast<uint16_t>(card_.number - 1);
        use_->TellEngine(parameters);
    }
    Remarks& told = files_.Map()->remarks;
    told.parts.clear();
    told.takesRows = false;
    const int32_t result = use_->Transfer(card_.inBursts && !sendsAtEnd_);
    files_.Map()->sent.isStored |= told.stored == Remarks::Stored::Part;
    card_.parts = std::exchange(told.parts, {});
    files_.Map()->bursts.takesRows |= card_.input && use_->HasMore() && told.takesRows;
    if (use_->HasLostConnection()) NoteLostConnection(*files_.Map(), card_.adapter);
    TellTrace(call, kTraceAdapterEnds, FormatTemplate("%s: adpt=%d crd=%d rc=%d", what, card_.adapter, number, result));
    // Only the outermost map knows what becomes of a transaction that lasts as long as the maps around this one.
    if (use_->IsOpen() && card_.scope == CardScope::Map && call.depth != 0 && !isHandedOver_) {
        call.chain->transactions.push_back({use_, 0});
        isHandedOver_ = true;
    }
    if (card_.input && map.IsDumped() && result >= 0)
        use_->Api().qpiStreamToFile(use_->Data(), call.dump->NameForInput(files_.Map()->dump).c_str(), 0);
    return Accept(result);
}

size_t AdapterCard::Read(uint64_t at, char* buffer, size_t size) {
    if (card_.input && !isFetched_) {
        isFetched_ = true;
        error_ = Transfer() ? std::error_code() : make_error_code(std::errc::io_error);
    }
    return error_ ? 0 : data_.Read(at, buffer, size);
}

bool AdapterCard::Complete(uint32_t bytes, uint16_t code) {
    // What a source has given must be understood whole. Documents come past the stream, which is empty then.
    if (card_.input) return !isFetched_ || data_.Size() == 0 || data_.Size() == bytes;
    if (card_.success == OnSuccess::WithContent && bytes == 0) return true;
    isUnsent_ = true;
    if (Classify(code, files_.Map()->options.dwFailFlags).succeeded) code = 0;
    const auto hasFailed = [](const RunCard& card) { return !card.input && card.adapterReturn < 0; };
    const bool wouldBeUndone = card_.rollback && canRollBack_ && card_.scope != CardScope::Card;
    if (wouldBeUndone && std::ranges::any_of(files_.Map()->cards, hasFailed)) return true;
    return (sendsAtEnd_ && card_.scope != CardScope::Card) ||
           (Send() && (card_.scope != CardScope::Card || SettleNow(code, false)));
}

bool AdapterCard::Send() {
    if (!std::exchange(isUnsent_, false)) return true;
    const bool isSent = Transfer();
    isGone_ |= isSent && !(use_->IsOpen() && canRollBack_);
    return isSent;
}

bool AdapterCard::SettleNow(uint16_t code, bool isOver) {
    if (isHandedOver_ || !use_->IsOpen()) return true;
    const bool goesOn = !isOver && card_.inBursts && !sendsAtEnd_;
    const RunCall& call = *files_.Call();
    const std::string cleanUp = FormatTemplate("%sCLEANUP: adpt=%d src=%d crd=%d", call.depth == 0 ? "" : "RUN map - ",
                                               card_.adapter, int32_t{card_.input}, files_.Map()->IndexOf(card_) + 1);
    TellTrace(call, kTraceAdapterBegins, cleanUp);
    const int32_t result = use_->Settle(code, goesOn ? AdapterUse::End::Burst : AdapterUse::End::Card);
    TellTrace(call, kTraceAdapterEnds, cleanUp + " rc=" + std::to_string(result));
    const bool isSettled = result == 0 || Accept(result);
    isGone_ |= isSettled && !card_.input && (code == 0 || !card_.rollback);
    return isSettled;
}

uint16_t AdapterCard::Settle(uint16_t code, bool isOver) {
    const bool isNew = card_.input ? std::exchange(isFetched_, false) : isOver || StartsAnew();
    return SettleWithBackup(*files_.Map(), card_, data_, isNew, code, [&] { return SettleWork(code, isOver); });
}

/// Messages that started the run have left their server. Others are still there.
bool AdapterCard::FetchRest() {
    const bool areHere = files_.Call()->TextsAreFinal() && files_.Map()->InfoOf(card_).bSourceEvent &&
                         !AdptTestCondition(card_.adapter, AdapterAbility::AsksDatabases);
    return areHere && use_->HasMore() && use_->Transfer(true) >= 0 && data_.Size() != 0;
}

/// Whether the end of a source has to wait for that of the map.
bool AdapterCard::IsHeld(uint16_t code) {
    // Queues and queries would give again what is rolled back, and the next burst begin with it.
    isHeld_ |= code != 0 && !AdptTestCondition(card_.adapter, AdapterAbility::PassesOver);
    // One statement has one end: what it took away goes with its last rows.
    const bool isInMidst = use_->HasMore() && AdptTestCondition(card_.adapter, AdapterAbility::AsksDatabases);
    // What it gave is stored when the map is over, and perhaps never.
    return isHeld_ || isInMidst || (code == 0 && !files_.Map()->sent.isStored);
}

uint16_t AdapterCard::SettleWork(uint16_t code, bool isOver) {
    const bool isTable = !card_.input && AdptTestCondition(card_.adapter, AdapterAbility::AsksDatabases);
    const bool waits = card_.input ? IsHeld(code) : isTable && files_.Map()->bursts.takesRows;
    if (!isOver && (card_.scope == CardScope::Map || waits)) return 0;
    const bool isUndone = code != 0 && (card_.rollback || files_.Map()->StoresNothing());
    if (isUndone && !card_.rollback) use_->RollBackAlways();
    // Nothing was sent yet: what is not to be is simply dropped.
    if (isUnsent_ && isUndone) isUnsent_ = false;
    const uint32_t conflicts = files_.Map()->remarks.conflicts;
    const bool done = Send() && SettleNow(code, isOver);
    card_.isSent = done && code == 0 && isGone_;
    const bool isLost = !done && use_->HasLostConnection();
    if (isLost) NoteLostConnection(*files_.Map(), card_.adapter);
    const bool hasStoredNothing = !done && AdptTestCondition(card_.adapter, AdapterAbility::AsksDatabases) &&
                                  (isLost || files_.Map()->remarks.conflicts != conflicts);
    // A database that fails to commit may have done it.
    files_.Map()->sent.isStored |= isGone_ || (!done && code == 0 && !card_.input && !hasStoredNothing);
    if (isOver && code != 0 && isGone_) TellSent(card_);
    return done ? 0 : card_.input ? kMapInputAdptFail : kMapOutputAdptFail;
}

std::unique_ptr<CardFile> OpenAdapterCard(RunFiles& files, RunCard& card, const char* resource, std::string& reason) {
    try {
        if (PlaceOfData(card.adapter) == DataPlace::Adapter)
            return std::make_unique<AdapterCard>(files, card, resource);
        // Only a client's own map object has a stream with data.
        if (!files.Map()->object) return nullptr;
        auto stream = std::make_unique<StreamCard>(std::make_unique<AdapterUse>(AdapterRunOf(files), card, resource));
        if (!card.input) stream->CutTo(0);
        return stream;
    } catch (const AdapterMissing& missing) {
        reason = WhyMissing(card.adapter, missing);
        return nullptr;
    }
}

void TellSent(const RunCard& target) {
    const std::string& place = target.database.empty() ? target.text : target.database;
    TellRemark(CardName(false, target.number) + " was sent although the map failed", GetAdptMaskedCmd(place));
}

uint16_t SettleTransactions(RunFiles& files, uint16_t code, bool isOver, bool fetched) {
    constexpr int kShown = 100;  // each of so many is told to whoever watches the run
    const RunCall& call = *files.Call();
    MapRun& map = *files.Map();
    uint16_t failure = 0;
    int settled = 0;
    std::vector<RunChain::Transaction>& all = call.chain->transactions;
    const bool hasFailed = isOver && code != 0;
    const auto begin = all.begin() + static_cast<std::ptrdiff_t>(call.firstTransaction);
    const auto end = std::remove_if(begin, all.end(), [&](const RunChain::Transaction& open) {
        // A failure also settles what the maps that it called have left to the outermost one.
        if (open.depth != call.depth && !hasFailed) return false;
        const bool asksDatabase = AdptTestCondition(open.work->Adapter(), AdapterAbility::AsksDatabases);
        if (!isOver && (open.work->Scope() == CardScope::Map || (asksDatabase && map.bursts.takesRows))) return false;
        // A question to a database may have changed it.
        const bool isFetched = open.work->IsSource() && !asksDatabase;
        if (isFetched != fetched) return false;
        if (settled++ % kShown == 0) ShowStatus(files, Text("CleaningUp").c_str(), map.status);
        uint16_t outcome = failure == 0 ? code : failure;
        if (outcome == 0 && isFetched && map.sent.isLost) outcome = kMapOutputAdptFail;  // it may be the only copy
        const std::string cleanUp =
            FormatTemplate("%sCLEANUP: adpt=%d src=%d ", call.depth == 0 ? "" : "RUN map : ", open.work->Adapter(),
                           int32_t{open.work->IsSource()});
        TellTrace(call, kTraceAdapterBegins, cleanUp + "(rule)");
        const uint32_t conflicts = map.remarks.conflicts;
        const int32_t result = open.work->Finish(outcome);
        TellTrace(call, kTraceAdapterEnds, cleanUp + "rc=" + std::to_string(result) + "(rule)");
        const bool isKept = !isFetched && outcome == 0 && map.remarks.conflicts == conflicts;
        (open.work->IsSource() ? map.sent.hasAsked : map.sent.isStored) |= isKept;
        if (isKept && !isOver && !open.work->IsSource()) map.bursts.sentByRules.insert(open.work->Adapter());
        if (result < 0 && failure == 0) {
            failure = open.work->IsSource() ? kMapInputAdptFail : kMapOutputAdptFail;
            map.NoteTrouble("rule", open.work->Message());
        }
        if (open.work->HasWarned()) TellLoss("rule", open.work->Message());
        return true;
    });
    all.erase(end, all.end());
    return failure;
}

}  // namespace weft::maprun
