/*
 * Maps the adapter's own result codes to fixed texts by their distance from kTraceNotWritten. The
 * texts must stay in the order of the PgpCode values, which run downwards without a gap.
 */
#include "adapters/pgp/pgp_codes.h"

#include <iterator>

namespace weft::pgp {

const char* TextOfCode(int code) {
    constexpr const char* kTexts[] = {"Trace_file_could_not_be_accessed",
                                      "Adapter_command_is_in_error_or_incomplete",
                                      "Invalid_encryption_algorithm_was_specified",
                                      "Invalid_signature_algorithm_was_specified",
                                      "Invalid_compression_algorithm_was_specified",
                                      "Invalid_signature_type_was_specified",
                                      "Invalid_encryption_type_was_specified",
                                      "Invalid_action_was_specified",
                                      "Filename_not_specified_or_invalid_or_file_operation_error",
                                      "Error_performing_operation_on_the_GnuPG_process",
                                      "Error_performing_operation_on_the_pipe",
                                      "Error_performing_operation_on_the_thread",
                                      "GnuPG_error",
                                      "GnuGP_executable_path_cannot_be_obtained",
                                      "Error_calculating_message_digest"};
    // For kNoFile, -1001 - (-1009) is 8, the ninth text. kDone gives -1001 and kNoData -981; both
    // are below 0 and so yield null, as does a code below kNoDigest, whose index is past the end.
    const int index = kTraceNotWritten - code;
    return index >= 0 && index < static_cast<int>(std::size(kTexts)) ? kTexts[index] : nullptr;
}

}  // namespace weft::pgp
