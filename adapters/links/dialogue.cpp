#include "adapters/links/dialogue.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <chrono>
#include <utility>

namespace weft::links {
namespace {

using adapters::TraceLevel;
using namespace std::chrono_literals;

constexpr size_t kCodeLength = 3;
constexpr int32_t kReady = 220, kDone = 200;

int32_t CodeOf(std::string_view line) {
    int32_t code = 0;
    std::from_chars(line.data(), line.data() + line.size(), code);
    return code;
}

bool HasCode(std::string_view line) {
    return line.size() >= kCodeLength &&
           std::ranges::all_of(line.substr(0, kCodeLength), [](char c) { return c >= '0' && c <= '9'; });
}

/// As people may read it.
std::string MaskedCommand(const std::string& line) {
    for (std::string_view command : {"PASS ", "ACCT "})
        if (FindFolded(std::string_view(line), command) == 0) return std::string(command) + "***";
    return line;
}

bool Contains(const std::vector<int32_t>& codes, int32_t code) {
    return std::ranges::find(codes, code) != codes.end();
}

}  // namespace

std::string_view Reply::Text() const {
    const std::string_view text = line;
    return text.size() > kCodeLength + 1 ? text.substr(kCodeLength + 1) : text;
}

std::vector<int32_t> CodeList(std::string_view text) {
    std::vector<int32_t> codes;
    while (!text.empty()) {
        const size_t end = std::min(text.find(':'), text.size());
        if (const int32_t code = CodeOf(text.substr(0, end))) codes.push_back(code);
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return codes;
}

bool Dialogue::SendLine(const std::string& line) {
    constexpr std::string_view kLineEnds("\r\n\0", 3);
    if (line.find_first_of(kLineEnds) != std::string::npos) {
        std::string shown = MaskedCommand(line);
        std::ranges::replace_if(
            shown, [&](char c) { return kLineEnds.find(c) != kLineEnds.npos; }, '?');
        ExplainFailure("A command cannot hold the end of a line: " + shown);
        trace->Write(TraceLevel::Error, failure_.Text());
        return false;
    }
    trace->Print(TraceLevel::Normal, "<%s", MaskedCommand(line));
    if (IsUsable()) {
        if (link.Write(line + "\r\n")) return true;
        // A server that has gone mostly said why.
        if (link.Error() == std::errc::timed_out) {
            ExplainFailure(link.ErrorText());
        } else if (const std::optional<std::string> last = ReadLine()) {
            failure_ = {CodeOf(*last), *last};
        }
    }
    trace->Write(TraceLevel::Error, "The command was not sent: there is no connection.");
    isInStep_ = false;
    return false;
}

std::optional<std::string> Dialogue::ReadLine() {
    constexpr size_t kLongest = 64 * 1024, kEndless = 16 << 20;
    bool isCut = false;
    std::string line;
    for (size_t size = 0; size < kEndless;) {
        const size_t end = unread_.find('\n');
        const bool isWhole = end != std::string::npos;
        if (!isCut) line.append(unread_, 0, end);
        unread_.erase(0, isWhole ? end + 1 : end);
        if (line.size() > kLongest) {
            line.resize(kLongest);
            line.append("...");
            isCut = true;
        }
        if (isWhole) {
            if (line.ends_with('\r')) line.pop_back();
            return line;
        }
        std::array<char, 4096> piece;
        const std::optional<size_t> got = link.Read(piece.data(), piece.size());
        if (!got || *got == 0) {
            constexpr const char* kClosed = "The server closed the connection.";
            if (got) trace->Write(TraceLevel::Error, kClosed);
            if (!got) link.TraceError(*trace);
            ExplainFailure(got ? kClosed : link.ErrorText());
            return std::nullopt;
        }
        unread_.append(piece.data(), *got);
        size += *got;
    }
    return TellEndless();
}

std::nullopt_t Dialogue::TellEndless() {
    ExplainFailure("The server's reply does not end.");
    trace->Write(TraceLevel::Error, failure_.Text());
    return std::nullopt;
}

bool Dialogue::IsAccepted(int32_t code, std::string_view accepted) const {
    if (Contains(failureCodes, code)) return false;
    return Contains(successCodes, code) || accepted.find(std::to_string(code)[0]) != std::string_view::npos;
}

void Dialogue::TraceReply(std::string_view line, std::string_view accepted, int32_t code) {
    constexpr std::string_view kFailures = "45";
    const bool isAccepted = IsAccepted(code, accepted);
    const bool isFailure = kFailures.find(std::to_string(code)[0]) != std::string_view::npos;
    const char* kind = "(E)";
    if (isFailure) kind = "(F)";
    if (isAccepted) kind = "(S)";
    if (line.empty()) kind = "(I)";
    trace->Print(isAccepted ? TraceLevel::Normal : TraceLevel::Error, ">%s %s", line, kind);
}

/// A reply of several lines begins with "230-" and ends with the line that begins with "230 ".
std::optional<Reply> Dialogue::ReadReply(std::string_view accepted) {
    constexpr int kMostLines = 10'000;
    // Whoever does not greet has to answer the first command in the rest of the time.
    const Link::OneWait wait(link, isGreeting_ || lacksGreeting_ ? 2 : 1);
    std::optional<Reply> refusal;  // a line with a code of its own that the user counts as a failure
    int32_t code = 0;
    for (int lines = 0; lines < kMostLines; ++lines) {
        const std::optional<std::string> line = ReadLine();
        if (!line) return std::nullopt;
        const bool isPart = HasCode(*line) && line->size() > kCodeLength && (*line)[kCodeLength] == '-';
        const bool isLast = HasCode(*line) && !isPart && (code == 0 || CodeOf(*line) == code);
        if (code == 0 && HasCode(*line)) code = CodeOf(*line);
        TraceReply(*line, accepted, code);
        if (Contains(failureCodes, CodeOf(*line))) refusal = {CodeOf(*line), *line};
        if (isLast) return refusal ? refusal : Reply{code, *line};
    }
    return TellEndless();
}

bool Dialogue::Receive(std::string_view accepted) {
    last_ = {};
    std::optional<Reply> reply;
    if (IsUsable()) reply = ReadReply(accepted);
    // The greeting may have come late; then the answer is behind it.
    if (reply && std::exchange(lacksGreeting_, false) && reply->code == kReady) reply = ReadReply(accepted);
    isInStep_ = isInStep_ && reply;
    if (!reply) return false;
    last_ = *reply;
    if (IsAccepted(last_.code, accepted)) return true;
    failure_ = last_;
    return false;
}

bool Dialogue::HasLeft() const {
    std::vector<SocketPlace> places = {{.handle = link.GetSocket().Handle()}};
    SocketWaiter().Wait(places, 0ms);
    return !unread_.empty() || places[0].canRead;
}

bool Dialogue::Greet() {
    isGreeting_ = true;
    const bool isGreeted = Receive("2");
    isGreeting_ = false;
    if (isGreeted) return true;
    if (last_.code != 0 || link.Error() != std::errc::timed_out) return false;
    trace->Write(TraceLevel::Normal, "Warning! This server did not send a proper greeting.");
    isInStep_ = lacksGreeting_ = true;
    failure_ = {};
    return true;
}

bool Dialogue::Login(std::string_view user, std::string_view password, std::string_view account) {
    constexpr std::string_view kAccepted = "32";
    const auto asksForMore = [this] { return last_.line.starts_with('3'); };
    if (!user.empty()) {
        if (!Command(kAccepted, "USER %s", user)) return false;
        if (!asksForMore()) return true;
    }
    if (!password.empty()) {
        if (!Command(kAccepted, "PASS %s", password)) return false;
        if (!asksForMore()) return true;
    }
    return account.empty() || !asksForMore() || Command(kAccepted, "ACCT %s", account);
}

bool Dialogue::Abort() {
    // Servers answer once or twice. What is said of the command behind it is surely the last.
    isInStep_ = true;
    last_ = {};
    constexpr int kMostReplies = 10;
    bool isKnown = Send("ABOR") && Send("NOOP");
    for (int replies = 0; isKnown && last_.code != kDone; ++replies) {
        Receive("12345");
        isKnown = isInStep_ && replies < kMostReplies;
    }
    if (!isKnown) link.Close();
    return isKnown;
}

void Dialogue::End(bool resets) {
    constexpr std::string_view kAny = "12345";
    const Reply failure = failure_;
    constexpr std::chrono::milliseconds kPatience = 30s;
    link.SetLimit(std::min(link.Limit().value_or(kPatience), kPatience));
    if (IsUsable() && resets) Command(kAny, "REIN");
    if (IsUsable()) Command(kAny, "QUIT");
    failure_ = failure;
    if (!link) return;
    link.Close();
    trace->Write(TraceLevel::Normal, "Connection closed.");
}

bool Dialogue::StartTls(const TlsContext& tls, const std::string& host) {
    // What came unencrypted could be anybody's.
    if (!unread_.empty()) {
        ExplainFailure("The server sent more than its reply before the encryption began.");
        trace->Write(TraceLevel::Error, failure_.Text());
        link.Close();
        return false;
    }
    std::string reason;
    if (link.StartTls(tls, host, *trace, nullptr, &reason)) return true;
    ExplainFailure(reason);
    return false;
}

}  // namespace weft::links
