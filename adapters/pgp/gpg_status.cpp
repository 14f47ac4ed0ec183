#include "adapters/pgp/gpg_status.h"

#include <algorithm>

namespace weft::pgp {
namespace {

constexpr std::string_view kNoSecretKey = "[GNUPG:] NO_SECKEY";
constexpr std::string_view kExpired[] = {"[GNUPG:] SIGEXPIRED", "[GNUPG:] EXPSIG"};

/// In the order in which they count.
constexpr std::string_view kFailures[] = {"[GNUPG:] ABORT",
                                          "[GNUPG:] BADARMOR",
                                          "[GNUPG:] BADMDC",
                                          "[GNUPG:] BADSIG",
                                          "[GNUPG:] BAD_PASSPHRASE",
                                          "[GNUPG:] DECRYPTION_FAILED",
                                          "[GNUPG:] DELETE_PROBLEM",
                                          "[GNUPG:] ERRMDC",
                                          "[GNUPG:] ERRSIG",
                                          "[GNUPG:] FILE_ERROR",
                                          "[GNUPG:] KEYREVOKED",
                                          "[GNUPG:] REVKEYSIG",
                                          "[GNUPG:] MISSING_PASSPHRASE",
                                          "[GNUPG:] NODATA",
                                          "[GNUPG:] NO_PUBKEY",
                                          kNoSecretKey,
                                          kExpired[0],
                                          kExpired[1],
                                          "gpg: CRC error",
                                          "gpg: Sorry, no terminal at all requested - can't get input",
                                          "gpg: conflicting commands",
                                          "gpg: selected cipher algorithm is invalid",
                                          "gpg: selected digest algorithm is invalid",
                                          "gpg: compress algorithm must be in range 1..2",
                                          "gpg: [stdin]: encryption failed: public key not found",
                                          "gpg: [stdin]: encryption failed: unusable public key",
                                          "gpg: fatal",
                                          "gpg: Invalid option",
                                          "gpg: [stdin]: encryption failed: file create error",
                                          "gpg: signing failed: secret key not available",
                                          "gpg: [stdin]: sign+encrypt failed: secret key not available"};

template <class Work>
void EachLine(std::string_view lines, Work&& work) {
    while (!lines.empty()) {
        const size_t end = std::min(lines.find_first_of("\r\n"), lines.size());
        if (end > 0) work(lines.substr(0, end));
        lines.remove_prefix(std::min(end + 1, lines.size()));
    }
}

class Judge {
  public:
    /// The failure that the line tells of; empty when it is none here.
    std::string_view Read(std::string_view line) {
        const auto begins = [line](std::string_view text) { return line.starts_with(text); };
        const auto found = std::ranges::find_if(kFailures, begins);
        std::string_view failure = found == std::end(kFailures) ? std::string_view() : *found;
        if (failure == kNoSecretKey && recipients_ > 1 && hasKey_) failure = {};
        if (std::ranges::find(kExpired, failure) != std::end(kExpired) && isBeforeData_) failure = {};

        if (begins("[GNUPG:] ENC_TO")) ++recipients_;
        if (begins("[GNUPG:] GOOD_PASSPHRASE") || begins("[GNUPG:] DECRYPTION_KEY")) hasKey_ = true;
        if (begins("[GNUPG:] BEGIN_ENCRYPTION") || begins("[GNUPG:] BEGIN_DECRYPTION")) isBeforeData_ = false;
        return failure;
    }

  private:
    int recipients_ = 0;
    bool hasKey_ = false, isBeforeData_ = true;
};

}  // namespace

std::optional<std::string> FindFailure(std::string_view lines, const std::function<void(std::string_view)>& onLine) {
    Judge judge;
    std::string_view failure;
    EachLine(lines, [&](std::string_view line) {
        onLine(line);
        const std::string_view found = judge.Read(line);
        if (failure.empty()) failure = found;
    });
    if (failure.empty()) return std::nullopt;
    return "GnuPG error encountered: " + std::string(failure);
}

std::string LastMessage(std::string_view lines) {
    // Where gpg would ask somebody, as before it uses a key that nobody has signed, the line before says why.
    constexpr std::string_view kNobodyToAsk = "gpg: cannot open '/dev/tty'";
    std::string_view last = "gpg: ended without a message";
    EachLine(lines, [&](std::string_view line) {
        if (line.starts_with("gpg: ") && !line.starts_with(kNobodyToAsk)) last = line;
    });
    return "GnuPG error encountered: " + std::string(last);
}

}  // namespace weft::pgp
