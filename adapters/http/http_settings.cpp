/*
 * Turns the options of a command into the settings with which requests run. ReadCommand lets the
 * common parser fill HttpSettings, and a local Words for what must be interpreted first. It then
 * puts in defaults, splits the URLs with ParseHttpURL, merges the login and reads the TLS words.
 * The order matters: the protocol option and the URL decide together whether the target is secure,
 * and the default port and the TLS check depend on that. The rest answers questions about finished
 * settings, such as whether two of them can share a connection.
 */
#include "adapters/http/http_settings.h"

#include <openssl/evp.h>

#include <algorithm>
#include <charconv>
#include <utility>

#include "adapters/links/url_parts.h"
#include "formats/secrets.h"
#include "host/process.h"
#include "host/sockets.h"

namespace weft::http {
namespace {

using adapters::TraceLevel;
using adapters::TraceLog;

constexpr adapters::ModuleFacts kModule = {.name = "httpadapter", .fileVersion = "8.2", .description = "HTTP Adapter"};

constexpr std::string_view kPlainPort = "80", kSecurePort = "443";
constexpr int32_t kNoUrl = -101, kNoSslProtocol = -102, kNoSslStrength = -103;

int32_t TimeoutOf(const std::string& text) {
    constexpr int32_t kUsual = 300, kMost = 99'999;
    int32_t seconds = kUsual;
    // Leaves the usual value in place when there is no number or one too large for the type. So ""
    // gives 300, "60" gives 60, and "-5" or "100000" fall back to 300. 0 remains, and means no
    // limit to the link.
    std::from_chars(text.data(), text.data() + text.size(), seconds);
    return seconds < 0 || seconds > kMost ? kUsual : seconds;
}

}  // namespace

bool HttpServer::IsSameAs(const HttpServer& other) const {
    // User and password play no part in this.
    return isSecure == other.isSecure && HasAddressOf(other);
}

bool HttpServer::HasAddressOf(const HttpServer& other) const {
    // The port is compared as it is written, not by its number.
    return EqualFolded(host, other.host) && port == other.port;
}

bool HttpServer::HasUsualPort() const {
    // Both sides are turned into numbers, so a service's name is as good as its port.
    return ServicePort(port) == ServicePort(std::string(isSecure ? kSecurePort : kPlainPort));
}

std::string HttpServer::Name() const {
    const std::string name = links::HostInUrl(host);
    // A plain server at port 80 is named by its host alone, one at 8080 with ":8080" behind it.
    return HasUsualPort() ? name : name + ":" + std::to_string(ServicePort(port).value_or(0));
}

std::string HttpServer::Login() const {
    if (user.empty() && password.empty()) return {};  // keys of services stand alone
    const std::string text = user + ":" + password;
    constexpr size_t kBytes = 3, kDigits = 4;  // so many digits for so many bytes
    // Each 3 bytes begun give 4 digits, and EVP_EncodeBlock adds a zero byte, for which the 1 is.
    // "a:bc" has 4 bytes, so (4 + 2) / 3 * 4 + 1 makes room for 9.
    std::string digits((text.size() + kBytes - 1) / kBytes * kDigits + 1, '\0');
    const int length = EVP_EncodeBlock(reinterpret_cast<uint8_t*>(digits.data()),
                                       reinterpret_cast<const uint8_t*>(text.data()), static_cast<int>(text.size()));
    // The length does not count the zero byte, so this cuts it off.
    return "Basic " + digits.substr(0, static_cast<size_t>(length));
}

bool HttpSettings::SharesConnectionWith(const HttpSettings& other) const {
    // Compares one field of both settings, given as a pointer to the member.
    const auto isSameWay = [&](auto HttpSettings::*field) { return this->*field == other.*field; };
    if (target.isSecure != other.target.isSecure || !isSameWay(&HttpSettings::tls)) return false;
    if (!isSameWay(&HttpSettings::socksUrl)) return false;
    if (!proxy.IsSameAs(other.proxy) || !isSameWay(&HttpSettings::tunnels)) return false;
    // A proxy leads everywhere, but for one that has a tunnel to one server.
    if (UsesProxy() && !tunnels) return true;
    // A direct connection or a tunnel ends at one server, so the targets must agree. The proxy's
    // login must too, as the tunnel was opened with it.
    return target.IsSameAs(other.target) && proxy.user == other.proxy.user && proxy.password == other.proxy.password;
}

bool HttpSettings::Ignores(int32_t code) const {
    // ReadCommand has put colons around the list: "404:500" is kept as ":404:500:". Looking for
    // ":40:" therefore does not hit 404. An empty list stands for every code.
    return ignoresErrors &&
           (ignoredCodes.empty() || ignoredCodes.find(":" + std::to_string(code) + ":") != std::string::npos);
}

std::string EscapedTarget(std::string_view text) {
    constexpr uint8_t kFirstVisible = 0x21, kLastVisible = 0x7E;
    std::string target;
    for (const char c : text) {
        // The casts matter where char is signed, as bytes from 0x80 would be negative. A blank
        // becomes %20 and # becomes %23, while % stays, so that what is escaped already is not
        // escaped twice.
        if (static_cast<uint8_t>(c) >= kFirstVisible && static_cast<uint8_t>(c) <= kLastVisible && c != '#') {
            target += c;
        } else {
            target += FormatTemplate("%%%02X", static_cast<uint8_t>(c));
        }
    }
    return target;
}

std::string ParseHttpURL(std::string_view url, HttpServer& server, TraceLog& trace) {
    const links::SchemeSplit split = links::SplitScheme(url);
    const bool namesHttps = split.scheme && EqualFolded(*split.scheme, "https");
    // With any other scheme, or none, the whole text is split below, not just the part behind the
    // scheme.
    const bool hasScheme = namesHttps || (split.scheme && EqualFolded(*split.scheme, "http"));
    // https: turns TLS on, but http: does not turn off what the caller has set before.
    server.isSecure |= namesHttps;
    const links::UrlParts parts = links::SplitInternetUrl(hasScheme ? split.rest : url, "/?#");

    server.user = links::DecodeUrl(parts.user.value_or(""));
    server.password = links::DecodeUrl(parts.password.value_or(""));
    server.host = links::DecodeUrl(parts.host.value_or("localhost"));
    server.port = links::DecodeUrl(parts.port.value_or(""));
    // Must come after the scheme has been looked at, which decides between 443 and 80.
    if (server.port.empty()) server.port = server.isSecure ? kSecurePort : kPlainPort;
    std::string path = EscapedTarget(parts.path.value_or("/"));
    // A URL may go from the host straight to its query: "?a=1" becomes "/?a=1", and an empty path
    // becomes "/".
    if (!path.starts_with('/')) path.insert(0, "/");

    trace.Print(TraceLevel::Detail, "URL user:   '%s'.", server.user);
    trace.Write(TraceLevel::Detail, "URL pass:   '*****'.");
    trace.Print(TraceLevel::Detail, "URL host:   '%s'.", server.host);
    trace.Print(TraceLevel::Detail, "URL port:   '%s'.", server.port);
    trace.Print(TraceLevel::Detail, "URL path:   '%s'.", MaskSecrets(path));
    return path;
}

std::vector<HttpProperty> HttpProperties(HttpSettings& s) {
    // The pointers lead into `s`: what is written through them changes the settings, and they hold
    // only as long as `s` stays where it is.
    return {&s.url,
            &s.proxyUrl,
            &s.socksUrl,
            &s.method,
            &s.isHttp11,
            &s.redirectLimit,
            &s.modifiedSince,
            &s.from,
            &s.ignoredCodes,
            &s.contentType,
            &s.tls.authorities,
            &s.tls.certificate,
            &s.tls.key,
            &s.tls.certificatePassword,
            &s.tls.keyPassword,
            &s.tls.protocol,
            &s.tls.strength,
            &s.hasHeader,
            &s.appendsHeader,
            &s.innerHeaders,
            &s.isInline,
            &s.cookiesFile,
            &s.resetsCookies,
            &s.sessionId,
            &s.receivedSessionId,
            &s.timeout};
}

HttpRun::HttpRun(adapters::CallFacts given) : RunContext(kModule, std::move(given)) {}

std::string HttpRun::PathOf(const std::string& name) const {
    // An empty name stays empty, since callers take that for an option not given. Made absolute,
    // it would no longer look like that.
    if (name.empty()) return name;
    return AbsolutePath(std::string_view(name), facts.mapFolder.empty() ? CurrentFolder() : facts.mapFolder);
}

bool HttpRun::ReadTlsOptions(const std::string& protocolWord, const std::string& strengthWord) {
    const std::optional<links::TlsProtocol> protocol = links::ReadTlsProtocol(protocolWord);
    const std::optional<links::TlsStrength> strength = links::ReadTlsStrength(strengthWord);
    // Set before the checks, so that a plain target whose words are not understood still has
    // usable values if TLS comes later.
    settings.tls.protocol = protocol.value_or(links::TlsProtocol::Any);
    settings.tls.strength = strength.value_or(links::TlsStrength::All);
    if (!settings.target.isSecure) return true;  // only a redirect may lead to TLS
    if (!protocol) {
        adapters::TraceErrorAndRecord(*trace, kNoSslProtocol, "Invalid_SSL_protocol.");
    } else if (!strength) {
        adapters::TraceErrorAndRecord(*trace, kNoSslStrength, "Invalid_SSL_algorithm_strength.");
    }
    return protocol && strength;
}

namespace {

/// What options say before it is known what that means.
struct Words {
    std::string user, password;  ///< unless the URL has them
    std::string protocol, sslProtocol, sslStrength, timeout;
    // Whether the option for the limit was there at all, as the number alone does not tell.
    bool limitsRedirects = false;
};

std::vector<adapters::OptionEntry> OptionsOf(HttpSettings& s, Words& words) {
    // The entries point into `s` and `words`, into which the parser writes, so both must outlive
    // the list. The first two options fill the same user.
    return {
        {.name = "-login", .shortName = "-l", .value = &words.user},
        {.name = "-user", .shortName = "-u", .help = "user id", .value = &words.user},
        {.name = "-pass", .shortName = "-p", .help = "password", .value = &words.password},
        {.name = "-proto", .shortName = "-pr", .help = "protocol", .value = &words.protocol},
        {.name = "-method", .shortName = "-m", .help = "HTTP request method", .value = &s.method},
        {.name = "-redirect",
         .shortName = "-redir",
         .help = "Redirection limit",
         .given = &words.limitsRedirects,
         .value = &s.redirectLimit},
        {.name = "-modified", .shortName = "-mod", .help = "Modification date to check", .value = &s.modifiedSince},
        {.name = "-from", .help = "User Agent Contact", .value = &s.from},
        {.name = "-url", .help = "Uniform Resource Locator (URL)", .value = &s.url},
        {.name = "-ignore",
         .shortName = "-i",
         .help = "ignore errors",
         .given = &s.ignoresErrors,
         .value = &s.ignoredCodes},
        {.name = "-type", .shortName = "-ty", .help = "Request content type", .value = &s.contentType},
        {.name = "-header",
         .shortName = "-hdr",
         .help = "Include Message Header",
         .given = &s.hasHeader,
         .subOptions =
             {{.name = "-append", .shortName = "-+", .help = "append headers", .given = &s.appendsHeader},
              {.name = "-in", .shortName = "-i", .help = "headers on input only", .given = &s.headerOnInputOnly}}},
        {.name = "-hdr#", .help = "consume additional headers", .value = &s.innerHeaders},
        {.name = "-inline", .shortName = "-i", .help = "inline output (data on command line)", .given = &s.isInline},
        {.name = "-proxy", .help = "HTTP Proxy URL", .value = &s.proxyUrl},
        {.name = "-SOCKS", .help = "SOCKS Server URL", .value = &s.socksUrl},
        {.name = "-cookies",
         .help = "Cookies file",
         .value = &s.cookiesFile,
         .subOptions = {{.name = "-0", .help = "Reset Cookies", .given = &s.resetsCookies}}},
        {.name = "-session", .help = "HTTP Session Id", .value = &s.sessionId},
        {.name = "-statusline",
         .shortName = "-sl",
         .help = "Include HTTP Response header line in output",
         .given = &s.hasStatusLine},
        {.name = "-ca", .help = "Certificate Authority Path", .value = &s.tls.authorities},
        {.name = "-cert", .help = "Client Certificate Path", .value = &s.tls.certificate},
        {.name = "-cpass", .help = "Client Certificate Password", .value = &s.tls.certificatePassword},
        {.name = "-pkey", .help = "Client Private Key Path", .value = &s.tls.key},
        {.name = "-kpass", .help = "Client Private Key Password", .value = &s.tls.keyPassword},
        {.name = "-sproto", .help = "SSL Protocol", .value = &words.sslProtocol},
        {.name = "-str", .help = "SSL Encryption Strength", .value = &words.sslStrength},
        {.name = "-timeout", .help = "Timeout in seconds", .value = &words.timeout},
        {.name = "-tunneling", .shortName = "-tn", .help = "Enable SSL proxy tunneling", .given = &s.tunnels}};
}

}  // namespace

bool HttpRun::ReadCommand() {
    HttpSettings& s = settings;
    Words words;
    std::vector<adapters::OptionEntry> options = OptionsOf(s, words);
    adapters::AddCommonOptions(options, *this);
    // Header lines may stand there, and values in them.
    std::ranges::find(options, "-echo", &adapters::OptionEntry::name)->form = adapters::ValueForm::Command;
    if (!adapters::ParseAdapterCommand(*this, options)) return false;
    // Help needs no URL, so the command counts as read here, with the settings unfinished.
    if (wantsHelp) return true;

    // The status line is put out together with the header lines, so it switches them on.
    if (s.hasStatusLine) s.hasHeader = true;
    // Gives the list the form that Ignores searches. An empty one must stay empty, as it means all
    // codes.
    if (!s.ignoredCodes.empty()) s.ignoredCodes = ":" + s.ignoredCodes + ":";
    constexpr int32_t kUsualRedirects = 4;
    if (!words.limitsRedirects) s.redirectLimit = kUsualRedirects;
    s.timeout = TimeoutOf(words.timeout);
    if (s.url.empty()) {
        adapters::TraceErrorAndRecord(*trace, kNoUrl, "No_URL_was_specified");
        return false;
    }
    // Must stand before the URL is split, which can add TLS but not take it away, and which picks
    // the default port by it.
    s.target.isSecure = EqualFolded(words.protocol, "HTTPS");
    // From here on `url` holds just the escaped path and query; the server is in `target`.
    s.url = ParseHttpURL(s.url, s.target, *trace);
    // A password in the URL wins. If the URL has only a user, the password option is taken as long
    // as no user option is there: with both, that password belongs to the other user.
    if (s.target.password.empty() && (s.target.user.empty() || words.user.empty())) {
        if (s.target.user.empty()) s.target.user = words.user;
        s.target.password = words.password;
    }
    // Only the server counts here, so the returned path is dropped.
    if (!s.proxyUrl.empty()) ParseHttpURL(s.proxyUrl, s.proxy, *trace);

    if (EqualFolded(words.protocol, "HTTP")) {
        // The URL's https: has won by now, and the option does not undo it.
        if (s.target.isSecure)
            trace->Write(TraceLevel::Normal, "Warning! -proto specified with https: in URL.  Using https.");
    } else if (EqualFolded(words.protocol, "HTTP/1.0")) {
        s.isHttp11 = 0;
    } else if (!words.protocol.empty() && !EqualFolded(words.protocol, "HTTPS") &&
               !EqualFolded(words.protocol, "HTTP/1.1")) {
        trace->Print(TraceLevel::Normal, "Warning! -proto '%s' not understood.", words.protocol);
    }
    // Needs the final `isSecure`, because wrong TLS words are an error for a secure target only.
    if (!ReadTlsOptions(words.sslProtocol, words.sslStrength)) return false;

    trace->Print(TraceLevel::Normal, "Using http%s: protocol.", s.target.isSecure ? "s" : "");
    // The flag is printed as the digit itself: 1 gives HTTP/1.1, 0 gives HTTP/1.0.
    trace->Print(TraceLevel::Normal, "Using HTTP/1.%d.", s.isHttp11);
    if (s.target.isSecure)
        trace->Print(TraceLevel::Normal, "Using %s, %s SSL algorithms.",
                     words.sslProtocol.empty() ? "SSLv23" : words.sslProtocol,
                     words.sslStrength.empty() ? "ALL" : words.sslStrength);
    return true;
}

}  // namespace weft::http
