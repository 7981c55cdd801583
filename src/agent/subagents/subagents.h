// subagents: lets an agent hand tasks to others, which work beside it in sessions of their own and
// tell it only what came out.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "agent/turn/kernel_extension.h"

namespace brask {

// An agent that begins to help another one.
struct SubagentStart {
  std::string session_id;
  std::string turn_id;  // the only one
  std::string prompt;
  std::string model;
  std::optional<std::string> missing_model;  // it was to have that one, which is switched off
  std::optional<std::string> task_id;        // when it works in the background
  Json relationship;  // to its parent, as it stands in the session's metadata
};

// What helping agents need of the program around them. As it is here, they have no other models
// than the agent that they help, and nobody watches them.
struct SubagentHost {
  // Takes the model of that name into the configuration, if there is one. Gives the one that is
  // meant when it's switched off.
  std::function<std::optional<std::string>(const std::string& name, EngineSettings& config)>
      use_model = [](const std::string&, EngineSettings&) { return std::nullopt; };
  // The model that the user has chosen for an agent of that kind.
  std::function<std::optional<std::string>(const std::string& agent)> chosen_model =
      [](const std::string&) { return std::nullopt; };
  // How many agents may help one session at once.
  std::function<std::uint64_t()> most_at_once = [] { return 4; };
  // Tells an agent what the project wants of those who work there; nobody may.
  std::function<std::shared_ptr<KernelExtension>()> instructions = [] { return nullptr; };
  // Gives who is told of everything that the agent does; nobody may be.
  std::function<std::shared_ptr<EventSinkPort>(const SubagentStart&)> watch =
      [](const SubagentStart&) { return nullptr; };
};

// For one session, whatever its mode; a mode that only reads lets it start only agents that do the
// same. What still runs when the session is closed is cancelled.
std::shared_ptr<KernelExtension> subagents(SubagentHost host);

}  // namespace brask
