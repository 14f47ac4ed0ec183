#include "adapters/ftp/mail.h"

#include "formats/adapter_config50.h"
#include "host/call_messages.h"
#include "host/immortal.h"
#include "host/libraries.h"
#include "host/texts.h"

namespace weft::ftp {
namespace {

OldAdapterEntry EntryOf(MailWork work) {
    static Immortal<Library> library("smimeadapter");
    return *library
               ? library->Find<int32_t(EXITPARAM*)>(work == MailWork::Encode ? "EncodeSMIMEData" : "DecodeSMIMEData")
               : nullptr;
}

}  // namespace

bool HasMailLibrary(MailWork work) {
    return EntryOf(work) != nullptr;
}

MailResult ConvertMail(MailWork work, std::string_view data, const EXITPARAM& call) {
    EXITPARAM own{.dwSize = EXITPARAM_SIZE,
                  .dwToLen = static_cast<uint32_t>(data.size()),
                  .lpszCmdLine = call.lpszCmdLine,
                  .lpDataToApp = const_cast<char*>(data.data()),
                  .lpszMapDirectory = call.dwSize == EXITPARAM_SIZE ? call.lpszMapDirectory : nullptr};
    EntryOf(work)(&own);
    return {own.nReturn, WholeMessage(own.szErrMsg), Block::Adopt(own.lpDataFromApp), own.dwFromLen};
}

}  // namespace weft::ftp
