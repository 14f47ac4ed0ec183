#pragma once

#include <sys/resource.h>

#include <csignal>

namespace weft::test {

/// While it lives, no file of this process grows above that size, as if the disk were full.
class FullDisk {
  public:
    explicit FullDisk(rlim_t size) {
        std::signal(SIGXFSZ, SIG_IGN);
        Limit(size);
    }
    FullDisk(const FullDisk&) = delete;
    ~FullDisk() { Limit(RLIM_INFINITY); }

  private:
    static void Limit(rlim_t size) {
        const rlimit limit{size, RLIM_INFINITY};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
};

}  // namespace weft::test
