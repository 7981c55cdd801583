/*
 * Keeps git's working trees and a registry of the ones made for sessions in step. Reading joins
 * the two: known() matches git's list with the registry by path, and one() adds a close look at a
 * single tree. Changes run git first and write the registry after it succeeded, so a failed git
 * command leaves the record as it was. A lock of making_ is taken before that of the repository,
 * and bind() lets go of the latter before it hands over to create().
 */
#include "changes/worktrees/managed_worktrees.h"

#include <algorithm>
#include <chrono>
#include <set>

#include "base/async/parallel.h"
#include "base/containers/add_once.h"
#include "base/crypto/random.h"
#include "base/files/drive_answers.h"
#include "base/git/apart_tree.h"
#include "base/git/worktree_list.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "base/text/joined_briefly.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "changes/git/in_the_way.h"
#include "changes/git/panel_git.h"
#include "changes/git/trust.h"
#include "changes/git/unsaved_work.h"
#include "changes/worktrees/add_worktree.h"
#include "changes/worktrees/branch_words.h"
#include "changes/worktrees/project_git.h"
#include "settings/workspace_keys.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

std::string missing_id(const std::string& id) { return "Worktree not found: " + id; }

// Appends the sessions, so it is meant for a summary that has none yet; the count is taken after
// the loop for that reason.
void add_entry(WorktreeSummary& summary, const RegisteredWorktree& entry) {
  summary.workspace_id = entry.project_workspace_id;
  summary.worktree_id = entry.worktree_id;
  summary.lifecycle = entry.lifecycle;
  for (const std::string& session : entry.session_ids) {
    summary.sessions.push_back({.workspace_id = entry.project_workspace_id, .session_id = session});
  }
  summary.associated_session_count = summary.sessions.size();
}

// Asks git about one tree and may take long. One that is missing, or the main one without a head,
// keeps the values it came with.
void look_at(WorktreeSummary& summary) {
  // A bare repository has no commit of its own, and no files.
  if (summary.missing || (summary.is_main && summary.head.empty())) return;
  // Commits made on a branch stay reachable through it, so only a detached HEAD is asked about.
  summary.has_unpublished_commits = !summary.branch && has_loose_commits(summary.path);
  // One of ours may go by itself, so all that would be lost with it counts.
  const bool is_ours = summary.lifecycle != WorktreeLifecycle::external && !summary.is_main;
  // Loose commits alone make it dirty; the files are then not read at all.
  summary.dirty = summary.has_unpublished_commits ||
                  (is_ours ? has_unsaved_work(summary.path) : has_changes(summary.path));
}

// One that is gone by now, or on a disk that doesn't answer, hides none of the others.
void try_to_look_at(WorktreeSummary& summary) {
  constexpr std::chrono::seconds kPatience(10);
  // The look works on a copy, so one that is given up halfway leaves no half-filled summary. The
  // copy is taken before dirty is set below, so a bare repository comes back with its own value
  // and not with the cautious one.
  WorktreeSummary looked = summary;
  // Holds until a look has come to its end: a tree nobody could look at counts as one with
  // something to lose.
  summary.dirty = true;
  attempt("worktrees", "It is unknown what would be lost with " + summary.path, [&] {
    if (!drive_answers(summary.path)) return;
    if (within(kPatience, [&] { look_at(looked); })) summary = std::move(looked);
  });
}

// No turn of the sessions begins until the result is dropped. Throws when one runs.
std::vector<std::unique_ptr<SessionHold::Held>> hold_all(const std::vector<std::string>& sessions,
                                                         SessionHold* hold) {
  // When one session is busy the throw destroys this vector, which gives back the holds taken so
  // far. Without a `hold` nothing is checked and the result is empty.
  std::vector<std::unique_ptr<SessionHold::Held>> held;
  if (!hold) return held;
  for (const std::string& session : sessions) {
    held.push_back(hold->try_hold(session));
    if (held.back()) continue;
    throw worktree_failure(
        "worktree_in_use",
        fill_in("Session '{}' is at work in the worktree; stop it or wait for its end", session));
  }
  return held;
}

// The user is there to be asked. Without his yes the tree would lack what the project's hook makes:
// many fetch packages or copy settings.
void require_yes(const std::string& root) {
  if (const std::string question = question_about_hooks(root, {"post-checkout"});
      !question.empty()) {
    // The bare question is thrown on purpose: failed_to_make() recognises it and turns it into
    // "repository_untrusted".
    throw Failure(question);
  }
}

// Gives the failure instead of throwing it, so callers write `throw failed_to_make(...)`. A text
// that is a question becomes advice about trust; any other reason is put behind `failed`, as
// "git_failed".
Failure failed_to_make(const char* failed, const std::exception& failure) {
  const std::string reason = failure.what();
  if (!is_question(reason)) return worktree_failure("git_failed", failed + reason);
  return worktree_failure("repository_untrusted",
                          "The project has hooks or settings of its own that would start programs "
                          "in the working tree. Trust it in the Git panel, and try again");
}

// Comes from the record alone; git isn't asked.
SessionExecutionTarget target_of(const RegisteredWorktree& entry) {
  return {.kind = SessionExecutionTargetKind::managed_worktree,
          .worktree_id = entry.worktree_id,
          .root_path = entry.path,
          .base_ref = entry.base_ref,
          .base_commit = entry.base_commit,
          .branch = entry.branch,
          .lifecycle = entry.lifecycle};
}

}  // namespace

std::vector<WorktreeSummary> ManagedWorktrees::list(const std::string& root) const {
  constexpr std::size_t kMostAtOnce = 8;  // git reads whole working trees
  auto summaries = known(root);
  // Each look writes to its own summary only, so they need no lock among themselves, and the order
  // of the list stays.
  each_in_parallel(kMostAtOnce, summaries, try_to_look_at);
  return summaries;
}

std::map<std::string, std::optional<std::string>> ManagedWorktrees::projects() const {
  const auto registry = registry_.get();
  std::map<std::string, std::optional<std::string>> projects;
  for (const auto& entry : registry->entries) {
    // The first entry of a project decides: later ones don't replace its id, even if it has none.
    projects.try_emplace(entry.project_workspace_path, entry.project_workspace_id);
  }
  return projects;
}

Json ManagedWorktrees::status(const std::string& path) const {
  const std::string directory = canonical_workspace_root_norm(path);
  Json status = {{"workspacePath", directory}, {"isGitRepository", false}, {"isIsolated", false}};
  std::string root;
  try {
    root = project_root(path);
  } catch (const Failure&) {
    return status;  // what it says is that this is no repository
  }
  status.set("isGitRepository", true);
  // A branch is named if there is one, otherwise the short hash of HEAD. When HEAD can't be
  // resolved either, the answer has neither field.
  if (const auto branch = repository_around(path).branch()) {
    status.set("currentBranch", *branch);
  } else if (const Output head = project_git(path, {"rev-parse", "--short", "HEAD"});
             head.status.success()) {
    status.set("detachedHead", trim(head.text));
  }
  const auto registry = registry_.get();
  // Compares whole paths, so a directory below one of our trees doesn't count as isolated.
  const auto entry = std::ranges::find(registry->entries, directory, &RegisteredWorktree::path);
  if (entry != registry->entries.end()) {
    status.set("isIsolated", true);
    // From here on the project's own path counts: one() finds the tree by it, and it is what
    // "repositoryRoot" reports.
    root = entry->project_workspace_path;
    status.set("managedWorktree",
               to_json(one(root, entry->worktree_id, missing_id(entry->worktree_id))));
  }
  status.set("repositoryRoot", root);
  return status;
}

CreatedWorktree ManagedWorktrees::create(const std::string& root, const NewWorktree& wish,
                                         const std::optional<std::string>& session) {
  // "wt-" and the first eight characters of a new id, such as wt-1a2b3c4d. It also names the
  // directory, and the branch when the slug has no usable words.
  const std::string id = "wt-" + new_hex_id().substr(0, 8);
  // Two calls with the same request id go one after the other, so the second finds the receipt of
  // the first. Without a request id the key is the new id, and nobody is waited for.
  const auto once = making_.lock("for request " + wish.request_id.value_or(id));
  if (wish.request_id) {
    const auto turn = lock_repository(root);  // nobody removes it meanwhile
    const auto registry = registry_.get();
    const auto receipt = registry->request_receipts.find(*wish.request_id);
    const auto* entry =
        receipt == registry->request_receipts.end() ? nullptr : registry->find(receipt->second);
    // A receipt whose worktree was forgotten, or belongs to another project, doesn't count. A new
    // worktree is made then, and the receipt is overwritten with its id below.
    if (entry && entry->project_workspace_path == root) {
      // The repeated request may come for another session, which joins the worktree; the same
      // session isn't added twice.
      change(entry->worktree_id, [&](auto& it) {
        if (session) add_once(it.session_ids, *session);
      });
      return {one(root, entry->worktree_id, missing_id(entry->worktree_id)), target_of(*entry)};
    }
  }

  const std::string base = wish.base_ref.value_or("HEAD");
  // "^{commit}" follows an annotated tag to its commit and refuses what isn't one, such as a
  // file's blob. "--end-of-options" keeps a ref that begins with a dash from being read as an
  // option.
  const Output commit = project_git(root, {"rev-parse", "--verify", "--end-of-options",
                                           PanelGit(root).branch_first(base) + "^{commit}"});
  if (!commit.status.success()) {
    throw worktree_failure(
        base == "HEAD" ? "unborn_repo" : "invalid_base_ref",
        fill_in("Cannot resolve base ref '{}': {}", base, git_complaint(commit)));
  }
  // The ref is kept as it was asked for and the commit as a hash, because the ref may move on;
  // follow_base() compares HEAD with that hash later.
  RegisteredWorktree entry = {
      .worktree_id = id,
      .project_workspace_id = wish.project_workspace_id,
      .project_workspace_path = root,
      .base_ref = wish.base_ref,
      .base_commit = std::string(trim(commit.text)),
      .created_at_ms = static_cast<std::uint64_t>(unix_milliseconds()),
  };
  if (session) entry.session_ids = {*session};
  try {
    // The directory is made before its path is normalised. The path has to be stored in this form,
    // since known() and status() look entries up by comparing it with normalised paths.
    fs::create_directories(checkouts_);
    entry.path = canonical_workspace_root_norm(checkouts_) + "/" + entry.worktree_id;
  } catch (const fs::filesystem_error& error) {
    throw worktree_failure("io_failed", std::string("Failed to prepare worktrees directory: ") +
                                            error.code().message());
  }
  // Without a slug no branch is asked for. A slug that yields no words falls back on the id, as in
  // brask/wt-1a2b3c4d.
  if (wish.task_slug) {
    constexpr std::size_t kMostCharacters = 40;
    const std::string slug = branch_words(*wish.task_slug, kMostCharacters);
    entry.branch = "brask/" + (slug.empty() ? id : slug);
  }
  try {
    require_yes(root);
    // What comes back is recorded as the branch, not the name that was asked for.
    entry.branch = add_worktree(root, entry.path, entry.base_commit, entry.branch);
  } catch (const std::exception& failure) {
    throw failed_to_make("git worktree add failed: ", failure);
  }

  // What is made is also written down.
  const CancelShield shield;
  // Entry and receipt go into the registry in one change, so there is no moment at which the
  // receipt names a worktree that isn't written down.
  registry_.change([&](WorktreeRegistry& registry) {
    registry.entries.push_back(entry);
    if (wish.request_id) registry.request_receipts[*wish.request_id] = id;
  });
  return {one(root, id, fill_in("Created worktree '{}' not found in git list", id)),
          target_of(entry), true};
}

// The lock spans the check and the checkout, so nobody else who takes it can make the same branch
// in between. Only registered worktrees are accepted.
WorktreeSummary ManagedWorktrees::create_branch(const std::string& root, const std::string& id,
                                                const std::string& branch) {
  const auto turn = lock_repository(root);
  const RegisteredWorktree entry = registered(root, id);
  if (branch_exists(root, branch)) {
    throw worktree_failure("branch_exists", "Branch already exists: " + branch);
  }
  // The new branch starts at the HEAD of this worktree, and uncommitted changes stay in place.
  if (const Output made = project_git(entry.path, {"checkout", "-b", branch, "--"}, kChanges);
      !made.status.success()) {
    throw worktree_failure(
        "git_failed", fill_in("Failed to create branch '{}': {}", branch, git_complaint(made)));
  }
  change(id, [&](auto& entry) { entry.branch = branch; });
  return one(root, id, "Worktree disappeared");
}

WorktreeSummary ManagedWorktrees::promote(const std::string& root, const std::string& id) {
  // Called for its exception: change() does nothing, without a word, when the id is unknown.
  registered(root, id);
  // unbind() removes only trees that are still `managed`, so this one stays without sessions too.
  change(id, [](auto& entry) { entry.lifecycle = WorktreeLifecycle::permanent; });
  return one(root, id, "Worktree not found after promote");
}

// The order matters: sessions are held first, then workers are asked about, then the files are
// checked, and only then does git remove. Checking the files before the hold would let a turn
// write new ones after the check.
void ManagedWorktrees::remove(const std::string& root, const std::string& id, SessionHold* hold) {
  const auto turn = lock_repository(root);
  const auto registry = registry_.get();
  const auto* entry = registry->find(id);
  // Asked only when the registry doesn't know the id, as it may have to list all worktrees.
  const auto other = entry ? std::nullopt : find_other(root, id);
  if (!entry && !other) throw worktree_failure("worktree_not_found", missing_id(id));
  const bool force = !hold;
  // Has to live until the end of the method, so no turn of these sessions begins while the
  // directory is deleted. It is empty when forced.
  const auto held = hold_all(entry ? entry->session_ids : std::vector<std::string>(), hold);
  const std::string path = entry ? entry->path : *other;
  // Comes before the question of force, so it stops a forced removal too.
  if (is_at_work_(path)) {
    throw worktree_failure("worktree_in_use", "A worker is at work in " + path + "; stop it first");
  }
  if (!force && has_unsaved_work(path)) {
    // Lost commits get a code of their own only if the files are unchanged. With both, the message
    // is about the changed files.
    if (has_loose_commits(path) && !has_changes(path)) {
      throw worktree_failure("unpublished_commits",
                             "Detached HEAD contains commits that are not reachable from any ref");
    }
    // Stashes and ignored files are named because the user may see no changes in the tree and
    // wonder what holds it back.
    const auto ignored = ignored_files(path);
    throw worktree_failure(
        "dirty_worktree",
        fill_in("Worktree '{}' has uncommitted changes", id) +
            (count_parked(path) > 0 ? "; some are parked by \"git stash\" there" : "") +
            (ignored.empty() ? "" : "; git ignores " + joined_briefly(ignored)));
  }
  // A result is the reason for a failure; none means that it's gone. The entry is forgotten after
  // that, so a removal that failed can be tried again under the same id.
  if (const auto reason = remove_worktree(root, path, force)) {
    throw worktree_failure("git_failed", "Failed to remove worktree: " + *reason);
  }
  registry_.change([&](WorktreeRegistry& now) { now.forget({id}); });
}

// A directory that is still there is left alone, and the call just gives its summary. Calls for
// the same id go one after the other, so the second finds the directory made.
WorktreeSummary ManagedWorktrees::recreate(const std::string& root, const std::string& id) {
  const auto once = making_.lock("again " + id);
  const RegisteredWorktree entry = registered(root, id);
  if (is_missing(entry.path)) try {
      require_yes(root);
      // Git refuses to add a tree at a path it still has on record, so that record goes first. The
      // lock covers just this step and is given back before add_worktree().
      std::optional turn = lock_repository(root);
      remove_worktree(root, entry.path);  // git still knows it
      turn.reset();
      // If brask/login is still there, it is checked out with all its commits and no new branch is
      // asked for. If it was deleted, it is begun again at base_commit, and what was committed on
      // it isn't in the tree.
      const bool has_branch = entry.branch && branch_exists(root, *entry.branch);
      const auto begun =
          add_worktree(root, entry.path, has_branch ? *entry.branch : entry.base_commit,
                       has_branch ? std::nullopt : entry.branch);
      // Without a result the recorded name stays.
      if (begun) change(id, [&](auto& it) { it.branch = begun; });
    } catch (const std::exception& failure) {
      throw failed_to_make("Failed to recreate worktree: ", failure);
    }
  return one(root, id, "Recreated worktree not listed");
}

Json ManagedWorktrees::prune(const std::string& root) {
  const auto turn = lock_repository(root);
  const Output output = project_git(root, {"worktree", "prune", "--verbose"}, kChanges);
  if (!output.status.success()) {
    throw worktree_failure("git_failed", "git worktree prune failed: " + git_complaint(output));
  }
  forget_apart_trees(root);
  std::set<std::string> gone;
  // Looking and forgetting happen in one change, so no entry comes or goes between them. The ids
  // are gathered first, as forgetting inside the loop would alter the list it walks.
  registry_.change([&](WorktreeRegistry& registry) {
    for (const RegisteredWorktree& entry : registry.entries) {
      if (entry.project_workspace_path == root && is_missing(entry.path)) {
        gone.insert(entry.worktree_id);
      }
    }
    registry.forget(gone);
  });
  return {{"pruned", true},
          {"removedWorktreeIds", JsonArray(gone.begin(), gone.end())},
          {"output", git_complaint(output)}};
}

// An empty result means that the worktree has followed or that there was nothing to follow.
// Everything else is a reason to stay, and then neither files nor record have changed. bind()
// calls it with the repository locked.
std::string ManagedWorktrees::follow_base(RegisteredWorktree& entry, const std::string& base,
                                          SessionHold& hold) {
  const std::string& root = entry.project_workspace_path;
  // Gives an empty string when the revision can't be resolved; "--quiet" leaves the output empty
  // then.
  const auto commit = [&](const std::string& directory, const std::string& revision) {
    const Output found = project_git(directory, {"rev-parse", "--verify", "--quiet",
                                                 "--end-of-options", revision + "^{commit}"});
    return std::string(trim(found.text));
  };
  // Resolved in the project and not in the worktree, so a base of "HEAD" means the project's HEAD.
  const std::string now = commit(root, PanelGit(root).branch_first(base));
  if (now.empty() || is_missing(entry.path) || has_commit(entry.path, "HEAD", now)) return "";
  const auto stays = [&](const std::string& why) {
    return fill_in("The chat still works on {}, and {} is {} by now: {}",
                   commit(entry.path, "HEAD").substr(0, 12), base, now.substr(0, 12), why);
  };
  // With a recorded base of A, a HEAD at B means there are commits, or a checkout, since then.
  // Only a HEAD still at A with unchanged files may be moved.
  if (commit(entry.path, "HEAD") != entry.base_commit || has_changes(entry.path)) {
    return stays("it has changed files there");
  }
  // Lists what differs between HEAD and the new base. Files there that git doesn't know would be
  // overwritten, and has_changes() above need not have told of them.
  const Output coming = project_git(entry.path, {"diff-tree", "-r", "-z", "HEAD", now});
  const auto lost = unknown_in_the_way(entry.path, coming.text);
  if (!lost.empty()) return stays("it would lose " + joined_briefly(lost));
  // Declared outside the `try` so the holds last through the reset and the writing of the record.
  std::vector<std::unique_ptr<SessionHold::Held>> held;
  try {
    held = hold_all(entry.session_ids, &hold);
  } catch (const Failure&) {
    // A busy session is no failure here: bind() still gives the worktree, with this as its notice.
    return stays("it is at work");
  }
  // Keeps a cancellation from falling between the reset and the record, which would leave
  // base_commit behind HEAD and make the tree look changed next time.
  const CancelShield shield;
  // "--keep" moves HEAD, index and files, but refuses if a locally changed file differs between
  // the two commits.
  if (const Output moved =
          project_git(entry.path, {"reset", "--quiet", "--keep", now}, kWritesFiles);
      !moved.status.success()) {
    return stays(git_complaint(moved));
  }
  // `entry` is the caller's copy, from which bind() builds its answer; the registry needs the same
  // change separately.
  entry.base_ref = base;
  entry.base_commit = now;
  change(entry.worktree_id, [&](auto& known) {
    known.base_ref = entry.base_ref;
    known.base_commit = entry.base_commit;
  });
  return "";
}

CreatedWorktree ManagedWorktrees::bind(const std::string& root, const std::string& session,
                                       const NewWorktree& wish, SessionHold& hold) {
  // Two calls for one chat go one after the other, so the second finds the worktree of the first
  // instead of making another.
  const auto once = making_.lock("for chat " + session);
  std::optional turn = lock_repository(root);
  const auto registry = registry_.get();
  // Copied on purpose, since follow_base() and the lines below alter the entry.
  for (RegisteredWorktree entry : registry->entries) {
    if (entry.project_workspace_path != root || !std::ranges::count(entry.session_ids, session)) {
      continue;
    }
    std::string notice = wish.base_ref ? follow_base(entry, *wish.base_ref, hold) : "";
    // Fills in an id that is lacking; one that is there isn't replaced.
    if (!entry.project_workspace_id && wish.project_workspace_id) {
      entry.project_workspace_id = wish.project_workspace_id;
      change(entry.worktree_id,
             [&](auto& known) { known.project_workspace_id = wish.project_workspace_id; });
    }
    // Built from the record without asking git, so head and dirty aren't filled in.
    WorktreeSummary summary{.path = entry.path};
    add_entry(summary, entry);
    return {std::move(summary), target_of(entry), false, std::move(notice)};
  }
  // create() takes this lock itself when the wish has a request id, so it must be free by then.
  // The one for the chat stays held.
  turn.reset();
  return create(root, wish, session);
}

std::optional<std::string> ManagedWorktrees::unbind(const std::string& root,
                                                    const std::string& session, SessionHold* hold) {
  const auto turn = lock_repository(root);
  const auto registry = registry_.get();
  // The session is held only if it has a worktree in this project; otherwise its running turn is
  // no reason to refuse.
  const bool has_any = std::ranges::any_of(registry->entries, [&](const auto& entry) {
    return entry.project_workspace_path == root && std::ranges::count(entry.session_ids, session);
  });
  const auto held = hold_all(has_any ? std::vector{session} : std::vector<std::string>(), hold);
  std::vector<RegisteredWorktree> left;
  registry_.change([&](WorktreeRegistry& registry) {
    for (auto& entry : registry.entries) {
      // std::erase takes the session out and tells whether it was there, so entries without it are
      // skipped.
      if (entry.project_workspace_path != root || !std::erase(entry.session_ids, session)) continue;
      if (entry.session_ids.empty() && entry.lifecycle == WorktreeLifecycle::managed) {
        left.push_back(entry);
      }
    }
  });
  std::optional<std::string> retained;
  for (const auto& entry : left) {
    // A reason from remove_worktree() counts like unsaved work: the tree stays, and so does its
    // entry, now without sessions. If several stay, the last one is given.
    if (has_unsaved_work(entry.path) || remove_worktree(root, entry.path, false)) {
      retained = entry.path;
    } else {
      registry_.change([&](WorktreeRegistry& now) { now.forget({entry.worktree_id}); });
    }
  }
  return retained;
}

void ManagedWorktrees::keep_all_apart() const {
  const auto registry = registry_.get();
  for (const RegisteredWorktree& entry : registry->entries) {
    keep_apart(entry.path, entry.project_workspace_path);
  }
}

std::vector<std::string> ManagedWorktrees::forget(const std::string& session) {
  // Gathered before anything is changed, and as a set, so a project is visited once even if the
  // session is in several of its worktrees. The result also has those where unbind() failed.
  std::set<std::string> projects;
  const auto registry = registry_.get();
  for (const RegisteredWorktree& entry : registry->entries) {
    if (std::ranges::count(entry.session_ids, session)) {
      projects.insert(entry.project_workspace_path);
    }
  }
  for (const std::string& root : projects) {
    attempt("changes", "The working tree of " + session + " stays",
            [&] { unbind(root, session, nullptr); });
  }
  return {projects.begin(), projects.end()};
}

std::vector<WorktreeSummary> ManagedWorktrees::known(const std::string& root) const {
  const auto registry = registry_.get();
  // Drives are asked before git runs, which would otherwise wait on a disk that doesn't answer.
  require_drives({root});
  require_drives(places_of_trees(root, false));
  const Output output = project_git(root, kListWorktrees);
  if (!output.status.success()) throw worktree_failure("git_failed", git_complaint(output));
  std::vector<WorktreeSummary> summaries;
  std::set<std::string> listed;
  for (const GitWorktreeInfo& worktree : read_worktree_list(root, output.text)) {
    WorktreeSummary& summary = summaries.emplace_back();
    summary.project_workspace_path = root;
    // Git itself has looked for all others.
    const bool is_near = !worktree.is_locked || drive_answers(worktree.path);
    // Normalising reads the disk, so a path on one that doesn't answer is taken as git wrote it.
    summary.path = is_near ? canonical_workspace_root_norm(worktree.path) : to_utf8(worktree.path);
    summary.head = worktree.head;
    summary.branch = worktree.branch;
    summary.is_main = worktree.is_main;
    summary.locked = worktree.is_locked;
    summary.missing = worktree.is_prunable || (is_near && is_missing(worktree.path));
    const auto entry =
        std::ranges::find(registry->entries, summary.path, &RegisteredWorktree::path);
    if (entry == registry->entries.end()) {
      // Derived from the path, so the next call gives the same id and find_other() can find the
      // tree by it.
      summary.worktree_id = (summary.is_main ? "main-" : "ext-") + readable_key(summary.path);
    } else {
      add_entry(summary, *entry);
      listed.insert(entry->worktree_id);
    }
  }
  // Entries that git didn't list, for example after a prune outside the application. The base
  // commit stands in for a head that can't be read, and they count as missing without a look at
  // the disk.
  for (const auto& entry : registry->entries) {
    if (entry.project_workspace_path != root || listed.contains(entry.worktree_id)) continue;
    WorktreeSummary& summary = summaries.emplace_back();
    add_entry(summary, entry);
    summary.project_workspace_path = root;
    summary.path = entry.path;
    summary.head = entry.base_commit;
    summary.branch = entry.branch;
    summary.missing = true;
  }
  return summaries;
}

WorktreeSummary ManagedWorktrees::one(const std::string& root, const std::string& id,
                                      const std::string& failure) const {
  for (WorktreeSummary& summary : known(root)) {
    if (summary.worktree_id != id) continue;
    // Unlike in list(), there is no time limit here, and a failure reaches the caller.
    look_at(summary);
    return std::move(summary);
  }
  throw worktree_failure("worktree_not_found", failure);
}

std::optional<std::string> ManagedWorktrees::find_other(const std::string& root,
                                                        const std::string& id) const {
  // Whatever exists on disk under this text is taken as a path; only otherwise is it compared with
  // the ids of the list.
  if (!is_missing(id)) return canonical_workspace_root_norm(id);
  for (const WorktreeSummary& summary : known(root)) {
    if (summary.worktree_id == id && !summary.is_main) return summary.path;
  }
  return std::nullopt;
}

RegisteredWorktree ManagedWorktrees::registered(const std::string& root,
                                                const std::string& id) const {
  const auto registry = registry_.get();
  // Gives a copy, so callers may go on using it while the registry changes.
  if (const auto* entry = registry->find(id)) return *entry;
  if (const auto path = find_other(root, id)) {
    throw worktree_failure("worktree_not_found",
                           "This working tree was made for no chat: " + *path);
  }
  throw worktree_failure("worktree_not_found", missing_id(id));
}

}  // namespace brask
