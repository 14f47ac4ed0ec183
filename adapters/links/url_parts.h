// URLs as users write them in adapter commands, taken apart.
//
//     const SchemeSplit split = SplitScheme("ftp://anna:geheim@example.com/in/a.txt");    // "ftp", "//anna:..."
//     const UrlParts parts = SplitInternetUrl(split.rest);
//     DecodeUrl(*parts.user);                                                               // "anna"
//
// Parts come as they are written; DecodeUrl resolves their percent escapes.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace weft::links {

struct SchemeSplit {
    std::optional<std::string_view> scheme;  ///< before the first ":"
    std::string_view rest;                   ///< behind it, or all
};
SchemeSplit SplitScheme(std::string_view url);

/// Null for what is absent.
struct UrlParts {
    std::optional<std::string_view> user, password;
    std::optional<std::string_view> host;  ///< an IPv6 address without its brackets
    std::optional<std::string_view> port;
    std::optional<std::string_view> path;  ///< with its first character
};
/// Of "//user:password@host:port/path". Any of `pathStarts` begins the path; HTTP has "/?#". A password may hold ":"
/// and "@".
UrlParts SplitInternetUrl(std::string_view text, std::string_view pathStarts = "/");

/// An IPv6 address in brackets, any other host without.
std::string HostInUrl(std::string_view host);

/// A "%" without two hexadecimal digits behind it stays.
std::string DecodeUrl(std::string_view text);

}  // namespace weft::links
