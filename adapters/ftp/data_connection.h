// The connection over which the data of one command go, encrypted when the session is.
//
//     DataConnection data(session, run.settings);
//     if (data.Open() && data.Begin("RETR %s", name) && ReceiveData(data.link, ...) && data.End()) return true;
//     data.Abort();
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "adapters/ftp/ftp_session.h"
#include "host/sockets.h"

namespace weft::ftp {

class DataConnection {
  public:
    DataConnection(FtpSession& session, const FtpSettings& settings)
        : session_(session), server_(*session.server), settings_(settings) {}

    /// Agrees with the server on who connects to whom.
    bool Open();
    /// True when the server has taken the command and data may go.
    template <class... Values>
    bool Begin(std::string_view command, const Values&... values) {
        return server_.Command("1", command, values...) && Meet();
    }
    /// The server has taken the command; the data may have moved in part.
    bool HasBegun() const { return hasBegun_; }
    /// Closes it. True when the server confirms that all data have arrived.
    bool End();
    /// Ends what still runs, so that the session can be used again.
    void Abort();

    links::Link link;

  private:
    bool OpenPassive();
    bool OpenActive();
    /// Where the server listens.
    std::optional<SocketAddress> AskPlace();
    bool Meet();
    Socket TakeClient();
    void HearReason();

    FtpSession& session_;
    links::Dialogue& server_;
    const FtpSettings& settings_;
    Listener listener_;
    bool hasBegun_ = false;
};

}  // namespace weft::ftp
