/*
 * Handles the command line, log and Java access that importers share, and implements the importer
 * for type-tree scripts. That one starts with the script path stored in a settings file beside the
 * library, copies the script to a fixed name there when its command is asked for, and stores the
 * path again on destruction if it differs. Messages go nowhere until a command line was validated,
 * since that call sets their target.
 */
#include "design/treesmith/wizard/treewizard.h"

#include <algorithm>
#include <new>
#include <utility>

#include "host/files.h"
#include "host/process.h"
#include "host/product.h"
#include "host/settings.h"
#include "host/texts.h"
#include "java/calls/java_machine.h"
#include "textcodec/bundle.h"

using namespace weft;

namespace {

/// A file beside this library.
std::string OwnFile(std::string_view name) {
    return JoinPath(LibraryFolder(reinterpret_cast<const void*>(&CreateImporter)), name);
}

constexpr std::string_view kSettings = "ImporterData.ini";

/// The file that was imported last; empty: none.
std::string LastSource() {
    // A settings file that cannot be loaded counts as an empty one.
    return IniFile::Load(OwnFile(kSettings)).value_or(IniFile()).Get("TTMAKER", "Info", "");
}

}  // namespace

// ------------------------------------------------------------------------------------------------- any importer

CImporterCommandInfo* CImporter::IsCommand(std::string_view word) {
    const auto found = std::find_if(commands_.begin(), commands_.end(), [word](const CImporterCommandInfo& command) {
        return EqualFolded(command.word, word);
    });
    return found == commands_.end() ? nullptr : &*found;
}

bool CImporter::ValidateCommandLine(std::string_view line, std::FILE* log, bool toConsole) {
    // Only the pointer is kept, so the file must stay open as long as messages are logged.
    log_ = log;
    toConsole_ = toConsole;
    isCommandLine_ = true;
    CImporterCommandInfo* awaitsValue = nullptr;
    while (!line.empty()) {
        const std::string_view word = line.substr(0, line.find('|'));
        // Takes the bar along; the last word has none, so the length is capped.
        line.remove_prefix(std::min(line.size(), word.size() + 1));
        if (word.empty()) continue;
        CImporterCommandInfo* command = IsCommand(word);
        if (CImporterCommandInfo* taker = std::exchange(awaitsValue, nullptr)) {
            if (!command) taker->value = word;
            continue;
        }
        // Words before the unknown one keep their marks and values.
        if (!command) return false;
        command->isGiven = true;
        if (command->takesValue) awaitsValue = command;
    }
    return true;
}

void CImporter::LogMessage(const std::string& text) const {
    std::FILE* target = toConsole_ ? stdout : log_;
    if (target) std::fprintf(target, "%s\n", text.c_str());
}

std::string CImporter::GetVersion() {
    const std::string_view version = kProductVersion;
    // The version ends at the second dot, or at the first character that is neither digit nor dot:
    // 3.1.4 and 3.1-beta both give 3.1.
    const size_t end = version.find('.', version.find('.') + 1);
    return std::string(version.substr(0, std::min(end, version.find_first_not_of("0123456789."))));
}

int CImporter::CreateJavaVirtualMachine(const char16_t* classPath, JavaVM_** machine, JNIEnv_** env) {
    const std::string path = ToUtf8(TextView(classPath));
    // Java is not entered when there is nowhere to put the results.
    const JavaEntry java = machine && env ? EnterJava(path.c_str()) : JavaEntry();
    if (!java || java.env->GetJavaVM(machine) != JNI_OK) return 0;
    *env = java.env;
    return 1;
}

// ------------------------------------------------------------------------------------------------- scripts

CTreewizard::CTreewizard(std::string_view name) : CImporter(name), source_(LastSource()) {}

CTreewizard::~CTreewizard() {
    // Other importers keep their last choices in the same file, perhaps just now.
    if (source_ != LastSource()) SetIniValue(OwnFile(kSettings), "TTMAKER", "Info", source_);
}

const char* CTreewizard::GetCommandLineW() {
    CopyFile(source_, OwnFile("Importer.qts"));
    return nullptr;
}

std::string CTreewizard::GetDescription() {
    return TextSource("treewizardres").GetUtf8("Description");
}

CImporter* CreateImporter(const char16_t* name) {
    // Null when there is no memory for the object.
    return new (std::nothrow) CTreewizard(ToUtf8(TextView(name)));
}
