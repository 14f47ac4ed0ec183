// A server that answers commands as a test wants it, and remembers them.

#pragma once

#include <array>
#include <chrono>
#include <map>
#include <string>
#include <thread>

#include "host/sockets.h"

namespace weft::test {

class ScriptedServer {
  public:
    /// Replies by the first word of a command; "" is the greeting. What is not named gets "200 ok"; an empty reply is
    /// none at all.
    explicit ScriptedServer(std::map<std::string, std::string> replies)
        : replies_(std::move(replies)), thread_([this] { Serve(); }) {}
    ~ScriptedServer() { thread_.join(); }

    std::string PortText() const { return std::to_string(listener_.Port()); }
    /// All commands of its one client, parted by "|", when that has gone.
    std::string Commands() {
        thread_.join();
        thread_ = std::thread([] {});
        return commands_;
    }

  private:
    void Serve() {
        constexpr std::chrono::seconds kLimit(20);
        Socket client = listener_.Accept(kLimit);
        Answer(client, "");
        std::string unread;
        std::array<char, 4096> piece;
        while (const size_t got = client.Read(piece.data(), piece.size(), kLimit).value_or(0)) {
            unread.append(piece.data(), got);
            for (size_t end; (end = unread.find("\r\n")) != std::string::npos; unread.erase(0, end + 2)) {
                const std::string line = unread.substr(0, end);
                commands_ += (commands_.empty() ? "" : "|") + line;
                Answer(client, line.substr(0, line.find(' ')));
            }
        }
    }
    void Answer(Socket& client, const std::string& command) {
        const auto reply = replies_.find(command);
        const std::string text = reply == replies_.end() ? "200 ok" : reply->second;
        if (!text.empty()) client.Write(text + "\r\n", std::chrono::seconds(20));
    }

    const std::map<std::string, std::string> replies_;
    Listener listener_{"127.0.0.1", 0};
    std::string commands_;
    std::thread thread_;
};

}  // namespace weft::test
