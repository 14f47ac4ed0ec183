#include "maprun/adapters/application_card.h"

#include "formats/run_codes.h"
#include "host/blocks.h"
#include "host/files.h"
#include "host/remarks.h"
#include "host/texts.h"
#include "maprun/exits/outside_call.h"
#include "maprun/outcome.h"

namespace weft::maprun {
namespace {

std::string TakeField(std::string_view& text) {
    const std::string field(text.substr(0, text.find(',')));
    text.remove_prefix(std::min(field.size() + 1, text.size()));
    return field;
}

}  // namespace

ApplicationCard::ApplicationCard(RunFiles& files, RunCard& card)
    : GrownData(content_), map_(*files.Map()), card_(card), mapPath_(map_.path) {
    std::string_view command = card.text;
    if (command.size() > 1 && command.starts_with('\'') && command.ends_with('\''))
        command = command.substr(1, command.size() - 2);
    library_ = TakeField(command);
    entry_ = TakeField(command);
    arguments_ = command;

    const CARDINFO& info = map_.InfoOf(card);
    parameters_.dwSize = EXITPARAM_SIZE;
    parameters_.dwMapInstance = map_.sequence;
    parameters_.lpszCmdLine = arguments_.data();
    parameters_.uRetryCount = static_cast<uint32_t>(card.retry.attempts);
    parameters_.uRetryInterval = static_cast<uint32_t>(card.retry.interval);
    parameters_.bRollback = card.rollback;
    parameters_.lpszMapDirectory = mapPath_.data();
    parameters_.wCardNum = static_cast<uint16_t>(card.number - 1);
    parameters_.wCleanupAction = card.appends ? 8 : info.wMapSuccessAction;
    parameters_.wScope = card.scope;
    parameters_.uUnitSize = info.dwFetchUnit;
    parameters_.bBurst = card.inBursts;
    parameters_.bSource = card.input;
}

bool ApplicationCard::Call(int32_t outcome, bool isCleanup) {
    ExitEntry* entry = FindExitEntry(map_, library_, entry_);
    parameters_.bCleanup = isCleanup;
    parameters_.nReturn = outcome;
    parameters_.szErrMsg[0] = parameters_.szFile[0] = '\0';
    if (!card_.input) {
        parameters_.lpDataToApp = content_.data();
        parameters_.dwToLen = static_cast<uint32_t>(content_.size());
    }
    if (entry) {
        entry(&parameters_);
    } else {
        Tell(parameters_, kAdapterNotFound, Text("AdptAdaptNotFound"));
    }
    card_.adapterReturn = parameters_.nReturn;
    card_.message = TextView(parameters_.szErrMsg, sizeof parameters_.szErrMsg);
    if (parameters_.nReturn <= 0) return parameters_.nReturn == 0;
    if (!map_.InfoOf(card_).bIgnoreAdapterWarnings) return false;
    TellLoss(CardName(card_.input, card_.number), card_.message);
    return true;
}

size_t ApplicationCard::Read(uint64_t at, char* buffer, size_t size) {
    if (card_.input && !isFetched_) {
        isFetched_ = true;
        const bool done = Call(0, false);
        const Block answer = Block::Adopt(parameters_.lpDataFromApp);
        content_.assign(static_cast<const char*>(parameters_.lpDataFromApp),
                        parameters_.lpDataFromApp ? parameters_.dwFromLen : 0);
        parameters_.lpDataFromApp = nullptr;
        if (parameters_.szFile[0] != '\0') {
            if (auto content = ReadTextFile(TextView(parameters_.szFile, sizeof parameters_.szFile), &error_))
                content_ = std::move(*content);
        }
        if (!done) error_ = make_error_code(std::errc::io_error);
    }
    return error_ ? 0 : GrownData::Read(at, buffer, size);
}

bool ApplicationCard::Complete(uint32_t bytes, uint16_t) {
    if (card_.input) return !isFetched_ || bytes == content_.size();
    return Call(0, false);
}

uint16_t ApplicationCard::Settle(uint16_t code, bool isOver) {
    isFetched_ = false;
    if (parameters_.bCleanup == 0 || (!isOver && card_.scope == kScopeMap)) return 0;
    const bool done = Call(code, true);
    parameters_.bCleanup = 0;
    if (done) return 0;
    return card_.input ? kMapInputAdptFail : kMapOutputAdptFail;
}

}  // namespace weft::maprun
