/*
 * Makes working trees for dispatched tasks, and keeps a registry per project of who has claimed
 * which. create() first looks for a receipt of the same request; otherwise it notes the new tree,
 * has add_worktree() make it, and writes the receipt last, so a record without one tells of a
 * crash. release() only drops the claim, after which remove_old() may delete the tree once it is
 * old, unused and without work. Each change of the registry goes through change(), which checks
 * its version.
 */
#include "changes/worktrees/dispatch_worktrees.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <map>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/files/canonical_text.h"
#include "base/files/file_digest.h"
#include "base/files/is_within.h"
#include "base/files/saved_document.h"
#include "base/git/git_error.h"
#include "base/git/worktree_list.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/or_say.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "changes/git/panel_git.h"
#include "changes/git/unsaved_work.h"
#include "changes/worktrees/add_worktree.h"
#include "changes/worktrees/local_changes.h"
#include "changes/worktrees/project_git.h"
#include "changes/worktrees/worktree_commands.h"
#include "settings/config/global_config.h"
#include "settings/earlier_layouts.h"
#include "settings/workspace_directories.h"
#include "settings/workspace_keys.h"

namespace brask {

// One working tree in the registry. It is written before the tree is made, so `path` may not exist
// yet, and `branch` is empty until create() has finished.
struct ClaimedWorktree {
  std::string worktree_id;
  std::string path;
  std::optional<std::string> base_ref;
  std::string base_commit;
  std::optional<std::string> branch;
  WorktreeLifecycle lifecycle = WorktreeLifecycle::managed;
  std::uint64_t created_at_ms = 0;
  std::optional<std::string> claimed_by;
  // Takes the fields that have no name above, so that they aren't lost when the registry is
  // written again.
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("worktreeId", it.worktree_id, required);
    f("path", it.path, required);
    f("baseRef", it.base_ref, null_when_absent);
    f("baseCommit", it.base_commit, required);
    f("branch", it.branch, null_when_absent);
    f("lifecycle", it.lifecycle, required);
    f("createdAtMs", it.created_at_ms, required);
    f("claimedBy", it.claimed_by);
    f.others(it.others);
  }
};

struct ClaimedWorktrees {
  static constexpr std::uint32_t kVersion = 1;
  std::uint32_t version = kVersion;
  std::string project_workspace_path;
  std::vector<ClaimedWorktree> worktrees;
  // Each holds the wish as create() has put it together, with the worktree_id of the result added.
  std::map<std::string, Json> receipts;  // what requests have asked for and got, by their ids
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("version", it.version);
    f("projectWorkspacePath", it.project_workspace_path);
    f("worktrees", it.worktrees);
    f("receipts", it.receipts);
    f.others(it.others);
  }

  // The pointer goes into the vector, so it holds only until trees are added or removed.
  ClaimedWorktree* find(const std::string& id) {
    const auto found = std::ranges::find(worktrees, id, &ClaimedWorktree::worktree_id);
    return found == worktrees.end() ? nullptr : &*found;
  }
  bool has_receipt(const std::string& id) const {
    return std::ranges::any_of(receipts,
                               [&](const auto& it) { return it.second["worktree_id"] == id; });
  }
  // The receipts go as well, or a repeated request would be led to a tree that isn't there.
  void forget(const std::string& id) {
    std::erase_if(worktrees, [&](const auto& it) { return it.worktree_id == id; });
    std::erase_if(receipts, [&](const auto& it) { return it.second["worktree_id"] == id; });
  }
};

template struct RecordCode<ClaimedWorktree>;
template struct RecordCode<ClaimedWorktrees>;

namespace {

namespace fs = std::filesystem;

using Registry = SavedDocument<ClaimedWorktrees>;

// The top of the checkout in which a path is.
std::string checkout_of(const std::string& path) {
  try {
    const std::string top = git_text(path, {"rev-parse", "--show-toplevel"});
    // Git ends its output with a line break. Only that is cut off, as trimming would also take
    // spaces that belong to the name.
    return top.substr(0, top.rfind('\n'));  // the name may end in white space
  } catch (const GitError& error) {
    if (error.kind != GitError::repository_untrusted) throw;
    throw Failure(
        fill_in("Git refuses '{}': the repository is owned by another user. Run `{}` and try again",
                error.about, manual_trust_command(error.about)));
  }
}

std::string resolve_base(const std::string& source, const std::string& base) {
  try {
    return commit_of(source, PanelGit(source).branch_first(base));
  } catch (const Failure& failure) {
    // Without any commit even HEAD can't be resolved, and git's own complaint would hide the
    // simple reason.
    if (!PanelGit(source).head()) throw Failure("The repository has no initial commit");
    throw Failure(fill_in("Failed to resolve base ref '{}': {}", base, failure.what()));
  }
}

// All callers pass the project, not one of its linked trees, so that its checkouts share one
// registry.
Registry registry_of(const SessionStore& sessions, const std::string& project) {
  const fs::path runtime = settle_project_data(sessions.workspaces().roots(), project);
  return Registry(runtime / "config" / "worktrees.json");
}

// Lets `change` work on it, alone among all daemons.
auto change(Registry& registry, const std::string& project, auto change) {
  return registry.change([&](ClaimedWorktrees& all) {
    // This comes before anything is touched: a registry of another version must not be rewritten
    // by rules that don't fit it.
    if (all.version != ClaimedWorktrees::kVersion) {
      throw Failure(fill_in("Unsupported worktree registry version: {}", all.version));
    }
    if (all.project_workspace_path.empty()) all.project_workspace_path = project;
    return change(all);
  });
}

// An empty setting and the default one both mean our own root. Otherwise "/x" is taken as it is
// and "~/x" goes below HOME; "x" and "~other/x" throw, as does "~/x" when HOME isn't set.
fs::path managed_root(const WorktreeSettings& settings, const StorageRoots& roots) {
  std::string path(trim(settings.root_path));
  std::ranges::replace(path, '\\', '/');
  if (path.empty() || path == WorktreeSettings().root_path) return worktrees_root(roots);
  if (path.starts_with('/')) return path;
  const char* home = std::getenv("HOME");
  if (home && path == "~") return home;
  if (home && path.starts_with("~/")) return fs::path(home) / path.substr(2);
  throw Failure("Worktree root must be an absolute path or start with ~/");
}

// The project's name as a part of a file name.
std::string label_of(const std::string& project) {
  constexpr std::size_t kLongest = 48;
  std::string label;
  for (const char32_t c : characters_of(to_utf8(fs::path(project).filename().native()))) {
    // Testing for a space or above first also keeps out the zero character, which strchr would
    // find at the end of its list.
    const bool is_plain =
        c >= 0xA0 || (c >= ' ' && c < 0x7F && !std::strchr("\"*/:<>?\\|", int(c)));
    if (is_plain) {
      append_utf8(label, c);
    } else if (!label.empty() && !label.ends_with('-')) {
      // A run of unfit characters gives one dash, and none at the start: "my:?app" becomes
      // "my-app".
      label += '-';
    }
  }
  label = first_characters(label, kLongest);
  constexpr const char* kEdges = " -.";
  // The edges go after the cut to 48 characters, since that may itself leave a space, dash or dot
  // at the end. A name of nothing but those becomes empty, and then "workspace".
  label.erase(0, label.find_first_not_of(kEdges));
  label.erase(label.find_last_not_of(kEdges) + 1);
  return label.empty() ? "workspace" : label;
}

// A directory of our own in the root, where it can't be a link to elsewhere.
fs::path new_place(const fs::path& root, const std::string& repository, const std::string& name) {
  fs::create_directories(root);
  // The hash keeps repositories apart whose folders have the same name.
  const fs::path directory = fs::canonical(root) / sha256_hex(repository, 16);
  fs::create_directory(directory);
  // create_directory() is content with a link to a directory that is already there.
  // symlink_status() doesn't follow it, so such a link is refused here.
  if (!fs::is_directory(fs::symlink_status(directory))) {
    throw Failure("Managed repository worktree root must be a regular directory");
  }
  return directory / name;
}

// Those that have more newer ones than are kept, and that nobody has claimed for a day.
std::vector<ClaimedWorktree> old_ones(std::vector<ClaimedWorktree> all, std::uint64_t kept,
                                      const std::string& newest) {
  constexpr std::uint64_t kDay = 24 * 60 * 60 * 1000;
  const auto now = static_cast<std::uint64_t>(unix_milliseconds());
  std::erase_if(all, [](const auto& it) { return it.lifecycle != WorktreeLifecycle::managed; });
  std::ranges::stable_sort(all, std::greater(), &ClaimedWorktree::created_at_ms);
  // At least one is kept, even when the setting says 0. Claimed trees count here as well: with 2
  // to keep and 5 managed trees, the 3 oldest go on to the next test, whoever has claimed the
  // newer ones.
  all.erase(all.begin(),
            all.begin() + std::min<std::uint64_t>(std::max<std::uint64_t>(kept, 1), all.size()));
  std::erase_if(all, [&](const ClaimedWorktree& it) {
    // The age is counted from when the tree was made. The newest is named as well, since equal
    // times or a clock that was set back could put it among the old.
    return it.worktree_id == newest || it.claimed_by || it.created_at_ms + kDay > now;
  });
  return all;
}

// Whether a session works in the tree.
bool is_in_use(const std::vector<SessionCatalog>& catalogs, const std::string& tree) {
  const auto is_there = [&](const std::optional<std::string>& workspace) {
    return workspace && is_within(*workspace, tree);
  };
  // A catalog counts only through its sessions: one without any doesn't hold a tree, even if its
  // scope lies there.
  return std::ranges::any_of(catalogs, [&](const SessionCatalog& catalog) {
    return std::ranges::any_of(catalog.sessions, [&](const SessionRecord& session) {
      return is_there(session->workspace_path) || is_there(catalog.scope.workspace_path);
    });
  });
}

bool is_same_file(const fs::path& a, const fs::path& b) {
  // Sizes are compared first, so files that differ in length needn't be read. A file missing on
  // either side counts as different.
  return fs::is_regular_file(a) && fs::is_regular_file(b) && fs::file_size(a) == fs::file_size(b) &&
         file_digest(a) == file_digest(b);
}

// Whether the project has each file that git ignores in the tree, as it has those that were copied
// from there and that nobody has changed since.
bool has_only_copies(const fs::path& tree, const fs::path& project) {
  // Git removes a tree without complaint when only ignored files are in it, so a changed ".env"
  // would be lost without this test. A tree that is gone has nothing to lose.
  return is_missing(tree) || std::ranges::all_of(ignored_files(tree), [&](const std::string& name) {
           if (!fs::is_directory(tree / name)) return is_same_file(tree / name, project / name);
           // Git may name an ignored folder as a whole, so each file below it is compared with the
           // one at the same relative path in the project.
           return std::ranges::all_of(
               fs::recursive_directory_iterator(tree / name), [&](const fs::path& inside) {
                 return fs::is_directory(inside) ||
                        is_same_file(inside, project / inside.lexically_relative(tree));
               });
         });
}

// What an earlier request has made, if it is still there.
ClaimedWorktree* find_earlier(ClaimedWorktrees& all, const DispatchWorktreeWish& wish,
                              const Json& receipt) {
  const auto known = all.receipts.find(wish.request_id);
  if (known == all.receipts.end()) return nullptr;
  Json asked = known->second;
  const std::string id(asked["worktree_id"].text().value_or(""));
  // The id was added only when the tree was made. Without it the rest must equal the new wish
  // exactly.
  asked.object()->erase("worktree_id");
  if (asked != receipt) {
    throw Failure("The requestId was already used with different worktree creation parameters");
  }
  ClaimedWorktree* const made = all.find(id);
  if (!made || is_missing(made->path)) {
    all.forget(id);
    return nullptr;
  }
  // A tree that was released has no claim and passes; one that somebody else has claimed doesn't.
  if (made->claimed_by.value_or(wish.claim) != wish.claim) {
    throw Failure("The idempotent worktree claim no longer matches its creation receipt");
  }
  return made;
}

}  // namespace

DispatchWorktree DispatchWorktrees::create(const DispatchWorktreeWish& wish,
                                           const EventBus& events) const {
  if (is_missing(wish.project)) throw Failure("Project workspace path does not exist");
  const std::string source = checkout_of(wish.project);
  const auto checkouts = read_worktree_list(source, git_text(source, kListWorktrees));
  const std::string project =
      canonical_workspace_root_norm(checkouts.empty() ? source : checkouts.front().path);
  const std::string base = filled(wish.base_ref).value_or("HEAD");
  const Json receipt = {
      {"operation", "create"},    {"source_workspace_path", canonical_workspace_root_norm(source)},
      {"base_ref", base},         {"copy_local_changes", wish.copy_local_changes},
      {"claimed_by", wish.claim}, {"task_slug", wish.task}};
  const WorktreeSettings settings = config_.config()->app.worktrees;

  const auto answer = [&](const ClaimedWorktree& it) {
    return DispatchWorktree{it.worktree_id, project, it.path, it.branch.value_or("")};
  };

  Registry registry = registry_of(sessions_, project);
  // Held until create() returns, clean-up included, so that one tree at a time is made for a
  // project. Therefore a record without a receipt, seen below, can't belong to a create() that
  // still runs.
  const FileLock making = lock_json_file(registry.path().native() + ".making");
  const auto earlier =
      change(registry, project, [&](ClaimedWorktrees& all) -> std::optional<ClaimedWorktree> {
        ClaimedWorktree* const known = find_earlier(all, wish, receipt);
        if (!known) return std::nullopt;
        // Claims it again in case it was released since, which keeps remove_old() away from it.
        known->claimed_by = wish.claim;
        return *known;
      });
  if (earlier) return answer(*earlier);

  // From here on the commit counts and not the name, so a branch that moves meanwhile changes
  // nothing.
  const std::string commit = resolve_base(source, base);
  // Local changes are differences from the source's HEAD and would not fit on another commit.
  if (wish.copy_local_changes && commit != commit_of(source, "HEAD")) {
    throw Failure(
        "Local changes can only be copied when the selected base resolves to source HEAD");
  }
  const std::string id = new_hex_id();
  const std::string repository = canonical_text(repository_around(source).shared);
  // The path ends in 8 digits of the id, so that trees of one project get different folders.
  const std::string path = new_place(managed_root(settings, sessions_.workspaces().roots()),
                                     repository, label_of(project) + "-" + id.substr(0, 8));
  // Removes the tree, its branch and then its record. If removing fails, the record stays, and the
  // next create() for the same claim tries again.
  const auto give_up = [&](const ClaimedWorktree& it) {
    attempt("changes", "The working tree " + it.path + " stays", [&] {
      const auto turn = lock_repository(project);
      // A record from a crash has no branch yet, so the tree itself is asked for it.
      remove_with_branch(project, it.path,
                         it.branch                       ? *it.branch
                         : is_missing(it.path + "/.git") ? ""  // git hadn't begun
                                                         : branch_name(current_ref(it.path)));
      change(registry, project, [&](ClaimedWorktrees& all) { all.forget(it.worktree_id); });
    });
  };
  // A crash has come when one was made for the same claim: what is whole has a receipt.
  const auto known = registry.get();
  for (const ClaimedWorktree& it : known->worktrees) {
    if (it.claimed_by == wish.claim && !known->has_receipt(it.worktree_id)) give_up(it);
  }
  ClaimedWorktree made = {.worktree_id = id,
                          .path = path,
                          .base_ref = base,
                          .base_commit = commit,
                          .created_at_ms = static_cast<std::uint64_t>(unix_milliseconds()),
                          .claimed_by = wish.claim};
  // On record before git begins, or nobody would know of a tree that a crash leaves half made.
  change(registry, project, [&](ClaimedWorktrees& all) { all.worktrees.push_back(made); });
  try {
    // The name that comes back may differ from the one asked for: where it is taken, a number
    // follows, as in "fix-login-2".
    made.branch = or_say("Failed to create a working tree", [&] {
      return add_worktree(source, path, commit,
                          std::string(trim(settings.branch_prefix)) + wish.task);
    });
    if (wish.copy_local_changes) copy_local_changes(source, path, commit);
    const CancelShield shield;  // it is known whether there is one
    // Receipt and branch go in with one change, so a tree that has a receipt also has its branch
    // on record.
    change(registry, project, [&](ClaimedWorktrees& all) {
      Json kept = receipt;
      kept.set("worktree_id", id);
      all.receipts[wish.request_id] = std::move(kept);
      if (ClaimedWorktree* const known = all.find(id)) known->branch = made.branch;
    });
  } catch (...) {
    const CancelShield shield;
    // made.branch is set only if add_worktree() has returned, as when copying the changes failed.
    // Otherwise give_up() finds out by itself what there is to remove.
    give_up(made);
    throw;
  }
  // Comes last, when the new tree is complete. It logs its failures instead of throwing, so old
  // trees can't spoil the answer.
  if (settings.auto_delete_enabled) remove_old(project, settings.auto_delete_limit, id);
  announce_worktrees(events, project);
  return answer(made);
}

void DispatchWorktrees::release(const std::string& project, const std::string& id,
                                const std::string& claim) const {
  Registry registry = registry_of(sessions_, project);
  change(registry, project, [&](ClaimedWorktrees& all) {
    ClaimedWorktree* const found = all.find(id);
    // A release that comes late, when another has the claim, does nothing. The tree itself stays
    // in any case.
    if (found && found->claimed_by == claim) found->claimed_by.reset();
  });
}

void DispatchWorktrees::remove_old(const std::string& project, std::uint64_t kept,
                                   const std::string& newest) const {
  attempt("changes", "Old working trees of " + project + " may have stayed", [&] {
    Registry registry = registry_of(sessions_, project);
    const auto old = old_ones(registry.get()->worktrees, kept, newest);
    if (old.empty()) return;
    // That takes a while, and nobody is to wait for it.
    const auto catalogs = sessions_.catalogs();
    for (const ClaimedWorktree& tree : old) {
      // Each tree has its own attempt, so one that can't be removed doesn't keep the others.
      attempt("changes", "The working tree " + tree.path + " stays", [&] {
        // Comparing files may take long, so it is done before the repository is locked.
        if (is_in_use(catalogs, tree.path) || !has_only_copies(tree.path, project)) return;
        // Nobody claims one meanwhile: create() alone does that, and one at a time.
        const auto turn = lock_repository(project);
        // Asked under the lock, right before removing. Without force git refuses a tree with
        // changes too, and a reason that comes back leaves the record in place. The branch stays,
        // with the commits on it.
        if (has_work(tree.path) || remove_worktree(project, tree.path, false)) return;
        change(registry, project, [&](ClaimedWorktrees& all) { all.forget(tree.worktree_id); });
      });
    }
  });
}

}  // namespace brask
