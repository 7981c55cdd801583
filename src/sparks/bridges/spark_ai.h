// SparkAi: the user's models for Sparks, as far as their permissions go.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/async/background_tasks.h"
#include "base/rpc/event_bus.h"
#include "models/catalog/model_catalog.h"
#include "settings/config/config_store.h"
#include "sparks/bridges/call_rates.h"
#include "sparks/store/spark_store.h"

namespace brask {

struct SparkAiMessage {
  std::string role;
  std::string content;

  static void fields(auto& f, auto& it) {
    f("role", it.role, required);
    f("content", it.content, required);
  }
};

struct SparkAiRequest {
  std::string spark;
  std::string stream;  // what events call the answer; empty when nobody listens
  std::vector<SparkAiMessage> messages;
  std::optional<std::string> system_prompt;
  std::optional<std::string> model;
  std::optional<std::uint32_t> max_tokens;
  std::optional<double> temperature;
};

// For any number of tasks. Throws Failure.
class SparkAi {
 public:
  SparkAi(const SparkStore& store, const ConfigStore& config, const DaemonModelCatalog& models,
          EventBus events)
      : store_(store), config_(config), models_(models), events_(std::move(events)) {}

  // The models that a Spark may ask, for its page to choose from.
  Json models(const std::string& spark) const;

  // Waits for the answer: its text and what it has used up. One that was cut at a limit says
  // "truncated"; what the service refuses or filters fails.
  Json complete(const SparkAiRequest& request);
  // Returns at once. The answer comes as events.
  void chat(const SparkAiRequest& request);

  void cancel(const std::string& spark, const std::string& stream);
  void cancel_all(const std::string& spark);
  void close();

 private:
  struct Plan;
  using Stream = std::pair<std::string, std::string>;  // the ids of a Spark and of its stream
  using Cancelling = std::shared_ptr<const CancelToken>;

  Plan plan(const SparkAiRequest& request);
  // Ends the stream that has had its id until now.
  Cancelling begin(const SparkAiRequest& request, const CancelToken& parent);
  // Runs in a task whose cancelling ends the stream.
  Json run(const SparkAiRequest& request, const Plan& plan, const Cancelling& cancelling);
  Json answer(const SparkAiRequest& request, const Plan& plan) const;
  void finish(const SparkAiRequest& request, const Cancelling& cancelling, std::string_view type,
              Json data);
  void emit(const SparkAiRequest& request, std::string_view type, Json data) const;

  const SparkStore& store_;
  const ConfigStore& config_;
  const DaemonModelCatalog& models_;
  const EventBus events_;
  CallRates rates_;
  Guarded<std::map<Stream, Cancelling>> running_;
  BackgroundTasks tasks_;
};

}  // namespace brask
