#include "launcher/fault_text.h"

#include "formats/adapters.h"
#include "host/clock.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/texts.h"
#include "host/threads.h"
#include "launcher/watch.h"

namespace weft::launcher {
namespace {

constexpr std::string_view kActive = "ACTIVE->", kInactive = "INACTIVE";
static_assert(kActive.size() == kInactive.size());

std::string FileOfThread() {
    return JoinPath(HomeFolder(), FormatTemplate("GPF%d-%d.txt", ThreadId(), SecondsSince1970()));
}

std::string Heading(const RunRecord& run) {
    const std::string time = CalendarText(LocalTime(run.started * kNanosecondsPerSecond));
    return FormatTemplate("\n%s -- GPF report - run %d\n", time, run.instance);
}

}  // namespace

RunFaultReport::RunFaultReport(const RunRecord& run)
    : report_(FileOfThread(), Heading(run),
              FormatTemplate("Component: %s\nMap:       %s\n", run.watch->Definition().component,
                             run.watch->Definition().map)) {
    AddCards(run.cards.data(), run.cards.size());
}

void RunFaultReport::AddCards(const CARDINFO* cards, size_t count) {
    int inputs = 0, outputs = 0;
    for (const CARDINFO& card : std::span(cards, count)) {
        const bool isInput = card.byFlag & CARD_INPUT;
        const std::string name(TextView(card.szFileName, sizeof card.szFileName));
        if (called_.empty()) marks_.push_back(report_.text.size());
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

void RunFaultReport::Calls(const RunStart& map) {
    called_.push_back(report_.text.size());
    report_.text += FormatTemplate("\nRUN map: %s\n", map.lpszMap);
    AddCards(map.lpCards, static_cast<size_t>(map.nCards));
}

void RunFaultReport::Returns() {
    report_.text.resize(called_.back());
    called_.pop_back();
}

}  // namespace weft::launcher
