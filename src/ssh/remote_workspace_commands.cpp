/*
 * Registers the commands that open, close, remove and report workspaces on other machines. Opening
 * builds a record from the request, asks the connections for the path and the names, and replaces
 * the entry for the same place in a single change of the list, which also makes it the active one.
 * Closing clears only the active one, while removing deletes the entry too. The handlers keep
 * references to the connections and the list, so both must live as long as the router can call
 * them.
 */
#include <algorithm>

#include "base/json/path_text.h"
#include "base/text/trim.h"
#include "settings/workspace_keys.h"
#include "ssh/commands.h"
#include "ssh/ssh_connections.h"

namespace brask {

constexpr Taking kSavesWorkspaces = saves("remote workspaces");

void add_remote_workspace_commands(Router& router, const SshConnections& connections,
                                   RemoteWorkspaceList& workspaces) {
  router.add("remote_open_workspace", kSavesWorkspaces, [&](Call& call) {
    RemoteWorkspace opened{.connection_id = connection_id(call)};
    opened.remote_path = required_path(call.params(), {"remotePath", "remote_path"});
    // A path such as ~/src is resolved before the id is built, so that the id and the comparison
    // below go by the resolved path.
    if (opened.remote_path.starts_with('~')) {
      opened.remote_path = connections.connected(opened.connection_id).in_home(opened.remote_path);
    }
    // The chats there find their workspace by its id, whenever it is opened.
    opened.workspace_id =
        "remote-ws-" + readable_key(opened.connection_id + ":" +
                                    normalize_remote_workspace_path(opened.remote_path));
    opened.connection_name = opened.connection_id;
    const auto saved = connections.saved();
    const auto known = std::ranges::find(saved, opened.connection_id, &SavedConnection::id);
    // The config in use wins over the saved record. With neither, the name stays the connection's
    // id.
    if (const auto active = connections.find(opened.connection_id)) {
      const auto& config = active->config;
      opened.connection_name = is_blank(config.name) ? config.host : config.name;
      opened.ssh_host = config.host;
    } else if (known != saved.end()) {
      opened.connection_name = known->name;
      opened.ssh_host = known->host;
    }
    workspaces.change([&](RemoteWorkspaces& all) {
      // The entry that is replaced hands its id to the new one, so `opened` is complete only after
      // this step and has to be stored after it.
      std::erase_if(all.entries, [&](const RemoteWorkspace& other) {
        if (!other.is_at(opened.connection_id, opened.remote_path)) return false;
        if (other.workspace_id) opened.workspace_id = other.workspace_id;
        return true;
      });
      all.entries.push_back(opened);
      all.active = opened;
    });
    return Json();
  });
  router.add("remote_close_workspace", kSavesWorkspaces, [&](Call&) {
    workspaces.change([](RemoteWorkspaces& all) { all.active.reset(); });
    return Json();
  });
  router.add("remote_remove_workspace", kSavesWorkspaces, [&](Call& call) {
    const std::string connection = connection_id(call);
    const std::string path = required_path(call.params(), {"remotePath", "remote_path"});
    workspaces.change([&](RemoteWorkspaces& all) {
      const auto is_meant = [&](const RemoteWorkspace& it) { return it.is_at(connection, path); };
      std::erase_if(all.entries, is_meant);
      // The active workspace is a copy, not a reference into the entries, so it needs its own
      // check.
      if (all.active && is_meant(*all.active)) all.active.reset();
    });
    return Json();
  });
  router.add("remote_get_workspace_info", [&](Call&) {
    const auto all = workspaces.get();
    return to_json(all->active);
  });
}

}  // namespace brask
