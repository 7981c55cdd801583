// Clean-up: finds and removes what no state of an index that is still wanted names.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "search/index/delete_store.h"
#include "search/index/manifest_store.h"
#include "search/index/segment_store.h"
#include "search/index/snapshots.h"

namespace brask::search {

struct GcCandidate {
  enum Kind { delete_segment, manifest, segment } kind;
  std::string id;

  auto operator<=>(const GcCandidate&) const = default;
};

// The current manifest, the one before it and those that are pinned stay, with all that
// they name. Whoever calls this makes sure that nobody is writing what no manifest names
// yet and isn't pinned. Changes nothing; throws AppError.
std::vector<GcCandidate> plan_with_pins(const std::filesystem::path& index,
                                        const ManifestStore& manifests, const Pins& pins);

// Removes what was planned, in that order, up to the first failure.
void execute(const std::vector<GcCandidate>& plan, ManifestStore& manifests, SegmentStore& segments,
             DeleteStore& deletes);

}  // namespace brask::search
