// Errand: work that agents do while nobody looks. It goes by the id of its first turn, and all that
// its turns begin belongs to it: jobs, and the turns that these wake.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "chat/live/conversation.h"

namespace brask {

// How a turn is to run, where that isn't up to its session.
struct TurnTerms {
  std::optional<std::string> agent_type;
  std::optional<std::string> model;
  std::optional<std::string> reasoning_preset;
  std::optional<std::string> service_tier;
  std::optional<bool> fast_mode;
  std::optional<DaemonPermissionMode> permission;
  bool is_alone = false;
  std::vector<std::string> part_of = {};

  static TurnTerms of(const ConversationPrompt& prompt);
  void apply_to(ConversationPrompt& prompt) const;

  static void fields(auto& f, auto& it) {
    f("agentType", it.agent_type);
    f("model", it.model);
    f("reasoningPreset", it.reasoning_preset);
    f("serviceTier", it.service_tier);
    f("fastMode", it.fast_mode);
    f("permission", it.permission);
    f("isAlone", it.is_alone, omit_if(!it.is_alone));
    f("partOf", it.part_of, omit_if(it.part_of.empty()));
  }
};

struct Errand {
  std::string id;
  // For each of its turns.
  TurnTerms terms = {};
  SessionScope scope = {};
  // Somebody waits for its end, and knows what to do when this process dies: nobody else goes on.
  bool is_awaited = false;
};

}  // namespace brask
