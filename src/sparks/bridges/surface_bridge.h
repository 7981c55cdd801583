// SurfaceBridge: questions to the pages of Sparks, which the application shows and answers for.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "base/async/watched.h"
#include "base/rpc/event_bus.h"
#include "sparks/store/spark_store.h"

namespace brask {

// For any number of tasks. Everything throws Failure, whose text begins with a code such as
// "TIMEOUT" unless it is the page's own.
class SurfaceBridge {
 public:
  SurfaceBridge(const SparkStore& store, EventBus events)
      : store_(store), events_(std::move(events)) {}

  // Whether the application listens. When it stops, nobody waits for it any longer.
  void mark_ready(bool ready);
  // The answer to a question. One that comes too late is dropped.
  void report(std::string_view request, bool success, const Json& result,
              const std::optional<std::string>& error);

  // The tools that pages offer to agents: those of one Spark, or of all. Without the application,
  // what the Sparks declare.
  Json list_agent_tools(const std::optional<std::string>& spark);

  struct Invocation {
    std::string spark;
    std::string tool;
    Json params;
    bool wakes = true;  // a Spark that isn't open
    std::optional<std::uint64_t> timeout_ms;
  };
  Json invoke_agent_tool(const Invocation& call);

 private:
  using Answer = std::variant<std::monostate, Json, std::string>;  // the last is a fault
  using Waiting = std::shared_ptr<Watched<Answer>>;

  Json ask(std::string_view action, std::string_view description, JsonObject payload,
           std::chrono::milliseconds limit);

  const SparkStore& store_;
  const EventBus events_;
  std::atomic<bool> ready_ = false;
  std::atomic<std::uint64_t> last_request_ = 0;
  Guarded<std::map<std::string, Waiting, std::less<>>> waiting_;
};

// The tools that installed Sparks declare, as agents read them.
JsonArray declared_agent_tools(const SparkStore& store, const std::optional<std::string>& spark);

}  // namespace brask
