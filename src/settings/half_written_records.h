// Where all our programs note what they have half written, so that the next one to begin removes
// it.
#pragma once

#include "base/files/half_written.h"
#include "settings/storage_roots.h"

namespace brask {

// To be called while the process has one thread only.
inline void record_half_written(const StorageRoots& roots) {
  record_half_written(roots.user_data_dir / "half_written");
}

}  // namespace brask
