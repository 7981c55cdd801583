#include "workspaces/watching/watch_commands.h"

#include <filesystem>

#include "base/json/first_member.h"

namespace brask {

namespace {

struct WatchedPath {
  std::string given;
  std::string resolved;
};

WatchedPath path_of(const Json& params, const WorkspaceStore& workspaces) {
  const auto given = first_text(params, {"path"});
  if (!given) throw Failure("Missing 'path' parameter");
  if (given->starts_with('/')) return {*given, *given};
  if (const auto id = first_text(params, {"workspaceId", "workspace_id"})) {
    if (const auto workspace = workspaces.find_workspace_any(*id)) {
      return {*given, std::filesystem::path(workspace->root_path) / *given};
    }
  }
  std::filesystem::path path = *given;
  if (const auto root = first_text(params, {"workspacePath", "workspace_path"}))
    path = *root / path;
  return {*given, std::filesystem::absolute(path)};
}

}  // namespace

void add_watch_commands(Router& router, FileWatch& watch, const WorkspaceStore& workspaces) {
  router.add("start_file_watch", [&](Call& call) {
    const Json& params = call.params();
    watch.start(path_of(params, workspaces).resolved, params["recursive"].boolean() != false,
                call.events());
    return Json();
  });
  router.add("stop_file_watch", [&](Call& call) {
    const auto [given, resolved] = path_of(call.params(), workspaces);
    watch.stop({resolved, given}, call.events());
    return Json();
  });
  router.add("get_watched_paths", [&](Call&) {
    JsonArray paths;
    for (std::string& path : watch.watched_paths()) paths.emplace_back(std::move(path));
    return Json(std::move(paths));
  });
  router.add("get_file_watch_status", [&](Call&) { return watch.status(); });
  router.add("retry_file_watch", [&](Call& call) {
    watch.retry(call.events());
    return Json();
  });
}

}  // namespace brask
