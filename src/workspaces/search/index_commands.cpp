/*
 * Serves the commands that report on and build the search index of a workspace, and drops an index
 * once its workspace is no longer listed. Each index command first resolves its directory and
 * checks that it can have an index, then opens the index and turns the status of the repository
 * and its task into JSON with the application's names. Removal works differently: it wraps
 * commands registered elsewhere and compares the workspace catalog before and after them.
 */
#include <algorithm>
#include <array>
#include <string>
#include <utility>

#include "base/json/json.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/or_say.h"
#include "base/text/camel_case.h"
#include "search/protocol/status.h"
#include "settings/config/config_store.h"
#include "workspaces/commands.h"
#include "workspaces/files/file_routing.h"
#include "workspaces/search/workspace_index.h"

namespace brask {

namespace {

using search::protocol::RepoStatus;
using search::protocol::TaskStatus;

// The same members under the application's names.
Json renamed(const Json& value) {
  // Goes down into objects only. Arrays come back as they are, so objects inside them keep their
  // names.
  if (!value.object()) return value;
  JsonObject members;
  for (const auto& [name, member] : *value.object()) members.set(camel_case(name), renamed(member));
  return members;
}

// Uses the enum's value as the index, unchecked. Each table below must therefore list its words in
// the order of the enum and grow along with it.
template <std::size_t count, class Word>
const char* word_for(const std::array<const char*, count>& words, Word word) {
  return words[static_cast<std::size_t>(word)];
}

// What the application is told of the index of a repository.
Json view_of(const RepoStatus& status) {
  static constexpr std::array kPhases = {"preparing",        "needs_index", "building", "ready",
                                         "tracking_changes", "refreshing",  "limited"};
  Json view = renamed(to_json(status));
  // Comes after the renaming, so these are the names in camel case.
  for (const char* name : {"overlayHeadCommit", "overlayBaseManifestId", "baseManifestId",
                           "baseDeltaBytes", "cachedHeadCount"}) {
    view.object()->erase(name);
  }
  // Replaces the protocol's own value for the phase with the application's word.
  view.set("phase", word_for(kPhases, status.phase));
  view.set("baseAdvanceInProgress", status.base_advance_target_head.has_value());
  // Each name is there, with null for what isn't known. These the server leaves out.
  for (const char* name : {"baseHeadCommit", "workspaceHeadCommit", "baseAdvanceTargetHead",
                           "lastMaintenanceError", "overlay"}) {
    view.member(name);
  }
  // Without an overlay the member stays null, as the loop above has left it.
  if (status.overlay) {
    for (const char* name : {"baseManifestId", "lastMergeError"}) {
      view.member("overlay").member(name);
    }
  }
  return view;
}

Json view_of(const TaskStatus& task) {
  static constexpr std::array kKinds = {"build", "rebuild", "advance", "compact", "refresh"};
  static constexpr std::array kPhases = {"discovering", "processing", "persisting", "finalizing",
                                         "refreshing"};
  Json view = renamed(to_json(task));
  view.set("kind", word_for(kKinds, task.kind));
  // A task without a phase gets no word for one.
  if (task.phase) view.set("phase", word_for(kPhases, *task.phase));
  return view;
}

// Serves both to recognize the failure by its text and to word the answer, so it has to match the
// wording of that failure exactly.
constexpr const char* kNoCommit = "requires a Git worktree with a HEAD commit";

// Copied into each handler, but holds only references, so what they refer to must outlive the
// handlers.
struct Place {
  const ConfigStore& settings;
  const FileRouting& routing;
  OpenedIndexes& indexes;
};

// The directory that a command is for, if it can have an index.
std::string indexable_root(const std::string& command, const Json& params, const Place& place) {
  std::string root =
      place.routing.local_root(command, params, {"rootPath", "root_path", "workspacePath", "path"});
  // Fails before an index is opened, with the obstacle itself as the message.
  if (const auto obstacle = index_obstacle(place.settings, root)) throw Failure(*obstacle);
  return root;
}

Json repo_status(const Json& params, const Place& place) {
  // Outside the try block, so these failures keep their own words and get no prefix.
  const std::string root = indexable_root("search_get_repo_status", params, place);
  try {
    const WorkspaceIndex index = place.indexes.open(place.settings, root);
    const auto status = index.status();
    // Stays empty when no task is active, or when the active one can't be asked for any more.
    Json task;
    // it may have ended just now
    attempt<Failure>("quarrix", "", [&] {
      if (status.active_task_id) task = view_of(index.task_status(*status.active_task_id));
    });
    return {{"repoStatus", view_of(status)},
            {"activeTask", std::move(task)},
            {"autoIndex", {{"decision", "pending"}, {"threshold", 2000}}}};
  } catch (const Failure& failure) {
    // A message that contains kNoCommit is replaced as a whole by "Workspace search requires a Git
    // worktree with a HEAD commit"; any other is kept behind the prefix.
    const std::string why = failure.what();
    throw Failure(why.find(kNoCommit) == why.npos ? "Failed to get search repository status: " + why
                                                  : std::string("Workspace search ") + kNoCommit);
  }
}

Json build(const Json& params, const Place& place, bool rebuild) {
  // As in repo_status(), an obstacle is reported without the prefix that or_say() gives to later
  // failures.
  const std::string root =
      indexable_root(rebuild ? "search_rebuild_index" : "search_build_index", params, place);
  return or_say(rebuild ? "Failed to rebuild workspace index" : "Failed to build workspace index",
                [&] {
                  const WorkspaceIndex index = place.indexes.open(place.settings, root);
                  const auto task = index.start_build(rebuild);
                  // The status is asked for after the start, so it can already reflect the new
                  // task.
                  return Json{{"task", view_of(task)}, {"repoStatus", view_of(index.status())}};
                });
}

// Whether the user still sees it somewhere.
bool is_listed(const WorkspaceCatalog& catalog, const std::string& id) {
  // Null when the catalog no longer has the workspace, which then counts as not listed. An
  // assistant's workspace is listed as long as it has a record.
  const auto* record = catalog.find(id);
  return record &&
         (record->is_assistant() || catalog.is_opened(id) ||
          std::ranges::find(catalog.recent_workspaces, id) != catalog.recent_workspaces.end());
}

}  // namespace

void add_index_commands(Router& router, const ConfigStore& settings, const FileRouting& routing,
                        OpenedIndexes& indexes) {
  const Place place{settings, routing, indexes};
  router.add("search_get_repo_status",
             [place](Call& call) { return repo_status(call.params(), place); });
  router.add("search_build_index",
             [place](Call& call) { return build(call.params(), place, false); });
  router.add("search_rebuild_index",
             [place](Call& call) { return build(call.params(), place, true); });
}

// Looks at what the command did to the catalog, not at its parameters. Closing a workspace that
// stays among the recent ones keeps its index; removing it from there later drops it.
void remove_indexes_with_workspaces(Router& router, const WorkspaceStore& workspaces) {
  for (const char* name :
       {"close_workspace", "delete_assistant_workspace", "remove_recent_workspace"}) {
    router.wrap(name, [&workspaces](Call& call, const Handler& remove) {
      const auto before = workspaces.catalog_snapshot();
      // If the command throws, nothing below runs and the indexes stay.
      Json answer = remove(call);
      const auto after = workspaces.catalog_snapshot();
      // Goes through the earlier snapshot, since the record of a deleted workspace, with its
      // root_path, may be missing from the later one.
      for (const auto& [id, record] : before->workspaces) {
        const bool is_gone = is_listed(*before, id) && !is_listed(*after, id);
        // A workspace with a remote identity is skipped, so nothing is removed for its root_path.
        if (is_gone && !record.has_remote_identity()) remove_workspace_index(record.root_path);
      }
      return answer;
    });
  }
}

}  // namespace brask
