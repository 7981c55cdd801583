/*
 * Keeps each manifest as a JSON file of its own, and the name of the current one in a small
 * pointer file. Publishing writes the manifest first and moves the pointer last, so the pointer
 * doesn't name a file that is yet to be written. Publishing and removing hold one mutex from start
 * to end, and write() and activate() count on their caller for it. Loading takes no lock and just
 * follows the pointer.
 */
#include "search/index/manifest_store.h"

#include <algorithm>
#include <optional>
#include <string>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/text/trim.h"
#include "search/index/app_error.h"
#include "search/index/artifacts.h"
#include "search/index/summed_file.h"

namespace brask::search {

namespace {

constexpr const char* kExtension = ".json";

std::optional<std::string> read(const std::filesystem::path& path) {
  return with_io_errors([&] { return read_file(path, kAnySize); });
}

Manifest decode(const std::filesystem::path& path, const std::string& text) {
  return decoded<Manifest>(text, "manifest " + path.string());
}

Manifest load(const std::filesystem::path& path) {
  Manifest manifest = decode(path, read_needed(path));
  // The id inside has to match the name of the file, so a manifest that was copied or renamed to
  // another id is refused.
  if (manifest.manifest_id != path.stem()) throw bad_index(path.string() + " is damaged");
  return manifest;
}

}  // namespace

ManifestStore::ManifestStore(const std::filesystem::path& index)
    : current_(index / "CURRENT_MANIFEST"), manifests_(index / "manifests") {
  with_io_errors([&] { std::filesystem::create_directories(manifests_); });
}

std::filesystem::path ManifestStore::path_of(const ManifestId& id) const {
  return artifact_path(manifests_, id, kExtension);
}

Manifest ManifestStore::load_current() const {
  const auto pointer = read(current_);
  if (!pointer) return {};
  const std::string_view name = trim(*pointer);
  // The pointer holds the name with its extension, so it doesn't go through path_of(), which would
  // add another.
  return name.empty() ? Manifest() : load(artifact_path(manifests_, std::string(name)));
}

Manifest ManifestStore::load_manifest(const ManifestId& id) const { return load(path_of(id)); }

void ManifestStore::publish(const Manifest& manifest) {
  const auto held = writing_.lock();
  write(manifest);
  activate(manifest.manifest_id);
}

bool ManifestStore::publish_if_current(const ManifestId& expected, const Manifest& manifest) {
  const auto held = writing_.lock();
  write(manifest);
  // The manifest is already on the disk here. After a false it stays there without being current,
  // and a later try with the same content finds it and goes on.
  if (load_current().manifest_id != expected) return false;
  activate(manifest.manifest_id);
  return true;
}

void ManifestStore::write(const Manifest& manifest) {
  const std::filesystem::path path = path_of(manifest.manifest_id);
  if (const auto present = read(path)) {
    // Stays empty when the file can't be decoded, and then the file is replaced below. Equal
    // content makes the call do nothing, which lets a publish be repeated; other content under the
    // same id is an error.
    std::optional<Manifest> known;
    try {
      known = decode(path, *present);
    } catch (const AppError&) {
      // Nobody can read it, so nobody misses it; but the current one has to be looked at.
      if (load_current().manifest_id == manifest.manifest_id) throw;
    }
    if (known == manifest) return;
    if (known) throw bad_index("manifest id collision for " + manifest.manifest_id);
  }
  with_io_errors([&] { replace_file(path, write_record_pretty(manifest)); });
}

void ManifestStore::activate(const ManifestId& id) {
  if (!std::filesystem::exists(path_of(id))) {
    throw bad_index("candidate manifest " + id + " is not available");
  }
  with_io_errors([&] { replace_file(current_, id + kExtension + "\n"); });
}

std::vector<ManifestMeta> ManifestStore::list_manifests() const {
  std::vector<ManifestMeta> found;
  with_io_errors([&] {
    for (const auto& entry : std::filesystem::directory_iterator(manifests_)) {
      if (entry.path().extension() != kExtension) continue;
      const auto text = read_file(entry.path());
      if (!text) continue;  // it was removed just now
      try {
        const Manifest manifest = parse_record<Manifest>(*text);
        found.push_back({manifest.manifest_id, manifest.generation});
      } catch (const JsonError&) {
        found.push_back({entry.path().stem(), 0});
      }
    }
  });
  // Manifests that couldn't be parsed have generation 0 and so come to the front.
  std::ranges::stable_sort(found, {}, &ManifestMeta::generation);
  return found;
}

void ManifestStore::remove_manifest(const ManifestId& id) {
  const auto held = writing_.lock();
  // The check and the removal share the lock, so no publish through this store can make the
  // manifest current between them.
  if (load_current().manifest_id == id) {
    throw bad_index("refusing to remove current manifest " + id);
  }
  with_io_errors([&] { std::filesystem::remove(path_of(id)); });
}

}  // namespace brask::search
