/*
 * Registers the workspace commands on a Router and turns each call into steps on the
 * WorkspaceStore. Queries take a snapshot of the catalogue, let a DirectoryProbe add whether the
 * directories are available, and answer with JSON. Opening, activating, describing and creating
 * first finish their work in the store and then send an event, so a step that throws leaves no
 * event behind. The handlers keep a reference to the store, which therefore has to outlive the
 * router.
 */
#include "workspaces/catalog/workspace_commands.h"

#include "base/files/drive_answers.h"
#include "base/json/path_text.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "workspaces/catalog/assistant_identity.h"
#include "workspaces/catalog/assistants.h"
#include "workspaces/catalog/availability.h"
#include "workspaces/catalog/opened_workspaces.h"
#include "workspaces/catalog/runtime_layout.h"

namespace brask {

namespace {

Json answer(const WorkspaceInfoDto* record, DirectoryProbe& is_directory) {
  return record ? to_json(with_availability(*record, is_directory)) : Json();
}

// All parts are read from the one catalogue passed in, so the current workspace and the lists fit
// together even if another process saves meanwhile. The count of removed records is fixed at 0, as
// no cleanup removes one.
Json startup_state(const WorkspaceCatalog& catalog) {
  DirectoryProbe probe;
  const auto* primary = catalog.primary_assistant();
  return {{"cleanupRemovedCount", 0},
          {"currentWorkspace", answer(catalog.current(), probe)},
          {"openedWorkspaces", to_json(with_availability(catalog.opened(), probe))},
          {"recentWorkspaces", to_json(with_availability(catalog.recent(), probe))},
          {"assistantWorkspaces", to_json(with_availability(catalog.assistants(), probe))},
          {"primaryAssistantWorkspaceId", primary ? Json(primary->id) : Json()},
          {"legacyRemoteWorkspace", nullptr},
          {"legacyRemoteWorkspaces", JsonArray()}};
}

// The path decides when both parameters are given; the id then isn't looked at. Renames are
// followed before the opening, so that it works on the catalogue as they leave it, and the event
// goes out last.
Json open_workspace(WorkspaceStore& store, Call& call, const FollowProject& follow) {
  const auto path = path_text(call.value("path"));
  const auto id = call.optional_filled_text("workspaceId");
  if (!path && !id) throw Failure("Missing 'path' or 'workspaceId' parameter");
  // Who opens another one waits for this.
  const auto catalog = store.catalog_snapshot();
  // Null for an unknown id, which then skips the question about its directory and is refused by
  // open_workspace_by_id(). The snapshot stays in a variable because this pointer leads into it.
  const auto* const known = id ? catalog->find(*id) : nullptr;
  if (path) {
    require_answers({*path});
  } else if (known && !known->has_remote_identity()) {
    // Only for records without a remote identity; the root of the others isn't asked about here.
    require_answers({known->root_path});
  }
  if (path) {
    follow_renamed_projects(store, *path, follow);
  } else {
    follow_renamed_project(store, *id, follow);
  }
  const auto opened = path ? open_workspace_path(store, *path) : open_workspace_by_id(store, *id);
  // whoever needs a directory makes it, too
  attempt<Failure>("workspaces", "", [&] { prepare_runtime_layout(store.roots(), opened); });
  emit_workspace_identity_changed(call.events(), opened, {"activeWorkspace"});
  return to_json(opened);
}

Json close_workspace(WorkspaceStore& store, Call& call) {
  // Compared with the state afterwards: closing a workspace in the background leaves the active
  // one as it was, so only the "closed" event is sent. If the active one closes and another takes
  // over, that one is announced too; if none is left, there is nothing to announce.
  const auto before = store.get_active();
  const auto closed = close_workspace(store, call.optional_filled_text("workspaceId"));
  // Empty when nothing was closed, as when the same id is closed twice.
  if (closed) {  // in all windows
    call.events().emit("workspace-catalog-changed",
                       {{"workspaceId", *closed}, {"reason", "closed"}});
  }
  const auto after = store.get_active();
  if (after && (!before || before->id != after->id)) {
    emit_workspace_identity_changed(call.events(), *after, {"activeWorkspace"});
  }
  return nullptr;
}

// Directories may be on a disk that isn't there at the moment, so no record ever goes.
Json cleanup_invalid_workspaces(const WorkspaceStore& store) {
  DirectoryProbe is_directory;
  const auto catalog = store.catalog_snapshot();
  for (const auto& [id, record] : catalog->workspaces) {
    if (with_availability(record, is_directory).is_available) continue;
    log_warning("workspaces",
                "Workspace is unavailable; preserving its record: workspace_id=" + id);
  }
  return 0;
}

}  // namespace

constexpr Taking kSavesWorkspaces = saves("workspaces");

// The handlers run long after this function has returned. Those with [&] may use nothing but the
// store, whose referent lives on; language and follow are parameters and have to be captured by
// copy.
void add_workspace_commands(Router& router, WorkspaceStore& store,
                            std::function<std::string()> language, const FollowProject& follow) {
  using Records = std::vector<const WorkspaceInfoDto*>;
  const auto add_list = [&](const char* name, Records (WorkspaceCatalog::*list)() const) {
    router.add(name, [&store, list](Call&) {
      DirectoryProbe is_directory;
      // Needs a name of its own: the list holds pointers to records in this snapshot, and they are
      // read until to_json() is done.
      const auto catalog = store.catalog_snapshot();
      return to_json(with_availability(((*catalog).*list)(), is_directory));
    });
  };
  add_list("get_opened_workspaces", &WorkspaceCatalog::opened);
  add_list("get_recent_workspaces", &WorkspaceCatalog::recent);
  add_list("get_assistant_workspaces", &WorkspaceCatalog::assistants);
  for (const char* name : {"get_active_workspace", "get_current_workspace"}) {
    router.add(name, [&store](Call&) {
      DirectoryProbe is_directory;
      // The temporary snapshot lives until the end of the return statement, long enough for the
      // record to be turned into JSON.
      return answer(store.catalog_snapshot()->current(), is_directory);
    });
  }

  router.add("open_workspace", kSavesWorkspaces,
             [&store, follow](Call& call) { return open_workspace(store, call, follow); });
  router.add("close_workspace", kSavesWorkspaces,
             [&](Call& call) { return close_workspace(store, call); });
  router.add("set_active_workspace", kSavesWorkspaces, [&](Call& call) {
    const auto active = set_active_workspace(store, call.text("workspaceId"));
    emit_workspace_identity_changed(call.events(), active, {"activeWorkspace"});
    return to_json(active);
  });
  router.add("update_workspace_info", kSavesWorkspaces, [&](Call& call) {
    const std::string id = call.filled_text("workspaceId", "workspace_id");
    const auto updated = update_workspace_info(store, id, call.params());
    // The changed fields are worked out from the parameters alone, without a look at the earlier
    // record.
    emit_workspace_identity_changed(call.events(), updated, changed_fields_of(call.params()));
    return to_json(updated);
  });
  router.add("cleanup_invalid_workspaces",
             [&](Call&) { return cleanup_invalid_workspaces(store); });
  router.add("initialize_workspace_startup_state", [&store, language](Call&) {
    // Comes before the snapshot, so that assistants found now are already in the answer. The
    // language is asked for at each call, not once at registration.
    find_assistants(store, language());
    return startup_state(*store.catalog_snapshot());
  });

  router.add("create_assistant_workspace", [&store, language](Call& call) {
    const auto created = create_assistant_workspace(
        store,
        {.name = call.optional_text("name"),
         .description = call.optional_text("description"),
         .system_prompt = call.optional_text("systemPrompt", "system_prompt")},
        language());
    emit_workspace_identity_changed(call.events(), created, {"name", "identity"});
    return to_json(created);
  });
  router.add("delete_assistant_workspace", kSavesWorkspaces, [&](Call& call) {
    // forget() works on the catalogue held by the update, and commit() hands it back to the store.
    // The directory of the assistant isn't touched; its id is noted, so that the next search
    // passes it by.
    CatalogUpdate update = store.begin_catalog_update();
    update.catalog.forget(call.text("workspaceId", "workspace_id"));
    update.commit();
    return nullptr;
  });
}

}  // namespace brask
