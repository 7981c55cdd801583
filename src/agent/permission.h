// Permissions: what a tool call asks for, and who says yes or no.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "models/shell_settings.h"

namespace brask {

// What a call is about to do.
struct ReadPathIntent {
  static constexpr std::string_view tag = "read_path";
  std::string path;
  bool searches = false;  // in a directory; nobody else is told
  static void fields(auto& f, auto& it) { f("path", it.path); }
  bool operator==(const ReadPathIntent&) const = default;
};
struct WritePathIntent {
  static constexpr std::string_view tag = "write_path";
  std::string path;
  static void fields(auto& f, auto& it) { f("path", it.path); }
  bool operator==(const WritePathIntent&) const = default;
};
struct DeletePathIntent {
  static constexpr std::string_view tag = "delete_path";
  std::string path;
  bool is_unnamed = false;  // it goes with its folder, or the like; nobody else is told
  static void fields(auto& f, auto& it) { f("path", it.path); }
  bool operator==(const DeletePathIntent&) const = default;
};
struct ExecShellIntent {
  static constexpr std::string_view tag = "exec_shell";
  std::string command;
  std::string workdir;
  bool powershell = false;  // runs the command; nobody else is told
  static void fields(auto& f, auto& it) {
    f("command", it.command);
    f("workdir", it.workdir);
  }
  bool operator==(const ExecShellIntent&) const = default;
};
struct NetworkIntent {
  static constexpr std::string_view tag = "network";
  std::string target;
  static void fields(auto& f, auto& it) { f("target", it.target); }
  bool operator==(const NetworkIntent&) const = default;
};
struct SubagentIntent {
  static constexpr std::string_view tag = "subagent";
  std::string preset_id;
  static void fields(auto& f, auto& it) { f("preset_id", it.preset_id); }
  bool operator==(const SubagentIntent&) const = default;
};
struct CustomIntent {
  static constexpr std::string_view tag = "custom";
  std::string action;
  std::string detail;
  static void fields(auto& f, auto& it) {
    f("action", it.action);
    f("detail", it.detail);
  }
  bool operator==(const CustomIntent&) const = default;
};
struct PermissionIntent : Tagged<"kind", ReadPathIntent, WritePathIntent, DeletePathIntent,
                                 ExecShellIntent, NetworkIntent, SubagentIntent, CustomIntent> {
  using Tagged::Tagged;
};

struct PermissionRequest {
  std::string call_id;
  std::string tool_name;
  std::string description;
  std::vector<PermissionIntent> intents;
  BashPermissionPolicy policy = BashPermissionPolicy::smart;
  // What the call reads besides. That needs no permission, but the user may have forbidden it.
  std::vector<std::string> reads = {};
  std::string agent = {};  // who calls: a mode, or an agent that helps one
  // Whom the agent helps, if it does: what is forbidden to that one isn't allowed to it either.
  std::string helped_agent = {};
  // Only the user can allow it, now or by an earlier answer; that everything is allowed isn't
  // enough.
  bool needs_user = false;
  // What the user has to know before he says yes, such as that a file can't come back. He is asked
  // whatever he has allowed.
  std::string danger = {};
  // It has run where it could only look, and failed. So the user is asked now.
  bool looked_in_vain = false;
  // Tells whether the call would fail without having changed anything. Whoever is about to ask the
  // user asks this first, and denies a call that does, if it may read what it's about. Empty where
  // nobody can tell.
  std::function<bool()> fails_anyway = {};
  // What the call was allowed to do, when something leads it on from there, as a redirect does.
  // Nobody is asked then: what the answer didn't cover as well is denied.
  std::optional<PermissionIntent> led_on_from = {};
};

struct ApprovalDecision {
  // Why not; nothing when it is approved.
  std::optional<std::string> denied;
  // Nobody was asked, since it only looks: a command that the call runs can do no more than that.
  bool unasked = false;
  // The user was asked just now, and has read what a command does that can't be undone.
  bool told = false;
  // Tells the agent, once the call is over, what it has destroyed for good without anybody's leave.
  std::function<std::string()> said_of_lost = nullptr;

  static ApprovalDecision approve(bool unasked = false) { return {.unasked = unasked}; }
  static ApprovalDecision deny(std::string reason) { return {.denied = std::move(reason)}; }
  bool approved() const { return !denied; }
};

class PermissionPort {
 public:
  virtual ~PermissionPort() = default;

  // May wait for a person for hours; cancelling the wait withdraws the request. Called
  // by several tasks at once.
  virtual ApprovalDecision authorize(const PermissionRequest& request) = 0;

  // For a tool that may look into a whole directory: which files there the user keeps from it.
  // Empty when that is none. `agent` is the one that works, as in a request.
  using FileTest = std::function<bool(const std::filesystem::path&)>;
  virtual FileTest kept_files(std::string_view /*tool*/, const std::string& /*directory*/,
                              const std::string& /*agent*/) const {
    return {};
  }
};

}  // namespace brask
