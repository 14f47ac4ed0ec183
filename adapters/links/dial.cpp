#include "adapters/links/dial.h"

#include <curl/curl.h>

#include <algorithm>
#include <memory>

#include "adapters/links/link.h"
#include "adapters/links/patience.h"
#include "adapters/links/url_parts.h"
#include "host/notices.h"
#include "host/texts.h"
#include "host/utf8_locale.h"

namespace weft::links {
namespace {

using adapters::TraceLevel;
using adapters::TraceLog;

/// libcurl closes its sockets itself, but for the one that leaves it.
struct KeptSocket {
    curl_socket_t handle = CURL_SOCKET_BAD;

    static int Close(void* kept, curl_socket_t handle) {
        if (handle != static_cast<KeptSocket*>(kept)->handle) Socket::Adopt(handle).Close();
        return 0;
    }
};

Socket Connect(const std::string& url, const DialTarget& target, std::string& failure) {
    static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    KeptSocket kept;
    const std::unique_ptr<CURL, void (*)(CURL*)> curl(started == CURLE_OK ? curl_easy_init() : nullptr,
                                                      curl_easy_cleanup);
    if (!curl) {
        failure = curl_easy_strerror(CURLE_FAILED_INIT);
        return {};
    }
    const auto set = [&](CURLoption option, auto value) { curl_easy_setopt(curl.get(), option, value); };
    char reason[CURL_ERROR_SIZE] = "";
    set(CURLOPT_ERRORBUFFER, reason);
    set(CURLOPT_URL, url.c_str());
    set(CURLOPT_CONNECT_ONLY, 1L);
    set(CURLOPT_NOSIGNAL, 1L);
    // Else variables of the environment decide.
    set(CURLOPT_NOPROXY, "");
    set(CURLOPT_PROXY, target.socksServer.empty() ? "" : SocksProxy(target.socksServer).c_str());
    set(CURLOPT_CLOSESOCKETFUNCTION, &KeptSocket::Close);
    set(CURLOPT_CLOSESOCKETDATA, &kept);
    constexpr int64_t kNoLimit = 7 * 24 * 3'600'000;  // 0 would be libcurl's own limit
    const int64_t limit = target.limit ? std::clamp<int64_t>(target.limit->count(), 1, kNoLimit) : kNoLimit;
    set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(limit));
    SilenceWatch silence(target.host);
    set(CURLOPT_NOPROGRESS, 0L);
    set(CURLOPT_XFERINFODATA, &silence);
    set(
        CURLOPT_XFERINFOFUNCTION, +[](void* silent, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
            static_cast<SilenceWatch*>(silent)->GoesOn();
            return static_cast<int>(!Pump());
        });
    const Utf8Locale utf8;  // of the server's name
    const CURLcode code = curl_easy_perform(curl.get());
    if (code == CURLE_OK) curl_easy_getinfo(curl.get(), CURLINFO_ACTIVESOCKET, &kept.handle);
    if (kept.handle != CURL_SOCKET_BAD) return Socket::Adopt(kept.handle);
    failure = *reason ? reason : curl_easy_strerror(code);
    if (code == CURLE_ABORTED_BY_CALLBACK) failure = kWaitEnded;
    return {};
}

}  // namespace

Socket Dial(const DialTarget& target, TraceLog& trace, std::string* failure) {
    trace.Print(TraceLevel::Normal, "Using port '%s' for the connection.", target.port);
    trace.Print(TraceLevel::Normal, "Connecting to '%s'.", target.host);
    std::string reason;
    Socket socket;
    const std::optional<uint16_t> port = ServicePort(target.port);
    const std::string host = HostInUrl(target.host);
    if (!port) {
        reason = "Couldn't locate port number.";
    } else if (host.empty() || host.find_first_of("/?#@\\ ") != std::string::npos) {
        reason = "Couldn't locate host information.";
    } else {
        socket = Connect("http://" + host + ":" + std::to_string(*port), target, reason);
    }
    if (socket) {
        trace.Write(TraceLevel::Normal, "Connected.");
        return socket;
    }
    trace.Print(TraceLevel::Error, "Connect failed: %s", reason);
    trace.Write(TraceLevel::Normal, "No connection.");
    if (failure) *failure = reason;
    return {};
}

std::string SocksProxy(std::string_view text) {
    std::string_view scheme = "socks5h";
    const size_t end = text.find("://");
    if (end != std::string_view::npos) {
        if (!EqualFolded(text.substr(0, end), "socks")) scheme = text.substr(0, end);
        text.remove_prefix(end);
        text.remove_prefix(3);
    } else if (text.starts_with("//")) {
        text.remove_prefix(2);
    }
    return std::string(scheme).append("://").append(text);
}

}  // namespace weft::links
