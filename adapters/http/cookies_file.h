// The cookies of a server, in a file from one request to the next.
//
//     Cookies cookies = Cookies::Read(path);
//     cookies.Lines(server.isSecure)                                       // "Cookie: a=1; b=2"
//     if (cookies.Take(reply.FindAll("Set-Cookie"))) cookies.Write(path);
//
// A cookie stays until the server sets it anew or ends it. Other header lines that people write there are sent, too.
#pragma once

#include <string>
#include <string_view>
#include <system_error>
#include <vector>

namespace weft::http {

class Cookies {
  public:
    static Cookies Read(const std::string& path);
    std::error_code Write(const std::string& path) const;

    /// As requests have them; some cookies are for encrypted ones only.
    std::vector<std::string> Lines(bool isSecure) const;
    /// What an answer sets. False when that is nothing.
    bool Take(const std::vector<std::string_view>& set);

  private:
    struct Cookie {
        std::string pair;        ///< "name=value"
        std::string attributes;  ///< "; Path=/; Secure"

        std::string_view Name() const { return std::string_view(pair).substr(0, pair.find('=')); }
    };

    std::vector<Cookie> cookies_;
    std::vector<std::string> otherLines_;
};

}  // namespace weft::http
