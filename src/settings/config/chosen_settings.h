// ChosenSettings: what the user has said himself, where leaving it out means something else than a
// default. The engine has its own limits then, and a title the language of its conversation.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "settings/config/compaction_config.h"

namespace brask {

// A value that can't be used counts as left out.
struct ChosenSettings {
  std::optional<std::string> language;
  std::optional<std::string> title_model;  // a reference; nothing when a usual one will do
  // For agents that are built in, by their names: a reference each, or "inherit".
  std::map<std::string, std::string> subagent_models;
  std::optional<std::uint64_t> max_rounds;
  std::optional<std::uint64_t> stream_idle_timeout_secs;
  std::optional<std::uint64_t> stream_ttft_timeout_secs;  // 0 for as long as it takes
  std::string permission_preset;                          // trimmed, in lower case
  bool questions_are_for_programs = false;  // what an agent asks needn't reach the user
  CompactionConfig compaction{.enabled = true};
  bool progress_updates = false;
  bool batch_read_files = false;
  Json shell_hooks;  // as they stand, for the engine to read; null when they are switched off

  ChosenSettings() = default;
  explicit ChosenSettings(const Json& document);
  bool operator==(const ChosenSettings&) const = default;
};

}  // namespace brask
