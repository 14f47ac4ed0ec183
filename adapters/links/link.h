// A connection that may become encrypted. Whoever waits for the peer does so until the program is to end.
//
//     Link link(Dial(target, trace));
//     link.SetLimit(300s);                                        // for every single wait
//     const TlsContext tls(settings, trace);
//     if (!link.StartTls(tls, "ftp.example.com", trace)) ...      // also when the certificate is not the host's
//     link.Write("NOOP\r\n");
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "adapters/common/trace_log.h"
#include "adapters/links/patience.h"
#include "adapters/links/tls_context.h"
#include "host/sockets.h"

namespace weft::links {

/// What users hear when the program ended before the peer answered.
inline constexpr const char* kWaitEnded = "The wait for the server was ended.";

/// For what places wait for, or until the time or the program is over.
void WaitFor(std::vector<SocketPlace>& places, SocketLimit limit);

void TraceTimeout(adapters::TraceLog& trace, SocketLimit limit);

class Link {
  public:
    /// People hear of the peer by this name.
    explicit Link(Socket socket = {}, std::string peer = {});
    Link(Link&& other) noexcept;
    Link& operator=(Link&& other) noexcept;
    ~Link();

    explicit operator bool() const;
    void SetLimit(SocketLimit limit);
    SocketLimit Limit() const;

    /// While it lives, all waits together take no longer than one may, or a part of that, whatever the peer sends.
    class OneWait;

    /// From now on all is encrypted, if the server proves that it is the host. `earlier` is a link to the same server,
    /// whose keys are used again: servers know by them that both belong together. `failure` gets the reason.
    bool StartTls(const TlsContext& tls, const std::string& host, adapters::TraceLog& trace,
                  const Link* earlier = nullptr, std::string* failure = nullptr);
    bool IsEncrypted() const;

    /// What has come, at least one byte; 0 when the peer has finished, null when it failed or took too long.
    std::optional<size_t> Read(void* target, size_t size);
    bool Write(std::string_view data);
    /// Bytes that were given to Write; the peer has at most these.
    uint64_t Offered() const;
    /// Why the last of them failed; std::errc::timed_out when the limit was reached.
    std::error_code Error() const;
    std::string ErrorText() const;
    void TraceError(adapters::TraceLog& trace) const;

    /// Tells the peer that all was sent, and waits until it has seen that.
    void Finish();
    void Close();

    /// To be waited for, or asked for its addresses.
    const Socket& GetSocket() const;

  private:
    struct State;
    std::unique_ptr<State> state_;
};

class Link::OneWait {
  public:
    explicit OneWait(Link& link, int part = 1);
    OneWait(const OneWait&) = delete;
    ~OneWait();
    /// Wanted bytes bring time back.
    void Got(size_t bytes) { patience_.Got(bytes); }

  private:
    State& state_;
    Patience patience_;
};

}  // namespace weft::links
