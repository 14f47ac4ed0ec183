#include "launcher/fault_text.h"

#include "formats/adapters.h"
#include "host/clock.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/texts.h"
#include "host/threads.h"
#include "launcher/watch.h"

namespace weft::launcher {

std::string FaultText(const RunRecord& run) {
    const WatchDefinition& watch = run.watch->Definition();
    const std::string time = CalendarText(LocalTime(run.started * kNanosecondsPerSecond));
    std::string text = FormatTemplate("\n%s -- GPF report - run %d\nComponent: %s\nMap:       %s\n", time, run.instance,
                                      watch.component, watch.map);
    int inputs = 0, outputs = 0;
    for (const CARDINFO& card : run.cards) {
        const bool isInput = card.byFlag & CARD_INPUT;
        const std::string name(TextView(card.szFileName, sizeof card.szFileName));
        text += FormatTemplate("%s Card %d: %3d %s\n", isInput ? "Input" : "Output", isInput ? ++inputs : ++outputs,
                               card.wIOType, card.wIOType == CARD_ADAPTER_FILE ? name : GetAdptMaskedCmd(name));
    }
    return text + "-- end of GPF report\n";
}

std::string FaultFile() {
    return JoinPath(HomeFolder(), FormatTemplate("GPF%d-%d.txt", ThreadId(), SecondsSince1970()));
}

}  // namespace weft::launcher
