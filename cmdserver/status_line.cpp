/*
 * Shows the progress of a running map on standard error. Begin starts the clock and the counters
 * for a map; Show then tunes the interval of status calls and redraws the line when the second has
 * changed. Clear erases the line so that other output can follow.
 */
#include "cmdserver/status_line.h"

#include <cstdio>

#include "host/clock.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/texts.h"

namespace weft::cmdserver {
namespace {

constexpr const char* kClearLine = "\r\x1b[K";

int64_t Second() {
    return SteadyNanoseconds() / kNanosecondsPerSecond;
}

}  // namespace

std::string ElapsedText(int64_t seconds) {
    constexpr int64_t kSixty = 60;
    const int64_t minutes = seconds / kSixty, hours = minutes / kSixty;
    if (hours != 0) return FormatTemplate("%d:%02d:%02d", hours, minutes % kSixty, seconds % kSixty);
    return FormatTemplate("%d:%02d", minutes, seconds % kSixty);
}

void StatusLine::Begin(const std::string& map, int32_t refreshPeriod) {
    isOn_ = refreshPeriod != 0 && IsTerminal(StandardStream::Error);
    period_ = refreshPeriod;
    callsToWait_ = 0;
    started_ = lastSecond_ = lastAdapted_ = Second();
    name_ = SplitPath(std::string_view(map)).base;
}

void StatusLine::Adapt(MAPSTATUS& status, int64_t secondsSinceLast) {
    constexpr uint32_t kMost = 8192, kLeast = 2;
    // Two looks within one second double the interval, more than a second between them halves it,
    // and exactly one leaves it alone.
    if (secondsSinceLast == 0 && status.nCallInterval < kMost) status.nCallInterval *= 2;
    if (secondsSinceLast > 1 && status.nCallInterval > kLeast) status.nCallInterval /= 2;
}

void StatusLine::Show(const char* text, MAPSTATUS& status) {
    const int64_t now = Second();
    // Begin sets the count to 0, so the first call adapts at once; with a period of 3 the next are
    // calls 5 and 9.
    if (callsToWait_-- == 0) {
        Adapt(status, now - lastAdapted_);
        lastAdapted_ = now;
        callsToWait_ = period_;
    }
    // A map that ends within the second in which it began shows no line.
    if (!isOn_ || now == lastSecond_) return;
    lastSecond_ = now;
    std::fprintf(stderr, "%s%s  %s  input %u of %u, %u objects  output %u of %u, %u objects  %s", kClearLine,
                 name_.c_str(), ElapsedText(now - started_).c_str(), status.nCurInputCard, status.nInputCards,
                 status.dwObjectsFound, status.nCurOutputCard, status.nOutputCards, status.dwObjectsBuilt,
                 text ? text : "");
    std::fflush(stderr);
    isShown_ = true;
}

void StatusLine::Clear() {
    if (isShown_) std::fputs(kClearLine, stderr);
    isShown_ = false;
}

}  // namespace weft::cmdserver
