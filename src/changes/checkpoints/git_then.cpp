#include "changes/checkpoints/git_then.h"

#include <string_view>
#include <utility>

#include "base/files/change_time.h"
#include "base/files/read_file.h"
#include "base/git/history_log.h"
#include "base/git/log_entry.h"
#include "base/git/parked.h"
#include "base/git/run_git.h"
#include "base/git/running_hook.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "changes/checkpoints/on_disk.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Files that were half of something must not become so again without the other half, nor the other
// way round.
std::string other_under_way(const CheckpointSnapshot& then, const CheckpointSnapshot& now) {
  const bool is_same_commit = then.git_head == now.git_head;
  if (then.under_way == now.under_way && (is_same_commit || now.under_way.empty())) return "";
  if (!now.under_way.empty()) {
    // A rebase that picks a commit is named last. Who aborts one loses all that isn't committed.
    const std::string& begun = now.under_way.back();
    const std::string command = "git " + begun.substr(0, begun.find(' '));
    const std::string back = command == "git rebase" && then.git_branch
                                 ? " && git symbolic-ref HEAD refs/heads/" + *then.git_branch
                                 : "";
    return fill_in(
        "The project is in the middle of \"{}\". Settle its conflicts and commit that first. Or "
        "leave it by \"{} --quit{}\", which changes no file: what came with it is uncommitted then",
        command, command, back);
  }
  // What was concluded by a commit is whole.
  if (!is_same_commit) return "";
  return fill_in(
      "The project was in the middle of \"git {}\" then. Begin that again first, or commit what "
      "has come with it",
      then.under_way.back());
}

// The files of another branch aren't what turns have done.
std::string other_branch(const CheckpointSnapshot& then, const CheckpointSnapshot& now) {
  const std::string before = then.git_branch.value_or("HEAD");
  // A new branch at the same commit has the same files.
  if (then.git_head == now.git_head || before.empty() ||
      (before == "HEAD" && !then.under_way.empty()) || before == now.git_branch.value_or("HEAD")) {
    return "";
  }
  const auto name = [](const std::string& branch) {
    return branch == "HEAD" ? "no branch" : "the branch '" + branch + "'";
  };
  const auto git = git_directories(now.workspace_path);
  const fs::path logs = git ? git->shared / "logs/refs/heads" : fs::path();
  const auto log = git && now.git_branch ? readable_file(logs / *now.git_branch) : std::nullopt;
  // What was on no branch, as a chat's own tree is, may have got one.
  if (before == "HEAD" && log) {
    const LogEntry made(*log);
    const std::uint64_t since = then.whole_until() / 1000;
    const bool is_new = made.before.find_first_not_of('0') == made.before.npos;
    if (is_new && made.seconds() >= since &&
        HistoryLog(now.workspace_path)
            .between(then.git_head, since, std::string(made.commit))
            .empty()) {
      return "";
    }
  }
  std::string way_back;
  if (git && before != "HEAD" &&
      !run_git(git->top, {"show-ref", "--verify", "--quiet", "refs/heads/" + before})
           .status.success()) {
    // It may be the same branch, which has got another name.
    if (log && log->find("renamed refs/heads/" + before + " to ") != log->npos) return "";
    way_back = fill_in(" by \"git switch -c {} {}\"", before, *then.git_head);
  }
  return fill_in("The project was on {} then, and is on {} now. Switch back to it first{}",
                 name(before), name(now.git_branch.value_or("HEAD")), way_back);
}

}  // namespace

void note_git(CheckpointSnapshot& snapshot) {
  const auto git = git_directories(snapshot.workspace_path);
  if (git) note_git(snapshot, *git, current_commit(snapshot.workspace_path));
}

void note_git(CheckpointSnapshot& snapshot, const GitDirectories& git,
              std::optional<std::string> head) {
  snapshot.git_head = std::move(head);
  if (snapshot.git_head) snapshot.git_branch = git.branch();
  for (const auto& [command, commit] : git.under_way()) {
    snapshot.under_way.emplace_back(trim(std::string(command) + " " + commit));
  }
  snapshot.parked = parked_in(snapshot.workspace_path);
}

void note_names(CheckpointSnapshot& snapshot, std::size_t most_tags) {
  const Output told = run_git(
      snapshot.workspace_path,
      {"for-each-ref", "--format=%(objectname) %(refname:lstrip=1)", "refs/heads", "refs/tags"});
  if (!told.status.success()) return;  // with half of them the rest would count as deleted
  for (std::string_view line : split_lines(told.text)) {
    const std::string_view id = take_until(' ', line);
    const bool is_tag = take_until('/', line) == "tags";
    (is_tag ? snapshot.tags : snapshot.branches).emplace(to_utf8(line), id);
  }
  if (snapshot.tags.size() > most_tags) snapshot.tags.clear();
}

void note_staged(CheckpointSnapshot& snapshot, const fs::path& top) {
  if (!snapshot.git_head) return;
  snapshot.looked_at_ms = change_time_from_now();
  for (const auto& [path, entry] : Index(top).staged) {
    const bool is_in_conflict = entry == Index::kConflict;
    snapshot.files.push_back({.path = path,
                              .deleted = !is_there(top / path),
                              .staged = is_in_conflict ? std::nullopt : std::optional(entry),
                              .in_conflict = is_in_conflict});
  }
  snapshot.tree = to_utf8(top.native());
}

std::string hindrance_in_git(const CheckpointSnapshot& then) {
  if (!then.git_head) return "";
  if (const auto hook = running_hook(then.workspace_path)) return may_have_put_aside(*hook);
  CheckpointSnapshot now{.workspace_path = then.workspace_path};
  note_git(now);
  const auto has = [&](const std::string& object) {
    return run_git(then.workspace_path, {"cat-file", "-e", object}).status.success();
  };
  const auto has_files_of_then = [&] {
    if (!git_directories(then.workspace_path)) return false;
    if (!then.head_tree || then.git_head->empty()) return true;
    // Git may have forgotten a commit that no branch has. Then a name of ours keeps its tree. A new
    // repository may have the same files, and has neither.
    const std::string name = then.checkpoint_ref.value_or("");
    return has(*then.git_head) || has(name.substr(0, name.rfind('/') + 1) + *then.git_head);
  };
  if (then.git_head != now.git_head && !has_files_of_then()) {
    return "The project's Git repository of then isn't there, and has to be back first. \"Reject\" "
           "brings back what a command like \"rm -rf .git\" has removed";
  }
  const std::string under_way = other_under_way(then, now);
  return under_way.empty() ? other_branch(then, now) : under_way;
}

}  // namespace brask
