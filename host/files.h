// Files and folders. Every path goes through ResolvePath first: what is read is found under another spelling, too; what
// is made, replaced or removed has exactly the name that was given.
//
// Operations answer a std::error_code: false when all went well, else the system's number in value().
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "host/bytes.h"
#include "host/file_state.h"
#include "host/paths.h"

namespace weft {

enum class FileMode {
    Read,       ///< an existing file
    ReadWrite,  ///< an existing file as it is, or a new one
    Create,     ///< a new file, or an existing one emptied (only after its lock was granted)
    CreateNew,  ///< fails when a file of exactly this name exists
    Append,     ///< an existing or a new file; every write goes to its end
};

/// Held against other openers that ask for a lock, in this process or another, until the file is closed. A lock that
/// is refused fails the open at once.
enum class FileLock { None, Shared, Exclusive };

/// Whether an operation is done when a failure of power can no longer undo it, or at once.
enum class Durable { No, Yes };

/// An open file, closed with the object. Positions and sizes have 64 bits. Not for several threads at once, except
/// ReadAt and WriteAt.
class File {
  public:
    File() = default;
    /// Look at IsOpen(); when it says no, Error() tells why.
    explicit File(const PathArg& path, FileMode mode, FileLock lock = FileLock::None);
    File(File&& other) noexcept;
    File& operator=(File&& other) noexcept;
    ~File();

    /// A new file for data that may take the place of another file or are its copy: others can use it only as far as
    /// that one. Without that one, like any new file.
    static File CreateLike(const PathArg& path, const PathArg& model);
    /// The same without a name, so that nothing is left of it when the process is killed. Path() leads to it while it
    /// is open. Not all file systems have such files.
    static File CreateNameless(const PathArg& folder, const PathArg& model);
    /// Of a nameless file. Fails with std::errc::file_exists.
    [[nodiscard]] std::error_code GiveName(const PathArg& path) const;
    /// Creates a file of a new name in the folder, for its owner only, and keeps it open. Path() tells the name.
    static File CreateUnique(const PathArg& folder, std::string_view prefix, std::string_view suffix = {});
    /// For interfaces that pass files as numbers: takes over a number that Detach gave.
    static File Adopt(int handle);
    [[nodiscard]] int Detach();

    bool IsOpen() const { return handle_ >= 0; }
    explicit operator bool() const { return IsOpen(); }
    int Handle() const { return handle_; }
    const std::string& Path() const { return path_; }
    /// Why the last operation that failed did so.
    std::error_code Error() const { return error_; }

    // ReadAt and WriteAt leave the position and Error() alone.

    /// Bytes read; fewer than asked for only at the end or after an error.
    size_t Read(void* target, size_t size);
    size_t ReadAt(uint64_t position, void* target, size_t size);
    /// True when everything was written.
    bool Write(const void* data, size_t size);
    bool Write(std::string_view text) { return Write(text.data(), text.size()); }
    bool Write(ByteView bytes) { return Write(bytes.data(), bytes.size()); }
    [[nodiscard]] bool WriteAt(uint64_t position, const void* data, size_t size);

    bool Seek(uint64_t position);
    std::optional<uint64_t> Size();
    /// Null for what is no plain file.
    std::optional<FileState> State() const;
    /// Cuts (or extends with zeros) to this size; the position stays.
    bool Truncate(uint64_t size);
    /// Returns when the data is on the disk.
    bool Flush();
    /// Has the system write this part to the disk soon, or all from there on. A new name must not be there long before
    /// the data: a failure of power would leave an empty file.
    void BeginFlush(uint64_t at = 0, uint64_t size = 0) const;
    /// Without waiting; false when others are in the way. It ends with Close.
    bool Lock(FileLock lock);
    /// False when the system reports that something written was lost.
    bool Close();

  private:
    bool Fail(int error);

    int handle_ = -1;
    bool isLocked_ = false;
    std::string path_;
    std::error_code error_;
};

/// Opens a file as soon as others have let go of it; after that time it is a failed open.
File OpenWhenFree(const PathArg& path, FileMode mode, FileLock lock, std::chrono::milliseconds patience);
inline File OpenAlone(const PathArg& path, std::chrono::milliseconds patience) {
    return OpenWhenFree(path, FileMode::ReadWrite, FileLock::Exclusive, patience);
}

/// A new content for a file, written beside it. Commit puts it in place in one step; without Commit, or when it
/// fails, the old file stays as it was. Devices and pipes are written directly.
class FileReplacement {
  public:
    /// `model`: a file that did not exist gets its permissions, and not those of any new one.
    explicit FileReplacement(const PathArg& path, const PathArg& model = std::string_view());
    FileReplacement(const FileReplacement&) = delete;
    ~FileReplacement();

    File& Content() { return file_; }
    [[nodiscard]] std::error_code Commit(Durable durable = Durable::Yes);
    /// Copies the old file, if there is one, to another name first.
    [[nodiscard]] std::error_code CommitKeepingOld(const PathArg& old);

  private:
    std::string target_;
    std::string temporary_;  ///< to be removed unless committed; empty when written in place
    bool isNameless_ = false;
    File file_;
    std::error_code error_;
};

// --------------------------------------------------------------------------------------------------------- Whole files

/// Null when the file cannot be read; `error` then tells why.
std::optional<std::string> ReadTextFile(const PathArg& path, std::error_code* error = nullptr);
std::optional<std::vector<uint8_t>> ReadBinaryFile(const PathArg& path, std::error_code* error = nullptr);
/// Writes beside the file, then puts it in place: it holds the old or the new content, never a part.
std::error_code WriteFileSafely(const PathArg& path, std::string_view content, Durable durable = Durable::Yes);
std::error_code WriteFileSafely(const PathArg& path, ByteView content, Durable durable = Durable::Yes);

// ------------------------------------------------------------------------------------------------------- Files by name

struct FileInfo {
    uint64_t size = 0;
    int64_t modified = 0;  ///< nanoseconds since 1970
    bool isFolder = false;
    bool isDevice = false;            ///< to be used in place: a pipe, a terminal, /dev/null, /dev/stdout
    bool isReadOnly = false;          ///< no write permission at all, or none for this process
    uint64_t device = 0, number = 0;  ///< together the identity of the file, whatever its name
};

std::optional<FileInfo> GetFileInfo(const PathArg& path);
/// For names that arrived: other spellings are not looked for.
std::optional<FileInfo> GetFileInfoExactly(const PathArg& path);
/// Of exactly this name; null for what is no plain file.
std::optional<FileState> GetFileState(const PathArg& path);
bool FileExists(const PathArg& path);  ///< a file, not a folder
bool FolderExists(const PathArg& path);
bool IsLink(const PathArg& path);
bool IsProgram(const PathArg& path);  ///< a file that this process may run
/// True when both names lead to one existing file.
bool IsSameFile(const PathArg& a, const PathArg& b);

/// A read-only file is not removed and not replaced.
std::error_code RemoveFile(const PathArg& path);
/// True when there was one.
bool RemoveExactly(const PathArg& path);
/// Replaces an existing target.
std::error_code RenameFile(const PathArg& from, const PathArg& to);
/// Puts a finished file in the place of another one, whose owner and permissions it takes over. What a link leads to is
/// replaced, not the link. When it fails, both files are as they were. In a folder that may not be written, the other
/// file gets the new content.
std::error_code ReplaceFile(const PathArg& path, const PathArg& finished, Durable durable = Durable::Yes);
/// Fails with std::errc::file_exists when the target exists.
std::error_code RenameFileIfNew(const PathArg& from, const PathArg& to);
/// Both as they are on the disk, byte by byte: a name that was found there need not be UTF-8.
std::error_code RenameNativeIfNew(const std::string& source, const std::string& target);
/// The same, but also where a file system can do neither that nor hard links, as mounted clouds and memory cards. There
/// a file that gets the target's name in that very moment is replaced, so nobody else may be about to make one.
std::error_code RenameNativeIfFree(const std::string& source, const std::string& target);
/// All bytes of an opened file, to the end of another one.
std::error_code CopyContent(File& from, File& to);
/// Replaces an existing target, which stays as it was when the copy fails. Who may not read the file may not read a new
/// copy either.
std::error_code CopyFile(const PathArg& from, const PathArg& to);

// ------------------------------------------------------------------------------------------------------------- Folders

/// Also makes the folders above; an existing folder is fine.
std::error_code CreateFolder(const PathArg& path);
/// Returns when the names of the files in it are on the disk.
std::error_code FlushFolder(const PathArg& path);
/// True when files in the folder can be reached.
bool CanEnterFolder(const PathArg& path);
/// Names of files and folders in it, sorted; null when it cannot be read.
std::optional<std::vector<std::string>> ListFolder(const PathArg& path);
/// The folder for temporary files.
std::string TemporaryFolder();

}  // namespace weft
