// Where a channel can be made known: our own settings, and those of other coding agents.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"

namespace brask {

struct ChannelPaths {
  std::filesystem::path home;
  std::filesystem::path config_file;  // our own settings

  static ChannelPaths from_environment(std::filesystem::path config_file);

  // The file that a target keeps a channel with this key in. Nothing when there is no such
  // target, or it needs a key and there is none.
  std::optional<std::filesystem::path> file(std::string_view target, std::string_view key) const;
};

struct ChannelTarget {
  std::string id;
  std::optional<std::string> file_path;
  std::string format;
  bool available = true;
  std::string availability = "ready";  // or "missing-parent", or "unreadable"
  std::optional<std::string> detail;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("filePath", it.file_path, null_when_absent);
    f("format", it.format);
    f("available", it.available);
    f("availability", it.availability);
    f("detail", it.detail);
  }
};

// All targets, as they are for the channel with this key, which is empty as long as there is none.
std::vector<ChannelTarget> channel_targets(const ChannelPaths& paths, std::string_view key);

}  // namespace brask
