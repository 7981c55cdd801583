// The hosts in the user's own SSH configuration, to be offered by name.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"

namespace brask {

struct SshConfigEntry {
  std::string host;
  std::optional<std::string> hostname;
  std::optional<std::uint16_t> port;
  std::optional<std::string> user;
  std::optional<std::string> identity_file;
  std::optional<std::string> certificate_file;
  std::optional<bool> agent;
  std::optional<std::string> proxy_jump;

  static void fields(auto& f, auto& it) {
    f("host", it.host);
    f("hostname", it.hostname);
    f("port", it.port);
    f("user", it.user);
    f("identityFile", it.identity_file);
    f("certificateFile", it.certificate_file);
    f("agent", it.agent);
    f("proxyJump", it.proxy_jump);
  }
  bool operator==(const SshConfigEntry&) const = default;
};

// The file that stands in for the user's own, if there is one: BRASK_SSH_CONFIG_PATH.
std::optional<std::filesystem::path> other_ssh_config();

// The text of that, else of "~/.ssh/config". Nothing when it can't be read.
std::optional<std::string> read_ssh_config();

// Every name that stands alone, without patterns, in the order of the text.
std::vector<SshConfigEntry> ssh_config_hosts(std::string_view text);

// What holds for a name; nothing when no part of the text is about it.
std::optional<SshConfigEntry> find_ssh_host(std::string_view text, const std::string& name);

}  // namespace brask
