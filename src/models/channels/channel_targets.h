// Where a channel can be made known: our own settings, and those of other coding agents.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "base/json/json.h"

namespace brask {

struct ChannelPaths {
  std::filesystem::path home;
  std::filesystem::path config_file;  // our own settings

  static ChannelPaths from_environment(std::filesystem::path config_file);

  // The file that a target keeps a channel with this key in. Nothing when there is no such
  // target, or it needs a key and there is none.
  std::optional<std::filesystem::path> file(std::string_view target, std::string_view key) const;
};

// All targets for the application, as they are for the channel with this key, which is empty as
// long as there is none.
JsonArray channel_targets(const ChannelPaths& paths, std::string_view key);

}  // namespace brask
