#include "host/sockets.h"

#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>

#include "host/descriptor.h"

namespace weft {
namespace {

using Clock = std::chrono::steady_clock;

std::error_code ErrorOf(int number) {
    return {number, std::system_category()};
}

/// What is left of a limit, in whole steps for poll.
class Deadline {
  public:
    explicit Deadline(SocketLimit limit) {
        if (limit) end_ = Clock::now() + *limit;
    }
    /// -1 without limit, 0 when it was reached.
    int Left() const {
        if (!end_) return -1;
        constexpr int64_t kLongest = 60'000;
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(*end_ - Clock::now()).count();
        return static_cast<int>(std::clamp<int64_t>(left, 0, kLongest));
    }

  private:
    std::optional<Clock::time_point> end_;
};

/// An error number, ETIMEDOUT when the time ran out, or 0.
int PollUntil(pollfd* places, size_t count, const Deadline& deadline) {
    for (;;) {
        const int left = deadline.Left();
        const int ready = poll(places, count, left);
        if (ready > 0) return 0;
        if (ready == 0 && left == 0) return ETIMEDOUT;
        if (ready < 0 && errno != EINTR) return errno;
    }
}

/// Where a host can listen, each address once.
class AddressList {
  public:
    AddressList(const std::string& host, uint16_t port) {
        const addrinfo wanted = {.ai_flags = AI_PASSIVE | AI_NUMERICSERV, .ai_socktype = SOCK_STREAM};
        const int failure =
            getaddrinfo(host.empty() ? nullptr : host.c_str(), std::to_string(port).c_str(), &wanted, &first_);
        if (failure) first_ = nullptr;
        if (failure) error = ErrorOf(failure == EAI_SYSTEM ? errno : EADDRNOTAVAIL);
        // Many machines have two lines with "127.0.0.1 localhost" in their list of hosts.
        for (addrinfo* address = first_; address; address = address->ai_next)
            if (std::ranges::none_of(all, [&](const addrinfo* known) { return IsSame(*known, *address); }))
                all.push_back(address);
    }
    ~AddressList() {
        if (first_) freeaddrinfo(first_);
    }
    AddressList(const AddressList&) = delete;

    std::vector<addrinfo*> all;
    std::error_code error;

  private:
    static bool IsSame(const addrinfo& one, const addrinfo& other) {
        return one.ai_addrlen == other.ai_addrlen && std::memcmp(one.ai_addr, other.ai_addr, one.ai_addrlen) == 0;
    }

    addrinfo* first_ = nullptr;
};

void SetOption(int handle, int level, int option, int value = 1) {
    setsockopt(handle, level, option, &value, sizeof value);
}

void SetPort(addrinfo& address, uint16_t port) {
    if (address.ai_family == AF_INET6) {
        reinterpret_cast<sockaddr_in6*>(address.ai_addr)->sin6_port = htons(port);
    } else {
        reinterpret_cast<sockaddr_in*>(address.ai_addr)->sin_port = htons(port);
    }
}

template <class Call>
SocketAddress AddressOf(int handle, Call call) {
    sockaddr_storage address = {};
    socklen_t length = sizeof address;
    char host[NI_MAXHOST] = "", port[NI_MAXSERV] = "0";
    if (call(handle, reinterpret_cast<sockaddr*>(&address), &length) != 0) return {};
    getnameinfo(reinterpret_cast<sockaddr*>(&address), length, host, sizeof host, port, sizeof port,
                NI_NUMERICHOST | NI_NUMERICSERV);
    return {host, static_cast<uint16_t>(std::atoi(port)), address.ss_family == AF_INET6};
}

/// A listening socket, or one that is false with its error.
Socket ListenAt(const addrinfo& address, std::error_code& error) {
    Socket socket = Socket::Adopt(::socket(address.ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (socket && address.ai_family == AF_INET6) SetOption(socket.Handle(), IPPROTO_IPV6, IPV6_V6ONLY);
    // Else the port stays taken for a minute after a program that served it has ended.
    if (socket) SetOption(socket.Handle(), SOL_SOCKET, SO_REUSEADDR);
    if (socket && bind(socket.Handle(), address.ai_addr, address.ai_addrlen) == 0 &&
        listen(socket.Handle(), SOMAXCONN) == 0)
        return socket;
    error = ErrorOf(errno);
    return {};
}

}  // namespace

std::optional<uint16_t> ServicePort(const std::string& text) {
    uint16_t port = 0;
    const char* end = text.data() + text.size();
    if (std::from_chars(text.data(), end, port).ptr == end && port) return port;
    servent service = {}, *found = nullptr;
    std::array<char, 1024> names;
    if (getservbyname_r(text.c_str(), "tcp", &service, names.data(), names.size(), &found) != 0 || !found) return {};
    return ntohs(static_cast<uint16_t>(found->s_port));
}

// ------------------------------------------------------------------------------------------------------------- Streams

Socket Socket::Adopt(int handle) {
    Socket socket;
    socket.handle_ = handle;
    if (handle < 0) {
        socket.Fail(errno);
        return socket;
    }
    fcntl(handle, F_SETFL, fcntl(handle, F_GETFL) | O_NONBLOCK);
    // Answers of a few bytes are not held back until more comes.
    SetOption(handle, IPPROTO_TCP, TCP_NODELAY);
    return socket;
}

int Socket::Detach() {
    return std::exchange(handle_, -1);
}

Socket::Socket(Socket&& other) noexcept : handle_(std::exchange(other.handle_, -1)), error_(other.error_) {}

Socket& Socket::operator=(Socket&& other) noexcept {
    std::swap(handle_, other.handle_);
    std::swap(error_, other.error_);
    return *this;
}

Socket::~Socket() {
    Close();
}

void Socket::Close() {
    if (handle_ >= 0) close(Detach());
}

bool Socket::Fail(int error) {
    error_ = ErrorOf(error);
    return false;
}

bool Socket::WaitFor(short events, SocketLimit limit) {
    pollfd place = {handle_, events, 0};
    const int failure = PollUntil(&place, 1, Deadline(limit));
    return !failure || Fail(failure);
}

std::optional<size_t> Socket::Read(void* target, size_t size, SocketLimit limit) {
    for (;;) {
        const ssize_t got = recv(handle_, target, size, 0);
        if (got >= 0) return static_cast<size_t>(got);
        if (errno == EINTR) continue;
        if (errno != EAGAIN) Fail(errno);
        if (errno != EAGAIN || !WaitFor(POLLIN, limit)) return std::nullopt;
    }
}

std::optional<size_t> Socket::WriteSome(std::string_view data, SocketLimit limit) {
    for (;;) {
        const ssize_t sent = send(handle_, data.data(), data.size(), MSG_NOSIGNAL);
        if (sent >= 0) return static_cast<size_t>(sent);
        if (errno == EINTR) continue;
        if (errno != EAGAIN) Fail(errno);
        if (errno != EAGAIN || !WaitFor(POLLOUT, limit)) return std::nullopt;
    }
}

bool Socket::Write(std::string_view data, SocketLimit limit) {
    while (!data.empty()) {
        const std::optional<size_t> sent = WriteSome(data, limit);
        if (!sent) return false;
        data.remove_prefix(*sent);
    }
    return true;
}

void Socket::FinishWriting() {
    shutdown(handle_, SHUT_WR);
}

SocketAddress Socket::Own() const {
    return AddressOf(handle_, getsockname);
}
SocketAddress Socket::Peer() const {
    return AddressOf(handle_, getpeername);
}

// ----------------------------------------------------------------------------------------------------------- Listeners

Listener::Listener(const std::string& host, uint16_t port) {
    const AddressList addresses(host, port);
    error_ = addresses.error;
    // A free port of one address may be taken at the next.
    constexpr int kTries = 20;
    for (int tries = port ? 1 : kTries; tries && sockets_.empty(); --tries) {
        port_ = port;
        for (addrinfo* const address : addresses.all) {
            SetPort(*address, port_);
            std::error_code error;
            Socket socket = ListenAt(*address, error);
            if (socket) {
                port_ = socket.Own().port;
                sockets_.push_back(std::move(socket));
                continue;
            }
            error_ = error;
            // A machine may know a kind of address and have none of its own.
            if (error == std::errc::address_family_not_supported || error == std::errc::address_not_available) continue;
            sockets_.clear();
            break;
        }
    }
    if (!sockets_.empty()) error_.clear();
}

std::vector<int> Listener::Handles() const {
    std::vector<int> handles;
    for (const Socket& socket : sockets_) handles.push_back(socket.Handle());
    return handles;
}

Socket Listener::Accept(SocketLimit limit) {
    std::vector<pollfd> places;
    for (const Socket& socket : sockets_) places.push_back({socket.Handle(), POLLIN, 0});
    const Deadline deadline(limit);
    for (;;) {
        if (const int failure = places.empty() ? EINVAL : PollUntil(places.data(), places.size(), deadline)) {
            error_ = ErrorOf(failure);
            return {};
        }
        for (const pollfd& place : places) {
            // The client may have left again by now.
            const int handle = place.revents ? accept4(place.fd, nullptr, nullptr, SOCK_CLOEXEC) : -1;
            if (handle >= 0) return Socket::Adopt(handle);
            if (place.revents && (errno == EMFILE || errno == ENFILE || errno == ENOMEM)) {
                error_ = ErrorOf(errno);
                return {};
            }
        }
    }
}

// -------------------------------------------------------------------------------------------------------- Many at once

struct SocketWaiter::State {
    Bell bell;
    std::vector<pollfd> places;
};

SocketWaiter::SocketWaiter() : state_(std::make_unique<State>()) {}
SocketWaiter::~SocketWaiter() = default;

void SocketWaiter::Wait(std::vector<SocketPlace>& places, SocketLimit time) {
    std::vector<pollfd>& polled = state_->places;
    polled.assign(1, {state_->bell.Number(), POLLIN, 0});
    for (const SocketPlace& place : places)
        polled.push_back(
            {place.handle, static_cast<short>((place.reads ? POLLIN : 0) | (place.writes ? POLLOUT : 0)), 0});
    PollUntil(polled.data(), polled.size(), Deadline(time));
    if (polled[0].revents) state_->bell.Quiet();
    for (size_t i = 0; i < places.size(); ++i) {
        const short ready = polled[i + 1].revents;
        constexpr short kFailed = POLLERR | POLLHUP | POLLNVAL;
        places[i].canRead = places[i].reads && (ready & (POLLIN | kFailed));
        places[i].canWrite = places[i].writes && (ready & (POLLOUT | kFailed));
    }
}

void SocketWaiter::Wake() {
    state_->bell.Ring();
}

}  // namespace weft
