// Merging what workers have done, and getting rid of it.
#include <algorithm>
#include <filesystem>

#include "base/async/cancel.h"
#include "base/containers/add_once.h"
#include "base/git/files_back.h"
#include "base/git/linked_tree.h"
#include "base/git/tree_lock.h"
#include "base/git/worktree_list.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/joined_briefly.h"
#include "base/text/lines.h"
#include "base/text/utf8.h"
#include "changes/git/conflict_marks.h"
#include "changes/git/merge_preview.h"
#include "changes/git/panel_git.h"
#include "changes/git/unsaved_work.h"
#include "changes/worktrees/add_worktree.h"
#include "changes/worktrees/project_git.h"
#include "changes/worktrees/worker_commits.h"
#include "changes/worktrees/worker_worktrees.h"

namespace brask {

namespace {

namespace fs = std::filesystem;
using Kind = MergeOutcome::Kind;

constexpr const char* kUnverified = "Cannot verify an isolated Git worktree";

std::string resolved(const std::string& path) {
  std::error_code error;
  const fs::path real = fs::canonical(path, error);
  if (error) throw Failure(fill_in("{}: {}: {}", kUnverified, path, error.message()));
  return real;
}

// The branch that the project is on, empty when there is none; or the one on which the worker
// began, as long as that has commits of its own: they would come along.
std::string target_of(const std::string& project, const std::string& branch,
                      const std::string& source) {
  const std::string target = current_ref(project), into = target.empty() ? "HEAD" : target;
  const auto [commit, ref] = start_of(project, branch);
  const bool is_foreign = !commit.empty() && ref != target && has_commit(project, source, commit) &&
                          !has_commit(project, into, commit) && !has_commit(project, into, ref) &&
                          branch_exists(project, branch_name(ref));
  return is_foreign ? ref : target;
}

void require_committed(const std::string& tree) {
  if (!has_uncommitted_files(tree)) return;
  throw Failure("The worker's working tree has changes that aren't committed: " + tree);
}

// The user has removed the tree.
bool is_gone(const WorkerWorktree& noted) {
  return !noted.path.empty() && !fs::exists(fs::symlink_status(noted.path));
}

// What would be merged now. When the user has removed the branch as well as the tree, that is what
// he has `reviewed`. The caller keeps others out of the tree meanwhile.
WorktreeReview look_at(const WorkerWorktree& noted, const std::string& reviewed) {
  const std::string ref = "refs/heads/" + noted.branch;
  std::string source = ref;
  if (!is_gone(noted)) {
    require_committed(noted.path);
    if (current_ref(noted.path) != ref) {
      throw Failure("The worker checkout and branch no longer match");
    }
  } else if (!branch_exists(noted.project, noted.branch)) {
    source = reviewed;
  }
  source = commit_of(noted.project, source);
  const std::string target = target_of(noted.project, noted.branch, source);
  if (target == ref) throw Failure("The worker branch cannot be its own merge target");
  if (target.empty()) throw Failure("The project is on no branch to merge into");
  return {source, target};
}

// Brings commits that only a tree's submodules have to those of the project. Names the submodules
// for which the project has none.
void take_submodules(const fs::path& from, const fs::path& to, const std::string& branch,
                     std::vector<std::string>& left) {
  for (const std::string& path : submodules_of(from)) {
    const fs::path mine = from / path, theirs = to / path;
    std::error_code error;
    if (!fs::exists(mine / ".git", error)) continue;
    const Output loose = try_git(mine, {"rev-list", "--max-count=1", "HEAD", "--not", "--remotes"});
    const bool is_taken = (loose.status.success() && is_blank(loose.text)) ||
                          (fs::exists(theirs / ".git", error) &&
                           try_git(theirs,
                                   {"fetch", "--quiet", "--no-tags", "--no-recurse-submodules",
                                    "--", mine, "HEAD:refs/heads/" + branch},
                                   kChanges)
                               .status.success());
    if (!is_taken) left.push_back(fill_in("commits in {}", to_utf8(path)));
    take_submodules(mine, theirs, branch, left);
  }
}

std::string tell_left(const std::string& worktree, const std::vector<std::string>& left) {
  if (left.empty()) return "";
  return fill_in("No merge takes along what git doesn't keep; it stays in {}: {}", worktree,
                 joined_briefly(left));
}

// What no commit takes along. What was built from files of the worker's can be made again.
std::vector<std::string> left_in(const std::string& tree, const std::string& project,
                                 const std::string& branch) {
  const std::string start = start_of(project, branch).commit;
  const bool has_sources =
      !start.empty() && (start != commit_of(tree, "HEAD") || has_uncommitted_files(tree));
  return uncommittable_files(tree, has_sources);
}

// Brings what only a working tree has to the project, as far as git can. Names the rest.
std::string take_from_tree(const WorkerWorktree& tree, const std::string& branch,
                           bool only_commits = false) {
  require_committed(tree.path);
  auto left = only_commits ? std::vector<std::string>() : left_in(tree.path, tree.project, branch);
  take_submodules(tree.path, tree.project, branch, left);
  return tell_left(tree.path, left);
}

// Has the project's filters make the files that a merge brings, for nobody. When one fails in the
// merge itself, git has already removed the user's file.
Output try_filters(const std::string& project, const MergePreview& merge) {
  constexpr std::size_t kMost = 1000;  // for which a command surely has room
  const std::string names = git(project, {"diff-tree", "-r", "-z", "--name-only", "--no-renames",
                                          "--diff-filter=d", merge.before, merge.after});
  if (names.empty()) return {.status = {.code = 0}};  // without names git would make all files
  GitOptions options = kWritesFiles;                  // as the merge
  for (const std::string_view it : split_records(names)) options.paths.emplace_back(it);
  if (options.paths.size() > kMost) options.paths.clear();
  return try_git(project, {"archive", "--output=/dev/null", merge.after}, options);
}

// Whether a branch has anything that its worker has done, and the project lacks.
bool has_work(const std::string& project, const std::string& branch) {
  return has_unmerged(project, branch, "HEAD") &&
         commit_of(project, "refs/heads/" + branch) != start_of(project, branch).commit;
}

// Whether a tree and its branch were made for a worker, whatever he has checked out there since.
bool is_for_worker(const WorkerWorktree& noted, const WorkerWorktree& tree) {
  return fs::path(tree.path).parent_path().filename() == kWorkerFolder &&
         is_own_branch(noted.branch);
}

void check_branch(const WorkerWorktree& noted, const WorkerWorktree& tree) {
  if (!tree.branch.empty() && noted.branch == tree.branch) return;
  throw Failure("The write worker has no valid branch matching its isolated worktree");
}

// Many agents make a branch of their own. Where that goes on from the one they were given, this
// takes all of it.
void take_home(const WorkerWorktree& noted, WorkerWorktree& tree) {
  if (tree.branch != noted.branch && is_for_worker(noted, tree) &&
      !has_unmerged(tree.path, noted.branch, "HEAD")) {
    git(tree.path, {"switch", "--quiet", "-C", noted.branch}, kChanges);
    tree.branch = noted.branch;
  }
  check_branch(noted, tree);
}

}  // namespace

WorkerWorktree WorkerWorktrees::verify(const WorkerWorktree& noted) {
  if (noted.project.empty() || noted.path.empty()) throw Failure(kUnverified);
  const fs::path tree = resolved(noted.path);
  const auto there = git_directories(tree), here = git_directories(resolved(noted.project));
  if (!there || !here || there->top != tree || here->top == tree || there->is_first() ||
      !there->is_of(here->shared)) {
    throw Failure(kUnverified);
  }
  return {.project = here->top,
          .id = noted.id.empty() ? tree.filename().native() : noted.id,
          .path = tree,
          .branch = branch_name(current_ref(tree))};
}

std::string WorkerWorktrees::take_out_others(const WorkerWorktree& noted, bool was_seen) const {
  std::error_code error;
  const fs::path tree = fs::canonical(noted.path, error);
  if (error || !fs::exists(tree / ".git")) return "";
  bring_files_back(tree);  // else all would count as deleted
  const std::string start = start_of(tree, noted.branch).commit;
  return without_others(noted.session, tree, was_seen || start.empty() ? "HEAD" : start);
}

WorktreeReview WorkerWorktrees::review(const WorkerWorktree& noted) {
  std::optional<WorkerWorktree> tree;
  if (!is_gone(noted)) tree = verify(noted);
  const auto turn = lock_repository(noted.project);
  if (tree) take_home(noted, *tree);
  return look_at(noted, "refs/heads/" + noted.branch);
}

MergeOutcome WorkerWorktrees::merge(const WorkerWorktree& noted,
                                    const std::optional<WorktreeReview>& reviewed,
                                    const MergeWords& words) try {
  const std::string &project = noted.project, &branch = noted.branch;
  if (project.empty()) throw Failure(kUnverified);
  std::optional<WorkerWorktree> tree;
  if (!is_gone(noted)) tree = verify(noted);
  // Hooks of the user's may take minutes, and only other merges wait for that.
  const auto turn = merging_.lock(repository_around(project).own);
  if (tree) check_branch(noted, *tree);
  const LockedFiles alone = lock_for_git(project, true);

  if (repository_around(project).under_way().contains("merge") ||
      !in_conflict(PanelGit(project), {}).empty()) {
    return {Kind::blocked,
            "The project already has a merge or unresolved conflicts; finish it before approving "
            "this branch"};
  }
  if (!reviewed) return {Kind::changed, "No recorded Git review snapshot"};
  std::optional<WorktreeReview> now;
  try {
    now = look_at(noted, reviewed->source_commit);
  } catch (const Failure&) {  // then it isn't what was reviewed, either
  }
  const MergeOutcome changed = {
      Kind::changed,
      "The worker HEAD, branch, or target ref no longer matches the reviewed snapshot"};
  if (now != reviewed) return changed;
  const auto conflict = [&](const std::vector<std::string>& files, const std::string& start) {
    return MergeOutcome{
        Kind::conflict,
        fill_in("Git merge conflict while merging {}; aborted cleanly and returned to "
                "lead assistant for rebase",
                branch),
        {},
        files,
        start};
  };
  const std::string target = current_ref(project);
  if (target != reviewed->target_ref) {
    const std::string start = branch_name(reviewed->target_ref);
    return {Kind::blocked, fill_in("The work began on {}, which has commits that {} lacks; switch "
                                   "the project to {} before approving",
                                   start, target.empty() ? "HEAD" : branch_name(target), start)};
  }
  const std::string question = question_about_hooks(
      project, {"pre-merge-commit", "prepare-commit-msg", "commit-msg", "post-merge"});
  if (!question.empty()) return {Kind::blocked, question};
  std::string source = now->source_commit;
  const Removed removed = came_along(project, branch, source, target);
  const bool is_moved = !removed.tree.empty();
  const MergePreview merge = is_moved
                                 ? move_work(project, source, removed, commit_of(project, target))
                                 : preview_merge(project, "HEAD", source);
  if (!merge.conflicts.empty()) return conflict(merge.conflicts, is_moved ? removed.start : "");
  if (is_moved) source = merge.after;
  if (const auto files = files_in_the_way(project, merge); !files.empty()) {
    return {Kind::blocked, fill_in("The merge would write over files of the project that aren't "
                                   "committed; commit them or move them away before approving: {}",
                                   joined(files, ", "))};
  }

  const ItsPrograms programs = programs_unasked(project);
  if (programs == ItsPrograms::filters) {
    const Output tried = try_filters(project, merge);
    if (!tried.status.success()) {
      return {Kind::blocked, reason_unasked(project, git_failure("archive", tried))};
    }
  }

  // From here on it has to come to an end.
  const CancelShield shield;
  const std::string work = sign_off(project, source, target, words.note, programs);
  const std::string message =
      filled(words.note).value_or(fill_in("Merge branch '{}'\n\n{}", branch, words.title));
  // Git itself begins no merge while something is staged, whatever that is. So the commit is made
  // beside the checkout then. Else hooks see the files that come.
  const bool is_beside = merge.after != source && !has_commit(project, work, target) &&
                         !has_commit(project, target, work) &&
                         !try_git(project, {"diff", "--cached", "--quiet"}).status.success();
  const std::string merged =
      is_beside
          ? make_merge(project, merge.after, {commit_of(project, target), work}, message, programs)
          : work;
  // The user may have switched to another branch while a hook ran.
  if (current_ref(project) != target) return changed;
  if (work != reviewed->source_commit && branch_exists(project, branch)) {
    // The files go first: a tree that lags behind its branch seems to take back what others have
    // done.
    const auto fill_tree = [&](const std::string& from, const std::string& to) {
      if (tree && is_moved) git(tree->path, {"read-tree", "-m", "-u", from, to}, kWritesFiles);
    };
    fill_tree(reviewed->source_commit, work);
    // Somebody may have committed there while the hook ran.
    const Output moved = try_git(
        project, {"update-ref", "refs/heads/" + branch, work, reviewed->source_commit}, kChanges);
    if (!moved.status.success()) {
      fill_tree(work, reviewed->source_commit);
      return changed;
    }
  }
  // To park the user's changes meanwhile would cost him what he has staged.
  const Output output = try_git(
      project,
      with_identity(project, {"-c", "merge.autoStash=false", "merge", "-m", message, "--ff",
                              "--no-squash", "--commit", "--quiet", "--no-stat", "--", merged}),
      {.changes = true, .fills_tree = true, .runs = programs, .to_its_end = true, .locked = alone});
  if (!output.status.success()) {
    const auto files = in_conflict(PanelGit(project), {});
    auto begun = repository_around(project).under_way();
    if (begun["merge"] == merged) git(project, {"merge", "--abort"}, kWritesFiles);
    if (!files.empty()) return conflict(files, "");
    return {Kind::blocked, reason_unasked(project, git_failure("merge", output))};
  }
  if (current_ref(project) != reviewed->target_ref) {
    return {Kind::needs_review,
            "Git reported success but the target checkout changed; verify the merge manually"};
  }
  return {Kind::merged, "Merged branch " + branch, commit_of(project, reviewed->target_ref)};
} catch (const std::exception& failure) {
  return {Kind::blocked, failure.what()};
}

std::vector<std::string> WorkerWorktrees::published(const WorkerWorktree& noted) const {
  const std::string& project = noted.project;
  if (project.empty() || !branch_exists(project, noted.branch)) return {};
  const std::string start = start_of(project, noted.branch).commit;
  const std::string own = git(project, {"rev-list", "--reverse", "--no-merges", noted.branch,
                                        "--not", "HEAD", start.empty() ? "HEAD" : start});
  if (own.empty()) return {};
  const std::string remotes =
      git(project, {"for-each-ref", "--format=%(refname:short)",
                    "--contains=" + own.substr(0, own.find('\n')), "refs/remotes"});
  std::vector<std::string> names;
  for (const std::string_view name : split_lines(remotes)) names.push_back(to_utf8(name));
  // Git notes nothing of a push to a bare address.
  const std::string known = git(project, {"remote"});
  const auto remotes_known = split_lines(known);
  for (const std::string& target : pushed_to(noted.session)) {
    if (std::ranges::find(remotes_known, target) == remotes_known.end()) add_once(names, target);
  }
  return names;
}

bool WorkerWorktrees::has_merged(const WorkerWorktree& noted, const WorktreeReview& reviewed) {
  const std::string &project = noted.project, &path = noted.path, &branch = noted.branch;
  if (project.empty() || branch.empty() || has_unmerged(project, branch, reviewed.target_ref) ||
      (fs::exists(path) && has_uncommitted_files(path))) {
    return false;
  }
  // It may have got another message on its way.
  return has_commit(project, reviewed.target_ref, reviewed.source_commit) ||
         (branch_exists(project, branch) &&
          tree_of(project, "refs/heads/" + branch) == tree_of(project, reviewed.source_commit));
}

bool WorkerWorktrees::is_untouched(const WorkerWorktree& noted, const WorktreeReview& review) {
  if (is_gone(noted)) return has_merged(noted, review);
  const bool is_at_start = !has_uncommitted_files(noted.path) &&
                           start_of(noted.project, noted.branch).commit == review.source_commit;
  return (is_at_start || has_merged(noted, review)) && uncommittable_files(noted.path).empty();
}

void WorkerWorktrees::discard(const WorkerWorktree& noted) {
  // Git may have left files that it couldn't remove, or when a crash came.
  if (!noted.path.empty() && !fs::exists(fs::path(noted.path) / ".git")) {
    const auto turn = lock_repository(noted.project);
    return remove_with_branch(noted.project, noted.path, noted.branch);
  }
  WorkerWorktree tree = verify(noted);
  const auto turn = lock_repository(tree.project);
  if (is_for_worker(noted, tree)) tree.branch = noted.branch;
  check_branch(noted, tree);
  const LockedFiles alone = lock_for_git(tree.path, true);  // its files may just be coming back
  remove_with_branch(tree.project, tree.path, tree.branch);
}

std::string WorkerWorktrees::release(const WorkerWorktree& noted, const std::string& target_ref) {
  if (noted.project.empty() || noted.branch.empty()) throw Failure(kUnverified);
  if (has_unmerged(noted.project, noted.branch, target_ref)) {
    throw Failure(fill_in("Branch {} has commits that aren't merged", noted.branch));
  }
  std::string left = is_gone(noted) ? "" : take_from_tree(verify(noted), noted.branch);
  if (left.empty()) discard(noted);
  return left;
}

std::string WorkerWorktrees::set_aside(const WorkerWorktree& noted, const std::string& title,
                                       bool refuses) {
  if (noted.project.empty() || noted.branch.empty() || is_gone(noted)) return "";
  try {
    const std::string others = take_out_others(noted);
    commit_all(verify(noted).path, kOwnCommit + title);
    WorkerWorktree tree = verify(noted);
    const auto turn = lock_repository(tree.project);
    take_home(noted, tree);
    const bool is_kept = has_work(noted.project, noted.branch);
    const std::string told =
        std::string(kWorkLeft) +
        (is_kept ? fill_in("is on the branch {}", noted.branch) : "is in no commit");
    if (const std::string left = take_from_tree(tree, noted.branch, refuses); !left.empty()) {
      return told + "; " + left + others;
    }
    remove_with_branch(tree.project, tree.path, is_kept ? "" : tree.branch);
    return is_kept ? told + others : "";
  } catch (const std::exception& failure) {
    return kWorkLeft + fill_in("stays in {}: {}", noted.path, failure.what());
  }
}

WorktreeDifferences worker_differences(const WorkerWorktree& noted) {
  const std::string &project = noted.project, &path = noted.path, &branch = noted.branch;
  if (project.empty() || path.empty()) throw Failure(kUnverified);
  const std::string source = commit_of(path, "HEAD"), target = target_of(project, branch, source),
                    before = came_along(project, branch, source, target).tree;
  auto all = worktree_differences(path, !before.empty()  ? before
                                        : target.empty() ? commit_of(project, "HEAD")
                                                         : target);
  auto names = left_in(path, project, branch);
  for (const std::string& link : empty_links(path)) add_once(names, to_utf8(link));
  if (const std::string left = tell_left(path, names); !left.empty()) {
    all.statistics += (all.statistics.empty() ? "" : "\n") + left;
  }
  return all;
}

void WorkerWorktrees::forget_unused(const std::string& project, const std::string& worker_id) {
  const auto turn = lock_repository(project);
  const std::string id = worker_worktree_id(worker_id);
  const fs::path folder = repository_around(project).top / kWorkerFolder;
  std::error_code has_files;  // where git hadn't begun yet there is only a place for them
  if (fs::remove(folder / id, has_files)) fs::remove(folder, has_files);
  for (const GitWorktreeInfo& it : read_worktree_list(project, git(project, kListWorktrees))) {
    if (it.is_main || fs::path(it.path).filename() != id) continue;
    const std::string half_done = half_done_branch(project, it.path);
    // The user may have moved it.
    if (is_missing(it.path) ? half_done.empty() : has_changes(it.path)) continue;
    const std::string branch = it.branch.value_or(half_done);
    const bool is_unused = is_own_branch(branch) && !has_work(project, branch);
    remove_with_branch(project, it.path, is_unused ? branch : "");
  }
}

}  // namespace brask
