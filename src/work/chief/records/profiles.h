// What the Chief knows of the other assistants.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

// Holds what is kept about one assistant, and the request that changes a part of it. The card
// carries settings, such as engine and specialties, next to a track record of totals and pitfalls.
// The request names its assistant and repeats only members that may be edited, each of them
// optional. The persona summary, the totals, the pitfalls and the times are not among them.
struct AssistantProfileCard {
  std::string assistant_id;
  std::string display_name;
  std::string engine;
  std::optional<std::string> model_id;
  std::string persona_summary;
  std::vector<std::string> specialties;
  std::vector<std::string> active_focus;
  std::vector<std::string> preferred_worker_engines;
  std::uint64_t total_completed = 0;
  std::uint64_t total_failed = 0;
  std::uint64_t total_rejected = 0;
  std::vector<std::string> recent_pitfalls;  // the newest first
  std::string notes;
  std::optional<std::string> last_active_at;
  std::string updated_at;

  // Compares every member, times included, so two cards that differ only in updated_at are
  // unequal.
  bool operator==(const AssistantProfileCard&) const = default;
  static void fields(auto& f, auto& it) {
    f("assistantId", it.assistant_id);
    f("displayName", it.display_name);
    f("engine", it.engine);
    f("modelId", it.model_id);
    f("personaSummary", it.persona_summary);
    f("specialties", it.specialties);
    f("activeFocus", it.active_focus);
    f("preferredWorkerEngines", it.preferred_worker_engines);
    f("totalCompleted", it.total_completed);
    f("totalFailed", it.total_failed);
    f("totalRejected", it.total_rejected);
    f("recentPitfalls", it.recent_pitfalls);
    f("notes", it.notes);
    f("lastActiveAt", it.last_active_at);
    f("updatedAt", it.updated_at);
  }
  // No name is replaced here, unlike in ChiefConfig, where the id has a column name of its own.
  static void columns(auto& f, auto& it) { as_in_json(f, it); }
};

// What isn't set stays as it is.
struct UpdateAssistantProfileRequest {
  // The only member that is not optional, as it says which card is meant.
  std::string assistant_id;
  std::optional<std::string> display_name;
  std::optional<std::string> engine;
  std::optional<std::string> model_id;
  // An empty list is a value too, so it can be told from a list that was not sent.
  std::optional<std::vector<std::string>> specialties;
  std::optional<std::vector<std::string>> active_focus;
  std::optional<std::vector<std::string>> preferred_worker_engines;
  std::optional<std::string> notes;

  static void fields(auto& f, auto& it) {
    f("assistantId", it.assistant_id);
    f("displayName", it.display_name);
    f("engine", it.engine);
    f("modelId", it.model_id);
    f("specialties", it.specialties);
    f("activeFocus", it.active_focus);
    f("preferredWorkerEngines", it.preferred_worker_engines);
    f("notes", it.notes);
  }
};

}  // namespace brask
