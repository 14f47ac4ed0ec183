#include "adapters/links/tls_settings.h"

#include "host/texts.h"

namespace weft::links {

std::optional<TlsProtocol> ReadTlsProtocol(std::string_view word) {
    constexpr std::pair<std::string_view, TlsProtocol> kWords[] = {{"", TlsProtocol::Any},
                                                                   {"SSLv23", TlsProtocol::Any},
                                                                   {"SSLv2", TlsProtocol::SslV2},
                                                                   {"SSLv3", TlsProtocol::SslV3},
                                                                   {"TLSv1", TlsProtocol::TlsV1}};
    for (const auto& [known, protocol] : kWords)
        if (EqualFolded(word, known)) return protocol;
    return std::nullopt;
}

std::optional<TlsStrength> ReadTlsStrength(std::string_view word) {
    constexpr std::pair<std::string_view, TlsStrength> kWords[] = {
        {"", TlsStrength::All}, {"WEAK", TlsStrength::Weak}, {"STRONG", TlsStrength::Strong}};
    for (const auto& [known, strength] : kWords)
        if (EqualFolded(word, known)) return strength;
    return std::nullopt;
}

std::string TlsCiphers(TlsProtocol protocol, TlsStrength strength) {
    const bool reachesOldServers = protocol == TlsProtocol::TlsV1 || strength == TlsStrength::Weak;
    std::string list;
    if (strength == TlsStrength::Strong) list = "HIGH:!aNULL";
    if (strength == TlsStrength::Weak) list = "ALL:!aNULL";
    if (!reachesOldServers) return list;
    return (list.empty() ? "DEFAULT" : list) + ":@SECLEVEL=0";
}

}  // namespace weft::links
