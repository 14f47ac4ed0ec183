#include "adapters/ftp/ftp_url.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "adapters/links/url_parts.h"
#include "host/texts.h"

namespace weft::ftp {
namespace {

constexpr std::string_view kBlanks = " \t";

void TrimEnd(std::string& text) {
    text.resize(text.find_last_not_of(kBlanks) + 1);
}

/// The digits of a number of 32 bits are its bytes, the highest first; zeros in front do not count.
std::string ReadTerminator(const char* digits) {
    constexpr int kHexadecimal = 16, kBits = 24;
    std::string text;
    const auto value = static_cast<uint32_t>(std::strtoul(digits, nullptr, kHexadecimal));
    for (int shift = kBits; shift >= 0; shift -= 8) {
        const char byte = static_cast<char>(value >> shift);
        if (byte) text += byte;
        if (!byte && !text.empty()) break;
    }
    return text;
}

}  // namespace

FtpUrl SplitFtpUrl(std::string_view url) {
    FtpUrl result;
    const links::SchemeSplit split = links::SplitScheme(url);
    result.isSecure = split.scheme && EqualFolded(*split.scheme, "ftps");
    const bool isKnown = result.isSecure || (split.scheme && EqualFolded(*split.scheme, "ftp"));
    std::string_view rest = isKnown ? split.rest : url;
    // "/in/a.txt" is a path of this machine's server.
    const bool isPath = rest.starts_with('/') && !rest.starts_with("//");
    const links::UrlParts parts = isPath ? links::UrlParts{.path = rest} : links::SplitInternetUrl(rest);
    result.user = links::DecodeUrl(parts.user.value_or(""));
    result.password = links::DecodeUrl(parts.password.value_or(""));
    result.host = links::DecodeUrl(parts.host.value_or(""));
    result.port = links::DecodeUrl(parts.port.value_or(""));
    result.path = parts.path.value_or("");

    constexpr std::string_view kType = ";type=";
    const size_t name = result.path.rfind('/') + 1;
    if (const size_t type = FindFolded(std::string_view(result.path), kType, name); type != std::string::npos) {
        result.type = links::DecodeUrl(std::string_view(result.path).substr(type + kType.size()));
        TrimEnd(result.type);
        result.path.resize(type);
    }
    TrimEnd(result.path);
    result.appends = result.type.ends_with('+');
    if (result.appends) result.type.pop_back();
    return result;
}

TransferType ReadTransferType(const std::string& text) {
    TransferType type{.name = text};
    if (text.empty()) return type;
    const char first = UpperAscii(text[0]);
    const std::string_view rest = std::string_view(text).substr(1);
    if (first == 'D' && (rest.empty() || (rest[0] >= '0' && rest[0] <= '9'))) {
        constexpr std::array<std::string_view, 5> kCommands = {"NLST", "NLST", "LIST", "EPLF", "MLST"};
        const size_t number = rest.empty() ? 0 : static_cast<size_t>(rest[0] - '0');
        type.listing = number < kCommands.size() ? kCommands[number] : kCommands[0];
        return type;
    }
    type.form.isText = first == 'A';
    if (first != 'A' || rest.empty()) return type;
    type.name.resize(1);
    char* end = nullptr;
    type.form.recordLength = static_cast<uint32_t>(std::clamp<long>(std::strtol(rest.data(), &end, 0), 0, INT32_MAX));
    type.form.hasFixedRecords = *end == '!';
    if (*end == ':') type.form.terminator = ReadTerminator(end + 1);
    return type;
}

bool LeadToSameFolder(std::string_view a, std::string_view b, char lastOfFolder) {
    const auto folderOf = [lastOfFolder](std::string_view url) {
        constexpr std::string_view kScheme = "ftp:";
        if (FindFolded(url, kScheme) == 0) url.remove_prefix(kScheme.size());
        if (url.starts_with("//")) url.remove_prefix(2);
        size_t end = url.rfind(lastOfFolder);
        if (end == std::string_view::npos) end = url.rfind('/');
        return links::DecodeUrl(url.substr(0, end));
    };
    return folderOf(a) == folderOf(b);
}

}  // namespace weft::ftp
