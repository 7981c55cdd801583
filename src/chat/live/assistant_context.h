// The assistant that a session is for. It knows who it is, and has memories of its own.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "agent/turn/extension_runtime.h"
#include "models/working_directory.h"
#include "sessions/place/work_place.h"

namespace brask {

struct EngineSettings;

// What a caller says of it. What isn't said follows from the workspace.
struct AssistantWish {
  std::optional<std::string> id = {};
  std::optional<bool> is_workspace = {};  // whether the session works in its workspace
  std::optional<bool> is_chief = {};      // whether it leads the others there
};

struct AssistantContext {
  std::optional<std::string> id;
  std::optional<std::string> root;  // of its workspace
  bool works_there = false;
  bool is_chief = false;

  // Tells extensions of it.
  void apply_to(EngineSettings& config) const;
  // Nothing without an assistant. Only where the user is there it may ask him who it is.
  ExtensionRuntime::Extensions persona(const WorkingDirectory& directory, bool is_unattended) const;
};

// Of a session that works there. Throws Failure when there is no such assistant, or his directory
// is gone.
AssistantContext assistant_context(const WorkspaceStore& workspaces, const AssistantWish& wish,
                                   const WorkPlace& place);

}  // namespace brask
