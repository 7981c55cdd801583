// SparkAgentRuns: agents that work for Sparks, on what their pages hand to them.
#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <tuple>
#include <vector>

#include "agent/turn/kernel_session.h"
#include "base/async/background_tasks.h"
#include "base/containers/bounded_lru_map.h"
#include "base/rpc/event_bus.h"
#include "models/catalog/model_catalog.h"
#include "sessions/usage/token_usage.h"
#include "settings/config/config_store.h"
#include "sparks/agents/agent_session.h"
#include "sparks/bridges/call_rates.h"
#include "sparks/store/spark_store.h"

namespace brask {

// For any number of tasks. Such an agent has no rights beyond its turn, and the model. Everything
// throws Failure, also for a Spark that may run none.
class SparkAgentRuns {
 public:
  // `sessions` are the directories that hold one for each Spark. New sessions get into the first.
  SparkAgentRuns(const SparkStore& store, std::vector<std::filesystem::path> sessions,
                 const ConfigStore& config, const DaemonModelCatalog& models, TokenUsage& usage,
                 EventBus events)
      : store_(store),
        sessions_(std::move(sessions)),
        config_(config),
        models_(models),
        usage_(usage),
        events_(std::move(events)) {}

  Json ensure_session(const std::string& spark, const Json& params);
  // Answers when the agent is at work. Asked again with the same id, it starts no other.
  Json start(const std::string& spark, const Json& params);
  void cancel(const std::string& spark, const std::string& session, const std::string& run);
  // What the agent has said last, and how it fares; also after a restart.
  Json text(const std::string& spark, const std::string& session, const std::string& run) const;
  std::size_t cancel_all(const std::string& spark);

  // Ends the runs of a Spark that is being deleted, and removes its sessions.
  void forget(const std::string& spark);
  void close() { tasks_.close(); }

 private:
  static constexpr std::size_t kMostRuns = 256;

  struct Run {
    std::string status = "running";
    std::string text;
    std::shared_ptr<DualInputQueue> queue;  // there as soon as the session is open
    bool is_cancelled = false;              // before that

    bool is_active() const { return status == "running"; }
    void cancel();
  };
  using Key = std::tuple<std::string, std::string, std::string>;  // of Spark, session and run
  using Runs = BoundedLruMap<Key, Run>;

  AgentPermissions needed_permissions(const std::string& spark) const;
  std::vector<std::filesystem::path> sessions_of(const std::string& spark) const;
  // Whether the run is new.
  bool reserve(const Key& key);
  void finish(const Key& key, std::string_view status, std::string text);

  const SparkStore& store_;
  const std::vector<std::filesystem::path> sessions_;
  const ConfigStore& config_;
  const DaemonModelCatalog& models_;
  TokenUsage& usage_;
  const EventBus events_;
  CallRates rates_;
  mutable Guarded<Runs> runs_{Runs(kMostRuns + 1)};
  BackgroundTasks tasks_;
};

}  // namespace brask
