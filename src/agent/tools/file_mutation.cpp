#include "agent/tools/file_mutation.h"

#include "agent/tools/tool_arguments.h"
#include "base/async/cancel.h"
#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/log/log.h"

namespace brask {

std::vector<PermissionIntent> write_intent(const Json& arguments) {
  return {WritePathIntent{std::string(path_argument(arguments).value_or(""))}};
}

void record_mutation(const ToolCtx& context, const std::string& path,
                     std::optional<std::string_view> before,
                     std::optional<std::string_view> after) {
  if (!context.checkpoints) return;
  const auto hash = [](std::optional<std::string_view> content) -> std::optional<std::string> {
    if (!content) return std::nullopt;
    return to_hex(sha256(*content));
  };
  const CancelShield shield;
  try {
    context.checkpoints->record_file_mutation(context.session_id, context.turn_id, path,
                                              hash(before), hash(after));
  } catch (const std::exception& error) {
    log_warning("agent", "Can't record the change of " + path + ": " + error.what());
  }
}

std::optional<std::string> previous_content(const ToolCtx& context, const std::string& path) {
  try {
    return context.workspace.read_file(path);
  } catch (const WorkspaceError&) {
    return std::nullopt;
  }
}

}  // namespace brask
