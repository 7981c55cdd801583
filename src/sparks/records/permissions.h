// What a Spark may do: what it declares, and the user has let it have.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

// The kinds that reviews and the bus speak of.
enum class SparkPermission { fs, shell, net, brask_items, brask_workspace, db, schedule };
constexpr auto words(SparkPermission) {
  return std::array{"fs", "shell", "net", "brask.items", "brask.workspace", "db", "schedule"};
}
// Packages may use these too.
constexpr auto old_words(SparkPermission) {
  using enum SparkPermission;
  return std::array{std::pair{"filesystem.workspace", fs},
                    std::pair{"storage", fs},
                    std::pair{"storage.read", fs},
                    std::pair{"storage.write", fs},
                    std::pair{"network", net},
                    std::pair{"spark.brask.items", brask_items},
                    std::pair{"spark.brask.workspace", brask_workspace},
                    std::pair{"database", db},
                    std::pair{"spark.db", db},
                    std::pair{"spark.schedule", schedule}};
}
// "BraskItems", as messages have it.
std::string_view permission_title(SparkPermission permission);

struct FsPermissions {
  std::optional<std::vector<std::string>> read;  // paths, or "{appdata}" and its like
  std::optional<std::vector<std::string>> write;

  static void fields(auto& f, auto& it) {
    f("read", it.read);
    f("write", it.write);
  }
};

struct NetPermissions {
  std::optional<std::vector<std::string>> allow;  // hosts, with all below them; "*" is any

  static void fields(auto& f, auto& it) { f("allow", it.allow); }
};
struct ShellPermissions {
  std::optional<std::vector<std::string>> allow;  // names of programs

  static void fields(auto& f, auto& it) { f("allow", it.allow); }
};

struct NodePermissions {
  bool enabled = true;
  std::optional<std::uint32_t> max_memory_mb;
  std::optional<std::uint64_t> timeout_ms;

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("max_memory_mb", it.max_memory_mb);
    f("timeout_ms", it.timeout_ms);
  }
};

struct AiPermissions {
  bool enabled = false;
  std::optional<std::vector<std::string>> allowed_models;
  std::optional<std::uint32_t> max_tokens_per_request;
  std::optional<std::uint32_t> rate_limit_per_minute;

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("allowed_models", it.allowed_models);
    f("max_tokens_per_request", it.max_tokens_per_request);
    f("rate_limit_per_minute", it.rate_limit_per_minute);
  }
};

struct AgentPermissions {
  bool enabled = false;
  std::optional<std::uint32_t> rate_limit_per_minute;

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("rate_limit_per_minute", it.rate_limit_per_minute);
  }
};

struct NotificationPermissions {
  bool system = false;

  static void fields(auto& f, auto& it) { f("system", it.system); }
};

struct HostPermissions {
  bool dialog = false;
  bool clipboard_read = false;
  bool clipboard_write = false;
  bool open_external = false;
  bool reveal_in_folder = false;
  bool deck_render = false;
  bool chat_composer = false;
  bool system_info = false;

  static void fields(auto& f, auto& it) {
    f("dialog", it.dialog);
    f("clipboard_read", it.clipboard_read);
    f("clipboard_write", it.clipboard_write);
    f("open_external", it.open_external);
    f("reveal_in_folder", it.reveal_in_folder);
    f("deck_render", it.deck_render);
    f("chat_composer", it.chat_composer);
    f("system_info", it.system_info);
  }
};

// A group that is absent declares nothing; whoever enforces it says what that means.
struct SparkPermissions {
  std::optional<FsPermissions> fs;
  std::optional<ShellPermissions> shell;
  std::optional<NetPermissions> net;
  std::optional<NodePermissions> node;
  std::optional<AiPermissions> ai;
  std::optional<AgentPermissions> agent;
  std::optional<NotificationPermissions> notifications;
  std::optional<HostPermissions> host;
  std::optional<bool> db;
  std::optional<bool> brask_items;
  std::optional<bool> brask_workspace;
  std::optional<bool> schedule;

  static void fields(auto& f, auto& it) {
    f("fs", it.fs);
    f("shell", it.shell);
    f("net", it.net);
    f("node", it.node);
    f("ai", it.ai);
    f("agent", it.agent);
    f("notifications", it.notifications);
    f("host", it.host);
    f("db", it.db);
    f("brask.items", it.brask_items, alias("brask_items"));
    f("brask.workspace", it.brask_workspace, alias("brask_workspace"));
    f("schedule", it.schedule);
  }
};

// The kinds that a declaration, or a list of their names, comes to. What can't be read grants
// nothing.
std::vector<SparkPermission> permission_kinds(const Json& permissions);

// Add to what a Spark may do.
void grant_workspaces(Json& permissions);
void grant_reading(Json& permissions, std::string_view path);

// Whether a change takes any right away.
bool takes_rights(const Json& before, const Json& after);

// The places, programs, hosts and models that the user has taken from a Spark, as a declaration:
// what `withdrawn` has of them, and what his change takes, without what it allows.
Json withdrawn_after(const Json& withdrawn, const Json& before, const Json& after);

// What a Spark may do after it has gone back to a former version: what that version could, unless
// the user has withdrawn any of it, or the Spark may do less of the same now. He may have taken the
// rest away, so the present rights stay then. Other places, programs or hosts than before are no
// less.
Json permissions_after_return(const Json& now, const Json& withdrawn, const Json& former);
// The same for what was chosen when the Spark could do `then`: only what it has lost since is
// lacking.
Json permissions_after_return(const Json& now, const Json& withdrawn, const Json& chosen,
                              const Json& then);

// A declaration of which a damaged group costs that group only. One that may forbid something, as
// "node" does, forbids it then.
SparkPermissions read_permissions(const Json& permissions);

}  // namespace brask
