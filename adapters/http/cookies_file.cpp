/*
 * Reads a cookies file into cookies and other header lines, turns both into lines for a request,
 * merges in what an answer sets, and writes them back. Each cookie is kept as its pair and, apart
 * from it, the attributes, which go to the file but not to the server. Both the file and the
 * answers are cut at semicolons by the same helper, so what Write puts down can be read again by
 * Read.
 */
#include "adapters/http/cookies_file.h"

#include <curl/curl.h>

#include <algorithm>
#include <optional>

#include "host/clock.h"
#include "host/files.h"
#include "host/texts.h"

namespace weft::http {
namespace {

constexpr std::string_view kCookie = "Cookie:";

/// The next part of the text and the rest behind its end.
std::string_view TakePart(std::string_view& text, char end) {
    // Without the end character the part is all the text, and the rest becomes empty. Leading
    // blanks go, so " Path=/" gives "Path=/"; those at the end stay.
    std::string_view part = text.substr(0, text.find(end));
    text.remove_prefix(std::min(part.size() + 1, text.size()));
    part.remove_prefix(std::min(part.find_first_not_of(' '), part.size()));
    return part;
}

bool IsForTheBrowser(std::string_view pair) {
    constexpr std::string_view kNames[] = {"Path",   "Domain",   "Expires",  "Max-Age",
                                           "Secure", "HttpOnly", "SameSite", "Version"};
    return std::ranges::any_of(
        kNames, [name = pair.substr(0, pair.find('='))](std::string_view known) { return EqualFolded(name, known); });
}

/// The value of one of the attributes, which may be empty.
std::optional<std::string> FindAttribute(std::string_view attributes, std::string_view name) {
    // An attribute without a sign, such as "Secure", gives an empty value, which differs from null
    // for one that is absent.
    while (!attributes.empty()) {
        const std::string_view pair = TakePart(attributes, ';');
        const size_t sign = std::min(pair.find('='), pair.size());
        if (EqualFolded(pair.substr(0, sign), name)) return std::string(pair.substr(std::min(sign + 1, pair.size())));
    }
    return std::nullopt;
}

/// Servers end a cookie by setting one that is over.
bool IsOver(std::string_view attributes) {
    // Max-Age goes before Expires: with "Max-Age=60" the date is not looked at, and "0" or "-1"
    // end the cookie.
    if (const std::optional<std::string> age = FindAttribute(attributes, "Max-Age"))
        return age->starts_with('-') || *age == "0";
    // curl_getdate returns -1 for a date it cannot read, so a cookie with no usable date stays.
    const time_t end = curl_getdate(FindAttribute(attributes, "Expires").value_or("").c_str(), nullptr);
    return end >= 0 && end <= SecondsSince1970();
}

}  // namespace

Cookies Cookies::Read(const std::string& path) {
    // A file that cannot be read counts as an empty one, as before the first answer.
    const std::string content = ReadTextFile(path).value_or("");
    Cookies read;
    for (std::string_view rest = content; !rest.empty();) {
        std::string_view line = TakePart(rest, '\n');
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (!EqualFolded(line.substr(0, kCookie.size()), kCookie)) {
            if (!line.empty()) read.otherLines_.emplace_back(line);
            continue;
        }
        bool hasCookie = false;  // it comes first, and may be named like what follows it
        for (line.remove_prefix(kCookie.size()); !line.empty();) {
            const std::string_view pair = TakePart(line, ';');
            if (pair.empty()) continue;
            // "Cookie: a=1; Path=/; b=2" gives two cookies, and "; Path=/" belongs to the first.
            if (hasCookie && IsForTheBrowser(pair)) {
                read.cookies_.back().attributes.append("; ").append(pair);
            } else {
                read.cookies_.push_back({std::string(pair), {}});
            }
            hasCookie = true;
        }
    }
    return read;
}

std::error_code Cookies::Write(const std::string& path) const {
    std::string content;
    // The other lines come first, then each cookie on a line of its own, even if they shared one
    // when read.
    for (const std::string& line : otherLines_) content.append(line).append("\r\n");
    for (const Cookie& cookie : cookies_)
        content.append("Cookie: ").append(cookie.pair).append(cookie.attributes).append("\r\n");
    return WriteFileSafely(path, content);
}

std::vector<std::string> Cookies::Lines(bool isSecure) const {
    std::vector<std::string> lines = otherLines_;
    std::string pairs;
    for (const Cookie& cookie : cookies_)
        if (isSecure || !FindAttribute(cookie.attributes, "Secure"))
            pairs.append(pairs.empty() ? "" : "; ").append(cookie.pair);
    if (!pairs.empty()) lines.push_back("Cookie: " + pairs);
    return lines;
}

bool Cookies::Take(const std::vector<std::string_view>& set) {
    for (const std::string_view text : set) {
        const size_t end = std::min(text.find(';'), text.size());
        Cookie cookie{std::string(text.substr(0, end)), std::string(text.substr(end))};
        // The name alone decides, whatever the path or domain. The old cookie goes before the new
        // one is tested, so one that is over just removes it.
        std::erase_if(cookies_, [&](const Cookie& old) { return old.Name() == cookie.Name(); });
        if (!IsOver(cookie.attributes)) cookies_.push_back(std::move(cookie));
    }
    return !set.empty();
}

}  // namespace weft::http
