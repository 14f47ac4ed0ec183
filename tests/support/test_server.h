// A real server for one test, at a port of 127.0.0.1 that nobody else uses.
//
//     TestServer proxy([](uint16_t port) -> std::vector<std::string> {
//         return {"microsocks", "-p", std::to_string(port)};
//     });
//     ASSERT_TRUE(proxy);
//     ... proxy.Port() ...

#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "host/child_process.h"
#include "host/sockets.h"
#include "tests/support/client_socket.h"

namespace weft::test {

/// Below those that the system gives away by itself, so that it stays free until the server takes it.
inline uint16_t FreePort() {
    static std::mt19937 numbers{std::random_device()()};
    constexpr int kFirst = 10'000, kLast = 32'000;
    for (;;) {
        const uint16_t port = static_cast<uint16_t>(std::uniform_int_distribution(kFirst, kLast)(numbers));
        if (Listener("127.0.0.1", port)) return port;
    }
}

class TestServer {
  public:
    using Command = std::function<std::vector<std::string>(uint16_t port)>;

    /// Waits until it answers; false when it does not start.
    explicit TestServer(Command command, std::string folder = {})
        : command_(std::move(command)), folder_(std::move(folder)) {
        constexpr int kStarts = 3;
        for (int start = 0; start < kStarts && !process_; ++start) {
            port_ = FreePort();
            Start();
        }
    }

    explicit operator bool() const { return process_.has_value(); }
    uint16_t Port() const { return port_; }
    std::string PortText() const { return std::to_string(port_); }
    void End() { process_.reset(); }
    /// At the same port.
    void Restart() {
        End();
        Start();
    }

  private:
    void Start() {
        using namespace std::chrono_literals;
        process_.emplace(command_(port_), ChildOptions{.folder = folder_, .ownSession = true});
        while (*process_ && !process_->Wait({.time = 10ms}) && process_->Error() == std::errc::timed_out)
            if (ConnectTo(port_)) return;
        process_.reset();
    }

    Command command_;
    std::string folder_;
    uint16_t port_ = 0;
    std::optional<ChildProcess> process_;
};

}  // namespace weft::test
