// Serves the ports for status, monitor and control, all with one thread.
//
// Others hand their news over and go on: no client, however slow, holds anybody up. One that lets too much pile up is
// dropped.

#pragma once

#include <atomic>
#include <list>
#include <mutex>
#include <vector>

#include "host/sockets.h"
#include "host/threads.h"
#include "launcher/sessions.h"
#include "launcher/start_errors.h"
#include "launcher/statistics.h"

namespace weft::launcher {

class StatusServer : public StatusObserver {
  public:
    explicit StatusServer(const StatusSources& sources) : sources_(sources) {}
    /// Sends what is left, as far as clients take it soon.
    ~StatusServer() override;

    /// Opens the ports; clients wait until Start. False when another program of this user or root has one. A port that
    /// cannot be had for another reason is told, and the others serve all the same.
    bool Listen(StartErrors& errors);
    void Start();

    void CountIs(uint32_t count, uint32_t value) override;
    void StateIs(State state) override;
    void RunBegins(const RunRecord& run) override;
    void RunEnds(const RunRecord& run) override;
    void RunFailed(const FailureRecord& failure) override;
    void Forward(std::string_view block) override;

  private:
    enum class Kind : uint8_t { Status, Monitor, Control };
    struct Port {
        Kind kind;
        Listener listener;
    };
    struct Client {
        Kind kind;
        Socket socket;
        std::unique_ptr<Session> session;
        std::string out;        ///< not yet sent
        size_t unsentNews = 0;  ///< what of it may have come without having been asked for
    };
    /// For all clients of the kind; with `count` not 0 a count that may cross one of their marks.
    struct News {
        Kind kind = Kind::Status;
        std::string message;
        uint32_t count = 0, value = 0;
    };

    void Open(Kind kind, uint16_t port, const char* name, StartErrors& errors);
    uint32_t Loop();
    void Post(News news);
    void Spread();
    void Accept(Port& port);
    bool MakeRoom(Kind kind, const Socket& socket);
    bool Read(Client& client);
    static bool Send(Client& client);
    bool Serve(Client& client, bool canRead);
    void Close(std::list<Client>::iterator client);

    const StatusSources& sources_;
    std::vector<Port> ports_;
    std::chrono::steady_clock::time_point acceptsFrom_;  ///< later than now while connections cannot be had
    std::list<Client> clients_;
    SocketWaiter waiter_;
    Thread thread_;

    std::atomic<uint32_t> statusClients_ = 0, monitorClients_ = 0;
    std::atomic<bool> isEnding_ = false;
    std::mutex lock_;  ///< of the news
    std::vector<News> news_;
};

}  // namespace weft::launcher
