// ModelPools: models that stand for each other under one name.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "base/async/fair_mutex.h"
#include "models/catalog/model_catalog.h"
#include "settings/storage_roots.h"

namespace brask {

// Which member of a pool a session works with.
struct ModelPoolBinding {
  std::string pool_id;
  std::string model_id;
  std::string configuration_fingerprint;  // of the pool as it was then
  std::uint64_t generation = 1;           // counts the bindings of a session

  static void fields(auto& f, auto& it) {
    f("poolId", it.pool_id, required);
    f("modelId", it.model_id, required);
    f("configurationFingerprint", it.configuration_fingerprint, required);
    f("generation", it.generation, required);
  }
  bool operator==(const ModelPoolBinding&) const = default;
};

// Changes with the id, the strategy and the members of a pool, but not with its name.
std::string pool_fingerprint(const ModelPoolDefinition& pool);

// The pools stand in the settings. For any task; every call may throw Failure.
class ModelPools {
 public:
  // The settings and the models have to outlive it.
  ModelPools(ConfigStore& settings, const DaemonModelCatalog& models, const StorageRoots& roots)
      : settings_(settings), models_(models), file_(roots.user_root / "model_pools.json") {}

  ModelPoolDocument document() const;
  ModelPoolDefinition find(std::string_view id) const;
  // To the first member, also while that can't be used: it is the user's choice, and others only
  // stand in for it. Nothing when the pool has none.
  std::optional<ModelPoolBinding> bind(std::string_view id) const;

  // A pool without an id is a new one, and gets one. Gives all pools, like the next.
  ModelPoolDocument save(ModelPoolDefinition pool, const EventBus& events);
  // It's no failure when there is no such pool.
  ModelPoolDocument remove(const std::string& id, const EventBus& events);

  // How each member of a pool stands.
  JsonArray status(std::string_view id) const;
  // The user says that the model works again.
  void retry(const std::string& model_id, const EventBus& events);

 private:
  ModelPoolDocument read(const Json* stored) const;
  ModelPoolDocument change(const std::function<void(ModelPoolDocument&)>& change,
                           const EventBus& events);

  ConfigStore& settings_;
  const DaemonModelCatalog& models_;
  const std::filesystem::path file_;  // where older versions have the pools
  FairMutex writing_;
  Guarded<std::set<std::string, std::less<>>> retried_;
};

}  // namespace brask
