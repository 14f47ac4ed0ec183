#include "adapters/ftp/ftp_run.h"

#include <algorithm>
#include <charconv>

#include "adapters/links/dialogue.h"
#include "adapters/links/url_parts.h"
#include "formats/secrets.h"
#include "host/process.h"

namespace weft::ftp {
namespace {

using adapters::TraceErrorAndRecord;
using adapters::TraceLevel;

constexpr adapters::ModuleFacts kModule{"ftpadapter", "1.7.0", "FTP Adapter"};
constexpr uint32_t kNoLimit = UINT32_MAX;

std::string TextOr(const std::string& text, std::string_view otherwise) {
    return text.empty() ? std::string(otherwise) : text;
}

}  // namespace

bool FtpSettings::ReachesSameServer(const FtpSettings& other) const {
    return user == other.user && password == other.password && tls == other.tls && isImplicit == other.isImplicit &&
           account == other.account && firewall == other.firewall && socksServer == other.socksServer;
}

void RefusedFiles::Add(const std::string& name, int32_t itsCode, std::string_view itsReason) {
    if (names.empty()) code = itsCode;
    if (names.empty()) reason = itsReason;
    names.push_back(name);
}

/// Options that need a second look.
struct FtpRun::Given {
    std::string ignored, protocol, strength, quantity, timeout, success, failure, authorities, certificate, key;
    bool isImplicit = false;
    int32_t remoteCodePage = 0, localCodePage = 0;
};

FtpRun::FtpRun(adapters::CallFacts given) : RunContext(kModule, std::move(given)) {}

std::vector<adapters::OptionEntry> FtpRun::OptionTable(Given& given) {
    FtpSettings& s = settings;
    std::vector<adapters::OptionEntry> options = {
        {.name = "-user", .shortName = "-u", .help = "user id", .value = &s.user},
        {.name = "-pass", .shortName = "-p", .help = "password", .value = &s.password},
        {.name = "-acct", .shortName = "-ac", .help = "account", .value = &s.account},
        {.name = "-sys", .help = "system type of the server", .value = &s.systemName},
        {.name = "-type", .shortName = "-ty", .value = &s.type},
        {.name = "-stage",
         .shortName = "-stg",
         .help = "store under another name first",
         .given = &s.stages,
         .value = &s.stageName},
        {.name = "-append", .shortName = "-+", .given = &s.appends},
        {.name = "-pasv", .shortName = "-pv", .help = "passive data connections", .given = &s.usesPassive},
        {.name = "-epsv", .shortName = "-ev", .help = "passive data connections", .given = &s.usesPassive},
        {.name = "-port", .shortName = "-pt", .help = "active data connections", .given = &s.usesActive},
        {.name = "-eprt", .shortName = "-ep", .help = "active data connections", .given = &s.usesActive},
        {.name = "-mget", .shortName = "-mg", .help = "fetch several files", .given = &s.isMultiple},
        {.name = "-firewall",
         .shortName = "-fw",
         .help = "firewall: //user:password@host:port/method",
         .value = &s.firewall},
        {.name = "-intl", .given = &s.isInternational},
        {.name = "-ignore", .shortName = "-i", .help = "replies that are no failures", .value = &given.ignored},
        {.name = "-site", .help = "parameters of a SITE command", .value = &s.siteCommand},
        {.name = "-smime", .given = &s.isMail},
        {.name = "-url", .help = "URL of the file", .value = &s.url, .form = adapters::ValueForm::Url},
        {.name = "-cpr", .help = "code page of the server", .value = &given.remoteCodePage},
        {.name = "-cpl", .help = "code page of this system", .value = &given.localCodePage},
        {.name = "-SOCKS", .help = "URL of a SOCKS server", .value = &s.socksServer},
        {.name = "-ca", .help = "file or folder of trusted certificates", .value = &given.authorities},
        {.name = "-cert", .help = "file with the client's certificate", .value = &given.certificate},
        {.name = "-cpass", .help = "its password", .value = &s.tls.certificatePassword},
        {.name = "-pkey", .help = "file with the client's private key", .value = &given.key},
        {.name = "-kpass", .help = "its password", .value = &s.tls.keyPassword},
        {.name = "-sproto", .help = "SSLv23 or TLSv1", .value = &given.protocol},
        {.name = "-str", .help = "WEAK or STRONG encryption", .value = &given.strength},
        {.name = "-ls", .help = "order of the files: t, r, tr or rt", .value = &s.listOrder},
        {.name = "-mkd", .help = "create missing folders", .given = &s.makesFolders},
        {.name = "-implicit", .shortName = "-impl", .help = "encrypted from the start", .given = &s.isImplicit},
        {.name = "-gxs", .given = &given.isImplicit},
        {.name = "-quantity", .shortName = "-qty", .value = &given.quantity},
        {.name = "-timeout", .shortName = "-to", .value = &given.timeout},
        {.name = "-success", .shortName = "-s", .value = &given.success},
        {.name = "-fail", .shortName = "-f", .value = &given.failure},
        {.name = "-move", .help = "where fetched files go on the server", .given = &s.moves, .value = &s.moveTarget}};
    adapters::AddCommonOptions(options, *this);
    return options;
}

bool FtpRun::ReadCommand() {
    Given given;
    if (!ParseAdapterCommand(*this, OptionTable(given))) return false;
    FtpSettings& s = settings;
    s.isImplicit = s.isImplicit || given.isImplicit;
    if (wantsHelp) return true;
    s.ignored = links::CodeList(given.ignored);
    s.successCodes = links::CodeList(given.success);
    s.failureCodes = links::CodeList(given.failure);
    if (s.url.empty()) {
        TraceErrorAndRecord(*trace, -101, "No_URL_was_specified");
        return false;
    }
    if (const links::SchemeSplit split = links::SplitScheme(s.url);
        split.scheme && EqualFolded(*split.scheme, "sftp")) {
        TraceErrorAndRecord(*trace, -110, "The_FTP_adapter_speaks_ftp_and_ftps,_but_not_sftp.");
        return false;
    }
    ApplyCard();
    trace->Print(TraceLevel::Normal, "URL %s will be used.", GetMaskedUrl(s.url));

    const auto pathOf = [this](const std::string& name) {
        return name.empty() ? name : AbsolutePath(std::string_view(name), facts.mapFolder);
    };
    s.tls.authorities = pathOf(given.authorities);
    s.tls.certificate = pathOf(given.certificate);
    s.tls.key = pathOf(given.key);
    if (!ReadTlsOptions(given)) return false;

    constexpr std::string_view kOrders[] = {"", "t", "r", "tr", "rt"};
    if (std::ranges::find(kOrders, s.listOrder) == std::end(kOrders)) {
        TraceErrorAndRecord(*trace, -107, "Invalid_ls_option");
        return false;
    }
    const auto numberOf = [](const std::string& text, uint32_t otherwise) {
        std::from_chars(text.data(), text.data() + text.size(), otherwise);
        return otherwise;
    };
    s.quantity = facts.fetchUnit ? facts.fetchUnit : kNoLimit;
    if (!given.quantity.empty())
        s.quantity = LowerAscii(given.quantity[0]) == 's' ? kNoLimit : numberOf(given.quantity, 0);
    constexpr uint32_t kDefaultSeconds = 300;
    if (const uint32_t seconds = numberOf(given.timeout, kDefaultSeconds)) s.limit = std::chrono::seconds(seconds);
    return ReadMoveTarget();
}

bool FtpRun::IsOfCard() const {
    return facts.call && facts.call->dwSize == EXITPARAM_SIZE;
}

bool FtpRun::FetchesOne() const {
    if (settings.isMultiple) return false;
    return !IsOfCard() || (!facts.inBursts && facts.fetchUnit == 1);
}

bool FtpRun::Ignores(int32_t code) const {
    return std::ranges::find(settings.ignored, code) != settings.ignored.end();
}

void FtpRun::ApplyCard() {
    if (settings.isMultiple && IsOfCard())
        trace->Write(TraceLevel::Normal, "Warning! 'mget' option is obsolete; use Fetch Unit in the card options.");
    if (settings.appends)
        trace->Write(TraceLevel::Normal,
                     IsOfCard() ? "Warning! 'append' option is obsolete; select Append in the card options."
                                : "Warning! 'append' option is obsolete; add ';type=A+' or 'type=I+' to your URL.");
    if (IsOfCard() && SplitFtpUrl(settings.url).appends)
        trace->Write(TraceLevel::Normal, "Warning! ';type=+' is obsolete; select Append in the card options.");
    if (facts.successAction & OnSuccess::Append) settings.appends = true;
    if (settings.type.empty()) settings.type = "I";
}

bool FtpRun::ReadTlsOptions(const Given& given) {
    const std::optional<links::TlsProtocol> protocol = links::ReadTlsProtocol(given.protocol);
    const std::optional<links::TlsStrength> strength = links::ReadTlsStrength(given.strength);
    if (!protocol) TraceErrorAndRecord(*trace, -102, "Invalid_SSL_protocol.");
    if (protocol && !strength) TraceErrorAndRecord(*trace, -103, "Invalid_SSL_algorithm_strength.");
    if (!protocol || !strength) return false;
    settings.tls.protocol = *protocol;
    settings.tls.strength = *strength;
    return true;
}

bool FtpRun::ReadMoveTarget() {
    if (!settings.moves) return true;
    constexpr size_t kTooLong = 260;
    constexpr std::string_view kBlanks = " \t";
    std::string& target = settings.moveTarget;
    if (target.size() >= kTooLong) {
        TraceErrorAndRecord(*trace, -108, "Move_option_value_exceeds_size_limit");
        return false;
    }
    target.erase(0, target.find_first_not_of(kBlanks));
    target.resize(target.find_last_not_of(kBlanks) + 1);
    if (!target.empty()) return true;
    TraceErrorAndRecord(*trace, -109, "Move_option_value_is_missing");
    return false;
}

FtpUrl FtpRun::Complete(FtpUrl url) const {
    if (url.user.empty()) url.user = "anonymous";
    if (url.password.empty()) url.password = TextOr(UserName(), "unknown") + "@" + TextOr(ComputerName(), "unknown");
    if (url.host.empty()) url.host = "localhost";
    if (url.port.empty()) url.port = url.isSecure && settings.isImplicit ? "990" : "21";
    return url;
}

FtpUrl FtpRun::Target() const {
    FtpUrl url = SplitFtpUrl(settings.url);
    if (url.password.empty() && (url.user.empty() || settings.user.empty())) {
        if (url.user.empty()) url.user = settings.user;
        url.password = settings.password;
    }
    FtpUrl target = Complete(std::move(url));
    if (target.type.empty()) target.type = settings.type;
    if (target.type.ends_with('+')) {
        target.type.pop_back();
        target.appends = true;
    }
    target.appends = target.appends || settings.appends;
    return target;
}

}  // namespace weft::ftp
