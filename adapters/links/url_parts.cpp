#include "adapters/links/url_parts.h"

#include <algorithm>
#include <charconv>
#include <cstdint>

namespace weft::links {

SchemeSplit SplitScheme(std::string_view url) {
    const size_t colon = url.find(':');
    if (colon == std::string_view::npos) return {std::nullopt, url};
    return {url.substr(0, colon), url.substr(colon + 1)};
}

UrlParts SplitInternetUrl(std::string_view text, std::string_view pathStarts) {
    UrlParts parts;
    if (text.starts_with("//")) text.remove_prefix(2);
    const size_t pathStart = std::min(text.find_first_of(pathStarts), text.size());
    if (pathStart < text.size()) parts.path = text.substr(pathStart);
    std::string_view server = text.substr(0, pathStart);
    if (const size_t at = server.rfind('@'); at != std::string_view::npos) {
        const std::string_view login = server.substr(0, at);
        const size_t colon = std::min(login.find(':'), login.size());
        parts.user = login.substr(0, colon);
        if (colon < login.size()) parts.password = login.substr(colon + 1);
        server.remove_prefix(at + 1);
    }
    const size_t bracket = server.starts_with('[') ? server.find(']') : std::string_view::npos;
    const size_t hostEnd = bracket == std::string_view::npos ? 0 : bracket + 1;
    const size_t colon = std::min(server.find(':', hostEnd), server.size());
    if (colon < server.size()) parts.port = server.substr(colon + 1);
    server = hostEnd ? server.substr(1, bracket - 1) : server.substr(0, colon);
    if (!server.empty()) parts.host = server;
    return parts;
}

std::string HostInUrl(std::string_view host) {
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
    const bool isIpv6 = std::ranges::count(host, ':') > 1;
    return isIpv6 ? "[" + std::string(host) + "]" : std::string(host);
}

std::string DecodeUrl(std::string_view text) {
    constexpr int kHexadecimal = 16;
    std::string decoded;
    for (size_t at = 0; at < text.size(); ++at) {
        uint8_t byte = 0;
        const char* digits = text.data() + at + 1;
        const bool isEscape = text[at] == '%' && text.size() - at > 2 &&
                              std::from_chars(digits, digits + 2, byte, kHexadecimal).ptr == digits + 2;
        decoded += isEscape ? static_cast<char>(byte) : text[at];
        if (isEscape) at += 2;
    }
    return decoded;
}

}  // namespace weft::links
