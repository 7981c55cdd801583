// The modes in which agents work: what they are told to be, and what they can use.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/turn/agent_mode.h"

namespace brask {

// How a mode presents itself.
struct HarnessPresetInfo {
  std::string id;
  std::string name;
  std::string description;
  bool readonly = false;
  bool editable_transcript = false;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("name", it.name);
    f("description", it.description);
    f("readonly", it.readonly);
    f("editableTranscriptProjection", it.editable_transcript);
  }
};

// The built-in modes, and those that users have written for a workspace.
std::vector<HarnessPresetInfo> agent_mode_infos(
    const std::optional<std::filesystem::path>& workspace = {});

// The id of the mode that a word stands for. The application and older sessions have many
// words for the standard mode: "Standard", "agentic", "kernel:code".
std::string mode_id(std::string_view agent_type);

// Whether the word means a built-in mode, whatever modes the user has written.
bool is_builtin_mode(std::string_view word);

// Whether the user has described that mode, and given it nothing but tools that read.
bool has_only_reading_tools(std::string_view agent_type);

struct UnknownMode : Failure {
  using Failure::Failure;
};

// A mode for one session, in the workspace where that works. Throws UnknownMode when there is none.
AgentMode agent_mode(std::string_view agent_type, const EngineSettings& config);

}  // namespace brask
