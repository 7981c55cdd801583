// What others than the turns that go have put aside by "git stash" since these began. The files are
// as committed after that, or gone, and no command of the turns has done it.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "changes/rewind/retired_work.h"

namespace brask {

// By git's ids; empty where there is no file.
struct ParkedFile {
  std::string committed, parked;
};
struct ParkedFiles {
  std::uint64_t time_s = 0;
  std::map<std::string, ParkedFile> files = {};  // by their paths from the top
};

// Of what is still in the stash.
std::vector<ParkedFiles> parked_by_others(const RetiredWork& work);

}  // namespace brask
