/*
 * Runs gpg once as a child process, or digests data without it, and turns the outcome into a
 * PgpCode. Run hands the work straight to RunGpg, or puts a Digest between the data and the
 * caller's sink. RunGpg depends on its order: a temporary name for the target, the arguments built
 * around that name, a turn at the agent, the child, the verdict from its status lines, and last
 * the replacement of the target. Operations in one process share the remembered answers about gpg
 * programs and the turns at the agent.
 */
#include "adapters/pgp/operation.h"

#include <map>
#include <mutex>
#include <optional>
#include <semaphore>
#include <vector>

#include "adapters/pgp/digest.h"
#include "adapters/pgp/gpg_status.h"
#include "formats/adapters.h"
#include "formats/sealed_values.h"
#include "host/files.h"
#include "host/immortal.h"
#include "host/paths.h"
#include "host/settings.h"

namespace weft::pgp {
namespace {

using Action = PgpSettings::Action;

std::string GpgProgram() {
    return GetSetting("Software/GNU/GnuPG", "gpgProgram").value_or("gpg");
}

/// Version 1 reads a passphrase as it is, and refuses the options by which later ones do. Asked once a program.
bool AsksAgent(const std::string& program) {
    constexpr std::chrono::seconds kPatience(10);
    static Immortal<std::mutex> lock;
    static Immortal<std::map<std::string, bool>> known;
    // Held while the child runs, too: operations that start together ask a program once, and the
    // others wait for the answer.
    const std::lock_guard guard(*lock);
    if (const auto found = known->find(program); found != known->end()) return found->second;
    std::string version;
    ChildProcess gpg({program, "--version"}, {.output = AppendTo(version), .ownSession = true});
    // Without an exit code in time, the later behaviour is assumed but not remembered, so the next
    // operation asks again.
    if (!gpg.Wait({.time = kPatience})) return true;
    // Output that contains "(GnuPG) 1." gives false; output without it, even empty output, gives
    // true.
    const bool asks = version.find("(GnuPG) 1.") == std::string::npos;
    known->emplace(program, asks);
    return asks;
}

/// gpg's agent opens one secret key after the other: where many files arrive together, the last ones would seem to
/// stall. A few at once keep it busy, and let large data go side by side.
class TurnAtAgent {
  public:
    explicit TurnAtAgent(bool isNeeded) : isTaken_(isNeeded) {
        // Blocks while four others hold a turn. A fifth operation goes on once one of those is
        // destroyed.
        if (isTaken_) free_.acquire();
    }
    ~TurnAtAgent() {
        if (isTaken_) free_.release();
    }

  private:
    static constexpr int kAtOnce = 4;
    static inline std::counting_semaphore<kAtOnce> free_{kAtOnce};
    bool isTaken_;
};

/// A file that gpg writes in place of its target, which stays as it was until all went well.
class NewTarget {
  public:
    // An empty target means that gpg writes to its standard output; the path then stays empty, and
    // Keep and the destructor have nothing to do.
    explicit NewTarget(const std::string& target) : target_(target) {
        if (target.empty()) return;
        // A name that is free, and gpg makes the file as it makes any other.
        path_ = File::CreateUnique(std::string(SplitPath(std::string_view(target)).folder), "weft-", ".tmp").Path();
        RemoveExactly(path_);
    }
    ~NewTarget() {
        // Clears away what a failed or timed-out gpg left behind. After a successful Keep the path
        // is empty, so the new target is not touched.
        if (!path_.empty()) RemoveExactly(path_);
    }
    const std::string& Path() const { return path_; }
    bool Keep() {
        if (path_.empty()) return true;
        // ReplaceFile returns an error, hence the negation. If it fails, the path stays set and
        // the destructor removes the temporary file.
        const bool isThere = !ReplaceFile(target_, path_);
        if (isThere) path_.clear();
        return isThere;
    }

  private:
    std::string target_, path_;
};

}  // namespace

// Settles three things that must agree: the --command-fd argument, the passphrase text given to
// the child, and the turn at the agent. Verifying and public-key encryption need none of them.
bool Operation::SendsPassphrase() const {
    const bool isSymmetric = settings.encryptionType == PgpSettings::EncryptionType::Symmetric;
    return settings.action == Action::Sign || settings.action == Action::SignAndEncrypt ||
           settings.action == Action::Decrypt || (settings.action == Action::Encrypt && isSymmetric);
}

std::vector<std::string> Operation::Arguments(const std::string& program, const std::string& target) const {
    std::vector<std::string> words = {program, "--status-fd", "2"};
    const auto add = [&words](std::initializer_list<std::string> more) { words.insert(words.end(), more); };
    const auto addValue = [&](const char* option, const std::string& value) {
        if (!value.empty()) add({option, value});
    };
    if (SendsPassphrase()) add({"--command-fd", "3"});
    // Keys are those of this machine: none is asked for in the network.
    add({"--no-auto-key-locate"});
    if (AsksAgent(program)) add({"--pinentry-mode", "loopback", "--no-symkey-cache"});
    add({"--yes", "--comment", settings.comment, "--no-version"});
    addValue("--local-user", settings.localUser);
    addValue("-r", settings.recipient);
    addValue("--cipher-algo", settings.cipher);
    addValue("--digest-algo", settings.hash);
    addValue("--compress-algo", settings.compression);
    if (settings.fileName.empty()) add({"--no-tty"});
    add({"--output", target.empty() ? "-" : target});
    // The extra arguments are still sealed here. Opening them after the split keeps an opened
    // value that holds blanks in one argument.
    for (const std::string& word : CommandWords(settings.moreArguments)) words.push_back(Opened(word));

    constexpr const char* kSignatures[] = {"--sign", "--detach-sign", "--clearsign"};
    const bool isSymmetric = settings.encryptionType == PgpSettings::EncryptionType::Symmetric;
    // The enum's value is the index, so the array must keep the order of SignatureType: Clear is 2
    // and picks --clearsign.
    if (settings.action == Action::Sign) add({kSignatures[static_cast<int>(settings.signatureType)]});
    if (settings.action == Action::Encrypt) add({isSymmetric ? "--symmetric" : "--encrypt"});
    if (settings.action == Action::SignAndEncrypt) add({"--sign", "--encrypt"});
    if (settings.action == Action::Verify) add({"--verify"});
    if (settings.action == Action::Decrypt) add({"--decrypt"});
    if (input) {
        add({"--"});
    } else {
        add({settings.FilePath()});
    }
    return words;
}

PgpCode Operation::RunGpg(const ChildSink& sink) {
    const std::string program = GpgProgram();
    NewTarget target(settings.WritesFile() ? settings.FilePath() : std::string());
    const std::vector<std::string> words = Arguments(program, target.Path());
    std::string shown, status;
    for (const std::string& word : words) shown += word + " ";
    trace.Line("GnuPG command line: %s", GetAdptMaskedCmd(shown));

    ChildOptions options{.folder = settings.mapFolder, .input = input, .output = sink, .ownSession = true};
    // Because of "--status-fd 2", status lines and gpg's own messages arrive in this one text,
    // which FindFailure and LastMessage both read.
    options.error = AppendTo(status);
    if (SendsPassphrase()) options.commands = ChildText(settings.passphrase + "\n");
    // Taken before the child starts, so that waiting for a turn does not use up the patience, and
    // held until this method returns.
    const TurnAtAgent turn(SendsPassphrase());
    ChildProcess gpg(words, std::move(options));
    if (!gpg) {
        trace.Error("GnuPG process could not be created: %s", gpg.Error().message());
        return gpg.Error() == std::errc::no_such_file_or_directory ? kNoGpg : kNotStarted;
    }
    const std::optional<int> exit = gpg.Wait({.silence = settings.patience});
    if (!exit && gpg.Error() == std::errc::timed_out) {
        trace.Error("Thread wait time expired");
        gpg.End();
        return kTimeExpired;
    }
    constexpr int kWarned = 1;  // what gpg only warns of is judged by its status lines
    // Called whatever the exit code is, since it also copies gpg's lines to the trace.
    const std::optional<std::string> failure =
        FindFailure(status, [this](std::string_view line) { trace.Line("%s", line); });
    // A failure line counts even when gpg exits with 0. Without one, 0 and 1 pass, while 2 or a
    // missing exit code fails.
    if (failure || exit.value_or(kWarned + 1) > kWarned) {
        message = failure ? *failure : LastMessage(status);
        return kGpgFailed;
    }
    return target.Keep() ? kDone : kNoFile;
}

PgpCode Operation::Run() {
    if (!settings.makesDigest) return RunGpg(output);
    Digest digest(settings.hash);
    bool isEmpty = true;
    const ChildSink sink = [&](std::string_view piece) {
        isEmpty = isEmpty && piece.empty();
        digest.Add(piece);
    };
    if (settings.action != Action::None) {
        // The caller's output has received nothing at this point, as the digest is handed over
        // only at the end.
        if (const PgpCode code = RunGpg(sink)) return code;
    } else if (input) {
        for (std::string_view piece = input(); !piece.empty(); piece = input()) sink(piece);
    } else {
        File file(settings.FilePath(), FileMode::Read);
        if (!file) {
            trace.Error("Failed to open input file %s", settings.FilePath());
            return kNoFile;
        }
        std::vector<char> piece(1 << 16);
        while (const size_t got = file.Read(piece.data(), piece.size())) sink({piece.data(), got});
        if (file.Error()) {
            trace.Error("Failed to read data from the input file %s", settings.FilePath());
            return kNoFile;
        }
    }
    // Applies only when no gpg ran: a decryption that yields no bytes still gets the digest of
    // empty data.
    if (isEmpty && settings.action == Action::None) return kNoData;
    const std::string bytes = digest.End();
    if (bytes.empty()) return kNoDigest;
    if (output) output(bytes);
    return kDone;
}

}  // namespace weft::pgp
