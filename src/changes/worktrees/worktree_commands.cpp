/*
 * Answers requests about git worktrees by handing them to ManagedWorktrees and shaping what comes
 * back as JSON. For most commands the path in the request is first routed and raised to the
 * project's root, so that their handlers see only that root. An event goes out only after a change
 * has gone through, so a failure that is thrown on the way is announced to nobody. The session
 * store is read to show who works in a tree, and written when a session is bound to one or let go.
 */
#include "changes/worktrees/worktree_commands.h"

#include "base/json/only_filled.h"
#include "base/json/path_text.h"
#include "base/log/log.h"
#include "base/text/filled.h"
#include "changes/worktrees/left_work.h"
#include "changes/worktrees/project_git.h"
#include "sessions/records/session_id.h"

namespace brask {

namespace {

// The failure speaks of the first name alone, so each list starts with the spelling that callers
// are to use: {"worktreeId", "worktree_id"} gives "Missing 'worktreeId' parameter". The list must
// not be empty.
std::string needed(const std::optional<std::string>& text, MemberNames names,
                   const char* code = "invalid_path") {
  if (text) return *text;
  throw worktree_failure(code, "Missing '" + std::string(*names.begin()) + "' parameter");
}
std::string needed_text(const Call& call, MemberNames names, const char* code = "invalid_path") {
  return needed(filled_deciding_text(call.params(), names), names, code);
}
std::string needed_path(const Call& call, MemberNames names) {
  return needed(deciding_path(call.params(), names), names);
}

std::string worktree_id(const Call& call) {
  return needed_text(call, {"worktreeId", "worktree_id"}, "worktree_not_found");
}

// Unlike the id of a worktree this one may be absent, and the request goes on without it.
std::optional<std::string> project_id(const Call& call) {
  return filled_deciding_text(call.params(), {"projectWorkspaceId", "project_workspace_id"});
}

// Demands nothing: what the request lacks stays empty. Designated initializers have to keep the
// order in which NewWorktree declares its fields.
NewWorktree wish_of(const Call& call) {
  const Json& params = call.params();
  return {.project_workspace_id = project_id(call),
          .request_id = filled_deciding_text(params, {"requestId", "request_id"}),
          .base_ref = filled_deciding_text(params, {"baseRef", "base_ref"}),
          .task_slug = filled_deciding_text(params, {"taskSlug", "task_slug"})};
}

// A request that is sent again may get the tree it got before. Then `created` is false, and nobody
// is told of a change.
Json create(const Call& call, const std::string& root, ManagedWorktrees& worktrees) {
  const CreatedWorktree created = worktrees.create(root, wish_of(call));
  if (created.created) announce_worktrees(call.events(), root);
  return {{"worktree", to_json(created.worktree)},
          {"executionTarget", to_json(created.execution_target)},
          {"created", created.created}};
}

Json remove(const Call& call, const std::string& root, ManagedWorktrees& worktrees,
            SessionHold& hold) {
  const std::string id = worktree_id(call);
  // `boolean()` gives an optional, so a request without `force` compares unequal to true and the
  // hold goes along. Only `force: true` passes none.
  worktrees.remove(root, id, call.params()["force"].boolean() == true ? nullptr : &hold);
  announce_worktrees(call.events(), root);
  return {{"worktreeId", id}, {"removed", true}};
}

// The session works there from its next turn on. One that nobody has stored is told by whoever
// speaks with it. Gives what to tell the user of the work that it leaves behind.
std::string move_session(SessionStore& sessions, const std::string& id, const std::string& root,
                         const SessionExecutionTarget& target) {
  // The tree is already bound or let go at this point, so an id that can't be stored must not turn
  // the whole request into a failure.
  try {
    validate_session_id(id);
  } catch (const Failure&) {
    return "";  // no session of that id is ever stored
  }
  // Read before the change, since the old target tells further down where the session has worked
  // until now.
  const auto known = sessions.find_metadata(id);
  if (!known) return "";
  sessions.change_session(id, {}, [&](SessionMetadata& session) {
    session.execution_target = to_json(target);
    return true;
  });
  // A session without a stored target has worked in the project itself, so `root` stands in. Going
  // from /p to /w/1 asks what is left in /p; binding it to /w/1 once more finds both paths equal
  // and tells nothing.
  const Json before = known->execution_target.value_or(Json());
  const std::string left(before["rootPath"].text().value_or(root));
  return left == target.root_path ? "" : tell_left_work(left, target.root_path);
}

// Serves both ways: `enabled: false` takes the session back to the project, while true or no value
// at all gives it a worktree.
Json bind_session(const Call& call, const std::string& root, ManagedWorktrees& worktrees,
                  SessionStore& sessions, SessionHold& hold) {
  const std::string session = needed_text(call, {"sessionId", "session_id"});
  const auto project = project_id(call);
  // Describes the project itself, which is the answer when the session is let go. `created` is
  // true so that letting go is announced too; a bind replaces all of it.
  CreatedWorktree place{{.workspace_id = project, .path = root}, {.root_path = root}, true};
  std::optional<std::string> retained;
  if (call.params()["enabled"].boolean().value_or(true)) {
    place = worktrees.bind(root, session, wish_of(call), hold);
  } else {
    // Has a value only if the tree stays on disk, and then names its path.
    retained = worktrees.unbind(root, session, &hold);
  }
  if (place.created) announce_worktrees(call.events(), root);
  // Comes after the bind or unbind, as either may throw: a refused request leaves the stored
  // target as it was.
  const std::string left = move_session(sessions, session, root, place.execution_target);
  // Members without a value are left out altogether, so clients test for their presence. A notice
  // from the bind itself goes before the one about work left behind.
  return only_filled({{"sessionId", session},
                      {"projectWorkspacePath", root},
                      {"workspacePath", place.worktree.path},
                      {"executionTarget", to_json(place.execution_target)},
                      {"projectWorkspaceId", project},
                      {"workspaceId", place.worktree.workspace_id},
                      {"retainedWorktreePath", retained},
                      {"notice", filled(place.notice.empty() ? left : place.notice)}});
}

// Adds to the running count without resetting it, so a summary must pass through here only once.
void look_up_sessions(WorktreeSummary& worktree, SessionStore& store) {
  for (WorktreeSession& it : worktree.sessions) {
    std::optional<SessionMetadata> session;
    try {
      session = store.find_metadata(it.session_id);
    } catch (const Failure& failure) {  // the working trees are listed all the same
      log_debug("worktrees", [&] { return failure.what(); });
    }
    // A chat that isn't stored here keeps the name that the summary came with.
    if (!session) continue;
    it.name = session->session_name;
    it.archived = session->status == SessionStatus::archived;
    if (!session->last_turn || session->last_turn->status != TurnStatus::inprogress) continue;
    it.status = "running";
    ++worktree.running_session_count;
  }
}

Json with_sessions(std::vector<WorktreeSummary> worktrees, SessionStore& store) {
  for (WorktreeSummary& it : worktrees) look_up_sessions(it, store);
  return to_json(worktrees);
}

}  // namespace

void announce_worktrees(const EventBus& events, const std::string& root) {
  events.emit("worktree://changed", {{"projectWorkspacePath", root}});
}

void add_worktree_commands(Router& router, ManagedWorktrees& worktrees, SessionStore& sessions,
                           const FileRouting& routing, SessionHold& hold) {
  // Those that are about one project get the top of its working tree.
  const auto add = [&](const char* name, auto answer, const Taking& taking = {}) {
    // `name` is kept as a bare pointer and read at each call, so it has to be a literal or live as
    // long as the router.
    router.add(name, taking, [&worktrees, &routing, name, answer](Call& call) -> Json {
      const std::string path = needed_path(
          call, {"projectWorkspacePath", "project_workspace_path", "repositoryPath", "path"});
      return answer(call, project_root(routing.local_path(name, {{"path", path}})), worktrees);
    });
  };
  // These change one worktree and show what has become of it.
  const auto add_change = [&](const char* name, auto change) {
    add(name,
        [&sessions, change](const Call& call, const std::string& root,
                            ManagedWorktrees& all) -> Json {
          // Should the change throw, neither the lookup nor the announcement happens.
          WorktreeSummary changed = change(call, root, all);
          look_up_sessions(changed, sessions);
          announce_worktrees(call.events(), root);
          return {{"worktree", to_json(changed)}};
        });
  };
  add("worktree_list", [&sessions](const Call&, const std::string& root, ManagedWorktrees& all) {
    return with_sessions(all.list(root), sessions);
  });
  router.add("worktree_list_projects", [&](Call&) {
    JsonArray projects;
    for (const auto& [path, id] : worktrees.projects()) {
      // The try is inside the loop, so a project that fails is skipped as a whole and the next one
      // still gets its turn.
      try {
        projects.push_back(
            only_filled({{"projectWorkspaceId", id},
                         {"projectWorkspacePath", path},
                         {"worktrees", with_sessions(worktrees.list(path), sessions)}}));
      } catch (const std::exception& failure) {  // it is gone or broken, which hides no other
        log_debug("worktrees", [&] { return failure.what(); });
      }
    }
    return projects;
  });
  // Registered without `add`, because the status is that of the very path given, not of the
  // project's root.
  router.add("worktree_status", [&](Call& call) {
    const std::string path = needed_path(call, {"projectWorkspacePath", "project_workspace_path",
                                                "workspacePath", "workspace_path", "path"});
    return worktrees.status(routing.local_path("worktree_status", {{"path", path}}));
  });
  add("worktree_create", create);
  add_change("worktree_create_branch", [](auto& call, auto& root, auto& all) {
    // Read in a statement of its own: the order in which arguments are evaluated is open, and this
    // way a request that lacks both is told of the worktreeId.
    const std::string id = worktree_id(call);
    return all.create_branch(root, id, needed_text(call, {"branch", "branchName", "branch_name"}));
  });
  add_change("worktree_promote", [](auto& call, auto& root, auto& all) {
    return all.promote(root, worktree_id(call));
  });
  add_change("worktree_recreate", [](auto& call, auto& root, auto& all) {
    return all.recreate(root, worktree_id(call));
  });
  add("worktree_remove", [&hold](const Call& call, const std::string& root, ManagedWorktrees& all) {
    return remove(call, root, all, hold);
  });
  add("worktree_prune", [](const Call& call, const std::string& root, ManagedWorktrees& all) {
    // Announced even if nothing was there to prune.
    Json pruned = all.prune(root);
    announce_worktrees(call.events(), root);
    return pruned;
  });
  add(
      "worktree_bind_session",
      [&sessions, &hold](const Call& call, const std::string& root, ManagedWorktrees& all) {
        return bind_session(call, root, all, sessions, hold);
      },
      kTellsChat);  // a turn that is begun next works there
}

}  // namespace brask
