// Cage: the system holds a program to looking around, whatever it is.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <vector>

#include "base/async/descriptor.h"
#include "base/files/temporary_directory.h"

namespace brask {

// Who is in it, and whatever that starts, changes nothing but what lies in scratch() or in a place
// that is named, and reaches no server and no other process. It reads only what it is shown; but
// what files are called, all may know. None of that needs privileges.
class Cage {
 public:
  // Whether this system has one.
  static bool exists();

  enum class Shown { all, some, none };
  // `shows` says of an absolute path without links how much may be read there. Other `processes`
  // can be seen, with their command lines, when some program is to tell of them. Throws
  // std::system_error.
  Cage(const std::function<Shown(const std::filesystem::path&)>& shows, bool processes,
       const std::vector<std::filesystem::path>& changes = {});
  Cage(const Cage&) = delete;
  Cage& operator=(const Cage&) = delete;
  ~Cage();

  // Goes with the cage.
  const std::filesystem::path& scratch() const { return scratch_.path(); }

  // For this process and all that it starts from now on, for good. Gives the error. No more than
  // calls to the system, for a process that is about to become a program.
  int enter() const;

 private:
  void allow(const std::filesystem::path& place, std::uint64_t rights) const;
  void allow_reading(const std::filesystem::path& directory,
                     const std::function<Shown(const std::filesystem::path&)>& shows) const;

  const TemporaryDirectory scratch_;
  Descriptor rules_;
};

}  // namespace brask
