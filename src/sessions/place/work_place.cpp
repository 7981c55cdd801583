/*
 * Works out on which machine, in which directory and for which project a session runs, from the
 * scope of a request and the stored metadata. work_place gathers ids and paths, mostly with the
 * scope before the stored values, then looks for the connection that owns the root, and returns a
 * remote place or a local one. If something points to another machine but no connection or root is
 * found, it throws and doesn't fall back to a local directory. session_root answers a smaller
 * question from the metadata: the directory, without looking for a machine.
 */
#include "sessions/place/work_place.h"

#include "base/files/alike_name.h"
#include "base/files/is_within.h"
#include "base/json/path_text.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "sessions/store/session_choices.h"
#include "workspaces/catalog/workspace_record.h"
#include "workspaces/files/file_routing.h"

namespace brask {

namespace {

constexpr const char* kRefusal =
    "Remote SSH workspace has no authenticated remote-only native execution port; refusing local "
    "execution";

using Text = std::optional<std::string>;

Text first_of(std::initializer_list<Text> texts) {
  for (const Text& text : texts) {
    if (Text said = filled(text)) return said;
  }
  return std::nullopt;
}
// path_text is only the test here: the path comes back as it was written. first_of returns what
// filled made of the text.
Text first_path_of(std::initializer_list<Text> paths) {
  for (const Text& path : paths) {
    if (path_text(path)) return path;
  }
  return std::nullopt;
}

// The overload with an error code doesn't throw: a path that is missing or can't be read just
// isn't a directory.
bool is_directory(const std::string& path) {
  std::error_code error;
  return std::filesystem::is_directory(path, error);
}

// The machine and the path name it. Of several ids for one directory the given one counts; a
// project here may have the same path, and somebody may have taken it for this one.
Project project_there(const FileRouting& files, const std::string& connection,
                      const std::string& root, const Text& id) {
  const auto there = files.workspaces_around(connection, root);
  // No workspace is known around this root, so the root stands for itself, and the id is kept only
  // if it is that of a remote workspace.
  if (there.empty()) return {is_remote_workspace(id) ? *id : "", root};
  // The id counts only among workspaces with the same root as the first one found. If it belongs
  // to one with another root, the first one wins.
  const auto named = std::ranges::find_if(there, [&](const KnownWorkspace& it) {
    return it.id == id && it.root == there.front().root;
  });
  const auto& found = named == there.end() ? there.front() : *named;
  return {found.id, found.root, true};
}

}  // namespace

void refuse_remote() { throw Failure(kRefusal); }

// The base is built before the member, so the message copies the parameter before it is moved
// from.
MachineUnreachable::MachineUnreachable(std::string reason)
    : Failure(std::string(kRefusal) + ": " + reason), reason(std::move(reason)) {}

WorkPlace work_place(const WorkspaceStore& workspaces, const FileRouting& files,
                     const SessionScope& scope, const std::optional<SessionMetadata>& metadata,
                     const std::filesystem::path& scratch) {
  const SessionMetadata stored = metadata.value_or(SessionMetadata());
  const Text target = execution_root(stored);
  Text id = first_of({scope.workspace_id, scope.project_workspace_id});
  // Must be worked out before the next line fills id from the stored values. It decides later
  // whether the stored paths may speak for this id.
  const bool is_stored = !id || id == filled(stored.workspace_id);
  if (!id) id = first_of({stored.workspace_id, stored.project_workspace_id});
  auto own = workspaces.find_workspace_any(id.value_or(""));
  const auto own_root = [&] { return own ? Text(own->root_path) : Text(); };

  Text asked = path_text(scope.workspace_path);
  const bool fits = asked && own && fits_workspace(workspaces, *own, *asked);
  // When the scope names a known workspace and a path that doesn't fit it, the id wins and the
  // path is dropped.
  if (own && filled(scope.workspace_id) && !fits) asked.reset();
  Text connection = first_of({scope.remote_connection_id, stored.remote_connection_id});
  bool is_remote = leads_elsewhere(scope) || connection || is_remote_host(stored.remote_ssh_host) ||
                   is_remote_workspace(stored.workspace_id) || (own && own->has_remote_identity());
  // A chat whose working tree is gone goes on in the project itself.
  const bool has_lost_tree = target && !is_remote && !is_directory(*target);
  const auto unless_lost = [&](const Text& path) {
    return has_lost_tree && path == target ? Text() : path;
  };
  // The first usable path wins. If the target /w/tree is gone and is also the stored workspace
  // path, the stored project path is /w/app and the scope is empty, the root becomes /w/app.
  Text root = first_path_of({unless_lost(asked), scope.workspace_id ? own_root() : Text(),
                             unless_lost(stored.workspace_path), scope.project_workspace_path,
                             stored.project_workspace_path, own_root()});
  std::optional<FileOwner> known;  // the workspace that an id names
  for (const Text& named : {scope.workspace_id, stored.workspace_id}) {
    if (!known && filled(named) && (!root || !connection)) known = files.find_workspace(*named);
  }
  if (!root && known) root = known->root;
  // The id of a project of this machine tells that as well when nobody has it open any more.
  bool is_ours = false;
  if (id && !own && !is_remote && !files.find_workspace(*id)) {
    const Text named =
        first_path_of({asked, is_stored ? target : Text(), is_stored ? root : Text()});
    if (!named || !is_directory(*named)) throw Failure(fill_in("Workspace not found: '{}'", *id));
    // The id is one of this machine if the project of the directory has it. If not, the search by
    // path below still goes ahead.
    is_ours = project_of(workspaces, *named).id == *id;
  }
  if (!root && !is_remote && !target) {
    own = workspaces.get_active();
    root = own_root();
    if (own) known = files.find_workspace(own->id);
  }
  // Asked again, because own may just have become the active workspace.
  is_remote |= own && own->has_remote_identity();

  // An id is clear, while a directory of another machine may have the same path. Who names a host
  // means no other that has it.
  const bool is_clear = known && root && (known->host.connection || !is_remote) &&
                        (root == target || (fits && !own->is_assistant()) || !known->root ||
                         is_within(ownership_key(*root), ownership_key(*known->root)));
  if (!connection && is_clear) connection = known->host.connection;
  if (!connection && !is_clear && !is_ours && !is_remote_host(scope.remote_ssh_host)) {
    for (const Text& path : {root, target, stored.workspace_path}) {
      // Stops asking once a connection is found, so the root goes before the target and the stored
      // path.
      if (connection || !path || !path->starts_with('/')) continue;
      connection = files.ownership({{"path", ownership_key(*path)}}).host.connection;
    }
  }
  WorkPlace place;
  if (is_remote || connection) {
    if (!root) root = target;
    // Keeps a remote session from running in a local directory with the same path, and makes sure
    // that both values exist before they are dereferenced below.
    if (!connection || !root) refuse_remote();
    place = {{*root, true}, *connection};
    place.project = project_there(files, *connection, *root, id);
    return place;
  }
  place.is_chosen = target && is_directory(*target);
  place.root = place.is_chosen ? *target : named_on_disk(root.value_or(scratch)).native();
  if (own) place.project = project_of_workspace(workspaces, own->id).value_or(Project());
  // The workspace's project counts only if the root is part of it; otherwise the project is
  // derived from the root.
  if (!own || !is_part_of(place.project, place.root.text)) {
    place.project = project_of(workspaces, place.root.text);
  } else if (place.is_chosen) {
    // The project may be a folder of its repository, which the tree has as a whole.
    place.root = folder_in_tree(*target, place.project.root);
  }
  // A place that was found by its path may still belong to a workspace, and the assistant check
  // below needs to know it.
  if (!own) own = workspaces.find_workspace_any(place.project.id);
  if (own && own->is_assistant()) {
    // Nobody else takes his part in silence.
    if (!is_directory(own->root_path)) throw Failure("Assistant workspace is unavailable");
    place.assistant = std::move(own);
  }
  return place;
}

std::optional<std::filesystem::path> session_root(const WorkspaceStore& workspaces,
                                                  const SessionMetadata& session) {
  const auto workspace =
      named_workspace(workspaces, session.workspace_id,
                      first_path_of({session.workspace_path, session.project_workspace_path}));
  const Text target = execution_root(session);
  // The working tree counts only while it exists. If no project is known, the target itself is the
  // answer.
  if (target && is_directory(*target)) {
    const auto project = workspace ? project_of_workspace(workspaces, workspace->id) : std::nullopt;
    return project ? folder_in_tree(*target, project->root) : std::filesystem::path(*target);
  }
  // These paths aren't checked on disk, so the result may name a directory that is gone. Nullopt
  // means that neither the session nor its workspace gave a path.
  const Text root = first_path_of({session.workspace_path, session.project_workspace_path,
                                   workspace ? Text(workspace->root_path) : Text()});
  return root ? std::optional<std::filesystem::path>(*root) : std::nullopt;
}

bool leads_elsewhere(const SessionScope& scope) {
  return filled(scope.remote_connection_id) || is_remote_host(scope.remote_ssh_host) ||
         is_remote_workspace(scope.workspace_id);
}

bool names_other_machine(const Json& request) {
  for (const char* name :
       {"remoteConnectionId", "remote_connection_id", "remoteSshHost", "remote_ssh_host"}) {
    // Any value but null counts here, an empty text too, whereas leads_elsewhere wants the
    // connection id to be filled.
    if (!request[name].is_null()) return true;
  }
  for (const char* name :
       {"workspaceId", "workspace_id", "projectWorkspaceId", "project_workspace_id"}) {
    if (const auto id = request[name].text(); id && is_remote_workspace(std::string(*id)))
      return true;
  }
  return false;
}

// Returns only if the request names no other machine, so call it before doing local work for that
// request.
void refuse_other_machines(const Json& request) {
  if (names_other_machine(request)) refuse_remote();
}

}  // namespace brask
