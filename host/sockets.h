// Connections over the network: listeners, streams with time limits, and waiting for many of them at once.
//
//     Listener listener("localhost", 2224);                      // listener.Port() tells the number, also for port 0
//     Socket client = listener.Accept(10s);
//     std::array<char, 512> request;
//     std::optional<size_t> got = client.Read(request.data(), request.size(), 30s);     // 0: the peer has finished
//     client.Write(answer, 30s);
//
// One thread serves many clients with a SocketWaiter, and Read and WriteSome with a limit of 0.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

namespace weft {

/// How long to wait while nothing moves; null: without limit, 0: not at all.
using SocketLimit = std::optional<std::chrono::milliseconds>;

struct SocketAddress {
    std::string host;  ///< in digits
    uint16_t port = 0;
    bool isIpv6 = false;
};

/// The number, also of a service that this machine knows by name: "21", "ftp". Null for 0 and for what is neither.
std::optional<uint16_t> ServicePort(const std::string& text);

/// One end of a connection, closed with the object. For one reading and one writing thread at a time.
class Socket {
  public:
    Socket() = default;
    /// Takes over a socket that another library made, or that Detach gave. It no longer blocks from then on.
    static Socket Adopt(int handle);
    [[nodiscard]] int Detach();
    Socket(Socket&& other) noexcept;
    Socket& operator=(Socket&& other) noexcept;
    ~Socket();

    explicit operator bool() const { return handle_ >= 0; }
    int Handle() const { return handle_; }
    /// Why the last operation that failed did so: std::errc::timed_out when the limit was reached.
    std::error_code Error() const { return error_; }

    /// What has come, at least one byte and at most `size`; 0 when the peer has finished. Null: see Error().
    std::optional<size_t> Read(void* target, size_t size, SocketLimit limit);
    /// Sends what the connection takes now, at least one byte. Null: see Error().
    std::optional<size_t> WriteSome(std::string_view data, SocketLimit limit);
    bool Write(std::string_view data, SocketLimit limit);
    /// Tells the peer that nothing more comes; reading goes on.
    void FinishWriting();
    void Close();

    SocketAddress Own() const;
    SocketAddress Peer() const;

  private:
    bool WaitFor(short events, SocketLimit limit);
    bool Fail(int error);

    int handle_ = -1;
    std::error_code error_;
};

/// Listens at all addresses of a host name, or of this machine when it is empty; port 0 takes a free one, the same
/// number at each address.
class Listener {
  public:
    Listener() = default;
    Listener(const std::string& host, uint16_t port);
    Listener(Listener&&) noexcept = default;
    Listener& operator=(Listener&&) noexcept = default;

    explicit operator bool() const { return !sockets_.empty(); }
    /// Why nobody can connect here.
    std::error_code Error() const { return error_; }
    uint16_t Port() const { return port_; }
    /// To be waited for, all of them, until they can be read.
    std::vector<int> Handles() const;
    /// The next client; without one in time an object that is false.
    Socket Accept(SocketLimit limit);

  private:
    std::vector<Socket> sockets_;
    uint16_t port_ = 0;
    std::error_code error_;
};

/// Waits for many sockets, and for other threads that ring.
///
///     std::vector<SocketPlace> places = {{.handle = a.Handle()}, {.handle = b.Handle(), .writes = true}};
///     waiter.Wait(places, std::nullopt);       // then places[1].canWrite tells whether b takes data
struct SocketPlace {
    int handle = -1;  ///< below 0: passed over
    bool reads = true, writes = false;
    bool canRead = false, canWrite = false;  ///< also after a failure, which the next operation reports
};

class SocketWaiter {
  public:
    SocketWaiter();
    ~SocketWaiter();
    /// Until a place can do what it waits for, Wake was called since the last wait, or the time ran out.
    void Wait(std::vector<SocketPlace>& places, SocketLimit time);
    void Wake();

  private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace weft
