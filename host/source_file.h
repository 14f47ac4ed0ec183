// A file that is read and then goes, from its opening to its removal. Its sender may write, rename or replace it at any
// time, and others may want it, too: it is known by itself, whatever its name.
//
//     SourceFile order("/in/order.txt", File("/in/order.txt", FileMode::Read, FileLock::Shared),
//                      SourceFile::Changes::ByTime);
//     ... read it all ...
//     if (std::error_code error = order.Take()) ...  // somebody writes it, or has it: nothing of it may be stored
//     ... store what was made of it ...
//     order.Remove();                                // else it gets its name back
//
// To take a file is to take its name away. A process that is killed then leaves it under the other name, and the next
// one that looks finds it: as long as somebody has the file, he holds its lock.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

#include "host/file_events.h"
#include "host/files.h"

namespace weft {

inline constexpr std::errc kHasChanged = std::errc::text_file_busy;

class SourceFile {
  public:
    /// Whether the file may go under a name that it got meanwhile, in the same folder.
    using TakesName = std::function<bool(const std::string& path)>;

    /// How it is found out that others write it. The system can tell, but takes milliseconds to forget whom it told
    /// when a process ends. Else a new time counts as written, and a file that replaced it as one that came later.
    enum class Changes : uint8_t { ByTime, ByEvents };

    /// Of a plain file that was just opened. `size`: what came to lie behind it is a change.
    SourceFile(std::string path, File opened, Changes changes, uint64_t size = UINT64_MAX);
    SourceFile(const SourceFile&) = delete;
    ~SourceFile() { GiveBack(); }

    /// To read it; its lock stays as long as this object.
    File Reader() const;
    /// As it was opened.
    const FileState& State() const { return read_; }
    /// Where it lies now.
    const std::string& Path() const { return path_; }

    /// Since it was opened. A new time alone is none of the content, where the system can tell.
    bool WasWritten() const;
    /// Whether somebody has it open for writing; false where that cannot be told.
    bool HasWriter() const;

    /// They wait for the lock as long as it is read. Take gets it again.
    void LetOthersWrite();

    /// Nobody else finds it from now on. Fails with kHasChanged when it was written or may still be, and with
    /// std::errc::no_such_file_or_directory when it is gone, or another file has its name.
    std::error_code Take(const TakesName& takesName = {});
    bool IsTaken() const { return state_ != Holding::Named; }
    /// `remove` gets the path that it has by now, and gives what RemoveFile does.
    std::error_code Remove(const std::function<std::error_code(const std::string& path)>& remove = {});
    /// Its own name, or one like it when that is taken.
    std::error_code GiveBack();

  private:
    enum class Holding : uint8_t {
        Named,     ///< as it was found
        Aside,     ///< under a name that nobody else uses
        InPlace,   ///< there was no room for another name
        Nameless,  ///< another file was put over it: who reads it last has it
    };

    std::optional<FollowedFile::Events> Seen() const;
    std::error_code FollowName(const TakesName& takesName);
    bool HasCome();

    std::string path_;
    File file_;
    std::optional<FollowedFile> events_;
    FileState read_;
    Holding state_ = Holding::Named;
};

/// A new one that the file gets when it is taken.
std::string NameAside(const std::string& path);
/// The path that a taken file had, by the one that it has now; other paths as they are.
std::string OwnPathOf(const std::string& path);

/// Where a run notes what it does with a file that it has taken (run_note.h).
std::string NoteOf(const std::string& taken);

/// What a process that is gone has taken, or at least a note of it. It is ours as long as the lock is held.
struct LeftSource {
    std::string path;  ///< that it has now
    File lock;
};
std::vector<LeftSource> FindLeftSources(const std::string& folder);
/// Its own name again, or one like it when that is taken: `path` is then that name. People are told when it gets none.
std::error_code GiveBack(std::string& path);

}  // namespace weft
