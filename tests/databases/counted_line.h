// A line to a server that counts the messages in both directions, and ends at one of them.
//
//     CountedLine line("/tmp/server/socket");             // clients connect to 127.0.0.1, line.Port()
//     line.At(12, [] { return false; });                  // it ends before the twelfth gets through; true: it goes on

#pragma once

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cstring>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "host/sockets.h"

namespace weft::test {

// One thread accepts clients, opens a connection to the server for each and carries the data
// between them. It shares count_, message_ and happens_ with the test, under lock_.
class CountedLine {
  public:
    explicit CountedLine(std::string server) : server_(std::move(server)), thread_([this] { Carry(); }) {}
    ~CountedLine() {
        // Carry looks at this flag in each round and waits only milliseconds in between, so the
        // join is short.
        ends_ = true;
        thread_.join();
    }

    uint16_t Port() const { return listener_.Port(); }
    /// Counts from 1 again.
    void At(int message, std::function<bool()> happens) {
        // The function given here later runs in the line's thread while lock_ is held, so it must
        // not call At or Count itself: the mutex cannot be taken twice.
        const std::lock_guard guard(lock_);
        count_ = 0;
        message_ = message;
        happens_ = std::move(happens);
    }
    int Count() {
        const std::lock_guard guard(lock_);
        return count_;
    }

  private:
    void Carry() {
        std::vector<pollfd> ends;  // a client, its server, the next client
        while (!ends_) {
            constexpr int kLook = 20;
            // Waits for a client only while there is none; otherwise it just looks, so that open
            // connections are not held up.
            if (Socket client = listener_.Accept(std::chrono::milliseconds(ends.empty() ? kLook : 0))) {
                ends.push_back({client.Detach(), POLLIN, 0});
                ends.push_back({Reach(), POLLIN, 0});
            }
            if (ends.empty() || poll(ends.data(), ends.size(), 1) <= 0) continue;
            for (size_t i = 0; i < ends.size(); ++i) {
                // Pairs start at even places, so i ^ 1 is the other end: 0 and 1 belong together,
                // as do 2 and 3.
                if (ends[i].revents == 0 || Pass(ends[i].fd, ends[i ^ 1].fd)) continue;
                // Clearing the lowest bit finds the client of the pair: 3 becomes 2. Both ends are
                // closed together.
                const auto first = ends.begin() + static_cast<std::ptrdiff_t>(i & ~size_t{1});
                close(first->fd);
                close(first[1].fd);
                ends.erase(first, first + 2);
                // Erasing has moved the later ends, so this round stops; what they have to say is
                // still there at the next poll.
                break;
            }
        }
        for (const pollfd& end : ends) close(end.fd);
    }
    int Reach() const {
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        server_.copy(address.sun_path, sizeof address.sun_path - 1);
        const int handle = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        EXPECT_EQ(connect(handle, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0) << server_;
        return handle;
    }
    bool Pass(int from, int to) {
        // What one recv returns counts as one message, so more than 65536 bytes waiting are
        // counted as several.
        std::array<char, 1 << 16> data;
        const ssize_t size = recv(from, data.data(), data.size(), 0);
        if (size <= 0) return false;
        const std::lock_guard guard(lock_);
        // The count runs over both directions and all clients. It is at least 1 here, so a
        // message_ of 0 never matches and the empty function is not called.
        if (++count_ == message_ && !happens_()) return false;
        return send(to, data.data(), static_cast<size_t>(size), MSG_NOSIGNAL) == size;
    }

    const std::string server_;
    Listener listener_{"127.0.0.1", 0};
    std::mutex lock_;
    int count_ = 0, message_ = 0;
    std::function<bool()> happens_;
    std::atomic<bool> ends_ = false;
    // Must stay the last member: the thread starts as soon as it is built and uses the ones above.
    std::thread thread_;
};

}  // namespace weft::test
