/*
 * Checks that a target says enough to find its session or workspace, and compares workspaces with
 * filters whose paths may be written in another way.
 */
#include "work/schedules/prompt_target.h"

#include <algorithm>

#include "base/json/record_code.h"
#include "base/text/filled.h"
#include "base/text/without_slashes.h"

template struct brask::RecordCode<brask::CronJobTarget>;

namespace brask {

namespace {

std::string plain_path(std::string_view path) {
  std::string plain(trim(path));
  std::ranges::replace(plain, '\\', '/');
  // Comes after the replacement, so that backslashes at the end go too: "C:\work\app\" becomes
  // "C:/work/app".
  plain.resize(without_slashes_at_end(plain).size());
  return plain;
}

}  // namespace

void validate_cron_target(const CronJobTarget& target) {
  if (const auto* session = target.as<SessionTarget>()) {
    // The id is enough: the workspace of a session target isn't checked.
    if (is_blank(session->session_id)) {
      throw Failure("invalid_target: session target requires a session id");
    }
    return;
  }
  const CronWorkspaceRef& workspace = target.workspace();
  if (!filled(workspace.workspace_id) && is_blank(workspace.workspace_path) &&
      !workspace.remote_connection_id) {
    throw Failure("invalid_target: workspace target requires a workspace reference");
  }
}

bool cron_workspace_matches(const CronWorkspaceRef& workspace,
                            const std::optional<std::string>& workspace_id,
                            const std::optional<std::string>& workspace_path,
                            const std::optional<std::string>& remote_connection_id) {
  const auto id = filled(workspace_id), path = filled(workspace_path),
             connection = filled(remote_connection_id);
  // All that is given has to agree: a workspace with the right path but without an id doesn't
  // match when an id is asked for.
  return (!id || workspace.workspace_id == id) &&
         (!path || plain_path(workspace.workspace_path) == plain_path(*path)) &&
         (!connection || workspace.remote_connection_id == connection);
}

}  // namespace brask
