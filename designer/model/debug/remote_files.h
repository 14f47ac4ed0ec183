// Folders of an FTP server, for who chooses a file there.
#pragma once

#include <QStringList>

#include "designer/model/base/outcome.h"

namespace weft::designer {

struct FtpLogin {
    QString host, user, password;
};

/// Names of folders end with "/". `folder` begins with "/". Waits for the server, so it is called on a thread of its
/// own.
Outcome ListRemoteFolder(const FtpLogin&, const QString& folder, QStringList* names);

}  // namespace weft::designer
