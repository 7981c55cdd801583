/*
 * Works out where each target keeps its settings, and describes the targets for the application.
 * The home directory is taken from the environment once, when the paths are made, and file()
 * builds on it without touching the disk. channel_targets() first calls each target ready, then
 * lets look_at() correct that after a look at the disk.
 */
#include "models/channels/channel_targets.h"

#include <fcntl.h>

#include <cerrno>
#include <cstdlib>

#include "base/async/descriptor.h"

namespace brask {

namespace {

// Says in the target whether a channel can be written there.
void look_at(const std::filesystem::path& file, bool parent_may_be_missing, Json& target) {
  const auto refuse = [&](const char* availability, const char* detail) {
    target.set("available", false);
    target.set("availability", availability);
    target.set("detail", detail);
  };
  std::error_code ignored;
  // With an error code nothing is thrown, and a parent that can't be examined counts as missing.
  if (!parent_may_be_missing && !std::filesystem::is_directory(file.parent_path(), ignored)) {
    return refuse("missing-parent", "parent directory does not exist");
  }
  // Without waiting for anybody, should it be a pipe.
  const Descriptor opened(::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  if (opened.get() >= 0) return;
  // errno is still the one of open() here, so no other call may come between. ENOENT alone leaves
  // the target available; lacking permission, for example, makes it unreadable.
  if (errno != ENOENT) return refuse("unreadable", "configuration file is not readable");
  target.set("detail", "file will be created");
}

}  // namespace

ChannelPaths ChannelPaths::from_environment(std::filesystem::path config_file) {
  // USERPROFILE goes before HOME when both are set. The directory for temporary files is the last
  // resort.
  for (const char* name : {"USERPROFILE", "HOME"}) {
    if (const char* home = std::getenv(name)) return {home, std::move(config_file)};
  }
  return {std::filesystem::temp_directory_path(), std::move(config_file)};
}

std::optional<std::filesystem::path> ChannelPaths::file(std::string_view target,
                                                        std::string_view key) const {
  if (target == "brask") return config_file;
  if (target == "omp") return home / ".omp/agent/models.yml";
  if (target == "codex") return home / ".codex/config.toml";
  if (target == "opencode") return home / ".config/opencode/opencode.json";
  // Only claude-code has a file for each channel: the key "my-relay-1" leads to
  // .brask/acp-profiles/claude-code/my-relay-1/settings.json.
  if (target != "claude-code" || key.empty()) return std::nullopt;
  return home / ".brask/acp-profiles/claude-code" / key / "settings.json";
}

JsonArray channel_targets(const ChannelPaths& paths, std::string_view key) {
  static constexpr std::pair<std::string_view, const char*> kTargets[] = {{"brask", "brask-config"},
                                                                          {"omp", "yaml"},
                                                                          {"codex", "toml"},
                                                                          {"opencode", "json"},
                                                                          {"claude-code", "json"}};
  JsonArray targets;
  for (const auto& [id, format] : kTargets) {
    const auto file = paths.file(id, key);
    Json target = {{"id", id},
                   {"filePath", file ? Json(file->native()) : Json()},
                   {"format", format},
                   {"available", true},
                   {"availability", "ready"}};
    if (id == "brask") {
      target.set("detail", "managed by Brask");
    } else if (file) {
      // The directory of a claude-code profile is named after the channel, so it may well be
      // missing before the channel is first applied.
      look_at(*file, id == "claude-code", target);
    } else {
      // Only claude-code without a key gets here. It stays available, with null as its path.
      target.set("detail", "path is resolved from the channel name");
    }
    targets.push_back(std::move(target));
  }
  return targets;
}

}  // namespace brask
