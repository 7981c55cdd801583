// What the user has chosen for a session of our own engine, such as its model.
#include "sessions/store/session_choices.h"

#include <algorithm>
#include <array>

#include "base/json/path_text.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"
#include "sessions/records/session_id.h"
#include "sessions/store/session_store.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace {

using Text = std::optional<std::string>;

// Whether the known texts hold the one that is asked for. Who knows none can't say no.
bool fits(std::initializer_list<const Text*> known, const Text& wanted) {
  const auto is_known = [](const Text* text) { return text->has_value(); };
  return !wanted || std::ranges::none_of(known, is_known) ||
         std::ranges::any_of(known, [&](const Text* text) { return *text == wanted; });
}

}  // namespace

// Some applications say so among their own members.
Text execution_root(const SessionMetadata& session) {
  const auto root_of = [](const Json& target) {
    return first_path(target, {"rootPath", "root_path"});
  };
  const Text root = root_of(session.execution_target.value_or(Json()));
  return root ? root : root_of(session.custom("executionTarget"));
}

bool belongs_to(const SessionMetadata& session, const SessionScope& scope) {
  const bool is_elsewhere = session.remote_connection_id ||
                            is_remote_host(session.remote_ssh_host) ||
                            is_remote_workspace(session.workspace_id);
  // Here all working trees of a project are one place, and so is what links lead to.
  const auto place = [&](const Text& path) -> Text {
    if (!path) return std::nullopt;
    const std::string plain(directory_without_slashes(*path));
    const bool is_here = !is_elsewhere && !scope.is_remote() && plain.starts_with('/');
    return is_here ? to_utf8(main_directory(plain).native()) : plain;
  };
  const Text workspace = place(session.workspace_path);
  const Text project = place(session.project_workspace_path);
  const Text tree = place(execution_root(session));
  const auto fits_path = [&](const Text& path) {
    return fits({&workspace, &project, &tree}, place(path));
  };
  const auto fits_id = [&](const Text& id) {
    return fits({&session.workspace_id, &session.project_workspace_id}, id);
  };
  const bool fits_machine =
      !scope.is_remote() ||
      (is_elsewhere && fits({&session.remote_connection_id}, scope.remote_connection_id));
  return fits_machine && fits_id(scope.workspace_id) && fits_id(scope.project_workspace_id) &&
         fits_path(scope.workspace_path) && fits_path(scope.project_workspace_path);
}

std::optional<SessionMetadata> SessionStore::find_native(const std::string& session_id,
                                                         const SessionScope& scope) {
  const Failure foreign("Session is not owned by the local native engine");
  if (session_id.starts_with("acp:")) throw foreign;
  validate_session_id(session_id);
  const SessionScope complete = directories_.complete(scope);
  const auto directory = directories_.find(session_id, complete);
  auto session = directory ? metadata_.read(*directory, session_id) : std::nullopt;
  if (!session) return std::nullopt;
  if (session->session_id != session_id || session->agent_type.starts_with("acp:")) throw foreign;
  if (!belongs_to(*session, complete)) {
    throw Failure("Session does not belong to the selected workspace");
  }
  return session;
}

void SessionStore::change_native(const std::string& session_id, const SessionScope& scope,
                                 const std::function<void(SessionMetadata&)>& change) {
  if (!find_native(session_id, scope)) {
    throw Failure("Session not found in the selected workspace");
  }
  change_session(session_id, scope, [&](SessionMetadata& session) {
    change(session);
    return true;
  });
}

}  // namespace brask
