// An agent of this device answers in a room: with a session of its own, that nobody else can reach,
// and without a way to change anything.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "agent/permission/judge.h"
#include "base/rpc/event_bus.h"
#include "models/catalog/model_catalog.h"

namespace brask {

struct ReadonlyTurn {
  std::string session_id;
  std::string room_id;
  std::string room_agent_id;
  std::filesystem::path memory;  // of the room
  std::string project;           // empty when the agent sees none
  bool allow_project_memory_read = false;
  std::string prompt;
  std::optional<ModelSelection> model;  // else the default one
  PermissionRuleLists rules;            // that bind this agent
};

struct ReadonlyTurns {
  const std::filesystem::path sessions;  // where they lie, each in its directory
  const DaemonModelCatalog& models;
  const EventBus events;

  // What the agent says, which may be nothing. Throws Failure.
  std::string run(const ReadonlyTurn& turn) const;
  // Removes all that agents have heard and said in the room.
  void forget(const std::string& room_id) const;
};

// The model or the pool that the user has chosen for an assistant, if he has.
std::optional<ModelSelection> collab_agent_model(const Json& settings,
                                                 const std::string& assistant_id);

}  // namespace brask
