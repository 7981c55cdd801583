/*
 * Commands for opening, removing and ordering workspaces, and for choosing and resetting
 * assistants. What they change lies in two places: the catalogue, altered between
 * begin_catalog_update and commit, and the extension state, which also holds the remote
 * workspaces. Commands that change both write the extension state first, then the catalogue, and
 * emit their event last. The two resets write the persona files before they clear the identity in
 * the catalogue.
 */
#include <algorithm>
#include <filesystem>
#include <string_view>

#include "base/containers/add_once.h"
#include "base/crypto/random.h"
#include "base/files/replace_file.h"
#include "base/json/as_list.h"
#include "base/json/path_text.h"
#include "base/json/required_text.h"
#include "base/json/texts_in.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/or_os_error.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"
#include "workspaces/catalog/assistant_identity.h"
#include "workspaces/catalog/availability.h"
#include "workspaces/catalog/workspace_ext_state.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/commands.h"
#include "workspaces/files/file_routing.h"

namespace brask {

namespace {

// The files that say who an assistant is, in the root of its workspace.
constexpr std::pair<const char*, std::string_view> kTemplates[] = {
    {"SOUL.md", "# SOUL\n\nYou are Brask, a helpful, concise, and reliable personal assistant.\n"},
    {"IDENTITY.md", "# IDENTITY\n\n- Name: Brask Assistant\n- Role: Personal Assistant\n"},
};

// Gives them their first content again, and deletes what he has learnt. Throws Failure.
void reset_persona_templates(const std::filesystem::path& root) {
  std::error_code ignored;
  if (!std::filesystem::is_directory(root, ignored)) {
    throw Failure(fill_in("Workspace directory does not exist: '{}'", root.string()));
  }
  // The templates are written before anything is deleted, so when writing one fails, what was
  // learnt is still there.
  for (const auto& [name, text] : kTemplates) {
    or_os_error(std::string("Failed to reset ") + name, [&] { replace_file(root / name, text); });
  }
  for (const char* name : {"USER.md", "MEMORY.md"}) {
    // remove would also take an empty directory, so directories of these names are passed over. A
    // file that is missing or can't be deleted doesn't fail the reset.
    if (!std::filesystem::is_directory(root / name, ignored)) {
      std::filesystem::remove(root / name, ignored);
    }
  }
}

std::string workspace_id_of(const Call& call) {
  return required_text(call.params(), {"workspaceId", "workspace_id"});
}

// Called once the change is stored, so that a listener that reads the workspaces again finds the
// new state.
void tell(const Call& call, const char* reason, const std::string& id) {
  call.events().emit("workspace-catalog-changed", {{"workspaceId", id}, {"reason", reason}});
}

// For what the catalogue has as well. Which workspaces are on other machines stands only in this
// file, so one that can't be read isn't replaced for the sake of anything else.
void change_if_readable(WorkspaceExtState& state, const auto& change) {
  // The file is read only to see whether it parses, and the result is dropped. If it is malformed,
  // the change is skipped with a warning and the caller goes on, so the catalogue still gets its
  // part. Other exceptions pass through.
  try {
    read_json_file<WorkspaceExtPersistedState>(state.path());
  } catch (const MalformedJsonFile& damaged) {
    return log_warning("workspaces", damaged.what());
  }
  state.change(change);
}

// An unknown id and a workspace that is no assistant fail alike. The record points into the
// snapshot, which therefore has to be held until the copy is made.
WorkspaceInfoDto assistant(const WorkspaceStore& workspaces, const std::string& id) {
  const auto catalog = workspaces.catalog_snapshot();
  const auto* record = catalog->find(id);
  if (!record || !record->is_assistant()) {
    throw Failure(fill_in("Assistant workspace not found: '{}'", id));
  }
  DirectoryProbe is_directory;
  return with_availability(*record, is_directory);
}

Json open_remote_workspace(WorkspaceExtState& state, const FileRouting& routing, Call& call) {
  const Json& params = call.params();
  const std::string given = first_path(params, {"remotePath", "remote_path", "path"}).value_or("");
  if (given.empty()) throw Failure("Missing 'remotePath' parameter");
  const std::string connection = required_text(params, {"connectionId", "connection_id"});
  const std::string root = routing.path_there(connection, given);
  const std::string name = std::filesystem::path(workspace_path_key(root)).filename();
  const std::string time = rfc3339_now();
  // A root such as "/" has no last part, so the root itself serves as the name. Without a
  // connection name the connection's id is shown.
  Json record = {{"name", name.empty() ? root : name},
                 {"rootPath", root},
                 {"workspaceType", "remoteProject"},
                 {"workspaceKind", "remote"},
                 {"isAvailable", true},
                 {"assistantId", nullptr},
                 {"languages", JsonArray()},
                 {"openedAt", time},
                 {"lastAccessed", time},
                 {"description", nullptr},
                 {"tags", JsonArray{"remote"}},
                 {"statistics", nullptr},
                 {"identity", nullptr},
                 {"relatedPaths", JsonArray()},
                 {"connectionId", connection},
                 {"connectionName",
                  first_text(params, {"connectionName", "connection_name"}).value_or(connection)},
                 {"sshHost", first_text(params, {"sshHost", "ssh_host"})}};
  // Uses change directly, without the test for a readable file, because this entry is kept nowhere
  // else.
  const std::string id = state.change([&](WorkspaceExtPersistedState& now) {
    // A workspace is known by its root and connection together: the same path on another
    // connection gets its own id. Opening a known one again keeps the id but replaces the whole
    // record, times included. Once removed from the recent ones, it gets a new id.
    const auto known = std::ranges::find_if(now.remote_workspaces, [&](const auto& entry) {
      return entry.second["rootPath"].text() == root &&
             entry.second["connectionId"].text() == connection;
    });
    const std::string id =
        known == now.remote_workspaces.end() ? "remote-ws-" + new_hex_id() : known->first;
    // Set on the outer record, so that the answer carries the id as well as the stored copy.
    record.set("id", id);
    now.remote_workspaces[id] = record;
    return id;
  });
  tell(call, "remote_opened", id);
  return record;
}

Json set_primary_assistant(WorkspaceStore& workspaces, WorkspaceExtState& state, Call& call) {
  // Checked before either place is changed, so a wrong id leaves both as they were.
  const WorkspaceInfoDto chosen = assistant(workspaces, workspace_id_of(call));
  change_if_readable(state, [&](auto& now) { now.primary_assistant_workspace_id = chosen.id; });
  CatalogUpdate update = workspaces.begin_catalog_update();
  // An assistant without an assistant_id is the built-in one and is stored by kind alone.
  update.catalog.primary_assistant_key =
      chosen.assistant_id ? Json{{"kind", "named"}, {"assistant_id", *chosen.assistant_id}}
                          : Json{{"kind", "built_in"}};
  update.commit();
  tell(call, "primary_assistant_changed", chosen.id);
  return to_json(chosen);
}

// The new "IDENTITY.md" names nobody, so the old identity would stay.
void clear_identity(WorkspaceStore& workspaces, const std::string& id, const EventBus& events) {
  CatalogUpdate update = workspaces.begin_catalog_update();
  WorkspaceInfoDto* record = update.catalog.find(id);
  if (!record) return;
  const auto changed = apply_disk_identity_to_workspace(*record, Json());
  if (changed.empty()) return;
  // Copied before the commit, because the pointer leads into the update's own catalogue. The event
  // then goes out with the copy, after the change is stored.
  const WorkspaceInfoDto cleared = *record;
  update.commit();
  emit_workspace_identity_changed(events, cleared, changed);
}

Json reset_assistant(WorkspaceStore& workspaces, const FileRouting& routing, Call& call) {
  const std::string id = assistant(workspaces, workspace_id_of(call)).id;
  reset_persona_templates(routing.local_root("reset_assistant_workspace", {{"workspaceId", id}}));
  clear_identity(workspaces, id, call.events());
  // Read again, since clear_identity may have changed the record after the first look.
  WorkspaceInfoDto record = assistant(workspaces, id);
  record.last_accessed = rfc3339_now();
  tell(call, "assistant_reset", id);
  return to_json(record);
}

Json reset_persona(WorkspaceStore& workspaces, const FileRouting& routing, Call& call) {
  const Json request = unwrap_file_request(call.raw_params());
  const auto root = routing.local_root("reset_workspace_persona_files", request,
                                       {"workspacePath", "workspace_path", "path"});
  reset_persona_templates(root);
  // The id is optional here. Without it the files are still reset, but no identity in the
  // catalogue is cleared.
  const auto id = first_text(request, {"workspaceId", "workspace_id"});
  if (id) clear_identity(workspaces, *id, call.events());
  call.events().emit("workspace://persona-reset",
                     {{"workspaceId", id}, {"rootPath", to_utf8(root.native())}});
  return nullptr;
}

Json reorder_opened(WorkspaceStore& workspaces, WorkspaceExtState& state, Call& call) {
  const Json& params = call.params();
  const Json& wanted = params[params["workspaceIds"].array() ? "workspaceIds" : "workspace_ids"];
  if (!wanted.array()) throw Failure("Missing 'workspaceIds' array parameter");
  const std::vector<std::string> order = texts_in(wanted);
  change_if_readable(state, [&](auto& now) { now.opened_order = order; });

  CatalogUpdate update = workspaces.begin_catalog_update();
  auto& opened = update.catalog.opened_workspace_ids;
  // Sorts by place in the wanted order. Ids that aren't in it all get the place after the last,
  // and the stable sort keeps them as they were: a, b, c, d with the order c, a becomes c, a, b,
  // d. Wanted ids that aren't open are not added.
  std::ranges::stable_sort(opened, {}, [&](const std::string& id) {
    return std::ranges::find(order, id) - order.begin();
  });
  update.commit();
  call.events().emit("workspace-catalog-changed",
                     {{"workspaceIds", as_list(order)}, {"reason", "reordered"}});
  return nullptr;
}

}  // namespace

constexpr Taking kSavesWorkspaces = saves("workspaces");

// The handlers hold references, so the stores and the routing must live as long as the router can
// call them.
void add_arrangement_commands(Router& router, WorkspaceStore& workspaces, WorkspaceExtState& state,
                              const FileRouting& routing) {
  router.add("remove_recent_workspace", kSavesWorkspaces, [&](Call& call) {
    const std::string id = workspace_id_of(call);
    // Notes the id as removed and drops a remote entry with that id. An id that isn't listed is no
    // error, as erasing it does nothing.
    change_if_readable(state, [&](WorkspaceExtPersistedState& now) {
      add_once(now.removed_recent_ids, id);
      now.remote_workspaces.erase(id);
    });
    CatalogUpdate update = workspaces.begin_catalog_update();
    std::erase(update.catalog.recent_workspaces, id);
    update.commit();
    tell(call, "recent_removed", id);
    return nullptr;
  });
  router.add("open_remote_workspace", kSavesWorkspaces,
             [&](Call& call) { return open_remote_workspace(state, routing, call); });
  router.add("get_primary_assistant_workspace", [&](Call&) {
    const auto catalog = workspaces.catalog_snapshot();
    // The choice in the extension state comes first. When it is unset, unknown or no longer an
    // assistant, the catalogue's own primary assistant is taken, and if there is none either, the
    // answer is an empty Json.
    const auto* record = catalog->find(state.get()->primary_assistant_workspace_id.value_or(""));
    if (!record || !record->is_assistant()) record = catalog->primary_assistant();
    DirectoryProbe is_directory;
    return record ? to_json(with_availability(*record, is_directory)) : Json();
  });
  router.add("set_primary_assistant_workspace", kSavesWorkspaces,
             [&](Call& call) { return set_primary_assistant(workspaces, state, call); });
  router.add("reset_assistant_workspace",
             [&](Call& call) { return reset_assistant(workspaces, routing, call); });
  router.add("reset_workspace_persona_files",
             [&](Call& call) { return reset_persona(workspaces, routing, call); });
  router.add("reorder_opened_workspaces", kSavesWorkspaces,
             [&](Call& call) { return reorder_opened(workspaces, state, call); });
}

}  // namespace brask
