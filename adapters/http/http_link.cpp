/*
 * Sends HTTP requests through a libcurl handle that outlives each of them, so that its connections
 * can serve again. Send makes a Transfer, which sets the options, runs curl_easy_perform and
 * resets the handle when it goes. Meanwhile libcurl calls back into the Transfer: OpenSocket hands
 * over a socket that Open has dialed, GiveBody and SeekBody feed the request's body, TakeHeader
 * and TakeBody fill the reply and the output, Show writes the trace, and GoesOn decides whether to
 * wait longer. A callback that fails leaves its reason in `problem_`, from which Explain makes the
 * link's failure.
 */
#include "adapters/http/http_link.h"

#include <curl/curl.h>

#include <algorithm>
#include <charconv>
#include <new>
#include <utility>

#include "adapters/common/collected_output.h"
#include "adapters/links/data_trace.h"
#include "adapters/links/dial.h"
#include "adapters/links/link.h"
#include "adapters/links/patience.h"
#include "adapters/links/url_parts.h"
#include "formats/secrets.h"
#include "host/files.h"
#include "host/notices.h"
#include "host/utf8_locale.h"
#include "platform/results.h"

namespace weft::http {
namespace {

using adapters::TraceLevel;
using adapters::TraceLog;

using namespace std::chrono_literals;

// Recorded as the thread's error when TLS cannot be set up, by Send before a transfer and by
// Explain after one.
constexpr int32_t kNoSsl = -99;
constexpr const char* kTooMuch = "The answer has more than 2 GB.";
constexpr const char* kEndlessHeaders = "The header lines of the answer do not end.";
constexpr long kNoLimit = 7 * 24 * 3600;  ///< seconds, where 0 would be a limit of libcurl's own

std::string_view WithoutBlanks(std::string_view text) {
    constexpr std::string_view kBlanks = " \t\r\n";
    // For a text of nothing but blanks, begin is its size, and npos + 1 on the next line is 0. The
    // count then wraps to a huge number, which substr cuts to nothing. Without the min, substr
    // would throw.
    const size_t begin = std::min(text.find_first_not_of(kBlanks), text.size());
    return text.substr(begin, text.find_last_not_of(kBlanks) + 1 - begin);
}

/// The line as a trace may show it.
std::string MaskedLine(std::string_view line) {
    const std::string_view name = line.substr(0, line.find(':'));
    const bool isHeader = name.size() < line.size() && name.find(' ') == name.npos;
    return isHeader && IsSecretName(name) ? std::string(name) + ": ***" : MaskSecrets(std::string(line));
}

void TraceReply(TraceLog& trace, const HttpReply& reply) {
    const std::string_view text = reply.Text();
    // The first digit of the status code picks the mark and the level: 404 is an error with (F),
    // 204 is normal with (S). A line without a status counts as (I).
    const char kind = text.empty() ? 'I' : text[0];
    if (kind == 'I' || (kind >= '1' && kind <= '3')) {
        trace.Print(TraceLevel::Normal, kind == 'I' ? ">%s (I)" : ">%s (S)", reply.line);
    } else {
        trace.Print(TraceLevel::Error, kind == '4' || kind == '5' ? ">%s (F)" : ">%s (E)", reply.line);
    }
}

HttpReply BeginReply(std::string_view line) {
    HttpReply reply{.line = std::string(WithoutBlanks(line))};
    const std::string_view text = reply.Text();
    // Reads the 404 of "404 Not Found" and stops at the blank. Without digits the code stays 0.
    std::from_chars(text.data(), text.data() + text.size(), reply.code);
    reply.isHttp10 = reply.line.starts_with("HTTP/1.0");
    return reply;
}

/// A port may be the name of a service.
std::string PortNumber(const HttpServer& server) {
    // A name that stands for no port gives 0.
    return std::to_string(ServicePort(server.port).value_or(0));
}

std::string UrlOf(const char* scheme, const HttpServer& server) {
    // The port is written as a number even if it is the usual one, so that it agrees with the
    // entry that SetServer makes for CURLOPT_RESOLVE.
    return std::string(scheme) + "://" + links::HostInUrl(server.host) + ":" + PortNumber(server);
}

const HttpServer& FirstServer(const HttpServer& server, const HttpSettings& settings) {
    // The proxy comes first with a tunnel and without one. Open dials this server, and SetServer
    // takes the port from it.
    return settings.UsesProxy() ? settings.proxy : server;
}

/// Servers wait for a request only so long. Before it, all that they can say is that they have gone.
bool IsLeftAlone(const Socket& socket) {
    std::vector<SocketPlace> places = {{.handle = socket.Handle()}};
    // With 0 ms this asks for the present state and does not block. A connection that the other
    // side has closed counts as readable, since its end can be read.
    SocketWaiter().Wait(places, 0ms);
    return places[0].canRead;
}

/// Whether the method does nothing more the second time.
bool IsHarmless(std::string_view method) {
    // POST and PATCH are missing on purpose, and an unknown method counts as one that may do more
    // the second time. MayRepeat and Send rely on that.
    constexpr std::string_view kHarmless[] = {"GET", "HEAD", "PUT", "DELETE", "OPTIONS", "TRACE"};
    return std::ranges::any_of(kHarmless, [&](std::string_view harmless) { return EqualFolded(method, harmless); });
}

/// The list is freed after the transfer that uses it.
class HeaderList {
  public:
    HeaderList() = default;
    // A copy would free the same list twice.
    HeaderList(const HeaderList&) = delete;
    ~HeaderList() { curl_slist_free_all(list_); }
    void Add(const std::string& line) {
        // libcurl copies the line. On failure it gives null and leaves the old list as it was, so
        // `list_` is replaced only after the check and still gets freed.
        curl_slist* longer = curl_slist_append(list_, line.c_str());
        if (!longer) throw std::bad_alloc();
        list_ = longer;
    }
    // Null before the first Add, so it is asked for after the lines are in.
    curl_slist* Get() const { return list_; }

  private:
    curl_slist* list_ = nullptr;
};

}  // namespace

std::string_view HttpReply::Text() const {
    const std::string_view all = line;
    const size_t blank = all.find(' ');
    // "HTTP/1.1 404 Not Found" gives "404 Not Found". The result points into `line` and holds only
    // until that changes.
    return blank == all.npos ? std::string_view() : all.substr(blank + 1);
}

std::vector<std::string_view> HttpReply::FindAll(std::string_view name) const {
    // The values point into `headers`, so they must not be used after more lines have been
    // appended to it. Names match in any case, and lines without a colon are passed over.
    std::vector<std::string_view> values;
    const std::string_view all = headers;
    for (size_t at = 0; at < all.size();) {
        const size_t end = std::min(all.find('\n', at), all.size());
        const std::string_view header = all.substr(at, end - at);
        const size_t colon = header.find(':');
        if (colon != header.npos && EqualFolded(header.substr(0, colon), name))
            values.push_back(WithoutBlanks(header.substr(colon + 1)));
        // Behind a last line without a line feed this is one more than the size, which ends the
        // loop as well.
        at = end + 1;
    }
    return values;
}

std::string_view HttpReply::Find(std::string_view name) const {
    const std::vector<std::string_view> values = FindAll(name);
    // A header that stands there without a value looks the same as a missing one.
    return values.empty() ? std::string_view() : values.front();
}

// ------------------------------------------------------------------------------------------- One request and its reply

/// What libcurl calls while it works. No exception may pass through it: a function that fails says why in `problem_`.
class HttpLink::Transfer {
  public:
    // Keeps references, so the link, request, run, reply and output must all outlive the transfer.
    Transfer(HttpLink& link, const HttpRequest& request, HttpRun& run, HttpReply& reply, CQpiStream& output)
        : link_(link),
          request_(request),
          run_(run),
          trace_(*run.trace),
          reply_(reply),
          output_(output),
          patience_(LimitOf(run, request)),
          silence_(request.server.host) {}

    // libcurl holds this object's address for its callbacks, so there must be no second one. The
    // destructor's body runs before the members go, so the handle has let go of the header lists
    // when they are freed.
    Transfer(const Transfer&) = delete;
    /// The handle forgets what belongs to this transfer and keeps its connections.
    ~Transfer() { curl_easy_reset(link_.curl_.get()); }

    bool Perform();

  private:
    template <class Option, class Value>
    void Set(Option option, Value value) {
        // The value travels through a variable argument list, so its type must be just what the
        // option takes: 1L, not 1. libcurl copies strings, which may be temporaries, but only
        // points to the header lists.
        curl_easy_setopt(link_.curl_.get(), option, value);
    }
    void SetFunctions();
    void SetServer();
    void SetTls();
    void SetRequest();
    bool Explain(CURLcode code, const char* reason);
    /// A message that the server has begun to give is taken whole: it may keep none.
    bool GoesOn(curl_off_t moved) {
        // `moved` is the sum of the bytes received and sent so far. Any change of it ends the
        // silence before the next line can count on.
        if (moved != moved_) silence_.Ends();
        if (request_.listenTime == 0) silence_.GoesOn();
        // The patience gets the growth alone: from 1000 to 1500 it is 500. When a repeated request
        // starts counting from 0 again, the difference is negative and the max makes it 0, where
        // the cast would give a huge number.
        patience_.Got(static_cast<uint64_t>(std::max<curl_off_t>(moved - std::exchange(moved_, moved), 0)));
        return !patience_.IsOver() && Pump() && (!request_.isStopped || !*request_.isStopped || !reply_.line.empty());
    }
    static SocketLimit LimitOf(const HttpRun& run, const HttpRequest& request) {
        // Without a timeout there is no limit, whatever the listen time. Else the longer one
        // counts: 300 and 600 give 600 seconds.
        if (run.settings.timeout <= 0) return std::nullopt;
        return std::chrono::seconds(std::max(run.settings.timeout, request.listenTime));
    }

    /// Runs the body; a failure gives `otherwise`.
    template <class Result, class Body>
    Result Try(Result otherwise, Body&& body) {
        try {
            return body();
        } catch (const CQpiException& exception) {
            trace_.Print(TraceLevel::Normal, "I/O error occurred. (%d)", exception.GetRC());
            problem_ = exception.GetText();
        } catch (const std::exception& exception) {
            problem_ = exception.what();
        }
        // The callers choose a value that libcurl takes for a failure, such as CURL_SOCKET_BAD or
        // 0 bytes taken. Show gives 0, which means success there, so trouble with the trace does
        // not end the transfer.
        return otherwise;
    }

    curl_socket_t OpenSocket();
    int Show(curl_infotype kind, std::string_view data);
    void ShowText(std::string_view text);
    size_t TakeHeader(std::string_view line);
    size_t TakeBody(std::string_view data);
    size_t GiveBody(char* buffer, size_t size);
    int SeekBody(curl_off_t offset, int origin);
    bool MayRepeat() const;
    void WriteBody();
    bool EndHeaders();

    HttpLink& link_;
    const HttpRequest& request_;
    HttpRun& run_;
    TraceLog& trace_;
    HttpReply& reply_;
    CQpiStream& output_;

    // Members, not locals of the functions that fill them, because libcurl reads the lists during
    // the whole transfer.
    HeaderList headers_, proxyHeaders_, addresses_;
    // The last status line that Show has seen, be it a proxy's or the server's. Explain uses it
    // when the proxy has refused the tunnel.
    HttpReply proxyReply_;
    // Goes before libcurl's own words in Explain. While it is empty, an abort means that the time
    // was over or the wait was ended.
    std::string problem_;
    links::Patience patience_;  ///< for the request's body, the reply's head, and its body
    links::SilenceWatch silence_;
    curl_off_t moved_ = 0;   ///< bytes of both bodies
    bool isBody_ = false;    ///< the reply's header lines are over
    size_t headerSize_ = 0;  ///< of all its header lines, also of those behind the body
    // Bytes of the reply's body, counted when they are taken, not when they are written.
    uint64_t received_ = 0;
    uint64_t given_ = 0;  ///< bytes of the request's body
    // Neither goes back to false when the body is rewound: MayRepeat must know whether the server
    // may once have got the whole request.
    bool isHeaderSent_ = false, isBodySent_ = false;

    /// libcurl gives 16 KB at a time, of which the stream would make as many pages.
    static constexpr size_t kPiece = 1 << 20;
    // The end of the reply's body that is not in the output yet. TakeBody empties it before it
    // would grow beyond a piece, and Perform writes the rest.
    std::string unwritten_;
};

bool HttpLink::Transfer::Perform() {
    SetFunctions();
    SetServer();
    SetTls();
    SetRequest();
    char reason[CURL_ERROR_SIZE] = "";
    Set(CURLOPT_ERRORBUFFER, reason);
    const Utf8Locale utf8;  // of the server's name
    CURLcode code = curl_easy_perform(link_.curl_.get());
    // GoesOn can only tell libcurl to abort. That the patience is over makes a timeout of it,
    // which Explain words differently from a wait that was ended.
    if (code == CURLE_ABORTED_BY_CALLBACK && problem_.empty() && patience_.IsOver()) code = CURLE_OPERATION_TIMEDOUT;
    // Runs after a failed transfer too, so that the output has what had come until then.
    const bool isWritten = Try(false, [this] {
        WriteBody();
        return true;
    });
    // A rest that could not be written makes a failure of a transfer that libcurl found complete.
    if (code == CURLE_OK && !isWritten) code = CURLE_WRITE_ERROR;
    if (code != CURLE_OK) return Explain(code, reason);
    if (request_.BodySize()) trace_.Print(TraceLevel::Summary, "(%d bytes sent)", request_.BodySize());
    trace_.Print(TraceLevel::Summary, "(%d bytes received)", received_);
    return true;
}

bool HttpLink::Transfer::Explain(CURLcode code, const char* reason) {
    HttpFailure& failure = link_.failure_;
    // The callback's reason comes first, then libcurl's message for this case, then its general
    // one; the lines below replace it for some codes. Only the text is set, so `isKeptOut` stays
    // as a failed Open has left it. The result is false in every case, for Perform to pass on.
    failure.text = !problem_.empty() ? problem_ : *reason ? reason : curl_easy_strerror(code);
    if (code == CURLE_OPERATION_TIMEDOUT) failure.text = "Operation has timed out.";
    if (code == CURLE_ABORTED_BY_CALLBACK && problem_.empty()) failure.text = links::kWaitEnded;
    if (code == CURLE_FILESIZE_EXCEEDED) failure.text = kTooMuch;
    // libcurl has room for so many lines, and says so in another way in each release.
    for (const char* text : {"Out of memory", "Too large", "Too many response headers"})
        if (failure.text.starts_with(text)) failure.text = kEndlessHeaders;
    if (code == CURLE_PARTIAL_FILE) failure.text = "The answer has ended too early.";
    long proxyCode = 0;
    // The code of the proxy's answer to CONNECT, or 0 when there was none. With 407 the failure
    // gets that code and the proxy's status text instead of libcurl's message.
    curl_easy_getinfo(link_.curl_.get(), CURLINFO_HTTP_CONNECTCODE, &proxyCode);
    constexpr long kFirstRefused = 300;
    if (proxyCode >= kFirstRefused) failure = {static_cast<int32_t>(proxyCode), std::string(proxyReply_.Text())};
    trace_.Write(TraceLevel::Error, failure.text);
    if (code == CURLE_OPERATION_TIMEDOUT)
        trace_.Print(TraceLevel::Error, "   Timeout in seconds: %d.",
                     std::max(run_.settings.timeout, request_.listenTime));
    if (code == CURLE_SSL_CONNECT_ERROR || code == CURLE_PEER_FAILED_VERIFICATION)
        trace_.Print(TraceLevel::Error, "Failure: SSL connection NOT established with target server, %s, on port, %s.",
                     request_.server.host, request_.server.port);
    // These codes point to the run's own TLS settings, not to the server, so the thread's error is
    // recorded as well.
    const bool isSsl = code == CURLE_BAD_FUNCTION_ARGUMENT || code == CURLE_SSL_CERTPROBLEM ||
                       code == CURLE_SSL_CIPHER || code == CURLE_SSL_CACERT_BADFILE;
    if (isSsl) {
        links::TlsSettings tls = run_.settings.tls;
        for (std::string* file : {&tls.authorities, &tls.certificate, &tls.key}) *file = run_.PathOf(*file);
        // A context is built from the same settings just to learn its reason, with full paths as
        // SetTls uses them. If it finds none, libcurl's text has to do.
        const std::string reason = links::TlsContext(tls, trace_).Failure();
        adapters::RecordThreadError(kNoSsl, reason.empty() ? "SSL init failed. " + failure.text : reason);
    }
    return false;
}

void HttpLink::Transfer::SetFunctions() {
    // Keeps libcurl from using signals, which would concern all threads of the process.
    Set(CURLOPT_NOSIGNAL, 1L);
    Set(CURLOPT_OPENSOCKETDATA, this);
    Set(
        CURLOPT_OPENSOCKETFUNCTION,
        +[](void* transfer, curlsocktype, curl_sockaddr*) { return static_cast<Transfer*>(transfer)->OpenSocket(); });
    // The socket from OpenSocket is connected already. Without this answer libcurl would try to
    // connect it itself.
    Set(
        CURLOPT_SOCKOPTFUNCTION, +[](void*, curl_socket_t, curlsocktype) { return CURL_SOCKOPT_ALREADY_CONNECTED; });
    Set(CURLOPT_CLOSESOCKETDATA, &link_);  // sockets may outlive the transfer
    Set(
        CURLOPT_CLOSESOCKETFUNCTION, +[](void* link, curl_socket_t socket) {
            // This may run while the link is being destroyed. `trace_` is declared before `curl_`
            // there, so it is still alive when the handle closes its last sockets.
            Socket::Adopt(socket).Close();
            static_cast<HttpLink*>(link)->trace_->Write(TraceLevel::Normal, "Connection closed.");
            return 0;
        });
    // Without this libcurl does not call the debug function. More than the trace hangs on it: Show
    // also sets `isHeaderSent_`, fills `proxyReply_` and renews the patience.
    Set(CURLOPT_VERBOSE, 1L);
    Set(CURLOPT_DEBUGDATA, this);
    Set(
        CURLOPT_DEBUGFUNCTION, +[](CURL*, curl_infotype kind, char* data, size_t size, void* transfer) {
            return static_cast<Transfer*>(transfer)->Show(kind, {data, size});
        });
    // In the header and write functions the first size is 1 by definition, and the second is the
    // number of bytes.
    Set(CURLOPT_HEADERDATA, this);
    Set(
        CURLOPT_HEADERFUNCTION, +[](char* data, size_t, size_t size, void* transfer) {
            return static_cast<Transfer*>(transfer)->TakeHeader({data, size});
        });
    Set(CURLOPT_WRITEDATA, this);
    Set(
        CURLOPT_WRITEFUNCTION, +[](char* data, size_t, size_t size, void* transfer) {
            return static_cast<Transfer*>(transfer)->TakeBody({data, size});
        });
    Set(CURLOPT_READDATA, this);
    Set(
        CURLOPT_READFUNCTION, +[](char* buffer, size_t, size_t size, void* transfer) {
            return static_cast<Transfer*>(transfer)->GiveBody(buffer, size);
        });
    Set(CURLOPT_SEEKDATA, this);
    Set(
        CURLOPT_SEEKFUNCTION, +[](void* transfer, curl_off_t offset, int origin) {
            return static_cast<Transfer*>(transfer)->SeekBody(offset, origin);
        });
    // Progress is off by default, and GoesOn would not be called.
    Set(CURLOPT_NOPROGRESS, 0L);
    Set(CURLOPT_XFERINFODATA, this);
    Set(
        CURLOPT_XFERINFOFUNCTION, +[](void* transfer, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent) {
            // A result other than 0 ends the transfer, hence the negation.
            return static_cast<int>(!static_cast<Transfer*>(transfer)->GoesOn(received + sent));
        });
}

void HttpLink::Transfer::SetServer() {
    const HttpSettings& settings = run_.settings;
    const HttpServer& target = request_.server;
    // Only a tunnel is the proxy's business as libcurl sees it. Else the proxy is the server, which gets whole URLs.
    const bool isDirect = !settings.UsesProxy() || settings.tunnels;
    // Through a proxy without a tunnel, the URL names the proxy, while the target goes out as
    // SetRequest sets it.
    const HttpServer& server = isDirect ? target : settings.proxy;
    Set(CURLOPT_PROTOCOLS_STR, "http,https");
    Set(CURLOPT_URL, UrlOf(settings.UsesTlsFor(target) ? "https" : "http", server).c_str());
    // Empty strings keep proxies from the environment out: the first makes no host an exception,
    // the second means no proxy.
    Set(CURLOPT_NOPROXY, "");
    Set(CURLOPT_PROXY, "");
    if (settings.UsesProxy() && settings.tunnels) {
        Set(CURLOPT_PROXY, UrlOf("http", settings.proxy).c_str());
        Set(CURLOPT_HTTPPROXYTUNNEL, 1L);
        // Keeps the header lines of the proxy's CONNECT reply from TakeHeader, which would take
        // them for the server's. Show still gets them.
        Set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
        // A name with nothing behind the colon takes out the line that libcurl would send.
        proxyHeaders_.Add("Proxy-Connection:");
        if (const std::string login = settings.proxy.Login(); !login.empty())
            proxyHeaders_.Add("Proxy-Authorization: " + login);
        Set(CURLOPT_PROXYHEADER, proxyHeaders_.Get());
    }
    // The host's real addresses are found by Dial.
    addresses_.Add("*:" + PortNumber(FirstServer(target, settings)) + ":127.0.0.1");
    Set(CURLOPT_RESOLVE, addresses_.Get());
}

void HttpLink::Transfer::SetTls() {
    const links::TlsSettings& tls = run_.settings.tls;
    const std::string ciphers = links::TlsCiphers(tls.protocol, tls.strength);
    if (!ciphers.empty()) Set(CURLOPT_SSL_CIPHER_LIST, ciphers.c_str());
    if (tls.protocol == links::TlsProtocol::TlsV1) Set(CURLOPT_SSLVERSION, static_cast<long>(CURL_SSLVERSION_TLSv1_0));

    if (const std::string authorities = run_.PathOf(tls.authorities); !authorities.empty()) {
        const bool isFolder = FolderExists(authorities);
        // Authorities are either one file or a folder. The other option gets null, so that a
        // default built into libcurl does not add to them.
        Set(CURLOPT_CAINFO, isFolder ? nullptr : authorities.c_str());
        Set(CURLOPT_CAPATH, isFolder ? authorities.c_str() : nullptr);
    }
    if (tls.certificate.empty()) return;
    // The key's own password goes first, and the certificate's serves when there is none.
    const std::string& password = tls.keyPassword.empty() ? tls.certificatePassword : tls.keyPassword;
    Set(CURLOPT_SSLCERT, run_.PathOf(tls.certificate).c_str());
    // Without a key file, libcurl looks for the key in the certificate's file.
    if (!tls.key.empty()) Set(CURLOPT_SSLKEY, run_.PathOf(tls.key).c_str());
    Set(CURLOPT_KEYPASSWD, password.c_str());  // also an empty one, or the terminal is asked
}

void HttpLink::Transfer::SetRequest() {
    constexpr long kBuffer = 512 * 1024;
    const HttpSettings& settings = run_.settings;
    const long limit = settings.timeout > 0 ? settings.timeout : kNoLimit;
    // Limits only the building of the connection. For the rest there is no limit in libcurl, as
    // GoesOn watches over that.
    Set(CURLOPT_CONNECTTIMEOUT, limit);
    Set(CURLOPT_BUFFERSIZE, kBuffer);
    Set(CURLOPT_UPLOAD_BUFFERSIZE, kBuffer);
    Set(CURLOPT_HTTP_VERSION, static_cast<long>(settings.isHttp11 ? CURL_HTTP_VERSION_1_1 : CURL_HTTP_VERSION_1_0));
    Set(CURLOPT_REQUEST_TARGET, request_.target.c_str());
    if (EqualFolded(request_.method, "HEAD")) {
        // The reply to HEAD may announce a length though no body follows, and libcurl would wait
        // for it.
        Set(CURLOPT_NOBODY, 1L);
    } else {
        // Stops an answer whose announced length is too large before its body comes. TakeBody
        // counts for those that announce none.
        Set(CURLOPT_MAXFILESIZE_LARGE, curl_off_t(adapters::kLargestData));
        if (request_.BodySize()) {
            // This makes a PUT with a body of known size. The custom request below then puts the
            // real method into the request line.
            Set(CURLOPT_UPLOAD, 1L);
            Set(CURLOPT_INFILESIZE_LARGE, curl_off_t(request_.BodySize()));
            request_.body->Seek(static_cast<int>(request_.bodyStart), QPI_SEEK_START);
        }
    }
    Set(CURLOPT_CUSTOMREQUEST, request_.method.c_str());
    // Without a value libcurl wants a semicolon, as a colon takes a line of its own out.
    for (const std::string& line : request_.headers)
        headers_.Add(WithoutBlanks(line).ends_with(':') && line.find(':') == WithoutBlanks(line).size() - 1
                         ? line.substr(0, line.find(':')) + ";"
                         : line);
    // Lines that libcurl would add.
    for (const char* name : {"Host", "Accept", "Expect"}) {
        // A line that the request brings itself is left alone, and only a missing one is
        // suppressed, by a name with a bare colon.
        const auto isIt = [name](const std::string& line) { return EqualFolded(line.substr(0, line.find(':')), name); };
        if (std::ranges::none_of(request_.headers, isIt)) headers_.Add(std::string(name) + ":");
    }
    Set(CURLOPT_HTTPHEADER, headers_.Get());
}

/// libcurl sends a request again when a connection from before ends without an answer. The server may have done what it
/// was asked for.
bool HttpLink::Transfer::MayRepeat() const {
    // The request counts as sent when its header is out and its body, if any, has been given
    // completely. A POST of which half the body was given may go again, as the server cannot have
    // had it whole.
    const bool isSent = isHeaderSent_ && (isBodySent_ || request_.BodySize() == 0);
    return !isSent || IsHarmless(request_.method);
}

curl_socket_t HttpLink::Transfer::OpenSocket() {
    return Try(CURL_SOCKET_BAD, [&] {
        if (!MayRepeat()) {
            problem_ = "The server ended the connection without an answer. It may have done what was asked.";
            return CURL_SOCKET_BAD;
        }
        // The socket from Open is used if it is still good, else a new one is dialed here, as for
        // a repeated request.
        if (!link_.opened_ || IsLeftAlone(link_.opened_)) link_.Open(request_.server, run_);
        if (!link_.opened_) problem_ = link_.failure_.text;
        // The time spent on dialing does not count against the request.
        patience_.Renew();
        // From here libcurl owns the socket and closes it through the close function. The link
        // holds none then, so the next call dials.
        return link_.opened_ ? link_.opened_.Detach() : CURL_SOCKET_BAD;
    });
}

void HttpLink::Transfer::ShowText(std::string_view text) {
    constexpr std::string_view kEncrypted = "SSL connection using ";
    trace_.Print(TraceLevel::Debug, "%s", text);
    // libcurl tells of a finished TLS handshake only in such a text, whose rest names protocol and
    // cipher.
    if (!text.starts_with(kEncrypted)) return;
    trace_.Print(TraceLevel::Normal, "SSL connection established with target server, %s.", request_.server.host);
    trace_.Print(TraceLevel::Detail, "Cipher: %s", text.substr(kEncrypted.size()));
}

int HttpLink::Transfer::Show(curl_infotype kind, std::string_view data) {
    return Try(0, [&] {
        if (kind == CURLINFO_TEXT) ShowText(WithoutBlanks(data));
        if (kind == CURLINFO_HEADER_IN) {
            // Also what a proxy says before there is a tunnel.
            if (data.starts_with("HTTP/")) {
                proxyReply_ = BeginReply(data);
                TraceReply(trace_, proxyReply_);
            } else if (const std::string_view line = WithoutBlanks(data); !line.empty()) {
                trace_.Print(TraceLevel::Detail, ">%s", MaskedLine(line));
            }
        }
        if (kind != CURLINFO_HEADER_OUT) return 0;
        patience_.Renew();
        // CONNECT goes to the proxy and is not the request itself, so a tunnel that breaks early
        // leaves even a POST free to be repeated.
        isHeaderSent_ = isHeaderSent_ || !data.starts_with("CONNECT ");
        // libcurl gives the whole head of the request in one block, which is cut into lines so
        // that each can be masked by its name.
        for (size_t at = 0; at < data.size();) {
            const size_t end = std::min(data.find('\n', at), data.size());
            const std::string_view line = WithoutBlanks(data.substr(at, end - at));
            if (!line.empty()) trace_.Print(TraceLevel::Normal, "<%s", MaskedLine(line));
            at = end + 1;
        }
        return 0;
    });
}

size_t HttpLink::Transfer::TakeHeader(std::string_view line) {
    constexpr size_t kMostHeaders = 1 << 20;
    return Try(static_cast<size_t>(0), [&] {
        // Counts the lines of interim replies and those behind the body too, so that none of them
        // can go on without end. A result other than the line's size ends the transfer.
        headerSize_ += line.size();
        if (headerSize_ > kMostHeaders) {
            problem_ = kEndlessHeaders;
            return static_cast<size_t>(0);
        }
        if (isBody_) return line.size();  // behind the last chunk
        if (line.starts_with("HTTP/")) {
            // Each status line starts the reply afresh: when 100 comes before 200, nothing of the
            // first remains.
            reply_ = BeginReply(line);
        } else if (!WithoutBlanks(line).empty()) {
            reply_.headers.append(line);
        } else if (!EndHeaders()) {
            return static_cast<size_t>(0);
        }
        return line.size();
    });
}

bool HttpLink::Transfer::EndHeaders() {
    constexpr int32_t kOtherProtocol = 101, kFirstFinal = 200;
    if (reply_.code == kOtherProtocol) {
        problem_ = FormatTemplate("%d response is unexpected at this time (ERROR).", reply_.code);
        return false;
    }
    // After an interim reply such as 100 another head follows, so the body has not begun and
    // nothing is written.
    if (reply_.code < kFirstFinal) return true;
    isBody_ = true;
    patience_.Renew();
    if (const std::string_view encoding = reply_.Find("Transfer-Encoding"); !encoding.empty()) {
        trace_.Print(TraceLevel::Detail, "Using Transfer-Encoding: %s to delimit message.", encoding);
    } else if (const std::string_view length = reply_.Find("Content-Length"); !length.empty()) {
        trace_.Print(TraceLevel::Detail, "Using Content-Length: %s to delimit message.", length);
    } else {
        trace_.Write(TraceLevel::Detail, "Using connection close to delimit message.");
    }
    const HttpSettings& settings = run_.settings;
    if (!settings.hasHeader || settings.headerOnInputOnly) return true;
    // The blank line at the end parts the header from the body. It all goes straight to the
    // output, ahead of the body, since `unwritten_` is still empty here.
    const std::string lines = (settings.hasStatusLine ? reply_.line + "\r\n" : "") + reply_.headers + "\r\n";
    output_.Write(lines.data(), static_cast<uint32_t>(lines.size()));
    return true;
}

size_t HttpLink::Transfer::TakeBody(std::string_view data) {
    return Try(static_cast<size_t>(0), [&] {
        links::TraceData(trace_, '>', data);
        // Checked before the data is kept, so the output does not get beyond the limit.
        if (received_ + data.size() > adapters::kLargestData) {
            problem_ = kTooMuch;
            return static_cast<size_t>(0);
        }
        // With 16 KB at a time, 64 of them fill the piece exactly, and the 65th has them written
        // first.
        if (unwritten_.size() + data.size() > kPiece) WriteBody();
        unwritten_.append(data);
        received_ += data.size();
        return data.size();
    });
}

/// What is large goes to the disk as it comes, long before the stream would have to move it there.
void HttpLink::Transfer::WriteBody() {
    constexpr uint64_t kLarge = 32 << 20;
    output_.Write(unwritten_.data(), static_cast<uint32_t>(unwritten_.size()));
    unwritten_.clear();
    if (received_ > kLarge) output_.Flush();
}

size_t HttpLink::Transfer::GiveBody(char* buffer, size_t size) {
    return Try(static_cast<size_t>(CURL_READFUNC_ABORT), [&] {
        // 0 bytes tell libcurl that the body is over.
        const size_t given = request_.body->Read(buffer, static_cast<uint32_t>(size));
        links::TraceData(trace_, '<', {buffer, given});
        given_ += given;
        isBodySent_ = isBodySent_ || given_ >= request_.BodySize();
        return given;
    });
}

/// A request whose connection has died meanwhile begins anew.
int HttpLink::Transfer::SeekBody(curl_off_t offset, int origin) {
    if (origin != SEEK_SET || offset > request_.BodySize()) return CURL_SEEKFUNC_FAIL;
    return Try(CURL_SEEKFUNC_FAIL, [&] {
        // libcurl counts from the start of the body, the stream from its own: with a `bodyStart`
        // of 100, offset 0 is position 100.
        request_.body->Seek(static_cast<int>(request_.bodyStart + offset), QPI_SEEK_START);
        given_ = static_cast<uint64_t>(offset);
        return CURL_SEEKFUNC_OK;
    });
}

// ---------------------------------------------------------------------------------------------------------------- Link

HttpLink::HttpLink() : curl_(nullptr, curl_easy_cleanup) {
    // Runs once in the process, with the first link. The handle itself is made by Send.
    static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    if (started != CURLE_OK) throw std::bad_alloc();
}

bool HttpLink::Open(const HttpServer& server, HttpRun& run) {
    trace_ = run.trace;
    failure_ = {};
    const HttpSettings& settings = run.settings;
    const HttpServer& first = FirstServer(server, settings);
    links::DialTarget target{first.host, first.port, settings.socksUrl};
    if (settings.timeout > 0) target.limit = std::chrono::seconds(settings.timeout);
    // The socket waits in `opened_` until libcurl asks for it in OpenSocket. Dial puts its reason
    // straight into the failure.
    opened_ = links::Dial(target, *run.trace, &failure_.text);
    failure_.isKeptOut = !opened_;
    return static_cast<bool>(opened_);
}

bool HttpLink::Send(const HttpRequest& request, HttpRun& run, HttpReply& reply, CQpiStream& output) {
    trace_ = run.trace;
    failure_ = {};
    // The server may be about to end a connection from before, and nobody would know what became of the request.
    if (!IsHarmless(request.method)) curl_.reset();
    // There is none at first, after Close, and after the line above has dropped it with its
    // connections.
    if (!curl_) curl_.reset(curl_easy_init());
    if (!curl_) throw std::bad_alloc();
    // Ends before anything is sent. The reason is recorded as the thread's error, while the link's
    // failure stays empty.
    if (!links::IsSpoken(run.settings.tls.protocol) && run.settings.UsesTlsFor(request.server)) {
        adapters::RecordThreadError(kNoSsl, links::TlsContext(run.settings.tls, *trace_).Failure());
        return false;
    }
    // The temporary lives to the end of this statement, so the handle is reset once Perform has
    // its result.
    return Transfer(*this, request, run, reply, output).Perform();
}

void HttpLink::Close() {
    // The handle has the sockets given to libcurl, and `opened_` the one dialed but not yet handed
    // over.
    curl_.reset();
    opened_.Close();
}

}  // namespace weft::http
