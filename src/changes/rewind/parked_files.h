// What others than the turns that go have put aside by "git stash" since these began. The files are
// as committed after that, or gone, and no command of the turns has done it.
#pragma once

#include <cstdint>
#include <vector>

#include "changes/rewind/between_moments.h"
#include "changes/rewind/retired_work.h"

namespace brask {

struct ParkedFiles {
  std::uint64_t time_s = 0;
  Differences files = {};  // from what was committed
};

// Of what is still in the stash.
std::vector<ParkedFiles> parked_by_others(const RetiredWork& work);

}  // namespace brask
