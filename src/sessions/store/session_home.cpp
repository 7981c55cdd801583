#include "sessions/store/session_home.h"

#include <algorithm>

#include "base/files/canonical_text.h"
#include "base/text/ascii.h"
#include "base/text/without_slashes.h"
#include "sessions/store/session_choices.h"
#include "settings/workspace_keys.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

using Text = std::optional<std::string>;

// Whether the known texts hold the one that is asked for. Who knows none can't say no.
bool is_among(std::initializer_list<const Text*> known, const Text& wanted) {
  const auto is_known = [](const Text* text) { return text->has_value(); };
  return !wanted || std::ranges::none_of(known, is_known) ||
         std::ranges::any_of(known, [&](const Text* text) { return *text == wanted; });
}

// A disk that doesn't answer has its directories still.
bool is_gone(const std::string& directory) {
  std::error_code error;
  return fs::status(directory, error).type() == fs::file_type::not_found;
}

// Whether a session of this machine knows directories, and none of them is there any more.
bool has_lost_directories(const SessionMetadata& session) {
  bool knows_any = false;
  for (const Text& path :
       {session.workspace_path, session.project_workspace_path, execution_root(session)}) {
    if (!path || !path->starts_with('/')) continue;
    if (!is_gone(*path)) return false;
    knows_any = true;
  }
  return knows_any;
}

// Ids change when a project moves or is opened anew, so they only count where no directory is
// known. All working trees of a project are one place, and so is what links lead to.
bool fits_here(const SessionMetadata& session, const SessionScope& scope) {
  const auto place = [](const Text& path) -> Text {
    if (!path) return std::nullopt;
    const std::string plain(directory_without_slashes(*path));
    return plain.starts_with('/') ? to_utf8(main_directory(plain).native()) : plain;
  };
  const Text workspace = place(session.workspace_path);
  const Text project = place(session.project_workspace_path);
  const Text tree = place(execution_root(session));
  const bool names_directory = scope.workspace_path || scope.project_workspace_path;
  if (!names_directory || !(workspace || project || tree)) {
    const auto fits = [&](const Text& id) {
      return is_among({&session.workspace_id, &session.project_workspace_id}, id);
    };
    return fits(scope.workspace_id) && fits(scope.project_workspace_id);
  }
  const Text wanted = place(scope.workspace_path), around = place(scope.project_workspace_path);
  // The chat of an assistant may work in the project of another.
  const bool is_foreign = project && session.workspace_id != scope.workspace_id;
  const bool fits_project =
      is_foreign ? is_among({&project}, around) : is_among({&workspace, &project, &tree}, around);
  if (is_among({&workspace, &project, &tree}, wanted) && fits_project) return true;
  return scope.workspace_path && !is_gone(*scope.workspace_path) && has_lost_directories(session);
}

}  // namespace

bool is_elsewhere(const SessionMetadata& session) {
  return session.remote_connection_id || is_remote_host(session.remote_ssh_host) ||
         is_remote_workspace(session.workspace_id);
}

// The host that a saved connection leads to.
std::optional<std::string> SessionHomes::host_of(const std::string& connection) const {
  const auto saved = connections_.find(connection);
  return saved ? std::optional(saved->host) : std::nullopt;
}

// Whether the session's connection isn't saved any more, and the one of the scope leads to the host
// that is written down of the session. Several machines may share that, each behind a port.
bool SessionHomes::takes_over(const SessionMetadata& session, const SessionScope& scope) const {
  if (!session.remote_connection_id || host_of(*session.remote_connection_id)) return false;
  const std::string connection = scope.remote_connection_id.value_or("");
  if (connections_.are_apart(*session.remote_connection_id, connection)) return false;
  const Text now = host_of(connection);
  const Text& host = session.remote_ssh_host;
  return !host || equal_ignoring_case(*host, now.value_or("")) ||
         equal_ignoring_case(*host, scope.remote_ssh_host.value_or(""));
}

bool SessionHomes::is_claimed_by_several(const SessionMetadata& session) const {
  if (!session.remote_connection_id || host_of(*session.remote_connection_id)) return false;
  const auto saved = connections_.list();
  return std::ranges::count_if(saved, [&](const SavedConnection& it) {
           return equal_ignoring_case(it.host, session.remote_ssh_host.value_or(""));
         }) > 1;
}

bool SessionHomes::fits(const SessionMetadata& session, const SessionScope& scope) const {
  // Earlier versions have written down only the workspace of some chats. The list of workspaces,
  // which has completed the scope, knows where that is.
  const bool is_there = is_elsewhere(session) || (scope.is_remote() && session.workspace_id &&
                                                  session.workspace_id == scope.workspace_id);
  if (!is_there && !scope.is_remote()) return fits_here(session, scope);
  if (!is_there) return false;
  const auto& connection = session.remote_connection_id;
  const bool knows_connection = connection && scope.remote_connection_id;
  if (knows_connection && connection != scope.remote_connection_id && !takes_over(session, scope)) {
    return false;
  }
  const auto place = [](const Text& path) {
    return path ? Text(normalize_remote_workspace_path(*path)) : std::nullopt;
  };
  const Text workspace = place(session.workspace_path);
  const Text project = place(session.project_workspace_path);
  const Text tree = place(execution_root(session));
  for (const Text& path : {scope.workspace_path, scope.project_workspace_path}) {
    if (!is_among({&workspace, &project, &tree}, place(path))) return false;
  }
  if (knows_connection && scope.workspace_path && (workspace || project || tree)) return true;
  return is_among({&session.workspace_id, &session.project_workspace_id}, scope.workspace_id) &&
         is_among({&session.workspace_id, &session.project_workspace_id},
                  scope.project_workspace_id);
}

std::optional<SessionScope> SessionHomes::new_home(const SessionMetadata& session,
                                                   SessionScope scope) const {
  if (!scope.workspace_path) return std::nullopt;
  const Text host = host_of(scope.remote_connection_id.value_or(""));
  if (host) scope.remote_ssh_host = host;
  // While a disk is away, its chats wait for it.
  const bool has_lost_home =
      is_elsewhere(session) ? host && (scope.remote_connection_id != session.remote_connection_id ||
                                       host != session.remote_ssh_host)
                            : has_lost_directories(session) && !is_gone(*scope.workspace_path);
  // Last, since it looks for the projects of all directories, and each turn begins here.
  if (!has_lost_home || !fits(session, scope)) return std::nullopt;
  return scope;
}

}  // namespace brask
