// The exported entries: command lines, reading the script, and what follows a run.

#include <chrono>
#include <new>
#include <optional>

#include "design/treesmith/maker/maker.h"
#include "host/files.h"
#include "host/notices.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/texts.h"
#include "host/typed_text.h"

using namespace weft;
using namespace weft::treesmith;

namespace {

// One flag for the whole process. Run clears it at its start, so a request counts only when it
// comes during or after that run, and Replace still reads it once the run is over.
std::atomic<bool> cancelled = false;

struct CommandLine {
    std::string script;  ///< empty: none was named
    bool analyzes = false;
};

/// Takes the path off the line. In quotes, a doubled one stands for itself.
std::string TakePath(std::string_view& line) {
    std::string path;
    // A line that begins with an option names no script, and the option stays for the caller.
    if (line.empty() || line.front() == '-') return path;
    const char quote = line.front();
    if (quote != '\'' && quote != '"') {
        path = line.substr(0, line.find_first_of(" \t\r\n"));
        line.remove_prefix(path.size());
        return path;
    }
    line.remove_prefix(1);
    while (!line.empty()) {
        const char c = line.front();
        line.remove_prefix(1);
        if (c == quote) {
            // A single quote mark ends the path, two in a row give one: 'it''s.qts' -a yields
            // it's.qts and leaves the option in the line. Without a closing mark the path takes
            // the rest of the line.
            if (!line.starts_with(quote)) break;
            line.remove_prefix(1);
        }
        path += c;
    }
    return path;
}

CommandLine ReadCommandLine(std::string_view line) {
    line = Trim(line);
    CommandLine result;
    result.script = TakePath(line);
    if (!result.script.empty() && result.script.find('.') == std::string::npos) result.script += ".qts";
    // Searched only in what TakePath left, so a script called my-app.qts does not switch the
    // analysis on.
    result.analyzes = FindFolded(line, "-a") != line.npos;
    return result;
}

std::optional<std::string> ReadScript(const std::string& path, MessageLog& log) {
    constexpr std::string_view kStart = "<PI>";
    if (path.empty()) {
        log.ReportUnread(MessageText("NoScript"));
        return std::nullopt;
    }
    std::optional<std::string> text = ReadTypedText(path);
    if (!text) {
        log.ReportUnread(FormatTemplate(MessageText("CouldNotRead"), path));
        return text;
    }
    if (text->starts_with(kStart)) return text;
    // The XML form of a script, which nothing here can read.
    log.ReportForeignScript();
    return std::nullopt;
}

/// Gives all types that stand for XML the document type definition or schema of the type XSD:Doc.
void PropagateMetadata(const std::string& path, MessageLog& log) {
    constexpr uint16_t kLocationSize = 2048;
    const TypeTreeHandle tree = OpenTypeDB(path.c_str(), kTreeReadWrite);
    if (tree == 0) return log.Report(kTreeNotOpened);
    StructTypeInfo document{};
    const uint16_t source = GetTypeHandle(tree, "XSD:Doc");
    if (source != 0 && GetTypeInfo(tree, source, &document)) {
        // One byte more than the call is told of, and filled with zeros, so that c_str() below
        // ends even behind a text of the full 2048 bytes.
        std::string location(kLocationSize + size_t{1}, '\0');
        GetTypeString(tree, source, kStringLocation, location.data(), kLocationSize);
        // The test for 0 ends the loop when the 16-bit counter wraps: behind 65535 comes 0, which
        // would still be within the highest handle.
        for (uint16_t type = 2; type != 0 && type <= GetMaxHType(tree); ++type) {
            StructTypeInfo info{};
            if (!GetTypeInfo(tree, type, &info) || info.wDocumentType == 0) continue;
            // The record was read whole and goes back with only this member changed, so the other
            // settings of the type stay.
            info.wMetadata = document.wMetadata;
            SetTypeString(tree, type, kStringLocation, location.c_str());
            SetTypeInfo(tree, type, &info);
        }
        if (!SaveTypeDB(tree, path.c_str(), 0, 1)) log.Report(kNotSaved);
    }
    CloseTypeDB(tree);
}

// What is left of a run once its log and its maker are gone. The path stays empty and isSaved
// false when no script could be read or memory ran out on the way.
struct Outcome {
    uint16_t errors = 0, warnings = 0;
    std::string treePath;
    bool isSaved = false;
};

Outcome Run(const char* commandLine, const char* treeName, bool mayPropagate) {
    cancelled = false;
    MessageLog log;
    Outcome outcome;
    try {
        const CommandLine line = ReadCommandLine(TextView(commandLine));
        if (std::optional<std::string> script = ReadScript(line.script, log)) {
            Maker maker(log, line.analyzes, std::string(TextView(treeName)), cancelled);
            maker.Run(std::move(*script));
            outcome.treePath = maker.TreePath();
            outcome.isSaved = maker.HasSaved();
        }
        // The maker ended with the block above, before the tree is opened a second time by its
        // path. Only a tree that was saved is touched.
        if (mayPropagate && outcome.isSaved && GetVariable("VRX_PROPAGATE_METADATA")) {
            PropagateMetadata(outcome.treePath, log);
        }
    } catch (const std::bad_alloc&) {
        log.Report(kNoMemory);
    }
    // Read behind the handler, so that running out of memory counts as well.
    outcome.errors = log.Errors();
    outcome.warnings = log.Warnings();
    return outcome;
}

// Whether a tree is there, can be opened and has passed its analysis. ImportMtsInPlace protects
// only such a tree from being overwritten by a failed run.
bool IsSound(const std::string& path) {
    const TypeTreeHandle tree = FileExists(path) ? OpenTypeDB(path.c_str(), kTreeRead) : 0;
    const bool isSound = tree != 0 && DBAnalyzedOK(tree);
    CloseTypeDB(tree);
    return isSound;
}

/// Of one program after the other to make the same tree, as when many maps of one format are built at once. Others only
/// ever see whole trees. What a killed program leaves is taken over by the next.
class TreeTurn {
  public:
    explicit TreeTurn(const std::string& tree) {
        constexpr std::chrono::seconds kPatience(60);
        // The turn is a locked file beside the tree, waited for up to 60 seconds. Without a tree
        // name there is nothing to take turns for.
        if (!tree.empty()) file_ = OpenWhenFree(tree + ".turn.tmp", FileMode::Create, FileLock::Exclusive, kPatience);
    }
    // A copy would remove the file while the first object still has its turn.
    TreeTurn(const TreeTurn&) = delete;
    ~TreeTurn() {
        // file_ itself is destroyed only after this body, so the name goes while the file is still
        // held.
        if (file_) RemoveFile(file_.Path());
    }

  private:
    File file_;  ///< not open where the folder may not be written
};

/// With the report of its analysis. False: the old one stays.
bool Replace(const std::string& tree, const std::string& made, Outcome& outcome) {
    constexpr std::string_view kReport = ".dbe";
    // Done before the outcome is looked at: the new report takes the old one's place even where
    // the old tree stays.
    RenameFile(WithExtension(made, kReport), WithExtension(tree, kReport));
    // Warnings do not keep the new tree back; errors and a cancelled run do.
    const bool isWhole = outcome.errors == 0 && !cancelled;
    const std::error_code error = isWhole ? ReplaceFile(tree, made) : std::error_code();
    if (error) {
        // The count was 0, as isWhole demands, and becomes 1. The caller must therefore call Tell
        // after Replace.
        ++outcome.errors;
        Notify("", tree + ": " + error.message());
    }
    if (!isWhole || error) RemoveFile(made);
    return isWhole && !error;
}

// The entries are not told the size of the caller's buffer, so a treeName that may receive a path
// must have this much room.
constexpr size_t kNameRoom = 261;

void Tell(const Outcome& outcome, uint16_t* errors, uint16_t* warnings) {
    if (errors) *errors = outcome.errors;
    if (warnings) *warnings = outcome.warnings;
}

}  // namespace

extern "C" {

// treeName goes both ways: it brings the wanted name and receives the path of the tree that was
// made. The result is 1 even after errors, which show only in the counts.
int32_t ImportMts(const char* commandLine, uint16_t* errors, uint16_t* warnings, char* treeName) {
    const Outcome outcome = Run(commandLine, treeName, true);
    Tell(outcome, errors, warnings);
    // A name that the caller gave is there already, however long it is.
    if (treeName && outcome.treePath != treeName) CopyText(treeName, kNameRoom, outcome.treePath);
    return 1;
}

// Makes the tree under a name beside the old one and swaps it in only if the run had no errors.
// Without a sound old tree, or where no file can be created beside it, the work goes to ImportMts,
// which writes straight to the given name.
int32_t ImportMtsInPlace(const char* commandLine, uint16_t* errors, uint16_t* warnings, char* treeName,
                         int32_t* isOldKept) {
    const std::string tree(TextView(treeName)), beside = tree + ".tmp";
    // Held until the function returns, so it covers the test, the run and the swap.
    const TreeTurn turn(tree);
    if (isOldKept) *isOldKept = 0;
    // The second half is a trial: the temporary File shows that the folder can be written and is
    // gone again at the end of this statement.
    const bool mayStay = IsSound(tree) && File(beside, FileMode::Create);
    // Also clears away what an earlier run may have left under this name, whichever way is taken
    // next.
    RemoveFile(beside);
    if (!mayStay) return ImportMts(commandLine, errors, warnings, treeName);
    Outcome outcome = Run(commandLine, beside.c_str(), true);
    // Another path means that the maker did not write to the name it was given. Then nothing is
    // swapped, and the caller learns the path instead.
    if (outcome.treePath == beside) {
        const bool isReplaced = Replace(tree, beside, outcome);
        if (isOldKept) *isOldKept = !isReplaced;
    } else {
        CopyText(treeName, kNameRoom, outcome.treePath);
    }
    Tell(outcome, errors, warnings);
    return 1;
}

// Only sets the flag and does not wait for the run to stop. The flag is atomic, so another thread
// may call this.
void CancelImportMts(void) {
    cancelled = true;
}

int32_t TypeTreeMaker(void*, const char* commandLine) {
    Run(commandLine, nullptr, false);
    return 1;
}

// Unlike its neighbours, the result says whether a tree was saved.
int32_t RunTypeTreeMaker(void*, const char* commandLine, int32_t, int32_t, int32_t, int32_t, uint16_t* errors,
                         uint16_t* warnings) {
    const Outcome outcome = Run(commandLine, nullptr, true);
    Tell(outcome, errors, warnings);
    return outcome.isSaved;
}

// Nothing to free: the log and the maker of a run are local to Run.
void DestroyTree(void) {}

}  // extern "C"
