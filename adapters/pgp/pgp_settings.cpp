/*
 * Turns the text of an adapter command into PgpSettings. SplitCommand cuts it into words, Reader
 * looks these up in tables of flags, trace options and options with values, and CheckWhole then
 * tests what depends on several options together. The first fault ends the reading and leaves the
 * settings partly filled, so they are of use only when the code is kDone. Along the way Reader
 * builds an echo for the trace in which the passphrase is replaced by asterisks.
 */
#include "adapters/pgp/pgp_settings.h"

#include <charconv>
#include <optional>
#include <span>
#include <vector>

#include "formats/adapters.h"
#include "formats/sealed_values.h"
#include "host/paths.h"
#include "host/process.h"

namespace weft::pgp {
namespace {

using Action = PgpSettings::Action;

struct Word {
    std::string text;
    bool isOption = false;  ///< begins with a hyphen outside quotes
};

// Only blanks outside quotes separate words, and a run of them makes no empty word. From -PW "a b"
// come the option -PW and the value a b. A quote that is not closed reaches to the end of the
// command.
std::vector<Word> SplitCommand(std::string_view command) {
    std::vector<Word> words;
    bool isQuoted = false, isInWord = false;
    for (size_t i = 0; i < command.size(); ++i) {
        const char c = command[i];
        if (c == ' ' && !isQuoted) {
            isInWord = false;
            continue;
        }
        // Tested before a quote is taken as a group's begin or end: a""b gives a"b, and the second
        // quote is skipped below.
        const bool isTwice = c == '"' && i + 1 < command.size() && command[i + 1] == '"';
        // The word's first character decides. In "-x" that is the quote, so the word is a value
        // although its text begins with a hyphen.
        if (!isInWord) words.push_back({{}, c == '-' && !isQuoted});
        isInWord = true;
        if (c == '"' && !isTwice) {
            isQuoted = !isQuoted;
            continue;
        }
        if (isQuoted) i += SecondOfSealedQuotes(command.substr(i), '"');
        words.back().text += c;
        if (isTwice) ++i;
    }
    return words;
}

/// A word that stands for a value.
struct Choice {
    std::string_view word;
    // Stays 0 where the word itself is stored, as for ciphers, hashes and compressions.
    int value = 0;
};

// VERIFYANDDECRYPT shares Decrypt, because gpg checks a signature that it finds while decrypting.
constexpr Choice kActions[] = {{"SIGN", static_cast<int>(Action::Sign)},
                               {"ENCRYPT", static_cast<int>(Action::Encrypt)},
                               {"SIGNANDENCRYPT", static_cast<int>(Action::SignAndEncrypt)},
                               {"VERIFY", static_cast<int>(Action::Verify)},
                               {"DECRYPT", static_cast<int>(Action::Decrypt)},
                               {"VERIFYANDDECRYPT", static_cast<int>(Action::Decrypt)}};
constexpr Choice kSignatureTypes[] = {{"NORMAL", static_cast<int>(PgpSettings::SignatureType::Normal)},
                                      {"CLEAR", static_cast<int>(PgpSettings::SignatureType::Clear)},
                                      {"DETACHED", static_cast<int>(PgpSettings::SignatureType::Detached)}};
constexpr Choice kEncryptionTypes[] = {{"PUBLICKEY", static_cast<int>(PgpSettings::EncryptionType::PublicKey)},
                                       {"SYMMETRIC", static_cast<int>(PgpSettings::EncryptionType::Symmetric)}};
constexpr Choice kCiphers[] = {{"3DES"},        {"CAST5"},       {"BLOWFISH"}, {"RIJNDAEL"},
                               {"RIJNDAEL192"}, {"RIJNDAEL256"}, {"TWOFISH"}};
constexpr Choice kHashes[] = {{"SHA1"}, {"MD5"}, {"RIPEMD160"}};
constexpr Choice kCompressions[] = {{"1"}, {"2"}};

// The cast is unchecked. It holds because the choices for an option are made from the same enum as
// the field they set.
template <class Enum>
void SetEnum(Enum& field, int value) {
    field = Enum(value);
}

/// An option with a value: a text, one of several words, or a number above 0.
struct ValueOption {
    // With `choices`, the value must be one of them. Then `choose` stores its number, or `text`
    // stores the word as it was written. `fault` is the code for a word that is not among them.
    std::string_view name;
    std::string PgpSettings::*text = nullptr;
    std::span<const Choice> choices = {};
    PgpCode fault = kWrongCommand;
    void (*choose)(PgpSettings&, int value) = nullptr;
    void (*setNumber)(PgpSettings&, int value) = nullptr;
};

constexpr std::string_view kPassphrase = "-PW", kMoreArguments = "-ADDCMD";

// Names are compared as a whole, so -T, -TO and -TE do not get in each other's way and the order
// of rows does not matter.
const ValueOption kValueOptions[] = {
    {.name = "-ACTION",
     .choices = kActions,
     .fault = kWrongAction,
     .choose = [](PgpSettings& s, int value) { SetEnum(s.action, value); }},
    {.name = "-SIGTYPE",
     .choices = kSignatureTypes,
     .fault = kWrongSignatureType,
     .choose = [](PgpSettings& s, int value) { SetEnum(s.signatureType, value); }},
    {.name = "-ENCTYPE",
     .choices = kEncryptionTypes,
     .fault = kWrongEncryptionType,
     .choose = [](PgpSettings& s, int value) { SetEnum(s.encryptionType, value); }},
    {.name = "-ENCALG", .text = &PgpSettings::cipher, .choices = kCiphers, .fault = kWrongCipher},
    {.name = "-SIGALG", .text = &PgpSettings::hash, .choices = kHashes, .fault = kWrongSignatureAlgorithm},
    {.name = "-COMALG", .text = &PgpSettings::compression, .choices = kCompressions, .fault = kWrongCompression},
    {.name = "-R", .text = &PgpSettings::recipient},
    {.name = "-U", .text = &PgpSettings::localUser},
    {.name = kPassphrase, .text = &PgpSettings::passphrase},
    {.name = "-FILE", .text = &PgpSettings::fileName},
    {.name = "-COMMENT", .text = &PgpSettings::comment},
    {.name = kMoreArguments, .text = &PgpSettings::moreArguments},
    {.name = "-TO", .setNumber = [](PgpSettings& s, int value) { s.patience = std::chrono::milliseconds(value); }},
    // The size of one read from a pipe, which nothing depends on any more.
    {.name = "-BS", .setNumber = [](PgpSettings&, int) {}},
};

struct Flag {
    std::string_view name;
    bool PgpSettings::*field;
};
constexpr Flag kFlags[] = {{"-ENCODE", &PgpSettings::usesStreams},
                           {"-DECODE", &PgpSettings::usesStreams},
                           {"-DIGEST", &PgpSettings::makesDigest}};

struct TraceOption {
    std::string_view name;
    bool appends, errorsOnly;
};
// The plus sign keeps what the trace file holds; without it the file is replaced.
constexpr TraceOption kTraceOptions[] = {{"-T", false, false}, {"-TALL", false, false},    {"-TRACE", false, false},
                                         {"-T+", true, false}, {"-TRACE+", true, false},   {"-TRACEERR", false, true},
                                         {"-TE", false, true}, {"-TRACEERR+", true, true}, {"-TE+", true, true}};

// The pointer leads into the table itself, which must outlive it. Null means that no row has the
// name; the cast gives both returns the same type.
template <class Table>
auto* Find(const Table& table, std::string_view name) {
    for (const auto& row : table)
        if (EqualFolded(row.name, name)) return &row;
    return static_cast<decltype(&table[0])>(nullptr);
}

// Keeps references to the caller's settings and trace, and its own copy of the words. An object
// reads one command, as the position, the echo and the fault are not reset.
class Reader {
  public:
    Reader(const std::string& command, PgpSettings& settings, PgpTrace& trace)
        : words_(SplitCommand(command)), settings_(settings), trace_(trace) {}

    PgpCode Read() {
        while (next_ < words_.size())
            if (const PgpCode fault = ReadOption()) return fault;
        // Options may come in any order, so what one requires of another can be tested only after
        // the last word.
        return CheckWhole();
    }

    /// All that was read, without secrets.
    const std::string& Echo() const { return echo_; }
    const std::string& Fault() const { return fault_; }

  private:
    // Records the fault for the user and in the trace, and hands the code back so that a caller
    // can return it at once.
    template <class... Values>
    PgpCode Refuse(PgpCode code, std::string_view text, const Values&... values) {
        fault_ = FormatTemplate(text, values...);
        trace_.Error("%s", fault_);
        return code;
    }

    PgpCode ReadOption() {
        const Word& word = words_[next_++];
        if (IsEmptyValue(word.text)) return kDone;
        if (word.isOption) {
            if (const Flag* flag = Find(kFlags, word.text)) {
                settings_.*flag->field = true;
                Show(word.text);
                return kDone;
            }
            if (const TraceOption* trace = Find(kTraceOptions, word.text)) return OpenTrace(*trace);
            if (const ValueOption* option = Find(kValueOptions, word.text)) return ReadValue(*option);
        }
        // It may be a passphrase without its blank, or what follows one may be its rest, without quotes.
        const bool isSecret = hadPassphrase_ || EqualFolded(word.text.substr(0, kPassphrase.size()), kPassphrase);
        constexpr std::string_view kHint =
            ". It stands behind the password, which needs double quotes when it has blanks";
        return Refuse(kWrongCommand, "Unknown adapter command: %s has been detected%s",
                      isSecret ? "***" : Opened(word.text), isSecret ? kHint : std::string_view());
    }

    PgpCode ReadValue(const ValueOption& option) {
        // A value that begins with a hyphen needs quotes: -U -R anna is refused because -U has no
        // value.
        if (next_ == words_.size() || words_[next_].isOption)
            return Refuse(kWrongCommand, "%s has no value", option.name);
        const std::string& word = words_[next_++].text;
        // Extra arguments stay sealed until Operation::Arguments has split them; other values are
        // opened here.
        const std::string value = option.name == kMoreArguments ? word : Opened(word);
        hadPassphrase_ = hadPassphrase_ || option.name == kPassphrase;
        Show(option.name);
        if (option.name == kPassphrase) {
            Show("***");
        } else {
            // The quotes mark a value that begins with a hyphen, which would look like an option
            // in the echo.
            Show(option.name == kMoreArguments ? GetAdptMaskedCmd(value) : value, value.starts_with('-'));
        }
        if (!option.choices.empty()) {
            const Choice* chosen = nullptr;
            for (const Choice& choice : option.choices)
                if (EqualFolded(choice.word, value)) chosen = &choice;
            if (!chosen) return Refuse(option.fault, "%s %s", option.name, value);
            if (option.choose) option.choose(settings_, chosen->value);
        }
        if (option.setNumber) {
            int number = 0;
            // The number stays 0 when the text has no leading digits or is too large for an int,
            // so both are refused below. Of 5x the 5 is taken, and the rest is ignored.
            std::from_chars(value.data(), value.data() + value.size(), number);
            if (number <= 0) return Refuse(kWrongCommand, "%s needs a number above 0", option.name);
            option.setNumber(settings_, number);
        }
        // Stored as written, so sha1 stays in small letters and later comparisons must ignore
        // case. When an option is repeated, the last value holds.
        if (option.text) settings_.*option.text = value;
        return kDone;
    }

    PgpCode OpenTrace(const TraceOption& option) {
        Show(option.name);
        std::string path = "pgpadapter.qtr";
        // The file name is optional. It must be consumed even if no trace gets opened, or
        // ReadOption would refuse it as an unknown word.
        if (next_ < words_.size() && !words_[next_].isOption) {
            path = Opened(words_[next_++].text);
            Show(path, path.starts_with('-'));
        }
        // A trace that is open already stays in use, so of several trace options in a command the
        // first to open one wins.
        if (trace_.IsOpen() || settings_.commonTrace != adapters::CommonTrace::Own) return kDone;
        path = AbsolutePath(std::string_view(path), settings_.mapFolder);
        return trace_.Open(path, option.appends, option.errorsOnly) ? kDone : kTraceNotWritten;
    }

    PgpCode CheckWhole() {
        const Action action = settings_.action;
        const bool encrypts = action == Action::Encrypt || action == Action::SignAndEncrypt;
        const bool signs = action == Action::Sign || action == Action::SignAndEncrypt;
        // Calls that are neither for a card nor for a rule's put work on streams and need no file
        // name.
        const bool needsFile = settings_.IsInput() || settings_.IsTarget();
        if (encrypts && settings_.recipient.empty()) return Refuse(kWrongCommand, "Recipient must be provided (-R)");
        if (needsFile && !settings_.usesStreams && settings_.fileName.empty())
            return Refuse(kNoFile, "File name must be provided (-FILE)");
        if (signs && settings_.passphrase.empty()) return Refuse(kWrongCommand, "Password must be provided (-PW)");
        if (!settings_.makesDigest) return kDone;

        if (settings_.hash.empty()) {
            settings_.hash = "MD5";
            trace_.Line("MD5 hashing algorithm will be used");
        }
        // Narrower than -SIGALG: RIPEMD160 is accepted there but cannot be used for a digest.
        if (!EqualFolded(settings_.hash, "MD5") && !EqualFolded(settings_.hash, "SHA1"))
            return Refuse(kNoDigest, "Hashing algorithm %s is not supported by -DIGEST adapter command",
                          settings_.hash);
        // A digest is taken of the data as they are, or of what gpg returns from verifying or
        // decrypting.
        if (action != Action::None && action != Action::Verify && action != Action::Decrypt)
            return Refuse(kNoDigest, "Incompatible -ACTION value for -DIGEST");
        return kDone;
    }

    void Show(std::string_view word, bool quotes = false) {
        const std::string_view quote = quotes ? "\"" : "";
        echo_.append(quote).append(word).append(quote).append(" ");
    }

    std::vector<Word> words_;
    // The next word to read. ReadOption moves it on before anything else, so the loop in Read
    // comes to an end.
    size_t next_ = 0;
    PgpSettings& settings_;
    PgpTrace& trace_;
    std::string echo_, fault_;
    bool hadPassphrase_ = false;
};

}  // namespace

std::string PgpSettings::FilePath() const {
    // A relative name begins at the map's folder or, without one, at the current folder of the
    // process.
    return AbsolutePath(std::string_view(fileName), mapFolder.empty() ? CurrentFolder() : mapFolder);
}

PgpCode ReadCommand(const std::string& command, PgpSettings& settings, PgpTrace& trace, std::string& fault) {
    // The shared trace is opened before the first word is read, so that faults in the command
    // reach it, and it is appended to.
    if (settings.commonTrace == adapters::CommonTrace::Shared && !trace.IsOpen() &&
        !trace.Open(settings.commonTraceFile, true, false))
        return kTraceNotWritten;
    Reader reader(command, settings, trace);
    const PgpCode code = reader.Read();
    if (code) trace.Error("Error occured in the function - %s", "ReadCommand");
    // Written after a fault as well; the echo then ends near the word where reading stopped.
    trace.Line("Validated adapter command line: %s", reader.Echo());
    fault = reader.Fault();
    return code;
}

}  // namespace weft::pgp
