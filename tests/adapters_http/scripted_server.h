// A web server that answers one request after the other with the texts that it was given, also with broken ones.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "host/sockets.h"
#include "host/threads.h"
#include "tests/support/client_socket.h"

namespace weft::test {

// Plays a fixed list of replies over real HTTP connections, on a thread of its own, and writes
// down what it was asked. The constructor starts Serve, which spends one reply on each request, in
// order, over a kept or a new connection, and ends after the last. Serve and the test's thread
// share requests_ under lock_, and changed_ wakes WaitFor after each note. The destructor sets
// ends_ first, then wakes Serve with a connection and joins the thread.
struct ScriptedReply {
    std::string text;  ///< with "\r\n" for each "|"
    enum class Then { GoOn, Close, Wait } then = Then::GoOn;
};

class ScriptedServer {
  public:
    explicit ScriptedServer(std::vector<ScriptedReply> replies)
        : replies_(std::move(replies)), thread_(Thread::Start([this] { return Serve(); })) {}
    ~ScriptedServer() {
        ends_ = true;
        ConnectTo(listener_.Port());  // wakes it when it waits for one
        thread_.Join();
    }

    std::string Url() const { return "http://127.0.0.1:" + std::to_string(listener_.Port()); }
    /// The request lines, and a "+" for each connection.
    std::string Requests() {
        const std::lock_guard guard(lock_);
        return requests_;
    }
    /// Until so many requests have come.
    bool WaitFor(size_t count) {
        // Counts the ";" that Serve puts behind each request line, so a mere connection does not
        // count. Serve notes a request before it reads the body, so true does not mean that the
        // answer has gone out. False when kPatience is over.
        std::unique_lock guard(lock_);
        return changed_.wait_for(guard, kPatience,
                                 [&] { return static_cast<size_t>(std::ranges::count(requests_, ';')) >= count; });
    }

  private:
    static constexpr std::chrono::seconds kPatience{20};

    void Note(const std::string& text) {
        const std::lock_guard guard(lock_);
        requests_ += text;
        changed_.notify_all();
    }

    uint32_t Serve() {
        Socket client;
        std::string received;
        for (const ScriptedReply& reply : replies_) {
            size_t end;
            while ((end = received.find("\r\n\r\n")) == std::string::npos) {
                char buffer[4096];
                // Without a socket, or when nothing more comes, the count is 0 and the next
                // connection is taken.
                const size_t count = client ? client.Read(buffer, sizeof buffer, kPatience).value_or(0) : 0;
                received.append(buffer, count);
                if (count > 0) continue;
                client = listener_.Accept(kPatience);
                if (!client || ends_) return 0;
                received.clear();
                Note("+");
            }
            Note(received.substr(0, received.find("\r\n")) + ";");
            // The body comes behind it.
            constexpr std::string_view kLength = "Content-Length: ";
            // Searched in the head alone, so that the same words in a body do not count.
            const size_t length = received.substr(0, end).find(kLength);
            size_t body = 0;
            if (length != std::string::npos)
                body = static_cast<size_t>(std::stoul(received.substr(length + kLength.size())));
            received.erase(0, end + 4);
            while (received.size() < body) {
                char buffer[4096];
                const size_t count = client.Read(buffer, sizeof buffer, kPatience).value_or(0);
                if (count == 0) break;
                received.append(buffer, count);
            }
            // What is left belongs to the next request on this connection.
            received.erase(0, body);
            std::string text;
            for (const char c : reply.text) c == '|' ? text += "\r\n" : text += c;
            client.Write(text, kPatience);
            // Keeps the connection open after the reply until the client sends a byte, goes away
            // or kPatience is over.
            if (reply.then == ScriptedReply::Then::Wait) {
                char byte;
                client.Read(&byte, 1, kPatience);
            }
            if (reply.then != ScriptedReply::Then::GoOn) client.Close();
        }
        return 0;
    }

    const std::vector<ScriptedReply> replies_;
    Listener listener_{"127.0.0.1", 0};
    std::atomic<bool> ends_ = false;
    std::mutex lock_;
    std::condition_variable changed_;
    std::string requests_;
    // Must stay the last member: the thread starts while the constructor runs and uses those
    // above.
    Thread thread_;
};

}  // namespace weft::test
