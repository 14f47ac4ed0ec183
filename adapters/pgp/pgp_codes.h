// How work of the OpenPGP adapter ends: 0, a code of the platform, or one of these.
#pragma once

namespace weft::pgp {

enum PgpCode : int {
    kDone = 0,
    kNoData = -20,  ///< of the platform: illegal call
    kTraceNotWritten = -1001,
    kWrongCommand = -1002,
    kWrongCipher = -1003,
    kWrongSignatureAlgorithm = -1004,
    kWrongCompression = -1005,
    kWrongSignatureType = -1006,
    kWrongEncryptionType = -1007,
    kWrongAction = -1008,
    kNoFile = -1009,
    kNotStarted = -1010,
    kPipeFailed = -1011,
    kTimeExpired = -1012,
    kGpgFailed = -1013,
    kNoGpg = -1014,
    kNoDigest = -1015,
};

/// Null for any other code.
const char* TextOfCode(int code);

}  // namespace weft::pgp
