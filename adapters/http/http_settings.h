// What a command of the HTTP adapter says: where requests go, how they look, and what becomes of the answer.
//
//     auto run = std::make_shared<HttpRun>(FactsOf(adapter));
//     if (!run->ReadCommand()) ...                       // why is the thread's recorded error
//     run->settings.target.host                          // "example.com" of "-url https://example.com/orders"
#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "adapters/common/run_context.h"
#include "adapters/links/tls_settings.h"

namespace weft::http {

/// A server as a URL names it.
struct HttpServer {
    std::string host, port;
    std::string user, password;
    bool isSecure = false;

    bool IsSameAs(const HttpServer& other) const;
    bool HasAddressOf(const HttpServer& other) const;
    /// That of the scheme, which URLs and requests leave out.
    bool HasUsualPort() const;
    /// "example.com" or "example.com:8080"
    std::string Name() const;
    /// Without a path.
    std::string Url() const { return (isSecure ? "https://" : "http://") + Name(); }
    /// The value of a line that logs in; empty without a user and a password.
    std::string Login() const;
};

struct HttpSettings {
    HttpServer target, proxy;  ///< a proxy without a host: none
    std::string url;           ///< of the command; once it is parsed, its path with all that follows
    std::string proxyUrl, socksUrl;
    std::string method;  ///< empty: the usual one of a get or a put
    int32_t isHttp11 = 1;
    int32_t redirectLimit = 0;
    std::string modifiedSince, from, contentType;
    bool ignoresErrors = false;
    std::string ignoredCodes;  ///< ":404:500:"; empty: all
    links::TlsSettings tls;
    bool hasHeader = false, appendsHeader = false, headerOnInputOnly = false;
    int32_t innerHeaders = 0;  ///< blocks of header lines to be taken off the answer's body
    bool isInline = false;
    std::string cookiesFile;
    bool resetsCookies = false;
    std::string sessionId, receivedSessionId;
    int32_t timeout = 0;  ///< seconds without a byte; 0: without limit
    bool tunnels = false;
    bool hasStatusLine = false;

    bool UsesProxy() const { return !proxy.host.empty(); }
    /// The one that connections are made to.
    const HttpServer& FirstServer() const { return UsesProxy() ? proxy : target; }
    /// A proxy without a tunnel gets the whole URL and speaks TLS with the server itself.
    bool UsesTlsFor(const HttpServer& server) const {
        return tunnels || (server.isSecure && (!UsesProxy() || proxy.isSecure));
    }
    /// Whether a connection made for these settings leads to the same server in the same way.
    bool SharesConnectionWith(const HttpSettings& other) const;
    bool Ignores(int32_t code) const;
};

/// With escapes for what cannot stand in a request line: blanks and line ends would begin something new there, and
/// servers would store "Order#7" and "Order#8" as "Order".
std::string EscapedTarget(std::string_view text);
/// Puts the URL's parts into the server and gives its path, escaped. The scheme "http" may be missing, with or without
/// "//". A server that is secure already stays so.
std::string ParseHttpURL(std::string_view url, HttpServer& server, adapters::TraceLog& trace);

/// Settings that other code may read and change through the adapter's properties.
using HttpProperty = std::variant<std::string*, int32_t*, bool*, links::TlsProtocol*, links::TlsStrength*>;
inline constexpr int kFirstHttpProperty = 1100;
inline constexpr int kReceivedSessionId = 1124;
/// In the order of their numbers.
std::vector<HttpProperty> HttpProperties(HttpSettings& settings);

struct HttpRun : adapters::RunContext {
    explicit HttpRun(adapters::CallFacts facts);
    /// Also opens the trace. False when the command is wrong, which is recorded as the thread's error.
    bool ReadCommand();
    /// A file that an option names lies beside the map.
    std::string PathOf(const std::string& name) const;

    HttpSettings settings;

  private:
    bool ReadTlsOptions(const std::string& protocol, const std::string& strength);
};

}  // namespace weft::http
