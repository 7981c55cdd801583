/*
 * Works out which manifests, segments and delete segments can go, and removes them in a separate
 * step. Planning first decides which manifests stay, gathers the ids these name together with the
 * pinned ones, and then lists every directory on disk that isn't among them. execute follows the
 * finished plan without looking at the manifests again, so a plan shouldn't outlive a change to
 * the index.
 */
#include "search/index/reclaimer.h"

#include <algorithm>
#include <set>

#include "base/files/entries_in.h"
#include "search/index/app_error.h"

namespace brask::search {

namespace {

namespace fs = std::filesystem;

// So many manifests stay besides the newest.
constexpr std::size_t kOlderManifests = 1;

}  // namespace

std::vector<GcCandidate> plan_with_pins(const fs::path& index, const ManifestStore& store,
                                        const Pins& pins) {
  const ManifestId current = store.load_current().manifest_id;
  std::vector<GcCandidate> plan;
  std::vector<Manifest> manifests;
  for (const ManifestMeta& meta : store.list_manifests()) {
    try {
      manifests.push_back(store.load_manifest(meta.manifest_id));
    } catch (const AppError&) {
      // Without the current manifest its segments would look unreachable and be planned for
      // removal.
      if (meta.manifest_id == current) throw;
      plan.push_back({GcCandidate::manifest, meta.manifest_id});  // nobody can read it
    }
  }

  std::set<std::string> live_segments = pins.segments, live_deletes = pins.delete_segments;
  for (std::size_t at = 0; at < manifests.size(); ++at) {
    const Manifest& manifest = manifests[at];
    // Counts from the end, where the newest are expected: of five manifests, those at 3 and 4
    // stay. Adding on the left avoids a subtraction that would wrap around with a single manifest.
    const bool stays = at + kOlderManifests + 1 >= manifests.size() ||
                       manifest.manifest_id == current ||
                       pins.manifests.contains(manifest.manifest_id);
    if (!stays) {
      plan.push_back({GcCandidate::manifest, manifest.manifest_id});
      continue;
    }
    for (const SegmentRef& segment : manifest.active_segments) live_segments.insert(segment.id);
    for (const DeleteSegmentRef& segment : manifest.active_delete_segments) {
      live_deletes.insert(segment.id);
    }
  }
  const auto add_unreachable = [&](GcCandidate::Kind kind, const char* directory,
                                   const std::set<std::string>& live) {
    for (const fs::path& path : entries_in(index / directory)) {
      const std::string id = path.filename();
      std::error_code gone;
      // Asks about the entry itself, not what a link points to, so links are never planned. An
      // entry that has vanished meanwhile counts as no directory instead of throwing.
      const bool is_directory = fs::is_directory(fs::symlink_status(path, gone));
      if (is_directory && !live.contains(id)) plan.push_back({kind, id});
    }
  };
  add_unreachable(GcCandidate::segment, "segments", live_segments);
  add_unreachable(GcCandidate::delete_segment, "deletes", live_deletes);
  // Kinds sort as the enum declares them, and execute removes in this order.
  std::ranges::sort(plan);
  return plan;
}

void execute(const std::vector<GcCandidate>& plan, ManifestStore& manifests, SegmentStore& segments,
             DeleteStore& deletes) {
  for (const GcCandidate& item : plan) {
    switch (item.kind) {
      case GcCandidate::segment:
        segments.remove_segment(item.id);
        break;
      case GcCandidate::delete_segment:
        deletes.remove_delete_segment(item.id);
        break;
      case GcCandidate::manifest:
        manifests.remove_manifest(item.id);
        break;
    }
  }
}

}  // namespace brask::search
