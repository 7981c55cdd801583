// Modes that users write themselves, as JSON files in ".brask/presets" of a workspace or of their
// home directory.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

struct CustomPresetSpec {
  std::string id;
  std::string name;
  std::string description;
  std::string base_preset = "standard";
  bool readonly = false;
  std::string system_prompt;         // in place of the base mode's, unless it is blank
  std::string append_system_prompt;  // behind it
  std::vector<std::string> verify_commands;
  std::vector<std::string> allowed_tools;  // all, when there are none
  std::vector<std::string> blocked_tools;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("name", it.name, required);
    f("description", it.description);
    f("basePreset", it.base_preset);
    f("readonly", it.readonly);
    f("systemPrompt", it.system_prompt);
    f("appendSystemPrompt", it.append_system_prompt);
    f("verifyCommands", it.verify_commands);
    f("allowedTools", it.allowed_tools);
    f("blockedTools", it.blocked_tools);
  }
};

// The modes of a workspace, if there is one, and then of the home directory, each id once. A file
// that is no such mode is passed over with a warning.
std::vector<CustomPresetSpec> discover_custom_presets(
    const std::optional<std::filesystem::path>& workspace);

// The id as it counts. Throws Failure when a mode can't be called so.
std::string validate_preset_id(std::string_view id);

}  // namespace brask
