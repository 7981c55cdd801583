/*
 * Makes a working tree for a worker inside the user's checkout, works out the names for it, and
 * tells what has changed in such a tree. create() settles base, folder and name under the
 * repository's lock, lets go of it while Git checks the files out, and takes it again to write
 * down where the branch began and to call `note`. When that last part fails, the tree is removed
 * again. The differences are put together from Git's comparison with a base commit and its list of
 * untracked files.
 */
#include "changes/worktrees/worker_worktrees.h"

#include <set>

#include "base/async/task.h"
#include "base/crypto/random.h"
#include "base/files/canonical_text.h"
#include "base/files/confined.h"
#include "base/files/read_file.h"
#include "base/git/ignore_line.h"
#include "base/git/run_git.h"
#include "base/git/worktree_list.h"
#include "base/log/attempt.h"
#include "base/or_say.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "changes/git/panel_git.h"
#include "changes/worktrees/add_worktree.h"
#include "changes/worktrees/branch_words.h"
#include "changes/worktrees/project_git.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

std::string slug(std::string_view text, std::size_t most) {
  return branch_words(text, most, U" -./_");
}

// Most trees are made by then.
constexpr auto kLastMoment = std::chrono::seconds(3);

std::string random_name() { return new_hex_id().substr(0, 8); }

// The folder of workers' trees in a project. Throws where a link stands in its place.
fs::path folder_in(const std::string& root) {
  const fs::path shared = repository_around(root).shared;
  or_say("Failed to create git info dir", [&] { fs::create_directories(shared / "info"); });
  or_say("Failed to update git exclude file", [&] {
    // Git reads this file for the whole repository and doesn't track it, so the user's status
    // stays empty and no .gitignore of his changes.
    add_ignore_line(shared, "info/exclude", std::string(kWorkerFolder) + "/");
    // What a crash has left of a file that an agent was writing would be committed with his work.
    add_ignore_line(shared, "info/exclude", ".brask-*.tmp");
  });
  or_say("Failed to create worktrees directory",
         [&] { confined::Directory::open(root).mkdir_all(kWorkerFolder); });
  return fs::path(root) / kWorkerFolder;
}

// 0 for a file that is no text, or longer than anybody reads.
std::size_t count_lines(const fs::path& file) {
  constexpr std::size_t kLongest = 16 << 20;
  const auto text = readable_file(file, kLongest);
  return text && is_utf8(*text) ? split_lines(*text).size() : 0;
}

// Where the differences of a working tree begin.
std::string find_base(const std::string& worktree, const std::optional<std::string>& base) {
  // Empty when Git fails, such as for histories with no commit in common.
  const auto fork = [&](const std::string& from) {
    const Output output = try_git(worktree, {"merge-base", "--end-of-options", from, "HEAD"});
    return output.status.success() ? std::string(trim(output.text)) : "";
  };
  if (base && !is_blank(*base)) {
    if (std::string commit = fork(*base); !commit.empty()) return commit;
    // Without a common commit the base itself serves, if it can be resolved. Otherwise HEAD leaves
    // only what isn't committed.
    const Output output = try_git(worktree, {"rev-parse", "--verify", "--end-of-options", *base});
    return output.status.success() ? std::string(trim(output.text)) : "HEAD";
  }
  // Git lists the main checkout first, so its branch is the one to compare with. A detached one
  // has no branch, and HEAD serves again.
  const Output listed = try_git(worktree, kListWorktrees);
  const auto all = read_worktree_list(worktree, listed.text);
  const std::string commit = all.empty() || !all[0].branch ? "" : fork(*all[0].branch);
  return commit.empty() ? "HEAD" : commit;
}

}  // namespace

std::string worker_branch_name(std::string_view text, std::string_view worker_id) {
  constexpr std::size_t kMostOfText = 44, kMostOfId = 36;
  text = trim(text);
  // Taken off in this order, so that "refs/heads/brask/x" loses both and becomes "brask/x" again,
  // without a second "brask" in it.
  for (const std::string_view beginning : {"refs/heads/", "brask/"}) {
    if (text.starts_with(beginning)) text.remove_prefix(beginning.size());
  }
  std::string name = slug(text, kMostOfText);
  if (name.empty()) name = slug(worker_id, kMostOfId);
  return "brask/" + (name.empty() ? "worker-" + random_name() : name);
}

std::string worker_worktree_id(std::string_view worker_id) {
  std::string name = slug(worker_id, 40);
  // Tested after slug(), which has put "WT-abc" in small letters by then.
  if (name.starts_with("wt-")) return name;
  return "wt-" + (name.empty() ? random_name() : name);
}

WorkerWorktree WorkerWorktrees::create(const WorkerWorktreeWish& wish, const Note& note) {
  if (is_blank(wish.place)) {
    throw Failure("Repository root path is required to create an isolated worktree");
  }
  WorkerWorktree made;
  made.project = canonical_text(or_say("Target directory is not a Git repository", [&] {
    return git(wish.place, {"rev-parse", "--show-toplevel"});
  }));
  // Nobody may be there to be asked, so the Git panel does that later.
  if (!question_about_hooks(made.project, {"post-checkout"}).empty()) {
    made.missed =
        "\n[The project's hook \"post-checkout\" hasn't run in the working tree, since nobody has "
        "trusted the project in the Git panel yet]";
  }
  // Held until the directory exists: two that look for a free name at once would else both take
  // "wt-w".
  std::optional turn = lock_repository(made.project);
  const fs::path folder = folder_in(made.project);
  const std::string left = wish.left_branch.value_or("");
  const bool goes_on = !left.empty() && branch_exists(made.project, left);
  if (goes_on) {
    // Git takes it for checked out also in a worker's tree that the user has removed.
    const std::string where =
        git(made.project, {"for-each-ref", "--format=%(worktreepath)", "refs/heads/" + left});
    if (fs::path(where).parent_path() == folder && is_missing(where)) {
      remove_worktree(made.project, where);
    }
  }
  const std::string base =
      goes_on ? "refs/heads/" + left
              : PanelGit(made.project).branch_first(wish.base_ref.value_or("HEAD"));
  made.base_commit = or_say(fill_in("Cannot resolve base ref '{}'", base),
                            [&] { return commit_of(made.project, base); });
  const fs::path inside = fs::path(canonical_text(wish.place)).lexically_relative(made.project);
  if (inside != ".") {
    or_say(fill_in("Git doesn't have the folder '{}' in {}", inside.string(), base), [&] {
      // Resolves only when the commit holds the folder. One that the user has made but not
      // committed would be missing in the new tree.
      git(made.project,
          {"rev-parse", "--verify", "--end-of-options", made.base_commit + ":" + inside.string()});
    });
  }
  const std::string start = git(made.project, {"rev-parse", "--symbolic-full-name", base});
  made.id = free_name(worker_worktree_id(wish.worker_id), [&](const std::string& name) {
    // Looks at a link itself, so one that leads nowhere takes the name too.
    return fs::exists(fs::symlink_status(folder / name));
  });
  made.path = folder / made.id;
  fs::create_directory(made.path);  // so nobody else takes it
  // The checkout may run a hook that takes long, and others want to make or remove trees
  // meanwhile.
  turn.reset();
  constexpr const char* kFailed = "Failed to create isolated Git worktree";
  // Only this child is cancelled on closing, so the handler below can tell that from a cancel of
  // the task itself.
  const CancelToken making = CancelToken::current().child();
  const auto closer = spawn([&] {
    wait_for(closing_.until(true));
    sleep_for(kLastMoment);
    making.cancel();
  });
  made.branch = or_say(kFailed, [&] {
    try {
      const UseToken use(making);
      if (goes_on) add_worktree(made.project, made.path, left);
      return goes_on ? left
                     : *add_worktree(made.project, made.path, made.base_commit,
                                     worker_branch_name(wish.branch.value_or(""), wish.worker_id));
    } catch (const Cancelled&) {
      // Throws when the task itself was cancelled. Past it only the closing can be the reason.
      throw_if_cancelled();
      throw Failure("Brask was closed meanwhile");
    }
  });
  // From here the tree exists, so a cancel must wait until it is noted or removed.
  const CancelShield shield;
  turn.emplace(lock_repository(made.project));
  made.path = canonical_text(made.path);
  made.directory = inside == "." ? made.path : (fs::path(made.path) / inside).native();
  try {
    // A branch that goes on began earlier, so its setting is left alone.
    if (!goes_on) {
      or_say(kFailed, [&] {
        git(made.project, {"config", start_setting(made.branch), made.base_commit + " " + start},
            kWritesFiles);
      });
    }
    note(made);
  } catch (const Failure&) {
    // Takes the branch along only if this call has made it; left work stays on its own.
    attempt("changes", "A working tree stays that nobody has noted",
            [&] { remove_with_branch(made.project, made.path, goes_on ? "" : made.branch); });
    throw;
  }
  return made;
}

WorktreeDifferences worktree_differences(const std::string& worktree,
                                         const std::optional<std::string>& base) {
  std::error_code error;
  if (!fs::is_directory(worktree, error)) {
    throw Failure("Worktree directory does not exist: " + worktree);
  }
  const std::string from = find_base(worktree, base);
  const auto text = [&](std::vector<std::string> arguments) {
    const Output output = try_git(worktree, std::move(arguments));
    return output.status.success() ? output.text : "";
  };
  const auto diff = [&](std::vector<std::string> form) {
    // Compares the files as they lie there with the commit, so committed and open changes count
    // alike. In "inside" the name "inside/a" becomes "a".
    form.insert(form.end(), {"--relative", from, "--"});
    return text(plain_diff(std::move(form)));
  };
  const std::string changed = diff({kListChanged, "--no-renames", "-z"}),
                    fresh = text({"ls-files", "--others", "--exclude-standard", "-z"});
  std::set<std::string> files;
  for (const std::string_view name : split_changed(changed)) files.insert(to_utf8(name));
  WorktreeDifferences all{.statistics = to_utf8(diff({"--stat"}))};
  // Where all is blank the search gives npos, and npos + 1 is 0, so the whole text goes.
  all.statistics.erase(all.statistics.find_last_not_of(" \n") + 1);
  for (const std::string_view record : split_records(fresh)) {
    const std::string name = to_utf8(record);
    // A file taken from the index but still lying there is in both lists, and gets no second line.
    if (!files.insert(name).second) continue;
    if (!all.statistics.empty()) all.statistics += "\n";
    all.statistics += fill_in(" {} | +{} (new file)", name, count_lines(fs::path(worktree) / name));
  }
  all.files.assign(files.begin(), files.end());
  return all;
}

}  // namespace brask
