// The log of a console tool: what it tells goes to the console, and to a file when the user wants one.
#pragma once

#include <string>
#include <string_view>

#include "host/files.h"

class CLogFile {
  public:
    /// False when the file cannot be written.
    bool CreateLogFile(const std::string& path, bool appends);
    /// A line, unless logging is turned off.
    void LogMessage(std::string_view text);
    void EnableLogging(bool on) { isEnabled_ = on; }

  private:
    weft::File file_;
    bool isEnabled_ = true;
};
