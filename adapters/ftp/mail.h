// S/MIME, done by a library that is loaded when a command asks for it.
#pragma once

#include <string>
#include <string_view>

#include "formats/calls/exit_param.h"
#include "host/blocks.h"

namespace weft::ftp {

struct MailResult {
    int32_t code = 0;
    std::string text;
    Block data;
    size_t size = 0;
};

enum class MailWork { Encode, Decode };

bool HasMailLibrary(MailWork work);
/// The command names certificates and keys.
MailResult ConvertMail(MailWork work, std::string_view data, const EXITPARAM& call);

}  // namespace weft::ftp
