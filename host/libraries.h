// Libraries that are looked up by name while the program runs.
#pragma once

#include <string>
#include <string_view>

#include "host/paths.h"

namespace weft {

enum class Binding { Now, Lazy };

/// A loaded library, released with the object.
///
/// "name", "name.dll", "name.so" and "libname.so" mean the same library. A bare name is looked for beside the system's
/// own libraries, then where the machine keeps its libraries; a relative path starts at the system's own libraries,
/// never at the current folder. Case matters only when two files differ in nothing else.
class Library {
  public:
    Library() = default;
    /// Empty when not found; Error() then tells why.
    explicit Library(const PathArg& name, Binding binding = Binding::Now);
    Library(Library&& other) noexcept;
    Library& operator=(Library&& other) noexcept;
    ~Library();

    /// For interfaces that pass libraries as addresses: takes over what Detach gave.
    static Library Adopt(void* handle);
    /// The library stays loaded.
    void* Detach();

    explicit operator bool() const { return handle_ != nullptr; }
    const std::string& Error() const { return error_; }
    /// There is no file of this name; else it cannot be loaded.
    bool IsMissing() const { return isMissing_; }
    /// False when the system refuses.
    bool Release();

    /// Null when there is no such entry.
    void* Find(const std::string& entry) const;
    /// library.Find<int(const char*)>("Open") gives a function pointer.
    template <class Function>
    Function* Find(const std::string& entry) const {
        return reinterpret_cast<Function*>(Find(entry));
    }

  private:
    void* handle_ = nullptr;
    std::string error_;
    bool isMissing_ = false;
};

}  // namespace weft
