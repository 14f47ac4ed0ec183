#include "adapters/http/cookies_file.h"

#include <algorithm>
#include <optional>

#include "host/files.h"
#include "host/texts.h"

namespace weft::http {
namespace {

constexpr std::string_view kCookie = "Cookie:";

/// The next part of the text and the rest behind its end.
std::string_view TakePart(std::string_view& text, char end) {
    const std::string_view part = text.substr(0, text.find(end));
    text.remove_prefix(std::min(part.size() + 1, text.size()));
    return part;
}

bool IsForTheBrowser(std::string_view pair) {
    constexpr std::string_view kNames[] = {"Path",   "Domain",   "Expires",  "Max-Age",
                                           "Secure", "HttpOnly", "SameSite", "Version"};
    return std::ranges::any_of(
        kNames, [name = pair.substr(0, pair.find('='))](std::string_view known) { return EqualFolded(name, known); });
}

}  // namespace

std::vector<std::string> ReadCookies(const std::string& path) {
    const std::string content = ReadTextFile(path).value_or("");
    std::vector<std::string> lines;
    std::string pairs;
    for (std::string_view rest = content; !rest.empty();) {
        std::string_view line = TakePart(rest, '\n');
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (!EqualFolded(line.substr(0, kCookie.size()), kCookie)) {
            if (!line.empty()) lines.emplace_back(line);
            continue;
        }
        bool hasCookie = false;  // it comes first, and may be named like what follows it
        for (line.remove_prefix(kCookie.size()); !line.empty();) {
            std::string_view pair = TakePart(line, ';');
            pair.remove_prefix(std::min(pair.find_first_not_of(' '), pair.size()));
            if (pair.empty() || (hasCookie && IsForTheBrowser(pair))) continue;
            hasCookie = true;
            pairs.append(pairs.empty() ? "" : "; ").append(pair);
        }
    }
    if (!pairs.empty()) lines.push_back("Cookie: " + pairs);
    return lines;
}

std::error_code WriteCookies(const std::string& path, const std::vector<std::string_view>& cookies) {
    std::string content;
    for (std::string_view cookie : cookies) content.append("Cookie: ").append(cookie).append("\r\n");
    return WriteFileSafely(path, content);
}

}  // namespace weft::http
