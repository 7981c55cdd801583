// Automations: prompts that run by the clock, when a time has come, or when something has happened
// elsewhere; and what became of their runs.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/readable_items.h"
#include "base/json/record.h"
#include "work/schedules/prompt_target.h"
#include "work/schedules/schedule.h"

namespace brask {

enum class ConditionOp { equal, unequal, in, contains, exists, lacks };
constexpr auto words(ConditionOp) {
  return std::array{"=", "!=", "in", "contains", "exists", "!exists"};
}

// What has to hold for a member of an event, such as "action" or "body.sender.id".
struct EventCondition {
  std::string path;
  ConditionOp op{};
  std::optional<Json> value;

  static void fields(auto& f, auto& it) {
    f("path", it.path, required);
    f("op", it.op, required);
    f("value", it.value);
  }
};

enum class GithubEvent { pull_request, check_suite };
constexpr auto words(GithubEvent) { return std::array{"pull_request", "check_suite"}; }
constexpr auto old_words(GithubEvent) {
  return std::array{std::pair{"pr_event", GithubEvent::pull_request},
                    std::pair{"ci_status", GithubEvent::check_suite}};
}

struct WebhookTrigger {
  static constexpr std::string_view tag = "webhook";

  std::string path;
  std::string secret;  // only on its way to us: a digest of it is kept elsewhere
  bool wake_item_on_failure = true;
  std::vector<EventCondition> where;  // all of them have to hold

  static void fields(auto& f, auto& it) {
    f("path", it.path, required);
    f("secret", it.secret);
    f("wakeItemOnFailure", it.wake_item_on_failure);
    f("where", it.where, omit_if(it.where.empty()));
  }
};

struct GithubTrigger {
  static constexpr std::string_view tag = "github";

  std::string repository;  // "owner/name"
  std::vector<GithubEvent> events;
  bool wake_item_on_failure = true;
  std::vector<EventCondition> where;

  static void fields(auto& f, auto& it) {
    f("repository", it.repository, required);
    f("events", it.events, required);
    f("wakeItemOnFailure", it.wake_item_on_failure);
    f("where", it.where, omit_if(it.where.empty()));
  }
};

// Once, at that moment.
struct WaitTrigger {
  static constexpr std::string_view tag = "wait";

  std::string until;
  std::optional<std::string> reason;
  bool wake_item_on_failure = true;

  static void fields(auto& f, auto& it) {
    f("until", it.until, required);
    f("reason", it.reason);
    f("wakeItemOnFailure", it.wake_item_on_failure);
  }
};

struct EventTrigger : Tagged<"kind", WebhookTrigger, GithubTrigger, WaitTrigger> {
  using Tagged::Tagged;
};

struct ClockAutomationTrigger {
  static constexpr std::string_view tag = "schedule";

  CronSchedule schedule;
  bool wake_item_on_failure = true;

  static void fields(auto& f, auto& it) {
    f("schedule", it.schedule, required);
    f("wakeItemOnFailure", it.wake_item_on_failure);
  }
};

struct EventAutomationTrigger {
  static constexpr std::string_view tag = "event";

  EventTrigger event;

  static void fields(auto& f, auto& it) { f("event", it.event, required); }
};

struct AutomationTrigger : Tagged<"kind", ClockAutomationTrigger, EventAutomationTrigger> {
  using Tagged::Tagged;

  // The trigger that waits for such an event; null when this is another one.
  template <class Trigger>
  const Trigger* event() const {
    const auto* event = as<EventAutomationTrigger>();
    return event ? event->event.template as<Trigger>() : nullptr;
  }
  template <class Trigger>
  Trigger* event() {
    return const_cast<Trigger*>(std::as_const(*this).template event<Trigger>());
  }
};

// What has happened elsewhere.
struct AutomationEvent {
  std::string kind;    // "webhook", or the name of a GitHub event
  std::string source;  // "webhook", "github"
  std::optional<std::string> action;
  std::optional<std::string> path;
  std::optional<std::string> repository;
  std::optional<std::string> delivery_id;
  Json payload;

  static void fields(auto& f, auto& it) {
    f("kind", it.kind, null_is_default);
    f("source", it.source, required);
    f("action", it.action);
    f("path", it.path);
    f("repository", it.repository);
    f("deliveryId", it.delivery_id);
    f("payload", it.payload);
  }

  // The same for all deliveries of one event.
  std::string dedupe_key() const;
  // For people, on one line.
  std::string description() const;
};

enum class AutomationRunStatus { succeeded, failed };
constexpr auto words(AutomationRunStatus) { return std::array{"succeeded", "failed"}; }

// All times are in milliseconds since the beginning of 1970.
struct AutomationRun {
  std::int64_t id = 0;
  std::string automation_id;
  std::string dedupe_key;
  std::string trigger_kind;  // "schedule", "wait", "webhook" or "github"
  AutomationRunStatus status{};
  std::optional<std::string> detail;
  std::optional<AutomationEvent> event;  // without its payload
  std::int64_t started_at_ms = 0;
  std::int64_t finished_at_ms = 0;
  std::optional<std::string> turn_id = {};  // with which an agent has answered the prompt

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("automationId", it.automation_id, required);
    f("dedupeKey", it.dedupe_key, required);
    f("triggerKind", it.trigger_kind, required);
    f("status", it.status, required);
    f("detail", it.detail);
    f("event", it.event);
    f("startedAtMs", it.started_at_ms, required);
    f("finishedAtMs", it.finished_at_ms, required);
    f("turnId", it.turn_id);
  }
};

// What users say of an automation.
struct AutomationInput {
  std::string name;
  std::string prompt;
  CronJobTarget target;
  AutomationTrigger trigger;
  bool enabled = true;
  std::optional<std::string> item_id;  // that hears of its runs

  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("prompt", it.prompt, required);
    f("target", it.target, required);
    f("trigger", it.trigger, required);
    f("enabled", it.enabled);
    f("itemId", it.item_id);
  }
};

struct StoredAutomation {
  std::string id;
  AutomationInput input;  // without a secret
  std::int64_t created_at_ms = 0;
  std::int64_t updated_at_ms = 0;
  std::optional<std::string> webhook_secret_hash;
  std::optional<std::int64_t> next_run_at_ms;
  std::optional<std::int64_t> last_run_at_ms;
  JsonObject others;  // of newer versions

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("name", it.input.name, required);
    f("enabled", it.input.enabled, required);
    f("prompt", it.input.prompt, required);
    f("target", it.input.target, required);
    f("trigger", it.input.trigger, required);
    f("itemId", it.input.item_id);
    f("createdAtMs", it.created_at_ms, required);
    f("updatedAtMs", it.updated_at_ms, required);
    f("webhookSecretHash", it.webhook_secret_hash);
    f("nextRunAtMs", it.next_run_at_ms);
    f("lastRunAtMs", it.last_run_at_ms);
    f.others(it.others);
  }

  // As the application gets it.
  Json view() const;
};

// What the application sees in place of a secret.
inline constexpr std::string_view kMaskedSecret = "********";

struct AutomationsPersistedState {
  static constexpr bool sorted_members = true;

  std::uint32_t version = 1;
  std::int64_t next_run_id = 1;
  ReadableItems<StoredAutomation> automations;
  std::vector<AutomationRun> runs;                         // that are over, the oldest first
  std::vector<AutomationRun> running;                      // that have yet to get their numbers
  std::map<std::string, std::vector<std::string>> claims;  // events that each automation has had

  static void fields(auto& f, auto& it) {
    f("version", it.version);
    f("nextRunId", it.next_run_id);
    f("automations", it.automations);
    f("runs", it.runs);
    f("running", it.running, omit_if(it.running.empty()));
    f("claims", it.claims);
  }

  // Null when there is none.
  StoredAutomation* find(std::string_view id);
  const StoredAutomation* find(std::string_view id) const;
  // Gives the run its number.
  void add(AutomationRun& run);
  // Forgets runs and claims that are too old, and secrets, whoever has written them down.
  void prune_bounds();
};

}  // namespace brask
