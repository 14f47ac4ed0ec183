#include "host/folder_watch.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <poll.h>
#include <signal.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <map>
#include <mutex>
#include <set>

#include "host/clock.h"
#include "host/descriptor.h"

namespace weft {

bool IsOnOtherMachine(int file) {
    constexpr uint32_t kTypes[] = {NFS_SUPER_MAGIC,  SMB_SUPER_MAGIC, CIFS_SUPER_MAGIC,
                                   SMB2_SUPER_MAGIC, AFS_SUPER_MAGIC, AFS_FS_MAGIC,
                                   CEPH_SUPER_MAGIC, V9FS_MAGIC,      FUSE_SUPER_MAGIC};
    struct statfs system;
    return fstatfs(file, &system) == 0 &&
           std::ranges::find(kTypes, static_cast<uint32_t>(system.f_type)) != std::end(kTypes);
}

std::optional<bool> IsBeingWritten(const PathArg& path) {
    // Without O_NONBLOCK a pipe would wait for its writer.
    const Descriptor file(open(ResolvePath(path).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat status;
    if (!file.IsOpen() || fstat(file.Number(), &status) != 0 || !S_ISREG(status.st_mode)) return std::nullopt;
    // Some of these file systems refuse every lease as if there were a writer.
    if (IsOnOtherMachine(file.Number())) return std::nullopt;
    // The system refuses a read lease while there is a writer. A writer that comes while we hold it raises a signal,
    // by default one that ends the process: ask for one that nobody minds.
    fcntl(file.Number(), F_SETSIG, SIGURG);
    if (fcntl(file.Number(), F_SETLEASE, F_RDLCK) == 0) {
        fcntl(file.Number(), F_SETLEASE, F_UNLCK);
        return false;
    }
    return errno == EAGAIN ? std::optional(true) : std::nullopt;
}

int64_t LastChange(const PathArg& path) {
    struct stat status;
    if (lstat(ResolvePath(path).c_str(), &status) != 0) return 0;
    return status.st_ctim.tv_sec * kNanosecondsPerSecond + status.st_ctim.tv_nsec;
}

struct FolderWatch::State {
    /// A file is whole when its writer closes it. A hard link appears without any writer.
    static constexpr uint32_t kArrivals = IN_CLOSE_WRITE | IN_MOVED_TO | IN_CREATE;
    static constexpr uint32_t kWriting = IN_OPEN | IN_MODIFY | IN_DELETE | IN_MOVED_FROM;

    Descriptor queue{inotify_init1(IN_CLOEXEC | IN_NONBLOCK)};
    Bell bell;
    std::mutex lock;
    std::set<int> folders;
    /// Files that were made or written and not closed since, and whether somebody has opened them.
    std::map<std::pair<int, std::string>, bool> unfinished;

    /// True when a writer closes what he has written.
    bool FollowWriter(const inotify_event& event) {
        const std::pair<int, std::string> file(event.wd, event.name);
        if (event.mask & (IN_CREATE | IN_MODIFY)) {
            unfinished[file] = (event.mask & IN_MODIFY) != 0;
        } else if (event.mask & IN_OPEN) {
            if (const auto made = unfinished.find(file); made != unfinished.end()) made->second = true;
        } else {
            return unfinished.erase(file) != 0 && (event.mask & IN_CLOSE_WRITE) != 0;
        }
        return false;
    }

    void Take(const inotify_event& event, std::vector<FolderEvent>& events) {
        const std::lock_guard guard(lock);
        if (event.mask & IN_Q_OVERFLOW) {
            for (const int folder : folders) events.push_back({.folder = folder});
            unfinished.clear();  // the end of one may be among what is lost
        } else if (event.mask & IN_IGNORED) {
            if (folders.erase(event.wd)) events.push_back({.folder = event.wd, .isGone = true});
        } else if (event.len) {
            const bool isFolder = (event.mask & IN_ISDIR) != 0, isWritten = !isFolder && FollowWriter(event);
            if (event.mask & kArrivals)
                events.push_back({.folder = event.wd,
                                  .name = event.name,
                                  .isClosed = (event.mask & IN_CREATE) == 0,
                                  .isWritten = isWritten,
                                  .isFolder = isFolder});
        }
    }
};

FolderWatch::FolderWatch() : state_(std::make_unique<State>()) {
    if (!state_->queue.IsOpen()) throw std::system_error(errno, std::system_category());
}

FolderWatch::~FolderWatch() = default;

std::optional<int> FolderWatch::Add(const PathArg& folder) {
    const std::lock_guard guard(state_->lock);
    const int number = inotify_add_watch(state_->queue.Number(), ResolvePath(folder).c_str(),
                                         State::kArrivals | State::kWriting | IN_ONLYDIR);
    if (number < 0) return std::nullopt;
    state_->folders.insert(number);
    return number;
}

bool FolderWatch::HasWriter(int folder, const std::string& name) {
    const std::lock_guard guard(state_->lock);
    const auto file = state_->unfinished.find({folder, name});
    if (file == state_->unfinished.end()) return false;
    const bool isOpened = file->second;
    // A hard link appears without being opened. Whoever opens it from now on may only read it.
    if (!isOpened) state_->unfinished.erase(file);
    return isOpened;
}

std::vector<FolderEvent> FolderWatch::Wait(std::optional<std::chrono::milliseconds> time) {
    std::array<pollfd, 2> places = {{{state_->queue.Number(), POLLIN, 0}, {state_->bell.Number(), POLLIN, 0}}};
    std::vector<FolderEvent> events;
    const auto start = std::chrono::steady_clock::now();
    while (events.empty()) {
        int left = -1;
        if (time) {
            const auto passed = std::chrono::steady_clock::now() - start;
            left = static_cast<int>(
                std::max<int64_t>(std::chrono::ceil<std::chrono::milliseconds>(*time - passed).count(), 0));
        }
        const int ready = poll(places.data(), places.size(), left);
        if (ready == 0 || (ready < 0 && errno != EINTR)) break;
        if (ready > 0 && places[1].revents) {
            state_->bell.Quiet();
            break;
        }
        alignas(inotify_event) std::array<char, 64 * 1024> buffer;
        for (ssize_t got; (got = read(state_->queue.Number(), buffer.data(), buffer.size())) > 0;) {
            for (const char* at = buffer.data(); at < buffer.data() + got;) {
                const auto& event = *reinterpret_cast<const inotify_event*>(at);
                state_->Take(event, events);
                at += sizeof event + event.len;
            }
        }
    }
    return events;
}

void FolderWatch::Wake() {
    state_->bell.Ring();
}

}  // namespace weft
