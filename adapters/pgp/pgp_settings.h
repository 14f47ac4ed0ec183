// What a command of the OpenPGP adapter asks for.
//
//     -ACTION ENCRYPT -R anna@example.com -FILE secret.gpg
//     -ACTION DECRYPT -PW "a pass phrase" -ENCODE
//
// Double quotes group what holds blanks or begins with a hyphen; two of them are one.
#pragma once

#include <chrono>
#include <string>

#include "adapters/common/run_context.h"
#include "adapters/pgp/pgp_codes.h"
#include "adapters/pgp/pgp_trace.h"
#include "platform/object_values.h"

namespace weft::pgp {

struct PgpSettings {
    enum class Action { None, Sign, Encrypt, SignAndEncrypt, Verify, Decrypt };
    enum class SignatureType { Normal, Detached, Clear };
    enum class EncryptionType { PublicKey, Symmetric };

    AdapterContext caller = kGetOfRule;
    adapters::CommonTrace commonTrace = adapters::CommonTrace::Own;
    std::string commonTraceFile;
    std::string mapFolder;  ///< with its last separator; relative names begin here

    Action action = Action::None;
    SignatureType signatureType = SignatureType::Normal;
    EncryptionType encryptionType = EncryptionType::PublicKey;
    std::string localUser, recipient, fileName, comment, cipher, hash, compression;
    std::string passphrase;  ///< never shown
    std::string moreArguments;
    bool usesStreams = false;  ///< -ENCODE, -DECODE: the result always goes to the output stream
    bool makesDigest = false;
    std::chrono::milliseconds patience{10000};

    bool IsInput() const { return caller == kSourceCard || caller == kListeningCard; }
    bool IsTarget() const { return caller == kTargetCard || caller == kPutOfRule; }
    /// gpg writes the file itself.
    bool WritesFile() const { return IsTarget() && !usesStreams && !fileName.empty(); }
    std::string FilePath() const;
};

/// Fills in what the command says, and opens the trace that it wants unless one is open. `fault` gets what is wrong
/// with it, for the user.
PgpCode ReadCommand(const std::string& command, PgpSettings& settings, PgpTrace& trace, std::string& fault);

}  // namespace weft::pgp
