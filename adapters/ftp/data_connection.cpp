/*
 * Sets up, uses and takes down the data connection beside a session's control connection. Open
 * either dials the port that the server names or listens on one of ours; Meet then takes the
 * client if we listened, and starts TLS if the session has it. Replies and failures go through the
 * dialogue shared with the session, so the replies have to be read in their turn, and Abort clears
 * up after a failed step.
 */
#include "adapters/ftp/data_connection.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "adapters/links/dial.h"

namespace weft::ftp {
namespace {

using adapters::TraceLevel;
using namespace std::chrono_literals;

/// The port of "227 Entering Passive Mode (10,0,0,5,19,137)".
uint16_t ReadPassivePort(std::string_view text) {
    std::array<uint8_t, 6> numbers{};
    const char *at = text.data(), *end = at + text.size();
    at = std::find_if(at, end, [](char c) { return c >= '0' && c <= '9'; });
    for (size_t i = 0; i < numbers.size(); ++i) {
        while (at < end && (*at == ' ' || (i && *at == ','))) ++at;
        const auto [next, error] = std::from_chars(at, end, numbers[i]);
        // A missing number, or one above 255, does not fit: port 0 tells AskPlace that the reply
        // is unreadable.
        if (error != std::errc()) return 0;
        at = next;
    }
    // High byte first: 19 and 137 give 19 * 256 + 137 = 5001.
    return static_cast<uint16_t>(numbers[4] << 8 | numbers[5]);
}

/// The port of "229 Entering Extended Passive Mode (|||6446|)".
uint16_t ReadExtendedPort(std::string_view text) {
    uint16_t port = 0;
    // Digits in front of the first bar do not count. Without a bar the search starts at the end,
    // and the port stays 0.
    const size_t start = text.find_first_of("0123456789", std::min(text.find('|'), text.size()));
    if (start != std::string_view::npos) std::from_chars(text.data() + start, text.data() + text.size(), port);
    return port;
}

}  // namespace

bool DataConnection::Open() {
    server_.SetFailure({});  // what was refused until now did no harm
    // Both flags set, or both clear, leave the choice open: passive first, then active.
    const bool isEither = settings_.usesPassive == settings_.usesActive;
    // TLS or a SOCKS server forces passive, even when the settings ask for active only.
    const bool onlyPassive = session_.tls || !settings_.socksServer.empty();
    if ((isEither || settings_.usesPassive || onlyPassive) && OpenPassive()) return true;
    return (isEither || settings_.usesActive) && !onlyPassive && server_.IsUsable() && OpenActive();
}

/// Only the port is the server's to choose: the address that it tells may be one of its own network, or anybody's.
std::optional<SocketAddress> DataConnection::AskPlace() {
    const SocketAddress peer = server_.link.GetSocket().Peer();
    const char* const command = peer.isIpv6 ? "EPSV" : "PASV";
    if (!server_.Command("2", command)) return std::nullopt;
    const std::string_view reply = server_.Last().Text();
    const uint16_t port = peer.isIpv6 ? ReadExtendedPort(reply) : ReadPassivePort(reply);
    // Through a SOCKS server the control socket's peer is the proxy, so the host that was dialed
    // is used instead.
    if (port) return SocketAddress{settings_.socksServer.empty() ? peer.host : session_.dialedHost, port};
    server_.trace->Print(TraceLevel::Error, "Could not interpret %s response!", command);
    return std::nullopt;
}

bool DataConnection::OpenPassive() {
    // FTP wants PBSZ before PROT. PROT P has the server encrypt its data connections, which Meet
    // relies on when it starts TLS.
    if (session_.tls && !(server_.Command("2", "PBSZ 0") && server_.Command("2", "PROT P"))) return false;
    const std::optional<SocketAddress> place = AskPlace();
    if (!place) return false;
    std::string reason;
    link = links::Link(links::Dial({.host = place->host,
                                    .port = std::to_string(place->port),
                                    .socksServer = settings_.socksServer,
                                    .limit = settings_.limit},
                                   *server_.trace, &reason),
                       session_.dialedHost);
    if (!link) server_.ExplainFailure(reason);
    return static_cast<bool>(link);
}

bool DataConnection::OpenActive() {
    adapters::TraceLog& trace = *server_.trace;
    const SocketAddress own = server_.link.GetSocket().Own();
    trace.Write(TraceLevel::Normal, "Preparing to listen for connections.");
    // Port 0 lets the system pick a free one. Listening starts before the server hears of the
    // port, since it may connect at once.
    listener_ = Listener(own.host, 0);
    if (!listener_) {
        trace.Write(TraceLevel::Normal, "No longer listening for connections.");
        trace.Write(TraceLevel::Normal, "No connection.");
        return false;
    }
    const uint16_t port = listener_.Port();
    trace.Print(TraceLevel::Normal, "Will listen for connections on port %d.", port);
    trace.Write(TraceLevel::Normal, "Listening...");
    // A zone, as in fe80::1%eth0, means something on this machine only, so it is cut off.
    if (own.isIpv6) return server_.Command("2", "EPRT |2|%s|%d|", own.host.substr(0, own.host.find('%')), port);
    std::string address = own.host;
    std::ranges::replace(address, '.', ',');
    return server_.Command("2", "PORT %s,%d,%d", address, port >> 8, port & 0xFF);
}

/// The server may connect before or after its reply; the system keeps the connection until we take it.
Socket DataConnection::TakeClient() {
    // Watches the control connection as well as the listener, so that a refusal ends the wait
    // early.
    if (!server_.HasLeft()) {
        std::vector<SocketPlace> places = {{.handle = server_.link.GetSocket().Handle()}};
        for (const int handle : listener_.Handles()) places.push_back({.handle = handle});
        links::WaitFor(places, settings_.limit);
    }
    // When the server has more to say, it has connected by now, or given up.
    constexpr std::chrono::milliseconds kPatience = 2s;
    Socket client = listener_.Accept(std::min(settings_.limit.value_or(kPatience), kPatience));
    if (client) return client;
    if (server_.HasLeft()) {
        server_.Receive("2");
    } else {
        links::TraceTimeout(*server_.trace, settings_.limit);
    }
    return client;
}

bool DataConnection::Meet() {
    hasBegun_ = true;
    server_.SetFailure({});
    adapters::TraceLog& trace = *server_.trace;
    if (listener_) {
        trace.Write(TraceLevel::Normal, "Response received.  Waiting for connection.");
        link = links::Link(TakeClient(), session_.dialedHost);
        listener_ = Listener();
        trace.Write(TraceLevel::Normal, link ? "PORT handshaking successful!" : "PORT handshaking failed!");
        trace.Write(TraceLevel::Normal, "No longer listening for connections.");
    }
    link.SetLimit(settings_.limit);
    return link && (!session_.tls || link.StartTls(*session_.tls, session_.certifiedHost, trace, &server_.link));
}

bool DataConnection::End() {
    // Closing comes first: in an upload it marks the end of the data, and the server confirms only
    // after that.
    link.Finish();
    return server_.Receive("2");
}

/// A server that closes the connection too early mostly says why: its disk is full.
void DataConnection::HearReason() {
    if (!link.Error() || link.Error() == std::errc::timed_out) return;
    constexpr std::chrono::milliseconds kPatience = 10s;
    server_.link.SetLimit(std::min(settings_.limit.value_or(kPatience), kPatience));
    server_.Receive("2");
}

void DataConnection::Abort() {
    HearReason();
    const bool isSilent = link.Error() == std::errc::timed_out || !server_.IsUsable();
    link.Close();
    listener_ = Listener();
    if (isSilent) server_.link.Close();  // it would answer nothing else either
    if (!server_.link) return;
    constexpr std::chrono::milliseconds kPatience = 120s;
    // The replies to the abort could hide why the transfer failed, so the earlier refusal is kept
    // and put back for the caller to report.
    const links::Reply refusal = server_.Failure();
    server_.link.SetLimit(std::min(settings_.limit.value_or(kPatience), kPatience));
    server_.Abort();
    server_.link.SetLimit(settings_.limit);
    server_.SetFailure(refusal);
}

}  // namespace weft::ftp
