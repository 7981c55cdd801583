// What an agent may do without asking the user, and which of its answers says so.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "agent/permission.h"
#include "external_agents/client/acp_tools.h"

namespace brask {

enum class AcpClientPermissionMode { ask, allow_once, reject_once, read_only };
constexpr auto words(AcpClientPermissionMode) {
  return std::array{"ask", "allow_once", "reject_once", "read_only"};
}
constexpr auto old_words(AcpClientPermissionMode) {
  return std::array{std::pair{"readonly", AcpClientPermissionMode::read_only}};
}

// A part of what an agent asks for, as a call of the tool of ours that comes nearest to it.
struct AskedPart {
  std::string tool;
  std::vector<PermissionIntent> intents;
  bool is_harmless = false;  // the tool itself is known to look only
  bool was_told = false;     // before, and the request itself doesn't say it
  bool is_guess = false;     // by a title alone, so that it counts only if a rule forbids it
};
std::vector<AskedPart> asked_parts(const acp::PermissionRequest& request);

// The answer when nobody is asked.
acp::PermissionResponse answer_unasked(const acp::PermissionRequest& request, bool allow);

// The option that says what the user has decided. He may have chosen it himself.
acp::PermissionResponse answer_of_user(const std::vector<acp::PermissionOption>& options,
                                       bool approve, const std::optional<std::string>& option_id);

// What kind of answer that is; nothing when nobody has chosen any.
std::optional<acp::PermissionKind> kind_of(const acp::PermissionResponse& answer,
                                           const std::vector<acp::PermissionOption>& options);
// Whether the agent may go on with that answer, which need not be among the options.
bool allows(const acp::PermissionResponse& answer,
            const std::vector<acp::PermissionOption>& options);

}  // namespace brask
