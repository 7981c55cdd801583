/*
 * Binds the git panel's commands to the router in two ways. The looks in kLooks are answered
 * straight from a PanelGit by one function, without waiting for a lock here. The commands of
 * git_action_commands() share one sequence: find the directory, keep others out, plan, fetch if
 * asked, refuse if something would be lost, run git, then answer or throw. That order matters: the
 * plan has to hold until git runs, and what a fetch brings can be checked after it alone. A
 * PanelGit is made for each call, so calls share little but the routing.
 */
#include "changes/git/git_commands.h"

#include <algorithm>
#include <chrono>
#include <memory>
#include <set>

#include "base/async/cancel.h"
#include "base/git/raw_change.h"
#include "base/git/trusted.h"
#include "base/json/first_member.h"
#include "base/json/path_text.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "changes/git/commit_graph.h"
#include "changes/git/differences.h"
#include "changes/git/git_actions.h"
#include "changes/git/history.h"
#include "changes/git/in_the_way.h"
#include "changes/git/linked_worktrees.h"
#include "changes/git/status.h"
#include "changes/git/trust.h"

namespace brask {

namespace {

// Without a count 50 commits are listed from the newest on, and without "stat" the changes aren't
// counted. The texts are handed to list_commits as they are, so a revision with a space in front
// is refused there and not trimmed into a good one.
Json commits(const PanelGit& git, const Json& params) {
  const Json& options = git_options(params);
  CommitFilter filter = {
      .most = first_integer(options, {"maxCount", "max_count"}).value_or(50),
      .skip = options["skip"].integer().value_or(0),
      .count_changes = options["stat"].boolean().value_or(false),
  };
  if (const auto revision =
          deciding_text(options, {"ref", "branch", "branchName", "branch_name"})) {
    if (is_blank(*revision)) throw Failure("Revision cannot be empty");
    filter.revision = *revision;
  }
  // Name and value become one argument, so that a value which begins with a dash stays a value:
  // author "-x" gives "--author=-x". The names are std::string, since two character pointers can't
  // be joined with +.
  for (const std::string name : {"author", "grep", "since", "until"}) {
    if (const auto text = trimmed_text(options[name])) {
      filter.options.push_back("--" + name + "=" + *text);
    }
  }
  return list_commits(git, filter);
}

Json branches(const PanelGit& git, const Json& params, bool related) {
  return list_branches(
      git, first_boolean(params, {"includeRemote", "include_remote"}).value_or(false), related);
}

// Caps what is asked for at 500: 2000 gives 500, 20 stays 20, and without a number it is 500.
Json graph(const PanelGit& git, const Json& params) {
  constexpr std::uint64_t kMostCommits = 500;
  const auto asked = first_natural(params, {"maxCount", "max_count"}).value_or(kMostCommits);
  return commit_graph(git, std::min(asked, kMostCommits),
                      filled_deciding_text(params, {"branchName", "branch_name"}));
}

// Trims the text first, unlike commits(), which passes its revision on with the spaces it came
// with.
Json revision(const PanelGit& git, const Json& params) {
  const auto revision = trimmed_text(params["revision"]);
  if (!revision) throw Failure("Revision cannot be empty");
  return git.resolve_commit(*revision);
}

// Unless the caller asks for a new branch, the named one has to exist already; a missing
// "createBranch" counts as false.
Json new_worktree(const PanelGit& git, const Json& params) {
  const auto branch = filled_deciding_text(params, {"branch", "branchName", "branch_name"});
  if (!branch) throw Failure("Missing 'branch' parameter");
  return to_json(add_worktree(
      git, *branch, first_boolean(params, {"createBranch", "create_branch"}).value_or(false)));
}

// What a command stages, commits or pulls until this is gone is the user's as it is, whatever
// becomes of the command.
class Bringing {
 public:
  // Reads HEAD before git runs, for the destructor to compare with. Before a commit it also
  // collects what is staged already, so that the note of writing covers the files a hook may
  // change.
  Bringing(PanelGit& git, const FileRouting& routing, bool commits)
      : git_(git), routing_(routing), head_(git.head()) {
    if (commits) add({"--cached"});
    writing_ = routing.note_writing({files_.begin(), files_.end()});
  }
  Bringing(const Bringing&) = delete;
  ~Bringing() {
    // The destructor also runs for a command that was cancelled. Without the shield the
    // cancellation could end the diff below, and what git has brought would go unnoted.
    const CancelShield shield;
    writing_.reset();
    git_.let_others_in();  // who takes edits back has the records, and waits for the files
    attempt("changes", "Nobody notes what git has brought", [&] {
      // Compares the index with the old HEAD, which finds what was staged as well as what was
      // committed since. If a was committed and b just staged, both differ from the old HEAD.
      // Without an old HEAD "--" leaves git to its default; after a first commit that shows
      // nothing, but files_ still has what the constructor collected.
      add({"--cached", head_.value_or("--")});
      routing_.note_taking({files_.begin(), files_.end()});
    });  // what git has done stands
  }

 private:
  // "--no-renames" lists a renamed file under both names, so the old path is noted too. With "-z"
  // git doesn't quote unusual names. They count from the top of the working tree, wherever the
  // command was started; without a working tree there is nothing to add.
  void add(std::vector<std::string> between) {
    const auto tree = git_.tree_around();
    if (!tree) return;
    std::vector<std::string> arguments = {"diff", "--name-only", "--no-renames", "-z"};
    std::ranges::move(between, std::back_inserter(arguments));
    for (const std::string& it : git_.names(std::move(arguments))) files_.insert(tree->top / it);
  }

  PanelGit& git_;
  const FileRouting& routing_;
  const std::optional<std::string> head_;
  std::set<std::filesystem::path> files_;
  // Its lifetime is the note that these files are being written, so it is let go before others are
  // let in.
  std::shared_ptr<void> writing_;
};

// Git writes over files that it ignores, such as the user's photos, and asks nobody. And where a
// submodule is to be it looks into what lies there, and starts what its settings say.
void refuse_to_lose_files(const PanelGit& git, const char* failure, std::vector<std::string> what) {
  // `what` holds the trees to compare, such as "HEAD" and a branch. Where it is empty, `coming`
  // stays empty, and what remains to be looked at is a submodule whose removal is staged.
  const auto tree = git.tree_around();
  if (!tree) return;
  std::string coming;
  if (!what.empty()) {
    what.insert(what.begin(), {"diff-tree", "-r", "-z"});
    // Before the first commit all files are new.
    if (!git.head()) {
      // Hashing empty input as a tree gives the id of the empty tree, which takes the place of
      // HEAD. Compared with it, each file of the other side counts as added. Without "-w" nothing
      // is written.
      const Output nothing = git.run({"hash-object", "-t", "tree", "--stdin"});
      std::ranges::replace(what, "HEAD", std::string(trim(nothing.text)));
    }
    // Where there is nothing to compare, git itself has more to say.
    Output told = git.run(what);
    // Two branches may have several commits at which they began.
    if (!told.status.success() && std::erase(what, "--merge-base") > 0) told = git.run(what);
    coming = std::move(told.text);
  }
  // A submodule whose removal is only staged may come back.
  const std::string all = coming + git.run({"diff-index", "--cached", "-R", "-z", "HEAD"}).text;
  // The two outputs can be read as one, since "-z" ends each part with a NUL. "-R" turns the sides
  // round, so a staged removal reads as an arrival. 160000 is the mode under which git keeps a
  // submodule.
  for (const RawChange& it : raw_changes(all)) {
    if (it.mode != "160000") continue;
    if (const auto strange = strange_part(tree->top / it.path)) {
      throw Failure(question_about(*strange));
    }
  }
  const auto names = unknown_in_the_way(tree->top, coming);
  if (names.empty()) return;
  throw Failure(fill_in("{}: it would write over what no commit has; move that away first: {}",
                        failure, joined(names, ", ")));
}

struct Look {
  const char* name;
  Json (*answer)(const PanelGit& git, const Json& params);
};
// The generic lambdas capture nothing, so they convert to the plain function pointer in Look,
// which keeps the table constexpr.
constexpr Look kLooks[] = {
    {"git_is_repository", [](auto& git, auto&) { return Json(is_repository(git)); }},
    {"git_get_repository_trust", [](auto& git, auto&) { return trust_report(git); }},
    {"git_trust_repository", [](auto& git, auto&) { return trust_repository(git); }},
    {"git_get_repository", [](auto& git, auto&) { return repository_summary(git, false); }},
    {"git_get_repository_basic", [](auto& git, auto&) { return repository_summary(git, true); }},
    {"git_resolve_revision", revision},
    {"git_get_tracked_change_count",
     [](auto& git, auto&) { return Json(tracked_change_count(git)); }},
    {"git_get_status", [](auto& git, auto&) { return git_status(git); }},
    {"git_get_branches", [](auto& git, auto& params) { return branches(git, params, false); }},
    {"git_get_enhanced_branches",
     [](auto& git, auto& params) { return branches(git, params, true); }},
    {"git_get_commits", commits},
    {"git_get_diff", diff_text},
    {"git_get_changed_files",
     [](auto& git, auto& params) { return to_json(changed_files(git, params)); }},
    {"git_get_file_content", file_content},
    {"git_get_graph", graph},
    {"git_list_worktrees",
     [](auto& git, auto&) {
       return to_json(read_worktree_list(git.directory(),
                                         git.text("Failed to list worktrees", kListWorktrees)));
     }},
    {"git_add_worktree", new_worktree},
};

}  // namespace

// A path decides, under whichever of its names it comes, and a workspace id goes along with it. A
// blank path counts as none: " " with the id " w " looks for the workspace "w".
std::filesystem::path git_directory(const std::string& command, const Json& params,
                                    const FileRouting& routing) {
  const auto id = filled_deciding_text(params, {"workspaceId", "workspace_id"});
  const auto path = deciding_path(params, {"repositoryPath", "repository_path", "repoPath",
                                           "repo_path", "workspacePath", "workspace_path", "path"});
  if (path) return routing.local_path(command, {{"path", *path}, {"workspaceId", id}});
  if (!id) throw Failure("Missing 'repositoryPath' parameter");
  return routing.local_root(command, {{"workspaceId", *id}});
}

void add_git_commands(Router& router, const FileRouting& routing) {
  for (const Look& look : kLooks) {
    router.add(look.name, [&routing, look](Call& call) {
      const PanelGit git(git_directory(look.name, call.params(), routing));
      return look.answer(git, call.params());
    });
  }
  // The handler keeps a reference to the command, so what git_action_commands() spans has to live
  // as long as the router.
  for (const GitActionCommand& command : git_action_commands()) {
    router.add(command.name, command.taking, [&routing, &command](Call& call) -> Json {
      // Begins before the wait for others, so "duration" includes waiting, planning and fetching,
      // not just git's main run.
      const auto begin = Clock::now();
      PanelGit git(git_directory(command.name, call.params(), routing));
      // Taken before the plan, so that what the plan has read is still true when git runs.
      if (command.taking.order != Taking::Order::leaving) {
        git.keep_others_out(command.taking.changes_files);
      }
      GitAction action = command.plan(git, call.params());
      // Has to be asked before the arguments are moved out below, since it is needed again after
      // that.
      const bool fetches = !action.fetch.empty();
      if (fetches) {
        const std::string before = git.current_branch();
        git.text(command.failure, std::move(action.fetch), {.changes = true}, command.limit);
        // Others are kept out first and the branch is compared second. The other way round it
        // could still change between the comparison and the run, and what was planned for main
        // would land on another branch.
        git.keep_others_out(true);
        if (git.current_branch() != before) {
          throw Failure(command.failure +
                        std::string(": another branch was checked out meanwhile"));
        }
      }
      // Comes after the fetch, because diff-tree can compare just those commits that are there by
      // now.
      if (command.taking.changes_files || fetches) {
        refuse_to_lose_files(git, command.failure, std::move(action.writes));
      }
      // Lives until the handler is left, also when it is left by the refusal below. So what git
      // staged before it failed is noted as well.
      std::optional<Bringing> bringing;
      const bool commits = command.writes == GitWrites::committed;
      if (commits || command.writes == GitWrites::brought) bringing.emplace(git, routing, commits);
      const auto writing = command.writes == GitWrites::files
                               ? routing.note_writing({git.directory()})
                               : std::shared_ptr<void>();
      Output output = git.run(std::move(action.arguments),
                              {.changes = true, .paths = std::move(action.paths)}, command.limit);
      // Runs before success is judged, so it can turn a refusal into a success, as when a picked
      // commit that brings nothing is skipped, or give the refusal better words.
      if (!output.status.success() && action.finish) {
        output = action.finish(git, std::move(output));
      }
      if (!output.status.success()) throw git.refusal(command.failure, output);
      const auto duration =
          std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - begin);
      return {{"success", true},
              {"data", std::move(action.data)},
              {"error", nullptr},
              // Git's warnings stand among its errors, such as that commits are left behind.
              {"output", to_utf8(output.text + output.errors) + action.note},
              {"duration", duration.count()}};
    });
  }
}

}  // namespace brask
