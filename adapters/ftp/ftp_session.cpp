#include "adapters/ftp/ftp_session.h"

#include <algorithm>
#include <charconv>

#include "adapters/ftp/transfers.h"
#include "adapters/links/dial.h"
#include "host/texts.h"

namespace weft::ftp {
namespace {

using adapters::TraceLevel;

/// How a firewall is asked to lead to a server. In its texts, %1 and %4 are the server's user and password, %2 its
/// host, %3 and %5 the firewall's user and password.
struct FirewallMethod {
    std::string_view name;
    bool isDialed = true;  ///< else it sits in between and is not seen
    std::string_view user, password;
    std::string_view command;  ///< that opens the way
    bool isGreetedAgain = false;
    std::string_view serverUser = "%1", serverPassword = "%4";
};
constexpr FirewallMethod kMethods[] = {
    {.name = "SITE", .user = "%3", .password = "%5", .command = "SITE %2", .isGreetedAgain = true},
    {.name = "USER", .serverUser = "%1@%2"},
    {.name = "USERLOGON", .user = "%3", .password = "%5", .serverUser = "%1@%2"},
    {.name = "OPEN", .command = "OPEN %2", .isGreetedAgain = true},
    {.name = "TRANSPARENT", .isDialed = false, .user = "%3", .password = "%5", .isGreetedAgain = true},
    {.name = "USERLOGONFW", .user = "%3@%2", .password = "%5"},
    {.name = "USERFW", .user = "%1@%2 %3", .password = "%4"},
    {.name = "USERFWPASS", .user = "%1@%3@%2", .password = "%4@%5", .serverUser = "", .serverPassword = ""},
};

const FirewallMethod* FindMethod(std::string_view name) {
    const auto* method =
        std::ranges::find_if(kMethods, [name](const FirewallMethod& known) { return EqualFolded(known.name, name); });
    return method == std::end(kMethods) ? nullptr : method;
}

struct System {
    SystemKind kind;
    std::string_view separators, text;
};
constexpr System kSystems[] = {
    {SystemKind::Unix, "/", "Setting Wrenmor/UNIX-specific parameters."},
    {SystemKind::Vms, "]", "Setting VAX/VMS-specific parameters."},
    {SystemKind::WindowsNt, "\\", "Setting DOS/WIN-specific parameters."},
    {SystemKind::Dos, "\\", "Setting DOS/WIN-specific parameters."},
    {SystemKind::Unknown, "/", "No system-specific parameters set."},
};
const System& SystemOf(SystemKind kind) {
    return *std::ranges::find(kSystems, kind, &System::kind);
}

SystemKind KindOf(std::string_view name) {
    const auto is = [name](std::string_view known) { return EqualFolded(name, known); };
    const auto foundAt = [name](std::string_view part) { return FindFolded(name, part); };
    if (is("WINDOWS_NT")) return SystemKind::WindowsNt;
    if (is("DOS") || is("MSDOS") || is("WIN32")) return SystemKind::Dos;
    if (foundAt("UNIX") != std::string_view::npos || foundAt("Wrenmor") == 0) return SystemKind::Unix;
    if (foundAt("VAX") != std::string_view::npos || foundAt("VMS") == 0) return SystemKind::Vms;
    return SystemKind::Unknown;
}

void TraceTarget(const FtpUrl& target, adapters::TraceLog& trace) {
    const std::pair<std::string_view, std::string> parts[] = {{"user", target.user}, {"pass", "***"},
                                                              {"host", target.host}, {"port", target.port},
                                                              {"path", target.path}, {"type", target.type}};
    for (const auto& [name, value] : parts) trace.Print(TraceLevel::Detail, "URL %s: '%s'.", name, value);
}

/// Some servers have one code for a wrong password and for too many clients.
bool TellsOfTooMany(const links::Reply& refusal) {
    constexpr std::string_view kTooMany[] = {"many", "maximum", "limit"};
    constexpr std::string_view kWrongLogins[] = {"attempt", "failures"};  // of which there were too many
    const auto says = [&](std::string_view word) { return FindFolded(refusal.Text(), word) != std::string_view::npos; };
    return refusal.code != 0 && std::ranges::any_of(kTooMany, says) && std::ranges::none_of(kWrongLogins, says);
}

}  // namespace

char FtpSession::Separator() const {
    return SystemOf(system).separators[0];
}

bool FtpSession::Open(const FtpRun& run, const FtpUrl& target) {
    const bool isImplicit = run.settings.isImplicit;
    TraceTarget(target, *run.trace);
    run.trace->Print(TraceLevel::Normal, "Using %sftp%s: protocol.",
                     !target.isSecure ? ""
                     : isImplicit     ? "implicit"
                                      : "explicit",
                     target.isSecure ? "s" : "");
    tls.reset();
    if (target.isSecure) {
        tls = std::make_unique<links::TlsContext>(run.settings.tls, *run.trace);
        if (!*tls) {
            adapters::RecordThreadError(-99, tls->Failure());
            return false;
        }
    }
    isKeptOut = isFull = false;
    if (!LogIn(run, target)) {
        constexpr int32_t kNotLoggedIn = 530;
        isFull = server && TellsOfTooMany(server->Failure());
        isKeptOut = server && (isFull || server->Failure().code != kNotLoggedIn);
        if (server) server->End(true);
        return false;
    }
    LearnSystem(run);
    return true;
}

void FtpSession::Close(bool aborts) {
    if (server) server->End(aborts);
}

bool FtpSession::Connect(const FtpRun& run, const FtpUrl& to, const std::string& socksServer) {
    const FtpSettings& settings = run.settings;
    std::string reason;
    links::Link link(
        links::Dial({.host = to.host, .port = to.port, .socksServer = socksServer, .limit = settings.limit}, *run.trace,
                    &reason),
        to.host);
    link.SetLimit(settings.limit);
    dialedHost = to.host;
    server.emplace(std::move(link), run.trace);
    server->successCodes = settings.successCodes;
    server->failureCodes = settings.failureCodes;
    if (!reason.empty()) server->ExplainFailure(reason);
    return server->IsUsable() && (!tls || !settings.isImplicit || StartTls(dialedHost));
}

bool FtpSession::StartTls(const std::string& host) {
    certifiedHost = host;
    return server->StartTls(*tls, host);
}

bool FtpSession::LogIn(const FtpRun& run, const FtpUrl& target) {
    const FtpSettings& settings = run.settings;
    const bool isExplicit = tls && !settings.isImplicit;
    const FtpUrl firewall = run.Complete(SplitFtpUrl(settings.firewall));
    const std::string_view name = std::string_view(firewall.path).substr(firewall.path.starts_with('/'));
    if (!name.empty()) run.trace->Print(TraceLevel::Normal, "Using Firewall Method '%s'...", name);
    const FirewallMethod* method = FindMethod(name);
    if (!method) {
        if (!name.empty())
            run.trace->Print(TraceLevel::Normal, "Unknown Firewall Method '%s'; using normal connect method.", name);
        return Connect(run, target, settings.socksServer) &&
               Start({true, isExplicit, target.user, target.password, settings.account}, target.host);
    }
    const std::string place = target.port == "21" ? target.host : target.host + ":" + target.port;
    const auto fill = [&](std::string_view text) {
        return FillInserts(text, {target.user, place, firewall.user, target.password, firewall.password});
    };
    return Connect(run, method->isDialed ? firewall : target, {}) &&
           Start({true, false, fill(method->user), fill(method->password), {}}, target.host) &&
           (method->command.empty() || server->Command("2", "%s", fill(method->command))) &&
           Start({method->isGreetedAgain, isExplicit, fill(method->serverUser), fill(method->serverPassword),
                  settings.account},
                 target.host);
}

bool FtpSession::Start(const Login& login, const std::string& host) {
    if (login.isGreeted && !server->Greet()) return false;
    if (login.isEncrypted) {
        constexpr std::string_view kWays[] = {"TLS-P", "SSL", "TLS"};
        const auto asks = [this](std::string_view way) { return server->Command("2", "AUTH %s", way); };
        if (std::ranges::none_of(kWays, asks) || !StartTls(host)) return false;
    }
    if (!server->Login(login.user, login.password, login.account)) return false;
    if (login.isEncrypted) {
        server->Command("2", "PBSZ 0");
        server->Command("2", "PROT P");
    }
    return server->IsUsable();
}

void FtpSession::LearnSystem(const FtpRun& run) {
    if (system == SystemKind::Unknown) {
        std::string name = run.settings.systemName;
        if (name.empty() && server->Command("2", "SYST")) name = server->Last().Text();
        if (name.empty()) return;
        system = KindOf(name.substr(0, name.find(' ')));
    }
    run.trace->Write(TraceLevel::Normal, SystemOf(system).text);
}

void FtpSession::SendSiteCommand(const std::string& parameters) {
    if (!parameters.empty() && !server->Command("2", "SITE %s", parameters)) server->Command("2", "SITE HELP");
}

bool StartSession(FtpRun& run) {
    FtpSession& session = *run.session;
    const FtpUrl target = run.Target();
    if (session.IsOpen() && !session.server->HasLeft()) {
        session.server->SetFailure({});
        if (!run.fileName.empty()) return true;
        // Somebody else opened it, in the same folder.
        session.SendSiteCommand(run.settings.siteCommand);
        run.fileName = session.NameIn(target.path, run.settings);
        return true;
    }
    if (!session.Open(run, target)) return false;
    session.SendSiteCommand(run.settings.siteCommand);
    const std::optional<std::string> name = session.EnterFolder(target.path, run.settings);
    if (!name) {
        session.Close(true);
        return false;
    }
    run.fileName = *name;
    if (run.trace->IsOpen()) session.server->Command("2", "PWD");
    return true;
}

std::optional<uint64_t> FtpSession::SizeOf(const std::string& name) {
    if (!server->Command("2", "SIZE %s", name)) return std::nullopt;
    const std::string_view text = server->Last().Text();
    const size_t start = std::min(text.find_first_not_of(' '), text.size());
    uint64_t size = 0;
    if (std::from_chars(text.data() + start, text.data() + text.size(), size).ec == std::errc()) return size;
    server->trace->Write(TraceLevel::Error, "Could not interpret SIZE response!");
    return std::nullopt;
}

std::string FtpSession::TimeOf(const std::string& name) {
    if (!server->Command("2", "MDTM %s", name)) return {};
    return std::string(server->Last().Text());
}

}  // namespace weft::ftp
