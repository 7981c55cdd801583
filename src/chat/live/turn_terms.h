// TurnTerms: how one turn is to run, where that isn't up to its session.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "agent/permission/permission_mode.h"
#include "base/json/record.h"

namespace brask {

// Whoever has a turn on its way holds it whole, and hands it on so: only who obeys a wish looks for
// it. What isn't said is taken from the session.
struct TurnTerms {
  std::optional<std::string> agent_type = {};
  std::optional<std::string> model = {};
  std::optional<std::string> reasoning_preset = {};
  // For our own engine: "flex", "priority", as the service has it.
  std::optional<std::string> service_tier = {};
  std::optional<bool> fast_mode = {};  // for agents of other programs
  // What the turn may do without asking. It belongs to this turn alone, and replaces only what
  // would ask: a session that may do no more than read stays so.
  std::optional<DaemonPermissionMode> permission = {};
  // Nobody is there to answer: what the turn would ask is refused at once.
  bool is_alone = false;
  // The missions, workers and scheduled runs by whose order it comes, the outermost first: what it
  // begins ends with them.
  std::vector<std::string> part_of = {};

  // These two follow from the way that a turn has come, and aren't stored.

  // The mode and the model are wanted for this turn alone as well: the session keeps its own, if it
  // has any.
  bool is_passing = false;
  // It has waited, or comes from a program: where it names no model, the one that is stored with
  // the session answers, and not one that a turn has asked for since.
  bool takes_stored_model = false;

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

}  // namespace brask
