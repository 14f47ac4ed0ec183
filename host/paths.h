// Paths as texts, and the one place that turns a stored path into a path of this machine.
//
// A stored path may hold "\" or "/", and a drive letter. It is data: it is split, joined and compared as it is and
// written back unchanged. The functions of host/files.h call ResolvePath themselves.
#pragma once

#include <concepts>
#include <string>
#include <string_view>

#include "host/texts.h"

namespace weft {

/// A path argument: UTF-8 or UTF-16, whatever the caller has.
class PathArg {
  public:
    template <class Text>
    requires std::convertible_to<const Text&, std::string_view> PathArg(const Text& text)
        : text_(std::string_view(text)) {}
    template <class Text>
    requires std::convertible_to<const Text&, std::u16string_view> PathArg(const Text& text)
        : text_(ToUtf8(std::u16string_view(text))) {}

    const std::string& Text() const { return text_; }
    /// The last part of the path is its spelling on the disk.
    bool IsExact() const { return isExact_; }

    friend PathArg Exactly(PathArg path) {
        path.isExact_ = true;
        return path;
    }

  private:
    std::string text_;
    bool isExact_ = false;
};

/// For files that are written, and whatever is asked about them: no other spelling of the name will do.
/// FileExists(Exactly(target)).
PathArg Exactly(PathArg path);

/// folder + base + extension is the path again: the folder keeps its last separator (or drive colon), the extension
/// its dot.
template <class View>
struct PathParts {
    View folder, base, extension;
    /// Base and extension.
    View Name() const { return View(base.data(), base.size() + extension.size()); }
};

PathParts<std::string_view> SplitPath(std::string_view path);
PathParts<std::u16string_view> SplitPath(std::u16string_view path);
/// The path with another extension, which begins with its dot.
std::string WithExtension(std::string_view path, std::string_view extension);

/// Begins with a separator, or has a drive letter before one.
bool IsAbsolutePath(std::string_view path);
bool IsAbsolutePath(std::u16string_view path);

/// A separator alone, a bare drive ("C:", "C:\") or a share without anything below it ("\\server\share").
bool IsRootPath(std::string_view path);

/// Puts "/" between the two unless a separator is there; an empty folder adds nothing.
std::string JoinPath(std::string_view folder, std::string_view name);
std::u16string JoinPath(std::u16string_view folder, std::u16string_view name);

/// The path itself when absolute, else joined to the folder; "." and ".." are worked out in the text, the disk is not
/// asked. Separators and drive letters stay as they were written.
std::string AbsolutePath(std::string_view path, std::string_view folder);
std::u16string AbsolutePath(std::u16string_view path, std::u16string_view folder);

/// What a new file is called: names that come from elsewhere may be in the system code page.
std::string NameInUtf8(std::string_view name);

/// "\" becomes "/", a drive letter goes.
std::string NativePath(const PathArg& path);

/// The native path of what exists under this name: exactly so, else by another spelling of each part (but of the last
/// one of an exact path), which is other letter case, marks that are characters of their own, or the system code page.
/// What is missing keeps its name, in UTF-8, below the folders that were found. Empty when the path holds a zero byte.
std::string ResolvePath(const PathArg& path);

}  // namespace weft
