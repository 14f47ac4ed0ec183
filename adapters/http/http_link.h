// A connection's link to a server, over which requests go one after the other.
//
//     HttpLink link;
//     if (!link.Open(settings.target, run)) ...                   // nobody answers
//     HttpReply reply;
//     if (!link.Send(request, run, reply, output)) ...            // link.Failure() tells why
//
// libcurl speaks the protocol on sockets that Dial has opened. A link that the server has closed opens again by itself.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "adapters/http/http_settings.h"
#include "host/sockets.h"
#include "platform/streams.h"

namespace weft::http {

struct HttpRequest {
    HttpServer server;
    std::string method;
    std::string target;  ///< as the request line has it
    std::vector<std::string> headers;
    CQpiStream* body = nullptr;
    uint32_t bodyStart = 0;                        ///< in the stream, whose rest is sent
    int32_t listenTime = 0;                        ///< seconds that the server may hold the answer back
    const std::atomic<bool>* isStopped = nullptr;  ///< ends the wait for it

    uint32_t BodySize() const { return body ? body->GetSize() - bodyStart : 0; }
};

struct HttpReply {
    int32_t code = 0;
    std::string line;     ///< "HTTP/1.1 404 Not Found"
    std::string headers;  ///< the lines behind it, each with its CR LF
    bool isHttp10 = false;

    /// The first one's value without blanks around it; empty when there is none.
    std::string_view Find(std::string_view name) const;
    std::vector<std::string_view> FindAll(std::string_view name) const;
    /// The line without the protocol's name.
    std::string_view Text() const;
};

/// What the last exchange failed of: the code of a refused reply, or 0, and a text for people.
struct HttpFailure {
    int32_t code = 0;
    std::string text;
    bool isKeptOut = false;  ///< the server takes nobody, perhaps as it has too many clients
};

class HttpLink {
  public:
    HttpLink();
    HttpLink(const HttpLink&) = delete;

    /// Connects to the server, or to the proxy before it.
    bool Open(const HttpServer& server, HttpRun& run);
    /// The body goes to the end of the output, behind the header lines when the run wants them. False when no whole
    /// reply came.
    bool Send(const HttpRequest& request, HttpRun& run, HttpReply& reply, CQpiStream& output);
    void Close();

    HttpFailure& Failure() { return failure_; }

  private:
    class Transfer;

    std::shared_ptr<adapters::TraceLog> trace_;    ///< of the last run that used the link
    std::unique_ptr<void, void (*)(void*)> curl_;  ///< closes its sockets when it goes, which is told in the trace
    Socket opened_;                                ///< by Open, for the next request
    HttpFailure failure_;
};

}  // namespace weft::http
