/*
 * Turns each command about watching into a call on the FileWatch, with paths resolved by the
 * routing where there are any; the handlers keep references, so the watch and the routing must
 * outlive the router.
 */
#include "base/json/as_list.h"
#include "base/json/path_text.h"
#include "workspaces/commands.h"
#include "workspaces/files/file_routing.h"
#include "workspaces/watching/file_watch.h"

namespace brask {

void add_watch_commands(Router& router, FileWatch& watch, const FileRouting& routing) {
  // Whoever comes last holds, and waits a moment only behind one that hangs.
  constexpr Taking kSwitches = types_into("file watch", {"path"});
  router.add("start_file_watch", kSwitches, [&](Call& call) {
    const Json& params = call.params();
    // A missing `recursive` isn't equal to false, so it counts as true.
    watch.start(routing.local_path("start_file_watch", params),
                params["recursive"].boolean() != false, call.events());
    return Json();
  });
  router.add("stop_file_watch", kSwitches, [&](Call& call) {
    const std::string resolved = routing.local_path("stop_file_watch", call.params());
    // Both spellings are passed, as the resolved path may differ from the one given; stop() passes
    // over a key that isn't watched.
    watch.stop({resolved, first_path(call.params(), {"path"}).value_or("")}, call.events());
    return Json();
  });
  router.add("get_watched_paths", [&](Call&) { return as_list(watch.watched_paths()); });
  router.add("get_file_watch_status", [&](Call&) { return watch.status(); });
  router.add("retry_file_watch", [&](Call& call) {
    watch.retry(call.events());
    return Json();
  });
}

}  // namespace brask
