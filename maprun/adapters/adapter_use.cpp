#include "maprun/adapters/adapter_use.h"

#include <cstdio>

#include "engine/engine.h"
#include "formats/adapters.h"
#include "formats/database_key.h"
#include "formats/query_blocks.h"
#include "host/libraries.h"
#include "host/texts.h"
#include "maprun/host_calls.h"
#include "maprun/outcome.h"

namespace weft::maprun {
namespace {

/// Values of the adapter property Context.
enum Context { kInputCard = 14, kOutputCard = 16 };

void Need(int result) {
    if (result != QPI_SUCCESS) throw AdapterMissing();
}

std::shared_ptr<RMTable> OpenTable(const RunCall& call, const AdapterApi& api) {
    const std::string& settings = call.resourceSettings;
    if (!settings.empty()) api.qpiSetVRXINI(settings.c_str());  // adapters read it, too
    RMTable* table =
        api.InitTable(settings.empty() ? nullptr : settings.c_str(), call.host ? call.host->trace : nullptr);
    if (!table) throw AdapterMissing{std::string(TextView(api.RMGetLastError()))};
    const std::shared_ptr<RMTable> shared(table, api.DestroyTable);
    KeepResources(shared);
    return shared;
}

/// What a client has set for its run holds for the maps that this one calls, too.
void TakeClientSettings(const AdapterApi& api, QPIOBJ* map, QPIOBJ* client) {
    int transactions = 0;
    if (api.qpiPropertyGetInteger(client, QPI_MAP_ENABLE_TRANSACTIONS, 0, &transactions) == QPI_SUCCESS)
        api.qpiPropertySetInteger(map, QPI_MAP_ENABLE_TRANSACTIONS, 0, transactions);
    const char* application = nullptr;
    int length = 0;
    if (api.qpiPropertyGetText(client, QPI_MAP_RUN_TIME_APPLICATION, 0, &application, &length) == QPI_SUCCESS)
        api.qpiPropertySetText(map, QPI_MAP_RUN_TIME_APPLICATION, 0, application, length);
}

}  // namespace

// ---------------------------------------------------------------------------------------------------------------- run

AdapterRun::AdapterRun(RunFiles& files, const AdapterApi& used)
    : api(used),
      table(OpenTable(*files.Call(), used)),
      names(files.Call()->names),
      isSourceEvent(files.Call()->host != nullptr) {
    const RunCall& call = *files.Call();
    const MapRun& run = *files.Map();
    status_.files = &files;
    map = static_cast<QPIOBJ*>(run.object.Handle());
    if (!map) {
        Need(api.qpiMapCreateAllObjects(&map, run.path.c_str(), &run.options, run.cardInfo.data(),
                                        static_cast<uint16_t>(run.cardInfo.size()), TellOutsideStatus, &status_));
        isOwn_ = true;
        api.qpiPropertySetInteger(map, QPI_MAP_INSTANCE, 0, run.instance);
        api.qpiPropertySetText(map, QPI_MAP_BRANCH, 0, call.branch.c_str(), 0);
        if (const MapObject client = files.Outermost().Map()->object)
            TakeClientSettings(api, map, static_cast<QPIOBJ*>(client.Handle()));
    }
    // Else adapters would not write the traces that their commands ask for.
    constexpr int32_t kOwnTraces = 1;
    const bool isTold = call.host && call.host->nAdapterTrace;
    api.qpiPropertySetInteger(map, QPI_MAP_COMMON_TRACE, 0, isTold ? call.host->nAdapterTrace : kOwnTraces);
    if (!isTold || !call.host->lpszAdapterTrace) return;
    api.qpiPropertySetInteger(map, QPI_MAP_COMMON_TRACE_ACTION, 0, call.host->nAdapterTraceAction);
    api.qpiPropertySetText(map, QPI_MAP_COMMON_TRACE_FILE, 0, call.host->lpszAdapterTrace, 0);
}

AdapterRun::~AdapterRun() {
    if (isOwn_) api.qpiMapUnload(map);
}

std::string WhyMissing(uint16_t adapter, const AdapterMissing& missing) {
    const std::string_view library = GetAdptString(adapter, AdapterText::Library);
    if (!missing.reason.empty() || library.empty() || Library(library)) return missing.reason;
    return "its library " + std::string(library) + " is neither built nor installed";
}

std::shared_ptr<AdapterRun> AdapterRunOf(RunFiles& files) {
    std::shared_ptr<AdapterRun>& run = files.Map()->adapterRun;
    if (run) return run;
    const AdapterApi* api = FindAdapterApi();
    if (!api) throw AdapterMissing();
    return run = std::make_shared<AdapterRun>(files, *api);
}

// ---------------------------------------------------------------------------------------------------------------- use

AdapterUse::AdapterUse(std::shared_ptr<AdapterRun> run, const RunCard& card, const char* resource)
    : OpenWork(card.adapter, card.input, card.scope), run_(std::move(run)) {
    const AdapterApi& api = run_->api;
    const auto find = card.input ? api.qpiMapGetInputCardObject : api.qpiMapGetOutputCardObject;
    Need(find(run_->map, card.number, &card_));
    std::string_view options = resource;
    const bool asksDatabase = AdptTestCondition(card.adapter, AdapterAbility::AsksDatabases);
    const std::optional<DatabaseKey> key = asksDatabase ? TakeDatabaseKey(options) : std::nullopt;
    Begin(!card.input ? kOutputCard : run_->isSourceEvent ? 0 : kInputCard, key ? std::string(options) : card.text);
    if (key) {
        options_ = options;
        database_ = Block::Adopt(GetDBInfo(WriteDatabaseKey(*key).c_str()));
        TellDatabase({}, database_.Data());
    }
    if (!card.input) SetRetry(card.retry);
}

std::string AdapterUse::Origin() const {
    return PlaceInDatabase({database_.As<char>(), database_.Size()}, options_);
}

AdapterUse::AdapterUse(std::shared_ptr<AdapterRun> run, const RuleRequest& request)
    : OpenWork(request.adapter, request.isSource, request.inBursts ? CardScope::Burst : CardScope::Map),
      run_(std::move(run)),
      ownCard_(std::make_unique<CARDINFO>()) {
    constexpr uint16_t kNoCard = 0xFFFF;
    const AdapterApi& api = run_->api;
    CARDINFO& card = *ownCard_;
    card.wCard = kNoCard;
    card.wIOType = request.adapter;
    card.byFlag = request.isSource ? CARD_INPUT : 0;
    CopyText(card.szCardName, sizeof card.szCardName, request.name);
    CopyText(card.szFileName, sizeof card.szFileName, request.command);
    card.bRollBackOnFailure = 1;
    card.wMapSuccessAction = OnSuccess::Delete;
    card.wScope = Scope();
    card.bIntegralMode = 1;
    card.byCharset = request.charset;
    Need(api.qpiMapAttachCard(run_->map, &card_, &card));
    try {
        Begin(request.context, request.command);
        if (!request.statement.empty()) TellDatabase(request.statement, request.information);
    } catch (const AdapterMissing&) {
        api.qpiMapDetachCard(run_->map, card_);
        throw;
    }
    SetRetry(request.retry);
}

AdapterUse::~AdapterUse() {
    if (ownCard_) run_->api.qpiMapDetachCard(run_->map, card_);
}

void AdapterUse::SetRetry(const CardOption::Retry& retry) {
    if (retry.attempts == 0) return;
    const AdapterApi& api = run_->api;
    api.qpiPropertySetInteger(adapter_, QPI_ADAPT_RETRY, 0, 1);
    api.qpiPropertySetInteger(adapter_, QPI_ADAPT_RETRY_ATTEMPTS, 0, retry.attempts);
    api.qpiPropertySetInteger(adapter_, QPI_ADAPT_RETRY_INTERVAL, 0, retry.interval);
}

void AdapterUse::TellDatabase(const std::string& statement, void* information) {
    const AdapterApi& api = run_->api;
    if (!statement.empty()) Need(api.qpiPropertySetText(adapter_, QPI_ADAPT_SQL_STMT, 0, statement.c_str(), 0));
    Need(api.qpiPropertySetPtr(adapter_, QPI_ADAPT_EXTRA_DATA, 0, information));
    Need(api.qpiPropertySetPtr(adapter_, QPI_ADAPT_RESOURCE_NAMES, 0, const_cast<ResourceNames*>(run_->names.get())));
}

void AdapterUse::Begin(int32_t context, const std::string& command) {
    const AdapterApi& api = run_->api;
    if (api.qpiCardGetAdapterObject(card_, &adapter_) < 0)
        throw AdapterMissing{std::string(TextView(api.RMGetLastError()))};
    if (ownCard_ && command.size() >= sizeof ownCard_->szFileName) {
        constexpr size_t kRoom = 64;  // for options that others add
        longCommand_ = command;
        longCommand_.resize(command.size() + kRoom);
        Need(api.qpiPropertyAttachExternalText(adapter_, QPI_ADAPT_COMMAND_LINE, longCommand_.data(),
                                               static_cast<int>(longCommand_.size())));
    } else {
        Need(api.qpiPropertySetText(adapter_, QPI_ADAPT_COMMAND_LINE, 0, command.c_str(), 0));
    }
    if (context != 0) Need(api.qpiPropertySetInteger(adapter_, QPI_ADAPT_CONTEXT, 0, context));
    const int stream = IsSource() ? QPI_ADAPT_OUTPUT_STREAM : QPI_ADAPT_INPUT_STREAM;
    Need(api.qpiPropertyGetObject(adapter_, stream, 0, &data_));
}

bool AdapterUse::Send(std::string_view data) {
    const AdapterApi& api = run_->api;
    QPIOBJ* stream = nullptr;
    return api.qpiPropertyGetObject(adapter_, QPI_ADAPT_INPUT_STREAM, 0, &stream) == QPI_SUCCESS &&
           api.qpiStreamWrite(stream, data.data(), static_cast<int>(data.size())) == QPI_SUCCESS;
}

int32_t AdapterUse::Call(uint8_t& flags) {
    const AdapterApi& api = run_->api;
    const auto transfer = IsSource() ? api.RMGetResource : api.RMPutResource;
    const int32_t result = transfer(run_->table.get(), adapter_, &flags);
    if (result != 0) message_ = TextView(api.RMGetLastError());
    // Else a result above 0 is the resource manager's own, such as "all data".
    int32_t warning = 0;
    hasWarned_ = result > 0 && api.qpiPropertyGetInteger(adapter_, QPI_ERROR_CODE, 0, &warning) == QPI_SUCCESS &&
                 warning == result;
    return result;
}

void AdapterUse::TellEngine(EXITPARAM& parameters) {
    const AdapterApi& api = run_->api;
    parameters.lpMapHandle = run_->map;
    char address[32];
    std::snprintf(address, sizeof address, "%p", static_cast<void*>(&parameters));
    Need(api.qpiPropertySetText(adapter_, QPI_ADAPT_EXIT_PARAM, 0, address, 0));
    Need(api.qpiPropertySetInteger(adapter_, IsSource() ? QPI_ADAPT_EXIT_INPUT : QPI_ADAPT_EXIT_OUTPUT, 0, 1));
}

int32_t AdapterUse::Transfer(bool inBursts) {
    uint8_t flags = inBursts ? RM_CALL_BURST : RM_CALL_DATA;
    const int32_t result = Call(flags);
    isOpen_ = flags & RM_TRANSACTION_OPEN;
    hasLostConnection_ = result < 0 && flags & RM_CONNECTION_LOST;
    hasMore_ = inBursts && result >= 0 && !(flags & RM_NO_MORE_DATA);
    return result == RM_ALL_DATA && !hasWarned_ ? 0 : result;
}

void AdapterUse::RollBackAlways() const {
    constexpr int32_t kRollsBack = 1;
    run_->api.qpiPropertySetInteger(adapter_, QPI_ADAPT_ON_FAILURE, 0, kRollsBack);
}

int32_t AdapterUse::Settle(uint16_t code, End end) {
    if (!isOpen_) return 0;
    run_->api.qpiPropertySetInteger(run_->map, QPI_ERROR_CODE, 0, code);
    uint8_t flags = end == End::Burst ? RM_CALL_END_BURST : RM_CALL_END;
    const int32_t result = Call(flags);
    hasLostConnection_ = result < 0 && flags & RM_CONNECTION_LOST;
    isOpen_ = end == End::Burst;
    return result;
}

}  // namespace weft::maprun
