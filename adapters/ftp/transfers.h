// The work of one call: files that come from the server, and data that go there.
#pragma once

#include <string>

#include "adapters/ftp/ftp_run.h"

namespace weft::ftp {

/// Connects, unless the session is open already, and finds the file's name.
bool StartSession(FtpRun& run);

/// One attempt. Files that have come are in the run's output; another attempt goes on behind them. The last one passes
/// over files that the server refuses.
bool FetchFiles(FtpRun& run, bool isLastAttempt);
/// All names in the URL's folder, a line each; those of folders end with "/".
bool ListFolder(FtpRun& run);
/// Moves or deletes what was fetched. `left` are files that stay, `gone` counts the others. False when a file cannot be
/// moved, or the connection is lost.
bool SettleFiles(FtpRun& run, RefusedFiles& left, size_t& gone);

/// One attempt to send the run's data.
bool StoreData(FtpRun& run);

}  // namespace weft::ftp
