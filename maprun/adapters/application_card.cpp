#include "maprun/adapters/application_card.h"

#include <utility>

#include "formats/run_codes.h"
#include "host/blocks.h"
#include "host/call_messages.h"
#include "host/files.h"
#include "host/remarks.h"
#include "host/texts.h"
#include "maprun/card_backup.h"
#include "maprun/outcome.h"

namespace weft::maprun {
namespace {

std::string TakeField(std::string_view& text) {
    const std::string field(text.substr(0, text.find(',')));
    text.remove_prefix(std::min(field.size() + 1, text.size()));
    return field;
}

}  // namespace

// -------------------------------------------------------------------------------------------------------------- calls

ApplicationCalls::ApplicationCalls(RunFiles& files, const RunCard& card)
    : OpenWork(card.adapter, card.input, card.scope), mapPath_(files.Map()->path) {
    const MapRun& map = *files.Map();
    std::string_view command = card.text;
    if (command.size() > 1 && command.starts_with('\'') && command.ends_with('\''))
        command = command.substr(1, command.size() - 2);
    const std::string library = TakeField(command), name = TakeField(command);
    found_ = FindExitEntry(map, library, name);
    arguments_ = command;

    const CARDINFO& info = map.InfoOf(card);
    status_.files = &files;
    parameters_.dwSize = EXITPARAM_SIZE;
    parameters_.dwMapInstance = static_cast<uintptr_t>(map.instance);
    parameters_.lpszCmdLine = arguments_.data();
    parameters_.uRetryCount = static_cast<uint32_t>(card.retry.attempts);
    parameters_.uRetryInterval = static_cast<uint32_t>(card.retry.interval);
    parameters_.bRollback = card.rollback;
    parameters_.lpszMapDirectory = mapPath_.data();
    parameters_.lpfnMS = reinterpret_cast<void*>(&TellOutsideStatus);
    parameters_.lpMS = static_cast<MAPSTATUS*>(&status_);
    parameters_.wCardNum = static_cast<uint16_t>(card.number - 1);
    parameters_.wCleanupAction = card.appends ? uint16_t{OnSuccess::Append} : info.wMapSuccessAction;
    parameters_.wScope = card.scope;
    parameters_.uUnitSize = info.dwFetchUnit;
    parameters_.bBurst = card.inBursts;
    parameters_.bSource = card.input;
}

int32_t ApplicationCalls::Call(std::string_view data, uint16_t outcome, bool isCleanup) {
    static_cast<MAPSTATUS&>(status_) = status_.files->Map()->status;
    parameters_.bCleanup = isCleanup;
    parameters_.nReturn = outcome;
    parameters_.szErrMsg[0] = parameters_.szFile[0] = '\0';
    parameters_.lpDataToApp = data.empty() ? nullptr : const_cast<char*>(data.data());
    parameters_.dwToLen = static_cast<uint32_t>(data.size());
    if (found_.entry) {
        found_.entry(&parameters_);
    } else {
        Tell(parameters_, kAdapterNotFound, Text("AdptAdaptNotFound") + ": " + found_.reason);
    }
    message_ = WholeMessage(parameters_.szErrMsg);
    hasWarned_ = parameters_.nReturn > 0;
    return parameters_.nReturn;
}

std::string ApplicationCalls::TakeData(std::error_code& error) {
    const Block answer = Block::Adopt(std::exchange(parameters_.lpDataFromApp, nullptr));
    if (parameters_.szFile[0] != '\0')
        return ReadTextFile(TextView(parameters_.szFile, sizeof parameters_.szFile), &error).value_or("");
    return answer ? std::string(answer.As<char>(), parameters_.dwFromLen) : std::string();
}

int32_t ApplicationCalls::Settle(std::string_view data, uint16_t code, bool isOver) {
    if (isOver) parameters_.bBurst = 0;
    const int32_t result = Call(data, code, true);
    parameters_.bCleanup = 0;
    return result;
}

// --------------------------------------------------------------------------------------------------------------- card

ApplicationCard::ApplicationCard(RunFiles& files, RunCard& card)
    : GrownData(content_), files_(files), card_(card), calls_(std::make_shared<ApplicationCalls>(files, card)) {}

bool ApplicationCard::Accept(int32_t result) {
    card_.adapterReturn = result;
    card_.message = calls_->Message();
    if (result <= 0) return result == 0;
    if (!files_.Map()->InfoOf(card_).bIgnoreAdapterWarnings) return false;
    TellLoss(CardName(card_.input, card_.number), card_.message);
    return true;
}

size_t ApplicationCard::Read(uint64_t at, char* buffer, size_t size) {
    if (card_.input && !isFetched_) {
        isFetched_ = true;
        const bool done = Accept(calls_->Move());
        content_ = calls_->TakeData(error_);
        if (!done) error_ = make_error_code(std::errc::io_error);
    }
    return error_ ? 0 : GrownData::Read(at, buffer, size);
}

bool ApplicationCard::Complete(uint32_t bytes, uint16_t) {
    if (card_.input) return !isFetched_ || bytes == content_.size();
    return Accept(calls_->Move(content_));
}

uint16_t ApplicationCard::Settle(uint16_t code, bool isOver) {
    const bool isNew = card_.input ? std::exchange(isFetched_, false) : isOver || StartsAnew();
    GrownData data(content_);
    return SettleWithBackup(*files_.Map(), card_, data, isNew, code, [&] { return SettleWork(code, isOver); });
}

uint16_t ApplicationCard::SettleWork(uint16_t code, bool isOver) {
    if (!calls_->IsOpen() || (!isOver && card_.scope == CardScope::Map)) return 0;
    const RunCall& call = *files_.Call();
    // Only the outermost map knows what becomes of work that lasts as long as the maps around this one.
    if (code == 0 && card_.scope == CardScope::Map && call.depth != 0) {
        calls_->HandOver(files_.Outermost());
        call.chain->transactions.push_back({calls_, 0});
        return 0;
    }
    if (Accept(calls_->Settle(content_, code, isOver))) return 0;
    return card_.input ? kMapInputAdptFail : kMapOutputAdptFail;
}

}  // namespace weft::maprun
