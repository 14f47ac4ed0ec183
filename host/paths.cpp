/*
 * Takes paths apart, joins them and makes them absolute as mere text, through templates that serve
 * UTF-8 and UTF-16 alike, and finds what a stored path means on this disk. For the latter,
 * ResolvePath takes the text from NativePath and tries it as it is; failing that, it walks down
 * step by step and lets FindOtherSpelling search a folder where a step does not exist. The parts
 * are views into the caller's text, which must outlive them.
 */
#include "host/paths.h"

#include <dirent.h>
#include <sys/stat.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "host/spellings.h"
#include "host/system_codepage.h"

namespace weft {
namespace {

template <class Char>
bool IsSeparator(Char c) {
    return c == '/' || c == '\\';
}

template <class Char>
bool HasDrive(std::basic_string_view<Char> path) {
    return path.size() > 1 && path[1] == ':' && UpperAscii(path[0]) >= 'A' && UpperAscii(path[0]) <= 'Z';
}

template <class Char>
bool IsAbsolute(std::basic_string_view<Char> path) {
    const size_t root = HasDrive(path) ? 2 : 0;  // alone, or with a separator: "a:b.txt" is the name of a file
    return path.size() > root ? IsSeparator(path[root]) : root != 0;
}

template <class Char>
PathParts<std::basic_string_view<Char>> Split(std::basic_string_view<Char> path) {
    size_t name = path.size();
    while (name && !IsSeparator(path[name - 1])) --name;
    // The name of "C:a.txt" begins after the colon, so the drive stays with the folder.
    if (!name && HasDrive(path)) name = 2;
    std::basic_string_view<Char> fileName = path.substr(name);
    size_t dot = fileName.rfind(Char('.'));
    bool onlyDots = fileName.find_first_not_of(Char('.')) == fileName.npos;
    // Names of dots alone have no extension: ".." is all base. Otherwise the last dot counts:
    // "a.tar.gz" gives "a.tar" and ".gz", while ".profile" gives an empty base.
    if (dot == fileName.npos || onlyDots) dot = fileName.size();
    return {path.substr(0, name), fileName.substr(0, dot), fileName.substr(dot)};
}

template <class Char>
std::basic_string<Char> Join(std::basic_string_view<Char> folder, std::basic_string_view<Char> name) {
    std::basic_string<Char> result(folder);
    // A separator after a bare drive would change the meaning: "C:" and "a.txt" give "C:a.txt",
    // which Split takes apart the same way.
    bool bareDrive = folder.size() == 2 && HasDrive(folder);
    if (!folder.empty() && !IsSeparator(folder.back()) && !bareDrive) result += Char('/');
    return result += name;
}

/// The drive and the separators that a path begins with.
template <class Char>
size_t RootLength(std::basic_string_view<Char> path) {
    size_t length = HasDrive(path) ? 2 : 0;
    while (length < path.size() && IsSeparator(path[length])) ++length;
    return length;
}

// The parts between separators, as views into `path`; empty ones from doubled or trailing
// separators are dropped.
template <class Char>
std::vector<std::basic_string_view<Char>> Steps(std::basic_string_view<Char> path) {
    std::vector<std::basic_string_view<Char>> steps;
    for (size_t at = 0; at < path.size();) {
        size_t end = at;
        while (end < path.size() && !IsSeparator(path[end])) ++end;
        if (end > at) steps.push_back(path.substr(at, end - at));
        at = end + 1;
    }
    return steps;
}

template <class Char>
std::basic_string<Char> MakeAbsolute(std::basic_string_view<Char> path, std::basic_string_view<Char> folder) {
    using View = std::basic_string_view<Char>;
    constexpr Char kUp[] = {'.', '.'};
    std::basic_string<Char> joined = IsAbsolute(path) ? std::basic_string<Char>(path) : Join(folder, path);
    size_t root = RootLength(View(joined));

    std::vector<View> kept;
    // ".." removes the step before it. With nothing left to remove, it vanishes below a root but
    // stays in a relative path: "/../a" gives "/a", and "a/../../b" gives "../b".
    for (View step : Steps(View(joined).substr(root))) {
        if (step == View(kUp, 1)) continue;
        if (step != View(kUp, 2)) {
            kept.push_back(step);
        } else if (!kept.empty() && kept.back() != step) {
            kept.pop_back();
        } else if (!root) {
            kept.push_back(step);
        }
    }
    std::basic_string<Char> result = joined.substr(0, root);
    for (View step : kept) {
        // The steps are views into `joined`, so the character before a later step is the separator
        // it was written with: "a/../b\c" gives "b\c". The first kept step gets none, as the root
        // already holds its own. For this, `joined` must stay unchanged until the end.
        if (step.data() != kept.front().data()) result += step.data()[-1];
        result += step;
    }
    return result;
}

bool Exists(const std::string& path) {
    struct stat ignored;
    return lstat(path.c_str(), &ignored) == 0;
}

/// What else a name may be called on the disk.
class OtherSpelling {
  public:
    // folded_ is made from composed_, which therefore has to be declared before it. The name is
    // kept as a view and must outlive the object.
    explicit OtherSpelling(std::string_view name)
        : name_(name), isAscii_(IsPlainName(name)), composed_(Composed(name)), folded_(Folded(composed_)) {}

    // Ordered from least to most alike; FindOtherSpelling compares the values.
    enum class Likeness { None, ButForCase, Same };
    Likeness Compare(std::string_view candidate) const {
        const bool isAscii = IsPlainName(candidate);
        if (isAscii != isAscii_) return Likeness::None;
        // Even an equal plain name is just ButForCase here. That does no harm, because ResolvePath
        // searches only after the exact name was not found.
        if (isAscii) return EqualFolded(candidate, name_) ? Likeness::ButForCase : Likeness::None;
        const std::u16string composed = Composed(candidate);
        if (composed == composed_) return Likeness::Same;
        return Folded(composed) == folded_ ? Likeness::ButForCase : Likeness::None;
    }

  private:
    std::string_view name_;
    bool isAscii_;
    std::u16string composed_;
    std::u16string folded_;
};

/// Of several the most alike, then the first in order, so that the answer does not hang on the disk's order.
std::optional<std::string> FindOtherSpelling(const std::string& folder, std::string_view name) {
    // Not the standard iterator: it ends the process when memory is short.
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(folder.empty() ? "." : folder.c_str()), closedir);
    const OtherSpelling wanted(name);
    auto best = OtherSpelling::Likeness::None;
    std::optional<std::string> found;
    // A folder that cannot be opened gives no entries, and so no spelling.
    while (const dirent* entry = entries ? readdir(entries.get()) : nullptr) {
        const std::string_view candidate = entry->d_name;
        const OtherSpelling::Likeness likeness = wanted.Compare(candidate);
        if (likeness == OtherSpelling::Likeness::None || likeness < best) continue;
        // If "B.txt" and "b.TXT" both stand for "b.txt", the smaller text "B.txt" wins. `found`
        // has a value whenever the likeness equals `best`, since None was skipped above.
        if (likeness > best || candidate < *found) found = candidate;
        best = likeness;
    }
    return found;
}

}  // namespace

PathParts<std::string_view> SplitPath(std::string_view path) {
    return Split(path);
}
PathParts<std::u16string_view> SplitPath(std::u16string_view path) {
    return Split(path);
}

std::string WithExtension(std::string_view path, std::string_view extension) {
    const PathParts<std::string_view> parts = SplitPath(path);
    return std::string(parts.folder).append(parts.base).append(extension);
}

bool IsAbsolutePath(std::string_view path) {
    return IsAbsolute(path);
}
bool IsAbsolutePath(std::u16string_view path) {
    return IsAbsolute(path);
}

bool IsRootPath(std::string_view path) {
    size_t root = RootLength(path);
    // "\\server\share" has a root of two separators and two steps below it. "C:" also has a root
    // of length 2, but its drive keeps it from counting as a share, so nothing may follow.
    size_t below = Steps(path.substr(root)).size();
    constexpr size_t kServerAndShare = 2;
    bool isShare = root == 2 && !HasDrive(path);
    return root > 0 && below == (isShare ? kServerAndShare : 0);
}

std::string JoinPath(std::string_view folder, std::string_view name) {
    return Join(folder, name);
}
std::u16string JoinPath(std::u16string_view folder, std::u16string_view name) {
    return Join(folder, name);
}

std::string AbsolutePath(std::string_view path, std::string_view folder) {
    return MakeAbsolute(path, folder);
}
std::u16string AbsolutePath(std::u16string_view path, std::u16string_view folder) {
    return MakeAbsolute(path, folder);
}

std::string NameInUtf8(std::string_view name) {
    return IsUtf8(name) ? std::string(name) : ToUtf8(SystemTextToUtf16(name));
}

std::string NativePath(const PathArg& path) {
    std::string result = path.Text();
    if (HasDrive(std::string_view(result))) {
        // "C:\a" becomes "/a", and so does "C:a"; "C:" alone becomes "/".
        result.erase(0, 2);
        if (result.empty() || !IsSeparator(result[0])) result.insert(0, 1, '/');
    }
    for (char& c : result)
        if (c == '\\') c = '/';
    return result;
}

std::string ResolvePath(const PathArg& path) {
    std::string native = NativePath(path);
    // The system's calls would end the name at the zero byte and find some other file.
    if (native.find('\0') != native.npos) return {};
    if (native.empty() || Exists(native)) return native;
    if (path.IsExact()) {
        const PathParts<std::string_view> parts = SplitPath(std::string_view(native));
        // Only the last part is exact: the folder goes in as a new PathArg without the mark, so
        // its parts may still be found by another spelling.
        return Join(std::string_view(ResolvePath(parts.folder)), std::string_view(NameInUtf8(parts.Name())));
    }

    std::string result = native.substr(0, RootLength(std::string_view(native)));
    bool missing = false;
    for (std::string_view step : Steps(std::string_view(native))) {
        std::string next = Join(std::string_view(result), step);
        // Below a missing folder nothing can be found, so the search stops there. With only
        // "/data" on the disk, "/Data/New/a.txt" gives "/data/New/a.txt".
        if (missing || !Exists(next)) {
            const std::optional<std::string> found = missing ? std::nullopt : FindOtherSpelling(result, step);
            missing = !found;
            next = Join(std::string_view(result), std::string_view(found ? *found : NameInUtf8(step)));
        }
        result = std::move(next);
    }
    return result;
}

}  // namespace weft
