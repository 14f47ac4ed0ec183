// Finds the version label that every program and library of the system carries among its bytes.
#pragma once

#include <string>

namespace weft {

struct ScanOptions {
    std::string folder;
    std::string file;  ///< only this one
    bool scansSubfolders = false;
    bool readsHeader = false;  ///< the label as the folder's version header has it
};

/// Prints each file with its label, time and size. The number of files.
int ScanVersions(const ScanOptions& options);

/// "Unknown version" when the file has none, or cannot be read. A label in a text ends at the next double quote.
std::string FindVersionLabel(const std::string& path, bool isText = false);

}  // namespace weft
