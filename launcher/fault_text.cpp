/*
 * Keeps the text of a crash report ready while a run goes on, so that nothing has to be put
 * together once its thread has crashed. The head and the run's cards are written first; behind
 * them stands the part about the present call, which begins at callAt_. A new call, a called map
 * or the cleanup cuts the text there and writes that part anew. Called maps form a stack, so each
 * Leaves needs an Enters before it.
 */
#include "launcher/fault_text.h"

#include <utility>

#include "formats/adapters.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/links.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/texts.h"
#include "host/threads.h"
#include "launcher/watch.h"

namespace weft::launcher {
namespace {

// Both marks have eight characters, so that one replaces the other in place and the offsets in
// marks_ and callAt_ stay right.
constexpr std::string_view kActive = "ACTIVE->", kInactive = "INACTIVE";
static_assert(kActive.size() == kInactive.size());

// Takes the home folder when it exists and is not read-only, else the folder of the log. For a
// stream or a device the log's own name comes back, and the last line then says "see above".
std::string FileOfThread(const std::string& log) {
    const std::string name = FormatTemplate("GPF%d-%d.txt", ThreadId(), SecondsSince1970());
    const std::optional<FileInfo> home = GetFileInfo(HomeFolder());
    if (home && !home->isReadOnly) return JoinPath(HomeFolder(), name);
    const bool isFile = !IsStream(log) && !GetFileInfo(Exactly(log)).value_or(FileInfo()).isDevice;
    return isFile ? JoinPath(SplitPath(std::string_view(log)).folder, name) : log;
}

std::string Heading(const RunRecord& run) {
    const std::string time = CalendarText(LocalTime(run.started * kNanosecondsPerSecond));
    return FormatTemplate("\n%s -- GPF report - run %d\n", time, run.instance);
}

}  // namespace

RunFaultReport::RunFaultReport(const RunRecord& run, const std::string& log)
    : report_(FileOfThread(log), Heading(run),
              FormatTemplate("Component: %s\nMap:       %s\n", run.watch->Definition().component,
                             run.watch->Definition().map)) {
    map_ = SplitPath(std::string_view(run.watch->Definition().map)).Name();
    report_.log = log;
    AddCards(run.cards.data(), run.cards.size());
    AddCall();
}

// Inputs and outputs are counted apart: input, output, input are shown as Input Card 1, Output
// Card 1, Input Card 2, while IsAt knows them as 1, 2 and 3. Cards of called maps get no mark.
void RunFaultReport::AddCards(const CARDINFO* cards, size_t count) {
    int inputs = 0, outputs = 0;
    for (const CARDINFO& card : std::span(cards, count)) {
        const bool isInput = card.byFlag & CARD_INPUT;
        const std::string name(TextView(card.szFileName, sizeof card.szFileName));
        if (callers_.empty()) marks_.push_back(report_.text.size());
        report_.text += FormatTemplate("%s %s Card %d: %3d %s\n", kInactive, isInput ? "Input" : "Output",
                                       isInput ? ++inputs : ++outputs, card.wIOType, ShownSource(card.wIOType, name));
    }
}

void RunFaultReport::IsAt(uint16_t card) {
    const auto markCard = [this](uint16_t number, std::string_view mark) {
        if (number != 0 && number <= marks_.size()) report_.text.replace(marks_[number - 1], mark.size(), mark);
    };
    markCard(active_, kInactive);
    markCard(card, kActive);
    active_ = card;
}

std::string RunFaultReport::TextOfCall() const {
    const std::string callee = call_.callee.empty() ? "" : " (" + call_.callee + ")";
    return FormatTemplate("\n%sEXIT type: %d%s\nCleanup: %d\n", callers_.empty() ? "" : "RUN ", call_.type, callee,
                          int32_t{cleansUp_});
}

void RunFaultReport::AddCall() {
    callAt_ = report_.text.size();
    report_.text += TextOfCall();
    if (callers_.empty()) report_.text += "\nRUN map: <none>\n";
    const bool isInLog = report_.path == report_.log;
    report_.lastLine = map_ + " has crashed" + (call_.callee.empty() ? "" : " in " + call_.callee) +
                       (isInLog ? ", see above" : ": see " + report_.path) + "\r\n";
}

void RunFaultReport::Calls(int32_t callType, std::string_view callee) {
    call_ = {callType, std::string(callee)};
    report_.text.resize(callAt_);
    AddCall();
}

void RunFaultReport::Enters(const RunStart& map) {
    report_.text.resize(callAt_);
    // The caller's call is written before push_back, which empties call_ and makes later calls
    // read as "RUN EXIT".
    report_.text += TextOfCall() + FormatTemplate("\nRUN map: %s\n", map.lpszMap);
    callers_.push_back({callAt_, std::exchange(call_, {})});
    AddCards(map.lpCards, static_cast<size_t>(map.nCards));
    AddCall();
}

void RunFaultReport::Leaves() {
    // Cuts off the called map's cards together with its call; callers_ may not be empty here.
    report_.text.resize(callers_.back().callAt);
    call_ = std::move(callers_.back().call);
    callers_.pop_back();
    AddCall();
}

void RunFaultReport::CleansUp() {
    cleansUp_ = true;
    report_.text.resize(callAt_);
    AddCall();
}

}  // namespace weft::launcher
