#include "memory/memory_commands.h"

#include "base/json/path_text.h"
#include "base/json/record_code.h"
#include "base/or_say.h"
#include "base/text/without_slashes.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace {

struct MemoryListOptions {
  std::optional<MemoryScope> scope;
  std::optional<bool> include_superseded;

  static void fields(auto& f, auto& it) {
    f("scope", it.scope);
    f("includeSuperseded", it.include_superseded);
  }
};

struct MemoryEntryIdRequest {
  std::string id;
  static void fields(auto& f, auto& it) { f("id", it.id, required); }
};

// Both are required, so a request without a patch fails before the engine is asked.
struct MemoryUpdateEntryRequest {
  std::string id;
  MemoryEntryPatch patch;
  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("patch", it.patch, required);
  }
};

struct MemoryConsolidateRequest {
  MemoryScope scope{};
  static void fields(auto& f, auto& it) { f("scope", it.scope, required); }
};

struct MemoryRollbackRequest {
  std::string commit_id;
  static void fields(auto& f, auto& it) { f("commitId", it.commit_id, required); }
};

// A relative path would depend on the directory that the process happens to run in.
std::filesystem::path absolute(const std::string& path) {
  if (!path.starts_with('/')) throw Failure("Assistant root must be an absolute path");
  return path;
}

// The memories that a request is about: those of a workspace, an assistant, a session.
MemoryEngine::Place place_of(const Call& call, const WorkspaceStore& workspaces) {
  const Json& params = call.params();
  const auto text = [&](std::string_view name) { return trimmed_text(params[name]); };
  const auto refuse_remote = [](bool remote) {
    if (remote) throw Failure("Remote workspace memory is not a local memory root");
  };
  // Any one of these names is enough to refuse the request, whatever else it says.
  for (const char* name :
       {"remoteConnectionId", "remote_connection_id", "remoteSshHost", "remote_ssh_host"}) {
    refuse_remote(text(name).has_value());
  }
  const auto id = text("workspaceId");
  auto path = path_text(params["workspacePath"]);
  // The path is compared with a root_path further down, where "/work/app/" and "/work/app" would
  // count as two folders.
  if (path) path = std::string(directory_without_slashes(*path));
  // Comes before the lookup, so that the id of a remote workspace gets this answer and not
  // "Workspace not found".
  refuse_remote(is_remote_workspace(id));
  const auto by_id = id ? workspaces.find_workspace_any(*id) : std::nullopt;
  // With an error code, a path that can't be examined counts as no directory instead of throwing.
  // An unknown id is accepted only together with a path to an existing directory.
  std::error_code error;
  if (id && !by_id && !(path && std::filesystem::is_directory(*path, error))) {
    throw Failure("Workspace not found: '" + *id + "'");
  }
  // Used for the next check only. A path other than the root of the workspace with this id is
  // looked up by itself.
  const auto workspace = path && (!by_id || by_id->root_path != *path)
                             ? workspaces.find_workspace_by_path(*path)
                             : by_id;
  refuse_remote(workspace && workspace->has_remote_identity());

  std::optional<WorkspaceInfoDto> assistant;
  // An assistant named in the request goes before one that the workspace's id stands for. An
  // unknown name fails, even when the request also has an assistantRoot.
  if (const auto name = text("assistantId") ? text("assistantId") : text("assistant_id")) {
    assistant = workspaces.find_assistant_workspace(*name);
    if (!assistant) throw Failure("Unknown assistant workspace: " + *name);
  } else if (by_id && by_id->is_assistant()) {
    assistant = by_id;
  }
  MemoryEngine::Place place{.session_id = text("sessionId").value_or("")};
  if (assistant) {
    // Fails here rather than going on to assistantRoot, which counts only when no assistant was
    // found.
    if (!assistant->is_available) throw Failure("Assistant workspace is unavailable");
    place.assistant = absolute(assistant->root_path);
  } else if (const auto root = text("assistantRoot")) {
    place.assistant = absolute(*root);
  }
  // All working trees of a project have the same memories.
  if (by_id && !(path && by_id->is_assistant())) {
    // A known id outweighs the path, unless it is an assistant's and there is a path as well.
    place.workspace = project_of_workspace(workspaces, by_id->id).value().root;
  } else if (path) {
    // With an assistant's id and the path /work/app, the assistant keeps its own root and the
    // project of /work/app becomes the workspace.
    place.workspace = project_of(workspaces, *path).root;
  }
  // Compares the paths as text, after "." and ".." are resolved: /a/./b is the same as /a/b, but
  // links aren't followed.
  const bool same = place.workspace && place.assistant &&
                    place.workspace->lexically_normal() == place.assistant->lexically_normal();
  // What the request says outweighs the comparison: with false, both places stay even if they are
  // the same folder.
  if (params["isAssistantWorkspace"].boolean().value_or(same)) {
    // A folder that is the assistant's own counts as assistant only, so the workspace is cleared.
    // If no assistant is known yet, the workspace takes its place first.
    if (!place.assistant) place.assistant = place.workspace;
    place.workspace.reset();
  }
  return place;
}

// What the application has already, or what it wraps it in.
CloudEmbeddingConfigWrite read_embedding_config(const Call& call) {
  const Json* wrapped = call.params().find("config");
  return or_say("Invalid cloud embedding config parameters", [&] {
    return from_json<CloudEmbeddingConfigWrite>(wrapped ? *wrapped : call.params());
  });
}

}  // namespace

constexpr Taking kSavesMemory = saves("memory", {"id"});

// The handlers keep references to the engine and the workspaces, so both have to outlive the
// router's use of them.
void add_memory_commands(Router& router, MemoryEngine& engine, const WorkspaceStore& workspaces) {
  // Finds the place anew for each call, so that changes to the workspaces count at once. Throws
  // Failure when the request names no usable place.
  const auto memory = [&engine, &workspaces](const Call& call) {
    return engine.whole(engine.roots_for(place_of(call, workspaces)));
  };
  const auto tell = [](const Call& call, std::string_view action, const MemoryEntry& entry) {
    call.events().emit("memory://updated",
                       {{"action", action}, {"id", entry.id}, {"scope", to_word(entry.scope)}});
  };

  router.add("memory_workbench_list", [=](Call& call) {
    MemoryListOptions options;
    try {
      options = call.read<MemoryListOptions>();
    } catch (const Failure&) {
      // A list of everything is more use than none.
      options = {};
    }
    return to_json(memory(call).list(options.scope, options.include_superseded.value_or(false)));
  });
  router.add("memory_workbench_search", [=](Call& call) {
    const auto request = call.read<MemorySearchRequest>();
    return to_json(memory(call).search(request));
  });
  router.add("memory_workbench_remember", [=](Call& call) {
    const auto request = call.read<MemoryRememberRequest>();
    const MemoryEntry entry = memory(call).remember(request);
    tell(call, "remembered", entry);
    return to_json(entry);
  });
  router.add("memory_workbench_get_entry", [=](Call& call) {
    const auto request = call.read<MemoryEntryIdRequest>();
    // Lists every scope and superseded entries too, so that an old entry can still be opened by
    // its id. An unknown id gives an empty Json, not a failure.
    const auto all = memory(call).list(std::nullopt, true).entries;
    const auto found = std::ranges::find(all, request.id, &MemoryEntry::id);
    return found == all.end() ? Json() : to_json(*found);
  });
  router.add("memory_workbench_update_entry", kSavesMemory, [=](Call& call) {
    const auto request = call.read<MemoryUpdateEntryRequest>();
    const MemoryEntry entry = memory(call).update(request.id, request.patch);
    tell(call, "updated", entry);
    return to_json(entry);
  });
  router.add("memory_workbench_forget_entry", kSavesMemory, [=](Call& call) {
    const auto request = call.read<MemoryEntryIdRequest>();
    const bool forgotten = memory(call).forget(request.id);
    // When nothing was forgotten, the answer is false and listeners hear nothing.
    if (forgotten) {
      call.events().emit("memory://updated", {{"action", "forgotten"}, {"id", request.id}});
    }
    return Json(forgotten);
  });
  router.add("memory_workbench_reindex", [=](Call& call) {
    return Json{{"indexedCount", memory(call).reindex()}};
  });

  router.add("memory_workbench_consolidate", [=](Call& call) {
    const auto request = call.read<MemoryConsolidateRequest>();
    const auto done = memory(call).consolidate(request.scope);
    // Sent even when nothing has changed; `changed` tells listeners the difference.
    call.events().emit("memory://updated", {{"action", "consolidated"},
                                            {"scope", to_word(request.scope)},
                                            {"changed", done.changed},
                                            {"summary", done.summary}});
    return Json{{"changed", done.changed}, {"summary", done.summary}};
  });
  router.add("memory_workbench_consolidation_diff", [=](Call& call) {
    const auto commit = call.params()["commitId"].text();
    const auto diff = memory(call).consolidation_diff(commit ? std::optional<std::string>(*commit)
                                                             : std::nullopt);
    return to_json(diff);
  });
  router.add("memory_workbench_rollback_consolidation", [=](Call& call) {
    const auto request = call.read<MemoryRollbackRequest>();
    const auto result = memory(call).roll_back_consolidation(request.commit_id);
    // Tells what the engine gives back as rolled back, not what the request asked for.
    call.events().emit("memory://updated", {{"action", "rolled_back"},
                                            {"commitId", result.commit_id},
                                            {"restoredFiles", result.restored_files}});
    return to_json(result);
  });
  // Takes no place from the request: it concerns the engine as a whole. It emits no event.
  router.add("reset_memory", [&engine](Call&) {
    engine.forget_all();
    return Json{{"success", true}};
  });
  router.add("memory_cloud_embedding_get_config",
             [&engine](Call&) { return to_json(engine.embeddings.view()); });
  router.add("memory_cloud_embedding_set_config", saves("embeddings"), [=, &engine](Call& call) {
    // Found before the configuration is changed, so that a request with a bad place fails without
    // having saved anything.
    const auto here = memory(call);
    const auto view = engine.embeddings.change(read_embedding_config(call));
    if (view.enabled) {  // a service on this machine needs no key
      // The callback has its own copy of the events, so it doesn't depend on the call still being
      // there when the entries have caught up.
      here.catch_up([events = call.events()] {
        events.emit("memory://updated", {{"action", "embedding_backfill_completed"}});
      });
    }
    call.events().emit("memory://updated", {{"action", "embedding_config_updated"}});
    return to_json(view);
  });
  router.add("memory_cloud_embedding_test", [&engine](Call& call) {
    return engine.embeddings.test(call.read<CloudEmbeddingTestRequest>());
  });
}

}  // namespace brask
