#include "ssh/ssh_connections.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/json/record_code.h"
#include "base/process/tools.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

constexpr const char* kNoPasswords =
    "SSH password authentication is not supported by brask-daemon yet. Please use Private Key or "
    "SSH Agent authentication.";

std::string new_id() { return "ssh-" + new_hex_id(); }

// A path to a socket in it has to be short.
std::filesystem::path private_directory() {
  std::string name = std::filesystem::temp_directory_path() / "brask-ssh-XXXXXX";
  return ::mkdtemp(name.data()) ? std::filesystem::path(name) : std::filesystem::path();
}

// Tells the process that several commands share to take no more, or to end.
void tell_shared(const CommandTarget& target, const char* what) {
  if (!target.ssh || target.ssh->shared.empty()) return;
  auto arguments = ssh_arguments(*target.ssh);
  arguments.insert(arguments.begin(), {"-O", what});
  try {
    run(tool("ssh", std::move(arguments)), {.time = std::chrono::seconds(2)});
  } catch (const std::exception&) {
    // There is none, or it ends by itself when nobody has used it for a minute.
  }
}

std::string name_of(const SshConnectionConfig& config) {
  return config.container ? config.container->name : config.host;
}

}  // namespace

SshConnections::SshConnections(const StorageRoots& roots)
    : file_(roots.user_root / "ssh_connections.json"), shared_(private_directory()) {}

SshConnections::~SshConnections() {
  forwards.stop_all(std::nullopt);
  for (const auto& [id, connection] : std::exchange(*active_.lock(), {})) {
    tell_shared(connection.target, "exit");
  }
  std::error_code error;
  if (!shared_.empty()) std::filesystem::remove_all(shared_, error);
}

std::vector<SavedConnection> SshConnections::saved() const {
  std::vector<SavedConnection> all;
  for (const Json& record : file_.get()->connections) {
    try {
      all.push_back(from_json<SavedConnection>(record));
    } catch (const JsonError&) {
      continue;  // another version's; it stays in the file
    }
  }
  return all;
}

void SshConnections::put(const SshConnectionConfig& config,
                         std::optional<std::uint64_t> connected) {
  file_.change([&](File& file) {
    const auto is_same = [&](const Json& other) { return other["id"].text() == config.id; };
    const auto old = std::ranges::find_if(file.connections, is_same);
    const bool known = old != file.connections.end();
    SavedConnection saved{.id = config.id,
                          .name = is_blank(config.name) ? config.host : config.name,
                          .host = config.host,
                          .port = config.port,
                          .username = config.username,
                          .auth_type = config.auth,
                          .default_workspace = config.default_workspace,
                          .last_connected = connected,
                          .proxy_jump = config.proxy_jump,
                          .proxy_command = config.proxy_command,
                          .container = config.container,
                          .wsl = config.wsl,
                          .options = config.options};
    if (!connected && known) saved.last_connected = (*old)["lastConnected"].natural();
    known ? void(*old = to_json(saved)) : file.connections.push_back(to_json(saved));
  });
}

void SshConnections::save(SshConnectionConfig config) {
  if (config.auth.as<PasswordAuth>()) throw Failure(kNoPasswords);
  if (!config.wsl) target_of(config);  // throws when it makes no sense
  if (is_blank(config.id)) config.id = new_id();
  put(config, std::nullopt);
}

void SshConnections::forget(const std::string& id) {
  file_.change([&](File& file) {
    std::erase_if(file.connections, [&](const Json& other) { return other["id"].text() == id; });
    std::erase(file.stored_password_ids, id);
  });
  disconnect(id);
}

bool SshConnections::has_stored_password(const std::string& id) const {
  const auto file = file_.get();
  return std::ranges::find(file->stored_password_ids, id) != file->stored_password_ids.end();
}

ServerInfo SshConnections::probe(const CommandTarget& target, const std::string& name) const {
  const Output output = target.run("uname -s; hostname; printf '%s\\n' \"$HOME\"");
  if (!output.status.success()) {
    const std::string said(trim(to_utf8(output.errors)));
    throw Failure(
        said.empty() ? "SSH probe exited with status " + std::to_string(output.status.code) : said);
  }
  const std::string text = to_utf8(output.text);
  const auto lines = split_lines(text);
  const auto line = [&](std::size_t at, std::string_view otherwise) {
    const auto found = at < lines.size() ? trim(lines[at]) : std::string_view();
    return std::string(found.empty() ? otherwise : found);
  };
  return {line(0, "linux"), line(1, name), line(2, "/")};
}

SshConnectionResult SshConnections::connect(SshConnectionConfig config) {
  if (is_blank(config.id)) config.id = new_id();
  try {
    const CommandTarget target = target_of(config);
    const ServerInfo server = probe(target, name_of(config));
    forwards.stop_all(config.id);
    (*active_.lock())[config.id] = {config, server, target};
    put(config, static_cast<std::uint64_t>(unix_seconds()));
    return {.success = true, .connection_id = config.id, .server_info = server};
  } catch (const Failure& failure) {
    return {.error = failure.what()};
  }
}

ConnectionTestReport SshConnections::test(const SshConnectionConfig& config) const {
  ConnectionTestReport report;
  report.stages.push_back({"config", "Validate connection configuration", true});
  ConnectionTestStage stage{"transport", "Connect to remote host", true};
  try {
    const CommandTarget target = target_of(config);
    if (target.is_this_machine()) stage.label = "Verify local transport";
    if (target.ssh && config.auth.as<PasswordAuth>()) throw Failure(kNoPasswords);
    report.server_info = probe(target, name_of(config));
    if (const auto& container = config.container) {
      report.resolved_container_access =
          container->access == "auto" ? "docker-exec" : container->access;
    }
  } catch (const Failure& failure) {
    stage.success = report.success = false;
    stage.error = failure.what();
  }
  report.stages.push_back(std::move(stage));
  return report;
}

void SshConnections::disconnect(const std::optional<std::string>& id) {
  std::map<std::string, Active> gone;
  {
    const auto active = active_.lock();
    if (!id) {
      gone.swap(*active);
    } else if (auto found = active->extract(*id)) {
      gone.insert(std::move(found));
    }
  }
  forwards.stop_all(id);
  for (const auto& [name, connection] : gone) tell_shared(connection.target, "stop");
}

std::optional<SshConnections::Active> SshConnections::find(const std::string& id) const {
  const auto active = active_.lock();
  const auto found = active->find(id);
  return found == active->end() ? std::nullopt : std::optional(found->second);
}

CommandTarget SshConnections::target(const std::string& id) const {
  if (const auto active = find(id)) return active->target;
  throw Failure("SSH connection '" + id + "' is not connected");
}

}  // namespace brask
