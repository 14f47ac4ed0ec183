// All files as if they lay in a cloud that is mounted as a folder: without hard links and without renaming that spares
// an existing file, and with a new number for a file that gets another name.
#pragma once

namespace weft::test {

/// While it lives.
class MountedCloud {
  public:
    MountedCloud();
    MountedCloud(const MountedCloud&) = delete;
    ~MountedCloud();
};

}  // namespace weft::test
