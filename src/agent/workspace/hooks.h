// run_hooks: commands of the user that run at certain moments of a session.
#pragma once

#include <array>
#include <filesystem>
#include <optional>
#include <string>

#include "base/json/json.h"
#include "models/shell_settings.h"

namespace brask {

enum class HookEvent { on_session_start, pre_bash, post_bash, post_turn };
constexpr auto words(HookEvent) {
  return std::array{"on_session_start", "pre_bash", "post_bash", "post_turn"};
}

// Runs the hooks of a moment one after another, in `directory` if there is one. Each reads
// `payload` as a line of JSON, with the name of the moment as "event", and has a limited
// time; nothing that it started outlives it.
//
// The first one that fails before a shell command refuses that command: the reason comes
// back, and the rest doesn't run. At other moments failures don't matter.
std::optional<std::string> run_hooks(const HooksConfig& hooks, HookEvent event,
                                     const std::optional<std::filesystem::path>& directory,
                                     JsonObject payload);

}  // namespace brask
