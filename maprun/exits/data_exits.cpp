// GET and PUT of rules, for whole files and data of adapters, and their questions to databases.

#include <algorithm>
#include <limits>

#include "formats/adapters.h"
#include "formats/program_results.h"
#include "formats/run_codes.h"
#include "formats/sealed_paths.h"
#include "host/blocks.h"
#include "host/files.h"
#include "host/paths.h"
#include "host/remarks.h"
#include "host/texts.h"
#include "host/writers_turn.h"
#include "maprun/adapters/adapter_card.h"
#include "maprun/exits/outside_call.h"
#include "maprun/host_calls.h"
#include "maprun/next_attempt.h"
#include "maprun/run_names.h"
#include "maprun/settlement.h"

namespace weft::maprun {
namespace {

constexpr size_t kLongestName = 260;

/// Names are relative to the map's folder. Empty when there is none, or too long a one, and when a value of the rule
/// leads elsewhere.
std::string PathOf(OutsideCall& call) {
    std::optional<std::string> path = OpenPath(call.name, false);
    if (!path) call.reason = WhyNoPath(call.name);
    call.name = path.value_or("");
    if (call.name.empty() || call.name.size() > kLongestName) {
        if (path) call.reason = "the name of a file has 1 to " + std::to_string(kLongestName) + " bytes";
        return {};
    }
    return IsAbsolutePath(call.name) ? call.name : JoinPath(call.map.folder, call.name);
}

/// The code is the one for all that cannot be had; the message tells what that is.
bool Refuse(OutsideCall& call, std::string reason) {
    Tell(call.parameters, kAdapterNotFound, reason);
    call.reason = std::move(reason);
    return false;
}

bool RefuseFile(OutsideCall& call, const std::error_code& error) {
    const std::string_view folder = SplitPath(std::string_view(call.name)).folder;
    const bool lacksFolder = error == std::errc::no_such_file_or_directory && !folder.empty() &&
                             !FolderExists(IsAbsolutePath(folder) ? folder : JoinPath(call.map.folder, folder));
    return Refuse(call,
                  call.name + ": " + (lacksFolder ? "There is no folder " + std::string(folder) : error.message()));
}

bool GetFile(OutsideCall& call) {
    const std::string path = PathOf(call);
    if (path.empty()) return Refuse(call, call.reason);
    if (const std::optional<FileInfo> info = GetFileInfo(path)) call.map.putTexts.Forget(*info);
    std::error_code error;
    uint64_t end = 0;
    File file = OpenBetweenAppends(path, kPatienceWithWriters, end, error);
    if (error) return RefuseFile(call, error);
    std::optional<uint64_t> size = file.Size();
    if (!size) return RefuseFile(call, file.Error());
    size = std::min(*size, end);
    if (*size > std::numeric_limits<uint32_t>::max())
        return RefuseFile(call, make_error_code(std::errc::file_too_large));
    if (*size == 0) return true;
    Block content(*size);
    if (file.Read(content.Data(), *size) != *size) return RefuseFile(call, file.Error());
    call.parameters.dwFromLen = static_cast<uint32_t>(*size);
    call.parameters.lpDataFromApp = content.Release();
    return true;
}

bool TakeData(OutsideCall& call, AdapterUse& use) {
    StreamData stream(use.Api(), use.Data());
    const uint64_t size = stream.Size();
    if (size == 0) return true;
    Block data(size);
    const size_t count = stream.Read(0, data.As<char>(), size);
    if (stream.Error()) {
        Tell(call.parameters, QPI_FILE_READ_FAILED, stream.Error().message());
        return false;
    }
    call.parameters.dwFromLen = static_cast<uint32_t>(count);
    call.parameters.lpDataFromApp = data.Release();
    return true;
}

bool PutFile(OutsideCall& call) {
    const std::string path = PathOf(call);
    if (path.empty()) return Refuse(call, call.reason);
    PutTexts& texts = call.map.putTexts;
    const std::optional<FileInfo> before = GetFileInfo(Exactly(path));
    const bool isLost = before && texts.Holds(*before, call.Data());
    const std::error_code error = WriteForRule(call.files, path, call.Data());
    call.map.sent.isStored = true;
    if (error) return RefuseFile(call, error);
    if (before) texts.Forget(*before);
    if (const std::optional<FileInfo> now = GetFileInfo(Exactly(path))) texts.Add(*now, call.Data());
    if (isLost) TellLoss("PUT wrote " + call.name + " again", "only the last text is left");
    return true;
}

/// What stays open is settled with the run.
bool CallAdapter(OutsideCall& call, RuleRequest request) try {
    const std::string out = LeadingOut(request.statement.empty() ? std::string_view(request.command) : call.Data());
    if (!out.empty()) return Refuse(call, WhyNoPath(out));
    const std::string shown = FormatTemplate(
        "%sadpt=%d src=%d ", call.run.depth == 0 ? "" : "RUN map : ", request.adapter, int32_t{request.isSource});
    const bool asksDatabase = AdptTestCondition(request.adapter, AdapterAbility::AsksDatabases);
    if (asksDatabase) request.retry = RetryOfRules(call.map);
    const auto use = std::make_shared<AdapterUse>(AdapterRunOf(call.files), request);
    TellTrace(call.run, kTraceAdapterBegins, shown + "(rule)");
    if (!use->Send(call.Data())) return NotFound(call);
    const int32_t result = use->Transfer(false);
    TellTrace(call.run, kTraceAdapterEnds, shown + "rc=" + std::to_string(result) + " (rule)");
    Tell(call.parameters, result, result == 0 ? std::string_view() : use->Message());
    if (result < 0) call.reason = use->Message();  // those parameters have little room
    call.foundNothing = request.isSource && result == kProgramWroteNothing &&
                        AdptTestCondition(request.adapter, AdapterAbility::RunsPrograms);
    if (use->HasWarned()) TellLoss(request.name, use->Message());
    // A source keeps what the rule did not get, even when the map succeeds without it.
    if (request.isSource && result >= 0 && !TakeData(call, *use)) use->Settle(kMapInputAdptFail, AdapterUse::End::Card);
    if (use->HasLostConnection()) {
        NoteLostConnection(call.map, request.adapter);
    } else if (asksDatabase && result == QPI_CONNECTION_FAILED) {
        call.map.next.hasMissedDatabase = true;
    }
    call.map.sent.isStored |= (!request.isSource && !use->IsOpen()) || call.map.remarks.stored == Remarks::Stored::Part;
    if (!use->IsOpen()) return true;
    if (!call.run.chain) call.run.chain = std::make_shared<RunChain>();
    call.run.chain->transactions.push_back({use, call.run.depth});
    return true;
} catch (const AdapterMissing& missing) {
    return NotFound(call, WhyMissing(request.adapter, missing));
}

bool UseAdapter(OutsideCall& call, bool (*useFile)(OutsideCall&)) {
    const uint16_t adapter = GetAdptFromString(call.command);
    if (adapter == kAdapterUnknown) return NotFound(call, "there is no adapter " + call.command);
    if (PlaceOfData(adapter) == DataPlace::File) return useFile(call);
    if (PlaceOfData(adapter) == DataPlace::Nowhere) return true;
    constexpr int32_t kGet = 17, kPut = 18;  // of the adapter's Context
    const bool isSource = call.type == EXIT_CALL_GET;
    RuleRequest request{adapter,   isSource ? "GET" : "PUT", isSource ? kGet : kPut, isSource,
                        call.name, call.map.hasBursts};
    if (!isSource) request.charset = static_cast<uint8_t>(call.parameters.wCharset);
    return CallAdapter(call, request);
}

}  // namespace

bool GetForRule(OutsideCall& call) {
    return UseAdapter(call, GetFile);
}

bool PutForRule(OutsideCall& call) {
    return UseAdapter(call, PutFile);
}

/// The command is the statement; the data are options, or what the compiled map knows of the database.
bool AskDatabase(OutsideCall& call) {
    constexpr int32_t kLookUp = 19, kQuery = 20;  // of the adapter's Context
    const bool isQuery = call.type == EXIT_CALL_DBQUERY;
    RuleRequest request{
        kAdapterDatabase, isQuery ? "DBQUERY" : "DBLOOKUP", isQuery ? kQuery : kLookUp, true, {}, call.map.hasBursts,
        call.command};
    request.information = call.parameters.lpDataToApp;
    return CallAdapter(call, request);
}

}  // namespace weft::maprun
