#include "host/peer.h"

#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <optional>
#include <sstream>

#include "host/descriptor.h"
#include "host/files.h"
#include "host/texts.h"

namespace weft {
namespace {

/// One end of a connection, as the system's lists of sockets write it.
class ListedEnd {
  public:
    template <class Call>
    ListedEnd(const Socket& socket, Call call) {
        socklen_t length = sizeof address_;
        if (call(socket.Handle(), reinterpret_cast<sockaddr*>(&address_), &length) != 0) address_.ss_family = AF_UNSPEC;
    }
    /// False once the other side has broken the connection off.
    bool IsKnown() const { return address_.ss_family != AF_UNSPEC; }
    bool IsIpv6() const { return address_.ss_family == AF_INET6; }

    /// Programs also reach IPv4 through sockets for IPv6.
    std::string Text(bool inIpv6) const {
        const auto& wide = reinterpret_cast<const sockaddr_in6&>(address_);
        const auto& narrow = reinterpret_cast<const sockaddr_in&>(address_);
        in6_addr address = wide.sin6_addr;
        if (!IsIpv6()) address = MappedAddress(narrow.sin_addr);
        constexpr size_t kWords = sizeof address / sizeof(uint32_t);
        uint32_t words[kWords];
        std::memcpy(words, &address, sizeof words);
        std::string text;
        for (size_t i = inIpv6 ? 0 : kWords - 1; i < kWords; ++i) text += FormatTemplate("%08X", words[i]);
        return text + FormatTemplate(":%04X", ntohs(IsIpv6() ? wide.sin6_port : narrow.sin_port));
    }
    /// As questions for single sockets have it; the port lies behind it in the same order.
    void CopyTo(__be32 (&address)[4], __be16& port) const {
        const auto& wide = reinterpret_cast<const sockaddr_in6&>(address_);
        const auto& narrow = reinterpret_cast<const sockaddr_in&>(address_);
        if (IsIpv6()) {
            std::memcpy(address, &wide.sin6_addr, sizeof wide.sin6_addr);
        } else {
            std::memcpy(address, &narrow.sin_addr, sizeof narrow.sin_addr);
        }
        port = IsIpv6() ? wide.sin6_port : narrow.sin_port;
    }
    /// Only addresses of this machine can be listened at.
    bool IsHere() const {
        sockaddr_storage place = address_;
        reinterpret_cast<sockaddr_in&>(place).sin_port = 0;  // in both kinds it lies at the same place
        const Socket probe = Socket::Adopt(::socket(place.ss_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
        return probe && bind(probe.Handle(), reinterpret_cast<const sockaddr*>(&place), sizeof place) == 0;
    }

  private:
    static in6_addr MappedAddress(const in_addr& narrow) {
        in6_addr address = {};
        constexpr size_t kMark = 10, kNarrow = 12;
        std::memset(address.s6_addr + kMark, 0xFF, kNarrow - kMark);
        std::memcpy(address.s6_addr + kNarrow, &narrow, sizeof narrow);
        return address;
    }

    sockaddr_storage address_ = {};
};

struct Owner {
    bool isFound = false;       ///< there is such a socket, or what is left of it
    std::optional<uid_t> user;  ///< null: no process has it any more
};

/// Asks for this socket alone. Not all systems answer.
Owner AskForOwner(const ListedEnd& from, const ListedEnd& to) {
    struct {
        nlmsghdr head;
        inet_diag_req_v2 request;
    } question = {};
    question.head = {.nlmsg_len = sizeof question, .nlmsg_type = SOCK_DIAG_BY_FAMILY, .nlmsg_flags = NLM_F_REQUEST};
    question.request.sdiag_family = from.IsIpv6() ? AF_INET6 : AF_INET;
    question.request.sdiag_protocol = IPPROTO_TCP;
    question.request.idiag_states = ~0u;
    inet_diag_sockid& ends = question.request.id;
    from.CopyTo(ends.idiag_src, ends.idiag_sport);
    to.CopyTo(ends.idiag_dst, ends.idiag_dport);
    ends.idiag_cookie[0] = ends.idiag_cookie[1] = INET_DIAG_NOCOOKIE;

    const Descriptor link(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
    if (!link.IsOpen() || send(link.Number(), &question, sizeof question, 0) < 0) return {};
    struct {
        nlmsghdr head;
        inet_diag_msg socket;
        char more[4096];
    } answer = {};
    const ssize_t size = recv(link.Number(), &answer, sizeof answer, MSG_DONTWAIT);  // it is there at once
    const bool isAnswer =
        size >= static_cast<ssize_t>(offsetof(decltype(answer), more)) && answer.head.nlmsg_type == SOCK_DIAG_BY_FAMILY;
    // Without such a connection the system gives a socket that listens at its port.
    if (!isAnswer || answer.socket.id.idiag_dport != ends.idiag_dport) return {};
    return {true, answer.socket.idiag_inode != 0 ? std::optional<uid_t>(answer.socket.idiag_uid) : std::nullopt};
}

/// Whose socket has these ends, from the list of all. Null when there is none, or no process has it any more: such are
/// listed as root's.
std::optional<uid_t> OwnerOf(const char* list, const std::string& ends) {
    const std::string sockets = ReadTextFile(list).value_or("");
    const size_t at = sockets.find(" " + ends + " ");
    if (at == sockets.npos) return std::nullopt;
    unsigned user = 0;
    unsigned long file = 0;
    const char* const rest = sockets.c_str() + at + ends.size() + 2;
    const int fields = std::sscanf(rest, "%*s %*s %*s %*s %u %*s %lu", &user, &file);
    return fields == 2 && file != 0 ? std::optional<uid_t>(user) : std::nullopt;
}

bool IsTrusted(uid_t user) {
    return user == 0 || user == geteuid();
}

}  // namespace

bool IsPortOfOtherUser(uint16_t port) {
    constexpr std::string_view kListens = "0A";
    const std::string ending = FormatTemplate(":%04X", port);
    bool isTaken = false;
    for (const char* list : {"/proc/net/tcp", "/proc/net/tcp6"}) {
        std::istringstream lines(ReadTextFile(list).value_or(""));
        for (std::string line; std::getline(lines, line);) {
            std::istringstream words(line);
            std::string number, own, peer, state, queues, timer, retries;
            uid_t user = 0;
            words >> number >> own >> peer >> state >> queues >> timer >> retries >> user;
            if (!own.ends_with(ending) || state != kListens) continue;
            if (IsTrusted(user)) return false;
            isTaken = true;
        }
    }
    return isTaken;
}

Peer PeerOf(const Socket& socket) {
    const ListedEnd peer(socket, getpeername), own(socket, getsockname);
    if (!peer.IsKnown()) return Peer::OtherUser;
    const auto find = [&](const char* list, bool inIpv6) {
        return OwnerOf(list, peer.Text(inIpv6) + " " + own.Text(inIpv6));
    };
    std::optional<uid_t> user = AskForOwner(peer, own).user;
    // The lists are long when somebody opens thousands of connections.
    if (!user && !AskForOwner(own, peer).isFound) {
        user = find("/proc/net/tcp6", true);
        if (!user && !peer.IsIpv6()) user = find("/proc/net/tcp", false);
    }
    if (user) return IsTrusted(*user) ? Peer::OwnUser : Peer::OtherUser;
    return peer.IsHere() ? Peer::OtherUser : Peer::OtherMachine;
}

}  // namespace weft
