// Command lines to a server, and its numbered replies.
//
//     Dialogue server(Link(Dial(target, *trace)), trace);
//     server.Greet();
//     server.Login("anna", password, "");
//     if (!server.Command("2", "CWD %s", folder)) ...               // server.Failure() tells code and text
//
// All lines are traced, those with secrets as "PASS ***".
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "adapters/common/trace_log.h"
#include "adapters/links/link.h"
#include "host/texts.h"

namespace weft::links {

struct Reply {
    int32_t code = 0;
    std::string line;  ///< the last one, with its code

    /// Behind the code and its blank.
    std::string_view Text() const;
};

/// Codes as users list them: "550:553".
std::vector<int32_t> CodeList(std::string_view text);

class Dialogue {
  public:
    Dialogue(Link link, std::shared_ptr<adapters::TraceLog> trace) : link(std::move(link)), trace(std::move(trace)) {}

    /// False also for a command that holds the end of a line.
    template <class... Values>
    bool Send(std::string_view command, const Values&... values) {
        return SendLine(FormatTemplate(command, values...));
    }
    /// The next reply. True when its code begins with one of these digits, or is one of the codes for success.
    bool Receive(std::string_view accepted);
    template <class... Values>
    bool Command(std::string_view accepted, std::string_view command, const Values&... values) {
        return Send(command, values...) && Receive(accepted);
    }
    /// Reads the server's first reply. It may stay away: false only when it is a refusal, or nobody is there.
    bool Greet();
    /// Empty values are left out. The server asks for the password and the account when it wants them.
    bool Login(std::string_view user, std::string_view password, std::string_view account);
    /// Ends what still runs, and reads replies until both sides agree again. False: the connection is of no use.
    bool Abort();
    /// Says goodbye and closes the link; with `resets`, it first takes back what was begun.
    void End(bool resets);

    /// From here on all lines are encrypted.
    bool StartTls(const TlsContext& tls, const std::string& host);

    const Reply& Last() const { return last_; }
    /// The last reply that was refused; code 0 when there was none.
    const Reply& Failure() const { return failure_; }
    void SetFailure(Reply failure) { failure_ = std::move(failure); }
    /// Something that no reply tells.
    void ExplainFailure(const std::string& text) { failure_ = {0, "000 " + text}; }
    /// False after a failure that leaves it open which reply belongs to which command.
    bool IsUsable() const { return link && isInStep_; }
    /// The server has said something that nobody asked for: it ends the session, or has ended it already.
    bool HasLeft() const;

    Link link;
    std::shared_ptr<adapters::TraceLog> trace;
    std::vector<int32_t> successCodes, failureCodes;  ///< count as such, whatever they begin with

  private:
    bool SendLine(const std::string& line);
    std::optional<std::string> ReadLine();
    /// The last line of the next reply; null when nothing comes.
    std::optional<Reply> ReadReply(std::string_view accepted);
    std::nullopt_t TellEndless();
    void TraceReply(std::string_view line, std::string_view accepted, int32_t code);
    bool IsAccepted(int32_t code, std::string_view accepted) const;

    std::string unread_;
    Reply last_, failure_;
    bool isInStep_ = true;
    bool isGreeting_ = false, lacksGreeting_ = false;
};

}  // namespace weft::links
