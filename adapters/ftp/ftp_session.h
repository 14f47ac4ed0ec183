// A login at an FTP server: its commands, its kind of system, and the folder that it is in.
//
//     FtpSession session;
//     if (!session.Open(run, target)) ...                                        // greeted, encrypted, logged in
//     std::optional<std::string> name = session.EnterFolder(target.path, run.settings);
//     session.server->Command("2", "DELE %s", *name);
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "adapters/ftp/ftp_run.h"
#include "adapters/links/dialogue.h"

namespace weft::ftp {

enum class SystemKind { Unknown, Dos, WindowsNt, Unix, Vms };

class FtpSession {
  public:
    /// Connects and logs in, through a firewall if there is one, and learns the system's kind.
    bool Open(const FtpRun& run, const FtpUrl& target);
    /// With `aborts`, after a failure.
    void Close(bool aborts);
    bool IsOpen() const { return server && server->IsUsable(); }

    /// Goes to the folder of the URL's path. Gives the file's name, or null when the server refuses.
    std::optional<std::string> EnterFolder(std::string path, const FtpSettings& settings);
    /// The same name, for a session that is there already.
    std::string NameIn(const std::string& path, const FtpSettings& settings) const;
    /// Whether a name in this folder is one itself. Null when there is no way back: the session is closed then.
    std::optional<bool> HasFolder(const std::string& name);
    /// Makes the folder to which files are to be moved, unless it exists.
    bool MakeMoveFolder(const std::string& target);
    void SendSiteCommand(const std::string& parameters);

    std::optional<uint64_t> SizeOf(const std::string& name);
    /// When the file was changed, as the server says it. Empty when it does not tell.
    std::string TimeOf(const std::string& name);

    /// What ends the folder in a path.
    char Separator() const;

    std::optional<links::Dialogue> server;
    std::unique_ptr<links::TlsContext> tls;  ///< null: nothing is encrypted
    std::string certifiedHost;               ///< whose certificate the server must have
    std::string dialedHost;                  ///< the firewall's, or the server's
    SystemKind system = SystemKind::Unknown;
    bool isKeptOut = false;  ///< there was no login, perhaps as the server has too many clients
    bool isFull = false;     ///< it said so

  private:
    /// What a login needs besides the run.
    struct Login {
        bool isGreeted = true;     ///< the server greets first
        bool isEncrypted = false;  ///< once it has greeted
        std::string user, password, account;
    };
    bool Connect(const FtpRun& run, const FtpUrl& to, const std::string& socksServer);
    bool LogIn(const FtpRun& run, const FtpUrl& target);
    bool Start(const Login& login, const std::string& host);
    bool StartTls(const std::string& host);
    void LearnSystem(const FtpRun& run);
    bool GoBack(const std::string& folder);
    bool MakeEachFolder(std::string_view path);
};

}  // namespace weft::ftp
