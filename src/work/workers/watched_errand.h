// run_watched: an errand that somebody follows while it goes on.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "chat/queues/errands.h"

namespace brask {

// What an ErrandListener hears comes from another task.
struct ErrandWatcher : ErrandListener {
  // The agent has said something.
  std::function<void(std::string_view text)> said = [](const auto&) {};
  // Whether an event of the errand's turns tells of progress.
  std::function<bool(const HostEvent& event)> is_progress = [](const auto&) { return false; };
  // There was progress: at most once in two seconds, and at the end.
  std::function<void()> went_on = [] {};
  // Nothing goes on before somebody answers: the user, or the model's service. Says what it waits
  // for, and nothing when it goes on.
  std::function<void(const std::string& what)> held_up = [](const auto&) {};
  // Asked every ten seconds, and when something else has been stopped. When it says no, the errand
  // is cancelled.
  std::function<bool()> may_go_on = [] { return true; };
  // Where the work is, if that isn't the directory of the session. When it is renamed meanwhile,
  // the agent goes on in the new place.
  std::optional<std::string> place = {};
  std::function<void(const ProjectMove& move)> moved = [](const auto&) {};
};

// For whoever goes on with work that was interrupted: what stands where he works, which background
// jobs were cut off, and what he had been told. All may be empty.
std::string tell_interruption(const std::string& directory, const std::optional<std::string>& base,
                              const std::string& jobs, const std::vector<std::string>& words = {});

struct WatchedResult : TurnResult {
  // It has failed since the model's service couldn't be reached, or had no time, or the place where
  // it worked. That may change.
  bool may_pass = false;
};

// As Errands::run(). Nobody may be there who could cancel, so a model's service that doesn't answer
// is waited for ten minutes.
WatchedResult run_watched(Errands& errands, const EventBus& events, const std::string& session_id,
                          ConversationPrompt prompt, const ErrandWatcher& watcher);

}  // namespace brask
