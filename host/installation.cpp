// Where the program, its libraries and the system are installed.

#include <dlfcn.h>
#include <link.h>

#include <filesystem>

#include "host/paths.h"
#include "host/process.h"

namespace weft {
namespace {

std::string FolderOf(const std::string& file) {
    return std::filesystem::path(file).parent_path().string();
}

}  // namespace

std::string ProgramPath() {
    std::error_code error;
    // With an error argument, a link that cannot be read gives an empty path instead of an
    // exception, and ProgramFolder is then empty too.
    return std::filesystem::read_symlink("/proc/self/exe", error).string();
}

std::string ProgramFolder() {
    return FolderOf(ProgramPath());
}

std::string LibraryFolder(const void* inside) {
    Dl_info info;
    link_map* library = nullptr;
    bool found = dladdr1(inside, &info, reinterpret_cast<void**>(&library), RTLD_DL_LINKMAP) != 0;
    // The program itself has no name in the list of libraries.
    if (!found || !library || !library->l_name || !*library->l_name) return ProgramFolder();
    // The loader's name may be relative; it is then completed from the folder that is current at
    // this call.
    return FolderOf(AbsolutePath(std::string_view(library->l_name), CurrentFolder()));
}

// An empty variable counts as unset. Without either, home is the parent of the folder with this
// code's library: /opt/a/lib/libx.so gives /opt/a.
std::string HomeFolder() {
    std::string home = GetVariable("VRX_HOME").value_or("");
    if (home.empty()) home = GetVariable("VRXHOME").value_or("");
    return home.empty() ? FolderOf(LibraryFolder(reinterpret_cast<const void*>(&HomeFolder))) : home;
}

std::string FunctionLibraryFolder() {
    return JoinPath(HomeFolder(), "function_libs");
}

std::string CurrentFolder() {
    std::error_code error;
    return std::filesystem::current_path(error).string();
}

}  // namespace weft
