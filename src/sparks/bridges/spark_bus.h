// SparkBus: what Sparks may ask of the rest of the application, by methods such as
// "bus.items.list".
#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/async/task.h"
#include "base/rpc/event_bus.h"
#include "sparks/bridges/spark_schedules.h"
#include "sparks/store/spark_store.h"
#include "work/items/item_ledger.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

struct BusCapability {
  std::string_view name, title;
  SparkPermission permission;  // that it takes
};
// Null when there is none of that name.
const BusCapability* find_bus_capability(std::string_view name);

// For any number of tasks.
class SparkBus {
 public:
  SparkBus(const SparkStore& store, SparkSchedules& schedules, const ItemLedger& items,
           const WorkspaceStore& workspaces, EventBus events)
      : store_(store),
        schedules_(schedules),
        items_(items),
        workspaces_(workspaces),
        events_(std::move(events)) {}

  // Throws Failure when the Spark may not, or something goes wrong.
  Json call(const std::string& spark, std::string_view method, const Json& params);

  // Tells Sparks what happens to workspaces, if they have asked for that.
  void start();
  void stop() { task_ = {}; }
  void forget(const std::string& spark) { subscriptions_.lock()->erase(spark); }

 private:
  Json active_workspace() const;
  Json subscribe(const std::string& spark, const Json& params);
  void forward_events(EventBus::Receiver all);
  bool may_hear(const std::string& spark) const;

  const SparkStore& store_;
  SparkSchedules& schedules_;
  const ItemLedger& items_;
  const WorkspaceStore& workspaces_;
  const EventBus events_;
  Guarded<std::map<std::string, std::vector<std::string>>> subscriptions_;
  Task<> task_;
};

// "bus.items.*": the list of what is to be done, to which a Spark speaks as itself, and never as
// the user. Throws Failure.
Json call_items(const ItemLedger& items, const EventBus& events, const std::string& spark,
                std::string_view operation, const Json& params);

// Pauses, resumes, cancels or triggers a scheduled job.
Json change_schedules(SparkSchedules& schedules, const std::string& spark,
                      std::string_view operation, const Json& params);

}  // namespace brask
