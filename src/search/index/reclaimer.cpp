#include "search/index/reclaimer.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "search/index/app_error.h"
#include "search/index/artifacts.h"

namespace brask::search {

namespace {

namespace fs = std::filesystem;

// So many manifests stay besides the newest.
constexpr std::size_t kOlderManifests = 1;

std::uint64_t size_of(const fs::path& file) {
  std::error_code unknown;
  const std::uint64_t size = fs::file_size(file, unknown);
  return unknown ? 0 : size;
}

// The directories in `parent` and the bytes of all files in each.
std::map<std::string, std::uint64_t> sizes_of_directories(const fs::path& parent) {
  std::map<std::string, std::uint64_t> sizes;
  if (!fs::is_directory(fs::symlink_status(parent))) return sizes;
  for (const auto& directory : fs::directory_iterator(parent)) {
    if (!directory.is_directory() || directory.is_symlink()) continue;
    std::uint64_t& size = sizes[directory.path().filename()];
    for (const auto& file : fs::recursive_directory_iterator(directory)) {
      if (file.is_regular_file() && !file.is_symlink()) size += file.file_size();
    }
  }
  return sizes;
}

}  // namespace

std::vector<GcCandidate> plan_with_pins(const fs::path& index, const ManifestStore& store,
                                        const Pins& pins) {
  const ManifestId current = store.load_current().manifest_id;
  std::vector<GcCandidate> plan;
  const auto add_manifest = [&](const ManifestId& id, const char* reason) {
    const fs::path path = artifact_path(index / "manifests", id, ".json");
    plan.push_back({GcCandidateKind::manifest, id, path, reason, size_of(path)});
  };

  std::vector<Manifest> manifests;
  for (const ManifestMeta& meta : store.list_manifests()) {
    try {
      manifests.push_back(store.load_manifest(meta.manifest_id));
    } catch (const AppError&) {
      if (meta.manifest_id == current) throw;
      add_manifest(meta.manifest_id, "unreadable non-current candidate manifest");
    }
  }

  // By name, what is known of each, from all manifests and then from the disk.
  std::map<std::string, std::uint64_t> segments, deletes;
  std::set<std::string> live_segments = pins.segments, live_deletes = pins.delete_segments;
  for (std::size_t at = 0; at < manifests.size(); ++at) {
    const Manifest& manifest = manifests[at];
    const bool stays = at + kOlderManifests + 1 >= manifests.size() ||
                       manifest.manifest_id == current ||
                       pins.manifests.contains(manifest.manifest_id);
    if (!stays) add_manifest(manifest.manifest_id, "superseded manifest outside retention window");
    for (const SegmentRef& segment : manifest.active_segments) {
      segments[segment.id] = segment.size_bytes;
      if (stays) live_segments.insert(segment.id);
    }
    for (const DeleteSegmentRef& segment : manifest.active_delete_segments) {
      deletes[segment.id] = segment.size_bytes;
      if (stays) live_deletes.insert(segment.id);
    }
  }
  const auto add_unreachable = [&](GcCandidateKind kind, const fs::path& directory,
                                   std::map<std::string, std::uint64_t>& known,
                                   const std::set<std::string>& live, const char* reason) {
    with_io_errors([&] {
      for (const auto& [id, size] : sizes_of_directories(directory)) known[id] = size;
    });
    for (const auto& [id, size] : known) {
      if (!live.contains(id))
        plan.push_back({kind, id, artifact_path(directory, id), reason, size});
    }
  };
  add_unreachable(GcCandidateKind::segment, index / "segments", segments, live_segments,
                  "segment is unreachable from retained manifests");
  add_unreachable(GcCandidateKind::delete_segment, index / "deletes", deletes, live_deletes,
                  "delete segment is unreachable from retained manifests");

  std::ranges::stable_sort(
      plan, {}, [](const GcCandidate& item) { return std::pair(item.path.native(), item.id); });
  return plan;
}

void execute(const std::vector<GcCandidate>& plan, ManifestStore& manifests, SegmentStore& segments,
             DeleteStore& deletes) {
  for (const GcCandidate& item : plan) {
    switch (item.kind) {
      case GcCandidateKind::segment:
        segments.remove_segment(item.id);
        break;
      case GcCandidateKind::delete_segment:
        deletes.remove_delete_segment(item.id);
        break;
      case GcCandidateKind::manifest:
        manifests.remove_manifest(item.id);
        break;
    }
  }
}

}  // namespace brask::search
