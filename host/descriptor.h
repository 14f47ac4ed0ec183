// For host/ itself: a number that the system gave, closed with the object, and a bell that wakes a poll.
#pragma once

#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <system_error>
#include <utility>

namespace weft {

class Descriptor {
  public:
    explicit Descriptor(int number = -1) : number_(number) {}
    Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        std::swap(number_, other.number_);
        return *this;
    }
    ~Descriptor() { Close(); }

    void Close() {
        if (number_ >= 0) close(std::exchange(number_, -1));
    }
    [[nodiscard]] int Detach() { return std::exchange(number_, -1); }
    int Number() const { return number_; }
    bool IsOpen() const { return number_ >= 0; }

  private:
    int number_;
};

/// Readable from Ring until Quiet, however often it rang.
class Bell {
  public:
    Bell() : end_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
        if (!end_.IsOpen()) throw std::system_error(errno, std::system_category());
    }
    void Ring() { (void)!eventfd_write(end_.Number(), 1); }
    void Quiet() {
        eventfd_t rings;
        (void)!eventfd_read(end_.Number(), &rings);
    }
    int Number() const { return end_.Number(); }

  private:
    Descriptor end_;
};

}  // namespace weft
