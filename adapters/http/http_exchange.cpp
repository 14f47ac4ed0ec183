/*
 * Carries out one HTTP request and follows its redirects until an answer is final or refused.
 * Header lines may come at the head of the input; they are checked once, then joined with or put
 * in place of the adapter's own for each request on the way. The server, path, method and body
 * change from one redirect to the next, and logins and cookies go along only while the server
 * counts as that of the command. Each round first cuts the output back to its initial size, so
 * that just the last answer remains behind what was there before.
 */
#include "adapters/http/http_exchange.h"

#include <curl/curl.h>

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "adapters/http/cookies_file.h"
#include "adapters/links/url_parts.h"
#include "formats/secrets.h"
#include "host/product.h"
#include "host/remarks.h"

namespace weft::http {
namespace {

using adapters::TraceLevel;
using adapters::TraceLog;

constexpr int32_t kInvalidHeader = -104;

bool IsMethod(std::string_view text) {
    // A blank or control character would break up the request line, so only visible ASCII passes,
    // without the colon.
    return !text.empty() && std::ranges::all_of(text, [](char c) { return c > ' ' && c <= '~' && c != ':'; });
}

/// What servers would read as one line. A colon behind the name is a part of it.
bool IsHeaderLine(std::string_view line) {
    // The length is given because the third character is a zero, at which a view made from the
    // plain literal would end.
    constexpr std::string_view kLineEnds("\r\n\0", 3);
    return line.find_first_of(kLineEnds) == line.npos && line.find(':') != line.npos && !line.starts_with(':');
}

/// Lines that go on in the next one are joined.
std::vector<std::string> SplitHeader(std::string_view text) {
    std::vector<std::string> lines;
    for (size_t at = 0; at < text.size();) {
        // A last line without a line feed reaches to the end of the text, and at then lies behind
        // it, which ends the loop.
        const size_t end = std::min(text.find('\n', at), text.size());
        std::string_view line = text.substr(at, end - at);
        at = end + 1;
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (line.empty()) continue;
        // "A: 1" followed by a line " 2" becomes "A: 1 2": the blank that marks the continuation
        // is kept. A first line has none to join and stands alone.
        if (!lines.empty() && (line[0] == ' ' || line[0] == '\t')) {
            lines.back().append(line);
        } else {
            lines.emplace_back(line);
        }
    }
    return lines;
}

/// The location as a whole URL, seen from the page that names it. Null when it is none of HTTP.
std::optional<std::string> Resolve(const HttpServer& server, const std::string& path, const std::string& location) {
    const std::unique_ptr<CURLU, void (*)(CURLU*)> url(curl_url(), curl_url_cleanup);
    const std::string page = server.Url() + path;
    if (curl_url_set(url.get(), CURLUPART_URL, page.c_str(), 0) != CURLUE_OK) return std::nullopt;
    if (curl_url_set(url.get(), CURLUPART_URL, location.c_str(), CURLU_URLENCODE) != CURLUE_OK) return std::nullopt;
    // The fragment is for the reader of a page and is not sent to servers.
    curl_url_set(url.get(), CURLUPART_FRAGMENT, nullptr, 0);
    char* text = nullptr;
    if (curl_url_get(url.get(), CURLUPART_URL, &text, 0) != CURLUE_OK) return std::nullopt;
    const std::string whole(text);
    curl_free(text);
    return whole.starts_with("http://") || whole.starts_with("https://") ? std::optional(whole) : std::nullopt;
}

// The state of one call, from the first request to the last redirect. It refers to the caller's
// facts, which must outlive it.
class Exchange {
  public:
    // What the output holds already is not part of this answer; start_ marks where it ends, and
    // clearing goes back no further.
    explicit Exchange(HttpExchange& facts)
        : facts_(facts), settings_(facts.run.settings), trace_(*facts.run.trace), start_(facts.output.GetSize()) {}

    bool Run();

  private:
    bool ReadInputHeader();
    std::vector<std::string> OwnHeaders() const;
    bool IsGiven(std::string_view ownLine) const;
    bool IsOutdated(std::string_view line) const;
    bool MakeRequest();
    void ClearOutput();
    bool Refuse(int32_t code, const std::string& text);
    bool IsTrusted(const HttpServer& server) const;
    void KeepCookies(const HttpReply& reply);
    bool FollowRedirect(const HttpReply& reply);
    bool Finish(const HttpReply& reply);
    void TakeOffInnerHeaders();
    bool HasSecret(std::string_view text) const;
    std::string WhyRefused() const;

    HttpExchange& facts_;
    const HttpSettings& settings_;
    TraceLog& trace_;
    const uint32_t start_;  ///< of the answer in the output

    std::vector<std::string> inputHeaders_;
    Cookies cookies_;
    bool hasInputHeader_ = false;
    // Turned off when a redirect makes a GET of a POST, and not on again for later redirects.
    bool sendsBody_ = true;
    std::string path_;
    HttpRequest request_;
    // The locations followed so far, as the servers wrote them. Their number is held against the
    // limit, and one that comes again is a loop.
    std::vector<std::string> locations_;
};

// Splits the input into header lines and data, and sets where the data begin. False when the
// header has no end or a line is malformed, before anything is sent.
bool Exchange::ReadInputHeader() {
    request_.body = &facts_.input;
    if (!settings_.hasHeader || facts_.input.GetSize() == 0) return true;
    constexpr const char* kEnds[] = {"\r\n\r\n", nullptr};
    constexpr int kLengths[] = {4};
    int found = -1;
    facts_.input.Seek(0, QPI_SEEK_START);
    std::string header(facts_.input.GetDelimitedLength(kEnds, kLengths, found), '\0');
    // Who only asks has no data behind the lines, and needs no empty one.
    const bool isWhole = found >= 0 || EqualFolded(settings_.method, "GET");
    if (isWhole) header.resize(facts_.input.Read(header.data(), static_cast<uint32_t>(header.size())));
    inputHeaders_ = SplitHeader(header);
    hasInputHeader_ = true;
    // The empty line is skipped as well: a header of 20 bytes has its data at 24. In a GET without
    // that line the whole input is header, and the body starts at its end.
    request_.bodyStart = static_cast<uint32_t>(header.size()) + (found >= 0 ? kLengths[found] : 0);
    if (isWhole && !header.empty() && std::ranges::all_of(inputHeaders_, IsHeaderLine)) return true;
    adapters::TraceErrorAndRecord(trace_, kInvalidHeader, "Invalid_header_data.");
    return false;
}

/// The server of the command, also where it leads from "http" to "https". No other gets what lets somebody in.
bool Exchange::IsTrusted(const HttpServer& server) const {
    const HttpServer& first = settings_.target;
    const bool isSameHost = EqualFolded(server.host, first.host);
    return server.IsSameAs(first) ||
           (isSameHost && server.isSecure && !first.isSecure && server.HasUsualPort() && first.HasUsualPort());
}

/// Whether the data bring a header line of this name, which then holds.
bool Exchange::IsGiven(std::string_view ownLine) const {
    // The colon is part of what is compared, so "From:" is not taken for the beginning of a longer
    // name.
    const std::string_view name = ownLine.substr(0, ownLine.find(':') + 1);
    return std::ranges::any_of(inputHeaders_, [name](const std::string& line) {
        return EqualFolded(std::string_view(line).substr(0, name.size()), name);
    });
}

/// In the order that servers have always got them.
std::vector<std::string> Exchange::OwnHeaders() const {
    const HttpServer& server = request_.server;
    std::vector<std::string> lines;
    const auto add = [&lines](std::string_view name, const std::string& value) {
        if (!value.empty()) lines.push_back(std::string(name) + ": " + value);
    };
    const bool isTrusted = IsTrusted(server);
    add("Host", server.Name());
    // Without a tunnel the proxy reads the request itself and finds its login here. In a tunnel
    // these lines reach the server, which must not see it.
    if (settings_.UsesProxy() && !settings_.tunnels) add("Proxy-Authorization", settings_.proxy.Login());
    if (isTrusted) add("Authorization", settings_.target.Login());
    add("If-Modified-Since", settings_.modifiedSince);
    add("From", settings_.from);
    if (isTrusted) std::ranges::move(cookies_.Lines(server.isSecure), std::back_inserter(lines));
    add("User-Agent", std::string("HTTP-Adapter/") + kProductLabel);
    add("Content-Type", settings_.contentType.empty() ? "application/octet-stream" : settings_.contentType);
    // The size is that of the body at this moment, so MakeRequest has to drop a body that is not
    // sent before it asks for these lines.
    add("Content-Length", std::to_string(request_.BodySize()));
    if (isTrusted) add("X-Session-Id", settings_.sessionId);
    if (facts_.listenTime > 0) add("X-Abandon-After", std::to_string(facts_.listenTime));
    // Lines of the input win over ours of the same name; a "Cookie" line there also replaces all
    // the cookies of the file.
    std::erase_if(lines, [this](const std::string& line) { return IsGiven(line); });
    return lines;
}

/// A line of the input that belongs to data which are not sent again, or proves who we are to another server.
bool Exchange::IsOutdated(std::string_view line) const {
    const std::string_view name = line.substr(0, line.find(':'));
    if (!request_.body && EqualFolded(name, "Content-Length")) return true;
    return !IsTrusted(request_.server) && IsSecretName(name);
}

// Builds target and header lines anew for each round from the current server, path and body. False
// when the method or a line is malformed.
bool Exchange::MakeRequest() {
    const HttpServer& server = request_.server;
    std::string target = path_;
    if (settings_.isInline && locations_.empty()) {  // servers name whole locations
        std::string data(facts_.input.GetSize(), '\0');
        // Reading the header has moved the position, so it is set back to the beginning.
        facts_.input.Seek(0, QPI_SEEK_START);
        data.resize(facts_.input.Read(data.data(), static_cast<uint32_t>(data.size())));
        target += data;
    }
    // Inline data are already in the target and would otherwise be sent a second time as the body.
    if (settings_.isInline || !sendsBody_) request_.body = nullptr;
    if (settings_.UsesProxy() && !settings_.tunnels) target.insert(0, server.Url());
    request_.target = EscapedTarget(target);

    // Lines of the input stand instead of ours, unless they are to be appended.
    request_.headers = hasInputHeader_ && !settings_.appendsHeader ? std::vector<std::string>() : OwnHeaders();
    for (const std::string& line : inputHeaders_)
        if (!IsOutdated(line)) request_.headers.push_back(line);
    // The proxy's own login is meant for it and is no reason for the remark.
    const auto isForServer = [](const std::string& line) {
        const std::string name = line.substr(0, line.find(':'));
        return IsSecretName(name) && !EqualFolded(name, "Proxy-Authorization");
    };
    if (server.isSecure && !settings_.UsesTlsFor(server) && std::ranges::any_of(request_.headers, isForServer))
        TellRemark("A login for " + server.Name() + " went to the proxy in clear", "with -tunneling it stays secret");
    // Checked once all lines are together, because settings go into them as well: a line break in
    // one of their values would start another header line.
    if (IsMethod(request_.method) && std::ranges::all_of(request_.headers, IsHeaderLine)) return true;
    adapters::TraceErrorAndRecord(trace_, kInvalidHeader, "Invalid_header_data.");
    return false;
}

void Exchange::ClearOutput() {
    facts_.output.SetSize(start_);
    facts_.output.Seek(0, QPI_SEEK_END);
}

// Always false, so that callers can trace, record the failure and return in one statement.
bool Exchange::Refuse(int32_t code, const std::string& text) {
    trace_.Write(TraceLevel::Error, text);
    facts_.link.Failure() = {code, text};
    return false;
}

bool Exchange::Run() {
    if (!ReadInputHeader()) return false;
    if (!settings_.cookiesFile.empty() && !settings_.resetsCookies)
        cookies_ = Cookies::Read(facts_.run.PathOf(settings_.cookiesFile));
    request_.server = settings_.target;
    request_.method = settings_.method;
    request_.listenTime = facts_.listenTime;
    request_.isStopped = facts_.isStopped;
    path_ = settings_.url;
    while (true) {
        constexpr int32_t kFirstRedirect = 300, kNotModified = 304, kFirstRefused = 400;
        ClearOutput();
        HttpReply reply;
        // When the request cannot be built nothing is sent, and the reply stays empty for the
        // steps that follow.
        const bool isWhole = MakeRequest() && facts_.link.Send(request_, facts_.run, reply, facts_.output);
        facts_.lastCode = reply.code;
        // Done before a redirect changes the server, as the trust in the cookies depends on who
        // has answered. Redirects and broken answers may set some, too.
        KeepCookies(reply);
        if (!isWhole) {
            ClearOutput();  // half an answer is none
            return false;
        }
        // A 304 and a redirect without a location lead nowhere, so they go to Finish, which
        // reports them as refused.
        const bool redirects = reply.code >= kFirstRedirect && reply.code < kFirstRefused &&
                               reply.code != kNotModified && !reply.Find("Location").empty();
        if (!redirects) return Finish(reply);
        if (!FollowRedirect(reply)) return false;
    }
}

void Exchange::KeepCookies(const HttpReply& reply) {
    // Other servers on the way can neither add cookies to the file nor end those in it.
    if (settings_.cookiesFile.empty() || !IsTrusted(request_.server)) return;
    if (!cookies_.Take(reply.FindAll("Set-Cookie"))) return;
    // A file that cannot be written is only traced; the exchange itself goes on.
    const std::error_code error = cookies_.Write(facts_.run.PathOf(settings_.cookiesFile));
    if (error) trace_.Print(TraceLevel::Error, "The cookies file cannot be written: %s", error.message());
}

// Turns a redirect into the next request, or refuses it. The limit and the loop are tested before
// any state changes.
bool Exchange::FollowRedirect(const HttpReply& reply) {
    enum { kMovedForGood = 301, kSameMethod = 307, kSameMethodForGood = 308 };
    trace_.Print(TraceLevel::Normal, "Redirection (%d)...", reply.code);
    const int32_t limit = settings_.redirectLimit;
    if (limit <= 0) return Refuse(reply.code, "Redirection encountered, but redirects are disabled.");
    // With a limit of 5, five locations are followed and the sixth redirect is refused.
    if (static_cast<int32_t>(locations_.size()) >= limit)
        return Refuse(0, FormatTemplate("Site not reached after %d redirects !", limit));
    const std::string location(reply.Find("Location")), shown = GetMaskedUrl(location);
    trace_.Print(TraceLevel::Normal, "Processing redirect #%d (%d allowed)...", locations_.size() + 1, limit);
    if (std::ranges::find(locations_, location) != locations_.end())
        return Refuse(0, FormatTemplate("Redirection loop: %s", shown));
    trace_.Print(TraceLevel::Normal, "Redirect to %s...", shown);
    // Needs the server and path of the page that answered, so it comes before both are replaced.
    const std::optional<std::string> url = Resolve(request_.server, path_, location);
    if (!url) return Refuse(0, FormatTemplate("Couldn't resolve redirection to %s", shown));
    locations_.push_back(location);
    // The new URL is parsed into an empty server, so nothing of the old one is left in it.
    const bool wasSecure = std::exchange(request_.server, {}).isSecure;
    const std::string page = std::exchange(path_, ParseHttpURL(*url, request_.server, trace_));
    // Whoever leads from "http" to "https" has not taken the data, whatever code says so.
    const bool isSamePage = !wasSecure && request_.server.isSecure && links::DecodeUrl(path_) == links::DecodeUrl(page);
    const bool repeats =
        isSamePage || reply.code == kMovedForGood || reply.code == kSameMethod || reply.code == kSameMethodForGood;
    // A POST that meets a 302 or 303 to another page goes on as a GET without data; after 301, 307
    // or 308 it is repeated as it was. Other methods stay in any case.
    if (repeats || !EqualFolded(request_.method, "POST")) return true;
    request_.method = "GET";
    sendsBody_ = false;
    return true;
}

/// What the answer's body begins with, when other programs have wrapped it in header lines, too.
void Exchange::TakeOffInnerHeaders() {
    constexpr const char* kEnds[] = {"\r\n\r\n", "\n\n", nullptr};
    constexpr int kLengths[] = {4, 2};
    CQpiStream& output = facts_.output;
    uint32_t from = start_;
    // Each round skips one block of header lines with its empty line. It stops early when no
    // further end is found, so a body with fewer blocks loses just those it has.
    for (int32_t i = 0; i < settings_.innerHeaders; ++i) {
        int found = -1;
        output.Seek(static_cast<int>(from), QPI_SEEK_START);
        const uint32_t length = output.GetDelimitedLength(kEnds, kLengths, found);
        if (found < 0) break;
        from += length + static_cast<uint32_t>(kLengths[found]);
    }
    if (from == start_) return;
    std::array<char, 64 * 1024> piece;
    uint32_t to = start_;
    // The body moves down within the same stream. As to stays below from, a piece is read before
    // its place is written over.
    for (uint32_t left = output.GetSize() - from; left > 0;) {
        output.Seek(static_cast<int>(from), QPI_SEEK_START);
        const uint32_t size = output.Read(piece.data(), std::min(left, static_cast<uint32_t>(piece.size())));
        output.Seek(static_cast<int>(to), QPI_SEEK_START);
        output.Write(piece.data(), size);
        from += size;
        to += size;
        left -= size;
    }
    output.SetSize(to);
}

/// Whether a text names what the request proves our right with: a key of its headers or of its URL.
bool Exchange::HasSecret(std::string_view text) const {
    const auto has = [text](std::string_view pair, char sign) {
        // "Authorization: Basic YTpi" is cut at the colon, and the value is what follows its last
        // blank. A value without blanks is taken whole, as npos + 1 is 0.
        const std::string_view name = pair.substr(0, pair.find(sign));
        pair.remove_prefix(std::min(name.size() + 1, pair.size()));
        const std::string_view value = pair.substr(pair.rfind(' ') + 1);  // of "Basic YTpi" the key
        return !value.empty() && IsSecretName(name) && text.find(value) != text.npos;
    };
    std::string_view query = request_.target;
    // Of "/a?x=1&key=2" first "x=1" is tested, then "key=2", each decoded, as an answer would show
    // the value in plain.
    for (size_t begin = query.find('?'); begin != query.npos; begin = query.find('&')) {
        query.remove_prefix(begin + 1);
        if (has(links::DecodeUrl(query.substr(0, query.find('&'))), '=')) return true;
    }
    return std::ranges::any_of(request_.headers, [&](const std::string& header) { return has(header, ':'); });
}

/// ": no such article": what web services answer to a program. Pages for browsers say little in their first lines, and
/// whoever repeats the key that he has got is not told.
std::string Exchange::WhyRefused() const {
    constexpr size_t kMost = 160, kLook = 16 * 1024;  // a key may go on behind what is told
    if (settings_.hasHeader && !settings_.headerOnInputOnly) return {};
    std::string answer(kLook, '\0');
    facts_.output.Seek(static_cast<int>(start_), QPI_SEEK_START);
    answer.resize(facts_.output.Read(answer.data(), static_cast<uint32_t>(answer.size())));
    if (HasSecret(answer)) return {};
    std::string line;
    // Runs of blanks and line breaks become one blank, and those at the beginning are dropped, so
    // the reason fits on one line of the trace.
    for (const char c : CutText(std::string_view(answer), kMost)) {
        const bool isBlank = static_cast<uint8_t>(c) <= ' ';
        if (!isBlank || (!line.empty() && line.back() != ' ')) line += isBlank ? ' ' : c;
    }
    if (line.ends_with(' ')) line.pop_back();
    // A text that begins with "<" is markup, and one that is not UTF-8 cannot be shown; both tell
    // nothing here.
    return line.empty() || line[0] == '<' || !IsUtf8(line) ? "" : ": " + MaskSecrets(line);
}

bool Exchange::Finish(const HttpReply& reply) {
    HttpSettings& settings = facts_.run.settings;
    // Comes before the reason for a refusal is read, so that it is taken from the body proper and
    // not from lines wrapped around it.
    if (!settings.hasHeader || settings.headerOnInputOnly) TakeOffInnerHeaders();
    if (const std::string_view server = reply.Find("Server"); !server.empty())
        trace_.Print(TraceLevel::Normal, "Server type is '%s'.", server);
    // Set for each final answer, so one without the header empties what an earlier call left.
    settings.receivedSessionId = reply.Find("X-Session-Id");
    if (!settings.receivedSessionId.empty()) trace_.Write(TraceLevel::Normal, "Session Id is ***.");

    constexpr int32_t kFirstRefused = 300, kTooMany = 429, kUnavailable = 503;
    // From 300 on, unlike the 400 in Run: a redirect that arrives here could not be followed and
    // counts as a failure.
    if (reply.code < kFirstRefused) return true;
    const bool isKeptOut = reply.code == kTooMany || reply.code == kUnavailable;
    facts_.link.Failure() = {reply.code, std::string(reply.Text()) + WhyRefused(), isKeptOut};
    return false;
}

}  // namespace

bool doHTTP(HttpExchange& exchange) {
    // Cleared first, so that a failure of an earlier exchange is not taken for one of this.
    exchange.link.Failure() = {};
    if (Exchange(exchange).Run()) return true;
    // Any failure closes the link, even a complete answer such as a 404.
    exchange.link.Close();
    return false;
}

}  // namespace weft::http
