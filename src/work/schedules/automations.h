// Automations: prompts that go to an agent when their time has come, or something has happened. One
// may belong to an item, which hears of it.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/async/watched.h"
#include "base/files/saved_document.h"
#include "base/rpc/event_bus.h"
#include "settings/project_move.h"
#include "work/items/item_ledger.h"
#include "work/schedules/automation_records.h"

namespace brask {

// For any number of tasks and processes. Changes are on disk when a call returns, and are told as
// "brask://automations-changed". Everything throws Failure.
class Automations {
 public:
  // The items have to outlive it.
  Automations(const std::filesystem::path& file, const ItemLedger& items, const EventBus& events)
      : file_(file, {.mode = kOwnerOnly}), items_(items), events_(events) {}

  // The latest change first.
  std::vector<StoredAutomation> list() const;
  StoredAutomation get(const std::string& id) const;
  StoredAutomation create(AutomationInput input);
  StoredAutomation update(const std::string& id, AutomationInput input);
  StoredAutomation set_enabled(const std::string& id, bool enabled);
  // False when there is no such automation.
  bool remove(const std::string& id);
  // The latest first.
  std::vector<AutomationRun> runs(const std::string& id, std::uint32_t most) const;

  // Brings the automations of a project up to date whose folder was renamed.
  void follow(const ProjectMove& move) { move.follow_in(file_.path()); }

  // Tells when an automation may be due earlier than before.
  const Watched<std::uint64_t>& changes() const { return changes_; }

  // Gives automations a next time that have none yet, though they should, or one that a wrong clock
  // has put too late.
  void complete();
  // The automations whose time has come. They stay due until their runs are recorded.
  std::vector<StoredAutomation> due(std::int64_t now) const;
  // When the next automation is due, if any is.
  std::optional<std::int64_t> next_run() const;

  // Has the item of an automation hear of its run. Gives what is in the way, if it can't. Of
  // several calls with one request id the first counts.
  std::optional<std::string> wake_item(const StoredAutomation& automation,
                                       const std::string& message,
                                       const std::optional<std::string>& request_id);
  // What became of runs, which get their numbers.
  void record(std::vector<AutomationRun>& runs);

  // These have begun. The automations that were due for them are so again at their next time only.
  void note_begin(const std::vector<AutomationRun>& runs, const std::vector<StoredAutomation>& due);
  // The runs that haven't ended, as far as anybody knows.
  std::vector<AutomationRun> running() const { return file_.get()->running; }

  // Does for all automations what the event sets off, and gives the runs. An event that an
  // automation has had before sets off nothing there.
  std::vector<AutomationRun> handle(const AutomationEvent& event);

 private:
  template <class Change>
  auto change(Change change);
  void tell(std::string_view reason, const std::string& id,
            std::optional<bool> enabled = std::nullopt);
  AutomationRun handle(const AutomationEvent& event, const StoredAutomation& automation,
                       const std::string& claim);

  SavedDocument<AutomationsPersistedState> file_;
  const ItemLedger& items_;
  const EventBus events_;
  Watched<std::uint64_t> changes_;
};

// What sets an automation off, in a word: "schedule", "wait", "webhook" or "github".
std::string_view trigger_kind(const AutomationTrigger& trigger);

}  // namespace brask
