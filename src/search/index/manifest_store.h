// ManifestStore: the manifests of an index, and which of them is current. A crash at any
// moment leaves the old state current or the new one, whole.
#pragma once

#include <cstdint>
#include <filesystem>
#include <utility>
#include <vector>

#include "base/async/fair_mutex.h"
#include "search/index/app_error.h"
#include "search/index/manifest.h"

namespace brask::search {

struct ManifestMeta {
  ManifestId manifest_id;
  std::uint64_t generation = 0;
};

// For any number of tasks. Everything throws AppError. Stores on one directory, and other
// processes, aren't kept apart: whoever writes through several needs a lock of his own.
class ManifestStore {
 public:
  // Makes the directory when it is missing.
  explicit ManifestStore(const std::filesystem::path& index);

  // An empty manifest when none was ever published, and when the pointer to it is blank.
  Manifest load_current() const;
  Manifest load_manifest(const ManifestId& id) const;

  // Writes the manifest and makes it current. An id can't be used again for another one.
  void publish(const Manifest& manifest);
  // The same if `expected` is current; false, and nothing is published, if it isn't.
  bool publish_if_current(const ManifestId& expected, const Manifest& manifest);

  // Gives what `look` gives for the current manifest. Somebody else may be replacing it at this
  // moment, and removing its segments: then for the next one.
  auto with_current(const auto& look) const {
    for (Manifest manifest = load_current();;) {
      try {
        return look(manifest);
      } catch (const AppError&) {
        Manifest now = load_current();
        if (now == manifest) throw;
        manifest = std::move(now);
      }
    }
  }

  // By generation. One that can't be read has the name of its file and generation 0.
  std::vector<ManifestMeta> list_manifests() const;

  // Refuses the current one. One that isn't there is no error.
  void remove_manifest(const ManifestId& id);

 private:
  std::filesystem::path path_of(const ManifestId& id) const;
  void write(const Manifest& manifest);
  void activate(const ManifestId& id);

  const std::filesystem::path current_;
  const std::filesystem::path manifests_;
  FairMutex writing_;
};

}  // namespace brask::search
