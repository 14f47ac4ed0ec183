// What the options -sproto, -str, -ca, -cert, -cpass, -pkey and -kpass of adapters mean.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace weft::links {

enum class TlsProtocol : int32_t { SslV2 = 1, SslV3 = 2, Any = 3, TlsV1 = 4 };
enum class TlsStrength : int32_t { Weak = 1, Strong = 2, All = 3 };

/// "SSLv23" and its like, in any case; without a word the default. Null for any other word.
std::optional<TlsProtocol> ReadTlsProtocol(std::string_view word);
/// "WEAK" or "STRONG".
std::optional<TlsStrength> ReadTlsStrength(std::string_view word);

/// SSL 2 and 3 are broken, and no library speaks them any more.
constexpr bool IsSpoken(TlsProtocol protocol) {
    return protocol == TlsProtocol::Any || protocol == TlsProtocol::TlsV1;
}

/// For OpenSSL's and libcurl's list of ciphers; empty: as the library has it. Old servers are reached with TlsV1 and
/// Weak only.
std::string TlsCiphers(TlsProtocol protocol, TlsStrength strength);

struct TlsSettings {
    std::string
        authorities;  ///< a file or folder of certificates that servers are checked against; empty: the system's
    std::string certificate, certificatePassword;  ///< our own
    std::string key, keyPassword;                  ///< without them those of the certificate's file
    TlsProtocol protocol = TlsProtocol::Any;
    TlsStrength strength = TlsStrength::All;

    bool operator==(const TlsSettings&) const = default;
};

}  // namespace weft::links
