/*
 * Runs one thread that takes connections on up to three ports, reads requests, and sends answers
 * and news. Callers on other threads do not touch the clients: they put news into a list under a
 * lock and wake the thread, which adds it to the output of the clients of that kind. Each pass of
 * the loop spreads news, waits for sockets, serves the clients and then accepts new ones. Listen
 * must come before Start, since the thread uses the list of ports without a lock.
 */
#include "launcher/status_server.h"

#include <algorithm>

#include "host/notices.h"
#include "host/texts.h"
#include "launcher/trace.h"

namespace weft::launcher {
namespace {

constexpr size_t kMostUnsent = 16 * 1024 * 1024;
constexpr std::chrono::milliseconds kNow{0};
constexpr auto kFarewell = std::chrono::seconds(1);
/// Of each kind: connections count as open files, which maps need.
constexpr auto kMostClients = 100;
/// Until connections are accepted again after the system had none to give.
constexpr auto kShortage = std::chrono::seconds(1);

}  // namespace

// The flag is set before the wake, so that the woken loop finds it and starts its time limit. The
// join keeps the members alive until the thread has stopped using them.
StatusServer::~StatusServer() {
    isEnding_ = true;
    waiter_.Wake();
    if (thread_) thread_.Join();
}

// A port held by this user or root goes into `errors`, which makes Listen return false. Another
// failure is only traced and told, and the port is then missing from ports_.
void StatusServer::Open(Kind kind, uint16_t port, const char* name, StartErrors& errors) {
    const std::string& host = sources_.settings.networkName;
    Listener listener(host.empty() ? "localhost" : host, port);
    if (!listener) {
        const std::string why = FormatTemplate("%s port %d: %s", name, port, listener.Error().message());
        Trace(LauncherEvent::CannotOpenPort, why);
        // Others may take any port, but not keep the maps from running.
        if (listener.Error() == std::errc::address_in_use && !IsPortOfOtherUser(port)) {
            errors.push_back({StartError::Kind::PortTaken, std::to_string(port)});
        } else {
            Notify("launcherapp", "Nobody can connect to the " + why);
        }
        return;
    }
    Trace(LauncherEvent::OpensPort, name, listener.Port());
    ports_.push_back({kind, std::move(listener)});
}

bool StatusServer::Listen(StartErrors& errors) {
    const Ports& ports = sources_.settings.ports;
    Open(Kind::Control, ports.control, "control", errors);
    Open(Kind::Status, ports.status, "status", errors);
    Open(Kind::Monitor, ports.monitor, "monitor", errors);
    return errors.empty();
}

void StatusServer::Start() {
    thread_ = Thread::Start([this] { return Loop(); });
}

// ---------------------------------------------------------------------------------------------------------------- news

void StatusServer::Post(News news) {
    {
        const std::lock_guard guard(lock_);
        news_.push_back(std::move(news));
    }
    waiter_.Wake();
}

// Hands over the two numbers instead of a message, because each session has its own marks and
// judges the count itself in Spread.
void StatusServer::CountIs(uint32_t count, uint32_t value) {
    if (statusClients_ != 0) Post({Kind::Status, {}, count, value});
}
void StatusServer::StateIs(State state) {
    if (statusClients_ != 0) Post({Kind::Status, StateNotice(state)});
}
void StatusServer::RunFailed(const FailureRecord& failure) {
    if (statusClients_ != 0) Post({Kind::Status, FailureNotice(failure)});
}
void StatusServer::Forward(std::string_view block) {
    if (statusClients_ != 0) Post({Kind::Status, std::string(block)});
}
void StatusServer::RunBegins(const RunRecord& run) {
    if (monitorClients_ != 0) Post({Kind::Monitor, RunBeginsMessage(run)});
}
void StatusServer::RunEnds(const RunRecord& run) {
    if (monitorClients_ != 0) Post({Kind::Monitor, RunEndsMessage(run)});
}

void StatusServer::Spread() {
    // Swapping takes the whole list in one short step, so those who post wait for that and not for
    // the copying to clients.
    std::vector<News> news;
    {
        const std::lock_guard guard(lock_);
        news.swap(news_);
    }
    for (const News& one : news) {
        for (Client& client : clients_) {
            // A client past the limit gets no more news, so its output stops growing until Serve
            // has it closed.
            if (client.kind != one.kind || client.unsentNews > kMostUnsent) continue;
            const size_t before = client.out.size();
            if (one.count != 0) {
                static_cast<StatusSession&>(*client.session).CountIs(one.count, one.value, client.out);
            } else {
                client.out += one.message;
            }
            client.unsentNews += client.out.size() - before;
        }
    }
}

// ------------------------------------------------------------------------------------------------------------- clients

void StatusServer::Accept(Port& port) {
    // Does not block: a client that has gone again since the wait gives a timeout, which causes no
    // pause.
    Socket socket = port.listener.Accept(kNow);
    if (!socket) {
        // The client that waits would wake the loop without end.
        if (port.listener.Error() != std::errc::timed_out) acceptsFrom_ = std::chrono::steady_clock::now() + kShortage;
        return;
    }
    if (std::ranges::count(clients_, port.kind, &Client::kind) >= kMostClients && !MakeRoom(port.kind, socket)) {
        Trace(LauncherEvent::ClientIsOneTooMany, socket.Handle(), kMostClients);
        return;
    }
    constexpr const char* kNames[] = {"status", "monitor", "control"};
    Trace(LauncherEvent::ClientComes, kNames[static_cast<size_t>(port.kind)], socket.Handle());
    std::unique_ptr<Session> session;
    switch (port.kind) {
        case Kind::Status:
            session = std::make_unique<StatusSession>(sources_);
            ++statusClients_;
            break;
        case Kind::Monitor:
            session = std::make_unique<MonitorSession>(sources_);
            ++monitorClients_;
            break;
        case Kind::Control:
            session = std::make_unique<ControlSession>(sources_, PeerOf(socket));
            break;
    }
    clients_.push_back({port.kind, std::move(socket), std::move(session), {}});
}

/// Other users may not keep this one and root away.
bool StatusServer::MakeRoom(Kind kind, const Socket& socket) {
    // Only a client of the own user may push another out. The first stranger found is the one
    // connected longest, since Accept appends to the list.
    if (PeerOf(socket) != Peer::OwnUser) return false;
    const auto stranger = std::ranges::find_if(clients_, [kind](const Client& client) {
        return client.kind == kind && PeerOf(client.socket) != Peer::OwnUser;
    });
    if (stranger == clients_.end()) return false;
    Close(stranger);
    return true;
}

void StatusServer::Close(std::list<Client>::iterator client) {
    Trace(LauncherEvent::ClientGoes, client->socket.Handle());
    if (client->kind == Kind::Status) --statusClients_;
    if (client->kind == Kind::Monitor) --monitorClients_;
    clients_.erase(client);
}

bool StatusServer::Read(Client& client) {
    std::array<char, 4096> buffer;
    // A timeout means that nothing has come yet and keeps the client. Zero bytes mean that the
    // other side has finished, and false makes Loop close the connection.
    const std::optional<size_t> got = client.socket.Read(buffer.data(), buffer.size(), kNow);
    if (!got) return client.socket.Error() == std::errc::timed_out;
    if (*got == 0) return false;
    return client.session->Take({buffer.data(), *got}, client.out);
}

bool StatusServer::Send(Client& client) {
    size_t sent = 0;
    while (sent < client.out.size()) {
        const std::optional<size_t> now = client.socket.WriteSome(std::string_view(client.out).substr(sent), kNow);
        if (!now && client.socket.Error() != std::errc::timed_out) return false;
        if (!now) break;
        sent += *now;
    }
    client.out.erase(0, sent);
    // An upper bound, as the output does not tell news from answers. With 300 bytes of answers and
    // 200 of news, 250 sent leave 250 and the count stays 200; 400 sent leave 100 and it falls to
    // 100.
    client.unsentNews = std::min(client.unsentNews, client.out.size());
    return true;
}

/// False when the connection is to be closed.
bool StatusServer::Serve(Client& client, bool canRead) {
    if (canRead && !Read(client)) return false;
    if (!Send(client)) return false;
    // Requests that had to wait until their answers have room.
    if (client.out.empty() && !client.session->Take({}, client.out)) return false;
    return client.unsentNews <= kMostUnsent;
}

uint32_t StatusServer::Loop() {
    std::optional<std::chrono::steady_clock::time_point> end;
    for (;;) {
        Spread();
        const bool hasUnsent = std::ranges::any_of(clients_, [](const Client& client) { return !client.out.empty(); });
        // Set once, so that later passes do not push the limit back.
        if (isEnding_ && !end) end = std::chrono::steady_clock::now() + kFarewell;
        if (end && (!hasUnsent || std::chrono::steady_clock::now() > *end)) return 0;

        // Clients come first, in the order of the list, then the handles of the ports. The results
        // are read back by position, so the loops below must keep this order.
        std::vector<SocketPlace> places;
        for (const Client& client : clients_)
            // Who does not take its answers may ask no more.
            places.push_back(
                {.handle = client.socket.Handle(), .reads = client.out.empty(), .writes = !client.out.empty()});
        const size_t clientPlaces = places.size();
        // During a shortage the handles become -1 instead of being left out, which keeps the
        // positions right.
        const bool accepts = std::chrono::steady_clock::now() >= acceptsFrom_;
        for (const Port& port : ports_)
            for (const int handle : port.listener.Handles()) places.push_back({.handle = accepts ? handle : -1});
        // The limits are needed at the end and during a shortage, when perhaps no socket stirs and
        // the loop must still look at the clock.
        waiter_.Wait(places, end ? SocketLimit(kFarewell) : accepts ? std::nullopt : SocketLimit(kShortage));

        auto client = clients_.begin();
        for (size_t i = 0; i < clientPlaces; ++i) {
            // Moved on before Serve, because Close erases the current element; the other iterators
            // of a std::list stay valid.
            const auto current = client++;
            if (!Serve(*current, places[i].canRead)) Close(current);
        }
        size_t place = clientPlaces;
        for (Port& port : ports_) {
            bool hasClient = false;
            // Goes through all handles without stopping early, so that `place` ends at the next
            // port's first one. Accepting waits until the clients are served, since MakeRoom may
            // erase one.
            for (size_t i = port.listener.Handles().size(); i != 0; --i) hasClient |= places[place++].canRead;
            if (hasClient) Accept(port);
        }
    }
}

}  // namespace weft::launcher
