// Opens connections to servers, straight or through a SOCKS server.
//
//     Socket socket = Dial({.host = "ftp.example.com", .port = "21", .limit = 300s}, *run.trace);
//     if (!socket) ...                                   // why is told in the trace
//
// All addresses of the host are tried. The socket does not block; another library may take it over with Detach.
#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "adapters/common/trace_log.h"
#include "host/sockets.h"

namespace weft::links {

struct DialTarget {
    std::string host;         ///< a name, or an address in digits, with or without brackets
    std::string port;         ///< a number, or the name of a service
    std::string socksServer;  ///< as users write it, see SocksProxy; empty: none
    SocketLimit limit = {};   ///< for all of it together
};

/// `failure` gets the reason when there is no connection.
Socket Dial(const DialTarget& target, adapters::TraceLog& trace, std::string* failure = nullptr);

/// The SOCKS server in the form that libcurl wants: "//user:password@host" is "socks5h://user:password@host".
std::string SocksProxy(std::string_view text);

}  // namespace weft::links
