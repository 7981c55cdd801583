// What an agent may do without asking the user, and which of its answers says so.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "external_agents/client/acp_tools.h"

namespace brask {

enum class AcpClientPermissionMode { ask, allow_once, reject_once, read_only };
constexpr auto words(AcpClientPermissionMode) {
  return std::array{"ask", "allow_once", "reject_once", "read_only"};
}
constexpr auto old_words(AcpClientPermissionMode) {
  return std::array{std::pair{"readonly", AcpClientPermissionMode::read_only}};
}

// What an agent may look at without asking: nothing where a function is missing.
struct MayRead {
  // A command does no more than read where it runs; without a directory in the workspace.
  std::function<bool(const std::string& command, const std::string& directory)> run = nullptr;
  // Nothing is kept back of a file, or below a directory in which it `searches`.
  std::function<bool(const std::string& file, bool searches)> look_at = nullptr;
};

// What a call is about, as far as the agent says.
struct AskedCall {
  struct Run {
    std::string command;
    std::string directory;  // unless that is the workspace
  };
  std::vector<Run> runs = {};  // one of them, if any
  std::vector<std::string> files = {};
  bool searches = false;
  bool is_known = true;  // all that it says is known to be harmless for who only reads
};
AskedCall asked_call(const acp::ToolCallUpdate& call);

// The answer that needs no user; nothing when he has to be asked.
std::optional<acp::PermissionResponse> decide_permission(AcpClientPermissionMode mode,
                                                         const acp::PermissionRequest& request,
                                                         const MayRead& may);

// Whether the agent asks for something that changes nothing.
bool asks_to_read(const acp::ToolCallUpdate& call, const MayRead& may);

// The option that says what the user has decided. He may have chosen it himself.
acp::PermissionResponse answer_of_user(const std::vector<acp::PermissionOption>& options,
                                       bool approve, const std::optional<std::string>& option_id);

}  // namespace brask
