// SessionParts: what the rest of the program adds to every conversation with our own engine.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/rpc/event_bus.h"
#include "settings/project_move.h"

namespace brask {

class KernelExtension;
class WorkspacePort;
struct EngineSettings;
struct KernelPorts;

// Filled before the daemon starts, and never changed afterwards.
struct SessionParts {
  // Extensions that join every session, whatever its mode: a new one for each.
  std::vector<std::function<std::shared_ptr<KernelExtension>()>> extensions;

  // These add to the settings that each turn goes by.
  std::vector<std::function<void(EngineSettings&)>> settings;

  // These complete the ports of a session. The config says where the session works.
  std::vector<std::function<void(const EngineSettings&, const EventBus&, KernelPorts&)>> ports;

  // What the user has to know before a session commits what it has edited. Empty when there is
  // nothing.
  std::function<std::string(const EngineSettings&, const std::string& session)> said_of_commit;

  // Reaches a directory of another machine, for a session with that directory of its own here.
  // Throws Failure when that machine isn't connected. Without it no session works elsewhere.
  std::function<std::shared_ptr<WorkspacePort>(
      const std::string& connection, const std::string& root, const std::filesystem::path& session)>
      reach;

  // Finds a project again whose folder was renamed, for who is about to work in a directory of it.
  // Nothing when that is where it was.
  std::function<std::optional<ProjectMove>(const std::string& directory)> find_project;
};

}  // namespace brask
