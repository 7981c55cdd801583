/*
 * Keeps automations, their runs and the claims on events in one saved document, and works out when
 * automations are due. The methods here that alter the state go through change(), while readers
 * work on what file_.get() gives them. Timed automations come from due(), have their next time set
 * by note_begin() and their outcome stored by record(). Events go through handle(), which saves
 * its claims first, then wakes the items and records the runs last.
 */
#include "work/schedules/automations.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/time/wall_clock.h"
#include "work/items/item_commands.h"
#include "work/schedules/check_automation.h"
#include "work/schedules/event_matching.h"

namespace brask {

namespace {

// A clock trigger asks its schedule, counting from now. A wait gives its fixed deadline, even one
// that has passed. Webhook and GitHub triggers give nothing, as no time starts them.
std::optional<std::int64_t> compute_automation_next_run_at_ms(const AutomationTrigger& trigger,
                                                              std::int64_t now) {
  if (const auto* clock = trigger.as<ClockAutomationTrigger>()) {
    return compute_next_run_at_ms(clock->schedule, now);
  }
  const auto* wait = trigger.event<WaitTrigger>();
  return wait ? parse_rfc3339_ms(wait->until) : std::nullopt;
}

// A disabled automation has no next time, so storing the result also clears the one it had.
std::optional<std::int64_t> next_run_of(const StoredAutomation& automation, std::int64_t now) {
  if (!automation.input.enabled) return std::nullopt;
  return compute_automation_next_run_at_ms(automation.input.trigger, now);
}

// True for a once schedule and for every event trigger, as those have no clock. note_begin()
// disables such automations, and mended_next_run() gives them no second time.
bool runs_once(const AutomationTrigger& trigger) {
  const auto* clock = trigger.as<ClockAutomationTrigger>();
  return !clock || clock->schedule.as<OnceSchedule>();
}

// Only automations that wait for a time can be due, whatever stands in the file.
bool is_due(const StoredAutomation& it, std::int64_t now) {
  const AutomationTrigger& trigger = it.input.trigger;
  // A time equal to now counts, so a caller that wakes exactly at next_run() finds its automation
  // due.
  return it.input.enabled && it.next_run_at_ms && *it.next_run_at_ms <= now &&
         (trigger.as<ClockAutomationTrigger>() || trigger.event<WaitTrigger>());
}

// The next time of an automation that lacks one or has a wrong one. Nothing when its own is right.
std::optional<std::int64_t> mended_next_run(const StoredAutomation& it, std::int64_t now) {
  const bool is_once = runs_once(it.input.trigger);
  const auto& known = it.next_run_at_ms;
  // One that runs once is left alone when it has a time or has run, or it would start again. A
  // known time that has already come is left to due(), since replacing it would skip that run.
  if ((is_once && (known || it.last_run_at_ms)) || (known && *known <= now)) return std::nullopt;
  const auto next = next_run_of(it, known ? time_to_recompute_from(now, it.last_run_at_ms) : now);
  // Only an earlier time replaces a known one: with 5000 known, 3000 is taken and 7000 is dropped.
  // Repeated calls therefore can't put a run off.
  return next && (!known || *next < *known) ? next : std::nullopt;
}

// Takes the state as a template, so that it serves both the state inside change() and a read-only
// one. The reference is good only as long as that state lives.
auto& existing(auto& state, const std::string& id) {
  if (auto* const found = state.find(id)) return *found;
  throw Failure("not_found: automation not found: " + id);
}

// Has to come after validate_automation_input(), which needs the secret as it was sent.
void tidy(AutomationInput& input) {
  input.name = trim(input.name);
  input.prompt = trim(input.prompt);
  input.item_id = filled(input.item_id);
  if (auto* webhook = input.trigger.event<WebhookTrigger>()) {
    webhook->path = trim(webhook->path);
    // Only the hash is kept, in webhook_secret_hash; without this the plain secret would go into
    // the file with the input.
    webhook->secret.clear();
  }
  if (auto* github = input.trigger.event<GithubTrigger>()) {
    github->repository = trim(github->repository);
  }
}

// Compares paths as they stand, so tidy() has to trim the new one first. Belongs inside change(),
// or another process could take the path between the check and the write.
void refuse_same_path(const AutomationsPersistedState& state, const StoredAutomation& automation) {
  const auto* webhook = automation.input.trigger.event<WebhookTrigger>();
  if (!webhook) return;
  for (const StoredAutomation& it : state.automations) {
    const auto* other = it.input.trigger.event<WebhookTrigger>();
    // Its own entry doesn't count, so an update may keep its path. A disabled automation still
    // holds its path.
    if (it.id == automation.id || !other || other->path != webhook->path) continue;
    throw Failure("webhook_path_conflict: webhook path is already used by another automation: " +
                  webhook->path);
  }
}

bool wakes_item_on_failure(const EventTrigger& trigger) {
  // Compiles only as long as each kind of event trigger has this member.
  return std::visit([](const auto& kind) { return kind.wake_item_on_failure; }, trigger);
}

}  // namespace

// The tag also begins each claim, as in "webhook:delivery:d". With another tag, events claimed
// before would look new.
std::string_view trigger_kind(const AutomationTrigger& trigger) {
  const auto* event = trigger.as<EventAutomationTrigger>();
  if (!event) return ClockAutomationTrigger::tag;
  return std::visit([](const auto& kind) { return std::remove_cvref_t<decltype(kind)>::tag; },
                    event->event);
}

// Prunes in the same save as the change itself, so the bounds hold after each one. The callback
// has to return a value, as its result is held in a variable meanwhile; those with nothing to say
// return 0.
template <class Change>
auto Automations::change(Change change) {
  return file_.change([&](AutomationsPersistedState& state) {
    auto result = change(state);
    state.prune_bounds();
    return result;
  });
}

// To be called after change() has returned, so that a listener who asks at once gets the new
// state.
void Automations::tell(std::string_view reason, const std::string& id,
                       std::optional<bool> enabled) {
  // The number itself means nothing; that it moved tells watchers to ask for next_run() again.
  changes_.update([](auto& count) { ++count; });
  Json payload = {{"reason", reason}, {"automationId", id}};
  if (enabled) payload.set("enabled", *enabled);
  events_.emit("brask://automations-changed", std::move(payload));
}

std::vector<StoredAutomation> Automations::list() const {
  auto all = file_.get()->automations;
  std::ranges::sort(all, [](const StoredAutomation& a, const StoredAutomation& b) {
    // Times are compared b to a, ids a to b: the latest change comes first, and equal times fall
    // back to ascending ids, which keeps the order the same from call to call.
    return std::tie(b.updated_at_ms, a.id) < std::tie(a.updated_at_ms, b.id);
  });
  return all;
}

StoredAutomation Automations::get(const std::string& id) const {
  return existing(*file_.get(), id);
}

StoredAutomation Automations::create(AutomationInput input) {
  const std::int64_t now = unix_milliseconds();
  StoredAutomation automation{.id = new_uuid(), .created_at_ms = now, .updated_at_ms = now};
  // There is no earlier hash to fall back on, so a new webhook has to bring its secret.
  automation.webhook_secret_hash = validate_automation_input(input, now, std::nullopt);
  tidy(input);
  automation.input = std::move(input);
  automation.next_run_at_ms = next_run_of(automation, now);
  change([&](AutomationsPersistedState& state) {
    refuse_same_path(state, automation);
    state.automations.push_back(automation);
    return 0;
  });
  tell("created", automation.id);
  return automation;
}

StoredAutomation Automations::update(const std::string& id, AutomationInput input) {
  const std::int64_t now = unix_milliseconds();
  const auto updated = change([&](AutomationsPersistedState& state) {
    StoredAutomation& automation = existing(state, id);
    // The hash so far goes in, so that an input that carries only the mask in place of the secret
    // keeps it.
    automation.webhook_secret_hash =
        validate_automation_input(input, now, automation.webhook_secret_hash);
    tidy(input);
    automation.input = input;
    automation.updated_at_ms = now;
    // Set anew on every update, even if only the name has changed, because trigger and enabled may
    // both be different now.
    automation.next_run_at_ms = next_run_of(automation, now);
    refuse_same_path(state, automation);
    return automation;
  });
  tell("updated", id);
  return updated;
}

StoredAutomation Automations::set_enabled(const std::string& id, bool enabled) {
  const std::int64_t now = unix_milliseconds();
  const auto updated = change([&](AutomationsPersistedState& state) {
    StoredAutomation& automation = existing(state, id);
    automation.input.enabled = enabled;
    automation.updated_at_ms = now;
    // Disabling clears the time. Enabling counts from now, except that a wait gets its fixed
    // deadline back.
    automation.next_run_at_ms = next_run_of(automation, now);
    return automation;
  });
  tell("updated", id, enabled);
  return updated;
}

bool Automations::remove(const std::string& id) {
  // Spares a write for an unknown id. The final answer still comes from inside the change, as
  // another process may delete it in between.
  if (!file_.get()->find(id)) return false;
  const bool removed = change([&](AutomationsPersistedState& state) {
    const auto is_its = [&](const AutomationRun& run) { return run.automation_id == id; };
    // Runs, running entries and claims go in the same save, so nothing is left that refers to a
    // missing automation.
    std::erase_if(state.runs, is_its);
    std::erase_if(state.running, is_its);
    state.claims.erase(id);
    return std::erase_if(state.automations, [&](const auto& it) { return it.id == id; }) > 0;
  });
  if (removed) tell("deleted", id);
  return removed;
}

std::vector<AutomationRun> Automations::runs(const std::string& id, std::uint32_t most) const {
  const auto state = file_.get();
  // Throws for an unknown id, so an empty list means that there are no runs, not that the
  // automation is gone.
  existing(*state, id);
  std::vector<AutomationRun> runs;
  std::ranges::copy_if(state->runs, std::back_inserter(runs),
                       [&](const AutomationRun& run) { return run.automation_id == id; });
  std::ranges::sort(runs, std::greater(), &AutomationRun::id);
  // Cut after sorting, so that the latest stay: with ids 4, 9, 7 and a most of 2, it gives 9 and
  // 7.
  if (runs.size() > most) runs.resize(most);
  return runs;
}

void Automations::complete() {
  const std::int64_t now = unix_milliseconds();
  const auto file = file_.get();
  // Looks before it writes, so that a call with nothing to mend leaves the file alone.
  if (std::ranges::none_of(file->automations,
                           [&](const auto& it) { return mended_next_run(it, now).has_value(); })) {
    return;
  }
  change([&](AutomationsPersistedState& state) {
    for (StoredAutomation& it : state.automations) {
      // Asked again on the state that is being changed, since another process may have mended or
      // altered it after the look above.
      if (const auto next = mended_next_run(it, now)) it.next_run_at_ms = next;
    }
    return 0;
  });
}

// The result may lie in the past when an automation is overdue, so a caller must cope with a
// negative wait.
std::optional<std::int64_t> Automations::next_run() const {
  std::optional<std::int64_t> first;
  const auto state = file_.get();
  for (const StoredAutomation& it : state->automations) {
    const auto& next = it.next_run_at_ms;
    if (it.input.enabled && next && (!first || *next < *first)) first = next;
  }
  return first;
}

// Changes nothing. The copies keep the time they were due at, which note_begin() compares later.
std::vector<StoredAutomation> Automations::due(std::int64_t now) const {
  std::vector<StoredAutomation> due;
  const auto state = file_.get();
  std::ranges::copy_if(state->automations, std::back_inserter(due),
                       [&](const StoredAutomation& it) { return is_due(it, now); });
  return due;
}

std::optional<std::string> Automations::wake_item(const StoredAutomation& automation,
                                                  const std::string& message,
                                                  const std::optional<std::string>& request_id) {
  // Callers have to check for an item first: this stands outside the try, so a missing one throws
  // instead of coming back as a fault.
  const std::string& item_id = automation.input.item_id.value();
  try {
    items_.comment(item_id,
                   {.text = message + "\n\n" + automation.input.prompt, .request_id = request_id},
                   "system");
    // The comment is already stored here; an item that can't be found any more just isn't
    // announced.
    if (const auto item = items_.find(item_id)) tell_item_updated(events_, *item);
    return std::nullopt;
  } catch (const std::exception& failure) {
    return failure.what();
  }
}

void Automations::note_begin(const std::vector<AutomationRun>& runs,
                             const std::vector<StoredAutomation>& due) {
  if (due.empty()) return;
  const std::int64_t now = unix_milliseconds();
  change([&](AutomationsPersistedState& state) {
    for (const StoredAutomation& it : due) {
      StoredAutomation* const automation = state.find(it.id);
      // The user may have given it another time meanwhile.
      if (!automation || automation->next_run_at_ms != it.next_run_at_ms) continue;
      automation->last_run_at_ms = automation->updated_at_ms = now;
      // Has to precede next_run_of(), which gives a disabled automation no time. The other way
      // round, a wait would keep its passed deadline.
      if (runs_once(automation->input.trigger)) automation->input.enabled = false;
      automation->next_run_at_ms = next_run_of(*automation, now);
    }
    // Includes the runs of automations passed over above. They stay in the file until record()
    // strikes them out, so running() knows them even after a restart.
    state.running.insert(state.running.end(), runs.begin(), runs.end());
    return 0;
  });
}

void Automations::record(std::vector<AutomationRun>& runs) {
  if (runs.empty()) return;
  change([&](AutomationsPersistedState& state) {
    for (AutomationRun& run : runs) {
      // Without this check, a run that has no turn would equal every running entry without one and
      // erase them all.
      if (run.turn_id) {
        std::erase_if(state.running, [&](const auto& it) { return it.turn_id == run.turn_id; });
      }
      if (state.find(run.automation_id)) state.add(run);  // nobody has deleted it meanwhile
    }
    return 0;
  });
  // Doesn't go through tell(), since a recorded run moves no next time and watchers of changes()
  // have nothing to work out.
  events_.emit("brask://automations-changed", {{"reason", "runRecorded"}, {"count", runs.size()}});
}

std::vector<AutomationRun> Automations::handle(const AutomationEvent& event) {
  // An automation as it was when it was claimed. The work after the change uses this copy, so
  // later edits don't affect it.
  struct Claimed {
    StoredAutomation automation;
    std::string claim;
  };
  const MatchableEvent matchable(event);
  const std::string key = event.dedupe_key();
  // The claim of an automation that has yet to hear of the event.
  const auto claim_of = [&](const AutomationsPersistedState& state,
                            const StoredAutomation& it) -> std::optional<std::string> {
    const auto* trigger = it.input.trigger.as<EventAutomationTrigger>();
    if (!it.input.enabled || !trigger || !matchable.matches(trigger->event)) return std::nullopt;
    // Claims are kept per automation, so one delivery can set off several of them, but each only
    // once.
    std::string claim = std::string(trigger_kind(it.input.trigger)) + ":" + key;
    const auto had = state.claims.find(it.id);
    const bool is_new =
        had == state.claims.end() || std::ranges::find(had->second, claim) == had->second.end();
    return is_new ? std::optional(std::move(claim)) : std::nullopt;
  };
  const auto state = file_.get();
  const auto is_new = [&](const auto& it) { return claim_of(*state, it).has_value(); };
  if (std::ranges::none_of(state->automations, is_new)) return {};
  // Claims are saved before anything is delivered. Of two processes with the same event only one
  // finds it new, and a delivery that fails isn't repeated when the event comes again.
  const auto claimed = change([&](AutomationsPersistedState& now) {
    std::vector<Claimed> all;
    for (const StoredAutomation& it : now.automations) {
      auto claim = claim_of(now, it);
      if (!claim) continue;
      // Copied, because the claim is moved into the result just below.
      now.claims[it.id].push_back(*claim);
      all.push_back({it, *std::move(claim)});
    }
    return all;
  });
  std::vector<AutomationRun> runs;
  for (const Claimed& it : claimed) runs.push_back(handle(event, it.automation, it.claim));
  record(runs);
  return runs;
}

AutomationRun Automations::handle(const AutomationEvent& event, const StoredAutomation& automation,
                                  const std::string& claim) {
  const AutomationInput& input = automation.input;
  AutomationRun run{.automation_id = automation.id,
                    .dedupe_key = claim,
                    .trigger_kind = std::string(trigger_kind(input.trigger)),
                    .event = event,
                    .started_at_ms = unix_milliseconds()};
  // The run is going to be stored, and the body of the event stays out of it. The caller's event
  // is untouched and still serves for the description.
  run.event->payload = nullptr;
  // Such a run still counts as succeeded, because the status keeps its default.
  if (!input.item_id) {
    run.detail = "no bound item; event recorded";
  } else {
    const std::string message = fill_in("[Automation {}] {}", automation.id, event.description());
    // Several automations may belong to one item.
    auto delivery = filled(event.delivery_id);
    // An item takes only the first comment with a given request id. With delivery "d", each
    // automation asks under "d:" and its own id, so both are heard.
    if (delivery) *delivery += ":" + automation.id;
    const auto fault = wake_item(automation, message, delivery);
    if (fault) {
      run.status = AutomationRunStatus::failed;
      run.detail = "wake failed: " + *fault;
      // The trigger is an event trigger here, since claim_of() lets no other through.
      if (wakes_item_on_failure(input.trigger.as<EventAutomationTrigger>()->event)) {
        // A second failure only lengthens the detail. If it got out, the runs of all automations
        // for this event would go unrecorded.
        try {
          const auto made = items_.create(
              {.title = "Automation failed: " + input.name,
               .description = fill_in("{}\n\nFailure: {}", input.prompt, *fault),
               .done_means = fill_in("Resolve automation {} ({}) and verify subsequent run",
                                     automation.id, event.description())},
              "system");
          tell_item_updated(events_, made.item);
          *run.detail += "; failure item created";
        } catch (const std::exception& failure) {
          *run.detail += std::string("; failure item creation failed: ") + failure.what();
        }
      }
    }
  }
  run.finished_at_ms = unix_milliseconds();
  return run;
}

}  // namespace brask
