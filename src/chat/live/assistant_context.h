// The assistant that a session is for. He knows who he is, and has memories of his own.
#pragma once

#include <optional>
#include <string>

#include "agent/turn/extension_runtime.h"
#include "models/working_directory.h"
#include "sessions/place/work_place.h"

namespace brask {

struct EngineSettings;

// What a caller says of the assistant. What isn't said follows from the workspace.
struct AssistantWish {
  std::optional<std::string> id = {};
  std::optional<bool> is_workspace = {};  // whether the session works in his workspace
  std::optional<bool> is_chief = {};      // whether he leads the others there
};

struct AssistantContext {
  std::optional<std::string> id;
  std::optional<std::string> root;  // of his workspace
  bool works_there = false;
  bool is_chief = false;

  // Tells the extensions of a session which assistant it is for.
  void apply_to(EngineSettings& config) const;
  // Tells the model who it is; none without an assistant. An assistant who doesn't know that yet
  // asks the user, unless the session `is_unattended`.
  ExtensionRuntime::Extensions persona(const WorkingDirectory& directory, bool is_unattended) const;
};

// The assistant of a session that works at `place`. Throws Failure when there is no such assistant,
// or his directory is gone.
AssistantContext assistant_context(const WorkspaceStore& workspaces, const AssistantWish& wish,
                                   const WorkPlace& place);

}  // namespace brask
