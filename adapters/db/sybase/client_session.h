// The client library's context and connections, ended with their last user. Only sources of SybaseClient include this.

#pragma once

#include <ctpublic.h>

#include <memory>
#include <mutex>
#include <string>

#include "adapters/db/sybase/sybase_client.h"

namespace weft::db {

/// What all connections of the process share.
class ClientContext {
  public:
    /// Null when the library refuses.
    static std::shared_ptr<ClientContext> Shared(const RunTrace& trace);
    ~ClientContext();

    CS_CONTEXT* Handle() const { return context_; }
    /// False when as many sessions are open as VRX_SYBASE_CONN_LIMIT allows.
    bool Enter(const RunTrace& trace);
    void Leave(const RunTrace& trace);

  private:
    bool SetUp(const RunTrace& trace);
    void TraceCount(const RunTrace& trace) const;

    CS_CONTEXT* context_ = nullptr;
    bool isReady_ = false;
    std::mutex lock_;
    int open_ = 0, limit_ = 0;
};

struct SybaseClient::Session {
    Session(std::shared_ptr<ClientContext> shared, const RunTrace& listener)
        : context(std::move(shared)), trace(&listener) {}
    ~Session();

    int SetUp(const SybaseLogin& login);
    /// Gives up after a while; a server that accepts and stays silent would be waited for without end.
    static bool Enter(const std::shared_ptr<Session>& session, const SybaseLogin& login);

    /// Called back by the library.
    /// `number`: the server's; 0: the client itself speaks.
    void Tell(const std::string& text, int severity, std::string_view words, int number);

    std::shared_ptr<ClientContext> context;
    CS_CONNECTION* connection = nullptr;
    CS_COMMAND* command = nullptr;
    bool isOpen = false, isCounted = false;

    std::mutex lock;        ///< of the following, which a login that was given up may still want to use
    const RunTrace* trace;  ///< null: nobody listens any more
    std::string worst;
    int worstSeverity = 0, worstNumber = 0;
    bool isRefused = false;  ///< the server itself said no
};

}  // namespace weft::db
