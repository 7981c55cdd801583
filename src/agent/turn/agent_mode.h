// AgentMode: what makes an agent this kind of agent.
#pragma once

#include <string>
#include <vector>

#include "agent/turn/extension_runtime.h"

namespace brask {

struct AgentMode {
  std::string id;
  std::string system_prompt;
  std::vector<ToolSet::Tool> tools;
  ExtensionRuntime::Extensions extensions = {};  // new ones, for one session
  // The model is on its own: no other extensions join it, it hears after each round how full its
  // context is, and unless the workspace is remote it makes room there itself.
  bool on_its_own = false;
  bool is_compacted = false;              // the engine makes room for it all the same
  bool only_reads = false;                // it leaves the user's files as they are
  bool wants_instructions = true;         // those that the project has for agents
  std::vector<std::string> helpers = {};  // the only agents that may help it, if any are named
  HelperLimits helper_limits = {};        // may be missing
  // The name of the mode for models whose window is too small for this one, if there is any.
  std::string for_small_windows = {};
  // What the mode was made from: the settings that its tools and extensions follow, and the user's
  // description. When that differs, the session takes the mode anew.
  std::string settings = {};
};

}  // namespace brask
