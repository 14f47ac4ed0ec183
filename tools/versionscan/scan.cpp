/*
 * Finds version labels by searching the bytes of files for the start of a known label and printing
 * what follows it. ScanVersions chooses between one file and a folder, which ScanFolder walks
 * through, into subfolders if asked. Both ways end in Report, and the count of reported files goes
 * back to the caller.
 */
#include "tools/versionscan/scan.h"

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <optional>

#include "host/clock.h"
#include "host/files.h"
#include "host/process.h"
#include "host/product.h"
#include "host/texts.h"

namespace weft {
namespace {

constexpr const char* kVersionHeader = "quilver.h";

/// Programs without an ending, too.
bool IsProgramFile(const std::string& path) {
    // The literal is in two parts because E is a hex digit: in one piece the escape would run on
    // into it.
    constexpr std::string_view kEndings[] = {".exe", ".dll", ".so"}, kElf =
                                                                         "\x7F"
                                                                         "ELF";
    const std::string_view extension = SplitPath(std::string_view(path)).extension;
    if (std::ranges::any_of(kEndings, [&](std::string_view ending) { return EqualFolded(extension, ending); }))
        return true;
    // Zeroed, so that the places a shorter file leaves unfilled cannot match.
    char start[kElf.size()] = {};
    File(path, FileMode::Read).ReadAt(0, start, sizeof start);
    return std::string_view(start, sizeof start) == kElf;
}

void Report(const std::string& path, const FileInfo& info, bool isText) {
    std::printf("%s\n--> %s <-- %s - %llu bytes\n\n", path.c_str(), FindVersionLabel(path, isText).c_str(),
                CalendarText(LocalTime(info.modified)).c_str(), static_cast<unsigned long long>(info.size));
}

int ScanFolder(const std::string& folder, bool scansSubfolders) {
    int count = 0;
    // A folder that cannot be listed counts as empty, and the scan goes on with the others.
    for (const std::string& name : ListFolder(folder).value_or(std::vector<std::string>())) {
        if (Interrupted()) break;
        if (name.starts_with('.')) continue;
        const std::string path = JoinPath(folder, name);
        std::optional<FileInfo> info = GetFileInfo(path);
        if (!info && IsLink(path)) info.emplace();  // a program that is missing is told, too
        if (!info || info->isDevice) continue;
        if (info->isFolder) {
            // Links to folders are not followed; one that leads back up would make the recursion
            // go round.
            if (scansSubfolders && !IsLink(path)) count += ScanFolder(path, scansSubfolders);
        } else if (IsProgramFile(path)) {
            Report(path, *info, false);
            ++count;
        }
    }
    return count;
}

}  // namespace

std::string FindVersionLabel(const std::string& path, bool isText) {
    // Only the beginning of the label is looked for, so that this program does not find what it looks for in itself.
    const std::string_view key = std::string_view(kVersionLabel).substr(0, kVersionLabelKey);
    const std::optional<std::string> content = ReadTextFile(path);
    const size_t found = content ? content->find(key) : std::string::npos;
    if (found == std::string::npos) return "Unknown version";
    const size_t start = found + key.size();
    // The label ends at the closing quote in a header and at the zero byte in a program. If there
    // is no such end, it runs to the end of the content.
    const size_t end = std::min(content->find(isText ? '"' : '\0', start), content->size());
    return content->substr(start, end - start);
}

// A file that is named is reported whatever its kind, as IsProgramFile is asked in folders alone.
// If it is missing or is a folder, the count is 0.
int ScanVersions(const ScanOptions& options) {
    const std::string path = options.readsHeader ? JoinPath(options.folder, kVersionHeader) : options.file;
    if (path.empty()) return ScanFolder(options.folder, options.scansSubfolders);
    const std::optional<FileInfo> info = GetFileInfo(path);
    if (!info || info->isFolder) return 0;
    Report(path, *info, options.readsHeader);
    return 1;
}

}  // namespace weft
