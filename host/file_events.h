// For host/ itself: what happens to single files while they are followed.
//
// Users have few of the system's queues, so that a process has one for all.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace weft {

class FollowedFile {
  public:
    struct Events {
        uint32_t writes = 0, touches = 0;  ///< touches: of times, owners, permissions, links
        uint32_t moves = 0;                ///< to other names, by which others may have it now
    };

    /// From now on.
    explicit FollowedFile(const std::string& nativePath);
    FollowedFile(const FollowedFile&) = delete;
    ~FollowedFile();

    /// Null when the system cannot tell.
    std::optional<Events> Seen() const;

  private:
    int watch_ = -1;
    Events before_;
};

}  // namespace weft
