#include "changes/git/git_actions.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <functional>
#include <set>

#include "agent/permission/published_secrets.h"
#include "base/async/guarded.h"
#include "base/files/directory_tree.h"
#include "base/git/apart_tree.h"
#include "base/git/git_index.h"
#include "base/git/linked_tree.h"
#include "base/git/trusted.h"
#include "base/json/as_list.h"
#include "base/json/certain_boolean.h"
#include "base/json/first_member.h"
#include "base/json/texts_in.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"
#include "changes/git/conflict_marks.h"
#include "changes/git/differences.h"
#include "changes/git/unsaved_work.h"

namespace brask {

namespace {

using Texts = std::vector<std::string>;

void append(Texts& texts, const Texts& more) {
  texts.insert(texts.end(), more.begin(), more.end());
}

std::string needed_text(const Json& params, MemberNames names) {
  const auto text = filled_deciding_text(params, names);
  if (!text) throw Failure("Missing '" + std::string(*names.begin()) + "' parameter");
  return *text;
}

// What only a submodule itself can do to its files stays undone in the repository around it. Gives
// what there is to say of such ones among these paths; they go from the list. Throws when nothing
// is left of it.
std::string pass_over_submodules(const PanelGit& git, Texts& paths, bool with_new_commits) {
  const auto tree = git.tree_around();
  Texts inner = tree ? submodules_in(tree->own) : Texts();
  std::erase_if(inner, [&](const std::string& it) { return std::ranges::count(paths, it) == 0; });
  if (inner.empty()) return "";
  const auto changed = [&](const char* which) {
    return git.names({"diff", "--name-only", "-z", which}, inner);
  };
  Texts names = changed("--ignore-submodules=none");
  if (with_new_commits) {
    for (const std::string& it : changed("--ignore-submodules=dirty")) std::erase(names, it);
  }
  if (names.empty()) return "";
  for (const std::string& it : names) std::erase(paths, it);
  const std::string note =
      "Changes inside of a submodule are committed or discarded there: " + joined(names, ", ");
  if (paths.empty()) throw Failure(note);
  return note + "\n";
}

// While git looks for the commit that began a fault, or somebody has left a rebase, no branch is
// checked out to get others. Who has stopped a rebase to edit a commit means to commit there.
void refuse_on_no_branch(const PanelGit& git) {
  const auto tree = git.tree_around();
  if (!tree || tree->branch()) return;
  const bool is_rebasing =
      tree->under_way().contains("rebase") && !git.has_noted("rebase-merge/amend");
  if (!is_rebasing && !git.has_noted("BISECT_LOG")) return;
  throw Failure(
      fill_in("A {} is under way in this repository, so the commit would be on no branch. {}",
              is_rebasing ? "rebase" : "bisect",
              is_rebasing ? "Go on by `git rebase --continue`, or end it by `git rebase --abort`"
                          : "Wait until it has ended, or end it with `git bisect reset`"));
}

// Git waits with a commit that it was to pick and that brings nothing, since the branch has it all
// already, or a conflict was settled so. The user's next commit would get its author and date.
Output skip_empty_picks(const PanelGit& git, Output output) {
  const auto is_empty = [&] {
    const auto tree = git.tree_around();
    if (!tree) return false;
    const auto commands = tree->under_way();
    return commands.contains("cherry-pick") && !commands.contains("rebase") &&
           git.run({"diff", "--cached", "--quiet"}).status.success();
  };
  std::string skipped, before;
  while (is_empty()) {
    std::string commit = git.run({"log", "-1", "--format=%h %s", "CHERRY_PICK_HEAD", "--"}).text;
    if (commit == before) break;
    output = git.run({"cherry-pick", "--skip"}, {.changes = true});
    skipped += "Skipped, since it brings nothing new: " + commit;
    before = std::move(commit);
  }
  output.errors.insert(0, skipped);
  return output;
}

// Those among the new files that the user hasn't trusted, or also among those that git ignores.
// Without paths this looks through the whole working tree.
Texts strange_repositories(const PanelGit& git, const Texts& paths = {}, bool ignored = false) {
  const auto tree = git.tree_around();
  if (!tree) return {};
  Texts look = {"ls-files", "--others", "-z", "--full-name"};
  if (!ignored) look.emplace_back("--exclude-standard");
  if (paths.empty()) append(look, {"--", ":/"});
  Texts folders = git.names(std::move(look), paths);
  std::erase_if(folders, [&](std::string& it) {
    if (!it.ends_with('/')) return true;  // a file
    it.pop_back();
    return !strange_part(tree->top / it);
  });
  return folders;
}

GitAction add_files(const PanelGit& git, const Json& params) {
  const Json& options = git_options(params);
  const auto all = options["all"].boolean(), update = options["update"].boolean();
  Texts files = texts_in(options["files"]);
  const Json data = {{"all", all}, {"files", as_list(files)}, {"update", update}};
  GitAction action = {.arguments = {"add"}, .data = data};
  // What is there is to be staged also where git leaves out the other files.
  if (git.has_noted("info/sparse-checkout")) action.arguments.emplace_back("--sparse");
  if (all == true) {
    append(action.arguments, {"-A", "--"});
    // As a submodule, git would look into it ever after.
    for (std::string& inner : strange_repositories(git)) {
      action.note += inner + " is somebody else's repository, and stays out\n";
      action.arguments.push_back(":(top,exclude,literal)" + inner);
    }
  } else if (update == true) {
    action.arguments.emplace_back("-u");
  } else {
    if (files.empty()) throw Failure("No files specified to add");
    const Texts strange = strange_repositories(git, files);
    if (!strange.empty()) {
      throw Failure("Failed to add files: " + strange.front() + " is somebody else's repository");
    }
    action.note = pass_over_submodules(git, files, true);
    action.paths = std::move(files);
  }
  refuse_marks(git, action.paths);
  action.note += skip_empty_picks(git, {}).errors;  // what is staged now is the user's own
  return action;
}

GitAction commit(const PanelGit& git, const Json& params) {
  const Json& options = git_options(params);
  if (!trimmed_text(options["message"])) throw Failure("Missing 'message' parameter");
  GitAction action = {.arguments = {"commit", "-m", std::string(*options["message"].text())},
                      .data = {{"message", options["message"]}, {"author", options["author"]}}};
  struct Flag {
    const char* name;
    const char* old_name;
    const char* option;
  };
  for (const auto& [name, old_name, option] :
       {Flag{"amend", "amend", "--amend"}, Flag{"all", "all", "-a"},
        Flag{"noVerify", "no_verify", "--no-verify"}, Flag{"signoff", "signoff", "--signoff"}}) {
    const auto flag = first_boolean(options, {name, old_name});
    if (flag == true) action.arguments.emplace_back(option);
    action.data.set(name, flag);
  }
  const Json& author = options["author"];
  const auto name = author["name"].text(), email = author["email"].text();
  if (name && email) {
    append(action.arguments, {"--author", std::string(*name).append(" <").append(*email) + ">"});
  }
  refuse_on_no_branch(git);
  const bool all = action.data["all"].boolean() == true;
  if (all) refuse_marks(git, {});
  refuse_staged_marks(git, all);
  action.note = skip_empty_picks(git, {}).errors;
  return action;
}

std::string working_tree_around(const std::string& path) {
  const auto found = git_directories(path);
  return found ? found->top.native() : path;
}

// Whether git goes on to push what is new in submodules, since the user has told it so.
bool pushes_submodules(const PanelGit& git) {
  const Output set =
      git.run({"config", "--get-regexp", R"(^(push\.recursesubmodules|submodule\.recurse)$)"});
  return std::ranges::any_of(split_lines(set.text), [](std::string_view line) {
    return line != "submodule.recurse false";  // so we have it ourselves whenever we look
  });
}

// Where to push, or whence to pull.
Texts remote_target(const PanelGit& git, const std::optional<std::string>& remote,
                    const std::optional<std::string>& branch, bool is_push) {
  if (!remote) {
    if (branch) throw Failure("A Git remote name is required with a branch");
    return {"--"};
  }
  // Git takes addresses and paths as well, and would run what they name.
  check_operand(*remote);
  if (remote->find_first_of(":\\") != remote->npos || remote->find("..") != remote->npos ||
      remote->starts_with('/') || remote->starts_with('.')) {
    throw Failure("Invalid Git remote name");
  }
  const std::string known = git.text("Failed to list Git remotes", {"remote"});
  const auto names = split_lines(known);
  if (std::ranges::find(names, *remote) == names.end()) throw Failure("Unknown Git remote name");
  if (!branch) return {"--", *remote};

  const auto full_name = [&](const std::string& name, bool is_there) {
    git.check_branch_name(name);
    const std::string as_branch = "refs/heads/" + name;
    // A plus before it would force the change. A branch that we know goes before a tag of its name.
    return name.starts_with('+') || (!is_there && git.has_reference(as_branch)) ||
                   (is_there && git.has_reference("refs/remotes/" + *remote + "/" + name))
               ? as_branch
               : name;
  };
  const std::size_t colon = is_push ? branch->find(':') : std::string::npos;
  if (colon == std::string::npos) return {"--", *remote, full_name(*branch, !is_push)};
  // Without a source the destination is deleted.
  const std::string source = colon == 0 ? "" : full_name(branch->substr(0, colon), false);
  return {"--", *remote, source + ":" + full_name(branch->substr(colon + 1), true)};
}

// Whether `ssh` can have the user asked for a password.
bool can_ask_for_password() {
  const auto value = [](const char* name) {
    const char* const text = std::getenv(name);
    return std::string(text ? text : "");
  };
  const std::string program = value("SSH_ASKPASS");
  std::error_code error;
  return !(value("DISPLAY") + value("WAYLAND_DISPLAY") + value("SSH_ASKPASS_REQUIRE")).empty() &&
         std::filesystem::exists(program.empty() ? "/usr/bin/ssh-askpass" : program, error);
}

// For a command that talks to others, for as long as they don't fall silent. Nobody is there to be
// asked about a host that is new; it's accepted, as with the user's other connections, unless he
// has a client of his own.
Texts with_others(const PanelGit& git) {
  const std::string set = git.run({"config", "--name-only", "--get-regexp",
                                   R"(^(http\.lowspeedtime|core\.sshcommand)$)"})
                              .text;
  const auto has_set = [&](const char* name) { return set.find(name) != set.npos; };
  Texts arguments;
  if (!std::getenv("GIT_HTTP_LOW_SPEED_TIME") && !has_set("http.lowspeedtime")) {
    arguments = {"-c", "http.lowSpeedLimit=1", "-c", "http.lowSpeedTime=60"};
  }
  if (!std::getenv("GIT_SSH") && !std::getenv("GIT_SSH_COMMAND") && !has_set("core.sshcommand")) {
    std::string ssh =
        "core.sshCommand=ssh -o StrictHostKeyChecking=accept-new -o "
        "ConnectTimeout=30 -o ServerAliveInterval=15 -o ServerAliveCountMax=4";
    // Else it would send empty passwords, and servers lock out whoever fails too often.
    if (!can_ask_for_password()) {
      ssh += " -o PasswordAuthentication=no -o KbdInteractiveAuthentication=no";
    }
    append(arguments, {"-c", std::move(ssh)});
  }
  return arguments;
}

// Whether what is pushed is a branch that follows none so far: it could never be pulled.
bool is_new_branch(const PanelGit& git, const std::string& pushed) {
  constexpr std::string_view kBranches = "refs/heads/";
  const std::string source = pushed.substr(0, pushed.find(':'));
  return source.starts_with(kBranches) &&
         !git.run({"config", "--get", "branch." + source.substr(kBranches.size()) + ".merge"})
              .status.success();
}

// What a remote had once may be anybody's. Who has heard of it and pushes again means it.
void tell_of_secrets(const PanelGit& git, const std::string& pushed) {
  static Guarded<std::set<std::string>> told;
  if (pushed.empty()) return;  // it deletes a branch
  // A yes to nowhere says nothing of the server that is added later.
  if (git.text("Failed to list Git remotes", {"remote"}).empty()) return;
  const std::string secrets = said_of_pushed_secrets(pushed, git.directory());
  if (secrets.empty() || !told.lock()->insert(git.directory() + "\n" + secrets).second) return;
  throw Failure("Nothing is pushed yet: " + secrets +
                ". Take them out of the commits, or push again if they are meant to go there.");
}

// Whether a remote is a folder, and the server there has nothing that git would start here.
bool is_harmless_folder(const PanelGit& git, const std::string& remote) {
  std::string address = git.run({"remote", "get-url", "--push", "--all", "--", remote}).text;
  if (address.starts_with("file:///")) address.erase(0, 7);
  // A remote may have several, and git has more names for a folder than we know.
  if (address.empty() || address.find_first_of(":%~\n") != address.size() - 1) return false;
  address.pop_back();
  address = without_slashes_at_end(address);
  const std::string place = working_tree_around(git.directory()) / std::filesystem::path(address);
  bool is_there = false;
  std::error_code error;
  // Where git looks for it.
  for (const std::filesystem::path at : {place, place + ".git"}) {
    if (exists(at / ".git", error) || is_regular_file(at, error)) return false;
    if (!exists(at / "HEAD", error)) continue;
    const auto server = nearest_repository(at);
    if (!server || server->own != canonical(at, error) || is_strange(*server)) return false;
    is_there = true;
  }
  return is_there;
}

// Where "git push" goes by itself.
std::string usual_remote(const PanelGit& git) {
  const std::string branch = "refs/heads/" + git.current_branch();
  const std::string named = git.run({"for-each-ref", "--format=%(push:remotename)", branch}).text;
  return is_blank(named) ? "origin" : named.substr(0, named.find('\n'));
}

GitAction push(const PanelGit& git, const Json& params) {
  const Json& options = git_options(params);
  const auto remote = trimmed_text(options["remote"]), branch = trimmed_text(options["branch"]);
  const auto force = options["force"].boolean();
  const auto upstream = first_boolean(options, {"set_upstream", "setUpstream"});
  // What others have pushed meanwhile may be on no other branch. It stays unless this branch has
  // had it, whoever has fetched it in the background.
  Texts arguments = {"-c", "push.useForceIfIncludes=true"};
  if (!upstream) append(arguments, {"-c", "push.autoSetupRemote=true"});
  append(arguments, with_others(git));
  // Some branch may have a submodule where one of these lies, and git would push from there as
  // well.
  const bool goes_on = pushes_submodules(git) && strange_repositories(git, {}, true).empty();
  Texts target = remote_target(git, remote, branch, true);
  const auto tree = nearest_repository(git.directory());
  if (tree && !has_yes(*tree)) {
    // A server in a folder would run its hooks here.
    const std::string server = remote ? *remote : usual_remote(git);
    const bool is_free = !goes_on && is_harmless_folder(git, server);
    if (!is_free) append(arguments, {"-c", "protocol.file.allow=never"});
    if (is_free && !remote) target.push_back(server);
  }
  arguments.emplace_back("push");
  if (force == true) arguments.emplace_back("--force-with-lease");
  if (!goes_on) arguments.emplace_back("--recurse-submodules=no");
  tell_of_secrets(git, branch ? target.back().substr(0, target.back().find(':')) : "HEAD");
  if (upstream ? *upstream : is_new_branch(git, target.back())) arguments.emplace_back("-u");
  append(arguments, target);
  return {
      .arguments = std::move(arguments),
      .data = {{"branch", branch},
               {"force", force},
               {"remote", remote},
               {"set_upstream", upstream}},
      .finish = [](const PanelGit&, Output refused) {
        if (refused.errors.find("(stale info)") != std::string::npos) {
          refused.errors +=
              "Others have pushed there since your last fetch, and that would be lost. Fetch it "
              "and take over what is to stay.";
        }
        return refused;
      }};
}

// What has been fetched is in a branch, which the first argument names; the others are those of
// "git pull". That would go to the server once more, and have the user touch his security key
// again. So it is left to branches with new commits on both sides, and to whoever has told git how
// to merge.
//
// There is no command to go on with a rebase, so the branch would be lost to the user. Git takes it
// back itself, since we may be gone by then.
constexpr const char* kPullOrTakeBack = R"sh(alias.pull-or-take-back=!pull() {
  fetched=$(git rev-parse --quiet --verify "$1")
  shift
  is_rebasing() {
    test -e "$(git rev-parse --git-path rebase-merge)" ||
      test -e "$(git rev-parse --git-path rebase-apply/rebasing)"
  }
  if is_rebasing; then
    echo 'a rebase is under way in this repository' >&2
    return 1
  fi
  test "$fetched" = "$(git rev-parse --quiet --verify FETCH_HEAD)" &&
    ! git config --get-regexp '^((pull|merge)\.ff|branch\..*\.mergeoptions|submodule\.recurse)$' >/dev/null &&
    GIT_REFLOG_ACTION=pull git merge --ff-only "$fetched" 2>/dev/null && return
  git pull "$@" && return
  if is_rebasing; then
    if git rebase --abort; then
      echo 'The pull was taken back: the branch is as it was before' >&2
    else
      echo 'The branch is in the middle of a rebase' >&2
    fi
  fi
  return 1
}
pull)sh";

GitAction pull(const PanelGit& git, const Json& params) {
  const Json& options = git_options(params);
  const auto remote = trimmed_text(options["remote"]), branch = trimmed_text(options["branch"]);
  const auto rebase = options["rebase"].boolean();
  refuse_on_no_branch(git);
  Texts fetch = with_others(git), arguments = fetch;
  // Git would also fetch in whatever lies at the place of a submodule that comes with this.
  append(fetch, {"fetch", "--no-recurse-submodules"});
  append(arguments,
         {"-c", "fetch.recurseSubmodules=false", "-c", kPullOrTakeBack, "pull-or-take-back",
          remote && branch ? "refs/remotes/" + *remote + "/" + *branch : "@{upstream}"});
  if (rebase) arguments.emplace_back(*rebase ? "--rebase" : "--no-rebase");
  const Texts target = remote_target(git, remote, branch, false);
  append(arguments, target);
  append(fetch, target);
  return {.arguments = std::move(arguments),
          .fetch = std::move(fetch),
          .writes = {"--merge-base", "HEAD", "FETCH_HEAD"},
          .data = {{"branch", branch}, {"rebase", rebase}, {"remote", remote}},
          .finish = [](const PanelGit&, Output refused) {
            std::string told;
            if (refused.errors.find("how to reconcile divergent branches") != std::string::npos) {
              told =
                  "both you and the remote have new commits: choose whether to merge them or to "
                  "rebase yours. \"git config pull.rebase false\" always merges, and \"true\" "
                  "always rebases.\n";
            }
            // They are about settings, and about a rebase that is over by now.
            for (const std::string_view line : split_lines(refused.errors)) {
              if (!line.starts_with("hint:")) told.append(line).append("\n");
            }
            refused.errors = std::move(told);
            return refused;
          }};
}

std::string branch_name(const PanelGit& git, const Json& params) {
  std::string name = needed_text(params, {"branchName", "branch_name", "branch"});
  git.check_branch_name(name);
  return name;
}

GitAction checkout_branch(const PanelGit& git, const Json& params) {
  const std::string branch = branch_name(git, params);
  const std::string remote_branch = "refs/remotes/" + branch, local_branch = "refs/heads/" + branch;
  const auto check_out = [](const std::string& name, const std::string& full_name) -> GitAction {
    return {.arguments = {"checkout", name, "--"},
            .writes = {"HEAD", full_name},
            .data = {{"branch", name}}};
  };
  if (git.has_reference(local_branch)) return check_out(branch, local_branch);
  if (!git.has_reference(remote_branch)) {
    // It may be a tag or a commit. Else git makes a branch after the one of that name that a remote
    // has, and asks its settings whose if several do.
    const Output commit = git.run({"rev-parse", "--verify", "--quiet", branch + "^{commit}"});
    if (commit.status.success()) return check_out(branch, std::string(trim(commit.text)));
    const Output others =
        git.run({"for-each-ref", "--format=%(refname)", "refs/remotes/*/" + branch});
    const Output remote = git.run({"config", "checkout.defaultRemote"});
    const std::string first = others.text.substr(0, others.text.find('\n'));
    const std::string chosen = "refs/remotes/" + std::string(trim(remote.text)) + "/" + branch;
    return check_out(branch, git.has_reference(chosen) ? chosen : first);
  }
  // Commits have to land on a branch: the local one of that name, if it follows that of the remote.
  const std::string own_name = branch.substr(branch.find('/') + 1), own = "refs/heads/" + own_name;
  git.check_branch_name(own_name);  // "-f" would be an option
  const Output followed = git.run({"for-each-ref", "--format=%(upstream)", own});
  if (trim(followed.text) == remote_branch) return check_out(own_name, own);
  return {.arguments = {"checkout", "-b", own_name, "--track", remote_branch, "--"},
          .writes = {"HEAD", remote_branch},
          .data = {{"branch", own_name}}};
}

GitAction create_branch(const PanelGit& git, const Json& params) {
  const std::string branch = branch_name(git, params);
  const auto start = filled_deciding_text(params, {"startPoint", "start_point"});
  GitAction action = {.arguments = {"checkout", "-b", branch},
                      .data = {{"branch", branch}, {"start_point", start}}};
  if (start) {
    action.arguments.push_back(git.resolve_commit(*start));
    action.writes = {"HEAD", action.arguments.back()};
  }
  action.arguments.emplace_back("--");
  return action;
}

GitAction delete_branch(const PanelGit& git, const Json& params) {
  const std::string branch = branch_name(git, params);
  const bool force = params["force"].boolean().value_or(false);
  return {.arguments = {"branch", force ? "-D" : "-d", "--", branch},
          .data = {{"branch", branch}, {"force", force}}};
}

// The old names of renamed files among these paths. The status has one entry for both, and the
// deletion of the old one alone would stay staged.
Texts old_names(const PanelGit& git, const Texts& paths) {
  const std::filesystem::path top = working_tree_around(git.directory());
  Texts names;
  for (const GitChangedFile& file : changed_files(git, {{"staged", true}})) {
    if (file.status != GitChangedFileStatus::renamed) continue;
    const std::string place = top / file.path;
    const bool is_meant = std::ranges::any_of(paths, [&](const std::string& path) {
      const std::string meant(without_slashes_at_end((top / path).lexically_normal().native()));
      return place == meant || is_below(meant, place);
    });
    if (is_meant) names.push_back(*file.old_path);
  }
  return names;
}

// Git takes back nothing when one of the files is new. Gives what there is to say of these; they go
// from the list, unless there are no others.
std::string pass_over_new(const PanelGit& git, Texts& paths) {
  std::set<std::string, std::less<>> unknown;
  for (const std::string& name :
       git.names({"ls-files", "--others", "--directory", "--no-empty-directory", "-z"}, paths)) {
    unknown.emplace(without_slashes_at_end(name));
  }
  const auto left = std::ranges::stable_partition(paths, [&](const std::string& path) {
    return !unknown.contains(without_slashes_at_end(path));
  });
  if (left.empty() || left.size() == paths.size()) return "";
  const std::string note = "New files stay as they are: " + joined(left, ", ") + "\n";
  paths.erase(left.begin(), left.end());
  return note;
}

constexpr const char* kMemoryStays = "What is remembered of the project stays as it is.\n";

bool is_memory(const std::string& path) {
  return ("/" + path).find("/.brask/memory/") != std::string::npos;
}

// What was remembered since the last commit, and is still there.
Texts changed_memory(const PanelGit& git) {
  Texts changed = git.names({"diff", "--name-only", "--diff-filter=d", "-z", "HEAD"});
  std::erase_if(changed, std::not_fn(is_memory));
  return changed;
}

// What the paths behind the commit name stays. Git does all itself, since we may be gone by then.
constexpr const char* kResetButSome = R"sh(alias.reset-but-some=!reset() {
  commit=$1
  shift
  [ -z "$(git ls-files --unmerged)" ] || git add --update -- :/ "$@" || return
  git -c core.hooksPath=/dev/null restore --source="$commit" --staged --worktree -- :/ "$@" &&
    git reset "$commit" --
}
reset)sh";

GitAction reset_to_commit(const PanelGit& git, const Json& params) {
  const std::string commit = needed_text(params, {"commitHash", "commit_hash", "commit"});
  check_operand(commit);
  const std::string mode = trimmed_text(params["mode"]).value_or("mixed");
  constexpr std::array kModes = {"soft", "mixed", "hard"};
  if (std::ranges::find(kModes, mode) == kModes.end()) {
    throw Failure("Invalid reset mode: " + mode);
  }
  GitAction action = {.arguments = {"reset", "--" + mode, git.branch_first(commit), "--"},
                      .data = {{"commit", commit}, {"mode", mode}}};
  if (mode != "hard") return action;
  const std::string target = action.arguments[2];
  action.writes = {"HEAD", target};
  const Texts remembered = changed_memory(git);
  if (remembered.empty()) return action;
  action.arguments = {"-c", kResetButSome, "reset-but-some", target};
  for (const std::string& it : remembered) {
    action.arguments.push_back(":(top,exclude,literal)" + it);
  }
  action.note = kMemoryStays;
  return action;
}

GitAction reset_files(const PanelGit& git, const Json& params) {
  Texts files = texts_in(params["files"]);
  if (files.empty()) throw Failure("No files specified to reset");
  std::string note = pass_over_new(git, files);
  if (!certain_boolean(params, "staged").value_or(false)) {
    note += pass_over_submodules(git, files, false);
    Texts changed = git.names({"diff", "--name-only", "-z"}, files);
    // Who discards all changes doesn't mean what was remembered meanwhile.
    if (!std::ranges::all_of(changed, is_memory) && std::erase_if(changed, is_memory) > 0) {
      note += kMemoryStays;
      files = std::move(changed);
    }
    return {.arguments = {"restore"}, .paths = std::move(files), .note = note};
  }
  // The marks would stay in the files, and nobody would be told any more.
  if (const Texts unsettled = in_conflict(git, files); !unsettled.empty()) {
    throw Failure("These files are in conflict, and can only be unstaged when that is settled: " +
                  joined(unsettled, ", "));
  }
  // Before the first commit there is nothing to restore from.
  if (!git.head()) return {.arguments = {"reset"}, .paths = std::move(files), .note = note};
  append(files, old_names(git, files));
  return {.arguments = {"restore", "--staged"}, .paths = std::move(files), .note = note};
}

GitAction cherry_pick(const PanelGit& git, const Json& params) {
  const std::string commit = needed_text(params, {"commitHash", "commit_hash", "commit"});
  check_operand(commit);
  const bool no_commit = first_boolean(params, {"noCommit", "no_commit"}).value_or(false);
  Texts arguments = {"cherry-pick"};
  if (no_commit) arguments.emplace_back("-n");
  if (!no_commit) refuse_on_no_branch(git);
  arguments.push_back(git.branch_first(commit));
  Texts writes = {"--root", "--no-commit-id", arguments.back()};
  return {.arguments = std::move(arguments),
          .writes = std::move(writes),
          .data = {{"commit", commit}, {"no_commit", no_commit}},
          .note = skip_empty_picks(git, {}).errors,
          .finish = skip_empty_picks};
}

GitAction remove_worktree(const PanelGit& git, const Json& params) {
  const std::string path = needed_text(params, {"worktreePath", "worktree_path"});
  check_operand(path);
  const bool force = params["force"].boolean().value_or(false);
  const auto place = std::filesystem::path(git.directory()) / path;
  std::error_code error;
  const auto top = std::filesystem::canonical(place, error);
  // Git itself looks only for changed files.
  if (!force && !error && count_parked(top) > 0) {
    throw Failure("What \"git stash\" has parked in this worktree would be lost with it: " + path);
  }
  // Its branch may bring hooks, and that may be a stranger's.
  Texts arguments = {"-c", "core.hooksPath=/dev/null", "worktree", "remove"};
  // Without that git removes none that has submodules.
  const bool has_submodules = !error && !submodules_of(top).empty();
  if (force || (has_submodules && !has_changes(top) && !has_work_in_submodules(top))) {
    arguments.emplace_back("--force");
  }
  append(arguments, {"--", place});
  return {.arguments = std::move(arguments), .data = {{"force", force}, {"worktree_path", path}}};
}

constexpr GitTimeLimit kPushLimit = {
    .text =
        "Push operation timed out and was terminated; remote state is unknown. Check the "
        "remote branch; do not retry automatically."};
constexpr GitTimeLimit kPullLimit = {
    .text =
        "Pull operation timed out and was terminated; remote state is unknown. Check the local "
        "branch and worktree; do not retry automatically."};

// Git refuses whoever comes while it changes the index for somebody else, and a commit lands on the
// branch that is checked out when its hooks have ended. Saving files doesn't wait for these.
constexpr Taking kInTree =
    changes_whole(working_tree_around, {"repositoryPath", "repository_path", "repoPath",
                                        "repo_path", "workspacePath", "workspace_path", "path"});
// Git would write over what is saved meanwhile.
constexpr Taking kWritesTree = changes_files(kInTree);

constexpr GitActionCommand kCommands[] = {
    {"git_add_files", "Failed to add files", kInTree, GitWrites::brought, add_files},
    {"git_commit", "Failed to commit", kInTree, GitWrites::committed, commit},
    // At the server most of the time.
    {"git_push", "Failed to push", leaves(kInTree), GitWrites::own, push, kPushLimit},
    // Saving waits only for what comes after the fetch: a rebase writes over what is saved
    // meanwhile.
    {"git_pull", "Failed to pull", kInTree, GitWrites::brought, pull, kPullLimit},
    {"git_checkout_branch", "Failed to checkout branch", kWritesTree, GitWrites::files,
     checkout_branch},
    {"git_create_branch", "Failed to create branch", kWritesTree, GitWrites::files, create_branch},
    {"git_delete_branch", "Failed to delete branch", kInTree, GitWrites::own, delete_branch},
    {"git_reset_to_commit", "Failed to reset", kWritesTree, GitWrites::files, reset_to_commit},
    {"git_reset_files", "Failed to reset files", kWritesTree, GitWrites::files, reset_files},
    {"git_cherry_pick", "Failed to cherry-pick", kWritesTree, GitWrites::files, cherry_pick},
    {"git_cherry_pick_abort", "Failed to abort cherry-pick", kWritesTree, GitWrites::files,
     [](const PanelGit&, const Json&) -> GitAction {
       return {{"cherry-pick", "--abort"}};
     }},
    // Only commits, unless somebody has begun elsewhere to pick several.
    {"git_cherry_pick_continue", "Failed to continue cherry-pick", kInTree, GitWrites::files,
     [](const PanelGit& git, const Json&) -> GitAction {
       refuse_on_no_branch(git);
       refuse_staged_marks(git);
       // The message was written when the commit was made.
       return {.arguments = {"-c", "core.editor=true", "cherry-pick", "--continue"},
               .finish = skip_empty_picks};
     }},
    {"git_remove_worktree", "Failed to remove worktree", kInTree, GitWrites::files,
     remove_worktree},
};

}  // namespace

std::span<const GitActionCommand> git_action_commands() { return kCommands; }

const Json& git_options(const Json& params) {
  return params["params"].object() ? params["params"] : params;
}

}  // namespace brask
