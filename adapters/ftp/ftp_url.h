// What a URL of the FTP adapter says.
//
//     ftps://anna:geheim@example.com:2121/in/orders.txt;type=A80!
//
// The part behind "//" alone will do. The type tells how data travel, and may end in "+" to append.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "adapters/links/transfer.h"

namespace weft::ftp {

struct FtpUrl {
    bool isSecure = false;  ///< the scheme is "ftps"
    std::string user, password, host, port;
    std::string path;  ///< as it is written
    std::string type;  ///< without its "+"
    bool appends = false;
};

/// What is absent is empty.
FtpUrl SplitFtpUrl(std::string_view url);

struct TransferType {
    std::string name;  ///< for the command TYPE
    links::TransferForm form;
    std::optional<std::string_view> listing;  ///< the data are what this command answers
};
TransferType ReadTransferType(const std::string& text);

/// Both lead to the same folder of the same server, with the same login.
bool LeadToSameFolder(std::string_view a, std::string_view b, char lastOfFolder);

}  // namespace weft::ftp
