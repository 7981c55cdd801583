#include "sparks/bridges/spark_bus.h"

#include <algorithm>

#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

constexpr std::string_view kIdentityEvent = "workspace-identity-changed";

constexpr BusCapability kCapabilities[] = {
    {"items.read", "ItemsRead", SparkPermission::brask_items},
    {"items.write", "ItemsWrite", SparkPermission::brask_items},
    {"workspace.read", "WorkspaceRead", SparkPermission::brask_workspace},
    {"workspace.subscribe", "WorkspaceSubscribe", SparkPermission::brask_workspace},
    {"schedule.run", "ScheduleRun", SparkPermission::schedule},
};

// With the capability that each takes.
constexpr std::pair<std::string_view, std::string_view> kMethods[] = {
    {"bus.items.get", "items.read"},
    {"bus.items.list", "items.read"},
    {"bus.items.read", "items.read"},
    {"bus.items.create", "items.write"},
    {"bus.items.write", "items.write"},
    {"bus.items.update", "items.write"},
    {"bus.items.close", "items.write"},
    {"bus.items.comment", "items.write"},
    {"bus.workspace.read", "workspace.read"},
    {"bus.workspace.active", "workspace.read"},
    {"bus.workspace.list", "workspace.read"},
    {"bus.workspace.subscribe", "workspace.subscribe"},
    {"bus.workspace.unsubscribe", "workspace.subscribe"},
    {"bus.schedule.register", "schedule.run"},
    {"bus.schedule.list", "schedule.run"},
    {"bus.schedule.pause", "schedule.run"},
    {"bus.schedule.resume", "schedule.run"},
    {"bus.schedule.cancel", "schedule.run"},
    {"bus.schedule.trigger", "schedule.run"},
};

[[noreturn]] void deny(const std::string& spark, const std::string& reason) {
  throw Failure(fill_in("Brask Bus access denied for spark '{}': {}", spark, reason));
}

Json records(const std::vector<const WorkspaceInfoDto*>& workspaces) {
  JsonArray all;
  for (const WorkspaceInfoDto* workspace : workspaces) all.push_back(to_json(*workspace));
  return all;
}

Json call_schedules(SparkSchedules& schedules, const std::string& spark, std::string_view operation,
                    const Json& params) {
  if (operation == "register") {
    const bool sets_status = params["paused"].boolean().has_value();
    return to_json(schedules.add(read_schedule_request(spark, params), sets_status));
  }
  if (operation == "list") return {{"jobs", to_json(schedules.list(spark))}};
  return change_schedules(schedules, spark, operation, params);
}

}  // namespace

const BusCapability* find_bus_capability(std::string_view name) {
  const auto found = std::ranges::find(kCapabilities, name, &BusCapability::name);
  return found == std::end(kCapabilities) ? nullptr : found;
}

Json change_schedules(SparkSchedules& schedules, const std::string& spark,
                      std::string_view operation, const Json& params) {
  if (operation == "cancel" && params["all"].boolean() == true) {
    return {{"cancelled", schedules.remove_all(spark)}};
  }
  const auto id = trimmed_text(first_member(params, {"jobId", "job_id", "id"}));
  if (!id) throw Failure("Missing 'jobId' parameter");
  if (operation == "cancel") return {{"cancelled", schedules.remove(spark, *id)}, {"jobId", *id}};
  if (operation == "trigger") return schedules.run(spark, *id);
  return to_json(schedules.set_status(
      spark, *id,
      operation == "pause" ? SparkScheduleStatus::paused : SparkScheduleStatus::active));
}

Json SparkBus::call(const std::string& spark, std::string_view method, const Json& params) {
  const std::string_view name = trim(method);
  const auto known = std::ranges::find(kMethods, name, [](const auto& it) { return it.first; });
  if (known == std::end(kMethods)) {
    deny(spark, fill_in("unknown brask bus method: {}", name));
  }
  const SparkPermission needed = find_bus_capability(known->second)->permission;
  store_.require(spark, needed,
                 fill_in("Brask Bus access denied for spark '{}': brask bus capability {} requires "
                         "permission {}",
                         spark, known->second, to_word(needed)));
  const std::string_view operation = name.substr(name.rfind('.') + 1);
  switch (needed) {
    case SparkPermission::brask_items:
      return call_items(items_, events_, spark, operation, params);
    case SparkPermission::schedule:
      return call_schedules(schedules_, spark, operation, params);
    default:
      break;
  }
  const auto catalog = workspaces_.catalog_snapshot();
  if (operation == "subscribe") return subscribe(spark, params);
  if (operation == "unsubscribe") {
    return {{"unsubscribed", subscriptions_.lock()->erase(spark) > 0}};
  }
  if (operation != "list") {
    return {{"active", active_workspace()}, {"openedCount", catalog->opened().size()}};
  }
  return {{"active", active_workspace()},
          {"opened", records(catalog->opened())},
          {"recent", records(catalog->recent())}};
}

Json SparkBus::active_workspace() const { return to_json(workspaces_.get_active()); }

Json SparkBus::subscribe(const std::string& spark, const Json& params) {
  std::vector<std::string> topics;
  for (const Json& topic : elements(params["topics"])) {
    if (auto text = trimmed_text(topic)) topics.push_back(*std::move(text));
    if (topics.size() == 64) break;
  }
  if (topics.empty()) topics.emplace_back(kIdentityEvent);
  (*subscriptions_.lock())[spark] = topics;
  return {{"subscribed", true},
          {"topics", JsonArray(topics.begin(), topics.end())},
          {"active", active_workspace()}};
}

void SparkBus::start() {
  const CancelShield shield;
  task_ = spawn([this, all = events_.subscribe()]() mutable { forward_events(std::move(all)); });
}

// Since it has asked, the user may have taken its permission back.
bool SparkBus::may_hear(const std::string& spark) const {
  try {
    store_.require(spark, SparkPermission::brask_workspace, "It may not");
    return true;
  } catch (const Failure&) {
    return false;
  }
}

void SparkBus::forward_events(EventBus::Receiver all) {
  for (;;) {
    const auto received = wait_for(all);
    if (received.index() == 2) return;
    const auto* event = std::get_if<0>(&received);
    if (!event || (*event)->name != kIdentityEvent) continue;
    std::vector<std::string> sparks;
    for (const auto now = subscriptions_.lock(); const auto& [spark, topics] : *now) {
      const bool wants = std::ranges::any_of(topics, [](const std::string& topic) {
        return topic == "*" || topic == "workspace" || topic == kIdentityEvent;
      });
      if (wants) sparks.push_back(spark);
    }
    for (const std::string& spark : sparks) {
      if (!may_hear(spark)) continue;
      events_.emit("spark://bus-event:" + spark, {{"type", "workspace.changed"},
                                                  {"event", (*event)->name},
                                                  {"payload", (*event)->payload},
                                                  {"timestamp", unix_milliseconds()}});
    }
  }
}

}  // namespace brask
