#include "models/channels/channel_targets.h"

#include <fcntl.h>

#include <cerrno>
#include <cstdlib>

#include "base/async/descriptor.h"
#include "base/json/record_code.h"
#include "base/text/utf8.h"

namespace brask {

template struct RecordCode<ChannelTarget>;

namespace {

void look_at(const std::filesystem::path& file, bool parent_may_be_missing, ChannelTarget& target) {
  std::error_code ignored;
  if (!parent_may_be_missing && !std::filesystem::is_directory(file.parent_path(), ignored)) {
    target.available = false;
    target.availability = "missing-parent";
    target.detail = "parent directory does not exist";
    return;
  }
  // Without waiting for anybody, should it be a pipe.
  const Descriptor opened(::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  if (opened.get() >= 0) return;
  if (errno == ENOENT) {
    target.detail = "file will be created";
    return;
  }
  target.available = false;
  target.availability = "unreadable";
  target.detail = "configuration file is not readable";
}

}  // namespace

ChannelPaths ChannelPaths::from_environment(std::filesystem::path config_file) {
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
  if (target != "claude-code" || key.empty()) return std::nullopt;
  return home / ".brask/acp-profiles/claude-code" / key / "settings.json";
}

std::vector<ChannelTarget> channel_targets(const ChannelPaths& paths, std::string_view key) {
  static constexpr std::pair<const char*, const char*> kTargets[] = {{"brask", "brask-config"},
                                                                     {"omp", "yaml"},
                                                                     {"codex", "toml"},
                                                                     {"opencode", "json"},
                                                                     {"claude-code", "json"}};
  std::vector<ChannelTarget> targets;
  for (const auto& [id, format] : kTargets) {
    ChannelTarget target = {.id = id, .format = format};
    const auto file = paths.file(id, key);
    if (file) target.file_path = to_utf8(file->native());
    if (target.id == "brask") {
      target.detail = "managed by Brask";
    } else if (file) {
      look_at(*file, target.id == "claude-code", target);
    } else {
      target.detail = "path is resolved from the channel name";
    }
    targets.push_back(std::move(target));
  }
  return targets;
}

}  // namespace brask
