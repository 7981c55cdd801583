// ManagedWorktrees: working trees of their own for sessions, made from the repository of a
// project and kept in our data directory.
//
// Failures are texts of worktree_failure(). A `root` is what project_root() gives.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/files/saved_document.h"
#include "changes/rewind/session_hold.h"
#include "changes/worktrees/worktree_records.h"
#include "settings/project_move.h"

namespace brask {

struct NewWorktree {
  std::optional<std::string> project_workspace_id;
  std::optional<std::string> request_id;  // the same one gets the same worktree
  std::optional<std::string> base_ref;    // HEAD otherwise
  std::optional<std::string> task_slug;   // makes a branch of that name; none otherwise
};

struct CreatedWorktree {
  WorktreeSummary worktree;
  SessionExecutionTarget execution_target;
  bool created = false;     // not when an earlier request has made it
  std::string notice = {};  // for the user, when it isn't on the base that was asked for
};

// For any number of tasks.
class ManagedWorktrees {
 public:
  explicit ManagedWorktrees(const std::filesystem::path& directory)
      : checkouts_(directory / "checkouts"), registry_(directory / "registry.json") {}

  // Says whether a worker is in a directory. Before anybody asks.
  void connect_workers(std::function<bool(const std::string& path)> is_at_work) {
    is_at_work_ = std::move(is_at_work);
  }

  // All that git knows of the repository, ours or not, and those of ours that git has forgotten.
  std::vector<WorktreeSummary> list(const std::string& root) const;
  // All projects that have any of ours, with their ids. They may be gone by now.
  std::map<std::string, std::optional<std::string>> projects() const;
  // What a directory is, for the application.
  Json status(const std::string& path) const;

  // For that session, if any.
  CreatedWorktree create(const std::string& root, const NewWorktree& wish,
                         const std::optional<std::string>& session = {});
  WorktreeSummary create_branch(const std::string& root, const std::string& id,
                                const std::string& branch);
  // The worktree stays from now on when its last session has left.
  WorktreeSummary promote(const std::string& root, const std::string& id);
  // Refuses when something would be lost, or while a turn runs there. Without a `hold` the worktree
  // goes all the same, but never from a worker who is there. An id may also be that or the path of
  // a worktree that isn't ours.
  void remove(const std::string& root, const std::string& id, SessionHold* hold);
  // Makes the directory of a worktree again when it is gone.
  WorktreeSummary recreate(const std::string& root, const std::string& id);
  // Forgets the worktrees whose directories are gone. Gives what to tell the application.
  Json prune(const std::string& root);

  // Gives a session the worktree it has in this project, or a new one. Where the base has moved on
  // and the session has changed nothing yet, the worktree follows.
  CreatedWorktree bind(const std::string& root, const std::string& session, const NewWorktree& wish,
                       SessionHold& hold);
  // Takes the session out of its worktree, which goes if nobody else is in it. One that something
  // would be lost with stays, and is given. Refuses while a turn of the session runs; without a
  // `hold` there is none.
  std::optional<std::string> unbind(const std::string& root, const std::string& session,
                                    SessionHold* hold);
  // The same in all projects, for a session that is deleted. Gives the projects. Where git fails
  // the worktree stays.
  std::vector<std::string> forget(const std::string& session);
  // Sets those apart that earlier versions have made.
  void keep_all_apart() const;
  // Brings up to date what is known of a project whose folder was renamed.
  void follow(const ProjectMove& move) { move.follow_in(registry_.path()); }

 private:
  // Writes down what has changed of one, unless it is gone.
  void change(const std::string& id, auto change) {
    registry_.change([&](WorktreeRegistry& registry) {
      for (RegisteredWorktree& it : registry.entries) {
        if (it.worktree_id == id) change(it);
      }
    });
  }
  // Gives what to tell the user if it can't.
  std::string follow_base(RegisteredWorktree& entry, const std::string& base, SessionHold& hold);
  std::vector<WorktreeSummary> known(const std::string& root) const;
  WorktreeSummary one(const std::string& root, const std::string& id,
                      const std::string& failure) const;
  RegisteredWorktree registered(const std::string& root, const std::string& id) const;
  // Where a worktree is that isn't ours; nothing when the id means none, or the main one.
  std::optional<std::string> find_other(const std::string& root, const std::string& id) const;

  const std::filesystem::path checkouts_;
  // Locked for reading and writing only, never while git runs.
  SavedDocument<WorktreeRegistry> registry_;
  KeyedMutex<std::string> making_;  // by what for: who asks twice meanwhile gets the same one
  std::function<bool(const std::string& path)> is_at_work_ = [](const auto&) { return false; };
};

}  // namespace brask
