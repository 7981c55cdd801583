// PublicCatalogService: the public catalogue of models that this machine goes by.
//
// It is the last one downloaded, which lies in a cache file that all daemons share, else a
// small one that is built in. So there always is one, also without any network.
#pragma once

#include <atomic>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "base/async/fair_guarded.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/files/json_file.h"
#include "base/rpc/event_bus.h"
#include "models/public_catalog/provider_catalog.h"
#include "models/public_catalog/public_catalog.h"

namespace brask {

// Where new versions come from: an address, or a file of this machine.
struct CatalogOrigin {
  std::string url;
  std::filesystem::path file;  // counts when it isn't empty

  // What MARIVEX_MODELS_DEV_PATH or MARIVEX_MODELS_DEV_URL says, else the public service.
  static CatalogOrigin from_environment();
};

enum class ModelsDevRefreshStatus { updated, unchanged, throttled };
constexpr auto words(ModelsDevRefreshStatus) {
  return std::array{"updated", "unchanged", "throttled"};
}

// For any number of tasks. "ai://model-catalog-updated" tells of every change.
class PublicCatalogService {
 public:
  struct Snapshot {
    std::shared_ptr<const PublicCatalog> catalog;  // never null
    std::string revision;                          // the SHA-256 of the document
    CatalogSource source = CatalogSource::bundle;
  };

  explicit PublicCatalogService(std::filesystem::path cache_file,
                                CatalogOrigin origin = CatalogOrigin::from_environment())
      : cache_file_(std::move(cache_file)), origin_(std::move(origin)) {}

  // Reads files only the first time.
  Snapshot current() const;
  // Which one that is, and what it has, for the application.
  Json status() const;

  // The document itself, with all that a PublicCatalog leaves out. Nothing when it was downloaded
  // longer ago than that.
  std::optional<std::string> document(Duration oldest) const;

  // Downloads the newest catalogue, unless somebody tried that a moment ago. Throws Failure
  // when it can't be had; the one in use stays. Gives the "outcome" and the "status" then.
  Json refresh(const EventBus& events);
  // Does so in the background, if the last download is some hours old.
  void refresh_soon(const EventBus& events);

 private:
  struct Known {
    std::optional<Snapshot> snapshot;
    std::optional<JsonFileStamp> stamp;  // of the cache file as it was then
  };
  struct Background {
    std::optional<Deadline> started;
    Task<> task;
  };

  Snapshot load() const;
  bool take_new(const EventBus& events);
  bool is_younger_than(Duration age) const;
  using LastAttempt = FairGuarded<std::optional<Deadline>>;
  ModelsDevRefreshStatus fetch(const LastAttempt::Held& last_attempt, bool even_if_fresh);

  const std::filesystem::path cache_file_;
  const CatalogOrigin origin_;
  mutable FairMutex loading_;
  mutable Guarded<Known> known_;
  LastAttempt last_attempt_;  // held by whoever downloads
  std::atomic<bool> refresh_runs_ = false;
  Guarded<Background> background_;  // last, so that it ends first
};

}  // namespace brask
