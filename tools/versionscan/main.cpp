// versionscan: lists the version labels of the installed programs and libraries.

#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include "host/clock.h"
#include "host/files.h"
#include "host/process.h"
#include "host/product.h"
#include "tools/versionscan/scan.h"

using namespace weft;

namespace {

constexpr const char* kUsage =
    "Usage: versionscan [-d directory] [-r]\n"
    "   -d -- directory to begin checking versions\n"
    "   -r -- check subdirectories\n"
    "    or versionscan [filename]\n";

struct Fault {
    std::string text;
};

// Starts from the current folder and lets options change that. As soon as one option is given, a
// file name is not looked at; without options the first word has to be an existing file. Faults in
// the words are thrown as Fault for main to print.
ScanOptions ReadCommandLine(const std::vector<std::string>& words) {
    ScanOptions options{.folder = CurrentFolder()};
    bool hasOption = false;
    for (size_t i = 0; i < words.size(); ++i) {
        if (words[i] == "?") throw Fault{kUsage};
        if (words[i] == ":") throw Fault{"Missing argument detected\nUsage: versionscan [-d directory] [-r]\n"};
        if (words[i] == "-r") options.scansSubfolders = hasOption = true;
        if (words[i] == "-h") options.readsHeader = hasOption = true;
        if (words[i] != "-d") continue;
        hasOption = true;
        // Steps onto the folder's name, so the loop does not read it as an option afterwards.
        if (++i == words.size()) throw Fault{"The a directory needs to be placed after the command line option"};
        if (!FolderExists(words[i])) throw Fault{"The directory does not exist"};
        options.folder = words[i];
    }
    if (options.scansSubfolders && options.readsHeader)
        throw Fault{"Cannot have a combination of recursive and header file option."};
    if (hasOption || words.empty()) return options;
    if (!FileExists(words[0])) throw Fault{"The file " + words[0] + " does not exist!"};
    options.file = words[0];
    return options;
}

}  // namespace

int main(int count, char** words) {
    constexpr int kFault = -1;
    // Has to come before the scan, in which ScanFolder asks Interrupted() at each entry. A scan
    // broken off that way still prints the count so far and returns 0.
    WatchInterrupts();
    if (count == 2 && std::string_view(words[1]) == "--help") {
        std::fputs(kUsage, stdout);
        return 0;
    }
    try {
        const ScanOptions options = ReadCommandLine({words + 1, words + count});
        std::printf("\nVersion Report - Version %s\n%s\n\n\n", kProductLabel, kProductName);
        const int files = ScanVersions(options);
        std::printf("\n%d files found.  Completed on %s\n", files, CalendarText(LocalNow()).c_str());
        return 0;
    } catch (const Fault& fault) {
        std::printf("%s\n", fault.text.c_str());
        return kFault;
    }
}
