// What a command of the FTP adapter says, and what its card has fetched so far.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "adapters/common/collected_output.h"
#include "adapters/common/run_context.h"
#include "adapters/ftp/ftp_url.h"
#include "adapters/links/tls_settings.h"
#include "host/blocks.h"
#include "host/sockets.h"

namespace weft::ftp {

class FtpSession;

struct FtpSettings {
    std::string url;
    std::string user, password;  ///< unless the URL has them
    std::string account, systemName, siteCommand;
    std::string type;        ///< of URLs that have none
    std::string listOrder;   ///< a flag of the listing command
    std::string stageName;   ///< empty: the server chooses one
    std::string moveTarget;  ///< where fetched files go on the server
    std::string firewall;    ///< a URL, whose path is the method
    std::string socksServer;
    links::TlsSettings tls;
    std::vector<int32_t> ignored, successCodes, failureCodes;
    SocketLimit limit;      ///< of every wait
    uint32_t quantity = 0;  ///< files of all bursts together
    bool isImplicit = false, isInternational = false, isMail = false;
    bool usesPassive = false, usesActive = false;  ///< neither: the first that works
    bool stages = false, appends = false, moves = false, makesFolders = false;
    bool isMultiple = false;  ///< the URL may name a pattern, whatever the card says

    /// By the same way and with the same certificates; the URL is not looked at.
    bool ReachesSameServer(const FtpSettings& other) const;
};

struct RemoteFile {
    std::string name;
    uint64_t size = 0;                                 ///< of what was fetched
    std::string version = {};                          ///< as it was read, or seen before that
    std::chrono::steady_clock::time_point since = {};  ///< it has been seen in this version
    bool isFetched = false;
    bool isDone = false;  ///< moved or deleted on the server
};

/// Files that the server refused to give or to delete, and its first reason.
struct RefusedFiles {
    std::vector<std::string> names;
    int32_t code = 0;
    std::string reason;

    void Add(const std::string& name, int32_t itsCode, std::string_view itsReason);
};

/// A file that came in part; what came is the end of the output.
struct BrokenGet {
    uint64_t start = 0;   ///< within the output
    std::string version;  ///< changes when another file takes its name
};

/// A file that was sent in part. Until the server has taken the command, it holds what it held before.
struct BrokenPut {
    std::string name;
    uint64_t offered = 0;  ///< bytes
};

struct FtpRun : adapters::RunContext {
    explicit FtpRun(adapters::CallFacts facts);

    /// False when the command is wrong; why is the thread's recorded error.
    bool ReadCommand();
    /// The URL with all that it leaves to the settings.
    FtpUrl Target() const;
    /// Login, host and port of a URL that lacks them.
    FtpUrl Complete(FtpUrl url) const;
    /// The URL names one file, not a pattern.
    bool FetchesOne() const;
    /// Moves or deletes them once they are safe here.
    bool TakesFiles() const { return settings.moves || !keepsServer; }
    bool IsRetrying() const { return facts.retryCount > 0; }
    /// The user counts failures of this code as none.
    bool Ignores(int32_t code) const;

    FtpSettings settings;
    std::shared_ptr<FtpSession> session;
    bool isPrepared = false;  ///< somebody else opens and closes the session
    bool isReused = false;    ///< the session is that of another run

    std::string fileName;  ///< the last part of the URL's path: a name or a pattern
    std::vector<RemoteFile> files;
    size_t nextFile = 0;
    size_t unitStart = 0;    ///< the first file of this call
    RefusedFiles unread;     ///< of this call; they are no part of `files`
    bool isMissing = false;  ///< the one file that the URL names
    std::optional<BrokenGet> brokenGet;
    std::optional<BrokenPut> brokenPut;
    uint32_t retries = 0;  ///< of the file that is on its way
    uint32_t burst = 0;    ///< how many are complete
    bool hasAuditHead = false;
    adapters::CollectedOutput output;
    std::string_view data;  ///< what a put sends; the caller's
    std::string_view mark;  ///< of their character set, if they begin with one
    std::string dataFile;   ///< holds the same; empty when there is none
    Block encoded;          ///< the same when it had to be made first

  private:
    struct Given;
    std::vector<adapters::OptionEntry> OptionTable(Given& given);
    bool IsOfCard() const;
    void ApplyCard();
    bool ReadTlsOptions(const Given& given);
    bool ReadMoveTarget();
};

}  // namespace weft::ftp
