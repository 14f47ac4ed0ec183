// Ways through the folders of a server.

#include <algorithm>

#include "adapters/ftp/ftp_session.h"
#include "adapters/links/url_parts.h"
#include "host/texts.h"

namespace weft::ftp {
namespace {

using adapters::TraceLevel;

/// A part of a URL's path as the server is to hear it.
std::string NameOf(std::string_view part, const FtpSettings& settings) {
    // The URL is cut at its separators before this, so an escaped slash such as "%2F" becomes a
    // character of the name and does not split it.
    const std::string name = links::DecodeUrl(part);
    return settings.isInternational ? ToUtf8(ToUtf16(name)) : name;
}

/// The folder of `257 "/in" is current`, where quotes of its name are doubled.
std::string QuotedName(std::string_view text) {
    std::string name;
    // Without an opening quote, find gives npos, the sum wraps to 0 and the name stays empty. Of
    // `"/a""b" is` the result is `/a"b`: a doubled quote is taken once, a single one ends the
    // name.
    for (size_t at = text.find('"') + 1; at != 0 && at < text.size(); ++at) {
        if (text[at] == '"' && text.substr(at + 1, 1) != "\"") break;
        if (text[at] == '"') ++at;
        name += text[at];
    }
    return name;
}

}  // namespace

std::string FtpSession::NameIn(const std::string& path, const FtpSettings& settings) const {
    // Folders of VMS stand in brackets, so "[in]a.txt" gives "a.txt". A path without the separator
    // is a name as a whole, as npos + 1 is 0.
    const char separator = system == SystemKind::Vms ? ']' : '/';
    return NameOf(std::string_view(path).substr(path.rfind(separator) + 1), settings);
}

// Makes the file's folder the current one and returns the file's name, or null when the folder is
// neither reached nor made. It first tries the whole folder with one command, then goes down part
// by part.
std::optional<std::string> FtpSession::EnterFolder(std::string path, const FtpSettings& settings) {
    const bool isVms = system == SystemKind::Vms;
    if (isVms && path.starts_with("/[")) path.erase(0, 1);  // the URL's, not the folder's
    const size_t end = path.rfind(isVms ? ']' : '/');
    if (end != std::string::npos) {
        // The bracket belongs to a VMS folder, while a slash is left off: "/in/a.txt" asks for
        // "/in". For "/a.txt" nothing remains, and the root is entered below.
        const std::string folder = NameOf(path.substr(0, isVms ? end + 1 : end), settings);
        if (!folder.empty() && server->Command("2", "CWD %s", folder)) return NameIn(path, settings);
    }
    std::string_view rest = path;
    // A refused CWD has left the session where it was, so a path without a leading slash still
    // counts from there.
    if (rest.starts_with('/') && !server->Command("2", "CWD /")) return std::nullopt;
    for (size_t slash; (slash = rest.find('/')) != std::string_view::npos; rest.remove_prefix(slash + 1)) {
        const std::string part = NameOf(rest.substr(0, slash), settings);
        // Empty parts, as of "//" or the leading slash, need no command; "/in/new/a.txt" enters
        // "in", then "new", and leaves "a.txt".
        if (part.empty() || server->Command("2", "CWD %s", part)) continue;
        if (!settings.makesFolders) return std::nullopt;
        // MKD only makes the folder, so it has to be entered, too, before the next part can be
        // made in it.
        if (!server->Command("2", "MKD %s", part) || !server->Command("2", "CWD %s", part)) return std::nullopt;
    }
    return NameOf(rest, settings);
}

bool FtpSession::GoBack(const std::string& folder) {
    if (server->Command("2", "CWD %s", folder)) return true;
    server->trace->Print(TraceLevel::Error, "The working directory for file retrieval, %s, could not be made present.",
                         folder);
    return false;
}

// True when the folder can be entered, false when it cannot or the server does not tell where we
// are. Null means that the way back failed; the session is closed then, as later relative names
// would mean another folder.
std::optional<bool> FtpSession::HasFolder(const std::string& name) {
    if (!server->Command("2", "PWD")) return false;
    const std::string current = QuotedName(server->Last().Text());
    if (!server->Command("2", "CWD %s", name)) return false;
    if (GoBack(current)) return true;
    Close(true);
    return std::nullopt;
}

// Makes the folder that a move leads to and comes back to the current one. True also when the
// target names no folder to be made.
bool FtpSession::MakeMoveFolder(const std::string& target) {
    adapters::TraceLog& trace = *server->trace;
    const bool isVms = system == SystemKind::Vms;
    const char separator = Separator();
    const size_t end = target.rfind(separator);
    // npos means that there is no separator at all, 0 that the only folder named is the root; the
    // text is chosen by that difference.
    if (end == std::string::npos || end == 0) {
        trace.Print(TraceLevel::Normal,
                    end ? "The MKD option will be ignored because no path separator ('%c') was found in the move "
                          "option, %s."
                        : "The MKD option will be ignored because no subdirectory path separator ('%c') was found in "
                          "the move option, %s.",
                    separator, target);
        return true;
    }
    const std::string folder = target.substr(0, isVms ? end + 1 : end);
    if (!isVms && (folder == "." || folder == "..")) {
        trace.Write(TraceLevel::Normal, "The MKD option is ignored for either the current or parent directory.");
        return true;
    }
    trace.Write(TraceLevel::Normal,
                "Let's verify whether the move directory location already exists relative to the current working "
                "directory.");
    if (!server->Command("2", "PWD")) {
        trace.Write(TraceLevel::Error, "The current working directory could not be listed.");
        return false;
    }
    const std::string current = QuotedName(server->Last().Text());
    // Entering is the test for existence, so success has to be undone before the relative names of
    // the move are used.
    if (server->Command("2", "CWD %s", folder)) {
        if (!GoBack(current)) return false;
        trace.Print(TraceLevel::Normal, "The target directory, %s, of the move operation already exists.", folder);
        return true;
    }
    // MKD does not change the working directory, so here no way back is needed.
    if (server->Command("2", "MKD %s", folder)) {
        trace.Print(TraceLevel::Normal, "The target directory, %s, of the move operation was successfully created.",
                    folder);
        return true;
    }
    trace.Print(TraceLevel::Normal,
                "The directory, %s, could not be made.  Directory creation will be attempted one subdirectory at a "
                "time.",
                folder);
    if (!MakeEachFolder(folder)) {
        // The way back is a command of its own, so the server's refusal is kept over it and then
        // put back for the caller.
        const links::Reply refusal = server->Failure();
        GoBack(current);
        server->SetFailure(refusal);
        trace.Print(TraceLevel::Error,
                    "The target directory, %s, was not found and could not be created.  Please use a valid directory "
                    "name.",
                    folder);
        return false;
    }
    if (!GoBack(current)) return false;
    trace.Print(TraceLevel::Normal, "Directory existence has been verified for location, %s.", folder);
    return true;
}

// Enters or makes one part after the other and leaves the session in the last folder reached, even
// on failure; the caller goes back.
bool FtpSession::MakeEachFolder(std::string_view path) {
    const char separator = Separator();
    if (path.starts_with(separator) && !server->Command("2", "CWD %c", separator)) return false;
    bool isNew = false;  // nothing can be below a folder that was just made
    while (!path.empty()) {
        const std::string_view part = path.substr(0, path.find(separator));
        // The last part has no separator behind it, so the step is limited to what is left.
        path.remove_prefix(std::min(part.size() + 1, path.size()));
        if (part.empty() || part == ".") continue;
        // Of "in/new/x", where only "in" exists, "new" is refused, made and entered; "x" is then
        // made without being tried.
        if (!isNew && server->Command("2", "CWD %s", part)) continue;
        // The parent is entered but not made: it ends the work when the server refuses it or when
        // it stands behind a folder made here.
        if (part == "..") return false;
        isNew = true;
        if (!server->Command("2", "MKD %s", part) || !server->Command("2", "CWD %s", part)) return false;
    }
    return true;
}

}  // namespace weft::ftp
