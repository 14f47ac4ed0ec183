/*
 * Turns the bytes that clients send into answers, for three kinds of connection: status requests,
 * the monitor and control commands. Take gathers the bytes in input_ and has the session's
 * TakeMessage cut one message after the other off the front, with the answers appended to out. A
 * message that is not yet whole stays where it is and is read again from its start when more
 * arrives. Commands and lengths are big-endian words of four bytes. CountIs alone speaks unasked:
 * it adds a notice when a count crosses a mark that the client has set.
 */
#include "launcher/sessions.h"

#include <algorithm>

#include "host/bytes.h"
#include "host/clock.h"
#include "host/paths.h"
#include "host/texts.h"
#include "launcher/trace.h"

namespace weft::launcher {
namespace {

constexpr size_t kWord = sizeof(uint32_t);
constexpr size_t kEnough = 1024 * 1024;

uint32_t WordAt(std::string_view bytes, size_t word) {
    return LoadBe32(bytes.data() + word * kWord);
}

std::string Word(uint32_t value) {
    std::string bytes;
    AppendBe(bytes, value);
    return bytes;
}

/// Any web page can have a browser connect to this machine, and choose what follows the head of its request.
bool IsFromBrowser(std::string_view start) {
    constexpr std::string_view kMethods[] = {"GET ", "HEAD", "POST", "PUT ", "DELE", "CONN", "OPTI", "TRAC", "PATC"};
    return std::ranges::find(kMethods, start.substr(0, kWord)) != std::end(kMethods);
}

}  // namespace

bool Session::Take(std::string_view bytes, std::string& out) {
    input_ += bytes;
    // Looked at once, before any byte is taken as a message. Fewer than four bytes cannot tell a
    // method from a length or a command.
    if (!hasBegun_ && input_.size() >= kWord) {
        if (IsFromBrowser(input_)) return false;
        hasBegun_ = true;
    }
    std::string_view rest = input_;
    // The loop also ends when out has reached kEnough. Whole messages may then remain in input_,
    // and a later Take goes on with them.
    Step step = Step::Done;
    while (step == Step::Done && !rest.empty() && out.size() < kEnough) step = TakeMessage(rest, out);
    // Only now, because rest points into input_ and erasing would move the bytes beneath it.
    input_.erase(0, input_.size() - rest.size());
    return step != Step::Broken;
}

// -------------------------------------------------------------------------------------------------------------- status

Session::Step StatusSession::TakeMessage(std::string_view& input, std::string& out) {
    constexpr uint32_t kLongest = 516;
    if (input.size() < kWord) return Step::NeedsMore;
    // The length counts its own word: a bare request code comes as 8, then the code. A length of 4
    // to 7 leaves no room for a code, so that message is dropped without an answer.
    const uint32_t length = WordAt(input, 0);
    if (length < kWord || length > kLongest) {
        // No length: the next word may be one.
        input.remove_prefix(kWord);
        return Step::Done;
    }
    if (input.size() < length) return Step::NeedsMore;
    const std::string_view request = input.substr(kWord, length - kWord);
    input.remove_prefix(length);
    if (request.size() >= kWord) out += Answer(request);
    return Step::Done;
}

std::string StatusSession::Answer(std::string_view request) {
    constexpr uint32_t kFirstSetting = 100, kLastSetting = 110;
    const uint32_t code = WordAt(request, 0);
    const Statistics& statistics = sources_.statistics;
    const Figures figures = statistics.Now();
    const int64_t now = SecondsSince1970();
    // Not below 0 when the system clock was set back after the start, as the cast would make a
    // huge number of it.
    const auto uptime = static_cast<uint32_t>(std::max(now - figures.started, int64_t{0}));
    switch (static_cast<StatusRequest>(code)) {
        case StatusRequest::Status: {
            StatusWords words = WordsOf(figures, now);
            sources_.complete(words);
            return StatusMessage(words);
        }
        case StatusRequest::Watches:
            return WatchesMessage(sources_.watches, uptime);
        case StatusRequest::Failures:
            return FailuresMessage(statistics.Failures(), uptime);
        case StatusRequest::RunningMaps:
            return RunningMapsMessage(statistics.RunningMaps(), uptime);
        case StatusRequest::WaitingRuns:
            return WaitingRunsMessage(sources_.watches, uptime);
        case StatusRequest::FunctionFailures:
            return FunctionFailuresMessage(statistics.FunctionFailures(), uptime);
        case StatusRequest::Limits:
            return LimitsMessage(sources_.settings, sources_.watches.size(), uptime);
        case StatusRequest::SetThreshold:
            return SetThreshold(request);
        case StatusRequest::Nothing:
            return {};
        default:
            // These codes get no answer, and are kept from being taken for one that details knows.
            if (code >= kFirstSetting && code <= kLastSetting) return {};
            return sources_.details(code, uptime);
    }
}

std::string StatusSession::SetThreshold(std::string_view request) {
    constexpr size_t kWords = 5;
    // The code itself, the kind and three values. Anything shorter is ignored without an answer,
    // while a kind out of range changes nothing but is still answered.
    if (request.size() < kWords * kWord) return {};
    const uint32_t kind = WordAt(request, 1);
    if (kind >= 1 && kind <= kThresholds)
        thresholds_[kind - 1] = {WordAt(request, 2), WordAt(request, 3), WordAt(request, 4)};
    return ThresholdSetMessage();
}

// Expected at each change of the count, as a notice depends on the step from one side of a mark to
// the other. One call can add two notices, the low mark's first.
void StatusSession::CountIs(uint32_t kind, uint32_t value, std::string& out) {
    if (kind < 1 || kind > kThresholds) return;
    Threshold& mark = thresholds_[kind - 1];
    // 1 reached, 2 reached and left, 3 reached and fallen to the low mark, 4 everything.
    const auto cross = [&](bool& isMet, bool meets, uint32_t modesWhenMet, uint32_t modesWhenLeft) {
        if (isMet == meets) return;
        // Noted even when the mode wants no notice, so that the next crossing is still seen as
        // one.
        isMet = meets;
        // Bit n of the mask stands for mode n. The limit of 31 keeps the shift defined for
        // whatever the client sent, and modes without a bit stay silent.
        if (((meets ? modesWhenMet : modesWhenLeft) >> std::min(mark.mode, uint32_t{31}) & 1) == 0) return;
        Trace(LauncherEvent::CountCrossesMark, value, mark.low, mark.high, mark.mode, mark.isHighMet);
        out += ThresholdNotice(kind, value);
    };
    // A mark of 0 is off. With low 2, high 10 and mode 2, a count of 10 gives a notice (bit 2 of
    // 0b11110), 9 another (bit 2 of 0b10100), and 2 none (bit 2 of 0b11000 is clear). Mode 3 would
    // tell of 10 and 2, but not of 9.
    if (mark.low != 0) cross(mark.isLowMet, value <= mark.low, 0b11000, 0b10000);
    if (mark.high != 0) cross(mark.isHighMet, value >= mark.high, 0b11110, 0b10100);
}

// ------------------------------------------------------------------------------------------------------------- monitor

Session::Step MonitorSession::TakeMessage(std::string_view& input, std::string& out) {
    if (input.size() < kWord) return Step::NeedsMore;
    // Only the first byte of the four counts. Other words are taken off without an answer.
    if (input.front() == '1') out += StartMessage(sources_.watches, sources_.startTick, sources_.tick());
    input.remove_prefix(kWord);
    return Step::Done;
}

// ------------------------------------------------------------------------------------------------------------- control

Session::Step ControlSession::TakeMessage(std::string_view& input, std::string& out) {
    if (input.size() < kWord) return Step::NeedsMore;
    const std::string_view echo = input.substr(0, kWord);
    const uint32_t command = WordAt(input, 0);
    enum Command : uint32_t {
        kStop = 1,
        kPause = 2,
        kContinue = 3,
        kTellState = 4,
        kSetAdapterTraces = 5,
        kTellAdapterTraces = 6,
        kSetLevels = 7,
        kTellLevels = 8
    };
    constexpr uint32_t kOnlyOfOwner[] = {kStop, kPause, kContinue, kSetAdapterTraces, kSetLevels};
    // Decided on the command word alone, before its body has arrived. Broken makes Take return
    // false, and the messages behind it are not read.
    if (client_ == Peer::OtherUser && std::ranges::find(kOnlyOfOwner, command) != std::end(kOnlyOfOwner)) {
        Trace(LauncherEvent::ClientMayNotCommand, command);
        return Step::Broken;
    }
    const auto ask = [&](Request request) {
        // The echo says that the request was passed on, not that the state has changed; kTellState
        // tells that.
        out += echo;
        sources_.ask(request);
    };
    switch (command) {
        case kStop:
            ask(Request::Stop);
            break;
        case kPause:
            ask(Request::Pause);
            break;
        case kContinue:
            ask(Request::Continue);
            break;
        case kTellState:
            out += Word(static_cast<uint32_t>(sources_.statistics.CurrentState()));
            break;
        case kSetAdapterTraces:
            // Returns at once, as this command and kSetLevels take their whole message off the
            // input themselves; the lines below the switch remove a single word.
            return SetAdapterTraces(input, out);
        case kTellAdapterTraces:
            out += AdapterTraces(echo);
            break;
        case kSetLevels:
            return SetLevels(input, out);
        case kTellLevels: {
            // Counts the echo, this length and the reserved bytes too: 20 - 4 - 4 - 6 leaves 6
            // bytes for levels.
            constexpr uint32_t kLength = 20;
            constexpr size_t kReserved = 6;
            out += std::string(echo) + Word(kLength);
            for (const uint16_t levels : TheTrace().Levels()) AppendBe(out, levels);
            out.append(kReserved, '\0');
            break;
        }
        default:
            break;
    }
    Trace(LauncherEvent::ClientCommands, command);
    input.remove_prefix(kWord);
    return Step::Done;
}

namespace {

/// Bodies beyond this are no settings.
constexpr uint32_t kLongestBody = 1024 * 1024;
constexpr size_t kHead = 2 * kWord;

/// A file beside the Launcher's own trace, which nothing but traces is called like. Who sits at another machine has no
/// say about other files of this one.
std::string FileForLogs(const Settings& settings, const std::string& named) {
    // Compared exactly as written: "a.log" becomes "a.log.trc", and "a.TRC" becomes "a.TRC.trc".
    // An empty name stays empty.
    constexpr std::string_view kEnding = ".trc";
    std::string name(SplitPath(std::string_view(named)).Name());
    if (name.empty()) return name;
    if (!name.ends_with(kEnding)) name += kEnding;
    return JoinPath(SplitPath(std::string_view(settings.traceFile)).folder, name);
}

}  // namespace

Session::Step ControlSession::SetAdapterTraces(std::string_view& input, std::string& out) {
    constexpr size_t kRecords = 12;
    if (input.size() < kHead) return Step::NeedsMore;
    // At least the head is taken off, even if the client tells less; a length of 0 would otherwise
    // leave the same bytes to be read forever.
    const uint32_t length = std::max(WordAt(input, 1), static_cast<uint32_t>(kHead));
    if (length > kLongestBody) return Step::Broken;
    if (input.size() < length) return Step::NeedsMore;
    const std::string_view message = input.substr(0, length);
    input.remove_prefix(length);
    // In 64 bits, so that a huge count cannot wrap around in the product below and match the
    // length by chance.
    const uint64_t count = length >= kRecords ? WordAt(message, 2) : 0;
    if (length != kRecords + count * kAdapterTraceSize) {
        out += Word(0);
        return Step::Done;
    }
    for (size_t i = 0; i < count; ++i) {
        const std::string_view record = message.substr(kRecords + i * kAdapterTraceSize, kAdapterTraceSize);
        const uint32_t index = WordAt(record, 0);
        // Skips this record only: the others are still applied, and the answer is the same echo.
        if (index >= sources_.watches.size()) continue;
        Watch& watch = *sources_.watches[index];
        const std::lock_guard guard(watch.lock);
        watch.adapterTrace = ReadAdapterTrace(record);
        // Under the same lock as the assignment above, so that whoever takes the lock never finds
        // the path as the other machine named it.
        if (client_ == Peer::OtherMachine)
            watch.adapterTrace.file = FileForLogs(sources_.settings, watch.adapterTrace.file);
    }
    out += message.substr(0, kWord);
    return Step::Done;
}

Session::Step ControlSession::SetLevels(std::string_view& input, std::string& out) {
    constexpr uint32_t kLength = 20;
    if (input.size() < kHead) return Step::NeedsMore;
    const uint32_t told = WordAt(input, 1);
    const uint32_t length = std::max(told, static_cast<uint32_t>(kHead));
    if (length > kLongestBody) return Step::Broken;
    if (input.size() < length) return Step::NeedsMore;
    const std::string_view message = input.substr(0, length);
    input.remove_prefix(length);
    // Compares what was told, not the raised length. The message is already off the input, so the
    // answer of 0 leaves the session in step for the next command.
    if (told != kLength) {
        Trace(LauncherEvent::CommandHasBadLength, told, kLength);
        out += Word(0);
        return Step::Done;
    }
    TraceLevels levels;
    for (size_t i = 0; i < levels.size(); ++i) levels[i] = LoadBe16(message.data() + kHead + i * sizeof(uint16_t));
    TheTrace().SetLevels(levels);
    out += message.substr(0, kWord);
    return Step::Done;
}

std::string ControlSession::AdapterTraces(std::string_view echo) const {
    constexpr size_t kRecords = 12;
    const Watches& watches = sources_.watches;
    std::string answer = std::string(echo) +
                         Word(static_cast<uint32_t>(kRecords + kAdapterTraceSize * watches.size())) +
                         Word(static_cast<uint32_t>(watches.size()));
    for (const std::unique_ptr<Watch>& watch : watches) {
        // One watch at a time: each record is whole, but the answer as a whole may mix settings
        // from before and after a change.
        const std::lock_guard guard(watch->lock);
        answer += AdapterTraceRecord(watch->Index(), watch->adapterTrace);
    }
    return answer;
}

}  // namespace weft::launcher
