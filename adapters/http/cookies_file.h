// The file in which a command's cookies wait for its next run: a line "Cookie: name=value; Path=/" for each, as the
// server's last answer set them.
#pragma once

#include <string>
#include <string_view>
#include <system_error>
#include <vector>

namespace weft::http {

/// As header lines of a request: all cookies in one, without what only the browser should know. Other lines of the file
/// come as they are.
std::vector<std::string> ReadCookies(const std::string& path);

/// The values of the answer's "Set-Cookie" lines; without any, the file is empty afterwards.
std::error_code WriteCookies(const std::string& path, const std::vector<std::string_view>& cookies);

}  // namespace weft::http
