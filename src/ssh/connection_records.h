// How the user reaches other machines: what is entered, what is kept, and what is told of it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/readable_items.h"
#include "base/json/record.h"

namespace brask {

struct ContainerWorkspaceConfig {
  std::string name;
  std::string access;  // "sshd" when it has an SSH server of its own
  bool local = false;  // it runs on this machine
  std::string docker_path;
  std::string shell;
  std::optional<std::string> user;
  bool interactive = false;

  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("access", it.access, required);
    f("local", it.local, required);
    f("dockerPath", it.docker_path, required);
    f("shell", it.shell, required);
    f("user", it.user);
    f("interactive", it.interactive, required);
  }
};

struct WslWorkspaceConfig {
  std::string distribution;
  std::optional<std::string> user;

  static void fields(auto& f, auto& it) {
    f("distribution", it.distribution, required);
    f("user", it.user);
  }
};

struct SshConnectionOptions {
  std::uint64_t connect_timeout_secs = 0;
  std::uint64_t auth_timeout_secs = 0;
  std::uint32_t auth_attempts = 0;
  std::uint32_t connect_attempts = 0;

  static void fields(auto& f, auto& it) {
    f("connectTimeoutSecs", it.connect_timeout_secs, required);
    f("authTimeoutSecs", it.auth_timeout_secs, required);
    f("authAttempts", it.auth_attempts, required);
    f("connectAttempts", it.connect_attempts, required);
  }
};

// How to sign in, as it is kept. Secrets are no part of it.
struct PasswordAuth {
  static constexpr std::string_view tag = "Password";
  static void fields(auto&, auto&) {}
};
struct PrivateKeyAuth {
  static constexpr std::string_view tag = "PrivateKey";
  std::string key_path;
  std::optional<std::string> certificate_path;
  static void fields(auto& f, auto& it) {
    f("keyPath", it.key_path, required);
    f("certificatePath", it.certificate_path);
  }
};
struct AgentAuth {
  static constexpr std::string_view tag = "Agent";
  std::optional<std::string> key_fingerprint;
  std::optional<std::string> fallback_key_path;
  static void fields(auto& f, auto& it) {
    f("keyFingerprint", it.key_fingerprint);
    f("fallbackKeyPath", it.fallback_key_path);
  }
};
struct KeyboardInteractiveAuth {
  static constexpr std::string_view tag = "KeyboardInteractive";
  static void fields(auto&, auto&) {}
};
struct NoAuth {
  static constexpr std::string_view tag = "None";
  static void fields(auto&, auto&) {}
};
struct SavedAuthType
    : Tagged<"type", PasswordAuth, PrivateKeyAuth, AgentAuth, KeyboardInteractiveAuth, NoAuth> {
  using Tagged::Tagged;
};

// What the user has entered. Secrets in `auth` aren't even read.
struct SshConnectionConfig {
  std::string id;
  std::string name;
  std::string host;
  std::uint16_t port = 22;
  std::string username;
  SavedAuthType auth = NoAuth();
  std::optional<std::string> default_workspace;
  std::optional<std::string> proxy_jump;
  std::optional<std::string> proxy_command;
  std::optional<ContainerWorkspaceConfig> container;
  std::optional<WslWorkspaceConfig> wsl;
  std::optional<SshConnectionOptions> options;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("name", it.name);
    f("host", it.host);
    f("port", it.port);
    f("username", it.username);
    f("auth", it.auth);
    f("defaultWorkspace", it.default_workspace);
    f("proxyJump", it.proxy_jump);
    f("proxyCommand", it.proxy_command);
    f("container", it.container);
    f("wsl", it.wsl);
    f("options", it.options);
  }
};

struct SavedConnection : SshConnectionConfig {
  std::optional<std::uint64_t> last_connected;  // in seconds since 1970
  bool disconnected = false;                    // by the user, who hasn't connected it since
  Json reached;  // where it has led the last time, and to which machine
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("name", it.name, required);
    f("host", it.host, required);
    f("port", it.port, required);
    f("username", it.username, required);
    f("authType", it.auth, required);
    f("defaultWorkspace", it.default_workspace);
    f("lastConnected", it.last_connected);
    f("disconnected", it.disconnected, omit_if(!it.disconnected));
    f("proxyJump", it.proxy_jump);
    f("proxyCommand", it.proxy_command);
    f("container", it.container);
    f("wsl", it.wsl);
    f("options", it.options);
    f("reached", it.reached, omit_if(it.reached.is_null()));
    f.others(it.others);
  }
};

struct ServerInfo {
  std::string os_type;
  std::string hostname;
  std::string home_dir;
  std::string machine;  // which one it is, by whatever address it was reached

  static void fields(auto& f, auto& it) {
    f("osType", it.os_type);
    f("hostname", it.hostname);
    f("homeDir", it.home_dir);
  }
};

struct SshConnectionResult {
  bool success = false;
  std::optional<std::string> connection_id;
  std::optional<std::string> error;
  std::optional<ServerInfo> server_info;

  static void fields(auto& f, auto& it) {
    f("success", it.success);
    f("connectionId", it.connection_id);
    f("error", it.error);
    f("serverInfo", it.server_info);
  }
};

struct RemoteWorkspace {
  std::optional<std::string> workspace_id;
  std::string connection_id;
  std::string connection_name;
  std::string remote_path;
  std::optional<std::string> ssh_host;

  // However the path is written.
  bool is_at(std::string_view connection, std::string_view path) const;
  static void fields(auto& f, auto& it) {
    f("workspaceId", it.workspace_id);
    f("connectionId", it.connection_id, required);
    f("connectionName", it.connection_name, required);
    f("remotePath", it.remote_path, required);
    f("sshHost", it.ssh_host);
  }
};

// "remote_workspaces.json".
struct RemoteWorkspaces {
  std::optional<RemoteWorkspace> active;
  ReadableItems<RemoteWorkspace> entries;  // the latest opened last

  static void fields(auto& f, auto& it) {
    f("active", it.active, null_when_absent);
    f("entries", it.entries);
  }
};

struct PortForwardRequest {
  std::string connection_id;
  std::uint16_t remote_port = 0;
  std::optional<std::string> remote_host;
  std::optional<std::uint16_t> local_port;
  bool expose_on_lan = false;
  std::optional<std::string> label;

  static void fields(auto& f, auto& it) {
    f("connectionId", it.connection_id, required);
    f("remotePort", it.remote_port, required);
    f("remoteHost", it.remote_host);
    f("localPort", it.local_port);
    f("exposeOnLan", it.expose_on_lan);
    f("label", it.label);
  }
};

struct PortForward {
  std::string id;
  std::string connection_id;
  std::string direction = "local";
  std::optional<std::string> label;
  std::string local_host;
  std::uint16_t local_port = 0;
  std::optional<std::uint16_t> requested_local_port;  // when another one had to be taken
  std::string remote_host;
  std::uint16_t remote_port = 0;
  std::uint32_t active_connections = 0;
  std::uint64_t total_connections = 0;
  std::optional<std::string> last_error;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("connectionId", it.connection_id);
    f("direction", it.direction);
    f("label", it.label);
    f("localHost", it.local_host);
    f("localPort", it.local_port);
    f("requestedLocalPort", it.requested_local_port);
    f("remoteHost", it.remote_host);
    f("remotePort", it.remote_port);
    f("activeConnections", it.active_connections);
    f("totalConnections", it.total_connections);
    f("lastError", it.last_error);
  }
};

}  // namespace brask
