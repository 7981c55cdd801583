// What an agent may do without asking the user, and which of its answers says so.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "external_agents/client/acp_records.h"

namespace brask {

enum class AcpClientPermissionMode { ask, allow_once, reject_once, read_only };
constexpr auto words(AcpClientPermissionMode) {
  return std::array{"ask", "allow_once", "reject_once", "read_only"};
}
constexpr auto old_words(AcpClientPermissionMode) {
  return std::array{std::pair{"readonly", AcpClientPermissionMode::read_only}};
}

// Whether a command does no more than read where it runs; without a directory in the workspace.
using ReadsOnly = std::function<bool(const std::string& command, const std::string& directory)>;

// The answer that needs no user; nothing when he has to be asked.
std::optional<acp::PermissionResponse> decide_permission(AcpClientPermissionMode mode,
                                                         const acp::PermissionRequest& request,
                                                         const ReadsOnly& reads_only);

// Whether the agent asks for something that changes nothing.
bool asks_to_read(const acp::ToolCallUpdate& call, const ReadsOnly& reads_only);

// The option that says what the user has decided. He may have chosen it himself.
acp::PermissionResponse answer_of_user(const std::vector<acp::PermissionOption>& options,
                                       bool approve, const std::optional<std::string>& option_id);

}  // namespace brask
