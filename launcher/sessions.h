// What is spoken on the three ports, apart from the sockets: a session takes what its client sends, in whatever pieces
// it comes, and answers. Nothing that a client sends can make it wait, or read what is not there.

#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "host/peer.h"
#include "launcher/status_messages.h"

namespace weft::launcher {

enum class Request : uint8_t { Stop, Pause, Continue };

/// Where answers come from.
struct StatusSources {
    const Settings& settings;
    const Watches& watches;
    const Statistics& statistics;
    std::function<void(StatusWords& words)> complete;  ///< puts in what others count
    /// The resource manager's block of this kind; empty for none.
    std::function<std::string(uint32_t kind, uint32_t uptime)> details;
    std::function<void(Request request)> ask;
    std::function<uint32_t()> tick;  ///< milliseconds of a clock that never goes back
    uint32_t startTick = 0;
};

class Session {
  public:
    explicit Session(const StatusSources& sources) : sources_(sources) {}
    virtual ~Session() = default;

    /// Adds the answers to `out`. What would make it longer than a client can want at once is answered by a later call,
    /// for which `bytes` may be empty. False when the client cannot be understood any more: close its connection.
    bool Take(std::string_view bytes, std::string& out);

  protected:
    enum class Step { Done, NeedsMore, Broken };
    /// Takes one message off the front of `input`.
    virtual Step TakeMessage(std::string_view& input, std::string& out) = 0;

    const StatusSources& sources_;

  private:
    std::string input_;
    bool hasBegun_ = false;  ///< the first word has come
};

class StatusSession : public Session {
  public:
    using Session::Session;
    /// A count has changed; adds the notice when it crossed a mark of this client.
    void CountIs(uint32_t kind, uint32_t value, std::string& out);

  private:
    struct Threshold {
        uint32_t mode = 0, low = 0, high = 0;
        bool isLowMet = false, isHighMet = false;
    };
    Step TakeMessage(std::string_view& input, std::string& out) override;
    std::string Answer(std::string_view request);
    std::string SetThreshold(std::string_view request);

    static constexpr size_t kThresholds = 4;
    std::array<Threshold, kThresholds> thresholds_;
};

class MonitorSession : public Session {
  public:
    using Session::Session;

  private:
    Step TakeMessage(std::string_view& input, std::string& out) override;
};

/// Every user of the machine may ask, but only the Launcher's own and root command.
class ControlSession : public Session {
  public:
    ControlSession(const StatusSources& sources, Peer client) : Session(sources), client_(client) {}

  private:
    Step TakeMessage(std::string_view& input, std::string& out) override;
    Step SetAdapterTraces(std::string_view& input, std::string& out);
    Step SetLevels(std::string_view& input, std::string& out);
    std::string AdapterTraces(std::string_view echo) const;

    const Peer client_;
};

}  // namespace weft::launcher
