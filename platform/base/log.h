// The platform API's own log: which objects come and go, and what the XML library has to say.
//
// The variable VRXPI_LOG, else QUILPI_LOG, names the file. It is started anew when the library is loaded; without it
// nothing is written.
#pragma once

#include <string>
#include <string_view>

#include "host/texts.h"

namespace weft::platform {

bool IsLogOpen();
void WriteLog(std::string_view line);
/// Before each line of this log and of trace files: process and thread.
std::string LinePrefix();

template <class... Values>
void LogLine(std::string_view text, const Values&... values) {
    if (IsLogOpen()) WriteLog(FormatTemplate(text, values...));
}

}  // namespace weft::platform
