#include "changes/worktrees/worker_commits.h"

#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <map>

#include "base/files/canonical_text.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/git/linked_tree.h"
#include "base/process/run.h"
#include "base/text/filled.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "changes/git/conflict_marks.h"
#include "changes/git/history.h"
#include "changes/git/unsaved_work.h"
#include "changes/worktrees/project_git.h"
#include "changes/worktrees/worker_worktrees.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// Many agents resolve a conflict and don't tell git.
void refuse_open_conflicts(const std::string& worktree) {
  const PanelGit git(worktree);
  auto files = in_conflict(git, {});
  if (files.empty()) return;
  refuse_marks(git, files);
  // Where git leaves no marks, as in pictures, only a change of the file shows that.
  const auto changed = git.names({"diff", "--name-only", "-z", "AUTO_MERGE"}, files);
  std::erase_if(files, [&](const auto& it) { return std::ranges::count(changed, it) > 0; });
  if (!files.empty()) throw Failure("Conflicts aren't resolved in " + joined(files, ", "));
}

bool is_rebasing(const std::string& worktree) {
  const auto git = git_directories(worktree);
  return git && git->under_way().contains("rebase");
}

// Many agents mend the conflicts of a rebase and forget to go on with it.
void finish_rebase(const std::string& worktree) {
  if (!is_rebasing(worktree)) return;
  const Output output =
      try_git(worktree,
              with_identity(worktree, {"-c", "core.editor=true", "-c", "commit.gpgSign=false",
                                       "rebase", "--continue"}),
              kWritesFiles);
  if (!is_rebasing(worktree)) return;
  refuse_open_conflicts(worktree);  // those of the next commit
  throw Failure(git_failure("rebase", output));
}

// What git may start to sign commits there. Nothing where nobody wants signatures.
std::optional<ItsPrograms> signer_of(const std::string& project, ItsPrograms programs) {
  const Output wanted = try_git(project, {"config", "--type=bool", "--get", "commit.gpgSign"});
  return wanted.text == "true\n" ? std::optional(programs) : std::nullopt;
}

bool has_message_hook(const std::string& project, ItsPrograms programs) {
  return programs == ItsPrograms::all &&
         ::access((PanelGit(project).own_hooks() + "/commit-msg").c_str(), X_OK) == 0;
}

// The message as the project's hook leaves it.
std::string checked_message(const std::string& project, const std::string& message,
                            ItsPrograms programs) {
  if (!has_message_hook(project, programs)) return message;
  const fs::path file =
      git(project, {"rev-parse", "--path-format=absolute", "--git-path", "BRASK_EDITMSG"});
  replace_file(file, message + "\n");
  const Output output = try_git(project, {"hook", "run", "commit-msg", "--", file},
                                {.changes = true, .runs = ItsPrograms::all});
  const std::string checked = read_file(file).value_or(message);
  fs::remove(file);
  if (!output.status.success()) {
    throw Failure(git_failure("commit-msg hook", output) +
                  "\nA note that is given with the approval becomes the message of the commit.");
  }
  return checked;
}

struct CommitFacts {
  std::vector<std::string> parents;
  std::string tree, author, email, date, message;
};
CommitFacts facts_of(const std::string& project, const std::string& commit) {
  const auto found = read_log(PanelGit(project), "Git doesn't know a commit",
                              {"%P", "%T", "%an", "%ae", "%aI", "%B"}, {"--no-walk", commit});
  const auto& it = found.at(0);
  return {split_words(it[0]), it[1], it[2], it[3], it[4], std::string(trim_end(it[5]))};
}

std::string make_commit(const std::string& project, const CommitFacts& it,
                        std::optional<ItsPrograms> signer = {}) {
  std::vector<std::string> arguments = {
      "-c", "i18n.commitEncoding=UTF-8", "commit-tree", it.tree, "-F", "-"};
  for (const std::string& parent : it.parents) {
    arguments.insert(arguments.end(), {"-p", parent});
  }
  if (signer) arguments.emplace_back("-S");
  Command command = git_command(
      project, with_identity(project, std::move(arguments)),
      {.changes = true, .runs = signer.value_or(ItsPrograms::filters), .input = it.message + "\n"});
  if (!it.author.empty()) {
    command.environment["GIT_AUTHOR_NAME"] = it.author;
    command.environment["GIT_AUTHOR_EMAIL"] = it.email;
    command.environment["GIT_AUTHOR_DATE"] = it.date;
  }
  const Output output = run(std::move(command), {.time = std::chrono::minutes(10)});
  if (!output.status.success()) {
    throw Failure(reason_unasked(project, git_failure("commit", output)));
  }
  return std::string(trim(output.text));
}

// Where a worker has begun, if the target lacks that commit: the user has removed it, such as by an
// amendment or a rebase, and nobody brings it back. Empty otherwise.
std::string removed_start(const std::string& project, const std::string& branch,
                          const std::string& source, const std::string& target) {
  const std::string start = start_of(project, branch).commit;
  // He may have taken over later ones, which git knows by the log of the target.
  const Output known = try_git(project, {"merge-base", "--fork-point", target, source});
  if (known.status.code > 1) return "";  // there is no such branch yet
  std::string later(trim(known.text));
  // Of an approval that he has undone, and wants again, it is the source.
  if (later == start || later == source) later.clear();
  for (const std::string& commit : {later, start}) {
    if (!commit.empty() && !has_commit(project, target, commit)) return commit;
  }
  return "";
}

}  // namespace

std::vector<std::string> empty_links(const std::string& worktree) {
  const auto tree = linked_tree_around(canonical_text(worktree));
  std::vector<std::string> known = tree ? submodules_of(tree->main) : std::vector<std::string>();
  const Output modules = try_git(worktree, {"config", "--file", ".gitmodules", "-z", "--get-regexp",
                                            "^submodule\\..*\\.path$"});
  for (std::string_view record : split_records(modules.text)) {
    take_until('\n', record);
    known.emplace_back(record);
  }
  auto links = submodules_of(worktree);
  std::erase_if(links, [&](const std::string& it) { return std::ranges::count(known, it) > 0; });
  return links;
}

bool WorkerWorktrees::commit_all(const std::string& worktree, const std::string& message) {
  const std::string path(trim(worktree));
  std::error_code error;
  // Without ".git" all would be the user's: git looks for that further up.
  if (path.empty() || !fs::exists(fs::path(path) / ".git", error)) {
    throw Failure("Worktree directory does not exist: " + worktree);
  }
  refuse_open_conflicts(path);
  std::vector<std::string> add = {"add", "-A"};
  // A new file may lie outside of what the user has checked out.
  if (PanelGit(path).has_noted("info/sparse-checkout")) add.emplace_back("--sparse");
  add.insert(add.end(), {"--", ":(top)"});
  for (const std::string& inner : inner_repositories(path)) {
    add.push_back(":(top,exclude,literal)" + inner);
  }
  git(path, std::move(add), kWritesFiles);
  if (const auto links = empty_links(path); !links.empty()) {
    git(path, {"rm", "--cached", "--quiet"}, {.changes = true, .paths = links});
  }
  finish_rebase(path);
  if (git(path, {"diff", "--cached", "--name-only"}).empty()) return false;
  const Output output = try_git(
      path,
      with_identity(path, {"commit", "--no-verify", "--no-gpg-sign", "-m",
                           is_blank(message) ? kOwnCommit + std::string("commit worktree changes")
                                             : std::string(trim(message))}),
      kChanges);
  if (!output.status.success()) throw Failure(git_failure("commit", output));
  return true;
}

Removed came_along(const std::string& project, const std::string& branch, const std::string& source,
                   const std::string& target) {
  Removed removed{removed_start(project, branch, source, target)};
  if (removed.start.empty()) return removed;
  const auto commits_of = [&](const std::string& tip) {
    // A rebase or an amendment leaves as it is by whom a commit was written, and when.
    return read_log(PanelGit(project), "Git can't list commits", {"%an%n%ae%n%at%n%s", "%H", "%B"},
                    {"--no-merges", "--topo-order", tip, "--not", target});
  };
  const auto all = commits_of(removed.start);
  std::string last = has_commit(project, source, removed.start) ? removed.start : "";
  for (const auto& it : commits_of(source)) {
    const auto same =
        std::ranges::find_if(all, [&](const auto& other) { return other[0] == it[0]; });
    if (same == all.end()) {
      removed.message.append(removed.message.empty() ? "" : "\n").append(it[2]);
    } else if (last.empty()) {
      last = (*same)[1];
    }
  }
  if (last.empty()) return removed;
  // What the worker has taken over of the target since stands beside it.
  const std::string fork(trim(try_git(project, {"merge-base", target, source}).text));
  const bool is_all = fork.empty() || has_commit(project, last, fork);
  removed.tree = is_all ? tree_of(project, last) : preview_merge(project, fork, last).after;
  return removed;
}

MergePreview move_work(const std::string& project, const std::string& source,
                       const Removed& removed, const std::string& onto) {
  // Git merges only commits: these are what there was before, and what has come of it.
  const auto commit = [&](const std::string& tree, std::vector<std::string> parents) {
    return make_commit(project, {.parents = std::move(parents), .tree = tree, .message = "Merge"});
  };
  CommitFacts facts = facts_of(project, source);
  const std::string before = commit(removed.tree, {}), his = commit(facts.tree, {before}),
                    there = tree_of(project, onto);
  const MergePreview merge = preview_merge(project, commit(there, {before}), his);
  if (!merge.conflicts.empty()) return merge;
  if (merge.after == his) throw Failure("This takes git 2.38 or later");
  if (merge.after == there) return {{}, onto, onto};
  facts.tree = merge.after;
  facts.parents = {onto};
  if (!is_blank(removed.message)) facts.message = trim_end(removed.message);
  return {{}, onto, make_commit(project, facts)};
}

std::string make_merge(const std::string& project, const std::string& tree,
                       const std::vector<std::string>& parents, const std::string& message,
                       ItsPrograms programs) {
  return make_commit(
      project,
      {.parents = parents, .tree = tree, .message = checked_message(project, message, programs)},
      signer_of(project, programs));
}

std::string sign_off(const std::string& project, const std::string& source,
                     const std::string& target, const std::optional<std::string>& note,
                     ItsPrograms programs) {
  const auto signer = signer_of(project, programs);
  if (!filled(note) && !signer && !has_message_hook(project, programs)) return source;
  const std::string listed =
      git(project, {"rev-list", "--reverse", "--topo-order", source, "--not", target});
  std::map<std::string, std::string> anew;
  for (const std::string_view line : split_lines(listed)) {
    const std::string commit(line);
    CommitFacts facts = facts_of(project, commit);
    // What was taken over as one commit has all that was said of it.
    const bool is_ours = facts.message.find(kOwnCommit) != std::string::npos;
    bool rests_on_ours = false;
    for (std::string& parent : facts.parents) {
      const auto found = anew.find(parent);
      if (found == anew.end()) continue;
      parent = found->second;
      rests_on_ours = true;
    }
    if (!is_ours && !rests_on_ours) continue;
    if (is_ours) {
      facts.message = checked_message(project, filled(note).value_or(facts.message), programs);
    }
    anew[commit] = make_commit(project, facts, signer);
  }
  const auto found = anew.find(source);
  return found == anew.end() ? source : found->second;
}

}  // namespace brask
