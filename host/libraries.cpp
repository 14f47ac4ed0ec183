#include "host/libraries.h"

#include <dlfcn.h>

#include <utility>
#include <vector>

#include "host/files.h"
#include "host/process.h"

namespace weft {
namespace {

/// The file names that a library may have, the likeliest first.
std::vector<std::string> FileNames(std::string name) {
    for (std::string_view ending : {".dll", ".so"}) {
        size_t start = name.size() - std::min(name.size(), ending.size());
        if (start && EqualFolded(std::string_view(name).substr(start), ending)) {
            name.resize(start);
            break;
        }
    }
    return {"lib" + name + ".so", name + ".so", name};
}

/// Libraries of others take BlockAlloc from here without naming this one. A program that has it for itself alone, as
/// Java has what it loads, would leave them without.
void OfferBlocks() {
    static const void* const own = [] {
        Dl_info info;
        const bool isFound = dladdr(reinterpret_cast<const void*>(&FileNames), &info) != 0;
        return isFound ? dlopen(info.dli_fname, RTLD_LAZY | RTLD_NOLOAD | RTLD_GLOBAL) : nullptr;
    }();
    (void)own;
}

}  // namespace

Library::Library(const PathArg& name, Binding binding) {
    std::string given = NativePath(name);
    PathParts<std::string_view> parts = SplitPath(std::string_view(given));
    std::string own = LibraryFolder(reinterpret_cast<const void*>(&FileNames));
    std::string folder = AbsolutePath(parts.folder, own);
    int flags = RTLD_LOCAL | (binding == Binding::Lazy ? RTLD_LAZY : RTLD_NOW);

    auto open = [&](const std::string& file) {
        handle_ = dlopen(file.c_str(), flags);
        if (!handle_) error_ = dlerror();
        if (handle_) isMissing_ = false;
        return handle_ != nullptr;
    };
    if (parts.Name().empty() || given.find('\0') != given.npos) {
        error_ = "not a library name";
        return;
    }
    OfferBlocks();
    std::vector<std::string> names = FileNames(std::string(parts.Name()));
    for (const std::string& file : names) {
        std::string path = ResolvePath(JoinPath(folder, file));
        // A library that is there but cannot be loaded is the answer; another one of that name would be a surprise.
        if (FileExists(path)) {
            open(path);
            return;
        }
    }
    error_ = "no library " + given + " in " + folder;
    isMissing_ = true;
    if (!parts.folder.empty()) return;
    for (const std::string& file : names)
        if (open(file) || open(LowerAscii(file))) return;
}

Library::Library(Library&& other) noexcept
    : handle_(std::exchange(other.handle_, nullptr)), error_(std::move(other.error_)), isMissing_(other.isMissing_) {}

Library& Library::operator=(Library&& other) noexcept {
    std::swap(handle_, other.handle_);
    std::swap(error_, other.error_);
    std::swap(isMissing_, other.isMissing_);
    return *this;
}

Library::~Library() {
    Release();
}

Library Library::Adopt(void* handle) {
    Library library;
    library.handle_ = handle;
    return library;
}

void* Library::Detach() {
    return std::exchange(handle_, nullptr);
}

bool Library::Release() {
    return !handle_ || dlclose(Detach()) == 0;
}

void* Library::Find(const std::string& entry) const {
    return handle_ ? dlsym(handle_, entry.c_str()) : nullptr;
}

}  // namespace weft
