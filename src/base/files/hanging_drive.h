// For tests: a drive of which nobody answers for its files.
#pragma once

#include <fcntl.h>
#include <sys/mount.h>

#include <filesystem>
#include <string>

#include "base/async/descriptor.h"

namespace brask {

// Hides the directory while it is there. Only root can have one.
class HangingDrive {
 public:
  explicit HangingDrive(const std::filesystem::path& directory)
      : path_(directory), drive_(::open("/dev/fuse", O_RDWR | O_CLOEXEC)) {
    const std::string options =
        "fd=" + std::to_string(drive_.get()) + ",rootmode=40000,user_id=0,group_id=0";
    if (drive_ && ::mount("hangs", path_.c_str(), "fuse", 0, options.c_str()) != 0) drive_.close();
  }
  HangingDrive(const HangingDrive&) = delete;
  HangingDrive& operator=(const HangingDrive&) = delete;
  // Whoever waits there gets an error.
  ~HangingDrive() {
    if (!drive_) return;
    drive_.close();
    ::umount2(path_.c_str(), MNT_DETACH);
  }

  explicit operator bool() const { return static_cast<bool>(drive_); }

 private:
  const std::filesystem::path path_;
  Descriptor drive_;
};

}  // namespace brask
