// Clean-up: finds and removes what no state of an index that is still wanted names.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "search/index/delete_store.h"
#include "search/index/manifest_store.h"
#include "search/index/segment_store.h"
#include "search/index/snapshots.h"

namespace brask::search {

enum class GcCandidateKind { segment, delete_segment, manifest };

struct GcCandidate {
  GcCandidateKind kind;
  std::string id;
  std::filesystem::path path;
  std::string reason;
  std::uint64_t bytes = 0;  // as far as known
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
