/*
 * Writes a message as a line to the console and, once CreateLogFile has opened a file, to that as
 * well.
 */
#include "tools/cmdkit/log_file.h"

#include <cstdio>

bool CLogFile::CreateLogFile(const std::string& path, bool appends) {
    file_ = weft::File(path, appends ? weft::FileMode::Append : weft::FileMode::Create);
    return file_.IsOpen();
}

void CLogFile::LogMessage(std::string_view text) {
    if (!isEnabled_) return;
    const std::string line = std::string(text) + "\n";
    std::fputs(line.c_str(), stdout);
    if (file_) file_.Write(line);
}
